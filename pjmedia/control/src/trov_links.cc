/// What the media-control session knows of the ways between the participants and the server.

#include <algorithm>
#include <optional>

#include <pj/log.h>
#include <pj/math.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/utils/ema_filter.h>

#include "trov_session.h"

namespace {

// Keeps the loss, round-trip and bandwidth statistics of the own link and of the peers, and
// connects them with the bandwidth estimators. New samples pass through the trov_add functions,
// which update the latest value, averages and running statistics together; end-to-end values and
// the classification of trouble build on those. The periodic calls count lost packets, fill
// reports for the sender estimators and record what these decide. Functions starting with ko_trov
// take the session's mutex themselves, while the trov helpers expect it to be held. Losses are
// fractions or parts per million, and round trips are kept in milliseconds but handed out in
// microseconds.
constexpr float RTT_WEIGHT = 0.5f;

const char* way_of(bool is_uplink)
{
    return is_uplink ? "UL" : "DL";
}

sender_bwe* estimator_of(const ko_trov_mcs* session, bool is_uplink)
{
    return is_uplink ? session->estimators.uplink : session->estimators.downlink;
}

uint32_t last_kbps(const running_stat& stat)
{
    // Negative values become 0 before the cast, which would turn them into huge ones. The division
    // rounds down: 1999 gives 1.
    return static_cast<uint32_t>(std::max(stat.last, 0)) / 1000;
}

/// Also when a new interval of statistics has just begun.
uint32_t get_own_kbps(const ko_trov_mcs& session, const trov_link_stats& link, bool is_uplink)
{
    sender_bwe* bwe = estimator_of(&session, is_uplink);
    // Falls back on the estimator's last target only while no combined value has been recorded.
    return bwe && link.combined.count == 0 ? sender_bwe_get_last_target(bwe) / 1000 : last_kbps(link.combined);
}

// ---- losses on the way here ----

struct packet_counts {
    uint32_t expected = 0;
    uint32_t received = 0;

    float loss() const
    {
        // Late or doubled packets can push received above expected; that counts as no loss. The
        // same test catches an interval without packets, which would divide by zero. With 50
        // expected and 48 received the loss is 0.04.
        return received >= expected ? 0 : static_cast<float>(expected - received) / static_cast<float>(expected);
    }
};

/// The packets of one peer since the last time.
packet_counts count_new_packets(trov_peer* peer)
{
    // A silent peer yields zero expected and zero received, and therefore no loss.
    if (peer->received == 0)
        return {};
    // The cycles extend the 16-bit number, so a wrap does not look like a step back.
    const uint32_t highest = peer->seq.cycles + peer->seq.max_seq;
    // Both ends count: base 100 and highest 149 make 50 expected packets. A highest number at or
    // below the base stands for one.
    const uint32_t expected = highest > peer->seq.base_seq ? highest - peer->seq.base_seq + 1 : 1;
    // Only what came since the last call. The received count relies on count_packet resetting its
    // mark whenever it sets the count back.
    const packet_counts counts = {
        .expected = expected > peer->expected_before ? expected - peer->expected_before : 0,
        .received = peer->received - peer->received_before,
    };
    // Moving the marks uses up the interval, so a second call right after finds nothing new.
    peer->expected_before = expected;
    peer->received_before = peer->received;
    return counts;
}

/// None when nothing can be said.
std::optional<float> aggregate_losses(const ko_trov_mcs* session, const packet_counts& all, std::span<trov_peer> peers)
{
    // Matches the values of plr_calc_type; other values are pooled as well. If one peer lost 10 of
    // 100 packets and another none of 10, pooled gives 10/110, about 0.09, the worst 0.1, the best
    // 0 and the average 0.05.
    enum { POOLED, WORST_PEER, BEST_PEER, AVERAGE };
    switch (session->config.plr_calc_type) {
        case WORST_PEER: {
            float loss = 0;
            for (const trov_peer& peer : peers)
                loss = std::max(loss, peer.loss);
            return loss;
        }
        case BEST_PEER: {
            float loss = 1;
            for (const trov_peer& peer : peers)
                loss = std::min(loss, peer.loss);
            return loss;
        }
        case AVERAGE: {
            // There is no average over no peers; the caller then leaves the downlink figures
            // alone.
            if (peers.empty())
                return std::nullopt;
            float sum = 0;
            for (const trov_peer& peer : peers)
                sum += peer.loss;
            return sum / static_cast<float>(peers.size());
        }
        default:
            return all.loss();
    }
}

// ---- where trouble arises ----

template <class Value>
void classify(Value own, Value peer, int32_t ratio, float scale, trov_imbalance_stats* stats)
{
    // The ratio is converted to the type of the values, so losses compare as float and round trips
    // as 64-bit integers. With ratio 3 and a peer at 100, an own value of 400 is mostly self,
    // while 200 is balanced.
    const auto k = static_cast<Value>(ratio);
    trov_imbalance_stats::share& share = own > k * peer   ? stats->mostly_self
                                         : peer > k * own ? stats->mostly_peer
                                                          : stats->balanced;
    share.count++;
    // The statistics take integers. Losses come with a scale of a million, as the fraction would
    // be cut to zero; round trips keep their milliseconds.
    running_stat_add(&share.self, static_cast<int32_t>(static_cast<float>(own) * scale));
    running_stat_add(&share.peer, static_cast<int32_t>(static_cast<float>(peer) * scale));
}

running_stat to_usec(running_stat stat)
{
    // The pointers go into the parameter, a copy, so the session's statistics keep their
    // milliseconds.
    for (int32_t* value : {&stat.max, &stat.min, &stat.last, &stat.mean})
        *value *= 1000;
    stat.float_mean *= 1000;
    // The accumulated variance is made of squares, so it grows by 1000 times 1000.
    stat.variance_accumulator *= 1e6;
    return stat;
}

}  // namespace

