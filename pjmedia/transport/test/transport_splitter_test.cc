/// The splitter, with streams above it and a transport below that does what the test wants.

#include <pjmedia/transport_splitter.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <ko/params/traffic_shaper.h>
#include <ko/params/transport_splitter.h>
#include <pj/big_endian.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/traffic_shaper.h>

#include "testing/happens.h"
#include "testing/simulated_call/simulated_call.h"
#include "testing/test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using packet = std::vector<uint8_t>;

// The size must be at least 12, because the SSRC fills bytes 8 to 11. 0x80 is RTP version 2
// without padding, extension or CSRCs, and what is not set stays zero.
packet rtp_packet(uint8_t payload_type, uint32_t ssrc, size_t size = 100)
{
    packet data(size);
    data[0] = 0x80;
    data[1] = payload_type;
    write_be32(&data[8], ssrc);
    return data;
}

/// The transport below. It never calls whoever is not attached any more.
struct fake_member : pjmedia_transport {
    fake_member()
    {
        // One constant table serves every instance. Operations that are not named here stay null,
        // so a test that makes the splitter call another one has to add it first.
        static constexpr pjmedia_transport_op OPERATIONS = {
            .attach =
                [](pjmedia_transport* self, const pjmedia_transport_user* new_user, uint8_t, uint32_t, int*) {
                    auto* member = static_cast<fake_member*>(self);
                    member->user = *new_user;
                    // The user is stored even if the attach is to fail, but only a success counts,
                    // so attached equals the attachments that still need a detach.
                    member->attached += member->attach_status == PJ_SUCCESS;
                    return member->attach_status;
                },
            .detach = [](pjmedia_transport* self, void*, uint8_t, int) { --static_cast<fake_member*>(self)->attached; },
            .send_rtp2 =
                [](pjmedia_transport* self, uint8_t*, size_t, uint32_t, int token) {
                    auto* member = static_cast<fake_member*>(self);
                    // Several threads may send at once, and a vector does not bear that without a
                    // lock.
                    const std::lock_guard lock(member->mutex);
                    member->sent_tokens.push_back(token);
                    return PJ_SUCCESS;
                },
            .destroy =
                [](pjmedia_transport* self) {
                    static_cast<fake_member*>(self)->is_destroyed = true;
                    return PJ_SUCCESS;
                },
        };
        op = &OPERATIONS;
    }

    // Calls straight into the splitter on the caller's thread, with the user that the latest
    // attach left. A stream must therefore have been attached before.
    void deliver(uint8_t payload_type, uint32_t ssrc) const
    {
        packet data = rtp_packet(payload_type, ssrc);
        user.rtp_cb(user.user_data, data.data(), data.size(), payload_type, ssrc);
    }
    // The eight bytes, room for an RTCP header and an SSRC, stay zero: kind and SSRC travel as
    // arguments.
    void deliver_rtcp(bool is_video, uint32_t ssrc) const
    {
        packet data(8);
        user.rtcp_cb(user.user_data, data.data(), data.size(), is_video, ssrc);
    }
    size_t sent()
    {
        const std::lock_guard lock(mutex);
        return sent_tokens.size();
    }

    pjmedia_transport_user user;
    std::atomic<int> attached{0};
    // What attach answers; a test sets it to an error to play a transport below that refuses.
    pj_status_t attach_status = PJ_SUCCESS;
    bool is_destroyed = false;
    std::mutex mutex;
    std::vector<int> sent_tokens;
};

/// A stream that counts what it gets.
struct stream {
    // Each call yields the same function pointers, so the same stream attached twice looks the
    // same to the splitter. The stream is its own user data and must neither move nor go away
    // while it is attached.
    pjmedia_transport_user user()
    {
        return {
            .user_data = this,
            .rtp_cb = [](void* self, uint8_t*, size_t, uint8_t, uint32_t) { ++static_cast<stream*>(self)->received; },
            .rtcp_cb =
                [](void* self, uint8_t*, size_t size, bool, uint32_t) {
                    ++static_cast<stream*>(self)->received_rtcp;
                    return size;
                },
            .tx_cb = [](void* self, uint8_t*, size_t, uint8_t) { ++static_cast<stream*>(self)->completed; }};
    }
    // Atomic, because callbacks may come from other threads while the test reads the counts.
    std::atomic<int> received{0};
    std::atomic<int> received_rtcp{0};
    std::atomic<int> completed{0};
};

