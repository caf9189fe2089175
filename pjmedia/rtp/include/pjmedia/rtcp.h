#pragma once

/// RTCP sessions: what a stream knows about one peer, and what each tells the other.
///
/// A session is used under its stream's lock. The results of the relay (`server_allocation`, `stream_pause`) are read
/// by other threads too: the session's own lock guards them.
///
/// Times of RTCP itself are in 1/65536 s, round-trip times and jitter in microseconds, rates in bits per second, and
/// fractions of lost packets in 1/256.

#include <ko/params/rtcp.h>
#include <pj/running_stat.h>
#include <pj/sync.h>
#include <pjmedia/peer_terms.h>
#include <pjmedia/rtp.h>
#include <pjmedia/utils/ema_filter.h>
#include <pjmedia/utils/sliding_window.h>

struct tfb_send_buffer;

/// The kinds of packets in a compound, as pjmedia_get_rtcp_flags() finds them and as streams ask for them.
enum pjmedia_rtcp_flags : uint32_t {
    PJMEDIA_RTCP_SR = 0x1,
    PJMEDIA_RTCP_RR = 0x2,
    PJMEDIA_RTCP_SDES = 0x4,
    PJMEDIA_RTCP_BYE = 0x8,
    PJMEDIA_RTCP_PLI = 0x10,
    PJMEDIA_RTCP_XR = 0x20,
    PJMEDIA_RTCP_REMB = 0x40,
    PJMEDIA_RTCP_REMB_RESET = 0x80,
    PJMEDIA_RTCP_NACK = 0x100,
    PJMEDIA_RTCP_FIR = 0x200,
    PJMEDIA_RTCP_CC = 0x400,
    PJMEDIA_RTCP_REMB_PROBE = 0x800,
    PJMEDIA_RTCP_TRANSPORT_FEEDBACK = 0x1000,
    PJMEDIA_RTCP_RPSI = 0x2000,  ///< only asked for
    PJMEDIA_RTCP_NPSI = 0x8000,
    PJMEDIA_RTCP_VIDEO_PAUSE = 0x10000,    ///< only asked for
    PJMEDIA_RTCP_PEER_FEEDBACK = 0x20000,  ///< only asked for: the video's sender estimate or freeze state
    PJMEDIA_RTCP_PEER_QUALITY = 0x40000,   ///< only asked for: the quality score of audio
    PJMEDIA_RTCP_SERVER_ALLOCATION = 0x80000,
    PJMEDIA_RTCP_STREAM_PAUSE = 0x100000,
};

/// What the packets of a peer may carry beyond the ordinary.
enum pjmedia_rtcp_features : uint32_t {
    PJMEDIA_RTCP_RR_HAS_SEQ = 0x2,
    PJMEDIA_RTCP_PLI_HAS_SEQ = 0x10,
    PJMEDIA_RTCP_NACK_HAS_SEQ = 0x100,
};

/// Stands for the number of a picture loss indication or NACK that has none.
constexpr uint32_t PJMEDIA_RTCP_NO_SEQ = 0xFFFFFFFE;

// ---- configuration ----

/// A window of `length_ms` over which losses are counted.
struct pjmedia_rtcp_interval_setting {
    bool enabled = false;
    uint32_t length_ms = 0;
};

struct pjmedia_rtcp_setting {
    const char* name = nullptr;  ///< sender of its log lines; none: "rtcp.c"
    char peer_name[80] = {};     ///< the peer's JID text, by which the registrar finds sessions
    uint32_t clock_rate = 0;     ///< Hz
    uint32_t samples_per_frame = 0;
    uint32_t ssrc = 0;              ///< the stream's own
    uint32_t fec_ssrc = 0;          ///< 0: none
    bool force_sr = false;          ///< a sender report even when nothing was sent since the last one
    bool extended_reports = false;  ///< video
    /// The peer is the relay server: it speaks the published formats only.
    bool standard_mode = false;
    uint32_t transport_feedback_fmt = 15;  ///< in standard mode
    pjmedia_rtcp_interval_setting interval_a;
    pjmedia_rtcp_interval_setting interval_b;
    bool interval_b_since_last_report = false;
    ko_rtcp_params params;
};

