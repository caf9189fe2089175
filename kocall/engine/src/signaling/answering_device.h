#pragma once

/// The device with which the other side takes part: which one it is, and what its messages tell of it. Under the stream
/// mutex. message_handlers.h has the steps that other handlers share.

#include <ko/call_ctx.h>

struct offer_destination;

/// The device, when this side called it; else none.
device_info* find_called_device(ko_call_participant* peer, const ko_jid* device);
/// What the offer held for that device; none when it did not go there.
offer_destination* find_offer_destination(ko_call_participant* peer, const ko_jid* device);

/// The call goes on with the rates that both sides know. PJ_EINVAL when there is none: another device may still answer.
pj_status_t handle_peer_audio_caps(ko_call_ctx* ctx, uint32_t rates);
void handle_peer_video_params(ko_call_ctx* ctx, device_info* device, const signaling_video_info& video);
/// The call goes on with the video codecs that the device knows too.
void apply_peer_video_params(ko_call_ctx* ctx, const device_info& device);
