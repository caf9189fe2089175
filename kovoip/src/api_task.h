#pragma once

/// Tasks: operations of the engine that script asked for. They run on a thread of their own, one at a time, in the
/// order of their calls; the result goes to a callback in script. All of this is for the JavaScript thread.

#include <functional>

#include <pj/status.h>

#include "js_api.h"
#include "stanza_pool.h"

/// Its integer result is a status, as a rule. It must never wait for the JavaScript thread, which may wait for it. What
/// it holds is freed as soon as it ran.
using api_task = std::function<int32_t()>;

constexpr int NO_TASK_CALLBACK = -1;

/// Queues a task. Its result goes to the argument at `callback_index`, when there is one and it is a function. Before
/// init() and after cleanup() the task is dropped.
void run_api_task(const js_call_info& info, int callback_index, api_task task);

/// Makes the callback's argument, on the JavaScript thread. Empty: script is not called.
using task_result = std::function<v8::Local<v8::Value>()>;
/// The same for a task whose result is no integer.
void run_api_query(const js_call_info& info, int callback_index, std::function<task_result()> query);

/// How many arguments a function got, without the callback behind them. One that stands alone is an argument.
int argument_count(const js_call_info& info);
/// For a call of script that is no use: its last function gets `result`, as from a task, and the log a line.
void refuse_api_task(const js_call_info& info, const char* name, int32_t result = PJ_EINVAL);

/// From now on tasks are queued.
void accept_api_tasks();
/// Ends the call, turns down the one that waits, lets the tasks that were queued finish (at most 5 seconds), refuses
/// others, and closes the ways to script, which first gets the events and stanzas that wait. The call's end goes on:
/// devices may take their time.
void cleanup_context();
/// The same when script can't be called any more: the process ends, or a window is loaded anew. What waits is for the
/// next script. Returns when the devices are closed, or after 10 seconds.
void leave_script();
/// Any thread: the other side was told of the call's end, and what is left to do concerns nobody else.
void on_call_ending();
