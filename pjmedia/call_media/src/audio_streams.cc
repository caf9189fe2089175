/// The audio streams of a call: one for the own voice, and one for each peer's.

#include <algorithm>
#include <utility>

#include <ko/call_status.h>
#include <ko/callbacks.h>
#include <ko/participant_list.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_network.h>
#include <pjmedia/conference.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/hbh_srtp_relay.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_workers.h>
#include <pjmedia/participant_bwe.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_srtp.h>

#include "audio_stream_info.h"
#include "carried_statistics.h"
#include "stream_events.h"
#include "stream_steps.h"

namespace {

// Makes, updates, starts and takes apart the audio streams of a call's participants. The public
// entry points work under the stream mutex and go through snapshots of the participants; what has
// been reached so far is kept in participant_media (audio_stream, conf_slot, audio_created,
// audio_started), so a repeated call goes on from there. A new stream gets keys, estimators,
// settings, RTCP sessions and a bridge port before it is connected and started. Failures while it
// is being made lead back through the ordinary removal. Steps that may give up the mutex are
// followed by a check whether the call has ended meanwhile, and then KO_ECALL_NOT_ACTIVE goes up
// to the caller.
constexpr char SENDER[] = "media_api";

// ---- settings ----

/// The own voice travels under one's own SSRCs. The stream of a peer sends reports under them too.
void setup_audio_stream_ssrc(ko_system_context* context, const ko_participant_snapshot& participant,
                             pjmedia_stream_info* info)
{
    // For a peer the own participant has to be looked up, as its SSRCs are the sending ones here
    // too.
    const ko_participant_snapshot self = participant.is_self ? participant : self_of(context);
    // Without a valid own participant the sending SSRCs stay at their defaults, and the setup goes
    // on.
    info->tx_ssrc = self.valid ? self.ssrcs->audio : ko_ssrc_set{};
    // The own stream receives from nobody, so it gets an empty receiving set.
    info->rx_ssrc = participant.is_self ? ko_ssrc_set{} : participant.ssrcs->audio;
    PJ_LOG(4, SENDER, "%s: for participant = %d self = %d tx_ssrc = 0x%X, rx_ssrc = 0x%X", "setup_audio_stream_ssrc",
           participant.pid, participant.is_self, info->tx_ssrc.media, info->rx_ssrc.media);
}

// Both a new stream and an update of a running one take their settings from here, so a field added
// here reaches both. On failure the identity fields and SSRCs are not filled in, and the callers
// drop the whole struct.
pj_status_t make_stream_info(ko_system_context* context, const ko_participant_snapshot& participant,
                             pjmedia_stream_info* info)
{
    if (const pj_status_t status = setup_stream_info(context, *participant.media, info)) {
        PJ_LOG(1, SENDER, "Error: setup_stream_info, status: %d", status);
        return status;
    }
    info->dir = direction_of(participant);
    // The own stream goes by -1 and not by its pid; code that looks up a participant by this
    // number has to expect that.
    info->participant_id = participant.is_self ? -1 : participant.pid;
    pj_strncpy_status(info->peer_name, sizeof info->peer_name, participant.jid_text);
    pj_strncpy_status(info->log_name, sizeof info->log_name, participant.log_text);
    setup_audio_stream_ssrc(context, participant, info);
    return PJ_SUCCESS;
}

/// What streams that were there before, and estimators, know.
void set_knowledge(ko_system_context* context, const participant_media& media, pjmedia_stream_info* info)
{
    // Called for new streams, after the estimators were made: the pointers are copied as they are
    // at this moment. The stream does not own them, as remove_audio and destroy_fast_ramp destroy
    // them separately.
    const call_media_state& call = media_of(context);
    // The sequence numbers live in the participant's record and not in the stream, so they outlast
    // a stream that is destroyed and made again.
    std::ranges::copy(media.last_tx_audio_seq, info->last_tx_seq);
    info->receive_bwe = media.receive_bwe;
    info->fast_ramp = call.fast_ramp;
    std::copy_n(call.sender_bwe, KO_VIDEO_STREAMS, info->video_bwe);
    const initial_bandwidth bandwidth = find_initial_bandwidth(context);
    info->tells_initial_bandwidth = bandwidth.is_told;
    info->initial_uplink = bandwidth.uplink;
    info->initial_downlink = bandwidth.downlink;
}

// ---- RTCP: both streams of a peer's session are the own one and his ----

pj_status_t associate_rtcp_session(ko_system_context* context, const ko_participant_snapshot& peer)
{
    // Registers one session per peer and ties it to two streams: first to the peer's own, then to
    // ours with the peer's stream as its partner. Nothing is undone here on failure. The error
    // travels through equip_stream to create_audio, whose give_up ends in destroy_stream, where
    // the session is dissociated and unregistered.
    PJ_LOG(4, SENDER, "associate_rtcp_session for: %s, is_self: %d", peer.log_text, peer.is_self);
    if (peer.is_self)
        return PJ_SUCCESS;
    // A peer cannot be equipped before the own stream exists. start_all keeps that order; any
    // other caller would get PJ_ENOTFOUND here.
    pjmedia_stream* own = ko_system_context_get_self_audio_stream(context);
    if (!own) {
        PJ_LOG(1, SENDER, "No local audio stream");
        return PJ_ENOTFOUND;
    }
    pjmedia_rtcp_setting setting;
    pjmedia_stream_get_rtcp_setting(peer.media->audio_stream, &setting);
    pjmedia_rtcp_session* session = nullptr;
    if (const pj_status_t status = pjmedia_rtcp_registrar_register(&setting, true, 0, &session)) {
        PJ_LOG(1, SENDER, "Error registering RTCP session: %d", status);
        return status;
    }
    if (const pj_status_t status = pjmedia_stream_associate_rtcp_session(peer.media->audio_stream, session, nullptr)) {
        PJ_LOG(1, SENDER, "Error associating RTCP session for participant %s: %d", peer.log_text, status);
        return status;
    }
    const pj_status_t status = pjmedia_stream_associate_rtcp_session(own, session, peer.media->audio_stream);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error associating RTCP session to local participant: %d", status);
    return status;
}

/// Only where the server of a group call takes part.
pj_status_t associate_media_control(ko_system_context* context, const ko_participant_snapshot& participant)
{
    // No session is a normal case and counts as success. As update_running_audio calls this again,
    // a session that appears after the stream was made is still attached with the next update.
    ko_trov_mcs* session = find_media_control(context);
    if (!session)
        return PJ_SUCCESS;
    const pj_status_t status =
        pjmedia_stream_associate_trov_media_control_session(participant.media->audio_stream, session);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error associating SFU media control session for jid %s, status: %d", participant.log_text,
               status);
    return status;
}

