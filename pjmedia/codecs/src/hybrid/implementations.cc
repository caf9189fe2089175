/// The real codecs that the hybrid codec owns.

#include "hybrid/implementations.h"

#include <algorithm>
#include <bit>
#include <utility>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pjmedia/errors.h>
#include <pjmedia/event.h>

namespace {

constexpr char SENDER[] = "hybrid_codec.c";

/// What an implementation publishes comes from the hybrid codec for its stream.
pj_status_t forward_event(const pjmedia_event* event, void* user_data)
{
    pjmedia_vid_codec* codec = static_cast<hybrid_codec*>(user_data)->self;
    pjmedia_event copy = *event;
    copy.source = codec;
    return pjmedia_event_publish(nullptr, codec, &copy, PJMEDIA_EVENT_PUBLISH_POST);
}

/// The best H.264 decoder that the call's parameters allow. Where they allow none, any is better than no pictures.
pj_status_t choose_h264_decoder(const hybrid_codec* hybrid, uint32_t* impl)
{
    uint32_t available = 0;
    if (const pj_status_t status =
            pjmedia_vid_codec_mgr_get_codec_mask2(hybrid->mgr, PJMEDIA_FORMAT_H264, PJMEDIA_DIR_DECODING, &available)) {
        PJ_LOG(1, SENDER, "pjmedia_vid_codec_mgr_get_codec_mask2 error: %d with id: %d, dir: %d", status,
               PJMEDIA_FORMAT_H264, PJMEDIA_DIR_DECODING);
        return status;
    }
    const uint32_t allowed = available & ~hybrid->param.decoder_param.disable_h264_dec_impl_mask;
    uint8_t best_priority = 0;
    for (uint32_t bits = allowed ? allowed : available; bits != 0; bits &= bits - 1) {
        const uint32_t bit = bits & -bits;
        const uint8_t priority = vid_codec_bit_to_code_byte(bit);
        if (priority > best_priority) {
            best_priority = priority;
            *impl = bit;
        }
    }
    return PJ_SUCCESS;
}

pj_status_t choose_implementation(const hybrid_codec* hybrid, uint32_t fmt_id, uint32_t* impl)
{
    if (hybrid->dir == PJMEDIA_DIR_DECODING && fmt_id == PJMEDIA_FORMAT_H264) {
        if (hybrid->h264_software_only) {
            *impl = VID_CODEC_IMPL_SW;
            return PJ_SUCCESS;
        }
        if (hybrid->param.decoder_param.disable_h264_dec_impl_mask != 0)
            return choose_h264_decoder(hybrid, impl);
    }
    pjmedia_vid_codec_info info;
    if (const pj_status_t status = pjmedia_vid_codec_mgr_get_codec_info2(
            hybrid->mgr, fmt_id, hybrid->dir, *impl, hybrid->param.decoder_param.decoder_high_priority, &info)) {
        PJ_LOG(1, SENDER, "pjmedia_vid_codec_mgr_get_codec_info2 error: %d with id: %d, dir: %d, impl: %d", status,
               fmt_id, hybrid->dir, *impl);
        return PJMEDIA_CODEC_EUNSUP;
    }
    *impl = info.codec_bits;
    return PJ_SUCCESS;
}

/// The place of a format's implementation in the table; `impl` becomes the one that was chosen.
pj_status_t choose_place(hybrid_codec* hybrid, uint32_t fmt_id, uint32_t* impl, hybrid_codec_impl*** out)
{
    const int32_t format = vid_codec_fourcc_to_index(fmt_id);
    if (format < 0) {
        PJ_LOG(1, SENDER, "Unexpected format_id %d", fmt_id);
        return PJ_EBUG;
    }
    if (const pj_status_t status = choose_implementation(hybrid, fmt_id, impl))
        return status;
    if (!std::has_single_bit(*impl) || *impl > VID_CODEC_IMPL_SW2) {
        PJ_LOG(1, SENDER, "Unexpected codec_impl %d", *impl);
        return PJ_EBUG;
    }
    *out = &hybrid->implementations[static_cast<size_t>(format + KO_VIDEO_CODECS * std::countr_zero(*impl))];
    return PJ_SUCCESS;
}

void free_implementation(hybrid_codec* hybrid, hybrid_codec_impl* entry)
{
    pjmedia_event_unsubscribe(nullptr, forward_event, hybrid, entry->codec);
    while (hybrid->forwarding > 0)
        pj_thread_sleep(1);
    pjmedia_vid_codec_mgr_dealloc_codec(hybrid->mgr, entry->codec);
    entry->codec = nullptr;
    entry->state = hybrid_impl_state::NONE;
}

/// The settings that an implementation is opened with later: its own, with what the stream set for all decoders.
pj_status_t fill_defaults(const hybrid_codec* hybrid, const pjmedia_vid_codec_info& info, hybrid_codec_impl* entry)
{
    if (const pj_status_t status = pjmedia_vid_codec_mgr_get_default_param(hybrid->mgr, &info, &entry->param)) {
        PJ_LOG(1, SENDER, "Failed to get default codec param for codec with pt %d during lazy init", info.pt);
        return status;
    }
    entry->param.dir = hybrid->dir;
    entry->param.stream_id = hybrid->param.stream_id;
    if (hybrid->dir == PJMEDIA_DIR_DECODING) {
        const auto [codec_fmt_id, fmtp] = std::pair(entry->param.codec_fmt_id, entry->param.dec_fmtp);
        static_cast<pjmedia_vid_codec_dec_param&>(entry->param) = hybrid->param;
        entry->param.codec_fmt_id = codec_fmt_id;
        entry->param.dec_fmtp = fmtp;  // the stream's are for another codec, and their texts belong to its caller
        entry->param.common_param = hybrid->param.common_param;
    }
    return PJ_SUCCESS;
}

pj_status_t initialise(hybrid_codec* hybrid, const pjmedia_vid_codec_info& info, bool with_defaults,
                       hybrid_codec_impl* entry)
{
    if (call_codec(&pjmedia_vid_codec_op::init, entry->codec, hybrid->pool) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Init failed while lazy initializing codec %d", info.pt);
        return PJ_EUNKNOWN;
    }
    entry->state = hybrid_impl_state::INITIALISED;
    if (with_defaults)
        if (const pj_status_t status = fill_defaults(hybrid, info, entry))
            return status;
    // Last, so that a failure above has no event to wait for while the lock is held.
    return pjmedia_event_subscribe_with_flag(nullptr, forward_event, hybrid, entry->codec, &hybrid->forwarding);
}

pj_status_t lazy_init(hybrid_codec* hybrid, bool with_defaults, hybrid_codec_impl* entry)
{
    pjmedia_vid_codec_info info;
    if (const pj_status_t status =
            pjmedia_vid_codec_mgr_get_codec_info2(hybrid->mgr, entry->fmt_id, hybrid->dir, entry->impl,
                                                  hybrid->param.decoder_param.decoder_high_priority, &info)) {
        PJ_LOG(1, SENDER, "lazy_init failed to get default info for codec %s", pjmedia_fourcc_text(entry->fmt_id).text);
        return status;
    }
    if (const pj_status_t status = pjmedia_vid_codec_mgr_alloc_codec(hybrid->mgr, &info, &entry->codec)) {
        PJ_LOG(1, SENDER, "Failed to lazy_alloc codec with pt %d due to error %d", info.pt, status);
        return status;
    }
    entry->state = hybrid_impl_state::ALLOCATED;
    if (const pj_status_t status = initialise(hybrid, info, with_defaults, entry)) {
        pjmedia_vid_codec_mgr_dealloc_codec(hybrid->mgr, entry->codec);
        entry->codec = nullptr;
        entry->state = hybrid_impl_state::NONE;
        return status;
    }
    entry->lazy_init_pending = false;
    PJ_LOG(4, SENDER, "END: lazy_init_codec success for codec with pt %d%s", info.pt,
           with_defaults ? " after using cached param" : "");
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t find_implementation(hybrid_codec* hybrid, uint32_t fmt_id, uint32_t impl, hybrid_codec_impl** out)
{
    hybrid_codec_impl** place = nullptr;
    if (const pj_status_t status = choose_place(hybrid, fmt_id, &impl, &place))
        return status;
    if (!*place || (*place)->lazy_init_pending)
        return PJ_EBUG;
    *out = *place;
    return PJ_SUCCESS;
}

pj_status_t make_implementation(hybrid_codec* hybrid, uint32_t fmt_id, uint32_t impl, bool with_defaults,
                                hybrid_codec_impl** out)
{
    hybrid_codec_impl** place = nullptr;
    if (const pj_status_t status = choose_place(hybrid, fmt_id, &impl, &place))
        return status;
    if (!*place) {
        *place = pj_pool_new<hybrid_codec_impl>(hybrid->pool);
        if (!*place)
            return PJ_ENOMEM;
        (*place)->fmt_id = fmt_id;
        (*place)->impl = impl;
    }
    if ((*place)->lazy_init_pending)
        if (const pj_status_t status = lazy_init(hybrid, with_defaults, *place))
            return status;
    *out = *place;
    return PJ_SUCCESS;
}

pj_status_t open_implementation(hybrid_codec_impl* entry, pjmedia_vid_codec_param* param)
{
    if (entry->is_opened())
        return PJ_SUCCESS;
    if (entry->state != hybrid_impl_state::INITIALISED)
        return PJ_EBUG;
    const pj_status_t status = call_codec(&pjmedia_vid_codec_op::open, entry->codec, param);
    entry->state = status == PJ_SUCCESS ? hybrid_impl_state::OPENED : hybrid_impl_state::FAILED;
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "open_codec Exit with status %d", status);
    return status;
}

void allow_another_try(hybrid_codec_impl* entry)
{
    if (entry->state == hybrid_impl_state::FAILED)
        entry->state = hybrid_impl_state::INITIALISED;
}

pj_status_t close_implementation(hybrid_codec_impl* entry)
{
    const pj_status_t status = call_codec(&pjmedia_vid_codec_op::close, entry->codec);
    entry->state = hybrid_impl_state::INITIALISED;
    return status;
}

void free_implementations(hybrid_codec* hybrid)
{
    for (hybrid_codec_impl* entry : hybrid->implementations)
        if (entry && entry->codec)
            free_implementation(hybrid, entry);
}
