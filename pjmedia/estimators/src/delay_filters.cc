/// Whether the delay of packets grows.

#include "delay_filters.h"

#include <algorithm>
#include <cmath>

namespace {

// Judges from the spacing of packet groups whether a queue grows on the way. The overuse_estimator
// is a Kalman filter over two values, delay per byte and a remaining offset; the
// trendline_estimator fits a straight line through the smoothed sum of delays. The detector scales
// the offset it is given by the number of groups and demands that it stay high for a while. The
// filter takes a verdict as input and learns its noise only while that is kBweNormal, so that a
// growing queue doesn't pass for noise.
constexpr uint32_t MAX_COUNT = 1000;
constexpr double PICTURE_PERIOD_MS = 1000.0 / 30;
constexpr double PROCESS_NOISE[2] = {1e-13, 1e-3};
/// A queue empties bit by bit. A delay that falls by so much at once, as after a sleep or on another path, would long
/// look like one.
constexpr double LEAST_JUMP_MS = 500;
constexpr double OVERUSING_MS = 100;
/// The same for all who share a link: whoever noticed a queue later than the others would take what they give up.
constexpr double TREND_THRESHOLD = 12.5;

}  // namespace

// ---- the filter for single streams ----

double overuse_estimator::update_shortest_period(double sent_ms)
{
    // Slots not yet written hold the largest double, so the minimum ignores them. Once the ring is
    // full, the oldest of the 60 periods is overwritten.
    periods_[next_period_++ % periods_.size()] = sent_ms;
    return std::ranges::min(periods_);
}

void overuse_estimator::update_noise(double residual, double period_ms)
{
    const double per_second = adapts_ && period_ms > 0 ? 1000 / period_ms : 30;
    const double start_up = adapts_ && period_ms > 0 ? 10 * per_second : 300;
    const double alpha = count_ > start_up ? 0.002 : 0.01;
    // The exponent makes forgetting depend on time, not on the number of groups: at 30 per second
    // a period of 10 ms gives 0.3, one of 33.3 ms gives 1.
    const double beta = std::pow(1 - alpha, period_ms * per_second / 1000);
    average_noise_ = beta * average_noise_ + (1 - beta) * residual;
    const double distance = average_noise_ - residual;
    // The floor of 1 keeps the denominator in update() above zero and the gain from growing
    // without bound on a quiet link.
    noise_variance_ = std::max(beta * noise_variance_ + (1 - beta) * distance * distance, 1.0);
}

void overuse_estimator::update(double arrived_ms, double sent_ms, double size_delta, bwe_usage usage)
{
    // Sent 600 ms after the last group but arrived 50 ms after it: 550 ms of delay vanished.
    // Everything learnt is dropped except adapts_, and this group isn't counted.
    if (sent_ms - arrived_ms >= LEAST_JUMP_MS) {
        *this = overuse_estimator(adapts_);
        return;
    }
    const double period_ms = update_shortest_period(sent_ms);
    count_ = std::min(count_ + 1, MAX_COUNT);

    auto& e = covariance_;
    // The period just stored is among those compared, so when divided by sent_ms the scale is at
    // most 1.
    const double scale = period_ms / (adapts_ && sent_ms > 0 ? sent_ms : PICTURE_PERIOD_MS);
    e[0][0] += scale * PROCESS_NOISE[0];
    e[1][1] += scale * PROCESS_NOISE[1];
    // The offset already moves against the verdict. More variance raises the gain, so that the
    // filter follows the turn faster.
    const bool turns = (usage == kBweOverusing && offset_ < previous_offset_) ||
                       (usage == kBweUnderusing && offset_ > previous_offset_);
    if (turns)
        e[1][1] += 10 * scale * PROCESS_NOISE[1];

    // With 20 ms between sendings, 26 between arrivals, 128 bytes more and the initial slope, size
    // explains 2 ms; at offset 0 the residual is 4.
    const double residual = arrived_ms - sent_ms - slope_ * size_delta - offset_;
    const double largest = 3 * std::sqrt(noise_variance_);
    // Outliers are cut to three standard deviations for the noise only; the state below takes the
    // whole residual.
    if (usage == kBweNormal)
        update_noise(std::clamp(residual, -largest, largest), period_ms);

    const double h[2] = {size_delta, 1};
    const double eh[2] = {e[0][0] * h[0] + e[0][1] * h[1], e[1][0] * h[0] + e[1][1] * h[1]};
    const double denominator = noise_variance_ + h[0] * eh[0] + h[1] * eh[1];
    const double gain[2] = {eh[0] / denominator, eh[1] / denominator};
    // Both old rows are needed for each new one, so the update can't read from the matrix it
    // writes.
    const double old[2][2] = {{e[0][0], e[0][1]}, {e[1][0], e[1][1]}};
    for (int row = 0; row < 2; ++row)
        for (int column = 0; column < 2; ++column)
            e[row][column] = old[row][column] - gain[row] * (h[0] * old[0][column] + h[1] * old[1][column]);
    slope_ += gain[0] * residual;
    previous_offset_ = offset_;
    offset_ += gain[1] * residual;
}