// ---- adding samples ----

void trov_add_loss(const ko_trov_mcs* session, float loss, float* average)
{
    // Zero stands for no average yet, so the first sample is taken whole instead of being weighed
    // against nothing. After a stretch without loss the next loss is taken over whole too.
    if (*average == 0)
        *average = loss;
    else
        rtcp_ema_float(average, loss, session->config.plr_wt);
}

// The form for a whole link: it also keeps the latest value and the running statistics, with a
// separate set for the initial phase.
void trov_add_loss(const ko_trov_mcs* session, float loss, trov_link_stats* link)
{
    link->loss = loss;
    trov_add_loss(session, loss, &link->loss_average);
    running_stat_add(&link->losses, trov_per_million(loss));
    if (trov_is_initial_phase(session))
        running_stat_add(&link->initial_losses, trov_per_million(loss));
}

void trov_add_rtt(const ko_trov_mcs* session, int32_t rtt_ms, trov_rtt_stat* rtt)
{
    // Each sample goes to both running statistics and both averages, so adding to one of them
    // directly would let them drift apart.
    running_stat_add(&rtt->all, rtt_ms);
    running_stat_add(&rtt->segment, rtt_ms);
    update_rtt_ema(&rtt->average, rtt_ms, RTT_WEIGHT);
    update_rtt_min_ema(&rtt->min_average, rtt_ms, session->config.rtt_min_ema_alpha);
}

void trov_update_peer_loss(ko_trov_mcs* session, trov_peer* peer)
{
    // The way to a peer is the own uplink followed by the peer's downlink. The result goes stale
    // when either changes, hence the calls from both kinds of report.
    const float loss = trov_combine_losses(session->stats.uplink.loss, peer->stat.downlink_loss);
    running_stat_add(&peer->stat.e2e_loss, trov_per_million(loss));
    running_stat_add(&peer->stat.segment_e2e_loss, trov_per_million(loss));
    trov_add_loss(session, loss, &peer->stat.e2e_loss_average);
}

void trov_update_peer_rtt(ko_trov_mcs* session, trov_peer* peer, int32_t peer_rtt_ms)
{
    const running_stat& own = session->stats.rtt.all;
    // Without an own round trip the sum would be only the peer's half, so no sample is added.
    if (own.count > 0)
        trov_add_rtt(session, own.last + peer_rtt_ms, &peer->stat.e2e_rtt);
}

