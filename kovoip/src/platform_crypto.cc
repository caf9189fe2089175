/// Gives the engine random bytes and derived keys.

#include "platform_crypto.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

#include <pj/status.h>
#include <pjlib-util/wipe.h>

#include "binding_state.h"
#include "hkdf.h"

namespace {

// Implements the table of callbacks through which the engine gets random bytes, SRTP keys and
// SSRCs. Both derivations go through hkdf_sha256 and fill the caller's output only after it has
// succeeded.
std::span<const uint8_t> bytes_of(std::string_view text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string own_device()
{
    const std::lock_guard lock(binding_state().settings_mutex);
    // Returns a copy, so a later init can change the string while a derivation still reads this
    // one.
    return binding_state().init_string;
}

pj_status_t platform_random_bytes(void* buffer, size_t length, void*)
{
    if (!buffer)
        return pj_invalid_arg();
    // A request for nothing is an error, not an empty success.
    if (length == 0)
        return PJ_EUNKNOWN;
    arc4random_buf(buffer, length);
    return PJ_SUCCESS;
}

/// Without `info` the keys are this device's own.
pj_status_t get_e2e_keys_from_random_bytes_v2(const uint8_t* raw_key, int32_t raw_key_length, foundation_srtp_keys* out,
                                              void*, const char* info)
{
    constexpr int32_t E2E_LENGTH = 30;
    constexpr int32_t P2P_LENGTH = 16;
    if (!raw_key || raw_key_length < 0 || !out)
        return pj_invalid_arg();

    // Only null selects the own device; an empty `info` is used as it is.
    const std::string device = info ? info : own_device();
    uint8_t keys[E2E_LENGTH + P2P_LENGTH];
    // One run yields 46 bytes: 0 to 29 become the end-to-end key, 30 to 45 the other. The order of
    // the copies below is therefore part of the result.
    const bool derived = hkdf_sha256({raw_key, static_cast<size_t>(raw_key_length)}, bytes_of(device), {}, keys);
    if (derived) {
        std::copy_n(keys, E2E_LENGTH, out->e2e_key);
        out->e2e_key_length = E2E_LENGTH;
        std::copy_n(keys + E2E_LENGTH, P2P_LENGTH, out->p2p_key);
        out->p2p_key_length = P2P_LENGTH;
    }
    // Runs after a failure too, so no key bytes stay on the stack.
    pj_wipe(keys, sizeof keys);
    return derived ? PJ_SUCCESS : PJ_EUNKNOWN;
}

pj_status_t get_secure_ssrc(const char* call_id, const char* label, foundation_ssrc_kind kind, void*, uint32_t* out)
{
    if (!call_id || !label || !out)
        return pj_invalid_arg();
    // The kind's own bytes are the salt, so one call and label give a different number for each
    // kind, and the same one whenever they are asked again.
    const auto salt = std::bit_cast<std::array<uint8_t, sizeof kind>>(kind);
    std::array<uint8_t, sizeof *out> ssrc;
    if (!hkdf_sha256(bytes_of(call_id), bytes_of(label), salt, ssrc))
        return PJ_EUNKNOWN;
    *out = std::bit_cast<uint32_t>(ssrc);
    return PJ_SUCCESS;
}

}  // namespace

const foundation_callbacks CRYPTO_CALLBACKS = {
    .random_bytes = platform_random_bytes,
    .derive_srtp_keys = get_e2e_keys_from_random_bytes_v2,
    .derive_ssrc = get_secure_ssrc,
};
