/// The times of RTCP: NTP, round trips, and packets that came earlier.

#include <algorithm>
#include <cstdlib>
#include <limits>

#include <ko/os.h>
#include <pj/log.h>
#include <pj/math.h>
#include <pj/time.h>

#include "rtcp_packets.h"

namespace {

// Distance between the NTP epoch and the Unix epoch. It is shifted into the upper 32 bits, where
// NTP keeps whole seconds.
constexpr uint64_t SECONDS_FROM_1900_TO_1970 = 2208988800;
constexpr double NTP_PER_SECOND = 4294967296.0;
// Up to here a difference between wall clock and counter is taken as noise, so NTP times keep
// following the counter.
constexpr int64_t MAX_DRIFT_MS = 399;
constexpr int64_t MAX_PACKET_AGE_US = 10'000'000;
constexpr int32_t MAX_RTT_USEC = 30'000'000;
constexpr int32_t MAX_RTT_TO_MEAN = 3;

int64_t to_msec(const pj_time_val& time)
{
    return int64_t{time.sec} * 1000 + time.msec;
}

// The unsigned difference is read as signed, so a time before the base comes out negative instead
// of huge.
int64_t ticks_since_base(const pjmedia_rtcp_sender* sender, pj_timestamp time)
{
    return static_cast<int64_t>(time.u64 - sender->ts_base.u64);
}

/// How far the wall clock went ahead of the counter since the sender's base, when that is too much to be left out.
int64_t drift_msec(const pjmedia_rtcp_sender* sender)
{
    pj_time_val wall;
    pj_gettimeofday(&wall);
    const pj_timestamp now = pj_now();
    const int64_t elapsed = rtcp_ticks_to_units(ticks_since_base(sender, now), 1000);
    // With 5000 ms on the counter, a wall clock 5300 ms past the base gives 0, and one 5400 ms
    // past gives the whole 400.
    const int64_t drift = to_msec(wall) - to_msec(sender->time_base) - elapsed;
    return std::abs(drift) > MAX_DRIFT_MS ? drift : 0;
}

void update_average(pjmedia_rtt_stat* stat, const ko_rtcp_params& params, int32_t rtt)
{
    const auto sample = static_cast<uint32_t>(rtt);
    if (params.rtt_ema_num_samples < 1) {
        // An average of 0 means no sample yet. The first one is taken as it is, later ones by
        // halves: 100, then 200, gives 150.
        stat->average = stat->average == 0 ? sample : (stat->average + sample) / 2;
    } else {
        rtcp_ema_filter_update(&stat->filter, static_cast<float>(rtt));
        stat->average = static_cast<uint32_t>(stat->filter.value);
    }
    update_rtt_min_ema(&stat->min_average, rtt, params.rtt_min_ema_alpha);
}

/// `source` names where the times come from.
void add_rtt(pjmedia_rtcp_session* session, pjmedia_rtt_stat* stat, pj_timestamp arrival, uint32_t lsr, uint32_t dlsr,
             const char* source)
{
    uint64_t ntp;
    rtcp_get_ntp(session->sender, rtcp_get_now_ref(arrival), &ntp);
    const uint32_t now = rtcp_ntp_middle32(ntp);
    // All three are in 1/65536 s, and unsigned subtraction survives a wrap of the clock. For now
    // 0x50000, lsr 0x30000 and dlsr 0x18000, 0x8000 is left, half a second.
    const uint32_t round_trip = now - lsr - dlsr;
    if (static_cast<int32_t>(round_trip) < 0)
        return;
    int32_t rtt = rtcp_q16_to_usec(round_trip);
    if (rtt > MAX_RTT_USEC)
        return;

    if (stat->first == 0)
        stat->first = rtt;
    // One packet that came late says little about the way. The second one tells of a queue.
    const int32_t before = stat->raw.total.last;
    rtcp_add_sample(&stat->raw, rtt);
    // With a mean of 20000 and a previous raw sample of 25000, a sample of 100000 is cut to 60000.
    // If the next one is 100000 again, the raw value before it raises the bound and it passes
    // whole.
    const int32_t bound = std::max(MAX_RTT_TO_MEAN * stat->normalised.total.mean, before);
    if (stat->normalised.total.count > 0 && rtt > bound) {
        PJ_LOG(4, session->name, "%s: RTT value %d usec is normalized to %d usec, now %u, lsr %u, dlsr %u", source, rtt,
               bound, now, lsr, dlsr);
        ko_os_set_first_error(KO_FIRST_ERROR_RTT_NORMALISED);
        rtt = bound;
    }
    rtcp_add_sample(&stat->normalised, rtt);
    // A zero sample is counted above but kept out of the averages, where 0 stands for an empty
    // one.
    if (rtt != 0)
        update_average(stat, session->params, rtt);
}

}  // namespace

// Goes through double, since ticks times a rate as large as 2^32 could overflow 64 bits. Negative
// ticks stay negative.
int64_t rtcp_ticks_to_units(int64_t ticks, double rate)
{
    pj_timestamp frequency;
    pj_get_timestamp_freq(&frequency);
    return static_cast<int64_t>(static_cast<double>(ticks) / static_cast<double>(frequency.u64) * rate);
}

