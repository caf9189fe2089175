/*
 * Runs a two-way audio call in one process, on a clock that moves only when the test says so.
 * test_talk holds what both sides share and two test_person objects, each with a sending and a
 * receiving stream on one transport that is crossed with the other's. Each round of run() lets
 * both speak one frame, moves time on in small steps while packets and posted events are dealt
 * with, and then lets both listen. What was heard piles up beside the voice, so that compare() can
 * match the two. Settings in `info` have to be in place before begin(), which makes the streams
 * from them.
 */
#pragma once

/// Two people who talk: the four streams of their call, over a network as bad as a test wants it.

#include <atomic>
#include <cmath>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include <gtest/gtest.h>

#include <ko/voip_params.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/bwe.h>
#include <pjmedia/codec.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/receive_estimators.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtp.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/transport.h>
#include <testing/simulated_call/simulated_call.h>
#include <testing/speech.h>
#include <testing/test_clock.h>

#include "event_barrier.h"
#include "fake_network.h"

using samples = std::vector<int16_t>;

/// One side of the call: a stream that sends the own voice, and one that plays the other's.
class test_person {
public:
    test_transport transport;
    pjmedia_stream* own = nullptr;
    pjmedia_stream* other = nullptr;
    pjmedia_rtcp_session session;
    // Stays null unless test_talk::estimate_bandwidth() made one; test_talk destroys it.
    rbwe* receive_bwe = nullptr;
    samples voice;
    // Grows by the same number of samples per round as are taken from the voice, so equal indices
    // in both mean the same moment of the call.
    samples heard;

    // `info` is a copy, so each side can fill in its own numbers. Each direction takes three SSRCs
    // in a row: Alice sends with 0x1000 to 0x1002, which are the ones Bob receives.
    void join(pjmedia_endpt* endpoint, pjmedia_stream_info info, uint32_t own_ssrc, uint32_t other_ssrc)
    {
        info.tx_ssrc = {own_ssrc, own_ssrc + 1, own_ssrc + 2};
        info.rx_ssrc = {other_ssrc, other_ssrc + 1, other_ssrc + 2};
        info.dir = PJMEDIA_DIR_ENCODING;
        ASSERT_EQ(pjmedia_stream_create(endpoint, nullptr, info, &transport, &own), PJ_SUCCESS);
        info.dir = PJMEDIA_DIR_DECODING;
        // Set only after the own stream was made, so that just the receiving one gets the
        // estimator.
        info.receive_bwe = receive_bwe;
        ASSERT_EQ(pjmedia_stream_create(endpoint, nullptr, info, &transport, &other), PJ_SUCCESS);

        pjmedia_rtcp_setting setting;
        pjmedia_stream_get_rtcp_setting(other, &setting);
        pjmedia_rtcp_sender_init(&rtcp_sender_, &setting);
        pjmedia_rtcp_session_setup(&session, &setting, &rtcp_sender_, false);
        ASSERT_EQ(pjmedia_stream_associate_rtcp_session(other, &session, nullptr), PJ_SUCCESS);
        // Both streams share the one session; the own stream is also told which stream receives
        // from the same peer.
        ASSERT_EQ(pjmedia_stream_associate_rtcp_session(own, &session, other), PJ_SUCCESS);
        pjmedia_event_subscribe(nullptr, on_event, this, other);
        pjmedia_stream_start(own);
        pjmedia_stream_start(other);
    }
    void leave()
    {
        // Comes first, because on_event() passes events on to the own stream, which is about to
        // go.
        pjmedia_event_unsubscribe(nullptr, on_event, this, other);
        pjmedia_stream_dissociate_rtcp_session(own, session.peer_name);
        EXPECT_EQ(pjmedia_stream_destroy(other), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_stream_destroy(own), PJ_SUCCESS);
    }

