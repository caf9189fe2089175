#pragma once

/// Speed figures of a codec beside the bare library.

#include <algorithm>
#include <ctime>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

inline double clock_microseconds(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
}
/// Microseconds that the calling thread has worked: others on the machine don't count.
inline double thread_microseconds()
{
    return clock_microseconds(CLOCK_THREAD_CPUTIME_ID);
}
/// The same of all threads of the process, also of those that ended.
inline double process_microseconds()
{
    return clock_microseconds(CLOCK_PROCESS_CPUTIME_ID);
}

/// Compares two ways to work through the same pictures. They take turns at each picture, so that both meet the same
/// state of the machine, and the best of several rounds counts for each picture. `begin` makes both start the film
/// anew, the others get the number of the picture. Gives the microseconds per picture of each.
template <class Begin, class Ours, class Theirs>
std::pair<double, double> bench_turns(int rounds, int pictures, Begin&& begin, Ours&& ours, Theirs&& theirs)
{
    std::vector<double> our_best(pictures, std::numeric_limits<double>::max()), their_best = our_best;
    const auto measure = [](double& best, auto&& work, int picture) {
        const double start = thread_microseconds();
        work(picture);
        best = std::min(best, thread_microseconds() - start);
    };
    for (int round = 0; round < rounds; ++round) {
        begin();
        for (int picture = 0; picture < pictures; ++picture) {
            // Whoever comes second finds the way paved.
            if (round % 2 == 0)
                measure(our_best[picture], ours, picture);
            measure(their_best[picture], theirs, picture);
            if (round % 2 == 1)
                measure(our_best[picture], ours, picture);
        }
    }
    const auto mean = [&](const std::vector<double>& times) {
        return std::accumulate(times.begin(), times.end(), 0.0) / pictures;
    };
    return {mean(our_best), mean(their_best)};
}
