/// The way of a received packet: into the jitter buffer, the statistics and the estimators.

#include <algorithm>
#include <cstring>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/codec.h>
#include <pjmedia/errors.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/utils/real_time_clock.h>

#include "audio_stream.h"
#include "nack_req_history.h"
#include "packet_reordering.h"

namespace {

constexpr char const* SENDER = AUDIO_STREAM_SENDER;

// Decides which steps a packet goes through. RECOVERED ones were rebuilt by error correction and
// enter while another packet is being taken; PIGGYBACK ones came through audio_piggyback().
// Neither is prepared for the estimators of the receiving side.
enum class packet_origin { NETWORK, PIGGYBACK, RECOVERED };

// The header and the payload point into the received bytes, so a packet must not outlive them.
struct received_packet {
    packet_origin origin = packet_origin::NETWORK;
    pjmedia_rtp_packet rtp;
    pjmedia_rtp_ext_info ext;
    rtp_seq_status order;
    bool is_answer = false;  ///< it was asked for again

    uint16_t seq() const { return pjmedia_rtp_seq(rtp.header); }
    // False as well for a packet with the same number as the last one, whose diff is 0.
    bool has_advanced() const { return order.diff > 0 && !(order.flags & PJMEDIA_RTP_SEQ_OUT_OF_ORDER); }
    const uint8_t* payload() const { return rtp.payload.base; }
    size_t payload_size() const { return rtp.payload.length; }
};

/// What is left to do once the stream's locks are free: those who are told lock themselves.
struct packet_news {
    audio_nack_list nacks;
    bool is_for_estimators = false;
    rbwe_packet_info info;
};

// The first peer's session stands for the stream. Before there is a peer it is null, and packets
// are refused.
pjmedia_rtcp_session* session_of(const pjmedia_stream* stream) PJ_UNDER(audio_rtcp_mutex())
{
    return stream->peer_count > 0 ? stream->peers[0].session : nullptr;
}

// ---- reading the packet ----

pj_status_t decode(const pjmedia_stream* stream, pjmedia_rtp_session* rtp, uint8_t* data, size_t size,
                   received_packet* out)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    // Set before decoding, as the decoder gets them together with the place for its results.
    out->ext.accept_fast_ramp = tuning.enable_fr_basic;
    out->ext.accept_fast_remb = tuning.enable_fast_remb;
    if (!tuning.rtp_incoming_secure_buf)
        return pjmedia_rtp_decode_rtp(rtp, data, size, &out->ext, &out->rtp);
    byte_cursor cursor;
    byte_cursor_init(&cursor, data, size);
    return pjmedia_rtp_decode_rtp_cursor(rtp, &cursor, &out->ext, &out->rtp);
}

void check_order(pjmedia_stream* stream, pjmedia_rtp_session* rtp, received_packet* packet)
{
    const uint8_t pt = pjmedia_rtp_payload_type(packet->rtp.header);
    // Packets that may carry earlier frames have a payload type of their own. The session must not
    // check it for them, or it would call it bad.
    const bool is_fec_ext = pt == AUDIO_PT_WITH_FEC_EXT && stream->info.tuning.fec.fec_mode != PJMEDIA_STREAM_FEC_OFF;
    // Kept for the log, since the update below may overwrite it.
    const uint32_t old_ssrc = rtp->peer_ssrc;
    pjmedia_rtp_session_update2(rtp, packet->rtp.header, &packet->order, !is_fec_ext);
    if (packet->order.flags & PJMEDIA_RTP_SEQ_BAD_PT)
        PJ_LOG(3, SENDER, "Bad RTP pt %d (expecting %d)", pt, rtp->default_pt);
    if (packet->order.flags & PJMEDIA_RTP_SEQ_NEW_SSRC)
        PJ_LOG(3, SENDER, "Changed RTP peer SSRC %08X (previously %08X)", rtp->peer_ssrc, old_ssrc);
}

// ---- what the header tells ----

void publish_signature(pjmedia_stream* stream, const pjmedia_rtp_ext_info& ext) PJ_UNDER(audio_receiver_mutex)
{
    // exchange() stands last, so the mark is set when the event goes out and not by a packet that
    // fails the other conditions.
    if (ext.flags & PJMEDIA_RTP_HAS_SIGNATURE && stream->info.tuning.zero_rate_sig == 0 &&
        !std::exchange(stream->receiver->told.signature, true))
        audio_stream_publish<PJMEDIA_EVENT_KO_SIG_EXT_UPDATED>(stream, 1);
}

