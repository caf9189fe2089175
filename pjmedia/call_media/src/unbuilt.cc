// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <utility>

#include <ko/participant_snapshot.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/vid_port.h>

#include "stream_events.h"

// clang-format off

// media_api.h
pj_status_t create_and_connect_video_stream(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t restart_vid_stream_with_vpx(ko_system_context*) { return PJ_SUCCESS; }
pj_status_t set_render_scale_type_for_participant(ko_system_context*, const ko_participant_snapshot&, ko_device_orientation) { return PJ_SUCCESS; }
void update_video_stream_mtu(ko_system_context*) {}
void update_video_stream_orientation(ko_system_context*) {}
void set_ts_logger_of_media(ko_system_context*, ko_ts_logger*) {}

// stream_events.h
void post_vid_stream_event_to_encoding_stream(ko_system_context*, const pjmedia_event*) {}

// clang-format on

// ---- a camera without pictures, so that video calls have a preview; it goes with the last of these bodies ----

namespace {

// Serves all streams that DARK_CAMERA creates. It has static storage because each stream keeps a
// pointer to it. Starting and stopping succeed without doing anything.
constexpr pjmedia_vid_dev_stream_op DARK_STREAM = {
    .get_cap = [](pjmedia_vid_dev_stream*, pjmedia_vid_dev_cap, pjmedia_vid_dev_cap_value*) -> pj_status_t {
        // No capability is known, so a question for the preview window, as has_window in
        // video_pauses.cc asks it, fails and counts as no window.
        return PJMEDIA_EVID_INVCAP;
    },
    .set_cap = [](pjmedia_vid_dev_stream*, pjmedia_vid_dev_cap, const pjmedia_vid_dev_cap_value*) -> pj_status_t {
        return PJMEDIA_EVID_INVCAP;
    },
    .start = [](pjmedia_vid_dev_stream*) { return PJ_SUCCESS; },
    .stop = [](pjmedia_vid_dev_stream*) { return PJ_SUCCESS; },
    .destroy =
        [](pjmedia_vid_dev_stream* stream) {
            // Matches the new in create_stream; the stream must not be used after this.
            delete stream;
            return PJ_SUCCESS;
        },
};

// One capture device that opens like a real one but delivers nothing: create_stream ignores the
// callback it is given, so no frame ever arrives.
constexpr pjmedia_vid_dev_factory_op DARK_CAMERA = {
    .init = [](pjmedia_vid_dev_factory*) { return PJ_SUCCESS; },
    .destroy = [](pjmedia_vid_dev_factory*) { return PJ_SUCCESS; },
    .get_dev_count = [](pjmedia_vid_dev_factory*) { return 1U; },
    .get_dev_info =
        [](pjmedia_vid_dev_factory*, uint32_t, pjmedia_vid_dev_info* out) {
            pj_strncpy_status(out->name, sizeof out->name, "no camera");
            out->dir = PJMEDIA_DIR_CAPTURE;
            out->has_callback = true;
            out->fmt_cnt = 1;
            // The single format on offer. default_param below fills in the same one; keep the two
            // alike, or the default would ask for a format that the device does not list.
            pjmedia_format_init_video(&out->fmt[0], PJMEDIA_FORMAT_I420, 640, 480, 30, 1);
            return PJ_SUCCESS;
        },
    .default_param =
        [](pj_pool_t*, pjmedia_vid_dev_factory*, uint32_t, pjmedia_vid_dev_param* out) {
            out->dir = PJMEDIA_DIR_CAPTURE;
            out->clock_rate = 90'000;
            pjmedia_format_init_video(&out->fmt, PJMEDIA_FORMAT_I420, 640, 480, 30, 1);
            return PJ_SUCCESS;
        },
    .create_stream =
        [](pjmedia_vid_dev_factory*, pjmedia_vid_dev_param*, const pjmedia_vid_dev_cb*, void*,
           pjmedia_vid_dev_stream** out) {
            *out = new pjmedia_vid_dev_stream;
            (*out)->op = &DARK_STREAM;
            // The stream now belongs to whoever asked for it, until the destroy operation deletes
            // it.
            return PJ_SUCCESS;
        },
};

}  // namespace

pj_status_t init_video_devices()
{
    // Static, because the video device subsystem goes on using the factory after this function has
    // returned.
    static pjmedia_vid_dev_factory camera;
    // op doubles as the mark that this was done before, which keeps the same factory from being
    // registered twice. The subsystem has to be initialised before the registration.
    if (camera.op)
        return PJ_SUCCESS;
    camera.op = &DARK_CAMERA;
    pjmedia_vid_dev_subsys_init(ko_global_media_context_get().pool_factory);
    return pjmedia_vid_register_factory(&camera);
}

// Needs an own participant with media and a stream_id that indexes its slots. The new port goes
// straight into the slot, and disconnect_video_streams_for_participant destroys it later.
pj_status_t init_vid_capture_port(ko_system_context* context, void*, int32_t device_id, int32_t stream_id)
{
    const ko_participant_snapshot self = group_call_snapshot_self(ko_system_context_get_group_call(context));
    pjmedia_vid_port_param param;
    if (const pj_status_t status =
            pjmedia_vid_dev_default_param(nullptr, PJMEDIA_VID_DEFAULT_CAPTURE_DEV, &param.device))
        return status;
    // A negative device_id keeps the default camera.
    if (device_id >= 0)
        param.device.cap_id = device_id;
    return pjmedia_vid_port_create(ko_system_context_get_call_pool(context), self.jid_text, context, &param,
                                   &self.media->vid_stream_slot[stream_id].capture_port, nullptr);
}

// Deals with capture ports only; the streams in the slots and the render port are left alone.
pj_status_t disconnect_video_streams_for_participant(ko_system_context*, const ko_participant_snapshot& participant)
{
    if (!participant.valid)
        return PJ_SUCCESS;
    for (participant_vid_stream_slot& slot : participant.media->vid_stream_slot) {
        // The slot is emptied before the port is destroyed, so it does not keep a dead pointer and
        // a repeated call skips it.
        if (pjmedia_vid_port* port = std::exchange(slot.capture_port, nullptr))
            pjmedia_vid_port_destroy(port);
    }
    return PJ_SUCCESS;
}

pj_status_t disconnect_and_destroy_video_stream(ko_system_context* context, bool end_of_video)
{
    if (!end_of_video)
        return PJ_SUCCESS;  // the camera stays for the next stream
    return disconnect_video_streams_for_participant(
        context, group_call_snapshot_self(ko_system_context_get_group_call(context)));
}
