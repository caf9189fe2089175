/// Takes over the relays and peers of a call.

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>

#include <ko/net.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/sfu_kdf.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../paths/direct_paths.h"
#include "../paths/network_state.h"
#include "../probing/probing.h"
#include "relay_state.h"

namespace {

// Replaces the relays and peers of a transport with a new set and keeps what still holds of the
// old ones. ko_transport_set_relay_info checks the input, then under the locks settles the
// transaction id, the route's key, the relays, the peers and the elected relay, in that order.
// List positions may change, so the old state is copied first; relays are then found again by
// address and peers by their JID text. The transaction id decides whether the information is taken
// and whether latencies survive. The remaining entry points switch the address family, note
// anomalies and create the session that gets the same peers.
constexpr char SENDER[] = "ko_transport.cc";

// ---- what is accepted ----

bool are_tokens_sound(const relay_access& access)
{
    const std::span relays(access.relays.entries, access.relays.count);
    // The count is checked before a relay's token_index is used, so the index test below keeps the
    // read of access.tokens inside the array. With 2 tokens, index 1 passes and index 2 fails.
    return access.token_count > 0 && access.token_count <= KO_MAX_RELAYS &&
           std::ranges::all_of(relays, [&](const relay_entry& relay) {
               if (relay.token_index >= access.token_count)
                   return false;
               const uint32_t length = access.tokens[relay.token_index].length;
               if (length == 0 || length > KO_RELAY_TOKEN_SIZE)
                   PJ_LOG(1, SENDER, "Error: relay token length %u", length);
               return length > 0 && length <= KO_RELAY_TOKEN_SIZE;
           });
}

bool is_sound(const transport_relay_info& info)
{
    // Later steps fill arrays of KO_MAX_TRANSPORT_PEERS without checking again, so a larger count
    // has to be turned away here. Zero peers are accepted, zero relays are not.
    if (!info.access || info.peer_count > KO_MAX_TRANSPORT_PEERS)
        return false;
    const relay_access& access = *info.access;
    const std::span peers(info.peers, info.peer_count);
    // The relay count is tested first because are_tokens_sound walks that many entries. The key
    // length may be zero, but not more than the array that take_relays copies.
    return access.relays.count > 0 && access.relays.count <= KO_MAX_RELAYS && are_tokens_sound(access) &&
           access.mi_key_length <= sizeof access.mi_key &&
           std::ranges::all_of(peers, [](const transport_peer_info& peer) { return peer.jid_text && *peer.jid_text; });
}

/// Relays without election are few, and not for groups.
bool is_xpop_sound(transport_p2p* transport, const relay_access& access)
{
    // This needs the locks, since a refusal is also noted as a bit in the shared figures. The bits
    // are or-ed in, so both reasons can be recorded over the life of the call.
    const auto count = static_cast<uint32_t>(
        std::ranges::count_if(std::span(access.relays.entries, access.relays.count), &relay_entry::is_xpop));
    const uint32_t most = transport->options->tp.max_xpop_relay_count;
    if (count > most) {
        PJ_LOG(1, SENDER, "xpop relay count %u is greater than max %u", count, most);
        transport->relay_state->figures.xpop_errors |= kXpopTooMany;
        return false;
    }
    // A transaction id above zero is what marks the information as meant for a group call.
    if (count > 0 && access.transaction_id > 0) {
        PJ_LOG(1, SENDER, "xpop should not be enabled for group call");
        transport->relay_state->figures.xpop_errors |= kXpopInGroup;
        return false;
    }
    return true;
}

// Gives the family of the first primary address that is set, or PJ_AF_UNSPEC when there is none.
// init_relay fills the primary addresses in the family then in use, so the result shows which
// family the present relays were taken for.
uint16_t get_family_of_relays(const transport_p2p* transport)
{
    for (const transport_relay& relay : transport->relays)
        for (const relay_address_pair& addresses : relay.addresses)
            if (addresses.primary.family != PJ_AF_UNSPEC)
                return addresses.primary.family;
    return PJ_AF_UNSPEC;
}

/// True when the information is newer than what is there. In group calls nothing else is taken, unless the call has
/// changed over to the other address family.
pj_status_t take_transaction_id(transport_p2p* transport, int32_t id, bool* is_newer)
{
    // Three outcomes, with 5 as the present id: 6 is stored and counts as newer; 5 is taken only
    // if the relays were set up for another family than the one in use; 4 gives PJ_EIGNORED. While
    // the present id is zero or less, an id that isn't newer is accepted without being stored.
    const int32_t present = transport->relay_transaction_id;
    *is_newer = id > present;
    if (*is_newer) {
        transport->relay_transaction_id = id;
        // The base moves up to a fresh request id, so requests numbered from here on can be told
        // from those sent for the earlier relays.
        ko_stun_next_tid(&transport->requests.last_id);
        transport->requests.base_id = transport->requests.last_id;
        transport->relay_state->latencies.was_failover = false;
        return PJ_SUCCESS;
    }
    if (present <= 0)
        return PJ_SUCCESS;
    const uint16_t family = get_family_of_relays(transport);
    // The id stays the same here and is_newer stays false, so the caller still carries the
    // latencies over to the relays in their new family.
    if (id == present && family != transport->families.in_use) {
        PJ_LOG(3, SENDER, "setting relay info transaction_id %d because af changed %d -> %d", id, family,
               transport->families.in_use);
        return PJ_SUCCESS;
    }
    PJ_LOG(3, SENDER, "not setting relay info transaction_id %d <= %d", id, present);
    return PJ_EIGNORED;
}

// ---- what stays when relays and peers change their places ----

struct earlier_relay {
    // Serves as the identity of the relay, because its index may be another one in the new list.
    pj_sockaddr address;
    relay_latency peer_latencies[KO_MAX_TRANSPORT_PEERS][KO_TRANSPORT_PROTOCOLS];
};
// A copy of what take_relays and take_peers are about to overwrite. The row of a peer in
// peer_latencies is its index in peers here, not its index in the new list.
struct earlier_state {
    earlier_relay relays[KO_MAX_RELAYS];
    size_t relay_count = 0;
    transport_peer peers[KO_MAX_TRANSPORT_PEERS];
    size_t peer_count = 0;
    // Keeps the family PJ_AF_UNSPEC when no relay was elected, which find_elected_relay_again
    // reads as "none".
    pj_sockaddr elected;

