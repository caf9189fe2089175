/// Keeps the bandwidth of calls that go through a server up to date, and shares it out.

#include "server_bandwidth.h"

#include <algorithm>
#include <span>

#include <ko/params/sfu.h>
#include <ko/participant_snapshot.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rc_rtcp_report.h>

#include "bitrate_controller.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

pj_status_t measure_downlink(ko_trov_mcs* session)
{
    const pj_status_t status = ko_trov_update_dl_rbwe_locked(session);
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "SFU DL ko_trov_update_dl_rbwe_locked error: %d", status);
    else
        ko_trov_mcs_calc_dl_plr(session);
    return status;
}

/// The estimator of one way looks at it again. That there is nothing new is no failure.
pj_status_t update_sender_side_bwe(ko_system_context* context, ko_trov_mcs* session, bool is_uplink,
                                   sender_bwe_update_source source)
{
    rc_rtcp_report report;
    const char* way = is_uplink ? "uplink" : "downlink";
    pj_status_t status = is_uplink
                             ? ko_trov_sfu_get_update_rc_data_for_group_call_uplink_sender_bwe(context, &report)
                             : ko_trov_sfu_get_update_rc_data_for_group_call_downlink_sender_bwe(context, &report);
    // Without input the estimator is not run, and the caller gets the error.
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_trov_sfu_get_update_rc_data_for_group_call_%s_sender_bwe error: %d", way, status);
        return status;
    }
    status = ko_trov_mcs_update_sender_bwe(session, is_uplink, report, source);
    // The estimator had nothing to do, so the bandwidth of the own link stays as it is.
    if (status == PJ_EIGNORED)
        return PJ_SUCCESS;
    // Only a fresh estimate is passed on to the own link, of the same way that was estimated.
    if (status == PJ_SUCCESS)
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, is_uplink);
    else
        PJ_LOG(1, SENDER, "SFU %s update_sender_side_bwe error: %d source:%d", way, status, source);
    return status;
}

void log_bitrates(ko_system_context* context)
{
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    const uint32_t audio_tx = participant_media_audio_tx_bitrate(self);
    const uint32_t video_tx = participant_media_video_tx_bitrate_sum(self);
    const uint32_t audio_rx = call_audio_rx_bitrate_sum(context);
    const uint32_t video_rx = call_video_rx_bitrate_sum(context);
    PJ_LOG(3, SENDER,
           "%s: total actual bitrate for sending streams is %u bps (audio: %u bps, video: %u bps), total actual "
           "bitrate for receiving streams is %u bps (audio: %u bps, video: %u bps).",
           __func__, audio_tx + video_tx, audio_tx, video_tx, audio_rx + video_rx, audio_rx, video_rx);
}

/// Losses are high, here or on the way to a peer: reports have to be quicker.
bool need_fast_participant_report(ko_system_context* context, ko_trov_mcs* session)
{
    const ko_sfu_params& params = sfu_params_of(context);
    trov_participant_links all;
    ko_trov_mcs_get_link_stats_for_bwa(session, &all);
    const std::span links(all.links, all.count);
    // The first link is read as this client's own and the rest as the peers', so the list has to
    // begin with the own one and cannot be empty. One link above its threshold is enough; a loss
    // equal to the threshold is not.
    return links[0].uplink_loss > params.fast_pr_self_uplink_plr_threshold ||
           std::ranges::any_of(links.subspan(1), [&](const trov_participant_link& peer) {
               return peer.downlink_loss > params.fast_pr_peer_downlink_plr_threshold;
           });
}

/// Both ways, and what the streams are coded with.
pj_status_t process_periodic_event_for_trov_sfu_bwes_for_video_call(ko_system_context* context, ko_trov_mcs* session)
{
    // The steps build on each other, so the first failure ends the run. The encoders then keep
    // their rates, and the choice between fast and slow reports stays as it was.
    if (const pj_status_t status = measure_downlink(session))
        return status;
    // The downlink goes first, then the uplink; if the downlink fails, the uplink is not looked at
    // in this round.
    for (const bool is_uplink : {false, true})
        if (const pj_status_t status =
                update_sender_side_bwe(context, session, is_uplink, UPDATE_BITRATE_FROM_PERIODIC_EVENT))
            return status;
    // Placed behind both estimates, so that the encoders follow the new values and not those of
    // the last second.
    if (const pj_status_t status = ko_trov_sfu_vid_rate_control_update_audio_video_encode_bitrate(context))
        return status;
    ko_trov_mcs_set_fast_reports(session, need_fast_participant_report(context, session));
    log_bitrates(context);
    return PJ_SUCCESS;
}

