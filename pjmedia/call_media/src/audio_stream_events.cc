/// Brings the events of audio streams to whom they concern.

#include "stream_events.h"

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/event.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>

#include "audio_stream_info.h"

namespace {

// Receives the events that a call's audio streams publish and passes them on to the call's own
// audio stream, its video streams, the transport, rate control or the state of a participant.
// audio_stream_event_cb is the entry: it takes the stream mutex, checks that the publisher still
// belongs to a participant, and chooses a handler by event type. The handlers for initial
// bandwidth and subscriptions also suit video streams. update_streams_on_peer_network_change is a
// second entry, which takes the same mutex and adjusts the streams of one peer when its network
// medium changes.
constexpr char SENDER[] = "media_api";

/// A stream may be gone when its event's turn comes.
bool has_audio_stream(ko_group_call* group, const void* stream)
{
    // The address is compared and not followed, because the stream behind it may no longer exist.
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        if (participant.media->audio_stream == stream)
            return true;
    }
    return false;
}

/// How much this side's peer believes to be able to send: losses are counted by that.
void take_peer_bandwidth(ko_system_context* context, const pjmedia_event* event)
{
    enum { PEER_BANDWIDTH = 0 };
    const auto afb = pjmedia_event_get_data<PJMEDIA_EVENT_AFB_RECEIVED>(event);
    if (afb.kind != PEER_BANDWIDTH) {
        PJ_LOG(1, SENDER, "Unexpected AFB event %d published on audio stream", afb.kind);
        return;
    }
    // The cast holds because audio_stream_event_cb has already found the publisher among the
    // participants' audio streams.
    pjmedia_stream_afb_add_event(static_cast<pjmedia_stream*>(event->publisher), PEER_BANDWIDTH, afb.value);
    ko_group_call* group = ko_system_context_get_group_call(context);
    // The video stream is told as well, but only in a video call of two, where there is a single
    // peer to whom the figure can belong. Its first slot may be empty, and then the audio stream
    // alone gets the value.
    if (!ko_system_context_is_video_call(context) || !group_call_is_two_party(group))
        return;
    if (pjmedia_vid_stream* video = group_call_snapshot_peer(group).media->vid_stream_slot[0].vid_stream)
        pjmedia_vid_stream_afb_add_event(video, PEER_BANDWIDTH, afb.value);
}

void take_speaking_state(ko_system_context* context, const pjmedia_event* event)
{
    const ko_participant_snapshot participant =
        group_call_snapshot_by_user(ko_system_context_get_group_call(context), event->source_name);
    // The speaker is looked up by the name in the event; if no participant has it, the event is
    // dropped.
    if (participant.valid)
        participant_snapshot_set_speaking_state(participant,
                                                pjmedia_event_get_data<PJMEDIA_EVENT_SPEAKING_STATE_CHANGED>(event));
}

void take_peer_estimate(ko_system_context* context, const pjmedia_event* event)
{
    const auto remb = pjmedia_event_get_data<PJMEDIA_EVENT_FAST_REMB>(event);
    process_rtcp_remb(context, remb.peer_ssrc, false);
}

// Gives the first participant whose set of SSRCs contains this one, or null. The caller here holds
// the stream mutex while it uses the pointer.
participant_media* find_participant_media_by_ssrc(ko_group_call* group, uint32_t ssrc)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(group))
        if (check_participant_ssrc_set_for_ssrc_match(*participant.ssrcs, ssrc))
            return participant.media;
    return nullptr;
}

}  // namespace

pj_status_t audio_stream_event_cb(const pjmedia_event* event, void* call_ctx)
{
    ko_system_context context{static_cast<ko_call_ctx*>(call_ctx)};
    // Taken before the publisher is looked up and kept until the event is handled, so whoever
    // removes streams under this mutex can't do it in between.
    const ko_stream_mutex_guard lock;
    if (!has_audio_stream(ko_system_context_get_group_call(&context), event->publisher))
        return PJ_EIGNORED;
    switch (event->type) {
        // Feedback on the transport concerns both directions of media, so the own audio stream and
        // the encoding video stream each get it.
        case PJMEDIA_EVENT_TRANSPORT_FEEDBACK:
            post_event_to_audio_stream(&context, event);
            post_vid_stream_event_to_encoding_stream(&context, event);
            break;
        case PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH:
            // The transport is told inside the condition; the audio stream hears of it only if the
            // answer is true.
            if (take_peer_initial_bandwidth(&context, event))
                post_event_to_audio_stream(&context, event);
            break;
        case PJMEDIA_EVENT_PEER_STREAM_SUBSCRIPTION:
            take_peer_subscription(&context, event, "audio_stream_event_cb");
            break;
        case PJMEDIA_EVENT_SPEAKING_STATE_CHANGED:
            take_speaking_state(&context, event);
            break;
        case PJMEDIA_EVENT_FAST_REMB:
            take_peer_estimate(&context, event);
            break;
        case PJMEDIA_EVENT_AFB_RECEIVED:
            take_peer_bandwidth(&context, event);
            break;
        // Types without a case go to this side's own stream, which need not be the one that
        // published them.
        default:
            post_event_to_audio_stream(&context, event);
    }
    return PJ_SUCCESS;
}

