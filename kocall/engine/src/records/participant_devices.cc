/// The devices of participants: their streams' identifiers, abilities and keys.

#include "records/participant_devices.h"

#include <algorithm>
#include <cstring>
#include <string>

#include <ko/callbacks.h>
#include <ko/ids.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

#include "records/video_codecs.h"
#include "state/group_call.h"

namespace {

// Keeps what is known of each participant's devices: stream identifiers derived through the host,
// capabilities and video decoders. A participant has a list of devices and, apart from it, one
// active device that is a copy by value, so a change to one doesn't reach the other. Group updates
// fill a device that is already known or replace the active one of a participant without a list;
// once a participant is connected, the matching list entry becomes the active device. A device
// needs its JID first, since names, identifiers and log lines are made from it.
constexpr char SENDER[] = "ko_call";

/// For log lines.
std::string redacted(const ko_jid* jid)
{
    return std::string(ko_jid_get_redacted(jid));
}

// ---- SSRCs ----

/// Which streams are derived for a source, in the order of ko_ssrc_set, and their names in the log.
struct ssrc_kinds {
    const char* media;
    foundation_ssrc_kind kinds[3];
};
// The order has to be media, FEC, NACK, as the results are stored in ko_ssrc_set by position.
constexpr ssrc_kinds AUDIO = {"audio", {FOUNDATION_SSRC_AUDIO, FOUNDATION_SSRC_AUDIO_FEC, FOUNDATION_SSRC_AUDIO_NACK}};
constexpr ssrc_kinds VIDEO = {"video", {FOUNDATION_SSRC_VIDEO, FOUNDATION_SSRC_VIDEO_FEC, FOUNDATION_SSRC_VIDEO_NACK}};
// Indexed like the kinds above: a failure at index 1 for video is logged as "video_fec_ssrc".
constexpr const char* STREAM_NAMES[] = {"", "_fec", "_oob_nack"};

// Asks the host for the three identifiers of one source. `out` is written only when all three have
// succeeded, so a failure leaves the earlier set whole.
pj_status_t generate_ssrcs(const ko_jid* device, const std::string& label, const char* call_id, const ssrc_kinds& kinds,
                           ko_ssrc_set* out)
{
    const foundation_callbacks* host = foundation_get_callbacks();
    if (!host->derive_ssrc) {
        PJ_LOG(3, SENDER, "call_generate_ssrc_for_participant failed: get_secure_ssrc callback not set");
        return PJ_ENOTREADY;
    }
    uint32_t ssrcs[3] = {};
    for (size_t i = 0; i < std::size(ssrcs); i++) {
        const pj_status_t status =
            host->derive_ssrc(call_id, label.c_str(), kinds.kinds[i], host->user_data, &ssrcs[i]);
        if (status != PJ_SUCCESS) {
            PJ_LOG(3, SENDER, "call_generate_ssrc_for_participant failed: failed generate %s%s_ssrc", kinds.media,
                   STREAM_NAMES[i]);
            return status;
        }
    }
    *out = {ssrcs[0], ssrcs[1], ssrcs[2]};
    PJ_LOG(4, SENDER, "call_generate_ssrc_for_participant: %s's %s stream, ssrcs: [0x%X, 0x%X, 0x%X]",
           redacted(device).c_str(), kinds.media, out->media, out->fec, out->nack);
    return PJ_SUCCESS;
}

// ---- devices ----

/// The participant takes part through that device: its name follows.
void name_after_device(ko_call_participant* participant)
{
    // A reference to the array, not a pointer, so that sizeof below gives the size of the whole
    // field.
    char(&name)[KO_JID_TEXT_SIZE] = participant->info.device_raw_jid;
    pj_strncpy_status(name, sizeof name, participant->device.jid->raw_text.ptr);
    // Made from the name just stored, so it has to come second.
    pj_strncpy_status(participant->log_text, sizeof participant->log_text, ko_jid_short_for_log(name));
}

// Takes over only what the update carries: a platform of zero or a capability version of zero
// leaves the known value alone.
void fill_device(device_info* device, const group_device_info& update, bool is_self)
{
    if (update.platform)
        device->platform = update.platform;
    if (update.capability.version > 0)
        call_update_participant_device_capabilities(is_self, device, update.capability);
    // For our own device the peer's decoder list is of no use here; its capabilities are likewise
    // skipped, inside the call above.
    if (!is_self) {
        // The field may be filled to its last byte without a terminator, so the length is bounded
        // by its size. An empty list is taken as VP8.
        set_vid_dec_capability_str(device, {update.vid_dec, strnlen(update.vid_dec, sizeof update.vid_dec)});
        PJ_LOG(4, SENDER, "Gcall_codec_nego: Device %s with vid_dec_cap_str %s added based on group info",
               redacted(device->jid).c_str(), device->vid_dec);
    }
}

}  // namespace

// ---- SSRCs ----

