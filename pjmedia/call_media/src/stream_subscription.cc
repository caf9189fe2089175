/// Tells the relay which participants get each of the own streams.

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream_subscription.h>
#include <pjmedia/transport_p2p.h>

#include <pj/bounded_text.h>

namespace {

// Builds the list of which peers get which of the own streams and passes it to the transport.
// build_request makes one entry for each video stream and one for audio, each with the SSRCs of
// self, and then sorts the peers into them. A reached peer gets the audio and at most one video
// stream, the one scheduled for it. The request is empty when the caller clears it, when there is
// no valid self, or when no peer is reached.
constexpr char SENDER[] = "ko_media_pipeline";
constexpr size_t AUDIO = KO_VIDEO_STREAMS;  // behind the video streams

void set_ssrcs(const ko_ssrc_set& ssrcs, ko_stream_subscription* stream)
{
    stream->ssrcs[0] = ssrcs.media;
    stream->ssrcs[1] = ssrcs.fec;
    stream->ssrcs[2] = ssrcs.nack;
    stream->ssrc_count = KO_MAX_STREAM_SSRCS;
}

/// False when there is no room.
bool add_pid(uint16_t pid, ko_stream_subscription* stream)
{
    if (stream->pid_count == KO_MAX_STREAM_PIDS)
        return false;
    stream->pids[stream->pid_count++] = pid;
    return true;
}

bool is_reached(const ko_participant_snapshot& peer, bool is_group_call)
{
    // A group call asks for a connected peer, other calls only for one that is in the call. Self
    // and peers without a pid are left out in both.
    return !peer.is_self && peer.pid != KO_NO_PID && (is_group_call ? peer.is_connected : peer.is_in_call);
}

void log_stream(const ko_stream_subscription& stream, const char* kind)
{
    bounded_text<256> pids;
    for (size_t i = 0; i < stream.pid_count; i++)
        pids.add("%s%d", i == 0 ? "" : ", ", stream.pids[i]);
    PJ_LOG(3, SENDER, "Sub [ssrc => pid]: %s: [0X%X, 0X%X, 0X%X] => [%s]", kind, stream.ssrcs[0], stream.ssrcs[1],
           stream.ssrcs[2], pids.get());
}

ko_stream_subscription_request build_request(ko_system_context* context)
{
    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_participant_snapshot self = group_call_snapshot_self(group);
    ko_stream_subscription_request request;
    // Has to be checked before self.ssrcs is followed below.
    if (!self.valid)
        return request;
    for (size_t i = 0; i < KO_VIDEO_STREAMS; i++)
        set_ssrcs(self.ssrcs->video[i], &request.streams[i]);
    set_ssrcs(self.ssrcs->audio, &request.streams[AUDIO]);
    request.stream_count = KO_MAX_SUBSCRIBED_STREAMS;

    const ko_call_info_view call = call_info_of(context);
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        if (!is_reached(peer, call.is_group_call))
            continue;
        // Every reached peer goes into the audio list first, so that one fills up first. The video
        // lists hold subsets of it and can't overflow, which is why the result of add_pid isn't
        // checked for them.
        if (!add_pid(peer.pid, &request.streams[AUDIO])) {
            PJ_LOG(2, SENDER, "More than %zu participants get no stream", KO_MAX_STREAM_PIDS);
            break;
        }
        // A peer with an id outside the range, such as -1, gets audio only.
        if (const int32_t stream = peer.media->scheduled_stream_id; stream >= 0 && stream < KO_VIDEO_STREAMS)
            add_pid(peer.pid, &request.streams[stream]);
    }
    for (ko_stream_subscription& stream : request.streams) {
        // Sorted pids make the request the same for the same peers, whatever order the
        // participants come in.
        std::sort(stream.pids, stream.pids + stream.pid_count);
        log_stream(stream, &stream == &request.streams[AUDIO] ? "audio" : "video");
    }
    // With no pid for audio there is none for video either, so this one count decides. The SSRCs
    // set above are then dropped too.
    return request.streams[AUDIO].pid_count > 0 ? request : ko_stream_subscription_request{};
}

}  // namespace

pj_status_t build_and_send_stream_subscription_request(ko_system_context* context, bool clear)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    if (!media || !media->transport)
        return PJ_EBUG;
    const ko_stream_subscription_request request = clear ? ko_stream_subscription_request{} : build_request(context);
    PJ_LOG(4, SENDER, "Send stream subscription bind request");
    return ko_transport_p2p_request_stream_subscription_alloc(media->transport, request, true);
}

void send_stream_subscription_request(ko_system_context* context)
{
    build_and_send_stream_subscription_request(context, false);
}
