/// The video ports of a call: the camera's for each own stream, and a renderer for each peer.

#include "video_ports.h"

#include <algorithm>
#include <utility>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/event.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include "stream_steps.h"

namespace {

// Opens, connects, starts and takes away the device ports that feed a call's own video streams and
// show those of the peers. The two connect functions drive the set-up: they open a missing port
// with settings gathered from the device defaults, the stream and the call parameters, join it to
// the stream's port, and start it. An open port reports back through the event callback subscribed
// with the call context. Such events may arrive after the port was replaced, so both callbacks
// first look the port up again among the participants. The pointers in the participants' media are
// the shared state: a null pointer means that a port has yet to be made.
constexpr char SENDER[] = "media_api";

// Hands the status back unchanged, so that a caller can record the kind of error and return in one
// statement.
pj_status_t fail(ko_system_context* context, ko_call_setup_error_type error, pj_status_t status)
{
    ko_system_context_set_setup_error_type(context, error);
    return status;
}

// Asks for the channel in the stream's own direction, so the same helper serves own and peer
// streams. The result is null without a stream, and stays null if the call fills in nothing.
pjmedia_port* port_of(pjmedia_vid_stream* stream)
{
    pjmedia_port* port = nullptr;
    if (stream)
        pjmedia_vid_stream_get_channel_port(stream, pjmedia_vid_stream_get_dir(stream), &port);
    return port;
}

/// The pictures of the stream, when there is one.
void use_stream_format(pjmedia_vid_stream* stream, pjmedia_vid_port_param* param)
{
    // Without a stream the format from the device defaults stays in place.
    if (const pjmedia_port* port = port_of(stream))
        param->device.fmt = port->info.fmt;
}

void use_window(void* window, pjmedia_vid_port_param* param)
{
    // Without a window the flag stays clear as well, so the device isn't told to look at the
    // window field.
    if (!window)
        return;
    param->device.window = window;
    param->device.flags |= PJMEDIA_VID_DEV_CAP_WINDOW;
}

// ---- both kinds of port ----

/// What the device does by itself, then what the stream and the window want.
pj_status_t set_common_param(pjmedia_dir dir, int32_t stream_id, pjmedia_vid_stream* stream, void* window,
                             pjmedia_vid_port_param* param)
{
    const bool is_capture = dir == PJMEDIA_DIR_CAPTURE;
    // The order matters: both default calls fill the struct that the lines below override. Setting
    // the direction, format or window earlier would lose them to the defaults.
    pjmedia_vid_port_param_default(param);
    if (const pj_status_t status = pjmedia_vid_dev_default_param(
            nullptr, is_capture ? PJMEDIA_VID_DEFAULT_CAPTURE_DEV : PJMEDIA_VID_DEFAULT_RENDER_DEV, &param->device)) {
        PJ_LOG(1, SENDER, "pjmedia_vid_dev_default_param (%s) failed: %d", is_capture ? "capture" : "render", status);
        return status;
    }
    param->device.dir = dir;
    param->stream_id = stream_id;
    use_stream_format(stream, param);
    use_window(window, param);
    return PJ_SUCCESS;
}

/// With its events.
pj_status_t open_port(ko_system_context* context, const char* name, pjmedia_event_cb callback,
                      pjmedia_vid_port_param* param, pjmedia_vid_port** out)
{
    // The port is made from the call's pool, and the caller's pointer, usually the field in the
    // participant's media, is filled directly.
    pj_status_t status =
        pjmedia_vid_port_create(ko_system_context_get_call_pool(context), name, context, param, out, nullptr);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "pjmedia_vid_port_create (%s) failed: %d, stream_id %d",
               param->device.dir == PJMEDIA_DIR_CAPTURE ? "capture" : "render", status, param->stream_id);
        return status;
    }
    // The user data is the call context and not `context`, because the callbacks build their own
    // ko_system_context from it. take_port has to unsubscribe with the same callback, user data
    // and port.
    status = pjmedia_event_subscribe(nullptr, callback, context->call_ctx, *out);
    // A port without events would be of no use to the callbacks, so it goes again. The pointer is
    // cleared along with it, and a later attempt finds the place empty and opens a new port.
    if (status != PJ_SUCCESS)
        pjmedia_vid_port_destroy(std::exchange(*out, nullptr));
    return status;
}

