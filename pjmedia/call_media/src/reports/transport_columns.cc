/// Columns about the network: relays and paths, times, losses, and what went over them.

#include <algorithm>
#include <optional>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_splitter.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/transport_stats.h>
#include <pjmedia/utils/transport_type.h>

#include "reports/columns.h"

using enum fs_column;

namespace {

// Copies what the transport, the SRTP layer, the splitter and RTCP have counted into the columns
// of a media report. fill_relay_field_stats takes one snapshot of the transport and hands its
// parts to the helpers for relays, networks, traffic, fallbacks and a stop of the incoming media.
// transport_fill_self_field_stats deals mainly with the sending side and
// transport_fill_peer_field_stats with the receiving side and the peer. The helpers keep no state
// between calls. Many columns are left out when nothing was measured, so a missing column and a
// zero do not mean the same.
constexpr char SENDER[] = "ko_transport_field_stats";

void add_address(const media_report& report, fs_text column, const pj_sockaddr& address, uint32_t flags)
{
    // The ten extra bytes leave room for the brackets, the colon and a port of up to five digits,
    // which the flags may ask for.
    char text[PJ_INET6_ADDRSTRLEN + 10];
    report.add(column, pj_sockaddr_print(&address, text, sizeof text, flags));
}

// An empty optional leaves the column out, so a time that was not measured cannot be mistaken for
// a measured 0 ms.
void add_if_known(const media_report& report, fs_column column, const std::optional<uint32_t>& msec)
{
    if (msec)
        report.add(column, *msec);
}

// ---- what was sent, against what the estimator allowed ----

void fill_overshoot(const media_report& report)
{
    // The splitter may be missing or may not be collecting send statistics; in both cases nothing
    // is logged and the overshoot columns stay unset.
    pjmedia_transport* const splitter = report.media().transport_splitter;
    if (!splitter || !pjmedia_transport_splitter_send_stats_enabled(splitter))
        return;
    // The update has to come before the read below, so that the copy in stats is taken from
    // refreshed figures.
    pjmedia_transport_splitter_update_send_stats(splitter);
    splitter_send_stats stats;
    pjmedia_transport_splitter_get_send_stats(splitter, &stats);
    PJ_LOG(3, SENDER,
           "Transport layer stats: overshoot(10%%, 20%%, 40%%):  %d, %d, %d, undershoot(10%%, 20%%, 40%%): %d, %d, %d",
           stats.over[0], stats.over[1], stats.over[2], stats.under[0], stats.under[1], stats.under[2]);
    // The slots stand for the last 1, 5, 10, 15 and 30 seconds, in the order of the log text
    // below.
    const auto& within = stats.over_within;
    PJ_LOG(3, SENDER, "Transport layer stats: overshoot count since last(1s, 5s, 10s, 15s, 30s):  %d, %d, %d, %d, %d",
           within[0], within[1], within[2], within[3], within[4]);
    // Mean length of a streak in seconds: 3 streaks of 6000 ms together give 6000 / 1000 / 3 =
    // 2.0. Without a streak, -1 is logged, which also avoids a division by zero.
    const double streak_s = stats.streak_count > 0 ? stats.streak_total_ms / 1000.0 / stats.streak_count : -1;
    // There is one gap fewer than there are streaks, so 3 streaks with 9000 ms between them give
    // 9.0 / 2 = 4.5 s. With fewer than two streaks there is no gap, and -1 marks that.
    const double gap_s = stats.streak_count > 1 ? stats.gap_total_ms / 1000.0 / (stats.streak_count - 1) : -1;
    PJ_LOG(3, SENDER,
           "Transport layer stats: overshoot (longest streak, avg streak, avg between streak):  %ds, %.3fs, %.3fs",
           stats.longest_streak_ms / 1000, streak_s, gap_s);
    report.add(transport_overshoot_10_perc_count, stats.over[0]);
    report.add(transport_overshoot_20_perc_count, stats.over[1]);
    report.add(transport_overshoot_40_perc_count, stats.over[2]);
    report.add(transport_undershoot_10_perc_count, stats.under[0]);
    report.add(transport_undershoot_20_perc_count, stats.under[1]);
    report.add(transport_undershoot_40_perc_count, stats.under[2]);
    // Index 1 is the 5 s window and index 2 the 10 s window; the other windows go to the log but
    // not into the report.
    report.add(transport_overshoot_since_last_5s_count, stats.over_within[1]);
    report.add(transport_overshoot_since_last_10s_count, stats.over_within[2]);
    // Integer division drops the fraction: a longest streak of 2700 ms is reported as 2.
    report.add(transport_overshoot_longest_streak_s, stats.longest_streak_ms / 1000);
    // Keeps the -1 that stands for "no gap" out of the report, although it does appear in the log.
    if (gap_s >= 0)
        report.add(transport_overshoot_time_between_avg_s, gap_s);
}

// ---- relays and paths ----

void fill_relays(const media_report& report, const ko_transport_relay_stats& relays)
{
    // The error bitmap is tied to the count, so neither column is written when the count is zero.
    if (relays.xpop_count != 0) {
        report.add(xpop_relay_count, relays.xpop_count);
        report.add(xpop_relay_error_bitmap, relays.xpop_errors);
    }
    report.add(call_transport_max_alloc_retries, relays.bind_retries);
    // These three columns depend on the parameter, not on the counters: with it enabled they are
    // written even when they are zero.
    if (report.params().re.enable_adaptive_tcp_fs) {
        report.add(call_transport_tcp_used_count, relays.tcp_sockets);
        report.add(call_transport_tcp_fallback_to_udp_count, relays.changes_to_udp);
        report.add(adaptive_tcp_error_bitmap, relays.socket_errors);
    }
    // Pongs are reported next to the pings they answer. Without a ping both columns are left out,
    // while pings without answers show as a pong count of 0.
    if (relays.pings != 0) {
        report.add(pings_sent, relays.pings);
        report.add(pongs_received, relays.pongs);
    }
    // An address family of 0 means that no relay has been elected, so there is neither an address
    // to print nor an election time.
    if (relays.elected.family != 0) {
        add_address(report, fs_text::call_relay_server, relays.elected,
                    PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS);
        add_if_known(report, relay_election_time_in_msec, relays.elected_ms);
    }
    // These times do not hang on an elected relay; each optional decides for itself whether its
    // column is written.
    add_if_known(report, relay_bind_time_in_msec, relays.bound_ms);
    add_if_known(report, time_to_first_elected_relay_ms, relays.told_to_elected_ms);
    add_if_known(report, server_recommended_relay_received_ms, relays.recommended_ms);
    add_if_known(report, server_recommended_to_elected_relay_ms, relays.recommended_to_elected_ms);
    report.add(call_relays_received, relays.count);
    report.add(call_relay_error_code, relays.errors);
    report.add(sre_recommended_diff, relays.other_elections);
    report.add(alloc_error_bitmap, relays.bind_errors);
    if (report.params().media.enable_rx_subscription)
        report.add(rx_sub_request_sent_cnt, relays.subscriptions_sent);
    // The whole group depends on pings having been sent over the other address family. The time of
    // the first answer may still be missing if none came.
    if (relays.other_family_pings != 0) {
        report.add(alt_af_pings_sent, relays.other_family_pings);
        add_if_known(report, alt_af_first_pong_time_ms, relays.first_other_family_answer_ms);
        report.add(set_ip_version_count, report.ip_version_switches);
    }

    // A running mean without samples says nothing, so its column is left out instead of showing a
    // latency of 0.
    const auto add_mean = [&report](fs_column column, const running_stat& msec) {
        if (msec.count > 0)
            report.add(column, msec.mean);
    };
    // Rebinds and resets each have three latencies, kept apart by whose packets were timed: the
    // own ones, the peer's, or both.
    add_mean(tx_relay_rebind_latency_ms, relays.rebinds.own_packets);
    add_mean(tx_relay_reset_latency_ms, relays.resets.own_packets);
    add_mean(rx_relay_rebind_latency_ms, relays.rebinds.peers_packets);
    add_mean(rx_relay_reset_latency_ms, relays.resets.peers_packets);
    add_mean(bi_dir_relay_rebind_latency_ms, relays.rebinds.both);
    add_mean(bi_dir_relay_reset_latency_ms, relays.resets.both);
}

// Expects a transport: it is passed on unchecked here, and fill_relay_field_stats returns early
// when there is none.
void fill_networks(const media_report& report, const ko_transport_path_stats& paths)
{
    transport_p2p* const transport = report.media().transport;
    report.add(call_network, ko_system_context_get_network_medium(report.context));
    report.add(is_ipv6_capable, ko_addr_family_is_available(PJ_AF_INET6));
    report.add(used_ipv4_count, paths.used_ipv4);
    report.add(used_ipv6_count, paths.used_ipv6);
    report.add_unless_zero(symmetric_nat_port_gap, paths.port_gap);
    report.add(bound_socket_ip_address_is_invalid, paths.bound_address_mismatches);
    report.add(peer_call_network, ko_transport_get_peer_network_medium(transport, report.peer_device));
    pj_sockaddr address;
    // The address is filled in by the call, so it may be read only after success. Flags of 0 print
    // the bare address, without port or brackets, unlike the relay address in fill_relays.
    if (ko_transport_get_self_public_addr(transport, &address) == PJ_SUCCESS)
        add_address(report, fs_text::call_self_ip_str, address, 0);
}

void fill_traffic(const media_report& report, const ko_transport_traffic_stats& traffic)
{
    const ko_media_params& params = report.params().media;
    // The byte counts are 64 bits wide and go into the report as doubles, which hold whole numbers
    // exactly up to 2^53.
    const auto add_bytes = [&report](fs_column column, uint64_t bytes) {
        report.add(column, static_cast<double>(bytes));
    };
    add_bytes(tx_total_bytes, traffic.tx_bytes);
    add_bytes(rx_total_bytes, traffic.rx_bytes);
    add_bytes(rx_for_tx_relay_bytes, traffic.rx.current_relay);
    add_bytes(rx_for_error_relay_bytes, traffic.rx.no_relay);
    add_bytes(rx_for_other_relay_bytes, traffic.rx.other_relay);
    report.add(relay_swapped, traffic.source_changes);
    // The overhead and tag failure columns are written only if the parameters enable this mode;
    // otherwise they are absent, not zero.
    if (params.sfu.enable_trov_sfu) {
        add_bytes(trov_header_tx_total_bytes, traffic.tx_trov_overhead);
        add_bytes(trov_header_rx_total_bytes, traffic.rx_trov_overhead);
        report.add(trov_mi_tx_pkt_error_count, traffic.tx_tag_failures);
        report.add(trov_mi_rx_pkt_error_count, traffic.tag_failures);
    }
    if (params.sfu.enable_hbh_srtp)
        report.add(hbh_srtcp_rx_rejected_pkt_cnt_from_old_relay, traffic.stale_hbh_packets);
    // Written only if bytes came from an unknown source, so a missing column here means zero.
    if (traffic.rx_unknown_source != 0)
        add_bytes(rx_bytes_for_unknown_p2p, traffic.rx_unknown_source);
    add_bytes(call_transport_total_rx_alloc_bytes, traffic.rx_bind_bytes);
    add_bytes(call_transport_total_tx_alloc_bytes, traffic.tx_bind_bytes);
    report.add(call_transport_tx_alloc_cnt, traffic.tx_binds);
}

void fill_fallbacks(const media_report& report, const ko_transport_stats& stats)
{
    // A longer time since the media stopped, roughly 16 min 40 s and up, is left out of the report
    // altogether; it is not cut down to this limit. Exactly 999,999 ms is still written.
    constexpr uint32_t LONGEST_MS = 999'999;
    const ko_transport_path_stats& paths = stats.paths;
    report.add(call_transport_relay_to_relay_fallback_count, stats.relays.failovers);
    report.add(call_transport_p2p_to_relay_fallback_count, paths.p2p_failovers);
    // This column and the next split the path-to-relay count above by cause: with 5 failovers, 2
    // of them the peer's, they hold 2 and 3. A change to one of the three has to keep that sum.
    report.add(relay_fallback_on_rx_data_from_relay, paths.p2p_failovers_of_peer);
    report.add(relay_fallback_on_stop_rx_data_on_p2p, paths.p2p_failovers - paths.p2p_failovers_of_peer);
    if (paths.rx_stopped_ms <= LONGEST_MS)
        report.add(call_rx_stopped_t, paths.rx_stopped_ms);
    report.add(call_end_reconnecting, !paths.is_receiving);
}

// ---- a call that ended while nothing came in: what had happened shortly before, and after ----

struct nearby {
    bool before = false;  ///< the media stopped first
    // The event came first, or at the same instant, and the media stopped within the window after
    // it. At most one of the two flags is set; both stay false if the event did not happen or lies
    // too far away.
    bool soon_after = false;
};

/// Whether an event may have to do with the media that stopped.
nearby find_nearby(const pj_timestamp& stopped, const pj_timestamp& event, uint32_t before_ms, uint32_t after_ms)
{
    // A timestamp of 0 stands for an event that did not happen. Without this test it would count
    // as a very early event.
    if (event.u64 == 0)
        return {};
    // The earlier time is passed first, as the elapsed time is unsigned. With a stop at 100 s, an
    // event at 112 s and before_ms of 20,000, 12,000 is less than 20,000 and the event counts. The
    // limit itself does not, so a before_ms of 0 switches this direction off.
    if (stopped.u64 < event.u64)
        return {.before = pj_elapsed_msec(&stopped, &event) < before_ms};
    // Here the event is the earlier one: an event at 95 s and a stop at 100 s give 5000 ms, which
    // lies within an after_ms of 15,000.
    return {.soon_after = pj_elapsed_msec(&event, &stopped) < after_ms};
}

void fill_end_reconnecting_field_stats(const media_report& report, const ko_transport_stats& stats)
{
    // Windows for find_nearby. Relay events may follow the stop by up to 20 s, while the failover
    // of the direct path and a network change get 15 s. Looking back, relay events get 15 s and
    // the other two 10 s.
    constexpr uint32_t LONG_MS = 15'000, SHORT_MS = 10'000, RELAY_MS = 20'000;
    const pj_timestamp& stopped = stats.paths.rx_stopped;
    const pj_timestamp& start = report.call.call_start;
    // Without a start or a stop time there is nothing to compare, and media that still arrives has
    // not stopped. In these cases the whole group of columns stays unset, which differs from a
    // group of false values.
    if (stats.paths.is_receiving || start.u64 == 0 || stopped.u64 == 0)
        return;
    const pj_timestamp& active = report.call.last_active_start;
    // True if the media stopped after the call began but before it became active, or if it did not
    // become active at all, which an active time of 0 shows.
    report.add(call_end_reconnecting_before_call_active,
               start.u64 < stopped.u64 && (active.u64 == 0 || stopped.u64 < active.u64));
    // Only soon_after is of interest here, so the window for the other direction is 0; a stop
    // before the active start is covered by the column above.
    report.add(call_end_reconnecting_soon_after_call_active, find_nearby(stopped, active, 0, LONG_MS).soon_after);

    const nearby rebind = find_nearby(stopped, stats.relays.last_rebind, RELAY_MS, LONG_MS);
    const nearby reset = find_nearby(stopped, stats.relays.last_reset, RELAY_MS, LONG_MS);
    // A rebind and a reset both count as a relay failover, while the two reset columns below look
    // at resets alone. A true reset column therefore implies a true failover column.
    report.add(call_end_reconnecting_before_relay_failover, rebind.before || reset.before);
    report.add(call_end_reconnecting_soon_after_relay_failover, rebind.soon_after || reset.soon_after);
    report.add(call_end_reconnecting_before_relay_reset, reset.before);
    report.add(call_end_reconnecting_soon_after_relay_reset, reset.soon_after);

    const nearby p2p = find_nearby(stopped, stats.paths.last_p2p_failover, LONG_MS, SHORT_MS);
    report.add(call_end_reconnecting_before_p2p_failover, p2p.before);
    report.add(call_end_reconnecting_soon_after_p2p_failover, p2p.soon_after);
    const nearby network = find_nearby(stopped, report.network_changed, LONG_MS, SHORT_MS);
    report.add(call_end_reconnecting_before_network_change, network.before);
    report.add(call_end_reconnecting_soon_after_network_change, network.soon_after);
    // Compares the last answer with the stop: an answer after it shows that a relay could still be
    // reached while no media came in. A time of 0, meaning no answer, yields false, since stopped
    // is not 0 here. The next column does the same with the last acknowledgement.
    report.add(call_end_reconnecting_relay_pingable, stats.relays.last_answer.u64 > stopped.u64);
    report.add(call_end_reconnecting_signaling_accessible, report.last_ack.u64 > stopped.u64);
}

// ---- the way of the sound ----

int32_t transport_type_of(const media_report& report, bool is_sending)
{
    // Without a transport the answer is TRANSPORT_TYPE_NONE, the same value as for a direction
    // that has carried nothing yet.
    transport_p2p* const transport = report.media().transport;
    if (!transport)
        return TRANSPORT_TYPE_NONE;
    // Both functions are picked by the same flag, so that the type and the address belong to the
    // same direction.
    const auto type_of = is_sending ? ko_transport_get_tx_transport_type : ko_transport_get_rx_transport_type;
    const auto address_of = is_sending ? ko_transport_get_last_tx_addr : ko_transport_get_last_rx_addr;
    // An address family of 0 means that nothing has gone this way so far; the type is asked for
    // only once there is a last address.
    return address_of(transport).family != 0 ? type_of(transport, false) : TRANSPORT_TYPE_NONE;
}

void fill_socket(const media_report& report, const ko_transport_stats& stats)
{
    // The snapshot may come without socket figures; the columns below are then left out.
    if (!stats.socket)
        return;
    const ko_transport_socket_stats& socket = *stats.socket;
    report.add(active_relay_protocol, socket.is_tcp);
    // TCP sockets report on their connections and stop here; the write queue and send error
    // columns below belong to the other kind of socket.
    if (socket.is_tcp) {
        report.add(avg_tcp_conn_count, socket.connect_attempts);
        report.add(avg_tcp_conn_latency_in_msec, socket.connect_ms);
        report.add(last_conn_error_status, socket.last_connect_status);
        return;
    }
    const auto os_errors = static_cast<double>(socket.os_errors);
    report.add(transport_num_async_write_dispatched, socket.writes_dispatched);
    report.add(transport_num_async_write_queued, socket.writes_queued);
    report.add(transport_cur_time_in_msec_async_write_waiting_in_queue, socket.oldest_wait_ms);
    report.add(transport_total_time_in_msec_async_write_queue_to_dispatch, socket.total_wait_ms);
    report.add(transport_total_num_send_os_error, os_errors);
    // Counts failed sends from both causes: 3 errors of the system and 2 packets that found no
    // free slot give 5, while the column above holds only the 3.
    report.add(transport_send_error_count, os_errors + stats.traffic.no_free_slot);
}

// Runs even when the transport is missing, since it depends on the SRTP transport alone.
void fill_srtp_tx(const media_report& report)
{
    pjmedia_transport* const srtp = report.media().transport_srtp;
    if (!srtp)
        return;
    transport_srtp_stats stats;
    pjmedia_transport_srtp_get_stats(srtp, &stats);
    report.add(transport_srtp_tx_max_pkt_size, stats.tx_max_packet);
    // The counters are unsigned, so the difference would wrap to a huge number if more packets
    // were protected than counted. In that case the column is left out.
    if (stats.tx_packets >= stats.tx_protected_packets)
        report.add(transport_srtp_tx_failed_pkt_cnt, stats.tx_packets - stats.tx_protected_packets);
    // The counters below concern RTCP secured between this device and the relay, and are read only
    // if the parameters enable that.
    if (!report.params().media.sfu.enable_hbh_srtp)
        return;
    srtcp_counters relay;
    pjmedia_transport_srtp_get_srtcp_counters(srtp, &relay);
    report.add(hbh_srtcp_rx_bytes, relay.rx_bytes);
    report.add(hbh_srtcp_rx_rej_einval, relay.rx_dropped);
    report.add(hbh_srtcp_rx_rej_auth_fail, relay.rx_failed);
    report.add(hbh_srtcp_rx_success_nack_pkt_cnt, relay.rx_nack);
    report.add(hbh_srtcp_rx_success_sp_pkt_cnt, relay.rx_stream_pause);
    report.add(hbh_srtcp_rx_success_remb_pkt_cnt, relay.rx_remb);
    report.add(hbh_srtcp_rx_success_sbwa_pkt_cnt, relay.rx_server_allocation);
    report.add(hbh_srtcp_tx_nack_pkt_cnt, relay.tx_nack);
    report.add(hbh_srtcp_tx_bytes, relay.tx_bytes);
}

void fill_srtp_rx(const media_report& report)
{
    pjmedia_transport* const srtp = report.media().transport_srtp;
    if (!srtp)
        return;
    transport_srtp_stats stats;
    pjmedia_transport_srtp_get_stats(srtp, &stats);
    const uint32_t rejected = stats.rx_packets - stats.rx_accepted_packets;
    // No rate can be formed over zero time, so the column is skipped if the report is made in the
    // same millisecond as the start.
    if (const uint32_t msec = pj_elapsed_msec(&stats.start, &report.now); msec != 0)
        report.add(transport_srtp_rx_rejected_bitrate, bitrate(stats.rx_bytes - stats.rx_accepted_bytes, msec));
    report.add(transport_srtp_rx_rejected_pkt_cnt, rejected);
    report.add(transport_srtp_rx_rejected_dup_pkt_cnt, stats.rx_duplicates);
    report.add(transport_srtp_rx_max_pkt_size, stats.rx_max_packet);
    report.add(transport_srtcp_rx_rejected_pkt_cnt, stats.rtcp_rejected);
}

// ---- calls through the server of a group call ----

ko_trov_mcs* session_of(const media_report& report)
{
    // Null means that the call does not use such a server: there is no transport, the parameter is
    // off, or the transport has no session. Callers take null as the sign to use the peer's own
    // RTCP figures.
    transport_p2p* const transport = report.media().transport;
    return transport && report.params().media.sfu.enable_trov_sfu ? ko_transport_get_trov_mcs(transport) : nullptr;
}

/// The peer's own reports go to the server only.
void fill_peer_link(const media_report& report, ko_trov_mcs* session)
{
    trov_peer_network_stat peer;
    // The struct is filled by this lookup, so nothing in it may be read when the peer is not
    // found.
    if (!ko_trov_sfu_get_peer_network_conn_stat(session, report.peer.jid_text, &peer))
        return;
    // A maximum of 0 means that no round trip was measured. The values are written undivided, in
    // contrast to fill_rtt, which converts from microseconds. The report count and time below do
    // not depend on this test.
    if (const running_stat& rtt = peer.e2e_rtt.segment; rtt.max > 0) {
        report.add(call_min_rtt, rtt.min);
        report.add(call_avg_rtt, rtt.mean);
        report.add(call_max_rtt, rtt.max);
        report.add(call_last_rtt, rtt.last);
    }
    report.add(sfu_rx_participant_report_count, peer.report_count);
    report.add(sfu_first_rx_participant_report_time, peer.first_report_ms);
}

/// Microseconds become milliseconds, which some services want without a fraction.
void add_times(const media_report& report, const running_stat& usec, fs_column min, fs_column avg, fs_column max,
               bool is_whole = false)
{
    // The conditional yields a double either way; the integer division is what drops the fraction.
    // 12,345 µs become 12 when whole numbers are wanted and 12.345 otherwise.
    const auto add = [&](fs_column column, int32_t value) {
        report.add(column, is_whole ? value / 1000 : value / 1000.0);
    };
    add(min, usec.min);
    add(avg, usec.mean);
    add(max, usec.max);
}

void fill_rtt(const media_report& report, const pjmedia_rtcp_stat& audio)
{
    // One flag decides two things: which of the two round-trip series is read, raw or normalised,
    // and whether milliseconds lose their fraction.
    const bool is_whole = report.params().media.media_control_stat.enable_rtt_stat_for_field_stat;
    const running_stat& rtt = is_whole ? audio.rtt.raw.interval : audio.rtt.normalised.interval;
    // No round trip was measured in this interval, so all four columns stay unset.
    if (rtt.max == 0)
        return;
    add_times(report, rtt, call_min_rtt, call_avg_rtt, call_max_rtt, is_whole);
    // add_times covers minimum, mean and maximum; the last value is converted here by the same
    // rule and must be kept in step with it.
    report.add(call_last_rtt, is_whole ? rtt.last / 1000 : rtt.last / 1000.0);
}

void fill_jitter(const media_report& report, const pjmedia_rtcp_stat& audio)
{
    const bool is_whole = report.params().media.media_control_stat.enable_jitter_stat_for_field_stat;
    // The sending side is written even when its values are 0, while the receiving side below needs
    // a maximum above 0.
    add_times(report, audio.tx.jitter.interval, call_tx_min_jitter, call_tx_avg_jitter, call_tx_max_jitter, is_whole);
    if (audio.rx.jitter.interval.max > 0)
        add_times(report, audio.rx.jitter.interval, call_rx_min_jitter, call_rx_avg_jitter, call_rx_max_jitter,
                  is_whole);
}

}  // namespace

