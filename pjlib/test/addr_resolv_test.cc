/// Names, interfaces and their addresses.

#include <pj/addr_resolv.h>
#include <pj/status.h>

#include <gtest/gtest.h>

#include <string>

#include "local_address.h"

namespace {

// Resolves names and asks for the machine's own addresses, which can't be known beforehand and are
// therefore compared with the loopback address or checked by is_local_address. The calls that list
// something share one convention: count holds the room in the array on the way in and the number
// of entries on the way out. Input that is refused is told apart by its status.
TEST(AddrResolv, ResolvesNames)
{
    pj_addrinfo records[4];
    uint32_t count = std::size(records);
    ASSERT_EQ(pj_getaddrinfo(PJ_AF_INET, "localhost", &count, records), PJ_SUCCESS);
    ASSERT_GE(count, 1U);  // some host files name the loopback address twice
    EXPECT_EQ(records[0].address.ipv4, pj_inet_addr("127.0.0.1"));
    EXPECT_STREQ(records[0].canon_name, "localhost");

    pj_sockaddr address;
    EXPECT_EQ(pj_sockaddr_parse(PJ_AF_UNSPEC, 0, "localhost:80", &address), PJ_SUCCESS);
    EXPECT_EQ(address.ipv4, pj_inet_addr("127.0.0.1"));
    EXPECT_EQ(pj_sockaddr_get_port(&address), 80);
}

TEST(AddrResolv, RefusesWhatIsNoName)
{
    const struct {
        int family;
        std::string name;
        pj_status_t status;
    } cases[] = {
        {PJ_AF_INET, "", PJ_EINVAL},
        {10, "localhost", PJ_EINVAL},
        {PJ_AF_INET, std::string(128, 'a'), PJ_ENAMETOOLONG},
        {PJ_AF_UNSPEC, "2001:db8::1::1", PJ_ERESOLVE},
        {PJ_AF_INET, "::1", PJ_ERESOLVE},
    };
    for (const auto& each : cases) {
        pj_addrinfo record;
        uint32_t count = 1;
        EXPECT_EQ(pj_getaddrinfo(each.family, each.name, &count, &record), each.status) << each.name;
    }
}

TEST(AddrResolv, FindsTheInterfaceTowardsAnAddress)
{
    pj_sockaddr local;
    pj_sockaddr remote;
    // The destination names no port, yet the remote address comes back with 53. The way to the
    // loopback address starts at that same address.
    ASSERT_EQ(pj_getipinterface(PJ_AF_INET, "127.0.0.1", &local, false, &remote), PJ_SUCCESS);
    EXPECT_EQ(local.ipv4, pj_inet_addr("127.0.0.1"));
    EXPECT_EQ(pj_sockaddr_get_port(&remote), 53);
}

TEST(AddrResolv, LocalAddressesAreLocal)
{
    for (const int family : {PJ_AF_INET, PJ_AF_INET6}) {
        // A family that the machine lacks is skipped, as asking for its address could not succeed.
        if (!has_family(family))
            continue;
        pj_sockaddr address;
        ASSERT_EQ(pj_gethostip(family, &address), PJ_SUCCESS);
        EXPECT_EQ(address.family, family);
        EXPECT_EQ(address.port, 0);
        EXPECT_TRUE(pj_sockaddr_has_addr(&address));
        EXPECT_TRUE(is_local_address(address));
    }

    // A machine without a way to the internet has none.
    pj_sockaddr interfaces[3];
    // There is room for three although two at most are expected, so the limit checked below is the
    // function's own and not that of the array. An empty result has to come with PJ_ENOTFOUND.
    uint32_t count = std::size(interfaces);
    const pj_status_t status = pj_enum_ip_interface(PJ_AF_UNSPEC, &count, interfaces);
    EXPECT_EQ(status, count > 0 ? PJ_SUCCESS : PJ_ENOTFOUND);
    ASSERT_LE(count, 2U);
    for (uint32_t i = 0; i < count; ++i)
        EXPECT_TRUE(is_local_address(interfaces[i]));
}

TEST(AddrResolv, ListsTheAddressesOfAllInterfaces)
{
    pj_sockaddr addresses[20];
    uint32_t count = std::size(addresses);
    ASSERT_EQ(pj_enum_interface_addresses(PJ_AF_INET, &count, addresses), PJ_SUCCESS);
    bool has_loopback = false;
    for (uint32_t i = 0; i < count; ++i) {
        EXPECT_TRUE(is_local_address(addresses[i]));
        has_loopback |= addresses[i].ipv4 == pj_inet_addr("127.0.0.1");
    }
    EXPECT_TRUE(has_loopback);
    EXPECT_TRUE(pj_is_interface_address(addresses[0]));
    ASSERT_EQ(pj_sockaddr_init(PJ_AF_INET, &addresses[0], "192.0.2.1", 0), PJ_SUCCESS);
    EXPECT_FALSE(pj_is_interface_address(addresses[0]));

    // Too little room is no error: the list is cut to what fits, here one address.
    count = 1;
    EXPECT_EQ(pj_enum_interface_addresses(PJ_AF_INET, &count, addresses), PJ_SUCCESS);
    EXPECT_EQ(count, 1U);
}

}  // namespace
