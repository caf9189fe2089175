/// Offers that are answered, and by which device.

#include <gmock/gmock.h>

#include <ko/voip_params.h>

#include "engine_fixture.h"
#include "signaling/message_handlers.h"
#include "state/call_state.h"
#include "state/group_call.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// The braces are a place for the parameters. call() puts its own there; used as it stands, the
// text carries an empty JSON object.
const std::string VOIP_SETTINGS = "<voip_settings uncompressed='1'>\"{}\"</voip_settings>";
// The transaction id 1 is what the tests look for in ctx()->relays. Those that need newer relays
// change it to 2 in a copy.
const std::string RELAY =
    "<relay transaction-id='1' call-id='A'><token>AA</token><te2 relay_id='1' token_id='0'>0A000001 1F90</te2></relay>";
constexpr char PREACCEPT[] =
    "<preaccept call-id='A' call-creator='100.0:1@@'><audio enc='opus' rate='16000'/></preaccept>";
constexpr char ACCEPT[] = "<accept call-id='A' call-creator='100.0:1@@'><audio enc='opus' rate='16000'/></accept>";

std::string reject(const std::string& attributes)
{
    // With "reason='busy'" the element ends in call-creator='100.0:1@@' reason='busy'/>. Without
    // attributes the extra blank is left out.
    return "<reject call-id='A' call-creator='100.0:1@@'" + (attributes.empty() ? "" : " " + attributes) + "/>";
}

/// The user called somebody, whose devices answer.
class CalleeAnswers : public engine_fixture {
protected:
    // The order of the devices matters: has_key() and the tests use their index, so by default 1
    // is 200.0:3@@ and 2 is 200.0:4@@.
    static void call(const std::vector<const char*>& devices = {PEER, "200.0:3@@", "200.0:4@@"},
                     const std::string& parameters = "{}")
    {
        // What an earlier call in the same test left behind would otherwise be counted for this
        // one.
        clear();
        ASSERT_EQ(start_call_to_devices("A", devices), PJ_SUCCESS);
        std::string settings = VOIP_SETTINGS;
        // Two characters, the braces, give way to the parameters. The quotes around them stay.
        settings.replace(settings.find("{}"), 2, parameters);
        // The acknowledgement brings the relays and settings, so it has to come before
        // reach_relay().
        ASSERT_EQ(
            receive_ack("offer", "<ack><user jid='200@@'><device jid='200@@'/></user>" + RELAY + settings + "</ack>"),
            PJ_SUCCESS);
        reach_relay();
    }
    // Empty as long as no device has been chosen, which WithSound relies on.
    static std::string peer_device() { return without_user_domain(ctx()->identities.peer_device_jid_text); }
    /// The peer's device got the key that the call uses now.
    static bool has_key(size_t device)
    {
        // The lock covers both the sent offer and the call's key, so that they are compared as of
        // one moment.
        const ko_stream_mutex_guard lock;
        const offer_message& offer = *call_get_peer_participant(ctx())->sent_offer;
        return std::ranges::equal(offer.destinations[device].e2e_key, ctx()->key.key);
    }
};

TEST_F(CalleeAnswers, WithTheirOnlyDevice)
{
    call({PEER});
    EXPECT_EQ(receive_message(PREACCEPT), PJ_SUCCESS);
    EXPECT_EQ(receive_message(ACCEPT), PJ_SUCCESS);
    EXPECT_THAT(told_states(), ElementsAre(kCallStateCalling, kCallStatePreacceptReceived, kCallStateAcceptReceived,
                                           kCallStateCallActive));
    // An accept that is repeated must succeed without being told again: the count below stays at
    // 1.
    EXPECT_EQ(receive_message(ACCEPT), PJ_SUCCESS) << "once more";
    EXPECT_EQ(count_events(KO_EVENT_CALL_ACCEPT_RECEIVED), 1U);
    EXPECT_EQ(ctx()->outcome.result, kCallResultConnected);
    // Nobody else was called, so there is no device to send away.
    EXPECT_THAT(sent_tags(), Not(testing::Contains("terminate")));
    EXPECT_TRUE(has_key(0));
}

