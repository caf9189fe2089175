/// Direct paths to the peer: the checks that find them.
///
/// Both sides send checks to each other, signed with the other's key. One that is answered has found a path. Checks and
/// answers of anybody else change nothing.

#include <algorithm>

#include <ko/net.h>
#include <ko/stopwatch.h>
#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/transport_options.h>

#include "../address_text.h"
#include "../packets/relay_messages.h"
#include "../packets/sending.h"
#include "../transport_worker.h"
#include "checklist.h"
#include "local_candidates.h"
#include "network_record.h"

namespace {

// Runs the exchange of checks that proves a direct path. Each step sends at most one pair's check,
// preferring pairs that the peer has just asked about, and then times out old ones. A request from
// the peer is answered and makes its pair due for a check in return; an answer counts only if its
// id is among those sent for the pair. A pair that succeeds may become the selected one, which
// posts an event. Candidates, pairs and the selection are shared with the code that manages
// candidates.
constexpr char SENDER[] = "ko_p2p.cc";
constexpr uint32_t MAX_TIMEOUTS = 20;
constexpr uint32_t DEFAULT_TIMEOUT_MS = 500;
constexpr size_t MAX_MESSAGE_SIZE = 64;
/// Relays answer one after the other; only then it shows which ports this client's network gives it.
constexpr uint32_t PORTS_SETTLE_MS = 1000;

bool has_key(std::span<const uint8_t> key)
{
    return std::ranges::any_of(key, [](uint8_t byte) { return byte != 0; });
}

// ---- sending ----

void log_message(const transport_p2p* transport, const ko_cand_pair& pair, const char* what, const char* arrow,
                 const ko_transaction_id& id)
{
    // The number is the pair's distance from the start of the array, so the pair must be the
    // element itself and not a copy.
    PJ_LOG(3, SENDER, "P2P Negotiation %s for candidate pair %zd: %s %s %s (tid: 0x%x.%x.%x, attempt: %u)", what,
           &pair - transport->direct_paths->pairs, address_text(pair.local->address).text, arrow,
           address_text(pair.remote->address).text, read_be32(&id[0]), read_be32(&id[4]), read_be32(&id[8]),
           pair.timeouts);
}

pj_status_t send_msg(transport_p2p* transport, std::span<const uint8_t> message, const pj_sockaddr& destination)
{
    ko_send_slot* slot = ko_transport_get_send_slot(transport);
    if (!slot)
        return PJ_EBUSY;
    // The builders are limited to MAX_MESSAGE_SIZE bytes, so the slot's buffer must hold at least
    // that many.
    std::ranges::copy(message, slot->buffer);
    const pj_status_t status =
        ko_transport_send_packet(transport, 0, kTransportProtocolUDP, slot, message.size(), destination);
    // Only what was really sent is counted.
    if (status == PJ_SUCCESS)
        ko_transport_count_sent(transport, kTrafficP2PCheck, message.size(), destination);
    return status;
}

/// With `port_range`, the ports behind the peer's are tried too: his network may have given him another one.
pj_status_t send_request(transport_p2p* transport, ko_cand_pair& pair, int32_t port_range)
{
    // Nothing is sent or remembered for a barred pair. The caller sees an error and goes on to
    // another pair.
    if (is_private_pair_barred(transport, *pair.local, *pair.remote, true))
        return PJ_EIGNORED;
    const ko_transaction_id id = ko_stun_random_tid();
    uint8_t message[MAX_MESSAGE_SIZE];
    const size_t size =
        build_binding_request(id, transport->direct_paths->uses_signature, transport->p2p_keys.of_peer, message);
    if (size == 0)
        return PJ_ETOOSMALL;
    // Remembered before sending, so the answer can't come too early to be recognised. The ring
    // keeps the last KO_REMEMBERED_CHECKS ids: an answer to a slightly older check still counts,
    // and the oldest id is overwritten.
    pair.checks[pair.next_check] = id;
    pair.next_check = (pair.next_check + 1) % KO_REMEMBERED_CHECKS;

    pj_sockaddr destination = pair.remote->address;
    const int32_t first = pj_sockaddr_get_port(&destination);
    // The counter is wider than a port, so it can pass 65535 and end the loop instead of wrapping.
    // From 65530 with a range of 10, six requests go out; with a range of 0, just one. All carry
    // the same id and take one place in the ring.
    for (int32_t port = first; port <= std::min(first + port_range, 65535); port++) {
        pj_sockaddr_set_port(&destination, static_cast<uint16_t>(port));
        // The first failure ends the series, though earlier ports may have been sent to already.
        if (const pj_status_t status = send_msg(transport, {message, size}, destination))
            return status;
    }
    log_message(transport, pair, "Request", "->", id);
    return PJ_SUCCESS;
}

pj_status_t send_response(transport_p2p* transport, const ko_cand_pair& pair, const ko_transaction_id& id)
{
    if (is_private_pair_barred(transport, *pair.local, *pair.remote, true))
        return PJ_EIGNORED;
    uint8_t message[MAX_MESSAGE_SIZE];
    // Carries the id of the peer's request, by which he matches it, and is built with his key as
    // our requests are.
    const size_t size =
        build_binding_response(id, transport->direct_paths->uses_signature, transport->p2p_keys.of_peer, message);
    if (size == 0)
        return PJ_ETOOSMALL;
    if (const pj_status_t status = send_msg(transport, {message, size}, pair.remote->address))
        return status;
    log_message(transport, pair, "Response", "->", id);
    return PJ_SUCCESS;
}

// ---- ports that can't be known ----

/// Each relay may see this client at another port. When these lie close together, the peer is told to try the next ones
/// too.
void announce_port_prediction(transport_p2p* transport)
{
    reflexive_ports& ports = transport_reflexive_ports(transport);
    const ko_transport_params& tp = transport->options->tp;
    // Waits until a second has passed since the last allocation, so that the lowest and highest
    // port are final when they are compared.
    if (!tp.enable_port_predicting || !ports.last_allocate.is_set() || ports.last_allocate.age_ms() < PORTS_SETTLE_MS)
        return;
    // Cleared before the outcome is known: each settling is judged once, also when it shows that
    // nothing can be predicted.
    ports.last_allocate.clear();
    if (!can_predict_ports(transport))
        return;
    auto& locals = transport->candidates.local;
    // Looks for the local candidate with the host that was seen first, whatever its port.
    const auto local = std::ranges::find_if(locals, [&](const ko_candidate& candidate) {
        return ko_sockaddr_equal_addr(&candidate.address, &ports.first);
    });
    if (local == locals.end())
        return;
    local->is_port_predicting = true;
    PJ_LOG(4, SENDER, "PORT PREDICTING: do port predicting for cand %s", address_text(local->address).text);
    // Sends out a candidate that may have been told before, now with the flag set; on the peer's
    // side a known address is updated instead of added.
    ko_transport_post_event<kReflexiveCandidateGathered>(transport, *local);
}

/// How many ports behind the peer's are tried too.
int32_t get_port_range(transport_p2p* transport, const ko_cand_pair& pair)
{
    const ko_transport_params& tp = transport->options->tp;
    // That is the sixth to eighth check of a pair. Checks before and after go to the known port
    // alone, which bounds the extra packets.
    const bool is_time = pair.timeouts >= 5 && pair.timeouts <= 7;  // the known port had its chance
    // With a path selected there is no need to guess ports.
    if (!tp.enable_port_predicting || transport->selected_pair >= 0 || !is_time)
        return 0;
    const reflexive_ports& ports = transport_reflexive_ports(transport);
    bool predicts = false;
    // Here the peer's flag and our own ports don't matter, but a private address is left out, as
    // no network in between would change its port.
    if (tp.do_port_predicting_unconditionally)
        predicts = !ko_sockaddr_is_private(&pair.remote->address);
    else if (ports.lowest == ports.highest)
        predicts = pair.remote->is_port_predicting;
    else
        PJ_LOG(4, SENDER,
               "Do NOT do port predicting for remote cand as local NAT is symmetric as well, reflexive_port_min %d, "
               "reflexive_port_max %d",
               ports.lowest, ports.highest);
    if (!predicts)
        return 0;
    PJ_LOG(4, SENDER, "Start sending port predicting requests");
    return tp.port_predicting_range;
}

// ---- a step of the checks ----

bool start_check(transport_p2p* transport, ko_cand_pair& pair, int32_t port_range)
{
    const pj_status_t status = send_request(transport, pair, port_range);
    // Set even if sending failed. The failure then runs into the timeout like a lost packet, and a
    // pair that can't be sent to doesn't block the others at every step.
    pair.state = kPairInProgress;
    pair.last_check = pj_now();
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "send_request for P2P cand_pair %zd failed", &pair - transport->direct_paths->pairs);
    return status == PJ_SUCCESS;
}

