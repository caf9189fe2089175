/// Identifiers: made from texts, compared, and put into texts.

#include <ko/jid.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>

#include <ko/service.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>

namespace {

// Makes JIDs from texts or parts, compares them and prepares them for messages and logs.
// parse_raw() splits a raw text into views, and the public functions choose from these what
// make_jid() writes into the pool; only the JID of the call server is a static record shared by
// all. A record keeps two texts: `text`, which always shows a device's number and is used for
// comparing, and `raw_text`, the form for exchange, which may leave it out. Functions that fill
// `out` leave it alone on failure. At the end, users and their devices are gathered into
// participants, with the primary device in front.
struct server_name {
    ko_jid_server_kind kind;
    std::string_view name;
};
// Searched by name when reading and by kind when writing, so each may stand here only once. The
// names are also handed out as C strings and must be literals.
constexpr server_name SERVER_NAMES[] = {
    {KO_JID_SERVER_USER, KO_SERVICE_USER_DOMAIN},
    {KO_JID_SERVER_GROUP, KO_SERVICE_GROUP_DOMAIN},
    {KO_JID_SERVER_CALL, "call"},
    {KO_JID_SERVER_LID, "lid"},
};

ko_jid_server_kind user_server(bool is_lid)
{
    return is_lid ? KO_JID_SERVER_LID : KO_JID_SERVER_USER;
}

/// Refuses what records could only hold cut short, or up to a zero byte: it would then read as another JID.
pj_status_t make_jid(pj_pool_t* pool, const ko_jid** out, ko_jid_type type, ko_jid_server_kind server_kind,
                     std::string_view user, int32_t device = 0)
{
    if (!pool || !out)
        return pj_invalid_arg();
    if (user.size() >= KO_JID_TEXT_SIZE || user.find('\0') != user.npos)
        return PJ_EINVAL;

    std::string text(user);
    std::string raw_text(user);
    // Device 2 of user 123 has the text "123:2@..." and the raw text "123.0:2@...", while device 0
    // has "123:0@..." and plain "123@...". With a LID both texts read "123:2@lid" or "123:0@lid".
    if (type == KO_JID_DEVICE) {
        const std::string suffix = ":" + std::to_string(device);
        text += suffix;
        if (server_kind == KO_JID_SERVER_LID)
            raw_text += suffix;
        else if (device != 0)
            raw_text += ".0" + suffix;
    }
    const std::string server = std::string("@") + ko_jid_server_name(server_kind);
    text += server;
    raw_text += server;
    // Checked again because suffix and server can take a user that fits over the limit. Being
    // shorter than the size leaves room for the zero byte.
    if (std::max(text.size(), raw_text.size()) >= KO_JID_TEXT_SIZE)
        return PJ_EINVAL;

    auto* jid = pj_pool_new<ko_jid>(pool);
    // What was allocated before a failure stays in the pool until the pool goes.
    if (!jid || !pj_strdup_with_null(pool, &jid->user, user) || !pj_strdup_with_null(pool, &jid->text, text) ||
        !pj_strdup_with_null(pool, &jid->raw_text, raw_text))
        return PJ_ENOMEM;
    jid->type = type;
    jid->server_kind = server_kind;
    jid->device = device;
    *out = jid;
    return PJ_SUCCESS;
}

// ---- raw texts ----

/// A raw text in its parts, which point into it.
struct raw_jid {
    ko_jid_server_kind server_kind = KO_JID_SERVER_USER;
    // For "123.0:2@lid" this is "123.0:2", and `plain_user` is "123".
    std::string_view user;  ///< as written, with agent and device
    std::string_view plain_user;
    bool has_device = false;
    int32_t device = 0;

