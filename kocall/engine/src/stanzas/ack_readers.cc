/// Reads the service's answers to stanzas.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>

#include "element_readers.h"
#include "message_header.h"
#include "received_message.h"

namespace {

/// Some calls go on when the service could not do all that an offer asked for.
constexpr uint32_t PARTIAL_SUCCESS = 207;

/// An acknowledgement while it is read.
class ack_reader {
public:
    // Only a reference to `args` is kept, for the peer's JID in start(), so `args` has to outlive
    // the reader. `error` and `ack` are members of their own, which the readers below use
    // directly.
    ack_reader(const ko_xmpp_ack_args& args, call_message_type type, received_message* out)
        : error(args.error), ack(args.ack), args_(args), type_(type), out_(out)
    {
    }

    /// Makes the record. `call`, one of the ack's elements, names the call; some kinds are about none.
    template <class Record>
    Record* start(const xmpp_node& call = {})
    {
        // Without `call` the id stays empty and goes into the header like that; link acks are made
        // this way.
        std::string_view call_id;
        if (call) {
            call_id = call.text("call-id");
            if (call_id.empty()) {
                // An empty text alone doesn't tell a missing attribute from an empty one, so has()
                // picks the message for the log. The status is PJ_EINVAL in both cases.
                refuse(call.has("call-id") ? "call_id is empty" : "cannot find call-id");
                return nullptr;
            }
        }
        // The record is made before its fields are read. A reader that refuses later leaves it
        // partly filled in `out_`, so its content counts only when convert_xmpp_ack_to_msg() gives
        // PJ_SUCCESS.
        auto* message = out_->make<Record>();
        if (!message) {
            refuse("cannot allocate memory for msg");
            // refuse() only logs. Without this call, the lack of memory would be reported as
            // PJ_EINVAL, like a malformed ack.
            fail(PJ_ENOMEM);
            return nullptr;
        }
        if (!call_message_header_init_from_jid(pool(), message, type_, call_id, field_text(args_.peer_jid_text),
                                               args_.peer_jid, {})) {
            refuse("failed to fill common header");
            return nullptr;
        }
        return message;
    }

    /// Without it, an ack that was not read gives PJ_EINVAL.
    bool fail(pj_status_t status)
    {
        failure_ = status;
        return false;
    }
    /// The ack carries nothing to act on: return in.ignore();
    bool ignore() { return fail(PJ_EIGNORED); }

    pj_pool_t* pool() const { return out_->pool(); }
    const char* name() const { return call_message_type_name(type_); }
    pj_status_t failure() const { return failure_; }

