#include <ko/video_devices.h>

#include <algorithm>

#include <ko/camera_chain.h>
#include <ko/camera_list.h>
#include <ko/device_manager.h>
#include <pjmedia/event.h>

#include "camera_test.h"
#include "test_window.h"
#include "testing/test_clock.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr video_capability VGA = {640, 480, 30, VIDEO_TYPE_NV12};
constexpr video_capability HD = {1280, 720, 30, VIDEO_TYPE_NV12};

class VirtualCapture : public camera_test {
protected:
    static void SetUpTestSuite()
    {
        camera_test::SetUpTestSuite();
        if (!pjmedia_event_mgr_instance())
            pjmedia_event_mgr_create(process_pool(), 0, nullptr);
    }

    VirtualCapture()
    {
        manager_ = device_manager_create(nullptr, camera_list_create(cameras_), "", "", "");
        manager_->set_device_status_callback([this](device_type, const std::string& id, int32_t status, int32_t) {
            const std::lock_guard lock(mutex_);
            issues_.emplace_back(id, status);
        });
        manager_->start_watching([this](device_type, device_event_kind, const std::string&) { change_count_++; });
        set_platform_device_manager_factory([this] { return manager_; });
        factory_ = virtual_capture_factory_create(pool_.factory());
        factory_->op->init(factory_);
    }
    ~VirtualCapture() override
    {
        factory_->op->destroy(factory_);
        manager_->stop_watching();
        set_platform_device_manager_factory(nullptr);
    }

    // The device manager knows of the change, and has selected a camera if there was none, when these return.

    void plug_in_and_wait(std::vector<video_capability> formats, const char* id = CAMERA)
    {
        const int before = change_count_;
        plug_in(std::move(formats), id);
        EXPECT_TRUE(happens([&] { return change_count_ > before; }));
    }
    void pull_out_and_wait(const char* id)
    {
        const int before = change_count_;
        cameras_->pull_out(id);
        EXPECT_TRUE(happens([&] { return change_count_ > before; }));
    }

    pjmedia_vid_dev_stream* open(const video_capability& wanted = VGA)
    {
        pjmedia_vid_dev_param param;
        EXPECT_EQ(factory_->op->default_param(nullptr, factory_, 0, &param), PJ_SUCCESS);
        pjmedia_format_init_video(&param.fmt, video_type_to_format_id(wanted.format),
                                  static_cast<uint32_t>(wanted.width), static_cast<uint32_t>(wanted.height), wanted.fps,
                                  1);
        param.window = &window_;
        pjmedia_vid_dev_stream* stream = nullptr;
        EXPECT_EQ(factory_->op->create_stream(factory_, &param, nullptr, nullptr, &stream), PJ_SUCCESS);
        return stream;
    }

    /// The width of the picture that the port's clock gets; 0 when there is none.
    int fetch(pjmedia_vid_dev_stream* stream)
    {
        std::vector<uint8_t> buffer(1280 * 720 * 2);
        pjmedia_frame frame;
        frame.buf = buffer.data();
        frame.capacity = buffer.size();
        return stream->op->get_frame(stream, &frame) == PJ_SUCCESS ? frame.width : 0;
    }

    int64_t report_count(const std::string& id, int32_t status) const
    {
        const std::lock_guard lock(mutex_);
        return std::ranges::count(issues_, std::pair(id, status));
    }
    bool was_reported(const std::string& id, int32_t status) const { return report_count(id, status) > 0; }

    test_pool pool_;
    std::shared_ptr<device_manager_base> manager_;
    pjmedia_vid_dev_factory* factory_ = nullptr;
    test_window window_;
    std::atomic<int> change_count_ = 0;
    mutable std::mutex mutex_;
    std::vector<std::pair<std::string, int32_t>> issues_;
};

