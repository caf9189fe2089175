/// RTCP with the relay server, under keys of its own.

#include <pjmedia/hbh_srtp_relay.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/event.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/sfu_kdf.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_srtp.h>

namespace {

// Carries RTCP feedback between this client and the relay server, apart from the RTCP of the media
// streams. Keys are derived and given to the SRTP transport, then one session is created and
// attached to the transport with process_hbh_srtp_rtcp as its callback. A feedback packet passes
// through that session under the session's lock, and the packets it reports missing go out as a
// NACK event to the stream subscribed for the media SSRC. The subscriptions are shared by the
// whole process, and both init and cleanup empty them. Init has to come before attaching, and
// detaching before cleanup, which destroys the lock and forgets the token that detaching needs.
constexpr char SENDER[] = "ko_hbh_srtp_relay.c";
constexpr uint8_t PAYLOAD_TYPE = 95;  ///< under which the channel is attached; no packet has it

/// Which stream gets the relay's requests about an SSRC.
struct subscription {
    // Zero is an ordinary value here: the stream tells whether an entry is taken, not the SSRC.
    uint32_t ssrc = 0;
    void* stream = nullptr;  ///< none: free. Only a name here, never used as an object.
};

/// Streams come and go on their threads, and workers look them up.
struct {
    // Not nested with the session's lock: read_feedback has released that one before a stream is
    // looked up.
    std::mutex mutex;
    // A fixed table without growth: when each entry has a stream, a new SSRC is refused with
    // PJ_ETOOMANY.
    std::array<subscription, 189> entries PJ_GUARDED_BY(mutex);
} registry;

/// None when there is no such entry.
subscription* find_subscription(uint32_t ssrc) PJ_UNDER(registry.mutex)
{
    // The stream has to be tested too, since free entries have SSRC 0 and a search for 0 would
    // otherwise find one of them.
    const auto found =
        std::ranges::find_if(registry.entries, [&](const auto& entry) { return entry.stream && entry.ssrc == ssrc; });
    return found == registry.entries.end() ? nullptr : &*found;
}

void* find_stream(uint32_t ssrc)
{
    const std::lock_guard lock(registry.mutex);
    // The entry may be given to another stream as soon as the lock is released, so the pointer is
    // copied out and the entry itself is not returned.
    const subscription* entry = find_subscription(ssrc);
    return entry ? entry->stream : nullptr;
}

void publish_nack(uint32_t media_ssrc, const pjmedia_rtcp_nack_list& missing)
{
    void* stream = find_stream(media_ssrc);
    if (!stream) {
        PJ_LOG(3, SENDER, "failed to retrieve subscriber for ssrc (%x)", media_ssrc);
        return;
    }
    pjmedia_event_nack nack;
    // The whole array is copied, and the count below tells how much of it is in use.
    std::ranges::copy(missing.seq, nack.seq);
    nack.count = static_cast<uint16_t>(missing.count);
    nack.media_ssrc = media_ssrc;

    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_NACK_RECEIVED, nullptr, stream);
    pjmedia_event_set_data<PJMEDIA_EVENT_NACK_RECEIVED>(&event, nack);
    PJ_LOG(4, SENDER, "publishing NACK event for ssrc (%x)", media_ssrc);
    // Posted rather than delivered on the spot, so handlers don't run inside the transport's
    // receive callback.
    pjmedia_event_publish(nullptr, stream, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

/// Takes what the relay says into the session, and returns the packets that it misses.
pjmedia_rtcp_nack_list read_feedback(pjmedia_rtcp_session* session, uint8_t* packet, size_t size, bool is_video)
{
    // Held from the change of SSRC until the list is taken out. Otherwise another thread could see
    // the session under a foreign SSRC, or take the list of this packet.
    const pj_mutex_guard lock(session->lock);
    pjmedia_rtcp_set_last_rtp_time(session, ko_transport_get_pkt_rx_timestamp_usec(packet));
    // The session takes feedback about its own SSRC only, and here each packet may be about another stream.
    if (packet[1] == RTCP_PT_RTPFB)
        session->sender->ssrc = read_be32(packet + 8);
    pjmedia_rtcp_parse_compound(session, packet, size, false, is_video, 0);
    session->sender->ssrc = PJMEDIA_HBH_SSRC;
    // Leaves an empty list behind, so that a later packet without a NACK doesn't publish these
    // losses a second time.
    return std::exchange(session->stat.rtcp.last_nack_received, {});
}

/// RTCP that came from the relay, unprotected.
size_t process_hbh_srtp_rtcp(void* user_data, uint8_t* packet, size_t size, bool is_video, uint32_t)
{
    // The size is tested first, as the type and the SSRC are read from fixed places. Only the type
    // of the first packet counts: a compound that starts with another kind is dropped whole.
    if (size < RTCP_FB_HEADER_SIZE || (packet[1] != RTCP_PT_RTPFB && packet[1] != RTCP_PT_PSFB)) {
        PJ_LOG(3, SENDER, "process_hbh_srtp_rtcp: received HBH RTCP not a feedback message.  Discarding.");
        return size;
    }
    // Read before parsing, which gets the packet as writable memory.
    const uint32_t media_ssrc = read_be32(packet + 8);
    const pjmedia_rtcp_nack_list missing =
        read_feedback(static_cast<pjmedia_rtcp_session*>(user_data), packet, size, is_video);
    if (missing.count > 0)
        publish_nack(media_ssrc, missing);
    return size;
}

pj_status_t create_session(hbh_srtp_relay_state* state) PJ_UNDER(state->lock)
{
    // The session outlives a detach, so attaching again goes on with the same one and its
    // statistics.
    if (state->session)
        return PJ_SUCCESS;
    pjmedia_rtcp_setting setting;
    pjmedia_rtcp_setting_default(&setting);
    setting.name = "hbh_srtp_rtcp_session";
    setting.ssrc = PJMEDIA_HBH_SSRC;
    setting.standard_mode = true;
    pjmedia_rtcp_session* session = nullptr;
    const pj_status_t status = pjmedia_rtcp_registrar_get_hbh_srtp_rtcp_session(&setting, &session);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Error while creating rtcp session for hbh srtp: %d", status);
        return status;
    }
    session->peer_ssrc = PJMEDIA_HBH_SSRC;  // the relay's too
    // Stored only after success: a failure leaves null here, and the next call tries again.
    state->session = session;
    return PJ_SUCCESS;
}

pj_status_t attach_session(pjmedia_transport* transport, hbh_srtp_relay_state* state) PJ_UNDER(state->lock)
{
    if (state->is_attached)
        return PJ_SUCCESS;
    // The session travels as user data, which is how the callback gets at it without looking into
    // the state or taking its lock.
    const pjmedia_transport_user user = {.user_data = state->session, .rtcp_cb = process_hbh_srtp_rtcp};
    const pj_status_t status = pjmedia_transport_call(transport, &pjmedia_transport_op::attach, &user, PAYLOAD_TYPE,
                                                      PJMEDIA_HBH_SSRC, &state->token);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error while attaching srtp rtcp session to transport: %d", status);
    // After a failure the session stays while this is false, so a repeated call does just the
    // attaching. The token that detaching needs was written by the call above.
    state->is_attached = status == PJ_SUCCESS;
    return status;
}

}  // namespace