// The caller names the two columns, so the same calculation can serve more than one pair of them.
void fill_losses(const media_report& report, const pjmedia_rtcp_traffic& interval, const loss_columns& columns)
{
    // The total is what should have arrived: 5 lost and 95 received give 5 of 100. Starting from a
    // double keeps the sum from wrapping at 32 bits.
    report.add_percent(columns.received, interval.lost, double{1} * interval.lost + interval.packets);
    // With a session the loss of sent packets comes from the server's figures for this peer. If
    // the peer is not found the column stays unset; the RTCP figures are not used in its place.
    if (ko_trov_mcs* const session = session_of(report)) {
        trov_peer_network_stat peer;
        if (ko_trov_sfu_get_peer_network_conn_stat(session, report.peer.jid_text, &peer))
            add_loss(report, columns.sent, peer.segment_e2e_loss);
        return;
    }
    // The peer's figure for lost packets is capped at the number it refers to, so 12 lost of 10
    // count as 10 of 10 and the share cannot pass 100 %.
    report.add_percent(columns.sent, std::min(interval.told_lost, interval.told_of), interval.told_of);
}

void fill_relay_field_stats(const media_report& report)
{
    enum { NOT_BOUND = 1, BOUND = 2 };
    transport_p2p* const transport = report.media().transport;
    // Without a transport the bind status is the one column written, and the helpers below, which
    // rely on a transport, are not reached.
    if (!transport) {
        report.add(call_relay_bind_status, NOT_BOUND);
        return;
    }
    // The helpers that take statistics share this one copy, so their columns describe the same
    // moment.
    const ko_transport_stats stats = ko_transport_get_stats(transport);
    fill_overshoot(report);
    fill_relays(report, stats.relays);
    fill_networks(report, stats.paths);
    fill_end_reconnecting_field_stats(report, stats);
    fill_traffic(report, stats.traffic);
    // True for a call that the transport still treats as a group call, that once had more than two
    // connected participants and now has two at most.
    report.add(created_from_group_call_downgrade,
               report.row->num_connected_participants <= 2 && stats.is_group_call && report.call.max_connected > 2);
    report.add(p2p_success_count, stats.paths.p2p_successes);
    // The fallback columns, including the state at the end of the call, are left out unless the
    // report counts as connected.
    if (report.is_connected)
        fill_fallbacks(report, stats);
    if (stats.is_scrambled)
        report.add(xor_cipher, 2);
    report.add(call_relay_bind_status, stats.relays.is_bound ? BOUND : NOT_BOUND);
}

