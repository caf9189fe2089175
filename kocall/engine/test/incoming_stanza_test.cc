/// Stanzas become records, or are refused.

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include <ko/call_ctx.h>
#include <ko/voip_params.h>
#include <pj/status.h>
#include <testing/test_pool.h>

#include "stanza_text.h"
#include "stanzas/incoming_stanza.h"
#include "stanzas/received_message.h"

namespace {

const std::string AT_USERS = "@" + std::string(KO_SERVICE_USER_DOMAIN);

std::string repeat(int count, const std::string& text)
{
    std::string all;
    for (int i = 0; i < count; i++)
        all += text;
    return all;
}

ko_xmpp_msg_args message_args(const ko_xmpp_element* stanza)
{
    ko_xmpp_msg_args args;
    args.payload = stanza;
    ("123.0:4" + AT_USERS).copy(args.peer_jid_text, sizeof args.peer_jid_text - 1);
    KO_CLIENT_PLATFORMS[3].copy(args.peer_platform, sizeof args.peer_platform);
    std::string(sizeof args.peer_app_version, '7').copy(args.peer_app_version, sizeof args.peer_app_version);
    args.epoch_msec = 1000;
    args.elapsed_msec = 20;
    return args;
}

std::string text_of(const ko_jid* jid)
{
    return jid ? std::string(pj_str_view(jid->text)) : "none";
}

/// Reads a message of that type and hands its record to the check.
template <class Record>
void expect_message(call_message_type type, const std::string& stanza, const std::function<void(const Record&)>& check)
{
    SCOPED_TRACE(stanza);
    test_pool pool;
    received_message message("test");
    ASSERT_EQ(convert_xmpp_msg_to_msg(message_args(stanza_from_text(pool, stanza)), type, &message), PJ_SUCCESS);
    ASSERT_EQ(message.length(), sizeof(Record));
    EXPECT_EQ(message.header()->type, type);
    EXPECT_EQ(text_of(message.header()->target_device_jid), "123:4" + AT_USERS);
    check(static_cast<const Record&>(*message.header()));
}

template <class Record>
void expect_ack(call_message_type type, uint32_t error, const std::string& ack,
                const std::function<void(const Record&)>& check)
{
    SCOPED_TRACE(ack);
    test_pool pool;
    ko_xmpp_ack_args args;
    args.ack = stanza_from_text(pool, ack);
    args.error = error;
    ("123" + AT_USERS).copy(args.peer_jid_text, sizeof args.peer_jid_text - 1);
    received_message message("test");
    ASSERT_EQ(convert_xmpp_ack_to_msg(args, type, &message), PJ_SUCCESS);
    ASSERT_EQ(message.length(), sizeof(Record));
    EXPECT_EQ(message.header()->type, type);
    check(static_cast<const Record&>(*message.header()));
}

const std::string SETTINGS = "<voip_settings uncompressed='1'>\"{}\"</voip_settings>";
const std::string RELAY =
    "<relay call-id='A' transaction-id='6' self_pid='1' peer_pid='2' uuid='0123456789abcdefXYZ' trov_mi_tag_len='4'>"
    "<token>AA</token><token>BBCC</token><key>010203</key>"
    "<hbh_key>\"AQIDBAUGBwgJCgsMDQ4PEBESExQVFhcYGRobHB0e\"</hbh_key>"
    "<te2 relay_id='9' token_id='1' recommended='1'>0A000001 1F90</te2>"
    "<te2 relay_id='9' token_id='1' protocol='1'>20010DB8000000000000000000000001 1F91</te2>"
    "<te2 relay_id='5' token_id='256'>0A000003 1F90</te2>"  // there is no such token
    "<te2 relay_id='4' xtoken_id='0' token_id='-1'>0A000002 1F90</te2></relay>";

void expect_relay(const signaling_relay_info& info)
{
    EXPECT_EQ(info.transaction_id, 6);
    EXPECT_EQ(info.peer_pid, 2);
    EXPECT_EQ(info.ts_log.self_pid, 1);
    EXPECT_STREQ(info.ts_log.uuid, "0123456789abcdef");
    EXPECT_EQ(info.token_count, 2);
    EXPECT_EQ(info.tokens[1].length, 2u);
    EXPECT_EQ(info.tokens[1].data[1], 0xCC);
    EXPECT_EQ(info.mi_key_length, 3u);
    EXPECT_EQ(info.hbh_key_length, 30u);
    EXPECT_EQ(info.hbh_key[29], 30);
    ASSERT_EQ(info.relays.count, 2);
    const relay_entry& relay = info.relays.entries[0];
    EXPECT_EQ(relay.relay_id, 9);
    EXPECT_EQ(relay.token_index, 1);
    EXPECT_EQ(relay.endpoints[kTransportProtocolUDP].ipv4, 0x0100000Au);
    EXPECT_EQ(relay.endpoints[kTransportProtocolTCP].ipv6_port, 0x911F);
    EXPECT_TRUE(info.relays.entries[1].is_xpop);
}

}  // namespace

