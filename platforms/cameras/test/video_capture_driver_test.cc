/*
 * Checks video_capture_driver on simulated cameras: which camera format it picks, what it hands
 * over, its states and failures, sharing, and that callbacks end with stop(). A driver is given an
 * id and a callback by init(), then started, and finds its camera in the system that camera_test
 * installs. Pictures come when a test calls tick(), and end up in a picture_taker. Takers are
 * declared before their drivers, because the callback points at them.
 */
#include <ko/video_capture_driver.h>

#include <set>
#include <thread>

#include "camera_test.h"
#include "testing/happens.h"
#include "testing/test_clock.h"

namespace {

using std::chrono::seconds;

constexpr video_capability VGA = {640, 480, 30, VIDEO_TYPE_NV12};
constexpr video_capability HD = {1280, 720, 30, VIDEO_TYPE_NV12};

class VideoCaptureDriver : public camera_test {
protected:
    std::shared_ptr<video_capture_driver> open(picture_taker* taker, const char* id = CAMERA)
    {
        std::shared_ptr<video_capture_driver> driver = video_capture_driver_create();
        // Succeeds even for an id that no camera has; only start() tells.
        EXPECT_EQ(driver->init(id, taker->callback()), DEVICE_OKAY);
        return driver;
    }

    void expect_pictures(const picture_taker& taker, const char* id = CAMERA)
    {
        const int before = taker.count();
        // Ticks anew with each try, so a picture that is handed over late does no harm. Only those
        // after this call count.
        EXPECT_TRUE(happens([&] { return cameras_->tick(id) && taker.count() > before; }));
    }
};

TEST_F(VideoCaptureDriver, HandsOverWhatWasAskedFor)
{
    // What is offered, wanted and chosen. With VGA wanted, HD in NV12 wins over Motion JPEG in the
    // exact size. With 20 pictures per second wanted, 15 wins over 5 and 30; with 15 wanted, 30
    // wins over 60.
    const struct {
        std::vector<video_capability> offered;
        video_capability wanted;
        video_capability chosen;
    } cases[] = {
        // As they are
        {{HD, {640, 480, 30, VIDEO_TYPE_YUY2}, VGA}, VGA, VGA},
        // Other bytes; a larger picture rather than a smaller one
        {{HD, {640, 480, 30, VIDEO_TYPE_YUY2}}, VGA, {640, 480, 30, VIDEO_TYPE_YUY2}},
        {{{320, 240, 30, VIDEO_TYPE_I420}, {1280, 960, 30, VIDEO_TYPE_UYVY}}, VGA, {1280, 960, 30, VIDEO_TYPE_UYVY}},
        {{{1280, 720, 30, VIDEO_TYPE_RGB24}, {320, 240, 30, VIDEO_TYPE_NV12}}, VGA, {1280, 720, 30, VIDEO_TYPE_RGB24}},
        {{{640, 480, 30, VIDEO_TYPE_MJPEG}, HD}, VGA, HD},
        // The highest rate up to the wanted one, else the lowest above
        {{{640, 480, 5, VIDEO_TYPE_NV12}, {640, 480, 15, VIDEO_TYPE_NV12}, VGA},
         {640, 480, 20, VIDEO_TYPE_NV12},
         {640, 480, 15, VIDEO_TYPE_NV12}},
        {{{640, 480, 60, VIDEO_TYPE_NV12}, VGA}, {640, 480, 15, VIDEO_TYPE_NV12}, VGA},
    };
    for (const auto& each : cases) {
        // The distance from the array's start is the case's index, so each case has a camera of
        // its own.
        const std::string id = "usb-" + std::to_string(&each - cases);
        SCOPED_TRACE(id);
        plug_in(each.offered, id.c_str());
        picture_taker taker;
        const std::shared_ptr<video_capture_driver> driver = open(&taker, id.c_str());
        ASSERT_EQ(driver->start(each.wanted), DEVICE_OKAY);
        EXPECT_EQ(cameras_->format(id), each.chosen);
        std::set<uint32_t> numbers;
        for (int i = 0; i < 3; i++) {
            expect_pictures(taker, id.c_str());
            numbers.insert(taker.number());
        }
        // The taker gets the wanted format whatever the camera runs in, so the driver converts and
        // scales in between.
        EXPECT_EQ(taker.format(), each.wanted);
        EXPECT_GT(numbers.size(), 1U) << "it is always the same picture";
        EXPECT_EQ(driver->stop(), DEVICE_OKAY);
        // An empty format means that the camera isn't running.
        EXPECT_EQ(cameras_->format(id), video_capability()) << "other programs can't have it";
    }
}

TEST_F(VideoCaptureDriver, TellsWhyItHasNoPictures)
{
    plug_in({VGA});
    plug_in({{640, 480, 30, VIDEO_TYPE_MJPEG}}, "usb-2");
    picture_taker taker;
    EXPECT_EQ(open(&taker, "usb-3")->start(VGA), DEVICE_VIDEO_NOT_FOUND);
    // The camera is there, but it offers only Motion JPEG, which the driver doesn't choose.
    EXPECT_EQ(open(&taker, "usb-2")->start(VGA), DEVICE_VIDEO_NO_CAPABILITIES);

    const std::shared_ptr<video_capture_driver> driver = open(&taker);
    const struct {
        int os_errno;
        int32_t status;
    } cases[] = {{EBUSY, DEVICE_VIDEO_IN_USE}, {EACCES, DEVICE_VIDEO_NOT_AUTHORISED}, {EIO, DEVICE_VIDEO_OTHER}};
    for (const auto& each : cases) {
        cameras_->fail_with(CAMERA, each.os_errno);
        EXPECT_EQ(driver->start(VGA), each.status);
        // A failed start leaves the driver initialised, so it can be started again without another
        // init().
        EXPECT_EQ(driver->get_state(), kCameraInitialized);
    }
    cameras_->fail_with(CAMERA, 0);
    EXPECT_EQ(driver->start(VGA), DEVICE_OKAY);
    expect_pictures(taker);
}

TEST_F(VideoCaptureDriver, DoesntWaitForeverForABlockedCamera)
{
    plug_in({VGA});
    cameras_->block(CAMERA, true);
    picture_taker taker;
    const std::shared_ptr<video_capture_driver> driver = open(&taker);
    // Stays -1 until start() has returned.
    std::atomic<int32_t> status = -1;
    // Needs its own thread, as start() doesn't return while the test lets the time pass that it
    // waits for.
    std::thread starting([&] { status = driver->start(VGA); });
    EXPECT_TRUE(happens([&] {
        let_time_pass(seconds(1));
        return status >= 0;
    }));
    starting.join();
    EXPECT_EQ(status, DEVICE_VIDEO_TIMEOUT);

    cameras_->block(CAMERA, false);
    // The timeout must leave nothing behind that hinders another start of the same driver.
    EXPECT_EQ(driver->start(VGA), DEVICE_OKAY);
    expect_pictures(taker);
}

TEST_F(VideoCaptureDriver, KeepsToItsStates)
{
    plug_in({VGA});
    plug_in({HD}, "usb-2");
    picture_taker taker;
    const std::shared_ptr<video_capture_driver> driver = video_capture_driver_create();
    // 1 is the answer to a call that doesn't fit the state, here a start before init(). An init()
    // without a callback gets it too and changes nothing, as the next one succeeds.
    EXPECT_EQ(driver->start(VGA), 1);
    EXPECT_EQ(driver->init(CAMERA, nullptr), 1);
    EXPECT_EQ(driver->init(CAMERA, taker.callback()), DEVICE_OKAY);
    EXPECT_EQ(driver->init(CAMERA, taker.callback()), 1);

    // A camera that stands still is only exchanged.
    EXPECT_EQ(driver->select_camera("usb-2", VGA), DEVICE_OKAY);
    EXPECT_EQ(driver->get_state(), kCameraInitialized);
    EXPECT_EQ(driver->start(VGA), DEVICE_OKAY);
    EXPECT_EQ(driver->start(VGA), 1);
    expect_pictures(taker, "usb-2");

    // While the driver runs, the new camera starts at once, and the old one stands still
    // afterwards.
    EXPECT_EQ(driver->select_camera(CAMERA, VGA), DEVICE_OKAY);
    expect_pictures(taker);
    EXPECT_FALSE(cameras_->tick("usb-2"));
    EXPECT_EQ(driver->select_camera("usb-3", VGA), DEVICE_VIDEO_NOT_FOUND);
    EXPECT_EQ(driver->get_state(), kCameraFailed);
    // After a failed switch, another select_camera() is enough to run again, without start().
    EXPECT_EQ(driver->select_camera("usb-2", VGA), DEVICE_OKAY);
    EXPECT_EQ(driver->get_state(), kCameraRunning);
}

TEST_F(VideoCaptureDriver, SharesItsCamera)
{
    plug_in({VGA, HD});
    EXPECT_EQ(get_video_capabilities(CAMERA), (std::vector{VGA, HD}));
    picture_taker small_taker, large_taker;
    const std::shared_ptr<video_capture_driver> small = open(&small_taker), large = open(&large_taker);
    ASSERT_EQ(small->start({320, 240, 15, VIDEO_TYPE_NV12}), DEVICE_OKAY);
    // 320 x 240 isn't offered, so the camera runs in VGA and the pictures are made smaller.
    EXPECT_EQ(cameras_->format(CAMERA), VGA);
    ASSERT_EQ(large->start(HD), DEVICE_OKAY);
    // The larger wish wins: the camera goes over to HD for both drivers and is still open only
    // once.
    EXPECT_EQ(cameras_->format(CAMERA), HD);
    EXPECT_EQ(cameras_->open_count(), 1);

    expect_pictures(large_taker);
    expect_pictures(small_taker);
    EXPECT_EQ(large_taker.format(), HD);
    EXPECT_EQ(small_taker.format().width, 320);
    EXPECT_EQ(large->stop(), DEVICE_OKAY);
    // The stop of one driver must not take the camera from the other.
    expect_pictures(small_taker);
}

TEST_F(VideoCaptureDriver, FindsACameraThatWasLostAndCameBack)
{
    plug_in({VGA});
    picture_taker taker;
    const std::shared_ptr<video_capture_driver> driver = open(&taker);
    ASSERT_EQ(driver->start(VGA), DEVICE_OKAY);
    expect_pictures(taker);
    cameras_->pull_out(CAMERA);
    // Stopping succeeds although the camera is gone, and leaves the driver ready for another
    // start.
    EXPECT_EQ(driver->stop(), DEVICE_OKAY);
    EXPECT_NE(driver->start(VGA), DEVICE_OKAY);

    plug_in({VGA});
    EXPECT_EQ(driver->start(VGA), DEVICE_OKAY);
    expect_pictures(taker);

    EXPECT_EQ(driver->stop(), DEVICE_OKAY);
    // VGA is no longer offered, so the start has to ask for the formats again and make do with HD.
    cameras_->change_formats(CAMERA, {HD});
    EXPECT_EQ(driver->start(VGA), DEVICE_OKAY);
    expect_pictures(taker);

    cameras_->fail_with(CAMERA, EIO);
    // The failure hits a running camera, so the test ticks until it gives no more pictures.
    EXPECT_TRUE(happens([&] { return !cameras_->tick(CAMERA); }));
    EXPECT_EQ(driver->stop(), DEVICE_OKAY);
    cameras_->fail_with(CAMERA, 0);
    EXPECT_EQ(driver->start(VGA), DEVICE_OKAY);
    expect_pictures(taker);
}

TEST_F(VideoCaptureDriver, NeverCallsBackAfterItsStop)
{
    plug_in({VGA, HD});
    std::atomic<bool> is_over = false;
    // Ticks without a pause, so that a picture can be under way at the moment of a stop().
    std::thread camera([&] {
        while (!is_over)
            cameras_->tick(CAMERA);
    });
    picture_taker other_taker;
    const std::shared_ptr<video_capture_driver> other = open(&other_taker);
    for (int i = 0; i < 200; i++) {
        // Gone at the end of each round, so a late callback would write into a destroyed object.
        picture_taker taker;
        const std::shared_ptr<video_capture_driver> driver = open(&taker);
        // The rounds mix formats, sharing and waiting, so stop() meets different situations. Round
        // 15 runs in VGA, shares the camera and has had a picture; round 1 has none of the sharing
        // or waiting.
        ASSERT_EQ(driver->start(i % 2 ? VGA : HD), DEVICE_OKAY);
        if (i % 3 == 0) {
            ASSERT_EQ(other->start(VGA), DEVICE_OKAY);
        }
        if (i % 5 == 0) {
            ASSERT_TRUE(happens([&] { return taker.count() > 0; }));
        }
        ASSERT_EQ(driver->stop(), DEVICE_OKAY);
        const int count = taker.count();
        // Leaves a late picture time to raise the count. The result isn't checked, as the other
        // driver was started only in every third round.
        other->stop();
        ASSERT_EQ(taker.count(), count);
    }
    is_over = true;
    camera.join();
}

TEST_F(VideoCaptureDriver, MakesBlackPictures)
{
    std::vector<uint8_t> picture;
    // Motion JPEG has no fixed layout that could be filled with black.
    EXPECT_EQ(make_black_frame(&picture, {640, 480, 30, VIDEO_TYPE_MJPEG}), -1);
    // 32768 x 32768 pixels would take 1.5 GiB in NV12.
    EXPECT_EQ(make_black_frame(&picture, {0x8000, 0x8000, 30, VIDEO_TYPE_NV12}), -1);
    for (const video_type type : {VIDEO_TYPE_NV12, VIDEO_TYPE_YUY2, VIDEO_TYPE_BGRA}) {
        SCOPED_TRACE(type);
        EXPECT_EQ(make_black_frame(&picture, {640, 480, 30, type}), 0);
        // Looks at the last pixel, which is black only if the picture was filled to its end.
        const auto colour = test_picture_colour(video_type_to_format_id(type), 640, 480, picture, 639, 479);
        EXPECT_EQ(colour.green + colour.red + colour.blue, 0);
    }
}

}  // namespace
