#pragma once

/// The cameras and renderers of a call's video streams. Under the stream mutex.

#include <ko/system_context.h>

struct ko_participant_snapshot;
struct participant_vid_stream_slot;
struct pjmedia_event;

/// Makes the peer's renderer, unless there is one. It shows the pictures in the window that the application gave.
pj_status_t init_vid_render_port(ko_system_context* context, const ko_participant_snapshot& peer, int32_t stream_id);

/// Joins the camera to the own stream, or the peer's stream to his renderer, and makes what is missing. What went wrong
/// is kept as the call's set-up error.
pj_status_t connect_capture_port(ko_system_context* context, const ko_participant_snapshot& self, int32_t stream_id);
pj_status_t connect_render_port(ko_system_context* context, const ko_participant_snapshot& peer, int32_t stream_id);

/// Nothing of the port uses the stream any more when these return, whatever the device answered. With `destroys` the
/// port goes too; otherwise the next stream gets it.
void disconnect_and_destroy_vid_capture_port(ko_system_context* context, participant_vid_stream_slot* slot,
                                             bool destroys);
void disconnect_and_destroy_vid_render_port(ko_system_context* context, const ko_participant_snapshot& peer,
                                            bool destroys);

// ---- events; the user data is the call context ----

pj_status_t video_capture_event_cb(const pjmedia_event* event, void* call_ctx);
pj_status_t video_render_event_cb(const pjmedia_event* event, void* call_ctx);
