/// Messages to and from relays and peers, byte by byte. active_sock_test.cc shows them to a relay.

#include "packets/relay_messages.h"

#include <gmock/gmock.h>

#include <numeric>

#include <pj/big_endian.h>
#include <pj/status.h>

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

constexpr uint8_t KEY[] = "0123456789abcdef";
// Five bytes are not a multiple of four, so the token attribute needs three bytes of padding.
constexpr uint8_t TOKEN[] = {7, 7, 7, 7, 7};

ko_transaction_id counting_id()
{
    // Twelve different bytes, 0 to 11, make a byte that is masked in the wrong place visible.
    ko_transaction_id id;
    std::iota(id.begin(), id.end(), uint8_t{0});
    return id;
}

pj_sockaddr address_of(int family, const char* text)
{
    pj_sockaddr address;
    EXPECT_EQ(pj_sockaddr_init(family, &address, text, 0x1234), PJ_SUCCESS);
    return address;
}

/// The value of the first attribute of that type.
std::vector<uint8_t> value_in(std::span<const uint8_t> message, ko_stun_attr_type type)
{
    // The array is both question and answer: it names the wanted type, and the reader fills in the
    // value beside it.
    ko_stun_attr attrs[] = {{type}};
    EXPECT_EQ(ko_stun_read_attrs(message, attrs), PJ_SUCCESS);
    return {attrs[0].value.begin(), attrs[0].value.end()};
}

class RelayMessages : public testing::Test {
protected:
    RelayMessages() { std::ranges::fill(buffer_, 0xEE); }  // what was in the slot before

    std::span<const uint8_t> build(const ko_relay_request& request)
    {
        // The builder returns the length it wrote, and 0 when it fails, so a failed build shows as
        // an empty span. Each build starts again at the front of buffer_ and overwrites the
        // message before it.
        return {buffer_, ko_transport_build_relay_request(request, buffer_)};
    }
    std::span<const uint8_t> build(const ko_ping_request& request)
    {
        return {buffer_, ko_transport_build_ping_request(request, buffer_)};
    }

    uint8_t buffer_[4096];
};

TEST_F(RelayMessages, AddressesHideBehindCookieAndTransactionId)
{
    byte_cursor message;
    byte_cursor_init(&message, buffer_, sizeof buffer_);
    ASSERT_TRUE(ko_stun_write_header(&message, KO_STUN_ALLOCATE_SUCCESS, KO_STUN_COOKIE, counting_id()));
    // The address `::` is all zeros, so the XOR leaves the mask itself in the message.
    const pj_sockaddr ipv6 = address_of(PJ_AF_INET6, "::");
    ASSERT_TRUE(ko_stun_add_xor_address_attr(&message, KO_STUN_XOR_MAPPED_ADDRESS, ipv6));
    // Behind the 20-byte header come 4 bytes of type and length, then 20 of value: a zero, family
    // 2, the port and the address. Port 0x1234 is masked with the first half of the cookie,
    // 0x2112, which gives 0x3326. The address shows the cookie and then the transaction id with
    // each group of four bytes reversed.
    EXPECT_THAT(std::span(buffer_ + 20, 24),
                ElementsAre(0x00, 0x20, 0, 20, 0, 2, 0x12 ^ 0x21, 0x34 ^ 0x12, 0x21, 0x12, 0xA4, 0x42,  //
                            3, 2, 1, 0, 7, 6, 5, 4, 0xB, 0xA, 9, 8));

    for (const pj_sockaddr& address : {address_of(PJ_AF_INET6, "2001:db8::5"), address_of(PJ_AF_INET, "192.0.2.7")}) {
        // Going back to just behind the header replaces the previous attribute. Otherwise
        // value_in, which takes the first match, would return the older address.
        message.position = 20;
        ASSERT_TRUE(ko_stun_add_xor_address_attr(&message, KO_STUN_XOR_MAPPED_ADDRESS, address));
        pj_sockaddr read;
        EXPECT_TRUE(ko_stun_read_xor_address(value_in({buffer_, message.position}, KO_STUN_XOR_MAPPED_ADDRESS),
                                             counting_id(), &read));
        EXPECT_EQ(pj_sockaddr_cmp(&read, &address), 0);
    }
}

