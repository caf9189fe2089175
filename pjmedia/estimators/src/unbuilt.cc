// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/delay_based_bwe.h>

// clang-format off

// delay_based_bwe.h
void apply_delay_based_bwe_trials(const ko_bwe_params&) {}