    // Compares the text and not the pointer. The result points into peers, so subtracting the
    // start of the array gives the row for peer_latencies.
    const transport_peer* find(std::string_view jid_text) const
    {
        for (const transport_peer& peer : std::span(peers, peer_count))
            if (jid_text == peer.jid_text)
                return &peer;
        return nullptr;
    }
};

// UDP goes first and TCP stands in when the relay has no UDP address in the family in use. The
// family of the result is PJ_AF_UNSPEC if both are missing.
const pj_sockaddr& get_first_address(const transport_relay& relay)
{
    const pj_sockaddr& udp = relay.addresses[kTransportProtocolUDP].primary;
    return udp.family != PJ_AF_UNSPEC ? udp : relay.addresses[kTransportProtocolTCP].primary;
}

std::unique_ptr<earlier_state> remember(const transport_p2p* transport)
{
    auto earlier = std::make_unique<earlier_state>();
    earlier->relay_count = transport->relays.count;
    for (size_t i = 0; i < transport->relays.count; i++) {
        earlier->relays[i].address = get_first_address(transport->relays[i]);
        std::memcpy(earlier->relays[i].peer_latencies, transport->relays[i].peer_latencies,
                    sizeof earlier->relays[i].peer_latencies);
    }
    earlier->peer_count = transport->peers.count;
    std::ranges::copy(transport->peers, earlier->peers);
    if (transport->elected_relay >= 0)
        earlier->elected = get_first_address(transport->relays[transport->elected_relay]);
    return earlier;
}

/// A relay is the same also when it is reached over the other address family now.
void carry_latencies_over(transport_p2p* transport, const earlier_state& earlier)
{
    for (const earlier_relay& old : std::span(earlier.relays, earlier.relay_count)) {
        const int32_t index = transport_find_relay(transport, old.address, nullptr);
        if (index < 0)
            continue;
        for (size_t i = 0; i < transport->peers.count; i++)
            if (const transport_peer* peer = earlier.find(transport->peers[i].jid_text))
                std::ranges::copy(old.peer_latencies[peer - earlier.peers], transport->relays[index].peer_latencies[i]);
    }
}

// ---- relays ----

pj_sockaddr address_in(uint16_t family, const relay_endpoint& endpoint)
{
    pj_sockaddr address;
    if (family == PJ_AF_INET)
        ko_sockaddr_from_ipv4(&address, endpoint.ipv4, endpoint.ipv4_port);
    else
        ko_sockaddr_from_ipv6(&address, endpoint.ipv6, endpoint.ipv6_port);
    return address;
}

/// False for a relay that can't be reached.
bool init_relay(const transport_p2p* transport, transport_relay& relay, const relay_entry& entry,
                const relay_token& token)
{
    // The slot may still hold a relay of the previous list, so it is reset before the new values
    // go in.
    start_anew(relay);
    relay.relay_id = entry.relay_id;
    relay.is_xpop = entry.is_xpop;
    relay.token = token;
    const uint16_t family = transport->families.in_use;
    for (size_t protocol = 0; protocol < KO_TRANSPORT_PROTOCOLS; protocol++) {
        relay_address_pair& addresses = relay.addresses[protocol];
        addresses.primary = address_in(family, entry.endpoints[protocol]);
        // Both families are kept for each protocol. One that the service didn't give has the
        // family PJ_AF_UNSPEC, and the relay is usable as long as one of its addresses is set.
        addresses.alternate = address_in(ko_other_addr_family(family), entry.endpoints[protocol]);
        if (addresses.primary.family != PJ_AF_UNSPEC)
            PJ_LOG(3, SENDER, "Relay %d transport %s addr: %s%s", entry.relay_id, protocol == 0 ? "UDP" : "TCP",
                   address_text(addresses.primary).text, entry.recommended ? " (recommended)" : "");
    }
    return std::ranges::any_of(relay.addresses, [](const relay_address_pair& addresses) {
        return addresses.primary.family != PJ_AF_UNSPEC || addresses.alternate.family != PJ_AF_UNSPEC;
    });
}

void take_relays(transport_p2p* transport, const relay_access& access)
{
    relay_election& election = transport->relay_state->election;
    // The election holds indexes into the relay list, so it can't outlive that list.
    election = {};
    transport->relays.count = 0;
    for (const relay_entry& entry : std::span(access.relays.entries, access.relays.count)) {
        // The index is the next free slot and not the position of the entry. The count grows only
        // after init_relay succeeds, so the slot of a failed relay is used again. For A, B, C with
        // B unreachable, skipping gives A at 0 and C at 1, while stopping leaves only A.
        const auto index = static_cast<int32_t>(transport->relays.count);
        if (!init_relay(transport, transport->relays[index], entry, access.tokens[entry.token_index])) {
            PJ_LOG(1, SENDER, "init_relay_info for relay %d failed with %d", entry.relay_id, PJ_EINVAL);
            if (transport->options->tp.disable_break_relay_info_init_loop_on_init_relay_info_failure)
                continue;
            break;
        }
        transport->relays.count++;
        election.uses_xpop |= entry.is_xpop;
        if (!entry.recommended)
            continue;
        PJ_LOG(3, SENDER, "Using server-based relay election");
        // This is set even when the option below keeps the recommendation from being used;
        // get_report_type then still reports an election by the server. If several relays are
        // recommended, the last one wins.
        election.is_by_server = true;
        transport->relay_state->figures.recommended.mark();
        if (transport->options->re.enable_server_recommended_relay)
            election.recommended = index;
    }
    if (election.uses_xpop)
        PJ_LOG(3, SENDER, "xpop enabled relay detected, use xpop relay without election");
    if (election.recommended >= 0)
        PJ_LOG(3, SENDER, "Server-based relay election is enabled, using relay (idx: %d) recommended by server",
               election.recommended);
    // The whole array is copied, whatever part of it is in use; key_length tells how many bytes
    // count.
    std::ranges::copy(access.mi_key, transport->requests.key);
    transport->requests.key_length = access.mi_key_length;
}

/// Packets to the relay are signed with it, when the service wants that.
pj_status_t take_hbh_key(transport_p2p* transport, const transport_relay_info& info)
{
    // With a tag length of zero the key stays all zero and its length is set to 0, which clears an
    // earlier key from the route. Otherwise the key is derived from a master key of 16 bytes and a
    // salt of 14, so the caller's pointers must reach that far. On failure the route is left as it
    // was.
    uint8_t key[KO_SFU_AUTH_KEY_SIZE] = {};
    const int32_t tag_length = info.access->trov_mi_tag_len;
    if (tag_length < 0 || tag_length > static_cast<int32_t>(sizeof key))
        return pj_invalid_arg();
    if (tag_length > 0) {
        if (!info.hbh_master_key || !info.hbh_master_salt) {
            PJ_LOG(1, SENDER, "Unexpected state hbh_trov_mi_tag_len %d hbh_trov_mi_key_len %d", tag_length, 0);
            return pj_invalid_arg(PJ_EBUG);
        }
        constexpr size_t salt_size = 14;
        constexpr size_t key_size = 16;
        if (const pj_status_t status = ko_sfu_kdf(KO_SFU_KEY_TROV_AUTH, {info.hbh_master_salt, salt_size},
                                                  {info.hbh_master_key, key_size}, key)) {
            PJ_LOG(1, SENDER, "Failed to derive hbh keys %d", status);
            return status;
        }
    }
    transport_update_route(transport, [&](transport_route& route) {
        std::ranges::copy(key, route.hbh_key);
        route.hbh_key_length = tag_length > 0 ? sizeof key : 0;
        route.hbh_tag_length = static_cast<uint32_t>(tag_length);
    });
    return PJ_SUCCESS;
}

// ---- peers ----

/// They tell RTCP about pictures from that about sound, and wait for no other mutex.
void hand_video_ssrcs_to_senders(transport_p2p* transport)
{
    // The list is emptied and filled again under one lock, so a sender that holds send_mutex
    // doesn't meet it half filled.
    const pj_mutex_guard lock(transport->send_mutex);
    transport->sending.video_ssrcs.count = 0;
    for (const transport_peer& peer : transport->peers)
        for (const ko_ssrc_set& video : peer.ssrcs.video)
            transport->sending.video_ssrcs[transport->sending.video_ssrcs.count++] = video.media;
}

// Called both when the peers change and when the session is created, so the session gets the peers
// whichever comes first. With the SFU option off it is left without peers.
void hand_peers_to_session(transport_p2p* transport, ko_trov_mcs* session)
{
    if (!transport->options->sfu.enable_trov_sfu)
        return ko_trov_mcs_remove_all_peer_participant_locked(session);
    trov_peer_info peers[KO_MAX_TRANSPORT_PEERS];
    for (size_t i = 0; i < transport->peers.count; i++)
        peers[i] = {transport->peers[i].jid_text, transport->peers[i].pid, transport->peers[i].ssrcs};
    ko_trov_mcs_update_peer_participant_locked(session, peers, transport->peers.count);
    if (transport->peers.count > 0)
        ko_trov_mcs_configure_dl_rbwe_bounds(session);
}

void take_peers(transport_p2p* transport, const transport_relay_info& info, const earlier_state& earlier)
{
    transport->peers.count = info.peer_count;
    for (size_t i = 0; i < info.peer_count; i++) {
        const transport_peer_info& from = info.peers[i];
        transport_peer peer;
        // Only these four fields outlive an update; the rest starts from the defaults of
        // transport_peer or comes from the new information. The old values are read from the copy,
        // because transport->peers is being overwritten in this loop.
        if (const transport_peer* old = earlier.find(from.jid_text)) {
            peer.is_stream_paused = old->is_stream_paused;
            peer.network_medium = old->network_medium;
            peer.is_connected = old->is_connected;
            peer.is_elsewhere = old->is_elsewhere;
        }
        pj_strncpy_status(peer.jid_text, sizeof peer.jid_text, from.jid_text);
        peer.pid = from.pid;
        peer.ssrcs = from.ssrcs;
        transport->peers[i] = peer;
    }
    hand_video_ssrcs_to_senders(transport);
    if (ko_trov_mcs* session = transport->trov_mcs)
        hand_peers_to_session(transport, session);
}

/// The relay in use stays the same, wherever the list names it now.
void find_elected_relay_again(transport_p2p* transport, const pj_sockaddr& address)
{
    // If relay 2 was elected and the new list has its address first, this becomes 0. If nothing
    // was elected or the address is gone, the index is negative. The route gets the same number,
    // so that both keep naming one relay.
    transport->elected_relay = address.family == PJ_AF_UNSPEC ? -1 : transport_find_relay(transport, address, nullptr);
    const int32_t relay = transport->elected_relay;
    transport_update_route(transport, [&](transport_route& route) { route.relay = relay; });
}

}  // namespace

