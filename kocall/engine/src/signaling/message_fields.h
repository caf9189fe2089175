#pragma once

/// What several messages tell about this side. Under the stream mutex.

#include <ko/call_ctx.h>

/// The call's end-to-end keys are this long.
pj_status_t generate_raw_e2e_keys(uint8_t (&key)[KO_E2E_KEY_SIZE]);

/// The own abilities, for a receiver that knows abilities of that version.
voip_capability fill_capability_field(const ko_call_participant& self, int32_t version);
/// That of a device whose abilities are known; -1: they are not.
int32_t capability_version_of(const device_info& device);

/// How this device is held, its screen, and the video codecs of the call.
pj_status_t fill_video_description(const ko_call_ctx* ctx, const ko_call_participant& self,
                                   signaling_video_info* video);

/// None when direct paths are not allowed.
void get_local_candidates(const ko_call_ctx* ctx, signaling_candidate_list* out);
signaling_address signaling_address_of(const pj_sockaddr& address);
pj_sockaddr sockaddr_of(const signaling_address& address);

/// Devices of a participant that a message goes to, in place of one target.
struct message_destinations {
    const ko_jid* devices[KO_MAX_PARTICIPANT_DEVICES] = {};
    size_t count = 0;
};
/// All devices, but for the one that may be left out.
message_destinations devices_of(const ko_call_participant& participant, const ko_jid* except = nullptr);