// ---- taking a stream apart ----

/// The stream is out of its record, and its port off the bridge. Gives up the stream mutex meanwhile.
void destroy_stream(ko_system_context* context, const ko_participant_snapshot& participant, pjmedia_stream* stream)
{
    PJ_LOG(4, SENDER, "disconnect_and_destroy_audio_stream_for_participant: Destroying audio media stream for %s",
           participant.log_text);
    // Undoes what equip_stream did, under the same key: the own stream subscribed to feedback with
    // its audio media SSRC. For a peer, the own stream must let go of the shared session before
    // that is unregistered below. If the own stream is gone already, there is nothing to let go
    // of.
    if (participant.is_self) {
        hbh_srtp_fb_unsubscribe(participant.ssrcs->audio.media);
    } else if (pjmedia_stream* own = ko_system_context_get_self_audio_stream(context)) {
        const pj_status_t status = pjmedia_stream_dissociate_rtcp_session(own, participant.jid_text);
        // PJ_EIGNORED is no error here: a half-made peer may never have got as far as being
        // associated.
        if (status != PJ_SUCCESS && status != PJ_EIGNORED)
            PJ_LOG(1, SENDER, "Error dissociating RTCP session for self participant, status: %d", status);
    }
    // The arguments match those of the subscription in equip_stream. This comes before the
    // destruction, so that no callback is left registered for a stream that no longer exists.
    pjmedia_event_unsubscribe(nullptr, audio_stream_event_cb, context->call_ctx, stream);
    // Frees the place of the stream that logs samples; otherwise log_samples would turn away later
    // peers for the rest of the call.
    if (media_of(context).logged_stream == stream)
        media_of(context).logged_stream = nullptr;
    pjmedia_stream_destroy(stream);
    // Comes after the destruction, because the peer's stream was tied to this session until then.
    if (!participant.is_self)
        pjmedia_rtcp_registrar_unregister(true, participant.jid_text, 0);
}

