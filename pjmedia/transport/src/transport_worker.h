#pragma once

/// The thread of the transport: it runs timers, looks after the relays and delivers events to the call engine.

#include <pj/timer.h>
#include <pjmedia/transport_p2p.h>

struct ko_transport_worker;

pj_status_t ko_transport_worker_create(transport_p2p* transport, ko_transport_worker** out);
void ko_transport_worker_destroy(ko_transport_worker* worker);

/// Does nothing while it runs. Never under `list_mutex` or a later one.
pj_status_t start_worker_thread(transport_p2p* transport);
/// Waits for the thread's end, unless it is the caller. Nobody who calls it holds a mutex that the call engine's event
/// callback or the transport's timers want.
void stop_worker_thread_and_timer(transport_p2p* transport);

/// Forgets the events that wait, but for what is true on another network, too.
void ko_transport_drop_events(transport_p2p* transport);

/// Polled by the worker; callbacks run on it and hold nothing.
pj_timer_heap_t* transport_get_timers(transport_p2p* transport);
/// The worker looks again at what is due, at once.
void transport_wake_worker(transport_p2p* transport);
/// A relay has answered for the first time: the worker begins to probe it, where the call has that.
void transport_ask_for_probing(transport_p2p* transport);

// ---- for the end of the transport ----

/// The caller is inside an event that this transport delivers.
bool transport_is_on_worker(const transport_p2p* transport);
/// The worker frees the transport when the event is over, by transport_release(). On the worker only.
void transport_leave_to_worker(transport_p2p* transport);
/// Frees what is left of it.
void transport_release(transport_p2p* transport);
