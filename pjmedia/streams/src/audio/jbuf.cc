/// The audio jitter buffer.

#include "jbuf.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

#include "jb_framelist.h"
#include "seq_num_diff.h"

namespace {

// ---- making it ----

bool make_frames(pjmedia_jbuf* jbuf, pj_pool_t* pool, size_t count, size_t frame_size)
{
    void* slots = pj_pool_calloc(pool, count, sizeof(jb_slot));
    void* content = pj_pool_calloc(pool, count, frame_size);
    void* put_buckets = pj_pool_calloc(pool, count, sizeof(uint32_t));
    void* disorder_buckets = pj_pool_calloc(pool, count, sizeof(uint32_t));
    // The buffer is changed only after all four allocations have succeeded. Both histograms get
    // one bucket per slot, so that a distance or gap can be as long as the buffer.
    if (!slots || !content || !put_buckets || !disorder_buckets)
        return false;
    jbuf->list.slots = {static_cast<jb_slot*>(slots), count};
    jbuf->list.content = static_cast<uint8_t*>(content);
    jbuf->list.frame_size = frame_size;
    jbuf->put_hist.buckets = {static_cast<uint32_t*>(put_buckets), count};
    jbuf->disorder.histogram.buckets = {static_cast<uint32_t*>(disorder_buckets), count};
    // This stays the upper bound for later changes of the frame time, as the arrays are never
    // allocated again.
    jbuf->most_frames = static_cast<int32_t>(count);
    return true;
}

/// Only the first ones of those that there is memory for.
void use_frames(pjmedia_jbuf* jbuf, size_t count)
{
    // The data pointers stay at the start of the arrays, so a later call may enlarge the spans
    // again. The caller must keep count within most_frames.
    jbuf->list.slots = {jbuf->list.slots.data(), count};
    for (jb_histogram* histogram : {&jbuf->put_hist, &jbuf->disorder.histogram})
        histogram->buckets = {histogram->buckets.data(), count};
}

/// What the settings leave to the buffer.
void set_own_sizes(pjmedia_jbuf* jbuf)
{
    const int32_t capacity = jbuf->list.capacity();
    // With 50 slots of 20 ms this gives a largest prefetch and target cap of 40, a prefetch of 5
    // and a max_burst of 50, the larger of one second's frames and 37.
    jbuf->limits.max_prefetch = jbuf->limits.target_size_cap = capacity * 4 / 5;
    jbuf->prefetch = std::min(5, capacity * 4 / 5);
    jbuf->limits.max_burst = std::max(static_cast<int32_t>(1000 / jbuf->ptime), capacity * 3 / 4);
}

template <class T, class U>
void set_unless_0(T* value, U wanted)
{
    // A setting of 0 means that the value already there stays, be it a default or one from
    // set_own_sizes().
    if (wanted != 0)
        *value = static_cast<T>(wanted);
}

void set_histograms(pjmedia_jbuf* jbuf, const pjmedia_jbuf_param& param)
{
    set_unless_0(&jbuf->limits.hist_cutoff, param.hist_cutoff);
    set_unless_0(&jbuf->put_hist.deposit, param.hist_deposit);
    set_unless_0(&jbuf->put_hist.max_cdf, param.hist_max_cdf);
    set_unless_0(&jbuf->disorder.histogram.deposit, param.disorder_hist_deposit);
    set_unless_0(&jbuf->disorder.histogram.max_cdf, param.disorder_hist_max_cdf);
    jbuf->disorder.histogram.replaces = param.use_new_histogram_add;
    // A negative ratio switches the early shrink off, and jb_hist_shrink() then acts only above
    // max_cdf.
    jbuf->put_hist.early_shrink = jbuf->disorder.histogram.early_shrink =
        param.early_hist_shrink ? param.hist_shrink_start_ratio : -1;
}

// ---- bursts ----

void forget_bursts(pjmedia_jbuf* jbuf)
{
    jb_bursts& bursts = jbuf->bursts;
    // The effective level survives, so that the prefetch need not be learned from nothing. All
    // else goes back to its defaults, including the count of first cycles.
    bursts = {.eff_level = bursts.eff_level};
}

void set_prefetch_to_bursts(pjmedia_jbuf* jbuf)
{
    // An initial prefetch of 0 turns adaptation off: the prefetch then doesn't follow the bursts.
    if (jbuf->limits.init_prefetch != 0)
        jbuf->prefetch =
            std::max(std::min(jbuf->bursts.eff_level, jbuf->limits.max_prefetch), jbuf->limits.min_prefetch);
}

/// A run of puts, or of gets, is over. The prefetch follows a higher level at once, and a lower one in time.
void jbuf_calculate_jitter(pjmedia_jbuf* jbuf)
{
    constexpr int32_t STABLE_RUNS = 20;
    jb_bursts& bursts = jbuf->bursts;
    jb_stat_add(jbuf, JB_STAT_BURST, bursts.level);
    // This must come before the comparison, as a rise takes its new level from max_hist_level,
    // which is then at least as high as the present run.
    bursts.max_hist_level = std::max(bursts.max_hist_level, bursts.level);
    if (bursts.level < bursts.eff_level) {
        // Twenty lower runs in a row change nothing. The next one lowers the level by a third of
        // the distance to the highest run seen: from 12 with a highest of 6 it goes to 10. It
        // always falls by at least 1, even when max_hist_level is still as high as the level
        // itself after a rise.
        if (++bursts.stable_hist <= STABLE_RUNS)
            return;
        bursts.eff_level -= std::max(1, (bursts.eff_level - bursts.max_hist_level) / 3);
        set_prefetch_to_bursts(jbuf);
        // The next decrease is to be judged by the runs that follow, not by the ones that led to
        // this one.
        bursts.max_hist_level = 0;
    } else if (bursts.level > bursts.eff_level) {
        bursts.eff_level = std::min(bursts.max_hist_level, jbuf->list.capacity() * 4 / 5);
        set_prefetch_to_bursts(jbuf);
    }
    bursts.stable_hist = 0;
}

/// False while the buffer still gets to know the stream and this get changed nothing about that.
bool end_run_of_puts(pjmedia_jbuf* jbuf)
{
    constexpr int32_t CYCLES_TO_KNOW = 10;
    jb_bursts& bursts = jbuf->bursts;
    bursts.last_op = jb_bursts::operation::GET;
    if (!bursts.is_processing) {
        // While learning, update_after_put() counts the start of each run of puts in the same
        // counter, so ten are reached after about five turns between putting and getting.
        if (++bursts.init_cycle_cnt < CYCLES_TO_KNOW) {
            bursts.level = 0;
            return false;
        }
        bursts.is_processing = true;
        // What gathered while learning may exceed max_burst. Capped, it still passes the test
        // below and gives a first estimate.
        bursts.level = std::min(bursts.level, jbuf->limits.max_burst);
    }
    // A longer run is ignored rather than taken for jitter, but the level begins anew all the
    // same.
    if (bursts.level <= jbuf->limits.max_burst)
        jbuf_calculate_jitter(jbuf);
    bursts.level = 0;
    return true;
}

// ---- holding no more than needed ----

int32_t goal_of(const pjmedia_jbuf* jbuf)
{
    // Both are needed: jbuf->target is capped and renewed only now and then, while the first
    // estimate is computed afresh and has no cap.
    return std::max(jb_target_of(jbuf, jbuf->param.target_disorder_algo), jbuf->target);
}

void shrink(pjmedia_jbuf* jbuf)
{
    constexpr uint32_t LEAST_INTERVAL_MS = 200;
    // The excess is what the buffer holds beyond its goal. With a discard_pct of 30 and an excess
    // of 10, up to 3 frames are marked, and for a small excess still 1.
    const int32_t excess = jbuf->list.eff_size() - goal_of(jbuf);
    const pj_timestamp time = pj_now();
    if (!jbuf->bursts.is_processing || excess <= 0 ||
        (jbuf->last_discard_time.u64 && pj_elapsed_msec(&jbuf->last_discard_time, &time) < LEAST_INTERVAL_MS))
        return;
    // The time is kept only when something was marked, so a vain attempt doesn't delay the next
    // one by the 200 ms interval.
    if (jb_framelist_discard(jbuf, std::max(1, jbuf->param.discard_pct * excess / 100)) > 0)
        jbuf->last_discard_time = time;
}

void update_after_get(pjmedia_jbuf* jbuf)
{
    // Only the first get after a put closes a run. If the stream isn't known well enough yet, that
    // get also leaves the histograms alone.
    if (jbuf->bursts.last_op != jb_bursts::operation::GET && !end_run_of_puts(jbuf))
        return;
    // Zero means that nothing has been put since the times were cleared, so there is no gap to
    // measure.
    if (jbuf->last_put_time.u64) {
        if (jbuf->param.use_new_histogram_update)
            jb_disorder_update(jbuf);
        const pj_timestamp time = pj_now();
        const uint32_t gap_ms = pj_elapsed_msec(&jbuf->last_put_time, &time);
        // In silence packets come rarely on purpose. Learning those gaps would raise the target
        // for the speech that follows.
        const bool is_frozen = jbuf->param.dtx_freeze_hist_update && jbuf->dtx_state != PJMEDIA_JBUF_SOUND;
        if (gap_ms > 0 && !is_frozen)
            jb_put_hist_add(jbuf, gap_ms);
    }
    shrink(jbuf);
}

void update_after_put(pjmedia_jbuf* jbuf)
{
    jb_bursts& bursts = jbuf->bursts;
    // Set before the early return, so that gaps can be measured from the first put on.
    jbuf->last_put_time = pj_now();
    if (bursts.last_op != jb_bursts::operation::PUT) {
        bursts.last_op = jb_bursts::operation::PUT;
        // The put that opens a run thus counts 0, and the get that closes it adds 1. Three puts of
        // one frame each, followed by a get, make a level of 3.
        bursts.level = 0;
        if (!bursts.is_processing) {
            bursts.init_cycle_cnt++;
            return;
        }
    }
    shrink(jbuf);
}

// ---- holding playout back ----

/// The time begins with the first frame that could be played. It lasts as long as the `missing` frames do, unless a
/// limit is set.
void begin_time_of(const pjmedia_jbuf* jbuf, jb_wait* wait, uint32_t limit_ms, int32_t missing)
{
    // The start is kept until the whole wait is cleared, so repeated gets don't prolong it.
    if (wait->start.u64)
        return;
    wait->start = pj_now();
    // Three missing frames of 20 ms allow 60 ms. A negative count is raised to 0 first, since as
    // unsigned it would become an almost endless limit.
    wait->limit_ms = limit_ms ? limit_ms : static_cast<uint32_t>(std::max(missing, 0)) * jbuf->ptime;
}

bool is_time_over(const jb_wait& wait)
{
    const pj_timestamp time = pj_now();
    // A wait whose time hasn't begun can't be over, however long the buffer stays empty.
    return wait.start.u64 && pj_elapsed_msec(&wait.start, &time) > wait.limit_ms;
}

bool is_prefetching(pjmedia_jbuf* jbuf)
{
    jb_wait& wait = jbuf->prefetching;
    if (!wait.is_on)
        return false;
    // With an empty buffer the clock doesn't start. Without the timer, this wait ends when
    // pjmedia_jbuf_put() sees enough frames, or when something else clears it.
    const int32_t size = jbuf->list.eff_size();
    if (size > 0)
        begin_time_of(jbuf, &wait, jbuf->param.prefetch_time_limit, jbuf->prefetch - size);
    // Clearing the whole struct also drops the start time, so the next wait gets a clock of its
    // own.
    if (jbuf->param.use_prefetch_timer && is_time_over(wait))
        wait = {};
    return wait.is_on;
}

bool is_disorder_prefetching(pjmedia_jbuf* jbuf, bool has_next)
{
    jb_wait& wait = jbuf->disorder_prefetching;
    const pjmedia_jbuf_param& param = jbuf->param;
    // The span reaches from the head to the newest sequence number. With a target of 5 and the
    // head at 100, the wait ends once 106 has arrived, since missing is then -1.
    const int32_t span = jbuf->list.max_seq - jbuf->list.origin;
    const int32_t missing = jb_target_of(jbuf, param.target_disorder_algo) - span;
    if (!wait.is_on) {
        // With -1 the wait can begin only when the newest number lies before the head, so that
        // nothing is left to play. Otherwise it may also begin at a hole with no more than
        // threshold numbers after it.
        const int32_t longest = param.disorder_prefetch_when_empty ? -1 : jbuf->disorder.threshold;
        wait.is_on = !has_next && jbuf->list.has_origin && span <= longest;
    }
    // Once on, the wait no longer depends on has_next: only the span or the timer ends it.
    if (!wait.is_on)
        return false;
    if (span >= 0)
        begin_time_of(jbuf, &wait, param.disorder_prefetch_time_limit, missing);
    if (missing < 0 || (param.use_disorder_prefetch_timer && is_time_over(wait)))
        wait = {};
    return wait.is_on;
}

/// Whether the first missing frame was asked for again and may still come.
bool waits_for_nack(pjmedia_jbuf* jbuf, bool has_next)
{
    jb_framelist& list = jbuf->list;
    int32_t index = 0;
    // Discarded slots won't be played, so they are passed over unless one carries a deadline of
    // its own.
    while (index < list.size && list.at(index).type == JB_SLOT_DISCARDED && !list.at(index).frame.nack_deadline.u64)
        index++;
    if (index == list.size || !list.at(index).frame.nack_deadline.u64)
        return false;
    pj_timestamp& deadline = list.at(index).frame.nack_deadline;
    // Waiting pays only while the deadline is ahead, nothing can be played at once and the buffer
    // has room. At max_prefetch more waiting would only add delay.
    if (pj_now().u64 < deadline.u64 && !has_next && list.eff_size() < jbuf->limits.max_prefetch)
        return true;
    // Erasing the deadline gives this slot up for good, so later gets don't wait for it again
    // unless a new one is set.
    deadline = {};
    return false;
}

/// PJMEDIA_JB_EMPTY when nothing holds playout back.
pjmedia_jb_frame_type find_wait(pjmedia_jbuf* jbuf)
{
    // With no disorder allowed there is nothing to wait for, and in marked silence a gap at the
    // head is expected.
    if (jbuf->param.max_disorder_distance <= 0 ||
        (jbuf->param.mark_dtx_jb_frames && jbuf->dtx_state != PJMEDIA_JBUF_SOUND))
        return PJMEDIA_JB_EMPTY;
    const jb_slot* next = jb_framelist_peek(jbuf->list);
    const bool has_next = next && next->type == JB_SLOT_NORMAL;
    // Both checks run on each call because they change state: the first drops stale deadlines, the
    // second runs its clock. That is why the call stands before !waits in the condition. When both
    // hold, the wait for the resent frame is reported.
    const bool waits = waits_for_nack(jbuf, has_next);
    if (is_disorder_prefetching(jbuf, has_next) && !waits)
        return PJMEDIA_JB_DISORDER_PREFETCHING;
    return waits ? PJMEDIA_JB_NACK_WAIT : PJMEDIA_JB_EMPTY;
}

// ---- playing ----

/// While nobody listens, the buffer fills up. What is left of that would stay as delay.
void skip_unheard(pjmedia_jbuf* jbuf)
{
    constexpr uint32_t LONGEST_BREAK_MS = 500;
    const pj_timestamp last = jbuf->last_get_time;
    jbuf->last_get_time = pj_now();
    // The first get has no predecessor and skips nothing. After a break of 500 ms or more, 40
    // frames with a disorder target of 10 give an excess of 29.
    if (last.u64 == 0 || pj_elapsed_msec(&last, &jbuf->last_get_time) < LONGEST_BREAK_MS)
        return;
    const int32_t excess = jbuf->list.eff_size() - jb_disorder_target(jbuf) - 1;
    if (excess > 0)
        jbuf->counters.discard += static_cast<uint32_t>(jb_framelist_remove_head(&jbuf->list, excess));
}

void note_delay(pjmedia_jbuf* jbuf)
{
    // The frame being played has already left the list, so it is added again.
    const int32_t size = jbuf->list.eff_size() + 1;
    if (size > jbuf->list.capacity())
        return;
    const int32_t delay_ms = size * static_cast<int32_t>(jbuf->ptime);
    const bool is_from_disorder = jb_put_target(jbuf) < jb_target_of(jbuf, jbuf->param.target_disorder_algo);
    jb_stat_add(jbuf, JB_STAT_DELAY, delay_ms);
    jb_stat_add(jbuf, is_from_disorder ? JB_STAT_DELAY_FROM_DISORDER : JB_STAT_DELAY_FROM_PUT_HIST, delay_ms);
}

pjmedia_jb_frame_type take_next(pjmedia_jbuf* jbuf, pjmedia_frame* out)
{
    jb_slot_type type;
    pj_timestamp arrival;
    if (!jb_framelist_get(&jbuf->list, out, &type, &arrival)) {
        // Running dry starts a new prefetch, so that playout resumes with a reserve. In marked
        // silence an empty buffer is normal and doesn't do this.
        if (jbuf->prefetch != 0 && (!jbuf->param.mark_dtx_jb_frames || jbuf->dtx_state == PJMEDIA_JBUF_SOUND))
            jbuf->prefetching.is_on = true;
        return PJMEDIA_JB_EMPTY;
    }
    // update_after_get() hasn't run yet, so last_op still tells whether this is the first get
    // after a put. Only that one is sampled; the others of the run would pull the mean down.
    if (jbuf->bursts.last_op == jb_bursts::operation::PUT)
        note_delay(jbuf);
    if (type == JB_SLOT_MISSING) {
        // Holes during silence aren't losses, so they count only while the state is sound.
        jbuf->counters.lost += jbuf->dtx_state == PJMEDIA_JBUF_SOUND;
        return PJMEDIA_JB_MISSING_FRAME;
    }
    jbuf->counters.voice += jb_has_voice(jbuf, *out);
    if (out->bit_info & PJMEDIA_AUDIO_FRAME_REGULAR) {
        jbuf->has_played = true;
        jbuf->last_rtp_seq = out->rtp_seq;
    }
    if (!out->late) {
        const pj_timestamp time = pj_now();
        jb_stat_add(jbuf, JB_STAT_DELAY_TS, static_cast<int32_t>(pj_elapsed_msec(&arrival, &time)));
    }
    return PJMEDIA_JB_NORMAL_FRAME;
}

pjmedia_jb_frame_type next_frame(pjmedia_jbuf* jbuf, pjmedia_frame* out)
{
    // Prefetching goes first. While it lasts find_wait() isn't called, so its clocks don't start
    // and its deadlines aren't dropped.
    if (is_prefetching(jbuf))
        return PJMEDIA_JB_PREFETCHING;
    const pjmedia_jb_frame_type wait = find_wait(jbuf);
    return wait == PJMEDIA_JB_EMPTY ? take_next(jbuf, out) : wait;
}

}  // namespace

