#pragma once

/// The media-control session of a call: what this client and the relay's server tell each other about the ways of the
/// media, and what the other participants tell about theirs.
///
/// It has no thread: the transport calls it with each packet, the call engine once a second. Any thread may call it; it
/// takes a mutex of its own, last. That mutex guards the estimators too that it was given.
///
/// Up is from a client to the server, down from the server to the client. Losses are shares, from 0 to 1.

#include <ko/participant_snapshot.h>
#include <pj/running_stat.h>
#include <pj/sockaddr.h>
#include <pjmedia/ko_trov_msg.h>
#include <pjmedia/sender_bwe.h>

struct ko_media_control_params;
struct ko_trov_mcs;
struct rbwe;
struct rbwe_stream;
struct rc_rtcp_report;

constexpr size_t KO_MAX_TROV_PEERS = 63;
constexpr size_t KO_MAX_PEER_TEXT = 80;  ///< with its end

/// The pool is only used during the call.
pj_status_t ko_trov_mcs_create(pj_pool_t* pool, ko_trov_mcs** out);
/// With its estimators; nobody uses it any more.
void ko_trov_mcs_destroy(ko_trov_mcs* session);

void ko_trov_mcs_set_config(ko_trov_mcs* session, const ko_media_control_params& config);
/// `connected_at` is 0 before the call is connected.
void ko_trov_mcs_set_call_state(ko_trov_mcs* session, pj_timestamp connected_at, bool is_video_call);

struct trov_peer_info {
    const char* jid_text = "";
    uint16_t pid = KO_NO_PID;
    ko_device_ssrcs ssrcs;
};
/// Peers that stay keep what is known about them.
pj_status_t ko_trov_mcs_update_peer_participant_locked(ko_trov_mcs* session, const trov_peer_info* peers, size_t count);
void ko_trov_mcs_remove_all_peer_participant_locked(ko_trov_mcs* session);
/// The limits for what is received follow the number of peers.
pj_status_t ko_trov_mcs_configure_dl_rbwe_bounds(ko_trov_mcs* session);
void ko_trov_mcs_reset_self_stats(ko_trov_mcs* session);
/// A new interval of statistics begins. What is known of the links stays: the call goes on by it.
void ko_trov_mcs_begin_segment(ko_trov_mcs* session);

// ---- its estimators ----

/// Whoever starts the media makes them, in the session's pool; the session destroys them. Each may be missing.
struct ko_trov_estimators {
    sender_bwe* uplink = nullptr;
    sender_bwe* downlink = nullptr;
    rbwe* receive = nullptr;  ///< goes by the packets that come down
    rbwe_stream* audio = nullptr;
    rbwe_stream* video = nullptr;
    uint32_t max_audio = 0;  ///< bps, as the streams were attached
    uint32_t max_video = 0;
};
/// Lives as long as the session. Under the stream mutex.
pj_pool_t* ko_trov_mcs_get_pool(ko_trov_mcs* session);
ko_trov_estimators ko_trov_mcs_get_estimators(ko_trov_mcs* session);
/// Nothing that was set before is taken away.
void ko_trov_mcs_set_estimators(ko_trov_mcs* session, const ko_trov_estimators& estimators);

// ---- with each packet that is sent ----

/// Adds a participant report to the message when one is due.
bool ko_trov_mcs_prepare_trov_outgoing_report(ko_trov_mcs* session, uint32_t interval_ms, trov_msg* msg);
/// The same in a message of its own, for a relay that is not the elected one.
void ko_trov_mcs_prepare_standalone_report(ko_trov_mcs* session, trov_msg* msg);
/// A report was sent before, and the last one of its own is at least so old.
bool ko_trov_mcs_is_standalone_report_due(ko_trov_mcs* session, uint32_t interval_ms);
/// Losses are high: reports go out more often.
bool ko_trov_mcs_is_in_fast_mode(ko_trov_mcs* session);
/// What the last relay said that it received, in kbit/s, for the one that was elected just now; else 0.
uint16_t ko_trov_mcs_get_bandwidth_report_kbps(ko_trov_mcs* session);

/// Settings for the server's estimator, which are repeated until it has taken them over. A relay was elected.
void ko_trov_mcs_on_relay_elected(ko_trov_mcs* session, bool is_other_relay);
/// Fills the message when it is time to send them.
bool ko_trov_mcs_prepare_bwe_configuration(ko_trov_mcs* session, trov_msg* msg);

