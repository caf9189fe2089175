/// The media clock.

#include <pjmedia/clock.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <utility>

#include <pj/status.h>
#include <testing/test_pool.h>

#include <gtest/gtest.h>
#include "testing/happens.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Runs a media clock with a callback every 20 ms and checks when callbacks come, which timestamps
// they bear and what stops and delays do to them. A test sets stop_at_ or stall_, starts the clock
// and blocks in wait_for_ticks, while on_tick does the counting in ticks_. That atomic counter
// links the two sides: what on_tick writes before raising it can be read by a test that has seen
// the new count. Apart from the fixture, a clock source is checked for turning timestamps into
// milliseconds.
constexpr milliseconds INTERVAL{20};

/// A clock with a callback every 20 ms, each worth 960 samples.
class MediaClock : public testing::Test {
protected:
    void create(uint32_t options = PJMEDIA_CLOCK_NO_HIGHEST_PRIO)
    {
        const auto callback = [](const pj_timestamp* timestamp, void* self) {
            static_cast<MediaClock*>(self)->on_tick(*timestamp);
        };
        // 960 samples of one channel at 48000 Hz last 960 / 48000 s = 20 ms, which is INTERVAL.
        ASSERT_EQ(pjmedia_clock_create(pool_, 48000, 1, 960, options, callback, this, &clock_), PJ_SUCCESS);
    }
    ~MediaClock() override
    {
        // The callback holds the address of this fixture, so the clock has to go before the
        // members do.
        if (clock_)
            pjmedia_clock_destroy(clock_);
    }

    void wait_for_ticks(int count)
    {
        EXPECT_TRUE(happens([&] { return ticks_ >= count; })) << "for " << count << " ticks; there were " << ticks_;
    }

    test_pool pool_;
    pjmedia_clock* clock_ = nullptr;
    std::atomic<int> ticks_ = 0;
    int stop_at_ = 0;       ///< the callback itself stops the clock
    milliseconds stall_{};  /// of the first callback
    steady_clock::time_point stall_end_;
    steady_clock::time_point tenth_after_stall_;

private:
    void on_tick(pj_timestamp timestamp)
    {
        // Timestamps count samples from 0 and skip nothing over a stop or a delay: the third
        // callback bears 1920, however late it comes.
        EXPECT_EQ(timestamp.u64, 960U * static_cast<uint32_t>(ticks_));
        if (ticks_ == 0 && stall_.count() > 0) {
            std::this_thread::sleep_for(stall_);
            stall_end_ = steady_clock::now();
        }
        // ticks_ does not include the running callback yet, so 10 means the eleventh: the stalled
        // one and ten more.
        if (ticks_ == 10)
            tenth_after_stall_ = steady_clock::now();
        if (ticks_ + 1 == stop_at_)
            pjmedia_clock_stop(clock_);
        // Raised last, so that a test woken by the count finds the stop already called and the
        // time points written.
        ++ticks_;
        ticks_.notify_all();
    }
};

TEST_F(MediaClock, GoesOnWhereItStopped)
{
    create();
    stop_at_ = 2;
    for (int ticks = 2; ticks <= 6; ticks += 2) {
        EXPECT_EQ(pjmedia_clock_start(clock_, "clock"), PJ_SUCCESS);
        // Starting twice is accepted.
        EXPECT_EQ(pjmedia_clock_start(clock_, "clock"), PJ_SUCCESS);
        wait_for_ticks(ticks);
        // The next stop is set while the clock stands still, two ticks ahead: 2, 4, then 6.
        stop_at_ = ticks + 2;
        if (ticks == 4) {
            // The callback has stopped the clock already; a second stop succeeds too.
            EXPECT_EQ(pjmedia_clock_stop(clock_), PJ_SUCCESS);
        }
    }
    EXPECT_EQ(ticks_, 6);
}

TEST_F(MediaClock, WithoutAThreadNeverCallsBack)
{
    create(PJMEDIA_CLOCK_NO_ASYNC);
    EXPECT_EQ(pjmedia_clock_start(clock_, "clock"), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_clock_stop(clock_), PJ_SUCCESS);
    EXPECT_EQ(ticks_, 0);
}