void transport_fill_self_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio)
{
    const auto sending = static_cast<transport_type>(transport_type_of(report, true));
    const auto receiving = static_cast<transport_type>(transport_type_of(report, false));
    // Sending decides: if nothing was sent the column is missing, even if something was received.
    // Otherwise both directions are merged into one value.
    if (sending != TRANSPORT_TYPE_NONE)
        report.add(call_transport, combine_transport_types(&sending, &receiving));
    const pjmedia_rtcp_traffic& interval = audio.interval;
    // Failed sends are not part of packets_sent, so they are added to get the number of attempts:
    // 98 sent and 2 failed give 2 of 100.
    report.add_percent(call_tx_pkt_error_pct, interval.send_errors,
                       double{1} * interval.packets_sent + interval.send_errors);
    // Time during which the audio was stopped is taken out: 60,000 ms with 12,000 ms stopped leave
    // 48,000 ms. The condition keeps the unsigned subtraction from wrapping and the duration above
    // zero.
    if (const uint32_t msec = pj_elapsed_msec(&audio.interval_start, &report.now); msec > report.audio_stopped_ms)
        report.add(call_tx_avg_bitrate, bitrate(interval.octets_sent, msec - report.audio_stopped_ms));
    fill_srtp_tx(report);
    if (!report.media().transport)
        return;

    const ko_transport_stats stats = ko_transport_get_stats(report.media().transport);
    // Socket figures are reported only after something was sent.
    if (sending != TRANSPORT_TYPE_NONE)
        fill_socket(report, stats);
    // The two totals have different time bases: sent bytes are divided by the time the audio was
    // active, received bytes by the time the call was active. Each is skipped if its own duration
    // is 0.
    if (report.audio_active_ms != 0)
        report.add(tx_total_bitrate, bitrate(stats.traffic.tx_bytes, report.audio_active_ms));
    if (report.active_ms != 0)
        report.add(rx_total_bitrate, bitrate(stats.traffic.rx_bytes, report.active_ms));
    if (report.call.is_group_call)
        report.add(network_failover_triggered_count, stats.relays.failovers);
}