TEST_F(RelayMessages, EachKindOfRequestCarriesItsOwn)
{
    ko_stream_subscription_request subscription;
    subscription.stream_count = 3;
    // Filling each stream to its limits gives the largest encoding; stream_count decides that
    // three of them are sent.
    for (ko_stream_subscription& stream : subscription.streams) {
        stream.ssrc_count = KO_MAX_STREAM_SSRCS;
        stream.pid_count = KO_MAX_STREAM_PIDS;
    }
    const uint16_t rx_pids[] = {5, 300};
    // The request holds a pointer to the subscription, so later changes to it show in the next
    // build without touching the request.
    ko_relay_request request = {.relay = address_of(PJ_AF_INET, "192.0.2.7"),
                                .token = TOKEN,
                                .subscription = &subscription,
                                .subscription_is_text = false,
                                .rx_pids = rx_pids,
                                .client_stats = TRANSPORT_TYPE_MIXED};

    const auto allocate = build(request);
    // Each attribute is a 4-byte header and a value padded to a multiple of four: the token's 5
    // bytes take 8, the received pids' 9 take 12. With the 20-byte header that makes 20 + 12 + 252
    // + 16 = 300.
    const size_t token_size = 4 + 8, streams_size = 3 * (4 + 80), rx_size = 4 + 12;
    ASSERT_EQ(allocate.size(), 20 + token_size + streams_size + rx_size);
    // The STUN length field leaves out the 20-byte header.
    EXPECT_EQ(read_be16(&allocate[2]), allocate.size() - 20);
    EXPECT_THAT(value_in(allocate, KO_STUN_RELAY_TOKEN), ElementsAreArray(TOKEN));
    // This is protobuf: 0x12 opens field 2 with its length, and 8 is field 1 as a varint. 300
    // needs two bytes: its low seven bits, 0x2C, with the continuation bit give 0xAC, and the rest
    // is 2.
    EXPECT_THAT(value_in(allocate, KO_STUN_RX_SUBSCRIPTION), ElementsAre(0x12, 2, 8, 5, 0x12, 3, 8, 0xAC, 2));
    EXPECT_THAT(allocate.subspan(20 + 4 + 5, 3), ElementsAre(0, 0, 0)) << "padding";

    subscription.streams[0] = {.ssrcs = {0x01020304}, .ssrc_count = 1, .pids = {7, 1234}, .pid_count = 2};
    subscription.stream_count = 1;
    request.subscription_is_text = true;
    // The SSRC is big-endian. Each pid is written as decimal digits behind their count, so 1234
    // becomes 4 and four characters, and a zero ends the value.
    EXPECT_THAT(value_in(build(request), KO_STUN_SUBSCRIPTION_TEXT),
                ElementsAre(1, 1, 2, 3, 4, 1, '7', 4, '1', '2', '3', '4', 0));

    request.type = KO_STUN_PROBING_ALLOCATE;
    // The request still points to the subscription and the pids, but a probe carries the token
    // alone: 20 + 12 = 32 bytes.
    EXPECT_EQ(build(request).size(), 20 + token_size);

    request.type = KO_STUN_DEALLOCATE;
    const auto deallocate = build(request);
    // The last 8 bytes are the client statistics, a 4-byte header and a 4-byte value; the
    // subscription is left out here too.
    EXPECT_EQ(deallocate.size(), 20 + token_size + 8);
    EXPECT_THAT(value_in(deallocate, KO_STUN_CLIENT_STATS), ElementsAre(4, 0, 0, 0));

    request.type = KO_STUN_ALLOCATE;
    // One pid too many fails the whole request; the list is not cut to fit.
    subscription.streams[0].pid_count = KO_MAX_STREAM_PIDS + 1;
    EXPECT_TRUE(build(request).empty());
    // With no stream counted, the excessive pid count can't be what fails the next build. 30 bytes
    // hold the header but not the 12-byte token attribute behind it.
    subscription.stream_count = 0;
    EXPECT_EQ(ko_transport_build_relay_request(request, std::span(buffer_).first(30)), 0u) << "no room";
}

