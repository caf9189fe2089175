/// Makes the engine's records from JavaScript values.

#include "from_js.h"
#include "trace.h"

#include <algorithm>
#include <charconv>

#include <ko/ids.h>
#include <ko/service.h>

namespace {

/// While it lives, what script's own code throws ends here.
class script_guard {
public:
    script_guard() = default;
    script_guard(const script_guard&) = delete;
    script_guard& operator=(const script_guard&) = delete;
    // This body runs before caught_ is destroyed, so it can still be asked. An ordinary exception
    // needs nothing here and is dropped together with caught_.
    ~script_guard()
    {
        // A run that the host cuts off, at a time limit for example, stays cut off.
        if (caught_.HasTerminated())
            v8::Isolate::GetCurrent()->TerminateExecution();
    }

private:
    // V8 needs these handlers closed in the reverse order of their opening, so a guard has to be a
    // local variable.
    v8::TryCatch caught_{v8::Isolate::GetCurrent()};
};

// The one place where properties are read; a key is a JavaScript value or an index. A holder that
// is no object gives undefined, so reads can be chained without checking each step.
template <class Key>
v8::Local<v8::Value> read(v8::Local<v8::Value> holder, Key key)
{
    const v8::Local<v8::Value> nothing = Nan::Undefined();
    if (!holder->IsObject())
        return nothing;
    const script_guard guard;
    // A getter or proxy that throws leaves an empty result, which becomes undefined. The guard is
    // still alive at that point and takes the exception.
    return holder.As<v8::Object>()->Get(Nan::GetCurrentContext(), key).FromMaybe(nothing);
}

/// Undefined for what is no object.
v8::Local<v8::Value> own_property_names(v8::Local<v8::Value> holder)
{
    v8::Local<v8::Array> names;
    const script_guard guard;
    // Inherited and symbol names are left out. Index keys are turned into texts because
    // convert_to_std_string() accepts nothing else: {5: "x"} gives the name "5". A proxy that
    // throws here also ends in undefined.
    if (!holder->IsObject() ||
        !holder.As<v8::Object>()
             ->GetPropertyNames(Nan::GetCurrentContext(), v8::KeyCollectionMode::kOwnOnly,
                                static_cast<v8::PropertyFilter>(v8::ONLY_ENUMERABLE | v8::SKIP_SYMBOLS),
                                v8::IndexFilter::kIncludeIndices, v8::KeyConversionMode::kConvertToString)
             .ToLocal(&names))
        return Nan::Undefined();
    return names;
}

/// A text for a field of a record, which it may fill without a terminator.
template <size_t N>
void copy_text(char (&field)[N], v8::Local<v8::Value> value)
{
    // Copies at most N bytes: "abcdef" fills a field of 4 with "abcd". A value that is no text
    // leaves the field as the record set it up.
    if (value->IsString())
        convert_to_std_string(value).copy(field, N);
}

/// From a text of decimal digits. What follows them is ignored.
uint64_t milliseconds_from_js(v8::Local<v8::Value> value)
{
    if (!value->IsString())
        return 0;
    const std::string text = convert_to_std_string(value);
    const char* end = text.data() + text.size();
    // std::from_chars() takes neither leading spaces nor a plus sign, so both are skipped by hand.
    // " +1500ms" gives 1500.
    const char* first = std::find_if_not(text.data(), end, [](unsigned char c) { return std::isspace(c); });
    if (first != end && *first == '+')
        first++;
    // Stays 0 when there are no digits or the number doesn't fit 64 bits, since std::from_chars()
    // then leaves it alone. "-20" is read as -20 and raised to 0 below.
    int64_t number = 0;
    std::from_chars(first, end, number);
    return static_cast<uint64_t>(std::max<int64_t>(number, 0));  // below 0 when the clocks differ
}

// ---- identifiers ----

/// From an object with "user" and "server".
const ko_jid* address_from_js(v8::Local<v8::Value> holder, pj_pool_t* pool)
{
    // A property that is missing or no text reads as empty. Whether that is acceptable is left to
    // the create functions.
    const std::string user = convert_to_std_string(read_property(holder, "user"));
    const std::string server = convert_to_std_string(read_property(holder, "server"));
    const ko_jid* jid = nullptr;
    const char* kind = "user";
    pj_status_t status = PJ_SUCCESS;
    // The server's name picks the function that makes the identifier, and `kind` only serves the
    // trace. A name that is neither the call server's nor the group domain, even an empty one,
    // makes a user identifier.
    if (server == ko_jid_server_name(KO_JID_SERVER_CALL)) {
        kind = "group call";
        status = ko_jid_create_call(pool, &jid, user);
    } else if (server == KO_SERVICE_GROUP_DOMAIN) {
        kind = "group";
        status = ko_jid_create_group(pool, &jid, user);
    } else {
        status = ko_jid_create_user_ex(pool, &jid, user, server == ko_jid_server_name(KO_JID_SERVER_LID));
    }
    if (status != PJ_SUCCESS)
        trace_output() << "convert_kyp_jid_toc_with_pool failed to create " << kind << " jid, result=" << status
                       << '\n';
    return jid;
}

const ko_jid* device_from_js(v8::Local<v8::Value> holder, pj_pool_t* pool)
{
    const std::string user = convert_to_std_string(read_property(holder, "user"));
    const ko_jid* jid = nullptr;
    // The device is converted as script would do it: "3" counts as 3, and a missing one as 0.
    const pj_status_t status = ko_jid_create_device(pool, &jid, user, to_int32(read_property(holder, "device")));
    if (status != PJ_SUCCESS)
        trace_output() << "convert_kyp_jid_toc_with_pool failed to create device jid, result=" << status << '\n';
    return jid;
}

// ---- stanzas ----

/// Of the addresses only the end is shown, of tokens nothing.
std::string shown_value(const std::string& name, const std::string& text)
{
    // The word may stand anywhere in the name, so "some_token" is hidden just as "token" is.
    return name.find("token") != name.npos ? "" : one_line(ko_jid_short_for_log(text.c_str()));
}

// Turns nested arrays into a tree of elements, all in one pool. read_element() makes an element
// and fills in its attributes and content; read_children() calls it again one level deeper. A
// failure at any level goes up as null or false and gives up the whole stanza. The limits make
// reading end whatever script passes, even an array that contains itself.
class stanza_reader {
public:
    explicit stanza_reader(pj_pool_t* pool) : pool_(pool) {}

