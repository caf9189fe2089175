/// Records become stanzas.

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include <pj/status.h>
#include <testing/test_pool.h>

#include "stanza_text.h"
#include "stanzas/incoming_stanza.h"
#include "stanzas/outgoing_stanza.h"
#include "stanzas/received_message.h"

namespace {

// Number 0 leaves the device out of the text: user "5" with 0 is written as "5@@", with 3 as
// "5.0:3@@".
const ko_jid* device(pj_pool_t* pool, std::string_view user, int32_t number)
{
    const ko_jid* jid = nullptr;
    ko_jid_create_device(pool, &jid, user, number);
    return jid;
}

const ko_jid* user(pj_pool_t* pool, std::string_view name)
{
    const ko_jid* jid = nullptr;
    ko_jid_create_user(pool, &jid, name);
    return jid;
}

/// Fills a record; its JIDs are made in the pool.
template <class Record>
using record_filler = std::function<void(Record&, pj_pool_t*)>;

/// Builds the stanza of a message of call "A". Without one, the text stays as it is.
template <class Record>
pj_status_t build(call_message_type type, const record_filler<Record>& fill, std::string* text)
{
    // Lives until the text is made, whereas the record and its JIDs are gone by then. A stanza
    // that borrowed from them, instead of copying into its own pool, would be read after their
    // end.
    test_pool stanza_pool;
    ko_xmpp_element* root = nullptr;
    pj_status_t status = PJ_SUCCESS;
    {
        test_pool record_pool;  // goes before the stanza
        const auto message = std::make_unique<Record>();
        message->type = type;
        message->call_id[0] = 'A';
        message->call_creator = device(record_pool, "1", 2);
        // Runs after the type and header are set, so a filler needs to add only what its case is
        // about and could also replace these.
        fill(*message, record_pool);
        // The size of the record type goes along, which lets a test pass a record too small for
        // its message type.
        status = build_message_stanza(stanza_pool, message.get(), sizeof(Record), &root);
    }
    // A refused message leaves the root null and the caller's text untouched; expect_refused()
    // relies on that to see that nothing was built.
    if (root)
        *text = stanza_to_text(root);
    return status;
}

/// The "*" in the expected text stands for the attributes that tell the call.
template <class Record>
void expect_stanza(call_message_type type, const record_filler<Record>& fill, std::string expected)
{
    // Expected texts without a "*" are compared as they stand. That is how the link messages show
    // that they leave out the call, although build() always sets its id and creator.
    if (const size_t header = expected.find('*'); header != expected.npos)
        expected.replace(header, 1, "call-id='A' call-creator='1.0:2@@'");
    std::string text;
    EXPECT_EQ(build(type, fill, &text), PJ_SUCCESS);
    EXPECT_EQ(text, expected);
}

template <class Record>
void expect_refused(call_message_type type, pj_status_t status, const record_filler<Record>& fill)
{
    // Starts empty, so the text checked below is still empty only if no stanza came out along with
    // the error.
    std::string text;
    EXPECT_EQ(build(type, fill, &text), status) << call_message_type_name(type);
    EXPECT_EQ(text, "");
}

}  // namespace

