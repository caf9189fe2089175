#pragma once

/// Received packets, and the choice between the two streams that a peer may send: its layers.

#include <pjmedia/bwe.h>

#include "video/video_stream.h"

enum class video_packet_origin { NETWORK, RECOVERED, RESENT_APART, REPLAYED };

struct received_video_packet {
    uint8_t* data = nullptr;
    size_t size = 0;
    uint32_t ssrc = 0;
    video_packet_origin origin = video_packet_origin::NETWORK;
    uint16_t resent_seq = 0;
    pjmedia_rtp_packet rtp = {};
    pjmedia_rtp_ext_info ext = {};
    rtp_seq_status order = {};
    bool is_answer = false;  ///< it was asked for

    uint16_t seq() const
    {
        return origin == video_packet_origin::RESENT_APART ? resent_seq : pjmedia_rtp_seq(rtp.header);
    }
};

/// What is left to do once the stream's locks are free.
struct video_packet_news {
    bool is_for_estimators = false;
    rbwe_packet_info info;
    pjmedia_rtp_ext_info ext;
    byte_cursor sound;  ///< that came behind the picture
};

// With the receiver's lock and that of the sessions held.

/// -1 for an SSRC that isn't the peer's.
int32_t video_find_layer(const pjmedia_vid_stream* stream, uint32_t ssrc) PJ_UNDER(video_receiver_mutex);
/// A packet of the layer that isn't decoded waits in the cache: then the result is true. Or else the receiver has gone
/// over to that layer, and the packet is the next one.
bool video_keep_for_other_layer(pjmedia_vid_stream* stream, int32_t layer, const received_video_packet& packet)
    PJ_UNDER(video_receiver_mutex);
/// Like one that comes now.
void video_replay_packet(pjmedia_vid_stream* stream, const rx_cached_packet& cached) PJ_UNDER(video_receiver_mutex);