TEST(IncomingOffer, IsReadWhole)
{
    test_pool pool;
    const ko_xmpp_msg_args args = message_args(stanza_from_text(
        pool, "<offer call-id='A' call-creator='123.0:4@@' joinable='1' group-jid='5-6@" +
                  std::string(KO_SERVICE_GROUP_DOMAIN) +
                  "' scheduled-id='S' device_class='70000x'>"
                  "<audio enc='opus' rate='16000'/><audio enc='opus' rate='8000'/><audio enc='opus' rate='44100'/>"
                  "<video enc='vp8/h.264' dec='H264,VP8' device_orientation='3' screen_width='640'/><video enc='av9'/>"
                  "<te priority='5' portpredicting='1'>0A000001 1F90 20010DB8000000000000000000000001 1F91</te>"
                  "<te priority='5'>0102</te><net medium='2'/><encopt keygen='3'/><enc>" +
                  repeat(32, "4B") +
                  "</enc><capability ver='1'>0104FF</capability><silence reason='privacy'/>"
                  "<metadata peer_abtest_bucket='b'/><uploadfieldstat/><userrate/><client self_bad_asn='1'/>"
                  "<rte>0A000003 1F90</rte>" +
                  SETTINGS + RELAY + "</offer>"));

    auto offer = std::make_unique<offer_message>();
    ASSERT_EQ(convert_xmpp_offer_to_msg(pool, &args, true, offer.get()), PJ_SUCCESS);
    EXPECT_EQ(offer->type, kCallMessageOffer);
    EXPECT_STREQ(offer->call_id, "A");
    EXPECT_EQ(text_of(offer->call_creator), "123:4" + AT_USERS);
    EXPECT_EQ(text_of(offer->target_user_jid), "123" + AT_USERS);
    EXPECT_EQ(offer->audio_rates, KO_AUDIO_RATE_8000 | KO_AUDIO_RATE_16000);
    EXPECT_EQ(offer->candidates.count, 2);
    EXPECT_EQ(offer->candidates.entries[0].address.ipv4, 0x0100000Au);
    EXPECT_EQ(offer->candidates.entries[0].priority, 5);
    EXPECT_EQ(offer->candidates.entries[1].priority, 0);
    EXPECT_EQ(offer->network_medium, kNetworkMediumWifi);
    EXPECT_EQ(offer->peer_platform, 3);
    EXPECT_EQ(offer->peer_app_version, std::string(19, '7'));
    EXPECT_EQ(offer->e2e_key_version, 3);
    EXPECT_EQ(offer->e2e_key_length, 32u);
    EXPECT_EQ(offer->destinations[0].e2e_key[31], 0x4B);
    ASSERT_EQ(offer->video_count, 1u);
    EXPECT_EQ(offer->video[0].codec_scheme, kVideoCodecSchemeVPXH26X);
    EXPECT_STREQ(offer->video[0].vid_dec, "H264,VP8");
    EXPECT_EQ(offer->video[0].screen_width, 640u);
    EXPECT_EQ(offer->capability.length, 3);
    EXPECT_EQ(offer->silence_reason, kSilenceReasonPrivacy);
    EXPECT_STREQ(offer->metadata.test_bucket, "b");
    EXPECT_EQ(offer->fieldstat.user_rating_interval, 86400);
    EXPECT_TRUE(offer->fieldstat.upload_fieldstat && offer->fieldstat.self_bad_asn && offer->is_joinable);
    EXPECT_EQ(offer->voip_params->rte.family, PJ_AF_INET);
    EXPECT_STREQ(offer->scheduled_id, "S");
    EXPECT_TRUE(offer->group_jid);
    EXPECT_EQ(offer->device_class, 4464);
    EXPECT_EQ(offer->elapsed_msec, 20u);
    expect_relay(offer->relay_info);

    auto summary = std::make_unique<offer_message>();
    ASSERT_EQ(convert_xmpp_offer_to_msg(pool, &args, false, summary.get()), PJ_SUCCESS);
    EXPECT_EQ(summary->e2e_key_length, 0u);
}

