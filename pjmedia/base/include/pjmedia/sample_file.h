#pragma once

/// Files with every sample of a statistic, for those who look at a call afterwards.

#include <pj/running_stat.h>

enum pjmedia_sample_file : uint32_t {
#define PJMEDIA_SAMPLE_FILE(constant, name) constant,
#include <pjmedia/sample_files.def>
#undef PJMEDIA_SAMPLE_FILE
};

constexpr const char* PJMEDIA_SAMPLE_FILE_NAMES[] = {
#define PJMEDIA_SAMPLE_FILE(constant, name) name,
#include <pjmedia/sample_files.def>
#undef PJMEDIA_SAMPLE_FILE
};

/// Begins the file in the directory. The statistic writes to it until it is closed. With the time when it was begun
/// before, the file goes on.
pj_status_t sample_file_open(running_stat* stat, const char* directory, pjmedia_sample_file file,
                             pj_timestamp begun = {});
/// Nothing when there is none.
void sample_file_close(running_stat* stat);
