/// The video streams of a call: one for the own pictures, or two in some group calls, and one for each peer's.

#include <algorithm>
#include <utility>

#include <ko/participant_list.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>
#include <pjmedia/event.h>
#include <pjmedia/hbh_srtp_relay.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/media_workers.h>
#include <pjmedia/participant_bwe.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/stream.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>

#include "audio_stream_info.h"
#include "carried_statistics.h"
#include "stream_events.h"
#include "stream_steps.h"
#include "video_pauses.h"
#include "video_ports.h"
#include "video_stream_info.h"

namespace {

// Creates, updates and removes the video streams in the participants' slots, and keeps their
// ports, RTCP sessions and event subscriptions in step. A new stream is created, equipped with its
// sessions, started and connected to its port; remove_video undoes this and also copes with
// streams that got only part of the way. The own streams have to exist before the peers', whose
// RTCP sessions are shared with them. Changes are made under the stream mutex. Since a call can
// end during a step, a ko_call_watch is asked before call or participant data is used again.
constexpr char SENDER[] = "media_api";

// Outside SFU mode the flag in the slot is ignored and just stream 0 is made.
bool is_wanted(ko_system_context* context, const participant_media& media, int32_t stream_id)
{
    return media_of(context).sfu_mode ? media.vid_stream_slot[stream_id].is_wanted : stream_id == 0;
}

// ---- RTCP: both streams of a peer's session are his and the own one that he gets ----

int32_t session_index(ko_system_context* context, const participant_media& peer)
{
    // An index not yet known, such as -1, becomes 0, and one that is too high becomes the last
    // stream. Outside SFU mode there is one own stream, so 0 is right for everyone.
    return media_of(context).sfu_mode ? std::clamp(peer.rx_stream_index, 0, KO_VIDEO_STREAMS - 1) : 0;
}

// Needs a peer's stream that already has its session at index 0, because that session is shared
// with the own stream. Fails with PJ_ENOTFOUND if the own stream is missing, which is why
// create_all makes it first.
pj_status_t associate_own_stream(ko_system_context* context, const ko_participant_snapshot& peer,
                                 pjmedia_vid_stream* stream)
{
    const int32_t index = session_index(context, *peer.media);
    pjmedia_vid_stream* own = self_of(context).media->vid_stream_slot[index].vid_stream;
    if (!own) {
        PJ_LOG(1, SENDER, "No local video stream");
        return PJ_ENOTFOUND;
    }
    // The peer's name is the key. Asking twice is harmless, so both a new own stream and a new
    // peer stream can go through here.
    if (pjmedia_vid_stream_find_rtcp_session(own, peer.jid_text) >= 0)
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "associate peer rtcp session %d to encoding stream %d for participant %s", index, index,
           peer.log_text);
    return pjmedia_vid_stream_associate_rtcp_session(own, pjmedia_vid_stream_get_rtcp_session(stream, 0), stream);
}

pj_status_t register_video_rtcp_session(ko_system_context* context, const ko_participant_snapshot& peer,
                                        pjmedia_vid_stream* stream)
{
    pjmedia_rtcp_setting setting;
    pjmedia_vid_stream_get_rtcp_setting(stream, &setting);
    pjmedia_rtcp_session* session = nullptr;
    // The session is kept under the index of the own stream that the peer gets. It is given to the
    // peer's stream first, as associate_own_stream reads it back from there.
    if (const pj_status_t status =
            pjmedia_rtcp_registrar_register(&setting, false, session_index(context, *peer.media), &session)) {
        PJ_LOG(1, SENDER, "Error registering RTCP session: %d", status);
        return status;
    }
    if (const pj_status_t status = pjmedia_vid_stream_associate_rtcp_session(stream, session, nullptr)) {
        PJ_LOG(1, SENDER, "Error associating RTCP session for participant %s: %d", peer.log_text, status);
        return status;
    }
    const pj_status_t status = associate_own_stream(context, peer, stream);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error associating RTCP session to local participant: %d", status);
    return status;
}

/// An own stream that was made anew takes part in the sessions that there are.
pj_status_t join_rtcp_sessions(ko_system_context* context)
{
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        pjmedia_vid_stream* stream = peer.is_self ? nullptr : peer.media->vid_stream_slot[0].vid_stream;
        // Peers without a stream or a session are passed over. They join through
        // register_video_rtcp_session once their own stream is equipped.
        if (!stream || pjmedia_vid_stream_get_rtcp_session_count(stream) == 0)
            continue;
        if (const pj_status_t status = associate_own_stream(context, peer, stream))
            return status;
    }
    return PJ_SUCCESS;
}

