/// Files with every sample of a statistic.

#include <pjmedia/sample_file.h>

#include <string>
#include <utility>

#include <pj/disk.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

// Opens and closes the file to which a running statistic's samples go. The file and its start time
// are kept in the statistic itself.
constexpr char SENDER[] = "math.h";

}  // namespace

pj_status_t sample_file_open(running_stat* stat, const char* directory, pjmedia_sample_file file, pj_timestamp begun)
{
    if (!directory || !*directory) {
        PJ_LOG(4, SENDER, "Logging to file failed because no directory given.");
        return PJ_EINVAL;
    }
    // A nonzero begun continues an earlier recording and keeps its start time; zero starts from
    // now.
    const bool goes_on = begun.u64 != 0;
    stat->start_time = goes_on ? begun : pj_now();
    stat->sample_file =
        pj_disk_file_open((std::string(directory) + "/" + PJMEDIA_SAMPLE_FILE_NAMES[file]).c_str(), goes_on);
    return stat->sample_file ? PJ_SUCCESS : PJ_ETOOMANY;
}

void sample_file_close(running_stat* stat)
{
    // Clearing the pointer first makes a second close do nothing.
    if (pj_disk_file* const file = std::exchange(stat->sample_file, nullptr))
        pj_disk_file_close(file);
}
