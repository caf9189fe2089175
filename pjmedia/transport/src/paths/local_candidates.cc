/// The sockets of the call, and the addresses under which its peer may reach them.

#include "local_candidates.h"

#include <algorithm>
#include <span>

#include <ko/net.h>
#include <pj/addr_resolv.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/utils/transport_type.h>

#include "../address_text.h"
#include "../packets/receiving.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "active_sock.h"
#include "alt_af_controller.h"
#include "alt_network.h"
#include "direct_paths.h"
#include "network_record.h"

namespace {

// Opens the call's socket and turns the address it is bound to into local candidates.
// ko_transport_p2p_gather_local_candidates() drives this: it picks a protocol, has the socket
// created and made current, reads back the port that the system gave, and builds host candidates
// from it. Reflexive addresses go through the same ko_transport_add_local_candidate(), which also
// tracks their ports but doesn't pair them. `connection_count` tells whether gathering is done; it
// becomes 1 only after the socket works, and closing the sockets sets it to 0 so that gathering
// can run again.
constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t OVER_UDP = 1;  ///< of `transport_protocol_policy`
constexpr uint32_t OVER_TCP = 2;

pj_status_t create_socket(transport_p2p* transport, int32_t protocol, const pj_sockaddr& local,
                          ko_transport_active_sock** out)
{
    const ko_transport_active_sock_setting setting = {
        .protocol = static_cast<ko_transport_protocol>(protocol),
        .endpoint = transport->setting.endpoint,
        .local_address = local,
        .config = &transport->options->tp.ko_asock_cfg,
        .callbacks = transport->socket_callbacks,
        .user_data = transport,
    };
    return ko_transport_active_sock_create_with_sock(setting, out);
}

}  // namespace

// ---- sockets ----

pj_status_t ko_transport_create_asock(transport_p2p* transport, int32_t protocol)
{
    // A reference to the slot itself, which is filled through it at the end.
    ko_transport_active_sock*& place = transport->connections[0].sockets[protocol];
    const char* name = transport_protocol_name(protocol);
    {
        // Held only for the look at the slot, not while the socket is being created. An existing
        // socket counts as success, so asking twice for one protocol does no harm.
        const pj_mutex_guard lock(transport->send_mutex);
        if (place) {
            PJ_LOG(3, SENDER, "%s asock already created", name);
            return PJ_SUCCESS;
        }
    }
    pj_sockaddr local;
    if (transport->families.are_both_asked)
        pj_sockaddr_init(PJ_AF_INET6, &local, "::", 0);  // serves both families
    else if (const pj_status_t status = pj_gethostip(transport->families.in_use, &local))
        return status;
    // Port 0 lets the system pick a free one; ko_transport_get_active_sock_addr() tells later
    // which it was.
    pj_sockaddr_set_port(&local, 0);

    ko_transport_active_sock* sock = nullptr;
    // Starts as a failure so that the default address is used when no network was chosen. It is
    // also used when binding to the chosen one fails.
    pj_status_t status = PJ_EIGNORED;
    if (pj_sockaddr chosen = ko_transport_alt_network_get_chosen(transport); pj_is_ip_family(chosen.family)) {
        pj_sockaddr_set_port(&chosen, 0);
        status = create_socket(transport, protocol, chosen, &sock);
    }
    if (status != PJ_SUCCESS)
        status = create_socket(transport, protocol, local, &sock);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_transport_active_sock_create error: %d", status);
        return status;
    }
    // The comparison adds 1 for TCP and 0 otherwise.
    transport->traffic.tcp_sockets += protocol == kTransportProtocolTCP;
    const pj_mutex_guard lock(transport->send_mutex);
    // Stored only once the socket is complete, so whoever looks under `send_mutex` finds either
    // none or a finished one.
    place = sock;
    return PJ_SUCCESS;
}

void transport_close_sockets(transport_p2p* transport)
{
    // Goes through every slot and not just up to `connection_count`, because the first socket
    // exists for a while before the count is raised to 1.
    for (size_t connection = 0; connection < KO_MAX_CONNECTIONS; connection++)
        for (size_t protocol = 0; protocol < KO_TRANSPORT_PROTOCOLS; protocol++)
            transport_close_socket(transport, connection, static_cast<int32_t>(protocol));
    transport->connection_count = 0;
}

