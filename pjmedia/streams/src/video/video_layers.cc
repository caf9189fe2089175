/// A peer may send two streams of the same pictures, and go over from one to the other at any time.

#include "video/video_layers.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;

bool is_stale(const pjmedia_vid_stream* stream, uint32_t rtp_ts, uint32_t now_ts)
{
    // The product is 64 bits wide, so a long threshold can't overflow. The difference is taken in
    // 32 bits and read as signed, which keeps it right across a wrap: now_ts 100 and rtp_ts
    // 0xFFFFFF9C are 200 ticks apart.
    const int64_t most = int64_t{stream->info.tuning.rx_pkt_cache_stale_threshold_ms} * VIDEO_CLOCK_KHZ;
    return std::abs(int64_t{static_cast<int32_t>(now_ts - rtp_ts)}) > most;
}

void set_fec_ssrcs(pjmedia_vid_stream* stream, int32_t layer) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    if (!receiver->fec.receiver || receiver->fec.is_busy)
        return;
    pjmedia_rtp_fec_setting setting = stream->info.fec;
    setting.fec_ssrc = stream->info.layer_ssrc[layer].fec;
    setting.media_ssrc = stream->info.layer_ssrc[layer].media;
    // Only the second generation takes the new SSRCs, by way of a reconfiguration; for the other
    // types the state gathered from the old layer is dropped.
    if (setting.fec_type != PJMEDIA_RTP_FEC_SECOND_GENERATION)
        pjmedia_rtp_fec_receiver_reset(receiver->fec.receiver);
    else if (pjmedia_rtp_fec_receiver_reconfigure(receiver->fec.receiver, setting) != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Not able to recreate fec receiver with new ssrcs after simulcast session flip");
}

void replay_cached_packets_for_simulcast(pjmedia_vid_stream* stream, uint32_t now_ts) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_vid_switch_stat& stat = receiver->stat.switches;
    // Empties the cache: each packet is either counted as stale and dropped, or handled again. The
    // new layer must be the active one by now, since the cached packets belong to it.
    while (const rx_cached_packet* cached = ko_rx_packet_cache_pop(receiver->layers.cache)) {
        if (is_stale(stream, cached->rtp_ts, now_ts)) {
            stat.stale_packets++;
            continue;
        }
        stat.replayed_packets++;
        video_replay_packet(stream, *cached);
    }
}

// Makes the other layer the decoded one. The order matters: statistics read the old state first,
// then the active layer changes, then the buffers and the RTCP session are set to the new SSRC,
// and only then are the cached packets replayed.
void switch_to(pjmedia_vid_stream* stream, int32_t layer, const received_video_packet& packet)
    PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    video_layers& layers = receiver->layers;
    pjmedia_vid_switch_stat& stat = receiver->stat.switches;
    PJ_LOG(3, SENDER, "For stream %s switch RTP session 0x%08X -> 0x%08X", stream->name,
           layers.rtp[layers.active].media.peer_ssrc, packet.ssrc);
    const pj_timestamp now = pj_now();
    // A zero time means that there was no switch before, so there is no interval to measure.
    if (layers.switched_at.u64)
        running_stat_add(&stat.interval_ms, static_cast<int32_t>(pj_elapsed_msec(&layers.switched_at, &now)));
    stat.count++;
    // The exchange yields the old flag, so this adds 1 when the previous switch was still waiting
    // for its key frame.
    stat.while_waiting += std::exchange(layers.waits_for_key_frame, true);
    layers.switched_at = now;
    layers.switch_window = {.is_active = true, .window_start = now};
    layers.active = layer;
    layers.passive_packets = 0;
    // Has to come before the replay, or else the replayed packets would be thrown out along with
    // those of the old layer.
    pjmedia_vid_jbuf_reset(receiver->jbuf);
    set_fec_ssrcs(stream, layer);
    if (pjmedia_rtcp_session* session = video_session_of(stream)) {
        // The sequence is begun anew at this packet, because the numbers of the two layers have
        // nothing to do with each other.
        session->peer_ssrc = packet.ssrc;
        rtp_seq_session_resync(&session->reception.seq, packet.seq());
        // The peer is asked for a key frame at once, if need be.
        session->stat.rtcp.pli.last_sent = {};
        session->stat.rtcp.fir.last_sent = {};
    }
    replay_cached_packets_for_simulcast(stream, pjmedia_rtp_timestamp(packet.rtp.header));
    vid_stream_log_stream_event_now(stream, VIDEO_TS_LAYER_SWITCHED);
}

}  // namespace

int32_t video_find_layer(const pjmedia_vid_stream* stream, uint32_t ssrc)
{
    // Without simulcast the SSRC isn't looked at: whatever comes belongs to the active layer, and
    // -1 isn't returned.
    if (!stream->info.simulcast)
        return stream->receiver->layers.active;
    for (int32_t layer = 0; layer < KO_VIDEO_STREAMS; layer++)
        if (stream->info.layer_ssrc[layer].has(ssrc))
            return layer;
    return -1;
}