// ---- the trend ----

void trendline_estimator::update(double arrived_ms, double sent_ms, int64_t arrival_ms)
{
    count_ = std::min(count_ + 1, MAX_COUNT);
    accumulated_ms_ += arrived_ms - sent_ms;
    smoothed_ms_ = smoothing_ * smoothed_ms_ + (1 - smoothing_) * accumulated_ms_;
    history_.push_back({static_cast<double>(arrival_ms), smoothed_ms_});
    if (history_.size() > window_)
        history_.pop_front();
    // Until the window is full the slope stays 0, which reads as no trend.
    if (history_.size() < window_)
        return;

    double mean_arrival = 0, mean_delay = 0;
    for (const point& each : history_) {
        mean_arrival += each.arrival_ms;
        mean_delay += each.delay_ms;
    }
    mean_arrival /= static_cast<double>(window_);
    mean_delay /= static_cast<double>(window_);
    double numerator = 0, denominator = 0;
    for (const point& each : history_) {
        const double x = each.arrival_ms - mean_arrival;
        numerator += x * (each.delay_ms - mean_delay);
        denominator += x * x;
    }
    // If all groups arrived in the same millisecond no line can be fitted, and the last slope
    // stands.
    if (denominator > 0)
        slope_ = numerator / denominator;
}

// ---- the judgement ----

bwe_usage overuse_detector::detect(double offset, double sent_ms, uint32_t count, double limit_ms)
{
    if (count < 2)
        return kBweNormal;
    // The factor stops at 60: an offset of 0.25 gives 12.5 after 50 groups, not yet above the
    // threshold, and 15 from 60 on.
    const double trend = std::min(count, 60u) * offset;
    const double previous = previous_offset_;
    previous_offset_ = offset;
    if (trend <= TREND_THRESHOLD) {
        overusing_ms_ = -1;
        overusing_count_ = 0;
        return state_ = trend < -TREND_THRESHOLD ? kBweUnderusing : kBweNormal;
    }
    // A negative time means that no run has begun. The first group counts half, since the growth
    // may have begun anywhere within it: at 60 ms each, the sums are 30, 90 and 150, and the third
    // exceeds 100.
    overusing_ms_ = overusing_ms_ < 0 ? sent_ms / 2 : overusing_ms_ + sent_ms;
    ++overusing_count_;
    const bool lasts = (limit_ms > 0 && overusing_ms_ > limit_ms) || overusing_ms_ > OVERUSING_MS;
    if (lasts && overusing_count_ > 1 && offset >= previous) {
        overusing_ms_ = 0;
        overusing_count_ = 0;
        state_ = kBweOverusing;
    }
    // While a run hasn't lasted long enough, the earlier verdict stands, whichever it was.
    return state_;
}
