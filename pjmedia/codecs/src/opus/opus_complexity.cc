/// How hard the Opus encoder works.

#include "opus_complexity.h"

#include <algorithm>
#include <utility>

#include <pj/log.h>

namespace {

// Adapts the encoder's complexity to the time that encoding is measured to take. `begin` sets the
// level and the budget; `add` then gathers frames into windows of at least 500 ms, scales the work
// to a second of sound and passes control to `maybe_raise` or `reduce`. The level climbs by single
// steps after 2 s of light load in a row, but is halved as soon as one window exceeds the budget.
constexpr char SENDER[] = "opus";
constexpr uint32_t WINDOW_MS = 500;
constexpr uint32_t GOOD_MS = 2000;
/// As often may a level be too high before it is given up for good.
constexpr int32_t MOST_REDUCTIONS = 10;

}  // namespace

void opus_complexity::begin(int32_t complexity, int32_t max_cpu_pct)
{
    constexpr int32_t DEFAULT_PCT = 10;
    *this = {};
    current_ = complexity;
    budget_usec_ = static_cast<uint32_t>(max_cpu_pct >= 1 && max_cpu_pct <= 100 ? max_cpu_pct : DEFAULT_PCT) * 10'000;
}

bool opus_complexity::add(uint32_t frame_ms, uint32_t encode_usec)
{
    audio_ms_ += frame_ms;
    encode_usec_ += encode_usec;
    if (audio_ms_ < WINDOW_MS)
        return false;

    const uint32_t audio_ms = std::exchange(audio_ms_, 0);
    // 25 frames of 20 ms that took 2,400 usec each give 60,000 * 1000 / 500 = 120,000 usec, more
    // than the 100,000 that 10 percent allow.
    const uint64_t load_usec = uint64_t{std::exchange(encode_usec_, 0)} * 1000 / audio_ms;
    load_ms_ = static_cast<uint32_t>(load_usec / 1000);
    const int32_t before = current_;
    if (load_usec * 10 < uint64_t{budget_usec_} * 8) {
        maybe_raise(audio_ms);
    } else {
        // From 80 to 100 percent of the budget the level stays, but the good time has to start
        // over.
        good_ms_ = 0;
        if (load_usec > budget_usec_)
            reduce();
    }
    return current_ != before;
}

void opus_complexity::maybe_raise(uint32_t audio_ms)
{
    good_ms_ += audio_ms;
    if (good_ms_ < GOOD_MS)
        return;
    good_ms_ = 0;
    // `limit_` is 0 until `reduce` first runs, so climbing only wins back what a reduction took.
    if (current_ < limit_) {
        PJ_LOG(4, SENDER, "Increasing encoder complexity: %d->%d, avg encode time: %u ms/s", current_, current_ + 1,
               load_ms_);
        current_++;
    } else if (current_ == reduced_from_) {
        reductions_ = std::max(reductions_ - 1, 0);
    }
}

void opus_complexity::reduce()
{
    limit_ = std::max(limit_, current_);
    if (current_ < 2)
        return;
    PJ_LOG(4, SENDER, "Reducing encoder complexity: %d->%d, avg encode time: %u ms/s", current_, current_ / 2,
           load_ms_);
    if (current_ > reduced_from_) {
        reduced_from_ = current_;
        reductions_ = 1;
    } else if (++reductions_ == MOST_REDUCTIONS) {
        if (limit_ >= reduced_from_) {
            limit_ = reduced_from_ - 1;
            PJ_LOG(4, SENDER, "Permanently capping encoder complexity at %d", limit_);
        }
        reduced_from_ = reductions_ = 0;
    }
    current_ /= 2;
}
