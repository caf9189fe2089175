/// The factories of the H.264 plug-ins, and what both codecs do alike.

#include "h26x/openh264_codec.h"

#include <mutex>

#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/errors.h>

// Joins the codec factories to the manager and carries the steps that encoder and decoder share:
// making a codec with its two locks, opening it, reading its settings and releasing it. Codecs can
// be made only after registration, because their pools come from the pool factory kept then. Each
// codec lies in a pool of its own together with its record, so that pool is released last.
// `codec_data` points to the shared `openh264_codec_data` and has to be cast back to that type.
openh264_factory::openh264_factory(const pjmedia_vid_codec_factory_op* operations, std::string_view description,
                                   pjmedia_dir dir, vid_codec_impl codec_bits)
{
    op = operations;
    info.fmt_id = PJMEDIA_FORMAT_H264;
    info.pt = PJMEDIA_PT_H264;
    info.encoding_name = pj_str_of("H264");
    info.encoding_desc = pj_str_of(description);
    info.dir = dir;
    info.codec_bits = codec_bits;
    if (dir == PJMEDIA_DIR_DECODING)
        info.dec_fmt_id[info.dec_fmt_id_cnt++] = PJMEDIA_FORMAT_I420;
}

pj_status_t openh264_factory_register(openh264_factory* factory, pjmedia_vid_codec_mgr* mgr,
                                      pj_pool_factory* pool_factory)
{
    if (!pool_factory)
        return pj_invalid_arg();
    // One lock serves all factories. Of two callers at once, the second finds `pool_factory` set
    // and returns PJ_SUCCESS without joining again.
    static std::mutex mutex;
    std::lock_guard guard(mutex);
    if (factory->pool_factory)
        return PJ_SUCCESS;
    // Set before the manager learns of the factory, since making a codec takes its pool from here.
    // A failure empties it again, so a later call can retry.
    factory->pool_factory = pool_factory;
    const pj_status_t status = pjmedia_vid_codec_mgr_register_factory(mgr, factory);
    if (status)
        factory->pool_factory = nullptr;
    return status;
}

pj_status_t openh264_codec_create(pjmedia_vid_codec_factory* factory, pj_pool_t* pool, openh264_codec_data* data,
                                  const openh264_codec_names& names, const pjmedia_vid_codec_op* op,
                                  pjmedia_vid_codec** out)
{
    auto* const codec = pj_pool_new<pjmedia_vid_codec>(pool);
    // `data` is null when the pool had no room for the record. `*out` is written only on success.
    if (!codec || !data || pj_mutex_create_recursive(pool, names.lock, &data->lock) ||
        pj_mutex_create_recursive(pool, names.control_lock, &data->control_lock)) {
        pj_pool_release(pool);
        return PJ_ENOMEM;
    }
    data->pool = pool;
    codec->codec_data = data;
    codec->factory = factory;
    codec->op = op;
    *out = codec;
    return PJ_SUCCESS;
}

pj_status_t openh264_codec_open(openh264_codec_data& data, const char* pool_name, const pjmedia_vid_codec_param& param)
{
    data.buffer_pool = pj_pool_create(data.pool->factory, pool_name, 256, 256);
    if (!data.buffer_pool)
        return PJ_ENOMEM;
    pjmedia_vid_codec_param_clone_into(data.buffer_pool, &data.param, &param);
    return PJ_SUCCESS;
}

pj_status_t openh264_test_alloc(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info)
{
    if (!info || (info->dir != PJMEDIA_DIR_ENCODING && info->dir != PJMEDIA_DIR_DECODING))
        return pj_invalid_arg();
    const pjmedia_vid_codec_info& own = static_cast<openh264_factory*>(factory)->info;
    if (info->fmt_id != own.fmt_id || info->dir != own.dir || info->codec_bits != own.codec_bits)
        return PJMEDIA_CODEC_EUNSUP;
    // There can be other decoders of the same kind.
    const bool is_named = pj_str_view(info->encoding_desc) == pj_str_view(own.encoding_desc);
    // An encoder is taken whatever its description says, while a decoder has to be named exactly.
    return is_named || own.dir == PJMEDIA_DIR_ENCODING ? PJ_SUCCESS : PJMEDIA_CODEC_EUNSUP;
}

pj_status_t openh264_enum_info(pjmedia_vid_codec_factory* factory, uint32_t* count, pjmedia_vid_codec_info* infos)
{
    if (!count || *count == 0 || !infos)
        return pj_invalid_arg();
    // `*count` comes in as the room in `infos` and goes out as 1.
    infos[0] = static_cast<openh264_factory*>(factory)->info;
    *count = 1;
    return PJ_SUCCESS;
}

pj_status_t openh264_dealloc_codec(pjmedia_vid_codec_factory*, pjmedia_vid_codec* codec)
{
    if (!codec)
        return pj_invalid_arg();
    const auto& data = *static_cast<openh264_codec_data*>(codec->codec_data);
    // Closing comes first, while the locks and the record still exist.
    if (data.is_open)
        codec->op->close(codec);
    pj_mutex_destroy(data.control_lock);
    pj_mutex_destroy(data.lock);
    pj_pool_release(data.pool);
    return PJ_SUCCESS;
}

pj_status_t openh264_init(pjmedia_vid_codec* codec, pj_pool_t* pool)
{
    return codec && pool ? PJ_SUCCESS : pj_invalid_arg();
}

pj_status_t openh264_get_param(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out)
{
    if (!codec || !out)
        return pj_invalid_arg();
    const auto& data = *static_cast<openh264_codec_data*>(codec->codec_data);
    pj_mutex_guard guard(data.lock);
    *out = data.param;
    return PJ_SUCCESS;
}
