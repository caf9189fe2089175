#pragma once

/// What happens to the camera during a call: how long its operations take, and what went wrong.

#include <cstdint>
#include <mutex>

#include <ko/longest_time.h>
#include <pj/sync.h>

/// Times are the longest ones, in milliseconds.
struct camera_figures {
    uint64_t formats = 0;     ///< capability bits of the pixel formats that the camera has
    uint64_t issues = 0;      ///< flags of all statuses
    uint64_t last_issue = 0;  ///< the flag of the last start, or of the last switch of an active camera
    bool permission = false;  ///< a start was not refused for want of rights
    uint64_t start_duration = 0;
    uint64_t start_failure_duration = 0;  ///< from a failed start to the next operation
    uint64_t stop_duration = 0;
    uint16_t stop_failure_count = 0;
    uint64_t switch_duration = 0;
    uint64_t switch_failure_duration = 0;
    uint16_t switch_count = 0;
    uint64_t first_frame_duration = 0;  ///< from a start or switch to the first picture
};

/// Statuses are device_issue codes. Any thread.
class camera_stats {
public:
    void on_start_begin();
    void on_start_done(int32_t status);
    void on_stop_begin();
    void on_stop_done(int32_t status);
    void on_switch_begin();
    void on_switch_done(int32_t status, bool is_active);
    void on_frame();
    void record_issue(int32_t status);
    void set_formats(uint64_t formats);

    camera_figures figures() const;

private:
    void end_failure() PJ_UNDER(mutex_);

    mutable std::mutex mutex_;
    camera_figures counted_ PJ_GUARDED_BY(mutex_);  ///< without the times
    longest_time start_ PJ_GUARDED_BY(mutex_);
    longest_time stop_ PJ_GUARDED_BY(mutex_);
    longest_time switch_ PJ_GUARDED_BY(mutex_);
    longest_time start_failure_ PJ_GUARDED_BY(mutex_);
    longest_time switch_failure_ PJ_GUARDED_BY(mutex_);
    longest_time first_frame_ PJ_GUARDED_BY(mutex_);
};
