#pragma once

/// The packets that wait in a traffic shaper, those of audio and of video apart.
///
/// Their places are made at the start. The shaper's lock guards them.

#include <pj/list.h>
#include <pjmedia/rtp.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/transport.h>

#include "payload_types.h"

struct shaper_packet : pj_list {
    size_t size = 0;
    uint32_t flags = 0;  ///< pjmedia_send_flags
    int token = 0;
    int64_t queued_us = 0;
    uint8_t data[KO_SHAPER_MAX_PACKET] = {};

    const pjmedia_rtp_header* header() const { return reinterpret_cast<const pjmedia_rtp_header*>(data); }
    int64_t queued_ms() const { return queued_us / 1000; }
    bool is_video() const { return is_video(header()); }
    bool is_key_frame() const { return is_video() && flags & PJMEDIA_SEND_KEY_FRAME; }
    /// Otherwise it was given up, and only goes to the transport's cache.
    bool is_to_be_sent() const { return !(flags & PJMEDIA_SEND_CACHE_ONLY); }

    static bool is_video(const pjmedia_rtp_header* header)
    {
        return is_video_payload(pjmedia_rtp_payload_type(header));
    }
};

class shaper_queue {
public:
    pj_status_t create(pj_pool_t* pool, uint32_t places);

    /// Keeps a copy. None when every place is taken.
    shaper_packet* add(const uint8_t* packet, size_t size, uint32_t flags, int token, int64_t now_us);
    /// It is the caller's now, who gives its place back.
    void take_out(shaper_packet* packet);
    void give_back(shaper_packet* packet);

    // None when there is none.

    shaper_packet* first_audio() const { return first(audio_); }
    shaper_packet* first_video() const { return first(video_); }
    shaper_packet* oldest() const;
    shaper_packet* find(uint32_t ssrc, uint16_t seq, int64_t queued_ms) const;

    /// Packets that are to be sent.
    uint32_t size() const { return size_; }
    /// Whether some of them belong to a key frame.
    bool has_key_frame() const { return key_frame_packets_ > 0; }

    /// Droppable packets are not to be sent any more. They stay in their places, so that the transport gets to keep
    /// them.
    void give_up_droppable();
    void discard_until_key_frame();
    void discard_video();
    void discard_all();

private:
    static shaper_packet* first(const pj_list& queue);
    void discard(pj_list* queue);
    /// Each packet that is to be sent counts once.
    void count(const shaper_packet& packet, int by);

    pj_list audio_;
    pj_list video_;
    pj_list free_;
    uint32_t size_ = 0;
    uint32_t key_frame_packets_ = 0;
};
