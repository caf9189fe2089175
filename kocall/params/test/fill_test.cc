/// From a parameter set to the record.

#include "voip_param_fill.h"

#include <cstring>
#include <memory>
#include <string>

#include <gmock/gmock.h>

#include <ko/voip_param_registry.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <testing/test_pool.h>

#include "voip_param_reader.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Checks what a parameter set does to the record, from JSON text to single fields. The helper
// parses a text, fills a fresh record and returns it for comparison with worked-out values. The
// cases cover number conversion, limits, fields that depend on each other, packed tables, long
// texts and the caps on rules. The pool belongs to the fixture, so what the fill takes from it
// lasts while a test reads the record.
class VoipParamFill : public testing::Test {
protected:
    std::unique_ptr<ko_voip_params> filled(std::string_view text)
    {
        voip_param_deserializer set;
        // ASSERT_TRUE can't stand here, as it returns without a value. A failed parse is reported
        // and the fill still runs.
        EXPECT_TRUE(set.parse(pool_.factory(), text));
        auto params = std::make_unique<ko_voip_params>();
        fill_voip_params(pool_, set, params.get());
        return params;
    }

    test_pool pool_;
};

struct field_case {
    const char* set;
    const char* field;
    // A double holds an int32_t, uint32_t or float exactly, so no tolerance is needed. Expected
    // fractions may need the `f` suffix: 0.01 as a double differs from 0.01f.
    double (*value)(const ko_voip_params&);
    double expected;
};

// Gives two initializers, the field's text and its reader. A lambda turns into a function pointer
// only if it captures nothing.
#define FIELD(field) #field, [](const ko_voip_params& params) { return static_cast<double>(params.field); }

