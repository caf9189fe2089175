#pragma once

/// The I/O queue: non-blocking sockets whose receives, sends and connects are completed by the threads that poll.
///
/// An operation is tried at once. When the socket would block, the operation returns PJ_EPENDING and waits on the
/// socket's key; a callback tells its outcome from inside pj_ioqueue_poll(). Any number of threads may poll, and all
/// operations may be started from any thread.
///
/// What belongs to whom:
/// - From PJ_EPENDING until its callback, an operation has its operation key, its data and its address buffers to
///   itself. Another operation with the same operation key is refused with PJ_EBUSY.
/// - pj_ioqueue_unregister() closes the socket and forgets the pending operations: no callback comes for them, and
///   their operation keys are free again. Once it has returned, the queue touches nothing of the caller's.
/// - It waits for no callback, so it may be called anywhere and under any lock. On another thread a callback may be
///   running, or be about to run for an operation that has just completed. What callbacks use is freed after every
///   polling thread has returned from its poll; or at once, inside a callback of a key whose callbacks run one at a
///   time.
/// - The key is the queue's. After unregistration nobody uses it; it rests before it serves another socket.
///
/// Starting an operation waits for no callback either.

#include <pj/list.h>
#include <pj/sock.h>

struct pj_ioqueue_t;
struct pj_ioqueue_key_t;

/// Sockets that one queue can hold.
constexpr size_t PJ_IOQUEUE_MAX_HANDLES = 64;
/// Events that one poll processes at most; the others stay ready for the next.
constexpr int PJ_IOQUEUE_MAX_EVENTS = 16;
/// How long the key of a closed socket rests.
constexpr int PJ_IOQUEUE_KEY_REST_MSEC = 500;

/// Flags of the queue's own, beside those of the socket.
enum pj_ioqueue_flag : uint32_t {
    PJ_IOQUEUE_SEND_ALL = 1u << 30,      ///< stream sends: complete only when everything is sent
    PJ_IOQUEUE_ALWAYS_ASYNC = 1u << 31,  ///< receives: do not try now, wait for the next poll
};

enum pj_ioqueue_operation : int32_t {
    PJ_IOQUEUE_OP_NONE = 0,
    PJ_IOQUEUE_OP_RECV = 2,
    PJ_IOQUEUE_OP_RECV_FROM = 4,
    PJ_IOQUEUE_OP_SEND = 16,
    PJ_IOQUEUE_OP_SEND_TO = 32,
};

/// An operation while it is pending. Only the queue looks in here.
struct pj_ioqueue_pending {
    pj_ioqueue_operation operation = PJ_IOQUEUE_OP_NONE;
    uint32_t flags = 0;
    unsigned char* buffer = nullptr;
    int64_t size = 0;
    int64_t done = 0;  ///< bytes moved so far
    pj_sockaddr destination;
    int destination_length = 0;
    pj_sockaddr* source = nullptr;  ///< the caller's, as its length
    int* source_length = nullptr;
    pj_timestamp queued_at;  ///< 0: not measured
};

/// Names one operation. It belongs to the caller and outlives the operation; zeroed memory is a fresh one.
struct pj_ioqueue_op_key_t : pj_list {
    pj_ioqueue_pending pending;
    void* user_data = nullptr;  ///< the caller's
};

/// Completions, each with the bytes moved or minus a status. All are optional.
struct pj_ioqueue_callback {
    void (*on_read_complete)(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, int64_t bytes) = nullptr;
    void (*on_write_complete)(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, int64_t bytes) = nullptr;
    /// 0, or -1 when the connection could not be made.
    void (*on_connect_complete)(pj_ioqueue_key_t* key, pj_status_t status) = nullptr;
};

/// How the sends of a socket fare that could not go out at once. All but the failures tell of pj_ioqueue_sendto().
struct pj_ioqueue_send_stat {
    uint32_t completed = 0;
    uint32_t queued = 0;
    uint32_t busy_periods = 0;  ///< times the first send had to wait
    uint32_t drained = 0;       ///< times the last of them was gone
    uint32_t failures = 0;
    pj_status_t last_failure = PJ_SUCCESS;
    uint32_t oldest_age_msec = 0;  ///< age of the oldest pending send; 0 when none is pending
    uint32_t wait_total_msec = 0;  ///< from queueing to completion, over all completed sends
    uint32_t busy_total_msec = 0;  ///< length of all busy periods
};

