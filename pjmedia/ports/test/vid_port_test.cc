/// Video ports, between devices and streams.

#include "vid_port_state.h"

#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pj/time.h>
#include "testing/happens.h"
#include "testing/process_pool.h"
#include "testing/simulated_call/simulated_call.h"
#include "testing/simulated_devices/test_picture.h"
#include "testing/simulated_devices/video_devices.h"
#include "testing/test_pool.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Checks video ports between simulated cameras or screens and a stream_port, which records or
// supplies pictures. In capture, enc_clock_cb carries a picture from the device to the stream,
// where the test reads it; in rendering, vid_port_render_clock_cb draws one from the stream and
// the test reads it from the device. A fixture test calls open() first, since that sets port_,
// device_ and stream_ and connects them. Tests that need ticks call the clock callbacks
// themselves, so that a step is over when the call returns; only the storm at the end starts the
// port's own clock and lets other threads work against it.
pjmedia_format video_format(uint32_t id, uint32_t width, uint32_t height, int32_t fps = 30)
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, id, width, height, fps, 1);
    return format;
}

/// The port of a video stream: keeps what it gets, or gives test pictures.
struct stream_port : pjmedia_port {
    // Recursive because keep() and give() lock it too: a thread that already holds it through the
    // port's `lock` can still put or get a frame.
    std::recursive_mutex mutex;
    pjmedia_format format;
    // Only the header is of use after keep() returns, since `buf` points to the caller's memory;
    // the bytes are copied to last_picture.
    pjmedia_frame last;  ///< its buffer is gone
    std::vector<uint8_t> last_picture;
    // Counts frames in both directions, empty ones included. It is atomic because tests read it
    // without the mutex while other threads deliver frames.
    std::atomic<uint32_t> frame_count{0};
    std::vector<uint8_t> picture;  ///< in place of test pictures
    // In units of 1/90000 s. give() adds 3000, a thirtieth of a second, before it stamps a
    // picture, so the first one has 93000, or 1033 ms.
    uint64_t timestamp = 90'000;
    uint32_t available = UINT32_MAX;  ///< pictures that it will give

    explicit stream_port(const pjmedia_format& stream_format) : format(stream_format)
    {
        // These lambdas capture nothing; self() gets from the port back to the object, which works
        // because stream_port derives from pjmedia_port.
        put_frame = [](pjmedia_port* port, pjmedia_frame* frame) { return self(port)->keep(frame); };
        get_frame = [](pjmedia_port* port, pjmedia_frame* frame) { return self(port)->give(frame); };
        lock = [](pjmedia_port* port) {
            self(port)->mutex.lock();
            return PJ_SUCCESS;
        };
        unlock = [](pjmedia_port* port) {
            self(port)->mutex.unlock();
            return PJ_SUCCESS;
        };
    }

    static stream_port* self(pjmedia_port* port) { return static_cast<stream_port*>(port); }

    pj_status_t keep(const pjmedia_frame* frame)
    {
        const std::lock_guard guard(mutex);
        const auto* bytes = static_cast<const uint8_t*>(frame->buf);
        // A frame of size 0 empties last_picture and is still counted below, which is how tests
        // tell an empty frame from none.
        last_picture.assign(bytes, bytes + frame->size);
        last = *frame;
        frame_count++;
        return PJ_SUCCESS;
    }

    pj_status_t give(pjmedia_frame* frame)
    {
        const std::lock_guard guard(mutex);
        // Running out is no error: the caller gets success with an empty frame type, and neither
        // the timestamp nor the count moves on.
        if (available == 0) {
            frame->type = PJMEDIA_FRAME_NONE;
            return PJ_SUCCESS;
        }
        available--;
        const std::vector<uint8_t> next =
            picture.empty() ? make_test_picture(format.id, format.vid.width, format.vid.height, frame_count) : picture;
        frame->type = PJMEDIA_FRAME_VIDEO;
        frame->format_id = format.id;
        frame->width = static_cast<uint16_t>(format.vid.width);
        frame->height = static_cast<uint16_t>(format.vid.height);
        frame->timestamp.u64 = timestamp += 3'000;
        // A picture larger than the caller's buffer is cut off rather than written past its end.
        frame->size = std::min(next.size(), frame->capacity);
        std::copy_n(next.begin(), frame->size, static_cast<uint8_t*>(frame->buf));
        frame_count++;
        return PJ_SUCCESS;
    }
};