// Reverses put_on_bridge and connect_stream. The status is left as the caller set it when there is
// no port to remove.
void take_off_bridge(ko_system_context* context, const ko_participant_snapshot& participant, pj_status_t* status)
{
    pjmedia_conf* bridge = media_of(context).conf_bridge;
    // The slot is cleared before anything else, so a second call finds -1 and does nothing. Slot 0
    // or above means that there is a port.
    const int32_t slot = std::exchange(participant.media->conf_slot, -1);
    if (slot < 0 || !bridge)
        return;
    // One lock covers both steps, so nobody else who takes this mutex sees the port disconnected
    // but still there.
    const ko_conf_mutex_guard lock;
    *status = participant.is_self ? pjmedia_conf_disconnect_port(bridge, PJMEDIA_CONF_SOUND_SLOT, slot)
                                  : pjmedia_conf_disconnect_port(bridge, slot, PJMEDIA_CONF_SOUND_SLOT);
    // A failed disconnection is logged but does not stop the removal, whose result then replaces
    // it. What the caller gets is therefore the status of pjmedia_conf_remove_port.
    if (*status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error disconnect audio stream port(%d) for participant %s: %d", slot, participant.log_text,
               *status);
    *status = pjmedia_conf_remove_port(bridge, slot);
    if (*status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error removing audio stream port(%d) for participant %s: %d", slot, participant.log_text,
               *status);
}

/// Also for streams that were only half made.
pj_status_t remove_audio(ko_system_context* context, const ko_participant_snapshot& participant)
{
    // Each part is looked at on its own: a port, a stream or an estimator that was not made yet is
    // skipped. That is why give_up can call this after a failure at any step of create_audio. The
    // result tells of the bridge alone.
    participant_media* media = participant.media;
    pj_status_t status = PJ_SUCCESS;
    // The port belongs to the stream, so it leaves the bridge while the stream still exists.
    take_off_bridge(context, participant, &status);
    // Events of the stream are ignored as soon as nobody has it.
    pjmedia_stream* stream = std::exchange(media->audio_stream, nullptr);
    // Taken out of the record together with the stream, since the mutex is given up during the
    // destruction and others must not find a pointer that is about to go.
    rbwe* estimator = std::exchange(media->receive_bwe, nullptr);
    // With both flags cleared, the next create_and_connect_audio_stream_for_participant starts
    // from the beginning.
    media->audio_created = media->audio_started = false;
    if (stream) {
        PJ_LOG(4, SENDER, "disconnect_and_destroy_audio_stream_for_participant: Pausing audio media stream for %s",
               participant.log_text);
        pjmedia_stream_pause(stream, PJMEDIA_DIR_BOTH);
        // The statistics have to be read after the pause and before the destruction: the stream is
        // the source, and the participant's record keeps them.
        carry_audio_statistics(media, stream);
        if (participant.is_self)
            detach_sender_bwe(context);
        destroy_stream(context, participant, stream);
    }
    // The estimator goes after the stream, which was given a pointer to it in set_knowledge. The
    // list is refreshed first, when the record no longer names the estimator, so that the list
    // does not keep it either.
    if (estimator) {
        refresh_receive_bwe_list(context);
        PJ_LOG(4, SENDER, "Destroying bwe for participant %s", participant.log_text);
        bwe_destroy(estimator);
    }
    return status;
}

// ---- making a stream ----

pj_status_t create_stream(ko_system_context* context, const ko_participant_snapshot& participant)
{
    // Keys come before the stream that needs them. Success does not mean that there are keys: the
    // call also succeeds when it has nothing to do yet.
    if (const pj_status_t status = call_create_or_update_srtp_context_for_participant(context, participant)) {
        PJ_LOG(1, SENDER, "Error creating srtp context: %d", status);
        return status;
    }
    if (participant.is_self)
        create_sender_bwe(context, participant);
    else
        create_receive_bwe(context, participant);

    // The estimators above must exist by now, because set_knowledge copies their pointers into
    // these settings. If a step from here on fails, they are left for remove_audio to clean up.
    pjmedia_stream_info info;
    if (const pj_status_t status = make_stream_info(context, participant, &info))
        return status;
    set_knowledge(context, *participant.media, &info);
    // The new stream goes straight into the participant's record, where the following steps and
    // give_up look for it. transport_top must be set; create_and_connect_audio_stream checks that
    // before it starts.
    const pj_status_t status = pjmedia_stream_create(ko_global_media_context_get_endpt(), nullptr, info,
                                                     media_of(context).transport_top, &participant.media->audio_stream);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error creating stream: %d", status);
    return status;
}

