/// RTCP feedback between two peers.

#include <functional>
#include <vector>

#include <gmock/gmock.h>

#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/transport_feedback_util.h>

#include "rtcp_peer.h"
#include "testing/test_pool.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

using bytes = std::vector<uint8_t>;

// Lets a reader take the last word of a NACK as the request's own number. That word has the same
// shape as an entry of the list, so the packet alone does not tell them apart.
constexpr uint32_t ALL_FEATURES = PJMEDIA_RTCP_PLI_HAS_SEQ | PJMEDIA_RTCP_NACK_HAS_SEQ;

pjmedia_rtcp_setting setting(uint32_t ssrc, bool standard_mode)
{
    pjmedia_rtcp_setting setting = rtcp_test_setting(ssrc);
    setting.standard_mode = standard_mode;
    return setting;
}

class RtcpFeedback : public testing::Test {
protected:
    /// What a writer makes of a buffer that is just large enough; it must refuse a smaller one.
    static bytes build(const std::function<pj_status_t(uint8_t*, size_t*)>& writer)
    {
        // The filling is not zero, so a padding byte that a writer forgets to clear shows up in
        // the comparison.
        bytes packet(1400, 0xEE);
        size_t size = packet.size();
        // The size goes in as the room there is and comes back as the length written. The writer
        // runs a second time below, so it must give the same length from the same session.
        EXPECT_EQ(writer(packet.data(), &size), PJ_SUCCESS);
        packet.resize(size);
        size--;
        EXPECT_EQ(writer(packet.data(), &size), PJ_ETOOSMALL);
        return packet;
    }

    // The two peers mirror each other: each one's own SSRC is the SSRC the other expects, so what
    // one builds the other accepts as meant for it.
    rtcp_peer here_{rtcp_test_setting(0x0A), 0x0B};
    rtcp_peer there_{rtcp_test_setting(0x0B), 0x0A};
    test_pool pool_;
};

}  // namespace

