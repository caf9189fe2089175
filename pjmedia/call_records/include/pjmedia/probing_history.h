#pragma once

#include <pjmedia/media_context.h>

struct ko_init_bwe_params;

/// Adds what a call found. Values that it didn't find stay as they are, unless the earlier ones are older than that, or
/// are of another peer or network.
void remember_probing(ko_probing_info* last, const ko_probing_info& found, uint64_t max_age_ms);

/// How long calls tell something about the next ones, in the network of this moment.
uint64_t max_history_age_ms(const ko_init_bwe_params& params);