/// All of them ring.
TEST_F(CalleeAnswers, WithOneOfSeveralDevices)
{
    // In each row 200.0:3@@ is the first called device to accept, whatever order the messages come
    // in. That is why one set of expectations below serves them all.
    const struct {
        const char* description;
        std::vector<std::pair<const char*, const char*>> messages;  ///< with their senders
    } cases[] = {
        {"the one that rang first", {{PREACCEPT, "200.0:3@@"}, {ACCEPT, "200.0:3@@"}}},
        {"another one", {{PREACCEPT, PEER}, {ACCEPT, "200.0:3@@"}}},
        {"the accept overtakes its preaccept", {{ACCEPT, "200.0:3@@"}, {PREACCEPT, "200.0:3@@"}}},
        {"two at once", {{PREACCEPT, PEER}, {ACCEPT, "200.0:3@@"}, {ACCEPT, "200.0:4@@"}}},
        {"two before they rang",
         {{ACCEPT, "200.0:3@@"}, {ACCEPT, "200.0:4@@"}, {PREACCEPT, "200.0:4@@"}, {PREACCEPT, "200.0:3@@"}}},
        {"one that never told that it rings", {{PREACCEPT, PEER}, {ACCEPT, "200.0:3@@"}}},
        {"none told that it rings", {{ACCEPT, "200.0:3@@"}}},
        {"one that was not called answers too",
         {{ACCEPT, "200.0:9@@"}, {PREACCEPT, PEER}, {ACCEPT, "200.0:9@@"}, {ACCEPT, "200.0:3@@"}}},
    };
    for (const auto& [description, messages] : cases) {
        SCOPED_TRACE(description);
        call();
        // The results are not checked, since some rows hold messages that must have no effect,
        // such as the accept of 200.0:9@@, which was not called.
        for (const auto& [message, sender] : messages)
            receive_message(message, sender);
        EXPECT_EQ(ctx()->state, kCallStateCallActive);
        EXPECT_EQ(peer_device(), "200.0:3@@");
        // Index 1 is 200.0:3@@. The key has to follow the choice: with the key of another device
        // the two sides could not read each other.
        EXPECT_TRUE(has_key(1));

        std::vector<std::string> terminates;
        for (const stanza& out : sent())
            if (out.text.starts_with("<terminate"))
                terminates.push_back(out.text);
        // Exactly one terminate goes out, even when 200.0:4@@ accepts as well. It names the
        // devices that lost, and must not name the winner, which would hang up.
        EXPECT_THAT(terminates, ElementsAre(AllOf(HasSubstr("accepted_elsewhere"), HasSubstr("200@"),
                                                  HasSubstr("200.0:4@"), Not(HasSubstr("200.0:3@")))));
        // The next row needs a call of its own, in which no device has been chosen yet.
        ko_call_end(0);
    }
}

/// Only what their device is able to do; that stands in the preaccept.
TEST_F(CalleeAnswers, WithTheirAbilities)
{
    // Unlike PREACCEPT this one has a capability element, and that is the whole difference between
    // the rows "told" and "not told".
    const std::string able =
        "<preaccept call-id='A' call-creator='100.0:1@@'><audio enc='opus' rate='16000'/>"
        "<capability ver='1'>010110</capability></preaccept>";
    // The second row has the preaccept after the accept. It comes too late to change the state,
    // but its capability must still be taken over.
    const struct {
        const char* description;
        std::vector<std::string> messages;
        bool can_switch_to_video;
    } cases[] = {
        {"told", {able, ACCEPT}, true},
        {"told late", {ACCEPT, able}, true},
        {"not told", {PREACCEPT, ACCEPT}, false},
        {"never rang", {ACCEPT}, false},
    };
    for (const auto& [description, messages, can_switch_to_video] : cases) {
        SCOPED_TRACE(description);
        call();
        for (const std::string& message : messages)
            EXPECT_EQ(receive_message(message, PEER), PJ_SUCCESS);
        EXPECT_EQ(ctx()->state, kCallStateCallActive);
        const ko_call_participant* peer = call_get_peer_participant(ctx());
        EXPECT_EQ(peer->info.is_audio_video_switch_supported, can_switch_to_video);
        // PEER answers, and it is the first of the called devices, hence index 0. The chosen
        // device must take over the stream ids of that entry.
        EXPECT_EQ(peer->device.ssrcs.audio.media, peer->devices[0].ssrcs.audio.media) << "else nobody hears it";
        ko_call_end(0);
    }
}

