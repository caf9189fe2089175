/// Completes the operations of many sockets on the threads that poll.

#include <pj/ioqueue.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include <pj/lock.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>
#include <pj/time.h>

#include "pj/os_poll.h"

/// A key serves a socket, or is in the queue's list of free or of closed keys.
struct pj_ioqueue_key_t : pj_list {
    pj_ioqueue_t* queue = nullptr;
    size_t index = 0;  ///< in the queue

    /// Held during callbacks, unless these may run concurrently.
    pj_lock_t* lock = nullptr;
    /// Held by a send of all its data until what the socket did not take is queued: the data of another send must not
    /// come in between.
    std::mutex whole_send;
    /// Shared by all system calls on the socket, and so by all use of the caller's buffers. Whoever closes the socket
    /// takes it alone. Lock order: the key's, whole_send, this, the queue's.
    std::shared_mutex socket_use;

    // Set by the registration.
    pj_sock_t sock = PJ_INVALID_SOCKET;
    int type = PJ_SOCK_STREAM;
    void* user_data = nullptr;
    pj_ioqueue_callback callback;

    std::atomic<bool> closing{true};
    std::atomic<bool> allow_concurrency{true};

    // Written under the queue's lock.
    std::atomic<bool> connecting{false};
    std::atomic<bool> sends_wait{false};  ///< `sends` is not empty

    // Guarded by the queue's lock.
    uint32_t references = 0;   ///< 1 for the registration, and 1 for each poll that runs callbacks
    pj_time_val free_time;     ///< tick count at which a closed key may serve again
    bool served = false;       ///< a poll completes operations; it watches the socket again afterwards
    uint64_t watch_token = 0;  ///< of the report that is awaited; 0 for none
    uint32_t watched_events = 0;
    pj_list receives;  ///< pj_ioqueue_op_key_t, oldest first
    pj_list sends;
    pj_ioqueue_send_stat stat;
    pj_timestamp busy_since;  ///< 0 outside a busy period
};

struct pj_ioqueue_t {
    pj_lock_t* lock = nullptr;
    bool owns_lock = false;
    int poller = -1;
    int alarm = -1;             ///< raised by those who are in a hurry
    std::atomic<int> polls{0};  ///< threads that are in a poll

    size_t key_count = 0;
    pj_ioqueue_key_t* keys[PJ_IOQUEUE_MAX_HANDLES] = {};

    // Guarded by the lock.
    size_t active_count = 0;
    pj_list free_keys;
    pj_list closed_keys;  ///< by their free time
    uint64_t watch_count = 0;
};

