/// Pauses of video: cameras that go off and on, peers who send nothing, and streams that nobody wants.

#include "video_pauses.h"

#include <algorithm>

#include <ko/params/sfu.h>
#include <ko/participant_list.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include "stream_steps.h"
#include "video_ports.h"

namespace {

// Pauses and resumes video streams along with the cameras and renderers that belong to them.
// pause_video_stream and call_resume_video act on the whole call: under the stream mutex they find
// the own participant, change its encoding streams, camera and announced state, and then the
// renderers. The functions for one stream change that stream first and let its port follow.
// Streams are paused for a given type, so lifting one type need not set a stream going. The slots'
// capture_port and is_camera_resting are shared by both paths and decide whether a camera can come
// back.
constexpr char SENDER[] = "ko_media_pipeline";

using stream_change = pj_status_t (*)(pjmedia_vid_stream* stream, uint32_t type);

// Applies a pause or resume of the call type to the participant's streams, if its direction is
// among dirs. Empty slots are passed over. A failure is logged and the loop goes on, so the caller
// does not learn of it.
void change_streams(const ko_participant_snapshot& participant, uint32_t dirs, stream_change change, const char* what)
{
    if (!(dirs & direction_of(participant)))
        return;
    for (const participant_vid_stream_slot& slot : participant.media->vid_stream_slot) {
        const pj_status_t status = slot.vid_stream ? change(slot.vid_stream, kVidPauseTypeCall) : PJ_SUCCESS;
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "Error %s video stream participant %s: %d", what, participant.log_text, status);
    }
}

bool is_off(ko_video_state state)
{
    return state == kVideoStatePaused || state == kVideoStateStopped;
}

// ---- the own camera ----

/// Alone in a group call there is nobody to tell.
pj_status_t tell_own_state(ko_system_context* context, const ko_participant_snapshot& self, ko_video_state state)
{
    // Recorded before it is sent: if the sending fails, the error is returned but the new state
    // stays.
    participant_snapshot_set_video_state(self, state);
    const pj_status_t status = ko_system_context_send_video_state(context, state, self.orientation);
    return status == PJ_EIGNORED ? PJ_SUCCESS : status;
}

bool is_accepted(ko_system_context* context)
{
    const ko_call_info_view call = call_info_of(context);
    return call.is_accepted;
}

bool is_camera_running(const participant_vid_stream_slot& slot)
{
    return slot.capture_port && pjmedia_vid_dev_stream_is_running(pjmedia_vid_port_get_stream(slot.capture_port));
}

/// A camera that rests starts again with its stream.
bool has_usable_camera(const ko_participant_snapshot& self)
{
    return std::ranges::any_of(self.media->vid_stream_slot, [](const participant_vid_stream_slot& slot) {
        return slot.is_camera_resting || is_camera_running(slot);
    });
}

/// All peers are in phone calls: nobody would see the own pictures.
bool are_peers_interrupted(ko_system_context* context)
{
    // Keeps "no connected peers" apart from "all interrupted": with nobody connected the answer is
    // false and the own stream is not held back. Of two connected peers, one outside a phone call
    // is enough for false.
    bool is_any = false;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (peer.is_self || !peer.is_connected)
            continue;
        if (!peer.is_interrupted)
            return false;
        is_any = true;
    }
    return is_any;
}

