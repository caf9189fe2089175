/// Builds and reads the messages to and from relays and peers.

#include "relay_messages.h"

#include <algorithm>
#include <charconv>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/rx_subscriptions.h>

#include "byte_writer.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

// One byte for the payload's type and eight for the time, 9 in all. The ping builder sizes its
// buffer with this, and the response reader accepts a time at exactly this length.
constexpr size_t PAYLOAD_TIME_SIZE = 1 + sizeof(uint64_t);
constexpr size_t MAX_REASON = 128;  ///< of an error, as it is logged

bool has_type(std::span<const uint8_t> datagram, ko_stun_type first, ko_stun_type second)
{
    // The type is read from the first bytes, so anything shorter than a header is turned away
    // first. Neither the cookie nor the attributes are looked at.
    if (datagram.size() < KO_STUN_HEADER_SIZE)
        return false;
    const uint16_t type = read_be16(datagram.data());
    return type == first || type == second;
}

/// RTP and RTCP begin with higher numbers.
bool may_be_stun(std::span<const uint8_t> datagram)
{
    // The top two bits of the first byte must be 0, while RTP and RTCP of version 2 start at 128.
    // The byte is read after the magic test has passed.
    return ko_stun_check_magic(datagram) && datagram[0] < 64;
}

/// What builders return then.
size_t failed(const char* complaint)
{
    // Returning the 0 from here lets a builder log and give up in one statement. What it had
    // already written stays in the buffer, so callers must go by the length.
    PJ_LOG(1, SENDER, "%s", complaint);
    return 0;
}

byte_cursor cursor_over(std::span<uint8_t> buffer)
{
    // The cursor writes straight into the caller's buffer, and its position at the end is the
    // length that a builder returns.
    byte_cursor cursor;
    byte_cursor_init(&cursor, buffer.data(), buffer.size());
    return cursor;
}

}  // namespace

// ---- what a datagram is ----

bool ko_is_health_answer(std::span<const uint8_t> datagram)
{
    return std::ranges::equal(datagram, KO_HEALTH_ANSWER);
}

bool ko_is_ping_response(std::span<const uint8_t> datagram)
{
    return has_type(datagram, KO_STUN_PING_RESPONSE, KO_STUN_SIZED_PING_RESPONSE);
}

bool ko_is_allocate_response(std::span<const uint8_t> datagram)
{
    return has_type(datagram, KO_STUN_ALLOCATE_SUCCESS, KO_STUN_ALLOCATE_ERROR);
}

bool ko_is_relay_answer(std::span<const uint8_t> datagram)
{
    // The three tests go by exact text or by length and type, without the cookie. They suit
    // sockets where nothing else can look like an answer.
    return ko_is_health_answer(datagram) || ko_is_ping_response(datagram) || ko_is_allocate_response(datagram);
}

bool ko_is_relay_message(std::span<const uint8_t> datagram)
{
    // The magic test also lets the peers' signature through, so the cookie is compared once more
    // to leave just the relays' own.
    return may_be_stun(datagram) && ko_stun_cookie_of(datagram) == KO_STUN_COOKIE;
}

bool is_peer_msg(std::span<const uint8_t> datagram)
{
    // Either cookie will do, and the size merely shows that there is room for an integrity
    // attribute. Whether it is right is found out in ko_transport_read_peer_message.
    return may_be_stun(datagram) && datagram.size() >= KO_STUN_HEADER_SIZE + KO_STUN_INTEGRITY_SIZE;
}

// ---- requests to relays ----