// Whole numbers wrap to the width of their field: 70000 gives 70000 - 65536 = 4464, and 300 gives
// 300 - 256 = 44. A text that can't be read, such as "seven", leaves the field alone. In a list
// "*" skips a place: "*,5" sets the second and leaves the third at 3540000. A final b marks a
// binary number, so "101b" is 5.
TEST_F(VoipParamFill, TakesOverTheFieldsOfEveryObject)
{
    // Some rows expect values that the set doesn't hold as such. `reserve_trov_in_vid_enc_mtu`
    // follows `enable_trov_sfu` unless the set gives it, and given alone it stays 0. An
    // off-threshold of 15 is over the echo threshold of 10 and is dropped, while 8 is kept. Values
    // out of range are replaced: a bitrate of 1 becomes 6000, a prefetch delay of 2000 becomes
    // 1500 and 200000 cached packets become 2000.
    const field_case cases[] = {
        {R"({"options": {"cng": "0"}})", FIELD(enable_cng), 0},
        {R"({"options": {"audio_level_capacity": "50"}})", FIELD(media.audio_level_history_param.capacity), 50},
        {R"({"options": {"udp_pref_max_port": "70000"}})", FIELD(media.tp.ko_asock_cfg.udp_pref_max_port), 4464},
        {R"({"options": {"fc_proto": "seven"}})", FIELD(fc_proto), 1},
        {R"({"options": {"connected_lonely_state_timer_intervals_ms": "*,5"}})",
         FIELD(connected_lonely_state_timer_intervals_ms[1]), 5},
        {R"({"options": {"connected_lonely_state_timer_intervals_ms": "*,5"}})",
         FIELD(connected_lonely_state_timer_intervals_ms[2]), 3540000},
        {R"({"traffic_shaper": {"min_spacing": "5"}})", FIELD(media.traffic_shaper.min_packet_spacing), 5},
        {R"({"transport_splitter": {"get_transport_stats": "True"}})",
         FIELD(media.transport_splitter.get_transport_stats), 1},
        {R"({"transport_srtp": {"old_key_valid_threshold": "0x20"}})",
         FIELD(media.transport_srtp.old_key_valid_threshold), 32},
        {R"({"init_bwe": {"his_bitrate_multiplier": "0.5"}})", FIELD(media.init_bwe.his_bitrate_multiplier), 0.5},
        {R"({"history_based_bwe": {"enabled": "TRUE"}})", FIELD(history_based_bwe.enabled), 1},
        {R"({"history_storage": {"max_redial_interval": "7"}})", FIELD(media.history_storage.max_redial_interval), 7},
        {R"({"fs": {"self_row_sampling_rate": "101b"}})", FIELD(fs_config.self_row_sampling_rate), 5},
        {R"({"encode": {"fec": "0"}})", FIELD(media.encode.enable_fec), 0},
        {R"({"encode": {"fec": "0"}})", FIELD(media.decode.enable_fec), 1},
        {R"({"decode": {"gain": "-3"}})", FIELD(media.decode.decoder_gain), -3},
        {R"({"re": {"tcp_relay_bind_retries": "3"}})", FIELD(re.relay_bind_params[1].max_bind_retries), 3},
        {R"({"re": {"tcp_relay_bind_retries": "3"}})", FIELD(re.relay_bind_params[0].max_bind_retries), 8},
        {R"({"xor_cipher": {"p1": "9"}})", FIELD(xor_cipher.p1), 9},
        {R"({"bwe": {"sbwe_dec_ratio": "40"}})", FIELD(media.bwe.sender_bwe_params.sender_side_rate_decrease_factor),
         40},
        {R"({"vid_driver": {"encoder_h264_profile": "66"}})", FIELD(media.vid_driver.profile), 66},
        {R"({"rc": {"fpp": "300"}})", FIELD(media.rc.frames_per_packet), 44},
        {R"({"rc": {"dtx": "1"}})", FIELD(media.rc.init_bitrate), 28500},
        {R"({"vid_rc": {"codec_type": "hevc"}})", FIELD(media.vid_rc.codec_type), 8},
        // One key, two fields.
        {R"({"vid_rc": {"vpx_max_width": "1280"}})", FIELD(media.vid_rc.encoder_param.unread_vpx_max_width), 1280},
        {R"({"vid_rc": {"vpx_max_width": "1280"}})", FIELD(media.vid_rc.decoder_param.unread_vpx_max_width), 1280},
        {R"({"ns": {"speaker_mode_policy": "3"}})", FIELD(media.ns.unread_speaker_mode_policy), 3},
        {R"({"ns": {"speaker_mode_policy": "3"}})", FIELD(media.ns.hybrid_route_policy.speaker), 3},
        // Smoothing factors have a lower bound, but 0 stays.
        {R"({"options": {"rtcp_rtt_min_ema_alpha": "-1"}})", FIELD(media.rtcp.rtt_min_ema_alpha), 0.01f},
        {R"({"sfu": {"rtt_min_ema_alpha": "0.001"}})", FIELD(media.sfu.mcs_params.rtt_min_ema_alpha), 0.01f},
        {R"({"sfu": {"rtt_min_ema_alpha": "0"}})", FIELD(media.sfu.mcs_params.rtt_min_ema_alpha), 0},
        // Group calls: fields that depend on each other.
        {R"({"sfu": {"enable_trov_sfu": "1"}})", FIELD(media.sfu.reserve_trov_in_vid_enc_mtu), 1},
        {R"({"sfu": {"reserve_trov_in_vid_enc_mtu": "1"}})", FIELD(media.sfu.reserve_trov_in_vid_enc_mtu), 0},
        {R"({"sfu": {"enable_trov_sfu": "1", "reserve_trov_in_vid_enc_mtu": "0"}})",
         FIELD(media.sfu.reserve_trov_in_vid_enc_mtu), 0},
        {R"({"sfu": {"enable_trov_sfu_simulcast": "1"}})", FIELD(media.sfu.enable_trov_sfu_simulcast), 0},
        {R"({"sfu": {"enable_trov_sfu_simulcast": "1"}})",
         FIELD(media.sfu.brc_params.video_bwa_params.simulcast_enabled), 1},
        {R"({"sfu": {"enable_downlink_video_disabling": "2", "enable_uplink_video_disabling": "1"}})",
         FIELD(media.sfu.brc_params.video_bwa_params.video_disabling_params.enable_uplink_video_disabling), 3},
        {R"({"sfu": {"rx_pkt_cache_capacity": "2"}})", FIELD(media.sfu.rx_pkt_cache_capacity), 3},
        {R"({"sfu": {"vid_bwa_alg": "Speak_First"}})", FIELD(media.sfu.brc_params.video_bwa_params.video_bwa_scheme),
         1},
        // Echo cancelling: two algorithms are refused, and an off-threshold must fit.
        {R"({"aec": {"algorithm": "aec", "mode": "1"}})", FIELD(media.aec.enable), 1},
        {R"({"aec": {"algorithm": "aec", "mode": "1"}})", FIELD(media.aec.aec_nlp_mode), 1},
        {R"({"aec": {"algorithm": "aec_v3", "mode": "1"}})", FIELD(media.aec.aec_nlp_mode), 2},
        {R"({"aec": {"algorithm": "aecm"}})", FIELD(media.aec.enable), 0},
        {R"({"aec": {"algorithm": "aecm"}})", FIELD(media.aec.ec_type), 0},
        {R"({"aec": {"ec_threshold": "10", "ec_off_threshold": "15"}})", FIELD(media.aec.echo_off_threshold), 0},
        {R"({"aec": {"ec_threshold": "10", "ec_off_threshold": "8"}})", FIELD(media.aec.echo_off_threshold), 8},
        // Numbers that would hang a call, silence it or take all memory.
        {R"({"re": {"num_tcp_binds_in_a_burst": "4294967295"}})", FIELD(re.relay_bind_params[1].num_binds_in_a_burst),
         10},
        {R"({"options": {"tx_cache_size_pkts": "200000"}})", FIELD(media.tp.tx_cache_size_pkts), 2000},
        {R"({"options": {"max_streams_to_mix_grp_call": "0"}})", FIELD(media.max_streams_to_mix_grp_call), 2},
        {R"({"options": {"jb_prefetch_delay": "2000"}})", FIELD(media.jb.jb_prefetch_delay), 1500},
        {R"({"encode": {"bitrate": "1"}})", FIELD(media.encode.bitrate), 6000},
        {R"({"vid_rc": {"min_packets_per_frame": "-1"}})", FIELD(media.vid_rc.encoder_param.min_packets_per_frame), 16},
        {R"({"agc": {"agc_use_webrtc_m89": "1"}})", FIELD(media.agc.use_webrtc_m89), 0},
        {R"({"ns": {"ns_use_webrtc_m89": "2"}})", FIELD(media.ns.use_webrtc_m89), 2},
    };
    // Each row fills a record of its own, so one set can't affect the next. The temporary record
    // lives until the comparison is over, so `value` may read it.
    for (const field_case& test : cases)
        EXPECT_EQ(test.value(*filled(test.set)), test.expected) << test.set << " " << test.field;
}