/// Both answer at once, and the one that this side didn't choose has called somebody in.
TEST_F(CalleeAnswers, WithTheDeviceThatTheServiceKnows)
{
    // Builds what the service sends about who is in the call. This user is put in front in each
    // update; the number goes up so that the second update counts as newer.
    const auto update = [](const std::string& number, const std::string& others) {
        const std::string self = "<user jid='100@@' state='connected'><device jid='100.0:1@@'/></user>";
        return receive_message("<group_update call-id='A'><group_info media='audio' transaction-id='" + number + "'>" +
                                   self + others + "</group_info></group_update>",
                               "A@call");
    };
    const std::string peer = "<user jid='200@@' state='connected'><device jid='200.0:4@@'/></user>";
    call();
    // This side settles on 200.0:3@@, while the update below names 200.0:4@@ as the connected
    // device.
    receive_message(ACCEPT, "200.0:3@@");
    // Taken while there are two in the call, so that the same person can be found by jid after the
    // update has added a third.
    const ko_jid* user = call_get_peer_participant(ctx())->user_jid;
    // Makes sent()[0] below the first message that the update causes.
    clear();
    EXPECT_EQ(update("1", peer + "<user jid='300@@' state='receipt'><device jid='300@@'/></user>"), PJ_SUCCESS);
    // The service's choice wins: the device that this side had accepted is sent away, and the
    // participant moves to 200.0:4@@.
    EXPECT_EQ(sent()[0].target, "200.0:3@@");
    EXPECT_THAT(sent()[0].text, HasSubstr("accepted_elsewhere"));
    EXPECT_EQ(call_find_participant(ctx(), user)->info.device_raw_jid, with_user_domain("200.0:4@@"));

    // This side may be such a device, too. Who sent it away has heard of it since.
    receive_message("<terminate call-id='A' reason='accepted_elsewhere'/>", "200.0:4@@");
    // The terminate came from the very device that the call now uses. It must not end the call, as
    // the service still lists that device as connected.
    EXPECT_EQ(update("2", peer), PJ_SUCCESS);
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
}

/// Their packets may come before their accept.
TEST_F(CalleeAnswers, WithSound)
{
    call();
    EXPECT_EQ(receive_message(PREACCEPT, PEER), PJ_SUCCESS);
    // Index 1 is 200.0:3@@, a device that has not even told that it rings. Its sound alone has to
    // be enough to choose it.
    const uint32_t ssrc = call_get_peer_participant(ctx())->devices[1].ssrcs.audio.media;
    // One more than the right id belongs to no stream of that device, so nobody may be chosen yet.
    caller_determine_accepted_callee_id_by_ssrc(ctx(), ssrc + 1);
    EXPECT_EQ(peer_device(), "");
    caller_determine_accepted_callee_id_by_ssrc(ctx(), ssrc);
    EXPECT_EQ(peer_device(), "200.0:3@@");
    // The key is switched along with the device, before the accept is there.
    EXPECT_TRUE(has_key(1));

    // By then the two may have gone over to video, of which it tells nothing.
    {
        const ko_stream_mutex_guard lock;
        // Set by hand in place of a real switch to video. The accept that follows has audio only
        // and must not turn video off again.
        ctx()->video.is_enabled = true;
    }
    EXPECT_EQ(receive_message(ACCEPT, "200.0:3@@"), PJ_SUCCESS);
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
    EXPECT_TRUE(ctx()->video.is_enabled);
}

TEST_F(CalleeAnswers, WithVideoIfTheyHaveTheCodecs)
{
    // It is the peer's dec that counts: all it can decode in the second row is H265, which this
    // side lacks, although enc is vp8 there too. Without a video element there is no codec either.
    const struct {
        std::string video;
        bool has_codec;
    } cases[] = {{"<video dec='VP8' enc='vp8'/>", true}, {"<video dec='H265' enc='vp8'/>", false}, {"", false}};
    for (const auto& [video, has_codec] : cases) {
        SCOPED_TRACE(video);
        clear();
        ASSERT_EQ(start_call("A", {PEER}, true), PJ_SUCCESS);
        // Fixes what this side is able to do, so that the rows don't depend on the codecs found on
        // the machine.
        ctx()->media.codec_mask = KO_VIDEO_CODEC_VP8 | KO_VIDEO_CODEC_H264;
        // This test gets no acknowledgement with relays, so their number is set by hand before
        // reach_relay().
        ctx()->relays.relays.count = 1;
        reach_relay();
        EXPECT_EQ(receive_message(PREACCEPT), PJ_SUCCESS);
        EXPECT_EQ(receive_message("<accept call-id='A'><audio enc='opus' rate='16000'/>" + video + "</accept>"),
                  PJ_SUCCESS);
        EXPECT_EQ(ctx()->state, kCallStateCallActive);
        EXPECT_EQ(ctx()->video.is_enabled, has_codec);
        // The bool counts as 0 or 1: one event if the codecs don't match, none if they do. In both
        // cases the call itself goes on, with sound.
        EXPECT_EQ(count_events(KO_EVENT_VIDEO_CODEC_MISMATCH), !has_codec);
        ko_call_end(0);
    }
}