void pjmedia_rtcp_setting_default(pjmedia_rtcp_setting* setting);

// ---- the sending side ----

/// Peers that one compound reports about: the first ones. A call connects no more; its other places for participants
/// are for people who are only invited.
constexpr size_t PJMEDIA_RTCP_MAX_REPORT_BLOCKS = 31;
constexpr size_t PJMEDIA_RTCP_REPORT_BLOCK_SIZE = 32;
/// Room for three reports, because the header counts up to 15 blocks. Only the first one tells about the sender.
constexpr size_t PJMEDIA_RTCP_REPORT_SIZE =
    3 * 8 + 20 + PJMEDIA_RTCP_MAX_REPORT_BLOCKS * PJMEDIA_RTCP_REPORT_BLOCK_SIZE;

/// Counters of the packets that were sent.
struct pjmedia_rtcp_sent {
    uint32_t packets = 0;
    uint32_t errors = 0;     ///< packets that the transport refused
    uint64_t octets = 0;     ///< payload
    uint16_t first_seq = 0;  ///< of the media, not of its error correction; the stream writes both
    uint16_t last_seq = 0;
    sliding_window_meter meter;
    uint32_t peak_rate = 0;
};

/// The local side, shared by the sessions with all peers that get the same stream.
struct pjmedia_rtcp_sender {
    bool is_initialised = false;
    pjmedia_rtcp_sent sent;
    uint32_t last_rtp_ts = 0;
    uint64_t last_ntp_time = 0;  ///< of the last packet sent
    uint32_t ssrc = 0;
    uint32_t fec_ssrc = 0;
    bool extended_reports = false;
    bool standard_mode = false;
    bool force_sr = false;
    uint32_t clock_rate = 0;
    pj_time_val time_base;              ///< wall clock, so that the reports of sound and pictures share one clock
    pj_timestamp ts_base;               ///< the counter at that moment
    pjmedia_flow_control flow_control;  ///< goes out with report blocks
    uint32_t packets_at_last_sr = 0;
    alignas(4) uint8_t report[PJMEDIA_RTCP_REPORT_SIZE] = {};  ///< where reports are built
};

// ---- statistics ----

constexpr size_t PJMEDIA_RTCP_MAX_NACKS = 100;
constexpr size_t PJMEDIA_RTCP_MAX_PAUSES = 128;
constexpr size_t PJMEDIA_RTCP_MAX_FEEDBACK = 4 * 339;  ///< all that one packet tells: four streams at their fullest
constexpr size_t PJMEDIA_RTCP_LOSS_RING = 100;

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

// ---- sessions ----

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

/// Decides which packets are finally lost. All sequence numbers are 0 before the first packet.
struct pjmedia_loss_ring {
    uint32_t seq[PJMEDIA_RTCP_LOSS_RING] = {};  ///< extended sequence numbers
    uint32_t highest_seq = 0;
    uint32_t reorder_window = 0;  ///< packets that a late one may be behind
    uint32_t next_seq = 0;        ///< first one without a verdict
    uint32_t received = 0;        ///< with a verdict
    uint32_t expected = 0;
    uint32_t loss_run = 0;  ///< missing packets right before `next_seq`
    uint8_t longest_loss_run = 0;
};

/// A value that a peer told, until it is read.
struct pjmedia_told_value {
    bool is_set = false;
    int32_t value = -1;
};

/// One stream in the relay's own allocation of a group call's bandwidth.
struct pjmedia_allocated_stream {
    uint32_t bitrate = 0;
    uint64_t subscribers[2] = {};  ///< bit k of word w: participant 64 * w + k
};

struct pjmedia_server_allocation {
    bool is_new = false;
    uint32_t num_participants = 0;
    pjmedia_allocated_stream streams[2];
};

/// A stream that the relay holds back.
struct pjmedia_paused_stream {
    uint32_t ssrc = 0;
    uint16_t pause_id = 0;
    uint16_t value = 0;
};

