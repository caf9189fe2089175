/// People come to a group call and leave it.

#include "state/group_info.h"

#include <array>
#include <memory>
#include <set>
#include <utility>

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <pj/pool.h>
#include <pj/time.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/tone_playback.h>

#include "engine_fixture.h"
#include "state/call_state.h"
#include "state/group_call.h"

namespace {

using testing::ElementsAre;

// The braces are an empty set of options. Tests that need some replace them by searching for "{}",
// so the two characters must not occur earlier in the text.
const std::string VOIP_SETTINGS = "<voip_settings uncompressed='1'>\"{}\"</voip_settings>";
// Has to stay below VOIP_SETTINGS, since objects of one source file are constructed in the order
// of their definitions. Tests edit copies by searching: the first space follows "<relay", and the
// first "id='1'" is the end of the transaction id. A change of the attributes' order would move
// those edits elsewhere.
const std::string RELAY =
    "<relay transaction-id='1'><token>AA</token><te2 relay_id='1' token_id='0'>0A000001 1F90</te2></relay>" +
    VOIP_SETTINGS;

/// A group call to two users that ring.
class GroupUpdate : public engine_fixture {
protected:
    struct user {
        std::string name;
        std::string state = "connected";
    };

    // Self is user 100. Afterwards self is creating the call, and 200 and 300 are outgoing; the
    // updates of the tests start from there.
    void begin() { ASSERT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS); }

    // Each user is listed with one device. That of 100 gets the suffix of this side's own device,
    // and the others' have the name as it stands, so "300.0:3" puts that very device of user 300
    // into the list.
    static std::string group_info(int transaction_id, const std::vector<user>& users,
                                  const std::string& attributes = "")
    {
        std::string text =
            "<group_info media='audio' transaction-id='" + std::to_string(transaction_id) + "' " + attributes + ">";
        for (const user& user : users)
            text += "<user jid='" + user.name + "@@' state='" + user.state + "'><device jid='" + user.name +
                    (user.name == "100" ? ".0:1" : "") + "@@'/></user>";
        return text + "</group_info>";
    }
    // Comes from the address of the call, which is how the service speaks. What is in `more`
    // follows the list inside the same update, as relays and settings do, and `attributes` go to
    // the list itself.
    pj_status_t update(int transaction_id, const std::vector<user>& users, const std::string& more = "",
                       const std::string& attributes = "", uint64_t sent_msec = 0)
    {
        return receive_message(
            "<group_update call-id='A'>" + group_info(transaction_id, users, attributes) + more + "</group_update>",
            "A@call", sent_msec);
    }
    /// `key` is one byte of it, in hexadecimal.
    static pj_status_t rekey(int transaction_id, const char* key, const char* sender = PEER)
    {
        std::string whole_key;
        // Two digits make a byte, so the key is complete at twice its size in digits. The byte has
        // to be given with both digits, and an empty text would never end the loop.
        while (whole_key.size() < 2 * KO_E2E_KEY_SIZE)
            whole_key += key;
        return receive_message("<enc_rekey call-id='A' transaction-id='" + std::to_string(transaction_id) + "'><enc>" +
                                   whole_key + "</enc></enc_rekey>",
                               sender);
    }
    // Copies the names while the lock is held, so the result can be compared after it is released.
    static std::vector<std::string> present()
    {
        const ko_stream_mutex_guard lock;
        std::vector<std::string> names;
        for (const ko_call_participant* participant : ko_participants(ctx()->group_call))
            names.push_back(std::string(pj_str_view(participant->user_jid->user)) + " " +
                            participant_state_name(participant->info.state));
        return names;
    }
    // Null if the user isn't in the call. The pool serves the search alone; the participant
    // belongs to the call, and since slots are used again, tests look him up anew after an update.
    static ko_call_participant* participant_of(const char* name)
    {
        test_pool pool;
        const ko_jid* user = nullptr;
        EXPECT_EQ(ko_jid_create_user(pool, &user, name), PJ_SUCCESS);
        return call_find_participant(ctx(), user);
    }
};

TEST_F(GroupUpdate, PeopleComeAndGo)
{
    begin();
    EXPECT_EQ(update(1, {{"100"}, {"200"}, {"400"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected", "300 outgoing", "400 connected"))
        << "the service doesn't know of every offer yet";
    EXPECT_TRUE(ctx()->group.is_group_call && ctx()->group.is_created_on_server);

    EXPECT_EQ(update(1, {{"100"}, {"500"}}), PJ_EIGNORED) << "it is known already";
    // 200 and 300 are named with the way they left, and each of them brings one event with that
    // state. Self and 400 remain, which is a call between two again, so 400 has to become the peer
    // in place of 200.
    EXPECT_EQ(update(2, {{"100"}, {"200", "terminated"}, {"300", "rejected"}, {"400"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "400 connected"));
    EXPECT_FALSE(ctx()->group.is_group_call);
    EXPECT_EQ(with_user_domain("400@@"), ctx()->identities.peer_jid_text);
    EXPECT_THAT(numbers_of(KO_EVENT_GROUP_PARTICIPANT_LEFT),
                ElementsAre(kParticipantStateTerminated, kParticipantStateRejected));
    // The highest number there has been, from the first update with 100, 200 and 400. It doesn't
    // sink when people leave.
    EXPECT_EQ(ctx()->group.max_connected, 3U);
}

/// Everybody would answer that with a change back to VP8, which the others answer.
TEST_F(GroupUpdate, ANewcomerDoesntBringBackACodecThatHasFailed)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}}), PJ_SUCCESS);
    for (const bool has_failed : {false, true}) {
        ctx()->media.codec_scheme = has_failed ? kVideoCodecSchemeVPX : kVideoCodecSchemeNone;
        // The number grows with the round, 2 and then 3, since a list with a number that is known
        // already would be ignored.
        std::string message = group_info(2 + has_failed, {{"100"}, {"200"}, {"400"}});
        for (const std::string device : {"200@@'", "400@@'"}) {
            // The search text includes the closing quote, so `end` points at the "/>" of that
            // device. Those two characters give way to a video element and a proper closing tag.
            const size_t end = message.find("<device jid='" + device) + ("<device jid='" + device).size();
            message.replace(end, 2, "><video dec='H264,VP8'/></device>");
        }
        ASSERT_EQ(receive_message("<group_update call-id='A'>" + message + "</group_update>", "A@call"), PJ_SUCCESS);
        // The same list arrives in both rounds. H264 comes back only while no scheme has been
        // settled on; after the change to VPX the mask keeps VP8 alone.
        const uint32_t h264 = has_failed ? 0U : uint32_t{KO_VIDEO_CODEC_H264};
        EXPECT_EQ(ctx()->media.codec_mask, h264 | KO_VIDEO_CODEC_VP8);
    }
}

TEST_F(GroupUpdate, SelfIsInTheCallOnceTheServiceSaysSo)
{
    begin();
    // The list lacks 100. Self is not removed for that, as others would be, but stays with an
    // invalid state until a list names it.
    ASSERT_EQ(update(1, {{"200"}, {"400"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 invalid", "200 connected", "300 outgoing", "400 connected"));
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300", "rejected"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected"));
}

/// Else the caller waits in a call without others for somebody whose phone doesn't ring.
TEST_F(GroupUpdate, ALateAcknowledgementBringsNobodyBack)
{
    begin();
    ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "rejected"}}), PJ_SUCCESS);
    // Its number, 1, is lower than that of the update, 2, so the receipt of 300 is older than his
    // refusal. The acknowledgement itself is still accepted.
    const std::string ack = "<ack>" + group_info(1, {{"100"}, {"200"}, {"300", "receipt"}}, "call-id='A'") + "</ack>";
    EXPECT_EQ(receive_ack("offer", ack, 0, "A@call"), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected"));
}