    bool is_user_or_device() const { return server_kind == KO_JID_SERVER_USER || server_kind == KO_JID_SERVER_LID; }
};

/// Reads "USER", "USER.AGENT", "USER:DEVICE" or "USER.AGENT:DEVICE".
bool parse_user(raw_jid* jid)
{
    const size_t colon = jid->user.find(':');
    // A separator that isn't found has the position npos, the largest there is, so the minimum
    // works with either, both or none of them.
    jid->plain_user = jid->user.substr(0, std::min(jid->user.find('.'), colon));
    if (jid->plain_user.empty())
        return false;
    // Nothing after the colon counts as no device, so "123:" is accepted with `has_device` false.
    if (colon == jid->user.npos || colon + 1 == jid->user.size())
        return true;

    // All of it must be a number: what is cut off would make it another device's.
    const char* end = jid->user.data() + jid->user.size();
    // "123:2x" fails because reading stops before the end, and "123:99999999999" because the
    // number doesn't fit.
    const auto [rest, error] = std::from_chars(jid->user.data() + colon + 1, end, jid->device);
    jid->has_device = error == std::errc() && rest == end;
    return jid->has_device;
}

pj_status_t parse_raw(raw_jid* jid, std::string_view text)
{
    const size_t at = text.find('@');
    if (at != text.npos)
        jid->user = text.substr(0, at);
    // A text without an @ is taken as the name of a server alone.
    const std::string_view server = at == text.npos ? text : text.substr(at + 1);

    const auto* known = std::ranges::find(SERVER_NAMES, server, &server_name::name);
    if (known == std::end(SERVER_NAMES))
        return PJ_EINVAL;
    jid->server_kind = known->kind;
    // Only the call server may stand without a user: "call" is the server itself, while a bare
    // user or group domain is refused.
    const bool is_ok =
        jid->is_user_or_device() ? parse_user(jid) : jid->server_kind == KO_JID_SERVER_CALL || !jid->user.empty();
    return is_ok ? PJ_SUCCESS : PJ_EINVAL;
}

/// The same for texts that must name a user or a device.
pj_status_t parse_raw_user(raw_jid* jid, std::string_view text)
{
    const pj_status_t status = parse_raw(jid, text);
    if (status != PJ_SUCCESS || jid->is_user_or_device())
        return status;
    // The text was read well but names a call or its server. The status of its own lets callers
    // tell that from a malformed text or a group.
    return jid->server_kind == KO_JID_SERVER_CALL ? PJ_EIGNORED : PJ_EINVAL;
}

}  // namespace

const char* ko_jid_server_name(ko_jid_server_kind kind)
{
    const auto* known = std::ranges::find(SERVER_NAMES, kind, &server_name::kind);
    return known == std::end(SERVER_NAMES) ? nullptr : known->name.data();
}

void ko_jid_copy_from(ko_jid_copy* copy, const ko_jid* jid)
{
    *copy = {};
    // The copy is emptied before this, so a null JID leaves an empty copy and not the previous
    // content.
    if (!jid)
        return;
    copy->type = jid->type;
    copy->server_kind = jid->server_kind;
    copy->device = jid->device;
    pj_copy_pj_str_to_cstr(copy->user, sizeof copy->user, &jid->user);
}

// ---- making JIDs ----

pj_status_t ko_jid_create_user(pj_pool_t* pool, const ko_jid** out, std::string_view user)
{
    return ko_jid_create_user_ex(pool, out, user, false);
}

pj_status_t ko_jid_create_user_ex(pj_pool_t* pool, const ko_jid** out, std::string_view user, bool is_lid)
{
    return make_jid(pool, out, KO_JID_USER, user_server(is_lid), user);
}

pj_status_t ko_jid_create_device(pj_pool_t* pool, const ko_jid** out, std::string_view user, int32_t device)
{
    return ko_jid_create_device_ex(pool, out, user, device, false);
}

pj_status_t ko_jid_create_device_ex(pj_pool_t* pool, const ko_jid** out, std::string_view user, int32_t device,
                                    bool is_lid)
{
    return make_jid(pool, out, KO_JID_DEVICE, user_server(is_lid), user, device);
}