// Best effort: the device's answer is not passed on, so a device that doesn't know the capability
// doesn't stop the set-up.
void set_device_value(pjmedia_vid_port* port, pjmedia_vid_dev_cap cap, uint32_t number)
{
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_uint(&value, number);
    pjmedia_vid_dev_stream_set_cap(pjmedia_vid_port_get_stream(port), cap, &value);
}

// ---- the camera ----

/// The peers are to turn the pictures as this side's device is held.
void apply_orientation(ko_system_context* context, const ko_participant_snapshot& self, pjmedia_vid_port* port)
{
    // Read before the refresh, which may change the stored orientation. Reading it afterwards
    // would hide the change that is looked for below.
    const int32_t before = participant_snapshot_get_orientation(self);
    if (ko_system_context_refresh_capture_orientation(context) != PJ_SUCCESS)
        return;
    const int32_t now = participant_snapshot_get_orientation(self);
    pjmedia_vid_port_set_orientation(port, now);
    // The peers hear of it when the value really changed and the video is enabled. A refresh from
    // 0 to 1 is sent, one from 1 to 1 isn't, though the port is given the value in both cases.
    if (now != before && participant_snapshot_get_video_state(self) == kVideoStateEnabled)
        ko_system_context_send_video_state(context, kVideoStateEnabled, self.orientation);
}

/// The camera follows the size and rate of the encoder.
void broadcast_encode_format_changed(pjmedia_port* encoding, const char* name)
{
    char text[160];
    PJ_LOG(4, SENDER, "video broadcast_encode_format_changed: %s",
           pjmedia_format_dump(&encoding->info.fmt, text, sizeof text));
    pjmedia_event event;
    // The encoding port is both the source and the publisher, so the event reaches those who
    // listen to that port, as if the encoder had announced the format itself.
    pjmedia_event_init_with_name(&event, PJMEDIA_EVENT_ENC_FMT_CHANGED, name, nullptr, encoding);
    pjmedia_event_set_data<PJMEDIA_EVENT_ENC_FMT_CHANGED>(&event, {PJMEDIA_DIR_ENCODING, encoding->info.fmt});
    pjmedia_event_publish(nullptr, encoding, &event, 0);
}

void limit_capture_rate(ko_system_context* context, pjmedia_vid_port* port)
{
    // A limit of 0 means that none is set, and the device isn't asked. With a minimum of 0 and a
    // maximum of 15, for example, just the maximum is passed on.
    const auto& video = params_of(context).video;
    if (video.min_capture_fps)
        set_device_value(port, PJMEDIA_VID_DEV_CAP_MIN_FPS, static_cast<uint32_t>(video.min_capture_fps));
    if (video.max_capture_fps)
        set_device_value(port, PJMEDIA_VID_DEV_CAP_MAX_FPS, static_cast<uint32_t>(video.max_capture_fps));
}

// ---- a peer's renderer ----