/// Else whoever called him in stays in a call with nobody: the list that told of the refusal came too late to count.
TEST_F(GroupUpdate, WhoHasTurnedAnInvitationDownBeforeItsAcknowledgementIsNotWaitedFor)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    ASSERT_EQ(receive_ack("offer", "<ack>" + group_info(1, {{"100"}, {"200"}}, "call-id='A'") + "</ack>", 0, "A@call"),
              PJ_SUCCESS);
    ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "400@@")), PJ_SUCCESS);
    // 300 isn't listed and has left; 400 isn't listed either but is kept, since the
    // acknowledgement of his invitation is still to come.
    EXPECT_EQ(update(4, {{"100"}, {"200", "terminated"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "400 outgoing"));
    // List 2 has 400 in it, and list 4, which came first, did not. So he was called and turned it
    // down in between. With 200 and 300 gone too, nobody is left and the call ends.
    EXPECT_EQ(
        receive_ack("offer",
                    "<ack>" + group_info(2, {{"100"}, {"200"}, {"300"}, {"400", "receipt"}}, "call-id='A'") + "</ack>",
                    0, "400@@"),
        PJ_SUCCESS);
    // The pool goes with the call, so a null pointer here means that the call is over. Other tests
    // check its end in the same way.
    EXPECT_EQ(ctx()->pool, nullptr);
}

TEST_F(GroupUpdate, AnOldAcknowledgementDoesntEndASecondInvitation)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300", "rejected"}}), PJ_SUCCESS);
    ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "400@@")), PJ_SUCCESS);
    ASSERT_EQ(update(3, {{"100"}, {"200"}, {"400", "rejected"}}), PJ_SUCCESS);
    ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "400@@")), PJ_SUCCESS);
    // This belongs to the first invitation, which list 3 has ended. By the numbers alone it looks
    // as if 400 had gone since, but he has been called again and must go on ringing.
    receive_ack("offer", "<ack>" + group_info(2, {{"100"}, {"200"}, {"400", "receipt"}}, "call-id='A'") + "</ack>", 0,
                "400@@");
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected", "400 outgoing"));
}

TEST_F(GroupUpdate, EndsTheCallWhenNobodyElseIsLeft)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    // Leaving out both others is enough, they need not be listed as terminated. The application
    // hears of the end once, and the service is told by a terminate.
    EXPECT_EQ(update(2, {{"100"}}), PJ_SUCCESS);
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(count_events(KO_EVENT_CALL_TERMINATE_RECEIVED), 1U);
    EXPECT_EQ(sent_tags().back(), "terminate");
}

TEST_F(GroupUpdate, TheApplicationMayEndTheCallWhenSomebodyLeaves)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // Runs in the middle of the update, when 200 is being removed. The call's memory is gone when
    // the handler returns, so the rest of the update must not touch participants any more, and
    // still has to report success.
    set_on_event([](ko_call_event_id id) {
        if (id == KO_EVENT_GROUP_PARTICIPANT_LEFT)
            ko_call_end(1);
    });
    EXPECT_EQ(update(2, {{"100"}, {"200", "terminated"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(ctx()->pool, nullptr);
}

/// Whatever it is told: nothing may go on with the call afterwards.
TEST_F(GroupUpdate, TheApplicationMayEndTheCallAtAnyEvent)
{
    settings.joinable_log_option = 1;
    // Goes through as many kinds of events as possible. The results are ignored on purpose: from
    // the second run on the call ends somewhere on the way, and the remaining messages meet no
    // call.
    const auto go = [this] {
        start_call("A", {"200@@", "300@@"});
        receive_ack("offer",
                    "<ack>" + group_info(1, {{"100", "creating"}, {"200", "receipt"}}, "call-id='A' joinable='1'") +
                        "<error call-id='A' jid='300@@' code='404'/></ack>",
                    207, "A@call");
        update(2, {{"100"}, {"200"}, {"400"}}, RELAY, "rekey='1'");
        receive_message("<mute_v2 call-id='A' request-state='1'/>");
        receive_message("<mute_v2 call-id='A' mute-state='1'/>");
        receive_message("<notify call-id='A' batterystate='1'/>");
        receive_message("<screen_share call-id='A' screenshare_state='1' version='2'/>");
        update(3, {{"100"}, {"200"}, {"400", "terminated"}});
        // The lock lives as long as the if statement and covers both the check and the change. The
        // state may only be changed while there is still a call.
        if (const ko_stream_mutex_guard lock; ctx()->state != kCallStateNone)
            change_call_state(ctx(), kCallStateCallActive);
        std::string video =
            "<group_update call-id='A'>" + group_info(4, {{"100"}, {"200"}, {"500"}}) + "</group_update>";
        receive_message(video.replace(video.find("audio"), 5, "video"), "A@call");
        ko_call_end(1);
    };
    go();
    // The first, undisturbed run tells which events there are. Each of them then gets a run of its
    // own in which the call ends at that event.
    std::set<ko_call_event_id> ids;
    for (const event& told : events())
        ids.insert(told.id);
    for (const ko_call_event_id id : ids) {
        // The exchange makes the handler end the call at the first occurrence only. Ending it
        // brings events as well, and without the flag the handler could call itself again.
        set_on_event([id, has_ended = false](ko_call_event_id told) mutable {
            if (told == id && !std::exchange(has_ended, true))
                ko_call_end(1);
        });
        go();
        EXPECT_EQ(ctx()->pool, nullptr) << ko_call_event_name(id);
        EXPECT_EQ(ctx()->state, kCallStateNone) << ko_call_event_name(id);
        // News of the own video after the end would show that the update to video was still being
        // worked on.
        EXPECT_NE(events().back().id, KO_EVENT_SELF_VIDEO_STATE_CHANGED) << ko_call_event_name(id);
        // The count has to be back at 0, or the next call would wait for acknowledgements of
        // offers it never sent.
        EXPECT_EQ(ctx()->signaling.outstanding_offers, 0) << ko_call_event_name(id);
    }
}

TEST_F(GroupUpdate, TooManyConnectedEndTheCall)
{
    std::vector<user> users = {{"100"}};
    // Self and the users 200 to 230 make 32 connected, which is still accepted although 300, who
    // was called too, isn't among them. The 33rd ends the call, and the last message sent names
    // the reason.
    for (int i = 0; i < 31; i++)
        users.push_back({std::to_string(200 + i)});
    begin();
    EXPECT_EQ(update(1, users), PJ_SUCCESS);
    users.push_back({"900"});
    EXPECT_EQ(update(2, users), PJ_EINVAL);
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_THAT(sent().back().text, testing::HasSubstr("group_size_exceed"));
}

TEST_F(GroupUpdate, WhoNeverCameTimedOutOrWasCalledOff)
{
    // The service says terminated in both rounds; the time he was called for decides what is told.
    // After 30 seconds the offer counts as called off, after 50 as timed out.
    const struct {
        uint32_t ringing_ms;
        ko_participant_state state;
    } cases[] = {{30000, kParticipantStateCancelOffer}, {50000, kParticipantStateTimedout}};
    for (const auto& c : cases) {
        begin();
        pj_timestamp_sub_msec(&participant_of("300")->ring_start, c.ringing_ms);
        EXPECT_EQ(update(1, {{"100"}, {"200"}, {"300", "terminated"}}), PJ_SUCCESS);
        // Events pile up over both rounds, so only the last one belongs to this round.
        EXPECT_EQ(numbers_of(KO_EVENT_GROUP_PARTICIPANT_LEFT).back(), c.state);
        ko_call_end(0);
    }
}

TEST_F(GroupUpdate, ABrokenRecordChangesNothing)
{
    begin();
    const ko_stream_mutex_guard lock;
    test_pool pool;
    // The record is passed to the function directly, as some of these contents need not come out
    // of a parsed message. It starts out zeroed, and just the fields used here are filled.
    const auto group = std::make_unique<call_group_info>();
    group->transaction_id = 1;
    group->participant_count = 2;
    for (size_t i = 0; i < 2; i++) {
        const ko_call_participant* participant = participant_of(i == 0 ? "200" : "300");
        group_participant_info& entry = group->participants[i];
        entry.jid = participant->user_jid;
        entry.state = kParticipantStateConnected;
        entry.device_count = 1;
        entry.devices[0].jid = participant->device.jid;
    }
    const auto apply = [&] {
        return call_update_participants(ctx(), *group, kCallMessageGroupUpdate, nullptr, nullptr);
    };

    group->participants[1].device_count = 0;
    EXPECT_EQ(apply(), PJ_EBUG) << "a participant without devices";
    // Put right again, so that the next check fails for its own reason.
    group->participants[1].device_count = 1;

    // 300 gets two devices, and the list names a third one, number 5, as the one connected.
    ko_call_participant* called = participant_of("300");
    device_info devices[2];
    for (device_info& device : devices)
        device.jid = called->device.jid;
    called->devices = devices;
    called->device_count = std::size(devices);
    group->participants[1].devices[0].jid = device_of(pool, "300.0:5@@");
    EXPECT_EQ(apply(), PJ_EINVAL) << "connected through a device that was not called";
    // The array lies on this function's stack, so the participant must have no devices any more
    // before the test returns and the call is cleaned up.
    called->device_count = 0;

    group->participant_count = KO_MAX_PARTICIPANTS + 1;
    EXPECT_EQ(apply(), PJ_EBUG);
    // This is what begin() left behind. 200 was valid in all three records, and still he was not
    // connected by them.
    EXPECT_THAT(present(), ElementsAre("100 creating", "200 outgoing", "300 outgoing"));
}

TEST_F(GroupUpdate, MayAskForANewKey)
{
    begin();
    // Forgets the messages of the start, so that the counts below begin at the update. The two new
    // keys go to 200 and 300, one each.
    clear();
    EXPECT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, RELAY, "rekey='1'"), PJ_SUCCESS);
    EXPECT_EQ(std::ranges::count(sent_tags(), "enc_rekey"), 2);
    EXPECT_EQ(ctx()->key.transaction_id, 1);
    EXPECT_EQ(ctx()->relays.transaction_id, 1);

    // An old update with relays that are not known yet
    std::string newer = RELAY;
    // The first match is the end of the relay's transaction id, not relay_id, so the relays as a
    // whole get number 2.
    newer.replace(newer.find("id='1'"), 6, "id='2'");
    // The parts of an update are judged separately. The list has the old number 1 and is ignored,
    // so 300 stays, but relays with number 2 are new and are taken.
    EXPECT_EQ(update(1, {{"100"}, {"200"}}, newer, "rekey='1'"), PJ_EIGNORED);
    EXPECT_EQ(ctx()->relays.transaction_id, 2);
    EXPECT_EQ(std::ranges::count(sent_tags(), "enc_rekey"), 2) << "the others have a key of that number already";
    EXPECT_EQ(present().size(), 3U);

    // Its list and its relays may have come with an acknowledgement.
    EXPECT_EQ(receive_ack("offer", "<ack>" + group_info(2, {{"100"}, {"200"}, {"300"}}, "call-id='A'") + "</ack>"),
              PJ_SUCCESS);
    // The list is known from the acknowledgement, which could not ask for a key. The wish in the
    // update still has to be granted, under number 2.
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300"}}, newer, "rekey='1'"), PJ_EIGNORED);
    EXPECT_EQ(ctx()->key.transaction_id, 2);
}

TEST_F(GroupUpdate, SettingsStayUntilOthersCome)
{
    begin();
    std::string relay = RELAY;
    relay.replace(relay.find("{}"), 2, R"({"options":{"joining_sound_gap_in_ms":"7"}})");
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, relay), PJ_SUCCESS);
    EXPECT_EQ(ctx()->voip_params->joining_sound_gap_in_ms, 7U);
    // Cuts the settings off and keeps the relay in front of them. An update without settings must
    // not put back the defaults.
    relay.resize(relay.find("<voip_settings"));
    ASSERT_EQ(update(2, {{"100"}, {"200"}}, relay), PJ_SUCCESS);
    EXPECT_EQ(ctx()->voip_params->joining_sound_gap_in_ms, 7U);
}

