/// Binds relays, over UDP and where it is blocked over TCP, for as long as the call lives.

#include <algorithm>
#include <span>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/utils/transport_type.h>

#include "../address_text.h"
#include "../packets/relay_messages.h"
#include "../packets/sending.h"
#include "../paths/alt_af_controller.h"
#include "../paths/local_candidates.h"
#include "../paths/network_state.h"
#include "../probing/probing.h"
#include "../transport_worker.h"
#include "relay_state.h"

namespace {

// Sends bind requests to the relays and repeats them until they are answered, which
// relay_answers.cc notes in the same bind state. Each step asks the relays that are due, opens TCP
// beside UDP when no UDP answer comes in time, and closes it again once UDP works. Retries, the
// last request and whether a relay let the client in are kept per relay and protocol, while the
// start of binding and the use of TCP are kept for all together. The same requests serve to rebind
// after silence and to unbind at the end. Bind state is changed under relay_api_mutex, with
// list_mutex taken before it and alt_network_mutex after it.
constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t CHECKED_SILENCE_MS = 60'000;  ///< a relay that was heard within it needs no new bind
constexpr uint32_t PATIENCE_IN_CALL_MS = 1000;   ///< with UDP, before relays are asked over TCP too
constexpr uint32_t TCP_IS_LATE_MS = 5000;        ///< for so long, what was sent over TCP may still reach a relay
// With nothing received for so long after leaving TCP, the used relays are asked again.
constexpr uint32_t SILENCE_AFTER_TCP_MS = 500;
// The least time between two such questions to one relay.
constexpr uint32_t BIND_AGAIN_AFTER_TCP_MS = 200;
constexpr uint32_t OUTAGE_PARTS = 75;  ///< no outage gets longer by more than that part of it
constexpr float SEND_RESULT_WEIGHT = 0.05f;
constexpr uint32_t BOTH_PROTOCOLS = 3;  ///< of `transport_protocol_policy`

int32_t count_of(const transport_p2p* transport)
{
    return static_cast<int32_t>(transport->relays.count);
}

const ko_relay_bind_params& bind_params(const transport_p2p* transport, int32_t protocol)
{
    return transport->options->re.relay_bind_params[protocol];
}

// ---- requests ----

ko_relay_request make_request(transport_p2p* transport, const transport_relay& relay, int32_t protocol,
                              ko_stun_type type)
{
    // The subscription goes in by pointer, so the request has to be written out before that can
    // change. send_binds_to_relay_addr does it in the same call.
    const ko_transport_params& tp = transport->options->tp;
    ko_relay_request request = {
        .type = type,
        .transaction_id = ko_stun_next_tid(&transport->requests.last_id),
        .relay = relay.addresses[protocol].primary,
        .token = {relay.token.data, relay.token.length},
        .integrity_key = transport->requests.mi_key(),
        .subscription = &transport->requests.subscription,
        .subscription_is_text = !tp.enable_sender_subscription_attr,
    };
    // Only the farewell carries the transport types used for sending and receiving. Finding them
    // is why the unbinding holds list_mutex as well.
    if (type == KO_STUN_DEALLOCATE && tp.enable_client_stats_attr) {
        const auto tx = static_cast<transport_type>(ko_transport_get_tx_transport_type(transport, false));
        const auto rx = static_cast<transport_type>(ko_transport_get_rx_transport_type(transport, false));
        request.client_stats = combine_transport_types(&tx, &rx);
    }
    return request;
}

void remember_request(relay_bind_state& bind, const ko_relay_request& request)
{
    relay_bind_request& entry = bind.requests.add();
    entry.tid = request.transaction_id;
    entry.sent = pj_now();
    // Kept beside the monotonic time for latencies that are measured against the relay's clock.
    entry.sent_wall_ms = pj_gettimeofday_usec() / 1000;
    // Tells later whether the answer to this very request confirms the subscription.
    entry.carried_subscription = bind.subscription_pending;
    // Stays set once a plain allocate went out. Probing allocates don't set it, and a relay that
    // got nothing else is not unbound.
    bind.sent_allocate |= request.type == KO_STUN_ALLOCATE;
}

pj_status_t send_binds_to_relay_addr(transport_p2p* transport, int32_t index, int32_t protocol, ko_stun_type type)
{
    transport_relay& relay = transport->relays[index];
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    // Nothing has been changed yet, so the relay remains due.
    if (!slot)
        return PJ_EBUSY;
    const ko_relay_request request = make_request(transport, relay, protocol, type);
    const size_t length = ko_transport_build_relay_request(request, slot->buffer);
    if (length == 0) {
        // Nothing is sent, so the slot has to be given back here. After a send it is not released
        // here, whatever the result.
        ko_transport_release_send_slot(transport, slot);
        return PJ_ETOOSMALL;
    }
    // The answer may come before the send returns.
    if (type != KO_STUN_DEALLOCATE) {
        // Only silence on the protocol in use says that the way to the relay is broken.
        if (protocol == transport->protocol)
            relay.note_question();
        // Adds 1 when this request carries a pending subscription and 0 otherwise.
        transport->relay_state->figures.subscriptions_sent += relay.binds[protocol].subscription_pending;
        remember_request(relay.binds[protocol], request);
    }
    const pj_status_t status = ko_transport_send_packet(transport, 0, protocol, slot, length, request.relay);
    transport_count_send_result(transport, status);
    if (status != PJ_SUCCESS)
        return status;
    if (type != KO_STUN_DEALLOCATE)
        relay.binds[protocol].last_bind.mark();  // what could not be sent is tried again at once
    ko_transport_count_sent(transport, kTrafficBind, length, request.relay);
    if (request.integrity_key.empty())
        PJ_LOG(3, SENDER, "%s: detected relay bind/unbind request without message integrity", __func__);
    return PJ_SUCCESS;
}

// ---- when a relay is due ----

uint32_t get_max_retries(const transport_p2p* transport, int32_t protocol)
{
    const ko_relay_election_params& re = transport->options->re;
    const ko_relay_bind_params& params = bind_params(transport, protocol);
    // With limits of 10 and, for hostile networks, 6, the smaller is 6. Asking both address
    // families then allows 16 tries, or 12 on a hostile network. With one family and no tuning,
    // IPv6 and hostile networks get 6 and the rest 10.
    const uint32_t fewest = std::min(params.max_bind_retries, params.max_bind_retries_hostile);
    if (transport->families.are_both_asked)
        return re.is_hostile_network ? 2 * fewest : params.max_bind_retries + fewest;
    const bool is_ipv6 = transport->families.in_use == PJ_AF_INET6;
    // Tuning gives IPv6 a limit of its own, but a hostile network goes before the family.
    if (re.enable_relay_tuning)
        return re.is_hostile_network ? params.max_bind_retries_hostile
               : is_ipv6             ? params.max_bind_retries_ipv6
                                     : params.max_bind_retries;
    return re.is_hostile_network || is_ipv6 ? fewest : params.max_bind_retries;
}

}  // namespace

