/// The splitter: gives each stream what is meant for it, and sends for all of them.

#include <pjmedia/transport_splitter.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <span>

#include <ko/os.h>
#include <ko/params/transport_splitter.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/rtp.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/traffic_shaper.h>

#include "shaping/send_statistics.h"

namespace {

// Lets several streams share one member transport. Attaching fills a slot for the stream and
// registers the splitter itself with the member, whose incoming packets are then matched to a slot
// and passed on. Outgoing RTP goes through the shaper while that runs, or straight on; either way
// send_rtp_impl lets the stream complete the packet before the member sends it. Stream callbacks
// run without the lock, and each slot counts its own, so that a detach can wait for them before
// the slot is used again.
constexpr uint32_t LOG_EVERY = 10;  ///< packets that belong to no stream

/// A stream's attachment.
struct stream_slot {
    // A slot goes from FREE to ATTACHED to LEAVING and back. find_stream passes over a leaving one
    // and take_slot does not reuse it, so its fields stay put while callbacks finish.
    enum { FREE, ATTACHED, LEAVING } state = FREE;  ///< one that leaves gets no packet any more
    uint8_t payload_type = 0;
    bool is_video = false;
    uint32_t peer_ssrc = 0;
    int token = 0;
    pjmedia_transport_user user;
    // It rises only for a slot that find_stream just returned, thus an attached one. Once the slot
    // is LEAVING the number can only fall, which makes waiting for zero final. It falls without
    // the lock.
    std::atomic<int32_t> callbacks_running{0};  ///< rises under the lock
};

struct transport_splitter : pjmedia_transport {
    pj_pool_t* pool = nullptr;
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_transport* member = nullptr;
    bool destroy_member = false;
    ko_transport_splitter_params params;

    ko_traffic_shaper* shaper = nullptr;
    // Separate from the other lock, because stopping the shaper joins its thread, and that thread
    // takes the other lock in send_rtp_impl.
    pj_mutex_t* shaper_lock = nullptr;  ///< one thread at a time starts or stops the shaper
    std::atomic<bool> is_shaping{false};

