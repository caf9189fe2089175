/// The workers that poll the sockets of a call.

#include <pjmedia/endpoint.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>

#include <pj/ioqueue.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>
#include <pj/time_limit.h>
#include <pjmedia/audiodev.h>
#include <pjmedia/codec.h>
#include <pjmedia/errors.h>

namespace {

// Worker threads poll an ioqueue in a loop, and each poll is framed by `begin_poll` and
// `end_poll`, which note under `mutex` whether the worker is inside and how many polls it has
// finished. Pausing, waiting for callbacks to end and releasing pools rest on these two notes.
// Creation builds the parts in order and starts the workers last; destruction stops the workers
// first and then takes the parts down in reverse.
constexpr char SENDER[] = "endpoint.c";
constexpr uint32_t POLL_TIMEOUT_MS = 500;

struct media_worker {
    pjmedia_endpt* endpoint = nullptr;
    pj_thread_t* thread = nullptr;  ///< none while it doesn't run

    // Under the endpoint's `mutex`.

    bool is_polling = false;  ///< it may be inside a socket callback
    // Tells one poll from the next. A waiter that misses the short gap between two polls still
    // sees that the earlier one is over.
    uint64_t polls = 0;       ///< that came to their end
};

/// The worker that the calling thread is.
thread_local const media_worker* this_worker = nullptr;

struct exit_callback : pj_list {
    void (*run)() = nullptr;
};

/// A pool that a worker may still be using. The record lives inside it.
struct retired_pool : pj_list {
    pj_pool_t* pool = nullptr;
    // Has the same order as the endpoint's `workers`.
    uint64_t polls[PJMEDIA_ENDPT_MAX_WORKERS] = {};  ///< of each worker when the pool was given up
};

}  // namespace

struct pjmedia_endpt {
    pj_pool_t* pool = nullptr;
    pj_pool_factory* factory = nullptr;
    pjmedia_codec_mgr codec_mgr;
    bool has_audio_devices = false;
    pj_ioqueue_t* ioqueue = nullptr;
    // A queue that the caller brought is left alone at the end.
    bool owns_ioqueue = false;
    std::atomic<uint32_t> poll_timeout_ms{POLL_TIMEOUT_MS};

    std::mutex life_mutex;             ///< held while workers are started or stopped; taken before the next one
    pj_pool_t* thread_pool = nullptr;  ///< holds the records of the threads, and is emptied when they have ended
    media_worker workers[PJMEDIA_ENDPT_MAX_WORKERS];
    uint32_t worker_count = 0;

    /// Never held for long: who waits for a worker waits for `changed`.
    std::mutex mutex;
    std::condition_variable changed;
    bool is_stopping PJ_GUARDED_BY(mutex) = false;
    uint32_t pause_count PJ_GUARDED_BY(mutex) = 0;
    pj_list exit_callbacks PJ_GUARDED_BY(mutex);
    pj_list retired_pools PJ_GUARDED_BY(mutex);
};

