#pragma once

/// What is known of a participant's devices: their streams' identifiers and abilities. Under the stream mutex.

#include <ko/call_ctx.h>

pj_status_t call_generate_device_ssrc(device_info* device, const char* call_id);
/// For every device of the participant.
pj_status_t call_generate_device_ssrcs_for_participant(ko_call_participant* participant, const char* call_id);

/// Takes what group information tells of a device. PJ_EIGNORED when the participant has no such device. A participant
/// with one device takes the new one in its place when `may_replace_device` is set.
pj_status_t call_fill_participant_from_device(ko_call_ctx* ctx, ko_call_participant* participant,
                                              const group_device_info& update, bool may_replace_device);
/// A peer is connected: makes the device through which it takes part the participant's own.
pj_status_t call_determine_group_call_connected_device(ko_call_participant* participant,
                                                       const group_participant_info& info);
/// The participant takes part through that device of its own.
void participant_set_device(ko_call_participant* participant, const device_info& device);
void call_update_participant_device_capabilities(bool is_self, device_info* device, const voip_capability& capability);

/// The other way: what others are to be told of the participant's own device.
void call_fill_group_device_codec_info(const ko_call_participant& participant, bool with_capability, bool with_decoders,
                                       group_device_info* out);

/// Takes the codecs that a device can decode; an empty text means VP8.
void set_vid_dec_capability_str(device_info* device, std::string_view text);

/// Whose device sends streams with that SSRC.
device_info* find_device_by_ssrc(const ko_call_ctx* ctx, uint32_t ssrc);
