/// The network transport as the transports above it see it.

#include <algorithm>
#include <utility>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>

#include "packets/early_pictures.h"
#include "packets/receiving.h"
#include "packets/sending.h"
#include "paths/alt_network.h"
#include "paths/direct_paths.h"
#include "paths/local_candidates.h"
#include "paths/network_record.h"
#include "probing/probing.h"
#include "relays/relay_state.h"
#include "shaping/packet_cache.h"
#include "transport_worker.h"

namespace {

// Fills the operation table through which a generic pjmedia transport is driven, and starts the
// binding to relays. Every send variant narrows to one sending function, and only the flags
// survive the way. Media start gets the worker running before it opens the route, and media stop
// closes the route before it stops the worker. Destroying here only logs, closes sockets and
// forgets paths: the object and its memory stay and can carry another start. Calls come in on
// foreign threads, so shared state is changed under the transport's mutexes.
constexpr char SENDER[] = "ko_transport.cc";

// The cast goes down to the derived type without a check at run time. It holds because
// ko_transport_p2p_create puts this operation table into a transport_p2p, so the base handed in
// here is part of one.
transport_p2p* of(pjmedia_transport* transport)
{
    return static_cast<transport_p2p*>(transport);
}

// ---- who takes the packets ----

pj_status_t attach(pjmedia_transport* base, const pjmedia_transport_user* user, uint8_t, uint32_t peer_ssrc, int*)
{
    // The user is taken by reference, so the pointer must not be null. The unnamed arguments have
    // no effect.
    transport_attach(of(base), *user, peer_ssrc);
    return PJ_SUCCESS;
}

void detach(pjmedia_transport* base, void*, uint8_t, int)
{
    transport_detach(of(base));
}

// ---- sending ----

pj_status_t send_rtp3(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int, uint8_t)
{
    // The flags go through untouched, while the last two arguments are dropped.
    return transport_send_rtp3(of(transport), packet, size, flags);
}
pj_status_t send_rtp2(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int)
{
    return transport_send_rtp3(of(transport), packet, size, flags);
}
pj_status_t send_rtp(pjmedia_transport* transport, uint8_t* packet, size_t size, int)
{
    // Callers of this older form have no flags to give, so they count as 0.
    return transport_send_rtp3(of(transport), packet, size, 0);
}
pj_status_t send_rtcp(pjmedia_transport* transport, const void* packet, size_t size)
{
    // RTCP takes the same road as RTP and brings no flag that tells them apart; whatever depends
    // on the kind of packet has to be found in its bytes.
    return transport_send_rtp3(of(transport), static_cast<const uint8_t*>(packet), size, 0);
}
pj_status_t send_rtcp2(pjmedia_transport* transport, const pj_sockaddr*, const void* packet, size_t size)
{
    // The address is ignored: the transport picks the way itself, and a caller cannot steer a
    // report elsewhere.
    return send_rtcp(transport, packet, size);
}

// ---- start and stop ----

void set_started(transport_p2p* transport, bool is_started)
{
    // The flag belongs to the route, which senders read under the send mutex, so it is changed
    // through the route's own update and not written directly.
    transport_update_route(transport, [&](transport_route& route) { route.is_started = is_started; });
}

/// Silence before media start, or while there was no network, says nothing about the new way.
void begin_listening(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->list_mutex);
    // The time is renewed only if something had been received before. Were an unset time marked
    // here, it would look as if a packet had arrived.
    if (transport->network_state->is_receiving && transport->received.last.is_set())
        transport->received.last.mark();
}

// The order matters: the early pictures and the time of the last packet are renewed before the
// worker can look at them, and the route is opened last. If the worker fails to start, the route
// stays closed and the error goes back to the caller.
pj_status_t media_start(pjmedia_transport* base)
{
    transport_p2p* transport = of(base);
    ko_early_pictures_restart(transport);
    begin_listening(transport);
    if (const pj_status_t status = start_worker_thread(transport)) {
        PJ_LOG(1, SENDER, "start_worker_thread error");
        return status;
    }
    {
        const ko_mutex_guard lock(transport->relay_api_mutex);
        // A relay may have been elected before media started. Index 0 is a valid relay and a
        // negative one means none, hence the comparison with 0. The bind is forced so that it goes
        // out even to a relay that is already bound.
        if (transport->elected_relay >= 0) {
            PJ_LOG(3, SENDER, "transport_media_start: resending extra relay bind to chosen relay %d",
                   transport->elected_relay);
            transport_bind_relay(transport, transport->elected_relay, transport->protocol, {.force = true});
        }
    }
    set_started(transport, true);
    return PJ_SUCCESS;
}

pj_status_t media_stop(pjmedia_transport* base)
{
    transport_p2p* transport = of(base);
    // The route is closed first, so that senders find it stopped before the worker and its timer
    // go away.
    set_started(transport, false);
    PJ_LOG(3, SENDER, "Stopping transport worker thread");
    stop_worker_thread_and_timer(transport);
    PJ_LOG(3, SENDER, "Stopping transport worker thread: done");
    return PJ_SUCCESS;
}

