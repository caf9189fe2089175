#pragma once

/// Start-up of the runtime, threads and thread-local slots.
///
/// A thread's record holds the name under which log lines and reports about locks show it. Threads that enter the
/// system from outside have none until they register.

#include <pj/types.h>

/// Starts the runtime, once per process. Later calls only return the outcome.
pj_status_t pj_init();

using pj_thread_proc = int32_t (*)(void* argument);

/// Room for the record of a thread that the system did not create. It must live as long as the thread.
struct pj_thread_desc {
    alignas(8) unsigned char data[256] = {};
};

/// Starts a thread; `flags` is 0. A name with "%p" shows the record's address there; none is "thr%p". `stack_size` 0 is
/// the platform's.
pj_status_t pj_thread_create(pj_pool_t* pool, const char* name, pj_thread_proc proc, void* argument, size_t stack_size,
                             uint32_t flags, pj_thread_t** out);
/// Gives the calling thread a record. A name is told to the system, too: threads of the host's come without one.
pj_status_t pj_thread_register(const char* name, pj_thread_desc* desc, pj_thread_t** out);

/// The calling thread's record, or none.
pj_thread_t* pj_thread_this();
bool pj_thread_is_registered();
const char* pj_thread_get_name(const pj_thread_t* thread);

/// Waits for the thread's end. PJ_ECANCELLED for the calling thread itself, PJ_EINVALIDOP for one that was given up or
/// comes from outside.
pj_status_t pj_thread_join(pj_thread_t* thread);
/// Gives up a thread that nobody will join; without this, or a join, its stack is never freed. The thread goes on, and
/// its record must live as long.
pj_status_t pj_thread_destroy(pj_thread_t* thread);

/// Priorities -15 to 15. Raising it may need a privilege; without it the thread carries on as it is.
pj_status_t pj_thread_set_prio(pj_thread_t* thread, int prio);
int pj_thread_get_prio_max();
/// With 0 it lets other threads run.
pj_status_t pj_thread_sleep(uint32_t msec);
uint32_t pj_getpid();

pj_status_t pj_thread_local_alloc(int* index);
void pj_thread_local_free(int index);
pj_status_t pj_thread_local_set(int index, void* value);
void* pj_thread_local_get(int index);
