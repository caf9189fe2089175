#pragma once

/// What the network transport calls with the bandwidth that the call can start with, in bits per second: on threads of
/// its own, and without a mutex. `ctx` is the call context.

#include <cstdint>

struct ko_one_side_bwe;
struct pj_initial_bwe;

void ko_init_bwe_cb(pj_initial_bwe* bwe, int32_t bitrate, void* ctx);
void ko_one_side_init_bwe_cb2(ko_one_side_bwe* bwe, int32_t bitrate, void* ctx);
