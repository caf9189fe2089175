/// The links of all peers, taken together.

#include "peer_losses.h"

#include <algorithm>

#include <ko/params/media_control.h>
#include <ko/stopwatch.h>
#include <pjmedia/ko_trov_mcs.h>

namespace {

using control_params = ko_media_control_params;

/// Which of the peers' losses counts.
enum loss_scheme : int32_t {
    // Compared with plr_aggregation_scheme. A value outside 1 to 3 ends in the default case, which
    // takes the loss along the worst path.
    LOSS_CENTILE = 1,
    LOSS_AVERAGE = 2,
    LOSS_UPLINK_ONLY = 3,
};

/// Of two links, one behind the other.
float combine(float first, float second)
{
    // A negative value or a NaN is no share, and then the result is 0 even if the other link is
    // known.
    const auto is_share = [](float loss) { return loss >= 0 && loss <= 1; };
    // A packet has to survive both links, so what arrives is (1 - first) * (1 - second). Links
    // that lose 0.1 and 0.2 together lose 0.1 + 0.2 - 0.02 = 0.28.
    return is_share(first) && is_share(second) ? first + second - first * second : 0;
}

// One snapshot of the session, so that all figures of a step agree. The span from get() points
// into this object and must not outlive it.
class peer_links {
public:
    peer_links(ko_trov_mcs* session, std::span<const uint16_t> pids)
    {
        ko_trov_mcs_get_stats(session, &own_);
        count_ = ko_trov_mcs_get_peer_stats(session, peers_, KO_MAX_TROV_PEERS);
        if (pids.empty())
            return;
        const auto is_missing = [pids](const trov_peer_network_stat& peer) {
            return std::ranges::find(pids, peer.pid) == pids.end();
        };
        // The kept peers move to the front in their old order and only the count shrinks: with
        // pids {7, 9}, the peers 5, 7, 9 become 7, 9 and the count 2. If no pid matches, the count
        // is 0, unlike an empty list, which keeps everyone.
        count_ = static_cast<size_t>(std::remove_if(peers_, peers_ + count_, is_missing) - peers_);
    }

    size_t count() const { return count_; }
    const ko_trov_mcs_stats& own() const { return own_; }
    std::span<const trov_peer_network_stat> get() const { return {peers_, count_}; }