void transport_fill_peer_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio)
{
    fill_srtp_rx(report);
    if (const uint32_t msec = pj_elapsed_msec(&audio.interval_start, &report.now); msec != 0)
        report.add(call_rx_avg_bitrate, bitrate(audio.interval.bytes, msec));
    // The loss periods are kept in microseconds and, as is_whole keeps its default, are written in
    // milliseconds with their fraction.
    add_times(report, audio.rx.loss_period.interval, call_rx_min_loss_period, call_rx_avg_loss_period,
              call_rx_max_loss_period);
    add_times(report, audio.tx.loss_period.interval, call_tx_min_loss_period, call_tx_avg_loss_period,
              call_tx_max_loss_period);
    fill_losses(report, audio.interval, {.received = call_rx_pkt_loss_pct, .sent = call_tx_pkt_loss_pct});

    // Both branches write the same round-trip columns, so exactly one may run: the server's
    // figures when there is a session, RTCP otherwise.
    if (ko_trov_mcs* const session = session_of(report))
        fill_peer_link(report, session);
    else
        fill_rtt(report, audio);
    fill_jitter(report, audio);

    transport_p2p* const transport = report.media().transport;
    // What follows asks the transport about this peer; the figures above do not need it.
    if (!transport)
        return;
    const char* const jid = report.peer.jid_text;
    report.add(peer_transport, ko_transport_get_peer_transport_type(transport, jid));
    // An empty result means that there are no figures for this peer, and the three columns stay
    // unset instead of showing 0 bytes.
    if (const std::optional<ko_transport_rx_sources> bytes = ko_transport_get_peer_rx_sources(transport, jid)) {
        report.add(peer_rx_for_tx_relay_bytes, static_cast<double>(bytes->current_relay));
        report.add(peer_rx_for_error_relay_bytes, static_cast<double>(bytes->no_relay));
        report.add(peer_rx_for_other_relay_bytes, static_cast<double>(bytes->other_relay));
    }
}
