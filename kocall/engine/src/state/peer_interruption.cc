/// Silences peers who talk elsewhere, and lets them in again.

#include "state/peer_interruption.h"

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/tone_playback.h>

#include "records/shown_jid.h"
#include "reports/call_reports.h"
#include "state/audio_video_switch.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"

namespace {

// Follows a peer that is interrupted by a phone call or comes back from one. The peer's state is
// recorded first, and from it follows whether all peers are away; that answer steers the speaker,
// the video that is sent and the report, before the application gets its event. With two peers,
// one interruption leaves the other to be heard and may play a tone, while the second silences the
// call and pauses the video.
constexpr char SENDER[] = "ko_call";
constexpr uint32_t MOST_CONNECTED_WITH_TONES = 8;

/// Who talks on the phone is not to be heard here.
void connect_peers_to_speaker(ko_call_ctx* ctx, bool all_interrupted, bool is_new_interruption)
{
    if (all_interrupted) {
        let_peers_be_heard(&ctx->context, false);
        return;
    }
    // Runs for a return as well as for an interruption that leaves somebody to talk to. Only the
    // latter plays the tone, and not with nine or more connected.
    let_peers_be_heard(&ctx->context, true);
    if (is_new_interruption && call_count_connected_participants(ctx) <= MOST_CONNECTED_WITH_TONES)
        tone_playback_manager_start_tone(ctx->media.tones, kToneTypeGroupCallEventShortTone);
}

void follow_with_video(ko_call_ctx* ctx, bool all_interrupted)
{
    if (!ctx->video.is_enabled)
        return;
    if (all_interrupted) {
        PJ_LOG(3, SENDER, "pause video transmission after peer is interrupted by phone call");
        pause_video_stream(&ctx->context, KO_VIDEO_PART_SENDING, false, kVideoStatePaused);
    } else {
        PJ_LOG(3, SENDER, "try to resume video transmission after peer is out of phone call");
        call_resume_video(&ctx->context, KO_VIDEO_PART_SENDING, false, kVideoStatePaused);
    }
}

}  // namespace

pj_status_t set_peer_interrupted(ko_call_ctx* ctx, const ko_jid* user, bool interrupted, int32_t interruption_type)
{
    constexpr int32_t NEW_SEGMENT = 1;

    PJ_LOG(4, SENDER, "ko_call_peer_call_interrupted '%.*s' = %d", SHOWN(user), interrupted);
    ko_call_participant* peer = is_call_ongoing(ctx) ? call_find_participant_in_call(ctx, user) : nullptr;
    const ko_call_participant* self = call_get_self(ctx);
    if (!peer || !self)
        return KO_ECALL_NOT_ACTIVE;
    const ko_call_watch call(ctx);
    // Turning the upgrade down may end the call, so the watch is asked before the peer is touched
    // again.
    if (interrupted)
        cancel_or_reject_video_upgrade(ctx);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        peer->info.is_interrupted = interrupted;
    }
    // Who is new is told once, mostly a moment before the own media begin.
    if (ctx->state != kCallStateCallActive)
        return KO_ECALL_NOT_ACTIVE;
    // The pause is noted even without a conference bridge; the speaker, the video and the event
    // come only with one.
    note_stream_pause(&ctx->context, peer->info.device_raw_jid, interrupted);
    if (!ctx->media.conf_bridge)
        return PJ_ENOTFOUND;

    // Asked after the peer's flag is set above, or the answer would be that of the moment before.
    const bool all_interrupted = call_all_peers_interrupted(ctx);
    connect_peers_to_speaker(ctx, all_interrupted, interrupted);
    follow_with_video(ctx, all_interrupted);
    if (all_interrupted && interruption_type == NEW_SEGMENT)
        prepare_ko_call_fieldstats(ctx, kReportSegmentChange);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    const ko_participant_flag_event event = {self->user_jid, interrupted};
    ko_call_send_event<KO_EVENT_INTERRUPTION_STATE_CHANGED>(ctx, &event);
    return PJ_SUCCESS;
}
