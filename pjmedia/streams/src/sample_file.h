#pragma once

/// Files with every sample of a statistic, for those who look at a call afterwards.

#include <pj/running_stat.h>

/// Begins a file of that name in the directory. The statistic writes to it until it is closed. With the time when it
/// was begun before, the file goes on.
pj_status_t sample_file_open(running_stat* stat, const char* directory, const char* name, pj_timestamp begun);
/// Nothing when there is none.
void sample_file_close(running_stat* stat);
