/// The way of a received packet: into the jitter buffer, the statistics and the estimators.

#include <algorithm>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/probing_controller.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/utils/real_time_clock.h>

#include "packet_reordering.h"
#include "video/video_formats.h"
#include "video/video_layers.h"

namespace {

// Leads packets from the network, from error correction and from a cache through take_packet(),
// which decodes them, finds their layer and feeds the jitter buffer, the loss history, the
// counters and error correction; the packet's origin decides which steps it takes. Correction
// packets have a shorter way of their own. The receiver's mutex is locked first and that of the
// sessions second, and the estimators and the audio stream are told only after both are released.
// A rebuilt packet enters take_packet() while another one is still being taken, under the locks
// already held.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

// ---- reading the packet ----

pj_status_t decode(const pjmedia_vid_stream* stream, pjmedia_rtp_session* rtp, received_video_packet* packet)
{
    const pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    const auto& common = stream->info.codec_param.common_param;
    pjmedia_rtp_ext_info& ext = packet->ext;
    ext.accept_ltr = video_uses_ltr(stream);
    ext.ltr_extended_form = common.enable_ltr_ack || common.enable_new_ltr_hdr_protocol;
    ext.accept_fast_ramp = tuning.strm_param.fr.enable_fr_basic;
    ext.accept_transport_seq_num = tuning.enable_transport_seq_num_ext;
    // At most one of the three kinds of feedback is accepted: the transport number goes before
    // fast RR, and fast RR before fast REMB. PJMEDIA_RTP_HAS_FEEDBACK alone therefore does not
    // tell which fields were read, and later code looks at these switches too.
    ext.accept_fast_rr = tuning.enable_fast_rr && !ext.accept_transport_seq_num;
    ext.accept_fast_remb = tuning.enable_fast_remb && !ext.accept_fast_rr && !ext.accept_transport_seq_num;
    if (!tuning.rtp_incoming_secure_buf)
        return pjmedia_rtp_decode_rtp(rtp, packet->data, packet->size, &ext, &packet->rtp);
    byte_cursor cursor;
    byte_cursor_init(&cursor, packet->data, packet->size);
    return pjmedia_rtp_decode_rtp_cursor(rtp, &cursor, &ext, &packet->rtp);
}

/// One that is sent again apart has its own number behind it.
void take_number(received_video_packet* packet)
{
    constexpr size_t TRAILER = 2;
    if (packet->origin != video_packet_origin::RESENT_APART || packet->size < TRAILER)
        return;
    // Of 102 bytes, 100 remain as the packet, and the last two are its number in big-endian order.
    packet->size -= TRAILER;
    packet->resent_seq = read_be16(packet->data + packet->size);
}

// ---- what the header tells ----

void take_fast_rr(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, const pjmedia_rtp_ext_info& ext,
                  uint32_t peer_ssrc)
{
    // Bits that can be combined: 5 means that bitrate and times are there but no loss. The fields
    // of absent parts stay 0 in the event, so whoever gets it has to look at `flags` first.
    enum { BITRATE = 1, LOSS = 2, TIMES = 4 };
    pjmedia_event_fast_rr event = {.flags = ext.fast_rr_parts, .peer_ssrc = peer_ssrc};
    if (ext.fast_rr_parts & TIMES) {
        pjmedia_rtcp_rx_fast_rr(session, pj_gettimeofday_usec(), ext.fast_rr_lsr, ext.fast_rr_dlsr);
        // A negative time would turn into a huge one as uint32_t, so it is raised to 0.
        event.rtt_usec = static_cast<uint32_t>(std::max(session->stat.tx.fast_rr_rtt.normalised.total.last, 0));
    }
    if (ext.fast_rr_parts & LOSS) {
        pjmedia_rtcp_set_fast_rr_loss(session, ext.fast_rr_loss, ext.fast_rr_total_lost);
        event.fraction_lost = ext.fast_rr_loss;
        event.total_lost = ext.fast_rr_total_lost;
    }
    if (ext.fast_rr_parts & BITRATE) {
        session->stat.peer.rx_estimate = ext.fast_rr_bitrate;
        event.remb = ext.fast_rr_bitrate;
    }
    video_stream_publish<PJMEDIA_EVENT_FAST_RR>(stream, event);
}

void take_fast_remb(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, uint32_t bitrate, uint32_t peer_ssrc)
{
    PJ_LOG(4, SENDER, "Received fast REMB from peer %08X, bitrate est %u", peer_ssrc, bitrate);
    session->stat.peer.rx_estimate = bitrate;
    running_stat_add(&session->stat.tx.remb.total, static_cast<int32_t>(bitrate));
    running_stat_add(&session->stat.tx.remb.interval, static_cast<int32_t>(bitrate));
    video_stream_publish<PJMEDIA_EVENT_FAST_REMB>(stream, {.bitrate = bitrate, .peer_ssrc = peer_ssrc});
}

void take_signature(pjmedia_vid_stream* stream, const pjmedia_rtp_ext_info& ext) PJ_UNDER(video_receiver_mutex)
{
    // exchange() stands last on purpose: the flag is set only by a packet that meets the other two
    // conditions. Were it first, a packet without a signature would use up the single event.
    if (ext.flags & PJMEDIA_RTP_HAS_SIGNATURE && stream->info.tuning.zero_rate_sig == 0 &&
        !std::exchange(stream->receiver->told.signature, true))
        video_stream_publish<PJMEDIA_EVENT_KO_SIG_EXT_UPDATED>(stream, 1);
}

void take_extensions(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, const received_video_packet& packet)
    PJ_UNDER(video_receiver_mutex)
{
    const pjmedia_rtp_ext_info& ext = packet.ext;
    const uint32_t peer_ssrc = pjmedia_rtp_ssrc(packet.rtp.header);
    // Only the first packet that bears these values is passed on; later ones find the flag set.
    if (ext.flags & PJMEDIA_RTP_HAS_INITIAL_BANDWIDTH && !std::exchange(stream->receiver->told.initial_bandwidth, true))
        video_stream_publish<PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH>(
            stream, {.peer_ssrc = peer_ssrc, .uplink = ext.initial_uplink, .downlink = ext.initial_downlink});
    if (!(ext.flags & PJMEDIA_RTP_HAS_FEEDBACK))
        return;
    if (ext.accept_fast_rr)
        take_fast_rr(stream, session, ext, peer_ssrc);
    else if (ext.accept_fast_remb)
        take_fast_remb(stream, session, ext.fast_remb, peer_ssrc);
}

// ---- the jitter buffer ----

void take_references(const pjmedia_rtp_ext_info& ext, pjmedia_frame* frame)
{
    constexpr uint8_t NONE = 127;
    // The index is copied below even when it is NONE, so `ltr_info_valid` has to be checked before
    // `ltr_index` is used.
    frame->ltr_info_valid = ext.flags & PJMEDIA_RTP_HAS_LTR_INDEX && ext.ltr_index != NONE;
    frame->ltr_index = ext.ltr_index;
    frame->is_ltrp = ext.flags & PJMEDIA_RTP_HAS_LTR_SECOND;
    frame->ltrp_ref_index = ext.ltr_second;
    frame->has_ext_value8 = ext.has_ltr_id;
    frame->ext_value8 = ext.ltr_id;
    frame->has_ext_value16 = ext.has_ltr_rtp_seq;
    frame->ext_value16 = ext.ltr_rtp_seq;
}

/// The codec knows better than the header whether a packet belongs to a key frame.
void take_codec_info(pjmedia_vid_stream* stream, pjmedia_frame* frame)
{
    const auto get_frame_info = stream->codec->op->get_frame_info;
    if (!get_frame_info)
        return;
    const pj_status_t status = get_frame_info(stream->codec, video_pt_of_format(frame->format_id), frame->buf,
                                              frame->size, &frame->codec_info);
    if (status != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "Unable to get frame info from decoder, err=%d", status);
        return;
    }
    // The codec's answer replaces the header's. The bit is cleared only here, after the call
    // succeeded, so that the header's word still stands when the codec fails or cannot tell.
    frame->bit_info &= ~uint32_t{PJMEDIA_VIDEO_FRAME_KEY};
    if (frame->codec_info.key)
        frame->bit_info |= PJMEDIA_VIDEO_FRAME_KEY;
}

