#pragma once

/// How the call goes: its result, the first error of its set-up, and the reason of its end.

#include <ko/call_ctx.h>
#include <ko/call_events.h>
#include <pj/status.h>

/// PJ_EIGNORED when the result stays: after "connected" only few others count.
pj_status_t set_call_result(ko_call_ctx* ctx, ko_call_result result);

/// KO_EVENT_CALL_FATAL
void send_call_fatal_event(ko_call_ctx* ctx, ko_call_fatal_reason reason);
/// The call's set-up failed: noted, logged, and told as fatal.
void send_call_setup_error(ko_call_ctx* ctx, ko_call_setup_error_type type);
/// Tells a failure as the application wants it: as an error of the set-up, or as an event of its own.
void report_setup_failure(ko_call_ctx* ctx, ko_call_setup_error_type error, ko_call_event_id event);
/// Likewise, as the end of the call or as an event of its own.
void report_media_failure(ko_call_ctx* ctx, ko_call_fatal_reason reason, ko_call_event_id event);
/// Packets flow again: the call won't end for want of them.
void forget_media_timeout(ko_call_ctx* ctx);
void send_screen_share_event(ko_call_ctx* ctx, const ko_screen_share_event& event);
/// For the runtime's counter of failed checks. `record` may be none: then nothing happens.
void send_critical_error_event(ko_call_ctx* ctx, const pj_error_counter_record* record);

// What the reasons in a peer's messages mean for the call.

void call_result_from_reject_reason(ko_call_ctx* ctx, std::string_view reason);
void terminate_reason_apply(ko_call_ctx* ctx, std::string_view reason);

/// The service refused the call for good: only its end may still be told to anybody.
bool offer_nack_blocks_sending(uint32_t code);