/// One peer's stream writes its samples. The next one goes on with its files.
void log_samples(ko_system_context* context, const ko_participant_snapshot& participant)
{
    call_media_state& media = media_of(context);
    // One stream at a time logs, and it is a peer's. The place is free again when destroy_stream
    // clears logged_stream.
    if (!params_of(context).ko_log_time_series || media.logged_stream || participant.is_self)
        return;
    const ko_call_info_view call = call_info_of(context);
    // Taken before the logging starts, so the stored beginning does not lie after the first
    // sample.
    const pj_timestamp now = pj_now();
    // A result other than zero leaves logged_stream empty, and the next peer's stream tries again.
    if (log_time_series(participant.media->audio_stream, call.log_directory, media.samples_begun))
        return;
    media.logged_stream = participant.media->audio_stream;
    // Set once per call. The first logging stream is handed 0; if the clock stood at 5000 then,
    // 5000 is stored, and a later stream is handed 5000 and so shares the same time base.
    if (media.samples_begun.u64 == 0)
        media.samples_begun = now;
}

// Runs once for each new stream, between its creation and the bridge. Any error returned from here
// makes create_audio remove the stream again, so a step added here needs its counterpart in
// destroy_stream.
pj_status_t equip_stream(ko_system_context* context, const ko_participant_snapshot& participant)
{
    pjmedia_stream* stream = participant.media->audio_stream;
    if (const pj_status_t status = associate_rtcp_session(context, participant)) {
        PJ_LOG(1, SENDER, "Error associating RTCP session: %d", status);
        return status;
    }
    if (const pj_status_t status = associate_media_control(context, participant))
        return status;
    const ko_rc_params& rc = get_effective_rc_params(context);
    // This FEC concerns what is sent, so it is set on the own stream alone. The packet counts are
    // passed as 8-bit values and have to lie within 0 to 255; 300 would arrive as 44.
    if (participant.is_self && rc.enable_audio_oob_fec_for_sender)
        pjmedia_stream_set_fec_params(stream, rc.audio_oob_fec_ratio, static_cast<uint8_t>(rc.audio_oob_fec_min_pkts),
                                      static_cast<uint8_t>(rc.audio_oob_fec_max_pkts));
    // All streams share the call's two stores, so that sent and received packets are seen together
    // and not stream by stream.
    pjmedia_stream_set_tfb(stream, media_of(context).tfb_received, media_of(context).tfb_sent);
    log_samples(context, participant);
    if (participant.is_self) {
        // The SSRC is the key for unsubscribing too, so it must still be the same when
        // destroy_stream runs.
        hbh_srtp_fb_subscribe(participant.ssrcs->audio.media, stream);
        // The function captures nothing and looks up the own media each time it is called. It can
        // thus outlive this snapshot and the stream. It touches the levels part of the settings
        // and no other.
        media_of(context).update_voice_headers = [](ko_system_context* call) {
            update_audio_stream_info(call, group_call_self_media(ko_system_context_get_group_call(call)),
                                     PJMEDIA_STREAM_UPDATE_LEVELS);
        };
    }
    return pjmedia_event_subscribe(nullptr, audio_stream_event_cb, context->call_ctx, stream);
}

// Adds the port without connecting it to anything, so no sound flows yet. The bridge must exist;
// create_audio sees to that. The slot it writes is what connect_stream and take_off_bridge work
// with later.
pj_status_t put_on_bridge(ko_system_context* context, const ko_participant_snapshot& participant)
{
    pjmedia_port* port = nullptr;
    pjmedia_stream_get_port(participant.media->audio_stream, &port);
    const ko_conf_mutex_guard lock;
    const pj_status_t status =
        pjmedia_conf_add_port(media_of(context).conf_bridge, ko_system_context_get_call_pool(context), port,
                              "audio_port", &participant.media->conf_slot);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error adding stream port to conf bridge, status: %d", status);
    return status;
}

// ---- starting it ----

void connect_stream(ko_system_context* context, const ko_participant_snapshot& participant)
{
    // Sound flows from the first slot to the second: from the sound device into the own stream,
    // and from a peer's stream to the device. Level 0 leaves the loudness as it is.
    // take_off_bridge must use the same pairs.
    const int32_t slot = participant.media->conf_slot;
    const ko_conf_mutex_guard lock;
    if (participant.is_self)
        pjmedia_conf_connect_port(media_of(context).conf_bridge, PJMEDIA_CONF_SOUND_SLOT, slot, 0);
    else
        pjmedia_conf_connect_port(media_of(context).conf_bridge, slot, PJMEDIA_CONF_SOUND_SLOT, 0);
}

