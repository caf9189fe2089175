/// Carries datagrams to relays over TCP, and makes the connections for that.

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/endpoint.h>

#include "../packets/ko_transport_tls.h"
#include "../packets/ko_xor_cipher.h"
#include "../packets/tcp_framing.h"
#include "active_sock_state.h"

namespace {

constexpr char SENDER[] = "ko_transport_active_sock";
constexpr size_t CONNECTIONS = 8;

// Whatever the parameters say.
constexpr uint32_t MAX_ATTEMPTS = 64;
constexpr uint32_t MAX_SLOTS = 1024;

/// After an outage the system waits longer and longer before it sends again: a new connection is faster.
constexpr uint32_t LONGEST_STALL_MS = 5000;

struct ko_tcp_connection;

/// A socket with what belongs to it. Each attempt to connect makes another, since callbacks of the last one may still
/// run.
struct tcp_link {
    pj_pool_t* pool = nullptr;
    ko_tcp_connection* connection = nullptr;
    pj_sockaddr remote;
    pj_sock_t sock = PJ_INVALID_SOCKET;
    pj_activesock_t* asock = nullptr;
    ko_tcp_frame_reader reader;
    pj_ioqueue_op_key_t frame_key;  ///< of the frame under way

    // What else is sent in the TLS look, each once.

    pj_ioqueue_op_key_t hello_key;
    pj_ioqueue_op_key_t cipher_spec_key;
    uint8_t hello[KO_TLS_MAX_HELLO_SIZE] = {};
    uint8_t cipher_spec[6] = {};
};

struct tcp_frame {
    pj_timestamp queued;
    size_t length;
    uint8_t data[KO_TCP_BUFFER_SIZE];
};

struct ko_tcp_connection {
    ko_tcp_tunnel* tunnel = nullptr;
    pj_sockaddr remote;  ///< without a family: the place is free
    pj_timestamp last_used = {};
    tcp_link* link = nullptr;    ///< none: no connection, and none being made
    bool is_connecting = false;  ///< frames wait

    pj_timestamp attempts[MAX_ATTEMPTS] = {};  ///< a ring; those that were refused at once are not in it
    uint32_t attempt_count = 0;
    pj_timestamp last_attempt = {};
    uint32_t refusals = 0;
    uint32_t connects = 0;  ///< attempts that went well
    uint64_t connect_ms = 0;
    pj_status_t last_status = PJ_SUCCESS;

    // Frames that wait for the socket. The first one may be under way.

    pj_pool_t* pool = nullptr;  ///< of the slots, from the first frame on
    tcp_frame* slots = nullptr;
    size_t first = 0;
    size_t count = 0;
    size_t sent = 0;          ///< bytes of the first frame that were given to the socket
    bool is_blocked = false;  ///< the socket hasn't taken them all yet
};

}  // namespace

struct ko_tcp_tunnel {
    ko_transport_active_sock* owner = nullptr;
    std::mutex mutex;  ///< taken last
    uint32_t scrambler PJ_GUARDED_BY(mutex) = 0;
    ko_tcp_connection connections[CONNECTIONS] PJ_GUARDED_BY(mutex);
};

