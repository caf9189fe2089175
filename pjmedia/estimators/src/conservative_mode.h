#pragma once

/// Keeps an estimate below what brought congestion before, on slow links. After a decrease it waits before it lets the
/// estimate explore higher rates, and waits longer each time when the link goes on failing there.

#include <pjmedia/sender_bwe.h>
#include <pjmedia/utils/ema_filter.h>

struct ko_vid_rc_params;

enum conservative_state : int32_t {
    kConservativeOff = 0,
    kConservativeLearning = 1,
    kConservativeFastLink = 2,
    kConservativeLowEstimate = 3,
    kConservativeHeld = 4,    ///< no increase
    kConservativeCapped = 5,  ///< none above the cap
    kConservativeExploring = 6,
};

class conservative_mode {
public:
    explicit conservative_mode(const ko_vid_rc_params* params);

    /// For good.
    void stop() { is_stopped_ = true; }
    void stop_by_initial_bitrate(uint32_t bitrate);

    /// What the last update left lasted for `since_update_ms`.
    void begin_update(uint32_t estimate, uint32_t since_update_ms, const pj_timestamp& now);
    /// The estimate is about to fall.
    void on_ramp_down(uint32_t estimate, bool is_congested, const pj_timestamp& now);
    void end_update(uint32_t estimate, const pj_timestamp& now);

    conservative_state state(uint32_t estimate, const pj_timestamp& now) const;
    /// The most that an estimate which is held or capped may be.
    float cap() const;

    const ema_filter& ramp_down_ceiling() const { return ramp_down_ceiling_; }
    const ema_filter& congestion_ceiling() const { return congestion_ceiling_; }
    const sender_bwe_conservative_stats& stats() const { return stats_; }
    void reset_stats() { stats_ = {}; }

private:
    const ema_filter& ceiling() const;
    bool is_waiting(const pj_timestamp& now) const;
    /// True when the wait begins anew.
    bool adapt_wait(uint32_t estimate, float ceiling_before, conservative_state state_now);

    const ko_vid_rc_params* params_;
    bool is_stopped_ = false;
    conservative_state last_state_ = kConservativeOff;  ///< that the last update left
    pj_timestamp wait_start_;                           ///< 0: none
    uint32_t wait_ms_;
    ema_filter ramp_down_ceiling_;   ///< estimates that fell
    ema_filter congestion_ceiling_;  ///< those that fell because of congestion
    sender_bwe_conservative_stats stats_;
};
