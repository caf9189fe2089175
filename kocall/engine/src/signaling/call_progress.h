#pragma once

/// What follows from answers and from group information, once the handlers have taken them over. Under the stream
/// mutex.

#include <ko/call_ctx.h>

struct call_message_header;

/// The first device of a callee rings.
pj_status_t on_first_preaccept(ko_call_ctx* ctx, ko_call_participant* peer, const device_info& device);
/// The call is answered. For the caller of a group call, by the first member who joins.
void mark_accept_received(ko_call_ctx* ctx);
/// After every group update: media start, stop, or wait for others.
pj_status_t post_process_group_info(ko_call_ctx* ctx);
/// Keeps the times at which messages came.
void record_incoming_msg(ko_call_ctx* ctx, const call_message_header* message);