// Uses up the packet counts of all peers, so how often it is called sets the length of the
// interval the losses speak of.
void trov_calc_dl_plr(ko_trov_mcs* session)
{
    packet_counts all;
    for (trov_peer& peer : session->all_peers()) {
        const packet_counts counts = count_new_packets(&peer);
        // Stored for each peer before the losses are put together, as three of the four ways to do
        // that read peer.loss rather than the sums.
        peer.loss = counts.loss();
        trov_add_loss(session, peer.loss, &peer.loss_average);
        all.expected += counts.expected;
        all.received += counts.received;
    }
    ko_trov_mcs_stats& stats = session->stats;
    stats.expected_packets += all.expected;
    stats.received_packets += all.received;
    session->last_interval_packets = all.received;
    const std::optional<float> loss = aggregate_losses(session, all, session->all_peers());
    // The packet totals are already counted by now; only the link's loss stays as it was.
    if (!loss)
        return;
    trov_add_loss(session, *loss, &stats.downlink);
    PJ_LOG(3, TROV_SENDER, "trov_calc_dl_plr plr_calc_type:%u plr_wt:%f plr:%f plr_ema:%f ",
           session->config.plr_calc_type, session->config.plr_wt, *loss, stats.downlink.loss_average);
}

void trov_classify_losses(ko_trov_mcs* session)
{
    const float own = session->stats.uplink.loss;
    float peer = 0;
    // The worst peer stands for the far side, by its latest reported loss.
    for (const trov_peer& each : session->all_peers())
        peer = std::max(peer, each.stat.downlink_loss);
    // Below the congestion threshold nothing is counted, so the shares describe only times of
    // trouble.
    if (trov_combine_losses(own, peer) >= session->config.e2e_plr_congestion_threshold)
        classify(own, peer, session->config.imbalanced_plr_rtt_threshold, 1e6f, &session->stats.loss_imbalance);
}

void trov_classify_rtts(ko_trov_mcs* session)
{
    // 64 bits keep the sum here, and the ratio times a value in classify, from overflowing.
    const int64_t own = session->stats.rtt.all.last;
    const int64_t peer = session->stats.highest_peer_rtt.last;
    if (own + peer >= session->config.e2e_rtt_congestion_threshold)
        classify(own, peer, session->config.imbalanced_plr_rtt_threshold, 1, &session->stats.rtt_imbalance);
}

// ---- once a second ----

void ko_trov_mcs_calc_dl_plr(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    // Where the calculation is tied to sending participant reports this call does nothing, since
    // counting here too would cut the interval in pieces.
    if (!session->config.sync_dl_plr_calc_to_pr_send)
        trov_calc_dl_plr(session);
}

// Takes the mutex itself, whatever the end of its name suggests.
pj_status_t ko_trov_update_dl_rbwe_locked(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    const uint32_t estimate = bwe_get_estimate(session->estimators.receive);
    // No estimate yet is no failure: the downlink estimator just keeps its remote bitrate.
    if (!session->estimators.receive || estimate == RBWE_NO_ESTIMATE)
        return PJ_SUCCESS;
    PJ_LOG(4, TROV_SENDER, "%s last_dl_rx_bwe:%d", __func__, estimate);
    return sender_bwe_set_remote_bitrate(session->estimators.downlink, estimate);
}

void ko_trov_mcs_fill_report(ko_trov_mcs* session, bool is_uplink, rc_rtcp_report* report)
{
    const pj_mutex_guard lock(session->mutex);
    const ko_trov_mcs_stats& stats = session->stats;
    const trov_link_stats& link = is_uplink ? stats.uplink : stats.downlink;
    // The opposite direction is reported as the local loss, so the two swap places with is_uplink.
    const trov_link_stats& other = is_uplink ? stats.downlink : stats.uplink;
    report->loss = link.loss;
    report->loss_average = link.loss_average;
    report->local_loss = other.loss;
    report->local_loss_average = other.loss_average;
    report->rtt = to_usec(stats.rtt.all);
    report->rtt_average = stats.rtt.average * 1000;
    report->min_rtt_average = stats.rtt.min_average * 1000;
    report->remote_estimate = sender_bwe_get_remote_bitrate(estimator_of(session, is_uplink));
    report->sfu.is_sfu = true;
    report->sfu.is_downlink = !is_uplink;
    // Packets sent up are counted by the server, not here, so the uplink has no packet numbers and
    // is dated by the last uplink report. The downlink uses the session's own counts.
    if (is_uplink) {
        report->rr_seq = report->peer_packets = 0;
        report->last_rtcp_time = stats.last_uplink_report_time;
        report->sfu.slow_ramp = session->config.enable_pause_rampup_ul_sbwe;
    } else {
        report->rr_seq = session->received_packets;
        report->peer_packets = session->last_interval_packets;
        report->sfu.downlink_rx_time = stats.last_seq_packet_time;
        report->sfu.slow_ramp = session->config.enable_pause_rampup_dl_sbwe;
    }
}

