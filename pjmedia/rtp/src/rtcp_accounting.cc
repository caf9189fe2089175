/// What is counted for each RTP packet that comes or goes.

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <optional>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pjmedia/transport_feedback_util.h>

#include "rtcp_packets.h"

namespace {

constexpr char SENDER[] = "rtcp.c";
// Two numbers at most this far apart have different places in the ring. A longer forward jump
// empties it.
constexpr int32_t MAX_RING_DISTANCE = PJMEDIA_RTCP_LOSS_RING - 1;
/// Extended numbers begin here, so that those before the first one are above 0 too.
constexpr uint32_t FIRST_CYCLE = 0x10000;
// Compared with a count that restart() sets back to 0, so a sender that began anew has to deliver
// this many again.
constexpr uint32_t MIN_PACKETS_FOR_JITTER = 25;

/// True until the first seconds of the connected call are over.
bool rtcp_in_init_stats_window(pjmedia_rtcp_session* session)
{
    // A window of 0 ms turns the whole feature off. Once found to be over, the window stays over
    // and the clock isn't asked again.
    if (session->params.init_stats_window_ms == 0 || session->reception.initial_window_over)
        return false;
    // Starts at 0 so that the window counts as still open if the query leaves it untouched.
    uint32_t connected_ms = 0;
    ko_system_context_get_connected_elapsed_ms(&connected_ms);
    session->reception.initial_window_over = connected_ms > session->params.init_stats_window_ms;
    return !session->reception.initial_window_over;
}

// ---- the loss ring ----

/// Begins with the packet that comes next. The counts go on.
void reset(pjmedia_loss_ring* ring)
{
    // 0 can mark an empty place because extended numbers are far above it. Packets that still wait
    // for a verdict are dropped here without one, so a caller who wants them counted has to do
    // that first.
    std::fill(std::begin(ring->seq), std::end(ring->seq), 0);
    // A highest number of 0 is the sign by which add() knows that the next packet starts the
    // numbering.
    ring->highest_seq = 0;
    ring->next_seq = 0;
    ring->loss_run = 0;
}

/// The verdict on the next packet.
void judge_next(pjmedia_loss_ring* ring, bool is_received)
{
    ring->next_seq++;
    ring->expected++;
    ring->received += is_received;
    ring->loss_run = is_received ? 0 : ring->loss_run + 1;
    // The lower bound keeps an earlier, longer run and the upper one fits the result into a byte:
    // with 3 as the longest so far, a run of 2 leaves 3, a run of 5 gives 5 and a run of 300 gives
    // 255.
    ring->longest_loss_run = static_cast<uint8_t>(std::clamp<uint32_t>(ring->loss_run, ring->longest_loss_run, 255));
}

bool is_next_received(const pjmedia_loss_ring& ring)
{
    // A place holds the whole extended number, not just a flag. What an older packet left in the
    // same place doesn't match, so places needn't be cleared after a verdict.
    return ring.seq[ring.next_seq % PJMEDIA_RTCP_LOSS_RING] == ring.next_seq;
}

/// Packets further behind the highest than the reorder window are judged; before that, only those that came and that no
/// missing one precedes.
void judge(pjmedia_loss_ring* ring, uint32_t min_distance)
{
    // With a window of 3, the highest at 10 and the next at 5, this judges 5 and 6 and stops at 7,
    // as 7 + 3 is not below 10. Here a packet that hasn't come is finally lost.
    while (ring->next_seq + ring->reorder_window < ring->highest_seq)
        judge_next(ring, is_next_received(*ring));
    while (ring->next_seq + min_distance < ring->highest_seq && is_next_received(*ring))
        judge_next(ring, true);
}

int32_t steps_ahead(const pjmedia_loss_ring& ring, uint16_t seq_no)
{
    // The cast to 16 signed bits takes the shorter way round the wrap: with the highest at
    // 0x1FFFF, number 2 is 3 steps ahead. A negative result means that the packet is late.
    return static_cast<int16_t>(seq_no - static_cast<uint16_t>(ring.highest_seq));
}

// Places one packet in the ring and gives the verdicts that have become due. The order matters:
// extend the number, move the highest or widen the window, judge, and store last.
void add(pjmedia_loss_ring* ring, uint16_t seq_no, const ko_rtcp_params& params)
{
    // After such a jump the old and new numbers can't share the ring. A packet that is far behind
    // doesn't cause this, it is just late.
    if (steps_ahead(*ring, seq_no) > MAX_RING_DISTANCE)
        reset(ring);
    if (ring->highest_seq == 0) {
        ring->highest_seq = FIRST_CYCLE + seq_no;
        ring->next_seq = ring->highest_seq;
    }

    // The window never outgrows the ring: two packets that wait for their verdict would share a place.
    const auto min_distance = static_cast<uint32_t>(std::clamp(params.plr_min_disorder_dist, 0, MAX_RING_DISTANCE));
    // The maximum is applied last, so it wins should the minimum be greater.
    const auto max_distance = static_cast<uint32_t>(std::clamp(params.plr_max_disorder_dist, 0, MAX_RING_DISTANCE));
    const int32_t ahead = steps_ahead(*ring, seq_no);
    // For a late packet the negative step wraps in unsigned arithmetic and so subtracts.
    const uint32_t seq = ring->highest_seq + static_cast<uint32_t>(ahead);
    if (ahead > 0)
        ring->highest_seq = seq;
    else if (const auto late = static_cast<uint32_t>(-ahead); late > ring->reorder_window)
        ring->reorder_window = std::min(std::max(late, min_distance), max_distance);

    // Must come before the new number is stored, whose place may still hold a packet that waits
    // for its verdict. The highest itself is not judged here, since both loops stop below it.
    judge(ring, min_distance);
    // What comes after its verdict changes nothing and stays counted as lost. A duplicate just
    // writes the same number again.
    if (seq >= ring->next_seq)
        ring->seq[seq % PJMEDIA_RTCP_LOSS_RING] = seq;
}

// ---- steps of one received packet ----

void start(pjmedia_rtcp_session* session, const pjmedia_rtcp_rx_packet& packet, pj_timestamp now)
{
    // Replaces the average worked out from 0, which would need many packets to approach the real
    // size.
    session->stat.rx.average_packet_size = packet.payload_size;
    rtp_seq_session_start(&session->reception.seq, packet.seq, packet.rtp_ts);
    session->stat.rx.interval_a.start = now;
    session->stat.rx.interval_b.start = now;
}

/// The sender began anew: nothing is measured from its old packets to the new ones. The verdicts on the old ones stay.
void restart(pjmedia_rtcp_reception& reception)
{
    reception.received = 0;
    // 0 means that there is no earlier packet to compare with, so the first new one gives no
    // jitter sample.
    reception.transit = 0;
    reception.jitter = 0;
    reset(&reception.loss_ring);
}

bool is_over(const pjmedia_rtcp_interval_setting& setting, const pjmedia_rtcp_interval& interval, pj_timestamp now)
{
    return setting.enabled && pj_elapsed_msec64(&interval.start, &now) >= setting.length_ms;
}

void begin(pjmedia_rtcp_interval* interval, const pjmedia_loss_ring& ring, pj_timestamp now)
{
    interval->start = now;
    // The ring's counts run on for the whole session. An interval remembers where they stood and
    // later subtracts.
    interval->expected_at_start = ring.expected;
    interval->received_at_start = ring.received;
}

// Closes the intervals that are over. Packets without a verdict aren't in the counts yet and fall
// into a later interval.
void update_intervals(pjmedia_rtcp_session* session, pj_timestamp now)
{
    pjmedia_loss_ring* ring = &session->reception.loss_ring;
    if (pjmedia_rtcp_interval* a = &session->stat.rx.interval_a; is_over(session->interval_a, *a, now)) {
        a->fraction_lost =
            rtcp_fraction_lost(ring->expected - a->expected_at_start, ring->received - a->received_at_start);
        a->longest_loss_run = ring->longest_loss_run;
        // The current run itself goes on, so a loss that spans the boundary appears in the next
        // interval at its full length.
        ring->longest_loss_run = 0;
        begin(a, *ring, now);
    }
    if (pjmedia_rtcp_interval* b = &session->stat.rx.interval_b; is_over(session->interval_b, *b, now)) {
        const bool since_report = session->interval_b_since_last_report;
        // Either everything since the last report or just this interval is the base of the
        // fraction. The lost count below covers the whole session in both cases.
        const uint32_t expected = since_report ? session->reception.expected_at_last_report : b->expected_at_start;
        const uint32_t received = since_report ? session->reception.received_at_last_report : b->received_at_start;
        b->fraction_lost = rtcp_fraction_lost(ring->expected - expected, ring->received - received);
        b->lost = ring->expected - ring->received;
        begin(b, *ring, now);
    }
}

void update_jitter(pjmedia_rtcp_session* session, uint32_t rtp_ts, pj_timestamp now)
{
    pjmedia_rtcp_reception& reception = session->reception;
    const auto arrival = static_cast<uint32_t>(rtcp_ticks_to_units(static_cast<int64_t>(now.u64), session->clock_rate));
    // The two clocks have unrelated origins, so the value means nothing by itself. Just its change
    // from packet to packet is used, and there the offset and the 32-bit wrap cancel out.
    const uint32_t transit = arrival - rtp_ts;
    pjmedia_interval_stat* stat = &session->stat.rx.jitter;
    if (reception.transit != 0 && reception.received >= MIN_PACKETS_FOR_JITTER) {
        // Widened to 64 bits first, because the absolute value of the smallest 32-bit number
        // doesn't fit into 32 bits.
        const auto change = static_cast<uint32_t>(std::abs(int64_t{static_cast<int32_t>(transit - reception.transit)}));
        // The jitter of RFC 3550, kept at 16 times its value to save fractions. From 160, which is
        // 10 units, a change of 26 gives 160 + 26 - 10 = 176, which is 11 units.
        reception.jitter += change - ((reception.jitter + 8) >> 4);
        rtcp_add_sample(stat, rtcp_units_to_usec(reception.jitter >> 4, session->clock_rate));
    } else {
        // Tells that there is no jitter yet.
        for (running_stat* each : {&stat->total, &stat->interval}) {
            if (each->count == 0)
                each->min = -1;
        }
    }
    reception.transit = transit;
}

// ---- the receive rate ----

/// Begins the next interval when one is over and tells its rate.
std::optional<float> close_rate_interval(pjmedia_rtcp_session* session, pj_timestamp now)
{
    pjmedia_rtcp_reception& reception = session->reception;
    const pj_timestamp start = reception.rate.start;
    // The very first call has no start to measure from: it opens an interval and returns no rate.
    const double elapsed_ms = start.u64 == 0 ? 0 : pj_elapsed_msec_double(&start, &now);
    if (start.u64 != 0 && elapsed_ms <= session->params.cur_rx_bitrate_calc_win_sz)
        return {};
    const uint64_t bytes = session->stat.rx.bytes - reception.rate.bytes;
    // The closed interval is kept, as pjmedia_rtcp_get_rx_bitrate() falls back on it while the new
    // one is still short.
    reception.previous_rate.start = start;
    reception.previous_rate.bytes = reception.rate.bytes;
    reception.rate.start = now;
    reception.rate.bytes = session->stat.rx.bytes;
    if (elapsed_ms <= 0)
        return {};
    // Bytes per millisecond times 8000 are bits per second: 125000 bytes in 1000 ms give 1000000.
    return static_cast<float>(static_cast<double>(bytes) * 8000 / elapsed_ms);
}

}  // namespace

