/// Writes the messages of a call as stanzas.

#include <algorithm>
#include <concepts>
#include <ranges>

#include <pj/status.h>

#include "message_terms.h"
#include "outgoing_stanza.h"
#include "xmpp_node.h"

namespace {

/// The entries that a record has in one of its arrays.
template <class T, size_t N>
std::span<const T> used(const T (&entries)[N], size_t count)
{
    // A count beyond the array is cut to its size, so reading stays inside it: with 4 places and a
    // count of 6, the span has 4. Where a silent cut would lose something that matters,
    // check_content refuses the count beforehand.
    return std::span(entries).first(std::min(count, N));
}

void set_text_if_any(xmpp_writer out, std::string_view name, std::string_view text)
{
    if (!text.empty())
        out.set_text(name, text);
}

void set_number_if_any(xmpp_writer out, std::string_view name, int64_t value)
{
    // Zero stands for unknown or unset here, and the attribute is left out. A negative number is
    // written.
    if (value != 0)
        out.set_number(name, value);
}

// ---- addresses ----

void set_address(xmpp_writer te, const signaling_address& address)
{
    // The buffer has room for the longer form, an IPv6 address and its port; the IPv4 form uses
    // only the start of it.
    uint8_t bytes[sizeof address.ipv6 + sizeof address.port];
    size_t length = 0;
    const auto append = [&](const auto& part) {
        // The bytes are copied as they lie in memory, without a change of byte order, so the
        // record has to hold address and port in the order that the stanza needs.
        std::memcpy(bytes + length, &part, sizeof part);
        length += sizeof part;
    };
    // An IPv4 address of 0 means that there is none, and the IPv6 address is written instead. With
    // both set, only the IPv4 one goes out. The receiver can tell the families apart by the length
    // of the data.
    if (address.ipv4 != 0)
        append(address.ipv4);
    else
        append(address.ipv6);
    append(address.port);
    te.set_data(bytes, length);
}

void write_candidates(xmpp_writer out, const signaling_candidate_list& candidates)
{
    for (const signaling_candidate& candidate : used(candidates.entries, candidates.count)) {
        xmpp_writer te = out.add_child("te");
        te.set_number("priority", candidate.priority);
        // The attribute is there only when it is true; its absence says no.
        if (candidate.is_port_predicting)
            te.set_text("portpredicting", "1");
        set_address(te, candidate.address);
    }
}

void write_relay_latency(xmpp_writer out, const relay_latency_entry& relay)
{
    xmpp_writer te = out.add_child("te");
    te.set_number("latency", static_cast<int32_t>(relay.latency));
    // Bandwidths that are 0 are left out, while the latency is written even when it is 0.
    set_number_if_any(te, "ul_bw", relay.uplink_bandwidth);
    set_number_if_any(te, "dl_bw", relay.downlink_bandwidth);
    set_address(te, relay.address);
}

void write_destinations(xmpp_writer out, const call_message_destinations& destinations)
{
    // No empty "destination" is written when the message isn't addressed to particular devices.
    if (destinations.count == 0)
        return;
    xmpp_writer destination = out.add_child("destination");
    // The count is used as it is, without the limit that used() sets, so it must match the devices
    // that the list really has.
    for (const ko_jid* device : std::span(destinations.devices, destinations.count))
        destination.add_child("to").set_jid("jid", device);
}

// ---- media ----

void write_audio_rate(xmpp_writer out, int32_t hz)
{
    xmpp_writer audio = out.add_child("audio");
    audio.set_text("enc", "opus");
    audio.set_number("rate", hz);
}

void write_highest_audio_rate(xmpp_writer out, uint32_t rates)
{
    // AUDIO_RATES runs from high to low, so the first hit is the highest rate. With the bits for
    // 16000 and 8000 set, 16000 is written. Reordering the table would change the result.
    const auto* highest = std::ranges::find_if(AUDIO_RATES, [&](const audio_rate& rate) { return rates & rate.bit; });
    // Without a known bit the rate is 8000, so the message always has an audio element.
    write_audio_rate(out, highest == std::end(AUDIO_RATES) ? 8000 : highest->hz);
}

std::string_view codec_scheme_text(ko_video_codec_scheme scheme)
{
    const auto index = static_cast<size_t>(scheme);
    // A scheme outside the table gives the empty text instead of reading past its end. A negative
    // one turns into a very large index and is caught as well.
    return index < std::size(VIDEO_CODEC_SCHEME_TEXTS) ? VIDEO_CODEC_SCHEME_TEXTS[index] : "";
}

void set_screen_size(xmpp_writer video, const signaling_video_info& info)
{
    video.set_number("screen_width", info.screen_width);
    video.set_number("screen_height", info.screen_height);
}

void set_screen_size_if_known(xmpp_writer video, const signaling_video_info& info)
{
    // Both sides have to be known; a width without a height is left out altogether.
    if (info.screen_width != 0 && info.screen_height != 0)
        set_screen_size(video, info);
}

// Used for accepts and link joins. Offers and preaccepts write their video themselves, because
// they include the screen size even when it is 0.
void write_video(xmpp_writer out, const signaling_video_info& info)
{
    if (!info.is_present)
        return;
    xmpp_writer video = out.add_child("video");
    // The list of decoders takes precedence, and the codec scheme is written only when there is
    // none. A scheme without a text adds no attribute.
    if (info.vid_dec[0] != '\0')
        video.set_text("dec", field_text(info.vid_dec));
    else
        set_text_if_any(video, "enc", codec_scheme_text(info.codec_scheme));
    video.set_number("device_orientation", info.device_orientation);
    set_screen_size_if_known(video, info);
}

// ---- what this side tells about itself ----

void write_capability(xmpp_writer out, const voip_capability& capability)
{
    // A capability that isn't set or whose length is out of range is left out without an error.
    // The length is signed, so this check also makes the cast below harmless: only 1 up to
    // KO_CAPABILITY_MASK_SIZE gets there.
    if (capability.version < 1 || capability.length < 1 || capability.length > int{KO_CAPABILITY_MASK_SIZE})
        return;
    xmpp_writer child = out.add_child("capability");
    child.set_number("ver", capability.version);
    child.set_data(capability.bit_mask, static_cast<size_t>(capability.length));
}

void write_encopt(xmpp_writer out, int32_t e2e_key_version)
{
    out.add_child("encopt").set_number("keygen", e2e_key_version);
}

void write_net(xmpp_writer out, ko_network_medium medium)
{
    out.add_child("net").set_number("medium", medium);
}

void write_metadata(xmpp_writer out, const peer_metadata& metadata)
{
    if (metadata.is_present)
        out.add_child("metadata").set_text("peer_abtest_bucket", field_text(metadata.test_bucket));
}

void write_privacy_token(xmpp_writer out, const ko_privacy_token& token)
{
    // A token of length 0 gives no element at all.
    if (const auto data = used(token.data, token.length); !data.empty())
        out.add_child("privacy").set_data(data.data(), data.size());
}

// ---- keys ----

/// For the one device that the message goes to.
void write_key(xmpp_writer out, std::span<const uint8_t> key, uint32_t retry_count)
{
    // The count is written even when it is 0, for a first try.
    xmpp_writer enc = out.add_child("enc");
    enc.set_number("count", retry_count);
    enc.set_data(key.data(), key.size());
}

/// For one of several devices. The key may be empty.
void write_key_destination(xmpp_writer destination, const ko_jid* device, std::span<const uint8_t> key)
{
    xmpp_writer to = destination.add_child("to");
    to.set_jid("jid", device);
    // Without a key the device is still named, only without an "enc" child. An offer for a group
    // call uses this, as its keys follow later.
    if (!key.empty())
        to.add_child("enc").set_data(key.data(), key.size());
}

// ---- the offer ----
//
// Each message has a write_content for what it carries beside its header. Some have a check_content too: it refuses
// records that make no message.

template <class Record>
pj_status_t check_content(const Record&)
{
    // Records without an overload of their own get this one. For the others the plain function
    // wins, since it matches as well as the template does.
    return PJ_SUCCESS;
}

pj_status_t check_content(const offer_message& message)
{
    const call_group_info& group = message.group_info;
    // The keys of a group call go out later, in messages of their own.
    if (message.destination_count > std::size(message.destinations) ||
        (message.e2e_key_length != 0 && group.participant_count != 0))
        return pj_invalid_arg(PJ_EBUG);

    const auto destinations = used(message.destinations, message.destination_count);
    const auto participants = used(group.participants, group.participant_count);
    // A device that is null could not be written as a JID. In the older form write_group_info
    // reads devices[0] of each participant, so each must have at least one device.
    if (std::ranges::count(destinations, nullptr, &offer_destination::device) != 0 ||
        (!group.has_devices && std::ranges::count(participants, 0u, &group_participant_info::device_count) != 0))
        return pj_invalid_arg(PJ_EBUG);
    return PJ_SUCCESS;
}

void write_offer_videos(xmpp_writer out, const offer_message& message)
{
    for (const signaling_video_info& info : used(message.video, message.video_count)) {
        if (!info.is_present)
            continue;
        xmpp_writer video = out.add_child("video");
        // Only the first entry of the array can carry "dec". The comparison of addresses works
        // because the span looks at the array itself and info is a reference into it. If the first
        // entry is absent, no video has a "dec".
        if (&info == message.video)
            set_text_if_any(video, "dec", field_text(info.vid_dec));
        // The attribute is written even when the scheme has no text, unlike in write_video.
        video.set_text("enc", codec_scheme_text(info.codec_scheme));
        video.set_number("device_orientation", info.device_orientation);
        set_screen_size(video, info);
    }
}

void write_offer_keys(xmpp_writer out, const offer_message& message)
{
    // There are three cases. With destinations, each device gets its own key, or none if the
    // length is 0. Without destinations but with a key, a single "enc" goes on the message itself.
    // With neither, nothing is written.
    if (message.destination_count > 0) {
        xmpp_writer destination = out.add_child("destination");
        for (const offer_destination& to : used(message.destinations, message.destination_count))
            write_key_destination(destination, to.device, used(to.e2e_key, message.e2e_key_length));
    } else if (message.e2e_key_length != 0) {
        // The key for the one device is kept in the first place of the array, with its retry
        // count, although destination_count is 0.
        const offer_destination& to = message.destinations[0];
        write_key(out, used(to.e2e_key, message.e2e_key_length), to.retry_count);
    }
    // The key version means something only together with a key.
    if (message.e2e_key_length != 0)
        write_encopt(out, message.e2e_key_version);
}

void write_device_abilities(xmpp_writer out, const group_device_info& device)
{
    write_capability(out, device.capability);
    if (device.vid_dec[0] != '\0')
        out.add_child("video").set_text("dec", field_text(device.vid_dec));
}

void write_group_info(xmpp_writer out, const call_group_info& group, bool with_privacy_tokens)
{
    // An offer to a single user has no participants, and so no "group_info".
    if (group.participant_count == 0)
        return;
    xmpp_writer group_info = out.add_child("group_info");
    for (const group_participant_info& participant : used(group.participants, group.participant_count)) {
        // With devices, each user lists them as children and every child has its abilities and
        // JID. Without, the abilities go straight on the participant.
        xmpp_writer user = group_info.add_child(group.has_devices ? "user" : "participant");
        if (group.has_devices) {
            for (const group_device_info& info : used(participant.devices, participant.device_count)) {
                xmpp_writer device = user.add_child("device");
                write_device_abilities(device, info);
                device.set_jid("jid", info.jid);
            }
        } else {
            // The first entry is there, as check_content refuses a participant without devices in
            // this form.
            write_device_abilities(user, participant.devices[0]);
        }
        user.set_jid("jid", participant.jid);
        if (with_privacy_tokens)
            write_privacy_token(user, participant.privacy_token);
    }
}

void write_content(xmpp_writer out, const offer_message& message)
{
    // Either the message has one token on its root or each user has his own in the group_info: the
    // same flag is passed on negated below.
    if (message.uses_own_token)
        write_privacy_token(out, message.privacy_token);
    // Each supported rate gets an element of its own, from low to high, because the table runs the
    // other way. With the bits for 16000 and 8000 set, 8000 comes first and then 16000.
    for (const audio_rate& rate : std::views::reverse(AUDIO_RATES)) {
        if (message.audio_rates & rate.bit)
            write_audio_rate(out, rate.hz);
    }
    set_number_if_any(out, "device_class", message.device_class);
    if (message.silence_reason == kSilenceReasonScheduled)
        out.add_child("silence").set_text("reason", "scheduled");
    else if (message.silence_reason == kSilenceReasonPrivacy)
        out.add_child("silence").set_text("reason", "privacy");

    write_offer_videos(out, message);
    write_candidates(out, message.candidates);
    write_net(out, message.network_medium);
    write_capability(out, message.capability);
    write_offer_keys(out, message);
    write_group_info(out, message.group_info, !message.uses_own_token);
    if (message.group_jid)
        out.set_jid("group-jid", message.group_jid);
    // Left out unless the call was scheduled and so has an id.
    set_text_if_any(out, "scheduled-id", field_text(message.scheduled_id));
}

// ---- the other messages ----

void write_content(xmpp_writer, const std::same_as<call_message_header> auto&) {}

void write_content(xmpp_writer out, const accept_message& message)
{
    set_number_if_any(out, "device_class", message.device_class);
    // The answer names one rate, the highest of the set, where an offer lists them all.
    write_highest_audio_rate(out, message.audio_rates);
    write_video(out, message.video);
    write_candidates(out, message.candidates);
    write_net(out, message.network_medium);
    write_encopt(out, message.e2e_key_version);
    write_capability(out, message.capability);
    write_metadata(out, message.metadata);
    // The latency is sent only when at least one bandwidth is known; a latency alone doesn't bring
    // the element about.
    if (message.relay_latency.uplink_bandwidth != 0 || message.relay_latency.downlink_bandwidth != 0)
        write_relay_latency(out.add_child("relaylatency"), message.relay_latency);
}

void write_content(xmpp_writer out, const preaccept_message& message)
{
    write_highest_audio_rate(out, message.audio_rates);
    if (const signaling_video_info& info = message.video; info.is_present) {
        xmpp_writer video = out.add_child("video");
        // The same choice between "dec" and "enc" as in write_video, except that "enc" and the
        // screen size are written even when they are empty or 0.
        if (info.vid_dec[0] != '\0')
            video.set_text("dec", field_text(info.vid_dec));
        else
            video.set_text("enc", codec_scheme_text(info.codec_scheme));
        video.set_number("device_orientation", info.device_orientation);
        set_screen_size(video, info);
    }
    write_encopt(out, message.e2e_key_version);
    write_capability(out, message.capability);
}

void write_content(xmpp_writer out, const reject_message& message)
{
    out.set_number("count", message.count);
    set_text_if_any(out, "reason", field_text(message.reason));
    // This mirrors the reader, which looks at the registration only for the reason "enc" and wants
    // exactly the size of the field.
    if (field_text(message.reason) == "enc")
        out.add_child("registration").set_data(message.registration, sizeof message.registration);
}

void write_content(xmpp_writer out, const terminate_message& message)
{
    set_text_if_any(out, "reason", field_text(message.reason));
    // A negative duration is raised to 0 first, and then left out like any 0. So -5 gives no
    // attribute and 12 gives "12".
    set_number_if_any(out, "duration", std::max(message.call_duration, 0));
    set_number_if_any(out, "audio_duration", std::max(message.audio_duration, 0));
    set_number_if_any(out, "video_duration", std::max(message.video_duration, 0));
    write_destinations(out, message.destinations);
}

void write_content(xmpp_writer out, const transport_message& message)
{
    write_candidates(out, message.candidates);
    xmpp_writer net = out.add_child("net");
    net.set_number("medium", message.network_medium);
    // -1 stands for no protocol; 0 is a value and is written.
    if (message.protocol != -1)
        net.set_number("protocol", message.protocol);
}

/// By ko_relay_latency_reason.
constexpr std::string_view RELAY_LATENCY_REASON_TEXTS[] = {"", "group_update", "network_change", "ping",
                                                           "connection_error"};

pj_status_t check_content(const relay_latency_message& message)
{
    // The reason is used as an index in write_content, so it is checked here first. A negative one
    // becomes a huge number through the cast and fails too.
    const auto reason = static_cast<size_t>(message.report.reason);
    return reason < std::size(RELAY_LATENCY_REASON_TEXTS) ? PJ_SUCCESS : pj_invalid_arg(PJ_EBUG);
}

void write_content(xmpp_writer out, const relay_latency_message& message)
{
    const relay_latency_report& report = message.report;
    if (report.transaction_id != -1)
        out.set_number("transaction-id", report.transaction_id);
    // The first reason has an empty text, so it leaves the type out.
    set_text_if_any(out, "type", RELAY_LATENCY_REASON_TEXTS[report.reason]);
    for (const relay_latency_entry& relay : used(report.entries, report.count))
        write_relay_latency(out, relay);
    write_destinations(out, message.destinations);
}

void write_content(xmpp_writer out, const interruption_message& message)
{
    out.set_text("state", message.has_begun ? "begin" : "end");
    // The type is left out when it is 0, which the reader takes for an absent one anyway.
    set_number_if_any(out, "type", message.interruption_type);
}

void write_content(xmpp_writer out, const video_state_message& message)
{
    const signaling_video_info& video = message.video;
    // The attributes go on the message itself and not into a "video" child, which is where its
    // reader looks for them.
    out.set_number("state", message.state);
    out.set_number("device_orientation", video.device_orientation);
    set_screen_size_if_known(out, video);
    set_text_if_any(out, "dec", field_text(video.vid_dec));
    set_number_if_any(out, "enc_supported", video.enc_supported);
    set_text_if_any(out, "enc", codec_scheme_text(video.codec_scheme));
    // Only the kind of settings is named, and not their contents.
    if (message.voip_params_type != kMediaTypeNone)
        out.set_text("voip_settings", media_type_name(message.voip_params_type));
}

void write_content(xmpp_writer out, const notify_message& message)
{
    out.set_number("batterystate", message.battery_state);
}

pj_status_t check_content(const rekey_message& message)
{
    // The count is compared first: used() would otherwise cut a list that is too long, and some
    // devices would silently miss the new key.
    const bool is_ok = message.destination_count <= std::size(message.destinations) &&
                       std::ranges::count(used(message.destinations, message.destination_count), nullptr) == 0;
    return is_ok ? PJ_SUCCESS : pj_invalid_arg(PJ_EBUG);
}

void write_content(xmpp_writer out, const rekey_message& message)
{
    const auto key = used(message.e2e_key, message.e2e_key_length);
    out.set_number("transaction-id", message.transaction_id);
    write_encopt(out, message.e2e_key_version);
    // Without destinations the key goes to the one device that the message is sent to, together
    // with the retry count. The early return keeps an empty "destination" out.
    if (message.destination_count == 0) {
        write_key(out, key, message.retry_count);
        return;
    }
    xmpp_writer destination = out.add_child("destination");
    // All devices get the same bytes here, whereas an offer holds a key for each destination.
    for (const ko_jid* device : used(message.destinations, message.destination_count))
        write_key_destination(destination, device, key);
}

void write_content(xmpp_writer out, const peer_state_message& message)
{
    out.set_number("t", message.epoch_msec);
    xmpp_writer user = out.add_child("user");
    user.set_text("state", participant_state_name(message.state));
    user.set_jid("jid", message.user_jid);
}

void write_content(xmpp_writer out, const flow_control_message& message)
{
    out.set_number("transaction-id", message.transaction_id);
    // A 0 isn't written for these three, and the reader gives -1 for what is absent. The
    // transaction id is always there.
    set_number_if_any(out, "bitrate", message.bitrate);
    set_number_if_any(out, "width", message.width);
    set_number_if_any(out, "fps", message.fps);
}

void write_content(xmpp_writer out, const lobby_message& message)
{
    // The attribute makes the message a question; without it the message has no content beyond its
    // header.
    if (message.is_query)
        out.set_text("query", "1");
}

/// It either tells the own state or asks the receiver to mute itself.
pj_status_t check_content(const mute_v2_message& message)
{
    // 255 stands for a value that isn't set. A request of 255 with a mute state of 0 passes, and
    // so does a request of 1 with 255. A request of 0 fails, as do both set and neither set.
    const bool is_ok = message.request_state == 255 ? message.mute_state != 255
                                                    : message.request_state == 1 && message.mute_state == 255;
    return is_ok ? PJ_SUCCESS : pj_invalid_arg(PJ_ENOTSUP);
}

void write_content(xmpp_writer out, const mute_v2_message& message)
{
    // check_content has let through only a request of 1 or a mute state that is set, so one
    // attribute is always right. Any mute state but 1 is written as "0".
    if (message.request_state == 1)
        out.set_text("request-state", "1");
    else
        out.set_text("mute-state", message.mute_state == 1 ? "1" : "0");
    if (message.is_for_own_devices)
        out.set_text("broadcast", "1");
}

void write_content(xmpp_writer out, const link_create_message& message)
{
    out.set_text("media", media_type_name(message.media_type));
}

void write_content(xmpp_writer out, const link_query_message& message)
{
    out.set_text("token", field_text(message.link_token));
    out.set_text("media", media_type_name(message.media_type));
}

void write_content(xmpp_writer out, const link_join_message& message)
{
    // The link's token identifies the call, as write_header gives these messages no call-id.
    out.set_text("token", field_text(message.link_token));
    out.set_text("media", media_type_name(message.media_type));
    set_number_if_any(out, "retry", message.retry);
    write_highest_audio_rate(out, message.audio_rates);
    write_video(out, message.video);
    write_net(out, message.network_medium);
    write_capability(out, message.capability);
}

void write_content(xmpp_writer out, const remove_user_message& message)
{
    out.set_jid("jid", message.user_jid);
}

void write_content(xmpp_writer out, const screen_share_message& message)
{
    out.set_number("screenshare_state", message.state);
    out.set_number("version", message.version);
}

// ---- from record to stanza ----

/// Messages about call links belong to no call yet.
void write_header(xmpp_writer out, std::string_view tag, const call_message_header& message)
{
    // The choice goes by the tag, so a new message whose tag starts with "link_" loses call-id and
    // creator without further code.
    if (tag.starts_with("link_"))
        return;
    out.set_text("call-id", field_text(message.call_id));
    out.set_jid("call-creator", ko_jid_as_device(message.call_creator));
}

// Checks and writes one record. The overloads of check_content and write_content have to be
// declared above this: one further down isn't found, and for check_content the template that
// accepts everything would silently take its place.
template <bool is_sent, class Record>
pj_status_t write_message(pj_pool_t* pool, std::string_view tag, const call_message_header& header, size_t length,
                          ko_xmpp_element** out)
{
    // Messages that are never sent may have void as record, with neither size nor writer. The
    // constexpr test removes this branch for them, so that they compile and give PJ_ENOTSUP.
    if constexpr (is_sent) {
        // The cast below relies on the type in the header. The length shows that the caller really
        // passed the whole record that belongs to this type, and not a bare header or another
        // record.
        if (length != sizeof(Record))
            return pj_invalid_arg(PJ_EBUG);
        const auto& message = static_cast<const Record&>(header);
        // The content is checked before any element is made, so the writers can rely on it and a
        // refused record leaves no half-built stanza.
        if (const pj_status_t status = check_content(message); status != PJ_SUCCESS)
            return status;

        const xmpp_writer root(pool, tag);
        // The root is the one allocation that is checked here. The caller's pointer is set only
        // after everything has been written.
        if (!root.element())
            return PJ_ENOMEM;
        write_header(root, tag, header);
        write_content(root, message);
        *out = root.element();
        return PJ_SUCCESS;
    }
    return pj_invalid_arg(PJ_ENOTSUP);
}

}  // namespace

pj_status_t build_message_stanza(pj_pool_t* pool, const call_message_header* message, size_t length,
                                 ko_xmpp_element** out)
{
    if (!pool || !message || !out)
        return pj_invalid_arg(PJ_EBUG);

    using none = void;  // the record of messages that don't exist any more
    // The type, known only at run time, selects the template instance for its record. A type that
    // isn't in the list falls through to the error at the end.
    switch (message->type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case constant:                                                            \
        return write_message<is_sent, record>(pool, tag, *message, length, out);
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    }
    return pj_invalid_arg(PJ_ENOTSUP);
}
