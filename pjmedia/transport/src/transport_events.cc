/// Events for the call engine wait here until the worker delivers them.

#include <cstring>

#include <pj/log.h>

#include "transport_p2p_state.h"
#include "transport_worker_state.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

/// Places that events leave free of which the next one comes soon: what comes only once must not be lost.
constexpr size_t RESERVED_EVENTS = 16;

bool comes_again(transport_p2p_event event)
{
    return event == kAudioRtcpReceived || event == kVideoRtcpReceived || event == kPeriodicTick ||
           event == kTransportFeedbackTick;
}

}  // namespace

void transport_post_event_bytes(transport_p2p* transport, transport_p2p_event event, const void* data, size_t length)
{
    ko_transport_worker* worker = transport->worker;
    {
        const std::lock_guard lock(worker->events_mutex);
        if (worker->event_count >= KO_TRANSPORT_EVENTS - (comes_again(event) ? RESERVED_EVENTS : 0)) {
            PJ_LOG(1, SENDER, "cbq full, cannot post callback event: %d", event);
            return;
        }
        transport_waiting_event& entry =
            worker->events[(worker->first_event + worker->event_count++) % KO_TRANSPORT_EVENTS];
        entry.event = event;
        entry.length = length;
        if (length > 0)
            std::memcpy(entry.data, data, length);
    }
    transport_wake_worker(transport);
}

void ko_transport_drop_events(transport_p2p* transport)
{
    const std::lock_guard lock(transport->worker->events_mutex);
    transport->worker->event_count = 0;
}

bool transport_take_event(ko_transport_worker* worker, transport_waiting_event* out)
{
    const std::lock_guard lock(worker->events_mutex);
    if (worker->event_count == 0)
        return false;
    if (!worker->is_running) {
        PJ_LOG(4, SENDER, "worker thread exiting, do not process the cb queue.");
        return false;
    }
    *out = worker->events[worker->first_event];
    worker->first_event = (worker->first_event + 1) % KO_TRANSPORT_EVENTS;
    worker->event_count--;
    return true;
}

pj_timer_heap_t* transport_get_timers(transport_p2p* transport)
{
    return transport->worker->timers;
}

void transport_wake_worker(transport_p2p* transport)
{
    pj_sem_post(transport->worker->wake);
}

void transport_ask_for_probing(transport_p2p* transport)
{
    transport->worker->is_probing_due = true;
    transport_wake_worker(transport);
}
