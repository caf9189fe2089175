/// Lets nobody wait for the sound server.

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <utility>

#include <ko/thread.h>
#include <pj/sync.h>

#include "audio_drivers.h"

namespace {

/// The sink or source of a direction, while somebody wants its sound.
class sound_gate {
public:
    explicit sound_gate(audio_frame_callback callback) : callback_(std::move(callback)) {}

    /// Once it is closed, no callback runs any more.
    void set_open(bool is_open)
    {
        // Waits for a callback that is under way, since pass() holds the same mutex; so a callback
        // must not stop or init its own direction, or it would wait for itself.
        const std::lock_guard lock(mutex_);
        is_open_ = is_open;
    }
    int32_t pass(void* frame, const audio_format& format)
    {
        const std::lock_guard lock(mutex_);
        // A closed gate answers -1 without touching the callback; a negative result is what
        // deliver() in capture_run takes as "not now".
        return is_open_ ? callback_(frame, format) : -1;
    }

private:
    const audio_frame_callback callback_;
    std::mutex mutex_;  ///< held while the callback runs
    bool is_open_ PJ_GUARDED_BY(mutex_) = false;
};

/// The driver and the thread that uses it, one operation after the other. It lives for as long as the last one takes.
class driver_thread {
public:
    using operation = std::function<void(audio_driver& driver)>;

    explicit driver_thread(std::shared_ptr<audio_driver> driver) : driver_(std::move(driver)) {}

    // Static with a shared pointer, because the detached thread keeps a copy of it and so holds
    // the object until run() returns.
    static void post(const std::shared_ptr<driver_thread>& self, operation next)
    {
        const std::lock_guard lock(self->mutex_);
        self->waiting_.push_back(std::move(next));
        // The thread starts with the first operation. If the start gives false, the operation
        // stays queued and the next post() tries again.
        if (!self->is_running_)
            self->is_running_ = ko_thread_start_detached([self] { self->run(); });
        self->changed_.notify_all();
    }

    /// What still waits is left out: the driver's own end, on its thread, stops everything.
    void end()
    {
        // Only sets the flag and does not join: an operation under way runs to its end on the
        // worker, while the caller goes on.
        const std::lock_guard lock(mutex_);
        is_over_ = true;
        changed_.notify_all();
    }

    // Reads the pointer without the lock. That holds because run() resets it only after end(),
    // which the decorator calls last of all.
    audio_driver& driver() { return *driver_; }

private:
    void run()
    {
        ko_thread_register_if_needed("sound_worker");
        std::unique_lock lock(mutex_);
        while (true) {
            changed_.wait(lock, [this]() PJ_UNDER(mutex_) { return is_over_ || !waiting_.empty(); });
            if (is_over_)
                break;
            // Taken out of the queue before the lock is released, so that post() may add to the
            // queue, and never waits, while the driver is busy.
            const operation next = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            next(*driver_);
            lock.lock();
        }
        lock.unlock();
        driver_.reset();  // whoever lets go of this object last must not wait for it
    }

    std::shared_ptr<audio_driver> driver_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<operation> waiting_ PJ_GUARDED_BY(mutex_);
    bool is_running_ PJ_GUARDED_BY(mutex_) = false;
    bool is_over_ PJ_GUARDED_BY(mutex_) = false;
};

// Answers each driver call at once and leaves the work to the driver thread. The gate and the
// state change immediately under mutex_, the matching driver operation is queued, and its result
// is dropped. DEVICE_OKAY therefore means "accepted": right after start_capture() the state is
// running, even if the worker has not yet reached the device.
class audio_worker_decorator : public audio_driver {
public:
    explicit audio_worker_decorator(std::shared_ptr<audio_driver> inner)
        : thread_(std::make_shared<driver_thread>(std::move(inner)))
    {
    }
    ~audio_worker_decorator() override
    {
        // With no operation, stop() just closes the gate, so no callback of the owner runs after
        // this destructor although the driver may live on for a while.
        stop(capture_, nullptr);
        stop(render_, nullptr);
        thread_->end();
    }

