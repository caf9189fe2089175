#pragma once

/// A second call that waits while this one goes on. There is at most one. Under the stream mutex.

#include <ko/call_ctx.h>

struct call_message_header;
struct offer_message;

bool pending_call_exists();
bool pending_call_matches(const char* call_id);
bool pending_call_is_video();

/// The offer may wait, or belongs to the one that does.
bool pending_call_should_handle(const ko_call_ctx* ctx, const offer_message& offer);
/// Any message of the waiting call. KO_ECALL_PENDING_CALL_ID_MISMATCH for those of other calls.
pj_status_t handle_pending_call_message(ko_call_ctx* ctx, const call_message_header* message, size_t length);
/// The call ended: the one that waited comes in now.
pj_status_t maybe_process_pending_call_messages(ko_call_ctx* ctx);

/// KO_ECALL_PENDING_CALL_ID_MISMATCH when that call doesn't wait. The reason is empty when the user doesn't want to
/// talk.
pj_status_t reject_pending_call(ko_call_ctx* ctx, const char* call_id, const char* reason = "");
/// Whatever call waits.
void maybe_reject_pending_call(ko_call_ctx* ctx);
void pending_call_fill_info(const ko_call_ctx* ctx, ko_call_waiting_info* info);
