/// A call between two becomes a video call, or does not.

#include "state/audio_video_switch.h"

#include <memory>
#include <utility>

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pjmedia/conference.h>

#include "engine_fixture.h"
#include "signaling/message_handlers.h"
#include "state/call_state.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// A call between two that can become a video call.
class AudioVideoSwitch : public engine_fixture {
protected:
    // Every test starts from an active call with two connected participants.
    AudioVideoSwitch() { begin_call(); }
    // Brings the call to the active state by hand, with no message from the peer. A test may call
    // it again once its first call has ended, so everything a call needs is set here anew.
    static void begin_call()
    {
        EXPECT_EQ(start_call("A"), PJ_SUCCESS);
        // The start runs without the stream mutex; only the direct changes to the context below
        // are made under it.
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), kCallStateCallActive);
        for (ko_call_participant* participant : ko_participants(ctx()->group_call)) {
            participant->info.state = kParticipantStateConnected;
            participant->info.is_audio_video_switch_enabled = true;
            participant->info.is_audio_video_switch_supported = true;
        }
        // VP8 is also what peer_says() names by default, so a request of the peer finds a common
        // codec unless a test names another one.
        ctx()->video.own_codecs = KO_VIDEO_CODEC_VP8 | KO_VIDEO_CODEC_H264;
        // The temporary parameters are destroyed at the end of this statement, so the raw pointer
        // is good only during the call.
        store_raw_voip_params_for_role(ctx()->voip_settings, true, std::make_unique<ko_voip_params>().get(), true);
        // The tests compare whole lists of events and messages, so those of the start must not be
        // among them.
        clear();
    }

    static ko_call_participant* peer() { return call_get_peer_participant(ctx()); }
    // Hands the message straight to its handler, without XML, and returns the handler's status. A
    // sent_msec of 0 stands outside the order of times: several such messages in a row are each
    // handled, while two with the same time other than 0 are not.
    static pj_status_t peer_says(ko_video_state state, const char* decoders = "VP8", uint64_t sent_msec = 0)
    {
        const auto message = std::make_unique<video_state_message>();
        message->type = kCallMessageVideoState;
        message->state = state;
        message->sent_msec = sent_msec;
        set_text(message->video.vid_dec, decoders);
        const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
        const ko_stream_mutex_guard lock;
        message->target_user_jid = ctx()->identities.peer_user;
        return handle_video_state(ctx(), *message);
    }
    // The states come in the order in which they were told, so a test can check the whole path and
    // not only its end.
    static std::vector<int32_t> own_states() { return numbers_of(KO_EVENT_SELF_VIDEO_STATE_CHANGED); }
    static std::vector<int32_t> peer_states() { return numbers_of(KO_EVENT_PEER_VIDEO_STATE_CHANGED); }
};

TEST_F(AudioVideoSwitch, BecomesAVideoCallWhenThePeerAgrees)
{
    EXPECT_EQ(peer_says(kVideoStateUpgradeAccept), PJ_EIGNORED) << "nobody asked";
    EXPECT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
    // A second request while the first is pending is refused and tells nothing, which is why the
    // request stands only once in the list below.
    EXPECT_EQ(ko_call_video_request_upgrade(), KO_ECALL_INVALID_VIDEO_STATE);
    EXPECT_EQ(peer_says(kVideoStateUpgradeAccept), PJ_SUCCESS);
    EXPECT_THAT(own_states(), ElementsAre(kVideoStateUpgradeRequest, kVideoStateEnabled));
    EXPECT_EQ(peer()->info.video_state, kVideoStateEnabled);
}

TEST_F(AudioVideoSwitch, TheUserAnswersThePeersWish)
{
    // There is no wish of the peer to answer yet. The same call succeeds as soon as the peer has
    // asked.
    EXPECT_EQ(ko_call_video_upgrade_asymmetric(true), KO_ECALL_INVALID_VIDEO_STATE);
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest), PJ_SUCCESS);
    EXPECT_THAT(peer_states(), ElementsAre(kVideoStateUpgradeRequest));
    EXPECT_EQ(ko_call_video_upgrade_asymmetric(true), PJ_SUCCESS);
    EXPECT_THAT(own_states(), ElementsAre(kVideoStateEnabled));
    ASSERT_EQ(sent().size(), 1U);
    EXPECT_THAT(sent()[0].text, HasSubstr("state='4'"));

    // The answer crossed a wish that was taken back; then the peer asks anew.
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest), PJ_EIGNORED);
    // The status says ignored, yet an answer goes out: the same state '4' that granted the first
    // wish is sent again, so the peer is not left waiting.
    ASSERT_EQ(sent().size(), 2U);
    EXPECT_THAT(sent()[1].text, HasSubstr("state='4'"));
}

