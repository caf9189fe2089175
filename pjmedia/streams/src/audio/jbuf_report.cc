/// What the audio jitter buffer tells: the packets that it misses, its state, and a summary.

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/sample_file.h>

#include "jb_framelist.h"
#include "seq_num_diff.h"

namespace {

// ---- missing packets ----

bool is_missing(const jb_slot& slot, const jb_nack_query& query)
{
    // A frame rebuilt from error correction sits in a normal slot without the regular bit. Whether
    // it counts as a gap is up to the query, so the same list can show different gaps to different
    // callers.
    switch (slot.type) {
        case JB_SLOT_NORMAL:
            return query.fec_is_missing && !(slot.frame.bit_info & PJMEDIA_AUDIO_FRAME_REGULAR);
        case JB_SLOT_DISCARDED:
            return query.discarded_is_missing;
        default:
            return true;
    }
}

/// The index from which gaps are worth asking for, and weren't asked for yet. None: there is nothing behind it.
std::optional<int32_t> find_start(const pjmedia_jbuf* jbuf, uint32_t rtt_us)
{
    const jb_framelist& list = jbuf->list;
    // Frames that are played within one round trip are skipped, as an answer would come too late.
    // With 20 ms frames and a round trip of 90000 us the index is 90000 / 20000 = 4, so slots 0 to
    // 3 are left alone. `ptime` must not be 0.
    auto index = static_cast<int32_t>(rtt_us / (jbuf->ptime * 1000));
    // Only a positive difference is added, so the cursor of the last call can move the start
    // forward, never back into the frames that the round trip rules out.
    if (index < list.size && jbuf->nack_cursor >= 0)
        index += std::max(
            seq_num_diff(static_cast<uint32_t>(list.origin + index), static_cast<uint32_t>(jbuf->nack_cursor)), 0);
    return index < list.size ? std::optional(index) : std::nullopt;
}

/// The packet before a gap of so many frames, which ends at `index`: to judge by how many frames the next packet has.
/// After a silence frames are missing that were never sent.
std::optional<uint16_t> guess_packet_before(const pjmedia_jbuf* jbuf, int32_t index, int32_t gap)
{
    // Used when the walk has no numbered frame in front of the gap. `index` must be a slot in use,
    // the one right behind the gap.
    const jb_framelist& list = jbuf->list;
    const uint16_t next = list.at(index).frame.rtp_seq;
    int32_t frames = 0;
    // Frames of one packet share its RTP number, so the run of equal numbers tells how many frames
    // a packet carries.
    while (index + frames < list.size && list.at(index + frames).type == JB_SLOT_NORMAL &&
           list.at(index + frames).frame.rtp_seq == next)
        frames++;
    // The slot behind the gap was discarded and may have no number, so there is nothing to reckon
    // from. This also keeps the division below from dividing by 0.
    if (frames == 0)
        return {};
    // The gap is divided by the frames of a packet, rounded up. With a gap of 5, 2 frames in each
    // packet and `next` 50, that is 3 packets: the guess is 50 - 3 - 1 = 46, and 47 to 49 are
    // missing.
    const auto guess = static_cast<uint16_t>(next - (gap + frames - 1) / frames - 1);
    // A guess older than the packet played last is replaced by that packet, so nothing from before
    // it is asked for. The signed 16-bit difference holds across the wrap: 65535 against 2 gives
    // -3.
    const bool is_played = jbuf->has_played && static_cast<int16_t>(guess - jbuf->last_rtp_seq) < 0;
    return is_played ? jbuf->last_rtp_seq : guess;
}

/// Walks over the frames, from gap to gap.
class gap_walk {
public:
    gap_walk(const pjmedia_jbuf* jbuf, const jb_nack_query& query, int32_t start)
        : jbuf_(jbuf), list_(jbuf->list), query_(query), index_(start), cursor_(start)
    {
        // Read once, so that one walk judges the age of all gaps by the same moment.
        now_ = pj_now();
    }

