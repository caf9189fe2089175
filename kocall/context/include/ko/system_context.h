#pragma once

/// The system context: the only way, beside participant_snapshot.h, from media code up to the call engine.
///
/// A thin layer that reads and forwards. A missing context, or one without a call, counts a failed check and gives the
/// value named with each operation.

#include <string>

#include <ko/call_status.h>
#include <ko/media_terms.h>
#include <ko/names.h>
#include <pj/sockaddr.h>

struct call_media_state;
struct ko_call_ctx;
struct ko_group_call;
struct ko_participant_snapshot;
struct ko_voip_history;
struct ko_voip_params;
struct pjmedia_stream;
struct pjmedia_vid_stream;

/// Handed to media code when its objects are made. It lives as long as they do.
struct ko_system_context {
    ko_call_ctx* call_ctx = nullptr;
};

/// Remembers which call there is. The application may end it when it is told something, and others may while the
/// mutexes are given up: the context is empty then, or another call's. Under the stream mutex.
class ko_call_watch {
public:
    explicit ko_call_watch(const ko_call_ctx* ctx);
    bool is_over() const;

private:
    const ko_call_ctx* ctx_;
    const pj_pool_t* pool_;
    std::string id_;
};

// ---- the engine's mutexes, in the order in which they are taken ----

void ko_system_context_lock_api_mutex();
void ko_system_context_unlock_api_mutex();
/// For tear-down: releases whatever the calling thread still holds of it, and logs that.
pj_status_t ko_system_context_release_api_mutex();

/// Guards the call context, the participants, and what media code keeps for the call.
void ko_system_context_lock_stream_mutex();
/// For threads that the holder may be waiting for. False when another thread holds it.
bool ko_system_context_try_lock_stream_mutex();
void ko_system_context_unlock_stream_mutex();
/// Reports when the calling thread doesn't hold it.
bool ko_system_context_stream_mutex_is_held();
/// Gives the mutex up completely and tells how often it was held; relock takes it back that often.
int32_t ko_system_context_release_stream_mutex();
void ko_system_context_relock_stream_mutex(int32_t depth);

/// Guards the conference bridge.
void ko_system_context_lock_conf_mutex();
void ko_system_context_unlock_conf_mutex();

void ko_system_context_lock_call_info_mutex();
void ko_system_context_unlock_call_info_mutex();

/// Holds the stream mutex for a scope.
class ko_stream_mutex_guard {
public:
    ko_stream_mutex_guard() { ko_system_context_lock_stream_mutex(); }
    ~ko_stream_mutex_guard() { ko_system_context_unlock_stream_mutex(); }
    ko_stream_mutex_guard(const ko_stream_mutex_guard&) = delete;
    ko_stream_mutex_guard& operator=(const ko_stream_mutex_guard&) = delete;
};

/// Holds the API and the stream mutex for a scope, as whoever tells the application something does: it may end the call
/// then, which takes both.
class ko_engine_mutexes_guard {
public:
    ko_engine_mutexes_guard()
    {
        ko_system_context_lock_api_mutex();
        ko_system_context_lock_stream_mutex();
    }
    ~ko_engine_mutexes_guard()
    {
        ko_system_context_unlock_stream_mutex();
        ko_system_context_unlock_api_mutex();
    }
    ko_engine_mutexes_guard(const ko_engine_mutexes_guard&) = delete;
    ko_engine_mutexes_guard& operator=(const ko_engine_mutexes_guard&) = delete;
};

/// Gives up what the calling thread holds of the API and the stream mutex, for a scope that waits for another thread.
/// For the end of a call: who wants to find the call again uses ko_stream_mutex_release before.
class ko_engine_mutexes_release {
public:
    ko_engine_mutexes_release();
    ~ko_engine_mutexes_release();
    ko_engine_mutexes_release(const ko_engine_mutexes_release&) = delete;
    ko_engine_mutexes_release& operator=(const ko_engine_mutexes_release&) = delete;

private:
    int32_t api_depth_ = 0;
    int32_t stream_depth_ = 0;
};

