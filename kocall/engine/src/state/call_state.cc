/// Changes the state of a call and of its link.

#include "state/call_state.h"

#include <optional>

#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

#include "state/call_log.h"
#include "state/call_summary.h"
#include "state/call_terms.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/screen_share.h"
#include "state/timer_entries.h"

namespace {

constexpr char SENDER[] = "ko_call";
constexpr uint32_t FIRST_SPEAKER_STATUS_MS = 1000;

/// A connected call only goes between its two states, until it is over.
bool is_change_allowed(ko_call_state from, ko_call_state to)
{
    if (!is_call_connected_state(from) || is_call_connected_state(to) || to == kCallStateNone)
        return true;
    PJ_LOG(4, SENDER, "change_call_state call is %s, ignore the request to set call state to %s", call_state_name(from),
           call_state_name(to));
    return false;
}

void enter_active_state(ko_call_ctx* ctx)
{
    ko_call_times& times = ctx->times;
    times.active = pj_now();
    if (times.first_connect.u64 == 0) {
        pj_gettimeofday(&times.first_active_time);
        times.first_connect = times.active;
    }
    // Video from before doesn't count.
    ko_stopwatch& video = ctx->media.video_start_time;
    if (ko_stopwatch_is_running(video) && video.u64 < times.active.u64)
        video = times.active;
    times.last_active_start = times.active;
    ctx->relays.ip_version_switches = 0;
}

pj_status_t enter_lonely_state(ko_call_ctx* ctx, ko_call_state previous)
{
    // Who was alone from the beginning waits longer.
    ctx->timers.lonely_interval_index = previous == kCallStateCallActive ? 0 : 1;
    const uint32_t delay =
        ctx->voip_params->connected_lonely_state_timer_intervals_ms[ctx->timers.lonely_interval_index];
    const pj_status_t status = reschedule_call_timer_entry(ctx, &ctx->timers.connected_lonely, delay);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "change_call_state_no_event: cannot reschedule connected_lonely_state_timer_entry: %d",
               status);
        return status;
    }
    ctx->times.lonely = pj_now();
    return PJ_SUCCESS;
}

/// Closes the period that ends and begins the next one.
pj_status_t store_state(ko_call_ctx* ctx, ko_call_state state)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    const ko_call_state previous = ctx->state;
    ctx->times.active_ms += static_cast<int32_t>(get_call_active_elapsed_ms(ctx));
    ctx->times.lonely_ms += static_cast<int32_t>(get_connected_lonely_elapsed_ms(ctx));
    ctx->state = state;

    if (state == kCallStateConnectedLonely)
        return enter_lonely_state(ctx, previous);
    cancel_call_timer_entry(&ctx->timers.connected_lonely);
    if (state == kCallStateCallActive)
        enter_active_state(ctx);
    return PJ_SUCCESS;
}

void update_speaker_timer(ko_call_ctx* ctx, ko_call_state previous)
{
    if (ctx->state == kCallStateCallActive) {
        reschedule_call_timer_entry(ctx, &ctx->timers.speaker_status, FIRST_SPEAKER_STATUS_MS);
    } else if (previous == kCallStateCallActive) {
        const pj_status_t status = cancel_call_timer_entry(&ctx->timers.speaker_status);
        if (status != PJ_SUCCESS && status != PJ_EIGNORED)
            PJ_LOG(1, SENDER, "change_call_state fail to stop speaker status timer, error: %d", status);
    }
}

// ---- the participants of a call between two ----

struct state_pair {
    ko_participant_state self;
    ko_participant_state peer;
};

/// None while the participants' states don't follow from the call's.
std::optional<state_pair> states_in_1_to_1_call(ko_call_state state)
{
    switch (state) {
        case kCallStateCalling:
            return state_pair{kParticipantStateCreating, kParticipantStateOutgoing};
        case kCallStatePreacceptReceived:
        case kCallStateAcceptReceived:
            return state_pair{kParticipantStateCreating, kParticipantStateReceipt};
        case kCallStateCallActive:
            return state_pair{kParticipantStateConnected, kParticipantStateConnected};
        case kCallStateReceivedCall:
        case kCallStateAcceptSent:
        case kCallStateReceivedCallWithoutOffer:
            return state_pair{kParticipantStateReceipt, kParticipantStateCreating};
        default:
            return std::nullopt;
    }
}

