/// What becomes of a target bitrate.

#include <functional>

#include <testing/test_clock.h>

#include "video_step.h"

namespace {

using std::chrono::milliseconds;

// Checks how a step of the video rate control turns a target bitrate into an encoder format with
// size, picture rate, codec and key frames. A test sets parameters, camera state or reports, runs
// a step at some bitrate and looks at the format that results. State carries over from step to
// step within one test_vid_step: sizes shrink at once but grow after a delay, and measured
// latencies steer later choices. Cases that mustn't affect each other therefore start with a new
// one.
struct settings_case {
    const char* name;
    std::function<void(test_vid_step* test)> set_up;
    int32_t target;
    std::function<bool(const pjmedia_format& format)> is_right;
};

// Returns true in any case: the expectations inside report a wrong size with its numbers, which a
// plain false would hide.
bool has_size(const pjmedia_format& format, uint32_t width, uint32_t height)
{
    EXPECT_EQ(format.vid.width, width);
    EXPECT_EQ(format.vid.height, height);
    return true;
}

TEST(VidEncoderSettings, FollowParametersCameraAndPeer)
{
    // Large values of max_fps are bits per picture: 150,000 / 20,000 is 7.5 and gives 7 pictures,
    // 400,000 / 20,000 is 20 and is held at 15, and 25,000 / 30,000 is below one and still gives
    // 1.
    const settings_case cases[] = {
        {"the camera's shape", [](auto*) {}, 150'000, [](auto& format) { return has_size(format, 320, 180); }},
        {"a camera that stands upright",
         [](auto* test) {
             test->state.capture_format.vid.width = 720;
             test->state.capture_format.vid.height = 1280;
         },
         150'000, [](auto& format) { return has_size(format, 180, 320); }},
        {"widths in steps of the camera",
         [](auto* test) {
             test->state.capture_format.vid.width = 1080;
             test->state.capture_format.vid.height = 720;
         },
         150'000, [](auto& format) { return has_size(format, 360, 240); }},
        {"the peer's limit",
         [](auto* test) {
             // The peer's 500 counts before the 640 of the parameters and leads to a width of 480.
             // The height is 268, a multiple of four, where 16:9 would give 270.
             test->params.vid_rc.max_encode_width = 640;
             test->max_width = 500;
         },
         150'000, [](auto& format) { return has_size(format, 480, 268); }},
        {"devices held differently", [](auto* test) { test->state.is_orientation_mismatch = true; }, 150'000,
         [](auto& format) { return has_size(format, 320, 212); }},
        {"a screen",
         [](auto* test) {
             test->params.vid_rc.max_encode_width = 1280;
             test->state.shares_document = true;
             test->state.capture_format.vid.width = 1000;
             test->state.capture_format.vid.height = 1000;
         },
         150'000, [](auto& format) { return has_size(format, 720, 720); }},
        {"bits for each picture", [](auto* test) { test->params.vid_rc.max_fps = 20'000; }, 150'000,
         [](auto& format) { return format.vid.fps.num == 7; }},
        {"bits for each picture, at most", [](auto* test) { test->params.vid_rc.max_fps = 20'000; }, 400'000,
         [](auto& format) { return format.vid.fps.num == 15; }},
        {"bits for each picture, at least", [](auto* test) { test->params.vid_rc.max_fps = 30'000; }, 25'000,
         [](auto& format) { return format.vid.fps.num == 1; }},
        {"a limited rate", [](auto* test) { test->max_fps = 10; }, 150'000,
         [](auto& format) { return format.vid.fps.num == 10; }},
        {"fewer colours", [](auto* test) { test->params.vid_rc.monochrome_ratio = 12; }, 150'000,
         [](auto& format) { return format.vid.monochrome.num == 3 && format.vid.monochrome.den == 4; }},
        {"a codec that is switched off",
         [](auto* test) {
             // H.265 is asked for while VP8 in hardware is in use. The result is H.264, and
             // codec_impl goes back to 0 along with the change of codec.
             test->params.vid_rc.codec_type = KO_VIDEO_CODEC_H265;
             test->format.id = PJMEDIA_FORMAT_VP8;
             test->format.vid.codec_impl = VID_CODEC_IMPL_HW;
         },
         150'000, [](auto& format) { return format.id == PJMEDIA_FORMAT_H264 && format.vid.codec_impl == 0; }},
        {"a codec that somebody lacks",
         [](auto* test) {
             test->params.vid_rc.codec_type = KO_VIDEO_CODEC_H264;
             test->state.codec_mask = KO_VIDEO_CODEC_VP8;
             test->state.has_h264 = false;
             test->state.has_vp8 = true;
         },
         150'000, [](auto& format) { return format.id == PJMEDIA_FORMAT_VP8; }},
        {"key frames on demand", [](auto* test) { test->params.vid_rc.key_frame_interval = -30; }, 150'000,
         [](auto& format) { return format.vid.key_frame_interval == 0; }},
    };
    for (const settings_case& each : cases) {
        SCOPED_TRACE(each.name);
        test_vid_step test;
        each.set_up(&test);
        test.run(each.target);
        EXPECT_TRUE(each.is_right(test.format));
    }
}

// The first size is taken as it is, and a smaller one at once. The delay of 2000 ms runs from the
// first request for the larger size and not from the shrinking: 640 is still refused 3000 ms after
// that.
TEST(VidEncoderSettings, PicturesGrowOnlyAfterAWhile)
{
    const standing_clock clock;
    test_vid_step test;
    const auto width_for = [&](int32_t max_width) {
        test.params.vid_rc.max_encode_width = max_width;
        return test.run(150'000).width;
    };
    EXPECT_EQ(width_for(640), 640U);
    let_time_pass(milliseconds(3000));
    EXPECT_EQ(width_for(480), 480U);
    let_time_pass(milliseconds(3000));
    EXPECT_EQ(width_for(640), 480U);
    let_time_pass(milliseconds(1999));
    EXPECT_EQ(width_for(640), 480U);
    let_time_pass(milliseconds(1));
    EXPECT_EQ(width_for(640), 640U);
}

TEST(VidEncoderSettings, PictureRateReturnsWithTheEndOfItsLimit)
{
    test_vid_step test;
    test.max_fps = 5;
    EXPECT_EQ(test.run(150'000).fps.num, 5);
    // 0 means no limit. Unlike the width, the rate is back in the very next step.
    test.max_fps = 0;
    EXPECT_EQ(test.run(150'000).fps.num, 15);
}

// Looks like an average that has settled at the value after ten samples.
ema_filter known(float value)
{
    return {.value = value, .weight = 0.5f, .last = value, .count = 10};
}

TEST(VidEncoderSettings, EncoderThatIsSlowGetsLessToDo)
{
    test_vid_step test;
    test.format.id = PJMEDIA_FORMAT_VP8;
    test.params.vid_rc.max_encode_width = 640;
    test.params.vid_rc.strm_param.enc_thread_max_latency = 20;
    // Readings are kept by class of bitrate, so the run below has to use 300,000 too.
    auto& times = test.report.encoder.latency_ms[RC_ENCODER_VP8][rc_latency_bitrate_class(300'000)];
    // 640 is too wide with the least effort, and 480 with the next but one.
    times[rc_width_class(640)][rc_effort_class(RC_ENCODER_VP8, -12)] = known(21);
    // 21 ms is above the limit of 20. 640 is out even at -12, so the width falls to 480; there -8
    // is too slow, and -10 has no reading against it.
    times[rc_width_class(480)][rc_effort_class(RC_ENCODER_VP8, -8)] = known(21);
    EXPECT_EQ(test.run(300'000).width, 480U);
    EXPECT_EQ(test.encoder_param.vpx_cpu, -10);

    // The same by the table of settings that were in use, read in either way.
    for (const bool with_fix : {false, true}) {
        for (const uint32_t manageable : {320U, 640U}) {
            SCOPED_TRACE(manageable);
            const standing_clock clock;
            test_vid_step other;
            other.params.vid_rc.enc_p_adj_max_enc_latency = 20;
            other.params.vid_rc.enable_preset_algo_fix = with_fix;
            other.params.vid_rc.codec_type = KO_VIDEO_CODEC_VP8;
            other.format.id = PJMEDIA_FORMAT_VP8;
            rc_encoder_report& encoder = other.report.encoder;
            for (int step = 0; step < 12; step++) {
                // Five seconds are more than the two that a wider picture has to wait, so the
                // delay doesn't hold back any step.
                let_time_pass(milliseconds(5000));
                // Three steps at 320 put a narrow setting on record before 640 is tried.
                other.params.vid_rc.max_encode_width = step < 3 ? 320 : 640;
                const uint32_t width = other.run(300'000).width;
                // The result of each step comes back as a measurement, 21 ms if it is wider than
                // manageable and 19 otherwise, on either side of the limit of 20.
                encoder.presets[encoder.preset_count++] = {.codec = KO_VIDEO_CODEC_VP8,
                                                           .width = static_cast<int16_t>(width),
                                                           .cpu = static_cast<int16_t>(other.encoder_param.vpx_cpu),
                                                           .latency_ms = width > manageable ? 21.0f : 19.0f,
                                                           .frames = 10};
            }
            EXPECT_EQ(other.format.vid.width, manageable) << "with the fix: " << with_fix;
        }
    }
}

TEST(VidEncoderSettings, WidthGoesByOvershootAndQuality)
{
    test_vid_step test;
    test.format.id = PJMEDIA_FORMAT_VP8;
    test.params.vid_rc.max_encode_width = 640;
    test.params.vid_rc.strm_param.overshoot_rate_downgrade_threshold_pct = 20;
    // 0.21 is above the 20 percent allowed. The reading for 480 keeps 640 out as well, which has
    // none of its own, and 320 is left. 110,000 belongs to another class of bitrate without
    // readings, so it gets the full width.
    test.report.encoder.overshoot[rc_overshoot_bitrate_class(90'000)][rc_width_class(480)] = known(0.21f);
    EXPECT_EQ(test.run(90'000).width, 320U);
    EXPECT_EQ(test.run(110'000).width, 640U);

    test_vid_step other;
    other.format.id = PJMEDIA_FORMAT_VP8;
    other.format.vid.width = 480;
    other.params.vid_rc.enable_psnr_resolution_ctrl = 1;
    // Encoding costs more quality here than scaling, 29 dB against 35, so the width goes down from
    // 480 to 320.
    other.report.encoder.scaling_psnr = known(35);
    other.report.encoder.encoding_psnr = known(29);
    EXPECT_EQ(other.run(90'000).width, 320U);
}

}  // namespace
