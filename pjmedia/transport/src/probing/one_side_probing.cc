/// The estimator that needs only the relay: its thread, and what the transport and the call engine call.

#include <algorithm>
#include <cstdlib>
#include <utility>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pj/time.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/sender_bwe.h>

#include "../packets/relay_messages.h"
#include "initial_bwe.h"
#include "one_side_bwe.h"
#include "probing.h"
#include "transport_probe_link.h"

namespace {

// Runs one probing at a time: a start prepares the bursts and creates a thread, which sleeps and
// steps them under `mutex` until `is_probing` turns false. Meanwhile the relay's answers come in
// through two handlers and are handed on by transaction id under the same mutex. What peers tell
// is kept per device and may move the sender's estimator. Who stops probing doesn't wait for the
// thread: the next start or the destruction joins it.
constexpr char SENDER[] = "ko_one_side_bwe.c";
constexpr uint32_t STEP_MS = 10;
constexpr uint32_t BANDWIDTH_STEP = 8000;  ///< bits per second

// ---- the thread ----

/// Ends with probing.
int32_t one_side_bwe_thread(void* argument)
{
    auto* bwe = static_cast<ko_one_side_bwe*>(argument);
    transport_probe_link link(bwe->transport);
    PJ_LOG(3, SENDER, "ko_one_side_bwe_worker_thread enter");
    // The first sleep takes 10 ms, later ones `oibwe_slow_polling` but at least 10: 0 gives 10, 50
    // gives 50. The mutex is free during the sleep, so that answers get in. Probing can end in
    // that time too, and then one more step still runs before the loop sees it.
    for (uint32_t wait_ms = STEP_MS; bwe->is_probing;) {
        pj_thread_sleep(wait_ms);
        const pj_mutex_guard lock(bwe->mutex);
        one_side_bwe_step(bwe, link);
        wait_ms = std::max(STEP_MS, bwe->params.oibwe_slow_polling);
    }
    PJ_LOG(3, SENDER, "ko_one_side_bwe_worker_thread exit");
    return 0;
}

/// Under `thread_mutex`, without `mutex`.
void join_thread(ko_one_side_bwe* bwe)
{
    // The thread takes `mutex` for each step, so a join by its holder would wait forever.
    // `is_probing` has to be false already, or the loop goes on. The exchange makes a second call
    // harmless.
    if (pj_thread_t* thread = std::exchange(bwe->thread, nullptr)) {
        pj_thread_join(thread);
        // The thread's memory came from this pool, so it is reset only after the join; the next
        // thread uses it again.
        pj_pool_reset(bwe->thread_pool);
    }
}

/// Since probing began; 0 when the burst found nothing.
int32_t duration_of(const ko_one_side_bwe* bwe, const ping_burst& burst)
{
    // Both bursts count from the same `start_time`, not from their own first ping.
    return burst.bitrate > 0 ? static_cast<int32_t>(pj_elapsed_msec(&bwe->start_time, &burst.last_answer)) : 0;
}

bool is_in_use(const ko_one_side_bwe* bwe)
{
    return bwe->is_enabled || bwe->is_for_group;
}

}  // namespace

// ---- its life ----

pj_status_t ko_one_side_bwe_create(transport_p2p* transport, ko_one_side_bwe** out)
{
    // The object lies in the transport's pool. `*out` is set before the rest is made, so that
    // after a failure further down the caller can still pass it to `ko_one_side_bwe_destroy`,
    // which skips what is null.
    auto* bwe = pj_pool_new<ko_one_side_bwe>(transport->pool);
    *out = bwe;
    if (!bwe)
        return PJ_ENOMEM;
    PJ_LOG(3, SENDER, "ko_one_side_bwe_create: Creating one_side_bwe");
    bwe->transport = transport;
    bwe->thread_pool = pjmedia_endpt_create_pool(transport->setting.endpoint, "bwe_thread", 1000, 1000);
    if (!bwe->thread_pool)
        return PJ_ENOMEM;
    if (const pj_status_t status = pj_mutex_create_simple(transport->pool, "ko-one-side-bwe-mutex", &bwe->mutex))
        return status;
    return pj_mutex_create_simple(transport->pool, "bwe-thread-mutex", &bwe->thread_mutex);
}