/// All of them, so that nobody uses one whose other stream is gone. The own stream's first: it says goodbye.
void take_rtcp_sessions(ko_system_context* context, const ko_participant_snapshot& participant,
                        pjmedia_vid_stream* stream)
{
    if (participant.is_self) {
        // Takes session 0 again and again, as the next one moves up after each removal. A failed
        // removal must end the loop, since the count would not fall and it would never finish.
        while (pjmedia_vid_stream_get_rtcp_session_count(stream) > 0) {
            const char* peer = pjmedia_vid_stream_get_rtcp_session(stream, 0)->peer_name;
            if (pjmedia_vid_stream_dissociate_rtcp_session(stream, peer) != PJ_SUCCESS)
                return;
        }
        return;
    }
    const ko_participant_snapshot self = self_of(context);
    // Looks through all own streams rather than at session_index, because the peer's
    // rx_stream_index may have changed since the session was shared.
    for (int32_t id = 0; self.valid && id < KO_VIDEO_STREAMS; id++) {
        if (pjmedia_vid_stream* own = self.media->vid_stream_slot[id].vid_stream)
            pjmedia_vid_stream_dissociate_rtcp_session(own, participant.jid_text);
    }
    pjmedia_vid_stream_dissociate_rtcp_session(stream, participant.jid_text);
}

// ---- taking a stream apart ----

/// Also for streams that were only half made.
void remove_video(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id,
                  bool destroys_ports)
{
    PJ_LOG(4, SENDER, "disconnect_and_destroy_video_stream_for_participant %s enter: stream_%d", participant.log_text,
           stream_id);
    participant_vid_stream_slot& slot = participant.media->vid_stream_slot[stream_id];
    // Nobody is to find the stream any more.
    pjmedia_vid_stream* stream = std::exchange(slot.vid_stream, nullptr);
    // The own capture port is handled even if there is no stream. A peer's render port is left
    // alone when there is neither a stream to disconnect nor an order to destroy ports, so
    // removing an empty slot 1 does not disturb the picture from slot 0.
    if (participant.is_self) {
        disconnect_and_destroy_vid_capture_port(context, &slot, destroys_ports);
    } else if (stream || destroys_ports) {
        disconnect_and_destroy_vid_render_port(context, participant, destroys_ports);
    }
    // A stream that was never made has no sessions, subscriptions or statistics to clean up.
    if (!stream)
        return;
    pjmedia_vid_stream_pause_with_type(stream, kVidPauseTypeCall);
    // Has to happen while the stream still exists. What is carried over in the slot is handed to
    // the next stream by set_knowledge.
    carry_video_statistics(ko_system_context_get_call_pool(context), &slot, stream);
    take_rtcp_sessions(context, participant, stream);
    if (participant.is_self)
        hbh_srtp_fb_unsubscribe(participant.ssrcs->video[stream_id].media);
    // Must come before the stream is destroyed, or an event could still be delivered for a stream
    // that is gone.
    pjmedia_event_unsubscribe(nullptr, video_stream_event_cb, context->call_ctx, stream);
    // The peer may be on its way to the other own stream: the session is still with the former one.
    for (int32_t id = 0; !participant.is_self && id < KO_VIDEO_STREAMS; id++)
        pjmedia_rtcp_registrar_unregister(false, participant.jid_text, id);
    // Last, when slot, ports, sessions and events no longer refer to the stream.
    pjmedia_vid_stream_destroy(stream);
    PJ_LOG(4, SENDER, "disconnect_and_destroy_video_stream_for_participant stopped and destroyed vid_stream_%d for %s",
           stream_id, participant.log_text);
}

// ---- making a stream ----

ko_call_setup_error_type setup_error_of(pj_status_t status)
{
    // Tells a missing encoder and a missing decoder apart from all other failures, which count as
    // a stream that could not be created.
    if (status == PJMEDIA_CODEC_EENCCREATE)
        return KO_SETUP_ERROR_VIDEO_ENCODER_MISSING;
    return status == PJMEDIA_CODEC_EDECCREATE ? KO_SETUP_ERROR_VIDEO_DECODER_MISSING
                                              : KO_SETUP_ERROR_VIDEO_STREAM_CREATE_FAILED;
}