TEST_F(RtcpFeedback, PacketsAndWhatPeersReadInThem)
{
    pjmedia_rtcp_session* from = &here_.session;
    pjmedia_rtcp_session* to = &there_.session;
    // The packet has one byte for this number, so 0x107 travels as 7.
    from->stat.rtcp.fir_seq = 0x107;
    from->stat.rtcp.last_npsi_sent = {{{7, 9}, 2}, 3, 4, 0x0506};
    // An entry names one number and has a 16-bit mask for the 16 after it. With 100 as the first,
    // bit 0 is 101 and bit 15 is 116, together 0x8001. 118 is out of reach and needs a second
    // entry.
    const uint16_t missing[] = {100, 101, 116, 118};
    const uint16_t rtp_seq = 0x1234;
    // Only the parts marked true are written. The score is read before the state of video, while
    // the peer's bandwidth is still unknown and reads as -1; in the other order the 500 from video
    // would already be there.
    const pjmedia_rtcp_peer_feedback aqs = {{}, {}, {true, 3}};
    const pjmedia_rtcp_peer_feedback video = {{true, 500}, {true, 1}, {}};

    const struct {
        const char* name;
        std::function<pj_status_t(uint8_t*, size_t*)> write;
        bytes packet;  ///< without the sender's SSRC at byte 4
        // Called after the packet was read. It looks at the session that all cases share, so a
        // case may have to undo what the one before left: the PLI without a number must replace
        // the 9 by PJMEDIA_RTCP_NO_SEQ.
        std::function<bool()> was_read;
    } cases[] = {
        {"NACK with a number",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_nack_with_seq(from, 9, b, s, missing); },
         {0x81, 205, 0, 5, 0, 0, 0, 11, 0, 100, 0x80, 1, 0, 118, 0, 0, 0, 0, 0, 9},
         [&] {
             const pjmedia_rtcp_nack_list& list = to->stat.rtcp.last_nack_received;
             return std::equal(std::begin(missing), std::end(missing), list.seq, list.seq + list.count) &&
                    to->stat.rtcp.last_nack_received_seq == 9;
         }},
        {"PLI with a number",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_pli_with_seq(from, 9, b, s); },
         {0x81, 206, 0, 3, 0, 0, 0, 11, 0, 0, 0, 9},
         [&] { return to->feedback.pli && to->feedback.pli_seq == 9; }},
        {"PLI",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_pli(from, b, s); },
         {0x81, 206, 0, 2, 0, 0, 0, 11},
         [&] { return to->feedback.pli_seq == PJMEDIA_RTCP_NO_SEQ; }},
        {"FIR",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_fir(from, b, s); },
         {0x84, 206, 0, 4, 0, 0, 0, 11, 0, 0, 0, 10, 0, 0, 0, 7},
         [&] { return to->feedback.fir; }},
        {"RPSI",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_rpsi(from, b, s, 97, 5, nullptr); },
         {0x83, 206, 0, 3, 0, 0, 0, 11, 8, 97, 5, 0},
         [&] { return to->feedback.rpsi_ltr_index == 5 && !to->feedback.rpsi_rtp_seq_valid; }},
        {"RPSI with the reference's number",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_rpsi(from, b, s, 97, 5, &rtp_seq); },
         {0x83, 206, 0, 4, 0, 0, 0, 11, 24, 97, 5, 0x12, 0x34, 0, 0, 0},
         [&] { return to->feedback.rpsi_rtp_seq_valid && to->feedback.rpsi_rtp_seq == 0x1234; }},
        {"CC",
         [&](uint8_t* b, size_t* s) {
             return pjmedia_rtcp_build_rtcp_cc(from, b, s, 2, PJMEDIA_RTCP_CC_GOP_INTEGRITY, 0x10000);
         },
         {0x8F, 205, 0, 4, 0, 0, 0, 11, 0, 4, 0, 2, 0, 1, 0, 0},
         [&] { return to->feedback.cc && to->feedback.cc_seq == 2 && to->feedback.cc_peer_rx_bitrate == 0x10000; }},
        {"NPSI",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_npsi(from, b, s); },
         {0x8F, 206, 0, 5, 0, 0, 0, 0, 'N', 'P', 'S', 'I', 3, 4, 5, 6, 0, 7, 0, 2},
         [&] {
             // The missing numbers 7 and 9 travel as one entry, 7 with mask 2: bit 1 stands for
             // the second number after 7.
             const pjmedia_rtcp_npsi& npsi = to->stat.rtcp.last_npsi_received;
             return to->feedback.npsi && npsi.seq == 3 && npsi.ltr_rtp_seq == 0x0506 && npsi.nacks.count == 2 &&
                    npsi.nacks.seq[1] == 9;
         }},
        {"quality score",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_afb_prst(from, b, s, &aqs); },
         {0x8F, 206, 0, 5, 0, 0, 0, 0, 'P', 'R', 'S', 'T', 0, 4, 0x1A, 2, 8, 3, 0, 0},
         [&] { return to->stat.tx.peer_aqs == 3 && pjmedia_rtcp_get_peer_sender_bwe(to) == -1; }},
        {"state of video",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_afb_prst(from, b, s, &video); },
         {0x8F, 206, 0, 6, 0, 0, 0, 0, 'P', 'R', 'S', 'T', 0, 9, 0x0A, 3, 8, 0xF4, 3, 0x12, 2, 8, 1, 0},
         [&] { return pjmedia_rtcp_get_peer_sender_bwe(to) == 500 && pjmedia_rtcp_get_peer_freeze_state(to) == 1; }},
        {"pause",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_afb_vp(from, b, s, 0x0102); },
         {0x8F, 206, 0, 4, 0, 0, 0, 0, 'A', 'V', 'P', 'A', 1, 1, 2, 0},
         [&] { return to->feedback.video_pause && to->feedback.video_pause_state == 0x0102; }},
        {"estimate",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_remb(from, b, s, 70000); },
         {0x81, 208, 0, 2, 0, 1, 0x11, 0x70},
         [&] { return to->stat.peer.rx_estimate == 70000 && !to->stat.peer.rx_estimate_is_probe; }},
        {"probed estimate",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_remb_probe(from, b, s, 70001); },
         {0x81, 210, 0, 2, 0, 1, 0x11, 0x71},
         [&] { return to->stat.peer.rx_estimate == 70001 && to->stat.peer.rx_estimate_is_probe; }},
        {"estimate afresh",
         [&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_remb_rst(from, b, s); },
         {0x81, 209, 0, 1},
         [&] { return to->feedback.remb_reset; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        bytes expected = c.packet;
        const uint8_t ssrc[] = {0, 0, 0, 0x0A};
        // The length in bytes 2 and 3 already counts these four bytes. It is in 32-bit words less
        // one: the shortest packet of the table has 4 bytes there and 8 here, so its length is 1.
        expected.insert(expected.begin() + 4, std::begin(ssrc), std::end(ssrc));
        const bytes packet = build(c.write);
        EXPECT_THAT(packet, ElementsAreArray(expected));
        // The features are on for all cases, so the plain PLI also shows that a missing number is
        // noticed by the packet's length.
        there_.read(packet, ALL_FEATURES);
        EXPECT_TRUE(c.was_read());
    }
}

