#pragma once

/// What the VP8 encoder and decoder have in common.

#include <pj/pool.h>
#include <pj/types.h>
#include <vpx/vpx_codec.h>

#include "video_plugin.h"

/// Memory for pictures. It only grows, until the codec is closed.
struct vpx_buffer {
    uint8_t* data = nullptr;
    size_t capacity = 0;
};
constexpr size_t VPX_MAX_BUFFER_SIZE = 5'529'600;
/// Makes room for `size` bytes. PJ_EINVALIDOP above VPX_MAX_BUFFER_SIZE.
pj_status_t vpx_buffer_reserve(pj_pool_t* pool, vpx_buffer* buffer, size_t size);

struct vpx_stat {
    uint32_t frame_count = 0;
    uint32_t drop_count = 0;  ///< pictures that gave nothing, or that can't be the first one
    uint32_t error_count = 0;
    uint64_t byte_count = 0;
    double codec_ms = 0;
};

struct vpx_codec_data : video_plugin_data {
    explicit vpx_codec_data(pjmedia_dir direction) : dir(direction) {}

    const pjmedia_dir dir;

    // Under `control_lock`.

    vpx_stat stat;         ///< since the last reset
    vpx_stat total_stat;   ///< since the codec was opened
    vpx_stat logged_stat;  ///< since the last line in the log
    pj_timestamp logged_at;
};

void vpx_clear_stats(vpx_codec_data& data);
void vpx_count(vpx_codec_data& data, const vpx_stat& more);
/// Every five seconds: the milliseconds, and what happened in them. Else 0.
uint32_t vpx_take_logged_stat(vpx_codec_data& data, vpx_stat* out);

// Operations of both codecs.

pj_status_t vpx_get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out);
pj_status_t vpx_get_stat_for_format(pjmedia_vid_codec* codec, pjmedia_dir dir, uint32_t fmt_id, uint32_t impl,
                                    pjmedia_vid_codec_stats* out);
pj_status_t vpx_get_enc_param_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_enc_param_stat* out);
pj_status_t vpx_reset_stat(pjmedia_vid_codec* codec);

// For the factory. VP9 can be made, but not opened.

pj_status_t vpx_alloc_encoder(pjmedia_vid_codec_factory* factory, const char* pool_name, pjmedia_vid_codec** out);
pj_status_t vpx_alloc_decoder(pjmedia_vid_codec_factory* factory, const char* pool_name, pjmedia_vid_codec** out);
