/// Events and semaphores: what threads wait for.

#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time_limit.h>

#include "pj/object_name.h"

namespace {

/// The threads that wait for one object.
///
/// Who releases a thread notifies while it holds the mutex: the released thread may destroy the object at once, and the
/// unlock is then the last that touches it.
struct waiting_room {
    std::mutex mutex;  ///< guards the whole object
    std::condition_variable changed;
    uint32_t waiting = 0;
    bool closed = false;

    /// Waits until `ready` holds.
    template <class Ready>
    pj_status_t wait(std::unique_lock<std::mutex>& lock, const std::optional<pj_time_limit>& limit, Ready ready)
    {
        const auto may_leave = [&] { return closed || ready(); };
        ++waiting;
        if (limit)
            pj_wait(changed, lock, *limit, may_leave);
        else
            changed.wait(lock, may_leave);
        --waiting;
        if (closed)
            changed.notify_all();

        if (ready())
            return PJ_SUCCESS;
        return closed ? PJ_EGONE : PJ_ETIMEDOUT;
    }

    /// Sends everyone out, so that the object may end: a thread that was released a moment ago still has to lock the
    /// mutex on its way.
    void close()
    {
        std::unique_lock lock(mutex);
        closed = true;
        changed.notify_all();
        changed.wait(lock, [this] { return waiting == 0; });
    }
};

}  // namespace

// ---- events ----

struct pj_event_t {
    char name[32] = {};
    bool manual_reset = false;
    bool is_set = false;
    uint64_t generation = 0;  ///< number of sets; tells the threads that waited at a set from later ones
    uint32_t released = 0;    ///< auto-reset: how many of those threads may still leave
    waiting_room room;
};

namespace {

pj_status_t wait_for_event(pj_event_t* event, const std::optional<pj_time_limit>& limit)
{
    if (!event)
        return pj_invalid_arg();

    std::unique_lock lock(event->room.mutex);
    if (event->is_set) {
        event->is_set = event->manual_reset;
        return PJ_SUCCESS;
    }
    const uint64_t before = event->generation;
    const pj_status_t status = event->room.wait(
        lock, limit, [&] { return event->generation != before && (event->manual_reset || event->released > 0); });
    if (status == PJ_SUCCESS && !event->manual_reset)
        --event->released;
    return status;
}

}  // namespace

pj_status_t pj_event_create(pj_pool_t* pool, const char* name, bool manual_reset, bool initially_set, pj_event_t** out)
{
    if (!pool || !out)
        return pj_invalid_arg();

    auto* event = pj_pool_new<pj_event_t>(pool);
    if (!event)
        return PJ_ENOMEM;
    pj_format_object_name(event->name, sizeof event->name, name, "evt%p", event);
    event->manual_reset = manual_reset;
    event->is_set = initially_set;
    *out = event;
    return PJ_SUCCESS;
}

pj_status_t pj_event_set(pj_event_t* event)
{
    if (!event)
        return pj_invalid_arg();

    const std::lock_guard lock(event->room.mutex);
    ++event->generation;
    if (!event->manual_reset && event->released < event->room.waiting)
        ++event->released;
    else
        event->is_set = true;
    event->room.changed.notify_all();
    return PJ_SUCCESS;
}

pj_status_t pj_event_reset(pj_event_t* event)
{
    if (!event)
        return pj_invalid_arg();

    const std::lock_guard lock(event->room.mutex);
    event->is_set = false;
    return PJ_SUCCESS;
}

pj_status_t pj_event_wait(pj_event_t* event)
{
    return wait_for_event(event, std::nullopt);
}

pj_status_t pj_event_timed_wait(pj_event_t* event, uint32_t msec)
{
    return wait_for_event(event, pj_time_limit(std::chrono::milliseconds(msec)));
}

pj_status_t pj_event_destroy(pj_event_t* event)
{
    if (!event)
        return pj_invalid_arg();

    event->room.close();
    std::destroy_at(event);
    return PJ_SUCCESS;
}

// ---- semaphores ----

struct pj_sem_t {
    char name[32] = {};
    int32_t maximum = 0;
    std::atomic<int32_t> value{0};  ///< changed under the mutex, read without
    waiting_room room;
};

namespace {

pj_status_t wait_for_semaphore(pj_sem_t* sem, const std::optional<pj_time_limit>& limit)
{
    if (!sem)
        return pj_invalid_arg();

    std::unique_lock lock(sem->room.mutex);
    const pj_status_t status = sem->room.wait(lock, limit, [&] { return sem->value > 0; });
    if (status == PJ_SUCCESS)
        --sem->value;
    return status;
}

}  // namespace

pj_status_t pj_sem_create(pj_pool_t* pool, const char* name, uint32_t initial, uint32_t maximum, pj_sem_t** out)
{
    if (!pool || !out || maximum == 0 || maximum > std::numeric_limits<int32_t>::max() || initial > maximum)
        return pj_invalid_arg();

    auto* sem = pj_pool_new<pj_sem_t>(pool);
    if (!sem)
        return PJ_ENOMEM;
    pj_format_object_name(sem->name, sizeof sem->name, name, "sem%p", sem);
    sem->maximum = static_cast<int32_t>(maximum);
    sem->value = static_cast<int32_t>(initial);
    *out = sem;
    return PJ_SUCCESS;
}

pj_status_t pj_sem_post(pj_sem_t* sem)
{
    if (!sem)
        return pj_invalid_arg();

    const std::lock_guard lock(sem->room.mutex);
    if (sem->value == sem->maximum)
        return pj_status_from_os(EOVERFLOW);
    ++sem->value;
    sem->room.changed.notify_one();
    return PJ_SUCCESS;
}

pj_status_t pj_sem_wait(pj_sem_t* sem)
{
    return wait_for_semaphore(sem, std::nullopt);
}

pj_status_t pj_sem_trywait(pj_sem_t* sem)
{
    return pj_sem_timed_wait(sem, 0);
}

pj_status_t pj_sem_timed_wait(pj_sem_t* sem, uint32_t msec)
{
    return wait_for_semaphore(sem, pj_time_limit(std::chrono::milliseconds(msec)));
}

int32_t pj_sem_get_value(const pj_sem_t* sem)
{
    if (!sem) {
        pj_invalid_arg();
        return 0;
    }
    return sem->value;
}

pj_status_t pj_sem_destroy(pj_sem_t* sem)
{
    if (!sem)
        return pj_invalid_arg();

    sem->room.close();
    std::destroy_at(sem);
    return PJ_SUCCESS;
}
