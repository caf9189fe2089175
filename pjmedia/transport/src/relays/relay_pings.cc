/// Pings to the relays in use: they keep the way open, and tell how long it is and how much gets lost.

#include <algorithm>
#include <cstring>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/relay_messages.h"
#include "../packets/sending.h"
#include "../paths/alt_network.h"
#include "../probing/probing.h"
#include "relay_state.h"

namespace {

// Sends pings to relays and turns the answers into latency, loss and signs of life. The timer step
// picks the relays in use, and each ping is recorded in the relay's ring before it leaves; an
// answer is matched to that record by its transaction id, or by age when it bears none. Sized
// pings stay out of the ring, as they carry their own sending time and get it back. Fast pings
// fill the gaps between regular ones when the network's health is watched, and are kept apart from
// the regular figures. The handlers of answers take `relay_api_mutex` before they touch a relay's
// records.
constexpr char SENDER[] = "ko_transport.cc";
constexpr uint32_t NO_PINGS = 100'000;  ///< of `ping_rounds`

// Share of the newest pings that went unanswered for the whole timeout. A ping still within its
// timeout counts in the total but not as lost: of 10 pings with 2 overdue and 1 just sent, the
// loss is 0.2. The ring limits the sample to 64, and without pings the result is 0.
float get_ping_loss(const transport_relay& relay, const ko_transport_params& tp)
{
    const size_t count = std::min<size_t>(tp.net_health_ping_loss_sample_size, relay.pings.held());
    size_t lost = 0;
    for (size_t i = 0; i < count; i++) {
        const relay_ping& ping = relay.pings.newest(i);
        lost += !ping.is_answered && pj_msec_since(ping.sent) >= tp.net_health_ping_loss_timeout_ms;
    }
    return count > 0 ? static_cast<float>(lost) / static_cast<float>(count) : 0;
}

/// The form that the relay's answers take, too.
pj_status_t send_ping(transport_p2p* transport, const pj_sockaddr& address, const ko_transaction_id& tid)
{
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;
    size_t length = KO_HEALTH_PING.size();
    // Only the new format bears the id. The fixed bytes of the old one don't, which is why its
    // answer has to be matched by age.
    if (transport->options->tp.use_new_ping_format)
        length = ko_transport_build_plain_ping(tid, slot->buffer);
    else
        std::memcpy(slot->buffer, KO_HEALTH_PING.data(), length);
    const pj_status_t status = ko_transport_send_packet(transport, 0, transport->protocol, slot, length, address);
    if (status == PJ_SUCCESS)
        ko_transport_count_sent(transport, kTrafficPing, length, address);
    return status;
}

/// Nothing has come for a while, though pings go out: perhaps the relay has lost this client.
void bind_again_in_silence(transport_p2p* transport)
{
    constexpr uint32_t by_pings = 2;
    const ko_transport_params& tp = transport->options->tp;
    // Something must have come at least once, or there is no silence to speak of. The bind is
    // forced because none need be due, and not counted so that it uses up none of the relay's
    // tries.
    if (tp.cer_fix_strategy == by_pings && transport->received.last.is_set() &&
        !transport->received.last.is_within_ms(tp.cer_fix_start_ms))
        transport_bind_used_relays(transport, {.force = true, .count = false});
}

}  // namespace

// ---- sending ----

pj_status_t transport_ping_relay(transport_p2p* transport, int32_t index, uint32_t interval_ms, bool alternate_family)
{
    const ko_transport_params& tp = transport->options->tp;
    transport_relay& relay = transport->relays[index];
    // Fast pings make sense only if their interval is the shorter one, and they go only to the
    // primary address.
    const bool watches_health =
        tp.enable_network_health_monitor && tp.inc_freq_relay_ping_interval < interval_ms && !alternate_family;
    bool is_fast_only = false;
    // With intervals of 1000 and 250 ms, a call 300 ms after the last regular and the last fast
    // ping sends a fast one; 100 ms after both it sends nothing.
    if (relay.last_ping_sent.is_within_ms(interval_ms)) {
        if (!watches_health || relay.last_fast_ping.is_within_ms(tp.inc_freq_relay_ping_interval))
            return PJ_EIGNORED;
        is_fast_only = true;
    }
    const relay_address_pair& addresses = relay.addresses[transport->protocol];
    const pj_sockaddr& address = alternate_family ? addresses.alternate : addresses.primary;
    if (address.family == PJ_AF_UNSPEC)
        return PJ_EIGNORED;

    // The answer may come before the send returns.
    relay_ping& ping = relay.pings.add();
    ping.tid = ko_stun_next_tid(&transport->requests.last_id);
    ping.is_fast_only = is_fast_only;
    ping.sent = pj_now();
    // A fast ping must leave this time alone, or it would put off the regular ones again and
    // again.
    if (!is_fast_only)
        relay.last_ping_sent.mark();
    // Keeps the time of the first question without an answer; later pings don't move it. The other
    // family says nothing about the way in use.
    if (!alternate_family)
        relay.note_question();
    // A failed ping keeps its record and its time: the next regular one waits for the full
    // interval, and the record ages into a lost one.
    if (const pj_status_t status = send_ping(transport, address, ping.tid)) {
        PJ_LOG(1, SENDER, "sendto error for relay ping %d: %d", index, status);
        return status;
    }
    transport->relay_state->figures.other_family_pings += alternate_family;
    if (watches_health) {
        // Regular pings are marked and counted here too, so the next fast one keeps its distance
        // from either kind.
        relay.last_fast_ping.mark();
        relay.fast_ping_count++;
        relay.ping_loss = get_ping_loss(relay, tp);
        // Logged in whole percent, cut off: 2 lost of 16 is 0.125 and gives 12.
        ko_transport_log_ts_event(transport, KO_TS_RELAY_PING_LOSS, pj_now(),
                                  static_cast<int32_t>(relay.ping_loss * 100));
    }
    relay.ping_count += !is_fast_only;
    PJ_LOG(4, SENDER, "Ping request sent to relay %d: %s, round %u", index, address_text(address).text,
           watches_health ? relay.fast_ping_count : relay.ping_count);
    return PJ_SUCCESS;
}