pj_status_t ko_jid_create_primary_device(pj_pool_t* pool, const ko_jid** out, const ko_jid* jid)
{
    // Takes a user or a device, and stops null before ko_jid_is_lid() would read through it.
    // Device 2 of user 123 gives device 0 of 123, on the same server.
    if (!ko_jid_as_user(jid) && !ko_jid_as_device(jid))
        return pj_invalid_arg();
    return ko_jid_create_device_ex(pool, out, pj_str_view(jid->user), 0, ko_jid_is_lid(jid));
}

pj_status_t ko_jid_create_group(pj_pool_t* pool, const ko_jid** out, std::string_view id)
{
    return make_jid(pool, out, KO_JID_GROUP, KO_JID_SERVER_GROUP, id);
}

pj_status_t ko_jid_create_call(pj_pool_t* pool, const ko_jid** out, std::string_view call_id)
{
    return make_jid(pool, out, KO_JID_CALL, KO_JID_SERVER_CALL, call_id);
}

pj_status_t ko_jid_user_from_device(pj_pool_t* pool, const ko_jid** out, const ko_jid* device)
{
    if (!ko_jid_as_device(device))
        return pj_invalid_arg();
    return ko_jid_create_user_ex(pool, out, pj_str_view(device->user), ko_jid_is_lid(device));
}

const ko_jid* ko_jid_server_jid()
{
    // The arrays are static because the record points to them for as long as the program runs.
    // They aren't const because pj_str_t doesn't hold pointers to const.
    static char empty[] = "";
    static char text[] = "call";
    static const ko_jid jid{.type = KO_JID_CALL_SERVER,
                            .server_kind = KO_JID_SERVER_CALL,
                            .user = {empty, 0},
                            .text = {text, sizeof text - 1},
                            .raw_text = {text, sizeof text - 1}};
    return &jid;
}

// ---- reading raw texts ----

pj_status_t ko_jid_create_from_raw(pj_pool_t* pool, const ko_jid** out, std::string_view text)
{
    raw_jid jid;
    // `jid` only points into `text`; the functions called below copy what they keep.
    if (const pj_status_t status = parse_raw(&jid, text); status != PJ_SUCCESS)
        return status;

    if (jid.server_kind == KO_JID_SERVER_GROUP)
        return ko_jid_create_group(pool, out, jid.user);
    if (jid.server_kind == KO_JID_SERVER_CALL && !jid.user.empty())
        return ko_jid_create_call(pool, out, jid.user);
    if (jid.server_kind == KO_JID_SERVER_CALL)
        return ko_jid_clone(pool, out, ko_jid_server_jid());
    const bool is_lid = jid.server_kind == KO_JID_SERVER_LID;
    // With a device the agent is dropped, so "123.0:2" is device 2 of 123. Without one the user
    // stays as written, and "123.0" remains "123.0".
    return jid.has_device ? ko_jid_create_device_ex(pool, out, jid.plain_user, jid.device, is_lid)
                          : ko_jid_create_user_ex(pool, out, jid.user, is_lid);
}

pj_status_t ko_jid_create_group_from_raw(pj_pool_t* pool, const ko_jid** out, std::string_view text)
{
    raw_jid jid;
    const pj_status_t status = parse_raw(&jid, text);
    // Every failure becomes PJ_EINVAL, whatever parse_raw() or the server would suggest.
    if (status != PJ_SUCCESS || jid.server_kind != KO_JID_SERVER_GROUP)
        return PJ_EINVAL;
    return ko_jid_create_group(pool, out, jid.user);
}

pj_status_t ko_jid_create_device_from_raw(pj_pool_t* pool, const ko_jid** out, std::string_view text)
{
    raw_jid jid;
    const pj_status_t status = parse_raw_user(&jid, text);
    if (status != PJ_SUCCESS)
        return status;
    // A text without a device leaves the number at 0, so the name of a user gives the primary
    // device.
    return ko_jid_create_device_ex(pool, out, jid.plain_user, jid.device, jid.server_kind == KO_JID_SERVER_LID);
}

