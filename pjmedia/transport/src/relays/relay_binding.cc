/// Binds relays, watches over those in use, and binds them anew when they fall silent.

#include <algorithm>
#include <span>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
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

constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t CHECKED_SILENCE_MS = 60'000;  ///< a relay that was heard within it needs no new bind
constexpr float SEND_RESULT_WEIGHT = 0.05f;
constexpr uint32_t BOTH_PROTOCOLS = 3;  ///< of `transport_protocol_policy`

int32_t count_of(const transport_p2p* transport)
{
    return static_cast<int32_t>(transport->relay_count);
}

const ko_relay_bind_params& bind_params(const transport_p2p* transport, int32_t protocol)
{
    return transport->options.re.relay_bind_params[protocol];
}

// ---- requests ----

std::span<const uint8_t> mi_key(const transport_p2p* transport)
{
    return {transport->mi_key, transport->mi_key_length};
}

ko_relay_request make_request(transport_p2p* transport, const transport_relay& relay, int32_t protocol,
                              ko_stun_type type)
{
    const ko_transport_params& tp = transport->options.tp;
    ko_relay_request request = {
        .type = type,
        .transaction_id = ko_stun_next_tid(&transport->transaction_id),
        .relay = relay.addresses[protocol].primary,
        .token = {relay.token.data, relay.token.length},
        .integrity_key = mi_key(transport),
        .subscription = &transport->stream_subscription,
        .subscription_is_text = !tp.enable_sender_subscription_attr,
    };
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
    entry.sent_wall_ms = pj_gettimeofday_usec() / 1000;
    entry.carried_subscription = bind.subscription_pending;
    bind.last_type = request.type;
    bind.sent_allocate |= request.type == KO_STUN_ALLOCATE;
}

pj_status_t send_binds_to_relay_addr(transport_p2p* transport, int32_t index, int32_t protocol, ko_stun_type type)
{
    transport_relay& relay = transport->relays[index];
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;
    const ko_relay_request request = make_request(transport, relay, protocol, type);
    const size_t length = ko_transport_build_relay_request(request, slot->buffer);
    if (length == 0) {
        ko_transport_release_send_slot(transport, slot);
        return PJ_ETOOSMALL;
    }
    // The answer may come before the send returns.
    if (type != KO_STUN_DEALLOCATE) {
        transport->relay_state->subscriptions_sent += relay.binds[protocol].subscription_pending;
        remember_request(relay.binds[protocol], request);
    }
    const pj_status_t status = ko_transport_send_packet(transport, 0, protocol, slot, length, request.relay);
    transport_count_send_result(transport, status);
    if (status != PJ_SUCCESS)
        return status;
    if (type != KO_STUN_DEALLOCATE)
        relay.binds[protocol].last_bind.mark();  // what could not be sent is tried again at once
    ko_transport_count_sent(transport, kTrafficBind, length, request.relay);
    if (request.integrity_key.empty()) {
        PJ_LOG(3, SENDER, "%s: detected relay bind/unbind request without message integrity", __func__);
        transport->traffic.unsigned_binds++;
    }
    return PJ_SUCCESS;
}

// ---- when a relay is due ----

uint32_t get_max_retries(const transport_p2p* transport, int32_t protocol)
{
    const ko_relay_election_params& re = transport->options.re;
    const ko_relay_bind_params& params = bind_params(transport, protocol);
    const uint32_t fewest = std::min(params.max_bind_retries, params.max_bind_retries_hostile);
    if (transport->is_parallel_af_check)
        return re.is_hostile_network ? 2 * fewest : params.max_bind_retries + fewest;
    const bool is_ipv6 = transport->relay_address_family == PJ_AF_INET6;
    if (re.enable_relay_tuning)
        return re.is_hostile_network ? params.max_bind_retries_hostile
               : is_ipv6             ? params.max_bind_retries_ipv6
                                     : params.max_bind_retries;
    return re.is_hostile_network || is_ipv6 ? fewest : params.max_bind_retries;
}

bool is_bind_due(const transport_p2p* transport, const relay_bind_state& bind, int32_t protocol)
{
    const ko_relay_bind_params& params = bind_params(transport, protocol);
    const bool is_half =
        bind.retries == 0 && transport->options.re.enable_relay_tuning && params.bind_is_half_on_first_period;
    if (bind.last_bind.is_within_ms(is_half ? params.bind_timeout_in_msec / 2 : params.bind_timeout_in_msec))
        return false;
    return bind.is_bound ? bind.subscription_pending : bind.retries < get_max_retries(transport, protocol);
}

