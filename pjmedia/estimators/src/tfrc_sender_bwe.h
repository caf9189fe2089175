#pragma once

/// The estimator of what may be sent as video. Reports of the peer bring the estimate down when they tell of losses or
/// congestion, and up while the link is clean.

#include <pjmedia/fast_ramp.h>

#include "conservative_mode.h"
#include "sender_estimator.h"
#include "slide_window.h"
#include "tfrc_time_series.h"

/// One look at the link.
struct tfrc_update {
    const rc_rtcp_report& report;
    sender_bwe_update_source source;
    pj_timestamp now;
    uint32_t segment_ms;       ///< age of the call's current part
    uint32_t since_update_ms;  ///< since the look before
    uint32_t before;           ///< the estimate as it was
    uint32_t signals = 0;      ///< bwe_signal
    float low_loss = 0;        ///< above it nothing rises
    bwe_decrease decrease = {};
    conservative_state conservative = kConservativeOff;

    bool is_sfu_downlink() const { return report.sfu.is_sfu && report.sfu.is_downlink; }
    const char* link() const { return !report.sfu.is_sfu ? "E2E" : report.sfu.is_downlink ? "SFU_DL" : "SFU_UL"; }
};

/// Where ceilings come from.
enum ceiling_source : int32_t {
    ENUM_UPDATE_CEILING_STATS_FROM_TURNING_POINT = 0,
    ENUM_UPDATE_CEILING_STATS_FROM_HBWE = 1,  ///< earlier calls
};

/// Where the rise of the estimate should stop.
struct ramp_up_ceiling {
    int32_t rate = 0;
    int32_t adjusted = 0;  ///< somewhat below
    bool is_close = false;
};

class tfrc_sender_bwe : public sender_estimator<ko_vid_rc_params> {
public:
    tfrc_sender_bwe(const sender_bwe_op* table, const ko_vid_rc_params* params, uint32_t bitrate);

    void clamp_bitrate(uint32_t min, uint32_t max);
    uint32_t get_target_bitrate();
    pj_status_t update(const rc_rtcp_report* report, sender_bwe_update_source source);
    bool get_inflection_reached() { return is_inflection_reached_; }
    float get_loss_ratio() { return loss_; }
    void get_stats(sender_bwe_stats* stats);
    void reset_stats();
    void take_probed_bitrate(uint32_t probed, uint32_t min, uint32_t max);
    pj_status_t get_estimate_info(int32_t* ceiling, int32_t* congestion_ceiling);
    pj_status_t set_fast_ramp_controller(ko_fast_ramp_controller* controller)
    {
        fast_ramp_ = controller;
        return PJ_SUCCESS;
    }
    ko_fast_ramp_controller* get_fast_ramp_controller() { return fast_ramp_; }
    bool has_ramped_down() { return last_decrease_.u64 != 0; }
    pj_status_t set_init_bitrate(uint32_t bitrate);
    pj_status_t on_freeze_msg(bool is_frozen);
    pj_status_t set_history_bitrate(uint32_t bitrate);
    pj_status_t get_hbwe_state(history_based_bwe_state* state);

    pj_status_t set_history_min_rtt(uint32_t rtt_ms);
    void set_ts_logger(ko_ts_logger* logger, int32_t participant_id);
    void flush_ts_events();
    pj_status_t open_log_file(const char* directory);

private:
    // ---- an update, in the order of its steps ----

    bool tells_nothing(tfrc_update& step);
    bool is_too_early(const tfrc_update& step) const;
    void measure_loss(tfrc_update& step);
    void signal_loss(tfrc_update& step);
    bool may_ramp_down(const tfrc_update& step) const;
    void heed_conservative_mode(tfrc_update& step);
    void ramp_down(const tfrc_update& step);
    void bound_decrease(const tfrc_update& step);
    bool may_ramp_up(const tfrc_update& step) const;
    bool is_media_undershooting(const tfrc_update& step) const;
    void ramp_up(const tfrc_update& step);
    void raise_estimate(const tfrc_update& step);
    void hold(const tfrc_update& step);
    void track_turning_point(const tfrc_update& step);
    void finish(const tfrc_update& step);

