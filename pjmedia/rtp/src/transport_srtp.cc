/*
 * Wraps another media transport, the member, so that packets are protected on the way to it and
 * unprotected on the way from it. A send copies the packet into one of a few buffers, protects it
 * there under the lock, and hands the copy to the member once the lock is free. Incoming packets
 * arrive through callbacks registered at the member, are matched to a context by SSRC, unprotected
 * in place and passed to the user outside the lock. Packets flow only while the transport is
 * started, though keys may be added before. Tear-down detaches and waits for running callbacks
 * before the transport's memory goes.
 */
#include <pjmedia/transport_srtp.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>

#include <ko/os.h>
#include <ko/system_context.h>
#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/utils/srtp_error.h>

#include "srtp_context.h"

namespace {

constexpr char SENDER[] = "transport_srtp.c";

constexpr size_t MAX_CONTEXTS = 65;
// Upper bound for old_key_valid_threshold: with a setting of 8000 the old keys still end after
// 5000 ms.
constexpr uint32_t MAX_OLD_KEY_MS = 5000;
constexpr uint32_t LOG_EVERY = 10;  ///< failures that packets cause
// The order matters: a transport_srtp_event serves as the index both here and in ts_registers, so
// the enum and this table must change together.
constexpr ko_ts_event TS_EVENTS[] = {KO_TS_REKEY_TIME, KO_TS_SRTCP_REJECTED, KO_TS_RTP_DUPLICATES};
constexpr int EVENT_COUNT = std::size(TS_EVENTS);  ///< transport_srtp_event

/// Where a packet that goes out is protected, so that the sender keeps its own as it was.
struct protect_buffer {
    // Cleared without the lock once a send is over, hence atomic. Setting it under the lock is
    // enough to keep two senders off one buffer, since a release can only turn a taken buffer into
    // a free one.
    std::atomic<bool> is_taken{false};  ///< becomes true under the transport's lock
    size_t size = 0;
    // Protection lengthens the packet in place, so there is room for the library's trailer beyond
    // the largest packet that is let in.
    alignas(8) uint8_t data[PJMEDIA_SRTP_MAX_PACKET + SRTP_LIB_TRAILER] = {};
};

// Frees no memory: the buffer is part of the transport, and the deleter only marks it as free
// again. This makes each early return of a sender give its buffer back.
struct give_back {
    void operator()(protect_buffer* buffer) const { buffer->is_taken = false; }
};
using taken_buffer = std::unique_ptr<protect_buffer, give_back>;

// The state behind the pjmedia_transport that callers hold. It lies in its own pool, so releasing
// that pool ends the object too.
struct transport_srtp : pjmedia_transport {
    pj_pool_t* pool = nullptr;
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_transport* member = nullptr;
    // Whether destroy also destroys the member. If false, the member outlives this transport and
    // must have been detached from it.
    bool close_member = false;
    ko_transport_srtp_params params;

    // Kept outside the lock, because a callback still counts as running after it has released the
    // lock and while it is inside the user's function.
    std::atomic<int32_t> callbacks_running{0};
    // One for each send under way, up to the end of the member's call. With four senders inside
    // the member, a fifth gets PJ_ENOMEM instead of waiting.
    protect_buffer buffers[4];

    pj_mutex_t* lock = nullptr;  ///< guards the rest. Not held while the member sends or the user gets a packet.
    bool is_started = false;
    srtp_context contexts[MAX_CONTEXTS];
    srtp_context old_contexts[MAX_CONTEXTS];  ///< incoming only
    // Points into an array whose slots are reused, so close_context and stop clear it before they
    // close the slot.
    srtp_context* outgoing = nullptr;         ///< one of `contexts`: for everything but RTCP to the relay
    // Start of the time in which old keys are still tried. It is set by release_old_contexts, not
    // by retire_context.
    pj_timestamp rekey_time;

    pjmedia_transport_user user;  ///< the first that attached
    int32_t attach_count = 0;

    transport_srtp_stats stats;
    srtcp_counters hbh_counters;
    uint32_t srtcp_rejected = 0;  ///< of the peers
    uint32_t unknown_ssrcs = 0;
    pj_timestamp last_detached_log;

