#pragma once

/// Shares the bandwidth of a group call among the streams of its participants.

#include <pj/types.h>

struct ko_system_context;
struct ko_trov_sfu_bitrate_controller;

/// The server has just taken over the sharing: the time after which this client does it again begins anew.
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller* controller);

// ---- steps of the sharing, under the stream mutex ----

/// This client shares the bandwidth out. `direct`: the streams follow at once, not with an event.
pj_status_t ko_trov_sfu_compute_bwa(ko_system_context* context, bool direct);
/// The server does. When it has been silent for too long, this client takes over.
pj_status_t ko_trov_sfu_check_server_bwa_fallback(ko_system_context* context);
/// What the own voice is coded with. PJ_ENOTFOUND while nobody else is connected.
pj_status_t ko_trov_sfu_rate_control_update_audio_encode_bitrate(ko_system_context* context);
