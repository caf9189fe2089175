/// How the SRTP transport receives: it checks and unprotects what its member got, with the old keys too for a while.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/utils/srtp_error.h>

#include "srtp/transport_srtp.h"

namespace {

// The member calls in with a packet, which is unprotected in place under the transport's lock and
// then handed to the user with the lock released. A packet goes to the present context of its SSRC
// first; for RTP, an authentication failure leads to a guess at the rollover counter, and after
// that the old keys get a try. Without a present context the old keys are not asked. Each entry
// point copies what it needs while it holds the lock, because the user may change once it is
// released.
constexpr char SENDER[] = "transport_srtp.c";
constexpr uint32_t MAX_OLD_KEY_MS = 5000;
constexpr uint32_t LOG_EVERY = 10;  ///< failures that packets cause

/// Tear-down waits for those who hold one.
class running_callback {
public:
    // Made before the lock is taken and dropped after the user's callback returns, so the count
    // covers the time in which the lock is already free.
    explicit running_callback(transport_srtp* srtp) : srtp_(srtp) { ++srtp_->callbacks_running; }
    ~running_callback() { --srtp_->callbacks_running; }
    // A copy would count down twice for one count up.
    running_callback(const running_callback&) = delete;
    running_callback& operator=(const running_callback&) = delete;

private:
    transport_srtp* srtp_;
};

bool old_keys_hold(const transport_srtp* srtp)
{
    const pj_timestamp time = pj_now();
    // The shorter of the two limits holds: a threshold of 2000 gives 2000 ms, one of 30000 gives
    // 5000 ms, and 0 gives no time at all.
    return pj_elapsed_msec64(&srtp->rekey_time, &time) <
           std::min<uint32_t>(srtp->params.old_key_valid_threshold, MAX_OLD_KEY_MS);
}

/// A packet that is being received.
struct incoming_packet {
    uint8_t* data;
    size_t size;
    uint32_t ssrc;
};

/// The sender's numbers may have wrapped since the last packet that came, perhaps several times: the relay holds a
/// stream back for as long as nobody wants it. Each packet tries the next possible rollover counter.
srtp_err_status_t unprotect_after_wrap(srtp_context* context, const incoming_packet& packet, uint16_t failures,
                                       int* length)
{
    constexpr uint32_t MOST_WRAPS = 64;  // four million packets: a picture that is missing for hours
    // Stays 0 for a stream that the library does not know yet, so its first guess is 1.
    uint32_t roc = 0;
    if (srtp_get_stream_roc(context->session, packet.ssrc, &roc) == srtp_err_status_bad_param)
        srtp_lib_add_stream(context->session, context->suite, context->key, packet.ssrc);
    // With a counter of 2, `failures` of 0, 1 and 63 try 3, 4 and 66, and 64 starts again at 3.
    // The 16-bit count overflows at a multiple of 64, so the cycle goes on without a jump.
    // Reporting an authentication failure here lets the caller go on to the old keys.
    if (srtp_set_stream_roc(context->session, packet.ssrc, roc + 1 + failures % MOST_WRAPS) != srtp_err_status_ok)
        return srtp_err_status_auth_fail;
    *length = static_cast<int>(packet.size);
    // A second try on the same bytes works because the library checks the tag before it decrypts.
    // Only the length has to be set afresh.
    return srtp_unprotect(context->session, packet.data, length);
}

srtp_err_status_t unprotect_rtp_with(srtp_context* context, incoming_packet* packet)
{
    // `failures` runs parallel to `ssrcs`. The SSRC has to be one of the context's: otherwise this
    // is the index just past the end.
    const auto place = std::ranges::find(context->ssrcs, packet->ssrc) - context->ssrcs;
    uint16_t& failures = context->failures[place];
    int length = static_cast<int>(packet->size);
    srtp_err_status_t status = srtp_unprotect(context->session, packet->data, &length);
    // The count is passed before it goes up, so the first failure tries the very next counter.
    // Other errors, such as a replay, are no sign of a wrap.
    if (status == srtp_err_status_auth_fail)
        status = unprotect_after_wrap(context, *packet, failures++, &length);
    if (status == srtp_err_status_ok)
        failures = 0;
    // A rollover counter that was set holds for one packet, whatever becomes of it.
    const srtp_err_status_t reset = srtp_set_stream_roc(context->session, packet->ssrc, 0);
    // Only now, after the reset: a guess left over from a failed packet would otherwise apply to
    // the next one.
    if (status != srtp_err_status_ok)
        return status;
    // The packet itself is good and is still delivered; only the error is counted.
    if (reset != srtp_err_status_ok) {
        ++context->errors;
        PJ_LOG(1, SENDER, "Failed to reset roc after successful unprotect, SSRC 0x%X err=%s", packet->ssrc,
               pjmedia_srtp_strerror(reset));
    }
    packet->size = static_cast<size_t>(length);
    return status;
}

// No search for a rollover counter is needed: SRTCP packets carry their whole index.
srtp_err_status_t unprotect_rtcp_with(srtp_context* context, incoming_packet* packet)
{
    int length = static_cast<int>(packet->size);
    const srtp_err_status_t status = srtp_unprotect_rtcp(context->session, packet->data, &length);
    if (status == srtp_err_status_ok)
        packet->size = static_cast<size_t>(length);
    return status;
}

/// Tries the present keys of the sender and, for a while after a change, its old ones.
srtp_err_status_t unprotect(transport_srtp* srtp, incoming_packet* packet,
                            srtp_err_status_t (*unprotect_with)(srtp_context*, incoming_packet*)) PJ_UNDER(srtp->lock)
{
    srtp_context* context = srtp_context_find(srtp->contexts, packet->ssrc, SRTP_INCOMING);
    if (!context) {
        // Logs the 1st, 11th, 21st and so on.
        if (srtp->unknown_ssrcs++ % LOG_EVERY == 0)
            PJ_LOG(3, SENDER, "unknown ssrc 0x%X", packet->ssrc);
        return srtp_err_status_no_ctx;
    }
    ++context->packets;
    srtp_err_status_t status = unprotect_with(context, packet);
    // For RTP, a packet under the old keys has by now raised the failure count of the present
    // context. The first one under the new keys sets it back to 0.
    if (status == srtp_err_status_auth_fail && old_keys_hold(srtp)) {
        if (srtp_context* old = srtp_context_find(srtp->old_contexts, packet->ssrc, SRTP_INCOMING))
            status = unprotect_with(old, packet);
    }
    // Counts only packets that no key could open; one that the old keys opened is no error.
    if (status != srtp_err_status_ok && context->errors++ % LOG_EVERY == 0)
        PJ_LOG(4, SENDER, "Failed to unprotect, pkt size=%zu, err=%s, ssrc=0x%X", packet->size,
               pjmedia_srtp_strerror(status), packet->ssrc);
    return status;
}

bool can_receive(const transport_srtp* srtp, const uint8_t* packet) PJ_UNDER(srtp->lock)
{
    // The library works on the packet in 32-bit words.
    if (reinterpret_cast<uintptr_t>(packet) % 4 != 0) {
        pj_invalid_arg();
        return false;
    }
    return srtp->is_started;
}

void log_detached(transport_srtp* srtp, uint32_t ssrc) PJ_UNDER(srtp->lock)
{
    const pj_timestamp time = pj_now();
    if (pj_elapsed_msec64(&srtp->last_detached_log, &time) < 1000)
        return;
    srtp->last_detached_log = time;
    PJ_LOG(2, SENDER, "not attached, peer_ssrc %08x", ssrc);
}

srtp_err_status_t receive_rtp(transport_srtp* srtp, incoming_packet* packet) PJ_UNDER(srtp->lock)
{
    transport_srtp_stats& stats = srtp->stats;
    // Taken before unprotecting, which shrinks the packet, so that received and accepted bytes
    // compare like with like.
    const auto size = static_cast<uint32_t>(packet->size);  // with its digest
    ++stats.rx_packets;
    stats.rx_bytes += size;
    stats.rx_max_packet = std::max(stats.rx_max_packet, size);
    // Success is impossible without a callback, so srtp_rtp_cb can call it unchecked.
    if (!srtp->user.rtp_cb) {
        log_detached(srtp, packet->ssrc);
        return srtp_err_status_no_ctx;
    }
    if (!can_receive(srtp, packet->data))
        return srtp_err_status_no_ctx;

    const srtp_err_status_t status = unprotect(srtp, packet, unprotect_rtp_with);
    if (status == srtp_err_status_ok) {
        ++stats.rx_accepted_packets;
        stats.rx_accepted_bytes += size;
        stats.rx_last_accepted = pj_now();
    } else if (srtp_err_is_replay(status)) {
        ++stats.rx_duplicates;
    }
    return status;
}

void count_hbh_packet(srtcp_counters* counters, const incoming_packet& packet)
{
    const uint32_t kind = srtp_hbh_packet_kind(packet.data, packet.size);
    counters->rx_remb += kind == PJMEDIA_RTCP_REMB;
    counters->rx_nack += kind == PJMEDIA_RTCP_NACK;
    counters->rx_server_allocation += kind == PJMEDIA_RTCP_SERVER_ALLOCATION;
    counters->rx_stream_pause += kind == PJMEDIA_RTCP_STREAM_PAUSE;
}

bool receive_rtcp(transport_srtp* srtp, incoming_packet* packet) PJ_UNDER(srtp->lock)
{
    const bool is_hbh = packet->ssrc == PJMEDIA_HBH_SSRC;
    srtcp_counters& counters = srtp->hbh_counters;
    if (is_hbh)
        counters.rx_bytes += static_cast<uint32_t>(packet->size);

    // Stays like this when nobody is attached or the transport cannot receive, and such a packet
    // then counts as dropped, not failed.
    srtp_err_status_t status = srtp_err_status_no_ctx;
    if (!srtp->user.rtcp_cb)
        log_detached(srtp, packet->ssrc);
    else if (can_receive(srtp, packet->data))
        status = unprotect(srtp, packet, unprotect_rtcp_with);

    if (status == srtp_err_status_ok) {
        // Only after unprotecting, since the kind is read from the packet's contents.
        if (is_hbh)
            count_hbh_packet(&counters, *packet);
        return true;
    }
    if (!is_hbh)
        ++srtp->srtcp_rejected;
    else if (status == srtp_err_status_no_ctx)
        ++counters.rx_dropped;
    else
        ++counters.rx_failed;
    return false;
}

}  // namespace

