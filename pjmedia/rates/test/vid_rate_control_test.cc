/// Steps of the video rate control with a real stream: from the estimate to the codec.

#include <pjmedia/vid_rate_control.h>

#include <functional>

#include <gmock/gmock.h>

#include "pjmedia/streams/test/video_call.h"
#include "vrc_step.h"

namespace {

// Stands in for the estimator of the sender's side: it answers with the target a test sets and
// records the bounds it was last given. The operations get only the base pointer, so the casts
// below hold only for an object of this type.
struct test_estimator : sender_bwe {
    uint32_t target = 0;
    uint32_t min = 0;  ///< as it was clamped
    uint32_t max = 0;
};
constexpr sender_bwe_op ESTIMATOR = {
    .clamp_bitrate =
        [](sender_bwe* bwe, uint32_t min, uint32_t max) {
            auto* estimator = static_cast<test_estimator*>(bwe);
            estimator->min = min;
            estimator->max = max;
        },
    .get_target_bitrate = [](sender_bwe* bwe) { return static_cast<test_estimator*>(bwe)->target; },
};

class VidRateControl : public testing::Test {
protected:
    VidRateControl()
    {
        call.begin(PJMEDIA_FORMAT_H264);
        estimator.op = &ESTIMATOR;
        media_call.media.sender_bwe[0] = &estimator;
        EXPECT_EQ(ko_vid_rate_control_create(media_call.pool, 0, &control), PJ_SUCCESS);
        use_defaults();
    }
    void use_defaults()
    {
        params = {};
        // Error correction takes a share of the target, so without it the codec's bitrate differs
        // from the target by rounding alone.
        params.vid_rc.max_fec_ratio = 0;
        report = {};
        state = {};
        state.is_video_call = state.has_h264 = state.is_one_to_one = true;
        state.network_medium = kNetworkMediumWifi;
        state.connected_count = 2;
    }
    int32_t step(uint32_t estimate)
    {
        estimator.target = estimate;
        return ko_vid_rate_control_update(control, call.alice.own, nullptr, &media_call.context, &report, state,
                                          &result);
    }
    /// What the codec has after the next picture.
    uint32_t codec_bitrate()
    {
        call.run(100);
        pjmedia_vid_codec_param param;
        pjmedia_vid_stream_get_codec_param(call.alice.own, &param);
        return param.enc_fmt.vid.avg_bps;
    }

    // The references below are bound to parts of this member, so it has to be declared before
    // them.
    test_video_call call;
    simulated_call& media_call = call.media_call();
    ko_media_params& params = media_call.params->media;
    ko_vid_rate_control* control = nullptr;
    test_estimator estimator;
    rc_rtcp_report report;
    rc_call_state state;
    vrc_step_result result;
};

TEST_F(VidRateControl, StaysWithinAllLimits)
{
    // With room to spare, the target is the estimate less 10,000, as 490,000 of 500,000. It
    // doesn't fall below 25,000, even where the upper bound given to the estimator is lower, at
    // 18,000. The codec gets it rounded down: 45,600 becomes 40,000 and 39,999 becomes 35,000,
    // which fits steps of 10,000 and, lower down, of 5,000.
    const struct {
        const char* name;
        std::function<void()> set_up;
        uint32_t estimate;
        int32_t target;
        uint32_t max_estimate;
        uint32_t codec;
    } cases[] = {
        {"room for sound", [] {}, 500'000, 490'000, 500'000, 490'000},
        {"hardly anything", [] {}, 8000, 25'000, 18'000, 25'000},
        {"round numbers for the codec", [] {}, 55'600, 45'600, 55'600, 40'000},
        {"round numbers for the codec", [] {}, 49'999, 39'999, 49'999, 35'000},
        {"a user who saves data",
         [this] {
             params.rc.low_data_usage = true;
             state.network_medium = kNetworkMediumCellular;
         },
         800'000, 300'000, 310'000, 300'000},
        {"what the peer asks for", [this] { report.peer_flow_control.bitrate = 200'000; }, 800'000, 200'000, 210'000,
         200'000},
        {"error correction",
         [this] {
             // A quarter on top of the media: 400,000 for the codec and 100,000 for parity make up
             // the target of 500,000.
             params.vid_rc.max_fec_ratio = 0.25f;
             report.loss_average = 0.5f;
         },
         510'000, 500'000, 510'000, 400'000},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // Each case changes only what it is about, so the defaults have to come back first. The
        // rate control itself is not made anew and goes from case to case.
        use_defaults();
        each.set_up();
        vrc_copy_config(control, params.vid_rc);
        EXPECT_EQ(step(each.estimate), each.target);
        EXPECT_EQ(estimator.min, 25'000U);
        EXPECT_EQ(estimator.max, each.max_estimate);
        // Lets the call run, so it has to follow the step whose result it reads.
        EXPECT_EQ(codec_bitrate(), each.codec);
        EXPECT_EQ(vrc_get_last_target(control), static_cast<uint32_t>(each.target));
        EXPECT_EQ(result.peer_bitrate, params.rc.low_data_usage ? 300'000 : 0);
    }
    state.is_video_call = false;
    EXPECT_EQ(step(500'000), -1);
}

TEST_F(VidRateControl, GroupsShareTheirBandwidth)
{
    params.sfu.enable_trov_sfu = true;
    report.sfu.allocation = 120'000;
    EXPECT_EQ(step(800'000), 120'000);
    // Still the initial value, as the fixture is new for each test: the allocation is taken as it
    // is, without the 10,000 that the estimate loses elsewhere.
    EXPECT_EQ(estimator.max, 0U);
}

TEST_F(VidRateControl, StepsBetweenTwoPicturesTakeNothingBack)
{
    for (const int32_t width : {320, 160, 320}) {
        let_time_pass(std::chrono::seconds(5));  // pictures grow only after a while
        params.vid_rc.max_encode_width = width;
        // The first step finds the new width, the second finds nothing new. No picture is coded
        // between them, so the second must not cancel what the first one asked for.
        step(500'000);
        step(500'000);
        call.run(100);
        pjmedia_vid_codec_param param;
        pjmedia_vid_stream_get_codec_param(call.alice.own, &param);
        EXPECT_EQ(param.enc_fmt.vid.width, static_cast<uint32_t>(width));
    }
}

TEST_F(VidRateControl, MeasuresWhatTheEncoderGives)
{
    // The second report comes 999 ms after the first and doesn't count, or its 999,999 bytes would
    // spoil the result. From the first to the third, 125,000 bytes in 2000 ms make 500,000 bits
    // per second.
    for (const auto& [msec, bytes] : {std::pair(1000U, 0U), std::pair(1999U, 999'999U), std::pair(3000U, 125'000U)}) {
        report.encoder.msec = msec;
        report.encoder.bytes = bytes;
        step(410'000);
    }
    EXPECT_EQ(vrc_get_encoder_output_bitrate(control), 500'000U);
    const vrc_stats& stats = vrc_get_stats(control);
    // The target is 410,000 less 10,000, so the output is a quarter above it. The 2000 ms count
    // for the first two levels, but not for the third.
    EXPECT_THAT(stats.above_target_ms[0], testing::ElementsAre(2000, 2000, 0));
    EXPECT_THAT(stats.below_target_ms[0], testing::Each(0));
}

}  // namespace