pj_status_t ko_transport_set_protocol(transport_p2p* transport, int32_t protocol)
{
    const char* name = transport_protocol_name(protocol);
    if (const pj_status_t status = ko_transport_create_asock(transport, protocol)) {
        PJ_LOG(3, SENDER, "Set transport to protocol %s failed", name);
        // One bit for each protocol: protocol 1 sets the bit with value 2, and repeated errors
        // leave it set. The protocol in use stays as it was.
        transport->traffic.socket_errors |= 1u << protocol;
        return status;
    }
    // Taken only now, because creating the socket locks `send_mutex` and `alt_network_mutex` by
    // itself.
    const transport_lock_all locks(transport);
    PJ_LOG(3, SENDER, "Set transport to protocol %s succeeded", name);
    // The field and the route change together under the locks, and before binding begins, so that
    // it starts with the new protocol.
    transport->protocol = protocol;
    transport_update_route(transport, [&](transport_route& route) { route.protocol = protocol; });
    reset_relays_info(transport);
    transport_begin_binding(transport);
    return PJ_SUCCESS;
}

pj_status_t ko_transport_get_active_sock_addr(transport_p2p* transport, pj_sockaddr* out)
{
    const pj_mutex_guard lock(transport->send_mutex);
    // Looks only at the protocol in use, so ko_transport_set_protocol() must have succeeded
    // before; otherwise the result may be PJ_ENOTREADY.
    const ko_transport_active_sock* sock = transport->connections[0].sockets[transport->protocol];
    if (!sock)
        return PJ_ENOTREADY;
    *out = ko_transport_active_sock_get_address(sock);
    return PJ_SUCCESS;
}

// ---- candidates ----

namespace {

void note_reflexive_port(transport_p2p* transport, const pj_sockaddr& address)
{
    reflexive_ports& ports = transport->candidates.seen_ports;
    const uint16_t port = pj_sockaddr_get_port(&address);
    // The first address decides which one is followed, and ports at other addresses are ignored.
    // Ports 40000, 40004 and 39998 at the same address leave 39998 as lowest and 40004 as highest.
    if (ports.first.family == PJ_AF_UNSPEC) {
        ports.first = address;
        ports.lowest = ports.highest = port;
    } else if (ko_sockaddr_equal_addr(&ports.first, &address)) {
        ports.lowest = std::min(ports.lowest, port);
        ports.highest = std::max(ports.highest, port);
    }
}

/// Networks that give out ports in order are at the highest one.
void follow_port(const transport_p2p* transport, ko_candidate& candidate, const pj_sockaddr& address)
{
    const ko_transport_params& tp = transport->options->tp;
    // Held as int32_t so that the gap can be compared with the range without a cast. With a range
    // of 10, a candidate at port 5000 moves to 5006 when that is seen, but then stays there when
    // 5020 comes, as the gap is 14. Lower ports change nothing.
    const int32_t known = pj_sockaddr_get_port(&candidate.address);
    const int32_t port = pj_sockaddr_get_port(&address);
    if (!tp.enable_port_predicting || port <= known ||
        !ko_sockaddr_equal_addr(&transport->candidates.seen_ports.first, &address))
        return;
    if (port - known > tp.port_predicting_range) {
        PJ_LOG(3, SENDER,
               "PORT PREDICTING: Do NOT update cand port to a larger port number from %d to %d, as they depart too "
               "much from each other (gap > %d)",
               known, port, tp.port_predicting_range);
        return;
    }
    PJ_LOG(3, SENDER, "PORT PREDICTING: Update cand port to a larger port number from %d to %d", known, port);
    pj_sockaddr_set_port(&candidate.address, static_cast<uint16_t>(port));
}

}  // namespace

// Returns the new entry, or null when the address is known already or the list is full.
// `list_mutex` must be held, since this changes the candidates and perhaps the pairs.
ko_candidate* ko_transport_add_local_candidate(transport_p2p* transport, const pj_sockaddr& address, bool is_host)
{
    // Comes before the search, so that a known address seen at another port still widens the range
    // of ports.
    if (!is_host)
        note_reflexive_port(transport, address);
    auto& candidates = transport->candidates.local;
    // Ports are left out of the comparison: one address has one candidate, whatever port it is
    // seen at.
    const auto known = std::ranges::find_if(candidates, [&](const ko_candidate& candidate) {
        return ko_sockaddr_equal_addr(&candidate.address, &address);
    });
    if (known != candidates.end()) {
        // A host candidate keeps the port of its socket, even if the same address is also reported
        // as reflexive.
        if (!known->is_host)
            follow_port(transport, *known, address);
        return nullptr;
    }
    if (transport->candidates.local.count == KO_MAX_CANDIDATES) {
        PJ_LOG(1, SENDER, "Error: Too many candidates: %zu, not adding", transport->candidates.local.count);
        return nullptr;
    }
    ko_candidate& candidate = transport->candidates.local[transport->candidates.local.count++];
    // Each generation outranks the one before: in generation 0 a host gets 2 and a reflexive
    // address 1, in generation 1 they get 4 and 3. The value is capped at 255, so from generation
    // 127 on both kinds are equal.
    const int32_t priority = transport->candidates.generation * 2 + (is_host ? 2 : 1);
    candidate = {address, static_cast<uint8_t>(std::min(priority, UINT8_MAX)), false, is_host};
    PJ_LOG(3, SENDER, "Local candidate addr: %s, prio: %d", address_text(address).text, candidate.priority);
    // The pairs keep a pointer to this entry, so it has to stay in its place for as long as they
    // exist.
    if (is_host)
        update_cand_pairs_with_local(transport, &candidate);
    return &candidate;
}

