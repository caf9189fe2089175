#pragma once

/// A way through a network that carries so much and no more: what is sent faster waits.

#include <algorithm>
#include <chrono>
#include <functional>
#include <vector>

#include <pj/time.h>
#include <testing/test_clock.h>

/// Microseconds of the clock that tests move.
inline int64_t clock_us()
{
    const pj_timestamp origin;
    const pj_timestamp now = pj_now();
    return static_cast<int64_t>(pj_elapsed_usec_double(&origin, &now));
}

/// What will happen, and when.
class simulated_network {
public:
    void at(int64_t time_us, std::function<void()> what) { due_.push_back({time_us, std::move(what)}); }
    /// Lets time pass in steps of a millisecond, with `each_step` in between.
    void run(std::chrono::milliseconds time, const std::function<void()>& each_step)
    {
        for (const int64_t end = clock_us() + std::chrono::microseconds(time).count(); clock_us() < end;) {
            let_time_pass(std::chrono::milliseconds(1));
            deliver();
            each_step();
        }
    }

private:
    struct event {
        int64_t time_us;
        std::function<void()> what;
    };

    void deliver()
    {
        const int64_t now = clock_us();
        const auto later = std::stable_partition(due_.begin(), due_.end(), [&](auto& e) { return e.time_us <= now; });
        std::vector<event> happens(std::move_iterator(due_.begin()), std::move_iterator(later));
        due_.erase(due_.begin(), later);
        std::ranges::stable_sort(happens, {}, &event::time_us);
        for (event& e : happens)
            e.what();
    }

    std::vector<event> due_;
};

struct simulated_way {
    int64_t bitrate = 10'000'000;
    int64_t delay_us = 20'000;
    int64_t free_at = 0;

    /// When the datagram arrives.
    int64_t send(size_t size)
    {
        free_at = std::max(free_at, clock_us()) + static_cast<int64_t>(size) * 8'000'000 / bitrate;
        return free_at + delay_us;
    }
};