    ko_xmpp_element* read_element(v8::Local<v8::Value> value, int depth)
    {
        // The outermost element has depth 0, so depth 7 is still read and there are at most 8
        // levels.
        if (depth > DEEPEST) {
            trace_output() << "convert_xmpp_toc_with_pool failed, bad curr_depth" << depth << '\n';
            return nullptr;
        }
        // Depth and child count alone don't bound the size: 128 children on each of 7 levels would
        // be 128 to the 7th power elements. The pool is therefore measured before each element is
        // made, and none is started once it has passed 4 MiB.
        if (pj_pool_get_capacity(pool_) > MOST_MEMORY) {
            trace_output() << "convert_xmpp_toc_with_pool failed, stanza is too large\n";
            return nullptr;
        }
        // Frees the handles of this element and everything below it on return. The result is a
        // plain pointer, so nothing has to escape the scope.
        const Nan::HandleScope scope;
        const std::string tag = convert_to_std_string(read_entry(value, 0));
        trace_output() << "convert_xmpp_toc_with_pool tag str " << one_line(tag) << '\n';
        ko_xmpp_element* element = nullptr;
        if (const pj_status_t status = ko_xmpp_element_create(pool_, &element, tag)) {
            trace_output() << "convert_xmpp_toc_with_pool failed to create element, result " << status << '\n';
            return nullptr;
        }
        // After a failure the pool is given a null stanza and can't find what was already stored.
        // Each level therefore wipes its own element on the way up.
        if (!read_attrs(element, read_entry(value, 1)) || !read_content(element, read_entry(value, 2), depth)) {
            ko_xmpp_element_wipe_data(element);
            return nullptr;
        }
        return element;
    }

private:
    static constexpr int DEEPEST = 7;
    static constexpr uint32_t MOST_ATTRS = 128;
    static constexpr uint32_t MOST_CHILDREN = 128;
    /// Script can use one element in many places, and each of them takes a copy.
    static constexpr size_t MOST_MEMORY = 4 << 20;

