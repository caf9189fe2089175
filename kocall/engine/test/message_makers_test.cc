/// What the engine writes to others.

#include "signaling/message_makers.h"

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <pjmedia/participant_media.h>

#include "engine_fixture.h"
#include "signaling/app_events.h"
#include "state/call_state.h"
#include "state/group_call.h"
#include "state/participant_life.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Starts calls without a real peer, sets their state by hand and reads what the engine would have
// sent. clear() separates what a test looks at from what came before.
class MessageMakers : public engine_fixture {
protected:
    // One callee with three devices. A failed ASSERT leaves only this function, and the test
    // itself goes on.
    static void call_devices() { ASSERT_EQ(start_call_to_devices("A", {PEER, "200.0:3@@", "200.0:4@@"}), PJ_SUCCESS); }
    pj_status_t ask_again(const char* device)
    {
        // Always names call "A", also when another one is running by then.
        return ko_call_resend_offer_on_decryption_failure(device_of(pool_, device), "A");
    }
    /// A group call in which everybody is connected.
    static void connect(const std::vector<const char*>& peers)
    {
        ASSERT_EQ(start_call("A", peers), PJ_SUCCESS);
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), kCallStateCallActive);
        // This includes the own participant. Nobody answers in a test, so the states are set
        // directly.
        for (ko_call_participant* participant : ko_participants(ctx()->group_call))
            participant->info.state = kParticipantStateConnected;
        // Forgets the offer, so that tests see only what is sent from here on.
        clear();
    }

    // Holds the addresses that a test passes in. Those that a call keeps come from the call's own
    // pool instead.
    test_pool pool_;
};

/// Of the first <enc>.
std::string key_of(const std::string& stanza)
{
    // Skips to the end of the opening tag and takes the text up to the next one: "<enc
    // v='2'>abc</enc>" gives "abc". Without an <enc>, begin wraps round to 0, and a stanza that
    // starts with '<' gives an empty key.
    const size_t begin = stanza.find('>', stanza.find("<enc")) + 1;
    return stanza.substr(begin, stanza.find('<', begin) - begin);
}

size_t count(std::string_view text, std::string_view part)
{
    size_t found = 0;
    // Goes on by one character, not by the length of the part, so overlapping matches count too:
    // "aa" is twice in "aaa".
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        found++;
    return found;
}

TEST_F(MessageMakers, EachDeviceHasItsOwnKeyAndMayAskForItAgain)
{
    call_devices();
    // A copy, since clear() drops the message while its keys are still needed for comparison.
    const std::string offer = sent().back().text;
    EXPECT_THAT(offer, HasSubstr("200.0:4"));
    clear();

    EXPECT_EQ(ask_again("200.0:4@@"), PJ_SUCCESS);
    ASSERT_EQ(sent().size(), 1U);
    EXPECT_EQ(sent()[0].target, "200.0:4@@");
    const std::string key = key_of(sent()[0].text);
    // The device gets the key from the offer again, not a new one, which would differ from what
    // the call already uses for it.
    EXPECT_THAT(offer, HasSubstr(key));
    EXPECT_EQ(ask_again("200.0:3@@"), PJ_SUCCESS);
    EXPECT_NE(key_of(sent()[1].text), key);

    EXPECT_EQ(ask_again("200.0:9@@"), PJ_ENOTFOUND) << "was never called";
    // Still the two from above: nothing goes to a device that isn't part of the call.
    EXPECT_EQ(sent().size(), 2U);
}

/// The application needs a moment for the new key.
TEST_F(MessageMakers, WhoAsksForHisKeyAgainEndsNoCallThatWasAnsweredMeanwhile)
{
    call_devices();
    {
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), kCallStateCallActive);
    }
    // The call is active, so a late request must neither send an offer nor end it.
    EXPECT_NE(ask_again(PEER), PJ_SUCCESS);
    ko_call_end(1);
    ASSERT_EQ(start_call("B"), PJ_SUCCESS);
    // The request is for "A", but "B" is the current call by now and must not be touched.
    EXPECT_NE(ask_again(PEER), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_CALL_REJECT_RECEIVED), 0U);
}

