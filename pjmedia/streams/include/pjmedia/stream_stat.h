#pragma once

/// What audio streams count.

#include <pjmedia/rtcp_stat.h>

/// Why there was nothing to play.
enum audio_frame_loss_category : int32_t {
    AUDIO_GAP_ALL = 0,
    AUDIO_GAP_VOICE_TO_VOICE = 1,  ///< within what was said; counts in one of the others too
    AUDIO_GAP_OTHER = 2,
    AUDIO_GAP_NACK_SUCCESS = 3,  ///< waited for a packet that came again
    AUDIO_GAP_NACK_FAILURE = 4,
    AUDIO_GAP_DISORDER_SUCCESS = 5,  ///< waited for late packets
    AUDIO_GAP_DISORDER_FAILURE = 6,
    AUDIO_GAP_PURE_LOSS = 7,
    AUDIO_GAP_CATEGORIES,
};

/// Gaps between two frames that were played. Those below 120 ms only add to the total.
struct pjmedia_audio_gaps {
    uint32_t count = 0;
    uint32_t total_ms = 0;
    uint32_t ms_1x = 0;  ///< in gaps of at least 120 ms, then of 240, 480 and 960
    uint32_t ms_2x = 0;
    uint32_t ms_4x = 0;
    uint32_t ms_8x = 0;
    uint32_t last_ms = 0;
};

/// Silence, during which next to nothing is sent.
struct pjmedia_dtx_stat {
    uint32_t duration_ms = 0;
    uint32_t periods = 0;
    uint32_t full_periods = 0;
    uint32_t byte_frames = 0;  ///< packets of one byte
    uint32_t frames = 0;
};

/// The codec's bitrate, by how long it was set.
struct pjmedia_bitrate_durations {
    static constexpr uint32_t BOUNDS[] = {6000, 10'000, 15'000, 20'000, 30'000};  ///< the last time lies above them
    uint32_t ms[std::size(BOUNDS) + 1] = {};
    uint32_t drops = 0;
};

struct pjmedia_stream_tx_counters {
    pjmedia_dtx_stat dtx;
    uint32_t rtp_bytes = 0;  ///< with the headers below RTP
    uint32_t rtcp_bytes = 0;

    // Packets that were sent again because the peer asked

    uint32_t nacks_received = 0;
    uint32_t retransmits_sent = 0;
    uint32_t retransmits_failed = 0;  ///< for one of the reasons that follow
    uint32_t failed_too_many = 0;
    uint32_t failed_not_found = 0;
    uint32_t failed_ignored = 0;
    uint32_t failed_other = 0;

    uint32_t rtx_sent = 0;  ///< sent again without being asked for
    uint32_t rtx_failed = 0;
    uint32_t fec_ext_frames = 0;  ///< sent a second time with later ones
    uint32_t fec_ext_bytes = 0;
    uint32_t inband_fec_frames = 0;
    uint32_t ulp_fec_packets = 0;
    uint32_t piggybacked_packets = 0;  ///< that travelled behind pictures
    uint32_t voice_frames = 0;
    pjmedia_bitrate_durations bitrates;
};

struct pjmedia_stream_rx_counters {
    pjmedia_dtx_stat dtx;
    uint32_t packets = 0;
    uint32_t frames = 0;
    uint32_t rtcp_bytes = 0;  ///< sent, about what came

    // Packets that were asked for again

    uint32_t nacks_sent = 0;
    uint32_t retransmits_requested = 0;
    uint32_t retransmits_received = 0;
    uint32_t retransmits_discarded = 0;

    uint32_t late_packets = 0;  ///< out of order, without being asked for
    uint32_t late_discarded = 0;
    uint32_t fec_ext_frames = 0;
    uint32_t fec_ext_bytes = 0;
    uint32_t inband_fec_frames = 0;  ///< lost frames that were made from the next one
    uint32_t ulp_fec_packets = 0;    ///< rebuilt
    uint32_t piggybacked_packets = 0;
    uint32_t aqs_sent = 0;  ///< messages about the quality
    pjmedia_audio_gaps gaps[AUDIO_GAP_CATEGORIES];

    // The relay held the sound back

    uint32_t pauses = 0;
    uint32_t paused_ms = 0;
    uint32_t pause_notifications = 0;
    uint32_t pause_skipped_seqs = 0;
    uint32_t packets_in_pause = 0;  ///< that didn't end one
};

/// A stream that sends counts `tx`, one that receives `rx`.
struct pjmedia_stream_counters {
    pjmedia_stream_tx_counters tx;
    pjmedia_stream_rx_counters rx;
};

/// What a stream leaves to the one after it.
struct pjmedia_stream_stat {
    pjmedia_rtcp_stat rtcp;
    uint16_t last_tx_seq[3] = {};  ///< of the last packets sent: sound, error correction, sent again
};
