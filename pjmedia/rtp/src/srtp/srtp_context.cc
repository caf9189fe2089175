/// Opens, finds and closes the slots of the SRTP transport.

#include "srtp/srtp_context.h"

#include <algorithm>
#include <cstdio>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/string.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/errors.h>
#include <pjmedia/utils/srtp_error.h>

namespace {

// Works on slots the caller supplies, each pairing a libsrtp session for one direction with its
// key, participant and SSRCs. A slot counts as free while its session is null. Opening checks the
// parameters, creates the session and then fills the slot; closing releases the session and wipes
// the slot, which frees it again. Opening relies on a wiped slot, since it writes neither the
// packet counters nor a terminator after the participant.
constexpr char SENDER[] = "transport_srtp.c";

const char* direction_name(const srtp_context& context)
{
    return context.direction == SRTP_OUTGOING ? "tx" : "rx";
}

/// The SSRCs for a log line.
struct ssrc_list {
    explicit ssrc_list(const srtp_context& context)
    {
        size_t length = 0;
        for (int i = 0; i < context.ssrc_count; ++i)
            length += static_cast<size_t>(
                std::snprintf(text + length, sizeof text - length, "%s0x%08X", i > 0 ? ", " : "", context.ssrcs[i]));
    }
    // An entry takes at most 12 characters, separator included, and has 13 bytes of room, so the
    // text fits while ssrc_count stays within the array, as srtp_context_set_ssrcs ensures. Two
    // SSRCs give 22 characters.
    char text[std::size(srtp_crypto{}.ssrcs) * sizeof "0x12345678, "] = {};
};

pj_str_t text_of_key(const uint8_t* key)
{
    return pj_str_of({reinterpret_cast<const char*>(key), PJMEDIA_SRTP_KEY_LENGTH});
}

template <class Predicate>
srtp_context* find_context(std::span<srtp_context> contexts, Predicate predicate)
{
    const auto found = std::ranges::find_if(contexts, predicate);
    return found == contexts.end() ? nullptr : &*found;
}

}  // namespace

pj_status_t srtp_context_check(const srtp_crypto& crypto)
{
    if (srtp_lib_find_suite(crypto.suite) < 0)
        return PJMEDIA_SRTP_ENOTSUPCRYPTO;
    const bool is_usable = crypto.key.size() == PJMEDIA_SRTP_KEY_LENGTH && !crypto.participant.empty() &&
                           crypto.participant.size() < sizeof srtp_context::participant;
    return is_usable ? PJ_SUCCESS : PJMEDIA_SRTP_EINKEYLEN;
}

pj_status_t srtp_context_open(srtp_context* context, const srtp_crypto& crypto)
{
    if (const pj_status_t status = srtp_context_check(crypto))
        return status;
    const int suite = srtp_lib_find_suite(crypto.suite);
    srtp_t session = nullptr;
    if (const srtp_err_status_t status =
            srtp_lib_create_session(&session, suite, crypto.direction, crypto.key.data(), crypto.allow_repeated_tx);
        status != srtp_err_status_ok) {
        PJ_LOG(1, SENDER, "create_srtp_context failed: %s", pjmedia_srtp_strerror(status));
        return PJMEDIA_SRTP_ERRNO_START + status;
    }
    // The slot is untouched up to here, so a failed open leaves it free.
    context->session = session;
    context->direction = crypto.direction;
    context->suite = suite;
    std::ranges::copy(crypto.key, context->key);
    crypto.participant.copy(context->participant, sizeof context->participant - 1);
    srtp_context_set_ssrcs(context, crypto);
    context->allow_repeated_tx = crypto.allow_repeated_tx;
    PJ_LOG(4, SENDER, "create_srtp_context for %s (%s). SSRC: [%s]", ko_jid_short_for_log(context->participant),
           direction_name(*context), ssrc_list(*context).text);
    return PJ_SUCCESS;
}

void srtp_context_close(srtp_context* context)
{
    PJ_LOG(4, SENDER, "destroy_srtp_context for %s, %s total packets %u, error packets %u.",
           ko_jid_short_for_log(context->participant), direction_name(*context), context->packets, context->errors);
    // A failure is only logged; the slot is wiped and becomes free all the same.
    if (const srtp_err_status_t status = srtp_dealloc(context->session); status != srtp_err_status_ok)
        PJ_LOG(1, SENDER, "Failed to dealloc SRTP context: %s", pjmedia_srtp_strerror(status));
    pj_wipe(context, sizeof *context);
}

void srtp_context_move(srtp_context* from, srtp_context* to)
{
    *to = *from;
    // The session now belongs to the target, so the source is wiped without a dealloc. The two
    // must be different slots, and the target must be free or its session would be lost.
    pj_wipe(from, sizeof *from);
}

void srtp_context_set_ssrcs(srtp_context* context, const srtp_crypto& crypto)
{
    // Must run before the copy below, which would make the lists equal. Changed SSRCs reset the
    // failure counts; an identical list keeps them.
    if (!std::ranges::equal(crypto.ssrcs, context->ssrcs))
        std::ranges::fill(context->failures, 0);
    std::ranges::copy(crypto.ssrcs, context->ssrcs);
    context->ssrc_count = std::min<uint8_t>(crypto.ssrc_count, std::size(crypto.ssrcs));
}

bool srtp_context_has_keys(const srtp_context& context, const srtp_crypto& crypto)
{
    // The key length is tested here because the comparison below reads PJMEDIA_SRTP_KEY_LENGTH
    // bytes whatever the real size.
    if (context.direction != crypto.direction || context.allow_repeated_tx != crypto.allow_repeated_tx ||
        context.suite != srtp_lib_find_suite(crypto.suite) || crypto.key.size() != PJMEDIA_SRTP_KEY_LENGTH)
        return false;
    const pj_str_t own = text_of_key(context.key);
    const pj_str_t other = text_of_key(crypto.key.data());
    return pj_strcmp_constant_time(&own, &other) == 0;
}

srtp_context* srtp_context_find(std::span<srtp_context> contexts, uint32_t ssrc, srtp_direction direction)
{
    return find_context(contexts, [&](const srtp_context& context) {
        // Limiting the search to ssrc_count entries keeps unused zero entries from matching SSRC
        // 0.
        const std::span ssrcs(context.ssrcs, context.ssrc_count);
        return context.session && context.direction == direction && std::ranges::find(ssrcs, ssrc) != ssrcs.end();
    });
}

// Direction is ignored, so if a participant has several slots, the first in the array is returned.
srtp_context* srtp_context_find_participant(std::span<srtp_context> contexts, std::string_view participant)
{
    return find_context(
        contexts, [&](const srtp_context& context) { return context.session && context.participant == participant; });
}

srtp_context* srtp_context_find_free(std::span<srtp_context> contexts)
{
    return find_context(contexts, [](const srtp_context& context) { return !context.session; });
}
