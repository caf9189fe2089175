/// Shows the own camera, the peers' pictures and shared screens.

#include <pjmedia/call_pictures.h>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/errors.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_pause_type.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

namespace {

// Connects cameras and decoded video streams with the windows of the application, for the own side
// and for the peers. The own side is looked up as a participant snapshot, and its capture ports
// are kept in the video slots of its media; a peer has one render port, fed by the stream in slot
// 0. Windows and streams may come in either order, so a peer's window is remembered until there is
// a port for it. The last functions report on picture quality and cope with a port or stream that
// does not exist yet.
constexpr char SENDER[] = "ko_call_media";

// Callers that cannot be sure of a self participant have to check valid before they touch the
// media pointer.
ko_participant_snapshot self_of(ko_system_context* context)
{
    return group_call_snapshot_self(ko_system_context_get_group_call(context));
}

// Hands the status back unchanged, so that it can wrap a call inside a condition or a return. Only
// failures are logged.
pj_status_t logged(const char* what, pj_status_t status)
{
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s (capture) failed: %d", what, status);
    return status;
}

pj_status_t start_capture(ko_system_context* context, const ko_participant_snapshot& self, void* window,
                          int32_t device_id)
{
    // A reference to the pointer in the slot, not a copy: once init_vid_capture_port has filled
    // the slot, the new port is seen here as well.
    pjmedia_vid_port*& port = self.media->vid_stream_slot[0].capture_port;
    if (!port) {
        pj_status_t status = init_vid_capture_port(context, window, device_id, 0);
        // A success that left the slot empty is turned into an error, since the code below would
        // otherwise start a null port.
        if (status == PJ_SUCCESS && !port)
            status = pj_invalid_arg(PJ_EBUG);
        if (status != PJ_SUCCESS)
            return logged("init_vid_capture_port", status);
    }
    if (participant_snapshot_video_paused_or_stopped(self))
        return PJ_SUCCESS;  // a preview may come in mid-call: the camera stays off
    if (const pj_status_t status = logged("pjmedia_vid_port_start", pjmedia_vid_port_start(port)))
        return status;
    PJ_LOG(4, SENDER, "pjmedia_vid_port_start done at preview time");
    return PJ_SUCCESS;
}

/// The device shows the camera again.
pj_status_t stop_capturing_screen(pjmedia_vid_port* port)
{
    // The clock stands still while the device changes its source, and starts again even if the
    // change failed. Otherwise a refused change would also stop the camera pictures.
    pjmedia_vid_port_stop_clock(port);
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_bool(&value, false);
    const pj_status_t status =
        pjmedia_vid_dev_stream_set_cap(pjmedia_vid_port_get_stream(port), PJMEDIA_VID_DEV_CAP_SCREEN_SHARE, &value);
    pjmedia_vid_port_start_clock(port);
    return status;
}

}  // namespace

// ---- the own camera ----

pj_status_t open_video_preview(ko_system_context* context, void* window, int32_t device_id)
{
    const ko_participant_snapshot self = self_of(context);
    if (!self.valid)
        return pj_invalid_arg(PJ_EBUG);
    // Has to come first, since the window below is set on the port that this step makes sure of.
    // With the camera paused it still succeeds, and the window is set all the same.
    if (const pj_status_t status = start_capture(context, self, window, device_id))
        return status;
    const pj_status_t status = pjmedia_vid_port_set_window(self.media->vid_stream_slot[0].capture_port, window);
    // A camera that shows no preview by itself still gives the application its pictures.
    if (status == PJ_SUCCESS || status == PJMEDIA_EVID_INVCAP)
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "PJMEDIA_VID_DEV_STREAM_SET_CAP OUTPUT_PREVIEW failed: %d", status);
    return status;
}

pj_status_t get_own_camera(ko_system_context* context, pjmedia_vid_camera* camera)
{
    const ko_participant_snapshot self = self_of(context);
    return self.valid ? pjmedia_vid_port_get_camera(self.media->vid_stream_slot[0].capture_port, camera) : PJ_EBUG;
}

void turn_own_pictures(ko_system_context* context)
{
    const ko_participant_snapshot self = self_of(context);
    if (!self.valid)
        return;
    for (const participant_vid_stream_slot& slot : self.media->vid_stream_slot) {
        // Slots without a capture port are passed over; the others all get the orientation from
        // the same snapshot.
        if (slot.capture_port)
            pjmedia_vid_port_set_orientation(slot.capture_port, participant_snapshot_get_orientation(self));
    }
}

void stop_sharing_own_screen(ko_system_context* context)
{
    const ko_participant_snapshot self = self_of(context);
    if (!self.valid)
        return;
    // The first device that refuses ends this loop, and later slots are not asked.
    for (const participant_vid_stream_slot& slot : self.media->vid_stream_slot) {
        if (slot.capture_port && stop_capturing_screen(slot.capture_port) != PJ_SUCCESS)
            break;
    }
    // A loop of its own, so that the marks are cleared in every slot, however far the one above
    // got.
    for (participant_vid_stream_slot& slot : self.media->vid_stream_slot)
        slot.is_screen_content = false;
}