class TransportSplitter : public testing::Test {
protected:
    TransportSplitter() { pjmedia_endpt_create(call_.pool.factory(), nullptr, 0, &endpoint_); }
    ~TransportSplitter() override
    {
        // Null if the test created no splitter or has already destroyed it. The splitter also
        // destroys the member, whose destroy only sets a flag, so that it can be a plain field
        // here.
        if (splitter_)
            splitter_->op->destroy(splitter_);
        pjmedia_endpt_destroy(endpoint_);
    }

    // Not part of the constructor, since each test chooses its own parameters and may bring a
    // shaper.
    void create(const ko_transport_splitter_params& params = {}, ko_traffic_shaper* shaper = nullptr)
    {
        ASSERT_EQ(
            pjmedia_transport_splitter_create(endpoint_, "a/v splitter", &member_, true, shaper, params, &splitter_),
            PJ_SUCCESS);
    }
    pj_status_t attach(stream& who, uint8_t payload_type, uint32_t ssrc, int* token)
    {
        const pjmedia_transport_user user = who.user();
        return splitter_->op->attach(splitter_, &user, payload_type, ssrc, token);
    }
    void detach(stream& who, uint8_t payload_type, int token)
    {
        splitter_->op->detach(splitter_, &who, payload_type, token);
    }
    // The SSRC in the packet is 1 whoever sends; the token alone names the stream.
    pj_status_t send(uint8_t payload_type, int token, size_t size = 100)
    {
        packet data = rtp_packet(payload_type, 1, size);
        return splitter_->op->send_rtp(splitter_, data.data(), data.size(), token);
    }

    simulated_call call_;
    pjmedia_endpt* endpoint_ = nullptr;
    fake_member member_;
    pjmedia_transport* splitter_ = nullptr;
};

}  // namespace

TEST_F(TransportSplitter, EachStreamGetsWhatIsMeantForIt)
{
    create();
    stream voice, video, other;
    int voice_token, video_token, other_token;
    ASSERT_EQ(attach(voice, 120, 7, &voice_token), PJ_SUCCESS);
    ASSERT_EQ(attach(video, 97, 7, &video_token), PJ_SUCCESS);
    ASSERT_EQ(attach(other, 120, 8, &other_token), PJ_SUCCESS);

    // Voice and video share SSRC 7, so payload type and SSRC have to match together: 120 goes to
    // the voice, 97 twice to the video.
    member_.deliver(120, 7);
    member_.deliver(97, 7);
    member_.deliver(97, 7);
    member_.deliver(97, 8);  // nobody's
    // RTCP bears no payload type of the stream, so the video flag has to keep the two streams with
    // SSRC 7 apart.
    member_.deliver_rtcp(true, 7);
    member_.deliver_rtcp(false, 8);
    EXPECT_THAT((std::vector<int>{voice.received, video.received, other.received}), ElementsAre(1, 2, 0));
    EXPECT_THAT((std::vector<int>{voice.received_rtcp, video.received_rtcp, other.received_rtcp}),
                ElementsAre(0, 1, 1));

    send(97, video_token);
    send(120, video_token);  // goes out all the same
    // Of the two packets sent with this token only the one with payload type 97 is reported back
    // to the video stream, though the member got both.
    EXPECT_EQ(video.completed, 1);
    EXPECT_THAT(member_.sent_tokens, ElementsAre(video_token, video_token));

    detach(voice, 120, voice_token);
    // The token is no longer valid now. Three were attached and one left, so a second detach that
    // reached the member would bring its count to 1.
    detach(voice, 120, voice_token);
    member_.deliver(120, 7);
    EXPECT_EQ(voice.received, 1);
    EXPECT_EQ(member_.attached, 2) << "of the second try the member must not hear";
}

TEST_F(TransportSplitter, AttachesAStreamOnce)
{
    create();
    stream voice;
    int first, second;
    ASSERT_EQ(attach(voice, 120, 7, &first), PJ_SUCCESS);
    EXPECT_EQ(attach(voice, 120, 7, &second), PJ_EEXISTS);
    // Even when it refuses, attach hands out the token of the attachment that exists, so the
    // caller can go on with it.
    EXPECT_EQ(second, first);

    // With other callbacks it is another attachment, unless the parameters say that the stream alone counts.
    pjmedia_transport_user user = voice.user();
    user.tx_cb = nullptr;
    EXPECT_EQ(splitter_->op->attach(splitter_, &user, 120, 7, &second), PJ_SUCCESS);
    EXPECT_NE(second, first);
    pjmedia_transport_splitter_update_config(splitter_, {.enable_transport_attach_fix = true});
    // This set of callbacks is new as well, but with the parameter on, the stream is recognised
    // all the same and gets its first token.
    user.rtp_cb = nullptr;
    EXPECT_EQ(splitter_->op->attach(splitter_, &user, 120, 7, &second), PJ_EEXISTS);
    EXPECT_EQ(second, first);
}