    /// The settings ask for frames of another length: the own stream is made anew.
    void change_frames(pjmedia_endpt* endpoint, uint16_t frame_ms)
    {
        pjmedia_stream_info info;
        pjmedia_stream_copy_info(own, &info);
        info.fmt.encoding_name = pj_str_of("opus");  // the old one goes with its stream
        info.param.info.frm_ptime = frame_ms;
        pjmedia_stream_stat stat;
        pjmedia_stream_get_stat(own, &stat);
        // Bob's receiving stream lives on, so the new stream is given the last sequence numbers of
        // the old one. They have to be read before that one is destroyed.
        std::ranges::copy(stat.last_tx_seq, info.last_tx_seq);
        pjmedia_stream_dissociate_rtcp_session(own, session.peer_name);
        pjmedia_stream_destroy(own);
        ASSERT_EQ(pjmedia_stream_create(endpoint, nullptr, info, &transport, &own), PJ_SUCCESS);
        ASSERT_EQ(pjmedia_stream_associate_rtcp_session(own, &session, other), PJ_SUCCESS);
        pjmedia_stream_start(own);
    }

    /// So much more of the voice goes to the other, silence when it is over. It may have been recorded earlier.
    void speak(size_t size, pj_timestamp recorded = {})
    {
        for (size_t i = 0; i < size; i++)
            unsent_.push_back(said_ < voice.size() ? voice[said_++] : 0);
        pjmedia_port* port = nullptr;
        pjmedia_stream_get_port(own, &port);
        // Asked anew in each call, since change_frames() may have put a stream with another frame
        // length in place.
        samples sound(frame_size_of(*port));
        // Only whole frames leave; a rest waits in unsent_ for the next call. With 960 new samples
        // and frames of 320, three frames go out, all with the same `recorded` time.
        while (unsent_.size() >= sound.size()) {
            take(&unsent_, sound);
            pjmedia_frame frame;
            frame.type = PJMEDIA_FRAME_AUDIO;
            frame.buf = sound.data();
            frame.size = frame.capacity = sound.size() * sizeof(int16_t);
            frame.timestamp = recorded;
            // Only the call of the port lies between the two, so a test can watch the stream's
            // work without that of the queues here.
            tell(true);
            pjmedia_port_put_frame(port, &frame);
            tell(false);
        }
    }
    void listen(size_t size)
    {
        pjmedia_port* port = nullptr;
        pjmedia_stream_get_port(other, &port);
        samples sound(frame_size_of(*port));
        // Fetches as many port frames as it takes and keeps what is over. For 960 samples from a
        // port with frames of 160 it asks six times. A failed call is reported, but its buffer is
        // still used, so the length stays right.
        while (unheard_.size() < size) {
            pjmedia_frame frame;
            frame.buf = sound.data();
            frame.size = frame.capacity = sound.size() * sizeof(int16_t);
            tell(true);
            const pj_status_t status = pjmedia_port_get_frame(port, &frame);
            tell(false);
            EXPECT_EQ(status, PJ_SUCCESS);
            unheard_.insert(unheard_.end(), sound.begin(), sound.end());
        }
        heard.resize(heard.size() + size);
        take(&unheard_, std::span(heard).last(size));
    }

    std::function<void(bool begins)> on_port_call;

private:
    void tell(bool begins) const
    {
        if (on_port_call)
            on_port_call(begins);
    }
    static size_t frame_size_of(const pjmedia_port& port)
    {
        // 16,000 Hz and 60,000 µs make 960 samples. The product is taken in size_t because 48,000
        // times 120,000 wouldn't fit into 32 bits.
        return size_t{port.info.fmt.aud.clock_rate} * port.info.fmt.aud.frame_time_usec / 1'000'000;
    }
    // Moves samples from the head of the queue. It has to hold at least out.size() of them, which
    // both callers see to with their loops.
    static void take(std::deque<int16_t>* from, std::span<int16_t> out)
    {
        std::copy_n(from->begin(), out.size(), out.begin());
        from->erase(from->begin(), from->begin() + static_cast<ptrdiff_t>(out.size()));
    }
    /// What the media code of a call does with the events of a peer's stream.
    static pj_status_t on_event(const pjmedia_event* event, void* user_data)
    {
        auto* person = static_cast<test_person*>(user_data);
        switch (event->type) {
            // These come from the receiving stream but are handled by the sending one. `own` is
            // looked up at that moment, so after change_frames() the new stream gets them.
            case PJMEDIA_EVENT_NACK_RECEIVED:
            case PJMEDIA_EVENT_SEND_RTCP:
            case PJMEDIA_EVENT_KO_SIG_EXT_UPDATED:
            case PJMEDIA_EVENT_PEER_LOSS_INFO:
                return pjmedia_stream_handle_event(person->own, event);
            default:
                return PJ_SUCCESS;
        }
    }

