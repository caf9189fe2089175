/// Takes colour out of pictures.

#include <pjmedia/converter.h>

#include <bit>

#include <pj/log.h>

namespace {

// Fades the colour of a 4:2:0 picture in place: chroma bytes move towards 128, which is grey, and
// the luma before them stays.
constexpr char SENDER[] = "converter.c";

/// Halves and so on, down to sixteenths.
bool is_supported(const pjmedia_fraction& ratio)
{
    // This also turns away a denominator of 0, which has no bit set, so the shift below is 0 to 4.
    return ratio.num >= 0 && ratio.num <= ratio.den && ratio.den <= 16 &&
           std::has_single_bit(static_cast<uint32_t>(ratio.den));
}

}  // namespace

void reduce_color_range(pjmedia_frame* frame, uint32_t width, uint32_t height, const pjmedia_fraction& ratio)
{
    if (ratio.num == 0)
        return;
    if (!is_supported(ratio)) {
        PJ_LOG(1, SENDER, "reduce_color_range: unsupported ratio: %d/%d", ratio.num, ratio.den);
        return;
    }
    const size_t pixels = size_t{width} * height;
    if (frame->size != pixels * 3 / 2) {
        PJ_LOG(1, SENDER, "reduce_color_range: not a YUV format");
        return;
    }

    const uint32_t shift = std::countr_zero(static_cast<uint32_t>(ratio.den));
    // Division is exact here, as 128 is a multiple of each denominator allowed. With 1/4, grey is
    // 32 and rest 3: a byte of 200 becomes 32 + 150 = 182.
    const auto grey = static_cast<uint32_t>(ratio.num) * 128 >> shift;
    const auto rest = static_cast<uint32_t>(ratio.den - ratio.num);
    auto* chroma = static_cast<uint8_t*>(frame->buf) + pixels;
    for (size_t i = 0; i < pixels / 2; i++)
        chroma[i] = static_cast<uint8_t>(grey + (rest * chroma[i] >> shift));
}
