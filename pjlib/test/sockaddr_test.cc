/// Socket addresses and their texts.

#include <pj/sockaddr.h>
#include <pj/status.h>

#include <gtest/gtest.h>

#include <string>

namespace {

// Turns texts into socket addresses and back, and compares the results. The two helpers carry most
// of this: parse() reads a text with no family given and records a failure without ending the
// test, and print() writes an address with the flags it is handed. The remaining tests cover texts
// that are too long or hold a zero byte, and the order of addresses.
std::string print(const pj_sockaddr& address, uint32_t flags)
{
    char text[PJ_SOCKADDR_STRLEN];
    return pj_sockaddr_print(&address, text, sizeof(text), flags);
}

pj_sockaddr parse(std::string_view text)
{
    pj_sockaddr address;
    EXPECT_EQ(pj_sockaddr_parse(PJ_AF_UNSPEC, 0, text, &address), PJ_SUCCESS) << text;
    return address;
}

TEST(Sockaddr, ReadsHostsWithPorts)
{
    const struct {
        int family;
        std::string_view text;
        const char* expected;  // as printed in full, or none for an error
    } cases[] = {
        {PJ_AF_UNSPEC, "10.0.0.1:5000", "10.0.0.1:5000"},
        {PJ_AF_UNSPEC, "10.0.0.1", "10.0.0.1:0"},
        {PJ_AF_UNSPEC, "", "0.0.0.0:0"},
        {PJ_AF_INET6, "", "[::]:0"},
        {PJ_AF_UNSPEC, "[2001:db8::1]:443", "[2001:db8::1]:443"},
        {PJ_AF_UNSPEC, "2001:db8::1", "[2001:db8::1]:0"},
        {PJ_AF_UNSPEC, "2001:db8::1:8080", "[2001:db8::1:8080]:0"},
        {PJ_AF_UNSPEC, "2001:db8:0:0:0:0:0:1:8080", "[2001:db8::1]:8080"},
        {PJ_AF_UNSPEC, "10.0.0.1:70000", nullptr},
        {PJ_AF_UNSPEC, "10.0.0.1:4294967376", nullptr},
        {PJ_AF_UNSPEC, "10.0.0.1:80x", nullptr},
        {PJ_AF_UNSPEC, "[2001:db8::1", nullptr},
        {PJ_AF_UNSPEC, "[::1]:65536", nullptr},
        {PJ_AF_INET, "2001:db8::1", nullptr},
    };
    // Without brackets, a last group counts as a port only when eight groups stand before it:
    // 2001:db8::1:8080 is one address with port 0. The port 4294967376 is 2^32 + 80 and would pass
    // as 80 if it wrapped in 32 bits.
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        pj_sockaddr address;
        const pj_status_t status = pj_sockaddr_parse(each.family, 0, each.text, &address);
        EXPECT_EQ(status, each.expected ? PJ_SUCCESS : PJ_EINVAL);
        // After a failed parse there may be no address to print.
        if (each.expected && status == PJ_SUCCESS) {
            EXPECT_EQ(print(address, PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS), each.expected);
        }
    }
}

TEST(Sockaddr, PrintsOnlyWhatIsAskedFor)
{
    const pj_sockaddr address = parse("[fe80::1]:443");
    EXPECT_EQ(print(address, 0), "fe80::1");
    // Without brackets the port reads like one more group of the address.
    EXPECT_EQ(print(address, PJ_SOCKADDR_PRINT_PORT), "fe80::1:443");
    EXPECT_EQ(print(address, PJ_SOCKADDR_PRINT_BRACKETS), "[fe80::1]");
    EXPECT_EQ(print(pj_sockaddr{}, PJ_SOCKADDR_PRINT_PORT), "");
}

TEST(Sockaddr, RefusesTextsThatDoNotFit)
{
    const std::string long_text(5000, '1');
    uint8_t bytes[16];
    pj_sockaddr address;
    EXPECT_EQ(pj_inet_pton(PJ_AF_INET6, long_text, bytes), PJ_ENAMETOOLONG);
    EXPECT_EQ(pj_inet_addr(long_text), 0xFFFFFFFF);
    EXPECT_EQ(pj_sockaddr_init(PJ_AF_INET, &address, long_text, 1), PJ_EINVAL);
    EXPECT_EQ(pj_sockaddr_init(PJ_AF_INET6, &address, long_text, 1), PJ_ENAMETOOLONG);

    char small[40];
    EXPECT_EQ(pj_inet_ntop(PJ_AF_INET6, bytes, small, sizeof(small)), PJ_ETOOSMALL);
    EXPECT_STREQ(small, "");
}

TEST(Sockaddr, ReadsATextToItsEnd)
{
    using namespace std::string_view_literals;
    // The platform's calls would stop at the zero byte.
    for (const std::string_view text : {"10.0.0.1\0x"sv, "[::1\0x]:80"sv, "localhost\0x"sv}) {
        pj_sockaddr address;
        // The address part fails here with PJ_ERESOLVE, where a bad port in the table above gives
        // PJ_EINVAL.
        EXPECT_EQ(pj_sockaddr_parse(PJ_AF_UNSPEC, 0, text, &address), PJ_ERESOLVE) << text;
    }
}

TEST(Sockaddr, OrdersByFamilyAddressAndPort)
{
    const char* ascending[] = {"10.0.0.1:300", "10.0.0.2:2", "10.0.0.2:256", "[::1]:1", "[::2]:0"};
    for (size_t i = 0; i < std::size(ascending); ++i) {
        for (size_t j = 0; j < std::size(ascending); ++j) {
            const pj_sockaddr a = parse(ascending[i]);
            const pj_sockaddr b = parse(ascending[j]);
            const int order = pj_sockaddr_cmp(&a, &b);
            // Just the sign of the result counts. The loops take each pair both ways round, and
            // each address with itself.
            EXPECT_EQ((order > 0) - (order < 0), (i > j) - (i < j)) << ascending[i] << " " << ascending[j];
        }
    }
}

}  // namespace
