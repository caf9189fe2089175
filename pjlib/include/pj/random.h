#pragma once

/// Random numbers and unique texts.

#include <pj/types.h>

/// Kept for callers that seed; the numbers come from the system's random source and need no seed.
void pj_srand(uint32_t seed);
/// 31 random bits, so never negative in signed arithmetic. Fit for transaction ids and stream identifiers.
uint32_t pj_rand();

/// Writes 32 lower-case hexadecimal characters of a new unique id into the string's buffer.
void pj_generate_unique_string(pj_str_t* str);
/// The same into 32 bytes from the pool. An exhausted pool leaves {none, 0}.
void pj_create_unique_string(pj_pool_t* pool, pj_str_t* str);