TEST_F(RtcpFeedback, ManyMissingPackets)
{
    std::vector<uint16_t> missing;
    // Steps of 20 are wider than the 16 numbers a mask reaches, so each missing packet needs an
    // entry of 4 bytes.
    for (uint16_t i = 0; i < 200; i++)
        missing.push_back(static_cast<uint16_t>(20 * i));
    const bytes packet =
        build([&](uint8_t* b, size_t* s) { return pjmedia_rtcp_build_rtcp_nack(&here_.session, b, s, missing); });
    // The writer stops at 127 entries although all 200 would take 812 bytes and fit into the 1400
    // it is given.
    EXPECT_EQ(packet.size(), 12 + 127 * 4u);
    there_.read(packet);
    const pjmedia_rtcp_nack_list& list = there_.session.stat.rtcp.last_nack_received;
    // The reader has a limit of its own and keeps the numbers from the front of the list.
    EXPECT_EQ(list.count, PJMEDIA_RTCP_MAX_NACKS);
    EXPECT_EQ(list.seq[99], 99 * 20);
}

TEST_F(RtcpFeedback, EstimatesInBothLayouts)
{
    for (const bool standard_mode : {false, true}) {
        rtcp_peer here(setting(0x0A, standard_mode), 0x0B);
        rtcp_peer silent(setting(0x0A, standard_mode), 0x0C);
        rtcp_peer unknown(setting(0x0A, standard_mode), 0x0D);  // came, but there is no estimate yet
        unknown.session.stat.rx.packets = 1;
        rtcp_peer there(setting(0x0B, standard_mode), 0x0A);
        here.session.local_estimate = 1000000;
        here.session.stat.rx.packets = 1;
        // Only the first and the last session have both packets and an estimate. They give two
        // packets of 24 bytes; the two in the middle are skipped, which makes 48 bytes in all.
        pjmedia_rtcp_session* sessions[] = {&here.session, &silent.session, &unknown.session, &here.session};

        bytes packet(96);
        size_t size = packet.size();
        ASSERT_EQ(pjmedia_rtcp_build_rtcp_fb_remb(sessions, 4, packet.data(), &size), PJ_SUCCESS);
        ASSERT_EQ(size, 48u);
        packet.resize(24);
        // The rate is an 18-bit mantissa and a 6-bit exponent: 250,000 << 2 is 1,000,000. The
        // layouts differ in the second byte, which holds the exponent 2 and the top two mantissa
        // bits, both set: the exponent is above them in 0x0B and below them in 0xC2.
        EXPECT_THAT(bytes(&packet[16], &packet[20]), ElementsAre(1, standard_mode ? 0x0B : 0xC2, 0xD0, 0x90));
        there.read(packet);
        EXPECT_EQ(there.session.stat.peer.rx_estimate, 1000000u);

        // This also clears the top two mantissa bits, leaving 53,392 << 15, about 1.75 Gbit/s. The
        // packet is refused and the earlier estimate stays.
        packet[17] = standard_mode ? 15 << 2 : 15;  // an exponent that makes the rate too large
        there.read(packet);
        EXPECT_EQ(there.session.stat.peer.rx_estimate, 1000000u);
    }
}

