/// The estimators that go by how the delay of packets changes, on simulated paths.

#include <algorithm>
#include <random>

#include <gtest/gtest.h>
#include <ko/params/bwe.h>
#include <pjmedia/delay_based_bwe.h>

#include "aimd_rate_control.h"
#include "path_delay_estimator.h"
#include "rbe_single_stream.h"

namespace {

// Checks the building blocks first, the rate window, the grouping of packets and the rate control,
// and then whole estimators on simulated paths. Most simulations are closed loops: the estimate
// sets how much is sent next, a model of the path turns that into arrival times, and these go back
// into the estimator. Time exists only as arguments, with the arrival time also serving as the
// current time, and random numbers have fixed seeds, so each run gives the same result.
constexpr uint32_t PACKET = 1000;  ///< bytes

TEST(delay_estimation, a_window_tells_what_came_within_it)
{
    bitrate_window window;
    window.update(1000, 100);
    EXPECT_FALSE(window.rate(100));
    EXPECT_FALSE(window.rate(500));  // one packet tells nothing before the window has passed
    window.update(1000, 599);
    EXPECT_EQ(window.rate(599), 32'000);  // 2,000 bytes in half a second
    window.update(500, 50);               // too late
    // The window spans 1000 ms, both ends included: 100 to 1099 holds both packets, 16,000 bits.
    // The 500 bytes dated 50 aren't among them.
    EXPECT_EQ(window.rate(1099), 16'000);
    EXPECT_EQ(window.rate(1100), 8000);  // the first one is gone
    // From 600 to 1599 nothing came, and an empty window has no rate rather than a rate of 0.
    EXPECT_FALSE(window.rate(1599));
}

TEST(delay_estimation, groups_whose_times_make_no_sense_begin_anew)
{
    constexpr uint32_t STEP = 1000;
    const auto add = [](inter_arrival& groups, uint32_t number, int64_t arrival, int64_t system) {
        // The first timestamp lies 1024 below the wrap at 32 bits: number 1 is 24 below it, and
        // number 2 comes out as 976.
        return groups.add(0xFFFFFC00 + number * STEP, arrival, system, 100);
    };
    inter_arrival groups(450, 1, false);
    EXPECT_FALSE(add(groups, 0, 0, 0));
    EXPECT_FALSE(add(groups, 1, 1000, 1000));
    // Two complete groups are needed, and a group is complete only when the next one begins. So
    // number 2 brings the comparison of 0 and 1, which is why 1000 ms come out and not 1010.
    const auto deltas = add(groups, 2, 2010, 2010);  // the timestamps have wrapped
    ASSERT_TRUE(deltas);
    EXPECT_EQ(deltas->sent, STEP);
    EXPECT_EQ(deltas->arrived, 1000);
    EXPECT_EQ(deltas->size, 0);
    EXPECT_FALSE(add(groups, 0, 2020, 2020));  // an old one

    // Arrival times run ahead by three seconds, and stay there.
    EXPECT_TRUE(add(groups, 3, 6010, 3010));
    // Number 4 completes group 3, which came 4000 ms after group 2 by arrival but 1000 ms by
    // system time. That discards everything, and numbers 5, 6 and 7 are needed before two complete
    // groups can be compared again.
    EXPECT_FALSE(add(groups, 4, 7010, 4010));
    EXPECT_FALSE(add(groups, 5, 8010, 5010));
    EXPECT_FALSE(add(groups, 6, 9010, 6010));
    EXPECT_TRUE(add(groups, 7, 10'010, 7010));
}

TEST(delay_estimation, a_late_packet_begins_no_group_in_the_past)
{
    inter_arrival groups(5, 1, true);
    groups.add(100, 100, 100, PACKET);
    groups.add(110, 101, 101, PACKET);  // belongs to it: both came in a rush
    groups.add(107, 121, 121, PACKET);  // the last one has overtaken it
    // Had 107 begun a group of its own, there would be two complete groups here, and 107 - 110
    // would wrap to a huge difference.
    EXPECT_FALSE(groups.add(130, 131, 131, PACKET));
    const auto deltas = groups.add(150, 151, 151, PACKET);
    ASSERT_TRUE(deltas);
    // From 110, the latest timestamp of the first group, to 130.
    EXPECT_EQ(deltas->sent, 20);
}

TEST(delay_estimation, the_rate_control_keeps_its_limits)
{
    aimd_rate_control control;
    // A minimum above the maximum is refused, and the starting value stays.
    EXPECT_FALSE(control.set_min_max(500'000, 100'000));
    EXPECT_EQ(control.latest(), 30'000'000);
    EXPECT_FALSE(control.is_valid());
    control.update({kBweOverusing, 5000}, 0);
    // Only 5000 bit/s came in, but without bounds of its own the control doesn't go below 10,000.
    EXPECT_EQ(control.update_estimate(0), 10'000);
    EXPECT_TRUE(control.is_valid());
    control.set_min_max(64'000, 64'000);
    EXPECT_EQ(control.feedback_interval_ms(), 200);
    control.set_min_max(6400, 6400);
    // A tenth of the rate makes the interval five times as long, not ten times: it ends at 1000
    // ms.
    EXPECT_EQ(control.feedback_interval_ms(), 1000);
    control.reset();
    // The bounds outlive a reset, and the starting value is cut to the maximum of 6400; only the
    // validity is gone.
    EXPECT_EQ(control.latest(), 6400);
    EXPECT_FALSE(control.is_valid());

    aimd_rate_control started;
    started.set_estimate(500'000, 0);
    EXPECT_EQ(started.latest(), 501'000);
}

TEST(delay_estimation, who_is_silent_at_first_has_a_clear_voice_all_the_same)
{
    aimd_rate_control control;
    // Just 6000 bit/s come in during each of the five rounds, yet the estimate has to reach four
    // times that: little traffic must not hold it down.
    for (int64_t now = 0; now <= 800; now += 200) {
        control.update({kBweNormal, 6000}, now);
        control.update_estimate(now);
    }
    EXPECT_GE(control.latest(), 24'000);
}

/// A sender who follows the estimate, over a path with a queue. `add` tells the estimator of a packet, with the times
/// of sending and arrival, and gives the estimate or 0. Gives the last estimate at each capacity.
template <class Add>
std::vector<uint32_t> follow(const std::vector<uint32_t>& capacities, Add add)
{
    constexpr int64_t PHASE_MS = 60'000;
    std::vector<uint32_t> estimates;
    // Both clocks run on from one capacity to the next, so a queue left over from a faster phase
    // still has to drain in the slower one.
    double sent_ms = 0, free_ms = 0;
    uint32_t bitrate = 200'000;
    for (const uint32_t capacity : capacities) {
        const double end = sent_ms + PHASE_MS;
        while (sent_ms < end) {
            // free_ms is when the path has finished all it was given. At 1,000,000 bit/s a packet
            // takes 8 ms: sent at 100 while the path is busy until 110, it is through at 118, and
            // 30 ms of fixed delay follow.
            free_ms = std::max(free_ms, sent_ms) + PACKET * 8000.0 / capacity;
            const uint32_t estimate = add(sent_ms, static_cast<int64_t>(free_ms + 30));
            // Without an estimate the sender keeps its rate; with one it never sends more than 3
            // Mbit/s.
            bitrate = estimate > 0 ? std::min(estimate, 3'000'000u) : bitrate;
            sent_ms += PACKET * 8000.0 / bitrate;
        }
        estimates.push_back(bitrate);
        EXPECT_LT(free_ms - sent_ms, 1000) << capacity;  // the queue doesn't grow for ever
    }
    return estimates;
}

TEST(delay_estimation, an_estimate_follows_the_path)
{
    const std::vector<uint32_t> capacities = {1'000'000, 300'000, 800'000};
    const auto check = [&](const char* what, auto add) {
        // One estimator goes through all three capacities, so it has to fall from 1,000,000 to
        // 300,000 and then rise again. At 300,000 its last estimate must lie between 180,000 and
        // 360,000.
        const auto estimates = follow(capacities, add);
        for (size_t i = 0; i < capacities.size(); ++i) {
            EXPECT_GT(estimates[i], 0.6 * capacities[i]) << what << " " << i;
            EXPECT_LT(estimates[i], 1.2 * capacities[i]) << what << " " << i;
        }
    };
    for (const bool combines : {false, true}) {
        rbe_single_stream estimator(16'000, {.combines_streams = combines});
        check(combines ? "combined streams" : "streams", [&](double sent_ms, int64_t arrival_ms) {
            // Sixteen ticks per millisecond match the 16,000 Hz given to the estimator.
            estimator.add_packet(1, static_cast<uint32_t>(sent_ms * 16), PACKET, false, arrival_ms, arrival_ms);
            estimator.process(arrival_ms);
            return estimator.latest_estimate().value_or(0);
        });
    }
    for (const bool uses_trendline : {true, false}) {
        for (const bool smooths : {false, true}) {
            ko_bwe_params params;
            params.delay_based_bwe_trendline_filter_enabled = uses_trendline;
            params.delay_based_bwe_bitrate_estimator_enabled = smooths;
            apply_delay_based_bwe_trials(params);
            delay_based_bwe estimator(true);
            check(uses_trendline ? "trendline" : "filter", [&](double sent_ms, int64_t arrival_ms) {
                estimator.add_packet(static_cast<int64_t>(sent_ms), arrival_ms, PACKET, arrival_ms);
                return estimator.latest_estimate().value_or(0);
            });
        }
    }
    // The trials aren't bound to an estimator and would outlast this test, so the defaults are put
    // back for those that follow.
    apply_delay_based_bwe_trials({});
}

TEST(delay_estimation, a_long_queue_empties_before_the_estimate_rises)
{
    constexpr double CAPACITY = 300'000;
    rbe_single_stream estimator(16'000, {});
    double queue_ms = 0;
    for (uint32_t sent_ms = 0; sent_ms < 35'000; sent_ms += 20) {
        // For five seconds the estimate is ignored: every 20 ms bring 10,000 bits, which take the
        // path 33.3 ms, so 250 steps pile up a queue of about 3.3 s. From then on the sender
        // obeys, and the queue must be nearly gone at the end.
        const bool is_heeded = sent_ms >= 5000;
        const uint32_t bits = (is_heeded ? estimator.latest_estimate().value_or(0) : 500'000) / 50;
        queue_ms = std::max(queue_ms + bits * 1000 / CAPACITY - 20, 0.0);
        const auto arrival_ms = static_cast<int64_t>(sent_ms + queue_ms + 30);
        estimator.add_packet(1, sent_ms * 16, bits / 8, false, arrival_ms, arrival_ms);
        estimator.process(arrival_ms);
    }
    EXPECT_LT(queue_ms, 200);
}

/// Carries 300 kbit/s, and has a queue of 300 ms. Who sends heeds the estimate.
struct noisy_path {
    static constexpr double CAPACITY = 300'000, LONGEST_MS = 300;
    rbe_single_stream estimator{16'000, {.combines_streams = true}};
    uint32_t noise_ms = 100;
    double free_ms = 0;
    uint32_t bitrate = 200'000, sent = 0, lost = 0;

    void send(double sent_ms, uint32_t size, uint32_t ssrc = 1)
    {
        // Counts lost packets too, as the tests compare lost with sent.
        ++sent;
        const double done_ms = std::max(free_ms, sent_ms) + size * 8000 / CAPACITY;
        // A packet that would wait too long is dropped before free_ms moves: it takes none of the
        // capacity, and the estimator isn't told of it.
        if (done_ms - sent_ms > LONGEST_MS) {
            ++lost;
            return;
        }
        free_ms = done_ms;
        // Noise that repeats from run to run: with noise_ms at 100 the first packets get 37, 74
        // and 11 ms. It is added after the queue and doesn't delay what follows, so a later packet
        // may arrive first.
        const auto arrival_ms = static_cast<int64_t>(done_ms) + sent * 37 % noise_ms;
        estimator.add_packet(ssrc, static_cast<uint32_t>(sent_ms * 16), size, false, arrival_ms, arrival_ms);
        estimator.process(arrival_ms);
        bitrate = estimator.latest_estimate().value_or(bitrate);
    }
};

TEST(delay_estimation, a_noisy_path_hides_no_full_queue)
{
    noisy_path path;
    // The step is worked out after send(), so it already follows the new estimate.
    for (double sent_ms = 0; sent_ms < 180'000; sent_ms += PACKET * 8000.0 / path.bitrate)
        path.send(sent_ms, PACKET);
    EXPECT_LT(path.lost, path.sent / 100);
    EXPECT_GT(path.bitrate, 0.6 * path.CAPACITY);
}

/// Pictures of different sizes. The voice has a packet for every second one.
void send_pictures(noisy_path* path, uint32_t seed, bool has_voice)
{
    constexpr uint32_t FRAME_MS = 66, VOICE = 200, VOICE_SSRC = 2;
    std::minstd_rand random(seed);
    for (uint32_t frame = 0; frame < 3000; ++frame) {
        const uint32_t sent_ms = frame * FRAME_MS;
        // The share of one frame, times 0.6 to 1.4: at 200,000 bit/s that is 1650 bytes, varied
        // between 990 and 2310. Multiplying before dividing by 10 keeps the factor from being
        // rounded away.
        const uint32_t picture = path->bitrate / 8 * FRAME_MS / 1000 * (6 + random() % 9) / 10;
        // The size was fixed before the loop, though send() changes the bitrate. All packets of a
        // picture leave at the same moment, so they queue behind each other.
        for (uint32_t left = picture; left > 0; left -= std::min(left, PACKET))
            path->send(sent_ms, std::min(left, PACKET));
        // 50 ms into a frame of 66, so the times of sending never go back.
        if (has_voice && frame % 2 == 0)
            path->send(sent_ms + 50, VOICE, VOICE_SSRC);
    }
}

/// Where groups differ so much, a few of them can't tell whether the queue gets shorter when less is sent.
TEST(delay_estimation, pictures_of_different_sizes_hide_no_full_queue)
{
    for (const bool has_voice : {false, true}) {
        uint32_t sent = 0, lost = 0;
        // The losses of ten seeds are added up, so that one unlucky sequence doesn't decide.
        for (uint32_t seed = 1; seed <= 10; ++seed) {
            noisy_path path{.noise_ms = has_voice ? 60u : 100u};
            send_pictures(&path, seed, has_voice);
            sent += path.sent;
            lost += path.lost;
        }
        EXPECT_LT(lost, sent / 15) << (has_voice ? "with a voice" : "alone");
    }
}

/// As on a busy Wi-Fi.
TEST(delay_estimation, delays_that_wander_are_no_lasting_queue)
{
    constexpr uint32_t MOST = 1'000'000, FRAME_MS = 66, FRAMES = 1800;
    rbe_single_stream estimator(16'000, {.combines_streams = true});
    uint32_t bitrate = 200'000;
    double sum = 0, wander_ms = 0;
    std::minstd_rand random;
    int64_t arrival_ms = 0;
    for (uint32_t frame = 0; frame < FRAMES; ++frame) {
        const uint32_t sent_ms = frame * FRAME_MS;
        // Nine tenths of the last value stay and -30 to 30 ms are added, so the delay drifts over
        // many frames but keeps within 300 ms of its middle.
        wander_ms = 0.9 * wander_ms + static_cast<double>(random() % 61) - 30;
        // Without the maximum, a falling delay could let a picture arrive before the one sent
        // earlier.
        arrival_ms = std::max(arrival_ms, static_cast<int64_t>(sent_ms + 200 + wander_ms));
        for (uint32_t left = bitrate / 8 * FRAME_MS / 1000; left > 0; left -= std::min(left, PACKET))
            estimator.add_packet(1, sent_ms * 16, std::min(left, PACKET), false, arrival_ms, arrival_ms);
        estimator.process(arrival_ms);
        bitrate = std::min(estimator.latest_estimate().value_or(bitrate), MOST);
        sum += bitrate;
    }
    // The path has no capacity limit, so every reduction is a mistake. The average includes the
    // start at 200,000.
    EXPECT_GT(sum / FRAMES, 0.8 * MOST);
}

/// As from a Wi-Fi to a mobile network.
TEST(delay_estimation, a_path_that_gets_longer_is_no_lasting_queue)
{
    constexpr uint32_t MOST = 1'000'000, FRAME_MS = 66, FRAMES = 1300, LONGER_FROM = 500, JUDGED_FROM = 1000;
    rbe_single_stream estimator(16'000, {.combines_streams = true});
    uint32_t bitrate = 200'000;
    double sum = 0;
    for (uint32_t frame = 0; frame < FRAMES; ++frame) {
        const uint32_t sent_ms = frame * FRAME_MS;
        // The delay jumps once by 200 ms and stays there, which looks like a queue that never
        // drains.
        const int64_t arrival_ms = sent_ms + (frame < LONGER_FROM ? 50 : 250);
        for (uint32_t left = bitrate / 8 * FRAME_MS / 1000; left > 0; left -= std::min(left, PACKET))
            estimator.add_packet(1, sent_ms * 16, std::min(left, PACKET), false, arrival_ms, arrival_ms);
        estimator.process(arrival_ms);
        bitrate = std::min(estimator.latest_estimate().value_or(bitrate), MOST);
        // Frames 500 to 999, 33 seconds, are left for recovery and don't count.
        sum += frame < JUDGED_FROM ? 0 : bitrate;
    }
    EXPECT_GT(sum / (FRAMES - JUDGED_FROM), 0.8 * MOST);
}

TEST(delay_estimation, who_shares_a_path_comes_to_equal_shares)
{
    constexpr double CAPACITY = 300'000;
    aimd_rate_control controls[2];
    controls[0].set_estimate(50'000, 0);
    controls[1].set_estimate(240'000, 0);
    for (int64_t now = 200; now < 90'000; now += 200) {
        // Taken before either control is updated, so both see the same load in a round.
        const double sum = controls[0].latest() + controls[1].latest();
        for (aimd_rate_control& control : controls) {
            // When more is asked for than fits, each gets its proportion: with 400,000 in all,
            // three quarters of its rate.
            const double incoming = control.latest() * std::min(CAPACITY / sum, 1.0);
            control.update({sum > CAPACITY ? kBweOverusing : kBweNormal, static_cast<uint32_t>(incoming)}, now);
            control.update_estimate(now);
        }
    }
    // They start at 50,000 and 240,000. Proportional losses alone would keep that ratio, so the
    // smaller one has to gain while the rates rise.
    EXPECT_GT(controls[0].latest(), 0.7 * controls[1].latest());
}

TEST(delay_estimation, a_silent_stream_is_forgotten)
{
    rbe_single_stream estimator(44'100, {});
    estimator.add_packet(1, 0, 100, true, 0, 0);
    EXPECT_EQ(estimator.state_of(1), kBweNormal);
    EXPECT_FALSE(estimator.state_of(2));
    estimator.process(2000);
    // This asks whether the stream is known, not for its state. After exactly 2000 ms of silence
    // it still is; the next round, 160 ms later, drops it.
    EXPECT_TRUE(estimator.state_of(1));
    EXPECT_EQ(estimator.time_until_next_process(2000), 160);
    estimator.process(2160);
    EXPECT_FALSE(estimator.state_of(1));
}

}  // namespace
