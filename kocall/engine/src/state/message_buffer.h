#pragma once

/// The filter in front of the handlers: messages come late, early and in bursts.
///
/// It lives as long as the engine. Under the stream mutex.

#include <ko/call_ctx.h>

#include "state/engine_state.h"

struct call_message_header;
struct group_update_message;
struct terminate_message;

enum message_buffer_verdict : int32_t {
    kMessageConsumed = 0,  ///< held back, or nothing more to do
    kMessageDropped = 1,   ///< of a call that is over
    kMessageProcess = 2,
    kMessageExpiredOffer = 3,
    kMessageForCallLog = 4,  ///< tells only of another call
};

pj_status_t message_buffer_create(pj_pool_factory* factory, ko_message_buffer** out);
void message_buffer_destroy(ko_message_buffer* buffer);
/// A call begins.
void group_message_buffer_create(ko_message_buffer* buffer);

/// Messages of a call may wait until its offer has come.
bool message_buffer_is_enabled(const ko_message_buffer* buffer);

message_buffer_verdict message_buffer_preprocess_message(ko_message_buffer* buffer, ko_call_ctx* ctx,
                                                         const call_message_header* message, size_t length);
/// Until the service tells more about who is in the call.
void message_buffer_keep(ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_message_header* message,
                         size_t length);
/// A group call ends, which makes all but the newest of the updates that were gathered worthless: `take` gets that one.
/// Before the Terminate is judged itself.
using ko_group_update_taker = void (*)(ko_call_ctx* ctx, const group_update_message& update);
void message_buffer_flush_before_terminate(ko_message_buffer* buffer, ko_call_ctx* ctx,
                                           const terminate_message& message, ko_group_update_taker take);
/// The call is known now: hands over what was held back for it, in order.
void message_buffer_process_buffered_messages(ko_message_buffer* buffer, ko_call_ctx* ctx, const char* call_id,
                                              ko_message_handler handler);
/// A call ended.
void message_buffer_record_terminate(ko_message_buffer* buffer, bool is_group, const char* call_id);
/// The user knows how the call went, or is told now: no offer of it counts as missed any more. False when that was so
/// before.
bool message_buffer_settle_call(ko_message_buffer* buffer, const char* call_id);
/// A call whose offer is refused here, or whose caller gave up while it waited: it doesn't ring when the same offer
/// comes again.
void message_buffer_refuse_call(ko_message_buffer* buffer, bool is_group, const char* call_id);
/// The window for gathering messages of a group call is over.
void group_message_buffer_on_timer(ko_message_buffer* buffer, ko_call_ctx* ctx, ko_message_handler handler);
