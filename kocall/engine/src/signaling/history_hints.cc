/// Earlier calls tell this one with what to begin, and this one leaves its own record.

#include "signaling/history_hints.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_history.h>
#include <pjmedia/call_record.h>
#include <pjmedia/media_context.h>

#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Keeps two stores of earlier calls, reads hints from them for the estimators and adds a record of
// this call at its end. init_voip_history must come first: it opens ctx->history and, if that
// worked, perhaps ctx->calling_history. A null pointer then switches off whatever depends on that
// store. The bitrate hint comes from the first store and the round trip hint from the second,
// while save_call_history adds to both in memory before it writes them out.
constexpr char SENDER[] = "ko_call_signaling";

/// Nobody needs to know each other: the same people give the same record.
ko_call_participants_record participants_of(const ko_call_ctx* ctx)
{
    ko_call_participants_record record;
    // XOR makes the order irrelevant: hashes 5 and 3 give 6 either way. Equal hashes would cancel
    // out, so the count is kept beside it. Saving and the redial lookup both use this function and
    // must go on agreeing.
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        record.identifier ^= ko_history_hash(participant->user_jid->raw_text.ptr);
        record.count++;
    }
    return record;
}

// ---- whether the call is one from which others can learn ----

ko_history_check check_call(const ko_call_ctx* ctx, bool needs_both_cameras, uint32_t min_duration_sec)
{
    const call_media_state& media = ctx->media;
    // The first condition that fails is the one reported, so the order of the checks decides which
    // reason is logged.
    if (!ctx->group.is_first_segment || ctx->group.is_group_call)
        return KO_HISTORY_NOT_ONE_SEGMENT;
    if (!ctx->video.was_enabled_at_start)
        return KO_HISTORY_NO_VIDEO;
    if (ctx->video.upgrades_done > 0 || ctx->video.downgrades_done > 0)
        return KO_HISTORY_VIDEO_SWITCHED;
    if (needs_both_cameras && media.self_camera_off_count > 0)
        return KO_HISTORY_CAMERA_OFF;
    if (needs_both_cameras && media.peer_camera_off_count > 0)
        return KO_HISTORY_PEER_CAMERA_OFF;
    if (ctx->network.changes > 0)
        return KO_HISTORY_NETWORK_CHANGED;
    // One change on the peer's side is tolerated, while a single one on this side already rules
    // the call out.
    if (ko_global_media_context_peer_network_changes_since_call_start() > 1)
        return KO_HISTORY_PEER_NETWORK_CHANGED;
    // Whole seconds count: 59,999 ms gives 59, which is too short for a minimum of 60.
    if (get_call_duration_ms(ctx) / 1000 < min_duration_sec)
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
bool add_to_history(ko_call_ctx* ctx)
{
    const ko_history_storage_params& params = ctx->voip_params.media.history_storage;
    bool is_changed = false;
    // The result stays in the context. The looser check for the detailed history is not stored
    // there.
    ctx->history_check = check_call(ctx, true, params.min_duration_to_save_call_transport_record);
    if (is_usable(ctx->history_check, "ko_voip_history")) {
        ko_detailed_transport_record record;
        const pj_status_t status = make_call_transport_record(&ctx->context, &record);
        ctx->history_lacks_address = status == PJ_ENOTFOUND;
        if (status == PJ_SUCCESS)
            is_changed = ko_voip_history_add_transport(ctx->history, record, params.max_num_of_call_transport_record) ==
                         PJ_SUCCESS;
        else
            PJ_LOG(1, SENDER, "ko_voip_history_save_call_transport_record error: %d", status);
    }
    // The participants are recorded even when the check above failed, so short calls and group
    // calls can still be found as redials.
    if (!params.enable_call_participant_record_saving) {
        PJ_LOG(3, SENDER, "ko_voip_history, enable_call_participant_record_saving is disabled");
        return is_changed;
    }
    const pj_status_t status =
        ko_voip_history_add_participants(ctx->history, participants_of(ctx), params.max_num_of_call_participant_record);
    // A transport record added above must still be written if adding the participants fails.
    return status == PJ_SUCCESS || is_changed;
}

bool add_to_detailed_history(ko_call_ctx* ctx)
{
    const uint32_t min_duration =
        ctx->voip_params.media.history_storage.detailed_call_transport_record_min_duration_to_save;
    // Cameras may have been off here, and the minimum duration is a separate parameter.
    if (!is_usable(check_call(ctx, false, min_duration), "ko_calling_history"))
        return false;
    ko_detailed_transport_record record;
    if (const pj_status_t status = make_call_transport_record(&ctx->context, &record)) {
        PJ_LOG(1, SENDER, "ko_calling_history_generate_detailed_transport_record error: %d", status);
        return false;
    }
    return ko_calling_history_add(ctx->calling_history, record) == PJ_SUCCESS;
}

void read_redial_status(ko_call_ctx* ctx)
{
    const ko_history_storage_params& params = ctx->voip_params.media.history_storage;
    if (!params.enable_redial_metric)
        return;
    ko_redial_status redial;
    // Looks for an earlier call with the same participants, no longer ago than the interval
    // allows. The lookup uses the participants known at this moment.
    const pj_status_t status =
        ko_voip_history_get_call_redial_status(ctx->history, participants_of(ctx), params.max_redial_interval, &redial);
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "ko_voip_history_get_call_redial_status_locked error: %d, redial_status: %d", status, redial);
    ctx->redial_status = redial;
}

}  // namespace