class VidPort : public testing::Test {
protected:
    VidPort()
    {
        // The managers have to exist before open() creates a port. The event manager lives in this
        // test's own pool, so the destructor has to end it; the others take the pool of the whole
        // process.
        pj_init();
        pjmedia_video_format_mgr* formats = nullptr;
        pjmedia_video_format_mgr_create(process_pool(), 64, 0, &formats);
        pjmedia_converter_mgr_create(process_pool(), nullptr);
        pjmedia_event_mgr_create(pool_, 0, &events_);
        pjmedia_vid_dev_subsys_init(process_pool()->factory);
    }
    ~VidPort() override
    {
        // The port goes before the event manager and the stream that it is subscribed to. A test
        // that destroys the port itself must set port_ to null, or it would be destroyed twice.
        if (port_)
            pjmedia_vid_port_destroy(port_);
        pjmedia_event_mgr_destroy(events_);
    }

    /// Opens a port on the only device, and connects and starts it. Its clock stands: the test makes the ticks.
    void open(const simulated_video_device& device, const pjmedia_format& wanted)
    {
        // Added once per process, by the first test that gets here. Later calls only exchange its
        // device, so the refresh below finds the new one as the default.
        static simulated_video_driver* const driver = simulated_video_driver::add({device});
        ASSERT_NE(driver, nullptr);
        driver->change_devices({device});
        ASSERT_EQ(pjmedia_vid_dev_refresh(), PJ_SUCCESS);
        const bool captures = device.dir == PJMEDIA_DIR_CAPTURE;
        pjmedia_vid_port_param_default(&param_);
        ASSERT_EQ(
            pjmedia_vid_dev_default_param(
                pool_, captures ? PJMEDIA_VID_DEFAULT_CAPTURE_DEV : PJMEDIA_VID_DEFAULT_RENDER_DEV, &param_.device),
            PJ_SUCCESS);
        // This may be a format that the device lacks, in which case the port has to choose another
        // one and convert.
        param_.device.fmt = wanted;
        // context_ is read here, so a test that wants one has to set it before open().
        ASSERT_EQ(pjmedia_vid_port_create(pool_, "peer@example.org", context_, &param_, &port_, nullptr), PJ_SUCCESS);
        device_ = driver->stream(device.name);
        stream_ = std::make_unique<stream_port>(wanted);
        ASSERT_EQ(pjmedia_vid_port_connect(port_, stream_.get(), false), PJ_SUCCESS);
        // Starts the device's stream, not the port with pjmedia_vid_port_start(), so no clock runs
        // beside the test.
        ASSERT_EQ(pjmedia_vid_dev_stream_start(port_->device), PJ_SUCCESS);
    }

    template <pjmedia_event_type TYPE>
    pjmedia_event format_event(const pjmedia_format& format)
    {
        pjmedia_event event;
        // The event comes from the stream, so it reaches the port only while the two are
        // connected.
        pjmedia_event_init(&event, TYPE, nullptr, stream_.get());
        pjmedia_event_set_data<TYPE>(&event, {.dir = PJMEDIA_DIR_CAPTURE, .new_fmt = format});
        return event;
    }
    /// At once, as the media API does.
    void change_encoder_format(const pjmedia_format& format)
    {
        pjmedia_event event = format_event<PJMEDIA_EVENT_ENC_FMT_CHANGED>(format);
        // Without the post flag the subscribers run on this thread, before the call returns.
        pjmedia_event_publish(nullptr, stream_.get(), &event, 0);
    }
    /// Through the event thread, as the decoder does.
    void post_decoder_format(const pjmedia_format& format)
    {
        pjmedia_event event = format_event<PJMEDIA_EVENT_FMT_CHANGED>(format);
        pjmedia_event_publish(nullptr, stream_.get(), &event, PJMEDIA_EVENT_PUBLISH_POST);
    }
    /// What that thread does then.
    void change_decoder_format(const pjmedia_format& format)
    {
        const pjmedia_event event = format_event<PJMEDIA_EVENT_FMT_CHANGED>(format);
        // Calls the port's handler directly, so the next tick surely sees the new format; a posted
        // event could still be on its way.
        EXPECT_EQ(vid_port_on_client_event(&event, port_), PJ_SUCCESS);
    }

    // Declared first and so destroyed last, after the members below.
    test_pool pool_;
    pjmedia_event_mgr* events_ = nullptr;
    // Null unless a test needs a call around the port, as the one about sound does.
    ko_system_context* context_ = nullptr;
    pjmedia_vid_port_param param_;
    pjmedia_vid_port* port_ = nullptr;
    std::shared_ptr<simulated_video_stream> device_;
    std::unique_ptr<stream_port> stream_;
};