TEST_F(GroupUpdate, AKeyThatCameBeforeItsUpdateIsUsedThen)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    // The number is that of the current list, so the key is used at once. A second one with the
    // same number may not replace it.
    EXPECT_EQ(rekey(1, "11"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x11);
    EXPECT_EQ(rekey(1, "12"), PJ_EIGNORED) << "it is old";

    // Both are ahead of list 1 and are put aside, while 0x11 stays in use. They also arrive in the
    // wrong order, so the key must be found by its number: update 3 brings 0x33, though 0x22 came
    // last.
    EXPECT_EQ(rekey(3, "33"), PJ_SUCCESS);
    EXPECT_EQ(rekey(2, "22"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x11);
    EXPECT_EQ(update(3, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x33);
    EXPECT_EQ(rekey(4, "44"), PJ_SUCCESS);
    EXPECT_EQ(update(4, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.transaction_id, 4);

    // One that is due never keeps nobody else's out.
    EXPECT_EQ(rekey(2147483647, "66", "300@@"), PJ_SUCCESS);
    EXPECT_EQ(rekey(5, "55"), PJ_SUCCESS);
    EXPECT_EQ(update(5, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x55);

    // The list may also come with the acknowledgement of an invitation.
    EXPECT_EQ(rekey(6, "66"), PJ_SUCCESS);
    EXPECT_EQ(receive_ack("offer", "<ack>" + group_info(6, {{"100"}, {"200"}, {"300"}}, "call-id='A'") + "</ack>"),
              PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x66);

    // Without relays in the update, the key that follows is used all the same.
    EXPECT_EQ(update(7, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(rekey(7, "77"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x77) << "the relays may have gone to the key's maker alone";

    // Who calls others into a call that still rings is listed as its creator until somebody answers.
    EXPECT_EQ(rekey(9, "99"), PJ_SUCCESS);
    EXPECT_EQ(update(8, {{"100"}, {"200", "creating"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(update(9, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x99);
}

TEST_F(GroupUpdate, StrangersKeepNoEarlyKeyOut)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    // Each stranger's key is accepted, as the service may still name him. However many there are,
    // they must leave room for the one that a member sends afterwards.
    for (size_t i = 0; i < KO_MAX_PARTICIPANTS; i++)
        EXPECT_EQ(rekey(3, "99", (std::to_string(900 + i) + "@@").c_str()), PJ_SUCCESS);
    EXPECT_EQ(rekey(2, "22"), PJ_SUCCESS);
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x22);
}

/// Else this side hears nobody: whoever leaves and is called back at once may be the one who makes the next key.
TEST_F(GroupUpdate, AKeyMayComeBeforeTheServiceNamesItsSender)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    // Two keys with number 4, one from a stranger and one from a member. Both are kept, and the
    // list decides: 900 never appears in one, so 0x44 is used and 0x99 is not.
    EXPECT_EQ(rekey(4, "99", "900@@"), PJ_SUCCESS);
    EXPECT_EQ(rekey(4, "44", "300@@"), PJ_SUCCESS);
    // 300 leaves after having sent his key and is called again by list 3. His key must outlast
    // that, because list 4 has him connected and needs it.
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300", "terminated"}}), PJ_SUCCESS);
    EXPECT_EQ(rekey(6, "66", "300.0:3@@"), PJ_SUCCESS);
    EXPECT_EQ(update(3, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    EXPECT_EQ(update(4, {{"100"}, {"200"}, {"300"}}, RELAY), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x44);
    EXPECT_EQ(update(6, {{"100"}, {"200"}, {"300.0:3"}}, RELAY), PJ_SUCCESS);
    EXPECT_EQ(ctx()->key.key[0], 0x66) << "he has come back with another device";
}

TEST_F(GroupUpdate, ARefusedOfferMakesRoomForAnother)
{
    begin();
    const std::string refused = "<error call-id='A' jid='300@@' code='404'/>";
    const std::string ack = "<ack>" + group_info(1, {{"100", "creating"}, {"200", "receipt"}}, "call-id='A'") + refused;
    // The code 207 stands for a result in parts: the list confirms 200, and the error refuses 300.
    // So the application gets one event of each kind, and 300 is removed.
    EXPECT_EQ(receive_ack("offer", ack + "</ack>", 207, "A@call"), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 creating", "200 receipt"));
    EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_NACK_RECEIVED), 1U);
    EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_ACK_RECEIVED), 1U);
    EXPECT_EQ(receive_ack("offer", "<ack>" + group_info(2, {{"100"}}, "call-id='A'") + "</ack>", 0, "A@call"),
              PJ_EIGNORED)
        << "no other offer went out";
}

TEST_F(GroupUpdate, AVideoCallBeginsWithItsRelays)
{
    ASSERT_EQ(start_call("A", {"200@@", "300@@"}, true), PJ_SUCCESS);
    const std::string group =
        group_info(1, {{"100", "creating"}, {"200", "receipt"}, {"300", "receipt"}}, "call-id='A'");
    // The relays come with this acknowledgement alone, and the update that connects everybody has
    // none.
    EXPECT_EQ(receive_ack("offer", "<ack>" + group + RELAY + "</ack>", 0, "A@call"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->relays.relays.count, 1);
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected", "300 connected"));
}

TEST_F(GroupUpdate, AnAcknowledgedOfferBringsTheRelaysOfACallBetweenTwo)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    std::string relay = RELAY;
    // Puts a participant with a pid into the relay element, in front of the first address. The pid
    // has to reach the device of 200.
    relay.replace(relay.find("<te2"), 0, "<participant jid='200@@' pid='7'/>");
    // The first space follows "<relay", so the attribute lands in that element. With no list of a
    // group in the acknowledgement, the relay itself names the call.
    relay.replace(relay.find(" "), 1, " call-id='A' ");
    const std::string ack = "<ack><user jid='200@@'><device jid='200@@'/></user>" + relay + "</ack>";
    EXPECT_EQ(receive_ack("offer", ack), PJ_SUCCESS);
    EXPECT_EQ(ctx()->relays.transaction_id, 1);
    EXPECT_EQ(participant_of("200")->device.pid, 7);
    EXPECT_EQ(ctx()->outcome.result, kCallResultMissedNoReceipt);
    EXPECT_EQ(receive_ack("offer", ack), PJ_EIGNORED) << "it was acknowledged already";
    EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_ACK_RECEIVED), 1U);
}

/// Who could name others would get their keys, or throw members out.
TEST_F(GroupUpdate, OnlyTheServiceMakesOneInAGroup)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    // The number is the highest an int holds. Had the list been accepted, no later one of the
    // service could count; update 2 at the end shows that its numbers still do.
    const std::string forged =
        "<group_update call-id='A'>" + group_info(2147483647, {{"100"}, {"400"}}) + "</group_update>";
    // A connected member, one who still rings, somebody from outside and the address of another
    // call. The messages are taken without an error and change nothing.
    for (const char* sender : {"200@@", "300@@", "400@@", "B@call"})
        EXPECT_EQ(receive_message(forged, sender), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected", "300 receipt"));

    // Nor does somebody end the call who has not answered, or put his screen in the place of another one.
    receive_message("<terminate call-id='A'/>", "300@@");
    EXPECT_EQ(receive_message("<screen_share call-id='A' screenshare_state='1' version='2'/>", "300@@"), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_CALL_TERMINATE_RECEIVED), 0U);
    EXPECT_EQ(update(2, {{"100"}, {"200"}}), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected"));
}

/// Messages of large groups wait for a while, and the end of the call lets them go.
TEST_F(GroupUpdate, WhoHasNotAnsweredLosesNoMessageOfOthers)
{
    settings.enable_group_call_buffer = true;
    settings.group_call_buffer_process_delay = 1;
    settings.group_call_buffer_participants_threshold = 1;
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    // The result is not checked, as the message may be put aside at first. With a threshold of one
    // participant this small call counts as large enough for that.
    update(2, {{"100"}, {"200"}, {"300", "receipt"}});
    receive_message("<notify call-id='A' batterystate='1'/>", "200@@");
    // 300 hasn't answered, so his terminate doesn't end the call and must not drop the message of
    // 200 that is still waiting.
    receive_message("<terminate call-id='A'/>", "300@@");
    EXPECT_TRUE(let_time_bring(KO_EVENT_PEER_BATTERY_LEVEL_LOW));
}

/// A call between two becomes a group by an update, which may come from the other side, too. It tells who is there, and
/// nothing else: a relay of his own would learn this side's address.
TEST_F(GroupUpdate, BetweenTwoTheOtherSideTellsAtMostWhoIsThere)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    std::string group = group_info(1, {{"100"}, {"200"}, {"400"}}, "rekey='1'");
    // The list now carries three things beyond the names: video, a wish for a new key, and relays
    // behind it. None of them may count when it comes from the peer.
    group.replace(group.find("audio"), 5, "video");
    const std::string message = "<group_update call-id='A'>" + group + RELAY + "</group_update>";
    receive_message(message, PEER);
    EXPECT_FALSE(ctx()->group.is_created_on_server) << "nobody has answered yet";

    receive_message("<preaccept call-id='A'><audio enc='opus' rate='16000'/></preaccept>");
    receive_message("<accept call-id='A'><audio enc='opus' rate='16000'/></accept>");
    receive_message(message, "200.0:9@@");
    EXPECT_FALSE(ctx()->group.is_created_on_server) << "that device was never called";
    receive_message(message, PEER);
    // From the device that was called and has answered, the list of names is accepted.
    EXPECT_TRUE(ctx()->group.is_created_on_server);
    EXPECT_EQ(ctx()->relays.relays.count, 0);
    EXPECT_FALSE(ctx()->video.is_enabled || ctx()->key.is_rekey_pending);
    // Accepted without an error but not used.
    EXPECT_EQ(rekey(1, "11"), PJ_SUCCESS);
    EXPECT_NE(ctx()->key.key[0], 0x11) << "its number would keep the service's keys out";
    // Has the same number as the peer's list. Numbers that did not come from the service must not
    // be compared with its own, or this one would be ignored and 300 never be there.
    EXPECT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS) << "his number keeps the service out";
    EXPECT_TRUE(participant_of("300"));
}

/// Of three one leaves, the second hears of it first and hangs up, and the third still sees a group.
TEST_F(GroupUpdate, AMembersTerminateCountsOnceOnlyTheTwoAreLeft)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // The terminate has no effect while three are there, but it is remembered. When list 2 removes
    // 300, 200 is the only other one, his word counts and the call ends without a further message.
    receive_message("<terminate call-id='A'/>", "200@@");
    EXPECT_EQ(count_events(KO_EVENT_CALL_TERMINATE_RECEIVED), 0U) << "he threw everybody out";
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300", "terminated"}}), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_CALL_TERMINATE_RECEIVED), 1U);
    EXPECT_EQ(ctx()->pool, nullptr);
}

TEST_F(GroupUpdate, AMemberWhoHungUpCanComeBack)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    receive_message("<terminate call-id='A'/>", "200@@");
    // A member listed as receipt is being called anew, so the terminate remembered for him is
    // void. Otherwise update 4, which leaves just him and self, would end the call.
    EXPECT_EQ(update(2, {{"100"}, {"200", "receipt"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(update(3, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(update(4, {{"100"}, {"200"}, {"300", "terminated"}}), PJ_SUCCESS);
    EXPECT_TRUE(is_call_ongoing(ctx()));
}

/// Else he is shown as muted though he is not.
TEST_F(GroupUpdate, WhoWasMutedIsNotMutedWhenHeComesBack)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "300@@");
    ASSERT_TRUE(participant_of("300")->info.is_muted);
    // 300 was connected and is now merely being called, from which it follows that he left in
    // between, though no list said so. His mute state is from before that.
    ASSERT_EQ(update(3, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS)
        << "the one that told that he left is late";
    ASSERT_EQ(update(4, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    EXPECT_FALSE(participant_of("300")->info.is_muted);
}

/// Stanzas may come seconds late, or twice.
TEST_F(GroupUpdate, WhatSomebodySaidBeforeHeLeftIsForgotten)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, "", "", 1000), PJ_SUCCESS);
    ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "terminated"}}, "", "", 3000), PJ_SUCCESS);
    ASSERT_EQ(update(3, {{"100"}, {"200"}, {"300"}}, "", "", 5000), PJ_SUCCESS);
    // All three were sent at 2000, before the list of 3000 removed him, and arrive after he has
    // come back. The terminate must not be remembered either: once 200 leaves at the end, it would
    // finish the call.
    for (const char* message :
         {"<mute_v2 call-id='A' mute-state='1'/>", "<reject call-id='A'/>", "<terminate call-id='A'/>"})
        receive_message(message, "300@@", 2000);
    EXPECT_FALSE(participant_of("300")->info.is_muted);
    EXPECT_EQ(count_events(KO_EVENT_CALL_REJECT_RECEIVED), 0U);
    // Sent at 4000, after he had left and before the list of 5000 brought him back, so it belongs
    // to his new stay.
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "300@@", 4000);
    EXPECT_TRUE(participant_of("300")->info.is_muted) << "he was there before the service told so";

    EXPECT_EQ(update(4, {{"100"}, {"200", "terminated"}, {"300"}}), PJ_SUCCESS);
    EXPECT_TRUE(is_call_ongoing(ctx()));
}

TEST_F(GroupUpdate, WhatSomebodySaysCountsEvenBeforeTheServiceTellsThatHeIsThere)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}, "", "", 1000), PJ_SUCCESS);
    // Comes from a device of 300 that is not the one in the call, so it isn't applied to him yet.
    // It is kept until list 3 names that device, as is the message of 400, whom no list has named
    // so far.
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "300.0:3@@", 4000);
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "400@@", 4000);
    EXPECT_FALSE(participant_of("300")->info.is_muted);
    ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "terminated"}}, "", "", 2000), PJ_SUCCESS);
    ASSERT_EQ(update(3, {{"100"}, {"200"}, {"300.0:3"}, {"400"}}, "", "", 3000), PJ_SUCCESS);
    EXPECT_TRUE(participant_of("300")->info.is_muted);
    EXPECT_TRUE(participant_of("400")->info.is_muted);

    // Who comes for the first time is not taken for somebody who has come back: his clock may be slow.
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "500@@", 1000);
    ASSERT_EQ(update(4, {{"100"}, {"200"}, {"500"}, {"600"}}, "", "", 5000), PJ_SUCCESS);
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "600@@", 1000);
    EXPECT_TRUE(participant_of("500")->info.is_muted);
    EXPECT_TRUE(participant_of("600")->info.is_muted);

    // Put aside for somebody not yet named when the call ends. The next call has the same id, so
    // the id can't tell them apart; what was put aside has to go with the call.
    receive_message("<mute_v2 call-id='A' mute-state='1'/>", "700@@", 6000);
    ko_call_end(0);
    begin();
    ASSERT_EQ(update(5, {{"100"}, {"200"}, {"700"}}, "", "", 7000), PJ_SUCCESS);
    EXPECT_FALSE(participant_of("700")->info.is_muted) << "who knows how he is in this call?";
}

