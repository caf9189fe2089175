/// Threads: their life, names, priorities and own slots.

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdint>
#include <cstring>
#include <new>
#include <string>
#include <thread>

#include <pj/exception.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pj/time_limit.h>

#include "pj/object_name.h"

namespace {

// Priorities run from -15 to 15, and pj_thread_set_prio() turns them into nice values by changing
// the sign.
constexpr int MAX_PRIORITY = 15;
constexpr const char* SENDER = "os_core_win32";

// Decides who may use the pthread handle to join or detach. Whoever moves the state away from open
// has that right alone: pj_thread_join() goes to joining, then to joined or back to open, and
// pj_thread_destroy() goes to none.
enum class join_state : int {
    none,  ///< somebody else's thread, or given up
    open,  ///< still to be joined
    joining,
    joined,
};

}  // namespace

// One record per thread, in a pool for threads created here and in the caller's pj_thread_desc for
// registered ones. The running thread keeps a pointer to it in this_thread, so the memory has to
// last as long as the thread uses it.
struct pj_thread_t {
    char name[32] = {};
    pthread_t handle = {};
    std::atomic<uint32_t> os_id{0};  ///< 0 until the thread runs
    std::atomic<join_state> state{join_state::none};
    pj_thread_proc proc = nullptr;  ///< none for registered threads
    void* argument = nullptr;
};
// pj_thread_register() builds the record inside the caller's descriptor, so a new field must not
// make it outgrow that.
static_assert(sizeof(pj_thread_t) <= sizeof(pj_thread_desc));

namespace {

// Set by run_thread() or pj_thread_register() and not cleared afterwards. It stays null in threads
// that went through neither.
thread_local pj_thread_t* this_thread = nullptr;

/// What debuggers and `top -H` tell: the system keeps 15 characters.
void tell_system_the_name(const char* name)
{
    // The call refuses a longer name instead of cutting it, hence the cut here.
    pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
}

// First code of a created thread. It sets this_thread before calling the caller's procedure, so
// that pj_thread_this() works there from the start.
void* run_thread(void* record)
{
    auto* thread = static_cast<pj_thread_t*>(record);
    this_thread = thread;
    thread->os_id = static_cast<uint32_t>(gettid());
    // Wakes callers of pj_thread_set_prio() who came before the thread had an id.
    thread->os_id.notify_all();
    tell_system_the_name(thread->name);
    // The result travels as a pointer because pthreads wants one; pj_thread_join() doesn't collect
    // it.
    return reinterpret_cast<void*>(static_cast<intptr_t>(thread->proc(thread->argument)));
}

// Returns 0 or the error number itself, not -1 with errno.
int start_thread(pj_thread_t* thread, size_t stack_size)
{
    pthread_attr_t attributes;
    if (const int error = pthread_attr_init(&attributes))
        return error;
    // A size of 0 leaves the system's default. Smaller sizes than the minimum are raised, since
    // pthreads would refuse them.
    if (stack_size > 0)
        pthread_attr_setstacksize(&attributes, std::max(stack_size, static_cast<size_t>(PTHREAD_STACK_MIN)));
    const int error = pthread_create(&thread->handle, &attributes, run_thread, thread);
    pthread_attr_destroy(&attributes);
    return error;
}

}  // namespace

// ---- start-up ----

static pj_status_t start_runtime()
{
    // Static because this_thread goes on pointing into it after this function has returned.
    static pj_thread_desc desc;
    pj_thread_t* thread = nullptr;
    if (!pj_thread_is_registered())
        pj_thread_register(nullptr, &desc, &thread);
    pj_log_init();

    int no_memory = 0;
    const pj_status_t status = pj_exception_id_alloc("PJLIB/No memory", &no_memory);
    if (status != PJ_SUCCESS)
        return status;

    // The line reads the same on every platform.
    PJ_LOG(4, SENDER, "pjlib %s for win32 initialized", "2.8");
    return PJ_SUCCESS;
}

pj_status_t pj_init()
{
    // The language runs this initializer once, even when several threads call at the same time;
    // the others wait for it. A failure is kept as well, so later calls return it without a new
    // attempt.
    static const pj_status_t status = start_runtime();
    return status;
}

// ---- threads ----

pj_status_t pj_thread_create(pj_pool_t* pool, const char* name, pj_thread_proc proc, void* argument, size_t stack_size,
                             uint32_t flags, pj_thread_t** out)
{
    if (!pool || !proc || !out || flags != 0)
        return pj_invalid_arg();

    auto* thread = pj_pool_new<pj_thread_t>(pool);
    if (!thread)
        return PJ_ENOMEM;
    pj_format_object_name(thread->name, sizeof thread->name, name, "thr%p", thread);
    thread->proc = proc;
    thread->argument = argument;
    // Open before the thread starts, because a join may follow as soon as the record is known.
    thread->state = join_state::open;

    // The new thread may compare itself with what its creator stored, so that is stored first.
    *out = thread;
    if (const int error = start_thread(thread, stack_size)) {
        *out = nullptr;
        return pj_status_from_os(error);
    }
    return PJ_SUCCESS;
}

