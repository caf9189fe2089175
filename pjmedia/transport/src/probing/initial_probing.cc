/// Estimates of bandwidth before media flow: what the transport and the call engine call.

#include "probing.h"

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

#include "initial_bwe.h"
#include "one_side_bwe.h"
#include "transport_probe_link.h"

namespace {

// Wraps the state of one probing in calls that check their arguments, take the locks and leave the
// estimating to the functions of initial_bwe.h. Parameters are configured first and a restart asks
// for a burst. From then on pj_initial_bwe_check_delayed_probing drives it: it sends what is due
// and hands a finished estimate to the callback. Probe packets and relay times feed the same state
// in between. `bwe->mutex` guards that state, and where `relay_api_mutex` is needed too, it is
// taken first; the other order could deadlock.
constexpr char SENDER[] = "ko_initial_bwe.c";

}  // namespace

// ---- with the peer's help: its life ----

pj_status_t pj_initial_bwe_create(transport_p2p* transport, pj_initial_bwe** out)
{
    *out = pj_pool_new<pj_initial_bwe>(transport->pool);
    // The object lives in the transport's pool, so nothing frees it on its own. When creating the
    // mutex fails, `*out` is still set.
    return *out ? pj_mutex_create_simple(transport->pool, "tp_p2p-bwe-mutex", &(*out)->mutex) : PJ_ENOMEM;
}

void pj_initial_bwe_destroy(pj_initial_bwe* bwe)
{
    // Copes with an object that was never created or has no mutex.
    if (bwe && bwe->mutex)
        pj_mutex_destroy(bwe->mutex);
}

void ko_transport_configure_initial_bwe(transport_p2p* transport, const ko_media_params& params,
                                        const ko_initial_bwe_switches& switches)
{
    pj_initial_bwe* bwe = transport->initial_bwe;
    const pj_mutex_guard lock(bwe->mutex);
    bwe->params = params.init_bwe;
    // Rounds raise these two, so configuring puts them back to where the first round starts.
    bwe->burst_bytes = params.init_bwe.max_bytes;
    bwe->max_bitrate = params.init_bwe.max_bitrate;
    bwe->is_enabled = switches.enabled;
    bwe->is_for_video_call = switches.for_video_call;
}

pj_status_t pj_initial_bwe_restart(pj_initial_bwe* bwe, transport_p2p* transport)
{
    if (!bwe)
        return PJ_ENOTSUP;
    transport_probe_link link(transport);
    const pj_mutex_guard lock(bwe->mutex);
    pj_initial_bwe_start_probing(bwe, link);
    return PJ_SUCCESS;
}

void ko_transport_restart_initial_bwe(transport_p2p* transport)
{
    // Leaves the way to the other measurement when that one is enabled, so that the two don't load
    // it together.
    if (transport->initial_bwe->is_for_video_call && !transport->one_side_bwe->is_enabled)
        pj_initial_bwe_restart(transport->initial_bwe, transport);
}

pj_status_t pj_initial_bwe_stop(pj_initial_bwe* bwe)
{
    if (!bwe)
        return PJ_EINVAL;
    const pj_mutex_guard lock(bwe->mutex);
    // A second stop is turned away before it can move `stop_time`, from which the statistics
    // compute how long probing took.
    if (bwe->is_stopped)
        return PJ_EIGNORED;
    if (!bwe->params.stop_probing_after_call_start)
        return PJ_ENOTSUP;
    PJ_LOG(4, SENDER, "Init bwe stopped");
    bwe->is_stopped = true;
    bwe->stop_time = pj_now();
    return PJ_SUCCESS;
}

void ko_transport_reset_initial_bwe(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->initial_bwe->mutex);
    initial_bwe_reset(transport->initial_bwe);
}

void pj_initial_bwe_forget_relays(pj_initial_bwe* bwe)
{
    const pj_mutex_guard lock(bwe->mutex);
    bwe->relay = -1;
    bwe->relay_series.relay = -1;
}

// ---- its work ----

