/// RTCP reports between peers.

#include <algorithm>
#include <memory>
#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <pj/big_endian.h>
#include <pj/status.h>
#include <pj/time.h>

#include "rtcp_peer.h"

namespace {

using bytes = std::vector<uint8_t>;
using testing::ElementsAre;

bytes concat(std::initializer_list<bytes> packets)
{
    bytes all;
    for (const bytes& packet : packets)
        all.insert(all.end(), packet.begin(), packet.end());
    return all;
}

// Without seq the plain report is built, with it the one that carries a number in four more bytes.
// The pointer that comes back is only borrowed, so the bytes are copied before another report is
// built.
bytes build_report(rtcp_peer* from, const pjmedia_rtcp_report_values& values, const uint32_t* seq = nullptr)
{
    const void* packet;
    size_t size;
    const pj_status_t status =
        seq ? pjmedia_rtcp_build_rtcp_report_with_seq(&from->session, &values, *seq, &packet, &size)
            : pjmedia_rtcp_build_rtcp_report(&from->session, &values, &packet, &size);
    EXPECT_EQ(status, PJ_SUCCESS);
    const auto* begin = static_cast<const uint8_t*>(packet);
    return bytes(begin, begin + size);
}

void send_packet(rtcp_peer* from, uint32_t rtp_ts)
{
    const pj_timestamp now = pj_now();
    pjmedia_rtcp_update_tx_rtp(&from->session, &now, rtp_ts, 100);
}

/// A fast receiver report that came just now, after such a round trip.
/// The packet came `arrival_us` after 1970, or now.
void add_round_trip(rtcp_peer* peer, int32_t msec, int64_t arrival_us = 0)
{
    // A round trip is the time now, less the time the report names, less the delay it states, all
    // in units of 1/65536 s. The named time below is solved from that: 2000 ms are 131072 units. A
    // negative msec names a moment ahead of now.
    uint64_t ntp;
    pjmedia_rtcp_get_ntp_now(&peer->sender, &ntp);
    constexpr uint32_t DELAY = 100;
    const auto rtt = static_cast<uint32_t>(int64_t{msec} * 65536 / 1000);
    pjmedia_rtcp_rx_fast_rr(&peer->session, arrival_us, static_cast<uint32_t>(ntp >> 16) - rtt - DELAY, DELAY);
}

}  // namespace

TEST(Rtcp, LossesLastAsLongAsThePacketsThatWereSent)
{
    rtcp_peer listener(rtcp_test_setting(0xA), 0xB);
    rtcp_peer speaker(rtcp_test_setting(0xB), 0xA);
    // Longer ones went out before the listener came.
    send_packet(&speaker, 0);
    // 48 samples make a millisecond. This packet of 1000 ms is forgotten next; left in, it would
    // raise the mean of the first round to (1000 + 4 * 60) / 5 = 248 ms.
    speaker.sender.sent.sound = 1000 * 48;
    pjmedia_rtcp_forget_sent_packets(&speaker.session);
    uint16_t seq = 0;
    for (const uint32_t packet_ms : {60, 120}) {
        for (int i = 0; i < 4; i++, seq++) {
            send_packet(&speaker, 0);
            speaker.sender.sent.sound += packet_ms * 48;
            if (i != 2)
                listener.receive(seq);
        }
        speaker.read(build_report(&listener, {}), 0, true);
        // Only packets since the last report may count: over both rounds the mean would be 90 ms,
        // not 120. The 960 samples of the setting would give 20 ms.
        EXPECT_EQ(speaker.session.stat.tx.loss_period.total.last, packet_ms * 1000);
    }
}

