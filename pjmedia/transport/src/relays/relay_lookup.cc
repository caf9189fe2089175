/// Whose address, whose stream; and how relays are forgotten.

#include <algorithm>
#include <span>

#include <pj/log.h>

#include "relay_state.h"

namespace {

// Finds relays by address and peers by stream id, and wipes what this client has learned of its
// standing with the relays. The searches walk the transport's lists in order and stop at the first
// match. Only the check for video streams takes a mutex itself; the others rely on the caller to
// hold what guards the records. After a reset no relay counts as elected or allocated, so both
// have to be earned anew.
constexpr char SENDER[] = "ko_transport.cc";

}  // namespace

void reset_relays_info(transport_p2p* transport)
{
    PJ_LOG(3, SENDER, "reset_relays_info");
    for (transport_relay& relay : transport->relays) {
        relay.is_allocated = false;
        for (relay_bind_state& bind : relay.binds)
            bind.start_anew();
        std::ranges::fill(relay.own_latencies, relay_latency{});
        relay.is_latency_reported = false;
        relay.used_by_peers = 0;
        for (moment* time :
             {&relay.last_rx, &relay.unanswered, &relay.last_ping_sent, &relay.last_fast_ping, &relay.last_ping_answer})
            time->clear();
        // The ring of pings stays, so an answer to a ping from before the reset is still
        // recognised by its id.
        relay.ping_count = relay.fast_ping_count = relay.ping_answers = 0;
    }
    transport->elected_relay = -1;
    ko_relay_state& state = *transport->relay_state;
    // Six bits wrap around: after 63 comes 0.
    state.latencies.round = (state.latencies.round + 1) & 0x3F;
    state.latencies.batch = {};
    state.binding.has_first_answer = false;
}

int32_t transport_find_relay(const transport_p2p* transport, const pj_sockaddr& address, int32_t* protocol)
{
    for (size_t i = 0; i < transport->relays.count; i++) {
        for (size_t p = 0; p < KO_TRANSPORT_PROTOCOLS; p++) {
            const relay_address_pair& addresses = transport->relays[i].addresses[p];
            if (pj_sockaddr_cmp(&addresses.primary, &address) != 0 &&
                pj_sockaddr_cmp(&addresses.alternate, &address) != 0)
                continue;
            // Written only on a match; after -1 the caller's variable is as it was.
            if (protocol)
                *protocol = static_cast<int32_t>(p);
            return static_cast<int32_t>(i);
        }
    }
    return -1;
}

const pj_sockaddr* transport_relay_address(const transport_p2p* transport, int32_t relay)
{
    // The -1 that `elected_relay` holds while none is elected must not become an index.
    if (relay < 0 || relay >= static_cast<int32_t>(transport->relays.count))
        return nullptr;
    const pj_sockaddr& address = transport->relays[relay].addresses[transport->protocol].primary;
    return address.family == PJ_AF_UNSPEC ? nullptr : &address;
}

bool transport_is_video_ssrc(const transport_p2p* transport, uint32_t ssrc)
{
    const pj_mutex_guard lock(transport->send_mutex);
    const auto& ssrcs = transport->sending.video_ssrcs;
    return std::ranges::find(ssrcs, ssrc) != ssrcs.end();
}

int32_t ko_transport_find_peer_by_ssrc(const transport_p2p* transport, uint32_t ssrc)
{
    for (size_t i = 0; i < transport->peers.count; i++)
        if (check_participant_ssrc_set_for_ssrc_match(transport->peers[i].ssrcs, ssrc))
            return static_cast<int32_t>(i);
    return -1;
}
