/// A histogram that forgets.

#include "jb_histogram.h"

#include <algorithm>
#include <numeric>

namespace {

uint64_t total(const jb_histogram& histogram)
{
    return std::accumulate(histogram.buckets.begin(), histogram.buckets.end(), uint64_t{0});
}

}  // namespace

void jb_hist_clear(jb_histogram* histogram)
{
    std::ranges::fill(histogram->buckets, 0);
}

void jb_hist_deposit(jb_histogram* histogram, int64_t index)
{
    const bool has_bucket = index >= 0 && index < static_cast<int64_t>(histogram->buckets.size());
    // An index outside the span, negative or too large, goes to bucket 0, so nothing is written
    // out of bounds as long as there is at least one bucket.
    uint32_t& bucket = histogram->buckets[has_bucket ? static_cast<size_t>(index) : 0];
    bucket = (histogram->replaces ? 0 : bucket) + histogram->deposit;
}

void jb_hist_shrink(jb_histogram* histogram)
{
    const uint64_t sum = total(*histogram);
    uint64_t divisor = 0;
    // Above max_cdf the weights are scaled back to it: with 7282 and a sum of 7346, a bucket of 64
    // becomes 63. An early shrink divides by max_cdf + deposit instead, a fixed factor whatever
    // the sum is.
    if (sum > histogram->max_cdf)
        divisor = sum;
    else if (histogram->early_shrink >= 0 &&
             static_cast<float>(sum) > static_cast<float>(histogram->max_cdf) * histogram->early_shrink)
        divisor = uint64_t{histogram->max_cdf} + histogram->deposit;
    if (divisor == 0)
        return;
    for (uint32_t& bucket : histogram->buckets)
        bucket = static_cast<uint32_t>(uint64_t{histogram->max_cdf} * bucket / divisor);
}

int32_t jb_hist_cutoff(const jb_histogram& histogram, uint32_t percent)
{
    // Buckets 64, 64, 0, 64 at 95 percent give a limit of 182, which the running sum reaches at
    // index 3. Without any weight the limit is 0 and so is the result.
    const uint64_t limit = percent * total(histogram) / 100;
    uint64_t sum = 0;
    int32_t index = 0;
    for (const uint32_t bucket : histogram.buckets) {
        sum += bucket;
        if (sum >= limit)
            break;
        index++;
    }
    return index;
}

int32_t jb_hist_upper_cutoff(const jb_histogram& histogram, uint32_t percent)
{
    uint64_t rest = total(histogram);
    const uint64_t limit = rest * percent / 100;
    for (size_t i = histogram.buckets.size(); i-- > 0;) {
        // Taken off before the test, so that rest is the weight of the buckets below i only.
        rest -= histogram.buckets[i];
        if (histogram.buckets[i] && rest < limit)
            return static_cast<int32_t>(i);
    }
    return -1;
}
