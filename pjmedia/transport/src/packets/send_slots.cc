/// The last steps of every datagram: its slot, the scrambler and the socket.

#include <utility>

#include <ko/net.h>
#include <pj/log.h>
#include <pj/status.h>

#include "../paths/active_sock.h"
#include "../paths/alt_network.h"
#include "../paths/local_candidates.h"
#include "ko_xor_cipher.h"
#include "receiving.h"
#include "sending.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

/// One line for so many scrambled datagrams.
constexpr uint32_t SCRAMBLED_PER_LOG = 128;

}  // namespace

// ---- slots ----

ko_send_slot* ko_transport_get_send_slot(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->send_mutex);
    if (transport->connection_count > 0) {
        for (size_t i = 0; i < KO_SEND_SLOTS; i++) {
            // The one used last comes last, so that a late completion finds its slot unused.
            const size_t index = (transport->sending.last_slot + 1 + i) % KO_SEND_SLOTS;
            ko_send_slot& slot = transport->sending.slots->slots[index];
            if (slot.is_taken)
                continue;
            slot.is_taken = true;
            transport->sending.last_slot = index;
            return &slot;
        }
    }
    transport->traffic.no_free_slot++;
    return nullptr;
}

void ko_transport_release_send_slot(transport_p2p* transport, ko_send_slot* slot)
{
    const pj_mutex_guard lock(transport->send_mutex);
    slot->is_taken = false;
    slot->pending_on = nullptr;
}

void on_tx_data(ko_transport_active_sock* sock, pj_ioqueue_op_key_t* op_key, int64_t)
{
    auto* transport = static_cast<transport_p2p*>(ko_transport_active_sock_get_user_data(sock));
    const pj_mutex_guard lock(transport->send_mutex);
    for (ko_send_slot& slot : transport->sending.slots->slots) {
        // When the socket was closed meanwhile, the slot may serve another packet already.
        if (&slot.op_key == op_key && slot.pending_on == sock) {
            slot.pending_on = nullptr;
            slot.is_taken = false;
        }
    }
}

void transport_close_socket(transport_p2p* transport, size_t connection, int32_t protocol)
{
    ko_transport_active_sock* sock = nullptr;
    {
        const pj_mutex_guard lock(transport->send_mutex);
        sock = std::exchange(transport->connections[connection].sockets[protocol], nullptr);
    }
    if (!sock)
        return;
    ko_transport_active_sock_close(sock);
    // It has forgotten what it still had to send.
    const pj_mutex_guard lock(transport->send_mutex);
    for (ko_send_slot& slot : transport->sending.slots->slots) {
        if (slot.pending_on == sock) {
            slot.pending_on = nullptr;
            slot.is_taken = false;
        }
    }
}

// ---- sending ----

namespace {

/// An IPv6 socket that serves both families knows IPv4 addresses in a form of their own.
pj_sockaddr as_seen_by(const ko_transport_active_sock* sock, const pj_sockaddr& destination)
{
    pj_sockaddr mapped;
    const bool has_other_family =
        ko_transport_active_sock_get_address(sock).family == PJ_AF_INET6 && destination.family == PJ_AF_INET;
    return has_other_family && ko_sockaddr_v4_to_v4mapped(&mapped, &destination) == PJ_SUCCESS ? mapped : destination;
}

size_t scramble(transport_p2p* transport, ko_send_slot* slot, size_t length)
{
    transport_send_options& options = transport->sending.options;
    if (!options.scrambler.enabled)
        return length;
    const size_t scrambled =
        ko_xor_cipher_encrypt(&options.scrambler_value, slot->buffer, KO_SEND_SLOT_SIZE, length, options.scrambler);
    if (scrambled != 0 && transport->sending.scrambled_count++ % SCRAMBLED_PER_LOG == 0)
        PJ_LOG(3, SENDER, "encrypted outgoing packet with xor cipher sendlen=%zu", scrambled);
    return scrambled;
}

}  // namespace

pj_status_t ko_transport_send_packet(transport_p2p* transport, size_t connection, int32_t protocol, ko_send_slot* slot,
                                     size_t length, const pj_sockaddr& destination)
{
    if (!slot)
        return PJ_EBUSY;
    const pj_mutex_guard lock(transport->send_mutex);
    ko_transport_active_sock* sock = transport->connections[connection].sockets[protocol];
    pj_status_t status = sock ? PJ_SUCCESS : PJ_ENOTREADY;
    if (status == PJ_SUCCESS) {
        const size_t size = scramble(transport, slot, length);
        slot->pending_on = sock;
        status = size == 0 ? PJ_ETOOBIG
                           : ko_transport_active_sock_send(sock, &slot->op_key, slot->buffer, size,
                                                           as_seen_by(sock, destination));
        if (status == PJ_EPENDING)
            return PJ_SUCCESS;
    }
    slot->pending_on = nullptr;
    slot->is_taken = false;
    return status;
}

bool ko_transport_is_congested(transport_p2p* transport, int32_t protocol, const pj_sockaddr& destination)
{
    constexpr uint32_t LONGEST_WAIT_MS = 200;
    const pj_mutex_guard lock(transport->send_mutex);
    ko_transport_active_sock* sock = transport->connections[0].sockets[protocol];
    return sock && ko_transport_active_sock_get_wait_ms(sock, as_seen_by(sock, destination)) > LONGEST_WAIT_MS;
}

size_t ko_packet_overhead(const pj_sockaddr& destination)
{
    constexpr size_t udp = 8;
    return destination.family == PJ_AF_INET ? 20 + udp : destination.family == PJ_AF_INET6 ? 40 + udp : 0;
}

void ko_transport_count_sent(transport_p2p* transport, transport_traffic_kind kind, size_t size,
                             const pj_sockaddr& destination)
{
    const size_t bytes = size + ko_packet_overhead(destination);
    transport->traffic.tx_bytes += bytes;
    transport->traffic.tx[kind].bytes += bytes;
    transport->traffic.tx[kind].packets++;
    ko_transport_check_cellular_data_limit(transport, bytes);
}

transport_route transport_get_route(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->send_mutex);
    return transport->sending.route;
}
