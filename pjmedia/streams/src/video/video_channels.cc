/// The two halves of video streams: their ports, RTP sessions and places at the transport.

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>
#include <pjmedia/bwe.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/probing_controller.h>
#include <pjmedia/rtp_extenders.h>

#include "packet_reordering.h"
#include "stream_ports.h"
#include "video/video_formats.h"
#include "video/video_stream.h"

namespace {

// Builds and takes down the sending or receiving half of a video stream and registers it with the
// transport. Creation hangs the half on the stream before filling it, since helpers reach it
// through the stream, and a mutex, buffer or FEC step that fails ends it early. Attaching comes
// afterwards, as it maps payload types through the RTP sessions made there; it notes its
// registrations in the channel's table, which detaching walks and empties. The MTU arithmetic at
// the end serves creation as well as later changes of settings.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

// ---- payload types ----

/// Codecs that may come or go beside that of the stream's own payload type.
uint32_t further_codecs(const pjmedia_vid_stream_info& info)
{
    // The scheme decides, and the masks count only for kVideoCodecSchemeNone. The two VPX schemes
    // name their codecs outright, and any other scheme adds none. With VPXH26X, VP9 off and H.265
    // enabled for decoding alone, the result is VP8, H264 and H265.
    const pjmedia_vid_codec_param& param = info.codec_param;
    const uint32_t mask = info.dir == PJMEDIA_DIR_ENCODING ? info.enc_mask : info.dec_mask;
    const auto allow = [](bool is_allowed, uint32_t codec) { return is_allowed ? codec : 0; };
    const uint32_t vp9 = allow(param.common_param.enable_vp9, KO_VIDEO_CODEC_VP9);
    const bool has_h265 = param.encoder_param.enable_h265_enc || param.decoder_param.enable_h265_dec;
    switch (info.codec_scheme) {
        case kVideoCodecSchemeNone:
            return mask;
        case kVideoCodecSchemeVPX:
            return KO_VIDEO_CODEC_VP8 | vp9;
        case kVideoCodecSchemeVPXH26X:
            return KO_VIDEO_CODEC_VP8 | vp9 | KO_VIDEO_CODEC_H264 | allow(has_h265, KO_VIDEO_CODEC_H265);
        default:
            return 0;
    }
}

// ---- the transport ----

bool is_attached(const video_channel& channel, uint8_t pt, uint32_t ssrc, bool is_nack)
{
    // The NACK flag is part of the key because a NACK session carries the media payload type, so
    // the other two fields need not tell the attachments apart.
    const auto is_same = [&](const video_attachment& each) {
        return each.pt == pt && each.ssrc == ssrc && each.is_nack == is_nack;
    };
    return std::ranges::any_of(std::span(channel.attached).first(channel.attached_count), is_same);
}

// Registers one payload type and SSRC. A pair already in the table returns success before the
// transport is touched, which lets attach_vid_stream_transport_callbacks run again after the codec
// masks have grown and add just the new codecs.
pj_status_t attach(pjmedia_vid_stream* stream, uint8_t pt, uint32_t ssrc, pjmedia_transport_user user, bool is_nack)
{
    video_channel* channel = stream->channel();
    if (is_attached(*channel, pt, ssrc, is_nack))
        return PJ_SUCCESS;
    // Tested before the transport is called, because video_stream_detach could not find a
    // registration that had no room in the table.
    if (channel->attached_count == VIDEO_MAX_ATTACHMENTS)
        return PJ_ETOOMANY;
    // The callbacks get no other way back to the stream: on_rx_unexpected_vp8, for one, casts
    // user_data to it.
    user.user_data = stream;
    video_attachment attached = {.pt = pt, .ssrc = ssrc, .is_nack = is_nack};
    const pj_status_t status =
        pjmedia_transport_call(stream->transport, &pjmedia_transport_op::attach,
                               static_cast<const pjmedia_transport_user*>(&user), pt, ssrc, &attached.token);
    if (status == PJ_SUCCESS)
        channel->attached[channel->attached_count++] = attached;
    // PJ_EEXISTS counts as success but leaves no entry, so video_stream_detach will not undo a
    // registration that this call did not make.
    return status == PJ_EEXISTS ? PJ_SUCCESS : status;
}

/// The peer sends VP8, and this side took it for one that only knows H.264.
void on_rx_unexpected_vp8(void* user_data, uint8_t*, size_t, uint8_t, uint32_t)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(user_data);
    const pj_mutex_guard lock(stream->receiver->mutex());
    // The flag told.vp8 turns a run of packets into one event. As destroying is tested first, a
    // stream being taken down neither publishes nor sets the flag. The lock keeps two packets at
    // once from both finding it false.
    if (stream->destroying || std::exchange(stream->receiver->told.vp8, true))
        return;
    PJ_LOG(4, SENDER, "peer is sending VP8 while local codec is H264, publishing PJMEDIA_EVENT_VIDEO_SWITCH_TO_VPX");
    video_stream_publish(stream, PJMEDIA_EVENT_VIDEO_SWITCH_TO_VPX);
}

