#pragma once

/// A histogram that forgets: weights of cases, in buckets.

#include <cstdint>
#include <span>

struct jb_histogram {
    std::span<uint32_t> buckets;
    uint32_t deposit = 64;    ///< weight of a new case
    uint32_t max_cdf = 7282;  ///< of all together
    bool replaces = false;    ///< a new case takes the place of those in its bucket
    float early_shrink = -1;  ///< from this share of `max_cdf` on the old weights fall; negative: at the end
};

void jb_hist_clear(jb_histogram* histogram);
/// An index without a bucket counts as 0.
void jb_hist_deposit(jb_histogram* histogram, int64_t index);
void jb_hist_shrink(jb_histogram* histogram);
/// The first bucket up to which that share of the cases lies; the number of buckets when none is.
int32_t jb_hist_cutoff(const jb_histogram& histogram, uint32_t percent);
/// The same from the other end, for logs: -1 when there are no cases.
int32_t jb_hist_upper_cutoff(const jb_histogram& histogram, uint32_t percent);
