/// The life of the SRTP transport: who attaches to it, and how it ends while packets still come.

#include <ko/os.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/string.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>

#include "srtp/transport_srtp.h"

namespace {

// Puts an SRTP layer between another transport, the member, and its user. Creation checks the
// setting and builds the record in a pool of its own, start turns cryptos into contexts, and
// attach registers this transport's callbacks with the member. The user, the attach count and the
// started flag are shared under the record's lock, which is let go before the member is called.
// Teardown runs in a fixed order: detach at the member, wait for callbacks, forget the keys, wait
// for the endpoint, release the pool.
constexpr char SENDER[] = "transport_srtp.c";

/// One user less.
void forget_user(transport_srtp* srtp) PJ_UNDER(srtp->lock)
{
    // The caller must hold a count above zero. When the last one leaves, the user is cleared and
    // the next attach stores a new one.
    if (--srtp->attach_count == 0)
        srtp->user = {};
}

// Several may attach, but the record keeps just the first user: the call that finds the count at 0
// stores its own, the one that finds 1 leaves it alone. The member is still asked for each, with
// its own payload type and SSRC.
pj_status_t transport_srtp_attach(pjmedia_transport* transport, const pjmedia_transport_user* user,
                                  uint8_t payload_type, uint32_t peer_ssrc, int* token)
{
    transport_srtp* srtp = srtp_of(transport);
    {
        const pj_mutex_guard lock(srtp->lock);
        // Done before the member knows the callbacks, since a packet may come through them as soon
        // as it does.
        if (srtp->attach_count++ == 0)
            srtp->user = *user;
    }
    const pjmedia_transport_user own = {.user_data = srtp,
                                        .rtp_cb = srtp_rtp_cb,
                                        .rtcp_cb = srtp_rtcp_cb,
                                        .rollover_cb = srtp_rollover_cb,
                                        .get_rollover_cb = srtp_get_rollover_cb};
    const pj_status_t status =
        pjmedia_transport_call(srtp->member, &pjmedia_transport_op::attach, &own, payload_type, peer_ssrc, token);
    if (status != PJ_SUCCESS) {
        const pj_mutex_guard lock(srtp->lock);
        forget_user(srtp);
    }
    PJ_LOG(4, SENDER, "srtp transport attach pt %u, status %d", payload_type, status);
    return status;
}

/// Returns when no callback runs any more. They may need the stream mutex to come to their end.
void wait_for_callbacks(transport_srtp* srtp)
{
    if (srtp->callbacks_running == 0)
        return;
    // Has to come before the wait and live through it, or a callback blocked on the stream mutex
    // would never finish.
    const ko_stream_mutex_release released;
    ko_os_wait_until_all_zero({&srtp->callbacks_running}, UINT32_MAX);
}

// The member is told first, so that it can stop handing in packets for this attachment before the
// count falls. It gets the record as user data, the same pointer that attach gave it.
void transport_srtp_detach(pjmedia_transport* transport, void*, uint8_t payload_type, int token)
{
    transport_srtp* srtp = srtp_of(transport);
    if (srtp->member->op->detach)
        srtp->member->op->detach(srtp->member, srtp, payload_type, token);

    int32_t left;
    {
        const pj_mutex_guard lock(srtp->lock);
        // A detach without an attach ends here. Counting on to -1 would make the next attach miss
        // the zero it looks for, and its user would not be stored.
        if (srtp->attach_count == 0) {
            pj_invalid_arg();
            return;
        }
        forget_user(srtp);
        left = srtp->attach_count;
    }
    // Waits outside the lock, because a callback that needs the lock could not end otherwise.
    // While others are attached, callbacks go on and nobody waits.
    if (left == 0)
        wait_for_callbacks(srtp);
    PJ_LOG(4, SENDER, "srtp transport detach stream %d, attach_count %d", token, left);
}

/// Not everyone detaches, and the member may live on: it must not know this transport any more.
void detach_all(transport_srtp* srtp)
{
    // A copy, as the detach below takes the lock and lowers the count itself. With two left it
    // runs twice, and the second call brings the count to 0 and waits for the callbacks.
    int32_t left;
    {
        const pj_mutex_guard lock(srtp->lock);
        left = srtp->attach_count;
    }
    for (; left > 0; --left)
        transport_srtp_detach(srtp, nullptr, 0, 0);
}

pj_status_t transport_srtp_media_stop(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    // A member that fails to stop is logged and no more: the keys are forgotten either way.
    if (pjmedia_transport_call(srtp->member, &pjmedia_transport_op::media_stop) != PJ_SUCCESS)
        PJ_LOG(4, SENDER, "SRTP failed stop underlying media transport.");
    return pjmedia_transport_srtp_stop(transport);
}

/// Lets the workers of the endpoint get out of whatever they are in.
pj_status_t wait_for_endpoint(transport_srtp* srtp)
{
    const uint32_t msec = srtp->params.tp_srtp_endpt_event_waiting_timeout_msec;
    if (msec == 0)
        return PJ_SUCCESS;
    const ko_stream_mutex_release released;
    const pj_status_t status = pjmedia_endpt_wait_graceful_exit(srtp->endpoint, msec);
    if (status != PJ_SUCCESS) {
        pj_invalid_arg();
        PJ_LOG(1, SENDER, "transport srtp timeout for waiting event for graceful exit (%u)", msec);
    }
    return status;
}

// Detaching needs the member alive, so it comes first; the member is destroyed here only if
// close_member handed it over. A timeout of the endpoint does not end the teardown, it is just
// returned.
pj_status_t transport_srtp_destroy(pjmedia_transport* transport) PJ_UNCHECKED
{
    transport_srtp* srtp = srtp_of(transport);
    detach_all(srtp);
    if (srtp->close_member)
        pjmedia_transport_call(srtp->member, &pjmedia_transport_op::destroy);
    pjmedia_transport_srtp_stop(srtp);
    const pj_status_t status = wait_for_endpoint(srtp);

    const transport_srtp_stats& stats = srtp->stats;
    PJ_LOG(4, SENDER, "transport_destroy rx_unknown_ssrc_count %u.", srtp->unknown_ssrcs);
    PJ_LOG(4, SENDER,
           "Stats RX: rx_total_pkts=%u, rx_rejected_pkts=%u, rx_rejected_dups=%u TX: tx_total_pkts=%u, "
           "tx_error_pkts=%u, tx_max_pkt_size=%u",
           stats.rx_packets, stats.rx_packets - stats.rx_accepted_packets, stats.rx_duplicates, stats.tx_packets,
           stats.tx_packets - stats.tx_protected_packets, stats.tx_max_packet);
    // The lock and the record both come from the pool, so the lock goes first, and nothing may
    // touch the transport after the release.
    pj_mutex_destroy(srtp->lock);
    pj_pool_release(srtp->pool);
    return status;
}

// ---- what the member does alone ----

void transport_srtp_set_bwe(pjmedia_transport* transport, sender_bwe* bwe)
{
    pjmedia_transport* member = srtp_of(transport)->member;
    if (member->op->set_bwe)
        member->op->set_bwe(member, bwe);
}

pj_status_t transport_srtp_resend_rtp(pjmedia_transport* transport, ko_media_type kind, uint16_t seq,
                                      uint32_t min_interval_ms, size_t* sent_size, uint32_t ssrc)
{
    return pjmedia_transport_call(srtp_of(transport)->member, &pjmedia_transport_op::resend_rtp, kind, seq,
                                  min_interval_ms, sent_size, ssrc);
}

pj_status_t transport_srtp_get_pkt_cache(pjmedia_transport* transport, ko_packet_cache** cache)
{
    return pjmedia_transport_call(srtp_of(transport)->member, &pjmedia_transport_op::get_pkt_cache, cache);
}

constexpr pjmedia_transport_op OPERATIONS = {
    .attach = transport_srtp_attach,
    .detach = transport_srtp_detach,
    .send_rtp = transport_srtp_send_rtp,
    .send_rtp2 = transport_send_rtp2,
    .send_rtcp = transport_srtp_send_rtcp,
    .send_rtcp2 = transport_send_rtcp2,
    .media_stop = transport_srtp_media_stop,
    .destroy = transport_srtp_destroy,
    .set_bwe = transport_srtp_set_bwe,
    .resend_rtp = transport_srtp_resend_rtp,
    .get_pkt_cache = transport_srtp_get_pkt_cache,
    .save_pkt_tx_cache = transport_srtp_save_pkt_tx_cache,
};

pj_status_t check_setting(const pjmedia_srtp_setting& setting)
{
    if (setting.use == PJMEDIA_SRTP_DISABLED)
        return PJ_SUCCESS;
    if (setting.use == PJMEDIA_SRTP_MANDATORY && setting.cryptos.empty())
        return PJMEDIA_SRTP_ESDPREQCRYPTO;
    for (const srtp_crypto& crypto : setting.cryptos) {
        if (srtp_lib_find_suite(crypto.suite) < 0)
            return PJMEDIA_SRTP_ENOTSUPCRYPTO;
        // A key may be left out, but one that is given must have the exact length.
        if (!crypto.key.empty() && crypto.key.size() != PJMEDIA_SRTP_KEY_LENGTH)
            return PJMEDIA_SRTP_EINKEYLEN;
    }
    return PJ_SUCCESS;
}

}  // namespace

