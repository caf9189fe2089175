#include <ko/virtual_video_capture_driver.h>

#include "camera_test.h"

namespace {

constexpr video_capability VGA = {640, 480, 30, VIDEO_TYPE_NV12};
constexpr video_capability HD = {1280, 720, 30, VIDEO_TYPE_NV12};

using adapter = virtual_video_capture_driver_electron_adapter;

class VirtualVideoCaptureDriver : public camera_test {
protected:
    VirtualVideoCaptureDriver()
    {
        plug_in({VGA, HD});
        plug_in({VGA}, "usb-2");
        set_virtual_video_driver_factory(
            [](int32_t) { return std::make_shared<adapter>(video_capture_driver_create(), CAMERA); });
    }
    ~VirtualVideoCaptureDriver() override { set_virtual_video_driver_factory(nullptr); }

    std::shared_ptr<virtual_video_capture_driver> open(const video_capability& wanted)
    {
        std::shared_ptr<virtual_video_capture_driver> driver = create_virtual_video_driver(0);
        EXPECT_EQ(driver->init(
                      taker_.callback(), [this](const auto& current) { told_ = current; }, wanted),
                  DEVICE_OKAY);
        return driver;
    }

    picture_taker taker_;
    video_capability told_;
};

TEST_F(VirtualVideoCaptureDriver, GivesWhatItsCameraHas)
{
    const std::shared_ptr<virtual_video_capture_driver> driver = open(VGA);
    EXPECT_EQ(driver->get_current_capability(), VGA);
    EXPECT_EQ(driver->start(), DEVICE_OKAY);
    EXPECT_EQ(driver->update_request({320, 240, 30, VIDEO_TYPE_NV12}), DEVICE_OKAY);
    EXPECT_EQ(cameras_->format(CAMERA), HD) << "without what is asked for, the best";
    EXPECT_TRUE(happens([&] { return cameras_->tick(CAMERA) && taker_.format() == HD; }));

    // The wishes of a second one don't count.
    EXPECT_EQ(open(VGA)->get_current_capability(), HD);
}

TEST_F(VirtualVideoCaptureDriver, ChangesItsCamera)
{
    const std::shared_ptr<virtual_video_capture_driver> driver = open(HD);
    EXPECT_EQ(driver->start(), DEVICE_OKAY);
    EXPECT_EQ(electron_adapter_select_device(static_cast<adapter*>(driver.get()), "usb-2"), DEVICE_OKAY);
    EXPECT_EQ(told_, VGA);
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-2") && taker_.format() == VGA; }));

    told_ = {};
    EXPECT_EQ(electron_adapter_select_device(static_cast<adapter*>(driver.get()), "usb-3"), DEVICE_VIDEO_NOT_FOUND);
    driver->detach();
    EXPECT_EQ(electron_adapter_select_device(static_cast<adapter*>(driver.get()), CAMERA), DEVICE_OKAY);
    EXPECT_EQ(told_, video_capability());
}

}  // namespace