TEST_F(VoipParamFill, LeavesAllDefaultsWhenTheSetIsEmpty)
{
    const auto defaults = std::make_unique<ko_voip_params>();
    const auto params = std::make_unique<ko_voip_params>();
    // Construction may leave padding bytes with any content. Copying all bytes makes them alike,
    // so that the comparison below can only fail on what the fill changes.
    std::memcpy(params.get(), defaults.get(), sizeof(ko_voip_params));

    voip_param_deserializer set;
    ASSERT_TRUE(set.parse(pool_.factory(), "{}"));
    fill_voip_params(pool_, set, params.get());
    EXPECT_EQ(std::memcmp(params.get(), defaults.get(), sizeof(ko_voip_params)), 0);
}

/// Several sections have fields of the same name.
TEST_F(VoipParamFill, TellsWhichValueItCouldNotRead)
{
    // Static, because a lambda that captures can't become a log function.
    static std::string logged;
    const pj_log_func writer_before = pj_log_get_log_func();
    pj_log_set_log_func([](int, const char* text, int) { logged += text; });
    filled(R"({"rc": {"init_bitrate": "low"}, "vid_rc": {"init_bitrate": "high"}})");
    pj_log_set_log_func(writer_before);
    EXPECT_THAT(logged, HasSubstr("Parameter rc.init_bitrate conversion fails"));
    EXPECT_THAT(logged, HasSubstr("Parameter vid_rc.init_bitrate conversion fails"));
}