namespace {

constexpr char SENDER[] = "ioq_select";
constexpr uint32_t OWN_FLAGS = PJ_IOQUEUE_SEND_ALL | PJ_IOQUEUE_ALWAYS_ASYNC;

// ---- keys: every function here needs the queue's lock ----

/// Has the socket reported when its first pending operations can go on. A key that is served waits until that is over:
/// no other poll could do anything for it.
void watch(pj_ioqueue_key_t* key)
{
    if (key->served || key->closing)
        return;
    uint32_t events = 0;
    if (!pj_list_empty(&key->receives))
        events |= PJ_OS_POLL_READ;
    if (key->connecting || !pj_list_empty(&key->sends))
        events |= PJ_OS_POLL_WRITE;
    if (events == 0 || (key->watch_token && key->watched_events == events))
        return;

    // A new token makes a report worthless that is on its way to a poll.
    pj_ioqueue_t* queue = key->queue;
    key->watch_token = ++queue->watch_count * PJ_IOQUEUE_MAX_HANDLES + key->index;
    key->watched_events = events;
    pj_os_poll_watch(queue->poller, key->sock, events, key->watch_token);
}

void drop_reference(pj_ioqueue_key_t* key)
{
    if (--key->references > 0)
        return;
    pj_gettickcount(&key->free_time);
    key->free_time.msec += PJ_IOQUEUE_KEY_REST_MSEC;
    pj_time_val_normalize(&key->free_time);
    pj_list_push_back(&key->queue->closed_keys, key);
}

pj_ioqueue_key_t* take_free_key(pj_ioqueue_t* queue)
{
    pj_time_val now;
    pj_gettickcount(&now);
    for (auto* key : pj_list_items<pj_ioqueue_key_t>(&queue->closed_keys)) {
        if (pj_time_val_less(now, key->free_time))
            break;
        pj_list_erase(key);
        pj_list_push_back(&queue->free_keys, key);
    }

    if (pj_list_empty(&queue->free_keys))
        return nullptr;
    pj_list* key = queue->free_keys.next;
    pj_list_erase(key);
    return static_cast<pj_ioqueue_key_t*>(key);
}

void open_key(pj_ioqueue_key_t* key, pj_sock_t sock, void* user_data, const pj_ioqueue_callback& callback)
{
    int length = sizeof key->type;
    if (pj_sock_getsockopt(sock, PJ_SOL_SOCKET, PJ_SO_TYPE, &key->type, &length) != PJ_SUCCESS)
        key->type = PJ_SOCK_STREAM;
    key->sock = sock;
    key->user_data = user_data;
    key->callback = callback;
    key->allow_concurrency = true;
    key->stat = {};
    key->busy_since = {};
    key->references = 1;
    key->closing = false;
}

/// Frees the operation keys of everything that is pending.
void forget_pending(pj_ioqueue_key_t* key)
{
    for (pj_list* operations : {&key->receives, &key->sends}) {
        for (auto* op_key : pj_list_items<pj_ioqueue_op_key_t>(operations)) {
            pj_list_erase(op_key);
            op_key->pending.operation = PJ_IOQUEUE_OP_NONE;
        }
    }
    key->sends_wait = false;
    key->connecting = false;
}

// ---- the socket of a key ----

using socket_hold = std::shared_lock<std::shared_mutex>;

/// Keeps the socket open during system calls: its number could mean another socket otherwise. Nothing is held when the
/// socket is being closed.
socket_hold hold_socket(pj_ioqueue_key_t* key)
{
    // Whoever closes the socket waits for every hold, so none begins after that.
    if (key->closing)
        return {};
    socket_hold hold(key->socket_use);
    if (key->closing)
        hold.unlock();
    return hold;
}

// ---- starting operations ----

pj_ioqueue_pending describe(pj_ioqueue_operation operation, const void* buffer, int64_t size, uint32_t flags)
{
    pj_ioqueue_pending pending;
    pending.operation = operation;
    pending.flags = flags;
    pending.buffer = static_cast<unsigned char*>(const_cast<void*>(buffer));
    pending.size = size;
    return pending;
}

bool is_send(const pj_ioqueue_pending& pending)
{
    return pending.operation == PJ_IOQUEUE_OP_SEND || pending.operation == PJ_IOQUEUE_OP_SEND_TO;
}

/// One system call for what is left of the operation.
pj_status_t attempt(pj_sock_t sock, pj_ioqueue_pending* pending)
{
    unsigned char* rest = pending->buffer + pending->done;
    int64_t length = pending->size - pending->done;
    const uint32_t flags = pending->flags & ~OWN_FLAGS;
    pj_status_t status = PJ_EBUG;
    switch (pending->operation) {
        case PJ_IOQUEUE_OP_NONE:
            break;
        case PJ_IOQUEUE_OP_RECV:
            status = pj_sock_recv(sock, rest, &length, flags);
            break;
        case PJ_IOQUEUE_OP_RECV_FROM:
            status = pj_sock_recvfrom(sock, rest, &length, flags, pending->source, pending->source_length);
            break;
        case PJ_IOQUEUE_OP_SEND:
            status = pj_sock_send(sock, rest, &length, flags);
            break;
        case PJ_IOQUEUE_OP_SEND_TO:
            status = pj_sock_sendto(sock, rest, &length, flags, &pending->destination, pending->destination_length);
            break;
    }
    if (status == PJ_SUCCESS)
        pending->done += length;
    return status;
}

/// Needs the queue's lock.
void count_queued_send(pj_ioqueue_key_t* key, pj_ioqueue_pending* pending)
{
    pj_get_timestamp(&pending->queued_at);
    ++key->stat.queued;
    if (!key->sends_wait) {
        ++key->stat.busy_periods;
        key->busy_since = pending->queued_at;
    }
}

/// Leaves an operation to the polls. One that its key still carries may be about to complete: this waits a moment for
/// it.
pj_status_t enqueue(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, const pj_ioqueue_pending& pending)
{
    constexpr int MAX_YIELDS = 2;
    for (int yields = 0;; ++yields) {
        {
            const pj_lock_guard lock(key->queue->lock);
            if (op_key->pending.operation == PJ_IOQUEUE_OP_NONE) {
                op_key->pending = pending;
                if (pending.operation == PJ_IOQUEUE_OP_SEND_TO)
                    count_queued_send(key, &op_key->pending);
                pj_list_push_back(is_send(pending) ? &key->sends : &key->receives, op_key);
                if (is_send(pending))
                    key->sends_wait = true;
                watch(key);
                return PJ_EPENDING;
            }
        }
        if (yields == MAX_YIELDS)
            return PJ_EBUSY;
        pj_thread_sleep(0);
    }
}

/// Tries the operation at once, unless it has to wait, and queues it when the socket would block.
pj_status_t start(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, pj_ioqueue_pending pending,
                  int64_t* length) PJ_UNCHECKED
{
    const bool whole = is_send(pending) && pending.flags & PJ_IOQUEUE_SEND_ALL && key->type == PJ_SOCK_STREAM;
    std::unique_lock order(key->whole_send, std::defer_lock);
    if (whole)
        order.lock();
    const socket_hold hold = hold_socket(key);
    if (!hold)
        return PJ_ECANCELLED;

    const bool has_to_wait = is_send(pending) ? key->sends_wait.load() : pending.flags & PJ_IOQUEUE_ALWAYS_ASYNC;
    if (!has_to_wait) {
        pj_status_t status;
        do {
            status = attempt(key->sock, &pending);
        } while (status == PJ_SUCCESS && whole && pending.done < pending.size);
        if (status == PJ_SUCCESS)
            *length = pending.done;
        if (status != PJ_STATUS_WOULD_BLOCK)
            return status;
    }
    return enqueue(key, op_key, pending);
}

// ---- completing operations: only the poll that serves the key does this, and it holds the socket ----

/// What a poll has to tell the owner of a key.
struct completion {
    enum { NOTHING, READ, WRITE, CONNECT } kind = NOTHING;
    pj_ioqueue_op_key_t* op_key = nullptr;
    int64_t result = 0;  ///< bytes or minus a status; of a connect, the status
};

pj_ioqueue_op_key_t* first_pending(pj_ioqueue_key_t* key, const pj_list* operations)
{
    const pj_lock_guard lock(key->queue->lock);
    return pj_list_empty(operations) ? nullptr : static_cast<pj_ioqueue_op_key_t*>(operations->next);
}

/// False when nothing could be done.
bool complete_receive(pj_ioqueue_key_t* key, completion* done)
{
    pj_ioqueue_op_key_t* op_key = first_pending(key, &key->receives);
    if (!op_key)
        return false;
    const pj_status_t status = attempt(key->sock, &op_key->pending);
    if (status == PJ_STATUS_WOULD_BLOCK)
        return false;

    *done = {completion::READ, op_key, status == PJ_SUCCESS ? op_key->pending.done : -status};
    const pj_lock_guard lock(key->queue->lock);
    pj_list_erase(op_key);
    op_key->pending.operation = PJ_IOQUEUE_OP_NONE;
    return true;
}

bool complete_connect(pj_ioqueue_key_t* key, completion* done)
{
    const pj_status_t status = pj_sock_get_error(key->sock);
    *done = {completion::CONNECT, nullptr, status == PJ_SUCCESS ? 0 : -1};
    const pj_lock_guard lock(key->queue->lock);
    key->connecting = false;
    return true;
}

/// Takes a send off the key's list and counts it. Needs the queue's lock.
void end_send(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, pj_status_t status)
{
    pj_list_erase(op_key);
    op_key->pending.operation = PJ_IOQUEUE_OP_NONE;
    key->sends_wait = !pj_list_empty(&key->sends);

    pj_ioqueue_send_stat& stat = key->stat;
    if (status != PJ_SUCCESS) {
        ++stat.failures;
        stat.last_failure = status;
    }
    const pj_timestamp now = pj_now();
    if (op_key->pending.queued_at.u64 != 0) {
        ++stat.completed;
        stat.wait_total_msec += pj_elapsed_msec(&op_key->pending.queued_at, &now);
    }
    if (!key->sends_wait && key->busy_since.u64 != 0) {
        ++stat.drained;
        stat.busy_total_msec += pj_elapsed_msec(&key->busy_since, &now);
        key->busy_since = {};
    }
}

/// Goes on with the first send. It stays in the list meanwhile, so that new ones queue behind it.
bool complete_send(pj_ioqueue_key_t* key, completion* done)
{
    pj_ioqueue_op_key_t* op_key = first_pending(key, &key->sends);
    if (!op_key)
        return false;
    pj_ioqueue_pending& pending = op_key->pending;
    const pj_status_t status = attempt(key->sock, &pending);
    if (status == PJ_STATUS_WOULD_BLOCK)
        return false;
    if (status == PJ_SUCCESS && key->type == PJ_SOCK_STREAM && pending.done < pending.size)
        return true;

    *done = {completion::WRITE, op_key, status == PJ_SUCCESS ? pending.done : -status};
    const pj_lock_guard lock(key->queue->lock);
    end_send(key, op_key, status);
    return true;
}

/// Completes what a report allows, at most `room` events, and returns their number.
int complete_ready(pj_ioqueue_key_t* key, uint32_t events, int room, completion* written, completion* read)
{
    const socket_hold hold = hold_socket(key);
    if (!hold || room == 0)
        return 0;
    int processed = 0;
    if (events & PJ_OS_POLL_WRITE)
        processed += key->connecting ? complete_connect(key, written) : complete_send(key, written);
    if (events & PJ_OS_POLL_READ && processed < room)
        processed += complete_receive(key, read);
    return processed;
}

// ---- polling ----

/// The key that a report is about, now served by the caller; none when the report has been overtaken.
pj_ioqueue_key_t* claim(pj_ioqueue_t* queue, uint64_t token)
{
    const pj_lock_guard lock(queue->lock);
    pj_ioqueue_key_t* key = queue->keys[token % PJ_IOQUEUE_MAX_HANDLES];
    if (token == 0 || key->watch_token != token)
        return nullptr;
    key->watch_token = 0;
    key->served = true;
    ++key->references;
    return key;
}

/// Runs the callbacks. One that closes the socket is the last.
void tell(pj_ioqueue_key_t* key, const completion& written, const completion& read)
{
    const pj_ioqueue_callback& callback = key->callback;
    if (written.kind == completion::WRITE && written.result < 0)
        PJ_LOG(1, SENDER, "queued sendto()/send() failed: %d", static_cast<int>(-written.result));
    if (written.kind == completion::CONNECT && callback.on_connect_complete && !key->closing)
        callback.on_connect_complete(key, static_cast<pj_status_t>(written.result));
    if (written.kind == completion::WRITE && callback.on_write_complete && !key->closing)
        callback.on_write_complete(key, written.op_key, written.result);
    if (read.kind == completion::READ && callback.on_read_complete && !key->closing)
        callback.on_read_complete(key, read.op_key, read.result);
}

/// Lets the socket be reported again, also for what was left over.
void end_service(pj_ioqueue_key_t* key)
{
    const pj_lock_guard lock(key->queue->lock);
    key->served = false;
    watch(key);
}

/// A key's lock for the standard guard.
struct key_mutex {
    pj_lock_t* object;
    bool try_lock() { return pj_lock_tryacquire(object) == PJ_SUCCESS; }
    void unlock() { pj_lock_release(object); }
};

/// Completes operations of the reported socket and runs their callbacks. Returns the number of events processed.
int serve(pj_ioqueue_t* queue, const pj_os_poll_report& report, int room)
{
    pj_ioqueue_key_t* key = claim(queue, report.token);
    if (!key)
        return 0;

    const bool concurrent = key->allow_concurrency;
    int processed = 0;
    completion written;
    completion read;
    {
        // When the owner has locked the key, its events are left for the next poll.
        key_mutex mutex{key->lock};
        const std::unique_lock guard(mutex, std::try_to_lock);
        if (guard)
            processed = complete_ready(key, report.events, room, &written, &read);
        if (!concurrent)
            tell(key, written, read);
    }
    end_service(key);
    if (concurrent)
        tell(key, written, read);
    const pj_lock_guard lock(queue->lock);
    drop_reference(key);
    return processed;
}

int poll_once(pj_ioqueue_t* queue, const pj_time_val& timeout)
{
    // What this poll takes has to wait for its callbacks. Other polls can run the rest meanwhile.
    const int room = queue->polls++ == 0 ? PJ_IOQUEUE_MAX_EVENTS : 1;
    pj_os_poll_report reports[PJ_IOQUEUE_MAX_EVENTS];
    const int count = pj_os_poll_wait(queue->poller, reports, room, timeout);
    int processed = count < 0 ? count : 0;
    for (int i = 0; i < count; ++i)
        processed += serve(queue, reports[i], PJ_IOQUEUE_MAX_EVENTS - processed);
    --queue->polls;
    return processed;
}

bool anything_pending(pj_ioqueue_t* queue)
{
    const pj_lock_guard lock(queue->lock);
    return std::any_of(queue->keys, queue->keys + queue->key_count,
                       [](const pj_ioqueue_key_t* key) { return key->served || key->watch_token != 0; });
}

// ---- making the queue ----

void destroy_keys(pj_ioqueue_t* queue)
{
    for (size_t i = 0; i < queue->key_count; ++i) {
        pj_lock_destroy(queue->keys[i]->lock);
        std::destroy_at(queue->keys[i]);
    }
}

pj_status_t add_key(pj_ioqueue_t* queue, pj_pool_t* pool)
{
    auto* key = pj_pool_new<pj_ioqueue_key_t>(pool);
    if (!key)
        return PJ_ENOMEM;
    const pj_status_t status = pj_lock_create_recursive_mutex(pool, "ioqkey%p", &key->lock);
    if (status != PJ_SUCCESS)
        return status;
    key->queue = queue;
    key->index = queue->key_count;
    pj_list_init(&key->receives);
    pj_list_init(&key->sends);
    queue->keys[queue->key_count++] = key;
    pj_list_push_back(&queue->free_keys, key);
    return PJ_SUCCESS;
}

pj_status_t fill_queue(pj_ioqueue_t* queue, pj_pool_t* pool, size_t max_sockets)
{
    for (size_t i = 0; i < max_sockets; ++i) {
        if (const pj_status_t status = add_key(queue, pool); status != PJ_SUCCESS)
            return status;
    }
    if (const pj_status_t status = pj_os_poll_create(&queue->poller); status != PJ_SUCCESS)
        return status;
    if (const pj_status_t status = pj_os_poll_add_alarm(queue->poller, &queue->alarm); status != PJ_SUCCESS)
        return status;
    queue->owns_lock = true;
    return pj_lock_create_simple_mutex(pool, "ioq%p", &queue->lock);
}

}  // namespace

