/// What the streams of a call need while they are made and taken apart, those of sound and those of pictures.

#include "stream_steps.h"

#include <algorithm>

#include <ko/params/init_bwe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/transport_p2p.h>

// Small steps shared by the set-up and taking apart of streams: who self is, which way a stream
// runs, telling the application of an event, and finding the initial bandwidth.
ko_participant_snapshot self_of(ko_system_context* context)
{
    return group_call_snapshot_self(ko_system_context_get_group_call(context));
}

pjmedia_dir direction_of(const ko_participant_snapshot& participant)
{
    return participant.is_self ? PJMEDIA_DIR_ENCODING : PJMEDIA_DIR_DECODING;
}

pj_status_t report_media_event(ko_system_context* context, ko_media_event_code event, const void* data,
                               pj_status_t status)
{
    // The watch has to exist before the event is posted, because the application may end the call
    // while handling it.
    const ko_call_watch watch(context->call_ctx);
    ko_system_context_post_media_event(context, event, data);
    return watch.is_over() ? KO_ECALL_NOT_ACTIVE : status;
}

initial_bandwidth find_initial_bandwidth(ko_system_context* context)
{
    transport_p2p* transport = media_of(context).transport;
    if (!transport)
        return {};
    initial_bandwidth found = {.is_told = init_bwe_params_of(context).enable_one_side_mode};
    transport_relay_latency relay;
    pj_initial_bwe_result probed;
    // An enabled one-sided estimator without a result yet falls through to the other one. If
    // neither has a result, both figures stay 0, though is_told may be true.
    if (ko_transport_is_one_side_bwe_enabled(transport) &&
        ko_one_side_bwe_get_result(ko_transport_get_one_side_bwe(transport), &relay)) {
        found.uplink = relay.tx_bitrate;
        found.downlink = relay.rx_bitrate;
    } else if (pj_initial_bwe_get_result(ko_transport_get_initial_bwe(transport), &probed)) {
        // A negative estimate becomes 0; cast directly, -1 would turn into 4294967295.
        found.uplink = static_cast<uint32_t>(std::max(probed.rott_tx_bitrate, 0));
        found.downlink = static_cast<uint32_t>(std::max(probed.e2e_rx_bitrate, 0));
    }
    return found;
}
