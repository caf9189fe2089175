#pragma once

/// The beginning of a call.

#include <ko/call_ctx.h>

/// Empties the context and makes what every call needs. After a failure the call is to be ended like any other. Under
/// the stream mutex only, without a call.
pj_status_t init_call_ctx(ko_call_ctx* ctx, const char* call_id, bool use_alternative_identity);

bool jid_list_contains(const offer_ack_error_list& list, const ko_jid* jid);
/// The service refused somebody who is in the call, or this side.
bool jid_list_contains_call_member(const ko_call_ctx* ctx, const offer_ack_error_list& list);