namespace {

void add_host_candidates(transport_p2p* transport, const pj_sockaddr& bound)
{
    const uint16_t port = pj_sockaddr_get_port(&bound);
    const ko_mutex_guard lock(transport->list_mutex);
    PJ_LOG(3, SENDER, "Adding local address as candidate");
    if (!transport->families.are_both_asked) {
        ko_transport_add_local_candidate(transport, bound, true);
    } else {
        const uint16_t family = transport->families.in_use;
        const bool has_both = transport->options->tp.enable_add_alt_af_ip_as_local_cand_for_dual_stack_sock;
        // A socket for both families is bound to the wildcard address, which no peer could reach,
        // so the host's own addresses are looked up and given its port. If only one family is
        // wanted, it is listed twice, and the second round finds the address known and adds
        // nothing. A family without an address is skipped.
        for (const uint16_t each : {family, has_both ? ko_other_addr_family(family) : family}) {
            pj_sockaddr host;
            if (pj_gethostip(each, &host) != PJ_SUCCESS)
                continue;
            pj_sockaddr_set_port(&host, port);
            ko_transport_add_local_candidate(transport, host, true);
        }
    }
    if (transport->options->re.p2p_add_rte_reflexive_addr &&
        pj_is_ip_family(transport->candidates.rte_address.family)) {
        PJ_LOG(3, SENDER, "Adding reflexive address as candidate");
        pj_sockaddr reflexive = transport->candidates.rte_address;
        // The service's view supplies only the address; the port is the one that the socket has
        // locally.
        pj_sockaddr_set_port(&reflexive, port);
        ko_transport_add_local_candidate(transport, reflexive, false);
    }
}

/// The socket may have got another address than the host's default one.
void note_network(transport_p2p* transport, const pj_sockaddr& bound, const pj_sockaddr& way_out)
{
    {
        const ko_mutex_guard lock(transport->list_mutex);
        transport->network_state->way_out = way_out;
    }
    pj_sockaddr host;
    // A wildcard socket isn't tied to one network and counts as on the default one. Otherwise the
    // bound address must equal the host's, and a failed lookup counts as not default. On Wifi,
    // that makes the bytes count towards the cellular limit.
    transport->network_state->is_on_default =
        transport->families.are_both_asked ||
        (pj_gethostip(bound.family, &host) == PJ_SUCCESS && ko_sockaddr_equal_addr(&host, &bound));
}

}  // namespace

pj_status_t ko_transport_p2p_gather_local_candidates(transport_p2p* transport)
{
    if (!transport)
        return pj_invalid_arg();
    // A repeated call succeeds without touching the socket or the candidates.
    if (transport->connection_count > 0) {
        PJ_LOG(4, SENDER, "get_local_candidates: do nothing, socket already created.");
        return PJ_SUCCESS;
    }
    moment started;
    started.mark();
    pj_sockaddr way_out;
    {
        const ko_mutex_guard lock(transport->list_mutex);
        transport->network_state->way_out = {};  // after a failure the next look at the address tries again
        way_out = transport_find_way_out(transport, transport->families.in_use);
    }
    ko_transport_decide_parallel_af_check(transport);
    const uint32_t policy = transport->options->tp.transport_protocol_policy;
    // TCP is used only if it alone is allowed: policy 2 gives TCP, while 1, 3 and 0 give UDP.
    const int32_t protocol = policy & OVER_TCP && !(policy & OVER_UDP) ? kTransportProtocolTCP : kTransportProtocolUDP;
    if (const pj_status_t status = ko_transport_set_protocol(transport, protocol))
        return status;
    pj_sockaddr bound;
    if (const pj_status_t status = ko_transport_get_active_sock_addr(transport, &bound)) {
        // `connection_count` is still 0 here, so a later call starts over, and this socket must
        // not be left behind.
        transport_close_socket(transport, 0, protocol);
        return status;
    }
    {
        const ko_mutex_guard lock(transport->alt_network_mutex);
        transport->connections[0].bound_address = bound;
        transport->connections[0].has_sent = false;
    }
    // Raised only after the bound address has been stored.
    transport->connection_count = 1;
    note_network(transport, bound, way_out);
    add_host_candidates(transport, bound);
    PJ_LOG(4, SENDER, "get_local_candidates took %ums", started.age_ms());
    return PJ_SUCCESS;
}
