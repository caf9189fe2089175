/// What happens to all streams of a call together.

#include <pjmedia/call_streams.h>

#include <ko/call_status.h>
#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/conference.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

namespace {

// Prepares, renews and ends the media of a call, for all streams or for one participant.
// start_media_support sets up what the streams rest on, and begin_sound then resets the
// measurements and starts the rate control of the own sound. The streams are created and taken
// apart by functions of the media interface; the code here settles the order and what happens
// after a failure. Most steps first look whether the stream or transport they need is there.
// Objects that last for the call, such as the rate controls, come from the call's memory pool.
constexpr char SENDER[] = "ko_call_media";

}  // namespace

// ---- a call begins and ends ----

pj_status_t start_media_support(ko_system_context* context)
{
    pj_pool_t* pool = ko_system_context_get_call_pool(context);
    // The steps depend on early returns: a failure ends the preparation, and what was set up
    // before it is not undone here.
    if (const pj_status_t status = pjmedia_rtcp_registrar_init(pool)) {
        PJ_LOG(1, SENDER, "pjmedia_rtcp_registrar_init error: %d", status);
        return status;
    }
    if (const pj_status_t status = hbh_srtp_relay_init(pool, &media_of(context).hbh_relay)) {
        PJ_LOG(1, SENDER, "init_hbh_srtp_states error: %d", status);
        return status;
    }
    // The threads belong to the endpoint of the shared media context, not to this call. They start
    // last, once the two states above are ready.
    if (const pj_status_t status = pjmedia_endpt_start_threads(ko_global_media_context_get_endpt())) {
        PJ_LOG(1, SENDER, "ko_media_init_local_state error: %d", status);
        return pj_invalid_arg(status);
    }
    return PJ_SUCCESS;
}

void begin_sound(ko_system_context* context)
{
    constexpr uint32_t RTCP_INTERVAL_MS = 1000;
    call_media_state& media = media_of(context);
    // Without an own audio stream only the rate control and the interval are skipped; the counters
    // below are still reset.
    if (pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context)) {
        ko_rate_control_init(context, stream, media.pt_remap.enabled);
        pjmedia_stream_set_rtcp_interval(stream, RTCP_INTERVAL_MS);
    }
    if (media.ts_logger)
        aud_bitrate_controller_set_ts_logger(context, media.ts_logger);
    // Counters, sound device health and mixing statistics start anew, so that figures from before
    // do not count towards this sound.
    media.callback_counters.clear();
    if (media.snd_port)
        pjmedia_snd_port_reset_health(media.snd_port);
    if (media.conf_bridge)
        pjmedia_conf_reset_mix_stats(media.conf_bridge);
}

void destroy_streams(ko_system_context* context)
{
    // Video goes first and only in a video call; sound is taken apart in either case.
    if (ko_system_context_is_video_call(context))
        disconnect_and_destroy_video_stream(context, false);
    disconnect_and_destroy_audio_stream(context);
}

pj_status_t recreate_and_connect_audio_stream(ko_system_context* context)
{
    // Held until the function returns, by whichever way, so that others who take this mutex do not
    // see the gap between the old stream and the new one.
    const ko_stream_mutex_guard lock;
    // Made before the old stream is destroyed, so that an end of the call during that step is
    // noticed.
    const ko_call_watch call(context->call_ctx);
    if (const pj_status_t status = disconnect_and_destroy_audio_stream(context)) {
        PJ_LOG(1, SENDER,
               "recreate_and_connect_audio_stream Exit with status %d, failed to destroy_and_disconnect_audio_stream",
               status);
        return status;
    }
    // Keeps a finished call from getting a new stream. The old one is already gone by then.
    if (call.is_over())
        return KO_ECALL_NOT_ACTIVE;
    if (const pj_status_t status = create_and_connect_audio_stream(context)) {
        PJ_LOG(1, SENDER,
               "recreate_and_connect_audio_stream Exit with status %d, failed to create_and_connect_audio_stream",
               status);
        return status;
    }
    PJ_LOG(3, SENDER, "recreate_and_connect_audio_stream Exit");
    return PJ_SUCCESS;
}