struct pjmedia_stream_pause_list {
    pjmedia_paused_stream entries[PJMEDIA_RTCP_MAX_PAUSES];
    uint32_t count = 0;
};

/// Feedback that came and that the stream has not acted on yet. It clears what it has dealt with.
struct pjmedia_rtcp_feedback {
    bool report = false;
    bool sr = false;  ///< a sender report: `lsr` and `last_sr_rtp_ts` of the session are new
    bool remb_reset = false;
    bool pli = false;
    uint32_t pli_seq = PJMEDIA_RTCP_NO_SEQ;  ///< of the packet itself
    bool fir = false;
    bool npsi = false;  ///< see pjmedia_rtcp_packet_stat::last_npsi_received
    bool rpsi = false;
    uint8_t rpsi_ltr_index = 0;
    bool rpsi_rtp_seq_valid = false;
    uint16_t rpsi_rtp_seq = 0;
    bool bye_call_terminated = false;
    bool bye_setup_error = false;
    bool video_pause = false;
    uint16_t video_pause_state = 0;
    pjmedia_told_value peer_sender_bwe;
    pjmedia_told_value peer_freeze_state;
    bool cc = false;
    uint16_t cc_seq = 0;
    uint16_t cc_flags = 0;
    uint32_t cc_peer_rx_bitrate = 0;
};

/// Texts by which a source describes itself.
struct pjmedia_rtcp_sdes {
    pj_str_t cname;
    pj_str_t name;
    pj_str_t email;
    pj_str_t phone;
    pj_str_t location;
    pj_str_t tool;
    pj_str_t note;
};

/// RTP packets that came: see rtcp_accounting.cc.
struct pjmedia_rtcp_reception {
    pjmedia_rtp_seq_session seq;
    uint32_t last_rtp_ts = 0xFFFFFFFF;
    uint32_t packet_length = 0;  ///< RTP units of sound in a packet; with them own losses become times
    uint32_t received = 0;
    uint32_t expected_at_last_report = 0;
    uint32_t received_at_last_report = 0;
    uint32_t transit = 0;
    uint32_t jitter = 0;  ///< RTP units, times 16
    pjmedia_loss_ring loss_ring;
    uint32_t lost_in_outages = 0;  ///< sound that the ring is too short for
    bool initial_window_over = false;

    /// Of the receive rate: when it began, and the bytes that had come by then.
    struct rate_interval {
        pj_timestamp start;
        uint64_t bytes = 0;
    };
    rate_interval rate;
    rate_interval previous_rate;
};

/// The peer's last sender report.
struct pjmedia_rtcp_last_sr {
    bool is_set = false;
    uint32_t lsr = 0;
    uint32_t rtp_ts = 0;
    pj_timestamp arrival;
};

/// Transport-wide feedback of the peer.
struct pjmedia_rtcp_transport_feedback {
    pjmedia_feedback_packet packets[PJMEDIA_RTCP_MAX_FEEDBACK];  ///< the stream empties the list
    uint32_t packet_count = 0;
    pjmedia_feedback_stat stat;
    float sent_loss_ratio = 0;
    float sent_loss_ratio_average = 0;
    pj_timestamp last_arrival;
    uint32_t peer_time = 0;  ///< goes back with the next feedback
};

/// The state about one peer stream. It lives in a slot of the registrar and keeps its address while it is registered.
struct pjmedia_rtcp_session {
    const char* name = nullptr;
    char peer_name[80] = {};
    pjmedia_rtcp_sender* sender = nullptr;
    uint32_t peer_ssrc = 0;
    uint32_t clock_rate = 0;
    uint32_t sent_packet_length = 0;  ///< RTP units of sound in a packet; with them the peer's losses become times
    ko_rtcp_params params;
    pjmedia_rtcp_stat stat;
    pjmedia_rtcp_feedback feedback;
    pjmedia_rtcp_sdes peer_sdes;  ///< points into the next field, also after the session was copied to another slot
    char peer_sdes_text[64] = {};
    uint32_t local_estimate = 0;  ///< bandwidth that this side reports to the peer