void publish_subscription(pjmedia_stream* stream, const pjmedia_rtp_ext_info& ext, uint32_t peer_ssrc)
    PJ_UNDER(audio_receiver_mutex)
{
    int32_t& version = stream->receiver->subscription_version;
    // Versions have 16 bits and wrap, so the signed difference tells which is newer: after 65535,
    // a 0 gives 1 and is taken, while 65534 gives -1 and is not. While the kept version is
    // negative, whatever comes first is taken.
    if (!(ext.flags & PJMEDIA_RTP_HAS_SUBSCRIPTION) ||
        (version >= 0 && static_cast<int16_t>(ext.subscription_version - version) <= 0))
        return;
    version = ext.subscription_version;
    pjmedia_event_subscription subscription = {
        .count = ext.subscription_count, .subscribed = ext.subscribed, .sender_ssrc = peer_ssrc};
    std::ranges::copy(ext.subscription_ssrc, subscription.ssrc);
    audio_stream_publish<PJMEDIA_EVENT_PEER_STREAM_SUBSCRIPTION>(stream, subscription);
}

void take_extensions(pjmedia_stream* stream, pjmedia_rtcp_session* session, const pjmedia_rtp_ext_info& ext)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    const uint32_t peer_ssrc = receiver->rtp.media.peer_ssrc;
    // Told once, however many packets carry it.
    if (ext.flags & PJMEDIA_RTP_HAS_INITIAL_BANDWIDTH && !std::exchange(receiver->told.initial_bandwidth, true))
        audio_stream_publish<PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH>(
            stream, {.peer_ssrc = peer_ssrc, .uplink = ext.initial_uplink, .downlink = ext.initial_downlink});
    publish_subscription(stream, ext, peer_ssrc);
    if (ext.flags & PJMEDIA_RTP_HAS_LOSS_INFO && tuning.enable_loss_info_ext && tuning.rtp_hdr_loss_info_if_consume)
        audio_stream_publish<PJMEDIA_EVENT_PEER_LOSS_INFO>(
            stream, {.fraction_lost = ext.loss_fraction, .longest_run = ext.longest_loss_run});
    if (ext.flags & PJMEDIA_RTP_HAS_FEEDBACK && tuning.enable_fast_remb && !tuning.video_has_remb) {
        PJ_LOG(4, SENDER, "Received fast REMB from peer %08X, bitrate est %u", peer_ssrc, ext.fast_remb);
        session->stat.peer.rx_estimate = ext.fast_remb;
        running_stat_add(&session->stat.tx.remb.total, static_cast<int32_t>(ext.fast_remb));
        running_stat_add(&session->stat.tx.remb.interval, static_cast<int32_t>(ext.fast_remb));
        audio_stream_publish<PJMEDIA_EVENT_FAST_REMB>(stream, {.bitrate = ext.fast_remb, .peer_ssrc = peer_ssrc});
    }
}

// ---- frames ----

/// Frames of one packet, oldest first: earlier ones that came along, then its own.
struct packet_frames {
    // One array for both kinds: copies of earlier frames come first, and the packet's own follow
    // up to count.
    pjmedia_frame frames[AUDIO_MAX_FRAMES];
    uint32_t earlier = 0;
    uint32_t count = 0;
    uint32_t frame_ms = 0;  ///< of each
};

pj_status_t parse(pjmedia_stream* stream, std::span<uint8_t> payload, packet_frames* out)
{
    const pj_timestamp timestamp = {};  // frames are known by their numbers
    // In goes the room that is left, out comes how many frames were found. They land behind those
    // already there.
    uint32_t count = AUDIO_MAX_FRAMES - out->count;
    const pj_status_t status = stream->codec->op->parse(stream->codec, payload.data(), payload.size(), &timestamp,
                                                        &out->frame_ms, &count, out->frames + out->count);
    // A failure leaves count as it was. stream_parse_opus_ext() relies on that when the earlier
    // frames can't be read.
    if (status == PJ_SUCCESS)
        out->count += count;
    return status;
}

/// The codec reuses its memory with the next packet that it takes apart.
void keep_earlier_frames(audio_receiver* receiver, packet_frames* out) PJ_UNDER(audio_receiver_mutex)
{
    size_t used = 0;
    for (uint32_t i = 0; i < out->count; i++) {
        pjmedia_frame& frame = out->frames[i];
        // A frame that would go beyond AUDIO_MAX_PACKET bytes is dropped, along with those after
        // it.
        if (used + frame.size > AUDIO_MAX_PACKET) {
            out->count = i;
            break;
        }
        // The old pointer leads into the codec's memory, so the frame must point to the copy
        // before the next parse().
        frame.buf = std::memcpy(receiver->fec_ext_frames + used, frame.buf, frame.size);
        frame.bit_info = PJMEDIA_AUDIO_FRAME_FEC_COPY;
        used += frame.size;
    }
    out->earlier = out->count;
}

