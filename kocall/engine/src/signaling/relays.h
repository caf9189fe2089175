#pragma once

/// The relays that the service names in its messages. Under the stream mutex.

#include <ko/call_ctx.h>

/// Takes relay information over and starts to reach the relays. PJ_EIGNORED when it brings none, or is older than what
/// is known.
pj_status_t setup_relays_and_start_binds(ko_call_ctx* ctx, const signaling_relay_info& info);
/// Finds this side's own addresses. `has_other_family`: those of the other one may go. The application is told of a
/// failure.
pj_status_t gather_host_candidates(ko_call_ctx* ctx, bool has_other_family);

// Reactions to events of the transport.

void handle_relay_binds_failed(ko_call_ctx* ctx);
pj_status_t handle_ip_version_change_event(ko_call_ctx* ctx, uint16_t address_family);
void handle_no_usable_socket_event(ko_call_ctx* ctx);
void handle_transport_restart_event(ko_call_ctx* ctx);
