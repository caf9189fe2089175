/// Chooses what a call is offered of a camera.

#include "offered_capabilities.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include <pj/log.h>

namespace {

// Turns a camera's formats into the list a call may choose from. Formats beyond the limits are
// dropped, the rest sorted with the best first, duplicates removed, and only NV12 and YUY2 kept.
// The fallback has to be worked out along the way: from the full list before anything is dropped,
// then from the best format within the limits before the other types go.
constexpr char SENDER[] = "virtual_capture_dev";

// The limits are for landscape: 720 x 1280 is refused because 1280 exceeds the height of 720. If
// both rate and size are too high, the log names only the rate.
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

/// For a camera whose formats are all too much. The driver makes its pictures smaller, and would cut off what has
/// another shape.
video_capability fit_largest(const std::vector<video_capability>& capabilities)
{
    video_capability fitted = {MAX_OFFERED_WIDTH, MAX_OFFERED_HEIGHT, MAX_OFFERED_FPS, VIDEO_TYPE_NV12};
    const auto largest = std::ranges::max_element(capabilities, {}, video_capability_area);
    if (largest == capabilities.end() || largest->width <= 0 || largest->height <= 0)
        return fitted;
    if (largest->height > largest->width)
        std::swap(fitted.width, fitted.height);
    // Uses the tighter side, and 1.0 prevents enlarging. 1600 x 1200 gives min(1, 0.8, 0.6) = 0.6,
    // thus 960 x 720.
    const double scale = std::min({1.0, static_cast<double>(fitted.width) / largest->width,
                                   static_cast<double>(fitted.height) / largest->height});
    // NV12 shares colour between 2 x 2 pixels, so sides are made even, and at least 2. 1920 x 1088
    // scales to 1271 x 720 and becomes 1270 x 720.
    const auto scaled = [&](int32_t side) { return std::max(static_cast<int32_t>(std::lround(side * scale)) & ~1, 2); };
    fitted.width = scaled(largest->width);
    fitted.height = scaled(largest->height);
    return fitted;
}

int preference(video_type type)
{
    return type == VIDEO_TYPE_NV12 ? 0 : type == VIDEO_TYPE_YUY2 ? 1 : 2;
}

}  // namespace

std::vector<video_capability> choose_offered_capabilities(std::vector<video_capability> capabilities)
{
    video_capability fallback = fit_largest(capabilities);
    std::erase_if(capabilities, is_too_much);
    std::ranges::sort(capabilities, {}, [](const video_capability& each) {
        // Negated values put the largest and fastest first. Width and type at the end bring equal
        // entries together, which unique() needs to find them.
        return std::tuple(-video_capability_area(each), -each.fps, preference(each.format), each.width, each.format);
    });
    const auto same = std::ranges::unique(capabilities);
    capabilities.erase(same.begin(), same.end());

    if (!capabilities.empty())
        fallback = capabilities.front();
    fallback.format = VIDEO_TYPE_NV12;
    std::erase_if(capabilities, [](const video_capability& each) { return preference(each.format) > 1; });
    if (capabilities.empty())
        capabilities.push_back(fallback);
    return capabilities;
}
