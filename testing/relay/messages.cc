/// The messages between clients and relays.

#include "testing/relay/messages.h"

#include <algorithm>
#include <string>

#include <openssl/hmac.h>

namespace {

// Stands in bytes 4 to 7 of a message. It tells requests from other datagrams, and add_address
// hides addresses with it.
constexpr uint32_t COOKIE = 0x2112A442;
constexpr size_t HEADER_SIZE = 20;
constexpr size_t TRANSACTION_OFFSET = 8;
// What SHA-1 gives. With the 4 bytes of type and length before it, that makes INTEGRITY_SIZE.
constexpr size_t DIGEST_SIZE = 20;

size_t padding_of(size_t size)
{
    // The negation wraps at a power of two that 4 divides, so the remainder is what lacks to the
    // next multiple: 5 gives 3, and 8 gives 0.
    return -size % 4;
}

// The length leaves out the header. `more` is what will still be appended: 32 bytes with a digest
// to come give 32 - 20 + 24 = 36.
void set_length(bytes* message, size_t more)
{
    const size_t length = message->size() - HEADER_SIZE + more;
    (*message)[2] = static_cast<uint8_t>(length >> 8);
    (*message)[3] = static_cast<uint8_t>(length);
}

bytes digest(const EVP_MD* kind, byte_view key, byte_view message)
{
    // Room for the longest digest, cut afterwards to what HMAC says it wrote.
    bytes out(EVP_MAX_MD_SIZE);
    unsigned size = 0;
    HMAC(kind, key.data(), static_cast<int>(key.size()), message.data(), message.size(), out.data(), &size);
    out.resize(size);
    return out;
}

}  // namespace

// ---- requests and answers ----

const attribute* request::find(attribute_type wanted) const
{
    const auto found = std::ranges::find(attributes, wanted, &attribute::type);
    return found == attributes.end() ? nullptr : &*found;
}

// The transaction and the values are views of the datagram, so the request may be used only as
// long as those bytes live.
std::optional<request> read_request(byte_view datagram)
{
    byte_reader reader(datagram);
    request message;
    message.type = static_cast<message_type>(reader.number(2));
    const size_t length = reader.number(2);
    const uint32_t cookie = reader.number(4);
    message.transaction = reader.take(12);
    // The length must fit exactly: a datagram with bytes left over is no request, and the relay
    // goes on to take it for something else.
    if (reader.has_failed() || cookie != COOKIE || length != reader.rest().size())
        return {};
    while (!reader.rest().empty()) {
        const auto type = static_cast<attribute_type>(reader.number(2));
        const size_t size = reader.number(2);
        message.attributes.push_back({type, reader.take(size)});
        // The size leaves out the padding: a value of 5 bytes has 3 more behind it before the next
        // type.
        reader.take(padding_of(size));
        if (reader.has_failed())
            return {};
    }
    return message;
}

bool has_integrity(byte_view datagram, byte_view key)
{
    // Taking the first and last bytes below needs that many to be there.
    if (datagram.size() < HEADER_SIZE + INTEGRITY_SIZE)
        return false;
    // The digest has to be the last attribute. It covers all before it, and so a length that
    // counts the digest already, as finish() writes it.
    const byte_view before = datagram.first(datagram.size() - INTEGRITY_SIZE);
    return std::ranges::equal(digest(EVP_sha1(), key, before), datagram.last(DIGEST_SIZE));
}

answer::answer(message_type type, byte_view transaction)
{
    append_number(&message_, static_cast<uint16_t>(type), 2);
    // A place for the length, which finish() fills in.
    append_number(&message_, 0, 2);
    append_number(&message_, COOKIE, 4);
    append(&message_, transaction);
}

void answer::add(attribute_type type, byte_view value)
{
    append_number(&message_, static_cast<uint16_t>(type), 2);
    // The length of the value alone, while the message grows by the padding too.
    append_number(&message_, value.size(), 2);
    append(&message_, value);
    message_.resize(message_.size() + padding_of(value.size()));
}

void answer::add_number(attribute_type type, uint64_t value, int byte_count)
{
    bytes number;
    append_number(&number, value, byte_count);
    add(type, number);
}

