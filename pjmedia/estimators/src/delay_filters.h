#pragma once

/// Whether the delay of packets grows: two filters that find the trend in noisy times, and the detector that judges it.

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <limits>

enum bwe_usage : int32_t { kBweNormal = 0, kBweUnderusing = 1, kBweOverusing = 2 };

/// Estimates by how much each group came late, and how noisy that is.
class overuse_estimator {
public:
    /// `adapts_to_frame_rate`: for streams whose packets come at other rates than pictures do.
    explicit overuse_estimator(bool adapts_to_frame_rate) : adapts_(adapts_to_frame_rate)
    {
        periods_.fill(std::numeric_limits<double>::max());
    }

    void update(double arrived_ms, double sent_ms, double size_delta, bwe_usage usage);
    double offset() const { return offset_; }
    double offset_variance() const { return covariance_[1][1]; }
    double noise_variance() const { return noise_variance_; }
    uint32_t count() const { return count_; }

private:
    double update_shortest_period(double sent_ms);
    void update_noise(double residual, double period_ms);

    bool adapts_;
    uint32_t count_ = 0;
    double slope_ = 8.0 / 512;  ///< ms per byte
    double offset_ = 0;
    double previous_offset_ = 0;
    double covariance_[2][2] = {{100, 0}, {0, 0.1}};
    double average_noise_ = 0;
    double noise_variance_ = 50;
    std::array<double, 60> periods_;  ///< between the last groups, ms; a ring
    size_t next_period_ = 0;
};

/// The slope of the accumulated delay.
class trendline_estimator {
public:
    trendline_estimator(size_t window, double smoothing, double gain)
        : window_(window), smoothing_(smoothing), gain_(gain)
    {
    }

    void update(double arrived_ms, double sent_ms, int64_t arrival_ms);
    double trend() const { return slope_ * gain_; }
    uint32_t count() const { return count_; }

private:
    struct point {
        double arrival_ms;
        double delay_ms;
    };
    size_t window_;
    double smoothing_;
    double gain_;
    uint32_t count_ = 0;
    double accumulated_ms_ = 0;
    double smoothed_ms_ = 0;
    double slope_ = 0;
    std::deque<point> history_;
};

class overuse_detector {
public:
    /// `limit_ms` above 0 shortens the time for which the trend must last.
    bwe_usage detect(double offset, double sent_ms, uint32_t count, double limit_ms);
    bwe_usage state() const { return state_; }
    void forget_offset() { previous_offset_ = 0; }

private:
    double previous_offset_ = 0;
    bwe_usage state_ = kBweNormal;
    double overusing_ms_ = -1;
    uint16_t overusing_count_ = 0;
};
