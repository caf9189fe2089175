#pragma once

/// Media of the call: starting and stopping them, and what they need of the devices.

#include <ko/call_ctx.h>

// ---- start and stop ----

/// In a group the service says who takes part, and until it has named this user there are no media.
bool has_joined(const ko_call_ctx* ctx);
/// Once relays are known and one is reached: builds the transports and streams, and marks the call active. Under the
/// API or the stream mutex.
pj_status_t start_transport_media_and_stream(ko_call_ctx* ctx);
/// Builds what is missing of the transports and streams. Takes the stream mutex.
pj_status_t start_stream(ko_call_ctx* ctx);
/// Nothing happens when it is active already. Takes the stream mutex.
void mark_call_active(ko_call_ctx* ctx);
/// Whoever changes whether this is a video call, whether the own video is sent, since when the call is connected, or
/// how packets are marked, calls this. Under the stream mutex.
void tell_transport_about_call(ko_call_ctx* ctx);
/// Between two, media packets carry the payload types of peers that speak WebRTC if the service wants that.
void maybe_enable_webrtc_compatibility_markers(ko_call_ctx* ctx);
/// Groups have the system's own payload types. True when the call had others: its streams must be made anew.
bool disable_webrtc_compatibility_markers(ko_call_ctx* ctx);

// ---- sound ----

/// Asks the application for the rates of the device. `configured_rate` goes with the question.
pj_status_t init_audio_device_sampling_rates(ko_call_ctx* ctx, int32_t configured_rate);

// ---- pictures; under the stream mutex ----

void set_call_video_enabled(ko_call_ctx* ctx, bool enabled);
pj_status_t init_video_codecs_and_devices();
/// `window` is the application's, and may be none.
pj_status_t call_setup_video_preview(ko_call_ctx* ctx, void* window, const char* call_id);
pj_status_t setup_video_preview(ko_call_ctx* ctx, void* window, int32_t device_id, const char* call_id);
/// Shows the peers' pictures in place of the own ones. Takes the stream mutex.
void minimize_video_preview(ko_call_ctx* ctx);