    pjmedia_rtcp_sender rtcp_sender_;
    size_t said_ = 0;
    std::deque<int16_t> unsent_, unheard_;  ///< parts of the ports' frames
};

class test_talk {
public:
    // Declared first and so destroyed last: the event manager and the estimators are made from its
    // pool.
    simulated_call call;

    explicit test_talk(uint32_t clock_rate = 16000, uint16_t frame_ms = 60)
        : clock_rate_(clock_rate), frame_ms_(frame_ms), frame_size(clock_rate * frame_ms / 1000)
    {
        EXPECT_EQ(pjmedia_endpt_create(call.pool.factory(), nullptr, 0, &endpoint_), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_codec_opus_init(endpoint_), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_event_mgr_create(call.pool, 0, &events_), PJ_SUCCESS);
        posted_events_.attach(events_);

        info.fmt = {.encoding_name = pj_str_of("opus"), .clock_rate = clock_rate, .channel_cnt = 1};
        EXPECT_EQ(pjmedia_codec_mgr_get_default_param(pjmedia_endpt_get_codec_mgr(endpoint_), &info.fmt, &info.param),
                  PJ_SUCCESS);
        // Has to follow the call for the default parameters, which fills `param`.
        info.param.info.frm_ptime = frame_ms;
        info.param.info.max_frames_per_packet = 8;
        info.param.max_bandwidth = 4;
        // The same types in both directions let Alice and Bob use one `info`.
        info.tx_pt.media = info.rx_pt.media = 120;
        info.tx_pt.nack = info.rx_pt.nack = 110;
        info.rtp_clock_khz = clock_rate / 1000;
        // Extension n has bit n - 1 in the mask.
        info.rtp_ext_mask = 1 << (PJMEDIA_RTP_EXT_AUDIO_LEVEL - 1) | 1 << (PJMEDIA_RTP_EXT_FRAME_INFO - 1);
        info.call_ref = pj_now();
        pjmedia_stream_info_set_params(&info, call.params->media);
    }
    ~test_talk()
    {
        clock.reset();  // who waits while things are torn down must not wait forever
        // Null when the test never called begin(); then there are no streams to take down.
        if (alice.own) {
            alice.leave();
            bob.leave();
        }
        // Only now, since the receiving streams were given these estimators. The event manager
        // also has to outlast leave(), which unsubscribes.
        for (const test_person* person : {&alice, &bob})
            bwe_destroy(person->receive_bwe);
        pjmedia_event_mgr_destroy(events_);
        pjmedia_endpt_destroy(endpoint_);
    }
    test_talk(const test_talk&) = delete;
    pjmedia_endpt* endpoint() { return endpoint_; }

