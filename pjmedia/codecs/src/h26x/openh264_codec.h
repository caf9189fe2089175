#pragma once

/// What the H.264 encoder and decoder plug-ins do alike.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/vid_codec.h>

/// Lives as long as the process, and makes one kind of codec.
struct openh264_factory : pjmedia_vid_codec_factory {
    /// The description names the implementation.
    openh264_factory(const pjmedia_vid_codec_factory_op* operations, std::string_view description, pjmedia_dir dir,
                     vid_codec_impl codec_bits);

    pjmedia_vid_codec_info info;
    pj_pool_factory* pool_factory = nullptr;  ///< set when the factory has joined a manager
};

/// Joins the manager once.
pj_status_t openh264_factory_register(openh264_factory* factory, pjmedia_vid_codec_mgr* mgr,
                                      pj_pool_factory* pool_factory);

/// The beginning of the encoder's and the decoder's record.
struct openh264_codec_data {
    pj_pool_t* pool = nullptr;
    pj_mutex_t* lock = nullptr;  ///< held while a picture is worked on; guards what follows and names no other
    bool is_open = false;
    pjmedia_vid_codec_param param;
    pj_pool_t* buffer_pool = nullptr;  ///< from open to close
    /// Taken inside the other one, for short: who asks for something or wants a report doesn't wait for a picture.
    pj_mutex_t* control_lock = nullptr;
};

struct openh264_codec_names {
    const char* pool;
    const char* lock;
    const char* control_lock;
};
/// Makes a codec around `data`, which lies in the pool, or releases the pool.
pj_status_t openh264_codec_create(pjmedia_vid_codec_factory* factory, pj_pool_t* pool, openh264_codec_data* data,
                                  const openh264_codec_names& names, const pjmedia_vid_codec_op* op,
                                  pjmedia_vid_codec** out);

template <class Data>
pj_status_t openh264_alloc_codec(pjmedia_vid_codec_factory* factory, const openh264_codec_names& names,
                                 const pjmedia_vid_codec_op* op, pjmedia_vid_codec** out)
{
    pj_pool_t* const pool = pj_pool_create(static_cast<openh264_factory*>(factory)->pool_factory, names.pool, 512, 512);
    return pool ? openh264_codec_create(factory, pool, pj_pool_new<Data>(pool), names, op, out) : PJ_ENOMEM;
}

/// Makes `buffer_pool` and copies the settings into it.
pj_status_t openh264_codec_open(openh264_codec_data& data, const char* pool_name, const pjmedia_vid_codec_param& param);

// Operations of both factories and of both codecs.

pj_status_t openh264_test_alloc(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info);
pj_status_t openh264_enum_info(pjmedia_vid_codec_factory* factory, uint32_t* count, pjmedia_vid_codec_info* infos);
pj_status_t openh264_dealloc_codec(pjmedia_vid_codec_factory* factory, pjmedia_vid_codec* codec);

pj_status_t openh264_init(pjmedia_vid_codec* codec, pj_pool_t* pool);
pj_status_t openh264_get_param(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out);
