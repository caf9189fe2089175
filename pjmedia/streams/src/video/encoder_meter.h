#pragma once

/// What the rate control wants to know of the encoder: how long it takes, how well it keeps to its rate and how good
/// its pictures are, with the settings of that time.

#include <ko/params/vid_rc.h>
#include <ko/params/vid_stream.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/vid_codec.h>

/// A picture that was coded.
struct metered_picture {
    ema_filter msec;  ///< that the encoder took: the last one counts for this picture
    uint32_t bytes = 0;
    uint32_t key_packets = 0;  ///< 0 for one that is no key frame
    float input_fps = 0;       ///< as the camera gives pictures now
    double encoding_psnr = 0;  ///< decibels; NaN: not measured
    double scaling_psnr = 0;
};

/// Part of the stream's record, and guarded by its lock. All zero but for its defaults: no picture yet.
class encoder_meter {
public:
    void add(const pjmedia_vid_codec_param& codec, const ko_vid_stream_params& params, const metered_picture& picture);
    const rc_encoder_report& report() const { return report_; }

private:
    /// What the averages belong to.
    struct settings {
        uint32_t fmt_id = 0;
        uint32_t impl = 0;
        uint32_t width = 0;
        int32_t effort = 0;
        bool operator==(const settings&) const = default;
    };

    void begin(const settings& now);
    void note_preset(const pjmedia_vid_codec_param& codec, float weight, const metered_picture& picture);
    void note_latency(const pjmedia_vid_codec_param& codec, const ko_vid_stream_params& params, float msec);
    void note_overshoot(const pjmedia_vid_codec_param& codec, const ko_vid_stream_params& params, uint32_t bytes);
    void note_psnr(int32_t sample_size, const metered_picture& picture);

    rc_encoder_report report_;
    settings now_;
    pj_timestamp since_;
    uint32_t key_frames_ = 0;
    uint32_t key_packets_ = 0;

    // Since the last samples.

    float msec_ = 0;
    int32_t timed_ = 0;  ///< pictures
    double allowed_bits_ = 0;
    double given_bits_ = 0;
    int32_t weighed_ = 0;  ///< pictures
};
