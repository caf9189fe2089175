/// Pictures of a clock.

#include "testing/simulated_cameras/clock_picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

// Paints an NV12 picture that depends on nothing but its size, the time and the choice of leaves.
// The order of the layers matters: the scene sets every pixel and colour, the leaves change the
// light that is already there, and the clock and the bits go on top so that both stay readable.
// Only the scene writes colour, which therefore shows through the clock and the bits. For even
// sizes the buffer needs width * height * 3 / 2 bytes.
constexpr uint8_t DARK = 16;
constexpr uint8_t BRIGHT = 235;

// A view of the caller's bytes, which it does not own. Rows follow each other without padding.
struct canvas {
    std::span<uint8_t> bytes;
    int width;
    int height;

    void fill(int left, int top, int columns, int rows, uint8_t light)
    {
        // Cuts the rectangle to the picture, so callers may pass one that reaches over an edge.
        const int right = std::min(left + columns, width), bottom = std::min(top + rows, height);
        for (int y = std::max(top, 0); y < bottom; y++) {
            for (int x = std::max(left, 0); x < right; x++)
                bytes[static_cast<size_t>(y) * width + x] = light;
        }
    }
    /// For both pixels and both rows that share a colour.
    void tint(int x, int y, uint8_t blue, uint8_t red)
    {
        // The colour plane follows the light, with half as many rows of blue and red pairs. At
        // 640x480, x 7 and y 4 give 307200 + 2 * 640 + 6 = 308486, the same place as x 6 and y 5.
        const size_t at = static_cast<size_t>(width) * height + static_cast<size_t>(y / 2) * width + x / 2 * 2;
        bytes[at] = blue;
        bytes[at + 1] = red;
    }
};

