/// Reads the relays in a message, and what belongs to them.

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>
#include <pjlib-util/base64.h>

#include "element_readers.h"

namespace {

constexpr size_t IPV4_BYTES = 4 + 2;  ///< address and port
constexpr size_t IPV6_BYTES = 16 + 2;
constexpr int32_t MAX_TAG_BYTES = 32;  ///< tags are the first bytes of an SHA-256 digest

/// Of two addresses, the IPv4 one.
signaling_address to_signaling_address(const parsed_endpoint& endpoint)
{
    // The result has room for one port, so one family must be chosen. From an endpoint of 24
    // bytes, which carries both, the IPv6 half is dropped.
    signaling_address address;
    if (endpoint.has_ipv4) {
        address.ipv4 = endpoint.ipv4;
        address.port = endpoint.ipv4_port;
    } else {
        std::ranges::copy(endpoint.ipv6, address.ipv6);
        address.port = endpoint.ipv6_port;
    }
    return address;
}

bool read_relay_tokens(const xmpp_node& relay, relay_access* out)
{
    const std::vector<xmpp_node> tokens = relay.children("token");
    // At least one token is required, since relay endpoints refer to tokens by index.
    if (tokens.empty() || tokens.size() > std::size(out->tokens))
        return refuse("bad relay tokens count %zu", tokens.size());

    for (const xmpp_node& token : tokens) {
        const std::span<const uint8_t> data = token.data();
        // One oversized token refuses the relay. Skipping it would shift the later tokens, and the
        // endpoints' indices would point at the wrong ones.
        if (data.size() > KO_RELAY_TOKEN_SIZE)
            return refuse("bad relay token at index %d", out->token_count);
        std::ranges::copy(data, out->tokens[out->token_count].data);
        out->tokens[out->token_count].length = static_cast<uint32_t>(data.size());
        out->token_count++;
    }
    return true;
}

/// Which of the tokens this client shows to the relay, as the service says it.
bool read_token_index(const xmpp_node& te, int32_t* index, bool* is_xpop)
{
    *index = te.number("token_id", 0);
    const int32_t xpop_index = te.number("xtoken_id", -1);
    if (xpop_index < 0)
        return true;
    // Read again with -1 as default to tell an absent token_id from a 0. With xtoken_id 2 alone
    // the index is 2 and is_xpop is set; with token_id 0 beside it the element is refused.
    if (te.number("token_id", -1) >= 0) {
        pj_invalid_arg();
        return refuse("can not have both token_id and xtoken_id in relay element");
    }
    *index = xpop_index;
    *is_xpop = true;
    return true;
}

// Needs the tokens to be read before, as it checks indices against their count. An empty address
// or a contradictory index refuses the relay, while an unknown token or an address of odd length
// costs just that endpoint.
bool parse_relay_elements(const std::vector<xmpp_node>& endpoints, relay_access* out)
{
    for (size_t i = 0; i < endpoints.size(); i++) {
        const xmpp_node& te = endpoints[i];
        if (te.data().empty())
            return refuse("can not have empty addr in relay endpoint");

        relay_entry relay;
        // An endpoint without an id takes its position in the list. Skipped endpoints count too:
        // if the first is ignored, the second still gets 1.
        relay.relay_id = te.number("relay_id", static_cast<uint8_t>(i));
        relay.recommended = te.number("recommended", 0) == 1;
        int32_t token_index = 0;
        if (!read_token_index(te, &token_index, &relay.is_xpop))
            return false;
        // With two tokens, 0 and 1 pass. The check must see the full value: narrowed to eight bits
        // first, 256 would pass as 0.
        if (token_index < 0 || token_index >= out->token_count) {
            // Of no use, but a call can go on through the others.
            PJ_LOG(2, SENDER, "relay endpoint has no token at index %d, ignoring", token_index);
            continue;
        }
        relay.token_index = static_cast<uint8_t>(token_index);

        parsed_endpoint endpoint;
        if (!parse_endpoint_bytes(te.data(), &endpoint))
            continue;
        const pj_status_t status = relay_list_add_endpoint(
            &out->relays, relay, te.number("protocol", int32_t{kTransportProtocolUDP}), endpoint);
        // PJ_EIGNORED from the list drops this endpoint and the loop goes on; other errors end the
        // reading.
        if (status != PJ_SUCCESS && status != PJ_EIGNORED)
            return false;
    }
    // Endpoints may be skipped one by one, but a relay element that leaves the list empty fails.
    return out->relays.count > 0;
}

bool read_relay_key(const xmpp_node& relay, relay_access* out)
{
    const xmpp_node key = relay.child("key");
    if (!key)
        return true;
    const std::span<const uint8_t> data = key.data();
    // A missing key is accepted above, but one that is present must have content. It may be
    // shorter than the field, so its length is kept beside it.
    if (data.empty() || data.size() > sizeof out->mi_key) {
        pj_invalid_arg();
        return false;
    }
    std::ranges::copy(data, out->mi_key);
    out->mi_key_length = static_cast<uint32_t>(data.size());
    return true;
}

bool read_hbh_key(const xmpp_node& relay, signaling_relay_info* out)
{
    const xmpp_node key = relay.child("hbh_key");
    if (!key)
        return true;

    const std::span<const uint8_t> data = key.data();
    // The content is base64 text without a terminating zero, so it is passed on with its length.
    const pj_str_t text = pj_str_of({reinterpret_cast<const char*>(data.data()), data.size()});
    // Goes in as the room in the field and comes back as the number of bytes decoded.
    size_t length = sizeof out->hbh_key;
    if (const pj_status_t status = pj_base64_decode(&text, out->hbh_key, &length); status != PJ_SUCCESS)
        return refuse("Failed to decode HBH key status %d", status);
    if (length != sizeof out->hbh_key) {
        pj_invalid_arg();
        return refuse("HBH Key of unexpected size. %zu != %zu", length, sizeof out->hbh_key);
    }
    // Set after both checks, so a length other than zero means a complete key. The tag length
    // check in read_relay_element relies on this.
    out->hbh_key_length = static_cast<uint32_t>(length);
    return true;
}

}  // namespace

