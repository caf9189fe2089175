/// What the media-control session learns from packets and from the server.

#include "trov_session.h"

#include <algorithm>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/math.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>

namespace {

// Feeds the session's statistics and estimators from arriving packets, peers' reports and the
// server's messages. A packet is matched to its peer by ssrc, counted by sequence number, and its
// report, if there is one, updates that peer's losses and round trips. The server's messages give
// the uplink bandwidth, the own uplink loss and the own round trip. End-to-end values join an own
// half with a peer's half, so they are worked out again when either half arrives. The three entry
// points take the session's mutex and the helpers rely on it being held.
constexpr uint32_t STRANGER_LOG_MS = 1000;
/// Packets that a new peer has to send in order before its numbers are believed, where the service wants that.
constexpr uint32_t PROBATION_PACKETS = 2;

/// True once in an interval.
bool is_log_due(ko_stopwatch* since_log, uint32_t interval_ms)
{
    // A stopwatch that has never run counts as due, and an interval of zero lets each call
    // through. The watch restarts only when true is returned, so suppressed calls do not push the
    // next line back.
    if (ko_stopwatch_is_running(*since_log) && ko_stopwatch_elapsed_ms(*since_log) < interval_ms)
        return false;
    pj_get_timestamp(since_log);
    return true;
}

// ---- the order of a peer's packets ----

void heed_relay_change(ko_trov_mcs* session, trov_peer* peer, const trov_rx_packet& packet)
{
    // The order gives the values of on_relay_change_detect: 0 keeps the numbering, 1 announces a
    // jump to it, 2 sets it to the new packet's number at once. The change is logged and counted
    // in each case.
    enum { GO_ON, START_ANEW, GO_ON_FROM_THERE };
    // The family is unspecified until count_packet has stored a relay, so the first packet is
    // never taken for a change.
    if (peer->relay.family == PJ_AF_UNSPEC || pj_sockaddr_cmp(&peer->relay, &packet.relay) == 0)
        return;
    PJ_LOG(3, TROV_SENDER, "%s: Change in relay detected. Adjusting TROV SN", __func__);
    session->stats.relay_changes++;
    if (session->config.on_relay_change_detect == START_ANEW)
        rtp_seq_session_expect_jump(&peer->seq, packet.seq);
    else if (session->config.on_relay_change_detect == GO_ON_FROM_THERE)
        rtp_seq_session_resync(&peer->seq, packet.seq);
}

// A relay change has to be handled before the number is fed to the sequence state, which might
// otherwise judge the jump by the old relay's numbers, and before peer->relay is overwritten.
void count_packet(ko_trov_mcs* session, trov_peer* peer, const trov_rx_packet& packet)
{
    if (peer->received == 0) {
        peer->seq.probation_length = session->config.enable_probation ? PROBATION_PACKETS : 0;
        rtp_seq_session_start(&peer->seq, packet.seq, 0);
        PJ_LOG(3, TROV_SENDER, "%s: Initialize TROV sequence number on first packet received", __func__);
    } else {
        heed_relay_change(session, peer, packet);
    }
    rtp_seq_status status;
    rtp_seq_session_update(&peer->seq, packet.seq, 0, &status);
    // After a restart the numbering has a new base, so the marks of the last loss calculation go
    // back to zero together with the count. Otherwise count_new_packets would subtract, say, 500
    // from 1 and wrap around.
    if (status.flags & PJMEDIA_RTP_SEQ_RESTARTED) {
        peer->expected_before = peer->received_before = 0;
        peer->received = 1;
    } else if (!(status.flags & PJMEDIA_RTP_SEQ_BAD)) {
        peer->received++;
    }
    peer->relay = packet.relay;
    // Counts packets with a bad number too, unlike the peer's own count, which the loss
    // calculation uses.
    session->received_packets++;
    session->stats.last_seq_packet_time = pj_now();
}

// ---- what a peer tells ----

void take_peer_bandwidth(const char* way, uint16_t kbps, running_stat* stat)
{
    // Zero is taken for no value, as a sample of it would drag down the mean and the minimum. The
    // largest input, 65535 kbps, gives 65,535,000 and still fits 32 bits.
    if (kbps != 0)
        running_stat_add(stat, kbps * 1000);
    else
        PJ_LOG(2, TROV_SENDER, "Invalid peer %s bw", way);
}

void update_highest_rtt(ko_trov_mcs* session)
{
    // Stays at -1 when no peer has a round trip yet, and then no sample is added. Otherwise the
    // peers' latest values compete, not their averages.
    int32_t highest = -1;
    for (const trov_peer& peer : session->all_peers())
        if (peer.stat.rtt.all.count > 0)
            highest = std::max(highest, peer.stat.rtt.all.last);
    if (highest >= 0)
        running_stat_add(&session->stats.highest_peer_rtt, highest);
}

/// Once both parts of the way are known.
void combine_rtts(ko_trov_mcs* session)
{
    ko_trov_mcs_stats& stats = session->stats;
    if (stats.rtt.all.count == 0 || stats.highest_peer_rtt.count == 0)
        return;
    // With 40 ms to the server and 70 ms for the slowest peer the sample is 110 ms.
    running_stat_add(&stats.combined_rtt, stats.rtt.all.last + stats.highest_peer_rtt.last);
}

void log_peer_report(const ko_trov_mcs* session, trov_peer* peer, uint32_t ssrc, const trov_participant_report& report)
{
    // In a large call each peer's line comes seldom.
    const auto peers = static_cast<uint32_t>(session->peer_count);
    // Up to 7 peers each report is logged; with 8 a peer's line comes at most once in 8 seconds,
    // from 10 on once in 10 seconds.
    if (!is_log_due(&peer->since_log, peers < 8 ? 0 : std::min(peers * 1000, 10'000u)))
        return;
    const trov_peer_network_stat& stat = peer->stat;
    PJ_LOG(3, TROV_SENDER,
           "ko_trov_on_rtp_packet_received Received the %d-th PR from ssrc:%x idx:%d ul_bw_kbps:%d dl_bw_kbps:%d "
           "dl_plr:%f dl_plr_ema:%f rtt:%d rtt_ema:%d rtt_min_ema:%d highest_peer_rtt:%d combined_e2e_rtt:%d",
           stat.report_count, ssrc, static_cast<int>(peer - session->peers), report.uplink, report.downlink,
           stat.downlink_loss, stat.downlink_loss_average, stat.rtt.all.last, stat.rtt.average, stat.rtt.min_average,
           session->stats.highest_peer_rtt.last, session->stats.combined_rtt.last);
}

// The peer's own figures are stored first, because the highest round trip, the combined values and
// the classification all read them back from the session.
void take_peer_report(ko_trov_mcs* session, trov_peer* peer, const trov_participant_report& report)
    PJ_UNDER(session->mutex)
{
    trov_peer_network_stat& stat = peer->stat;
    if (stat.report_count++ == 0)
        stat.first_report_ms = trov_connected_ms(session);
    stat.last_report_time = pj_now();
    take_peer_bandwidth("uplink", report.uplink, &stat.uplink);
    take_peer_bandwidth("downlink", report.downlink, &stat.downlink);
    // Loss comes in 256ths: 64 means 0.25, and the largest value of one byte, 255, is just below
    // 1.
    stat.downlink_loss = static_cast<float>(report.downlink_loss) / 256;
    trov_add_loss(session, stat.downlink_loss, &stat.downlink_loss_average);
    // Zero is treated as no measurement. The highest and combined round trips still get a sample
    // below, from the values already known.
    if (report.rtt != 0)
        trov_add_rtt(session, report.rtt, &stat.rtt);
    update_highest_rtt(session);
    combine_rtts(session);
    // Adds nothing until the own round trip is known; take_own_rtt catches up on it for the peers
    // that have reported.
    if (report.rtt != 0)
        trov_update_peer_rtt(session, peer, report.rtt);
    trov_update_peer_loss(session, peer);
    if (session->config.enable_verbose_ceiling_stats) {
        trov_classify_rtts(session);
        trov_classify_losses(session);
    }
}

// ---- what the server tells ----

void take_bandwidth(ko_trov_mcs* session, uint16_t kbps)
{
    ko_trov_mcs_stats& stats = session->stats;
    const uint32_t connected_ms = trov_connected_ms(session);
    if (stats.bandwidth_report_count++ == 0)
        stats.first_bandwidth_report_ms = connected_ms;
    uint32_t bitrate = kbps * 1000u;
    // The server's estimator needs a while to find out what the link gives.
    const auto& config = session->config;
    // Once lost, this state never comes back here. With an initial rate of 500,000, a report of
    // 300 kbps in the starting time is raised to 500,000; after a report of 600 kbps, a later 300
    // is taken as it is.
    session->has_initial_bandwidth = session->has_initial_bandwidth && bitrate < config.uplink_init_rbwe_bitrate &&
                                     connected_ms < config.uplink_init_rbwe_duration_ms;
    if (session->has_initial_bandwidth)
        bitrate = config.uplink_init_rbwe_bitrate;
    // Only stored here; ko_trov_mcs_take_uplink_bandwidth hands it to the uplink estimator.
    stats.reported_uplink = bitrate;
    PJ_LOG(3, TROV_SENDER, "ko_trov_on_uplink_msg_received BR(kbps): %d kbps, updated last_ul_recv_bwe: %d bps", kbps,
           bitrate);
}

/// Numbers run from 0 to 254 and begin again. Messages may overtake each other.
bool is_newer_configuration(uint8_t index, uint8_t than)
{
    constexpr int32_t range = TROV_NO_BWE_CONFIG;
    if (index == TROV_NO_BWE_CONFIG)
        return false;
    // The distance back from the known number decides, and up to 32 steps back count as late. From
    // 254 to 0 it is (254 - 0 + 255) % 255 = 254, so newer; from 20 to 10 it is 10, so old; an
    // equal number gives 0.
    return than == TROV_NO_BWE_CONFIG || (than - index + range) % range > 32;
}

/// From the last participant report to the server, and back with this message.
pj_status_t ko_trov_mcs_update_rtt(ko_trov_mcs* session, uint32_t arrival_ms, const trov_uplink_report& report)
{
    // The report's times have 16 bits, so the arrival is cut to the same width before they are
    // compared.
    const auto arrival = static_cast<uint16_t>(arrival_ms);
    PJ_LOG(4, TROV_SENDER,
           "ko_trov_mcs_update_rtt: ul_rx_timestamp %u, ul_rx_ts_u16 %u, last_pr_tx_timestamp %u, delay_since_last_pr "
           "%u",
           arrival_ms, arrival, report.last_report_timestamp, report.delay);
    const int32_t left = report.last_report_timestamp + report.delay;
    // Makes up for one wrap of the 16-bit clock. A report sent at 65000 and held for 500 ms gives
    // 65500; arrival at 65600 is cut to 64, and 64 - 65500 + 65536 = 100 ms.
    const int32_t raw = arrival - left + (arrival < left ? 0x10000 : 0);
    const auto& config = session->config;
    // A threshold of zero or less switches the upper limit off; negative values are refused in any
    // case.
    if (raw < 0 || (config.sfu_rtt_discard_threshold_ms > 0 && raw > config.sfu_rtt_discard_threshold_ms)) {
        PJ_LOG(2, TROV_SENDER, "ko_trov_mcs_update_rtt: Received unreasonable raw RTT value %d ms", raw);
        session->stats.unreasonable_rtts++;
        return PJ_EIGNORED;
    }
    // At least 1 ms, so that an answer within the same millisecond still counts as a positive
    // value in take_own_rtt.
    int32_t rtt = std::max(raw, 1);
    trov_rtt_stat& stat = session->stats.rtt;
    // Worked out in 64 bits, since factor times mean may exceed 32. The mean does not include this
    // sample yet.
    const int64_t usual = int64_t{config.rtt_normalize_factor} * stat.all.mean;
    // An outlier is cut down, not dropped. With factor 5, mean 40 and threshold 300, a sample of
    // 900 becomes 200, while 250 stays because it is not above the threshold.
    if (stat.all.count > 0 && config.rtt_normalize_factor > 0 && rtt > usual &&
        rtt > config.sfu_rtt_adjust_threshold_ms) {
        PJ_LOG(3, TROV_SENDER, "ko_trov_mcs_update_rtt: RTT value %d ms is normalized to %d ms", rtt,
               static_cast<int32_t>(usual));
        rtt = static_cast<int32_t>(usual);
    }
    trov_add_rtt(session, rtt, &stat);
    return PJ_SUCCESS;
}

bool is_delay_valid(const ko_trov_mcs* session, uint16_t delay)
{
    const int32_t threshold = session->config.sfu_delay_since_last_pr_discard_threshold_ms;
    // A threshold of zero or less accepts all delays but the mark for none.
    if (delay != TROV_NO_DELAY && (threshold <= 0 || delay <= threshold))
        return true;
    const trov_rtt_stat& rtt = session->stats.rtt;
    PJ_LOG(2, TROV_SENDER,
           "Invalid delay %u received from server uplink report. Ignored because greater than threshold %d. Use last "
           "known rtt:%d rtt_ema:%d rtt_min_ema:%d",
           delay, threshold, rtt.all.last, rtt.average, rtt.min_average);
    return false;
}

pj_status_t take_own_rtt(ko_trov_mcs* session, uint32_t arrival_ms, const trov_uplink_report& report)
    PJ_UNDER(session->mutex)
{
    // An unusable delay costs only the round trip: success lets take_uplink_report go on. A
    // refused round trip, in contrast, ends it with that status.
    if (!is_delay_valid(session, report.delay))
        return PJ_SUCCESS;
    if (const pj_status_t status = ko_trov_mcs_update_rtt(session, arrival_ms, report)) {
        PJ_LOG(2, TROV_SENDER, "ko_trov_on_uplink_msg_received: Failed to update RTT: %d", status);
        return status;
    }
    const running_stat& rtt = session->stats.rtt.all;
    // The receive estimator hears of a round trip only when it reaches the highest seen so far.
    if (session->config.update_rtt_in_dl_rbwe && rtt.last > 0 && rtt.last == rtt.max)
        bwe_update_rtt(session->estimators.receive, static_cast<uint32_t>(rtt.last));
    combine_rtts(session);
    PJ_LOG(4, TROV_SENDER, "ko_trov_on_uplink_msg_received: Updated combined_e2e_rtt: %d",
           session->stats.combined_rtt.last);
    // The own half of the way has changed, so each peer's end-to-end value gets a new sample with
    // the peer's last known half.
    for (trov_peer& peer : session->all_peers())
        if (peer.stat.rtt.all.count > 0)
            trov_update_peer_rtt(session, &peer, peer.stat.rtt.all.last);
    return PJ_SUCCESS;
}

pj_status_t take_uplink_report(ko_trov_mcs* session, uint32_t arrival_ms, const trov_uplink_report& report)
    PJ_UNDER(session->mutex)
{
    ko_trov_mcs_stats& stats = session->stats;
    if (stats.uplink_report_count++ == 0)
        stats.first_uplink_report_ms = trov_connected_ms(session);
    stats.last_uplink_report_time = pj_now();
    uint8_t& acknowledged = session->bwe_configuration.acknowledged;
    if (is_newer_configuration(report.bwe_config_index, acknowledged))
        acknowledged = report.bwe_config_index;
    // Has to come before the loop, as trov_update_peer_loss reads the own uplink loss from the
    // session. Losses also come before the round trip, so they count even when that is refused.
    trov_add_loss(session, static_cast<float>(report.loss) / 256, &stats.uplink);
    for (trov_peer& peer : session->all_peers())
        trov_update_peer_loss(session, &peer);

    if (const pj_status_t status = take_own_rtt(session, arrival_ms, report))
        return status;
    if (session->config.enable_verbose_ceiling_stats) {
        trov_classify_losses(session);
        trov_classify_rtts(session);
    }
    PJ_LOG(3, TROV_SENDER,
           "ko_trov_on_uplink_msg_received the %d-th UR plr_wt:%f plr:%f plr_ema:%f rtt:%d rtt_ema:%d rtt_min_ema:%d "
           "rx_bitrate:%d kbps optional BC ACK index:%d",
           stats.uplink_report_count, session->config.plr_wt, stats.uplink.loss, stats.uplink.loss_average,
           stats.rtt.all.last, stats.rtt.average, stats.rtt.min_average, report.bitrate, report.bwe_config_index);
    return PJ_SUCCESS;
}

}  // namespace

// ---- with each packet ----

pj_status_t ko_trov_on_rtp_packet_received(ko_trov_mcs* session, const trov_rx_packet& packet,
                                           const trov_participant_report* report)
{
    const pj_mutex_guard lock(session->mutex);
    trov_peer* peer = ko_trov_mcs_find_peer_by_ssrc(session, packet.ssrc);
    if (!peer) {
        // An unknown ssrc may come with each packet of a stream, so the line is held to one a
        // second.
        if (is_log_due(&session->since_stranger_log, STRANGER_LOG_MS))
            PJ_LOG(2, TROV_SENDER,
                   "ko_trov_on_rtp_packet_received: Received rtp packet from invalid ssrc:%x seq_num:%u", packet.ssrc,
                   packet.seq);
        return PJ_EIGNORED;
    }
    peer->last_rx_time = pj_now();
    if (packet.has_trov_seq)
        count_packet(session, peer, packet);
    if (report) {
        // Taken before it is logged, since the line prints the updated statistics.
        take_peer_report(session, peer, *report);
        log_peer_report(session, peer, packet.ssrc, *report);
    }
    return PJ_SUCCESS;
}

pj_status_t ko_trov_mcs_record_rx_packet(ko_trov_mcs* session, const trov_rx_packet& packet, size_t payload_size,
                                         uint16_t timestamp, int64_t arrival_ms, bool is_video)
{
    const pj_mutex_guard lock(session->mutex);
    // The server's clock goes on as this one did since the last packet, give or take half the range of 16 bits.
    const int64_t about =
        session->last_arrival_ms == 0 ? arrival_ms : session->last_send_time_ms + arrival_ms - session->last_arrival_ms;
    // The signed 16-bit difference finds the nearest full time with these low bits. If 65530 is
    // expected and 5 arrives, the difference wraps to 11 and gives 65541; a packet slightly early
    // gives a negative step.
    session->last_send_time_ms = about + static_cast<int16_t>(timestamp - static_cast<uint16_t>(about));
    session->last_arrival_ms = arrival_ms;
    const rbwe_packet_info info = {
        .ssrc = packet.ssrc,
        .seq = packet.seq,
        .size = static_cast<uint32_t>(payload_size),
        .send_time_ms = session->last_send_time_ms,
        .arrival_time_ms = arrival_ms,
    };
    bwe_stream_incoming_packet(is_video ? session->estimators.video : session->estimators.audio, &info);
    return PJ_SUCCESS;
}

// ---- with each message of the server ----

pj_status_t ko_trov_on_uplink_msg_received(ko_trov_mcs* session, const trov_msg& msg, uint32_t arrival_ms)
{
    const pj_mutex_guard lock(session->mutex);
    // The flags decide what is looked at, because the reader leaves fields without a flag as they
    // were.
    if (msg.flags & TROV_BANDWIDTH)
        take_bandwidth(session, msg.bandwidth);
    return msg.flags & TROV_UPLINK_REPORT ? take_uplink_report(session, arrival_ms, msg.uplink_report) : PJ_SUCCESS;
}
