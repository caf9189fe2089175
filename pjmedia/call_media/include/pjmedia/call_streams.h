#pragma once

/// What happens to all streams of a call together, and to those of one participant. Under the stream mutex.

#include <ko/system_context.h>

struct ko_participant_snapshot;
struct participant_media;
struct pjmedia_port;

// ---- a call begins and ends ----

/// What all streams need: registers, keys of the relay, and the workers of the media endpoint.
pj_status_t start_media_support(ko_system_context* context);
/// The conversation begins: rates and figures of the sound start now, and not with the call.
void begin_sound(ko_system_context* context);
/// Of all participants. The mutex is given up meanwhile: the call may end.
void destroy_streams(ko_system_context* context);
/// Takes the stream mutex.
pj_status_t recreate_and_connect_audio_stream(ko_system_context* context);
/// The peers' engines learn at once that no more packets come.
void send_rtcp_byes(ko_system_context* context, bool is_setup_error);
/// Whether the peer's engine has told that, and whether the call could not be set up there.
bool has_peer_said_bye(ko_system_context* context, bool* is_setup_error);

// ---- meanwhile ----

/// Nothing happens while there is no own stream.
pj_status_t mute_own_voice(ko_system_context* context, bool is_muted);

// ---- one participant ----

/// Self is new. Its record is not part of the group yet.
pj_status_t create_own_rate_controls(ko_system_context* context, participant_media* self);
/// The participant leaves. `forgets_keys`: nothing that comes from there is read any more.
void end_participant_media(ko_system_context* context, const ko_participant_snapshot& participant, bool forgets_keys);
/// 1 (loudest) to 127; 0 without a voice.
int32_t get_voice_level(const participant_media& media);
/// Where its voice comes from; none without one.
const pjmedia_port* get_voice_port(const participant_media& media);
/// Which of the own two video streams the peer is to get; -1: none.
void participant_snapshot_set_scheduled_stream(const ko_participant_snapshot& peer, int32_t stream_id);

// ---- keys ----

/// The call has another key, for which the peers waited so long.
void note_rekey_time(ko_system_context* context, uint32_t msec);
/// New keys follow: those before the present ones go.
void release_old_keys(ko_system_context* context);