    int32_t init_capture(const std::string& id, const audio_format& format, audio_frame_callback sink) override
    {
        return init(capture_, id, format, std::move(sink), &audio_driver::init_capture);
    }
    int32_t init_render(const std::string& id, const audio_format& format, audio_frame_callback source) override
    {
        return init(render_, id, format, std::move(source), &audio_driver::init_render);
    }
    int32_t start_capture() override { return start(capture_, &audio_driver::start_capture); }
    int32_t stop_capture() override { return stop(capture_, &audio_driver::stop_capture); }
    int32_t start_render() override { return start(render_, &audio_driver::start_render); }
    int32_t stop_render() override { return stop(render_, &audio_driver::stop_render); }

    int32_t select_devices(const std::string& capture_id, const std::string& render_id) override
    {
        // Captures copies of both ids, as the caller's strings may be gone when the worker gets
        // here.
        post([=](audio_driver& driver) { driver.select_devices(capture_id, render_id); });
        return DEVICE_OKAY;
    }

    // Needs its answer at once, so it asks the driver on the caller's thread, beside whatever the
    // worker is doing.
    bool has_builtin_effect(audio_effect effect) override { return thread_->driver().has_builtin_effect(effect); }
    /// What is wanted of it: a device that fails is started anew inside.
    audio_driver_state get_capture_state() override { return state_of(capture_); }
    audio_driver_state get_render_state() override { return state_of(render_); }

private:
    // The gate is null until the first init; start() and stop() tell by this whether there is
    // anything to do.
    struct side {
        std::shared_ptr<sound_gate> gate;
        audio_driver_state state = kAudioDriverUninitialized;
    };
    using init_operation = int32_t (audio_driver::*)(const std::string&, const audio_format&, audio_frame_callback);
    using plain_operation = int32_t (audio_driver::*)();

    void post(driver_thread::operation next) { driver_thread::post(thread_, std::move(next)); }

    int32_t init(side& which, const std::string& id, const audio_format& format, audio_frame_callback callback,
                 init_operation operation)
    {
        // Held until the operation is queued, so that operations of several callers reach the
        // driver in the same order as their state changes.
        const std::lock_guard lock(mutex_);
        // The driver keeps the former callback until the worker runs the new init. Closing the old
        // gate silences it from now on.
        if (which.gate)
            which.gate->set_open(false);
        which.gate = std::make_shared<sound_gate>(std::move(callback));
        which.state = kAudioDriverInitialized;
        // The gate is captured by value: if a second init replaces which.gate before the worker
        // gets here, this operation still uses its own, closed one.
        post([=, gate = which.gate](audio_driver& driver) {
            (driver.*operation)(id, format,
                                [gate](void* frame, const audio_format& its) { return gate->pass(frame, its); });
        });
        return DEVICE_OKAY;
    }

    int32_t start(side& which, plain_operation operation)
    {
        const std::lock_guard lock(mutex_);
        if (!which.gate)
            return DEVICE_ISSUE_NONE_OF_A_DEVICE;
        // Opened before the driver is told to start, so that the first frame is not refused.
        which.gate->set_open(true);
        which.state = kAudioDriverRunning;
        post([=](audio_driver& driver) { (driver.*operation)(); });
        return DEVICE_OKAY;
    }

    int32_t stop(side& which, plain_operation operation)
    {
        const std::lock_guard lock(mutex_);
        if (!which.gate)
            return DEVICE_OKAY;
        // From here on no callback runs, though the device itself stops only when the worker gets
        // to it. The gate stays in place, so start() works again without a new init.
        which.gate->set_open(false);
        which.state = kAudioDriverInitialized;
        if (operation)
            post([=](audio_driver& driver) { (driver.*operation)(); });
        return DEVICE_OKAY;
    }

    audio_driver_state state_of(const side& which)
    {
        const std::lock_guard lock(mutex_);
        return which.state;
    }

    const std::shared_ptr<driver_thread> thread_;
    std::mutex mutex_;  ///< guards the next two
    side capture_;
    side render_;
};

}  // namespace

std::shared_ptr<audio_driver> audio_driver_worker_decorator_create(std::shared_ptr<audio_driver> inner)
{
    return std::make_shared<audio_worker_decorator>(std::move(inner));
}
