/// Relays that let this client in: what their answers tell, and how far they are.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/relay_messages.h"
#include "../packets/sending.h"
#include "../paths/local_candidates.h"
#include "../probing/probing.h"
#include "../transport_worker.h"
#include "relay_state.h"

namespace {

// Turns a relay's answer to a bind request into a bound relay with a known latency, and lets the
// election run again. The answer is matched by its transaction id with the request that
// relay_binding.cc remembered, which gives the sending time and tells whether the subscription
// went along. The client's address as the relay saw it becomes a local candidate. The relay's
// state is changed under relay_api_mutex, which is taken twice, with list_mutex and the estimators
// in between, so the second part looks at that state afresh.
constexpr char SENDER[] = "ko_transport.cc";
constexpr int32_t REPORT_THRESHOLD_MS = 100;  ///< by which a latency has to fall before the peers are told again

void on_refusal(transport_p2p* transport, int32_t code)
{
    // The place in this list is the number of the bit in alloc_errors: 401 sets bit 0, 600 sets
    // bit 22, and a code that isn't listed sets bit 23. Reordering or inserting codes changes what
    // the bits mean.
    constexpr int32_t codes[] = {401, 450, 451, 452, 453, 454, 455, 456, 457, 400, 403, 420,
                                 430, 431, 432, 433, 437, 438, 441, 442, 487, 500, 600};
    const auto place = std::ranges::find(codes, code) - codes;  // behind all: another one
    // Bits add up over the call, so one refusal doesn't hide an earlier one of another kind.
    transport->relay_state->figures.alloc_errors |= 1u << place;
    PJ_LOG(1, SENDER, "Received alloc error response from server, error_code %d", code);
    ko_transport_log_ts_event(transport, KO_TS_RELAY_BIND_ERROR, pj_now(), code);
}

/// There and back by this client's clock, or there by the clocks of both ends.
relay_latency measure(const transport_p2p* transport, const relay_bind_request& request, uint64_t server_time_ms)
{
    enum { LOCAL_CLOCK = 1, LOCAL_CLOCK_AND_ELECTION = 2 };
    const int32_t source = transport->options->re.timestamp_source;
    if (source == LOCAL_CLOCK || source == LOCAL_CLOCK_AND_ELECTION) {
        // The clock of the relay plays no part here, so the result is a true round trip.
        return {kLatencyValid, true, static_cast<int32_t>(pj_msec_since(request.sent))};
    }
    constexpr int64_t limit = 0x7FFFFE;  // as far as messages to the peers can tell
    // Subtracted as unsigned and then read as signed, so a server clock that is behind gives a
    // negative number: 1000 at the server and 1040 here make -40. The offset between both clocks
    // is part of the result, so it compares relays rather than measuring a distance.
    const auto difference = static_cast<int64_t>(server_time_ms - static_cast<uint64_t>(request.sent_wall_ms));
    return {kLatencyValid, false, static_cast<int32_t>(std::clamp(difference, -limit, limit))};
}

void take_latency(transport_p2p* transport, const relay_datagram& datagram, const relay_latency& latency)
{
    transport_relay& relay = transport->relays[datagram.relay];
    relay_latency& own = relay.own_latencies[datagram.protocol];
    PJ_LOG(3, SENDER, "Relay %s latency for relay idx %d: %dms with bias: 0ms", datagram.protocol == 0 ? "UDP" : "TCP",
           datagram.relay, latency.ms);
    // The latency of such a relay is logged but neither kept nor told to the peers.
    if (relay.is_xpop)
        return;
    if (!relay_latency_is_better(latency, own)) {
        PJ_LOG(3, SENDER, "Ignored higher relay latency for relay idx %d: %dms with bias: 0ms", datagram.relay,
               latency.ms);
        return;
    }
    // Small gains aren't worth another message. With 250 ms reported, 160 ms is ignored because it
    // gains 90, while 140 ms is taken because it gains 110. As long as the old value has not been
    // reported, each better one is taken.
    if (relay.is_latency_reported && own.is_valid() && own.ms - latency.ms <= REPORT_THRESHOLD_MS) {
        PJ_LOG(3, SENDER, "Ignored relay latency for relay idx %d: %dms, old is %dms, threshold is %dms",
               datagram.relay, latency.ms, own.ms, REPORT_THRESHOLD_MS);
        return;
    }
    own = latency;
    // The flag belonged to the old value. It is cleared before the report of the new one.
    relay.is_latency_reported = false;
    transport_report_latency(transport, datagram.relay, datagram.protocol);
}

/// The service has chosen it, perhaps before it answered.
bool is_choice_of_service(transport_p2p* transport, int32_t index)
{
    const relay_election& election = transport->relay_state->election;
    // Covers two cases: without an election by the server the result is false, and for the
    // recommended relay it is true.
    if (!election.is_by_server || index == election.recommended)
        return election.is_by_server;
    // The service may have named a relay by an address that had no matching index then. While no
    // relay is active, the address in the route tells whether it is this one.
    const pj_sockaddr* address = transport_relay_address(transport, index);
    const pj_sockaddr elected = transport_get_route(transport).relay_address;
    return !transport->is_relay_active && address && pj_sockaddr_cmp(address, &elected) == 0;
}

void elect(transport_p2p* transport, int32_t index)
{
    // Otherwise this client elects by itself, unless the election uses xpop: then an ordinary
    // relay's answer changes nothing.
    if (transport->relays[index].is_xpop || is_choice_of_service(transport, index))
        transport_elect_by_server(transport, index);
    else if (!transport->relay_state->election.uses_xpop)
        update_best_relays(transport);
}

/// Returns false when nothing more comes of the answer.
bool take_answer(transport_p2p* transport, const relay_datagram& datagram, const ko_allocate_response& answer,
                 relay_bind_request* request)
{
    transport_relay& relay = transport->relays[datagram.relay];
    relay_bind_state& bind = relay.binds[datagram.protocol];
    // Points into the list of requests, so it holds only under relay_api_mutex, which the caller
    // has. That is why the entry is copied out below.
    const relay_bind_request* found = bind.requests.find(answer.transaction_id);
    if (!found) {
        const bool is_strict = transport->options->tp.enable_strict_stun_tid_check;
        PJ_LOG(1, SENDER, "Unknown STUN tid for incoming allocate response, %s", is_strict ? "ignored" : "continuing");
        if (is_strict)
            return false;
    }
    // Comes after the check of the id, so in strict mode a refusal with an unknown id isn't even
    // counted.
    if (answer.error_code) {
        on_refusal(transport, *answer.error_code);
        return false;  // no sign of life: anybody may have sent it, and such a relay is of no use
    }
    relay.last_rx.mark();
    // Questions are noted only for the protocol in use, so an answer over the other one must not
    // settle them.
    if (datagram.protocol == transport->protocol)
        relay.unanswered.clear();
    if (found) {
        *request = *found;
        // A request sent before the subscription became pending proves nothing about it. Then it
        // stays pending, and is_bind_due keeps asking although the relay is bound.
        if (found->carried_subscription) {
            bind.subscription_pending = false;
            PJ_LOG(3, SENDER, "Subscription succeeds on relay %d", datagram.relay);
        }
    } else {
        // Without a remembered request the last bind stands in. Its wall time is found from its
        // age: 80 ms old at 10000 gives 9920.
        request->sent = bind.last_bind.time();
        request->sent_wall_ms = pj_gettimeofday_usec() / 1000 - bind.last_bind.age_ms();
    }
    return true;
}

}  // namespace

