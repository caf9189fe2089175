#pragma once

/// JavaScript values made from the engine's records. JavaScript thread, inside a handle scope of the caller's. None
/// throws, or runs code of the script; a text that the host can't hold becomes null.

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include <nan.h>

#include <ko/call_info.h>
#include <ko/stanza.h>

/// A stanza as an array: tag, attributes, and bytes or children.
v8::Local<v8::Value> convert_tojs(const ko_xmpp_element* element);
v8::Local<v8::Value> call_info_to_js(const ko_call_info& info);
v8::Local<v8::Value> call_log_info_to_js(const ko_call_log_info& log);

/// A user, a device or a call with its type. Null for what has no such form: no JID, groups, the call server, and
/// users under their alternative identity.
v8::Local<v8::Value> jid_to_js(const ko_jid* jid);
v8::Local<v8::Value> jid_to_js(const ko_jid_copy& jid);
/// Who it is, whatever the device. Null without a JID.
v8::Local<v8::Value> user_jid_to_js(const ko_jid_copy& jid);

v8::Local<v8::Value> string_to_js(std::string_view text);
/// Script sees bytes from 128 on as negative numbers.
v8::Local<v8::Value> bytes_to_js_array(std::span<const uint8_t> bytes);

// ---- objects from records ----

/// Numbers, flags (as 0 and 1) and texts of a record. Counts of 64 bits become texts, which keep every digit.
template <class T>
v8::Local<v8::Value> value_to_js(const T& value)
{
    if constexpr (std::is_convertible_v<const T&, v8::Local<v8::Value>>)
        return value;
    else if constexpr (std::is_array_v<T>)
        return string_to_js({value, strnlen(value, sizeof value)});
    else if constexpr (std::is_convertible_v<const T&, std::string_view>)
        return string_to_js(value);
    else if constexpr (std::is_same_v<T, uint64_t>)
        return string_to_js(std::to_string(value));
    else
        return Nan::New<v8::Number>(static_cast<double>(value));
}

struct js_property {
    template <class T>
    js_property(const char* its_name, const T& its_value) : name(its_name), value(value_to_js(its_value))
    {
    }

    const char* name;
    v8::Local<v8::Value> value;
};

/// Script sees the properties in this order. Of two with one name the later one holds.
v8::Local<v8::Value> object_to_js(std::span<const js_property> properties);
inline v8::Local<v8::Value> object_to_js(std::initializer_list<js_property> properties)
{
    return object_to_js(std::span(properties.begin(), properties.size()));
}

template <class T, class Convert>
v8::Local<v8::Value> list_to_js(std::span<T> entries, Convert convert)
{
    std::vector<v8::Local<v8::Value>> values;
    values.reserve(entries.size());
    for (const T& entry : entries)
        values.push_back(convert(entry));
    return v8::Array::New(v8::Isolate::GetCurrent(), values.data(), values.size());
}
/// The first `count` entries of a record's list. The count may be wrong.
template <class T, size_t N, class Convert>
v8::Local<v8::Value> list_to_js(const T (&list)[N], int64_t count, Convert convert)
{
    return list_to_js(std::span(list).first(static_cast<size_t>(std::clamp<int64_t>(count, 0, N))), convert);
}