/// This side may not know yet that the two have gone over to video, and called a third in then.
TEST_F(GroupUpdate, BringsVideoWithTheCamerasOfTheOthersOn)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    std::string group = group_info(2, {{"100"}, {"200"}, {"300"}});
    // The list's own media attribute comes first in the text, so it is the one that is changed.
    group.replace(group.find("audio"), 5, "video");
    ASSERT_EQ(receive_message("<group_update call-id='A'>" + group + "</group_update>", "A@call"), PJ_SUCCESS);
    // 200 has sent nothing about his camera. It counts as on, or his picture would not be shown.
    EXPECT_EQ(participant_of("200")->info.video_state, kVideoStateEnabled);
}

/// The others have the new key by then: with the one of the offer nobody hears anybody.
TEST_F(GroupUpdate, ALateAnswerDoesntBringTheKeyOfTheOfferBack)
{
    ASSERT_EQ(start_call("A", {"200@@"}), PJ_SUCCESS);
    receive_ack("offer", "<ack><user jid='200@@'><device jid='200@@'/></user>" + RELAY + "</ack>");
    ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "300@@")), PJ_SUCCESS);
    // Asks for a new key though just the two remain, so this side makes one with number 2. The
    // answer of 200 comes after that.
    ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "rejected"}}, RELAY, "rekey='1'"), PJ_SUCCESS);
    ASSERT_EQ(ctx()->key.transaction_id, 2);
    // A copy, to be compared with what is in the record after the answer.
    const auto key_of_group = std::to_array(ctx()->key.key);
    EXPECT_EQ(receive_message("<accept call-id='A'><audio enc='opus' rate='16000'/></accept>"), PJ_SUCCESS);
    EXPECT_EQ(std::to_array(ctx()->key.key), key_of_group);
}