    /// With the settings in `info`.
    void begin()
    {
        // The transports are joined first, because join() starts the streams at once.
        alice.transport.peer = &bob.transport;
        bob.transport.peer = &alice.transport;
        alice.join(endpoint_, info, 0x1000, 0x2000);
        bob.join(endpoint_, info, 0x2000, 0x1000);
        // By chance otherwise; then other packets are lost in each run.
        for (const test_person* person : {&alice, &bob})
            pjmedia_stream_set_rtcp_interval(person->own, 5'000);
    }
    void set_frames_per_packet(uint8_t frames)
    {
        // Changes the running streams through a copy and leaves `info` as it is, so it has to come
        // after begin().
        pjmedia_codec_param param = info.param;
        param.setting.frm_per_pkt = frames;
        for (const test_person* person : {&alice, &bob})
            EXPECT_EQ(pjmedia_stream_modify_codec(person->own, param), PJ_SUCCESS);
    }
    /// Both estimate what they can receive. Comes before the talk begins.
    void estimate_bandwidth()
    {
        ko_bwe_params params;
        params.bwe_impl = 2;
        // join() hands the estimator to the receiving stream as it is made, so one that came later
        // would never be used.
        for (test_person* person : {&alice, &bob})
            person->receive_bwe = webrtc_bwe_create(call.pool, 96'000, params);
        info.min_bitrate = 6'000;
        info.max_bitrate = 150'000;
    }
    void run(int msec)
    {
        alice.on_port_call = on_port_call;
        // Whole frames only, so the time is rounded up: 1000 ms with frames of 60 ms become 17
        // rounds, or 1020 ms.
        for (int passed = 0; passed < msec; passed += frame_ms_) {
            alice.speak(frame_size);
            bob.speak(frame_size);
            // At least two steps per frame: 10 ms for frames of 60 ms, 5 ms for frames of 10 ms,
            // and on_step is called just as often. Frames must last 2 ms or more, or the step
            // would be 0 and the loop wouldn't end.
            const int step_ms = std::min(STEP_MS, frame_ms_ / 2);
            for (int step = 0; step < frame_ms_; step += step_ms) {
                // The order matters: time makes packets due, receiving them may post events, and
                // on_step looks only once those have been handled.
                let_time_pass(std::chrono::milliseconds(step_ms));
                alice.transport.receive();
                bob.transport.receive();
                posted_events_.wait();
                if (on_step)
                    on_step();
            }
            alice.listen(frame_size);
            bob.listen(frame_size);
        }
    }

    std::function<void()> on_step;                  ///< every 10 ms
    std::function<void(bool begins)> on_port_call;  ///< around those of Alice's streams

    /// How much of what was said arrived, in percent of the loud frames; and how late, at the end.
    struct understanding {
        int percent = 0;
        int delay_ms = 0;
    };
    understanding compare(const samples& said, const samples& heard, size_t from = 0) const;

private:
    static constexpr int STEP_MS = 10;

    pjmedia_endpt* endpoint_ = nullptr;
    pjmedia_event_mgr* events_ = nullptr;
    event_barrier posted_events_;
    uint32_t clock_rate_;
    uint16_t frame_ms_;

public:
    std::optional<standing_clock> clock{std::in_place};  ///< reset it to let time run
    // Samples per round, 960 by default. It stays the same after change_frames(); the queues of
    // test_person make up the difference.
    const size_t frame_size;
    pjmedia_stream_info info;
    test_person alice, bob;
};

/// Frames may be left out or put in, so the delay changes in steps of 10 ms.
inline test_talk::understanding test_talk::compare(const samples& said, const samples& heard, size_t from) const
{
    const size_t window = clock_rate_ * 60 / 1000;
    const size_t most_late = clock_rate_ * 3 / 2;
    // Normalised correlation of a window with what was heard `delay` samples later: near 1 for the
    // same shape, however loud, and around 0 for unrelated sound. A window that reaches past the
    // end counts as 0.
    const auto likeness = [&](size_t at, size_t delay) {
        if (at + delay + window > heard.size())
            return 0.0;
        // The sums of squares begin at 1, so that silence doesn't lead to a division by zero.
        double both = 0, first = 1, second = 1;
        for (size_t i = at; i < at + window; i++) {
            both += double(said[i]) * heard[i + delay];
            first += double(said[i]) * said[i];
            second += double(heard[i + delay]) * heard[i + delay];
        }
        return both / std::sqrt(first * second);
    };
    const auto loudness = [&](size_t at) {
        double sum = 0;
        for (size_t i = at; i < at + window; i++)
            sum += std::abs(said[i]);
        return sum / static_cast<double>(window);
    };

    constexpr double LOUD = 1000, ALIKE = 0.7;
    const size_t codec_delay = clock_rate_ * 13 / 2000;  // 6.5 ms
    int loud = 0, arrived = 0;
    understanding result;
    // The last third of a second is left out, as it may still have been on its way. The inner
    // minimum keeps the unsigned difference from wrapping when less than that was heard.
    const size_t end = std::min(said.size(), heard.size() - std::min<size_t>(heard.size(), clock_rate_ / 3));
    for (size_t at = from; at + window <= end; at += window) {
        if (loudness(at) < LOUD)
            continue;
        loud++;
        // Tries delays from the shortest up and takes the first that fits. At 16 kHz these are
        // 104, 264, 424 samples and so on, below 1.5 s; a match at 264 gives 16 ms.
        for (size_t delay = codec_delay; delay < most_late; delay += clock_rate_ / 100) {
            if (likeness(at, delay) < ALIKE)
                continue;
            arrived++;
            // Overwritten by each window that arrived, so the last one decides.
            result.delay_ms = static_cast<int>(delay * 1000 / clock_rate_);
            break;
        }
    }
    // Rounded down: 2 of 3 loud windows give 66. Without a loud window it is 0, so a silent voice
    // looks like a lost one.
    result.percent = loud ? arrived * 100 / loud : 0;
    return result;
}