pjmedia_frame make_frame(pjmedia_vid_stream* stream, const received_video_packet& packet)
{
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_VIDEO;
    frame.format_id = video_format_of_pt(stream->info.pt_remap, pjmedia_rtp_payload_type(packet.rtp.header));
    // Points into the received packet and owns nothing, so the frame is good only as long as the
    // packet's memory is.
    frame.buf = packet.rtp.payload.base;
    frame.size = frame.capacity = packet.rtp.payload.length;
    frame.timestamp.u64 = pjmedia_rtp_timestamp(packet.rtp.header);
    frame.rtp_seq = packet.seq();
    frame.bit_info = rtp_ext_info_get_frame_flags(&packet.ext, true);
    if (pjmedia_rtp_marker(packet.rtp.header))
        frame.bit_info |= PJMEDIA_VIDEO_FRAME_LAST_PACKET;
    frame.frame_hash_valid = rtp_ext_info_get_crc(&packet.ext, &frame.frame_hash) == PJ_SUCCESS;
    take_references(packet.ext, &frame);
    // Comes last because it reads the format, the buffer and the size, and corrects the key bit in
    // the `bit_info` set above.
    take_codec_info(stream, &frame);
    return frame;
}

/// The peer's numbers began anew.
void begin_anew(video_receiver* receiver) PJ_UNDER(video_receiver_mutex)
{
    pjmedia_vid_jbuf_reset(receiver->jbuf);
    // While the receiver is at work, a rebuilt packet may lead here from inside its own call.
    // Resetting it then would take away the state that it is using, so with_fec() does it after
    // the call has returned.
    if (receiver->fec.receiver && receiver->fec.is_busy)
        receiver->fec.needs_reset = true;
    else if (receiver->fec.receiver)
        pjmedia_rtp_fec_receiver_reset(receiver->fec.receiver);
    PJ_LOG(3, SENDER, "Jitter buffer and fec receiver reset");
}

