/// Whether the losses of a stream are random or come in bursts.

#include "loss_windows.h"

#include <algorithm>
#include <cmath>

#include <pj/log.h>
#include <pj/running_stat.h>

#include "measures.h"

namespace {

// Cuts the stream's sequence numbers into windows and judges for each finished one whether its
// losses are scattered or clustered. Packet states lie in two buckets that move along with the
// stream, and the caller must enter a packet there before it asks for a judgement. A window is
// judged once the stream is well past it, by the gaps between losses or by the size of clusters;
// then its time is booked and the next window starts. Between judgements the last verdict is
// returned.
constexpr char SENDER[] = "ko_pk_loss_recovery_helper";
// There are 64 buckets in the whole range of numbers. Bucket arithmetic is done modulo this, so
// bucket 0 follows bucket 63.
constexpr uint32_t BUCKETS = 65'536 / packet_states::BUCKET_SIZE;

void start_window(loss_windows* windows, const ko_random_loss_config& config, uint32_t first)
{
    // The first windows may have another length, so that a verdict needn't wait for a full one.
    // `count` also rises for windows that are given up after a gap.
    const int32_t length = windows->count < config.init_eval_size ? config.init_win_size : config.win_size;
    // No window may be longer than the 2,048 states that are kept.
    const auto span = static_cast<uint32_t>(std::clamp<int32_t>(length, 1, 2 * packet_states::BUCKET_SIZE));
    // A window doesn't wrap. One of 1,000 that would start at 65,000 starts at 0 instead, and the
    // numbers up to 65,535 go unjudged.
    if (first + span > 65'536)
        first = 0;
    windows->is_started = true;
    windows->first = static_cast<uint16_t>(first);
    windows->last = static_cast<uint16_t>(first + span - 1);
    windows->passed_at = {};
    windows->count++;
}

/// The stream is so far behind the window, or has been for so long, that what is still missing won't come.
bool is_due(loss_windows* windows, const ko_random_loss_config& config, uint16_t seq, const pj_timestamp& now)
{
    // The signed 16-bit difference is right across the wrap: number 5 is 11 beyond 65,530.
    const auto beyond = static_cast<int16_t>(seq - windows->last);
    // `passed_at` has to be tested first, because ms_since gives its largest value for a zero time
    // and the window would be due at once.
    if (beyond > config.win_size || (windows->passed_at.u64 && ms_since(windows->passed_at, now) > config.wait_time_ms))
        return true;
    if (beyond > 0 && windows->passed_at.u64 == 0)
        windows->passed_at = now;
    return false;
}

/// How the losses of a window lie.
struct loss_pattern {
    int32_t losses = 0;
    int32_t gap_sum = 0;
    running_stat gaps;  ///< packets between two losses
};

// Whatever isn't PACKET_CAME is a loss here, since a packet that was resent or rebuilt was lost
// the first time. For came, lost, came, came, lost, lost there are 3 losses with gaps of 2 and 0;
// the run before the first loss is no gap. Both ends of the window must be tracked, or find gives
// null.
loss_pattern measure(const loss_windows& windows, const packet_states& packets)
{
    loss_pattern pattern;
    int32_t run = 0;
    // The counter is wider than the numbers, so that the loop ends for a window whose last number
    // is 65,535.
    for (uint32_t seq = windows.first; seq <= windows.last; seq++) {
        if (*packets.find(static_cast<uint16_t>(seq)) == PACKET_CAME) {
            run++;
            continue;
        }
        if (pattern.losses++ > 0) {
            running_stat_add(&pattern.gaps, run);
            pattern.gap_sum += run;
        }
        run = 0;
    }
    return pattern;
}

// A loss joins the cluster before it if no more than `distance` packets came between them. Came,
// lost, came, came, lost, lost with a distance of 1 makes 2 clusters.
int32_t count_clusters(const loss_windows& windows, const packet_states& packets, float distance)
{
    int32_t clusters = 0;
    int32_t run = 0;
    for (uint32_t seq = windows.first; seq <= windows.last; seq++) {
        if (*packets.find(static_cast<uint16_t>(seq)) == PACKET_CAME) {
            run++;
            continue;
        }
        if (clusters == 0 || static_cast<float>(run) > distance)
            clusters++;
        run = 0;
    }
    return clusters;
}

const char* name_of(plrh_loss_class verdict)
{
    return verdict == PLRH_LOSS_RANDOM ? "Random" : "Bursty";
}

/// Random losses have gaps of known mean and variance.
plrh_loss_class judge_gaps(const loss_pattern& pattern, const ko_random_loss_config& config, float loss)
{
    // These are the values of a geometric distribution: a loss of 0.1 gives a mean of 10 and a
    // variance of 90.
    const float expected_mean = 1 / loss;
    const float expected_variance = (1 - loss) / (loss * loss);
    const float mean = static_cast<float>(pattern.gap_sum) / static_cast<float>(pattern.losses);
    const float variance =
        pattern.gaps.count ? static_cast<float>(pattern.gaps.variance_accumulator / pattern.gaps.count) : 0;
    // The tolerances are shares of the expected values: 0.5 accepts a mean between 5 and 15 where
    // 10 is expected.
    const bool is_random = config.max_delta_mean * expected_mean >= std::abs(mean - expected_mean) &&
                           config.max_delta_var * expected_variance >= std::abs(variance - expected_variance);
    const plrh_loss_class verdict = is_random ? PLRH_LOSS_RANDOM : PLRH_LOSS_BURSTY;
    PJ_LOG(3, SENDER,
           "PLR: %.2f%%, Dist b/w losses (actual/expected: Mean: %.2f/%.2f, Var: %.2f/%.2f). Classification: %s",
           loss * 100, mean, expected_mean, variance, expected_variance, name_of(verdict));
    return verdict;
}

/// Random losses stand alone, or nearly so.
plrh_loss_class judge_clusters(const loss_windows& windows, const packet_states& packets,
                               const ko_random_loss_config& config, int32_t losses, float loss)
{
    // The rarer the losses, the further apart they may lie and still form a cluster: a factor of
    // 0.5 gives a distance of 5 at a loss of 0.1, and 50 at 0.01.
    const int32_t clusters = count_clusters(windows, packets, config.cz_params.dist_adj_factor / loss);
    // judge has already returned if there were no losses, so there is at least one cluster to
    // divide by.
    const float size = static_cast<float>(losses) / static_cast<float>(clusters);
    const plrh_loss_class verdict = size <= config.cz_params.rand_cluster_size ? PLRH_LOSS_RANDOM : PLRH_LOSS_BURSTY;
    PJ_LOG(3, SENDER, "PLR: %.2f%%, Num clusters %d, Ave cluster size: %.2f. Classification: %s", loss * 100, clusters,
           size, name_of(verdict));
    return verdict;
}

plrh_loss_class judge(const loss_windows& windows, const packet_states& packets, const ko_random_loss_config& config)
{
    if (config.algo != 0 && config.algo != 1) {
        PJ_LOG(1, SENDER, "Unknown rand detector algo %d", config.algo);
        return PLRH_LOSS_UNKNOWN;
    }
    const loss_pattern pattern = measure(windows, packets);
    const float loss = static_cast<float>(pattern.losses) / static_cast<float>(windows.last - windows.first + 1);
    // Too few losses say nothing about their pattern, so the earlier verdict stays. This also
    // keeps a loss of zero from the divisions that follow.
    if (pattern.losses == 0 || loss < config.min_plr)
        return windows.verdict;
    return config.algo == 0 ? judge_gaps(pattern, config, loss)
                            : judge_clusters(windows, packets, config, pattern.losses, loss);
}

// Books the time since the last judgement under the new verdict. It compares with the verdict in
// `windows`, so it must run before that is replaced.
void account(const loss_windows& windows, plrh_loss_class verdict, const pj_timestamp& now, plrh_stats* stats)
{
    const bool is_first = windows.judged_at.u64 == 0;
    stats->class_ms[verdict] += is_first ? 0 : ms_since(windows.judged_at, now);
    if (is_first)
        return;
    if (verdict != windows.verdict) {
        stats->class_entries[verdict]++;
        stats->class_changes[windows.verdict][verdict]++;
    } else if (stats->class_entries[verdict] == 0) {
        stats->class_entries[verdict] = 1;
    }
}

}  // namespace

const packet_state* packet_states::find(uint16_t seq) const
{
    // 0 is the newest bucket and 1 the one before it, also across the wrap: with bucket 0 the
    // newest, bucket 63 has age 1.
    const uint32_t age = (newest_bucket - seq / BUCKET_SIZE) % BUCKETS;
    return is_started && age <= 1 ? &states[seq % std::size(states)] : nullptr;
}

packet_state* packet_states::find_or_add(uint16_t seq)
{
    const uint32_t bucket = seq / BUCKET_SIZE;
    const uint32_t ahead = (bucket - newest_bucket) % BUCKETS;
    // Up to half the circle ahead counts as newer, the rest as older. With bucket 5 the newest, 6
    // to 37 are newer, and a packet from bucket 4 changes nothing here.
    if (!is_started || (ahead != 0 && ahead <= BUCKETS / 2)) {
        // The next bucket takes the place of the older one; after a gap nothing is left of either.
        const bool is_next = is_started && ahead == 1;
        packet_state* const begin = is_next ? &states[bucket % 2 * BUCKET_SIZE] : states;
        std::fill(begin, begin + (is_next ? BUCKET_SIZE : std::size(states)), PACKET_MISSING);
        newest_bucket = bucket;
        is_started = true;
    }
    return const_cast<packet_state*>(find(seq));
}

plrh_loss_class plrh_detect_random_loss(loss_windows* windows, const packet_states& packets,
                                        const ko_random_loss_config& config, uint16_t seq, const pj_timestamp& now,
                                        plrh_stats* stats)
{
    if (!windows->is_started) {
        // A stream first seen at a low number is taken to have begun at 0, so the numbers before
        // it count as lost if they don't come.
        start_window(windows, config, seq < 15 ? 0 : seq);
        return PLRH_LOSS_UNKNOWN;
    }
    if (!is_due(windows, config, seq, now))
        return windows->verdict;
    // Both ends being tracked means that all between them is too, which measure and count_clusters
    // rely on.
    if (!packets.find(windows->first) || !packets.find(windows->last)) {
        PJ_LOG(2, SENDER, "Seq num %d has big gap compared to tracked buckets. Resetting stats", windows->first);
        start_window(windows, config, seq);
        return PLRH_LOSS_UNKNOWN;
    }
    const plrh_loss_class verdict = judge(*windows, packets, config);
    account(*windows, verdict, now, stats);
    windows->judged_at = now;
    windows->verdict = verdict;
    // The unsigned sum gives 65,536 after 65,535, and start_window turns that into 0.
    start_window(windows, config, windows->last + 1u);
    return verdict;
}