void init_voip_history(ko_call_ctx* ctx)
{
    const ko_history_storage_params& params = ctx->voip_params.media.history_storage;
    const char* const directory = ctx->app_settings.media_log_directory;
    PJ_LOG(3, SENDER, "ko_voip_history: enabled: %d, enable_redial_metric: %d", params.enabled,
           params.enable_redial_metric);
    // A store that is already open is kept, and the redial status is not read again.
    if (!params.enabled || !directory[0] || ctx->history)
        return;
    if (const pj_status_t status = ko_voip_history_create(ctx->pool, directory, &ctx->history)) {
        PJ_LOG(1, SENDER, "ko_voip_history_create error: %d", status);
        // The other functions test this pointer to see whether there is a history, so it must be
        // null after a failure.
        ctx->history = nullptr;
        return;
    }
    if (params.detailed_call_transport_record_enable) {
        const pj_status_t status = ko_calling_history_create(
            ctx->pool, directory, params.detailed_call_transport_record_max_num_of_call_record, &ctx->calling_history);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "ko_voip_history_create for detailed transport error: %d", status);
            // Only the detailed history is lost. The ordinary one stays open and the redial status
            // is still read.
            ctx->calling_history = nullptr;
        }
    }
    read_redial_status(ctx);
}

void save_call_history(ko_call_ctx* ctx)
{
    // Runs before this call is added, so the store still holds what earlier calls left.
    if (ctx->history && ctx->voip_params.media.history_storage.enable_call_record_query_test &&
        call_count_connected_participants(ctx) <= 2)
        log_last_bitrates(&ctx->context, ctx->history);
    // Both results are worked out separately, so that success with one store doesn't skip the
    // other.
    const bool is_history_new = ctx->history && add_to_history(ctx);
    const bool is_detailed_new = ctx->calling_history && add_to_detailed_history(ctx);
    if (!is_history_new && !is_detailed_new)
        return;
    // Everything that needs the call's state under the mutexes is done above. Below, only the
    // stores are written.
    const ko_engine_mutexes_release released;  // it waits for the disk
    if (is_history_new)
        ko_voip_history_save(ctx->history);
    if (is_detailed_new)
        ko_calling_history_save(ctx->calling_history);
}

pj_status_t maybe_process_history_based_bwe(ko_call_ctx* ctx)
{
    if (!ctx->history || !ctx->voip_params.history_based_bwe.enabled || call_is_group(ctx)) {
        PJ_LOG(3, SENDER, "%s: ignored (voip setting not enabled or is a group call)", __func__);
        return PJ_EIGNORED;
    }
    return learn_bitrate(&ctx->context, ctx->history);
}

pj_status_t maybe_process_history_based_min_rtt(ko_call_ctx* ctx)
{
    // The second store exists only if detailed records are enabled, so this hint depends on that
    // parameter as well.
    if (!ctx->calling_history || !ctx->voip_params.history_based_bwe.enable_history_based_min_rtt ||
        ctx->voip_params.media.sfu.enable_trov_sfu || call_is_group(ctx)) {
        PJ_LOG(3, SENDER, "%s: ignored (voip setting not enabled or is a group call)", __func__);
        return PJ_EIGNORED;
    }
    return learn_min_rtt(&ctx->context, ctx->calling_history);
}