namespace {

// The largest pid of 16 bits, 65535, has five digits.
constexpr size_t MAX_PID_DIGITS = 5;

bool is_in_bounds(const ko_stream_subscription& stream)
{
    // Both serializers rely on this: their buffers are sized for these maxima, and the counts
    // become the lengths of the spans they walk.
    return stream.ssrc_count <= KO_MAX_STREAM_SSRCS && stream.pid_count <= KO_MAX_STREAM_PIDS;
}

/// The number of SSRCs, these, then the pids to the end.
bool add_subscription(byte_cursor* message, const ko_stream_subscription& stream)
{
    // Room for the fullest stream that is_in_bounds lets pass. Two SSRCs and three pids take 2 + 8
    // + 6 = 16 bytes. The number of pids is not written; it follows from the length, here (16 - 2
    // - 8) / 2 = 3.
    uint8_t value[2 + 4 * KO_MAX_STREAM_SSRCS + 2 * KO_MAX_STREAM_PIDS];
    byte_writer writer(value);
    writer.put16(stream.ssrc_count);
    for (const uint32_t ssrc : std::span(stream.ssrcs, stream.ssrc_count))
        writer.put32(ssrc);
    for (const uint16_t pid : std::span(stream.pids, stream.pid_count))
        writer.put16(pid);
    return ko_stun_add_binary_attr(message, KO_STUN_SUBSCRIPTION, writer.written());
}

/// The same, but each pid as digits behind their number, and a 0 at the end.
bool add_subscription_text(byte_cursor* message, const ko_stream_subscription& stream)
{
    // The count takes one byte here, not two. One SSRC and the pid 1234 take 1 + 4 + (1 + 4) + 1 =
    // 11 bytes.
    uint8_t value[1 + 4 * KO_MAX_STREAM_SSRCS + (1 + MAX_PID_DIGITS) * KO_MAX_STREAM_PIDS + 1];
    byte_writer writer(value);
    writer.put8(stream.ssrc_count);
    for (const uint32_t ssrc : std::span(stream.ssrcs, stream.ssrc_count))
        writer.put32(ssrc);
    for (const uint16_t pid : std::span(stream.pids, stream.pid_count)) {
        char buffer[MAX_PID_DIGITS];
        // std::to_chars writes no terminator, so the length comes from the pointer it returns. It
        // can't run out of room, as five digits are the most a pid has.
        const std::string_view digits(buffer, std::to_chars(buffer, std::end(buffer), pid).ptr);
        writer.put8(static_cast<uint8_t>(digits.size()));
        writer.put(digits);
    }
    // No pid has zero digits, so a length of 0 can't be mistaken for another pid.
    writer.put8(0);
    return ko_stun_add_binary_attr(message, KO_STUN_SUBSCRIPTION_TEXT, writer.written());
}

bool add_subscriptions(byte_cursor* message, const ko_relay_request& request)
{
    const ko_stream_subscription_request* subscription = request.subscription;
    if (!subscription)
        return true;
    // Tested before the span below is made, since the count comes from the caller and would
    // otherwise lead past the streams.
    if (subscription->stream_count > KO_MAX_SUBSCRIBED_STREAMS)
        return false;
    const auto add = request.subscription_is_text ? add_subscription_text : add_subscription;
    // Each stream becomes an attribute of its own, in one format for the whole request. The first
    // stream that is out of bounds or doesn't fit ends the loop, and the request fails as a whole.
    return std::ranges::all_of(
        std::span(subscription->streams, subscription->stream_count),
        [&](const ko_stream_subscription& stream) { return is_in_bounds(stream) && add(message, stream); });
}

bool add_rx_subscription(byte_cursor* message, std::span<const uint16_t> pids)
{
    // Leaving the attribute out is how a client asks for everybody's video, so an empty list is a
    // success.
    if (pids.empty())
        return true;
    uint8_t value[PJMEDIA_RX_SUBSCRIPTIONS_MAX_SIZE];
    const size_t size = pjmedia_rx_subscriptions_pack(pids, value);
    // A packed size of 0 counts as a failure, so no empty attribute goes out in its place.
    return size > 0 && ko_stun_add_binary_attr(message, KO_STUN_RX_SUBSCRIPTION, std::span(value, size));
}

}  // namespace

size_t ko_transport_build_relay_request(const ko_relay_request& request, std::span<uint8_t> out)
{
    byte_cursor message = cursor_over(out);
    if (!ko_stun_write_header(&message, request.type, KO_STUN_COOKIE, request.transaction_id) ||
        !ko_stun_add_binary_attr(&message, KO_STUN_RELAY_TOKEN, request.token))
        return failed("failed to add relay token.");
    // Subscriptions set on a request of another type are passed over without an error, and so are
    // client stats on anything but a deallocate request.
    if (request.type == KO_STUN_ALLOCATE) {
        if (!add_subscriptions(&message, request))
            return failed("failed to add stream subscription.");
        if (!add_rx_subscription(&message, request.rx_pids))
            return failed("failed to add rx subscription.");
    }
    if (request.type == KO_STUN_DEALLOCATE && request.client_stats &&
        !ko_stun_add_client_stats_attr(&message, *request.client_stats))
        return failed("failed to add client stats to dealloc request.");
    // This has to come last: it brings the length in the header up to date, and the integrity
    // covers what stands before it.
    if (!ko_stun_add_xor_relayed_address_and_integrity(&message, &request.relay, request.integrity_key))
        return failed("failed to update stun msg length and integrity for alloc/dealloc request.");
    return message.position;
}

