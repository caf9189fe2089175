#pragma once

/// Everybody in a group call, as those see it who share its bandwidth out, and how much of that the voices take.

#include <span>

#include <ko/params/sfu.h>
#include <ko/system_context.h>
#include <pjmedia/ko_trov_mcs.h>

using sfu_allocation_params = ko_sfu_params::bitrate_controller_settings;

struct sfu_participant {
    uint16_t pid = KO_NO_PID;
    uint32_t uplink_kbps = 0;
    uint32_t downlink_kbps = 0;
    float uplink_loss = 0;  ///< a share; of self only
    float downlink_loss = 0;
    bool is_video_paused = false;  ///< or stopped
    bool has_speaker_detection = false;
    bool is_speaking = false;    ///< true also without the detection
    uint32_t audio_bitrate = 0;  ///< bps: self sends it, this client receives it from a peer
    uint32_t video_bitrate = 0;  ///< the same
    bool is_muted = false;
    bool shares_screen = false;
};

struct sfu_participants {
    uint16_t self_pid = KO_NO_PID;
    size_t count = 0;
    sfu_participant list[KO_MAX_TROV_PEERS];  ///< self first

    std::span<const sfu_participant> get() const { return {list, count}; }
    /// None when there is no such participant.
    const sfu_participant* find(uint16_t pid) const;
};

/// PJ_EBUG without a media-control session, PJ_EINVAL without self. Under the stream mutex.
pj_status_t ko_trov_sfu_build_participant_info(ko_system_context* context, sfu_participants* out);

struct sfu_sender_video {
    uint16_t pid = KO_NO_PID;
    uint32_t kbps = 0;
};
/// What the last allocation gave to each sender's pictures.
struct sfu_sender_videos {
    size_t count = 0;
    sfu_sender_video list[KO_MAX_TROV_PEERS];
};

struct sfu_audio_reservation {
    uint32_t uplink_kbps = 0;
    uint32_t downlink_kbps = 0;
};
/// Kept free for voices.
struct sfu_audio_reservations {
    uint32_t self_uplink_kbps = 0;
    sfu_audio_reservation list[KO_MAX_TROV_PEERS];  ///< in the order of the participants
};
void ko_trov_sfu_reserve_audio_bandwidth(const sfu_participants& participants, const sfu_allocation_params& params,
                                         const sfu_sender_videos& videos, sfu_audio_reservations* out);

/// At which rate the own voice goes out in a call without pictures, in kbit/s. PJ_EINVAL with nobody else, PJ_ENOTFOUND
/// without self.
pj_status_t ko_trov_sfu_audio_bwa(const sfu_participants& participants,
                                  const sfu_allocation_params::audio_allocation_settings& params, uint32_t* kbps);
