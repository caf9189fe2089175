/// Starts the media of a call.

#include "state/call_media.h"

#include <algorithm>

#include <ko/call_events.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/call_transports.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sound_device.h>

#include "reports/call_reports.h"
#include "signaling/message_makers.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Takes a call from known relays to running streams and the active state.
// start_transport_media_and_stream starts the transport, start_stream builds the streams that are
// missing, and mark_call_active begins the sound and changes the state. The first may be called
// again and again: it stops early while relays, a connection or the user's place in the group are
// wanting, and the later steps do nothing when their work is done. Steps on the way can end the
// call, so a ko_call_watch is made before them and asked before work goes on.
constexpr char SENDER[] = "ko_call_media";
constexpr char SIGNALING_SENDER[] = "ko_call_signaling";

// ---- streams ----

/// A call between two is connected as soon as its media begin.
void mark_both_sides_connected(ko_call_ctx* ctx)
{
    if (call_is_group(ctx))
        return;
    const pj_timestamp now = pj_now();
    for (ko_call_participant* participant : {call_get_self(ctx), call_get_peer_participant(ctx)}) {
        // Either side may not be there yet, and the other is still marked.
        if (!participant)
            continue;
        participant->info.state = kParticipantStateConnected;
        participant->connected_time = now;
    }
    // A high-water mark: it rises with the count just changed above and does not fall when someone
    // leaves.
    ctx->group.max_connected = std::max(ctx->group.max_connected, call_count_connected_participants(ctx));
}

/// Streams come and go by themselves: there is nothing to do only when all that the call should have are there.
bool are_all_streams_started(const ko_call_ctx* ctx)
{
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // Those who are not connected are passed over, so with nobody connected the answer is
        // true. start_stream therefore marks the two sides connected before it asks.
        if (!participant_is_connected(participant))
            continue;
        const participant_media& media = *participant->media;
        if (!media.audio_started)
            return false;
        if (call_has_video(ctx) && !media.vid_stream_slot[0].vid_stream)
            return false;
    }
    return true;
}

// The second slot counts only when two streams are in use; otherwise the first alone decides.
bool sends_video(const ko_call_participant* self, bool uses_two_streams)
{
    const participant_vid_stream_slot* slots = self->media->vid_stream_slot;
    return slots[0].vid_stream || (uses_two_streams && slots[1].vid_stream);
}

pj_status_t start_video(ko_call_ctx* ctx, const ko_call_watch& call)
{
    const ko_call_participant* self = call_get_self(ctx);
    if (!self)
        return pj_invalid_arg(PJ_EBUG);
    // Must be read before the streams are made. Afterwards the slot is filled, and a first start
    // would look like one that was sending already.
    const bool was_sending = sends_video(self, ctx->media.sfu_mode);
    const pj_status_t status = create_and_connect_video_stream(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS) {
        // A failure here is told to the application but is not returned, so start_stream's caller
        // still goes on to mark the call active.
        report_media_failure(ctx, kCallFatalStreamStartFailed, KO_EVENT_VIDEO_PORT_CREATE_FAILED);
        return call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;  // the voice goes on
    }
    // The message is saved when it would say nothing new. In a group with orientation 0 and video
    // enabled none is sent; with orientation 1 one is. Between two the orientation alone gives no
    // reason, only a state other than enabled.
    const bool has_news = (call_is_group(ctx) && self->info.video_orientation != 0) ||
                          self->info.video_state != kVideoStateEnabled;  // which the peers take for granted
    if (!was_sending && has_news)
        make_and_send_video_state_msg(ctx, self->info.video_state, self->device.video_orientation);
    return PJ_SUCCESS;
}

