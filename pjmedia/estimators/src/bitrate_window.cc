/// How much came within the last moments.

#include <pjmedia/bitrate_window.h>

#include <algorithm>

// Keeps bytes and samples in a ring with one bucket per millisecond, plus running totals. Both
// update and rate first take aged buckets out of the totals, so a rate needs only a division.
void bitrate_window::drop_old(int64_t now_ms)
{
    const int64_t oldest = now_ms - window_ms_ + 1;
    // Only what passed since the last time is looked at, each bucket at most once.
    const int64_t end = std::min(oldest, oldest_ms_ + window_ms_);
    bucket* old = &at(std::max<int64_t>(oldest_ms_, 0));
    for (int64_t time = oldest_ms_; time < end && samples_ > 0; ++time) {
        bytes_ -= old->bytes;
        samples_ -= old->samples;
        *old = {};
        old = old == &buckets_[static_cast<size_t>(window_ms_) - 1] ? &buckets_[0] : old + 1;
    }
    oldest_ms_ = std::max(oldest_ms_, oldest);
}

void bitrate_window::update(uint32_t bytes, int64_t now_ms)
{
    if (now_ms < oldest_ms_)
        return;
    drop_old(now_ms);
    // The span restarts after a gap, so the silence doesn't dilute the next rate.
    if (samples_ == 0)
        oldest_ms_ = now_ms;
    bucket& newest = at(now_ms);
    newest.bytes += bytes;
    ++newest.samples;
    bytes_ += bytes;
    ++samples_;
}

std::optional<uint32_t> bitrate_window::rate(int64_t now_ms)
{
    drop_old(now_ms);
    const int64_t active_ms = now_ms - oldest_ms_ + 1;
    // A single sample says nothing about a rate until a whole window has passed, and a span of 1
    // ms is too short.
    if (samples_ == 0 || active_ms <= 1 || (samples_ == 1 && active_ms < window_ms_))
        return {};
    return static_cast<uint32_t>(static_cast<double>(bytes_) * scale_ / static_cast<double>(active_ms) + 0.5);
}

void bitrate_window::reset()
{
    buckets_ = {};
    bytes_ = samples_ = 0;
    oldest_ms_ = -1;
}
