/// Which of a camera's formats serves a driver best.

#include <algorithm>
#include <tuple>

#include "shared_camera.h"

namespace {

/// 0: the pictures are as wanted. 1: their bytes have to change. 2: their size too.
int conversion_of(const video_capability& offered, const video_capability& wanted)
{
    if (offered.width != wanted.width || offered.height != wanted.height)
        return 2;
    return offered.format == wanted.format ? 0 : 1;
}

/// Scaling down keeps more than scaling up.
auto size_cost(const video_capability& offered, const video_capability& wanted)
{
    const bool is_too_small = offered.width < wanted.width || offered.height < wanted.height;
    const int64_t difference = video_capability_area(offered) - video_capability_area(wanted);
    return std::pair(is_too_small, std::abs(difference));
}

/// The highest rate up to the wanted one, else the lowest above it: whoever takes the pictures passes over the surplus.
auto rate_cost(const video_capability& offered, const video_capability& wanted)
{
    return std::pair(offered.fps > wanted.fps, std::abs(offered.fps - wanted.fps));
}

}  // namespace

const video_capability* choose_capability(const std::vector<video_capability>& capabilities,
                                          const video_capability& wanted)
{
    const auto cost = [&](const video_capability& each) {
        // Only the camera itself decodes Motion-JPEG.
        const bool is_useless = (each.format == VIDEO_TYPE_MJPEG) != (wanted.format == VIDEO_TYPE_MJPEG);
        return std::tuple(is_useless, conversion_of(each, wanted), size_cost(each, wanted), rate_cost(each, wanted));
    };
    const auto best = std::ranges::min_element(capabilities, {}, cost);
    return best == capabilities.end() || std::get<0>(cost(*best)) ? nullptr : &*best;
}
