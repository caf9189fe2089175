#pragma once

/// Stanzas that come in: each is read into the record of its message, which then goes to whoever handles it.
///
/// All of it is outside input. A stanza that can't be read gives PJ_EINVAL, after a log line, and nobody sees it. The
/// callers hold the API mutex.

#include <ko/call_message.h>

struct ko_call_ctx;

pj_status_t handle_incoming_xmpp_offer(ko_call_ctx* ctx, const ko_xmpp_msg_args* args,
                                       const ko_xmpp_offer_extra* extra);
/// What peers send each other during a call. PJ_ENOTSUP for an unknown tag.
pj_status_t handle_incoming_xmpp_msg(ko_call_ctx* ctx, const ko_xmpp_msg_args* args);
/// Unknown ones are nothing to act on, here and in the next one.
pj_status_t handle_incoming_xmpp_receipt(ko_call_ctx* ctx, const ko_xmpp_msg_args* args);
pj_status_t handle_incoming_xmpp_ack(ko_call_ctx* ctx, const ko_xmpp_ack_args* args);

/// Reads an offer into a new record, whose JIDs are made in the pool. Without `read_keys`, the call's key stays out of
/// it; those for its relays come all the same, so it is to be wiped.
pj_status_t convert_xmpp_offer_to_msg(pj_pool_t* pool, const ko_xmpp_msg_args* args, bool read_keys,
                                      offer_message* out);