TEST_F(AudioVideoSwitch, WishesOfBothSidesNeedNoAnswer)
{
    EXPECT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
    // Drops the event of the own request, so that only the effect of the peer's message is left to
    // compare.
    clear();
    // With both sides asking, the peer's request counts as its agreement. Own video is enabled at
    // once, and the peer's request is not told, as the user has nothing left to answer.
    peer_says(kVideoStateUpgradeRequest);
    EXPECT_THAT(own_states(), ElementsAre(kVideoStateEnabled));
    EXPECT_THAT(peer_states(), IsEmpty());
}

TEST_F(AudioVideoSwitch, WishesEndForAReason)
{
    // The reason picks the state that is told. Reason 1 gives CancelByTimeout for the own wish and
    // RejectByTimeout for the peer's, while reason 2 gives the same error state for both.
    const struct {
        int32_t reason;
        ko_video_state cancelled;
        ko_video_state rejected;
    } cases[] = {
        {0, kVideoStateUpgradeCancel, kVideoStateUpgradeReject},
        {1, kVideoStateUpgradeCancelByTimeout, kVideoStateUpgradeRejectByTimeout},
        {2, kVideoStateError, kVideoStateError},
    };
    // Each round ends its own wish and then the peer's, so both sides are without a wish again
    // when the next round asks.
    for (const auto& [reason, cancelled, rejected] : cases) {
        SCOPED_TRACE(reason);
        ASSERT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
        EXPECT_EQ(ko_call_video_cancel_upgrade(reason), PJ_SUCCESS);
        // Nothing is cleared between the rounds and the list grows, so only its last entry belongs
        // to this step.
        EXPECT_EQ(own_states().back(), cancelled);
        ASSERT_EQ(peer_says(kVideoStateUpgradeRequest), PJ_SUCCESS);
        EXPECT_EQ(ko_call_video_reject_upgrade(reason), PJ_SUCCESS);
        EXPECT_EQ(own_states().back(), rejected);
    }
    // After the last round no wish is pending, and there is nothing to cancel.
    EXPECT_EQ(ko_call_video_cancel_upgrade(0), KO_ECALL_INVALID_STATE);
}

/// Each may answer what the other one has taken back, or asked before, and of several words only the last may count.
TEST_F(AudioVideoSwitch, MessagesThatCrossLeaveNobodyAlone)
{
    constexpr ko_video_state OFF = kVideoStateDisabled;
    constexpr ko_video_state ON = kVideoStateEnabled;
    constexpr ko_video_state ASKS = kVideoStateUpgradeRequest;
    constexpr ko_video_state DARK = kVideoStateStopped;
    // Each row gives the states of both sides before the message, the message, and the states
    // after it. In the row with ASKS, OFF and DARK, the peer's stopped camera counts as agreement:
    // own video becomes ON, the peer stays DARK, and nothing is sent.
    const struct {
        const char* description;
        ko_video_state own, peers, message, own_then, peers_then;
        // Parts of the messages that go out, in their order. An empty list demands that nothing is
        // sent at all.
        std::vector<const char*> answers;
    } cases[] = {
        {"who refuses may ask himself at once, and an answer would end that",
         ASKS,
         OFF,
         kVideoStateUpgradeReject,
         OFF,
         OFF,
         {}},
        {"without video was the peer before this wish reached him", ASKS, OFF, OFF, ASKS, OFF, {}},
        {"who ends the video may ask for it again at once, and an answer would end that", DARK, ON, OFF, OFF, OFF, {}},
        {"the wish was taken back before it was granted", ON, ON, kVideoStateUpgradeCancel, OFF, OFF, {"state='0'"}},
        {"the user is asked for what nobody wants any more", OFF, ASKS, OFF, OFF, OFF, {}},
        {"who refuses doesn't ask any more", OFF, ASKS, kVideoStateUpgradeReject, OFF, OFF, {}},
        {"granted was what was taken back", OFF, OFF, kVideoStateUpgradeAccept, OFF, OFF, {"state='0'"}},
        {"the peer has video alone", OFF, OFF, ON, OFF, OFF, {"state='0'"}},
        {"the wish was granted, with the camera off", ASKS, OFF, DARK, ON, DARK, {}},
        {"the peer has missed that there is video", DARK, ON, ASKS, DARK, ON, {"state='4'", "state='6'"}},
        {"the camera is on again", ON, DARK, kVideoStateUpgradeAccept, ON, ON, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.description);
        // The number of messages is compared below, so those of the row before must be gone.
        clear();
        // Video counts as enabled as soon as one side is in any state but OFF, so a mere wish is
        // enough: ASKS and OFF start with it enabled.
        ctx()->video.is_enabled = c.own != OFF || c.peers != OFF;
        call_get_self(ctx())->info.video_state = c.own;
        peer()->info.video_state = c.peers;
        // The status is left unchecked, since the table is about the states and the answers.
        peer_says(c.message);
        EXPECT_EQ(call_get_self(ctx())->info.video_state, c.own_then);
        EXPECT_EQ(peer()->info.video_state, c.peers_then);
        // The own state is enough here, because in every row where it ends as OFF the peer's ends
        // as OFF too.
        EXPECT_EQ(ctx()->video.is_enabled, c.own_then != OFF);
        // This must stop the test when the numbers differ, or the loop could read past the end of
        // sent().
        ASSERT_EQ(sent().size(), c.answers.size());
        for (size_t i = 0; i < c.answers.size(); i++)
            EXPECT_THAT(sent()[i].text, HasSubstr(c.answers[i]));
    }
}

