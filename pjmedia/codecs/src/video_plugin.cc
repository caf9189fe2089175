/// What the plug-ins of the video codecs do alike.

#include "video_plugin.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/errors.h>
#include <pjmedia/event.h>

#include "encode_session_controller.h"

pj_status_t video_plugin_register(video_plugin_factory* factory, pjmedia_vid_codec_mgr* mgr,
                                  pj_pool_factory* pool_factory)
{
    if (!pool_factory)
        return pj_invalid_arg();
    // One lock for all the factories, so that two threads that register the same one can't both
    // find it without a pool factory and join twice.
    static std::mutex mutex;
    std::lock_guard guard(mutex);
    // A pool factory that is set marks a factory that has joined. A second call succeeds without
    // looking at `mgr`, so a factory stays with its first manager.
    if (factory->pool_factory)
        return PJ_SUCCESS;
    // Set before the manager learns of the factory, as video_plugin_alloc makes its pools from it.
    // A registration that fails takes it back, and a later call can try again.
    factory->pool_factory = pool_factory;
    const pj_status_t status = pjmedia_vid_codec_mgr_register_factory(mgr, factory);
    if (status)
        factory->pool_factory = nullptr;
    return status;
}

pj_status_t video_plugin_create(pjmedia_vid_codec_factory* factory, pj_pool_t* pool, video_plugin_data* data,
                                const video_plugin_names& names, const pjmedia_vid_codec_op* op,
                                pjmedia_vid_codec** out)
{
    auto* const codec = pj_pool_new<pjmedia_vid_codec>(pool);
    if (!codec || !data || pj_mutex_create_recursive(pool, names.lock, &data->lock) ||
        pj_mutex_create_recursive(pool, names.control_lock, &data->control_lock)) {
        pj_pool_release(pool);
        return PJ_ENOMEM;
    }
    // The codec and its data both lie in this pool, so video_plugin_dealloc ends them with a
    // single release.
    data->pool = pool;
    codec->codec_data = data;
    codec->factory = factory;
    codec->op = op;
    *out = codec;
    return PJ_SUCCESS;
}

pj_status_t video_plugin_keep_param(video_plugin_data& data, const char* pool_name,
                                    const pjmedia_vid_codec_param& param)
{
    // A pool of its own, because a codec can be opened again and again: video_plugin_close
    // releases it, while the codec's pool would only grow. Call this once for each opening, as the
    // pointer is overwritten without a look at what it held.
    data.buffer_pool = pj_pool_create(data.pool->factory, pool_name, 256, 256);
    if (!data.buffer_pool)
        return PJ_ENOMEM;
    pjmedia_vid_codec_param_clone_into(data.buffer_pool, &data.param, &param);
    return PJ_SUCCESS;
}

pj_status_t video_plugin_join_controller(video_plugin_data& data, uint32_t fmt_id, vid_codec_impl impl, uint32_t fps,
                                         float key_frame_interval, vid_encode_session_controller** controller)
{
    // The controller is asked without `control_lock`, which is then held just long enough to store
    // the pointer. The stream's id comes from `data.param`, so video_plugin_keep_param has to run
    // first.
    vid_encode_session_controller* joined = nullptr;
    const pj_status_t status =
        pjmedia_vid_encode_session_controller_register(fmt_id, impl, data.param.stream_id, PJMEDIA_DIR_ENCODING, &data,
                                                       fps, key_frame_interval, &joined, data.pool->factory);
    pj_mutex_guard guard(data.control_lock);
    *controller = joined;
    return status;
}

void video_plugin_leave_controller(video_plugin_data& data, vid_encode_session_controller** controller)
{
    // The swap empties the shared pointer under the lock, so whoever takes the lock next finds
    // none, and the controller is left with the lock free again. A second call, or one after an
    // opening that never joined, finds null and does nothing.
    vid_encode_session_controller* left = nullptr;
    {
        pj_mutex_guard guard(data.control_lock);
        std::swap(left, *controller);
    }
    if (left)
        pjmedia_vid_encode_session_controller_deregister(data.param.stream_id, PJMEDIA_DIR_ENCODING, &data, &left);
}

int32_t video_plugin_fps(const pjmedia_fraction& fps)
{
    // The division drops the rest: 30000/1001 gives 29. A rate below one, such as 1/2, gives 0 and
    // can't be told from an unknown one.
    return fps.den > 0 ? fps.num / fps.den : 0;
}

pj_status_t video_plugin_layout(uint32_t width, uint32_t height, pjmedia_video_apply_fmt_param* out)
{
    const pjmedia_video_format_info* const i420 = pjmedia_get_video_format_info(nullptr, PJMEDIA_FORMAT_I420);
    *out = {.width = width, .height = height};
    return i420 ? i420->apply_fmt(i420, out) : PJ_EINVAL;
}

void video_plugin_take_param(pjmedia_vid_codec_param* param, const pjmedia_vid_codec_param& wanted)
{
    // Saved before the copy, which overwrites all of `param`, and put back after it. Otherwise
    // `param` would point to texts that the caller may free.
    const pjmedia_codec_fmtp fmtp = param->enc_fmtp;
    const char* const options = param->encoder_param.openh264.openh264_param_configs;
    pjmedia_vid_codec_param_copy(param, &wanted);
    param->enc_fmtp = fmtp;
    param->encoder_param.openh264.openh264_param_configs = options;
}

