/// The device's second network: does it reach the relay better than the one in use?
///
/// A test sends pings over all interfaces and counts what comes back. The call engine is told the outcome, and moves
/// the call. While the call runs over a cellular network that is not the device's first, its bytes are counted.

#include "alt_network.h"

#include <algorithm>
#include <span>

#include <ko/net.h>
#include <pj/addr_resolv.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "../transport_worker.h"
#include "active_sock.h"
#include "alt_network_state.h"
#include "local_candidates.h"
#include "network_record.h"

namespace {

// Tests whether another IPv4 interface reaches a relay better than the current one. A test opens a
// UDP socket on each usable interface as connection 1 and up, sends rounds of pings from one
// timer, counts the pongs, and judges the loss when a second timer fires. The result goes out as
// an event, or the state becomes failed or held back. A third timer regularly asks the call engine
// to look for a better network. Functions that need two locks take `alt_network_mutex` second,
// after `relay_api_mutex` or `list_mutex`.
constexpr char SENDER[] = "ko_transport.cc";

pj_status_t schedule(transport_p2p* transport, pj_timer_entry& timer, uint32_t delay_ms)
{
    // The whole delay goes in as milliseconds, and normalizing carries it over: 2500 becomes 2 s
    // and 500 ms.
    pj_time_val delay = {0, static_cast<int32_t>(delay_ms)};
    pj_time_val_normalize(&delay);
    const pj_status_t status = pj_timer_heap_schedule(transport_get_timers(transport), &timer, &delay);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "pj_timer_heap_schedule error: %d", status);
    return status;
}

void cancel(transport_p2p* transport, pj_timer_entry& timer)
{
    // A callback that has already begun is not stopped by this. The test's timer callbacks
    // therefore check the state again once they hold the lock.
    pj_timer_heap_cancel(transport_get_timers(transport), &timer);
}

// ---- states; `alt_network_mutex` is held from here on ----

void close_alternatives(transport_p2p* transport)
{
    const size_t count = transport->connection_count;
    // Connection 0 carries the call and stays open; only the ones opened for tests are closed.
    for (size_t connection = 1; connection < count; connection++)
        transport_close_socket(transport, connection, kTransportProtocolUDP);
    // Keeps a count of 0 at 0 when there is no connection yet.
    transport->connection_count = std::min<size_t>(count, 1);
}

void set_state(transport_p2p* transport, ko_alt_network_state state)
{
    ko_alt_network& network = *transport->alt_network;
    // Setting the same state again does nothing, so a running test keeps its timers and counts.
    if (state == network.state)
        return;
    // Whatever ends a test passes through here. Pongs and rounds go back to 0, or the next test
    // would start with the results of this one.
    if (network.state == kAltNetworkTesting) {
        cancel(transport, network.ping_timer);
        cancel(transport, network.evaluation_timer);
        std::ranges::fill(network.pongs, 0);
        network.round = 0;
    }
    network.state = state;
    // A failed test keeps its sockets, and the next test uses them again. Idle and held back give
    // them up.
    if (state == kAltNetworkIdle || state == kAltNetworkHeldBack)
        close_alternatives(transport);
}

// ---- sockets on the other interfaces ----

bool can_be_alternative(const pj_sockaddr& address, const pj_sockaddr& active)
{
    // Loopback and link-local addresses can't reach a relay beyond the local link, and the address
    // in use already has its connection.
    return !ko_sockaddr_is_loopback(&address) && !ko_sockaddr_is_link_local(&address) &&
           !ko_sockaddr_equal_addr(&address, &active);
}

/// The address that the other ones are compared to.
pj_status_t get_address_in_use(transport_p2p* transport, pj_sockaddr* out)
{
    // The candidates are IPv4 addresses. Here the default IPv4 address stands in for that of the
    // socket, so that the default interface is recognized among them and left out.
    if (transport->families.are_both_asked && transport->options->tp.enable_skip_host_ip_for_alt_net_socket)
        return pj_getdefaultipinterface(PJ_AF_INET, out);
    return ko_transport_get_active_sock_addr(transport, out);
}

