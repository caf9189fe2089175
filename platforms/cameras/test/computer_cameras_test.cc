/*
 * Runs the camera system for computers on the calls of stand_in_kernel, so that nodes, formats,
 * pictures and errors can be made up. A test plugs in a node, opens its camera through cameras_,
 * starts it and gives bytes to the kernel, which next_picture() then returns in the format of the
 * start. Failures come back as values that are true when something went wrong and carry a cause.
 */
#include "computer_cameras.h"

#include <thread>

#include "camera_test.h"
#include "stand_in_kernel.h"

namespace {

/// 32 x 16 pixels, red and blue, without Huffman tables, as webcams send it.
constexpr char MOTION_JPEG[] =
    "\xFF\xD8\xFF\xDB\x00\x43\x00\x10\x0B\x0C\x0E\x0C\x0A\x10\x0E\x0D\x0E\x12\x11\x10\x13\x18\x28\x1A\x18\x16"
    "\x16\x18\x31\x23\x25\x1D\x28\x3A\x33\x3D\x3C\x39\x33\x38\x37\x40\x48\x5C\x4E\x40\x44\x57\x45\x37\x38\x50"
    "\x6D\x51\x57\x5F\x62\x67\x68\x67\x3E\x4D\x71\x79\x70\x64\x78\x5C\x65\x67\x63\xFF\xDB\x00\x43\x01\x11\x12"
    "\x12\x18\x15\x18\x2F\x1A\x1A\x2F\x63\x42\x38\x42\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63"
    "\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63"
    "\x63\x63\x63\x63\x63\x63\x63\x63\x63\x63\xFF\xC0\x00\x11\x08\x00\x10\x00\x20\x03\x01\x21\x00\x02\x11\x01"
    "\x03\x11\x01\xFF\xDA\x00\x0C\x03\x01\x00\x02\x11\x03\x11\x00\x3F\x00\xC5\xA2\xBC\xB3\xEF\x0C\x7A\x2B\xF5"
    "\x03\xF3\x93\x62\x8A\xFC\xBC\xFD\x18\xC7\xA2\xBF\x50\x3F\x39\x3F\xFF\xD9";

// V4L2 tells seconds per picture, so 1/30 means 30 pictures per second.
constexpr v4l2_fract RATE_30 = {1, 30};

class ComputerCameras : public camera_test {
protected:
    // Uses the node video0 each time, so another call replaces the camera before it and there is
    // still only one to list.
    std::unique_ptr<camera> open_only_camera(kernel_camera settings)
    {
        kernel_.plug_in("video0", std::move(settings));
        std::unique_ptr<camera> opened;
        EXPECT_FALSE(cameras_->open(cameras_->list().at(0).id, &opened));
        return opened;
    }

    /// What the camera makes of these bytes.
    std::vector<uint8_t> picture_of(camera* device, const std::vector<uint8_t>& bytes, uint32_t flags = 0)
    {
        // False if no streaming camera has a buffer queued, so this also notices buffers that
        // weren't given back.
        EXPECT_TRUE(kernel_.make_picture(bytes, flags));
        std::span<const uint8_t> picture;
        EXPECT_FALSE(device->next_picture(&picture));
        // A copy, since the span only views memory that a later picture may overwrite.
        return {picture.begin(), picture.end()};
    }