pj_status_t create_stream(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id)
{
    // The settings are worked out anew on each try. That is how a second try after
    // fall_back_to_vp8 picks up the changed mask.
    pjmedia_vid_stream_info info;
    if (const pj_status_t status = setup_video_stream_info(context, participant, stream_id, &info))
        return status;
    return pjmedia_vid_stream_create(ko_global_media_context_get_endpt(), nullptr, info,
                                     media_of(context).transport_top,
                                     &participant.media->vid_stream_slot[stream_id].vid_stream);
}

/// A device without H.264 takes VP8.
pj_status_t create_stream_or_fall_back(ko_system_context* context, const ko_participant_snapshot& participant,
                                       int32_t stream_id)
{
    const pj_status_t status = create_stream(context, participant, stream_id);
    if (status == PJ_SUCCESS)
        return status;
    ko_system_context_set_setup_error_type(context, setup_error_of(status));
    call_media_state& media = media_of(context);
    const ko_call_info_view call = call_info_of(context);
    // A second try makes sense only if H.264 was on offer, the call has not fallen back yet and
    // the fallback is allowed. Besides that, either the call permits VP8 or the peer is known to
    // have it. Otherwise the first error is returned.
    if (media.codec_scheme == kVideoCodecSchemeVPX || !(media.codec_mask & KO_VIDEO_CODEC_H264) ||
        !media.vp8_fallback_allowed || !(call.allow_vp8_fallback || media.peer_has_vp8))
        return status;
    PJ_LOG(3, SENDER, "create_video_stream_for_participant switching to VP8");
    fall_back_to_vp8(&media);
    // Tried once more and no further: the scheme is VPX by now, and this result is final.
    return create_stream(context, participant, stream_id);
}

/// Only where the server of a group call takes part.
pj_status_t associate_media_control(ko_system_context* context, pjmedia_vid_stream* stream)
{
    ko_trov_mcs* session = find_media_control(context);
    // No session is the normal case outside server calls and counts as success.
    if (!session)
        return PJ_SUCCESS;
    const pj_status_t status = pjmedia_vid_stream_associate_trov_media_control_session(stream, session);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "pjmedia_vid_stream_associate_trov_media_control_session failed");
    return status;
}

// Runs between creating and starting, so that sessions, feedback and events are in place before
// the first packet. If a step fails, give_up removes whatever was attached before it.
pj_status_t equip_stream(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id)
{
    pjmedia_vid_stream* stream = participant.media->vid_stream_slot[stream_id].vid_stream;
    if (const pj_status_t status = associate_media_control(context, stream))
        return status;
    pjmedia_vid_stream_set_tfb(stream, media_of(context).tfb_received, media_of(context).tfb_sent);
    if (participant.is_self) {
        // Keyed by the own stream's media SSRC. remove_video unsubscribes with the same SSRC.
        hbh_srtp_fb_subscribe(participant.ssrcs->video[stream_id].media, stream);
    } else {
        participant_snapshot_reset_rx_simulcast_index(participant, participant.media->rx_stream_index);
    }
    // The own stream joins the sessions of peers that are already there, while a peer's stream
    // brings a new one. Whichever is made later completes the link.
    const pj_status_t status =
        participant.is_self ? join_rtcp_sessions(context) : register_video_rtcp_session(context, participant, stream);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Error associating video RTCP session: %d", status);
        return status;
    }
    return pjmedia_event_subscribe(nullptr, video_stream_event_cb, context->call_ctx, stream);
}

/// Without a camera the others are still seen: the set-up error is kept, and the call goes on.
pj_status_t connect_stream(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id)
{
    pjmedia_vid_stream* stream = participant.media->vid_stream_slot[stream_id].vid_stream;
    if (const pj_status_t status = pjmedia_vid_stream_start(stream)) {
        PJ_LOG(1, SENDER, "connect_video_stream_for_participant pjmedia_vid_stream_start failed for %s: %d",
               participant.log_text, status);
        return status;
    }
    // The result of the capture port is not looked at, whereas a failed render port makes the
    // whole stream fail and be removed.
    if (participant.is_self)
        connect_capture_port(context, participant, stream_id);
    else if (const pj_status_t status = connect_render_port(context, participant, stream_id))
        return status;
    return report_media_event(context, KO_MEDIA_VIDEO_PORT_CREATED, participant_snapshot_get_jid_str(participant),
                              PJ_SUCCESS);
}

