#pragma once

/// Status codes of the media rooms.

#include <pj/status.h>

enum : pj_status_t {
#define PJMEDIA_STATUS(code, name, text) name = code,
#include <pjmedia/status_codes.def>
#undef PJMEDIA_STATUS
};

/// First status of the media rooms' space.
constexpr pj_status_t PJMEDIA_ERRNO_START = 220000;
pj_str_t pjmedia_strerror(pj_status_t status, char* buffer, size_t size);

/// First status of the errors of the SRTP library: the status is this plus the library's own.
constexpr pj_status_t PJMEDIA_SRTP_ERRNO_START = 259799;