pj_status_t open_alternative(transport_p2p* transport, pj_sockaddr address)
{
    address.port = 0;
    ko_transport_active_sock_setting setting;
    setting.endpoint = transport->setting.endpoint;
    setting.local_address = address;
    setting.config = &transport->options->tp.ko_asock_cfg;
    setting.user_data = transport;
    setting.callbacks = transport->socket_callbacks;
    ko_transport_active_sock* sock = nullptr;
    if (const pj_status_t status = ko_transport_active_sock_create_with_sock(setting, &sock))
        return status;
    transport_connection& connection = transport->connections[transport->connection_count];
    connection.bound_address = ko_transport_active_sock_get_address(sock);
    {
        // Senders must not see the slot while it changes. The count goes up only after the slot is
        // filled, and an address whose socket could not be opened uses no slot.
        const pj_mutex_guard lock(transport->send_mutex);
        connection.sockets[kTransportProtocolUDP] = sock;
    }
    transport->connection_count++;
    return PJ_SUCCESS;
}

/// False when there is no other interface to try.
bool open_alternatives(transport_p2p* transport)
{
    pj_sockaddr active;
    pj_sockaddr addresses[20];
    // Goes in as the room in the array and comes back as the number of addresses found.
    uint32_t count = std::size(addresses);
    // Without connection 0 the first alternative would land in its slot and be taken for the
    // default.
    if (transport->connection_count == 0 || get_address_in_use(transport, &active) != PJ_SUCCESS ||
        pj_enum_interface_addresses(PJ_AF_INET, &count, addresses) != PJ_SUCCESS)
        return false;
    for (const pj_sockaddr& address : std::span(addresses, count)) {
        // Keeps open_alternative() from writing past the end of `connections`.
        if (transport->connection_count == KO_MAX_CONNECTIONS)
            break;
        if (can_be_alternative(address, active))
            open_alternative(transport, address);
    }
    // One socket that fails to open doesn't matter as long as another one did, so the count
    // decides and not the single results.
    if (transport->connection_count > 1)
        return true;
    PJ_LOG(3, SENDER, "No alternative interface or there is only one interface to use: %u found", count);
    return false;
}

// ---- a test ----

/// The relay that the call uses, or else any.
const pj_sockaddr* choose_relay(transport_p2p* transport, int32_t* index)
{
    // Tried in order: the relay that data last came over, the elected one, then the first. With
    // -1, 2 and three relays the choice is 2. If no index fits, `index` keeps its old value and
    // the result is null.
    for (const int32_t relay : {transport->received.over_relay.load(), transport->elected_relay, 0}) {
        if (relay < 0 || static_cast<size_t>(relay) >= transport->relays.count)
            continue;
        *index = relay;
        return transport_relay_address(transport, relay);
    }
    return nullptr;
}

void send_pings(transport_p2p* transport, const pj_sockaddr& relay)
{
    const ko_transport_params& tp = transport->options->tp;
    // Once the call has left the default network, connection 0 takes no part in the comparison,
    // and on_evaluation_timer() doesn't look at its loss either.
    for (size_t connection = transport->network_state->is_on_default ? 0 : 1; connection < transport->connection_count;
         connection++) {
        const uint32_t size = connection == 0 ? tp.ping_def_payload_size : tp.ping_alt_payload_size;
        // A ping that could not be sent still counts as lost, because its round is counted all the
        // same.
        if (const pj_status_t status = ko_transport_send_relay_ping(transport, relay, connection, size))
            PJ_LOG(3, SENDER,
                   "Failed to send ping to relay server %s using #%zu connection to test alternative interface: %d",
                   address_text(relay).text, connection, status);
    }
}