// Arguments and setting are checked before the pool is made, so a failure there leaves no pool to
// release. Of the setting just close_member is kept: the cryptos are checked, not installed, and
// pjmedia_transport_srtp_start gets its own list.
pj_status_t pjmedia_transport_srtp_create(pjmedia_endpt* endpoint, pjmedia_transport* member,
                                          const pjmedia_srtp_setting* setting, const ko_transport_srtp_params& params,
                                          pjmedia_transport** out, void* user_data)
{
    if (!endpoint || !member || !out)
        return pj_invalid_arg();
    const pjmedia_srtp_setting used = setting ? *setting : pjmedia_srtp_setting();
    if (const pj_status_t status = check_setting(used); status != PJ_SUCCESS)
        return status;
    if (const pj_status_t status = pjmedia_srtp_init(); status != PJ_SUCCESS)
        return status;

    pj_pool_t* pool = pjmedia_endpt_create_pool(endpoint, "srtp_p", 1000, 1000);
    if (!pool)
        return PJ_ENOMEM;
    auto* srtp = pj_pool_new<transport_srtp>(pool);
    const pj_status_t status =
        srtp ? pj_mutex_create_recursive(pool, pj_pool_getobjname(pool), &srtp->lock) : PJ_ENOMEM;
    // Releasing the pool undoes both cases, a record that could not be made and a lock that
    // failed.
    if (status != PJ_SUCCESS) {
        pj_pool_release(pool);
        return status;
    }
    pj_strncpy_status(srtp->name, sizeof srtp->name, pj_pool_getobjname(pool));
    srtp->type = member->type;
    srtp->op = &OPERATIONS;
    srtp->user_data = user_data;
    srtp->pool = pool;
    srtp->endpoint = endpoint;
    srtp->member = member;
    srtp->close_member = used.close_member;
    srtp->params = params;
    *out = srtp;
    PJ_LOG(4, SENDER, "transport_srtp_create done");
    return PJ_SUCCESS;
}

// Holds the lock over the whole exchange, so that whoever takes it does not find half of the new
// keys. An empty list still counts as started.
pj_status_t pjmedia_transport_srtp_start(pjmedia_transport* transport, std::span<const srtp_crypto> cryptos)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    if (srtp->is_started)
        srtp_stop(srtp);
    for (const srtp_crypto& crypto : cryptos) {
        if (const pj_status_t status = srtp_create_context(srtp, crypto); status != PJ_SUCCESS) {
            // All or nothing: if the third crypto fails, the contexts of the first two go as well.
            srtp_stop(srtp);
            return status;
        }
    }
    srtp->is_started = true;
    PJ_LOG(4, SENDER, "pjmedia_transport_srtp_start");
    return PJ_SUCCESS;
}

// Both media_stop and destroy come here, so it may run when the keys are gone already.
pj_status_t pjmedia_transport_srtp_stop(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    PJ_LOG(4, SENDER, "pjmedia_transport_srtp_stop.");
    const pj_mutex_guard lock(srtp->lock);
    srtp_stop(srtp);
    return PJ_SUCCESS;
}