void transport_relay_ping_step(transport_p2p* transport)
{
    if (transport->options->re.ping_rounds >= NO_PINGS)
        return;
    // Collected with `|=`, which evaluates its right side each time; a short-circuiting `||` would
    // skip the relays after the first success.
    bool has_pinged = false;
    for (int32_t i = 0; i < static_cast<int32_t>(transport->relays.count); i++) {
        transport_relay& relay = transport->relays[i];
        if (i != transport->elected_relay && relay.used_by_peers == 0)
            relay.unanswered.clear();  // nobody asks it any more: should it be used again, that says nothing
        else if (relay.is_allocated)
            has_pinged |=
                transport_ping_relay(transport, i, transport->options->tp.relay_ping_interval, false) == PJ_SUCCESS &&
                !relay.pings.newest(0).is_fast_only;
    }
    // Fast pings don't count here, so the check for silence runs at the pace of the regular ones.
    if (has_pinged)
        bind_again_in_silence(transport);
}

void transport_ping_other_family(transport_p2p* transport)
{
    const uint32_t interval = transport->options->re.relay_bind_params[transport->protocol].bind_timeout_in_msec;
    if (!transport->families.are_both_asked || !ko_transport_alt_af_controller_may_ping(&transport->families, interval))
        return;
    // The controller has already kept the pace, hence the interval of 0. Relays that nobody uses
    // are asked as well; those without an address in the other family are passed over.
    for (int32_t i = 0; i < static_cast<int32_t>(transport->relays.count); i++)
        transport_ping_relay(transport, i, 0, true);
}

pj_status_t ko_transport_send_relay_ping(transport_p2p* transport, const pj_sockaddr& relay, size_t connection,
                                         size_t payload_size)
{
    if (connection >= transport->connection_count)
        return pj_invalid_arg();
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;
    const pj_timestamp now = pj_now();
    // The time travels in the payload and comes back in the answer, so on_sized_ping_answer()
    // needs no record of this ping.
    const ko_ping_request request = {.transaction_id = ko_stun_next_tid(&transport->requests.last_id),
                                     .payload = KO_PING_PAYLOAD_TIME,
                                     .payload_time = now.u64,
                                     .size = payload_size};
    const size_t length = ko_transport_build_ping_request(request, slot->buffer);
    // Nothing was built, so the slot never reaches the sending call and has to be given back here.
    if (length == 0) {
        ko_transport_release_send_slot(transport, slot);
        return PJ_ETOOSMALL;
    }
    // Other connections are UDP sockets.
    const int32_t protocol = connection == 0 ? transport->protocol.load() : kTransportProtocolUDP;
    const pj_status_t status = ko_transport_send_packet(transport, connection, protocol, slot, length, relay);
    if (status == PJ_SUCCESS)
        ko_transport_count_sent(transport, kTrafficPing, length, relay);
    return status;
}

// ---- answers ----

void transport_on_plain_ping_answer(transport_p2p* transport, int32_t index)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport_relay& relay = transport->relays[index];
    relay.last_ping_answer.mark();
    relay.unanswered.clear();
    relay.ping_answers++;
    // Without an id, latency is taken from the latest regular ping.
    running_stat_add(&relay.ping_latency, static_cast<int32_t>(relay.last_ping_sent.age_ms()));
    // These answers bear no number: they belong to the oldest ping that waits.
    for (size_t age = relay.pings.held(); age-- > 0;) {
        // Goes from the oldest to the newest and stops at the first that was still waiting. If the
        // oldest of three is answered, the middle one gets marked and the newest goes on waiting.
        // The cast is needed because newest() gives only const access.
        relay_ping& ping = const_cast<relay_ping&>(relay.pings.newest(age));
        if (!std::exchange(ping.is_answered, true))
            break;
    }
    PJ_LOG(4, SENDER,
           "ping response from relay %d, latency: (last %d, min %d, avg %d).total ping requests %u, responses %u",
           index, relay.ping_latency.last, relay.ping_latency.min, relay.ping_latency.mean, relay.ping_count,
           relay.ping_answers);
}