TEST_F(RelayMessages, PingsHaveTheSizeThatIsAskedFor)
{
    const pj_sockaddr ipv4 = address_of(PJ_AF_INET, "192.0.2.7"), ipv6 = address_of(PJ_AF_INET6, "2001:db8::5");
    // With a response size the ping is at least 64 bytes, and 201 rounds up to 204, but 68 stays
    // at 64: a gap of four bytes is not filled. Without a response size it can be as small as 28.
    const struct {
        pj_sockaddr relay;
        uint16_t response_size;
        ko_ping_payload payload;
        size_t wanted, size;
    } cases[] = {
        {ipv4, 900, KO_PING_PAYLOAD_NONE, 200, 200}, {ipv4, 900, KO_PING_PAYLOAD_NONE, 201, 204},
        {ipv6, 900, KO_PING_PAYLOAD_NONE, 200, 200}, {ipv4, 900, KO_PING_PAYLOAD_NONE, 68, 64},
        {ipv4, 900, KO_PING_PAYLOAD_NONE, 0, 64},    {ipv4, 0, KO_PING_PAYLOAD_TIME, 99, 100},
        {ipv4, 0, KO_PING_PAYLOAD_PROBE, 0, 28},
    };
    for (const auto& c : cases) {
        const auto ping = build(ko_ping_request{.payload = c.payload,
                                                .size = c.wanted,
                                                .response_size = c.response_size,
                                                .relay = c.relay,
                                                .integrity_key = KEY});
        // `c` refers into the array, so the pointer difference prints the index of the failing
        // case.
        EXPECT_EQ(ping.size(), c.size) << &c - cases;
        EXPECT_EQ(read_be16(&ping[2]), ping.size() - 20);
        // Only a ping that asks for a response size is expected to carry message integrity.
        EXPECT_EQ(ko_stun_check_message_integrity(ping, KEY), c.response_size > 0);
        EXPECT_FALSE(std::ranges::count(ping, 0xEE)) << "of what was in the slot before";
    }
}

/// Answers as a relay makes them.
class RelayAnswers : public RelayMessages {
protected:
    std::span<const uint8_t> answer(ko_stun_type type,
                                    std::initializer_list<std::pair<ko_stun_attr_type, std::string_view>> attrs)
    {
        byte_cursor message;
        byte_cursor_init(&message, buffer_, sizeof buffer_);
        ko_stun_write_header(&message, type, KO_STUN_COOKIE, counting_id());
        // Attributes go in just as listed, with nothing checked, so a test can leave out or
        // reorder what the reader needs.
        for (const auto& [attr, value] : attrs)
            ko_stun_add_binary_attr(&message, attr, {reinterpret_cast<const uint8_t*>(value.data()), value.size()});
        return {buffer_, message.position};
    }
};

