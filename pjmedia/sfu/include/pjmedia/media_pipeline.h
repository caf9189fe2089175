#pragma once

/// Media through the service: who sends which stream, and who gets it.

#include <ko/system_context.h>

struct ko_participant_snapshot;

/// Calls through the relay server only. Under the stream mutex.
pj_status_t ko_media_pipeline_init_sfu(ko_system_context* context);

/// Tells the relay which streams this side wants. Under the stream mutex.
void send_stream_subscription_request(ko_system_context* context);
/// Decides which of the two own video streams each peer gets, and tells the relay. Takes the stream mutex.
pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context* context);

// ---- pausing; `parts` are ko_video_parts. These take the stream mutex ----

/// `stops_camera`: the device stops too. `state` is what the peers are told, paused or stopped.
pj_status_t pause_video_stream(ko_system_context* context, uint32_t parts, bool stops_camera, ko_video_state state);
/// The same arguments that it was paused with.
pj_status_t call_resume_video(ko_system_context* context, uint32_t parts, bool starts_camera, ko_video_state state);
void set_peer_video_render_paused(const ko_participant_snapshot& peer, bool paused);

// All participants' streams, while the network path starts anew; `dirs` is a pjmedia_dir. Under the stream mutex.

void pause_streams_for_participant(ko_group_call* group, uint32_t dirs);
void resume_streams_for_participant(ko_group_call* group, uint32_t dirs);
void pause_video_stream_for_participant(ko_group_call* group, uint32_t dirs);
void resume_video_stream_for_participant(ko_group_call* group, uint32_t dirs);