TEST(OutgoingMessage, IsWrittenAsItWasRead)
{
    // Reading and writing are checked against each other, so attributes and children stand in the
    // order in which they are written. The latency of -5 and the bandwidth of 4000000000 survive
    // only if one is held signed and the other goes beyond 2147483647. Transport, interruption and
    // mute_v2 appear twice to show that absent parts stay absent.
    struct {
        call_message_type type;
        std::string stanza;
    } const cases[] = {
        {kCallMessageAccept,
         "<accept * device_class='9'><audio enc='opus' rate='24000'/>"
         "<video dec='VP8' device_orientation='1' screen_width='640' screen_height='480'/>"
         "<te priority='200' portpredicting='1'>0A0000011F90</te>"
         "<te priority='1'>20010DB80000000000000000000000011F91</te><net medium='2'/><encopt keygen='3'/>"
         "<capability ver='1'>0104FF</capability><metadata peer_abtest_bucket='b'/>"
         "<relaylatency><te latency='33554482' dl_bw='7'>0A0000011F90</te></relaylatency></accept>"},
        {kCallMessagePreaccept,
         "<preaccept *><audio enc='opus' rate='8000'/>"
         "<video enc='vp8/h.264' device_orientation='0' screen_width='0' screen_height='0'/><encopt keygen='2'/>"
         "</preaccept>"},
        {kCallMessageReject, "<reject * count='2' reason='enc'><registration>01020304</registration></reject>"},
        {kCallMessageTerminate, "<terminate * reason='timeout'/>"},
        {kCallMessageTransport,
         "<transport *><te priority='1'>0A0000011F90</te><net medium='1' protocol='1'/></transport>"},
        {kCallMessageTransport, "<transport *><net medium='3'/></transport>"},
        {kCallMessageRelayLatency,
         "<relaylatency * transaction-id='3'><te latency='-5' ul_bw='4000000000'>0A0000011F90</te></relaylatency>"},
        {kCallMessageInterruption, "<interruption * state='begin'/>"},
        {kCallMessageInterruption, "<interruption * state='end' type='1'/>"},
        {kCallMessageVideoState,
         "<video * state='3' device_orientation='2' screen_width='1' screen_height='2' dec='H264' enc_supported='1' "
         "enc='h.264'/>"},
        {kCallMessageNotify, "<notify * batterystate='1'/>"},
        {kCallMessageReKey,
         "<enc_rekey * transaction-id='4'><encopt keygen='2'/><enc "
         "count='0'>01020102010201020102010201020102</enc></enc_rekey>"},
        {kCallMessageFlowControl, "<flowcontrol * transaction-id='1' bitrate='500' width='-1' fps='15'/>"},
        {kCallMessageMuteV2, "<mute_v2 * mute-state='0'/>"},
        {kCallMessageMuteV2, "<mute_v2 * request-state='1'/>"},
        {kCallMessageScreenShare, "<screen_share * screenshare_state='2' version='1'/>"},
    };
    for (const auto& c : cases) {
        test_pool pool;
        std::string stanza = c.stanza;
        // Each case needs its "*": without one, find() returns npos and replace() throws.
        stanza.replace(stanza.find('*'), 1, "call-id='A' call-creator='1.0:2@@'");
        ko_xmpp_msg_args args;
        // The sender differs from the creator, "1", so the creator in the written stanza must come
        // from the payload and not from the peer.
        args.peer_jid = user(pool, "5");
        args.payload = stanza_from_text(pool, stanza);
        received_message message("test");
        ASSERT_EQ(convert_xmpp_msg_to_msg(args, c.type, &message), PJ_SUCCESS) << stanza;

        ko_xmpp_element* written = nullptr;
        // The received message tells its own length, which depends on its type, so the same loop
        // serves every record.
        ASSERT_EQ(build_message_stanza(pool, message.header(), message.length(), &written), PJ_SUCCESS) << stanza;
        EXPECT_EQ(stanza_to_text(written), stanza);
    }
}

TEST(OutgoingOffer, IsWrittenAsItWasRead)
{
    // The closing tag is left off because the two texts end differently: the settings are added
    // for reading, and the written offer must come out without them. The two video elements share
    // one size but stand for different codecs, and each has to survive on its own.
    const std::string stanza =
        "<offer call-id='A' call-creator='1.0:2@@' device_class='7' scheduled-id='S'><audio enc='opus' rate='8000'/>"
        "<audio enc='opus' rate='24000'/><silence reason='scheduled'/>"
        "<video dec='VP8' enc='vp8' device_orientation='1' screen_width='640' screen_height='480'/>"
        "<video enc='h.264' device_orientation='1' screen_width='640' screen_height='480'/>"
        "<te priority='5' portpredicting='1'>0A0000011F90</te><net medium='2'/><capability ver='1'>0104FF</capability>"
        "<enc count='0'>0102030405060708090A0B0C0D0E0F10</enc><encopt keygen='2'/>";
    test_pool pool;
    ko_xmpp_msg_args args;
    args.peer_jid = device(pool, "1", 2);
    args.payload = stanza_from_text(pool, stanza + "<voip_settings/></offer>");  // which the service adds
    // Offers are converted by a function of their own, into a record that the caller provides, and
    // not through received_message.
    const auto offer = std::make_unique<offer_message>();
    ASSERT_EQ(convert_xmpp_offer_to_msg(pool, &args, true, offer.get()), PJ_SUCCESS);

    ko_xmpp_element* written = nullptr;
    ASSERT_EQ(build_message_stanza(pool, offer.get(), sizeof *offer, &written), PJ_SUCCESS);
    EXPECT_EQ(stanza_to_text(written), stanza + "</offer>");
}

