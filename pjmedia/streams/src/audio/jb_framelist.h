#pragma once

/// Inside the audio jitter buffer: its frames, and how many of them it should hold.

#include "jbuf.h"

// ---- frames ----

void jb_framelist_reset(pjmedia_jbuf* jbuf);
/// PJ_ETOOMANY when frames at the head must go first; else as pjmedia_jbuf_put().
pj_status_t jb_framelist_put_at(pjmedia_jbuf* jbuf, const pjmedia_frame& frame, int32_t max_disorder_distance);
/// Returns how many there were to remove.
int32_t jb_framelist_remove_head(jb_framelist* list, int32_t count);
/// The first frame that is to be played, or none.
const jb_slot* jb_framelist_peek(const jb_framelist& list);
/// Takes it out. False when there is none.
bool jb_framelist_get(jb_framelist* list, pjmedia_frame* out, jb_slot_type* type, pj_timestamp* arrival);
/// Marks up to so many frames that nobody will miss. Returns how many.
int32_t jb_framelist_discard(pjmedia_jbuf* jbuf, int32_t count);
void jb_discard_slot(pjmedia_jbuf* jbuf, jb_slot* slot);
void jb_restore_slot(pjmedia_jbuf* jbuf, jb_slot* slot);

bool jb_has_voice(const pjmedia_jbuf* jbuf, const pjmedia_frame& frame);

// ---- targets ----

void jb_disorder_reset(jb_disorder* disorder);
/// Learns from how far a frame came out of order.
void jb_disorder_add(pjmedia_jbuf* jbuf, int32_t seq, int32_t max_distance);
void jb_disorder_update(pjmedia_jbuf* jbuf);
/// Learns from the time that passed since the last packet.
void jb_put_hist_add(pjmedia_jbuf* jbuf, uint32_t gap_ms);

int32_t jb_disorder_target(const pjmedia_jbuf* jbuf);
int32_t jb_put_target(const pjmedia_jbuf* jbuf);
int32_t jb_target_of(const pjmedia_jbuf* jbuf, int32_t algo);

inline void jb_stat_add(pjmedia_jbuf* jbuf, jb_stat stat, int32_t sample)
{
    running_stat_add(&jbuf->stat[stat].total, sample);
    running_stat_add(&jbuf->stat[stat].interval, sample);
}
inline int32_t jb_ms_to_frames(const pjmedia_jbuf* jbuf, uint32_t msec)
{
    return static_cast<int32_t>((msec + jbuf->ptime - 1) / jbuf->ptime);
}
