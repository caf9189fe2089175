/// Puts datagrams into a stream, and takes them out of it.

#include "tcp_framing.h"

#include <algorithm>

#include <pj/big_endian.h>

#include "ko_transport_tls.h"
#include "ko_xor_cipher.h"

namespace {

constexpr size_t LENGTH_SIZE = 2;

size_t write_scrambled_length(const ko_scrambler_params& params, uint32_t* scrambler, size_t length,
                              std::span<uint8_t> out)
{
    if (out.size() < LENGTH_SIZE)
        return 0;
    write_be16(out.data(), static_cast<uint16_t>(length));
    return params.enabled ? ko_xor_cipher_encrypt(scrambler, out.data(), out.size(), LENGTH_SIZE, params) : LENGTH_SIZE;
}

/// Goes behind the first bytes and returns them.
std::span<uint8_t> take(std::span<uint8_t>* stream, size_t size)
{
    const std::span<uint8_t> taken = stream->first(size);
    *stream = stream->subspan(size);
    return taken;
}

}  // namespace

size_t ko_tcp_write_frame(const ko_socket_params& config, uint32_t* scrambler, std::span<const uint8_t> datagram,
                          std::span<uint8_t> out)
{
    const size_t header_size = config.enable_tls_connection
                                   ? ko_transport_tls_app_data_header(datagram.size(), out)
                                   : write_scrambled_length(config.tcp_xor_params, scrambler, datagram.size(), out);
    if (header_size == 0 || out.size() - header_size < datagram.size())
        return 0;
    std::ranges::copy(datagram, out.begin() + static_cast<ptrdiff_t>(header_size));
    return header_size + datagram.size();
}

ko_tcp_frame_kind ko_tcp_frame_reader::read(const ko_socket_params& config, std::span<uint8_t>* stream,
                                            std::span<uint8_t>* datagram)
{
    if (config.enable_tls_connection)
        return read_record(stream, datagram);
    if (config.tcp_xor_params.enabled && !is_length_clear_)
        if (const ko_tcp_frame_kind kind = read_scrambler_header(config.tcp_xor_params, stream); !is_length_clear_)
            return kind;
    if (stream->size() < LENGTH_SIZE)
        return KO_TCP_FRAME_INCOMPLETE;
    const size_t length = read_be16(stream->data());
    if (length > KO_TCP_BUFFER_SIZE - LENGTH_SIZE)
        return KO_TCP_FRAME_BROKEN;
    if (stream->size() < LENGTH_SIZE + length)
        return KO_TCP_FRAME_INCOMPLETE;
    *datagram = take(stream, LENGTH_SIZE + length).subspan(LENGTH_SIZE);
    is_length_clear_ = false;
    return KO_TCP_FRAME_DATAGRAM;
}

/// Afterwards the stream begins with the length of the frame, in clear.
ko_tcp_frame_kind ko_tcp_frame_reader::read_scrambler_header(const ko_scrambler_params& params,
                                                             std::span<uint8_t>* stream)
{
    if (stream->size() < sizeof(uint32_t))
        return KO_TCP_FRAME_INCOMPLETE;
    const size_t header_length = ko_xor_cipher_header_length(params, read_be32(stream->data()));
    if (stream->size() < header_length + LENGTH_SIZE)
        return KO_TCP_FRAME_INCOMPLETE;
    if (ko_xor_cipher_decrypt(stream->data(), stream->size(), LENGTH_SIZE, params) == 0)
        return KO_TCP_FRAME_BROKEN;
    take(stream, header_length);
    is_length_clear_ = true;
    return KO_TCP_FRAME_OTHER;
}

ko_tcp_frame_kind ko_tcp_frame_reader::read_record(std::span<uint8_t>* stream, std::span<uint8_t>* datagram)
{
    constexpr size_t LENGTH_AT = 3;
    if (stream->size() < KO_TLS_HEADER_SIZE)
        return KO_TCP_FRAME_INCOMPLETE;
    const size_t length = read_be16(&(*stream)[LENGTH_AT]);
    if (length == 0 || length > KO_TCP_BUFFER_SIZE - KO_TLS_HEADER_SIZE)
        return KO_TCP_FRAME_BROKEN;
    if (stream->size() < KO_TLS_HEADER_SIZE + length)
        return KO_TCP_FRAME_INCOMPLETE;

    const std::span<uint8_t> record = take(stream, KO_TLS_HEADER_SIZE + length);
    const std::span<uint8_t> body = record.subspan(KO_TLS_HEADER_SIZE);
    if (record[0] == KO_TLS_APP_DATA) {
        *datagram = body;
        return KO_TCP_FRAME_DATAGRAM;
    }
    if (record[0] != KO_TLS_HANDSHAKE)
        return KO_TCP_FRAME_OTHER;
    const bool is_whole =
        length >= KO_TLS_HANDSHAKE_HEADER_SIZE && read_be24(&body[1]) == length - KO_TLS_HANDSHAKE_HEADER_SIZE;
    return is_whole ? KO_TCP_FRAME_HANDSHAKE : KO_TCP_FRAME_BROKEN;
}