/// A half-made stream would be in the way of the next try.
pj_status_t give_up(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id,
                    pj_status_t status)
{
    // Created before the removal, during which the call may end. In that case no event is
    // reported, and the caller learns that the call is over.
    const ko_call_watch watch(context->call_ctx);
    remove_video(context, participant, stream_id, false);
    return watch.is_over() ? KO_ECALL_NOT_ACTIVE
                           : report_media_event(context, KO_MEDIA_VIDEO_STREAM_CREATE_ERROR, nullptr, status);
}

pj_status_t create_and_connect_stream(ko_system_context* context, const ko_participant_snapshot& participant,
                                      int32_t stream_id)
{
    call_media_state& media = media_of(context);
    // Comes before any stream exists, so on failure there is nothing to remove and give_up is not
    // needed.
    if (const pj_status_t status = call_create_or_update_srtp_context_for_participant(context, participant)) {
        PJ_LOG(1, SENDER, "Error creating srtp context: %d", status);
        return report_media_event(context, KO_MEDIA_STREAM_ERROR, nullptr, status);
    }
    pj_status_t status = create_stream_or_fall_back(context, participant, stream_id);
    // Remembers the scheme that the own video began with. Once it is set, streams made later, for
    // instance after a fallback to VP8, don't change it.
    if (participant.is_self && media.initial_codec_scheme == kVideoCodecSchemeNone)
        media.initial_codec_scheme =
            pjmedia_vid_stream_get_encoded_scheme(participant.media->vid_stream_slot[stream_id].vid_stream);
    if (status == PJ_SUCCESS)
        status = equip_stream(context, participant, stream_id);
    if (status == PJ_SUCCESS) {
        // The count of peers without video is kept with the own participant, so for a peer's
        // stream 0 is passed.
        const size_t without_video = participant.is_self ? participant.media->peers_video_disabled : 0;
        update_audio_piggyback_video_state(context, participant.media, participant.is_self, without_video);
        status = connect_stream(context, participant, stream_id);
    }
    // The call is gone, and with it the participant's data, so neither the log line nor give_up
    // may touch it.
    if (status == KO_ECALL_NOT_ACTIVE)
        return status;
    PJ_LOG(4, SENDER, "create_video_stream_for_participant %s stream_%d exit, status %d", participant.log_text,
           stream_id, status);
    if (status == PJ_SUCCESS)
        return status;
    return give_up(context, participant, stream_id, status);
}

// ---- a stream that runs already ----

bool fits_codec_scheme(const pjmedia_vid_stream_info& info, ko_video_codec_scheme scheme)
{
    // A hybrid stream can do either family by itself and may stay when the call settles on one. It
    // does not work the other way round: a VPX stream does not fit a call that is now VPXH26X and
    // is replaced.
    const bool is_part = scheme == kVideoCodecSchemeH26X || scheme == kVideoCodecSchemeVPX;
    return info.codec_scheme == scheme || (info.codec_scheme == kVideoCodecSchemeVPXH26X && is_part);
}

// old must be copied before the update, since the simulcast change is found by comparing it with
// the new settings.
pj_status_t update_running_stream(ko_system_context* context, const ko_participant_snapshot& participant,
                                  int32_t stream_id, const pjmedia_vid_stream_info& old)
{
    // The codec is left out on purpose: refresh_video_stream_info leaves those fields blank, and
    // passing them on would wipe the settings that the stream runs with.
    constexpr uint32_t PARTS = PJMEDIA_VID_STREAM_UPDATE_GROUP | PJMEDIA_VID_STREAM_UPDATE_MTU |
                               PJMEDIA_VID_STREAM_UPDATE_SFU | PJMEDIA_VID_STREAM_UPDATE_SSRCS |
                               PJMEDIA_VID_STREAM_UPDATE_SIMULCAST | PJMEDIA_VID_STREAM_UPDATE_FEEDBACK |
                               PJMEDIA_VID_STREAM_UPDATE_REQUESTS;
    pjmedia_vid_stream* stream = participant.media->vid_stream_slot[stream_id].vid_stream;
    pjmedia_vid_stream_info info;
    if (const pj_status_t status = refresh_video_stream_info(context, participant, stream_id, &info))
        return status;
    pjmedia_vid_stream_update_info(stream, info, PARTS);
    if (const pj_status_t status = associate_media_control(context, stream))
        return status;
    // Upgrade and downgrade run only on a real change, so repeated updates with the same setting
    // don't disturb the stream.
    if (info.simulcast == old.simulcast)
        return PJ_SUCCESS;
    return info.simulcast ? pjmedia_vid_stream_handle_simulcast_upgrade(stream)
                          : pjmedia_vid_stream_handle_simulcast_downgrade(stream);
}

