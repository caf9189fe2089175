/// The choice between the address families while relays are bound.

#include "alt_af_controller.h"

#include <algorithm>
#include <span>

#include <pj/log.h>
#include <pjmedia/transport_options.h>

#include "../transport_p2p_state.h"
#include "../transport_worker.h"
#include "alt_network.h"
#include "network_record.h"

namespace {

// Settles once per round of binds which address family the call stays with. The init call starts
// the clock, and each step then looks at the relays' answers until a family is decided. That
// decision also ends the pings over the other family. A change is only posted as an event;
// `in_use` isn't touched here.
constexpr char SENDER[] = "ko_transport.cc";

/// No family while it is too early to tell.
uint16_t decide_family(const transport_p2p* transport, uint16_t current)
{
    const auto& relays = transport->relays;
    const int32_t protocol = transport->protocol;
    // Checked first, so one relay bound over the current family settles it, even if the other
    // family answered earlier.
    if (std::ranges::any_of(relays, [&](const auto& relay) { return relay.binds[protocol].is_bound.load(); })) {
        PJ_LOG(3, SENDER, "current af has connection with relay. End alt af controller");
        return current;
    }
    const uint32_t patience_ms = transport->options->tp.alt_af_check_max_default_af_relay_bind_time_ms;
    // With a patience of 2000 ms, an answer over the other family at 500 ms changes nothing yet.
    // The first step at 2000 ms or later asks for the switch.
    if (transport->families.binds_started.age_ms() >= patience_ms &&
        std::ranges::any_of(relays, [&](const auto& relay) { return relay.binds[protocol].alt_family_answered; })) {
        PJ_LOG(3, SENDER,
               "detected relay connection on alt af and relay bind time on current af has reached threshold. Request "
               "af switch");
        return ko_other_addr_family(current);
    }
    return PJ_AF_UNSPEC;
}

}  // namespace

void ko_transport_decide_parallel_af_check(transport_p2p* transport)
{
    const bool has_both = ko_addr_family_is_available(PJ_AF_INET) && ko_addr_family_is_available(PJ_AF_INET6);
    const bool is_on_chosen_network = ko_transport_alt_network_get_chosen(transport).family != PJ_AF_UNSPEC;
    const ko_mutex_guard lock(transport->list_mutex);
    bool& may_check = transport->network_state->may_check_families;
    const ko_transport_params& tp = transport->options->tp;
    transport->families.are_both_asked = tp.enable_parallel_af_check && may_check && has_both && !is_on_chosen_network;
    PJ_LOG(3, SENDER, "%s parallel af check", transport->families.are_both_asked ? "enable" : "disable");
    if (transport->families.are_both_asked && tp.run_parallel_af_only_at_call_start) {
        PJ_LOG(3, SENDER, "parallel af check is disabled for rest of the call");
        // Later calls then find `may_check` false and turn the check off.
        may_check = false;
    }
}

void ko_transport_alt_af_controller_init(transport_address_families* families)
{
    families->binds_started.mark();
    families->decided = PJ_AF_UNSPEC;
    // With no last ping on record, the first one needn't wait for the interval.
    families->last_ping.clear();
}

void ko_transport_alt_af_controller_step(transport_p2p* transport)
{
    const uint16_t current = transport->families.in_use;
    uint16_t& family = transport->families.decided;
    // A decision stands until the next init.
    if (family != PJ_AF_UNSPEC || !transport->families.binds_started.is_set())
        return;
    family = decide_family(transport, current);
    if (family == PJ_AF_UNSPEC)
        return;
    PJ_LOG(3, SENDER, "alt af controller end with %s", ko_addr_family_name(family));
    // Staying with the current family needs no event.
    if (family != current)
        ko_transport_post_event<kAltAddressFamilyChanged>(transport, family);
}

bool ko_transport_alt_af_controller_may_ping(transport_address_families* families, uint32_t interval_ms)
{
    if (families->decided != PJ_AF_UNSPEC || families->last_ping.is_within_ms(interval_ms))
        return false;
    // A yes uses up the interval, so ask only when the ping will really be sent.
    families->last_ping.mark();
    return true;
}
