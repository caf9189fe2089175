/// Video calls: what one side sees is compared with what the other one's camera showed.

#include "video/video_stream.h"

#include <shared_mutex>
#include <thread>

#include <pjmedia/errors.h>

#include "audio_call.h"
#include "video_call.h"

// The parameter is the codec's format id. Each TEST_P of this suite runs once for each value given
// to INSTANTIATE_TEST_SUITE_P, also one that stands below it.
class VideoCall : public testing::TestWithParam<uint32_t> {};

TEST_P(VideoCall, ShowsWhatTheCameraSees)
{
    test_video_call call;
    call.begin(GetParam());
    // The first second may take from the heap. After it Alice's put_frame and get_frame must not;
    // Bob's are not counted.
    call.run(1000);
    allocations = 0;
    call.alice.is_counting = true;
    call.alice.transport.on_use = [](bool begins) {
        // What the fake transport allocates is not the streams' doing, so counting stops while it
        // is in use. The earlier state is kept per thread and put back, as the transport is also
        // used when nothing is being counted.
        static thread_local bool was_counting = false;
        if (begins)
            was_counting = std::exchange(counts_allocations, false);
        else
            counts_allocations = was_counting;
    };
    call.run(2000);
    EXPECT_EQ(allocations, 0);
    for (const test_viewer* viewer : {&call.alice, &call.bob}) {
        EXPECT_GE(viewer->seen.size(), 35U);  // of 45: a busy machine shows fewer
        EXPECT_GT(viewer->worst_psnr(), 28);
    }
    EXPECT_EQ(call.alice.stat(call.alice.own).enc.key_frames.count, 1U);
}

