/// The participants of a call.

#include "state/group_call.h"

#include <cstring>

#include <pj/time.h>
#include <pjmedia/participant_media.h>

#include "engine_fixture.h"
#include "records/participant_devices.h"
#include "records/video_codecs.h"
#include "state/call_log.h"
#include "state/group_housekeeping.h"
#include "state/participant_keys.h"
#include "state/participant_life.h"

/// A call record with participants, without the messages that would lead there.
class GroupCall : public engine_fixture {
protected:
    // The record is renewed first and then filled by hand, and the pool and the own device are set
    // before the group and the self participant are created. Failures are reported with EXPECT,
    // since ASSERT needs a function that returns void, which a constructor is not.
    GroupCall()
    {
        renew_call_ctx(ctx());
        ctx()->pool = pool_;
        ctx()->app_settings = settings;
        ctx()->is_caller = true;
        set_text(ctx()->identities.call_id, "A");
        ctx()->identities.self_device = device_of(pool_, SELF);
        EXPECT_EQ(group_call_create(pool_, ctx(), &ctx()->group_call), PJ_SUCCESS);
        EXPECT_EQ(call_ensure_self_participant(ctx()), PJ_SUCCESS);
    }
    // This body runs before pool_ and lock_ are destroyed, so the record is renewed while the lock
    // is held and the memory of the pool still exists.
    ~GroupCall() override { renew_call_ctx(ctx()); }

    // Returns null when no slot is left or when the user takes part already, whichever of his
    // devices is named. The tests rely on both.
    ko_call_participant* add(std::string_view device, ko_participant_state state = kParticipantStateOutgoing)
    {
        return ko_call_group_create_participant(ctx(), device_of(pool_, device), nullptr, state);
    }
    // The names must not be empty and have to belong to one user: the first gives both the user
    // and the device that the participant begins with.
    ko_call_participant* add_with_devices(const std::vector<const char*>& names)
    {
        const ko_jid* user = nullptr;
        EXPECT_EQ(ko_jid_user_from_device(pool_, &user, device_of(pool_, names[0])), PJ_SUCCESS);
        std::vector<const ko_jid*> devices;
        for (const char* name : names)
            devices.push_back(device_of(pool_, name));
        ko_call_participant_jid* jid = nullptr;
        EXPECT_EQ(ko_call_participant_jid_create2(pool_, &jid, user, nullptr, devices.size(), devices.data()),
                  PJ_SUCCESS);
        return ko_call_group_create_participant(ctx(), devices[0], jid, kParticipantStateOutgoing);
    }

    test_pool pool_;

private:
    // Declared after pool_, so it is taken before the constructor's body runs and released before
    // the pool goes. That is why the tests of this class touch the record without locking.
    const ko_stream_mutex_guard lock_;
};

// Order ids go on counting while slots are used again: self has 0, the first two get 2 and 3, and
// whoever takes over the first one's slot gets 4 although the pointer is the same.
TEST_F(GroupCall, ParticipantsTakeTheFirstFreeSlot)
{
    const ko_group_call* group = ctx()->group_call;
    EXPECT_EQ(group->self->info.order_id, 0U);
    ko_call_participant* first = add("200@@");
    ko_call_participant* second = add("300@@");
    EXPECT_EQ(first->info.order_id, 2U);
    EXPECT_EQ(second->info.order_id, 3U);
    EXPECT_EQ(add("200.0:4@@"), nullptr) << "the user takes part already";
    EXPECT_EQ(group->participant_count, 3);

    EXPECT_EQ(ko_call_group_destroy_participant(ctx(), first, false), PJ_SUCCESS);
    // The free slot now lies before the second participant; a search that stopped at it would not
    // find him.
    EXPECT_EQ(call_find_participant(ctx(), second->user_jid), second);
    EXPECT_EQ(add("400@@"), first);
    EXPECT_EQ(first->info.order_id, 4U);

    // Whoever has left makes room too, and no longer counts.
    first->info.state = kParticipantStateRejected;
    // Nobody destroyed the participant here, his state alone frees the slot. The count stays 3:
    // self, 300 and 500.
    EXPECT_EQ(add("500@@"), first);
    EXPECT_EQ(group->participant_count, 3);

    // The loop ends with the null that add() returns once the call is full, so its body has
    // nothing to do.
    for (int user = 600; add((std::to_string(user) + "@@").c_str()); user++) {
    }
    EXPECT_EQ(group->participant_count, static_cast<int32_t>(KO_MAX_PARTICIPANTS));
}

