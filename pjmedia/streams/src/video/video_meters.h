#pragma once

/// What is measured while a video stream runs. Each meter is part of one half of a stream, which tells the lock that
/// guards it.

#include <span>

#include <pj/time.h>
#include <pjmedia/vid_codec.h>
#include <pjmedia/vid_stream_stat.h>

constexpr uint32_t VIDEO_CLOCK_KHZ = 90;

void vid_stat_update_frame_rate(pjmedia_vid_rate_meter* meter);

/// Pictures that came from the camera during the last second.
class video_camera_rate {
public:
    void add_picture();
    void forget() { count_ = 0; }
    float per_second() const;

private:
    pj_timestamp times_[32];  ///< a ring
    uint32_t count_ = 0;
};

/// For how long each codec was used, in the stream's whole life.
class video_codec_times {
public:
    void use(uint32_t fmt_id);
    /// By vid_codec_fourcc_to_index().
    std::span<const uint32_t, KO_VIDEO_CODECS> until_now();

private:
    uint32_t fmt_id_ = 0;
    pj_timestamp since_;
    uint32_t msec_[KO_VIDEO_CODECS] = {};
};

/// For how long pictures had each size.
class video_size_times {
public:
    void begin(uint32_t width);
    /// False when it is the size that they have.
    bool set(uint32_t width, uint32_t height);
    const pjmedia_vid_resolution_stat& until_now();
    void begin_anew();
    /// The place of that width in the statistics.
    static size_t index_of(uint32_t width);

private:
    uint32_t width_ = 0;
    uint32_t height_ = 0;  ///< 0: nobody has set one yet
    pjmedia_vid_resolution_stat stat_;
};

/// What the encoder was to do, and for how long, while the stream ran.
class video_target_times {
public:
    void set(const pjmedia_vid_codec_param& param);
    void resume(pj_timestamp now) { since_ = now; }
    void pause();
    const pjmedia_vid_target_stat& until_now();
    void begin_anew();

private:
    uint32_t* find_effort();

    uint32_t bitrate_ = 0;
    uint32_t fps_ = 0;
    uint32_t fmt_id_ = 0;
    int32_t effort_ = 0;  ///< `vpx_cpu` or `complexity`, by the codec
    pj_timestamp since_;  ///< 0: the stream is paused
    pjmedia_vid_target_stat stat_;
};

/// The rate of a peer's pictures, by the times that their packets bear.
class video_received_rate {
public:
    void begin(pjmedia_fraction fps) { fps_ = fps; }
    void add_picture(uint32_t rtp_ts);
    /// Twice a second. True when the rate is another one.
    bool update();
    pjmedia_fraction fps() const { return fps_; }

private:
    pjmedia_fraction fps_;
    uint32_t times_[32] = {};  ///< RTP times; a ring
    uint32_t count_ = 0;
    pj_timestamp since_;
};