    ko_ts_logger* ts_logger = nullptr;
    // The register of each event at the logger, where -1 means that the event is not logged. A
    // further event needs a further -1 here, or its entry would start as 0 and pass for a
    // register.
    int32_t ts_registers[EVENT_COUNT] = {-1, -1, -1};
};

// Valid only for transports that pjmedia_transport_srtp_create made, as the cast checks nothing.
transport_srtp* srtp_of(pjmedia_transport* transport)
{
    return static_cast<transport_srtp*>(transport);
}

/// Tear-down waits for those who hold one.
class running_callback {
public:
    // Made as the first thing in a callback, before the lock is taken, so that a callback still
    // waiting for the lock is counted as well.
    explicit running_callback(transport_srtp* srtp) : srtp_(srtp) { ++srtp_->callbacks_running; }
    ~running_callback() { --srtp_->callbacks_running; }
    running_callback(const running_callback&) = delete;
    running_callback& operator=(const running_callback&) = delete;

private:
    transport_srtp* srtp_;
};

pj_timestamp now()
{
    pj_timestamp time;
    pj_get_timestamp(&time);
    return time;
}

// ---- keys; the caller holds the lock ----

void close_context(transport_srtp* srtp, srtp_context* context)
{
    if (srtp->outgoing == context)
        srtp->outgoing = nullptr;
    srtp_context_close(context);
}

// Opens the keys in the first free slot. Of several outgoing contexts, the one opened last becomes
// the one to send with.
pj_status_t create_context(transport_srtp* srtp, const srtp_crypto& crypto)
{
    srtp_context* context = srtp_context_find_free(srtp->contexts);
    if (!context) {
        PJ_LOG(4, SENDER, "create_srtp_context no empty slot");
        return PJ_ENOMEM;
    }
    const pj_status_t status = srtp_context_open(context, crypto);
    // The relay's context is kept out of `outgoing`: it only serves RTCP to the relay and is
    // looked up by its SSRC in protect_rtcp.
    if (status == PJ_SUCCESS && crypto.direction == SRTP_OUTGOING && context->ssrcs[0] != PJMEDIA_HBH_SSRC)
        srtp->outgoing = context;
    return status;
}

/// Peers go on with the old keys until they have the new ones.
void retire_context(transport_srtp* srtp, srtp_context* context)
{
    srtp_context* old = nullptr;
    // Only incoming keys are worth keeping, since this side decides itself when to send with new
    // ones. A threshold of 0 turns the grace time off, and the old context is closed at once.
    if (context->direction == SRTP_INCOMING && srtp->params.old_key_valid_threshold != 0) {
        old = srtp_context_find_free(srtp->old_contexts);
        if (!old)
            PJ_LOG(1, SENDER, "copy_srtp_old_context: no empty slot");
    }
    if (old)
        srtp_context_move(context, old);
    else
        close_context(srtp, context);
}

// Does not touch `outgoing`, so whoever closes the current contexts this way must clear it first,
// as stop does.
void close_all(std::span<srtp_context> contexts)
{
    for (srtp_context& context : contexts) {
        if (context.session)
            srtp_context_close(&context);
    }
}

// Drops what is left of earlier keys and starts the grace time anew. Contexts retired from now on
// can be used until the threshold has passed since this call.
void release_old_contexts(transport_srtp* srtp)
{
    close_all(srtp->old_contexts);
    srtp->rekey_time = now();
}

// Takes the transport back to having no keys, old or new. Since it also clears is_started,
// take_buffer and can_receive refuse packets until the next start.
void stop(transport_srtp* srtp)
{
    srtp->outgoing = nullptr;
    close_all(srtp->contexts);
    release_old_contexts(srtp);
    srtp->is_started = false;
}

/// The context of an SSRC in either direction.
srtp_context* find_context(transport_srtp* srtp, uint32_t ssrc)
{
    srtp_context* incoming = srtp_context_find(srtp->contexts, ssrc, SRTP_INCOMING);
    return incoming ? incoming : srtp_context_find(srtp->contexts, ssrc, SRTP_OUTGOING);
}

void close_hbh_context(transport_srtp* srtp, srtp_direction direction)
{
    if (srtp_context* context = srtp_context_find(srtp->contexts, PJMEDIA_HBH_SSRC, direction))
        close_context(srtp, context);
}

// ---- sending ----

pj_status_t take_buffer(transport_srtp* srtp, const char* caller, taken_buffer* out)
{
    if (!srtp->is_started || !srtp->outgoing) {
        PJ_LOG(3, SENDER, "%s: %s", caller, srtp->is_started ? "no keys to send with" : "not started");
        return PJ_EINVALIDOP;
    }
    const auto free = std::ranges::find_if(srtp->buffers, [](const auto& buffer) { return !buffer.is_taken; });
    if (free == std::end(srtp->buffers)) {
        PJ_LOG(3, SENDER, "%s: Failed to get a free buffer", caller);
        return PJ_ENOMEM;
    }
    free->is_taken = true;
    out->reset(free);
    return PJ_SUCCESS;
}

/// `protect` is the library's function for the kind of packet.
pj_status_t protect_copy(srtp_context* context, srtp_err_status_t (*protect)(srtp_t, void*, int*), const void* packet,
                         size_t size, protect_buffer* buffer)
{
    std::memcpy(buffer->data, packet, size);
    // Goes in as the clear length and comes back as the protected one: 100 bytes with a 10-byte
    // tag give 110. The trailer space in the buffer takes up the difference.
    int length = static_cast<int>(size);
    ++context->packets;
    if (const srtp_err_status_t status = protect(context->session, buffer->data, &length);
        status != srtp_err_status_ok) {
        ++context->errors;
        PJ_LOG(4, SENDER, "srtp_protect failed with status %d, size %zu", status, size);
        // Shifts the library's error numbers into a range of their own, so that they don't collide
        // with other pj_status_t values.
        return PJMEDIA_SRTP_ERRNO_START + status;
    }
    buffer->size = static_cast<size_t>(length);
    return PJ_SUCCESS;
}

// Shared by sending and by filling the cache. The size is checked first, as protect_copy writes
// into a buffer of fixed length.
pj_status_t protect_rtp(transport_srtp* srtp, const char* caller, const void* packet, size_t size, taken_buffer* out)
{
    if (size > PJMEDIA_SRTP_MAX_PACKET) {
        PJ_LOG(2, SENDER, "%s: packet too big %zu > %zu", caller, size, PJMEDIA_SRTP_MAX_PACKET);
        return pj_invalid_arg(PJ_ETOOBIG);
    }
    const pj_status_t status = take_buffer(srtp, caller, out);
    return status == PJ_SUCCESS ? protect_copy(srtp->outgoing, srtp_protect, packet, size, out->get()) : status;
}

pj_status_t transport_send_rtp2(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int token)
{
    transport_srtp* srtp = srtp_of(transport);
    // Declared outside the locked block on purpose: the buffer must stay taken until the member's
    // call below has returned.
    taken_buffer buffer;
    {
        const pj_mutex_guard lock(srtp->lock);
        transport_srtp_stats& stats = srtp->stats;
        // Counted before anything can fail, so that tx_packets minus tx_protected_packets gives
        // the failed sends that destroy logs.
        ++stats.tx_packets;
        stats.tx_bytes += static_cast<uint32_t>(size);
        stats.tx_max_packet = std::max(stats.tx_max_packet, static_cast<uint32_t>(size));

        const pj_status_t status = protect_rtp(srtp, "transport_send_rtp2", packet, size, &buffer);
        if (status != PJ_SUCCESS)
            return status;
        ++stats.tx_protected_packets;
        // Counts the size before protection, like tx_bytes, so the two can be compared.
        stats.tx_protected_bytes += static_cast<uint32_t>(size);
    }
    return pjmedia_transport_call(srtp->member, &pjmedia_transport_op::send_rtp2, buffer->data, buffer->size, flags,
                                  token);
}

pj_status_t transport_srtp_send_rtp(pjmedia_transport* transport, uint8_t* packet, size_t size, int token)
{
    return transport_send_rtp2(transport, packet, size, 0, token);
}

/// The kind of an RTCP packet from or to the relay, which sends and gets one kind in each.
uint32_t hbh_packet_kind(const void* packet, size_t size)
{
    uint32_t flags = 0;
    pjmedia_get_rtcp_flags(packet, size, &flags, -1);
    return flags;
}

pj_status_t protect_rtcp(transport_srtp* srtp, uint32_t ssrc, const void* packet, size_t size, taken_buffer* out)
{
    const pj_status_t status = take_buffer(srtp, "transport_send_rtcp2", out);
    if (status != PJ_SUCCESS)
        return status;
    // The relay has keys of its own, separate from those shared with the peers. Packets with any
    // other SSRC, whatever it is, go out under the common outgoing context.
    srtp_context* context =
        ssrc == PJMEDIA_HBH_SSRC ? srtp_context_find(srtp->contexts, ssrc, SRTP_OUTGOING) : srtp->outgoing;
    if (!context) {
        PJ_LOG(1, SENDER, "transport_send_rtcp2 failed: cannot find srtp ctx for hbh srtp");
        return PJ_ENOTFOUND;
    }
    return protect_copy(context, srtp_protect_rtcp, packet, size, out->get());
}

pj_status_t transport_send_rtcp2(pjmedia_transport* transport, const pj_sockaddr* address, const void* packet,
                                 size_t size)
{
    constexpr size_t HEADER_SIZE = 8;
    // An RTCP packet starts with 4 bytes of flags, type and length, then 4 bytes of SSRC. Anything
    // shorter than 8 would make the read below go past its end.
    if (size < HEADER_SIZE)
        return pj_invalid_arg(PJ_ETOOSMALL);
    if (size > PJMEDIA_SRTP_MAX_PACKET)
        return pj_invalid_arg(PJ_ETOOBIG);

    transport_srtp* srtp = srtp_of(transport);
    // The sender's SSRC in network order: bytes 4 to 7 of 00 00 12 34 give 0x1234. It decides
    // which keys protect the packet.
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
    // Relay traffic is counted only after the member took it. The lock was given up for the call
    // and is taken again for the counters.
    if (status == PJ_SUCCESS && ssrc == PJMEDIA_HBH_SSRC) {
        // Looks at the caller's packet and not at the buffer, whose content is protected by now.
        // This is possible because protect_copy left the original as it was.
        const bool is_nack = hbh_packet_kind(packet, size) == PJMEDIA_RTCP_NACK;
        const pj_mutex_guard lock(srtp->lock);
        srtp->hbh_counters.tx_bytes += static_cast<uint32_t>(buffer->size);
        srtp->hbh_counters.tx_nack += is_nack;
    }
    return status;
}

pj_status_t transport_srtp_send_rtcp(pjmedia_transport* transport, const void* packet, size_t size)
{
    return transport_send_rtcp2(transport, nullptr, packet, size);
}

// Puts the protected form into the member's cache. Resending goes straight to the member and no
// longer passes through the protection here, so what is cached must be ready to send. The sending
// statistics are not touched.
pj_status_t transport_save_pkt_tx_cache(pjmedia_transport* transport, const void* packet, size_t size)
{
    transport_srtp* srtp = srtp_of(transport);
    taken_buffer buffer;
    {
        const pj_mutex_guard lock(srtp->lock);
        const pj_status_t status = protect_rtp(srtp, "transport_save_pkt_tx_cache", packet, size, &buffer);
        if (status != PJ_SUCCESS)
            return status;
    }
    return pjmedia_transport_call(srtp->member, &pjmedia_transport_op::save_pkt_tx_cache, buffer->data, buffer->size);
}

// ---- receiving ----

bool old_keys_hold(const transport_srtp* srtp)
{
    const pj_timestamp time = now();
    return pj_elapsed_msec64(&srtp->rekey_time, &time) <
           std::min<uint32_t>(srtp->params.old_key_valid_threshold, MAX_OLD_KEY_MS);
}

/// A packet that is being received.
struct incoming_packet {
    uint8_t* data;
    size_t size;
    uint32_t ssrc;
};

/// The sender's numbers may have wrapped between its change of keys and the first packet that comes.
srtp_err_status_t unprotect_after_wrap(srtp_context* context, const incoming_packet& packet, int* length)
{
    uint32_t roc = 0;
    // The library reports bad_param for a stream it has not met. It must know the stream before a
    // counter can be set, so it is added with the context's own keys.
    if (srtp_get_stream_roc(context->session, packet.ssrc, &roc) == srtp_err_status_bad_param)
        srtp_lib_add_stream(context->session, context->suite, context->key, packet.ssrc);
    // Answers auth_fail rather than the library's error, so that unprotect still goes on to the
    // old keys.
    if (srtp_set_stream_roc(context->session, packet.ssrc, 1) != srtp_err_status_ok)
        return srtp_err_status_auth_fail;
    *length = static_cast<int>(packet.size);
    return srtp_unprotect(context->session, packet.data, length);
}

srtp_err_status_t unprotect_rtp_with(srtp_context* context, incoming_packet* packet)
{
    // The place of the SSRC in the context gives its bit in `heard`: the third SSRC, at index 2,
    // has 1 << 2 = 4. The context was found by this SSRC, so the search is expected to hit.
    const auto place = std::ranges::find(context->ssrcs, packet->ssrc) - context->ssrcs;
    const uint32_t heard_bit = 1u << place;
    int length = static_cast<int>(packet->size);
    srtp_err_status_t status = srtp_unprotect(context->session, packet->data, &length);
    // The wrap is tried only until the first good packet of this SSRC. After that the library
    // follows the counter itself, and an authentication failure is a real one. The second try
    // needs the packet data as it came, as it works on the same bytes.
    if (status == srtp_err_status_auth_fail && !(context->heard & heard_bit))
        status = unprotect_after_wrap(context, *packet, &length);
    if (status == srtp_err_status_ok)
        context->heard |= heard_bit;
    // A rollover counter that was set holds for one packet, whatever becomes of it.
    const srtp_err_status_t reset = srtp_set_stream_roc(context->session, packet->ssrc, 0);
    if (status != srtp_err_status_ok)
        return status;
    // The packet itself is good, so it is still delivered. The failed reset only counts as an
    // error of the context.
    if (reset != srtp_err_status_ok) {
        ++context->errors;
        PJ_LOG(1, SENDER, "Failed to reset roc after successful unprotect, SSRC 0x%X err=%s", packet->ssrc,
               pjmedia_srtp_strerror(reset));
    }
    packet->size = static_cast<size_t>(length);
    return status;
}

// SRTCP carries its packet index in the packet, so unlike RTP there is no rollover counter to
// guess.
srtp_err_status_t unprotect_rtcp_with(srtp_context* context, incoming_packet* packet)
{
    int length = static_cast<int>(packet->size);
    const srtp_err_status_t status = srtp_unprotect_rtcp(context->session, packet->data, &length);
    if (status == srtp_err_status_ok)
        packet->size = static_cast<size_t>(length);
    return status;
}

/// Tries the present keys of the sender and, for a while after a change, its old ones. The caller holds the lock.
srtp_err_status_t unprotect(transport_srtp* srtp, incoming_packet* packet,
                            srtp_err_status_t (*unprotect_with)(srtp_context*, incoming_packet*))
{
    srtp_context* context = srtp_context_find(srtp->contexts, packet->ssrc, SRTP_INCOMING);
    if (!context) {
        // The counter is raised after the test, so the 1st, 11th and 21st such packets are logged.
        // This keeps a stream without keys from flooding the log.
        if (srtp->unknown_ssrcs++ % LOG_EVERY == 0)
            PJ_LOG(3, SENDER, "unknown ssrc 0x%X", packet->ssrc);
        return srtp_err_status_no_ctx;
    }
    ++context->packets;
    srtp_err_status_t status = unprotect_with(context, packet);
    // Only a failed authentication hints at other keys. A replay, for example, was recognised with
    // the present ones, and trying the old would say nothing more.
    if (status == srtp_err_status_auth_fail && old_keys_hold(srtp)) {
        if (srtp_context* old = srtp_context_find(srtp->old_contexts, packet->ssrc, SRTP_INCOMING))
            status = unprotect_with(old, packet);
    }
    // The error is counted on each failure but logged on one in LOG_EVERY. A packet that the old
    // keys opened does not count as an error here.
    if (status != srtp_err_status_ok && context->errors++ % LOG_EVERY == 0)
        PJ_LOG(4, SENDER, "Failed to unprotect, pkt size=%zu, err=%s, ssrc=0x%X", packet->size,
               pjmedia_srtp_strerror(status), packet->ssrc);
    return status;
}

bool can_receive(const transport_srtp* srtp, const uint8_t* packet)
{
    // The SRTP library works on the packet in 32-bit words and expects it to start on such a
    // boundary.
    if (reinterpret_cast<uintptr_t>(packet) % 4 != 0) {
        pj_invalid_arg();
        return false;
    }
    return srtp->is_started;
}

// Logs at most once a second, as a peer may go on sending long after the last user has gone.
void log_detached(transport_srtp* srtp, uint32_t ssrc)
{
    const pj_timestamp time = now();
    if (pj_elapsed_msec64(&srtp->last_detached_log, &time) < 1000)
        return;
    srtp->last_detached_log = time;
    PJ_LOG(2, SENDER, "not attached, peer_ssrc %08x", ssrc);
}

/// The caller holds the lock.
srtp_err_status_t receive_rtp(transport_srtp* srtp, incoming_packet* packet)
{
    transport_srtp_stats& stats = srtp->stats;
    ++stats.rx_packets;
    stats.rx_bytes += static_cast<uint32_t>(packet->size);
    stats.rx_max_packet = std::max(stats.rx_max_packet, static_cast<uint32_t>(packet->size));
    if (!srtp->user.rtp_cb) {
        log_detached(srtp, packet->ssrc);
        return srtp_err_status_no_ctx;
    }
    if (!can_receive(srtp, packet->data))
        return srtp_err_status_no_ctx;

    const srtp_err_status_t status = unprotect(srtp, packet, unprotect_rtp_with);
    if (status == srtp_err_status_ok) {
        ++stats.rx_accepted_packets;
        stats.rx_accepted_bytes += static_cast<uint32_t>(packet->size);
        stats.rx_last_accepted = now();
    } else if (srtp_err_is_replay(status)) {
        ++stats.rx_duplicates;
    }
    return status;
}

// What the member calls for each RTP packet. Results and the user are copied under the lock, so
// that the user's function and the event log can run without it.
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
        user = srtp->user;
    }
    // Success implies that rtp_cb is set: receive_rtp checked the same user under the same lock as
    // the copy was made.
    if (status == srtp_err_status_ok)
        user.rtp_cb(user.user_data, packet.data, packet.size, payload_type, ssrc);
    else if (srtp_err_is_replay(status))
        pjmedia_transport_srtp_log_event(srtp, TRANSPORT_SRTP_RTP_DUPLICATES, now(), static_cast<int32_t>(duplicates),
                                         false);
}

