/// The thread that ticks for media, and the times that ports tell each other.

#include <pjmedia/clock.h>

#include <atomic>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>
#include <pj/time.h>

// Calls back at a set interval from a thread of its own, and extrapolates media timestamps for
// clock sources. pjmedia_clock_start sets `running` and creates the thread; run_clock then waits
// for each tick, makes the callback and advances the timestamp. pjmedia_clock_stop clears
// `running` and, unless it is called on that thread, ends it through `quitting` and `quits`. The
// atomic fields are those that other threads may change while it runs. A clock source needs no
// thread: it holds a timestamp and the counter's value at its last update.
struct pjmedia_clock {
    pj_pool_t* pool = nullptr;  ///< holds the thread's record, and is emptied with each thread
    uint32_t options = 0;
    pjmedia_clock_cb callback = nullptr;
    void* user_data = nullptr;

    uint64_t frequency = 0;              ///< counter ticks per second
    std::atomic<uint64_t> interval{0};   ///< counter ticks
    std::atomic<uint32_t> increment{0};  ///< media time that passes in it
    pj_timestamp timestamp;              ///< the thread's, while there is one

    // May be set while `running` is false: a clock stopped in its own callback keeps its thread.
    pj_thread_t* thread = nullptr;
    std::atomic<bool> running{false};  ///< callbacks are made
    std::atomic<bool> quitting{false};
    pj_event_t* quits = nullptr;  ///< ends the wait for the next tick: ports are stopped under the engine's mutexes
};

namespace {

constexpr uint64_t USEC_PER_SEC = 1'000'000;
constexpr uint64_t MSEC_PER_SEC = 1000;
/// What a clock makes up for when it is late. Of a longer delay it keeps nothing.
constexpr uint64_t MAX_LAG_MS = 500;

bool is_valid(const pjmedia_clock_param& param)
{
    return param.usec_interval > 0 && param.clock_rate > 0;
}

void apply(pjmedia_clock* clock, const pjmedia_clock_param& param)
{
    // Multiplied before dividing, to lose no more than the last fraction. With 20,000
    // microseconds, a counter of 1,000,000,000 per second and 48,000 Hz, the interval is
    // 20,000,000 ticks and the increment 960.
    clock->interval = param.usec_interval * clock->frequency / USEC_PER_SEC;
    clock->increment = static_cast<uint32_t>(uint64_t{param.clock_rate} * param.usec_interval / USEC_PER_SEC);
}

uint64_t tick_after(const pjmedia_clock* clock, uint64_t tick)
{
    const uint64_t time = pj_now().u64;
    // At 300 ms late the next tick still counts from the planned one, so the missed callbacks
    // follow without a wait until the clock has caught up. At 600 ms late it counts from now, and
    // the missed ones are dropped.
    const bool is_lost = tick + clock->frequency * MAX_LAG_MS / MSEC_PER_SEC < time;
    return (is_lost ? time : tick) + clock->interval;
}

/// Or until the thread has to end.
void sleep_until(const pjmedia_clock* clock, uint64_t tick)
{
    const uint64_t time = pj_now().u64;
    // Rounded down to whole milliseconds: with 10.7 ms left it waits 10. The early wake-ups don't
    // add up, because tick_after counts from the planned tick and not from the time of waking.
    if (time < tick)
        pj_event_timed_wait(clock->quits, static_cast<uint32_t>((tick - time) * MSEC_PER_SEC / clock->frequency));
}

int32_t run_clock(void* argument)
{
    auto* clock = static_cast<pjmedia_clock*>(argument);
    if (!(clock->options & PJMEDIA_CLOCK_NO_HIGHEST_PRIO))
        pj_thread_set_prio(pj_thread_this(), pj_thread_get_prio_max());

    for (uint64_t tick = pj_now().u64 + clock->interval; !clock->quitting; tick = tick_after(clock, tick)) {
        sleep_until(clock, tick);
        // Also catches the wake-up by end_thread, since stop and destroy clear `running`
        // beforehand. While it is false the thread keeps ticking, but the timestamp stands still.
        if (!clock->running)
            continue;
        clock->callback(&clock->timestamp, clock->user_data);
        // Advanced after the callback, which thus gets the media time at the start of its
        // interval.
        clock->timestamp.u64 += clock->increment;
    }
    return 0;
}

void end_thread(pjmedia_clock* clock)
{
    if (!clock->thread)
        return;
    // Set before the event, so that the woken thread finds it and leaves the loop.
    clock->quitting = true;
    pj_event_set(clock->quits);
    pj_thread_join(clock->thread);
    clock->thread = nullptr;
    clock->quitting = false;
    // The event is a manual one and stays set until here; the next thread would otherwise not wait
    // at all between its ticks.
    pj_event_reset(clock->quits);
    clock->running = false;  // the last callback may have started it again
    // Has to follow the join, because the record of the thread lies in this pool.
    pj_pool_reset(clock->pool);
}

}  // namespace

pj_status_t pjmedia_clock_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t channel_count,
                                 uint32_t samples_per_frame, uint32_t options, pjmedia_clock_cb callback,
                                 void* user_data, pjmedia_clock** out)
{
    if (clock_rate == 0 || channel_count == 0)
        return pj_invalid_arg();
    // The samples are those of all channels together: 1920 in 2 channels at 48,000 Hz last 20,000
    // microseconds. No samples give an interval of 0, which pjmedia_clock_create2 refuses.
    const uint64_t usec_interval = samples_per_frame * USEC_PER_SEC / channel_count / clock_rate;
    return pjmedia_clock_create2(pool, {static_cast<uint32_t>(usec_interval), clock_rate}, options, callback, user_data,
                                 out);
}