/// See stream_append_opus_fec().
pj_status_t stream_parse_opus_ext(pjmedia_stream* stream, std::span<uint8_t> payload, packet_frames* out)
    PJ_UNDER(audio_receiver_mutex)
{
    constexpr uint8_t NO_FRAMES = 0xFF;
    constexpr uint8_t MARK_MASK = 0x3C, MARK = 0x24, UNKNOWN_KIND = 0xC0;
    constexpr size_t HEADER = 2;
    audio_receiver* receiver = stream->receiver;
    // Without memory for the copies the whole payload goes to the codec.
    if (!receiver->fec_ext_frames)
        return parse(stream, payload, out);
    // A first byte of 0xFF means that no earlier frames came along, and the packet's own begin
    // right after it. At least one byte is left then, as the caller keeps payloads of a single
    // byte away.
    if (payload[0] == NO_FRAMES) {
        PJ_LOG(4, SENDER, "stream_parse_opus_ext no FEC");
        return parse(stream, payload.subspan(1), out);
    }
    if (payload.size() <= HEADER) {
        PJ_LOG(4, SENDER, "stream_parse_opus_ext packet size %zu < 3", payload.size());
        return parse(stream, payload, out);
    }
    // The middle bits of the second byte hold a fixed mark. Without it the payload has no
    // extension and is read whole.
    if ((payload[1] & MARK_MASK) != MARK)
        return parse(stream, payload, out);
    // The length less one, in ten bits: 10 in the first byte and 2 in the low bits of the second
    // give 43, so the packet's own frames begin at 2 + 43 = 45. As 0xFF was dealt with above, the
    // longest is 254 * 4 + 4 = 1020.
    const size_t length = size_t{payload[0]} * 4 + (payload[1] & 3) + 1;
    // The length comes from the peer and has to be checked here, for subspan() doesn't report a
    // range that is too long.
    if (HEADER + length > payload.size()) {
        PJ_LOG(4, SENDER, "stream_parse_opus_ext FEC size %zu > packet size %zu", HEADER + length, payload.size());
        return PJ_EEOF;
    }
    receiver->counters.fec_ext_bytes += static_cast<uint32_t>(HEADER + length);
    const std::span<uint8_t> own = payload.subspan(HEADER + length);
    // Frames of an unknown kind are skipped by their length, and the packet's own are still read.
    if (!(payload[1] & UNKNOWN_KIND)) {
        // An error costs the earlier frames alone: count stays 0, and the packet's own are read
        // next.
        if (const pj_status_t status = parse(stream, payload.subspan(HEADER, length), out))
            PJ_LOG(4, SENDER, "stream_parse_opus_ext error parsing fec %d", status);
        keep_earlier_frames(receiver, out);
        receiver->counters.fec_ext_frames += out->earlier;
    }
    // A packet may bring earlier frames and none of its own.
    if (own.empty())
        return PJ_SUCCESS;
    // The next parse() writes frame_ms anew, so the length of the earlier frames is put aside
    // first.
    const uint32_t length_of_earlier = out->frame_ms;
    const pj_status_t status = parse(stream, own, out);
    // The frames of a packet share one frame_ms and are numbered in its steps, so two lengths
    // can't be kept side by side.
    if (status == PJ_SUCCESS && (out->earlier == 0 || out->frame_ms == length_of_earlier))
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "stream_parse_opus_ext error parsing regular data %d", status);
    // The earlier ones are of another length, or left no room for the packet's own.
    out->earlier = out->count = 0;
    out->frame_ms = receiver->frame_ms;
    // Read once more, now from the start of the array, as count is 0 again.
    return parse(stream, own, out);
}

/// The peer goes on with frames of another length. Those that weren't played yet are lost.
void change_frame_length(pjmedia_stream* stream, uint32_t frame_ms) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    PJ_LOG(3, SENDER, "%s: frames of %u ms come in place of %u ms", stream->name, frame_ms, receiver->frame_ms);
    // The length is kept here, in the jitter buffer and in the speaker detector, and the three
    // must change together.
    receiver->frame_ms = frame_ms;
    pjmedia_jbuf_set_frame_time(receiver->jbuf, frame_ms);
    if (receiver->speaker)
        receiver->speaker->frame_ms = static_cast<uint16_t>(frame_ms);
}

/// Returns false when the jitter buffer refused a frame.
bool put_frames(pjmedia_stream* stream, const received_packet& packet, bool is_dtx, packet_frames* frames)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    // Numbers count frames, and the timestamp is that of the last one: 9600 with 960 ticks a frame
    // gives 10, so three frames become 8, 9 and 10.
    const uint32_t last = pjmedia_rtp_timestamp(packet.rtp.header) / stream->rtp_per_received_frame();
    // Asked before the first frame goes in, as the buffer's state may change with it.
    const bool ends_silence = pjmedia_jbuf_dtx_ended(receiver->jbuf) && stream->info.jbuf.dtx_delay_state_reset;
    bool is_accepted = true;
    for (uint32_t i = 0; i < frames->count; i++) {
        pjmedia_frame& frame = frames->frames[i];
        frame.frame_seq = last - (frames->count - 1 - i);
        frame.timestamp.u64 = uint64_t{frame.frame_seq} * stream->received_samples();
        frame.rtp_seq = packet.seq();
        frame.late = !packet.has_advanced();
        frame.dtx_marked = is_dtx && stream->info.jbuf.mark_dtx_jb_frames;
        // The mark goes on the first of the packet's own frames, so play_frame() doesn't count the
        // silence before it as a gap.
        frame.after_dtx = ends_silence && i == frames->earlier;
        const pj_status_t status = pjmedia_jbuf_put(receiver->jbuf, frame, packet.is_answer);
        // A frame that the buffer ignored counts as accepted. One real refusal is enough to make
        // the answer false.
        is_accepted &= status == PJ_SUCCESS || status == PJ_EIGNORED;
    }
    return is_accepted;
}

