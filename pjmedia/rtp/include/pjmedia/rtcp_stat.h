#pragma once

/// What RTCP sessions count, and what the peers tell them.
///
/// Times of RTCP itself are in 1/65536 s, round-trip times and jitter in microseconds, rates in bits per second, and
/// fractions of lost packets in 1/256.

#include <pj/running_stat.h>
#include <pjmedia/peer_terms.h>
#include <pjmedia/utils/ema_filter.h>
#include <pjmedia/utils/sliding_window.h>

/// Stands for the number of a picture loss indication or NACK that has none.
constexpr uint32_t PJMEDIA_RTCP_NO_SEQ = 0xFFFFFFFE;

/// Counters of the packets that were sent.
struct pjmedia_rtcp_sent {
    uint32_t packets = 0;
    uint32_t errors = 0;     ///< packets that the transport refused
    uint64_t octets = 0;     ///< payload
    uint32_t sound = 0;      ///< RTP units of it; the stream counts them
    uint16_t first_seq = 0;  ///< of the media, not of its error correction; the stream writes both
    uint16_t last_seq = 0;
    sliding_window_meter meter;
    uint32_t peak_rate = 0;
};

constexpr size_t PJMEDIA_RTCP_MAX_NACKS = 100;

/// A statistic of the whole call and of the current interval.
struct pjmedia_interval_stat {
    running_stat total;
    running_stat interval;
};

/// Round-trip times from one source.
struct pjmedia_rtt_stat {
    pjmedia_interval_stat normalised;  ///< outliers are cut to three times the mean
    pjmedia_interval_stat raw;
    int32_t first = 0;  ///< microseconds; 0: none yet
    uint32_t average = 0;
    ema_filter filter;
    uint32_t min_average = 0;
};

struct pjmedia_rtcp_nack_list {
    uint16_t seq[PJMEDIA_RTCP_MAX_NACKS] = {};
    uint32_t count = 0;
};

/// Missing packets together with the reference picture that the receiver holds.
struct pjmedia_rtcp_npsi {
    pjmedia_rtcp_nack_list nacks;
    uint8_t seq = 0;
    uint8_t ltr_index = 128;  ///< 128: none
    uint16_t ltr_rtp_seq = 0;
};

/// Packets of one kind, both ways.
struct pjmedia_rtcp_count {
    uint32_t sent = 0;
    pj_timestamp last_sent;  ///< 0: never
    uint32_t received = 0;
    pj_timestamp last_received;  ///< 0: never
};

/// What the peer of an audio stream told last about its losses, in packet headers.
struct pjmedia_told_losses {
    uint8_t fraction_lost = 0;
    uint8_t longest_runs[64] = {};  ///< packets; a ring
    uint32_t size = 3;              ///< of the ring, 3 to 64
    uint32_t count = 0;
    uint32_t index = 0;  ///< where the next one goes
    uint32_t sum = 0;
};

/// How the peer receives what this side sends.
struct pjmedia_rtcp_tx_stat {
    uint32_t lost = 0;     ///< 24 bits
    uint32_t told_of = 0;  ///< packets that had been sent, or failed, when the last report came
    uint32_t ext_highest_seq = 0;
    pjmedia_interval_stat loss_period;  ///< microseconds
    uint32_t fraction_lost = 0;
    uint32_t fraction_lost_average = 0;
    uint32_t receiver_state = 0;  ///< video, how the peer finds its losses spread: 1 random, 2 bursty, 0 unknown
    uint32_t loss_type = 0;       ///< the same from a test network that knows; 0 elsewhere
    pjmedia_told_losses told_losses;
    uint32_t fast_rr_loss = 0;
    uint32_t fast_rr_total_lost = 0;
    uint32_t fast_rr_loss_average = 0;
    pjmedia_rtt_stat fast_rr_rtt;
    pjmedia_interval_stat jitter;
    pjmedia_interval_stat remb;  ///< estimates that the peer sent
    int32_t peer_aqs = 0;        ///< quality score
};

/// What the peer's last report said about itself.
struct pjmedia_rtcp_peer_stat {
    uint32_t rx_bytes = 0;
    uint32_t rx_estimate = 0;
    bool rx_estimate_is_probe = false;
    pjmedia_flow_control flow_control;
    uint32_t vsce_bitmap = 0;  ///< receiver state in bits 0 and 1, loss type in bits 2 and 3
    uint32_t rx_bitrate = 0;
    pj_timestamp rx_bitrate_nonzero_time;
    ema_filter rx_bitrate_filter;
};

/// One of the windows that pjmedia_rtcp_setting asks for.
struct pjmedia_rtcp_interval {
    uint32_t received_at_start = 0;
    uint32_t expected_at_start = 0;
    pj_timestamp start;
    uint8_t fraction_lost = 0;
    uint8_t longest_loss_run = 0;  ///< interval A, packets
    uint32_t lost = 0;             ///< interval B, packets
};

