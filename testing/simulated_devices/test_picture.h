#pragma once

/// Pictures with known colours, in every format that is neither coded nor rare.
///
/// Their quarters are red, green, blue and grey; how bright the grey is counts the pictures. The media framework's
/// table of formats must exist.

#include <vector>

#include <pjmedia/format.h>

struct test_colour {
    int red = 0;
    int green = 0;
    int blue = 0;
};

constexpr uint32_t TEST_PICTURE_NUMBERS = 16;

/// Empty for a format that it can't draw.
std::vector<uint8_t> make_test_picture(uint32_t format_id, uint32_t width, uint32_t height, uint32_t number = 0);

/// The colour of a pixel; black outside the picture.
test_colour test_picture_colour(uint32_t format_id, uint32_t width, uint32_t height,
                                const std::vector<uint8_t>& picture, uint32_t x, uint32_t y);

/// Which of TEST_PICTURE_NUMBERS it is; also after conversion and scaling.
uint32_t test_picture_number(uint32_t format_id, uint32_t width, uint32_t height, const std::vector<uint8_t>& picture);
