#pragma once

/// Keys between this client and the server of a group call.

#include <span>

#include <pj/types.h>

enum ko_sfu_key_kind : uint8_t {
    KO_SFU_KEY_TROV_AUTH = 0,  ///< authenticates media-control messages
    KO_SFU_KEY_HBH_SRTCP = 1,
    KO_SFU_KEY_HBH_SRTP = 2,
};

constexpr size_t KO_SFU_AUTH_KEY_SIZE = 32;
constexpr size_t KO_SFU_SRTP_KEY_SIZE = 30;  ///< master key and salt

/// Makes a key from the two secrets that the service gives to both ends. `key` has exactly the size of its kind, and is
/// cleared on failure. PJ_EINVAL when a secret is empty, and when the host derives no such keys.
pj_status_t ko_sfu_kdf(ko_sfu_key_kind kind, std::span<const uint8_t> first_secret,
                       std::span<const uint8_t> second_secret, std::span<uint8_t> key);