    const uint32_t error;  ///< of the service; 0: it did what it was asked for
    const xmpp_node ack;

private:
    const ko_xmpp_ack_args& args_;
    call_message_type type_;
    received_message* out_;
    pj_status_t failure_ = PJ_EINVAL;
};

/// False for an empty or too long one.
bool read_link_token(const xmpp_node& element, char (&out)[KO_LINK_TOKEN_SIZE])
{
    const std::string_view token = element.text("token");
    return !token.empty() && copy_text_to_field(out, token);
}

// ---- the devices that an offer did not reach, and those that it did ----

bool add_error(uint32_t code, std::string_view jid, offer_ack_error_list* out)
{
    // The list is shorter than a group call can be.
    if (out->count == std::size(out->entries))
        return true;
    // The entry is counted before its JID is copied. When the JID doesn't fit, a half-filled entry
    // stays in the list, which does no harm as long as callers refuse the whole ack on false, as
    // both do here.
    offer_ack_error_entry& entry = out->entries[out->count++];
    entry.code = code;
    return copy_text_to_field(entry.raw_jid, jid);
}

// Puts each error element into the list and makes the peer from the first one. `errors` must not
// be empty, because front() is used at the end; the offer reader calls collect_errors() instead
// when there are none.
bool read_errors(const ack_reader& in, const std::vector<xmpp_node>& errors, offer_ack_message* out)
{
    // Error elements beyond the size of the list refuse the ack, while add_error() drops what is
    // too much without a word. That leniency is for collect_errors(), where the entries come from
    // a list of participants.
    if (errors.size() > std::size(out->errors.entries))
        return refuse("bad errors size %zu", errors.size());

    // An element without a code of its own takes the one of the ack: in an ack with error 207, an
    // element with code 404 is listed as 404, and one without a code as 207.
    for (const xmpp_node& error : errors) {
        const std::string_view jid = error.text("jid");
        if (jid.empty() || !add_error(error.number("code", in.error), jid, &out->errors))
            return refuse("cannot find jid or jid is bad in error node");
    }
    // A call between two has only one peer.
    const ko_jid* peer = nullptr;
    // Drops what the "user" element or the target of the offer had put here, devices included, so
    // that nothing of it mixes with the peer made from the first error.
    out->peer = {};
    return ko_call_user_jid_from_string(in.pool(), &peer, errors.front().text("jid")) == PJ_SUCCESS &&
           fill_participant_from_jid(in.pool(), peer, out->errors.entries[0].code, &out->peer);
}

/// Without errors of their own, those of the participants count.
bool collect_errors(offer_ack_message* out)
{
    // The peer goes first, and when it has an error the participants are not looked at: the list
    // then gets this one entry. Participants count when the peer's code is 0.
    if (out->peer.error_code != 0 && !add_error(out->peer.error_code, pj_str_view(out->peer.jid->text), &out->errors))
        return refuse("cannot fill error list from user!");
    if (out->peer.error_code != 0)
        return true;

    // Participants with code 0 were reached and are skipped. Once the list is full, add_error()
    // still returns true, so the remaining errors are left out and the ack is accepted.
    for (const group_participant_info& user :
         std::span(out->group_info.participants, out->group_info.participant_count)) {
        if (user.error_code != 0 && !add_error(user.error_code, pj_str_view(user.jid->text), &out->errors))
            return refuse("cannot fill error list from user in group_info");
    }
    return true;
}

/// The numbers by which the relays know the peer's devices. Those that can't be read are missing, and no more.
void read_device_pids(const ack_reader& in, const xmpp_node& relay, offer_ack_message* out)
{
    // A relay element that lists no participants has one number for the peer, read earlier into
    // `relay_info`. It goes to the first device, so read_relay_element() must have run before.
    const std::vector<xmpp_node> participants = relay.children("participant");
    if (participants.empty())
        out->peer.devices[0].pid = out->relay_info.peer_pid;

    // Limited to the devices that were filled in, so that a JID is not compared with unused
    // entries of the array.
    const std::span devices(out->peer.devices, out->peer.device_count);
    // refuse() is called here for its log line alone, as the function returns nothing and the ack
    // stays valid. An element that can't be read ends the loop, and devices matched before it keep
    // their numbers; a readable JID that belongs to no known device is just skipped.
    for (const xmpp_node& participant : participants) {
        if (!participant.has("jid")) {
            refuse("cannot find jid in participant");
            return;
        }
        const ko_jid* jid = nullptr;
        if (ko_jid_create_device_from_raw(in.pool(), &jid, participant.text("jid")) != PJ_SUCCESS) {
            refuse("cannot parse device jid in participant");
            return;
        }
        // Matched by JID and not by position, so the relay may list the devices in another order
        // than the peer's own list.
        const auto device = std::ranges::find_if(
            devices, [jid](const group_device_info& candidate) { return ko_jid_equal(candidate.jid, jid); });
        if (device == devices.end()) {
            refuse("ignore unknown participant");
            continue;
        }
        if (participant.get("pid", &device->pid) != PJ_SUCCESS) {
            refuse("cannot find pid for a participant");
            return;
        }
    }
}

/// What a call needs that goes on.
bool read_call_set_up(const ack_reader& in, const xmpp_node& relay, bool is_group, offer_ack_message* out)
{
    // A call between two needs both the settings and the relays, and is refused without either. A
    // group call may come without them, but a relay element or settings that are there must be
    // readable.
    const bool has_settings = static_cast<bool>(in.ack.child("voip_settings"));
    if (!is_group && !has_settings)
        return refuse("voip settings is missing in 1:1 call offer ack");
    if (!is_group && (!relay || !read_relay_element(relay, &out->relay_info)))
        return refuse("error during parsing relay info");
    if (is_group && relay && !read_relay_element(relay, &out->relay_info))
        return refuse("Failed to parse relay info in offer ack in group call");
    if (!has_settings)
        return true;

    // One ack may bring several sets, up to one for each device of a participant, where the other
    // acks take a single one. A count of 0 means failure; read_voip_settings() has then logged the
    // cause already, and the line here adds where it happened.
    out->voip_params_count = read_voip_settings(in.pool(), in.ack, true, &out->voip_params, KO_MAX_PARTICIPANT_DEVICES);
    return out->voip_params_count > 0 || refuse("error parse voip params");
}

// ---- one reader for each acknowledgement; false: it is to be refused or ignored ----

template <class Record>
bool read_ack(ack_reader& in);

// The steps depend on each other: start() makes the record, "user" or the target gives the peer,
// the set-up gives the relays, the errors may replace the peer, and the numbers of the devices
// come last because they need both relays and peer.
template <>
bool read_ack<offer_ack_message>(ack_reader& in)
{
    const std::vector<xmpp_node> errors = in.ack.children("error");
    const xmpp_node user = in.ack.child("user");
    const xmpp_node relay = in.ack.child("relay");
    const xmpp_node group_info = in.ack.child("group_info");
    // An error code has to say whom it concerns, by error elements, a user or a group. A bare code
    // is refused before a record is made.
    if (in.error != 0 && errors.empty() && !user && !group_info)
        return refuse(
            "Error nodes must be present for legacy ack which doesn't have <user> or <group_info> and when there is a "
            "valid error code ");

    // The first of these elements that exists names the call: the group, else the relays, else the
    // first error. An ack with relays and errors thus takes the call-id from the relays. "user" is
    // not asked for it.
    const xmpp_node call = group_info ? group_info : relay ? relay : errors.empty() ? xmpp_node() : errors.front();
    if (!call)
        return refuse("cannot find call-id");
    auto* message = in.start<offer_ack_message>(call);
    if (!message)
        return false;

    message->error_code = in.error;
    message->is_joinable = call.text("joinable") == "1";
    read_fieldstat_upload_settings(in.ack, &message->fieldstat);
    if (user && !fill_user_info_from_user_node(in.pool(), user, &message->peer))
        return false;
    if (group_info && !read_group_info(in.pool(), group_info, &message->group_info))
        return refuse("error converting group info");

    // With 0 or 207 the call goes on and its set-up is required. With another code, say 404,
    // missing relays or settings are no reason to refuse, and the record tells mainly who failed.
    const bool goes_on = in.error == 0 || in.error == PARTIAL_SUCCESS;
    if (goes_on && !read_call_set_up(in, relay, static_cast<bool>(group_info), message))
        return false;
    // Without a "user" element the peer is the user that the offer went to, with the code of the
    // ack. It must be filled in before the errors are collected, as collect_errors() looks at the
    // peer's code.
    if (goes_on && !group_info && !user &&
        !fill_participant_from_jid(in.pool(), message->target_user_jid, in.error, &message->peer))
        return false;

    // Error elements win over the codes in "user" and "group_info", which are used only when there
    // are none. This may replace the peer and its devices, so it has to come before the numbers of
    // the devices are read.
    if (errors.empty() ? !collect_errors(message) : !read_errors(in, errors, message))
        return false;
    if (goes_on && !group_info)
        read_device_pids(in, relay, message);
    return true;
}

// The "video" element names the call and tells the kind of settings, while the settings themselves
// are children of the ack. Without that element there is nothing to act on, and the result is
// PJ_EIGNORED.
template <>
bool read_ack<video_state_ack_message>(ack_reader& in)
{
    const xmpp_node video = in.ack.child("video");
    if (!video)
        return in.ignore();
    auto* message = in.start<video_state_ack_message>(video);
    if (!message)
        return false;
    // When the element names no kind, settings are not expected and this succeeds without any.
    if (!read_typed_voip_settings(in.pool(), video, in.ack, &message->voip_params_type, &message->voip_params))
        return refuse("cannot parse voip settings");
    return true;
}

// An accept that the service rejected. The record is the same as for a good ack, but only the code
// and the device that the error names are filled in; relays and settings are not read.
bool read_accept_nack(ack_reader& in)
{
    const xmpp_node error = in.ack.child("error");
    if (!error)
        return refuse("Accept ACK: error attribute = %u present but error node not present", in.error);
    auto* message = in.start<accept_ack_message>(error);
    if (!message)
        return false;

    PJ_LOG(3, SENDER, "Accept ACK: error code = %u. Treating as an Accept NACK", in.error);
    message->error_code = in.error;
    if (!error.has("jid"))
        return refuse("Accept ACK: cannot find jid");
    if (ko_jid_create_device_from_raw(in.pool(), &message->error_device, error.text("jid")) != PJ_SUCCESS)
        return refuse("Accept ACK: failed to create error raw device JID from XMPP Ack");
    return true;
}

// A code other than 0 goes to read_accept_nack(). A good ack without an "accept" element is
// ignored; with one, the relays are required and the settings optional.
template <>
bool read_ack<accept_ack_message>(ack_reader& in)
{
    if (in.error != 0)
        return read_accept_nack(in);
    const xmpp_node accept = in.ack.child("accept");
    if (!accept)
        return in.ignore();
    auto* message = in.start<accept_ack_message>(accept);
    if (!message)
        return false;

    const xmpp_node relay = in.ack.child("relay");
    if (!relay || !read_relay_element(relay, &message->relay_info))
        return refuse("error during parsing relay info");
    if (in.ack.child("voip_settings")) {
        // The kind comes from what was accepted: a "video" child of "accept" means video, its
        // absence audio.
        message->voip_params_type = accept.child("video") ? kMediaTypeVideo : kMediaTypeAudio;
        if (!read_voip_settings(in.pool(), in.ack, true, &message->voip_params))
            return refuse("cannot parse voip settings");
    }
    return true;
}

template <>
bool read_ack<lobby_ack_message>(ack_reader& in)
{
    // One lookup serves both outcomes, because "error" and "group_info" each carry the call-id
    // that start() needs.
    const xmpp_node call = in.ack.child(in.error != 0 ? "error" : "group_info");
    if (!call) {
        // Even with an error code the result is PJ_EIGNORED and not PJ_EINVAL when the element is
        // missing: the line goes to the log, and the ack is passed over.
        if (in.error != 0)
            refuse("LobbyAck: got error %u but error node not present", in.error);
        return in.ignore();
    }
    auto* message = in.start<lobby_ack_message>(call);
    if (!message)
        return false;
    message->error_code = in.error;
    // In a nack `call` is the error element, which is not to be read as a group.
    if (in.error == 0 && !read_group_info(in.pool(), call, &message->group_info))
        return refuse("error converting group info");
    return true;
}

// A nack is a valid result here: the function returns true with the code set and the token and
// media left as they were made. Users of the record have to look at `error_code` first.
template <>
bool read_ack<link_create_ack_message>(ack_reader& in)
{
    auto* message = in.start<link_create_ack_message>();
    if (!message)
        return false;
    message->error_code = in.error;
    if (in.error != 0)
        return true;

    const xmpp_node link = in.ack.child("link_create");
    if (!link)
        return refuse("LinkCreateAck: link_create node not present in ack");
    // Asked separately so that the log tells a missing attribute from a token that is empty or too
    // long, for which read_link_token() returns false in the same way.
    if (!link.has("token"))
        return refuse("LinkCreateAck: cannot find token attr");
    if (!read_link_token(link, message->link_token))
        return refuse("LinkCreateAck: failed to fill token");
    if (!link.has("media"))
        return refuse("LinkCreateAck: cannot find media attr");
    message->media_type = media_type_from_text(link.text("media"));
    return true;
}

/// Heartbeats and screen sharing: the service only answers when something is wrong.
template <>
bool read_ack<error_ack_message>(ack_reader& in)
{
    if (in.error == 0)
        return in.ignore();
    const xmpp_node error = in.ack.child("error");
    // Several kinds of message share this record, so the log takes the name from the type and not
    // from a fixed text.
    if (!error)
        return refuse("%s: got error %u but error node not present", in.name(), in.error);
    auto* message = in.start<error_ack_message>(error);
    if (!message)
        return false;
    message->error_code = in.error;
    return true;
}

// Fills the record that the caller has made and given its code. The token is required in a nack as
// well, since the record has no call-id and the token is what tells which link was asked about.
bool read_link_query_nack(const ack_reader& in, link_query_ack_message* out)
{
    const xmpp_node error = in.ack.child("error");
    if (!error)
        return refuse("LinkQueryNack: got error %u but error node not present", in.error);
    if (!error.has("token"))
        return refuse("LinkQueryNack: cannot find token");
    return read_link_token(error, out->link_token) || refuse("LinkQueryNack: failed to fill token");
}

template <>
bool read_ack<link_query_ack_message>(ack_reader& in)
{
    auto* message = in.start<link_query_ack_message>();
    if (!message)
        return false;
    // Set before the two outcomes part, so that the record of a nack has it too.
    message->error_code = in.error;
    if (in.error != 0)
        return read_link_query_nack(in, message);

    const xmpp_node link = in.ack.child("link_query");
    if (!link)
        return refuse("LinkQueryAck: link_query node not present in ack");
    if (!link.has("token"))
        return refuse("LinkQueryAck: cannot find token attr");
    if (!read_link_token(link, message->link_token))
        return refuse("LinkQueryAck: failed to fill token");
    if (!link.has("media"))
        return refuse("LinkQueryAck: cannot find media attr");
    message->media_type = media_type_from_text(link.text("media"));
    if (!link.has("link_creator"))
        return refuse("LinkQueryAck: cannot find link_creator attr");
    if (ko_call_user_jid_from_string(in.pool(), &message->link_creator, link.text("link_creator")) != PJ_SUCCESS)
        return refuse("LinkQueryAck: failed to fill link_creator");
    return true;
}

// Makes its own record, without a call: a link that could not be joined is identified by its
// token, whereas a successful join takes the call-id from "group_info".
bool read_link_join_nack(ack_reader& in)
{
    const xmpp_node error = in.ack.child("error");
    if (!error)
        return refuse("LinkJoinAck: got error %u but error node not present", in.error);
    auto* message = in.start<link_join_ack_message>();
    if (!message)
        return false;
    message->error_code = in.error;
    if (!error.has("token"))
        return refuse("LinkJoinAck: cannot find token attr");
    return read_link_token(error, message->link_token) || refuse("LinkJoinAck: failed to fill token");
}

// Joining gives all at once that an offer would have brought: the creator of the call, the group
// and the settings. Each of them is required, and the ack is refused at the first one missing.
// `error_code` is written only in the nack.
template <>
bool read_ack<link_join_ack_message>(ack_reader& in)
{
    if (in.error != 0)
        return read_link_join_nack(in);
    const xmpp_node group_info = in.ack.child("group_info");
    if (!group_info)
        return refuse("LinkJoinAck group_info not present");
    auto* message = in.start<link_join_ack_message>(group_info);
    if (!message)
        return false;

    read_fieldstat_upload_settings(in.ack, &message->fieldstat);
    if (!group_info.has("call-creator"))
        return refuse("LinkJoinAck: cannot find call-creator attr");
    if (ko_jid_create_device_from_raw(in.pool(), &message->call_creator, group_info.text("call-creator")) != PJ_SUCCESS)
        return refuse("LinkJoinAck: failed to fill call-creator");
    if (!read_group_info(in.pool(), group_info, &message->group_info))
        return refuse("LinkJoinAck error converting group info");
    if (!in.ack.child("voip_settings"))
        return refuse("LinkJoinAck voip settings is missing");
    if (!read_voip_settings(in.pool(), in.ack, true, &message->voip_params))
        return refuse("LinkJoinAck error parse voip params");
    return true;
}

template <>
bool read_ack<remove_user_ack_message>(ack_reader& in)
{
    // Who was to be removed stands in "user" on success and in "error" otherwise. Both elements
    // carry the call-id and the "jid", so the rest of the function is the same for both.
    const xmpp_node user = in.ack.child(in.error != 0 ? "error" : "user");
    if (!user && in.error != 0)
        return refuse("RemoveUserAck: error node does not exist in nack %u", in.error);
    if (!user)
        return refuse("RemoveUserAck: user node does not exist in ack");
    auto* message = in.start<remove_user_ack_message>(user);
    if (!message)
        return false;

    message->error_code = in.error;
    if (!user.has("jid"))
        return refuse("RemoveUserAck: jid attribute does not exist: %d", PJ_ENOTFOUND);
    const pj_status_t status = ko_call_user_jid_from_string(in.pool(), &message->user_jid, user.text("jid"));
    if (status != PJ_SUCCESS)
        return refuse("RemoveUserAck: ko_call_user_jid_from_string failed: %d", status);
    return true;
}

/// Only what arrives as an ack has a reader.
template <call_message_arrival arrival, class Record>
bool read_arrival(ack_reader& in)
{
    // The branch must be `if constexpr`: read_ack() has no general body, and naming it for the
    // record of another kind of message, or for void, would not build.
    if constexpr (arrival == kArrivesAsAck)
        return read_ack<Record>(in);
    return in.fail(pj_invalid_arg(PJ_EBUG));
}

bool read(ack_reader& in, call_message_type type)
{
    using none = void;  // the record of messages that don't exist any more
    // Each line of call_messages.def becomes a case that returns, so a new kind of ack needs its
    // line there and a read_ack() for its record. The end of the function is reached only by a
    // value outside that list.
    switch (type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case constant:                                                            \
        return read_arrival<arrival, record>(in);
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    }
    return in.fail(pj_invalid_arg(PJ_EBUG));
}

}  // namespace

pj_status_t convert_xmpp_ack_to_msg(const ko_xmpp_ack_args& args, call_message_type type, received_message* out)
{
    ack_reader in(args, type, out);
    // False alone doesn't tell why. failure() is PJ_EINVAL unless the reader set another status,
    // such as PJ_EIGNORED for an ack to pass over or PJ_ENOMEM.
    return read(in, type) ? PJ_SUCCESS : in.failure();
}