// The transport comes first, since the streams run over it, and audio comes before video. A failed
// transport or audio stream ends the work with its status, while a failed subscription or SRTP
// set-up is only logged.
pj_status_t create_streams(ko_call_ctx* ctx)
{
    const ko_call_watch call(ctx);
    ko_stopwatch start = {};
    ko_stopwatch_start(&start);
    if (const pj_status_t status = prepare_call_transport(&ctx->context)) {
        PJ_LOG(1, SENDER, "failed to prepare_call_transport, status: %d", status);
        ko_system_context_post_media_event(&ctx->context, KO_MEDIA_STREAM_ERROR, nullptr);
        // The event that was just posted may have ended the call, and then that is the answer
        // instead of the transport's status.
        return call.is_over() ? KO_ECALL_NOT_ACTIVE : status;
    }
    // Relays that can't be told now are told with their next binds.
    if (const pj_status_t status = schedule_and_send_simulcast_stream_subscription(&ctx->context))
        PJ_LOG(1, SENDER, "failed to make_and_send_simulcast_stream_subscription status %d", status);
    if (ctx->voip_params->media.sfu.enable_hbh_srtp) {
        if (const pj_status_t status = create_and_setup_hbh_srtp(&ctx->context))
            PJ_LOG(1, SENDER, "failed to create_and_setup_hbh_srtp, status: %d", status);
    }

    const pj_status_t status = create_and_connect_audio_stream(&ctx->context);
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "failed to create_and_connect_audio_stream, status: %d", status);
        return status;
    }
    {
        // Covers the transport and the audio stream, but not video, which starts after this.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.stream_start_ms = static_cast<int32_t>(ko_stopwatch_elapsed_ms(start));
    }
    return call_has_video(ctx) ? start_video(ctx, call) : PJ_SUCCESS;
}

// ---- the beginning of the conversation ----

/// This side has joined a call that others may be in already.
void note_joining(ko_call_ctx* ctx, ko_call_state previous_state)
{
    constexpr int32_t joined_tone = 0;
    ko_call_send_event<KO_EVENT_PLAY_CALL_TONE>(ctx, &joined_tone);
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->times.last_join = pj_now();
    }
    // Who waited alone in the call had joined before, so only a change from another state is
    // reported as entering.
    if (previous_state != kCallStateConnectedLonely)
        prepare_ko_joinable_call_fieldstats(ctx, kJoinableReportEntered);
}

}  // namespace

// Between two there is no list to wait for, so the answer is true at once.
bool has_joined(const ko_call_ctx* ctx)
{
    return !call_is_group(ctx) || participant_is_connected(call_get_self(ctx));
}

pj_status_t start_transport_media_and_stream(ko_call_ctx* ctx)
{
    // Not an error: the caller is told success and can come again when relays are known.
    if (ctx->relays.relays.count == 0) {
        PJ_LOG(3, SIGNALING_SENDER, "start_transport_media_and_stream no relays yet, do nothing");
        return PJ_SUCCESS;
    }
    if (const pj_status_t status = start_call_transport(&ctx->context)) {
        PJ_LOG(1, SIGNALING_SENDER, "pjmedia_transport_media_start error");
        report_setup_failure(ctx, KO_SETUP_ERROR_P2P_TRANSPORT_START_FAILED, KO_EVENT_P2P_TRANSPORT_START_FAILED);
        return status;
    }
    if (!ctx->media.is_relay_connected)
        return PJ_SUCCESS;  // the transport tells when it is
    if (!has_joined(ctx))
        return PJ_SUCCESS;  // the service's next list does

    const ko_call_watch call(ctx);
    if (const pj_status_t status = start_stream(ctx))
        return status;
    // start_stream can return success for a call that ended meanwhile, so its status alone is not
    // enough to mark the call active.
    if (call.is_over())
        return PJ_SUCCESS;
    PJ_LOG(4, SIGNALING_SENDER, "marking call active");
    mark_call_active(ctx);
    return PJ_SUCCESS;
}

