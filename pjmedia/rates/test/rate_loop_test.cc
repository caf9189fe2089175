/// A call with sound and pictures: what a peer tells to be able to receive reaches the codecs.

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/vid_rate_control.h>

#include "pjmedia/streams/test/audio_call.h"
#include "pjmedia/streams/test/video_call.h"

namespace {

// Runs a whole call between two ends, with sound and VP8 pictures, and checks that an estimate set
// by the test ends up as bitrates in the codecs. One estimator serves the streams of both sides,
// and run() hands the resulting reports to the rate controls after each second of media. Tests
// change the estimate or a parameter, call run() and read back what the encoders use, so a change
// shows no effect before run().
constexpr uint32_t ALICE = 0x1000, BOB = 0x2000;

/// Finds that as much can come in as the test says.
struct told_estimator : rbwe {
    uint32_t estimate = 300'000;
    rbwe_stream stream;
};
constexpr rbwe_stream_op TOLD_STREAM = {};
constexpr rbwe_op TOLD_ESTIMATOR = {
    .attach_stream = [](rbwe* bwe, uint32_t, bool) -> rbwe_stream* {
        // The cast holds because this table is set on a told_estimator and on nothing else here.
        // Whoever attaches gets the same stream, so sound and pictures share it.
        rbwe_stream& stream = static_cast<told_estimator*>(bwe)->stream;
        stream.op = &TOLD_STREAM;
        return &stream;
    },
    .get_estimate = [](rbwe* bwe) { return static_cast<told_estimator*>(bwe)->estimate; },
};

class RatesOfACall : public testing::Test {
protected:
    // The estimator needs its op, and the settings their receive_bwe, before the streams begin.
    // The transports are connected before either side joins. Both sides use one info, changed in
    // between so that Bob gets stream_id 1.
    RatesOfACall()
    {
        path.op = &TOLD_ESTIMATOR;
        talk.alice.receive_bwe = talk.bob.receive_bwe = &path;
        talk.begin();
        pjmedia_vid_stream_info info = make_video_info(call.params->media);
        info.receive_bwe = &path;
        alice.transport.peer = &bob.transport;
        bob.transport.peer = &alice.transport;
        alice.join(talk.endpoint(), info, ALICE, BOB, PJMEDIA_FORMAT_VP8);
        info.stream_id = 1;
        bob.join(talk.endpoint(), info, BOB, ALICE, PJMEDIA_FORMAT_VP8);

        call.is_video_call = true;
        call.media.codec_mask = KO_VIDEO_CODEC_VP8;
        add_alice();
        simulated_participant& peer = call.add("200@@", 1);
        peer.ssrcs.audio.media = peer.ssrcs.video[0].media = BOB;
        peer.media.audio_stream = talk.alice.other;
        peer.media.vid_stream_slot[0].vid_stream = alice.other;
    }
    ~RatesOfACall() override
    {
        talk.clock.reset();
        alice.leave();
        bob.leave();
        talk.alice.receive_bwe = talk.bob.receive_bwe = nullptr;
    }
    // Stands apart from the constructor because ASSERT_EQ returns from the function around it,
    // which gtest doesn't allow in a constructor.
    void add_alice()
    {
        simulated_participant& self = call.add("100@@", 0);
        self.ssrcs.audio.media = self.ssrcs.video[0].media = ALICE;
        self.media.audio_stream = talk.alice.own;
        participant_vid_stream_slot& slot = self.media.vid_stream_slot[0];
        slot.vid_stream = alice.own;
        ASSERT_EQ(ko_vid_rate_control_create(call.pool, 0, &slot.rate_control), PJ_SUCCESS);
        slot.rc_params = &vrc_get_config(slot.rate_control);
        vrc_copy_config(slot.rate_control, call.params->media.vid_rc);
        vrc_apply_params(slot.rate_control, call.params->media);
    }