bool transport_is_way_silent(const transport_p2p* transport, const transport_relay& relay)
{
    // A question has to be older than this before its missing answer counts. Even then, a recent
    // ping answer or any packet received within KO_SILENCE_MS shows that the way is open.
    constexpr uint32_t LONGEST_ANSWER_MS = 500;
    return relay.unanswered.is_set() && !relay.unanswered.is_within_ms(LONGEST_ANSWER_MS) &&
           !relay.last_ping_answer.is_within_ms(KO_SILENCE_MS) && !transport->received.last.is_within_ms(KO_SILENCE_MS);
}

namespace {

/// The relay in use answers; while there is none, any.
bool is_any_relay_there(const transport_p2p* transport)
{
    // Other relays don't help while the elected one is silent, as the call runs over that one.
    if (transport->elected_relay >= 0) {
        const transport_relay& relay = transport->relays[transport->elected_relay];
        return relay.is_allocated && !transport_is_way_silent(transport, relay);
    }
    return std::ranges::any_of(transport->relays,
                               [](const transport_relay& relay) { return relay.is_allocated.load(); });
}

bool is_bind_due(const transport_p2p* transport, const transport_relay& relay, int32_t protocol)
{
    const relay_bind_state& bind = relay.binds[protocol];
    const ko_relay_bind_params& params = bind_params(transport, protocol);
    // A limit of 0 stops all unforced requests to a relay that isn't bound, including those of a
    // long outage.
    const uint32_t most = get_max_retries(transport, protocol);
    // Shortens the wait after a first request that didn't count as a retry: with a timeout of 1000
    // ms the next may follow after 500.
    const bool is_half =
        bind.retries == 0 && transport->options->re.enable_relay_tuning && params.bind_is_half_on_first_period;
    uint32_t interval = is_half ? params.bind_timeout_in_msec / 2 : params.bind_timeout_in_msec;
    // When the tries are used up, the pauses grow with the time since binding started. After 300
    // seconds they are 4 seconds long, and up to 75 times the timeout the timeout itself remains.
    if (bind.retries >= most)
        interval = std::max(interval, transport->relay_state->binding.started.age_ms() / OUTAGE_PARTS);
    // Holds for bound relays too, so neither a pending subscription nor silence causes a request
    // in each step.
    if (bind.last_bind.is_within_ms(interval))
        return false;
    // A router on the way may have given this client another address, which the relay doesn't know.
    if (bind.is_bound)
        return bind.subscription_pending || transport_is_way_silent(transport, relay);
    // The network may come back after any time.
    return bind.retries < most || (most > 0 && !is_any_relay_there(transport));
}

}  // namespace