// ---- with each packet that is received ----

struct trov_rx_packet {
    uint32_t ssrc = 0;
    uint16_t seq = 0;
    bool has_trov_seq = false;  ///< else it is that of the RTP packet
    pj_sockaddr relay{};
};
/// `report` may be none. PJ_EIGNORED for a stream of nobody that is known.
pj_status_t ko_trov_on_rtp_packet_received(ko_trov_mcs* session, const trov_rx_packet& packet,
                                           const trov_participant_report* report);
/// For the estimator of what is received. `timestamp` is that of the message, `arrival_ms` this client's clock.
pj_status_t ko_trov_mcs_record_rx_packet(ko_trov_mcs* session, const trov_rx_packet& packet, size_t payload_size,
                                         uint16_t timestamp, int64_t arrival_ms, bool is_video);
/// A message without a packet; by its flags it has a bandwidth report, an uplink report, or both. `arrival_ms` is on
/// the clock of the own messages. PJ_EIGNORED when the round-trip time can't be.
pj_status_t ko_trov_on_uplink_msg_received(ko_trov_mcs* session, const trov_msg& msg, uint32_t arrival_ms);

/// When packets of the peer came last, with whatever stream; 0: not known.
pj_timestamp ko_trov_mcs_get_peer_rx_time(ko_trov_mcs* session, uint16_t pid);

// ---- the estimators of both ways between this client and the server ----

/// Hands what is received on to the estimator of that way.
pj_status_t ko_trov_update_dl_rbwe_locked(ko_trov_mcs* session);
/// The share of packets that are lost on the way here, unless each report works it out by itself.
void ko_trov_mcs_calc_dl_plr(ko_trov_mcs* session);
/// What the session knows of one way, in the form that the estimators take: losses, round-trip times, counts of
/// packets, and what the other side's estimator told. The rest of the report stays.
void ko_trov_mcs_fill_report(ko_trov_mcs* session, bool is_uplink, rc_rtcp_report* report);
/// The estimator of one way looks at it again. PJ_EIGNORED when the report says nothing new.
pj_status_t ko_trov_mcs_update_sender_bwe(ko_trov_mcs* session, bool is_uplink, const rc_rtcp_report& report,
                                          sender_bwe_update_source source);
/// What the peers are told of one way of this client follows its estimator.
void ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(ko_trov_mcs* session, bool is_uplink);
/// The same of its camera and its screen.
void ko_trov_mcs_update_self_network_info(ko_trov_mcs* session, const ko_participant_snapshot& self);
/// The server told how much reaches it: the uplink's estimator takes that over.
pj_status_t ko_trov_mcs_take_uplink_bandwidth(ko_trov_mcs* session);
/// Brings the uplink's estimate within bounds, in bps; 0 is none.
void ko_trov_mcs_clamp_uplink(ko_trov_mcs* session, uint32_t min, uint32_t max);
/// Where the capacity of one way seems to lie, in bps; below 1: not known.
int32_t ko_trov_mcs_get_ceiling(ko_trov_mcs* session, bool is_uplink);
/// Reports to the server go out more often.
void ko_trov_mcs_set_fast_reports(ko_trov_mcs* session, bool is_fast);

// ---- what it knows ----

/// How one participant reaches the server; bandwidths in kbit/s.
struct trov_participant_link {
    uint16_t pid = KO_NO_PID;  ///< this client's too, once the session was told of it
    uint32_t uplink_kbps = 0;
    uint32_t downlink_kbps = 0;
    float uplink_loss = 0;  ///< known only for this client
    float downlink_loss = 0;
};
struct trov_participant_links {
    size_t count = 0;
    trov_participant_link links[KO_MAX_TROV_PEERS];  ///< this client first
};
/// For sharing out the bandwidth.
void ko_trov_mcs_get_link_stats_for_bwa(ko_trov_mcs* session, trov_participant_links* out);

/// Round-trip times in milliseconds. No average is 0 but without samples.
struct trov_rtt_stat {
    running_stat all;
    running_stat segment;  ///< of the statistics
    uint32_t average = 0;
    uint32_t min_average = 0;  ///< follows the low ones
};

