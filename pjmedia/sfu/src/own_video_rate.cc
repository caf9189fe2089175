/// The rate of the own video follows what happens in the call.

#include <ko/participant_list.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/vid_stream.h>

#include "bitrate_controller.h"

namespace {

constexpr char SENDER[] = "ko_call_media";

ko_vid_quality_manager* vqm_of(ko_system_context* context)
{
    return media_of(context).vqm;
}

/// The application wants its quality manager between the reports and the rate.
bool goes_by_vqm(ko_system_context* context)
{
    return call_info_of(context).enable_vqm;
}

}  // namespace

// Both ways get the same stream and source; which one is taken depends on whether the application
// uses the quality manager. Callers learn nothing of a failure: it is logged, and the rate stays
// as it was.
void update_video_rate(ko_system_context* context, int32_t stream_id, sender_bwe_update_source source)
{
    const pj_status_t status = goes_by_vqm(context) ? ko_vid_quality_manager_process_rtcp_remb_for_video(
                                                          vqm_of(context), context, stream_id, source)
                                                    : process_rtcp_rr_for_participant(context, stream_id, source);
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "The rate of the own video stream %d stays", stream_id);
}

// With the server, one computation of the allocation replaces the loop over the streams.
pj_status_t call_update_video_rate_control_for_group(ko_system_context* context)
{
    if (params_of(context).sfu.enable_trov_sfu)
        return ko_trov_sfu_compute_bwa(context, false);
    // The first stream that fails ends the loop, so the streams after it aren't updated in this
    // round.
    for (int32_t stream = 0; stream < KO_VIDEO_STREAMS; stream++) {
        if (const pj_status_t status =
                process_rtcp_rr_for_participant(context, stream, UPDATE_BITRATE_FROM_PERIODIC_EVENT))
            return status;
    }
    return PJ_SUCCESS;
}

// Passes 0 as the lower bound and `bitrate` as the upper one, for the first estimator alone.
void end_fast_ramp(ko_system_context* context, uint32_t bitrate)
{
    sender_bwe_clamp_bitrate(media_of(context).sender_bwe[0], 0, bitrate);
}

// Works in two steps: limits received from peers go to the streams of those peers, then the own
// video is adapted to what peers ask for.
void apply_flow_control_to_video_streams(ko_system_context* context)
{
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        const participant_media& media = *peer.media;
        // Skips a peer that isn't connected, has sent no limit or has no video stream yet in its
        // first slot.
        if (peer.is_connected && media.flow_control.is_received && media.vid_stream_slot[0].vid_stream)
            pjmedia_vid_stream_set_peer_flow_control_params(media.vid_stream_slot[0].vid_stream,
                                                            media.flow_control.limit);
    }
    // Without own video there is no rate to adapt, and the limits above have already been handed
    // on.
    if (!ko_system_context_get_self_video_stream(context))
        return;
    // Just stream 0 is updated here, by the same choice between quality manager and direct way as
    // in update_video_rate().
    const pj_status_t status = goes_by_vqm(context)
                                   ? ko_vid_state_manager_process_rtcp_remb_for_video(vqm_of(context), context, 0)
                                   : process_rtcp_remb_for_participant(context, 0);
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "The own video doesn't follow what peers ask for");
}

void follow_change_of_peers(ko_system_context* context, bool has_joined, bool has_left)
{
    ko_vid_quality_manager* vqm = vqm_of(context);
    // A join goes before a leave if both happen at once. A leave by itself matters here just when
    // the group is a two-party one afterwards: going from 4 to 3 reports nothing.
    if (has_joined)
        vid_disable_resume(vqm, VQM_PEER_JOINED);
    else if (has_left && group_call_is_two_party(ko_system_context_get_group_call(context)))
        vid_disable_resume(vqm, VQM_PEER_LEFT);
    // Checked apart from the branch above, so the monitors are reset after a leave even if someone
    // joined at the same time.
    if (has_left && call_info_of(context).is_group_call &&
        ko_system_context_get_voip_params(context)->reset_vid_dis_part_left)
        vqm_reset_monitors(vqm);  // what was found out about the links doesn't count any more
}

void follow_camera(ko_system_context* context, bool is_on)
{
    // Either the quality manager or the standalone pause of the uplink is reason enough to pass on
    // the camera's state, but optimize_user_enable must be set as well.
    const bool pauses_video = goes_by_vqm(context) || params_of(context).enable_ul_vid_pause_standalone;
    if (pauses_video && ko_system_context_get_voip_params(context)->optimize_user_enable)
        vqm_set_user_enabled(vqm_of(context), is_on);
}
