/// How many frames the audio jitter buffer should hold.

#include <algorithm>
#include <numeric>

#include <pj/log.h>

#include "jb_framelist.h"

namespace {

/// The distance within which that share of the frames came.
int32_t small_percentile(const jb_disorder& disorder, float percent)
{
    const float total =
        static_cast<float>(std::accumulate(std::begin(disorder.small), std::end(disorder.small), uint64_t{0}));
    uint64_t sum = 0;
    int32_t distance = 0;
    for (const uint32_t count : disorder.small) {
        sum += count;
        if (static_cast<float>(sum) * 100 / total >= percent)
            return distance;
        distance++;
    }
    // Reached only when no prefix gets to the percentage, for instance when it is above 100; the
    // last bucket then counts.
    return distance - 1;
}

/// The older way: counts over a time, then begins anew.
void add_to_small_histogram(pjmedia_jbuf* jbuf, int32_t seq, int32_t max_distance)
{
    jb_disorder& disorder = jbuf->disorder;
    // A start of 0 means that no period is running, so the next frame opens one.
    if (disorder.small_start == 0)
        disorder.small_start = seq;
    // The last bucket collects all larger distances. A negative difference becomes a huge size_t
    // and lands there too.
    uint32_t& bucket =
        disorder.small[std::min<size_t>(static_cast<size_t>(jbuf->list.max_seq - seq), jb_disorder::SMALL_BUCKETS - 1)];
    bucket += bucket < UINT32_MAX;

    constexpr int32_t FRAMES_BETWEEN_LOOKS = 100;
    const int32_t width = seq - disorder.small_start;
    // The period is set in seconds but measured in sequence numbers: 60 s of 20 ms frames make
    // 3000.
    const int64_t longest = int64_t{jbuf->param.disorder_hist_reset_interval} * 1000 / jbuf->ptime;
    const bool is_over = width > longest;
    if (!is_over && width % FRAMES_BETWEEN_LOOKS != 0)
        return;
    const int32_t distance = small_percentile(disorder, jbuf->param.disorder_hist_percentile);
    const int32_t bounded = std::min(max_distance, distance);
    if (!is_over) {
        // Within a period the threshold may move, but not below the floor that the previous period
        // left. Only the end of a period can lower that floor.
        disorder.threshold = std::max(bounded, disorder.floor);
        return;
    }
    disorder.threshold = disorder.floor = bounded;
    disorder.small_start = seq;
    std::ranges::fill(disorder.small, 0);
    PJ_LOG(4, jbuf->name, "audio: in jb, disorder_dist_threshold set to %d, dist from histogram %d", bounded, distance);
}

void update_target(pjmedia_jbuf* jbuf)
{
    // The cap comes last, so it wins over both estimates, and over the minimum delay contained in
    // the put target.
    jbuf->target = std::min(std::max(jb_target_of(jbuf, jbuf->param.target_disorder_algo), jb_put_target(jbuf)),
                            jbuf->limits.target_size_cap);
}

void note_targets(pjmedia_jbuf* jbuf)
{
    const int32_t from_put = jb_put_target(jbuf);
    const int32_t from_disorder = jb_target_of(jbuf, jbuf->param.target_disorder_algo);
    jb_stat_add(jbuf, JB_STAT_ESTIMATED_TARGET, jbuf->target);
    jb_stat_add(jbuf, JB_STAT_PUT_HIST_TARGET, from_put);
    // On a tie the put histogram gets the credit. Otherwise the difference is recorded as what
    // disorder added on top of it.
    if (from_put >= from_disorder) {
        jb_stat_add(jbuf, JB_STAT_TARGET_FROM_PUT_HIST, from_put);
        return;
    }
    jb_stat_add(jbuf, JB_STAT_TARGET_FROM_DISORDER, from_disorder);
    jb_stat_add(jbuf, JB_STAT_DISORDER_ADDED, from_disorder - from_put);
}

}  // namespace

void jb_disorder_reset(jb_disorder* disorder)
{
    // The assignment after this keeps the span and the settings of the histogram but not its
    // contents' age, so the buckets have to be zeroed through the span here.
    jb_hist_clear(&disorder->histogram);
    *disorder = {.histogram = disorder->histogram};
}

