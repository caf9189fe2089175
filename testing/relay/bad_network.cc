/// One direction of a network that loses, delays and narrows.

#include "testing/relay/bad_network.h"

#include <algorithm>

namespace {

// 20 bytes of an IPv4 header without options and 8 of UDP.
constexpr size_t IP_AND_UDP = 28;  ///< bytes that go with each datagram
constexpr sim_time OVERTAKEN_BY{20'000};

// From 0 up to but not including 1, so a share of 0 never strikes and a share of 1 does each time.
double chance(std::mt19937& random)
{
    return std::uniform_real_distribution<>()(random);
}

// Fractions survive down to the microsecond: 1.5 becomes 1500.
sim_time milliseconds(double value)
{
    return sim_time(static_cast<int64_t>(value * 1000));
}

}  // namespace

bool network_conditions::set(std::string_view name, double value)
{
    const struct {
        std::string_view name;
        double network_conditions::*member;
    } members[] = {
        {"loss", &network_conditions::loss},           {"burst", &network_conditions::burst},
        {"reordered", &network_conditions::reordered}, {"doubled", &network_conditions::doubled},
        {"delay", &network_conditions::delay_ms},      {"jitter", &network_conditions::jitter_ms},
        {"rate", &network_conditions::rate},           {"queue", &network_conditions::queue_ms},
    };
    for (const auto& each : members)
        if (each.name == name) {
            this->*each.member = value;
            return true;
        }
    return false;
}

/// Two states. Within a burst all is lost, and it ends after `burst` datagrams on average.
bool bad_network::is_lost(const network_conditions& conditions, std::mt19937& random)
{
    if (conditions.loss <= 0)
        return is_in_burst_ = false;
    // Returns before the division by `1 - loss`, which would be 0 here.
    if (conditions.loss >= 1)
        return true;
    const double ends = 1 / std::max(conditions.burst, 1.0);
    // Chosen so that the share of time within bursts equals the loss. For a loss of 0.1 and bursts
    // of 4, `ends` is 0.25 and `begins` about 0.028, and 0.028 / 0.278 is 0.1.
    const double begins = std::min(ends * conditions.loss / (1 - conditions.loss), 1.0);
    is_in_burst_ = is_in_burst_ ? chance(random) >= ends : chance(random) < begins;
    return is_in_burst_;
}

std::vector<sim_time> bad_network::carry(sim_time now, size_t size, bool is_stream,
                                         const network_conditions& conditions, std::mt19937& random)
{
    if (!is_stream && is_lost(conditions, random)) {
        ++lost_;
        return {};
    }
    sim_time leaves = now;
    if (conditions.rate > 0) {
        const auto bits = static_cast<double>((size + IP_AND_UDP) * 8);
        // Time in which the line was idle is not saved up for later.
        free_at_ = std::max(free_at_, now);
        if (!is_stream && free_at_ - now > milliseconds(conditions.queue_ms)) {
            ++overflowed_;
            return {};
        }
        // 1222 bytes make 10,000 bits with their headers, which take 10 ms at 1,000,000 bits per
        // second.
        leaves = free_at_ += milliseconds(bits * 1000 / conditions.rate);
    }
    sim_time arrives = leaves + milliseconds(conditions.delay_ms + chance(random) * conditions.jitter_ms);
    // One that is overtaken leaves `last_arrival_` alone, or those behind it would wait for it.
    // All others arrive no earlier than that, whatever the jitter.
    if (!is_stream && chance(random) < conditions.reordered)
        arrives += OVERTAKEN_BY;
    else
        arrives = last_arrival_ = std::max(arrives, last_arrival_);
    if (!is_stream && chance(random) < conditions.doubled)
        return {arrives, arrives};
    return {arrives};
}
