#pragma once

/// Threads from outside, and the semaphores of the call engine.

#include <functional>
#include <thread>

#include <pj/sync.h>
#include <pj/types.h>

/// Gives the calling thread a record when it has none. Every entry point that a thread of the host's or of a device can
/// reach calls this first, so that log lines and reports about locks name that thread. The engine's own threads give
/// their names. KO_ETOOMANYTHREADS on failure.
pj_status_t ko_thread_register_if_needed(const char* name = nullptr);

/// Runs `work` on a thread of its own. Not joinable when the system has none left: there, std::thread would end the
/// host application.
std::thread ko_thread_start(std::function<void()> work);
/// The same for a thread that nobody waits for. False when there is none.
bool ko_thread_start_detached(std::function<void()> work);

pj_status_t ko_sem_create(pj_pool_t* pool, uint32_t initial, uint32_t maximum, pj_sem_t** out);
pj_status_t ko_sem_post(pj_sem_t* sem);
pj_status_t ko_sem_wait(pj_sem_t* sem);
/// PJ_ETIMEDOUT when no unit came in time.
pj_status_t ko_sem_timed_wait(pj_sem_t* sem, uint32_t msec);
int32_t ko_sem_get_value(const pj_sem_t* sem);
pj_status_t ko_sem_destroy(pj_sem_t* sem);
