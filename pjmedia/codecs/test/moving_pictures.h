#pragma once

/// Pictures for codecs: a landscape that passes by behind someone who moves to and fro, in I420.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <random>
#include <vector>

#include <libyuv/compare.h>
#include <libyuv/scale.h>

using i420_picture = std::vector<uint8_t>;

constexpr int PICTURE_TEXTURE_SIDE = 2048;

/// Coarse and fine grains of light and dark.
inline const i420_picture& picture_texture()
{
    static const i420_picture texture = [] {
        constexpr int SIDE = PICTURE_TEXTURE_SIDE;
        std::mt19937 random(7);
        i420_picture sum(SIDE * SIDE, 0), layer(SIDE * SIDE);
        for (const int grain : {128, 32, 8, 2}) {
            const int cells = SIDE / grain;
            i420_picture noise(cells * cells);
            std::ranges::generate(noise, [&] { return static_cast<uint8_t>(random() % (grain / 2 + 20)); });
            libyuv::ScalePlane(noise.data(), cells, cells, cells, layer.data(), SIDE, SIDE, SIDE,
                               libyuv::kFilterBilinear);
            std::ranges::transform(sum, layer, sum.begin(), [](int a, int b) { return static_cast<uint8_t>(a + b); });
        }
        return sum;
    }();
    return texture;
}

/// Picture `number` of the film. Sides are even and at most 1280.
inline i420_picture moving_picture(int width, int height, int number)
{
    const auto to_and_fro = [](int at, int room) { return std::abs(at % (2 * room) - room); };
    i420_picture picture(width * height * 3 / 2);
    uint8_t* plane = picture.data();
    const auto paint = [&](int from, int from_columns, int from_rows, int to, int columns, int rows, int stride) {
        libyuv::ScalePlane(&picture_texture()[from * (PICTURE_TEXTURE_SIDE + 1)], PICTURE_TEXTURE_SIDE, from_columns,
                           from_rows, plane + to, stride, columns, rows, libyuv::kFilterBilinear);
    };
    const int zoom = to_and_fro(number, 100);
    for (const int scale : {1, 2, 2}) {
        const int columns = width / scale, rows = height / scale;
        paint(to_and_fro(number * 2, 500), columns + zoom, rows + zoom, 0, columns, rows, columns);
        const int left = to_and_fro(number * 3, width / 2) / scale;
        paint(900, 200, 200, rows / 4 * columns + left, columns / 3, rows / 2, columns);
        plane += columns * rows;
    }
    return picture;
}

/// How near the picture is to what it should be, in decibels: about 30 looks fair, 40 good, and 128 is the same.
inline double picture_psnr(const i420_picture& a, const i420_picture& b, int width, int height)
{
    if (a.size() != b.size())
        return 0;
    return libyuv::CalcFramePsnr(a.data(), width, b.data(), width, width, height);
}