    bool read_attrs(ko_xmpp_element* element, v8::Local<v8::Value> holder)
    {
        // Null stands for no attributes. A missing entry is not the same: ["a"] has undefined
        // here, which yields no names and fails the stanza.
        if (holder->IsNull())
            return true;
        const v8::Local<v8::Value> names = own_property_names(holder);
        if (!names->IsArray()) {
            trace_output() << "convert_xmpp_toc_with_pool failed, attributes are no object\n";
            return false;
        }
        const uint32_t count = array_length(names);
        if (count > MOST_ATTRS) {
            trace_output() << "convert_xmpp_toc_with_pool failed, too many attributes, count is" << count << '\n';
            return false;
        }
        for (uint32_t i = 0; i < count; i++) {
            // The names were collected once, before any value was read. If a getter removes a
            // later property meanwhile, that one reads as undefined and becomes an empty text.
            const v8::Local<v8::Value> name = read_entry(names, i);
            if (const pj_status_t status = add_attr(element, convert_to_std_string(name), read(holder, name))) {
                trace_output() << "convert_xmpp_toc_with_pool failed, failed to set attr, error = " << status << '\n';
                return false;
            }
        }
        return true;
    }

    pj_status_t add_attr(ko_xmpp_element* element, const std::string& name, v8::Local<v8::Value> value)
    {
        trace_output() << " ==> attr name: " << one_line(name);
        // An object is taken for an identifier and goes through the jid conversion.
        if (value->IsObject()) {
            trace_output() << '\n';
            return ko_xmpp_element_add_jid_attr(pool_, element, name, convert_kyp_jid_toc_with_pool(value, pool_));
        }
        // Numbers are cut to 32 bits: 1.9 becomes "1", and 4294967301 becomes "5". Booleans, null
        // and undefined become an empty text.
        const std::string text = value->IsNumber() ? std::to_string(to_int32(value)) : convert_to_std_string(value);
        trace_output() << " value = " << shown_value(name, text) << '\n';
        return ko_xmpp_element_add_attr(pool_, element, name, text);
    }

    bool read_content(ko_xmpp_element* element, v8::Local<v8::Value> content, int depth)
    {
        if (content->IsNull())
            return true;
        // The first entry decides for the whole list: an object, which an array is too, means
        // children, and anything else means bytes. An empty list has no first entry and counts as
        // no bytes.
        const bool has_children = read_entry(content, 0)->IsObject();
        if (!content->IsObject() || (has_children && !content->IsArray())) {
            trace_output() << "convert_xmpp_toc_with_pool failed, content is no array\n";
            return false;
        }
        if (has_children)
            return read_children(element, content, depth);
        return !content->IsArray() || read_data(element, content);
    }

    bool read_children(ko_xmpp_element* element, v8::Local<v8::Value> content, int depth)
    {
        // The length is read once and checked, so a list that grows while its entries are read
        // can't extend the loop.
        const uint32_t count = array_length(content);
        trace_output() << " children_len = " << count << '\n';
        if (count > MOST_CHILDREN) {
            trace_output() << "convert_xmpp_toc_with_pool failed, too many children, count is" << count << '\n';
            return false;
        }
        for (uint32_t i = 0; i < count; i++) {
            // A child is attached only once it is complete, and one bad child fails its parent.
            ko_xmpp_element* child = read_element(read_entry(content, i), depth + 1);
            if (!child)
                return false;
            ko_xmpp_element_add_child(element, child);
        }
        return true;
    }

    bool read_data(ko_xmpp_element* element, v8::Local<v8::Value> content)
    {
        // Bytes beyond the maximum are dropped, and the stanza is not refused for them.
        const size_t length = std::min<size_t>(array_length(content), KO_XMPP_MAX_DATA);
        // An empty list needs no memory: the pointer stays null, the loop is skipped, and the
        // element gets data of length 0.
        auto* data = length > 0 ? static_cast<uint8_t*>(pj_pool_alloc(pool_, length)) : nullptr;
        const script_guard guard;  // one for all: they cost more than the bytes
        const v8::Local<v8::Context> context = Nan::GetCurrentContext();
        for (uint32_t i = 0; data && i < length; i++) {
            // Without a scope for each round, the handles of all the bytes would be kept until the
            // element is finished.
            const Nan::HandleScope scope;
            v8::Local<v8::Value> byte;
            const bool is_there = content.As<v8::Array>()->Get(context, i).ToLocal(&byte);
            // Only the low 8 bits are kept: 300 gives 44 and -1 gives 255. A hole in the list or
            // an entry that can't be read gives 0, so the later bytes keep their places.
            data[i] = is_there ? static_cast<uint8_t>(byte->Uint32Value(context).FromMaybe(0)) : 0;
        }
        if (pj_str_view(element->tag) == "voip_settings")
            trace_output() << "\n ===============================================\n"
                           << "       VOIP SETTINGS length = " << length << '\n'
                           << " ===============================================\n";
        else
            trace_output() << " length of data = " << length << '\n';
        if (const pj_status_t status = ko_xmpp_element_set_data(element, data, length)) {
            trace_output() << "convert_xmpp_toc_with_pool failed, failed to set data, result is " << status << '\n';
            return false;
        }
        return true;
    }