/// The service may name others by then. Where it hides this side's address, they could as well be the peer's.
TEST_F(CalleeAnswers, WithOtherRelays)
{
    for (const bool is_hidden : {false, true}) {
        // The second round hides the address by turning off direct connections in the settings
        // that come with the acknowledgement.
        call({PEER}, is_hidden ? R"({"options":{"disable_p2p":"1"}})" : "{}");
        std::string accept = ACCEPT + RELAY + "</accept>";
        // ACCEPT is closed already, so its own end tag, 9 characters long, is cut out. The relays
        // then stand inside the element, before the tag added above.
        accept.erase(accept.find("</accept>"), 9);
        // The first match is the end of transaction-id='1', as relay_id comes later in the text.
        // The accept thus names newer relays than the acknowledgement did.
        accept.replace(accept.find("id='1'"), 6, "id='2'");
        EXPECT_EQ(receive_message(PREACCEPT), PJ_SUCCESS);
        EXPECT_EQ(receive_message(accept), PJ_SUCCESS);
        EXPECT_EQ(ctx()->state, kCallStateCallActive);
        // Taken over as usual, the id goes from 1 to 2. With a hidden address the relays of the
        // acknowledgement stay.
        EXPECT_EQ(ctx()->relays.transaction_id, is_hidden ? 1 : 2);
        ko_call_end(0);
    }
}

/// The application may end the call whenever it is told something.
TEST_F(CalleeAnswers, AndTheUserHangsUp)
{
    for (const ko_call_event_id moment : {KO_EVENT_CALL_PREACCEPT_RECEIVED, KO_EVENT_CALL_ACCEPT_RECEIVED}) {
        call();
        // The call ends inside the handler, while the engine is still working on the message that
        // caused the event. What runs after the event must not count on the call.
        set_on_event([moment](ko_call_event_id id) {
            if (id == moment)
                ko_call_end(1);
        });
        receive_message(PREACCEPT, "200.0:3@@");
        // In the first round the call is over before this message comes, so it must also do no
        // harm without one.
        receive_message(ACCEPT, "200.0:3@@");
        // The pool is the call's memory; null shows that the call was really given up and not just
        // marked as ended.
        EXPECT_EQ(ctx()->pool, nullptr);
        EXPECT_EQ(told_states().back(), kCallStateNone);
    }
}

TEST_F(CalleeAnswers, WithoutACommonAudioRate)
{
    // Several devices are called, so one that can't take part must not spoil the call for the
    // others.
    call();
    EXPECT_EQ(receive_message("<preaccept call-id='A'><audio enc='opus' rate='44100'/></preaccept>"), PJ_EINVAL);
    EXPECT_EQ(count_events(KO_EVENT_PROCESSING_PREACCEPT_FAILED), 1U);
    // The failed preaccept leaves the state alone, so the preaccept of 200.0:3@@ can still be
    // handled as the first.
    EXPECT_EQ(ctx()->state, kCallStateCalling);
    EXPECT_EQ(receive_message(PREACCEPT, "200.0:3@@"), PJ_SUCCESS) << "another device has one";
}