/// The same as the first for the conference mutex.
class ko_conf_mutex_guard {
public:
    ko_conf_mutex_guard() { ko_system_context_lock_conf_mutex(); }
    ~ko_conf_mutex_guard() { ko_system_context_unlock_conf_mutex(); }
    ko_conf_mutex_guard(const ko_conf_mutex_guard&) = delete;
    ko_conf_mutex_guard& operator=(const ko_conf_mutex_guard&) = delete;
};

/// Gives the stream mutex up for a scope that waits for another thread.
class ko_stream_mutex_release {
public:
    ko_stream_mutex_release() : depth_(ko_system_context_release_stream_mutex()) {}
    ~ko_stream_mutex_release() { ko_system_context_relock_stream_mutex(depth_); }
    ko_stream_mutex_release(const ko_stream_mutex_release&) = delete;
    ko_stream_mutex_release& operator=(const ko_stream_mutex_release&) = delete;

private:
    int32_t depth_;
};

// ---- the call; what these return stays valid for its life and is guarded by the stream mutex ----

ko_call_ctx* ko_system_context_get_call_ctx(ko_system_context* context);
/// The record that media code keeps for the call.
call_media_state* ko_system_context_get_call_media(ko_system_context* context);
/// The parameters in use. Their address stays when others come into use.
ko_voip_params* ko_system_context_get_voip_params(ko_system_context* context);
pj_pool_t* ko_system_context_get_call_pool(ko_system_context* context);
ko_group_call* ko_system_context_get_group_call(ko_system_context* context);
pjmedia_stream* ko_system_context_get_self_audio_stream(ko_system_context* context);
pjmedia_vid_stream* ko_system_context_get_self_video_stream(ko_system_context* context);

/// Cellular without a call.
ko_network_medium ko_system_context_get_network_medium(ko_system_context* context);
/// Milliseconds; 0 unless the call is active.
uint32_t ko_system_context_get_call_duration(ko_system_context* context);
bool ko_system_context_is_call_ending(ko_system_context* context);
bool ko_system_context_is_video_call(ko_system_context* context);
ko_call_setup_error_type ko_system_context_get_setup_error_type(ko_system_context* context);
void ko_system_context_set_setup_error_type(ko_system_context* context, ko_call_setup_error_type type);

/// Choices of the application about the order of things.
enum ko_app_option : uint64_t {
    KO_APP_PAUSE_MEDIA_WORKERS = 0x1,  ///< the media endpoint's workers pause while media are torn down
    KO_APP_READY_AT_END = 0x2,         ///< the end of a call releases whoever waits for its media
};

/// Facts about the call at one moment. The texts are the call's own and live as long as it does.
struct ko_call_info_view {
    const char* self_jid_text = "";
    const char* peer_jid_text = "";
    const char* log_directory = "";  ///< for media log files; empty: none
    ko_voip_history* history = nullptr;

    bool is_active = false;
    bool is_idle = false;  ///< there is no call
    bool is_caller = false;
    bool is_accepted = false;  ///< by this side, or by the other one
    bool is_group_call = false;
    bool is_group_call_created_on_server = false;
    bool had_video_segment = false;  ///< was a video call before it went back to audio
    bool is_first_segment = false;   ///< no report of statistics went out yet
    uint32_t max_connected = 0;      ///< participants at one time, so far
    uint32_t network_changes = 0;

    pj_timestamp call_start;         ///< offer sent or received
    pj_timestamp active_since;       ///< the current period with media; 0: none
    pj_timestamp last_active_start;  ///< start of the last such period
    pj_timestamp last_key_update;    ///< of the group's end-to-end keys
    uint32_t key_length = 0;         ///< bytes, 1 to 32; 0: no key yet

