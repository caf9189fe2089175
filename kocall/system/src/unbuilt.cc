// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <ko/engine.h>
#include <ko/system_context.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "audio_pipeline.h"
#include "ko_call_signaling/message_dispatch.h"

// clang-format off

// The engine
pj_status_t ko_call_create_pool(pj_pool_t** pool, const char* name, size_t initial_size, size_t increment_size)
{
    // Pools get their memory from this factory, so it has to outlive them and stays until the
    // process ends.
    static pj_caching_pool factory;
    // Set up once, on the first call, even when several threads arrive together. A failure is
    // remembered: each later call then ends in PJ_ENOMEM too.
    static const pj_status_t status = pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    *pool = status == PJ_SUCCESS ? pj_pool_create(&factory, name, initial_size, increment_size) : nullptr;
    return *pool ? PJ_SUCCESS : PJ_ENOMEM;
}
static ko_call_event_callback event_callback;
static void* event_user_data;
void ko_call_register_event_callback(ko_call_event_callback callback, void* user_data)
{
    // A null callback turns events off again.
    event_callback = callback;
    event_user_data = user_data;
}
int ko_call_send_event(ko_call_ctx*, ko_call_event_id event, const void* data)
{
    // The callback runs on the sender's thread and its result goes back to the sender; without a
    // callback that is 0.
    return event_callback ? event_callback(event, event_user_data, data) : 0;
}
pj_status_t ko_call_get_connected_elapsed_ms(uint32_t* msec) { *msec = 0; return PJ_SUCCESS; }
void ko_system_context_lock_call_info_mutex() {}
void ko_system_context_unlock_call_info_mutex() {}

// Messages
pj_status_t dispatch_incoming_message(ko_call_ctx*, const call_message_header*, size_t) { return PJ_SUCCESS; }

// Sound
pj_status_t configure_audio_pipeline_sampling_rates(ko_call_ctx*) { return PJ_SUCCESS; }
