/// Starts the network path of a call anew, or over another network of the device.

#include "state/network_restart.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/media_workers.h>

#include "signaling/message_makers.h"
#include "signaling/relays.h"
#include "signaling/transport_setup.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/engine_state.h"

namespace {

constexpr char SENDER[] = "ko_call";

// An ended call is told apart from one whose relays haven't come: the first gives
// KO_ECALL_NOT_ACTIVE, a relay count of 0 gives KO_ECALL_INVALID_STATE. Callers run this before
// they change anything.
pj_status_t check_call_state_active_internal(const ko_call_ctx* ctx)
{
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;
    if (ctx->relays.relays.count == 0) {
        PJ_LOG(4, SENDER, "check_call_state_active_internal end relay info not received yet");
        return KO_ECALL_INVALID_STATE;
    }
    return PJ_SUCCESS;
}

// ---- the steps of a restart; under the stream mutex ----

/// Looks for relays and peers from the sockets that are made now.
pj_status_t find_new_paths(ko_call_ctx* ctx, const ko_call_watch& call)
{
    // The result is kept rather than returned at once, because the relay binds have to start even
    // when gathering failed.
    const pj_status_t gathered = gather_host_candidates(ctx, false);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    // Without a network, too: the transport's thread tells when the call has been silent for too long.
    start_relay_binds(&ctx->context);
    if (gathered != PJ_SUCCESS)
        return gathered;
    if (ctx->state != kCallStateCallActive && !may_tell_addresses(ctx))
        return PJ_SUCCESS;  // they follow with the answer
    // A failed send is only logged, so the restart still goes on to enter the network.
    if (const pj_status_t status = make_and_send_transport_msg(ctx))
        PJ_LOG(1, SENDER, "send_local_transport_candidates failed: %d", status);
    return PJ_SUCCESS;
}

// Leaves the network first, then looks for paths, then enters again. The call can end during a
// step, so the watch is asked before ctx is used further. When no paths are found, it returns
// without entering.
pj_status_t restart_transport(ko_call_ctx* ctx, const ko_call_watch& call)
{
    leave_network(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    PJ_LOG(4, SENDER, "Restarting transport_p2p...");
    if (const pj_status_t status = find_new_paths(ctx, call))
        return status;
    const pj_status_t status = enter_network(&ctx->context);
    if (status != PJ_SUCCESS)
        report_setup_failure(ctx, KO_SETUP_ERROR_P2P_TRANSPORT_START_FAILED, KO_EVENT_P2P_TRANSPORT_START_FAILED);
    return status;
}

}  // namespace

// Callers here already hold the stream mutex, so the guard has to allow nesting on one thread: a
// forced switch takes it three times.
pj_status_t restart_network_internal(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    if (const pj_status_t status = check_call_state_active_internal(ctx))
        return status;
    // Made before the pause, so that a call ending while the workers are being paused is noticed
    // by the check below.
    const ko_call_watch call(ctx);
    const media_workers_pause pause(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;

    if (!has_address_family(ctx->media)) {
        PJ_LOG(4, SENDER, "current IP version not available on new network, trying to switch");
        switch_call_ip_version(ctx, false);
    }
    // Without a transport there is nothing to restart, and that counts as success.
    const pj_status_t status = ctx->media.transport ? restart_transport(ctx, call) : PJ_SUCCESS;
    if (status == PJ_SUCCESS && !call.is_over())
        ko_call_send_event<KO_EVENT_P2P_TRANSPORT_RESTART_SUCCESS>(ctx);
    PJ_LOG(4, SENDER, "restart_network_internal end");
    // The end of the call outranks whatever status the restart gave.
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : status;
}

pj_status_t ko_call_restart_network(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    if (const pj_status_t status = check_call_state_active_internal(ctx))
        return status;
    if (!ctx->media.transport)
        return PJ_EINVAL;
    // Comes after both checks, so a refused restart leaves what is known of the other network
    // untouched.
    forget_other_network(&ctx->context);
    return restart_network_internal(ctx);
}

void maybe_switch_to_alternative_network(ko_call_ctx* ctx, bool is_forced)
{
    const ko_stream_mutex_guard lock;
    if (check_call_state_active_internal(ctx) != PJ_SUCCESS)
        return;
    // The check runs whether forced or not, but a good result leads to a restart only when forced
    // and on Wi-Fi.
    const bool is_good = check_own_network(&ctx->context, is_forced);
    if (is_good && is_forced && get_network_medium_of_interface(ctx) == kNetworkMediumWifi)
        ko_call_restart_network(ctx);
}
