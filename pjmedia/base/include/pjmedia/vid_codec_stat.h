#pragma once

/// What video codecs count.

#include <pj/status.h>

/// What one encoder or decoder did since its statistics were last reset.
struct pjmedia_vid_codec_stat {
    char impl_name[128] = {};
    uint32_t reset_count = 0;    ///< the encoder was made anew for other settings
    uint32_t failure_count = 0;  ///< pictures that gave no output
    uint32_t frame_count = 0;    ///< pictures that did
    float mean_key_qp = 0;       ///< quantiser, of key frames and of the others
    float mean_p_qp = 0;
    float mean_screen_key_qp = 0;  ///< the same while a screen was shared
    float mean_screen_p_qp = 0;
    float mean_quality_score = 0;  ///< percent
    double codec_time_ms = 0;      ///< time spent on the pictures, in sum
};

/// A codec fills the half of its direction.
struct pjmedia_vid_codec_stats {
    pjmedia_vid_codec_stat enc;
    pjmedia_vid_codec_stat dec;
};

/// Clears the counters and keeps the name.
pj_status_t pjmedia_vid_codec_param_reset_stats(pjmedia_vid_codec_stat* stat);

/// What the rate control wants to know of an encoder, since it was opened.
struct pjmedia_vid_codec_enc_param_stat {
    uint32_t mean_codec_time_ms = 0;  ///< for a picture
    int32_t key_frame_interval = 0;   ///< as in pjmedia_video_format_detail; 0 when the codec doesn't tell
};
