#pragma once

/// The error space of the utility library.

#include <pj/status.h>

constexpr pj_status_t PJLIB_UTIL_ERRNO_START = PJ_ERRNO_START_USER + 3 * PJ_ERRNO_SPACE_SIZE;

/// The text is no JSON document.
constexpr pj_status_t PJLIB_UTIL_EINJSON = PJLIB_UTIL_ERRNO_START + 30;

/// Registers the error space. Harmless when repeated.
pj_status_t pjlib_util_init();

/// Text of a status of this space, cut to the buffer.
pj_str_t pjlib_util_strerror(pj_status_t status, char* buffer, size_t size);