uint32_t srtp_hbh_packet_kind(const void* packet, size_t size)
{
    uint32_t flags = 0;
    pjmedia_get_rtcp_flags(packet, size, &flags, -1);
    return flags;
}

void srtp_rtp_cb(void* user_data, uint8_t* data, size_t size, uint8_t payload_type, uint32_t ssrc)
{
    auto* srtp = static_cast<transport_srtp*>(user_data);
    const running_callback running(srtp);
    incoming_packet packet = {data, size, ssrc};
    srtp_err_status_t status;
    uint32_t duplicates;
    pjmedia_transport_user user;
    {
        const pj_mutex_guard lock(srtp->lock);
        status = receive_rtp(srtp, &packet);
        duplicates = srtp->stats.rx_duplicates;
        // A copy from under the same lock that judged the packet, so that the callback below is
        // the one that was there then. It runs without the lock and may call the transport.
        user = srtp->user;
    }
    if (status == srtp_err_status_ok)
        user.rtp_cb(user.user_data, packet.data, packet.size, payload_type, ssrc);
    else if (srtp_err_is_replay(status))
        pjmedia_transport_srtp_log_event(srtp, TRANSPORT_SRTP_RTP_DUPLICATES, pj_now(),
                                         static_cast<int32_t>(duplicates), false);
}

