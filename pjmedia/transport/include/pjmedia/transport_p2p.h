#pragma once

/// The network transport of a call: its relays, its paths to the peers, and the estimates that it makes before media
/// flow.

#include <optional>

#include <ko/media_terms.h>
#include <pj/running_stat.h>
#include <pj/sockaddr.h>
#include <pjmedia/network_records.h>
#include <pjmedia/transport_events.h>
#include <pjmedia/ts_logger.h>

struct ko_media_params;
struct ko_one_side_bwe;
struct ko_stream_subscription_request;
struct ko_system_context;
struct ko_traffic_shaper;
struct ko_trov_mcs;
struct ko_vid_rc_params;
struct pj_initial_bwe;
struct pjmedia_endpt;
struct pjmedia_transport;
struct rbwe;
struct sender_bwe;
struct transport_p2p;
struct transport_p2p_options;

// ---- life ----

struct transport_p2p_setting {
    pjmedia_endpt* endpoint = nullptr;
    transport_p2p_callback callback = nullptr;
    void* callback_user_data = nullptr;  ///< the call context, also for the two below
    void (*initial_bwe_callback)(pj_initial_bwe* bwe, int32_t bitrate, void* user_data) = nullptr;
    void (*one_side_bwe_callback)(ko_one_side_bwe* bwe, int32_t estimate, void* user_data) = nullptr;
    ko_system_context* system_context = nullptr;  ///< lives as long as the transport
    uint32_t payload_types = 0;                   ///< see ko_transport_set_payload_types()
    bool is_caller = false;
    pj_timestamp call_start = {};
};
pj_status_t ko_transport_p2p_create(const transport_p2p_setting& setting, transport_p2p** out);
/// Its media are stopped before, and nobody uses it any more. It waits for callbacks of its sockets, so none of the
/// engine's mutexes may be held.
pj_status_t ko_transport_p2p_destroy(transport_p2p* transport);
/// The same object, as streams and the transports above it see it.
pjmedia_transport* ko_transport_p2p_base(transport_p2p* transport);

/// Whenever the parameters in use change.
void ko_transport_p2p_apply_options(transport_p2p* transport, const transport_p2p_options& options);

/// Tells audio from video by these RTP payload types: one of audio in the low byte, then three of video. 0: by the
/// engine's own ones.
void ko_transport_set_payload_types(transport_p2p* transport, uint32_t payload_types);
/// What the call tells the transport of itself. Whoever changes one of these hands all of them over.
struct ko_transport_call_state {
    bool is_video_call = false;
    bool is_sending_video = false;  ///< the own camera is on and not paused
    pj_timestamp connected_at;      ///< 0: not yet
    uint32_t send_estimate = 0;     ///< by the estimator of what is sent, in bits per second; 0: there is none
};
void ko_transport_set_call_state(transport_p2p* transport, const ko_transport_call_state& state);
/// Makes the media-control session with the relays, unless there is one. It lives as long as the transport.
pj_status_t ko_transport_create_trov_mcs(transport_p2p* transport);
/// None in calls that have none.
ko_trov_mcs* ko_transport_get_trov_mcs(transport_p2p* transport);
/// Of whom the first packet came; 0: nobody yet.
uint32_t ko_transport_get_first_rx_ssrc(transport_p2p* transport);
/// Pictures no longer wait for the streams.
void ko_transport_set_media_pipeline_ready(transport_p2p* transport);
/// Packets that are sent again count there too. None: no longer.
void ko_transport_set_traffic_shaper(transport_p2p* transport, ko_traffic_shaper* shaper);

/// From now on the transport logs there how it fares.
void ko_transport_set_ts_logger(transport_p2p* transport, ko_ts_logger* logger);
void ko_transport_log_ts_event(transport_p2p* transport, ko_ts_event event, pj_timestamp time, int32_t value);
/// Before the log is finished: gives its registers back.
void ko_transport_flush_ts_logger(transport_p2p* transport);

// ---- relays and peers ----

