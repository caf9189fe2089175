/// Starts and stops the media of a call.

#include "state/call_media.h"

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/conference.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/stream.h>

#include "reports/call_reports.h"
#include "state/call_state.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

constexpr char SENDER[] = "ko_call_media";
constexpr uint32_t RTCP_INTERVAL_MS = 1000;

/// Rate controls and statistics of the sound begin with the media, not with the call.
void begin_sound(ko_call_ctx* ctx)
{
    call_media_state& media = ctx->media;
    if (pjmedia_stream* stream = call_get_self_audio_stream(ctx)) {
        ko_rate_control_init(media, stream, ctx->voip_params.media.rc, ctx->network.webrtc_payload_types != 0);
        pjmedia_stream_set_rtcp_interval(stream, RTCP_INTERVAL_MS);
    }
    if (media.ts_logger)
        aud_bitrate_controller_set_ts_logger(media, media.ts_logger);
    if (media.snd_port)
        pjmedia_snd_port_reset_health(media.snd_port);
    if (media.conf_bridge)
        pjmedia_conf_reset_mix_stats(media.conf_bridge);
}

/// This side has joined a call that others may be in already.
void note_joining(ko_call_ctx* ctx, ko_call_state previous_state)
{
    constexpr int32_t joined_tone = 0;
    ko_call_send_event(ctx, KO_EVENT_PLAY_CALL_TONE, &joined_tone);
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        pj_get_timestamp(&ctx->times.last_join);
    }
    if (previous_state != kCallStateConnectedLonely)
        prepare_ko_joinable_call_fieldstats(ctx, kJoinableReportEntered);
}

}  // namespace

void mark_call_active(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    const ko_call_state previous_state = ctx->state;
    if (previous_state == kCallStateCallActive || !is_call_ongoing(ctx))
        return;
    const ko_call_watch call(ctx);
    begin_sound(ctx);
    if (ctx->video.is_enabled)
        minimize_video_preview(ctx);
    if (!call.is_over())
        change_call_state(ctx, kCallStateCallActive);
    if (call.is_over())
        return;

    PJ_LOG(3, SENDER, "Call is now active, total setup time: %.3f secs",
           pj_elapsed_msec(&ctx->times.call_start, &ctx->times.last_active_start) / 1000.0);
    if (!ctx->is_caller && call_is_group(ctx))
        note_joining(ctx, previous_state);
}
