/// Sound between two clocks.

#include <pjmedia/delay_buf.h>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/test_pool.h"
#include "waves.h"

namespace {

// These tests push numbered frames or a steady tone through a delay buffer and look at what comes
// out. The first uses the simple FIFO mode, where each frame carries one value, so lost, repeated
// or mixed frames show at once. The second runs the default mode with a giver and a taker of
// unequal speed and checks that the tone neither jumps nor fades. Both work with mono frames of
// 320 samples, 20 ms at 16000 Hz.
constexpr uint32_t RATE = 16000;
constexpr uint32_t FRAME = 320;

TEST(DelayBuf, FifoDropsTheEldestAndFillsWithSilence)
{
    test_pool pool;
    pjmedia_delay_buf* buf = nullptr;
    ASSERT_EQ(pjmedia_delay_buf_create(pool, nullptr, RATE, FRAME, 1, 160, PJMEDIA_DELAY_BUF_SIMPLE_FIFO, &buf),
              PJ_SUCCESS);
    const auto put = [&](int16_t value) {
        std::vector<int16_t> frame(FRAME, value);
        EXPECT_EQ(pjmedia_delay_buf_put(buf, frame.data()), PJ_SUCCESS);
    };
    const auto get = [&] {
        // Prefilled with -1, which is never put in, so a get that writes nothing can't pass for
        // silence.
        std::vector<int16_t> frame(FRAME, -1);
        EXPECT_EQ(pjmedia_delay_buf_get(buf, frame.data()), PJ_SUCCESS);
        EXPECT_EQ(frame, std::vector<int16_t>(FRAME, frame[0]));
        return frame[0];
    };
    EXPECT_EQ(get(), 0);
    for (int16_t i = 1; i <= 1000; i++)
        put(i);
    // 160 ms are 2560 samples or eight frames, so of 1000 frames only 993 to 1000 survive.
    for (int16_t i = 993; i <= 1000; i++)  // it holds 160 ms
        EXPECT_EQ(get(), i);
    EXPECT_EQ(get(), 0);

    pjmedia_delay_buf_reset(buf);
    // Underflows starts at 1 so that the 0 expected below can only come from the call.
    uint32_t underflows = 1, overflows = 0;
    while (overflows == 0)  // until the first millisecond is over
        ASSERT_EQ(pjmedia_delay_buf_get_stats(buf, &underflows, &overflows), PJ_SUCCESS);
    EXPECT_EQ(underflows, 0U);
    pjmedia_delay_buf_destroy(buf);
}

TEST(DelayBuf, StretchesAndShortensWithoutClicks)
{
    test_pool pool;
    // Puts and gets in a round of 20 steps. One frame of difference per round makes 50 frames, or
    // a second, over the whole run. That is far more than the 200 ms the buffer may hold, so
    // waiting alone can't hide the drift.
    const struct {
        const char* what;
        int puts;
        int gets;
    } cases[] = {{"the taker is faster", 19, 20}, {"the giver is faster", 20, 19}, {"both are even", 20, 20}};
    for (const auto& [what, puts, gets] : cases) {
        pjmedia_delay_buf* buf = nullptr;
        ASSERT_EQ(pjmedia_delay_buf_create(pool, what, RATE, FRAME, 1, 200, 0, &buf), PJ_SUCCESS);
        std::vector<int16_t> heard;
        size_t given = 0;
        for (int round = 0; round < 50; round++) {
            for (int i = 0; i < 20; i++) {
                if (i < puts) {
                    // The offset goes on from frame to frame, so the input has no jump of its own
                    // at the joints.
                    std::vector<int16_t> frame = sine_wave(FRAME, 230, RATE, 8000, FRAME * given++);
                    ASSERT_EQ(pjmedia_delay_buf_put(buf, frame.data()), PJ_SUCCESS);
                }
                if (i < gets) {
                    heard.resize(heard.size() + FRAME);
                    ASSERT_EQ(pjmedia_delay_buf_get(buf, &heard[heard.size() - FRAME]), PJ_SUCCESS);
                }
            }
        }
        // Leaves out the first 20 frames, 400 ms, in which the buffer finds its level.
        const auto settled = std::span(heard).subspan(20 * FRAME);
        // A tone of 230 Hz and amplitude 8000 moves by at most about 723 between two samples, so
        // steps up to about 1084 pass. A careless cut could jump by up to 16000.
        EXPECT_LE(largest_step(settled), largest_step(sine_wave(RATE, 230, RATE, 8000)) * 1.5) << what;
        // Goes frame by frame, because an average over the whole run would hide a single gap
        // filled with silence.
        for (size_t i = 0; i + FRAME <= settled.size(); i += FRAME)
            ASSERT_GT(amplitude_of(settled.subspan(i, FRAME), 230, RATE), 5000) << what << ", frame " << i / FRAME;
        pjmedia_delay_buf_destroy(buf);
    }
}

}  // namespace
