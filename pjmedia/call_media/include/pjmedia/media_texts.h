#pragma once

/// What the media of a call do, in words. These only read. Under the stream mutex.

#include <string>
#include <string_view>

#include <pj/types.h>

struct ko_system_context;

// ---- for the log ----

/// Every connected participant's sound, with the own, and the peers' jitter buffers.
void print_all_audio_stats(ko_system_context* context);
/// The first video stream of each.
void print_all_video_stats(ko_system_context* context);

// ---- for people ----

/// Adds how a running video call goes to the text; rates are those since the last time. A call without video adds
/// nothing. KO_ECALL_NOT_ACTIVE when there is nobody to talk with.
pj_status_t describe_video_call(ko_system_context* context, bool is_front_camera, std::string* text);

// ---- parts of both ----

/// "999", "1.005K", "2.500000M"
char* format_bitrate_text(char* buffer, size_t size, int32_t bitrate);
/// Names a peer: the last four characters of its user.
void jid_user_tail4(std::string_view jid_text, char (&out)[5]);
