/// What probing found corrects the estimators of what video may send, when video began before.

#include "measured_bandwidth.h"

#include <span>

#include <ko/params/init_bwe.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_p2p.h>

namespace {

// Two callbacks take a measured start bandwidth and bring the video sender estimators in line with
// it, where video already sends. Each turns away a missing context or a bitrate below 1, takes the
// stream mutex and leaves the estimators alone once the call is ending. correct_sender then
// decides for one estimator whether the measurement replaces its bitrate. A correction is passed
// on to the prober too, and probing stops once video sends, unless the parameters keep it on for a
// video upgrade.
constexpr char SENDER[] = "ko_call_signaling";

enum clamp_scheme : int32_t { kClampNever = 0, kClampDown = 1, kClampAlways = 2 };

/// False when video doesn't send yet: then probing goes on.
bool correct_sender(const ko_init_bwe_params& params, sender_bwe* sender, int32_t bitrate, bool* is_corrected)
{
    const uint32_t current = sender_bwe_get_sender_bitrate(sender);
    if (current == 0)
        return false;
    const int32_t scheme = params.bwe_clamp_scheme_after_call_start;
    // With kClampDown a measurement of 300000 lowers an estimate of 500000 but leaves one of
    // 200000 alone, while kClampAlways replaces both. The cast can't wrap, because both callbacks
    // have turned away bitrates below 1.
    if (scheme == kClampAlways || (scheme == kClampDown && static_cast<uint32_t>(bitrate) < current)) {
        PJ_LOG(3, SENDER, "Clamp sender bwe with init bwe %d", bitrate);
        sender_bwe_set_init_bitrate(sender, static_cast<uint32_t>(bitrate));
        *is_corrected = true;
    }
    return true;
}

}  // namespace

void ko_init_bwe_cb(pj_initial_bwe* bwe, int32_t bitrate, void* ctx)
{
    if (!ctx || bitrate < 1) {
        pj_invalid_arg();
        return;
    }
    ko_system_context context{static_cast<ko_call_ctx*>(ctx)};
    const ko_stream_mutex_guard lock;
    if (ko_system_context_is_call_ending(&context))
        return;
    const ko_init_bwe_params& params = init_bwe_params_of(&context);
    const call_media_state& media = media_of(&context);
    bool has_video = false;
    bool is_corrected = false;
    // The operator |= doesn't stop at the first sender that has video, so each stream of an SFU
    // call gets its correction. Other calls use just the first estimator.
    for (sender_bwe* sender : std::span(media.sender_bwe, media.sfu_mode ? KO_VIDEO_STREAMS : 1))
        has_video |= correct_sender(params, sender, bitrate, &is_corrected);
    if (is_corrected)
        pj_initial_bwe_set_init_bitrate(bwe, bitrate);
    if (has_video && !params.enabled_for_video_upgrade)
        pj_initial_bwe_stop(bwe);
}

void ko_one_side_init_bwe_cb2(ko_one_side_bwe* bwe, int32_t bitrate, void* ctx)
{
    if (!ctx || bitrate < 1) {
        pj_invalid_arg();
        return;
    }
    ko_system_context context{static_cast<ko_call_ctx*>(ctx)};
    const ko_stream_mutex_guard lock;
    const bool is_ending = ko_system_context_is_call_ending(&context);
    PJ_LOG(1, SENDER, "ko_one_side_init_bwe_cb2 call_ending:%d", is_ending);
    const ko_init_bwe_params& params = init_bwe_params_of(&context);
    const call_media_state& media = media_of(&context);
    bool is_corrected = false;
    // The ending check comes first, so that correct_sender doesn't touch an estimator of a call
    // that is being taken down.
    if (is_ending || !correct_sender(params, media.sender_bwe[0], bitrate, &is_corrected))
        return;
    if (is_corrected)
        ko_one_side_bwe_set_clamped_bwe_kbps(bwe, bitrate);
    if (!params.enabled_for_video_upgrade)
        ko_one_side_bwe_stop_probing(bwe, media.transport);
}
