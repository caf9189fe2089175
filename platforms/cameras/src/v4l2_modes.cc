/// Asks the kernel for the formats of a camera. Of ranges, the usual sizes and rates count.

#include "v4l2_modes.h"

#include <algorithm>
#include <utility>

#include <pj/log.h>

namespace {

// Builds a flat list of modes by asking the kernel in three nested steps: the pixel formats, the
// sizes of each, and the intervals of each size. One loop serves all three steps and ends at the
// first error, which is also how the kernel marks the end of a list, so a failing call shortens
// the result and isn't reported. Each combination that passes the checks becomes a mode, and
// Motion-JPEG adds a second one that is decoded to NV12.
constexpr char SENDER[] = "video_capture_driver";
/// No camera has as many formats, sizes or rates.
constexpr uint32_t MAX_ENTRIES = 128;

struct frame_size {
    uint32_t width = 0;
    uint32_t height = 0;
};
constexpr frame_size USUAL_SIZES[] = {{1920, 1080}, {1280, 720}, {960, 540}, {848, 480}, {640, 480},
                                      {640, 360},   {352, 288},  {320, 240}, {320, 180}, {176, 144}};
constexpr uint32_t USUAL_RATES[] = {60, 30, 25, 20, 15, 10, 5};

video_type type_of(uint32_t pixel_format)
{
    switch (pixel_format) {
        case V4L2_PIX_FMT_YUV420:
            return VIDEO_TYPE_I420;
        case V4L2_PIX_FMT_BGR24:
            return VIDEO_TYPE_RGB24;
        case V4L2_PIX_FMT_YUYV:
            return VIDEO_TYPE_YUY2;
        case V4L2_PIX_FMT_YVU420:
            return VIDEO_TYPE_YV12;
        case V4L2_PIX_FMT_UYVY:
            return VIDEO_TYPE_UYVY;
        case V4L2_PIX_FMT_MJPEG:
            return VIDEO_TYPE_MJPEG;
        case V4L2_PIX_FMT_NV21:
            return VIDEO_TYPE_NV21;
        case V4L2_PIX_FMT_NV12:
            return VIDEO_TYPE_NV12;
        // The two differ only in whether the fourth byte holds alpha or nothing.
        case V4L2_PIX_FMT_ABGR32:
        case V4L2_PIX_FMT_XBGR32:
            return VIDEO_TYPE_BGRA;
        default:
            return VIDEO_TYPE_UNKNOWN;
    }
}

/// Calls `take` with each entry of one of the kernel's lists, until that says no.
template <class Entry, class Take>
void for_each_entry(const v4l2_calls& calls, int fd, unsigned long request, Entry entry, Take take)
{
    // The same entry is used for each call, so the pixel format and size that the caller filled in
    // stay with the request. The bound ends the loop for a driver that never reports the end of
    // its list.
    for (entry.index = 0; entry.index < MAX_ENTRIES; entry.index++) {
        if (calls.control(fd, request, &entry) != 0 || !take(std::as_const(entry)))
            return;
    }
}

template <class Take>
void for_each_format(const v4l2_calls& calls, int fd, Take take)
{
    v4l2_fmtdesc format = {};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    for_each_entry(calls, fd, VIDIOC_ENUM_FMT, format, take);
}

bool is_within(const v4l2_frmsize_stepwise& range, const frame_size& size)
{
    const auto fits = [](uint32_t value, uint32_t least, uint32_t most, uint32_t step) {
        // Steps count from the least value, not from zero: from 160 in steps of 16, 1280 fits,
        // being 70 steps up. The first comparison keeps the subtraction from wrapping, and a step
        // of 0 is taken as 1 to avoid dividing by zero.
        return value >= least && value <= most && (value - least) % std::max(step, 1U) == 0;
    };
    return fits(size.width, range.min_width, range.max_width, range.step_width) &&
           fits(size.height, range.min_height, range.max_height, range.step_height);
}

std::vector<frame_size> list_sizes(const v4l2_calls& calls, int fd, uint32_t pixel_format)
{
    std::vector<frame_size> sizes;
    v4l2_frmsizeenum request = {};
    request.pixel_format = pixel_format;
    for_each_entry(calls, fd, VIDIOC_ENUM_FRAMESIZES, request, [&](const v4l2_frmsizeenum& entry) {
        if (entry.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
            sizes.push_back({entry.discrete.width, entry.discrete.height});
            return true;
        }
        // Continuous ranges arrive here too; the kernel describes them as ranges with steps of 1.
        std::ranges::copy_if(USUAL_SIZES, std::back_inserter(sizes),
                             [&](const frame_size& size) { return is_within(entry.stepwise, size); });
        return false;  // a range is the only entry
    });
    // Colours belong to squares of four pixels, and no picture is larger than the media framework can take.
    std::erase_if(sizes, [](const frame_size& size) {
        // Drops 641x480, for example. The upper limit also keeps the later conversion to int32_t
        // within range.
        return size.width == 0 || size.height == 0 || size.width % 2 || size.height % 2 || size.width > UINT16_MAX ||
               size.height > UINT16_MAX;
    });
    return sizes;
}

/// Whether a rate lies between the shortest and the longest interval.
bool is_within(const v4l2_frmival_stepwise& range, uint32_t rate)
{
    // Compares 1/rate with both ends, multiplied out to avoid fractions. For 1/30 to 1/5 s, a rate
    // of 30 passes with 30 <= 30 and 30 >= 5, while 60 fails with 60 > 30. The products need 64
    // bits, as both factors have 32.
    return uint64_t{range.min.numerator} * rate <= range.min.denominator &&
           uint64_t{range.max.numerator} * rate >= range.max.denominator;
}

std::vector<v4l2_fract> list_intervals(const v4l2_calls& calls, int fd, uint32_t pixel_format, const frame_size& size)
{
    std::vector<v4l2_fract> intervals;
    v4l2_frmivalenum request = {};
    request.pixel_format = pixel_format;
    request.width = size.width;
    request.height = size.height;
    for_each_entry(calls, fd, VIDIOC_ENUM_FRAMEINTERVALS, request, [&](const v4l2_frmivalenum& entry) {
        if (entry.type == V4L2_FRMIVAL_TYPE_DISCRETE) {
            intervals.push_back(entry.discrete);
            return true;
        }
        // Rates become intervals of 1/rate, highest rate first.
        for (const uint32_t rate : USUAL_RATES) {
            if (is_within(entry.stepwise, rate))
                intervals.push_back({1, rate});
        }
        return false;
    });
    return intervals;
}

void add_modes(const v4l2_calls& calls, int fd, uint32_t pixel_format, std::vector<v4l2_mode>* modes)
{
    const video_type type = type_of(pixel_format);
    for (const frame_size& size : list_sizes(calls, fd, pixel_format)) {
        for (const v4l2_fract& interval : list_intervals(calls, fd, pixel_format, size)) {
            // Must come before the division below, which a numerator of 0 would break. An interval
            // of 2/1 s would give a rate of 0.
            if (interval.numerator == 0 || interval.denominator < interval.numerator)
                continue;  // no rate, or less than one picture a second
            // The rate is rounded down: 1001/30000 s becomes 29. The exact interval is stored
            // beside it, and that is what the driver is asked for at the start.
            const video_capability capability = {static_cast<int32_t>(size.width), static_cast<int32_t>(size.height),
                                                 static_cast<int32_t>(interval.denominator / interval.numerator), type};
            modes->push_back({capability, pixel_format, interval});
            if (type == VIDEO_TYPE_MJPEG) {
                modes->push_back(modes->back());
                // The copy keeps the Motion-JPEG pixel format and changes the capability alone.
                // is_decoded recognizes it by this difference.
                modes->back().capability.format = VIDEO_TYPE_NV12;
            }
        }
    }
}

}  // namespace

std::vector<v4l2_mode> list_v4l2_modes(const v4l2_calls& calls, int fd)
{
    std::vector<v4l2_mode> modes;
    for_each_format(calls, fd, [&](const v4l2_fmtdesc& format) {
        if (type_of(format.pixelformat) == VIDEO_TYPE_UNKNOWN)
            PJ_LOG(3, SENDER, "Unrecogonized format %.4s", reinterpret_cast<const char*>(&format.pixelformat));
        else
            add_modes(calls, fd, format.pixelformat, &modes);
        // An unknown format is passed over, and the ones after it are still read.
        return true;
    });
    return modes;
}

// Stops at the first known format and asks for neither sizes nor rates, so a camera can pass here
// and still have an empty list of modes.
bool has_v4l2_modes(const v4l2_calls& calls, int fd)
{
    bool found = false;
    for_each_format(calls, fd, [&](const v4l2_fmtdesc& format) {
        found = type_of(format.pixelformat) != VIDEO_TYPE_UNKNOWN;
        return !found;
    });
    return found;
}