// ---- the queue ----

pj_status_t pj_ioqueue_create(pj_pool_t* pool, size_t max_sockets, pj_ioqueue_t** out)
{
    if (!pool || !out || max_sockets == 0 || max_sockets > PJ_IOQUEUE_MAX_HANDLES)
        return pj_invalid_arg();

    auto* queue = pj_pool_new<pj_ioqueue_t>(pool);
    if (!queue)
        return PJ_ENOMEM;
    pj_list_init(&queue->free_keys);
    pj_list_init(&queue->closed_keys);
    if (const pj_status_t status = fill_queue(queue, pool, max_sockets); status != PJ_SUCCESS) {
        destroy_keys(queue);
        pj_os_poll_destroy(queue->poller, queue->alarm);
        return status;
    }
    PJ_LOG(4, "pjlib", "I/O Queue created (%p)", static_cast<void*>(queue));
    *out = queue;
    return PJ_SUCCESS;
}

pj_status_t pj_ioqueue_destroy(pj_ioqueue_t* queue)
{
    if (!queue)
        return pj_invalid_arg();
    destroy_keys(queue);
    pj_os_poll_destroy(queue->poller, queue->alarm);
    return queue->owns_lock ? pj_lock_destroy(queue->lock) : PJ_SUCCESS;
}

