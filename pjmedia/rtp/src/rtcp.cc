/// RTCP sessions: their life and settings.

#include <pjmedia/rtcp.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>

#include "rtcp_packets.h"

namespace {

// Sets up RTCP sessions, resets their statistics and answers questions about them. What is sent is
// counted in a pjmedia_rtcp_sender that several sessions may share; what is received, and what the
// peer reports, is counted in the session. Interval figures come from a snapshot of the running
// counts, which is subtracted from the counts at the time of asking. pjmedia_rtcp_session_setup()
// has to come before the other session calls, because it stores the sender and the parameters they
// use.
constexpr char SENDER[] = "rtcp.c";
constexpr uint32_t MIN_TOLD_LOSSES = 3;

// Hands a value over once: it is replaced by an empty one, so asking again gives -1 until a new
// value is stored.
int32_t take(pjmedia_told_value* told)
{
    const pjmedia_told_value value = std::exchange(*told, {});
    return value.is_set ? value.value : -1;
}

/// Samples that are added to a copy must not end in the session's files.
void forget_files(pjmedia_interval_stat* stat)
{
    stat->total.sample_file = nullptr;
    stat->interval.sample_file = nullptr;
}

}  // namespace

// ---- setting up ----

void pjmedia_rtcp_setting_default(pjmedia_rtcp_setting* setting)
{
    *setting = {};
}

void pjmedia_rtcp_sender_init(pjmedia_rtcp_sender* sender, const pjmedia_rtcp_setting* setting)
{
    // When another peer comes, the sessions of the others are in use. They have the same settings.
    const auto change = [](auto& value, const auto& wanted) {
        // Equal values are not written, so a further call with the same settings leaves these
        // fields untouched for sessions that use them.
        if (value != wanted)
            value = wanted;
    };
    change(sender->standard_mode, setting->standard_mode);
    change(sender->force_sr, setting->force_sr);
    change(sender->clock_rate, setting->clock_rate);
    // Later calls end here. SSRCs, time bases and the sent meter stay those of the first call, so
    // running counts are not disturbed.
    if (sender->is_initialised)
        return;

    sender->ssrc = setting->ssrc;
    sender->fec_ssrc = setting->fec_ssrc;
    sender->extended_reports = setting->extended_reports;
    // The two clocks are read one right after the other, so that both bases stand for nearly the
    // same moment.
    pj_gettimeofday(&sender->time_base);
    sender->ts_base = pj_now();
    sliding_window_meter_init(&sender->sent.meter, static_cast<uint32_t>(setting->params.cur_rx_bitrate_calc_win_sz));
    sender->is_initialised = true;
}

void pjmedia_rtcp_session_setup(pjmedia_rtcp_session* session, const pjmedia_rtcp_setting* setting,
                                pjmedia_rtcp_sender* sender, bool keep_receive_state)
{
    // Only the pointer is kept, so the sender must outlive the session.
    session->sender = sender;
    session->name = setting->name ? setting->name : SENDER;
    pj_strncpy_status(session->peer_name, sizeof session->peer_name, setting->peer_name);
    session->clock_rate = setting->clock_rate;
    session->may_be_held_back = setting->may_be_held_back;
    session->params = setting->params;
    session->standard_mode = setting->standard_mode;
    session->transport_feedback_fmt = setting->transport_feedback_fmt;
    session->interval_a = setting->interval_a;
    session->interval_b = setting->interval_b;
    session->interval_b_since_last_report = setting->interval_b_since_last_report;
    // Whoever keeps the receive state also keeps `sent_packet_length`, which is set below along
    // with it.
    if (keep_receive_state)
        return;

    session->reception.last_rtp_ts = 0xFFFFFFFF;
    session->sent_packet_length = session->reception.packet_length = setting->samples_per_frame;
    session->reception.loss_ring = {};
}

