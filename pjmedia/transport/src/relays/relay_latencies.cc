/// How far the relays are: what this client tells its peers about that, and what they tell.

#include <algorithm>
#include <span>
#include <utility>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../transport_worker.h"
#include "relay_state.h"

namespace {

// Exchanges relay latencies with the peers of a call, each packed into one word. Outward,
// transport_report_latency posts a latency at once or gathers it in a batch, which is then checked
// for being due and taken out whole. Inward, set_remote_relay_latencies drops messages for an
// older transaction, applies those for the present one and queues those for a later one until its
// relays are set. Applied latencies land in the relays' peer_latencies, after which the best
// relays are worked out again. The batch, the queue and the failover mark are shared state in
// relay_state->latencies, guarded by the transport's locks.
constexpr char SENDER[] = "ko_transport.cc";

// A latency in one word:  | 0 | round (6) | not absolute (1) | milliseconds (24, signed) |
constexpr uint32_t ROUND_SHIFT = 25;
// Six bits hold 0 to 63, after which the count starts again at 0; take_round allows for that.
constexpr uint32_t ROUNDS = 64;
constexpr uint32_t NOT_ABSOLUTE = 1u << 24;
constexpr uint32_t MS_MASK = 0xFFFFFF;
// The largest positive number that 24 signed bits can hold, set apart to mean that the relay
// wasn't reached.
constexpr uint32_t NO_LATENCY = 0x7FFFFF;
// Put in place of a packed latency for the relay that was left in a failover. It sets bit 30, the
// top bit of the round.
constexpr uint32_t FAILED_RELAY = 0x40000000;

}  // namespace

// A valid latency replaces a higher one or an unknown one: 80 ms replaces 95 ms, but not the other
// way round. "None" replaces anything but "none", and a valid latency doesn't replace it, so a
// relay reported as unreachable stays so until take_round clears the entry.
bool relay_latency_is_better(const relay_latency& latency, const relay_latency& old)
{
    if (latency.kind == kLatencyUnknown)
        return false;
    if (latency.kind == kLatencyNone)
        return old.kind != kLatencyNone;
    return old.is_valid() ? latency.ms < old.ms : old.kind == kLatencyUnknown;
}

// ---- packed ----

uint32_t ko_relay_latency_encode(const transport_p2p* transport, const relay_latency& latency)
{
    uint32_t ms = NO_LATENCY;
    if (latency.is_valid()) {
        ms = static_cast<uint32_t>(latency.ms) & MS_MASK;
        // A real latency that happens to equal the mark for "none" is made 1 ms smaller, so that
        // it isn't read as unreachable.
        ms -= ms == NO_LATENCY;
    }
    // Round 3 with 80 ms, absolute, gives 0x06000050; not absolute, it gives 0x07000050. The round
    // has to be below 64 to keep the top bit zero.
    return static_cast<uint32_t>(transport->relay_state->latencies.round) << ROUND_SHIFT |
           (latency.is_absolute ? 0 : NOT_ABSOLUTE) | ms;
}

ko_relay_latency ko_relay_latency_decode(uint32_t packed)
{
    const uint32_t ms = packed & MS_MASK;
    // Shifting up by 8 and back down copies the sign bit of the 24-bit number into the upper byte:
    // 0xFFFFFB becomes -5. When is_reachable is false, latency_ms is just the mark and no
    // measurement.
    return {
        .latency_ms = static_cast<int32_t>(ms << 8) >> 8,
        .round = static_cast<uint8_t>(packed >> ROUND_SHIFT & (ROUNDS - 1)),
        .is_reachable = ms != NO_LATENCY,
        .is_absolute = !(packed & NOT_ABSOLUTE),
    };
}

// ---- what the peers are told ----

