/// Runs the engine's operations on a thread of their own, in the order of their calls.

#include "api_task.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

#include <ko/call_api.h>
#include <ko/call_info.h>
#include <ko/thread.h>
#include <pj/log.h>
#include <pj/time_limit.h>

#include "binding_state.h"
#include "engine_callbacks.h"
#include "shared_buffers.h"
#include "trace.h"

namespace {

constexpr std::chrono::seconds LONGEST_CLEANUP{5};

struct queued_task {
    std::function<task_result()> task;
    task_result result;
};

/// Some tasks take seconds. On the host's pool they would hold up its files and look-ups of names.
class task_thread {
public:
    // ---- the JavaScript thread ----

    /// Opens the way back to script; an open one stays as it is.
    void open(uv_loop_t* loop);
    /// An empty callback: nobody wants the result.
    void post(std::function<task_result()> task, Nan::Global<v8::Function> callback);
    /// `all_of_it`: also what the last task does after its part for script.
    void wait_until_empty(std::chrono::milliseconds longest, bool all_of_it);
    /// Closes the way as soon as all results are delivered: until then the host's event loop goes on.
    void close();
    void deliver();
    /// The script that posted the tasks is gone: nobody wants their results any more.
    void forget_callbacks();

    /// Any thread.
    void finish_for_script();

private:
    void run();

    std::mutex mutex_;  ///< guards the next six
    std::condition_variable changed_;
    std::deque<std::unique_ptr<queued_task>> waiting_;
    std::deque<std::unique_ptr<queued_task>> done_;
    bool is_busy_ = false;
    bool needs_script_ = false;      ///< the task that runs may still have something to tell
    uv_async_t* results_ = nullptr;  ///< a new one each time; its close operation frees it

    // The JavaScript thread's

    bool is_running_ = false;
    bool is_closing_ = false;
    /// One for each task whose result was not delivered yet, eldest first
    std::deque<Nan::Global<v8::Function>> callbacks_;
};

/// Never destroyed: the thread runs until the process is gone.
task_thread& tasks()
{
    static task_thread& the_thread = *new task_thread;
    return the_thread;
}

void task_thread::open(uv_loop_t* loop)
{
    is_closing_ = false;
    const std::lock_guard lock(mutex_);
    if (results_)
        return;
    results_ = new uv_async_t;
    uv_async_init(loop, results_, [](uv_async_t*) { tasks().deliver(); });
}

void task_thread::post(std::function<task_result()> task, Nan::Global<v8::Function> callback)
{
    callbacks_.push_back(std::move(callback));
    auto queued = std::make_unique<queued_task>();
    queued->task = std::move(task);
    if (!is_running_)  // also when the system had none left before
        is_running_ = ko_thread_start_detached([this] { run(); });
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(queued));
    changed_.notify_all();
}

void task_thread::wait_until_empty(std::chrono::milliseconds longest, bool all_of_it)
{
    std::unique_lock lock(mutex_);
    pj_wait(changed_, lock, pj_time_limit(longest),
            [&] { return waiting_.empty() && !(all_of_it ? is_busy_ : needs_script_); });
}

void task_thread::finish_for_script()
{
    const std::lock_guard lock(mutex_);
    needs_script_ = false;
    changed_.notify_all();
}

void task_thread::close()
{
    is_closing_ = true;
    if (!callbacks_.empty())
        return;
    const std::lock_guard lock(mutex_);
    if (uv_async_t* handle = std::exchange(results_, nullptr))
        uv_close(reinterpret_cast<uv_handle_t*>(handle),
                 [](uv_handle_t* closed) { delete reinterpret_cast<uv_async_t*>(closed); });
}

void task_thread::deliver()
{
    std::unique_lock lock(mutex_);
    while (!done_.empty()) {
        const std::unique_ptr<queued_task> task = std::move(done_.front());
        done_.pop_front();
        lock.unlock();
        const Nan::Global<v8::Function> callback = std::move(callbacks_.front());
        callbacks_.pop_front();
        if (!callback.IsEmpty() && task->result) {
            // What the task led to comes first: with the result script may clean up.
            flush_signaling_event_xmpp(nullptr);
            flush_call_event(nullptr);
            const Nan::HandleScope scope;
            v8::Local<v8::Value> result = task->result();
            call_script(Nan::New(callback), 1, &result);
        }
        lock.lock();
    }
    lock.unlock();
    if (is_closing_)
        close();
}

