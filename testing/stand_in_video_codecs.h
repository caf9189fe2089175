/*
 * Plugs a factory of fake codecs into PJMEDIA's codec manager, so that tests can watch and steer
 * what is done with them. Calls come in through two static tables of functions, FACTORY and CODEC,
 * whose entries cast the PJMEDIA base pointer back to the derived type. The factory owns the
 * codecs it makes until they are deallocated. A test gets at them through find(), reads the
 * recorded calls and parameters, and sets the status with which a coming operation is to fail.
 */
#pragma once

/// Video codecs for tests. They carry no pictures: a payload is "H264 K", the format with K for a key frame or P.
///
///     stand_in_codecs codecs({stand_in_info(PJMEDIA_FORMAT_H264, PJMEDIA_DIR_ENCODING)});
///     pjmedia_vid_codec_mgr_register_factory(manager, &codecs);

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <pj/status.h>
#include <pjmedia/errors.h>
#include <pjmedia/vid_codec.h>

// Each format other than H264 gets the payload type and name of VP8, while fmt_id stays as given.
inline pjmedia_vid_codec_info stand_in_info(uint32_t fmt_id, pjmedia_dir dir, uint32_t impl = VID_CODEC_IMPL_SW,
                                            const char* description = "stand-in")
{
    pjmedia_vid_codec_info info;
    info.fmt_id = fmt_id;
    info.pt = fmt_id == PJMEDIA_FORMAT_H264 ? PJMEDIA_PT_H264 : PJMEDIA_PT_VP8;
    info.encoding_name = pj_str_of(fmt_id == PJMEDIA_FORMAT_H264 ? "H264" : "VP8");
    info.encoding_desc = pj_str_of(description);
    info.dir = dir;
    info.codec_bits = impl;
    return info;
}

struct stand_in_codec : pjmedia_vid_codec {
    pjmedia_vid_codec_info info;
    pjmedia_vid_codec_param param;
    std::vector<std::string> calls;  ///< of open, close, modify and copy_settings
    bool needs_key_frame = false;    ///< the decoder, after it was opened
    uint64_t delay = 0;              ///< how much older its output is than its input
    /// What the next operation of each kind answers.
    pj_status_t open_status = PJ_SUCCESS, modify_status = PJ_SUCCESS, coding_status = PJ_SUCCESS;

    // The cast is unchecked: it holds only for codecs that alloc_codec below has made.
    static stand_in_codec* of(pjmedia_vid_codec* codec) { return static_cast<stand_in_codec*>(codec); }
};

class stand_in_codecs : public pjmedia_vid_codec_factory {
public:
    // One table serves all instances; its functions find theirs through the factory pointer they
    // are given.
    explicit stand_in_codecs(std::vector<pjmedia_vid_codec_info> infos) : infos_(std::move(infos)) { op = &FACTORY; }

    /// The codec that was made for this format last, or none.
    stand_in_codec* find(uint32_t fmt_id) const
    {
        // Searches from the newest back. The direction doesn't count: with an encoder and a
        // decoder of one format, the one made later is found.
        const auto found =
            std::find_if(made_.rbegin(), made_.rend(), [&](const auto& codec) { return codec->info.fmt_id == fmt_id; });
        // Still owned by made_: the pointer is good until the codec is deallocated.
        return found == made_.rend() ? nullptr : found->get();
    }
    // Codecs that exist now; deallocated ones no longer count.
    size_t count() const { return made_.size(); }

    // Stays set until the test changes it, so each codec made meanwhile fails its first open. Its
    // second open succeeds, as the codec uses up its own copy.
    pj_status_t open_status = PJ_SUCCESS;  ///< of codecs that are yet to be made

private:
    std::vector<pjmedia_vid_codec_info> infos_;
    // Held by pointer, so that codecs keep their address when the vector grows.
    std::vector<std::unique_ptr<stand_in_codec>> made_;

    static stand_in_codecs* of(pjmedia_vid_codec_factory* factory) { return static_cast<stand_in_codecs*>(factory); }

    // Payload type and names are not compared.
    static bool matches(const pjmedia_vid_codec_info& a, const pjmedia_vid_codec_info& b)
    {
        return a.fmt_id == b.fmt_id && a.dir == b.dir && a.codec_bits == b.codec_bits;
    }

