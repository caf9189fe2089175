/// Measures the bandwidth of a call before video flows.

#include <pjmedia/early_bandwidth.h>

#include <ko/params/init_bwe.h>
#include <ko/system_context.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/transport_p2p.h>

namespace {

/// Who measures, by the parameters in use. Of the two estimators there is one at most.
struct measurer {
    transport_p2p* transport = nullptr;
    ko_one_side_bwe* with_relay = nullptr;
    pj_initial_bwe* with_peer = nullptr;
};

measurer find_measurer(ko_system_context* context)
{
    transport_p2p* transport = media_of(context).transport;
    if (!transport)
        return {};
    if (init_bwe_params_of(context).enable_one_side_mode)
        return {transport, ko_transport_get_one_side_bwe(transport), nullptr};
    return {transport, nullptr, ko_transport_get_initial_bwe(transport)};
}

}  // namespace

void start_measuring_bandwidth(ko_system_context* context)
{
    const measurer found = find_measurer(context);
    if (found.with_relay)
        ko_one_side_bwe_start_probing(found.with_relay, found.transport);
    else if (found.with_peer)
        pj_initial_bwe_restart(found.with_peer, found.transport);
}

void stop_measuring_bandwidth(ko_system_context* context, bool forgets)
{
    const measurer found = find_measurer(context);
    if (found.with_relay) {
        ko_one_side_bwe_stop_probing(found.with_relay, found.transport);
        if (forgets)
            ko_one_side_bwe_reset(found.with_relay);
    } else if (found.with_peer) {
        pj_initial_bwe_stop(found.with_peer);
        if (forgets)
            ko_transport_reset_initial_bwe(found.transport);
    }
}

void measure_until_media_flow(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_restart_initial_bwe(transport);
}

void set_measures_relay_first(ko_system_context* context, bool on)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_enable_one_side_bwe(transport, on);
}

bool measures_relay_first(const call_media_state& media)
{
    return media.transport && ko_transport_is_one_side_bwe_enabled(media.transport);
}

bool get_measured_relay(ko_system_context* context, transport_relay_latency* out)
{
    ko_one_side_bwe* const bwe = find_measurer(context).with_relay;
    return bwe && ko_one_side_bwe_get_result(bwe, out);
}

void set_measuring_device(ko_system_context* context, const char* jid_text)
{
    if (ko_one_side_bwe* bwe = find_measurer(context).with_relay)
        ko_one_side_bwe_set_active_peer(bwe, jid_text);
}

pj_status_t take_peer_bandwidth(ko_system_context* context, const char* jid_text, uint32_t uplink, uint32_t downlink,
                                bool is_active_device)
{
    ko_one_side_bwe* const bwe = find_measurer(context).with_relay;
    return bwe ? ko_one_side_bwe_set_peer_initial_bandwidth(bwe, media_of(context).sender_bwe[0], jid_text, uplink,
                                                            downlink, is_active_device)
               : PJ_SUCCESS;
}
