#pragma once

/// How datagrams look on their way: scrambled, or in the frames of a TCP connection.

#include <functional>
#include <optional>
#include <string_view>

#include "testing/relay/bytes.h"

/// Numbers of which each gives the next one.
struct scrambler_rule {
    uint32_t multiplier = 1664525;
    uint32_t addend = 1013904223;

    uint32_t next(uint32_t value) const { return value * multiplier + addend; }
};

/// Puts a header in front, and hides the data. `value` goes on from datagram to datagram.
bytes scramble(byte_view data, const scrambler_rule& rule, uint32_t* value);

struct unscrambled {
    bytes data;
    size_t header_size;
};
/// None when there is no such header. `size` bytes behind it are taken, or all.
std::optional<unscrambled> unscramble(byte_view datagram, const scrambler_rule& rule, size_t size = 0);

enum class tcp_framing {
    PLAIN,      ///< length, datagram
    SCRAMBLED,  ///< the length is scrambled
    TLS,        ///< looks like TLS, with a greeting in front
};
std::optional<tcp_framing> tcp_framing_of(std::string_view name);

/// Takes the datagrams out of a TCP stream, and puts them in.
class tcp_stream {
public:
    explicit tcp_stream(tcp_framing framing) : framing_(framing) {}

    /// False when the stream is broken. `reply` gets what goes back at once.
    bool read(byte_view data, const std::function<void(byte_view)>& datagram,
              const std::function<void(byte_view)>& reply);
    bytes frame(byte_view datagram);

private:
    bool take_tls_record(byte_view record, const std::function<void(byte_view)>& datagram,
                         const std::function<void(byte_view)>& reply);

    tcp_framing framing_;
    bytes unread_;
    uint32_t scrambler_value_ = 1;
};