TEST(IncomingOffer, IsRefusedWhenAPartIsBad)
{
    const std::string user = "<user jid='1@@'><device jid='1@@'/></user>";
    const std::string device = "<device jid='1@@'/>";
    const std::string te = "<te>0A0000011F90</te>";
    struct {
        pj_status_t status;
        std::string parts;
        std::string attributes = {};
    } const cases[] = {
        {PJ_SUCCESS, SETTINGS},
        {PJ_EINVAL, ""},
        {PJ_EINVAL, SETTINGS + SETTINGS},
        {PJ_EINVAL, SETTINGS, "scheduled-id='" + std::string(64, 's') + "'"},
        {PJ_EINVAL, SETTINGS, "group-jid='1@@'"},
        {PJ_EINVAL, SETTINGS, "call-creator='1@elsewhere'"},
        {PJ_EINVAL, SETTINGS + "<silence reason=''/>"},
        {PJ_SUCCESS, SETTINGS + "<silence reason='other'/>"},
        {PJ_EINVAL, SETTINGS + "<enc>" + repeat(33, "00") + "</enc>"},
        {PJ_EINVAL, SETTINGS + "<enc>" + repeat(15, "00") + "</enc>"},
        {PJ_EINVAL, SETTINGS + "<encopt/>"},
        {PJ_EINVAL, SETTINGS + "<capability>01</capability>"},
        {PJ_SUCCESS, SETTINGS + "<capability ver='1'>" + repeat(65, "01") + "</capability>"},
        // Video
        {PJ_EINVAL, SETTINGS + "<video/>"},
        {PJ_SUCCESS, SETTINGS + "<video dec='VP8'/>"},
        {PJ_EINVAL, SETTINGS + repeat(5, "<video enc='vp8'/>")},
        // Addresses and relays
        {PJ_SUCCESS, SETTINGS + repeat(20, te)},
        {PJ_EINVAL, SETTINGS + repeat(21, te)},
        {PJ_SUCCESS, SETTINGS + "<relay>" + repeat(8, "<token/>") + te + "</relay>"},
        {PJ_EINVAL, SETTINGS + "<relay>" + repeat(9, "<token/>") + te + "</relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token>" + repeat(513, "00") + "</token>" + te + "</relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/><te>0102</te></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/>" + te + "<te2>0A0000011F90</te2></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/><te token_id='1'>0A0000011F90</te></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/><te token_id='256'>0A0000011F90</te></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/><te token_id='0' xtoken_id='0'>0A0000011F90</te></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/>" + te + "<key>" + repeat(25, "00") + "</key></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/>" + te + "<hbh_key>\"" + repeat(39, "A") + "\"</hbh_key></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay><token/>" + te + "<hbh_key>\"" + repeat(99, "A") + "\"</hbh_key></relay>"},
        {PJ_EINVAL, SETTINGS + "<relay trov_mi_tag_len='4'><token/>" + te + "</relay>"},
        // Who is in the call
        {PJ_SUCCESS, SETTINGS + "<group_info media='audio'>" + repeat(63, user) + "</group_info>"},
        {PJ_EINVAL, SETTINGS + "<group_info media='audio'>" + repeat(64, user) + "</group_info>"},
        {PJ_EINVAL, SETTINGS + "<group_info media='audio'/>"},
        {PJ_EINVAL, SETTINGS + "<group_info>" + user + "</group_info>"},
        {PJ_EINVAL, SETTINGS + "<group_info media='audio' connected-limit='-1'>" + user + "</group_info>"},
        {PJ_EINVAL,
         SETTINGS + "<group_info media='audio' link-token='" + std::string(23, 't') + "'>" + user + "</group_info>"},
        {PJ_EINVAL, SETTINGS + "<group_info media='audio'>" + user + "<participant jid='2@@'/></group_info>"},
        {PJ_EINVAL, SETTINGS + "<group_info media='audio'><user jid='1@@'/></group_info>"},
        {PJ_SUCCESS, SETTINGS + "<group_info media='audio'><user jid='1@@' error='403'/></group_info>"},
        {PJ_EINVAL,
         SETTINGS + "<group_info media='audio'><user jid='1@@' error='403'>" + device + "</user></group_info>"},
        {PJ_EINVAL,
         SETTINGS + "<group_info media='audio'><user jid='1@@'>" + repeat(6, device) + "</user></group_info>"},
        {PJ_EINVAL, SETTINGS + "<group_info media='audio'><user jid='1@@'><device jid='1@@'><video/></device></user>"
                               "</group_info>"},
    };
    for (const auto& c : cases) {
        test_pool pool;
        const ko_xmpp_msg_args args =
            message_args(stanza_from_text(pool, "<offer call-id='A' " + c.attributes + ">" + c.parts + "</offer>"));
        const auto offer = std::make_unique<offer_message>();
        EXPECT_EQ(convert_xmpp_offer_to_msg(pool, &args, true, offer.get()), c.status) << c.attributes << c.parts;
    }
}

