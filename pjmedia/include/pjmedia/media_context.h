#pragma once

/// What media code knows beyond one call: the media endpoint, the networks of both sides, and how fast the last call
/// went. It changes under the engine's mutexes.

#include <ko/system_context.h>

struct pjmedia_endpt;

/// Empties it. Only while there is no endpoint.
void ko_global_media_context_reset();

void ko_global_media_context_set_network_medium(ko_network_medium medium);
void ko_global_media_context_set_mtu(int32_t mtu);
ko_network_medium ko_global_media_context_get_network_medium();
int32_t ko_global_media_context_get_mtu();
/// This side's network changed.
void ko_global_media_context_inc_network_changes();

// A call tells how fast it went, so that the next one to the same peer begins well.

/// At the end of an active call between two.
void ko_global_media_context_update_last_active_call_info(ko_system_context* context, const pj_timestamp& now);
/// When the video of such a call is turned off.
void ko_global_media_context_update_last_active_video_segment(ko_system_context* context, const pj_timestamp& now);
/// At the end of any call.
void ko_global_media_context_update_last_probing_info(ko_system_context* context, const pj_timestamp& now);