/// Returns false when the packet was of no use.
bool put_into_jitter_buffer(pjmedia_vid_stream* stream, const received_video_packet& packet)
    PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    // Also keeps packets without a payload out of the buffer; they are still counted by the
    // caller, as not used.
    if (receiver->pauses || packet.rtp.payload.length == 0)
        return false;
    // The first packet of all counts as a restart too.
    if (packet.order.flags & PJMEDIA_RTP_SEQ_RESTARTED && receiver->jbuf->has_head_seq)
        begin_anew(receiver);
    const pjmedia_frame frame = make_frame(stream, packet);
    // This is how a payload type without a known format shows itself.
    if (frame.format_id == 0) {
        PJ_LOG(3, SENDER, "Unsupported codec for jbuf.");
        return false;
    }
    const pj_status_t status = pjmedia_vid_jbuf_put(receiver->jbuf, frame);
    // PJ_EIGNORED is an ordinary outcome and not worth a log line, but the packet still counts as
    // one of no use.
    if (status != PJ_SUCCESS && status != PJ_EIGNORED)
        PJ_LOG(4, SENDER, "Jitter buffer put() error %d", status);
    return status == PJ_SUCCESS;
}

// ---- statistics and estimators ----

/// Whether the packet came because it was asked for.
bool is_answer(const pjmedia_vid_stream* stream, const pjmedia_rtcp_session* session,
               const received_video_packet& packet) PJ_UNDER(video_receiver_mutex)
{
    // What comes on the separate way was sent again by definition, so no request has to be looked
    // up.
    if (packet.origin == video_packet_origin::RESENT_APART)
        return true;
    if (!stream->info.tuning.strm_param.nack_enabled ||
        !pjmedia_rtcp_is_nacked_seq(session, packet.order.flags, packet.seq()))
        return false;
    const float multiplier = stream->info.tuning.rexmt_threshold_rtt_multiplier;
    const pj_timestamp asked = plrh_get_nack_time(stream->receiver->losses, packet.seq());
    // Without a multiplier, or without a known time of the request, the sequence number alone
    // decides.
    if (multiplier <= 0 || asked.u64 == 0)
        return true;
    const uint32_t rtt_ms = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt / 1000;
    // Tells an answer from a packet that was merely late, as an answer needs about a round trip.
    // With an RTT of 45 ms and a multiplier of 0.5 the bound is 22.5, rounded to 23: a packet 23
    // ms after the request is an answer, one after 22 ms is not.
    return pj_msec_since(asked) >= static_cast<uint32_t>(static_cast<float>(rtt_ms) * multiplier + 0.5F);
}

