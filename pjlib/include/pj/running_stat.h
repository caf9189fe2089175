#pragma once

/// Statistics of integer samples in constant time per sample, without keeping the samples.

#include <pj/types.h>

struct pj_disk_file;

/// Part of its owner's record, and guarded by the owner's lock. All zero is a statistic without samples.
struct running_stat {
    int32_t count = 0;
    int32_t max = 0;
    int32_t min = 0;
    int32_t last = 0;
    int32_t mean = 0;  ///< `float_mean` rounded
    int32_t sum = 0;   ///< wraps
    float float_mean = 0;
    double variance_accumulator = 0;  ///< sum of the squared deviations
    pj_disk_file* sample_file = nullptr;
    pj_timestamp start_time;  ///< time origin of the sample file
};

/// Adds a sample. With a sample file, also appends two 32-bit integers to it: the milliseconds since `start_time`, and
/// the sample.
void running_stat_add(running_stat* stat, int32_t sample);
