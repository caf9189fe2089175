#pragma once

/// The cryptographic services that the host application provides.
///
/// The host sets the table once, before the first call; whoever needs a service tests that it is there. Services are
/// called from any thread, several at a time.

#include <pj/types.h>

/// Keys that are derived from a call's raw key. Wiped at the end of its life.
struct foundation_srtp_keys {
    uint8_t e2e_key[256] = {};  ///< end-to-end SRTP: key and salt
    int32_t e2e_key_length = 0;
    uint8_t p2p_key[32] = {};
    int32_t p2p_key_length = 0;

    ~foundation_srtp_keys();
};

/// Which stream identifier is derived.
enum foundation_ssrc_kind : int32_t {
    FOUNDATION_SSRC_AUDIO = 0,
    FOUNDATION_SSRC_AUDIO_FEC = 1,
    FOUNDATION_SSRC_VIDEO = 2,
    FOUNDATION_SSRC_VIDEO_FEC = 3,
    FOUNDATION_SSRC_AUDIO_NACK = 4,  ///< out-of-band retransmissions
    FOUNDATION_SSRC_VIDEO_NACK = 5,
};

/// Every service gets the table's user data, and returns 0 on success.
struct foundation_callbacks {
    pj_status_t (*random_bytes)(void* buffer, size_t length, void* user_data) = nullptr;

    /// `info` names the participant device that the keys belong to.
    pj_status_t (*derive_srtp_keys)(const uint8_t* raw_key, int32_t raw_key_length, foundation_srtp_keys* out,
                                    void* user_data, const char* info) = nullptr;

    /// The identifier of one stream of the device that `label` names, in the call `call_id`.
    pj_status_t (*derive_ssrc)(const char* call_id, const char* label, foundation_ssrc_kind kind, void* user_data,
                               uint32_t* out) = nullptr;

    pj_status_t (*hmac_sha256)(const uint8_t* data, size_t length, const uint8_t* key, size_t key_length,
                               uint8_t digest[32], void* user_data) = nullptr;

    /// Keys between the participant and the group call's server.
    pj_status_t (*derive_sfu_key)(const uint8_t* salt, size_t salt_length, const uint8_t* input, size_t input_length,
                                  const char* label, size_t label_length, uint8_t* out, size_t out_length,
                                  void* user_data) = nullptr;

    void* user_data = nullptr;
};

/// Copies the table.
pj_status_t foundation_set_callbacks(const foundation_callbacks* callbacks);
/// Never none; without a host all services are empty.
const foundation_callbacks* foundation_get_callbacks();
