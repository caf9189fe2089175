#pragma once

/// What the VP8 library's encoder is told: its configuration, temporal layers, and the region of interest.

#include <span>

#include <pjmedia/vid_codec.h>
#include <vpx/vpx_encoder.h>

/// Pictures in layers: who leaves out the upper ones gets a lower frame rate.
struct vpx_layer_pattern {
    const char* log_name;
    uint32_t layer_count;
    std::span<const uint8_t> layers;  ///< of the pictures, in turn
    std::span<const uint32_t> flags;  ///< the library's, of the pictures in turn: what they refer to and update
    /// Percent of the bit rate that a layer and those below it get.
    std::span<const uint8_t> percents;
};
/// Mode 0, and any that isn't known, has one layer and no flags.
const vpx_layer_pattern& vpx_layer_pattern_of(int mode);
/// Whether somebody who gets only the layers below can join at this picture.
bool vpx_is_layer_sync(const vpx_layer_pattern& pattern, uint32_t position);

/// Pictures per second, at least 1.
uint32_t vpx_fps(const pjmedia_vid_codec_param& param);
/// `config` has the library's defaults.
void vpx_fill_config(const pjmedia_vid_codec_param& param, vpx_codec_enc_cfg_t* config);

/// Whether the parameters give the region, or what is around it, a quality of its own.
bool vpx_has_roi_quality(const pjmedia_vid_codec_param& param);
/// Tells the encoder how the parts of the next pictures differ in quality: by the region, if there is one, and by
/// `offset` everywhere.
vpx_codec_err_t vpx_apply_quality_map(vpx_codec_ctx_t* encoder, const pjmedia_vid_codec_param& param,
                                      const vpx_roi_region* region, int offset);