/// Else two who don't agree hear nobody: the service's list may be quicker than the answer.
TEST_F(GroupUpdate, HasTheSystemsOwnPayloadTypes)
{
    std::string set_up = RELAY;
    set_up.replace(set_up.find("{}"), 2, R"({"options":{"enable_webrtc_compatibility":"1"}})");
    set_up.replace(set_up.find(" "), 1, " call-id='A' ");
    constexpr char ACCEPT[] = "<accept call-id='A'><audio enc='opus' rate='16000'/></accept>";
    for (const bool is_answer_late : {false, true}) {
        ASSERT_EQ(start_call("A"), PJ_SUCCESS);
        ASSERT_EQ(receive_ack("offer", "<ack><user jid='200@@'><device jid='200@@'/></user>" + set_up + "</ack>"),
                  PJ_SUCCESS);
        reach_relay();
        receive_message("<preaccept call-id='A'><audio enc='opus' rate='16000'/></preaccept>");
        if (!is_answer_late)
            receive_message(ACCEPT);
        // After an answer in time the mapping is on, in the other round not yet. It may be on only
        // while the call is one between two.
        EXPECT_NE(ctx()->media.pt_remap.enabled, is_answer_late);
        // Lists self as not yet in the call, which is behind what this side knows. It is accepted,
        // but the call goes over to the group with update 2.
        EXPECT_EQ(update(1, {{"100", "receipt"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS) << "it is out of date";
        ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
        EXPECT_EQ(ctx()->state, kCallStateCallActive);
        // In the first round a repetition, in the second the answer that was late. Neither may
        // turn the mapping on, since the call is a group by now.
        receive_message(ACCEPT);
        EXPECT_FALSE(ctx()->media.pt_remap.enabled);
        ko_call_end(0);
    }
}

TEST_F(GroupUpdate, NoToneGoesOnWhileOthersTalk)
{
    begin();
    std::string set_up = VOIP_SETTINGS;
    // This mode makes a tone play as soon as the offer is acknowledged, which the assertion below
    // confirms. Without it the test could not show that a tone stops.
    set_up.replace(set_up.find("{}"), 2, R"({"options":{"ringback_mode":"2"}})");
    const std::string group =
        group_info(1, {{"100", "creating"}, {"200", "receipt"}, {"300", "receipt"}}, "call-id='A'");
    ASSERT_EQ(receive_ack("offer", "<ack>" + group + set_up + "</ack>", 0, "A@call"), PJ_SUCCESS);
    ASSERT_TRUE(tone_playback_manager_is_playing(ctx()->media.tones, kToneTypeOfferSent));
    ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    // First traffic arrives and 300 says that he is busy, both after 200 has been connected.
    // Neither may start a tone over the conversation.
    transport_p2p_cb(kRxTrafficStarted, nullptr, ctx());
    receive_message("<reject call-id='A' reason='busy'/>", "300@@");
    for (const ko_tone_type tone : {kToneTypeOfferSent, kToneTypeRingback, kToneTypeBusy})
        EXPECT_FALSE(tone_playback_manager_is_playing(ctx()->media.tones, tone)) << tone;
}

TEST_F(GroupUpdate, ACallThatWasAnsweredBeforeSelfIsInItBeginsThen)
{
    begin();
    ASSERT_EQ(update(1, {{"100", "creating"}, {"200"}, {"300", "receipt"}}, RELAY), PJ_SUCCESS);
    reach_relay();
    receive_message("<accept call-id='A'><audio enc='opus' rate='16000'/></accept>");
    // Relay and answer are there, but list 1 has self still creating the call. It becomes active
    // with the list in which self is connected, without a second answer.
    EXPECT_EQ(ctx()->state, kCallStateAcceptReceived);
    EXPECT_EQ(update(2, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
}

/// One of the peer's devices can't be reached, another one answers.
TEST_F(GroupUpdate, APartlyRefusedOfferBetweenTwoGoesOn)
{
    ASSERT_EQ(start_call_to_devices("A", {PEER, "200.0:3@@"}), PJ_SUCCESS);
    std::string relay = RELAY;
    relay.replace(relay.find(" "), 1, " call-id='A' ");
    const std::string ack = "<ack><user jid='200@@'><device jid='200@@'/></user>" + relay +
                            "<error call-id='A' jid='200.0:3@@' code='404'/></ack>";
    // One device is refused and the other confirmed in the same message, so both events are told
    // and the call must not end as a refused one.
    EXPECT_EQ(receive_ack("offer", ack, 207), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_NACK_RECEIVED), 1U);
    EXPECT_EQ(count_events(KO_EVENT_CALL_OFFER_ACK_RECEIVED), 1U);
    reach_relay();
    receive_message("<preaccept call-id='A'><audio enc='opus' rate='16000'/></preaccept>");
    receive_message("<accept call-id='A'><audio enc='opus' rate='16000'/></accept>");
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
}

/// A call between two, while somebody else is called in whom the service then refuses.
class OpenInvitation : public GroupUpdate {
protected:
    // Set here because the settings have to be in place before a test starts its call.
    OpenInvitation() { settings.enable_caller_message_buffer = true; }

    // The acknowledgement of the first offer, in the form for a call between two: no list, and a
    // relay that names the call. Then the relay is reached, so that media could begin.
    static void acknowledge_call()
    {
        std::string relay = RELAY;
        relay.replace(relay.find(" "), 1, " call-id='A' ");
        EXPECT_EQ(receive_ack("offer", "<ack><user jid='200@@'><device jid='200@@'/></user>" + relay + "</ack>"),
                  PJ_SUCCESS);
        reach_relay();
    }
    static void invite() { EXPECT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "300@@")), PJ_SUCCESS); }
    static void answer() { receive_message("<accept call-id='A'><audio enc='opus' rate='16000'/></accept>"); }
    // The code is given twice, in the error for the invited one and for the acknowledgement as a
    // whole, as his was the sole offer in it.
    static void refuse_invitation(uint32_t code)
    {
        const std::string error = "<error call-id='A' jid='300@@' code='" + std::to_string(code) + "'/>";
        EXPECT_EQ(receive_ack("offer", "<ack>" + error + "</ack>", code, "300@@"), PJ_SUCCESS);
    }
};

/// Else the two hear nobody: the caller took the answer for one of a group that never came to be.
TEST_F(OpenInvitation, WhoAnswersMeanwhileIsHeard)
{
    // The rows vary two things: the code of the refusal, and whether it arrives before the
    // acknowledgement of the call itself. The answer of 200 falls between invitation and refusal
    // in each of them.
    const struct {
        uint32_t code;
        bool is_refusal_first;
    } cases[] = {{404, false}, {404, true}, {400, false}};
    for (const auto& [code, is_refusal_first] : cases) {
        ASSERT_EQ(start_call("A"), PJ_SUCCESS);
        if (!is_refusal_first)
            acknowledge_call();
        invite();
        answer();
        refuse_invitation(code);
        if (is_refusal_first)
            acknowledge_call();
        // 300 is gone and 200 counts as connected although no list of the service ever said so:
        // the answer that came meanwhile is what connects him.
        EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected")) << code;
        EXPECT_EQ(ctx()->state, kCallStateCallActive);
        EXPECT_GT(ctx()->key.length, 0U);
        EXPECT_FALSE(tone_playback_manager_is_playing(ctx()->media.tones, kToneTypeRingback));
        ko_call_end(0);
        // The next round uses the same call id and the same messages, so nothing of this one may
        // be left.
        forget_messages();
    }
}

/// Else the engine takes the whole call for refused, and tells nobody anything any more.
TEST_F(OpenInvitation, ARefusalDoesntKeepThisSideFromSpeaking)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    acknowledge_call();
    invite();
    refuse_invitation(404);
    clear();
    // Inviting the same user again works only if the refusal removed him, and the offer goes out
    // only if the call wasn't taken for a refused one. The messages were cleared before, so it is
    // the single one sent.
    invite();
    EXPECT_THAT(sent_tags(), ElementsAre("offer"));
}