int32_t rtcp_units_to_usec(uint64_t units, uint32_t rate)
{
    constexpr uint64_t SHORT = 4294;
    if (rate == 0)
        return 0;
    // Small counts keep microseconds, larger ones are cut to whole milliseconds. At rate 90000,
    // 4293 units give 47700, while 9045 units give 100000 and lose the half millisecond.
    const uint64_t usec = units < SHORT ? units * 1'000'000 / rate : units * 1000 / rate * 1000;
    return static_cast<int32_t>(std::min<uint64_t>(usec, std::numeric_limits<int32_t>::max()));
}

// An arrival that is zero, not before now, or a second old or more is replaced by the present.
pj_timestamp rtcp_get_now_ref(pj_timestamp arrival)
{
    const pj_timestamp now = pj_now();
    const bool is_recent = arrival.u64 != 0 && arrival.u64 < now.u64 && pj_elapsed_msec64(&arrival, &now) < 1000;
    return is_recent ? arrival : now;
}

void rtcp_get_ntp(const pjmedia_rtcp_sender* sender, pj_timestamp time, uint64_t* ntp)
{
    const double base = static_cast<double>(to_msec(sender->time_base) + drift_msec(sender)) / 1000;
    // May be negative for a time before the base. The cast wraps, and the 64-bit sum still comes
    // out right.
    const int64_t elapsed = rtcp_ticks_to_units(ticks_since_base(sender, time), NTP_PER_SECOND);
    *ntp = (SECONDS_FROM_1900_TO_1970 << 32) + static_cast<uint64_t>(base * NTP_PER_SECOND) +
           static_cast<uint64_t>(elapsed);
}

void pjmedia_rtcp_get_ntp_now(const pjmedia_rtcp_sender* sender, uint64_t* ntp)
{
    rtcp_get_ntp(sender, pj_now(), ntp);
}

void rtcp_time_to_timestamp(int64_t time_us, pj_timestamp* out)
{
    *out = {};
    if (time_us <= 0)
        return;
    // The wall clock may have been set since the call began: only the packet's age is taken from it.
    pj_time_val wall;
    pj_gettimeofday(&wall);
    const pj_timestamp now = pj_now();
    const int64_t age_us = to_msec(wall) * 1000 - time_us;
    if (age_us > MAX_PACKET_AGE_US)
        return;
    pj_timestamp frequency;
    pj_get_timestamp_freq(&frequency);
    // A time ahead of the wall clock counts as age 0. At a frequency of 1000000000, an age of 2000
    // us goes back 2000000 ticks.
    out->u64 = now.u64 - static_cast<uint64_t>(std::max<int64_t>(age_us, 0)) * frequency.u64 / 1'000'000;
}

// Call it before the compound is parsed: the round trips of reports and of transport feedback are
// measured from this arrival.
void pjmedia_rtcp_set_last_rtp_time(pjmedia_rtcp_session* session, int64_t arrival_us)
{
    rtcp_time_to_timestamp(arrival_us, &session->arrival);
}

void rtcp_add_report_rtt(pjmedia_rtcp_session* session, uint32_t lsr, uint32_t dlsr)
{
    add_rtt(session, &session->stat.rtt, session->arrival, lsr, dlsr, "parse_rtcp_report");
}

void pjmedia_rtcp_rx_fast_rr(pjmedia_rtcp_session* session, int64_t arrival_us, uint32_t lsr, uint32_t dlsr)
{
    if (lsr == 0 || dlsr == 0)
        return;
    pj_timestamp arrival;
    rtcp_time_to_timestamp(arrival_us, &arrival);
    add_rtt(session, &session->stat.tx.fast_rr_rtt, arrival, lsr, dlsr, "compute_rtt_using_fast_rr_stats");
}

void rtcp_take_feedback_times(pjmedia_rtcp_session* session, uint32_t peer_time, uint32_t echo, uint32_t delay)
{
    session->transport_feedback.peer_time = peer_time;
    // Stored before the early return, because own_times() needs both values for the next feedback
    // sent, even if this one measures nothing.
    session->transport_feedback.last_arrival = rtcp_get_now_ref(session->arrival);
    if (peer_time == 0 || echo == 0)
        return;

    uint64_t ntp;
    rtcp_get_ntp(session->sender, session->transport_feedback.last_arrival, &ntp);
    const auto round_trip = static_cast<int32_t>(rtcp_ntp_middle32(ntp) - echo - delay);
    // A round trip that is negative counts as 0 here and still enters the statistic, whereas
    // add_rtt() drops it.
    const int32_t rtt = round_trip > 0 ? rtcp_q16_to_usec(static_cast<uint32_t>(round_trip)) : 0;
    pjmedia_feedback_stat* stat = &session->transport_feedback.stat;
    running_stat_add(&stat->rtt, rtt);
    const auto sample = static_cast<uint32_t>(rtt);
    stat->rtt_average = stat->rtt_average == 0 ? sample : (stat->rtt_average + sample) / 2;
    if (rtt > 0)
        update_rtt_min_ema(&stat->rtt_min_average, rtt, session->params.rtt_min_ema_alpha);
}
