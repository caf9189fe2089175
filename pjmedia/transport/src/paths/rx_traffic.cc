/// Whether media come in, and what the transport does when they don't.

#include <span>
#include <utility>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "../transport_worker.h"
#include "alt_network.h"
#include "checklist.h"
#include "network_record.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t SILENCE_MS = 5000;
constexpr uint32_t GAP_MS = 450;

void tell_traffic(transport_p2p* transport, bool is_receiving)
{
    ko_network_state& state = *transport->network_state;
    state.is_receiving = is_receiving;
    PJ_LOG(3, SENDER, "%s from %s, p2p candidate pair %d, relay index %d",
           is_receiving ? "kRxTrafficStarted" : "kRxTrafficStopped",
           address_text(ko_transport_get_last_rx_addr(transport)).text, transport->received.over_pair.load(),
           transport->received.over_relay.load());
    if (is_receiving)
        ko_transport_post_event<kRxTrafficStarted>(transport);
    else
        ko_transport_post_event<kRxTrafficStopped>(transport);
    ko_transport_log_ts_event(transport, KO_TS_RX_TRAFFIC_INACTIVE, pj_now(), is_receiving ? 0 : 1);
    if (is_receiving) {
        ko_stopwatch_stop_add(&state.rx_stopped, &state.total_rx_stopped_ms);
        state.last_signaling_probe.clear();
        state.was_silence_handled = false;
    } else {
        state.rx_stopped = transport->received.last.time();
    }
}

/// The first packet that goes out counts as a start, too: silence is measured from there.
void start_receiving(transport_p2p* transport)
{
    if (!transport->received.last.is_set() && transport->options->tp.skip_rx_traffic_start_if_false_positive) {
        if (!std::exchange(transport->network_state->was_start_skipped, true))
            PJ_LOG(3, SENDER, "Skip rx traffic start when it's false positive");
        return;
    }
    tell_traffic(transport, true);
}

/// The peer may find out over the messaging service that its packets don't arrive.
void probe_over_signaling(transport_p2p* transport, uint32_t silence_ms)
{
    const ko_transport_params& tp = transport->options->tp;
    moment& last = transport->network_state->last_signaling_probe;
    if (!tp.enable_signaling_network_probe || silence_ms < tp.signaling_network_probe_start_ms ||
        last.is_within_ms(tp.signaling_network_probe_interval_ms))
        return;
    ko_transport_post_event<kSendSignalingProbe>(transport);
    last.mark();
}

void handle_silence(transport_p2p* transport, uint32_t silence_ms)
{
    enum : uint32_t { BIND = 1, RESTART = 3 };  // the pings see to 2
    const ko_transport_params& tp = transport->options->tp;
    bool& was_handled = transport->network_state->was_silence_handled;
    if (silence_ms < tp.cer_fix_start_ms || was_handled)
        return;
    if (tp.cer_fix_strategy == BIND) {
        was_handled = true;
        const ko_mutex_guard lock(transport->relay_api_mutex);
        transport_bind_used_relays(transport, {.force = true, .count = false});
    } else if (tp.cer_fix_strategy == RESTART) {
        was_handled = true;
        ko_transport_post_event<kTransportRestartEvent>(transport);
    }
}

}  // namespace

void transport_check_rx_traffic(transport_p2p* transport)
{
    transport->network_state->has_traffic = true;
}

void transport_watch_rx_traffic(transport_p2p* transport)
{
    ko_network_state& state = *transport->network_state;
    if (!state.has_traffic.exchange(false))
        return;
    if (transport->received.are_peers_paused) {
        transport->received.last.mark();
        return;
    }
    const bool was_heard = transport->received.last.is_set();
    const uint32_t silence_ms = was_heard ? transport->received.last.age_ms() : 0;
    const bool may_start = !transport_is_group_call(transport) || transport->received.first_rtp.is_set();
    if (silence_ms < SILENCE_MS && !state.is_receiving && may_start)
        start_receiving(transport);
    else if (silence_ms >= SILENCE_MS && state.is_receiving)
        tell_traffic(transport, false);
    else if (was_heard) {
        probe_over_signaling(transport, silence_ms);
        handle_silence(transport, silence_ms);
    }
}

