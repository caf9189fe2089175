#pragma once

/// What happens to microphone and speaker during a call: how long their operations take, and what went wrong.

#include <cstdint>
#include <mutex>

#include <ko/longest_time.h>
#include <pj/sync.h>

/// Times are the longest ones, in milliseconds.
struct mic_speaker_figures {
    uint64_t issues = 0;      ///< flags of all results
    uint64_t last_issue = 0;  ///< those of the last start of each, and of the last switch of active ones
    uint16_t switch_count = 0;
    uint64_t switch_duration = 0;
    bool permission = false;  ///< a start was not refused for want of rights
    uint64_t mic_start_duration = 0;
    uint64_t mic_stop_duration = 0;
    uint64_t speaker_start_duration = 0;
    uint64_t speaker_stop_duration = 0;
    uint64_t first_output_duration = 0;  ///< from a start or switch until the speaker asks for sound
};

/// Results are device_issue codes. Any thread.
class mic_speaker_stats {
public:
    void on_mic_start_begin();
    void on_mic_start_done(int32_t result);
    void on_mic_stop_begin();
    void on_mic_stop_done(int32_t result);
    void on_speaker_start_begin();
    void on_speaker_start_done(int32_t result);
    void on_speaker_stop_begin();
    void on_speaker_stop_done(int32_t result);
    void on_switch_begin();
    void on_switch_done(int32_t result, bool any_active);
    /// Each time that the speaker asks for sound.
    void on_output();
    void record_issue(int32_t issue);

    mic_speaker_figures figures();

private:
    void await_output(int32_t result) PJ_UNDER(mutex_);
    void keep_permission(int32_t result) PJ_UNDER(mutex_);

    std::mutex mutex_;
    mic_speaker_figures counted_ PJ_GUARDED_BY(mutex_);  ///< without the times and the last issues
    longest_time mic_start_ PJ_GUARDED_BY(mutex_);
    longest_time mic_stop_ PJ_GUARDED_BY(mutex_);
    longest_time speaker_start_ PJ_GUARDED_BY(mutex_);
    longest_time speaker_stop_ PJ_GUARDED_BY(mutex_);
    longest_time switch_ PJ_GUARDED_BY(mutex_);
    longest_time first_output_ PJ_GUARDED_BY(mutex_);
    uint64_t mic_last_issue_ PJ_GUARDED_BY(mutex_) = 0;
    uint64_t speaker_last_issue_ PJ_GUARDED_BY(mutex_) = 0;
    uint64_t switch_last_issue_ PJ_GUARDED_BY(mutex_) = 0;
};
