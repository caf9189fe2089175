#pragma once

/// The video codecs as a stream uses them, for tests, speed figures and fuzz targets.

#include <cstdlib>
#include <vector>

#include <pj/pool.h>
#include <pj/time.h>
#include <pjmedia/vid_codecs.h>

#include "pjmedia/codecs/test/moving_pictures.h"

enum class codec_kind { PLAIN, HYBRID };

/// A codec of the process's manager. Its parameters are the defaults of the format, also those of a hybrid one.
class video_codec {
public:
    video_codec(uint32_t format_id, pjmedia_dir dir, codec_kind kind)
    {
        pjmedia_vid_codec_info info;
        if (pjmedia_vid_codec_mgr_get_codec_info2(manager(), format_id, dir, 0, "", &info) ||
            pjmedia_vid_codec_mgr_get_default_param(manager(), &info, &param))
            std::abort();
        if (kind == codec_kind::HYBRID)
            info.fmt_id = PJMEDIA_FORMAT_HYBRID;
        if (pjmedia_vid_codec_mgr_alloc_codec(manager(), &info, &it_))
            std::abort();
    }
    ~video_codec() { pjmedia_vid_codec_mgr_dealloc_codec(manager(), it_); }
    video_codec(const video_codec&) = delete;

    pjmedia_vid_codec* operator*() const { return it_; }
    const pjmedia_vid_codec_op* operator->() const { return it_->op; }
    pj_status_t open() { return it_->op->open(it_, &param); }
    pj_status_t modify() { return it_->op->modify(it_, &param); }

    pjmedia_vid_codec_param param;
    pj_status_t status = PJ_SUCCESS;  ///< of the last picture

private:
    static pjmedia_vid_codec_mgr* manager()
    {
        static pj_caching_pool factory;
        static pjmedia_vid_codec_mgr* const manager = [] {
            if (pjmedia_vid_codec_mgr* of_engine = pjmedia_vid_codec_mgr_instance())
                return of_engine;
            pjmedia_vid_codec_mgr* created = nullptr;
            pjmedia_video_format_mgr* formats = nullptr;
            pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
            pj_pool_t* const pool = pj_pool_create(&factory, "formats and codecs", 4096, 4096);
            pjmedia_video_format_mgr_create(pool, 64, 0, &formats);
            pjmedia_vid_codec_mgr_create(pool, &created);
            ko_openh264_encoder_init(created, &factory);
            ko_openh264_decoder_init(created, &factory);
            ko_vpx_factory_init(created, &factory);
            ko_hybrid_codec_factory_init(created, &factory);
            return created;
        }();
        return manager;
    }

    pjmedia_vid_codec* it_ = nullptr;
};

/// A packet as the jitter buffer gives it.
struct video_packet {
    std::vector<uint8_t> payload;
    pjmedia_frame frame;
};
using coded_picture = std::vector<video_packet>;

class video_encoder : public video_codec {
public:
    explicit video_encoder(uint32_t format_id, codec_kind kind = codec_kind::PLAIN)
        : video_codec(format_id, PJMEDIA_DIR_ENCODING, kind)
    {
    }

    /// Time of a picture at 15 in a second; the first one has number 1.
    static uint64_t time_of(uint64_t number)
    {
        pj_timestamp frequency;
        pj_get_timestamp_freq(&frequency);
        return number * frequency.u64 / 15;
    }

    /// `wishes` brings the fields for long-term references. No packets when there is a status.
    coded_picture encode(const i420_picture& picture, vpx_encode_opt options = {}, const pjmedia_frame& wishes = {})
    {
        constexpr size_t CAPACITY = 1500;
        pjmedia_frame input = wishes;
        input.format_id = PJMEDIA_FORMAT_I420;
        input.buf = const_cast<uint8_t*>(picture.data());
        input.size = picture.size();
        input.timestamp.u64 = time_of(++count_);
        options.ltr_id = seq_;
        coded_picture coded;
        for (bool has_more = true; has_more;) {
            video_packet next{std::vector<uint8_t>(CAPACITY), {}};
            next.frame.buf = next.payload.data();
            next.frame.capacity = CAPACITY;
            status = coded.empty() ? (*this)->encode_begin(**this, &options, &input, CAPACITY, &next.frame, &has_more)
                                   : (*this)->encode_more(**this, CAPACITY, &next.frame, &has_more);
            if (status)
                return {};
            next.frame.rtp_seq = seq_++;
            next.payload.resize(next.frame.size);
            coded.push_back(std::move(next));
        }
        return coded;
    }

private:
    uint64_t count_ = 0;
    uint16_t seq_ = 65'500;
};

class video_decoder : public video_codec {
public:
    explicit video_decoder(uint32_t format_id, codec_kind kind = codec_kind::PLAIN)
        : video_codec(format_id, PJMEDIA_DIR_DECODING, kind)
    {
    }

    /// Reads the payloads, as a stream does when packets arrive. VP8 needs it.
    void read(uint32_t format_id, coded_picture& coded)
    {
        const uint32_t pt = format_id == PJMEDIA_FORMAT_H264 ? PJMEDIA_PT_H264 : PJMEDIA_PT_VP8;
        for (auto& [payload, frame] : coded) {
            frame.format_id = format_id;
            status = (*this)->get_frame_info(**this, pt, payload.data(), payload.size(), &frame.codec_info);
            frame.bit_info = frame.codec_info.key ? uint32_t{PJMEDIA_VIDEO_FRAME_KEY} : 0;
        }
    }
    /// Leaves the picture in `picture`, whose buffer belongs to the codec.
    void take(const coded_picture& coded)
    {
        std::vector<pjmedia_frame> packets;
        for (const video_packet& each : coded) {
            packets.push_back(each.frame);
            packets.back().buf = const_cast<uint8_t*>(each.payload.data());
        }
        picture = {};
        status = (*this)->decode(**this, packets.size(), packets.data(), 0, &picture);
    }
    /// Empty when there is a status.
    i420_picture decode(const coded_picture& coded)
    {
        take(coded);
        const auto* const data = static_cast<const uint8_t*>(picture.buf);
        return status ? i420_picture{} : i420_picture(data, data + picture.size);
    }

    pjmedia_frame picture;  ///< the last one
};
