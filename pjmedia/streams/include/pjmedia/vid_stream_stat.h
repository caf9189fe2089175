#pragma once

/// What a video stream counts.

#include <ko/media_terms.h>
#include <pj/running_stat.h>
#include <pjmedia/rtcp_stat.h>
#include <pjmedia/utils/ema_filter.h>
#include <pjmedia/vid_codec_stat.h>

/// A statistic of the stream's whole life, and one that each report of statistics begins anew.
struct pjmedia_vid_period_stat {
    running_stat total;
    running_stat current;
};

/// Pictures of one kind.
struct pjmedia_vid_picture_count {
    uint32_t count = 0;
    uint32_t bytes = 0;
    running_stat packets;
    running_stat size;  ///< bytes
};

/// Pictures a second, measured once a second.
struct pjmedia_vid_rate_meter {
    uint32_t count = 0;
    pj_timestamp last;
    pj_timestamp since;
    uint32_t base = 0;  ///< the count at that time
    float rate = 0;     ///< the last result
};

/// How RTCP packets were sent again, and which ones came twice.
struct ko_rtcp_pkt_retxr_stat {
    uint32_t pli_sent_again = 0;
    uint32_t nack_sent_again = 0;
    uint32_t pli_duplicates = 0;
    uint32_t nack_duplicates = 0;
};

/// The encoder's time by the size of its pictures.
struct pjmedia_vid_enc_time {
    uint32_t fmt_id = 0;
    uint32_t impl = 0;  ///< a bit of vid_codec_impl
    uint32_t width = 0;
    uint32_t height = 0;
    ema_filter msec;
};
constexpr size_t PJMEDIA_VID_MAX_ENC_TIMES = 32;

/// What the encoder was told. Each value counts as long as it held.
struct pjmedia_vid_target_stat {
    uint64_t msec = 0;
    uint64_t bitrate_msec = 0;  ///< sum of bits per second times milliseconds
    uint64_t fps_msec = 0;      ///< the same of pictures a second
    uint32_t min_bitrate = 0;
    uint32_t max_bitrate = 0;
    uint32_t vp8_speed_msec[5] = {};        ///< with `vpx_cpu` at -4, -6, -8, -10 and -12
    uint32_t h264_complexity_msec[4] = {};  ///< from low to ultra-high
};

/// The encoder was made anew because its settings changed.
struct pjmedia_vid_restart_stat {
    uint32_t for_size = 0;
    uint32_t for_speed = 0;
    running_stat interval_ms;   ///< between two of them
    running_stat key_frame_ms;  ///< until the next key frame was there
};

/// Pictures of a shared screen; they are among the others.
struct pjmedia_vid_screen_stat {
    uint32_t input = 0;
    uint32_t sent = 0;
    uint32_t key_frames = 0;
};

struct pjmedia_vid_enc_stat {
    pjmedia_vid_rate_meter sent;   ///< pictures, of the stream's whole life
    pjmedia_vid_rate_meter input;  ///< the same as they came from the camera
    uint32_t dropped = 0;          ///< pictures that the frame dropper left out
    uint32_t without_output = 0;   ///< that the encoder left out
    uint32_t errors = 0;           ///< of the encoder
    uint32_t fatal_errors = 0;
    pjmedia_vid_picture_count key_frames;
    pjmedia_vid_picture_count delta_frames;
    pjmedia_vid_picture_count ltrp_frames;
    uint32_t ltrp_fallbacks = 0;  ///< key frames in place of one
    uint32_t ltrp_failures = 0;   ///< pictures that were to be one
    uint32_t all_ltrp_ms = 0;     ///< while every picture was to be one
    running_stat all_ltrp_size;   ///< bytes of pictures during that time
    pjmedia_vid_screen_stat screen;
    uint32_t packets = 0;
    uint64_t bytes = 0;  ///< of payload
    uint32_t fec_packets = 0;
    uint64_t fec_bytes = 0;

    uint32_t key_frame_requests = 0;
    uint32_t nacks = 0;           ///< requests for lost packets
    uint32_t resent = 0;          ///< packets
    uint32_t not_resent = 0;      ///< packets that were asked for in vain
    uint32_t nack_fallbacks = 0;  ///< pictures that were asked for in place of lost packets

    ema_filter encode_ms;
    pjmedia_vid_enc_time times[PJMEDIA_VID_MAX_ENC_TIMES];
    uint32_t time_count = 0;
    running_stat psnr;           ///< decibels, of the encoder alone
    running_stat scaling_psnr;   ///< the same of the scaling before it
    running_stat combined_psnr;  ///< of both

    pjmedia_vid_target_stat target;
    uint32_t format_changes = 0;
    uint32_t format_failures = 0;  ///< changes that the encoder refused
    pjmedia_vid_restart_stat restarts;