    bool is_remote_valid() const;
    bool is_fast_ramp_stopped() const;
    void end_fast_ramp(const tfrc_update& step);
    void end_fast_ramp_at_max(const tfrc_update& step);

    // ---- signs of congestion: tfrc_signals.cc ----

    void collect_signals(tfrc_update& step);
    void feed_windows(const tfrc_update& step);
    bool rtt_indicates_congestion(const running_stat& rtt, uint32_t min_average, uint32_t segment_ms);
    bool is_above_usual_rtt(int32_t rtt);
    bool is_above_history_rtt(const running_stat& rtt);
    bool is_above_min_rtt(const running_stat& rtt, uint32_t min_average);
    bool is_rtt_too_long(int32_t rtt, uint32_t segment_ms) const;
    bool is_rtt_rising();
    bool is_on_hold(int32_t rtt) const;
    bool lacks_first_rtt(const tfrc_update& step) const;
    bool lacks_new_data(const tfrc_update& step);
    bool goes_by_packets(const tfrc_update& step) const;
    void classify_loss(tfrc_update& step);
    uint32_t max_freeze_distance_ms() const;
    void heed_freeze(tfrc_update& step);
    void correlate_freeze(const pj_timestamp& now);

    // ---- where the capacity lies: tfrc_ceiling.cc ----

    void update_ceiling_stats(bool is_congested, uint32_t rate, ceiling_source source);
    int32_t ceiling() const;
    bool is_additive_step(const tfrc_update& step) const;
    bool heeds_history(const tfrc_update& step) const;
    void history_based_bwe_update_ceiling(const tfrc_update& step);
    void rise_by_history(const tfrc_update& step);
    void history_based_bwe_instant_ramp_up(const tfrc_update& step);
    void restart_fast_ramp(const tfrc_update& step);

    // ---- no rise near the ceiling: tfrc_ramp_pause.cc ----

    ramp_up_ceiling handle_pause_and_resume_ramp_up(const tfrc_update& step);
    ramp_up_ceiling find_ceiling(const rc_rtcp_report& report) const;
    void fall_back(const pj_timestamp& now);
    void pause_by_signals(const tfrc_update& step);

    // ---- what it tells about itself: tfrc_records.cc ----

    void log_summary(const tfrc_update& step) const;
    void log_ml_features(const tfrc_update& step);
    void close_log_file();

    bool is_inflection_reached_ = false;  ///< the remote estimate counts too
    sender_bwe_rtt_counts rtt_counts_;
    int32_t previous_rtt_ = 0;  ///< microseconds, as the next ones
    uint32_t rtt_average_ = 0;
    int32_t min_rtt_ = 0;
    pj_timestamp fast_rr_loss_time_;  ///< when a packet's header last told of many losses
    pj_timestamp last_congestion_;
    pj_timestamp last_freeze_;  ///< that was not brought together with congestion yet
    pj_timestamp new_freeze_;   ///< since the last update
    sender_bwe_freeze_counts freezes_;

    slide_window rtts_;
    slide_window rtt_times_;  ///< ms since the segment's start
    slide_window video_sent_;
    slide_window video_received_;  ///< by the peer
    slide_window all_sent_;
    slide_window all_received_;
    slide_window sender_estimates_;
    uint32_t last_video_tx_rate_ = 0;
    uint32_t last_tx_rate_ = 0;

    running_stat ceilings_;
    running_stat congestion_ceilings_;
    running_stat interval_congestion_ceilings_;
    uint32_t ceilings_seen_ = 0;
    float ceiling_average_ = 0;
    conservative_mode conservative_;

    history_based_bwe_state history_;
    bool is_fast_ramp_restarted_ = false;
    uint32_t history_min_rtt_ms_ = 0;  ///< 0: not known

    bool is_ramp_up_paused_ = false;
    pj_timestamp pause_time_;
    pj_timestamp last_fallback_;

    ko_fast_ramp_controller* fast_ramp_ = nullptr;
    tfrc_time_series time_series_;
};