TEST_F(RtcpFeedback, TransportFeedbackTravels)
{
    for (const bool standard_mode : {false, true}) {
        rtcp_peer here(setting(0x0A, standard_mode), 0x0B);
        rtcp_peer there(setting(0x0B, standard_mode), 0x0A);
        tfb_receive_state* received = nullptr;
        ASSERT_EQ(tfb_create(pool_, &received, nullptr), PJ_SUCCESS);
        bytes packet(1400);
        size_t size = packet.size();
        // Nothing was received, so there is nothing to tell. The same size is used again for the
        // next build, which relies on this call leaving it large enough.
        EXPECT_EQ(pjmedia_rtcp_build_rtcp_tf(&here.session, packet.data(), &size, received), PJ_EIGNORED);

        tfb_append_feedback(received, 0x0B, 100, 64000);
        tfb_append_feedback(received, 0x0B, 103, 65000);
        ASSERT_EQ(pjmedia_rtcp_build_rtcp_tf(&here.session, packet.data(), &size, received), PJ_SUCCESS);
        packet.resize(size);
        if (standard_mode) {  // the published layout
            // The base is 100 and the count 4, for 100 to 103. The reference time is in steps of
            // 64 ms, so 1 is the 64,000 µs of the first packet. The second came 1000 µs later, 4
            // steps of 250 µs.
            EXPECT_THAT(packet, ElementsAre(0x8F, 205, 0, 5, 0, 0, 0, 0x0A, 0, 0, 0, 0x0B, 0, 100, 0, 4, 0, 0, 1, 0,  //
                                            0xA4, 0, 0, 4));
        }
        // 101 and 102 are missing, 2 of the 4 numbers covered.
        EXPECT_FLOAT_EQ(here.session.transport_feedback.sent_loss_ratio, 0.5f);

        there.read(packet);
        ASSERT_EQ(there.session.transport_feedback.packet_count, 2u);
        EXPECT_EQ(there.session.transport_feedback.packets[1].ssrc, 0x0Bu);
        EXPECT_EQ(there.session.transport_feedback.packets[1].seq, 103);
        EXPECT_EQ(there.session.transport_feedback.packets[1].receive_time_us, 65000);
        // The peer's clock travels only in the layout that is not standard; one comparison checks
        // both directions.
        EXPECT_EQ(there.session.transport_feedback.peer_time != 0, !standard_mode);
        // Each round creates a state of its own and has to release it before the pointer goes out
        // of scope.
        tfb_destroy(&received, nullptr);
    }
}