void log_failover(transport_p2p* transport, int32_t what)
{
    ko_transport_log_ts_event(transport, KO_TS_TRANSPORT_FAILOVER, pj_now(), what);
}

}  // namespace

// ---- binding ----

pj_status_t transport_bind_relay(transport_p2p* transport, int32_t index, int32_t protocol, relay_bind_options options)
{
    transport_relay& relay = transport->relays[index];
    relay_bind_state& bind = relay.binds[protocol];
    const uint32_t burst = bind_params(transport, protocol).num_binds_in_a_burst;
    if ((!options.force && !is_bind_due(transport, bind, protocol)) || burst == 0 ||
        relay.addresses[protocol].primary.family == PJ_AF_UNSPEC)
        return PJ_EIGNORED;

    const bool is_probing =
        ko_one_side_bwe_allows_probing(transport->one_side_bwe) && !transport_is_group_call(transport);
    for (uint32_t i = 0; i < burst; i++) {
        if (const pj_status_t status = send_binds_to_relay_addr(
                transport, index, protocol, is_probing ? KO_STUN_PROBING_ALLOCATE : KO_STUN_ALLOCATE)) {
            PJ_LOG(1, SENDER, "sendto error for relay bind %d: %d", index, status);
            return status;
        }
        PJ_LOG(3, SENDER, "Bind request sent for relay %d: %s (retry %u, burst %u)", index,
               address_text(relay.addresses[protocol].primary).text, bind.retries, i);
        ko_transport_log_ts_event(transport, KO_TS_RELAY_BIND_REQUEST, pj_now(), index);
    }
    if (options.count || transport->options.tp.enable_immediate_subs_bind_inc_retry)
        bind.retries++;
    return PJ_SUCCESS;
}

namespace {

void bind_all(transport_p2p* transport, int32_t protocol)
{
    for (int32_t i = 0; i < count_of(transport); i++)
        transport_bind_relay(transport, i, protocol, {});
}

/// Relays answer on UDP in most networks. Where they don't, they are asked over TCP too.
void bind_over_tcp_when_udp_is_silent(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    const std::span relays(transport->relays, transport->relay_count);
    const uint32_t patience = transport->options.re.udp_bind_timeout_for_tcp_in_msec;
    if (transport->protocol != kTransportProtocolUDP || state.has_tcp_started ||
        state.binds_started.is_within_ms(state.was_over_tcp ? std::min(patience, 500u) : patience) ||
        std::ranges::any_of(relays,
                            [](const auto& relay) { return relay.binds[kTransportProtocolUDP].is_bound.load(); }))
        return;
    state.has_tcp_started = true;
    if (ko_transport_create_asock(transport, kTransportProtocolTCP) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Create TCP asock failed for simultaneous TCP bind");
        return;
    }
    PJ_LOG(3, SENDER, "Start TCP bind after %u ms with no UDP bind succeeds", state.binds_started.age_ms());
    bind_all(transport, kTransportProtocolTCP);
}

}  // namespace

void transport_begin_binding(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    state.binds_started.clear();
    state.has_tcp_started = false;
    state.has_told_binds_failed = false;
}

void transport_relay_bind_step(transport_p2p* transport)
{
    if (transport->connection_count == 0)
        return;  // the host has no network now
    ko_relay_state& state = *transport->relay_state;
    if (!state.binds_started.is_set())
        state.binds_started.mark();
    if (transport->options.tp.transport_protocol_policy == BOTH_PROTOCOLS) {
        bind_all(transport, kTransportProtocolUDP);
        bind_over_tcp_when_udp_is_silent(transport);
        if (transport->protocol == kTransportProtocolUDP)
            return;
    }
    // Where only TCP gets through, new relays are reached by nothing else.
    bind_all(transport, transport->protocol);
}