// ---- pings ----

namespace {

bool add_payload(byte_cursor* message, const ko_ping_request& request)
{
    if (request.payload == KO_PING_PAYLOAD_NONE)
        return true;
    uint8_t value[PAYLOAD_TIME_SIZE];
    byte_writer writer(value);
    writer.put8(request.payload);
    if (request.payload == KO_PING_PAYLOAD_TIME)
        writer.put64(request.payload_time);
    return ko_stun_add_binary_attr(message, KO_STUN_REFLEXIVE_PAYLOAD, writer.written());
}

/// Brings the message to the wanted size, together with what will still follow.
bool add_padding(byte_cursor* message, size_t wanted_size, size_t following)
{
    // Counts an empty padding attribute too. With 20 bytes written, none following and an
    // attribute header of 4, a wanted size of 100 leaves 100 - 24 = 76 bytes of padding. A message
    // that reaches the size this way gets no padding, and so a wanted size of 0 never adds any.
    const size_t size = message->position + following + KO_STUN_ATTR_HEADER_SIZE;
    return size >= wanted_size || ko_stun_add_padding_attr(message, wanted_size - size);
}

}  // namespace

size_t ko_transport_build_ping_request(const ko_ping_request& request, std::span<uint8_t> out)
{
    // Either a wanted response size or a carried packet makes the ping a sized one, which changes
    // both its type and its protection.
    const bool is_sized = request.response_size > 0 || !request.rtp_packet.empty();
    // A ping that is not sized goes out unprotected, even when the request brings a key.
    const std::span<const uint8_t> key = is_sized ? request.integrity_key : std::span<const uint8_t>();
    // What the closing step will add behind the padding. It must be known beforehand, because the
    // padding can't be changed once the integrity is computed over it.
    const size_t end_size = key.empty() ? 0 : ko_stun_xor_address_attr_size(request.relay) + KO_STUN_INTEGRITY_SIZE;

    byte_cursor message = cursor_over(out);
    if (!ko_stun_write_header(&message, is_sized ? KO_STUN_SIZED_PING : KO_STUN_PING, KO_STUN_COOKIE,
                              request.transaction_id) ||
        !add_payload(&message, request))
        return failed("failed to add reflexive payload for ping request.");
    if (!request.rtp_packet.empty() && !ko_stun_add_binary_attr(&message, KO_STUN_RTP_PACKET, request.rtp_packet))
        return failed("failed to add rtp packet for ping request.");
    if (request.response_size > 0 && !add_stun_attr_uint16(&message, KO_STUN_RESPONSE_SIZE, request.response_size))
        return failed("failed to add resp payload size for ping request.");
    // Comes after the payload, the packet and the response size, so that the cursor's position
    // already counts them.
    if (!add_padding(&message, request.size, end_size))
        return failed("failed to add padding attr for ping request.");
    if (!ko_stun_add_xor_relayed_address_and_integrity(&message, &request.relay, key))
        return failed("failed to update stun msg length and integrity for ping request.");
    return message.position;
}

size_t ko_transport_build_plain_ping(const ko_transaction_id& id, std::span<uint8_t> out)
{
    byte_cursor message = cursor_over(out);
    if (ko_stun_write_header(&message, KO_STUN_PING, KO_STUN_COOKIE, id))
        return message.position;
    PJ_LOG(3, SENDER, "unable to build ping message of size %zu, exceeding buffer space of %zu", KO_STUN_HEADER_SIZE,
           out.size());
    return 0;
}

// ---- answers of relays ----