TEST_F(MessageMakers, ADeviceWithANewIdentityIsCalledNoMore)
{
    call_devices();
    EXPECT_EQ(ko_call_notify_device_identity_changed(device_of(pool_, "200.0:3@@")), PJ_SUCCESS);
    // The device was taken off the list of those called, so it is treated like one that never was
    // on it. The others still get their keys.
    EXPECT_EQ(ask_again("200.0:3@@"), PJ_ENOTFOUND);
    EXPECT_EQ(ask_again("200.0:4@@"), PJ_SUCCESS);

    // In a running call it depends on whether the call goes through that device.
    {
        const ko_stream_mutex_guard lock;
        ctx()->signaling.is_callee_device_determined = true;
        // The call keeps this address, so it has to live in the call's pool.
        ctx()->group_call->slots[1]->device.jid = device_of(ctx()->pool, "200.0:4@@");
        change_call_state(ctx(), kCallStateCallActive);
    }
    clear();
    EXPECT_EQ(ko_call_notify_device_identity_changed(device_of(pool_, "200.0:3@@")), PJ_SUCCESS);
    // The call goes through 200.0:4, so a new identity of 200.0:3 doesn't matter to it. That of
    // 200.0:4 ends the call.
    EXPECT_THAT(sent_tags(), IsEmpty());
    EXPECT_EQ(ko_call_notify_device_identity_changed(device_of(pool_, "200.0:4@@")), PJ_SUCCESS);
    EXPECT_THAT(sent_tags(), ElementsAre("terminate"));
    EXPECT_EQ(told_states().back(), kCallStateNone);
}

TEST_F(MessageMakers, EveryDeviceOfTheCalleeIsToldUntilOneAnswers)
{
    call_devices();
    const ko_stream_mutex_guard lock;
    transport_relay_latency relay;
    for (const bool is_determined : {false, true}) {
        clear();
        ctx()->signaling.is_callee_device_determined = is_determined;
        make_and_send_relay_latency_msg(ctx(), 1, &relay, 1, kRelayLatencyPing);
        make_and_send_mute_v2_msg(ctx(), true);
        make_and_send_terminate_msg(ctx(), "");
        ASSERT_EQ(sent().size(), 3U);
        // Before anyone has answered, the report lists all three devices and the mute message is
        // marked as a broadcast instead. Afterwards both go to the one device, but the end of the
        // call still goes to all three.
        EXPECT_EQ(count(sent()[0].text, "<to "), is_determined ? 0U : 3U);
        EXPECT_EQ(count(sent()[1].text, "broadcast='1'"), is_determined ? 0U : 1U);
        EXPECT_EQ(count(sent()[2].text, "<to "), 3U) << "the one that answered is still connecting";
    }
}

TEST_F(MessageMakers, OffersDescribeTheVideoOfThisDevice)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    ctx()->video.is_enabled = true;
    const ko_call_participant_jid* peer = participant(pool_, PEER);
    // With both codecs the offer has two descriptions, H.264 first and VP8 after it. With none it
    // has no video at all, though video is on. The VPX scheme also takes H.264 out of what can be
    // decoded.
    const struct {
        ko_platform_features features;
        ko_video_codec_scheme scheme;
        std::vector<const char*> videos;
    } cases[] = {
        {{.h264 = true, .vpx = true}, kVideoCodecSchemeNone, {"<video dec='H264,VP8' enc='h.264'", "<video enc='vp8'"}},
        {{.vpx = true}, kVideoCodecSchemeNone, {"<video dec='H264,VP8' enc='vp8'"}},
        {{}, kVideoCodecSchemeNone, {}},
        {{.h264 = true, .vpx = true}, kVideoCodecSchemeVPX, {"<video dec='VP8' enc='vp8'"}},  // H.264 has failed
    };
    // Static, so that the lambda can use it without a capture: only then does it convert to a
    // plain function pointer.
    static ko_platform_features features;
    ko_call_register_feature_query_callback([](ko_platform_features* out) { *out = features; });
    for (const auto& c : cases) {
        features = c.features;
        ctx()->media.codec_scheme = c.scheme;
        ASSERT_EQ(make_and_send_offer(ctx(), &peer, 1, kSilenceReasonNone), PJ_SUCCESS);
        EXPECT_EQ(count(sent().back().text, "<video"), c.videos.size());
        for (const char* video : c.videos)
            EXPECT_THAT(sent().back().text, HasSubstr(video));
    }
    // The callback outlives the test, and later ones would otherwise get the features of the last
    // row.
    ko_call_register_feature_query_callback(nullptr);
}

TEST_F(MessageMakers, TerminateTellsWhyTheCallWasNotAnswered)
{
    // No answer is a timeout. After a rejection there is no reason to give, unless setting up the
    // call had failed, which is then named.
    const struct {
        bool is_rejected;
        ko_call_setup_error_type error;
        const char* reason;
    } cases[] = {
        {false, KO_SETUP_ERROR_NONE, "reason='timeout'"},
        {true, KO_SETUP_ERROR_NONE, nullptr},
        {true, KO_SETUP_ERROR_RELAY_BIND_FAILED, "reason='relay_bind_failed'"},
    };
    for (const auto& [is_rejected, error, reason] : cases) {
        // The round before has ended its call, so each begins one of its own.
        ASSERT_EQ(start_call("A"), PJ_SUCCESS);
        ctx()->signaling.is_reject_received = is_rejected;
        ctx()->outcome.setup_error = error;
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
        EXPECT_THAT(sent().back().text, HasSubstr("<terminate"));
        if (reason)
            EXPECT_THAT(sent().back().text, HasSubstr(reason));
        else
            EXPECT_THAT(sent().back().text, Not(HasSubstr("reason='")));
    }
}

