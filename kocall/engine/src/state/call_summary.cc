/// Puts the call into one record for the application.

#include "state/call_summary.h"

#include <algorithm>
#include <mutex>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_pictures.h>
#include <pjmedia/media_api.h>
#include <pjmedia/ts_logger.h>

#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"
#include "state/group_info.h"
#include "state/media_checks.h"
#include "state/pending_call.h"

namespace {

constexpr char SENDER[] = "ko_call";

template <size_t N>
void copy_text(char (&field)[N], const char* text)
{
    pj_strncpy_status(field, N, text);
}
void copy_jid(char (&field)[KO_JID_TEXT_SIZE], const ko_jid* jid)
{
    if (jid)
        copy_text(field, jid->raw_text.ptr);
}

void fill_identities(const ko_call_ctx* ctx, ko_call_info* info)
{
    const ko_call_identities& ids = ctx->identities;
    copy_text(info->call_id, ids.call_id);
    copy_text(info->scheduled_call_id, ids.scheduled_call_id);
    copy_text(info->logger_peer_uuid, ctx->ts_log.uuid);
    if (ctx->media.ts_logger)
        copy_text(info->logger_uuid, ko_ts_logger_get_uuid(ctx->media.ts_logger));
    copy_text(info->link_token, ctx->link.token);
    copy_jid(info->group_raw_jid, ids.group);

    // Until the link has led into its call, there is nobody to name.
    if (ctx->state == kCallStateLink && ctx->link.state != kCallLinkStateJoinAcked) {
        PJ_LOG(4, SENDER, "ko_call_get_call_info_internal: error reading call info under call link state!");
        return;
    }
    copy_jid(info->peer_raw_jid, ids.peer_user);
    copy_jid(info->initial_peer_raw_jid, ids.initial_peer_user);
    copy_jid(info->creator_raw_jid, ids.creator_user);
}

void fill_durations(const ko_call_ctx* ctx, ko_call_info* info)
{
    info->call_duration = get_call_duration_ms(ctx);
    if (!is_call_connected_state(ctx->state))
        return;
    info->call_active_time = ctx->times.first_active_time;

    const ko_call_result result = ctx->outcome.result;
    if (result != kCallResultConnected && result != kCallResultSetupError && result != kCallResultPeerSetupError)
        return;
    info->active_duration = get_total_active_call_duration_ms(ctx);
    auto video_time = static_cast<uint32_t>(ctx->media.video_active_time);
    if (ko_stopwatch_is_running(ctx->media.video_start_time))
        video_time += ko_stopwatch_elapsed_ms(ctx->media.video_start_time);
    info->video_duration = std::min(video_time & KO_LONGEST_DURATION, info->active_duration);
    info->audio_duration = (info->active_duration - info->video_duration) & KO_LONGEST_DURATION;
}

void fill_outcome(const ko_call_ctx* ctx, ko_call_info* info)
{
    info->is_caller = ctx->is_caller;
    info->caller_status = ctx->is_caller ? 0 : 1;
    info->call_ending = ctx->is_ending;
    info->call_ended_by_me = ctx->outcome.ended_by_me;
    info->call_result = ctx->outcome.result;
    info->call_setup_error_type = ctx->outcome.setup_error;
}

uint32_t aec_mode_of(int32_t enable)
{
    switch (enable) {
        case 0:
        case 3:
        case 4:
            return 1;
        case 1:
            return 2;
        case 2:
            return 3;
        default:
            return 0;
    }
}

void fill_media(ko_call_ctx* ctx, ko_call_info* info)
{
    const call_network_view network = get_call_network(ctx->media);
    info->bytes_sent = network.sent_bytes;
    info->bytes_received = network.received_bytes;

    info->video_enabled_at_call_start = ctx->video.was_enabled_at_start;
    info->video_enabled = ctx->video.is_enabled;
    info->video_capture_started = ctx->media.capture_started;
    info->video_preview_started = ctx->video.is_preview_ready;
    info->self_camera_front_facing = ctx->video.is_front_camera;
    info->video_codec = get_sent_codec(&ctx->context);
    info->aec_mode = aec_mode_of(ctx->voip_params->media.aec.enable);
    info->can_switch_audio_video = check_audio_video_switch(ctx, nullptr, !ctx->video.is_enabled) == PJ_SUCCESS;
    info->can_rotate_video = !ctx->voip_params->media.video.lock_video_orientation;
}

void fill_group(ko_call_ctx* ctx, ko_call_info* info)
{
    info->is_group_call = ctx->group.is_group_call || ctx->link.token[0] != '\0';
    info->enable_group_call = ctx->voip_params->enable_group_call;
    info->is_group_call_created_on_server = ctx->group.is_created_on_server;
    info->is_lonely_state_enabled = ctx->group.is_lonely_state_enabled && call_is_group(ctx);
    info->initial_group_transaction_id = ctx->group_call->transaction_id;
    info->can_invite_new_participant = call_check_can_invite_participant(ctx, nullptr) == PJ_SUCCESS;

    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant->info.is_self || !participant_is_in_call(participant))
            continue;
        const participant_media_summary media = summarise_participant_media(*participant->media);
        participant->info.rx_audio_packet_count = media.rx_audio_packet_count;
        participant->info.video_width = media.video_width;
        participant->info.video_height = media.video_height;
    }
    ko_call_get_group_info(ctx, info);
}

struct told_call {
    std::mutex mutex;  ///< guards the rest, for as long as copying takes
    ko_call_info info;
    pj_status_t status = KO_ECALL_NOT_ACTIVE;
};

/// Never destroyed: the application may ask until the process is gone.
told_call& told()
{
    static auto& instance = *new told_call;
    return instance;
}

}  // namespace

pj_status_t ko_call_get_call_info_internal(ko_call_info* info, bool full_query)
{
    if (!info)
        return pj_invalid_arg();
    *info = {};
    if (const pj_status_t status = ko_call_enter_api())
        return status;

    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    info->call_state = ctx->state;
    pending_call_fill_info(ctx, &info->call_waiting_info);
    if ((full_query && ctx->state == kCallStateNone) || !call_get_self(ctx))
        return KO_ECALL_NOT_ACTIVE;

    // Media code may take mutexes that come before the one of the bookkeeping.
    fill_media(ctx, info);
    fill_group(ctx, info);

    const ko_mutex_guard info_lock(ko_call_engine().call_info_mutex);
    fill_identities(ctx, info);
    fill_durations(ctx, info);
    fill_outcome(ctx, info);
    return PJ_SUCCESS;
}

pj_status_t tell_call_info(ko_call_info* info)
{
    if (!info)
        return pj_invalid_arg();
    *info = {};
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_stream_mutex_guard stream_lock;  // so that the newest is kept
    const pj_status_t status = ko_call_get_call_info_internal(info, true);
    const std::lock_guard lock(told().mutex);
    told().info = *info;
    return told().status = status;
}

pj_status_t get_told_call_info(ko_call_info* info)
{
    const std::lock_guard lock(told().mutex);
    *info = told().info;
    return told().status;
}