TEST(OutgoingOffer, BringsAKeyForEachDevice)
{
    // Two destinations get one element each, with that device's own key. The count of retries is
    // not written in this form, though the first destination has one.
    expect_stanza<offer_message>(
        kCallMessageOffer,
        [](offer_message& m, pj_pool_t* pool) {
            m.uses_own_token = true;
            m.privacy_token = {.data = {0xAB}, .length = 1};
            // Each rate in the mask becomes an audio element of its own, the lowest first.
            m.audio_rates = KO_AUDIO_RATE_8000 | KO_AUDIO_RATE_24000;
            m.device_class = 7;
            m.silence_reason = kSilenceReasonPrivacy;
            m.video_count = 2;
            m.video[0] = {.is_present = true, .codec_scheme = kVideoCodecSchemeVPX, .vid_dec = "VP8"};
            // The decoder is set here too, but only the VP8 element is written with a "dec"
            // attribute; the H.264 one carries just "enc".
            m.video[1] = {.is_present = true, .codec_scheme = kVideoCodecSchemeH26X, .vid_dec = "H264"};
            m.capability = {.version = 1, .length = 2, .bit_mask = {1, 2}};
            // One length holds for the keys of all destinations: with 2, the keys {1, 2} and {3,
            // 4} become 0102 and 0304.
            m.e2e_key_length = 2;
            m.destination_count = 2;
            m.destinations[0] = {.device = device(pool, "5", 0), .e2e_key = {1, 2}, .retry_count = 1};
            m.destinations[1] = {.device = device(pool, "5", 3), .e2e_key = {3, 4}};
            ko_jid_create_group(pool, &m.group_jid, "8");
            m.scheduled_id[0] = 'S';
        },
        "<offer * device_class='7' group-jid='8@" + std::string(KO_SERVICE_GROUP_DOMAIN) +
            "' scheduled-id='S'><privacy>AB</privacy><audio enc='opus' rate='8000'/><audio enc='opus' rate='24000'/>"
            "<silence reason='privacy'/>"
            "<video dec='VP8' enc='vp8' device_orientation='0' screen_width='0' screen_height='0'/>"
            "<video enc='h.264' device_orientation='0' screen_width='0' screen_height='0'/>"
            "<net medium='3'/><capability ver='1'>0102</capability>"
            "<destination><to jid='5@@'><enc>0102</enc></to><to jid='5.0:3@@'><enc>0304</enc></to></destination>"
            "<encopt keygen='2'/></offer>");

    // With no destinations counted, the key of the first slot is written directly into the offer,
    // and there its retry count does appear.
    expect_stanza<offer_message>(
        kCallMessageOffer,
        [](offer_message& m, pj_pool_t*) {
            // A capability of this length is left out of the stanza, while the rest of the offer
            // is still written.
            m.capability = {.version = 1, .length = 65, .bit_mask = {}};
            m.e2e_key_length = 1;
            m.destinations[0].e2e_key[0] = 9;
            m.destinations[0].retry_count = 1;
        },
        "<offer *><net medium='3'/><enc count='1'>09</enc><encopt keygen='2'/></offer>");
}

