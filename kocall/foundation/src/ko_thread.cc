/// Threads and semaphores as the call engine uses them.

#include <atomic>
#include <system_error>
#include <utility>

#include <ko/errors.h>
#include <ko/thread.h>
#include <pj/log.h>
#include <pj/thread.h>

pj_status_t ko_thread_register_if_needed(const char* name)
{
    if (pj_thread_is_registered())
        return PJ_SUCCESS;

    // Ends with its thread: reports that name a thread later keep a copy of the name.
    static thread_local pj_thread_desc desc;
    pj_thread_t* thread = nullptr;
    if (pj_thread_register(name, &desc, &thread) != PJ_SUCCESS)
        return KO_ETOOMANYTHREADS;

    if (name)
        return PJ_SUCCESS;
    static std::atomic<int> registered{0};
    PJ_LOG(4, "ko_thread", "Number of external threads now: %d", ++registered);
    return PJ_SUCCESS;
}

std::thread ko_thread_start(std::function<void()> work)
{
    try {
        return std::thread(std::move(work));
    } catch (const std::system_error& error) {
        PJ_LOG(1, "ko_thread", "No thread could be started: %s", error.what());
        return {};
    }
}

bool ko_thread_start_detached(std::function<void()> work)
{
    std::thread thread = ko_thread_start(std::move(work));
    if (!thread.joinable())
        return false;
    thread.detach();
    return true;
}

pj_status_t ko_sem_create(pj_pool_t* pool, uint32_t initial, uint32_t maximum, pj_sem_t** out)
{
    return pj_sem_create(pool, nullptr, initial, maximum, out);
}

pj_status_t ko_sem_post(pj_sem_t* sem)
{
    return pj_sem_post(sem);
}

pj_status_t ko_sem_wait(pj_sem_t* sem)
{
    return pj_sem_wait(sem);
}

pj_status_t ko_sem_timed_wait(pj_sem_t* sem, uint32_t msec)
{
    return pj_sem_timed_wait(sem, msec);
}

int32_t ko_sem_get_value(const pj_sem_t* sem)
{
    return pj_sem_get_value(sem);
}

pj_status_t ko_sem_destroy(pj_sem_t* sem)
{
    return pj_sem_destroy(sem);
}
