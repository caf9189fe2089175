// The rate of the own voice: what it is made of, and how a number from the peer reaches the codec.

#include <cstring>
#include <string_view>

#include <gmock/gmock.h>

#include <ko/voip_param_registry.h>
#include <ko/voip_params.h>
#include <pj/status.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rate_control_state.h>

#include "pjmedia/streams/test/audio_call.h"

namespace {

/// A peer that tells whatever estimate the test wants.
struct told_estimate : rbwe {
    // May change at any time during a call; the next question gets the new number.
    uint32_t bitrate = 0;
    // Handed to whoever attaches, so all streams share this one record.
    rbwe_stream stream;

    told_estimate()
    {
        // Static, because the stream keeps a pointer to it. All its functions are null, and calls
        // to such functions do nothing.
        static constexpr rbwe_stream_op TAKES_NOTHING;
        op = &OPERATIONS;
        stream.op = &TAKES_NOTHING;
    }
    // The casts need the complete class, which they have inside a member function. The functions
    // not set here stay null.
    static constexpr rbwe_op make_operations()
    {
        rbwe_op operations;
        operations.get_estimate = [](rbwe* bwe) { return static_cast<told_estimate*>(bwe)->bitrate; };
        operations.attach_stream = [](rbwe* bwe, uint32_t, bool) { return &static_cast<told_estimate*>(bwe)->stream; };
        return operations;
    }
    static const rbwe_op OPERATIONS;
};
// Defined out here because a constexpr function of a class can't be evaluated for a constant
// before the class is complete.
const rbwe_op told_estimate::OPERATIONS = told_estimate::make_operations();

/// Alice's side of a call between two, or of one among three.
class VoiceRates : public testing::Test {
protected:
    VoiceRates()
    {
        // Set before the call begins, so that Bob's side has the estimator from its start. What it
        // answers travels to Alice in Bob's reports.
        talk.bob.receive_bwe = &estimate;
        talk.begin();
        call.add("100@@", 0).media.audio_stream = talk.alice.own;
        add_peer("200@@", 1, talk.alice.other);
    }

    void add_peer(const char* jid_text, uint16_t pid, pjmedia_stream* stream)
    {
        simulated_participant& peer = call.add(jid_text, pid);
        // The pid doubles as SSRC, which keeps the peers apart.
        peer.ssrcs.audio.media = pid;
        peer.media.audio_stream = stream;
    }
    /// What Alice knows of the first peer.
    pjmedia_rtcp_stat& told() { return talk.alice.session.stat; }

    // A copy: tests hand it to the functions under test as the settings to fill in, and can
    // compare it with a fresh one afterwards.
    pjmedia_codec_param codec() const { return *pjmedia_stream_get_codec_param(talk.alice.own); }
    // Asks the encoder itself and not the stream's parameters, so it shows what has really arrived
    // there.
    uint32_t coded_bitrate()
    {
        pjmedia_codec_stat stat;
        EXPECT_EQ(pjmedia_stream_get_codec_stat(talk.alice.own, PJMEDIA_DIR_ENCODING, &stat), PJ_SUCCESS);
        return stat.enc.cur_bitrate;
    }

