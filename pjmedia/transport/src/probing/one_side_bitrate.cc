/// The bitrate that video begins with, by what both sides measured to their relays.

#include <algorithm>

#include <pj/log.h>
#include <pj/string.h>

#include "one_side_bwe.h"

namespace {

// Picks the lower of what this side can send and what the slowest active peer can receive, then
// fits it into the configured limits. The sending side comes from the finished measurement, else
// from earlier calls, else from the initial setting. The parts of the decision stay in
// `last_choice`, which each call clears first. Peers are kept in a fixed array that
// one_side_bwe_find_peer fills.
constexpr char SENDER[] = "ko_one_side_bwe.c";

/// What this side can send. Probing may not have come to an end before video begins: then earlier calls tell.
uint32_t find_own_bitrate(ko_one_side_bwe* bwe, probe_link& link)
{
    if (bwe->tx_bitrate > 0)
        return bwe->tx_bitrate;
    // Stays set even if the history then yields nothing and the initial setting is used.
    bwe->is_history_used = true;
    const uint32_t init = bwe->init_bitrate;
    if (!bwe->params.enable_hist_based) {
        PJ_LOG(4, SENDER, "HIBWE: not enabled or ko_voip_history not initialized.");
        return init;
    }
    PJ_LOG(4, SENDER,
           "one_side_init_bwe not finished before call starts, using HIBWE (history based init bwe) as reference.");
    if (const pj_status_t status = link.find_earlier_bitrate(&bwe->history_bitrate)) {
        PJ_LOG(1, SENDER, "HIBWE: ko_one_side_get_history_based_video_bitrate: fail, status: %d.", status);
        return init;
    }
    // With 900000 from history and an initial 500000, the cap gives 500000; without it 900000
    // stands.
    const uint32_t bitrate =
        bwe->params.cap_hist_init_bitrate ? std::min(bwe->history_bitrate, init) : bwe->history_bitrate;
    PJ_LOG(4, SENDER,
           "HIBWE: ko_one_side_get_history_based_video_bitrate: success, history_based_video_bitrate before cap: %u, "
           "history_based_video_bitrate after cap: %u",
           bwe->history_bitrate, bitrate);
    return bitrate;
}

/// What all active devices of peers can receive. One that didn't tell counts as a setting says.
void find_peer_bitrate(const ko_one_side_bwe* bwe, first_bitrate_choice* choice)
{
    const std::span peers(bwe->peers, bwe->peer_count);
    // INT32_MAX lets the first active peer set the value. With an initial 500000, one silent peer
    // and one at 300000 give 300000.
    choice->lowest_peer_rx_bitrate = peers.empty() ? bwe->init_bitrate : INT32_MAX;
    for (const probing_peer& peer : peers) {
        if (!peer.is_active)
            continue;
        choice->is_peer_known |= peer.rx_bitrate > 0;
        choice->lowest_peer_rx_bitrate =
            std::min(choice->lowest_peer_rx_bitrate, peer.rx_bitrate > 0 ? peer.rx_bitrate : bwe->init_bitrate);
    }
}

}  // namespace

probing_peer* one_side_bwe_find_peer(ko_one_side_bwe* bwe, const char* jid_text)
{
    const std::span peers(bwe->peers, bwe->peer_count);
    const auto peer = std::ranges::find_if(
        peers, [&](const probing_peer& known) { return std::string_view(known.jid_text) == jid_text; });
    if (peer != peers.end())
        return &*peer;
    // Callers must expect null for a new peer once the array is full; known ones are still found.
    if (bwe->peer_count == KO_MAX_PROBING_PEERS)
        return nullptr;
    probing_peer* added = &bwe->peers[bwe->peer_count++];
    pj_strncpy_status(added->jid_text, sizeof added->jid_text, jid_text);
    return added;
}

uint32_t ko_one_side_get_hibwe_bitrate(ko_one_side_bwe* bwe, probe_link& link)
{
    first_bitrate_choice* choice = &bwe->last_choice;
    *choice = {};
    const uint32_t own = find_own_bitrate(bwe, link);
    find_peer_bitrate(bwe, choice);
    choice->bitrate = std::min(own, choice->lowest_peer_rx_bitrate);
    if (bwe->params.cap_estimated_bitrate)
        choice->bitrate = std::min(choice->bitrate, bwe->params.max_bitrate);
    // The upper limit is applied last and wins if the two contradict each other. `last_choice`
    // keeps the bitrate from before this step.
    return std::min(std::max(choice->bitrate, bwe->min_bitrate), bwe->max_bitrate);
}
