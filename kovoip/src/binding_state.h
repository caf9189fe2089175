#pragma once

/// What the binding keeps for the process.

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "call_event.h"
#include "device_events.h"
#include "js_channel.h"
#include "log_file.h"
#include "log_writer.h"
#include "stanza_pool.h"

/// A call message on its way to the messaging service.
struct queued_stanza {
    std::string call_id;
    const ko_jid* target = nullptr;  ///< in the pool, like the stanza
    const ko_xmpp_element* stanza = nullptr;
    std::unique_ptr<stanza_pool> pool;
};

struct kovoip_binding_state {
    std::mutex settings_mutex;  ///< guards init_string
    std::string init_string;    ///< raw JID of the user's own device, as init() got it

    class log_file log_file;

    js_channel<queued_call_event> events;
    js_channel<queued_stanza> signaling;
    js_channel<log_line> log;
    device_change_channel device_changes;
    device_status_channel device_statuses;

    std::atomic<bool> md_mode = false;
    std::atomic<bool> audio_video_switch = false;
};

/// The one record. It is never destroyed: engine threads may log until the process is gone.
kovoip_binding_state& binding_state();