    int32_t peer_platform = 0;  ///< index of the client platforms
    int32_t device_class = 0;
    uint16_t peer_device_class = 0;
    bool is_in_pip = false;  ///< the application shows the call in a small picture
    pj_timestamp pip_since;

    ko_audio_route audio_route = KO_AUDIO_ROUTE_EARPIECE;
    uint32_t audio_rates = 0;  ///< ko_audio_rate, known to all

    // What the application chose.

    uint64_t option_bits = 0;       ///< ko_app_option
    bool enable_vqm = false;        ///< the video quality manager
    bool can_share_screen = false;  ///< a screen that a peer shares is scaled
    bool fixed_render_scale = false;
    bool scale_by_orientation = false;
    bool lock_orientation = false;
    bool follow_peer_orientation = false;
    bool allow_vp8_fallback = false;
};

/// PJ_EBUG without a call; the view is empty then.
pj_status_t ko_system_context_get_call_info(ko_system_context* context, ko_call_info_view* view);
/// For who needs no status.
inline ko_call_info_view call_info_of(ko_system_context* context)
{
    ko_call_info_view view;
    ko_system_context_get_call_info(context, &view);
    return view;
}

// ---- what media code asks the engine to do; PJ_EINVAL without a call ----

/// What happened to the media of a call. The application gets the event that belongs to each.
enum ko_media_event_code : int32_t {
#define KO_MEDIA_EVENT(code, constant, event) constant = code,
#include <ko/media_events.def>
#undef KO_MEDIA_EVENT
};

/// `data` goes with the event. While setup errors are reported as such, four of the codes become
/// KO_EVENT_CALL_FATAL instead.
pj_status_t ko_system_context_post_media_event(ko_system_context* context, ko_media_event_code code, const void* data);

/// Fills the SSRCs of a participant's device.
pj_status_t ko_system_context_generate_device_ssrc(ko_system_context* context,
                                                   const ko_participant_snapshot& participant);
pj_status_t ko_system_context_refresh_capture_orientation(ko_system_context* context);

// Call messages to the peers.

pj_status_t ko_system_context_send_mute_v2(ko_system_context* context, uint8_t state);
pj_status_t ko_system_context_send_flow_control(ko_system_context* context);
pj_status_t ko_system_context_send_video_state(ko_system_context* context, ko_video_state state,
                                               ko_device_orientation orientation);

// ---- questions about the one call of the process ----

/// Milliseconds since the call became connected.
pj_status_t ko_system_context_get_connected_elapsed_ms(uint32_t* msec);
/// Text of the address that packets go to or come from, and its transport_type. `size` is at least 32.
pj_status_t ko_system_context_get_self_public_addr_str(char* text, size_t size, int32_t media_kind, int32_t* type);
pj_status_t ko_system_context_get_peer_public_addr_str(char* text, size_t size, int32_t media_kind, int32_t* type);

struct ko_screen_size {
    uint32_t width = 0;
    uint32_t height = 0;
};
ko_screen_size ko_system_context_get_screen_size();

/// Logs a set of video codecs by their names.
void ko_system_context_log_media_types(uint32_t codecs);

/// When the peer's pictures count as frozen.
struct ko_video_quality_query {
    uint32_t window_ms = 0;
    uint32_t min_gap_ms = 0;
    float max_freezes_per_sec = 0;
};
/// 3 when they do, else 0. PJ_ENOTSUP unless exactly two participants are connected.
pj_status_t ko_system_context_video_quality_query(int32_t* state, const ko_video_quality_query* query);
pj_status_t ko_system_context_get_video_encoder_value(int32_t* value);
/// Milliseconds for which the peer's pictures stood still, in freezes of at least so many half seconds (1, 2, 4 or 8).
pj_status_t ko_system_context_video_quality_value(uint32_t half_seconds, uint32_t* msec);
/// Counts an event of the peer's video stream.
void ko_system_context_set_video_stream_value(int32_t event_id, double value);
