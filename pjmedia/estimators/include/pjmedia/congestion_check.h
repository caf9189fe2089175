#pragma once

/// Is a path congested, as the reports about a video stream tell? For the rules of the rate controls, and for
/// estimators that may not rise while congestion comes near.

#include <pj/types.h>

struct ko_congestion_thresholds;
struct ko_vid_rc_params;
struct rc_rtcp_report;

/// What counts as a sign; any combination.
enum rc_congestion_signal : uint32_t {
    RC_CONGESTION_RTT = 0x0001,
    RC_CONGESTION_REMOTE_LOSS = 0x0200,  ///< as the peer reports it
    RC_CONGESTION_LOCAL_LOSS = 0x0400,   ///< of what comes from the peer
    RC_CONGESTION_NO_RTCP = 0x0800,
    RC_CONGESTION_NO_DATA = 0x4000,  ///< no media
    RC_CONGESTION_NO_INITIAL_RTT = 0x8000,
};

/// Each verdict includes those below it.
struct rc_congestion {
    bool is_heavy = false;
    bool is_congested = false;
    bool is_approaching = false;
};

/// With an `rtt_ms` of 0, the round-trip time is the report's. Without a report, only a round-trip time tells anything.
/// `thresholds` may be none; those that are set (not -1) take the place of the parameters'.
rc_congestion rc_rtt_congestion_check(const ko_vid_rc_params& params, const rc_rtcp_report* report, uint32_t rtt_ms,
                                      uint32_t signals, const ko_congestion_thresholds* thresholds);