void answer::add_address(attribute_type type, const endpoint& address)
{
    bytes value = {0, static_cast<uint8_t>(address.is_ipv6 ? 2 : 1)};
    // The shift comes before the XOR, so the port is mixed with the upper half of the cookie:
    // 0x1234 ^ 0x2112 = 0x3326.
    append_number(&value, address.port ^ COOKIE >> 16, 2);
    bytes mask;
    // The mask has 16 bytes, the cookie and then the transaction id from the header. An IPv4
    // address needs only the cookie's four.
    append_number(&mask, COOKIE, 4);
    // Each four bytes of the transaction id are taken backwards.
    for (size_t word = TRANSACTION_OFFSET; word < HEADER_SIZE; word += 4)
        for (size_t i = 4; i-- > 0;)
            mask.push_back(message_[word + i]);
    for (size_t i = 0; i < (address.is_ipv6 ? 16 : 4); ++i)
        value.push_back(address.ip[i] ^ mask[i]);
    add(type, value);
}

void answer::add_error(int code, std::string_view reason)
{
    // The hundreds and the rest stand apart: 401 becomes 4 and 1.
    bytes value = {0, 0, static_cast<uint8_t>(code / 100), static_cast<uint8_t>(code % 100)};
    value.insert(value.end(), reason.begin(), reason.end());
    value.push_back(0);
    add(attribute_type::ERROR, value);
}

bytes answer::finish(byte_view key)
{
    // The length must count the digest before the digest is made, since has_integrity computes it
    // over the finished header. The message is moved out at the end, so this is the last call on
    // an answer.
    set_length(&message_, key.empty() ? 0 : INTEGRITY_SIZE);
    if (!key.empty())
        add(attribute_type::INTEGRITY, digest(EVP_sha1(), key, message_));
    return std::move(message_);
}

// ---- who gets what ----

stream_recipients read_recipients(byte_view value)
{
    byte_reader reader(value);
    stream_recipients streams;
    // The count comes from the datagram and may promise more than there is; the loop then ends
    // with the failed read.
    for (uint32_t count = reader.number(2); count > 0 && !reader.has_failed(); --count)
        streams.ssrcs.push_back(reader.number(4));
    // These have no count: they fill the rest, and an odd byte at the end is left.
    while (reader.rest().size() >= 2)
        streams.pids.push_back(reader.number(2));
    return streams;
}

stream_recipients read_recipients_as_text(byte_view value)
{
    byte_reader reader(value);
    stream_recipients streams;
    for (uint32_t count = reader.number(1); count > 0 && !reader.has_failed(); --count)
        streams.ssrcs.push_back(reader.number(4));
    // Each number is a size and that many decimal digits: 2, '4', '2' is 42. A size of 0 ends the
    // list.
    while (const uint32_t size = reader.number(1)) {
        uint32_t pid = 0;
        for (const uint8_t digit : reader.take(size))
            pid = pid * 10 + (digit - '0');
        streams.pids.push_back(pid);
    }
    return streams;
}

namespace {

uint64_t read_varint(byte_reader& reader)
{
    uint64_t value = 0;
    // Seven bits a byte, the lowest first, and the top bit says that more follow: 0xAC 0x02 is 44
    // + (2 << 7) = 300. The bound keeps the shift below 64, beyond which it would be undefined.
    for (int shift = 0; shift < 64 && !reader.has_failed(); shift += 7) {
        const uint64_t byte = reader.number(1);
        value |= (byte & 0x7F) << shift;
        if (byte < 0x80)
            break;
    }
    return value;
}

}  // namespace

/// A protocol buffer: field 1 holds numbers, field 2 records whose field 1 is a number.
std::vector<uint32_t> read_wanted_videos(byte_view value)
{
    // A key is the field's number and, in the low three bits, its wire type: 2 for bytes with a
    // size, 0 for a varint.
    constexpr uint64_t NUMBERS = 1 << 3 | 2, RECORD = 2 << 3 | 2, NUMBER = 1 << 3;
    std::vector<uint32_t> pids;
    byte_reader reader(value);
    while (!reader.rest().empty() && !reader.has_failed()) {
        const uint64_t key = read_varint(reader);
        byte_reader field(reader.take(read_varint(reader)));
        // The number has to come first in a record. The bytes 18, 2, 8, 5 give 5, while 10, 2, 5,
        // 7 are two numbers in one field, 5 and 7.
        if (key == RECORD && read_varint(field) != NUMBER)
            continue;
        while (!field.rest().empty() && (key == NUMBERS || key == RECORD)) {
            pids.push_back(static_cast<uint32_t>(read_varint(field)));
            if (key == RECORD)
                break;
        }
    }
    return pids;
}

