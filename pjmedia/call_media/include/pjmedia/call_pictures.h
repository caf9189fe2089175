#pragma once

/// The pictures of a call as its users see them: the own camera with its preview, the peers' windows, shared screens.
/// Under the stream mutex.

#include <ko/system_context.h>

struct ko_participant_snapshot;
struct participant_media;
struct pjmedia_vid_camera;

// ---- the own camera ----

/// Opens the camera, unless that was done, starts it, unless the user turned it off, and shows it in `window`, which is
/// the application's and may be none.
pj_status_t open_video_preview(ko_system_context* context, void* window, int32_t device_id);
/// What the camera tells of itself.
pj_status_t get_own_camera(ko_system_context* context, pjmedia_vid_camera* camera);
/// The own pictures are turned as self's orientation says.
void turn_own_pictures(ko_system_context* context);
/// The camera shows itself again, and not the screen.
void stop_sharing_own_screen(ko_system_context* context);

// ---- the peers ----

/// In the window that the application gave the peer. False when there is nothing to show.
bool show_peer_pictures(const ko_participant_snapshot& peer);
/// Gives the peer a window: what comes is shown there, now or later.
pj_status_t set_peer_window(const ko_participant_snapshot& peer, void* window);
/// The user wants to see the peer again, or for the first time.
void begin_peer_pictures(ko_system_context* context, const ko_participant_snapshot& peer);
/// The peer began or ended to share its screen. `orientation` is that of this side's device.
void follow_peer_screen(ko_system_context* context, const ko_participant_snapshot& peer,
                        ko_device_orientation orientation);

/// Sound goes with pictures from now on, or without.
void set_streams_for_video_call(ko_system_context* context, bool is_video_call);

// ---- what is told about them ----

/// That of the own pictures.
ko_video_codec_scheme get_sent_codec(ko_system_context* context);
/// The bandwidth for which the format of the own pictures was chosen last. PJ_EINVAL when there are none.
pj_status_t get_format_bandwidth(ko_system_context* context, int32_t* value);
/// 3 when the peer's pictures count as frozen, else 0.
int32_t judge_peer_pictures(const participant_media& peer, const ko_video_quality_query& query);
/// In freezes of at least so many half seconds. PJ_EINVAL when there are no pictures.
pj_status_t get_frozen_ms(const participant_media& peer, uint32_t half_seconds, uint32_t* msec);
/// Counts an event of the peer's stream.
void count_picture_event(const participant_media& peer, int32_t event_id, double value);
