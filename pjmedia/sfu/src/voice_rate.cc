/// The rate of the own voice in a group call through the server.

#include <algorithm>

#include <ko/params/sfu.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

#include "bitrate_controller.h"

namespace {

// Finds the target rate of the own voice and hands it on to the audio rate control. Each run
// measures the bandwidths, sums up loss and round trip of the peers, and picks a rate: what the
// peers' statistics say in a call with pictures, or a share of their downlinks in one without.
// Smoothing of the loss, rate control and the final allocation follow in that order, all fed by
// the same statistics. The controller keeps the loss history and the last shared rate between
// runs.
constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";

uint32_t percent(float share)
{
    // Cuts off and doesn't round: 0.057 gives 5.
    return static_cast<uint32_t>(share * 100);
}

/// What all peers together tell, in the form of calls without a server.
rc_combined_stats combine_peers(const sfu_step& step, sfu_peer_stats* peers)
{
    // The peers' figures also go back to the caller, who takes the bandwidth from them.
    ko_trov_sfu_aggregate_peer_loss(step.session, step.sfu.mcs_params, {}, &step.controller.audio_loss, peers);
    rc_combined_stats stats;
    stats.loss_percent = percent(peers->tx_loss);
    stats.local_loss_percent = percent(peers->combined_loss);
    stats.aggregated_loss_percent = percent(peers->loss);
    stats.rtt = peers->rtt;
    return stats;
}

/// Of both own video streams, while the first one runs.
uint32_t get_video_target(const sfu_step& step, const participant_media& self)
{
    const pjmedia_vid_stream* stream = self.vid_stream_slot[0].vid_stream;
    if (!stream || !ko_system_context_is_video_call(step.context) || !pjmedia_vid_stream_is_running(stream))
        return 0;
    uint32_t sum = 0;
    // A slot without rate control adds 0.
    for (const participant_vid_stream_slot& slot : self.vid_stream_slot)
        sum += slot.rate_control ? vrc_get_last_target(slot.rate_control) : 0;
    return sum;
}

/// In a call without pictures: the voices share the downlinks of the peers.
pj_status_t share_downlinks(const sfu_step& step, const sfu_participants& participants, uint32_t* bitrate)
{
    uint32_t kbps = 0;
    // On failure neither the caller's bitrate nor the remembered rate changes.
    if (const pj_status_t status = ko_trov_sfu_audio_bwa(participants, step.allocation().audio_bwa_params, &kbps)) {
        PJ_LOG(2, SENDER, "Audio BWA internal error %d", status);
        return status;
    }
    // Compared before the new rate is stored, or no change would ever be seen.
    const bool has_changed = kbps != step.controller.last_audio_kbps;
    log_participants(step, participants, has_changed);
    if (has_changed)
        PJ_LOG(3, SENDER, "Audio BWA output target bitrate is %u kbps", kbps);
    step.controller.last_audio_kbps = kbps;
    *bitrate = kbps * 1000;
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t update_voice(const sfu_step& step, const sfu_participants& participants)
{
    const ko_participant_snapshot self = group_call_snapshot_self(step.group);
    if (!self.valid || !self.is_connected)
        return PJ_EINVAL;
    pjmedia_stream* stream = self.media->audio_stream;
    if (!stream) {
        PJ_LOG(4, SENDER, "trov_sfu_update_audio_encode_bitrate: no self stream defined");
        return PJ_EINVAL;
    }
    sfu_peer_stats peers;
    const rc_combined_stats stats = combine_peers(step, &peers);
    // Stands in a call with pictures; without them share_downlinks() replaces it.
    uint32_t bitrate = peers.bandwidth_kbps * 1000;
    if (!ko_system_context_is_video_call(step.context))
        if (const pj_status_t status = share_downlinks(step, participants, &bitrate))
            return status;

    pjmedia_stream_info info;
    pjmedia_stream_copy_info(stream, &info);
    // A negative round trip counts as 0; cast as it is, it would become a huge one.
    aud_rc_smooth_loss(step.context, stats, stats.aggregated_loss_percent,
                       static_cast<uint32_t>(std::max(stats.rtt.last, 0)) / 1000);
    // Takes the last targets of voice and pictures together, not the rate found above.
    aud_rc_update(step.context, aud_rc_get_last_target(step.media) + get_video_target(step, *self.media), stats);
    // This call and the next work on the same info.param, a local copy, so the target has to be
    // set before the allocation.
    target_bitrate_for_aud_stream(step.context, bitrate, stats.flow_control_bitrate, stats.rtt, &info.param);
    return aud_bitrate_allocate(step.context, stats, &info.param);
}

pj_status_t ko_trov_sfu_rate_control_update_audio_encode_bitrate(ko_system_context* context)
{
    const std::optional step = begin_sfu_step(context);
    if (!step)
        return PJ_EBUG;
    // Alone in the call there is nobody to hear the voice, so nothing is measured.
    if (group_call_connected_count(step->group) < 2)
        return PJ_ENOTFOUND;
    sfu_bandwidths bandwidths;
    if (const pj_status_t status = measure_bandwidths(*step, &bandwidths))
        return status;
    return update_voice(*step, bandwidths.participants);
}
