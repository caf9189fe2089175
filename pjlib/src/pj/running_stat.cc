/// Mean, deviation and extremes of samples that are not kept.

#include <pj/running_stat.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include <pj/file.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

pj_status_t write_sample(const running_stat& stat, int32_t sample)
{
    pj_timestamp now;
    if (const pj_status_t status = pj_get_timestamp(&now); status != PJ_SUCCESS)
        return status;
    const std::array<int32_t, 2> record{static_cast<int32_t>(pj_elapsed_msec(&stat.start_time, &now)), sample};
    int64_t size = sizeof record;
    return pj_file_write(stat.sample_file, record.data(), &size);
}

void log_sample(running_stat* stat, int32_t sample)
{
    const pj_status_t status = write_sample(*stat, sample);
    if (status == PJ_SUCCESS)
        return;
    PJ_LOG(3, "math", "Logging to file failed with status %d. Closing file and stopping future logging.", status);
    pj_file_close(stat->sample_file);
    stat->sample_file = nullptr;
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
        log_sample(stat, sample);
}
