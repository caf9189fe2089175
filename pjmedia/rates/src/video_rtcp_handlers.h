#pragma once

/// Steps of a video rate control, for the handlers of RTCP and for the quality manager. Under the stream mutex.

#include <span>

#include <pjmedia/rate_control_state.h>
#include <pjmedia/sender_bwe.h>

/// The estimator and the rate control of one of the own streams look at what the peers report, and the peers learn what
/// they may send. `summaries` is empty or has room for RC_MAX_PEERS. PJ_EIGNORED when nothing was reported.
pj_status_t rc_run_video_step(ko_system_context* context, int32_t stream_id, sender_bwe_update_source source,
                              std::span<rc_peer_rr_summary> summaries);
/// The same after a peer told its own estimate, or what it wants at most: the link is not looked at.
pj_status_t rc_run_remb_step(ko_system_context* context, int32_t stream_id);
