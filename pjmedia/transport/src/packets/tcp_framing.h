#pragma once

/// Datagrams in the stream of a TCP connection to a relay. A connection has one of three forms:
///
///     plain       | length (2) | datagram |
///     scrambled   | header of the scrambler (16 to 28) | scrambled length (2) | datagram |
///     TLS look    | record header (5) | datagram |        after a ClientHello

#include <span>

#include <pj/types.h>

struct ko_scrambler_params;
struct ko_socket_params;

constexpr size_t KO_TCP_BUFFER_SIZE = 4096;  ///< no frame is longer, whoever sends it

/// Writes the frame of a datagram. Returns its length, or 0 when it doesn't fit. `scrambler` is where the sender stands
/// in the sequence.
size_t ko_tcp_write_frame(const ko_socket_params& config, uint32_t* scrambler, std::span<const uint8_t> datagram,
                          std::span<uint8_t> out);

enum ko_tcp_frame_kind : uint8_t {
    KO_TCP_FRAME_INCOMPLETE,  ///< more has to come first
    KO_TCP_FRAME_DATAGRAM,
    KO_TCP_FRAME_HANDSHAKE,  ///< the relay's answer to the ClientHello
    KO_TCP_FRAME_OTHER,      ///< to be skipped
    KO_TCP_FRAME_BROKEN,     ///< nothing in this stream can be read any more
};

/// Reads the frames of one connection.
class ko_tcp_frame_reader {
public:
    /// Takes the next frame off the start of what has arrived. What is left belongs to the next one, and is shown again
    /// when more of it is there.
    ko_tcp_frame_kind read(const ko_socket_params& config, std::span<uint8_t>* stream, std::span<uint8_t>* datagram);

private:
    static ko_tcp_frame_kind read_record(std::span<uint8_t>* stream, std::span<uint8_t>* datagram);
    ko_tcp_frame_kind read_scrambler_header(const ko_scrambler_params& params, std::span<uint8_t>* stream);

    bool is_length_clear_ = false;  ///< the scrambler's header of this frame is gone already
};