    pj_mutex_t* lock = nullptr;  ///< not held while a stream gets a packet or the member sends
    // An array of fixed size, so a pointer to a slot stays valid after the lock is released.
    stream_slot slots[PJMEDIA_SPLITTER_MAX_STREAMS] PJ_GUARDED_BY(lock);
    size_t slots_used PJ_GUARDED_BY(lock) = 0;  ///< those behind were never taken
    // A leaving stream still counts until free_slot is done with it, so the shaper keeps running
    // for it.
    size_t attached_count PJ_GUARDED_BY(lock) = 0;
    // Tokens start at 1 and rise with each attachment, so a slot that is used again does not
    // answer to the token of its former stream.
    int next_token PJ_GUARDED_BY(lock) = 1;
    uint32_t strange_packets PJ_GUARDED_BY(lock) = 0;
    sender_bwe* bwe PJ_GUARDED_BY(lock) = nullptr;
    send_statistics statistics PJ_GUARDED_BY(lock){0};
};

transport_splitter* splitter_of(pjmedia_transport* transport)
{
    return static_cast<transport_splitter*>(transport);
}

// ---- finding streams ----

/// The first that fits, or none.
template <class Fits>
stream_slot* find_stream(transport_splitter* splitter, Fits fits) PJ_UNDER(splitter->lock)
{
    // The search ends at the highest slot ever taken. That mark does not fall when slots become
    // free, and the state sorts those out.
    stream_slot* end = splitter->slots + splitter->slots_used;
    stream_slot* slot = std::find_if(splitter->slots, end, [&](const stream_slot& each) {
        return each.state == stream_slot::ATTACHED && fits(each);
    });
    return slot == end ? nullptr : slot;
}

// Token and payload type must both fit; a right token with another payload type finds nothing.
stream_slot* find_sender(transport_splitter* splitter, uint8_t payload_type, int token) PJ_UNDER(splitter->lock)
{
    return find_stream(
        splitter, [=](const stream_slot& slot) { return slot.token == token && slot.payload_type == payload_type; });
}

struct end_callback {
    void operator()(stream_slot* slot) const { --slot->callbacks_running; }
};
/// A stream that is being called. It stays until this is over.
using called_stream = std::unique_ptr<stream_slot, end_callback>;

// To be called under the lock that the slot was found under, or the stream could leave before it
// is counted. No slot gives an empty result, so callers can pass on what find_stream returned.
called_stream begin_callback(stream_slot* slot)
{
    if (slot)
        ++slot->callbacks_running;
    return called_stream(slot);
}

bool is_to_be_logged(transport_splitter* splitter) PJ_UNDER(splitter->lock)
{
    // Logs the 10th, 20th, 30th and so on. Received and sent packets share the count, and callers
    // ask this only once a packet has turned out to have no stream, so others do not raise it.
    return ++splitter->strange_packets % LOG_EVERY == 0;
}

// ---- receiving: what the member calls ----

void splitter_on_rx_rtp(void* user_data, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc)
{
    auto* splitter = static_cast<transport_splitter*>(user_data);
    called_stream stream;
    {
        const pj_mutex_guard lock(splitter->lock);
        const auto fits = [=](const stream_slot& slot) {
            return slot.peer_ssrc == ssrc && slot.payload_type == payload_type;
        };
        stream = begin_callback(
            find_stream(splitter, [&](const stream_slot& slot) { return fits(slot) && slot.user.rtp_cb; }));
        // The second search drops the condition on the callback: a stream that fits but takes no
        // RTP is known and stays quiet, and only a packet that fits none is counted as strange.
        if (!stream && !find_stream(splitter, fits) && is_to_be_logged(splitter))
            PJ_LOG(2, splitter->name, "splitter rtp cb error: unknown pt %d peer_ssrc %08X", payload_type, ssrc);
    }
    if (stream)
        stream->user.rtp_cb(stream->user.user_data, packet, size, payload_type, ssrc);
}

size_t splitter_on_rx_rtcp(void* user_data, uint8_t* packet, size_t size, bool is_video, uint32_t ssrc)
{
    auto* splitter = static_cast<transport_splitter*>(user_data);
    called_stream stream;
    {
        const pj_mutex_guard lock(splitter->lock);
        // RTCP is matched by kind instead of payload type. If several slots share the SSRC and the
        // kind, only the first with a callback gets the packet. The size is returned whether or
        // not one was found.
        stream = begin_callback(find_stream(splitter, [=](const stream_slot& slot) {
            return slot.peer_ssrc == ssrc && slot.is_video == is_video && slot.user.rtcp_cb;
        }));
    }
    if (stream)
        stream->user.rtcp_cb(stream->user.user_data, packet, size, is_video, ssrc);
    else
        PJ_LOG(3, splitter->name, "splitter rtcp cb error: no callback is registered for is_video %d peer_ssrc %08X",
               is_video, ssrc);
    return size;
}

// ---- sending ----

void count_sent(transport_splitter* splitter, size_t size)
{
    // Asked before the lock is taken, so sending costs nothing extra when statistics are off.
    // Without a bandwidth estimator nothing is counted either, as each entry needs its target
    // bitrate.
    if (!splitter->params.get_transport_stats)
        return;
    const pj_timestamp now = pj_now();
    const pj_mutex_guard lock(splitter->lock);
    if (splitter->bwe)
        splitter->statistics.add(size, sender_bwe_get_target_bitrate(splitter->bwe), now);
}

/// Lets the packet's stream write into it what is known only now.
void complete_packet(transport_splitter* splitter, uint8_t* packet, size_t size, int token, uint8_t payload_type)
{
    called_stream stream;
    {
        const pj_mutex_guard lock(splitter->lock);
        // A packet whose stream has left is still sent, just not completed. This happens to
        // packets that waited in the shaper while their stream detached.
        stream = begin_callback(find_sender(splitter, payload_type, token));
        if (!stream && is_to_be_logged(splitter))
            PJ_LOG(4, splitter->name, "send_rtp_impl error: failed with invalid token %d", token);
    }
    if (stream && stream->user.tx_cb)
        stream->user.tx_cb(stream->user.user_data, packet, size, payload_type);
}

/// What the shaper calls too, when it lets a packet go.
pj_status_t send_rtp_impl(void* user_data, uint8_t* packet, size_t size, uint32_t flags, int token,
                          uint8_t payload_type)
{
    auto* splitter = static_cast<transport_splitter*>(user_data);
    // Shorter data cannot hold an RTP header, so no stream gets to write into it, but the member
    // still receives it.
    if (size >= PJMEDIA_RTP_HEADER_SIZE)
        complete_packet(splitter, packet, size, token, payload_type);
    const pj_status_t status =
        pjmedia_transport_call(splitter->member, &pjmedia_transport_op::send_rtp2, packet, size, flags, token);
    // What only went to the cache is not counted as sent.
    if (status == PJ_SUCCESS && !(flags & PJMEDIA_SEND_CACHE_ONLY))
        count_sent(splitter, size);
    return status;
}

pj_status_t transport_send_rtp3(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int token,
                                uint8_t payload_type)
{
    transport_splitter* splitter = splitter_of(transport);
    // The payload type is not passed to the shaper, which reads it from the header again when it
    // sends. Success then means that the packet was taken over, not that it was sent: a later
    // failure is only logged there. Without the shaper, the stream writes into the caller's own
    // buffer.
    return splitter->is_shaping ? ko_traffic_shaper_send(splitter->shaper, packet, size, flags, token)
                                : send_rtp_impl(splitter, packet, size, flags, token, payload_type);
}

pj_status_t transport_send_rtp2(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int token)
{
    // The second byte of RTP holds the marker in its top bit and the payload type in the other
    // seven: 0xE0 is payload type 96 with the marker set. Data of less than two bytes count as
    // type 0.
    const uint8_t payload_type = size > 1 ? packet[1] & 0x7F : 0;
    return transport_send_rtp3(transport, packet, size, flags, token, payload_type);
}

pj_status_t transport_send_rtp(pjmedia_transport* transport, uint8_t* packet, size_t size, int token)
{
    return transport_send_rtp2(transport, packet, size, 0, token);
}

pj_status_t transport_send_rtcp(pjmedia_transport* transport, const void* packet, size_t size)
{
    transport_splitter* splitter = splitter_of(transport);
    // RTCP goes past the shaper, but its bytes count in the statistics.
    const pj_status_t status = pjmedia_transport_call(splitter->member, &pjmedia_transport_op::send_rtcp, packet, size);
    if (status == PJ_SUCCESS)
        count_sent(splitter, size);
    return status;
}

pj_status_t transport_send_rtcp2(pjmedia_transport* transport, const pj_sockaddr* address, const void* packet,
                                 size_t size)
{
    return pjmedia_transport_call(splitter_of(transport)->member, &pjmedia_transport_op::send_rtcp2, address, packet,
                                  size);
}

pj_status_t transport_resend_rtp(pjmedia_transport* transport, ko_media_type kind, uint16_t seq,
                                 uint32_t min_interval_ms, size_t* sent_size, uint32_t ssrc)
{
    transport_splitter* splitter = splitter_of(transport);
    // Starts at 0, so the caller gets a defined size even when the member fails before it sets
    // one. Resent packets go straight to the member and not through the shaper.
    size_t sent = 0;
    const pj_status_t status = pjmedia_transport_call(splitter->member, &pjmedia_transport_op::resend_rtp, kind, seq,
                                                      min_interval_ms, &sent, ssrc);
    if (sent_size)
        *sent_size = sent;
    if (status == PJ_SUCCESS)
        count_sent(splitter, sent);
    return status;
}

pj_status_t transport_get_pkt_cache(pjmedia_transport* transport, ko_packet_cache** cache)
{
    return pjmedia_transport_call(splitter_of(transport)->member, &pjmedia_transport_op::get_pkt_cache, cache);
}

pj_status_t transport_save_pkt_tx_cache(pjmedia_transport* transport, const void* packet, size_t size)
{
    return pjmedia_transport_call(splitter_of(transport)->member, &pjmedia_transport_op::save_pkt_tx_cache, packet,
                                  size);
}

void transport_set_bwe(pjmedia_transport* transport, sender_bwe* bwe)
{
    transport_splitter* splitter = splitter_of(transport);
    const pj_mutex_guard lock(splitter->lock);
    // count_sent uses the estimator under this same lock, so once this call returns it no longer
    // touches the former one. Null ends the counting.
    splitter->bwe = bwe;
    if (splitter->member->op->set_bwe)
        splitter->member->op->set_bwe(splitter->member, bwe);
}

// ---- the shaper ----

/// It runs while streams are attached.
void match_shaper(transport_splitter* splitter)
{
    if (!splitter->shaper)
        return;
    const pj_mutex_guard alone(splitter->shaper_lock);
    bool is_needed;
    {
        const pj_mutex_guard lock(splitter->lock);
        // Looked up only after shaper_lock is held, so when several threads attach and detach, the
        // last one through acts on the newest number. The inner lock is released again before the
        // shaper is started or stopped.
        is_needed = splitter->attached_count > 0;
    }
    if (is_needed == splitter->is_shaping)
        return;
    if (is_needed) {
        // If the start fails this stays false and packets go straight to the member. The next
        // attach or detach tries again if streams are still there.
        splitter->is_shaping = ko_traffic_shaper_start(splitter->shaper, splitter, send_rtp_impl) == PJ_SUCCESS;
    } else {
        // Cleared before the stop, so that new packets take the direct way instead of queueing in
        // a shaper without a thread.
        splitter->is_shaping = false;
        ko_traffic_shaper_stop(splitter->shaper);
    }
}

// ---- attaching ----

/// The slot under which the same stream is attached already, or none.
stream_slot* transport_need_attach(transport_splitter* splitter, const pjmedia_transport_user& user,
                                   uint8_t payload_type, uint32_t peer_ssrc) PJ_UNDER(splitter->lock)
{
    return find_stream(splitter, [&](const stream_slot& slot) {
        if (slot.peer_ssrc != peer_ssrc || slot.payload_type != payload_type || slot.user.user_data != user.user_data)
            return false;
        // With the parameter set, the same user data, SSRC and payload type are enough. Otherwise
        // the three callbacks must be equal too, and the same user with another callback gets a
        // slot of its own.
        return splitter->params.enable_transport_attach_fix ||
               (slot.user.rtp_cb == user.rtp_cb && slot.user.rtcp_cb == user.rtcp_cb && slot.user.tx_cb == user.tx_cb);
    });
}

/// None when all are taken.
stream_slot* take_slot(transport_splitter* splitter, const pjmedia_transport_user& user, uint8_t payload_type,
                       uint32_t peer_ssrc) PJ_UNDER(splitter->lock)
{
    // Searches the whole array, not just the part used so far, so the first free place wins and
    // gaps are filled before the used part grows.
    stream_slot* slot =
        std::ranges::find_if(splitter->slots, [](const auto& each) { return each.state == stream_slot::FREE; });
    if (slot == std::end(splitter->slots))
        return nullptr;
    slot->state = stream_slot::ATTACHED;
    slot->payload_type = payload_type;
    // Dynamic payload types from 96 to 104 are taken as video, all others as audio. RTCP is
    // matched by this.
    slot->is_video = payload_type >= 96 && payload_type <= 104;
    slot->peer_ssrc = peer_ssrc;
    slot->token = splitter->next_token++;
    slot->user = user;
    // Taking index 4 makes this 5; taking index 1 again later leaves it at 5.
    splitter->slots_used = std::max<size_t>(splitter->slots_used, slot - splitter->slots + 1);
    ++splitter->attached_count;
    return slot;
}

/// Waits until no callback of a stream that leaves runs any more. They may need the stream mutex to come to their end.
void free_slot(transport_splitter* splitter, stream_slot* slot)
{
    // The slot must be LEAVING already, or new callbacks could begin during the wait. The wait has
    // no practical end, so a stream must not detach from within its own callback: it would wait
    // for itself.
    if (slot->callbacks_running > 0) {
        const ko_stream_mutex_release released;
        ko_os_wait_until_all_zero({&slot->callbacks_running}, UINT32_MAX);
    }
    const pj_mutex_guard lock(splitter->lock);
    slot->state = stream_slot::FREE;
    --splitter->attached_count;
}

pj_status_t transport_attach(pjmedia_transport* transport, const pjmedia_transport_user* user, uint8_t payload_type,
                             uint32_t peer_ssrc, int* token)
{
    if (!token)
        return pj_invalid_arg();
    transport_splitter* splitter = splitter_of(transport);
    stream_slot* slot;
    {
        const pj_mutex_guard lock(splitter->lock);
        // A repeated attach gets the token of the first one along with PJ_EEXISTS, and no second
        // slot is taken. One detach therefore ends both.
        if (const stream_slot* same = transport_need_attach(splitter, *user, payload_type, peer_ssrc)) {
            *token = same->token;
            PJ_LOG(3, splitter->name,
                   "transport_need_attach the same callbacks have already been registered at index %td, peer_ssrc "
                   "0x%X with stream_token %d",
                   same - splitter->slots, peer_ssrc, *token);
            return PJ_EEXISTS;
        }
        // The slot is filled before the member is told, so that a packet arriving during the
        // member's attach already finds its stream.
        slot = take_slot(splitter, *user, payload_type, peer_ssrc);
        if (!slot) {
            PJ_LOG(4, splitter->name, "transport_attach not enough space for callbacks");
            return PJ_ETOOMANY;
        }
        *token = slot->token;
    }
    PJ_LOG(4, splitter->name, "transport_attach payload %d is registered at index %td, peer_ssrc 0x%X, stream token %d",
           payload_type, slot - splitter->slots, peer_ssrc, *token);

    // The member calls the splitter and never the stream itself. There is no tx_cb, because
    // send_rtp_impl has the stream complete the packet beforehand.
    const pjmedia_transport_user own = {
        .user_data = splitter, .rtp_cb = splitter_on_rx_rtp, .rtcp_cb = splitter_on_rx_rtcp};
    const pj_status_t status =
        pjmedia_transport_call(splitter->member, &pjmedia_transport_op::attach, &own, payload_type, peer_ssrc, nullptr);
    if (status != PJ_SUCCESS) {
        {
            const pj_mutex_guard lock(splitter->lock);
            // Packets may have reached the stream already, so it leaves like any other: first
            // marked, then waited for. The token that was handed out is then without a stream.
            slot->state = stream_slot::LEAVING;
        }
        free_slot(splitter, slot);
    }
    match_shaper(splitter);
    return status;
}

// For a slot that is already LEAVING; nobody else changes its fields, so they can be read without
// the lock. The member lets go first, and then the callbacks still running are waited for.
void remove_stream(transport_splitter* splitter, stream_slot* slot)
{
    if (splitter->member->op->detach)
        splitter->member->op->detach(splitter->member, splitter, slot->payload_type, slot->token);
    free_slot(splitter, slot);
}

void transport_detach(pjmedia_transport* transport, void*, uint8_t payload_type, int token)
{
    transport_splitter* splitter = splitter_of(transport);
    stream_slot* slot;
    {
        const pj_mutex_guard lock(splitter->lock);
        // Finding and marking happen under one lock, so of two detaches with the same token only
        // one gets the slot and the other ends in the log line below.
        slot = find_sender(splitter, payload_type, token);
        if (slot)
            slot->state = stream_slot::LEAVING;
    }
    if (!slot) {
        PJ_LOG(4, splitter->name, "transport_detach stream failed with invalid token %d", token);
        return;
    }
    remove_stream(splitter, slot);
    match_shaper(splitter);
    PJ_LOG(4, splitter->name, "transport_detach stream %d at index %td", token, slot - splitter->slots);
}

// ---- life ----

/// Not everyone detaches, and the member may live on: it must not know the splitter any more.
void detach_all(transport_splitter* splitter) PJ_UNCHECKED
{
    const std::span used(splitter->slots, splitter->slots_used);
    {
        // All are marked in one go, and the lock is released before the removal: that waits for
        // callbacks, and one of them may need the lock to finish.
        const pj_mutex_guard lock(splitter->lock);
        for (stream_slot& slot : used)
            if (slot.state == stream_slot::ATTACHED)
                slot.state = stream_slot::LEAVING;
    }
    for (stream_slot& slot : used)
        if (slot.state == stream_slot::LEAVING)
            remove_stream(splitter, &slot);
}

/// Lets the workers of the endpoint get out of whatever they are in.
void wait_for_endpoint(transport_splitter* splitter)
{
    if (!splitter->params.enable_tp_splitter_endpt_event_for_graceful_exit)
        return;
    const uint32_t msec = splitter->params.tp_splitter_endpt_event_waiting_timeout_msec;
    const ko_stream_mutex_release released;
    // A timeout is logged and the teardown goes on. The stream mutex is let go during the wait, so
    // that a worker that needs it can finish.
    if (pjmedia_endpt_wait_graceful_exit(splitter->endpoint, msec) != PJ_SUCCESS) {
        pj_invalid_arg();
        PJ_LOG(1, splitter->name, "transport splitter timeout for waiting event for graceful exit (%u)", msec);
    }
}

pj_status_t transport_media_stop(pjmedia_transport* transport)
{
    return pjmedia_transport_call(splitter_of(transport)->member, &pjmedia_transport_op::media_stop);
}

pj_status_t transport_destroy(pjmedia_transport* transport)
{
    transport_splitter* splitter = splitter_of(transport);
    // The order matters. Without streams match_shaper stops the shaper, whose thread sends through
    // the member, so the member may be destroyed only after that. The locks come next, and the
    // pool last, since the splitter lives in it. The shaper is stopped but not destroyed here.
    detach_all(splitter);
    match_shaper(splitter);
    // A failure of the member does not stop the rest; it is only reported at the end.
    const pj_status_t status = splitter->destroy_member
                                   ? pjmedia_transport_call(splitter->member, &pjmedia_transport_op::destroy)
                                   : PJ_SUCCESS;
    wait_for_endpoint(splitter);
    PJ_LOG(4, splitter->name, "transport_destroy");
    pj_mutex_destroy(splitter->lock);
    pj_mutex_destroy(splitter->shaper_lock);
    pj_pool_release(splitter->pool);
    return status;
}

constexpr pjmedia_transport_op OPERATIONS = {
    .attach = transport_attach,
    .detach = transport_detach,
    .send_rtp = transport_send_rtp,
    .send_rtp2 = transport_send_rtp2,
    .send_rtp3 = transport_send_rtp3,
    .send_rtcp = transport_send_rtcp,
    .send_rtcp2 = transport_send_rtcp2,
    .media_stop = transport_media_stop,
    .destroy = transport_destroy,
    .set_bwe = transport_set_bwe,
    .resend_rtp = transport_resend_rtp,
    .get_pkt_cache = transport_get_pkt_cache,
    .save_pkt_tx_cache = transport_save_pkt_tx_cache,
};

}  // namespace