/// A device by its kind: a camera whose pictures are fetched, one that hands them over, one that does so in planes, one
/// that codes them, or a screen.
simulated_video_device make_device(const std::string& kind, std::vector<pjmedia_format> formats)
{
    // A kind not named here, such as "fetched", becomes a camera that waits to be asked for
    // pictures. "coder" differs from "eager" only by the formats that the caller passes.
    return {.name = kind,
            .dir = kind == "screen" ? PJMEDIA_DIR_RENDER : PJMEDIA_DIR_CAPTURE,
            .hands_over = kind == "eager" || kind == "planes" || kind == "coder",
            .as_planes = kind == "planes",
            .caps = PJMEDIA_VID_DEV_CAP_FORMAT | PJMEDIA_VID_DEV_CAP_FPS | PJMEDIA_VID_DEV_CAP_FRAME_DROP,
            .formats = std::move(formats)};
}

/// Colours of the middles of the picture's quarters: r, g, b or w.
std::string quarters(const pjmedia_format& format, const std::vector<uint8_t>& picture)
{
    const uint32_t width = format.vid.width;
    const uint32_t height = format.vid.height;
    std::string colours;
    // Goes by rows from the top left. In 640x360 the points are (160, 90), (480, 90), (160, 270)
    // and (480, 270), so "rgbw" means that the picture is neither turned nor mirrored, and that a
    // crop has kept all four quarters.
    for (const auto& [x, y] : {std::pair{1, 1}, {3, 1}, {1, 3}, {3, 3}}) {
        const test_colour colour =
            test_picture_colour(format.id, width, height, picture, width * x / 4, height * y / 4);
        // The margin of 30 allows for the losses of colour conversion and scaling. Any grey, even
        // black, counts as 'w'.
        const bool is_grey = std::abs(colour.red - colour.green) < 30 && std::abs(colour.blue - colour.green) < 30;
        const int strongest = std::max({colour.red, colour.green, colour.blue});
        colours += is_grey ? 'w' : strongest == colour.red ? 'r' : strongest == colour.green ? 'g' : 'b';
    }
    return colours;
}

}  // namespace

// ---- the choice of a format ----

TEST(VidPortFormat, IsTheNearestThatTheDeviceHas)
{
    constexpr uint32_t NV12 = PJMEDIA_FORMAT_NV12;
    constexpr uint32_t I420 = PJMEDIA_FORMAT_I420;
    constexpr uint32_t RGBA = PJMEDIA_FORMAT_RGBA;
    // In the first case both widths are 320 away from 960, so only the proportions, 16:9, can
    // decide. In the fourth, 160x90 has just the proportions wanted but is 480 away in width,
    // while the others are 0, 40 and 80 away; among those three, 720x480 comes nearest to 16:9. A
    // device size of 0x0 yields the wanted size.
    struct {
        const char* what;
        std::vector<pjmedia_format> formats;
        pjmedia_format wanted;
        pjmedia_format chosen;
    } const cases[] = {
        {"the proportions decide",
         {video_format(NV12, 640, 480), video_format(NV12, 1280, 720)},
         video_format(I420, 960, 540),
         video_format(NV12, 1280, 720)},
        {"the very size",
         {video_format(I420, 1280, 720), video_format(I420, 640, 480)},
         video_format(I420, 640, 480),
         video_format(I420, 640, 480)},
        {"the same format before the same size",
         {video_format(NV12, 640, 480), video_format(I420, 320, 240)},
         video_format(I420, 640, 480),
         video_format(I420, 320, 240)},
        {"only the three nearest widths",
         {video_format(I420, 160, 90), video_format(I420, 640, 480), video_format(I420, 600, 480),
          video_format(I420, 720, 480)},
         video_format(I420, 640, 360),
         video_format(I420, 720, 480)},
        {"other colours when there is nothing else",
         {video_format(RGBA, 320, 240)},
         video_format(I420, 640, 480),
         video_format(RGBA, 320, 240)},
        {"a device that tells no size",
         {video_format(I420, 0, 0)},
         video_format(I420, 64, 48),
         video_format(I420, 64, 48)},
    };
    // This test has no fixture, so it has to make the format manager itself.
    pjmedia_video_format_mgr* mgr = nullptr;
    pjmedia_video_format_mgr_create(process_pool(), 64, 0, &mgr);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto info = std::make_unique<pjmedia_vid_dev_info>();
        info->fmt_cnt = static_cast<uint32_t>(c.formats.size());
        std::ranges::copy(c.formats, info->fmt);
        EXPECT_TRUE(has_same_pictures(find_closest_fmt(c.wanted, *info), c.chosen));
    }
}

