#pragma once

/// Watches one direction of the sound device: gaps between its callbacks, and how loud the sound is.

#include <pj/running_stat.h>
#include <pj/types.h>

/// Its owner guards it.
struct ko_audio_health {
    bool is_mic = false;
    uint32_t power_interval_ms = 0;    ///< how often the power is measured
    uint32_t report_interval_sec = 0;  ///< how often it is logged and goes into the two lasting statistics

    float average_power = -120;     ///< dB, smoothed; silence until there is sound
    running_stat short_term_power;  ///< dB, since the last report
    uint64_t callback_count = 0;
    pj_timestamp last_callback;
    uint32_t short_freezes = 0;      ///< gaps of 250 ms and more
    uint32_t reconnect_freezes = 0;  ///< of 5 s and more; they count as short ones too
    uint32_t long_freezes = 0;       ///< of 20 s and more
    pj_time_val last_power_time;
    pj_time_val last_report_time;

    running_stat recent_power;  ///< the same, since pjmedia_snd_port_reset_stat()
};

/// Takes note of one callback and its samples, which stay as they are.
void ko_freeze_counts(ko_audio_health* health, const int16_t* samples, size_t count);
