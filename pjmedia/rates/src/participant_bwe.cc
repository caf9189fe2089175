/// Chooses the estimators of bandwidth for each participant.

#include <pjmedia/participant_bwe.h>

#include <algorithm>
#include <vector>

#include <ko/participant_list.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/bwe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/receive_estimators.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/transport.h>
#include <pjmedia/transport_p2p.h>

namespace {

// Creates the sender-side bandwidth estimators of a call and one receive-side estimator for a
// peer, and makes both known to the transport. Sender estimators sit in the call's media, in a
// slot for each own video stream and one for audio; a receive estimator sits in the peer's media.
// Creating a video estimator hands it on to the transport, and detach_sender_bwe takes it away
// again. A new receive estimator makes refresh_receive_bwe_list build the transport's list anew
// from the connected peers. The estimators are created on the call's pool, and nothing here frees
// them.
constexpr char SENDER[] = "media_api";
constexpr size_t MAX_ESTIMATORS = 31;  // that the transport keeps

// ---- what may be sent ----

bool has_video_stream(const call_media_state& media, const ko_media_params& params, const participant_media& self,
                      int32_t stream_id)
{
    // In SFU mode a stream counts when its slot is wanted, or regardless of that when simulcast is
    // on. Otherwise just stream 0 exists, so the other slot stays without an estimator.
    return media.sfu_mode ? self.vid_stream_slot[stream_id].is_wanted || params.sfu.enable_trov_sfu_simulcast
                          : stream_id == 0;
}

// A null estimator detaches the present one. The transport and its set_bwe operation are both
// optional; without either, nothing happens.
void set_transport_bwe(const call_media_state& media, sender_bwe* estimator)
{
    if (media.transport_top && media.transport_top->op->set_bwe)
        media.transport_top->op->set_bwe(media.transport_top, estimator);
}

void log_estimates(ko_system_context* context, sender_bwe* estimator, int32_t stream_id)
{
    const ko_media_params& params = params_of(context);
    const call_media_state* media = ko_system_context_get_call_media(context);
    if (stream_id != 0 || params.sfu.enable_trov_sfu)
        return;  // one estimator of a call writes
    if (params.ko_log_time_series) {
        const ko_call_info_view call = call_info_of(context);
        tfrc_open_log_file(estimator, call.log_directory);
    }
    if (params.enable_client_ts_logger && media->ts_logger)
        tfrc_sender_bwe_set_ts_logger(estimator, media->ts_logger, stream_id);
}

pj_status_t create_video_bwe(ko_system_context* context, const participant_media& self, int32_t stream_id)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    const ko_media_params& params = params_of(context);
    const ko_vid_rc_params* rules = self.vid_stream_slot[stream_id].rc_params;
    const uint32_t bitrate = ko_system_context_is_video_call(context)
                                 ? ko_get_fast_ramp_initial_bitrate(context, stream_id)
                                 : static_cast<uint32_t>(params.rc.init_bitrate);
    // A reference to the slot itself: the create call writes straight into the call's media, where
    // detach_sender_bwe later finds the estimator.
    sender_bwe*& estimator = media->sender_bwe[stream_id];
    // A slot without rate control parameters of its own falls back on those of the whole call.
    const pj_status_t status = tfrc_sender_bwe_create(ko_system_context_get_call_pool(context),
                                                      rules ? rules : &params.vid_rc, bitrate, &estimator);
    if (status == PJ_SUCCESS) {
        log_estimates(context, estimator, stream_id);
        sender_bwe_set_fast_ramp_controller(estimator, media->fast_ramp);
    }
    set_transport_bwe(*media, estimator);
    return status;
}

void create_audio_bwe(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    const ko_media_params& params = params_of(context);
    // A filled audio slot ends the function too, so a repeated call keeps the estimator that is
    // already in use.
    if (ko_system_context_is_video_call(context) || params.sfu.enable_trov_sfu || !params.bwe.enable_audio_sender_bwe ||
        media->sender_bwe[KO_SENDER_BWE_AUDIO])
        return;
    const pj_status_t status =
        audio_sender_bwe_create(ko_system_context_get_call_pool(context), &params.bwe.sender_bwe_params,
                                static_cast<uint32_t>(params.rc.init_bitrate), &media->sender_bwe[KO_SENDER_BWE_AUDIO]);
    // The function returns nothing, so this line is the only trace of a failure; the call goes on.
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to create audio sender bwe");
}

}  // namespace

// Doesn't ask has_video_stream, so the caller decides whether the stream is needed. The group call
// must already have its own media.
pj_status_t create_video_sender_bwe(ko_system_context* context, int32_t stream_id)
{
    return create_video_bwe(context, *group_call_self_media(ko_system_context_get_group_call(context)), stream_id);
}

void create_sender_bwe(ko_system_context* context, const ko_participant_snapshot& self)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    const ko_media_params& params = params_of(context);
    for (int32_t stream_id = 0; stream_id < KO_VIDEO_STREAMS; stream_id++) {
        // The status of a video estimator is dropped, so a failure for one stream doesn't keep the
        // next one or the audio from being tried.
        if (has_video_stream(*media, params, *self.media, stream_id))
            create_video_bwe(context, *self.media, stream_id);
    }
    create_audio_bwe(context);
}

void detach_sender_bwe(ko_system_context* context)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    // Pending events are written out first, while the estimators are still attached.
    for (int32_t stream_id = 0; stream_id < KO_VIDEO_STREAMS; stream_id++)
        tfrc_flush_ts_events(media->sender_bwe[stream_id]);
    set_transport_bwe(*media, nullptr);
}

// ---- what comes in ----

void create_receive_bwe(ko_system_context* context, const ko_participant_snapshot& peer)
{
    constexpr int32_t LOCAL = 5;
    // One estimator per peer: a second call changes nothing and leaves the transport's list alone.
    if (peer.media->receive_bwe)
        return;
    const ko_media_params& params = params_of(context);
    const bool is_video_call = ko_system_context_is_video_call(context);
    pj_pool_t* pool = ko_system_context_get_call_pool(context);
    const ko_sound_rates& sound_rates = media_of(context).sound_rates;

    if (params.bwe.bwe_impl == LOCAL) {
        // Without a configured encoder minimum the floor is 6000. In a video call with a min_bwe
        // of 30000 it becomes 36000, as the link has to carry both.
        int32_t least = params.encode.min_bitrate > 0 ? params.encode.min_bitrate : 6000;
        if (is_video_call)
            least += params.vid_rc.min_bwe;
        peer.media->receive_bwe = webrtc_bwe_local_create(pool, static_cast<uint32_t>(least), params.bwe);
    } else {
        const uint32_t frequency = is_video_call ? params.bwe.bwe_sampling_rate : sound_rates.conf_clock_rate;
        peer.media->receive_bwe = webrtc_bwe_create(pool, frequency, params.bwe);
    }
    // The transport holds a list of its own, so it has to be told of the new estimator.
    refresh_receive_bwe_list(context);
}

void refresh_receive_bwe_list(ko_system_context* context)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    if (!media->transport)
        return;
    rbwe* estimators[MAX_ESTIMATORS];
    size_t count = 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        // Once the array is full, further peers are left out of the list.
        if (peer.is_connected && peer.media->receive_bwe && count < MAX_ESTIMATORS)
            estimators[count++] = peer.media->receive_bwe;
    }
    ko_transport_set_ssrc_list(media->transport, estimators, count);
}