bool video_keep_for_other_layer(pjmedia_vid_stream* stream, int32_t layer, const received_video_packet& packet)
{
    video_layers& layers = stream->receiver->layers;
    // These neither count towards a switch nor enter the cache; for the caller they are done with.
    if (packet.origin == video_packet_origin::RECOVERED || packet.origin == video_packet_origin::RESENT_APART)
        return true;
    // The peer sends one layer at a time: several packets of the other one tell that it went over.
    const uint32_t enough = std::max(stream->info.tuning.min_passive_rx_pkt_to_flip, 1U);
    const uint32_t rtp_ts = pjmedia_rtp_timestamp(packet.rtp.header);
    const uint32_t active_ts = layers.rtp[layers.active].media.seq.max_timestamp;
    // Signed, so that it holds across a wrap: 0x10 after 0xFFFFFFF0 is 32 ticks ahead. A late
    // packet with older pictures can't cause a switch.
    const bool is_ahead = static_cast<int32_t>(rtp_ts - active_ts) > 0;
    // The count grows even when the packet isn't ahead. With a minimum of 3, the third packet
    // switches if it is newer than the active layer; otherwise a later one does, as soon as it is.
    if (++layers.passive_packets >= enough && is_ahead) {
        switch_to(stream, layer, packet);
        // This packet isn't cached: the caller goes on with it, after the older ones that the
        // switch has replayed.
        return false;
    }
    if (layers.cache)
        ko_rx_packet_cache_add(layers.cache,
                               {.pt = pjmedia_rtp_payload_type(packet.rtp.header),
                                .seq = packet.seq(),
                                .rtp_ts = rtp_ts,
                                .ssrc = packet.ssrc,
                                .size = packet.size},
                               packet.data);
    return true;
}

void pjmedia_vid_stream_set_simulcast_flag(pjmedia_vid_stream* stream, bool shares_screen)
{
    if (!stream || !stream->receiver)
        return;
    const pj_mutex_guard lock(stream->receiver->mutex());
    stream->receiver->shows_screen = shares_screen;
}

pj_status_t pjmedia_vid_stream_handle_simulcast_upgrade(pjmedia_vid_stream* stream)
{
    // The caller must hold the system's stream mutex; the receiver's own lock is taken here only
    // for the part that changes the layers.
    if (!stream || !ko_system_context_stream_mutex_is_held())
        return pj_invalid_arg();
    if (!stream->receiver)
        return PJ_EBUG;
    PJ_LOG(3, SENDER, "pjmedia_vid_stream_handle_simulcast_upgrade : stream %s", stream->name);
    {
        const pj_mutex_guard lock(stream->receiver->mutex());
        if (!stream->info.simulcast)
            return pj_invalid_arg();
        for (int32_t layer = 0; layer < KO_VIDEO_STREAMS; layer++) {
            // The active layer goes on receiving, so its state is left as it is.
            if (layer != stream->receiver->layers.active)
                video_setup_layer(stream, layer, stream->info.layer_ssrc[layer]);
        }
        // An existing cache is kept, so a second upgrade doesn't create another one.
        if (!stream->receiver->layers.cache) {
            if (const pj_status_t status =
                    ko_rx_packet_cache_create(stream->pool, stream->name, stream->info.tuning.rx_pkt_cache_capacity,
                                              &stream->receiver->layers.cache))
                return status;
        }
    }
    // Reached only once the layers and the cache are ready, and with the receiver's lock free
    // again.
    return attach_vid_stream_transport_callbacks(stream);
}

pj_status_t pjmedia_vid_stream_handle_simulcast_downgrade(pjmedia_vid_stream* stream)
{
    video_receiver* receiver = stream ? stream->receiver : nullptr;
    if (!receiver || stream->info.stream_id != 0)
        return PJ_EBUG;
    // The receiver's lock comes before that of the sessions. Code that needs both must keep this
    // order, or two threads could wait for each other.
    const pj_mutex_guard lock(receiver->mutex());
    const std::lock_guard sessions(video_rtcp_mutex());
    // The caller has to clear the simulcast flag first; this only brings the receiver in line with
    // it.
    if (stream->info.simulcast)
        return pj_invalid_arg();
    if (receiver->layers.active == 0) {
        PJ_LOG(3, SENDER,
               "pjmedia_vid_stream_handle_simulcast_downgrade : stream %s active RTP pointer requires no "
               "updates",
               stream->name);
        return PJ_SUCCESS;
    }
    // Back to layer 0. What the jitter buffer and FEC hold stems from the other layer, so both are
    // emptied, and the session follows the SSRC in rx_ssrc.
    receiver->layers.active = 0;
    receiver->last_seq = 0;
    pjmedia_vid_jbuf_reset(receiver->jbuf);
    if (receiver->fec.receiver)
        pjmedia_rtp_fec_receiver_reset(receiver->fec.receiver);
    if (pjmedia_rtcp_session* session = video_session_of(stream))
        session->peer_ssrc = stream->info.rx_ssrc.media;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_get_ltr_stat(const pjmedia_vid_stream* stream, pjmedia_vid_ltr_stat* out)
{
    if (!stream || !stream->receiver || !out)
        return pj_invalid_arg();
    const pj_mutex_guard lock(stream->receiver->mutex());
    *out = stream->receiver->layers.switch_window;
    return PJ_SUCCESS;
}
