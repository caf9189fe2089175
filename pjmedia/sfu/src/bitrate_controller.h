#pragma once

/// What the bitrate controller keeps for a call. Its doors are in sfu_bitrate_controller.h.

#include <atomic>
#include <optional>

#include <ko/params/sfu.h>

#include "bwa_result.h"
#include "peer_losses.h"
#include "sfu_bitrate_controller.h"
#include "sfu_participants.h"

struct call_media_state;
struct ko_media_control_params;
struct ko_media_params;
struct ko_ts_logger;
struct ko_vid_rc_params;
struct sfu_downlink_settings;

/// In the call's pool, cleared, and under the stream mutex.
struct ko_trov_sfu_bitrate_controller {
    sfu_downlink_settings* downlink = nullptr;

    pj_timestamp created;
    pj_timestamp last_server_result;
    pj_timestamp last_fallback;
    pj_timestamp last_group_update;  ///< two streams for each sender were scheduled first
    pj_timestamp last_log;           ///< of the participants
    pj_timestamp last_allocation;    ///< this client's own
    pj_timestamp last_loss_check;

    ko_bwa_result kept_result;  ///< what `last_bwa_result` of the call's media shows
    uint32_t last_audio_kbps = 0;
    sfu_sender_videos videos;  ///< of this client's last allocation
    sfu_loss_memory audio_loss;
    sfu_loss_memory video_loss[KO_VIDEO_STREAMS];

    std::atomic<int32_t> running_callbacks{0};  ///< for its results
    ko_ts_logger* ts_logger = nullptr;
    int32_t ts_register_ids[KO_VIDEO_STREAMS] = {-1, -1};

    ko_bitrate_controller_stats stats;
    bool had_two_streams = false;       ///< in the last allocation
    bool is_simulcast_allowed = false;  ///< two streams for each sender are possible now
};

/// One step of those that share the bandwidth out: everything that all of them need.
struct sfu_step {
    ko_system_context* context;
    call_media_state& media;
    const ko_media_params& params;
    const ko_sfu_params& sfu;  ///< of them
    ko_trov_sfu_bitrate_controller& controller;
    ko_trov_mcs* session;
    ko_group_call* group;

    const sfu_allocation_params& allocation() const { return sfu.brc_params; }
};
/// None while the call has no controller or no session.
std::optional<sfu_step> begin_sfu_step(ko_system_context* context);

// ---- making ----

pj_status_t ko_trov_sfu_bitrate_controller_create(pj_pool_t* pool, ko_trov_sfu_bitrate_controller** out);
/// Other parameters came into use. `init_bitrate` is the downlink's first estimate; 0: by the parameters.
void ko_trov_sfu_bitrate_controller_update_params(ko_trov_sfu_bitrate_controller* controller,
                                                  const ko_media_params& params, uint32_t init_bitrate);
void ko_trov_sfu_bitrate_controller_set_ts_logger(ko_trov_sfu_bitrate_controller* controller, ko_ts_logger* logger);

// ---- steps ----

/// What all participants have, and what their voices take of it.
struct sfu_bandwidths {
    sfu_participants participants;
    sfu_audio_reservations audio;
};
pj_status_t measure_bandwidths(const sfu_step& step, sfu_bandwidths* out);
/// At most once in a while, unless `force`.
void log_participants(const sfu_step& step, const sfu_participants& participants, bool force);

/// The own camera is on, in a call with pictures.
bool sends_pictures(const sfu_step& step);

/// This client's own allocation, with nothing applied yet. `flags` gets what was in the way of a second stream.
pj_status_t allocate_pictures(const sfu_step& step, const sfu_bandwidths& bandwidths, uint32_t* flags,
                              ko_bwa_result* result);

/// The own voice follows what the peers tell. Without pictures it shares their downlinks with all others.
pj_status_t update_voice(const sfu_step& step, const sfu_participants& participants);

/// Fits a new result to the former one: rates grow slowly, and subscribers stay on their stream.
void ko_trov_sfu_post_process_allocation(const sfu_allocation_params::video_allocation_settings& params,
                                         const ko_bwa_result* former, ko_bwa_result* result);
/// Brings the rates of the server's result below this client's uplink. False when they are.
bool ko_trov_sfu_cap_allocation_by_uplink(uint32_t uplink_kbps, ko_bwa_result* result);
/// The own streams are coded as the result tells. `total` gets their sum in bits per second; it may be none.
pj_status_t ko_trov_sfu_update_video_bitrate_from_allocations(const sfu_step& step, const ko_bwa_result& result,
                                                              uint32_t* total);
/// The same, and the uplink's estimate doesn't grow beyond what is sent.
pj_status_t apply_rates(const sfu_step& step, const sfu_bandwidths& bandwidths, const ko_bwa_result& result);
/// Other peers may get the streams from now on. `direct`: at once, not with an event.
pj_status_t ko_trov_sfu_publish_bwa_result(const sfu_step& step, ko_bwa_result* result, bool direct);

/// The parameters of the downlink's estimator, after the rules that hold.
pj_status_t evaluate_downlink_rules(const sfu_step& step, const rc_rtcp_report& report);
/// What holds for that way whatever the rules say.
void set_downlink_limits(const ko_media_control_params& params, bool has_peers, ko_vid_rc_params* out);