/// A queue for at most `max_sockets`, 1 to PJ_IOQUEUE_MAX_HANDLES.
pj_status_t pj_ioqueue_create(pj_pool_t* pool, size_t max_sockets, pj_ioqueue_t** out);
/// Nobody polls any more, and every socket is unregistered.
pj_status_t pj_ioqueue_destroy(pj_ioqueue_t* queue);
/// Replaces the queue's lock before the queue is used. An owned lock is destroyed with the queue.
pj_status_t pj_ioqueue_set_lock(pj_ioqueue_t* queue, pj_lock_t* lock, bool owned);

/// Takes the socket over and makes it non-blocking; when this fails the socket stays the caller's. PJ_ETOOMANY when no
/// key is free.
pj_status_t pj_ioqueue_register_sock(pj_ioqueue_t* queue, pj_sock_t sock, void* user_data,
                                     const pj_ioqueue_callback* callback, pj_ioqueue_key_t** out);
/// Closes the socket. See above for what may still run.
pj_status_t pj_ioqueue_unregister(pj_ioqueue_key_t* key);

void* pj_ioqueue_get_user_data(const pj_ioqueue_key_t* key);
/// Whether callbacks of the key may run at the same time, without its lock. They may at first.
pj_status_t pj_ioqueue_set_concurrency(pj_ioqueue_key_t* key, bool allow);
/// The lock that callbacks hold without concurrency. It is recursive. Nobody keeps it for long: while a socket is
/// ready and its key is locked, polls return at once instead of sleeping.
pj_status_t pj_ioqueue_lock_key(pj_ioqueue_key_t* key);
pj_status_t pj_ioqueue_trylock_key(pj_ioqueue_key_t* key);
pj_status_t pj_ioqueue_unlock_key(pj_ioqueue_key_t* key);

/// Makes an operation key fresh that has nothing pending.
void pj_ioqueue_op_key_init(pj_ioqueue_op_key_t* op_key);

// Each returns PJ_SUCCESS when done at once, with the lengths updated; PJ_EPENDING when a callback will follow;
// PJ_ECANCELLED for a key that is being closed; or an error.

pj_status_t pj_ioqueue_recv(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, void* buffer, int64_t* length,
                            uint32_t flags);
pj_status_t pj_ioqueue_recvfrom(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, void* buffer, int64_t* length,
                                uint32_t flags, pj_sockaddr* source, int* source_length);
/// Sends keep their order. On a stream, a send that is done at once may have taken only a part of the data, unless
/// PJ_IOQUEUE_SEND_ALL is given; a pending one always completes as a whole.
pj_status_t pj_ioqueue_send(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* length,
                            uint32_t flags);
pj_status_t pj_ioqueue_sendto(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* length,
                              uint32_t flags, const pj_sockaddr* destination, int destination_length);
pj_status_t pj_ioqueue_connect(pj_ioqueue_key_t* key, const pj_sockaddr* address, int address_length);

/// Waits for ready sockets and runs their callbacks. Returns the number of events processed, or minus a status. 0
/// mostly comes after the timeout, but may come earlier. Without a timeout it waits as long as anything is pending.
int pj_ioqueue_poll(pj_ioqueue_t* queue, const pj_time_val* timeout);

/// Polls don't sleep for a scope: for who waits until other threads have come back from theirs. No queue: nothing.
class pj_ioqueue_hurry {
public:
    explicit pj_ioqueue_hurry(pj_ioqueue_t* queue);
    ~pj_ioqueue_hurry();
    pj_ioqueue_hurry(const pj_ioqueue_hurry&) = delete;
    pj_ioqueue_hurry& operator=(const pj_ioqueue_hurry&) = delete;

private:
    pj_ioqueue_t* queue_;
};

pj_status_t pj_ioqueue_get_send_stat(pj_ioqueue_key_t* key, pj_ioqueue_send_stat* stat);
