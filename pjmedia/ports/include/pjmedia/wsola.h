#pragma once

/// Makes sound of one channel shorter without a change of pitch: it leaves out whole periods of the wave, where the
/// wave resembles itself most, and fades from one period into the other.
///
/// It has no lock, and takes no memory after its creation.

#include <pj/types.h>

struct pjmedia_wsola;

/// PJ_EINVAL unless a period is shorter than a second, and the clock rate below 65,536.
pj_status_t pjmedia_wsola_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t longest_period, pjmedia_wsola** out);

/// Takes at least `count` samples out of the sound, at most a period more. Returns how many; 0 when it is too short.
uint32_t pjmedia_wsola_shorten(const pjmedia_wsola* wsola, int16_t* sound, uint32_t size, uint32_t count);
