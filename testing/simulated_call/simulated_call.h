#pragma once

/// A call without the call engine, for the tests of media: it stands behind the two doors through which media reach
/// their call, ko/system_context.h and ko/participant_snapshot.h.
///
///     simulated_call call;
///     simulated_participant& peer = call.add("200@@", 2);
///     call.params->media.video.max_fps = 15;
///     pjmedia_vid_port_create(call.pool, "200@@", &call.context, ...);
///     EXPECT_THAT(call.events(), ElementsAre(KO_MEDIA_VIDEO_CAPTURE_STARTED));
///
/// It is a plain record: the test writes what media are to see, and reads what they wrote. There is one at a time. The
/// engine's mutexes are there even without a call, in the engine's order.

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>

#include "testing/test_pool.h"

/// A participant, self included. Media know the type by its name only.
struct ko_call_participant {
    /// What the doors hand out. Its references to this record are filled in by the call; `sound` is the test's matter.
    ko_participant_snapshot seen;
    ko_device_ssrcs ssrcs;
    participant_media media;

    // What media write too.

    int32_t orientation = 0;  ///< quarter turns
    ko_video_state video_state = kVideoStateEnabled;
    int32_t speaking_state = 0;
    int32_t video_codec_state = 0;
    bool video_decode_started = false;
    bool video_decode_paused = false;
    bool video_render_started = false;
};
using simulated_participant = ko_call_participant;

struct ko_group_call {
    std::deque<simulated_participant> participants;  ///< in the order of their slots
};

struct ko_call_ctx {
    ko_call_ctx();
    ~ko_call_ctx();
    ko_call_ctx(const ko_call_ctx&) = delete;
    ko_call_ctx& operator=(const ko_call_ctx&) = delete;

    /// Somebody joins, and is connected at once; whoever comes first is self. The text lives as long as the call.
    simulated_participant& add(const char* jid_text, uint16_t pid);

    /// What media posted so far, and the messages that they had sent to the peers ("mute 1", "flow control",
    /// "video state 2").
    std::vector<ko_media_event_code> events();
    std::vector<std::string> messages();

    ko_system_context context{this};  ///< for the objects of media
    test_pool pool;
    ko_call_info_view info;                  ///< an active call
    std::unique_ptr<ko_voip_params> params;  ///< all defaults
    call_media_state media;
    ko_group_call group;

    ko_network_medium network_medium = kNetworkMediumWifi;
    uint32_t duration_ms = 0;
    bool is_ending = false;
    bool has_ended = false;  ///< for a ko_call_watch
    bool is_video_call = false;
    ko_call_setup_error_type setup_error = KO_SETUP_ERROR_NONE;
    ko_screen_size screen_size;
    /// What the application does when it is told something. It may end the call.
    std::function<void(ko_media_event_code code)> on_event;

    // For the doors.

    std::mutex notes_mutex;  ///< guards the next two
    std::vector<ko_media_event_code> posted_events;
    std::vector<std::string> sent_messages;
};
using simulated_call = ko_call_ctx;
