#pragma once

/// The network of a call: its relays, and its paths to the peers. call_transports.h has what lies above it,
/// early_bandwidth.h what is measured on it before media flow.
///
/// Questions go to the call's media, news to its context. A call that has no network yet hears no news, and answers as
/// one that has reached nobody. Under the stream mutex.

#include <span>

#include <ko/media_terms.h>
#include <pjmedia/network_records.h>
#include <pjmedia/transport_events.h>

struct call_media_state;
struct ko_system_context;
struct ko_trov_mcs;

// ---- life; call_transports.h starts and ends it ----

struct call_network_setting {
    transport_p2p_callback callback = nullptr;  ///< gets the call context
    bool is_caller = false;
    pj_timestamp call_start;
};
pj_status_t create_call_network(ko_system_context* context, const call_network_setting& setting);

struct call_network_limits {
    bool has_no_direct_paths = false;
    bool discards_early_packets = false;  ///< those that come before the user has accepted
};
/// Other parameters came into use, or another address family. True when packets take another family than before.
bool limit_call_network(ko_system_context* context, const call_network_limits& limits);

struct call_network_state {
    bool is_video_call = false;
    bool is_sending_video = false;  ///< the own camera is on and not paused
    pj_timestamp connected_at;      ///< 0: not yet
};
/// Whoever changes one of these hands all of them over.
void tell_network_about_call(ko_system_context* context, const call_network_state& state);
/// Pictures no longer wait for the streams.
void release_early_pictures(ko_system_context* context);

// ---- relays ----

/// The service named relays, or the peers are others. `are_connected`: the election takes these peers into account.
pj_status_t use_relays(ko_system_context* context, const relay_access& access,
                       std::span<const transport_peer_info> peers, bool are_connected);
/// Makes the sockets. `has_other_family`: those of the other address family may go before.
pj_status_t find_own_addresses(ko_system_context* context, bool has_other_family);
pj_status_t start_relay_binds(ko_system_context* context);
/// A relay can be used: media may begin.
void note_relay_connection(ko_system_context* context, pj_timestamp time, uint32_t elapsed_ms);
/// The service elected a relay, in the update with that number.
pj_status_t use_elected_relay(ko_system_context* context, const pj_sockaddr& relay, int32_t transaction_id,
                              int32_t expected_transaction_id);

/// The host has an interface of the address family in use. Else the other one is worth a try.
bool has_address_family(const call_media_state& media);
/// PJ_ENOTFOUND when the host has no interface of the other family, or no relay an address.
pj_status_t use_other_address_family(ko_system_context* context, const relay_list& relays);

/// How long packets take from this client to relays; false when the peers need not know yet.
bool take_relay_latencies(ko_system_context* context, bool force, transport_latency_batch* out);
/// The message with them has left.
void note_relay_latencies_told(ko_system_context* context);
/// The relay is elected without the peer's latencies.
bool ignores_peer_latencies(ko_system_context* context);
pj_status_t take_peer_latencies(ko_system_context* context, const char* jid_text, int32_t transaction_id,
                                std::span<const transport_relay_latency> relays);

// ---- peers ----

/// At most as many as `out` has room for: returns their number.
size_t get_own_candidates(const call_media_state& media, std::span<ko_candidate> out);
/// Addresses that can't be a peer's are left out.
pj_status_t add_peer_candidates(ko_system_context* context, std::span<const ko_candidate> candidates);
/// The keys of both sides for direct packets, 16 bytes each.
void use_direct_path_keys(ko_system_context* context, std::span<const uint8_t> own, std::span<const uint8_t> peer);
/// Direct paths are allowed again, and looked for anew.
void renew_direct_paths(ko_system_context* context);

/// The peer's device that answered: media go there.
void connect_to_device(ko_system_context* context, const char* jid_text);
/// The peer told in which network it is, and how it sends; -1: it did not tell that.
void note_peer_network(ko_system_context* context, const char* jid_text, ko_network_medium medium,
                       int32_t protocol = -1);
/// The peer shows that it is there: its network changed.
void answer_peer_probe(ko_system_context* context);
/// No packets are expected meanwhile. No peer: this side.
void note_stream_pause(ko_system_context* context, const char* jid_text, bool is_paused);
/// A new segment of the call begins: whether packets come is found out anew.
void forget_received_traffic(ko_system_context* context);

// ---- this side's network ----

/// It changed: pauses the streams, stops the network transport and forgets sockets, relays and paths. Gives up the API
/// and the stream mutex meanwhile: the call may end.
void leave_network(ko_system_context* context);
/// The way back, when this side's addresses are known again: media go on.
pj_status_t enter_network(ko_system_context* context);
/// The device has another one, whether there is a call or not.
void note_network_of_device(ko_network_medium medium, int32_t mtu);
/// It is another one, or has another MTU: `mtu` of the call's media.
void note_own_network(ko_system_context* context, ko_network_medium medium);
/// Packets leave the host from another address than when the call's sockets were made, or leave it again.
bool has_host_moved(const call_media_state& media);

/// Packets fare badly, or may: looks for a better network of the device, at most every so often. True when the one in
/// use is good.
bool check_own_network(ko_system_context* context, bool is_forced);
/// No other network is tried until the one in use fares worse.
void stay_in_network(ko_system_context* context);
/// The application changed the network: what was found about the others is out of date.
void forget_other_network(ko_system_context* context);

// ---- questions ----

/// Read without a lock.
struct call_network_view {
    uint64_t sent_bytes = 0;
    uint64_t received_bytes = 0;
    int32_t protocol = -1;          ///< ko_transport_protocol to the relay; -1: none
    bool has_direct_path = false;   ///< packets go to the peer without a relay
    bool is_other_network = false;  ///< the device's second one
    uint32_t first_rx_ssrc = 0;     ///< of whom the first packet came; 0: nobody yet
};
call_network_view get_call_network(const call_media_state& media);
/// In this network, however long ago.
bool has_relay_answered(const call_media_state& media);

enum class packet_way { SENT, RECEIVED };
struct packet_route {
    int32_t type = 0;     ///< 1 directly, 2 a relay over UDP, 3 a relay over TCP, 0 not known
    pj_sockaddr address;  ///< of the last packet; without a family: there was none
};
/// That of most packets. With `legacy` the type is that of the path in use, whatever came before.
packet_route get_packet_route(const call_media_state& media, packet_way way, bool legacy);

enum class call_side { OWN, PEER };
/// Under which the internet knows that side; a private one when there is no other. PJ_ENOTFOUND when there is none.
pj_status_t get_public_address(const call_media_state& media, call_side side, pj_sockaddr* out);

/// The media-control session with the relays; none in calls that have none.
ko_trov_mcs* get_control_session(const call_media_state& media);
/// The same where the server takes part in the call's rates; else none.
ko_trov_mcs* find_media_control(ko_system_context* context);
