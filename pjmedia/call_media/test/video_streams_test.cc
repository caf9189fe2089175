/// The pictures of a call, from the camera to the peer and back.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <set>
#include <thread>

#include <gmock/gmock.h>
#include <ko/call_status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/rtcp_registrar.h>
#include <testing/happens.h>
#include <testing/simulated_devices/test_picture.h>
#include <testing/simulated_devices/video_devices.h>

#include "pjmedia/streams/test/video_call.h"

using testing::Contains;
using testing::ElementsAre;

namespace {

/// Whether the picture has the colours that both cameras show.
bool has_colours(const std::vector<uint8_t>& picture, uint32_t width, uint32_t height)
{
    // Counts in quarters of the picture, so that 1 and 3 are the centres of its halves. At 640 by
    // 480, (3, 1) is the pixel at 480, 120.
    const auto colour = [&](uint32_t x, uint32_t y) {
        return test_picture_colour(PJMEDIA_FORMAT_I420, width, height, picture, width * x / 4, height * y / 4);
    };
    const test_colour red = colour(1, 1), green = colour(3, 1), blue = colour(1, 3);
    // Coding shifts colours, so each spot need only lead by more than 80 in its own one. Red is
    // sought at the upper left, green at the upper right and blue at the lower left, so a mirrored
    // or turned picture fails.
    return red.red > red.green + 80 && green.green > green.red + 80 && blue.blue > blue.green + 80;
}

/// This side as the media code makes it, with simulated devices, and a peer who is two bare streams.
class PicturesOfACall : public testing::Test {
protected:
    PicturesOfACall()
    {
        static test_pool lasting;  // formats, codecs and devices stay for the life of the process
        EXPECT_EQ(setup_media_endpt(lasting.factory()), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_event_mgr_create(call_.pool, 0, nullptr), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_rtcp_registrar_init(call_.pool), PJ_SUCCESS);
        constexpr pjmedia_vid_dev_factory_create_func DRIVERS[] = {simulated_video_driver::create_usual};
        // The driver must be known before init_video_devices() looks for devices.
        pjmedia_vid_dev_set_built_in_drivers(DRIVERS);
        EXPECT_EQ(init_video_codecs(), PJ_SUCCESS);
        EXPECT_EQ(init_video_devices(), PJ_SUCCESS);

        for (const auto& [jid, pid] : {std::pair("100@@", 0), {"200@@", 1}}) {
            call_.add(jid, static_cast<uint16_t>(pid));
            ko_system_context_generate_device_ssrc(&call_.context, snapshot(static_cast<uint16_t>(pid)));
        }
        call_.is_video_call = true;
        call_.info.call_start = pj_now();
        // Both codecs are allowed, which leaves VP8 to fall back on when H.264 fails.
        call_.media.codec_mask = call_.media.dec_codec_mask = KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8;
        // Each transport is the other's peer, and the streams attach to it directly, with no SRTP
        // or splitter between.
        call_.media.transport_top = &transport_;
        transport_.peer = &peer_.transport;
        peer_.transport.peer = &transport_;
    }
    ~PicturesOfACall() override
    {
        // The own streams end while the transports still work, and the managers they use go after
        // them. Tests that never joined have no peer stream to end.
        end_call();
        if (peer_.own)
            peer_.leave();
        pjmedia_rtcp_registrar_destroy();
        pjmedia_event_mgr_destroy(nullptr);
        ko_global_media_context_destroy_endpt();
    }

    ko_participant_snapshot snapshot(uint16_t pid) { return group_call_snapshot_by_pid(&call_.group, pid); }
    static simulated_video_driver& devices() { return *simulated_video_driver::usual; }

    pj_status_t start() { return create_and_connect_video_stream(&call_.context); }
    void join()
    {
        // The peer sends with the SSRC of participant 1 and expects that of participant 0, the
        // reverse of what the own side does.
        pjmedia_vid_stream_info info = make_video_info(call_.params->media);
        info.stream_id = 1;  // there is one encoder for each of a process's two streams
        peer_.join(ko_global_media_context_get_endpt(), info, snapshot(1).ssrcs->video[0].media,
                   snapshot(0).ssrcs->video[0].media, PJMEDIA_FORMAT_H264);
    }