// ---- binding ----

pj_status_t transport_bind_relay(transport_p2p* transport, int32_t index, int32_t protocol, relay_bind_options options)
{
    transport_relay& relay = transport->relays[index];
    relay_bind_state& bind = relay.binds[protocol];
    // A burst of 0 switches this protocol off, even for forced requests.
    const uint32_t burst = bind_params(transport, protocol).num_binds_in_a_burst;
    if ((!options.force && !is_bind_due(transport, relay, protocol)) || burst == 0 ||
        relay.addresses[protocol].primary.family == PJ_AF_UNSPEC)
        return PJ_EIGNORED;

    // With one-sided estimation outside group calls the relay gets the probing kind of allocate,
    // which doesn't lead to an unbind later.
    const bool is_probing =
        ko_one_side_bwe_allows_probing(transport->one_side_bwe) && !transport_is_group_call(transport);
    for (uint32_t i = 0; i < burst; i++) {
        // The first failure ends the burst before the retry is counted, so a socket that can't
        // send doesn't use up the tries.
        if (const pj_status_t status = send_binds_to_relay_addr(
                transport, index, protocol, is_probing ? KO_STUN_PROBING_ALLOCATE : KO_STUN_ALLOCATE)) {
            PJ_LOG(1, SENDER, "sendto error for relay bind %d: %d", index, status);
            return status;
        }
        PJ_LOG(3, SENDER, "Bind request sent for relay %d: %s (retry %u, burst %u)", index,
               address_text(relay.addresses[protocol].primary).text, bind.retries, i);
        ko_transport_log_ts_event(transport, KO_TS_RELAY_BIND_REQUEST, pj_now(), index);
    }
    // One for the whole burst, however many packets it had. Extra requests made with count off
    // leave the limit alone, unless the option has them counted.
    if (options.count || transport->options->tp.enable_immediate_subs_bind_inc_retry)
        bind.retries++;
    return PJ_SUCCESS;
}