namespace {

relay_report_type get_report_type(const transport_p2p* transport)
{
    if (!transport->relay_state->election.is_by_server)
        return kReportClientElection;
    return transport->relay_state->latencies.was_failover ? kReportServerElectionAfterFailover : kReportServerElection;
}

/// As many as there are relays, or as many as the parameters say.
size_t get_batch_threshold(const transport_p2p* transport)
{
    const size_t wanted = transport->options->tp.relay_latency_batch_params.batched_relay_latencies_send_size;
    // The wanted size is capped by the number of relays, since a batch for 3 relays would
    // otherwise wait in vain for a wanted 5 entries.
    return wanted == 0 ? transport->relays.count : std::min(wanted, transport->relays.count);
}

pj_status_t add_to_batch(transport_p2p* transport, const transport_relay_latency& entry)
{
    transport_latency_batch& batch = transport->relay_state->latencies.batch;
    // A batch belongs to one transaction. Entries left from an older one are about relays that
    // have been replaced, so they are thrown away.
    if (batch.transaction_id < transport->relay_transaction_id) {
        batch = {};
        batch.transaction_id = transport->relay_transaction_id;
    }
    transport_relay_latency* const end = batch.entries + batch.count;
    // Looks for an entry with the same address. If there is none, the result is the first free
    // slot, so one assignment below serves both for replacing and for appending.
    transport_relay_latency* same = std::find_if(batch.entries, end, [&](const transport_relay_latency& other) {
        return pj_sockaddr_cmp(&other.address, &entry.address) == 0;
    });
    // A full batch can still have an entry replaced; only a new address is refused, before
    // anything is written past the array.
    if (same == end && batch.count == KO_MAX_RELAYS) {
        PJ_LOG(1, SENDER, "Unexpected overflow when updating batched relay latencies at idx %zu (size=%zu)",
               batch.count, KO_MAX_RELAYS);
        return PJ_EBUG;
    }
    *same = entry;
    // Adds 1 only if the entry was appended.
    batch.count += same == end;
    batch.report_type = get_report_type(transport);
    PJ_LOG(3, SENDER,
           "Enqueued relay latency to self latency msg for relay addr %s, msg size %zu, server report type %d",
           address_text(entry.address).text, batch.count, batch.report_type);
    return PJ_SUCCESS;
}

}  // namespace

void transport_report_latency(transport_p2p* transport, int32_t index, int32_t protocol)
{
    transport_relay& relay = transport->relays[index];
    // A relay is reported once until this flag is cleared, so the first protocol to get here
    // decides which address and latency are told. No lock is taken here; the caller must hold it.
    if (relay.is_latency_reported)
        return;
    const transport_relay_latency entry = {
        .address = relay.addresses[protocol].primary,
        .latency = ko_relay_latency_encode(transport, relay.own_latencies[protocol]),
    };
    if (!transport->options->tp.relay_latency_batch_params.send_batched_relay_latencies) {
        const transport_relay_latency_info event = {transport->relay_transaction_id, entry};
        ko_transport_post_event<kSendRelayLatencyInfo>(transport, event);
    } else if (add_to_batch(transport, entry) == PJ_SUCCESS &&
               transport->relay_state->latencies.batch.count >= get_batch_threshold(transport)) {
        PJ_LOG(3, SENDER, "Immediately send batched relay latencies");
        ko_transport_post_event<kSendBatchedRelayLatencies>(transport);
    }
    relay.is_latency_reported = true;
}

// Tells whether the batch should be sent now, without taking it out. It is due when forced, when
// the interval has run out or when enough relays are in it. An empty batch is never due, not even
// when forced.
bool ko_transport_prepare_batched_relay_latencies(transport_p2p* transport, bool force)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    relay_latency_reports& latencies = transport->relay_state->latencies;
    if (latencies.batch.count == 0)
        return false;
    // The wait begins with the first call that finds something in the batch, not when the entry
    // was added.
    if (!latencies.batch_started.is_set())
        latencies.batch_started.mark();
    const auto& params = transport->options->tp.relay_latency_batch_params;
    return force || !latencies.batch_started.is_within_ms(params.batched_relay_latencies_send_interval_ms + 1) ||
           latencies.batch.count >= get_batch_threshold(transport);
}