// ---- capture ----

class VidPortCapture : public VidPort, public testing::WithParamInterface<std::string> {};

TEST_P(VidPortCapture, CropsAndScalesToWhatTheEncoderWants)
{
    const simulated_video_device camera = make_device(
        GetParam(), {video_format(PJMEDIA_FORMAT_NV12, 640, 480), video_format(PJMEDIA_FORMAT_NV12, 1280, 720)});
    const pjmedia_format wanted = video_format(PJMEDIA_FORMAT_I420, 480, 360);
    // A square out of a wider picture can't be had by scaling alone: the sides have to be cropped.
    const pjmedia_format smaller = video_format(PJMEDIA_FORMAT_I420, 240, 240, 15);
    ASSERT_NO_FATAL_FAILURE(open(camera, wanted));
    pjmedia_vid_port_set_orientation(port_, 3);

    // A camera that hands pictures over must do so before the encoder's clock looks for one. A
    // fetched camera is asked by the clock callback itself.
    const auto tick = [&] {
        if (camera.hands_over)
            device_->tick();
        enc_clock_cb(nullptr, port_);
    };
    tick();
    tick();
    ASSERT_EQ(stream_->last_picture.size(), 480 * 360 * 3 / 2);
    // The orientation set above doesn't turn the pixels. It goes along in the low bits of
    // bit_info, where the 3 arrives with the bit of value 4 added, as 7.
    EXPECT_EQ(quarters(wanted, stream_->last_picture), "rgbw");
    EXPECT_EQ(stream_->last.bit_info & 7, 7);

    change_encoder_format(smaller);
    tick();
    ASSERT_EQ(stream_->last_picture.size(), 240 * 240 * 3 / 2);
    EXPECT_EQ(quarters(smaller, stream_->last_picture), "rgbw");
    EXPECT_EQ(device_->picture_count(), 3);  // one for each tick, also at half the rate

    // A camera that isn't ready doesn't keep the clock from delivering: the stream gets an empty
    // frame, the fourth after three pictures.
    device_->fail_with(PJMEDIA_EVID_NOTREADY);
    enc_clock_cb(nullptr, port_);
    EXPECT_THAT(stream_->last_picture, IsEmpty());
    EXPECT_EQ(stream_->frame_count, 4);
}

// "coder" is left out since its pictures can't be cropped or scaled; it has a test of its own
// below.
INSTANTIATE_TEST_SUITE_P(Cameras, VidPortCapture, testing::Values("fetched", "eager", "planes"),
                         [](const auto& each) { return each.param; });

TEST_F(VidPort, SurvivesACameraThatChangesItsFormatByItself)
{
    const pjmedia_format wanted = video_format(PJMEDIA_FORMAT_I420, 320, 240);
    ASSERT_NO_FATAL_FAILURE(open({.name = "camera", .hands_over = true, .formats = {wanted}}, wanted));

    // A picture that was already waiting belongs to the old format.
    device_->tick();
    const pjmedia_format wide = video_format(PJMEDIA_FORMAT_NV12, 1280, 720);
    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED, nullptr, port_->device);
    pjmedia_event_set_data<PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED>(&event, {.dir = PJMEDIA_DIR_CAPTURE, .new_fmt = wide});
    // Handled on this thread, so the port knows of the new format before the next tick. The device
    // itself changes only further down, which leaves the old picture waiting in between.
    EXPECT_EQ(pjmedia_event_publish(nullptr, port_->device, &event, 0), PJ_SUCCESS);
    enc_clock_cb(nullptr, port_);
    EXPECT_THAT(stream_->last_picture, IsEmpty());

    device_->set_picture(make_test_picture(wide.id, 1280, 720));
    pjmedia_vid_dev_cap_value value;
    // Now the device really delivers 1280x720, yet the encoder still gets the 320x240 that it
    // asked for: the port converts from the new format.
    pjmedia_vid_dev_cap_value_set_record(&value, &wide);
    device_->set_cap(PJMEDIA_VID_DEV_CAP_FORMAT, value);
    device_->tick();
    enc_clock_cb(nullptr, port_);
    ASSERT_EQ(stream_->last_picture.size(), 320 * 240 * 3 / 2);
    EXPECT_EQ(quarters(wanted, stream_->last_picture), "rgbw");
}

