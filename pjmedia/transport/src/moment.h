#pragma once

/// When something last happened: told by one thread, read by any.

#include <atomic>

#include <pj/time.h>

class moment {
public:
    static constexpr uint32_t NEVER = UINT32_MAX;

    void mark()
    {
        const pj_timestamp now = pj_now();
        ticks_.store(now.u64, std::memory_order_relaxed);
    }
    void clear() { ticks_.store(0, std::memory_order_relaxed); }
    bool is_set() const { return ticks_.load(std::memory_order_relaxed) != 0; }

    pj_timestamp time() const
    {
        pj_timestamp time;
        time.u64 = ticks_.load(std::memory_order_relaxed);
        return time;
    }
    /// Milliseconds since then; NEVER when it has not happened.
    uint32_t age_ms() const
    {
        const pj_timestamp then = time();
        if (then.u64 == 0)
            return NEVER;
        return pj_msec_since(then);
    }
    /// It has happened, and less than so long ago.
    bool is_within_ms(uint32_t msec) const { return is_set() && age_ms() < msec; }

private:
    std::atomic<uint64_t> ticks_{0};
};