pj_status_t ko_call_user_jid_from_string(pj_pool_t* pool, const ko_jid** out, std::string_view text)
{
    raw_jid jid;
    const pj_status_t status = parse_raw_user(&jid, text);
    if (status != PJ_SUCCESS)
        return status;
    // Agent and device are both dropped: "123.0:2" gives the user 123. ko_jid_create_from_raw()
    // would make a device of it.
    return ko_jid_create_user_ex(pool, out, jid.plain_user, jid.server_kind == KO_JID_SERVER_LID);
}

pj_status_t ko_jid_clone(pj_pool_t* pool, const ko_jid** out, const ko_jid* jid)
{
    if (!out || !jid)
        return pj_invalid_arg();
    // Built from its parts, this one would get the text "@call" and no longer equal the original,
    // so the shared record is returned and the pool isn't used.
    if (jid->type == KO_JID_CALL_SERVER) {
        *out = ko_jid_server_jid();
        return PJ_SUCCESS;
    }
    return make_jid(pool, out, jid->type, jid->server_kind, pj_str_view(jid->user), jid->device);
}

// ---- asking ----

bool ko_jid_equal(const ko_jid* a, const ko_jid* b)
{
    // Two nulls are equal, one null is not. User 123 and device 0 of 123 differ, because the text
    // of a device always has its number.
    return a == b || (a && b && pj_strcmp(&a->text, &b->text) == 0);
}

bool ko_jid_equal_typed(const ko_jid* a, const ko_jid* b)
{
    // Types matter where texts coincide: a user made with the name "123:0" has the same text as
    // device 0 of 123.
    return ko_jid_equal(a, b) && (a == b || a->type == b->type);
}

bool ko_jid_is_meant_by(const ko_jid* jid, std::string_view raw_text)
{
    raw_jid meant;
    // Compares without creating a record. No device in the text means 0, so "123@..." fits both
    // user 123 and its device 0, while "123.0@..." fits neither, as without a device the agent
    // counts as part of the user.
    return jid && parse_raw_user(&meant, raw_text) == PJ_SUCCESS && meant.server_kind == jid->server_kind &&
           (meant.has_device ? meant.plain_user : meant.user) == pj_str_view(jid->user) && meant.device == jid->device;
}

const ko_jid* ko_jid_as_user(const ko_jid* jid)
{
    return jid && jid->type == KO_JID_USER ? jid : nullptr;
}

const ko_jid* ko_jid_as_device(const ko_jid* jid)
{
    return jid && jid->type == KO_JID_DEVICE ? jid : nullptr;
}

const ko_jid* ko_jid_as_call(const ko_jid* jid)
{
    return jid && jid->type == KO_JID_CALL ? jid : nullptr;
}

bool ko_jid_is_lid(const ko_jid* jid)
{
    // The JID must not be null here, unlike in the ko_jid_as_ functions.
    return jid->server_kind == KO_JID_SERVER_LID;
}

bool ko_jid_device_is_primary(const ko_jid* device)
{
    return device->device == 0;
}

const pj_str_t* ko_jid_get_user_jid_text(const ko_jid* jid)
{
    return jid ? &jid->raw_text : nullptr;
}

std::string_view ko_jid_get_redacted(const ko_jid* jid)
{
    constexpr size_t SHOWN = 4;
    if (!jid)
        return {};
    const std::string_view text = pj_str_view(jid->text);
    size_t end = 0;
    // `end` is where the hidden part is measured from: the last four characters before it and
    // everything after it are shown. Device 2 of 1234567 becomes "4567:2@...", and the group
    // 1234567-890 becomes "4567-890@...". For a group without a hyphen only the last four
    // characters of the whole text are left. JIDs of calls are shown in full.
    if (jid->type == KO_JID_USER || jid->type == KO_JID_DEVICE)
        end = pj_str_view(jid->user).size();
    else if (jid->type == KO_JID_GROUP)
        end = std::min(text.find('-'), text.size());
    // Reaches to the end of the text, where a zero byte follows, so data() can be logged as a C
    // string.
    return text.substr(end > SHOWN ? end - SHOWN : 0);
}