TEST_F(OpenInvitation, WhoAnswersAndHangsUpMeanwhileIsGone)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    acknowledge_call();
    invite();
    answer();
    // Comes while the invitation is still open. Once that is refused, neither of the two others is
    // there and the call has to be over.
    receive_message("<terminate call-id='A'/>");
    refuse_invitation(404);
    EXPECT_EQ(ctx()->pool, nullptr) << "the call is over";
}

TEST_F(OpenInvitation, TheCalleeHearsOfAHangUp)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    acknowledge_call();
    invite();
    ASSERT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_EQ(sent_tags().back(), "terminate");
    // The terminate has to go to the callee himself, since the invitation alone has not made a
    // group of the call.
    EXPECT_EQ(sent().back().target, PEER);
}

TEST_F(GroupUpdate, ARefusedInvitationLeavesACallBetweenTwoAlone)
{
    begin();
    const std::string two = group_info(1, {{"100"}, {"200"}}, "call-id='A'");
    ASSERT_EQ(receive_ack("offer", "<ack>" + two + "</ack>", 0, "A@call"), PJ_SUCCESS);
    ASSERT_EQ(update(2, {{"100"}, {"200"}, {"300", "rejected"}}), PJ_SUCCESS);
    ASSERT_FALSE(ctx()->group.is_group_call);
    {
        const ko_stream_mutex_guard lock;
        // Stands for an invitation of 400 without sending one. If no offer were outstanding, the
        // acknowledgement would be ignored and the test would show nothing.
        ctx()->signaling.outstanding_offers++;
    }
    set_sampling_rates({});  // whoever opens the sound device once more fails
    const std::string refused = "<error call-id='A' jid='400@@' code='404'/>";
    EXPECT_EQ(receive_ack("offer", "<ack>" + group_info(3, {{"100"}, {"200"}}, "call-id='A'") + refused + "</ack>", 207,
                          "A@call"),
              PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_NO_AUDIO_SAMPLING_RATE), 0U);
}

