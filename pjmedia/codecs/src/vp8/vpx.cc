/// The factory of VP8, and what its encoder and decoder do alike.

#include <pjmedia/vid_codecs.h>

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

#include "vp8/vpx_codec.h"

namespace {

// Registers one factory that makes VP8 and VP9 codecs for both directions, and gives the encoder
// and the decoder a common growing buffer and common statistics. The factory chooses by payload
// type and direction and leaves the making to vpx_alloc_encoder() or vpx_alloc_decoder(). The
// codecs report to vpx_count(), which feeds three sums that are cleared at different times: by a
// reset, by opening, and by each log line. The sums are guarded by control_lock, not by the lock
// that is held while a picture is coded, so reading them needn't wait for a picture.
constexpr char SENDER[] = "vpx.c";
constexpr uint32_t LOG_INTERVAL_MS = 5000;

void add(vpx_stat* sum, const vpx_stat& more)
{
    sum->frame_count += more.frame_count;
    sum->drop_count += more.drop_count;
    sum->error_count += more.error_count;
    sum->byte_count += more.byte_count;
    sum->codec_ms += more.codec_ms;
}

// Reaches only the part that both codecs share. The decoder casts the same pointer to its larger
// vpx_dec_data.
vpx_codec_data& data_of(pjmedia_vid_codec* codec)
{
    return *static_cast<vpx_codec_data*>(codec->codec_data);
}

}  // namespace

// Growth at least doubles the capacity, up to the limit, so that pictures of slowly rising size
// don't take a new block each time. With 3,000,000 bytes of capacity, a need of 3,100,000 gives
// 5,529,600, since twice the old capacity would pass the limit. The old content isn't copied, so
// callers reserve before they write. On failure the old buffer stays as it was.
pj_status_t vpx_buffer_reserve(pj_pool_t* pool, vpx_buffer* buffer, size_t size)
{
    if (size <= buffer->capacity)
        return PJ_SUCCESS;
    if (size > VPX_MAX_BUFFER_SIZE)
        return PJ_EINVALIDOP;
    const size_t capacity = std::min(std::max(size, 2 * buffer->capacity), VPX_MAX_BUFFER_SIZE);
    auto* const data = static_cast<uint8_t*>(pj_pool_alloc(pool, capacity));
    if (!data)
        return PJ_ENOMEM;
    *buffer = {data, capacity};
    return PJ_SUCCESS;
}

// ---- statistics ----

void vpx_clear_stats(vpx_codec_data& data)
{
    pj_mutex_guard guard(data.control_lock);
    data.stat = data.total_stat = data.logged_stat = {};
    data.logged_at = pj_now();
}

// One lock covers all three sums, so a reader can't see a picture counted in one of them and not
// yet in another.
void vpx_count(vpx_codec_data& data, const vpx_stat& more)
{
    pj_mutex_guard guard(data.control_lock);
    for (vpx_stat* const sum : {&data.stat, &data.total_stat, &data.logged_stat})
        add(sum, more);
}

uint32_t vpx_take_logged_stat(vpx_codec_data& data, vpx_stat* out)
{
    pj_mutex_guard guard(data.control_lock);
    const pj_timestamp now = pj_now();
    // The interval is checked only when a codec asks, so after a pause it can be much longer than
    // LOG_INTERVAL_MS. Callers must divide by the returned time, not by the constant.
    const uint32_t elapsed = pj_elapsed_msec(&data.logged_at, &now);
    if (elapsed < LOG_INTERVAL_MS)
        return 0;
    *out = data.logged_stat;
    data.logged_stat = {};
    data.logged_at = now;
    return elapsed;
}

pj_status_t vpx_get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out)
{
    vpx_codec_data& data = data_of(codec);
    // A codec works in one direction only; asking for the other one is an error, and `out` stays
    // untouched.
    if (dir != data.dir)
        return PJ_EBUG;
    pj_mutex_guard guard(data.control_lock);
    pjmedia_vid_codec_stat& report = dir == PJMEDIA_DIR_ENCODING ? out->enc : out->dec;
    report = {};
    std::strcpy(report.impl_name, "VP8");
    report.failure_count = data.stat.drop_count;
    report.frame_count = data.stat.frame_count;
    report.codec_time_ms = data.stat.codec_ms;
    return PJ_SUCCESS;
}

pj_status_t vpx_get_stat_for_format(pjmedia_vid_codec* codec, pjmedia_dir dir, uint32_t fmt_id, uint32_t,
                                    pjmedia_vid_codec_stats* out)
{
    if (fmt_id != PJMEDIA_FORMAT_VP8 && fmt_id != PJMEDIA_FORMAT_VP9)
        return pj_invalid_arg();
    return vpx_get_stat(codec, dir, out);
}