TEST(OutgoingOffer, NamesTheMembersOfAGroupCall)
{
    // The same member serves both forms, so the difference in the texts comes from has_devices
    // alone.
    const auto fill = [](offer_message& m, pj_pool_t* pool) {
        m.group_info.participant_count = 1;
        group_participant_info& member = m.group_info.participants[0];
        member.jid = user(pool, "5");
        member.privacy_token = {.data = {0xCD}, .length = 1};
        member.device_count = 2;
        member.devices[0].jid = device(pool, "5", 0);
        member.devices[0].vid_dec[0] = 'V';
        member.devices[1].jid = device(pool, "5", 3);
        member.devices[1].capability = {.version = 1, .length = 1, .bit_mask = {1}};
    };
    expect_stanza<offer_message>(
        kCallMessageOffer,
        [&](offer_message& m, pj_pool_t* pool) {
            fill(m, pool);
            // With devices, the member becomes a user that holds one element per device, each with
            // its own video and capability.
            m.group_info.has_devices = true;
        },
        "<offer *><net medium='3'/><group_info><user jid='5@@'><device jid='5@@'><video dec='V'/></device>"
        "<device jid='5.0:3@@'><capability ver='1'>01</capability></device><privacy>CD</privacy></user></group_info>"
        "</offer>");
    // Without devices, the member becomes a single participant. It takes its video from the first
    // device, and the second device with its capability is not written.
    expect_stanza<offer_message>(kCallMessageOffer, fill,
                                 "<offer *><net medium='3'/><group_info><participant jid='5@@'><video dec='V'/>"
                                 "<privacy>CD</privacy></participant></group_info></offer>");
}

TEST(OutgoingMessage, CarriesWhatOnlyTheServiceReads)
{
    // copy() writes no terminator. The text ends properly because make_unique has cleared the
    // record before.
    expect_stanza<reject_message>(
        kCallMessageReject, [](reject_message& m, pj_pool_t*) { std::string("encoder").copy(m.reason, 7); },
        "<reject * count='0' reason='encoder'/>");
    // A duration of -1 counts as unknown and is left out, while the other two are written.
    expect_stanza<terminate_message>(
        kCallMessageTerminate,
        [](terminate_message& m, pj_pool_t* pool) {
            // The list itself is made in the pool as well, since the record keeps only a count and
            // a pointer and is read after the filler has returned.
            m.destinations = {1, pj_pool_new<const ko_jid*>(pool, device(pool, "5", 3))};
            m.call_duration = 3000;
            m.audio_duration = -1;
            m.video_duration = 1000;
        },
        "<terminate * duration='3000' video_duration='1000'><destination><to jid='5.0:3@@'/></destination>"
        "</terminate>");
    // A report with a reason carries just that: neither a transaction id nor an address is written
    // beside it.
    expect_stanza<relay_latency_message>(
        kCallMessageRelayLatency,
        [](relay_latency_message& m, pj_pool_t*) { m.report.reason = kRelayLatencyConnectionError; },
        "<relaylatency * type='connection_error'/>");
    // The size was not set, and unlike in an offer it is then left out rather than written as 0.
    expect_stanza<video_state_message>(
        kCallMessageVideoState, [](video_state_message& m, pj_pool_t*) { m.voip_params_type = kMediaTypeVideo; },
        "<video * state='0' device_orientation='0' voip_settings='video'/>");
    // The record has one key for all devices, unlike an offer with a key for each. Once
    // destinations are counted, the key moves from the message itself into each of them, and its
    // count is dropped.
    expect_stanza<rekey_message>(
        kCallMessageReKey,
        [](rekey_message& m, pj_pool_t* pool) {
            m.e2e_key[0] = 7;
            m.e2e_key_length = 1;
            m.destination_count = 1;
            m.destinations[0] = device(pool, "5", 0);
        },
        "<enc_rekey * transaction-id='0'><encopt keygen='2'/><destination><to jid='5@@'><enc>07</enc></to>"
        "</destination></enc_rekey>");
    expect_stanza<peer_state_message>(
        kCallMessagePeerState,
        [](peer_state_message& m, pj_pool_t* pool) {
            // Milliseconds since the epoch, too large for 32 bits, so the value also shows that it
            // is not cut short on its way into the text.
            m.epoch_msec = 1700000000000;
            m.state = kParticipantStateConnected;
            m.user_jid = user(pool, "5");
        },
        "<peer_state * t='1700000000000'><user state='" +
            std::string(participant_state_name(kParticipantStateConnected)) + "' jid='5@@'/></peer_state>");
    expect_stanza<lobby_message>(
        kCallMessageLobby, [](lobby_message& m, pj_pool_t*) { m.is_query = true; }, "<lobby * query='1'/>");
    // The attribute for the own devices is added to the state and does not replace it.
    expect_stanza<mute_v2_message>(
        kCallMessageMuteV2,
        [](mute_v2_message& m, pj_pool_t*) {
            m.mute_state = 1;
            m.is_for_own_devices = true;
        },
        "<mute_v2 * mute-state='1' broadcast='1'/>");
    expect_stanza<call_message_header>(
        kCallMessageHeartbeat, [](call_message_header&, pj_pool_t*) {}, "<heartbeat */>");
    expect_stanza<remove_user_message>(
        kCallMessageRemoveUser, [](remove_user_message& m, pj_pool_t* pool) { m.user_jid = user(pool, "5"); },
        "<remove_user * jid='5@@'/>");

    // The first of the messages about links. They name no call, so their expected texts have no
    // "*".
    expect_stanza<link_create_message>(
        kCallMessageLinkCreate, [](link_create_message& m, pj_pool_t*) { m.media_type = kMediaTypeAudio; },
        "<link_create media='audio'/>");
    // A media type that was never set is written as "none", not left out.
    expect_stanza<link_query_message>(
        kCallMessageLinkQuery, [](link_query_message& m, pj_pool_t*) { m.link_token[0] = 'T'; },
        "<link_query token='T' media='none'/>");
    expect_stanza<link_join_message>(
        kCallMessageLinkJoin,
        [](link_join_message& m, pj_pool_t*) {
            m.link_token[0] = 'T';
            m.media_type = kMediaTypeVideo;
            m.retry = 1;
            // Of several rates only the highest is written here: 16000 and 48000 give one element
            // with 48000, whereas an offer has one for each rate.
            m.audio_rates = KO_AUDIO_RATE_16000 | KO_AUDIO_RATE_48000;
            // A width without a height makes no size, so neither of them is written.
            m.video = {.is_present = true, .screen_width = 5, .vid_dec = "VP8"};
        },
        "<link_join token='T' media='video' retry='1'><audio enc='opus' rate='48000'/>"
        "<video dec='VP8' device_orientation='0'/><net medium='3'/></link_join>");
}