/// How the renderer is to turn pictures, for devices that do so.
void set_orientation(ko_system_context* context, const ko_participant_snapshot& peer, pjmedia_vid_dev_param* device)
{
    constexpr int32_t BY_CAPTURE[] = {0, 4, 3, 2};     // quarter turns of the peer's pictures
    constexpr int32_t BY_DISPLAY[] = {0, 0, 4, 3, 2};  // ko_device_orientation of this side
    // The range check also guards the table index. For 0 or an unknown value the flag stays clear
    // and the device gets no orientation; 1 gives 4, 2 gives 3 and 3 gives 2.
    if (const int32_t turns = participant_snapshot_get_orientation(peer); turns >= 1 && turns <= 3) {
        device->flags |= PJMEDIA_VID_DEV_CAP_ORIENTATION;
        device->orientation = BY_CAPTURE[turns];
    }
    const ko_call_info_view call = call_info_of(context);
    // As an unsigned number a negative orientation becomes a huge one, so the single upper bound
    // below catches both ends before the table is read.
    const auto held = static_cast<size_t>(self_of(context).orientation);
    // A lock, from the parameters or from the call, leaves the rotation unset, but the orientation
    // from the peer's pictures above still holds. Without a lock, a held value of 2 gives rotation
    // 4.
    if (params_of(context).video.lock_video_orientation || call.lock_orientation || held >= std::size(BY_DISPLAY))
        return;
    device->flags |= PJMEDIA_VID_DEV_CAP_ROTATION;
    device->rotation = BY_DISPLAY[held];
}

void read_render_param(ko_system_context* context, participant_media* media)
{
    // Allocated once per participant and then reused, since memory from the call's pool isn't
    // given back singly. The render port must exist by now, as its device stream is read below.
    if (!media->render_param)
        media->render_param = pj_pool_new<pjmedia_vid_dev_param>(ko_system_context_get_call_pool(context));
    if (media->render_param)
        pjmedia_vid_dev_stream_get_param(pjmedia_vid_port_get_stream(media->render_port), media->render_param);
}

/// Pictures keep in step with the peer's sound.
void set_av_sync(ko_system_context* context, pjmedia_vid_port* port)
{
    pjmedia_vid_port_set_av_sync_param(port, PJMEDIA_AV_SYNC_THRESHOLD,
                                       static_cast<int32_t>(params_of(context).video.av_sync_threshold_ms));
}

/// The same renderer for the same peer, as long as he has it: events may come late.
ko_participant_snapshot find_viewed_peer(ko_system_context* context, const pjmedia_event* event)
{
    // The name finds the peer, and the publisher tells whether it is still the same renderer. If
    // the renderer was replaced after the event was posted, the addresses differ and the caller
    // gets an empty snapshot, which it takes as a reason to ignore the event.
    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_participant_snapshot peer = group_call_snapshot_by_user(group, event->source_name);
    return peer.valid && peer.media->render_port == event->publisher ? peer : ko_participant_snapshot{};
}

void follow_format(ko_system_context* context, const ko_participant_snapshot& peer)
{
    read_render_param(context, peer.media);
    // The orientation has to be stored before the scale is set, because fills_window reads it from
    // the participant when it compares the peer's pictures with this device.
    participant_snapshot_set_orientation(peer, pjmedia_vid_port_get_orientation(peer.media->render_port));
    if (const ko_participant_snapshot self = self_of(context); self.valid)
        set_render_scale_type_for_participant(context, peer, self.orientation);
}

/// Whether the pictures fill the window. Otherwise all of each picture is seen.
bool fills_window(ko_system_context* context, const ko_participant_snapshot& peer, ko_device_orientation own)
{
    // The tests go from the strongest to the weakest: a shared screen fills the window even in a
    // larger group or with a fixed scale. After that, more than two parties or a fixed scale rule
    // filling out, and the orientations are compared last.
    const ko_call_info_view call = call_info_of(context);
    if (peer.is_sharing_screen && call.can_share_screen)
        return true;
    if (!group_call_is_two_party(ko_system_context_get_group_call(context)) || call.fixed_render_scale)
        return false;
    // When the call doesn't compare orientations, the lock parameter alone decides: pictures fill
    // the window unless the orientation is locked.
    if (!call.scale_by_orientation)
        return !params_of(context).video.lock_video_orientation;
    // A half turn keeps the shape of a picture, so quarter turns of 0 and 2 count alike, and so do
    // 1 and 3.
    const bool is_peer_upright = participant_snapshot_get_orientation(peer) % 2 == 0;
    const bool is_own_upright = own % 2 == 0;
    return is_peer_upright != is_own_upright;
}

}  // namespace

