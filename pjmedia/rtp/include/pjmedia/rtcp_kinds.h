#pragma once

/// How RTCP packets begin. All kinds are listed in src/rtcp_kinds.def.

#include <pj/types.h>

constexpr uint8_t RTCP_PT_RTPFB = 205;  ///< feedback about the transport
constexpr uint8_t RTCP_PT_PSFB = 206;   ///< feedback about pictures, or of an application

constexpr size_t RTCP_HEADER_SIZE = 8;
constexpr size_t RTCP_FB_HEADER_SIZE = 12;
constexpr size_t RTCP_AFB_HEADER_SIZE = 16;  ///< with the four letters of an application's