pj_status_t pj_ioqueue_set_lock(pj_ioqueue_t* queue, pj_lock_t* lock, bool owned)
{
    if (!queue || !lock)
        return pj_invalid_arg();
    if (queue->owns_lock)
        pj_lock_destroy(queue->lock);
    queue->lock = lock;
    queue->owns_lock = owned;
    return PJ_SUCCESS;
}

int pj_ioqueue_poll(pj_ioqueue_t* queue, const pj_time_val* timeout)
{
    if (!queue)
        return -pj_invalid_arg();
    if (timeout)
        return poll_once(queue, *timeout);

    // A closed socket wakes nobody, not even when it was the last.
    constexpr pj_time_val A_WHILE = {1, 0};
    int processed = 0;
    while (processed == 0 && anything_pending(queue))
        processed = poll_once(queue, A_WHILE);
    return processed;
}

pj_ioqueue_hurry::pj_ioqueue_hurry(pj_ioqueue_t* queue) : queue_(queue)
{
    if (queue_)
        pj_os_poll_raise_alarm(queue_->alarm);
}

pj_ioqueue_hurry::~pj_ioqueue_hurry()
{
    if (queue_)
        pj_os_poll_lower_alarm(queue_->alarm);
}

// ---- sockets ----

pj_status_t pj_ioqueue_register_sock(pj_ioqueue_t* queue, pj_sock_t sock, void* user_data,
                                     const pj_ioqueue_callback* callback, pj_ioqueue_key_t** out)
{
    if (!queue || sock == PJ_INVALID_SOCKET || !callback || !out)
        return pj_invalid_arg();

    pj_ioqueue_key_t* key;
    size_t active_count;
    {
        const pj_lock_guard lock(queue->lock);
        key = take_free_key(queue);
        if (!key)
            return PJ_ETOOMANY;
        pj_status_t status = pj_sock_set_nonblocking(sock);
        if (status == PJ_SUCCESS)
            status = pj_os_poll_add(queue->poller, sock);
        if (status != PJ_SUCCESS) {
            pj_list_push_front(&queue->free_keys, key);
            return status;
        }
        open_key(key, sock, user_data, *callback);
        active_count = ++queue->active_count;
    }
    PJ_LOG(4, SENDER, "pj_ioqueue_register_sock: added socket %d for key %p active count %zu", sock,
           static_cast<void*>(key), active_count);
    *out = key;
    return PJ_SUCCESS;
}

