/// Makes JavaScript values from the engine's records.

#include "to_js.h"

#include "binding_state.h"

namespace {

/// Defines the property, whatever script has done to the prototypes.
void define(v8::Local<v8::Object> object, std::string_view name, v8::Local<v8::Value> value)
{
    // The view may be a part of a longer text without a zero at its end, so the length goes along.
    // The name is internalized because it serves as a property key, and the same keys return in
    // record after record.
    v8::Local<v8::String> key;
    // CreateDataProperty makes an own property directly, so no setter on a prototype runs, and an
    // attribute called "__proto__" becomes a plain property too. When the key can't be made, the
    // property is left out.
    if (v8::String::NewFromUtf8(v8::Isolate::GetCurrent(), name.data(), v8::NewStringType::kInternalized,
                                static_cast<int>(name.size()))
            .ToLocal(&key))
        object->CreateDataProperty(Nan::GetCurrentContext(), key, value).FromMaybe(false);
}

// Both public overloads end here, so this alone decides which JIDs have an object form. Device 3
// of user "123" becomes {type: 1, user: "123", device: 3, domainType: 0}.
v8::Local<v8::Value> jid_to_js(ko_jid_type type, ko_jid_server_kind server_kind, std::string_view user, int32_t device)
{
    constexpr int DEVICE = 1;
    constexpr int OTHERS = 0;
    // A device on a server of another kind matches neither this test nor the next and ends as
    // null.
    if (type == KO_JID_DEVICE && server_kind == KO_JID_SERVER_USER)
        return object_to_js({{"type", DEVICE}, {"user", user}, {"device", device}, {"domainType", 0}});
    // Calls pass whatever their server is, while users pass only on the user server. The server's
    // name goes along because it can differ here.
    if ((type == KO_JID_USER && server_kind == KO_JID_SERVER_USER) || type == KO_JID_CALL)
        return object_to_js(
            {{"type", OTHERS}, {"user", user}, {"server", ko_jid_server_name(server_kind)}, {"domainType", 0}});
    // attr_to_js relies on this null to fall back to the attribute's text.
    return Nan::Null();
}

// ---- stanzas ----

v8::Local<v8::Value> attr_to_js(const ko_xmpp_attr* attr)
{
    // Stays null outside md_mode, so that every attribute is then given as text.
    v8::Local<v8::Value> jid = Nan::Null();
    if (binding_state().md_mode)
        jid = jid_to_js(attr->jid);
    // An attribute without a JID, or with one that has no object form, such as a group's, still
    // reaches script as its text.
    return jid->IsNull() ? string_to_js(pj_str_view(*ko_xmpp_attr_value_text(attr))) : jid;
}

v8::Local<v8::Value> attrs_to_js(const ko_xmpp_element* element)
{
    // Undefined, not an empty object, stands for no attributes.
    if (pj_list_empty(&element->attrs))
        return Nan::Undefined();
    const v8::Local<v8::Object> attrs = Nan::New<v8::Object>();
    // Of two attributes with one name the later one replaces the earlier.
    for (const ko_xmpp_attr* attr : pj_list_items<ko_xmpp_attr>(&element->attrs))
        define(attrs, pj_str_view(attr->name), attr_to_js(attr));
    return attrs;
}

v8::Local<v8::Value> content_to_js(const ko_xmpp_element* element)
{
    // Bytes come before children: an element that has both shows only its bytes.
    if (element->data_length > 0)
        return bytes_to_js_array({element->data, element->data_length});
    if (pj_list_empty(&element->children))
        return Nan::Undefined();
    // convert_tojs calls this function again for each child, so the recursion goes as deep as the
    // stanza is nested. All the handles belong to the caller's scope and stay valid until the
    // whole tree is built.
    std::vector<v8::Local<v8::Value>> children;
    for (const ko_xmpp_element* child : pj_list_items<ko_xmpp_element>(&element->children))
        children.push_back(convert_tojs(child));
    return v8::Array::New(v8::Isolate::GetCurrent(), children.data(), children.size());
}

// ---- records of a call ----

v8::Local<v8::Value> participant_to_js(const ko_call_participant_info& participant)
{
    // "jid" names the person without the device and is null for an empty entry. The device is
    // found only in "device_raw_jid", as text.
    return object_to_js({
        {"device_raw_jid", participant.device_raw_jid},
        {"jid", user_jid_to_js(participant.jid)},
        {"state", participant.state},
        {"order_id", participant.order_id},
        {"is_self", participant.is_self},
        {"is_muted", participant.is_muted},
        {"is_interrupted", participant.is_interrupted},
        {"is_backgrounded", participant.is_backgrounded},
        {"video_render_started", participant.video_render_started},
        {"video_decode_started", participant.video_decode_started},
        {"video_decode_paused", participant.video_decode_paused},
        {"video_width", participant.video_width},
        {"video_state", participant.video_state},
        {"video_height", participant.video_height},
        {"video_orientation", participant.video_orientation},
        {"is_audio_video_switch_enabled", participant.is_audio_video_switch_enabled},
        {"is_audio_video_switch_supported", participant.is_audio_video_switch_supported},
        {"is_invited_by_self", participant.is_invited_by_self},
        {"is_call_offer_cancelled", participant.is_call_offer_cancelled},
        {"rx_connecting", participant.rx_connecting},
        {"rx_timedout", participant.rx_timedout},
        {"rx_audio_packet_count", participant.rx_audio_packet_count},
    });
}

v8::Local<v8::Value> call_waiting_info_to_js(const ko_call_waiting_info& waiting)
{
    // "peer_count" is passed on as the record has it, but the list is clamped to the record's
    // array, so script should go by the length of the list. The converter's type is spelled out
    // because a template's name alone can't be deduced as an argument.
    return object_to_js({
        {"type", waiting.type},
        {"call_id", waiting.call_id},
        {"peer_count", waiting.peer_count},
        {"peer_raw_jids", list_to_js(waiting.peer_raw_jids, waiting.peer_count, value_to_js<char[KO_JID_TEXT_SIZE]>)},
        {"video_enabled", waiting.video_enabled},
        {"is_caller", waiting.is_caller},
        {"duration", waiting.duration},
        {"is_ended_by_self", waiting.is_ended_by_self},
        {"call_log_info", call_log_info_to_js(waiting.call_log_info)},
    });
}

v8::Local<v8::Value> group_call_log_to_js(const ko_group_call_log& log)
{
    return object_to_js({{"raw_jid", log.raw_jid}, {"result", log.result}});
}

v8::Local<v8::Value> time_val_to_js(const pj_time_val& time)
{
    // The parts stay separate: {sec: 5, msec: 250} means 5.25 seconds.
    return object_to_js({{"sec", time.sec}, {"msec", time.msec}});
}

}  // namespace

