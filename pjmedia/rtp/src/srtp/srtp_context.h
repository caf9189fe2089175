#pragma once

/// The keys of one participant in one direction, in a slot of the SRTP transport. They change under its lock.

#include "srtp/srtp_lib.h"

/// Zeroed means free; a slot that is closed has nothing left in it.
struct srtp_context {
    srtp_t session = nullptr;  ///< none: the slot is free
    srtp_direction direction = {};
    int suite = 0;
    uint8_t key[PJMEDIA_SRTP_KEY_LENGTH] = {};
    char participant[81] = {};
    uint32_t ssrcs[std::size(srtp_crypto{}.ssrcs)] = {};
    uint8_t ssrc_count = 0;
    uint16_t failures[std::size(srtp_crypto{}.ssrcs)] = {};  ///< in a row, of each SSRC
    bool allow_repeated_tx = false;
    uint32_t packets = 0;
    uint32_t errors = 0;
};

/// PJ_SUCCESS for keys that a slot can be opened with.
pj_status_t srtp_context_check(const srtp_crypto& crypto);
/// Fills a free slot. It stays free when that fails.
pj_status_t srtp_context_open(srtp_context* context, const srtp_crypto& crypto);
/// Forgets the keys.
void srtp_context_close(srtp_context* context);
/// Leaves `from` free.
void srtp_context_move(srtp_context* from, srtp_context* to);

void srtp_context_set_ssrcs(srtp_context* context, const srtp_crypto& crypto);
/// Everything but the SSRCs is the same.
bool srtp_context_has_keys(const srtp_context& context, const srtp_crypto& crypto);

// None when there is no such slot.

srtp_context* srtp_context_find(std::span<srtp_context> contexts, uint32_t ssrc, srtp_direction direction);
srtp_context* srtp_context_find_participant(std::span<srtp_context> contexts, std::string_view participant);
srtp_context* srtp_context_find_free(std::span<srtp_context> contexts);