pj_status_t call_generate_device_ssrc(device_info* device, const char* call_id)
{
    if (!device || !device->jid || !call_id)
        return pj_invalid_arg(PJ_EBUG);
    // The JID text is the label from which the host derives the identifiers, so a device whose JID
    // changes needs new ones.
    const std::string label(pj_str_view(device->jid->raw_text));
    if (const pj_status_t status = generate_ssrcs(device->jid, label, call_id, AUDIO, &device->ssrcs.audio);
        status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "call_generate_device_ssrc: Error generating audio ssrc: %d", status);
        return status;
    }
    for (int i = 0; i < KO_VIDEO_STREAMS; i++) {
        // The first video stream uses the plain label, as audio does, and differs from it only by
        // kind. Later ones get their index: for label "a", stream 1 is derived from "a_1".
        const std::string stream_label = i == 0 ? label : label + "_" + std::to_string(i);
        const pj_status_t status = generate_ssrcs(device->jid, stream_label, call_id, VIDEO, &device->ssrcs.video[i]);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "call_generate_device_ssrc: Error generating video ssrc: %d", status);
            return status;
        }
    }
    return PJ_SUCCESS;
}

// Derives identifiers for every listed device, stopping at the first failure; devices handled
// before it keep their new ones.
pj_status_t call_generate_device_ssrcs_for_participant(ko_call_participant* participant, const char* call_id)
{
    PJ_LOG(4, SENDER, "call_generate_device_ssrcs_for_participant %s with device_count: %zu", participant->log_text,
           participant->device_count);
    for (size_t i = 0; i < participant->device_count; i++) {
        if (const pj_status_t status = call_generate_device_ssrc(&participant->devices[i], call_id);
            status != PJ_SUCCESS)
            return status;
    }
    // Without a list the active device is the only one there is.
    if (participant->device_count == 0)
        return call_generate_device_ssrc(&participant->device, call_id);
    participant->device.ssrcs = participant->devices[0].ssrcs;  // until another one answers, it is that one
    return PJ_SUCCESS;
}

// Looks through the list of each participant before its active device. The active one may carry
// the same identifiers as its list entry, and then the list entry is returned. The pointer leads
// into the participant's own record.
device_info* find_device_by_ssrc(const ko_call_ctx* ctx, uint32_t ssrc)
{
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        for (size_t i = 0; i < participant->device_count; i++) {
            if (device_owns_ssrc(participant->devices[i], ssrc))
                return &participant->devices[i];
        }
        if (device_owns_ssrc(participant->device, ssrc))
            return &participant->device;
    }
    PJ_LOG(2, SENDER, "Could not find device with ssrc %x", ssrc);
    return nullptr;
}

// ---- what messages tell of devices ----

pj_status_t call_fill_participant_from_device(ko_call_ctx* ctx, ko_call_participant* participant,
                                              const group_device_info& update, bool may_replace_device)
{
    if (update.error_code) {
        PJ_LOG(4, SENDER, "call_fill_participant_from_device skip device with error code");
        return PJ_EIGNORED;
    }
    const bool is_self = participant->info.is_self;
    device_info* device = participant_find_device(participant, update.jid);
    // What the lookup finds counts only if its JID equals that of the update; otherwise the device
    // is treated as unknown.
    if (device && ko_jid_equal(device->jid, update.jid)) {
        fill_device(device, update, is_self);
        return PJ_SUCCESS;
    }
    // An unknown device is taken in only when there is no list and the caller allows replacement.
    // Otherwise PJ_EIGNORED tells that nothing was changed.
    if (participant->device_count || !may_replace_device)
        return PJ_EIGNORED;

    PJ_LOG(3, SENDER, "call_fill_participant_from_device override active device info for single connected device: %s",
           redacted(update.jid).c_str());
    // Cloned into the group call's pool, because the update's JID belongs to the message. The
    // steps after it all read the new JID, so it has to be in place first.
    if (const pj_status_t status = ko_jid_clone(ctx->group_call->pool, &participant->device.jid, update.jid);
        status != PJ_SUCCESS)
        return status;
    name_after_device(participant);
    fill_device(&participant->device, update, is_self);
    // The old identifiers belonged to the replaced JID. If this fails, the new device stays in
    // place and the caller gets the error.
    const pj_status_t status = call_generate_device_ssrc(&participant->device, ctx->identities.call_id);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "call_fill_participant_from_device failed to create device ssrc: %d", status);
    return status;
}

