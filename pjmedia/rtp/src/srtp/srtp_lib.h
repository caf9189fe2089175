#pragma once

/// The SRTP library: its start, its log, and sessions for the crypto suites that calls know.
///
/// A session serves every SSRC of one direction. It has no lock: whoever uses it does so from one thread at a time.

#include <pjmedia/transport_srtp.h>
#include <srtp2/srtp.h>

/// What the library may write behind a packet that it protects.
constexpr size_t SRTP_LIB_TRAILER = SRTP_MAX_TRAILER_LEN + sizeof(uint32_t);

/// Index of the suite with that name, or -1.
int srtp_lib_find_suite(std::string_view name);

/// `key` has PJMEDIA_SRTP_KEY_LENGTH bytes.
srtp_err_status_t srtp_lib_create_session(srtp_t* session, int suite, srtp_direction direction, const uint8_t* key,
                                          bool allow_repeated_tx);
/// Makes an incoming stream known before its first packet, with the suite and key of the session.
srtp_err_status_t srtp_lib_add_stream(srtp_t session, int suite, const uint8_t* key, uint32_t ssrc);
