#pragma once

/// Which peers have a poor link? The last reports of each tell it.

#include <cstdint>
#include <span>

#include <pjmedia/rate_control_state.h>

struct ko_uplink_quality_params;

enum lqm_grade : uint8_t { LQM_UNKNOWN = 0, LQM_GOOD = 1, LQM_POOR = 2 };

/// What a peer receives, from the growth of its bytes over some seconds.
struct lqm_bps {
    ema_filter average;
    pj_timestamp window_start;  ///< 0: the next report begins one
    uint32_t start_bytes = 0;
    uint32_t last_bytes = 0;
    bool is_restarting = false;  ///< what comes at first doesn't count
};

struct lqm_peer_state {
    static constexpr int32_t HISTORY = 10;

    lqm_grade recent[HISTORY] = {};
    int32_t next = 0;
    pj_timestamp last_rtcp_time;
    uint32_t last_rr_seq = 0;
    lqm_grade grade = LQM_UNKNOWN;
    lqm_bps bps;
};

struct lqm_counts {
    uint32_t peers = 0;
    uint32_t good = 0;
    uint32_t poor = 0;  ///< the others are not known
};

/// By the place of each peer's summary.
struct ko_vid_lqm {
    lqm_peer_state peers[RC_MAX_PEERS];
};

lqm_counts lqm_update(ko_vid_lqm* manager, const ko_uplink_quality_params& params,
                      std::span<const rc_peer_rr_summary> summaries);
