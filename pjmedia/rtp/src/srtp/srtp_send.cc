/// How the SRTP transport sends: protected copies go to its member.

#include <algorithm>
#include <cstring>
#include <memory>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/utils/srtp_error.h>

#include "srtp/transport_srtp.h"

namespace {

// Each send copies the packet into one of the transport's buffers, protects the copy under the
// lock, and passes it to the member after the lock is released. The buffer stays taken until the
// member returns, so concurrent sends work on different ones. Nothing is queued: without a start,
// keys or a free buffer the packet is refused with an error. RTP, RTCP and packets for the
// transmit cache share these steps and differ in the library function, the context and what is
// counted.
constexpr char SENDER[] = "transport_srtp.c";

// The buffers belong to the transport, so this frees no memory. It runs when the sender's function
// ends, outside the lock.
struct give_back {
    void operator()(protect_buffer* buffer) const { buffer->is_taken = false; }
};
using taken_buffer = std::unique_ptr<protect_buffer, give_back>;

pj_status_t take_buffer(transport_srtp* srtp, const char* caller, taken_buffer* out) PJ_UNDER(srtp->lock)
{
    // Both are checked under the lock that the caller goes on holding while it protects, so the
    // keys cannot vanish in between.
    if (!srtp->is_started || !srtp->outgoing) {
        PJ_LOG(3, SENDER, "%s: %s", caller, srtp->is_started ? "no keys to send with" : "not started");
        return PJ_EINVALIDOP;
    }
    const auto free = std::ranges::find_if(srtp->buffers, [](const auto& buffer) { return !buffer.is_taken; });
    if (free == std::end(srtp->buffers)) {
        PJ_LOG(3, SENDER, "%s: Failed to get a free buffer", caller);
        return PJ_ENOMEM;
    }
    // Marked before the lock is released, so no other sender can pick the same one.
    free->is_taken = true;
    out->reset(free);
    return PJ_SUCCESS;
}

/// `protect` is the library's function for the kind of packet.
pj_status_t protect_copy(srtp_context* context, srtp_err_status_t (*protect)(srtp_t, void*, int*), const void* packet,
                         size_t size, protect_buffer* buffer)
{
    // The library protects in place. The copy leaves the caller's packet readable, which
    // transport_send_rtcp2 needs afterwards. The size has to be checked before this point.
    std::memcpy(buffer->data, packet, size);
    int length = static_cast<int>(size);
    ++context->packets;
    if (const srtp_err_status_t status = protect(context->session, buffer->data, &length);
        status != srtp_err_status_ok) {
        ++context->errors;
        PJ_LOG(4, SENDER, "srtp_protect failed with status %d, size %zu", status, size);
        return PJMEDIA_SRTP_ERRNO_START + status;
    }
    // Larger than what came in, by what the library appended.
    buffer->size = static_cast<size_t>(length);
    return PJ_SUCCESS;
}

pj_status_t protect_rtp(transport_srtp* srtp, const char* caller, const void* packet, size_t size, taken_buffer* out)
    PJ_UNDER(srtp->lock)
{
    if (size > PJMEDIA_SRTP_MAX_PACKET) {
        PJ_LOG(2, SENDER, "%s: packet too big %zu > %zu", caller, size, PJMEDIA_SRTP_MAX_PACKET);
        return pj_invalid_arg(PJ_ETOOBIG);
    }
    const pj_status_t status = take_buffer(srtp, caller, out);
    // If protecting fails, the buffer remains in `out`, and the caller's handle gives it back.
    return status == PJ_SUCCESS ? protect_copy(srtp->outgoing, srtp_protect, packet, size, out->get()) : status;
}

pj_status_t protect_rtcp(transport_srtp* srtp, uint32_t ssrc, const void* packet, size_t size, taken_buffer* out)
    PJ_UNDER(srtp->lock)
{
    const pj_status_t status = take_buffer(srtp, "transport_send_rtcp2", out);
    if (status != PJ_SUCCESS)
        return status;
    srtp_context* context =
        ssrc == PJMEDIA_HBH_SSRC ? srtp_context_find(srtp->contexts, ssrc, SRTP_OUTGOING) : srtp->outgoing;
    // Only possible for PJMEDIA_HBH_SSRC: take_buffer has already refused when `outgoing` is null.
    if (!context) {
        PJ_LOG(1, SENDER, "transport_send_rtcp2 failed: cannot find srtp ctx for hbh srtp");
        return PJ_ENOTFOUND;
    }
    return protect_copy(context, srtp_protect_rtcp, packet, size, out->get());
}

}  // namespace