void jb_disorder_add(pjmedia_jbuf* jbuf, int32_t seq, int32_t max_distance)
{
    if (!jbuf->param.use_new_disorder_hist) {
        add_to_small_histogram(jbuf, seq, max_distance);
        return;
    }
    jb_histogram& histogram = jbuf->disorder.histogram;
    jb_hist_deposit(&histogram, jbuf->list.max_seq - seq);
    // With use_new_histogram_update the weights shrink in jb_disorder_update(), which runs on
    // gets, rather than with each frame that is added.
    if (!jbuf->param.use_new_histogram_update)
        jb_hist_shrink(&histogram);
    jbuf->disorder.threshold = std::min(max_distance, jb_hist_cutoff(histogram, jbuf->limits.hist_cutoff));
}

void jb_disorder_update(pjmedia_jbuf* jbuf)
{
    jb_histogram& histogram = jbuf->disorder.histogram;
    jb_hist_shrink(&histogram);
    jbuf->disorder.threshold =
        std::min(jbuf->param.max_disorder_distance, jb_hist_cutoff(histogram, jbuf->limits.hist_cutoff));
    update_target(jbuf);
}

void jb_put_hist_add(pjmedia_jbuf* jbuf, uint32_t gap_ms)
{
    // At 20 ms per frame a gap of 60 ms falls into bucket 3. If the cutoff is there too,
    // put_hist_target becomes 4 and jb_put_target() gives 5 plus the minimum delay.
    jb_hist_deposit(&jbuf->put_hist, gap_ms / jbuf->ptime);
    jb_hist_shrink(&jbuf->put_hist);
    jbuf->put_hist_target = jb_hist_cutoff(jbuf->put_hist, jbuf->limits.hist_cutoff) + 1;
    // The target must be renewed before note_targets() records it, since that statistic also feeds
    // JBUF_TARGET_AVERAGE.
    update_target(jbuf);
    note_targets(jbuf);
}

int32_t jb_disorder_target(const pjmedia_jbuf* jbuf)
{
    const int32_t threshold = jbuf->disorder.threshold;
    // The share is cut to whole frames: a threshold of 10 with ratio 0.5 and at least 2 frames
    // gives 15, while a threshold of 3 gives 5, because 1 is less than 2.
    const auto elastic = static_cast<int32_t>(static_cast<float>(threshold) * jbuf->param.min_elastic_ratio);
    return threshold + std::max(jbuf->param.min_elastic_frames, elastic);
}

int32_t jb_put_target(const pjmedia_jbuf* jbuf)
{
    return jbuf->put_hist_target + 1 + jbuf->min_delay;
}

int32_t jb_target_of(const pjmedia_jbuf* jbuf, int32_t algo)
{
    const pjmedia_jbuf_param& param = jbuf->param;
    switch (algo) {
        case JBUF_TARGET_DISORDER:
            return jb_disorder_target(jbuf);
        case JBUF_TARGET_AVERAGE: {
            // This is the mean of earlier targets, as note_targets() recorded them. Both bounds
            // are optional, and the upper one is applied last, so it wins if they cross.
            int32_t average = jbuf->stat[JB_STAT_ESTIMATED_TARGET].interval.mean;
            if (param.dtx_min_prefetch)
                average = std::max(average, jb_ms_to_frames(jbuf, param.dtx_min_prefetch));
            if (param.dtx_max_prefetch)
                average = std::min(average, jb_ms_to_frames(jbuf, param.dtx_max_prefetch));
            return average;
        }
        case JBUF_TARGET_MIN_DELAY:
            // A minimum of 50 ms with 20 ms frames rounds up to 3 frames, and one packet's worth
            // is added.
            return jb_ms_to_frames(jbuf, param.dtx_discard_min_delay) + jbuf->frames_per_packet;
        default:
            // An algorithm not listed asks for nothing, so in update_target() and goal_of() the
            // other estimate decides alone.
            return 0;
    }
}
