/// Derives the keys of group media.

#include <pjmedia/sfu_kdf.h>

#include <string_view>

#include <ko/callbacks.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjlib-util/wipe.h>

namespace {

// Derives one key from two secrets in two calls to the host's `derive_sfu_key` callback. The first
// call makes a salt from the first secret, the second makes the key from the second secret under
// that salt. The kind of key selects the two labels and the size that `key` must have.
constexpr char SENDER[] = "ko_sfu_kdf.c";
constexpr size_t SALT_SIZE = 32;

/// A secret becomes the salt under which the other one becomes the key.
struct key_kind {
    std::string_view salt_label;
    std::string_view key_label;
    size_t size;
};
// Looked up with the kind as index, so the rows must stay in the order of ko_sfu_key_kind.
constexpr key_kind KINDS[] = {
    {"trov auth salt", "trov auth key", KO_SFU_AUTH_KEY_SIZE},
    {"hbh srtcp salt", "hbh srtcp key", KO_SFU_SRTP_KEY_SIZE},
    {"hbh srtp salt", "hbh srtp key", KO_SFU_SRTP_KEY_SIZE},
};

pj_status_t derive(std::string_view label, std::span<const uint8_t, SALT_SIZE> salt, std::span<const uint8_t> input,
                   std::span<uint8_t> out)
{
    const foundation_callbacks* host = foundation_get_callbacks();
    const pj_status_t status = host->derive_sfu_key(salt.data(), salt.size(), input.data(), input.size(), label.data(),
                                                    label.size(), out.data(), out.size(), host->user_data);
    // Printing with %s needs a terminated label; the views in KINDS are over string literals,
    // which are.
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "KDF failed for %s", label.data());
    return status;
}

}  // namespace

pj_status_t ko_sfu_kdf(ko_sfu_key_kind kind, std::span<const uint8_t> first_secret,
                       std::span<const uint8_t> second_secret, std::span<uint8_t> key)
{
    if (first_secret.empty() || second_secret.empty() || key.size() != KINDS[kind].size ||
        !foundation_get_callbacks()->derive_sfu_key)
        return pj_invalid_arg();

    const uint8_t no_salt[SALT_SIZE] = {};
    uint8_t salt[SALT_SIZE];
    pj_status_t status = derive(KINDS[kind].salt_label, no_salt, first_secret, salt);
    if (status == PJ_SUCCESS)
        status = derive(KINDS[kind].key_label, salt, second_secret, key);
    // Wiped whether or not the second step ran or succeeded.
    pj_wipe(salt, sizeof(salt));
    // After a failed derivation the caller finds no partly written key.
    if (status != PJ_SUCCESS)
        pj_wipe(key.data(), key.size());
    return status;
}
