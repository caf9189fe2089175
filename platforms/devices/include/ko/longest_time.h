#pragma once

/// Measures something again and again, and keeps the longest time.

#include <algorithm>
#include <cstdint>

#include <pj/time.h>

class longest_time {
public:
    void start() { started_ = pj_now(); }
    void clear() { started_.u64 = 0; }
    /// Nothing when it was not started.
    void stop()
    {
        if (started_.u64 == 0)
            return;
        const pj_timestamp now = pj_now();
        msec_ = std::max(msec_, pj_elapsed_msec64(&started_, &now));
        clear();
    }
    uint64_t msec() const { return msec_; }

private:
    pj_timestamp started_;
    uint64_t msec_ = 0;
};
