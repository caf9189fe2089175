/// What the user and the device change during a call: the microphone, the network, the size of the call's window.

#include "api/call_controls.h"

#include <ko/call_api.h>
#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/media_context.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>

#include "signaling/message_makers.h"
#include "state/call_media.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/network_restart.h"

namespace {

constexpr char SENDER[] = "ko_call";

/// For so long after the user's own unmute, peers can't mute this side.
constexpr uint32_t UNMUTE_PROTECTION_MS = 30'000;
constexpr int32_t DEFAULT_MTU = 1480;

pj_timestamp present()
{
    pj_timestamp now;
    pj_get_timestamp(&now);
    return now;
}

}  // namespace

// ---- the microphone ----

pj_status_t ko_call_mute_self(ko_call_ctx* ctx, bool muted, const ko_call_participant* requester)
{
    if (!is_call_ongoing(ctx)) {
        PJ_LOG(3, SENDER, "ko_call_mute_self should only be called after voip call is started");
        return KO_ECALL_NOT_ACTIVE;
    }
    ko_call_participant* self = call_get_self(ctx);
    if (!self) {
        PJ_LOG(3, SENDER, "ko_call_mute_self cannot be called with null self-participant");
        return KO_ECALL_NOT_ACTIVE;
    }
    if (self->info.is_muted == muted) {
        if (requester) {
            PJ_LOG(3, SENDER, "ko_call_mute_self no mute state change %d", muted);
            ctx->mute.mute_req_already_muted_count++;
        }
        return PJ_EIGNORED;
    }
    if (present().u64 < ctx->mute.recently_unmuted_until.u64) {
        PJ_LOG(3, SENDER, "ko_call_mute_self participant recently unmuted, cannot be muted");
        ctx->mute.reject_mute_req_count++;
        return KO_ECALL_MUTE_FAILED;
    }

    // Nobody may be taken for muted whose sound still goes out.
    if (pjmedia_stream* stream = call_get_self_audio_stream(ctx))
        if (const pj_status_t status = muted ? pjmedia_stream_mute(stream) : pjmedia_stream_unmute(stream))
            return status;
    self->info.is_muted = muted;
    if (const pj_status_t status = make_and_send_mute_v2_msg(ctx, muted))
        return status;

    const ko_call_watch call(ctx);
    const ko_participant_flag_event event = {self->user_jid, muted};
    ko_call_send_event(ctx, KO_EVENT_MUTE_STATE_CHANGED, &event);
    if (requester && !call.is_over())
        ko_call_send_event(ctx, KO_EVENT_MUTED_BY_PARTICIPANT, requester->user_jid);
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}

pj_status_t ko_call_mute(bool muted)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    ctx->mute.recently_unmuted_until = {};
    if (const pj_status_t status = ko_call_mute_self(ctx, muted, nullptr)) {
        PJ_LOG(1, SENDER, "ko_call_mute mute failed with status %d.", status);
        return status;
    }
    if (muted)
        return PJ_SUCCESS;
    ctx->mute.recently_unmuted_until = present();
    pj_timestamp_add_msec(&ctx->mute.recently_unmuted_until, UNMUTE_PROTECTION_MS);
    if (ctx->mute.muted_by_peer_until.u64)
        ctx->mute.self_unmute_after_mute_req_count++;
    return PJ_SUCCESS;
}

// ---- the network ----