pj_status_t hbh_srtp_relay_init(pj_pool_t* pool, hbh_srtp_relay_state* state)
{
    // Overwrites the state without releasing what it held, so a state in use has to go through
    // cleanup first.
    if (!pool || !state)
        return pj_invalid_arg();
    *state = {};
    {
        const std::lock_guard lock(registry.mutex);
        registry.entries = {};
    }
    return pj_mutex_create_simple(pool, "hbh_srtp_relay_mutex", &state->lock);
}

pjmedia_rtcp_session* hbh_srtp_relay_session(const hbh_srtp_relay_state& state)
{
    // No lock means that init has not run or that cleanup has. The lock covers the reading of the
    // pointer, not what the caller does with it later.
    if (!state.lock)
        return nullptr;
    const pj_mutex_guard lock(state.lock);
    return state.session;
}

void hbh_srtp_relay_cleanup(hbh_srtp_relay_state* state)
{
    if (!state || !state->lock)
        return;
    // Nobody may hold or wait for the lock at this point. Clearing the state afterwards makes a
    // second cleanup return at the check above.
    pj_mutex_destroy(state->lock);
    *state = {};
    pjmedia_rtcp_registrar_clear_hbh_srtp_session();
    const std::lock_guard lock(registry.mutex);
    registry.entries = {};
}

// ---- setting up ----

pj_status_t derive_hbh_srtp_key(ko_hbh_keys* keys)
{
    if (!keys)
        return pj_invalid_arg();
    // The old key goes first and its length becomes 0, so no failure below can leave it in use.
    pj_wipe(keys->srtcp_key, sizeof keys->srtcp_key);
    keys->srtcp_key_len = 0;
    // Missing master material is no error: the caller gets success and a key of length 0.
    if (keys->master_salt_len == 0 || keys->master_key_len == 0)
        return PJ_SUCCESS;

    const pj_status_t status = ko_sfu_kdf(KO_SFU_KEY_HBH_SRTCP, {keys->master_salt, keys->master_salt_len},
                                          {keys->master_key, keys->master_key_len}, keys->srtcp_key);
    // The length is what makes the key count, so it is set only once the derivation has succeeded.
    if (status == PJ_SUCCESS)
        keys->srtcp_key_len = sizeof keys->srtcp_key;
    return status;
}

