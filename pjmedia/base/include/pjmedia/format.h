#pragma once

/// What sound or pictures look like, and how the pictures of each format lie in memory.

#include <pjmedia/types.h>

/// Ids of formats. Records hold them as uint32_t: devices and peers may name others.
enum pjmedia_format_id : uint32_t {
    PJMEDIA_FORMAT_PCM = 0,  ///< samples of 16 bits
#define PJMEDIA_VIDEO_FORMAT(constant, id, ...) PJMEDIA_FORMAT_##constant = pjmedia_fourcc(id),
#include <pjmedia/video_format.def>
#undef PJMEDIA_VIDEO_FORMAT
};

enum pjmedia_format_type : int32_t {
    PJMEDIA_TYPE_NONE = 0,
    PJMEDIA_TYPE_AUDIO = 1,
    PJMEDIA_TYPE_VIDEO = 2,
    PJMEDIA_TYPE_APPLICATION = 3,
    PJMEDIA_TYPE_UNKNOWN = 4,
};

struct pjmedia_audio_format_detail {
    uint32_t clock_rate = 0;  ///< Hz
    uint32_t channel_count = 0;
    uint32_t frame_time_usec = 0;
    uint32_t bits_per_sample = 0;
    uint32_t avg_bps = 0;
    uint32_t max_bps = 0;
};

struct pjmedia_fraction {
    int32_t num = 0;
    int32_t den = 0;
};

struct pjmedia_video_format_detail {
    uint32_t width = 0;              ///< pixels
    uint32_t height = 0;             ///< pixels
    pjmedia_fraction fps;            ///< pictures per second
    int16_t key_frame_interval = 0;  ///< seconds; negative: pictures
    uint32_t avg_bps = 0;
    uint32_t max_bps = 0;
    uint32_t profile = 0;
    uint32_t level = 0;
    /// How far colours are reduced; a denominator of 0 keeps them.
    pjmedia_fraction monochrome;

    // Written by the video rate control for the encoder.

    bool enable_frame_dropper = false;
    int32_t rc_mode = 0;      ///< 0, 1 or 2
    uint32_t codec_impl = 0;  ///< implementation kind of the codec
};

struct pjmedia_format {
    uint32_t id = PJMEDIA_FORMAT_PCM;
    pjmedia_format_type type = PJMEDIA_TYPE_NONE;
    pjmedia_format_type detail_type = PJMEDIA_TYPE_NONE;  ///< which of the two details holds
    pjmedia_audio_format_detail aud;
    pjmedia_video_format_detail vid;
};

/// The detail, or none when the format is of another type; with `must_exist` that is a failed check.
pjmedia_audio_format_detail* pjmedia_format_get_audio_format_detail(pjmedia_format* format, bool must_exist);
pjmedia_video_format_detail* pjmedia_format_get_video_format_detail(pjmedia_format* format, bool must_exist);

void pjmedia_format_copy(pjmedia_format* dst, const pjmedia_format* src);

/// Fills a video format. Both bit rates become those of uncompressed pictures when the format is known. The key-frame
/// interval and what follows the bit rates stay as they are.
void pjmedia_format_init_video(pjmedia_format* format, uint32_t id, uint32_t width, uint32_t height, int32_t fps_num,
                               int32_t fps_den);

/// Bytes of one picture, or -1 for an unknown format.
int32_t pjmedia_format_get_video_frame_size(const pjmedia_format* format);

/// The format's bit in the sets by which drivers announce what they support; 0 for an unknown one.
uint32_t pjmedia_format_id_to_cap_bit(uint32_t id);

/// One line for logs, always terminated. Returns the buffer.
const char* pjmedia_format_dump(const pjmedia_format* format, char* buffer, size_t size);

// ---- the layout of pictures ----

enum pjmedia_color_model : int32_t {
    PJMEDIA_COLOR_MODEL_CODED = 0,
    PJMEDIA_COLOR_MODEL_RGB = 1,
    PJMEDIA_COLOR_MODEL_YUV = 2,
};

constexpr int PJMEDIA_MAX_VIDEO_PLANES = 4;

/// Where the planes of one picture lie. Planes that the format lacks have stride 0 and no pointer.
struct pjmedia_video_apply_fmt_param {
    uint32_t width = 0;         ///< in
    uint32_t height = 0;        ///< in
    uint8_t* buffer = nullptr;  ///< in; without it the planes have no pointers
    size_t frame_bytes = 0;
    uint32_t strides[PJMEDIA_MAX_VIDEO_PLANES] = {};  ///< bytes
    uint8_t* planes[PJMEDIA_MAX_VIDEO_PLANES] = {};
    size_t plane_bytes[PJMEDIA_MAX_VIDEO_PLANES] = {};
};

/// One row of the format table.
struct pjmedia_video_format_info {
    uint32_t id = 0;
    char name[8] = {};
    pjmedia_color_model color_model = PJMEDIA_COLOR_MODEL_CODED;
    uint8_t bpp = 0;  ///< bits per pixel
    uint8_t plane_cnt = 0;
    /// PJ_EINVAL when the size cannot be laid out.
    pj_status_t (*apply_fmt)(const pjmedia_video_format_info* info, pjmedia_video_apply_fmt_param* param) = nullptr;
};

/// The format table, sorted by id. It is filled while the media start up and only read afterwards.
struct pjmedia_video_format_mgr;

/// Makes a table of at most `capacity` rows that holds the built-in formats. The first one serves the process, so its
/// pool lives as long.
pj_status_t pjmedia_video_format_mgr_create(pj_pool_t* pool, uint32_t capacity, uint32_t options,
                                            pjmedia_video_format_mgr** out);
/// The table of the process, or none.
pjmedia_video_format_mgr* pjmedia_video_format_mgr_instance();

/// Adds a row, which must live as long as the table, or replaces the one with its id. A full table takes neither. Here
/// and below no manager means the one of the process.
pj_status_t pjmedia_register_video_format_info(pjmedia_video_format_mgr* mgr, const pjmedia_video_format_info* info);
const pjmedia_video_format_info* pjmedia_get_video_format_info(pjmedia_video_format_mgr* mgr, uint32_t id);