namespace {

/// A number of 64 bits, or none when the relay didn't tell it.
std::optional<uint64_t> read_number(const ko_stun_attr& attr)
{
    // An attribute that didn't come has an empty value, so this one test of the length covers both
    // a missing and a misshapen number.
    return attr.value.size() == sizeof(uint64_t) ? std::optional(read_be64(attr.value.data())) : std::nullopt;
}

/// The value of an error: two zeros, hundreds, the rest, a text with its terminator.
pj_status_t read_error(std::span<const uint8_t> value, std::optional<int32_t>* code)
{
    constexpr size_t HUNDREDS_AT = 2, REST_AT = 3, REASON_AT = 4;
    // At least one byte must follow the code, the terminator. Without it the subtraction for the
    // text's length below would wrap around.
    if (value.size() <= REASON_AT) {
        PJ_LOG(1, SENDER, "Received alloc error response, failed to parse response");
        return PJ_EINVAL;
    }
    *code = (value[HUNDREDS_AT] & 7) * 100 + value[REST_AT];

    // Anybody can send this: only what is plain text goes into the log.
    char reason[MAX_REASON + 1] = {};
    // The last byte is dropped as the terminator and the rest cut to MAX_REASON. The array is one
    // longer and zeroed, so the reason stays terminated. For the code, the bytes 0, 0, 4, 38 give
    // 4 * 100 + 38 = 438.
    const auto text = value.subspan(REASON_AT, std::min(value.size() - REASON_AT - 1, MAX_REASON));
    std::ranges::transform(text, reason, [](uint8_t c) { return c >= ' ' && c <= '~' ? static_cast<char>(c) : '?'; });
    PJ_LOG(3, SENDER, "Received alloc error response (code:%d, reason:%s).", **code, reason);
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t ko_transport_read_allocate_response(std::span<const uint8_t> datagram, ko_allocate_response* out)
{
    *out = {};
    ko_stun_type type;
    if (!ko_stun_read_header(datagram, &type, &out->transaction_id)) {
        PJ_LOG(1, SENDER, "Server alloc response too short: %zu bytes", datagram.size());
        return PJ_ETOOSMALL;
    }
    ko_stun_attr attrs[] = {
        {KO_STUN_XOR_MAPPED_ADDRESS}, {KO_STUN_SERVER_TIME}, {KO_STUN_PRIORITY}, {KO_STUN_ERROR_CODE}};
    // These names refer to the elements of the array, so they show the values that
    // ko_stun_read_attrs fills in afterwards. Their order must match that of the list above.
    const auto& [address, time, priority, error] = attrs;
    if (const pj_status_t status = ko_stun_read_attrs(datagram, attrs)) {
        PJ_LOG(1, SENDER, "Error parsing server alloc response: %d", status);
        return status;
    }
    // A refusal ends here with the address, time and priority still at their defaults, so callers
    // must look at error_code even on PJ_SUCCESS. Every other type is read as a success;
    // ko_is_allocate_response is the test to make before.
    if (type == KO_STUN_ALLOCATE_ERROR)
        return read_error(error.value, &out->error_code);

    // Needs the transaction id from the header, because STUN also mixes it into IPv6 addresses.
    if (!ko_stun_read_xor_address(address.value, out->transaction_id, &out->mapped_address)) {
        PJ_LOG(1, SENDER, "Received xor addr attribute, failed to parse attribute");
        return PJ_EINVAL;
    }
    const std::optional<uint64_t> server_time = read_number(time);
    if (!server_time) {
        PJ_LOG(1, SENDER, "Received server ts attribute, failed to parse attribute");
        return PJ_EINVAL;
    }
    out->server_time_ms = *server_time;
    // The priority may be missing, unlike the address and the time. Of its two bytes the second is
    // taken: 0, 5 gives 5.
    if (priority.value.size() == 2) {
        out->priority = priority.value[1];
        PJ_LOG(3, SENDER, "Received priority %d from allocate response", *out->priority);
    }
    return PJ_SUCCESS;
}

pj_status_t ko_transport_read_ping_response(std::span<const uint8_t> datagram, ko_ping_response* out)
{
    *out = {};
    ko_stun_type type;
    if (!ko_stun_read_header(datagram, &type, &out->transaction_id)) {
        PJ_LOG(1, SENDER, "Server ping response too short: %zu bytes", datagram.size());
        return PJ_ETOOSMALL;
    }
    ko_stun_attr attrs[] = {{KO_STUN_SERVER_TIME}, {KO_STUN_REFLEXIVE_PAYLOAD}, {KO_STUN_PADDING}};
    const auto& [time, payload, padding] = attrs;
    if (const pj_status_t status = ko_stun_read_attrs(datagram, attrs)) {
        PJ_LOG(1, SENDER, "Error parsing ping response: %d", status);
        return status;
    }
    // Goes by the length alone, so an attribute of an unknown type counts as well.
    out->has_attributes = datagram.size() > KO_STUN_HEADER_SIZE;
    out->server_time_ms = read_number(time);
    // Pings without a payload get an answer without one; the payload then stays
    // KO_PING_PAYLOAD_NONE.
    if (payload.value.empty())
        return PJ_SUCCESS;
    // A time of the wrong length falls through to the branch below and is refused like an unknown
    // type. By then the id, has_attributes and the server's time are already set in the result.
    if (payload.value[0] == KO_PING_PAYLOAD_TIME && payload.value.size() == PAYLOAD_TIME_SIZE)
        out->payload_time = read_be64(&payload.value[1]);
    else if (payload.value[0] != KO_PING_PAYLOAD_PROBE) {
        PJ_LOG(1, SENDER, "Unrecognized reflexive payload type %x", payload.value[0]);
        return PJ_EIGNORED;
    }
    // The cast can't yield a value outside the enum, as just the time and the probe get this far.
    out->payload = static_cast<ko_ping_payload>(payload.value[0]);
    return PJ_SUCCESS;
}

// ---- between peers ----

namespace {

size_t build_peer_message(ko_stun_type type, const ko_transaction_id& id, bool uses_signature,
                          std::span<const uint8_t> key, std::span<uint8_t> out)
{
    byte_cursor message = cursor_over(out);
    // The header must come first, and && stops at the first step that fails. The null pointer
    // stands where relay requests pass the relay's address.
    const bool is_done =
        ko_stun_write_header(&message, type, uses_signature ? KO_STUN_SIGNATURE : KO_STUN_COOKIE, id) &&
        ko_stun_add_xor_relayed_address_and_integrity(&message, nullptr, key);
    return is_done ? message.position : 0;
}

}  // namespace

size_t build_binding_request(const ko_transaction_id& id, bool uses_signature, std::span<const uint8_t> key,
                             std::span<uint8_t> out)
{
    return build_peer_message(KO_STUN_PEER_REQUEST, id, uses_signature, key, out);
}

size_t build_binding_response(const ko_transaction_id& id, bool uses_signature, std::span<const uint8_t> key,
                              std::span<uint8_t> out)
{
    return build_peer_message(KO_STUN_PEER_RESPONSE, id, uses_signature, key, out);
}

pj_status_t ko_transport_read_peer_message(std::span<const uint8_t> datagram, std::span<const uint8_t> key,
                                           std::atomic<bool>* uses_signature, ko_peer_message* out)
{
    // Unlike the other readers, this one doesn't clear the result first. Type and id are read
    // before the integrity is tested, so callers may use them on PJ_SUCCESS alone.
    if (!ko_stun_read_header(datagram, &out->type, &out->transaction_id))
        return PJ_ETOOSMALL;
    if (!ko_stun_check_magic(datagram)) {
        PJ_LOG(1, SENDER, "Error: Dropping incoming P2P message (wrong magic cookie 0x%X)",
               ko_stun_cookie_of(datagram));
        return PJ_EINVAL;
    }
    if (!ko_stun_check_message_integrity(datagram, key)) {
        static std::atomic<uint32_t> count{0};
        // Logs the 1st, 129th, 257th and so on. The counter is shared by all calls, and atomic
        // because they may come from several threads.
        if (count++ % 128 == 0)  // anybody can send these
            PJ_LOG(1, SENDER, "Error: Dropping incoming P2P message (integrity check failed)");
        return PJ_EBUG;
    }
    // Stands behind the integrity test, so a message made without the key can't flip the switch.
    // exchange returns the old value, which keeps the log to the first change; nothing here sets
    // the switch back.
    if (ko_stun_cookie_of(datagram) == KO_STUN_SIGNATURE && !uses_signature->exchange(true))
        PJ_LOG(4, SENDER, "stun_sig: Changing over to stun signature magic in handle_incoming_peer_msg");
    return PJ_SUCCESS;
}
