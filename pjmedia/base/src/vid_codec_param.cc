/// The settings and statistics of video codecs, and how they are copied.

#include <pjmedia/vid_codec.h>

#include <algorithm>
#include <span>
#include <utility>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>

namespace {

void own_texts(pj_pool_t* pool, pjmedia_codec_fmtp* fmtp)
{
    for (auto& [name, value] : std::span(fmtp->param, std::min<size_t>(fmtp->cnt, std::size(fmtp->param)))) {
        const auto [other_name, other_value] = std::pair(name, value);
        pj_strdup(pool, &name, &other_name);
        pj_strdup(pool, &value, &other_value);
    }
}

}  // namespace

pjmedia_vid_codec_param* pjmedia_vid_codec_param_clone(pj_pool_t* pool, const pjmedia_vid_codec_param* param)
{
    if (!pool || !param) {
        pj_invalid_arg();
        return nullptr;
    }
    auto* copy = pj_pool_new<pjmedia_vid_codec_param>(pool);
    if (copy)
        pjmedia_vid_codec_param_clone_into(pool, copy, param);
    return copy;
}

void pjmedia_vid_codec_param_clone_into(pj_pool_t* pool, pjmedia_vid_codec_param* dst,
                                        const pjmedia_vid_codec_param* src)
{
    *dst = *src;
    own_texts(pool, &dst->enc_fmtp);
    own_texts(pool, &dst->dec_fmtp);
    if (const char*& text = dst->encoder_param.openh264.openh264_param_configs) {
        pj_str_t copy;
        pj_strdup2_with_null(pool, &copy, text);
        text = copy.ptr;
    }
}

void pjmedia_vid_codec_param_copy(pjmedia_vid_codec_param* dst, const pjmedia_vid_codec_param* src)
{
    static_cast<pjmedia_vid_codec_enc_param&>(*dst) = *src;
}

void pjmedia_vid_codec_param_copy_settings(pjmedia_vid_codec_param* dst, const pjmedia_vid_codec_param* src)
{
    const auto [enable_ltr_pool, use_default_context] =
        std::pair(dst->common_param.enable_ltr_pool, dst->common_param.use_default_frame_context_for_ltrp);
    dst->common_param = src->common_param;
    dst->common_param.enable_ltr_pool = enable_ltr_pool;
    dst->common_param.use_default_frame_context_for_ltrp = use_default_context;

    dst->encoder_param = src->encoder_param;
    dst->encoder_input_content = src->encoder_input_content;
    dst->usage_type = src->usage_type;

    dst->decoder_param = src->decoder_param;
    dst->cpu_count = src->cpu_count;
    dst->pt_remap_mode = src->pt_remap_mode;
    dst->disable_fmt_change_event = src->disable_fmt_change_event;
}

pj_status_t pjmedia_vid_codec_param_reset_stats(pjmedia_vid_codec_stat* stat)
{
    if (!stat)
        return pj_invalid_arg();
    pjmedia_vid_codec_stat cleared;
    std::ranges::copy(stat->impl_name, cleared.impl_name);
    *stat = cleared;
    return PJ_SUCCESS;
}
