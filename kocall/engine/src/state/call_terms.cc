/// Answers small questions about a call.

#include "state/call_terms.h"

#include <algorithm>
#include <utility>

#include <ko/call_message.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pjmedia/call_network.h>

#include "state/engine_state.h"

namespace {

constexpr char SENDER[] = "ko_call";

}  // namespace

bool call_is_self_creator(const ko_call_ctx* ctx)
{
    return ko_jid_equal(ctx->identities.creator_user, ctx->identities.self_user);
}

bool link_is_self_creator(const ko_call_ctx* ctx)
{
    ko_jid_copy self;
    ko_jid_copy_from(&self, ctx->identities.self_user);
    return ctx->link.creator == self;
}

bool is_low_battery(const ko_call_ctx* ctx)
{
    const float threshold = ctx->voip_params->media.video.low_battery_notify_threshold_pct;
    const ko_device_state& device = ctx->media.device;
    return ctx->state == kCallStateCallActive && !device.is_charging && threshold > 0 && device.battery_level >= 0 &&
           threshold >= device.battery_level;
}

// ---- the network ----

ko_network_medium get_network_medium_of_interface(const ko_call_ctx* ctx)
{
    const bool is_on_alt_network = get_call_network(ctx->media).is_other_network;
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    if (!is_on_alt_network)
        return ctx->network.medium;
    switch (ctx->network.medium) {
        case kNetworkMediumCellular:
            return kNetworkMediumWifi;
        case kNetworkMediumWifi:
            return kNetworkMediumCellular;
        default:
            return kNetworkMediumNone;
    }
}

bool is_p2p_disabled(const ko_call_ctx* ctx)
{
    if (ctx->app_settings.disallow_all_p2p) {
        PJ_LOG(4, SENDER, "P2P connection is disabled because disallow_all_p2p is set");
        return true;
    }
    const offer_message* offer = ctx->signaling.received_offer;
    if (!ctx->is_caller && offer && offer->extra.caller_not_in_contacts != 0 &&
        ctx->voip_params->media.tp.forbid_p2p_for_non_contact) {
        PJ_LOG(4, SENDER, "P2P connection is disabled because caller is not in the contact list");
        return true;
    }
    return ctx->voip_params->media.tp.disable_p2p_transport || call_is_group(ctx);
}
