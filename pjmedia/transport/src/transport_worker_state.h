#pragma once

/// The worker's record. The thread is in transport_worker.cc, its events in transport_events.cc.

#include <array>
#include <atomic>
#include <condition_variable>
#include <mutex>

#include <pj/sync.h>
#include <pj/timer.h>

#include "moment.h"
#include "transport_worker.h"

constexpr size_t KO_TRANSPORT_EVENTS = 127;  ///< that can wait

struct transport_waiting_event {
    transport_p2p_event event = {};
    size_t length = 0;
    alignas(8) uint8_t data[KO_TRANSPORT_EVENT_SIZE] = {};
};

struct ko_transport_worker {
    pj_sem_t* wake = nullptr;
    pj_timer_heap_t* timers = nullptr;
    pj_timer_entry periodic_timer;
    moment last_tick;
    moment last_feedback_tick;
    bool has_stopped_probing = false;
    std::atomic<bool> is_probing_due{false};

    std::mutex mutex;  ///< the thread's start and end; never taken with one of the transport's mutexes but the first
    std::condition_variable joined;
    pj_thread_t* thread = nullptr;
    std::atomic<bool> is_running{false};
    bool is_joining = false;
    bool is_start_wanted = false;  ///< by somebody who came while it was waited for
    bool has_left = false;         ///< the thread has left its loop
    bool is_orphaned =
        false;  ///< the transport was destroyed by an event: the thread frees it. Only the thread uses it.

    std::mutex events_mutex;
    std::array<transport_waiting_event, KO_TRANSPORT_EVENTS> events;
    size_t first_event = 0;
    size_t event_count = 0;
};

/// False when none waits, or the worker is to end.
bool transport_take_event(ko_transport_worker* worker, transport_waiting_event* out);
/// The call engine could not heed the event that was taken last. False when it is dropped.
bool transport_put_event_back(ko_transport_worker* worker, const transport_waiting_event& event);
