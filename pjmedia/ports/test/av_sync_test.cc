/// Pictures in step with their sound.

#include "av_sync.h"

#include <string>

#include <gtest/gtest.h>

namespace {

/// p play, P play although early, w wait, 1 to 9 so many are left out before the next picture, F frozen too long.
std::string name_of(const av_sync_step& step)
{
    switch (step.action) {
        case av_sync_action::play:
            return "p";
        case av_sync_action::play_early:
            return "P";
        case av_sync_action::wait:
            return "w";
        case av_sync_action::discard:
            return std::to_string(step.discard);
        default:
            return "F";
    }
}

}  // namespace

TEST(AvSync, WaitsForTheSoundAndCatchesUpWithIt)
{
    struct {
        const char* what;
        int32_t ahead_ms;
        int64_t since_render_ms;
        int32_t delay_ms;
        uint32_t frame_usec;
        const char* steps;
    } const cases[] = {
        {"as far apart as they may be", 600, 30, -1, 33'333, "pppp"},
        {"ahead: every second picture", 900, 30, -1, 33'333, "wPwPwP"},
        {"further ahead than pictures can wait", 1'501, 30, -1, 33'333, "pppp"},
        {"behind: one more each time", -900, 30, -1, 33'333, "1111"},
        {"far behind", -3'000, 30, -1, 33'333, "2222"},
        {"behind, but the picture stands still", -900, 300, -1, 33'333, "FFFF"},
        {"slow pictures: all at once", -3'000, 30, -1, 1'000'000, "2222"},
        {"less than a frame apart", 900, 30, -1, 1'000'000, "pppp"},
        {"the delay makes up for it", -900, 30, 500, 33'333, "pppp"},
        {"the delay adds to it", 300, 30, 400, 33'333, "wPwP"},
        {"with a clock of their own", -3'600'000, 30, -1, 33'333, "pppp"},
        // 567 ms + 33 are 18 whole frames, which go up by another one, beyond the threshold.
        {"rounded up to the next frame", 33, 30, 567, 20'000, "wPwP"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        av_sync sync = {.frame_usec = c.frame_usec, .delay_ms = c.delay_ms};
        std::string steps;
        for (size_t i = 0; i < std::string_view(c.steps).size(); ++i)
            steps += name_of(av_sync_next(&sync, c.ahead_ms, c.since_render_ms));
        EXPECT_EQ(steps, c.steps);
    }
}
