#pragma once

/// Rows of statistics about intervals of a call.
///
/// `current` and `previous` are records of the whole call at the end and at the start of an interval. Without an
/// earlier one, `previous` is a new record.

#include <ko/field_stats.h>

/// Adds the interval to those that `accumulated` holds. Streams count from their own start: `has_same_streams` tells
/// that those of the previous record went on.
void field_stats_merge_segment(field_stats_record& accumulated, const field_stats_record& current,
                               const field_stats_record& previous, bool has_same_streams = false);
/// Makes `segment` the record of the interval alone.
void field_stats_make_segment(field_stats_record& segment, const field_stats_record& current,
                              const field_stats_record& previous);

/// What is kept of a participant from one report to the next. In the call's pool.
struct participant_field_stats {
    field_stats_record previous;
    double group_ms = 0;  ///< of the call, with three and more connected

    // A call between two: the intervals without video, and those with it

    field_stats_record* merged[2] = {};  ///< made when there is the first
    bool has_same_streams = false;       ///< as in the last interval
};
