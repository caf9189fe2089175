/// Does what running media need again and again.

#include "signaling/periodic_media_work.h"

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/tone_playback.h>

#include "signaling/message_makers.h"
#include "state/call_media.h"
#include "state/engine_state.h"
#include "state/media_health.h"

namespace {

// Keeps the media of a running call going: each round sends relay latencies that are due, checks
// the stream statistics, informs the transport, updates the rates of an active call and may start
// the connecting tone. The check of the statistics can end the call, so the rest of the round
// depends on the watch taken at its start.
constexpr char SENDER[] = "ko_call_signaling";

/// The user hears that the call is being connected when that takes long.
void maybe_play_connecting_tone(ko_call_ctx* ctx)
{
    const uint32_t delay_ms = ctx->voip_params->initial_connecting_sound_delay;
    // A delay of 0 switches the tone off, and a tone that already plays is not started again.
    if (delay_ms == 0 || ctx->rx.has_started || tone_playback_manager_is_playing(ctx->media.tones, kToneTypeConnecting))
        return;
    // Each side counts from its own view of the accept. With a delay of 3000, nothing happens at
    // 3000 ms; the first round after that starts the tone.
    const ko_stopwatch& accepted = ctx->is_caller ? ctx->times.accept_received : ctx->times.accept_sent;
    if (!ko_stopwatch_is_running(accepted) || ko_stopwatch_elapsed_ms(accepted) <= delay_ms)
        return;
    let_peers_be_heard(&ctx->context, false);
    ctx->rx.is_off_speaker = true;
    tone_playback_manager_start_tone(ctx->media.tones, kToneTypeConnecting);
    PJ_LOG(4, SENDER, "play connecting sound at call start");
}

}  // namespace

pj_status_t do_periodic_media_work(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    send_batched_relay_latencies(ctx, false);
    const pj_status_t checked = get_and_check_stream_stats(ctx);
    if (call.is_over())
        return PJ_SUCCESS;
    if (checked != PJ_SUCCESS && checked != KO_ECALL_NOT_ACTIVE)
        PJ_LOG(4, SENDER, "transport_p2p_cb: failed to get stream statistics: %d", checked);

    tell_transport_about_call(ctx);
    if (ctx->state == kCallStateCallActive) {
        tone_playback_manager_check_expired(ctx->media.tones);
        // A failure here ends the round, so the connecting tone waits for a later one.
        if (const pj_status_t status = update_rates(&ctx->context))
            return status;
    }
    maybe_play_connecting_tone(ctx);
    return PJ_SUCCESS;
}

void send_batched_relay_latencies(ko_call_ctx* ctx, bool force)
{
    transport_latency_batch batch;
    if (!take_relay_latencies(&ctx->context, force, &batch))
        return;
    PJ_LOG(3, SENDER, "Sending %zu batched relay latencies (transaction-id=%d)", batch.count, batch.transaction_id);
    // Goes out only along with a batch, and ahead of it.
    send_flow_control_msg(ctx);
    make_and_send_relay_latency_msg(ctx, batch.transaction_id, batch.entries, batch.count,
                                    static_cast<ko_relay_latency_reason>(batch.report_type));
}
