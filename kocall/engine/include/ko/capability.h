#pragma once

/// What a device of a participant is able to do.

#include <pj/types.h>

struct ko_app_settings;
struct ko_call_ctx;
struct ko_voip_params;

constexpr size_t KO_CAPABILITY_MASK_SIZE = 64;

/// One bit for each ability: bit k is bit k % 8 of byte k / 8.
struct ko_voip_capability {
    int32_t version = -1;  ///< highest version of abilities that the device knows; -1: none
    uint8_t mask[KO_CAPABILITY_MASK_SIZE] = {};
};

/// The same as messages carry it: the version in one byte, then, from that version down, masks with their lengths in
/// front. So an older client finds one that it knows.
struct voip_capability {
    int32_t version = -1;
    int32_t length = 0;  ///< bytes in use
    uint8_t bit_mask[KO_CAPABILITY_MASK_SIZE] = {};
};

/// This engine's own; the application's settings allow some of them.
ko_voip_capability voip_capabilities_of_self(const ko_app_settings& settings);

/// Without abilities to tell, the version is -1 and there are no bytes.
voip_capability voip_capabilities_serialize(const ko_voip_capability& capability);
/// Reads the newest masks that this engine knows. False, and `out` unchanged, when there are none.
bool voip_capabilities_deserialize(ko_voip_capability* out, const voip_capability& message);

// ---- parameters that everybody in the call can follow; under the stream mutex ----

/// Adds what the participants make possible or necessary.
void pjmedia_voip_capabilities_set_voip_params_from_capability(const ko_call_ctx* ctx, ko_voip_params* params);
/// Takes back what a participant is not able to do, and notes in the records of the peers what they are able to.
void pjmedia_voip_capabilities_reset_voip_params_if_no_capability(ko_call_ctx* ctx, ko_voip_params* params);