namespace {

const ko_socket_params& config_of(const ko_tcp_connection* connection)
{
    return connection->tunnel->owner->config;
}

/// False for a socket that was given up while a callback of it ran. Under the tunnel's mutex, like all that follows.
bool is_current(const tcp_link* link)
{
    return link->connection->link == link;
}

// ---- the frames that wait ----

size_t slots_of(const ko_tcp_connection* connection)
{
    return std::clamp<uint32_t>(config_of(connection).num_tcp_tunnel_buffer_slots, 2, MAX_SLOTS);
}

pj_status_t create_slots(ko_tcp_connection* connection)
{
    const size_t size = slots_of(connection) * sizeof(tcp_frame);
    connection->pool =
        pjmedia_endpt_create_pool(connection->tunnel->owner->setting.endpoint, "tcp_tunnel", size + 1024, 0);
    if (connection->pool)
        connection->slots = static_cast<tcp_frame*>(pj_pool_alloc(connection->pool, size));
    return connection->slots ? PJ_SUCCESS : PJ_ENOMEM;
}

/// PJ_EBUSY when too many wait.
pj_status_t queue_frame(ko_tcp_connection* connection, std::span<const uint8_t> datagram)
{
    if (!connection->slots)
        if (const pj_status_t status = create_slots(connection))
            return status;
    const size_t slots = slots_of(connection);
    if (connection->count + 1 == slots)
        return PJ_EBUSY;
    tcp_frame& frame = connection->slots[(connection->first + connection->count) % slots];
    frame.length = ko_tcp_write_frame(config_of(connection), &connection->tunnel->scrambler, datagram, frame.data);
    if (frame.length == 0)
        return PJ_EINVAL;
    frame.queued = pj_now();
    connection->count++;
    return PJ_SUCCESS;
}

/// What was said during an outage would only delay what is said now, and the relay's getting to know this client.
void drop_stale_frames(ko_tcp_connection* connection)
{
    constexpr uint32_t LONGEST_WAIT_MS = 1000;
    while (connection->count > 0 && pj_msec_since(connection->slots[connection->first].queued) > LONGEST_WAIT_MS) {
        connection->first = (connection->first + 1) % slots_of(connection);
        connection->count--;
    }
}

size_t random_piece(const ko_socket_params& config)
{
    const uint32_t min = config.tcp_segment_min_send_size;
    const uint32_t max = config.tcp_segment_max_send_size;
    return max > min ? min + pj_rand() % (max - min) + 1 : std::max(min, 1u);
}

/// Goes on with the first frame: in pieces, if so configured, until one has to wait. Then the rest follows at once.
pj_status_t send_first_frame(ko_tcp_connection* connection)
{
    const tcp_frame& frame = connection->slots[connection->first];
    const bool in_pieces = config_of(connection).tcp_enable_segment_send && connection->sent == 0;
    while (connection->sent < frame.length) {
        const size_t rest = frame.length - connection->sent;
        auto size = static_cast<int64_t>(in_pieces ? std::min(rest, random_piece(config_of(connection))) : rest);
        const uint8_t* piece = frame.data + connection->sent;
        connection->sent += static_cast<size_t>(size);
        if (const pj_status_t status = pj_activesock_send(connection->link->asock, &connection->link->frame_key, piece,
                                                          &size, PJ_IOQUEUE_SEND_ALL))
            return status;
    }
    return PJ_SUCCESS;
}

pj_status_t ko_transport_active_sock_connect(ko_tcp_connection* connection);

/// Sends until the socket takes no more. A connection that fails is made again.
pj_status_t flush_all_queued_data(ko_tcp_connection* connection)
{
    while (connection->count > 0 && !connection->is_blocked) {
        const pj_status_t status = send_first_frame(connection);
        if (status == PJ_EPENDING) {
            connection->is_blocked = true;
        } else if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "ko_transport_active_sock_send failed: status = %d, restart new TCP connection", status);
            return ko_transport_active_sock_connect(connection);
        } else {
            connection->first = (connection->first + 1) % slots_of(connection);
            connection->count--;
            connection->sent = 0;
        }
    }
    return PJ_SUCCESS;
}

// ---- the connection ----

/// The frames stay; one that was under way begins anew.
void reset_connection(ko_tcp_connection* connection)
{
    tcp_link* link = std::exchange(connection->link, nullptr);
    connection->is_connecting = false;
    connection->is_blocked = false;
    connection->sent = 0;
    if (!link)
        return;
    char text[PJ_SOCKADDR_STRLEN];
    PJ_LOG(4, SENDER, "reset TCP connection to addr %s",
           pj_sockaddr_print(&link->remote, text, sizeof text, PJ_SOCKADDR_PRINT_PORT));
    if (link->asock)
        pj_activesock_close(link->asock);
    pjmedia_endpt_release_pool(connection->tunnel->owner->setting.endpoint, link->pool);
}

/// Neither soon after the last attempt, nor too often in a while.
bool may_connect(const ko_tcp_connection* connection, const pj_timestamp& now)
{
    const ko_socket_params& config = config_of(connection);
    const uint32_t count = connection->attempt_count;
    const uint32_t limit = std::min(config.num_max_tcp_connection_retries, MAX_ATTEMPTS);
    const auto is_younger = [&](const pj_timestamp& time, uint32_t msec) {
        return time.u64 != 0 && pj_elapsed_msec(&time, &now) < msec;
    };
    return !is_younger(connection->last_attempt, config.tcp_reconnect_interval_in_msec) &&
           !(count >= limit && is_younger(connection->attempts[(count - limit) % MAX_ATTEMPTS],
                                          config.tcp_reconnect_reset_window_in_msec));
}