// Each comparison adds 0 or 1. The packet must be unprotected already, with its size shortened, or
// the kind could not be read.
void count_hbh_packet(srtcp_counters* counters, const incoming_packet& packet)
{
    const uint32_t kind = hbh_packet_kind(packet.data, packet.size);
    counters->rx_remb += kind == PJMEDIA_RTCP_REMB;
    counters->rx_nack += kind == PJMEDIA_RTCP_NACK;
    counters->rx_server_allocation += kind == PJMEDIA_RTCP_SERVER_ALLOCATION;
    counters->rx_stream_pause += kind == PJMEDIA_RTCP_STREAM_PAUSE;
}

/// The caller holds the lock.
bool receive_rtcp(transport_srtp* srtp, incoming_packet* packet)
{
    const bool is_hbh = packet->ssrc == PJMEDIA_HBH_SSRC;
    srtcp_counters& counters = srtp->hbh_counters;
    // Counts what came over the wire, so it must happen before unprotecting shortens the packet.
    if (is_hbh)
        counters.rx_bytes += static_cast<uint32_t>(packet->size);

    // Starts as no_ctx, so a packet without a user or before the start ends up as dropped, like
    // one with an unknown SSRC. For the relay, rx_failed is left for packets that keys were tried
    // on.
    srtp_err_status_t status = srtp_err_status_no_ctx;
    if (!srtp->user.rtcp_cb)
        log_detached(srtp, packet->ssrc);
    else if (can_receive(srtp, packet->data))
        status = unprotect(srtp, packet, unprotect_rtcp_with);

    if (status == srtp_err_status_ok) {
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

// The RTCP counterpart of srtp_rtp_cb, with the same order of steps. Rejected packets are logged
// as events only for peers; those of the relay have their own counters.
void srtp_rtcp_cb(void* user_data, uint8_t* data, size_t size, bool is_video, uint32_t ssrc)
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
    if (is_accepted)
        user.rtcp_cb(user.user_data, packet.data, packet.size, is_video, ssrc);
    else if (ssrc != PJMEDIA_HBH_SSRC)
        pjmedia_transport_srtp_log_event(srtp, TRANSPORT_SRTP_SRTCP_REJECTED, now(), static_cast<int32_t>(rejected),
                                         false);
}

// ---- attaching and the end ----

/// Under the lock: one user less.
void forget_user(transport_srtp* srtp)
{
    if (--srtp->attach_count == 0)
        srtp->user = {};
}

pj_status_t transport_srtp_attach(pjmedia_transport* transport, const pjmedia_transport_user* user,
                                  uint8_t payload_type, uint32_t peer_ssrc, int* token)
{
    transport_srtp* srtp = srtp_of(transport);
    {
        const pj_mutex_guard lock(srtp->lock);
        // Stored before the member is attached, because packets may come in as soon as it is.
        // Later users only raise the count; packets still go to the first.
        if (srtp->attach_count++ == 0)
            srtp->user = *user;
    }
    // The member gets this transport as its user, so that packets pass through the unprotecting
    // callbacks. The same pointer identifies it again on detach.
    const pjmedia_transport_user own = {.user_data = srtp, .rtp_cb = srtp_rtp_cb, .rtcp_cb = srtp_rtcp_cb};
    const pj_status_t status =
        pjmedia_transport_call(srtp->member, &pjmedia_transport_op::attach, &own, payload_type, peer_ssrc, token);
    // Takes back the count from above, so that a failed attach needs no detach.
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
    // Gives up the stream mutex for the time of the wait. A callback blocked on it could otherwise
    // never finish, and this thread would wait for ever.
    const ko_stream_mutex_release released;
    ko_os_wait_until_all_zero({&srtp->callbacks_running}, UINT32_MAX);
}

void transport_srtp_detach(pjmedia_transport* transport, void*, uint8_t payload_type, int token)
{
    transport_srtp* srtp = srtp_of(transport);
    // The member goes first, so that it stops calling before the user is forgotten. No lock is
    // held, since a callback that the member may wait for needs that lock.
    if (srtp->member->op->detach)
        srtp->member->op->detach(srtp->member, srtp, payload_type, token);

    int32_t left;
    {
        const pj_mutex_guard lock(srtp->lock);
        if (srtp->attach_count == 0) {
            pj_invalid_arg();
            return;
        }
        forget_user(srtp);
        left = srtp->attach_count;
    }
    // A callback may have copied the user before it was forgotten. When this returns after the
    // last detach, the user's data is no longer in use by callbacks counted here.
    if (left == 0)
        wait_for_callbacks(srtp);
    PJ_LOG(4, SENDER, "srtp transport detach stream %d, attach_count %d", token, left);
}

/// Not everyone detaches, and the member may live on: it must not know this transport any more.
void detach_all(transport_srtp* srtp)
{
    // Works on a copy of the count, as each detach lowers the original and takes the lock itself.
    int32_t left;
    {
        const pj_mutex_guard lock(srtp->lock);
        left = srtp->attach_count;
    }
    for (; left > 0; --left)
        transport_srtp_detach(srtp, nullptr, 0, 0);
}

// A member that fails to stop is only logged; the keys are closed in any case, and the result is
// that of closing them. Sending again needs a new start.
pj_status_t transport_srtp_media_stop(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    if (pjmedia_transport_call(srtp->member, &pjmedia_transport_op::media_stop) != PJ_SUCCESS)
        PJ_LOG(4, SENDER, "SRTP failed stop underlying media transport.");
    return pjmedia_transport_srtp_stop(transport);
}

/// Lets the workers of the endpoint get out of whatever they are in.
pj_status_t wait_for_endpoint(transport_srtp* srtp)
{
    const uint32_t msec = srtp->params.tp_srtp_endpt_event_waiting_timeout_msec;
    // 0 means that the wait is turned off.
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

// The order counts: detach so that no callbacks come, destroy the member if it is owned, close the
// sessions, wait for the endpoint's workers, and only then free the lock and the memory. A timeout
// of the wait is returned but does not stop the rest.
pj_status_t transport_srtp_destroy(pjmedia_transport* transport)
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
    pj_mutex_destroy(srtp->lock);
    // The transport itself lies in this pool, so nothing may touch `srtp` after this. The status
    // was copied to a local variable before.
    pj_pool_release(srtp->pool);
    return status;
}

// ---- what the member does alone ----

void transport_srtp_set_bwe(pjmedia_transport* transport, sender_bwe_op* bwe)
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

// What callers reach through the op pointer of the transport. Starting, stopping and handling keys
// are not among these and have functions of their own.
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
    .save_pkt_tx_cache = transport_save_pkt_tx_cache,
};