// Pauses the own encoding streams, stops the cameras if asked, and then records or announces the
// new state. A self state other than enabled, paused or stopped is refused with PJ_EIGNORED before
// anything changes.
pj_status_t pause_capture(ko_system_context* context, const ko_participant_snapshot& self, bool stops_camera,
                          ko_video_state state)
{
    const ko_video_state before = participant_snapshot_get_video_state(self);
    if (before != kVideoStateEnabled && !is_off(before)) {
        PJ_LOG(3, SENDER, "pause_video_capture_stream self video state is %s", ko_video_state_name(before));
        return PJ_EIGNORED;
    }
    pause_video_streams(self, PJMEDIA_DIR_ENCODING);
    for (participant_vid_stream_slot& slot : self.media->vid_stream_slot) {
        if (!slot.capture_port || !stops_camera)
            continue;
        pjmedia_vid_port_stop(slot.capture_port);
        // An expressly stopped camera must not count as resting, or has_usable_camera would let a
        // later resume pass without starting it.
        slot.is_camera_resting = false;
    }
    // Counts the changes to stopped: from enabled or paused adds one, stopping again adds nothing.
    if (state == kVideoStateStopped && before != kVideoStateStopped)
        media_of(context).self_camera_off_count++;
    ko_system_context_refresh_capture_orientation(context);
    if (!is_accepted(context)) {
        participant_snapshot_set_video_state(self, state);  // told with the streams
        return PJ_SUCCESS;
    }
    // Who turned the camera off has no picture that could be held back.
    if (before == state || (before == kVideoStateStopped && state == kVideoStatePaused))
        return PJ_SUCCESS;
    return tell_own_state(context, self, state);
}

// Records the enabled state and, once the call is accepted, tells it. An early return on failure
// leaves the state as it was, so a later try is not taken for a repeat.
pj_status_t send_self_video_state_enabled(ko_system_context* context, const ko_participant_snapshot& self)
{
    const ko_video_state before = participant_snapshot_get_video_state(self);
    if (before == kVideoStateEnabled) {
        PJ_LOG(3, SENDER, "send_self_video_state_enabled: state is already '%s', not sending message",
               ko_video_state_name(before));
        return PJ_SUCCESS;
    }
    // The orientation goes out with the state message, so it is brought up to date first.
    if (ko_system_context_refresh_capture_orientation(context) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "send_self_video_state_enabled: Unable to refresh capture device orientation");
        return PJ_EUNKNOWN;
    }
    if (!is_accepted(context)) {
        participant_snapshot_set_video_state(self, kVideoStateEnabled);
        return PJ_SUCCESS;
    }
    for (const participant_vid_stream_slot& slot : self.media->vid_stream_slot) {
        if (slot.capture_port)
            pjmedia_vid_port_set_orientation(slot.capture_port, participant_snapshot_get_orientation(self));
    }
    PJ_LOG(3, SENDER, "send_self_video_state_enabled: send message for state change '%s'->'%s'",
           ko_video_state_name(before), ko_video_state_name(kVideoStateEnabled));
    return tell_own_state(context, self, kVideoStateEnabled);
}

/// Also a camera that was not there before. A stream that nobody is to get now is joined to it later.
pj_status_t start_cameras(ko_system_context* context, const ko_participant_snapshot& self)
{
    // Stops at the first failure; cameras started in earlier rounds keep running.
    for (int32_t id = 0; id < KO_VIDEO_STREAMS; id++) {
        // A reference and not a copy, so that a capture port which connect_capture_port has put
        // into the slot is seen below.
        const participant_vid_stream_slot& slot = self.media->vid_stream_slot[id];
        pj_status_t status = PJ_SUCCESS;
        if (slot.vid_stream && !(pjmedia_vid_stream_get_pause_type(slot.vid_stream) & kVidPauseTypeScheduling))
            status = connect_capture_port(context, self, id);
        // Also reached when the stream is held back by scheduling: the camera then runs without
        // being joined to the stream.
        if (status == PJ_SUCCESS && slot.capture_port)
            status = pjmedia_vid_port_start(slot.capture_port);
        if (status != PJ_SUCCESS) {
            PJ_LOG(2, SENDER, "send_self_video_state_enabled: Capture stream not setup or started");
            return status;
        }
    }
    return PJ_SUCCESS;
}

