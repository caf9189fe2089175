/// Mean, deviation and extremes of samples that are not kept.

#include <pj/running_stat.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include <pj/disk.h>
#include <pj/time.h>

namespace {

void log_sample(const running_stat& stat, int32_t sample)
{
    const pj_timestamp now = pj_now();
    const std::array<int32_t, 2> record{static_cast<int32_t>(pj_elapsed_msec(&stat.start_time, &now)), sample};
    pj_disk_file_write(stat.sample_file, record.data(), sizeof record);
}

int32_t rounded(double mean)
{
    using limits = std::numeric_limits<int32_t>;
    return static_cast<int32_t>(std::clamp<double>(std::floor(mean + 0.5), limits::min(), limits::max()));
}

}  // namespace

void running_stat_add(running_stat* stat, int32_t sample)
{
    stat->min = stat->count == 0 ? sample : std::min(stat->min, sample);
    stat->max = stat->count == 0 ? sample : std::max(stat->max, sample);
    stat->last = sample;
    stat->sum = static_cast<int32_t>(static_cast<uint32_t>(stat->sum) + static_cast<uint32_t>(sample));
    ++stat->count;

    const float value = static_cast<float>(sample);
    const float delta = value - stat->float_mean;
    stat->float_mean += delta / static_cast<float>(stat->count);
    stat->mean = rounded(stat->float_mean);
    stat->variance_accumulator += std::trunc((value - stat->float_mean) * delta);

    if (stat->sample_file)
        log_sample(*stat, sample);
}
