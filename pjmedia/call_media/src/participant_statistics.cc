/// What the streams of a participant did, those of earlier periods of the call included.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_stat.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>
#include <pjmedia/videodev.h>

#include "carried_statistics.h"

namespace {

/// What is counted goes on; everything else is that of the newest stream.
void add_counts(const pjmedia_rtcp_stat& earlier, pjmedia_rtcp_stat* stat)
{
    for (const auto count : {&pjmedia_rtcp_sent::packets, &pjmedia_rtcp_sent::errors})
        stat->sent.*count += earlier.sent.*count;
    stat->sent.octets += earlier.sent.octets;
    for (const auto count :
         {&pjmedia_rtcp_rx_stat::packets, &pjmedia_rtcp_rx_stat::bad_packets, &pjmedia_rtcp_rx_stat::discarded,
          &pjmedia_rtcp_rx_stat::lost, &pjmedia_rtcp_rx_stat::reordered, &pjmedia_rtcp_rx_stat::duplicates})
        stat->rx.*count += earlier.rx.*count;
    for (const auto count : {&pjmedia_rtcp_rx_stat::bytes, &pjmedia_rtcp_rx_stat::payload_bytes})
        stat->rx.*count += earlier.rx.*count;
}

}  // namespace

void carry_audio_statistics(pj_pool_t* pool, participant_media* media, const pjmedia_stream* stream)
{
    pjmedia_stream_stat stat;
    pjmedia_stream_get_stat(stream, &stat);
    if (media->carried_audio_stat)
        add_counts(media->carried_audio_stat->rtcp, &stat.rtcp);
    else
        media->carried_audio_stat = pj_pool_new<pjmedia_stream_stat>(pool);
    if (media->carried_audio_stat)
        *media->carried_audio_stat = stat;
}

void carry_video_statistics(pj_pool_t* pool, participant_vid_stream_slot* slot, pjmedia_vid_stream* stream)
{
    if (!slot->carried_stat)
        slot->carried_stat = pj_pool_new<vid_stream_carried_stat>(pool);
    if (slot->carried_stat)
        pjmedia_vid_stream_get_stat(stream, slot->carried_stat);
}

participant_media_summary summarise_participant_media(const participant_media& media)
{
    participant_media_summary summary;
    pjmedia_rtcp_stat stat;
    if (media.carried_audio_stat)
        summary.rx_audio_packet_count = media.carried_audio_stat->rtcp.rx.packets;
    if (media.audio_stream && pjmedia_stream_get_rtcp_stat(media.audio_stream, &stat) == PJ_SUCCESS)
        summary.rx_audio_packet_count += stat.rx.packets;
    if (media.render_port && media.render_param) {
        summary.video_width = media.render_param->fmt.vid.width;
        summary.video_height = media.render_param->fmt.vid.height;
    }
    return summary;
}

void pjmedia_rtcp_history_clear(participant_media* media)
{
    if (media && media->carried_audio_stat)
        media->carried_audio_stat->rtcp = {};
}
