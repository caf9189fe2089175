/// Digests and checksums, against published values.

#include <cstdio>
#include <string>

#include <gtest/gtest.h>
#include <pjlib-util/crc16.h>
#include <pjlib-util/crc32.h>
#include <pjlib-util/hmac_sha1.h>

namespace {

// Compares SHA-1, HMAC-SHA1 and two CRCs with published results, and looks into a finished HMAC
// context for remains of the key. Digests are turned into lowercase hex so that they compare with
// the published text. Input is fed in pieces for SHA-1 and the CRCs, since the split must not
// change the result.
std::string hex(const uint8_t (&digest)[PJ_SHA1_DIGEST_SIZE])
{
    std::string text;
    for (const uint8_t byte : digest) {
        char digits[3];
        // The two digits keep leading zeros, so the byte 7 becomes "07" and the text always has
        // two characters a byte.
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    return text;
}

}  // namespace

TEST(Digests, Sha1OfPublishedMessages)
{
    // The third message has 56 bytes, which leaves no room for the length in its block, so the
    // padding needs a second one.
    const struct {
        std::string message;
        const char* digest;
    } cases[] = {
        {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
        {std::string(1'000'000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
    };
    for (const auto& each : cases) {
        pj_sha1_context context;
        pj_sha1_init(&context);
        // In two updates, the second of which starts inside a block.
        const size_t half = each.message.size() / 2;
        // For the empty message both updates get nothing. For the million letters the first takes
        // 500,000 bytes and leaves 32 in the unfinished block.
        pj_sha1_update(&context, each.message.data(), half);
        pj_sha1_update(&context, each.message.data() + half, each.message.size() - half);
        uint8_t digest[PJ_SHA1_DIGEST_SIZE];
        pj_sha1_final(&context, digest);
        EXPECT_EQ(hex(digest), each.digest);
    }
}

/// The cases of RFC 2202.
TEST(Digests, HmacSha1OfPublishedMessages)
{
    // The last key has 80 bytes, more than a block of 64, so HMAC uses its hash instead.
    const struct {
        std::string key;
        std::string message;
        const char* digest;
    } cases[] = {
        {std::string(20, '\x0b'), "Hi There", "b617318655057264e28bc0b6fb378c8ef146be00"},
        {"Jefe", "what do ya want for nothing?", "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
        {std::string(20, '\xaa'), std::string(50, '\xdd'), "125d7342b9ac11cd91a39af48aa17b4f63f175d3"},
        {std::string(80, '\xaa'), "Test Using Larger Than Block-Size Key - Hash Key First",
         "aa4ae5e15272d00e95705637ce8a3b55ed402112"},
    };
    for (const auto& each : cases) {
        uint8_t digest[PJ_SHA1_DIGEST_SIZE];
        pj_hmac_sha1(each.message.data(), each.message.size(), each.key.data(), each.key.size(), digest);
        EXPECT_EQ(hex(digest), each.digest);
    }
}

TEST(Digests, HmacSha1LeavesNoKeyBehind)
{
    pj_hmac_sha1_context context;
    uint8_t digest[PJ_SHA1_DIGEST_SIZE];
    pj_hmac_sha1_init(&context, "key", 3);
    pj_hmac_sha1_final(&context, digest);
    const auto* bytes = reinterpret_cast<const char*>(&context);
    // Compares the object's whole memory, not just the fields. The explicit sizes are needed
    // because a zero byte would otherwise end the strings.
    EXPECT_EQ(std::string(bytes, sizeof context), std::string(sizeof context, '\0'));
}

TEST(Digests, CrcsHaveTheirPublishedCheckValues)
{
    EXPECT_EQ(pj_crc32_calc("", 0), 0u);
    EXPECT_EQ(pj_crc32_calc("123456789", 9), 0xCBF43926);
    pj_crc32_context context;
    pj_crc32_init(&context);
    pj_crc32_update(&context, "1234", 4);
    // The update returns the checksum of everything so far, here of "123456789" in two pieces.
    EXPECT_EQ(pj_crc32_update(&context, "56789", 5), 0xCBF43926);

    // Starts at 1, so the check value below comes out only if the initialization really clears it.
    uint16_t state = 1;
    EXPECT_EQ(crc16_ccitt_init(&state), 0);
    crc16_ccitt_update(&state, "1234", 4);
    crc16_ccitt_update(&state, "56789", 5);
    EXPECT_EQ(state, 0x31C3);
}