TEST_F(GroupCall, MediaCodeSeesParticipantsBehindAFreeSlot)
{
    ko_call_participant* first = add("200@@", kParticipantStateConnected);
    ko_call_participant* second = add("300@@", kParticipantStateConnected);
    ko_call_participant* self = call_get_self(ctx());
    self->info.state = kParticipantStateConnected;
    // Leaves self, a gap and the second participant, with two connected. Code that took the count
    // for the end of the slots would miss the second one.
    ko_call_group_destroy_participant(ctx(), first, false);

    ko_group_call* group = ctx()->group_call;
    EXPECT_TRUE(group_call_is_two_party(group));
    EXPECT_EQ(group_call_snapshot_peer(group).participant, second);
    EXPECT_EQ(group_call_snapshot_by_user(group, second->info.device_raw_jid).participant, second);

    // Any stream's number identifies its owner, so the two are taken from unlike places: a nack
    // number of the second video stream and the fec number of the audio.
    const uint32_t own = self->device.ssrcs.video[1].nack;
    const uint32_t others = second->device.ssrcs.audio.fec;
    EXPECT_EQ(group_call_snapshot_select(group, others, &own, 1).participant, second);
    EXPECT_FALSE(group_call_snapshot_select(group, others, &others, 1).valid) << "none of them is an own one";
    EXPECT_FALSE(group_call_snapshot_select(group, others, nullptr, 0).valid);

    participant_snapshot_set_rx_simulcast_index(participant_snapshot_of(second), 1);
    EXPECT_TRUE(participant_snapshot_rx_simulcast_index_changed(participant_snapshot_of(second)));
    // Self receives no stream from itself, so the index set for it has to stay 0.
    participant_snapshot_set_rx_simulcast_index(participant_snapshot_of(self), 1);
    EXPECT_EQ(self->media->rx_stream_index, 0);
    // An empty snapshot has no participant behind it and must answer with the error state.
    EXPECT_EQ(participant_snapshot_get_video_state({}), kVideoStateError);
}

TEST_F(GroupCall, ConnectedDeviceBecomesTheParticipantsOwn)
{
    ko_call_participant* peer = add_with_devices({"200@@", "200.0:3@@"});
    // Describes the second of the two devices. The peer starts out with the first, so the switch
    // made further down can be seen.
    group_device_info told{.jid = device_of(pool_, "200.0:3@@"),
                           .capability = {.version = 1, .length = 3, .bit_mask = {1, 1, 0x05}},
                           .vid_dec = "H264,VP8:5",
                           .platform = 4};
    ASSERT_EQ(call_fill_participant_from_device(ctx(), peer, told, false), PJ_SUCCESS);
    EXPECT_EQ(peer->devices[1].vid_dec_mask, uint32_t{KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8});
    // Numbers have to differ between devices and between the streams of one device, or received
    // packets could not be told apart.
    EXPECT_NE(peer->devices[0].ssrcs.audio.media, peer->devices[1].ssrcs.audio.media);
    EXPECT_NE(peer->devices[1].ssrcs.video[0].media, peer->devices[1].ssrcs.video[1].media);

    const auto info = std::make_unique<group_participant_info>();
    info->state = kParticipantStateConnected;
    info->device_count = 1;
    info->devices[0] = told;
    ASSERT_EQ(call_determine_group_call_connected_device(peer, *info), PJ_SUCCESS);
    EXPECT_EQ(peer->info.device_raw_jid, with_user_domain("200.0:3@@"));
    EXPECT_EQ(peer->device.platform, 4);
    EXPECT_EQ(peer->device.capability->version, 1);
    // The numbers made for the second device have to come along when it becomes the participant's
    // own.
    EXPECT_TRUE(device_owns_ssrc(peer->device, peer->devices[1].ssrcs.audio.media));

    // Later news of the service keep what the device itself has told.
    peer->device.video_orientation = kDeviceOrientationLandscapeLeft;
    ASSERT_EQ(call_determine_group_call_connected_device(peer, *info), PJ_SUCCESS);
    EXPECT_EQ(peer->device.video_orientation, kDeviceOrientationLandscapeLeft);

    // Device 9 is not among the two that the peer was created with, so it cannot be the one that
    // connected.
    info->devices[0].jid = device_of(pool_, "200.0:9@@");
    EXPECT_EQ(call_determine_group_call_connected_device(peer, *info), PJ_EINVAL);
}

TEST_F(GroupCall, CapabilitiesThatCannotBeReadBecomeTheDefault)
{
    device_info& device = add("200@@")->device;
    // The rows build on each other, as they all go to the same device. An empty message gives the
    // default, -1, while nothing is known, but keeps version 1 once that has been read. The last
    // row claims a length of 200, which cannot be read, and falls back to -1.
    const struct {
        voip_capability message;
        int32_t version;
    } cases[] = {
        {{}, -1},
        {{.version = 1, .length = 3, .bit_mask = {1, 1, 0x05}}, 1},
        {{}, 1},  // no news
        {{.version = 1, .length = 200}, -1},
    };
    for (const auto& c : cases) {
        call_update_participant_device_capabilities(false, &device, c.message);
        EXPECT_EQ(device.capability->version, c.version) << c.message.length;
    }
}

