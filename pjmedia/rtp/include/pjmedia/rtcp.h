#pragma once

/// RTCP sessions: what a stream knows about one peer, and what each tells the other.
///
/// A session is used under its stream's lock. The results of the relay (`server_allocation`, `stream_pause`) are read
/// by other threads too: the session's own lock guards them.
///
/// Times of RTCP itself are in 1/65536 s, round-trip times and jitter in microseconds, rates in bits per second, and
/// fractions of lost packets in 1/256.

#include <ko/params/rtcp.h>
#include <pj/sync.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/rtcp_stat.h>
#include <pjmedia/rtp.h>

struct tfb_send_buffer;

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
    bool may_be_held_back = false;  ///< a server leaves out packets that nobody wants: many in a row aren't lost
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

// ---- sessions ----

constexpr size_t PJMEDIA_RTCP_MAX_PAUSES = 128;
constexpr size_t PJMEDIA_RTCP_LOSS_RING = 100;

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
    bool sr = false;  ///< a sender report: the session's `last_sr` is new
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
    uint32_t lost_in_outages = 0;  ///< jumps that the ring is too short for; no peer is told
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
    bool may_be_held_back = false;    ///< as in the setting
    uint32_t sent_packet_length = 0;  ///< RTP units of sound in a packet; with them the peer's losses become times
    // What had been sent when the peer last told of new packets.
    uint32_t packets_told_of = 0;
    uint32_t sound_told_of = 0;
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
