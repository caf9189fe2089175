/*
 * Simulates a video call between two sides in one process. Each side sends numbered pictures
 * through an encoding stream and gets the other's from a decoding stream, and both streams share
 * one RTCP session. Time moves in steps: run() shows pictures, lets the clock advance, delivers
 * packets, waits for posted events and then looks at what came out. A received picture is found
 * again by its timestamp, drawn anew from its number and rated by PSNR. Settings such as info and
 * set_codec_param have to be made before begin(), because the streams are created there.
 */
#pragma once

/// Two people who see each other: the streams of their call, with real codecs, over a network as bad as a test wants
/// it.

#include <optional>

#include <gtest/gtest.h>

#include <ko/voip_params.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>
#include <testing/simulated_call/simulated_call.h>
#include <testing/test_clock.h>

#include "allocations.h"
#include "event_barrier.h"
#include "fake_network.h"
#include "pjmedia/codecs/test/video_codec.h"

/// As a camera hands it over now.
inline pjmedia_frame camera_frame(i420_picture& picture)
{
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_VIDEO;
    frame.format_id = PJMEDIA_FORMAT_I420;
    // The frame only points at the picture, which therefore has to outlive each use of the frame.
    frame.buf = picture.data();
    frame.size = frame.capacity = picture.size();
    frame.timestamp = pj_now();
    return frame;
}

/// One side of the call: a stream that sends what its camera shows, and one that gives the other's pictures.
class test_viewer {
public:
    test_transport transport;
    pjmedia_vid_stream* own = nullptr;
    pjmedia_vid_stream* other = nullptr;
    pjmedia_rtcp_session session;
    bool has_camera = true;
    bool is_counting = false;  ///< what the streams take from the heap
    // Called for each direction after use_codec() has filled in the parameters, so it can override
    // them, the size too.
    std::function<void(pjmedia_vid_codec_param* param)> set_codec_param;
    int width = 320;
    int height = 240;

    /// A picture that was seen: its number in the film, how late it came, and how good it is.
    struct view {
        int number = 0;
        int delay_ms = 0;
        double psnr = 0;
    };
    std::vector<view> seen;
    int freezes = 0;                   ///< of 500 ms and more
    std::vector<uint32_t> own_events;  ///< of the stream that sends

    void join(pjmedia_endpt* endpoint, pjmedia_vid_stream_info info, uint32_t own_ssrc, uint32_t other_ssrc,
              uint32_t format_id)
    {
        join_again = [=, this] { join(endpoint, info, own_ssrc, other_ssrc, format_id); };
        // What one side sends with, the other has to expect: one join() gets 0x1000 and 0x2000,
        // the other the same two swapped.
        info.tx_ssrc = {own_ssrc, own_ssrc + 1, own_ssrc + 2};
        info.rx_ssrc = {other_ssrc, other_ssrc + 1, other_ssrc + 2};
        use_codec(&info, format_id, PJMEDIA_DIR_ENCODING);
        ASSERT_EQ(pjmedia_vid_stream_create(endpoint, nullptr, info, &transport, &own), PJ_SUCCESS);
        // info is reused for the second stream, so use_codec() has to replace direction, codec and
        // payload type before each creation.
        use_codec(&info, format_id, PJMEDIA_DIR_DECODING);
        ASSERT_EQ(pjmedia_vid_stream_create(endpoint, nullptr, info, &transport, &other), PJ_SUCCESS);

        pjmedia_rtcp_setting setting;
        // The session takes its settings from the receiving stream and then serves both; the
        // sending stream is tied to it together with its receiving partner.
        pjmedia_vid_stream_get_rtcp_setting(other, &setting);
        pjmedia_rtcp_sender_init(&rtcp_sender_, &setting);
        pjmedia_rtcp_session_setup(&session, &setting, &rtcp_sender_, false);
        ASSERT_EQ(pjmedia_vid_stream_associate_rtcp_session(other, &session, nullptr), PJ_SUCCESS);
        ASSERT_EQ(pjmedia_vid_stream_associate_rtcp_session(own, &session, other), PJ_SUCCESS);
        pjmedia_event_subscribe(nullptr, on_event, this, other);
        pjmedia_event_subscribe(nullptr, on_own_event, this, own);
        pjmedia_event_subscribe(nullptr, on_camera_event, this, camera_port());
        pjmedia_vid_stream_start(own);
        pjmedia_vid_stream_start(other);
    }
    std::function<void()> join_again;
    void leave()
    {
        // The reverse of join(): first the events, so that none reaches this viewer while its
        // streams go, then the RTCP session, then the streams. camera_port() asks own for its
        // port, so it cannot come after the destruction.
        pjmedia_event_unsubscribe(nullptr, on_event, this, other);
        pjmedia_event_unsubscribe(nullptr, on_own_event, this, own);
        pjmedia_event_unsubscribe(nullptr, on_camera_event, this, camera_port());
        EXPECT_EQ(pjmedia_vid_stream_dissociate_rtcp_session(own, session.peer_name), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_vid_stream_dissociate_rtcp_session(other, session.peer_name), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_vid_stream_destroy(own), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_vid_stream_destroy(other), PJ_SUCCESS);
    }

