/// Peers of a group call get the other one of the own two video streams: their RTCP session goes along.

#include <ko/participant_list.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>

#include "stream_steps.h"
#include "video_stream_info.h"

namespace {

// Moves the RTCP session of each connected peer whose received stream index has changed from one
// own video stream to the other. For such a peer, remap_peer pauses his stream, renews its SSRCs,
// lets move_session detach, remap and attach the session, and resumes the stream. The new index is
// settled as the last step, after all of that went well. The first failure ends the whole run, so
// peers further down the list aren't touched by it.
constexpr char SENDER[] = "media_api";

pj_status_t update_ssrcs(ko_system_context* context, const ko_participant_snapshot& peer, pjmedia_vid_stream* stream)
{
    // The info is gathered anew for the peer's stream 0, but the flag limits the update to the
    // SSRCs, so the running stream keeps its other settings.
    pjmedia_vid_stream_info info;
    if (const pj_status_t status = refresh_video_stream_info(context, peer, 0, &info))
        return status;
    return pjmedia_vid_stream_update_info(stream, info, PJMEDIA_VID_STREAM_UPDATE_SSRCS);
}

/// The session gets another address: nobody uses it meanwhile.
pj_status_t move_session(const participant_media& self, const ko_participant_snapshot& peer, pjmedia_vid_stream* stream)
{
    const int32_t former = peer.media->prev_rx_stream_index;
    const int32_t current = peer.media->rx_stream_index;
    // All own streams let go of the peer's session, not just the former one, and then the peer's
    // stream does. Only after that may the registrar move it, since a stream still attached would
    // use the old address.
    for (const participant_vid_stream_slot& slot : self.vid_stream_slot) {
        if (slot.vid_stream)
            pjmedia_vid_stream_dissociate_rtcp_session(slot.vid_stream, peer.jid_text);
    }
    pjmedia_vid_stream_dissociate_rtcp_session(stream, peer.jid_text);

    pjmedia_rtcp_setting setting;
    pjmedia_vid_stream_get_rtcp_setting(stream, &setting);
    pjmedia_rtcp_session* session = nullptr;
    if (const pj_status_t status =
            pjmedia_rtcp_registrar_remap_session(peer.jid_text, &setting, former, current, &session))
        return status;
    // The peer's stream is attached first, then the own stream that he now gets, which is also
    // told of the peer's stream. With a change from 0 to 1, that is the own stream in slot 1.
    if (const pj_status_t status = pjmedia_vid_stream_associate_rtcp_session(stream, session, nullptr))
        return status;
    pjmedia_vid_stream* own = self.vid_stream_slot[current].vid_stream;
    // Without an own stream at that index the peer's stream alone holds the session, which counts
    // as success.
    return own ? pjmedia_vid_stream_associate_rtcp_session(own, session, stream) : PJ_SUCCESS;
}

pj_status_t remap_peer(ko_system_context* context, const participant_media& self, const ko_participant_snapshot& peer)
{
    if (pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream) {
        // If the pause fails, nothing has been changed yet, so there is nothing to resume. The
        // resume below must name the same pause type to undo this one.
        if (const pj_status_t status =
                pause_vid_stream_and_stop_port_for_participant(context, peer, 0, kVidPauseTypeScheduling))
            return status;
        pj_status_t status = update_ssrcs(context, peer, stream);
        if (status == PJ_SUCCESS)
            status = move_session(self, peer, stream);
        // The peer is seen also when that went wrong.
        const pj_status_t resumed =
            resume_vid_stream_and_start_port_for_participant(context, peer, 0, kVidPauseTypeScheduling);
        // The earlier error wins when the resume fails too. Either one skips the reset below, so
        // the index isn't settled for a peer whose move went wrong.
        if (status != PJ_SUCCESS || resumed != PJ_SUCCESS)
            return status != PJ_SUCCESS ? status : resumed;
    }
    // Also reached by a peer without a video stream: he has no session to move here, and just the
    // index is settled.
    participant_snapshot_reset_rx_simulcast_index(peer, peer.media->rx_stream_index);
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t remap_video_rtcp_sessions(ko_system_context* context)
{
    const ko_participant_snapshot self = self_of(context);
    if (!self.valid)
        return pj_invalid_arg();
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (peer.is_self || !peer.is_connected || !participant_snapshot_rx_simulcast_index_changed(peer))
            continue;
        if (const pj_status_t status = remap_peer(context, *self.media, peer)) {
            PJ_LOG(1, SENDER, "Failed to remap RTCP session for participant %d error %d", peer.pid, status);
            return status;
        }
    }
    return PJ_SUCCESS;
}