pj_status_t ko_transport_set_relay_info(transport_p2p* transport, const transport_relay_info& info)
{
    if (!transport || !is_sound(info))
        return pj_invalid_arg();
    const relay_access& access = *info.access;
    PJ_LOG(3, SENDER,
           "setting relay info, num_relays: %d, num_peers: %zu, num_tokens: %d,transaction_id: %d, relay_key_len: %u",
           access.relays.count, info.peer_count, access.token_count, access.transaction_id, access.mi_key_length);
    {
        const transport_lock_all locks(transport);
        if (!is_xpop_sound(transport, access))
            return PJ_EINVAL;
        // Asked before and after the id is taken, because the step into a group call shows only as
        // a difference between the two answers. Direct paths are given up at that moment.
        const bool was_group_call = transport_is_group_call(transport);
        bool is_newer = false;
        if (const pj_status_t status = take_transaction_id(transport, access.transaction_id, &is_newer))
            return status;
        if (!was_group_call && transport_is_group_call(transport)) {
            PJ_LOG(3, SENDER, "switching relay info to group call mode");
            if (ko_p2p_give_up(transport))
                transport_notify_path_change(transport);
        }
        if (const pj_status_t status = take_hbh_key(transport, info))
            return status;

        // The copy has to come before take_relays, which starts by emptying the list. An error
        // returned above this point leaves the relay and peer lists untouched.
        const std::unique_ptr<earlier_state> earlier = remember(transport);
        take_relays(transport, access);
        take_peers(transport, info, *earlier);
        find_elected_relay_again(transport, earlier->elected);
        // A newer transaction starts without the peers' old latencies; the same one, or a call
        // without transactions, keeps them.
        if (!is_newer)
            carry_latencies_over(transport, *earlier);
        transport_begin_binding(transport);
        // Peers may have reported on these relays before the relays arrived. Their queued messages
        // can be matched only now that both lists are in place.
        if (access.transaction_id == transport->relay_state->latencies.queue_transaction_id)
            transport_apply_queued_latencies(transport);
    }
    // Done after the locks have been released at the end of the block above.
    pj_initial_bwe_forget_relays(transport->initial_bwe);
    ko_one_side_bwe_forget_relays(transport->one_side_bwe);
    // PJ_EINVAL here means that no relay could be set up; by then the old lists have already been
    // replaced.
    return transport->relays.count > 0 ? PJ_SUCCESS : PJ_EINVAL;
}

