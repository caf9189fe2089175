/// Keys of group media.

#include <string>

#include <gtest/gtest.h>

#include <ko/callbacks.h>
#include <pj/status.h>
#include <pjmedia/sfu_kdf.h>

namespace {

/// Tells in the key what it was made of: the label, the salt's first byte and the input's length.
pj_status_t describe(const uint8_t* salt, size_t salt_length, const uint8_t*, size_t input_length, const char* label,
                     size_t label_length, uint8_t* out, size_t out_length, void*)
{
    EXPECT_EQ(salt_length, 32u);
    std::string text(label, label_length);
    text += salt[0] == 0 ? "/0" : std::string("/") + static_cast<char>(salt[0]);
    text += "/" + std::to_string(input_length);
    // Fills the rest with zero bytes, which end the string for the comparison with the expected
    // text.
    text.resize(out_length);
    std::copy(text.begin(), text.end(), out);
    return PJ_SUCCESS;
}

}  // namespace

// Derivation takes two calls to the host: the first secret with a salt of zeros makes a 32-byte
// salt, and that salts the second secret. In "trov auth key/t/16" the t is the first letter of the
// label written into that salt, and 16 is the length of the second secret.
TEST(SfuKdf, FirstSecretSaltsTheSecond)
{
    const uint8_t first[14] = {};
    const uint8_t second[16] = {};
    uint8_t key[32];
    EXPECT_EQ(ko_sfu_kdf(KO_SFU_KEY_TROV_AUTH, first, second, key), PJ_EINVAL);  // without a host

    foundation_callbacks host;
    host.derive_sfu_key = describe;
    foundation_set_callbacks(&host);
    const struct {
        ko_sfu_key_kind kind;
        size_t size;
        const char* text;
    } cases[] = {
        {KO_SFU_KEY_TROV_AUTH, 32, "trov auth key/t/16"},
        {KO_SFU_KEY_HBH_SRTCP, 30, "hbh srtcp key/h/16"},
        {KO_SFU_KEY_HBH_SRTP, 30, "hbh srtp key/h/16"},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(ko_sfu_kdf(c.kind, first, second, {key, c.size}), PJ_SUCCESS) << c.text;
        EXPECT_STREQ(reinterpret_cast<const char*>(key), c.text);
        // Each kind has one exact size; a single byte less is refused.
        EXPECT_EQ(ko_sfu_kdf(c.kind, first, second, {key, c.size - 1}), PJ_EINVAL) << c.text;
        EXPECT_EQ(ko_sfu_kdf(c.kind, {}, second, {key, c.size}), PJ_EINVAL) << c.text;
    }
    // The callbacks outlive the test, so an empty set is put back; the check without a host relies
    // on none being there.
    const foundation_callbacks none;
    foundation_set_callbacks(&none);
}