    static pj_status_t open(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
    {
        auto* self = stand_in_codec::of(codec);
        // Recorded before the status is looked at, so a failed open is in the list too.
        self->calls.push_back("open");
        self->param = *param;
        self->needs_key_frame = true;
        // Hands out the planned status once and puts success back for the next call.
        return std::exchange(self->open_status, PJ_SUCCESS);
    }
    static pj_status_t modify(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
    {
        auto* self = stand_in_codec::of(codec);
        self->calls.push_back("modify");
        // Taken over even when the planned status is a failure.
        pjmedia_vid_codec_param_copy(&self->param, param);
        return std::exchange(self->modify_status, PJ_SUCCESS);
    }
    static pj_status_t encode(pjmedia_vid_codec* codec, const vpx_encode_opt* options, const pjmedia_frame* picture,
                              size_t capacity, pjmedia_frame* out, bool* has_more)
    {
        auto* self = stand_in_codec::of(codec);
        *has_more = false;
        // A planned failure leaves the output frame untouched.
        if (const pj_status_t status = std::exchange(self->coding_status, PJ_SUCCESS))
            return status;
        // Key frames come only on request, also right after open; without options it is a P frame.
        const bool is_key = options && options->force_key_frame;
        out->type = PJMEDIA_FRAME_VIDEO;
        out->format_id = self->info.fmt_id;
        // The size leaves out the closing zero: "H264 K" counts 6, but needs a capacity of 7.
        out->size = static_cast<size_t>(std::snprintf(static_cast<char*>(out->buf), capacity, "%s %c",
                                                      pjmedia_fourcc_text(self->info.fmt_id).text, is_key ? 'K' : 'P'));
        // A key frame is marked twice: decode() looks at this flag, get_frame_info at the last
        // letter of the payload.
        out->bit_info = is_key ? uint32_t{PJMEDIA_VIDEO_FRAME_KEY} : 0;
        // With a delay of 3000, a picture of time 9000 comes out as 6000. The subtraction is
        // unsigned, so the delay must not exceed the picture's time.
        out->timestamp.u64 = picture->timestamp.u64 - self->delay;
        return PJ_SUCCESS;
    }
    // Looks at the first packet only, whatever the number of packets.
    static pj_status_t decode(pjmedia_vid_codec* codec, size_t, const pjmedia_frame* packets, size_t,
                              pjmedia_frame* out)
    {
        auto* self = stand_in_codec::of(codec);
        if (const pj_status_t status = std::exchange(self->coding_status, PJ_SUCCESS))
            return status;
        if (packets->format_id != self->info.fmt_id)
            return PJMEDIA_CODEC_EBADBITSTREAM;
        // After open, P frames are refused until a key frame of the right format has come; from
        // then on both pass.
        if (self->needs_key_frame && !(packets->bit_info & PJMEDIA_VIDEO_FRAME_KEY))
            return PJMEDIA_CODEC_EKEYFRAMENEEDED;
        // The packet's frame is passed on as it is: the output refers to the packet's buffer and
        // keeps its coded format.
        self->needs_key_frame = false;
        *out = *packets;
        return PJ_SUCCESS;
    }

    static constexpr pjmedia_vid_codec_op CODEC = {
        .init = [](pjmedia_vid_codec*, pj_pool_t*) { return pj_status_t{PJ_SUCCESS}; },
        .open = open,
        .close =
            [](pjmedia_vid_codec* codec) {
                // Only recorded: the codec and its list live on until dealloc_codec, so a test can
                // still read them.
                stand_in_codec::of(codec)->calls.push_back("close");
                return pj_status_t{PJ_SUCCESS};
            },
        .modify = modify,
        .get_param =
            [](pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out) {
                *out = stand_in_codec::of(codec)->param;
                return pj_status_t{PJ_SUCCESS};
            },
        .encode_begin = encode,
        .decode = decode,
        .get_stat =
            [](pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out) {
                // The format's text serves as the implementation's name, which shows a test whose
                // statistics it got.
                const pjmedia_fourcc_text name(stand_in_codec::of(codec)->info.fmt_id);
                std::strcpy((dir == PJMEDIA_DIR_ENCODING ? out->enc : out->dec).impl_name, name.text);
                return pj_status_t{PJ_SUCCESS};
            },
        .get_frame_info =
            [](pjmedia_vid_codec*, uint32_t, const void* payload, size_t size, pjmedia_vid_codec_frame_info* out) {
                *out = {.key = std::string_view(static_cast<const char*>(payload), size).ends_with('K')};
                return pj_status_t{PJ_SUCCESS};
            },
        .copy_settings =
            [](pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param) {
                stand_in_codec::of(codec)->calls.push_back("copy_settings");
                pjmedia_vid_codec_param_copy_settings(&stand_in_codec::of(codec)->param, param);
                return pj_status_t{PJ_SUCCESS};
            },
        .reset_stat = [](pjmedia_vid_codec*) { return pj_status_t{PJ_SUCCESS}; },
    };

    static constexpr pjmedia_vid_codec_factory_op FACTORY = {
        .test_alloc = [](pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info) -> pj_status_t {
            for (const pjmedia_vid_codec_info& own : of(factory)->infos_)
                if (matches(own, *info))
                    return PJ_SUCCESS;
            return PJMEDIA_CODEC_EUNSUP;
        },
        .default_attr = [](pjmedia_vid_codec_factory*, const pjmedia_vid_codec_info* info,
                           pjmedia_vid_codec_param* out) -> pj_status_t {
            *out = {};
            out->dir = info->dir;
            out->codec_fmt_id = info->fmt_id;
            // 640x360 at 15 frames a second on both sides: coded for the encoder, I420 for what
            // the decoder gives out.
            pjmedia_format_init_video(&out->enc_fmt, info->fmt_id, 640, 360, 15, 1);
            pjmedia_format_init_video(&out->dec_fmt, PJMEDIA_FORMAT_I420, 640, 360, 15, 1);
            return PJ_SUCCESS;
        },
        .enum_info = [](pjmedia_vid_codec_factory* factory, uint32_t* count,
                        pjmedia_vid_codec_info* infos) -> pj_status_t {
            *count = static_cast<uint32_t>(of(factory)->infos_.size());
            std::ranges::copy(of(factory)->infos_, infos);
            return PJ_SUCCESS;
        },
        .alloc_codec = [](pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info,
                          pjmedia_vid_codec** out) -> pj_status_t {
            // Takes the description as it comes, without asking matches().
            auto codec = std::make_unique<stand_in_codec>();
            codec->info = *info;
            codec->factory = factory;
            codec->op = &CODEC;
            codec->open_status = of(factory)->open_status;
            *out = codec.get();
            // Comes last, as the local pointer is empty once it has been moved.
            of(factory)->made_.push_back(std::move(codec));
            return PJ_SUCCESS;
        },
        .dealloc_codec = [](pjmedia_vid_codec_factory* factory, pjmedia_vid_codec* codec) -> pj_status_t {
            // Destroys the codec along with its recorded calls; one that isn't in the list changes
            // nothing.
            std::erase_if(of(factory)->made_, [&](const auto& made) { return made.get() == codec; });
            return PJ_SUCCESS;
        },
    };
};