bool send_triggered_check(transport_p2p* transport)
{
    for (ko_cand_pair& pair : transport->direct_paths->list()) {
        // The state is not asked, so a request from the peer revives even a failed pair. When
        // sending fails the flag stays, and the next step tries again.
        if (pair.is_triggered && start_check(transport, pair, 0)) {
            pair.is_triggered = false;
            return true;
        }
    }
    return false;
}

/// Only pairs that are better than the selected one are worth it.
void send_next_check(transport_p2p* transport)
{
    std::span<ko_cand_pair> pairs = transport->direct_paths->list();
    // The list has the better pairs first. With pair 2 selected, only 0 and 1 are still checked;
    // with pair 0 selected, none.
    if (transport->selected_pair >= 0)
        pairs = pairs.first(static_cast<size_t>(transport->selected_pair));
    // Ends after the first check that went out; one that could not be sent lets the next waiting
    // pair have its turn.
    for (ko_cand_pair& pair : pairs)
        if (pair.state == kPairWaiting && start_check(transport, pair, get_port_range(transport, pair)))
            return;
}

void time_out_checks(transport_p2p* transport)
{
    // The configured time applies off wifi only, and 0 stands for the default.
    uint32_t timeout = transport->options->re.p2p_request_timeout;
    if (timeout == 0 || transport->network_state->medium == kNetworkMediumWifi)
        timeout = DEFAULT_TIMEOUT_MS;
    for (ko_cand_pair& pair : transport->direct_paths->list()) {
        if (pair.state != kPairInProgress || ko_stopwatch_elapsed_ms(pair.last_check) < timeout)
            continue;
        // The count goes up first: the 19th timeout leaves the pair waiting for another check, the
        // 20th makes it fail. At 500 ms each, that is at least ten seconds of silence.
        pair.state = ++pair.timeouts < MAX_TIMEOUTS ? kPairWaiting : kPairFailed;
        if (pair.state == kPairFailed)
            PJ_LOG(2, SENDER, "Candidate pair %zd failed", &pair - transport->direct_paths->pairs);
    }
}

