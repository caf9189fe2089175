#pragma once

/// The half of an audio stream that sends. The lock of its `cache` guards all of it but the atomics.

#include <atomic>

#include <pjmedia/rtp_fec.h>
#include <pjmedia/stream.h>

#include "speaker_detector.h"
#include "stream_cache.h"
#include "stream_headers.h"
#include "stream_sessions.h"

struct ko_audio_level_history;

constexpr size_t AUDIO_MAX_PACKET = 1470;

/// What a stream attached to the transport, for one kind of packets.
struct audio_attachment {
    uint8_t pt = 0;
    int token = 0;  ///< 0: not attached
};
struct audio_attachments {
    audio_attachment media;
    audio_attachment fec;
    audio_attachment fec_ext;  ///< packets with earlier frames
    audio_attachment nack;     ///< only of receivers
};

/// Packets that video takes along.
struct audio_beside_video {
    std::atomic<bool> is_on{false};
    bool is_possible = false;
    uint32_t timeout_ms = 0;  ///< after which they go alone
};

/// When the peers were told what: see audio_rtcp.cc.
struct audio_reporting {
    bool has_begun = false;
    uint32_t last_ts = 0;   ///< RTP time
    uint32_t interval = 0;  ///< RTP units
    pj_timestamp last_video_stat;
    pj_timestamp last_remb;
};

/// The codec's bit rate. Only audio_statistics.cc uses it.
struct audio_bitrate_meter {
    uint32_t present = 0;  ///< 0: not known yet
    pj_timestamp since;
    peak_counter peaks;
    uint32_t bytes_at_last_query = 0;
    pj_timestamp last_query;
};

struct audio_sender {
    ko_stream_cache* cache = nullptr;      ///< coded frames
    ko_stream_cache* fec_cache = nullptr;  ///< the same frames, to be sent once more with later ones; may be none
    std::atomic<bool> is_paused{true};
    std::atomic<bool> is_muted{false};

    stream_rtp_sessions rtp;
    audio_attachments attached;
    bool has_extenders = false;
    zero_rate_state zero_rate = kZeroRateStateDisabled;
    bool initial_bandwidth_is_over = false;
    pj_timestamp start;

    uint32_t encode_mtu = 0;         ///< bytes for RTP
    uint32_t frames_per_packet = 1;  ///< to aim at
    uint32_t rtx_interval_ms = 0;
    const int16_t* silence = nullptr;  ///< one frame
    uint8_t packet[AUDIO_MAX_PACKET] = {};
    uint8_t fec_packet[AUDIO_MAX_PACKET] = {};
    pjmedia_rtp_fec_sender* fec = nullptr;

    bool sends_sound = false;         ///< false from one silence to the next sound
    bool encoder_was_silent = false;  ///< its last answer
    speaker_detector* speaker = nullptr;
    ko_audio_level_history* levels = nullptr;

    audio_beside_video piggyback;
    audio_reporting reporting;
    pjmedia_stream_tx_counters counters;
    audio_bitrate_meter bitrate;
};