// Digits are unpacked from the low end. 0x12345678 yields a value per hexadecimal digit, times
// 512: 8 * 512 = 4096 first and 2 * 512 = 1024 last, with the 1 left over as there are seven
// places.
TEST_F(VoipParamFill, UnpacksNetworkHealthTables)
{
    const auto params = filled(R"({"options": {"net_health_stay_time_ms_packed": "0x12345678",
                                               "net_health_max_ping_latency_2_packed": "0x0D193264",
                                               "net_health_max_ping_loss_2_packed": "0x347F"}})");
    const ko_transport_params& tp = params->media.tp;
    EXPECT_THAT(tp.net_health_stay_time_ms, ElementsAre(4096, 3584, 3072, 2560, 2048, 1536, 1024));
    // Here each byte counts, times 8, from the fourth place on: 0x64 is 100 and gives 800, 0x32
    // gives 400, 0x19 gives 200 and 0x0D gives 104.
    EXPECT_THAT(tp.net_health_max_ping_latency_2, ElementsAre(0, 0, 0, 800, 400, 200, 104));
    // Bytes again, now as parts of 256: 0x7F gives 127 / 256 = 0.49609375 and 0x34 gives 52 / 256
    // = 0.203125. The absent upper bytes give 0.
    EXPECT_THAT(tp.net_health_max_ping_loss_2, ElementsAre(0, 0, 0, 0.49609375f, 0.203125f, 0, 0));
}

TEST_F(VoipParamFill, KeepsTextsOfAnyLength)
{
    const std::string configs(3000, 'x');
    const auto params = filled(R"({"test": {"name": ")" + configs + R"("}, "vid_rc": {"openh264_param_configs": ")" +
                               configs + R"("}, "options": {"tx_net_cond_params_in_json": "loss=3"}})");
    // A text in the record itself is cut to its 128 bytes, the last one for the zero; the text
    // behind a pointer keeps all 3000.
    EXPECT_EQ(params->abtest_bucket, std::string(127, 'x'));
    EXPECT_EQ(params->media.vid_rc.encoder_param.openh264.openh264_param_configs, configs);
    EXPECT_STREQ(params->tx_net_cond_params_in_json, "loss=3");
    EXPECT_EQ(params->rx_net_cond_params_in_json, nullptr);
}

TEST_F(VoipParamFill, CutsRulesToTheirLimits)
{
    // Twenty values that a rule may set and one that it may not, the last places first.
    std::string element = R"({"cond_range_rtt": "*,300", "enable_audio_piggyback_feature": "0")";
    const auto fields = get_voip_param_registry()->rc;
    // The keys go in from place 20 down to 1, so the ascending indexes below come from the table
    // and not from the set.
    for (int place = 20; place > 0; place--)
        element += std::string(", \"") + fields[place].key + "\": \"1\"";
    element += "}";

    std::string set = "{\"rc_dyn\": [" + element;
    for (int i = 1; i < 70; i++)
        set += R"(, {"fpp": "2"})";
    set += R"(], "vid_rc_dyn": [{"fr_min_init_bitrate_bps": "200000", "npsi_enabled": "1"}]})";

    const auto params = filled(set);
    const ko_media_params& media = params->media;
    EXPECT_EQ(media.rc_dyn_count, 64);
    const rc_dyn_rule& rule = media.rc_dyn[0];
    // "*" leaves the lower end at -1, the value that an absent condition has too, as the next line
    // shows.
    EXPECT_THAT(rule.conds.cond_range_rtt, ElementsAre(-1, 300));
    EXPECT_EQ(rule.conds.cond_net_medium, -1);
    // Places 17 to 20 no longer fit. A wrong count must end the test, as the loop reads 16 items.
    ASSERT_EQ(rule.item_count, 16);
    for (int i = 0; i < 16; i++)
        EXPECT_EQ(rule.items[i].index, i + 1);
    EXPECT_EQ(rule.items[2].size, 1);
    // Item 2 is place 3, the one-byte `frames_per_packet`; the other bytes of the value stay 0.
    EXPECT_THAT(rule.items[2].value, ElementsAre(1, 0, 0, 0));
    EXPECT_EQ(media.rc_dyn[63].item_count, 1);

    // One key sets two fields in rules, too.
    EXPECT_EQ(media.vid_rc_dyn_count, 1);
    ASSERT_EQ(media.vid_rc_dyn[0].item_count, 2);
    EXPECT_EQ(media.vid_rc_dyn[0].items[0].index, 400);
    EXPECT_EQ(media.vid_rc_dyn[0].items[1].index, 401);
}

}  // namespace
