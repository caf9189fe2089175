#pragma once

/// Shares the bandwidth of a group call out among the pictures of its participants.
///
/// All clients compute the same from what everybody told about his links; each keeps what concerns its own streams.
/// Nothing here takes memory from the heap: it runs some sixty times a second in a large call.

#include "bwa_result.h"
#include "sfu_participants.h"

/// What came of an allocation; any combination.
enum sfu_allocation_flag : uint32_t {
    SFU_NO_SIMULCAST_ON_CELLULAR = 0x01,
    SFU_NO_SIMULCAST_ON_BATTERY = 0x02,
    SFU_UPLINK_TOO_LOW = 0x04,  ///< for a second stream
    SFU_DOWNLINK_TOO_LOW = 0x08,
    SFU_TWO_STREAMS = 0x10,
    SFU_LQ_HIGH_ENOUGH = 0x20,
    SFU_SIMULCAST_SWITCHED_OFF = 0x40,
};

struct sfu_allocation_input {
    const sfu_participants& participants;
    const sfu_audio_reservations& audio;
    const sfu_allocation_params& params;
    uint32_t min_stream_reserve = 0;  ///< bps; 0: by the parameters
    bool is_simulcast_allowed = false;
    const ko_bwa_result* previous = nullptr;
};

struct sfu_allocation {
    ko_bwa_result result;
    uint32_t flags = 0;
    sfu_sender_videos videos;
    // For statistics.
    uint32_t used_uplink_percent = 0;  ///< of this client
    uint32_t used_downlink_percent = 0;
    uint64_t low_uplinks = 0;  ///< too low for pictures; a bit for each participant of the input
    uint64_t low_downlinks = 0;
};
/// PJ_EINVAL when the own streams can't be told apart.
pj_status_t ko_allocate_vid_encode_bitrate(const sfu_allocation_input& input, sfu_allocation* out);
