#pragma once

/// The quality manager protects the sound of a call whose network can't carry the own pictures too. When peers have a
/// poor link though the pictures take as little as they can, it pauses them for a while.
///
/// Under the stream mutex. Without a manager nothing happens.

#include <span>

#include <pjmedia/sender_bwe.h>

struct ko_media_params;
struct ko_system_context;
struct ko_vid_quality_manager;
struct participant_media;
struct rc_peer_rr_summary;

/// In the pool, and with the own streams of `self`, which have their rate controls already.
pj_status_t ko_vid_quality_manager_create(pj_pool_t* pool, const ko_media_params& params, participant_media* self,
                                          ko_vid_quality_manager** out);
void vqm_apply_params(ko_vid_quality_manager* manager, const ko_media_params& params);

// ---- reports ----

/// Whether reports about the own stream count now: not while it is paused. Once a second a pause may end here. True
/// without a manager.
bool vid_disable_unpause(ko_vid_quality_manager* manager, int32_t stream_id, bool is_periodic);
/// What the peers reported about the own stream when its rate control made its last step.
void vqm_process_video_rr_summaries(ko_vid_quality_manager* manager, int32_t stream_id,
                                    std::span<const rc_peer_rr_summary> summaries);
/// The same about the own voice.
void vqm_update_audio_lqm(ko_vid_quality_manager* manager, int32_t stream_id,
                          std::span<const rc_peer_rr_summary> summaries);

// In calls that the application gave a manager, these do what process_rtcp_rr_for_participant() and
// process_rtcp_remb_for_participant() do in others.

pj_status_t ko_vid_quality_manager_process_rtcp_remb_for_video(ko_vid_quality_manager* manager,
                                                               ko_system_context* context, int32_t stream_id,
                                                               sender_bwe_update_source source);
pj_status_t ko_vid_state_manager_process_rtcp_remb_for_video(ko_vid_quality_manager* manager,
                                                             ko_system_context* context, int32_t stream_id);

// ---- what happens in the call ----

enum vqm_resume_reason : int32_t {
    VQM_PEER_LEFT = 1,  ///< one is left
    VQM_PEER_JOINED = 2,
};
/// The links are others now: all pauses end.
void vid_disable_resume(ko_vid_quality_manager* manager, vqm_resume_reason reason);
/// Forgets what it found out about the links.
void vqm_reset_monitors(ko_vid_quality_manager* manager);
/// The user turned the camera on or off. While it is off the manager leaves its pause alone.
void vqm_set_user_enabled(ko_vid_quality_manager* manager, bool enabled);

// ---- for the call's report ----

/// Pauses of the first own video stream because of a poor network.
struct vqm_uplink_stats {
    bool is_checked = false;  ///< false: the rest is 0
    uint32_t pauses = 0;
    uint32_t failed_pauses = 0;
    uint32_t refused_for_high_rate = 0;  ///< the pictures could still take less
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