int32_t pjmedia_jbuf_capacity(const pjmedia_jbuf_param& param, uint32_t ptime)
{
    const auto frame_ms = static_cast<int32_t>(ptime);
    // A delay shorter than one frame means 500 ms: 25 frames of 20 ms. Others round up, so 490 ms
    // also gives 25. The frame time must not be 0.
    return param.max_delay < frame_ms ? 500 / frame_ms : (param.max_delay + frame_ms - 1) / frame_ms;
}

pj_status_t pjmedia_jbuf_create(pj_pool_t* pool, const char* name, size_t frame_size, uint32_t ptime,
                                uint32_t clock_rate, int32_t max_count, pjmedia_jbuf** out)
{
    if (!pool || frame_size == 0 || ptime == 0 || max_count <= 0 || !out)
        return pj_invalid_arg();
    PJ_LOG(3, name, "pjmedia_jbuf_create, frame size %zu, max_count %d, ptime %ums", frame_size, max_count, ptime);
    if (clock_rate % 1000 != 0) {
        pj_invalid_arg();
        PJ_LOG(1, name, "pjmedia_jbuf_create clock rate %u not divisible by 1000", clock_rate);
    }
    auto* jbuf = pj_pool_new<pjmedia_jbuf>(pool);
    if (!jbuf || !make_frames(jbuf, pool, static_cast<size_t>(max_count), frame_size))
        return PJ_ENOMEM;
    jbuf->name = name;
    jbuf->ptime = ptime;
    jbuf->clock_khz = clock_rate / 1000;
    // The sizes depend on the frame time and the slots, and the reset reads the prefetch set here,
    // so this order must stay.
    set_own_sizes(jbuf);
    pjmedia_jbuf_reset(jbuf);
    *out = jbuf;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_jbuf_set_prefetch(pjmedia_jbuf* jbuf, const pjmedia_jbuf_param& param)
{
    jb_limits& limits = jbuf->limits;
    const int32_t capacity = jbuf->list.capacity();
    // The slots must have been allocated for just these settings. Callers get max_count from
    // pjmedia_jbuf_capacity() with the same param and frame time.
    if (pjmedia_jbuf_capacity(param, jbuf->ptime) != capacity)
        return pj_invalid_arg(PJ_EBUG);
    const auto frame_ms = static_cast<int32_t>(jbuf->ptime);
    // Milliseconds are rounded down to frames. Less than one frame selects a default: 0 for the
    // initial, 1 for the smallest and four fifths of the capacity for the largest prefetch.
    const int32_t init = param.init_prefetch < frame_ms ? 0 : param.init_prefetch / frame_ms;
    const int32_t min = param.min_prefetch < frame_ms ? 1 : param.min_prefetch / frame_ms;
    const int32_t max = param.max_prefetch < frame_ms ? capacity * 4 / 5 : param.max_prefetch / frame_ms;
    // All checks come before the first assignment, so a refused call leaves the buffer as it was.
    if (min > max || init > max || max > capacity)
        return pj_invalid_arg();

    PJ_LOG(3, jbuf->name, "pjmedia_jbuf prefetch frame size: init %d, min_prefetch %d, max_prefetch %d", init, min,
           max);
    jbuf->param = param;
    jbuf->prefetch = limits.init_prefetch = init;
    limits.min_prefetch = min;
    limits.max_prefetch = max;
    set_unless_0(&limits.max_burst, param.max_burst);
    set_unless_0(&limits.target_size_cap, param.target_size_cap);
    set_histograms(jbuf, param);
    // This has to follow the copy of param above, which would otherwise overwrite the choice with
    // JBUF_TARGET_NONE.
    if (param.target_dtx_algo == JBUF_TARGET_NONE)
        jbuf->param.target_dtx_algo = param.dtx_discard_min_delay ? JBUF_TARGET_MIN_DELAY : JBUF_TARGET_AVERAGE;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_jbuf_set_frame_time(pjmedia_jbuf* jbuf, uint32_t ptime)
{
    // Shorter frames need more slots for the same delay: memory for 25 frames of 20 ms can't serve
    // 500 ms of 10 ms frames, which takes 50, so that is refused.
    const int32_t capacity = ptime ? pjmedia_jbuf_capacity(jbuf->param, ptime) : 0;
    if (capacity <= 0 || capacity > jbuf->most_frames)
        return pj_invalid_arg(PJ_ETOOMANY);
    // Turned into time while the old frame time still holds: 3 frames of 20 ms are 60 ms, which
    // pjmedia_jbuf_set_min_delay() later converts to new frames.
    const uint32_t min_delay_ms = static_cast<uint32_t>(jbuf->min_delay) * jbuf->ptime;
    jbuf->ptime = ptime;
    // The spans must shrink or grow first, because the sizes and the check in
    // pjmedia_jbuf_set_prefetch() go by the capacity.
    use_frames(jbuf, static_cast<size_t>(capacity));
    set_own_sizes(jbuf);
    // The reset below keeps the effective level on purpose, but here it counts frames of the old
    // length, so it has to go.
    jbuf->bursts.eff_level = jbuf->put_hist_target = 0;
    // What counts frames can't go on.
    for (const jb_stat stat :
         {JB_STAT_ESTIMATED_TARGET, JB_STAT_DISORDER_TARGET, JB_STAT_BURST, JB_STAT_TARGET_FROM_PUT_HIST,
          JB_STAT_PUT_HIST_TARGET, JB_STAT_TARGET_FROM_DISORDER, JB_STAT_DISORDER_ADDED})
        jbuf->stat[stat] = {};
    const pj_status_t status = pjmedia_jbuf_set_prefetch(jbuf, jbuf->param);
    pjmedia_jbuf_reset(jbuf);
    // Last, because the reset would overwrite the prefetching that a minimum delay may switch on.
    pjmedia_jbuf_set_min_delay(jbuf, min_delay_ms);
    return status;
}

void pjmedia_jbuf_reset(pjmedia_jbuf* jbuf)
{
    PJ_LOG(3, jbuf->name, "pjmedia_jbuf_reset");
    forget_bursts(jbuf);
    // The buffer fills up to the prefetch before it plays again, unless the prefetch is 0.
    jbuf->prefetching = {.is_on = jbuf->prefetch != 0, .start = {}};
    jbuf->disorder_prefetching = {};
    jbuf->nack_cursor = -1;
    jbuf->has_played = false;
    jb_framelist_reset(jbuf);
    jbuf->counters.resets_full++;
}

void pjmedia_jbuf_reset_partial(pjmedia_jbuf* jbuf)
{
    PJ_LOG(3, jbuf->name, "pjmedia_jbuf_reset_partial");
    forget_bursts(jbuf);
    // Without this the next get would take the whole break for a gap between packets and raise the
    // target. Frames and prefetch remain; only what was learned from arrivals goes.
    jbuf->last_put_time = {};
    jb_hist_clear(&jbuf->put_hist);
    jb_hist_clear(&jbuf->disorder.histogram);
    std::ranges::fill(jbuf->disorder.small, 0);
    jbuf->disorder.small_start = 0;
    jbuf->counters.resets_partial++;
}

// ---- frames ----

pj_status_t pjmedia_jbuf_put(pjmedia_jbuf* jbuf, const pjmedia_frame& frame, bool is_answer)
{
    jb_framelist& list = jbuf->list;
    const int32_t old_size = list.eff_size();
    const int32_t max_disorder = is_answer ? 0 : jbuf->param.max_disorder_distance;
    pj_status_t status = jb_framelist_put_at(jbuf, frame, max_disorder);
    // Frames are removed until the new one fits. With 50 slots, the head at 100 and frame 155, the
    // excess is 6, so that 106 to 155 fill the buffer exactly.
    while (status == PJ_ETOOMANY) {
        const int32_t excess = static_cast<int32_t>(frame.frame_seq) - list.capacity() - list.origin + 1;
        jbuf->counters.discard += static_cast<uint32_t>(jb_framelist_remove_head(&list, excess));
        status = jb_framelist_put_at(jbuf, frame, max_disorder);
    }
    // Gets advance playout_seq even when they play nothing, so each put lines it up with the head
    // again.
    list.playout_seq = list.origin;
    jbuf->counters.puts++;
    if (status != PJ_SUCCESS) {
        // An ignored frame isn't counted as discarded; any other failure is. Neither touches the
        // prefetch or the bursts.
        jbuf->counters.discard += status != PJ_EIGNORED;
        return status;
    }

    if (jbuf->prefetching.is_on && jbuf->prefetch <= list.eff_size())
        jbuf->prefetching = {};
    // The size is compared with that before the put, so a frame that opens a gap counts for the
    // slots it adds. One that adds none still counts as 1.
    jbuf->bursts.level += std::max(1, list.eff_size() - old_size);
    if (frame.bit_info >= PJMEDIA_AUDIO_FRAME_REGULAR)
        update_after_put(jbuf);
    return PJ_SUCCESS;
}

pjmedia_jb_frame_type pjmedia_jbuf_get(pjmedia_jbuf* jbuf, pjmedia_frame* out)
{
    // This comes before anything is taken, so that the first frame after a long break is already a
    // recent one.
    skip_unheard(jbuf);
    jbuf->list.playout_seq++;
    const pjmedia_jb_frame_type type = next_frame(jbuf, out);
    // The caller's frame may hold old values. Clearing them also keeps the after_dtx test below
    // from acting on a frame that wasn't delivered.
    if (type != PJMEDIA_JB_NORMAL_FRAME) {
        out->size = 0;
        out->bit_info = 0;
        out->dtx_marked = out->after_dtx = false;
    }
    // Decided before the state can change below. It relies on the order of the enum: the types
    // from PJMEDIA_JB_PREFETCHING on are those where playout had nothing to give.
    const bool is_empty = type >= PJMEDIA_JB_PREFETCHING && jbuf->dtx_state == PJMEDIA_JBUF_SOUND;
    // Must precede update_after_get(), which reads and clears the level when this get closes a run
    // of puts.
    jbuf->bursts.level++;
    update_after_get(jbuf);
    jbuf->counters.gets++;
    if (is_empty) {
        jbuf->counters.empty++;
        jbuf->empty_run++;
    } else {
        jb_close_empty_run(jbuf);
    }
    // With the delayed reset, silence ends when the first frame after it is played, not when it
    // arrives. Until then gaps still count as silence.
    if (jbuf->param.dtx_delay_state_reset && out->after_dtx && jbuf->dtx_state == PJMEDIA_JBUF_DTX_ENDED)
        jbuf->dtx_state = PJMEDIA_JBUF_SOUND;
    return type;
}

void pjmedia_jbuf_sample_delay(pjmedia_jbuf* jbuf)
{
    if (jbuf->list.eff_size() <= jbuf->list.capacity())
        jb_stat_add(jbuf, JB_STAT_DELAY_UNIFORM, jbuf->list.eff_size() * static_cast<int32_t>(jbuf->ptime));
}

bool pjmedia_jbuf_has_frame(const pjmedia_jbuf* jbuf, int32_t frame_seq)
{
    // The index is the distance from the head. A frame already played, or beyond the end of the
    // list, isn't in the buffer.
    const int32_t index = seq_num_diff(static_cast<uint32_t>(jbuf->list.origin), static_cast<uint32_t>(frame_seq));
    return index >= 0 && index < jbuf->list.size && jbuf->list.at(index).type == JB_SLOT_NORMAL;
}

bool pjmedia_jbuf_is_late_missing(const pjmedia_jbuf* jbuf, int32_t frame_seq, uint32_t msec)
{
    const int32_t index = seq_num_diff(static_cast<uint32_t>(jbuf->list.origin), static_cast<uint32_t>(frame_seq));
    // At 20 ms per frame, 100 ms means at least 5 frames behind the head. A number past the end of
    // the list counts as missing too.
    return index >= static_cast<int32_t>(msec / jbuf->ptime) && !pjmedia_jbuf_has_frame(jbuf, frame_seq);
}

void pjmedia_jbuf_set_nack_deadline(pjmedia_jbuf* jbuf, int32_t frame_seq, const pj_timestamp& deadline)
{
    jb_framelist& list = jbuf->list;
    const int32_t first = seq_num_diff(static_cast<uint32_t>(list.origin), static_cast<uint32_t>(frame_seq));
    // A number before the head is moved up to it. The deadline goes to the first slot from there
    // that holds no normal frame; if there is none, nothing changes.
    for (int32_t i = std::max(first, 0); i < list.size; i++) {
        jb_slot& slot = list.at(i);
        if (slot.type == JB_SLOT_NORMAL)
            continue;
        // A discarded slot would be skipped in playout, so it must be brought back before playout
        // can wait for it.
        jb_restore_slot(jbuf, &slot);
        slot.frame.nack_deadline = deadline;
        return;
    }
}

// ---- delay ----

bool pjmedia_jbuf_is_late(pjmedia_jbuf* jbuf)
{
    constexpr uint32_t MUCH_MS = 500, LONG_MS = 2000;
    jb_lateness& lateness = jbuf->lateness;
    const int32_t size = jbuf->list.eff_size();
    const int32_t goal = goal_of(jbuf);
    // The two limits differ so that the answer doesn't flicker. With a goal of 10 frames of 20 ms,
    // lateness starts above 25 frames, the 500 ms bound, but once lasting it ends only at 10.
    if (size <= (lateness.is_lasting ? goal : std::max(2 * goal, jb_ms_to_frames(jbuf, MUCH_MS)))) {
        lateness.is_lasting = false;
        lateness.since = {};
        return false;
    }
    const pj_timestamp now = pj_now();
    if (!lateness.since.u64)
        lateness.since = now;
    // The size must have stayed above the limit for over two seconds at a stretch, since any dip
    // clears the start. Once set, the flag holds until that branch.
    lateness.is_lasting |= pj_elapsed_msec(&lateness.since, &now) > LONG_MS;
    return lateness.is_lasting;
}

void pjmedia_jbuf_set_min_delay(pjmedia_jbuf* jbuf, uint32_t msec)
{
    const int32_t capacity = jbuf->list.capacity();
    // Rounded up, so 50 ms becomes 3 frames of 20 ms, but never more than the buffer can hold.
    const int32_t wanted = std::min(jb_ms_to_frames(jbuf, msec), capacity);
    const int32_t size = jbuf->list.eff_size();
    if (size < wanted) {
        // Until it knows the stream, the target is the most that it may hold.
        const int32_t needed = jbuf->bursts.is_processing ? std::max(jbuf->target - jbuf->min_delay, 0) : 0;
        // The target already contains the old minimum, which is therefore taken out first: a
        // target of 8 with an old minimum of 2 and a new one of 5 gives 6 + 5 = 11.
        jbuf->prefetch = std::min(needed + wanted, capacity);
        jbuf->prefetching.is_on = true;
        PJ_LOG(3, jbuf->name, "pjmedia_jbuf_set_min_delay to %d frames, prefetching %d->%d frames", wanted, size,
               jbuf->prefetch);
    }
    // The target itself follows only at its next update, through jb_put_target().
    jbuf->min_delay = wanted;
}

// ---- silence ----

void pjmedia_jbuf_set_dtx_params(pjmedia_jbuf* jbuf, const pjmedia_jbuf_param& param)
{
    // Only these settings can change on a running buffer without new sizes; the rest of param is
    // ignored.
    jbuf->param.mark_dtx_jb_frames = param.mark_dtx_jb_frames;
    jbuf->param.dtx_delay_state_reset = param.dtx_delay_state_reset;
    jbuf->param.dtx_freeze_hist_update = param.dtx_freeze_hist_update;
    jbuf->param.dtx_jb_prefetch = param.dtx_jb_prefetch;
}

void pjmedia_jbuf_mark_dtx(pjmedia_jbuf* jbuf, bool is_dtx, size_t payload_size)
{
    if (is_dtx) {
        // A payload of one byte only marks the silence, any other size counts as noise.
        jbuf->dtx_state = payload_size == 1 ? PJMEDIA_JBUF_DTX_MARK : PJMEDIA_JBUF_DTX_NOISE;
        if (jbuf->param.dtx_jb_prefetch) {
            // With a prefetch of 0 an empty buffer doesn't start to prefetch again during the
            // silence. pjmedia_jbuf_dtx_prefetch() sets a new value.
            jbuf->prefetch = 0;
            jbuf->prefetching = {};
        }
    } else if (jbuf->dtx_state != PJMEDIA_JBUF_SOUND && jbuf->dtx_state != PJMEDIA_JBUF_DTX_ENDED) {
        jbuf->dtx_ended = true;
        jbuf->dtx_state = jbuf->param.dtx_delay_state_reset ? PJMEDIA_JBUF_DTX_ENDED : PJMEDIA_JBUF_SOUND;
    }
}

void pjmedia_jbuf_dtx_prefetch(pjmedia_jbuf* jbuf)
{
    const int32_t wanted = jb_target_of(jbuf, jbuf->param.target_dtx_algo);
    // The last wanted slots are spared. With 12 slots and 5 wanted, the missing ones among indices
    // 0 to 6 are marked, so that the gaps of the silence add no delay to the speech.
    for (int32_t i = 0; i < jbuf->list.size - wanted; i++) {
        if (jbuf->list.at(i).type == JB_SLOT_MISSING)
            jb_discard_slot(jbuf, &jbuf->list.at(i));
    }
    // Checked after the discards, which lower the effective size: if too little is left, playout
    // pauses until the wanted number is there.
    if (jbuf->list.eff_size() < wanted && jbuf->param.dtx_jb_prefetch) {
        jbuf->prefetching.is_on = true;
        jbuf->prefetch = wanted;
    }
    jbuf->dtx_ended = false;
}
