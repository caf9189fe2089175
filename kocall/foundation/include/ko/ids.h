#pragma once

/// Identifiers: how long their texts are, the value of one that was never set, and the short form for log lines.

#include <pj/types.h>

// Of the texts that records hold, with the terminator

constexpr size_t KO_JID_TEXT_SIZE = 80;
constexpr size_t KO_TEST_BUCKET_SIZE = 128;  ///< names a set of parameters

/// True when every byte is 0xFF.
bool ko_id_is_unset(const void* id, size_t length);
void ko_id_set_unset(void* id, size_t length);

/// The end of an address text that log lines may show: the last four characters of a user of the service, and what
/// follows. Other addresses are shown whole. Points into `jid`.
const char* ko_jid_short_for_log(const char* jid);
