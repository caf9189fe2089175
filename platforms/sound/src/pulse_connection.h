#pragma once

/// The process's connection to the sound server.
///
/// The library calls back on a thread of its own, with its lock held: nothing waits there, and no lock is taken there
/// that anybody holds while he calls the library.

#include <condition_variable>
#include <functional>
#include <mutex>

#include <pulse/pulseaudio.h>

#include <ko/device_issues.h>
#include <pj/time_limit.h>

device_error device_error_from_pulse(int code);

class pulse_connection {
public:
    pulse_connection();
    ~pulse_connection();
    pulse_connection(const pulse_connection&) = delete;
    pulse_connection& operator=(const pulse_connection&) = delete;

    /// Calls back, on the library's thread, when the connection is ready or lost. When it is already, at once.
    void listen(std::function<void(pa_context* context)> on_change);

    /// Connects anew when the connection was lost: a lost one never comes back by itself.
    void renew_if_lost();
    /// Waits while it connects. An error when there is no connection.
    device_error wait_until_ready(const pj_time_limit& limit);

    /// The library's lock; for calls from all other threads.
    class guard {
    public:
        explicit guard(pulse_connection& connection) : loop_(connection.loop_) { pa_threaded_mainloop_lock(loop_); }
        ~guard() { pa_threaded_mainloop_unlock(loop_); }
        guard(const guard&) = delete;
        guard& operator=(const guard&) = delete;

    private:
        pa_threaded_mainloop* loop_;
    };
    /// Under the lock.
    pa_context* context() { return context_; }

private:
    void connect();
    void drop_context();
    void on_state();
    void tell_listener();

    pa_threaded_mainloop* const loop_;  ///< its lock guards the next two
    pa_context* context_ = nullptr;
    std::function<void(pa_context*)> on_change_;

    std::mutex mutex_;  ///< guards the next two
    std::condition_variable settled_;
    enum { CONNECTING, READY, LOST } state_ = CONNECTING;
    device_error error_;
};
