#pragma once

/// The entries that a group call leaves in the list of calls. Under the stream mutex.

#include <ko/call_ctx.h>

void call_update_call_log_item(ko_call_ctx* ctx, const ko_call_participant* participant);
/// He was called or in the call before, perhaps long ago.
bool is_in_call_log(const ko_call_ctx* ctx, const ko_jid* user);
/// Writes at most `capacity` entries, those who were connected first, and returns how many there are.
int32_t call_get_group_call_logs(ko_call_ctx* ctx, ko_group_call_log* entries, int32_t capacity);