/// In a voice call only what comes in is estimated.
pj_status_t update_sfu_downlink_bwe(ko_system_context* context, ko_trov_mcs* session)
{
    if (const pj_status_t status = measure_downlink(session))
        return status;
    // The false selects the downlink. The uplink is not estimated here, and no encoder is touched.
    if (const pj_status_t status = update_sender_side_bwe(context, session, false, UPDATE_BITRATE_FROM_PERIODIC_EVENT))
        return status;
    ko_trov_mcs_set_fast_reports(session, need_fast_participant_report(context, session));
    return PJ_SUCCESS;
}

pj_status_t update_estimates(ko_system_context* context, ko_trov_mcs* session)
{
    const pj_status_t status = ko_system_context_is_video_call(context)
                                   ? process_periodic_event_for_trov_sfu_bwes_for_video_call(context, session)
                                   : update_sfu_downlink_bwe(context, session);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "process_periodic_event_for_trov_sfu_bwes error: %d", status);
        // Counted here for both kinds of call, so share_sfu_bandwidth does not count it again.
        ko_trov_mcs_inc_bwe_update_error_count(session);
    }
    return status;
}

/// `is_periodic`: and not because of news from the server.
pj_status_t allocate(ko_system_context* context, ko_trov_mcs* session, bool is_periodic)
{
    const auto& params = sfu_params_of(context).brc_params;
    pj_status_t status = PJ_SUCCESS;
    // When the server allocates, this client only sets its audio rate and checks whether the
    // server has fallen silent. Otherwise it computes the whole allocation itself.
    if (params.use_server_bwa) {
        const pj_status_t audio = ko_trov_sfu_rate_control_update_audio_encode_bitrate(context);
        // A failure with the audio does not hold the check of the server back and is not returned.
        // PJ_ENOTFOUND is not even logged.
        if (audio != PJ_SUCCESS && audio != PJ_ENOTFOUND)
            PJ_LOG(1, SENDER, "ko_trov_sfu_rate_control_update_audio_encode_bitrate error: %d", audio);
        status = ko_trov_sfu_check_server_bwa_fallback(context);
    } else if (!is_periodic || ko_system_context_is_video_call(context) ||
               !params.audio_bwa_params.skip_periodic_audio_bwa) {
        // Not reached in the regular run of a voice call if skip_periodic_audio_bwa is set; the
        // status is then still PJ_SUCCESS. News from the server always leads here.
        status = ko_trov_sfu_compute_bwa(context, false);
    }
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "BWA computation error: %d", status);
        // Has its own counter, apart from the failed estimates.
        ko_trov_mcs_inc_bwa_error_count(session);
    }
    return status;
}

pj_status_t take_report(ko_system_context* context, ko_trov_mcs* session, uint16_t attributes)
{
    // The attributes are bits, and one report can carry both. The bandwidth is taken first, so
    // that the own link is up to date before the estimator runs below.
    if (attributes & TROV_BANDWIDTH) {
        if (const pj_status_t status = ko_trov_mcs_take_uplink_bandwidth(session)) {
            PJ_LOG(3, SENDER, "SFU UL update_remote_bwe error: %d", status);
            return status;
        }
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, true);
    }
    // In a voice call the uplink is not estimated, so such a report ends here without an error.
    if (!(attributes & TROV_UPLINK_REPORT) || !ko_system_context_is_video_call(context))
        return PJ_SUCCESS;
    return update_sender_side_bwe(context, session, true, UPDATE_BITRATE_FROM_RTCP_RR);
}

}  // namespace

// Estimates first, then the news to the server, then the sharing out. When an estimate fails, the
// other two are left out for this round.
pj_status_t share_sfu_bandwidth(ko_system_context* context)
{
    ko_trov_mcs* session = find_media_control(context);
    // No session means that the call does not use this control, which is no error.
    if (!session)
        return PJ_SUCCESS;
    if (const pj_status_t status = update_estimates(context, session))
        return status;
    // Comes after the estimates, so that the server is told of the new ones.
    tell_server_about_self(context);
    return allocate(context, session, true);
}

pj_status_t handle_uplink_report(ko_system_context* context, uint16_t attributes)
{
    ko_trov_mcs* session = find_media_control(context);
    if (!session)
        return PJ_SUCCESS;
    if (const pj_status_t status = take_report(context, session, attributes)) {
        // take_report does not count its failures, unlike update_estimates, so it is done here.
        ko_trov_mcs_inc_bwe_update_error_count(session);
        return status;
    }
    // Reached even if the attributes held neither of the two bits. Being not periodic, it
    // allocates in voice calls as well.
    return allocate(context, session, false);
}

void tell_server_about_self(ko_system_context* context)
{
    // Callers need not check for a session; without one nothing happens.
    if (ko_trov_mcs* session = find_media_control(context))
        ko_trov_mcs_update_self_network_info(session,
                                             group_call_snapshot_self(ko_system_context_get_group_call(context)));
}