namespace {

pjmedia_rtcp_traffic count_traffic(const pjmedia_rtcp_session& session)
{
    const pjmedia_rtcp_stat& stat = session.stat;
    const pjmedia_rtcp_sent& sent = session.sender->sent;
    // The sent counts are those of the sender, so sessions that share it see the same ones. Losses
    // have two parts: those already counted and those still missing in the ring.
    return {.packets_sent = sent.packets,
            .send_errors = sent.errors,
            .octets_sent = sent.octets,
            .told_of = stat.tx.told_of,
            .told_lost = stat.tx.lost,
            .nacks_received = stat.rtcp.nack.received,
            .feedback_bytes_sent = stat.rtcp.transport_feedback_bytes_sent,
            .feedback_bytes_received = stat.rtcp.transport_feedback_bytes_received,
            .packets = stat.rx.packets,
            .lost = rtcp_count_lost(session) + rtcp_count_missing(session.reception.loss_ring),
            .bytes = stat.rx.bytes,
            .payload_bytes = stat.rx.payload_bytes};
}

pjmedia_rtcp_traffic traffic_between(const pjmedia_rtcp_traffic& start, const pjmedia_rtcp_traffic& end)
{
    pjmedia_rtcp_traffic traffic = end;
    // An initializer list holds member pointers of one type, so a new count belongs in the list
    // that matches its type.
    for (const auto count :
         {&pjmedia_rtcp_traffic::packets_sent, &pjmedia_rtcp_traffic::send_errors, &pjmedia_rtcp_traffic::packets,
          &pjmedia_rtcp_traffic::told_of, &pjmedia_rtcp_traffic::nacks_received,
          &pjmedia_rtcp_traffic::feedback_bytes_sent, &pjmedia_rtcp_traffic::feedback_bytes_received})
        traffic.*count -= start.*count;
    for (const auto count :
         {&pjmedia_rtcp_traffic::octets_sent, &pjmedia_rtcp_traffic::bytes, &pjmedia_rtcp_traffic::payload_bytes})
        traffic.*count -= start.*count;
    // The count can shrink when late packets arrive. From 5 to 9 the interval has 4 losses; from 5
    // to 3 it has 0 instead of wrapping below zero.
    traffic.lost -= std::min(start.lost, end.lost);  // some came after all
    // From 10 to 14 gives 4. From 10 to 4 the subtraction is skipped, and the 4 losses of the new
    // count stand.
    if (end.told_lost >= start.told_lost)            // else the peer has begun anew
        traffic.told_lost -= start.told_lost;
    return traffic;
}

void begin_interval(pjmedia_rtcp_session* session)
{
    session->stat.interval_start = pj_now();
    // Totals go on counting; an interval begins by remembering them, not by clearing them.
    session->at_interval_start = count_traffic(*session);
}

}  // namespace

void pjmedia_rtcp_session_reset_stats(pjmedia_rtcp_session* session)
{
    // The parameters lie outside `stat`, so they survive the clearing below and can be used to
    // fill it again.
    const ko_rtcp_params& params = session->params;
    pjmedia_rtcp_stat* stat = &session->stat;
    *stat = {};
    if (params.rtt_ema_num_samples > 0) {
        // The usual weight for an average over n samples: 9 samples give 2 / 10 = 0.2. Without a
        // sample count the filters keep their default weight.
        const float weight = 2.0f / (static_cast<float>(params.rtt_ema_num_samples) + 1);
        stat->rtt.filter.weight = weight;
        stat->tx.fast_rr_rtt.filter.weight = weight;
    }
    sliding_window_meter_init(&stat->rx.meter, static_cast<uint32_t>(params.cur_rx_bitrate_calc_win_sz));

    pjmedia_told_losses* told = &stat->tx.told_losses;
    // Sizes 0 to 2 are raised to 3. One that `longest_runs` cannot hold is ignored, and the
    // default of the cleared statistics stays.
    if (params.loss_period_slide_window_size <= std::size(told->longest_runs))
        told->size = std::max<uint32_t>(params.loss_period_slide_window_size, MIN_TOLD_LOSSES);
    pj_gettimeofday(&stat->start_time);
    stat->start = stat->interval_start = pj_now();
    // The marks for sent packets become zero too, although the sender's counts go on.
    // pjmedia_rtcp_forget_sent_packets() moves them up to the present.
    session->at_interval_start = {};
}

// Makes the session count from now on what its sender sends. The sender itself is not changed, as
// other sessions may be using its counts.
void pjmedia_rtcp_forget_sent_packets(pjmedia_rtcp_session* session)
{
    const pjmedia_rtcp_sent& sent = session->sender->sent;
    pjmedia_rtcp_traffic& start = session->at_interval_start;
    start.packets_sent = sent.packets;
    start.send_errors = sent.errors;
    start.octets_sent = sent.octets;
    // Mark and running count get the same value, so the interval starts at zero: with 100 packets
    // sent and 2 errors both are 102.
    start.told_of = session->stat.tx.told_of = sent.packets + sent.errors;
    session->packets_told_of = sent.packets;
    session->sound_told_of = sent.sound;
}