TEST_F(VirtualCapture, OffersWhatTheSelectedCameraHas)
{
    const struct {
        std::vector<video_capability> formats;
        std::vector<video_capability> offered;
    } cases[] = {
        {{{640, 480, 30, VIDEO_TYPE_YUY2}, VGA, {1920, 1080, 30, VIDEO_TYPE_NV12}, {640, 480, 60, VIDEO_TYPE_NV12}, HD},
         {HD, VGA, {640, 480, 30, VIDEO_TYPE_YUY2}}},
        {{{640, 480, 15, VIDEO_TYPE_I420}, {1920, 1080, 30, VIDEO_TYPE_MJPEG}}, {{640, 480, 15, VIDEO_TYPE_NV12}}},
        {{}, {HD}},
        {{{1080, 1920, 30, VIDEO_TYPE_NV12}}, {{720, 1280, 30, VIDEO_TYPE_NV12}}},
        {{{640, 480, 60, VIDEO_TYPE_NV12}, {1600, 1200, 15, VIDEO_TYPE_YUY2}}, {{960, 720, 30, VIDEO_TYPE_NV12}}},
    };
    const auto info = std::make_unique<pjmedia_vid_dev_info>();
    for (const auto& each : cases) {
        const std::string id = "usb-" + std::to_string(&each - cases);
        SCOPED_TRACE(id);
        plug_in_and_wait(each.formats, id.c_str());
        EXPECT_EQ(manager_->set_selected_video_device(id), 0);
        ASSERT_EQ(factory_->op->get_dev_info(factory_, 0, info.get()), PJ_SUCCESS);
        EXPECT_STREQ(info->name, "generic camera");
        ASSERT_EQ(info->fmt_cnt, each.offered.size());
        for (size_t i = 0; i < info->fmt_cnt; i++) {
            EXPECT_EQ(info->fmt[i].id, video_type_to_format_id(each.offered[i].format));
            EXPECT_EQ(static_cast<int>(info->fmt[i].vid.width), each.offered[i].width);
            EXPECT_EQ(info->fmt[i].vid.fps.num, each.offered[i].fps);
        }
    }
}

TEST_F(VirtualCapture, FollowsACameraThatComesAndGoes)
{
    pjmedia_vid_dev_stream* stream = open();
    ASSERT_EQ(stream->op->start(stream), PJ_SUCCESS);
    EXPECT_EQ(fetch(stream), 0);
    // Without a camera there are black pictures.
    EXPECT_TRUE(happens([&] {
        let_time_pass(milliseconds(100));
        return fetch(stream) == 640;
    }));
    EXPECT_EQ(window_.luma(), 16);

    plug_in({HD}, "usb-1");
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-1") && fetch(stream) == 1280; }));
    EXPECT_EQ(window_.width(), 1280);
    EXPECT_NE(window_.luma(), 16);

    pull_out_and_wait("usb-1");
    EXPECT_TRUE(happens([&] {
        let_time_pass(seconds(1));
        return was_reported("usb-1", DEVICE_VIDEO_OTHER);
    }));
    EXPECT_EQ(window_.luma(), 16) << "the last picture stays";
    plug_in({HD}, "usb-1");
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-1") && fetch(stream) == 1280; })) << "it came back";
    pull_out_and_wait("usb-1");
    plug_in({VGA}, "usb-1");
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-1") && fetch(stream) == 640; })) << "another one, same place";
    plug_in_and_wait({VGA}, "usb-2");
    EXPECT_EQ(manager_->set_selected_video_device("usb-2"), 0);
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-2") && fetch(stream) == 640; }));

    EXPECT_EQ(stream->op->stop(stream), PJ_SUCCESS);
    EXPECT_TRUE(happens([&] { return !cameras_->tick("usb-2"); }));
    stream->op->destroy(stream);
}

TEST_F(VirtualCapture, ShowsBlackWhileItsCameraIsBusy)
{
    plug_in_and_wait({VGA});
    cameras_->fail_with(CAMERA, EBUSY);
    pjmedia_vid_dev_stream* stream = open();
    EXPECT_EQ(stream->op->start(stream), PJ_SUCCESS);
    EXPECT_TRUE(happens([&] { return was_reported(CAMERA, DEVICE_VIDEO_IN_USE); }));
    EXPECT_TRUE(happens([&] {
        let_time_pass(milliseconds(100));
        return window_.count() >= 2 && report_count(CAMERA, DEVICE_VIDEO_IN_USE) >= 3;
    })) << "it is told for as long as it lasts";
    EXPECT_EQ(window_.luma(), 16);

    pjmedia_vid_dev_cap_value issues;
    double flags = 0;
    EXPECT_EQ(stream->op->get_cap(stream, PJMEDIA_VID_DEV_CAP_CAMERA_ISSUES, &issues), PJ_SUCCESS);
    pjmedia_vid_dev_cap_value_get_double(&issues, &flags);
    EXPECT_EQ(flags, 0x10);
    stream->op->destroy(stream);
}

