/// The transport's worker thread "p2p_thread": timers, the care for the relays, and events for the call engine.

#include "transport_worker.h"

#include <algorithm>
#include <new>
#include <utility>

#include <pj/lock.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>
#include <pjmedia/transport_options.h>

#include "paths/alt_network.h"
#include "paths/direct_paths.h"
#include "paths/network_state.h"
#include "probing/probing.h"
#include "relays/relays.h"
#include "transport_p2p_state.h"
#include "transport_worker_state.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr size_t TIMERS = 100;
constexpr int32_t PERIODIC_TIMER = 1;
constexpr uint32_t FIRST_RUN_MS = 100;
constexpr uint32_t MIN_FEEDBACK_INTERVAL_MS = 50;
constexpr uint32_t TICK_INTERVAL_MS = 1000;

/// False when one of them has ended the call, and the transport with it.
bool ko_transport_process_cbq(transport_p2p* transport)
{
    transport_waiting_event event;
    while (transport_take_event(transport->worker, &event)) {
        const bool was_heeded = !transport->setting.callback ||
                                transport->setting.callback(event.event, event.length > 0 ? event.data : nullptr,
                                                            transport->setting.callback_user_data);
        if (transport->worker->is_orphaned)
            return false;
        if (!was_heeded && transport_put_event_back(transport->worker, event))
            return true;
    }
    return true;
}

// ---- what is done regularly ----

void look_after_paths(transport_p2p* transport)
{
    const ko_mutex_guard list_lock(transport->list_mutex);
    transport_watch_rx_traffic(transport);
    if (ko_p2p_may_try(transport))
        ko_p2p_send_checks(transport);

    const ko_mutex_guard relay_lock(transport->relay_api_mutex);
    if (transport->relays.count == 0)
        return;
    if (transport->options->tp.enable_network_health_monitor)
        transport_check_network_health(transport);
    if (transport->families.are_both_asked)
        ko_transport_alt_af_controller_step(transport);
    transport_relay_bind_step(transport);
    transport_ping_other_family(transport);
    transport_relay_ping_step(transport);
    transport_check_binds_failed(transport);
    transport_relay_failover_step(transport);
}

void post_ticks(transport_p2p* transport, bool has_own_feedback_time)
{
    ko_transport_worker* worker = transport->worker;
    const moment& since = has_own_feedback_time ? worker->last_feedback_tick : worker->last_tick;
    if (!worker->last_feedback_tick.is_set() || !since.is_within_ms(MIN_FEEDBACK_INTERVAL_MS)) {
        worker->last_feedback_tick.mark();
        ko_transport_post_event<kTransportFeedbackTick>(transport);
    }
    if (!worker->last_tick.is_within_ms(TICK_INTERVAL_MS)) {
        worker->last_tick.mark();
        ko_transport_post_event<kPeriodicTick>(transport);
    }
}

void report_to_relays(transport_p2p* transport, const ko_sfu_params& sfu)
{
    if (!sfu.enable_trov_sfu || !transport->trov_mcs)
        return;
    transport_send_bwe_configuration(transport);
    if (sfu.enable_standalone_trov_pr) {
        const ko_mutex_guard lock(transport->relay_api_mutex);
        send_standalone_trov_pr_to_non_elected_relay(transport);
    }
}

pj_status_t schedule(ko_transport_worker* worker, uint32_t delay_ms)
{
    const pj_time_val delay = {0, static_cast<int32_t>(delay_ms)};
    const pj_status_t status = pj_timer_heap_schedule(worker->timers, &worker->periodic_timer, &delay);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "pj_timer_heap_schedule error: %d", status);
    return status;
}

void ko_transport_on_timer(pj_timer_heap_t*, pj_timer_entry* entry)
{
    auto* transport = static_cast<transport_p2p*>(entry->user_data);
    look_after_paths(transport);

    ko_sfu_params sfu;
    bool has_timer_fix = false;
    {
        const ko_mutex_guard lock(transport->list_mutex);
        sfu = transport->options->sfu;
        has_timer_fix = transport->options->tp.enable_worker_thread_timer_fix;
    }
    post_ticks(transport, has_timer_fix);
    report_to_relays(transport, sfu);
    transport_check_address(transport);
    transport_check_usable_sockets(transport);
    schedule(transport->worker, has_timer_fix ? 50 : 100);
}

/// Probing begins and ends under locks of its own. So the receive path only notes what has come.
void start_or_stop_probing(transport_p2p* transport)
{
    ko_transport_worker* worker = transport->worker;
    if (worker->is_probing_due.exchange(false))
        ko_one_side_bwe_on_first_allocate(transport->one_side_bwe, transport);
    if (!transport->received.first_rtp.is_set())
        worker->has_stopped_probing = false;
    else if (!std::exchange(worker->has_stopped_probing, true))
        transport_stop_probing(transport);
}

// ---- the thread ----

/// Decided together with starts and stops: nobody counts on a thread that has left.
bool may_leave(ko_transport_worker* worker)
{
    const std::lock_guard lock(worker->mutex);
    if (worker->is_running)
        return false;
    worker->has_left = true;
    return true;
}

/// The call has ended inside an event: nobody else knows this thread any more.
void free_orphaned_transport(transport_p2p* transport)
{
    // The thread's record goes with the pool, so it gets another one for its last moments.
    thread_local pj_thread_desc last_record;
    pj_thread_t* thread = nullptr;
    pj_thread_destroy(transport->worker->thread);
    pj_thread_register("p2p_thread", &last_record, &thread);
    transport_release(transport);
}

