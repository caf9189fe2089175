#pragma once

/// What the application chooses for a call. It fills the record anew whenever a call is set up.

#include <ko/call_info.h>
#include <ko/system_context.h>

struct ko_app_settings {
    bool audio_video_switch = false;  ///< a call may change between audio and video
    char self_device_raw_jid[KO_JID_TEXT_SIZE] = {};
    char self_alternative_device_raw_jid[KO_JID_TEXT_SIZE] =
        {};                                            ///< under the alternative identity; empty: there is none
    char media_log_directory[KO_DIRECTORY_SIZE] = {};  ///< empty: no media log files
    char ts_log_directory[KO_DIRECTORY_SIZE] = {};     ///< for the time-series log

    // Messages that come before their call is known.

    bool enable_callee_message_buffer = false;
    bool enable_caller_message_buffer = false;

    // Group messages that are gathered for a while before they are handled.

    bool enable_group_call_buffer = false;
    int32_t group_call_buffer_process_delay = 0;  ///< 1 to 7: 100 to 700 ms; else 500
    int32_t group_call_buffer_participants_threshold = 0;
    bool is_group_call_buffer_handled_by_app = false;

    // Paths.

    bool disallow_all_p2p = false;
    bool allow_alt_network_audio = false;
    bool allow_alt_network_video = false;
    bool prefer_ipv6 = false;

    // Group calls.

    int32_t group_lonely_wait = 0;           ///< 1: a call whose peers are all gone goes on waiting
    int32_t heartbeat_interval_sec = 0;      ///< 0: none
    int32_t lobby_timeout_min = 0;           ///< 0: none
    int32_t rx_stopped_peer_limit = 0;       ///< larger calls play no tone for a silent peer; 0: 8
    int32_t speaker_status_interval_ms = 0;  ///< below 1: 1,000
    uint8_t speaker_level_threshold = 0;     ///< 0 to 127 (loudest)
    bool enable_member_roles = false;
    bool enable_removal = false;
    bool has_capability_27 = false;
    bool enable_group_call_tones = false;
    int32_t joinable_log_option = 0;

    // Offers.

    bool enable_silence_reason = false;
    bool enable_scheduled_id = false;

    // Pictures.

    bool enable_vqm = false;           ///< the video quality manager
    int32_t screen_share_version = 0;  ///< 0 none, 1 the first, 2 and more: in group calls too
    bool fixed_render_scale = false;
    bool scale_by_orientation = false;
    bool lock_orientation = false;
    bool follow_peer_orientation = false;
    bool allow_vp8_fallback = false;

    /// Failures are told as setup errors with CALL_FATAL, not as events of their own.
    bool report_setup_errors = false;
    bool low_data_usage = false;
    uint64_t option_bits = 0;  ///< ko_app_option
};
