/// The keys of the SRTP transport: who has which, what becomes of old ones, and the rollover counters beside them.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <pjmedia/utils/srtp_error.h>

#include "srtp/transport_srtp.h"

namespace {

// Slots in `contexts` hold the keys in use, `old_contexts` those that were replaced, and
// `outgoing` points at the slot that sends. New keys for a known participant push its incoming
// ones into `old_contexts`, where receiving can still find them for a while. That while counts
// from the last release of the old contexts, so a change of keys releases them first and adds the
// new ones afterwards. The rest reads and sets rollover counters in the library's sessions. The
// transport's lock guards all this state, and some functions call others that take it again, so it
// has to be recursive.
constexpr char SENDER[] = "transport_srtp.c";

void close_context(transport_srtp* srtp, srtp_context* context) PJ_UNDER(srtp->lock)
{
    // Sending tests only this pointer, not the slot behind it, so it must not go on pointing at a
    // slot that is free.
    if (srtp->outgoing == context)
        srtp->outgoing = nullptr;
    srtp_context_close(context);
}

/// Peers go on with the old keys until they have the new ones.
void retire_context(transport_srtp* srtp, srtp_context* context) PJ_UNDER(srtp->lock)
{
    srtp_context* old = nullptr;
    // Outgoing packets use the new keys at once, so only incoming keys are kept. A threshold of 0
    // keeps none.
    if (context->direction == SRTP_INCOMING && srtp->params.old_key_valid_threshold != 0) {
        old = srtp_context_find_free(srtp->old_contexts);
        if (!old)
            PJ_LOG(1, SENDER, "copy_srtp_old_context: no empty slot");
    }
    // Either way the slot in `contexts` ends up free, so the new keys find room. An incoming slot
    // is not the one in `outgoing`, so moving it leaves no stale pointer there.
    if (old)
        srtp_context_move(context, old);
    else
        close_context(srtp, context);
}

// Does not touch `outgoing`: whoever closes `contexts` this way clears that pointer too.
void close_all(std::span<srtp_context> contexts)
{
    for (srtp_context& context : contexts) {
        if (context.session)
            srtp_context_close(&context);
    }
}

void release_old_contexts(transport_srtp* srtp) PJ_UNDER(srtp->lock)
{
    close_all(srtp->old_contexts);
    // old_keys_hold measures from here. Retiring a context does not set this time.
    srtp->rekey_time = pj_now();
}

/// The context of an SSRC in either direction.
srtp_context* find_context(transport_srtp* srtp, uint32_t ssrc) PJ_UNDER(srtp->lock)
{
    srtp_context* incoming = srtp_context_find(srtp->contexts, ssrc, SRTP_INCOMING);
    // PJMEDIA_HBH_SSRC can have a context in each direction, and then the incoming one wins.
    return incoming ? incoming : srtp_context_find(srtp->contexts, ssrc, SRTP_OUTGOING);
}

void close_hbh_context(transport_srtp* srtp, srtp_direction direction) PJ_UNDER(srtp->lock)
{
    if (srtp_context* context = srtp_context_find(srtp->contexts, PJMEDIA_HBH_SSRC, direction))
        close_context(srtp, context);
}

}  // namespace

pj_status_t srtp_create_context(transport_srtp* srtp, const srtp_crypto& crypto)
{
    srtp_context* context = srtp_context_find_free(srtp->contexts);
    if (!context) {
        PJ_LOG(4, SENDER, "create_srtp_context no empty slot");
        return PJ_ENOMEM;
    }
    const pj_status_t status = srtp_context_open(context, crypto);
    // The context for PJMEDIA_HBH_SSRC serves only RTCP with that SSRC and is looked up when
    // needed, so it must not replace the one that media goes out with. Of several others, the last
    // one opened sends.
    if (status == PJ_SUCCESS && crypto.direction == SRTP_OUTGOING && context->ssrcs[0] != PJMEDIA_HBH_SSRC)
        srtp->outgoing = context;
    return status;
}

// Takes no lock itself: the caller has to hold it, as release_old_contexts demands.
void srtp_stop(transport_srtp* srtp)
{
    srtp->outgoing = nullptr;
    close_all(srtp->contexts);
    release_old_contexts(srtp);
    srtp->is_started = false;
}

pj_status_t pjmedia_transport_srtp_add(pjmedia_transport* transport, const srtp_crypto& crypto)
{
    transport_srtp* srtp = srtp_of(transport);
    if (const pj_status_t status = srtp_context_check(crypto))
        return status;  // the good keys stay
    const pj_mutex_guard lock(srtp->lock);
    if (srtp_context* context = srtp_context_find_participant(srtp->contexts, crypto.participant)) {
        if (srtp_context_has_keys(*context, crypto)) {
            // The session stays, and with it the library's rollover counters and replay windows.
            // Opening a new one for the same keys would start them from nothing.
            srtp_context_set_ssrcs(context, crypto);
            return PJ_SUCCESS;
        }
        retire_context(srtp, context);
    }
    return srtp_create_context(srtp, crypto);
}

