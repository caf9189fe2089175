/// Makes the time-series logger of a call, and hands it out.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/vid_rate_control.h>

#include "signaling/message_handlers.h"
#include "state/call_terms.h"
#include "state/group_call.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";

/// Whoever has something to tell begins to log.
void hand_out_logger(ko_call_ctx* ctx)
{
    ko_ts_logger* logger = ctx->media.ts_logger;
    set_ts_logger_of_media(&ctx->context, logger);
    if (ctx->media.audio_rate_control)
        aud_bitrate_controller_set_ts_logger(&ctx->context, logger);
    if (const participant_media* self = group_call_self_media(ctx->group_call)) {
        for (int32_t i = 0; i < KO_VIDEO_STREAMS; i++)
            ko_vid_rate_control_set_ts_logger(self->vid_stream_slot[i].rate_control, logger, i);
    }
    if (ctx->media.transport)
        ko_transport_set_ts_logger(ctx->media.transport, logger);
    ts_logger_register_call_streams(ctx);
    if (ctx->media.transport_srtp)
        pjmedia_transport_srtp_set_ts_logger(ctx->media.transport_srtp, logger);
}

}  // namespace

void create_or_update_ts_logger(ko_call_ctx* ctx, const ts_log_identity& identity, bool is_new_segment,
                                bool take_identity)
{
    if (take_identity) {
        std::ranges::copy(identity.uuid, ctx->ts_log.uuid);
        ctx->ts_log.self_pid = identity.self_pid;
    }
    const bool is_enabled =
        identity.uuid[0] && ctx->voip_params.media.enable_client_ts_logger && ctx->app_settings.ts_log_directory[0];
    PJ_LOG(3, SENDER, "In create_or_update_ts_logger: pid %d, UUID %s, enabled %d and is_new_segment %d",
           identity.self_pid, identity.uuid, is_enabled, is_new_segment);
    if (!ctx->media.ts_logger && !is_enabled)
        return;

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
    if (ctx->media.ts_logger) {
        ko_ts_logger_update(ctx->media.ts_logger, config, is_new_segment);
        return;
    }
    if (const pj_status_t status = ko_ts_logger_create(ctx->pool, config, &ctx->media.ts_logger)) {
        PJ_LOG(1, SENDER, "TS logger create failed with status %d", status);
        return;
    }
    hand_out_logger(ctx);
}
