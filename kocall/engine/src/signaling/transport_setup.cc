/// Hands over to the call's network what signaling knows.

#include "signaling/transport_setup.h"

#include <algorithm>
#include <span>

#include <ko/call_message.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_network.h>
#include <pjmedia/early_bandwidth.h>

#include "signaling/message_fields.h"
#include "state/call_outcome.h"
#include "state/call_terms.h"
#include "state/group_call.h"
#include "state/network_restart.h"

namespace {

// Translates what signaling knows of the call into the terms of the call network, and hands it
// over through ctx->context to functions such as use_relays and take_peer_latencies.
// create_p2p_transport comes first and registers transport_p2p_cb, through which the network
// reports back; the others pass on one part each when it is known or has changed. Peers, latencies
// and candidates are gathered in arrays on the stack, so the spans made of them are valid only
// until the function returns.
constexpr char SENDER[] = "ko_call_signaling";
constexpr uint32_t BANDWIDTH_STEP = 8000;  ///< bits per second

/// The devices that media go to and come from, as many as the transport takes.
struct peer_devices {
    static constexpr size_t MOST = 31;
    transport_peer_info infos[MOST];
    size_t count = 0;

    // The count moves only when a device is stored, so a missing jid leaves no gap, and a full
    // list ignores whatever follows.
    void add(const device_info& device)
    {
        if (count < MOST && device.jid)
            infos[count++] = {ko_jid_get_user_jid_text(device.jid)->ptr, device.pid, device.ssrcs};
    }
};

// One pass takes only participants whose connected state equals `connected`, so two passes with
// opposite values don't add the same participant twice.
void add_devices(const ko_call_ctx* ctx, bool connected, peer_devices* peers)
{
    const bool is_on_server = ctx->group.is_created_on_server;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant == ctx->group_call->self || !participant_is_in_call(participant) ||
            participant_is_connected(participant) != connected)
            continue;
        // A group created on the server has one device per participant. Elsewhere a participant
        // may have several, and `device` is the fallback when none are listed.
        if (is_on_server || participant->device_count == 0)
            peers->add(participant->device);
        else
            for (const device_info& device : std::span(participant->devices, participant->device_count))
                peers->add(device);
    }
}

/// Those who can be heard already come first.
peer_devices collect_peer_devices(const ko_call_ctx* ctx)
{
    peer_devices peers;
    add_devices(ctx, true, &peers);
    // The second pass gets the places that the first has left: after 30 connected devices there is
    // room for one more.
    if (!ctx->group.is_created_on_server)
        add_devices(ctx, false, &peers);
    return peers;
}

/// The caller doesn't know the user, and may not send anything before the call is accepted.
bool must_discard_early_packets(const ko_call_ctx* ctx)
{
    const offer_message* offer = ctx->signaling.received_offer;
    return !ctx->is_caller && offer && offer->extra.caller_not_in_contacts != 0 &&
           ctx->voip_params->media.tp.discard_peer_packets_for_non_contact;
}

}  // namespace

pj_status_t create_p2p_transport(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "create_p2p_transport start");
    // transport_p2p_cb takes the API and the stream mutex itself, so a report from the network's
    // thread waits while another thread holds either of them.
    const call_network_setting setting = {
        .callback = transport_p2p_cb,
        .is_caller = ctx->is_caller,
        .call_start = ctx->times.call_start,
    };
    const pj_status_t status = create_call_network(&ctx->context, setting);
    if (status == PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "create_p2p_transport success");
        return status;
    }
    PJ_LOG(1, SENDER, "ko_transport_p2p_create error: %d", status);
    report_setup_failure(ctx, KO_SETUP_ERROR_P2P_TRANSPORT_CREATE_FAILED, KO_EVENT_P2P_TRANSPORT_CREATE_FAILED);
    return status;
}

pj_status_t update_transport_relay_info(ko_call_ctx* ctx)
{
    PJ_LOG(4, SENDER, "update_transport_relay_info");
    const peer_devices peers = collect_peer_devices(ctx);
    // Which of the callee's devices answers is not known yet.
    const bool is_callee_open = ctx->is_caller && !call_is_group(ctx) && ctx->relays.transaction_id < 1;
    // The last argument is false only for a caller in a one-to-one call whose transaction id is
    // below 1: false with 0, true with 1. For a callee or a group it is true from the start.
    return use_relays(&ctx->context, ctx->relays, std::span(peers.infos, peers.count), !is_callee_open);
}

