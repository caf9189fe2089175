#pragma once

/// Pauses of single video streams with their ports. Under the stream mutex.

#include <ko/system_context.h>

struct ko_participant_snapshot;

/// As a whole, with kVidPauseTypeCall. `dirs` is a pjmedia_dir: own streams send, those of peers receive.
void pause_video_streams(const ko_participant_snapshot& participant, uint32_t dirs);
void resume_video_streams(const ko_participant_snapshot& participant, uint32_t dirs);
