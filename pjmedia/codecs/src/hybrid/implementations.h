#pragma once

/// The real codecs that the hybrid codec owns: one for each implementation of a format, made on first use.

#include <array>
#include <atomic>

#include <pj/status.h>
#include <pjmedia/vid_codec.h>

enum class hybrid_impl_state : uint8_t { NONE, ALLOCATED, INITIALISED, OPENED, FAILED };

struct hybrid_codec_impl {
    uint32_t fmt_id = 0;
    uint32_t impl = 0;  ///< a bit of vid_codec_impl
    pjmedia_vid_codec* codec = nullptr;
    hybrid_impl_state state = hybrid_impl_state::NONE;
    bool lazy_init_pending = true;  ///< until it is allocated and initialised
    pjmedia_vid_codec_param param;

    bool is_opened() const { return state == hybrid_impl_state::OPENED; }
};

struct hybrid_codec {
    pjmedia_vid_codec* self = nullptr;
    pjmedia_vid_codec_mgr* mgr = nullptr;  ///< knows the real codecs
    pj_pool_t* pool = nullptr;
    pjmedia_dir dir = PJMEDIA_DIR_NONE;

    pj_mutex_t* mutex = nullptr;  ///< "codec-lock", guards the next block
    pjmedia_vid_codec_param param;
    bool has_settings = false;  ///< the stream changed some since the codec was opened
    bool h264_software_only = false;
    /// By 4 times the implementation's bit number, plus the format's index.
    std::array<hybrid_codec_impl*, 16> implementations = {};
    hybrid_codec_impl* opened = nullptr;   ///< by open
    hybrid_codec_impl* current = nullptr;  ///< encodes or decodes; a decoder is chosen by the first picture

    // Of the one thread that encodes, changes the encoder or decodes.

    uint32_t raw_fmt_id = 0;    ///< of the pictures that the current encoder takes
    bool has_switched = false;  ///< and the new codec hasn't shown a picture yet
    bool has_output = false;
    pj_timestamp last_output;  ///< time of the newest picture handed out

    std::atomic<int32_t> forwarding{0};  ///< events that are being handed on
};

/// Makes hybrid codecs out of those of a manager.
struct hybrid_factory : pjmedia_vid_codec_factory {
    pjmedia_vid_codec_mgr* mgr = nullptr;
    pj_pool_factory* pool_factory = nullptr;
};
pj_status_t register_hybrid_factory(hybrid_factory* factory, pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory);

/// Calls an operation of a real codec.
template <class... Parameters, class... Args>
pj_status_t call_codec(pj_status_t (*pjmedia_vid_codec_op::*operation)(pjmedia_vid_codec*, Parameters...),
                       pjmedia_vid_codec* codec, Args... args)
{
    const auto function = codec->op->*operation;
    return function ? function(codec, args...) : PJ_ENOTSUP;
}

// All of these need the lock, but the last.

/// Finds the implementation of a format, `impl` 0 for any. PJ_EBUG when it was not made yet.
pj_status_t find_implementation(hybrid_codec* hybrid, uint32_t fmt_id, uint32_t impl, hybrid_codec_impl** out);
/// The same, and makes it when it is missing. With `with_defaults` it gets the settings with which it can be opened.
pj_status_t make_implementation(hybrid_codec* hybrid, uint32_t fmt_id, uint32_t impl, bool with_defaults,
                                hybrid_codec_impl** out);
/// Does nothing when it is open.
pj_status_t open_implementation(hybrid_codec_impl* entry, pjmedia_vid_codec_param* param);
/// One that couldn't be opened may do with other settings.
void allow_another_try(hybrid_codec_impl* entry);
pj_status_t close_implementation(hybrid_codec_impl* entry);
/// Waits for the events that are still on their way.
void free_implementations(hybrid_codec* hybrid);
