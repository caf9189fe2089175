#pragma once

/// The RTP sessions of one direction of a stream.

#include <pjmedia/rtp.h>

struct stream_rtp_sessions {
    pjmedia_rtp_session media;
    pjmedia_rtp_session fec;   ///< error correction
    pjmedia_rtp_session nack;  ///< what is sent again apart
};