TEST(IncomingMessage, FillsItsRecord)
{
    expect_message<accept_message>(kCallMessageAccept,
                                   "<accept call-id='A'><audio enc='opus' rate='24000'/><video dec='VP8'/>"
                                   "<relaylatency><te latency='33554482' ul_bw='7'>0A0000011F90</te></relaylatency>" +
                                       SETTINGS + RELAY + "</accept>",
                                   [](const accept_message& m) {
                                       EXPECT_EQ(m.audio_rates, KO_AUDIO_RATE_24000);
                                       EXPECT_EQ(m.network_medium, kNetworkMediumNone);
                                       EXPECT_EQ(m.e2e_key_version, KO_E2E_KEY_VERSION);
                                       EXPECT_EQ(m.voip_params_type, kMediaTypeVideo);
                                       EXPECT_EQ(m.relay_latency.latency, 33554482u);
                                       EXPECT_EQ(m.relay_latency.uplink_bandwidth, 7u);
                                       EXPECT_EQ(m.relay_latency.address.port, 0x901F);
                                       expect_relay(m.relay_info);
                                   });
    expect_message<preaccept_message>(
        kCallMessagePreaccept,
        "<preaccept call-id='A'><audio enc='opus' rate='44100'/><encopt keygen='2'/></preaccept>",
        [](const preaccept_message& m) { EXPECT_EQ(m.audio_rates, 0u); });
    expect_message<reject_message>(
        kCallMessageReject, "<reject call-id='A' reason='enc' count='2'><registration>01020304</registration></reject>",
        [](const reject_message& m) {
            EXPECT_EQ(m.count, 2u);
            EXPECT_EQ(m.registration[3], 4);
        });
    expect_message<reject_message>(kCallMessageReject, "<reject call-id='A' reason='busy' count='2'/>",
                                   [](const reject_message& m) { EXPECT_EQ(m.count, 0u); });
    expect_message<terminate_message>(kCallMessageTerminate, "<terminate call-id='A' reason='timeout' joinable='1'/>",
                                      [](const terminate_message& m) {
                                          EXPECT_STREQ(m.reason, "timeout");
                                          EXPECT_TRUE(m.is_joinable);
                                          EXPECT_EQ(m.transaction_id, -1);
                                      });
    expect_message<transport_message>(
        kCallMessageTransport,
        "<transport call-id='A'><net medium='1' protocol='1'/><te priority='1'>0A0000011F90</te></transport>",
        [](const transport_message& m) {
            EXPECT_EQ(m.network_medium, kNetworkMediumCellular);
            EXPECT_EQ(m.protocol, kTransportProtocolTCP);
            EXPECT_EQ(m.candidates.count, 1);
        });
    expect_message<relay_latency_message>(kCallMessageRelayLatency,
                                          "<relaylatency call-id='A' transaction-id='3'><te latency='1'>0102</te>" +
                                              repeat(9, "<te latency='2'>0A0000011F90</te>") + "</relaylatency>",
                                          [](const relay_latency_message& m) {
                                              EXPECT_EQ(m.report.transaction_id, 3);
                                              EXPECT_EQ(m.report.count, 8);
                                              EXPECT_EQ(m.report.entries[0].latency, 2u);
                                          });
    expect_message<interruption_message>(kCallMessageInterruption, "<interruption call-id='A' state='end' type='1'/>",
                                         [](const interruption_message& m) {
                                             EXPECT_FALSE(m.has_begun);
                                             EXPECT_EQ(m.interruption_type, 1);
                                         });
    expect_message<mute_message>(kCallMessageMute, "<mute call-id='A'/>",
                                 [](const mute_message& m) { EXPECT_TRUE(m.is_muted); });
    expect_message<mute_v2_message>(kCallMessageMuteV2, "<mute_v2 call-id='A' mute-state='0'/>",
                                    [](const mute_v2_message& m) {
                                        EXPECT_EQ(m.mute_state, 0);
                                        EXPECT_EQ(m.request_state, 255);
                                    });
    expect_message<video_state_message>(
        kCallMessageVideoState,
        "<video call-id='A' state='3' device_orientation='9' voip_settings='video'><audio rate='8000'/>" + SETTINGS +
            "</video>",
        [](const video_state_message& m) {
            EXPECT_EQ(m.state, kVideoStateUpgradeRequest);
            EXPECT_EQ(m.video.device_orientation, kDeviceOrientationUnknown);
            EXPECT_EQ(m.voip_params_type, kMediaTypeVideo);
            EXPECT_EQ(m.voip_params->audio_rate_mask, KO_AUDIO_RATE_8000);
        });
    expect_message<group_update_message>(
        kCallMessageGroupUpdate,
        "<group_update call-id='A'><group_info media='video' rekey='1' transaction-id='8'>"
        "<participant jid='7.0:2@@' pid='5' state='invited' type='admin'><metadata peer_abtest_bucket='b'/>"
        "</participant></group_info></group_update>",
        [](const group_update_message& m) {
            EXPECT_EQ(m.relay_info.transaction_id, -1);
            EXPECT_FALSE(m.group_info.rekey || m.group_info.has_devices) << "only the service asks for a key";
            ASSERT_EQ(m.group_info.participant_count, 1u);
            const group_participant_info& user = m.group_info.participants[0];
            EXPECT_EQ(text_of(user.jid), "7" + AT_USERS);
            EXPECT_EQ(text_of(user.devices[0].jid), "7:2" + AT_USERS);
            EXPECT_EQ(user.devices[0].pid, 5);
            EXPECT_EQ(user.state, kParticipantStateInvited);
            EXPECT_EQ(user.member_role, 2);
            EXPECT_TRUE(user.metadata.is_present);
        });
    expect_message<rekey_message>(
        kCallMessageReKey, "<enc_rekey call-id='A' transaction-id='4'><enc>" + repeat(16, "01") + "</enc></enc_rekey>",
        [](const rekey_message& m) {
            EXPECT_EQ(m.transaction_id, 4);
            EXPECT_EQ(m.e2e_key_length, 16u);
        });
    expect_message<flow_control_message>(kCallMessageFlowControl, "<flowcontrol call-id='A' bitrate='500'/>",
                                         [](const flow_control_message& m) {
                                             EXPECT_EQ(m.bitrate, 500);
                                             EXPECT_EQ(m.fps, -1);
                                         });
    expect_message<call_relay_message>(kCallMessageCallRelay,
                                       "<call_relay call-id='A'><relay transaction-id='2'><te2>0A0000011F90</te2>"
                                       "<te2>20010DB8000000000000000000000001 1F91</te2></relay></call_relay>",
                                       [](const call_relay_message& m) {
                                           EXPECT_EQ(m.transaction_id, 2);
                                           EXPECT_EQ(m.address.ipv4, 0x0100000Au);
                                           EXPECT_EQ(m.address.ipv6[15], 1);
                                           EXPECT_EQ(m.address.port, 0x911F);
                                       });
    expect_message<screen_share_message>(kCallMessageScreenShare,
                                         "<screen_share call-id='A' screenshare_state='1' version='2'/>",
                                         [](const screen_share_message& m) { EXPECT_EQ(m.version, 2); });
}

