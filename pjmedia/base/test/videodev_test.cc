/// The registry of video devices.

#include <pjmedia/videodev.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <pj/status.h>

#include "testing/process_pool.h"
#include "testing/simulated_devices/test_picture.h"
#include "testing/simulated_devices/video_devices.h"
#include "testing/test_pool.h"

namespace {

// Cameras can switch, which the test of streams needs in order to move an open stream to another
// device.
simulated_video_device camera(const std::string& name)
{
    return {.name = name, .dir = PJMEDIA_DIR_CAPTURE, .caps = PJMEDIA_VID_DEV_CAP_SWITCH};
}

simulated_video_device renderer(const std::string& name)
{
    return {.name = name, .dir = PJMEDIA_DIR_RENDER};
}

// Walks the ids upwards from 0 until one is refused. This finds each device only because ids have
// no gaps, which the check inside confirms on the way.
std::vector<std::string> device_names()
{
    std::vector<std::string> names;
    pjmedia_vid_dev_info info;
    for (int32_t id = 0; pjmedia_vid_dev_get_info(id, &info) == PJ_SUCCESS; id++) {
        EXPECT_EQ(info.id, id);
        names.push_back(info.name);
    }
    return names;
}

/// Id of the device to which another id leads, or the status.
int32_t resolve(int32_t id)
{
    pjmedia_vid_dev_info info;
    const pj_status_t status = pjmedia_vid_dev_get_info(id, &info);
    // One number can carry both: success is 0, and the error statuses are far larger than any
    // device id.
    return status ? status : info.id;
}

/// The registry stays as it is until the process ends: each test needs one of its own.
class VideoDevices : public testing::Test {
protected:
    test_pool pool_;
};

TEST_F(VideoDevices, EveryDeviceHasAnIdUntilTheNextRefresh)
{
    // Before the registry is set up, a driver is refused whatever it is, even a null one.
    EXPECT_EQ(pjmedia_vid_register_factory(nullptr), PJMEDIA_EVID_INIT);
    ASSERT_EQ(pjmedia_vid_dev_subsys_init(pool_.factory()), PJ_SUCCESS);
    // With no devices the default leads nowhere, which has a status other than that of an invalid
    // id.
    EXPECT_EQ(resolve(PJMEDIA_VID_DEFAULT_CAPTURE_DEV), PJMEDIA_EVID_NODEFDEV);

    simulated_video_driver* screens = simulated_video_driver::add({renderer("canvas")}, "canvas");
    simulated_video_driver::add({renderer("layer"), camera("front")}, "metal 2");
    // Ids follow the order of registration: canvas 0, layer 1, front 2, webcams from 3 on. Not all
    // 16 webcams find room, and those beyond the limit get no id.
    simulated_video_driver::add(std::vector(16, camera("webcam")), "usb");
    EXPECT_EQ(pjmedia_vid_dev_subsys_init(pool_.factory()), PJ_SUCCESS);  // changes nothing
    EXPECT_EQ(pjmedia_vid_dev_count(), PJMEDIA_VID_DEV_MAX_DEVS);
    EXPECT_EQ(resolve(PJMEDIA_VID_DEFAULT_RENDER_DEV), 0);
    // This special id leads to the renderer of the driver whose name begins with "metal", not to
    // the first renderer there is.
    EXPECT_EQ(resolve(PJMEDIA_VID_METAL_RENDER_DEV), 1);
    EXPECT_EQ(resolve(PJMEDIA_VID_DEFAULT_CAPTURE_DEV), 2);
    // Below the special ids and, in the next line, just past the last real one: both are refused.
    EXPECT_EQ(resolve(PJMEDIA_VID_METAL_RENDER_DEV - 1), PJMEDIA_EVID_INVDEV);
    EXPECT_EQ(resolve(PJMEDIA_VID_DEV_MAX_DEVS), PJMEDIA_EVID_INVDEV);

    EXPECT_FALSE(pjmedia_vid_dev_need_refresh());
    // The change only marks the registry as outdated. The ids stay as they are until the refresh.
    screens->change_devices({renderer("canvas"), renderer("projector")});
    EXPECT_TRUE(pjmedia_vid_dev_need_refresh());
    EXPECT_EQ(pjmedia_vid_dev_refresh(), PJ_SUCCESS);
    EXPECT_FALSE(pjmedia_vid_dev_need_refresh());
    // The projector takes id 1 and moves those behind it up by one: layer 2, front 3, webcams from
    // 4 on. The limit of 16 leaves room for 12 of them, one fewer than before.
    EXPECT_THAT(device_names(), testing::Contains("webcam").Times(12));
    EXPECT_EQ(resolve(PJMEDIA_VID_METAL_RENDER_DEV), 2);
}

/// A driver whose devices can't be asked.
struct broken_driver : pjmedia_vid_dev_factory {
    int destroyed = 0;
    // Belongs to the object instead of being shared, so that a test can exchange single functions
    // while the driver is registered.
    pjmedia_vid_dev_factory_op table = {
        .init = [](auto*) -> pj_status_t { return PJ_SUCCESS; },
        .destroy = [](auto* factory) -> pj_status_t {
            // The comma counts the call first and then returns success.
            return static_cast<broken_driver*>(factory)->destroyed++, PJ_SUCCESS;
        },
        .get_dev_count = [](auto*) { return 1u; },
        .get_dev_info = [](auto*, uint32_t, auto*) -> pj_status_t { return PJMEDIA_EVID_SYSERR; },
        .default_param = [](auto*, auto*, uint32_t, auto*) -> pj_status_t { return PJ_SUCCESS; },
        .create_stream = [](auto*, auto*, auto*, void*, auto**) -> pj_status_t { return PJMEDIA_EVID_SYSERR; },
    };
};

TEST_F(VideoDevices, DriversThatFailAreDestroyedOnce)
{
    pjmedia_vid_dev_subsys_init(pool_.factory());
    broken_driver driver;
    // The driver has no function table yet, so it is refused without a call to it. The count of 1
    // further down belongs to the second attempt alone.
    EXPECT_EQ(pjmedia_vid_register_factory(&driver), PJMEDIA_EVID_INVDEV);
    driver.op = &driver.table;
    // Here init succeeds and one device is counted, but asking for it fails. The registry has to
    // undo the init, hence one call of destroy.
    EXPECT_EQ(pjmedia_vid_register_factory(&driver), PJMEDIA_EVID_SYSERR);
    EXPECT_EQ(driver.destroyed, 1);

    // This one works until its devices are listed anew.
    driver.table.get_dev_info = [](auto*, uint32_t, pjmedia_vid_dev_info* info) -> pj_status_t {
        return info->dir = PJMEDIA_DIR_CAPTURE, PJ_SUCCESS;
    };
    ASSERT_EQ(pjmedia_vid_register_factory(&driver), PJ_SUCCESS);
    // The temporary driver is gone after this line, but the function taken from it stays valid,
    // since a lambda without captures becomes a plain function pointer.
    driver.table.get_dev_info = broken_driver{}.table.get_dev_info;
    simulated_video_driver::add({camera("webcam")});
    // The first refresh finds the driver failing and destroys it. The second one must pass it
    // over, so the count goes from 1 to 2 and no further.
    pjmedia_vid_dev_refresh();
    pjmedia_vid_dev_refresh();
    EXPECT_EQ(driver.destroyed, 2);
    EXPECT_EQ(device_names(), std::vector<std::string>{"webcam"});
    EXPECT_EQ(resolve(PJMEDIA_VID_DEFAULT_CAPTURE_DEV), 0);

    // Starts at 2 because two places are taken: that of the webcam's driver and that of the failed
    // one, which is not given out again. The registration that failed at once took none.
    for (size_t i = 2; i < PJMEDIA_VID_DEV_MAX_DRIVERS; i++)
        ASSERT_TRUE(simulated_video_driver::add({}));
    EXPECT_EQ(pjmedia_vid_register_factory(&driver), PJ_ETOOMANY);
    // A driver turned away for lack of room was never initialized, so it isn't destroyed either.
    EXPECT_EQ(driver.destroyed, 2);
}

TEST_F(VideoDevices, StreamsWorkOnDevicesOfOneDriver)
{
    pjmedia_vid_dev_subsys_init(pool_.factory());
    simulated_video_driver::add({renderer("canvas")});
    // The registry numbers these devices 1, 2 and 3 after the canvas, while the driver itself
    // counts them from 0. The checks below follow the translation between the two.
    simulated_video_driver* driver = simulated_video_driver::add({renderer("screen"), camera("front"), camera("back")});

    pjmedia_vid_dev_param param;
    ASSERT_EQ(pjmedia_vid_dev_default_param(pool_, PJMEDIA_VID_DEFAULT_CAPTURE_DEV, &param), PJ_SUCCESS);
    EXPECT_EQ(param.cap_id, 2);
    pjmedia_vid_dev_stream* stream = nullptr;
    param.dir = PJMEDIA_DIR_BOTH;
    // Device 0 belongs to the other driver, and one stream can't span two drivers.
    param.rend_id = 0;
    EXPECT_EQ(pjmedia_vid_dev_stream_create(&param, nullptr, nullptr, &stream), PJMEDIA_EVID_INVDEV);
    param.dir = PJMEDIA_DIR_CAPTURE;
    ASSERT_EQ(pjmedia_vid_dev_stream_create(&param, nullptr, nullptr, &stream), PJ_SUCCESS);
    EXPECT_EQ(stream, driver->stream("front").get());
    EXPECT_EQ(param.cap_id, 2);
    // The driver gets its own index, 1 for the front camera. The caller's parameters keep the
    // registry's id, and reading them back from the stream translates 1 to 2 again.
    EXPECT_EQ(driver->stream("front")->param().cap_id, 1);
    ASSERT_EQ(pjmedia_vid_dev_stream_get_param(stream, &param), PJ_SUCCESS);
    EXPECT_EQ(param.cap_id, 2);

    // A camera may change to another one of its driver.
    const auto switch_to = [&](uint32_t id) {
        pjmedia_vid_dev_cap_value value;
        pjmedia_vid_dev_cap_value_set_uint(&value, id);
        return pjmedia_vid_dev_stream_set_cap(stream, PJMEDIA_VID_DEV_CAP_SWITCH, &value);
    };
    EXPECT_EQ(switch_to(3), PJ_SUCCESS);
    // Id 3 arrives at the driver as its index 2. Id 0 is a device of the other driver and is
    // refused.
    EXPECT_EQ(driver->stream("front")->cap(PJMEDIA_VID_DEV_CAP_SWITCH).value.as_uint, 2u);
    EXPECT_EQ(switch_to(0), PJMEDIA_EVID_INVDEV);
    pjmedia_vid_dev_cap_value signed_value;
    // The number is right but stored as signed, and the capability accepts only an unsigned one.
    pjmedia_vid_dev_cap_value_set_int(&signed_value, 3);
    EXPECT_EQ(pjmedia_vid_dev_stream_set_cap(stream, PJMEDIA_VID_DEV_CAP_SWITCH, &signed_value), PJ_EINVAL);

    EXPECT_EQ(pjmedia_vid_dev_stream_start(stream), PJ_SUCCESS);
    // From here on the driver fails. Starting a running stream still succeeds because the driver
    // isn't asked; after the stop it is, and the stream must not count as running.
    driver->stream("front")->fail_with(PJMEDIA_EVID_SYSERR);
    EXPECT_EQ(pjmedia_vid_dev_stream_start(stream), PJ_SUCCESS);  // it runs already
    EXPECT_EQ(pjmedia_vid_dev_stream_stop(stream), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_vid_dev_stream_start(stream), PJMEDIA_EVID_SYSERR);
    EXPECT_FALSE(pjmedia_vid_dev_stream_is_running(stream));
    pjmedia_frame frame;
    EXPECT_EQ(pjmedia_vid_dev_stream_put_frame(stream, &frame), PJ_EBUG);  // it is a camera
    EXPECT_EQ(pjmedia_vid_dev_stream_destroy(stream), PJ_SUCCESS);
    EXPECT_EQ(driver->stream("front"), nullptr);
}

TEST_F(VideoDevices, PicturesGoFromCameraToScreen)
{
    constexpr uint32_t WIDTH = 64, HEIGHT = 48;
    pjmedia_vid_dev_subsys_init(pool_.factory());
    pjmedia_video_format_mgr* formats = nullptr;
    pjmedia_video_format_mgr_create(process_pool(), 64, 0, &formats);
    simulated_video_device webcam = camera("webcam"), asked = camera("asked"), screen = renderer("screen");
    // The formats and hands_over must be set before the driver is added, because the list given to
    // it holds copies of these devices.
    for (simulated_video_device* device : {&webcam, &asked, &screen})
        pjmedia_format_init_video(&device->formats.emplace_back(), PJMEDIA_FORMAT_NV12, WIDTH, HEIGHT, 30, 1);
    // This camera calls back with its pictures. The other one waits until it is asked for a frame.
    webcam.hands_over = true;
    simulated_video_driver* driver = simulated_video_driver::add({screen, webcam, asked});

    // Opens a device by its id, in the order of the list above: screen 0, webcam 1, asked 2.
    const auto open = [&](int32_t id, const pjmedia_vid_dev_cb& callbacks, void* user_data) {
        pjmedia_vid_dev_param param;
        pjmedia_vid_dev_stream* stream = nullptr;
        EXPECT_EQ(pjmedia_vid_dev_default_param(pool_, id, &param), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_vid_dev_stream_create(&param, &callbacks, user_data, &stream), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_vid_dev_stream_start(stream), PJ_SUCCESS);
        return stream;
    };
    // Reads the number out of the picture that the screen received last, so the checks see which
    // picture arrived and not just that one did.
    const auto shown = [&] {
        return test_picture_number(PJMEDIA_FORMAT_NV12, WIDTH, HEIGHT, driver->stream("screen")->last_picture());
    };
    // Opened before the webcam, whose callback gets this stream as its user data.
    pjmedia_vid_dev_stream* to_screen = open(0, {}, nullptr);
    // Captures nothing, as the callback is a plain function pointer. The target comes in through
    // user_data.
    const auto show = [](pjmedia_vid_dev_stream*, void* user_data, pjmedia_frame* frame) {
        return pjmedia_vid_dev_stream_put_frame(static_cast<pjmedia_vid_dev_stream*>(user_data), frame);
    };
    pjmedia_vid_dev_stream* from_webcam = open(1, {.capture_cb = show, .render_cb = nullptr}, to_screen);
    // The picture has reached the screen by the time tick returns, so no waiting is needed.
    for (uint32_t i = 0; i < 3; i++) {
        EXPECT_EQ(driver->stream("webcam")->tick(), PJ_SUCCESS);
        EXPECT_EQ(shown(), i);
    }
    pjmedia_vid_dev_stream_stop(from_webcam);
    EXPECT_EQ(driver->stream("webcam")->tick(), PJMEDIA_EVID_NOTREADY);

    pjmedia_vid_dev_stream* from_asked = open(2, {}, nullptr);
    // NV12 takes one byte of brightness per pixel and half a byte of color: 64 * 48 * 3 / 2 = 4608
    // bytes.
    std::vector<uint8_t> buffer(WIDTH * HEIGHT * 3 / 2);
    pjmedia_frame frame;
    frame.buf = buffer.data();
    frame.capacity = buffer.size();
    EXPECT_EQ(pjmedia_vid_dev_stream_get_frame(from_asked, &frame), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_vid_dev_stream_put_frame(to_screen, &frame), PJ_SUCCESS);
    EXPECT_EQ(shown(), 0u);
    // The second camera numbers its pictures from 0 as well. Three pictures from the webcam and
    // this one make 4, which shows that the 0 is new.
    EXPECT_EQ(driver->stream("screen")->picture_count(), 4u);
    // The webcam goes before the screen, since its callback still refers to the screen's stream.
    for (pjmedia_vid_dev_stream* stream : {from_webcam, from_asked, to_screen})
        pjmedia_vid_dev_stream_destroy(stream);
}

TEST_F(VideoDevices, StatusesAndCapabilitiesHaveNames)
{
    pjmedia_vid_dev_subsys_init(pool_.factory());
    char buffer[100];
    // The calls share one buffer, so the text is copied out before the next call overwrites it.
    const auto text = [&](pj_status_t status) { return std::string(pj_str_view(pj_strerror(status, buffer, 100))); };
    EXPECT_EQ(text(PJMEDIA_EVID_NOTREADY), "video device not ready (PJMEDIA_EVID_NOTREADY)");
    // A number in the range of these statuses that has no text of its own is reported with the
    // number itself.
    EXPECT_EQ(text(520013), "Unknown pjmedia-videodev error 520013");

    const char* description = nullptr;
    EXPECT_STREQ(pjmedia_vid_dev_cap_name(PJMEDIA_VID_DEV_CAP_KEYFRAME, &description), "keyframe");
    EXPECT_STREQ(description, "Output IDR frame");
    EXPECT_STREQ(pjmedia_vid_dev_cap_name(pjmedia_vid_dev_cap{3}, &description), "??");
    EXPECT_STREQ(description, "??");
}

}  // namespace