    // Declared before cameras_ and so destroyed after it, as the calls point into this kernel.
    stand_in_kernel kernel_;
    // Hides the simulated cameras of camera_test, which these tests don't use.
    const std::shared_ptr<camera_system> cameras_ = computer_cameras_create(kernel_.calls());
};

TEST_F(ComputerCameras, AreListedInTheirOrder)
{
    const std::vector<kernel_format> formats = {{V4L2_PIX_FMT_YUYV, 640, 480, {RATE_30}}};
    kernel_.plug_in("video10",
                    {.card = "Kamera für hinten", .bus = "platform:b", .formats = formats, .orientation = 1});
    kernel_.plug_in("video2", {.card = "Schöne Kamera mit langem Namenä", .formats = formats, .orientation = 0});
    kernel_.plug_in("video3", {.card = "The same in infrared", .formats = {{V4L2_PIX_FMT_GREY, 640, 480, {RATE_30}}}});
    kernel_.plug_in("video4", {.card = "Metadata", .caps = V4L2_CAP_META_CAPTURE | V4L2_CAP_STREAMING});
    kernel_.plug_in("video5", {.card = "Second lens", .formats = formats});

    // The order is that of the node numbers 2, 5 and 10; as text, video10 would come first. video3
    // has only grey pictures and video4 captures no video, so both are missing. video5 has the
    // same place on the bus as video2 and gets #2 after its id.
    const std::vector<device_info> cameras = cameras_->list();
    ASSERT_EQ(cameras.size(), 3U);
    EXPECT_EQ(cameras[0].name, "Schöne Kamera mit langem Namen") << "half a character is left";
    EXPECT_EQ(cameras[0].id, "usb-0000:00:14.0-1");
    // Orientation 0, the front, becomes panel 1, and 1, the back, becomes panel 2. Panel 0 is left
    // for a camera that tells none, like video5.
    EXPECT_EQ(cameras[0].panel, 1);
    EXPECT_TRUE(cameras[0].connected);
    EXPECT_EQ(cameras[1].id, "usb-0000:00:14.0-1#2");
    EXPECT_EQ(cameras[1].panel, 0);
    EXPECT_EQ(cameras[2].name, "Kamera für hinten");
    EXPECT_EQ(cameras[2].panel, 2);
}

TEST_F(ComputerCameras, TellTheirFormats)
{
    const std::unique_ptr<camera> usual =
        open_only_camera({.card = "webcam",
                          .formats = {{V4L2_PIX_FMT_MJPEG, 1280, 720, {RATE_30, {1001, 15000}}},
                                      {V4L2_PIX_FMT_H264, 1280, 720, {RATE_30}},
                                      {V4L2_PIX_FMT_YUYV, 1280, 720, {{1, 10}, {0, 0}}},
                                      {V4L2_PIX_FMT_YUYV, 641, 480, {RATE_30}}}});
    // Motion JPEG appears twice for each rate, as it is and decoded to NV12. The interval
    // 1001/15000 is 14.98 pictures per second and is cut to 14. H.264, the interval 0/0 and the
    // odd width 641 don't appear.
    const std::vector<video_capability> expected = {
        {1280, 720, 30, VIDEO_TYPE_MJPEG}, {1280, 720, 30, VIDEO_TYPE_NV12}, {1280, 720, 14, VIDEO_TYPE_MJPEG},
        {1280, 720, 14, VIDEO_TYPE_NV12},  {1280, 720, 10, VIDEO_TYPE_YUY2},
    };
    EXPECT_EQ(usual->capabilities(), expected);

    // Has no intervals of its own, because the kernel answers for this camera with ranges: sizes
    // from 160 x 120 up to 640 x 480 and 1 to 30 pictures per second.
    const std::unique_ptr<camera> with_ranges =
        open_only_camera({.card = "capture card", .formats = {{V4L2_PIX_FMT_BGR24, 640, 480}}, .has_ranges = true});
    const std::vector<video_capability> found = with_ranges->capabilities();
    ASSERT_FALSE(found.empty());
    EXPECT_EQ(found.front(), (video_capability{640, 480, 30, VIDEO_TYPE_RGB24}));
    EXPECT_TRUE(std::ranges::all_of(found, [](const auto& each) { return each.width <= 640 && each.fps <= 30; }));
}

TEST_F(ComputerCameras, MakePictures)
{
    constexpr video_capability FORMAT = {32, 16, 30, VIDEO_TYPE_NV12};
    const std::unique_ptr<camera> device =
        open_only_camera({.card = "webcam", .formats = {{V4L2_PIX_FMT_NV12, 32, 16, {RATE_30}}}});
    ASSERT_FALSE(device->start(FORMAT));

    const std::vector<uint8_t> picture = make_test_picture(PJMEDIA_FORMAT_NV12, 32, 16, 3);
    // Each round uses up a queued buffer, so the camera has to queue them again.
    for (int i = 0; i < 10; i++)
        EXPECT_EQ(picture_of(device.get(), picture), picture);
    // A buffer with an error or too few bytes gives an empty picture, not a failure, and the good
    // one after them still gets through.
    EXPECT_TRUE(picture_of(device.get(), picture, V4L2_BUF_FLAG_ERROR).empty());
    EXPECT_TRUE(picture_of(device.get(), {1, 2, 3}).empty()) << "a part is missing";
    EXPECT_EQ(picture_of(device.get(), picture), picture);

    // The kernel has no picture ready here, so it is wake() that lets next_picture() return, and
    // that isn't a failure.
    device->wake();
    std::span<const uint8_t> none;
    EXPECT_FALSE(device->next_picture(&none));
    device->stop();
    EXPECT_FALSE(kernel_.is_streaming());
}

TEST_F(ComputerCameras, LeaveOutTheGapsBetweenRows)
{
    // The 64 is the stride: each row of 32 luma bytes takes up 64 in the buffer.
    const std::unique_ptr<camera> device =
        open_only_camera({.card = "webcam", .formats = {{V4L2_PIX_FMT_YUV420, 32, 16, {RATE_30}, 64}}});
    ASSERT_FALSE(device->start({32, 16, 30, VIDEO_TYPE_I420}));

    const std::vector<uint8_t> picture = make_test_picture(PJMEDIA_FORMAT_I420, 32, 16, 5);
    std::vector<uint8_t> with_gaps;
    // The first 512 bytes are 16 luma rows of 32, the rest chroma rows of 16. Each row gets a gap
    // as long as itself, so 768 bytes become 1536. The body sets row_size before the loop's step
    // uses it.
    for (size_t at = 0, row_size = 32; at < picture.size(); at += row_size) {
        row_size = at < 32 * 16 ? 32 : 16;
        with_gaps.insert(with_gaps.end(), picture.begin() + at, picture.begin() + at + row_size);
        with_gaps.resize(with_gaps.size() + row_size);
    }
    EXPECT_EQ(picture_of(device.get(), with_gaps), picture);
    // The last gap is only 16 bytes long, so cutting 32 also takes the last chroma row.
    with_gaps.resize(with_gaps.size() - 32);
    EXPECT_TRUE(picture_of(device.get(), with_gaps).empty());
}

TEST_F(ComputerCameras, DecodeMotionJpeg)
{
    const std::unique_ptr<camera> device =
        open_only_camera({.card = "webcam", .formats = {{V4L2_PIX_FMT_MJPEG, 32, 16, {RATE_30}}}});
    ASSERT_FALSE(device->start({32, 16, 30, VIDEO_TYPE_NV12}));

    // Without the terminator that the literal adds. The data has zero bytes inside, so its length
    // must come from the array.
    const std::vector<uint8_t> jpeg(MOTION_JPEG, std::end(MOTION_JPEG) - 1);
    const std::vector<uint8_t> picture = picture_of(device.get(), jpeg);
    ASSERT_EQ(picture.size(), 32U * 16 * 3 / 2);
    // JPEG loses detail, so the colours are only compared roughly, well inside the left and the
    // right half.
    EXPECT_GT(test_picture_colour(PJMEDIA_FORMAT_NV12, 32, 16, picture, 4, 8).red, 200);
    EXPECT_GT(test_picture_colour(PJMEDIA_FORMAT_NV12, 32, 16, picture, 28, 8).blue, 200);
    EXPECT_TRUE(picture_of(device.get(), {jpeg.begin(), jpeg.begin() + 20}).empty());
}

TEST_F(ComputerCameras, TellWhatIsWrong)
{
    std::unique_ptr<camera> device;
    EXPECT_EQ(cameras_->open("usb-7", &device).cause, device_failure::NOT_FOUND);

    // Every camera has the same place on the bus here.
    const kernel_format nv12 = {V4L2_PIX_FMT_NV12, 32, 16, {RATE_30}};
    // The kernel fails only when buffers are asked for, so opening works and the start tells of
    // it.
    device = open_only_camera({.card = "busy", .formats = {nv12}, .failure = EBUSY});
    EXPECT_EQ(device->start({32, 16, 30, VIDEO_TYPE_NV12}).cause, device_failure::IN_USE);
    // The kernel takes 32 x 16 in place of the unknown size. That has to be noticed before the
    // buffers are asked for, or the cause would be IN_USE again.
    EXPECT_EQ(device->start({640, 480, 30, VIDEO_TYPE_NV12}).cause, device_failure::NOT_USABLE);

    device = open_only_camera({.card = "loose", .formats = {nv12}});
    ASSERT_FALSE(device->start({32, 16, 30, VIDEO_TYPE_NV12}));
    // Closes the writing end of the node's pipe, which ends a poll() on it; calls on the node then
    // get ENODEV.
    kernel_.pull_out("video0");
    std::span<const uint8_t> picture;
    EXPECT_EQ(device->next_picture(&picture).cause, device_failure::NOT_FOUND);
}

TEST_F(ComputerCameras, TellWhenTheyChange)
{
    const kernel_camera webcam = {.card = "webcam", .formats = {{V4L2_PIX_FMT_NV12, 32, 16, {RATE_30}}}};
    std::thread world([&] { kernel_.plug_in("video0", webcam); });
    // The node may appear before the wait begins, and such a change has to count too.
    EXPECT_TRUE(cameras_->wait_for_change());
    world.join();
    EXPECT_EQ(cameras_->list().size(), 1U);
    world = std::thread([&] { kernel_.pull_out("video0"); });
    // A wait may still return for an earlier change, so the list decides when to stop.
    while (!cameras_->list().empty())
        ASSERT_TRUE(cameras_->wait_for_change());
    world.join();
    // Comes before the wait, so it has to last and not just wake a thread that waits already.
    cameras_->stop_waiting();
    EXPECT_FALSE(cameras_->wait_for_change());
}

}  // namespace