// A key of 33 bytes and one of the wrong version are refused before anything is stored, so the
// length is still 0. From the 32 bytes accepted afterwards each participant gets 30 of its own.
TEST_F(GroupCall, EveryParticipantGetsKeysOfItsOwn)
{
    ko_call_participant* peer = add("200@@");
    const ko_call_participant* self = call_get_self(ctx());
    const uint8_t key[33] = {1, 2, 3};
    EXPECT_EQ(call_update_participant_keys(ctx(), key, sizeof key, KO_E2E_KEY_VERSION), PJ_ETOOSMALL);
    EXPECT_EQ(call_update_participant_keys(ctx(), key, 32, 1), PJ_EINVAL);
    EXPECT_EQ(ctx()->key.length, 0U);

    ASSERT_EQ(call_update_participant_keys(ctx(), key, 32, KO_E2E_KEY_VERSION), PJ_SUCCESS);
    EXPECT_EQ(peer->keys.e2e_key_length, 30);
    EXPECT_NE(std::memcmp(peer->keys.e2e_key, self->keys.e2e_key, 30), 0);

    const auto offer = std::make_unique<offer_message>();
    // Set by hand so that the wiping can be seen. A copy of the key lies in the offer too, and
    // removing the participant has to clear both.
    offer->destinations[0].e2e_key[0] = 1;
    peer->sent_offer = offer.get();
    ko_call_group_destroy_participant(ctx(), peer, true);
    EXPECT_EQ(offer->destinations[0].e2e_key[0], 0);
    EXPECT_TRUE(participant_in_use(peer));
    EXPECT_EQ(peer->keys.e2e_key_length, 0);
    // The count covers 256 bytes, not just the 30 that were in use.
    EXPECT_EQ(std::ranges::count(peer->keys.e2e_key, 0), 256);
}

TEST_F(GroupCall, ListOfCallsBeginsWithThoseWhoWereThere)
{
    ctx()->is_caller = false;
    ctx()->group.is_created_on_server = true;
    ko_call_participant* missed = add("200@@");
    ko_call_participant* left = add("300@@", kParticipantStateConnected);
    ko_call_participant* caller = add("400@@", kParticipantStateConnected);
    left->info.state = kParticipantStateTerminated;
    // The state is terminated by now, yet the entry must say connected, because he had been in the
    // call.
    call_update_call_log_item(ctx(), left);
    ctx()->identities.initial_peer_user = caller->user_jid;
    call_update_call_log_item(ctx(), caller);

    ko_group_call_log logs[KO_MAX_GROUP_CALL_LOGS];
    // Three entries for four participants: self is not listed. The caller comes first, then the
    // one who was connected, then the one who never answered.
    ASSERT_EQ(call_get_group_call_logs(ctx(), logs, KO_MAX_GROUP_CALL_LOGS), 3);
    EXPECT_STREQ(logs[0].raw_jid, caller->info.device_raw_jid);
    EXPECT_STREQ(logs[1].raw_jid, left->info.device_raw_jid);
    EXPECT_EQ(logs[1].result, kCallLogConnected);
    EXPECT_STREQ(logs[2].raw_jid, missed->info.device_raw_jid);
    EXPECT_EQ(logs[2].result, kCallLogMissed);
    EXPECT_EQ(call_get_group_call_logs(ctx(), logs, 1), 1);
}

TEST_F(GroupCall, FullCallTakesOnlyThoseInvitedBefore)
{
    EXPECT_EQ(call_check_can_invite_participant(ctx(), nullptr), KO_ECALL_INVALID_STATE);
    ctx()->state = kCallStateCallActive;
    EXPECT_EQ(call_check_can_invite_participant(ctx(), nullptr), PJ_SUCCESS);

    ko_call_participant* invited = add("200@@", kParticipantStateInvited);
    // Self and 200 are there, so thirty more, 300 to 329, bring the count to 32. A newcomer then
    // finds no room, while the invited one already has his slot.
    for (int user = 300; ctx()->group_call->participant_count < 32; user++)
        add(std::to_string(user) + "@@");
    EXPECT_EQ(call_check_can_invite_participant(ctx(), nullptr), KO_ECALL_CALL_FULL);
    EXPECT_EQ(call_check_can_invite_participant(ctx(), invited), PJ_SUCCESS);
    EXPECT_EQ(call_check_can_invite_participant(ctx(), call_get_self(ctx())), KO_ECALL_USER_NOT_INVITED);
}

