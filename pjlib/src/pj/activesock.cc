/// Keeps a socket reading, and hands its data over.

#include <pj/activesock.h>

#include <algorithm>
#include <atomic>

#include <pj/pool.h>
#include <pj/status.h>

// Keeps a fixed number of receives pending on a socket that is registered with an I/O queue, and
// passes what arrives to the owner's callbacks. Creation fills in the settings before it registers
// the socket, since the queue's callbacks find the object through the key's user data. Starting to
// read queues one receive per buffer; when one completes, its data is delivered and the same
// receiver is used again. The atomic key tells whether the socket is open: close empties it, after
// which sends and connects are refused and completions that still arrive are dropped.
struct pj_activesock_t {
    /// None before registration and after close.
    std::atomic<pj_ioqueue_key_t*> key{nullptr};

    // Set at creation.
    bool stream = false;
    // Adds PJ_IOQUEUE_SEND_ALL to the flags of each send, and turns the key's concurrency off at
    // creation.
    bool whole_data = false;
    uint32_t async_cnt = 1;
    // How many results one completion may deliver before the next receive has to wait for the
    // queue; between 1 and MAX_LOOP.
    uint32_t max_loop = 0;
    pj_activesock_cb cb;
    void* user_data = nullptr;

    // Set when reading starts.
    enum { NOT_READING, READ, READ_FROM } reading = NOT_READING;
    // The owner's flags, repeated for each further receive. PJ_IOQUEUE_ALWAYS_ASYNC is added call
    // by call and not stored here.
    uint32_t read_flags = 0;
};

