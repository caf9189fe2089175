#pragma once

/// JavaScript values made from the engine's records. JavaScript thread, inside a handle scope of the caller's. None
/// throws; a text that the host can't hold becomes null.

#include <initializer_list>
#include <string_view>

#include <nan.h>

#include <ko/call_info.h>
#include <ko/stanza.h>

/// A stanza as an array: tag, attributes, and bytes or children.
v8::Local<v8::Value> convert_tojs(const ko_xmpp_element* element);
v8::Local<v8::Value> jid_to_js(const ko_jid* jid);
v8::Local<v8::Value> call_info_to_js(const ko_call_info& info);
v8::Local<v8::Value> string_to_js(std::string_view text);
