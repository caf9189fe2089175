// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include "voip_param_fill.h"

// clang-format off

void fill_voip_params(pj_pool_t*, const voip_param_deserializer&, ko_voip_params*) {}