TEST_F(TransportSplitter, RefusesWhatItCannotAttachAndHasTheSlotFreeAgain)
{
    create();
    // One stream more than there are slots. The vector has its full size from the start, since
    // attached streams must keep their addresses.
    std::vector<stream> streams(PJMEDIA_SPLITTER_MAX_STREAMS + 1);
    int token;
    member_.attach_status = PJ_ENOMEM;
    // The member's error comes through unchanged, and the slot must be given back: if it were
    // lost, the last attach of the loop below would find no place.
    EXPECT_EQ(attach(streams[0], 120, 7, &token), PJ_ENOMEM);
    member_.attach_status = PJ_SUCCESS;
    for (size_t i = 0; i < PJMEDIA_SPLITTER_MAX_STREAMS; ++i)
        ASSERT_EQ(attach(streams[i], 120, static_cast<uint32_t>(i), &token), PJ_SUCCESS);
    // A variable of its own, so that the refused attach cannot overwrite token, which belongs to
    // the last stream of the loop and is needed for the detach.
    int none;
    EXPECT_EQ(attach(streams.back(), 120, 5000, &none), PJ_ETOOMANY);
    detach(streams[PJMEDIA_SPLITTER_MAX_STREAMS - 1], 120, token);
    EXPECT_EQ(attach(streams.back(), 120, 5000, &token), PJ_SUCCESS);
}

TEST_F(TransportSplitter, DetachWaitsForCallbacksThatNeedTheStreamMutex)
{
    create();
    // The flags let the test steer the callback: it reports that it runs, waits for leave, and
    // reports its end.
    struct : stream {
        std::atomic<bool> is_called{false};
        std::atomic<bool> may_go_on{false};
        std::atomic<bool> is_over{false};
    } slow;
    pjmedia_transport_user user = slow.user();
    user.rtp_cb = [](void* self, uint8_t*, size_t, uint8_t, uint32_t) {
        // The user data was stored as a pointer to the base, so the way back from void has to go
        // over stream before it goes down to the derived type.
        auto* me = static_cast<decltype(slow)*>(static_cast<stream*>(self));
        me->is_called = true;
        me->may_go_on.wait(false);
        // The thread that detaches holds this mutex at that moment, so the callback can only end
        // if detach lets go of it while it waits.
        const ko_stream_mutex_guard lock;
        me->is_over = true;
    };
    int token;
    ASSERT_EQ(splitter_->op->attach(splitter_, &user, 120, 7, &token), PJ_SUCCESS);

    std::thread receiver([&] { member_.deliver(120, 7); });
    ASSERT_TRUE(happens([&] { return slow.is_called.load(); }));
    std::thread release([&] {
        // The member has lost its attachment, so detach is under way. The further second gives a
        // detach that does not wait the time to return with is_over still false.
        ASSERT_TRUE(happens([&] { return member_.attached == 0; }));  // detach has begun
        let_time_pass(std::chrono::seconds(1));
        slow.may_go_on = true;
        slow.may_go_on.notify_all();
    });
    {
        // Held across the detach, as a caller would who removes a stream under its own lock. A
        // detach that kept it while waiting would block both threads for good.
        const ko_stream_mutex_guard lock;
        detach(slow, 120, token);
        EXPECT_TRUE(slow.is_over);
        // Detach must have taken the mutex again, for the guard releases it at the end of this
        // block and the caller counts on still holding it.
        EXPECT_TRUE(ko_system_context_stream_mutex_is_held());
    }
    receiver.join();
    release.join();
}