void srtp_rollover_cb(void* user_data, uint32_t ssrc, uint32_t rollover_counter)
{
    auto* srtp = static_cast<transport_srtp*>(user_data);
    const running_callback running(srtp);
    if (const pj_status_t status = pjmedia_transport_srtp_update_trov_roc(srtp, ssrc, rollover_counter))
        PJ_LOG(3, SENDER, "Failed to update srtp roc for ssrc 0x%08X. Error status %d", ssrc, status);
}

bool srtp_get_rollover_cb(void* user_data, uint32_t ssrc, uint32_t* rollover_counter)
{
    // False also when the context is there but its session has not met the stream yet.
    return pjmedia_transport_srtp_get_roc(static_cast<transport_srtp*>(user_data), ssrc, rollover_counter) ==
           PJ_SUCCESS;
}

size_t srtp_rtcp_cb(void* user_data, uint8_t* data, size_t size, bool is_video, uint32_t ssrc)
{
    auto* srtp = static_cast<transport_srtp*>(user_data);
    const running_callback running(srtp);
    incoming_packet packet = {data, size, ssrc};
    bool is_accepted;
    uint32_t rejected;
    pjmedia_transport_user user;
    {
        const pj_mutex_guard lock(srtp->lock);
        is_accepted = receive_rtcp(srtp, &packet);
        rejected = srtp->srtcp_rejected;
        user = srtp->user;
    }
    // Refused packets of PJMEDIA_HBH_SSRC show up in their own counters and cause no event.
    if (is_accepted)
        user.rtcp_cb(user.user_data, packet.data, packet.size, is_video, ssrc);
    else if (ssrc != PJMEDIA_HBH_SSRC)
        pjmedia_transport_srtp_log_event(srtp, TRANSPORT_SRTP_SRTCP_REJECTED, pj_now(), static_cast<int32_t>(rejected),
                                         false);
    // The size after unprotecting, or 0 for a packet that was refused.
    return is_accepted ? packet.size : 0;
}