/// Hills of light and colour that move.
void draw_scene(canvas& canvas, int64_t time_ms)
{
    // The scene starts anew every 100 seconds. The ball's centre stays between 0.1 and 0.9 of the
    // width and between 0.35 and 0.85 of the height.
    const double seconds = static_cast<double>(time_ms % 100'000) / 1000;
    const int ball_x = static_cast<int>(canvas.width * (0.5 + 0.4 * std::sin(seconds * 2)));
    const int ball_y = static_cast<int>(canvas.height * (0.6 + 0.25 * std::cos(seconds * 3)));
    const int radius = canvas.height / 10;
    for (int y = 0; y < canvas.height; y++) {
        for (int x = 0; x < canvas.width; x++) {
            const int dx = x - ball_x, dy = y - ball_y;
            const bool is_ball = dx * dx + dy * dy < radius * radius;
            // Runs from 70 at the upper left to less than 180 at the lower right, so the ball is
            // always the brighter one.
            const int shade = 70 + 60 * x / canvas.width + 50 * y / canvas.height;
            canvas.bytes[static_cast<size_t>(y) * canvas.width + x] = static_cast<uint8_t>(is_ball ? 180 : shade);
            if (x % 2 == 0 && y % 2 == 0)
                canvas.tint(x, y, static_cast<uint8_t>(is_ball ? 60 : 100 + 60 * x / canvas.width),
                            static_cast<uint8_t>(is_ball ? 200 : 150 - 50 * y / canvas.height));
        }
    }
}

/// Small waves of light, crosswise. Each row and each column moves in its own way, so that no picture is the last one
/// moved to another place.
void draw_leaves(canvas& canvas, int64_t time_ms)
{
    constexpr int STEPS = 256;  // of a wave
    constexpr int HEIGHT = 6;
    static const auto WAVE = [] {
        std::array<int8_t, STEPS> wave;
        for (int i = 0; i < STEPS; i++)
            wave[static_cast<size_t>(i)] =
                static_cast<int8_t>(std::lround(HEIGHT * std::sin(i * 2 * std::numbers::pi / STEPS)));
        return wave;
    }();
    // The mask wraps any place into the table, negative ones included: -1 becomes 255.
    const auto at = [](int place) { return WAVE[static_cast<size_t>(place & (STEPS - 1))]; };
    // One step lasts 8 ms. The remainder is taken first and keeps the value below 125,000, so the
    // sums below fit an int.
    const auto wind = static_cast<int>(time_ms % 1'000'000 / 8);
    for (int y = 0; y < canvas.height; y++) {
        const int row = 6 * at(wind + 5 * y) + 3 * at(wind / 2 + 11 * y);
        for (int x = 0; x < canvas.width; x++) {
            uint8_t& light = canvas.bytes[static_cast<size_t>(y) * canvas.width + x];
            // Two waves of at most 6 multiply to at most 36 either way. The scene's light lies
            // between 70 and 180, so the sum stays within 34 and 216 and cannot wrap around.
            light = static_cast<uint8_t>(light + at(23 * x + row) * at(19 * y + 6 * at(7 * x - wind)));
        }
    }
}

/// Seven strokes make a digit: bits for top, upper left, upper right, middle, lower left, lower right and bottom.
void draw_digit(canvas& canvas, int left, int top, int size, int digit)
{
    constexpr uint8_t STROKES[] = {0b1110111, 0b0100100, 0b1011101, 0b1101101, 0b0101110,
                                   0b1101011, 0b1111011, 0b0100101, 0b1111111, 0b1101111};
    // A digit is `size` wide and twice as high, and its strokes are at least 2 pixels thick.
    const int thick = std::max(size / 6, 2);
    const struct {
        int x, y, columns, rows;
    } strokes[] = {{0, 0, size, thick},
                   {0, 0, thick, size},
                   {size - thick, 0, thick, size},
                   {0, size - thick / 2, size, thick},
                   {0, size, thick, size},
                   {size - thick, size, thick, size},
                   {0, 2 * size - thick, size, thick}};
    for (size_t i = 0; i < std::size(strokes); i++) {
        // The shift binds before the mask. For digit 1 the bits 2 and 5 are set, which are the two
        // strokes on the right. The digit must be 0 to 9.
        if (STROKES[digit] >> i & 1)
            canvas.fill(left + strokes[i].x, top + strokes[i].y, strokes[i].columns, strokes[i].rows, BRIGHT);
    }
}

/// Minutes, seconds and hundredths.
void draw_clock(canvas& canvas, int64_t time_ms)
{
    const int size = canvas.width / 12;
    int left = size / 2;
    const int top = canvas.height / 6;
    // The last digit ends 9 sizes after `left`, so a panel of 10 sizes that begins a quarter
    // earlier leaves a margin on both sides.
    canvas.fill(left - size / 4, top - size / 4, size * 10, size * 5 / 2, DARK);
    // 83,450 ms give 1, 23 and 45, drawn as 01 23 45.
    for (const int64_t pair : {time_ms / 60'000 % 60, time_ms / 1000 % 60, time_ms / 10 % 100}) {
        draw_digit(canvas, left, top, size, static_cast<int>(pair / 10));
        draw_digit(canvas, left + size * 4 / 3, top, size, static_cast<int>(pair % 10));
        left += size * 10 / 3;
    }
}

void draw_bits(canvas& canvas, int64_t time_ms)
{
    constexpr int BITS = 32;
    for (int i = 0; i < BITS; i++) {
        // Each square ends where the next begins, so they fill the width even if 32 does not
        // divide it. At width 100 the first covers 0 to 2 and the second 3 to 5.
        const int left = canvas.width * i / BITS;
        // The highest bit is leftmost. For a time of 5 only squares 29 and 31 are bright, counted
        // from 0.
        const bool is_set = time_ms >> (BITS - 1 - i) & 1;
        canvas.fill(left, canvas.height * 11 / 24, canvas.width * (i + 1) / BITS - left, canvas.height / 12,
                    is_set ? BRIGHT : DARK);
    }
}

}  // namespace

void draw_clock_picture(std::span<uint8_t> picture, int width, int height, int64_t time_ms, bool has_leaves)
{
    canvas canvas{picture, width, height};
    draw_scene(canvas, time_ms);
    if (has_leaves)
        draw_leaves(canvas, time_ms);
    draw_clock(canvas, time_ms);
    // Comes last because the clock's panel can reach into this band. At 1280x720 the panel ends at
    // row 359, while the squares begin at row 330.
    draw_bits(canvas, time_ms);
}