void pjmedia_rtcp_reset_interval_stats(pjmedia_rtcp_session* session)
{
    pjmedia_rtcp_stat* stat = &session->stat;
    // Clears the interval half of each statistic; the `total` half beside it goes on.
    for (pjmedia_interval_stat* each : {&stat->rtt.normalised, &stat->tx.loss_period, &stat->tx.jitter, &stat->tx.remb,
                                        &stat->rx.loss_period, &stat->rx.jitter, &stat->rtcp.remb_sent_value})
        each->interval = {};
    stat->rx.lost_in_initial_window_valid = false;
    session->reception.initial_window_over = false;
    stat->rx.peak_rate = 0;
    // This peak belongs to the sender, so it starts again for every session that shares it.
    session->sender->sent.peak_rate = 0;
    begin_interval(session);
}

// ---- asking ----

pj_status_t pjmedia_rtcp_get_stat(const pjmedia_rtcp_session* session, pjmedia_rtcp_stat* out)
{
    if (!session || !out)
        return pj_invalid_arg();
    *out = session->stat;
    // Comes after the copy, which would overwrite it: the live sent counts are in the sender, not
    // in the session's own statistics.
    out->sent = session->sender->sent;
    // Computed for the caller alone. Asking does not end the interval;
    // pjmedia_rtcp_reset_interval_stats() does.
    out->interval = traffic_between(session->at_interval_start, count_traffic(*session));
    forget_files(&out->rtt.normalised);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtcp_get_stat_selected(const pjmedia_rtcp_session* session, pjmedia_rtcp_stat* out)
{
    if (const pj_status_t status = pjmedia_rtcp_get_stat(session, out); status != PJ_SUCCESS)
        return status;
    if (session->params.report_raw_rtt) {
        out->rtt.normalised = out->rtt.raw;
        // The raw statistic brings its own file pointers along, so they have to be cleared once
        // more.
        forget_files(&out->rtt.normalised);
    }
    return PJ_SUCCESS;
}

int32_t pjmedia_rtcp_get_peer_sender_bwe(pjmedia_rtcp_session* session)
{
    return session ? take(&session->feedback.peer_sender_bwe) : -1;
}

int32_t pjmedia_rtcp_get_peer_freeze_state(pjmedia_rtcp_session* session)
{
    return session ? take(&session->feedback.peer_freeze_state) : -1;
}

bool pjmedia_rtcp_is_nacked_seq(const pjmedia_rtcp_session* session, uint16_t seq_flags, uint16_t seq)
{
    // A packet that came in order is not looked up, even if its number is in the list.
    if (!(seq_flags & PJMEDIA_RTP_SEQ_OUT_OF_ORDER))
        return false;
    // Holds just the last NACK sent, so a late answer to an earlier one is not recognised. With an
    // empty list the search ends at once and the result is false.
    const pjmedia_rtcp_nack_list& nacks = session->stat.rtcp.last_nack_sent;
    return std::find(nacks.seq, nacks.seq + nacks.count, seq) != nacks.seq + nacks.count;
}

// ---- what the stream tells ----

pj_status_t pjmedia_rtcp_set_flow_control(pjmedia_rtcp_session* session, bool for_receive,
                                          const pjmedia_flow_control* flow_control)
{
    // The receive side is kept in the statistics, so pjmedia_rtcp_session_reset_stats() clears it.
    // The other side is kept in the sender and holds for all sessions that share it.
    if (!session || !flow_control)
        return pj_invalid_arg();
    (for_receive ? session->stat.peer.flow_control : session->sender->flow_control) = *flow_control;
    return PJ_SUCCESS;
}

void pjmedia_rtcp_set_fast_rr_loss(pjmedia_rtcp_session* session, uint32_t fraction_lost, uint32_t total_lost)
{
    pjmedia_rtcp_tx_stat* tx = &session->stat.tx;
    tx->fast_rr_loss = fraction_lost;
    tx->fast_rr_total_lost = total_lost;
    // The latest fraction is stored as it is above; the average is updated in place with the
    // smoothing factor from the session's parameters.
    rtcp_ema_u32(&tx->fast_rr_loss_average, fraction_lost, session->params.plr_ema_alpha);
}