/// So long an unanswered attempt to connect, or unanswered data, may take.
void set_patience(const tcp_link* link, uint32_t msec)
{
    const auto value = static_cast<int32_t>(msec);
    if (pj_sock_setsockopt(link->sock, PJ_SOL_TCP, PJ_TCP_USER_TIMEOUT, &value, sizeof value) != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "Warning: TCP_USER_TIMEOUT setting failed");
}

pj_status_t open_link(ko_tcp_connection* connection);

/// PJ_EBUSY when it is too early for that.
pj_status_t ko_transport_active_sock_connect(ko_tcp_connection* connection)
{
    reset_connection(connection);
    const pj_timestamp now = pj_now();
    if (!may_connect(connection, now))
        return PJ_EBUSY;
    connection->attempts[connection->attempt_count++ % MAX_ATTEMPTS] = connection->last_attempt = now;
    connection->last_status = open_link(connection);
    if (connection->last_status != PJ_SUCCESS)
        reset_connection(connection);
    return connection->last_status;
}

// ---- what a socket tells ----

/// Runs the owner's callback for a relay that can be reached now. Without the mutex.
void tell_connected(const tcp_link* link)
{
    ko_transport_active_sock* owner = link->connection->tunnel->owner;
    if (!owner->is_closed && owner->setting.callbacks.on_connect_complete)
        owner->setting.callbacks.on_connect_complete(owner, link->remote);
}

bool send_record(tcp_link* link, pj_ioqueue_op_key_t* op_key, std::span<const uint8_t> record)
{
    auto size = static_cast<int64_t>(record.size());
    const pj_status_t status =
        record.empty() ? PJ_EINVAL : pj_activesock_send(link->asock, op_key, record.data(), &size, PJ_IOQUEUE_SEND_ALL);
    return status == PJ_SUCCESS || status == PJ_EPENDING;
}

bool send_hello(tcp_link* link)
{
    const size_t size = ko_transport_tls_client_hello(config_of(link->connection).tls_config, link->hello);
    return send_record(link, &link->hello_key, std::span(link->hello, size));
}

/// What to do on a connection that is there. False when it is of no use.
bool begin_link(tcp_link* link)
{
    ko_tcp_connection* connection = link->connection;
    PJ_LOG(4, SENDER, "TCP connection completes");
    if (const pj_status_t status = pj_activesock_start_read(link->asock, link->pool, KO_TCP_BUFFER_SIZE, 0)) {
        PJ_LOG(1, SENDER, "pj_activesock_start_read failed: status = %d", status);
        return false;
    }
    set_patience(link, LONGEST_STALL_MS);
    drop_stale_frames(connection);
    connection->connects++;
    connection->connect_ms += pj_msec_since(connection->last_attempt);
    return !config_of(connection).enable_tls_connection || send_hello(link);
}

bool on_connect_complete(pj_activesock_t* asock, pj_status_t status)
{
    auto* link = static_cast<tcp_link*>(pj_activesock_get_user_data(asock));
    ko_tcp_connection* connection = link->connection;
    ko_tcp_tunnel* tunnel = connection->tunnel;
    {
        const std::lock_guard lock(tunnel->mutex);
        if (!is_current(link))
            return false;
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "TCP failed to connect: status = %d", status);
            connection->last_status = status;
            if (pj_msec_since(connection->last_attempt) < config_of(connection).tcp_reconnect_interval_in_msec) {
                // A refusal costs nobody much, and may be over soon: it isn't one of the few attempts.
                connection->attempt_count--;
                connection->refusals++;
            }
            ko_transport_active_sock_connect(connection);
            return false;
        }
        if (!begin_link(link)) {
            reset_connection(connection);
            return false;
        }
    }
    // In the TLS look the relay's answer tells that it is there, but frames may follow the first record at once.
    if (!config_of(connection).enable_tls_connection)
        tell_connected(link);

    const std::lock_guard lock(tunnel->mutex);
    if (!is_current(link))
        return false;
    connection->is_connecting = false;
    flush_all_queued_data(connection);
    return is_current(link);
}

bool on_data_sent(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, int64_t sent)
{
    auto* link = static_cast<tcp_link*>(pj_activesock_get_user_data(asock));
    ko_tcp_connection* connection = link->connection;
    const std::lock_guard lock(connection->tunnel->mutex);
    if (!is_current(link))
        return false;
    if (sent < 0) {
        PJ_LOG(1, SENDER, "flush_all_queued_data bad: connection: status = %d", static_cast<pj_status_t>(-sent));
        ko_transport_active_sock_connect(connection);
    } else if (op_key == &link->frame_key) {
        connection->is_blocked = false;
        flush_all_queued_data(connection);
    }
    return is_current(link);
}

