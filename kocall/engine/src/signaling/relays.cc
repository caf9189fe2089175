/// Takes over the relays that the service names.

#include "signaling/relays.h"

#include <algorithm>
#include <span>

#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>

#include "signaling/transport_setup.h"
#include "state/network_restart.h"

namespace {

// Turns relay information from signaling into attempts to reach those relays, and reacts when the
// transport reports trouble. The information is stored in ctx->relays first and goes on to the
// transport only if there is one; then own addresses are gathered and the binds start. When the
// binds fail, the call may change its IP version a limited number of times before the application
// hears of the failure. Two other transport events lead to a network restart, whose failure is
// only logged.
constexpr char SENDER[] = "ko_call_signaling";

// Transaction ids put the updates in order. Once an id of 1 or more is stored, an equal or lower
// one is ignored, so a repeated or late message cannot bring old relays back: with 5 stored, 5 is
// ignored and 6 is taken. While the stored id is below 1, any id passes.
pj_status_t copy_relay_info(ko_call_ctx* ctx, const signaling_relay_info& info)
{
    ko_call_relays& relays = ctx->relays;
    if (relays.transaction_id >= 1 && info.transaction_id <= relays.transaction_id) {
        PJ_LOG(2, SENDER, "copy_relay_info: ignored transaction_id %d <= %d", info.transaction_id,
               relays.transaction_id);
        return PJ_EIGNORED;
    }
    if (info.relays.count == 0) {
        PJ_LOG(4, SENDER, "empty relay info");
        return PJ_SUCCESS;
    }
    // Checked before the first write to ctx->relays, so a refused token count leaves the earlier
    // relays and their id as they were.
    if (info.token_count == 0 || info.token_count > KO_MAX_RELAYS) {
        PJ_LOG(1, SENDER, "Error: relay tokens: %d, relay items: %d", info.token_count, info.relays.count);
        return PJ_EINVAL;
    }

    relays.transaction_id = info.transaction_id;
    relays.relays = info.relays;
    relays.token_count = info.token_count;
    std::ranges::copy(info.tokens, relays.tokens);
    if (info.mi_key_length > 0 && info.mi_key_length <= sizeof relays.mi_key) {
        std::ranges::copy(info.mi_key, relays.mi_key);
        relays.mi_key_length = info.mi_key_length;
    }
    const std::span key(info.hbh_key, info.hbh_key_length);
    // The negation turns a false answer into 1, so the counter grows by one for a key that
    // take_relay_key turns down, and the update still goes on.
    relays.hbh_key_mismatches += !take_relay_key(&ctx->context, key);
    relays.trov_mi_tag_len = info.trov_mi_tag_len;
    if (relays.trov_mi_tag_len != 0 && key.empty()) {
        PJ_LOG(1, SENDER, "Unexpected state, hbh_trov_mi_tag_len = %d hbh_master_key_len = 0 hbh_master_salt_len = 0",
               relays.trov_mi_tag_len);
        return pj_invalid_arg(PJ_EBUG);
    }
    return PJ_SUCCESS;
}

/// Looks for the relays once more, over the other IP version. False when that is not done.
bool try_other_ip_version(ko_call_ctx* ctx)
{
    // Where relays have answered, the network is away, and not one of its IP versions.
    if (has_relay_answered(ctx->media))
        return false;
    // After the last try the way leads back: nobody stays where no relay answers either.
    uint32_t& switches = ctx->relays.ip_version_switches;
    // At least 1, so a first switch is possible even when the parameter is 0. An odd count gets
    // one step beyond the limit: with limit 1, counts 0 and 1 switch and 2 stops; with limit 3,
    // counts 0 to 3 switch and 4 stops.
    const uint32_t limit = std::max(ctx->voip_params->re.max_ip_version_failover_iterations, 1u);
    const bool leads_back = switches % 2 == 1;
    if (switches >= limit && !leads_back)
        return false;
    PJ_LOG(3, SENDER, "try switching ip version on bind failures [%u]", switches);
    // Counted before the attempt, so an attempt that fails uses up the limit too.
    switches++;

    const pj_status_t status = switch_call_ip_version(ctx, true);
    if (status == PJ_ENOTFOUND)
        PJ_LOG(3, SENDER, "no other ip version available, continuing with current version");
    return status == PJ_SUCCESS;
}

}  // namespace