void transport_on_packet_received(transport_p2p* transport, const received_packet& packet)
{
    constexpr size_t rtp_header_size = 12;
    {
        const pj_mutex_guard lock(transport->stats_mutex);
        transport->received.source = packet.source;
    }
    moment& last = transport->network_state->last_packet_rx;
    if (const uint32_t gap = last.age_ms(); last.is_set() && gap >= GAP_MS)
        PJ_LOG(3, SENDER, "Gap in Rx traffic: %dms", gap);
    last.mark();

    if (!packet.is_rtcp && packet.size >= rtp_header_size) {
        if (!transport->received.first_rtp.is_set()) {
            transport->received.first_rtp.mark();
            transport_wake_worker(transport);  // it has nothing to probe any more
        }
        transport_traffic& traffic = transport->traffic;
        (packet.is_from_relay ? traffic.rx_relay_packets : traffic.rx_p2p_packets)++;
        ko_transport_count_non_def_cell_bytes(transport, packet.data[1] & 0x7F, packet.size);
    }
    transport_check_rx_traffic(transport);
}

// ---- what the call engine tells ----

void ko_transport_handle_stream_pause_event(transport_p2p* transport, const char* jid_text, bool paused)
{
    PJ_LOG(3, SENDER, "stream pause/unpause event: '%s', paused: %d",
           jid_text ? ko_jid_short_for_log(jid_text) : "self", paused);
    const ko_mutex_guard lock(transport->relay_api_mutex);
    if (!jid_text) {
        transport->direct_paths->is_self_paused = paused;
        if (!paused)
            transport_rebind_used_relays(transport, true, true);
        return;
    }
    transport->received.are_peers_paused = paused;
    transport_peer* peer = transport_find_peer(transport, jid_text);
    if (!peer) {
        PJ_LOG(2, SENDER, "stream pause/unpause event: unknown peer id");
        return;
    }
    peer->is_stream_paused = paused;
    transport_update_used_relays(transport);
}

void ko_transport_handle_network_change(transport_p2p* transport)
{
    enum reaction { REBIND, RESTART, BIND_ALL, BIND_USED };
    // By `signaling_handler_strategy`, from 1 on. Some wait for the second probe.
    constexpr struct {
        reaction what;
        bool acts_at_once;
    } strategies[] = {{REBIND, false},   {RESTART, false}, {REBIND, true},     {RESTART, true},
                      {BIND_ALL, false}, {BIND_ALL, true}, {BIND_USED, false}, {BIND_USED, true}};

    const ko_mutex_guard list_lock(transport->list_mutex);
    const ko_transport_params& tp = transport->options->tp;
    const uint32_t strategy = tp.signaling_handler_strategy;
    moment& last = transport->network_state->last_peer_probe;
    if (strategy == 0 || strategy > std::size(strategies) ||
        last.is_within_ms(tp.signaling_handler_strategy_interval_ms))
        return;
    const auto [what, acts_at_once] = strategies[strategy - 1];
    const bool is_first = !last.is_set();
    last.mark();
    if (is_first && !acts_at_once)
        return;

    const ko_mutex_guard lock(transport->relay_api_mutex);
    switch (what) {
        case REBIND:
            return transport_rebind_used_relays(transport, false, true);
        case RESTART:
            return ko_transport_post_event<kTransportRestartEvent>(transport);
        case BIND_ALL:
            transport_bind_all_relays(transport);
            return;
        case BIND_USED:
            transport_bind_used_relays(transport, {.force = true, .count = false});
    }
}

void ko_transport_reset_rx_traffic_state(transport_p2p* transport)
{
    const ko_mutex_guard list_lock(transport->list_mutex);
    transport->network_state->rx_stopped = {};
    transport->direct_paths->last_failover.clear();
    const ko_mutex_guard lock(transport->relay_api_mutex);
    for (transport_relay& relay : transport->relays)
        relay.binds[kTransportProtocolUDP].rebind.clear();
}
