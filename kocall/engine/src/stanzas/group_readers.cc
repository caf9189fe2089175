/// Reads what messages tell about a group call.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>

#include "element_readers.h"

namespace {

/// The connected state when the text is absent.
ko_participant_state read_state(const xmpp_node& element)
{
    const std::string_view state = element.text("state");
    // An element without a state, or with an empty one, counts as connected, and
    // fill_user_info_from_user_node then looks for peer metadata.
    return state.empty() ? kParticipantStateConnected : participant_state_from_text(state);
}

// An absent or empty type gives 1 and "admin" gives 2. Another text, say "owner", gives 0 but
// doesn't refuse the element, since the callers store the result without a check.
int32_t read_member_role(const xmpp_node& element)
{
    const std::string_view type = element.text("type");
    if (type.empty())
        return 1;
    if (type == "admin")
        return 2;
    pj_invalid_arg();
    return 0;
}

/// The element is a "device", or a "participant" of the older form.
bool fill_device_info(pj_pool_t* pool, const xmpp_node& device, group_device_info* out)
{
    // A device that has no jid is refused before anything in the record changes.
    if (!device.has("jid"))
        return refuse("fill_device_info Missing device jid");
    if (ko_jid_create_device_from_raw(pool, &out->jid, device.text("jid")) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "fill_device_info Failed to create jid");
        return false;
    }
    // These attributes are optional: without them the error is 0 and the pid is KO_NO_PID, and the
    // device is still accepted.
    out->error_code = device.number("error", 0u);
    out->pid = device.number("pid", KO_NO_PID);
    out->platform = platform_from_text(device.text("platform"));

    // The video child may be missing, and vid_dec then stays as it was. Once it is there it must
    // have a dec that fits the field, or the whole device is refused.
    if (const xmpp_node video = device.child("video")) {
        if (!video.has("dec"))
            return refuse("device video has no dec");
        if (!copy_text_to_field(out->vid_dec, video.text("dec")))
            return false;
    }
    return read_capability_child(device, &out->capability);
}

/// The older form names only the device through which a user takes part.
bool fill_active_device_info_from_participant(pj_pool_t* pool, const xmpp_node& participant,
                                              group_participant_info* out)
{
    if (!copy_text_to_field(out->reason, participant.text("reason")))
        return false;
    out->state = read_state(participant);
    // The result looks like a user with one device: the same element fills the user's own fields
    // and devices[0]. Code that walks the devices therefore needs no case for the older form.
    out->device_count = 1;
    if (!fill_device_info(pool, participant, &out->devices[0]))
        return refuse("fill_active_device_info_from_participant failed to fill active device info");
    // The user's JID is derived from the device's, so this can only come after fill_device_info
    // has made the latter.
    if (ko_jid_user_from_device(pool, &out->jid, out->devices[0].jid) != PJ_SUCCESS)
        return refuse("fill_active_device_info_from_participant failed to create user jid");
    out->member_role = read_member_role(participant);
    return true;
}

bool read_participants(pj_pool_t* pool, const std::vector<xmpp_node>& participants, call_group_info* out)
{
    // An empty list is refused too. A group_info with neither users nor participants ends up here
    // and fails with size 0.
    if (participants.empty() || participants.size() > std::size(out->participants))
        return refuse("group_info has a bad participant size %zu", participants.size());

    for (const xmpp_node& participant : participants) {
        // The size check above counts only the new elements, so participant_count has to be 0 on
        // entry or the index could pass the end of the array. The count rises before the entry is
        // read, so after a refusal it includes the entry that failed.
        group_participant_info& entry = out->participants[out->participant_count++];
        if (!fill_active_device_info_from_participant(pool, participant, &entry))
            return refuse("failed to parse participant node to new format!");
        // Metadata is optional: its failure is logged and the participant stays.
        if (!read_peer_metadata(participant, &entry.metadata))
            PJ_LOG(3, SENDER, "Failed to get peer metadata from group update");
    }
    return true;
}

// An empty list isn't checked for, because read_group_info comes here only with at least one user.
bool read_users(pj_pool_t* pool, const std::vector<xmpp_node>& users, call_group_info* out)
{
    if (users.size() > std::size(out->participants))
        return refuse("group_info has a bad participant size %zu", users.size());

    // This marks the form in which users list their devices. write_group_info goes by it when it
    // chooses between "user" and "participant" elements.
    out->has_devices = true;
    for (const xmpp_node& user : users) {
        if (!fill_user_info_from_user_node(pool, user, &out->participants[out->participant_count++])) {
            PJ_LOG(2, SENDER, "fill_user_device_format_group_info failed to fill user");
            return false;
        }
    }
    return true;
}

}  // namespace