TEST(IncomingMessage, IsRefusedWhenItCannotBeRead)
{
    struct {
        std::string stanza;
        pj_status_t status;
    } const cases[] = {
        {"<lobby call-id='A'/>", PJ_ENOTSUP},
        {"<MUTE call-id='A'/>", PJ_ENOTSUP},
        {"<mute/>", PJ_EINVAL},
        {"<mute call-id='" + std::string(64, 'A') + "'/>", PJ_EINVAL},
        {"<accept call-id='A'/>", PJ_EINVAL},
        {"<accept call-id='A'><audio enc='' rate='8000'/><video/></accept>", PJ_EINVAL},
        {"<accept call-id='A'><audio enc='' rate='8000'/><relaylatency/></accept>", PJ_EINVAL},
        {"<accept call-id='A'><audio enc='' rate='8000'/><relaylatency><te/></relaylatency></accept>", PJ_EINVAL},
        {"<accept call-id='A'><audio enc='' rate='8000'/>" + RELAY + RELAY + "</accept>", PJ_EINVAL},
        {"<preaccept call-id='A'><audio rate='8000'/></preaccept>", PJ_EINVAL},
        {"<reject call-id='A' reason='enc'><registration>0102030405</registration></reject>", PJ_EINVAL},
        {"<relaylatency call-id='A'><te latency='1'>0102</te></relaylatency>", PJ_EINVAL},
        {"<relaylatency call-id='A'><te>0A0000011F90</te></relaylatency>", PJ_EINVAL},
        {"<mute_v2 call-id='A' request-state='1' mute-state='0'/>", PJ_EINVAL},
        {"<mute_v2 call-id='A' mute-state='255'/>", PJ_EINVAL},
        {"<video call-id='A'/>", PJ_EINVAL},
        {"<video call-id='A' state='1' voip_settings='audio'/>", PJ_EINVAL},
        {"<notify call-id='A' batterystate='low'/>", PJ_EINVAL},
        {"<group_update call-id='A'/>", PJ_EINVAL},
        {"<enc_rekey call-id='A'/>", PJ_EINVAL},
        {"<enc_rekey call-id='A'><enc/></enc_rekey>", PJ_EINVAL},
        {"<call_relay call-id='A'/>", PJ_EINVAL},
        {"<call_relay call-id='A'><relay><te2/></relay></call_relay>", PJ_EINVAL},
        {"<call_relay call-id='A'><relay>" + repeat(3, "<te2>0A0000011F90</te2>") + "</relay></call_relay>", PJ_EINVAL},
        {"<screen_share call-id='A' version='1'/>", PJ_EINVAL},
    };
    const auto ctx = std::make_unique<ko_call_ctx>();
    for (const auto& c : cases) {
        test_pool pool;
        const ko_xmpp_msg_args args = message_args(stanza_from_text(pool, c.stanza));
        EXPECT_EQ(handle_incoming_xmpp_msg(ctx.get(), &args), c.status) << c.stanza;
    }
}