// Refuses settings that could not work, before anything is allocated. Keys may be left empty, but
// one that is given must have the exact length. Mandatory use without any crypto is an error,
// while a disabled setting is not looked at further.
pj_status_t check_setting(const pjmedia_srtp_setting& setting)
{
    if (setting.use == PJMEDIA_SRTP_DISABLED)
        return PJ_SUCCESS;
    if (setting.use == PJMEDIA_SRTP_MANDATORY && setting.cryptos.empty())
        return PJMEDIA_SRTP_ESDPREQCRYPTO;
    for (const srtp_crypto& crypto : setting.cryptos) {
        if (srtp_lib_find_suite(crypto.suite) < 0)
            return PJMEDIA_SRTP_ENOTSUPCRYPTO;
        if (!crypto.key.empty() && crypto.key.size() != PJMEDIA_SRTP_KEY_LENGTH)
            return PJMEDIA_SRTP_EINKEYLEN;
    }
    return PJ_SUCCESS;
}

}  // namespace

// Makes a transport without keys; those in the setting are only checked here, and start or add
// installs them. On failure `out` is not written and the member is left alone, so it still belongs
// to the caller.
pj_status_t pjmedia_transport_srtp_create(pjmedia_endpt* endpoint, pjmedia_transport* member,
                                          const pjmedia_srtp_setting* setting, const ko_transport_srtp_params& params,
                                          pjmedia_transport** out, void* user_data)
{
    if (!endpoint || !member || !out)
        return pj_invalid_arg();
    const pjmedia_srtp_setting used = setting ? *setting : pjmedia_srtp_setting();
    if (const pj_status_t status = check_setting(used); status != PJ_SUCCESS)
        return status;
    if (const pj_status_t status = pjmedia_srtp_lib_start(endpoint); status != PJ_SUCCESS)
        return status;

    pj_pool_t* pool = pjmedia_endpt_create_pool(endpoint, "srtp_p", 1000, 1000);
    if (!pool)
        return PJ_ENOMEM;
    auto* srtp = pj_pool_new<transport_srtp>(pool);
    // Recursive because some functions here call others while they hold the lock, such as the
    // reset of the relay's contexts and the update of a rollover counter.
    const pj_status_t status =
        srtp ? pj_mutex_create_recursive(pool, pj_pool_getobjname(pool), &srtp->lock) : PJ_ENOMEM;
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

// Installs a whole set of keys or none: if one fails, stop closes those already opened. A restart
// drops all earlier keys without a grace time, whereas contexts added before the first start are
// kept.
pj_status_t pjmedia_transport_srtp_start(pjmedia_transport* transport, std::span<const srtp_crypto> cryptos)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    if (srtp->is_started)
        stop(srtp);
    for (const srtp_crypto& crypto : cryptos) {
        if (const pj_status_t status = create_context(srtp, crypto); status != PJ_SUCCESS) {
            stop(srtp);
            return status;
        }
    }
    srtp->is_started = true;
    PJ_LOG(4, SENDER, "pjmedia_transport_srtp_start");
    return PJ_SUCCESS;
}