void ko_one_side_bwe_destroy(ko_one_side_bwe* bwe)
{
    if (!bwe)
        return;
    PJ_LOG(3, SENDER, "ko_one_side_bwe_destroy: Destroying one_side_bwe");
    // The flag lets the thread leave its loop; the join then takes up to one sleep and one step.
    // The mutexes go after that, because the thread locks one of them.
    bwe->is_probing = false;
    join_thread(bwe);
    for (pj_mutex_t* mutex : {bwe->mutex, bwe->thread_mutex})
        if (mutex)
            pj_mutex_destroy(mutex);
    if (bwe->thread_pool)
        pj_pool_release(bwe->thread_pool);
}

void ko_transport_configure_one_side_bwe(transport_p2p* transport, const ko_media_params& params,
                                         const ko_initial_bwe_switches& switches)
{
    ko_one_side_bwe* bwe = transport->one_side_bwe;
    const pj_mutex_guard lock(bwe->mutex);
    bwe->params = params.init_bwe;
    // A negative bound becomes 0, since the cast alone would make 4294967295 of -1. The initial
    // bitrate only loses its sign: -500000 becomes 500000.
    bwe->min_bitrate = static_cast<uint32_t>(std::max(params.vid_rc.min_target_bitrate, 0));
    bwe->max_bitrate = static_cast<uint32_t>(std::max(params.vid_rc.max_target_bitrate, 0));
    bwe->init_bitrate = static_cast<uint32_t>(std::abs(params.vid_rc.init_bitrate));
    bwe->is_enabled = switches.enabled;
}

void ko_transport_enable_one_side_bwe(transport_p2p* transport, bool on)
{
    // Only a switch: it neither starts probing nor ends one that runs.
    // `ko_one_side_bwe_on_first_allocate` looks at it.
    transport->one_side_bwe->is_for_group = on;
}

bool ko_transport_is_one_side_bwe_enabled(transport_p2p* transport)
{
    // Tells of the group switch alone; `is_enabled` from the parameters doesn't count here.
    return transport->one_side_bwe->is_for_group;
}

// ---- probing ----

pj_status_t ko_one_side_bwe_start_probing(ko_one_side_bwe* bwe, transport_p2p* transport)
{
    if (!bwe)
        return pj_invalid_arg();
    // Held to the end, so that two starts at once can't both create a thread.
    const pj_mutex_guard thread_lock(bwe->thread_mutex);
    if (bwe->is_probing) {
        PJ_LOG(1, SENDER, "ko_one_side_bwe_start_probing: probing already in progress");
        return PJ_EIGNORED;
    }
    // An earlier probing may have ended without a join, so its thread is still to be collected.
    // That comes before `mutex` is locked, which the old thread may need for its last step.
    join_thread(bwe);

    transport_probe_link link(transport);
    const pj_mutex_guard lock(bwe->mutex);
    // Comes before the thread is created: its loop reads `is_probing` at once, without the mutex,
    // and would leave if that were still false.
    if (const pj_status_t status = one_side_bwe_begin(bwe, link))
        return status;
    const pj_status_t status =
        pj_thread_create(bwe->thread_pool, "bwe_thread", one_side_bwe_thread, bwe, 0, 0, &bwe->thread);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_one_side_bwe_start_worker_thread_and_timer failed status:%d", status);
        // Without a thread nobody would step the bursts, so what was begun is ended again and the
        // engine is told nothing.
        one_side_bwe_end(bwe, link, false);
    }
    return status;
}

pj_status_t ko_one_side_bwe_stop_probing(ko_one_side_bwe* bwe, transport_p2p* transport)
{
    if (!bwe)
        return pj_invalid_arg();
    transport_probe_link link(transport);
    const pj_mutex_guard lock(bwe->mutex);
    // Without this parameter probing simply goes on, and the caller still gets success. The thread
    // isn't joined here, as `mutex` is held.
    if (bwe->params.stop_probing_after_call_start)
        one_side_bwe_end(bwe, link, !bwe->params.skip_forced_signaling);
    return PJ_SUCCESS;
}

void ko_one_side_bwe_reset(ko_one_side_bwe* bwe)
{
    PJ_LOG(3, SENDER, "ko_one_side_bwe_reset: Reset starts");
    transport_probe_link link(bwe->transport);
    const pj_mutex_guard lock(bwe->mutex);
    one_side_bwe_end(bwe, link, false);
    one_side_bwe_forget(bwe);
}