/// Returns false when the packet was of no use.
bool stream_codec_parse_and_put(pjmedia_stream* stream, const received_packet& packet, bool is_dtx,
                                audio_nack_list* nacks) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    // So short a payload has no frames. The packet isn't lost either, so its number is kept for
    // stream_nack_on_playout(), which strikes it from the list.
    if (packet.payload_size() <= 1) {
        receiver->silence_seq = packet.seq();
        return true;
    }
    packet_frames frames;
    frames.frame_ms = receiver->frame_ms;
    const std::span<uint8_t> payload(packet.rtp.payload.base, packet.payload_size());
    const bool has_earlier = pjmedia_rtp_payload_type(packet.rtp.header) == AUDIO_PT_WITH_FEC_EXT;
    if (const pj_status_t status =
            has_earlier ? stream_parse_opus_ext(stream, payload, &frames) : parse(stream, payload, &frames)) {
        PJ_PERROR(3, SENDER, status, "Codec parse() error");
        return false;
    }
    if (frames.frame_ms != receiver->frame_ms) {
        // An answer or a late packet of another length holds old sound. Following it would switch
        // the length back and lose what is buffered.
        if (packet.is_answer || !packet.has_advanced())
            return false;  // from before the change
        // Must come before put_frames(), which numbers the frames by the new length.
        change_frame_length(stream, frames.frame_ms);
    }
    // Copies of earlier frames are left out, so the counter and the frames per packet tell of the
    // packet's own sound.
    const uint32_t own_frames = frames.count - frames.earlier;
    receiver->counters.packets++;
    receiver->counters.frames += own_frames;
    const bool is_accepted = put_frames(stream, packet, is_dtx, &frames);
    pjmedia_jbuf_set_frames_per_packet(receiver->jbuf, static_cast<int32_t>(own_frames));
    if (pjmedia_jbuf_dtx_ended(receiver->jbuf))
        pjmedia_jbuf_dtx_prefetch(receiver->jbuf);
    // At least 1, also for a packet with earlier frames alone, since stream_schedule_nack()
    // divides by the length of a packet.
    receiver->frames_per_packet = std::max(own_frames, 1U);

    pjmedia_stream_rx_counters& counters = receiver->counters;
    // An answer or a late packet fills an old hole and asks for nothing. The last branch is for a
    // packet that jumped ahead: a diff of 3 at number 10 means that 8 and 9 are missing. There
    // nacks is null for recovered packets.
    if (packet.is_answer) {
        counters.retransmits_received++;
        counters.retransmits_discarded += !is_accepted;
    } else if (packet.order.flags & PJMEDIA_RTP_SEQ_OUT_OF_ORDER) {
        counters.late_packets++;
        counters.late_discarded += !is_accepted;
    } else if (nacks && packet.order.diff > 1 && stream->info.tuning.nack.is_on &&
               (stream->info.tuning.nack.audio_nack_algo_mask & AUDIO_NACK_ON_GAP) && stream_dtx_allows_nack(stream)) {
        const uint32_t last = pjmedia_rtp_timestamp(packet.rtp.header) / stream->rtp_per_received_frame();
        stream_schedule_nack(stream,
                             {.seq = packet.seq(),
                              .gap = packet.order.diff,
                              .frames_per_packet = receiver->frames_per_packet,
                              .last_frame = static_cast<int32_t>(last)},
                             nacks);
    }
    return is_accepted;
}

