/// Files with every sample of a statistic.

#include "sample_file.h"

#include <utility>

#include <pj/file.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>

namespace {

// Opens and closes the file behind a running statistic, whose handle and start time are the only
// state shared between the two calls.
constexpr char SENDER[] = "math.h";

}  // namespace

pj_status_t sample_file_open(running_stat* stat, pj_pool_t* pool, const char* directory, const char* name,
                             pj_timestamp begun)
{
    if (!directory || !*directory) {
        PJ_LOG(4, SENDER, "Logging to file failed because no directory given.");
        return PJ_EINVAL;
    }
    const char* path = pj_str_util_path_join(pool, directory, name);
    if (!path)
        return PJ_ENOMEM;
    // A zero time begins a new recording with the present as its start; any other time is kept as
    // the start, and the file is opened for appending.
    const bool goes_on = begun.u64 != 0;
    stat->start_time = goes_on ? begun : pj_now();
    const pj_status_t status =
        pj_file_open(pool, path, goes_on ? PJ_O_WRONLY | PJ_O_APPEND : PJ_O_WRONLY, &stat->sample_file);
    if (status != PJ_SUCCESS)
        PJ_LOG(4, SENDER, "Logging to file failed because could not open %s.", path);
    return status;
}

pj_status_t sample_file_close(running_stat* stat)
{
    // The handle is cleared before closing, so a second call finds none and succeeds.
    pj_file_t* file = std::exchange(stat->sample_file, nullptr);
    return file ? pj_file_close(file) : PJ_SUCCESS;
}