pj_status_t transport_send_rtp2(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int token)
{
    transport_srtp* srtp = srtp_of(transport);
    // Declared outside the locked block, so that it outlives the lock and holds the buffer during
    // the member's call.
    taken_buffer buffer;
    {
        const pj_mutex_guard lock(srtp->lock);
        transport_srtp_stats& stats = srtp->stats;
        ++stats.tx_packets;
        // Counts the plain size, before protection and whether or not that works. Packets that
        // failed are the difference between tx_packets and tx_protected_packets.
        stats.tx_bytes += static_cast<uint32_t>(size);
        stats.tx_max_packet = std::max(stats.tx_max_packet, static_cast<uint32_t>(size));

        const pj_status_t status = protect_rtp(srtp, "transport_send_rtp2", packet, size, &buffer);
        if (status != PJ_SUCCESS)
            return status;
        ++stats.tx_protected_packets;
    }
    return pjmedia_transport_call(srtp->member, &pjmedia_transport_op::send_rtp2, buffer->data, buffer->size, flags,
                                  token);
}

pj_status_t transport_srtp_send_rtp(pjmedia_transport* transport, uint8_t* packet, size_t size, int token)
{
    return transport_send_rtp2(transport, packet, size, 0, token);
}

pj_status_t transport_send_rtcp2(pjmedia_transport* transport, const pj_sockaddr* address, const void* packet,
                                 size_t size)
{
    constexpr size_t HEADER_SIZE = 8;
    if (size < HEADER_SIZE)
        return pj_invalid_arg(PJ_ETOOSMALL);
    // Checked here because protect_rtcp, unlike protect_rtp, has no size check before it copies.
    if (size > PJMEDIA_SRTP_MAX_PACKET)
        return pj_invalid_arg(PJ_ETOOBIG);

    transport_srtp* srtp = srtp_of(transport);
    // The sender's SSRC is in bytes 4 to 7 of the RTCP header, which the minimum of 8 makes
    // readable.
    const uint32_t ssrc = read_be32(static_cast<const uint8_t*>(packet) + 4);
    taken_buffer buffer;
    {
        const pj_mutex_guard lock(srtp->lock);
        const pj_status_t status = protect_rtcp(srtp, ssrc, packet, size, &buffer);
        if (status != PJ_SUCCESS)
            return status;
    }
    const pj_status_t status =
        pjmedia_transport_call(srtp->member, &pjmedia_transport_op::send_rtcp2, address, buffer->data, buffer->size);
    if (status == PJ_SUCCESS && ssrc == PJMEDIA_HBH_SSRC) {
        // Read from the caller's packet, since the contents of the buffer are encrypted by now.
        const bool is_nack = srtp_hbh_packet_kind(packet, size) == PJMEDIA_RTCP_NACK;
        const pj_mutex_guard lock(srtp->lock);
        // Counts the protected size, and only for packets that the member took.
        srtp->hbh_counters.tx_bytes += static_cast<uint32_t>(buffer->size);
        srtp->hbh_counters.tx_nack += is_nack;
    }
    return status;
}

pj_status_t transport_srtp_send_rtcp(pjmedia_transport* transport, const void* packet, size_t size)
{
    return transport_send_rtcp2(transport, nullptr, packet, size);
}

pj_status_t transport_srtp_save_pkt_tx_cache(pjmedia_transport* transport, const void* packet, size_t size)
{
    transport_srtp* srtp = srtp_of(transport);
    taken_buffer buffer;
    {
        const pj_mutex_guard lock(srtp->lock);
        // Leaves the sending statistics alone. A packet that is saved here and also sent passes
        // srtp_protect twice, and the library refuses the second time as a replay unless the
        // session allows repeats.
        const pj_status_t status = protect_rtp(srtp, "transport_save_pkt_tx_cache", packet, size, &buffer);
        if (status != PJ_SUCCESS)
            return status;
    }
    return pjmedia_transport_call(srtp->member, &pjmedia_transport_op::save_pkt_tx_cache, buffer->data, buffer->size);
}
