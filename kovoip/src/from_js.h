#pragma once

/// The engine's records made from JavaScript values. JavaScript thread.
///
/// Script can hand over anything: getters that throw, proxies, lists that change while they are read. None of these
/// throws, or leaves an exception behind; a failure is told on standard output and gives nothing.

#include <string>

#include <nan.h>

#include <ko/call_message.h>

#include "stanza_pool.h"

// ---- plain values ----

/// Empty for what is no text.
std::string convert_to_std_string(v8::Local<v8::Value> value);
/// Converts as script itself does. 0 for what can't be converted.
int32_t to_int32(v8::Local<v8::Value> value);
uint32_t to_uint32(v8::Local<v8::Value> value);
bool to_flag(v8::Local<v8::Value> value);
/// 0 for what is no number.
int32_t int32_from_number(v8::Local<v8::Value> value);
uint32_t uint32_from_number(v8::Local<v8::Value> value);

/// Undefined when there is none, or reading it throws.
v8::Local<v8::Value> read_property(v8::Local<v8::Value> holder, const char* name);
v8::Local<v8::Value> read_entry(v8::Local<v8::Value> holder, uint32_t index);
/// 0 for what is no array.
uint32_t array_length(v8::Local<v8::Value> value);

// ---- identifiers; none on failure ----

/// From its raw text.
const ko_jid* convert_raw_jid_toc_with_pool(v8::Local<v8::Value> value, pj_pool_t* pool);
/// From an object with "user" and "server", or with these or "user" and "device" in its "_jid".
const ko_jid* convert_kyp_jid_toc_with_pool(v8::Local<v8::Value> value, pj_pool_t* pool);

/// Up to 60 bytes from a Uint8Array, else an empty one.
ko_privacy_token privacy_token_from_js(v8::Local<v8::Value> value);
/// `user` is a raw text, `devices` an array of them.
const ko_call_participant_jid* participant_jid_from_js(pj_pool_t* pool, v8::Local<v8::Value> user,
                                                       v8::Local<v8::Value> devices, const ko_privacy_token& token);

// ---- stanzas; the pool wipes them ----

/// From an array of tag, attributes, and bytes or children.
const ko_xmpp_element* convert_xmpp_toc_with_pool(v8::Local<v8::Value> value, stanza_pool& pool);
ko_xmpp_msg_args convert_xmpp_msg_args(v8::Local<v8::Value> value, stanza_pool& pool);
ko_xmpp_ack_args convert_xmpp_ack_args(v8::Local<v8::Value> value, stanza_pool& pool);