TEST_F(AudioVideoSwitch, OnlyThePeersLastWordCounts)
{
    // The cancel overtakes the request it belongs to. It succeeds with no wish pending, and its
    // time is kept: the request from 1000 is older than 2000 and is ignored, while the one from
    // 3000 is newer and counts.
    EXPECT_EQ(peer_says(kVideoStateUpgradeCancel, "VP8", 2000), PJ_SUCCESS);
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest, "VP8", 1000), PJ_EIGNORED) << "it was taken back";
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest, "VP8", 3000), PJ_SUCCESS);
    // The wish is out of the way now, so the repeated message below can only be ignored because of
    // its time, 3000, which is not newer than the last one.
    EXPECT_EQ(ko_call_video_reject_upgrade(0), PJ_SUCCESS);
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest, "VP8", 3000), PJ_EIGNORED) << "it came twice";
    EXPECT_THAT(peer_states(), ElementsAre(kVideoStateUpgradeRequest));

    ASSERT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
    // A stopped camera answers the own request. The accept that follows has the same time, 4000,
    // so it is not newer and can't turn the peer's state into enabled.
    EXPECT_EQ(peer_says(kVideoStateStopped, "VP8", 4000), PJ_SUCCESS);
    EXPECT_EQ(peer_says(kVideoStateUpgradeAccept, "VP8", 4000), PJ_EIGNORED);
    EXPECT_EQ(peer()->info.video_state, kVideoStateStopped) << "it agreed with its camera off";
}

/// The peer's media begin a moment before the own ones.
TEST_F(AudioVideoSwitch, AWishThatComesEarlyIsKeptUntilTheCallIsActive)
{
    // peer_says() takes the same mutex again below this guard, so the guards have to nest within
    // one thread.
    const ko_stream_mutex_guard lock;
    ctx()->state = kCallStateAcceptSent;
    // The request is accepted but not told yet, as the call is not active.
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest), PJ_SUCCESS);
    EXPECT_THAT(peer_states(), IsEmpty());
    ctx()->state = kCallStateCallActive;
    take_early_video_request(ctx());
    // The first call takes the kept request away, so this one finds nothing and the peer's wish is
    // told a single time.
    take_early_video_request(ctx());
    EXPECT_THAT(peer_states(), ElementsAre(kVideoStateUpgradeRequest));
}

TEST_F(AudioVideoSwitch, WishesThatCantComeTrueAreTurnedAway)
{
    // Own codecs are VP8 and H264, so H265 leaves nothing in common. The handler still returns
    // success: the message was dealt with, and the refusal goes to the peer as an answer.
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest, "H265"), PJ_SUCCESS);
    EXPECT_THAT(sent().back().text, HasSubstr("state='20'")) << "no codec in common";

    // An interrupted peer blocks the wishes of both sides with the same error. Only the peer's own
    // request is also answered, with state '5', and the user hears of neither refused request.
    peer()->info.is_interrupted = true;
    EXPECT_EQ(ko_call_video_request_upgrade(), KO_ECALL_UPGRADE_ON_HOLD);
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest), KO_ECALL_UPGRADE_ON_HOLD);
    EXPECT_THAT(sent().back().text, HasSubstr("state='5'"));
    EXPECT_THAT(peer_states(), IsEmpty());
}

