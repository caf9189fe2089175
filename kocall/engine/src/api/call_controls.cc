/// What the user and the device change during a call: the microphone, the network, the size of the call's window.

#include <ko/call_api.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/media_context.h>

#include "api/engine_start.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/network_restart.h"
#include "state/own_side.h"

namespace {

// Applies changes from the user and the device to the engine and, if there is one, to the current
// call. Muting replaces the time span in which peers can't mute this side. A network report is
// first compared with what the global media context holds; if something differs it is noted,
// passed to the call, counted, and usually followed by a network restart. The screen size is kept
// in the engine and copied to the own participant during a call. The stream mutex is always taken
// after the API mutex.
constexpr char SENDER[] = "ko_call";

/// For so long after the user's own unmute, peers can't mute this side.
constexpr uint32_t UNMUTE_PROTECTION_MS = 30'000;

/// From one Wi-Fi to another neither the medium nor the MTU changes.
bool has_address_changed(const ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    // Without a call there is no transport whose address could have moved, so the media isn't
    // asked.
    return is_call_ongoing(ctx) && has_host_moved(ctx->media);
}

}  // namespace

// ---- the microphone ----

pj_status_t ko_call_mute(bool muted)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    // Cleared before anything else, so that neither muting nor a failed unmute leaves an earlier
    // protection running.
    ctx->mute.recently_unmuted_until = {};
    if (const pj_status_t status = ko_call_mute_self(ctx, muted, nullptr)) {
        PJ_LOG(1, SENDER, "ko_call_mute mute failed with status %d.", status);
        return status;
    }
    if (muted)
        return PJ_SUCCESS;
    // An unmute at second 100 protects until second 130. It's set only once the unmute has
    // succeeded.
    ctx->mute.recently_unmuted_until = pj_now();
    pj_timestamp_add_msec(&ctx->mute.recently_unmuted_until, UNMUTE_PROTECTION_MS);
    // Counts unmutes in calls where a peer's mute left a time behind. It only matters that the
    // time is set, not whether it has passed.
    if (ctx->mute.muted_by_peer_until.u64)
        ctx->mute.self_unmute_after_mute_req_count++;
    return PJ_SUCCESS;
}

// ---- the network ----

pj_status_t ko_call_update_network_medium_2(ko_network_medium medium, int32_t mtu, bool force)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    ko_call_ctx* ctx = ko_call_engine().ctx;
    // Read before the new medium is noted, because the count of changes below needs the old one.
    const ko_network_medium previous = ko_global_media_context_get().network_medium;
    // The address is asked for last, as that takes the stream mutex. The same medium and MTU with
    // a moved host still go on to a restart.
    if (medium == previous && mtu == ko_global_media_context_get().mtu && !force && !has_address_changed(ctx)) {
        PJ_LOG(4, SENDER,
               "ko_call_update_network_medium_2, no change in network medium: %s and mtu: %d and force flag is false: "
               "%d",
               network_medium_name(medium), mtu, force);
        return PJ_SUCCESS;
    }
    PJ_LOG(4, SENDER, "ko_call_update_network_medium_2, network: %s, mtu: %d, force flag is: %d",
           network_medium_name(medium), mtu, force);
    note_network_of_device(medium, mtu);

    set_network_medium(ctx, medium, mtu, true);
    bool stays_without_network = false;
    {
        const ko_stream_mutex_guard stream_lock;
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        // Each report that gets this far is an update. It's a change only if there is a transport
        // and there was a network before: going from none to Wi-Fi adds to updates alone.
        ctx->network.updates++;
        if (ctx->media.transport && previous != kNetworkMediumNone)
            ctx->network.changes++;
        stays_without_network =
            medium == kNetworkMediumNone && ctx->voip_params->media.tp.enable_none_medium_no_restart;
    }
    // Runs after the stream and call info mutexes are released, still under the API mutex. Only
    // the loss of all networks can skip it, and only if the call's parameters say so.
    if (!stays_without_network)
        ko_call_restart_network(ctx);
    return PJ_SUCCESS;
}

// ---- the call's window ----

pj_status_t ko_call_process_pip_mode_change(bool is_on)
{
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    set_pip_mode(ko_call_engine().ctx, is_on);
    return PJ_SUCCESS;
}

pj_status_t ko_call_set_screen_size(uint32_t width, uint32_t height)
{
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    PJ_LOG(3, SENDER, "ko_call_set_screen_size: %ux%u", width, height);
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    // Each side keeps its lower 16 bits: 1920 stays 1920, while 70000 becomes 4464.
    const ko_screen_size size = {width & 0xFFFF, height & 0xFFFF};
    // Stored before the check for a call, so a size reported between calls is kept.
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