/// Else nobody can call him in again, and who did waits for him when all others have left.
TEST_F(GroupUpdate, WhoCouldNotBeReachedCanBeCalledInAgain)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // The error may name the first device with its number 0 or without it. Both forms have to be
    // recognised as the device that was called. The second round also shows that he can be invited
    // again after the first refusal.
    for (const std::string device : {"400@@", "400.0:0@@"}) {
        ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "400@@")), PJ_SUCCESS) << device;
        const std::string refused = "<ack><error call-id='A' jid='" + device + "' code='404'/></ack>";
        EXPECT_EQ(receive_ack("offer", refused, 404, "400@@"), PJ_SUCCESS);
        EXPECT_THAT(present(), ElementsAre("100 connected", "200 connected", "300 connected")) << device;
    }
}

/// Else the call ends while somebody could still answer.
TEST_F(GroupUpdate, WhosePhoneIsOffMayAnswerOnAnotherDevice)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}}), PJ_SUCCESS);
    const std::vector<const char*> devices = {"400.0:0@@", "400.0:3@@"};
    ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), devices)), PJ_SUCCESS);
    const std::string refused = "<error call-id='A' jid='400.0:0@@' code='404'/>";
    // One of his two devices is refused and the other may still ring, so he stays. The list in the
    // message has the old number 1 and doesn't contain him, which must not remove him either.
    EXPECT_EQ(
        receive_ack("offer", "<ack>" + group_info(1, {{"100"}}, "call-id='A'") + refused + "</ack>", 207, "400@@"),
        PJ_SUCCESS);
    EXPECT_THAT(present(), testing::Contains("400 outgoing"));
}

TEST_F(GroupUpdate, AnOfferThatStillRingsCanBeTakenBack)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200", "receipt"}, {"400"}}), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    ko_call_participant* invitee = participant_of("300");
    EXPECT_EQ(call_remove_participant(ctx(), participant_of("200")), PJ_EBUG);
    // Puts the record by hand into the state of an offer that is still to be sent again. It comes
    // from the call's pool, so it lives as long as the call does.
    invitee->sent_offer = pj_pool_new<offer_message>(ctx()->pool);
    invitee->offer_resend_time = pj_now();
    EXPECT_EQ(call_remove_participant(ctx(), invitee), PJ_SUCCESS);
    EXPECT_THAT(present(), ElementsAre("100 connected", "200 receipt", "400 connected"));
}

TEST_F(GroupUpdate, ParticipantsTellAboutThemselves)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // The rows run in order on one call. The second flow control repeats transaction 1 and is
    // ignored, so the 500 of the first stays. A width of 65535 stands for no limit and is stored
    // as 0.
    const struct {
        const char* message;
        pj_status_t status;
    } cases[] = {
        {"<flowcontrol call-id='A' transaction-id='1' bitrate='500' width='65535' fps='15'/>", PJ_SUCCESS},
        {"<flowcontrol call-id='A' transaction-id='1' bitrate='900'/>", PJ_EIGNORED},
        {"<mute call-id='A' muted='1'/>", PJ_SUCCESS},
        {"<mute_v2 call-id='A' mute-state='0'/>", PJ_SUCCESS},
        {"<mute_v2 call-id='A' request-state='1'/>", PJ_SUCCESS},
        {"<video call-id='A' state='10'/>", PJ_EBUG},
        {"<screen_share call-id='A' screenshare_state='1' version='2'/>", KO_ECALL_NOT_ACTIVE},
    };
    for (const auto& c : cases)
        EXPECT_EQ(receive_message(c.message), c.status) << c.message;

    const pjmedia_flow_control& limit = participant_of("200")->media->flow_control.limit;
    EXPECT_EQ(limit.bitrate, 500U);
    EXPECT_EQ(limit.max_width, 0U);
    EXPECT_EQ(limit.frame_rate, 15U);
    // Three messages, three events: muted, no longer muted, and then this side muted by the
    // request of 200.
    EXPECT_THAT(numbers_of(KO_EVENT_MUTE_STATE_CHANGED), ElementsAre(1, 0, 1));
    EXPECT_EQ(count_events(KO_EVENT_MUTED_BY_PARTICIPANT), 1U);
}

TEST_F(GroupUpdate, WhoIsOnThePhoneIsKnownBeforeTheOwnMediaBegin)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // Makes sure that the call hasn't become active yet. The interruption has to be noted even so,
    // as it may not be told again later.
    ASSERT_NE(ctx()->state, kCallStateCallActive);
    receive_message("<interruption call-id='A' state='begin'/>");
    EXPECT_TRUE(participant_of("200")->info.is_interrupted);
}

TEST_F(GroupUpdate, TheLastWordOfAParticipantCountsInWhateverOrderStanzasCome)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    EXPECT_EQ(receive_message("<mute_v2 call-id='A' mute-state='0'/>", PEER, 2000), PJ_SUCCESS);
    // Arrives second but was sent first, at 1000 against 2000, so it may not undo the newer word.
    EXPECT_EQ(receive_message("<mute_v2 call-id='A' mute-state='1'/>", PEER, 1000), PJ_EIGNORED);
    EXPECT_FALSE(participant_of("200")->info.is_muted);
    // Times are compared for each participant alone. 1000 is old for 200 but is the first word of
    // 300.
    EXPECT_EQ(receive_message("<mute_v2 call-id='A' mute-state='1'/>", "300@@", 1000), PJ_SUCCESS);
    EXPECT_EQ(receive_message("<mute_v2 call-id='A' mute-state='1'/>", PEER, 3000), PJ_SUCCESS);
    EXPECT_TRUE(participant_of("200")->info.is_muted);

    // A clock that was far ahead is right again.
    EXPECT_EQ(receive_message("<mute_v2 call-id='A' mute-state='1'/>", PEER, UINT64_MAX), PJ_SUCCESS);
    // The highest possible time was accepted just before but may not become the measure, or
    // nothing that 200 says later would count.
    EXPECT_EQ(receive_message("<mute_v2 call-id='A' mute-state='0'/>", PEER, 4000), PJ_SUCCESS);
    EXPECT_FALSE(participant_of("200")->info.is_muted);
}

