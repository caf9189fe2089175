/// Earlier calls tell this one with what to begin, and this one leaves its own record.

#include <pjmedia/history_hints.h>

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_context.h>

#include "call_record.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

// ---- whether the call is one from which others can learn ----

ko_history_check check_call(ko_system_context* context, const ended_call& ended, bool needs_both_cameras,
                            uint32_t min_duration_sec)
{
    const call_media_state& media = media_of(context);
    const ko_call_info_view call = call_info_of(context);
    if (!call.is_first_segment || call.is_group_call)
        return KO_HISTORY_NOT_ONE_SEGMENT;
    if (!ended.began_with_video)
        return KO_HISTORY_NO_VIDEO;
    if (ended.has_switched)
        return KO_HISTORY_VIDEO_SWITCHED;
    if (needs_both_cameras && media.self_camera_off_count > 0)
        return KO_HISTORY_CAMERA_OFF;
    if (needs_both_cameras && media.peer_camera_off_count > 0)
        return KO_HISTORY_PEER_CAMERA_OFF;
    if (call.network_changes > 0)
        return KO_HISTORY_NETWORK_CHANGED;
    if (ko_global_media_context_peer_network_changes_since_call_start() > 1)
        return KO_HISTORY_PEER_NETWORK_CHANGED;
    if (ended.duration_ms / 1000 < min_duration_sec)
        return KO_HISTORY_TOO_SHORT;
    return KO_HISTORY_USABLE;
}

bool is_usable(ko_history_check check, const char* history)
{
    if (check != KO_HISTORY_USABLE)
        PJ_LOG(3, SENDER, "%s: condition check not passed (%d), skip saving call record", history, check);
    return check == KO_HISTORY_USABLE;
}

/// True when there is something new to save.
bool add_to_history(ko_system_context* context, const ended_call& ended)
{
    ko_call_histories& histories = media_of(context).histories;
    const ko_history_storage_params& params = params_of(context).history_storage;
    bool is_changed = false;
    histories.check = check_call(context, ended, true, params.min_duration_to_save_call_transport_record);
    if (is_usable(histories.check, "ko_voip_history")) {
        ko_detailed_transport_record record;
        const pj_status_t status = make_call_transport_record(context, &record);
        histories.lacks_address = status == PJ_ENOTFOUND;
        if (status == PJ_SUCCESS)
            is_changed = ko_voip_history_add_transport(histories.calls, record,
                                                       params.max_num_of_call_transport_record) == PJ_SUCCESS;
        else
            PJ_LOG(1, SENDER, "ko_voip_history_save_call_transport_record error: %d", status);
    }
    if (!params.enable_call_participant_record_saving) {
        PJ_LOG(3, SENDER, "ko_voip_history, enable_call_participant_record_saving is disabled");
        return is_changed;
    }
    const pj_status_t status = ko_voip_history_add_participants(histories.calls, ended.participants,
                                                                params.max_num_of_call_participant_record);
    return status == PJ_SUCCESS || is_changed;
}

bool add_to_detailed_history(ko_system_context* context, const ended_call& ended)
{
    const uint32_t min_duration =
        params_of(context).history_storage.detailed_call_transport_record_min_duration_to_save;
    if (!is_usable(check_call(context, ended, false, min_duration), "ko_calling_history"))
        return false;
    ko_detailed_transport_record record;
    if (const pj_status_t status = make_call_transport_record(context, &record)) {
        PJ_LOG(1, SENDER, "ko_calling_history_generate_detailed_transport_record error: %d", status);
        return false;
    }
    return ko_calling_history_add(media_of(context).histories.detailed, record) == PJ_SUCCESS;
}

void read_redial_status(ko_system_context* context, const ko_call_participants_record& participants)
{
    ko_call_histories& histories = media_of(context).histories;
    const ko_history_storage_params& params = params_of(context).history_storage;
    if (!params.enable_redial_metric)
        return;
    ko_redial_status redial;
    const pj_status_t status =
        ko_voip_history_get_call_redial_status(histories.calls, participants, params.max_redial_interval, &redial);
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "ko_voip_history_get_call_redial_status_locked error: %d, redial_status: %d", status, redial);
    histories.redial_status = redial;
}

bool is_group(ko_system_context* context)
{
    const ko_call_info_view call = call_info_of(context);
    return call.is_group_call || call.is_group_call_created_on_server;
}

}  // namespace

void init_voip_history(ko_system_context* context, const ko_call_participants_record& participants)
{
    ko_call_histories& histories = media_of(context).histories;
    const ko_history_storage_params& params = params_of(context).history_storage;
    const ko_call_info_view call = call_info_of(context);
    PJ_LOG(3, SENDER, "ko_voip_history: enabled: %d, enable_redial_metric: %d", params.enabled,
           params.enable_redial_metric);
    if (!params.enabled || !call.log_directory[0] || histories.calls)
        return;
    pj_pool_t* pool = ko_system_context_get_call_pool(context);
    if (const pj_status_t status = ko_voip_history_create(pool, call.log_directory, &histories.calls)) {
        PJ_LOG(1, SENDER, "ko_voip_history_create error: %d", status);
        histories.calls = nullptr;
        return;
    }
    if (params.detailed_call_transport_record_enable) {
        const pj_status_t status = ko_calling_history_create(
            pool, call.log_directory, params.detailed_call_transport_record_max_num_of_call_record,
            &histories.detailed);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "ko_voip_history_create for detailed transport error: %d", status);
            histories.detailed = nullptr;
        }
    }
    read_redial_status(context, participants);
}

namespace {

void write_histories(ko_system_context* context, const ended_call& call)
{
    const ko_call_histories& histories = media_of(context).histories;
    if (histories.calls && params_of(context).history_storage.enable_call_record_query_test &&
        group_call_connected_count(ko_system_context_get_group_call(context)) <= 2)
        log_last_bitrates(context);
    const bool is_history_new = histories.calls && add_to_history(context, call);
    const bool is_detailed_new = histories.detailed && add_to_detailed_history(context, call);
    if (!is_history_new && !is_detailed_new)
        return;
    const ko_engine_mutexes_release released;  // it waits for the disk
    if (is_history_new)
        ko_voip_history_save(histories.calls);
    if (is_detailed_new)
        ko_calling_history_save(histories.detailed);
}

}  // namespace

void save_call_history(ko_system_context* context, const ended_call& ended)
{
    write_histories(context, ended);
    const ko_call_info_view call = call_info_of(context);
    const pj_timestamp now = pj_now();
    if (call.is_active)
        ko_global_media_context_update_last_active_call_info(context, now);
    ko_global_media_context_update_last_probing_info(context, now);
}

pj_status_t maybe_process_history_based_bwe(ko_system_context* context)
{
    const bool is_enabled = ko_system_context_get_voip_params(context)->history_based_bwe.enabled;
    if (!media_of(context).histories.calls || !is_enabled || is_group(context)) {
        PJ_LOG(3, SENDER, "%s: ignored (voip setting not enabled or is a group call)", __func__);
        return PJ_EIGNORED;
    }
    return learn_bitrate(context);
}

pj_status_t maybe_process_history_based_min_rtt(ko_system_context* context)
{
    const bool is_enabled = ko_system_context_get_voip_params(context)->history_based_bwe.enable_history_based_min_rtt;
    if (!media_of(context).histories.detailed || !is_enabled || params_of(context).sfu.enable_trov_sfu ||
        is_group(context)) {
        PJ_LOG(3, SENDER, "%s: ignored (voip setting not enabled or is a group call)", __func__);
        return PJ_EIGNORED;
    }
    return learn_min_rtt(context);
}