void pj_initial_bwe_check_delayed_probing(pj_initial_bwe* bwe, transport_p2p* transport, uint32_t* wait_ms)
{
    // Declared outside the block, because the callback needs it after both mutexes are released.
    int32_t estimate = 0;
    {
        transport_probe_link link(transport);
        const ko_mutex_guard relays(transport->relay_api_mutex);
        const pj_mutex_guard lock(bwe->mutex);
        // Comes before the step: taking the estimate may begin another round, which the step can
        // then serve at once and count in `wait_ms`.
        estimate = initial_bwe_take_estimate(bwe, link);
        initial_bwe_step(bwe, link, wait_ms);
    }
    const transport_p2p_setting& setting = transport->setting;
    // Runs without the locks. The callback may thus call functions of this file that take
    // `bwe->mutex`, which is not recursive.
    if (estimate > 0 && setting.initial_bwe_callback)
        setting.initial_bwe_callback(bwe, estimate, setting.callback_user_data);
}

bool pj_initial_bwe_is_probe_packet(const uint8_t* packet, size_t size)
{
    return is_probe_packet({packet, size});
}

pj_status_t pj_initial_bwe_handle_probe(pj_initial_bwe* bwe, transport_p2p* transport, int32_t relay,
                                        const uint8_t* packet, size_t size)
{
    // Read without the mutex, which is why `is_enabled` is atomic.
    if (!bwe || !bwe->is_enabled) {
        PJ_LOG(2, SENDER, "not handling active probe because it's disabled");
        return PJ_ENOTSUP;
    }
    probe_packet probe;
    // Parsed before any lock is taken; a packet that can't be read leaves the state as it was.
    if (const pj_status_t status = read_probe_packet({packet, size}, &probe))
        return status;
    transport_probe_link link(transport);
    const ko_mutex_guard relays(transport->relay_api_mutex);
    const pj_mutex_guard lock(bwe->mutex);
    pj_initial_bwe_on_probe_packet(bwe, link, relay, probe, size);
    return PJ_SUCCESS;
}

pj_status_t pj_initial_bwe_on_rott_response(pj_initial_bwe* bwe, transport_p2p*, int32_t relay, int64_t relay_time_ms,
                                            const ko_transaction_id& tid)
{
    constexpr int64_t year_5000_ms = 95'617'584'000'000;
    // The bound itself still passes. It is far below the limit of int64_t, so differences between
    // accepted times can't overflow.
    if (!bwe || relay_time_ms < 0 || relay_time_ms > year_5000_ms)
        return pj_invalid_arg();
    const pj_mutex_guard lock(bwe->mutex);
    pj_initial_bwe_estimate_from_rott(bwe, relay, tid, relay_time_ms);
    return PJ_SUCCESS;
}

// ---- what it found ----

bool pj_initial_bwe_get_result(pj_initial_bwe* bwe, pj_initial_bwe_result* out)
{
    if (!bwe)
        return false;
    const pj_mutex_guard lock(bwe->mutex);
    *out = {static_cast<int32_t>(bwe->relay_bitrate), bwe->peer_rx_bitrate, bwe->rx_bitrate};
    // False doesn't mean that `out` is empty: it holds what is known so far, with 0 for the rest.
    // Only a null `bwe` leaves it untouched.
    return bwe->outcome.is_finished;
}

pj_initial_bwe_stats pj_initial_bwe_get_stats(pj_initial_bwe* bwe)
{
    const pj_mutex_guard lock(bwe->mutex);
    // `stop_time` has to be later than `restart_time`, or the two don't enclose one probing. After
    // a restart at tick 500 with a stop left at 300, `probing_ms` is 0.
    const bool has_ended =
        bwe->outcome.is_finished && bwe->restart_time.u64 != 0 && bwe->stop_time.u64 > bwe->restart_time.u64;
    return {
        .is_enabled = bwe->is_enabled,
        .estimate = bwe->estimate,
        .rx_bitrate = bwe->rx_bitrate,
        .used_bitrate = bwe->outcome.bitrate,
        .history_bitrate = bwe->outcome.history_bitrate,
        .is_finished = bwe->outcome.is_finished,
        .is_clamped = bwe->outcome.is_clamped,
        .probing_ms = has_ended ? static_cast<int32_t>(pj_elapsed_msec(&bwe->restart_time, &bwe->stop_time)) : 0,
        .relay_tx_ms = bwe->relay_tx_ms,
        .relay_rx_ms = bwe->relay_rx_ms,
    };
}

void pj_initial_bwe_set_init_bitrate(pj_initial_bwe* bwe, int32_t bitrate)
{
    const pj_mutex_guard lock(bwe->mutex);
    // The statistics show this as `used_bitrate` from now on; the estimates and `is_finished` stay
    // as they are.
    bwe->outcome.bitrate = bitrate;
    bwe->outcome.is_clamped = true;
}
