#pragma once

/// What a participant's streams leave to those that come after them.

struct participant_media;
struct participant_vid_stream_slot;
struct pj_pool_t;
struct pjmedia_stream;
struct pjmedia_vid_stream;

/// Before the stream is destroyed, and while it still has its RTCP sessions.
void carry_audio_statistics(participant_media* media, const pjmedia_stream* stream);
void carry_video_statistics(pj_pool_t* pool, participant_vid_stream_slot* slot, pjmedia_vid_stream* stream);