void ko_one_side_bwe_on_first_allocate(ko_one_side_bwe* bwe, transport_p2p* transport)
{
    // The result of the start is dropped: when probing already runs or no relay can be used, there
    // is nothing more to do here.
    if (bwe->is_for_group || (bwe->is_enabled && transport->initial_bwe->is_for_video_call)) {
        PJ_LOG(3, SENDER, "Start probing at transaction id %d", transport->relay_transaction_id.load());
        ko_one_side_bwe_start_probing(bwe, transport);
    }
}

void ko_one_side_bwe_forget_relays(ko_one_side_bwe* bwe)
{
    // The index belongs to the old list of relays. Bitrates that were found stay, and probing
    // isn't ended.
    bwe->relay = -1;
}

void transport_stop_probing(transport_p2p* transport)
{
    // One estimator is stopped at most; this one goes first when either of its switches is on.
    if (is_in_use(transport->one_side_bwe))
        ko_one_side_bwe_stop_probing(transport->one_side_bwe, transport);
    else if (transport->initial_bwe->is_for_video_call)
        pj_initial_bwe_stop(transport->initial_bwe);
}

// ---- answers ----

pj_status_t ko_one_side_bwe_handle_ul_ping_resp_s(ko_one_side_bwe* bwe, transport_p2p* transport, int32_t,
                                                  const uint8_t* packet, size_t size)
{
    ko_ping_response response;
    // Checked before locking, so that other packets cost little. Probing may end between this
    // check and the lock. An answer without the relay's time is of no use, because the uplink is
    // timed by that clock.
    if (!bwe->is_probing || ko_transport_read_ping_response({packet, size}, &response) != PJ_SUCCESS ||
        response.payload != KO_PING_PAYLOAD_PROBE || !response.server_time_ms)
        return PJ_EIGNORED;
    transport_probe_link link(transport);
    const pj_mutex_guard lock(bwe->mutex);
    one_side_bwe_on_uplink_answer(bwe, link, response.transaction_id, *response.server_time_ms);
    return PJ_SUCCESS;
}

pj_status_t ko_one_side_bwe_handle_dl_ping_resp_s(ko_one_side_bwe* bwe, transport_p2p* transport, int32_t,
                                                  const uint8_t* packet, size_t size, bool integrity_stripped)
{
    ko_stun_type type;
    ko_transaction_id id;
    // Asks whether the estimator is in use, not whether it probes: late answers are thus still
    // taken here rather than reported as ignored. `type` is compared only after the header could
    // be read.
    if (!is_in_use(bwe) || !ko_stun_read_header({packet, size}, &type, &id) || type != KO_STUN_SIZED_PING_RESPONSE)
        return PJ_EIGNORED;
    transport_probe_link link(transport);
    const pj_mutex_guard lock(bwe->mutex);
    // The bitrate has to count what came over the way, so an integrity attribute that was cut off
    // before is added again.
    one_side_bwe_on_downlink_answer(bwe, link, id, size + (integrity_stripped ? KO_STUN_INTEGRITY_SIZE : 0));
    return PJ_SUCCESS;
}

// ---- peers ----

pj_status_t ko_one_side_bwe_set_active_peer(ko_one_side_bwe* bwe, const char* jid_text)
{
    if (!bwe || !jid_text)
        return pj_invalid_arg();
    const pj_mutex_guard lock(bwe->mutex);
    probing_peer* peer = one_side_bwe_find_peer(bwe, jid_text);
    if (!peer)
        return PJ_ETOOMANY;
    // Other devices keep their mark, so several can be active.
    peer->is_active = true;
    return PJ_SUCCESS;
}