TEST_F(VidPort, LeavesCodedPicturesAsTheyAreAndSetsTheCameraToWhatTheEncoderWants)
{
    const pjmedia_format large = video_format(PJMEDIA_FORMAT_H264, 640, 360);
    const pjmedia_format small = video_format(PJMEDIA_FORMAT_H264, 320, 180, 15);
    ASSERT_NO_FATAL_FAILURE(open(make_device("coder", {large, small}), large));
    // Three bytes are no valid picture, so any attempt to convert them would show.
    device_->set_picture({1, 2, 3});
    EXPECT_EQ(device_->tick(), PJ_SUCCESS);
    enc_clock_cb(nullptr, port_);
    EXPECT_THAT(stream_->last_picture, ElementsAre(1, 2, 3));
    EXPECT_EQ(stream_->frame_count, 1);

    // The camera has to stop for it, which the publisher doesn't wait for.
    change_encoder_format(small);
    // The capability has no kind until the port sets the rate. Only then is the camera ticked, and
    // a tick that succeeds shows that it runs again.
    EXPECT_TRUE(
        happens([&] { return device_->cap(PJMEDIA_VID_DEV_CAP_FPS).kind != 0 && device_->tick() == PJ_SUCCESS; }));
    EXPECT_EQ(device_->param().fmt.vid.width, 320);
    EXPECT_EQ(device_->cap(PJMEDIA_VID_DEV_CAP_FPS).value.as_uint, 15);
}

// ---- rendering ----

TEST_F(VidPort, ShowsPicturesAndFollowsTheirFormat)
{
    const pjmedia_format wanted = video_format(PJMEDIA_FORMAT_I420, 640, 360);
    const pjmedia_format screen = video_format(PJMEDIA_FORMAT_BGRA, 640, 360);
    const pjmedia_format large = video_format(PJMEDIA_FORMAT_I420, 1280, 720, 15);
    ASSERT_NO_FATAL_FAILURE(
        open({.name = "screen", .dir = PJMEDIA_DIR_RENDER, .caps = PJMEDIA_VID_DEV_CAP_FORMAT, .formats = {screen}},
             wanted));
    // No picture has been shown yet, so there is none to repeat.
    EXPECT_EQ(pjmedia_vid_port_render_last_frame(port_), PJ_EIGNORED);

    vid_port_render_clock_cb(nullptr, port_);
    ASSERT_EQ(device_->picture_count(), 1);
    EXPECT_EQ(quarters(screen, device_->last_picture()), "rgbw");
    EXPECT_EQ(pjmedia_vid_port_render_last_frame(port_), PJ_SUCCESS);
    // A repeated picture reaches the device like a new one and counts there, but not in the port's
    // `rendered` figure.
    EXPECT_EQ(device_->picture_count(), 2);

    // Without the check, pictures of another size are left out until the stream tells the new format.
    stream_->format = large;
    vid_port_render_clock_cb(nullptr, port_);
    EXPECT_EQ(device_->picture_count(), 2);
    change_decoder_format(large);
    vid_port_render_clock_cb(nullptr, port_);
    ASSERT_EQ(device_->picture_count(), 3);
    // This screen can change its format, so it takes on the new size instead of having the picture
    // scaled to the old one.
    EXPECT_EQ(device_->last_picture().size(), 1280 * 720 * 4);

    // With the check, the size of the picture itself is enough, and no event is needed to go back
    // to 640x360.
    pjmedia_vid_port_set_size_check(port_, true);
    stream_->format = wanted;
    vid_port_render_clock_cb(nullptr, port_);
    ASSERT_EQ(device_->picture_count(), 4);
    EXPECT_EQ(quarters(screen, device_->last_picture()), "rgbw");

    // All 345,600 bytes are zero, in chroma too, where a real black would have the middle value of
    // 128.
    stream_->picture.assign(640 * 360 * 3 / 2, 0);  // black without colour is green
    vid_port_render_clock_cb(nullptr, port_);
    pjmedia_vid_port_stat stat;
    pjmedia_vid_port_get_stat(port_, &stat);
    EXPECT_EQ(device_->picture_count(), 4);
    EXPECT_EQ(stat.green_skips, 1);
    // The first, the large and the small picture. The device has counted 4 because of the repeated
    // one.
    EXPECT_EQ(stat.rendered, 3);
}