v8::Local<v8::Value> string_to_js(std::string_view text)
{
    v8::Local<v8::String> string;
    // The size is tested before the cast to int, which could otherwise cut a huge length down to a
    // small or negative one. The limit counts UTF-16 units and the size counts bytes; UTF-8 never
    // needs fewer bytes than units, so what passes does fit.
    if (text.size() > v8::String::kMaxLength || !Nan::New(text.data(), static_cast<int>(text.size())).ToLocal(&string))
        return Nan::Null();
    return string;
}

v8::Local<v8::Value> bytes_to_js_array(std::span<const uint8_t> bytes)
{
    // The cast to a signed byte makes the negative numbers: 200 becomes -56, while 127 stays 127.
    return list_to_js(bytes, [](uint8_t byte) { return value_to_js(static_cast<int8_t>(byte)); });
}

v8::Local<v8::Value> object_to_js(std::span<const js_property> properties)
{
    const v8::Local<v8::Object> object = Nan::New<v8::Object>();
    // The values were converted when each js_property was constructed, so only the defining is
    // left to do.
    for (const js_property& property : properties)
        define(object, property.name, property.value);
    return object;
}

v8::Local<v8::Value> jid_to_js(const ko_jid* jid)
{
    // Attributes without a JID come here with a null pointer.
    if (!jid)
        return Nan::Null();
    return jid_to_js(jid->type, jid->server_kind, pj_str_view(jid->user), jid->device);
}

