/// Watches one direction of the sound device.

#include <pjmedia/audio_health.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <pj/log.h>
#include <pj/time.h>

namespace {

constexpr char SENDER[] = "audio_health";
constexpr float SILENCE_DB = -120;

constexpr uint32_t SHORT_FREEZE_MS = 250;
constexpr uint32_t RECONNECT_FREEZE_MS = 5'000;
constexpr uint32_t LONG_FREEZE_MS = 20'000;

void count_callback(ko_audio_health* health)
{
    const pj_timestamp now = pj_now();
    const uint32_t gap = health->callback_count ? pj_elapsed_msec(&health->last_callback, &now) : 0;
    health->last_callback = now;
    health->callback_count++;
    health->short_freezes += gap >= SHORT_FREEZE_MS;
    health->reconnect_freezes += gap >= RECONNECT_FREEZE_MS;
    health->long_freezes += gap >= LONG_FREEZE_MS;
}

float power_db(const int16_t* samples, size_t count)
{
    float sum = 0;
    for (size_t i = 0; i < count; i++) {
        const float sample = static_cast<float>(samples[i]) / INT16_MAX;
        sum += sample * sample;
    }
    return sum > 0 ? std::max(20 * std::log10(std::sqrt(sum / static_cast<float>(count))), SILENCE_DB) : SILENCE_DB;
}

void measure_power(ko_audio_health* health, const int16_t* samples, size_t count)
{
    const float level = power_db(samples, count);
    const bool is_first_sound = health->average_power <= SILENCE_DB;
    health->average_power = is_first_sound ? level : static_cast<float>(0.9 * health->average_power + 0.1 * level);
    running_stat_add(&health->short_term_power, static_cast<int32_t>(level));
}

void report(ko_audio_health* health)
{
    const running_stat& recent = health->short_term_power;
    PJ_LOG(3, SENDER, "audio health %s: callback count %lld, avg pwr in dB %f short-term pwr in dB: avg %d min %d",
           health->is_mic ? "micProc" : "spkrProc:", static_cast<long long>(health->callback_count),
           static_cast<double>(health->average_power), recent.mean, recent.min);
    if (health->short_freezes || health->reconnect_freezes || health->long_freezes)
        PJ_LOG(3, SENDER, "ko_freeze_counts: short= %u, reconnect= %u, long= %u", health->short_freezes,
               health->reconnect_freezes, health->long_freezes);
    running_stat_add(&health->recent_power, static_cast<int32_t>(health->average_power));
    health->short_term_power = {};
}

/// Compares one field of the time alone. Where that begins again from 0, an interval may come out shorter.
bool is_due(int32_t last, int32_t now, uint32_t interval)
{
    return static_cast<uint32_t>(std::abs(now - last)) >= interval;
}

}  // namespace

void ko_freeze_counts(ko_audio_health* health, const int16_t* samples, size_t count)
{
    if (!health || !samples)
        return;
    pj_time_val now;
    pj_gettimeofday(&now);
    if (health->callback_count == 0)
        health->last_report_time = now;  // a device that was just opened is silent
    count_callback(health);
    if (is_due(health->last_power_time.msec, now.msec, health->power_interval_ms)) {
        measure_power(health, samples, count);
        health->last_power_time = now;
    }
    if (is_due(health->last_report_time.sec, now.sec, health->report_interval_sec)) {
        report(health);
        health->last_report_time = now;
    }
}
