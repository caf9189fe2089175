/// Classes and families of addresses.

#include <ko/net.h>
#include <pj/status.h>

#include <gtest/gtest.h>

#include <string>

namespace {

pj_sockaddr parse(std::string_view text)
{
    pj_sockaddr address;
    EXPECT_EQ(pj_sockaddr_parse(PJ_AF_UNSPEC, 0, text, &address), PJ_SUCCESS) << text;
    return address;
}

std::string print(const pj_sockaddr& address)
{
    char text[PJ_SOCKADDR_STRLEN];
    return pj_sockaddr_print(&address, text, sizeof(text), PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS);
}

TEST(KoNet, ClassesEndWhereTheirRangesEnd)
{
    const struct {
        const char* text;
        bool is_private;
        bool is_link_local;
    } cases[] = {
        {"127.0.0.1", true, false},       {"10.255.255.255", true, false},  {"11.0.0.0", false, false},
        {"100.64.0.0", true, false},      {"100.127.255.255", true, false}, {"100.128.0.0", false, false},
        {"172.15.255.255", false, false}, {"172.31.255.255", true, false},  {"172.32.0.0", false, false},
        {"192.168.0.1", true, false},     {"169.254.9.9", false, true},     {"8.8.8.8", false, false},
        {"fd00::1", true, false},         {"fe80::1", true, true},          {"fe80:0:0:1::1", false, true},
        {"febf::1", false, true},         {"fec0::1", false, false},        {"2001:db8::1", false, false},
    };
    for (const auto& each : cases) {
        const pj_sockaddr address = parse(each.text);
        EXPECT_EQ(ko_sockaddr_is_private(&address), each.is_private) << each.text;
        EXPECT_EQ(ko_sockaddr_is_link_local(&address), each.is_link_local) << each.text;
        EXPECT_FALSE(ko_sockaddr_is_any(&address)) << each.text;
    }
    for (const char* text : {"0.0.0.0", "::"}) {
        const pj_sockaddr address = parse(text);
        EXPECT_TRUE(ko_sockaddr_is_any(&address));
    }
    for (const char* text : {"127.1.2.3", "::1", "::ffff:127.0.0.1"}) {
        const pj_sockaddr address = parse(text);
        EXPECT_TRUE(ko_sockaddr_is_loopback(&address)) << text;
    }
    const pj_sockaddr unset;
    EXPECT_FALSE(ko_sockaddr_is_any(&unset) || ko_sockaddr_is_private(&unset) || ko_sockaddr_is_link_local(&unset));
}

TEST(KoNet, ConvertsBetweenTheFamilies)
{
    pj_sockaddr address = parse("192.0.2.1:80");
    ASSERT_EQ(ko_sockaddr_convert_family(PJ_AF_INET6, &address, &address), PJ_SUCCESS);
    EXPECT_EQ(print(address), "[::ffff:192.0.2.1]:80");
    EXPECT_TRUE(ko_sockaddr_is_v4mapped(&address));
    ASSERT_EQ(ko_sockaddr_convert_family(PJ_AF_INET, &address, &address), PJ_SUCCESS);
    EXPECT_EQ(print(address), "192.0.2.1:80");

    const pj_sockaddr not_mapped = parse("2001:db8::1");
    EXPECT_EQ(ko_sockaddr_convert_family(PJ_AF_INET, &address, &not_mapped), PJ_EIGNORED);
    EXPECT_EQ(ko_sockaddr_convert_family(PJ_AF_UNSPEC, &address, &not_mapped), PJ_EINVAL);
}

TEST(KoNet, TakesOnlyWholeRelayFields)
{
    const uint8_t ipv6[16] = {0x20, 0x01, 0x0D, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    const uint8_t no_ipv6[16] = {};
    const uint32_t ipv4 = pj_inet_addr("192.0.2.1");
    const uint16_t port = pj_htons(3478);

    pj_sockaddr address;
    EXPECT_TRUE(ko_sockaddr_from_ipv6(&address, ipv6, port));
    EXPECT_EQ(print(address), "[2001:db8::1]:3478");
    EXPECT_TRUE(ko_sockaddr_from_ipv4(&address, ipv4, port));
    EXPECT_FALSE(ko_sockaddr_from_ipv4(&address, ipv4, 0));
    EXPECT_FALSE(ko_sockaddr_from_ipv4(&address, 0, port));
    EXPECT_FALSE(ko_sockaddr_from_ipv6(&address, no_ipv6, port));
    EXPECT_EQ(print(address), "192.0.2.1:3478");

    const pj_sockaddr other_port = parse("192.0.2.1:1");
    EXPECT_TRUE(ko_sockaddr_equal_addr(&address, &other_port));
}

}  // namespace