/// Whether the peer sent the packet during silence. The jitter buffer follows.
bool take_frame_info(pjmedia_stream* stream, const received_packet& packet) PJ_UNDER(audio_receiver_mutex)
{
    constexpr uint8_t DTX = 0x1;
    constexpr uint32_t SILENCE_PACKET_MS = 420;
    // A late packet tells of the past and must not change the present state.
    if (!packet.has_advanced())
        return false;
    audio_receiver* receiver = stream->receiver;
    pjmedia_jbuf* jbuf = receiver->jbuf;
    const bool is_dtx = packet.ext.frame_info & DTX;
    const pjmedia_jbuf_dtx_state old_state = pjmedia_jbuf_get_dtx_status(jbuf);
    if (is_dtx) {
        // Counted before the buffer is told, as both old_state and pjmedia_jbuf_in_silent_dtx()
        // must still show how things were ahead of this packet.
        pjmedia_dtx_stat& dtx = receiver->counters.dtx;
        dtx.frames++;
        dtx.byte_frames += packet.payload_size() == 1;
        // A packet with more than one byte is reckoned as 420 ms of silence, one with a single
        // byte as none.
        dtx.duration_ms += packet.payload_size() > 1 ? SILENCE_PACKET_MS : 0;
        dtx.periods += old_state == PJMEDIA_JBUF_SOUND;
        dtx.full_periods += !pjmedia_jbuf_in_silent_dtx(jbuf) && packet.payload_size() > 1;
    }
    // During a pause the silence is forced, and a straggler with sound must not end it.
    if (!receiver->capping.is_on)
        pjmedia_jbuf_mark_dtx(jbuf, is_dtx, packet.payload_size());
    if (pjmedia_jbuf_get_dtx_status(jbuf) != old_state) {
        audio_stream_log_dec_event(stream, AUDIO_DEC_DTX_STATE, pjmedia_jbuf_get_dtx_status(jbuf), pj_now(), true);
    }
    return is_dtx;
}

/// The peer's numbers began anew.
void begin_anew(pjmedia_stream* stream, bool is_recovered) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    pjmedia_jbuf_reset_partial(receiver->jbuf);
    // A recovered packet comes out of a call of the error corrector. A reset in there would take
    // away the data it is working on, so take_fec_packet() makes up for it after its own call.
    if (receiver->fec && is_recovered)
        receiver->fec_needs_reset = true;  // it is at work
    else if (receiver->fec)
        pjmedia_rtp_fec_receiver_reset(receiver->fec);
    PJ_LOG(3, SENDER, "Jitter buffer reset");
}

/// Returns false when the packet was of no use.
bool take_payload(pjmedia_stream* stream, const received_packet& packet, audio_nack_list* nacks)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    // The buffer gets nothing during a pause, yet true keeps count() from recording the packet as
    // not_payload.
    if (receiver->is_paused)
        return true;
    if ((packet.order.flags & PJMEDIA_RTP_SEQ_BAD) || packet.payload_size() == 0)
        return false;
    // This measures how far the network mixes up packets. Answers are late by nature and
    // piggybacked packets come another way, so both would spoil the measure.
    if (packet.origin != packet_origin::PIGGYBACK && !packet.is_answer)
        packet_reorder_buffer_put(receiver->reordering, packet.seq(), packet.order,
                                  packet.origin == packet_origin::RECOVERED);
    const bool is_dtx = take_frame_info(stream, packet);
    if (packet.order.flags & PJMEDIA_RTP_SEQ_RESTARTED) {
        // The reset comes before the frames go in, or it could take them away again.
        begin_anew(stream, packet.origin == packet_origin::RECOVERED);
        if (!stream->info.tuning.process_packet_on_jbuf_reset)
            return true;
    }
    return stream_codec_parse_and_put(stream, packet, is_dtx, nacks);
}

// ---- a pause by the relay ----

bool is_newer(uint16_t seq, uint16_t than)
{
    // Half the range decides: 2 is newer than 65534, as the difference wraps to 4, but 65534 isn't
    // newer than 2, with a difference of 65532.
    return seq != than && static_cast<uint16_t>(seq - than) < 0x8000;
}

void stream_end_pause(pjmedia_stream* stream, pjmedia_rtcp_session* session, uint16_t seq)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    audio_capping_pause& pause = receiver->capping;
    if (!pause.is_on)
        return;
    const uint32_t elapsed = pj_msec_since(pause.start);
    // A packet sent before the pause may still be under way. It leaves the pause on if it comes
    // within the window and its number isn't past the last one named. After the window the next
    // packet ends the pause, whatever its number.
    if (elapsed < stream->info.tuning.capping.audio_capping_pause_sn_window_msec && !is_newer(seq, pause.last_seq)) {
        receiver->counters.packets_in_pause++;
        return;
    }
    // Read before the resync below, for the count of skipped numbers.
    const auto last_seq = static_cast<uint16_t>(receiver->rtp.media.seq.max_seq);
    // Both rows of numbers jump to the new one, so what the relay left out isn't taken for loss by
    // the buffer or in the reports.
    rtp_seq_session_resync(&receiver->rtp.media.seq, seq);
    rtp_seq_session_resync(&session->reception.seq, seq);
    pause.is_on = false;
    receiver->counters.paused_ms += elapsed;
    // From 100 to 151 this adds 51, and the cast keeps it right across the wrap.
    receiver->counters.pause_skipped_seqs += static_cast<uint16_t>(seq - last_seq);
    PJ_LOG(3, SENDER, "removing stream from paused state - pid: %d, SN: %d, last SN: %d, elapsed: %u",
           stream->info.participant_id, seq, pause.last_seq, elapsed);
}

// ---- statistics ----

