/// How datagrams look on their way.

#include "testing/relay/disguise.h"

namespace {

constexpr uint8_t TLS_HANDSHAKE = 0x16;
constexpr uint8_t TLS_DATA = 0x17;
// One byte of kind, two of version, two of length.
constexpr size_t TLS_HEADER_SIZE = 5;

/// With the following numbers of the sequence, four bytes each.
void mix(std::span<uint8_t> data, const scrambler_rule& rule, uint32_t* value)
{
    for (size_t i = 0; i < data.size(); ++i) {
        // The highest byte of the number comes first. As this is an XOR, mixing again from the
        // same number restores the data.
        data[i] ^= static_cast<uint8_t>(*value >> 8 * (3 - i % 4));
        // A last word that is not full uses up a number too: 6 bytes take two.
        if (i % 4 == 3 || i + 1 == data.size())
            *value = rule.next(*value);
    }
}

// 16, 20, 24 or 28 bytes, by the low two bits of the second number. The receiver can work it out
// from the first four bytes alone.
size_t header_size_of(const scrambler_rule& rule, uint32_t first)
{
    return 16 + 4 * (rule.next(first) & 3);
}

}  // namespace

// The header is a bare run of the sequence, and the data is mixed with the numbers after it.
// `value` moves on, so the next call continues where this one ends.
bytes scramble(byte_view data, const scrambler_rule& rule, uint32_t* value)
{
    bytes out;
    for (size_t words = header_size_of(rule, *value) / 4; words > 0; --words) {
        append_number(&out, *value, 4);
        *value = rule.next(*value);
    }
    const size_t start = out.size();
    append(&out, data);
    mix(std::span(out).subspan(start), rule, value);
    return out;
}

// A `size` of 0 stands for all that follows the header. The result is empty when bytes are lacking
// or the header does not follow the rule.
std::optional<unscrambled> unscramble(byte_view datagram, const scrambler_rule& rule, size_t size)
{
    byte_reader reader(datagram);
    uint32_t value = reader.number(4);
    // With fewer than four bytes the number is 0, but the size check refuses them, as a header has
    // at least 16.
    const size_t header_size = header_size_of(rule, value);
    if (datagram.size() < header_size + size)
        return {};
    for (size_t at = 4; at < header_size; at += 4) {
        value = rule.next(value);
        if (reader.number(4) != value)
            return {};
    }
    // One step beyond the header, to the number with which `scramble` began to mix the data.
    value = rule.next(value);
    const byte_view data = reader.take(size > 0 ? size : reader.rest().size());
    unscrambled out = {{data.begin(), data.end()}, header_size};
    mix(out.data, rule, &value);
    return out;
}

std::optional<tcp_framing> tcp_framing_of(std::string_view name)
{
    if (name == "plain")
        return tcp_framing::PLAIN;
    if (name == "scrambled")
        return tcp_framing::SCRAMBLED;
    if (name == "tls")
        return tcp_framing::TLS;
    return {};
}

// Bytes gather in `unread_` until a frame is whole, and one call may deliver several frames or
// none. The views given to the callbacks point into `unread_`, so they hold only during the call,
// and a callback must not read into the same stream.
bool tcp_stream::read(byte_view data, const std::function<void(byte_view)>& datagram,
                      const std::function<void(byte_view)>& reply)
{
    append(&unread_, data);
    size_t at = 0;
    for (bool is_complete = true; is_complete;) {
        const byte_view rest = byte_view(unread_).subspan(at);
        size_t header_size = framing_ == tcp_framing::TLS ? TLS_HEADER_SIZE : 2;
        size_t size = 0;
        if (framing_ == tcp_framing::SCRAMBLED) {
            // Only the length is unscrambled here; the datagram behind it is handed on as it came.
            const auto length = unscramble(rest, {}, 2);
            if (!length)
                break;
            header_size = length->header_size + 2;
            size = byte_reader(length->data).number(2);
        } else if (rest.size() >= header_size) {
            // The length is the end of the header in both forms: at byte 3 for TLS, at byte 0 for
            // plain.
            size = byte_reader(rest.subspan(header_size - 2)).number(2);
        }
        // The header is compared first, so the subtraction cannot wrap.
        is_complete = rest.size() >= header_size && rest.size() - header_size >= size;
        if (!is_complete)
            break;
        const byte_view frame = rest.first(header_size + size);
        if (framing_ == tcp_framing::TLS && !take_tls_record(frame, datagram, reply))
            return false;
        if (framing_ != tcp_framing::TLS)
            datagram(frame.subspan(header_size));
        at += frame.size();
    }
    // Removed once, after the loop, because `rest` and `frame` point into these bytes.
    unread_.erase(unread_.begin(), unread_.begin() + static_cast<ptrdiff_t>(at));
    return true;
}

bool tcp_stream::take_tls_record(byte_view record, const std::function<void(byte_view)>& datagram,
                                 const std::function<void(byte_view)>& reply)
{
    constexpr uint8_t HELLO[] = {TLS_HANDSHAKE, 3, 3, 0, 9, 2, 0, 0, 4, 0, 0, 0, 0, 0};
    // `read` passes whole records only, so the five bytes of the header are there.
    if (record[0] == TLS_DATA)
        datagram(record.subspan(TLS_HEADER_SIZE));
    if (record[0] != TLS_HANDSHAKE)
        return true;
    // Kind, length without these two fields, and one byte more.
    byte_reader reader(record.subspan(3));
    const uint32_t size = reader.number(2);
    reader.take(1);
    // An empty record fails too, since its missing numbers read as 0 and 5 is not 0. `HELLO` keeps
    // the same rule: 4 + 5 is 9.
    if (reader.number(3) + 5 != size)
        return false;
    reply(HELLO);
    return true;
}

// The counterpart of `read`. The length has two bytes, so a datagram may have at most 65,535.
bytes tcp_stream::frame(byte_view datagram)
{
    bytes out;
    if (framing_ == tcp_framing::TLS)
        out = {TLS_DATA, 3, 3};
    append_number(&out, datagram.size(), 2);
    // Done before the datagram is appended, so that only the length is scrambled.
    if (framing_ == tcp_framing::SCRAMBLED)
        out = scramble(out, {}, &scrambler_value_);
    append(&out, datagram);
    return out;
}
