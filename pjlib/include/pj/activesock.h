#pragma once

/// Active sockets: a socket of the I/O queue that reads by itself and hands its data to callbacks.
///
/// The callbacks run on the threads that poll the queue. One that returns false has destroyed its active socket, or
/// wants no more from this operation: the active socket touches nothing after it.

#include <pj/ioqueue.h>

struct pj_activesock_t;

struct pj_activesock_cfg {
    uint32_t async_cnt = 1;  ///< receives that wait at the same time
    /// 0 or 1: whether callbacks may run at the same time; -1: as the queue has it. Counts only without `whole_data`.
    int32_t concurrency = -1;
    /// Stream sends complete only when everything is sent. Callbacks run one at a time, also those of datagram sockets.
    bool whole_data = true;
    uint32_t max_loop = 50;  ///< packets that one completion may handle before other sockets have their turn; 1 to 50
};

struct pj_activesock_cb {
    /// Stream data: all that the buffer holds. What the owner cannot use yet it leaves at the start of the buffer and
    /// tells its size in `remainder`. After PJ_EEOF or an error nothing more arrives. PJ_ETOOBIG: the remainder fills
    /// the buffer.
    bool (*on_data_read)(pj_activesock_t* asock, void* data, size_t size, pj_status_t status,
                         size_t* remainder) = nullptr;
    /// One datagram; empty ones are dropped. On an error there is neither data nor source, and reading goes on.
    bool (*on_data_recvfrom)(pj_activesock_t* asock, void* data, size_t size, const pj_sockaddr* source,
                             int source_length, pj_status_t status) = nullptr;
    /// The end of a send that was pending: its size, or minus a status. The operation key is free again.
    bool (*on_data_sent)(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, int64_t sent) = nullptr;
    /// 0, or -1 when the connection could not be made.
    bool (*on_connect_complete)(pj_activesock_t* asock, pj_status_t status) = nullptr;
};

void pj_activesock_cfg_default(pj_activesock_cfg* cfg);

/// Takes the socket over; when this fails the socket stays the caller's. `type` is a pj_socket_type; no `cfg` means the
/// defaults.
pj_status_t pj_activesock_create(pj_pool_t* pool, pj_sock_t sock, int type, const pj_activesock_cfg* cfg,
                                 pj_ioqueue_t* queue, const pj_activesock_cb* cb, void* user_data,
                                 pj_activesock_t** out);
/// Closes the socket, from anywhere and under any lock. Pending sends are forgotten: no on_data_sent() comes for them,
/// and their operation keys and data are the caller's again. Callbacks of other threads may still run; the pool is
/// released after every polling thread has returned from its poll (see ioqueue.h).
pj_status_t pj_activesock_close(pj_activesock_t* asock);
void* pj_activesock_get_user_data(const pj_activesock_t* asock);
pj_status_t pj_activesock_get_send_stat(const pj_activesock_t* asock, pj_ioqueue_send_stat* stat);

// Start reading, once; a stream is connected by then. The second forms take the caller's buffers, one for each receive
// that waits.

pj_status_t pj_activesock_start_read(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size, uint32_t flags);
pj_status_t pj_activesock_start_read2(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size,
                                      void* const buffers[], uint32_t flags);
pj_status_t pj_activesock_start_recvfrom(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size, uint32_t flags);
pj_status_t pj_activesock_start_recvfrom2(pj_activesock_t* asock, pj_pool_t* pool, size_t buffer_size,
                                          void* const buffers[], uint32_t flags);

// Each returns PJ_SUCCESS when done at once, PJ_EPENDING when a callback will follow, or an error: PJ_EINVALIDOP after
// pj_activesock_close(). A pending send has its operation key and its data to itself until on_data_sent().

pj_status_t pj_activesock_send(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* size,
                               uint32_t flags);
pj_status_t pj_activesock_sendto(pj_activesock_t* asock, pj_ioqueue_op_key_t* op_key, const void* data, int64_t* size,
                                 uint32_t flags, const pj_sockaddr* address, int address_length);
pj_status_t pj_activesock_start_connect(pj_activesock_t* asock, const pj_sockaddr* address, int address_length);