void video_plugin_publish_format(pjmedia_vid_codec* decoder, const pjmedia_vid_codec_param& param,
                                 const pj_timestamp* timestamp)
{
    if (param.disable_fmt_change_event)
        return;
    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_FMT_CHANGED, timestamp, decoder);
    pjmedia_event_set_data<PJMEDIA_EVENT_FMT_CHANGED>(&event, {PJMEDIA_DIR_DECODING, param.dec_fmt});
    // Posted, not delivered within this call: the subscribers run later on the event manager's
    // thread, outside the decoder's own work. `param.dec_fmt` must hold the new format by now, as
    // the event carries a copy.
    pjmedia_event_publish(nullptr, decoder, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

void video_plugin_copy_picture_fields(pjmedia_frame* payload, const pjmedia_frame& picture)
{
    // Only these fields are taken; buffer, size and timestamp stay the payload's own. A new field
    // about the picture reaches the packets only if it is added here.
    payload->enc_psnr = picture.enc_psnr;
    payload->frame_hash_valid = picture.frame_hash_valid;
    payload->frame_hash = picture.frame_hash;
    payload->ltr_info_valid = picture.ltr_info_valid;
    payload->ltr_index = picture.ltr_index;
    payload->ltr_rtp_id = picture.ltr_rtp_id;
    payload->is_ltrp = picture.is_ltrp;
    payload->ltrp_ref_index = picture.ltrp_ref_index;
    payload->ltrp_fallback = picture.ltrp_fallback;
    payload->pause_all_ltrp = picture.pause_all_ltrp;
}

pj_status_t video_plugin_test_alloc(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info)
{
    // Exactly one direction is accepted; both at once count as an invalid argument, not as an
    // unsupported codec.
    if (!info || (info->dir != PJMEDIA_DIR_ENCODING && info->dir != PJMEDIA_DIR_DECODING))
        return pj_invalid_arg();
    const auto is_wanted = [&](const pjmedia_vid_codec_info& own) {
        // There can be other decoders of the same kind.
        const bool is_named = pj_str_view(info->encoding_desc) == pj_str_view(own.encoding_desc);
        // An encoder is found by format, direction and bits alone, whatever name was asked for. A
        // decoder must have the right name as well, or the answer is PJMEDIA_CODEC_EUNSUP.
        return info->fmt_id == own.fmt_id && info->dir == own.dir && info->codec_bits == own.codec_bits &&
               (is_named || own.dir == PJMEDIA_DIR_ENCODING);
    };
    return std::ranges::any_of(static_cast<video_plugin_factory*>(factory)->infos, is_wanted) ? PJ_SUCCESS
                                                                                              : PJMEDIA_CODEC_EUNSUP;
}

pj_status_t video_plugin_enum_info(pjmedia_vid_codec_factory* factory, uint32_t* count, pjmedia_vid_codec_info* infos)
{
    if (!count || *count == 0 || !infos)
        return pj_invalid_arg();
    // `count` brings the room in `infos` and takes the number written. With two codecs, room for 8
    // gives 2; room for 1 gives the first alone, still with PJ_SUCCESS.
    const std::span<const pjmedia_vid_codec_info> own = static_cast<video_plugin_factory*>(factory)->infos;
    *count = std::min(*count, static_cast<uint32_t>(own.size()));
    std::copy_n(own.begin(), *count, infos);
    return PJ_SUCCESS;
}

pj_status_t video_plugin_dealloc(pjmedia_vid_codec_factory*, pjmedia_vid_codec* codec)
{
    if (!codec)
        return pj_invalid_arg();
    const auto& data = *static_cast<video_plugin_data*>(codec->codec_data);
    // The order matters: closing needs the locks and the data, and the data hold the pointers to
    // the locks. The pool goes last, since `data` and `codec` lie in it; neither may be touched
    // afterwards.
    if (data.is_open)
        codec->op->close(codec);
    pj_mutex_destroy(data.control_lock);
    pj_mutex_destroy(data.lock);
    pj_pool_release(data.pool);
    return PJ_SUCCESS;
}

pj_status_t video_plugin_init(pjmedia_vid_codec* codec, pj_pool_t* pool)
{
    // Nothing is left to prepare, as video_plugin_create did it all. The pool is only checked, not
    // used.
    return codec && pool ? PJ_SUCCESS : pj_invalid_arg();
}

pj_status_t video_plugin_get_param(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out)
{
    if (!codec || !out)
        return pj_invalid_arg();
    const auto& data = *static_cast<video_plugin_data*>(codec->codec_data);
    // An encoder or decoder holds this lock while it works on a picture, so the caller may wait
    // that long. Pointers within the settings are handed out as they are and still lead to the
    // codec's memory.
    pj_mutex_guard guard(data.lock);
    *out = data.param;
    return PJ_SUCCESS;
}

pj_status_t video_plugin_copy_settings(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param)
{
    if (!codec || !param)
        return pj_invalid_arg();
    auto& data = *static_cast<video_plugin_data*>(codec->codec_data);
    pj_mutex_guard guard(data.lock);
    pjmedia_vid_codec_param_copy_settings(&data.param, param);
    return PJ_SUCCESS;
}