bool parse_endpoint_bytes(std::span<const uint8_t> data, parsed_endpoint* out)
{
    if (data.empty()) {
        pj_invalid_arg();
        return false;
    }
    // The length alone tells the families apart: 6 bytes are IPv4, 18 are IPv6, and 24 are IPv4
    // followed by IPv6.
    if (data.size() != IPV4_BYTES && data.size() != IPV6_BYTES && data.size() != IPV4_BYTES + IPV6_BYTES)
        return refuse("endpoints size (%zu) not supported", data.size());

    out->has_ipv4 = data.size() != IPV6_BYTES;
    out->has_ipv6 = data.size() != IPV4_BYTES;
    const uint8_t* bytes = data.data();
    if (out->has_ipv4) {
        // Copied byte by byte since the data need not be aligned. Nothing is swapped, so addresses
        // and ports keep the byte order of the message.
        std::memcpy(&out->ipv4, bytes, sizeof out->ipv4);
        std::memcpy(&out->ipv4_port, bytes + sizeof out->ipv4, sizeof out->ipv4_port);
        bytes += IPV4_BYTES;
    }
    // In the form of 24 bytes the IPv6 address starts at byte 6 and its port at byte 22; alone
    // they start at 0 and 16.
    if (out->has_ipv6) {
        std::memcpy(out->ipv6, bytes, sizeof out->ipv6);
        std::memcpy(&out->ipv6_port, bytes + sizeof out->ipv6, sizeof out->ipv6_port);
    }
    return true;
}