    /// Both cameras work, and packets travel. The devices' ports have clocks of their own.
    void go_on()
    {
        // The camera may be missing or closed in some tests, and the rest of the round goes on
        // without it.
        if (const auto camera = devices().stream("camera"))
            camera->tick();
        const auto width = static_cast<uint32_t>(peer_.width), height = static_cast<uint32_t>(peer_.height);
        // The counter makes each picture differ from the one before.
        std::vector<uint8_t> picture = make_test_picture(PJMEDIA_FORMAT_I420, width, height, shown_++);
        pjmedia_frame frame = camera_frame(picture);
        pjmedia_port_put_frame(port_of(peer_.own, PJMEDIA_DIR_ENCODING), &frame);
        // Both ends take in what was sent so far, and only then does the peer look for a finished
        // picture.
        peer_.transport.receive();
        transport_.receive();
        look();
        // The device ports run on real time, so the test has to let some of it pass.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    template <class IsSo>
    testing::AssertionResult goes_on_until(IsSo is_so)
    {
        // Asking is what moves the call on: each check first runs a round, so the condition
        // needn't do anything but look.
        return happens([&] {
            go_on();
            return is_so();
        });
    }
    testing::AssertionResult both_see_more()
    {
        // Counting from here keeps earlier pictures from passing for new ones. With 10 seen
        // before, the peer has to reach 16.
        const size_t before = seen_;
        const uint32_t here_before = count_seen_here();
        // The left side of << is evaluated first, so the numbers in the message are those after
        // the wait.
        return goes_on_until([&] { return seen_ > before + 5 && count_seen_here() > here_before + 5; })
               << "here " << count_seen_here() - here_before << " pictures, there " << seen_ - before;
    }
    static uint32_t count_seen_here()
    {
        const auto screen = devices().stream("screen");
        // No screen is open before the first picture port is made or after the call has ended, and
        // that counts as no pictures.
        return screen ? screen->picture_count() : 0;
    }

    /// As the engine does it.
    void end_call()
    {
        // Some tests call this before the destructor does, so disconnecting has to work for
        // participants whose streams are gone.
        const ko_stream_mutex_guard lock;
        for (const uint16_t pid : {0, 1})
            disconnect_video_streams_for_participant(&call_.context, snapshot(pid), true);
        call_.has_ended = true;
    }

    simulated_call call_;
    test_transport transport_;
    test_viewer peer_;
    size_t seen_ = 0;  ///< pictures that the peer saw
    std::vector<uint8_t> last_seen_;
    uint32_t last_width_ = 0, last_height_ = 0;

private:
    static pjmedia_port* port_of(pjmedia_vid_stream* stream, pjmedia_dir dir)
    {
        pjmedia_port* port = nullptr;
        EXPECT_EQ(pjmedia_vid_stream_get_channel_port(stream, dir, &port), PJ_SUCCESS);
        return port;
    }
    void look()
    {
        pjmedia_frame frame;
        pjmedia_port_get_frame(port_of(peer_.other, PJMEDIA_DIR_DECODING), &frame);
        // An empty frame means that nothing new was decoded, so it is not counted as seen.
        if (frame.size == 0)
            return;
        seen_++;
        const auto* data = static_cast<const uint8_t*>(frame.buf);
        // The test gave the frame no buffer, so the data belongs to the port and is copied before
        // the next frame is asked for.
        last_seen_.assign(data, data + frame.size);
        last_width_ = frame.width;
        last_height_ = frame.height;
    }

    uint32_t shown_ = 0;
};

TEST_F(PicturesOfACall, EachSeesTheOther)
{
    ASSERT_EQ(start(), PJ_SUCCESS);
    join();
    EXPECT_TRUE(both_see_more());
    EXPECT_TRUE(has_colours(last_seen_, last_width_, last_height_));
    const auto screen = devices().stream("screen");
    const pjmedia_video_format_detail size = screen->param().fmt.vid;
    EXPECT_TRUE(has_colours(screen->last_picture(), size.width, size.height));
    for (const ko_media_event_code code : {KO_MEDIA_VIDEO_PORT_CREATED, KO_MEDIA_VIDEO_CAPTURE_STARTED,
                                           KO_MEDIA_VIDEO_DECODE_STARTED, KO_MEDIA_VIDEO_RENDER_STARTED})
        EXPECT_THAT(call_.events(), Contains(code));
    // Starting a call that already has its video must succeed and leave the stream as it is. A new
    // one here would break off the running pictures.
    pjmedia_vid_stream* stream = snapshot(0).media->vid_stream_slot[0].vid_stream;
    EXPECT_EQ(start(), PJ_SUCCESS) << "again";
    EXPECT_EQ(snapshot(0).media->vid_stream_slot[0].vid_stream, stream);
}

TEST_F(PicturesOfACall, StopWhileTheCameraIsOff)
{
    ASSERT_EQ(start(), PJ_SUCCESS);
    join();
    ASSERT_TRUE(both_see_more());
    ASSERT_EQ(pause_video_stream(&call_.context, KO_VIDEO_PART_SENDING, true, kVideoStateStopped), PJ_SUCCESS);
    // Counting at once would take pictures still in the wire or the decoder for new ones, and the
    // comparison below would fail.
    for (int i = 0; i < 5; i++)
        go_on();  // what is on its way still comes
    const size_t before = seen_;
    const uint32_t here_before = count_seen_here();
    // Waiting for the peer's pictures shows two things: receiving isn't touched by the pause, and
    // the peer had rounds enough to see something if the own side still sent.
    EXPECT_TRUE(goes_on_until([&] { return count_seen_here() > here_before + 5; }));
    EXPECT_EQ(seen_, before);
    ASSERT_EQ(call_resume_video(&call_.context, KO_VIDEO_PART_SENDING, true, kVideoStateStopped), PJ_SUCCESS);
    EXPECT_TRUE(both_see_more());
    EXPECT_THAT(call_.messages(), ElementsAre("video state 6", "video state 1"));
}

TEST_F(PicturesOfACall, WaitForThePeersPhoneCallAndForTheApplication)
{
    constexpr uint32_t OWN = KO_VIDEO_PART_SENDING;
    ASSERT_EQ(start(), PJ_SUCCESS);
    const auto is_sending = [&] {
        return pjmedia_vid_stream_is_running(snapshot(0).media->vid_stream_slot[0].vid_stream);
    };
    call_.group.participants[1].seen.is_interrupted = true;
    ASSERT_EQ(pause_video_stream(&call_.context, OWN, true, kVideoStateStopped), PJ_SUCCESS);
    // Resuming is accepted although the only peer is in a phone call and nobody would see the
    // pictures; the stream just stays off, as the next check shows.
    ASSERT_EQ(call_resume_video(&call_.context, OWN, true, kVideoStateStopped), PJ_SUCCESS);
    EXPECT_FALSE(is_sending());
    // The newcomer is not interrupted, so there is somebody to send to again.
    call_.add("300@@", 2);  // sees them
    ASSERT_EQ(call_resume_video(&call_.context, OWN, false, kVideoStatePaused), PJ_SUCCESS);
    EXPECT_TRUE(is_sending());

    // A pause made with true is lifted only by a resume with true. The one with false is refused
    // and leaves the stream off.
    ASSERT_EQ(pause_video_stream(&call_.context, OWN, true, kVideoStatePaused), PJ_SUCCESS);
    EXPECT_EQ(call_resume_video(&call_.context, OWN, false, kVideoStatePaused), PJ_EINVALIDOP);
    EXPECT_FALSE(is_sending());
    EXPECT_EQ(call_resume_video(&call_.context, OWN, true, kVideoStatePaused), PJ_SUCCESS);
    EXPECT_TRUE(is_sending());
    // Six requests were made, but the messages tell only of the four changes of state.
    EXPECT_THAT(call_.messages(), ElementsAre("video state 6", "video state 1", "video state 2", "video state 1"));
}

TEST_F(PicturesOfACall, NeedACameraOnlyWhileSomebodySeesThem)
{
    ASSERT_EQ(start(), PJ_SUCCESS);
    join();
    ASSERT_TRUE(both_see_more());
    // The window is never drawn to, so the address of any variable will do.
    int canvas = 0;
    void* const window = &canvas;
    // The camera stops only if it has neither a preview window nor the parameter that keeps it on;
    // either one is enough to keep it going.
    const struct {
        void* preview;
        bool keeps_camera_on;
        bool goes_on;
    } cases[] = {{nullptr, false, false}, {window, false, true}, {nullptr, true, true}};
    for (const auto& [preview, keeps_camera_on, goes_on] : cases) {
        SCOPED_TRACE(testing::Message() << "preview " << preview << ", kept on " << keeps_camera_on);
        // Looked up anew in each round, in case the camera's stream was replaced when the video
        // resumed.
        const auto camera = devices().stream("camera");
        pjmedia_vid_dev_cap_value value;
        pjmedia_vid_dev_cap_value_set_ptr(&value, &preview);
        camera->set_cap(PJMEDIA_VID_DEV_CAP_WINDOW, value);
        call_.params->media.sfu.simulcast_keep_capture_port_on = keeps_camera_on;
        EXPECT_EQ(
            pause_vid_stream_and_stop_port_for_participant(&call_.context, snapshot(0), 0, kVidPauseTypeScheduling),
            PJ_SUCCESS);
        // A stopped camera refuses to tick, so this tells whether its port still runs.
        EXPECT_EQ(camera->tick(), goes_on ? PJ_SUCCESS : PJMEDIA_EVID_NOTREADY);

        // A phone call meanwhile, which leaves the camera to itself, is no reason to stay dark.
        pause_video_stream(&call_.context, KO_VIDEO_PART_SENDING, false, kVideoStatePaused);
        EXPECT_EQ(call_resume_video(&call_.context, KO_VIDEO_PART_SENDING, false, kVideoStatePaused), PJ_SUCCESS);
        EXPECT_EQ(
            resume_vid_stream_and_start_port_for_participant(&call_.context, snapshot(0), 0, kVidPauseTypeScheduling),
            PJ_SUCCESS);
        // The camera must work again after each case, also because the next one starts from a
        // running video.
        EXPECT_TRUE(both_see_more());
    }
}

TEST_F(PicturesOfACall, ComeFromTheOthersWhileThereIsNoCamera)
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, PJMEDIA_FORMAT_I420, 640, 480, 30, 1);
    const simulated_video_device screen = {
        .name = "screen", .dir = PJMEDIA_DIR_RENDER, .caps = PJMEDIA_VID_DEV_CAP_FORMAT, .formats = {format}};
    const simulated_video_device camera = {.name = "camera", .hands_over = true, .formats = {format}};
    // The camera has to be missing before the video starts, as that is when it is first opened.
    devices().change_devices({screen});
    ASSERT_EQ(start(), PJ_SUCCESS);
    // A missing camera doesn't make start() fail. It is only noted in the call, so that the peer's
    // pictures can still be shown.
    EXPECT_EQ(call_.setup_error, KO_SETUP_ERROR_VIDEO_CAPTURE_INIT_FAILED);
    join();
    // Only this side is watched, because the peer has nothing to see yet.
    EXPECT_TRUE(goes_on_until([] { return count_seen_here() > 5; }));
    devices().change_devices({camera, screen});
    // Resuming opens the camera that was missing at the start and clears the noted error, which
    // the last line checks.
    EXPECT_EQ(call_resume_video(&call_.context, KO_VIDEO_PART_SENDING, true, kVideoStateStopped), PJ_SUCCESS);
    EXPECT_TRUE(both_see_more());
    EXPECT_EQ(call_.setup_error, KO_SETUP_ERROR_NONE);
}