void on_ping_timer(pj_timer_heap_t*, pj_timer_entry* entry)
{
    auto* transport = static_cast<transport_p2p*>(entry->user_data);
    const ko_mutex_guard relay_lock(transport->relay_api_mutex);
    const ko_mutex_guard lock(transport->alt_network_mutex);
    ko_alt_network& network = *transport->alt_network;
    // The test may have ended while this callback waited for the locks.
    if (network.state != kAltNetworkTesting)
        return;
    int32_t index = -1;
    const pj_sockaddr* relay = choose_relay(transport, &index);
    if (!relay) {
        PJ_LOG(1, SENDER,
               "Test network condition: failed to find relay to test condition, last_recv_relay_idx=%d, "
               "min_latency_relay_idx=%d, num_relays=%zu",
               transport->received.over_relay.load(), transport->elected_relay, transport->relays.count);
        set_state(transport, kAltNetworkFailed);
        return;
    }
    send_pings(transport, *relay);
    transport->relays[index].last_ping_sent.mark();
    const ko_transport_params& tp = transport->options->tp;
    // The round is counted before the comparison: with a total of 3, rounds 1 and 2 schedule
    // another and round 3 doesn't. If the timer can't be set, the pings would stop early and look
    // like loss, so the test fails instead.
    if (++network.round < tp.ping_alt_round_total &&
        schedule(transport, network.ping_timer, tp.ping_alt_time_between_rounds_in_msec) != PJ_SUCCESS)
        set_state(transport, kAltNetworkFailed);
}

/// Share of the pings that did not come back.
float get_loss(transport_p2p* transport, size_t connection)
{
    // 7 pongs in 10 rounds give a loss of 0.3. A total of 0 would divide by zero, which is why a
    // test refuses to start with it.
    const float loss = 1 - static_cast<float>(transport->alt_network->pongs[connection]) /
                               static_cast<float>(transport->options->tp.ping_alt_round_total);
    PJ_LOG(4, SENDER, "Loss %.1f%% of pongs from %s network interface:%s", loss * 100,
           connection == 0 ? "default" : "alternative",
           address_text(transport->connections[connection].bound_address).text);
    return loss;
}

/// The best interface whose loss is low enough; no family when none is. The device's own first choice wins.
pj_sockaddr choose_alternative(transport_p2p* transport)
{
    pj_sockaddr host;
    const bool has_host = pj_getdefaultipinterface(PJ_AF_INET, &host) == PJ_SUCCESS;
    // Starting at the threshold makes it a strict limit. With 0.3, a loss of 0.3 is refused, and
    // of 0.2 and 0.1 the latter is chosen. On a tie the earlier connection stays.
    float lowest = transport->options->tp.ping_alt_threshold_loss;
    pj_sockaddr chosen;
    for (size_t connection = 1; connection < transport->connection_count; connection++) {
        const float loss = get_loss(transport, connection);
        const pj_sockaddr& address = transport->connections[connection].bound_address;
        // The device's default interface is taken as soon as its loss is below the threshold, even
        // if another interface lost fewer pings.
        if (loss < transport->options->tp.ping_alt_threshold_loss && has_host &&
            ko_sockaddr_equal_addr(&address, &host)) {
            // Being back on the default network is news only if the call had left it.
            if (!transport->network_state->is_on_default)
                ko_transport_post_event<kAltNetworkResult>(transport, kDefaultNetworkIsBack);
            return address;
        }
        if (loss < lowest) {
            lowest = loss;
            chosen = address;
        }
    }
    return chosen;
}