// Attaches one set of SSRCs: the stream's own codec, FEC, then further codecs. A failure skips
// whatever follows and is returned, while attachments already made stay in the table for
// video_stream_detach.
pj_status_t attach_layer(pjmedia_vid_stream* stream, const ko_ssrc_set& ssrcs)
{
    const pjmedia_vid_stream_info& info = stream->info;
    const bool has_nack_session = info.tuning.oob_nack_cache > 0;
    const auto attach_media = [&](uint32_t pt) {
        // The mapping is that of layer 0 whichever layer is being attached, which works because
        // video_setup_layer gives the same pt_remap to each. The sessions must be set up before
        // this runs.
        const uint8_t mapped = pjmedia_rtp_map_pt(&stream->receiver->layers.rtp[0].media, static_cast<uint8_t>(pt));
        pj_status_t status = attach(stream, mapped, ssrcs.media,
                                    {.rtp_cb = vid_stream_on_rx_rtp, .rtcp_cb = vid_stream_on_rx_rtcp}, false);
        if (status == PJ_SUCCESS && has_nack_session)
            status = attach(stream, mapped, ssrcs.nack, {.rtp_cb = vid_stream_on_rx_oob_nack}, true);
        return status;
    };
    pj_status_t status = attach_media(info.pt.media);
    if (status == PJ_SUCCESS)
        status = attach(stream, info.pt.fec, ssrcs.fec, {.rtp_cb = vid_stream_on_rx_fec}, false);
    const uint32_t further = further_codecs(info);
    for (const video_codec_type& each : VIDEO_CODEC_TYPES) {
        if (status == PJ_SUCCESS && (further & each.codec))
            status = attach_media(each.pt);
    }
    // Under the H26X scheme further_codecs adds nothing, so VP8 would otherwise have no callback.
    // A stream whose own type is PJMEDIA_PT_VP8 is left out, because its media callback already
    // has that place.
    if (status == PJ_SUCCESS && info.codec_scheme == kVideoCodecSchemeH26X && info.pt.media != PJMEDIA_PT_VP8)
        status = attach(stream, PJMEDIA_PT_VP8, ssrcs.media, {.rtp_cb = on_rx_unexpected_vp8}, false);
    return status;
}

// Payload types the encoder may switch to are registered beforehand, all with video_stream_on_tx,
// so that changing to one of them needs no new attachment.
pj_status_t attach_sender(pjmedia_vid_stream* stream)
{
    const pjmedia_vid_stream_info& info = stream->info;
    const pjmedia_transport_user user = {.tx_cb = video_stream_on_tx};
    const auto attach_media = [&](uint32_t pt) {
        return attach(stream, pjmedia_rtp_map_pt(&stream->sender->rtp.media, static_cast<uint8_t>(pt)),
                      info.tx_ssrc.media, user, false);
    };
    pj_status_t status = attach_media(info.pt.media);
    if (status == PJ_SUCCESS)
        status = attach(stream, info.pt.fec, info.tx_ssrc.fec, user, false);
    // When an encoder fails, VP8 takes its place.
    const uint32_t further = further_codecs(info) | info.enc_mask | KO_VIDEO_CODEC_VP8;
    for (const video_codec_type& each : VIDEO_CODEC_TYPES) {
        if (status == PJ_SUCCESS && (further & each.codec))
            status = attach_media(each.pt);
    }
    return status;
}