pj_status_t pjmedia_transport_srtp_stop(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    PJ_LOG(4, SENDER, "pjmedia_transport_srtp_stop.");
    const pj_mutex_guard lock(srtp->lock);
    stop(srtp);
    return PJ_SUCCESS;
}

// ---- keys ----

pj_status_t pjmedia_transport_srtp_add(pjmedia_transport* transport, const srtp_crypto& crypto)
{
    transport_srtp* srtp = srtp_of(transport);
    if (const pj_status_t status = srtp_context_check(crypto))
        return status;  // the good keys stay
    const pj_mutex_guard lock(srtp->lock);
    if (srtp_context* context = srtp_context_find_participant(srtp->contexts, crypto.participant)) {
        // The same keys keep their session, and with it the rollover counters and the replay
        // window; only the SSRCs are brought up to date. Opening a new session would lose that
        // state.
        if (srtp_context_has_keys(*context, crypto)) {
            srtp_context_set_ssrcs(context, crypto);
            return PJ_SUCCESS;
        }
        // Comes before create_context because it frees a slot, which a full table needs. For an
        // outgoing context it also clears `outgoing`, which create_context then sets to the new
        // one.
        retire_context(srtp, context);
    }
    return create_context(srtp, crypto);
}

// Closes the context at once instead of retiring it. An unknown participant is no error, so the
// call can be repeated.
pj_status_t pjmedia_transport_srtp_remove(pjmedia_transport* transport, std::string_view participant)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    if (srtp_context* context = srtp_context_find_participant(srtp->contexts, participant))
        close_context(srtp, context);
    return PJ_SUCCESS;
}

