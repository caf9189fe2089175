#pragma once

/// How long a thread may wait, in the time of pj_get_timestamp(): also what waits ends in time when a test moves the
/// clock.

#include <chrono>
#include <condition_variable>
#include <mutex>

#include <pj/sync.h>
#include <pj/types.h>

/// The end of a wait that begins now.
class pj_time_limit {
public:
    explicit pj_time_limit(std::chrono::nanoseconds wait);

    /// For how long to wait before asking again; 0 when the limit has passed. Without a test that is all that is left.
    std::chrono::nanoseconds stretch() const;

private:
    pj_timestamp end_;
};

/// Waits until `ready` holds, which is asked under the lock. False when the limit passed first.
template <class Ready>
bool pj_wait(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, const pj_time_limit& limit,
             Ready ready) PJ_UNCHECKED
{
    while (!ready()) {
        const std::chrono::nanoseconds stretch = limit.stretch();
        if (stretch == std::chrono::nanoseconds::zero())
            return false;
        changed.wait_for(lock, stretch);
    }
    return true;
}
