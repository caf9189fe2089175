/// The order of received packets, after the scheme of RFC 3550, appendix A.1.

#include <algorithm>

#include <pj/log.h>
#include <pjmedia/rtp.h>

namespace {

constexpr char SENDER[] = "rtp.c";

constexpr uint32_t SEQ_RANGE = 65536;
constexpr uint32_t NO_BAD_SEQ = SEQ_RANGE + 1;
/// Gaps from here on are jumps.
constexpr uint16_t MAX_DROPOUT = 3000;
/// Packets that are so late or later are jumps too.
constexpr uint16_t MAX_MISORDER = 300;

void raise_max(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp)
{
    seq->max_seq = seq_no;
    seq->max_timestamp = timestamp;
}

rtp_seq_status update_in_probation(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp)
{
    const uint32_t before = seq->max_seq;
    // Number 0 begins a new run too: nothing has counted yet that a wrap could go on from.
    if (seq_no == before + 1) {
        raise_max(seq, seq_no, timestamp);
        --seq->probation;
        return {static_cast<uint16_t>(seq->probation ? PJMEDIA_RTP_SEQ_PROBATION : 0), 1};
    }
    rtp_seq_session_init(seq, seq_no, timestamp);
    seq->probation = seq->probation_length - 1;
    const int reason = seq_no == before ? PJMEDIA_RTP_SEQ_DUPLICATE : PJMEDIA_RTP_SEQ_OUT_OF_ORDER;
    return {static_cast<uint16_t>(PJMEDIA_RTP_SEQ_PROBATION | PJMEDIA_RTP_SEQ_BAD | reason), 0};
}

rtp_seq_status update(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp)
{
    if (seq->probation_length && seq->probation)
        return update_in_probation(seq, seq_no, timestamp);

    const auto ahead = static_cast<uint16_t>(seq_no - seq->max_seq);
    if (ahead == 0)
        return {PJMEDIA_RTP_SEQ_DUPLICATE, 0};
    if (ahead < MAX_DROPOUT) {
        if (seq_no < seq->max_seq)
            seq->cycles += SEQ_RANGE;
        raise_max(seq, seq_no, timestamp);
        return {0, ahead};
    }
    if (ahead > SEQ_RANGE - MAX_MISORDER)
        return {PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0};

    // Two packets in a row after a jump: the peer began anew.
    if (seq_no == seq->bad_seq) {
        rtp_seq_session_init(seq, seq_no, timestamp);
        PJ_LOG(4, SENDER, "Large jump between sequences numbers. Restart RTCP seq session.");
        return {PJMEDIA_RTP_SEQ_RESTARTED | PJMEDIA_RTP_SEQ_PROBATION, 1};
    }
    seq->bad_seq = static_cast<uint16_t>(seq_no + 1);
    return {PJMEDIA_RTP_SEQ_BAD | PJMEDIA_RTP_SEQ_OUT_OF_ORDER, 0};
}

}  // namespace

void rtp_seq_session_init(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp)
{
    raise_max(seq, seq_no, timestamp);
    seq->cycles = 0;
    seq->base_seq = seq_no;
    seq->bad_seq = NO_BAD_SEQ;
}

void rtp_seq_session_start(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp)
{
    rtp_seq_session_init(seq, seq_no, timestamp);
    seq->max_seq = static_cast<uint16_t>(seq_no - 1);
    // The step from 65535 to a first packet with number 0 is counted as a wrap. It must end at none.
    if (seq_no == 0)
        seq->cycles = -SEQ_RANGE;
    seq->probation = seq->probation_length;
}

void rtp_seq_session_update(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp, rtp_seq_status* status)
{
    const rtp_seq_status result = update(seq, seq_no, timestamp);
    if (status)
        *status = result;
}

void rtp_seq_session_expect_jump(pjmedia_rtp_seq_session* seq, uint16_t seq_no)
{
    if (seq->probation_length && seq->probation)
        return;
    seq->max_seq = static_cast<uint16_t>(seq_no - MAX_DROPOUT);
    seq->bad_seq = seq_no;
}

void rtp_seq_session_resync(pjmedia_rtp_seq_session* seq, uint16_t seq_no)
{
    const auto highest = static_cast<int32_t>(seq->cycles + seq->max_seq);
    const auto base_seq = static_cast<int32_t>(seq->base_seq);
    // The new base lies as far before the new number as the old one lay before the next number. Where that is below 0,
    // the numbers have wrapped in between.
    const int32_t base = base_seq + seq_no - std::max(highest, base_seq) - 1;
    const uint32_t cycles = static_cast<uint32_t>(-(base >> 16)) * SEQ_RANGE;
    const uint32_t new_highest = seq_no - 1 + cycles;

    seq->base_seq = static_cast<uint16_t>(base);
    seq->max_seq = static_cast<uint16_t>(new_highest);
    seq->cycles = new_highest - seq->max_seq;
    seq->bad_seq = NO_BAD_SEQ;
}