// Works on a report filled beforehand, for instance by ko_trov_mcs_fill_report for the same
// direction; nothing is added to it here.
pj_status_t ko_trov_mcs_update_sender_bwe(ko_trov_mcs* session, bool is_uplink, const rc_rtcp_report& report,
                                          sender_bwe_update_source source)
{
    PJ_LOG(4, TROV_SENDER, "TROV SFU %s update_sender_side_bwe source:%d", way_of(is_uplink), source);
    const pj_mutex_guard lock(session->mutex);
    return sender_bwe_update(estimator_of(session, is_uplink), &report, source);
}

void ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(ko_trov_mcs* session, bool is_uplink)
{
    const pj_mutex_guard lock(session->mutex);
    sender_bwe* bwe = estimator_of(session, is_uplink);
    // Without an estimator no sample is recorded, and get_own_kbps then gives what the statistics
    // hold.
    if (!bwe)
        return;
    // All three are read before the clamp at the end, so statistics and log show the values as
    // they were before it.
    const uint32_t sender = sender_bwe_get_sender_bitrate(bwe);
    const uint32_t remote = sender_bwe_get_remote_bitrate(bwe);
    const uint32_t target = sender_bwe_get_target_bitrate(bwe);
    trov_link_stats& link = is_uplink ? session->stats.uplink : session->stats.downlink;
    running_stat_add(&link.sender, static_cast<int32_t>(sender));
    running_stat_add(&link.remote, static_cast<int32_t>(remote));
    running_stat_add(&link.combined, static_cast<int32_t>(target));
    if (trov_is_initial_phase(session))
        running_stat_add(&link.initial_combined, static_cast<int32_t>(target));
    PJ_LOG(3, TROV_SENDER, "%s: %s Before combining sender_bwe:%d remote_bwe:%d %s combined self %s bw is %d kbps",
           __func__, way_of(is_uplink), sender, remote, way_of(is_uplink), is_uplink ? "uplink" : "downlink",
           target / 1000);
    // The same value as lower and upper limit ties the bitrate to the target just recorded.
    sender_bwe_clamp_bitrate(bwe, target, target);
}

pj_status_t ko_trov_mcs_take_uplink_bandwidth(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    PJ_LOG(3, TROV_SENDER, "TROV SFU UL update_remote_bwe bw:%d", session->stats.reported_uplink);
    // Uses the value take_bandwidth stored last, which may be the initial rate instead of what the
    // server said.
    return sender_bwe_set_remote_bitrate(session->estimators.uplink, session->stats.reported_uplink);
}

void ko_trov_mcs_clamp_uplink(ko_trov_mcs* session, uint32_t min, uint32_t max)
{
    const pj_mutex_guard lock(session->mutex);
    sender_bwe_clamp_bitrate(session->estimators.uplink, min, max);
}

int32_t ko_trov_mcs_get_ceiling(ko_trov_mcs* session, bool is_uplink)
{
    // Gives a defined result even if the estimator writes nothing.
    int32_t ceiling = 0;
    const pj_mutex_guard lock(session->mutex);
    sender_bwe_get_estimate_info(estimator_of(session, is_uplink), &ceiling, nullptr);
    return ceiling;
}

// ---- what it knows ----

void ko_trov_mcs_get_link_stats_for_bwa(ko_trov_mcs* session, trov_participant_links* out)
{
    const pj_mutex_guard lock(session->mutex);
    const ko_trov_mcs_stats& self = session->stats;
    // The first place belongs to the own participant, and the peers follow from index 1.
    out->links[0] = {
        .pid = session->self_pid,
        .uplink_kbps = get_own_kbps(*session, self.uplink, true),
        .downlink_kbps = get_own_kbps(*session, self.downlink, false),
        .uplink_loss = self.uplink.loss,
        .downlink_loss = self.downlink.loss,
    };
    out->count = 1;
    // One peer fewer than KO_MAX_TROV_PEERS, because the own entry has taken a place. Peers report
    // no uplink loss, so that field keeps its default.
    for (const trov_peer& peer : session->all_peers().first(std::min(session->peer_count, KO_MAX_TROV_PEERS - 1)))
        out->links[out->count++] = {
            .pid = peer.stat.pid,
            .uplink_kbps = last_kbps(peer.stat.uplink),
            .downlink_kbps = last_kbps(peer.stat.downlink),
            .downlink_loss = peer.stat.downlink_loss,
        };
}

