#pragma once

/// A sender's estimate and how it goes up and down, as all sender-side estimators do it. They differ in what they take
/// for congestion, and in how they combine the estimates of both sides.

#include <mutex>

#include <ko/params/sender_bwe.h>
#include <ko/params/vid_rc.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/sender_bwe.h>

#include "measures.h"

/// What an update did.
enum bwe_action : int32_t {
    BWE_RAMPED_UP = 0,
    BWE_RAMPED_DOWN = 1,
    BWE_HELD = 2,
    BWE_PAUSED = 3,  ///< or nothing yet
};

void bwe_event_counter_add(bwe_event_counter* counter, uint32_t signals);

/// How far an update lowers the estimate.
struct bwe_decrease {
    bool is_congested = false;
    float loss = 0;
    float high_loss = 0;  ///< congestion counts as at least this
    float factor = 0;     ///< share of the loss by which the estimate falls
};

/// `Params` are the estimator's settings. They have the same names in all of them.
template <class Params>
class sender_estimator : public sender_bwe {
public:
    pj_status_t set_remote_bitrate(uint32_t bitrate);
    uint32_t get_remote_bitrate() { return remote_; }
    uint32_t get_sender_bitrate() { return estimate_; }
    uint32_t get_last_target() { return last_target_; }

    /// Most callers hold the stream mutex, but what feedback and the peer's pictures tell comes without it. These two
    /// operations read no parameters, which change under the stream mutex.
    std::mutex mutex;

protected:
    sender_estimator(const sender_bwe_op* table, const Params* params, uint32_t bitrate);

    // ---- both sides' estimates ----

    bool is_remote_above_min() const { return remote_ != 0 && remote_ >= min_remote_; }
    void clamp(uint32_t min, uint32_t max, const char* sender);
    /// True when the estimate fell from `before` because the peer's did, after it had risen: a turning point.
    bool turned_with_remote(uint32_t before);

    // ---- steps ----

    /// False for a while after the last one.
    bool may_increase(const pj_timestamp& now) const;
    bool may_decrease(const pj_timestamp& now) const;
    void decrease(const bwe_decrease& step, bool heeds_remote);
    /// What the peer received of late is surely there: the estimate, or more when a decrease went too low.
    float lower_bound(bool is_congested, uint32_t peer_rx_rate, uint32_t age_ms) const;
    /// By a fixed step, or by a share of the estimate.
    void increase(bool is_additive, float factor);
    void clamp_to_target(uint32_t reserve);
    void note_action(bwe_action action, const pj_timestamp& now);
    /// What the last one did went on until now.
    void add_action_time(uint32_t ms);
    void note_estimate(const pj_timestamp& now);

    // ---- tests of the round-trip time; microseconds ----

    /// The first one is the highest so far.
    void count_rtt(int32_t rtt);
    bool is_above_highest_rtt(int32_t rtt);
    bool is_multiple_of_rtt(int32_t rtt, int32_t base) const;
    bool is_long_rtt(int32_t rtt) const;
    bool lacks_rtt(int32_t rtt, uint32_t segment_ms) const;

    const Params* params_;
    uint32_t estimate_;
    uint32_t initial_bitrate_;
    uint32_t last_target_ = 0;
    uint32_t remote_ = 0;
    uint32_t min_remote_ = 0;  ///< lower remote estimates don't count; 0: not known
    bool has_remote_dropped_ = false;
    bool is_additive_ = false;  ///< the last increase

    uint32_t rtt_count_ = 0;
    int32_t highest_rtt_ = 0;
    uint32_t highest_rtt_count_ = 0;  ///< how often it was exceeded

    uint32_t last_rr_seq_ = 0;
    float loss_ = 0;  ///< of the last update
    pj_timestamp last_update_;
    pj_timestamp last_new_data_;
    pj_timestamp last_increase_;
    pj_timestamp last_decrease_;

    bwe_action last_action_ = BWE_PAUSED;
    bwe_action direction_ = BWE_PAUSED;  ///< up or down, as the last change went
    running_stat estimates_;             ///< of the whole call
    running_stat interval_estimates_;
    sender_bwe_action_stats actions_;
    bwe_event_counter signals_;
};

extern template class sender_estimator<ko_vid_rc_params>;
extern template class sender_estimator<ko_sender_bwe_params>;

/// An operation of the table that calls a method of the estimator, under its lock.
template <auto METHOD>
struct sender_bwe_slot;
template <class Estimator, class Result, class... Args, Result (Estimator::*METHOD)(Args...)>
struct sender_bwe_slot<METHOD> {
    static Result call(sender_bwe* bwe, Args... args)
    {
        auto* estimator = static_cast<Estimator*>(bwe);
        const std::lock_guard lock(estimator->mutex);
        return (estimator->*METHOD)(args...);
    }
};