void count(pjmedia_stream* stream, pjmedia_rtcp_session* session, const received_packet& packet, size_t size,
           bool is_used) PJ_UNDER(audio_receiver_mutex)
{
    // Either the whole packet with what the layers below RTP add, or the payload alone.
    const size_t counted = stream->info.tuning.report_header_overhead ? size + AUDIO_BELOW_RTP : packet.payload_size();
    const pjmedia_rtcp_rx_packet record = {.seq = packet.seq(),
                                           .rtp_ts = pjmedia_rtp_timestamp(packet.rtp.header),
                                           .payload_size = static_cast<uint32_t>(counted),
                                           .not_payload = !is_used,
                                           .size_only = packet.origin == packet_origin::RECOVERED,
                                           .discard = packet.is_answer,
                                           .update_lost = stream->info.is_sfu};
    pjmedia_rtcp_update_rx_rtp(session, &record);
    // In ticks of the RTP clock: 3 frames of 960 make 2880.
    session->reception.packet_length = stream->receiver->frames_per_packet * stream->rtp_per_received_frame();
}

void note_arrival(const pjmedia_stream* stream, const received_packet& packet)
{
    if (tfb_receive_state* tfb = stream->tfb_received)
        tfb_append_feedback(tfb, pjmedia_rtp_ssrc(packet.rtp.header), packet.seq(),
                            real_time_clock_instance()->microseconds());
}

void prepare_estimators(const pjmedia_stream* stream, const received_packet& packet, packet_news* news)
{
    // When the sender does the estimating, or a relay is at the other end, the estimators here get
    // nothing from this stream.
    if (stream->info.tuning.run_bwe_on_sender_side || stream->info.is_sfu)
        return;
    // Filled in while the locks are held, and handed over by tell_estimators() after they are
    // free.
    news->is_for_estimators = true;
    pjmedia_rtp_fill_rx_pkt_info(packet.rtp.header, &packet.ext, stream->info.rtp_clock_khz * 1000,
                                 static_cast<uint32_t>(packet.payload_size()), 0, &news->info);
}

void ask_for_first_report(pjmedia_stream* stream, const pjmedia_rtcp_session& session) PJ_UNDER(audio_receiver_mutex)
{
    constexpr uint32_t ENOUGH_PACKETS = 10;
    constexpr uint8_t FIRST_REPORT = 5;
    // Here too exchange() stands last: a packet that comes before there are ten must not use up
    // the one request.
    if (session.stat.rx.packets < ENOUGH_PACKETS || stream->info.is_sfu ||
        std::exchange(stream->receiver->told.report_request, true))
        return;
    PJ_LOG(4, SENDER, "Sending initial RTCP SR");
    audio_stream_publish<PJMEDIA_EVENT_SEND_RTCP>(stream, FIRST_REPORT);
}

/// With the receiver's lock and that of the sessions held.
bool take_packet(pjmedia_stream* stream, uint8_t* data, size_t size, received_packet* packet, packet_news* news)
    PJ_UNDER(audio_rtcp_mutex()) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    pjmedia_rtcp_session* session = session_of(stream);
    if (!session || size < PJMEDIA_RTP_HEADER_SIZE)
        return false;
    // Noted before decoding, so even a packet that can't be read shows that something arrives.
    session->stat.rx.last_packet = pj_now();
    if (const pj_status_t status = decode(stream, &receiver->rtp.media, data, size, packet)) {
        PJ_PERROR(3, SENDER, status, "RTP decode error");
        return false;
    }
    // Must come before check_order(), which would otherwise see the numbers skipped during a pause
    // as a jump.
    stream_end_pause(stream, session, packet->seq());
    publish_signature(stream, packet->ext);
    check_order(stream, &receiver->rtp.media, packet);
    // check_order() may have met a new SSRC, and the session has to follow before count() records
    // the packet.
    session->peer_ssrc = receiver->rtp.media.peer_ssrc;
    take_extensions(stream, session, packet->ext);
    // With the lowest bit of oob_nack set, answers are left to audio_stream_on_rx_oob_nack(), and
    // none is looked for here.
    packet->is_answer =
        !(stream->info.tuning.nack.oob_nack & 1) && nack_req_history_find(receiver->nacks, packet->seq(), nullptr);
    const bool is_used = take_payload(stream, *packet, news ? &news->nacks : nullptr);
    count(stream, session, *packet, size, is_used);
    // A recovered packet stops here: news is null for it, it has no arrival of its own to note,
    // and the error corrector it came from needn't get it back.
    if (packet->origin == packet_origin::RECOVERED)
        return true;

    // The timing of an answer tells of the repeated sending rather than of the network, so the
    // estimators don't get it.
    if (packet->origin == packet_origin::NETWORK && !packet->is_answer) {
        prepare_estimators(stream, *packet, news);
        if (packet->order.flags & PJMEDIA_RTP_SEQ_OUT_OF_ORDER)
            PJ_LOG(3, SENDER, "seq %u is out of order", packet->seq());
    }
    if (!packet->is_answer)
        note_arrival(stream, *packet);
    // Comes after the payload was taken, so what may be rebuilt with the help of this packet goes
    // in behind it.
    if (receiver->fec && !receiver->is_paused)
        pjmedia_rtp_fec_receiver_add_media_packet(receiver->fec, data, size);
    // Comes after count(), so that the session's numbers include this packet.
    ask_for_first_report(stream, *session);
    return true;
}