// ---- making them ----

pj_status_t init_vid_capture_port(ko_system_context* context, void* window, int32_t device_id, int32_t stream_id)
{
    const ko_participant_snapshot self = self_of(context);
    // The index is checked before it picks a slot below, so a bad stream_id ends here as an
    // invalid argument.
    if (!self.valid || stream_id < 0 || stream_id >= KO_VIDEO_STREAMS)
        return pj_invalid_arg(PJ_EBUG);
    participant_vid_stream_slot& slot = self.media->vid_stream_slot[stream_id];
    // An open port counts as success and is left as it is: the window and device_id of this call
    // then have no effect. To change the camera, the old port has to be destroyed first.
    if (slot.capture_port) {
        PJ_LOG(4, SENDER, "requested capture port %d is already created", stream_id);
        return PJ_SUCCESS;
    }
    // The device list is brought up to date before the defaults are asked for, as those are chosen
    // from that list.
    if (pjmedia_vid_dev_need_refresh())
        pjmedia_vid_dev_refresh();
    const ko_media_params& params = params_of(context);
    pjmedia_vid_port_param param;
    if (const pj_status_t status = set_common_param(PJMEDIA_DIR_CAPTURE, stream_id, slot.vid_stream, window, &param))
        return status;
    param.device.creator_flag = self.is_sharing_screen;
    // Or-ed in, so the parameter can switch pulling on but can't switch it off where the device
    // defaults ask for it.
    param.device.pull |= params.force_passive_capture_dev_stream_role;
    // An invalid id means that no particular camera is wanted, and the default one chosen by
    // set_common_param stays.
    if (device_id != PJMEDIA_VID_INVALID_DEV)
        param.device.cap_id = device_id;
    param.filter_mode = params.vid_rc.scale_filter_mode;
    param.frame_interval = params.vid_rc.encoder_param.comb_psnr_sample_interval;
    param.start_clock_on_connect = params.enable_clock_thread_pause_resume;

    const pjmedia_format& wanted = param.device.fmt;
    PJ_LOG(3, SENDER, "init_vid_capture_port capture res: %dx%d, fmt: (id: 0x%x, %s)", wanted.vid.width,
           wanted.vid.height, wanted.id, pjmedia_fourcc_text(wanted.id).text);
    if (const pj_status_t status =
            open_port(context, self.jid_text, video_capture_event_cb, &param, &slot.capture_port))
        return status;
    // Kept once the port is open, so a failed attempt doesn't touch the former value.
    // video_capture_event_cb replaces it when the device reports another format.
    media_of(context).capture_format = param.device.fmt;
    // Needs the open port, and has no say in the result: a camera whose orientation can't be
    // refreshed is still a usable one.
    apply_orientation(context, self, slot.capture_port);
    return PJ_SUCCESS;
}

pj_status_t init_vid_render_port(ko_system_context* context, const ko_participant_snapshot& peer, int32_t stream_id)
{
    // The own participant has no renderer here. A peer has a single one for all his stream slots;
    // stream_id merely picks the stream whose format it starts with.
    if (!peer.valid || peer.is_self)
        return pj_invalid_arg();
    participant_media* media = peer.media;
    // A renderer kept from an earlier stream is used again with the settings it was opened with.
    // Whatever must follow the new stream is set in connect_render_port.
    if (media->render_port)
        return PJ_SUCCESS;
    const ko_media_params& params = params_of(context);
    pjmedia_vid_port_param param;
    if (const pj_status_t status = set_common_param(
            PJMEDIA_DIR_RENDER, stream_id, media->vid_stream_slot[stream_id].vid_stream, media->render_window, &param))
        return status;
    param.enable_size_check = params.enable_frame_info_based_fmt_update;
    // A negative count is raised to 0 before the cast, as -1 would otherwise turn into 4294967295
    // buffers.
    param.render_buffer_count = static_cast<uint32_t>(std::max(params.vid_port_renderer_buffer_count, 0));
    param.enable_dtx_check = params.enable_av_sync_dtx_check;
    param.enable_dtx_check_paused = params.enable_av_sync_dtx_check_paused;
    // Belongs before open_port, because the device gets these values along with the parameters it
    // is created with.
    set_orientation(context, peer, &param.device);

    const pjmedia_format& wanted = param.device.fmt;
    // The denominator is at least 1 here, so a format without a rate can't divide by zero: 30/1 is
    // logged as 30, and 0/0 as 0.
    PJ_LOG(3, SENDER, "create_and_connect_video_stream render fmt res: %dx%d, fps: %d, id: %x, peer_orientation: %d",
           wanted.vid.width, wanted.vid.height, wanted.vid.fps.num / std::max(wanted.vid.fps.den, 1), wanted.id,
           participant_snapshot_get_orientation(peer));
    return open_port(context, peer.jid_text, video_render_event_cb, &param, &media->render_port);
}

