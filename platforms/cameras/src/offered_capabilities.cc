/// Chooses what a call is offered of a camera.

#include "offered_capabilities.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include <pj/log.h>

namespace {

constexpr char SENDER[] = "virtual_capture_dev";

bool is_too_much(const video_capability& capability)
{
    const char* reason = nullptr;
    if (capability.fps > MAX_OFFERED_FPS)
        reason = "FPS too high";
    else if (capability.width > MAX_OFFERED_WIDTH || capability.height > MAX_OFFERED_HEIGHT)
        reason = "Resolution too high";
    else
        return false;
    PJ_LOG(4, SENDER, "Capability %s is invalid. Fps %d, resolution [%d x %d]. %s", video_type_name(capability.format),
           capability.fps, capability.width, capability.height, reason);
    return true;
}

int preference(video_type type)
{
    return type == VIDEO_TYPE_NV12 ? 0 : type == VIDEO_TYPE_YUY2 ? 1 : 2;
}

}  // namespace

std::vector<video_capability> choose_offered_capabilities(std::vector<video_capability> capabilities)
{
    const bool stands_upright = !capabilities.empty() && std::ranges::all_of(capabilities, [](const auto& each) {
        return each.height > each.width;
    });
    std::erase_if(capabilities, is_too_much);
    std::ranges::sort(capabilities, {}, [](const video_capability& each) {
        return std::tuple(-video_capability_area(each), -each.fps, preference(each.format), each.width, each.format);
    });
    const auto same = std::ranges::unique(capabilities);
    capabilities.erase(same.begin(), same.end());

    video_capability fallback = {MAX_OFFERED_WIDTH, MAX_OFFERED_HEIGHT, MAX_OFFERED_FPS, VIDEO_TYPE_NV12};
    if (!capabilities.empty())
        fallback = capabilities.front();
    else if (stands_upright)
        std::swap(fallback.width, fallback.height);  // else most of the picture would be cut off
    fallback.format = VIDEO_TYPE_NV12;
    std::erase_if(capabilities, [](const video_capability& each) { return preference(each.format) > 1; });
    if (capabilities.empty())
        capabilities.push_back(fallback);
    return capabilities;
}
