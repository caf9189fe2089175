/// Keeps the bandwidth of calls that go through a server up to date, and shares it out.

#include "signaling/sfu_bandwidth.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/sfu_bitrate_controller.h>
#include <pjmedia/transport_p2p.h>

#include "state/group_call.h"

namespace {

// Estimates what the link to the server can carry and then divides it among the streams. Two paths
// lead to allocate: the periodic share_sfu_bandwidth, which refreshes the estimates first, and
// handle_uplink_report, which takes in what the server told. Both work on the session of the
// transport, and a failed estimate ends either path before anything is divided. Errors of
// estimates and of the division are counted separately in that session.
constexpr char SENDER[] = "ko_call_signaling";

// Null while the call has no transport; both entry functions then do nothing and return
// PJ_SUCCESS.
ko_trov_mcs* get_session(const ko_call_ctx* ctx)
{
    return ctx->media.transport ? ko_transport_get_trov_mcs(ctx->media.transport) : nullptr;
}

/// In a voice call only what comes in is estimated.
pj_status_t update_sfu_downlink_bwe(ko_call_ctx* ctx, ko_trov_mcs* session)
{
    // Without a fresh estimate, loss rate, link bandwidth and report pace stay as they are, and
    // update_estimates counts the error.
    if (const pj_status_t status = ko_trov_update_dl_rbwe_locked(session)) {
        PJ_LOG(3, SENDER, "SFU DL ko_trov_update_dl_rbwe_locked error: %d", status);
        return status;
    }
    ko_trov_mcs_calc_dl_plr(session);
    ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, false);
    ko_trov_mcs_set_fast_reports(session, need_fast_participant_report(ctx));
    return PJ_SUCCESS;
}

pj_status_t update_estimates(ko_call_ctx* ctx, ko_trov_mcs* session)
{
    const pj_status_t status = ctx->video.is_enabled ? process_periodic_event_for_trov_sfu_bwes_for_video_call(ctx)
                                                     : update_sfu_downlink_bwe(ctx, session);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "process_periodic_event_for_trov_sfu_bwes error: %d", status);
        ko_trov_mcs_inc_bwe_update_error_count(session);
    }
    return status;
}

/// `is_periodic`: and not because of news from the server.
pj_status_t allocate(ko_call_ctx* ctx, ko_trov_mcs* session, bool is_periodic)
{
    const auto& params = ctx->voip_params.media.sfu.brc_params;
    ko_system_context context{ctx};
    pj_status_t status = PJ_SUCCESS;
    // With use_server_bwa, a failed audio bitrate update is at most logged, and only the fallback
    // check decides the status. Otherwise the division is computed here, except on the periodic
    // path of a voice call with skip_periodic_audio_bwa: there nothing runs and the status stays
    // PJ_SUCCESS, while a report from the server still leads to a computation.
    if (params.use_server_bwa) {
        const pj_status_t audio = ko_trov_sfu_rate_control_update_audio_encode_bitrate(&context);
        if (audio != PJ_SUCCESS && audio != PJ_ENOTFOUND)
            PJ_LOG(1, SENDER, "ko_trov_sfu_rate_control_update_audio_encode_bitrate error: %d", audio);
        status = ko_trov_sfu_check_server_bwa_fallback(&context);
    } else if (!is_periodic || ctx->video.is_enabled || !params.audio_bwa_params.skip_periodic_audio_bwa) {
        status = ko_trov_sfu_compute_bwa(&context, false);
    }
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "BWA computation error: %d", status);
        ko_trov_mcs_inc_bwa_error_count(session);
    }
    return status;
}

pj_status_t take_report(ko_trov_mcs* session, uint16_t attributes, bool is_video_call)
{
    // Both bits may be set. The bandwidth goes first, and if it fails the report is not taken
    // either.
    if (attributes & TROV_BANDWIDTH) {
        if (const pj_status_t status = ko_trov_mcs_take_uplink_bandwidth(session)) {
            PJ_LOG(3, SENDER, "SFU UL update_remote_bwe error: %d", status);
            return status;
        }
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, true);
    }
    if (!(attributes & TROV_UPLINK_REPORT) || !is_video_call)
        return PJ_SUCCESS;
    const pj_status_t status = ko_trov_mcs_take_uplink_report(session);
    if (status == PJ_SUCCESS)
        ko_trov_mcs_update_self_link_bw_by_bandwidth_estimator(session, true);
    // A report that was ignored is no error: the link bandwidth is not updated for it, no error is
    // counted, and the caller still divides what there is.
    return status == PJ_EIGNORED ? PJ_SUCCESS : status;
}

}  // namespace

pj_status_t share_sfu_bandwidth(ko_call_ctx* ctx)
{
    ko_trov_mcs* session = get_session(ctx);
    if (!ctx->voip_params.media.sfu.enable_trov_sfu || !session)
        return PJ_SUCCESS;
    if (const pj_status_t status = update_estimates(ctx, session))
        return status;
    // Goes between the two steps so that the division works with self's current network
    // information.
    ko_trov_mcs_update_self_network_info(session, participant_snapshot_of(call_get_self(ctx)));
    return allocate(ctx, session, true);
}

pj_status_t handle_uplink_report(ko_call_ctx* ctx, uint16_t attributes)
{
    ko_trov_mcs* session = get_session(ctx);
    if (!ctx->voip_params.media.sfu.enable_trov_sfu || !session)
        return PJ_SUCCESS;
    // take_report counts nothing itself, so its failures are counted here, once for each call.
    if (const pj_status_t status = take_report(session, attributes, ctx->video.is_enabled)) {
        ko_trov_mcs_inc_bwe_update_error_count(session);
        return status;
    }
    return allocate(ctx, session, false);
}