// ---- ports ----

void init_port(pjmedia_vid_stream* stream, video_channel* channel, const char* prefix, pjmedia_format format)
{
    // At most seven characters of log_name follow the prefix. The receiver also names its jitter
    // buffer by this, so init_port has to run before that buffer is created.
    pj_ansi_snprintf(channel->name, sizeof channel->name, "%s%.7s", prefix, stream->info.log_name);
    const pj_str_t name = pj_str_of(channel->name);
    pjmedia_port_info_init2(&channel->port.info, &name, PJMEDIA_SIG_VIDEO_STREAM, stream->info.dir, &format);
    channel->port.owner = stream;
    vid_stream_port_fill_questions(&channel->port);
    const pjmedia_video_format_detail& video = format.vid;
    PJ_LOG(4, SENDER, "%s channel created %ux%u %s %d/%dfps", channel->name, video.width, video.height,
           pjmedia_fourcc_text(format.id).text, video.fps.num, video.fps.den);
}

/// Packets that one picture may have.
uint32_t most_packets(const pjmedia_vid_stream_info& info)
{
    constexpr uint32_t USUAL = 203;
    const uint32_t wanted = info.tuning.strm_param.vid_strm_max_packet_count;
    return wanted ? wanted : USUAL;
}

// Capacity in packets: the buffer's length over the time of one picture, times the packets a
// picture may have. At 15 fps with no limits set, a picture lasts 1000 / 15 = 66 ms, and 500 * 203
// / 66 gives 1537. Dividing first would lose the remainder: 500 / 66 is 7 pictures, or 1421
// packets.
uint32_t jitter_buffer_capacity(const pjmedia_vid_stream_info& info)
{
    constexpr int32_t USUAL_MS = 500;
    const pjmedia_fraction fps = info.codec_param.dec_fmt.vid.fps;
    // A rate without a positive numerator counts as 15 fps. The lower bound of 1 matters above
    // 1000 fps, where the integer division gives 0 and the capacity would be divided by zero.
    const int32_t frame_ms = fps.num > 0 ? std::max(fps.den * 1000 / fps.num, 1) : 1000 / 15;
    // A length below the time of one picture, zero included, is replaced by 500 ms.
    const int32_t length_ms = info.jb_max_ms < frame_ms ? USUAL_MS : info.jb_max_ms;
    return static_cast<uint32_t>(length_ms) * most_packets(info) / static_cast<uint32_t>(frame_ms);
}

void attach_to_estimator(pjmedia_vid_stream* stream)
{
    pjmedia_vid_stream_info& info = stream->info;
    if (!info.receive_bwe)
        return;
    rbwe_stream* bwe = bwe_attach_stream(info.receive_bwe, VIDEO_CLOCK_KHZ * 1000, false);
    stream->receiver->bwe_stream = bwe;
    if (!bwe)
        return;  // such an estimator goes by something else
    bwe_stream_configure_bitrates(bwe, info.bwe_min_bitrate, info.bwe_max_bitrate);
    if (info.bwe_start_bitrate)
        bwe_stream_set_bitrate(bwe, info.bwe_start_bitrate);
}

// ---- header extensions ----

/// Peers send the kinds that this side does; both know them only once someone has said so.
void register_extensions(const pjmedia_vid_stream_tuning& tuning)
{
    if (tuning.strm_param.fr.enable_fr_basic)
        rtp_ext_register_fast_ramp();
    // At most one of these three is registered, in this order of preference: with transport
    // sequence numbers enabled, fast RR and fast REMB are passed over. Fast ramp does not depend
    // on them.
    if (tuning.enable_transport_seq_num_ext)
        rtp_ext_register_transport_seq_num();
    else if (tuning.enable_fast_rr)
        rtp_ext_register_fast_rr();
    else if (tuning.enable_fast_remb)
        rtp_ext_register_fast_remb();
}

}  // namespace