// ---- participants ----

pj_status_t ko_call_participant_jid_create2(pj_pool_t* pool, ko_call_participant_jid** out, const ko_jid* user,
                                            const ko_privacy_token* token, size_t device_count,
                                            const ko_jid* const* devices)
{
    if (!pool || !out || !user || !devices)
        return pj_invalid_arg();
    // The count is checked before the search, which would otherwise read past the devices.
    if (device_count == 0 || device_count > KO_MAX_PARTICIPANT_DEVICES ||
        std::find(devices, devices + device_count, nullptr) != devices + device_count)
        return PJ_EINVAL;

    auto* participant = pj_pool_new<ko_call_participant_jid>(pool);
    if (!participant)
        return PJ_ENOMEM;
    // Only pointers are stored: the user and the devices must live as long as the participant.
    // ko_call_participant_jid_clone() gives one that stands by itself.
    participant->user = user;
    if (token)
        participant->privacy_token = *token;
    participant->device_count = device_count;
    std::copy_n(devices, device_count, participant->devices);
    // Brings the primary device to the front by a swap: 3, 2, 0 becomes 0, 2, 3. Without a primary
    // device, or with a single device, the order stays.
    for (size_t i = device_count - 1; i > 0; i--) {
        if (ko_jid_device_is_primary(participant->devices[i])) {
            std::swap(participant->devices[0], participant->devices[i]);
            break;
        }
    }
    *out = participant;
    return PJ_SUCCESS;
}

pj_status_t ko_call_participant_jid_clone(pj_pool_t* pool, ko_call_participant_jid** out,
                                          const ko_call_participant_jid* jid)
{
    if (!pool || !out || !jid)
        return pj_invalid_arg();

    // The copy brings the token and the count along, but its pointers still lead to the original's
    // JIDs until the lines below replace them.
    auto* clone = pj_pool_new<ko_call_participant_jid>(pool, *jid);
    if (!clone)
        return PJ_ENOMEM;
    pj_status_t status = ko_jid_clone(pool, &clone->user, jid->user);
    for (size_t i = 0; i < jid->device_count && status == PJ_SUCCESS; i++)
        status = ko_jid_clone(pool, &clone->devices[i], jid->devices[i]);
    if (status == PJ_SUCCESS)
        *out = clone;
    return status;
}

pj_status_t ko_call_participant_jid_set_privacy_token(ko_privacy_token* token, const void* data, size_t length)
{
    if (!token || (!data && length > 0))
        return pj_invalid_arg();
    *token = {};
    // The token is empty by now, so data that is too long leaves no token and not the old one.
    if (length > sizeof token->data)
        return pj_invalid_arg(PJ_ETOOSMALL);
    // memcpy() must not get a null pointer even for zero bytes, and null is allowed here when the
    // length is 0.
    if (length > 0)
        std::memcpy(token->data, data, length);
    token->length = static_cast<uint8_t>(length);
    return PJ_SUCCESS;
}

bool ko_call_participant_jid_array_all_lid(const ko_call_participant_jid* const* jids, size_t count)
{
    if (!jids) {
        pj_invalid_arg();
        return false;
    }
    // An empty array counts as all LIDs. A missing participant or user is reported and makes the
    // answer false.
    return std::all_of(jids, jids + count, [](const ko_call_participant_jid* jid) {
        if (!jid || !jid->user) {
            pj_invalid_arg();
            return false;
        }
        return ko_jid_is_lid(jid->user);
    });
}
