/// The life of the media-control session, and whom it knows.

#include "trov_session.h"

#include <algorithm>
#include <string_view>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/sender_estimators.h>

namespace {

// The start values are read from the configuration once, so it has to be set before the peers
// come; a later ko_trov_mcs_set_config doesn't reach them.
trov_peer make_peer(const ko_trov_mcs* session)
{
    trov_peer peer;
    // Until the peer tells, something has to be shared out.
    running_stat_add(&peer.stat.uplink, static_cast<int32_t>(session->config.uplink_init_target_bitrate));
    running_stat_add(&peer.stat.downlink, static_cast<int32_t>(session->config.downlink_init_target_bitrate));
    return peer;
}

/// Longer texts are kept without their end.
bool is_text_of(const trov_peer& peer, std::string_view jid_text)
{
    // The stored text was cut when the peer was added, so the searched one is cut alike; uncut, a
    // long one would never match, and its peer would be taken for a new one.
    return jid_text.substr(0, KO_MAX_PEER_TEXT - 1) == peer.stat.jid_text;
}

}  // namespace

// The pointer leads into session->peers and goes stale when an update of the peers moves the
// entries together.
trov_peer* trov_find_peer(ko_trov_mcs* session, std::string_view jid_text)
{
    const std::span<trov_peer> peers = session->all_peers();
    const auto found = std::ranges::find_if(peers, [&](const trov_peer& peer) { return is_text_of(peer, jid_text); });
    return found == peers.end() ? nullptr : &*found;
}

trov_peer* ko_trov_mcs_find_peer_by_ssrc(ko_trov_mcs* session, uint32_t ssrc)
{
    const std::span<trov_peer> peers = session->all_peers();
    const auto found = std::ranges::find_if(
        peers, [&](const trov_peer& peer) { return check_participant_ssrc_set_for_ssrc_match(peer.ssrcs, ssrc); });
    return found == peers.end() ? nullptr : &*found;
}

// ---- life ----

pj_status_t ko_trov_mcs_create(pj_pool_t* pool, ko_trov_mcs** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    // The record lives in a pool of its own, made by the caller's factory, so it can outlast the
    // caller's pool and goes away with a single release.
    pj_pool_t* own_pool = pj_pool_create(pool->factory, "ko-trov-mcs", sizeof(ko_trov_mcs) + 4000, 4000);
    auto* session = own_pool ? pj_pool_new<ko_trov_mcs>(own_pool) : nullptr;
    pj_status_t status = session ? PJ_SUCCESS : PJ_ENOMEM;
    if (status != PJ_SUCCESS)
        PJ_LOG(1, TROV_SENDER, "ko_trov_mcs_create Memory allocation failed status:%d", status);
    else if ((status = pj_mutex_create_simple(own_pool, "ko-trov-mcs-mutex", &session->mutex)) != PJ_SUCCESS)
        PJ_LOG(1, TROV_SENDER, "pj_mutex_create error: %d", status);
    if (status != PJ_SUCCESS) {
        pj_pool_safe_release(&own_pool);
        return status;
    }
    session->pool = own_pool;
    *out = session;
    PJ_LOG(3, TROV_SENDER, "ko_trov_mcs_create: Created trov media control session.");
    return PJ_SUCCESS;
}

void ko_trov_mcs_destroy(ko_trov_mcs* session)
{
    // Nothing is locked here, so nobody else may use the session any more. The streams are
    // detached before the receive estimator is destroyed.
    const ko_trov_estimators& estimators = session->estimators;
    for (rbwe_stream* stream : {estimators.audio, estimators.video})
        bwe_detach_stream(stream);
    bwe_destroy(estimators.receive);
    for (sender_bwe* bwe : {estimators.uplink, estimators.downlink})
        tfrc_flush_ts_events(bwe);
    pj_mutex_destroy(session->mutex);
    // The record itself lies in this pool: after the release, session is a dangling pointer.
    pj_pool_t* pool = session->pool;
    pj_pool_release(pool);
}