// ---- receiving ----

/// In a stream a datagram begins anywhere, but its readers want it at a multiple of 4. It moves over what has been
/// read.
std::span<uint8_t> aligned(std::span<uint8_t> datagram)
{
    const size_t shift = reinterpret_cast<uintptr_t>(datagram.data()) % 4;
    std::copy(datagram.begin(), datagram.end(), datagram.data() - shift);
    return {datagram.data() - shift, datagram.size()};
}

/// False when the connection is of no use any more.
bool handle_frame(tcp_link* link, ko_tcp_frame_kind kind, std::span<uint8_t> datagram)
{
    ko_tcp_tunnel* tunnel = link->connection->tunnel;
    ko_transport_active_sock* owner = tunnel->owner;
    if (kind == KO_TCP_FRAME_DATAGRAM && !datagram.empty() && !owner->is_closed) {
        const std::span<uint8_t> packet = aligned(datagram);
        owner->setting.callbacks.on_data_recvfrom(owner, packet.data(), packet.size(), link->remote);
    }
    if (kind == KO_TCP_FRAME_HANDSHAKE) {
        if (owner->config.tls_config.enable_tls12_compatibility_mode) {
            const std::lock_guard lock(tunnel->mutex);
            const size_t size = ko_transport_tls_change_cipher_spec(link->cipher_spec);
            if (!is_current(link) || !send_record(link, &link->cipher_spec_key, std::span(link->cipher_spec, size)))
                return false;
        }
        tell_connected(link);
    }
    return kind != KO_TCP_FRAME_BROKEN;
}

bool ko_transport_active_sock_on_data_read(pj_activesock_t* asock, void* data, size_t size, pj_status_t status,
                                           size_t* remainder)
{
    auto* link = static_cast<tcp_link*>(pj_activesock_get_user_data(asock));
    ko_tcp_connection* connection = link->connection;
    bool is_good = status == PJ_SUCCESS;
    std::span<uint8_t> stream(static_cast<uint8_t*>(data), size);
    while (is_good) {
        std::span<uint8_t> datagram;
        const ko_tcp_frame_kind kind = link->reader.read(config_of(connection), &stream, &datagram);
        if (kind == KO_TCP_FRAME_INCOMPLETE)
            break;
        is_good = handle_frame(link, kind, datagram);
    }
    if (is_good) {
        std::memmove(data, stream.data(), stream.size());
        *remainder = stream.size();
        return true;
    }
    PJ_LOG(1, SENDER, "ko_transport_active_sock_on_data_read failure: size = %zu, status = %d", size, status);
    // The next datagram connects again.
    const std::lock_guard lock(connection->tunnel->mutex);
    if (is_current(link))
        reset_connection(connection);
    return false;
}

constexpr pj_activesock_cb TCP_CALLBACKS = {.on_data_read = ko_transport_active_sock_on_data_read,
                                            .on_data_sent = on_data_sent,
                                            .on_connect_complete = on_connect_complete};

pj_status_t open_link(ko_tcp_connection* connection)
{
    const ko_transport_active_sock* owner = connection->tunnel->owner;
    pj_pool_t* pool = pjmedia_endpt_create_pool(owner->setting.endpoint, "tcp_link", 8192, 1024);
    auto* link = pool ? pj_pool_new<tcp_link>(pool) : nullptr;
    if (!link) {
        pj_pool_safe_release(&pool);
        return PJ_ENOMEM;
    }
    link->pool = pool;
    link->connection = connection;
    link->remote = connection->remote;
    connection->link = link;
    connection->is_connecting = true;

    if (const pj_status_t status = ko_create_active_sock_connection_with_qos_and_type(
            owner, pool, owner->setting.local_address, TCP_CALLBACKS, link, &link->sock, &link->asock))
        return status;
    // As many attempts as are allowed follow each other without a gap.
    const ko_socket_params& config = owner->config;
    set_patience(link, std::max(LONGEST_STALL_MS,
                                config.tcp_reconnect_reset_window_in_msec / config.num_max_tcp_connection_retries));
    const pj_status_t status =
        pj_activesock_start_connect(link->asock, &link->remote, pj_sockaddr_get_len(&link->remote));
    if (status == PJ_EPENDING)  // as always with TCP
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "ko_transport_active_sock connect failed: status = %d", status);
    return status ? status : PJ_EUNKNOWN;
}