pj_status_t pj_ioqueue_unregister(pj_ioqueue_key_t* key)
{
    if (!key)
        return pj_invalid_arg();
    if (key->closing.exchange(true))
        return PJ_SUCCESS;

    const pj_sock_t sock = key->sock;
    size_t active_count;
    {
        const std::unique_lock alone(key->socket_use);
        pj_ioqueue_t* queue = key->queue;
        const pj_lock_guard lock(queue->lock);
        key->watch_token = 0;
        forget_pending(key);
        pj_os_poll_remove(queue->poller, sock);
        pj_sock_close(sock);
        active_count = --queue->active_count;
        drop_reference(key);
    }
    PJ_LOG(4, SENDER, "pj_ioqueue_unregister: removed socket %d for key %p remaining count %zu", sock,
           static_cast<void*>(key), active_count);
    return PJ_SUCCESS;
}

void* pj_ioqueue_get_user_data(const pj_ioqueue_key_t* key)
{
    return key ? key->user_data : nullptr;
}

pj_status_t pj_ioqueue_set_concurrency(pj_ioqueue_key_t* key, bool allow)
{
    if (!key)
        return pj_invalid_arg();
    key->allow_concurrency = allow;
    return PJ_SUCCESS;
}

pj_status_t pj_ioqueue_lock_key(pj_ioqueue_key_t* key)
{
    return key ? pj_lock_acquire(key->lock) : pj_invalid_arg();
}