pj_status_t ko_transport_take_batched_relay_latencies(transport_p2p* transport, transport_latency_batch* out)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    relay_latency_reports& latencies = transport->relay_state->latencies;
    // The entry for the failed relay replaces a latency already in the batch for that address. It
    // has to be added before was_failover is cleared, because add_to_batch takes the report type
    // from that flag.
    if (transport->relay_state->election.is_by_server && latencies.was_failover &&
        latencies.failed_relay.family != PJ_AF_UNSPEC)
        add_to_batch(transport, {.address = latencies.failed_relay, .latency = FAILED_RELAY});
    latencies.was_failover = false;
    *out = std::exchange(latencies.batch, {});
    // The next interval is counted from this sending.
    latencies.batch_started.mark();
    return PJ_SUCCESS;
}

void ko_transport_note_latencies_told(transport_p2p* transport)
{
    const ko_mutex_guard lock(transport->relay_api_mutex);
    moment& first = transport->relay_state->figures.first_latencies_told;
    if (!first.is_set())
        first.mark();
}

// ---- what they tell ----

namespace {

/// True when the latency counts. A new round makes what the peer said about other relays worthless.
bool take_round(transport_p2p* transport, size_t peer_index, int32_t relay_index, int32_t protocol,
                const ko_relay_latency& told)
{
    transport_peer& peer = transport->peers[peer_index];
    // Distance from the stored round to the one told, counted around the circle of 64. From 62 to
    // 1 it is (1 + 64 - 62) % 64 = 3, so 1 is newer. From 1 to 62 it is 61, more than half the
    // circle, so 62 is taken for a late message. The number means nothing while latency_round is
    // negative, hence is_known.
    const uint32_t ahead = (told.round + ROUNDS - static_cast<uint32_t>(peer.latency_round)) % ROUNDS;
    const bool is_known = peer.latency_round >= 0;
    if (is_known && ahead > ROUNDS / 2) {
        PJ_LOG(3, SENDER, "Ignored latency from '%s' for relay %d: %dms, cur round %d, rcvd round %d",
               ko_jid_short_for_log(peer.jid_text), relay_index, told.latency_ms, peer.latency_round, told.round);
        return false;
    }
    if (is_known && ahead == 0)
        return true;
    peer.latency_round = told.round;
    // Clears this peer's entry at every relay, but only for the protocol at hand.
    for (size_t i = 0; i < transport->relays.count; i++)
        transport->relays[i].peer_latencies[peer_index][protocol] = {};
    return true;
}

void take_entry(transport_p2p* transport, size_t peer_index, const transport_relay_latency& entry)
{
    int32_t protocol = 0;
    // Also finds out which protocol the address belongs to, and so which entry the latency goes
    // into.
    const int32_t relay_index = transport_find_relay(transport, entry.address, &protocol);
    if (relay_index < 0) {
        PJ_LOG(2, SENDER, "apply_relay_latencies: unknown relay latency");
        return;
    }
    const ko_relay_latency told = ko_relay_latency_decode(entry.latency);
    transport_peer& peer = transport->peers[peer_index];
    // Has to come before the comparison below. A new round clears the stored latency, so a relay
    // that has become slower isn't measured against its value from the round before.
    if (!take_round(transport, peer_index, relay_index, protocol, told))
        return;
    const relay_latency latency = {told.is_reachable ? kLatencyValid : kLatencyNone, told.is_absolute, told.latency_ms};
    relay_latency& stored = transport->relays[relay_index].peer_latencies[peer_index][protocol];
    if (!relay_latency_is_better(latency, stored)) {
        PJ_LOG(3, SENDER, "Ignored higher latency from '%s' for relay %d: %dms, reachable %d, round %d",
               ko_jid_short_for_log(peer.jid_text), relay_index, told.latency_ms, told.is_reachable, told.round);
        return;
    }
    stored = latency;
    PJ_LOG(3, SENDER, "Updated %s latency from '%s' for relay %d: %dms, reachable %d, round %d",
           protocol == 0 ? "UDP" : "TCP", ko_jid_short_for_log(peer.jid_text), relay_index, told.latency_ms,
           told.is_reachable, told.round);
}

pj_status_t apply_relay_latencies(transport_p2p* transport, const char* jid_text,
                                  std::span<const transport_relay_latency> entries)
{
    const transport_peer* peer = transport_find_peer(transport, jid_text);
    if (!peer) {
        PJ_LOG(2, SENDER, "apply_relay_latencies: Peer %s not found", ko_jid_short_for_log(jid_text));
        return PJ_ENOTFOUND;
    }
    // An entry about an unknown relay is skipped and the rest is still applied, so the result is a
    // success once the peer is found.
    for (const transport_relay_latency& entry : entries)
        take_entry(transport, static_cast<size_t>(peer - transport->peers.begin()), entry);
    return PJ_SUCCESS;
}

/// The relays that it is about haven't been told yet.
void queue_latencies(transport_p2p* transport, const char* jid_text, int32_t transaction_id,
                     std::span<const transport_relay_latency> entries)
{
    relay_latency_reports& latencies = transport->relay_state->latencies;
    // The queue holds messages for one transaction only, the latest heard of. With 6 in the queue,
    // a message for 5 is dropped and one for 7 empties the queue first.
    if (transaction_id < latencies.queue_transaction_id) {
        PJ_LOG(3, SENDER, "set_remote_relay_latencies: ignoring future msg with transaction_id %d < %d", transaction_id,
               latencies.queue_transaction_id);
        return;
    }
    if (transaction_id > latencies.queue_transaction_id) {
        latencies.queue_transaction_id = transaction_id;
        latencies.queue.count = 0;
    }
    if (latencies.queue.count == relay_latency_reports::QUEUE) {
        PJ_LOG(2, SENDER, "set_remote_relay_latencies: queue overflow %zu > %zu", latencies.queue.count + 1,
               latencies.queue.count);
        // Drops the oldest message and moves the others down by one, which keeps them in order of
        // arrival.
        std::copy(latencies.queue.begin() + 1, latencies.queue.end(), latencies.queue.begin());
        latencies.queue.count--;
    }
    queued_latencies& message = latencies.queue[latencies.queue.count++];
    pj_strncpy_status(message.jid_text, sizeof message.jid_text, jid_text);
    // The entries must fit the message; the caller has already cut them down to KO_MAX_RELAYS.
    message.count = entries.size();
    std::ranges::copy(entries, message.entries);
    PJ_LOG(3, SENDER, "set_remote_relay_latencies: stashed msg with transaction_id %d > %d, count %zu", transaction_id,
           transport->relay_transaction_id.load(), message.count);
}

}  // namespace