pj_status_t ko_transport_unbind_relays(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    for (int32_t i = 0; i < count_of(transport); i++) {
        transport_relay& relay = transport->relays[i];
        bool is_left = true;
        for (int32_t protocol = 0; protocol < static_cast<int32_t>(KO_TRANSPORT_PROTOCOLS); protocol++) {
            relay_bind_state& bind = relay.binds[protocol];
            const char* name = transport_protocol_name(protocol);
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
                bind.is_bound = false;
                PJ_LOG(3, SENDER, "Relay %s unbind sent for relay: %d", name, i);
            } else {
                is_left = false;
                PJ_LOG(1, SENDER, "Relay %s unbind error: %d", name, status);
            }
        }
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
    const int32_t relay = transport_find_relay(transport, remote, nullptr);
    if (relay < 0)
        return;
    PJ_LOG(3, SENDER, "send bind request to relay %d upon tcp connection completes", relay);
    transport_bind_relay(transport, relay, kTransportProtocolTCP, {.force = true, .count = false});
}

// ---- binding anew ----

namespace {

/// Calls it for the elected relay, then for those on which peers send.
template <class Do>
void for_used_relays(transport_p2p* transport, Do what)
{
    const int32_t elected = transport->elected_relay;
    if (elected >= 0)
        what(elected);
    for (int32_t i = 0; i < count_of(transport); i++)
        if (i != elected && transport->relays[i].used_by_peers != 0)
            what(i);
}

/// `check`: only when it was heard once and has been silent for long.
pj_status_t rebind_relay(transport_p2p* transport, int32_t index, bool check, bool force)
{
    transport_relay& relay = transport->relays[index];
    if (check && (!relay.last_rx.is_set() || relay.last_rx.is_within_ms(CHECKED_SILENCE_MS)))
        return PJ_EIGNORED;
    relay.is_allocated = false;
    for (relay_bind_state& bind : relay.binds)
        start_anew(bind);
    const pj_status_t status = transport_bind_relay(transport, index, transport->protocol, {.force = force});
    PJ_LOG(3, SENDER, "Rebinding to relay %d, status %d", index, status);
    if (status == PJ_SUCCESS) {
        relay.binds[transport->protocol].rebind.mark();
        transport->relay_state->last_rebind.mark();
        log_failover(transport, 1);
    }
    return status;
}

}  // namespace

void transport_rebind_used_relays(transport_p2p* transport, bool check, bool force)
{
    for_used_relays(transport, [&](int32_t relay) { rebind_relay(transport, relay, check, force); });
}

pj_status_t transport_bind_used_relays(transport_p2p* transport, relay_bind_options options)
{
    pj_status_t result = PJ_SUCCESS;
    for_used_relays(transport, [&](int32_t relay) {
        if (transport_bind_relay(transport, relay, transport->protocol, options) != PJ_SUCCESS)
            result = PJ_EIGNORED;
    });
    return result;
}

void transport_rebind_silent_relay(transport_p2p* transport, int32_t relay)
{
    rebind_relay(transport, relay, true, false);
}

void transport_repeat_lost_rebind(transport_p2p* transport, int32_t relay, int32_t protocol)
{
    constexpr uint32_t LONGEST_ANSWER_MS = 200;
    const relay_bind_state& bind = transport->relays[relay].binds[protocol];
    if (bind.rebind.is_set() && !bind.last_bind.is_within_ms(LONGEST_ANSWER_MS))
        transport_bind_relay(transport, relay, protocol, {.force = true, .count = false});
}

// ---- relays that fall silent in mid-call ----