TEST(Rtcp, ReportsTellThePeerHowItIsReceived)
{
    rtcp_peer a(rtcp_test_setting(0xA), 0xB);
    rtcp_peer b(rtcp_test_setting(0xB), 0xA);
    // Number 0 is missing where the count wraps. From 65534 to 3 there are five steps, so the
    // fraction is 256 / 5 = 51, and the highest number is 3 with one cycle above it, 0x10003.
    for (const uint16_t seq : {65534, 65535, 1, 2, 3})
        a.receive(seq);
    const pjmedia_flow_control limit{.bitrate = 2'000'000, .max_width = 640, .frame_rate = 15};
    pjmedia_rtcp_set_flow_control(&a.session, false, &limit);

    // In pairs of bits, 0x9 is 10 01: the low pair arrives as receiver_state 1, the next as
    // loss_type 2.
    const pjmedia_rtcp_report_values values{.estimate = 300'000, .vsce_bitmap = 0x9, .rx_bitrate = 250'000};
    b.read(build_report(&a, values), 0, true);

    const pjmedia_rtcp_stat& stat = b.session.stat;
    EXPECT_TRUE(b.session.feedback.report);
    EXPECT_FALSE(b.session.feedback.sr);
    EXPECT_EQ(stat.tx.lost, 1u);
    EXPECT_EQ(stat.tx.fraction_lost, 256u / 5);
    EXPECT_EQ(stat.tx.ext_highest_seq, 0x10003u);
    EXPECT_EQ(stat.tx.loss_period.total.last, 20'000);
    EXPECT_EQ(stat.tx.receiver_state, 1u);
    EXPECT_EQ(stat.tx.loss_type, 2u);
    EXPECT_EQ(stat.peer.rx_bytes, 500u);
    EXPECT_EQ(stat.peer.rx_estimate, 300'000u);
    EXPECT_EQ(stat.peer.rx_bitrate, 250'000u);
    EXPECT_EQ(stat.peer.flow_control.bitrate, 0u) << "more than video may ask for";
    EXPECT_EQ(stat.peer.flow_control.max_width, 640);
    EXPECT_EQ(stat.peer.flow_control.frame_rate, 15);

    // Nothing was lost since then.
    a.receive(4);
    b.read(build_report(&a, values));
    // The fraction covers the time since the last report, the lost count the whole session.
    EXPECT_EQ(stat.tx.fraction_lost, 0u);
    EXPECT_EQ(stat.tx.lost, 1u);

    // The peer knows an outage by the numbers alone.
    a.receive(500);
    b.read(build_report(&a, values));
    // Numbers 5 to 499 make 495 losses, 496 with the earlier one. The report keeps lost at 1 and
    // shows the gap only in the highest number, 65536 + 500 = 0x101F4.
    EXPECT_EQ(a.session.stat.rx.lost, 496u);
    EXPECT_EQ(stat.tx.lost, 1u);
    EXPECT_EQ(stat.tx.ext_highest_seq, 0x101F4u);
}

TEST(Rtcp, SenderReportsFollowSentPackets)
{
    rtcp_peer a(rtcp_test_setting(0xA), 0xB);
    rtcp_peer b(rtcp_test_setting(0xB), 0xA);
    const uint32_t seq = 1;
    // Nothing was sent yet, so these are receiver reports. The sender's part adds 20 bytes later
    // on and the number 4, which gives 76 and 80.
    EXPECT_EQ(build_report(&a, {}).size(), 56u);
    EXPECT_EQ(build_report(&a, {}, &seq).size(), 60u);

    send_packet(&a, 5000);
    // Half a second later the timestamp has moved on as well.
    a.sender.last_ntp_time -= uint64_t{1} << 31;
    const bytes sr = build_report(&a, {});
    ASSERT_EQ(sr.size(), 76u);
    b.read(sr);
    EXPECT_TRUE(b.session.feedback.sr);
    EXPECT_NEAR(b.session.last_sr.rtp_ts, 5000 + RTCP_TEST_CLOCK_RATE / 2, RTCP_TEST_CLOCK_RATE / 20);
    EXPECT_EQ(read_be32(&sr[20]), 1u) << "packets";
    EXPECT_EQ(read_be32(&sr[24]), 100u) << "octets";

    // No packet went out since the last sender report, so a receiver report follows unless
    // force_sr asks for the other.
    EXPECT_EQ(build_report(&a, {}).size(), 56u);
    a.sender.force_sr = true;
    EXPECT_EQ(build_report(&a, {}, &seq).size(), 80u);

    // The answer names the sender report, and that gives a round-trip time.
    b.session.last_sr.arrival.u64 -= 1'000'000;
    const bytes answer = build_report(&b, {});
    // Byte 24 names the last sender report by the middle 32 bits of its NTP time. That time starts
    // at byte 8 there, hence byte 10.
    EXPECT_EQ(read_be32(&answer[24]), read_be32(&sr[10]));
    // The arrival was moved back by 1'000'000 ns. A millisecond is 65.536 units of 1/65536 s, cut
    // to 65.
    EXPECT_GE(read_be32(&answer[28]), 65u) << "a millisecond";
}

TEST(Rtcp, ReportsAboutManyPeersReachEachOfThem)
{
    // More than the 31 blocks that the five-bit count of an RTCP header can state.
    constexpr size_t PEERS = 40;
    rtcp_peer self(rtcp_test_setting(0xA), 0);
    std::vector<std::unique_ptr<pjmedia_rtcp_session>> sessions;
    std::vector<pjmedia_rtcp_session*> pointers;
    for (uint32_t i = 0; i < PEERS; i++) {
        // Each copy keeps the pointer to the sender in self, so all of them report as 0xA and self
        // has to outlive them.
        pointers.push_back(sessions.emplace_back(new pjmedia_rtcp_session(self.session)).get());
        pointers.back()->peer_ssrc = 100 + i;
        pointers.back()->local_estimate = 1000 + i;
    }
    pointers[1]->peer_ssrc = 0;  // was not heard yet
    send_packet(&self, 0);
    const void* packet;
    size_t size;
    ASSERT_EQ(pjmedia_rtcp_build_rtcp_report_multi(pointers.data(), PEERS, &packet, &size), PJ_SUCCESS);
    EXPECT_EQ(size, PJMEDIA_RTCP_REPORT_SIZE);
    const auto* begin = static_cast<const uint8_t*>(packet);

    for (const uint32_t i : {0u, 14u, 15u, 30u, 31u}) {
        rtcp_peer peer(rtcp_test_setting(100 + i), 0xA);
        peer.read(bytes(begin, begin + size));
        EXPECT_TRUE(peer.session.feedback.sr) << i;
        EXPECT_EQ(peer.session.stat.peer.rx_estimate, i < PJMEDIA_RTCP_MAX_REPORT_BLOCKS ? 1000 + i : 0) << i;
    }
    EXPECT_EQ(pjmedia_rtcp_build_rtcp_report_multi(pointers.data(), 0, &packet, &size), PJ_EINVAL);
}

TEST(Rtcp, NumberedReportsCountOnce)
{
    rtcp_peer a(rtcp_test_setting(0xA), 0xB);
    rtcp_peer b(rtcp_test_setting(0xB), 0xA);
    struct {
        uint32_t seq;
        uint32_t features;
        // The total after this report, since every case goes to the same b. Number 7 is older than
        // 9 and isn't counted; 5 is 21 steps after 0xFFFFFFF0, so the numbers may wrap. Without
        // the feature flag the repeated 5 counts as well.
        uint32_t counted;
    } const cases[] = {
        {9, PJMEDIA_RTCP_RR_HAS_SEQ, 1},
        {9, PJMEDIA_RTCP_RR_HAS_SEQ, 1},
        {7, PJMEDIA_RTCP_RR_HAS_SEQ, 1},
        {10, PJMEDIA_RTCP_RR_HAS_SEQ, 2},
        {0xFFFFFFF0, PJMEDIA_RTCP_RR_HAS_SEQ, 3},
        {5, PJMEDIA_RTCP_RR_HAS_SEQ, 4},
        {5, 0, 5},
    };
    for (const auto& c : cases) {
        const uint32_t before = b.session.stat.rtcp.reports.received;
        b.read(build_report(&a, {}, &c.seq), c.features);
        EXPECT_EQ(b.session.stat.rtcp.reports.received, c.counted) << c.seq;
        EXPECT_EQ(b.session.last_rr_was_duplicate, c.counted == before) << c.seq;
    }
}

TEST(Rtcp, TextsTravelAsTheyAre)
{
    rtcp_peer a(rtcp_test_setting(0x0A0B0C0D), 2);
    rtcp_peer b(rtcp_test_setting(2), 0x0A0B0C0D);
    uint8_t buffer[300];

    pjmedia_rtcp_sdes description;
    description.cname = pj_str_of("abc");
    // In goes the room in the buffer, out comes the length of the packet, so it is set again
    // before each call.
    size_t size = sizeof buffer;
    ASSERT_EQ(pjmedia_rtcp_build_rtcp_sdes(&a.session, buffer, &size, &description), PJ_SUCCESS);
    EXPECT_THAT(bytes(buffer, buffer + size),
                ElementsAre(0x81, 202, 0, 3, 0x0A, 0x0B, 0x0C, 0x0D, 1, 3, 'a', 'b', 'c', 0, 0, 0));

    // What the reader has no room for is left out.
    const std::string long_text(64, 'x');
    // The name of 64 characters is dropped whole rather than cut, and reading goes on with the
    // note behind it.
    description.name = pj_str_of(long_text);
    description.note = pj_str_of("n");
    size = sizeof buffer;
    ASSERT_EQ(pjmedia_rtcp_build_rtcp_sdes(&a.session, buffer, &size, &description), PJ_SUCCESS);
    b.read(bytes(buffer, buffer + size));
    EXPECT_EQ(pj_str_view(b.session.peer_sdes.cname), "abc");
    EXPECT_EQ(pj_str_view(b.session.peer_sdes.name), "");
    EXPECT_EQ(pj_str_view(b.session.peer_sdes.note), "n");

    // An empty text at the very end.
    b.read({0x81, 202, 0, 2, 0, 0, 0, 9, 2, 0, 1, 0});
    // The last item ends with the packet, with no zero after it. The empty CNAME still replaces
    // abc, though the chunk's SSRC 9 isn't that of a.
    EXPECT_EQ(pj_str_view(b.session.peer_sdes.cname), "");

    struct {
        std::string reason;
        // 8 bytes of header and SSRC, then a length byte and the text, filled up to a multiple of
        // four: 1 + 19 is 20 and 1 + 18 is filled up to 20, so both long reasons make 28.
        size_t size;
        bool call_terminated;
        bool setup_error;
    } const byes[] = {
        {"", 8, false, false},
        {"bye", 12, false, false},
        {"KO_CALL_SETUP_ERROR", 28, true, true},
        {"KO_CALL_TERMINATED", 28, true, false},
    };
    for (const auto& c : byes) {
        const pj_str_t reason = pj_str_of(c.reason);
        size = sizeof buffer;
        ASSERT_EQ(pjmedia_rtcp_build_rtcp_bye(&a.session, buffer, &size, &reason), PJ_SUCCESS);
        EXPECT_EQ(size, c.size) << c.reason;
        b.read(bytes(buffer, buffer + size));
        // The flags describe the last BYE only: the setup error of the third case must be gone
        // after the fourth.
        EXPECT_EQ(b.session.feedback.bye_call_terminated, c.call_terminated) << c.reason;
        EXPECT_EQ(b.session.feedback.bye_setup_error, c.setup_error) << c.reason;
    }

    // The length of a reason is one byte, so 255 is the limit. The buffer isn't the cause here, as
    // 268 bytes would fit in 300.
    const std::string too_long(256, 'x');
    const pj_str_t reason = pj_str_of(too_long);
    size = sizeof buffer;
    EXPECT_EQ(pjmedia_rtcp_build_rtcp_bye(&a.session, buffer, &size, &reason), PJ_EINVAL);
    size = 7;
    EXPECT_EQ(pjmedia_rtcp_build_rtcp_bye(&a.session, buffer, &size, nullptr), PJ_ETOOSMALL);
}

TEST(Rtcp, CompoundIsReadUpToItsFirstBadLength)
{
    // The length field counts 32-bit words less one: 1 stands for 8 bytes.
    const bytes remb_reset{0x81, 209, 0, 1, 0, 0, 0, 9};
    const bytes rr{0x80, 201, 0, 1, 0, 0, 0, 9};
    // Length 0 covers 4 bytes and leaves no room for the SSRC; the next packet claims 12 bytes and
    // has 8.
    const bytes without_length{0x80, 201, 0, 0, 0, 0, 0, 9};
    const bytes too_long{0x80, 201, 0, 2, 0, 0, 0, 9};
    const bytes npsi{0x8F, 206, 0, 3, 0, 0, 0, 9, 0, 0, 0, 0, 'N', 'P', 'S', 'I'};
    // The length is right, but the four letters that name the message are absent. It gives no
    // flag, and reading goes on to fmt_13.
    const bytes cut_afb{0x8F, 206, 0, 2, 0, 0, 0, 9, 0, 0, 0, 0};
    const bytes fmt_13{0x8D, 205, 0, 2, 0, 0, 0, 9, 0, 0, 0, 0};
    struct {
        bytes compound;
        uint32_t flags;
    } const cases[] = {
        {remb_reset, PJMEDIA_RTCP_REMB_RESET},
        {concat({rr, remb_reset}), PJMEDIA_RTCP_RR | PJMEDIA_RTCP_REMB_RESET},
        {concat({rr, too_long}), PJMEDIA_RTCP_RR},
        {concat({rr, without_length, remb_reset}), PJMEDIA_RTCP_RR},
        {concat({npsi, cut_afb, fmt_13}), PJMEDIA_RTCP_NPSI | PJMEDIA_RTCP_TRANSPORT_FEEDBACK},
    };
    for (const auto& c : cases) {
        uint32_t flags;
        // The 13 is the format to be taken as transport feedback; fmt_13 carries it in the low
        // five bits of 0x8D.
        ASSERT_EQ(pjmedia_get_rtcp_flags(c.compound.data(), c.compound.size(), &flags, 13), PJ_SUCCESS);
        EXPECT_EQ(flags, c.flags);
        rtcp_peer peer(rtcp_test_setting(1), 9);
        peer.read(c.compound);
        EXPECT_EQ(peer.session.feedback.remb_reset, (c.flags & PJMEDIA_RTCP_REMB_RESET) != 0);
    }
    uint32_t flags;
    EXPECT_EQ(pjmedia_get_rtcp_flags(rr.data(), 7, &flags, -1), PJ_EBUG);
}

TEST(Rtcp, FeedbackCountsOnlyFromThePeerAboutOwnStreams)
{
    // The peer is 9, and the own streams are 1 and the fec_ssrc 2. Both SSRCs have to match, so 3
    // fails as the media and 8 as the sender.
    struct {
        uint8_t sender_ssrc;
        uint8_t media_ssrc;
        bool accepted;
    } const cases[] = {{9, 1, true}, {9, 2, true}, {9, 3, false}, {8, 1, false}};
    for (const auto& c : cases) {
        pjmedia_rtcp_setting setting = rtcp_test_setting(1);
        setting.fec_ssrc = 2;
        rtcp_peer peer(setting, 9);
        peer.read({0x81, 206, 0, 2, 0, 0, 0, c.sender_ssrc, 0, 0, 0, c.media_ssrc});
        EXPECT_EQ(peer.session.feedback.pli, c.accepted) << int{c.sender_ssrc} << " " << int{c.media_ssrc};
        EXPECT_EQ(peer.session.stat.rtcp.pli.received, c.accepted ? 1u : 0u);
    }
}

TEST(Rtcp, RoundTripTimesOutOfRangeAreCutOrDropped)
{
    rtcp_peer peer(rtcp_test_setting(1), 2);
    const pjmedia_rtt_stat& rtt = peer.session.stat.tx.fast_rr_rtt;
    constexpr int32_t TOLERANCE_USEC = 100'000;
    add_round_trip(&peer, 2000);
    add_round_trip(&peer, 10'000);
    // The raw value is kept as it came, while the normalised one is held at 6 s after the jump
    // from 2 s. The average of 2 and 6 is 4 s. A second trip of 10 s passes unchanged.
    EXPECT_NEAR(rtt.raw.total.last, 10'000'000, TOLERANCE_USEC);
    EXPECT_NEAR(rtt.normalised.total.last, 6'000'000, 3 * TOLERANCE_USEC);
    EXPECT_NEAR(rtt.average, 4'000'000, 2 * TOLERANCE_USEC);
    EXPECT_NEAR(rtt.min_average, 2'000'000, 2 * TOLERANCE_USEC);
    add_round_trip(&peer, 10'000);
    EXPECT_NEAR(rtt.normalised.total.last, 10'000'000, TOLERANCE_USEC) << "it wasn't by chance";

    // 31 s is too long and a trip can't be negative; both are dropped, so the count stays at 3.
    add_round_trip(&peer, 31'000);
    add_round_trip(&peer, -1000);
    EXPECT_EQ(rtt.raw.total.count, 3);
}

/// Packets carry times of the wall clock, which may be set during the call.
TEST(Rtcp, RoundTripsAreMeasuredAfterTheWallClockWasSet)
{
    for (const int32_t step_ms : {-900, -100, 100, 900}) {
        rtcp_peer peer(rtcp_test_setting(1), 2);
        // One millisecond is 1'000'000 of these units. A step of 100 ms leaves the two clocks
        // apart, while 900 ms is enough for NTP time to be set to the wall clock again; the trip
        // must come out as 50 ms either way.
        peer.sender.ts_base.u64 += static_cast<uint64_t>(step_ms * int64_t{1'000'000});
        pj_time_val wall;
        pj_gettimeofday(&wall);
        for (int i = 0; i < 3; i++)
            add_round_trip(&peer, 50, (int64_t{wall.sec} * 1000 + wall.msec) * 1000);
        const pjmedia_rtt_stat& rtt = peer.session.stat.tx.fast_rr_rtt;
        EXPECT_EQ(rtt.raw.total.count, 3) << step_ms;
        EXPECT_NEAR(rtt.raw.total.last, 50'000, 20'000) << step_ms;
    }
}

TEST(Rtcp, NtpTimeFollowsTheWallClockOnlyWhenItIsFarOff)
{
    rtcp_peer peer(rtcp_test_setting(1), 2);
    const auto error_ms = [&](int32_t drift_ms) {
        // Each call works on a copy, so a correction made for one drift doesn't carry over to the
        // next.
        pjmedia_rtcp_sender sender = peer.sender;
        sender.ts_base.u64 += static_cast<uint64_t>(drift_ms * int64_t{1'000'000});  // the counter runs behind
        uint64_t ntp;
        pjmedia_rtcp_get_ntp_now(&sender, &ntp);
        pj_time_val wall;
        pj_gettimeofday(&wall);
        // The lower 32 bits are the fraction, hence the division by 2^32; 2208988800 s lie between
        // 1900, where NTP starts, and 1970.
        const double ntp_seconds = static_cast<double>(ntp) / 4294967296.0 - 2208988800.0;
        return (wall.sec + wall.msec / 1000.0 - ntp_seconds) * 1000;
    };
    EXPECT_NEAR(error_ms(0), 0, 50);
    // A drift of 300 ms stays as it is and one of 500 ms is corrected to about 0, in either
    // direction.
    EXPECT_NEAR(error_ms(300), 300, 50);
    EXPECT_NEAR(error_ms(-300), -300, 50);
    EXPECT_NEAR(error_ms(500), 0, 50);
    EXPECT_NEAR(error_ms(-500), 0, 50);
}