/// How this side receives what the peer sends.
struct pjmedia_rtcp_rx_stat {
    uint32_t packets = 0;
    pj_timestamp last_packet;  ///< the stream stamps it
    uint32_t packets_in_initial_window = 0;
    uint64_t bytes = 0;
    uint64_t payload_bytes = 0;  ///< of them, without error correction
    uint32_t average_packet_size = 0;
    sliding_window_meter meter;
    uint32_t peak_rate = 0;
    ema_filter bitrate_filter;
    uint32_t discarded = 0;
    uint32_t lost = 0;
    uint32_t lost_in_initial_window = 0;
    bool lost_in_initial_window_valid = false;
    uint32_t reordered = 0;
    uint32_t duplicates = 0;
    pjmedia_interval_stat loss_period;  ///< microseconds
    uint32_t fraction_lost = 0;         ///< as last reported
    uint32_t fraction_lost_average = 0;
    uint32_t receiver_state = 0;  ///< see pjmedia_rtcp_tx_stat; the video stream writes it
    pjmedia_rtcp_interval interval_a;
    pjmedia_rtcp_interval interval_b;
    pjmedia_interval_stat jitter;
};

/// RTCP packets themselves.
struct pjmedia_rtcp_packet_stat {
    uint32_t sent = 0;
    uint32_t received = 0;
    pjmedia_rtcp_count reports;
    pj_time_val last_report_sent_time;
    pj_time_val last_report_received_time;
    pjmedia_rtcp_count pli;  ///< an RPSI sets its times too: both ask for a picture to go on from
    pjmedia_rtcp_count fir;
    pjmedia_rtcp_count rpsi;
    pjmedia_rtcp_count nack;  ///< the stream counts: it knows which ones came twice
    pjmedia_rtcp_count npsi;
    uint32_t npsi_without_nack = 0;  ///< received; the stream counts them
    pjmedia_rtcp_count remb;

    uint32_t fir_seq = 0;  ///< of the last one sent, 8 bits
    pjmedia_interval_stat remb_sent_value;
    uint32_t transport_feedback_bytes_sent = 0;
    uint32_t transport_feedback_bytes_received = 0;

    pjmedia_rtcp_nack_list last_nack_sent;      ///< the stream writes it before it sends, like `last_npsi_sent`
    pjmedia_rtcp_nack_list last_nack_received;  ///< the stream empties it when it has answered
    uint32_t last_nack_received_seq = PJMEDIA_RTCP_NO_SEQ;  ///< of the packet itself
    pjmedia_rtcp_npsi last_npsi_sent;
    pjmedia_rtcp_npsi last_npsi_received;
};

/// What was counted until a moment, or between two of them.
struct pjmedia_rtcp_traffic {
    uint32_t packets_sent = 0;
    uint32_t send_errors = 0;
    uint64_t octets_sent = 0;
    uint32_t told_of = 0;         ///< own packets that the peer has reported about
    uint32_t told_lost = 0;       ///< those that it misses
    uint32_t nacks_received = 0;  ///< with which it asked for them
    uint32_t feedback_bytes_sent = 0;
    uint32_t feedback_bytes_received = 0;
    uint32_t packets = 0;  ///< received, like the rest
    uint32_t lost = 0;     ///< also those that may still come
    uint64_t bytes = 0;
    uint64_t payload_bytes = 0;
};

struct pjmedia_rtcp_stat {
    pj_time_val start_time;
    pj_timestamp start;
    pj_timestamp interval_start;
    pjmedia_rtt_stat rtt;  ///< from report blocks
    pjmedia_rtcp_tx_stat tx;
    pjmedia_rtcp_tx_stat previous_tx;  ///< before the last report block
    pjmedia_rtcp_rx_stat rx;
    pjmedia_rtcp_peer_stat peer;
    pjmedia_rtcp_packet_stat rtcp;

    // Filled only in copies that the queries hand out.

    pjmedia_rtcp_sent sent;
    pjmedia_rtcp_traffic interval;  ///< since `interval_start`
};

constexpr size_t PJMEDIA_RTCP_MAX_FEEDBACK = 4 * 339;  ///< all that one packet tells: four streams at their fullest

/// One packet that transport-wide feedback tells of.
struct pjmedia_feedback_packet {
    uint32_t ssrc = 0;
    uint16_t seq = 0;
    int64_t receive_time_us = 0;  ///< on the peer's clock, 24 bits
};

struct pjmedia_feedback_stat {
    uint16_t last_acked_seq = 0;
    running_stat rtt;
    uint32_t rtt_average = 0;
    uint32_t rtt_min_average = 0;
    uint32_t acked = 0;
    float loss_ratio = 0;
    float loss_ratio_average = 0;
};
