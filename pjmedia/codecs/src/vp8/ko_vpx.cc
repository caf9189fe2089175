/// What the VP8 library lacks for long-term references.

#include "vp8/ko_vpx.h"

#include <pjlib-util/crc16.h>
#include <vpx/vp8.h>

namespace {

// In luma pixels, on each of the four sides; the chroma planes have half of it.
constexpr uint32_t BORDER = 32;

constexpr size_t stored_bytes(uint32_t width, uint32_t height)
{
    // Luma and two quarter planes make 3/2. 640x480 becomes 704 * 544 * 3 / 2 = 574464 bytes. The
    // sides must be rounded already; `size_t` keeps the product from overflowing 32 bits.
    return size_t{width + 2 * BORDER} * (height + 2 * BORDER) * 3 / 2;
}

/// The library's view of a reference's memory.
vpx_ref_frame_t last_frame_in(const ltr_frame& reference)
{
    const uint32_t stride = reference.width + 2 * BORDER, rows = reference.height + 2 * BORDER;
    vpx_ref_frame_t last = {};
    last.frame_type = VP8_LAST_FRAME;
    vpx_image_t& image = last.img;
    image.fmt = VPX_IMG_FMT_I420;
    image.w = image.d_w = reference.width;
    image.h = image.d_h = reference.height;
    image.x_chroma_shift = image.y_chroma_shift = 1;
    image.bps = 12;
    image.stride[VPX_PLANE_Y] = static_cast<int>(stride);
    image.stride[VPX_PLANE_U] = image.stride[VPX_PLANE_V] = static_cast<int>(stride / 2);
    // The planes follow each other, borders included. For 640x480, U begins at 704 * 544 = 382976
    // and V another 352 * 272 = 95744 bytes on. The image's pointers skip the border to the first
    // pixel: 22560 bytes into Y, 5648 into U and V.
    uint8_t* const u = reference.frame_buf + size_t{stride} * rows;
    uint8_t* const v = u + size_t{stride / 2} * (rows / 2);
    const size_t chroma_border = size_t{stride / 2} * (BORDER / 2) + BORDER / 2;
    image.planes[VPX_PLANE_Y] = reference.frame_buf + size_t{stride} * BORDER + BORDER;
    image.planes[VPX_PLANE_U] = u + chroma_border;
    image.planes[VPX_PLANE_V] = v + chroma_border;
    return last;
}

}  // namespace

bool ko_vpx_is_storable(uint32_t width, uint32_t height)
{
    return stored_bytes(ko_vpx_stored_side(width), ko_vpx_stored_side(height)) <= KO_LTR_FRAME_BUFFER_SIZE;
}

bool ko_vpx_has_size(const ltr_frame& reference, uint32_t width, uint32_t height)
{
    // Sizes that round alike match: 1920x1080 fits a reference of 1920x1088.
    return reference.width == ko_vpx_stored_side(width) && reference.height == ko_vpx_stored_side(height);
}

vpx_codec_err_t ko_vpx_copy_last(vpx_codec_ctx_t* codec, uint32_t width, uint32_t height, ltr_frame* to)
{
    // The size has to be set first, since last_frame_in lays out the planes by it. It stays
    // changed even when the library then fails.
    to->width = ko_vpx_stored_side(width);
    to->height = ko_vpx_stored_side(height);
    vpx_ref_frame_t last = last_frame_in(*to);
    return vpx_codec_control(codec, VP8_COPY_REFERENCE, &last);
}

vpx_codec_err_t ko_vpx_set_last(vpx_codec_ctx_t* codec, const ltr_frame& from)
{
    vpx_ref_frame_t last = last_frame_in(from);
    return vpx_codec_control(codec, VP8_SET_REFERENCE, &last);
}

uint16_t ko_vpx_frame_hash(const vpx_image_t& picture)
{
    uint16_t hash = 0;
    crc16_ccitt_init(&hash);
    for (const int plane : {VPX_PLANE_Y, VPX_PLANE_U, VPX_PLANE_V}) {
        // Takes whole stored rows but not the padding of the stride: for 1920x1080, 1088 rows of
        // 1920 bytes, then twice 544 rows of 960. A picture whose memory ends at its visible edge
        // would be read past its end.
        const uint32_t scale = plane == VPX_PLANE_Y ? 1 : 2;
        const uint32_t bytes = ko_vpx_stored_side(picture.d_w) / scale, rows = ko_vpx_stored_side(picture.d_h) / scale;
        for (uint32_t row = 0; row < rows; ++row)
            crc16_ccitt_update(&hash, picture.planes[plane] + size_t{row} * picture.stride[plane], bytes);
    }
    return hash;
}
