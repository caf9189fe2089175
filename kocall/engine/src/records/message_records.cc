/// Copies of messages, their headers, and the gate through which they leave.

#include "records/message_records.h"

#include <span>

#include <ko/voip_param_records.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/wipe.h>

#include "state/engine_state.h"

namespace {

// Copies call messages into a pool, fills the headers of outgoing ones and answers questions about
// received ones. A clone starts as a plain struct copy whose record type is chosen by the message
// type; its pointers are then replaced one by one by clones in the same pool, and a failure on the
// way gives up the whole copy. Outgoing headers draw on the identities in the call context, which
// are taken over here from a message under the engine's call info mutex. The text form of a call's
// own JID, the call id plus a suffix, ties the header functions together.
constexpr char SENDER[] = "ko_call";
constexpr std::string_view CALL_SUFFIX = "@call";

// ---- copies ----

/// Replaces what a record refers to by copies in the pool.
class reference_copier {
public:
    explicit reference_copier(pj_pool_t* pool) : pool_(pool) {}
    // To be read after copy_all. Once a step has failed this doesn't return to PJ_SUCCESS, later
    // clones are skipped, and the remaining pointers still refer to the source message, so the
    // record must not be used.
    pj_status_t status() const { return status_; }

    // Those without an operation of their own refer to nothing else.
    void copy_all(call_message_header& message)
    {
        copy(message.target_jid);
        copy(message.target_user_jid);
        copy(message.target_device_jid);
        copy(message.call_creator);
    }
    void copy_all(offer_message& message)
    {
        copy_header(message);
        copy(message.voip_params);
        // Only the first destination_count entries are filled in; the count must not exceed the
        // size of the array.
        for (offer_destination& destination : std::span(message.destinations).first(message.destination_count))
            copy(destination.device);
        copy(message.group_info);
        copy(message.group_jid);
    }
    void copy_all(accept_message& message) { copy_with_params(message); }
    void copy_all(video_state_message& message) { copy_with_params(message); }
    void copy_all(video_state_ack_message& message) { copy_with_params(message); }
    void copy_all(terminate_message& message) { copy_with_destinations(message); }
    void copy_all(relay_latency_message& message) { copy_with_destinations(message); }
    void copy_all(group_update_message& message)
    {
        copy_with_params(message);
        copy(message.group_info);
    }
    void copy_all(rekey_message& message)
    {
        copy_header(message);
        // The loop variable is a reference to the pointer in the record, so that copy() can
        // replace it in place.
        for (const ko_jid*& device : std::span(message.destinations).first(message.destination_count))
            copy(device);
    }
    void copy_all(peer_state_message& message) { copy_with_user(message); }
    void copy_all(remove_user_message& message) { copy_with_user(message); }
    void copy_all(remove_user_ack_message& message) { copy_with_user(message); }
    void copy_all(offer_ack_message& message)
    {
        copy_header(message);
        // An offer ack carries an array of parameter sets, so the count goes along; the other
        // callers pass a single set.
        copy(message.voip_params, message.voip_params_count);
        copy(message.peer);
        copy(message.group_info);
    }
    void copy_all(accept_ack_message& message)
    {
        copy_with_params(message);
        copy(message.error_device);
    }
    void copy_all(lobby_ack_message& message)
    {
        copy_header(message);
        copy(message.group_info);
    }
    void copy_all(link_query_ack_message& message)
    {
        copy_header(message);
        copy(message.link_creator);
    }
    void copy_all(link_join_ack_message& message)
    {
        copy_with_params(message);
        copy(message.group_info);
    }

private:
    // The parameter type makes copy_all pick the overload for the plain header. Calling copy_all
    // directly from an overload for a derived message would select that same overload again and
    // recurse without end.
    void copy_header(call_message_header& message) { copy_all(message); }
    template <class Message>
    void copy_with_params(Message& message)
    {
        copy_header(message);
        copy(message.voip_params);
    }
    template <class Message>
    void copy_with_user(Message& message)
    {
        copy_header(message);
        copy(message.user_jid);
    }
    // Here the destinations are an array outside the record, which the struct copy still shares
    // with the source. A new array is needed, because clones written into the shared one would
    // change the source message.
    template <class Message>
    void copy_with_destinations(Message& message)
    {
        copy_header(message);
        const size_t count = message.destinations.count;
        if (count == 0)
            return;
        auto** devices = static_cast<const ko_jid**>(pj_pool_calloc(pool_, count, sizeof(ko_jid*)));
        if (!devices) {
            status_ = PJ_ENOMEM;
            return;
        }
        for (size_t i = 0; i < count; i++) {
            devices[i] = message.destinations.devices[i];
            copy(devices[i]);
        }
        // Set only after the loop, which still reads the source's array through this pointer.
        message.destinations.devices = devices;
    }