    template <class Value>
    auto highest(Value value) const
    {
        // Starts from a value-initialised peer, so that a call without peers yields that value
        // instead of an error.
        auto highest = value(trov_peer_network_stat{});
        for (const trov_peer_network_stat& peer : get())
            highest = std::max(highest, value(peer));
        return highest;
    }

private:
    ko_trov_mcs_stats own_;
    trov_peer_network_stat peers_[KO_MAX_TROV_PEERS];
    size_t count_ = 0;
};

uint32_t find_bandwidth(const peer_links& links)
{
    // A negative rate is raised to 0 first, because the cast would turn it into a huge number.
    auto lowest = static_cast<uint32_t>(std::max(links.own().uplink.combined.last, 0)) / 1000;
    for (const trov_peer_network_stat& peer : links.get()) {
        // A peer without a known downlink is passed over; counted as 0 it would pull the result to
        // 0. An uplink of 2,000,000 with downlinks of 0, 1,500,000 and 600,000 gives 600.
        if (peer.downlink.last > 0)
            lowest = std::min(lowest, static_cast<uint32_t>(peer.downlink.last) / 1000);
    }
    return lowest;
}

/// The longest times of all peers; `of` tells which way's. In microseconds, after `own` milliseconds of this client.
template <class Stat>
running_stat find_longest(const peer_links& links, const running_stat& own, Stat of)
{
    running_stat longest;
    longest.count = links.highest([of](const auto& peer) { return of(peer).count; });
    // Each field is searched by itself, so the results may stem from different peers. With 40 ms
    // of its own and peers at 30 and 70 ms, a field becomes (40 + 70) * 1000 = 110,000.
    const auto find = [&](int32_t running_stat::*field) {
        return (own.*field + links.highest([&](const auto& peer) { return of(peer).*field; })) * 1000;
    };
    longest.max = find(&running_stat::max);
    longest.min = find(&running_stat::min);
    longest.last = find(&running_stat::last);
    longest.mean = find(&running_stat::mean);
    longest.float_mean = static_cast<float>(longest.mean);
    return longest;
}

/// What was measured from here to each peer.
void take_measured(const peer_links& links, sfu_peer_stats* out)
{
    // The empty running_stat adds no time of this client's own, since these times already reach
    // from here to the peer.
    out->rtt = find_longest(links, {}, [](const auto& peer) -> const running_stat& { return peer.e2e_rtt.all; });
    // Only this variant fills the two averages of the time; with take_both_ways they keep the 0
    // from the reset.
    out->rtt_average = links.highest([](const auto& peer) { return peer.e2e_rtt.average; }) * 1000;
    out->min_rtt_average = links.highest([](const auto& peer) { return peer.e2e_rtt.min_average; }) * 1000;
    // e2e_loss counts in millionths, so 50,000 becomes 0.05; its average is a share already.
    out->tx_loss = static_cast<float>(links.highest([](const auto& peer) { return peer.e2e_loss.last; })) / 1e6f;
    out->tx_loss_average = links.highest([](const auto& peer) { return peer.e2e_loss_average; });
}

/// The way to the server and the worst one behind it.
void take_both_ways(const peer_links& links, sfu_peer_stats* out)
{
    const ko_trov_mcs_stats& own = links.own();
    out->rtt = find_longest(links, own.rtt.all, [](const auto& peer) -> const running_stat& { return peer.rtt.all; });
    out->tx_loss = combine(own.uplink.loss, links.highest([](const auto& peer) { return peer.downlink_loss; }));
    out->tx_loss_average =
        combine(own.uplink.loss_average, links.highest([](const auto& peer) { return peer.downlink_loss_average; }));
}

void combine_peer_stats(const peer_links& links, bool are_measured, sfu_peer_stats* out)
{
    *out = {};
    out->bandwidth_kbps = find_bandwidth(links);
    out->combined_loss =
        combine(links.own().downlink.loss, links.highest([](const auto& peer) { return peer.downlink_loss; }));
    if (are_measured)
        take_measured(links, out);
    else
        take_both_ways(links, out);
}

// ---- one loss for all ----

/// That many percent of the peers lose no more.
void take_centile(const peer_links& links, const control_params& params, sfu_loss_memory* memory)
{
    // Until the interval is over the old loss stays in memory and is handed out again. A stopwatch
    // that never ran lets the first calculation through.
    if (ko_stopwatch_is_running(memory->since) &&
        ko_stopwatch_elapsed_ms(memory->since) < params.centile_plr_update_interval_ms)
        return;
    // Leaves the stopwatch alone, so the next call tries again at once, and keeps count() - 1
    // below from wrapping.
    if (links.count() == 0)
        return;
    memory->since = {};
    ko_stopwatch_start(&memory->since);
    // The rank in rising order, rounded down: 10 peers at centile 75 give 9 * 75 / 100 = 6, the
    // seventh lowest loss. The limit of 100 keeps the index inside the list.
    const size_t index = (links.count() - 1) * std::min(params.peer_dl_plr_centile, 100U) / 100;
    const auto pick = [&](auto value) {
        float values[KO_MAX_TROV_PEERS];
        const auto end = std::ranges::transform(links.get(), values, value).out;
        // Puts just the value of this rank in its place, without sorting the rest. The two picks
        // are independent and may come from different peers.
        std::nth_element(values, values + index, end);
        return values[index];
    };
    memory->loss = pick([](const auto& peer) { return static_cast<float>(peer.e2e_loss.last) / 1e6f; });
    memory->loss_average = pick([](const auto& peer) { return peer.e2e_loss_average; });
}

void take_average(const peer_links& links, sfu_loss_memory* memory)
{
    // Avoids a division by 0; the last result stays.
    if (links.count() == 0)
        return;
    float loss = 0;
    float average = 0;
    for (const trov_peer_network_stat& peer : links.get()) {
        loss += static_cast<float>(peer.e2e_loss.last) / 1e6f;
        average += peer.e2e_loss_average;
    }
    const auto count = static_cast<float>(links.count());
    memory->loss = loss / count;
    memory->loss_average = average / count;
}

}  // namespace

// The memory has to outlive the call, since a scheme may leave it untouched and its old loss is
// then reported again.
void ko_trov_sfu_aggregate_peer_loss(ko_trov_mcs* session, const control_params& params, std::span<const uint16_t> pids,
                                     sfu_loss_memory* memory, sfu_peer_stats* out)
{
    const peer_links links(session, pids);
    // Has to come before the switch, whose default case reads the tx_loss filled in here.
    combine_peer_stats(links, params.use_real_e2e_peer_stats, out);
    switch (params.plr_aggregation_scheme) {
        case LOSS_CENTILE:
            take_centile(links, params, memory);
            break;
        case LOSS_AVERAGE:
            take_average(links, memory);
            break;
        case LOSS_UPLINK_ONLY:
            memory->loss = links.own().uplink.loss;
            memory->loss_average = links.own().uplink.loss_average;
            break;
        default:
            memory->loss = out->tx_loss;
            memory->loss_average = out->tx_loss_average;
            break;
    }
    out->loss = memory->loss;
    out->loss_average = memory->loss_average;
}