void classify_loss(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, const received_video_packet& packet)
    PJ_UNDER(video_receiver_mutex)
{
    plrh_packet record = {.seq = packet.seq(),
                          .is_recovered = packet.origin == video_packet_origin::RECOVERED,
                          .kind = PLRH_UNKNOWN,
                          .rtt_ms = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt / 1000};
    // Without that cache the kind stays PLRH_UNKNOWN. With it, a rebuilt packet is an original one
    // too, and only `is_recovered` sets it apart.
    if (stream->info.tuning.oob_nack_cache)
        record.kind = packet.origin == video_packet_origin::RESENT_APART ? PLRH_SENT_AGAIN : PLRH_ORIGINAL;
    record.arrival = pj_now();
    session->stat.rx.receiver_state = plrh_take_packet(stream->receiver->losses, record);
}

void count_bytes(video_receiver* receiver, size_t size) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint32_t WINDOWS_MS[] = {2000, 4000, 8000, 16'000};
    const pj_timestamp now = pj_now();
    // The first packet starts the clock itself, so its elapsed time is 0 and it falls into all
    // four windows.
    if (receiver->first_seconds.start.u64 == 0)
        receiver->first_seconds.start = now;
    const uint32_t elapsed = pj_elapsed_msec(&receiver->first_seconds.start, &now);
    receiver->stat.bytes += static_cast<uint32_t>(size);
    // The windows all begin at the first packet and overlap: one that comes after 3000 ms adds to
    // those of 4, 8 and 16 seconds, but no longer to that of 2.
    for (size_t i = 0; i < std::size(WINDOWS_MS); i++)
        receiver->first_seconds.bytes[i] += elapsed < WINDOWS_MS[i] ? static_cast<uint32_t>(size) : 0;
}

void count(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, const received_video_packet& packet, bool is_used)
{
    // `is_used` is false for a paused receiver, an empty payload, an unknown format and a put that
    // failed. Packets that were sent again apart do not come here at all.
    const pjmedia_rtcp_rx_packet record = {.seq = packet.seq(),
                                           .rtp_ts = pjmedia_rtp_timestamp(packet.rtp.header),
                                           .payload_size = static_cast<uint32_t>(packet.rtp.payload.length),
                                           .not_payload = !is_used,
                                           .size_only = packet.origin == video_packet_origin::RECOVERED,
                                           .discard = packet.is_answer,
                                           .update_lost = stream->info.is_sfu};
    pjmedia_rtcp_update_rx_rtp(session, &record);
}