TEST_F(CalleeAnswers, ByRejecting)
{
    // A plain reject ends the ringing whichever called device it comes from. "busy" does so from
    // PEER, but from 200.0:3@@ it speaks for that device alone, so the others ring on. With count
    // 5 the four repeats are used up, and the reject is told as one.
    const struct {
        const char* sender;
        const char* attributes;
        bool is_told;
        ko_call_result result;
    } cases[] = {
        {PEER, "", true, kCallResultRejectedByUser},
        {PEER, "reason='busy'", true, kCallResultPeerBusy},
        {"200.0:3@@", "", true, kCallResultRejectedByUser},
        {"200.0:3@@", "reason='busy'", false, kCallResultMissedNoReceipt},
        {PEER, "reason='enc' count='5'", true, kCallResultRejectedE2E},
    };
    for (const auto& [sender, attributes, is_told, result] : cases) {
        SCOPED_TRACE(attributes);
        call();
        EXPECT_EQ(receive_message(reject(attributes), sender), PJ_SUCCESS);
        EXPECT_EQ(count_events(KO_EVENT_CALL_REJECT_RECEIVED), is_told);
        EXPECT_EQ(ctx()->outcome.result, result);
        // The other devices are sent away exactly when the reject counts for the whole user, so
        // the same flag serves for both checks.
        EXPECT_EQ(sent().back().text.find("rejected_elsewhere") != std::string::npos, is_told);
        ko_call_end(0);
    }
}

/// A device that could not read its key may ask for it again, up to four times.
TEST_F(CalleeAnswers, ByAskingForTheOfferAgain)
{
    call();
    // True if this request led to one more try. It clears first, so that the events of earlier
    // requests don't count, and no request may be told as a reject of the call.
    const auto ask = [](int count, const char* device) {
        clear();
        receive_message(reject("reason='enc' count='" + std::to_string(count) + "'"), device);
        EXPECT_EQ(count_events(KO_EVENT_CALL_REJECT_RECEIVED), 0U);
        return count_events(KO_EVENT_CALL_REJECTED_DECRYPTION_FAILURE) == 1;
    };
    EXPECT_TRUE(ask(3, "200.0:3@@"));
    // The count must rise for each device: after 3, neither 2 nor 3 gets the offer again.
    EXPECT_FALSE(ask(2, "200.0:3@@"));
    EXPECT_FALSE(ask(3, "200.0:3@@"));
    // Each device has a count of its own, so 1 is new for 200.0:4@@ even after the 3 of 200.0:3@@.
    EXPECT_TRUE(ask(1, "200.0:4@@"));
    // 4 is higher than the last 3 and still within the limit; 5 would be a reject, as ByRejecting
    // shows.
    EXPECT_TRUE(ask(4, "200.0:3@@"));
    EXPECT_FALSE(ask(1, "200.0:9@@")) << "was never called";
    receive_message(ACCEPT, PEER);
    EXPECT_FALSE(ask(2, PEER)) << "a device has answered";
}

/// Any device of the peer's can write to this one. Only those that were called have a say.
TEST_F(CalleeAnswers, NotWithADeviceThatWasNeverCalled)
{
    call();
    const std::string useless = "<preaccept call-id='A'><audio enc='opus' rate='8000'/></preaccept>";
    // From a called device such rejects and such a terminate would be acted on. From 200.0:9@@
    // they must leave no trace.
    for (const std::string& message :
         {reject("reason='busy'"), reject(""), useless, std::string("<terminate call-id='A'/>")})
        receive_message(message, "200.0:9@@");
    EXPECT_THAT(told_states(), ElementsAre(kCallStateCalling));
    // Neither count can be negative, so a sum of 0 means that both are 0.
    EXPECT_EQ(count_events(KO_EVENT_CALL_REJECT_RECEIVED) + count_events(KO_EVENT_PROCESSING_PREACCEPT_FAILED), 0U);
    // The messages above must not have used up anything that the called devices need in order to
    // answer.
    receive_message(PREACCEPT, PEER);
    receive_message(ACCEPT, PEER);
    EXPECT_EQ(ctx()->state, kCallStateCallActive);
}