    // Swaps the pointer for a clone. Null stays null, and after a failure the pointer is left as
    // it is.
    void copy(const ko_jid*& jid)
    {
        if (jid && status_ == PJ_SUCCESS)
            status_ = ko_jid_clone(pool_, &jid, jid);
    }
    // Copies `count` consecutive parameter sets into one block and points the record at it.
    void copy(const ko_voip_params*& params, size_t count = 1)
    {
        // The shared default set is recognised by its address, so the copy must keep that very
        // pointer; a clone with equal contents would no longer count as the default.
        if (params == &default_voip_params() || status_ != PJ_SUCCESS)
            return;
        auto* copies = static_cast<ko_voip_params*>(pj_pool_alloc(pool_, count * sizeof(ko_voip_params)));
        if (!copies)
            status_ = PJ_ENOMEM;
        // The status in the condition also skips the loop when the allocation above has failed;
        // the record then gets a null pointer.
        for (size_t i = 0; i < count && status_ == PJ_SUCCESS; i++)
            status_ = voip_params_copy(pool_, params[i], &copies[i]);
        params = copies;
    }
    void copy(group_participant_info& participant)
    {
        copy(participant.jid);
        for (group_device_info& device : std::span(participant.devices).first(participant.device_count))
            copy(device.jid);
    }
    // The group lies inside the record itself, so only the JIDs of its participants and their
    // devices need cloning.
    void copy(call_group_info& group)
    {
        for (group_participant_info& participant : std::span(group.participants).first(group.participant_count))
            copy(participant);
    }

    pj_pool_t* pool_;
    pj_status_t status_ = PJ_SUCCESS;
};

// Clones one kind of record. Kinds whose record is void have nothing to copy and give null.
template <class Message>
call_message_header* clone_record(pj_pool_t* pool, const call_message_header* message, size_t length)
{
    if constexpr (!std::is_void_v<Message>) {
        // The length must be exactly that of the record the type stands for. A caller that passes
        // a shorter struct under this type is turned away before the cast below reads beyond its
        // end.
        if (length != sizeof(Message)) {
            pj_invalid_arg();
            return nullptr;
        }
        // At this point the copy still shares all its pointers with the source; copy_all has to
        // run before it can outlive the source.
        auto* copy = pj_pool_new<Message>(pool, *static_cast<const Message*>(message));
        if (!copy)
            return nullptr;
        reference_copier references(pool);
        references.copy_all(*copy);
        if (references.status() == PJ_SUCCESS)
            return copy;
        PJ_LOG(1, SENDER, "call_info_clone: error clone %s %d", call_message_type_name(message->type),
               references.status());
        // The pool keeps the memory until it is released itself, so keys in the abandoned record
        // are erased now.
        pj_wipe(copy, sizeof(Message));
    }
    return nullptr;
}

// Finds out at compile time whether the record has a group_info member; kinds without one, and
// void, give null. The result points into the message and lives no longer than it.
template <class Message>
const call_group_info* group_info_of(const call_message_header* message)
{
    if constexpr (requires { static_cast<const Message*>(message)->group_info; })
        return &static_cast<const Message*>(message)->group_info;
    return nullptr;
}

bool is_link_message_type(call_message_type type)
{
    switch (type) {
        case kCallMessageLinkCreate:
        case kCallMessageLinkCreateAck:
        case kCallMessageLinkQuery:
        case kCallMessageLinkQueryAck:
        case kCallMessageLinkJoin:
        case kCallMessageLinkJoinAck:
            return true;
        default:
            return false;
    }
}

}  // namespace

call_message_header* call_info_clone(pj_pool_t* pool, const call_message_header* message, size_t length)
{
    if (!pool || !message) {
        pj_invalid_arg();
        return nullptr;
    }
    using none = void;  // the record of messages that don't exist any more
    // The table expands to one case per message type, each naming its record. A type that is not
    // in the table falls out of the switch and gives null.
    switch (message->type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case constant:                                                            \
        return clone_record<record>(pool, message, length);
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    }
    return nullptr;
}

const call_group_info* message_group_info(const call_message_header* message)
{
    using none = void;
    // The message is read without a check, so it must not be null.
    switch (message->type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case constant:                                                            \
        return group_info_of<record>(message);
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
    }
    return nullptr;
}