TEST_F(PicturesOfACall, ComeInVp8OnceTheEncoderHasFailed)
{
    ASSERT_EQ(start(), PJ_SUCCESS);
    join();
    ASSERT_TRUE(both_see_more());
    // The second failure comes when VP8 is already in use and must not end the video.
    for (int failures = 1; failures <= 2; failures++) {
        // Fetched again for each failure, since the change of codec may have put another stream in
        // the slot.
        pjmedia_vid_stream* own = snapshot(0).media->vid_stream_slot[0].vid_stream;
        pjmedia_event event;
        pjmedia_event_init(&event, PJMEDIA_EVENT_VIDEO_ENCODE_FATAL_ERROR, nullptr, own);
        // A posted event is handled later and not within this call, so its effect has to be waited
        // for.
        pjmedia_event_publish(nullptr, own, &event, PJMEDIA_EVENT_PUBLISH_POST);
        EXPECT_TRUE(goes_on_until([&] {
            // The codec alone wouldn't do the second time, as it is VP8 already; the count shows
            // that this failure was handled too. The codec is read at the peer, so it is the one
            // that really arrives.
            return std::ranges::count(call_.events(), KO_MEDIA_VIDEO_ENCODE_FATAL_ERROR) == failures &&
                   pjmedia_vid_stream_get_codec_pt(peer_.other) == PJMEDIA_FORMAT_VP8;
        }));
    }
    EXPECT_TRUE(both_see_more());
}

