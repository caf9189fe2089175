#pragma once

/// What the plug-ins of the video codecs do alike.

#include <span>
#include <type_traits>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/vid_codec.h>

struct vid_encode_session_controller;

/// Lives as long as the process.
struct video_plugin_factory : pjmedia_vid_codec_factory {
    video_plugin_factory(const pjmedia_vid_codec_factory_op* operations, std::span<const pjmedia_vid_codec_info> codecs)
        : infos(codecs)
    {
        op = operations;
    }

    std::span<const pjmedia_vid_codec_info> infos;  ///< of the codecs that it makes
    pj_pool_factory* pool_factory = nullptr;        ///< set when the factory has joined a manager
};

/// Joins the manager once.
pj_status_t video_plugin_register(video_plugin_factory* factory, pjmedia_vid_codec_mgr* mgr,
                                  pj_pool_factory* pool_factory);

/// The beginning of each codec's record.
struct video_plugin_data {
    pj_pool_t* pool = nullptr;
    pj_mutex_t* lock = nullptr;  ///< held while a picture is worked on; guards what follows and names no other
    bool is_open = false;
    pjmedia_vid_codec_param param;
    pj_pool_t* buffer_pool = nullptr;  ///< from open to close
    /// Taken inside the other one, for short: who asks for something or wants a report doesn't wait for a picture.
    pj_mutex_t* control_lock = nullptr;
};

struct video_plugin_names {
    const char* pool;
    const char* lock;
    const char* control_lock;
};
/// Makes a codec around `data`, which lies in the pool, or releases the pool.
pj_status_t video_plugin_create(pjmedia_vid_codec_factory* factory, pj_pool_t* pool, video_plugin_data* data,
                                const video_plugin_names& names, const pjmedia_vid_codec_op* op,
                                pjmedia_vid_codec** out);

template <class Data>
pj_status_t video_plugin_alloc(pjmedia_vid_codec_factory* factory, const video_plugin_names& names,
                               const pjmedia_vid_codec_op* op, pjmedia_vid_codec** out)
{
    pj_pool_t* const pool =
        pj_pool_create(static_cast<video_plugin_factory*>(factory)->pool_factory, names.pool, 512, 512);
    return pool ? video_plugin_create(factory, pool, pj_pool_new<Data>(pool), names, op, out) : PJ_ENOMEM;
}

// ---- opening and closing ----

/// How one kind of codec begins and ends. Both run under the codec's lock.
template <class Data>
struct video_plugin_life {
    using data = Data;

    pjmedia_dir dir;
    /// May write the settings that it arrived at back into `param`.
    pj_status_t (*open)(Data& state, pjmedia_vid_codec_param* param);
    /// Also after an open that failed. The buffer pool goes afterwards.
    void (*close)(Data& state);

    const char* sender;  ///< of these lines in the log
    const char* is_open_line;
    const char* is_closed_line;
    const char* closed_line;  ///< may be none
};

template <const auto& LIFE>
auto& video_plugin_state(pjmedia_vid_codec* codec)
{
    return *static_cast<typename std::remove_cvref_t<decltype(LIFE)>::data*>(codec->codec_data);
}

template <const auto& LIFE>
pj_status_t video_plugin_open(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
{
    if (!codec || !param)
        return pj_invalid_arg();
    if (param->dir != LIFE.dir)
        return PJ_EBUG;
    auto& state = video_plugin_state<LIFE>(codec);
    pj_mutex_guard guard(state.lock);
    if (state.is_open) {
        PJ_LOG(4, LIFE.sender, "%s", LIFE.is_open_line);
        return PJ_SUCCESS;
    }
    const pj_status_t status = LIFE.open(state, param);
    state.is_open = status == PJ_SUCCESS;
    if (!state.is_open) {
        LIFE.close(state);
        pj_pool_safe_release(&state.buffer_pool);
    }
    return status;
}

template <const auto& LIFE>
pj_status_t video_plugin_close(pjmedia_vid_codec* codec)
{
    auto& state = video_plugin_state<LIFE>(codec);
    pj_mutex_guard guard(state.lock);
    if (!state.is_open) {
        PJ_LOG(4, LIFE.sender, "%s", LIFE.is_closed_line);
        return PJ_SUCCESS;
    }
    LIFE.close(state);
    pj_pool_safe_release(&state.buffer_pool);
    state.is_open = false;
    if (LIFE.closed_line)
        PJ_LOG(4, LIFE.sender, "%s", LIFE.closed_line);
    return PJ_SUCCESS;
}

/// Makes `buffer_pool` and copies the settings into it.
pj_status_t video_plugin_keep_param(video_plugin_data& data, const char* pool_name,
                                    const pjmedia_vid_codec_param& param);

/// Gives an encoder its place at the controller of its stream, and takes it back. `controller` is guarded by
/// `control_lock`.
pj_status_t video_plugin_join_controller(video_plugin_data& data, uint32_t fmt_id, vid_codec_impl impl, uint32_t fps,
                                         float key_frame_interval, vid_encode_session_controller** controller);
void video_plugin_leave_controller(video_plugin_data& data, vid_encode_session_controller** controller);

// ---- pictures ----

/// Pictures per second, without a fraction; 0 when it isn't told.
int32_t video_plugin_fps(const pjmedia_fraction& fps);

/// The layout of raw pictures of this size, in I420.
pj_status_t video_plugin_layout(uint32_t width, uint32_t height, pjmedia_video_apply_fmt_param* out);

/// Takes over an encoder's new settings but for the texts, which belong to the caller.
void video_plugin_take_param(pjmedia_vid_codec_param* param, const pjmedia_vid_codec_param& wanted);

/// Tells a decoder's stream its new format, unless the stream follows the pictures by itself.
void video_plugin_publish_format(pjmedia_vid_codec* decoder, const pjmedia_vid_codec_param& param,
                                 const pj_timestamp* timestamp);

/// What every payload tells about its picture: quality, checksum and references.
void video_plugin_copy_picture_fields(pjmedia_frame* payload, const pjmedia_frame& picture);

// Operations of all factories and codecs.

pj_status_t video_plugin_test_alloc(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info);
pj_status_t video_plugin_enum_info(pjmedia_vid_codec_factory* factory, uint32_t* count, pjmedia_vid_codec_info* infos);
pj_status_t video_plugin_dealloc(pjmedia_vid_codec_factory* factory, pjmedia_vid_codec* codec);

pj_status_t video_plugin_init(pjmedia_vid_codec* codec, pj_pool_t* pool);
pj_status_t video_plugin_get_param(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out);
pj_status_t video_plugin_copy_settings(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param);
