/// The RTCP sessions of a video stream: whose they are, and what others read and set there.

#include <cstring>

#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/transport_feedback_util.h>

#include "stream_rtcp.h"
#include "video/video_stream.h"

// Sets up and looks up the RTCP sessions of a video stream, and passes flow limits, loss figures
// and flags on to them. The peers and their count are read under video_rtcp_mutex, which takes no
// stream as argument and so is shared by all streams. Setters for the stream's own session let
// video_session_of pick it, and without one they return an error status or do nothing.
// video_stats_server takes no lock itself, so it can be called while that mutex is held.
size_t video_peer_count(const pjmedia_vid_stream* stream)
{
    const std::lock_guard lock(video_rtcp_mutex());
    return stream->peer_count;
}

void pjmedia_vid_stream_get_rtcp_setting(const pjmedia_vid_stream* stream, pjmedia_rtcp_setting* out)
{
    const pjmedia_vid_stream_info& info = stream->info;
    // The defaults have to come first, since they would overwrite what is set below. Fields not
    // named here keep them.
    pjmedia_rtcp_setting_default(out);
    out->name = stream->name;
    pj_strncpy_status(out->peer_name, sizeof out->peer_name, info.peer_name);
    out->clock_rate = VIDEO_CLOCK_KHZ * 1000;
    out->samples_per_frame = 1;
    out->ssrc = info.tx_ssrc.media;
    out->fec_ssrc = info.tx_ssrc.fec;
    out->extended_reports = true;
    out->may_be_held_back = info.is_sfu;
    out->standard_mode = info.pt_remap.enabled;
    out->interval_b = {.enabled = info.tuning.enable_fast_rr, .length_ms = info.tuning.fast_rr_send_interval_ms};
    out->interval_b_since_last_report = info.tuning.fast_rr_params.compute_loss_using_sr;
    out->force_sr = info.tuning.early_rtt_computation;
    out->params = info.rtcp;
}

// Gives the index of the first peer with that name, or -1 if there is none or an argument is null.
// The index holds only as long as the peers stay as they are, because the lock ends with the call.
int32_t pjmedia_vid_stream_find_rtcp_session(const pjmedia_vid_stream* stream, const char* peer_name)
{
    if (!stream || !peer_name) {
        pj_invalid_arg();
        return -1;
    }
    const std::lock_guard lock(video_rtcp_mutex());
    for (size_t i = 0; i < stream->peer_count; i++) {
        const char* name = stream->peers[i].session->peer_name;
        // The bound is the size of the session's own array, so the comparison never reads past it.
        if (std::strncmp(name, peer_name, sizeof stream->peers[i].session->peer_name) == 0)
            return static_cast<int32_t>(i);
    }
    return -1;
}

size_t pjmedia_vid_stream_get_rtcp_session_count(const pjmedia_vid_stream* stream)
{
    return video_peer_count(stream);
}

pjmedia_rtcp_session* pjmedia_vid_stream_get_rtcp_session(const pjmedia_vid_stream* stream, size_t index)
{
    // The lock covers the lookup alone. The caller uses the pointer after it is released, so the
    // session has to outlive that use.
    const std::lock_guard lock(video_rtcp_mutex());
    if (index < stream->peer_count)
        return stream->peers[index].session;
    pj_invalid_arg();
    return nullptr;
}

const char* pjmedia_vid_stream_get_peer_raw_jid(const pjmedia_vid_stream* stream, size_t index)
{
    // A receiver's name comes from the stream's info, whatever the index is, even before there is
    // a session.
    if (stream->receiver)
        return stream->info.peer_name;
    const pjmedia_rtcp_session* session = pjmedia_vid_stream_get_rtcp_session(stream, index);
    return session ? session->peer_name : nullptr;
}

void pjmedia_vid_stream_set_tfb(pjmedia_vid_stream* stream, tfb_receive_state* receive_state,
                                tfb_send_buffer* send_buffer)
{
    stream->tfb_received = receive_state;
    stream->tfb_sent = send_buffer;
}

pj_status_t pjmedia_vid_stream_set_rtcp_tfb_stat(pjmedia_vid_stream* stream, float loss_ratio)
{
    const std::lock_guard lock(video_rtcp_mutex());
    pjmedia_rtcp_session* session = video_session_of(stream);
    if (!session)
        return PJ_EIGNORED;
    session->transport_feedback.sent_loss_ratio = loss_ratio;
    return PJ_SUCCESS;
}

pj_status_t set_and_send_flow_control_params(pjmedia_vid_stream* stream, const pjmedia_flow_control& limit)
{
    const std::lock_guard lock(video_rtcp_mutex());
    pjmedia_rtcp_session* session = video_session_of(stream);
    return session ? pjmedia_rtcp_set_flow_control(session, false, &limit) : PJ_EINVALIDOP;
}

pj_status_t pjmedia_vid_stream_set_peer_flow_control_params(pjmedia_vid_stream* stream,
                                                            const pjmedia_flow_control& limit)
{
    const std::lock_guard lock(video_rtcp_mutex());
    // A limit for the peer needs exactly one peer: with none or with two the call is refused, as
    // it names no index to choose by.
    return stream->peer_count == 1 ? pjmedia_rtcp_set_flow_control(stream->peers[0].session, true, &limit)
                                   : PJ_EINVALIDOP;
}

void pjmedia_vid_stream_set_rtcp_remote_flag(pjmedia_vid_stream* stream, bool unwanted)
{
    const std::lock_guard lock(video_rtcp_mutex());
    if (pjmedia_rtcp_session* session = video_session_of(stream))
        session->ignore_report_blocks = unwanted;
}

pj_status_t pjmedia_vid_stream_associate_trov_media_control_session(pjmedia_vid_stream* stream, ko_trov_mcs* session)
{
    // With an SFU the session is required. Other streams may pass null, which takes away the one
    // set before.
    if (!stream || (stream->info.is_sfu && !session))
        return pj_invalid_arg();
    stream->media_control = session;
    return PJ_SUCCESS;
}

ko_trov_mcs* pjmedia_vid_stream_get_trov_media_control_session(const pjmedia_vid_stream* stream)
{
    return stream->media_control;
}

// Null for a stream without an SFU, even if a media control session was associated with it. The
// pointer is atomic, so reading it needs no mutex.
ko_trov_mcs* video_stats_server(const pjmedia_vid_stream* stream)
{
    return stream->info.is_sfu ? stream->media_control.load() : nullptr;
}

pjmedia_peer_times pjmedia_vid_stream_get_peer_times(const pjmedia_vid_stream* stream, size_t index)
{
    const std::lock_guard lock(video_rtcp_mutex());
    // An unknown index gives times that are all value-initialised, not an error.
    if (index >= stream->peer_count)
        return {};
    return get_peer_times(*stream->peers[index].session, video_stats_server(stream));
}