pj_status_t pj_ioqueue_trylock_key(pj_ioqueue_key_t* key)
{
    return key ? pj_lock_tryacquire(key->lock) : pj_invalid_arg();
}

pj_status_t pj_ioqueue_unlock_key(pj_ioqueue_key_t* key)
{
    return key ? pj_lock_release(key->lock) : pj_invalid_arg();
}

pj_status_t pj_ioqueue_get_send_stat(pj_ioqueue_key_t* key, pj_ioqueue_send_stat* stat)
{
    if (!key || !stat)
        return pj_invalid_arg();

    const pj_lock_guard lock(key->queue->lock);
    *stat = key->stat;
    if (pj_list_empty(&key->sends))
        return PJ_SUCCESS;
    const pj_timestamp& queued_at = static_cast<pj_ioqueue_op_key_t*>(key->sends.next)->pending.queued_at;
    if (queued_at.u64 != 0) {
        stat->oldest_age_msec = pj_msec_since(queued_at);
    }
    return PJ_SUCCESS;
}

// ---- operations ----

void pj_ioqueue_op_key_init(pj_ioqueue_op_key_t* op_key)
{
    *op_key = {};
}

pj_status_t pj_ioqueue_recv(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, void* buffer, int64_t* length,
                            uint32_t flags)
{
    if (!key || !op_key || !buffer || !length)
        return pj_invalid_arg();
    return start(key, op_key, describe(PJ_IOQUEUE_OP_RECV, buffer, *length, flags), length);
}

