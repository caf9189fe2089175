/// Reads the messages of a call, but for offers.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>

#include "element_readers.h"
#include "message_header.h"
#include "received_message.h"
#include "records/message_records.h"

namespace {

// What each reader gets. The arguments are only referred to, so a source must not outlive the call
// that it was made for. Everything that a reader allocates comes from the pool, which is also that
// of the record.
struct message_source {
    pj_pool_t* pool;
    const ko_xmpp_msg_args& args;
    xmpp_node stanza;
};

// ---- one reader for each message; false: the message is to be refused ----

bool read_content(const message_source& in, accept_message* out)
{
    const xmpp_node& stanza = in.stanza;
    out->peer_platform = platform_from_text(in.args.peer_platform);
    // The result isn't looked at: a version that can't be copied is no reason to refuse the
    // accept.
    copy_text_to_field(out->peer_app_version, field_text(in.args.peer_app_version));
    out->device_class = read_device_class(stanza);

    if (!read_audio_child(stanza, &out->audio_rates))
        return refuse("error dring parsing audio element for accept");
    const xmpp_node video = stanza.child("video");
    // A call without video has no such child, which is fine, but one that is there must be
    // readable.
    if (video && !fill_video(video, true, &out->video))
        return refuse("error during parsing video element for accept");
    if (!read_encopt_child(stanza, &out->e2e_key_version) || !read_net_child(stanza, &out->network_medium) ||
        !read_capability_child(stanza, &out->capability))
        return false;

    // The child is only tested for here, as read_voip_settings gets the whole stanza.
    if (stanza.child("voip_settings")) {
        if (!read_voip_settings(in.pool, stanza, false, &out->voip_params))
            return refuse("error parse voip params for accept");
        // The settings don't tell their kind here, so it follows from the accept itself: video
        // when it has a video child, otherwise audio.
        out->voip_params_type = video ? kMediaTypeVideo : kMediaTypeAudio;
    }
    if (!read_candidates(stanza, &out->candidates) || !read_relay_child(stanza, &out->relay_info))
        return false;
    // The child may be missing, but if it is there it needs a "te". Only PJ_EINVAL refuses the
    // accept; with another status it goes on without a usable latency.
    if (const xmpp_node latency = stanza.child("relaylatency")) {
        const xmpp_node te = latency.child("te");
        if (!te || read_relay_latency_te(te, &out->relay_latency) == PJ_EINVAL)
            return false;
    }
    // Metadata is optional, so a failure is logged and the accept still counts.
    if (!read_peer_metadata(stanza, &out->metadata))
        PJ_LOG(3, SENDER, "Failed to get peer metadata from accept");
    return true;
}

bool read_content(const message_source& in, preaccept_message* out)
{
    if (!read_audio_child(in.stanza, &out->audio_rates))
        return refuse("error dring parsing audio element for preaccept");
    // As in an accept, video may be missing but not malformed.
    if (const xmpp_node video = in.stanza.child("video"); video && !fill_video(video, true, &out->video))
        return refuse("error during parsing video element for preaccept");
    return read_encopt_child(in.stanza, &out->e2e_key_version) && read_capability_child(in.stanza, &out->capability);
}

bool read_content(const message_source& in, reject_message* out)
{
    // The result is dropped, so a reason that doesn't fit can't turn a reject into an error. The
    // comparison below uses the stanza's text and not the copy.
    copy_text_to_field(out->reason, in.stanza.text("reason"));
    if (in.stanza.text("reason") != "enc")
        return true;

    // The device could not read the call's key, and tells by what it is registered.
    if (const xmpp_node registration = in.stanza.child("registration")) {
        const std::span<const uint8_t> data = registration.data();
        // The size must match exactly, because the bytes are copied as they are into a field of
        // fixed size. A reject without the child passes.
        if (data.size() != sizeof out->registration)
            return refuse("invalid registration node");
        std::ranges::copy(data, out->registration);
    }
    // The count is read for the reason "enc" alone; other rejects returned above.
    out->count = in.stanza.number("count", 0u);
    return true;
}

bool read_content(const message_source& in, terminate_message* out)
{
    // Only the text "1" makes the call joinable; an absent attribute or another text doesn't.
    out->is_joinable = in.stanza.text("joinable") == "1";
    copy_text_to_field(out->reason, in.stanza.text("reason"));
    // An absent id becomes -1, which sets it apart from a real id of 0.
    out->transaction_id = in.stanza.number("transaction-id", -1);
    return true;
}

bool read_content(const message_source& in, transport_message* out)
{
    if (!read_net_child(in.stanza, &out->network_medium))
        return false;
    // The protocol stands on the same "net" element as the medium. It becomes -1 when the
    // attribute is missing, which is also the value that the writer leaves out.
    if (const xmpp_node net = in.stanza.child("net"))
        out->protocol = net.number("protocol", -1);
    return read_candidates(in.stanza, &out->candidates);
}

bool read_content(const message_source& in, relay_latency_message* out)
{
    relay_latency_report& report = out->report;
    report.transaction_id = in.stanza.number("transaction-id", -1);
    for (const xmpp_node& te : in.stanza.children("te")) {
        // Entries beyond the size of the array are ignored and don't refuse the message.
        if (report.count == std::size(report.entries))
            break;
        // The entry is read into the next free place, but the count rises only on success. If the
        // second of three can't be used and its status isn't PJ_EINVAL, the third overwrites it
        // and the count ends at 2. PJ_EINVAL refuses the whole message.
        const pj_status_t status = read_relay_latency_te(te, &report.entries[report.count]);
        if (status == PJ_EINVAL)
            return false;
        if (status == PJ_SUCCESS)
            report.count++;
    }
    // A report that ends up without a single usable entry is refused.
    return report.count > 0;
}

bool read_content(const message_source& in, interruption_message* out)
{
    // Every state but "end" means that the interruption has begun, and so does an absent one.
    out->has_begun = in.stanza.text("state") != "end";
    out->interruption_type = in.stanza.number("type", 0);
    return true;
}

bool read_content(const message_source& in, mute_message* out)
{
    // As with interruptions, only "end" lifts the mute.
    out->is_muted = in.stanza.text("state") != "end";
    return true;
}

bool read_content(const message_source& in, mute_v2_message* out)
{
    // An absent attribute leaves what the new record holds, and 255 there stands for absent.
    out->request_state = in.stanza.number("request-state", out->request_state);
    out->mute_state = in.stanza.number("mute-state", out->mute_state);
    // Exactly one of the two must be given. Both 255 means that neither came, both different from
    // 255 that both did, and either case makes the two sides equal. A request of 1 with a mute
    // state of 255 passes.
    if ((out->request_state == 255) == (out->mute_state == 255)) {
        pj_invalid_arg();
        return refuse("convert_xmpp_msg_to_msg either request-state or mute-state should be present");
    }
    return true;
}

bool read_content(const message_source& in, video_state_message* out)
{
    int32_t state = 0;
    // The state is required, unlike most attributes, which have a fallback.
    if (in.stanza.get("state", &state) != PJ_SUCCESS)
        return false;
    out->state = static_cast<ko_video_state>(state);
    // The video attributes are on the stanza itself and not in a "video" child, so the stanza is
    // passed as the element to read.
    return fill_video(in.stanza, false, &out->video) &&
           read_typed_voip_settings(in.pool, in.stanza, in.stanza, &out->voip_params_type, &out->voip_params);
}

bool read_content(const message_source& in, notify_message* out)
{
    // A battery state that is missing or no number refuses the message, as it has nothing else to
    // tell.
    if (in.stanza.get("batterystate", &out->battery_state) != PJ_SUCCESS)
        return refuse("convert_xmpp_msg_to_msg cannot find attr batterystate or the value is malformated");
    return true;
}

bool read_content(const message_source& in, group_update_message* out)
{
    const xmpp_node group_info = in.stanza.child("group_info");
    if (!group_info)
        return refuse("group_info is missing");
    // This comes before the sender is looked at, so an update from a peer also needs a valid
    // group_info, media included.
    if (!read_group_info(in.pool, group_info, &out->group_info))
        return refuse("error converting group info");
    if (!is_from_service(*out)) {
        // The other side may tell who is in the call. What kind of call it is, and what serves it, isn't his to say: a
        // relay learns this side's address.
        out->group_info.media_type = kMediaTypeNone;
        // Returning here also leaves the fieldstat, voip and relay parts of the record unread,
        // even when the stanza has them. Only the service can set those.
        out->group_info.rekey = false;
        return true;
    }

    read_fieldstat_upload_settings(in.stanza, &out->fieldstat);
    // Settings are optional in an update, but must be readable when they are there.
    if (in.stanza.child("voip_settings") && !read_voip_settings(in.pool, in.stanza, true, &out->voip_params))
        return refuse("error parse voip params for group update");
    // refuse gives false, so the right side only adds the log line when the relay can't be read.
    return read_relay_child(in.stanza, &out->relay_info) || refuse("error parse relay info for group update");
}

bool read_content(const message_source& in, rekey_message* out)
{
    out->transaction_id = in.stanza.number("transaction-id", 0);
    // Tested apart from the reading below so that a missing key gets a log line of its own.
    if (!in.stanza.child("enc"))
        return refuse("enc node is missing");
    return read_encopt_child(in.stanza, &out->e2e_key_version) &&
           read_enc_child(in.stanza, out->e2e_key, &out->e2e_key_length);
}

bool read_content(const message_source& in, flow_control_message* out)
{
    // An absent value is -1, so the handler can tell it from a 0 that was sent.
    out->transaction_id = in.stanza.number("transaction-id", -1);
    out->bitrate = in.stanza.number("bitrate", -1);
    out->width = in.stanza.number("width", -1);
    out->fps = in.stanza.number("fps", -1);
    return true;
}

/// One endpoint, or one of each family.
bool read_content(const message_source& in, call_relay_message* out)
{
    const xmpp_node relay = in.stanza.child("relay");
    // A missing relay gives an empty list, and so fails the same check as a relay without
    // endpoints. Past that check the relay is known to exist.
    const std::vector<xmpp_node> endpoints = relay ? relay.children("te2") : std::vector<xmpp_node>();
    if (endpoints.empty())
        return refuse("cannot find call_relay endpoints");
    if (endpoints.size() > 2)
        return refuse("should only receive ip addresses for one call_relay");

    out->transaction_id = relay.number("transaction-id", -1);
    for (const xmpp_node& te : endpoints) {
        // Empty data is refused before it is parsed, with its own log line.
        if (te.data().empty())
            return refuse("cannot have empty addr as call_relay endpoint");
        parsed_endpoint endpoint;
        if (!parse_endpoint_bytes(te.data(), &endpoint))
            return false;
        // Each endpoint fills the part of the address for its family. With an IPv4 and an IPv6
        // endpoint, the address ends up with both.
        if (endpoint.has_ipv4) {
            out->address.ipv4 = endpoint.ipv4;
            out->address.port = endpoint.ipv4_port;
        }
        if (endpoint.has_ipv6) {
            std::ranges::copy(endpoint.ipv6, out->address.ipv6);
            out->address.port = endpoint.ipv6_port;
        }
    }
    return true;
}

bool read_content(const message_source& in, screen_share_message* out)
{
    // Both numbers are required; the || stops at the first that can't be read.
    if (in.stanza.get("screenshare_state", &out->state) != PJ_SUCCESS ||
        in.stanza.get("version", &out->version) != PJ_SUCCESS)
        return refuse("cannot have empty screenshare requested state or version");
    return true;
}

// ---- from type to record ----

template <call_message_arrival arrival, class Record>
pj_status_t read_message(const ko_xmpp_msg_args& args, call_message_type type, received_message* out)
{
    // Entries that arrive in another way have no reader, and their record may be void. The
    // constexpr test drops this branch for them at compile time; an ordinary if would not compile.
    if constexpr (arrival == kArrivesAsMessage) {
        const xmpp_node stanza = args.payload;
        const std::string_view call_id = stanza.text("call-id");
        if (call_id.empty())
            return PJ_EINVAL;

        // The record has to be made before the header is read, since the header is its first part
        // and is filled in place.
        auto* message = out->make<Record>();
        if (!message)
            return PJ_ENOMEM;
        if (!call_message_header_init_from_jid(out->pool(), message, type, call_id, field_text(args.peer_jid_text),
                                               args.peer_jid, stanza.text("call-creator")))
            return PJ_EINVAL;
        // The time comes from the arguments and not from an attribute of the stanza.
        message->sent_msec = args.epoch_msec;
        // The type of the record picks the read_content overload. A refusal has been logged where
        // it arose, or just gives false, and becomes PJ_EINVAL here.
        return read_content({out->pool(), args, stanza}, message) ? PJ_SUCCESS : PJ_EINVAL;
    }
    return pj_invalid_arg(PJ_EBUG);
}

}  // namespace

pj_status_t convert_xmpp_msg_to_msg(const ko_xmpp_msg_args& args, call_message_type type, received_message* out)
{
    using none = void;  // the record of messages that don't exist any more
    // The list gives one case for each message, so a new entry that arrives as a message needs a
    // read_content for its record, or this fails to compile.
    switch (type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case constant:                                                            \
        return read_message<arrival, record>(args, type, out);
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    }
    // Reached only with a type that isn't in the list, which the lookup by tag doesn't produce.
    return pj_invalid_arg(PJ_EBUG);
}