namespace {

void on_sized_ping_answer(transport_p2p* transport, const relay_datagram& datagram, const ko_ping_response& answer)
{
    // Only an answer that returns the time and bears the server's own is of use here.
    if (answer.payload != KO_PING_PAYLOAD_TIME || !answer.server_time_ms)
        return;
    pj_timestamp sent;
    sent.u64 = answer.payload_time;
    const pj_timestamp now = pj_now();
    if (sent.u64 > now.u64)
        return;  // not ours
    const uint32_t pong = pj_elapsed_msec(&sent, &now);
    PJ_LOG(4, SENDER, "Received pong=%ums from %s network interface:%s", pong,
           datagram.connection == 0 ? "default" : "alternative", address_text(datagram.source).text);
    ko_transport_alt_network_on_pong(transport, datagram.connection, pong);
}

void on_relay_ping_answer(transport_p2p* transport, transport_relay& relay, int32_t index, const ko_transaction_id& tid)
{
    const bool watches_health = transport->options->tp.enable_network_health_monitor;
    relay_ping* ping = relay.pings.find(tid);
    // The flag is set and its old value read in one step. A second answer leaves before any figure
    // changes, so it can't raise the count of answers or the latency.
    if (ping && std::exchange(ping->is_answered, true)) {
        PJ_LOG(2, SENDER, "duplicate ping response received from relay %d", index);
        return;
    }
    if (ping)
        relay.unanswered.clear();
    // An id no longer in the ring, after 64 newer pings, still proves that the relay answers.
    // While health is watched, the answer to a fast ping doesn't count as a regular sign of life.
    if (!watches_health || !ping || !ping->is_fast_only)
        relay.last_ping_answer.mark();
    if (!ping)
        return;
    const auto latency = static_cast<int32_t>(pj_msec_since(ping->sent));
    relay.ping_answers++;
    if (!ping->is_fast_only)
        running_stat_add(&relay.ping_latency, latency);
    if (watches_health) {
        const auto sample = static_cast<float>(latency);
        // The first sample is taken as it is, later ones weigh half: 100, 60 and 40 ms give 100,
        // 80 and 60. The count must be read before the sample is added below, or the first would
        // be halved with 0.
        relay.average_latency = relay.all_ping_latency.count == 0 ? sample : (relay.average_latency + sample) / 2;
        running_stat_add(&relay.all_ping_latency, latency);
        ko_transport_log_ts_event(transport, KO_TS_RELAY_PING_LATENCY, pj_now(), latency);
    }
    PJ_LOG(4, SENDER,
           "ping response from relay (new format) %d, latency: (last %d, min %d, avg %d).total ping requests %u, "
           "responses %u",
           index, latency, relay.ping_latency.min, relay.ping_latency.mean, relay.ping_count, relay.ping_answers);
}

}  // namespace

void transport_on_ping_answer(transport_p2p* transport, const relay_datagram& datagram)
{
    ko_ping_response answer;
    if (ko_transport_read_ping_response({datagram.data, datagram.size}, &answer) != PJ_SUCCESS)
        return;
    // Sized answers go to the bandwidth estimator first; only those that it ignores are used to
    // time the connection. No relay's record is touched, so the mutex isn't taken yet.
    if (answer.has_attributes) {
        if (ko_one_side_bwe_handle_ul_ping_resp_s(transport->one_side_bwe, transport, datagram.relay, datagram.data,
                                                  datagram.size) == PJ_EIGNORED)
            on_sized_ping_answer(transport, datagram, answer);
        return;
    }
    const ko_mutex_guard lock(transport->relay_api_mutex);
    transport_relay& relay = transport->relays[datagram.relay];
    const relay_address_pair& addresses = relay.addresses[datagram.protocol];
    // Known by its source address. It only proves that the other family works over this protocol,
    // and returns early to keep its time out of the primary address's latency.
    if (transport->families.are_both_asked && datagram.connection == 0 &&
        pj_sockaddr_cmp(&addresses.alternate, &datagram.source) == 0) {
        relay.binds[datagram.protocol].alt_family_answered = true;
        if (!transport->relay_state->figures.first_other_family_answer.is_set())
            transport->relay_state->figures.first_other_family_answer.mark();
        PJ_LOG(3, SENDER, "alt af ping response from relay %d", datagram.relay);
        return;
    }
    on_relay_ping_answer(transport, relay, datagram.relay, answer.transaction_id);
}
