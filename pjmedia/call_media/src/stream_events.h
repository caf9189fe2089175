#pragma once

/// What happens when the streams of a call tell something.

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>

struct pjmedia_event;

/// For every participant's audio stream. The user data is the call context: it outlives the call, which may be over
/// when the event's turn comes.
pj_status_t audio_stream_event_cb(const pjmedia_event* event, void* call_ctx);
/// The same for video streams.
pj_status_t video_stream_event_cb(const pjmedia_event* event, void* call_ctx);

// ---- for events of streams of both kinds; under the stream mutex ----

/// To the own audio stream, if there is one.
void post_event_to_audio_stream(ko_system_context* context, const pjmedia_event* event);
/// To the own video stream that the peer gets.
void post_vid_stream_event_to_encoding_stream(ko_system_context* context, const pjmedia_event* event);
/// A peer told what its path carries. True when the own streams are to tell the same.
bool take_peer_initial_bandwidth(ko_system_context* context, const pjmedia_event* event);
/// A peer takes the own video, or no longer does.
pj_status_t ko_call_particpant_set_num_of_peers_video_disabled(ko_system_context* context,
                                                               const ko_participant_snapshot& peer, bool is_subscribed);
/// The event that tells of it. `operation` is for the log.
void take_peer_subscription(ko_system_context* context, const pjmedia_event* event, const char* operation);
