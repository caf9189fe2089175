#pragma once

/// What the engine keeps for the life of the process. voip_init() makes it.

#include <atomic>
#include <string>

#include <ko/call_ctx.h>
#include <ko/engine.h>
#include <ko/mutex.h>
#include <ko/system_context.h>

struct call_message_header;
struct ko_message_buffer;

/// Handles a message that came in. Its length is that of its record, which stays the caller's.
using ko_message_handler = pj_status_t (*)(ko_call_ctx* ctx, const call_message_header* message, size_t length);

struct ko_engine {
    ko_call_callbacks callbacks;
    std::atomic<bool> is_initialised{false};
    ko_call_ctx* ctx = nullptr;  ///< the one call

    // Taken in this order; all are recursive.

    ko_mutex* api_mutex = nullptr;
    ko_mutex* stream_mutex = nullptr;
    ko_mutex* conf_mutex = nullptr;
    ko_mutex* call_info_mutex = nullptr;

    /// Threads that gave the stream mutex up in the middle of their work, while they wait for others. A call doesn't
    /// end until they have gone on. Guarded by that mutex.
    int32_t interrupted_threads = 0;

    pj_pool_factory* pool_factory = nullptr;  ///< of the pools of calls, messages and the application
    pj_timer_heap_t* call_timer_heap = nullptr;
    ko_message_buffer* message_buffer = nullptr;
    /// dispatch_incoming_message(), for messages that were held back: its own handlers let them go on.
    ko_message_handler message_handler = nullptr;
    /// For the timers of a call, which end with it: a wish that is taken may end it.
    void (*take_early_video_request)(ko_call_ctx* ctx) = nullptr;
    /// tell_call_info(), for whoever sends events: it asks files that send some themselves.
    pj_status_t (*tell_call)(ko_call_info* info) = nullptr;

    // Outlive the calls. Under the API mutex.

    ko_screen_size screen_size;
    int32_t device_class = 0;
    char switched_call_id[KO_CALL_ID_SIZE] = {};  ///< of an offer that takes the place of the own call
};

ko_engine& ko_call_engine();

/// What every public operation does first: registers the calling thread. KO_ECALL_NOT_INITIALIZED before voip_init().
pj_status_t ko_call_enter_api();

/// A call that is not being torn down.
bool is_call_ongoing(const ko_call_ctx* ctx);