TEST_F(RelayAnswers, AnAllocateResponseNeedsAddressAndTime)
{
    using namespace std::literals;
    // The value is masked with the cookie: port 0x2112 and address 0x2112A442 unmask to port 0 and
    // 0.0.0.0. The `sv` suffix keeps the length, as a plain C string would end at the first zero.
    constexpr std::pair ADDRESS(KO_STUN_XOR_MAPPED_ADDRESS, "\0\1\x21\x12\x21\x12\xA4\x42"sv);
    constexpr std::pair TIME(KO_STUN_SERVER_TIME, "\0\0\1\2\3\4\5\6"sv);
    ko_allocate_response read;
    EXPECT_EQ(
        ko_transport_read_allocate_response(
            answer(KO_STUN_ALLOCATE_SUCCESS, {{KO_STUN_RTP_PACKET, "?"}, ADDRESS, TIME, {KO_STUN_PRIORITY, "\1\2"}}),
            &read),
        PJ_SUCCESS);
    EXPECT_EQ(read.transaction_id, counting_id());
    EXPECT_EQ(read.mapped_address.family, PJ_AF_INET);
    EXPECT_EQ(read.server_time_ms, 0x010203040506u);
    // Of the two bytes 1 and 2, the second is the priority. The RTP packet attribute in front,
    // which the response doesn't need, doesn't disturb the reading.
    EXPECT_EQ(read.priority, 2);

    EXPECT_EQ(ko_transport_read_allocate_response(answer(KO_STUN_ALLOCATE_SUCCESS, {ADDRESS}), &read), PJ_EINVAL);
    EXPECT_EQ(ko_transport_read_allocate_response(answer(KO_STUN_ALLOCATE_SUCCESS, {TIME}), &read), PJ_EINVAL);

    // The code is split into hundreds and rest: 4 and 0x26, which is 38, make 438. The hex escape
    // ends at the `s` only because that is no hex digit.
    const auto refusal = answer(KO_STUN_ALLOCATE_ERROR, {{KO_STUN_ERROR_CODE, "\0\0\4\x26stale\n"sv}});
    // Success means that the answer could be read, even if it is a refusal, so callers have to
    // look at error_code too.
    EXPECT_EQ(ko_transport_read_allocate_response(refusal, &read), PJ_SUCCESS);
    EXPECT_EQ(read.error_code, 438);
    EXPECT_EQ(ko_transport_read_allocate_response(answer(KO_STUN_ALLOCATE_ERROR, {}), &read), PJ_EINVAL);
    EXPECT_EQ(ko_transport_read_allocate_response(refusal.first(refusal.size() - 1), &read), PJ_ETOOSMALL);
}

TEST_F(RelayMessages, OnlyAPeerWithTheKeyChangesTheCookie)
{
    std::atomic<bool> uses_signature{false};
    ko_peer_message read;
    // Unsigned comes first: it leaves uses_signature false, which the check after the wrong key
    // relies on in the second round.
    for (const bool is_signed : {false, true}) {
        const std::span<uint8_t> request(buffer_, build_binding_request(counting_id(), is_signed, KEY, buffer_));
        // 20 bytes of header and 24 of message integrity, a 4-byte attribute header and a 20-byte
        // HMAC-SHA1.
        ASSERT_EQ(request.size(), 44u);
        EXPECT_TRUE(is_peer_msg(request));
        EXPECT_EQ(ko_transport_read_peer_message(request, TOKEN, &uses_signature, &read), PJ_EBUG);
        EXPECT_FALSE(uses_signature);
        EXPECT_EQ(ko_transport_read_peer_message(request, KEY, &uses_signature, &read), PJ_SUCCESS);
        EXPECT_EQ(uses_signature, is_signed);
        EXPECT_EQ(read.type, KO_STUN_PEER_REQUEST);
        EXPECT_EQ(read.transaction_id, counting_id());

        // Byte 10 lies in the transaction id, which the integrity covers, so the right key no
        // longer helps.
        request[10] ^= 1;
        EXPECT_EQ(ko_transport_read_peer_message(request, KEY, &uses_signature, &read), PJ_EBUG);
        EXPECT_FALSE(is_peer_msg(request.first(43)));
    }
}

TEST(TransactionIds, CountUpThroughOneGeneration)
{
    // Two steps below the point where the last four bytes overflow, so the test crosses the carry.
    ko_transaction_id base = {0, 0, 0, 0, 0, 0, 0, 9, 0xFF, 0xFF, 0xFF, 0xFE};
    ko_transaction_id last = base;
    // The base itself doesn't count as part of its generation.
    EXPECT_FALSE(ko_stun_tid_in_generation(base, last));
    EXPECT_TRUE(ko_stun_tid_in_generation(base, ko_stun_next_tid(&last)));
    // ko_stun_next_tid advances the id in place and returns the new value. This second step
    // carries into byte 7, from 9 to 10.
    EXPECT_THAT(ko_stun_next_tid(&last), ElementsAre(0, 0, 0, 0, 0, 0, 0, 10, 0, 0, 0, 0));
    // Distance from the base counts, not equal leading bytes: two steps on is still inside
    // although byte 7 has changed.
    EXPECT_TRUE(ko_stun_tid_in_generation(base, last));
    last = base;
    last[7]++;  // 2^32 later
    EXPECT_FALSE(ko_stun_tid_in_generation(base, last));
}

}  // namespace
