/// Video calls: what one side sees is compared with what the other one's camera showed.

#include "video_call.h"

class VideoCall : public testing::TestWithParam<uint32_t> {};

TEST_P(VideoCall, ShowsWhatTheCameraSees)
{
    test_video_call call;
    call.begin(GetParam());
    call.run(3000);
    for (const test_viewer* viewer : {&call.alice, &call.bob}) {
        EXPECT_GE(viewer->seen.size(), 35U);  // of 45: a busy machine shows fewer
        EXPECT_GT(viewer->worst_psnr(), 28);
    }
    EXPECT_EQ(call.alice.stat(call.alice.own).enc.key_frames.count, 1U);
}

INSTANTIATE_TEST_SUITE_P(, VideoCall, testing::Values(PJMEDIA_FORMAT_H264, PJMEDIA_FORMAT_VP8),
                         [](const auto& format) { return format.param == PJMEDIA_FORMAT_H264 ? "H264" : "VP8"; });
