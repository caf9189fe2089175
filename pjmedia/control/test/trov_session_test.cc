/// The media-control session: what it tells of this client, and what it makes of what others tell.

#include <gmock/gmock.h>

#include <ko/params/bwe.h>
#include <ko/params/media_control.h>
#include <ko/params/vid_rc.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/receive_estimators.h>
#include <pjmedia/sender_estimators.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

using namespace std::chrono_literals;

namespace {

constexpr uint32_t ANN = 100;  // their SSRCs
constexpr uint32_t BEN = 200;

// The audio has the first SSRC and the two videos the next ones: Ann has 100 to 102, Ben 200 to
// 202. Peers need SSRCs at least three apart, or their streams would overlap.
trov_peer_info make_peer(const char* name, uint16_t pid, uint32_t ssrc)
{
    return {name, pid, {.audio = {.media = ssrc}, .video = {{.media = ssrc + 1}, {.media = ssrc + 2}}}};
}

// Each test gets a session with Ann and Ben as its peers, feeds it packets, reports and time
// through the helpers, and reads the outcome from the statistics or from the messages that the
// session prepares.
class TrovSession : public testing::Test {
protected:
    TrovSession()
    {
        ko_trov_mcs_create(pool_, &session_);
        set_peers({make_peer("ann", 1, ANN), make_peer("ben", 2, BEN)});
    }
    ~TrovSession() override { ko_trov_mcs_destroy(session_); }

    // ASSERT_EQ needs a function that returns void, which a constructor isn't. A failure leaves
    // only this helper, not the test.
    void set_peers(const std::vector<trov_peer_info>& peers)
    {
        ASSERT_EQ(ko_trov_mcs_update_peer_participant_locked(session_, peers.data(), peers.size()), PJ_SUCCESS);
    }
    void configure() { ko_trov_mcs_set_config(session_, config_); }

    void receive(uint32_t ssrc, uint16_t seq, const trov_participant_report* report = nullptr)
    {
        EXPECT_EQ(ko_trov_on_rtp_packet_received(session_, {.ssrc = ssrc, .seq = seq, .has_trov_seq = true}, report),
                  PJ_SUCCESS);
    }
    pj_status_t take_uplink_report(uint32_t arrival_ms, const trov_uplink_report& report)
    {
        trov_msg msg;
        msg.flags = TROV_UPLINK_REPORT;
        msg.uplink_report = report;
        return ko_trov_on_uplink_msg_received(session_, msg, arrival_ms);
    }
    ko_trov_mcs_stats stats()
    {
        ko_trov_mcs_stats all;
        ko_trov_mcs_get_stats(session_, &all);
        return all;
    }
    trov_peer_network_stat stats_of(const char* name)
    {
        trov_peer_network_stat stat;
        EXPECT_TRUE(ko_trov_sfu_get_peer_network_conn_stat(session_, name, &stat));
        return stat;
    }
    float measure_loss()
    {
        ko_trov_mcs_calc_dl_plr(session_);
        return stats().downlink.loss;
    }
    // Asking has an effect: a report that was prepared counts as told, so a second call at the
    // same moment gives false.
    bool is_report_due()
    {
        trov_msg msg;
        return ko_trov_mcs_prepare_trov_outgoing_report(session_, 1000, &msg);
    }

    // Members go in reverse order after the destructor's body, so the clock and the pool outlast
    // the session that is destroyed there.
    standing_clock clock_;
    test_pool pool_;
    ko_media_control_params config_;
    ko_trov_mcs* session_ = nullptr;
};

}  // namespace

TEST_F(TrovSession, ReportsComeOnceInAnIntervalAndOneEarly)
{
    config_.trov_early_pr_threshold = 300;
    configure();
    EXPECT_TRUE(is_report_due());
    EXPECT_FALSE(is_report_due());
    let_time_pass(300ms);
    EXPECT_TRUE(is_report_due());
    // The interval runs anew from the early report, and no second early one comes within it: after
    // 999 ms nothing is due, after 1000 ms the next one is.
    let_time_pass(999ms);
    EXPECT_FALSE(is_report_due());
    let_time_pass(1ms);
    EXPECT_TRUE(is_report_due());
}

