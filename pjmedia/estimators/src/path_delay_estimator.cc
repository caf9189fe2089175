/// Estimates what a path gives from when each packet was sent and came.

#include "path_delay_estimator.h"

#include <atomic>
#include <cmath>

#include <ko/params/bwe.h>
#include <pjmedia/delay_based_bwe.h>

namespace {

// Turns the sending and arrival times of packets into an estimate of the bitrate. Each packet
// first feeds the measure of the incoming rate and then the packet groups. When a group is
// complete, its delays go through the trendline or the other estimator to the detector, and the
// rate control makes an estimate from the detector's state and the incoming rate. The two switches
// are shared by the whole process but are copied when an estimator is built, so changing them
// doesn't touch existing ones.
constexpr int64_t SILENCE_MS = 2000;
// Times of sending become 24 bits of a fraction of 64 seconds, in the upper bits of a word.
constexpr double MS_PER_TICK = 1000.0 / (1 << 26);
// 5 ms in ticks, of which a second has 1 << 26.
constexpr uint32_t GROUP_TICKS = (5 << 26) / 1000;

std::atomic<bool> smooths_bitrate = false;
std::atomic<bool> uses_trendline = true;

uint32_t timestamp_of(int64_t sent_ms)
{
    // Adding 500 rounds to the nearest step. 1,000 ms becomes 262,144 and, shifted by 8, 1 << 26
    // ticks, which MS_PER_TICK turns back into 1,000 ms. The mask makes the result wrap every 64
    // seconds.
    const auto fraction = static_cast<uint64_t>((static_cast<uint64_t>(sent_ms) << 18) + 500) / 1000;
    return static_cast<uint32_t>(fraction & 0xFFFFFF) << 8;
}

inter_arrival make_groups()
{
    return inter_arrival(GROUP_TICKS, MS_PER_TICK, true);
}

trendline_estimator make_trendline()
{
    constexpr size_t WINDOW = 15;
    constexpr double SMOOTHING = 0.9, GAIN = 4;
    return trendline_estimator(WINDOW, SMOOTHING, GAIN);
}

}  // namespace

void apply_delay_based_bwe_trials(const ko_bwe_params& params)
{
    smooths_bitrate = params.delay_based_bwe_bitrate_estimator_enabled;
    uses_trendline = params.delay_based_bwe_trendline_filter_enabled;
}

// ---- what comes ----

std::optional<double> bitrate_estimator::take_sample(int64_t arrival_ms, uint32_t size)
{
    // The first window is longer, so that the first estimate rests on more packets.
    const int64_t length_ms = estimate_kbps_ < 0 ? 500 : 150;
    const int64_t passed_ms = previous_ms_ < 0 ? 0 : arrival_ms - previous_ms_;
    previous_ms_ = arrival_ms;
    if (passed_ms < 0) {
        bytes_ = 0;
        window_ms_ = 0;
    } else {
        window_ms_ += passed_ms;
        // After a pause longer than a window the bytes from before it would give a false rate.
        // They are dropped, and the rest of the division keeps the phase: 100 ms plus a pause of
        // 400 leaves 50 of a 150 ms window, and no sample.
        if (passed_ms > length_ms) {
            bytes_ = 0;
            window_ms_ %= length_ms;
        }
    }
    std::optional<double> kbps;
    if (window_ms_ >= length_ms) {
        window_ms_ -= length_ms;
        // Bits per millisecond are kilobits per second: 15,000 bytes in 150 ms are 800.
        kbps = static_cast<double>(bytes_) * 8 / static_cast<double>(length_ms);
        bytes_ = 0;
    }
    // Added after the sample is taken, so the packet that closes a window counts in the next.
    bytes_ += size;
    return kbps;
}

void bitrate_estimator::update(int64_t arrival_ms, uint32_t size)
{
    if (!is_smooth_) {
        window_.update(size, arrival_ms);
        const auto rate = window_.rate(arrival_ms);
        estimate_kbps_ = rate ? *rate / 1000.0 : -1;
        return;
    }
    const auto sample = take_sample(arrival_ms, size);
    if (!sample)
        return;
    // Takes the first sample as it is. An estimate of 0 is replaced too, as the next step divides
    // by it.
    if (estimate_kbps_ <= 0) {
        estimate_kbps_ = *sample;
        return;
    }
    // The further a sample lies from the estimate, the less it weighs. At an estimate of 100, a
    // sample of 150 has a variance of 25; with `variance_` at 50, predicted is 55 and the new
    // estimate about 134.
    const double uncertainty = 10 * std::abs(estimate_kbps_ - *sample) / estimate_kbps_;
    const double sample_variance = uncertainty * uncertainty, predicted = variance_ + 5;
    estimate_kbps_ = (sample_variance * estimate_kbps_ + predicted * *sample) / (sample_variance + predicted);
    variance_ = sample_variance * predicted / (sample_variance + predicted);
}

