#pragma once

/// Calls a function again and again, on a thread of its own.

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include <pj/time_limit.h>

/// Runs from its construction to its end; never, when the system has no thread left. Its times are those of
/// pj_get_timestamp().
class periodic_timer {
public:
    periodic_timer(std::function<void()> callback, std::chrono::milliseconds period,
                   std::chrono::milliseconds initial_delay);
    /// Waits for a callback that runs, and then there is no other: the callback must not end its own timer, nor wait
    /// for a lock that is held here.
    ~periodic_timer();
    periodic_timer(const periodic_timer&) = delete;
    periodic_timer& operator=(const periodic_timer&) = delete;

private:
    void run(pj_time_limit next);

    const std::function<void()> callback_;
    const std::chrono::milliseconds period_;
    std::mutex mutex_;  ///< guards is_over_
    std::condition_variable changed_;
    bool is_over_ = false;
    std::thread thread_;
};