int32_t p2p_worker_thread(void* argument)
{
    auto* transport = static_cast<transport_p2p*>(argument);
    ko_transport_worker* worker = transport->worker;
    PJ_LOG(4, SENDER, "p2p_worker_thread enter");
    uint32_t timeout_ms = FIRST_RUN_MS;
    while (!may_leave(worker)) {
        pj_sem_timed_wait(worker->wake, timeout_ms);
        pj_time_val next;
        pj_timer_heap_poll(worker->timers, &next);
        if (!ko_transport_process_cbq(transport)) {
            free_orphaned_transport(transport);
            return 0;
        }
        timeout_ms = next.sec > 0 ? FIRST_RUN_MS : static_cast<uint32_t>(next.msec);
        start_or_stop_probing(transport);
        pj_initial_bwe_check_delayed_probing(transport->initial_bwe, transport, &timeout_ms);
    }
    PJ_LOG(4, SENDER, "p2p_worker_thread exit");
    return 0;
}

pj_status_t start_thread(transport_p2p* transport)
{
    ko_transport_worker* worker = transport->worker;
    if (const pj_status_t status = schedule(worker, FIRST_RUN_MS))
        return status;
    ko_transport_alt_network_start_timer(transport);
    PJ_LOG(4, SENDER, "Starting transport worker thread");
    worker->is_running = true;
    worker->has_left = false;
    const pj_status_t status =
        pj_thread_create(transport->pool, "p2p_thread", p2p_worker_thread, transport, 0, 0, &worker->thread);
    if (status != PJ_SUCCESS) {
        worker->is_running = false;
        pj_timer_heap_cancel(worker->timers, &worker->periodic_timer);
        PJ_LOG(1, SENDER, "pj_thread_create error");
        return status;
    }
    PJ_LOG(4, SENDER, "Starting transport worker thread: done");
    return PJ_SUCCESS;
}

/// The thread has left its loop.
void forget_thread(transport_p2p* transport)
{
    ko_transport_worker* worker = transport->worker;
    pj_thread_join(worker->thread);
    worker->thread = nullptr;
    pj_timer_heap_cancel(worker->timers, &worker->periodic_timer);
    ko_transport_alt_network_stop_timers(transport);
}

}  // namespace

pj_status_t start_worker_thread(transport_p2p* transport)
{
    ko_transport_worker* worker = transport->worker;
    std::unique_lock lock(worker->mutex);
    if (worker->is_joining) {
        // The thread may be waiting for a mutex that the caller holds: whoever waits for its end starts the next one.
        worker->is_start_wanted = true;
        return PJ_SUCCESS;
    }
    if (worker->is_running)
        return PJ_SUCCESS;
    if (worker->thread && !worker->has_left) {
        worker->is_running = true;  // it was stopped from inside, and goes on
        return PJ_SUCCESS;
    }
    if (worker->thread)
        forget_thread(transport);
    return start_thread(transport);
}

void stop_worker_thread_and_timer(transport_p2p* transport)
{
    PJ_LOG(4, SENDER, "stop_worker_thread_and_timer enter");
    ko_transport_worker* worker = transport->worker;
    std::unique_lock lock(worker->mutex);
    worker->joined.wait(lock, [&] { return !worker->is_joining || worker->thread == pj_thread_this(); });
    worker->is_running = false;
    if (worker->thread && worker->thread != pj_thread_this()) {
        worker->is_joining = true;
        lock.unlock();
        transport_wake_worker(transport);
        pj_thread_join(worker->thread);
        lock.lock();
        forget_thread(transport);
        worker->is_joining = false;
        worker->joined.notify_all();
        if (std::exchange(worker->is_start_wanted, false))
            start_thread(transport);
    }
    PJ_LOG(4, SENDER, "stop_worker_thread_and_timer exit");
}

bool transport_is_on_worker(const transport_p2p* transport)
{
    const std::lock_guard lock(transport->worker->mutex);
    return transport->worker->thread && transport->worker->thread == pj_thread_this();
}

void transport_leave_to_worker(transport_p2p* transport)
{
    transport->worker->is_running = false;
    transport->worker->is_orphaned = true;
}

// ---- life ----

pj_status_t ko_transport_worker_create(transport_p2p* transport, ko_transport_worker** out)
{
    auto* worker = new (std::nothrow) ko_transport_worker;
    *out = worker;
    if (!worker)
        return PJ_ENOMEM;
    pj_timer_entry_init(&worker->periodic_timer, PERIODIC_TIMER, transport, ko_transport_on_timer);
    pj_pool_t* pool = transport->pool;
    if (const pj_status_t status = pj_sem_create(pool, "tp_p2p-wake", 0, 1, &worker->wake))
        return status;
    if (const pj_status_t status = pj_timer_heap_create(pool, TIMERS, &worker->timers))
        return status;
    pj_lock_t* lock = nullptr;
    if (const pj_status_t status = pj_lock_create_simple_mutex(pool, "timer_heap_lock", &lock))
        return status;
    pj_timer_heap_set_lock(worker->timers, lock, true);
    return PJ_SUCCESS;
}

void ko_transport_worker_destroy(ko_transport_worker* worker)
{
    if (worker->timers)
        pj_timer_heap_destroy(worker->timers);
    if (worker->wake)
        pj_sem_destroy(worker->wake);
    delete worker;
}