// Without a sound port or an open device there is nothing to set. A device that refuses is logged
// and does not keep the stream from starting.
void set_full_volume(ko_system_context* context)
{
    constexpr uint32_t FULL = 100;
    // Held while the port is looked up and used, so that the device is not exchanged in between by
    // others who take this mutex.
    const ko_conf_mutex_guard lock;
    pjmedia_snd_port* port = media_of(context).snd_port;
    pjmedia_aud_stream* device = port ? pjmedia_snd_port_get_snd_stream(port) : nullptr;
    if (!device)
        return;
    const pj_status_t status = pjmedia_aud_stream_set_cap(device, PJMEDIA_AUD_DEV_CAP_OUTPUT_VOLUME, &FULL);
    PJ_LOG(4, SENDER, "Set volume to max, result: %d", status);
}

/// The participant's sound runs.
pj_status_t finish_start(ko_system_context* context, const ko_participant_snapshot& participant)
{
    pjmedia_stream* stream = participant.media->audio_stream;
    set_full_volume(context);
    // Runs for each stream that starts, so the shaper ends up with the average bitrate of the one
    // started last.
    if (ko_traffic_shaper* shaper = media_of(context).traffic_shaper)
        ko_traffic_shaper_set_audio_bitrate(shaper,
                                            static_cast<int32_t>(pjmedia_stream_get_codec_param(stream)->info.avg_bps));
    // Muting matters for the own voice alone. A participant who was muted before the stream
    // existed has to have it muted now, and the others told; if telling them fails, the start
    // returns that error although the stream keeps running.
    if (!participant.is_self || !participant.is_muted)
        return PJ_SUCCESS;
    pjmedia_stream_mute(stream);
    return ko_system_context_send_mute_v2(context, 1);
}

// The event carries data in one case, the initialization error, and then it is the address of this
// function's own parameter. A receiver must copy the value and not keep the pointer.
pj_status_t report(ko_system_context* context, ko_media_event_code event, pj_status_t status)
{
    return report_media_event(context, event, event == KO_MEDIA_AUDIO_INIT_ERROR ? &status : nullptr, status);
}

/// A half-made stream would be in the way of the next try.
pj_status_t give_up(ko_system_context* context, const ko_participant_snapshot& participant, ko_media_event_code event,
                    pj_status_t status)
{
    // The watch has to begin before remove_audio, which gives up the mutex while the stream is
    // destroyed. If the call ends in that time, nothing is reported and the original status gives
    // way to KO_ECALL_NOT_ACTIVE.
    const ko_call_watch watch(context->call_ctx);
    remove_audio(context, participant);
    return watch.is_over() ? KO_ECALL_NOT_ACTIVE : report(context, event, status);
}

// Leaves either a complete stream with a port on the bridge, or, after a failure, nothing of it;
// the exception is a call that ended meanwhile. The event tells how far it got:
// KO_MEDIA_STREAM_ERROR for the stream itself, KO_MEDIA_AUDIO_INIT_ERROR for the device and
// bridge.
pj_status_t create_audio(ko_system_context* context, const ko_participant_snapshot& participant)
{
    pj_status_t status = create_stream(context, participant);
    if (status == PJ_SUCCESS)
        status = equip_stream(context, participant);
    if (status != PJ_SUCCESS)
        return give_up(context, participant, KO_MEDIA_STREAM_ERROR, status);

    // The first participant brings up the device and the bridge; later ones find the bridge there.
    if (!media_of(context).conf_bridge) {
        status = setup_audio_device(context);
        // The call ended during the setup, so there is no removal and no report.
        if (status == KO_ECALL_NOT_ACTIVE)
            return status;
        // The bridge decides, not the status: a device that failed while the bridge came up does
        // not stop the stream. In the opposite case, success without a bridge, PJ_EUNKNOWN stands
        // in so that the caller still sees an error.
        if (!media_of(context).conf_bridge) {
            PJ_LOG(1, SENDER, "Error creating conf bridge, status: %d", status);
            return give_up(context, participant, KO_MEDIA_AUDIO_INIT_ERROR, status ? status : PJ_EUNKNOWN);
        }
    }
    status = put_on_bridge(context, participant);
    if (status != PJ_SUCCESS)
        return give_up(context, participant, KO_MEDIA_AUDIO_INIT_ERROR, status);
    // Set last, once the port has its slot. It tells later calls that they can go straight to
    // start_audio.
    participant.media->audio_created = true;
    return PJ_SUCCESS;
}