bool ko_trov_sfu_get_peer_network_conn_stat(ko_trov_mcs* session, const char* jid_text, trov_peer_network_stat* out)
{
    const pj_mutex_guard lock(session->mutex);
    const trov_peer* peer = trov_find_peer(session, jid_text);
    // Copied while the mutex is held, so the caller gets a consistent picture. For an unknown peer
    // the output stays untouched.
    if (peer)
        *out = peer->stat;
    return peer;
}

bool ko_trov_sfu_get_e2e_stat(ko_trov_mcs* session, uint32_t ssrc, trov_e2e_stat* out)
{
    const pj_mutex_guard lock(session->mutex);
    const trov_peer* peer = ko_trov_mcs_find_peer_by_ssrc(session, ssrc);
    // Needs at least one end-to-end sample, which exists only after both the own and the peer's
    // round trip were known.
    if (!peer || peer->stat.e2e_rtt.all.count == 0)
        return false;
    const trov_peer_network_stat& stat = peer->stat;
    const trov_link_stats& down = session->stats.downlink;
    *out = {
        .rtt = to_usec(stat.e2e_rtt.all),
        .rtt_average = stat.e2e_rtt.average * 1000,
        .min_rtt_average = stat.e2e_rtt.min_average * 1000,
        .tx_loss = static_cast<float>(stat.e2e_loss.last) / 1e6f,
        .tx_loss_average = stat.e2e_loss_average,
        .rx_loss = down.loss,
        .rx_loss_average = down.loss_average,
        .peer_rx_loss_average = stat.downlink_loss_average,
    };
    // Puts latest, highest and average round trip together from the two halves: 40 ms and 70 ms
    // give 110,000 microseconds. The highest may exceed any single end-to-end sample, as the two
    // peaks need not have come together. The other fields stay end-to-end.
    if (!session->config.use_real_e2e_peer_stats) {
        const trov_rtt_stat& own = session->stats.rtt;
        out->rtt.last = (own.all.last + stat.rtt.all.last) * 1000;
        out->rtt.max = (own.all.max + stat.rtt.all.max) * 1000;
        out->rtt_average = (own.average + stat.rtt.average) * 1000;
    }
    return true;
}

size_t ko_trov_mcs_get_peer_stats(ko_trov_mcs* session, trov_peer_network_stat* out, size_t capacity)
{
    const pj_mutex_guard lock(session->mutex);
    // A smaller buffer gets the first peers only; the result says how many entries were written.
    const size_t count = std::min(session->peer_count, capacity);
    std::transform(session->peers, session->peers + count, out, [](const trov_peer& peer) { return peer.stat; });
    return count;
}

// An unknown pid gives an empty timestamp, not an error.
pj_timestamp ko_trov_mcs_get_peer_rx_time(ko_trov_mcs* session, uint16_t pid)
{
    const pj_mutex_guard lock(session->mutex);
    for (const trov_peer& peer : session->all_peers())
        if (peer.stat.pid == pid)
            return peer.last_rx_time;
    return {};
}

void ko_trov_mcs_get_stats(ko_trov_mcs* session, ko_trov_mcs_stats* out)
{
    const pj_mutex_guard lock(session->mutex);
    *out = session->stats;
    // Set on the copy only. It tells the reader whether the imbalance shares were gathered at all,
    // since they are filled only with this setting.
    out->has_imbalance = session->config.enable_verbose_ceiling_stats;
}

void ko_trov_mcs_get_sender_bwe_stats(ko_trov_mcs* session, bool is_uplink, sender_bwe_stats* out)
{
    const pj_mutex_guard lock(session->mutex);
    sender_bwe_get_stats(estimator_of(session, is_uplink), out);
}

// This and the counters below take the mutex for a single increment, because ko_trov_mcs_get_stats
// copies the whole structure under it.
void ko_trov_mcs_inc_rx_error_count(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    session->stats.rx_errors++;
}

void ko_trov_mcs_inc_tx_error_count(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    session->stats.tx_errors++;
}

void ko_trov_mcs_inc_bwe_update_error_count(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    session->stats.skipped_bwe_updates++;
}

void ko_trov_mcs_inc_bwa_error_count(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    session->stats.skipped_allocations++;
}