pj_status_t create_or_update_stream(ko_system_context* context, const ko_participant_snapshot& participant,
                                    int32_t stream_id)
{
    pjmedia_vid_stream* stream = participant.media->vid_stream_slot[stream_id].vid_stream;
    if (stream) {
        const ko_video_codec_scheme scheme = media_of(context).codec_scheme;
        pjmedia_vid_stream_info old;
        pjmedia_vid_stream_copy_info(stream, &old);
        if (fits_codec_scheme(old, scheme))
            return update_running_stream(context, participant, stream_id, old);
        PJ_LOG(4, SENDER, "create_video_stream_for_participant %s, new codec type %s, old codec type %s",
               participant.log_text, ko_video_codec_scheme_name(scheme), ko_video_codec_scheme_name(old.codec_scheme));
        // The watch is set up before the workers are paused, because the call may end during the
        // pause as well as during the removal. That is why it is asked both before and after
        // remove_video.
        const ko_call_watch watch(context->call_ctx);
        const media_workers_pause pause(context, KEEPS_API_MUTEX);
        if (!watch.is_over())
            remove_video(context, participant, stream_id, false);
        if (watch.is_over())
            return KO_ECALL_NOT_ACTIVE;
    }
    return create_and_connect_stream(context, participant, stream_id);
}

/// A camera that was off before stays so.
void keep_pauses(const ko_participant_snapshot& participant)
{
    // Streams made just now don't know about an earlier pause. It is applied again here: to
    // encoding for the own stream, to rendering for a peer's.
    if (!participant_snapshot_video_paused_or_stopped(participant))
        return;
    if (participant.is_self)
        pause_video_streams(participant, PJMEDIA_DIR_ENCODING);
    else
        set_peer_video_render_paused(participant, true);
}

/// The own stream comes first: the peers' sessions belong to it too.
pj_status_t create_all(ko_system_context* context)
{
    // Two passes over the same list. In a single one, a peer listed before the own participant
    // would find no own stream, and associate_own_stream would fail with PJ_ENOTFOUND.
    for (const bool is_self : {true, false}) {
        for (const ko_participant_snapshot& participant :
             ko_participants_of(ko_system_context_get_group_call(context))) {
            if (participant.is_self != is_self)
                continue;
            if (const pj_status_t status = create_and_connect_video_stream_for_participant(context, participant))
                return status;
        }
    }
    return PJ_SUCCESS;
}

void set_shaper_rate(ko_system_context* context, uint32_t bitrate)
{
    if (ko_traffic_shaper* shaper = media_of(context).traffic_shaper)
        ko_traffic_shaper_set_video_bitrate(shaper, static_cast<int32_t>(bitrate));
}

// Adds the running time to the total and forgets the capture device. If the stopwatch is not
// running the total stays, so a second call adds nothing.
void end_video_time(call_media_state* media)
{
    if (ko_stopwatch_is_running(media->video_start_time))
        ko_stopwatch_stop_add(&media->video_start_time, &media->video_active_time);
    media->capture_dev_id = PJMEDIA_VID_INVALID_DEV;
}

}  // namespace

