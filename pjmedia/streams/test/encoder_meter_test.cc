/// What the rate control learns of the encoder.

#include "video/encoder_meter.h"

#include <gtest/gtest.h>

#include <ko/params/vid_rc.h>
#include <ko/params/vid_stream.h>
#include <pjmedia/rc_encoder_classes.h>

// Feeds pictures of known size and encoding time to one meter and reads the averages back from the
// report that it keeps. With an interval of 2, two pictures make one sample, and a sample size of
// 1 makes each average equal to the latest sample. The averages lie in tables, so the test looks
// them up by the classes of codec, bitrate, width and effort.
TEST(EncoderMeter, SortsWhatItSeesIntoClasses)
{
    pjmedia_vid_codec_param codec;
    codec.enc_fmt.id = PJMEDIA_FORMAT_VP8;
    codec.enc_fmt.vid.width = 480;
    codec.enc_fmt.vid.fps = {10, 1};
    codec.enc_fmt.vid.avg_bps = 80'000;  // 1,000 bytes for each picture
    codec.encoder_param.vpx_cpu = -8;
    ko_vid_stream_params params;
    params.overshoot_rate_sample_interval = params.enc_thread_latency_sample_interval = 2;
    params.overshoot_rate_ema_sample_size = params.enc_thread_latency_ema_sample_size = 1;
    params.comb_psnr_ema_sample_size = 1;

    encoder_meter meter;
    const auto add = [&](float msec, uint32_t bytes) {
        meter.add(codec, params,
                  {.msec = {.value = msec, .last = msec},
                   .bytes = bytes,
                   .key_packets = 0,
                   .encoding_psnr = 30,
                   .scaling_psnr = 30});
    };
    add(10, 1000);
    add(20, 1500);
    const rc_encoder_report& report = meter.report();
    EXPECT_EQ(report.bytes, 2500U);
    const size_t width = rc_width_class(480);
    const ema_filter& overshoot = report.overshoot[rc_overshoot_bitrate_class(80'000)][width];
    // The two pictures have 2,500 bytes where 2,000 were planned, and 500 / 2,000 is 0.25.
    EXPECT_FLOAT_EQ(overshoot.value, 0.25f);
    EXPECT_TRUE(rtcp_ema_filter_is_valid(overshoot));
    const auto& latencies = report.latency_ms[RC_ENCODER_VP8][rc_latency_bitrate_class(80'000)][width];
    EXPECT_FLOAT_EQ(latencies[rc_effort_class(RC_ENCODER_VP8, -8)].value, 15);
    // Encoding and scaling each add the error of 30 dB. Twice the error costs 10 * log10(2) = 3.01
    // dB.
    EXPECT_NEAR(report.combined_psnr.value, 26.99, 0.01);
    ASSERT_EQ(report.preset_count, 1U);
    EXPECT_EQ(report.presets[0].cpu, -8);
    EXPECT_EQ(report.presets[0].frames, 2U);

    // A sample never mixes two settings.
    add(50, 5000);
    // The picture of 50 ms and 5,000 bytes is half a sample when the setting changes. It is
    // dropped, otherwise the next averages would not be 10 ms and 0.
    codec.encoder_param.vpx_cpu = -6;
    add(10, 1000);
    add(10, 1000);
    EXPECT_FLOAT_EQ(latencies[rc_effort_class(RC_ENCODER_VP8, -6)].value, 10);
    EXPECT_FLOAT_EQ(overshoot.value, 0);
    EXPECT_EQ(report.preset_count, 2U);
}
