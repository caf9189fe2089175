/// Runs the engine's operations on the host's pool threads, in the order of their calls.

#include "api_task.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <utility>

#include <pj/time_limit.h>

#include "binding_state.h"
#include "engine_callbacks.h"
#include "shared_buffers.h"
#include "trace.h"

namespace {

constexpr std::chrono::seconds LONGEST_CLEANUP{5};

/// Tasks take their turns in the order of their tickets. The host starts several of them at once, on a thread each, and
/// those may overtake each other: a message must not arrive before its offer.
class task_line {
public:
    uint64_t draw_ticket()
    {
        const std::lock_guard lock(mutex_);
        return next_ticket_++;
    }

    void wait_for_turn(uint64_t ticket)
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return turn_ == ticket; });
    }

    void end_turn()
    {
        const std::lock_guard lock(mutex_);
        turn_++;
        changed_.notify_all();
    }

    void wait_until_empty(std::chrono::milliseconds longest)
    {
        std::unique_lock lock(mutex_);
        pj_wait(changed_, lock, pj_time_limit(longest), [&] { return turn_ == next_ticket_; });
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    uint64_t next_ticket_ = 0;
    uint64_t turn_ = 0;
};

/// Never destroyed: pool threads may wait in it while the process ends.
task_line& line()
{
    static task_line& the_line = *new task_line;
    return the_line;
}

struct queued_task {
    uv_work_t request;
    uint64_t ticket = 0;
    std::function<task_result()> task;
    task_result result;
    Nan::Global<v8::Function> callback;  ///< empty: nobody wants the result
};

/// Pool thread.
void execute(uv_work_t* request)
{
    queued_task& queued = *static_cast<queued_task*>(request->data);
    line().wait_for_turn(queued.ticket);
    queued.result = queued.task();
    queued.task = nullptr;
    line().end_turn();
}

/// JavaScript thread.
void complete(uv_work_t* request, int)
{
    const std::unique_ptr<queued_task> queued(static_cast<queued_task*>(request->data));
    if (queued->callback.IsEmpty() || !queued->result)
        return;
    const Nan::HandleScope scope;
    v8::Local<v8::Value> result = queued->result();
    call_script(Nan::New(queued->callback), 1, &result);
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
    auto* queued = new queued_task;
    queued->request.data = queued;
    queued->ticket = line().draw_ticket();
    queued->task = std::move(task);
    if (callback_index >= 0 && info[callback_index]->IsFunction())
        queued->callback.Reset(info[callback_index].As<v8::Function>());
    uv_queue_work(Nan::GetCurrentEventLoop(), &queued->request, execute, complete);
}

void accept_api_tasks()
{
    accepts_tasks = true;
}

void cleanup_context(bool can_tell)
{
    const function_trace_scope trace("cleanup_context");
    if (!std::exchange(accepts_tasks, false))
        return;
    line().wait_until_empty(LONGEST_CLEANUP);
    if (can_tell)
        flush_signaling_event_xmpp(nullptr);  // the other side hears of the call's end

    kovoip_binding_state& state = binding_state();
    state.events.close();
    state.signaling.close();
    state.log.close();
    state.device_changes.close();
    state.device_statuses.close();
    cleanup_video_buffer_internal();
}