TEST_P(VideoCall, FollowsAnotherSizeAndRate)
{
    test_video_call call;
    call.fps = 30;
    call.begin(GetParam());
    call.run(1500);
    pjmedia_vid_codec_param param;
    pjmedia_vid_stream_get_codec_param(call.alice.own, &param);
    pjmedia_format format = param.enc_fmt;
    format.vid.width = 640;
    format.vid.height = 360;
    format.vid.fps = {30, 1};
    format.vid.avg_bps = format.vid.max_bps = 800'000;
    pjmedia_vid_stream_set_enc_format(call.alice.own, format, param.encoder_param, 900'000);
    const size_t before = call.bob.seen.size();
    call.run(2000);

    // The viewer began with 320, and only the event about a new encoder format changes that, so
    // this shows that the camera was told.
    EXPECT_EQ(call.alice.width, 640);
    EXPECT_GE(call.bob.seen.size() - before, 25U);  // of 60
    EXPECT_GT(call.bob.worst_psnr(before), 26);
    pjmedia_port* port = nullptr;
    ASSERT_EQ(pjmedia_vid_stream_get_channel_port(call.bob.other, PJMEDIA_DIR_DECODING, &port), PJ_SUCCESS);
    EXPECT_EQ(port->info.fmt.vid.width, 640U);
    EXPECT_GT(port->info.fmt.vid.fps.num, 15);                          // a busy machine gives less than 30
    EXPECT_EQ(call.alice.stat(call.alice.own).resolution.changes, 0U);  // the first format that was asked for
}

TEST_P(VideoCall, GoesOnWithAKeyFrameAfterAPause)
{
    test_video_call call;
    call.begin(GetParam());
    call.run(1000);
    pjmedia_vid_stream_pause_with_type(call.alice.own, kVidPauseTypeScheduling);
    // The two reasons are held side by side: taking one back must not start the stream while the
    // other lasts.
    pjmedia_vid_stream_pause_with_type(call.alice.own, kVidPauseTypeCall);
    const uint32_t active_ms = pjmedia_vid_stream_get_total_active_time(call.alice.own);
    // Gives pictures that were on their way the time to arrive before the count is taken, so that
    // the 500 ms after it can demand exactly none.
    call.run(1000);
    pjmedia_vid_stream_resume_with_type(call.alice.own, kVidPauseTypeCall);
    const size_t before = call.bob.seen.size();
    call.run(500);
    EXPECT_EQ(call.bob.seen.size(), before);
    EXPECT_EQ(pjmedia_vid_stream_get_pause_type(call.alice.own), kVidPauseTypeScheduling);
    EXPECT_EQ(pjmedia_vid_stream_get_total_active_time(call.alice.own), active_ms);

    pjmedia_vid_stream_resume_with_type(call.alice.own, kVidPauseTypeScheduling);
    call.run(500);
    EXPECT_GE(call.bob.seen.size() - before, 4U);
    // One key frame from the start and one from the resumption, which the peer can decode without
    // any picture from before the pause.
    EXPECT_EQ(call.alice.stat(call.alice.own).enc.key_frames.count, 2U);
    const pjmedia_vid_stream_stat stat = call.alice.stat(call.alice.own);
    // The call ran for 1000 ms, paused for 1500 and ran for 500 more, so active and paused time
    // are both about 1500.
    EXPECT_GE(stat.enc.active_ms, 1400U);
    EXPECT_GE(pj_msec_since(call.info.call_ref) - stat.enc.active_ms, 1400U);
}

/// Whose camera was off for a while is seen as before at once, and nobody is told that his pictures stay away.
TEST(VideoStream, ForgetsAPauseOfThePeer)
{
    test_video_call call;
    call.bob.has_camera = false;
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(3000);
    pjmedia_vid_stream_pause_with_type(call.alice.own, kVidPauseTypeCall);
    // The receiving stream is told of the pause for as long as it lasts, so that 20 seconds
    // without pictures do not count as a decode pause.
    pjmedia_vid_stream_set_capture_active(call.bob.other, true);
    call.alice.has_camera = false;
    call.run(20'000);
    pjmedia_vid_stream_set_capture_active(call.bob.other, false);
    call.run(100);
    call.alice.has_camera = true;
    pjmedia_vid_stream_resume_with_type(call.alice.own, kVidPauseTypeCall);
    call.run(1000);

    EXPECT_EQ(call.bob.stat(call.bob.other).dec.decode_pauses, 0U);
    pjmedia_port* port = nullptr;
    ASSERT_EQ(pjmedia_vid_stream_get_channel_port(call.bob.other, PJMEDIA_DIR_DECODING, &port), PJ_SUCCESS);
    // About 15 pictures come in the last second. Spread over the 20 seconds before it as well they
    // would make less than 1 per second, so the gap must not enter the rate.
    EXPECT_GE(port->info.fmt.vid.fps.num, 10);
}

INSTANTIATE_TEST_SUITE_P(, VideoCall, testing::Values(PJMEDIA_FORMAT_H264, PJMEDIA_FORMAT_VP8),
                         [](const auto& format) { return format.param == PJMEDIA_FORMAT_H264 ? "H264" : "VP8"; });

TEST(VideoStream, TellsOnceThatItsEncoderFailed)
{
    test_video_call call;
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(300);
    const pjmedia_vid_codec_op* const works = call.alice.own->codec->op;
    // Only encode_begin is replaced in a copy of the table; the other calls reach the real codec.
    // The copy is a local, so op has to point back at the real table before the test ends, as the
    // stream outlives it.
    pjmedia_vid_codec_op fails = *works;
    fails.encode_begin = [](auto...) -> pj_status_t { return PJMEDIA_CODEC_EENCFATAL; };
    call.alice.own->codec->op = &fails;
    call.run(1000);
    EXPECT_EQ(call.alice.own_events, std::vector<uint32_t>{PJMEDIA_EVENT_VIDEO_ENCODE_FATAL_ERROR});

    // H.264 gets no more pictures. Another codec does.
    call.alice.own->codec->op = works;
    const size_t before = call.bob.seen.size();
    call.run(500);
    // The encoder works again by now, but the stream must not go back to a codec that failed for
    // good. One picture of leeway is left.
    EXPECT_LE(call.bob.seen.size(), before + 1);
    pjmedia_format format = call.alice.own->info.codec_param.enc_fmt;
    format.id = PJMEDIA_FORMAT_VP8;
    format.vid.codec_impl = 0;
    pjmedia_vid_stream_set_enc_format(call.alice.own, format, call.alice.own->info.codec_param.encoder_param, 0);
    call.run(1000);
    EXPECT_GE(call.bob.seen.size(), before + 10);
    EXPECT_EQ(pjmedia_vid_stream_get_codec_pt(call.bob.other), PJMEDIA_FORMAT_VP8);
    const auto& codec_ms = call.alice.stat(call.alice.own).enc.codec_ms;
    // H.264 was the chosen codec for 300 + 1000 + 500 ms, and the time in which it failed counts
    // too.
    EXPECT_GE(codec_ms[vid_codec_fourcc_to_index(PJMEDIA_FORMAT_H264)], 1700U);
    EXPECT_GE(codec_ms[vid_codec_fourcc_to_index(PJMEDIA_FORMAT_VP8)], 100U);
}

/// What went out before that is no reason to drop pictures.
TEST(VideoStream, MayBeginToDropPicturesLater)
{
    test_video_call call;
    call.begin(PJMEDIA_FORMAT_VP8);
    call.run(5000);
    pjmedia_vid_codec_param param;
    pjmedia_vid_stream_get_codec_param(call.alice.own, &param);
    param.enc_fmt.vid.enable_frame_dropper = true;
    pjmedia_vid_stream_set_enc_format(call.alice.own, param.enc_fmt, param.encoder_param, 0);
    call.run(1000);
    EXPECT_LE(call.alice.stat(call.alice.own).enc.dropped, 1U);
}

TEST(VideoStream, ReportsAsOftenAsItIsTold)
{
    test_video_call call;
    // Has to be set before begin(), which creates the streams from info. With 200 ms between
    // reports, 3 seconds have room for about 15.
    call.info.tuning.strm_param.min_interval_rr = 200;
    call.begin(PJMEDIA_FORMAT_VP8);
    call.run(3000);
    EXPECT_GE(call.alice.session.stat.rtcp.sent, 10U);
}

TEST(VideoStream, MayDecodeBeforeThePictureIsWanted)
{
    for (const int32_t mode : {VID_DEC_ON_NET_EARLY, VID_DEC_ON_NET_ALWAYS}) {
        test_video_call call;
        call.info.tuning.vid_dec_on_net_thread = mode;
        call.begin(PJMEDIA_FORMAT_H264);
        call.run(1500);
        EXPECT_GE(call.bob.seen.size(), 10U);  // of 22
        EXPECT_GT(call.bob.worst_psnr(), 28);
    }
}

TEST(VideoStream, HurriesAfterAStallButNotAheadOfTheSound)
{
    for (const bool is_ahead : {false, true}) {
        test_video_call call;
        call.bob.has_camera = false;
        call.begin(PJMEDIA_FORMAT_VP8);
        call.run(1000);
        for (int number = 100; number < 106; number++) {
            call.alice.show(number);
            let_time_pass(std::chrono::milliseconds(66));
            // Bob receives but does not render, so pictures pile up as after a stall; run() would
            // have taken them out.
            call.bob.transport.receive();
        }
        pjmedia_port* port = nullptr;
        ASSERT_EQ(pjmedia_vid_stream_get_channel_port(call.bob.other, PJMEDIA_DIR_DECODING, &port), PJ_SUCCESS);
        int pictures = 0;
        for (pjmedia_frame frame;; pictures++) {
            // get_frame() writes the picture's own time into this field, so the input has to be
            // set anew in each turn. With 1 the video counts as ahead of the sound and all seven
            // pictures come; with 0 two are skipped to catch up. Six of the seven were shown
            // above, and one was left over from run().
            frame.timestamp.u64 = is_ahead ? 1 : 0;
            ASSERT_EQ(pjmedia_port_get_frame(port, &frame), PJ_SUCCESS);
            if (frame.size == 0)
                break;
        }
        EXPECT_EQ(pictures, is_ahead ? 7 : 5) << "of 7 that wait";
    }
}

TEST_P(VideoCall, KeepsThePictureThatIsShownWhileItDecodesTheNext)
{
    test_video_call call;
    call.info.tuning.vid_dec_on_net_thread = VID_DEC_ON_NET_EARLY;
    call.bob.has_camera = false;
    call.begin(GetParam());
    call.run(1000);
    pjmedia_port* port = nullptr;
    ASSERT_EQ(pjmedia_vid_stream_get_channel_port(call.bob.other, PJMEDIA_DIR_DECODING, &port), PJ_SUCCESS);
    const auto send = [&](int number) {
        call.alice.show(number);
        let_time_pass(std::chrono::milliseconds(66));
        call.bob.transport.receive();
    };
    send(100);
    pjmedia_frame shown;
    ASSERT_EQ(pjmedia_port_get_frame(port, &shown), PJ_SUCCESS);
    ASSERT_GT(shown.size, 0U);
    // The frame points into memory of the stream, so the bytes are copied to have something to
    // compare with after the next picture has come in.
    const auto* bytes = static_cast<const uint8_t*>(shown.buf);
    const std::vector<uint8_t> before(bytes, bytes + shown.size);
    send(140);
    EXPECT_TRUE(std::ranges::equal(before, std::span(bytes, shown.size)));
}

TEST(VideoStream, UndoesAFailedCreation)
{
    test_video_call call;
    call.begin(PJMEDIA_FORMAT_H264);
    pjmedia_vid_stream_info info = call.info;
    info.dir = PJMEDIA_DIR_ENCODING;
    // The format is one that creation has to refuse. The transport is the one that Alice's streams
    // are using, and the destructor of the call still has to take those down afterwards.
    info.codec_info.fmt_id = PJMEDIA_FORMAT_H265;
    pjmedia_vid_stream* stream = nullptr;
    EXPECT_EQ(pjmedia_vid_stream_create(call.endpoint(), nullptr, info, &call.alice.transport, &stream),
              PJMEDIA_CODEC_EUNSUP);
    EXPECT_EQ(stream, nullptr);
}

/// The camera, the renderer and the network have threads of their own, as in a real call.
TEST(VideoStream, ComesAndGoesWhilePicturesAndPacketsFlow)
{
    test_video_call call;
    // Real threads sleep below, so the clock that moves only in steps has to go first.
    call.clock.reset();
    call.begin(PJMEDIA_FORMAT_VP8);
    std::shared_mutex ports;  // held alone while streams are changed: then their ports are disconnected
    std::atomic<bool> is_over{false};
    const auto repeat = [&](auto step) {
        return std::jthread([&, step] {
            for (int i = 0; !is_over; i++) {
                {
                    const std::shared_lock lock(ports);
                    step(i);
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
    };
    // Declared after the call, the lock and the flag, so it is destroyed before them: a jthread
    // joins in its destructor, while what it refers to still exists.
    std::vector<std::jthread> threads;
    for (test_viewer* viewer : {&call.alice, &call.bob}) {
        // Delays run from 0 to 4 ms, so a later packet can overtake an earlier one.
        viewer->transport.network.delay_ms = [](int number) { return number % 5; };
        viewer->transport.network.loses_first = [](const pjmedia_rtp_header* packet) {
            return pjmedia_rtp_seq(packet) % 11 == 0;
        };
        threads.push_back(repeat([viewer](int i) { viewer->show(i); }));
        threads.push_back(repeat([viewer](int) { viewer->render(); }));
        // Receiving takes no lock, so packets may come in while Bob's streams are being destroyed
        // and made again.
        threads.emplace_back([viewer, &is_over] {
            while (!is_over)
                viewer->transport.receive();
        });
    }
    for (int i = 0; i < 20; i++) {
        pjmedia_vid_codec_param param;
        pjmedia_vid_stream_get_codec_param(call.alice.own, &param);
        pjmedia_format format = param.enc_fmt;
        format.vid.avg_bps = 100'000U + 10'000U * static_cast<uint32_t>(i);
        pjmedia_vid_stream_set_enc_format(call.alice.own, format, param.encoder_param, 0);
        pjmedia_vid_stream_send_keyframe(call.bob.own, PJMEDIA_VID_KEY_FRAME_FIR);
        pjmedia_vid_stream_set_fec_ratio(call.alice.own, 0.3F, true, PJMEDIA_RTP_FEC_RANDOM);
        pjmedia_vid_stream_pause_with_type(call.bob.other, kVidPauseTypeSubscription);
        pjmedia_vid_stream_on_second(call.alice.own);
        call.alice.stat(call.alice.own);
        call.bob.stat(call.bob.other);
        pjmedia_vid_stream_resume_with_type(call.bob.other, kVidPauseTypeSubscription);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        // Waits until no step is inside a port and keeps new ones out. It is released at the end
        // of the turn, when Bob's streams exist again.
        const std::lock_guard lock(ports);
        call.bob.leave();
        call.bob.join_again();
    }
    is_over = true;
}

TEST(VideoStream, TakesSoundAlong)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    pjmedia_vid_stream_info info = make_video_info(ko_media_params());
    info.rtp_ext_mask |= 1 << (PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK - 1);
    info.mtu = 1200;
    test_viewer shower, viewer;
    shower.transport.peer = &viewer.transport;
    viewer.transport.peer = &shower.transport;
    shower.join(talk.endpoint(), info, 0x1000, 0x2000, PJMEDIA_FORMAT_H264);
    info.stream_id = 1;
    viewer.join(talk.endpoint(), info, 0x2000, 0x1000, PJMEDIA_FORMAT_H264);
    // The sound is put on at the sending video stream and taken off at the receiving one, so each
    // is tied to the audio stream of its own side.
    pjmedia_vid_stream_set_audio_stream(shower.own, talk.alice.own);
    pjmedia_vid_stream_set_audio_stream(viewer.other, talk.bob.other);
    pjmedia_stream_piggyback_set_params(talk.alice.own, true, 200);
    pjmedia_stream_piggyback_set_video_enabled(talk.alice.own, true);

    // Lost pictures are rebuilt from the others without their sound.
    shower.transport.network.loses_first = [](const pjmedia_rtp_header* packet) {
        // One in 40 of the packets with the H.264 payload type is picked for loss; those with
        // another type pass.
        return pjmedia_rtp_payload_type(packet) == PJMEDIA_PT_H264 && pjmedia_rtp_seq(packet) % 40 == 39;
    };
    const int before = talk.alice.transport.network.packets;
    talk.on_step = [&, step = 0]() mutable {
        if (step++ % 3 == 0)
            shower.show(step);
        viewer.transport.receive();
        viewer.look(shower, info.call_ref);
    };
    talk.run(5'000);
    // The function refers to shower and viewer, which are destroyed before talk is.
    talk.on_step = nullptr;
    // Alice's audio transport stays almost silent for five seconds while Bob still hears the
    // words, so they came with the video.
    EXPECT_LT(talk.alice.transport.network.packets - before, 20) << "little but RTCP";
    EXPECT_GE(talk.compare(talk.alice.voice, talk.bob.heard).percent, 80);
    EXPECT_GT(viewer.seen.size(), 100U);
    EXPECT_GT(viewer.worst_psnr(), 25);
    // 20 bytes of IPv4 header and 8 of UDP, which the fake transport does not count: with an MTU
    // of 1200 a packet may have 1172 bytes.
    constexpr size_t IP_AND_UDP = 28;
    EXPECT_LE(shower.transport.network.largest + IP_AND_UDP, info.mtu);
    // No destructor does this for viewers made without test_video_call, and their streams have to
    // go before the endpoint of talk.
    shower.leave();
    viewer.leave();
}