// Lifts a pause or a stop in three steps: encoding streams, cameras if asked, then the enabled
// state. state names what is being lifted, so a resume with kVideoStatePaused cannot undo a stop;
// that takes kVideoStateStopped.
pj_status_t resume_capture(ko_system_context* context, const ko_participant_snapshot& self, bool starts_camera,
                           ko_video_state state)
{
    const ko_video_state before = participant_snapshot_get_video_state(self);
    // For example, the user turns the camera off while a pause is in force; when the pause ends,
    // the camera stays off and the call still succeeds.
    if (before == kVideoStateStopped && state == kVideoStatePaused) {
        PJ_LOG(3, SENDER, "resume_video_capture trying to resume on stopped device, skip");
        return PJ_SUCCESS;
    }
    if (before != kVideoStateEnabled && !is_off(before)) {
        PJ_LOG(3, SENDER, "resume_video_capture self video state is %s", ko_video_state_name(before));
        return PJ_EIGNORED;
    }
    // The application stopped it, too: pictures come again when that starts it.
    if (before != kVideoStateEnabled && !starts_camera && !has_usable_camera(self)) {
        PJ_LOG(2, SENDER, "send_self_video_state_enabled: Capture stream not setup or started");
        return PJ_EINVALIDOP;
    }
    // Being in the background or in a phone call holds back the encoding streams only. Cameras and
    // the enabled state are still dealt with below.
    const bool are_others_interrupted = are_peers_interrupted(context);
    if (self.is_backgrounded)
        PJ_LOG(3, SENDER, "resume_video_stream skipped while in background");
    else if (self.is_interrupted || are_others_interrupted)
        PJ_LOG(3, SENDER,
               "resume_video_stream do not resume video encoding stream,  self in phone call %d, peer in phone call %d",
               self.is_interrupted, are_others_interrupted);
    else
        resume_video_streams(self, PJMEDIA_DIR_ENCODING);
    if (starts_camera) {
        // Returns before the state is announced, so peers are not told of video whose camera
        // failed to start.
        if (const pj_status_t status = start_cameras(context, self))
            return status;
    }
    return send_self_video_state_enabled(context, self);
}

// ---- what the user sees ----

void change_renderers(ko_system_context* context, pj_status_t (*change)(pjmedia_vid_port* port), const char* what)
{
    // A participant without a render port counts as done. Errors are logged one by one and do not
    // reach the caller.
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        const pj_status_t status = peer.media->render_port ? change(peer.media->render_port) : PJ_SUCCESS;
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "Error %s video render stream participant %s: %d", what, peer.log_text, status);
    }
}

// Gives KO_ECALL_NOT_ACTIVE without a call, during its end, or without a valid own participant. In
// the first two cases out is not written.
pj_status_t find_self(ko_system_context* context, ko_participant_snapshot* out)
{
    if (!ko_system_context_get_call_ctx(context) || ko_system_context_is_call_ending(context))
        return KO_ECALL_NOT_ACTIVE;
    *out = self_of(context);
    return out->valid ? PJ_SUCCESS : pj_status_t{KO_ECALL_NOT_ACTIVE};
}

// ---- one stream with its port ----

/// Changes the stream, and then its port.
template <class PortChange>
pj_status_t change_with_port(const ko_participant_snapshot& participant, int32_t stream_id, uint32_t type,
                             stream_change change, const char* what, PortChange change_port)
{
    // stream_id runs from 0 to KO_VIDEO_STREAMS - 1; the test has to come before the slot is
    // indexed.
    if (!participant.valid || stream_id < 0 || stream_id >= KO_VIDEO_STREAMS)
        return pj_invalid_arg();
    pjmedia_vid_stream* stream = participant.media->vid_stream_slot[stream_id].vid_stream;
    // Without a stream there is nothing to change, and its port is left alone as well.
    if (!stream)
        return PJ_SUCCESS;
    // If the stream refuses the change, the port is not touched, so the two do not drift apart.
    if (const pj_status_t status = change(stream, type)) {
        PJ_LOG(1, SENDER, "Failed to %s vid stream for participant pid = %d stream_id = %d dir = %d", what,
               participant.pid, stream_id, direction_of(participant));
        return status;
    }
    return change_port(stream);
}

// True only if the device knows the window capability, its value holds a pointer and that pointer
// is set. A device that cannot answer counts as having no window.
bool has_window(pjmedia_vid_port* port)
{
    pjmedia_vid_dev_cap_value value;
    void* window = nullptr;
    return pjmedia_vid_dev_stream_get_cap(pjmedia_vid_port_get_stream(port), PJMEDIA_VID_DEV_CAP_WINDOW, &value) ==
               PJ_SUCCESS &&
           pjmedia_vid_dev_cap_value_get_ptr(&value, &window) == PJ_SUCCESS && window;
}

