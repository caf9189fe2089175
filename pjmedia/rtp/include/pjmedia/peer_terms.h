#pragma once

/// What is agreed with the peers about media, in plain values: records outside of RTP hold it too.

#include <cstdint>

/// What the peer is to send at most; 0: no bound.
struct pjmedia_flow_control {
    uint32_t bitrate = 0;
    uint16_t max_width = 0;
    uint16_t frame_rate = 0;
};

/// Payload types and ids under which a peer without the system's own numbers knows things.
struct pjmedia_rtp_remap {
    bool enabled = false;
    uint8_t opus_pt = 0;                ///< in place of 111
    uint8_t h264_pt = 0;                ///< in place of 97
    uint8_t vp8_pt = 0;                 ///< in place of 102
    uint32_t transport_seq_num_id = 0;  ///< in place of extension id 13
};
