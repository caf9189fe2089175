/// Pictures with known colours.

#include "testing/simulated_devices/test_picture.h"

#include <algorithm>
#include <cmath>

namespace {

// 256 / 16 = 16 levels of brightness for each number.
constexpr int BRIGHTNESS_STEP = 256 / TEST_PICTURE_NUMBERS;

/// Where the three components of one pixel lie: red, green and blue, or Y, U and V.
struct pixel {
    // They point into the picture itself. All are null for a format that find_pixel() doesn't
    // know, and callers test the first.
    uint8_t* components[3] = {};
    uint8_t* alpha = nullptr;
    bool is_rgb = false;
};

pixel find_pixel(uint32_t format_id, const pjmedia_video_apply_fmt_param& layout, uint32_t x, uint32_t y)
{
    // The offset is computed as size_t, so that large pictures don't overflow 32 bits.
    const auto at = [&](int plane, uint32_t column, uint32_t row) {
        return layout.planes[plane] + size_t{row} * layout.strides[plane] + column;
    };
    switch (format_id) {
        case PJMEDIA_FORMAT_RGB24:
            // Blue comes first in memory: pixel 2 has blue at byte 6, green at 7 and red at 8.
            return {{at(0, 3 * x + 2, y), at(0, 3 * x + 1, y), at(0, 3 * x, y)}, nullptr, true};
        case PJMEDIA_FORMAT_RGBA:
            return {{at(0, 4 * x, y), at(0, 4 * x + 1, y), at(0, 4 * x + 2, y)}, at(0, 4 * x + 3, y), true};
        case PJMEDIA_FORMAT_BGRA:
            return {{at(0, 4 * x + 2, y), at(0, 4 * x + 1, y), at(0, 4 * x, y)}, at(0, 4 * x + 3, y), true};
        case PJMEDIA_FORMAT_YUY2:
            // Two pixels take four bytes, Y U Y V, and x / 2 * 4 is where their group begins.
            // Pixel 5 has its Y at 10 and shares U at 9 and V at 11 with pixel 4.
            return {{at(0, 2 * x, y), at(0, x / 2 * 4 + 1, y), at(0, x / 2 * 4 + 3, y)}};
        case PJMEDIA_FORMAT_UYVY:
            return {{at(0, 2 * x + 1, y), at(0, x / 2 * 4, y), at(0, x / 2 * 4 + 2, y)}};
        case PJMEDIA_FORMAT_I420:
        case PJMEDIA_FORMAT_YV12:
            // Four pixels, two by two, share one U and one V.
            return {{at(0, x, y), at(1, x / 2, y / 2), at(2, x / 2, y / 2)}};
        case PJMEDIA_FORMAT_I422:
            return {{at(0, x, y), at(1, x / 2, y), at(2, x / 2, y)}};
        case PJMEDIA_FORMAT_NV12:
            // U and V alternate in the second plane, so the column is rounded down to an even one:
            // pixel 5 finds U at 4 and V at 5.
            return {{at(0, x, y), at(1, x / 2 * 2, y / 2), at(1, x / 2 * 2 + 1, y / 2)}};
        case PJMEDIA_FORMAT_NV21:
            return {{at(0, x, y), at(1, x / 2 * 2 + 1, y / 2), at(1, x / 2 * 2, y / 2)}};
        default:
            return {};
    }
}

/// Formats whose pixels share colours in pairs have no place for a last one alone.
bool lay_out(uint32_t format_id, pjmedia_video_apply_fmt_param* layout)
{
    const bool is_422 =
        format_id == PJMEDIA_FORMAT_YUY2 || format_id == PJMEDIA_FORMAT_UYVY || format_id == PJMEDIA_FORMAT_I422;
    if (is_422 && layout->width % 2)
        return false;
    const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, format_id);
    return info && info->apply_fmt(info, layout) == PJ_SUCCESS;
}

