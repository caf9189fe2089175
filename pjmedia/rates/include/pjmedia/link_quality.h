#pragma once

/// Which peers have a poor link? The quality manager pauses the own video by these counts.
///
/// Under the stream mutex.

#include <span>

#include <pjmedia/rate_control.h>

struct ko_vid_lqm;
struct rc_peer_rr_summary;

struct lqm_counts {
    uint32_t peers = 0;
    uint32_t good = 0;
    uint32_t poor = 0;  ///< the others are not known
};

/// Video of one of the own two streams, or sound, or what comes in: each has its own. It lives in the pool.
pj_status_t ko_vid_lqm_create(pj_pool_t* pool, ko_vid_lqm** out, int32_t stream_id);
void ko_vid_lqm_reset(ko_vid_lqm* manager);

/// For the call's report: pauses of the first own video stream because of a poor network.
struct vqm_uplink_stats {
    bool is_checked = false;  ///< false: the rest is 0
    uint32_t pauses = 0;
    uint32_t failed_pauses = 0;
    uint32_t refused_for_high_rate = 0;
    uint32_t refused_as_too_early = 0;
    uint32_t resumes = 0;
    uint32_t failed_resumes = 0;
    uint32_t ended_by_user = 0;
    uint32_t paused_ms = 0;  ///< with the present pause
    bool is_paused = false;
    uint32_t present_pause_ms = 0;

    // How often a peer's link was judged by the own voice, and how often it was poor; 0 when that isn't kept.
    struct judgements {
        uint32_t count = 0;
        uint32_t poor = 0;
    };
    judgements while_running;
    judgements while_paused;
};
/// The judgements begin anew. Nobody pauses what comes in, so there is nothing to tell of that.
vqm_uplink_stats vqm_take_uplink_stats(ko_vid_quality_manager* manager);

// ---- what the quality manager is told beside rate_control.h; without a manager nothing happens ----

/// The peers' reports about the own voice.
void vqm_update_audio_lqm(ko_vid_quality_manager* manager, int32_t stream_id,
                          std::span<const rc_peer_rr_summary> summaries);
/// Those about one of the own video streams.
void vqm_process_video_rr_summaries(ko_vid_quality_manager* manager, ko_system_context* context, int32_t stream_id,
                                    std::span<const rc_peer_rr_summary> summaries, sender_bwe_update_source source);
/// A peer's estimate came.
pj_status_t ko_vid_state_manager_process_rtcp_remb_for_video(ko_vid_quality_manager* manager,
                                                             ko_system_context* context, int32_t stream_id);
