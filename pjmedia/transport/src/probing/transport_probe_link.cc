/// The way of the estimators through the transport.

#include "transport_probe_link.h"

#include <algorithm>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_history.h>

#include "../packets/relay_messages.h"
#include "../packets/sending.h"
#include "../relays/relays.h"
#include "../transport_worker.h"

namespace {

// Carries out what the estimators ask for on the real transport. Relays are looked up under
// `relay_api_mutex`, and each call looks up the address anew, since a relay may have lost it.
// Pings and probes share `send`, which borrows a slot, lets a builder fill it and sends it; binds
// go the transport's usual way. Results leave as an event to the call engine.
constexpr char SENDER[] = "ko_one_side_bwe.c";

}  // namespace

bool transport_probe_link::is_group_call()
{
    return transport_is_group_call(transport_);
}

// ---- relays ----

int32_t transport_probe_link::elected_relay()
{
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    return transport_->elected_relay;
}

int32_t transport_probe_link::any_relay()
{
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    // The elected relay wins even if others come earlier in the list.
    if (transport_->elected_relay >= 0)
        return transport_->elected_relay;
    const auto& relays = transport_->relays;
    const auto relay = std::ranges::find_if(relays, [](const transport_relay& r) { return r.is_allocated.load(); });
    return relay == relays.end() ? -1 : static_cast<int32_t>(relay - relays.begin());
}

bool transport_probe_link::is_usable(int32_t relay)
{
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    // The bind is looked at only if there is an address. It counts per protocol: being let in over
    // another one doesn't help.
    return transport_relay_address(transport_, relay) && transport_->relays[relay].binds[transport_->protocol].is_bound;
}

size_t transport_probe_link::overhead(int32_t relay)
{
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    const pj_sockaddr* address = transport_relay_address(transport_, relay);
    return address ? ko_packet_overhead(*address) : 0;
}

// ---- datagrams ----

template <class Build>
pj_status_t transport_probe_link::send(int32_t relay, Build build)
{
    // Held until the packet is sent, so that address and relay still belong together then.
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    const pj_sockaddr* address = transport_relay_address(transport_, relay);
    if (!address)
        return PJ_ENOTREADY;
    ko_send_slot* slot = ko_transport_get_send_slot(transport_);
    if (!slot)
        return PJ_EBUSY;
    const size_t length = build(*address, std::span(slot->buffer));
    // A builder returns 0 when it can't make the packet; the slot has to go back, or it would be
    // lost to later packets.
    if (length == 0) {
        ko_transport_release_send_slot(transport_, slot);
        return PJ_ETOOSMALL;
    }
    // From here on the slot isn't released by this method, not after a failure either. Only what
    // was sent is counted as probing traffic.
    const pj_status_t status = ko_transport_send_packet(transport_, 0, transport_->protocol, slot, length, *address);
    if (status == PJ_SUCCESS)
        ko_transport_count_sent(transport_, kTrafficProbe, length, *address);
    return status;
}

pj_status_t transport_probe_link::send_probe(int32_t relay, std::span<const uint8_t> packet)
{
    return send(relay, [&](const pj_sockaddr&, std::span<uint8_t> out) {
        // `packet` must not be longer than the slot's buffer.
        std::ranges::copy(packet, out.begin());
        return packet.size();
    });
}

pj_status_t transport_probe_link::send_bind(int32_t relay, ko_transaction_id* id)
{
    // Held over both steps, so that no other bind under this lock comes between and the newest
    // request is the one just sent.
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    const int32_t protocol = transport_->protocol;
    const pj_status_t status = transport_bind_relay(transport_, relay, protocol, {.force = true, .count = false});
    if (status == PJ_SUCCESS)
        *id = transport_->relays[relay].binds[protocol].requests.newest(0).tid;
    return status;
}

pj_status_t transport_probe_link::send_large_ping(int32_t relay, uint32_t size, ko_transaction_id* id)
{
    return send(relay, [&](const pj_sockaddr& address, std::span<uint8_t> out) -> size_t {
        const size_t overhead = ko_packet_overhead(address);
        // `size` counts the headers, the builder's size doesn't: with 28 bytes of them, 1200
        // leaves 1172. The check keeps the unsigned subtraction from wrapping, and comes before an
        // id is used up.
        if (size <= overhead)
            return 0;
        *id = ko_stun_next_tid(&transport_->requests.last_id);
        return ko_transport_build_ping_request(
            {.transaction_id = *id, .payload = KO_PING_PAYLOAD_PROBE, .size = size - overhead}, out);
    });
}

pj_status_t transport_probe_link::send_ping_for_large_answer(int32_t relay, uint32_t size, ko_transaction_id* id)
{
    return send(relay, [&](const pj_sockaddr& address, std::span<uint8_t> out) {
        *id = ko_stun_next_tid(&transport_->requests.last_id);
        // The wanted size travels in 16 bits, so it must not exceed 65535. The request itself
        // stays small, which keeps the uplink out of the measurement.
        return ko_transport_build_ping_request(
            {
                .transaction_id = *id,
                .response_size = static_cast<uint16_t>(size),
                .relay = address,
                .integrity_key = transport_->requests.mi_key(),
            },
            out);
    });
}

// ---- what goes to the call engine, and what comes from it ----

bool transport_probe_link::describe(int32_t relay, transport_relay_latency* out)
{
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    const pj_sockaddr* address = transport_relay_address(transport_, relay);
    // `out` stays untouched without an address.
    if (!address)
        return false;
    out->address = *address;
    out->latency = ko_relay_latency_encode(transport_, transport_->relays[relay].own_latencies[transport_->protocol]);
    return true;
}

void transport_probe_link::tell_bitrates(int32_t relay, uint32_t tx_bitrate, uint32_t rx_bitrate)
{
    // Address and latency start empty and are filled in by `describe`. If the relay has no
    // address, the engine hears nothing and only the log tells.
    transport_relay_latency_info info = {transport_->relay_transaction_id, {{}, 0, tx_bitrate, rx_bitrate}};
    if (describe(relay, &info.relay))
        ko_transport_post_event<kSendRelayLatencyInfo>(transport_, info);
    else
        PJ_LOG(1, SENDER, "ko_one_side_bwe_send_relay_latency Not sending due to empty rc, idx:%d", relay);
}

pj_status_t transport_probe_link::find_earlier_bitrate(uint32_t* out)
{
    const ko_call_info_view call = call_info_of(transport_->setting.system_context);
    if (!call.history)
        return PJ_ENOTREADY;
    pj_sockaddr own;
    // Without a known public address there is nothing to search by, and its status is returned.
    if (const pj_status_t status = ko_transport_get_self_public_addr(transport_, &own))
        return status;
    char text[PJ_INET6_ADDRSTRLEN];
    // The flags 0 leave out the port, which may differ from call to call; the history is searched
    // by the address alone.
    pj_sockaddr_print(&own, text, sizeof text, 0);
    return ko_voip_history_get_last_video_tx_bitrate(call.history, text, nullptr, out);
}
