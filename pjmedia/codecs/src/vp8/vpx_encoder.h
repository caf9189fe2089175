#pragma once

/// The library's VP8 encoder, and what the codec around it keeps.

#include "encode_session_controller.h"
#include "ltr_frame_pool.h"
#include "vp8/vp8_payload.h"
#include "vp8/vpx_codec.h"
#include "vp8/vpx_settings.h"

/// The picture that is handed out payload by payload.
struct vpx_coded_picture {
    vpx_buffer buffer;
    size_t size = 0;
    size_t position = 0;
    size_t packet_size = 0;  ///< of the largest payload, with the descriptor
    vp8_descriptor descriptor;
    pjmedia_frame frame;  ///< what every payload tells about the picture
};

struct vpx_enc_data : vpx_codec_data {
    vpx_enc_data() : vpx_codec_data(PJMEDIA_DIR_ENCODING) {}

    vpx_codec_ctx_t encoder = {};          ///< the library's; without an `iface` before the first picture
    pjmedia_video_apply_fmt_param layout;  ///< of the raw pictures
    int64_t time = 0;                      ///< of the next picture, 90 kHz
    uint32_t last_width = 0;               ///< of the last picture that was encoded
    uint32_t last_height = 0;
    vpx_coded_picture coded;

    const vpx_layer_pattern* pattern = nullptr;
    uint32_t pattern_position = 0;
    bool is_after_key_frame = false;

    ko_ltr_frame_pool* references = nullptr;  ///< none unless the parameters want them
    uint8_t ltr_index = 0;                    ///< of the newest one
    ltr_frame spare;                          ///< the library's own reference, while another takes its place

    bool has_region = false;
    vpx_roi_region region;
    bool has_quality_map = false;  ///< whether the library's encoder has one
    int noise_sensitivity = 0;
    bool has_noise_memory = false;  ///< whether the library's encoder has reduced noise since it was opened

    // Under `control_lock`; changes only while both locks are held.

    vid_encode_session_controller* controller = nullptr;
};

// Under `lock`.

/// Tells a failure in the log, and goes on.
void vpx_log_control(vpx_enc_data& state, const char* name, vpx_codec_err_t error);
/// `offset` is for the next picture only.
void vpx_choose_quality_map(vpx_enc_data& state, int offset);
/// The reference by which the next picture can be predicted. PJ_ENOTSUP when it has another size.
pj_status_t vpx_find_reference(vpx_enc_data& state, uint8_t ltr_index, uint16_t ltr_id, const ltr_frame** out);
/// Decides what the picture is to be, and encodes it. Afterwards it is in `coded`. PJMEDIA_CODEC_ENOOUTPUT when the
/// library left it out.
pj_status_t vpx_encode(vpx_enc_data& state, vpx_encode_opt options, const pjmedia_frame& picture);