// ---- joining them to streams ----

pj_status_t connect_capture_port(ko_system_context* context, const ko_participant_snapshot& self, int32_t stream_id)
{
    participant_vid_stream_slot& slot = self.media->vid_stream_slot[stream_id];
    // The camera is the one that the call has chosen, without a window. A port kept by
    // disconnect_and_destroy_vid_capture_port with `destroys` unset skips this step and goes
    // straight to the new stream.
    if (!slot.capture_port) {
        PJ_LOG(4, SENDER, "init_vid_capture_port stream_id = %d", stream_id);
        if (const pj_status_t status =
                init_vid_capture_port(context, nullptr, media_of(context).capture_dev_id, stream_id)) {
            PJ_LOG(1, SENDER, "connect_video_stream_for_participant init_vid_capture_port failed: %d", status);
            return fail(context, KO_SETUP_ERROR_VIDEO_CAPTURE_INIT_FAILED, status);
        }
    }
    pjmedia_port* encoding = port_of(slot.vid_stream);
    // With `false` the video port doesn't own the stream's port, so destroying the one leaves the
    // other to its stream.
    if (const pj_status_t status = pjmedia_vid_port_connect(slot.capture_port, encoding, false)) {
        PJ_LOG(1, SENDER,
               "connect_video_stream_for_participant pjmedia_vid_port_connect (capture) failed: %d, primary_port: %d",
               status, stream_id == 0);
        return status;
    }
    // Format and rate limits are passed on between connecting and starting, so that the camera
    // knows them before it delivers its first picture.
    broadcast_encode_format_changed(encoding, self.jid_text);
    limit_capture_rate(context, slot.capture_port);
    // While the video is paused or stopped, the port stays connected but the camera isn't switched
    // on. That is a success and leaves no set-up error.
    if (participant_snapshot_video_paused_or_stopped(self))
        return PJ_SUCCESS;
    const pj_status_t status = pjmedia_vid_port_start(slot.capture_port);
    if (status == PJ_SUCCESS)
        return status;
    PJ_LOG(1, SENDER,
           "connect_video_stream_for_participant pjmedia_vid_port_start (capture) failed for %s: %d, primary_port: %d",
           self.log_text, status, stream_id == 0);
    // The port stays connected after a failed start. Should the camera start later after all,
    // video_capture_event_cb takes this error back.
    return fail(context, KO_SETUP_ERROR_VIDEO_CAPTURE_START_FAILED, status);
}