// Unlike a failure in create_audio, a failed start does not remove the stream. audio_created stays
// true and audio_started false, so the next call updates the stream and tries the start again.
pj_status_t start_audio(ko_system_context* context, const ko_participant_snapshot& participant)
{
    PJ_LOG(4, SENDER, "Audio stream created for %s", participant.log_text);
    connect_stream(context, participant);
    if (const pj_status_t status = pjmedia_stream_start(participant.media->audio_stream)) {
        PJ_LOG(1, SENDER, "pjmedia_stream_start error, status: %d", status);
        return report(context, KO_MEDIA_STREAM_START_ERROR, status);
    }
    // Set before the report, so that whoever handles the event already finds the stream counted as
    // running by call_get_streams_state.
    participant.media->audio_started = true;
    PJ_LOG(3, SENDER, "Audio stream connected and started for %s", participant.log_text);
    // An error from reporting ends the start here: volume, shaper and muting are left out, though
    // the stream runs.
    if (const pj_status_t status = report(context, KO_MEDIA_AUDIO_STREAM_STARTED, PJ_SUCCESS))
        return status;
    return finish_start(context, participant);
}

// ---- a stream that runs already ----

pj_status_t update_running_audio(ko_system_context* context, const ko_participant_snapshot& participant)
{
    const ko_media_params& params = params_of(context);
    pjmedia_stream_info info;
    if (const pj_status_t status = make_stream_info(context, participant, &info))
        return status;
    // The mask names the parts of the settings that the running stream takes over; what lies
    // outside it keeps its old value. These parts are refreshed with every update, those below
    // depend on the parameters.
    uint32_t parts = PJMEDIA_STREAM_UPDATE_SSRCS | PJMEDIA_STREAM_UPDATE_NACK | PJMEDIA_STREAM_UPDATE_SFU |
                     PJMEDIA_STREAM_UPDATE_FEEDBACK | PJMEDIA_STREAM_UPDATE_TS_LOGGER | PJMEDIA_STREAM_UPDATE_SPEAKER |
                     PJMEDIA_STREAM_UPDATE_QUALITY_SCORE | PJMEDIA_STREAM_UPDATE_LEVELS;
    // Packet size concerns sending, hence the own stream alone.
    if (participant.is_self && params.encode.mtu_aware)
        parts |= PJMEDIA_STREAM_UPDATE_MTU;
    if (params.propagate_updated_settings_audio_jb)
        parts |= PJMEDIA_STREAM_UPDATE_JITTER_BUFFER;
    if (params.propagate_updated_settings_stream_info)
        parts |= PJMEDIA_STREAM_UPDATE_ALL;
    pjmedia_stream_update_info(participant.media->audio_stream, info, parts);
    pjmedia_stream_set_jbuf_params(participant.media->audio_stream, params);
    const pj_status_t status = associate_media_control(context, participant);
    // Success passes silently; an error is reported as an event, but the running stream is not
    // taken down for it.
    return status == PJ_SUCCESS ? status : report(context, KO_MEDIA_STREAM_ERROR, status);
}

/// Makes what is missing.
pj_status_t create_and_connect_audio_stream_for_participant(ko_system_context* context,
                                                            const ko_participant_snapshot& participant)
{
    // A reference to the live record and not a copy: the flags read below reflect what earlier
    // steps have just changed.
    const participant_media& media = *participant.media;
    if (media.audio_stream) {
        if (const pj_status_t status = update_running_audio(context, participant))
            return status;
    }
    // Three ways lead through here. A running stream was updated and is done; one that was created
    // but did not start skips create_audio; a participant without a stream goes through both
    // steps.
    if (media.audio_started)
        return PJ_SUCCESS;
    PJ_LOG(3, SENDER,
           "create_and_connect_audio_stream_for_participant %s, state is_connected %d, audio created %d, audio started "
           "%d",
           participant.log_text, participant.is_connected, media.audio_created, media.audio_started);
    if (!media.audio_created) {
        if (const pj_status_t status = create_audio(context, participant))
            return status;
    }
    return start_audio(context, participant);
}

// ---- what the streams of a call share ----

/// What is known of sent and received packets. Video streams may hold it while those of sound start again.
void init_audio_stream_params(ko_system_context* context)
{
    // To be called while no audio stream runs, since a reset throws away what is known of packets
    // still under way.
    call_media_state& media = media_of(context);
    if (!params_of(context).enable_transport_feedback)
        return;
    // The two stores are made together, so looking at one is enough. Resetting keeps their
    // addresses valid for those who hold them, and takes no more memory from the call's pool.
    if (media.tfb_received)
        tfb_reset_all(media.tfb_received, media.tfb_sent);
    else
        tfb_create(ko_system_context_get_call_pool(context), &media.tfb_received, &media.tfb_sent);
}

