#pragma once

/// The bandwidth that is measured before video flows, so that it begins well: with the peer, or with the relay only, as
/// the parameters say. A call without a network measures nothing. Under the stream mutex.

#include <pjmedia/network_records.h>

struct call_media_state;
struct ko_system_context;

void start_measuring_bandwidth(ko_system_context* context);
/// `forgets`: what was found, too.
void stop_measuring_bandwidth(ko_system_context* context, bool forgets);
/// A relay is connected, and media don't flow yet. Only with the peer.
void measure_until_media_flow(ko_system_context* context);

/// Group video calls that begin with relays measure with the relay before anything else. The offer or its
/// acknowledgement decides.
void set_measures_relay_first(ko_system_context* context, bool on);
bool measures_relay_first(const call_media_state& media);

/// The relay that was tried, and what it carries. False when there is nothing yet, or when that is not measured.
bool get_measured_relay(ko_system_context* context, transport_relay_latency* out);

/// This device of the peer has answered: only what it measures counts.
void set_measuring_device(ko_system_context* context, const char* jid_text);
/// What a device of the peer measured, in steps of 8,000 bits per second.
pj_status_t take_peer_bandwidth(ko_system_context* context, const char* jid_text, uint32_t uplink, uint32_t downlink,
                                bool is_active_device);
