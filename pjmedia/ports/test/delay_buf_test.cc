/// Sound between two clocks.

#include <pjmedia/delay_buf.h>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/test_pool.h"

namespace {

constexpr uint32_t RATE = 16000;
constexpr uint32_t FRAME = 320;

TEST(DelayBuf, DropsTheEldestAndFillsWithSilence)
{
    test_pool pool;
    pjmedia_delay_buf* buf = nullptr;
    ASSERT_EQ(pjmedia_delay_buf_create(pool, nullptr, RATE, FRAME, 1, 160, &buf), PJ_SUCCESS);
    const auto put = [&](int16_t value) {
        std::vector<int16_t> frame(FRAME, value);
        EXPECT_EQ(pjmedia_delay_buf_put(buf, frame.data()), PJ_SUCCESS);
    };
    const auto get = [&] {
        std::vector<int16_t> frame(FRAME, -1);
        EXPECT_EQ(pjmedia_delay_buf_get(buf, frame.data()), PJ_SUCCESS);
        EXPECT_EQ(frame, std::vector<int16_t>(FRAME, frame[0]));
        return frame[0];
    };
    EXPECT_EQ(get(), 0);
    for (int16_t i = 1; i <= 1000; i++)
        put(i);
    for (int16_t i = 993; i <= 1000; i++)  // it holds 160 ms
        EXPECT_EQ(get(), i);
    EXPECT_EQ(get(), 0);

    pjmedia_delay_buf_reset(buf);
    uint32_t underflows = 1, overflows = 0;
    while (overflows == 0)  // until the first millisecond is over
        ASSERT_EQ(pjmedia_delay_buf_get_stats(buf, &underflows, &overflows), PJ_SUCCESS);
    EXPECT_EQ(underflows, 0U);
    pjmedia_delay_buf_destroy(buf);
}

}  // namespace
