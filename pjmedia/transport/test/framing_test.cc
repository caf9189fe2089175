/// How datagrams are scrambled, and how they travel in a TCP stream.

#include <gmock/gmock.h>

#include <ko/callbacks.h>
#include <pj/big_endian.h>
#include <pj/status.h>

#include "packets/ko_transport_tls.h"
#include "packets/ko_xor_cipher.h"
#include "packets/tcp_framing.h"

namespace {

using testing::Each;
using datagram = std::vector<uint8_t>;

constexpr ko_scrambler_params PARAMS = {KO_PAYLOAD_SCRAMBLER_MULTIPLIER, KO_PAYLOAD_SCRAMBLER_ADDEND, true};

TEST(XorCipher, ReadsWhatItWroteAndGoesOnInItsSequence)
{
    uint32_t state = 1;
    // Forty lengths in a row cover each remainder of the division into four-byte words, the empty
    // payload included.
    for (size_t length = 0; length < 40; length++) {
        const datagram payload(length, 0xAA);
        datagram buffer = payload;
        // The payload is scrambled in place and moves back behind a header, so the buffer needs
        // room for the largest one.
        buffer.resize(length + KO_XOR_CIPHER_MAX_HEADER);
        const uint32_t first = state;
        const size_t size = ko_xor_cipher_encrypt(&state, buffer.data(), buffer.size(), length, PARAMS);
        buffer.resize(size);
        EXPECT_EQ(read_be32(buffer.data()), first);
        uint32_t expected = first;
        // The sequence takes one step per started word of the whole packet: 18 bytes make (18 + 3)
        // / 4 = 5 steps. The arithmetic wraps at 32 bits on both sides.
        for (size_t words = 0; words < (size + 3) / 4; words++)
            expected = expected * PARAMS.p1 + PARAMS.p2;
        EXPECT_EQ(state, expected);

        datagram bent = buffer;
        // One flipped bit just behind the four bytes of the starting state must be noticed.
        bent[4] ^= 1;
        EXPECT_EQ(ko_xor_cipher_decrypt(bent.data(), bent.size(), 0, PARAMS), 0u);
        // Too short to be a packet. The refusal must leave the buffer as it was, because the next
        // call reads the same bytes.
        EXPECT_EQ(ko_xor_cipher_decrypt(buffer.data(), 15, 0, PARAMS), 0u);
        // Returns where the payload begins. A header is never empty, so 0 can stand for failure.
        const size_t header = ko_xor_cipher_decrypt(buffer.data(), buffer.size(), 0, PARAMS);
        EXPECT_EQ(datagram(buffer.begin() + static_cast<ptrdiff_t>(header), buffer.end()), payload);
    }
    uint8_t full[30] = {};
    // Ten spare bytes don't hold the header; the call writes nothing rather than a part.
    EXPECT_EQ(ko_xor_cipher_encrypt(&state, full, sizeof full, 20, PARAMS), 0u);
    EXPECT_THAT(full, Each(0));
}

TEST(TcpFraming, FramesComeOutHoweverTheStreamIsCut)
{
    const datagram sent[] = {datagram(1200, 1), datagram(3, 2), datagram(4000, 3)};
    ko_socket_params plain, scrambled, tls;
    scrambled.tcp_xor_params.enabled = true;
    tls.enable_tls_connection = true;
    for (const auto* config : {&plain, &scrambled, &tls}) {
        datagram stream;
        // Shared by the frames of one stream, so each scrambled frame goes on where the one before
        // it stopped.
        uint32_t state = 1;
        for (const datagram& data : sent) {
            uint8_t frame[KO_TCP_BUFFER_SIZE];
            const size_t length = ko_tcp_write_frame(*config, &state, data, frame);
            stream.insert(stream.end(), frame, frame + length);
        }
        // All at once, byte by byte, and in pieces of seven, which split headers and payloads at
        // varying places.
        for (const size_t cut : {stream.size(), size_t{1}, size_t{7}}) {
            // One reader per stream, since it may have to remember a frame that is only half
            // there.
            ko_tcp_frame_reader reader;
            std::vector<datagram> received;
            datagram arrived;
            for (size_t at = 0; at < stream.size(); at += cut) {
                const auto next = std::span(stream).subspan(at, std::min(cut, stream.size() - at));
                arrived.insert(arrived.end(), next.begin(), next.end());
                std::span<uint8_t> rest(arrived), data;
                // Several frames can be waiting in one piece, so it reads until something other
                // than a datagram is reported. data points into arrived and is copied before
                // arrived changes.
                while (reader.read(*config, &rest, &data) == KO_TCP_FRAME_DATAGRAM)
                    received.emplace_back(data.begin(), data.end());
                // The braces build a new vector first, as rest still points into the old one.
                // assign() with the same range would read from the vector it is changing.
                arrived = {rest.begin(), rest.end()};
            }
            EXPECT_THAT(received, testing::ElementsAreArray(sent)) << cut;
        }
    }
}

TEST(TcpFraming, AStreamThatMakesNoSenseIsBroken)
{
    ko_socket_params plain, scrambled, tls;
    scrambled.tcp_xor_params.enabled = true;
    tls.enable_tls_connection = true;
    // For plain streams the first two bytes are a big-endian length: 0x1000 is refused at once,
    // while 0x0FFE, two bytes less, just waits for its data. TLS records have theirs in bytes 3
    // and 4, and there an empty data record is refused too.
    const struct {
        const ko_socket_params& config;
        datagram stream;
        ko_tcp_frame_kind kind;
    } cases[] = {
        {plain, {0x10, 0x00}, KO_TCP_FRAME_BROKEN},
        {plain, {0x0F, 0xFE}, KO_TCP_FRAME_INCOMPLETE},
        {scrambled, datagram(40), KO_TCP_FRAME_BROKEN},
        {tls, {0x17, 3, 3, 0, 0}, KO_TCP_FRAME_BROKEN},
        {tls, {0x17, 3, 3, 0x10, 0}, KO_TCP_FRAME_BROKEN},
        {tls, {0x16, 3, 3, 0, 6, 2, 0, 0, 1, 0, 0}, KO_TCP_FRAME_HANDSHAKE},
        {tls, {0x16, 3, 3, 0, 6, 2, 0, 0, 2, 0, 0}, KO_TCP_FRAME_BROKEN},
        {tls, {0x16, 3, 3, 0, 2, 2, 0}, KO_TCP_FRAME_BROKEN},
        {tls, {0x14, 3, 3, 0, 1, 1}, KO_TCP_FRAME_OTHER},
    };
    for (const auto& c : cases) {
        datagram stream = c.stream;
        std::span<uint8_t> rest(stream), data;
        // A new reader for each case, so no state carries over. The pointer difference prints the
        // case's index.
        EXPECT_EQ(ko_tcp_frame_reader().read(c.config, &rest, &data), c.kind) << &c - cases;
    }
}

TEST(ClientHello, HasTheLengthsThatItTells)
{
    // Reports success without writing, which is enough here because only lengths are checked.
    const foundation_callbacks callbacks = {.random_bytes = [](void*, size_t, void*) { return PJ_SUCCESS; }};
    foundation_set_callbacks(&callbacks);
    ko_tls_params params;
    uint8_t hello[512];
    EXPECT_EQ(ko_transport_tls_client_hello(params, hello), 76u);
    // The record's length field leaves out its own five-byte header: 76 - 5 = 71.
    EXPECT_EQ(read_be16(hello + 3), 71);

    params.enable_server_name_ext = params.randomize_server_name_ext = params.enable_tls12_compatibility_mode = true;
    // Repeated because the length of the random server name may differ from call to call. The
    // bounds hold for each of them.
    for (int i = 0; i < 100; i++) {
        const size_t size = ko_transport_tls_client_hello(params, hello);
        EXPECT_GE(size, 76u + 32 + 9 + 16);
        EXPECT_LE(size, KO_TLS_MAX_HELLO_SIZE);
        EXPECT_EQ(read_be16(hello + 3), size - 5);
        EXPECT_EQ(read_be24(hello + 6), size - 10);
    }
    // A hello that doesn't fit gives 0 instead of a truncated one.
    EXPECT_EQ(ko_transport_tls_client_hello(params, std::span(hello).first(75)), 0u);
}

}  // namespace
