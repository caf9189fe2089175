/// What streams tell about the quality and the loudness of sound.

#include <gtest/gtest.h>

#include <ko/params/audio_level_history.h>
#include <pj/status.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "audio/aqs.h"
#include "audio/audio_level_history.h"

using std::chrono::milliseconds;

TEST(AudioQuality, ScoreFollowsLossesThatLast)
{
    aqs_calc calc;
    calc.params.aqs_ticker_threshold = 2;
    calc.params.aqs_sample_duration_in_ms = 500;
    calc.params.aqs_loss_pct_threshold = 10;
    aqs_calc_reset(&calc);
    pjmedia_jbuf_state state;
    const auto look = [&](uint32_t loss_pct, bool is_silence = false) {
        // Just longer than the sample duration of 500 ms, so that each look completes a sample.
        let_time_pass(milliseconds(501));
        // The counters only grow. With 100 more gets each time, the added losses are the
        // percentage of this sample.
        state.gets += 100;
        state.lost += loss_pct;
        return aqs_calc_compute(&calc, state, is_silence);
    };
    EXPECT_EQ(look(20), 0);
    EXPECT_EQ(look(2), 0) << "once is no matter";
    EXPECT_EQ(look(10), 0);
    // The second sample in a row at the threshold of 10 raises the score; the good one before had
    // ended the first run.
    EXPECT_EQ(look(10), 1);
    EXPECT_EQ(look(100, true), 1) << "silence tells nothing";
    for (int i = 0; i < 10; i++)
        look(50);
    EXPECT_EQ(calc.score, AQS_WORST);
    // The way back takes two samples in a row as well: this one changes nothing yet, the next
    // lowers the score by one.
    look(1);
    EXPECT_EQ(look(0), AQS_WORST - 1);
}

TEST(AudioQuality, LevelsTellTheLoudestMoment)
{
    test_pool pool;
    ko_audio_level_history* history = nullptr;
    ko_audio_level_history_params params;
    params.capacity = 3;
    params.history_duration_ms = 1000;
    params.num_lsb_to_zero = 3;
    ASSERT_EQ(ko_audio_level_history_create(pool, params, &history), PJ_SUCCESS);
    bool is_speaking = false;
    uint8_t level = 0;
    EXPECT_EQ(ko_audio_level_history_get(history, &is_speaking, &level), PJ_ENOTFOUND);
    ko_audio_level_history_add(history, true, 45);
    let_time_pass(milliseconds(600));
    ko_audio_level_history_add(history, false, 90);
    ko_audio_level_history_add(history, false, 127);
    // The fourth entry within a second exceeds the capacity of 3 and isn't kept, or the level
    // below would be 0.
    EXPECT_EQ(ko_audio_level_history_add(history, true, 0), PJ_ETOOMANY);
    ASSERT_EQ(ko_audio_level_history_get(history, &is_speaking, &level), PJ_SUCCESS);
    EXPECT_TRUE(is_speaking);
    // The lowest number is the loudest. With its three low bits cleared, 45 becomes 40.
    EXPECT_EQ(level, 40);
    let_time_pass(milliseconds(600));
    ASSERT_EQ(ko_audio_level_history_get(history, &is_speaking, &level), PJ_SUCCESS);
    // The first entry is 1200 ms old now and no longer counts. Of 90 and 127 the former is louder,
    // and becomes 88.
    EXPECT_EQ(level, 88);
}
