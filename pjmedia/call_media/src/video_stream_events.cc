/// Brings the events of video streams to whom they concern.

#include <algorithm>

#include <ko/params/sfu.h>
#include <ko/participant_list.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/event.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

#include "audio_stream_info.h"
#include "stream_events.h"
#include "stream_steps.h"

namespace {

// Receives the events that video streams publish and passes each to the application, the rate
// control, the decoders or an own encoding stream. video_stream_event_cb picks the mutex by the
// type of event, and deliver then looks up whose stream it was and drops events of streams that
// are gone or of a call that is ending. Codec failures take a path of their own, which may restart
// the video with VP8; the rest is sorted by take_event. Feedback from peers ends in
// post_vid_stream_event_to_encoding_stream, which finds the own stream that it is about.
constexpr char SENDER[] = "media_api";

// Lives for one delivery: the context is a local of the callback and the event belongs to its
// publisher, so this must not be stored.
struct stream_event {
    ko_system_context* context;
    const pjmedia_event* event;
    ko_participant_snapshot participant;  ///< whose stream it is

    // The cast holds because find_owner has matched the publisher with a video stream slot before
    // this struct is made.
    pjmedia_vid_stream* stream() const { return static_cast<pjmedia_vid_stream*>(event->publisher); }
    pj_status_t tell_application(ko_media_event_code code) const
    {
        return ko_system_context_post_media_event(context, code, nullptr);
    }
};

/// None when the stream is gone: its events may come late.
ko_participant_snapshot find_owner(ko_group_call* group, const void* stream)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        for (const participant_vid_stream_slot& slot : participant.media->vid_stream_slot) {
            // Addresses are compared but not followed, so the publisher may be a stream that was
            // destroyed after it posted the event.
            if (slot.vid_stream == stream)
                return participant;
        }
    }
    return {};
}

// ---- which own stream an event is about ----

/// The one that the peer gets; -1: none.
int32_t find_simulcast_subscription(ko_group_call* group, const char* jid_text)
{
    const ko_participant_snapshot peer = group_call_snapshot_by_user(group, jid_text);
    // An unknown name and the own one both give -1, which the callers take as "post to no stream".
    return peer.valid && !peer.is_self ? peer.media->rx_stream_index : -1;
}

int32_t find_stream_index_by_ssrc(const ko_participant_snapshot& participant, uint32_t ssrc)
{
    for (int32_t id = 0; id < KO_VIDEO_STREAMS; id++) {
        // A stream has three SSRCs, and a match with any of them names it. An ssrc equal to the
        // nack entry of stream 1, for example, gives 1.
        const ko_ssrc_set& set = participant.ssrcs->video[id];
        if (ssrc == set.media || ssrc == set.fec || ssrc == set.nack)
            return id;
    }
    return -1;
}

/// Packets are missed of the stream that they name. One that the peer no longer gets sends nothing again.
int32_t find_nacked_stream(ko_system_context* context, const ko_participant_snapshot& self, const pjmedia_event* event)
{
    ko_group_call* group = ko_system_context_get_group_call(context);
    const bool has_name = event->source_name[0] != '\0';
    const int32_t subscribed = find_simulcast_subscription(group, event->source_name);
    // With the check switched off, the name of the peer is enough. An event without a name can't
    // be looked up that way and goes by its SSRC in either case.
    if (!sfu_params_of(context).simulcast_nack_race_condition_check && has_name)
        return subscribed;
    const uint32_t ssrc = pjmedia_event_get_data<PJMEDIA_EVENT_NACK_RECEIVED>(event).media_ssrc;
    const int32_t index = find_stream_index_by_ssrc(self, ssrc);
    // Without a name there is no subscription to compare with, so the SSRC decides alone. With
    // one, both must agree: a NACK for stream 1 from a peer who meanwhile gets stream 0 gives -1
    // and is dropped.
    if (index < 0 || !has_name || index == subscribed)
        return index;
    PJ_LOG(3, SENDER, "%s: NACK media_ssrc doesnt match active stream, discard NACK.  ssrc: %x, stream_id: %d",
           "post_vid_stream_event_to_encoding_stream", ssrc, index);
    return -1;
}