    /// The numbers before and behind the next gap. False when no gap is left that counts.
    bool next(uint16_t* before, uint16_t* behind)
    {
        // After a gap was handed out, `index_` still stands on the frame behind it. This loop
        // passes that frame first, which makes it the one before the next gap.
        while (index_ < list_.size && !is_missing(list_.at(index_), query_))
            pass_frame();
        const int32_t start = index_;
        while (index_ < list_.size && is_missing(list_.at(index_), query_))
            index_++;
        // A gap at the end of the list has no packet behind it that shows where it ends. A young
        // gap stops the walk too, even if there are others behind it: the cursor must not go past
        // a gap that is still to be asked for.
        if (index_ == list_.size || is_young(list_.at(index_)))
            return false;
        // Empty when the walk began inside a gap, or when the slot in front of it was discarded.
        if (!before_)
            before_ = guess_packet_before(jbuf_, index_, index_ - start);
        // Without a number in front the gap can't be listed. The cursor stays before it, so a
        // later call tries again.
        if (!before_)
            return false;
        *before = *before_;
        *behind = list_.at(index_).frame.rtp_seq;
        // On false the two numbers are already written, but the caller must not use them.
        return is_plausible(*before, start, *behind);
    }
    /// Up to where everything is dealt with.
    int32_t cursor() const { return cursor_; }

private:
    void pass_frame()
    {
        const jb_slot& slot = list_.at(index_);
        // What was left out may never have come, and has no number then.
        before_ = slot.type == JB_SLOT_NORMAL ? std::optional(slot.frame.rtp_seq) : std::nullopt;
        // The cursor stays on the passed frame, not behind it. The next walk can begin there, pass
        // it again and so know the number before the following gap without a guess.
        cursor_ = index_++;
    }
    // The arrival is that of the frame behind the gap, since a missing one has none: the gap is
    // known from then on.
    bool is_young(const jb_slot& slot) const { return pj_elapsed_msec(&slot.arrival, &now_) < query_.min_age_ms; }
    bool is_plausible(uint16_t before, int32_t start, uint16_t behind)
    {
        // The difference is taken in 16 bits, so numbers in the wrong order become huge: 105
        // before and 103 behind give 65533. Equal numbers give 65535. With 100 before, 111 behind
        // is still accepted (10 lost) and 112 is not. This also bounds the loop of the caller,
        // which ends only when it meets `behind` or has no room.
        constexpr uint16_t MOST_LOST = 10;
        if (static_cast<uint16_t>(behind - before - 1) <= MOST_LOST)
            return true;
        PJ_LOG(4, jbuf_->name, "build_audio_nack_seqs(): %u (%u) and %u (%u) packets reordered", before,
               static_cast<uint16_t>(list_.origin - 1 + start), behind, static_cast<uint16_t>(list_.origin + index_));
        // The gap is given up: with the cursor behind it, the next call doesn't stumble over it
        // again. The present walk ends here all the same.
        cursor_ = index_;
        return false;
    }