pj_status_t ko_one_side_bwe_set_peer_initial_bandwidth(ko_one_side_bwe* bwe, sender_bwe* sender, const char* jid_text,
                                                       uint32_t uplink, uint32_t downlink, bool is_active_device)
{
    if (!bwe || !jid_text)
        return pj_invalid_arg();
    transport_probe_link link(bwe->transport);
    const pj_mutex_guard lock(bwe->mutex);
    probing_peer* peer = one_side_bwe_find_peer(bwe, jid_text);
    if (!peer)
        return PJ_ETOOMANY;
    // Peers tell bandwidth in steps of 8000 bits per second: 125 means 1000000. Values up to
    // 536870 fit into 32 bits.
    peer->tx_bitrate = uplink * BANDWIDTH_STEP;
    const uint32_t before = std::exchange(peer->rx_bitrate, downlink * BANDWIDTH_STEP);
    // A device that was active once stays so, even if a later message says otherwise.
    peer->is_active |= is_active_device;

    const uint32_t bitrate = ko_one_side_get_hibwe_bitrate(bwe, link);
    const uint32_t current = sender_bwe_get_sender_bitrate(sender);
    // Only the downlink decides what a duplicate is; a message that changes just the uplink counts
    // as one. So does a first message with downlink 0, as 0 is what the field starts with.
    if (before == peer->rx_bitrate && bwe->params.disable_duplicate_clamping)
        return PJ_SUCCESS;
    const bool may_rise =
        bwe->params.enable_peer_bwe_based_clamping && current > 0 && !sender_bwe_has_ramped_down(sender);
    // Lowering needs no permission, rising does: with 500000 chosen, a sender at 800000 goes down
    // to it, while one at 300000 goes up only if `may_rise`. Equal bitrates change nothing, and
    // neither does a sender at 0.
    if (current <= bitrate && !(may_rise && current < bitrate))
        return PJ_SUCCESS;
    PJ_LOG(3, SENDER,
           "ko_one_side_bwe_set_peer_initial_bandwidth clamp sender side bwe to %u bps last_sender_bwe:%u bps", bitrate,
           current);
    bwe->clamped_bitrate = bitrate;
    bwe->is_clamped = true;
    sender_bwe_set_init_bitrate(sender, bitrate);
    return PJ_SUCCESS;
}

uint32_t ko_one_side_get_init_video_bitrate(ko_one_side_bwe* bwe)
{
    transport_probe_link link(bwe->transport);
    const pj_mutex_guard lock(bwe->mutex);
    bwe->clamped_bitrate = ko_one_side_get_hibwe_bitrate(bwe, link);
    PJ_LOG(3, SENDER, "ko_one_side_get_init_video_bitrate bitrate %u", bwe->clamped_bitrate);
    return bwe->clamped_bitrate;
}

bool ko_one_side_bwe_get_result(ko_one_side_bwe* bwe, transport_relay_latency* out)
{
    const pj_mutex_guard lock(bwe->mutex);
    // One known direction is enough; the other is then handed out as 0.
    if (bwe->tx_bitrate == 0 && bwe->rx_bitrate == 0)
        return false;
    out->tx_bitrate = bwe->tx_bitrate;
    out->rx_bitrate = bwe->rx_bitrate;
    // Fails when the relay has no address any more. The bitrates in `out` are written by then, so
    // the caller must go by the return value.
    return transport_probe_link(bwe->transport).describe(bwe->relay, out);
}

void ko_one_side_bwe_set_clamped_bwe_kbps(ko_one_side_bwe* bwe, int32_t bitrate)
{
    const pj_mutex_guard lock(bwe->mutex);
    // Stored as it comes, without scaling; `is_clamped` stays as it was.
    bwe->clamped_bitrate = static_cast<uint32_t>(bitrate);
}

ko_one_side_bwe_stats ko_one_side_bwe_get_stats(ko_one_side_bwe* bwe)
{
    // One lock around it all, so that the numbers belong together.
    const pj_mutex_guard lock(bwe->mutex);
    const int32_t uplink_ms = duration_of(bwe, bwe->uplink);
    const int32_t downlink_ms = duration_of(bwe, bwe->downlink);
    // The total is the longer time, not the sum, since both have the same start: 240 and 310 ms
    // give 310. If one burst found nothing, it is 0.
    return {
        .is_used = is_in_use(bwe),
        .is_probing = bwe->is_probing,
        .tx_bitrate = bwe->tx_bitrate,
        .rx_bitrate = bwe->rx_bitrate,
        .used_bitrate = bwe->clamped_bitrate,
        .is_clamped = bwe->is_clamped,
        .is_peer_known = bwe->last_choice.is_peer_known,
        .lowest_peer_rx_bitrate = bwe->last_choice.lowest_peer_rx_bitrate,
        .is_history_used = bwe->is_history_used,
        .history_bitrate = bwe->history_bitrate,
        .probing_ms = uplink_ms > 0 && downlink_ms > 0 ? std::max(uplink_ms, downlink_ms) : 0,
        .uplink_ms = uplink_ms,
        .downlink_ms = downlink_ms,
    };
}
