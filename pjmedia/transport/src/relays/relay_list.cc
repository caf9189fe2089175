/// Gathers and compares the relays of a call.

#include <pjmedia/relay_list.h>

#include <algorithm>
#include <span>

#include <ko/net.h>
#include <pj/log.h>
#include <pj/status.h>

namespace {

// Builds a list of relays from single endpoints and tells whether two such lists differ.
// relay_list_add_endpoint is called once per address and protocol and merges what it gets into one
// entry per relay id. relay_list_equals compares finished lists by addresses and recommendation,
// whatever their order, and logs what changed.
constexpr char SENDER[] = "ko_call_relay";
constexpr const char* PROTOCOL_NAMES[KO_TRANSPORT_PROTOCOLS] = {"UDP", "TCP"};

// Looks only at the endpoints, not at ids or tokens. It stops at the first protocol that differs,
// so a missing TCP address isn't logged when UDP already differs.
bool relay_addresses_equal(const relay_entry& relay1, const relay_entry& relay2)
{
    for (size_t protocol = 0; protocol < KO_TRANSPORT_PROTOCOLS; protocol++) {
        const char* name = PROTOCOL_NAMES[protocol];
        const bool is_empty1 = relay1.endpoints[protocol] == relay_endpoint{};
        const bool is_empty2 = relay2.endpoints[protocol] == relay_endpoint{};
        if (is_empty1 && is_empty2)
            PJ_LOG(4, SENDER, "Both relays, relay1 %d and relay2 %d do not have assigned %s addresses.",
                   relay1.relay_id, relay2.relay_id, name);
        else if (is_empty1)
            PJ_LOG(4, SENDER, "Relay1 %d does not have assigned %s addresses.", relay1.relay_id, name);
        else if (is_empty2)
            PJ_LOG(4, SENDER, "Relay2 %d does not have assigned %s addresses.", relay2.relay_id, name);
        if (relay1.endpoints[protocol] != relay2.endpoints[protocol])
            return false;
    }
    return true;
}

void log_relay_addresses(const relay_entry& relay)
{
    const relay_endpoint& endpoint = relay.endpoints[kTransportProtocolUDP];
    pj_sockaddr ipv4;
    pj_sockaddr ipv6;
    // Nothing is logged unless the relay has UDP addresses of both families.
    if (!ko_sockaddr_from_ipv4(&ipv4, endpoint.ipv4, endpoint.ipv4_port) ||
        !ko_sockaddr_from_ipv6(&ipv6, endpoint.ipv6, endpoint.ipv6_port))
        return;
    constexpr uint32_t FLAGS = PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS;
    char text4[PJ_SOCKADDR_STRLEN];
    char text6[PJ_SOCKADDR_STRLEN];
    PJ_LOG(3, SENDER, "Relay %d addresses: %s, %s", relay.relay_id,
           pj_sockaddr_print(&ipv4, text4, sizeof text4, FLAGS), pj_sockaddr_print(&ipv6, text6, sizeof text6, FLAGS));
}

}  // namespace

pj_status_t relay_list_add_endpoint(relay_list* list, const relay_entry& relay, int32_t protocol,
                                    const parsed_endpoint& endpoint)
{
    if (!endpoint.has_ipv4 && !endpoint.has_ipv6) {
        PJ_LOG(1, SENDER, "Error: relay address must include at least one type of ipv4 or ipv6");
        return PJ_EINVAL;
    }
    if (protocol != kTransportProtocolUDP && protocol != kTransportProtocolTCP) {
        PJ_LOG(1, SENDER, "Error: relay address must be of either UDP or TCP protocol");
        return PJ_EINVAL;
    }
    // A full list passes here, because an entry that is already in it may still be completed. Only
    // a count beyond the array is an error.
    if (!list || list->count > KO_MAX_RELAYS)
        return pj_invalid_arg(PJ_EBUG);

    relay_entry* const end = list->entries + list->count;
    relay_entry* entry = std::ranges::find(list->entries, end, relay.relay_id, &relay_entry::relay_id);
    // A relay usually arrives in several calls, and its one entry has room for one token index, so
    // the calls have to agree on it.
    if (entry != end && entry->token_index != relay.token_index) {
        PJ_LOG(1, SENDER, "Error: relay token cannot be different for the same relay: %d", relay.relay_id);
        return PJ_EINVAL;
    }
    if (entry == end) {
        // Checked before the write, since end would lie behind the array when the list is full.
        if (list->count == KO_MAX_RELAYS) {
            PJ_LOG(2, SENDER, "Warning: relay list is full, ignore the new item");
            return PJ_EIGNORED;
        }
        *entry = {.relay_id = relay.relay_id, .token_index = relay.token_index};
        list->count++;
    }

    // The latest call for a relay decides both flags.
    entry->recommended = relay.recommended;
    entry->is_xpop = relay.is_xpop;
    relay_endpoint& slot = entry->endpoints[protocol];
    // Only the families given are written. IPv4 for UDP in one call and IPv6 for UDP in the next
    // therefore end up side by side in the same slot.
    if (endpoint.has_ipv4) {
        slot.ipv4 = endpoint.ipv4;
        slot.ipv4_port = endpoint.ipv4_port;
    }
    if (endpoint.has_ipv6) {
        std::ranges::copy(endpoint.ipv6, slot.ipv6);
        slot.ipv6_port = endpoint.ipv6_port;
    }
    return PJ_SUCCESS;
}

bool relay_list_equals(const relay_list& before, const relay_list& after)
{
    if (before.count != after.count)
        return false;

    // The loop goes on after a difference so that each changed relay is logged.
    bool are_equal = true;
    for (const relay_entry& relay : std::span(after.entries, after.count)) {
        // Position doesn't matter: A, B and B, A are equal. A relay with the same addresses but
        // another recommendation counts as changed.
        const bool is_known = std::ranges::any_of(std::span(before.entries, before.count), [&](const relay_entry& old) {
            if (!relay_addresses_equal(relay, old))
                return false;
            if (relay.recommended != old.recommended)
                PJ_LOG(3, SENDER, "Relay %d recommendation changed from %d to %d", relay.relay_id, old.recommended,
                       relay.recommended);
            return relay.recommended == old.recommended;
        });
        if (is_known)
            continue;
        PJ_LOG(3, SENDER, "Relay %d info is changed!", relay.relay_id);
        log_relay_addresses(relay);
        are_equal = false;
    }
    return are_equal;
}