/// Runs while the event is published: takes no mutex of the engine.
pj_status_t on_fast_ramp_event(const pjmedia_event* event, void* transport)
{
    // Hands the event on to the network transport given at the subscription and does no work here.
    // A stop carries the bitrate it ended with, as 32 bits; a step carries nothing; other events
    // are passed over with success.
    auto* network = static_cast<transport_p2p*>(transport);
    if (event->type == PJMEDIA_EVENT_FAST_RAMP_STEP) {
        ko_transport_post_event<kFastRampEvent>(network);
    } else if (event->type == PJMEDIA_EVENT_FAST_RAMP_STOP) {
        const auto bitrate = static_cast<uint32_t>(pjmedia_event_get_data<PJMEDIA_EVENT_FAST_RAMP_STOP>(event));
        ko_transport_post_event<kFastRampStopEvent>(network, bitrate);
    }
    return PJ_SUCCESS;
}

void create_fast_ramp(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    const ko_fast_ramp_params& params = params_of(context).vid_rc.strm_param.fr;
    const ko_call_info_view call = call_info_of(context);
    // Called with each start of the audio streams, so an existing controller is kept. Group calls
    // have none, and neither does a call without a transport, as the events would have nowhere to
    // go. A failed creation is no error: the call goes on without it.
    if (call.is_group_call || !params.enable_fast_ramp_feature || media.fast_ramp || !media.transport ||
        fast_ramp_controller_create(ko_system_context_get_call_pool(context), &params, &media.fast_ramp) != PJ_SUCCESS)
        return;
    pjmedia_event_subscribe(nullptr, on_fast_ramp_event, media.transport, media.fast_ramp);
    sender_bwe_set_fast_ramp_controller(media.sender_bwe[0], media.fast_ramp);
}

// Safe to repeat, since the pointer is empty afterwards. The estimator and the event subscription
// let go of the controller before it is destroyed.
void destroy_fast_ramp(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    if (!media.fast_ramp)
        return;
    sender_bwe_set_fast_ramp_controller(media.sender_bwe[0], nullptr);
    pjmedia_event_unsubscribe(nullptr, on_fast_ramp_event, nullptr, media.fast_ramp);
    fast_ramp_controller_destroy(std::exchange(media.fast_ramp, nullptr));
}

/// The own stream comes first: the peers' sessions belong to it too.
pj_status_t start_all(ko_system_context* context)
{
    // Goes through the participants twice. With peer A, the own participant and peer B in the
    // list, the order is own, A, B. The first error ends it, and streams started before that stay;
    // a later call goes on with the rest.
    const ko_call_watch watch(context->call_ctx);
    for (const bool is_self : {true, false}) {
        for (const ko_participant_snapshot& participant :
             ko_participants_of(ko_system_context_get_group_call(context))) {
            if (!participant.is_connected || participant.is_self != is_self)
                continue;
            const pj_status_t status = create_and_connect_audio_stream_for_participant(context, participant);
            // Looked at before the status: once the call is over, whatever the step returned no
            // longer matters, and the loop must not go on to the next participant.
            if (watch.is_over())
                return KO_ECALL_NOT_ACTIVE;
            if (status != PJ_SUCCESS)
                return status;
        }
    }
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t call_create_or_update_srtp_context_for_participant(ko_system_context* context,
                                                               const ko_participant_snapshot& participant)
{
    if (!participant.valid)
        return pj_invalid_arg();
    const call_media_state& media = media_of(context);
    const bool is_ending = ko_system_context_is_call_ending(context);
    const ko_call_info_view call = call_info_of(context);
    // Who has just joined a group gets keys with the next change of the call's.
    const bool has_keys =
        participant.keys && std::cmp_greater_equal(participant.keys->e2e_key_length, PJMEDIA_SRTP_KEY_LENGTH);
    // Nothing to do is success, so streams can be made before the keys arrive. Whoever changes the
    // keys later has to call this again.
    if (!media.transport_srtp || is_ending || call.key_length == 0 || !has_keys) {
        PJ_LOG(4, SENDER,
               "call_create_or_update_srtp_context_for_participant NO operation. transport_srtp %p, call ending %d, "
               "raw e2e length %d",
               static_cast<void*>(media.transport_srtp), is_ending, call.key_length);
        return PJ_SUCCESS;
    }
    const auto& [audio, video] = *participant.ssrcs;
    // One entry covers all of the participant's SSRCs: three for audio and three for each of two
    // video streams, 9 in all. ssrc_count must follow if the list changes. Of a longer key the
    // first PJMEDIA_SRTP_KEY_LENGTH bytes are used. The own participant's entry is for sending, a
    // peer's for receiving.
    const srtp_crypto crypto = {
        .direction = participant.is_self ? SRTP_OUTGOING : SRTP_INCOMING,
        .key = {participant.keys->e2e_key, PJMEDIA_SRTP_KEY_LENGTH},
        .participant = participant.jid_text,
        .ssrcs = {audio.media, audio.fec, audio.nack, video[0].media, video[0].fec, video[0].nack, video[1].media,
                  video[1].fec, video[1].nack},
        .ssrc_count = 9,
        .allow_repeated_tx = participant.media->srtp_option != 0,
    };
    return pjmedia_transport_srtp_add(media.transport_srtp, crypto);
}

ko_streams_state call_get_streams_state(ko_group_call* group, bool is_video)
{
    // create_and_connect_audio_stream holds this mutex already when it calls here, so the mutex
    // must let its holder take it again.
    const ko_stream_mutex_guard lock;
    size_t connected = 0;
    size_t running = 0;
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        if (!participant.is_connected)
            continue;
        connected++;
        const participant_media& media = *participant.media;
        // Audio counts once it has started, video as soon as the stream of the first slot exists.
        running += is_video ? media.vid_stream_slot[0].vid_stream != nullptr : media.audio_started;
    }
    // With 3 connected, 3 running give All, 1 gives Some and 0 gives None. With nobody connected,
    // 0 equals 0 and the answer is All: there is nothing left to start.
    if (running == connected)
        return kStreamsStateAll;
    return running > 0 ? kStreamsStateSome : kStreamsStateNone;
}

