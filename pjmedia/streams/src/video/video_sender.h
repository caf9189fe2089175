#pragma once

/// The half of a video stream that sends.
///
/// Its `mutex` guards all that names no other lock. It may be held while a picture is coded: so what others want of the
/// sender lies under `packet_mutex`, which is held for moments only.

#include <pjmedia/rtp_fec.h>
#include <pjmedia/vid_stream.h>

#include "stream_cache.h"
#include "stream_headers.h"
#include "video/encoder_meter.h"
#include "video/frame_dropper.h"
#include "video/video_channel.h"
#include "video/video_meters.h"

constexpr size_t VIDEO_MAX_PACKET = 1470;

/// What others want of the sender. Under `packet_mutex`.
struct video_orders {
    bool has_format = false;
    bool is_format_ahead = false;  ///< the codec doesn't have it yet
    pjmedia_format format;
    int32_t bandwidth = 0;  ///< for which the rate control chose it; bps
    ko_vid_encoder_params encoder_param;
    bool shows_screen = false;
    bool has_protection = false;
    bool restarts_fec = false;
    pjmedia_rtp_fec_setting fec;
    bool fec_is_on = true;
    bool protects_key_frames = false;  ///< each gets parity of its own at once
};

/// The last pictures that need none of the packets before them, and the wishes for such. Any thread asks.
struct video_key_frames {
    std::atomic<bool> is_wanted{false};  ///< the codec could not be asked
    std::atomic<uint64_t> sent{0};       ///< times of the counter, like the next two; 0: never
    std::atomic<uint64_t> requested{0};
    std::atomic<uint64_t> fir_answered{0};
    std::atomic<uint16_t> first_seq{0};  ///< of the last one
    std::atomic<uint32_t> packets{0};    ///< that it had
    std::atomic<int32_t> ltrp_seq{-1};   ///< the same two of the last picture from a long-term reference; -1: none yet
    std::atomic<uint32_t> ltrp_packets{0};
};

/// What was sent since the last key frame.
struct video_since_key_frame {
    uint32_t bytes = 0;
    bool has_fec = false;
};

/// Long-term references: see video_ltr.cc.
struct video_sent_references {
    uint32_t next_frame = 0;  ///< number of the picture that is kept next
    video_ltr last_acked;
    video_ltr fallback;
    uint32_t frames_since_ltrp = 0;
    std::atomic<bool> all_ltrp_is_paused{true};
    bool uses_all_ltrp = false;
    pj_timestamp all_ltrp_since;
};

/// The encoder began anew, or another codec took over.
struct video_encoder_restarts {
    pj_timestamp last;               ///< 0: never
    bool awaits_key_frame = false;   ///< the first after that
    pj_timestamp codec_switched_at;  ///< 0: its first picture was sent
};

/// When the peers were told what.
struct video_reporting {
    pj_timestamp last_frame;  ///< from the camera, whose thread reports
    pj_timestamp last_report;
    pj_timestamp last_remb;
    pj_timestamp last_peer_feedback;
    std::atomic<uint32_t> vid_pauses{0};          ///< of the own video, because of poor quality
    std::atomic<uint32_t> pause_reports_left{0};  ///< that tell it
};

/// What the peer told of itself. Only the thread of the events touches what isn't atomic.
struct video_peer_state {
    std::atomic<bool> is_paused{false};  ///< its user doesn't see the pictures
    std::atomic<uint64_t> resumed_at{0};
    uint8_t last_npsi_id = 0;
    pj_timestamp last_npsi;
};

/// How the peers' wishes were answered, since the last report of statistics. Any thread counts.
struct video_answers {
    std::atomic<uint32_t> nacks{0};
    std::atomic<uint32_t> resent{0};
    std::atomic<uint32_t> not_resent{0};
    std::atomic<uint32_t> nack_fallbacks{0};
    std::atomic<uint32_t> key_frame_requests{0};
};

/// What rate controls want to know. Under `state_mutex`.
struct video_rate_figures {
    video_camera_rate input;
    float sent_rate = 0;  ///< pictures a second
    running_stat packets_per_frame;
    encoder_meter encoder;
    video_target_times targets;
};

struct video_sender : video_channel {
    pj_mutex_t* mutex = nullptr;         ///< "vid-encode"
    pj_mutex_t* packet_mutex = nullptr;  ///< guards the sessions with their extenders, `orders` and `sizes`
    std::atomic<zero_rate_state> zero_rate{kZeroRateStateDisabled};

    stream_rtp_sessions rtp;
    pjmedia_rtp_extender* ltr_ext = nullptr;  ///< of the pictures, like the next
    pjmedia_rtp_extender* crc_ext = nullptr;
    bool has_extenders = false;
    bool initial_bandwidth_is_over = false;
    pj_timestamp start;
    video_orders orders;

    uint32_t encode_mtu = 1200;   ///< bytes of payload in a packet
    uint32_t packet_mtu = 1200;   ///< bytes of a whole packet, with the sound that it takes along
    std::atomic<uint8_t> pt{0};   ///< of the codec in use
    uint32_t blocked_format = 0;  ///< whose encoder failed for good
    bool has_told_missing_session = false;
    vid_frame_dropper dropper;
    ko_stream_cache* cache = nullptr;  ///< for sending packets again apart; may be none
    pjmedia_rtp_fec_sender* fec = nullptr;
    alignas(4) uint8_t buffer[sizeof(pjmedia_rtp_header_template) + VIDEO_MAX_PACKET] = {};

    video_key_frames key_frames;
    video_since_key_frame since_key_frame;
    video_sent_references references;
    video_peer_state peer;
    video_reporting reporting;

    pjmedia_vid_enc_stat stat;
    video_answers answers;
    video_encoder_restarts restarts;
    video_codec_times codecs;
    video_size_times sizes;
    video_rate_figures figures;
};