void post_event_to_audio_stream(ko_system_context* context, const pjmedia_event* event)
{
    // Before this side has an audio stream, the event is dropped without an error.
    if (pjmedia_stream* own = ko_system_context_get_self_audio_stream(context))
        pjmedia_stream_handle_event(own, event);
}

// ---- for streams of sound and of pictures ----

bool take_peer_initial_bandwidth(ko_system_context* context, const pjmedia_event* event)
{
    // The transport gets the figure in every kind of call, whatever the result will be.
    transport_p2p* transport = media_of(context).transport;
    if (transport)
        ko_transport_post_event<kPeerInitialBandwidth>(
            transport, pjmedia_event_get_data<PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH>(event));
    const ko_call_info_view call = call_info_of(context);
    const bool is_told_already = transport && ko_transport_is_one_side_bwe_enabled(transport);
    // True means that the streams should be told too. A one-to-one video call gives true unless
    // its transport has one-sided bandwidth estimation enabled; a group call or a voice call gives
    // false.
    return !is_told_already && !call.is_group_call && ko_system_context_is_video_call(context);
}

void take_peer_subscription(ko_system_context* context, const pjmedia_event* event, const char* operation)
{
    const auto subscription = pjmedia_event_get_data<PJMEDIA_EVENT_PEER_STREAM_SUBSCRIPTION>(event);
    // The count comes with the event, so it is cut to the size of the array that it describes; a
    // larger one would make the lookup read past the end.
    const size_t count = std::min<size_t>(subscription.count, std::size(subscription.ssrc));
    const ko_participant_snapshot peer = group_call_snapshot_select(ko_system_context_get_group_call(context),
                                                                    subscription.sender_ssrc, subscription.ssrc, count);
    if (!peer.valid) {
        PJ_LOG(1, SENDER, "%s PJMEDIA_EVENT_PEER_STREAM_SUBSCRIPTION event subscriber not found", operation);
        return;
    }
    const pj_status_t status =
        ko_call_particpant_set_num_of_peers_video_disabled(context, peer, subscription.subscribed != 0);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "pjmedia_add_remove_subscriber failed: %d", status);
}

// Keeps the number of peers who don't take this side's video, and asks for new subscriptions when
// it changes. Only a change of a peer's state counts: if a peer unsubscribes twice, the first goes
// from 0 to 1 and the second leaves 1 and sends nothing. A scheduled_stream_id of -1 marks a peer
// as unsubscribed.
pj_status_t ko_call_particpant_set_num_of_peers_video_disabled(ko_system_context* context,
                                                               const ko_participant_snapshot& peer, bool is_subscribed)
{
    participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    if (!self || !peer.valid)
        return pj_invalid_arg(PJ_ENOTFOUND);
    // A reference, so the changes below go straight into the own media; before keeps the old
    // number for comparison.
    size_t& without_video = self->peers_video_disabled;
    const bool was_subscribed = peer.media->scheduled_stream_id != -1;
    const size_t before = without_video;
    // The count is unsigned, so going below 0 would wrap to a huge number.
    if (is_subscribed && !was_subscribed && without_video > 0)
        without_video--;
    else if (!is_subscribed && was_subscribed)
        without_video++;
    // Must come after was_subscribed has been read, since it overwrites the state that the
    // comparison rests on.
    participant_snapshot_set_scheduled_stream(peer, is_subscribed ? 0 : -1);
    if (without_video == before)
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "%s ko_call_particpant_set_num_of_peers_video_disabled: %zu",
           is_subscribed ? "decrement" : "increment", without_video);
    send_stream_subscription_request(context);
    return PJ_SUCCESS;
}

// ---- other ways to a peer ----

pj_status_t update_streams_on_peer_network_change(ko_system_context* context, uint32_t peer_ssrc, int32_t medium)
{
    if (!ko_system_context_get_call_ctx(context))
        return PJ_EINVAL;
    const ko_stream_mutex_guard lock;
    participant_media* media = find_participant_media_by_ssrc(ko_system_context_get_group_call(context), peer_ssrc);
    if (!media || media->peer_network_medium == medium)
        return PJ_SUCCESS;
    // Stored before the streams are updated, because uses_hbh_nack reads the medium from this same
    // media.
    media->peer_network_medium = medium;
    if (media->audio_stream) {
        pjmedia_stream_info info;
        // Only hbh_nack is filled in; the flag passed with the update names that as the part to
        // take, so the other fields are left at their defaults.
        info.hbh_nack = uses_hbh_nack(context, *media, false);
        pjmedia_stream_update_info(media->audio_stream, info, PJMEDIA_STREAM_UPDATE_HBH_NACK);
    }
    for (const participant_vid_stream_slot& slot : media->vid_stream_slot) {
        if (!slot.vid_stream)
            continue;
        pjmedia_vid_stream_info info;
        // For video the current settings are copied first and one field is changed, so the info
        // that is handed back is complete.
        pjmedia_vid_stream_copy_info(slot.vid_stream, &info);
        info.hbh_nack = uses_hbh_nack(context, *media, true);
        pjmedia_vid_stream_update_info(slot.vid_stream, info, PJMEDIA_VID_STREAM_UPDATE_HBH_NACK);
    }
    return PJ_SUCCESS;
}