struct transport_relay_info {
    const relay_access* access = nullptr;
    const transport_peer_info* peers = nullptr;
    size_t peer_count = 0;
    const uint8_t* hbh_master_key = nullptr;   ///< 16 bytes, or none
    const uint8_t* hbh_master_salt = nullptr;  ///< 14 bytes, or none
};
pj_status_t ko_transport_set_relay_info(transport_p2p* transport, const transport_relay_info& info);
/// `force`: elect a relay anew.
void ko_transport_set_connected_peers(transport_p2p* transport, const char* const* jid_texts, size_t count, bool force);
pj_status_t ko_transport_p2p_start_relay_binds(transport_p2p* transport);
pj_status_t ko_transport_unbind_relays(transport_p2p* transport);
/// True when the family changed.
bool ko_transport_set_relay_address_family(transport_p2p* transport, uint16_t family);
pj_status_t ko_transport_p2p_handle_server_elected_relay(transport_p2p* transport, const pj_sockaddr& relay);
/// The service, not the two sides, elects the relay.
bool ko_transport_has_server_relay_election(transport_p2p* transport);
bool ko_transport_uses_xpop_relay(transport_p2p* transport);
/// To the peer of a call between two and back, through the relays of both sides, in ms; 0: not known.
int32_t ko_transport_get_relay_rtt(transport_p2p* transport);

/// Messages about relays that should not have come; any combination.
enum ko_transport_anomaly : uint32_t {
    KO_ANOMALY_LATENCY_WITH_XPOP = 1,
    KO_ANOMALY_RELAY_WITHOUT_GROUP = 8,
    KO_ANOMALY_RELAY_OF_OTHER_UPDATE = 16,
};
/// For the statistics.
void ko_transport_add_anomaly(transport_p2p* transport, ko_transport_anomaly anomaly);

pj_status_t set_remote_relay_latencies(transport_p2p* transport, const char* peer_jid_text, int32_t transaction_id,
                                       const transport_relay_latency* entries, size_t count);
/// False when the batch is not due yet.
bool ko_transport_prepare_batched_relay_latencies(transport_p2p* transport, bool force);
pj_status_t ko_transport_take_batched_relay_latencies(transport_p2p* transport, transport_latency_batch* out);
/// The peers were told latencies. For the statistics.
void ko_transport_note_latencies_told(transport_p2p* transport);

// ---- direct paths ----

/// Returns how many there are, at most `capacity`.
size_t ko_transport_p2p_get_local_candidates(transport_p2p* transport, ko_candidate* out, size_t capacity);
pj_status_t ko_transport_p2p_gather_local_candidates(transport_p2p* transport);
void ko_transport_p2p_clear_local_candidates(transport_p2p* transport);
pj_status_t ko_transport_p2p_add_remote_candidates(transport_p2p* transport, const ko_candidate* candidates,
                                                   size_t count);
bool ko_transport_has_selected_pair(transport_p2p* transport);
void ko_transport_reset_p2p(transport_p2p* transport);
/// 16 bytes each: of the peer, and the own one.
void ko_transport_set_p2p_key(transport_p2p* transport, const uint8_t* key, size_t length);
void ko_transport_set_p2p_peer_key(transport_p2p* transport, const uint8_t* key, size_t length);

// ---- the network ----

void ko_transport_set_network_medium(transport_p2p* transport, ko_network_medium medium, int32_t mtu);
/// Packets leave the host from another address than when the call's sockets were made, or leave it again.
bool ko_transport_has_host_moved(transport_p2p* transport);
/// The peer's probe came: its network changed.
void ko_transport_handle_network_change(transport_p2p* transport);
/// True when it is another one than before.
bool ko_transport_handle_peer_network_medium_event(transport_p2p* transport, const char* jid_text,
                                                   ko_network_medium medium);
void ko_transport_handle_peer_transport_protocol_event(transport_p2p* transport, const char* jid_text,
                                                       int32_t protocol);
/// Of the peer; without a JID of all of them, the slowest first. None when nobody told.
ko_network_medium ko_transport_get_peer_network_medium(transport_p2p* transport, const char* jid_text);
/// How that peer is reached: 1 directly, 2 a relay over UDP, 3 a relay over TCP, 0 not known.
int32_t ko_transport_get_peer_transport_type(transport_p2p* transport, const char* jid_text);
/// -1 without a transport.
int32_t ko_transport_get_protocol(transport_p2p* transport);
/// No peer: this side.
void ko_transport_handle_stream_pause_event(transport_p2p* transport, const char* jid_text, bool paused);
void ko_transport_reset_rx_traffic_state(transport_p2p* transport);
/// Whom the relays send the own streams to. `send`: they learn it at once, not with their next binds; PJ_ESOCKETSTOP
/// when none could be told.
pj_status_t ko_transport_p2p_request_stream_subscription_alloc(transport_p2p* transport,
                                                               const ko_stream_subscription_request& subscription,
                                                               bool send);
/// The estimators of what is received learn when packets take another path. At most 31. Who destroys one of them calls
/// this without it before.
void ko_transport_set_ssrc_list(transport_p2p* transport, rbwe* const* estimators, size_t count);

// Tests of the device's other networks; kAltNetworkResult tells the outcome.