// Reads the attributes of the group first, then hands the list of people to the reader of the form
// that is used. A refusal can come after part of the record is filled, so the record is of use
// only when this returns true.
bool read_group_info(pj_pool_t* pool, const xmpp_node& group_info, call_group_info* out)
{
    if (!group_info.has("media"))
        return refuse("group_info has no media");
    out->media_type = media_type_from_text(group_info.text("media"));
    out->transaction_id = group_info.number("transaction-id", 0);
    out->rekey = group_info.number("rekey", 0) != 0;
    out->connected_limit = group_info.number("connected-limit", 0);
    // Zero passes, and is also what an absent limit gives; only a negative number is refused.
    if (out->connected_limit < 0)
        return refuse("group_info has invalid connected_limit");
    if (!copy_text_to_field(out->link_token, group_info.text("link-token")))
        return refuse("error filling link_token");

    const std::vector<xmpp_node> users = group_info.children("user");
    const std::vector<xmpp_node> participants = group_info.children("participant");
    // Both readers append to the same participants array, and has_devices holds for the group as a
    // whole, so a mixture of the two forms could not be represented.
    if (!users.empty() && !participants.empty())
        return refuse("group_info should not contain both <user> and <participant> nodes");
    return users.empty() ? read_participants(pool, participants, out) : read_users(pool, users, out);
}

bool fill_user_info_from_user_node(pj_pool_t* pool, const xmpp_node& user, group_participant_info* out)
{
    if (!user.has("jid"))
        return refuse("fill_user_info_from_user_node Missing user jid");
    if (ko_call_user_jid_from_string(pool, &out->jid, user.text("jid")) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER, "fill_user_info_from_user_node Failed to fill create jid");
        return false;
    }
    if (!copy_text_to_field(out->reason, user.text("reason")))
        return false;
    // Unlike the reason above, a phash that can't be copied doesn't refuse the user.
    copy_text_to_field(out->phash, user.text("phash"));

    out->error_code = user.number("error", 0u);
    const std::vector<xmpp_node> devices = user.children("device");
    // A user has either an error or devices. With error 5 and one device he is refused here, with
    // error 0 and no device by the next check.
    if (out->error_code != 0 && !devices.empty())
        return refuse("fill_user_info_from_user_node Should have no device for a nacked user");
    if (out->error_code == 0 && devices.empty())
        return refuse("fill_user_info_from_user_node List of devices missing for a user that is not nacked");
    if (devices.size() > std::size(out->devices))
        return refuse("fill_user_info_from_user_node device list is too long");

    // An error overrides whatever state the element tells.
    out->state = out->error_code != 0 ? kParticipantStateInvalid : read_state(user);
    // The first device exists here: a connected state implies that error_code is 0, and a user
    // without both error and devices was refused above. The order of the conditions matters, as
    // front() on an empty list is undefined.
    if (out->state == kParticipantStateConnected && !read_peer_metadata(devices.front(), &out->metadata))
        PJ_LOG(4, SENDER, "fill_user_info_from_user_node Failed to get peer metadata from M-D group info");

    for (const xmpp_node& device : devices) {
        // The length of the list was checked against the array above, which is enough only if
        // device_count starts at 0.
        if (!fill_device_info(pool, device, &out->devices[out->device_count++])) {
            PJ_LOG(2, SENDER, "fill_user_info_from_user_node Failed to fill device info");
            return false;
        }
    }
    out->member_role = read_member_role(user);
    return true;
}

// Builds a participant from a bare user JID, with the user's primary device as his only one. Both
// JIDs are made in the pool. If cloning the first fails, the second isn't made, though
// device_count is already 1. State and role are left as they were.
bool fill_participant_from_jid(pj_pool_t* pool, const ko_jid* user, uint32_t error_code, group_participant_info* out)
{
    out->error_code = error_code;
    out->device_count = 1;
    return ko_jid_clone(pool, &out->jid, user) == PJ_SUCCESS &&
           ko_jid_create_primary_device(pool, &out->devices[0].jid, user) == PJ_SUCCESS;
}