// ---- what happened ----

void take_decoding(const stream_event& news)
{
    const ko_participant_snapshot& peer = news.participant;
    switch (news.event->type) {
        case PJMEDIA_EVENT_VIDEO_DECODE_STARTED:
            participant_snapshot_set_video_decode_started(peer, true);
            news.tell_application(KO_MEDIA_VIDEO_DECODE_STARTED);
            break;
        case PJMEDIA_EVENT_VIDEO_DECODE_PAUSED:
            // A peer who paused his video himself explains the missing pictures, so this is
            // neither counted nor told as a decoding pause.
            if (participant_snapshot_get_video_state(peer) == kVideoStatePaused)
                break;
            participant_snapshot_set_video_decode_paused(peer, true);
            media_of(news.context).video_decode_paused_count++;
            news.tell_application(KO_MEDIA_VIDEO_DECODE_PAUSED);
            break;
        // Stands for the resumed event, the one type left of the three that take_event sends here.
        default:
            participant_snapshot_set_video_decode_paused(peer, false);
            news.tell_application(KO_MEDIA_VIDEO_DECODE_RESUMED);
    }
}

void take_codec_state(const stream_event& news)
{
    // Stored before the application is told, so that it finds the new state when it asks.
    participant_snapshot_set_video_codec_state(
        news.participant, pjmedia_event_get_data<PJMEDIA_EVENT_VIDEO_CODEC_STATE_CHANGED>(news.event));
    news.tell_application(KO_MEDIA_VIDEO_CODEC_STATE_CHANGED);
}

void take_fast_rr(const stream_event& news)
{
    enum { HAS_REMB = 1, HAS_LOSS = 2, HAS_RTT = 4 };
    const auto report = pjmedia_event_get_data<PJMEDIA_EVENT_FAST_RR>(news.event);
    if (report.flags & HAS_REMB)
        process_rtcp_remb(news.context, report.peer_ssrc, true);
    // Loss and round-trip time share one run, so flags of 6 process the report once and not twice.
    // Flags of 3 handle the REMB above first and then come here. In SFU mode the index is that of
    // the own stream the peer gets, otherwise it is 0.
    if (report.flags & (HAS_LOSS | HAS_RTT))
        process_rtcp_rr_for_participant(news.context,
                                        media_of(news.context).sfu_mode ? news.participant.media->rx_stream_index : 0,
                                        UPDATE_BITRATE_FROM_FAST_RR);
}

void take_remb(const stream_event& news)
{
    const auto remb = pjmedia_event_get_data<PJMEDIA_EVENT_FAST_REMB>(news.event);
    process_rtcp_remb(news.context, remb.peer_ssrc, true);
}

/// A rule of the own rate control changed how peers' pictures are to be decoded.
void set_decoders(const stream_event& news)
{
    const auto params = pjmedia_event_get_data<PJMEDIA_EVENT_DECODER_PARAMS_CHANGED>(news.event);
    // The publisher just brings the values: they go to the streams of all peers, not to its
    // owner's alone.
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(news.context))) {
        for (const participant_vid_stream_slot& slot : peer.media->vid_stream_slot) {
            if (!peer.is_self && slot.vid_stream)
                dec_dyn(slot.vid_stream, params.values);
        }
    }
}

/// How the own pictures look at the peer's.
void take_freezes(const stream_event& news)
{
    enum { FREEZE_STATE = 1 };
    const auto afb = pjmedia_event_get_data<PJMEDIA_EVENT_AFB_RECEIVED>(news.event);
    // Any value other than 0 means frozen. The state goes to the first bandwidth estimator; other
    // kinds of feedback are logged and dropped.
    if (afb.kind == FREEZE_STATE)
        sender_bwe_on_freeze_msg(media_of(news.context).sender_bwe[0], afb.value != 0);
    else
        PJ_LOG(1, SENDER, "Unexpected AFB event %d published on video stream", afb.kind);
}