// ---- what the peer sends ----

/// The address may be one that his network gave him, or his check came before his candidates.
int32_t add_peer_reflexive(transport_p2p* transport, const pj_sockaddr& source)
{
    PJ_LOG(4, SENDER, "P2P peer reflexive address found (or an early request), addr: %s", address_text(source).text);
    ko_candidate candidate;
    candidate.address = source;
    // A low priority that holds until the peer tells the candidate himself; then
    // update_remote_candidate puts in the real one.
    candidate.priority = 1;
    // Marks the entry as replaceable when the list is full, unless the selected pair uses it.
    candidate.is_learnt = true;
    add_remote_candidate(transport, candidate);
    // The result of adding is not needed: if there was no place, no pair is found and the index is
    // negative.
    return ko_p2p_find_pair(transport, source);
}

void handle_incoming_request(transport_p2p* transport, const ko_transaction_id& id, const pj_sockaddr& source)
{
    // The index is looked up again after adding, since making room may remove pairs and shift the
    // rest.
    int32_t index = ko_p2p_find_pair(transport, source);
    if (index < 0)
        index = add_peer_reflexive(transport, source);
    if (index < 0) {
        PJ_LOG(1, SENDER, "Error: could not lookup P2P peer-reflexive candidate after adding");
        return;
    }
    ko_cand_pair& pair = transport->direct_paths->pairs[index];
    log_message(transport, pair, "Request", "<-", id);
    // The pair becomes due only if the answer went out. The request shows that the peer's packets
    // arrive here; our own check must still show the other direction. send_triggered_check sends
    // it at the next step, ahead of the regular ones.
    if (const pj_status_t status = send_response(transport, pair, id))
        PJ_LOG(1, SENDER, "Send P2P Response failed: %d", status);
    else if (pair.state != kPairSucceeded)
        pair.is_triggered = true;
}