    const pjmedia_jbuf* jbuf_;
    const jb_framelist& list_;
    const jb_nack_query& query_;
    int32_t index_;
    int32_t cursor_;
    std::optional<uint16_t> before_;
    pj_timestamp now_;
};

// ---- statistics ----

int32_t deviation(const running_stat& stat)
{
    // The root of the mean square, cut to a whole number: 90 gathered over 10 samples gives 3.
    // Without samples it is 0, which avoids a division by 0.
    return stat.count > 0 ? static_cast<int32_t>(std::sqrt(stat.variance_accumulator / stat.count)) : 0;
}

pjmedia_jbuf_state::figures figures_of(const running_stat& stat)
{
    return {.mean = stat.mean, .min = stat.min, .max = stat.max, .last = stat.last, .dev = deviation(stat)};
}

pjmedia_jbuf_state::decision decision_of(const running_stat& target, const running_stat& delay)
{
    // The number of decisions is taken from the target's samples; the count of the delay's isn't
    // looked at.
    return {.gets = target.count,
            .avg_delay = delay.mean,
            .max_delay = delay.max,
            .avg_target = target.mean,
            .max_target = target.max};
}

void log_cutoffs(pjmedia_jbuf* jbuf)
{
    constexpr uint32_t INTERVAL_MS = 5000;
    const pj_timestamp now = pj_now();
    // There is no timer behind this. It runs when the state is queried, so lines are at least 5
    // seconds apart, and further when queries are rarer.
    if (pj_elapsed_msec(&jbuf->last_cutoff_log, &now) < INTERVAL_MS)
        return;
    jbuf->last_cutoff_log = now;
    const jb_histogram& histogram = jbuf->put_hist;
    PJ_LOG(4, jbuf->name, "prob_hist cutoffs (50%%/95%%/99%%/100%%): put: %d/%d/%d/%d",
           jb_hist_upper_cutoff(histogram, 50), jb_hist_upper_cutoff(histogram, 95),
           jb_hist_upper_cutoff(histogram, 99), jb_hist_upper_cutoff(histogram, 100));
}

void log_summary(const pjmedia_jbuf* jbuf)
{
    const jb_counters& counters = jbuf->counters;
    // Reads the interval figures, which begin anew with pjmedia_jbuf_reset_stat(), not the totals
    // of the call.
    const auto of = [jbuf](jb_stat stat) -> const running_stat& { return jbuf->stat[stat].interval; };
    const running_stat& target = of(JB_STAT_ESTIMATED_TARGET);
    const running_stat& disorder = of(JB_STAT_DISORDER_TARGET);
    const running_stat& delay = of(JB_STAT_DELAY);
    const running_stat& uniform = of(JB_STAT_DELAY_UNIFORM);
    const running_stat& residence = of(JB_STAT_DELAY_TS);
    const running_stat& burst = of(JB_STAT_BURST);
    const auto ms = static_cast<int32_t>(jbuf->ptime);
    // The arguments must keep the order and types of the format. Targets are kept in frames and
    // multiplied by the frame time here: 4 frames of 20 ms show as 80. Their deviation was cut to
    // whole frames before that. Delays are printed as they are stored.
    PJ_LOG(3, jbuf->name,
           "JB summary (PJMedia):\n"
           "  Config: prefetch (init/min/max)=%d/%d/%d max_frames=%zu frame_size=%u ms\n"
           "  size=%d/eff=%d prefetch=%d level=%d target=%d\n"
           "  Estimated target size (min/max/avg/dev)=%d/%d/%d/%d ms\n"
           "  min target size from disorder (min/max/avg/dev)=%d/%d/%d/%d ms\n"
           "  delay (min/max/avg/dev)=%d/%d/%d/%d ms\n"
           "  delay_uniform (min/max/avg/dev)=%d/%d/%d/%d ms\n"
           "  delay_ts (min/max/avg/dev)=%d/%d/%d/%d ms\n"
           "  burst (min/max/avg/dev)=%d/%d/%d/%d frames\n"
           "  lost=%u discard=%u shrink=%u empty=%u voice=%u gets=%u puts=%u\n"
           "  total_empty_periods %u, empty_period (1x/2x/4x/8x)=%u/%u/%u/%u\n"
           "  reset (partial/full)=%u/%u\n"
           "  jb_get_from_put_hist: %d\n"
           "  jb_delay_from_put_hist: (avg/max)= %d/%d\n"
           "  jb_target_size_from_put_hist: (avg/max)= %d/%d\n"
           "  jb_put_hist_target_size: (avg/max)= %d/%d\n"
           "  jb_get_from_disorder_hist: %d\n"
           "  jb_delay_from_disorder_hist: (avg/max)= %d/%d\n"
           "  jb_target_size_from_disorder_hist: (avg/max)= %d/%d\n"
           "  jb_target_size_added_from_disorder_hist: (avg/max)= %d/%d",
           jbuf->limits.init_prefetch, jbuf->limits.min_prefetch, jbuf->limits.max_prefetch, jbuf->list.slots.size(),
           jbuf->ptime, jbuf->list.size, jbuf->list.eff_size(), jbuf->prefetch, jbuf->bursts.eff_level, jbuf->target,
           target.min * ms, target.max * ms, target.mean * ms, deviation(target) * ms, disorder.min * ms,
           disorder.max * ms, disorder.mean * ms, deviation(disorder) * ms, delay.min, delay.max, delay.mean,
           deviation(delay), uniform.min, uniform.max, uniform.mean, deviation(uniform), residence.min, residence.max,
           residence.mean, deviation(residence), burst.min, burst.max, burst.mean, deviation(burst), counters.lost,
           counters.discard, counters.shrink_discard, counters.empty, counters.voice, counters.gets, counters.puts,
           counters.total_empty_periods, counters.empty_periods_1x, counters.empty_periods_2x,
           counters.empty_periods_4x, counters.empty_periods_8x, counters.resets_partial, counters.resets_full,
           of(JB_STAT_TARGET_FROM_PUT_HIST).count, of(JB_STAT_DELAY_FROM_PUT_HIST).mean,
           of(JB_STAT_DELAY_FROM_PUT_HIST).max, of(JB_STAT_TARGET_FROM_PUT_HIST).mean,
           of(JB_STAT_TARGET_FROM_PUT_HIST).max, of(JB_STAT_PUT_HIST_TARGET).mean, of(JB_STAT_PUT_HIST_TARGET).max,
           of(JB_STAT_TARGET_FROM_DISORDER).count, of(JB_STAT_DELAY_FROM_DISORDER).mean,
           of(JB_STAT_DELAY_FROM_DISORDER).max, of(JB_STAT_TARGET_FROM_DISORDER).mean,
           of(JB_STAT_TARGET_FROM_DISORDER).max, of(JB_STAT_DISORDER_ADDED).mean, of(JB_STAT_DISORDER_ADDED).max);
}

}  // namespace

