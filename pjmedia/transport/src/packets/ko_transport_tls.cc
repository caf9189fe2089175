/// Writes records that look like those of TLS 1.3.

#include "ko_transport_tls.h"

#include <algorithm>
#include <string_view>

#include <ko/callbacks.h>
#include <pj/random.h>
#include <pj/status.h>

#include "byte_writer.h"

namespace {

constexpr uint16_t LEGACY_VERSION = 0x0303;
constexpr size_t RANDOM_SIZE = 32;
constexpr size_t SESSION_ID_SIZE = 32;

// Of random server names: the letters between "www." and ".com".
constexpr size_t MIN_LETTERS = 8;
constexpr size_t LETTERS_END = 120;

/// Extensions with one choice each: groups (secp256r1), signatures (RSA with SHA-256), versions (1.3).
constexpr uint8_t FIXED_EXTENSIONS[] = {
    0x00, 0x0A, 0x00, 0x04, 0x00, 0x02, 0x00, 0x17,  //
    0x00, 0x0D, 0x00, 0x04, 0x00, 0x02, 0x04, 0x01,  //
    0x00, 0x2B, 0x00, 0x03, 0x02, 0x03, 0x04,
};
constexpr size_t NAME_EXTENSION_SIZE = 9;  ///< without the name

/// Another one each time.
std::string_view make_server_name(char (&buffer)[128])
{
    const size_t letters = std::max(pj_rand() % LETTERS_END, MIN_LETTERS);
    char* out = std::ranges::copy(std::string_view("www."), buffer).out;
    out = std::generate_n(out, letters, [] { return static_cast<char>('a' + pj_rand() % 26); });
    out = std::ranges::copy(std::string_view(".com"), out).out;
    return {buffer, out};
}

void put_server_name(byte_writer* writer, std::string_view name)
{
    writer->put16(0x0000);  // the extension's type
    writer->put16(name.size() + 5);
    writer->put16(name.size() + 3);
    writer->put8(0);  // a host name
    writer->put16(name.size());
    writer->put(name);
}

}  // namespace

size_t ko_transport_tls_client_hello(const ko_tls_params& params, std::span<uint8_t> out)
{
    uint8_t random[RANDOM_SIZE + SESSION_ID_SIZE];
    const foundation_callbacks* host = foundation_get_callbacks();
    if (!host->random_bytes || host->random_bytes(random, sizeof random, host->user_data) != PJ_SUCCESS) {
        pj_invalid_arg();
        return 0;
    }
    char buffer[128];
    const std::string_view name = params.randomize_server_name_ext ? make_server_name(buffer) : params.tls_server_name;
    const std::span session_id = std::span(random).last(params.enable_tls12_compatibility_mode ? SESSION_ID_SIZE : 0);

    const size_t extensions_size =
        sizeof FIXED_EXTENSIONS + (params.enable_server_name_ext ? NAME_EXTENSION_SIZE + name.size() : 0);
    const size_t body_size = 2 + RANDOM_SIZE + 1 + session_id.size() + 4 + 2 + 2 + extensions_size;
    const size_t handshake_size = KO_TLS_HANDSHAKE_HEADER_SIZE + body_size;
    if (out.size() < KO_TLS_HEADER_SIZE + handshake_size)
        return 0;

    byte_writer writer(out.data());
    writer.put8(KO_TLS_HANDSHAKE);
    writer.put16(0x0301);
    writer.put16(handshake_size);
    writer.put8(1);  // ClientHello
    writer.put24(body_size);
    writer.put8(0);

    writer.put16(LEGACY_VERSION);
    writer.put(std::span(random).first<RANDOM_SIZE>());
    writer.put8(static_cast<uint8_t>(session_id.size()));
    writer.put(session_id);
    writer.put16(2);
    writer.put16(0x1301);  // AES-128-GCM with SHA-256
    writer.put16(0x0100);  // no compression
    writer.put16(extensions_size);
    if (params.enable_server_name_ext)
        put_server_name(&writer, name);
    writer.put(FIXED_EXTENSIONS);
    return writer.written().size();
}

size_t ko_transport_tls_change_cipher_spec(std::span<uint8_t> out)
{
    constexpr uint8_t RECORD[] = {KO_TLS_CHANGE_CIPHER_SPEC, 0x03, 0x03, 0x00, 0x01, 0x01};
    if (out.size() < sizeof RECORD)
        return 0;
    std::ranges::copy(RECORD, out.begin());
    return sizeof RECORD;
}

size_t ko_transport_tls_app_data_header(size_t datagram_length, std::span<uint8_t> out)
{
    if (out.size() < KO_TLS_HEADER_SIZE)
        return 0;
    byte_writer writer(out.data());
    writer.put8(KO_TLS_APP_DATA);
    writer.put16(LEGACY_VERSION);
    writer.put16(datagram_length);
    return KO_TLS_HEADER_SIZE;
}