namespace {

/// True when one was asked.
bool bind_all(transport_p2p* transport, int32_t protocol, relay_bind_options options = {})
{
    bool was_asked = false;
    // The compound assignment calls the function for each relay, where a logical or would stop at
    // the first one asked.
    for (int32_t i = 0; i < count_of(transport); i++)
        was_asked |= transport_bind_relay(transport, i, protocol, options) == PJ_SUCCESS;
    return was_asked;
}

bool is_bound_over_udp(const transport_relay& relay)
{
    return relay.binds[kTransportProtocolUDP].is_bound;
}

/// It was asked anew, and is late with the answer.
bool is_rebind_late(const transport_relay& relay)
{
    // Set by transport_rebind_relay and cleared by the answer that binds the relay again.
    const moment& rebind = relay.binds[kTransportProtocolUDP].rebind;
    return rebind.is_set() && !rebind.is_within_ms(PATIENCE_IN_CALL_MS);
}

/// A relay has let this client in over UDP, and the one in use still answers. Where only this client's packets are
/// blocked, the peers' go on coming: then nothing but the missing answers tells.
bool is_udp_open(const transport_p2p* transport)
{
    // The elected relay can veto: when it is silent or late, it doesn't matter that others are
    // bound over UDP.
    if (transport->elected_relay >= 0) {
        const transport_relay& elected = transport->relays[transport->elected_relay];
        if (transport_is_way_silent(transport, elected) || is_rebind_late(elected))
            return false;
    }
    return std::ranges::any_of(transport->relays, is_bound_over_udp);
}

/// Relays answer on UDP in most networks. Where they don't, or no longer, they are asked over TCP too.
void start_or_stop_tcp(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    // Called while UDP is in use, so the switch below acts only if TCP was started beside it: then
    // it closes TCP.
    if (is_udp_open(transport)) {
        set_best_transport_protocol(transport, kTransportProtocolUDP);
        return;
    }
    // Once a relay has been bound in this call, the wait is at most 1000 ms: a configured 4000
    // becomes 1000, while 600 stays. Before the first bind the configured time holds.
    const uint32_t patience = transport->options->re.udp_bind_timeout_for_tcp_in_msec;
    if (state.binding.has_tcp_started ||
        state.binding.started.is_within_ms(state.figures.first_bound.is_set() ? std::min(patience, PATIENCE_IN_CALL_MS)
                                                                              : patience))
        return;
    // Set before the socket is made, so that a failure isn't repeated in each step. From then on
    // transport_check_binds_failed also takes TCP into account.
    state.binding.has_tcp_started = true;
    if (ko_transport_create_asock(transport, kTransportProtocolTCP) == PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "Start TCP bind after %u ms with no UDP bind succeeds", state.binding.started.age_ms());
    } else {
        PJ_LOG(1, SENDER, "Create TCP asock failed for simultaneous TCP bind");
        transport->traffic.socket_errors |= 1u << kTransportProtocolTCP;
    }
}

/// Calls it for the elected relay, then for those on which peers send.
template <class Do>
void for_used_relays(transport_p2p* transport, Do what)
{
    // Read once, so that a change made by a call can't have the same relay served twice.
    const int32_t elected = transport->elected_relay;
    if (elected >= 0)
        what(elected);
    for (int32_t i = 0; i < count_of(transport); i++)
        if (i != elected && transport->relays[i].used_by_peers != 0)
            what(i);
}

/// Relays send to where they were asked from last. What TCP still carried when it was closed may come after the first
/// questions over UDP: then nothing arrives any more.
void ask_again_after_tcp(transport_p2p* transport)
{
    // Does nothing when packets keep arriving, or when leaving TCP is more than 5 seconds ago.
    if (!transport->relay_state->binding.left_tcp.is_within_ms(TCP_IS_LATE_MS) ||
        transport->received.last.is_within_ms(SILENCE_AFTER_TCP_MS))
        return;
    for_used_relays(transport, [transport](int32_t relay) {
        transport_bind_again(transport, relay, kTransportProtocolUDP, BIND_AGAIN_AFTER_TCP_MS);
    });
}

}  // namespace

void transport_begin_binding(transport_p2p* transport)
{
    // The next step sets the start again. Until then no time runs towards TCP, and a failure of
    // all binds can be told anew.
    relay_binding& binding = transport->relay_state->binding;
    binding.started.clear();
    binding.has_tcp_started = false;
    binding.has_told_failure = false;
}