namespace {

enum class relay_care : uint8_t { none, rebind, reset };

uint32_t younger(const moment& a, const moment& b)
{
    return std::min(a.age_ms(), b.age_ms());
}

relay_care check_relay(const transport_p2p* transport, int32_t index)
{
    const ko_transport_params& tp = transport->options.tp;
    const transport_relay& relay = transport->relays[index];
    const uint32_t unresponsive = tp.relay_unresponsive_timeout;
    const uint32_t reset = tp.relay_unresponsive_reset_timeout;
    if (relay.last_rx.is_within_ms(unresponsive))
        return relay_care::none;
    if (relay.last_ping_answer.is_set() && !relay.last_ping_answer.is_within_ms(unresponsive) &&
        relay.last_ping_sent.is_within_ms(unresponsive) && relay.last_ping_sent.age_ms() > reset) {
        PJ_LOG(2, SENDER, "No data and pings from relay %d resetting relay contexts", index);
        return relay_care::reset;
    }
    const uint32_t since_bind = relay.binds[transport->protocol].last_bind.age_ms();
    if (since_bind < reset)
        return relay_care::none;
    if (since_bind > unresponsive)
        return relay_care::rebind;
    PJ_LOG(2, SENDER, "No data from relay %d after rebind attempt, resetting relay contexts", index);
    return relay_care::reset;
}

/// By direction: what this client sends, what peers send, or both.
void count_silence(const transport_p2p* transport, int32_t index, ko_relay_silence_stats* stats)
{
    const transport_relay& relay = transport->relays[index];
    const bool is_elected = index == transport->elected_relay;
    const bool is_used_by_peers = relay.used_by_peers == 2;
    const uint32_t silence =
        is_elected && !is_used_by_peers ? younger(relay.last_rx, relay.last_ping_answer) : relay.last_rx.age_ms();
    running_stat& stat = !is_elected ? stats->peers_packets : is_used_by_peers ? stats->both : stats->own_packets;
    running_stat_add(&stat, static_cast<int32_t>(silence));
}

relay_care check_relay_v2(const transport_p2p* transport, int32_t index)
{
    const ko_transport_params& tp = transport->options.tp;
    const transport_relay& relay = transport->relays[index];
    const bool is_elected = index == transport->elected_relay;
    const bool is_used_by_peers = relay.used_by_peers == 2;
    // Where nobody but this client sends, pings are all that comes back.
    const bool counts_pings = is_elected && !is_used_by_peers;
    const int direction = !is_elected ? 1 : is_used_by_peers ? 2 : 0;
    const uint32_t silence = counts_pings ? younger(relay.last_rx, relay.last_ping_answer) : relay.last_rx.age_ms();
    if (silence < tp.relay_unresponsive_timeout)
        return relay_care::none;
    const relay_bind_state& bind = relay.binds[transport->protocol];
    if (bind.last_bind.age_ms() > tp.relay_unresponsive_timeout) {
        PJ_LOG(2, SENDER, "No data or pings from relay %d (dir %d) for %ums, rebind with relay", index, direction,
               silence);
        return relay_care::rebind;
    }
    if (!bind.rebind.is_set() || bind.rebind.is_within_ms(tp.relay_unresponsive_reset_timeout))
        return relay_care::none;
    PJ_LOG(2, SENDER,
           "No data or pings from relay %d (dir %d) for %ums, %ums after rebind attempt, resetting relay contexts",
           index, direction, silence, bind.rebind.age_ms());
    return relay_care::reset;
}

/// All relays are bound and measured from the beginning; packets go on to the old one until another is elected.
void reset_all_relays(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    state.was_failover = true;
    state.failovers++;
    if (const pj_sockaddr* address = transport_relay_address(transport, transport->elected_relay))
        state.failed_relay = *address;
    {
        const ko_mutex_guard lock(transport->relay_context_mutex);
        reset_relays_info(transport);
        if (transport->protocol == kTransportProtocolUDP)
            transport_begin_binding(transport);  // TCP has its turn again
    }
    transport_notify_path_change(transport);
    state.last_failover.mark();
    log_failover(transport, 2);
}

}  // namespace

void transport_relay_failover_step(transport_p2p* transport)
{
    const ko_transport_params& tp = transport->options.tp;
    if (transport->selected_pair >= 0 || !transport->is_relay_active ||
        transport->relay_state->last_failover.is_within_ms(tp.relay_unresponsive_timeout))
        return;
    if (tp.transport_protocol_policy == BOTH_PROTOCOLS && transport->protocol == kTransportProtocolUDP &&
        transport->elected_relay >= 0) {
        // UDP may be blocked now. Where it isn't, the relay answers before TCP has its turn.
        const transport_relay& relay = transport->relays[transport->elected_relay];
        if (relay.last_ping_answer.is_set() &&
            younger(relay.last_rx, relay.last_ping_answer) > transport->options.re.udp_bind_timeout_for_tcp_in_msec) {
            transport->relay_state->was_over_tcp = true;
            return reset_all_relays(transport);
        }
    }
    for (int32_t i = 0; i < count_of(transport); i++) {
        if (i != transport->elected_relay && transport->relays[i].used_by_peers != 2)
            continue;
        const relay_care care =
            tp.relay_unresponsive_check_v2 ? check_relay_v2(transport, i) : check_relay(transport, i);
        if (care == relay_care::reset) {
            count_silence(transport, i, &transport->relay_state->resets);
            return reset_all_relays(transport);
        }
        if (care == relay_care::rebind && rebind_relay(transport, i, false, true) == PJ_SUCCESS)
            count_silence(transport, i, &transport->relay_state->rebinds);
    }
}