TEST_F(MediaClock, TellsAndChangesItsInterval)
{
    create(PJMEDIA_CLOCK_NO_ASYNC);
    for (const pjmedia_clock_param expected : {pjmedia_clock_param{20'000, 48'000}, {10'000, 16'000}}) {
        pjmedia_clock_param param;
        EXPECT_EQ(pjmedia_clock_get_param(clock_, &param), PJ_SUCCESS);
        EXPECT_EQ(param.usec_interval, expected.usec_interval);
        EXPECT_EQ(param.clock_rate, expected.clock_rate);
        // The first pass sees what create() set, the second what this call set.
        EXPECT_EQ(pjmedia_clock_modify(clock_, {10'000, 16'000}), PJ_SUCCESS);
    }
    EXPECT_EQ(pjmedia_clock_modify(clock_, {0, 16'000}), PJ_EINVAL);
}

/// Calls with dozens of pictures stop as many clocks, one after the other.
TEST_F(MediaClock, DoesNotWaitForItsNextTickToStop)
{
    create();
    // A tick is now a minute away, so a stop that waited for it would miss the limit of 30
    // seconds.
    ASSERT_EQ(pjmedia_clock_modify(clock_, {60'000'000, 48'000}), PJ_SUCCESS);
    ASSERT_EQ(pjmedia_clock_start(clock_, "clock"), PJ_SUCCESS);
    const auto start = steady_clock::now();
    EXPECT_EQ(pjmedia_clock_stop(clock_), PJ_SUCCESS);
    EXPECT_LT(steady_clock::now() - start, std::chrono::seconds(30));
}

/// What is lost in a delay of more than half a second stays lost.
TEST_F(MediaClock, DoesNotMakeUpForALongDelay)
{
    create();
    stall_ = milliseconds(800);
    ASSERT_EQ(pjmedia_clock_start(clock_, "clock"), PJ_SUCCESS);
    wait_for_ticks(11);
    // One at once, then nine that are never early by more than the millisecond that sleeping counts in.
    EXPECT_GE(tenth_after_stall_ - stall_end_, 9 * INTERVAL - milliseconds(1));
}

/// Ten callbacks that are due come at once. Another process may hold them up, but not every time.
TEST_F(MediaClock, MakesUpForAShortDelay)
{
    stall_ = 12 * INTERVAL;
    for (int attempt = 0; attempt < 20; attempt++) {
        // A new clock counts from 0 again, and on_tick stalls only at tick 0.
        ticks_ = 0;
        create();
        ASSERT_EQ(pjmedia_clock_start(clock_, "clock"), PJ_SUCCESS);
        wait_for_ticks(11);
        pjmedia_clock_destroy(std::exchange(clock_, nullptr));
        // Waiting out ten intervals would take about 200 ms; callbacks that are due need far less
        // than these 100.
        if (tenth_after_stall_ - stall_end_ < 5 * INTERVAL)
            return;
    }
    FAIL() << "the clock stays behind";
}

TEST(MediaClockSource, ConvertsLargeTimestampsWithoutOverflow)
{
    for (const uint64_t msec : {uint64_t{1'000}, uint64_t{1} << 55}) {
        pjmedia_clock_src source;
        EXPECT_EQ(pjmedia_clock_src_init(&source, PJMEDIA_TYPE_AUDIO, 48'000, 20'000), PJ_SUCCESS);
        // For 2^55 ms this is about 1.7e18, which fits 64 bits, but multiplying it by 1000 before
        // dividing by the rate would not.
        const pj_timestamp timestamp = {msec / 1000 * 48'000};
        EXPECT_EQ(pjmedia_clock_src_update(&source, &timestamp), PJ_SUCCESS);
        // Both sides are cut to 32 bits, and the unsigned difference stays right across a wrap. It
        // leaves room for time that passes between the calls.
        const uint32_t late = pjmedia_clock_src_get_time_msec(&source) - static_cast<uint32_t>(msec / 1000 * 1000);
        EXPECT_LT(late, 60'000U);
    }
}

}  // namespace
