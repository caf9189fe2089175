/// Losses, jitter and counts.

#include <memory>
#include <numeric>

#include <gtest/gtest.h>

#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/transport_feedback_util.h>

#include "rtcp_peer.h"

namespace {

using seq_list = std::vector<uint16_t>;

seq_list run(uint16_t first, size_t count)
{
    seq_list seqs(count);
    // The counter has 16 bits and wraps as sequence numbers do: run(65496, 100) passes 65535 and
    // ends at 59.
    std::iota(seqs.begin(), seqs.end(), first);
    return seqs;
}

seq_list operator+(seq_list first, const seq_list& second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

}  // namespace

TEST(RtcpAccounting, PacketsAreLostWhenTheReorderWindowHasPassed)
{
    // In the first row 1 to 5 are five numbers; four have a verdict and one, 3, is lost. In the
    // second, 10 comes again 5 behind 15, and the window becomes the minimum of 10. In the third,
    // 9 comes 80 behind 89, and the window stops at the maximum of 50. The outage loses 6 to 199,
    // which are 194 packets, yet they show neither in the verdicts nor in the longest run. In the
    // row after it, 13 and the 98 numbers from 16 to 113 make 99 losses.
    struct {
        const char* name;
        seq_list seqs;
        int32_t min_distance;
        int32_t max_distance;
        uint32_t expected;  ///< packets with a verdict
        // Read from the session's statistics, while the other three results come from the ring.
        uint32_t lost;
        uint32_t longest_run;
        uint32_t window;
    } const cases[] = {
        {"one gap", {1, 2, 4, 5}, 0, 20, 4, 1, 1, 0},
        {"a late packet widens the window", {10, 11, 12, 13, 14, 15, 10, 16, 17}, 10, 50, 5, 0, 0, 10},
        {"up to its limit", run(0, 90) + seq_list{9}, 10, 50, 89, 0, 0, 50},
        {"then nothing more is lost inside it", {1, 3, 2, 5, 4, 6, 8, 7, 9}, 0, 20, 8, 1, 1, 1},
        {"a burst in several verdicts", {5, 4, 3, 6, 10, 11, 12, 13}, 0, 20, 8, 3, 3, 2},
        {"an outage", run(1, 5) + run(200, 5), 0, 20, 8, 194, 0, 0},
        {"as far ahead as the ring goes", seq_list{5, 1} + run(6, 7) + run(14, 2) + run(114, 9), 0, 20, 117, 99, 98, 4},
        {"the wrap of the numbers", seq_list{65401, 65356} + run(65402, 93) + run(65496, 100), 0, 60, 194, 1, 1, 45},
    };
    for (const auto& c : cases) {
        pjmedia_rtcp_setting setting = rtcp_test_setting(1);
        setting.extended_reports = true;  // pictures count like sound
        setting.params.plr_min_disorder_dist = c.min_distance;
        setting.params.plr_max_disorder_dist = c.max_distance;
        // Each row needs a fresh peer, as the window and the counts carry over from packet to
        // packet.
        rtcp_peer peer(setting, 2);
        for (const uint16_t seq : c.seqs)
            peer.receive(seq);
        const pjmedia_loss_ring& ring = peer.session.reception.loss_ring;
        EXPECT_EQ(ring.expected, c.expected) << c.name;
        EXPECT_EQ(peer.session.stat.rx.lost, c.lost) << c.name;
        EXPECT_EQ(ring.longest_loss_run, c.longest_run) << c.name;
        EXPECT_EQ(ring.reorder_window, c.window) << c.name;
    }
}

TEST(RtcpAccounting, EachKindOfPacketCountsInItsOwnWay)
{
    rtcp_peer peer(rtcp_test_setting(1), 2);
    // The packets share one session, so their order matters: the second packet with number 2 is a
    // duplicate only because the first came before it, and 9000 is a jump only after the small
    // numbers.
    const pjmedia_rtcp_rx_packet packets[] = {
        {.seq = 1, .payload_size = 320},
        {.seq = 2, .payload_size = 320, .not_payload = true},
        {.seq = 3, .payload_size = 640, .size_only = true},
        {.seq = 3, .payload_size = 320, .discard = true},
        {.seq = 2, .payload_size = 320},
        {.seq = 9000, .payload_size = 320},
    };
    for (const pjmedia_rtcp_rx_packet& packet : packets)
        pjmedia_rtcp_update_rx_rtp(&peer.session, &packet);
    const pjmedia_rtcp_rx_stat& rx = peer.session.stat.rx;
    EXPECT_EQ(rx.packets, 4u);
    EXPECT_EQ(rx.bytes, 4 * 320u);
    // One less than in bytes: the packet marked not_payload counts there but not here.
    EXPECT_EQ(rx.payload_bytes, 3 * 320u);
    EXPECT_EQ(rx.duplicates, 1u);
    EXPECT_EQ(rx.discarded, 1u) << "a jump that nothing confirms";
    // The 640 bytes of the size_only packet are missing from the byte count, but they pull the
    // average above the 320 of all the others.
    EXPECT_NEAR(rx.average_packet_size, 327, 5);
}

TEST(RtcpAccounting, JitterIsToldAfterTheFirstPackets)
{
    rtcp_peer peer(rtcp_test_setting(1), 2);
    // A reference into the session, so the checks below see the values after each loop without
    // fetching them again.
    const running_stat& jitter = peer.session.stat.rx.jitter.total;
    for (uint16_t seq = 0; seq < 24; seq++)
        peer.receive(seq);
    // 24 packets have come and there is still no value; min keeps its -1 until there is one.
    EXPECT_EQ(jitter.count, 0);
    EXPECT_EQ(jitter.min, -1);
    // Packets that were sent 20 ms apart come all at once.
    for (uint16_t seq = 24; seq < 200; seq++)
        peer.receive(seq);
    // In microseconds: packets sent 20 ms apart and received together differ by 20 ms in transit
    // time. The tolerance leaves room for the time the loop itself takes.
    EXPECT_NEAR(jitter.last, 20'000, 2000);
    EXPECT_GT(jitter.min, 0);
}

TEST(RtcpAccounting, IntervalsTellTheirOwnLosses)
{
    pjmedia_rtcp_setting setting = rtcp_test_setting(1);
    setting.interval_a = {.enabled = true, .length_ms = 60'000};
    setting.interval_b = setting.interval_a;
    rtcp_peer peer(setting, 2);
    pjmedia_rtcp_rx_stat* rx = &peer.session.stat.rx;
    // Moves both starts far into the past, so that 60 seconds seem to have gone by without
    // waiting. The results change only with the next packet, which is why a receive follows each
    // call.
    const auto end_intervals = [&] {
        rx->interval_a.start = {1};
        rx->interval_b.start = {1};
    };
    for (const uint16_t seq : {1, 2, 4, 5, 7, 9})
        peer.receive(seq);
    EXPECT_EQ(rx->interval_a.fraction_lost, 0);
    end_intervals();
    peer.receive(11);
    // The fraction is in 256ths. Up to 11 the numbers 3, 6, 8 and 10 are missing, 4 out of 10,
    // which gives 102 in whole numbers. No two of them are neighbours, so the longest run is 1.
    EXPECT_EQ(rx->interval_a.fraction_lost, 256 * 4 / 10);
    EXPECT_EQ(rx->interval_a.longest_loss_run, 1);
    EXPECT_EQ(rx->interval_b.lost, 4u);

    for (const uint16_t seq : {12, 13, 14})
        peer.receive(seq);
    end_intervals();
    peer.receive(15);
    EXPECT_EQ(rx->interval_a.fraction_lost, 0);
    EXPECT_EQ(rx->interval_a.longest_loss_run, 0);
    EXPECT_EQ(rx->interval_b.fraction_lost, 0);
    // The fraction belongs to the interval and falls back to 0, but the count of lost packets runs
    // on over the intervals.
    EXPECT_EQ(rx->interval_b.lost, 4u);
}

TEST(RtcpAccounting, ReceiveRateComesFromTheLastWholeInterval)
{
    pjmedia_rtcp_setting setting = rtcp_test_setting(1);
    setting.extended_reports = true;
    setting.params.cur_rx_bitrate_calc_win_sz = 10'000;
    rtcp_peer peer(setting, 2);
    EXPECT_EQ(pjmedia_rtcp_get_rx_bitrate(&peer.session), 0u);

    // A packet of 1000 bytes every second, the last one now.
    pj_timestamp time = pj_now();
    // Packet i is dated 24 - i seconds ago, so 25 packets cover 24 seconds, room for two whole
    // intervals of 10 seconds.
    pj_timestamp_sub_msec(&time, 24'000);
    for (int i = 0; i <= 24; i++) {
        pjmedia_rtcp_update_rx_bytes(&peer.session, 1000, &time);
        pj_timestamp_add_msec(&time, 1000);
    }
    // In bits per second: 1000 bytes a second are 8000.
    EXPECT_NEAR(pjmedia_rtcp_get_rx_bitrate(&peer.session), 8000, 100);
    EXPECT_NEAR(peer.session.stat.rx.bitrate_filter.value, 8000, 100);
}

TEST(RtcpAccounting, FeedbackTellsLossesOfSentPackets)
{
    const auto history = std::make_unique<tfb_send_buffer>();
    const auto enter = [&](uint32_t index, uint16_t seq, bool arrived) {
        history->packets[index].seq = seq;
        history->packets[index].arrival_time_ms = arrived ? 1000 : 0;
    };
    // Two wraps meet here: the index goes from 3399 to 0 and the sequence number from 65535 to 0.
    // One of the four entries did not arrive, hence 0.25.
    history->first = 3398;
    enter(3398, 65535, true);
    enter(3399, 0, false);
    enter(0, 1, true);
    enter(1, 2, true);
    pjmedia_feedback_stat stat;
    pjmedia_rtcp_stats_from_tf(history.get(), 3398, 1, &stat);
    EXPECT_FLOAT_EQ(stat.loss_ratio, 0.25f);
    EXPECT_EQ(stat.last_acked_seq, 2);

    // Nothing was told of the next two. Behind them another stream begins, with numbers of its own.
    history->first = 2;
    enter(4, 40'000, true);
    enter(5, 40'001, true);
    pjmedia_rtcp_stats_from_tf(history.get(), 4, 5, &stat);
    // Entries 2 and 3 count as lost, 4 and 5 arrived: 2 of 4. The step from number 2 to 40,000
    // adds no losses, since it lies between two streams. The acked count is a running total, 3
    // from the first call and 2 from this one, so stat must be kept between the calls.
    EXPECT_FLOAT_EQ(stat.loss_ratio, 0.5f);
    EXPECT_EQ(stat.acked, 5u);
}

TEST(RtcpAccounting, EstimatorsLearnWhenAPacketWasReallySent)
{
    const pjmedia_rtp_header header{0x90, 111, {1, 2}, {0xFF, 0xFF, 0xFF, 0xFF}, {0, 0, 0, 7}};
    pjmedia_rtp_ext_info ext_info;
    ext_info.time_offset = 90'001;
    ext_info.short_offset = -5;
    rbwe_packet_info info;
    pjmedia_rtp_fill_rx_pkt_info(&header, &ext_info, 90'000, 1200, 5'999'999, &info);
    EXPECT_EQ(info.seq, 0x102);
    EXPECT_EQ(info.ssrc, 7u);
    // The offsets are filled in, but without their flag they are ignored and the send time is the
    // bare RTP timestamp. At 90,000 ticks a second, 90 ticks are a millisecond.
    EXPECT_EQ(info.send_time_ms, 0xFFFFFFFFll / 90);
    EXPECT_EQ(info.arrival_time_ms, 5999);

    ext_info.flags = PJMEDIA_RTP_HAS_OFFSET;
    pjmedia_rtp_fill_rx_pkt_info(&header, &ext_info, 90'000, 1200, 0, &info);
    // The sum is taken in 32 bits: 0xFFFFFFFF + 90,001 wraps to 90,000 ticks, or 1000 ms. The
    // short offset is in milliseconds and may be negative.
    EXPECT_EQ(info.send_time_ms, 1000 - 5);
}
