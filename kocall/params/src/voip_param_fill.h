#pragma once

#include <pj/types.h>

struct ko_vid_rc_params;
struct ko_voip_params;
class voip_param_deserializer;

/// Takes over what a parsed set says into a record that holds the defaults. A value that can't be read is logged and
/// leaves its default. Texts of any length are copied into the pool.
void fill_voip_params(pj_pool_t* pool, const voip_param_deserializer& set, ko_voip_params* params);

/// Brings numbers back into the range where a call has sound and pictures, and the application some memory.
void bound_vid_rc_params(ko_vid_rc_params* params);