void on_evaluation_timer(pj_timer_heap_t*, pj_timer_entry* entry)
{
    auto* transport = static_cast<transport_p2p*>(entry->user_data);
    const ko_mutex_guard options_lock(transport->relay_api_mutex);
    const ko_mutex_guard lock(transport->alt_network_mutex);
    ko_alt_network& network = *transport->alt_network;
    // Also covers a test that was reset just as this timer fired.
    if (network.state != kAltNetworkTesting)
        return;
    const bool is_on_default = transport->network_state->is_on_default;
    // A default network that is good enough ends the matter without a look at the others. The
    // state stays at testing after the event, here and on a switch, until a call sets another one.
    if (is_on_default && get_loss(transport, 0) < transport->options->tp.ping_def_threshold_loss) {
        ko_transport_post_event<kAltNetworkResult>(transport, kDefaultNetworkIsGood);
        return;
    }
    network.chosen = choose_alternative(transport);
    if (network.chosen.family == PJ_AF_UNSPEC) {
        // An unspecified family means that no interface was below the threshold.
        set_state(transport, kAltNetworkFailed);
    } else if (is_on_default && transport->network_state->medium == kNetworkMediumWifi && network.is_over_limit) {
        // Leaving Wi-Fi would put the call on cellular data, so with the limit used up the test
        // ends without a switch and its sockets are closed.
        PJ_LOG(3, SENDER, "over non-default cellular data limit, don't switch");
        set_state(transport, kAltNetworkHeldBack);
    } else {
        PJ_LOG(3, SENDER, "Test network success, switching to %s", address_text(network.chosen).text);
        ko_transport_post_event<kAltNetworkResult>(transport, kSwitchToAltNetwork);
    }
}

pj_status_t begin_test(transport_p2p* transport)
{
    ko_alt_network& network = *transport->alt_network;
    const ko_transport_params& tp = transport->options->tp;
    // The last round still gets the full timeout: 5 rounds 500 ms apart with a timeout of 1000 ms
    // give 4 * 500 + 1000 = 3000 ms.
    const uint32_t duration_ms =
        (tp.ping_alt_round_total - 1) * tp.ping_alt_time_between_rounds_in_msec + tp.ping_alt_timeout_in_msec;
    // Even the first round goes through the timer, since its callback takes `relay_api_mutex`
    // before `alt_network_mutex`, and the latter is held here.
    pj_status_t status = schedule(transport, network.ping_timer, 0);
    if (status == PJ_SUCCESS)
        status = schedule(transport, network.evaluation_timer, duration_ms);
    // If only the second timer failed, leaving the testing state cancels the first.
    if (status != PJ_SUCCESS)
        set_state(transport, kAltNetworkFailed);
    transport_wake_worker(transport);
    return status;
}

/// Asks the call engine, again and again, whether there is a better network.
void on_switch_timer(pj_timer_heap_t*, pj_timer_entry* entry)
{
    auto* transport = static_cast<transport_p2p*>(entry->user_data);
    ko_transport_post_event<kSwitchNetworkRequest>(transport, false);
    // Guards the options that hold the interval. Each run schedules the next, so the timer goes on
    // until it is cancelled.
    const ko_mutex_guard lock(transport->list_mutex);
    schedule(transport, *entry, transport->options->tp.check_active_net_interval_in_msec);
}

}  // namespace

pj_status_t ko_alt_network_create(transport_p2p* transport, ko_alt_network** out)
{
    auto* network = pj_pool_new<ko_alt_network>(transport->pool);
    if (!network)
        return PJ_ENOMEM;
    // The timers are only prepared here and carry the transport as user data. The record lives in
    // the transport's pool and needs no release of its own.
    pj_timer_entry_init(&network->ping_timer, 2, transport, on_ping_timer);
    pj_timer_entry_init(&network->evaluation_timer, 3, transport, on_evaluation_timer);
    pj_timer_entry_init(&network->switch_timer, 4, transport, on_switch_timer);
    *out = network;
    return PJ_SUCCESS;
}

// ---- tests ----

pj_status_t ko_transport_alt_network_start_test(transport_p2p* transport, bool force)
{
    const ko_mutex_guard options_lock(transport->list_mutex);
    const ko_mutex_guard lock(transport->alt_network_mutex);
    ko_alt_network& network = *transport->alt_network;
    // Checked before any state changes, so a refused start leaves a running test alone.
    if (transport->options->tp.ping_alt_round_total == 0) {
        PJ_LOG(1, SENDER, "VOIP parameter error, ping_alt_round_total should not be zero");
        return PJ_EINVAL;
    }
    // Passing through idle stops a running test and closes its sockets, so that the interfaces are
    // listed afresh.
    if (force)
        set_state(transport, kAltNetworkIdle);
    if (network.state == kAltNetworkTesting) {
        PJ_LOG(4, SENDER, "Testing network conditions is already in progress, pending completion.");
        return PJ_EPENDING;
    }
    set_state(transport, kAltNetworkTesting);
    // Sockets left from a failed test are used again. If there is nothing to compare with, the way
    // back to idle also clears the test.
    if (transport->connection_count <= 1 && !open_alternatives(transport)) {
        set_state(transport, kAltNetworkIdle);
        return PJ_EIGNORED;
    }
    return begin_test(transport);
}