TEST_F(VidPort, ScalesForARendererThatKeepsItsFormat)
{
    const pjmedia_format screen = video_format(PJMEDIA_FORMAT_BGRA, 320, 240);
    const pjmedia_format wanted = video_format(PJMEDIA_FORMAT_I420, 320, 240);
    // No capability to change the format, unlike the screen in the test before, so the port has to
    // scale 640x480 down to 320x240.
    ASSERT_NO_FATAL_FAILURE(open({.name = "screen", .dir = PJMEDIA_DIR_RENDER, .formats = {screen}}, wanted));

    stream_->format = video_format(PJMEDIA_FORMAT_I420, 640, 480);
    change_decoder_format(stream_->format);
    vid_port_render_clock_cb(nullptr, port_);
    ASSERT_EQ(device_->last_picture().size(), 320 * 240 * 4);
    EXPECT_EQ(quarters(screen, device_->last_picture()), "rgbw");
}

TEST_F(VidPort, KeepsStepWithThePeersSound)
{
    // Stands for the peer's sound port. The test sets `played` by hand, and get_playout hands it
    // to the port as the position to compare pictures with.
    struct : pjmedia_port {
        pjmedia_playout played;
    } sound;
    sound.get_playout = [](const pjmedia_port* port) { return static_cast<const decltype(sound)*>(port)->played; };
    simulated_call call;
    call.add("self@example.org", 1);
    // The name has to be the one that open() gives the port, since the port finds its peer's sound
    // by it.
    call.add("peer@example.org", 2).seen.sound = &sound;
    context_ = &call.context;
    const pjmedia_format format = video_format(PJMEDIA_FORMAT_I420, 320, 240);
    ASSERT_NO_FATAL_FAILURE(open({.name = "screen", .dir = PJMEDIA_DIR_RENDER, .formats = {format}}, format));
    const auto pictures_after_tick = [&] {
        vid_port_render_clock_cb(nullptr, port_);
        return device_->picture_count();
    };

    // The first picture, of 1033 ms, is shown whatever the sound says.
    sound.played = {.position_ms = 100};
    EXPECT_EQ(pictures_after_tick(), 1);
    EXPECT_EQ(pictures_after_tick(), 1) << "the sound has to come first";

    // The position is still 100 ms, far behind the picture, so only the silence can let this one
    // through.
    sound.played.is_silent = true;
    pjmedia_vid_port_set_enable_av_sync_dtx_check(port_, true);
    EXPECT_EQ(pictures_after_tick(), 2) << "there is no sound to wait for";

    // Pictures tell 32 bits of their time. Half a day later it has begun anew.
    sound.played = {.position_ms = 47'722'900};
    EXPECT_EQ(pictures_after_tick(), 3);

    // Pictures are near 1.1 s, almost four seconds behind. One tick skips only some of them and
    // then shows one, so the screen doesn't stand still while the port catches up.
    sound.played = {.position_ms = 5000};
    EXPECT_EQ(pictures_after_tick(), 4);
    pjmedia_vid_port_stat stat;
    pjmedia_vid_port_get_stat(port_, &stat);
    EXPECT_EQ(stat.early_skips, 1);
    EXPECT_EQ(stat.late_skips, 2) << "a part of the 118 pictures that it is late by";
    // The stream has a single picture left. It is late too, but with none after it, it is shown
    // instead of skipped.
    stream_->available = 1;
    EXPECT_EQ(pictures_after_tick(), 5) << "without it nothing would be seen";
}