// Writes through stream->receiver, which must be set already. NACK takes the media payload type
// with an SSRC of its own, and probation has a length above 0 only with simulcast.
void video_setup_layer(pjmedia_vid_stream* stream, int32_t layer, const ko_ssrc_set& ssrcs)
{
    const pjmedia_vid_stream_info& info = stream->info;
    stream_rtp_sessions& rtp = stream->receiver->layers.rtp[layer];
    pjmedia_rtp_session_setup(&rtp.media, info.pt.media, ssrcs.media, 0, &info.pt_remap);
    pjmedia_rtp_session_setup(&rtp.fec, info.pt.fec, ssrcs.fec, 0, &info.pt_remap);
    pjmedia_rtp_session_setup(&rtp.nack, info.pt.media, ssrcs.nack, 0, &info.pt_remap);
    rtp.media.seq.probation_length = info.simulcast ? info.tuning.probation_min_sequential : 0;
}

pj_status_t video_sender_create(pjmedia_vid_stream* stream)
{
    const pjmedia_vid_stream_info& info = stream->info;
    pj_pool_t* pool = stream->pool;
    auto* sender = pj_pool_new<video_sender>(pool);
    if (!sender)
        return PJ_ENOMEM;
    // Set before the first step that can fail, and before vid_stream_change_encode_mtu, which
    // writes its results through stream->sender.
    stream->sender = sender;
    for (const auto& [name, mutex] : {std::pair("vid-encode", &sender->mutex),
                                      {"vid-packet", &sender->packet_mutex},
                                      {"stream-stat", &sender->state_mutex}}) {
        if (const pj_status_t status = pj_mutex_create_recursive(pool, name, mutex))
            return status;
    }
    // Numbering goes on from the carried values, in the order media, FEC, NACK. Receiving sessions
    // are given 0 instead.
    const uint16_t(&last_seq)[3] = info.carried.last_tx_seq;
    pjmedia_rtp_session_setup(&sender->rtp.media, info.pt.media, info.tx_ssrc.media, last_seq[0], &info.pt_remap);
    pjmedia_rtp_session_setup(&sender->rtp.fec, info.pt.fec, info.tx_ssrc.fec, last_seq[1], &info.pt_remap);
    pjmedia_rtp_session_setup(&sender->rtp.nack, info.pt.media, info.tx_ssrc.nack, last_seq[2], &info.pt_remap);
    sender->zero_rate = first_zero_rate_state(info.tuning.zero_rate_sig);
    sender->pt = info.pt.media;
    sender->start = pj_now();
    vid_stream_change_encode_mtu(stream);
    sender->dropper.set_rates(info.codec_param.enc_fmt.vid.avg_bps, 15);
    sender->figures.targets.set(info.codec_param);
    sender->sizes.begin(info.codec_param.enc_fmt.vid.width);
    sender->stat.encode_ms.weight = info.tuning.strm_param.enc_latency_ema_alpha;

    // The port takes pictures before they are encoded, so it has the encoder's size and rate but
    // the raw pixel format.
    pjmedia_format format = info.codec_param.enc_fmt;
    format.id = info.codec_param.raw_fmt_id;
    init_port(stream, sender, "vid_enc_", format);
    sender->port.put_frame = vid_stream_encoder_put_frame;

    if (info.tuning.oob_nack_cache) {
        if (const pj_status_t status = ko_stream_cache_create(pool, info.tuning.oob_nack_cache,
                                                              static_cast<uint32_t>(VIDEO_MAX_PACKET), &sender->cache))
            return status;
    }
    if (info.fast_ramp)
        fast_ramp_controller_set_ssrc(info.fast_ramp, info.tx_ssrc.media);
    // Later calls such as pjmedia_vid_stream_enable_fec change these orders under packet_mutex;
    // they start out equal to the info.
    sender->orders.fec = info.fec;
    sender->orders.fec_is_on = info.fec_is_on;
    const pj_status_t status = pjmedia_rtp_fec_sender_create(pool, info.fec, &sender->fec);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to create FEC sender for stream %s", stream->name);
    return status;
}

