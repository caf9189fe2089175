/// Lists of relays.

#include <pjmedia/relay_list.h>

#include <utility>

#include <gtest/gtest.h>

#include <pj/status.h>

namespace {

parsed_endpoint ipv4_endpoint(uint16_t port)
{
    // The two flags tell which address family is filled in; an endpoint with neither, as `{}`
    // below, is refused with PJ_EINVAL.
    return {{.ipv4 = 0x04030201, .ipv4_port = port}, true, false};
}

parsed_endpoint ipv6_endpoint(uint16_t port)
{
    return {{.ipv6 = {0x20, 0x01}, .ipv6_port = port}, false, true};
}

}  // namespace

TEST(RelayList, GathersTheEndpointsOfEachRelay)
{
    relay_list list;
    const relay_entry relay{.relay_id = 3, .token_index = 1};
    EXPECT_EQ(relay_list_add_endpoint(&list, relay, kTransportProtocolUDP, ipv4_endpoint(1)), PJ_SUCCESS);
    EXPECT_EQ(relay_list_add_endpoint(&list, relay, kTransportProtocolTCP, ipv6_endpoint(2)), PJ_SUCCESS);
    // The IPv4 half joins the IPv6 half that the line above stored for TCP, so three calls leave
    // one entry with two endpoints.
    EXPECT_EQ(relay_list_add_endpoint(&list, relay, kTransportProtocolTCP, ipv4_endpoint(3)), PJ_SUCCESS);
    ASSERT_EQ(list.count, 1);
    // Both references point into the list, so the checks after the refused calls see the stored
    // endpoint and not a copy.
    const relay_endpoint& udp = list.entries[0].endpoints[kTransportProtocolUDP];
    const relay_endpoint& tcp = list.entries[0].endpoints[kTransportProtocolTCP];
    EXPECT_EQ(udp, ipv4_endpoint(1));
    EXPECT_EQ(tcp.ipv6_port, 2);
    EXPECT_EQ(tcp.ipv4_port, 3);

    // None of these changes anything.
    EXPECT_EQ(relay_list_add_endpoint(&list, {.relay_id = 3, .token_index = 2}, 0, ipv4_endpoint(9)), PJ_EINVAL);
    // Relay and endpoint are good here, so only the protocol 2 can be the reason for the refusal.
    EXPECT_EQ(relay_list_add_endpoint(&list, relay, 2, ipv4_endpoint(9)), PJ_EINVAL);
    EXPECT_EQ(relay_list_add_endpoint(&list, relay, 0, {}), PJ_EINVAL);
    EXPECT_EQ(list.entries[0].token_index, 1);
    EXPECT_EQ(udp, ipv4_endpoint(1));

    // Seven new ids join relay 3 and fill the list to eight entries.
    for (uint8_t id = 10; id < 17; id++)
        EXPECT_EQ(relay_list_add_endpoint(&list, {.relay_id = id}, 0, ipv4_endpoint(id)), PJ_SUCCESS);
    // A ninth relay gets a status of its own, PJ_EIGNORED, while relay 16 can still gain an
    // address because it has an entry already.
    EXPECT_EQ(relay_list_add_endpoint(&list, {.relay_id = 17}, 0, ipv4_endpoint(17)), PJ_EIGNORED);
    EXPECT_EQ(relay_list_add_endpoint(&list, {.relay_id = 16}, 0, ipv6_endpoint(16)), PJ_SUCCESS);
    EXPECT_EQ(list.count, 8);
}

TEST(RelayList, ComparesWithoutRegardToOrder)
{
    relay_list before;
    relay_list_add_endpoint(&before, {.relay_id = 1}, 0, ipv4_endpoint(1));
    relay_list_add_endpoint(&before, {.relay_id = 2, .recommended = true}, 0, ipv6_endpoint(2));

    relay_list after = before;
    std::swap(after.entries[0], after.entries[1]);
    EXPECT_TRUE(relay_list_equals(before, after));

    // After the swap the recommended relay 2 is at index 0.
    after.entries[0].recommended = false;
    EXPECT_FALSE(relay_list_equals(before, after));

    // The fresh copy undoes both the swap and the cleared flag, so the port is the only difference
    // and relay 2 is at index 1 again.
    after = before;
    after.entries[1].endpoints[0].ipv6_port = 3;
    EXPECT_FALSE(relay_list_equals(before, after));
    EXPECT_FALSE(relay_list_equals(before, {}));
}
