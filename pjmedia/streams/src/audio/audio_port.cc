/// What the conference bridge asks an audio stream's port.

#include <pjmedia/port.h>
#include <pjmedia/stream.h>

#include "stream_ports.h"

namespace {

const pjmedia_stream* sound_behind(const pjmedia_port* port)
{
    return static_cast<const pjmedia_stream*>(port->owner);
}

bool is_speaker_silent(const pjmedia_port* port)
{
    const pjmedia_stream* stream = sound_behind(port);
    // Without speaker detection the answer is false, and the status is not asked for.
    return pjmedia_stream_is_speaker_detection_enabled(stream) && pjmedia_stream_get_speaker_status(stream) != 0;
}

pjmedia_playout get_playout(const pjmedia_port* port)
{
    const pjmedia_stream* stream = sound_behind(port);
    // Each of these calls takes the receiver's lock anew, so the three answers may be of slightly
    // different moments. Without a receiver they are 0, false and false.
    return {.position_ms = pjmedia_stream_get_playout_position_ms(stream),
            .is_silent = pjmedia_stream_is_jbuf_in_dtx(stream),
            .is_paused = pjmedia_stream_is_capping_paused(stream)};
}

}  // namespace

void stream_port_fill_questions(pjmedia_port* port)
{
    port->is_speaker_silent = is_speaker_silent;
    port->get_playout = get_playout;
}