    pj_timestamp arrival;  ///< when the packet that is being read reached the socket; 0: not known
    pjmedia_rtcp_reception reception;
    pjmedia_rtcp_traffic at_interval_start;  ///< of the statistics
    pjmedia_rtcp_last_sr last_sr;
    bool has_rr_seq = false;  ///< of the peer's reports
    uint32_t last_rr_seq = 0;
    bool last_rr_was_duplicate = false;
    pjmedia_rtcp_transport_feedback transport_feedback;

    // Modes.

    bool standard_mode = false;
    uint32_t transport_feedback_fmt = 0;
    bool ignore_report_blocks = false;
    pjmedia_rtcp_interval_setting interval_a;
    pjmedia_rtcp_interval_setting interval_b;
    bool interval_b_since_last_report = false;

    // Results of the relay. Only the session with it has the lock.

    pj_mutex_t* lock = nullptr;
    pjmedia_server_allocation server_allocation;
    pjmedia_stream_pause_list stream_pause;
};

void pjmedia_rtcp_sender_init(pjmedia_rtcp_sender* sender, const pjmedia_rtcp_setting* setting);
/// `keep_receive_state`: the session only moves to another stream.
void pjmedia_rtcp_session_setup(pjmedia_rtcp_session* session, const pjmedia_rtcp_setting* setting,
                                pjmedia_rtcp_sender* sender, bool keep_receive_state);
void pjmedia_rtcp_session_reset_stats(pjmedia_rtcp_session* session);
/// The session is new to its sender, whose packets went to others until now. More may go out meanwhile: it takes the
/// lock of the sender's streams.
void pjmedia_rtcp_forget_sent_packets(pjmedia_rtcp_session* session);
void pjmedia_rtcp_reset_interval_stats(pjmedia_rtcp_session* session);

// ---- received RTCP ----

/// Reads every packet of a compound. `features` are pjmedia_rtcp_features.
void pjmedia_rtcp_parse_compound(pjmedia_rtcp_session* session, uint8_t* buffer, size_t size, bool ignore_peer_estimate,
                                 bool is_video, uint32_t features);
bool pjmedia_rtcp_is_rtcp_pkt(const void* buffer, size_t size);
/// The pjmedia_rtcp_flags of a compound. PJ_EBUG when it is no RTCP. `standard_fmt` is the session's
/// `transport_feedback_fmt` in standard mode, else -1.
pj_status_t pjmedia_get_rtcp_flags(const void* buffer, size_t size, uint32_t* flags, int standard_fmt);
/// When the next packet reached the socket, in microseconds since 1970; 0 or less: not known.
void pjmedia_rtcp_set_last_rtp_time(pjmedia_rtcp_session* session, int64_t arrival_us);

/// Values from packet headers.
void pjmedia_rtcp_set_fast_rr_loss(pjmedia_rtcp_session* session, uint32_t fraction_lost, uint32_t total_lost);
void pjmedia_rtcp_rx_fast_rr(pjmedia_rtcp_session* session, int64_t arrival_us, uint32_t lsr, uint32_t dlsr);

// ---- reports ----

/// What a report tells beside the session's own statistics.
struct pjmedia_rtcp_report_values {
    uint32_t estimate = 0;     ///< bandwidth that this side can receive
    uint32_t vsce_bitmap = 0;  ///< see pjmedia_rtcp_peer_stat
    uint32_t rx_bitrate = 0;
};

/// Builds a sender report when packets were sent since the last one, or else a receiver report. It lies in the
/// session's sender until the next one is built.
pj_status_t pjmedia_rtcp_build_rtcp_report(pjmedia_rtcp_session* session, const pjmedia_rtcp_report_values* values,
                                           const void** packet, size_t* size);
/// The same with a number, by which the peer drops reports that come twice or late.
pj_status_t pjmedia_rtcp_build_rtcp_report_with_seq(pjmedia_rtcp_session* session,
                                                    const pjmedia_rtcp_report_values* values, uint32_t seq,
                                                    const void** packet, size_t* size);