// Finds the start, lets gap_walk go from gap to gap, and writes the numbers strictly between the
// two packets around each. The cursor left in the buffer is what keeps a later call from listing
// the same gaps.
size_t build_audio_nack_seqs(pjmedia_jbuf* jbuf, const jb_nack_query& query, std::span<uint16_t> out)
{
    const std::optional<int32_t> start = find_start(jbuf, query.rtt_us);
    if (!start) {
        // Nothing lies behind the start, so the old cursor is dropped and the next call goes by
        // the round trip alone.
        jbuf->nack_cursor = -1;
        return 0;
    }
    gap_walk walk(jbuf, query, *start);
    size_t count = 0;
    uint16_t before = 0, behind = 0;
    while (count < out.size() && walk.next(&before, &behind)) {
        // The counter wraps like RTP numbers do: between 65534 and 1 it lists 65535 and 0.
        // Neighbouring numbers list nothing.
        for (uint16_t seq = before + 1; seq != behind && count < out.size(); seq++)
            out[count++] = seq;
    }
    // Kept as a frame number and not as an index, because indexes shift when frames are played and
    // `origin` moves on.
    jbuf->nack_cursor = jbuf->list.origin + walk.cursor();
    return count;
}

void pjmedia_jbuf_query_state(pjmedia_jbuf* jbuf, pjmedia_jbuf_state* out)
{
    // A query is thus not free of effects: it may write a log line and move the time of the last
    // one. A run of empty gets that still goes on isn't in the periods below.
    log_cutoffs(jbuf);
    const jb_counters& counters = jbuf->counters;
    const auto of = [jbuf](jb_stat stat) -> const running_stat& { return jbuf->stat[stat].interval; };
    *out = {
        .frame_size = static_cast<int32_t>(jbuf->list.frame_size),
        .min_prefetch = jbuf->limits.min_prefetch,
        .max_prefetch = jbuf->limits.max_prefetch,
        .prefetch = jbuf->prefetch,
        .burst = jbuf->bursts.eff_level,
        .size = jbuf->list.eff_size(),
        .target = jbuf->target,
        .min_delay = jbuf->min_delay,
        .delay = figures_of(of(JB_STAT_DELAY)),
        .delay_uniform = figures_of(of(JB_STAT_DELAY_UNIFORM)),
        .burst_level = figures_of(of(JB_STAT_BURST)),
        .estimated_target = figures_of(of(JB_STAT_ESTIMATED_TARGET)),
        .disorder_target = figures_of(of(JB_STAT_DISORDER_TARGET)),
        .lost = counters.lost,
        .discard = counters.discard,
        .shrink_discard = counters.shrink_discard,
        .empty = counters.empty,
        .voice = counters.voice,
        .gets = counters.gets,
        .puts = counters.puts,
        .total_empty_periods = counters.total_empty_periods,
        .empty_periods_1x = counters.empty_periods_1x,
        .empty_periods_2x = counters.empty_periods_2x,
        .empty_periods_4x = counters.empty_periods_4x,
        .empty_periods_8x = counters.empty_periods_8x,
        .resets_partial = counters.resets_partial,
        .resets_full = counters.resets_full,
        .from_put_hist = decision_of(of(JB_STAT_TARGET_FROM_PUT_HIST), of(JB_STAT_DELAY_FROM_PUT_HIST)),
        .from_disorder_hist = decision_of(of(JB_STAT_TARGET_FROM_DISORDER), of(JB_STAT_DELAY_FROM_DISORDER)),
        .avg_disorder_added = of(JB_STAT_DISORDER_ADDED).mean,
        .max_disorder_added = of(JB_STAT_DISORDER_ADDED).max,
        .avg_put_hist_target = of(JB_STAT_PUT_HIST_TARGET).mean,
        .max_put_hist_target = of(JB_STAT_PUT_HIST_TARGET).max,
    };
}

