#pragma once

/// Records of messages: copies that outlive their stanza, the header of those that go out, and what some of them say.

#include <ko/call_ctx.h>
#include <ko/call_events.h>
#include <ko/call_message.h>

/// Copies a message with all that it refers to. The copy may hold keys: wipe it before its pool goes. None when the
/// pool is exhausted or a JID can't be copied.
call_message_header* call_info_clone(pj_pool_t* pool, const call_message_header* message, size_t length);

/// Fills the header of a message that goes to `target`; without one to the peer, or to the call itself when it is a
/// group call.
void message_target_jid(const ko_call_ctx* ctx, call_message_type type, call_message_header* message,
                        const char* target = nullptr);

/// The JID text of a call.
void call_id_make(std::string_view call_id, char (&out)[KO_JID_TEXT_SIZE]);
/// The text names a call, not a user.
bool is_call_id_text(std::string_view text);
/// The service speaks with the call's own JID.
bool is_from_service(const call_message_header& message);
/// Stanzas overtake each other by seconds. What seems older by more comes from a clock that has been set meanwhile.
bool was_sent_before(const call_message_header& message, uint64_t moment);
/// Another device of this user has answered, or turned the caller away.
bool is_answered_elsewhere(const terminate_message& terminate);
/// A caller speaks for itself; in groups the service speaks for all.
bool can_sender_begin_call(const offer_message& offer);

/// The call takes the identity that a message of the server brought. Under the stream mutex.
pj_status_t copy_call_id_and_creator_jid_to_ctx(ko_call_ctx* ctx, const call_message_header& message);

/// Users that the service reports an error for are left out. The JIDs are copied.
pj_status_t group_info_to_participant_list(pj_pool_t* pool, ko_participant_list* list, const call_group_info& group);
/// The group information of a message; none for kinds without it.
const call_group_info* message_group_info(const call_message_header* message);