// Changes only the family and not the addresses of the relays. When it returns true, the relays
// have to be set again, and take_transaction_id lets that through under an unchanged id.
bool ko_transport_set_relay_address_family(transport_p2p* transport, uint16_t family)
{
    const transport_lock_all locks(transport);
    const bool is_other = transport->families.in_use != family;
    PJ_LOG(3, SENDER, is_other ? "Using %s and resetting relay" : "Using %s", ko_addr_family_name(family));
    // Counts changes to a family, and the first choice even if it changes nothing. Starting with
    // IPv4 in use, choosing IPv4, IPv4, IPv6, IPv4 leaves 2 for IPv4 and 1 for IPv6.
    uint32_t& choices = transport->relay_state->figures.family_choices[family == PJ_AF_INET6];
    if (is_other || choices == 0)
        choices++;
    transport->families.in_use = family;
    return is_other;
}

void ko_transport_add_anomaly(transport_p2p* transport, ko_transport_anomaly anomaly)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport->relay_state->figures.anomalies |= anomaly;
}

pj_status_t ko_transport_create_trov_mcs(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    // A second call finds the session and succeeds without making another. After a failed creation
    // the pointer is still null, so a later call tries again.
    if (transport->trov_mcs)
        return PJ_SUCCESS;
    ko_trov_mcs* session = nullptr;
    if (const pj_status_t status = ko_trov_mcs_create(transport->pool, &session)) {
        PJ_LOG(1, SENDER, "ko_trov_mcs_create error: %d", status);
        return status;
    }
    ko_trov_mcs_set_config(session, transport->options->sfu.mcs_params);
    const ko_transport_call_state call = transport_get_route(transport).call;
    ko_trov_mcs_set_call_state(session, call.connected_at, call.is_video_call);
    hand_peers_to_session(transport, session);
    // Stored last, once configuration, call state and peers have been handed over.
    transport->trov_mcs = session;
    return PJ_SUCCESS;
}