TEST_F(TrovSession, RoundTripTimeAlsoWhereTheClockWraps)
{
    // Times are compared in their low 16 bits. 0x30064 ends in 100, and from 65500 to 100 it is
    // 136 ms across the wrap; less the delay of 20 that leaves 116. The second case would give 0
    // and is raised to 1. In the last one 39'500 is more than half of 65'536, which looks like a
    // negative time and is refused.
    const struct {
        uint32_t arrival;
        trov_uplink_report report;
        int32_t rtt;
        pj_status_t status = PJ_SUCCESS;
    } cases[] = {
        {0x30064, {.last_report_timestamp = 65500, .delay = 20}, 116},
        {500, {.last_report_timestamp = 500}, 1},
        {900, {.last_report_timestamp = 500, .delay = TROV_NO_DELAY, .loss = 64}, 1},  // the last one stays
        {40'000, {.last_report_timestamp = 500}, 1, PJ_EIGNORED},
    };
    for (const auto& [arrival, report, rtt, status] : cases) {
        EXPECT_EQ(take_uplink_report(arrival, report), status);
        EXPECT_EQ(stats().rtt.all.last, rtt);
        // The loss, in 256ths, is taken from each report, even from the one whose time is refused.
        EXPECT_EQ(stats().uplink.loss, static_cast<float>(report.loss) / 256);
    }
    EXPECT_EQ(stats().unreasonable_rtts, 1u);
}

TEST_F(TrovSession, WaysToPeersAreMadeOfBothHalves)
{
    take_uplink_report(1100, {.last_report_timestamp = 1000, .loss = 128});
    const trov_participant_report report = {.uplink = 500, .downlink = 300, .downlink_loss = 128, .rtt = 50};
    receive(ANN, 1, &report);
    const trov_peer_network_stat ann = stats_of("ann");
    EXPECT_EQ(ann.e2e_rtt.all.last, 150);
    // A packet must survive both halves, each with a loss of 0.5: 1 - 0.5 * 0.5 is 0.75, here in
    // millionths.
    EXPECT_EQ(ann.e2e_loss.last, 750'000);
    trov_e2e_stat way;
    ASSERT_TRUE(ko_trov_sfu_get_e2e_stat(session_, ANN, &way));
    EXPECT_EQ(way.rtt.last, 150'000);
    EXPECT_EQ(way.peer_rx_loss_average, 0.5f);
    EXPECT_FALSE(ko_trov_sfu_get_e2e_stat(session_, BEN, &way)) << "he told nothing yet";

    trov_participant_links all;
    ko_trov_mcs_get_link_stats_for_bwa(session_, &all);
    ASSERT_EQ(all.count, 3u);
    EXPECT_EQ(all.links[1].uplink_kbps, 500u);
    EXPECT_EQ(all.links[1].downlink_kbps, 300u);
    EXPECT_EQ(all.links[1].downlink_loss, 0.5f);
    EXPECT_EQ(all.links[2].downlink_kbps, 140u) << "until he tells";
    EXPECT_EQ(ko_trov_on_rtp_packet_received(session_, {.ssrc = 7}, &report), PJ_EIGNORED);
}

TEST_F(TrovSession, LossOfWhatComesFromAllPeers)
{
    // Ann's packets all come, of Ben's every second one.
    for (uint16_t i = 0; i < 10; i++) {
        receive(ANN, i);
        // Without the last number nobody could know that Ben's span reaches so far. He sends
        // 65530, 65532, 65534, 0, 2 and 3 across the wrap: 6 of 10, so 4 are missing.
        if (i % 2 == 0 || i == 9)
            receive(BEN, static_cast<uint16_t>(65530 + i));
    }
    // Ann lost 0 of 10 and Ben 4 of 10. Type 0 takes all packets together, 1 the worst peer, 2 the
    // best, 3 the mean of the peers; 0 and 3 agree here because both spans have ten numbers.
    const struct {
        int32_t type;
        float loss;
    } cases[] = {{0, 4.0f / 20}, {1, 0.4f}, {2, 0}, {3, 0.2f}};
    for (const auto& [type, loss] : cases) {
        config_.plr_calc_type = type;
        configure();
        EXPECT_FLOAT_EQ(measure_loss(), loss);
        for (uint16_t i = 0; i < 10; i++) {  // the same again, ten numbers further
            // The first round sends 10 to 19, the last 40 to 49. Ben goes on at 4, right after his
            // 3, so that no gap arises between rounds.
            const auto base = static_cast<uint16_t>(10 * (&cases[type] - cases + 1) + i);
            receive(ANN, base);
            if (i % 2 == 0 || i == 9)
                receive(BEN, static_cast<uint16_t>(65530 + base));
        }
    }
    // The result is dropped: this takes in the last round with Ben's gaps, so that the next
    // measurement is about his new beginning.
    measure_loss();
    // A client that begins anew isn't taken for one that lost thousands.
    receive(BEN, 30'000);
    receive(BEN, 30'001);
    receive(BEN, 30'002);
    EXPECT_EQ(measure_loss(), 0);
}

TEST_F(TrovSession, PeersOnProbationBeginWithTwoPacketsInOrder)
{
    // Each setting gets a peer that has sent nothing yet, since only the first packets of a peer
    // show the difference.
    for (const bool is_on_probation : {false, true}) {
        config_.enable_probation = is_on_probation;
        configure();
        const uint32_t ssrc = is_on_probation ? BEN : ANN;
        for (const int seq : {50, 100, 101, 102})  // the first is left over from another relay
            receive(ssrc, static_cast<uint16_t>(seq));
        // Without probation the span from 50 to 102 has 53 numbers, of which 4 came: 49 / 53 is
        // about 0.92 lost. With it 50 doesn't count, because 51 doesn't follow.
        EXPECT_EQ(measure_loss() > 0.5f, !is_on_probation);
    }
}

TEST_F(TrovSession, TotalLossIsToldAsSuch)
{
    config_.plr_calc_type = 2;  // without peers all is lost
    configure();
    set_peers({});
    EXPECT_EQ(measure_loss(), 1);
    trov_msg msg;
    ko_trov_mcs_prepare_standalone_report(session_, &msg);
    // In 256ths a loss of 1 would be 256, one more than a byte holds, so 255 is told instead.
    EXPECT_EQ(msg.participant_report.downlink_loss, 255);
}

TEST_F(TrovSession, PeersKeepWhatIsKnownOfThem)
{
    const trov_participant_report report = {.uplink = 500, .downlink = 300};
    receive(BEN, 1, &report);
    // Cat takes Ann's place in the list, so what is known has to follow the peer and not the
    // index.
    set_peers({make_peer("cat", 3, 300), make_peer("ben", 2, BEN), make_peer("ann", 1, ANN)});
    EXPECT_EQ(stats_of("ben").downlink.last, 300'000);
    EXPECT_EQ(stats_of("cat").report_count, 0u);
    set_peers({make_peer("cat", 3, 300)});
    set_peers({make_peer("ben", 2, BEN)});
    EXPECT_EQ(stats_of("ben").report_count, 0u) << "he had left";
    // A list of 64 is refused as a whole and leaves Ben as he was. The temporary vector lives
    // until the call has returned.
    EXPECT_EQ(ko_trov_mcs_update_peer_participant_locked(session_, std::vector<trov_peer_info>(64).data(), 64),
              PJ_EINVAL);
    EXPECT_EQ(stats_of("ben").pid, 2);
}

TEST_F(TrovSession, SettingsAreRepeatedUntilTheServerHasThem)
{
    config_.allow_bwe_configuration = true;
    config_.uplink_min_rbwe = 20'000;
    configure();
    const auto next = [&]() -> int {
        trov_msg msg;
        return ko_trov_mcs_prepare_bwe_configuration(session_, &msg) ? msg.bwe_config.index : -1;
    };
    EXPECT_EQ(next(), -1) << "no relay yet";
    ko_trov_mcs_on_relay_elected(session_, true);
    EXPECT_EQ(next(), 0);
    EXPECT_EQ(next(), -1);
    let_time_pass(500ms);
    EXPECT_EQ(next(), 0);
    take_uplink_report(0, {.bwe_config_index = 0});
    let_time_pass(500ms);
    EXPECT_EQ(next(), -1);
    // A new election sends the settings once more, under the next index, although the earlier ones
    // were confirmed.
    ko_trov_mcs_on_relay_elected(session_, true);
    EXPECT_EQ(next(), 1);
    let_time_pass(5001ms);
    EXPECT_EQ(next(), -1) << "it doesn't answer";
}

TEST_F(TrovSession, EstimatorsGoByPacketsAndReports)
{
    const ko_vid_rc_params rc;
    ko_bwe_params bwe;
    bwe.webrtc.bwe_mode = 2;
    ko_trov_estimators made;
    pj_pool_t* pool = ko_trov_mcs_get_pool(session_);
    ASSERT_EQ(ko_trov_sfu_sender_bwe_create(pool, &rc, 128'000, &made.uplink), PJ_SUCCESS);
    ASSERT_EQ(ko_trov_sfu_sender_bwe_create(pool, &rc, 140'000, &made.downlink), PJ_SUCCESS);
    made.receive = webrtc_bwe_local_create(pool, 6000, bwe);
    made.video = bwe_attach_stream(made.receive, 90'000, false);
    bwe_stream_configure_bitrates(made.video, 30'000, 2'000'000);
    ko_trov_mcs_set_estimators(session_, made);

    // 800 kbit/s for two seconds. The server's clock is about to seem half its range away from this one.
    const int64_t start = 1'000'000;
    for (int i = 0; i < 200; i++) {
        const int64_t now = start + 10 * i;
        // The i % 3 moves the distance between the clocks from 32'767 to 32'769 ms. As a signed
        // 16-bit number that leaps from 32'767 to -32'768, which mustn't pass for a change of
        // delay.
        ko_trov_mcs_record_rx_packet(session_, {.ssrc = ANN + 1, .seq = static_cast<uint16_t>(i)}, 1000,
                                     static_cast<uint16_t>(now + 32'767 + i % 3), now, true);
        let_time_pass(10ms);
    }
    ASSERT_EQ(ko_trov_update_dl_rbwe_locked(session_), PJ_SUCCESS);
    rc_rtcp_report report;
    ko_trov_mcs_fill_report(session_, false, &report);
    // This is above the 128'000 and 140'000 that the sender estimators begin with, so it has to
    // come from the packets.
    EXPECT_GT(report.remote_estimate, 300'000u);
    EXPECT_TRUE(report.sfu.is_downlink);

    ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session_, true);
    trov_msg msg;
    ko_trov_mcs_prepare_standalone_report(session_, &msg);
    EXPECT_EQ(msg.participant_report.uplink, 128);
    // The limit shows after the next update, which lowers 128'000 to 90'000.
    ko_trov_mcs_clamp_uplink(session_, 0, 90'000);
    ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session_, true);
    EXPECT_EQ(stats().uplink.combined.last, 90'000);

    ko_trov_mcs_begin_segment(session_);
    EXPECT_EQ(stats().uplink.combined.last, 90'000) << "the call goes on";
    // If the segment kept the old values, the maximum would still be 128'000.
    EXPECT_EQ(stats().uplink.combined.max, 90'000) << "what was before isn't of this segment";
    EXPECT_EQ(stats().uplink.initial_combined.count, 0);
}