TEST_F(VirtualCapture, ACameraThatHangsIsntMistakenForTheNextOne)
{
    plug_in_and_wait({VGA});
    plug_in_and_wait({HD}, "usb-2");
    pjmedia_vid_dev_stream* stream = open();
    EXPECT_TRUE(happens([&] { return cameras_->open_count() == 0; }));
    cameras_->block(CAMERA, true);
    EXPECT_EQ(stream->op->start(stream), PJ_SUCCESS);
    EXPECT_TRUE(happens([&] { return cameras_->keeps_waiting(CAMERA); }));
    EXPECT_EQ(manager_->set_selected_video_device("usb-2"), 0);
    EXPECT_TRUE(happens([&] {
        let_time_pass(milliseconds(100));
        return cameras_->tick("usb-2") && fetch(stream) == 1280;
    }));
    EXPECT_TRUE(was_reported(CAMERA, DEVICE_VIDEO_TIMEOUT));
    EXPECT_FALSE(was_reported("usb-2", DEVICE_VIDEO_TIMEOUT));
    cameras_->block(CAMERA, false);
    stream->op->destroy(stream);
}

TEST_F(VirtualCapture, KeepsItsStreamsApart)
{
    plug_in_and_wait({HD, VGA});
    pjmedia_vid_dev_stream* large = open(HD);
    pjmedia_vid_dev_stream* small = open({320, 180, 15, VIDEO_TYPE_NV12});
    ASSERT_EQ(small->op->start(small), PJ_SUCCESS);
    ASSERT_EQ(large->op->start(large), PJ_SUCCESS);
    EXPECT_TRUE(happens([&] { return cameras_->tick(CAMERA) && fetch(large) == 1280 && fetch(small) == 320; }));
    EXPECT_EQ(cameras_->open_count(), 1);

    // A new format drops the picture in the old one.
    pjmedia_vid_dev_cap_value format;
    pjmedia_format vga;
    pjmedia_format_init_video(&vga, PJMEDIA_FORMAT_NV12, 640, 480, 30, 1);
    pjmedia_vid_dev_cap_value_set_record(&format, &vga);
    large->is_running = true;  // as the registry has it
    EXPECT_EQ(large->op->set_cap(large, PJMEDIA_VID_DEV_CAP_FORMAT, &format), PJ_SUCCESS);
    EXPECT_EQ(fetch(large), 0);
    EXPECT_TRUE(happens([&] { return cameras_->tick(CAMERA) && fetch(large) == 640; }));
    large->op->destroy(large);
    small->op->destroy(small);
}

TEST_F(VirtualCapture, TakesPicturesFromTheHostApplication)
{
    plug_in_and_wait({HD});
    plug_in_and_wait({VGA}, "usb-2");
    factory_->op->destroy(factory_);
    set_platform_device_manager_factory(nullptr);
    camera_chain chain(manager_);
    set_virtual_video_driver_factory([&](int32_t) { return chain.driver(); });
    manager_->set_video_device_callback([&](const std::string& id) { return chain.select_device(id); });
    factory_ = virtual_capture_factory_create(pool_.factory());
    factory_->op->init(factory_);

    pjmedia_vid_dev_stream* stream = open();
    ASSERT_EQ(stream->op->start(stream), PJ_SUCCESS);
    stream->is_running = true;  // as the registry has it
    EXPECT_TRUE(happens([&] { return cameras_->tick(CAMERA) && fetch(stream) == 1280; }));
    EXPECT_EQ(manager_->set_selected_video_device("usb-2"), 0);
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-2") && fetch(stream) == 640; }));

    // There is one driver. Another stream gets none, and takes nothing away.
    pjmedia_vid_dev_param param;
    EXPECT_EQ(factory_->op->default_param(nullptr, factory_, 0, &param), PJ_SUCCESS);
    pjmedia_vid_dev_stream* another = nullptr;
    EXPECT_NE(factory_->op->create_stream(factory_, &param, nullptr, nullptr, &another), PJ_SUCCESS);
    EXPECT_TRUE(cameras_->tick("usb-2"));

    // A shared screen comes from a new driver, and isn't shown in the preview.
    pjmedia_vid_dev_cap_value share;
    pjmedia_vid_dev_cap_value_set_bool(&share, true);
    EXPECT_EQ(stream->op->set_cap(stream, PJMEDIA_VID_DEV_CAP_SCREEN_SHARE, &share), PJ_SUCCESS);
    const int shown = window_.count();
    EXPECT_TRUE(happens([&] { return cameras_->tick("usb-2") && fetch(stream) == 640; }));
    EXPECT_EQ(window_.count(), shown);
    EXPECT_EQ(chain.stats()->figures().issues, 0U);

    stream->op->destroy(stream);
    EXPECT_TRUE(happens([&] { return !cameras_->tick("usb-2"); }));
    manager_->clear_video_device_callback();
    set_virtual_video_driver_factory(nullptr);
}

}  // namespace