void note_arrival(const pjmedia_vid_stream* stream, const received_video_packet& packet)
{
    // Both conditions are needed, since the feedback flag is also set for fast RR and fast REMB.
    // Without a transport number the RTP number is noted instead.
    const bool has_number = packet.ext.accept_transport_seq_num && packet.ext.flags & PJMEDIA_RTP_HAS_FEEDBACK;
    if (tfb_receive_state* tfb = stream->tfb_received)
        tfb_append_feedback(tfb, pjmedia_rtp_ssrc(packet.rtp.header),
                            has_number ? packet.ext.transport_seq_num : packet.seq(),
                            real_time_clock_instance()->microseconds());
}

void prepare_estimators(const pjmedia_vid_stream* stream, const received_video_packet& packet, video_packet_news* news)
{
    if (stream->info.tuning.run_bwe_on_sender_side || stream->info.is_sfu)
        return;
    news->is_for_estimators = true;
    // A copy, because the packet is gone by the time tell_others() reads the news.
    news->ext = packet.ext;
    // The clock is wanted in Hz here: 90 * 1000 = 90000.
    pjmedia_rtp_fill_rx_pkt_info(packet.rtp.header, &packet.ext, VIDEO_CLOCK_KHZ * 1000,
                                 static_cast<uint32_t>(packet.rtp.payload.length), 0, &news->info);
}

void ask_for_first_report(pjmedia_vid_stream* stream, const pjmedia_rtcp_session& session)
    PJ_UNDER(video_receiver_mutex)
{
    constexpr uint32_t ENOUGH_PACKETS = 10;
    constexpr uint8_t FIRST_REPORT = 5;
    // The order matters: below ten packets the exchange is not reached, so the flag is still down
    // when the tenth one comes and the report is asked for once.
    if (session.stat.rx.packets < ENOUGH_PACKETS || std::exchange(stream->receiver->told.report_request, true))
        return;
    PJ_LOG(4, SENDER, "Sending initial RTCP RR");
    video_stream_publish<PJMEDIA_EVENT_SEND_RTCP>(stream, FIRST_REPORT);
}

void take_probe(const pjmedia_vid_stream* stream, const received_video_packet& packet)
{
    if (!stream->info.probing || packet.ext.accept_fast_ramp || !(packet.ext.flags & PJMEDIA_RTP_HAS_PROBING))
        return;
    // RTP time becomes milliseconds: a timestamp of 180000 gives 2000.
    probing_controller_on_probe_received(stream->info.probing, static_cast<uint32_t>(packet.rtp.payload.length),
                                         pjmedia_rtp_timestamp(packet.rtp.header) / VIDEO_CLOCK_KHZ,
                                         packet.ext.probe_cluster, packet.ext.probe_index);
}

// ---- error correction ----

/// Rebuilt packets come back while the receiver is at work.
template <class Take>
void with_fec(video_receiver* receiver, Take take) PJ_UNDER(video_receiver_mutex)
{
    // Neither a paused stream nor a call from within the receiver's own work gets through.
    if (!receiver->fec.receiver || receiver->pauses || receiver->fec.is_busy)
        return;
    // Marks the time in which rebuilt packets may come back through video_on_fec_recovered().
    // begin_anew() reads it to put off its reset.
    receiver->fec.is_busy = true;
    take(receiver->fec.receiver);
    receiver->fec.is_busy = false;
    // Makes up for a reset that begin_anew() had to put off, now that the receiver has returned.
    if (std::exchange(receiver->fec.needs_reset, false))
        pjmedia_rtp_fec_receiver_reset(receiver->fec.receiver);
}

// ---- one packet ----

