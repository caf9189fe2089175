/// What probing found corrects the estimators of what video may send, when video began before.

#include <span>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/sender_bwe.h>

#include "signaling/transport_events.h"

namespace {

// Takes the bitrate that probing found and, depending on the clamp scheme, sets it in the video
// senders that are already sending. Both callbacks take the stream mutex themselves and leave an
// ending call alone. A correction is also passed back to the prober, which is then stopped unless
// the parameters keep it for a later upgrade to video.
constexpr char SENDER[] = "ko_call_signaling";

enum clamp_scheme : int32_t { kClampNever = 0, kClampDown = 1, kClampAlways = 2 };

/// False when video doesn't send yet: then probing goes on.
bool correct_sender(const ko_init_bwe_params& params, sender_bwe* sender, int32_t bitrate, bool* is_corrected)
{
    const uint32_t current = sender_bwe_get_sender_bitrate(sender);
    if (current == 0)
        return false;
    const int32_t scheme = params.bwe_clamp_scheme_after_call_start;
    // With 900 current, a measured 600 is taken by both clamping schemes, and a measured 1200 only
    // by kClampAlways. Other values of the parameter change nothing.
    if (scheme == kClampAlways || (scheme == kClampDown && static_cast<uint32_t>(bitrate) < current)) {
        PJ_LOG(3, SENDER, "Clamp sender bwe with init bwe %d", bitrate);
        sender_bwe_set_init_bitrate(sender, static_cast<uint32_t>(bitrate));
        *is_corrected = true;
    }
    return true;
}

}  // namespace

void ko_init_bwe_cb(pj_initial_bwe* bwe, int32_t bitrate, void* user_data)
{
    const auto* ctx = static_cast<const ko_call_ctx*>(user_data);
    // Values below 1 must stop here, because the bitrate is cast to unsigned later and -1 would
    // become 4,294,967,295.
    if (!ctx || bitrate < 1) {
        pj_invalid_arg();
        return;
    }
    const ko_stream_mutex_guard lock;
    if (ctx->is_ending)
        return;
    const ko_init_bwe_params& params = ctx->voip_params.media.init_bwe;
    bool has_video = false;
    bool is_corrected = false;
    // The |= calls correct_sender for each stream, where || would stop at the first that sends.
    // Outside SFU mode only the first entry is used.
    for (sender_bwe* sender : std::span(ctx->media.sender_bwe, ctx->media.sfu_mode ? KO_VIDEO_STREAMS : 1))
        has_video |= correct_sender(params, sender, bitrate, &is_corrected);
    if (is_corrected)
        pj_initial_bwe_set_init_bitrate(bwe, bitrate);
    if (has_video && !params.enabled_for_video_upgrade)
        pj_initial_bwe_stop(bwe);
}

void ko_one_side_init_bwe_cb2(ko_one_side_bwe* bwe, int32_t bitrate, void* user_data)
{
    const auto* ctx = static_cast<const ko_call_ctx*>(user_data);
    if (!ctx || bitrate < 1) {
        pj_invalid_arg();
        return;
    }
    const ko_stream_mutex_guard lock;
    PJ_LOG(1, SENDER, "ko_one_side_init_bwe_cb2 call_ending:%d", ctx->is_ending);
    const ko_init_bwe_params& params = ctx->voip_params.media.init_bwe;
    bool is_corrected = false;
    // Probing goes on if video doesn't send yet.
    if (ctx->is_ending || !correct_sender(params, ctx->media.sender_bwe[0], bitrate, &is_corrected))
        return;
    if (is_corrected)
        ko_one_side_bwe_set_clamped_bwe_kbps(bwe, bitrate);
    if (!params.enabled_for_video_upgrade)
        ko_one_side_bwe_stop_probing(bwe, ctx->media.transport);
}