// Each counter is loaded on its own while others may still count, so the sums need not agree to
// the packet. Nothing is reset here.
void log_traffic(const transport_p2p* transport)
{
    const transport_traffic& traffic = transport->traffic;
    const auto count = [&](transport_traffic_kind kind) { return traffic.tx[kind].packets.load(); };
    PJ_LOG(3, SENDER,
           "data statistics at transport_destroy (Part 1/2): tx %llu, rx %llu bytes; packets of audio %u, its FEC %u, "
           "its RTCP %u, video %u, its FEC %u, its RTCP %u, other %u",
           static_cast<unsigned long long>(traffic.tx_bytes), static_cast<unsigned long long>(traffic.rx_bytes),
           count(kTrafficAudio), count(kTrafficAudioFec), count(kTrafficAudioRtcp), count(kTrafficVideo),
           count(kTrafficVideoFec), count(kTrafficVideoRtcp), count(kTrafficOtherMedia));
    PJ_LOG(3, SENDER,
           "data statistics at transport_destroy (Part 2/2): binds %u, pings %u, probes %u, P2P checks %u, resends %u; "
           "RTP packets sent over P2P %u, over relays %u, received over P2P %u, over relays %u",
           count(kTrafficBind), count(kTrafficPing), count(kTrafficProbe), count(kTrafficP2PCheck),
           count(kTrafficResend), traffic.tx_p2p_packets.load(), traffic.tx_relay_packets.load(),
           traffic.rx_p2p_packets.load(), traffic.rx_relay_packets.load());
    // Printed only if it happened, so the line's absence from a log means that sending never ran
    // out of slots.
    if (traffic.no_free_slot > 0)
        PJ_LOG(3, SENDER, "num_times_queued_send_request_hit_limit = %u", traffic.no_free_slot.load());
}

/// Another network may follow: relays, paths and sockets are found anew there.
void forget_paths(transport_p2p* transport)
{
    // The four state mutexes are held throughout, so nobody sees relays gone but pairs still
    // there. The route update inside may take the send mutex, because that one comes last in the
    // order.
    const transport_lock_all locks(transport);
    reset_relays_info(transport);
    transport->relay_state->binding.has_answer_here = false;
    transport->is_relay_active = false;
    // Senders read the route and not the state above, so the relay has to be cleared in both.
    // Index -1 stands for no relay, as 0 would name the first one.
    transport_update_route(transport, [](transport_route& route) {
        route.is_relay_active = false;
        route.relay = -1;
        route.relay_address = {};
    });
    ko_p2p_clear_pairs(transport);
    ko_p2p_on_network_change(transport);
    transport->candidates.local.count = 0;
    // The list is emptied and its generation raised under the same locks; work begun with the old
    // generation can be told from work on the new list.
    transport->candidates.generation++;
    transport->received.forget_ways();
}

// Sockets are closed before the paths that refer to them are forgotten. Waiting events are dropped
// last, so those posted during the earlier steps go too, except the kinds that outlive a restart.
// Memory is released by ko_transport_p2p_destroy, not here.
pj_status_t destroy(pjmedia_transport* base)
{
    transport_p2p* transport = of(base);
    log_traffic(transport);
    ko_transport_set_media_pipeline_ready(transport);
    if (transport->trov_mcs)
        ko_trov_mcs_reset_self_stats(transport->trov_mcs);
    transport_close_sockets(transport);
    ko_transport_alt_network_set_state(transport, kAltNetworkIdle);
    // The estimators have locks of their own, which come first.
    ko_one_side_bwe_reset(transport->one_side_bwe);
    ko_transport_reset_initial_bwe(transport);
    forget_paths(transport);
    ko_transport_drop_events(transport);
    return PJ_SUCCESS;
}

}  // namespace

// An entry that is null, such as set_bwe, is an operation this transport lacks, and callers have
// to test for it before the call.
const pjmedia_transport_op TRANSPORT_P2P_OPERATIONS = {
    .attach = attach,
    .detach = detach,
    .send_rtp = send_rtp,
    .send_rtp2 = send_rtp2,
    .send_rtp3 = send_rtp3,
    .send_rtcp = send_rtcp,
    .send_rtcp2 = send_rtcp2,
    .media_start = media_start,
    .media_stop = media_stop,
    .destroy = destroy,
    .set_bwe = nullptr,
    .resend_rtp = transport_resend_rtp,
    .get_pkt_cache = transport_get_pkt_cache,
    .save_pkt_tx_cache = transport_save_pkt_tx_cache,
};

// ---- relays ----

pj_status_t ko_transport_p2p_start_relay_binds(transport_p2p* transport)
{
    PJ_LOG(4, SENDER, "ko_transport_p2p_start_relay_binds");
    // Both this and media start ask for the worker, in either order, so asking again while it runs
    // must be harmless. It comes before the lock, and on failure no time has been marked and no
    // bind sent.
    if (const pj_status_t status = start_worker_thread(transport)) {
        PJ_LOG(1, SENDER, "start_thread failed");
        return status;
    }
    const ko_mutex_guard lock(transport->relay_api_mutex);
    ko_relay_state& state = *transport->relay_state;
    state.binding.started.mark();
    // The start of binding is renewed by each call, but the first start is kept if already set.
    // With calls at second 0 and second 30, binding counts from 30 while the figure still says 0.
    if (!state.figures.first_binds_started.is_set())
        state.figures.first_binds_started.mark();
    ko_transport_alt_af_controller_init(&transport->families);
    // The first step is made at once under the mutex, so the relays cannot change between marking
    // the time and binding.
    transport_relay_bind_step(transport);
    return PJ_SUCCESS;
}
