/// Runs the engine's operations on a thread of their own, in the order of their calls.

#include "api_task.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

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
    Nan::Global<v8::Function> callback;  ///< empty: nobody wants the result
};

/// Some tasks take seconds. On the host's pool they would hold up its files and look-ups of names.
class task_thread {
public:
    // ---- the JavaScript thread ----

    /// Opens the way back to script; an open one stays as it is.
    void open(uv_loop_t* loop);
    void post(std::unique_ptr<queued_task> task);
    /// `all_of_it`: also what the last task does after its part for script.
    void wait_until_empty(std::chrono::milliseconds longest, bool all_of_it);
    /// Closes the way as soon as all results are delivered: until then the host's event loop goes on.
    void close();
    void deliver();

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
    size_t unanswered_ = 0;  ///< tasks whose results were not delivered yet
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

void task_thread::post(std::unique_ptr<queued_task> task)
{
    unanswered_++;
    if (!is_running_)  // also when the system had none left before
        is_running_ = ko_thread_start_detached([this] { run(); });
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(task));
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
    if (unanswered_ > 0)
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
        unanswered_--;
        if (!task->callback.IsEmpty() && task->result) {
            // What the task led to comes first: with the result script may clean up.
            flush_signaling_event_xmpp(nullptr);
            flush_call_event(nullptr);
            const Nan::HandleScope scope;
            v8::Local<v8::Value> result = task->result();
            call_script(Nan::New(task->callback), 1, &result);
        }
        lock.lock();
    }
    lock.unlock();
    if (is_closing_)
        close();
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
    auto queued = std::make_unique<queued_task>();
    queued->task = std::move(task);
    if (callback_index >= 0 && info[callback_index]->IsFunction())
        queued->callback.Reset(info[callback_index].As<v8::Function>());
    tasks().post(std::move(queued));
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

void wait_for_api_tasks()
{
    tasks().wait_until_empty(LONGEST_CLEANUP, true);
}

void cleanup_context(bool can_tell)
{
    const function_trace_scope trace("cleanup_context");
    if (!std::exchange(accepts_tasks, false))
        return;
    tasks().wait_until_empty(LONGEST_CLEANUP, false);
    if (can_tell)
        flush_signaling_event_xmpp(nullptr);  // the other side hears of the call's end
    tasks().close();

    kovoip_binding_state& state = binding_state();
    state.events.close();
    state.signaling.close();
    state.log.close();
    state.device_changes.close();
    state.device_statuses.close();
    cleanup_video_buffer_internal();
}