/// Its camera goes on for the preview, or when it is to be back at once.
pj_status_t hold_capture_port(ko_system_context* context, participant_vid_stream_slot* slot)
{
    const pj_status_t status = pjmedia_vid_port_disconnect(slot->capture_port);
    if (status != PJ_SUCCESS || sfu_params_of(context).simulcast_keep_capture_port_on || has_window(slot->capture_port))
        return status;
    // Has to be read before the stop, after which the camera no longer runs. The mark is only
    // added, never cleared, here: on a second hold the camera is already stopped, and a plain
    // assignment would forget that it was running.
    slot->is_camera_resting |= is_camera_running(*slot);
    return pjmedia_vid_port_stop(slot->capture_port);
}

// The own participant has a capture port in each slot, whereas a peer has one render port for its
// streams. Failures are only logged, because the stream itself is already paused.
void hold_port(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id, uint32_t type)
{
    participant_vid_stream_slot& slot = participant.media->vid_stream_slot[stream_id];
    pjmedia_vid_port* port = participant.is_self ? slot.capture_port : participant.media->render_port;
    if (!port)
        return;
    // The renderer is paused as well as stopped when the subscription ends; the resume of the same
    // type takes that pause back.
    if (!participant.is_self && type == kVidPauseTypeSubscription)
        pjmedia_vid_port_pause(port);
    const pj_status_t status = participant.is_self ? hold_capture_port(context, &slot) : pjmedia_vid_port_stop(port);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to stop/disconnect vid port for participant pid = %d stream_id = %d is_self = %d",
               participant.pid, stream_id, participant.is_self);
}

// The counterpart of hold_port: joins the stream to the own camera or to the peer's renderer. Here
// the error is handed on.
pj_status_t use_port(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id)
{
    const pj_status_t status = participant.is_self ? connect_capture_port(context, participant, stream_id)
                                                   : connect_render_port(context, participant, stream_id);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to start/connect vid port for participant pid = %d stream_id = %d is_self = %d",
               participant.pid, stream_id, participant.is_self);
    return status;
}

}  // namespace

// Uses the call pause type, like resume_video_streams, so the two cancel each other but leave
// pauses of other types in place.
void pause_video_streams(const ko_participant_snapshot& participant, uint32_t dirs)
{
    change_streams(participant, dirs, pjmedia_vid_stream_pause_with_type, "pausing");
}

void resume_video_streams(const ko_participant_snapshot& participant, uint32_t dirs)
{
    change_streams(participant, dirs, pjmedia_vid_stream_resume_with_type, "resuming");
}

// parts selects sending, rendering or both. Sending comes first, and the renderers are stopped
// only if it succeeded, so a PJ_EIGNORED from pause_capture leaves them running.
pj_status_t pause_video_stream(ko_system_context* context, uint32_t parts, bool stops_camera, ko_video_state state)
{
    // Held to the end, so that streams, ports and the own state change together for others who
    // take the stream mutex.
    const ko_stream_mutex_guard lock;
    ko_participant_snapshot self;
    pj_status_t status = find_self(context, &self);
    if (status == PJ_SUCCESS && (parts & KO_VIDEO_PART_SENDING)) {
        status = pause_capture(context, self, stops_camera, state);
        if (status != PJ_SUCCESS)
            PJ_LOG(3, SENDER, "pause_video_capture failed with status %d", status);
        else if (ko_stopwatch& paused = media_of(context).capture_paused; !ko_stopwatch_is_running(paused))
            ko_stopwatch_start(&paused);
    }
    if (status == PJ_SUCCESS && (parts & KO_VIDEO_PART_RENDERING))
        change_renderers(context, pjmedia_vid_port_stop, "stop");
    PJ_LOG(3, SENDER, "pause_video_stream EXIT with status %d", status);
    return status;
}

