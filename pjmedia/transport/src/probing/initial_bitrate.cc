/// The bitrate that video begins with, by what this call measured and how earlier ones went.

#include <algorithm>
#include <cstdlib>

#include <ko/params/init_bwe.h>
#include <ko/params/vid_rc.h>
#include <pj/log.h>

#include "initial_bwe.h"

namespace {

constexpr char SENDER[] = "ko_initial_bwe.c";
constexpr float MAX_BITRATE = 1 << 30;
constexpr int32_t DEFAULT_BITRATE = 128'000;  ///< without a setting

struct first_bitrate {
    int32_t value = 0;
    int32_t min = 0;
    int32_t max = 0;
    bool is_measured = false;  ///< not only a setting

    int32_t within_bounds() const { return std::min(std::max(value, min), max); }
};

/// What this call measured comes with the bounds of the measurement.
void take_measured(const pj_initial_bwe* bwe, first_bitrate* first)
{
    first->min = std::max(first->min, static_cast<int32_t>(bwe->params.min_bitrate));
    first->max = std::min(first->max, static_cast<int32_t>(bwe->max_bitrate));
    first->is_measured = true;
}

void choose_measured(pj_initial_bwe* bwe, first_bitrate* first)
{
    if (bwe->outcome.bitrate != 0 && !bwe->params.enabled_for_video_upgrade) {
        PJ_LOG(4, SENDER, "get_init_video_bitrate: use used tx bitrate %d", bwe->outcome.bitrate);
        first->value = bwe->outcome.bitrate;
        first->is_measured = true;
    } else if (bwe->tx_bitrate != 0) {
        PJ_LOG(4, SENDER, "get_init_video_bitrate: use estimated tx bitrate %u", bwe->tx_bitrate);
        first->value = static_cast<int32_t>(bwe->tx_bitrate);
        take_measured(bwe, first);
    }
    bwe->outcome.is_finished = bwe->tx_bitrate != 0;

    // Without a report of the peer, what it sent tells how good the way is.
    if (bwe->rx_bitrate <= 0 || bwe->peer_rx_bitrate > 0)
        return;
    take_measured(bwe, first);
    if (first->value > bwe->rx_bitrate) {
        PJ_LOG(4, SENDER, "get_init_video_bitrate: use local e2e rx bitrate %d prev_br:%d prev_source:%d",
               bwe->rx_bitrate, first->value, bwe->source);
        first->value = bwe->rx_bitrate;
        bwe->source = kBweSourceOwnReception;
    }
}

/// An earlier call was not faster.
void lower(pj_initial_bwe* bwe, first_bitrate* first, int32_t bitrate, initial_bwe_source source, const char* text)
{
    if (bitrate >= first->value)
        return;
    PJ_LOG(4, SENDER, "init_bwe: %s: %d", text, bitrate);
    first->value = bitrate;
    bwe->outcome.history_bitrate = bitrate;
    bwe->source = source;
}

/// True when the last call told something.
bool choose_by_last_call(pj_initial_bwe* bwe, const ko_earlier_bitrates::video& last, first_bitrate* first)
{
    const ko_init_bwe_params& params = bwe->params;
    if (!params.his_enable || (first->is_measured && !params.his_always_use_if_avail))
        return false;
    const bool has_peer = last.peer_rx_bitrate > 0;
    const int32_t bitrate = has_peer ? last.peer_rx_bitrate : params.his_use_local_rx_bitrate ? last.rx_bitrate : 0;
    if (bitrate <= 0)
        return false;
    PJ_LOG(4, SENDER, "get_init_video_bitrate: use estimated peer rx bitrate ema %d, br %d", bitrate, first->value);
    const float multiplied = static_cast<float>(bitrate) * params.his_bitrate_multiplier;
    lower(bwe, first, static_cast<int32_t>(std::clamp(multiplied, 0.0F, MAX_BITRATE)),
          has_peer ? kBweSourceLastCallPeer : kBweSourceLastCallOwn,
          has_peer ? "use peer rx vid bitrate in last call" : "use rx vid bitrate in last call");
    return true;
}

void choose_by_last_probing(pj_initial_bwe* bwe, const pj_initial_bwe_result& last, first_bitrate* first)
{
    const ko_init_bwe_params& params = bwe->params;
    if (!params.his_enable || !params.his_use_recent_probing || (first->is_measured && bwe->source != kBweSourceRelay))
        return;
    if (last.e2e_peer_rx_bitrate > 0)
        lower(bwe, first, last.e2e_peer_rx_bitrate, kBweSourceRecentPeer, "use recent e2e probing peer rx");
    if (last.rott_tx_bitrate > 0)
        lower(bwe, first, last.rott_tx_bitrate, kBweSourceRecentRelay, "use recent rott tx to relay");
    if (params.his_use_recent_probing_rx_bitrate && last.e2e_rx_bitrate > 0)
        lower(bwe, first, last.e2e_rx_bitrate, kBweSourceRecentOwn, "use recent probing local rx");
}

}  // namespace

int32_t pj_initial_bwe_choose_bitrate(pj_initial_bwe* bwe, const ko_vid_rc_params& video,
                                      const ko_earlier_bitrates& earlier)
{
    const int32_t setting = video.init_bitrate != 0 ? std::abs(video.init_bitrate) : DEFAULT_BITRATE;
    first_bitrate first = {setting, video.min_target_bitrate, video.max_target_bitrate};
    int32_t source = -1;
    if (bwe && bwe->is_enabled) {
        const pj_mutex_guard lock(bwe->mutex);
        choose_measured(bwe, &first);
        if (earlier.last_call)
            first.is_measured |= choose_by_last_call(bwe, *earlier.last_call, &first);
        if (earlier.last_probing)
            choose_by_last_probing(bwe, *earlier.last_probing, &first);
        bwe->outcome.bitrate = first.within_bounds();
        source = bwe->source;
    }
    PJ_LOG(4, SENDER, "get_init_video_bitrate set bitrate %d, source %d", first.within_bounds(), source);
    return first.within_bounds();
}
