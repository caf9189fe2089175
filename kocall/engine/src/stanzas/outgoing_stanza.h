#pragma once

/// Messages that go out: each is written as a stanza, which the application sends.

#include <ko/call_ctx.h>
#include <ko/call_message.h>
#include <ko/engine.h>

/// Writes the stanza of a message, whose length is that of its record. All of it, JIDs too, lies in the pool, and so
/// may keys. Fails before anything is written: PJ_ENOTSUP for a message that this engine never sends, PJ_EBUG for a
/// wrong length or a record that contradicts itself.
pj_status_t build_message_stanza(pj_pool_t* pool, const call_message_header* message, size_t length,
                                 ko_xmpp_element** out);

/// Hands the message to the signaling callback, on this thread. PJ_EUNKNOWN when its target can't be read, and when the
/// callback fails.
pj_status_t send_signaling_message(const ko_call_callbacks& callbacks, const call_message_header* message,
                                   size_t length);

/// Every message leaves here. After the service refused the call for good, only its end does; the others count as sent.
pj_status_t ko_call_send_signaling_message(ko_call_ctx* ctx, const call_message_header* message, size_t length);
template <class Message>
pj_status_t ko_call_send_signaling_message(ko_call_ctx* ctx, const Message& message)
{
    return ko_call_send_signaling_message(ctx, &message, sizeof message);
}