pj_status_t ko_transport_check_network_condition(transport_p2p* transport)
{
    pj_sockaddr active;
    if (const pj_status_t status = ko_transport_get_active_sock_addr(transport, &active)) {
        PJ_LOG(1, SENDER, "Failed to get active socket address: %d", status);
        return status;
    }
    // When the interface itself is gone there is nothing to measure, so a running test is reset
    // instead of judged.
    if (!pj_is_interface_address(active)) {
        PJ_LOG(2, SENDER, "Current active network is no longer available");
        ko_transport_alt_network_reset_test(transport);
        return PJ_EIGNORED;
    }
    // Without force, a test that is under way goes on, and its PJ_EPENDING is passed to the
    // caller.
    const pj_status_t status = ko_transport_alt_network_start_test(transport, false);
    if (status == PJ_SUCCESS)
        PJ_LOG(3, SENDER, "Start checking network condition");
    return status;
}

void ko_transport_alt_network_set_state(transport_p2p* transport, ko_alt_network_state state)
{
    const ko_mutex_guard lock(transport->alt_network_mutex);
    // The side effects come along: leaving a test stops its timers, and idle or held back closes
    // the other sockets.
    set_state(transport, state);
}

void ko_transport_alt_network_on_pong(transport_p2p* transport, size_t connection, uint32_t msec)
{
    const ko_mutex_guard lock(transport->alt_network_mutex);
    ko_alt_network& network = *transport->alt_network;
    // A late pong counts as lost: with a timeout of 1000 ms, 999 counts and 1000 doesn't. The
    // check of the connection drops pongs for sockets that have been closed since.
    if (network.state != kAltNetworkTesting || connection >= transport->connection_count ||
        msec >= transport->options->tp.ping_alt_timeout_in_msec)
        return;
    network.pongs[connection]++;
    PJ_LOG(3, SENDER, "Received pong=%ums from %s network interface:%s", msec,
           connection == 0 ? "default" : "alternative",
           address_text(transport->connections[connection].bound_address).text);
}

void ko_transport_alt_network_start_timer(transport_p2p* transport)
{
    const ko_mutex_guard options_lock(transport->list_mutex);
    const ko_mutex_guard lock(transport->alt_network_mutex);
    ko_alt_network& network = *transport->alt_network;
    const ko_transport_params& tp = transport->options->tp;
    // An entry can be in the timer heap only once, so a running timer is left as it is. Calling
    // this repeatedly is therefore harmless.
    if (network.is_allowed && (tp.check_active_net_interface || tp.stay_on_alt_net_interface) &&
        !pj_timer_entry_running(&network.switch_timer))
        schedule(transport, network.switch_timer, tp.check_active_net_interval_in_msec);
}

void ko_transport_alt_network_stop_timers(transport_p2p* transport)
{
    ko_alt_network& network = *transport->alt_network;
    // Only the timers go. State, pongs and sockets stay, unlike with a change of state.
    for (pj_timer_entry* timer : {&network.ping_timer, &network.evaluation_timer, &network.switch_timer})
        cancel(transport, *timer);
}

void ko_transport_allow_alt_network(transport_p2p* transport, bool allowed)
{
    const ko_mutex_guard lock(transport->alt_network_mutex);
    // This neither starts nor stops the timer; the flag is looked at when the timer is to be
    // started.
    transport->alt_network->is_allowed = allowed;
}

bool ko_transport_is_on_alt_network(transport_p2p* transport)
{
    // Tells where the call runs, not how a test stands, so a test in progress doesn't change the
    // answer.
    return !transport->network_state->is_on_default;
}