TEST_F(VidPort, CountsFreezesButNoPauses)
{
    const pjmedia_format format = video_format(PJMEDIA_FORMAT_I420, 320, 240);
    ASSERT_NO_FATAL_FAILURE(open({.name = "screen", .dir = PJMEDIA_DIR_RENDER, .formats = {format}}, format));
    pjmedia_vid_port_set_resume_latency_tracking(port_, true);
    // Moves the port's start back, which makes time seem to have passed without any sleeping.
    const auto let_pass = [&](uint32_t msec) { pj_timestamp_sub_msec(&port_->created, msec); };
    // Answers that the whole freeze belongs to a switch, so ltr_freeze_ms has to equal freeze_ms
    // below. The freeze is reported when the next picture ends it, hence new and over in one call.
    stream_->on_freeze = [](pjmedia_port*, const pjmedia_freeze& freeze) {
        EXPECT_TRUE(freeze.is_new && freeze.is_over);
        return pjmedia_switch_window{.start = freeze.start, .end = freeze.now};
    };

    vid_port_render_clock_cb(nullptr, port_);
    let_pass(700);
    vid_port_render_clock_cb(nullptr, port_);
    pjmedia_vid_port_pause(port_);
    let_pass(60'000);
    // The minute of pause must not count. A bound of 30 s tells the two cases apart and still
    // leaves a slow machine plenty of time.
    EXPECT_LT(pjmedia_vid_port_get_freeze_time(port_, 1), 30'000);
    pjmedia_vid_port_resume(port_);
    // The next picture shown closes this measurement, which gives the one resume latency counted
    // below.
    pjmedia_vid_port_mark_resume_pending(port_);
    vid_port_render_clock_cb(nullptr, port_);

    pjmedia_vid_port_stat stat;
    pjmedia_vid_port_get_stat(port_, &stat);
    EXPECT_EQ(stat.freezes, 1);
    EXPECT_GE(stat.freeze_ms[0], 700);
    EXPECT_LT(stat.freeze_ms[0], 30'000);
    EXPECT_EQ(stat.ltr_freeze_ms[0], stat.freeze_ms[0]);
    EXPECT_EQ(stat.resume_latency.count, 1);

    pjmedia_vid_port_pause(port_);
    // Makes the running pause a minute old. The reset has to start its count anew, or that minute
    // would be told a second time.
    pj_timestamp_sub_msec(&port_->figures.paused_since, 60'000);
    pjmedia_vid_port_reset_stats(port_, true);
    pjmedia_vid_port_get_stat(port_, &stat);
    EXPECT_LT(stat.paused_ms, 30'000) << "the rest has been told";
}

TEST_F(VidPort, TellsItsFirstPictureOnce)
{
    std::promise<void> last_event;
    struct {
        std::vector<uint32_t> types;
        std::promise<void>* done;
    } seen = {{}, &last_event};
    const pjmedia_format format = video_format(PJMEDIA_FORMAT_I420, 320, 240);
    ASSERT_NO_FATAL_FAILURE(open({.name = "screen", .dir = PJMEDIA_DIR_RENDER, .formats = {format}}, format));
    // Captures nothing, so it reaches the list and the promise through user_data.
    const auto listen = [](const pjmedia_event* event, void* user_data) {
        auto* list = static_cast<decltype(seen)*>(user_data);
        EXPECT_STREQ(event->source_name, "peer@example.org");
        list->types.push_back(event->type);
        if (event->type == PJMEDIA_EVENT_KEYFRAME_MISSING)
            list->done->set_value();
        return PJ_SUCCESS;
    };
    pjmedia_event_subscribe(nullptr, listen, &seen, port_);

    // Three pictures, but only the first may cause an event.
    for (int i = 0; i < 3; ++i)
        vid_port_render_clock_cb(nullptr, port_);
    vid_port_post_event(port_, PJMEDIA_EVENT_KEYFRAME_MISSING);
    // The event posted last serves as the end mark: a second start event would have come before
    // it. The wait also makes the list complete before this thread reads it.
    last_event.get_future().wait();
    EXPECT_THAT(seen.types, ElementsAre(PJMEDIA_EVENT_VIDEO_RENDER_STARTED, PJMEDIA_EVENT_KEYFRAME_MISSING));
}

// ---- the end ----

TEST_F(VidPort, EndsOnlyWhenItsEventCallbackHas)
{
    // Static because the log function below captures nothing and couldn't reach a local.
    static std::promise<void> alert;
    const pjmedia_format format = video_format(PJMEDIA_FORMAT_I420, 320, 240);
    ASSERT_NO_FATAL_FAILURE(open({.name = "screen", .dir = PJMEDIA_DIR_RENDER, .formats = {format}}, format));

    // The event thread waits for the stream's lock, so that the callback lasts as long as the test wants.
    std::unique_lock decoding(stream_->mutex);
    // Posted, not published at once: on this thread the recursive lock wouldn't hold the callback
    // up.
    post_decoder_format(video_format(PJMEDIA_FORMAT_I420, 640, 480));
    EXPECT_TRUE(happens([&] { return port_->client_events.in_callback > 0; }));
    const pj_log_func old_writer = pj_log_get_log_func();
    pj_log_set_log_func([](int, const char* text, int) {
        if (std::string_view(text).find("unsubscribe timed out") != std::string_view::npos)
            alert.set_value();
    });
    // Has to be a thread of its own, as destroying the port blocks until the callback returns, and
    // that needs the lock held here.
    std::future<void> end = std::async(std::launch::async, [&] { pjmedia_vid_port_destroy(port_); });
    alert.get_future().wait();
    // The port has logged that its wait timed out and still hasn't returned, so it goes on waiting
    // for the callback instead of freeing what that uses.
    EXPECT_EQ(end.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    decoding.unlock();
    end.get();
    pj_log_set_log_func(old_writer);
    // Already destroyed; the fixture must not do it again.
    port_ = nullptr;
}

class VidPortStorm : public VidPort, public testing::WithParamInterface<std::string> {};

/// Everything that can happen to a port happens at once, while it is connected, started, stopped and destroyed.
TEST_P(VidPortStorm, LeavesNothingBehind)
{
    pj_log_set_level(0);
    const uint32_t id = GetParam() == "coder" ? PJMEDIA_FORMAT_H264 : PJMEDIA_FORMAT_I420;
    // The device has only the first two formats, so the third always calls for a choice of
    // another. The high rates keep the pauses between ticks to a millisecond or two.
    const pjmedia_format formats[] = {video_format(id, 64, 48, 500), video_format(id, 96, 96, 1000),
                                      video_format(id, 32, 16, 500)};
    const simulated_video_device device = make_device(GetParam(), {formats[0], formats[1]});
    const bool captures = device.dir == PJMEDIA_DIR_CAPTURE;
    ASSERT_NO_FATAL_FAILURE(open(device, formats[0]));

    std::atomic<bool> is_over{false};
    // Each thread runs until is_over is set, and its jthread joins when `others` goes. So no
    // ASSERT may follow from here on: an early return would leave is_over false and wait forever.
    const auto keep_doing = [&](auto&& work) {
        return std::jthread([&is_over, work] {
            for (uint32_t i = 0; !is_over; ++i)
                work(i);
        });
    };
    std::vector<std::jthread> others;
    others.push_back(keep_doing([&](uint32_t i) {
        const pjmedia_format& format = formats[i % std::size(formats)];
        if (captures)
            change_encoder_format(format);
        else
            post_decoder_format(format);
        // give() reads the format under the same mutex, so it can't change in the middle of a
        // picture. The event goes out first, so the port also meets pictures of a size other than
        // the one just told.
        const std::lock_guard decoding(stream_->mutex);
        stream_->format = format;
    }));
    // Sends events from both sides of the port, the stream and the device, so that their handlers
    // meet each other as well as the clock.
    others.push_back(keep_doing([&](uint32_t i) {
        pjmedia_event event;
        pjmedia_event_init(&event, PJMEDIA_EVENT_DROP_FRAME, nullptr, stream_.get());
        pjmedia_event_publish(nullptr, stream_.get(), &event, 0);
        pjmedia_event_init(&event, PJMEDIA_EVENT_OPENGL_BUFFER_FORMAT_FALLBACK, nullptr, device_.get());
        pjmedia_event_set_data<PJMEDIA_EVENT_OPENGL_BUFFER_FORMAT_FALLBACK>(
            &event, i % 2 ? PJMEDIA_FORMAT_NV12 : PJMEDIA_FORMAT_I420);
        pjmedia_event_publish(nullptr, device_.get(), &event, 0);
    }));

    for (int round = 0; round < 20; ++round) {
        std::atomic<bool> is_closing{false};
        // Declared after is_closing, so it is joined at the end of the round before that flag
        // goes. It ticks on through disconnecting and stopping; for a device that doesn't hand
        // pictures over it ends at once.
        std::jthread camera([&] {
            while (!is_closing && device.hands_over)
                device_->tick();
        });
        EXPECT_EQ(pjmedia_vid_port_start(port_), PJ_SUCCESS);
        // Three more frames in each round prove that pictures flow again after the last
        // reconnection or stop.
        const uint32_t enough = stream_->frame_count + 3;
        EXPECT_TRUE(happens([&] { return stream_->frame_count >= enough; }));
        pjmedia_vid_port_stat stat;
        pjmedia_vid_port_get_stat(port_, &stat);
        pjmedia_vid_port_disconnect(port_);
        pjmedia_vid_port_connect(port_, stream_.get(), false);
        // Only odd rounds stop the port, so every other start meets one that is still running and
        // has to succeed too.
        if (round % 2)
            pjmedia_vid_port_stop(port_);
        is_closing = true;
    }
    // The other threads are still publishing, on purpose. The stream and the device belong to the
    // fixture and outlive them, so only the port disappears under their events.
    pjmedia_vid_port_destroy(port_);
    port_ = nullptr;
    is_over = true;
}

INSTANTIATE_TEST_SUITE_P(Devices, VidPortStorm, testing::Values("fetched", "eager", "coder", "screen"),
                         [](const auto& each) { return each.param; });