    void show(int number)
    {
        if (!has_camera)
            return;
        i420_picture picture = moving_picture(width, height, number);
        pjmedia_frame frame = camera_frame(picture);
        // Noted with its size, since the encoder may ask for another one before this picture is
        // seen, and before put_frame(), so that it is known when it arrives.
        shown_.push_back({number, frame.timestamp, width, height});
        // Counting covers just the call into the stream, not the drawing of the picture above.
        counts_allocations = is_counting;
        const pj_status_t status = pjmedia_port_put_frame(camera_port(), &frame);
        counts_allocations = false;
        EXPECT_EQ(status, PJ_SUCCESS);
    }
    /// Only takes a picture.
    void render()
    {
        // Touches neither seen nor shown_, which have no lock, so it can run in a thread beside
        // show().
        pjmedia_port* port = nullptr;
        pjmedia_vid_stream_get_channel_port(other, PJMEDIA_DIR_DECODING, &port);
        pjmedia_frame frame;
        EXPECT_EQ(pjmedia_port_get_frame(port, &frame), PJ_SUCCESS);
    }
    /// What the renderer gets now, compared with what the other one's camera showed.
    void look(const test_viewer& shower, const pj_timestamp& call_start)
    {
        pjmedia_port* port = nullptr;
        pjmedia_vid_stream_get_channel_port(other, PJMEDIA_DIR_DECODING, &port);
        pjmedia_frame frame;
        counts_allocations = is_counting;
        const pj_status_t status = pjmedia_port_get_frame(port, &frame);
        counts_allocations = false;
        EXPECT_EQ(status, PJ_SUCCESS);
        const pj_timestamp now = pj_now();
        if (frame.type == PJMEDIA_FRAME_NONE || frame.size == 0)
            return;
        // last_view_ is zero until the first picture, so the wait for that one is no freeze.
        freezes += last_view_.u64 && pj_elapsed_msec(&last_view_, &now) >= 500;
        last_view_ = now;
        for (const showing& each : shower.shown_) {
            // Video's RTP time runs at 90 ticks per millisecond, here from the start of the call:
            // a picture shown at 660 ms has 59,400. The match has to be exact, so a wrong time
            // ends in the failure below.
            if (pj_elapsed_msec64(&call_start, &each.time) * 90 != frame.timestamp.u64)
                continue;
            const auto* data = static_cast<const uint8_t*>(frame.buf);
            // The original is not stored but drawn again, at the size it had when it was shown,
            // which may differ from the present one.
            const i420_picture original = moving_picture(each.width, each.height, each.number);
            seen.push_back({each.number, static_cast<int>(pj_elapsed_msec(&each.time, &now)),
                            picture_psnr(original, {data, data + frame.size}, each.width, each.height)});
            return;
        }
        ADD_FAILURE() << "a picture that nobody has shown";
    }
    double worst_psnr(size_t from = 0) const
    {
        // This is also the result when nothing was seen from there on, so a test has to check the
        // number of pictures as well.
        double worst = 100;
        for (size_t i = from; i < seen.size(); i++)
            worst = std::min(worst, seen[i].psnr);
        return worst;
    }
    pjmedia_vid_stream_stat stat(pjmedia_vid_stream* stream) const
    {
        pjmedia_vid_stream_stat result;
        EXPECT_EQ(pjmedia_vid_stream_get_stream_stat(stream, &result), PJ_SUCCESS);
        return result;
    }

private:
    struct showing {
        int number;
        pj_timestamp time;
        int width;
        int height;
    };

