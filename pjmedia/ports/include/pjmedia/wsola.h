#pragma once

/// Makes sound of one channel longer or shorter without a change of pitch: it adds or leaves out whole periods of the
/// wave, where the wave resembles itself most, and fades from one period into the other.
///
/// It has no lock, and takes no memory after its creation.

#include <pj/types.h>

struct pjmedia_circ_buf;
struct pjmedia_wsola;

/// PJ_EINVAL unless a frame is shorter than a second, and the clock rate below 65,536.
pj_status_t pjmedia_wsola_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t samples_per_frame, pjmedia_wsola** out);
/// Forgets the sound so far.
void pjmedia_wsola_reset(pjmedia_wsola* wsola);

/// Remembers the frame and puts the one in its place that follows what was handed out before.
pj_status_t pjmedia_wsola_save(pjmedia_wsola* wsola, int16_t* frame);
/// Makes a frame that goes on like the sound so far.
pj_status_t pjmedia_wsola_generate(pjmedia_wsola* wsola, int16_t* frame);
/// Takes at least `count` samples out of the sound, at most a frame more. Returns how many; 0 when it is too short.
uint32_t pjmedia_wsola_shorten(const pjmedia_wsola* wsola, int16_t* sound, uint32_t size, uint32_t count);
/// The same with the eldest sound in the buffer. PJ_ETOOSMALL, and nothing changes, when it holds too little.
pj_status_t pjmedia_wsola_discard(pjmedia_wsola* wsola, pjmedia_circ_buf* buf, uint32_t count);