void transport_relay_bind_step(transport_p2p* transport)
{
    if (transport->connection_count == 0)
        return;  // the host has no network now
    relay_binding& binding = transport->relay_state->binding;
    // Marked by the first step that has a network, so a time without one before it doesn't count
    // as waiting for relays.
    if (!binding.started.is_set())
        binding.started.mark();
    // With a single protocol allowed, there is nothing to start, stop or switch.
    if (transport->options->tp.transport_protocol_policy != BOTH_PROTOCOLS) {
        bind_all(transport, transport->protocol);
        return;
    }
    const bool is_over_tcp = transport->protocol == kTransportProtocolTCP;
    // UDP is asked even while the call runs over TCP, since only an answer shows that it is open
    // again.
    const bool was_asked_over_udp = bind_all(transport, kTransportProtocolUDP);
    if (!is_over_tcp) {
        start_or_stop_tcp(transport);
        ask_again_after_tcp(transport);
    }
    // TCP may have been started just above, and then its first requests go out in the same step.
    if (is_over_tcp || binding.has_tcp_started)
        bind_all(transport, kTransportProtocolTCP);
    // Relays send to where they were asked from last, and UDP may be blocked in one direction only.
    if (is_over_tcp && was_asked_over_udp)
        transport_bind_used_relays(transport, {.force = true, .count = false});
}

void transport_check_binds_failed(transport_p2p* transport)
{
    relay_binding& binding = transport->relay_state->binding;
    // TCP may still have its turn.
    const bool waits_for_tcp = transport->options->tp.transport_protocol_policy == BOTH_PROTOCOLS &&
                               transport->protocol == kTransportProtocolUDP && !binding.has_tcp_started;
    // Told once, until transport_begin_binding allows it again.
    if (binding.has_told_failure || waits_for_tcp)
        return;
    for (const transport_relay& relay : transport->relays) {
        for (int32_t protocol = 0; protocol < static_cast<int32_t>(KO_TRANSPORT_PROTOCOLS); protocol++) {
            const relay_bind_state& bind = relay.binds[protocol];
            // A way that isn't tried, or for which the relay has no address, can't hold the event
            // back.
            if ((protocol != transport->protocol && !binding.has_tcp_started) ||
                relay.addresses[protocol].primary.family == PJ_AF_UNSPEC)
                continue;
            const uint32_t most = get_max_retries(transport, protocol);
            // The last try gets its full time as well: with all 5 tries used and a timeout of 1000
            // ms, a request sent 300 ms ago may still be answered.
            const bool may_answer =
                bind.retries < most ||
                (bind.retries == most &&
                 bind.last_bind.is_within_ms(bind_params(transport, protocol).bind_timeout_in_msec));
            // One way that is bound or may still be is enough to stay silent. The event needs all
            // of them to have failed.
            if (bind.is_bound || may_answer)
                return;
        }
    }
    PJ_LOG(2, SENDER, "No relay is responsive, send kRelayBindsFailed event to app");
    binding.has_told_failure = true;
    ko_transport_post_event<kRelayBindsFailed>(transport);
}

pj_status_t ko_transport_unbind_relays(transport_p2p* transport)
{
    // Relays may be told over which paths the call went.
    const ko_mutex_guard list_lock(transport->list_mutex);
    // Taken second. Code that holds this lock must not go on to take list_mutex.
    const ko_mutex_guard lock(transport->relay_api_mutex);
    for (int32_t i = 0; i < count_of(transport); i++) {
        transport_relay& relay = transport->relays[i];
        bool is_left = true;
        for (int32_t protocol = 0; protocol < static_cast<int32_t>(KO_TRANSPORT_PROTOCOLS); protocol++) {
            relay_bind_state& bind = relay.binds[protocol];
            const char* name = transport_protocol_name(protocol);
            // No plain allocate has gone out this way, so there is nothing to give back. This
            // doesn't stop the relay from counting as left below.
            if (!bind.sent_allocate) {
                PJ_LOG(4, SENDER,
                       bind.last_bind.is_set()
                           ? "Relay unbind: no AllocReq only probing alloc for %s bind request set yet, skip"
                           : "Relay unbind: no %s bind request set yet, skip",
                       name);
                continue;
            }
            if (!bind.is_bound)
                continue;
            const pj_status_t status = send_binds_to_relay_addr(transport, i, protocol, KO_STUN_DEALLOCATE);
            if (status == PJ_SUCCESS) {
                // The relay's answer isn't waited for. After an error the mark stays, so that
                // another call would send the request again.
                bind.is_bound = false;
                PJ_LOG(3, SENDER, "Relay %s unbind sent for relay: %d", name, i);
            } else {
                is_left = false;
                PJ_LOG(1, SENDER, "Relay %s unbind error: %d", name, status);
            }
        }
        // Remains allocated if the farewell failed over either protocol.
        if (is_left)
            relay.is_allocated = false;
    }
    return PJ_SUCCESS;
}

