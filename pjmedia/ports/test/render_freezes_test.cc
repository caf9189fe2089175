/// Pictures that stood still.

#include "render_freezes.h"

#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <ko/system_context.h>

using testing::ElementsAre;

namespace {

// Checks how gaps between rendered pictures turn into freeze figures. A case is a list of moments,
// which figures replays into a render_history and a statistics struct. The tests then read that
// struct, or pass both on to total_freeze_time and is_rendering_healthy; count_ltr_freeze is fed
// by hand instead, without a replay. Times are milliseconds on a made-up clock, so nothing waits.
struct moment {
    int64_t at = 0;
    bool is_question = false;  ///< no picture: someone asks for the figures
};

struct figures {
    render_history history;
    pjmedia_vid_port_stat stat;

    explicit figures(const std::vector<moment>& moments)
    {
        for (const moment& each : moments) {
            // The gap is measured from last_render, so that may move on only after the call; set
            // before, it would make the gap zero. A question leaves it alone, because the old
            // picture still stands.
            count_freeze(&history, &stat, each.at, !each.is_question);
            if (!each.is_question)
                history.last_render = each.at;
        }
    }
};

std::vector<uint32_t> list(const uint32_t (&values)[4])
{
    return {std::begin(values), std::end(values)};
}

}  // namespace

TEST(RenderFreezes, AreSortedByTheirLength)
{
    struct {
        const char* what;
        std::vector<moment> moments;
        uint32_t freezes;
        // A freeze adds its whole length to each entry whose limit it reaches: 700 ms fills only
        // the first, 2'500 ms the first three. So "two" gives 700 + 1'100 = 1'800 and then 1'100.
        std::vector<uint32_t> by_length;
        // These spans start at time 0, not at the first picture: of a freeze from 1'500 to 2'500
        // only 500 ms lie within the first 2 s.
        std::vector<uint32_t> early;  ///< in the first 2, 4, 8 and 16 s
    } const cases[] = {
        {"none", {{100}, {500}, {999}}, 0, {0, 0, 0, 0}, {0, 0, 0, 0}},
        {"before the first picture", {{600, true}, {5'000}}, 0, {0, 0, 0, 0}, {0, 0, 0, 0}},
        {"short", {{20'000}, {20'700}}, 1, {700, 0, 0, 0}, {0, 0, 0, 0}},
        {"long", {{20'000}, {22'500}}, 1, {2'500, 2'500, 2'500, 0}, {0, 0, 0, 0}},
        {"two", {{20'000}, {20'700}, {21'800}}, 2, {1'800, 1'100, 0, 0}, {0, 0, 0, 0}},
        {"across the end of the first window", {{1'500}, {2'500}}, 1, {1'000, 1'000, 0, 0}, {500, 1'000, 1'000, 1'000}},
        {"asked about meanwhile",
         {{1'500}, {2'200, true}, {2'300, true}, {2'500}},
         1,
         {1'000, 1'000, 0, 0},
         {500, 1'000, 1'000, 1'000}},
        {"not over", {{20'000}, {21'200, true}}, 1, {1'200, 1'200, 0, 0}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const figures after(c.moments);
        EXPECT_EQ(after.stat.freezes, c.freezes);
        EXPECT_EQ(list(after.stat.freeze_ms), c.by_length);
        EXPECT_EQ(list(after.stat.early_freeze), c.early);
    }
}

TEST(RenderFreezes, TellTheTimeFromOneToTheNext)
{
    const figures after({{1'000}, {2'000}, {5'000}, {5'700, true}, {6'000}, {20'000}, {21'000}});

    EXPECT_EQ(after.stat.freeze_gap_sum, 3'000 + 1'000 + 14'000 + 1'000);
    // Five freezes leave four gaps, and the counts are cumulative: the gaps of 1, 1 and 3 s are in
    // all entries, that of 14 s only in the last.
    EXPECT_THAT(after.stat.freeze_gaps, ElementsAre(3, 3, 4));
}

TEST(RenderFreezes, CountTheOneThatStillLasts)
{
    const figures after({{1'000}, {1'700}, {10'000}, {10'600, true}});
    const auto total = [&](int64_t now, uint32_t half_seconds) {
        return total_freeze_time(after.history, after.stat, now, half_seconds);
    };
    // The question at 10'600 has already put 600 ms of the lasting freeze into the figures, yet it
    // must count as 900 and not as 600 + 900.
    EXPECT_EQ(total(10'900, 1), 700 + 8'300 + 900);
    EXPECT_EQ(total(10'900, 2), 8'300);
    // A limit is met by equality: 1'000 ms are two half seconds, while the 900 ms above were not.
    EXPECT_EQ(total(11'000, 2), 8'300 + 1'000);
    EXPECT_EQ(total(14'000, 8), 8'300 + 4'000);
    EXPECT_EQ(total(14'000, 3), 0);
    EXPECT_EQ(total_freeze_time({}, {}, 14'000, 1), 0);
}

TEST(RenderFreezes, WhileThePeerSwitchesStreamsAreCountedApart)
{
    struct {
        const char* what;
        ltr_window window;
        std::vector<uint32_t> by_length;
        int64_t new_ms = 2'500;
    } const cases[] = {
        {"began in the window", {9'000, 11'000}, {2'500, 2'500, 2'500, 0}},
        {"began before it", {11'000, 12'000}, {1'500, 1'500, 0, 0}},
        {"began after it", {8'000, 9'000}, {0, 0, 0, 0}},
        {"over before it", {13'000, 14'000}, {0, 0, 0, 0}},
        {"asked about after 0.7 s", {9'000, 11'000}, {1'800, 2'500, 2'500, 0}, 1'800},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        pjmedia_vid_port_stat stat;
        // The freeze lasted from 10'000 to 12'500. One that began before the window counts only
        // from the window's start, so 11'000 leaves 1'500 ms.
        count_ltr_freeze(&stat, {.gap_ms = 2'500, .new_ms = c.new_ms}, c.window, 12'500);
        EXPECT_EQ(list(stat.ltr_freeze_ms), c.by_length);
    }
}

TEST(RenderFreezes, ManyOfThemAreUnhealthy)
{
    // Five seconds at 0.3 freezes a second allow 1.5 of them, so a second one is too many.
    constexpr ko_video_quality_query QUERY = {.window_ms = 5'000, .min_gap_ms = 1'000, .max_freezes_per_sec = 0.3F};
    struct {
        const char* what;
        std::vector<moment> moments;
        int64_t now;
        ko_video_quality_query query;
        bool is_healthy;
    } const cases[] = {
        {"fluent", {{100}, {400}}, 900, QUERY, true},
        {"no picture yet", {}, 9'000, QUERY, true},
        {"stands still", {{100}}, 1'200, {}, false},
        {"two freezes in the window", {{100}, {700}, {1'300}, {5'000}, {5'100}}, 6'101, QUERY, false},
        {"one", {{100}, {700}, {1'100}, {1'500}, {1'900}, {5'900}}, 6'000, {5'000, 1, 0.4F}, true},
        {"the last freeze is only just over", {{100}, {700}, {1'300}, {5'900}}, 6'000, QUERY, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        figures after(c.moments);
        after.history.window_start = 100;
        EXPECT_EQ(is_rendering_healthy(&after.history, after.stat, c.now, c.query), c.is_healthy);
    }
}