TEST(IncomingReceipt, NeedsItsCall)
{
    struct {
        std::string stanza;
        pj_status_t status;
    } const cases[] = {
        {"<accept call-id='A' call-creator='1@@'/>", PJ_SUCCESS},
        {"<preaccept/>", PJ_SUCCESS},
        {"<offer/>", PJ_EINVAL},
    };
    const auto ctx = std::make_unique<ko_call_ctx>();
    for (const auto& c : cases) {
        test_pool pool;
        const ko_xmpp_msg_args args = message_args(stanza_from_text(pool, c.stanza));
        EXPECT_EQ(handle_incoming_xmpp_receipt(ctx.get(), &args), c.status) << c.stanza;
    }
}

TEST(IncomingAck, FillsItsRecord)
{
    const std::string participants = "<participant jid='8@@' pid='1'/><participant jid='123.0:2@@' pid='7'/></relay>";
    expect_ack<offer_ack_message>(
        kCallMessageOfferAck, 0,
        "<ack><audio rate='16000'/><user jid='123@@'><device jid='123@@'/><device jid='123.0:2@@'/></user>" +
            RELAY.substr(0, RELAY.size() - 8) + participants + "<voip_settings jid='123.0:2@@'/>" + SETTINGS + "</ack>",
        [](const offer_ack_message& m) {
            expect_relay(m.relay_info);
            EXPECT_EQ(m.voip_params_count, 2u);
            EXPECT_EQ(m.voip_params[0].device_jid_text, "123.0:2" + AT_USERS);
            EXPECT_EQ(m.voip_params[1].audio_rate_mask, KO_AUDIO_RATE_16000);
            EXPECT_EQ(m.peer.device_count, 2u);
            EXPECT_EQ(m.peer.devices[0].pid, KO_NO_PID);
            EXPECT_EQ(m.peer.devices[1].pid, 7);
            EXPECT_EQ(m.errors.count, 0u);
        });
    expect_ack<offer_ack_message>(kCallMessageOfferAck, 0, "<ack>" + RELAY + SETTINGS + "</ack>",
                                  [](const offer_ack_message& m) {
                                      EXPECT_EQ(text_of(m.peer.devices[0].jid), "123:0" + AT_USERS);
                                      EXPECT_EQ(m.peer.devices[0].pid, 2);
                                  });
    expect_ack<offer_ack_message>(kCallMessageOfferAck, 403,
                                  "<ack><error call-id='A' jid='5.0:1@@'/><error jid='6@@' code='404'/></ack>",
                                  [](const offer_ack_message& m) {
                                      EXPECT_EQ(m.error_code, 403u);
                                      ASSERT_EQ(m.errors.count, 2u);
                                      EXPECT_EQ(m.errors.entries[0].code, 403u);
                                      EXPECT_EQ(m.errors.entries[1].code, 404u);
                                      EXPECT_EQ(text_of(m.peer.jid), "5" + AT_USERS);
                                  });
    // More participants with errors than the list holds
    expect_ack<offer_ack_message>(kCallMessageOfferAck, 403,
                                  "<ack><group_info call-id='A' media='audio'>" +
                                      repeat(40, "<user jid='5@@' error='401'/>") + "</group_info></ack>",
                                  [](const offer_ack_message& m) { EXPECT_EQ(m.errors.count, 32u); });

    expect_ack<video_state_ack_message>(
        kCallMessageVideoStateAck, 0, "<ack><video call-id='A'/></ack>",
        [](const video_state_ack_message& m) { EXPECT_EQ(m.voip_params_type, kMediaTypeNone); });
    expect_ack<accept_ack_message>(kCallMessageAcceptAck, 0,
                                   "<ack><accept call-id='A'><video/></accept>" + RELAY + SETTINGS + "</ack>",
                                   [](const accept_ack_message& m) {
                                       EXPECT_EQ(m.voip_params_type, kMediaTypeVideo);
                                       EXPECT_EQ(m.relay_info.peer_pid, 2);
                                   });
    expect_ack<accept_ack_message>(
        kCallMessageAcceptAck, 401, "<ack><error call-id='A' jid='5.0:1@@'/></ack>",
        [](const accept_ack_message& m) { EXPECT_EQ(text_of(m.error_device), "5:1" + AT_USERS); });
    expect_ack<lobby_ack_message>(kCallMessageLobbyAck, 404, "<ack><error call-id='A'/></ack>",
                                  [](const lobby_ack_message& m) { EXPECT_EQ(m.error_code, 404u); });
    expect_ack<link_create_ack_message>(kCallMessageLinkCreateAck, 0,
                                        "<ack><link_create token='T' media='video'/></ack>",
                                        [](const link_create_ack_message& m) {
                                            EXPECT_STREQ(m.link_token, "T");
                                            EXPECT_EQ(m.media_type, kMediaTypeVideo);
                                        });
    expect_ack<link_create_ack_message>(kCallMessageLinkCreateAck, 500, "<ack/>",
                                        [](const link_create_ack_message& m) { EXPECT_EQ(m.error_code, 500u); });
    expect_ack<link_query_ack_message>(
        kCallMessageLinkQueryAck, 0, "<ack><link_query token='T' media='audio' link_creator='5@@'/></ack>",
        [](const link_query_ack_message& m) { EXPECT_EQ(text_of(m.link_creator), "5" + AT_USERS); });
    expect_ack<link_query_ack_message>(kCallMessageLinkQueryAck, 404, "<ack><error token='T'/></ack>",
                                       [](const link_query_ack_message& m) { EXPECT_STREQ(m.link_token, "T"); });
    expect_ack<link_join_ack_message>(
        kCallMessageLinkJoinAck, 0,
        "<ack><group_info call-id='A' call-creator='5@@' media='audio' link-token='T'><participant jid='5@@'/>"
        "</group_info>" +
            SETTINGS + "</ack>",
        [](const link_join_ack_message& m) {
            EXPECT_EQ(text_of(m.call_creator), "5:0" + AT_USERS);
            EXPECT_STREQ(m.group_info.link_token, "T");
        });
    expect_ack<remove_user_ack_message>(
        kCallMessageRemoveUserAck, 0, "<ack><user call-id='A' jid='5.0:1@@'/></ack>",
        [](const remove_user_ack_message& m) { EXPECT_EQ(text_of(m.user_jid), "5" + AT_USERS); });
    expect_ack<error_ack_message>(kCallMessageHeartbeatAck, 404, "<ack><error call-id='A'/></ack>",
                                  [](const error_ack_message& m) { EXPECT_EQ(m.error_code, 404u); });
}