// Ends the old keys and restarts the grace time, so it belongs before a round of
// pjmedia_transport_srtp_add calls with new keys. Called after them, it would drop what they
// retired.
void srtp_release_old_contexts(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    release_old_contexts(srtp);
}

// Opens one context for each direction with the same keys. A direction that already has one is
// skipped and keeps its keys, so changing them takes the reset function below.
pj_status_t pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(pjmedia_transport* transport, const srtp_crypto& crypto)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    for (const srtp_direction direction : {SRTP_INCOMING, SRTP_OUTGOING}) {
        if (srtp_context_find(srtp->contexts, PJMEDIA_HBH_SSRC, direction))
            continue;
        srtp_crypto directed = crypto;
        directed.direction = direction;
        if (const pj_status_t status = create_context(srtp, directed); status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "Error in add_contexts_for_hbh_srtp direction,%d, status,%d", direction, status);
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

// Holds the lock over both steps, so that no packet falls between the old and the new contexts. A
// direction that is not selected keeps its present keys, as adding skips it.
pj_status_t pjmedia_transport_srtp_reset_contexts_for_hbh_srtcp(pjmedia_transport* transport, const srtp_crypto& crypto,
                                                                bool incoming, bool outgoing)
{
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
    return PJMEDIA_SRTP_ERRNO_START + status;
}

}  // namespace

