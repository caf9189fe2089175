#pragma once

/// With how much the streams of a call are sent: reports, estimates and the time that passes come here, whether the
/// media go to the peer or through a server. Under the stream mutex.

#include <ko/system_context.h>
#include <pjmedia/sender_bwe.h>

// ---- what was received ----

/// `flags` are pjmedia_rtcp_flags of what the packet held, `ssrc` is its sender's.
void process_rtcp_event(ko_system_context* context, uint32_t flags, uint32_t ssrc, bool is_video);
/// The server told how it receives this side; `attributes` are trov_attribute.
pj_status_t handle_uplink_report(ko_system_context* context, uint16_t attributes);
/// The first steps up have found the most that the network carries, in bits per second.
void end_fast_ramp(ko_system_context* context, uint32_t bitrate);
/// The bounds that peers have set for the own video come into effect.
void apply_flow_control_to_video_streams(ko_system_context* context);

// ---- what the time brings ----

/// Once a second of an active call.
pj_status_t update_rates(ko_system_context* context);
/// Several times a second: transport-wide feedback, when it is time for it.
void send_transport_feedback(ko_system_context* context);

// ---- what the call brings ----

/// One step of the rate control for an own video stream.
void update_video_rate(ko_system_context* context, int32_t stream_id, sender_bwe_update_source source);
/// One step for all of the own video: there are more or fewer peers, or other pictures.
pj_status_t call_update_video_rate_control_for_group(ko_system_context* context);
/// Somebody came, or only one peer is left: the own video is not paused for their links any more.
void follow_change_of_peers(ko_system_context* context, bool has_joined, bool has_left);
/// The user turned the camera on or off: that is no pause for a poor network.
void follow_camera(ko_system_context* context, bool is_on);
/// The server learns at once what this side shows and hears.
void tell_server_about_self(ko_system_context* context);