void video_sender_destroy(video_sender* sender)
{
    ko_stream_cache_destroy(sender->cache);
    // Creation that stopped early can leave mutexes null, and those are passed over. The sender
    // itself lies in the stream's pool and is not freed here.
    for (pj_mutex_t* mutex : {sender->mutex, sender->packet_mutex, sender->state_mutex}) {
        if (mutex)
            pj_mutex_destroy(mutex);
    }
}

pj_status_t video_receiver_create(pjmedia_vid_stream* stream) PJ_UNCHECKED
{
    const pjmedia_vid_stream_info& info = stream->info;
    pj_pool_t* pool = stream->pool;
    auto* receiver = pj_pool_new<video_receiver>(pool);
    if (!receiver)
        return PJ_ENOMEM;
    stream->receiver = receiver;
    for (const auto& [name, mutex] :
         {std::pair("vid-decode", &receiver->own_mutex), {"stream-stat", &receiver->state_mutex}}) {
        if (const pj_status_t status = pj_mutex_create_recursive(pool, name, mutex))
            return status;
    }
    receiver->layers.active = info.simulcast ? info.stream_id : 0;
    // Without simulcast the layers get sessions too, all with the same SSRCs, so that layer 0,
    // which is then active, needs no separate path.
    for (int32_t layer = 0; layer < KO_VIDEO_STREAMS; layer++)
        video_setup_layer(stream, layer, info.simulcast ? info.layer_ssrc[layer] : info.rx_ssrc);
    register_extensions(info.tuning);

    pjmedia_format format = info.codec_param.dec_fmt;
    format.vid.fps = video_render_rate(format.vid.fps);
    init_port(stream, receiver, "vid_dec_", format);
    receiver->port.get_frame = vid_stream_decoder_get_frame;
    // A lambda without captures converts to a plain function pointer, so the stream has to come
    // from port->owner, which init_port has set.
    receiver->port.lock = [](pjmedia_port* port) {
        return pj_mutex_lock(static_cast<pjmedia_vid_stream*>(port->owner)->receiver->mutex());
    };
    receiver->port.unlock = [](pjmedia_port* port) {
        return pj_mutex_unlock(static_cast<pjmedia_vid_stream*>(port->owner)->receiver->mutex());
    };
    receiver->rate.begin(info.codec_param.dec_fmt.vid.fps);

    const uint32_t packets = most_packets(info);
    auto* frames = static_cast<pjmedia_frame*>(pj_pool_calloc(pool, packets, sizeof(pjmedia_frame)));
    if (!frames)
        return PJ_ENOMEM;
    receiver->packets = {frames, packets};
    if (const pj_status_t status =
            pjmedia_vid_jbuf_create(pool, receiver->name, jitter_buffer_capacity(info), &receiver->jbuf))
        return status;
    if (const pj_status_t status =
            packet_reorder_buffer_create(pool, stream->name, info.tuning.vid_pkt_reorder_pct, &receiver->reordering))
        return status;
    if (info.simulcast) {
        if (const pj_status_t status = ko_rx_packet_cache_create(pool, stream->name, info.tuning.rx_pkt_cache_capacity,
                                                                 &receiver->layers.cache))
            return status;
    }
    if (const pj_status_t status = ko_pkt_loss_recovery_helper_create(pool, &receiver->losses))
        return status;
    plrh_set_config(receiver->losses, info.loss_config);
    if (info.fast_ramp)
        fast_ramp_controller_set_ssrc(info.fast_ramp, info.rx_ssrc.media);
    attach_to_estimator(stream);
    video_update_afb_module(stream);
    // A copy with the receiving SSRCs. stream->info.fec stays as it was, and
    // pjmedia_vid_stream_get_fec_stat reports that one for a receiver.
    pjmedia_rtp_fec_setting fec = info.fec;
    fec.fec_ssrc = info.rx_ssrc.fec;
    fec.media_ssrc = info.rx_ssrc.media;
    const pj_status_t status =
        pjmedia_rtp_fec_receiver_create(pool, fec, video_on_fec_recovered, stream, &receiver->fec.receiver);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Failed to create FEC receiver for stream %s", stream->name);
    return status;
}