pj_status_t pjmedia_transport_srtp_remove(pjmedia_transport* transport, std::string_view participant)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    // Removed keys are closed, not retired, so late packets of this participant fail at once. An
    // unknown participant is no error.
    if (srtp_context* context = srtp_context_find_participant(srtp->contexts, participant))
        close_context(srtp, context);
    return PJ_SUCCESS;
}

void srtp_release_old_contexts(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    release_old_contexts(srtp);
}

pj_status_t pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(pjmedia_transport* transport, const srtp_crypto& crypto)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    for (const srtp_direction direction : {SRTP_INCOMING, SRTP_OUTGOING}) {
        // A context that exists keeps its keys, even if `crypto` has others. To replace them,
        // delete first, as the reset below does.
        if (srtp_context_find(srtp->contexts, PJMEDIA_HBH_SSRC, direction))
            continue;
        // The direction in `crypto` is ignored: the copy gets each direction in turn.
        srtp_crypto directed = crypto;
        directed.direction = direction;
        if (const pj_status_t status = srtp_create_context(srtp, directed); status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "Error in add_contexts_for_hbh_srtp direction,%d, status,%d", direction, status);
            // Incoming is opened first, so when outgoing fails this undoes it. When incoming
            // itself failed, there is none to find.
            close_hbh_context(srtp, SRTP_INCOMING);  // one alone is of no use
            return status;
        }
    }
    return PJ_SUCCESS;
}

pj_status_t pjmedia_transport_srtp_delete_contexts_for_hbh_srtcp(pjmedia_transport* transport, bool incoming,
                                                                 bool outgoing)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    if (incoming)
        close_hbh_context(srtp, SRTP_INCOMING);
    if (outgoing)
        close_hbh_context(srtp, SRTP_OUTGOING);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_transport_srtp_reset_contexts_for_hbh_srtcp(pjmedia_transport* transport, const srtp_crypto& crypto,
                                                                bool incoming, bool outgoing)
{
    // Held across both calls, so that no packet meets the gap between the old and the new context.
    // A direction that is not deleted keeps its keys, since adding skips it.
    const pj_mutex_guard lock(srtp_of(transport)->lock);
    pjmedia_transport_srtp_delete_contexts_for_hbh_srtcp(transport, incoming, outgoing);
    return pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(transport, crypto);
}

// ---- rollover counters ----

namespace {

/// Lets the library do `work` with the session that has the SSRC.
template <class Work>
pj_status_t with_session_of(transport_srtp* srtp, uint32_t ssrc, const char* caller, Work work)
{
    // Held while `work` runs, because the library's sessions have no lock of their own.
    const pj_mutex_guard lock(srtp->lock);
    srtp_context* context = find_context(srtp, ssrc);
    if (!context) {
        PJ_LOG(3, SENDER, "%s ssrc 0x%08X not found.", caller, ssrc);
        return PJ_ENOTFOUND;
    }
    const srtp_err_status_t status = work(context->session);
    if (status == srtp_err_status_ok)
        return PJ_SUCCESS;
    ++context->errors;
    PJ_LOG(3, SENDER, "%s failed, err=%s, ssrc 0x%08X", caller, pjmedia_srtp_strerror(status), ssrc);
    // Library errors are shifted into a range of their own, which keeps them apart from
    // PJ_ENOTFOUND above.
    return PJMEDIA_SRTP_ERRNO_START + status;
}

}  // namespace

pj_status_t pjmedia_transport_srtp_get_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t* roc)
{
    return with_session_of(srtp_of(transport), ssrc, "pjmedia_transport_srtp_get_roc",
                           [&](srtp_t session) { return srtp_get_stream_roc(session, ssrc, roc); });
}

pj_status_t pjmedia_transport_srtp_set_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t roc)
{
    return with_session_of(srtp_of(transport), ssrc, "pjmedia_transport_srtp_set_roc",
                           [&](srtp_t session) { return srtp_set_stream_roc(session, ssrc, roc); });
}

pj_status_t pjmedia_transport_srtp_update_trov_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t roc)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    uint32_t present = 0;
    // A stream may be late: the relay holds it back until this side wants it. The library knows none before its first
    // packet, which could not be unprotected without the counter.
    const srtp_context* context = srtp_context_find(srtp->contexts, ssrc, SRTP_INCOMING);
    // The library answers bad_param for a stream it does not know. The result of adding it needs
    // no check: if that failed, the query below fails too and returns the error.
    if (context && srtp_get_stream_roc(context->session, ssrc, &present) == srtp_err_status_bad_param)
        srtp_lib_add_stream(context->session, context->suite, context->key, ssrc);
    if (const pj_status_t status = pjmedia_transport_srtp_get_roc(transport, ssrc, &present); status != PJ_SUCCESS)
        return status;
    // The counter must not go back. With 2 present, a received 1 is refused, while 2 and 3 are
    // passed on.
    if (roc < present) {
        PJ_LOG(3, SENDER,
               "Unexpected received TROV roc %u that is smaller than the current srtp roc %u for ssrc 0x%08X", roc,
               present, ssrc);
        return PJ_ETOOSMALL;
    }
    return pjmedia_transport_srtp_set_roc(transport, ssrc, roc);
}