// Makes the device that a connected participant uses its active one. The first device of the info
// is taken as the connected one, so it must exist and carry no error.
pj_status_t call_determine_group_call_connected_device(ko_call_participant* participant,
                                                       const group_participant_info& info)
{
    if (!participant || info.error_code || info.state != kParticipantStateConnected)
        return pj_invalid_arg();
    // With no list there is nothing to choose from, and the active device stays.
    if (!participant->device_count)
        return PJ_SUCCESS;
    if (info.device_count == 0 || info.devices[0].error_code)
        return pj_invalid_arg();

    const device_info* device = participant_find_device(participant, info.devices[0].jid);
    if (!device) {
        PJ_LOG(1, SENDER, "call_determine_group_call_connected_device device not found: %s",
               redacted(info.devices[0].jid).c_str());
        return PJ_EINVAL;
    }
    // A copy, so that the values added below don't change the list entry.
    device_info connected = *device;
    // If another device was active, its orientation and screen size don't apply to this one, and
    // the values from the list entry stand.
    if (ko_jid_equal(participant->device.jid, device->jid)) {
        // The device's own messages told these, and nothing else does.
        connected.video_orientation = participant->device.video_orientation;
        connected.screen_width = participant->device.screen_width;
        connected.screen_height = participant->device.screen_height;
    }
    participant_set_device(participant, connected);
    return PJ_SUCCESS;
}

// Copies the struct but not the JID it points to, so that JID must live as long as the participant
// uses it.
void participant_set_device(ko_call_participant* participant, const device_info& device)
{
    participant->device = device;
    name_after_device(participant);
}

// Stores a peer's capabilities both as read and in raw form; the raw form serves to recognise a
// repeated update.
void call_update_participant_device_capabilities(bool is_self, device_info* device, const voip_capability& capability)
{
    if (!device || !device->jid) {
        PJ_LOG(3, SENDER, "call_update_participant_device_capabilities: device_info or jid is NULL");
        return;
    }
    if (is_self)
        return;

    if (capability.version > 0 && capability.length > 0) {
        const voip_capability& before = device->raw_capability;
        // The lengths are compared before the masks, so memcmp covers the same number of bytes in
        // both.
        if (device->capability && before.version == capability.version && before.length == capability.length &&
            std::memcmp(before.bit_mask, capability.bit_mask, capability.length) == 0) {
            PJ_LOG(4, SENDER, "call_update_participant_device_capabilities: %s, no change detected.",
                   redacted(device->jid).c_str());
            return;
        }
        ko_voip_capability read;
        // Cleared before reading, so that unreadable data leaves nothing of the old state and
        // falls through to the defaults below.
        device->capability.reset();
        device->raw_capability = {};
        if (voip_capabilities_deserialize(&read, capability)) {
            device->capability = read;
            device->raw_capability = capability;
            PJ_LOG(4, SENDER, "call_update_participant_device_capabilities: %s, version %d, len %d",
                   redacted(device->jid).c_str(), read.version, capability.length);
            return;
        }
    }
    // An update without a usable version or mask doesn't displace what is known. After version 1
    // has been read, an update with version 0 ends here and version 1 stays.
    if (device->capability)
        return;
    PJ_LOG(4, SENDER,
           "call_update_participant_device_capabilities: %s, version %d, fallback to the default capabilities",
           redacted(device->jid).c_str(), capability.version);
    // The raw form isn't set along with the defaults, so a later update with a real mask differs
    // from it and is read.
    device->capability.emplace();
}

// The way back: writes what is known of the active device into an outgoing record. What wasn't
// asked for or isn't known leaves `out` as it was.
void call_fill_group_device_codec_info(const ko_call_participant& participant, bool with_capability, bool with_decoders,
                                       group_device_info* out)
{
    const device_info& device = participant.device;
    if (with_decoders && device.vid_dec[0]) {
        // Copies the whole array with its terminator, so the target must be at least as large.
        std::ranges::copy(device.vid_dec, out->vid_dec);
        PJ_LOG(4, SENDER, "Gcall_codec_nego: Filling participant's vid_dec as %s", out->vid_dec);
    }
    if (with_capability && device.capability)
        out->capability = voip_capabilities_serialize(*device.capability);
}

// Keeps the decoder list as text and as a mask that is derived from it; both have to be set
// together, here.
void set_vid_dec_capability_str(device_info* device, std::string_view text)
{
    // The same list again changes nothing, so parsing and logging are spared.
    if (device->vid_dec[0] && text == device->vid_dec)
        return;
    // The view need not be terminated, hence the temporary string.
    pj_strncpy_status(device->vid_dec, sizeof device->vid_dec, text.empty() ? "VP8" : std::string(text).c_str());

    vid_codec_caps caps;
    // Parses the stored text rather than the argument, so the mask reflects what fitted into the
    // field. If parsing fails, the text stays as received and only the mask falls back to VP8.
    if (vid_codec_list_parse(device->vid_dec, &caps) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER,
               "Gcall_codec_nego: set_vid_dec_capability_str dec_mask to VP8 since converting vid_dec_cap_str %s to "
               "bitmask failed",
               device->vid_dec);
        caps.mask = KO_VIDEO_CODEC_VP8;
    }
    device->vid_dec_mask = caps.mask;
    PJ_LOG(4, SENDER, "Gcall_codec_nego: Setting Peer %s vid_dec to %s", redacted(device->jid).c_str(),
           device->vid_dec);
}
