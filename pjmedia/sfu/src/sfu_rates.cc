/// The current rates of a group call.

#include "sfu_rates.h"
#include "sfu_bitrate_controller.h"

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

uint32_t sfu_get_video_rx_bitrate(const ko_participant_snapshot& peer)
{
    if (peer.is_self || !peer.is_connected)
        return 0;
    uint32_t sum = 0;
    for (const participant_vid_stream_slot& slot : peer.media->vid_stream_slot) {
        if (slot.vid_stream && pjmedia_vid_stream_is_running(slot.vid_stream))
            sum += pjmedia_vid_stream_get_cur_rx_bitrate(slot.vid_stream);
    }
    return sum;
}

uint32_t call_audio_rx_bitrate_sum(ko_system_context* context)
{
    uint32_t sum = 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (!peer.is_self && peer.is_connected && peer.media->audio_stream)
            sum += get_cur_rx_bitrate(peer.media->audio_stream);
    }
    return sum;
}

uint32_t call_video_rx_bitrate_sum(ko_system_context* context)
{
    uint32_t sum = 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context)))
        sum += sfu_get_video_rx_bitrate(peer);
    return sum;
}

uint32_t participant_media_audio_tx_bitrate(const participant_media* media)
{
    return media && media->audio_stream ? get_cur_tx_bitrate(media->audio_stream) : 0;
}

uint32_t participant_media_video_tx_bitrate_sum(const participant_media* media)
{
    uint32_t sum = 0;
    if (!media)
        return sum;
    for (const participant_vid_stream_slot& slot : media->vid_stream_slot) {
        if (slot.rate_control && slot.vid_stream && pjmedia_vid_stream_is_running(slot.vid_stream))
            sum += vrc_get_encoder_output_bitrate(slot.rate_control);
    }
    return sum;
}
