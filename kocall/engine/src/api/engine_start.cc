/// The start of the engine, by whichever public operation comes first.

#include "api/engine_start.h"

#include <memory>
#include <mutex>
#include <utility>

#include <ko/engine.h>
#include <ko/errors.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pjlib-util/errors.h>
#include <pjmedia/media_api.h>

#include "signaling/message_dispatch.h"
#include "state/audio_video_switch.h"
#include "state/call_summary.h"
#include "state/engine_state.h"
#include "state/message_buffer.h"

namespace {

// Builds the engine once and takes it apart again if any step fails. voip_init runs start_engine
// under the start mutex: libraries, context, locks, timer heap, error texts, handlers, message
// buffer and finally media. The steps depend on each other, since everything after the context
// allocates from its pool or factory. On failure release_engine undoes whatever exists, so a later
// operation can try again.
constexpr char SENDER[] = "ko_call";
constexpr size_t CALL_TIMERS = 10;

pj_caching_pool pool_factory;
std::mutex start_mutex;

pj_status_t failed(const char* what, pj_status_t status)
{
    PJ_LOG(1, SENDER, "%s error: %d", what, status);
    return status;
}

pj_status_t create_context(ko_engine& engine)
{
    // With a capacity of 0 no released pool is kept for reuse; its memory is freed at once.
    if (const pj_status_t status = pj_caching_pool_init(&pool_factory, PJ_POOL_POLICY_MALLOC, 0))
        return status;
    engine.pool_factory = &pool_factory;
    engine.callbacks.engine_pool = pj_pool_create(&pool_factory, "voip_init", sizeof(ko_call_ctx) + 40936, 1000);
    if (engine.callbacks.engine_pool)
        engine.ctx = pj_pool_new<ko_call_ctx>(engine.callbacks.engine_pool);
    // If the pool couldn't be made, ctx is still null, so this one test covers both failures.
    return engine.ctx ? PJ_SUCCESS : PJ_ENOMEM;
}

pj_status_t create_mutexes(ko_engine& engine)
{
    const struct {
        const char* name;
        const char* log_name;
        ko_mutex_priority priority;
        ko_mutex** mutex;
    } mutexes[] = {
        {"api-mutex", "api mutex create", KO_MUTEX_API, &engine.api_mutex},
        {"call-info-mutex", "call info mutex create", KO_MUTEX_CALL_INFO, &engine.call_info_mutex},
        {"stream-mutex", "stream mutex create", KO_MUTEX_STREAM, &engine.stream_mutex},
        {"conf-mutex", "conf mutex create", KO_MUTEX_CONFERENCE, &engine.conf_mutex},
    };
    // Recursive, so a thread that holds one of them may take it again in a nested operation.
    for (const auto& [name, log_name, priority, mutex] : mutexes)
        if (const pj_status_t status = ko_mutex_create_recursive(engine.callbacks.engine_pool, name, priority, mutex))
            return failed(log_name, status);
    return PJ_SUCCESS;
}

pj_status_t create_timer_heap(ko_engine& engine)
{
    pj_pool_t* pool = engine.callbacks.engine_pool;
    if (const pj_status_t status = pj_timer_heap_create(pool, CALL_TIMERS, &engine.call_timer_heap))
        return failed("pj_timer_heap", status);

    pj_lock_t* lock = nullptr;
    if (const pj_status_t status = pj_lock_create_simple_mutex(pool, "call_timer_heap_lock", &lock))
        return failed("pj_lock_create_simple_mutex", status);
    // The last argument gives the lock to the heap, which destroys it along with itself.
    // release_engine therefore doesn't mention it.
    pj_timer_heap_set_lock(engine.call_timer_heap, lock, true);
    return PJ_SUCCESS;
}

pj_status_t start_engine(ko_engine& engine)
{
    for (const auto start : {pj_init, pjlib_util_init, pj_log_init})
        if (const pj_status_t status = start())
            return status;

    // The order matters: the mutexes and the timer heap are allocated from the pool that
    // create_context makes.
    for (const auto create : {create_context, create_mutexes, create_timer_heap})
        if (const pj_status_t status = create(engine))
            return status;

    if (const pj_status_t status = pj_register_strerror(KO_ECALL_UNDEFINED, PJ_ERRNO_SPACE_SIZE, ko_strerror))
        return status;
    if (const pj_status_t status = foundation_register_strerror())
        return status;

    // Set before media starts, so its workers never run with a missing handler.
    engine.message_handler = dispatch_incoming_message;
    engine.take_early_video_request = take_early_video_request;
    engine.tell_call = tell_call_info;
    if (const pj_status_t status = message_buffer_create(engine.pool_factory, &engine.message_buffer))
        return failed("message_buffer_create", status);

    // The last step: the workers of media never end.
    return start_media(engine.callbacks.engine_pool, engine.pool_factory);
}

/// After a start that failed: the next one begins with nothing.
void release_engine(ko_engine& engine)
{
    // May follow a failure at any step, so each part is tested first. The exchange leaves null
    // behind, and the next start finds no stale pointer.
    if (engine.message_buffer)
        message_buffer_destroy(std::exchange(engine.message_buffer, nullptr));
    end_media();
    if (engine.call_timer_heap)
        pj_timer_heap_destroy(std::exchange(engine.call_timer_heap, nullptr));
    // Their places in the locking order become free too.
    for (ko_mutex** mutex : {&engine.api_mutex, &engine.stream_mutex, &engine.conf_mutex, &engine.call_info_mutex})
        if (*mutex)
            ko_mutex_destroy(std::exchange(*mutex, nullptr));

    // Releasing a pool runs no destructors, so the context is destroyed by hand, and before its
    // memory goes.
    if (engine.ctx)
        std::destroy_at(std::exchange(engine.ctx, nullptr));  // its parameters aren't in the pool
    pj_pool_safe_release(&engine.callbacks.engine_pool);
    // Last, because the pools above came from this factory.
    if (std::exchange(engine.pool_factory, nullptr))
        pj_caching_pool_destroy(&pool_factory);
}

}  // namespace

pj_status_t voip_init()
{
    ko_engine& engine = ko_call_engine();
    if (engine.is_initialised)
        return PJ_SUCCESS;

    const std::lock_guard lock(start_mutex);
    // Asked a second time under the mutex: of two threads that arrive together, one starts the
    // engine and the other finds it done.
    if (engine.is_initialised)
        return PJ_SUCCESS;
    const pj_status_t status = start_engine(engine);
    if (status != PJ_SUCCESS)
        release_engine(engine);
    // Stays false after a failure, so the next operation makes a fresh attempt.
    engine.is_initialised = status == PJ_SUCCESS;
    return status;
}

pj_status_t ko_call_start_and_enter_api()
{
    const pj_status_t status = voip_init();
    return status == PJ_SUCCESS ? ko_call_enter_api() : status;
}

pj_status_t ko_call_create_pool(pj_pool_t** pool, const char* name, size_t initial_size, size_t increment_size)
{
    if (!pool)
        return pj_invalid_arg();
    *pool = nullptr;
    // The factory exists only once the engine has started. The caller owns the new pool and must
    // release it.
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    *pool = pj_pool_create(ko_call_engine().pool_factory, name, initial_size, increment_size);
    return *pool ? PJ_SUCCESS : PJ_ENOMEM;
}