/// It may be forged: whoever knows the id can send one, and what comes after it must not be lost.
TEST_F(CalleeAnswers, AfterATerminateThatCameBeforeTheOffersAcknowledgement)
{
    // Messages that come before the acknowledgement are kept with these on, so the terminate is
    // judged after it.
    settings.enable_callee_message_buffer = settings.enable_caller_message_buffer = true;
    const std::string ack = "<ack><user jid='200@@'><device jid='200@@'/></user>" + RELAY + VOIP_SETTINGS + "</ack>";
    // Both rows get the same messages, and the sender decides: a terminate from 300@@ is dropped
    // and the call comes about, one from PEER ends it.
    const struct {
        const char* sender;
        ko_call_state state;
    } cases[] = {{"300@@", kCallStateCallActive}, {PEER, kCallStateNone}};
    for (const auto& [sender, state] : cases) {
        // Both calls have the id A, so a message kept from the first row could otherwise turn up
        // in the second.
        forget_messages();
        ASSERT_EQ(start_call("A"), PJ_SUCCESS);
        receive_message("<terminate call-id='A'/>", sender);
        // Right after the terminate nothing may have happened yet, whoever sent it.
        EXPECT_EQ(ctx()->state, kCallStateCalling);
        receive_ack("offer", ack);
        reach_relay();
        // These stand behind the terminate. For 300@@ they must still get through and make the
        // call active; for PEER they come too late.
        receive_message(PREACCEPT);
        receive_message(ACCEPT);
        EXPECT_EQ(ctx()->state, state) << sender;
        ko_call_end(0);
    }
}

/// Somebody calls this user.
class UserAnswers : public engine_fixture {
protected:
    // Makes a call to somebody look like one from somebody: it is started the usual way, then the
    // side and the state are turned round under the lock. No offer is read here.
    static void be_called()
    {
        clear();
        ASSERT_EQ(start_call("A"), PJ_SUCCESS);
        const ko_stream_mutex_guard lock;
        ctx()->is_caller = false;
        change_call_state(ctx(), kCallStateReceivedCall);
    }
};

TEST_F(UserAnswers, OnAnotherDevice)
{
    constexpr char OTHER[] = "100.0:2@@";
    constexpr char PRIMARY[] = "100@@";
    // The sender decides as much as the message does. An accept counts from this user's other
    // device, not from PEER. A "busy" counts from 100@@ but not from 100.0:2@@, which speaks for
    // itself alone.
    const struct {
        std::string message;
        const char* sender;
        int32_t result;  ///< with which this device stops ringing; 0: it goes on
    } cases[] = {
        {ACCEPT, OTHER, kCallResultAcceptedElsewhere},
        {reject(""), OTHER, kCallResultRejectedElsewhere},
        {reject("reason='busy'"), PRIMARY, kCallResultRejectedElsewhere},
        {reject("reason='busy'"), OTHER, 0},
        {reject("reason='enc' count='1'"), PRIMARY, 0},
        {ACCEPT, PEER, 0},
        {"<terminate call-id='A'/>", "200.0:3@@", 0},
    };
    for (const auto& [message, sender, result] : cases) {
        SCOPED_TRACE(message + " from " + sender);
        int32_t ended_with = 0;
        // The result has to be read during the event, because the call and its outcome are gone
        // when receive_message returns. 0 stays if there was no such event.
        set_on_event([&ended_with](ko_call_event_id id) {
            if (id == KO_EVENT_CALL_TERMINATE_RECEIVED)
                ended_with = ctx()->outcome.result;
        });
        be_called();
        // A message that is passed over is a success too, so this holds for the rows with 0 as
        // well.
        EXPECT_EQ(receive_message(message, sender), PJ_SUCCESS);
        EXPECT_EQ(ended_with, result);
        EXPECT_EQ(ctx()->pool == nullptr, result != 0);
        // The handler refers to ended_with, which lives for one round. It must be gone before the
        // next event comes after that.
        set_on_event(nullptr);
        ko_call_end(0);
    }

    // It is this one that has answered.
    be_called();
    {
        const ko_stream_mutex_guard lock;
        // Once the call is active here, the user's other device has no more say, and its terminate
        // must leave the call alone.
        change_call_state(ctx(), kCallStateCallActive);
    }
    EXPECT_EQ(receive_message("<terminate call-id='A'/>", OTHER), PJ_SUCCESS);
    EXPECT_NE(ctx()->pool, nullptr);
}