// Called once the relays and peers of the queued transaction are in place. Messages from someone
// who isn't among the peers are lost here, as the queue is emptied whatever the results were. The
// best relays are worked out once, after the last message.
void transport_apply_queued_latencies(transport_p2p* transport)
{
    relay_latency_reports& latencies = transport->relay_state->latencies;
    for (const queued_latencies& message : latencies.queue)
        apply_relay_latencies(transport, message.jid_text, {message.entries, message.count});
    latencies.queue.count = 0;
    update_best_relays(transport);
}

pj_status_t set_remote_relay_latencies(transport_p2p* transport, const char* peer_jid_text, int32_t transaction_id,
                                       const transport_relay_latency* entries, size_t count)
{
    if (!transport || !peer_jid_text || (!entries && count > 0))
        return pj_invalid_arg();
    // Entries beyond KO_MAX_RELAYS are left out without an error.
    const std::span told(entries, std::min(count, KO_MAX_RELAYS));
    const transport_lock_all locks(transport);
    const int32_t present = transport->relay_transaction_id;
    // With 4 as the present id, a message for 3 gives PJ_EIGNORED, one for 5 is queued and
    // reported as a success, and one for 4 is applied at once.
    if (transaction_id < present) {
        PJ_LOG(3, SENDER, "set_remote_relay_latencies: rejecting msg with transaction_id %d < %d", transaction_id,
               present);
        return PJ_EIGNORED;
    }
    if (transaction_id > present) {
        queue_latencies(transport, peer_jid_text, transaction_id, told);
        return PJ_SUCCESS;
    }
    if (const pj_status_t status = apply_relay_latencies(transport, peer_jid_text, told))
        return status;
    update_best_relays(transport);
    return PJ_SUCCESS;
}