    pjmedia_port* camera_port()
    {
        pjmedia_port* port = nullptr;
        pjmedia_vid_stream_get_channel_port(own, PJMEDIA_DIR_ENCODING, &port);
        return port;
    }
    void use_codec(pjmedia_vid_stream_info* info, uint32_t format_id, pjmedia_dir dir) const
    {
        info->dir = dir;
        info->codec_param = video_codec(format_id, dir, codec_kind::PLAIN).param;
        pjmedia_format& format = dir == PJMEDIA_DIR_ENCODING ? info->codec_param.enc_fmt : info->codec_param.dec_fmt;
        format.vid.width = static_cast<uint32_t>(width);
        format.vid.height = static_cast<uint32_t>(height);
        ASSERT_EQ(pjmedia_vid_codec_mgr_get_codec_info2(nullptr, format_id, dir, 0, "", &info->codec_info), PJ_SUCCESS);
        if (set_codec_param)
            set_codec_param(&info->codec_param);
        info->pt.media = static_cast<uint8_t>(info->codec_info.pt);
        // Has to come after the lookup, which needs the real format and fills codec_info.
        info->codec_info.fmt_id = PJMEDIA_FORMAT_HYBRID;
    }
    /// What the media code of a call does with the events of a peer's stream.
    static pj_status_t on_event(const pjmedia_event* event, void* user_data)
    {
        // These events come from the receiving stream but concern what is sent, such as a key
        // frame that the peer asks for, so they are passed to own. The rest is ignored.
        auto* viewer = static_cast<test_viewer*>(user_data);
        switch (event->type) {
            case PJMEDIA_EVENT_KEYFRAME_REQUESTED:
            case PJMEDIA_EVENT_NACK_RECEIVED:
            case PJMEDIA_EVENT_LTR_REQUESTED:
            case PJMEDIA_EVENT_LTR_RECEIVED:
            case PJMEDIA_EVENT_LTR_ACK:
            case PJMEDIA_EVENT_NPSI_RECEIVED:
            case PJMEDIA_EVENT_SEND_RTCP:
            case PJMEDIA_EVENT_KO_SIG_EXT_UPDATED:
                return pjmedia_vid_stream_handle_event(viewer->own, event);
            default:
                return PJ_SUCCESS;
        }
    }
    static pj_status_t on_own_event(const pjmedia_event* event, void* user_data)
    {
        static_cast<test_viewer*>(user_data)->own_events.push_back(event->type);
        return PJ_SUCCESS;
    }
    static pj_status_t on_camera_event(const pjmedia_event* event, void* user_data)
    {
        auto* viewer = static_cast<test_viewer*>(user_data);
        // Acts as a camera that obeys the encoder: the next show() draws in the new size.
        if (event->type == PJMEDIA_EVENT_ENC_FMT_CHANGED) {
            const auto format = pjmedia_event_get_data<PJMEDIA_EVENT_ENC_FMT_CHANGED>(event).new_fmt;
            viewer->width = static_cast<int>(format.vid.width);
            viewer->height = static_cast<int>(format.vid.height);
        }
        return PJ_SUCCESS;
    }

    pjmedia_rtcp_sender rtcp_sender_;
    std::vector<showing> shown_;
    pj_timestamp last_view_;
};