namespace {

std::span<media_worker> workers_of(pjmedia_endpt* endpoint)
{
    return {endpoint->workers, endpoint->worker_count};
}

// ---- pools that socket callbacks used ----

bool may_be_in_use(const pjmedia_endpt* endpoint, const retired_pool* retired) PJ_UNDER(endpoint->mutex)
{
    // Only a worker still in the very poll that ran when the pool was given up can hold on to it.
    // If `polls` was 7 then and is 8 now, that poll is over, even if the worker is polling again.
    for (uint32_t i = 0; i < endpoint->worker_count; i++)
        if (endpoint->workers[i].is_polling && endpoint->workers[i].polls == retired->polls[i])
            return true;
    return false;
}

// Pools are moved to a list of this call under the mutex and released after it, which keeps the
// lock short. The caller must not hold `mutex`, as it isn't recursive.
void release_unused_pools(pjmedia_endpt* endpoint)
{
    pj_list unused;
    pj_list_init(&unused);
    {
        const std::lock_guard lock(endpoint->mutex);
        for (retired_pool* retired : pj_list_items<retired_pool>(&endpoint->retired_pools))
            if (!may_be_in_use(endpoint, retired)) {
                pj_list_erase(retired);
                pj_list_push_back(&unused, retired);
            }
    }
    // The record lies in the pool that is released, so nothing of it may be read afterwards.
    for (const retired_pool* retired : pj_list_items<retired_pool>(&unused))
        pj_pool_release(retired->pool);
}

// ---- a worker ----

bool workers_rest(const pjmedia_endpt* endpoint) PJ_UNDER(endpoint->mutex)
{
    // Stopping outweighs a pause; otherwise paused workers would never wake to be joined.
    return endpoint->pause_count > 0 && !endpoint->is_stopping;
}

void rest(pjmedia_endpt* endpoint)
{
    PJ_LOG(3, SENDER, "Media endpoint thread paused");
    {
        std::unique_lock lock(endpoint->mutex);
        endpoint->changed.wait(lock, [endpoint]() PJ_UNDER(endpoint->mutex) { return !workers_rest(endpoint); });
    }
    PJ_LOG(3, SENDER, "Media endpoint thread resumed");
}

/// False when the worker is to end.
bool begin_poll(media_worker* worker)
{
    pjmedia_endpt* endpoint = worker->endpoint;
    std::unique_lock lock(endpoint->mutex);
    // The mutex is free between the end of `rest` and the new lock, so another pause may have
    // begun. Hence the state is checked again.
    while (workers_rest(endpoint)) {
        lock.unlock();
        rest(endpoint);
        lock.lock();
    }
    // Set under the same lock as the check for a pause. Either the one who pauses sees this worker
    // polling, or the worker sees the pause; no poll slips in between.
    worker->is_polling = !endpoint->is_stopping;
    return worker->is_polling;
}

// The flag, the count and the notice belong under one lock, so that a waiter sees them together.
// Pools are looked at afterwards, because the end of this poll may be what they waited for.
void end_poll(media_worker* worker)
{
    {
        const std::lock_guard lock(worker->endpoint->mutex);
        worker->is_polling = false;
        worker->polls++;
        worker->endpoint->changed.notify_all();
    }
    release_unused_pools(worker->endpoint);
}

/// Runs every socket callback of the system.
int32_t worker_proc(void* argument)
{
    auto* worker = static_cast<media_worker*>(argument);
    // Lets functions that are called from a socket callback recognise their own worker and not
    // wait for it.
    this_worker = worker;
    while (begin_poll(worker)) {
        // Read anew in each round, so a changed timeout holds from the next poll on. 1500 becomes
        // 1 s and 500 ms.
        const auto msec = static_cast<int32_t>(worker->endpoint->poll_timeout_ms);
        const pj_time_val timeout = {msec / 1000, msec % 1000};
        pj_ioqueue_poll(worker->endpoint->ioqueue, &timeout);
        end_poll(worker);
    }
    PJ_LOG(4, SENDER, "worker_proc exit");
    return 0;
}

// Workers that already run are skipped, so a repeated start adds none. If a thread can't be
// created, those started before it go on running, and the caller has to stop them.
pj_status_t start_missing_workers(pjmedia_endpt* endpoint)
{
    const std::lock_guard life_lock(endpoint->life_mutex);
    {
        const std::lock_guard lock(endpoint->mutex);
        // Must come before the threads are created: a new worker that still found the flag set
        // would end at once.
        endpoint->is_stopping = false;
    }
    for (media_worker& worker : workers_of(endpoint)) {
        if (worker.thread)
            continue;
        worker.endpoint = endpoint;
        if (const pj_status_t status =
                pj_thread_create(endpoint->thread_pool, "media", worker_proc, &worker, 0, 0, &worker.thread))
            return status;
    }
    return PJ_SUCCESS;
}

// ---- creation ----

pj_status_t create_ioqueue(pjmedia_endpt* endpoint)
{
    if (endpoint->ioqueue)
        return PJ_SUCCESS;
    if (endpoint->worker_count == 0)
        PJ_LOG(4, SENDER, "Warning: no worker thread is created inmedia endpoint for internal ioqueue");
    endpoint->owns_ioqueue = true;
    return pj_ioqueue_create(endpoint->pool, PJ_IOQUEUE_MAX_HANDLES, &endpoint->ioqueue);
}

// Each step leaves a pointer or flag behind by which `pjmedia_endpt_destroy` undoes just what was
// reached. The threads come last because they poll the ioqueue at once.
pj_status_t fill_endpoint(pjmedia_endpt* endpoint)
{
    endpoint->thread_pool = pj_pool_create(endpoint->factory, "media", 512, 512);
    if (!endpoint->thread_pool)
        return PJ_ENOMEM;
    if (const pj_status_t status = pjmedia_aud_subsys_init(endpoint->factory))
        return status;
    endpoint->has_audio_devices = true;
    if (const pj_status_t status = pjmedia_codec_mgr_init(&endpoint->codec_mgr, endpoint->factory))
        return status;
    if (const pj_status_t status = create_ioqueue(endpoint))
        return status;
    return pjmedia_endpt_start_threads(endpoint);
}

}  // namespace