    /// The rate controls run once a second, with the reports that came until then.
    void run(int seconds)
    {
        for (int i = 0; i < seconds; i++) {
            talk.on_step = [this, step = 0]() mutable {
                // A picture is shown at steps 0, 7, 14 and so on of each second, with the same
                // number on both sides, while packets are taken in at every step.
                if (step++ % 7 == 0) {
                    alice.show(number);
                    bob.show(number++);
                }
                alice.transport.receive();
                bob.transport.receive();
            };
            talk.run(1000);
            talk.on_step = nullptr;
            pjmedia_vid_stream_on_second(alice.own);
            pjmedia_vid_stream_on_second(bob.own);
            // Held for the three calls below and released at the end of each round, before media
            // runs again. The peer's estimate goes in first, so that pictures and voice are
            // decided with the newest one.
            const ko_stream_mutex_guard lock;
            process_rtcp_remb(&call.context, BOB, true);
            process_rtcp_rr_for_participant(&call.context, 0, UPDATE_BITRATE_FROM_RTCP_RR);
            process_audio_rtcp_rr(&call.context, BOB, false);
        }
    }
    // What the codecs have now.

    uint32_t video_bitrate() const
    {
        pjmedia_vid_codec_param param;
        pjmedia_vid_stream_get_codec_param(alice.own, &param);
        return param.enc_fmt.vid.avg_bps;
    }
    uint32_t voice_bitrate() const
    {
        pjmedia_codec_stat stat;
        EXPECT_EQ(pjmedia_stream_get_codec_stat(talk.alice.own, PJMEDIA_DIR_ENCODING, &stat), PJ_SUCCESS);
        return stat.enc.cur_bitrate;
    }

    // Declared first and so destroyed last, because talk and the viewers are given pointers to it.
    told_estimator path;
    test_talk talk;
    simulated_call& call = talk.call;
    test_viewer alice, bob;
    int number = 0;
};

TEST_F(RatesOfACall, FollowWhatThePeerCanReceive)
{
    run(10);
    EXPECT_GT(video_bitrate(), 150'000U);  // from 128,000 on
    EXPECT_EQ(voice_bitrate(), 25'000U);
    path.estimate = 20'000;
    run(6);
    EXPECT_EQ(video_bitrate(), 20'000U);  // its least, with what error correction adds
    EXPECT_EQ(voice_bitrate(), 20'000U);
    path.estimate = 600'000;
    run(25);
    EXPECT_GT(video_bitrate(), 200'000U);
    EXPECT_EQ(voice_bitrate(), 25'000U);
}

TEST_F(RatesOfACall, ThePicturesEstimateCountsForTheVoiceOnceItIsThere)
{
    call.media.follows_peer_video = true;
    uint32_t& of_voice = talk.alice.session.stat.peer.rx_estimate;
    const auto combined = [&] {
        // Set before each call because run() lets real reports in between. Before pictures have
        // run the 60,000 is the result; after three seconds the 300,000 of path takes its place.
        of_voice = 60'000;
        rc_combined_stats stats;
        combine_rtcp_rc_stats(&call.context, 0, false, false, &stats);
        return stats.remote_estimate;
    };
    EXPECT_EQ(combined(), 60'000U);
    run(3);
    EXPECT_EQ(combined(), 300'000U);
}

TEST_F(RatesOfACall, PicturesLimitTheVoiceOnlyWhileTheyRun)
{
    call.params->media.enforce_audio_reserve_bitrate = true;
    call.params->media.vid_rc.audio_reserve_bps = 17'000;
    run(3);
    EXPECT_EQ(voice_bitrate(), 12'000U);
    // With the pictures stopped the voice goes from 12,000 back to 25,000, as much as it gets in
    // the first test without a reserve.
    pjmedia_vid_stream_pause_channel(alice.own, {});
    run(2);
    EXPECT_EQ(voice_bitrate(), 25'000U);
}

}  // namespace