TEST_F(TransportSplitter, StreamsComeAndGoWhilePacketsPass)
{
    ko_traffic_shaper* shaper = nullptr;
    ASSERT_EQ(ko_traffic_shaper_create(KO_TRAFFIC_SHAPER_BUCKET, {}, call_.pool, &shaper), PJ_SUCCESS);
    create({.get_transport_stats = true}, shaper);
    std::atomic<bool> is_over{false};
    stream stays;
    int token;
    ASSERT_EQ(attach(stays, 97, 1, &token), PJ_SUCCESS);

    std::vector<std::thread> threads;
    // A copy made before the threads start: each attach in the loop below writes member_.user
    // anew, and a thread reading it there would race.
    const pjmedia_transport_user user = member_.user;
    threads.emplace_back([&] {
        while (!is_over) {
            packet data = rtp_packet(120, 7);
            user.rtp_cb(user.user_data, data.data(), data.size(), 120, 7);
            // Video RTCP for SSRC 1 belongs to the stream that stays, while the RTP above is for
            // the guests that come and go.
            user.rtcp_cb(user.user_data, data.data(), data.size(), true, 1);
        }
    });
    threads.emplace_back([&] {
        while (!is_over)
            send(97, token);
    });
    for (int i = 0; i < 200; ++i) {
        auto guest = std::make_unique<stream>();  // gone after detach: no callback may come any more
        int guest_token;
        ASSERT_EQ(attach(*guest, 120, 7, &guest_token), PJ_SUCCESS);
        send(120, guest_token);
        detach(*guest, 120, guest_token);
    }
    // Makes sure that the receiving thread really got through to the stream before the threads are
    // told to end; otherwise 200 quick rounds might prove nothing.
    EXPECT_TRUE(happens([&] { return stays.received_rtcp > 0; }));
    is_over = true;
    for (std::thread& thread : threads)
        thread.join();

    // One stream stayed attached; the shaper, which outlives the splitter, has to stop with it.
    splitter_->op->destroy(std::exchange(splitter_, nullptr));
    // The pointer was emptied by the exchange, so the fixture does not destroy the splitter a
    // second time.
    EXPECT_TRUE(member_.is_destroyed);
    // Nobody detached the last stream, so destroying the splitter has to do it.
    EXPECT_EQ(member_.attached, 0);
    // Succeeds only for a shaper that no longer runs.
    EXPECT_EQ(ko_traffic_shaper_destroy(shaper), PJ_SUCCESS);
}

TEST_F(TransportSplitter, ComparesWhatIsSentWithTheTarget)
{
    // 8,000,000 bit/s over a window of 1,000 ms are 1,000,000 bytes, which gives the 1,000 packets
    // of 1,000 bytes.
    static constexpr sender_bwe_op BWE_OPERATIONS = {.get_target_bitrate = [](sender_bwe*) { return 8'000'000u; }};
    sender_bwe bwe = {&BWE_OPERATIONS};
    create({.get_transport_stats = true, .sample_interval_ms = 1000});
    splitter_->op->set_bwe(splitter_, &bwe);
    stream video;
    int token;
    ASSERT_EQ(attach(video, 97, 1, &token), PJ_SUCCESS);

    // Each window sends so many packets of 1,000 bytes; 1,000 are the target.
    const auto send_windows = [&](std::initializer_list<int> windows) {
        for (const int packets : windows) {
            for (int i = 0; i < packets; ++i)
                send(97, token, 1000);
            // A window is closed by the first packet after its end and not by the clock, so time
            // passes between the bursts and not within them.
            let_time_pass(std::chrono::seconds(1));
        }
        send(97, token, 1000);  // closes the last one, and begins another
    };
    // Against the target these are 0, +11.9, +44.9, -11.1 and -45 percent.
    send_windows({1000, 1119, 1449, 889, 550});
    splitter_send_stats stats;
    pjmedia_transport_splitter_get_send_stats(splitter_, &stats);
    // The limits overlap: a window counts for each one that it passes. 1,119 passes the first
    // alone and 1,449 all three, which gives 2, 1, 1; 889 and 550 do the same below the target.
    EXPECT_THAT(stats.over, ElementsAre(2, 1, 1));
    EXPECT_THAT(stats.under, ElementsAre(2, 1, 1));
    EXPECT_EQ(stats.streak_count, 1u);
    // Two windows of a second each make the streak. The upper bound leaves room for the time that
    // sending takes, but not for a third window.
    EXPECT_GE(stats.longest_streak_ms, 2000u);
    EXPECT_LT(stats.longest_streak_ms, 3000u);

    pjmedia_transport_splitter_reset_send_stats(splitter_);
    pjmedia_transport_splitter_get_send_stats(splitter_, &stats);
    EXPECT_EQ(stats.streak_count, 0u);
    // The reset clears the streaks only; the counts of windows go on.
    EXPECT_THAT(stats.over, ElementsAre(2, 1, 1));
}