pj_status_t create_and_connect_video_stream_for_participant(ko_system_context* context,
                                                            const ko_participant_snapshot& participant)
{
    // The caller has to hold the stream mutex and the transports must exist. Both are treated as
    // mistakes of the caller, not as states to wait for.
    if (!media_of(context).transport_top || !ko_system_context_stream_mutex_is_held())
        return pj_invalid_arg(PJ_EBUG);
    // Someone who has not connected yet is no error, so create_all goes on with the next
    // participant.
    if (!participant.valid || !participant.is_connected)
        return PJ_SUCCESS;
    const ko_call_watch watch(context->call_ctx);
    for (int32_t stream_id = 0; stream_id < KO_VIDEO_STREAMS; stream_id++) {
        if (!is_wanted(context, *participant.media, stream_id))
            continue;
        const pj_status_t status = create_or_update_stream(context, participant, stream_id);
        // Asked before the status, because after the end of the call neither the status nor the
        // participant's data means anything.
        if (watch.is_over())
            return KO_ECALL_NOT_ACTIVE;
        if (status != PJ_SUCCESS)
            return status;
    }
    keep_pauses(participant);
    // A peer's picture is scaled by how the own device is held, so the orientation comes from a
    // fresh snapshot of the own participant.
    if (const ko_participant_snapshot self = self_of(context); !participant.is_self && self.valid)
        set_render_scale_type_for_participant(context, participant, self.orientation);
    return PJ_SUCCESS;
}

// May be called again while video runs: fitting streams are updated in place, and the stopwatch is
// not started anew. If one participant fails, the rest are not tried and the streams made so far
// stay.
pj_status_t create_and_connect_video_stream(ko_system_context* context)
{
    pj_timestamp start;
    pj_get_timestamp(&start);
    const ko_stream_mutex_guard lock;
    call_media_state& media = media_of(context);
    if (!media.transport_top) {
        PJ_LOG(4, SENDER, "There are no transports yet: streams come with them");
        return PJ_SUCCESS;
    }
    if (const pj_status_t status = create_all(context))
        return status;
    if (!ko_stopwatch_is_running(media.video_start_time))
        ko_stopwatch_start(&media.video_start_time);
    // Sets the shaper going again after disconnect_and_destroy_video_stream has put it to 0. The
    // rate of own stream 0 is used.
    set_shaper_rate(context, ko_get_fast_ramp_initial_bitrate(context, 0));

    pj_timestamp end;
    pj_get_timestamp(&end);
    PJ_LOG(4, SENDER, "create_and_connect_video_stream elapsed %u ms", pj_elapsed_msec(&start, &end));
    return PJ_SUCCESS;
}

pj_status_t disconnect_video_streams_for_participant(ko_system_context* context,
                                                     const ko_participant_snapshot& participant, bool destroys_ports)
{
    // Unlike the transports for creating, only the mutex is required here: streams must be
    // removable in any state.
    if (!ko_system_context_stream_mutex_is_held())
        return PJ_EBUG;
    if (!participant.valid)
        return PJ_SUCCESS;
    // Who ends the call takes both away.
    const bool is_end = ko_system_context_is_call_ending(context);
    const ko_call_watch watch(context->call_ctx);
    for (int32_t stream_id = 0; stream_id < KO_VIDEO_STREAMS; stream_id++) {
        remove_video(context, participant, stream_id, destroys_ports);
        // If the call was already ending at the start, an ended call is expected and must not stop
        // the loop, or the second stream would be left behind. If it ends unexpectedly, the
        // participant may not be touched again.
        if (!is_end && watch.is_over())
            return KO_ECALL_NOT_ACTIVE;
    }
    // Audio packets must not go on speaking for a video stream that no longer exists.
    if (participant.media->audio_stream)
        pjmedia_stream_piggyback_set_video_enabled(participant.media->audio_stream, false);
    return PJ_SUCCESS;
}

// With end_of_video the ports go too and the video time is closed. Without it, ports and stopwatch
// are kept, so that create_and_connect_video_stream can follow at once.
pj_status_t disconnect_and_destroy_video_stream(ko_system_context* context, bool end_of_video)
{
    // Declared before the lock, so on return the mutex is released first and the workers go on
    // after that.
    const media_workers_pause pause(context, KEEPS_API_MUTEX);
    const ko_stream_mutex_guard lock;
    PJ_LOG(4, SENDER, "disconnect_and_destroy_video_stream ENTER");
    if (!self_of(context).valid)
        return pj_invalid_arg();
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        const pj_status_t status = disconnect_video_streams_for_participant(context, participant, end_of_video);
        // Only the end of the call stops the loop, as the participant list is not to be walked any
        // further then. Other errors are passed over, so one participant can't keep the rest from
        // being removed.
        if (status == KO_ECALL_NOT_ACTIVE)
            return status;
    }
    set_shaper_rate(context, 0);
    if (end_of_video)
        end_video_time(&media_of(context));
    PJ_LOG(4, SENDER, "disconnect_and_destroy_video_stream EXIT with status %d, video_active_time %u", PJ_SUCCESS,
           media_of(context).video_active_time);
    return PJ_SUCCESS;
}