void ko_trov_mcs_set_config(ko_trov_mcs* session, const ko_media_control_params& config)
{
    const pj_mutex_guard lock(session->mutex);
    session->config = config;
}

void ko_trov_mcs_set_call_state(ko_trov_mcs* session, pj_timestamp connected_at, bool is_video_call)
{
    const pj_mutex_guard lock(session->mutex);
    session->connected_at = connected_at;
    session->is_video_call = is_video_call;
}

void ko_trov_mcs_update_self_network_info(ko_trov_mcs* session, const ko_participant_snapshot& self)
{
    if (!self.valid)
        return;
    const bool is_video_on = participant_snapshot_get_video_state(self) == kVideoStateEnabled;
    const pj_mutex_guard lock(session->mutex);
    session->self_pid = self.pid;
    // With video on, either sharing or camera is true, not both; with video off both are false,
    // even if the snapshot says that a screen is shared.
    session->is_sharing_screen = is_video_on && self.is_sharing_screen;
    session->is_camera_on = is_video_on && !self.is_sharing_screen;
}

void ko_trov_mcs_reset_self_stats(ko_trov_mcs* session)
{
    PJ_LOG(3, TROV_SENDER, "Resetting self network stats");
    const pj_mutex_guard lock(session->mutex);
    // Peers, settings and estimators stay. The cleared times make the next report due at once, and
    // the cleared bwe_configuration sends nothing until another relay is elected.
    session->stats = {};
    session->has_initial_bandwidth = true;
    session->has_sent_early = false;
    session->last_downlink = 0;
    session->bwe_configuration = {};
    for (pj_timestamp* time :
         {&session->first_chance, &session->last_report, &session->last_standalone_report, &session->relay_changed_at})
        *time = {};
    for (trov_peer& peer : session->all_peers()) {
        peer.seq = {};
        peer.received = peer.expected_before = peer.received_before = 0;
        peer.loss = peer.loss_average = 0;
        peer.relay = {};
    }
}

namespace {

void forget_all_but_last(running_stat* stat)
{
    // The exchange empties the statistic and hands back the old one, whose last value becomes the
    // first sample: after 300, 500 and 400, just 400 stays. An empty one is left alone, or it
    // would gain a 0 that nobody measured.
    if (stat->count > 0)
        running_stat_add(stat, std::exchange(*stat, {}).last);
}

}  // namespace

void ko_trov_mcs_begin_segment(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    for (sender_bwe* bwe : {session->estimators.uplink, session->estimators.downlink})
        sender_bwe_reset_stats(bwe);
    // The values that fill_report reads, namely combined.last, rtt.all and the downlink loss,
    // survive, so reports go on without a gap.
    ko_trov_mcs_stats& stats = session->stats;
    stats.loss_imbalance = stats.rtt_imbalance = {};
    stats.rtt.segment = stats.combined_rtt = {};
    stats.expected_packets = stats.received_packets = 0;
    for (trov_link_stats* link : {&stats.uplink, &stats.downlink}) {
        link->losses = link->initial_losses = link->initial_combined = {};
        for (running_stat* estimate : {&link->sender, &link->remote, &link->combined})
            forget_all_but_last(estimate);
    }
    for (trov_peer& peer : session->all_peers())
        peer.stat.e2e_rtt.segment = peer.stat.segment_e2e_loss = {};
}

uint32_t trov_connected_ms(const ko_trov_mcs* session)
{
    return ko_stopwatch_is_running(session->connected_at) ? ko_stopwatch_elapsed_ms(session->connected_at) : 0;
}

bool trov_is_initial_phase(const ko_trov_mcs* session)
{
    // A call that isn't connected yet gives 0 and so counts as initial; 3000 is still in, 3001 is
    // out.
    return trov_connected_ms(session) <= 3000;
}

// ---- the peers ----