bool read_candidates(const xmpp_node& message, signaling_candidate_list* out)
{
    const std::vector<xmpp_node> candidates = message.children("te");
    // More candidates than entries refuse the message, which keeps the index below within the
    // array for a list that starts empty.
    if (candidates.size() > std::size(out->entries))
        return refuse("Candidate list size is too large");

    for (const xmpp_node& te : candidates) {
        // One whose address can't be read still has its place.
        signaling_candidate& candidate = out->entries[out->count++];
        parsed_endpoint endpoint;
        // The entry keeps its default values. With three candidates and a bad second one, the
        // count is 3 and the third stays at index 2.
        if (!parse_endpoint_bytes(te.data(), &endpoint))
            continue;
        candidate.address = to_signaling_address(endpoint);
        candidate.priority = te.number("priority", uint8_t{0});
        candidate.is_port_predicting = te.number("portpredicting", 0) != 0;
    }
    return true;
}

bool read_relay_element(const xmpp_node& relay, signaling_relay_info* out)
{
    // Tokens come first: the endpoints' token indices are checked against them.
    if (!read_relay_tokens(relay, out))
        return false;

    const std::vector<xmpp_node> te = relay.children("te");
    const std::vector<xmpp_node> te2 = relay.children("te2");
    if (te.empty() && te2.empty())
        return refuse("can not find any relay endpoints");
    // Both names are read by the same code, but just one of them may occur in a relay.
    if (!te.empty() && !te2.empty())
        return refuse("can not receive both te and te2 endpoints");
    if (!parse_relay_elements(te.empty() ? te2 : te, out) || !read_relay_key(relay, out))
        return false;

    out->transaction_id = relay.number("transaction-id", -1);
    out->peer_pid = relay.number("peer_pid", KO_NO_PID);
    out->ts_log.self_pid = relay.number("self_pid", KO_NO_PID);
    // The results of these copies are not checked, so a uuid that can't be stored doesn't refuse
    // the relay.
    copy_text_to_field(out->ts_log.uuid, relay.text("uuid"));
    copy_text_to_field(out->ts_log.participant_uuid, relay.text("participant_uuid"));

    // Must run before the tag length is checked, because a tag length other than zero is accepted
    // only with this key. With length 10 and no key the relay is refused; with length 0 the key
    // may be missing.
    if (!read_hbh_key(relay, out))
        return false;
    out->trov_mi_tag_len = relay.number("trov_mi_tag_len", 0);
    if (out->trov_mi_tag_len < 0 || out->trov_mi_tag_len > MAX_TAG_BYTES)
        return refuse("bad trov_mi_tag_len %d", out->trov_mi_tag_len);
    if (out->trov_mi_tag_len != 0 && out->hbh_key_length == 0) {
        pj_invalid_arg();
        return refuse("Unexpected state, hbh_key_len is %u, though trov_mi_tag_len = %d", out->hbh_key_length,
                      out->trov_mi_tag_len);
    }
    return true;
}

bool read_relay_child(const xmpp_node& message, signaling_relay_info* out)
{
    // No relay element is fine and leaves the record as it was. With several, none is read.
    const std::vector<xmpp_node> relays = message.children("relay");
    if (relays.size() > 1)
        return refuse("received %zu relay elements, expected 1", relays.size());
    return relays.empty() || read_relay_element(relays.front(), out);
}

// The two failures differ for the caller: PJ_EINVAL for a latency that can't be read, PJ_EIGNORED
// for an address. The latency is tried first, so it decides when both are bad.
pj_status_t read_relay_latency_te(const xmpp_node& te, relay_latency_entry* out)
{
    uint32_t latency = 0;
    if (te.get("latency", &latency) != PJ_SUCCESS)
        return PJ_EINVAL;
    parsed_endpoint endpoint;
    if (!parse_endpoint_bytes(te.data(), &endpoint))
        return PJ_EIGNORED;

    // The entry is written from here on, after both checks, so a failure leaves it unchanged.
    out->address = to_signaling_address(endpoint);
    out->latency = latency;
    out->uplink_bandwidth = te.number("ul_bw", 0u);
    out->downlink_bandwidth = te.number("dl_bw", 0u);
    return PJ_SUCCESS;
}