inline pjmedia_vid_stream_info make_video_info(const ko_media_params& params)
{
    pjmedia_vid_stream_info info;
    // Extension n is bit n - 1 of the mask.
    info.rtp_ext_mask = 1 << (PJMEDIA_RTP_EXT_FRAME_INFO - 1) | 1 << (PJMEDIA_RTP_EXT_CRC - 1);
    info.codec_scheme = kVideoCodecSchemeVPXH26X;
    info.enc_mask = info.dec_mask = KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8;
    // The zero from which look() counts RTP time, so both sides have to get the same value.
    info.call_ref = pj_now();
    pjmedia_vid_stream_info_set_params(&info, params);
    info.tuning.paces_packets = false;  // the network does
    return info;
}

class test_video_call {
public:
    test_video_call()
    {
        EXPECT_EQ(pjmedia_endpt_create(call_.pool.factory(), nullptr, 0, &endpoint_), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_event_mgr_create(call_.pool, 0, &events_), PJ_SUCCESS);
        posted_events_.attach(events_);
        info = make_video_info(call_.params->media);
    }
    ~test_video_call()
    {
        clock.reset();  // who waits while things are torn down must not wait forever
        // own is null if begin() was not called, and then there is nothing to leave. Streams go
        // before the event manager and the endpoint, which they use until their end.
        if (alice.own) {
            alice.leave();
            bob.leave();
        }
        pjmedia_event_mgr_destroy(events_);
        pjmedia_endpt_destroy(endpoint_);
    }
    // Streams and event subscriptions hold the addresses of the two viewers.
    test_video_call(const test_video_call&) = delete;

    /// With the settings in `info`.
    void begin(uint32_t format_id)
    {
        alice.set_codec_param = bob.set_codec_param = set_codec_param;
        alice.transport.peer = &bob.transport;
        bob.transport.peer = &alice.transport;
        alice.join(endpoint_, info, 0x1000, 0x2000, format_id);
        info.stream_id = 1;  // there is one encoder for each of a process's two streams
        bob.join(endpoint_, info, 0x2000, 0x1000, format_id);
    }
    void run(int msec)
    {
        const int frame_ms = 1000 / fps;
        for (const int end = passed_ms_ + msec; passed_ms_ < end; passed_ms_ += STEP_MS) {
            // True when this step crosses a multiple of frame_ms. At 15 per second that is 66, so
            // pictures fall on 70, 140 and 200 ms, and none on 0. At most one fits into a step, so
            // fps above 100 would lose some.
            const bool is_frame_due = passed_ms_ / frame_ms != (passed_ms_ - STEP_MS) / frame_ms;
            if (is_frame_due) {
                alice.show(number_);
                bob.show(number_++);
            }
            let_time_pass(std::chrono::milliseconds(STEP_MS));
            alice.transport.receive();
            bob.transport.receive();
            // Requests from the packets just received have to be handled before anyone looks;
            // otherwise the result would depend on the timing of threads.
            posted_events_.wait();
            if (is_frame_due) {
                alice.look(bob, info.call_ref);
                bob.look(alice, info.call_ref);
                posted_events_.wait();
            }
            if (passed_ms_ % 1000 == 0) {
                pjmedia_vid_stream_on_second(alice.own);
                pjmedia_vid_stream_on_second(bob.own);
            }
        }
    }

    pjmedia_endpt* endpoint() { return endpoint_; }
    simulated_call& media_call() { return call_; }

    std::function<void(pjmedia_vid_codec_param* param)> set_codec_param;
    // Only the rhythm of the cameras; the codec has a rate in its own parameters.
    int fps = 15;
    /// Time passes in steps. Threads of a test's own need clock.reset().
    std::optional<standing_clock> clock{std::in_place};
    pjmedia_vid_stream_info info;
    test_viewer alice, bob;

private:
    static constexpr int STEP_MS = 10;

    simulated_call call_;
    pjmedia_endpt* endpoint_ = nullptr;
    pjmedia_event_mgr* events_ = nullptr;
    event_barrier posted_events_;
    // Goes on from one run() to the next, so the rhythm of pictures and seconds is not broken
    // between them.
    int passed_ms_ = 0;
    int number_ = 0;
};
