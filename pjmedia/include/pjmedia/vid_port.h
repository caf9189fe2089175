#pragma once

/// Video ports: they tie a capture or render device to the streams.

#include <ko/media_terms.h>

struct ko_video_quality_query;
struct pjmedia_vid_port;

/// Capture ports only: one frame of so many is kept to measure the encoder's quality; 0: none.
void pjmedia_vid_port_set_frame_interval(pjmedia_vid_port* port, int32_t frames);
/// Frames to render whose size differs from the port's format change that format.
void pjmedia_vid_port_set_size_check(pjmedia_vid_port* port, bool on);
/// Whether synchronisation with the sound minds silence that is not sent, and the same while the video is paused.
void pjmedia_vid_port_set_enable_av_sync_dtx_check(pjmedia_vid_port* port, bool on);
void pjmedia_vid_port_set_enable_av_sync_dtx_check_paused(pjmedia_vid_port* port, bool on);
/// 3 while too many pictures freeze, else 0.
int32_t pjmedia_vid_port_check_low_fps(pjmedia_vid_port* port, const ko_video_quality_query& query);
/// Milliseconds for which pictures came in that codec, up to now.
int32_t pjmedia_vid_port_get_codec_active_time(pjmedia_vid_port* port, ko_video_codec codec);
/// The port's clock rests until the port is connected.
void pjmedia_vid_port_set_start_clock_on_connect(pjmedia_vid_port* port, bool on);
/// The port stays locked while it converts a captured frame.
void pjmedia_vid_port_set_capture_locking(pjmedia_vid_port* port, bool on);

/// Capture ports only: quarter turns by which the peers rotate the pictures, 0 to 3.
void pjmedia_vid_port_set_orientation(pjmedia_vid_port* port, int32_t orientation);

/// Starts the device and the port's clock.
pj_status_t pjmedia_vid_port_start(pjmedia_vid_port* port);
/// The device shows its pictures in that window of the application. PJ_SUCCESS also when it never
/// shows any.
pj_status_t pjmedia_vid_port_set_window(pjmedia_vid_port* port, void* window);

/// Shows the frame that the device got last once more.
void pjmedia_vid_port_render_last_frame(pjmedia_vid_port* port);

/// How a camera is mounted.
struct pjmedia_vid_camera {
    int32_t rotation = 1;  ///< of its pictures: 1 none, then a quarter turn each up to 4
    bool is_front_facing = false;
};
/// Of a capture port's device; without a port, of the default one.
pj_status_t pjmedia_vid_port_get_camera(const pjmedia_vid_port* port, pjmedia_vid_camera* out);
