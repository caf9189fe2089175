/// Streams of TCP connections to relays, and scrambled datagrams. The first byte chooses the form, the second says how
/// much arrives at a time.

#include <vector>

#include <ko/params/socket.h>

#include "pjmedia/transport/src/packets/ko_xor_cipher.h"
#include "pjmedia/transport/src/packets/tcp_framing.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size < 2)
        return 0;
    ko_socket_params config;
    config.enable_tls_connection = data[0] & 1;
    // Few numbers, so that the sequence is easily met.
    config.tcp_xor_params = {data[0] & 2u, 1, (data[0] & 4) != 0};
    const size_t step = data[1] + size_t{1};
    std::vector<uint8_t> stream(data + 2, data + size);
    ko_xor_cipher_decrypt(std::vector(stream).data(), stream.size(), 0, config.tcp_xor_params);

    ko_tcp_frame_reader reader;
    size_t begin = 0;
    for (size_t end = 0; end < stream.size();) {
        end = std::min(end + step, stream.size());
        std::span<uint8_t> rest = std::span(stream).subspan(begin, end - begin), datagram;
        ko_tcp_frame_kind kind;
        do
            kind = reader.read(config, &rest, &datagram);
        while (kind != KO_TCP_FRAME_INCOMPLETE && kind != KO_TCP_FRAME_BROKEN);
        if (kind == KO_TCP_FRAME_BROKEN)
            return 0;
        begin = end - rest.size();
    }
    return 0;
}
