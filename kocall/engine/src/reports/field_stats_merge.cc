/// Makes one row of statistics from those of several intervals.

#include "reports/field_stats_merge.h"

#include <cmath>

#include <ko/call_info.h>
#include <pj/status.h>

namespace {

// Folds one interval's statistics into a running row, or cuts the interval's own row out of two
// records of the whole call. Both public functions walk the table FIELD_STATS and let the merge or
// segment kind of a column choose the formula. NaN stands for an unset value, so is_set is asked
// before a value or a weight enters the arithmetic. The merge reads its weights from copies taken
// before the row changes, so a column is averaged with the call time gathered before this
// interval.
bool is_set(double value)
{
    return !std::isnan(value);
}

/// How much each of three values counts: ms of call time, or the column's own weights.
struct value_weights {
    double accumulated;
    double current;
    double previous;
};

/// The average of two, or the first when neither counts for anything. Without a weight a value counts for nothing.
double average(double first, double first_weight, double second, double second_weight)
{
    if (!is_set(first))
        return second;
    // A NaN weight would turn the whole sum into NaN. The second value has to be set when the
    // first is: merge_value turns unset current values away before it gets here.
    first_weight = is_set(first_weight) ? first_weight : 0;
    second_weight = is_set(second_weight) ? second_weight : 0;
    const double total = first_weight + second_weight;
    // 10 over 1000 ms and 20 over 3000 ms give (10000 + 60000) / 4000 = 17.5.
    return total != 0 ? (first * first_weight + second * second_weight) / total : first;
}

/// Takes the interval's average out of two averages over the whole call.
double merge_running_average(double accumulated, double current, double previous, const value_weights& weight)
{
    // Without an earlier average there is nothing to take out, so the current one counts with its
    // full weight.
    if (!is_set(previous) || !is_set(weight.previous))
        return average(accumulated, weight.accumulated, current, weight.current);
    if (!is_set(weight.current))
        return accumulated;

    // An average times its duration gives back the sum. 30 over 4000 ms less 20 over 3000 ms
    // leaves 60000 for 1000 ms, an interval average of 60.
    const double time = weight.current - weight.previous;
    const double sum = current * weight.current - previous * weight.previous;
    // With nothing gathered the interval stands alone, and one of no length leaves the gathered
    // value as it is, set or not.
    if (!is_set(accumulated) || !is_set(weight.accumulated) || weight.accumulated + time == 0)
        return time != 0 ? sum / time : accumulated;
    return (accumulated * weight.accumulated + sum) / (weight.accumulated + time);
}

/// What a counter grew by. One that fell has begun anew.
double growth(double current, double previous)
{
    // From 50 to 70 it grew by 20; from 50 to 5 it began anew and grew by 5.
    return is_set(previous) && previous <= current ? current - previous : current;
}

double merge_value(field_stat_merge_kind kind, double accumulated, double current, double previous,
                   const value_weights& weight)
{
    // An interval that lacks the value leaves the gathered one untouched.
    if (!is_set(current))
        return accumulated;

    switch (kind) {
        case kFsMergeNone:
            return accumulated;
        case kFsMergeLast:
            return current;
        case kFsMergeFirst:
            return is_set(accumulated) ? accumulated : current;
        case kFsMergeSum:
            return is_set(accumulated) ? accumulated + current : current;
        case kFsMergeMin:
            // fmin and fmax pass over a NaN, so an unset accumulated value gives way to the
            // current one.
            return std::fmin(accumulated, current);
        case kFsMergeMax:
            return std::fmax(accumulated, current);
        case kFsMergeTimeAverage: {
            // The weight is the length of the interval, or the whole call time when there is no
            // earlier record.
            const double before = is_set(weight.previous) ? weight.previous : 0;
            return average(accumulated, weight.accumulated, current, weight.current - before);
        }
        case kFsMergeCounterDelta:
            if (!is_set(previous))
                return current;  // it counts from the start of the call, whatever was gathered
            return (is_set(accumulated) ? accumulated : 0) + growth(current, previous);
        case kFsMergeRunningAverageDelta:
            return merge_running_average(accumulated, current, previous, weight);
        case kFsMergeWeightedAverage:
            return average(accumulated, weight.accumulated, current, weight.current);
    }
    return accumulated;
}

double segment_value(field_stat_segment_kind kind, double current, double previous, double end, double start)
{
    const bool has_start = is_set(previous) && is_set(start) && is_set(end);

    switch (kind) {
        case kFsSegmentNone:
            return FIELD_STAT_UNSET;
        case kFsSegmentCurrent:
            return current;
        case kFsSegmentDifference:
            return growth(current, previous);
        case kFsSegmentIntervalAverage:
            // A record without a beginning reaches back to the start of the call, so its average
            // is already the interval's.
            if (!has_start)
                return current;
            return end != start ? (current * end - previous * start) / (end - start) : FIELD_STAT_UNSET;
    }
    return FIELD_STAT_UNSET;
}

}  // namespace

