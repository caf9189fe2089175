/// The ports of streams: what the conference bridge and the video ports ask through them.

#include "stream_ports.h"

#include <pjmedia/port.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

namespace {

// Answers questions put to a port by asking the stream that owns it. The fill functions store
// callbacks in the port; each callback later gets the port, casts its owner back to the stream and
// reads or logs there.
const pjmedia_stream* sound_behind(const pjmedia_port* port)
{
    return static_cast<const pjmedia_stream*>(port->owner);
}

bool is_speaker_silent(const pjmedia_port* port)
{
    const pjmedia_stream* stream = sound_behind(port);
    // Without speaker detection the status is not asked, and the speaker counts as not silent.
    return pjmedia_stream_is_speaker_detection_enabled(stream) && pjmedia_stream_get_speaker_status(stream) != 0;
}

pjmedia_playout get_playout(const pjmedia_port* port)
{
    const pjmedia_stream* stream = sound_behind(port);
    return {.position_ms = pjmedia_stream_get_playout_position_ms(stream),
            .is_silent = pjmedia_stream_is_jbuf_in_dtx(stream),
            .is_paused = pjmedia_stream_is_capping_paused(stream)};
}

pjmedia_switch_window on_freeze(pjmedia_port* port, const pjmedia_freeze& freeze)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(port->owner);
    // One report may both begin and end a freeze, so the two are checked apart and the start is
    // logged first.
    if (freeze.is_new)
        pjmedia_vid_stream_log_ts_event(stream, PJMEDIA_VID_TS_FREEZE_START, freeze.start);
    if (freeze.is_over)
        pjmedia_vid_stream_log_ts_event(stream, PJMEDIA_VID_TS_FREEZE_END, freeze.now);

    pjmedia_vid_ltr_stat ltr;
    // The statistics are read only after success. Without them, or when inactive, the window is
    // empty.
    if (pjmedia_vid_stream_get_ltr_stat(stream, &ltr) != PJ_SUCCESS || !ltr.is_active)
        return {};
    return {.start = ltr.window_start, .end = ltr.window_end};
}

}  // namespace

void stream_port_fill_questions(pjmedia_port* port)
{
    // The callbacks cast the owner unchecked, so it must be a sound stream here and a video stream
    // in the function below.
    port->is_speaker_silent = is_speaker_silent;
    port->get_playout = get_playout;
}

void vid_stream_port_fill_questions(pjmedia_port* port)
{
    port->on_freeze = on_freeze;
}
