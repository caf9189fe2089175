/// The record that the engine keeps for the life of the process.

#include "state/engine_state.h"

#include <mutex>

#include <ko/thread.h>

// Holds the one engine record that the other state code reaches through ko_call_engine. It is made
// on the first call, which C++ keeps safe between threads, and lasts until the process ends. Calls
// from the application pass through ko_call_enter_api, which refuses them before initialisation
// and registers the calling thread. The register functions store callbacks with their user data in
// the same record; a later registration replaces the earlier one.
ko_engine& ko_call_engine()
{
    static ko_engine engine;
    return engine;
}

pj_status_t ko_call_enter_api()
{
    if (!ko_call_engine().is_initialised)
        return KO_ECALL_NOT_INITIALIZED;
    return ko_thread_register_if_needed();
}

bool is_call_ongoing(const ko_call_ctx* ctx)
{
    // A call that is ending still has a state, so the flag is tested as well.
    return ctx->state != kCallStateNone && !ctx->is_ending;
}

// ---- what the application registers ----

void ko_call_register_event_callback(ko_call_event_callback callback, void* user_data)
{
    ko_call_engine().callbacks.event = callback;
    ko_call_engine().callbacks.event_user_data = user_data;
}

void ko_call_register_signaling_callback(ko_signaling_callback callback, bool takes_pool, void* user_data)
{
    ko_call_callbacks& callbacks = ko_call_engine().callbacks;
    callbacks.signaling = callback;
    callbacks.signaling_takes_pool = takes_pool;
    callbacks.signaling_user_data = user_data;
}

void ko_call_register_sampling_rates_callback(ko_sampling_rates_callback callback)
{
    ko_call_engine().callbacks.sampling_rates = callback;
}

void ko_call_register_feature_query_callback(ko_feature_query_callback callback)
{
    ko_call_engine().callbacks.features = callback;
}

void ko_call_register_app_settings_callback(ko_app_settings_callback callback, void* user_data)
{
    ko_call_engine().callbacks.app_settings = callback;
    ko_call_engine().callbacks.app_settings_user_data = user_data;
}

pj_status_t ko_call_register_crypto_callbacks(const foundation_callbacks* callbacks)
{
    return foundation_set_callbacks(callbacks);
}