pj_status_t create_and_connect_audio_stream(ko_system_context* context)
{
    const pj_timestamp start = pj_now();
    const ko_stream_mutex_guard lock;
    const ko_call_info_view call = call_info_of(context);
    // Checked under the mutex, so the answer still holds when the work below begins.
    if (call.is_idle || ko_system_context_is_call_ending(context))
        return KO_ECALL_NOT_ACTIVE;
    PJ_LOG(4, SENDER, "create_and_connect_audio_stream Enter");
    if (!media_of(context).transport_top) {
        PJ_LOG(4, SENDER, "There are no transports yet: streams come with them");
        return PJ_SUCCESS;
    }
    const ko_streams_state state = call_get_streams_state(ko_system_context_get_group_call(context), false);
    // With always_update_audio_stream set, running streams go through update_running_audio even
    // when none is missing.
    if (state == kStreamsStateAll && !params_of(context).always_update_audio_stream) {
        PJ_LOG(4, SENDER, "Stream already started, doing nothing");
        return PJ_SUCCESS;
    }
    if (state == kStreamsStateNone)
        init_audio_stream_params(context);
    // Before the streams, because set_knowledge hands the controller to each new one.
    create_fast_ramp(context);
    const pj_status_t status = start_all(context);

    PJ_LOG(4, SENDER, "create_and_connect_audio_stream elapsed %u ms", pj_msec_since(start));
    return status;
}

pj_status_t disconnect_and_destroy_audio_stream_for_participant(ko_system_context* context,
                                                                const ko_participant_snapshot& participant)
{
    // The caller must hold the stream mutex, and has to expect that it is given up for a while
    // during the removal. An invalid participant has nothing to remove and counts as success.
    if (!ko_system_context_stream_mutex_is_held())
        return PJ_EBUG;
    return participant.valid ? remove_audio(context, participant) : PJ_SUCCESS;
}

pj_status_t disconnect_and_destroy_audio_stream(ko_system_context* context)
{
    // Declared before the lock, so the workers are paused before the mutex is taken and go on
    // after it is released.
    const media_workers_pause pause(context, KEEPS_API_MUTEX);
    const ko_stream_mutex_guard lock;
    const ko_call_info_view call = call_info_of(context);
    if (call.is_idle || ko_system_context_is_call_ending(context)) {
        PJ_LOG(1, SENDER, "disconnect_and_destroy_audio_stream in non-active call state!");
        return KO_ECALL_NOT_ACTIVE;
    }
    PJ_LOG(4, SENDER, "disconnect_and_destroy_audio_stream Enter");
    const ko_call_watch watch(context->call_ctx);
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        // Participants who are not connected are included, as they may still have a stream from
        // before. A failure on the bridge is logged there and does not keep the others from being
        // removed.
        remove_audio(context, participant);
        if (watch.is_over())
            return KO_ECALL_NOT_ACTIVE;
    }
    // After the streams, which were given this controller when they were made.
    destroy_fast_ramp(context);
    PJ_LOG(4, SENDER, "disconnect_and_destroy_audio_stream Exit");
    return PJ_SUCCESS;
}