uint8_t to_byte(double value)
{
    // Clamped first, because the sums for U, V and the way back can leave the range of a byte, and
    // the cast would wrap around.
    return static_cast<uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

// The colours of standard television (BT.601), black at 16 and white at 235.

void write_colour(const pixel& at, const test_colour& colour)
{
    // Pure red, 255 0 0, becomes Y 82, U 90 and V 240. RGB formats take the values as they are.
    const double r = colour.red, g = colour.green, b = colour.blue;
    if (at.is_rgb) {
        *at.components[0] = to_byte(r);
        *at.components[1] = to_byte(g);
        *at.components[2] = to_byte(b);
        if (at.alpha)
            *at.alpha = 255;
        return;
    }
    *at.components[0] = to_byte(16 + 0.257 * r + 0.504 * g + 0.098 * b);
    *at.components[1] = to_byte(128 - 0.148 * r - 0.291 * g + 0.439 * b);
    *at.components[2] = to_byte(128 + 0.439 * r - 0.368 * g - 0.071 * b);
}

test_colour read_colour(const pixel& at)
{
    const int first = *at.components[0], second = *at.components[1], third = *at.components[2];
    if (at.is_rgb)
        return {first, second, third};
    // The way back isn't exact: 82, 90, 240 gives 255, 1, 0. Tests should allow a small
    // difference.
    const double y = 1.164 * (first - 16), u = second - 128, v = third - 128;
    return {to_byte(y + 1.596 * v), to_byte(y - 0.813 * v - 0.391 * u), to_byte(y + 2.018 * u)};
}

}  // namespace

std::vector<uint8_t> make_test_picture(uint32_t format_id, uint32_t width, uint32_t height, uint32_t number)
{
    // Laid out twice: without a buffer to learn the size, then with it to get the addresses of the
    // planes.
    pjmedia_video_apply_fmt_param layout = {.width = width, .height = height};
    if (!lay_out(format_id, &layout))
        return {};
    std::vector<uint8_t> picture(layout.frame_bytes);
    layout.buffer = picture.data();
    lay_out(format_id, &layout);
    // Checked once here, so that the loop can write to each pixel without asking.
    if (picture.empty() || !find_pixel(format_id, layout, 0, 0).components[0])
        return {};

    // The middle of the number's step, so that small errors of conversion don't lead to a
    // neighbour: number 3 gives 3 * 16 + 8 = 56. Number 19 looks the same, as they repeat after
    // 16.
    const int grey = static_cast<int>(number % TEST_PICTURE_NUMBERS) * BRIGHTNESS_STEP + BRIGHTNESS_STEP / 2;
    const test_colour quarters[2][2] = {{{255, 0, 0}, {0, 255, 0}}, {{0, 0, 255}, {grey, grey, grey}}};
    for (uint32_t y = 0; y < height; y++) {
        // The comparisons pick the row and column of the quarter. Where pixels share colours
        // across a border, the one written last decides.
        for (uint32_t x = 0; x < width; x++)
            write_colour(find_pixel(format_id, layout, x, y), quarters[y >= height / 2][x >= width / 2]);
    }
    return picture;
}

test_colour test_picture_colour(uint32_t format_id, uint32_t width, uint32_t height,
                                const std::vector<uint8_t>& picture, uint32_t x, uint32_t y)
{
    // The layout wants a buffer that can be written to, but here it is only read.
    pjmedia_video_apply_fmt_param layout = {
        .width = width, .height = height, .buffer = const_cast<uint8_t*>(picture.data())};
    // lay_out() has to come before the comparison of sizes, because it fills in frame_bytes. A
    // picture that is too short counts as black.
    if (x >= width || y >= height || !lay_out(format_id, &layout) || picture.size() < layout.frame_bytes)
        return {};
    const pixel at = find_pixel(format_id, layout, x, y);
    return at.components[0] ? read_colour(at) : test_colour{};
}

uint32_t test_picture_number(uint32_t format_id, uint32_t width, uint32_t height, const std::vector<uint8_t>& picture)
{
    // The middle of the grey quarter, far from the edges that scaling blurs; in 640x480 that is
    // pixel 480, 360.
    const test_colour grey = test_picture_colour(format_id, width, height, picture, width * 3 / 4, height * 3 / 4);
    // Anything from 48 to 63 is number 3. A picture that can't be read is black and thus gives 0,
    // just like the first picture.
    return static_cast<uint32_t>(grey.green / BRIGHTNESS_STEP);
}
