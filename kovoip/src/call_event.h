#pragma once

/// Events of the engine on their way to script: copied on the engine's thread, so that nothing points into the engine's
/// memory any more, and turned into JavaScript values on the JavaScript thread.

#include <functional>

#include <nan.h>

/// Holds the copy and makes its JavaScript value, on the JavaScript thread. None for an event that carries nothing.
using call_event_payload = std::function<v8::Local<v8::Value>()>;

struct queued_call_event {
    uint32_t id = 0;  ///< ko_call_event_id
    call_event_payload payload;
};

/// `data` is what the engine hands over with that event.
call_event_payload copy_event_payload(uint32_t id, const void* data);
/// The second argument of the event callback; null for an event that carries nothing.
v8::Local<v8::Value> event_payload_to_js(const call_event_payload& payload);
