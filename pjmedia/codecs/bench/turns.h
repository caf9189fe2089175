#pragma once

/// Compares two ways to work through the same pictures. They take turns at each picture, so that both meet the same
/// state of the machine, and the best of several rounds counts for each picture.

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

/// Microseconds per picture of each. `begin` makes both start the film anew; the others get the number of the picture.
template <class Begin, class Ours, class Theirs>
std::pair<double, double> bench_turns(int rounds, int pictures, Begin&& begin, Ours&& ours, Theirs&& theirs)
{
    using clock = std::chrono::steady_clock;
    using microseconds = std::chrono::duration<double, std::micro>;
    std::vector<microseconds> best[2];
    for (auto& each : best)
        each.assign(pictures, microseconds::max());
    for (int round = 0; round < rounds; ++round) {
        begin();
        for (int picture = 0; picture < pictures; ++picture) {
            const auto start = clock::now();
            ours(picture);
            const auto middle = clock::now();
            theirs(picture);
            best[0][picture] = std::min<microseconds>(best[0][picture], middle - start);
            best[1][picture] = std::min<microseconds>(best[1][picture], clock::now() - middle);
        }
    }
    const auto mean = [&](const std::vector<microseconds>& times) {
        double sum = 0;
        for (const microseconds& each : times)
            sum += each.count();
        return sum / pictures;
    };
    return {mean(best[0]), mean(best[1])};
}