pj_status_t pjmedia_transport_splitter_create(pjmedia_endpt* endpoint, const char* name, pjmedia_transport* member,
                                              bool destroy_member, ko_traffic_shaper* shaper,
                                              const ko_transport_splitter_params& params,
                                              pjmedia_transport** out) PJ_UNCHECKED
{
    if (!endpoint || !member || !out)
        return pj_invalid_arg();
    // The name serves as the pool's, and the pool's resulting name becomes the splitter's in the
    // log.
    pj_pool_t* pool = pjmedia_endpt_create_pool(endpoint, name ? name : "tpad%p", 512, 512);
    if (!pool)
        return PJ_ENOMEM;
    auto* splitter = pj_pool_new<transport_splitter>(pool);
    pj_status_t status = splitter ? pj_mutex_create_recursive(pool, "splitter", &splitter->lock) : PJ_ENOMEM;
    if (status == PJ_SUCCESS)
        status = pj_mutex_create_simple(pool, "splitter shaper", &splitter->shaper_lock);
    if (status != PJ_SUCCESS) {
        pj_pool_release(pool);
        return status;
    }
    pj_strncpy_status(splitter->name, sizeof splitter->name, pj_pool_getobjname(pool));
    splitter->type = PJMEDIA_TRANSPORT_SPLITTER;
    splitter->op = &OPERATIONS;
    splitter->pool = pool;
    splitter->endpoint = endpoint;
    // The member is only remembered here; it first hears of the splitter when a stream attaches.
    splitter->member = member;
    splitter->destroy_member = destroy_member;
    splitter->shaper = shaper;
    splitter->params = params;
    splitter->statistics = send_statistics(params.sample_interval_ms);
    *out = splitter;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_transport_splitter_update_config(pjmedia_transport* transport,
                                                     const ko_transport_splitter_params& params)
{
    if (!transport)
        return pj_invalid_arg();
    transport_splitter* splitter = splitter_of(transport);
    const pj_mutex_guard lock(splitter->lock);
    // The other parameters stay as they were at creation. That is why the sending side can read
    // get_transport_stats without the lock.
    splitter->params.enable_transport_attach_fix = params.enable_transport_attach_fix;
    return PJ_SUCCESS;
}

// ---- statistics ----

bool pjmedia_transport_splitter_send_stats_enabled(pjmedia_transport* transport)
{
    return splitter_of(transport)->params.get_transport_stats;
}

void pjmedia_transport_splitter_get_send_stats(pjmedia_transport* transport, splitter_send_stats* out)
{
    transport_splitter* splitter = splitter_of(transport);
    // The counts are copied under the lock because sending threads, the shaper's among them, add
    // to them at the same time.
    const pj_mutex_guard lock(splitter->lock);
    *out = splitter->statistics.counts();
}

void pjmedia_transport_splitter_update_send_stats(pjmedia_transport* transport)
{
    transport_splitter* splitter = splitter_of(transport);
    const pj_mutex_guard lock(splitter->lock);
    splitter->statistics.end_streak();
}

void pjmedia_transport_splitter_reset_send_stats(pjmedia_transport* transport)
{
    transport_splitter* splitter = splitter_of(transport);
    const pj_mutex_guard lock(splitter->lock);
    splitter->statistics.reset_streaks();
}