enum ko_alt_network_state : int32_t {
    kAltNetworkIdle = 0,
    kAltNetworkTesting = 1,
    kAltNetworkFailed = 2,
    kAltNetworkHeldBack = 3,  ///< by the limit for cellular data
};
/// PJ_EPENDING while one runs, unless `force` begins anew. PJ_EIGNORED without another network.
pj_status_t ko_transport_alt_network_start_test(transport_p2p* transport, bool force);
void ko_transport_alt_network_set_state(transport_p2p* transport, ko_alt_network_state state);
/// The networks changed: is the one in use still there, and the best? PJ_EIGNORED when it is gone.
pj_status_t ko_transport_check_network_condition(transport_p2p* transport);

/// The address that the last test chose is of no use any more.
void ko_transport_alt_network_reset_test(transport_p2p* transport);

/// Packets go over the device's second network.
bool ko_transport_is_on_alt_network(transport_p2p* transport);
uint64_t ko_transport_get_tx_total_bytes(transport_p2p* transport);
uint64_t ko_transport_get_rx_total_bytes(transport_p2p* transport);
/// Where the last packet went to, and where one came from. Without a family: there was none.
pj_sockaddr ko_transport_get_last_tx_addr(transport_p2p* transport);
pj_sockaddr ko_transport_get_last_rx_addr(transport_p2p* transport);
/// Under which the internet knows a side, by its candidates; a private address when there is no other. PJ_ENOTFOUND
/// when there is none at all.
pj_status_t ko_transport_get_self_public_addr(transport_p2p* transport, pj_sockaddr* out);
pj_status_t ko_transport_get_peer_public_addr(transport_p2p* transport, pj_sockaddr* out);
/// The way of most packets: 1 directly, 2 a relay over UDP, 3 a relay over TCP. With `legacy` it is the path in use,
/// whatever came before; 0 is none.
int32_t ko_transport_get_tx_transport_type(transport_p2p* transport, bool legacy);
int32_t ko_transport_get_rx_transport_type(transport_p2p* transport, bool legacy);

// ---- estimates before media flow ----

pj_initial_bwe* ko_transport_get_initial_bwe(transport_p2p* transport);
void ko_transport_restart_initial_bwe(transport_p2p* transport);
/// Forgets what was measured.
void ko_transport_reset_initial_bwe(transport_p2p* transport);
/// What probing found, in bits per second; 0 or less: nothing.
struct pj_initial_bwe_result {
    int32_t rott_tx_bitrate = 0;      ///< to the relay and back
    int32_t e2e_peer_rx_bitrate = 0;  ///< as the peer received
    int32_t e2e_rx_bitrate = 0;
};
/// False without an estimator, and before probing has finished.
bool pj_initial_bwe_get_result(pj_initial_bwe* bwe, pj_initial_bwe_result* out);
pj_status_t pj_initial_bwe_restart(pj_initial_bwe* bwe, transport_p2p* transport);
pj_status_t pj_initial_bwe_stop(pj_initial_bwe* bwe);
/// The estimators of what may be sent were corrected to this.
void pj_initial_bwe_set_init_bitrate(pj_initial_bwe* bwe, int32_t bitrate);

/// For reports and for streams. Bitrates are in bits per second; 0: not known.
struct pj_initial_bwe_stats {
    bool is_enabled = false;
    int32_t estimate = 0;
    int32_t rx_bitrate = 0;
    int32_t used_bitrate = 0;     ///< with which video began
    int32_t history_bitrate = 0;  ///< the same when earlier calls told it
    bool is_finished = false;     ///< before video began
    bool is_clamped = false;      ///< the estimators of what may be sent were corrected
    int32_t probing_ms = 0;       ///< 0: it didn't come to an end
    running_stat relay_tx_ms;     ///< what packets need to the relay, but for a constant
    running_stat relay_rx_ms;
};
pj_initial_bwe_stats pj_initial_bwe_get_stats(pj_initial_bwe* bwe);

/// How earlier calls went in the same networks. Bits per second; 0 or less: not known.
struct ko_earlier_bitrates {
    struct video {
        int32_t peer_rx_bitrate = 0;  ///< what the peer received, on average
        int32_t rx_bitrate = 0;
    };
    std::optional<video> last_call = {};
    std::optional<pj_initial_bwe_result> last_probing = {};
};
/// What the main video is to begin with. Without an estimator the parameters tell.
int32_t pj_initial_bwe_choose_bitrate(pj_initial_bwe* bwe, const ko_vid_rc_params& video,
                                      const ko_earlier_bitrates& earlier);