srtp_crypto hbh_srtp_crypto_setting_init(const ko_hbh_keys& keys)
{
    // One SSRC is enough, because the session uses the same one for itself and for the relay.
    return {.key = {keys.srtcp_key, keys.srtcp_key_len},
            .participant = "local",
            .ssrcs = {PJMEDIA_HBH_SSRC},
            .ssrc_count = 1};
}

pj_status_t create_srtp_context_for_hbh_srtcp(pjmedia_transport* transport_srtp, ko_hbh_keys* keys)
{
    // Without an SRTP transport there is nothing to protect, which counts as success.
    if (!transport_srtp)
        return PJ_SUCCESS;
    if (const pj_status_t status = derive_hbh_srtp_key(keys); status != PJ_SUCCESS)
        return status;
    return pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(transport_srtp, hbh_srtp_crypto_setting_init(*keys));
}

pj_status_t create_and_attach_hbh_srtp_rtcp_session(pjmedia_transport* transport, hbh_srtp_relay_state* state)
{
    if (!transport || !state)
        return pj_invalid_arg(PJ_EBUG);
    // One hold covers both steps, so two callers can't create or attach twice. The lock comes from
    // init, which must have run.
    const pj_mutex_guard lock(state->lock);
    const pj_status_t status = create_session(state);
    return status == PJ_SUCCESS ? attach_session(transport, state) : status;
}

void detach_hbh_srtp_from_transport(pjmedia_transport* transport, hbh_srtp_relay_state* state)
{
    if (!transport || !state || !state->lock)
        return;
    pjmedia_rtcp_session* session;
    int token;
    {
        const pj_mutex_guard lock(state->lock);
        // Of two callers at once, just one finds true here and detaches. Session and token are
        // copied for it, as the lock is gone by then.
        if (!std::exchange(state->is_attached, false))
            return;
        session = state->session;
        token = state->token;
    }
    // Waits for workers, and one may be setting up the channel again.
    transport->op->detach(transport, session, PAYLOAD_TYPE, token);
}

// ---- what the relay tells ----

pj_status_t hbh_srtp_fb_subscribe(uint32_t ssrc, void* stream)
{
    // Null marks a free entry, so it can't be a subscriber.
    if (!stream)
        return pj_invalid_arg();
    const std::lock_guard lock(registry.mutex);
    // A known SSRC keeps its entry and the new stream replaces the old one. Thus no SSRC is there
    // twice, and the first match is the only one.
    subscription* entry = find_subscription(ssrc);
    if (!entry) {
        const auto free = std::ranges::find(registry.entries, nullptr, &subscription::stream);
        if (free == registry.entries.end()) {
            PJ_LOG(1, SENDER, "Failed to subscribe to HBH RTCP FB for ssrc (%x), no room.", ssrc);
            return PJ_ETOOMANY;
        }
        entry = &*free;
    }
    *entry = {ssrc, stream};
    return PJ_SUCCESS;
}

pj_status_t hbh_srtp_fb_unsubscribe(uint32_t ssrc)
{
    const std::lock_guard lock(registry.mutex);
    // Goes by SSRC alone: if another stream has taken it over since, that stream's entry is the
    // one cleared.
    subscription* entry = find_subscription(ssrc);
    if (!entry) {
        PJ_LOG(1, SENDER, "failed to unsubscribe for ssrc (%x)", ssrc);
        return PJ_ENOTFOUND;
    }
    *entry = {};
    return PJ_SUCCESS;
}

pj_status_t hbh_srtp_get_remb(const pjmedia_rtcp_session* session, uint32_t* bitrate)
{
    if (!session || !bitrate)
        return pj_invalid_arg();
    // Workers store new estimates under the same lock. Success says nothing about whether an
    // estimate has come yet.
    const pj_mutex_guard lock(session->lock);
    *bitrate = session->stat.peer.rx_estimate;
    return PJ_SUCCESS;
}

pj_status_t hbh_srtp_get_stream_pause_stats(const pjmedia_rtcp_session* session, pjmedia_stream_pause_list* out)
{
    if (!session || !out)
        return pj_invalid_arg();
    // The list is copied whole under the lock, so its parts belong together even while a worker
    // parses feedback.
    const pj_mutex_guard lock(session->lock);
    *out = session->stream_pause;
    return PJ_SUCCESS;
}