// ---- what others use too ----

uint8_t rtcp_fraction_lost(uint32_t expected, uint32_t received)
{
    // Also covers an expected count of 0, which would otherwise be a divisor.
    if (received >= expected)
        return 0;
    // In 256ths, as RTCP reports have it: 1 lost of 4 gives 64. A total loss would be 256, which a
    // byte can't hold, hence 255.
    return static_cast<uint8_t>(std::min<uint64_t>(uint64_t{expected - received} * 256 / expected, 255));
}

int32_t rtcp_loss_period(const pjmedia_rtcp_session* session, uint32_t packets, uint32_t packet_length)
{
    // The packet length is in units of the RTP clock: 2 packets of 160 units at 8000 Hz last 40
    // ms.
    return rtcp_units_to_usec(uint64_t{packets} * packet_length, session->clock_rate);
}

uint32_t rtcp_count_lost(const pjmedia_rtcp_session& session)
{
    return session.reception.loss_ring.expected - session.reception.loss_ring.received +
           session.reception.lost_in_outages;
}

uint32_t rtcp_count_missing(const pjmedia_loss_ring& ring)
{
    uint32_t count = 0;
    // Looks at those still without a verdict. The highest is left out as it has come, and an empty
    // ring gives 0.
    for (uint32_t seq = ring.next_seq; seq < ring.highest_seq; seq++)
        count += ring.seq[seq % PJMEDIA_RTCP_LOSS_RING] != seq;
    return count;
}

