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

/// It comes only once, and is as true after the transport has begun anew. All others are told again then, or were about
/// the sockets that are gone.
bool outlives_restart(transport_p2p_event event)
{
    return event == kRxTrafficStopped || event == kRxTrafficStarted || event == kPeerInitialBandwidth ||
           event == kNetworkHealthChanged || event == kPeerPathChanged;
}

/// `index` 0 is the one that has waited longest.
transport_waiting_event& event_at(ko_transport_worker* worker, size_t index)
{
    return worker->events[(worker->first_event + index) % KO_TRANSPORT_EVENTS];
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
        transport_waiting_event& entry = event_at(worker, worker->event_count++);
        entry.event = event;
        entry.length = length;
        if (length > 0)
            std::memcpy(entry.data, data, length);
    }
    transport_wake_worker(transport);
}

void ko_transport_drop_events(transport_p2p* transport)
{
    ko_transport_worker* worker = transport->worker;
    const std::lock_guard lock(worker->events_mutex);
    size_t kept = 0;
    for (size_t i = 0; i < worker->event_count; i++)
        if (outlives_restart(event_at(worker, i).event))
            event_at(worker, kept++) = event_at(worker, i);
    worker->event_count = kept;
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
    *out = event_at(worker, 0);
    worker->first_event = (worker->first_event + 1) % KO_TRANSPORT_EVENTS;
    worker->event_count--;
    return true;
}

bool transport_put_event_back(ko_transport_worker* worker, const transport_waiting_event& event)
{
    if (!outlives_restart(event.event))
        return false;
    const std::lock_guard lock(worker->events_mutex);
    if (worker->event_count == KO_TRANSPORT_EVENTS) {
        PJ_LOG(1, SENDER, "cbq full, cannot keep callback event: %d", event.event);
        return false;
    }
    worker->first_event = (worker->first_event + KO_TRANSPORT_EVENTS - 1) % KO_TRANSPORT_EVENTS;
    worker->event_count++;
    event_at(worker, 0) = event;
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