void transport_check_binds_failed(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    for (const transport_relay& relay : std::span(transport->relays, transport->relay_count)) {
        for (int32_t protocol = 0; protocol < static_cast<int32_t>(KO_TRANSPORT_PROTOCOLS); protocol++) {
            const relay_bind_state& bind = relay.binds[protocol];
            if ((protocol != transport->protocol && !state.has_tcp_started) ||
                relay.addresses[protocol].primary.family == PJ_AF_UNSPEC)
                continue;
            if (bind.is_bound || bind.retries < get_max_retries(transport, protocol) ||
                bind.last_bind.is_within_ms(bind_params(transport, protocol).bind_timeout_in_msec))
                return;
        }
    }
    // TCP may still have its turn.
    if (transport->options.tp.transport_protocol_policy == BOTH_PROTOCOLS && !state.has_tcp_started &&
        transport->protocol == kTransportProtocolUDP)
        return;
    // The network may come back: they are asked as long as the call lasts.
    for (transport_relay& relay : std::span(transport->relays, transport->relay_count)) {
        for (relay_bind_state& bind : relay.binds)
            start_anew(bind);
    }
    if (std::exchange(state.has_told_binds_failed, true))
        return;
    PJ_LOG(2, SENDER, "No relay is responsive, send kRelayBindsFailed event to app");
    ko_transport_post_event(transport, kRelayBindsFailed);
}

// ---- sockets that can't send ----

void transport_count_send_result(transport_p2p* transport, pj_status_t status)
{
    const ko_mutex_guard lock(transport->alt_network_mutex);
    transport_connection& connection = transport->connections[0];
    const float result = status == PJ_SUCCESS ? 1 : 0;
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
        const ko_mutex_guard lock(transport->relay_api_mutex);
        const ko_transport_params& tp = transport->options.tp;
        is_enabled = tp.enable_connections_send_success_rate_check;
        interval = tp.no_usable_socket_event_reset_interval_ms;
        grace_period = tp.low_connection_bind_success_rate_grace_period_ms;
        threshold = tp.connect_bind_success_rate_fail_threshold;
    }
    moment& last_event = transport->relay_state->last_no_socket_event;
    if (!is_enabled || last_event.is_within_ms(interval))
        return;
    {
        const ko_mutex_guard lock(transport->alt_network_mutex);
        for (transport_connection& connection : std::span(transport->connections, transport->connection_count)) {
            if (!connection.has_sent || connection.send_success > threshold) {
                connection.is_failing.clear();
                return;
            }
            if (!connection.is_failing.is_set())
                connection.is_failing.mark();
            if (connection.is_failing.is_within_ms(grace_period))
                return;
        }
    }
    PJ_LOG(2, SENDER, "Emit kTransportNoUsableSocketEvent due to all connections having low send success rate");
    last_event.mark();
    ko_transport_post_event(transport, kTransportNoUsableSocketEvent);
}

// ---- the protocol ----

void set_best_transport_protocol(transport_p2p* transport, int32_t protocol)
{
    if (transport->protocol == protocol)
        return;
    PJ_LOG(3, SENDER, "Switch transport protocol from %s to %s ", transport_protocol_name(transport->protocol),
           transport_protocol_name(protocol));
    transport->protocol = protocol;
    transport_update_route(transport, [&](transport_route& route) { route.protocol = protocol; });
    if (protocol == kTransportProtocolUDP) {
        PJ_LOG(3, SENDER, "Close TCP activesock");
        transport_close_socket(transport, 0, kTransportProtocolTCP);
        transport->relay_state->has_tcp_started = false;
    }
    if (transport->elected_relay >= 0) {
        PJ_LOG(3, SENDER, "set_best_transport_protocol: resending extra relay bind to chosen relay %d",
               transport->elected_relay);
        transport_bind_relay(transport, transport->elected_relay, protocol, {.force = true});
    }
    ko_transport_post_event(transport, kTransportProtocolChanged);
}
