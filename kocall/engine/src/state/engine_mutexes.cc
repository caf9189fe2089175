/// The engine's mutexes, for those who know the engine only through its system context.

#include <ko/system_context.h>

#include <ko/mutex.h>
#include <pj/status.h>

#include "state/engine_state.h"

// Locks and unlocks the engine's API, stream, conference and call-info mutexes by name. A thread
// may hold the API or stream mutex several times over, so giving one up in the middle of work
// means dropping all its levels and later taking back the same number. The stream pair hands the
// depth to its caller, while ko_engine_mutexes_release keeps both depths itself for the length of
// a scope.
void ko_system_context_lock_api_mutex()
{
    ko_mutex_lock(ko_call_engine().api_mutex);
}

void ko_system_context_unlock_api_mutex()
{
    ko_mutex_unlock(ko_call_engine().api_mutex);
}

pj_status_t ko_system_context_release_api_mutex()
{
    return ko_mutex_release_if_held(ko_call_engine().api_mutex) ? PJ_EIGNORED : PJ_SUCCESS;
}

void ko_system_context_lock_stream_mutex()
{
    ko_mutex_lock(ko_call_engine().stream_mutex);
}

bool ko_system_context_try_lock_stream_mutex()
{
    return ko_mutex_trylock(ko_call_engine().stream_mutex) == PJ_SUCCESS;
}

void ko_system_context_unlock_stream_mutex()
{
    ko_mutex_unlock(ko_call_engine().stream_mutex);
}

bool ko_system_context_stream_mutex_is_held()
{
    return ko_mutex_assert_locked({ko_call_engine().stream_mutex});
}

int32_t ko_system_context_release_stream_mutex()
{
    ko_engine& engine = ko_call_engine();
    if (!ko_mutex_is_held(engine.stream_mutex))
        return 0;
    // Raised while the mutex is still held, and lowered in the relock only once it is held again,
    // so the mutex guards the counter.
    engine.interrupted_threads++;
    int32_t depth = 0;
    ko_mutex_unlock_all(engine.stream_mutex, &depth);
    return depth;
}

void ko_system_context_relock_stream_mutex(int32_t depth)
{
    // A depth of 0 means that the release found nothing to give up and didn't count the thread.
    if (depth == 0)
        return;
    ko_mutex_lock_n(ko_call_engine().stream_mutex, depth);
    ko_call_engine().interrupted_threads--;
}

ko_engine_mutexes_release::ko_engine_mutexes_release()
{
    const ko_engine& engine = ko_call_engine();
    // A mutex that this thread doesn't hold is left out, and the destructor skips it by its depth.
    if (ko_mutex_is_held(engine.stream_mutex))
        ko_mutex_unlock_all(engine.stream_mutex, &stream_depth_);
    if (ko_mutex_is_held(engine.api_mutex))
        ko_mutex_unlock_all(engine.api_mutex, &api_depth_);
}

ko_engine_mutexes_release::~ko_engine_mutexes_release()
{
    // The API mutex is taken before the stream mutex, the reverse of the order in which they were
    // given up.
    if (api_depth_ > 0)
        ko_mutex_lock_n(ko_call_engine().api_mutex, api_depth_);
    if (stream_depth_ > 0)
        ko_mutex_lock_n(ko_call_engine().stream_mutex, stream_depth_);
}

void ko_system_context_lock_conf_mutex()
{
    ko_mutex_lock(ko_call_engine().conf_mutex);
}

void ko_system_context_unlock_conf_mutex()
{
    ko_mutex_unlock(ko_call_engine().conf_mutex);
}

void ko_system_context_lock_call_info_mutex()
{
    ko_mutex_lock(ko_call_engine().call_info_mutex);
}

void ko_system_context_unlock_call_info_mutex()
{
    ko_mutex_unlock(ko_call_engine().call_info_mutex);
}
