/// Sets a call up, for either side.

#include "signaling/call_setup.h"

#include <algorithm>
#include <new>

#include <ko/field_stats_manager.h>
#include <ko/voip_params.h>
#include <ko/voip_settings.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/call_streams.h>

#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/call_timers.h"
#include "state/engine_state.h"
#include "state/message_buffer.h"
#include "state/participant_life.h"
#include "state/timer_entries.h"

namespace {

// Turns the context into that of a new call and answers questions about lists of users in an
// offer's acknowledgement. init_call_ctx renews the context and gives it its ids, then runs five
// steps in a fixed order, each relying on earlier ones: records and their pool, the application's
// settings, the own identity, media support, timers. The first failure ends the setup with its
// status. Nothing is undone here; what was made stays in the context, and end_call_no_msg releases
// it with the pool.
constexpr char SENDER[] = "ko_call_signaling";
constexpr size_t CALL_POOL_SIZE = 441104;
constexpr uint32_t PERIODIC_TIMER_MS = 1000;

pj_status_t create_records(ko_call_ctx* ctx)
{
    // The group call and the settings store lie in this pool and live until it is released.
    // end_call_no_msg also takes a null pool to mean that there is no call to end.
    ctx->pool = pj_pool_create(ko_call_engine().pool_factory, "call", CALL_POOL_SIZE, 1000);
    if (!ctx->pool)
        return PJ_ENOMEM;
    if (const pj_status_t status = group_call_create(ctx->pool, ctx, &ctx->group_call)) {
        PJ_LOG(1, SENDER, "ko_call_group_create error: %d", status);
        return status;
    }
    ctx->voip_settings = pj_pool_new<voip_settings_store>(ctx->pool);
    if (!ctx->voip_settings)
        return PJ_ENOMEM;
    if (const pj_status_t status = voip_settings_store_init(ctx->voip_settings, ctx->pool))
        return status;
    // The statistics manager isn't given the pool, and the end of the call destroys it separately,
    // before the pool goes.
    return field_stats_manager_create(ctx->voip_params->fs_config, &ctx->field_stats);
}

pj_status_t load_app_settings(ko_call_ctx* ctx)
{
    const ko_call_callbacks& callbacks = ko_call_engine().callbacks;
    // The callback is required: without it the own device is unknown and set_self has nothing to
    // work with.
    if (!callbacks.app_settings)
        return pj_invalid_arg(PJ_EINVALIDOP);
    return callbacks.app_settings(&ctx->app_settings, ctx->identities.call_id, callbacks.app_settings_user_data);
}

pj_status_t set_self(ko_call_ctx* ctx)
{
    const ko_app_settings& settings = ctx->app_settings;
    ko_call_identities& who = ctx->identities;
    // An application without an alternative identity goes by its ordinary one.
    const char* raw_jid = who.use_alternative_identity && settings.self_alternative_device_raw_jid[0]
                              ? settings.self_alternative_device_raw_jid
                              : settings.self_device_raw_jid;
    // Each form comes from the one before: the raw text gives the device, the device gives the
    // user and the text of the user. Both jids are made with the call's pool and must not outlive
    // it.
    if (const pj_status_t status = ko_jid_create_device_from_raw(ctx->pool, &who.self_device, raw_jid)) {
        PJ_LOG(1, SENDER, "Failed to create self device jid from self device raw jid: %d", status);
        return status;
    }
    if (const pj_status_t status = ko_jid_user_from_device(ctx->pool, &who.self_user, who.self_device)) {
        PJ_LOG(1, SENDER, "Failed to create self user jid from self device jid: %d", status);
        return status;
    }
    return pj_strncpy_status(who.self_jid_text, sizeof who.self_jid_text,
                             ko_jid_get_user_jid_text(who.self_device)->ptr);
}

pj_status_t start_media(ko_call_ctx* ctx)
{
    // Cleared before media support starts, so that flags raised from then on belong to this call.
    clear_call_media_health_flags(ctx);
    return start_media_support(&ctx->context);
}

pj_status_t start_timers(ko_call_ctx* ctx)
{
    if (const pj_status_t status = init_call_timers(ctx)) {
        PJ_LOG(1, SENDER, "init_call_timer error: %d", status);
        return pj_invalid_arg(status);
    }
    // The periodic entry can be scheduled only after init_call_timers. If that fails, the whole
    // setup fails, even though the timers exist.
    const pj_status_t status = schedule_call_timer_entry(ctx, &ctx->timers.periodic, PERIODIC_TIMER_MS);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to schedule_call_timer_entry error: %d", status);
    return status;
}

void on_critical_error(void* ctx, const pj_error_counter_record* record)
{
    send_critical_error_event(static_cast<ko_call_ctx*>(ctx), record);
}

}  // namespace

pj_status_t init_call_ctx(ko_call_ctx* ctx, const char* call_id, bool use_alternative_identity)
{
    if (!ctx)
        return pj_invalid_arg(PJ_EBUG);
    if (!call_id)
        return pj_invalid_arg();

    {
        // The context is renewed first, as the ids would otherwise be lost. The lock ends before
        // the steps, so the application's callback runs without it.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        renew_call_ctx(ctx);
        pj_strncpy_status(ctx->identities.call_id, sizeof ctx->identities.call_id, call_id);
        // One less than the array's size, which leaves the last byte for the terminator.
        pj_create_random_string(ctx->identities.random_id, sizeof ctx->identities.random_id - 1);
        ctx->identities.use_alternative_identity = use_alternative_identity;
    }

    for (const auto step : {create_records, load_app_settings, set_self, start_media, start_timers})
        if (const pj_status_t status = step(ctx))
            return status;

    // Registered once all steps have succeeded, so the callback meets a complete context.
    pj_error_counter_set_callback(on_critical_error, ctx);
    if (ctx->app_settings.enable_group_call_buffer)
        group_message_buffer_create(ko_call_engine().message_buffer);
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    // Set last: a setup that failed has no start time, and the time spent in the steps isn't part
    // of the call.
    ctx->times.call_start = pj_now();
    return PJ_SUCCESS;
}

bool jid_list_contains(const offer_ack_error_list& list, const ko_jid* jid)
{
    // Entries hold raw text, so each is compared through ko_jid_is_meant_by. An empty list
    // contains nobody.
    return std::any_of(list.entries, list.entries + list.count,
                       [jid](const offer_ack_error_entry& entry) { return ko_jid_is_meant_by(jid, entry.raw_jid); });
}

bool jid_list_contains_call_member(const ko_call_ctx* ctx, const offer_ack_error_list& list)
{
    // The own user counts whatever its state, others only while connected. With B connected and C
    // still ringing, a list of C alone gives false, and one of B and C gives true.
    if (jid_list_contains(list, ctx->identities.self_user))
        return true;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant_is_connected(participant) && jid_list_contains(list, participant->user_jid))
            return true;
    }
    return false;
}
