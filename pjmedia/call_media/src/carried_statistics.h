#pragma once

/// What a participant's streams leave to those that come after them.

struct participant_media;
struct pj_pool_t;
struct pjmedia_stream;

/// Before the stream is destroyed, and while it still has its RTCP sessions.
void carry_audio_statistics(pj_pool_t* pool, participant_media* media, const pjmedia_stream* stream);