namespace {

// Upper bound for max_loop: without one, a socket that always has data at hand would hold the
// polling thread.
constexpr uint32_t MAX_LOOP = 50;

/// One receive that is always under way, with its buffer.
struct receiver : pj_ioqueue_op_key_t {
    unsigned char* buffer = nullptr;
    size_t capacity = 0;
    size_t held = 0;  ///< bytes at the start of the buffer that the owner left there
    pj_sockaddr source;
    int source_length = 0;
};

// ---- receiving ----

/// PJ_ETOOBIG when the owner left no room in the buffer.
pj_status_t receive(pj_activesock_t* asock, pj_ioqueue_key_t* key, receiver* into, uint32_t flags, int64_t* size)
{
    *size = static_cast<int64_t>(into->capacity - into->held);
    if (*size == 0)
        return PJ_ETOOBIG;
    // New data goes behind what the owner left: with a capacity of 2000 and 500 held, up to 1500
    // bytes land at offset 500.
    unsigned char* room = into->buffer + into->held;
    if (asock->reading == pj_activesock_t::READ)
        return pj_ioqueue_recv(key, into, room, size, flags);
    // The queue keeps a pointer to this until the receive completes, so it lives in the receiver.
    // It is set to the full room each time, since a shorter address may have reduced it.
    into->source_length = sizeof into->source;
    return pj_ioqueue_recvfrom(key, into, room, size, flags, &into->source, &into->source_length);
}

/// Hands over what was received, or the status that ended it. False when the owner wants no more.
bool deliver(pj_activesock_t* asock, receiver* from, size_t size, pj_status_t status)
{
    // After false the caller returns without touching the socket or the receiver again, so a
    // callback that destroys them must return false.
    if (asock->reading == pj_activesock_t::READ_FROM) {
        if (status != PJ_SUCCESS)
            return asock->cb.on_data_recvfrom(asock, nullptr, 0, nullptr, 0, status);
        // An empty datagram is not reported in this mode; reading just goes on.
        return size == 0 ||
               asock->cb.on_data_recvfrom(asock, from->buffer, size, &from->source, from->source_length, status);
    }
    // The owner gets the old remainder and the new bytes as one piece: with 100 held and 50
    // received, it sees 150.
    from->held += size;
    size_t remainder = 0;
    if (!asock->cb.on_data_read(asock, from->buffer, from->held, status, &remainder))
        return false;
    // Nothing is moved here: the owner must have put the unread bytes at the start of the buffer.
    // A remainder larger than the data is cut to it, and datagrams carry nothing over.
    from->held = asock->stream ? std::min(remainder, from->held) : 0;
    return true;
}

// Delivers a finished receive, then receives again and delivers whatever is there at once, until a
// receive is pending, the owner declines or the socket is closed. A negative `bytes` is a negated
// status.
void on_read_complete(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, int64_t bytes)
{
    auto* asock = static_cast<pj_activesock_t*>(pj_ioqueue_get_user_data(key));
    auto* from = static_cast<receiver*>(op_key);
    for (uint32_t passes = 1; asock->key; ++passes) {
        const size_t size = bytes > 0 ? static_cast<size_t>(bytes) : 0;
        pj_status_t status = bytes < 0 ? static_cast<pj_status_t>(-bytes) : PJ_SUCCESS;
        // Zero bytes mean the end only on a stream; a datagram may be empty.
        if (bytes == 0 && asock->stream)
            status = PJ_EEOF;
        // The peer's refusal of an earlier datagram ends nothing.
        const bool ignored = !asock->stream && status == PJ_STATUS_CONNECTION_RESET;
        if (!ignored && !deliver(asock, from, size, status))
            return;
        // Nothing follows the end of a stream, and asking again would report it without end.
        if (asock->stream && status != PJ_SUCCESS)
            return;

        uint32_t flags = asock->read_flags;
        // With max_loop 3, the first two passes may get data at once and the third must wait, so
        // one completion delivers at most three results as long as no receive fails.
        if (passes >= asock->max_loop)
            flags |= PJ_IOQUEUE_ALWAYS_ASYNC;
        status = receive(asock, key, from, flags, &bytes);
        // A pending receiver belongs to the queue again and must not be touched here; after a
        // cancellation there is nothing more to report.
        if (status == PJ_EPENDING || status == PJ_ECANCELLED)
            return;
        // Takes the form of a failed completion, so that the next pass reports it like any other
        // error.
        if (status != PJ_SUCCESS)
            bytes = -status;
    }
}

// Both kinds of reading start here, once per socket. The pool holds the receivers and, without
// `buffers`, their memory, so it must outlive the receives. When given, `buffers` needs async_cnt
// entries of buffer_size bytes each.
pj_status_t start_reading(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size, void* const buffers[],
                          uint32_t flags, decltype(pj_activesock_t::reading) kind)
{
    if (!asock || !pool || buffer_size == 0)
        return pj_invalid_arg();
    // deliver() calls the callback of the chosen kind without a check, so it must exist; the other
    // may be missing.
    if (kind == pj_activesock_t::READ ? !asock->cb.on_data_read : !asock->cb.on_data_recvfrom)
        return pj_invalid_arg();
    if (asock->reading != pj_activesock_t::NOT_READING)
        return pj_invalid_arg(PJ_EINVALIDOP);
    pj_ioqueue_key_t* key = asock->key;
    if (!key)
        return PJ_EINVALIDOP;

    // Must precede the first receive: receive() and deliver() choose by it, and a completion may
    // run on another thread before the loop below ends.
    asock->reading = kind;
    asock->read_flags = flags;
    // Once the last receive waits, a callback may have destroyed the active socket.
    const uint32_t count = asock->async_cnt;
    for (uint32_t i = 0; i < count; ++i) {
        auto* into = pj_pool_new<receiver>(pool);
        if (!into)
            return PJ_ENOMEM;
        into->buffer = static_cast<unsigned char*>(buffers ? buffers[i] : pj_pool_alloc(pool, buffer_size));
        into->capacity = buffer_size;
        if (!into->buffer)
            return PJ_ENOMEM;
        int64_t size;
        // Forced to wait, so that data which is there already arrives through on_read_complete().
        // Pending is therefore the outcome that lets the loop go on.
        const pj_status_t status = receive(asock, key, into, flags | PJ_IOQUEUE_ALWAYS_ASYNC, &size);
        if (status != PJ_EPENDING)
            return status;
    }
    return PJ_SUCCESS;
}

// ---- sending and connecting ----

void on_write_complete(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, int64_t bytes)
{
    auto* asock = static_cast<pj_activesock_t*>(pj_ioqueue_get_user_data(key));
    if (asock->key && asock->cb.on_data_sent)
        asock->cb.on_data_sent(asock, op_key, bytes);
}

void on_connect_complete(pj_ioqueue_key_t* key, pj_status_t status)
{
    auto* asock = static_cast<pj_activesock_t*>(pj_ioqueue_get_user_data(key));
    if (asock->key && asock->cb.on_connect_complete)
        asock->cb.on_connect_complete(asock, status);
}

uint32_t send_flags(const pj_activesock_t* asock, uint32_t flags)
{
    return asock->whole_data ? flags | PJ_IOQUEUE_SEND_ALL : flags;
}

}  // namespace

void pj_activesock_cfg_default(pj_activesock_cfg* cfg)
{
    *cfg = {};
}