void rtcp_update_lost(pjmedia_rtcp_session* session)
{
    pjmedia_rtcp_rx_stat* rx = &session->stat.rx;
    rx->lost = rtcp_count_lost(*session);
    if (rtcp_in_init_stats_window(session)) {
        // Overwritten as long as the window is open, so the last value from within it remains.
        rx->lost_in_initial_window = rx->lost;
        rx->lost_in_initial_window_valid = true;
    }
}

// ---- receiving ----

void pjmedia_rtcp_update_rx_rtp(pjmedia_rtcp_session* session, const pjmedia_rtcp_rx_packet* packet)
{
    pjmedia_rtcp_reception& reception = session->reception;
    pjmedia_rtcp_rx_stat* rx = &session->stat.rx;
    // A moving average in which the new packet weighs 1/32: from 1000, a packet of 1320 bytes
    // leads to 1010.
    rx->average_packet_size = (packet->payload_size + 31 * rx->average_packet_size) / 32;
    if (packet->size_only)
        return;
    const pj_timestamp now = pj_now();
    // Repeats while no packet has been counted, so discarded ones at the beginning don't fix the
    // starting point.
    if (rx->packets == 0)
        start(session, *packet, now);
    if (packet->discard)
        return;

    rx->packets++;
    if (rtcp_in_init_stats_window(session))
        rx->packets_in_initial_window = rx->packets;
    pjmedia_rtcp_update_rx_bytes(session, packet->payload_size, &now);
    if (!packet->not_payload)
        rx->payload_bytes += packet->payload_size;

    rtp_seq_status status;
    rtp_seq_session_update(&reception.seq, packet->seq, packet->rtp_ts, &status);
    // Has to precede the steps below, which would otherwise measure across the restart.
    if (status.flags & PJMEDIA_RTP_SEQ_RESTARTED)
        restart(reception);
    if (status.flags & PJMEDIA_RTP_SEQ_DUPLICATE)
        rx->duplicates++;
    if ((status.flags & PJMEDIA_RTP_SEQ_OUT_OF_ORDER) && !(status.flags & PJMEDIA_RTP_SEQ_PROBATION))
        rx->reordered++;
    // Such a packet is in the totals above but touches neither the loss ring nor the jitter.
    if (status.flags & PJMEDIA_RTP_SEQ_BAD) {
        rx->discarded++;
        return;
    }

    reception.received++;
    // Must run before add(), which empties the ring after such a jump. With 2 missing in the ring
    // and a step of 5000, 2 + 4999 packets are added.
    if (status.diff > MAX_RING_DISTANCE && !session->may_be_held_back)
        reception.lost_in_outages += rtcp_count_missing(reception.loss_ring) + status.diff - 1;
    add(&reception.loss_ring, packet->seq, session->params);
    if (status.diff >= 2)
        rtcp_add_sample(&rx->loss_period, rtcp_loss_period(session, status.diff - 1u, reception.packet_length));
    if (packet->update_lost)
        rtcp_update_lost(session);
    update_intervals(session, now);
    // Packets with the same timestamp, such as the parts of one picture, were due at one instant
    // but arrive one after another. Their spacing would pass for jitter, and so would a gap.
    if (status.diff == 1 && packet->rtp_ts != reception.last_rtp_ts)
        update_jitter(session, packet->rtp_ts, now);
    reception.last_rtp_ts = packet->rtp_ts;
}

