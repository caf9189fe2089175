/// What the estimators between this client and the server of a group call go by.

#include <ko/participant_list.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control_state.h>

#include "bitrate_controller.h"
#include "sfu_rates.h"

namespace {

/// What the peers tell about the own pictures. Without pictures the rest counts alone.
void collect_reports(ko_system_context* context, rc_rtcp_report* out)
{
    if (!ko_system_context_is_video_call(context) || process_video_rtcp_rr(context, 0, out, {}) != PJ_SUCCESS)
        *out = {};
}

uint32_t count_incoming_pictures(ko_group_call* group)
{
    uint32_t count = 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(group))
        count += sfu_get_video_rx_bitrate(peer) != 0;
    return count;
}

}  // namespace

pj_status_t ko_trov_sfu_get_update_rc_data_for_group_call_downlink_sender_bwe(ko_system_context* context,
                                                                              rc_rtcp_report* out)
{
    ko_trov_mcs* session = get_control_session(media_of(context));
    if (!session)
        return PJ_EBUG;
    collect_reports(context, out);
    ko_trov_mcs_fill_report(session, false, out);
    out->peer_video_rx_rate = call_video_rx_bitrate_sum(context);
    out->peer_video_rx_time = pj_now();
    out->peer_audio_rx_rate = call_audio_rx_bitrate_sum(context);
    out->sfu.downlink_streams = count_incoming_pictures(ko_system_context_get_group_call(context));
    // Who only watches has a downlink all the same.
    out->is_paused = false;
    out->pause_type = 0;
    return PJ_SUCCESS;
}

pj_status_t ko_trov_sfu_get_update_rc_data_for_group_call_uplink_sender_bwe(ko_system_context* context,
                                                                            rc_rtcp_report* out)
{
    ko_trov_mcs* session = get_control_session(media_of(context));
    if (!session)
        return PJ_EBUG;
    collect_reports(context, out);
    ko_trov_mcs_fill_report(session, true, out);
    return PJ_SUCCESS;
}