TEST(OutgoingMessage, IsRefusedWhenItsRecordMakesNone)
{
    // PJ_ENOTSUP is for messages that have no stanza, such as this type or an unknown one like 40.
    // PJ_EBUG is for records that contradict themselves, such as an accept that is no longer than
    // its header.
    expect_refused<mute_message>(kCallMessageMute, PJ_ENOTSUP, [](mute_message&, pj_pool_t*) {});
    expect_refused<call_message_header>(call_message_type{40}, PJ_ENOTSUP, [](call_message_header&, pj_pool_t*) {});
    expect_refused<call_message_header>(kCallMessageAccept, PJ_EBUG, [](call_message_header&, pj_pool_t*) {});

    // One participant is counted but left blank, with neither JID nor device. The offer is refused
    // in the form with devices, and in the next case in the one without.
    expect_refused<offer_message>(kCallMessageOffer, PJ_EBUG, [](offer_message& m, pj_pool_t*) {
        m.e2e_key_length = 32;
        m.group_info.has_devices = true;
        m.group_info.participant_count = 1;
    });
    expect_refused<offer_message>(kCallMessageOffer, PJ_EBUG,
                                  [](offer_message& m, pj_pool_t*) { m.group_info.participant_count = 1; });
    // A destination is counted but its device is null.
    expect_refused<offer_message>(kCallMessageOffer, PJ_EBUG,
                                  [](offer_message& m, pj_pool_t*) { m.destination_count = 1; });
    expect_refused<offer_message>(kCallMessageOffer, PJ_EBUG, [](offer_message& m, pj_pool_t* pool) {
        // Every slot gets a valid device, so an empty one can't be the cause of the refusal. What
        // is left is the count, one more than the array holds, which must be caught before
        // anything is read past its end.
        std::ranges::fill(m.destinations, offer_destination{.device = device(pool, "5", 0)});
        m.destination_count = std::size(m.destinations) + 1;
    });
    expect_refused<rekey_message>(kCallMessageReKey, PJ_EBUG,
                                  [](rekey_message& m, pj_pool_t*) { m.destination_count = 1; });
    // The value is cast because 5 has no text that could be written as the type. The whole message
    // is refused instead of going out without one.
    expect_refused<relay_latency_message>(kCallMessageRelayLatency, PJ_EBUG, [](relay_latency_message& m, pj_pool_t*) {
        m.report.reason = ko_relay_latency_reason{5};
    });

    // A message has to carry either a state or a request. An untouched record has neither, which
    // also shows that an unset state is not 0, since 0 is written as a state of its own.
    expect_refused<mute_v2_message>(kCallMessageMuteV2, PJ_ENOTSUP, [](mute_v2_message&, pj_pool_t*) {});
    // Both are given here, as a mute state of 0 counts as set, and the two exclude each other.
    expect_refused<mute_v2_message>(kCallMessageMuteV2, PJ_ENOTSUP, [](mute_v2_message& m, pj_pool_t*) {
        m.request_state = 1;
        m.mute_state = 0;
    });
}