void pjmedia_rtcp_update_rx_bytes(pjmedia_rtcp_session* session, uint32_t bytes, const pj_timestamp* now)
{
    pj_timestamp time;
    if (now)
        time = *now;
    else
        time = pj_now();

    pjmedia_rtcp_rx_stat* rx = &session->stat.rx;
    rx->bytes += bytes;
    sliding_window_meter_add(&rx->meter, bytes * 8, &time);
    const uint32_t rate = sliding_window_meter_get_rate(&rx->meter, &time);
    rx->peak_rate = std::max(rx->peak_rate, rate);

    // The meter gives a sample for each call, the older way just when an interval closes. That way
    // has to run even if the filter below isn't fed, since it also moves the intervals on.
    const std::optional<float> sample =
        session->params.use_new_cur_bitrate ? static_cast<float>(rate) : close_rate_interval(session, time);
    if (sample && session->sender->extended_reports)
        rtcp_ema_filter_update2(&rx->bitrate_filter, *sample, session->params.rx_bitrate_ema_alpha);
}

uint32_t pjmedia_rtcp_get_rx_bitrate(const pjmedia_rtcp_session* session)
{
    const pjmedia_rtcp_reception& reception = session->reception;
    const pj_timestamp now = pj_now();
    if (session->params.use_new_cur_bitrate) {
        // Asks a copy, so that the session's own meter stays as it is.
        sliding_window_meter meter = session->stat.rx.meter;
        return sliding_window_meter_get_rate(&meter, &now);
    }

    const double window_ms = session->params.cur_rx_bitrate_calc_win_sz;
    pj_timestamp start = reception.rate.start;
    uint64_t bytes = reception.rate.bytes;
    if (start.u64 == 0)
        return 0;
    // A young interval is measured together with the one before: with a window of 1000 ms, 200 ms
    // after the change the rate covers about 1200 ms.
    if (reception.previous_rate.start.u64 != 0 && pj_elapsed_msec_double(&start, &now) < window_ms) {
        start = reception.previous_rate.start;
        bytes = reception.previous_rate.bytes;
    }
    const double elapsed_ms = pj_elapsed_msec_double(&start, &now);
    // Too short a time would give a wild rate, so 0 stands for unknown here too.
    if (session->stat.rx.bytes <= bytes || elapsed_ms <= window_ms / 2)
        return 0;
    return static_cast<uint32_t>(static_cast<double>(session->stat.rx.bytes - bytes) * 8000 / elapsed_ms);
}