void send_rtcp_byes(ko_system_context* context, bool is_setup_error)
{
    // A single packet can get lost on the way and is not confirmed, so repeating the bye makes it
    // more likely that one arrives.
    constexpr int RTCP_BYES = 3;
    pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context);
    if (!stream)
        return;
    PJ_LOG(4, SENDER, "Sending RTCP bye %d time(s) to notify call terminated", RTCP_BYES);
    for (int i = 0; i < RTCP_BYES; i++)
        pjmedia_stream_send_rtcp_bye(stream, is_setup_error ? "KO_CALL_SETUP_ERROR" : "KO_CALL_TERMINATED");
}

bool has_peer_said_bye(ko_system_context* context, bool* is_setup_error)
{
    const pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context);
    // Without an own audio stream the answer is false and is_setup_error is not written, so a
    // caller should read it only after true.
    return stream && rtcp_bye_ko_call_terminated(stream, is_setup_error);
}

// ---- meanwhile ----

pj_status_t mute_own_voice(ko_system_context* context, bool is_muted)
{
    pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context);
    // Succeeds without a stream, but the wish is not stored here: a stream created later is not
    // muted by this call.
    if (!stream)
        return PJ_SUCCESS;
    return is_muted ? pjmedia_stream_mute(stream) : pjmedia_stream_unmute(stream);
}

// ---- one participant ----

pj_status_t create_own_rate_controls(ko_system_context* context, participant_media* self)
{
    pj_pool_t* pool = ko_system_context_get_call_pool(context);
    for (int32_t i = 0; i < KO_VIDEO_STREAMS; i++) {
        participant_vid_stream_slot& slot = self->vid_stream_slot[i];
        if (const pj_status_t status = ko_vid_rate_control_create(pool, i, &slot.rate_control)) {
            PJ_LOG(1, SENDER, "ko_vid_rate_control_create error: %d", status);
            return pj_invalid_arg(status);
        }
        // Points into the rate control of the same slot, so it is valid only as long as that
        // object and has to be set again if the object is replaced.
        slot.rc_params = &vrc_get_config(slot.rate_control);
    }
    const ko_call_info_view call = call_info_of(context);
    // Comes after the loop, because the quality manager is given the participant whose slots have
    // just been filled. With the setting off there is none, and that counts as success.
    return call.enable_vqm ? ko_vid_quality_manager_create(pool, params_of(context), self, &media_of(context).vqm)
                           : PJ_SUCCESS;
}

void end_participant_media(ko_system_context* context, const ko_participant_snapshot& participant, bool forgets_keys)
{
    const call_media_state& media = media_of(context);
    // With forgets_keys false the keys of this participant stay in the SRTP transport, while the
    // streams below go in either case.
    if (media.transport_srtp && forgets_keys)
        pjmedia_transport_srtp_remove(media.transport_srtp, participant.jid_text);
    disconnect_video_streams_for_participant(context, participant, true);
    disconnect_and_destroy_audio_stream_for_participant(context, participant);
}

int32_t get_voice_level(const participant_media& media)
{
    return media.audio_stream ? pjmedia_stream_get_audio_level(media.audio_stream) : 0;
}

const pjmedia_port* get_voice_port(const participant_media& media)
{
    // Stays null without an audio stream, so callers have to be ready for that.
    pjmedia_port* port = nullptr;
    if (media.audio_stream)
        pjmedia_stream_get_port(media.audio_stream, &port);
    return port;
}

void participant_snapshot_set_scheduled_stream(const ko_participant_snapshot& peer, int32_t stream_id)
{
    // Only a peer can have a scheduled stream. An invalid snapshot or the own one is turned away
    // before its media is touched.
    if (!peer.valid || peer.is_self) {
        pj_invalid_arg();
        return;
    }
    peer.media->scheduled_stream_id = stream_id;
    // The flag is true for -1 alone: 0 or 1 clears it. The number above is stored even if there is
    // no stream to tell yet.
    if (pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream)
        pjmedia_vid_stream_set_rtcp_remote_flag(stream, stream_id == -1);
}

// ---- keys ----

void note_rekey_time(ko_system_context* context, uint32_t msec)
{
    if (pjmedia_transport* transport = media_of(context).transport_srtp)
        pjmedia_transport_srtp_log_event(transport, TRANSPORT_SRTP_REKEY_TIME, pj_now(), static_cast<int32_t>(msec),
                                         false);
}

void release_old_keys(ko_system_context* context)
{
    // Without an SRTP transport there are no older contexts to let go.
    if (pjmedia_transport* transport = media_of(context).transport_srtp)
        srtp_release_old_contexts(transport);
}
