#pragma once

/// One way from the engine's threads to a callback in script: records wait in a queue, and a wake-up of the host's
/// event loop has them delivered on the JavaScript thread.

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include <nan.h>

/// Calls a function of script from the event loop, or while script cleans up. What it throws goes to the host, like any
/// uncaught exception, and the caller goes on.
void call_script(v8::Local<v8::Function> function, int argc, v8::Local<v8::Value> argv[]);

/// What doesn't depend on the kind of record. All of it for the JavaScript thread but `has_callback`.
class js_callback_channel {
public:
    js_callback_channel() = default;
    js_callback_channel(const js_callback_channel&) = delete;
    js_callback_channel& operator=(const js_callback_channel&) = delete;

    /// False, and the channel stays as it is, when it is open.
    bool open(uv_loop_t* loop, uv_async_cb flush);
    /// Forgets the callback; from then on nothing is queued. Records that wait are delivered to the next callback, once
    /// the channel is open again.
    void close();

    /// Keeps any value; only functions are called.
    void set_callback(v8::Local<v8::Value> value);
    /// Any thread.
    bool has_callback() const { return has_callback_; }
    /// No mutex is held meanwhile. It may close the channel, open it, and change its callback.
    void call(int argc, v8::Local<v8::Value> argv[]);

protected:
    /// With the mutex held. Several wake-ups before the event loop's next turn are one.
    void wake_up();

    std::mutex mutex_;  ///< guards the handle, `has_records_`, and the queue of the channel
    bool has_records_ = false;

private:
    uv_async_t* handle_ = nullptr;  ///< a new one each time; its close operation frees it
    std::atomic<bool> has_callback_ = false;
    Nan::Global<v8::Value> callback_;
};

template <class Record>
class js_channel : public js_callback_channel {
public:
    /// Any thread. False, and the record left as it is, when no callback is registered.
    bool post(Record&& record)
    {
        std::lock_guard lock(mutex_);
        if (!has_callback())
            return false;
        queue_.push_back(std::move(record));
        has_records_ = true;
        wake_up();
        return true;
    }

    /// These take the place of all that wait. Without a callback none does.
    void restart(std::deque<Record> records)
    {
        std::lock_guard lock(mutex_);
        queue_ = has_callback() ? std::move(records) : std::deque<Record>();
        has_records_ = !queue_.empty();
        wake_up();
    }

    /// How many records wait.
    size_t size()
    {
        std::lock_guard lock(mutex_);
        return queue_.size();
    }

    /// Delivers so many records, eldest first. When the callback goes meanwhile, the others wait for the next one.
    template <class Deliver>
    void deliver(size_t count, Deliver deliver_record)
    {
        for (; count > 0; count--) {
            std::optional<Record> record = take();
            if (!record)
                return;
            deliver_record(std::move(*record));
        }
    }

private:
    std::optional<Record> take()
    {
        std::lock_guard lock(mutex_);
        if (!has_callback() || queue_.empty())
            return std::nullopt;
        std::optional<Record> record = std::move(queue_.front());
        queue_.pop_front();
        has_records_ = !queue_.empty();
        return record;
    }

    std::deque<Record> queue_;
};