TEST_F(AudioVideoSwitch, APhoneCallOfThePeerEndsTheWish)
{
    test_pool pool;
    // A reference to the pointer in the context, so creating the bridge puts it straight into the
    // call.
    pjmedia_conf*& bridge = ctx()->media.conf_bridge;
    // Two slots at 16000 Hz, mono, with 320 samples a frame, which makes 20 ms. No sound device is
    // opened.
    ASSERT_EQ(pjmedia_conf_create(pool, 2, 16000, 1, 320, 16, PJMEDIA_CONF_NO_DEVICE, {}, &bridge), PJ_SUCCESS);
    EXPECT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
    // This one goes in as XML, so parsing and dispatch are tested along with the handler.
    EXPECT_EQ(receive_message("<interruption call-id='A' call-creator='100.0:1@@' state='begin' type='1'/>"),
              PJ_SUCCESS);
    EXPECT_TRUE(peer()->info.is_interrupted);
    EXPECT_THAT(own_states(), ElementsAre(kVideoStateUpgradeRequest, kVideoStateUpgradeCancel));
    EXPECT_EQ(count_events(KO_EVENT_INTERRUPTION_STATE_CHANGED), 1U);
    // The context outlives the local pool that holds the bridge. The pointer is set to null before
    // the bridge is destroyed, so nothing finds it in the context afterwards.
    pjmedia_conf_destroy(std::exchange(bridge, nullptr));
}

TEST_F(AudioVideoSwitch, ACameraStaysOffThatWasTurnedOffWhileNobodyElseWasThere)
{
    ko_call_participant* const self = call_get_self(ctx());
    {
        const ko_stream_mutex_guard lock;
        // With the peer terminated, the user is the only one left in the call, while the own video
        // is still on.
        peer()->info.state = kParticipantStateTerminated;
        change_call_state(ctx(), kCallStateConnectedLonely);
        self->info.video_state = kVideoStateEnabled;
    }
    EXPECT_EQ(ko_call_video_turn_camera_off(), PJ_SUCCESS);
    // Stopped and not disabled: the choice about the camera is kept although nobody else is there
    // to see it.
    EXPECT_EQ(self->info.video_state, kVideoStateStopped);
}

TEST_F(AudioVideoSwitch, TheApplicationMayEndTheCallWhenThePreviewFails)
{
    // The call ends inside the callback, while the engine is still in the middle of the request
    // that started the preview.
    set_on_event([](ko_call_event_id id) {
        if (id == KO_EVENT_VIDEO_PREVIEW_FAILED)
            ko_call_end(0);
    });
    constexpr int32_t NO_CAMERA = 99;
    ctx()->media.capture_dev_id = NO_CAMERA;
    // The request has to notice on its way back that its call is gone, and says so instead of
    // going on with it.
    EXPECT_EQ(ko_call_video_request_upgrade(), KO_ECALL_NOT_ACTIVE);
    // The callback has ended the first call, so the second path needs a new one, with the device
    // id set again.
    begin_call();
    ctx()->media.capture_dev_id = NO_CAMERA;
    // A request from the peer reaches the preview as well. Here the callback ends the call while
    // peer_says() holds both the API and the stream mutex.
    EXPECT_EQ(peer_says(kVideoStateUpgradeRequest), KO_ECALL_NOT_ACTIVE);
}

TEST_F(AudioVideoSwitch, OffersNameTheCodecsOfTheirSender)
{
    // The first entry that names any codec decides. With H264 in the first and VP8 in the second
    // only H264 is common, and the peer counts as having no VP8. If no entry names a codec, VP8 is
    // assumed.
    const struct {
        const char* decoders[2];
        uint32_t common;
        bool has_vp8;
    } cases[] = {
        {{"", "H264,VP8"}, KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8, true},
        {{"H264", "VP8"}, KO_VIDEO_CODEC_H264, false},
        {{"", ""}, KO_VIDEO_CODEC_VP8, true},
    };
    // The context keeps a pointer to the offer, so it comes from the call's own pool and lives as
    // long as the call.
    offer_message* offer = pj_pool_new<offer_message>(ctx()->pool);
    const ko_stream_mutex_guard lock;
    offer->target_user_jid = ctx()->identities.peer_user;
    ctx()->signaling.received_offer = offer;
    EXPECT_EQ(update_video_info(ctx()), PJ_EBUG) << "an offer without video";
    offer->video_count = 2;
    for (const auto& [decoders, common, has_vp8] : cases) {
        // The update writes its result into this mask. Without the reset the third row would start
        // from the H264 that the second one left, although it expects VP8.
        ctx()->media.codec_mask = ctx()->video.own_codecs;
        for (size_t i = 0; i < 2; i++)
            set_text(offer->video[i].vid_dec, decoders[i]);
        EXPECT_EQ(update_video_info(ctx()), PJ_SUCCESS);
        EXPECT_EQ(ctx()->media.codec_mask, common);
        EXPECT_EQ(ctx()->media.peer_has_vp8, has_vp8);
    }
}

}  // namespace