pj_status_t ko_trov_mcs_update_peer_participant_locked(ko_trov_mcs* session, const trov_peer_info* peers, size_t count)
{
    // Checked before anything changes. A count of 0 is allowed even without an array and empties
    // the list.
    if (count > KO_MAX_TROV_PEERS || (count > 0 && !peers))
        return pj_invalid_arg();
    const pj_mutex_guard lock(session->mutex);
    const std::span infos(peers, count);
    const auto is_gone = [&](const trov_peer& peer) {
        return std::ranges::none_of(infos, [&](const trov_peer_info& info) { return is_text_of(peer, info.jid_text); });
    };
    // Leavers go first to make room: those who stay are in infos, so adding can't exceed count,
    // nor the array. If A, B and C are known and B and D come, A and C go, B keeps its statistics
    // and D gets start values.
    trov_peer* end = std::remove_if(session->peers, session->peers + session->peer_count, is_gone);
    session->peer_count = static_cast<size_t>(end - session->peers);
    for (const trov_peer_info& info : infos) {
        trov_peer* peer = trov_find_peer(session, info.jid_text);
        if (!peer) {
            peer = &session->peers[session->peer_count++];
            *peer = make_peer(session);
            pj_strncpy_status(peer->stat.jid_text, sizeof peer->stat.jid_text, info.jid_text);
        }
        peer->stat.pid = info.pid;
        peer->ssrcs = info.ssrcs;
    }
    PJ_LOG(3, TROV_SENDER,
           "ko_trov_mcs_update_peer_participant_locked: peer id info successfully updated into media control session");
    return PJ_SUCCESS;
}

void ko_trov_mcs_remove_all_peer_participant_locked(ko_trov_mcs* session)
{
    PJ_LOG(3, TROV_SENDER, "%s: resetting media control session peer state", __func__);
    const pj_mutex_guard lock(session->mutex);
    session->peer_count = 0;
}

pj_status_t ko_trov_mcs_configure_dl_rbwe_bounds(ko_trov_mcs* session)
{
    enum { AS_ATTACHED, BY_PEERS, AS_ATTACHED_TOO };
    const pj_mutex_guard lock(session->mutex);
    const auto& config = session->config;
    if (config.downlink_remote_bwe_scheme == AS_ATTACHED || config.downlink_remote_bwe_scheme == AS_ATTACHED_TOO)
        return PJ_SUCCESS;
    // Without this check, zero peers would make peers - 1 wrap round to a huge number.
    if (config.downlink_remote_bwe_scheme != BY_PEERS || session->peer_count == 0)
        return pj_invalid_arg();
    const auto peers = static_cast<uint32_t>(session->peer_count);
    // One peer is taken to be speaking in an audio call: 4 peers, with 5000 for a silent and 20000
    // for a speaking one, need 35000.
    const uint32_t needed = session->is_video_call ? peers * config.downlink_per_peer_min_remote_bwe
                                                   : (peers - 1) * config.audio_downlink_min_remote_bwe_non_speaking +
                                                         config.audio_downlink_min_remote_bwe_speaking;
    // The upper bound is applied last and wins if the two cross. With bounds of 10000 and 30000,
    // those 35000 become 30000.
    const uint32_t min = std::min(std::max(needed, config.downlink_min_remote_bwe_lower_bound),
                                  config.downlink_min_remote_bwe_upper_bound);
    const ko_trov_estimators& estimators = session->estimators;
    return session->is_video_call ? bwe_stream_configure_bitrates(estimators.video, min, estimators.max_video)
                                  : bwe_stream_configure_bitrates(estimators.audio, min, estimators.max_audio);
}

// ---- the estimators ----

pj_pool_t* ko_trov_mcs_get_pool(ko_trov_mcs* session)
{
    // Needs no lock, as the pool is set before the session is handed out and isn't replaced.
    return session->pool;
}

ko_trov_estimators ko_trov_mcs_get_estimators(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    return session->estimators;
}

void ko_trov_mcs_set_estimators(ko_trov_mcs* session, const ko_trov_estimators& estimators)
{
    const pj_mutex_guard lock(session->mutex);
    session->estimators = estimators;
    // Without peers there is no number to work the lower bound out from, and the scheme by peers
    // would be refused.
    if (session->peer_count > 0)
        ko_trov_mcs_configure_dl_rbwe_bounds(session);
}