/// In a call between two, its state says it all.
pj_status_t call_update_participants_state_in_1_to_1_call(ko_call_ctx* ctx)
{
    if (!ko_system_context_stream_mutex_is_held())
        return PJ_EBUG;
    if (ctx->state == kCallStateNone)
        return PJ_EIGNORED;
    ko_call_participant* self = call_get_self(ctx);
    ko_call_participant* peer = self ? call_get_peer_participant(ctx) : nullptr;
    if (!peer)
        return pj_invalid_arg(PJ_EBUG);
    const std::optional<state_pair> states = states_in_1_to_1_call(ctx->state);
    if (!states) {
        PJ_LOG(1, SENDER, "call_update_participants_state_in_1_to_1_call: unexpected state: %s",
               call_state_name(ctx->state));
        return pj_invalid_arg(PJ_EBUG);
    }
    self->info.state = states->self;
    peer->info.state = states->peer;
    if (ctx->state == kCallStateCallActive) {
        self->connected_time = pj_now();
        peer->connected_time = self->connected_time;
    }
    call_update_call_log_item(ctx, peer);
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t change_call_state_no_event(ko_call_ctx* ctx, ko_call_state state, ko_call_info* info)
{
    if (!ctx)
        return pj_invalid_arg();
    ko_system_context_stream_mutex_is_held();
    const ko_call_state previous = ctx->state;
    if (state == previous || !is_change_allowed(previous, state))
        return PJ_EIGNORED;

    const bool is_silent = state == kCallStateLink || (state == kCallStateNone && previous == kCallStateLink);
    if (is_silent) {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->state = state;
        return PJ_EIGNORED;
    }

    if (const pj_status_t status = store_state(ctx, state))
        return status;
    ko_call_info own_info;
    if (ko_call_get_call_info_internal(info ? info : &own_info, false) != PJ_SUCCESS)
        return pj_invalid_arg(PJ_EBUG);
    update_speaker_timer(ctx, previous);
    if (!call_is_group(ctx) && state != kCallStateNone)
        call_update_participants_state_in_1_to_1_call(ctx);
    // Only now the peer of a call between two is connected.
    if (state == kCallStateCallActive)
        refresh_video_subscription_stats(ctx);
    PJ_LOG(3, SENDER, "change_call_state call id %s: [%s -> %s]", ctx->identities.call_id, call_state_name(previous),
           call_state_name(state));
    return PJ_SUCCESS;
}

pj_status_t change_call_state(ko_call_ctx* ctx, ko_call_state state)
{
    ko_call_info info;
    if (const pj_status_t status = change_call_state_no_event(ctx, state, &info))
        return status;
    return ko_call_send_event<KO_EVENT_CALL_STATE_CHANGED>(ctx, &info);
}

// ---- the call link ----

pj_status_t change_call_link_state(ko_call_ctx* ctx, ko_call_link_state state, ko_call_link_info* info)
{
    if (!ctx)
        return pj_invalid_arg();
    const ko_call_link_state previous = ctx->link.state;
    if (ctx->state != kCallStateLink || state == previous)
        return PJ_EIGNORED;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->link.state = state;
        if (ctx->link.token[0] == '\0')
            return pj_invalid_arg(PJ_EBUG);
        if (info)
            *info = ctx->link;
    }
    PJ_LOG(3, SENDER, "change_call_link_state: [%s -> %s]", call_link_state_name(previous),
           call_link_state_name(state));
    return PJ_SUCCESS;
}

pj_status_t change_call_link_state_and_notify(ko_call_ctx* ctx, ko_call_link_state state)
{
    ko_call_link_info info;
    if (const pj_status_t status = change_call_link_state(ctx, state, &info))
        return status;
    return ko_call_send_event<KO_EVENT_CALL_LINK_STATE_CHANGED>(ctx, &info);
}
