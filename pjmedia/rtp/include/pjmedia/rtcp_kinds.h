#pragma once

/// RTCP packets: how they begin, and which kinds there are. All are listed in src/rtcp_kinds.def.

#include <pj/status.h>

constexpr uint8_t RTCP_PT_RTPFB = 205;  ///< feedback about the transport
constexpr uint8_t RTCP_PT_PSFB = 206;   ///< feedback about pictures, or of an application

constexpr size_t RTCP_HEADER_SIZE = 8;
constexpr size_t RTCP_FB_HEADER_SIZE = 12;
constexpr size_t RTCP_AFB_HEADER_SIZE = 16;  ///< with the four letters of an application's

/// The kinds of packets in a compound, as pjmedia_get_rtcp_flags() finds them and as streams ask for them.
enum pjmedia_rtcp_flags : uint32_t {
    PJMEDIA_RTCP_SR = 0x1,
    PJMEDIA_RTCP_RR = 0x2,
    PJMEDIA_RTCP_SDES = 0x4,
    PJMEDIA_RTCP_BYE = 0x8,
    PJMEDIA_RTCP_PLI = 0x10,
    PJMEDIA_RTCP_XR = 0x20,
    PJMEDIA_RTCP_REMB = 0x40,
    PJMEDIA_RTCP_REMB_RESET = 0x80,
    PJMEDIA_RTCP_NACK = 0x100,
    PJMEDIA_RTCP_FIR = 0x200,
    PJMEDIA_RTCP_CC = 0x400,
    PJMEDIA_RTCP_REMB_PROBE = 0x800,
    PJMEDIA_RTCP_TRANSPORT_FEEDBACK = 0x1000,
    PJMEDIA_RTCP_RPSI = 0x2000,  ///< only asked for
    PJMEDIA_RTCP_NPSI = 0x8000,
    PJMEDIA_RTCP_VIDEO_PAUSE = 0x10000,    ///< only asked for
    PJMEDIA_RTCP_PEER_FEEDBACK = 0x20000,  ///< only asked for: the video's sender estimate or freeze state
    PJMEDIA_RTCP_PEER_QUALITY = 0x40000,   ///< only asked for: the quality score of audio
    PJMEDIA_RTCP_SERVER_ALLOCATION = 0x80000,
    PJMEDIA_RTCP_STREAM_PAUSE = 0x100000,
};

/// What the packets of a peer may carry beyond the ordinary.
enum pjmedia_rtcp_features : uint32_t {
    PJMEDIA_RTCP_RR_HAS_SEQ = 0x2,
    PJMEDIA_RTCP_PLI_HAS_SEQ = 0x10,
    PJMEDIA_RTCP_NACK_HAS_SEQ = 0x100,
};

bool pjmedia_rtcp_is_rtcp_pkt(const void* buffer, size_t size);
/// The pjmedia_rtcp_flags of a compound. PJ_EBUG when it is no RTCP. `standard_fmt` is the session's
/// `transport_feedback_fmt` in standard mode, else -1.
pj_status_t pjmedia_get_rtcp_flags(const void* buffer, size_t size, uint32_t* flags, int standard_fmt);