TEST_F(GroupUpdate, WhoIsNewMayTellOfHisPictureBeforeTheServiceTellsOfHim)
{
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300", "receipt"}}), PJ_SUCCESS);
    {
        const ko_stream_mutex_guard lock;
        ctx()->video.is_enabled = true;
    }
    // 300 is listed as receipt, so he isn't connected yet. What he tells has to be kept until list
    // 2 connects him, and must then win over the assumption that his camera is on.
    EXPECT_EQ(receive_message("<video call-id='A' state='2' device_orientation='1'/>", "300@@"), PJ_SUCCESS);
    std::string group = group_info(2, {{"100"}, {"200"}, {"300"}});
    group.replace(group.find("audio"), 5, "video");
    ASSERT_EQ(receive_message("<group_update call-id='A'>" + group + "</group_update>", "A@call"), PJ_SUCCESS);
    EXPECT_EQ(participant_of("300")->info.video_state, kVideoStatePaused);
    EXPECT_EQ(participant_of("300")->device.video_orientation, 1) << "he would be shown lying down";
}

TEST_F(GroupUpdate, SelfMayWaitForOthers)
{
    settings.group_lonely_wait = 1;
    settings.heartbeat_interval_sec = 30;
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}}, RELAY), PJ_SUCCESS);
    reach_relay();
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
    // 200 is missing and 300 has gone, so self is alone. With the setting above this gives a state
    // of its own, where the call would end otherwise.
    EXPECT_EQ(update(2, {{"100"}, {"300", "terminated"}}), PJ_SUCCESS);
    EXPECT_EQ(ctx()->state, kCallStateConnectedLonely);
    EXPECT_EQ(update(3, {{"100"}, {"400"}}), PJ_SUCCESS);
    // After the lonely time the call becomes active again once the relay has been reached anew.
    reach_relay();
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
    EXPECT_EQ(count_events(KO_EVENT_GROUP_INFO_CHANGED), 3U);
}

TEST_F(GroupUpdate, JoiningThroughALinkMayBeLonely)
{
    settings.group_lonely_wait = 1;
    settings.heartbeat_interval_sec = 30;
    begin();
    {
        // Puts the call by hand to where a join through the link with token T has been sent and is
        // not answered yet.
        const ko_stream_mutex_guard lock;
        ctx()->state = kCallStateLink;
        ctx()->link.state = kCallLinkStateJoinSent;
        set_text(ctx()->link.token, "T");
    }
    const auto join = [](const std::string& token) {
        return receive_ack("link_join",
                           "<ack>" +
                               group_info(1, {{"100"}}, "call-id='A' call-creator='200@@' link-token='" + token + "'") +
                               VOIP_SETTINGS + "</ack>",
                           0, "A@call");
    };
    // The answer is for another link, so the join stays open. The same list with the right token
    // is then accepted, which shows that the first one left no number behind.
    join("U");
    EXPECT_EQ(ctx()->link.state, kCallLinkStateJoinSent);
    EXPECT_EQ(join("T"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->state, kCallStateConnectedLonely);
    EXPECT_TRUE(ctx()->group.joined_alone);
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_EQ(reports().back().row.value(fs_column::is_link_join), 1);
}

TEST_F(GroupUpdate, TheServiceRefusesWishes)
{
    const struct {
        const char* wish;
        uint32_t error;
        const char* ack;
        ko_call_event_id told;
    } cases[] = {
        {"heartbeat", 404, "<ack><error call-id='A'/></ack>", KO_EVENT_HEARTBEAT_NACK_RECEIVED},
        {"remove_user", 403, "<ack><error call-id='A' jid='200@@'/></ack>", KO_EVENT_REMOVE_USER_NACK_RECEIVED},
        {"link_create", 500, "<ack/>", KO_EVENT_LINK_CREATE_NACK_RECEIVED},
        {"link_create", 0, "<ack><link_create token='T' media='video'/></ack>", KO_EVENT_LINK_CREATE_ACK_RECEIVED},
        {"lobby", 404, "<ack><error call-id='A'/></ack>", KO_EVENT_LOBBY_NACK_RECEIVED},
    };
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // These marks are set by hand so that it can be seen how the refusals clear them. A removal
    // that was refused has to be open for asking again.
    participant_of("200")->info.is_removal_requested = true;
    ctx()->is_caller = false;
    ctx()->group.is_joinable = true;
    for (const auto& c : cases) {
        EXPECT_EQ(receive_ack(c.wish, c.ack, c.error, "A@call"), PJ_SUCCESS) << c.wish;
        EXPECT_EQ(count_events(c.told), 1U) << c.wish;
    }
    EXPECT_FALSE(participant_of("200")->info.is_removal_requested);
    EXPECT_FALSE(ctx()->group.is_joinable);
    EXPECT_EQ(ctx()->outcome.lobby_nack_code, 404U);

    // With this code the refusal is handled without an event, so the count stays at the one from
    // the table.
    EXPECT_EQ(receive_ack("lobby", "<ack><error call-id='A'/></ack>", 462, "A@call"), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_LOBBY_NACK_RECEIVED), 1U);
}

TEST_F(GroupUpdate, TheLobbyShowsWhoIsInTheCall)
{
    begin();
    ctx()->is_caller = false;
    ctx()->state = kCallStateRejoining;
    const auto ack = [this](int id) {
        return receive_ack("lobby", "<ack>" + group_info(id, {{"200"}, {"400"}}, "call-id='A'") + "</ack>", 0,
                           "A@call");
    };
    EXPECT_EQ(ack(1), PJ_SUCCESS);
    // The list doesn't contain 100, as self is still in the lobby, and so self is shown as
    // invalid. The same list once more changes nothing and brings no second event.
    EXPECT_THAT(present(), ElementsAre("100 invalid", "200 connected", "300 outgoing", "400 connected"));
    EXPECT_EQ(ack(1), PJ_EIGNORED);
    EXPECT_EQ(count_events(KO_EVENT_GROUP_INFO_CHANGED), 1U);
}

TEST_F(GroupUpdate, ALinkIsAskedForBeforeItsCallIsJoined)
{
    begin();
    set_text(ctx()->link.token, "T");
    ctx()->state = kCallStateLink;
    ctx()->link.state = kCallLinkStateQuerySent;
    // Answers are matched by their token. U isn't the link that was asked for, so its refusal is
    // not told.
    EXPECT_EQ(receive_ack("link_query", "<ack><error token='U'/></ack>", 404), PJ_EIGNORED);
    EXPECT_EQ(receive_ack("link_query", "<ack><error token='T'/></ack>", 404), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_LINK_QUERY_NACK_RECEIVED), 1U);
    const std::string ack = "<ack><link_query token='T' media='audio' link_creator='200@@'/></ack>";
    std::string late = ack;
    late.replace(late.find("'T'"), 3, "'U'");
    EXPECT_EQ(receive_ack("link_query", late), PJ_EIGNORED) << "another link was asked for before";
    EXPECT_EQ(receive_ack("link_query", ack), PJ_SUCCESS);
    EXPECT_EQ(ctx()->link.state, kCallLinkStateQueryAcked);
    // The state has moved on from the query, so a second answer finds nothing that waits for it.
    EXPECT_EQ(receive_ack("link_query", ack), PJ_EIGNORED);
}

TEST_F(GroupUpdate, AVideoMessageIsAnsweredWithSettings)
{
    const std::string ack = "<ack><video call-id='A' voip_settings='audio'/>" + VOIP_SETTINGS + "</ack>";
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    EXPECT_EQ(receive_ack("video", ack), PJ_SUCCESS);
    ko_call_end(0);
    begin();
    ASSERT_EQ(update(1, {{"100"}, {"200"}, {"300"}}), PJ_SUCCESS);
    // The same message that was accepted in the call between two is refused here.
    EXPECT_EQ(receive_ack("video", ack), KO_ECALL_SWITCHING_TO_VIDEO) << "they are for calls between two";
}

}  // namespace
