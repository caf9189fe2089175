/// What the media of a call write down again and again: into its time-series log, and into files of samples.

#include <utility>

#include <ko/params/sfu.h>
#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

namespace {

// Gives the call's time-series logger to whatever has something to log, and flushes it and the
// sample files. update_ts_log creates the logger at the first enabled configuration, stores it in
// the call's media state and hands it out once; later calls only update it. flush_ts_logger ends
// the subscription events of the own video streams and flushes both transports, but leaves the
// logger in place. close_sample_files works apart from that, on the peers' audio streams and the
// bandwidth estimator.
void hand_to_streams(const participant_media& media, ko_ts_logger* logger)
{
    if (media.audio_stream)
        pjmedia_stream_set_ts_logger(media.audio_stream, logger);
    for (const participant_vid_stream_slot& slot : media.vid_stream_slot) {
        if (slot.vid_stream)
            pjmedia_vid_stream_set_ts_logger(slot.vid_stream, logger);
    }
}

/// The own two streams of a group call.
void ts_logger_register_call_streams(call_media_state* media)
{
    for (int32_t stream = 0; stream < KO_VIDEO_STREAMS; stream++) {
        // The first failure ends the registration, and the ids of the remaining streams keep the
        // values they had.
        if (ko_ts_logger_register_event(media->ts_logger, KO_TS_SUBSCRIPTION_UPDATE, stream,
                                        &media->ts_register_ids[stream]) != PJ_SUCCESS)
            return;
    }
}

void ts_logger_unregister_call_streams(call_media_state* media)
{
    for (int32_t& id : media->ts_register_ids) {
        // The id is replaced by -1 as it is handed over, so a second flush skips it instead of
        // ending the same event twice.
        if (id != -1)
            ko_ts_logger_flush_event(media->ts_logger, KO_TS_SUBSCRIPTION_UPDATE, std::exchange(id, -1));
    }
}

/// Whoever has something to tell begins to log.
void hand_out_ts_logger(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    ko_ts_logger* const logger = media.ts_logger;
    ko_group_call* const group = ko_system_context_get_group_call(context);
    for (const ko_participant_snapshot& participant : ko_participants_of(group))
        hand_to_streams(*participant.media, logger);
    // With enable_trov_sfu on, this estimator isn't given the logger here.
    if (!sfu_params_of(context).enable_trov_sfu)
        tfrc_sender_bwe_set_ts_logger(media.sender_bwe[0], logger, 0);
    if (media.audio_rate_control)
        aud_bitrate_controller_set_ts_logger(context, logger);
    if (const participant_media* self = group_call_self_media(group)) {
        for (int32_t i = 0; i < KO_VIDEO_STREAMS; i++)
            ko_vid_rate_control_set_ts_logger(self->vid_stream_slot[i].rate_control, logger, i);
    }
    if (media.transport)
        ko_transport_set_ts_logger(media.transport, logger);
    ts_logger_register_call_streams(&media);
    if (media.transport_srtp)
        pjmedia_transport_srtp_set_ts_logger(media.transport_srtp, logger);
}

}  // namespace

pj_status_t update_ts_log(ko_system_context* context, const ko_ts_logger_config& config, bool is_new_segment)
{
    // A reference to the pointer in the call's state: what ko_ts_logger_create writes is there
    // when hand_out_ts_logger reads it.
    ko_ts_logger*& logger = media_of(context).ts_logger;
    if (logger) {
        // An existing logger gets a disabling configuration as well; it isn't taken away from
        // those who hold it.
        ko_ts_logger_update(logger, config, is_new_segment);
        return PJ_SUCCESS;
    }
    if (!config.is_enabled)
        return PJ_SUCCESS;
    if (const pj_status_t status = ko_ts_logger_create(ko_system_context_get_call_pool(context), config, &logger))
        return status;
    // Reaches only the streams, rate controls and transports that exist at this moment, and isn't
    // repeated on later updates.
    hand_out_ts_logger(context);
    return PJ_SUCCESS;
}

void flush_ts_logger(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    ts_logger_unregister_call_streams(&media);
    if (media.transport)
        ko_transport_flush_ts_logger(media.transport);
    if (media.transport_srtp)
        pjmedia_transport_srtp_flush_ts_logger(media.transport_srtp);
}

void close_sample_files(ko_system_context* context)
{
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        // Self is skipped, as is a peer that has no audio stream.
        if (!participant.is_self && participant.media->audio_stream)
            close_time_series(participant.media->audio_stream);
    }
    tfrc_flush_ts_events(media_of(context).sender_bwe[0]);
}