TEST_F(GroupCall, UnansweredMuteRequestsFail)
{
    add("200@@")->info.is_mute_request_pending = true;
    ko_call_participant* muted = add("300@@");
    // His request is pending as well, but he is muted. The two checks together must give one event
    // and one counted timeout, for 200.
    muted->info.is_mute_request_pending = muted->info.is_muted = true;
    ctx()->mute.request_unanswered_at = {1};
    call_check_for_unanswered_mute_requests(ctx());
    call_check_for_unanswered_mute_requests(ctx());
    EXPECT_EQ(count_events(KO_EVENT_MUTE_REQUEST_FAILED), 1U);
    EXPECT_EQ(ctx()->mute.mute_req_timeouts_count, 1);
}

TEST_F(GroupCall, UnansweredOffersAreToldOnce)
{
    ctx()->group_call->invitee_count = 2;
    add("200@@");
    // Moves the start of the ringing 45 seconds into the past, which spares the test the waiting.
    // 200 is left as he was created.
    pj_timestamp_sub_msec(&add("300@@")->ring_start, 45'000);
    call_check_unanswered_offers_if_group(ctx());
    call_check_unanswered_offers_if_group(ctx());
    EXPECT_EQ(sent_tags(), std::vector<std::string>{"peer_state"});
}

TEST(VideoCodecs, ListsAreReadAndWritten)
{
    // The masks show the bits: H264 is 1, VP8 is 2 and H265 is 8, and "avc" and "hevc" are other
    // names for the first and the last. So "hevc:2,XYZ:9,,avc" gives 1 + 8 = 9; the unknown name
    // and the empty one are skipped. Writing follows the order of the bits, not that of the text.
    const struct {
        const char* text;
        uint32_t mask;
        const char* written;
    } cases[] = {
        {"H264:3,VP8", 3, "H264:3,VP8"},
        {"hevc:2,XYZ:9,,avc", 9, "H264,H265:2"},
        {"XYZ", 0, ""},
        {"", 0, ""},
    };
    for (const auto& c : cases) {
        vid_codec_caps caps;
        ASSERT_EQ(vid_codec_list_parse(c.text, &caps), PJ_SUCCESS);
        EXPECT_EQ(caps.mask, c.mask) << c.text;
        char written[64] = {};
        EXPECT_EQ(vid_codec_list_to_text(caps, true, written, sizeof written), PJ_SUCCESS);
        EXPECT_STREQ(written, c.written);
    }
    vid_codec_caps caps;
    // A short unknown name is merely skipped, but a text of 64 characters is refused.
    EXPECT_EQ(vid_codec_list_parse(std::string(64, 'x'), &caps), PJ_EINVAL);

    // All codecs before any priority is known have to fit into a message's field.
    char written[64] = {};
    EXPECT_EQ(vid_codec_list_to_text({.mask = 15}, true, written, sizeof written), PJ_SUCCESS);
    EXPECT_STREQ(written, "H264,VP8,VP9,H265");
    // The text has 17 characters and needs an 18th byte for its end, so 17 are one too few.
    EXPECT_EQ(vid_codec_list_to_text({.mask = 15}, true, written, 17), PJ_ETOOSMALL);

    call_media_state media;
    media.codec_mask = 15;
    EXPECT_EQ(apply_vid_codec_list(&media, "VP8:5"), PJ_SUCCESS);
    EXPECT_EQ(media.codec_mask, uint32_t{KO_VIDEO_CODEC_VP8});
    // Priorities are stored by the number of the codec's bit: VP8 is 2, or 1 << 1, hence index 1.
    EXPECT_EQ(media.dec_priority[1], 5);
}

TEST(VideoCodecs, PicturesAreTurnedByCameraAndDevice)
{
    // Rotation counts from 1. With the lock on the device's position doesn't matter: rotation 2
    // gives 1 for the back camera and 3 for the front one, which turns the other way. Without the
    // lock, a device in LandscapeLeft takes one quarter off both, giving 0 and 2.
    const struct {
        int32_t rotation;
        bool is_front_facing;
        ko_device_orientation device;
        bool is_locked;
        int32_t expected;
    } cases[] = {
        {2, false, kDeviceOrientationLandscapeLeft, false, 0}, {2, true, kDeviceOrientationLandscapeLeft, false, 2},
        {1, true, kDeviceOrientationPortrait, false, 0},       {4, true, kDeviceOrientationUnknown, false, 1},
        {2, true, kDeviceOrientationLandscapeLeft, true, 3},   {2, false, kDeviceOrientationLandscapeLeft, true, 1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(capture_orientation({c.rotation, c.is_front_facing}, c.device, c.is_locked, false), c.expected);
}