/// A TCP connection to that relay is there: it has to know who this is.
void ko_transport_on_tcp_connected(ko_transport_active_sock* sock, const pj_sockaddr& remote)
{
    auto* transport = static_cast<transport_p2p*>(ko_transport_active_sock_get_user_data(sock));
    if (transport->is_destroying)
        return;
    const ko_mutex_guard lock(transport->relay_api_mutex);
    // The peer of the connection need not be a known relay, and then nobody is asked.
    const int32_t relay = transport_find_relay(transport, remote, nullptr);
    if (relay < 0)
        return;
    PJ_LOG(3, SENDER, "send bind request to relay %d upon tcp connection completes", relay);
    // Forced, as a request tried before the connection stood may have been moments ago. It isn't
    // counted, because it is no retry.
    transport_bind_relay(transport, relay, kTransportProtocolTCP, {.force = true, .count = false});
}

// ---- binding anew ----

pj_status_t transport_rebind_relay(transport_p2p* transport, int32_t index, bool check, bool force)
{
    transport_relay& relay = transport->relays[index];
    // A relay that was never heard is left to the ordinary retries, and one heard within the last
    // minute needs nothing.
    if (check && (!relay.last_rx.is_set() || relay.last_rx.is_within_ms(CHECKED_SILENCE_MS)))
        return PJ_EIGNORED;
    relay.is_allocated = false;
    // Both protocols start over, though only the one in use is asked here. It comes before the
    // request, so that the old bound state and retries don't decide whether one is due.
    for (relay_bind_state& bind : relay.binds)
        bind.start_anew();
    const pj_status_t status = transport_bind_relay(transport, index, transport->protocol, {.force = force});
    PJ_LOG(3, SENDER, "Rebinding to relay %d, status %d", index, status);
    if (status == PJ_SUCCESS) {
        // From here is_rebind_late gives the relay 1000 ms over UDP. Marked only when a request
        // went out, or the lateness would be this client's own.
        relay.binds[transport->protocol].rebind.mark();
        transport->relay_state->figures.last_rebind.mark();
        ko_transport_log_ts_event(transport, KO_TS_TRANSPORT_FAILOVER, pj_now(), 1);
    }
    return status;
}

void transport_rebind_used_relays(transport_p2p* transport, bool check, bool force)
{
    for_used_relays(transport, [&](int32_t relay) { transport_rebind_relay(transport, relay, check, force); });
}

pj_status_t transport_bind_used_relays(transport_p2p* transport, relay_bind_options options)
{
    pj_status_t result = PJ_SUCCESS;
    for_used_relays(transport, [&](int32_t relay) {
        // One relay that can't be asked doesn't stop the rest, but the result tells of it as
        // PJ_EIGNORED, whatever the reason was. With no relay in use it is a success.
        if (transport_bind_relay(transport, relay, transport->protocol, options) != PJ_SUCCESS)
            result = PJ_EIGNORED;
    });
    return result;
}

void transport_bind_again(transport_p2p* transport, int32_t relay, int32_t protocol, uint32_t interval_ms)
{
    // The interval replaces the usual check of whether a bind is due, and keeps repeated callers
    // from flooding the relay.
    if (!transport->relays[relay].binds[protocol].last_bind.is_within_ms(interval_ms))
        transport_bind_relay(transport, relay, protocol, {.force = true, .count = false});
}

// ---- sockets that can't send ----

void transport_count_send_result(transport_p2p* transport, pj_status_t status)
{
    // Senders come here holding relay_api_mutex, so code under this lock must not take that one.
    const ko_mutex_guard lock(transport->alt_network_mutex);
    transport_connection& connection = transport->connections[0];
    const float result = status == PJ_SUCCESS ? 1 : 0;
    // The first result counts fully, and each later one moves the rate by a twentieth of the
    // difference. From 1.0 one failure gives 0.95 and a second 0.9025, so it takes about 45 in a
    // row to get down to 0.1.
    connection.send_success = connection.has_sent
                                  ? connection.send_success + SEND_RESULT_WEIGHT * (result - connection.send_success)
                                  : result;
    connection.has_sent = true;
}

