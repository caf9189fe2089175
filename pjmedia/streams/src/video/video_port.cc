/// What video ports tell the port of a video stream.

#include <pjmedia/port.h>
#include <pjmedia/vid_stream.h>

#include "stream_ports.h"

namespace {

// Passes the start and the end of a freeze on to the log of the stream that owns the port, and
// answers with the window of its LTR statistics, or with an empty one when there are none or they
// are not active.
pjmedia_switch_window on_freeze(pjmedia_port* port, const pjmedia_freeze& freeze)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(port->owner);
    if (freeze.is_new)
        pjmedia_vid_stream_log_ts_event(stream, PJMEDIA_VID_TS_FREEZE_START, freeze.start);
    if (freeze.is_over)
        pjmedia_vid_stream_log_ts_event(stream, PJMEDIA_VID_TS_FREEZE_END, freeze.now);

    pjmedia_vid_ltr_stat ltr;
    if (pjmedia_vid_stream_get_ltr_stat(stream, &ltr) != PJ_SUCCESS || !ltr.is_active)
        return {};
    return {.start = ltr.window_start, .end = ltr.window_end};
}

}  // namespace

void vid_stream_port_fill_questions(pjmedia_port* port)
{
    port->on_freeze = on_freeze;
}
