/// Which video codecs all sides of the call have.

#include "records/video_codecs.h"

#include <algorithm>
#include <bit>
#include <ranges>
#include <string>

#include <ko/names.h>
#include <ko/parse.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_pictures.h>

#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

constexpr char SENDER[] = "ko_call";

const char* device_orientation_name(ko_device_orientation orientation)
{
    switch (orientation) {
        case kDeviceOrientationUnknown:
            return "kDeviceOrientationUnknown";
        case kDeviceOrientationPortrait:
            return "kDeviceOrientationPortrait";
        case kDeviceOrientationLandscapeLeft:
            return "kDeviceOrientationLandscapeLeft";
        case kDeviceOrientationPortraitUpsideDown:
            return "kDeviceOrientationPortraitUpsideDown";
        case kDeviceOrientationLandscapeRight:
            return "kDeviceOrientationLandscapeRight";
    }
    return "WRONG ORIENT VALUE";
}

}  // namespace

// ---- codecs ----

pj_status_t vid_codec_list_parse(std::string_view text, vid_codec_caps* caps)
{
    if (!caps || text.size() >= sizeof(signaling_video_info::vid_dec))
        return pj_invalid_arg();

    caps->mask = 0;
    std::ranges::fill(caps->priorities, 0);
    for (const auto item : std::views::split(text, ',')) {
        const std::string_view entry(item.begin(), item.end());
        const size_t colon = entry.find(':');
        const uint32_t codec = vid_codec_name_parse(entry.substr(0, colon));
        if (!codec)
            continue;
        int32_t priority = 0;
        if (colon != std::string_view::npos)
            ko_parse_int32(&priority, std::string(entry.substr(colon + 1)));
        caps->mask |= codec;
        caps->priorities[std::countr_zero(codec)] = priority;
    }
    return PJ_SUCCESS;
}

pj_status_t vid_codec_list_to_text(const vid_codec_caps& caps, bool with_priorities, char* buffer, size_t size)
{
    if (!buffer || size == 0)
        return pj_invalid_arg();
    buffer[0] = '\0';

    std::string text;
    for (uint32_t i = 0; i < KO_VIDEO_CODECS; i++) {
        if (!(caps.mask >> i & 1))
            continue;
        if (!text.empty())
            text += ',';
        text += vid_codec_bit_to_name(1U << i);
        const int32_t priority = caps.priorities[i];
        if (with_priorities && priority != 0 && priority != INT32_MIN)
            text += ':' + std::to_string(priority);
    }
    if (text.size() >= size)
        return PJ_ETOOSMALL;
    text.copy(buffer, text.size());
    buffer[text.size()] = '\0';
    return PJ_SUCCESS;
}

pj_status_t apply_vid_codec_list(call_media_state* media, std::string_view text)
{
    vid_codec_caps peer;
    if (const pj_status_t status = vid_codec_list_parse(text, &peer); status != PJ_SUCCESS)
        return status;
    media->codec_mask &= peer.mask;
    for (size_t i = 0; i < KO_VIDEO_CODECS; i++)
        media->dec_priority[i] = std::max(media->dec_priority[i], peer.priorities[i]);
    return PJ_SUCCESS;
}

void fill_platform_feature_masks(ko_call_ctx* ctx)
{
    call_media_state& media = ctx->media;
    if (const ko_feature_query_callback ask = ko_call_engine().callbacks.features) {
        ko_platform_features features;
        ask(&features);
        // Always there, until it fails in this call; the platform's own only makes it better.
        const bool has_fallen_back = media.codec_scheme == kVideoCodecSchemeVPX;
        uint32_t codecs = has_fallen_back ? 0U : uint32_t{KO_VIDEO_CODEC_H264};
        if (features.h265)
            codecs |= KO_VIDEO_CODEC_H265;
        if (features.vpx)
            codecs |= KO_VIDEO_CODEC_VP8;  // nothing here decodes VP9
        ctx->video.own_codecs = media.dec_codec_mask = codecs;
        if (features.h265_decoding)
            media.dec_codec_mask |= KO_VIDEO_CODEC_H265;
        media.h264_allowed = features.h264 && !has_fallen_back;
    }
    media.codec_mask = ctx->video.own_codecs;
    std::ranges::fill(media.dec_priority, INT32_MIN);
}

void group_codec_nego_log(ko_call_ctx* ctx)
{
    const uint32_t common = ctx->media.codec_mask;
    fill_platform_feature_masks(ctx);
    ctx->media.codec_mask &= common;
    PJ_LOG(3, SENDER, "Gcall_codec_nego: Out common codec cap after receiving group offer is %u",
           ctx->media.codec_mask);
}

// ---- the camera ----

int32_t capture_orientation(const pjmedia_vid_camera& camera, ko_device_orientation device, bool is_locked,
                            bool is_group_call)
{
    const int32_t camera_turns = std::max(camera.rotation - 1, 0);
    const int32_t device_turns = std::max(device - 1, 0);
    const bool is_landscape = device == kDeviceOrientationLandscapeLeft || device == kDeviceOrientationLandscapeRight;

    int32_t display_turns = camera_turns;
    if (!is_locked)
        display_turns += camera.is_front_facing ? device_turns : 4 - device_turns;
    else if (is_landscape && camera.is_front_facing == is_group_call)
        display_turns += 2;
    return (4 - display_turns % 4) % 4;
}

pj_status_t refresh_capture_video_orientation(ko_call_ctx* ctx)
{
    ko_call_participant* self = call_get_self(ctx);
    if (!self) {
        PJ_LOG(1, SENDER, "refresh_capture_video_orientation cannot find self participant");
        return PJ_EBUG;
    }
    pjmedia_vid_camera camera;
    const pj_status_t status = get_own_camera(&ctx->context, &camera);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "refresh_capture_video_orientation: no information about the capture device: %d", status);
        return status;
    }
    const ko_device_orientation device = self->device.video_orientation;
    self->info.video_orientation = capture_orientation(
        camera, device, ctx->voip_params->media.video.lock_video_orientation, ctx->group.is_group_call);
    ctx->video.is_front_camera = camera.is_front_facing;
    PJ_LOG(4, SENDER,
           "refresh_capture_video_orientation camera video rotation: %d, device orientation: %s(%d), self video "
           "orientation: %d degree",
           camera.rotation, device_orientation_name(device), device, self->info.video_orientation * 90);
    return PJ_SUCCESS;
}
