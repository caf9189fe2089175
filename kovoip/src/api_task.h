#pragma once

/// Tasks: operations of the engine that script asked for. They run on the host's pool threads, one at a time, in the
/// order of their calls; the result goes to a callback in script.

#include <functional>
#include <memory>

#include <ko/stanza.h>
#include <pj/pool.h>

#include "js_api.h"

/// A pool of the engine with what a task needs: identifiers, stanzas. Wiped and released with its last holder, whether
/// the task ran or was refused.
class task_pool {
public:
    /// None when the engine has no memory.
    static std::shared_ptr<task_pool> create(const char* name);
    ~task_pool();
    task_pool(const task_pool&) = delete;
    task_pool& operator=(const task_pool&) = delete;

    pj_pool_t* get() const { return pool_; }
    /// The stanza in it may hold keys.
    void set_stanza(ko_xmpp_element* stanza) { stanza_ = stanza; }

private:
    explicit task_pool(pj_pool_t* pool) : pool_(pool) {}

    pj_pool_t* pool_;
    ko_xmpp_element* stanza_ = nullptr;
};

/// Its integer result is a status, as a rule. It must never wait for the JavaScript thread.
using api_task = std::function<int32_t()>;

/// Queues a task. Its result goes to the argument at `callback_index`, when there is one and it is a function; below 0:
/// to nobody. Before init() and after cleanup() the task is dropped.
void run_api_task(const js_call_info& info, int callback_index, api_task task);

/// Lets the tasks that were queued finish (at most 5 seconds), refuses others, and closes the ways to script.
void cleanup_context();