TEST(SendSignalingMessage, HandsStanzaAndPoolToTheApplication)
{
    // Filled by the callback and read by the loop after the send. The result goes the other way:
    // the loop sets it and the callback returns it.
    struct sent_message {
        pj_pool_t* pool = nullptr;
        ko_xmpp_element* stanza = nullptr;
        std::string text;  ///< call, target and stanza
        int result = 0;
    };
    ASSERT_EQ(voip_init(), PJ_SUCCESS);
    ko_call_callbacks callbacks;
    // The lambda captures nothing and gets its state through user_data. It makes the text at once,
    // because the stanza can be relied on after the return only if the application has taken the
    // pool.
    callbacks.signaling = [](pj_pool_t* pool, const char* call_id, const ko_jid* target, ko_xmpp_element* stanza,
                             void* user_data) {
        auto* sent = static_cast<sent_message*>(user_data);
        sent->pool = pool;
        sent->stanza = stanza;
        sent->text = std::string(call_id) + " " + target->text.ptr + " " + stanza_to_text(stanza);
        return sent->result;
    };
    // Without takes_pool the callback gets a null pool. With it the pool is the application's,
    // even if the callback fails: a result of 5 becomes PJ_EUNKNOWN, but the pool remains to be
    // released. A target that can't be understood fails before the callback is reached, so the
    // text stays empty.
    struct {
        std::string target;
        bool takes_pool;
        int result;
        pj_status_t status;
        std::string text;
    } const cases[] = {
        {"A@call", false, 0, PJ_SUCCESS, "A A@call <heartbeat call-id='A'/>"},
        {"A@call", true, 0, PJ_SUCCESS, "A A@call <heartbeat call-id='A'/>"},
        {"A@call", true, 5, PJ_EUNKNOWN, "A A@call <heartbeat call-id='A'/>"},
        {"A@elsewhere", true, 0, PJ_EUNKNOWN, ""},
    };
    for (const auto& c : cases) {
        // New for each case, so a callback that is not called leaves the text empty and the pool
        // null.
        sent_message sent;
        sent.result = c.result;
        callbacks.signaling_user_data = &sent;
        callbacks.signaling_takes_pool = c.takes_pool;
        call_message_header message{.type = kCallMessageHeartbeat, .call_id = "A"};
        // copy() adds no terminator, so the last byte is left as the initialiser set it.
        c.target.copy(message.target_jid_text, sizeof message.target_jid_text - 1);

        EXPECT_EQ(send_signaling_message(callbacks, &message, sizeof message), c.status) << c.target;
        EXPECT_EQ(sent.text, c.text);
        EXPECT_EQ(sent.pool != nullptr, c.takes_pool && !c.text.empty());
        if (sent.pool) {
            // Reads the stanza again after the send has returned, which works only if the engine
            // has not released the pool it handed over.
            EXPECT_EQ(stanza_to_text(sent.stanza), "<heartbeat call-id='A'/>");
            // The test plays the application here and so has to release the pool itself.
            pj_pool_release(sent.pool);
        }
    }

    const call_message_header message{.type = kCallMessageHeartbeat};
    // A length one byte short of the header is refused before the message is looked at any
    // further.
    EXPECT_EQ(send_signaling_message(callbacks, &message, sizeof message - 1), PJ_EBUG);
    // With no callback set there is nobody to send it, which is told as PJ_EBUG and not as the
    // PJ_EUNKNOWN of a failed send.
    EXPECT_EQ(send_signaling_message({}, &message, sizeof message), PJ_EBUG);
}