// Mirrors pause_video_stream, with the same order of the parts and the same rule that a failure in
// sending leaves the renderers alone.
pj_status_t call_resume_video(ko_system_context* context, uint32_t parts, bool starts_camera, ko_video_state state)
{
    const ko_stream_mutex_guard lock;
    ko_participant_snapshot self;
    pj_status_t status = find_self(context, &self);
    if (status == PJ_SUCCESS && (parts & KO_VIDEO_PART_SENDING)) {
        status = resume_capture(context, self, starts_camera, state);
        call_media_state& media = media_of(context);
        if (status != PJ_SUCCESS)
            PJ_LOG(3, SENDER, "resume_video_capture failed with status %d", status);
        else if (ko_stopwatch_is_running(media.capture_paused))
            ko_stopwatch_stop_add(&media.capture_paused, &media.capture_paused_ms);
    }
    if (status == PJ_SUCCESS && (parts & KO_VIDEO_PART_RENDERING))
        change_renderers(context, pjmedia_vid_port_start, "start");
    PJ_LOG(3, SENDER, "call_resume_video EXIT with status %d", status);
    return status;
}

void set_peer_video_render_paused(const ko_participant_snapshot& peer, bool paused)
{
    if (!peer.valid)
        return;
    if (pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream)
        pjmedia_vid_stream_set_capture_active(stream, paused);
    pjmedia_vid_port* port = peer.media->render_port;
    if (!port)
        return;
    // The device stream and the port above it are paused or resumed together.
    pjmedia_vid_dev_stream_pause(pjmedia_vid_port_get_stream(port), paused);
    if (paused)
        pjmedia_vid_port_pause(port);
    else
        pjmedia_vid_port_resume(port);
}

void pause_video_stream_for_participant(ko_group_call* group, uint32_t dirs)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(group))
        pause_video_streams(participant, dirs);
}

// Not the exact reverse of pause_video_stream_for_participant, which pauses the own streams
// whatever the camera's state; here they are left out while the own video is paused or stopped.
void resume_video_stream_for_participant(ko_group_call* group, uint32_t dirs)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        // A camera that is off stays off.
        if (!participant.is_self || !participant_snapshot_video_paused_or_stopped(participant))
            resume_video_streams(participant, dirs);
    }
}

pj_status_t pause_vid_stream_and_stop_port_for_participant(ko_system_context* context,
                                                           const ko_participant_snapshot& participant,
                                                           int32_t stream_id, uint32_t type)
{
    return change_with_port(participant, stream_id, type, pjmedia_vid_stream_pause_with_type, "pause",
                            [&](pjmedia_vid_stream*) {
                                // A port that could not be held does not make the pause fail,
                                // since the stream has stopped already. type goes along because
                                // the renderer is treated differently for a subscription.
                                hold_port(context, participant, stream_id, type);
                                return PJ_SUCCESS;
                            });
}

// Takes one pause type off the stream and brings its port back. Unlike in the pausing function, an
// error from the port reaches the caller.
pj_status_t resume_vid_stream_and_start_port_for_participant(ko_system_context* context,
                                                             const ko_participant_snapshot& participant,
                                                             int32_t stream_id, uint32_t type)
{
    return change_with_port(participant, stream_id, type, pjmedia_vid_stream_resume_with_type, "resume",
                            [&](pjmedia_vid_stream* stream) {
                                // Something else may still pause it.
                                pj_status_t status = PJ_SUCCESS;
                                // A stream paused for both the call and the subscription, for
                                // example, does not run yet when just the subscription pause is
                                // lifted. Its port is then left as it is, and the status remains a
                                // success.
                                if (pjmedia_vid_stream_is_running(stream))
                                    status = use_port(context, participant, stream_id);
                                pjmedia_vid_port* renderer = participant.media->render_port;
                                // Undoes the pause that hold_port set for a subscription. A
                                // renderer whose participant does not have its video enabled stays
                                // paused, as does one whose port could not be connected.
                                if (status == PJ_SUCCESS && type == kVidPauseTypeSubscription && renderer &&
                                    participant_snapshot_get_video_state(participant) == kVideoStateEnabled) {
                                    pjmedia_vid_port_resume(renderer);
                                    pjmedia_vid_port_mark_resume_pending(renderer);
                                }
                                return status;
                            });
}