pj_status_t pjmedia_endpt_create(pj_pool_factory* factory, pj_ioqueue_t* ioqueue, uint32_t worker_count,
                                 pjmedia_endpt** out)
{
    if (const pj_status_t status = pj_register_strerror(PJMEDIA_ERRNO_START, PJ_ERRNO_SPACE_SIZE, pjmedia_strerror))
        return status;
    if (!factory || !out || worker_count > PJMEDIA_ENDPT_MAX_WORKERS)
        return pj_invalid_arg();

    pj_pool_t* pool = pj_pool_create(factory, "med-ept", 48 * 1024, 512);
    if (!pool)
        return PJ_ENOMEM;
    auto* endpoint = pj_pool_new<pjmedia_endpt>(pool);
    if (!endpoint) {
        pj_pool_release(pool);
        return PJ_ENOMEM;
    }
    endpoint->pool = pool;
    endpoint->factory = factory;
    endpoint->ioqueue = ioqueue;
    endpoint->worker_count = worker_count;
    // Both lists must be ready before `fill_endpoint`, since a failure there leads to
    // `pjmedia_endpt_destroy`, which walks them.
    pj_list_init(&endpoint->exit_callbacks);
    pj_list_init(&endpoint->retired_pools);

    if (const pj_status_t status = fill_endpoint(endpoint)) {
        pjmedia_endpt_destroy(endpoint);
        return status;
    }
    *out = endpoint;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_endpt_destroy(pjmedia_endpt* endpoint)
{
    if (!endpoint)
        return pj_invalid_arg();
    pjmedia_endpt_stop_threads(endpoint);
    // Runs after the workers have ended and before the codecs and audio devices go, so callbacks
    // still find those parts. They run in the order of registration.
    for (const exit_callback* callback : pj_list_items<exit_callback>(&endpoint->exit_callbacks))
        callback->run();

    if (endpoint->owns_ioqueue && endpoint->ioqueue)
        pj_ioqueue_destroy(endpoint->ioqueue);
    if (endpoint->codec_mgr.pool)
        pjmedia_codec_mgr_destroy(&endpoint->codec_mgr);
    if (endpoint->has_audio_devices)
        pjmedia_aud_subsys_shutdown();
    pj_pool_safe_release(&endpoint->thread_pool);
    // The endpoint lies in this pool. The pointer is therefore taken out before the object is
    // destroyed, and the memory goes last.
    pj_pool_t* pool = endpoint->pool;
    std::destroy_at(endpoint);
    pj_pool_release(pool);
    return PJ_SUCCESS;
}

// The pool comes from the factory and isn't tracked by the endpoint: the caller has to give it
// back, through `pjmedia_endpt_release_pool` if a worker may still be using it.
pj_pool_t* pjmedia_endpt_create_pool(pjmedia_endpt* endpoint, const char* name, size_t initial_size,
                                     size_t increment_size)
{
    if (!endpoint) {
        pj_invalid_arg();
        return nullptr;
    }
    return pj_pool_create(endpoint->factory, name, initial_size, increment_size);
}

pj_ioqueue_t* pjmedia_endpt_get_ioqueue(pjmedia_endpt* endpoint)
{
    return endpoint ? endpoint->ioqueue : nullptr;
}

pjmedia_codec_mgr* pjmedia_endpt_get_codec_mgr(pjmedia_endpt* endpoint)
{
    return endpoint ? &endpoint->codec_mgr : nullptr;
}

pj_status_t pjmedia_endpt_atexit(pjmedia_endpt* endpoint, void (*callback)())
{
    if (!endpoint || !callback)
        return pj_invalid_arg();
    const std::lock_guard lock(endpoint->mutex);
    // Once stopping has begun the list is closed, because `pjmedia_endpt_destroy` walks it without
    // the lock. A later start opens it again.
    if (endpoint->is_stopping)
        return PJ_EINVALIDOP;
    auto* entry = pj_pool_new<exit_callback>(endpoint->pool);
    if (!entry)
        return PJ_ENOMEM;
    entry->run = callback;
    pj_list_push_back(&endpoint->exit_callbacks, entry);
    return PJ_SUCCESS;
}

// ---- the workers ----

void pjmedia_endpt_set_poll_timeout(pjmedia_endpt* endpoint, uint32_t msec)
{
    // The upper bound keeps the worker's conversion to `int32_t` from turning negative.
    if (endpoint)
        endpoint->poll_timeout_ms = std::clamp<uint32_t>(msec, 1, INT32_MAX);  // 0 would keep a core busy
    else
        pj_invalid_arg();
}

pj_status_t pjmedia_endpt_start_threads(pjmedia_endpt* endpoint)
{
    if (!endpoint || this_worker)
        return pj_invalid_arg();
    // `start_missing_workers` has given `life_mutex` back when it returns; stopping after a
    // failure takes it again. That stop ends all workers, also those that ran before this call.
    const pj_status_t status = start_missing_workers(endpoint);
    if (status == PJ_SUCCESS)
        PJ_LOG(4, SENDER, "worker thread started");
    else
        pjmedia_endpt_stop_threads(endpoint);
    return status;
}

void pjmedia_endpt_stop_threads(pjmedia_endpt* endpoint)
{
    // A worker can't wait for its own end.
    if (!endpoint || this_worker) {
        pj_invalid_arg();
        return;
    }
    // Held until the joins are done, so that no start can slip in between.
    const std::lock_guard life_lock(endpoint->life_mutex);
    {
        const std::lock_guard lock(endpoint->mutex);
        endpoint->is_stopping = true;
        // Pauses don't outlive a stop: workers started later run at once, and a resume still due
        // finds 0 and does nothing.
        endpoint->pause_count = 0;
        endpoint->changed.notify_all();
    }
    const pj_ioqueue_hurry hurry(endpoint->ioqueue);
    for (media_worker& worker : workers_of(endpoint)) {
        // Joined without `mutex`, which the worker needs to finish its poll and learn that it
        // should end.
        if (worker.thread)
            pj_thread_join(worker.thread);
        worker.thread = nullptr;
    }
    // No worker polls any more, so every retired pool goes now.
    release_unused_pools(endpoint);
    if (endpoint->thread_pool)
        pj_pool_reset(endpoint->thread_pool);
}

void pjmedia_endpt_pause_threads(pjmedia_endpt* endpoint)
{
    PJ_LOG(4, SENDER, "%s called", __func__);
    if (!endpoint) {
        pj_invalid_arg();
        return;
    }
    const pj_ioqueue_hurry hurry(endpoint->ioqueue);
    std::unique_lock lock(endpoint->mutex);
    // Counted before the wait, so a worker that ends its poll rests instead of beginning another.
    // Pauses nest: two of them need two resumes.
    endpoint->pause_count++;
    // Blocks without a time limit. A worker that pauses from its own callback is left out, as it
    // would wait for itself forever.
    endpoint->changed.wait(lock, [endpoint] {
        return std::ranges::none_of(workers_of(endpoint), [](const media_worker& worker) {
            return worker.is_polling && &worker != this_worker;
        });
    });
}

void pjmedia_endpt_resume_threads(pjmedia_endpt* endpoint)
{
    PJ_LOG(4, SENDER, "%s called", __func__);
    if (!endpoint) {
        pj_invalid_arg();
        return;
    }
    const std::lock_guard lock(endpoint->mutex);
    // A resume without a pause is ignored; the check for 0 keeps the unsigned count from wrapping
    // round.
    if (endpoint->pause_count > 0 && --endpoint->pause_count == 0)
        endpoint->changed.notify_all();
}

// Waits until each other worker has left the poll it was in, without stopping or pausing any. A
// worker between polls counts as having left.
pj_status_t pjmedia_endpt_wait_graceful_exit(pjmedia_endpt* endpoint, uint32_t msec)
{
    if (!endpoint)
        return pj_invalid_arg();
    const pj_ioqueue_hurry hurry(endpoint->ioqueue);
    std::unique_lock lock(endpoint->mutex);
    for (const media_worker& worker : workers_of(endpoint)) {
        if (&worker == this_worker)
            continue;
        const uint64_t before = worker.polls;
        const auto has_left = [&worker, before] { return !worker.is_polling || worker.polls != before; };
        // The limit starts afresh for each worker, so with 3 workers and 100 ms the call may last
        // about 300 ms.
        const pj_time_limit limit{std::chrono::milliseconds(msec)};
        if (!pj_wait(endpoint->changed, lock, limit, has_left))
            return PJ_ETIMEDOUT;
    }
    return PJ_SUCCESS;
}

void pjmedia_endpt_release_pool(pjmedia_endpt* endpoint, pj_pool_t* pool)
{
    // The record is taken from the very pool that is given up, so it needs no other owner and
    // vanishes with it.
    auto* retired = endpoint && pool ? pj_pool_new<retired_pool>(pool) : nullptr;
    if (!retired) {
        pj_invalid_arg();
        return;
    }
    retired->pool = pool;
    {
        // Counts and list entry are made under one lock, so no poll can end between them
        // unnoticed.
        const std::lock_guard lock(endpoint->mutex);
        std::ranges::transform(workers_of(endpoint), retired->polls, &media_worker::polls);
        pj_list_push_back(&endpoint->retired_pools, retired);
    }
    // With no worker polling, the pool goes right here. Called from a socket callback, it stays at
    // least until that worker's `end_poll`.
    release_unused_pools(endpoint);
}
