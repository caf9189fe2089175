#pragma once

/// Records that make a TCP connection to a relay look like TLS. Nothing is encrypted here: media are already.
///
///     | content type | 03 03 | length (2) | ... |

#include <span>

#include <ko/params/socket.h>

enum ko_tls_record : uint8_t {
    KO_TLS_CHANGE_CIPHER_SPEC = 0x14,
    KO_TLS_HANDSHAKE = 0x16,
    KO_TLS_APP_DATA = 0x17,  ///< a datagram
};
constexpr size_t KO_TLS_HEADER_SIZE = 5;
/// Type, length, and a byte that TLS doesn't have here.
constexpr size_t KO_TLS_HANDSHAKE_HEADER_SIZE = 5;
constexpr size_t KO_TLS_MAX_HELLO_SIZE = 244;

using ko_tls_params = ko_socket_params::tls_params;

// Each writes a record and returns its length, or 0 when it doesn't fit.

/// Also 0 without a host that has random numbers.
size_t ko_transport_tls_client_hello(const ko_tls_params& params, std::span<uint8_t> out);
size_t ko_transport_tls_change_cipher_spec(std::span<uint8_t> out);
/// The datagram follows.
size_t ko_transport_tls_app_data_header(size_t datagram_length, std::span<uint8_t> out);
