#pragma once

/// Whether the losses of a stream are random or come in bursts: window after window of its packets is judged.

#include <ko/params/loss_history.h>
#include <pj/types.h>
#include <pjmedia/loss_recovery.h>

enum packet_state : uint8_t {
    PACKET_MISSING = 0,
    PACKET_CAME = 1,
    PACKET_CAME_AGAIN = 2,  ///< the first did not
    PACKET_RECOVERED = 3,   ///< by error correction
};

/// How the last packets came: of two buckets of 1,024 numbers, the newer of which the stream is filling.
struct packet_states {
    static constexpr uint32_t BUCKET_SIZE = 1024;

    /// None when the packet is too old. Newer ones than ever push the oldest out.
    packet_state* find_or_add(uint16_t seq);
    const packet_state* find(uint16_t seq) const;

    bool is_started = false;
    uint32_t newest_bucket = 0;  ///< number / BUCKET_SIZE
    packet_state states[2 * BUCKET_SIZE] = {};
};

using ko_random_loss_config = decltype(ko_plrh_config{}.pl_det_config.rand_loss_det_config);

struct loss_windows {
    bool is_started = false;
    uint16_t first = 0;
    uint16_t last = 0;
    pj_timestamp passed_at;  ///< when the first packet behind the window came
    int32_t count = 0;

    plrh_loss_class verdict = PLRH_LOSS_UNKNOWN;
    pj_timestamp judged_at;
};

/// A packet came. Judges the window when that is due, and counts in `stats`.
plrh_loss_class plrh_detect_random_loss(loss_windows* windows, const packet_states& packets,
                                        const ko_random_loss_config& config, uint16_t seq, const pj_timestamp& now,
                                        plrh_stats* stats);