v8::Local<v8::Value> jid_to_js(const ko_jid_copy& jid)
{
    // A copy lies inside its record and can't be a null pointer, so an empty user marks that there
    // is no JID.
    if (jid.user[0] == '\0')
        return Nan::Null();
    return jid_to_js(jid.type, jid.server_kind, jid.user, jid.device);
}

v8::Local<v8::Value> user_jid_to_js(const ko_jid_copy& jid)
{
    // Only the user is tested, not the type or the server, so a JID for which jid_to_js gives null
    // can still have a form here.
    if (jid.user[0] == '\0')
        return Nan::Null();
    return object_to_js({{"user", jid.user}, {"server", ko_jid_server_name(jid.server_kind)}});
}

v8::Local<v8::Value> convert_tojs(const ko_xmpp_element* element)
{
    // The three places are fixed, even when some are empty: a bare element "ack" becomes ["ack",
    // undefined, undefined].
    v8::Local<v8::Value> parts[] = {string_to_js(pj_str_view(element->tag)), attrs_to_js(element),
                                    content_to_js(element)};
    return v8::Array::New(v8::Isolate::GetCurrent(), parts, std::size(parts));
}

v8::Local<v8::Value> call_log_info_to_js(const ko_call_log_info& log)
{
    // As with the peers of a waiting call, the list of logs is clamped and its count is not, so
    // the two can differ.
    return object_to_js({
        {"tx_bytes", log.tx_bytes},
        {"rx_bytes", log.rx_bytes},
        {"result", log.result},
        {"group_call_logs", list_to_js(log.group_call_logs, log.group_call_log_count, group_call_log_to_js)},
        {"group_call_log_count", log.group_call_log_count},
        {"video_enabled", log.video_enabled},
        {"call_duration", log.call_duration},
        {"caller_status", log.caller_status},
        {"initial_peer_raw_jid", log.initial_peer_raw_jid},
        {"initial_group_transaction_id", log.initial_group_transaction_id},
    });
}

v8::Local<v8::Value> call_info_to_js(const ko_call_info& info)
{
    // The casts keep the byte counts numbers, where a uint64_t would turn into text; a double is
    // exact up to 2^53. "call_waiting_info" is filled in from the record whether or not a call
    // waits.
    return object_to_js({
        {"call_state", info.call_state},
        {"call_id", info.call_id},
        {"peer_raw_jid", info.peer_raw_jid},
        {"initial_peer_raw_jid", info.initial_peer_raw_jid},
        {"creator_raw_jid", info.creator_raw_jid},
        {"caller_status", info.caller_status},
        {"call_active_time", time_val_to_js(info.call_active_time)},
        {"call_duration", info.call_duration},
        {"call_ending", info.call_ending},
        {"call_ended_by_me", info.call_ended_by_me},
        {"call_result", info.call_result},
        {"call_setup_error_type", info.call_setup_error_type},
        {"bytes_sent", static_cast<double>(info.bytes_sent)},
        {"bytes_received", static_cast<double>(info.bytes_received)},
        {"video_enabled_at_call_start", info.video_enabled_at_call_start},
        {"video_enabled", info.video_enabled},
        {"video_capture_started", info.video_capture_started},
        {"video_preview_started", info.video_preview_started},
        {"self_camera_front_facing", info.self_camera_front_facing},
        {"video_codec", info.video_codec},
        {"aec_mode", info.aec_mode},
        {"is_group_call", info.is_group_call},
        {"enable_group_call", info.enable_group_call},
        {"is_group_call_created_on_server", info.is_group_call_created_on_server},
        {"initial_group_transaction_id", info.initial_group_transaction_id},
        {"participant_count", info.participant_count},
        {"participants", list_to_js(info.participants, info.participant_count, participant_to_js)},
        {"can_invite_new_participant", info.can_invite_new_participant},
        {"can_switch_audio_video", info.can_switch_audio_video},
        {"call_waiting_info", call_waiting_info_to_js(info.call_waiting_info)},
    });
}
