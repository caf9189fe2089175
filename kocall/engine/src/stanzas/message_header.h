#pragma once

#include <ko/call_message.h>

/// Fills the header of a received message. Its sender is `sender` or, without one, the one that `sender_text` names.
/// False when sender or creator can't be read, when the sender is a group, or when a text doesn't fit.
bool call_message_header_init_from_jid(pj_pool_t* pool, call_message_header* header, call_message_type type,
                                       std::string_view call_id, std::string_view sender_text, const ko_jid* sender,
                                       std::string_view creator_text);

/// Logs that the message came in or went out: `way` is "from" or "to" the other side.
void log_message(const char* sender, const call_message_header& message, const char* way);