// ---- sending ----

void pjmedia_rtcp_update_tx_rtp(pjmedia_rtcp_session* session, const pj_timestamp* now, uint32_t rtp_ts,
                                uint32_t payload_size)
{
    pjmedia_rtcp_sender* sender = session->sender;
    sender->sent.packets++;
    sender->sent.octets += payload_size;
    sender->last_rtp_ts = rtp_ts;
    // Taken from the same packet as the RTP timestamp above, so the two name one instant on both
    // clocks.
    rtcp_get_ntp(sender, *now, &sender->last_ntp_time);
    sliding_window_meter_add(&sender->sent.meter, payload_size * 8, now);
    sender->sent.peak_rate = std::max(sender->sent.peak_rate, sliding_window_meter_get_rate(&sender->sent.meter, now));
}

void pjmedia_rtcp_stats_from_tf(const tfb_send_buffer* history, uint32_t first, uint32_t last,
                                pjmedia_feedback_stat* stat)
{
    // Nothing was told of the packets that still stand before these. Their sequence numbers don't tell how many they
    // are: each stream has its own. Before the first feedback the peer may not have listened yet.
    uint32_t lost = 0;
    // The distance round the circular history: from 3 places before its end to index 2 it is 5.
    // The size is added first to keep the unsigned difference from wrapping.
    if (stat->acked != 0)
        lost = (first + TFB_MAX_SENT_PACKETS - history->first) % TFB_MAX_SENT_PACKETS;
    uint32_t expected = lost;

    // Both ends belong to the range and the test for the end comes after the body. So a single
    // packet works, and the divisor below is at least 1.
    for (uint32_t i = first;; i = (i + 1) % TFB_MAX_SENT_PACKETS) {
        const tfb_sent_packet& packet = history->packets[i];
        expected++;
        if (packet.arrival_time_ms > 0) {
            stat->acked++;
            stat->last_acked_seq = packet.seq;
        } else {
            lost++;
        }
        if (i == last)
            break;
    }
    stat->loss_ratio = static_cast<float>(lost) / static_cast<float>(expected);
    rtcp_ema_float(&stat->loss_ratio_average, stat->loss_ratio, 0);
    PJ_LOG(3, SENDER, "Stats from transport feedback msg, LAST_SEQ: %d, RTT: %dus, PLR: %.2f%%", stat->last_acked_seq,
           stat->rtt.last, stat->loss_ratio * 100.0);
}

void pjmedia_rtcp_inc_sender_count(pjmedia_rtcp_session* session)
{
    session->sender->sent.errors++;
}
