#pragma once

/// What the binding keeps for the process.

#include <atomic>
#include <mutex>
#include <string>

#include <ko/jid.h>
#include <ko/stanza.h>

#include "call_event.h"
#include "js_channel.h"
#include "log_writer.h"

/// A call message on its way to the messaging service. It owns the engine's pool that holds the stanza: wiped and
/// released with the record.
struct queued_stanza {
    std::string call_id;
    std::string target;
    ko_xmpp_element* stanza = nullptr;
    pj_pool_t* pool = nullptr;

    queued_stanza() = default;
    queued_stanza(queued_stanza&& other) noexcept;
    queued_stanza& operator=(queued_stanza&& other) noexcept;
    ~queued_stanza();
};

struct kovoip_binding_state {
    uv_loop_t* loop = nullptr;

    std::mutex settings_mutex;  ///< guards init_string
    std::string init_string;    ///< raw JID of the user's own device, as init() got it

    js_channel<queued_call_event> events;
    js_channel<queued_stanza> signaling;
    js_channel<log_line> log;

    std::atomic<bool> md_mode = false;
    std::atomic<bool> audio_video_switch = false;
};

/// The one record. It is never destroyed: engine threads may log until the process is gone.
kovoip_binding_state& binding_state();