    // Not owned. It has to outlive every element made from it.
    pj_pool_t* pool_;
};

}  // namespace

// ---- plain values ----

std::string convert_to_std_string(v8::Local<v8::Value> value)
{
    // Nothing but a text is converted: the number 5 gives an empty text, not "5". Script's
    // toString() is therefore not called here.
    if (!value->IsString()) {
        trace_output() << "convert_to_std_string invalid object\n";
        return {};
    }
    const Nan::Utf8String text(value);
    // The length is passed along, so a zero character inside the text doesn't end it.
    return {*text, static_cast<size_t>(text.length())};
}

int32_t to_int32(v8::Local<v8::Value> value)
{
    // Converting an object can call script's own valueOf(), which may throw; hence the guard. The
    // text "12" gives 12, and one that is no number gives 0.
    const script_guard guard;
    return Nan::To<int32_t>(value).FromMaybe(0);
}

uint32_t to_uint32(v8::Local<v8::Value> value)
{
    // Guarded for the same reason as to_int32(). Negative numbers wrap around: -1 gives
    // 4294967295.
    const script_guard guard;
    return Nan::To<uint32_t>(value).FromMaybe(0);
}

bool to_flag(v8::Local<v8::Value> value)
{
    // No guard is needed, because converting to a boolean runs no code of script's. Every
    // non-empty text is true, even "0".
    return Nan::To<bool>(value).FromMaybe(false);
}

int32_t int32_from_number(v8::Local<v8::Value> value)
{
    // The type is checked before converting, so the text "5" gives 0 here, where to_int32() would
    // give 5.
    return value->IsNumber() ? to_int32(value) : 0;
}

uint32_t uint32_from_number(v8::Local<v8::Value> value)
{
    return value->IsNumber() ? to_uint32(value) : 0;
}

v8::Local<v8::Value> read_property(v8::Local<v8::Value> holder, const char* name)
{
    return read(holder, v8::Local<v8::Value>(Nan::New(name).ToLocalChecked()));
}

v8::Local<v8::Value> read_entry(v8::Local<v8::Value> holder, uint32_t index)
{
    return read(holder, index);
}

uint32_t array_length(v8::Local<v8::Value> value)
{
    // Typed arrays are no arrays in this sense and give 0, as does a proxy around an array.
    return value->IsArray() ? value.As<v8::Array>()->Length() : 0;
}

// ---- identifiers ----

const ko_jid* convert_raw_jid_toc_with_pool(v8::Local<v8::Value> value, pj_pool_t* pool)
{
    if (!value->IsString()) {
        trace_output() << "convert_raw_jid_toc_with_pool failed, not string\n";
        return nullptr;
    }
    const ko_jid* jid = nullptr;
    // Any status other than 0 is a failure.
    if (const pj_status_t status = ko_jid_create_from_raw(pool, &jid, convert_to_std_string(value)))
        trace_output() << "convert_raw_jid_toc_with_pool failed, cannot create jid from string, result=" << status
                       << '\n';
    return jid;
}

const ko_jid* convert_kyp_jid_toc_with_pool(v8::Local<v8::Value> value, pj_pool_t* pool)
{
    constexpr int32_t ADDRESS = 0;
    constexpr int32_t DEVICE = 1;
    if (!value->IsObject()) {
        trace_output() << "convert_kyp_jid_toc_with_pool failed, not object\n";
        return nullptr;
    }
    // An object in "_jid" goes before the outer properties. So {_jid: {type: 1, user: "a", device:
    // 2}} is read as a device, and {user: "a", server: "b"} as an address.
    const v8::Local<v8::Value> typed = read_property(value, "_jid");
    // A "_jid" that is null is refused, while a missing one leads to the plain form below.
    if (typed->IsNull()) {
        trace_output() << "convert_kyp_jid_toc_with_pool failed, KypJid is null\n";
        return nullptr;
    }
    // Without a "user" the object is taken for no identifier at all, and that is not traced.
    if (!typed->IsObject())
        return read_property(value, "user")->IsUndefined() ? nullptr : address_from_js(value, pool);

    const v8::Local<v8::Value> type = read_property(typed, "type");
    // Needed because to_int32() makes 0 of undefined, and a missing type would then pass for
    // ADDRESS.
    if (!type->IsNumber()) {
        trace_output() << "convert_kyp_jid_toc_with_pool failed, type is invalid\n";
        return nullptr;
    }
    switch (to_int32(type)) {
        case ADDRESS:
            return address_from_js(typed, pool);
        case DEVICE:
            return device_from_js(typed, pool);
        default:
            return nullptr;
    }
}

