/// The order of received packets.

#include <ostream>

#include <gmock/gmock.h>
#include <pjmedia/rtp.h>

// Feeds sequence numbers to a session one by one and checks two things: the flags and distance
// reported for each packet, and how many packets should have come so far. That total follows from
// the session's own counters, so it shows whether a duplicate, a late packet, a restart or a
// resync moved them. The operators let gmock compare and print a status.
static bool operator==(const rtp_seq_status& a, const rtp_seq_status& b)
{
    return a.flags == b.flags && a.diff == b.diff;
}
static std::ostream& operator<<(std::ostream& out, const rtp_seq_status& status)
{
    return out << "{" << status.flags << ", " << status.diff << "}";
}

namespace {

rtp_seq_status update(pjmedia_rtp_seq_session& seq, uint16_t seq_no)
{
    rtp_seq_status status;
    rtp_seq_session_update(&seq, seq_no, 0, &status);
    return status;
}

/// Packets that should have come.
uint32_t expected(const pjmedia_rtp_seq_session& seq)
{
    // cycles grows by 65536 with each wrap: base 65534 and highest number 0 after one wrap give
    // 65536 + 0 - 65534 + 1 = 3.
    return seq.cycles + seq.max_seq - seq.base_seq + 1;
}

}  // namespace

TEST(RtpSeq, TellsThePlaceOfEachPacket)
{
    pjmedia_rtp_seq_session seq;
    rtp_seq_session_start(&seq, 65534, 0);
    // The limits show in pairs. Against 2999, number 2700 is 299 behind and merely late, but 2699
    // is 300 behind and bad. 5999 is 3000 ahead and bad too, yet when 6000 follows directly, the
    // session restarts there and counts from 1.
    const struct {
        uint16_t seq_no;
        rtp_seq_status status;
        uint32_t expected;
    } packets[] = {
        {65534, {0, 1}, 1},
        {65535, {0, 1}, 2},
        {0, {0, 1}, 3},
        {0, {PJMEDIA_RTP_SEQ_DUPLICATE, 0}, 3},
        {65535, {PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0}, 3},
        {2999, {0, 2999}, 3002},
        {2700, {PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0}, 3002},
        {2699, {PJMEDIA_RTP_SEQ_BAD | PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0}, 3002},
        {5999, {PJMEDIA_RTP_SEQ_BAD | PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0}, 3002},
        {6000, {PJMEDIA_RTP_SEQ_RESTARTED | PJMEDIA_RTP_SEQ_PROBATION, 1}, 1},
        {6001, {0, 1}, 2},
    };
    for (const auto& packet : packets) {
        EXPECT_EQ(update(seq, packet.seq_no), packet.status) << packet.seq_no;
        EXPECT_EQ(expected(seq), packet.expected) << packet.seq_no;
    }

    // Announced beforehand, the jump restarts at the first packet instead of needing a second one
    // in sequence.
    rtp_seq_session_expect_jump(&seq, 1000);
    EXPECT_EQ(update(seq, 1000).flags, PJMEDIA_RTP_SEQ_RESTARTED | PJMEDIA_RTP_SEQ_PROBATION);
}

TEST(RtpSeq, BeginsAtNumberZeroWithoutLosses)
{
    pjmedia_rtp_seq_session seq;
    rtp_seq_session_start(&seq, 0, 0);
    EXPECT_EQ(update(seq, 0), (rtp_seq_status{0, 1}));
    EXPECT_EQ(expected(seq), 1u);
}

TEST(RtpSeq, CountsFromTheRunThatEndsProbation)
{
    pjmedia_rtp_seq_session seq;
    seq.probation_length = 2;
    rtp_seq_session_start(&seq, 65535, 0);
    EXPECT_EQ(update(seq, 65535), (rtp_seq_status{PJMEDIA_RTP_SEQ_PROBATION, 1}));
    constexpr uint16_t BAD = PJMEDIA_RTP_SEQ_PROBATION | PJMEDIA_RTP_SEQ_BAD;
    EXPECT_EQ(update(seq, 65535), (rtp_seq_status{BAD | PJMEDIA_RTP_SEQ_DUPLICATE, 0}));
    EXPECT_EQ(update(seq, 0), (rtp_seq_status{BAD | PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0}));
    EXPECT_EQ(update(seq, 1), (rtp_seq_status{0, 1}));
    EXPECT_EQ(update(seq, 3), (rtp_seq_status{0, 2}));
    // 0 and 1 were the run that ended probation, so counting starts at 0: 3 - 0 + 1 = 4. The lost
    // 2 is included, 65535 is not.
    EXPECT_EQ(expected(seq), 4u);
}

TEST(RtpSeq, GoesOnWithAnotherNumber)
{
    for (const uint16_t next : {0, 5, 1000, 65535}) {
        pjmedia_rtp_seq_session seq;
        rtp_seq_session_start(&seq, 100, 0);
        // Steps of 1000 stay below the limit for a bad jump and pass 65535 three times, so the
        // total to keep includes cycles.
        for (uint32_t seq_no = 100; seq_no < 200'000; seq_no += 1000)
            update(seq, static_cast<uint16_t>(seq_no));
        const uint32_t before = expected(seq);
        rtp_seq_session_resync(&seq, next);
        EXPECT_EQ(expected(seq), before) << next;
        EXPECT_EQ(update(seq, next), (rtp_seq_status{0, 1})) << next;
        EXPECT_EQ(expected(seq), before + 1) << next;
    }
}
