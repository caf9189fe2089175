/// Pauses the sound of all participants, while the network path starts anew.

#include <ko/participant_list.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/types.h>

namespace {

// Pauses or resumes a group call's audio streams through one shared loop, which takes the pjmedia
// function to apply and picks the direction for each participant.
constexpr char SENDER[] = "ko_media_pipeline";

void for_each_stream(ko_group_call* group, uint32_t dirs, const char* what,
                     pj_status_t (*change)(pjmedia_stream* stream, uint32_t dirs))
{
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        // The own stream counts as sending, a peer's as receiving. With only PJMEDIA_DIR_DECODING
        // in dirs, the own stream is left as it was.
        const uint32_t dir = participant.is_self ? PJMEDIA_DIR_ENCODING : PJMEDIA_DIR_DECODING;
        if (!(dirs & dir) || !participant.media->audio_stream)
            continue;
        const pj_status_t status = change(participant.media->audio_stream, dir);
        // One failure is only logged, so the remaining participants still get their change.
        if (status != PJ_SUCCESS)
            PJ_LOG(1, SENDER, "Error %s stream participant %s: %d", what, participant.log_text, status);
    }
}

}  // namespace

void pause_streams_for_participant(ko_group_call* group, uint32_t dirs)
{
    for_each_stream(group, dirs, "pausing", pjmedia_stream_pause);
}

void resume_streams_for_participant(ko_group_call* group, uint32_t dirs)
{
    for_each_stream(group, dirs, "resuming", pjmedia_stream_resume);
}
