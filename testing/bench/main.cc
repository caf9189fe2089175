/// Runs the speed figures of all rooms.

#include "testing/bench/bench.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include <sys/wait.h>
#include <unistd.h>

#include <pj/log.h>

namespace {

struct measurement {
    const char* name;
    void (*measure)();
};

std::vector<measurement>& measurements()
{
    static std::vector<measurement> all;
    return all;
}

/// In a process of its own: some start an engine, and a process has one.
void run(const measurement& each)
{
    if (const pid_t process = fork()) {
        int status = 0;
        waitpid(process, &status, 0);
        if (status != 0)
            std::printf("%-56s FAILED\n", each.name);
        std::fflush(stdout);
        return;
    }
    pj_log_set_log_func([](int, const char*, int) {});  // only figures are printed
    pj_log_set_level(1);
    each.measure();
    std::fflush(stdout);
    std::_Exit(0);
}

}  // namespace

bench_registration::bench_registration(const char* name, void (*measure)())
{
    measurements().push_back({name, measure});
}

void bench_report(const char* what, double figure, bench_bound bound, double limit, const char* unit)
{
    const bool met = bound == bench_at_most ? figure <= limit : figure >= limit;
    std::printf("%-56s %12.2f %-9s %s %12.2f  %s\n", what, figure, unit,
                bound == bench_at_most ? "limit <=" : "limit >=", limit, met ? "ok" : "MISSED");
}

/// With an argument, only the measurements whose names contain it run.
int main(int argc, char** argv)
{
    for (const measurement& each : measurements()) {
        if (argc < 2 || std::strstr(each.name, argv[1]))
            run(each);
    }
}