void transport_check_usable_sockets(transport_p2p* transport)
{
    bool is_enabled;
    uint32_t interval;
    uint32_t grace_period;
    float threshold;
    {
        // The options are copied out and the lock released before alt_network_mutex is taken, so
        // the two aren't nested here.
        const ko_mutex_guard lock(transport->relay_api_mutex);
        const ko_transport_params& tp = transport->options->tp;
        is_enabled = tp.enable_connections_send_success_rate_check;
        interval = tp.no_usable_socket_event_reset_interval_ms;
        grace_period = tp.low_connection_bind_success_rate_grace_period_ms;
        threshold = tp.connect_bind_success_rate_fail_threshold;
    }
    moment& last_event = transport->relay_state->binding.last_no_socket_event;
    // After an event, the next has to wait for the interval even if nothing has improved.
    if (!is_enabled || last_event.is_within_ms(interval))
        return;
    {
        const ko_mutex_guard lock(transport->alt_network_mutex);
        for (transport_connection& connection : std::span(transport->connections, transport->connection_count)) {
            // One connection that works, or hasn't sent yet, is enough: its failing time starts
            // over and no event is posted.
            if (!connection.has_sent || connection.send_success > threshold) {
                connection.is_failing.clear();
                return;
            }
            if (!connection.is_failing.is_set())
                connection.is_failing.mark();
            // A low rate has to last for the grace period, so a short burst of errors doesn't
            // raise the event.
            if (connection.is_failing.is_within_ms(grace_period))
                return;
        }
    }
    PJ_LOG(2, SENDER, "Emit kTransportNoUsableSocketEvent due to all connections having low send success rate");
    last_event.mark();
    ko_transport_post_event<kTransportNoUsableSocketEvent>(transport);
}

// ---- the protocol ----

void set_best_transport_protocol(transport_p2p* transport, int32_t protocol)
{
    relay_binding& binding = transport->relay_state->binding;
    const bool is_other = transport->protocol != protocol;
    // UDP was in use with TCP started beside it. No switch is needed then, but TCP still has to be
    // closed.
    const bool was_beside = protocol == kTransportProtocolUDP && binding.has_tcp_started;
    if (!is_other && !was_beside)
        return;
    if (is_other) {
        PJ_LOG(3, SENDER, "Switch transport protocol from %s to %s ", transport_protocol_name(transport->protocol),
               transport_protocol_name(protocol));
        transport->protocol = protocol;
        transport->relay_state->figures.changes_to_udp += protocol == kTransportProtocolUDP;
        // The route has its own copy of the protocol, which must change together with the one
        // above.
        transport_update_route(transport, [&](transport_route& route) { route.protocol = protocol; });
    }
    if (protocol == kTransportProtocolTCP) {
        // Has to be found before the loop below resets the UDP binds, after which no relay would
        // count as bound over UDP.
        binding.has_left_udp = std::ranges::any_of(transport->relays, is_bound_over_udp);
    } else {
        PJ_LOG(3, SENDER, "Close TCP activesock");
        transport_close_socket(transport, 0, kTransportProtocolTCP);
        // Lets TCP start again, should UDP fail later.
        binding.has_tcp_started = false;
        // Opens the time in which ask_again_after_tcp watches for silence.
        binding.left_tcp.mark();
    }
    for (transport_relay& relay : transport->relays) {
        // Relies on there being two protocols numbered 0 and 1, so that the difference gives the
        // other one. The binds of the chosen protocol are kept.
        relay.binds[1 - protocol].start_anew();  // should that way open again, the relay answers there
        relay.unanswered.clear();
    }
    PJ_LOG(3, SENDER, "set_best_transport_protocol: resending extra relay binds");
    // Forced although relays may be bound already: they send to where they were asked from last,
    // and this moves them to the chosen way.
    bind_all(transport, protocol, {.force = true});
    // Closing a TCP connection that was merely tried beside UDP is no change to the app.
    if (is_other)
        ko_transport_post_event<kTransportProtocolChanged>(transport);
}