void destroy_all_unused_vid_streams(ko_system_context* context)
{
    PJ_LOG(4, SENDER, "%s start", "destroy_all_unused_vid_streams");
    const ko_call_watch watch(context->call_ctx);
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        for (int32_t stream_id = 0; stream_id < KO_VIDEO_STREAMS; stream_id++) {
            const participant_vid_stream_slot& slot = participant.media->vid_stream_slot[stream_id];
            // Empty slots are skipped before the workers are paused, so a call with nothing to
            // remove is not interrupted.
            if (slot.is_wanted || !slot.vid_stream)
                continue;
            PJ_LOG(4, SENDER, "%s: vid_stream_%d is not needed, disconnect and destroy it",
                   "destroy_all_unused_vid_streams", stream_id);
            // Paused for each stream on its own. The call may end meanwhile, hence the question
            // before the stream is touched and again before the loop goes on.
            const media_workers_pause pause(context, KEEPS_API_MUTEX);
            if (!watch.is_over())
                remove_video(context, participant, stream_id, false);
            if (watch.is_over())
                return;
        }
    }
    PJ_LOG(4, SENDER, "%s finish", "destroy_all_unused_vid_streams");
}

// ---- other codecs ----

pj_status_t restart_vid_stream_with_vpx(ko_system_context* context)
{
    // The two functions called for a restart take this guard again, so the mutex has to let its
    // holder lock it more than once. Holding it here keeps others out between removing and
    // creating.
    const ko_stream_mutex_guard lock;
    if (ko_system_context_is_call_ending(context))
        return PJ_SUCCESS;
    call_media_state& media = media_of(context);
    if (!media.vp8_fallback_allowed)
        return PJ_ENOTSUP;
    // Without streams there is nothing to restart. The scheme is left unchanged as well, so the
    // answer means that no fallback took place.
    if (call_get_streams_state(ko_system_context_get_group_call(context), true) == kStreamsStateNone) {
        PJ_LOG(3, SENDER, "restart_vid_stream_with_vpx do nothing because vid_stream is not setup yet");
        return PJ_EIGNORED;
    }
    if (media.codec_scheme == kVideoCodecSchemeVPX) {
        // Who came later doesn't know yet.
        const ko_participant_snapshot self = self_of(context);
        return ko_system_context_send_video_state(context, participant_snapshot_get_video_state(self),
                                                  self.orientation);
    }
    PJ_LOG(3, SENDER, "restart_vid_stream_with_vpx old scheme=%s", ko_video_codec_scheme_name(media.codec_scheme));
    // Must be read before fall_back_to_vp8 overwrites the scheme. Hybrid streams go on running:
    // fits_codec_scheme accepts them for VPX, so a later update does not replace them either.
    const bool switches_by_itself = media.codec_scheme == kVideoCodecSchemeVPXH26X;
    fall_back_to_vp8(&media);
    if (switches_by_itself) {
        PJ_LOG(3, SENDER, "restart_vid_stream_with_vpx update scheme to vpx in hybrid mode");
        return PJ_SUCCESS;
    }
    const ko_call_watch watch(context->call_ctx);
    // Passing false keeps the ports and lets the video time run on, since the video is only
    // interrupted. A failure here skips the creation, and its status is returned.
    pj_status_t status = disconnect_and_destroy_video_stream(context, false);
    if (status == PJ_SUCCESS)
        status = create_and_connect_video_stream(context);
    // If the call ended in between, no video state is sent, even when the status is PJ_SUCCESS.
    if (status != PJ_SUCCESS || watch.is_over())
        return status;
    // Taken anew, because the streams were replaced and the participant may have left in the
    // meantime.
    const ko_participant_snapshot self = self_of(context);
    if (!self.valid)
        return pj_invalid_arg();
    ko_system_context_refresh_capture_orientation(context);
    // It names the codec, too. A camera that is off stays off.
    return ko_system_context_send_video_state(context, participant_snapshot_get_video_state(self), self.orientation);
}