std::optional<uint32_t> bitrate_estimator::bitrate() const
{
    return estimate_kbps_ < 0 ? std::nullopt : std::optional(static_cast<uint32_t>(estimate_kbps_ * 1000));
}

// ---- the estimate ----

delay_based_bwe::delay_based_bwe(bool adapts_to_frame_rate)
    : adapts_(adapts_to_frame_rate),
      uses_trendline_(uses_trendline),
      groups_(make_groups()),
      estimator_(adapts_to_frame_rate),
      trendline_(make_trendline()),
      incoming_(smooths_bitrate)
{
}

/// After a silence the old delays tell nothing. The estimate stays.
void delay_based_bwe::begin_anew()
{
    // The incoming rate, the detector and the rate control are kept.
    groups_ = make_groups();
    estimator_ = overuse_estimator(adapts_);
    trendline_ = make_trendline();
}

void delay_based_bwe::judge(int64_t sent_ms, int64_t arrival_ms, uint32_t size, int64_t now_ms)
{
    const auto deltas = groups_.add(timestamp_of(sent_ms), arrival_ms, now_ms, size);
    // Most packets merely join a group. The detector then keeps the state it had.
    if (!deltas)
        return;
    const double sent_delta_ms = deltas->sent * MS_PER_TICK;
    const double limit_ms = adapts_ ? 3 * sent_delta_ms : -1;
    if (uses_trendline_) {
        trendline_.update(static_cast<double>(deltas->arrived), sent_delta_ms, arrival_ms);
        detector_.detect(trendline_.trend(), sent_delta_ms, trendline_.count(), limit_ms);
    } else {
        // The detector's state passed here is still the one from before this group, as detect runs
        // afterwards.
        estimator_.update(static_cast<double>(deltas->arrived), sent_delta_ms, deltas->size, detector_.state());
        detector_.detect(estimator_.offset(), sent_delta_ms, estimator_.count(), limit_ms);
    }
}

bool delay_based_bwe::update_estimate(int64_t now_ms, std::optional<uint32_t> incoming)
{
    rate_control_.update({detector_.state(), incoming, 0}, now_ms);
    rate_control_.update_estimate(now_ms);
    return rate_control_.is_valid();
}

std::optional<uint32_t> delay_based_bwe::add_packet(int64_t sent_ms, int64_t arrival_ms, uint32_t size, int64_t now_ms)
{
    incoming_.update(arrival_ms, size);
    // The first packet takes this way too.
    if (last_packet_ms_ < 0 || now_ms - last_packet_ms_ > SILENCE_MS)
        begin_anew();
    last_packet_ms_ = now_ms;
    judge(sent_ms, arrival_ms, size, now_ms);

    const auto incoming = incoming_.bitrate();
    // Overuse needn't wait for the regular interval if the rate control agrees to another
    // reduction.
    const bool must_fall =
        detector_.state() == kBweOverusing && incoming && rate_control_.is_time_to_reduce_further(now_ms, *incoming);
    const bool is_due = last_update_ms_ < 0 || now_ms - last_update_ms_ > rate_control_.feedback_interval_ms();
    // If there is no valid estimate yet, the time of the last update stays, so the next packet may
    // try again.
    if ((!must_fall && !is_due) || !update_estimate(now_ms, incoming))
        return {};
    last_update_ms_ = now_ms;
    return rate_control_.latest();
}

std::optional<uint32_t> delay_based_bwe::latest_estimate() const
{
    return rate_control_.is_valid() ? std::optional(rate_control_.latest()) : std::nullopt;
}

void delay_based_bwe::set_estimate(uint32_t bitrate, int64_t now_ms)
{
    rate_control_.set_estimate(bitrate, now_ms);
    update_estimate(now_ms, {});
}