// Averages over total_stat, which vpx_reset_stat() leaves alone: 300 pictures in 1500 ms give 5,
// and fractions are cut off. Before the first picture the answer is 0, as there is nothing to
// divide by.
pj_status_t vpx_get_enc_param_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_enc_param_stat* out)
{
    vpx_codec_data& data = data_of(codec);
    if (dir != data.dir)
        return PJ_EBUG;
    pj_mutex_guard guard(data.control_lock);
    *out = {};
    if (data.total_stat.frame_count > 0)
        out->mean_codec_time_ms = static_cast<uint32_t>(data.total_stat.codec_ms / data.total_stat.frame_count);
    return PJ_SUCCESS;
}

pj_status_t vpx_reset_stat(pjmedia_vid_codec* codec)
{
    vpx_codec_data& data = data_of(codec);
    pj_mutex_guard guard(data.control_lock);
    data.stat = {};
    return PJ_SUCCESS;
}

// ---- the factory ----

namespace {

pj_status_t default_attr(pjmedia_vid_codec_factory*, const pjmedia_vid_codec_info* info, pjmedia_vid_codec_param* out)
{
    constexpr uint32_t WIDTH = 720, HEIGHT = 600, FPS = 15, BITRATE = 256'000;
    constexpr int16_t KEY_FRAME_INTERVAL = 4;  // seconds
    // `info` is tested for null here, and the next condition reads info->dir only if is_known
    // holds.
    const bool is_known = info && (info->fmt_id == PJMEDIA_FORMAT_VP8 || info->fmt_id == PJMEDIA_FORMAT_VP9);
    if (!is_known || (info->dir != PJMEDIA_DIR_ENCODING && info->dir != PJMEDIA_DIR_DECODING) || !out)
        return pj_invalid_arg();
    *out = {};
    out->dir = info->dir;
    pjmedia_format_init_video(&out->enc_fmt, info->fmt_id, WIDTH, HEIGHT, FPS, 1);
    out->enc_fmt.vid.key_frame_interval = KEY_FRAME_INTERVAL;
    out->enc_fmt.vid.avg_bps = out->enc_fmt.vid.max_bps = BITRATE;
    pjmedia_format_init_video(&out->dec_fmt, PJMEDIA_FORMAT_I420, WIDTH, HEIGHT, FPS, 1);
    out->codec_fmt_id = info->fmt_id;
    return PJ_SUCCESS;
}

// Goes by the payload type, not by fmt_id. A VP9 codec is made like any other; it fails when it is
// opened.
pj_status_t alloc_codec(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info, pjmedia_vid_codec** out)
{
    if (!info || !out)
        return pj_invalid_arg();
    if (info->pt != PJMEDIA_PT_VP8 && info->pt != PJMEDIA_PT_VP9)
        return PJMEDIA_CODEC_EUNSUP;
    const char* const pool_name = info->pt == PJMEDIA_PT_VP8 ? "vp8" : "vp9";
    switch (info->dir) {
        case PJMEDIA_DIR_ENCODING:
            return vpx_alloc_encoder(factory, pool_name, out);
        case PJMEDIA_DIR_DECODING:
            return vpx_alloc_decoder(factory, pool_name, out);
        default:
            return pj_invalid_arg();
    }
}

constexpr pjmedia_vid_codec_factory_op FACTORY_OP = {
    .test_alloc = video_plugin_test_alloc,
    .default_attr = default_attr,
    .enum_info = video_plugin_enum_info,
    .alloc_codec = alloc_codec,
    .dealloc_codec = video_plugin_dealloc,
};

pjmedia_vid_codec_info info_of(uint32_t fmt_id, pjmedia_dir dir)
{
    const bool is_vp8 = fmt_id == PJMEDIA_FORMAT_VP8;
    return {
        .fmt_id = fmt_id,
        .pt = is_vp8 ? PJMEDIA_PT_VP8 : PJMEDIA_PT_VP9,
        .encoding_name = pj_str_of(is_vp8 ? "VP8" : "VP9"),
        .encoding_desc = pj_str_of(is_vp8 ? "WebRTC libvpx VP8" : "WebRTC libvpx VP9"),
        .dir = dir,
        .codec_bits = VID_CODEC_IMPL_SW,
    };
}

}  // namespace

pj_status_t ko_vpx_factory_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory)
{
    // The table and the factory are static, so they are still there after this call, when the
    // manager uses the factory. A second call registers the same object again.
    static const pjmedia_vid_codec_info infos[] = {
        info_of(PJMEDIA_FORMAT_VP8, PJMEDIA_DIR_ENCODING),
        info_of(PJMEDIA_FORMAT_VP8, PJMEDIA_DIR_DECODING),
        info_of(PJMEDIA_FORMAT_VP9, PJMEDIA_DIR_ENCODING),
        info_of(PJMEDIA_FORMAT_VP9, PJMEDIA_DIR_DECODING),
    };
    static video_plugin_factory factory(&FACTORY_OP, infos);
    const pj_status_t status = video_plugin_register(&factory, mgr, pool_factory);
    if (status == PJ_SUCCESS)
        PJ_LOG(4, SENDER, "VPX codec initialized");
    return status;
}
