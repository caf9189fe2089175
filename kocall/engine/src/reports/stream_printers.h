#pragma once

/// What the streams of a call do, for the log. These only read. Under the stream mutex.

struct ko_call_ctx;
struct pjmedia_stream;

/// Every connected participant's sound, with the own.
void print_all_audio_stats(ko_call_ctx* ctx);
/// The same of its first video stream.
void print_all_video_stats(ko_call_ctx* ctx);
/// The label may be none.
void print_stream_jb_state(pjmedia_stream* stream, const char* label);
