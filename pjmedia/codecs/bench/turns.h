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
            // Whoever comes second finds the way paved.
            const bool theirs_first = round % 2;
            const auto start = clock::now();
            theirs_first ? theirs(picture) : ours(picture);
            const auto middle = clock::now();
            theirs_first ? ours(picture) : theirs(picture);
            const auto end = clock::now();
            best[theirs_first][picture] = std::min<microseconds>(best[theirs_first][picture], middle - start);
            best[!theirs_first][picture] = std::min<microseconds>(best[!theirs_first][picture], end - middle);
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