void transport_on_allocate_answer(transport_p2p* transport, const relay_datagram& datagram)
{
    ko_allocate_response answer;
    if (const pj_status_t status = ko_transport_read_allocate_response({datagram.data, datagram.size}, &answer)) {
        PJ_LOG(1, SENDER, "Error parsing server alloc response: %d", status);
        return;
    }
    // Counted before the answer is matched, so refused and unknown ones are traffic as well.
    transport->traffic.rx_bind_bytes += datagram.size;
    relay_bind_request request;
    {
        const ko_mutex_guard lock(transport->relay_api_mutex);
        if (!take_answer(transport, datagram, answer, &request))
            return;
        store_server_reflexive_ip(transport, datagram.relay, answer.mapped_address);
    }
    // Runs with no lock held: the estimators' way back into the transport takes relay_api_mutex by
    // itself.
    pj_initial_bwe_on_rott_response(transport->initial_bwe, transport, datagram.relay,
                                    static_cast<int64_t>(answer.server_time_ms), answer.transaction_id);
    transport_tell_server_time(transport, answer.server_time_ms, request.sent);
    {
        // ko_transport_unbind_relays takes list_mutex before relay_api_mutex. Taking it here while
        // still holding the other would reverse that order and could deadlock.
        const ko_mutex_guard lock(transport->list_mutex);
        transport_reflexive_ports(transport).last_allocate.mark();
        if (const ko_candidate* candidate = ko_transport_add_local_candidate(transport, answer.mapped_address, false))
            ko_transport_post_event<kReflexiveCandidateGathered>(transport, *candidate);
    }

    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport_relay& relay = transport->relays[datagram.relay];
    relay_bind_state& bind = relay.binds[datagram.protocol];
    // A burst brings several answers, and the first one binds. The others have renewed the signs
    // of life above, but cause no second latency or election.
    if (bind.is_bound)
        return;
    // An answer from an earlier generation still shows that the relay lives and which address it
    // saw, but it must not bind under the new ids.
    if (!ko_stun_tid_in_generation(transport->requests.base_id, answer.transaction_id)) {
        PJ_LOG(3, SENDER, "Ignoring alloc response for the previous relay_transaction_id");
        return;
    }
    bind.is_bound = true;
    // Ends the waiting that is_rebind_late watches, which would otherwise make UDP count as
    // blocked.
    bind.rebind.clear();
    relay.is_allocated = true;
    ko_transport_log_ts_event(transport, KO_TS_RELAY_BIND_RESPONSE, pj_now(), datagram.relay);
    ko_relay_state& state = *transport->relay_state;
    state.binding.has_answer_here = true;
    if (!state.figures.first_bound.is_set())
        state.figures.first_bound.mark();
    // The exchange lets one answer through, whichever relay sends it first. The logged value is
    // the time from the start of binding to this answer.
    if (!state.binding.has_first_answer.exchange(true)) {
        ko_transport_log_ts_event(transport, KO_TS_RELAY_BIND, pj_now(),
                                  static_cast<int32_t>(state.binding.started.age_ms()));
        // Once media has come in, probing isn't asked for any more.
        if (!transport->received.first_rtp.is_set())
            transport_ask_for_probing(transport);
    }
    // The relay is bound by now, but neither its latency nor the election is touched.
    if (transport->relay_transaction_id == 0 && ko_one_side_bwe_allows_probing(transport->one_side_bwe)) {
        PJ_LOG(3, SENDER, "Skip relay latency at call offer in group calls");
        return;
    }
    // Before the election, so that it runs with the new latency in place.
    take_latency(transport, datagram, measure(transport, request, answer.server_time_ms));
    elect(transport, datagram.relay);
}
