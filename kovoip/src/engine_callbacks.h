#pragma once

/// What the engine tells its host and asks of it, and the ways on to script. The engine calls these on its own threads,
/// with its mutexes held: they copy, queue and return.

#include <uv.h>

#include <ko/engine.h>

// ---- to script: each with the handler of its channel's wake-up, for the JavaScript thread ----

int ko_callevent_cb(ko_call_event_id event, void* user_data, const void* data);
void flush_call_event(uv_async_t* handle);

/// Owns the pool.
int ko_send_signaling_xmpp_cb(pj_pool_t* pool, const char* call_id, const ko_jid* target, ko_xmpp_element* stanza,
                              void* user_data);
void flush_signaling_event_xmpp(uv_async_t* handle);

// ---- answers to the engine ----

pj_status_t get_app_settings(ko_app_settings* settings, const char* call_id, void* user_data);
int report_sampling_rates(int32_t* rates, int32_t* count, int32_t configured_rate);
void report_platform_features(ko_platform_features* features);