TEST_F(UserAnswers, AndTheServiceAcknowledgesIt)
{
    const std::string ack = "<ack><accept call-id='A' call-creator='200@@'/>" + RELAY + VOIP_SETTINGS + "</ack>";
    be_called();
    EXPECT_EQ(receive_ack("accept", ack), PJ_SUCCESS);
    EXPECT_EQ(ctx()->relays.transaction_id, 1);
    // With the relays known, this side goes on to tell the peer how it can be reached.
    EXPECT_EQ(sent_tags().back(), "transport");

    // The same acknowledgement as a refusal: the code 434 becomes a result of its own and is kept
    // next to it for the application.
    EXPECT_EQ(receive_ack("accept", "<ack><error call-id='A' jid='100.0:1@@'/></ack>", 434), PJ_SUCCESS);
    EXPECT_EQ(ctx()->outcome.result, kCallResultCallIsFull);
    EXPECT_EQ(ctx()->outcome.lobby_nack_code, 434U);
    EXPECT_EQ(count_events(KO_EVENT_HANDLE_ACCEPT_ACK_FAILED), 1U);

    // It may come late: the two talk, and one of them asks for video.
    {
        const ko_stream_mutex_guard lock;
        // Puts the call into a later state by hand: active, with video on and the peer's request
        // for video still open.
        change_call_state(ctx(), kCallStateCallActive);
        ctx()->video.is_enabled = true;
        call_get_peer_participant(ctx())->info.video_state = kVideoStateUpgradeRequest;
    }
    // It knows nothing of video. The relays may be taken from it, but video must stay on, and the
    // 1 below shows that no second failure was told.
    receive_ack("accept", ack);
    EXPECT_TRUE(ctx()->video.is_enabled);
    EXPECT_EQ(count_events(KO_EVENT_HANDLE_ACCEPT_ACK_FAILED), 1U);
}

/// On a slow way the service's answer comes when the user has already called somebody else in.
TEST_F(UserAnswers, OrCallsAndAThirdIsCalledInBeforeTheServiceAcknowledgesIt)
{
    // Both sides are tried: with "accept" this user was called, with "offer" he is the caller. The
    // state and the name of the acknowledgement follow from the tag.
    for (const std::string tag : {"accept", "offer"}) {
        be_called();
        {
            const ko_stream_mutex_guard lock;
            ctx()->is_caller = tag == "offer";
            change_call_state(ctx(), ctx()->is_caller ? kCallStateCalling : kCallStateCallActive);
        }
        // From here on there are three in the call, while the acknowledgement was written for two
        // and lists no users.
        ASSERT_EQ(ko_call_invite_to_group_call(participant(test_pool(), "300@@")), PJ_SUCCESS);
        EXPECT_EQ(receive_ack(tag, "<ack><" + tag + " call-id='A'/>" + RELAY + VOIP_SETTINGS + "</ack>"), PJ_SUCCESS);
        // The relays must be taken from it all the same, or the call would have none.
        EXPECT_EQ(ctx()->relays.transaction_id, 1) << tag;
        EXPECT_EQ(count_events(KO_EVENT_HANDLE_ACCEPT_ACK_FAILED) + count_events(KO_EVENT_HANDLE_OFFER_ACK_FAILED), 0U);
        ko_call_end(0);
    }
}

/// Nor do parameters for two come back that the service has replaced since.
TEST_F(UserAnswers, AndAThirdComesAndGoesBeforeTheServiceAcknowledgesIt)
{
    be_called();
    {
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), kCallStateCallActive);
    }
    std::string newer = RELAY + VOIP_SETTINGS;
    // The first match is the transaction id of the relays, so these become the newer ones. The
    // group's own transaction-id in the text below is another number and stays 1.
    newer.replace(newer.find("id='1'"), 6, "id='2'");
    // Puts in a value that can be told from the acknowledgement's empty parameters: if 7 is still
    // there at the end, they didn't replace it.
    newer.replace(newer.find("{}"), 2, R"({"options":{"joining_sound_gap_in_ms":"7"}})");
    const std::string two =
        "<group_info media='audio' transaction-id='1'><user jid='100@@' state='connected'><device jid='100.0:1@@'/>"
        "</user><user jid='200@@' state='connected'><device jid='200@@'/></user></group_info>";
    // Comes from the service, not from the peer. It lists two users again, as if the third had
    // left, and brings the newer relays and settings along.
    ASSERT_EQ(receive_message("<group_update call-id='A'>" + two + newer + "</group_update>", "A@call"), PJ_SUCCESS);
    // This one was sent earlier but arrives later, with transaction id 1 against the 2 that the
    // call already has.
    receive_ack("accept", "<ack><accept call-id='A'/>" + RELAY + VOIP_SETTINGS + "</ack>");
    EXPECT_EQ(ctx()->voip_params->joining_sound_gap_in_ms, 7U);
}

}  // namespace