pj_status_t start_stream(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    // Looked at under the mutex, since the call may have ended while this thread waited for it.
    if (!is_call_ongoing(ctx))
        return PJ_SUCCESS;
    const ko_call_watch call(ctx);
    ko_stopwatch start = {};
    ko_stopwatch_start(&start);
    // Has to come before the check below. That check skips whoever is not connected, so in a new
    // call between two it would find nothing missing and no streams would be made.
    mark_both_sides_connected(ctx);
    pj_status_t status = PJ_SUCCESS;
    if (are_all_streams_started(ctx))
        PJ_LOG(4, SENDER, "Stream already started, doing nothing");
    else
        status = create_streams(ctx);
    PJ_LOG(3, SENDER, "start_stream elapsed %u ms", ko_stopwatch_elapsed_ms(start));
    // Done also when the streams were there already or could not be made; only the end of the call
    // prevents it.
    if (!call.is_over())
        release_early_pictures(&ctx->context);
    return status;
}

pj_status_t init_audio_device_sampling_rates(ko_call_ctx* ctx, int32_t configured_rate)
{
    const ko_sampling_rates_callback get_rates = ko_call_engine().callbacks.sampling_rates;
    if (!get_rates) {
        PJ_LOG(1, SENDER, "init_audio_device_sampling_rates: sampling_rates_func is not registered");
        return PJ_EBUG;
    }
    constexpr int32_t CAPACITY = 20;
    int32_t rates[CAPACITY] = {};
    // Goes in as the room in the array and comes back as the number of rates written.
    int32_t count = CAPACITY;
    if (const pj_status_t status = get_rates(rates, &count, configured_rate)) {
        PJ_LOG(1, SENDER, "init_audio_device_sampling_rates: sampling_rates_func failed, status: %d", status);
        return status;
    }
    // The count comes from the application, so it is held to the array: 25 becomes 20, and -1
    // becomes 0.
    return set_audio_device_rates(&ctx->context, std::span(rates, std::clamp(count, 0, CAPACITY)));
}

// Gathers the state afresh each time, so callers change the call first and then call this. Own
// video counts as sent only in a video call, with self known and its video enabled.
void tell_transport_about_call(ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    const call_network_state state = {
        .is_video_call = ctx->video.is_enabled,
        .is_sending_video = ctx->video.is_enabled && self && self->info.video_state == kVideoStateEnabled,
        .connected_at = ctx->times.first_connect,
    };
    tell_network_about_call(&ctx->context, state);
}

void maybe_enable_webrtc_compatibility_markers(ko_call_ctx* ctx)
{
    if (!ctx->voip_params->enable_webrtc_compatibility || ctx->group.is_created_on_server)
        return;
    // The payload types are 111 for Opus, 102 for H.264 and 96 for VP8, all in RTP's dynamic range
    // of 96 to 127.
    ctx->media.pt_remap = {
        .enabled = true, .opus_pt = 0x6F, .h264_pt = 0x66, .vp8_pt = 0x60, .transport_seq_num_id = 13};
    tell_transport_about_call(ctx);
}

bool disable_webrtc_compatibility_markers(ko_call_ctx* ctx)
{
    if (!ctx->media.pt_remap.enabled)
        return false;
    // Clears the enabled flag too, so a second call returns false and the streams are not made
    // anew twice.
    ctx->media.pt_remap = {};
    tell_transport_about_call(ctx);
    return true;
}

void mark_call_active(ko_call_ctx* ctx)
{
    const ko_stream_mutex_guard lock;
    // Kept from before the change, because note_joining needs to know whether the user was waiting
    // alone.
    const ko_call_state previous_state = ctx->state;
    if (previous_state == kCallStateCallActive || !is_call_ongoing(ctx))
        return;
    const ko_call_watch call(ctx);
    begin_sound(&ctx->context);
    if (ctx->video.is_enabled)
        minimize_video_preview(ctx);
    // Sound and preview come before the new state. If one of them ended the call, it must not be
    // set to active again.
    if (!call.is_over())
        change_call_state(ctx, kCallStateCallActive);
    if (call.is_over())
        return;
    tell_transport_about_call(ctx);

    PJ_LOG(3, SENDER, "Call is now active, total setup time: %.3f secs",
           pj_elapsed_msec(&ctx->times.call_start, &ctx->times.last_active_start) / 1000.0);
    // Only for a callee in a group; a caller and a call between two get no joining tone or report.
    if (!ctx->is_caller && call_is_group(ctx))
        note_joining(ctx, previous_state);
}