pj_status_t pj_ioqueue_recvfrom(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, void* buffer, int64_t* length,
                                uint32_t flags, pj_sockaddr* source, int* source_length)
{
    if (!key || !op_key || !buffer || !length || !source || !source_length)
        return pj_invalid_arg();
    pj_ioqueue_pending operation = describe(PJ_IOQUEUE_OP_RECV_FROM, buffer, *length, flags);
    operation.source = source;
    operation.source_length = source_length;
    return start(key, op_key, operation, length);
}

pj_status_t pj_ioqueue_send(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* length,
                            uint32_t flags)
{
    if (!key || !op_key || !data || !length)
        return pj_invalid_arg();
    return start(key, op_key, describe(PJ_IOQUEUE_OP_SEND, data, *length, flags), length);
}

pj_status_t pj_ioqueue_sendto(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* length,
                              uint32_t flags, const pj_sockaddr* destination, int destination_length)
{
    if (!key || !op_key || !data || !length || !destination)
        return pj_invalid_arg();
    if (destination_length > static_cast<int>(sizeof(pj_sockaddr)))
        return pj_invalid_arg(PJ_EBUG);
    pj_ioqueue_pending operation = describe(PJ_IOQUEUE_OP_SEND_TO, data, *length, flags);
    operation.destination = *destination;
    operation.destination_length = destination_length;
    return start(key, op_key, operation, length);
}

pj_status_t pj_ioqueue_connect(pj_ioqueue_key_t* key, const pj_sockaddr* address, int address_length)
{
    if (!key || !address || address_length <= 0)
        return pj_invalid_arg();
    const socket_hold hold = hold_socket(key);
    if (!hold)
        return PJ_ECANCELLED;
    if (key->connecting)
        return PJ_EPENDING;

    const pj_status_t status = pj_sock_connect(key->sock, address, address_length);
    if (status != PJ_STATUS_WOULD_BLOCK)
        return status;
    const pj_lock_guard lock(key->queue->lock);
    key->connecting = true;
    watch(key);
    return PJ_EPENDING;
}