pj_status_t group_info_to_participant_list(pj_pool_t* pool, ko_participant_list* list, const call_group_info& group)
{
    if (!pool || !list)
        return pj_invalid_arg();
    list->transaction_id = group.transaction_id;
    list->count = 0;
    for (const group_participant_info& participant : std::span(group.participants).first(group.participant_count)) {
        // Skipped participants leave no gap: of three with an error on the second, the first and
        // third land in entries 0 and 1, and the count is 2.
        if (participant.error_code != 0)
            continue;
        ko_participant_entry& entry = list->entries[list->count];
        if (const pj_status_t status = ko_jid_clone(pool, &entry.jid, participant.jid))
            return pj_invalid_arg(status);
        entry.state = participant.state;
        // Raised only once the entry is complete, so that after a failed clone the count still
        // covers just the finished entries.
        list->count++;
    }
    return PJ_SUCCESS;
}

// ---- headers ----

void call_id_make(std::string_view call_id, char (&out)[KO_JID_TEXT_SIZE])
{
    // The view need not end in a zero, hence the explicit length. The id "AB12" becomes
    // "AB12@call"; a text too long for the buffer is cut at its end, which costs it the suffix.
    pj_ansi_snprintf(out, sizeof out, "%.*s%s", static_cast<int>(call_id.size()), call_id.data(), CALL_SUFFIX.data());
}

bool is_call_id_text(std::string_view text)
{
    return text.ends_with(CALL_SUFFIX);
}

bool is_from_service(const call_message_header& message)
{
    char call_jid_text[KO_JID_TEXT_SIZE];
    call_id_make(message.call_id, call_jid_text);
    // The whole text has to match, so the JID of another call doesn't count as the service.
    return std::string_view(call_jid_text) == message.target_jid_text;
}

bool was_sent_before(const call_message_header& message, uint64_t moment)
{
    constexpr uint64_t LONGEST_WAY_MS = 60'000;
    // A time of zero means that none is known. With a moment of 100000, a message sent at 40000 is
    // older by exactly 60000 and counts, one from 39999 doesn't, nor does one from 100000.
    // Comparing before subtracting keeps the unsigned difference from wrapping.
    return message.sent_msec != 0 && message.sent_msec < moment && moment - message.sent_msec <= LONGEST_WAY_MS;
}

bool is_answered_elsewhere(const terminate_message& terminate)
{
    const std::string_view reason = terminate.reason;
    return reason == "accepted_elsewhere" || reason == "rejected_elsewhere";
}

void message_target_jid(const ko_call_ctx* ctx, call_message_type type, call_message_header* message,
                        const char* target)
{
    message->type = type;
    if (is_link_message_type(type)) {
        // Link messages go to the call server, whatever target was passed; the call id and creator
        // in the header are left untouched.
        pj_strncpy_status(message->target_jid_text, sizeof message->target_jid_text,
                          ko_jid_server_name(KO_JID_SERVER_CALL));
        return;
    }
    if (!target) {
        // Peer state goes to the call even if the group wasn't created on the server. Without a
        // group call record there is no call JID to use, and the peer is the target after all.
        const bool goes_to_call = ctx->group.is_created_on_server || type == kCallMessagePeerState;
        target = goes_to_call && ctx->group_call ? ctx->group_call->call_id_text : ctx->identities.peer_jid_text;
    }
    pj_strncpy_status(message->target_jid_text, sizeof message->target_jid_text, target);
    pj_strncpy_status(message->call_id, sizeof message->call_id, ctx->identities.call_id);
    // Borrowed from the context, not cloned: a message that must outlive the call's identities
    // needs call_info_clone.
    message->call_creator = ctx->identities.creator_device;
}

bool can_sender_begin_call(const offer_message& offer)
{
    // An offer without participants has to name a creator, and that must be the very device in
    // target_device_jid.
    return offer.group_info.participant_count > 0 ||
           (offer.call_creator && ko_jid_equal(offer.target_device_jid, offer.call_creator));
}

pj_status_t copy_call_id_and_creator_jid_to_ctx(ko_call_ctx* ctx, const call_message_header& message)
{
    // Held to the end, so that others who take this mutex don't see the new call id beside the old
    // creator.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_identities& ids = ctx->identities;
    pj_strncpy_status(ids.call_id, sizeof ids.call_id, message.call_id);
    // message_target_jid addresses the group by this text, so it has to change together with the
    // call id.
    if (ctx->group_call)
        call_id_make(message.call_id, ctx->group_call->call_id_text);

    pj_status_t status = ko_jid_clone(ctx->pool, &ids.creator_device, message.call_creator);
    // The user is derived from the clone just made, hence the order. A failure doesn't restore the
    // call id, which is already replaced.
    if (status == PJ_SUCCESS)
        status = ko_jid_user_from_device(ctx->pool, &ids.creator_user, ids.creator_device);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "copy_call_id_and_creator_jid_to_ctx: failed to take over the call creator, error: %d",
               status);
    return status;
}