bool apply_transport_options(ko_call_ctx* ctx)
{
    // Both limits are worked out from the present state of the call and not kept here, so a change
    // in that state needs another call.
    return limit_call_network(&ctx->context, {.has_no_direct_paths = is_p2p_disabled(ctx),
                                              .discards_early_packets = must_discard_early_packets(ctx)});
}

pj_status_t switch_call_ip_version(ko_call_ctx* ctx, bool restart)
{
    // A status other than PJ_SUCCESS ends the switch here, before the relay info is sent again and
    // before a restart.
    if (const pj_status_t status = use_other_address_family(&ctx->context, ctx->relays.relays))
        return status;
    // Relay info needs a transport to go to; a restart that was asked for follows even without
    // one.
    if (ctx->media.transport)
        update_transport_relay_info(ctx);
    if (restart)
        ko_call_restart_network(ctx);
    return PJ_SUCCESS;
}

pj_status_t set_peer_relay_latencies(ko_call_ctx* ctx, const char* sender_jid_text, const relay_latency_report& report)
{
    // Keeps the copy into `relays` below within its KO_MAX_RELAYS places.
    if (!ctx->media.transport || report.count > KO_MAX_RELAYS)
        return pj_invalid_arg(PJ_EBUG);

    const std::span entries(report.entries, report.count);
    const auto measured = std::ranges::find_if(entries, [](const relay_latency_entry& entry) {
        return entry.uplink_bandwidth != 0 || entry.downlink_bandwidth != 0;
    });
    // An entry with a bandwidth turns the whole report into a bandwidth estimate, and its
    // latencies are not passed on. In a group, or with the one-side mode off, the same report goes
    // on as latencies, with the bandwidths inside.
    if (measured != entries.end() && ctx->voip_params->media.init_bwe.enable_one_side_mode && !call_is_group(ctx)) {
        const bool is_active_device =
            !ctx->is_caller || std::string_view(sender_jid_text) == ctx->identities.peer_device_jid_text;
        // The division drops the remainder: 3200000 bits per second are handed over as 400, and
        // 12000 as 1.
        return take_peer_bandwidth(&ctx->context, sender_jid_text, measured->uplink_bandwidth / BANDWIDTH_STEP,
                                   measured->downlink_bandwidth / BANDWIDTH_STEP, is_active_device);
    }

    transport_relay_latency relays[KO_MAX_RELAYS];
    std::ranges::transform(entries, relays, [](const relay_latency_entry& entry) {
        return transport_relay_latency{sockaddr_of(entry.address), entry.latency, entry.uplink_bandwidth,
                                       entry.downlink_bandwidth};
    });
    return take_peer_latencies(&ctx->context, sender_jid_text, report.transaction_id, std::span(relays, report.count));
}

pj_status_t set_remote_candidates(ko_call_ctx* ctx, const signaling_candidate_list& list)
{
    PJ_LOG(3, SENDER, "set_remote_candidates count: %d", list.count);
    if (list.count == 0)
        return PJ_SUCCESS;
    ko_candidate candidates[KO_MAX_CANDIDATES];
    // The count in the list may be larger than what `candidates` holds, so it is cut to
    // KO_MAX_CANDIDATES and the surplus at the end is ignored. The log line above shows the count
    // before the cut.
    const std::span entries = std::span(list.entries).first(std::min<size_t>(list.count, KO_MAX_CANDIDATES));
    std::ranges::transform(entries, candidates, [](const signaling_candidate& candidate) {
        return ko_candidate{sockaddr_of(candidate.address), candidate.priority, candidate.is_port_predicting};
    });
    return add_peer_candidates(&ctx->context, std::span(candidates, entries.size()));
}

pj_status_t set_transport_p2p_keys(ko_call_ctx* ctx)
{
    // A group call, or a call without a transport, has nothing to set, and that counts as success;
    // a missing participant below does not.
    if (call_is_group(ctx) || !ctx->media.transport)
        return PJ_SUCCESS;
    const ko_call_participant* self = call_get_self(ctx);
    const ko_call_participant* peer = call_get_peer_participant(ctx);
    if (!self || !peer)
        return pj_invalid_arg(PJ_EBUG);
    // Views the key in place without a copy, so the participant has to stay as it is until
    // use_direct_path_keys returns.
    const auto key_of = [](const ko_call_participant* participant) {
        return std::span(participant->keys.p2p_key, static_cast<size_t>(participant->keys.p2p_key_length));
    };
    use_direct_path_keys(&ctx->context, key_of(self), key_of(peer));
    return PJ_SUCCESS;
}
