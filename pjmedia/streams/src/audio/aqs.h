#pragma once

/// The quality score that goes by the share of lost frames: 0 good to 3 bad. It rises and falls only when the losses
/// stay as they are for some time.
///
/// Its stream guards it.

#include <ko/params/aqs.h>
#include <pjmedia/jbuf_terms.h>

using aqs_params = ko_aqs_params;

constexpr int32_t AQS_WORST = 3;

/// Ways to find the score: bits of aqs_params::aqs_bitmap.
enum aqs_mode : uint8_t {
    AQS_BY_LOSS = 0x1,
    AQS_BY_GAPS = 0x2,          ///< each gap that is over is judged
    AQS_BY_PRESENT_GAPS = 0x4,  ///< each gap is judged while it lasts
};

struct aqs_calc {
    aqs_params params;
    int32_t score = 0;
    bool is_bad = false;
    uint32_t run_length = 1;  ///< looks in a row with the same result
    uint32_t last_loss_pct = 0;
    uint32_t last_gets = 0;  ///< of the jitter buffer
    uint32_t last_lost = 0;
    pj_timestamp last_look;
    pj_timestamp last_change;
};

/// The settings stay.
void aqs_calc_reset(aqs_calc* calc);
/// Looks at the jitter buffer, when it is time to. Returns the score.
int32_t aqs_calc_compute(aqs_calc* calc, const pjmedia_jbuf_state& state, bool is_silence);