TEST_F(RtcpFeedback, ResultsOfTheRelay)
{
    pjmedia_rtcp_session* session = &there_.session;
    // The session is given a lock for this test. Its memory comes from pool_, which outlives the
    // test body.
    ASSERT_EQ(pj_mutex_create_simple(pool_, "relay", &session->lock), PJ_SUCCESS);
    there_.read({0x8F, 206, 0, 9, 0,  0, 0,    0x0A, 0, 0,   0,  0, 'S',  'B', 'W', 'A',  0, 20,  //
                 0x0A, 4,   8, 1, 16, 5, 0x12, 4,    8, 100, 16, 6, 0x1A, 6,   8,   0xC8, 1, 24, 0x80, 1, 0, 0});
    const pjmedia_server_allocation& allocation = session->server_allocation;
    EXPECT_TRUE(allocation.is_new);
    EXPECT_EQ(allocation.num_participants, 5u);
    EXPECT_EQ(allocation.streams[0].bitrate, 100u);
    // The message gives each stream just one of its two subscriber words; the one left out reads
    // as 0.
    EXPECT_THAT(allocation.streams[0].subscribers, ElementsAre(6, 0));
    EXPECT_EQ(allocation.streams[1].bitrate, 200u);
    EXPECT_THAT(allocation.streams[1].subscribers, ElementsAre(0, 128));

    // The cases change one byte each in a copy of this packet. The first writes the value that is
    // already there and so sends it unchanged.
    const bytes paused = {0x89, 205, 0, 5, 0, 0, 0, 0x0A, 0, 0, 0, 0x0B, 0, 0, 0, 0x77, 0x20, 1, 0, 3, 0, 0, 0, 4};
    const struct {
        const char* what;
        size_t at;
        uint8_t value;
        uint32_t count;
    } cases[] = {
        {"paused", 0, 0x89, 1}, {"another type", 16, 0x10, 0}, {"too long", 17, 2, 0}, {"padding", 0, 0xA9, 0}};
    for (const auto& c : cases) {
        bytes packet = paused;
        packet[c.at] = c.value;
        there_.read(packet);
        // The count is that of the latest packet: a refused one sets it back to 0.
        EXPECT_EQ(session->stream_pause.count, c.count) << c.what;
    }
    // The accepted packet came first, so these checks also show that the refused ones after it
    // left its entry in place.
    EXPECT_EQ(session->stream_pause.entries[0].ssrc, 0x77u);
    EXPECT_EQ(session->stream_pause.entries[0].pause_id, 3);
    EXPECT_EQ(session->stream_pause.entries[0].value, 4);
    pj_mutex_destroy(session->lock);
}

TEST_F(RtcpFeedback, DamagedPacketsChangeNothing)
{
    // All are read before the first check, and none may leave a trace in the session. The cut
    // message claims 4 bytes where 2 are left; in the damaged one an inner length of 9 exceeds the
    // 4 bytes of the message.
    const bytes packets[] = {
        {0x83, 206, 0, 3, 0, 0, 0, 0x0A, 0, 0, 0, 0x0B, 12, 97, 5, 0},                    // padding not in bytes
        {0x83, 206, 0, 4, 0, 0, 0, 0x0A, 0, 0, 0, 0x0B, 8, 97, 5, 0, 0, 0, 0, 0},         // padding too short
        {0x84, 206, 0, 4, 0, 0, 0, 0x0A, 0, 0, 0, 0x0B, 0, 0, 0, 0x0B, 0, 0, 0, 1},       // not from the peer
        {0x8F, 206, 0, 4, 0, 0, 0, 0x0A, 0, 0, 0, 0, 'A', 'V', 'P', 'A', 0, 0, 1, 0},     // version 0
        {0x8F, 206, 0, 4, 0, 0, 0, 0x0A, 0, 0, 0, 0, 'P', 'R', 'S', 'T', 0, 4, 0x1A, 2},  // message cut
        {0x8F, 206, 0, 5, 0, 0, 0, 0x0A, 0, 0, 0, 0, 'P', 'R', 'S', 'T', 0, 4, 0x1A, 9, 8, 3, 0, 0},  // and damaged
    };
    for (const bytes& packet : packets)
        there_.read(packet);
    const pjmedia_rtcp_feedback& feedback = there_.session.feedback;
    EXPECT_FALSE(feedback.rpsi || feedback.fir || feedback.video_pause);
    EXPECT_EQ(there_.session.stat.tx.peer_aqs, 0);
}

TEST_F(RtcpFeedback, MarksPacketsForTheRelay)
{
    uint8_t packet[] = {0x91, 205, 0, 1, 1, 2, 3, 4};
    // The fixed header and the sender's SSRC take 8 bytes, and the call writes to both, so 7 are
    // refused.
    EXPECT_EQ(hbh_srtp_prepare_rtcp_header(packet, 7), PJ_EINVAL);
    EXPECT_EQ(hbh_srtp_prepare_rtcp_header(packet, 8), PJ_SUCCESS);
    // The mark takes away bit 0x10, the highest of the five format bits, and puts 1 in place of
    // the sender's SSRC.
    EXPECT_EQ(packet[0], 0x81);
    EXPECT_EQ(read_be32(packet + 4), 1u);
}