// ---- places ----

/// None when there was nothing to send there yet.
ko_tcp_connection* find_connection(ko_tcp_tunnel* tunnel, const pj_sockaddr& remote)
{
    for (ko_tcp_connection& connection : tunnel->connections)
        if (connection.remote.family == remote.family && pj_sockaddr_cmp(&connection.remote, &remote) == 0)
            return &connection;
    return nullptr;
}

/// A new one takes the place that was idle longest: relays come and go.
ko_tcp_connection* find_or_add_connection(ko_tcp_tunnel* tunnel, const pj_sockaddr& remote) PJ_UNDER(tunnel->mutex)
{
    if (ko_tcp_connection* connection = find_connection(tunnel, remote))
        return connection;
    ko_tcp_connection* place =
        &*std::ranges::min_element(tunnel->connections, {}, [](const ko_tcp_connection& c) { return c.last_used.u64; });
    PJ_LOG(4, SENDER, "Start new TCP connection");
    reset_connection(place);
    *place = {.tunnel = tunnel, .remote = remote, .pool = place->pool, .slots = place->slots};
    return place;
}

}  // namespace

pj_status_t ko_tcp_tunnel_create(ko_transport_active_sock* owner, ko_tcp_tunnel** out)
{
    const ko_socket_params& config = owner->config;
    const bool is_scrambled = config.tcp_xor_params.enabled;
    if (config.num_max_tcp_connection_retries == 0 || config.tcp_reconnect_interval_in_msec == 0 ||
        config.num_tcp_tunnel_buffer_slots == 0 || owner->setting.sock != PJ_INVALID_SOCKET ||
        (config.enable_tls_connection && is_scrambled))
        return pj_invalid_arg();
    auto* tunnel = pj_pool_new<ko_tcp_tunnel>(owner->pool);
    if (!tunnel)
        return PJ_ENOMEM;
    tunnel->owner = owner;
    if (is_scrambled)
        if (const pj_status_t status = ko_xor_cipher_init_state(&tunnel->scrambler))
            return status;
    for (ko_tcp_connection& connection : tunnel->connections)
        connection.tunnel = tunnel;
    *out = tunnel;
    return PJ_SUCCESS;
}

void ko_tcp_tunnel_close(ko_tcp_tunnel* tunnel)
{
    const std::lock_guard lock(tunnel->mutex);
    for (ko_tcp_connection& connection : tunnel->connections) {
        reset_connection(&connection);
        pj_pool_safe_release(&connection.pool);
        connection.slots = nullptr;
    }
}

pj_status_t ko_tcp_tunnel_send(ko_tcp_tunnel* tunnel, std::span<const uint8_t> datagram, const pj_sockaddr& destination)
{
    const std::lock_guard lock(tunnel->mutex);
    ko_tcp_connection* connection = find_or_add_connection(tunnel, destination);
    connection->last_used = pj_now();
    if (!connection->link)
        if (const pj_status_t status = ko_transport_active_sock_connect(connection))
            return status;
    if (const pj_status_t status = queue_frame(connection, datagram))
        return status;
    return connection->is_connecting ? PJ_SUCCESS : flush_all_queued_data(connection);
}

uint32_t ko_tcp_tunnel_get_wait_ms(ko_tcp_tunnel* tunnel, const pj_sockaddr& destination)
{
    const std::lock_guard lock(tunnel->mutex);
    const ko_tcp_connection* connection = find_connection(tunnel, destination);
    return connection && connection->count > 0 ? pj_msec_since(connection->slots[connection->first].queued) : 0;
}

void ko_tcp_tunnel_get_stats(ko_tcp_tunnel* tunnel, ko_transport_active_sock_stats* out)
{
    const std::lock_guard lock(tunnel->mutex);
    uint32_t places = 0, attempts = 0, connects = 0;
    uint64_t connect_ms = 0;
    for (const ko_tcp_connection& connection : tunnel->connections) {
        if (connection.last_attempt.u64 == 0)
            continue;
        places++;
        attempts += connection.attempt_count + connection.refusals;
        connects += connection.connects;
        connect_ms += connection.connect_ms;
        out->last_connect_status = connection.last_status;
    }
    out->mean_connect_attempts = places ? attempts / places : 0;
    out->mean_connect_ms = connects ? static_cast<uint32_t>(connect_ms / connects) : 0;
}