TEST_F(PicturesOfACall, GoOnWhenTheVideoBeginsAnew)
{
    std::atomic<bool> is_number_repeated{false};  // no packet may have the key and number of another one
    // The hook loses no packet and only takes note of each. The set belongs to the lambda and so
    // remembers numbers across both runs of the video.
    transport_.network.loses_first = [&, numbers = std::set<uint64_t>()](const pjmedia_rtp_header* packet) mutable {
        // The SSRC sits above the 16 bits of the sequence number, so two packets match only if
        // both are equal: SSRC 1 with number 5 gives 65541.
        const uint64_t number = uint64_t{pjmedia_rtp_ssrc(packet)} << 16 | pjmedia_rtp_seq(packet);
        // Inserting a number that is already there reports false, and once set the flag stays set.
        is_number_repeated = is_number_repeated || !numbers.insert(number).second;
        return false;
    };
    ASSERT_EQ(start(), PJ_SUCCESS);
    join();
    ASSERT_TRUE(both_see_more());
    ASSERT_EQ(disconnect_and_destroy_video_stream(&call_.context, true), PJ_SUCCESS);
    EXPECT_EQ(call_get_streams_state(&call_.group, true), kStreamsStateNone);
    EXPECT_EQ(snapshot(1).media->render_port, nullptr);
    // The new streams may use new SSRCs or go on counting, but must not start again at numbers
    // already sent with the same SSRC.
    ASSERT_EQ(start(), PJ_SUCCESS);
    EXPECT_TRUE(both_see_more());
    // The streams end before the flag is read, so no later packet can change the result or reach
    // the local variable after the test.
    end_call();
    EXPECT_FALSE(is_number_repeated);
}

TEST_F(PicturesOfACall, MayEndInTheMiddleOfEverything)
{
    ASSERT_EQ(start(), PJ_SUCCESS);
    join();
    std::atomic<bool> is_over{false};
    // Cameras and packets keep going in this thread while the main one tears the video down and
    // builds it up.
    std::thread others([&] {
        while (!is_over)
            go_on();
    });
    for (int i = 0; i < 5; i++) {
        // The waits grow from 0 to 200 ms, so the end meets the video at different stages, from
        // just started to well under way.
        std::this_thread::sleep_for(std::chrono::milliseconds(50 * i));
        // The flag alternates, so both ways of disconnecting are tried: true in rounds 0, 2 and 4,
        // false in 1 and 3.
        EXPECT_EQ(disconnect_and_destroy_video_stream(&call_.context, i % 2 == 0), PJ_SUCCESS);
        EXPECT_EQ(start(), PJ_SUCCESS);
    }
    // The call ends while the other thread is still busy with it, which is the last case to try.
    end_call();
    is_over = true;
    // The thread uses members of the fixture, so it must be finished before the destructor runs.
    others.join();
}

}  // namespace