/// What is known of one peer.
struct trov_peer_network_stat {
    uint16_t pid = KO_NO_PID;
    char jid_text[KO_MAX_PEER_TEXT] = "";
    pj_timestamp last_report_time;
    uint32_t report_count = 0;
    uint32_t first_report_ms = 0;  ///< since the call was connected
    // As the peer tells.
    running_stat uplink;    ///< bps
    running_stat downlink;  ///< bps
    float downlink_loss = 0;
    float downlink_loss_average = 0;
    trov_rtt_stat rtt;  ///< between the peer and the server
    // From this client to the peer, through the server.
    trov_rtt_stat e2e_rtt;
    running_stat e2e_loss;          ///< per million
    running_stat segment_e2e_loss;  ///< the same in the segment of statistics
    float e2e_loss_average = 0;
};
/// False for a peer that is not known.
bool ko_trov_sfu_get_peer_network_conn_stat(ko_trov_mcs* session, const char* jid_text, trov_peer_network_stat* out);
/// All peers; returns their number, which is at most `capacity`.
size_t ko_trov_mcs_get_peer_stats(ko_trov_mcs* session, trov_peer_network_stat* out, size_t capacity);

/// The way from this client to a peer and back, through the server.
struct trov_e2e_stat {
    running_stat rtt;          ///< microseconds
    uint32_t rtt_average = 0;  ///< the same
    uint32_t min_rtt_average = 0;
    float tx_loss = 0;
    float tx_loss_average = 0;
    float rx_loss = 0;  ///< of what all peers send
    float rx_loss_average = 0;
    float peer_rx_loss_average = 0;  ///< what the server sends to the peer
};
/// `ssrc` is one of the peer's. False while its times aren't known.
bool ko_trov_sfu_get_e2e_stat(ko_trov_mcs* session, uint32_t ssrc, trov_e2e_stat* out);

/// One way between this client and the server.
struct trov_link_stats {
    float loss = 0;
    float loss_average = 0;
    running_stat losses;          ///< per million
    running_stat initial_losses;  ///< in the first 3 s of the call
    // Of its estimators, in bps.
    running_stat sender;
    running_stat remote;
    running_stat combined;
    running_stat initial_combined;  ///< in the first 3 s
};

/// Where the losses or times between this client and a peer arise, while there are many.
struct trov_imbalance_stats {
    struct share {
        uint32_t count = 0;
        running_stat self;  ///< losses per million, or times in ms
        running_stat peer;
    };
    share mostly_self;
    share mostly_peer;
    share balanced;
};

struct ko_trov_mcs_stats {
    trov_link_stats uplink;
    trov_link_stats downlink;
    trov_rtt_stat rtt;              ///< between this client and the server
    running_stat highest_peer_rtt;  ///< ms
    running_stat combined_rtt;      ///< ms, from here to the peer that is farthest away
    uint32_t reported_uplink = 0;   ///< bps, what the server's estimator said last
    pj_timestamp last_uplink_report_time;
    uint32_t uplink_report_count = 0;
    uint32_t bandwidth_report_count = 0;
    uint32_t first_uplink_report_ms = 0;  ///< since the call was connected
    uint32_t first_bandwidth_report_ms = 0;
    pj_timestamp last_seq_packet_time;
    // Of all packets that the server numbered.
    uint32_t expected_packets = 0;
    uint32_t received_packets = 0;
    bool has_imbalance = false;  ///< the next two are kept
    trov_imbalance_stats loss_imbalance;
    trov_imbalance_stats rtt_imbalance;
    uint32_t rx_errors = 0;
    uint32_t tx_errors = 0;
    uint32_t skipped_bwe_updates = 0;
    uint32_t skipped_allocations = 0;
    uint32_t relay_changes = 0;
    uint32_t unreasonable_rtts = 0;
};
void ko_trov_mcs_get_stats(ko_trov_mcs* session, ko_trov_mcs_stats* out);
/// As sender_bwe_get_stats() of one of its estimators.
void ko_trov_mcs_get_sender_bwe_stats(ko_trov_mcs* session, bool is_uplink, sender_bwe_stats* out);

void ko_trov_mcs_inc_rx_error_count(ko_trov_mcs* session);
void ko_trov_mcs_inc_tx_error_count(ko_trov_mcs* session);
void ko_trov_mcs_inc_bwe_update_error_count(ko_trov_mcs* session);
void ko_trov_mcs_inc_bwa_error_count(ko_trov_mcs* session);
