/// Reads the attributes with which every message begins.

#include "message_header.h"

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/status.h>

#include "xmpp_node.h"

namespace {

/// A call or the server is neither user nor device.
pj_status_t set_sender(pj_pool_t* pool, call_message_header* header, const ko_jid* sender)
{
    // The sender is kept as it came, whatever its kind, next to the user and device forms derived
    // below. The JID isn't copied here, so it must live as long as the header.
    header->target_jid = sender;
    switch (sender->type) {
        case KO_JID_USER:
            header->target_user_jid = sender;
            // A user stands for his primary device, so later code has a device to address. In the
            // case of a device it is the user that is derived.
            return ko_jid_create_primary_device(pool, &header->target_device_jid, sender);
        case KO_JID_DEVICE:
            header->target_device_jid = sender;
            return ko_jid_user_from_device(pool, &header->target_user_jid, sender);
        case KO_JID_GROUP:
            // A group can't be the other side of a message, and this makes the whole header fail.
            return PJ_EINVAL;
        default:
            return PJ_SUCCESS;
    }
}

}  // namespace

bool call_message_header_init_from_jid(pj_pool_t* pool, call_message_header* header, call_message_type type,
                                       std::string_view call_id, std::string_view sender_text, const ko_jid* sender,
                                       std::string_view creator_text)
{
    const ko_jid* own_sender = nullptr;
    // The header gets a JID of its own from the pool, so it doesn't depend on how long the
    // caller's lasts. The text is parsed only when there is no sender.
    pj_status_t status =
        sender ? ko_jid_clone(pool, &own_sender, sender) : ko_jid_create_from_raw(pool, &own_sender, sender_text);
    if (status == PJ_SUCCESS)
        status = set_sender(pool, header, own_sender);
    if (status != PJ_SUCCESS) {
        pj_invalid_arg();
        return false;
    }

    header->type = type;
    // The creator is optional: an empty text leaves the field alone, but one that is no device JID
    // refuses the message.
    if (!creator_text.empty() && ko_jid_create_device_from_raw(pool, &header->call_creator, creator_text) != PJ_SUCCESS)
        return false;
    // The text comes from the JID that was made, so it is filled in the same way whether the
    // sender came as JID or as text.
    return copy_text_to_field(header->call_id, call_id) &&
           copy_text_to_field(header->target_jid_text, pj_str_view(own_sender->raw_text));
}

void log_message(const char* sender, const call_message_header& message, const char* way)
{
    // The device is missing when the sender is neither user nor device. The shortened text then
    // takes its place, so that no full JID is logged.
    const std::string_view party = message.target_device_jid ? ko_jid_get_redacted(message.target_device_jid)
                                                             : ko_jid_short_for_log(message.target_jid_text);
    PJ_LOG(3, sender, "%s %s:%.*s call_id:%s", call_message_type_name(message.type), way,
           static_cast<int>(party.size()), party.data(), message.call_id);
}
