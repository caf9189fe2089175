/// The quality score that goes by the share of lost frames.

#include "aqs.h"

#include <algorithm>

#include <pj/time.h>

namespace {

/// Percent of the frames since the last look.
uint32_t take_loss(aqs_calc* calc, const pjmedia_jbuf_state& state)
{
    // Both counters of the jitter buffer only grow, so a look takes their difference since the
    // look before: 50 gets with 3 lost make 300 / 50 = 6 percent. Without gets the result is 0.
    const uint32_t gets = state.gets - calc->last_gets;
    const uint32_t lost = state.lost - calc->last_lost;
    calc->last_gets = state.gets;
    calc->last_lost = state.lost;
    return gets ? static_cast<uint32_t>(uint64_t{lost} * 100 / gets) : 0;
}

bool is_bad(const aqs_calc& calc, uint32_t loss_pct)
{
    // Equal losses keep the present verdict, which stops it from flickering. With a threshold of
    // 10 and 4 percent twice, a bad state stays bad and a good one stays good; 10 or more is bad
    // either way.
    const uint32_t threshold = calc.params.aqs_loss_pct_threshold;
    return calc.is_bad ? loss_pct >= calc.last_loss_pct || loss_pct >= threshold
                       : loss_pct > calc.last_loss_pct || loss_pct >= threshold;
}

}  // namespace

void aqs_calc_reset(aqs_calc* calc)
{
    *calc = {.params = calc->params, .last_look = {}, .last_change = {}};
    calc->last_look = pj_now();
    calc->last_change = calc->last_look;
}

int32_t aqs_calc_compute(aqs_calc* calc, const pjmedia_jbuf_state& state, bool is_silence)
{
    const pj_timestamp now = pj_now();
    if (pj_elapsed_msec(&calc->last_look, &now) < calc->params.aqs_sample_duration_in_ms)
        return calc->score;
    calc->last_look = now;
    // The counters are taken before the early return, so that losses during silence or the gap
    // don't fall into a later look.
    const uint32_t loss_pct = take_loss(calc, state);
    if (is_silence || pj_elapsed_msec(&calc->last_change, &now) <= calc->params.aqs_trigger_gap_in_ms)
        return calc->score;

    const bool was_bad = calc->is_bad;
    calc->is_bad = is_bad(*calc, loss_pct);
    calc->last_loss_pct = loss_pct;
    // With a threshold of 3, the third equal look moves the score, and two more are needed for the
    // next step.
    calc->run_length = calc->is_bad == was_bad ? calc->run_length + 1 : 1;
    if (calc->run_length < calc->params.aqs_ticker_threshold)
        return calc->score;
    calc->run_length = 1;
    const int32_t score = std::clamp(calc->score + (calc->is_bad ? 1 : -1), 0, AQS_WORST);
    if (score != calc->score)
        calc->last_change = now;
    calc->score = score;
    return score;
}