// ---- the peers ----

bool show_peer_pictures(const ko_participant_snapshot& peer)
{
    const participant_media& media = *peer.media;
    // The peer has to be in the call, with a stream to deliver pictures and a port to draw them.
    // False means that nothing was touched.
    if (!peer.is_in_call || !media.vid_stream_slot[0].vid_stream || !media.render_port)
        return false;
    // Uses the window that set_peer_window stored. The status is not looked at, so true means that
    // the parts were there, not that the window was accepted.
    pjmedia_vid_port_set_window(media.render_port, media.render_window);
    return true;
}

pj_status_t set_peer_window(const ko_participant_snapshot& peer, void* window)
{
    peer.media->render_window = window;  // for the port that may come later
    pjmedia_vid_port* port = peer.media->render_port;
    if (!port)
        return PJ_SUCCESS;
    const pj_status_t status = pjmedia_vid_port_set_window(port, window);
    // Drawing the last frame again fills the new window at once; otherwise it would wait for the
    // next picture from the peer.
    if (status == PJ_SUCCESS)
        pjmedia_vid_port_render_last_frame(port);
    return status;
}

void begin_peer_pictures(ko_system_context* context, const ko_participant_snapshot& peer)
{
    auto& slots = peer.media->vid_stream_slot;
    const char* operation = "resume_vid_stream_and_start_port_for_participant";
    pj_status_t status = PJ_SUCCESS;
    // An existing stream is only resumed, and only from the pause of the subscription type. The
    // operation name follows the chosen path, so that the log tells which one failed.
    if (slots[0].vid_stream) {
        status = resume_vid_stream_and_start_port_for_participant(context, peer, 0, kVidPauseTypeSubscription);
    } else {
        operation = "create_and_connect_video_stream_for_participant";
        // The slots are prepared before the stream is created: slot 0 is wanted, slot 1 is not,
        // and reception starts again at stream 0. As slot 0 has no stream yet, the scheduling only
        // stores the number.
        slots[0].is_wanted = true;
        slots[1].is_wanted = false;
        participant_snapshot_set_scheduled_stream(peer, 0);
        participant_snapshot_reset_rx_simulcast_index(peer, 0);
        status = create_and_connect_video_stream_for_participant(context, peer);
    }
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "handle_peer_video_subscription: Failed to %s. Error: %d", operation, status);
}

void follow_peer_screen(ko_system_context* context, const ko_participant_snapshot& peer,
                        ko_device_orientation orientation)
{
    // Done before the port is checked, so the scale type also follows the orientation for a peer
    // that is not drawn yet.
    set_render_scale_type_for_participant(context, peer, orientation);
    if (!peer.media->render_port)
        return;
    pjmedia_vid_port_set_rendering_screen_share_content(peer.media->render_port, peer.is_sharing_screen);
    if (pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream)
        pjmedia_vid_stream_set_simulcast_flag(stream, peer.is_sharing_screen);
}

void set_streams_for_video_call(ko_system_context* context, bool is_video_call)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (participant.is_in_call && participant.media->audio_stream)
            pjmedia_stream_piggyback_set_video_enabled(participant.media->audio_stream, is_video_call);
    }
    // Going back to voice forgets that capturing had started. Turning to video does not set the
    // mark here.
    if (!is_video_call)
        media_of(context).capture_started = false;
}

// ---- what is told about them ----

ko_video_codec_scheme get_sent_codec(ko_system_context* context)
{
    return pjmedia_vid_stream_get_encoded_scheme(ko_system_context_get_self_video_stream(context));
}

pj_status_t get_format_bandwidth(ko_system_context* context, int32_t* value)
{
    // A voice call is treated like a missing stream: the caller gets PJ_EINVAL and its value stays
    // as it was.
    const pjmedia_vid_stream* stream =
        ko_system_context_is_video_call(context) ? ko_system_context_get_self_video_stream(context) : nullptr;
    if (!stream)
        return PJ_EINVAL;
    *value = pjmedia_vid_stream_get_info_setting(stream);
    return PJ_SUCCESS;
}

int32_t judge_peer_pictures(const participant_media& peer, const ko_video_quality_query& query)
{
    // 0 also stands for a peer without a render port, so it does not prove that pictures were
    // judged.
    return peer.render_port ? pjmedia_vid_port_check_render_health(peer.render_port, query) : 0;
}

pj_status_t get_frozen_ms(const participant_media& peer, uint32_t half_seconds, uint32_t* msec)
{
    if (!peer.render_port)
        return PJ_EINVAL;
    *msec = pjmedia_vid_port_get_freeze_time(peer.render_port, half_seconds);
    return PJ_SUCCESS;
}

void count_picture_event(const participant_media& peer, int32_t event_id, double value)
{
    // An event that comes before the stream exists is dropped, not kept for later.
    if (peer.vid_stream_slot[0].vid_stream)
        pjmedia_vid_stream_afb_add_event(peer.vid_stream_slot[0].vid_stream, event_id, value);
}