void pjmedia_jbuf_reset_stat(pjmedia_jbuf* jbuf)
{
    // Must come before the clearing, or the summary would show zeros.
    log_summary(jbuf);
    // Only the interval part is cleared. The total goes on, as the delay log hangs on it.
    // `empty_run` stays as well, so a run under way is counted in the new interval when it ends.
    for (pjmedia_interval_stat& stat : jbuf->stat)
        stat.interval = {};
    jbuf->counters = {};
}

void pjmedia_jbuf_final_summary(pjmedia_jbuf* jbuf)
{
    // Otherwise a call that ends without frames would lack its last empty period in the summary.
    jb_close_empty_run(jbuf);
    log_summary(jbuf);
}

void jb_close_empty_run(pjmedia_jbuf* jbuf)
{
    jb_counters& counters = jbuf->counters;
    // Taking the run and setting it to 0 in one step makes a second call harmless: it finds 0 and
    // counts nothing.
    const uint32_t run = std::exchange(jbuf->empty_run, 0);
    if (run == 0)
        return;
    counters.total_empty_periods++;
    // Each run falls into one class by its length in gets: 1, 2 to 3, 4 to 7, or 8 and more. A run
    // of 5 counts as 4x.
    uint32_t& periods = run > 7   ? counters.empty_periods_8x
                        : run > 3 ? counters.empty_periods_4x
                        : run > 1 ? counters.empty_periods_2x
                                  : counters.empty_periods_1x;
    periods++;
}

pj_status_t pjmedia_jbuf_open_delay_log(pjmedia_jbuf* jbuf, const char* directory, pj_timestamp begun)
{
    // The file belongs to the total and not to the interval, so that resetting the statistics
    // doesn't cut it off.
    return sample_file_open(&jbuf->stat[JB_STAT_DELAY].total, directory, kSamplesOfPlayoutDelay, begun);
}

void pjmedia_jbuf_close_delay_log(pjmedia_jbuf* jbuf)
{
    sample_file_close(&jbuf->stat[JB_STAT_DELAY].total);
}