pj_status_t pjmedia_clock_create2(pj_pool_t* pool, const pjmedia_clock_param& param, uint32_t options,
                                  pjmedia_clock_cb callback, void* user_data, pjmedia_clock** out)
{
    if (!pool || !is_valid(param) || !callback || !out)
        return pj_invalid_arg();

    auto* clock = pj_pool_new<pjmedia_clock>(pool);
    if (!clock)
        return PJ_ENOMEM;
    clock->pool = pj_pool_create(pool->factory, "clock_p", 512, 512);
    if (!clock->pool)
        return PJ_ENOMEM;
    if (const pj_status_t status = pj_event_create(pool, "clock quits", true, false, &clock->quits)) {
        pj_pool_safe_release(&clock->pool);
        return status;
    }
    clock->options = options;
    clock->callback = callback;
    clock->user_data = user_data;

    pj_timestamp frequency;
    pj_get_timestamp_freq(&frequency);
    clock->frequency = frequency.u64;
    apply(clock, param);
    *out = clock;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_clock_start(pjmedia_clock* clock, const char* thread_name)
{
    if (!clock)
        return pj_invalid_arg();
    // Tests and sets in one step, so that of two simultaneous calls just one goes on to create a
    // thread.
    if (clock->running.exchange(true))
        return PJ_SUCCESS;
    // One that was stopped in its own callback still has its thread.
    if (clock->thread || clock->options & PJMEDIA_CLOCK_NO_ASYNC)
        return PJ_SUCCESS;

    const pj_status_t status = pj_thread_create(clock->pool, thread_name, run_clock, clock, 0, 0, &clock->thread);
    if (status != PJ_SUCCESS)
        clock->running = false;
    return status;
}

pj_status_t pjmedia_clock_stop(pjmedia_clock* clock)
{
    if (!clock)
        return pj_invalid_arg();
    clock->running = false;
    // A thread can't join itself. After a stop in the callback it idles until the clock is started
    // again, or until a stop or destroy from another thread ends it.
    if (clock->thread != pj_thread_this())
        end_thread(clock);
    return PJ_SUCCESS;
}

// Joins the thread, so it must be called from a different one, not from the callback.
pj_status_t pjmedia_clock_destroy(pjmedia_clock* clock)
{
    if (!clock)
        return pj_invalid_arg();
    clock->running = false;
    end_thread(clock);
    pj_event_destroy(clock->quits);
    pj_pool_safe_release(&clock->pool);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_clock_get_param(const pjmedia_clock* clock, pjmedia_clock_param* out)
{
    if (!clock || !out)
        return pj_invalid_arg();
    // Reverses the calculation in apply. Both round down, so the result can be slightly below what
    // was set.
    out->usec_interval = static_cast<uint32_t>(clock->interval * USEC_PER_SEC / clock->frequency);
    out->clock_rate = static_cast<uint32_t>(clock->increment * USEC_PER_SEC / out->usec_interval);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_clock_modify(pjmedia_clock* clock, const pjmedia_clock_param& param)
{
    if (!clock || !is_valid(param))
        return pj_invalid_arg();
    // A running thread takes up the new values as it goes; the tick it is already waiting for
    // stays as planned.
    apply(clock, param);
    return PJ_SUCCESS;
}

// ---- clock sources ----

pj_status_t pjmedia_clock_src_init(pjmedia_clock_src* source, pjmedia_format_type media_type, uint32_t clock_rate,
                                   uint32_t ptime_usec)
{
    if (!source)
        return pj_invalid_arg();
    source->media_type = media_type;
    source->clock_rate = clock_rate;
    source->ptime_usec = ptime_usec;
    source->timestamp = 0;
    source->last_update = pj_now().u64;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_clock_src_update(pjmedia_clock_src* source, const pj_timestamp* timestamp)
{
    if (!source)
        return pj_invalid_arg();
    // Without a timestamp the old value stays, and extrapolation from it starts anew at the
    // present moment.
    if (timestamp)
        source->timestamp = timestamp->u64;
    source->last_update = pj_now().u64;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_clock_src_get_current_timestamp(const pjmedia_clock_src* source, pj_timestamp* out)
{
    if (!source || !out)
        return pj_invalid_arg();
    const pj_timestamp updated = {source->last_update};
    const pj_timestamp time = pj_now();
    // At 90,000 Hz and 40 ms since the last update, this adds 90,000 * 40 / 1000 = 3600.
    out->u64 = source->timestamp + source->clock_rate * pj_elapsed_msec64(&updated, &time) / MSEC_PER_SEC;
    return PJ_SUCCESS;
}

uint32_t pjmedia_clock_src_get_time_msec(const pjmedia_clock_src* source)
{
    if (!source || source->clock_rate == 0) {
        pj_invalid_arg();
        return 0;
    }
    pj_timestamp time;
    pjmedia_clock_src_get_current_timestamp(source, &time);
    // The whole product would not fit into the largest ones.
    constexpr uint64_t LARGE = uint64_t{1} << 54;
    // Below 2^54 the product with 1000 stays under 2^64: 180,000 at 90,000 Hz gives 2000 ms. Above
    // it the division comes first and drops the fraction of a second. The cast makes the result
    // wrap after 2^32 ms, about 49.7 days.
    return static_cast<uint32_t>(time.u64 < LARGE ? time.u64 * MSEC_PER_SEC / source->clock_rate
                                                  : time.u64 / source->clock_rate * MSEC_PER_SEC);
}