pj_status_t pjmedia_transport_srtp_get_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t* roc)
{
    return with_session_of(srtp_of(transport), ssrc, "pjmedia_transport_srtp_get_roc",
                           [&](srtp_t session) { return srtp_get_stream_roc(session, ssrc, roc); });
}

// Fails if the library does not know the stream yet; pjmedia_transport_srtp_update_trov_roc adds
// it first for incoming ones.
pj_status_t pjmedia_transport_srtp_set_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t roc)
{
    return with_session_of(srtp_of(transport), ssrc, "pjmedia_transport_srtp_set_roc",
                           [&](srtp_t session) { return srtp_set_stream_roc(session, ssrc, roc); });
}

// Moves the counter forward or leaves it, never back: with 2 present, 1 gives PJ_ETOOSMALL, while
// 2 or 3 is set. The lock is held throughout, so that no packet changes the counter between
// reading and setting it.
pj_status_t pjmedia_transport_srtp_update_trov_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t roc)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    uint32_t present = 0;
    // A stream may be late: the relay holds it back until this side wants it. The library knows none before its first
    // packet, which could not be unprotected without the counter.
    const srtp_context* context = srtp_context_find(srtp->contexts, ssrc, SRTP_INCOMING);
    if (context && srtp_get_stream_roc(context->session, ssrc, &present) == srtp_err_status_bad_param)
        srtp_lib_add_stream(context->session, context->suite, context->key, ssrc);
    // Reads the counter again, as the stream may have been added just now. An SSRC without a
    // context ends here with PJ_ENOTFOUND.
    if (const pj_status_t status = pjmedia_transport_srtp_get_roc(transport, ssrc, &present); status != PJ_SUCCESS)
        return status;
    if (roc < present) {
        PJ_LOG(3, SENDER,
               "Unexpected received TROV roc %u that is smaller than the current srtp roc %u for ssrc 0x%08X", roc,
               present, ssrc);
        return PJ_ETOOSMALL;
    }
    return pjmedia_transport_srtp_set_roc(transport, ssrc, roc);
}

