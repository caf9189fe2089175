#pragma once

/// Which video codecs this side and its peers have, and how the device is held.

#include <ko/call_ctx.h>
#include <pjmedia/vid_port.h>

/// Codecs with the priorities of each; INT32_MIN: none was told.
struct vid_codec_caps {
    uint32_t mask = 0;  ///< ko_video_codec
    int32_t priorities[KO_VIDEO_CODECS] = {INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN};
};

/// "VP8,H264:2" and the like. Outside input.
pj_status_t vid_codec_list_parse(std::string_view text, vid_codec_caps* caps);
/// PJ_ETOOSMALL when it doesn't fit. Priorities are left out when `with_priorities` is not set.
pj_status_t vid_codec_list_to_text(const vid_codec_caps& caps, bool with_priorities, char* buffer, size_t size);
/// Of the call's codecs, keeps those that a peer's text lists too.
pj_status_t apply_vid_codec_list(call_media_state* media, std::string_view text);

/// Begins with the codecs that this device has.
void fill_platform_feature_masks(ko_call_ctx* ctx);
/// The same when a group call is offered, but the codecs that all had in common so far still bound it.
void group_codec_nego_log(ko_call_ctx* ctx);

/// Quarter turns by which the peers are to rotate the pictures of this camera, 0 to 3.
int32_t capture_orientation(const pjmedia_vid_camera& camera, ko_device_orientation device, bool is_locked,
                            bool is_group_call);
/// Finds out how the camera stands, for self's next messages. Under the stream mutex.
pj_status_t refresh_capture_video_orientation(ko_call_ctx* ctx);
