/// Formats of sound and pictures.

#include <pjmedia/format.h>

#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/process_pool.h"
#include "testing/test_pool.h"

namespace {

// Checks the table of video formats and the sizes computed from it: where planes lie in a picture,
// which sizes are refused, how rows are registered and how a format is written as text. The
// fixture sets up the manager that lookups with a null manager go to, while one test makes a small
// table of its own to fill it up. Layouts are computed by the apply_fmt of the row that a lookup
// by id returns.
class VideoFormat : public testing::Test {
protected:
    VideoFormat()
    {
        pjmedia_video_format_mgr* mgr = nullptr;
        // Made from the pool of the process and not from pool_, as the fixture never destroys it.
        // Each test makes this call again, and it has to succeed each time.
        EXPECT_EQ(pjmedia_video_format_mgr_create(process_pool(), 64, 0, &mgr), PJ_SUCCESS);
    }
    test_pool pool_;
};

}  // namespace

TEST_F(VideoFormat, LaysPlanesOutWithoutGapsOrOverlaps)
{
    // Odd sizes show the rounding. I420 at 5 x 3 has 15 bytes of luma and two chroma planes of 3 x
    // 2 = 6 bytes, 27 in all, starting at 0, 15 and 21.
    struct {
        uint32_t id, width, height;
        size_t frame_bytes;
        std::vector<uint32_t> strides;
        // In the order of the planes, not of memory: YV12 has the same planes as I420, but its
        // second one lies last, at 21.
        std::vector<int> offsets;
    } const CASES[] = {
        {PJMEDIA_FORMAT_I420, 5, 3, 27, {5, 3, 3}, {0, 15, 21}},
        {PJMEDIA_FORMAT_YV12, 5, 3, 27, {5, 3, 3}, {0, 21, 15}},
        {PJMEDIA_FORMAT_NV12, 5, 3, 27, {5, 6}, {0, 15}},
        {PJMEDIA_FORMAT_I422, 5, 3, 30, {5, 2, 2}, {0, 15, 22}},
        {PJMEDIA_FORMAT_GBRP, 5, 3, 45, {5, 5, 5}, {0, 15, 30}},
        {PJMEDIA_FORMAT_YUY2, 6, 2, 24, {12}, {0}},
        {PJMEDIA_FORMAT_H264, 640, 360, 691'200, {1920}, {0}},
    };
    for (const auto& c : CASES) {
        SCOPED_TRACE(pjmedia_fourcc_text(c.id).text);
        const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, c.id);
        ASSERT_NE(info, nullptr);

        // Exactly as large as the frame should be.
        std::vector<uint8_t> picture(c.frame_bytes);
        pjmedia_video_apply_fmt_param param = {.width = c.width, .height = c.height, .buffer = picture.data()};
        ASSERT_EQ(info->apply_fmt(info, &param), PJ_SUCCESS);
        EXPECT_EQ(param.frame_bytes, c.frame_bytes);
        ASSERT_EQ(info->plane_cnt, c.strides.size());
        // Goes beyond the planes in use: the rest must have stride 0 and a null pointer.
        for (size_t i = 0; i < PJMEDIA_MAX_VIDEO_PLANES; i++) {
            EXPECT_EQ(param.strides[i], i < c.strides.size() ? c.strides[i] : 0) << i;
            EXPECT_EQ(param.planes[i], i < c.offsets.size() ? picture.data() + c.offsets[i] : nullptr) << i;
        }
    }
}

TEST_F(VideoFormat, SizesThatDontFitAreRefused)
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_I420, 1280, 720, 30, 1);
    // 12 bits for each pixel, 30 times a second.
    EXPECT_EQ(format.vid.avg_bps, 1280u * 720 * 12 * 30);
    EXPECT_EQ(pjmedia_format_get_video_frame_size(&format), 1280 * 720 * 3 / 2);

    // Would be 0 bytes if the stride wrapped.
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_RGBA, 1u << 30, 1, 30, 0);
    // A frame rate with denominator 0 gives no bit rate instead of a division by zero.
    EXPECT_EQ(format.vid.avg_bps, 0u);
    EXPECT_EQ(pjmedia_format_get_video_frame_size(&format), -1);
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_I420, 60'000, 60'000, 30, 1);
    // 60'000 x 60'000 x 1.5 is 5.4e9 bytes, more than 32 bits hold.
    EXPECT_EQ(pjmedia_format_get_video_frame_size(&format), -1);
}

TEST_F(VideoFormat, ARowReplacesTheOneWithItsIdUntilTheTableIsFull)
{
    pjmedia_video_format_mgr* small = nullptr;
    ASSERT_EQ(pjmedia_video_format_mgr_create(pool_, 21, 0, &small), PJ_SUCCESS);
    // A second manager does not take the place of the instance.
    EXPECT_NE(small, pjmedia_video_format_mgr_instance());

    pjmedia_video_format_info row = *pjmedia_get_video_format_info(small, PJMEDIA_FORMAT_I420);
    EXPECT_EQ(pjmedia_register_video_format_info(small, &row), PJ_SUCCESS);
    // The very address comes back: the table refers to the caller's row, which must live as long
    // as the table is used.
    EXPECT_EQ(pjmedia_get_video_format_info(small, PJMEDIA_FORMAT_I420), &row);

    pjmedia_video_format_info another = row;
    another.id = pjmedia_fourcc("AAAA");
    EXPECT_EQ(pjmedia_register_video_format_info(small, &another), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_get_video_format_info(small, another.id), &another);
    EXPECT_EQ(pjmedia_get_video_format_info(small, PJMEDIA_FORMAT_I420), &row);
    // A full table refuses even a row whose id it already has.
    EXPECT_EQ(pjmedia_register_video_format_info(small, &another), PJ_ETOOMANY);
}

TEST(FormatDump, CutsWhatDoesNotFit)
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_H264, 640, 480, 15, 1);
    char buffer[256];
    EXPECT_STREQ(pjmedia_format_dump(&format, buffer, sizeof buffer),
                 "VIDEO format = H264, size = 640 x 480, avg 0kb, @15:1 fps, key frame interval: 0 sec, "
                 "profile(level): 0(0)");
    // 13 bytes hold twelve characters and the terminating zero.
    EXPECT_STREQ(pjmedia_format_dump(&format, buffer, 13), "VIDEO format");
}
