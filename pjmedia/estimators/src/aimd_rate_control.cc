/// Raises the estimate while the path takes more, and lowers it when it doesn't.

#include "aimd_rate_control.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double BETA = 0.85;  ///< of what comes when it was too much
/// Of what comes without a queue: the estimate catches up with a peer that doesn't heed it yet. From there it falls
/// when it is too much, and so tells the limit.
constexpr double PROVEN = 0.9;
constexpr int64_t INITIALISATION_MS = 500;
/// Who is silent when the call begins sends next to nothing, which tells nothing of the way.
constexpr uint32_t LEAST_START = 24'000;

}  // namespace

void aimd_rate_control::update(const aimd_input& input, int64_t now_ms)
{
    if (!is_initialised_ && input.incoming_bitrate) {
        if (first_incoming_ms_ < 0) {
            first_incoming_ms_ = now_ms;
        } else if (now_ms - first_incoming_ms_ > INITIALISATION_MS) {
            current_ = std::max(*input.incoming_bitrate, LEAST_START);
            is_initialised_ = true;
        }
    }
    const bool stays_overusing = is_updated_ && input_.usage == kBweOverusing;
    input_ = input;
    if (stays_overusing)
        input_.usage = kBweOverusing;
    is_updated_ = true;
}

uint32_t aimd_rate_control::update_estimate(int64_t now_ms)
{
    return current_ = std::min(change(current_, input_.incoming_bitrate.value_or(current_), now_ms), max_);
}

void aimd_rate_control::set_estimate(uint32_t bitrate, int64_t now_ms)
{
    is_updated_ = is_initialised_ = true;
    current_ = std::min(change(bitrate, bitrate, now_ms), max_);
}

uint32_t aimd_rate_control::change(uint32_t from, uint32_t incoming, int64_t now_ms)
{
    if (!is_updated_ || (!is_initialised_ && input_.usage != kBweOverusing))
        return current_;
    is_updated_ = false;
    if (input_.usage == kBweUnderusing) {
        step_ = step::HOLD;
    } else if (input_.usage == kBweOverusing) {
        step_ = step::DECREASE;
    } else if (step_ == step::HOLD) {
        last_change_ms_ = now_ms;
        step_ = step::INCREASE;
    }

    double bitrate = from;
    if (step_ == step::INCREASE)
        bitrate = increase(from, now_ms, incoming / 1000.0);
    if (step_ == step::DECREASE) {
        bitrate = decrease(from, incoming);
        step_ = step::HOLD;
    }
    if (input_.usage != kBweUnderusing)
        last_change_ms_ = now_ms;
    // Nobody knows what happens far above what really comes.
    if ((incoming > 100'000 || bitrate > 150'000) && bitrate > 1.5 * incoming) {
        last_change_ms_ = now_ms;
        return current_;
    }
    return static_cast<uint32_t>(bitrate);
}

double aimd_rate_control::deviation() const
{
    return std::sqrt(max_variance_ * average_max_kbps_);
}

double aimd_rate_control::increase(uint32_t from, int64_t now_ms, double incoming_kbps)
{
    if (average_max_kbps_ >= 0 && incoming_kbps > average_max_kbps_ + 3 * deviation()) {
        is_near_max_ = false;
        average_max_kbps_ = -1;
    }
    const int64_t passed_ms = last_change_ms_ < 0 ? 1000 : now_ms - last_change_ms_;
    const auto grow = [&](double by_second) {
        const double factor = std::pow(by_second, static_cast<double>(std::min<int64_t>(passed_ms, 1000)) / 1000);
        return from + std::max((factor - 1) * from, 1000.0);
    };
    if (from < PROVEN * incoming_kbps * 1000)
        return std::min(grow(1.5), PROVEN * incoming_kbps * 1000);
    return is_near_max_ ? from + near_max_rate() * static_cast<double>(passed_ms) / 1000 : grow(1.08);
}

double aimd_rate_control::decrease(uint32_t from, uint32_t incoming)
{
    is_initialised_ = true;
    const double incoming_kbps = incoming / 1000.0;
    double bitrate = min_;
    if (incoming >= min_) {
        bitrate = BETA * incoming + 0.5;
        if (bitrate > from) {
            if (is_near_max_)
                bitrate = BETA * average_max_kbps_ * 1000 + 0.5;
            bitrate = std::min<double>(bitrate, from);
        }
    }
    is_near_max_ = true;
    if (incoming_kbps < average_max_kbps_ - 3 * (average_max_kbps_ >= 0 ? deviation() : 0))
        average_max_kbps_ = -1;
    update_max(incoming_kbps);
    return bitrate;
}

void aimd_rate_control::update_max(double incoming_kbps)
{
    average_max_kbps_ = average_max_kbps_ < 0 ? incoming_kbps : 0.95 * average_max_kbps_ + 0.05 * incoming_kbps;
    const double distance = average_max_kbps_ - incoming_kbps;
    const double normalised = distance * distance / std::max(average_max_kbps_, 1.0);
    max_variance_ = std::clamp(0.95 * max_variance_ + 0.05 * normalised, 0.4, 2.5);
}

/// One packet more in each response time, but in steps of one size for all but the slowest: so those who share a link
/// come to equal shares.
double aimd_rate_control::near_max_rate() const
{
    constexpr double PICTURES_PER_SECOND = 30, PACKET_BITS = 9600, DETECTION_MS = 100;
    const double picture_bits = current_ / PICTURES_PER_SECOND;
    const double packet_bits = picture_bits / std::max(std::ceil(picture_bits / PACKET_BITS), 1.0);
    return std::clamp(packet_bits * 1000 / (static_cast<double>(rtt_ms_) + DETECTION_MS), 4000.0, 12'000.0);
}

bool aimd_rate_control::is_time_to_reduce_further(int64_t now_ms, uint32_t incoming_bitrate) const
{
    if (now_ms - last_change_ms_ >= std::clamp<int64_t>(rtt_ms_, 10, 200))
        return true;
    return is_initialised_ && static_cast<double>(current_) - incoming_bitrate > 1.05 * incoming_bitrate;
}

int64_t aimd_rate_control::feedback_interval_ms() const
{
    return std::clamp<int64_t>(static_cast<int64_t>(640'000 / (0.05 * std::max(current_, 1u)) + 0.5), 200, 1000);
}

bool aimd_rate_control::set_min_max(uint32_t min, uint32_t max)
{
    if (max < min)
        return false;
    min_ = min;
    max_ = max;
    current_ = std::clamp(current_, min, max);
    return true;
}

void aimd_rate_control::set_min(uint32_t min)
{
    min_ = min;
    current_ = std::max(current_, min);
}

void aimd_rate_control::reset()
{
    const uint32_t min = min_, max = max_;
    *this = {};
    set_min_max(min, max);
}