pj_status_t connect_render_port(ko_system_context* context, const ko_participant_snapshot& peer, int32_t stream_id)
{
    participant_media* media = peer.media;
    // Succeeds at once when there is a renderer already, so the settings below reach a new and a
    // kept one alike.
    if (const pj_status_t status = init_vid_render_port(context, peer, stream_id)) {
        PJ_LOG(1, SENDER, "connect_video_stream_for_participant init_vid_render_port failed for %s: %d", peer.log_text,
               status);
        return fail(context, KO_SETUP_ERROR_VIDEO_RENDER_INIT_FAILED, status);
    }
    set_av_sync(context, media->render_port);
    pjmedia_vid_port_set_resume_latency_tracking(media->render_port,
                                                 params_of(context).disable_freeze_metrics_when_paused);
    pjmedia_vid_stream* stream = media->vid_stream_slot[stream_id].vid_stream;
    // Both may be newer than the shared screen.
    pjmedia_vid_port_set_rendering_screen_share_content(media->render_port, peer.is_sharing_screen);
    pjmedia_vid_stream_set_simulcast_flag(stream, peer.is_sharing_screen);
    if (const pj_status_t status = pjmedia_vid_port_connect(media->render_port, port_of(stream), false)) {
        PJ_LOG(1, SENDER, "connect_video_stream_for_participant pjmedia_vid_port_connect (render) failed for %s: %d",
               peer.log_text, status);
        return status;
    }
    // Read after connecting, when the device stream exists and has its stream's port, and kept for
    // those who ask for the renderer's parameters later.
    read_render_param(context, media);
    const pj_status_t status = pjmedia_vid_port_start(media->render_port);
    if (status == PJ_SUCCESS)
        return status;
    PJ_LOG(1, SENDER, "connect_video_stream_for_participant pjmedia_vid_port_start (render) failed for %s: %d",
           peer.log_text, status);
    return fail(context, KO_SETUP_ERROR_VIDEO_RENDER_START_FAILED, status);
}

// ---- taking them away ----

namespace {

/// A device that can't be stopped lets go of the stream all the same.
void take_port(ko_system_context* context, pjmedia_vid_port** port, pjmedia_event_cb callback, const char* kind,
               bool destroys)
{
    // Stop comes first, so that the device no longer moves pictures while it is parted from the
    // stream. Errors are logged and the next step is taken regardless, because the caller is about
    // to give up the stream.
    if (const pj_status_t status = pjmedia_vid_port_stop(*port))
        PJ_LOG(1, SENDER, "Error stopping %s vid port: %d", kind, status);
    if (const pj_status_t status = pjmedia_vid_port_disconnect(*port))
        PJ_LOG(1, SENDER, "Error disconnecting %s vid port: %d", kind, status);
    // A kept port also keeps its event subscription, so connecting it to the next stream must not
    // subscribe again.
    if (!destroys)
        return;
    // The subscription is removed while the port still exists, with the values that open_port
    // gave. The pointer is then cleared before the port is destroyed, so the field doesn't hold a
    // dead address at any time.
    pjmedia_event_unsubscribe(nullptr, callback, context->call_ctx, *port);
    pjmedia_vid_port_destroy(std::exchange(*port, nullptr));
}

}  // namespace

void disconnect_and_destroy_vid_capture_port(ko_system_context* context, participant_vid_stream_slot* slot,
                                             bool destroys)
{
    if (slot->capture_port)
        take_port(context, &slot->capture_port, video_capture_event_cb, "capture", destroys);
}

void disconnect_and_destroy_vid_render_port(ko_system_context* context, const ko_participant_snapshot& peer,
                                            bool destroys)
{
    participant_media* media = peer.media;
    if (!media->render_port)
        return;
    take_port(context, &media->render_port, video_render_event_cb, "render", destroys);
    // The memory belongs to the call's pool and stays for the next renderer; just its contents are
    // reset, so that they don't describe a device that is gone.
    if (destroys && media->render_param)
        *media->render_param = {};
}

// ---- how a peer's pictures lie in their window ----

