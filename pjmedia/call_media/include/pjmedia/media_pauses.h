#pragma once

/// Pausing the sound and the pictures of a call.

#include <ko/system_context.h>

struct ko_participant_snapshot;

// ---- as the user wants it; `parts` are ko_video_parts. These take the stream mutex ----

/// `stops_camera`: the device stops too. `state` is what the peers are told, paused or stopped.
pj_status_t pause_video_stream(ko_system_context* context, uint32_t parts, bool stops_camera, ko_video_state state);
/// The same arguments that it was paused with.
pj_status_t call_resume_video(ko_system_context* context, uint32_t parts, bool starts_camera, ko_video_state state);

// ---- under the stream mutex ----

/// The peer sends no pictures, or does so again: no gap counts as a freeze meanwhile.
void set_peer_video_render_paused(const ko_participant_snapshot& peer, bool paused);

// All participants' streams, while the network path starts anew; `dirs` is a pjmedia_dir.

void pause_streams_for_participant(ko_group_call* group, uint32_t dirs);
void resume_streams_for_participant(ko_group_call* group, uint32_t dirs);
void pause_video_stream_for_participant(ko_group_call* group, uint32_t dirs);
void resume_video_stream_for_participant(ko_group_call* group, uint32_t dirs);

// One stream, for one vid_pause_type, with its port: the camera's or the renderer's. A stream that is paused for other
// reasons too stays so.

pj_status_t pause_vid_stream_and_stop_port_for_participant(ko_system_context* context,
                                                           const ko_participant_snapshot& participant,
                                                           int32_t stream_id, uint32_t type);
pj_status_t resume_vid_stream_and_start_port_for_participant(ko_system_context* context,
                                                             const ko_participant_snapshot& participant,
                                                             int32_t stream_id, uint32_t type);