void change_layers(const stream_event& news)
{
    if (news.event->type == PJMEDIA_EVENT_SIMULCAST_UPGRADE)
        pjmedia_vid_stream_handle_simulcast_upgrade(news.stream());
    else
        pjmedia_vid_stream_handle_simulcast_downgrade(news.stream());
}

/// True when VP8 is to take the codec's place.
bool take_codec_failure(const stream_event& news)
{
    call_media_state& media = media_of(news.context);
    // H.264 is ruled out for the call by each of the failures, before the application hears of it
    // and before any restart picks a codec.
    media.h264_allowed = false;
    if (news.event->type == PJMEDIA_EVENT_VIDEO_ENCODE_FATAL_ERROR)
        news.tell_application(KO_MEDIA_VIDEO_ENCODE_FATAL_ERROR);
    else if (news.event->type == PJMEDIA_EVENT_VIDEO_DECODE_FATAL_ERROR)
        news.tell_application(KO_MEDIA_VIDEO_DECODE_FATAL_ERROR);
    else if (!media.vp8_fallback_allowed)
        news.tell_application(KO_MEDIA_VIDEO_STREAM_CREATE_ERROR);
    return media.vp8_fallback_allowed;
}

void take_event(const stream_event& news)
{
    ko_system_context* context = news.context;
    switch (news.event->type) {
        case PJMEDIA_EVENT_VIDEO_DECODE_STARTED:
        case PJMEDIA_EVENT_VIDEO_DECODE_PAUSED:
        case PJMEDIA_EVENT_VIDEO_DECODE_RESUMED:
            return take_decoding(news);
        case PJMEDIA_EVENT_VIDEO_CODEC_STATE_CHANGED:
            return take_codec_state(news);
        case PJMEDIA_EVENT_TRANSPORT_FEEDBACK:
            // Transport feedback concerns both kinds of stream: the audio stream gets it here, and
            // the fall-through hands the same event to the own video stream.
            post_event_to_audio_stream(context, news.event);
            [[fallthrough]];
        case PJMEDIA_EVENT_KEYFRAME_REQUESTED:
        case PJMEDIA_EVENT_KO_SIG_EXT_UPDATED:
        case PJMEDIA_EVENT_NACK_RECEIVED:
        case PJMEDIA_EVENT_LTR_REQUESTED:
        case PJMEDIA_EVENT_NPSI_RECEIVED:
        case PJMEDIA_EVENT_LTR_ACK:
        case PJMEDIA_EVENT_LTR_RECEIVED:
        case PJMEDIA_EVENT_PEER_VIDEO_PAUSED:
        case PJMEDIA_EVENT_SEND_RTCP:
        case PJMEDIA_EVENT_SEND_FAST_RR:
        case PJMEDIA_EVENT_SEND_STREAM_SUBSCRIPTION:
            return post_vid_stream_event_to_encoding_stream(context, news.event);
        case PJMEDIA_EVENT_FAST_REMB:
            return take_remb(news);
        case PJMEDIA_EVENT_FAST_RR:
            return take_fast_rr(news);
        case PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH:
            // The event goes on to the encoding stream just when take_peer_initial_bandwidth
            // answers true.
            if (take_peer_initial_bandwidth(context, news.event))
                post_vid_stream_event_to_encoding_stream(context, news.event);
            return;
        case PJMEDIA_EVENT_PEER_STREAM_SUBSCRIPTION:
            return take_peer_subscription(context, news.event, "video_stream_event_cb");
        case PJMEDIA_EVENT_SIMULCAST_UPGRADE:
        case PJMEDIA_EVENT_SIMULCAST_DOWNGRADE:
            return change_layers(news);
        case PJMEDIA_EVENT_DECODER_PARAMS_CHANGED:
            return set_decoders(news);
        case PJMEDIA_EVENT_AFB_RECEIVED:
            return take_freezes(news);
        default:
            return;
    }
}

bool is_codec_failure(uint32_t type)
{
    return type == PJMEDIA_EVENT_VIDEO_ENCODE_FATAL_ERROR || type == PJMEDIA_EVENT_VIDEO_DECODE_FATAL_ERROR ||
           type == PJMEDIA_EVENT_VIDEO_SWITCH_TO_VPX;
}

