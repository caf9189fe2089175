/// Relays that fall silent in mid-call: they are bound anew, and when that doesn't help, all relays are.

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>

#include "../packets/sending.h"
#include "../paths/direct_paths.h"
#include "../paths/network_state.h"
#include "relay_state.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

enum class relay_care : uint8_t { none, rebind, reset };

/// Whose packets a relay carries.
enum relay_use : int32_t { OWN_PACKETS = 0, PEERS_PACKETS = 1, ALL_PACKETS = 2 };

relay_use get_use(const transport_p2p* transport, int32_t index)
{
    if (index != transport->elected_relay)
        return PEERS_PACKETS;
    return transport->relays[index].used_by_peers == 2 ? ALL_PACKETS : OWN_PACKETS;
}

/// For so long nothing has come from the relay, or it hasn't answered: where only the way out is blocked, the peers'
/// packets still come.
uint32_t get_silence(const transport_p2p* transport, int32_t index)
{
    const transport_relay& relay = transport->relays[index];
    // Where nobody but this client sends, answers to pings are all that comes back.
    const bool counts_pings =
        transport->options->tp.relay_unresponsive_check_v2 && get_use(transport, index) == OWN_PACKETS;
    const moment& last_rx = relay.last_rx.is_set() ? relay.last_rx : transport->relay_state->binding.started;
    const uint32_t silence =
        counts_pings ? std::min(last_rx.age_ms(), relay.last_ping_answer.age_ms()) : last_rx.age_ms();
    return relay.unanswered.is_set() ? std::max(silence, relay.unanswered.age_ms()) : silence;
}

relay_care check_relay(const transport_p2p* transport, int32_t index)
{
    const ko_transport_params& tp = transport->options->tp;
    const transport_relay& relay = transport->relays[index];
    const moment& rebind = relay.binds[transport->protocol].rebind;
    const uint32_t silence = get_silence(transport, index);
    // The last question may still be answered.
    if (silence < tp.relay_unresponsive_timeout || rebind.is_within_ms(tp.relay_unresponsive_reset_timeout))
        return relay_care::none;
    if (!rebind.is_set()) {
        PJ_LOG(2, SENDER, "No data or pings from relay %d (dir %d) for %ums, rebind with relay", index,
               get_use(transport, index), silence);
        return relay_care::rebind;
    }
    PJ_LOG(2, SENDER,
           "No data or pings from relay %d (dir %d) for %ums, %ums after rebind attempt, resetting relay contexts",
           index, get_use(transport, index), silence, rebind.age_ms());
    return relay_care::reset;
}

void count_silence(const transport_p2p* transport, int32_t index, ko_relay_silence_stats* stats)
{
    const relay_use use = get_use(transport, index);
    running_stat& stat = use == PEERS_PACKETS ? stats->peers_packets
                         : use == ALL_PACKETS ? stats->both
                                              : stats->own_packets;
    running_stat_add(&stat, static_cast<int32_t>(get_silence(transport, index)));
}

/// All relays are bound and measured from the beginning; packets go on to the old one until another is elected.
void reset_all_relays(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    state.latencies.was_failover = true;
    state.figures.failovers++;
    if (const pj_sockaddr* address = transport_relay_address(transport, transport->elected_relay))
        state.latencies.failed_relay = *address;
    {
        const ko_mutex_guard lock(transport->relay_context_mutex);
        reset_relays_info(transport);
        transport_begin_binding(transport);
    }
    transport_notify_path_change(transport);
    state.binding.last_failover.mark();
    ko_transport_log_ts_event(transport, KO_TS_TRANSPORT_FAILOVER, pj_now(), 2);
}

}  // namespace

void transport_relay_failover_step(transport_p2p* transport)
{
    ko_relay_state& state = *transport->relay_state;
    // The direct path goes over UDP, too. It will be checked anew.
    if (std::exchange(state.binding.has_left_udp, false) && transport->selected_pair >= 0 &&
        !transport->received.last.is_within_ms(KO_SILENCE_MS))
        transport_fall_back_to_relay(transport);
    if (transport->selected_pair >= 0 || !transport->is_relay_active ||
        state.binding.last_failover.is_within_ms(transport->options->tp.relay_unresponsive_timeout))
        return;
    for (int32_t i = 0; i < static_cast<int32_t>(transport->relays.count); i++) {
        if (i != transport->elected_relay && transport->relays[i].used_by_peers != 2)
            continue;
        const relay_care care = check_relay(transport, i);
        if (care == relay_care::reset) {
            count_silence(transport, i, &state.figures.resets);
            return reset_all_relays(transport);
        }
        if (care == relay_care::rebind && transport_rebind_relay(transport, i, false, true) == PJ_SUCCESS)
            count_silence(transport, i, &state.figures.rebinds);
    }
}