pj_status_t gather_host_candidates(ko_call_ctx* ctx, bool has_other_family)
{
    const pj_status_t status = find_own_addresses(&ctx->context, has_other_family);
    if (status == PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "gather_host_candidates done");
        return status;
    }
    PJ_LOG(1, SENDER, "tp_p2p get local cands error: %d", status);
    ko_call_send_event<KO_EVENT_GATHERING_HOST_CANDIDATES_FAILED>(ctx);
    return status;
}

pj_status_t setup_relays_and_start_binds(ko_call_ctx* ctx, const signaling_relay_info& info)
{
    if (info.relays.count == 0)
        return PJ_EIGNORED;
    if (const pj_status_t status = copy_relay_info(ctx, info))
        return status;
    if (!ctx->media.transport)
        return PJ_SUCCESS;  // it gets them when it is made
    // Comes before the address search because its answer tells that search whether addresses of
    // one family may be left out.
    const bool has_other_family = apply_transport_options(ctx);
    if (const pj_status_t status = update_transport_relay_info(ctx))
        return status;
    if (const pj_status_t status = gather_host_candidates(ctx, has_other_family))
        return status;
    // Only the caller of a call that was not created on the server skips this request.
    if (!ctx->is_caller || ctx->group.is_created_on_server) {
        send_stream_subscription_request(&ctx->context);
    }
    // Started right before the binds, so the time spent on finding addresses is not part of it.
    ko_stopwatch_start(&ctx->times.relay_binds_started);
    return start_relay_binds(&ctx->context);
}

// ---- events of the transport ----

void handle_relay_binds_failed(ko_call_ctx* ctx)
{
    const call_network_view network = get_call_network(ctx->media);
    // A direct path carries an active call without relays, so nothing is switched and no event
    // goes out. Before the call is active, a direct path does not hold back the steps below.
    if (ctx->state == kCallStateCallActive && network.has_direct_path) {
        PJ_LOG(4, SENDER, "transport_p2p_cb: Relay binds failed (no response), but p2p works...");
        return;
    }
    // A switch that succeeds ends the matter without an event. If the binds fail again afterwards,
    // the count of switches decides whether another try follows.
    if (ctx->media.transport && !network.is_other_network && try_other_ip_version(ctx))
        return;
    PJ_LOG(1, SENDER, "transport_p2p_cb: Relay binds failed (no response)");
    const auto timeout = static_cast<int32_t>(ctx->voip_params->caller_timeout);
    ko_call_send_event<KO_EVENT_RELAY_BINDS_FAILED>(ctx, &timeout);
}

pj_status_t handle_ip_version_change_event(ko_call_ctx* ctx, uint16_t address_family)
{
    // Family 0 names no version to change to, and the one in use needs no change; both count as
    // handled.
    if (address_family == 0 || address_family == ctx->media.relay_address_family)
        return PJ_SUCCESS;
    return switch_call_ip_version(ctx, false);
}

void handle_no_usable_socket_event(ko_call_ctx* ctx)
{
    // Needs both the parameter and some network medium, whereas handle_transport_restart_event
    // restarts without asking for either.
    if (!ctx->voip_params->media.tp.enable_connections_send_success_rate_check ||
        ko_global_media_context_get().network_medium == kNetworkMediumNone)
        return;
    const pj_status_t status = restart_network_internal(ctx);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER,
               "handle_no_usable_socket_event: failed to restart network on transport no usable socket event, "
               "status=%d",
               status);
    else
        PJ_LOG(3, SENDER,
               "handle_no_usable_socket_event: successfully restarted network on transport no usable socket event");
}

void handle_transport_restart_event(ko_call_ctx* ctx)
{
    const pj_status_t status = restart_network_internal(ctx);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER,
               "handle_transport_restart_event: failed to restart network on transport restart event, status=%d",
               status);
    else
        PJ_LOG(3, SENDER, "handle_transport_restart_event: successfully restarted network on transport restart event");
}