/// These come with many packets.
bool is_frequent(uint32_t type)
{
    // Kept out of the log by deliver, which would otherwise write a line for a good part of the
    // traffic.
    return type == PJMEDIA_EVENT_REFERENCES_REFRESHED || type == PJMEDIA_EVENT_NACK_RECEIVED ||
           type == PJMEDIA_EVENT_LTR_ACK || type == PJMEDIA_EVENT_LTR_RECEIVED;
}

/// The application is told, and may end the call then.
bool is_told(uint32_t type)
{
    // Decides which mutex the callback takes. A type whose handler calls tell_application belongs
    // in this list, or the application would be told under the stream mutex alone.
    return is_codec_failure(type) || type == PJMEDIA_EVENT_VIDEO_DECODE_STARTED ||
           type == PJMEDIA_EVENT_VIDEO_DECODE_PAUSED || type == PJMEDIA_EVENT_VIDEO_DECODE_RESUMED ||
           type == PJMEDIA_EVENT_VIDEO_CODEC_STATE_CHANGED;
}

void deliver(ko_system_context* context, const pjmedia_event* event)
{
    const ko_participant_snapshot owner = find_owner(ko_system_context_get_group_call(context), event->publisher);
    // Checked under the mutex that the callback holds, so the owner stays as found while the event
    // is handled.
    if (!owner.valid || ko_system_context_is_call_ending(context))
        return;
    if (!is_frequent(event->type))
        PJ_LOG(3, SENDER, "video_stream_event_cb %s for %s", pjmedia_fourcc_text(event->type).text, owner.log_text);
    const stream_event news = {context, event, owner};
    if (!is_codec_failure(event->type))
        return take_event(news);
    // Set up before the application is told, since it may end the call from within that notice.
    // The watch then reports that the call is over, and no stream is restarted.
    const ko_call_watch watch(context->call_ctx);
    // take_codec_failure has to stand first: it does the telling, and asking the watch earlier
    // would miss a call that ends during it.
    if (take_codec_failure(news) && !watch.is_over())
        restart_vid_stream_with_vpx(context);
}

}  // namespace

pj_status_t video_stream_event_cb(const pjmedia_event* event, void* call_ctx)
{
    ko_system_context context{static_cast<ko_call_ctx*>(call_ctx)};
    // The type is looked at before any lock, as it decides which one is taken. Events that reach
    // the application need the engine mutexes; the others make do with the stream mutex.
    if (is_told(event->type)) {
        const ko_engine_mutexes_guard lock;
        deliver(&context, event);
    } else {
        const ko_stream_mutex_guard lock;  // an operation of the application may hold the other one for long
        deliver(&context, event);
    }
    return PJ_SUCCESS;
}

void post_vid_stream_event_to_encoding_stream(ko_system_context* context, const pjmedia_event* event)
{
    const ko_participant_snapshot self = self_of(context);
    if (!self.valid)
        return;
    // Outside SFU mode the own stream 0 takes all feedback. In SFU mode the sender's subscription
    // decides, so feedback from a peer who gets stream 1 goes to slot 1, and a NACK is checked
    // against its SSRC as well.
    int32_t index = 0;
    if (media_of(context).sfu_mode)
        index = event->type == PJMEDIA_EVENT_NACK_RECEIVED
                    ? find_nacked_stream(context, self, event)
                    : find_simulcast_subscription(ko_system_context_get_group_call(context), event->source_name);
    // This is where the -1 of the lookups ends: the event is logged and dropped. The check also
    // keeps the index within the slots below.
    if (index < 0 || index >= KO_VIDEO_STREAMS) {
        PJ_LOG(3, SENDER, "%s: Invalid stream id, event not posted", "post_vid_stream_event_to_encoding_stream");
        return;
    }
    // A slot without a stream swallows the event silently, as there is no encoder that could act
    // on it.
    if (pjmedia_vid_stream* own = self.media->vid_stream_slot[index].vid_stream)
        pjmedia_vid_stream_handle_event(own, event);
}
