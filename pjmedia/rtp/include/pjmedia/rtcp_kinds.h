#pragma once

/// The kinds of RTCP packets, and how they begin.

#include <pj/types.h>

enum rtcp_packet_type : uint8_t {
    RTCP_PT_SR = 200,
    RTCP_PT_RR = 201,
    RTCP_PT_SDES = 202,
    RTCP_PT_BYE = 203,
    RTCP_PT_APP = 204,    ///< skipped
    RTCP_PT_RTPFB = 205,  ///< feedback about the transport
    RTCP_PT_PSFB = 206,   ///< feedback about pictures, or of an application
    RTCP_PT_XR = 207,     ///< skipped
    RTCP_PT_REMB = 208,
    RTCP_PT_REMB_RESET = 209,
    RTCP_PT_REMB_PROBE = 210,
};

/// Formats of RTCP_PT_RTPFB.
enum rtcp_rtpfb_fmt : uint8_t {
    RTCP_FMT_NACK = 1,
    RTCP_FMT_STREAM_PAUSE = 9,
    RTCP_FMT_TRANSPORT_FEEDBACK = 14,  ///< in standard mode the session's `transport_feedback_fmt` travels instead
    RTCP_FMT_CC = 15,
};

/// Formats of RTCP_PT_PSFB.
enum rtcp_psfb_fmt : uint8_t {
    RTCP_FMT_PLI = 1,
    RTCP_FMT_RPSI = 3,
    RTCP_FMT_FIR = 4,
    RTCP_FMT_AFB = 15,  ///< of the application; a four-character code at byte 12 tells which
};

constexpr size_t RTCP_HEADER_SIZE = 8;
constexpr size_t RTCP_FB_HEADER_SIZE = 12;
