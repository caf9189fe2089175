/// Estimates what the path from a peer gives, by its streams.

#include "rbe_single_stream.h"

#include <algorithm>

namespace {

constexpr uint32_t GROUP_TICKS = 450;
constexpr int64_t SILENCE_MS = 2000;

}  // namespace

rbe_single_stream::rbe_single_stream(uint32_t sampling_frequency, const rbe_options& options)
    : sampling_frequency_(sampling_frequency == 0 || sampling_frequency % 8000 != 0 ? 16'000 : sampling_frequency),
      options_(options)
{
}

void rbe_single_stream::measure_incoming(uint32_t size, int64_t now_ms)
{
    const bool has_rate = incoming_.rate(now_ms).has_value();
    if (!has_rate && had_incoming_rate_)
        incoming_.reset();  // after a silence the old bytes tell nothing
    had_incoming_rate_ = has_rate;
    incoming_.update(size, now_ms);
}

void rbe_single_stream::add_packet(uint32_t ssrc, uint32_t timestamp, uint32_t size, bool is_audio, int64_t arrival_ms,
                                   int64_t now_ms)
{
    remove_silent_streams(now_ms);  // nobody did while the computer slept
    auto found = streams_.find(ssrc);
    if (found == streams_.end()) {
        if (streams_.empty()) {  // after a silence the path may be another one
            combined_detector_ = {};
            late_groups_ = times_no_shorter_ = 0;
        }
        if (options_.new_stream_forgets_rate)
            rate_control_.reset();
        stream fresh = {.groups = inter_arrival(GROUP_TICKS, 1000.0 / sampling_frequency_, true),
                        .estimator = overuse_estimator(is_audio),
                        .detector = overuse_detector()};
        found = streams_.emplace(ssrc, std::move(fresh)).first;
    }
    stream& from = found->second;
    from.last_packet_ms = now_ms;
    measure_incoming(size, now_ms);

    const bwe_usage before = from.detector.state();
    if (const auto deltas = from.groups.add(timestamp, arrival_ms, now_ms, size)) {
        const double sent_ms = deltas->sent * 1000.0 / sampling_frequency_;
        follow_queue(&from, static_cast<double>(deltas->arrived), sent_ms);
        from.estimator.update(static_cast<double>(deltas->arrived), sent_ms, deltas->size, before);
        from.detector.detect(from.estimator.offset(), sent_ms, from.estimator.count(), 3 * sent_ms);
    }
    if (from.detector.state() != kBweOverusing)
        return;
    const auto incoming = incoming_.rate(now_ms);
    if (incoming && (before != kBweOverusing || rate_control_.is_time_to_reduce_further(now_ms, *incoming)))
        update_estimate(now_ms);
    else
        process(now_ms);
}

/// Counts the groups in a row that came later than those that usually find the path free.
void rbe_single_stream::follow_queue(stream* from, double arrived_ms, double sent_ms)
{
    constexpr double LATE_MS = 60;
    constexpr double UP_MS = 0.2, DOWN_MS = 1;  // so that every sixth group comes as early as that
    from->delay_ms += arrived_ms - sent_ms;
    from->free_delay_ms += std::clamp(from->delay_ms - from->free_delay_ms, -DOWN_MS, UP_MS);
    from->least_delay_ms = std::min(from->least_delay_ms, from->delay_ms);
    if (late_groups_ == -1) {
        // What gets no shorter while less is sent is no queue, but the path. Once may be chance: perhaps this stream
        // had only a few groups since.
        times_no_shorter_ = from->least_delay_ms > from->full_delay_ms - LATE_MS ? times_no_shorter_ + 1 : 0;
        if (times_no_shorter_ >= 2)
            from->free_delay_ms = std::max(from->free_delay_ms, from->least_delay_ms);
    }
    if (late_groups_ >= 0 && from->delay_ms <= from->free_delay_ms + LATE_MS)
        late_groups_ = times_no_shorter_ = 0;
    else
        late_groups_++;
}

/// Where delays are noisy, as large pictures make them, too, the trend tells too late that a queue grows: it may be
/// full by then, and grow no more. That no group finds it empty tells it sooner.
bool rbe_single_stream::finds_lasting_queue()
{
    constexpr int32_t MOST_LATE = 20;
    constexpr int32_t WHILE_IT_EMPTIES = 60;
    if (late_groups_ < MOST_LATE)
        return false;
    late_groups_ = -WHILE_IT_EMPTIES;
    for (auto& [ssrc, each] : streams_)
        each.full_delay_ms = each.least_delay_ms = each.delay_ms;
    return true;
}

void rbe_single_stream::remove_silent_streams(int64_t now_ms)
{
    std::erase_if(streams_, [&](const auto& each) { return now_ms - each.second.last_packet_ms > SILENCE_MS; });
}

/// Streams count the more, the surer their offsets are.
aimd_input rbe_single_stream::judge_together(int64_t now_ms)
{
    double offset = 0, variance = 0, noise = 0;
    uint32_t count = 0;
    bool is_first = true;
    for (const auto& [ssrc, each] : streams_) {
        const double own = each.estimator.offset(), own_variance = each.estimator.offset_variance();
        const double sum = variance + own_variance;
        offset = is_first || sum <= 0 ? own : (variance * own + own_variance * offset) / sum;
        variance = is_first || sum <= 0 ? own_variance : variance * own_variance / sum;
        noise += each.estimator.noise_variance();
        count += each.estimator.count();
        is_first = false;
    }
    combined_detector_.forget_offset();
    combined_detector_.detect(offset, static_cast<double>(now_ms - last_process_ms_), count, -1);
    return {combined_detector_.state(), incoming_.rate(now_ms), noise / static_cast<double>(streams_.size())};
}

void rbe_single_stream::update_estimate(int64_t now_ms)
{
    remove_silent_streams(now_ms);
    if (streams_.empty()) {
        if (options_.reset_forgets_rate)
            rate_control_.reset();
        return;
    }
    aimd_input input;
    if (options_.combines_streams) {
        input = judge_together(now_ms);
    } else {
        double noise = 0;
        for (const auto& [ssrc, each] : streams_) {
            input.usage = std::max(input.usage, each.detector.state());
            noise += each.estimator.noise_variance();
        }
        input.noise_variance = noise / static_cast<double>(streams_.size());
        input.incoming_bitrate = incoming_.rate(now_ms);
    }
    if (input.usage == kBweNormal && finds_lasting_queue())
        input.usage = kBweOverusing;
    rate_control_.update(input, now_ms);
    rate_control_.update_estimate(now_ms);
    if (rate_control_.is_valid())
        process_interval_ms_ = rate_control_.feedback_interval_ms();
}

int64_t rbe_single_stream::time_until_next_process(int64_t now_ms) const
{
    return last_process_ms_ < 0 ? 0 : last_process_ms_ + process_interval_ms_ - now_ms;
}

void rbe_single_stream::process(int64_t now_ms)
{
    if (time_until_next_process(now_ms) > 0)
        return;
    update_estimate(now_ms);
    last_process_ms_ = now_ms;
}

std::optional<uint32_t> rbe_single_stream::latest_estimate() const
{
    const uint32_t latest = rate_control_.is_valid() && !streams_.empty() ? rate_control_.latest() : 0;
    return latest == 0 ? std::nullopt : std::optional(latest);
}

void rbe_single_stream::reset()
{
    if (options_.reset_forgets_rate)
        rate_control_.reset();
    if (options_.reset_keeps_detectors)
        reset_timestamps();
    else
        streams_.clear();
}

void rbe_single_stream::reset_timestamps()
{
    for (auto& [ssrc, each] : streams_)
        each.groups.reset();
}

std::optional<bwe_usage> rbe_single_stream::state_of(uint32_t ssrc) const
{
    const auto found = streams_.find(ssrc);
    return found == streams_.end() ? std::nullopt : std::optional(found->second.detector.state());
}