/// With the receiver's lock and that of the sessions held.
void take_packet(pjmedia_vid_stream* stream, received_video_packet* packet, video_packet_news* news)
    PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_rtcp_session* session = video_session_of(stream);
    // Has to precede the size check and decode(), which would otherwise take the trailing number
    // for a part of the packet.
    take_number(packet);
    if (!session || packet->size < PJMEDIA_RTP_HEADER_SIZE)
        return;
    // Set before anything is looked up or decoded, so packets that are dropped further down still
    // show that the peer is sending.
    session->stat.rx.last_packet = pj_now();
    const int32_t layer = video_find_layer(stream, packet->ssrc);
    if (layer < 0) {
        PJ_LOG(3, SENDER, "%s: Could not find matching RTP session for peer SSRC 0x%X", stream->name, packet->ssrc);
        return;
    }
    stream_rtp_sessions& sessions = receiver->layers.rtp[layer];
    // Packets sent again apart are tracked in a session of their own, so their order does not
    // disturb that of the media.
    pjmedia_rtp_session& rtp = packet->origin == video_packet_origin::RESENT_APART ? sessions.nack : sessions.media;
    if (const pj_status_t status = decode(stream, &rtp, packet)) {
        PJ_PERROR(3, SENDER, status, "RTP decode error");
        return;
    }
    take_signature(stream, packet->ext);
    // Taken before the checks below, so that the voice still reaches the audio stream when the
    // picture's packet is dropped or belongs to another layer.
    news->sound = packet->rtp.piggyback;
    // A replayed packet leaves the session as it is, and its `order` keeps the flags that it began
    // with.
    if (packet->origin != video_packet_origin::REPLAYED)
        pjmedia_rtp_session_update2(&rtp, packet->rtp.header, &packet->order, false);
    if (packet->order.flags & PJMEDIA_RTP_SEQ_BAD) {
        PJ_LOG(4, SENDER, "on_rx_rtp: discard packet, seq_st->status.flag.bad, seq %d", packet->seq());
        return;
    }
    // True means that the packet has been dealt with. Otherwise it goes on like one of the active
    // layer.
    if (layer != receiver->layers.active && video_keep_for_other_layer(stream, layer, *packet))
        return;

    receiver->layers.passive_packets = 0;
    // Stays the SSRC of the media; take_fec_packet() relies on that when it reports to the
    // estimators.
    if (packet->origin != video_packet_origin::RESENT_APART)
        session->peer_ssrc = pjmedia_rtp_ssrc(packet->rtp.header);
    take_extensions(stream, session, *packet);
    // Has to come before classify_loss(), which hands the packet to the same loss history that the
    // time of the request is read from. The result steers several of the steps below.
    packet->is_answer = is_answer(stream, session, *packet);
    receiver->stat.answers += packet->is_answer;
    // An answer is late because it was lost first, which says nothing about how the network
    // reorders packets.
    if (!packet->is_answer)
        packet_reorder_buffer_put(receiver->reordering, packet->seq(), packet->order,
                                  packet->origin == video_packet_origin::RECOVERED);
    take_probe(stream, *packet);
    const bool is_used = put_into_jitter_buffer(stream, *packet);
    // Runs whether or not the jitter buffer took the packet, as the history is about what arrived.
    classify_loss(stream, session, *packet);
    // What was sent again apart has now filled its gap; the RTCP counters, the byte windows and
    // error correction do not see it.
    if (packet->origin == video_packet_origin::RESENT_APART)
        return;
    count(stream, session, *packet, is_used);
    // A rebuilt packet did not cross the network, so it has no arrival time and no bytes to count,
    // and error correction made it itself.
    if (packet->origin == video_packet_origin::RECOVERED)
        return;
    count_bytes(receiver, packet->rtp.payload.length);
    // An answer's arrival depends on when it was asked for, so it would mislead whoever judges the
    // network by arrival times.
    if (!packet->is_answer) {
        note_arrival(stream, *packet);
        prepare_estimators(stream, *packet, news);
    }
    with_fec(receiver, [&](pjmedia_rtp_fec_receiver* fec) {
        // The voice at the end is cut off, so error correction works on the packet without it.
        pjmedia_rtp_fec_receiver_add_media_packet(fec, packet->data, packet->size - packet->rtp.piggyback.length);
    });
    ask_for_first_report(stream, *session);
}

