#pragma once

/// What the VP8 library lacks for long-term references. The same for its encoder and its decoder.
///
/// A reference lies in its memory as the library keeps pictures: both sides rounded up to 16, with a border around.

#include <pj/types.h>
#include <vpx/vpx_codec.h>
#include <vpx/vpx_image.h>

#include "ltr_frame_pool.h"

/// The side of a picture as the library keeps it.
constexpr uint32_t ko_vpx_stored_side(uint32_t side)
{
    return (side + 15) / 16 * 16;
}
/// Whether a picture of this size finds room in a reference.
bool ko_vpx_is_storable(uint32_t width, uint32_t height);
/// Whether the reference has the size that the library gives such pictures.
bool ko_vpx_has_size(const ltr_frame& reference, uint32_t width, uint32_t height);

// The library checks neither that it has a picture yet nor any size: both must be known to fit.

/// Copies the picture that the next one will be predicted from. `width` and `height` are its size.
vpx_codec_err_t ko_vpx_copy_last(vpx_codec_ctx_t* codec, uint32_t width, uint32_t height, ltr_frame* to);
/// Lets the next picture be predicted from the reference.
vpx_codec_err_t ko_vpx_set_last(vpx_codec_ctx_t* codec, const ltr_frame& from);

/// The checksum of the library's picture, with what it keeps beyond the visible edge.
uint16_t ko_vpx_frame_hash(const vpx_image_t& picture);