pj_status_t pj_activesock_create(pj_pool_t* pool, pj_sock_t sock, int type, const pj_activesock_cfg* cfg,
                                 pj_ioqueue_t* queue, const pj_activesock_cb* cb, void* user_data,
                                 pj_activesock_t** out)
{
    const pj_activesock_cfg config = cfg ? *cfg : pj_activesock_cfg();
    if (!pool || !queue || !cb || !out || sock == 0 || sock == PJ_INVALID_SOCKET || config.async_cnt == 0)
        return pj_invalid_arg();
    if (type != PJ_SOCK_STREAM && type != PJ_SOCK_DGRAM)
        return pj_invalid_arg();

    auto* asock = pj_pool_new<pj_activesock_t>(pool);
    if (!asock)
        return PJ_ENOMEM;
    asock->stream = type == PJ_SOCK_STREAM;
    asock->whole_data = config.whole_data;
    asock->async_cnt = config.async_cnt;
    // 0 becomes 1, which makes each receive after a delivery wait for the queue; 80 becomes 50.
    asock->max_loop = std::clamp<uint32_t>(config.max_loop, 1, MAX_LOOP);
    asock->cb = *cb;
    asock->user_data = user_data;

    const pj_ioqueue_callback callback = {on_read_complete, on_write_complete, on_connect_complete};
    pj_ioqueue_key_t* key;
    const pj_status_t status = pj_ioqueue_register_sock(queue, sock, asock, &callback, &key);
    if (status != PJ_SUCCESS)
        return status;
    // whole_data overrides the configured concurrency. A negative concurrency leaves the key as
    // registration set it up.
    if (config.whole_data)
        pj_ioqueue_set_concurrency(key, false);
    else if (config.concurrency >= 0)
        pj_ioqueue_set_concurrency(key, config.concurrency != 0);
    asock->key = key;
    *out = asock;
    return PJ_SUCCESS;
}

pj_status_t pj_activesock_close(pj_activesock_t* asock)
{
    if (!asock)
        return pj_invalid_arg();
    // The exchange lets just one of several closing threads unregister the key; the others find
    // none and succeed. As it is emptied first, a completion that runs meanwhile already sees the
    // socket as closed.
    pj_ioqueue_key_t* key = asock->key.exchange(nullptr);
    return key ? pj_ioqueue_unregister(key) : PJ_SUCCESS;
}

void* pj_activesock_get_user_data(const pj_activesock_t* asock)
{
    return asock ? asock->user_data : nullptr;
}

pj_status_t pj_activesock_get_send_stat(const pj_activesock_t* asock, pj_ioqueue_send_stat* stat)
{
    return asock ? pj_ioqueue_get_send_stat(asock->key, stat) : pj_invalid_arg();
}

pj_status_t pj_activesock_start_read(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size, uint32_t flags)
{
    return start_reading(asock, pool, buffer_size, nullptr, flags, pj_activesock_t::READ);
}

pj_status_t pj_activesock_start_read2(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size,
                                      void* const buffers[], uint32_t flags)
{
    // Tested here because start_reading() takes null as a request to allocate the buffers itself.
    return buffers ? start_reading(asock, pool, buffer_size, buffers, flags, pj_activesock_t::READ) : pj_invalid_arg();
}

pj_status_t pj_activesock_start_recvfrom(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size, uint32_t flags)
{
    return start_reading(asock, pool, buffer_size, nullptr, flags, pj_activesock_t::READ_FROM);
}

pj_status_t pj_activesock_start_recvfrom2(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size,
                                          void* const buffers[], uint32_t flags)
{
    return buffers ? start_reading(asock, pool, buffer_size, buffers, flags, pj_activesock_t::READ_FROM)
                   : pj_invalid_arg();
}

pj_status_t pj_activesock_send(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* size,
                               uint32_t flags)
{
    if (!asock || !op_key || !data || !size)
        return pj_invalid_arg();
    // Read once into a local, so that a close on another thread cannot make it null between the
    // test and the call.
    pj_ioqueue_key_t* key = asock->key;
    return key ? pj_ioqueue_send(key, op_key, data, size, send_flags(asock, flags)) : PJ_EINVALIDOP;
}

pj_status_t pj_activesock_sendto(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* size,
                                 uint32_t flags, const pj_sockaddr* address, int address_length)
{
    if (!asock || !op_key || !data || !size || !address || address_length <= 0)
        return pj_invalid_arg();
    pj_ioqueue_key_t* key = asock->key;
    return key ? pj_ioqueue_sendto(key, op_key, data, size, send_flags(asock, flags), address, address_length)
               : PJ_EINVALIDOP;
}

pj_status_t pj_activesock_start_connect(pj_activesock_t* asock, const pj_sockaddr* address, int address_length)
{
    if (!asock)
        return pj_invalid_arg();
    pj_ioqueue_key_t* key = asock->key;
    return key ? pj_ioqueue_connect(key, address, address_length) : PJ_EINVALIDOP;
}
