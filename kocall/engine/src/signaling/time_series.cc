/// The call's time-series log: what the service names it, and whether it is kept.

#include <algorithm>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/ts_logger.h>

#include "signaling/message_handlers.h"
#include "state/call_terms.h"
#include "state/group_call.h"

namespace {

// Describes the call to the time-series logger: the log's identity comes from whoever calls the
// function, while the connected count, call id, directory and relay transaction come from the call
// context. The description goes to update_ts_log whether logging is enabled or not. A failure
// there is only logged, so the call goes on without it.
constexpr char SENDER[] = "ko_call_signaling";

}  // namespace

void create_or_update_ts_logger(ko_call_ctx* ctx, const ts_log_identity& identity, bool is_new_segment,
                                bool take_identity)
{
    // The context remembers the identity only on request; the config below is built from
    // `identity` either way.
    if (take_identity) {
        std::ranges::copy(identity.uuid, ctx->ts_log.uuid);
        ctx->ts_log.self_pid = identity.self_pid;
    }
    const bool is_enabled =
        identity.uuid[0] && ctx->voip_params->media.enable_client_ts_logger && ctx->app_settings.ts_log_directory[0];
    PJ_LOG(3, SENDER, "In create_or_update_ts_logger: pid %d, UUID %s, enabled %d and is_new_segment %d",
           identity.self_pid, identity.uuid, is_enabled, is_new_segment);
    // A negative transaction id is raised to 0 before the cast, because -1 would otherwise turn
    // into 4294967295.
    const ko_ts_logger_config config = {
        .is_enabled = is_enabled,
        .uuid = identity.uuid,
        .participant_uuid = identity.participant_uuid,
        .self_pid = identity.self_pid,
        .relay_transaction_id = static_cast<uint32_t>(std::max(ctx->relays.transaction_id, 0)),
        .connected_count = call_count_connected_participants(ctx),
        .call_id = ctx->identities.call_id,
        .directory = ctx->app_settings.ts_log_directory,
    };
    if (const pj_status_t status = update_ts_log(&ctx->context, config, is_new_segment))
        PJ_LOG(1, SENDER, "TS logger create failed with status %d", status);
}