ko_privacy_token privacy_token_from_js(v8::Local<v8::Value> value)
{
    ko_privacy_token token;
    if (!value->IsUint8Array()) {
        trace_output() << " Error! Privacy token arg not an Uint8 array\n";
        return token;
    }
    // Refers to the array's own memory, so the bytes have to be taken before script runs again.
    const Nan::TypedArrayContents<uint8_t> bytes(value);
    trace_output() << " Privacy token arg is an Uint8 array\n"
                   << " Privacy token length = " << bytes.length() << '\n';
    ko_call_participant_jid_set_privacy_token(&token, *bytes, bytes.length());
    return token;
}

const ko_call_participant_jid* participant_jid_from_js(pj_pool_t* pool, v8::Local<v8::Value> user,
                                                       v8::Local<v8::Value> devices, const ko_privacy_token& token)
{
    // The identifiers and the participant all come from the caller's pool, so the result must not
    // be used after that pool is gone.
    const ko_jid* user_jid = ko_jid_as_user(convert_raw_jid_toc_with_pool(user, pool));
    const size_t device_count = array_length(devices);
    const ko_jid* device_jids[KO_MAX_PARTICIPANT_DEVICES] = {};
    for (uint32_t i = 0; i < std::min(device_count, std::size(device_jids)); i++)
        device_jids[i] = ko_jid_as_device(convert_raw_jid_toc_with_pool(read_entry(devices, i), pool));
    // An empty token is only noted; the participant is created with it all the same.
    if (token.length == 0)
        trace_output() << " Calling ko_call_participant_jid_create2() with empty privacy token\n";

    ko_call_participant_jid* participant = nullptr;
    const pj_status_t status =
        ko_call_participant_jid_create2(pool, &participant, user_jid, &token, device_count, device_jids);
    if (status == PJ_SUCCESS)
        trace_output() << " Participant JID creation success\n";
    else
        trace_output() << " Participant JID creation failure, participant_jid_status = " << status << '\n';
    return participant;
}

// ---- stanzas ----

const ko_xmpp_element* convert_xmpp_toc_with_pool(v8::Local<v8::Value> value, stanza_pool& pool)
{
    ko_xmpp_element* stanza = stanza_reader(pool.get()).read_element(value, 0);
    // Tells the pool which stanza it has to wipe. After a failed read this is null, and
    // read_element() has already wiped the parts.
    pool.set_stanza(stanza);
    return stanza;
}

ko_xmpp_msg_args convert_xmpp_msg_args(v8::Local<v8::Value> value, stanza_pool& pool)
{
    ko_xmpp_msg_args args;
    // The record comes back as it was set up, with nothing read into it.
    if (!value->IsObject())
        return args;
    copy_text(args.peer_platform, read_property(value, "peer_platform"));
    copy_text(args.peer_app_version, read_property(value, "peer_app_version"));
    args.epoch_msec = milliseconds_from_js(read_property(value, "epoch_msec"));
    args.elapsed_msec = milliseconds_from_js(read_property(value, "elapsed_msec"));
    // Only a number counts here: 1 gives true, while a boolean reads as 0 and gives false.
    args.is_offline = int32_from_number(read_property(value, "is_offline")) != 0;
    args.peer_jid = convert_raw_jid_toc_with_pool(read_property(value, "peer_jid"), pool.get());
    // If this fails the record is returned with a null payload and the other fields filled, so
    // callers have to look at the payload themselves. It lives in the pool, as peer_jid does, and
    // the record must not outlive either.
    args.payload = convert_xmpp_toc_with_pool(read_property(value, "payload"), pool);
    return args;
}

ko_xmpp_ack_args convert_xmpp_ack_args(v8::Local<v8::Value> value, stanza_pool& pool)
{
    ko_xmpp_ack_args args;
    if (!value->IsObject())
        return args;
    copy_text(args.type, read_property(value, "type"));
    // Must be a number: the text "404" gives 0.
    args.error = uint32_from_number(read_property(value, "error"));
    args.peer_jid = convert_raw_jid_toc_with_pool(read_property(value, "peer_jid"), pool.get());
    // As with the payload of a message, a stanza that can't be read leaves null here and the rest
    // of the record in place.
    args.ack = convert_xmpp_toc_with_pool(read_property(value, "ack"), pool);
    return args;
}