pj_status_t set_render_scale_type_for_participant(ko_system_context* context,
                                                  const ko_participant_snapshot& participant,
                                                  ko_device_orientation orientation)
{
    if (!participant.valid)
        return pj_invalid_arg();
    // Nothing to scale is no error: callers may pass the own participant or a peer without a
    // renderer, and get success.
    if (participant.is_self || !participant.is_in_call || !participant.media->render_port)
        return PJ_SUCCESS;
    pjmedia_vid_dev_cap_value value;
    // The answer becomes 1 for filling the window and 0 for showing the whole picture.
    pjmedia_vid_dev_cap_value_set_uint(&value, fills_window(context, participant, orientation));
    const pj_status_t status = pjmedia_vid_dev_stream_set_cap(
        pjmedia_vid_port_get_stream(participant.media->render_port), PJMEDIA_VID_DEV_CAP_SCALE, &value);
    if (status != PJ_SUCCESS)
        PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_set_cap failed to set scale type for participant: %s with status %d",
               participant.log_text, status);
    return status;
}

// ---- events; they are posted ----

pj_status_t video_capture_event_cb(const pjmedia_event* event, void* call_ctx)
{
    ko_system_context context{static_cast<ko_call_ctx*>(call_ctx)};
    // Taken before the participants are looked at, and held to the end, so the port found below
    // can't be taken away meanwhile.
    const ko_engine_mutexes_guard lock;
    const ko_participant_snapshot self = self_of(&context);
    const auto is_its_port = [&](const participant_vid_stream_slot& slot) {
        return slot.capture_port == event->publisher;
    };
    // Any of the own slots may be the publisher's. A late event of a destroyed port matches none
    // of them and is reported as ignored.
    if (!self.valid || std::ranges::none_of(self.media->vid_stream_slot, is_its_port))
        return PJ_EIGNORED;
    call_media_state& media = media_of(&context);
    if (event->type == PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED)
        media.capture_format = pjmedia_event_get_data<PJMEDIA_EVENT_DEVICE_FORMAT_CHANGED>(event).new_fmt;
    if (event->type != PJMEDIA_EVENT_VIDEO_CAPTURE_STARTED)
        return PJ_SUCCESS;
    media.capture_started = true;
    // A camera that runs disproves the two capture errors, so they are cleared. Another set-up
    // error has nothing to do with the camera and stays.
    const ko_call_setup_error_type error = ko_system_context_get_setup_error_type(&context);
    if (error == KO_SETUP_ERROR_VIDEO_CAPTURE_INIT_FAILED || error == KO_SETUP_ERROR_VIDEO_CAPTURE_START_FAILED)
        ko_system_context_set_setup_error_type(&context, KO_SETUP_ERROR_NONE);
    return ko_system_context_post_media_event(&context, KO_MEDIA_VIDEO_CAPTURE_STARTED, nullptr);
}

pj_status_t video_render_event_cb(const pjmedia_event* event, void* call_ctx)
{
    ko_system_context context{static_cast<ko_call_ctx*>(call_ctx)};
    const ko_engine_mutexes_guard lock;
    const ko_participant_snapshot peer = find_viewed_peer(&context, event);
    if (!peer.valid || ko_system_context_is_call_ending(&context))
        return PJ_EIGNORED;
    if (event->type == PJMEDIA_EVENT_FMT_CHANGED) {
        // The stored orientation and the scale are renewed before the application hears of the new
        // format, so it finds them up to date.
        follow_format(&context, peer);
        return ko_system_context_post_media_event(&context, KO_MEDIA_VIDEO_RENDER_FORMAT_CHANGED,
                                                  participant_snapshot_get_jid_str(peer));
    }
    if (event->type != PJMEDIA_EVENT_VIDEO_RENDER_STARTED)
        return PJ_SUCCESS;
    participant_snapshot_set_video_render_started(peer, true);
    pj_timestamp& first = media_of(&context).first_render_time;
    // Zero stands for "no picture yet". The first renderer to start sets the time for the whole
    // call, and that of a second peer leaves it alone.
    if (first.u64 == 0)
        first = pj_now();
    return ko_system_context_post_media_event(&context, KO_MEDIA_VIDEO_RENDER_STARTED,
                                              participant_snapshot_get_jid_str(peer));
}