void video_receiver_destroy(video_receiver* receiver) PJ_UNCHECKED
{
    // The buffer is null if creation ended before it was made. The estimator is left before the
    // mutexes are destroyed.
    if (receiver->jbuf)
        pjmedia_vid_jbuf_log_summary(receiver->jbuf);
    bwe_detach_stream(receiver->bwe_stream);
    for (pj_mutex_t* mutex : {receiver->mutex(), receiver->state_mutex}) {
        if (mutex)
            pj_mutex_destroy(mutex);
    }
}

// A stream without a sender is taken for a receiver, so one of the two must exist. With simulcast
// the SSRCs of every layer are attached, and an error leaves the earlier layers attached.
pj_status_t attach_vid_stream_transport_callbacks(pjmedia_vid_stream* stream)
{
    if (stream->sender)
        return attach_sender(stream);
    if (!stream->info.simulcast)
        return attach_layer(stream, stream->info.rx_ssrc);
    for (const ko_ssrc_set& layer : stream->info.layer_ssrc) {
        if (const pj_status_t status = attach_layer(stream, layer))
            return status;
    }
    return PJ_SUCCESS;
}

void video_stream_detach(pjmedia_vid_stream* stream)
{
    video_channel* channel = stream->channel();
    if (!channel || !stream->transport->op->detach)
        return;
    for (const video_attachment& each : std::span(channel->attached).first(channel->attached_count))
        stream->transport->op->detach(stream->transport, stream, each.pt, each.token);
    // With the old count, is_attached would still report these pairs as present and a later attach
    // would skip them.
    channel->attached_count = 0;
}

// Derives packet_mtu for a whole RTP packet and encode_mtu for the codec's payload; the stream
// must have a sender. An MTU of 1200 over IPv4, without trov or FEC, gives a packet_mtu of 1200 -
// 28 = 1172 and an encode_mtu of 1172 - 64 = 1108 less the RTP header.
pj_status_t vid_stream_change_encode_mtu(pjmedia_vid_stream* stream)
{
    constexpr uint32_t LEAST_MTU = 101, LEAST_PAYLOAD = 200;
    constexpr uint32_t EXTENSION = 4;  // and what extensions need beyond that is reserved
    constexpr uint32_t RESERVED = 60;
    const pjmedia_vid_stream_info& info = stream->info;
    // An MTU out of range counts as not set. So 100 is replaced by VIDEO_MAX_PACKET, while 101 is
    // taken at its word and rejected below, where at least 28 + 64 + 200 bytes are needed.
    const bool has_mtu = info.mtu >= LEAST_MTU && info.mtu <= VIDEO_MAX_PACKET;
    const uint32_t mtu = has_mtu ? info.mtu : uint32_t{VIDEO_MAX_PACKET};
    // IP and UDP headers: 40 + 8 bytes for IPv6, 20 + 8 for IPv4.
    const uint32_t around = (info.address_family == PJ_AF_INET6 ? 48 : 28) +
                            (info.tuning.reserve_trov_in_vid_enc_mtu ? info.tuning.trov_size : 0);
    const uint32_t used =
        around + PJMEDIA_RTP_HEADER_SIZE + EXTENSION + RESERVED + (info.fec_is_on ? PJMEDIA_RTP_FEC_MAX_HEADER : 0);
    // Compared as a sum because the sizes are unsigned, and mtu - used would wrap to a huge number
    // for a small MTU. On failure the sender keeps its former sizes.
    if (mtu < used + LEAST_PAYLOAD) {
        PJ_LOG(1, SENDER, "change_encode_mtu: %u leaves no room for pictures", mtu);
        return pj_invalid_arg();
    }
    stream->sender->encode_mtu = mtu - used;
    stream->sender->packet_mtu = mtu - around;
    PJ_LOG(4, SENDER, "change_encode_mtu input = %u, for payload %u", info.mtu, stream->sender->encode_mtu);
    return PJ_SUCCESS;
}