/// Pictures may be decoded before the renderer wants them.
void decode_early(pjmedia_vid_stream* stream, const received_video_packet& packet) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    const int32_t mode = stream->info.tuning.vid_dec_on_net_thread;
    // `header` is checked because take_packet() may have returned before it decoded anything.
    const bool ends_picture = packet.rtp.header && pjmedia_rtp_marker(packet.rtp.header);
    // There is room for one early picture, so nothing more is decoded until it has been taken. In
    // the mode VID_DEC_ON_NET_EARLY only the packet that ends a picture starts the decoder; the
    // other modes that get this far try with each packet.
    if (receiver->has_early_frame || receiver->pauses || mode == VID_DEC_ON_NET_NEVER ||
        (mode == VID_DEC_ON_NET_EARLY && !ends_picture))
        return;
    receiver->early_frame = {};
    receiver->has_early_frame = vid_stream_decoder_decode_frames(stream, &receiver->early_frame) == PJ_SUCCESS;
}

/// Those who are told lock themselves.
void tell_others(pjmedia_vid_stream* stream, const video_packet_news& news)
{
    if (news.is_for_estimators) {
        bwe_stream_incoming_packet(stream->receiver->bwe_stream, &news.info);
        if (stream->info.fast_ramp)
            fast_ramp_controller_on_rx_ext(stream->info.fast_ramp, news.info, news.ext);
    }
    pjmedia_stream* audio = stream->audio;
    if (audio && news.sound.length > 0)
        audio_piggyback(audio, news.sound.base, news.sound.length);
}

void on_rx_packet(pjmedia_vid_stream* stream, uint8_t* data, size_t size, uint32_t ssrc, video_packet_origin origin)
{
    if (stream->destroying) {
        PJ_LOG(3, SENDER, "on_rx_rtp: ignored packet, video stream is destroying");
        return;
    }
    video_packet_news news;
    {
        const pj_mutex_guard lock(stream->receiver->mutex());
        received_video_packet packet = {.data = data, .size = size, .ssrc = ssrc, .origin = origin};
        {
            // This lock ends before decode_early(), which needs only the receiver's, so the
            // sessions are not held up while a picture is decoded.
            const std::lock_guard sessions(video_rtcp_mutex());
            take_packet(stream, &packet, &news);
        }
        decode_early(stream, packet);
    }
    // Both locks are released by now, which matters because the estimators and the audio stream
    // take their own.
    tell_others(stream, news);
}

/// With both locks held.
void take_fec_packet(pjmedia_vid_stream* stream, received_video_packet* packet, video_packet_news* news)
    PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_rtcp_session* session = video_session_of(stream);
    if (!session || packet->size < PJMEDIA_RTP_HEADER_SIZE)
        return;
    const int32_t layer = video_find_layer(stream, packet->ssrc);
    if (layer < 0)
        return;
    pjmedia_rtp_session& rtp = receiver->layers.rtp[layer].fec;
    if (const pj_status_t status = decode(stream, &rtp, packet)) {
        PJ_LOG(1, SENDER, "on_rx_fec pjmedia_rtp_decode_rtp error %d", status);
        return;
    }
    news->sound = packet->rtp.piggyback;
    // Voice is passed on from any known layer, but only the active layer's correction packets are
    // counted and used.
    if (layer != receiver->layers.active)
        return;
    // Stands before the check of the order, so a bad or empty packet still counts as received
    // bytes, though not in `fec_packets`.
    pjmedia_rtcp_update_rx_bytes(session, static_cast<uint32_t>(packet->rtp.payload.length), nullptr);
    count_bytes(receiver, packet->rtp.payload.length);
    take_signature(stream, packet->ext);
    pjmedia_rtp_session_update2(&rtp, packet->rtp.header, &packet->order, false);
    if (packet->order.flags & PJMEDIA_RTP_SEQ_BAD || packet->rtp.payload.length == 0)
        return;
    receiver->stat.fec_packets++;
    receiver->stat.fec_bytes += static_cast<uint32_t>(packet->rtp.payload.length);
    // May rebuild a media packet at once, which then passes through take_packet() before this call
    // returns.
    with_fec(receiver,
             [&](pjmedia_rtp_fec_receiver* fec) { pjmedia_rtp_fec_receiver_add_fec_packet(fec, packet->rtp); });
    note_arrival(stream, *packet);
    prepare_estimators(stream, *packet, news);
    // As a stream of its own it would outvote the pictures and the voice, which show a growing queue much earlier.
    news->info.ssrc = session->peer_ssrc;
}

}  // namespace

