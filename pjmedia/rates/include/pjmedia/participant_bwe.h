#pragma once

/// The estimators of bandwidth that come and go with a participant's audio stream. Under the stream mutex.

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>

/// Self: for the own streams. They stay with the call; made anew, they begin anew.
void create_sender_bwe(ko_system_context* context, const ko_participant_snapshot& self);
/// Nobody tells them of packets any more.
void detach_sender_bwe(ko_system_context* context);

/// A peer: for what comes from him. None when that fails, or when there is one already.
void create_receive_bwe(ko_system_context* context, const ko_participant_snapshot& peer);
/// The transport tells the estimators of all connected peers when packets take another path. Comes after one was taken
/// out of its record, and before that is destroyed.
void refresh_receive_bwe_list(ko_system_context* context);

/// The estimator of an own video stream is made anew, in the call's pool.
pj_status_t create_video_sender_bwe(ko_system_context* context, int32_t stream_id);

/// What the call's main video is to begin with, in bits per second: by what probing found in this call, and by how
/// earlier ones went.
int32_t get_init_video_bitrate(ko_system_context* context);

/// What the estimator of an own video stream begins with, for `stream_index` 0 or 1. When that is little for the main
/// video, the fast ramp ends before it begins: the path gives no more.
uint32_t ko_get_fast_ramp_initial_bitrate(ko_system_context* context, int32_t stream_index);
