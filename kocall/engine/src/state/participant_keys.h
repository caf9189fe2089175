#pragma once

/// The SRTP keys of the participants. All are derived from the one key of the call, which its offer brings, and in a
/// group call each ReKey message after it. Under the stream mutex.

#include <ko/call_ctx.h>

/// Derives every participant's keys from the call's new one.
pj_status_t call_update_participant_keys(ko_call_ctx* ctx, const uint8_t* key, size_t length, int32_t version);
/// Derives the keys of one participant, who came when the call had its key already.
pj_status_t call_generate_keys(ko_call_ctx* ctx, ko_call_participant* participant);
/// The own packets are protected with the new key from now on.
void call_apply_delayed_self_srtp_tx_update(ko_call_ctx* ctx);