// ---- media control ----

namespace {

// The attributes stand in the order of these bits and have no types of their own, so reading and
// writing must both keep to it.
enum media_control_flag : uint32_t {
    HAS_NUMBER = 0x1,
    HAS_BANDWIDTH = 0x2,
    HAS_PID = 0x4,
    HAS_SIZE = 0x8,
    HAS_UPLINK_REPORT = 0x10,
    HAS_REPORT = 0x20,
    HAS_ROLLOVER_COUNTER = 0x40,
    HAS_MORE_FLAGS = 0x80,
};

}  // namespace

// Expects the tag to be cut off already, as it would count as part of the packet. The packet is a
// view of the datagram.
std::optional<media_control> read_media_control(byte_view datagram)
{
    byte_reader reader(datagram);
    if (reader.number(1) != MEDIA_CONTROL_MARK)
        return {};
    const size_t size = (reader.number(1) & 0x7F) * 2;
    media_control message;
    message.time = static_cast<uint16_t>(reader.number(2));
    // A reader of its own keeps the attributes from running into the packet.
    byte_reader block(reader.take(size));
    message.packet = reader.rest();

    const uint32_t flags = size > 0 ? block.number(1) : 0;
    // The second byte of flags is read only when the first announces it; otherwise all that
    // follows would shift by one.
    const bool has_settings = flags & HAS_MORE_FLAGS && block.number(1) & 1;
    if (flags & HAS_NUMBER)
        message.number = static_cast<uint16_t>(block.number(2));
    if (flags & HAS_BANDWIDTH)
        block.take(2);
    if (flags & HAS_PID)
        block.take(2);
    if (flags & (HAS_SIZE | HAS_REPORT)) {
        // Without a size a report has 8 bytes. A size without a report is skipped over.
        const byte_view report = block.take(flags & HAS_SIZE ? block.number(1) : 8);
        if (flags & HAS_REPORT) {
            message.report.emplace();
            // A shorter report leaves zeros at its end, and a longer one is cut.
            std::copy_n(report.begin(), std::min(report.size(), message.report->size()), message.report->begin());
        }
    }
    if (flags & HAS_ROLLOVER_COUNTER)
        message.rollover_counter = block.number(4);
    if (has_settings && block.number(1) > 0)
        message.settings = static_cast<uint8_t>(block.number(1));
    return reader.has_failed() || block.has_failed() ? std::nullopt : std::optional(message);
}

bytes write_media_control(const media_control& message)
{
    // The first byte gathers the flags as the attributes are added.
    bytes block(1);
    if (message.number) {
        block[0] |= HAS_NUMBER;
        append_number(&block, *message.number, 2);
    }
    if (const auto& uplink = message.uplink) {
        block[0] |= HAS_BANDWIDTH | HAS_SIZE | HAS_UPLINK_REPORT;
        append_number(&block, uplink->bandwidth, 2);
        // Counts the five values that follow, 2 + 2 + 1 + 2 + 1 bytes, but not the bandwidth
        // before it.
        append_number(&block, 8, 1);
        append_number(&block, uplink->report_time, 2);
        append_number(&block, uplink->delay, 2);
        append_number(&block, uplink->loss, 1);
        append_number(&block, uplink->bitrate, 2);
        append_number(&block, uplink->settings, 1);
    }
    // There is one flag for a size, so a message carries either this or an uplink report.
    if (message.report) {
        block[0] |= HAS_SIZE | HAS_REPORT;
        append_number(&block, message.report->size(), 1);
        append(&block, *message.report);
    }
    if (message.rollover_counter) {
        block[0] |= HAS_ROLLOVER_COUNTER;
        append_number(&block, *message.rollover_counter, 4);
    }
    // The length counts pairs of bytes: flags and a number, 3 bytes, grow to 4.
    block.resize(block.size() + block.size() % 2);
    bytes out = {MEDIA_CONTROL_MARK, static_cast<uint8_t>(block.size() / 2)};
    append_number(&out, message.time, 2);
    append(&out, block);
    append(&out, message.packet);
    return out;
}

bytes tag_of(byte_view message, byte_view key, size_t size)
{
    bytes tag = digest(EVP_sha256(), key, message);
    // A size beyond the digest's 32 bytes gives all of it, instead of zeros behind it.
    tag.resize(std::min(size, tag.size()));
    return tag;
}