void handle_incoming_response(transport_p2p* transport, const ko_transaction_id& id, const pj_sockaddr& source)
{
    // Unlike a request, an answer from an unknown address adds no candidate: checks go out for
    // existing pairs only.
    const int32_t index = ko_p2p_find_pair(transport, source);
    if (index < 0) {
        PJ_LOG(1, SENDER, "Error: Could not find P2P candidate pair for incoming response, doing nothing");
        return;
    }
    ko_cand_pair& pair = transport->direct_paths->pairs[index];
    log_message(transport, pair, "Response", "<-", id);
    // Places of the ring that were not used yet are zero.
    if (id == ko_transaction_id{} || !ko_stun_tid_in_list(id, pair.checks)) {
        PJ_LOG(1, SENDER, "Error: Incoming P2P response for unmatched tid: 0x%x.%x.%x", read_be32(&id[0]),
               read_be32(&id[4]), read_be32(&id[8]));
        return;
    }
    // Must be set before the selection is updated, or this pair would not be considered as one
    // that works.
    pair.state = kPairSucceeded;
    transport->direct_paths->answered_checks++;
    const int32_t before = transport->selected_pair;
    update_best_cand_pair(transport);
    // Posted only when this answer made its pair the selected one. A repeated answer for the
    // selected pair, or one for a pair that is not chosen, posts nothing.
    if (transport->selected_pair == index && before != index)
        ko_transport_post_event<kP2PNegotiationSucceeded>(transport);
}

}  // namespace

void ko_p2p_send_checks(transport_p2p* transport)
{
    // Nothing goes out before the call has started, while either side is paused, or without the
    // peer's key, with which requests are signed.
    if (!transport->direct_paths->is_allowed || !transport_get_route(transport).is_started ||
        transport->direct_paths->is_self_paused || transport->received.are_peers_paused ||
        !has_key(transport->p2p_keys.of_peer))
        return;
    announce_port_prediction(transport);
    // A triggered check takes the place of the regular one, so a step starts no more than one.
    if (!send_triggered_check(transport))
        send_next_check(transport);
    // Runs even if no check was sent. One that was started just now is too young to be affected.
    time_out_checks(transport);
}

void ko_p2p_on_peer_msg(transport_p2p* transport, std::span<const uint8_t> datagram, const pj_sockaddr& source)
{
    if (!transport->direct_paths->is_allowed)
        return;
    // The caller needs no such test: he may take checks as soon as they come.
    if (!transport->setting.is_caller && !transport_get_route(transport).is_started) {
        PJ_LOG(1, SENDER, "Error: received P2P message on callee side before call is accepted");
        return;
    }
    // Without a key anybody could sign.
    ko_peer_message message;
    // The message is verified with our own key, the counterpart of signing with the peer's. The
    // reader gets the address of uses_signature, the same flag that the builders use for what is
    // sent later.
    if (!has_key(transport->p2p_keys.own) ||
        ko_transport_read_peer_message(datagram, transport->p2p_keys.own, &transport->direct_paths->uses_signature,
                                       &message) != PJ_SUCCESS)
        return;
    if (message.type == KO_STUN_PEER_REQUEST)
        handle_incoming_request(transport, message.transaction_id, source);
    else if (message.type == KO_STUN_PEER_RESPONSE)
        handle_incoming_response(transport, message.transaction_id, source);
    else
        PJ_LOG(1, SENDER, "Error: Received an unknown P2P message type: %d", message.type);
}