    bool is_paused = false;
    uint32_t active_ms = 0;
    uint32_t codec_switches = 0;
    uint32_t codec_switch_ms = 0;  ///< without a picture, until the key frame of the next codec
    /// For which each was used, in the stream's whole life; see vid_codec_fourcc_to_index().
    uint32_t codec_ms[KO_VIDEO_CODECS] = {};
};

/// What the receiving stream knows of switches between the peer's two streams.
struct pjmedia_vid_switch_stat {
    uint32_t count = 0;
    uint32_t while_waiting = 0;  ///< before the key frame of the last one had come
    bool is_waiting = false;     ///< for that of the newest
    uint32_t errors = 0;
    uint32_t replayed_packets = 0;
    uint32_t stale_packets = 0;
    running_stat interval_ms;  ///< between two switches
    running_stat wait_ms;      ///< for the key frame
};

struct pjmedia_vid_dec_stat {
    bool is_paused = false;
    uint32_t active_ms = 0;
    pj_timestamp decode_started_at;  ///< 0: not yet
    pjmedia_vid_rate_meter decoded;  ///< pictures
    pjmedia_vid_picture_count key_frames;
    pjmedia_vid_picture_count delta_frames;
    pjmedia_vid_picture_count ltrp_frames;
    uint32_t ltrp_errors = 0;             ///< of these, pictures that could not be decoded
    running_stat ltrp_delay_ms;           ///< from the request to the picture
    uint32_t key_frames_before_ltrp = 0;  ///< that came first after a request
    uint64_t bytes = 0;                   ///< of payload that came, error correction included
    uint32_t initial_bytes[4] = {};       ///< the same in the stream's first 2, 4, 8 and 16 s
    pj_timestamp first_packet_at;         ///< 0: not yet
    uint32_t codec_switches = 0;
    uint32_t codec_errors[KO_VIDEO_CODECS] = {};  ///< by vid_codec_fourcc_to_index()
    uint32_t codec_switch_errors = 0;             ///< pictures that came before the key frame of the next codec
    uint32_t errors = 0;
    uint32_t error_runs = 0;
    uint32_t fatal_errors = 0;
    uint32_t hash_mismatches = 0;
    uint32_t skipped_packets = 0;  ///< to reach a picture that could be decoded
    uint32_t lost_packets = 0;

    uint32_t nacks_sent = 0;
    uint32_t packets_asked_for = 0;
    uint32_t answers = 0;    ///< of them that came
    uint32_t recovered = 0;  ///< packets that error correction rebuilt
    uint32_t fec_packets = 0;
    uint64_t fec_bytes = 0;

    uint32_t decode_pauses = 0;  ///< of 5 seconds and more
    running_stat decode_pause_ms;
    uint32_t peer_vid_pause_count = 0;
    uint32_t render_pause_count = 0;
    pjmedia_vid_switch_stat switches;
    bool has_retxr = false;
    ko_rtcp_pkt_retxr_stat retxr;
};

/// Times for which pictures had each width: 160, 240, 320, 480, 640, 1280 and all others.
struct pjmedia_vid_resolution_stat {
    uint32_t changes = 0;
    uint32_t msec[7] = {};
    pj_timestamp changed_at;
};

/// The half of the stream's direction is filled, as in the codec's part.
struct pjmedia_vid_stream_stat {
    pjmedia_vid_enc_stat enc;
    pjmedia_vid_dec_stat dec;
    pjmedia_vid_resolution_stat resolution;
    pjmedia_vid_codec_stats codec;
};

/// What rate controls want to know of the own stream.
struct pjmedia_vid_rc_stat {
    running_stat packets_per_frame;  ///< since pjmedia_vid_stream_reset_rc_counters()
    float fps = 0;                   ///< pictures that reached the encoder during the last second
    float frame_rate = 0;            ///< that were sent
    bool is_paused = false;
    uint32_t pause_types = 0;  ///< vid_pause_type
    uint32_t active_ms = 0;
};

struct pjmedia_vid_jbuf_state {
    uint32_t size = 0;  ///< packets, and those that are missing between them
    uint32_t empty = 0;
    uint32_t discarded = 0;
    uint32_t lost = 0;
    uint32_t gets = 0;
    uint32_t puts = 0;
    uint32_t resets = 0;
};

/// What the streams of one place in the call have done so far. Each stream takes it over from the one before.
struct vid_stream_carried_stat {
    pjmedia_rtcp_stat rtcp;
    uint16_t last_tx_seq[3] = {};  ///< pictures, error correction, sent again: the next stream goes on from there
    uint32_t enc_active_ms = 0;
    uint32_t dec_active_ms = 0;
    uint32_t enc_fatal_errors = 0;
    uint32_t dec_fatal_errors = 0;
};
