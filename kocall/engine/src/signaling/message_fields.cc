/// Fills in what several messages tell about this side.

#include "signaling/message_fields.h"

#include <algorithm>
#include <span>

#include <ko/callbacks.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>

#include "records/video_codecs.h"
#include "state/call_terms.h"

// Turns state of the call into pieces of signaling messages: key bytes, capabilities, a video
// description, candidate addresses and target devices. The functions keep nothing between calls;
// they read what the caller passes in and hand back a value or fill its buffer. Candidates go out
// through signaling_address_of(), and sockaddr_of() is the way back.
constexpr char SENDER[] = "ko_call_signaling";

pj_status_t generate_raw_e2e_keys(uint8_t (&key)[KO_E2E_KEY_SIZE])
{
    const foundation_callbacks* host = foundation_get_callbacks();
    // Without a random source in the host the key stays unwritten, so the status must be checked
    // before the key is used.
    return host->random_bytes ? host->random_bytes(key, sizeof key, host->user_data) : PJ_ENOTFOUND;
}

voip_capability fill_capability_field(const ko_call_participant& self, int32_t version)
{
    // This also catches the -1 that capability_version_of() gives for a device with unknown
    // abilities.
    if (version < 1 || !self.device.capability)
        return {};
    return voip_capabilities_serialize(*self.device.capability);
}

int32_t capability_version_of(const device_info& device)
{
    return device.capability ? device.capability->version : -1;
}

pj_status_t fill_video_description(const ko_call_ctx* ctx, const ko_call_participant& self, signaling_video_info* video)
{
    video->is_present = true;
    video->device_orientation = self.device.video_orientation;
    video->screen_width = self.device.screen_width;
    video->screen_height = self.device.screen_height;

    vid_codec_caps caps;
    caps.mask = ctx->media.codec_mask;
    std::ranges::copy(ctx->media.dec_priority, caps.priorities);
    const pj_status_t status = vid_codec_list_to_text(caps, true, video->vid_dec, sizeof video->vid_dec);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to generate video codec capability string");
    return status;
}

signaling_address signaling_address_of(const pj_sockaddr& address)
{
    signaling_address out;
    // An address of another family returns early, without its port.
    if (address.family == PJ_AF_INET)
        out.ipv4 = address.ipv4;
    else if (address.family == PJ_AF_INET6)
        std::ranges::copy(address.ipv6, out.ipv6);
    else
        return out;
    out.port = address.port;
    return out;
}

pj_sockaddr sockaddr_of(const signaling_address& address)
{
    pj_sockaddr out;
    // The signaling form carries no family, so a non-zero IPv4 decides: with ipv4 0 the result is
    // IPv6, even if those bytes are empty too.
    out.family = address.ipv4 != 0 ? PJ_AF_INET : PJ_AF_INET6;
    out.port = address.port;
    out.ipv4 = address.ipv4;
    if (out.family == PJ_AF_INET6)
        std::ranges::copy(address.ipv6, out.ipv6);
    return out;
}

void get_local_candidates(const ko_call_ctx* ctx, signaling_candidate_list* out)
{
    // Reset before the check, so that a disabled P2P yields an empty list and not an old count.
    out->count = 0;
    if (is_p2p_disabled(ctx))
        return;

    ko_candidate candidates[KO_MAX_CANDIDATES];
    for (const ko_candidate& candidate : std::span(candidates).first(get_own_candidates(ctx->media, candidates)))
        out->entries[out->count++] = {signaling_address_of(candidate.address), candidate.priority,
                                      candidate.is_port_predicting};
    PJ_LOG(3, SENDER, "get_local_candidates count: %d", out->count);
}

message_destinations devices_of(const ko_call_participant& participant, const ko_jid* except)
{
    message_destinations out;
    for (const device_info& device : std::span(participant.devices, participant.device_count)) {
        // With devices A, B, C and B as the exception, the result is A, C and count 2. Only
        // pointers are stored, so the JIDs must outlive the result.
        if (out.count < std::size(out.devices) && !ko_jid_equal(device.jid, except))
            out.devices[out.count++] = device.jid;
    }
    return out;
}