void task_thread::forget_callbacks()
{
    for (Nan::Global<v8::Function>& callback : callbacks_)
        callback.Reset();
}

void task_thread::run()
{
    ko_thread_register_if_needed("api_tasks");
    const auto info = std::make_unique<ko_call_info>();
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return !waiting_.empty(); });
        std::unique_ptr<queued_task> task = std::move(waiting_.front());
        waiting_.pop_front();
        is_busy_ = needs_script_ = true;
        lock.unlock();
        task->result = task->task();
        task->task = nullptr;
        ko_call_get_call_info(info.get());  // so that script finds what the task did, however busy the engine is
        lock.lock();
        done_.push_back(std::move(task));
        is_busy_ = needs_script_ = false;
        if (results_)
            uv_async_send(results_);
        changed_.notify_all();
    }
}

bool accepts_tasks = false;

/// Else its caller would go on calling somebody who is no longer there.
void turn_down_waiting_call()
{
    const auto info = std::make_unique<ko_call_info>();
    const ko_call_waiting_info& waits = info->call_waiting_info;
    if (ko_call_get_call_info(info.get()) == PJ_SUCCESS && waits.type != 0)
        ko_call_reject_without_call_ctx_from_raw_jids(waits.call_id, false, waits.peer_raw_jids[0], nullptr, "", {});
}

/// Lets the tasks that were queued finish, as far as they concern script, and refuses others.
void finish_tasks()
{
    // Nobody could end it afterwards: microphone and camera would stay open, and the other side would hear and see on.
    const auto end_calls = []() -> task_result {
        turn_down_waiting_call();
        ko_call_end(true);
        return {};
    };
    tasks().post(end_calls, {});
    accepts_tasks = false;
    tasks().wait_until_empty(LONGEST_CLEANUP, false);
}

void close_ways_to_script()
{
    tasks().close();
    kovoip_binding_state& state = binding_state();
    state.events.close();
    state.signaling.close();
    state.log.close();
    state.device_changes.close();
    state.device_statuses.close();
    cleanup_video_buffer_internal();
}

}  // namespace

void run_api_task(const js_call_info& info, int callback_index, api_task task)
{
    run_api_query(info, callback_index,
                  [task = std::move(task)]() -> task_result { return [status = task()] { return Nan::New(status); }; });
}

void run_api_query(const js_call_info& info, int callback_index, std::function<task_result()> task)
{
    if (!accepts_tasks)
        return;
    Nan::Global<v8::Function> callback;
    if (callback_index >= 0 && info[callback_index]->IsFunction())
        callback.Reset(info[callback_index].As<v8::Function>());
    tasks().post(std::move(task), std::move(callback));
}

int argument_count(const js_call_info& info)
{
    const int count = info.Length();
    return count > 1 && info[count - 1]->IsFunction() ? count - 1 : count;
}

void refuse_api_task(const js_call_info& info, const char* name, int32_t result)
{
    PJ_LOG(1, "kovoip", "%s was called with arguments that it can't use", name);
    int last = info.Length() - 1;
    while (last >= 0 && !info[last]->IsFunction())
        last--;
    run_api_task(info, last, [result] { return result; });
}

void accept_api_tasks()
{
    accepts_tasks = true;
    tasks().open(Nan::GetCurrentEventLoop());
}

void on_call_ending()
{
    tasks().finish_for_script();
}

void cleanup_context()
{
    const function_trace_scope trace("cleanup_context");
    if (!accepts_tasks)
        return;
    finish_tasks();
    flush_signaling_event_xmpp(nullptr);  // the other side hears of the call's end
    flush_call_event(nullptr);            // the call's report, and its entry for the list of calls
    if (!accepts_tasks)                   // in one of these callbacks script may have started the engine again
        close_ways_to_script();
}

void leave_script()
{
    const function_trace_scope trace("cleanup_context");
    if (accepts_tasks)
        finish_tasks();
    tasks().forget_callbacks();
    close_ways_to_script();
    tasks().wait_until_empty(LONGEST_CLEANUP, true);
}
