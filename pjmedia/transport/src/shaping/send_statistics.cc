/// How far the streams of a call keep to the estimator's target.

#include "shaping/send_statistics.h"

#include <algorithm>
#include <cstdlib>

#include <pj/time.h>

namespace {

constexpr int64_t DEVIATIONS[] = {10, 20, 40};                          ///< in %, those of the counters
constexpr uint32_t DISTANCES_MS[] = {1000, 5000, 10000, 15000, 30000};  ///< the same
constexpr int64_t STREAK_DEVIATION = 5;

}  // namespace

void send_statistics::add(size_t bytes, uint32_t target_bitrate, const pj_timestamp& now)
{
    if (window_.start.u64 == 0)
        window_.start = last_overshoot_ = now;
    if (pj_elapsed_msec64(&window_.start, &now) >= interval_ms_) {
        if (window_.samples == 0)
            return;  // windows without a length
        judge_window(now);
        window_ = {.start = now};
    }
    window_.bytes += bytes;
    window_.target_sum += target_bitrate;
    ++window_.samples;
}

void send_statistics::judge_window(const pj_timestamp& now)
{
    const uint64_t target = window_.target_sum / window_.samples;
    const auto expected = static_cast<int64_t>(interval_ms_ * target / 1000);  // bits
    if (expected == 0)
        return;
    const int64_t excess = static_cast<int64_t>(window_.bytes * 8) - expected;
    const int64_t percent = std::abs(excess) * 100 / expected;

    uint32_t* counters = excess > 0 ? counts_.over : counts_.under;
    for (size_t i = 0; i < std::size(DEVIATIONS) && percent >= DEVIATIONS[i]; ++i)
        ++counters[i];

    if (excess > 0 && percent >= STREAK_DEVIATION)
        count_overshoot(now);
    else
        end_streak();
}

void send_statistics::count_overshoot(const pj_timestamp& now)
{
    const uint32_t distance_ms = pj_elapsed_msec(&last_overshoot_, &window_.start);
    if (!is_in_streak_ && had_streak_)
        counts_.gap_total_ms += distance_ms;
    is_in_streak_ = had_streak_ = true;
    streak_ms_ += pj_elapsed_msec(&window_.start, &now);

    for (size_t i = 0; i < std::size(DISTANCES_MS); ++i)
        counts_.over_within[i] += distance_ms <= DISTANCES_MS[i];
    last_overshoot_ = now;
}

void send_statistics::end_streak()
{
    if (!is_in_streak_)
        return;
    counts_.streak_total_ms += streak_ms_;
    counts_.longest_streak_ms = std::max(counts_.longest_streak_ms, streak_ms_);
    ++counts_.streak_count;
    is_in_streak_ = false;
    streak_ms_ = 0;
}

void send_statistics::reset_streaks()
{
    counts_.streak_count = counts_.streak_total_ms = counts_.longest_streak_ms = counts_.gap_total_ms = 0;
    had_streak_ = false;
}