void vid_stream_on_rx_rtp(void* user_data, uint8_t* packet, size_t size, uint8_t, uint32_t ssrc)
{
    on_rx_packet(static_cast<pjmedia_vid_stream*>(user_data), packet, size, ssrc, video_packet_origin::NETWORK);
}

void vid_stream_on_rx_oob_nack(void* user_data, uint8_t* packet, size_t size, uint8_t, uint32_t ssrc)
{
    on_rx_packet(static_cast<pjmedia_vid_stream*>(user_data), packet, size, ssrc, video_packet_origin::RESENT_APART);
}

void vid_stream_on_rx_fec(void* user_data, uint8_t* data, size_t size, uint8_t, uint32_t ssrc)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(user_data);
    if (stream->destroying) {
        PJ_LOG(3, SENDER, "on_rx_fec: ignored packet, video stream is destroying");
        return;
    }
    video_packet_news news;
    {
        // The same order of locks as in on_rx_packet(); the other way round, two threads could
        // wait for each other for ever.
        const pj_mutex_guard lock(stream->receiver->mutex());
        const std::lock_guard sessions(video_rtcp_mutex());
        received_video_packet packet = {.data = data, .size = size, .ssrc = ssrc};
        take_fec_packet(stream, &packet, &news);
    }
    tell_others(stream, news);
}

pj_status_t video_on_fec_recovered(void* user_data, uint8_t* data, size_t size)
{
    // Takes no lock, since it is called from within with_fec(), whose callers hold both.
    auto* stream = static_cast<pjmedia_vid_stream*>(user_data);  // the one whose packet is being taken
    if (stream->destroying || size < PJMEDIA_RTP_HEADER_SIZE)
        return PJ_EIGNORED;
    auto* header = reinterpret_cast<pjmedia_rtp_header*>(data);
    const uint32_t ssrc = stream->receiver->layers.rtp[stream->receiver->layers.active].media.peer_ssrc;
    // The active layer's SSRC is written into the rebuilt header, so that the header agrees with
    // the `ssrc` by which take_packet() looks for the layer.
    write_be32(header->ssrc, ssrc);
    received_video_packet packet = {.data = data, .size = size, .ssrc = ssrc, .origin = video_packet_origin::RECOVERED};
    video_packet_news news;
    stream->receiver->stat.recovered++;
    vid_stream_log_stream_event_now(stream, VIDEO_TS_RECOVERED);
    // Does not start error correction again, because take_packet() returns before that step for
    // this origin. The news ends here.
    take_packet(stream, &packet, &news);
    return PJ_SUCCESS;
}

void video_replay_packet(pjmedia_vid_stream* stream, const rx_cached_packet& cached)
{
    // The caller has to hold both locks, as take_packet() takes none. The bytes stay in the cache
    // entry, which must outlive the call.
    received_video_packet packet = {
        .data = cached.buf, .size = cached.size, .ssrc = cached.ssrc, .origin = video_packet_origin::REPLAYED};
    // Dropped at the end, so a replay reaches neither the estimators nor the audio stream.
    video_packet_news news;
    take_packet(stream, &packet, &news);
}