/// Group video calls that begin with relays use the estimator that needs only the relay. The offer or its
/// acknowledgement decides.
void ko_transport_enable_one_side_bwe(transport_p2p* transport, bool on);
bool ko_transport_is_one_side_bwe_enabled(transport_p2p* transport);
ko_one_side_bwe* ko_transport_get_one_side_bwe(transport_p2p* transport);
pj_status_t ko_one_side_bwe_start_probing(ko_one_side_bwe* bwe, transport_p2p* transport);
pj_status_t ko_one_side_bwe_stop_probing(ko_one_side_bwe* bwe, transport_p2p* transport);
void ko_one_side_bwe_reset(ko_one_side_bwe* bwe);
pj_status_t ko_one_side_bwe_set_active_peer(ko_one_side_bwe* bwe, const char* jid_text);
/// What a peer's device found, in steps of 8,000 bits per second. When this call's video sends more than all have room
/// for, its estimator, which may be none, is corrected. Under the stream mutex.
pj_status_t ko_one_side_bwe_set_peer_initial_bandwidth(ko_one_side_bwe* bwe, sender_bwe* sender, const char* jid_text,
                                                       uint32_t uplink, uint32_t downlink, bool is_active_device);
/// What the main video is to begin with, in bits per second. Under the stream mutex.
uint32_t ko_one_side_get_init_video_bitrate(ko_one_side_bwe* bwe);
/// The estimator of what may be sent was corrected to this: bits per second, whatever the name says.
void ko_one_side_bwe_set_clamped_bwe_kbps(ko_one_side_bwe* bwe, int32_t bitrate);
/// For reports, for streams and for the estimators of group calls. Bitrates are in bits per second; 0: not known.
struct ko_one_side_bwe_stats {
    bool is_used = false;  ///< in this call
    bool is_probing = false;
    uint32_t tx_bitrate = 0;
    uint32_t rx_bitrate = 0;
    uint32_t used_bitrate = 0;  ///< with which video began, or to which it was corrected
    bool is_clamped = false;
    bool is_peer_known = false;  ///< one told what it can receive
    uint32_t lowest_peer_rx_bitrate = 0;
    bool is_history_used = false;  ///< video began before this had come to an end
    uint32_t history_bitrate = 0;
    int32_t probing_ms = 0;  ///< 0: it didn't come to an end, like the next two
    int32_t uplink_ms = 0;
    int32_t downlink_ms = 0;
};
ko_one_side_bwe_stats ko_one_side_bwe_get_stats(ko_one_side_bwe* bwe);
/// What was found about the relay that was tried. False when there is nothing yet.
bool ko_one_side_bwe_get_result(ko_one_side_bwe* bwe, transport_relay_latency* out);

// ---- the relay connection ----

/// A relay has let this client in, or packets go to a peer directly.
bool ko_transport_has_network_activity(transport_p2p* transport);
/// In this network, however long ago.
bool ko_transport_has_relay_answered(transport_p2p* transport);

/// This client's address as the service sees it. One without a family is none.
void ko_transport_set_rte_address(transport_p2p* transport, const pj_sockaddr& address);
/// The user's permission to use the second network of the device.
void ko_transport_allow_alt_network(transport_p2p* transport, bool allowed);

/// Which calls measure the bandwidth that they start with.
struct ko_initial_bwe_switches {
    bool enabled = false;         ///< measurements are made and answered
    bool for_video_call = false;  ///< this call is one that makes them
};

/// Both take their other settings from the parameters: the estimator that works with the peer, and the one that needs
/// only the relay.
void ko_transport_configure_initial_bwe(transport_p2p* transport, const ko_media_params& params,
                                        const ko_initial_bwe_switches& switches);
void ko_transport_configure_one_side_bwe(transport_p2p* transport, const ko_media_params& params,
                                         const ko_initial_bwe_switches& switches);

/// When a packet that is being delivered reached the socket, in microseconds since 1970; negative: not known.
int64_t ko_transport_get_pkt_rx_timestamp_usec(const void* packet);

// ---- address families ----

/// Values of `ip_config`. Others are IPv4.
enum ko_ip_version : int32_t {
    kIPv6Preferred = 2,
    kIPVersionOfAddress = 3,  ///< that of this client's address
};

uint16_t ko_other_addr_family(uint16_t family);
/// The host has an interface of that family.
bool ko_addr_family_is_available(uint16_t family);
/// The family that a call is to use. When the host has no interface for it, the other one.
uint16_t ko_addr_family_for_ip_version(int32_t ip_version, const pj_sockaddr& own_address);

constexpr const char* ko_addr_family_name(int family)
{
    return family == PJ_AF_INET ? "IPv4" : family == PJ_AF_INET6 ? "IPv6" : "unknown";
}
