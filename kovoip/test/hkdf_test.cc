/// Derived keys.

#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "hkdf.h"

namespace {

using bytes = std::vector<uint8_t>;

bytes from_hex(const std::string& text)
{
    // Two digits make a byte: "3cb2" gives 0x3c and 0xb2.
    bytes out;
    for (size_t i = 0; i < text.size(); i += 2)
        out.push_back(static_cast<uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
    return out;
}

/// The bytes `first` to `last`.
bytes range(int first, int last)
{
    bytes out;
    // The counter is an int because a uint8_t would wrap from 0xff to 0 and never get past a
    // `last` of 0xff.
    for (int value = first; value <= last; value++)
        out.push_back(static_cast<uint8_t>(value));
    return out;
}

}  // namespace

// The SHA-256 cases of RFC 5869, appendix A.
TEST(Hkdf, DerivesTheKeysOfTheRfc)
{
    const struct {
        bytes input, salt, info;
        std::string key;
    } cases[] = {
        {bytes(22, 0x0b), range(0x00, 0x0c), range(0xf0, 0xf9),
         "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865"},
        {range(0x00, 0x4f), range(0x60, 0xaf), range(0xb0, 0xff),
         "b11e398dc80327a1c8e7f78c596a49344f012eda2d4efad8a050cc4c19afa97c59045a99cac7827271cb41c65e590e09da3275600c2f"
         "09b8367793a9aca3db71cc30c58179ec3e87c14c01d5c1f3434f1d87"},
        {bytes(22, 0x0b),
         {},
         {},
         "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8"},
    };
    // The rows hold salt before info, but the function takes info before salt.
    for (const auto& test : cases) {
        // The length asked for follows from the expected text: 84 digits make 42 bytes.
        bytes key(test.key.size() / 2);
        ASSERT_TRUE(hkdf_sha256(test.input, test.info, test.salt, key));
        EXPECT_EQ(key, from_hex(test.key));
    }

    // HKDF numbers its blocks with one byte, so SHA-256 yields at most 255 * 32 = 8160 bytes. The
    // same buffer is input and output here.
    bytes longest(8160);
    EXPECT_TRUE(hkdf_sha256(longest, {}, {}, longest));
    bytes too_long(8161);
    EXPECT_FALSE(hkdf_sha256(too_long, {}, {}, too_long));
}

static void exit_while_threads_derive()
{
    // The threads never stop and are never joined, so exit() runs its cleanup while they still
    // derive.
    for (int i = 0; i < 4; i++)
        std::thread([] {
            for (bytes key(32);;)
                hkdf_sha256(key, {}, {}, key);
        }).detach();
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    std::exit(0);
}

TEST(Hkdf, TheProcessMayEndMeanwhile)
{
    // Whether a thread is caught at a bad moment is chance, hence the repeats, each in a child
    // process.
    for (int i = 0; i < 20; i++)
        ASSERT_EXIT(exit_while_threads_derive(), testing::ExitedWithCode(0), "");
}
