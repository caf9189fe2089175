#pragma once

/// The media-control session of a call: what this client and the relay's server tell each other about the ways of the
/// media, and what the other participants tell about theirs.
///
/// It has no thread: the transport calls it with each packet, the call engine once a second. Any thread may call it; it
/// takes a mutex of its own, last.

#include <ko/participant_snapshot.h>
#include <pj/sockaddr.h>
#include <pjmedia/ko_trov_msg.h>

struct ko_trov_mcs;

pj_status_t ko_trov_mcs_create(pj_pool_t* pool, ko_trov_mcs** out);
/// With its estimators; nobody uses it any more.
void ko_trov_mcs_destroy(ko_trov_mcs* session);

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

// ---- with each packet that is sent ----

/// Adds a participant report to the message when one is due. `time_ms` is the time that the message bears.
bool ko_trov_mcs_prepare_trov_outgoing_report(ko_trov_mcs* session, uint32_t interval_ms, uint16_t time_ms,
                                              trov_msg* msg);
/// The same in a message of its own, for a relay that is not the elected one.
void ko_trov_mcs_prepare_standalone_report(ko_trov_mcs* session, trov_msg* msg);
/// A report was sent before, and the last one of its own is at least so old.
bool ko_trov_mcs_is_standalone_report_due(ko_trov_mcs* session, uint32_t interval_ms);
/// Losses are high: reports go out more often.
bool ko_trov_mcs_is_in_fast_mode(ko_trov_mcs* session);
/// What the server could send to this client, in kbit/s; 0 when the session has nothing to tell.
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
    pj_sockaddr relay;
};
/// `report` may be none. PJ_EIGNORED for a stream of nobody that is known.
pj_status_t ko_trov_on_rtp_packet_received(ko_trov_mcs* session, const trov_rx_packet& packet,
                                           const trov_participant_report* report);
/// For the estimator of what is received. `timestamp` is that of the message, `arrival_ms` this client's clock.
pj_status_t ko_trov_mcs_record_rx_packet(ko_trov_mcs* session, const trov_rx_packet& packet, size_t payload_size,
                                         uint16_t timestamp, int64_t arrival_ms, bool is_video);
/// A message without a packet; by its flags it has a bandwidth report, an uplink report, or both.
pj_status_t ko_trov_on_uplink_msg_received(ko_trov_mcs* session, const trov_msg& msg, uint32_t arrival_ms);

/// When packets of the peer came last, with whatever stream; 0: not known.
pj_timestamp ko_trov_mcs_get_peer_rx_time(ko_trov_mcs* session, uint16_t pid);

// ---- the estimators of both ways between this client and the server; under the stream mutex ----

/// Hands what is received on to the estimator of that way.
pj_status_t ko_trov_update_dl_rbwe_locked(ko_trov_mcs* session);
/// The share of packets that are lost on the way here, unless each report works it out by itself.
void ko_trov_mcs_calc_dl_plr(ko_trov_mcs* session);
/// What the peers are told of one way of this client follows its estimator.
void ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(ko_trov_mcs* session, bool is_uplink);
/// The same of its camera and its screen.
void ko_trov_mcs_update_self_network_info(ko_trov_mcs* session, const ko_participant_snapshot& self);
/// The server told how much reaches it: the uplink's estimator takes that over.
pj_status_t ko_trov_mcs_take_uplink_bandwidth(ko_trov_mcs* session);
/// The uplink's estimator looks at its link again, by the last report. PJ_EIGNORED when that says nothing new.
pj_status_t ko_trov_mcs_take_uplink_report(ko_trov_mcs* session);
/// Reports to the server go out more often.
void ko_trov_mcs_set_fast_reports(ko_trov_mcs* session, bool is_fast);

// ---- for the statistics ----

void ko_trov_mcs_inc_rx_error_count(ko_trov_mcs* session);
void ko_trov_mcs_inc_tx_error_count(ko_trov_mcs* session);
void ko_trov_mcs_inc_bwe_update_error_count(ko_trov_mcs* session);
void ko_trov_mcs_inc_bwa_error_count(ko_trov_mcs* session);