TEST(IncomingAck, IsRefusedOrIgnoredWithoutItsContent)
{
    const std::string error = "<error call-id='A' jid='5@@'/>";
    struct {
        call_message_type type;
        uint32_t error;
        std::string parts;
        pj_status_t status;
    } const cases[] = {
        {kCallMessageOfferAck, 0, "", PJ_EINVAL},
        {kCallMessageOfferAck, 403, RELAY, PJ_EINVAL},
        {kCallMessageOfferAck, 0, RELAY, PJ_EINVAL},
        {kCallMessageOfferAck, 207, error, PJ_EINVAL},
        {kCallMessageOfferAck, 0, RELAY + repeat(6, SETTINGS), PJ_EINVAL},
        {kCallMessageOfferAck, 403, repeat(33, error), PJ_EINVAL},
        {kCallMessageOfferAck, 403, "<error call-id='A'/>", PJ_EINVAL},
        {kCallMessageOfferAck, 403, "<error jid='5@@'/>", PJ_EINVAL},
        {kCallMessageVideoStateAck, 0, "", PJ_EIGNORED},
        {kCallMessageVideoStateAck, 0, "<video call-id='A' voip_settings='video'/>", PJ_EINVAL},
        {kCallMessageAcceptAck, 0, "", PJ_EIGNORED},
        {kCallMessageAcceptAck, 0, "<accept call-id='A'/>", PJ_EINVAL},
        {kCallMessageAcceptAck, 401, "", PJ_EINVAL},
        {kCallMessageLobbyAck, 0, "", PJ_EIGNORED},
        {kCallMessageLobbyAck, 404, "", PJ_EIGNORED},
        {kCallMessageLinkCreateAck, 0, "", PJ_EINVAL},
        {kCallMessageLinkCreateAck, 0, "<link_create token='" + std::string(23, 'T') + "' media='audio'/>", PJ_EINVAL},
        {kCallMessageHeartbeatAck, 0, "", PJ_EIGNORED},
        {kCallMessageHeartbeatAck, 404, "", PJ_EINVAL},
        {kCallMessageLinkQueryAck, 404, "", PJ_EINVAL},
        {kCallMessageLinkQueryAck, 0, "<link_query token='T' media='audio' link_creator=''/>", PJ_EINVAL},
        {kCallMessageLinkJoinAck, 404, "<error token=''/>", PJ_EINVAL},
        {kCallMessageRemoveUserAck, 0, "", PJ_EINVAL},
        {kCallMessageScreenShareAck, 0, error, PJ_EIGNORED},
        {kCallMessageMute, 0, "", PJ_EBUG},
    };
    for (const auto& c : cases) {
        test_pool pool;
        ko_xmpp_ack_args args;
        args.ack = stanza_from_text(pool, "<ack>" + c.parts + "</ack>");
        args.error = c.error;
        ("123" + AT_USERS).copy(args.peer_jid_text, sizeof args.peer_jid_text - 1);
        received_message message("test");
        EXPECT_EQ(convert_xmpp_ack_to_msg(args, c.type, &message), c.status) << c.error << c.parts;
    }
}

TEST(IncomingAck, CountsAsASignOfLifeWhateverItsType)
{
    test_pool pool;
    ko_xmpp_ack_args args;
    args.ack = stanza_from_text(pool, "<ack/>");
    std::string("mute").copy(args.type, sizeof args.type);
    const auto ctx = std::make_unique<ko_call_ctx>();
    EXPECT_EQ(handle_incoming_xmpp_ack(ctx.get(), &args), PJ_SUCCESS);
    EXPECT_NE(ctx->times.last_ack.u64, 0u);

    std::string(sizeof args.type, 'm').copy(args.type, sizeof args.type);
    EXPECT_EQ(handle_incoming_xmpp_ack(ctx.get(), &args), PJ_EINVAL);
}