    // Declared before the talk, which points to it, and so destroyed after it.
    told_estimate estimate;
    test_talk talk;
    simulated_call& call = talk.call;
    ko_media_params& params = call.params->media;
    ko_system_context* context = &call.context;
};

running_stat rtt_of(int32_t msec)
{
    // Without a sample the statistic stays empty, which stands for a round trip that is not known.
    // Samples are in microseconds: 80 ms are added as 80,000.
    running_stat rtt;
    if (msec)
        running_stat_add(&rtt, msec * 1000);
    return rtt;
}

TEST_F(VoiceRates, FollowWhatThePeerCanReceive)
{
    ko_rate_control_init(context, talk.alice.own, false);
    // What is told is cut to whole thousands and kept between 6,000 and 25,000: 12,345 gives
    // 12,000 and 3,000 gives 6,000. The last row repeats the first, to see the rate climb again
    // after low ones.
    for (const auto& [told_bitrate, coded] : std::initializer_list<std::pair<uint32_t, uint32_t>>{
             {60'000, 25'000}, {12'345, 12'000}, {3'000, 6'000}, {18'200, 18'000}, {60'000, 25'000}}) {
        estimate.bitrate = told_bitrate;
        talk.run(12'000);  // until the next report but one
        // Shows that the number came over the wire; without it the checks below would mean
        // nothing, so the test ends here.
        ASSERT_EQ(told().peer.rx_estimate, told_bitrate);
        process_audio_rtcp_rr(context, 1, false);
        EXPECT_EQ(coded_bitrate(), coded) << told_bitrate;

        // Differs from each rate in the table, so the encoder must really have changed.
        told().peer.rx_estimate = 9'000;  // as an estimate between two reports
        process_rtcp_remb(context, 1, false);
        EXPECT_EQ(coded_bitrate(), 9'000);
    }
}

TEST_F(VoiceRates, ComeFromTheEstimateAndFromWhatElseIsKnown)
{
    // The order of the rows counts, as the call keeps its last target. An estimate of 0 gives
    // 25,000 in the first row, but 6,000 after the row that went down to 6,000. A wish lifts the
    // target from 8,000 to 16,000, but with the parameter set in the next row it is a limit and
    // lowers 20,000 to 10,000. Saving data counts on a cellular network only.
    const struct {
        const char* what;
        void (*set)(simulated_call&);
        uint32_t estimate;
        uint32_t wish;
        int32_t rtt_ms;
        uint32_t target;
    } cases[] = {
        {"nothing is known yet", [](simulated_call&) {}, 0, 0, 0, 25'000},
        {"more than enough", [](simulated_call&) {}, 57'800, 0, 0, 25'000},
        {"whole thousands", [](simulated_call&) {}, 8'400, 0, 0, 8'000},
        {"not below the codec's least", [](simulated_call&) {}, 900, 0, 0, 6'000},
        {"the estimate is gone", [](simulated_call&) {}, 0, 0, 0, 6'000},
        {"a long way", [](simulated_call& c) { c.params->media.rc.ratecontrol_maxrtt = 800; }, 57'800, 0, 900, 6'000},
        {"not that long", [](simulated_call& c) { c.params->media.rc.ratecontrol_maxrtt = 800; }, 57'800, 0, 790,
         25'000},
        {"an older peer wants at least so much", [](simulated_call&) {}, 8'000, 16'000, 0, 16'000},
        {"a peer wants at most so much",
         [](simulated_call& c) { c.params->media.rtcp.fix_audio_low_data_mode_receiver_device = true; }, 20'000, 10'000,
         0, 10'000},
        {"the user saves data",
         [](simulated_call& c) {
             c.params->media.rc.low_data_usage = true;
             c.network_medium = kNetworkMediumCellular;
         },
         57'800, 0, 0, 16'000},
        {"but not here", [](simulated_call& c) { c.params->media.rc.low_data_usage = true; }, 57'800, 0, 0, 25'000},
        {"pictures left so much, but there are none now",
         [](simulated_call& c) { aud_rc_set_video_reserve(c.media, 17'000); }, 57'800, 0, 0, 25'000},
    };
    for (const auto& each : cases) {
        params = ko_voip_params().media;
        call.network_medium = kNetworkMediumWifi;
        each.set(call);
        // Has to follow the changes, which the rate control is to take over.
        aud_rc_apply_params(context);
        pjmedia_codec_param settings = codec();
        target_bitrate_for_aud_stream(context, each.estimate, each.wish, rtt_of(each.rtt_ms), &settings);
        EXPECT_EQ(settings.info.avg_bps, each.target) << each.what;
        EXPECT_EQ(aud_rc_get_last_target(call.media), each.target) << each.what;
    }
}

TEST_F(VoiceRates, SendFewerAndLongerPacketsOnPoorNetworksOnly)
{
    // Poor means a known estimate below 45,000; 0 is unknown and doesn't count as poor. Packets
    // then grow to 120 ms: two frames of 60 ms or six of 20 ms. A fixed number goes before all
    // that, even at 90,000.
    const struct {
        uint16_t frame_ms;
        int8_t fixed;
        uint32_t estimate;
        uint32_t frames;
    } cases[] = {
        {60, 0, 44'999, 2}, {60, 0, 45'000, 1}, {60, 0, 0, 1},
        {60, 2, 90'000, 2}, {20, 0, 20'000, 6}, {0, 0, 20'000, 2},
    };
    aud_rc_apply_params(context);
    for (const auto& each : cases) {
        params.encode.frame_length_ms = each.frame_ms;
        params.rc.frames_per_packet = each.fixed;
        // The parameters changed in this round, so they are taken over before the packets are
        // planned.
        aud_rc_update(context, 0, {});
        pjmedia_codec_param settings = codec();
        rc_combined_stats stats;
        stats.remote_estimate = each.estimate;
        EXPECT_EQ(aud_bitrate_allocate(context, stats, &settings), PJ_SUCCESS);
        EXPECT_EQ(settings.setting.frm_per_pkt, each.frames) << each.frame_ms << " ms, " << each.estimate << " bps";
    }
}

TEST_F(VoiceRates, LeaveRoomForFramesThatGoOutTwice)
{
    params.rc.fec_mode = 2;
    params.rc.fec_frames = 2;
    params.encode.frame_length_ms = 40;
    aud_rc_apply_params(context);
    rc_combined_stats stats;
    stats.remote_estimate = 20'500;
    pjmedia_codec_param settings = codec();
    // Leaves 20,000 as the last target, the whole thousands of 20,500, for the allocations below
    // to start from.
    target_bitrate_for_aud_stream(context, stats.remote_estimate, 0, {}, &settings);
    aud_bitrate_allocate(context, stats, &settings);  // 3 frames in a packet
    for (const uint32_t cache_size : {0, 16}) {
        params.opus_fec_cache_size = cache_size;
        aud_rc_update(context, 0, stats);
        // Starts again from the codec's own settings, so that a bitrate left alone can be told
        // from one that was lowered.
        settings = codec();
        aud_bitrate_allocate(context, stats, &settings);
        // Of 20,000, without 2 of 3 frames at 4,500. Where none can be kept, none goes out twice.
        EXPECT_EQ(settings.info.avg_bps, cache_size ? 17'000 : codec().info.avg_bps);
    }
}

TEST_F(VoiceRates, GoByThePeerWithThePoorestNetwork)
{
    add_peer("300@@", 2, talk.bob.other);
    pjmedia_rtcp_stat& second = talk.bob.session.stat;
    // Fractions are in 256ths, as in RTCP: 11 of 256 are 4 %, 31 are 12 % and 26 are 10 %.
    told().tx.fraction_lost = 11;  // 4 %
    second.tx.fraction_lost = 31;  // 12 %
    told().rx.fraction_lost = 26;
    told().peer.rx_estimate = 300'000;
    // Stands for no estimate. It must not win as the lowest one, so 300,000 is what remains.
    second.peer.rx_estimate = 0;
    second.peer.flow_control.bitrate = 16'000;
    told().rtt.normalised.total = rtt_of(80);
    second.rtt.normalised.total = rtt_of(50);

    rc_combined_stats stats;
    EXPECT_EQ(combine_rtcp_rc_stats(context, 0, false, false, &stats), 2U);
    EXPECT_EQ(stats.loss_percent, 12U);
    EXPECT_EQ(stats.local_loss_percent, 10U);
    EXPECT_EQ(stats.remote_estimate, 300'000U);
    EXPECT_EQ(stats.flow_control_bitrate, 16'000U);
    // The longer of the two round trips, in microseconds, while each participant keeps its own, as
    // the next line shows.
    EXPECT_EQ(stats.rtt.last, 80'000);
    EXPECT_EQ(call.group.participants[2].media.rtt_usec, 50'000);
}

// ---- rules ----

void set_value(rc_dyn_rule* rule, std::string_view key, int32_t value)
{
    const auto fields = get_voip_param_registry()->rc;
    const auto field = std::ranges::find(fields, key, &voip_param_descriptor::key);
    // Leaves only this function when the key is unknown; the test itself goes on, without the
    // item.
    ASSERT_NE(field, fields.end()) << key;
    voip_param_rule_item& item = rule->items[rule->item_count++];
    item.index = static_cast<uint16_t>(field - fields.begin());
    item.size = static_cast<uint8_t>(field->size);
    std::memcpy(item.value, &value, sizeof item.value);
}

TEST_F(VoiceRates, ChangeTheirParametersByRules)
{
    rc_dyn_rule* rule = params.rc_dyn;
    // With the hysteresis of 2 the rule starts to hold at 12 and not at 10. It then holds on from
    // 8 up to at least 21, and ends at 7.
    rule[0].conds.cond_range_packet_loss_pct[0] = 10;
    rule[0].conds.cond_range_packet_loss_pct[1] = 20;
    rule[0].conds.cond_packet_loss_hysteresis = 2;
    set_value(&rule[0], "target_bitrate", 11'000);
    rule[1].conds.cond_range_rtt[0] = 5;  // never while it is not known
    set_value(&rule[1], "maxrtt", 700);
    rule[2].conds.cond_net_medium = kNetworkMediumWifi;
    set_value(&rule[2], "target_bitrate", 22'000);  // the first rule that holds decides
    rule[3].conds.cond_range_packet_loss_pct[0] = 50;
    // Once matched, it holds for good: the initial bitrate stays at 9,000 in the last step, though
    // the loss is back at 0.
    rule[3].conds.cond_permanent_if_matched = 1;
    set_value(&rule[3], "init_bitrate", 9'000);
    params.rc_dyn_count = 4;
    aud_rc_apply_params(context);

    // Each step depends on those before it. At 8 % the first rule still holds because it held
    // before, while 9 % at the start was not enough. The limit for the round trip comes with 5 ms
    // and goes again once the time is unknown.
    const struct {
        uint32_t loss;
        int32_t rtt_ms;
        int32_t target, max_rtt, init;
    } steps[] = {
        {9, 0, 22'000, 0, 28'500},   {11, 0, 22'000, 0, 28'500},  {12, 0, 11'000, 0, 28'500},
        {21, 0, 11'000, 0, 28'500},  {8, 0, 11'000, 0, 28'500},   {7, 4, 22'000, 0, 28'500},
        {7, 5, 22'000, 700, 28'500}, {50, 5, 22'000, 700, 9'000}, {0, 0, 22'000, 0, 9'000},
    };
    for (const auto& step : steps) {
        rc_combined_stats stats;
        stats.loss_percent = step.loss;
        stats.rtt = rtt_of(step.rtt_ms);
        aud_rc_update(context, 0, stats);
        // Read after the update, which decides anew which rules hold. The parameters of the call
        // are only where it starts from.
        const ko_rc_params& now = get_effective_rc_params(context);
        EXPECT_EQ(now.target_bitrate, step.target) << step.loss << " %";
        EXPECT_EQ(now.ratecontrol_maxrtt, step.max_rtt) << step.rtt_ms << " ms";
        EXPECT_EQ(now.init_bitrate, step.init) << step.loss << " %";
    }
}

}  // namespace
