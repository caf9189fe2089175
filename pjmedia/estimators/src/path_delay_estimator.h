#pragma once

/// Estimates what a path gives from when each packet was sent and came, whatever stream it belongs to. The owner
/// serialises its use. Bit rates are in bits per second, times in ms.

#include <pjmedia/bitrate_window.h>

#include "aimd_rate_control.h"
#include "packet_groups.h"

/// What comes, measured over half a second at first and then more often, and smoothed by how sure it is.
class bitrate_estimator {
public:
    /// Without `is_smooth` it is what came within the last second.
    explicit bitrate_estimator(bool is_smooth) : is_smooth_(is_smooth) {}
    void update(int64_t arrival_ms, uint32_t size);
    std::optional<uint32_t> bitrate() const;

private:
    std::optional<double> take_sample(int64_t arrival_ms, uint32_t size);

    bool is_smooth_;
    bitrate_window window_;
    uint64_t bytes_ = 0;
    int64_t window_ms_ = 0;  ///< that have passed
    int64_t previous_ms_ = -1;
    double estimate_kbps_ = -1;
    double variance_ = 50;
};

class delay_based_bwe {
public:
    /// With `adapts_to_frame_rate` a trend counts the sooner, the closer packets follow each other.
    explicit delay_based_bwe(bool adapts_to_frame_rate);

    /// A new estimate, when this packet brings one.
    std::optional<uint32_t> add_packet(int64_t sent_ms, int64_t arrival_ms, uint32_t size, int64_t now_ms);
    /// None before the first one.
    std::optional<uint32_t> latest_estimate() const;
    void set_estimate(uint32_t bitrate, int64_t now_ms);
    void set_min(uint32_t bitrate) { rate_control_.set_min(bitrate); }
    void set_rtt(int64_t rtt_ms) { rate_control_.set_rtt(rtt_ms); }
    void reset_timestamps() { groups_.reset(); }
    bwe_usage state() const { return detector_.state(); }

private:
    void begin_anew();
    void judge(int64_t sent_ms, int64_t arrival_ms, uint32_t size, int64_t now_ms);
    bool update_estimate(int64_t now_ms, std::optional<uint32_t> incoming);

    bool adapts_;
    bool uses_trendline_;
    inter_arrival groups_;
    overuse_estimator estimator_;
    trendline_estimator trendline_;
    overuse_detector detector_;
    bitrate_estimator incoming_;
    aimd_rate_control rate_control_;
    int64_t last_packet_ms_ = -1;
    int64_t last_update_ms_ = -1;
};