void field_stats_merge_segment(field_stats_record& accumulated, const field_stats_record& current,
                               const field_stats_record& previous, bool has_same_streams)
{
    const value_weights times = {accumulated.call_t, current.call_t, previous.call_t};
    for (size_t i = 0; i < FIELD_STAT_COUNT; i++) {
        const field_stat_merge_kind kind = FIELD_STATS[i].merge_kind;
        const value_weights own = {accumulated.weights[i], current.weights[i], previous.weights[i]};
        // These streams count on from report to report.
        const bool is_growing = kind == kFsMergeSum && FIELD_STATS[i].segment_kind == kFsSegmentDifference;
        // Counters of streams that went on hold the earlier intervals too. From 100 to 130, the
        // same streams add 30, while new ones add 130.
        const double value =
            has_same_streams && is_growing ? growth(current.values[i], previous.values[i]) : current.values[i];
        accumulated.values[i] = merge_value(kind, accumulated.values[i], value, previous.values[i],
                                            kind == kFsMergeWeightedAverage ? own : times);
        // The weight grows together with a value, so that intervals without one don't thin out the
        // average.
        if (is_set(current.values[i]))
            accumulated.weights[i] += current.weights[i];
    }
    for (size_t i = 0; i < FIELD_STAT_TEXT_COUNT; i++)
        if (current.texts[i].is_set)
            accumulated.texts[i] = current.texts[i];

    accumulated.owner = current.owner;
    for (double field_stats_record::*value :
         {&field_stats_record::call_side, &field_stats_record::call_result, &field_stats_record::call_term_reason})
        if (is_set(current.*value))
            accumulated.*value = current.*value;
    // 5000 ms gathered and a call that went from 7000 to 9000 ms make 7000.
    accumulated.call_t = merge_value(kFsMergeCounterDelta, accumulated.call_t, current.call_t, previous.call_t, times);
}

void field_stats_make_segment(field_stats_record& segment, const field_stats_record& current,
                              const field_stats_record& previous)
{
    // Texts, owner and weights stay as they are at the end of the interval. `segment` must not be
    // the `previous` object, which this would overwrite.
    segment = current;
    for (size_t i = 0; i < FIELD_STAT_COUNT; i++)
        segment.values[i] = segment_value(FIELD_STATS[i].segment_kind, current.values[i], previous.values[i],
                                          current.call_t, previous.call_t);
    segment.call_t = segment_value(kFsSegmentDifference, current.call_t, previous.call_t, 0, 0);

    const double index = segment.value(fs_column::group_call_segment_idx);
    if (!is_set(index)) {
        pj_invalid_arg();
        return;
    }
    // Who joined after the first segment has no earlier record, but was there in this one only.
    uint32_t elapsed = 0;
    if (!is_set(previous.call_t) && index > 1 && ko_call_get_connected_elapsed_ms(&elapsed) == PJ_SUCCESS)
        segment.call_t = elapsed;
}
