#pragma once

/// Which video codecs this side and its peers have, and how the device is held.

#include <ko/call_ctx.h>

/// Codecs with the priorities of each; INT32_MIN: none was told.
struct vid_codec_caps {
    uint32_t mask = 0;  ///< ko_video_codec
    int32_t priorities[KO_VIDEO_CODECS] = {INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN};
};

/// "VP8,H264:2" and the like. Outside input.
pj_status_t vid_codec_list_parse(std::string_view text, vid_codec_caps* caps);
/// PJ_ETOOSMALL when it doesn't fit. Priorities are left out when `with_priorities` is not set.
pj_status_t vid_codec_list_to_text(const vid_codec_caps& caps, bool with_priorities, char* buffer, size_t size);
/// Keeps what both have.
void merge_vid_codec_caps(vid_codec_caps* caps, const vid_codec_caps& other);

/// Brings the call's own codecs up to date with the platform, the application and the parameters.
void fill_platform_feature_masks(ko_call_ctx* ctx);
/// Logs what a group call's participants have in common.
void group_codec_nego_log(const ko_call_ctx* ctx);

/// PJ_EIGNORED when the device is held as before. Under the stream mutex.
pj_status_t refresh_capture_video_orientation(ko_call_ctx* ctx);