// ---- statistics ----

void pjmedia_transport_srtp_get_stats(pjmedia_transport* transport, transport_srtp_stats* out)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    *out = srtp->stats;
}

void pjmedia_transport_srtp_get_srtcp_counters(pjmedia_transport* transport, srtcp_counters* out)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    *out = srtp->hbh_counters;
}

void pjmedia_transport_srtp_reset_stats(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    // The time of the last accepted packet survives the reset, so that it does not look as if
    // nothing had ever come. The counts of rejected peer RTCP packets and of unknown SSRCs go on
    // too.
    srtp->stats = {.rx_last_accepted = srtp->stats.rx_last_accepted};
    srtp->hbh_counters = {};
}

// The logger has locks of its own, so it is never called under the transport's.

pj_status_t pjmedia_transport_srtp_set_ts_logger(pjmedia_transport* transport, ko_ts_logger* logger)
{
    if (!transport || !logger)
        return PJ_EIGNORED;
    transport_srtp* srtp = srtp_of(transport);
    int32_t registers[EVENT_COUNT];
    // Registers into a local array and without the lock, then stores logger and registers
    // together, so that other threads never see one without the other.
    for (int event = 0; event < EVENT_COUNT; ++event)
        ko_ts_logger_register_event(logger, TS_EVENTS[event], 0, &registers[event]);

    const pj_mutex_guard lock(srtp->lock);
    srtp->ts_logger = logger;
    std::ranges::copy(registers, srtp->ts_registers);
    return PJ_SUCCESS;
}

// Does nothing while no logger is set, as the register is then -1. Logger and register are copied
// in one go under the lock, and the logger is called after it is released.
void pjmedia_transport_srtp_log_event(pjmedia_transport* transport, transport_srtp_event event, pj_timestamp time,
                                      int32_t value, bool ignore_duplicate)
{
    transport_srtp* srtp = srtp_of(transport);
    ko_ts_logger* logger;
    int32_t register_id;
    {
        const pj_mutex_guard lock(srtp->lock);
        logger = srtp->ts_logger;
        register_id = srtp->ts_registers[event];
    }
    if (register_id != -1)
        ko_ts_logger_log_event(logger, TS_EVENTS[event], register_id, time, value, ignore_duplicate);
}

void pjmedia_transport_srtp_flush_ts_logger(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    ko_ts_logger* logger;
    int32_t registers[EVENT_COUNT];
    {
        const pj_mutex_guard lock(srtp->lock);
        logger = srtp->ts_logger;
        for (int event = 0; event < EVENT_COUNT; ++event)
            registers[event] = std::exchange(srtp->ts_registers[event], -1);
    }
    for (int event = 0; event < EVENT_COUNT; ++event) {
        if (registers[event] != -1)
            ko_ts_logger_flush_event(logger, TS_EVENTS[event], registers[event]);
    }
}