TEST_F(MessageMakers, ANewKeyReachesAllWhoAreConnected)
{
    connect({"200@@", "300@@"});
    const ko_stream_mutex_guard lock;
    EXPECT_EQ(make_and_send_rekey_msg(ctx(), 5), PJ_SUCCESS);
    // Without the fanout format, each of the two peers gets a message of its own.
    EXPECT_THAT(sent_tags(), ElementsAre("enc_rekey", "enc_rekey"));
    EXPECT_EQ(key_of(sent()[0].text), key_of(sent()[1].text));
    clear();

    // One message has room for 32.
    ctx()->voip_params->rekey_fanout_format = true;
    for (int user = 400; user < 432; user++)
        ko_call_group_create_participant(ctx(), device_of(ctx()->pool, std::to_string(user) + "@@"), nullptr,
                                         kParticipantStateConnected);
    EXPECT_EQ(make_and_send_rekey_msg(ctx(), 6), PJ_SUCCESS);
    ASSERT_EQ(sent().size(), 2U);
    // With the 32 new users there are 34 peers. The first message takes 200, 300 and 400 to 429,
    // which leaves 430 and 431 for the second.
    EXPECT_THAT(sent()[0].text, HasSubstr("429"));
    EXPECT_THAT(sent()[1].text, HasSubstr("431"));
    // A negative number is a mistake of the calling code, not a failure to send.
    EXPECT_EQ(make_and_send_rekey_msg(ctx(), -1), PJ_EBUG);
}

TEST_F(MessageMakers, LimitsForPeersAreToldNowAndThen)
{
    connect({PEER});
    const ko_stream_mutex_guard lock;
    participant_flow_control& own = call_get_self(ctx())->media->flow_control;
    own.transaction_id = 1;
    ctx()->voip_params->fc_proto = 1;
    EXPECT_EQ(send_flow_control_msg(ctx()), PJ_ENOTSUP) << "in group calls only";
    ctx()->voip_params->fc_proto = 2;
    EXPECT_EQ(send_flow_control_msg(ctx()), PJ_SUCCESS);
    // Transaction 1 has just been told, so there is nothing new to say.
    EXPECT_EQ(send_flow_control_msg(ctx()), PJ_EIGNORED);
    own.transaction_id = 2;
    // 2 is new but comes too soon after the last message. Marking the same number as urgent lets
    // it through without waiting.
    EXPECT_EQ(send_flow_control_msg(ctx()), PJ_ETOOMANY);
    own.urgent_transaction_id = 2;
    EXPECT_EQ(send_flow_control_msg(ctx()), PJ_SUCCESS);
}

TEST_F(MessageMakers, RelayReportsHoldOneToEightRelays)
{
    connect({PEER});
    const ko_stream_mutex_guard lock;
    // One more than a report may hold, so that the refused count of 9 still stays within the
    // array.
    transport_relay_latency relays[9];
    for (transport_relay_latency& relay : relays)
        relay.address.family = PJ_AF_INET;
    const auto send = [&](size_t count) {
        return make_and_send_relay_latency_msg(ctx(), 1, relays, count, ko_relay_latency_reason{});
    };
    EXPECT_EQ(send(0), PJ_EINVAL);
    EXPECT_EQ(send(8), PJ_SUCCESS);
    EXPECT_EQ(send(9), PJ_EINVAL);
    // The one message is that with eight; 0 and 9 are refused before anything is sent.
    EXPECT_THAT(sent_tags(), ElementsAre("relaylatency"));
}

/// The list of calls shows whether a call can still be joined.
TEST_F(MessageMakers, AFullLobbyLeavesTheListOfCallsAlone)
{
    lobby_ack_message ack;
    ack.type = kCallMessageLobbyAck;
    // The events add up over the rounds, so 404, the one error that causes an update, has to come
    // last.
    for (const uint32_t error : {0U, 462U, 404U}) {
        ack.error_code = error;
        send_joinable_call_log_update_for_message(ctx(), &ack);
        EXPECT_EQ(count_events(KO_EVENT_UPDATE_JOINABLE_CALL_LOG), error == 404 ? 1U : 0U) << error;
    }
}

}  // namespace
