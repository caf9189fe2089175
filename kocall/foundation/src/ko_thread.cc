#include <atomic>
#include <new>

#include <ko/errors.h>
#include <ko/thread.h>
#include <pj/log.h>
#include <pj/thread.h>

namespace {

/// Lives as long as the process: a mutex may name its thread as the owner after that thread has ended.
struct external_thread {
    pj_thread_desc desc;
    external_thread* next = nullptr;
};

std::atomic<external_thread*> external_threads{nullptr};
std::atomic<int> external_thread_count{0};

}  // namespace

pj_status_t ko_thread_register_if_needed()
{
    if (pj_thread_is_registered())
        return PJ_SUCCESS;

    auto* block = new (std::nothrow) external_thread;
    if (!block)
        return KO_ETOOMANYTHREADS;
    pj_thread_t* thread = nullptr;
    if (pj_thread_register(nullptr, &block->desc, &thread) != PJ_SUCCESS) {
        delete block;
        return KO_ETOOMANYTHREADS;
    }

    block->next = external_threads.exchange(block);
    const int count = ++external_thread_count;
    PJ_LOG(4, "ko_thread", "Number of external threads now: %d", count);
    return PJ_SUCCESS;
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