/// Reports about the first PJMEDIA_RTCP_MAX_REPORT_BLOCKS sessions of one sender, each with its `local_estimate`. They
/// take up to PJMEDIA_RTCP_REPORT_SIZE bytes: with as many estimates behind them they don't fit into one datagram, so
/// the caller sends those apart.
pj_status_t pjmedia_rtcp_build_rtcp_report_multi(pjmedia_rtcp_session* const* sessions, size_t count,
                                                 const void** packet, size_t* size);

// Writers into a buffer of the caller's: `size` is its room, then the packet's length. PJ_ETOOSMALL when it is too
// small, PJ_EINVAL for a text of more than 255 bytes.

pj_status_t pjmedia_rtcp_build_rtcp_sdes(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         const pjmedia_rtcp_sdes* description);
/// The reason may be none.
pj_status_t pjmedia_rtcp_build_rtcp_bye(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                        const pj_str_t* reason);

// ---- RTP packets, one call for each ----

/// What kind of packet pjmedia_rtcp_update_rx_rtp() counts.
struct pjmedia_rtcp_rx_packet {
    uint16_t seq = 0;
    uint32_t rtp_ts = 0;
    uint32_t payload_size = 0;
    bool not_payload = false;  ///< the stream does not use it
    bool size_only = false;    ///< rebuilt from error correction: only its size enters the average
    bool discard = false;      ///< sent again on request: only its size counts
    bool update_lost = false;  ///< bring the count of lost packets up to date: streams through the relay server
};

void pjmedia_rtcp_update_rx_rtp(pjmedia_rtcp_session* session, const pjmedia_rtcp_rx_packet* packet);
/// No time means now.
void pjmedia_rtcp_update_rx_bytes(pjmedia_rtcp_session* session, uint32_t bytes, const pj_timestamp* now);
void pjmedia_rtcp_update_tx_rtp(pjmedia_rtcp_session* session, const pj_timestamp* now, uint32_t rtp_ts,
                                uint32_t payload_size);
/// Counts the losses among the packets that the last feedback told of: `first` and `last` are their places in the
/// list, whose mutex the caller holds.
void pjmedia_rtcp_stats_from_tf(const tfb_send_buffer* history, uint32_t first, uint32_t last,
                                pjmedia_feedback_stat* stat);
/// Counts a packet that the transport refused.
void pjmedia_rtcp_inc_sender_count(pjmedia_rtcp_session* session);

// ---- asking ----

pj_status_t pjmedia_rtcp_get_stat(const pjmedia_rtcp_session* session, pjmedia_rtcp_stat* out);
/// With raw round-trip times when the parameters ask for them.
pj_status_t pjmedia_rtcp_get_stat_selected(const pjmedia_rtcp_session* session, pjmedia_rtcp_stat* out);
uint32_t pjmedia_rtcp_get_rx_bitrate(const pjmedia_rtcp_session* session);
/// Each value is told once; -1 when there is none.
int32_t pjmedia_rtcp_get_peer_sender_bwe(pjmedia_rtcp_session* session);
int32_t pjmedia_rtcp_get_peer_freeze_state(pjmedia_rtcp_session* session);
/// True when the last NACK asked for that packet. `seq_flags` (pjmedia_rtp_seq_flags) tell its place in the order: only
/// a late one can be an answer.
bool pjmedia_rtcp_is_nacked_seq(const pjmedia_rtcp_session* session, uint16_t seq_flags, uint16_t seq);
/// What this side asks of its peers, or with `for_receive` what the peer asked of this side.
pj_status_t pjmedia_rtcp_set_flow_control(pjmedia_rtcp_session* session, bool for_receive,
                                          const pjmedia_flow_control* flow_control);

// ---- clocks ----

/// NTP time: seconds since 1900 in the upper half.
void pjmedia_rtcp_get_ntp_now(const pjmedia_rtcp_sender* sender, uint64_t* ntp);
void rtcp_get_ntp(const pjmedia_rtcp_sender* sender, pj_timestamp time, uint64_t* ntp);
/// From microseconds since 1970 to the high-resolution counter; 0 when that is too long ago.
void rtcp_time_to_timestamp(int64_t time_us, pj_timestamp* out);