void tell_estimators(pjmedia_stream* stream, const received_packet& packet, const packet_news& news)
{
    if (news.is_for_estimators) {
        if (pjmedia_rtp_marker(packet.rtp.header))
            bwe_on_rx_rtp_marker(stream->info.receive_bwe);
        bwe_stream_incoming_packet(stream->receiver->bwe_stream, &news.info);
        if (stream->info.fast_ramp)
            fast_ramp_controller_on_rx_ext(stream->info.fast_ramp, news.info, packet.ext);
    }
    // These get the header of each packet that was taken, answers, piggybacked ones and error
    // correction included.
    for (sender_bwe* each : stream->info.video_bwe)
        sender_bwe_on_packet_received(each, packet.rtp.header);
}

void on_rx_packet(pjmedia_stream* stream, uint8_t* data, size_t size, packet_origin origin)
{
    received_packet packet;
    packet.origin = origin;
    packet_news news;
    {
        // The receiver's lock comes first and that of the sessions second, as in
        // audio_settings_guard. The other way round, two threads could wait for each other
        // forever.
        const pj_mutex_guard lock(stream->receiver->mutex());
        const std::lock_guard sessions(audio_rtcp_mutex());
        if (!take_packet(stream, data, size, &packet, &news))
            return;
    }
    // The packet still points into data, so the caller must keep those bytes until this function
    // returns.
    tell_estimators(stream, packet, news);
    stream_send_nack(stream, news.nacks);
}

// ---- error correction ----

/// With both locks held.
bool take_fec_packet(pjmedia_stream* stream, uint8_t* data, size_t size, received_packet* packet, packet_news* news)
    PJ_UNDER(audio_rtcp_mutex()) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    pjmedia_rtcp_session* session = session_of(stream);
    if (!session || !receiver->fec || size < PJMEDIA_RTP_HEADER_SIZE)
        return false;
    if (const pj_status_t status = decode(stream, &receiver->rtp.fec, data, size, packet)) {
        PJ_LOG(1, SENDER, "on_rx_fec pjmedia_rtp_decode_rtp error %d", status);
        return false;
    }
    // The bytes count before the checks below, so packets refused there show in the statistics
    // too.
    pjmedia_rtcp_update_rx_bytes(session, static_cast<uint32_t>(packet->payload_size()), nullptr);
    // Error correction has an RTP session of its own, so its numbers can't look like gaps in the
    // sound.
    pjmedia_rtp_session_update2(&receiver->rtp.fec, packet->rtp.header, &packet->order, true);
    if (packet->order.flags & PJMEDIA_RTP_SEQ_BAD) {
        PJ_LOG(1, SENDER, "on_rx_fec pjmedia_rtp_session_update2 error %d", packet->order.flags);
        return false;
    }
    if (receiver->is_paused || packet->payload_size() == 0) {
        PJ_LOG(3, SENDER, "on_rx_fec channel->paused %d,  payloadlen %zu", receiver->is_paused.load(),
               packet->payload_size());
        return false;
    }
    // This can rebuild lost packets and hand them to audio_stream_on_recovered() before it
    // returns.
    pjmedia_rtp_fec_receiver_add_fec_packet(receiver->fec, packet->rtp);
    // If a rebuilt packet began the numbers anew, begin_anew() put off the reset until here, where
    // the corrector is no longer at work.
    if (std::exchange(receiver->fec_needs_reset, false))
        pjmedia_rtp_fec_receiver_reset(receiver->fec);
    if (packet->origin == packet_origin::NETWORK) {
        note_arrival(stream, *packet);
        prepare_estimators(stream, *packet, news);
    }
    return true;
}

void on_rx_fec(pjmedia_stream* stream, uint8_t* data, size_t size, packet_origin origin)
{
    received_packet packet;
    packet.origin = origin;
    packet_news news;
    {
        const pj_mutex_guard lock(stream->receiver->mutex());
        const std::lock_guard sessions(audio_rtcp_mutex());
        if (!take_fec_packet(stream, data, size, &packet, &news))
            return;
    }
    tell_estimators(stream, packet, news);
}

}  // namespace

void audio_stream_on_rx_rtp(void* user_data, uint8_t* packet, size_t size, uint8_t, uint32_t)
{
    on_rx_packet(static_cast<pjmedia_stream*>(user_data), packet, size, packet_origin::NETWORK);
}

void audio_stream_on_rx_fec(void* user_data, uint8_t* packet, size_t size, uint8_t, uint32_t)
{
    on_rx_fec(static_cast<pjmedia_stream*>(user_data), packet, size, packet_origin::NETWORK);
}

