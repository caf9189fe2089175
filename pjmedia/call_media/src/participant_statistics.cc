/// What the streams of a participant did, those of earlier periods of the call included.

#include <algorithm>

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_stat.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/videodev.h>

#include "carried_statistics.h"

// Keeps a stream's counts beyond its own life. Received audio packets are added to a running sum,
// while the last sent sequence numbers are overwritten. The summary adds the live stream's count
// to that sum, so carry a stream once and detach it before summarising: 300 packets carried and
// still live would count as 600.
void carry_audio_statistics(participant_media* media, const pjmedia_stream* stream)
{
    pjmedia_stream_stat stat;
    pjmedia_stream_get_stat(stream, &stat);
    media->earlier_rx_audio_packets += stat.rtcp.rx.packets;
    std::ranges::copy(stat.last_tx_seq, media->last_tx_audio_seq);
}

void carry_video_statistics(pj_pool_t* pool, participant_vid_stream_slot* slot, pjmedia_vid_stream* stream)
{
    // Later carries overwrite the first block, since a pool gives memory back only as a whole.
    if (!slot->carried_stat)
        slot->carried_stat = pj_pool_new<vid_stream_carried_stat>(pool);
    if (slot->carried_stat)
        pjmedia_vid_stream_get_stat(stream, slot->carried_stat);
}

participant_media_summary summarise_participant_media(const participant_media& media)
{
    participant_media_summary summary;
    pjmedia_rtcp_stat stat;
    summary.rx_audio_packet_count = media.earlier_rx_audio_packets;
    if (media.audio_stream && pjmedia_stream_get_rtcp_stat(media.audio_stream, &stat) == PJ_SUCCESS)
        summary.rx_audio_packet_count += stat.rx.packets;
    if (media.render_port && media.render_param) {
        summary.video_width = media.render_param->fmt.vid.width;
        summary.video_height = media.render_param->fmt.vid.height;
    }
    return summary;
}