pj_status_t set_network_medium(ko_call_ctx* ctx, ko_network_medium medium, int32_t mtu, bool is_change)
{
    if (!ko_call_engine().is_initialised)
        return KO_ECALL_NOT_INITIALIZED;
    if (mtu <= 0 || mtu >= DEFAULT_MTU)
        mtu = DEFAULT_MTU;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (!is_call_ongoing(ctx)) {
            PJ_LOG(4, SENDER,
                   "set_network_medium: Abort. But reset network medium to KOM_ENUM_CALL_NETWORK_MEDIUM_NONE");
            ctx->network.medium = kNetworkMediumNone;
            return KO_ECALL_NOT_ACTIVE;
        }
        PJ_LOG(4, SENDER, "set_network_medium: setting network medium to %s, network_mtu %d",
               network_medium_name(medium), mtu);
        if (is_change)
            pj_get_timestamp(&ctx->network.medium_changed);
        ctx->network.medium = medium;
        ctx->media.mtu = mtu;
    }
    // The transport takes its own locks, which come before the one above.
    const ko_stream_mutex_guard stream_lock;
    if (!is_call_ongoing(ctx))
        return PJ_SUCCESS;
    if (ctx->media.transport)
        ko_transport_set_network_medium(ctx->media.transport, medium, mtu);
    update_stream_info_after_network_change(ctx);
    return PJ_SUCCESS;
}

pj_status_t ko_call_update_network_medium_2(ko_network_medium medium, int32_t mtu, bool force)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_network_medium previous = ko_global_media_context_get().network_medium;
    if (medium == previous && mtu == ko_global_media_context_get().mtu && !force) {
        PJ_LOG(4, SENDER,
               "ko_call_update_network_medium_2, no change in network medium: %s and mtu: %d and force flag is false: "
               "%d",
               network_medium_name(medium), mtu, force);
        return PJ_SUCCESS;
    }
    PJ_LOG(4, SENDER, "ko_call_update_network_medium_2, network: %s, mtu: %d, force flag is: %d",
           network_medium_name(medium), mtu, force);
    ko_global_media_context_set_network_medium(medium);
    ko_global_media_context_inc_network_changes();
    ko_global_media_context_set_mtu(mtu);

    ko_call_ctx* ctx = ko_call_engine().ctx;
    set_network_medium(ctx, medium, mtu, true);
    bool stays_without_network = false;
    {
        const ko_stream_mutex_guard stream_lock;
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->network.updates++;
        if (ctx->media.transport && previous != kNetworkMediumNone)
            ctx->network.changes++;
        stays_without_network = medium == kNetworkMediumNone && ctx->voip_params.media.tp.enable_none_medium_no_restart;
    }
    if (!stays_without_network)
        ko_call_restart_network(ctx);
    return PJ_SUCCESS;
}

// ---- the call's window ----

pj_status_t ko_call_process_pip_mode_change(bool is_on)
{
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    PJ_LOG(3, SENDER, "%s: pip_mode: %d", __func__, is_on);
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_pip_state& pip = ko_call_engine().ctx->pip;
    if (is_on) {
        PJ_LOG(3, SENDER, "%s: pip_mode: enter pip mode", __func__);
        pip.is_on = true;
        pip.since = present();
        pip.count++;
    } else if (pip.is_on) {
        const auto spent_ms = static_cast<int32_t>(ko_stopwatch_elapsed_ms(pip.since));
        PJ_LOG(3, SENDER, "%s: pip_mode: time spent in pip instance %d", __func__, spent_ms);
        pip.total_ms += spent_ms;
        pip.is_on = false;
    }
    return PJ_SUCCESS;
}

pj_status_t ko_call_set_screen_size(uint32_t width, uint32_t height)
{
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    PJ_LOG(3, SENDER, "ko_call_set_screen_size: %ux%u", width, height);
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_screen_size size = {width & 0xFFFF, height & 0xFFFF};
    ko_call_engine().screen_size = size;

    const ko_stream_mutex_guard stream_lock;
    const ko_call_ctx* ctx = ko_call_engine().ctx;
    if (!is_call_ongoing(ctx))
        return PJ_SUCCESS;
    ko_call_participant* self = call_get_self(ctx);
    if (!self) {
        PJ_LOG(1, SENDER, "ko_call_set_screen_size cannot get self participant");
        return PJ_EBUG;
    }
    self->device.screen_width = size.width;
    self->device.screen_height = size.height;
    return PJ_SUCCESS;
}
