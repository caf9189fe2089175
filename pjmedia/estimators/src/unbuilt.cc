// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/bwe.h>

// clang-format off

// bwe.h
void apply_delay_based_bwe_trials(const ko_bwe_params&) {}
