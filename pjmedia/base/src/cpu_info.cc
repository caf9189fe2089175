/// Asks the system for its processors.

#include <pjmedia/utils/cpu_info.h>

#include <algorithm>
#include <thread>

#include <pj/log.h>

namespace {

// The count is queried and logged once, on the first call, and then kept; a system that reports 0
// counts as one core.
int cpu_core_count_query()
{
    const int count = std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
    PJ_LOG(3, "cpu_info", "Available number of cores: %d", count);
    return count;
}

}  // namespace

int cpu_core_count()
{
    static const int count = cpu_core_count_query();
    return count;
}