pj_status_t pj_thread_register(const char* name, pj_thread_desc* desc, pj_thread_t** out)
{
    if (!desc || !out)
        return pj_invalid_arg();

    // The record is built in the caller's memory and nothing is allocated. Its state stays none:
    // joining such a thread gives PJ_EINVALIDOP, and destroying it leaves the thread alone.
    auto* thread = new (desc->data) pj_thread_t;
    thread->handle = pthread_self();
    thread->os_id = static_cast<uint32_t>(gettid());
    // A name that does not fit whole is not used at all.
    const bool fits = name && std::strlen(name) < sizeof thread->name - 1;
    // The fallback pattern gets the system's thread id here, where pj_thread_create() gives it the
    // address of the record.
    pj_format_object_name(thread->name, sizeof thread->name, fits ? name : nullptr, "thr%p",
                          reinterpret_cast<const void*>(uintptr_t{thread->os_id}));
    // Without a usable name the thread keeps the one the system already has for it.
    if (fits)
        tell_system_the_name(name);
    this_thread = thread;
    *out = thread;
    return PJ_SUCCESS;
}

pj_thread_t* pj_thread_this()
{
    return this_thread;
}

bool pj_thread_is_registered()
{
    return this_thread != nullptr;
}

const char* pj_thread_get_name(const pj_thread_t* thread)
{
    if (!thread) {
        pj_invalid_arg();
        return "";
    }
    return thread->name;
}

pj_status_t pj_thread_join(pj_thread_t* thread)
{
    if (!thread)
        return pj_invalid_arg();
    // A thread that waited for its own end would never return.
    if (thread == this_thread)
        return PJ_ECANCELLED;

    // The first caller joins, since pthreads allows one join per thread. Others sleep until the
    // state leaves joining, or see at once that it is joined, and succeed without touching the
    // handle.
    join_state state = join_state::open;
    if (thread->state.compare_exchange_strong(state, join_state::joining)) {
        const int error = pthread_join(thread->handle, nullptr);
        thread->state = error == 0 ? join_state::joined : join_state::open;  // refused: it joins the caller
        // Has to follow the store, or a woken thread would still read joining and sleep on.
        thread->state.notify_all();
        return error == 0 ? PJ_SUCCESS : pj_status_from_os(error);
    }
    thread->state.wait(join_state::joining);
    return thread->state == join_state::joined ? PJ_SUCCESS : PJ_EINVALIDOP;
}

pj_status_t pj_thread_destroy(pj_thread_t* thread)
{
    if (!thread)
        return pj_invalid_arg();

    // Detaches a thread that nobody has joined, so that the system frees its resources when it
    // ends. The thread itself runs on. In the other states the handle belongs to a joiner or to
    // somebody else, and nothing happens.
    join_state state = join_state::open;
    if (thread->state.compare_exchange_strong(state, join_state::none))
        pthread_detach(thread->handle);
    return PJ_SUCCESS;
}

pj_status_t pj_thread_set_prio(pj_thread_t* thread, int prio)
{
    if (!thread || prio < -MAX_PRIORITY || prio > MAX_PRIORITY)
        return pj_invalid_arg();

    // A thread just created may not have stored its id yet, and setpriority() takes 0 to mean the
    // caller.
    thread->os_id.wait(0);
    // Nice values run the other way: priority 10 becomes nice -10. A refusal is logged and the
    // call still succeeds, as raising a priority often takes special rights.
    if (setpriority(PRIO_PROCESS, thread->os_id, -prio) != 0)
        PJ_PERROR(4, SENDER, pj_status_from_os(errno), "Thread %s keeps its priority, %d is refused", thread->name,
                  prio);
    return PJ_SUCCESS;
}

int pj_thread_get_prio_max()
{
    return MAX_PRIORITY;
}

pj_status_t pj_thread_sleep(uint32_t msec)
{
    if (msec == 0) {
        std::this_thread::yield();
        return PJ_SUCCESS;
    }
    const pj_time_limit limit{std::chrono::milliseconds(msec)};
    // Sleeps again until nothing is left. While a test uses the clock, a stretch is 2 ms at most,
    // so a sleep of 5 ms looks at the clock several times.
    while (const auto stretch = limit.stretch().count())
        std::this_thread::sleep_for(std::chrono::nanoseconds(stretch));
    return PJ_SUCCESS;
}

uint32_t pj_getpid()
{
    return static_cast<uint32_t>(getpid());
}

// ---- thread-local slots ----

pj_status_t pj_thread_local_alloc(int* index)
{
    if (!index)
        return pj_invalid_arg();

    // There is no destructor, so whoever stores a value has to free it before the thread ends or
    // the slot is freed.
    pthread_key_t key = 0;
    if (const int error = pthread_key_create(&key, nullptr))
        return pj_status_from_os(error);
    *index = static_cast<int>(key);
    return PJ_SUCCESS;
}

void pj_thread_local_free(int index)
{
    pthread_key_delete(static_cast<pthread_key_t>(index));
}

pj_status_t pj_thread_local_set(int index, void* value)
{
    const int error = pthread_setspecific(static_cast<pthread_key_t>(index), value);
    return error == 0 ? PJ_SUCCESS : pj_status_from_os(error);
}

// Null may mean that this thread has stored nothing yet, or that it stored null.
void* pj_thread_local_get(int index)
{
    return pthread_getspecific(static_cast<pthread_key_t>(index));
}
