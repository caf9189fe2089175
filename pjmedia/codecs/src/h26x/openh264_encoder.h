#pragma once

/// The library's H.264 encoder, and what the plug-in around it (ko_openh264.cc) keeps.

#include "encode_session_controller.h"
#include "h26x/openh264_decoder.h"
#include "h26x/openh264_references.h"
#include "h26x/packetizer.h"
#include "video_plugin.h"

/// What the library was asked for last. What it tells itself is different: it bounds some values and ignores others.
struct openh264_settings {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bitrate = 0;  ///< bits per second
    int32_t fps = 0;
    int32_t complexity = 0;
    int32_t usage_type = 0;
    int32_t min_qp = 0;
    int32_t max_qp = 0;
    bool has_ltr = false;
    int32_t num_ltr_frames = 0;
    uint32_t ltr_marking_period = 0;
};

struct openh264_mean {
    double sum = 0;
    uint32_t count = 0;

    void add(double value)
    {
        sum += value;
        ++count;
    }
    float value() const { return count > 0 ? static_cast<float>(sum / count) : 0; }
};

struct openh264_enc_stat {
    uint32_t reset_count = 0;
    uint32_t unexpected_size_count = 0;
    uint32_t picture_count = 0;
    double encode_ms = 0;
    openh264_mean key_qp, p_qp;
    openh264_mean screen_key_qp, screen_p_qp;  ///< of these, pictures of a shared screen
    openh264_mean quality_score;
};

/// The picture that is handed out payload by payload.
struct openh264_coded_picture {
    uint8_t* data = nullptr;
    size_t size = 0;
    size_t position = 0;
    pjmedia_frame frame;  ///< what every payload tells about the picture
};

struct openh264_enc_data : video_plugin_data {
    pjmedia_video_apply_fmt_param layout;  ///< of the raw pictures
    ISVCEncoder* encoder = nullptr;        ///< none after a reset that failed
    openh264_settings settings;
    pjmedia_h26x_packetizer* packetizer = nullptr;
    openh264_coded_picture coded;

    h264_stream_reader reader;
    openh264_references references;
    uint32_t pictures_since_mark = 0;  ///< since the encoder took a long-term reference
    openh264_quality_meter quality_meter;

    pj_timestamp first_picture;  ///< from which on the second key picture is timed
    bool has_second_key_picture = false;

    // Under `control_lock`.

    vid_encode_session_controller* controller = nullptr;  ///< changes only while both locks are held
    bool has_ltr = false;                                 ///< these three are copies of settings
    bool logs_ltrp = false;
    int16_t key_frame_interval = 0;
    openh264_enc_stat stat;        ///< since the last reset
    openh264_enc_stat total_stat;  ///< since the codec was opened
};

/// The next multiple of 5, unless the parameters let the encoder have any number.
pjmedia_fraction openh264_usual_fps(const pjmedia_vid_codec_param& param);

// Under `lock`.

openh264_settings openh264_settings_of(const pjmedia_vid_codec_param& param);
pj_status_t ko_openh264_encoder_open(openh264_enc_data& state, const openh264_settings& settings);
void ko_openh264_encoder_close(openh264_enc_data& state);
/// Changes the running encoder, or makes a new one when that can't be done. PJ_EIGNORED when too little is different.
pj_status_t ko_openh264_encoder_modify(openh264_enc_data& state, const pjmedia_vid_codec_param& param);
/// Encodes a picture, which is then in `coded`. Nothing is there when the encoder left it out.
pj_status_t ko_openh264_encoder_encode(openh264_enc_data& state, const vpx_encode_opt& options,
                                       const pjmedia_frame& picture);
