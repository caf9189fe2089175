/// What the user changes during a call.

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <pj/time.h>

#include "engine_fixture.h"
#include "state/group_call.h"
#include "state/own_side.h"

namespace {

using testing::ElementsAre;

class CallControls : public engine_fixture {
protected:
    // The call is left ringing. Tests that need a connected peer set that state themselves.
    CallControls()
    {
        EXPECT_EQ(start_call("A"), PJ_SUCCESS);
        clear();
    }
    // Mutes the own side with the peer named as the one who asks, which is what sets it apart from
    // ko_call_mute().
    static pj_status_t peer_asks_to_mute()
    {
        const ko_stream_mutex_guard lock;
        return ko_call_mute_self(ctx(), true, call_get_peer_participant(ctx()));
    }
};

TEST_F(CallControls, MutingIsToldOnce)
{
    EXPECT_EQ(ko_call_mute(true), PJ_SUCCESS);
    // Nothing changes, so there is neither a second event nor a second message.
    EXPECT_EQ(ko_call_mute(true), PJ_EIGNORED);
    EXPECT_EQ(count_events(KO_EVENT_MUTE_STATE_CHANGED), 1U);
    EXPECT_THAT(sent_tags(), ElementsAre("mute_v2"));

    ko_call_end(0);
    EXPECT_EQ(ko_call_mute(false), KO_ECALL_NOT_ACTIVE);
}

TEST_F(CallControls, PeersCanMuteUnlessTheUserHasJustUnmuted)
{
    EXPECT_EQ(peer_asks_to_mute(), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_MUTED_BY_PARTICIPANT), 1U);

    EXPECT_EQ(ko_call_mute(false), PJ_SUCCESS);
    EXPECT_EQ(peer_asks_to_mute(), KO_ECALL_MUTE_FAILED);
    // A refused request is counted.
    EXPECT_EQ(ctx()->mute.reject_mute_req_count, 1);
    // Moves the end of the protected time back by 31 seconds, so that it has passed without
    // waiting.
    pj_timestamp_sub_msec(&ctx()->mute.recently_unmuted_until, 31'000);
    EXPECT_EQ(peer_asks_to_mute(), PJ_SUCCESS);

    // The peer's last request muted the user, so unmuting begins a new protected time. The user's
    // own mute has to work within it.
    EXPECT_EQ(ko_call_mute(false), PJ_SUCCESS);
    EXPECT_EQ(ko_call_mute(true), PJ_SUCCESS) << "the user may always";
}

TEST_F(CallControls, PacketsAreAtMostAsLongAsTheNetworkCarries)
{
    // 0 and -5 are no usable sizes and give 1480, 1500 is cut down to 1480, and 1479, just below
    // the limit, is kept.
    const struct {
        int32_t told;
        int32_t used;
    } cases[] = {{0, 1480}, {-5, 1480}, {1500, 1480}, {1479, 1479}};
    for (const auto& [told, used] : cases) {
        EXPECT_EQ(set_network_medium(ctx(), kNetworkMediumWifi, told, true), PJ_SUCCESS);
        EXPECT_EQ(ctx()->media.mtu, used) << told;
    }
    ko_call_end(0);
    EXPECT_EQ(set_network_medium(ctx(), kNetworkMediumWifi, 1400, true), KO_ECALL_NOT_ACTIVE);
    // The refused change must not leave its medium in a context that has no call.
    EXPECT_EQ(ctx()->network.medium, kNetworkMediumNone);
}

TEST_F(CallControls, OnlyTheTimeInTheSmallPictureCounts)
{
    EXPECT_EQ(ko_call_process_pip_mode_change(false), PJ_SUCCESS);
    EXPECT_EQ(ctx()->pip.total_ms, 0) << "left without having been entered";
    EXPECT_EQ(ko_call_process_pip_mode_change(true), PJ_SUCCESS);
    // Makes the stay five seconds long without waiting. The tolerance of 500 ms below covers the
    // time the test itself takes.
    pj_timestamp_sub_msec(&ctx()->pip.since, 5000);
    EXPECT_EQ(ko_call_process_pip_mode_change(false), PJ_SUCCESS);
    EXPECT_NEAR(ctx()->pip.total_ms, 5000, 500);
}

TEST_F(CallControls, InvitationsMakeAGroupCall)
{
    test_pool pool;
    ctx()->voip_params->enable_group_call = true;
    EXPECT_EQ(ko_call_invite_to_group_call(participant(pool, PEER)), KO_ECALL_USER_NOT_INVITED) << "rings already";

    EXPECT_EQ(ko_call_invite_to_group_call(participant(pool, "300@@")), PJ_SUCCESS);
    EXPECT_THAT(sent_tags(), ElementsAre("offer"));
    EXPECT_EQ(count_events(KO_EVENT_GROUP_INFO_CHANGED), 1U);
    EXPECT_TRUE(ctx()->group.is_group_call);
    EXPECT_EQ(ctx()->group_call->invitee_count, 1);

    // Once more, after the user turned it down or somebody else has invited it.
    for (const ko_participant_state state : {kParticipantStateRejected, kParticipantStateInvited}) {
        const ko_stream_mutex_guard lock;
        // The state is written directly, in place of the message that would bring it.
        call_find_participant(ctx(), participant(pool, "300@@")->user)->info.state = state;
        EXPECT_EQ(ko_call_invite_to_group_call(participant(pool, "300@@")), PJ_SUCCESS) << state;
    }
    // Both rounds succeed, but only one of them counts as a reinvitation.
    EXPECT_EQ(ctx()->group_call->reinvitation_count, 1);
    // The user, the first peer and the new one: inviting somebody again reuses the entry instead
    // of adding another.
    EXPECT_EQ(ctx()->group_call->participant_count, 3);
}

TEST_F(CallControls, AnInvitationThatCantBeSentChangesNothing)
{
    test_pool pool;
    ctx()->voip_params->enable_group_call = true;
    // Every message fails to go out from here on, so the invitation gets as far as sending its
    // offer and must then leave no trace.
    ko_call_register_signaling_callback(
        [](pj_pool_t*, const char*, const ko_jid*, ko_xmpp_element*, void*) { return int{PJ_EINVAL}; }, false, nullptr);
    EXPECT_NE(ko_call_invite_to_group_call(participant(pool, "300@@")), PJ_SUCCESS);
    EXPECT_EQ(ctx()->group_call->participant_count, 2);
    EXPECT_FALSE(ctx()->group.is_group_call) << "messages would no longer go to the peer";
}

TEST_F(CallControls, KeysGoToTheDeviceInUseOnly)
{
    const auto request = [](const char* device) {
        return ko_call_send_rekey_request_from_raw_jid(with_user_domain(device).c_str(), 1);
    };
    // A request is served only for a connected device, and the call needs a key to send; the
    // length alone stands for one here.
    call_get_peer_participant(ctx())->info.state = kParticipantStateConnected;
    ctx()->key.length = KO_E2E_KEY_SIZE;
    EXPECT_EQ(request(PEER), PJ_SUCCESS);
    EXPECT_THAT(sent_tags(), ElementsAre("enc_rekey"));
    // The user is in the call, but with another device. That is treated just like a user who isn't
    // there.
    EXPECT_EQ(request("200.0:7@@"), PJ_ENOTFOUND);
    EXPECT_EQ(request("300@@"), PJ_ENOTFOUND);
    ko_call_end(0);
    EXPECT_EQ(request(PEER), KO_ECALL_INVALID_STATE);
}

}  // namespace