/// While another packet of the stream is taken, under its locks.
pj_status_t audio_stream_on_recovered(void* user_data, uint8_t* data, size_t size) PJ_UNCHECKED
{
    auto* stream = static_cast<pjmedia_stream*>(user_data);
    received_packet packet;
    packet.origin = packet_origin::RECOVERED;
    stream->receiver->counters.ulp_fec_packets++;
    // No lock is taken, as the function further up the stack holds both. The result is dropped: a
    // rebuilt packet of no use is no error for the corrector.
    take_packet(stream, data, size, &packet, nullptr);
    return PJ_SUCCESS;
}

// Answers that come this way have an RTP session of their own, so their numbers don't disturb the
// order of the media. They go straight into the jitter buffer, past the session's statistics, the
// estimators and the error corrector, and they ask for no further packets.
void audio_stream_on_rx_oob_nack(void* user_data, uint8_t* data, size_t size, uint8_t, uint32_t)
{
    auto* stream = static_cast<pjmedia_stream*>(user_data);
    audio_receiver* receiver = stream->receiver;
    const pj_mutex_guard lock(receiver->mutex());
    const std::lock_guard sessions(audio_rtcp_mutex());
    received_packet packet;
    packet.is_answer = true;
    if (!session_of(stream) || size < PJMEDIA_RTP_HEADER_SIZE ||
        decode(stream, &receiver->rtp.nack, data, size, &packet) != PJ_SUCCESS)
        return;
    check_order(stream, &receiver->rtp.nack, &packet);
    if (!receiver->is_paused && !(packet.order.flags & PJMEDIA_RTP_SEQ_BAD) && packet.payload_size() > 0)
        stream_codec_parse_and_put(stream, packet, false, nullptr);
}

pj_status_t audio_piggyback(pjmedia_stream* stream, uint8_t* packet, size_t size)
{
    if (!stream || !stream->receiver)
        return pj_invalid_arg(PJ_EIGNORED);
    // A header without a payload is no error but brings nothing. The check also makes sure that
    // there is a whole header to read below.
    if (size <= PJMEDIA_RTP_HEADER_SIZE)
        return PJ_SUCCESS;
    {
        // Held for the counter alone: on_rx_packet() and on_rx_fec() take the lock themselves.
        const pj_mutex_guard lock(stream->receiver->mutex());
        stream->receiver->counters.piggybacked_packets++;
    }
    // The payload type tells sound from error correction. A packet that is neither is logged and
    // dropped, still with PJ_SUCCESS.
    const uint8_t pt = pjmedia_rtp_payload_type(reinterpret_cast<const pjmedia_rtp_header*>(packet));
    if (pt == stream->receiver->attached.media.pt)
        on_rx_packet(stream, packet, size, packet_origin::PIGGYBACK);
    else if (pt == stream->info.rx_pt.fec)
        on_rx_fec(stream, packet, size, packet_origin::PIGGYBACK);
    else
        PJ_LOG(3, SENDER, "audio_piggyback: wrong payload type %d received for piggybacked audio packet", pt);
    return PJ_SUCCESS;
}

void pjmedia_stream_capping_pause(pjmedia_stream* stream, uint16_t last_seq)
{
    audio_receiver* receiver = stream->receiver;
    if (!receiver)
        return;
    const pj_mutex_guard lock(receiver->mutex());
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    if (!tuning.capping.enable_audio_capping_on_duvezar)
        return;
    audio_capping_pause& pause = receiver->capping;
    const auto max_seq = static_cast<uint16_t>(receiver->rtp.media.seq.max_seq);
    // Noted and counted even if the notification then turns out to be outdated.
    pause.last_notification = pj_now();
    receiver->counters.pause_notifications++;
    // Outdated means that a later packet came already: with 105 received, a notification that
    // names 100 is dropped. One that names 105 or a later number still holds.
    if (tuning.capping.enable_valid_pause_check && last_seq != max_seq && !is_newer(last_seq, max_seq)) {
        PJ_LOG(4, SENDER, "Not processing outdated capping notification - pid: %d, last SN: %d, max received SN: %d",
               stream->info.participant_id, last_seq, max_seq);
        return;
    }
    // Repeated notifications leave start alone, so paused_ms covers the whole pause, but each of
    // them moves last_seq.
    if (!pause.is_on) {
        receiver->counters.pauses++;
        pause.start = pause.last_notification;
        PJ_LOG(3, SENDER, "adding stream to paused state - pid: %d, last SN: %d, max received SN: %d",
               stream->info.participant_id, last_seq, max_seq);
    }
    pause.is_on = true;
    pause.last_seq = last_seq;
    // The silence lasts until stream_end_pause() clears is_on, as take_frame_info() doesn't touch
    // the buffer's state before that.
    pjmedia_jbuf_force_dtx(receiver->jbuf);
}
