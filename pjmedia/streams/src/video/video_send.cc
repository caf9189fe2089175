/// How pictures become packets.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pj/time.h>
#include <pjmedia/errors.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/transport_feedback_util.h>

#include "video/video_formats.h"
#include "video/video_stream.h"

namespace {

// Turns raw pictures from the camera's port into RTP packets and hands them to the transport. A
// picture enters at vid_stream_encoder_put_frame; put_frame applies waiting orders, may drop the
// picture, and lets encode_and_send pull payloads from the codec one by one. Each payload gets its
// header in the sender's single buffer, is cached for resending, sent, and then fed to error
// correction, which reuses that buffer. The sender's mutex is held for a whole picture except
// during pacing, packet_mutex guards headers and orders, state_mutex the figures, and the RTCP
// lock the session and changes of codec_param.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;
/// In front of each payload there is room for any header.
constexpr size_t HEADER_ROOM = sizeof(pjmedia_rtp_header_template);

/// A picture on its way out.
struct coded_picture {
    pjmedia_frame payload;  ///< the next one
    // Set by the codec with each payload. Its negation becomes the marker bit, so the last packet
    // of a picture carries the marker.
    bool has_more = false;
    // Still 0 while the first header is built, and raised right after. set_extensions and protect
    // both depend on this moment.
    uint32_t packets = 0;
    uint32_t bytes = 0;
    uint32_t rtp_ts = 0;
    uint16_t first_seq = 0;
    uint16_t last_seq = 0;
    // First the time when encoding began, later the time when sending began, from which the pacing
    // is reckoned.
    pj_timestamp start;

    bool is_key() const { return payload.bit_info & PJMEDIA_VIDEO_FRAME_KEY; }
};

// ---- what changes while the stream runs ----

void stream_update_zero_rate(pjmedia_vid_stream* stream)
{
    video_sender* sender = stream->sender;
    // One attempt is made per request: afterwards the state is either added or waiting, and
    // nothing happens here until it is set to kZeroRateStateShouldAdd again.
    if (sender->zero_rate != kZeroRateStateShouldAdd)
        return;
    bool is_done = use_zero_rate(&sender->rtp.media, "rtp", stream->pool);
    // &= doesn't short-circuit, so all the sessions are tried even after one has failed.
    is_done &= use_zero_rate(&sender->rtp.fec, "fec_rtp", stream->pool);
    is_done &= use_zero_rate(&sender->rtp.nack, "oob_nack_rtp", stream->pool);
    sender->zero_rate = is_done ? kZeroRateStateAdded : kZeroRateStateWaiting;
}

// Runs under packet_mutex, taken by take_orders. Without a FEC sender the flags stay set, so the
// orders are carried out once there is one.
void update_fec(video_sender* sender, video_orders* orders)
{
    if (!sender->fec)
        return;
    if (std::exchange(orders->has_protection, false))
        pjmedia_rtp_fec_sender_set_protection(sender->fec, orders->fec);
    if (std::exchange(orders->restarts_fec, false)) {
        PJ_LOG(4, SENDER, "pjmedia_rtp_fec_sender_reset");
        pjmedia_rtp_fec_sender_reset(sender->fec);
    }
}

/// Does what others wanted since the last picture. Returns the orders, with the format that is still to be set.
video_orders take_orders(pjmedia_vid_stream* stream)
{
    video_sender* sender = stream->sender;
    const pj_mutex_guard lock(sender->packet_mutex);
    end_initial_bandwidth(sender->start, {&sender->rtp.media, &sender->rtp.fec, &sender->rtp.nack},
                          &sender->initial_bandwidth_is_over);
    stream_update_zero_rate(stream);
    update_fec(sender, &sender->orders);
    // The copy is made before has_format is cleared, so the caller still sees the format. An order
    // that comes in while the codec is being changed sets the shared flag again and is taken with
    // the next picture.
    const video_orders orders = sender->orders;
    sender->orders.has_format = false;
    return orders;
}

/// The encoder failed. H.264 gets no more pictures until another codec takes over.
void block_format(pjmedia_vid_stream* stream, uint32_t fmt_id)
{
    // The id is noted for any codec, but is_blocked heeds it only for H.264. Other codecs get the
    // next picture in spite of a failure.
    stream->sender->blocked_format = fmt_id;
    vid_stream_post_fatal_error(stream);
    PJ_LOG(3, SENDER, "changed stream->blocked_vid_format_id to type: %s", pjmedia_fourcc_text(fmt_id).text);
}

// Compares with the format in use, so moving to another codec ends the block by itself. A
// successful change also sets blocked_format to 0.
bool is_blocked(const pjmedia_vid_stream* stream)
{
    const uint32_t fmt_id = stream->info.codec_param.enc_fmt.id;
    return fmt_id == PJMEDIA_FORMAT_H264 && fmt_id == stream->sender->blocked_format;
}

// The two locks are taken one after the other and not nested, so no lock order arises between
// them.
void keep_param(pjmedia_vid_stream* stream, const pjmedia_vid_codec_param& param)
{
    {
        const std::lock_guard settings(video_rtcp_mutex());
        stream->info.codec_param = param;
    }
    const pj_mutex_guard lock(stream->sender->state_mutex);
    stream->sender->figures.targets.set(param);
}

// change_encode_format_internal compares this count before and after modify, to learn whether the
// codec had to restart its encoder for the new settings.
uint32_t count_encoder_restarts(const pjmedia_vid_stream* stream)
{
    pjmedia_vid_codec_stats stats;
    pjmedia_vid_codec_get_stat(stream->codec, PJMEDIA_DIR_ENCODING, &stats);
    return stats.enc.reset_count;
}

/// The codec took over the new settings.
void note_format_change(video_sender* sender, const pjmedia_vid_codec_param& old, const pjmedia_vid_codec_param& param,
                        bool was_restarted)
{
    const pj_timestamp now = pj_now();
    pjmedia_vid_enc_stat& stat = sender->stat;
    stat.format_changes++;
    // A codec switch isn't counted as a restart as well. Its time is kept until note_recovery sees
    // the next key frame.
    if (param.enc_fmt.id != old.enc_fmt.id) {
        stat.codec_switches++;
        sender->restarts.codec_switched_at = now;
        return;
    }
    if (!was_restarted)
        return;
    const bool has_new_size =
        param.enc_fmt.vid.width != old.enc_fmt.vid.width || param.enc_fmt.vid.height != old.enc_fmt.vid.height;
    (has_new_size ? stat.restarts.for_size : stat.restarts.for_speed)++;
    // The first restart has no earlier one to measure from, so it adds no interval.
    if (sender->restarts.last.u64)
        running_stat_add(&stat.restarts.interval_ms,
                         static_cast<int32_t>(pj_elapsed_msec(&sender->restarts.last, &now)));
    sender->restarts.last = now;
    sender->restarts.awaits_key_frame = true;
}

// Gives the codec the ordered settings and returns PJ_SUCCESS if it took or ignored them. On
// failure it goes back to the old settings, except when H.264 can't be created or fails fatally.
// Runs with the sender's mutex held, but not packet_mutex, so new orders can arrive meanwhile.
pj_status_t change_encode_format_internal(pjmedia_vid_stream* stream, const video_orders& orders)
{
    video_sender* sender = stream->sender;
    const pjmedia_vid_codec_param old = stream->info.codec_param;
    // Has to be read before modify, or a restart couldn't be told from a change made in place.
    const uint32_t restarts = count_encoder_restarts(stream);
    pjmedia_vid_codec_param param = old;
    param.enc_fmt = orders.format;
    param.encoder_param = orders.encoder_param;
    param.encoder_input_content = orders.shows_screen;
    param.enc_mtu = sender->encode_mtu;
    const pj_status_t status = stream->codec->op->modify(stream->codec, &param);
    if (status == PJ_SUCCESS) {
        note_format_change(sender, old, param, count_encoder_restarts(stream) != restarts);
        // Another codec may report its own fatal error, while the same codec stays quiet about one
        // already told.
        sender->has_told_fatal_error &= param.enc_fmt.id == old.enc_fmt.id;
        sender->blocked_format = 0;
        video_use_format(sender, param);
    }
    // An ignored change is kept as if it had worked, but isn't counted as a format change and
    // doesn't lift a block.
    if (status == PJ_SUCCESS || status == PJ_EIGNORED) {
        keep_param(stream, param);
        return PJ_SUCCESS;
    }
    sender->stat.errors++;
    sender->stat.format_failures++;
    if (status == PJMEDIA_CODEC_EENCCREATE || status == PJMEDIA_CODEC_EENCFATAL) {
        block_format(stream, param.enc_fmt.id);
        if (param.enc_fmt.id == PJMEDIA_FORMAT_H264) {
            PJ_LOG(3, SENDER, "pjmedia_vid_codec_modify skipping reverting the format for h264 with status: %d",
                   status);
            // The failed H.264 settings are kept on purpose: is_blocked compares the format in use
            // with blocked_format, and only this makes the two match and holds back further
            // pictures.
            keep_param(stream, param);
            return status;
        }
    }
    PJ_LOG(1, SENDER, "pjmedia_vid_codec_modify failed: %d", status);
    // A fresh copy of the old settings, since modify gets a pointer it may write through. The
    // stream's codec_param was not touched on this path and still describes them.
    param = old;
    const pj_status_t reverted = stream->codec->op->modify(stream->codec, &param);
    if (reverted != PJ_SUCCESS && reverted != PJ_EIGNORED)
        PJ_LOG(1, SENDER, "pjmedia_vid_codec_modify failed to revert encode format");
    // The first failure is returned even if going back worked, so the caller has to ask is_blocked
    // whether pictures can still be coded.
    return status;
}

/// False when the encoder can't go on.
bool use_wanted_format(pjmedia_vid_stream* stream, const video_orders& orders)
{
    if (!orders.has_format)
        return true;
    // A failed change alone doesn't stop the stream. If VP8 was refused and the old format is in
    // use again, the picture is still coded; only a blocked H.264 gives false.
    const bool can_go_on = change_encode_format_internal(stream, orders) == PJ_SUCCESS || !is_blocked(stream);
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    stream->sender->orders.is_format_ahead = stream->sender->orders.has_format;  // there may be another one by now
    return can_go_on;
}

// ---- packets ----

/// The caller's clock: pictures are known by the time of their capture.
uint32_t rtp_time_of(const pjmedia_vid_stream* stream, pj_timestamp capture)
{
    // The cast keeps the low 32 bits, so the timestamp wraps around as RTP timestamps do.
    return static_cast<uint32_t>(pj_elapsed_msec64(&stream->info.call_ref, &capture) * VIDEO_CLOCK_KHZ);
}

/// Sound that waits travels behind the payload. Returns its length.
size_t append_sound(pjmedia_vid_stream* stream, uint8_t* end, size_t payload_size)
{
    pjmedia_stream* audio = stream->audio;
    // The header's length isn't known yet, so all of HEADER_ROOM is taken as used. With a
    // packet_mtu of 1200, a payload of 1000 leaves 200 - HEADER_ROOM bytes for sound, and none if
    // that isn't above 0.
    const size_t used = HEADER_ROOM + payload_size;
    if (!audio || !stream->sender->rtp.media.kinds.audio_piggyback || used >= stream->sender->packet_mtu)
        return 0;
    // Goes in as the free room and comes back as the length written.
    size_t size = stream->sender->packet_mtu - used;
    if (pjmedia_stream_get_unsent_packet_for_video(audio, end, &size) != PJ_SUCCESS)
        return 0;
    return size;
}

/// Puts the header in front of the payload, which stands HEADER_ROOM bytes into the buffer. Returns the packet's start.
uint8_t* build_header(pjmedia_vid_stream* stream, pjmedia_rtp_session* rtp, int pt, bool marker, uint32_t rtp_ts,
                      size_t payload_size, bool has_sound)
{
    // Both callers hold packet_mutex, which is needed because the session's extensions and next
    // header are changed here. The payload stays where it is.
    ko_fast_ramp_controller* ramp = stream->info.fast_ramp;
    const pjmedia_rtp_extenders& kinds = rtp->kinds;
    if (kinds.audio_piggyback)
        audio_piggyback_extender_set_enable(kinds.audio_piggyback, has_sound);
    if (ramp && kinds.fast_ramp)
        fast_ramp_controller_build_ext(ramp, kinds.fast_ramp);
    // The fast ramp extension is built before the header is measured and filled only afterwards,
    // so its own size is part of the measure.
    pjmedia_rtp_get_header_size(rtp);
    if (ramp && kinds.fast_ramp)
        fast_ramp_controller_fill_ext(ramp, kinds.fast_ramp);

    // The session takes a step, not a time. The unsigned difference wraps, so adding it lands on
    // rtp_ts even across an overflow; for later packets of the same picture it is 0.
    pjmedia_rtp_session_add_ts(rtp, rtp_ts - pjmedia_rtp_timestamp(&rtp->next.header));
    const void* header = nullptr;
    size_t length = 0;
    if (pjmedia_rtp_encode_rtp(rtp, pt, marker, payload_size, 0, &header, &length) != PJ_SUCCESS || !header) {
        PJ_LOG(3, SENDER, "RTP encode_rtp() error");
        return nullptr;
    }
    // The header is set flush against the payload: one of 24 bytes starts at HEADER_ROOM - 24.
    // memcpy returns its target, which is the packet's start.
    return static_cast<uint8_t*>(std::memcpy(stream->sender->buffer + HEADER_ROOM - length, header, length));
}

/// What the header tells about the picture.
void set_extensions(pjmedia_vid_stream* stream, const coded_picture& picture)
{
    video_sender* sender = stream->sender;
    const pjmedia_frame& payload = picture.payload;
    if (sender->rtp.media.kinds.frame_info)
        media_frame_info_extender_set(sender->rtp.media.kinds.frame_info, static_cast<uint8_t>(payload.bit_info));
    if (sender->crc_ext) {
        // The hash covers a whole picture, so only the first packet carries it. The extension is
        // switched off again for the others, or they would go out with it too.
        const bool has_crc = payload.frame_hash_valid && picture.packets == 0;
        rtp_extender_set_enabled(sender->crc_ext, has_crc);
        if (has_crc)
            crc_extender_set_crc(sender->crc_ext, payload.frame_hash);
    }
    video_set_ltr_extension(stream, payload);
}

pj_status_t send(pjmedia_vid_stream* stream, uint8_t* packet, size_t size, uint32_t flags, uint8_t pt)
{
    constexpr uint32_t KNOWN = PJMEDIA_SEND_KEY_FRAME | PJMEDIA_SEND_CACHE_ONLY | PJMEDIA_SEND_DROPPABLE;
    // The caller passes the payload's bit_info as flags. The mask lets through just the bits meant
    // for the transport.
    const pj_status_t status = pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtp2, packet, size,
                                                      flags & KNOWN, video_find_token(*stream->sender, pt));
    if (status == PJ_SUCCESS)
        return status;
    const std::lock_guard lock(video_rtcp_mutex());
    pjmedia_rtcp_session* session = video_session_of(stream);
    if (!session)
        return status;
    pjmedia_rtcp_inc_sender_count(session);
    constexpr uint32_t LOGGED = 20;
    // One line for every 20 errors: logged when the count is 1, 21, 41 and so on, so that a dead
    // link doesn't flood the log.
    if (session->sender->sent.errors % LOGGED == 1)
        PJ_LOG(3, SENDER, "Transport send_rtp() error %d", status);
    return status;
}

// Called only for packets the transport accepted. The size is that of the payload, without header
// or sound.
void count_sent(pjmedia_vid_stream* stream, uint32_t rtp_ts, uint16_t seq, size_t payload_size)
{
    const pj_timestamp now = pj_now();
    const std::lock_guard lock(video_rtcp_mutex());
    pjmedia_rtcp_session* session = video_session_of(stream);
    if (!session)
        return;
    pjmedia_rtcp_sent& sent = session->sender->sent;
    // Has to be looked at before pjmedia_rtcp_update_tx_rtp, which is told of this packet last.
    if (sent.packets == 0)
        sent.first_seq = seq;
    sent.last_seq = seq;
    pjmedia_rtcp_update_tx_rtp(session, &now, rtp_ts, static_cast<uint32_t>(payload_size));
}

void keep_for_resending(video_sender* sender, const uint8_t* packet, size_t size, const coded_picture& picture)
{
    // A packet above VIDEO_MAX_PACKET is left out rather than cut, and so can't be resent from the
    // cache.
    if (!sender->cache || size > VIDEO_MAX_PACKET)
        return;
    // The guard spans both steps, so nobody can take the current slot between the copy and its
    // commit.
    const ko_stream_cache_guard lock(sender->cache);
    std::memcpy(ko_stream_cache_get_current(sender->cache)->buf, packet, size);
    ko_stream_cache_commit_sent(sender->cache, static_cast<uint16_t>(size), picture.last_seq,
                                static_cast<uint16_t>(picture.rtp_ts));
}

// ---- error correction ----

/// Parity packets right after a picture. Without them parity comes by its ratio alone.
size_t get_fec_packet_count(const pjmedia_vid_stream* stream, const coded_picture& picture)
{
    constexpr uint32_t LARGE = 28;
    const video_sender* sender = stream->sender;
    const bool has_interval = stream->info.codec_param.enc_fmt.vid.key_frame_interval > 0;
    // A quarter of the picture plus one, up to 8: 10 packets give 10 / 4 + 1 = 3, 27 give 7, and
    // from 28 on it is 8.
    if (picture.is_key() && has_interval)
        return picture.packets < LARGE ? picture.packets / 4 + 1 : 8;
    // Without a key frame interval, one parity packet is asked for once more than two full
    // packets' worth has been sent since the last key frame, and no other until has_fec is
    // cleared. With an encode_mtu of 1200 that is above 2400 bytes.
    const bool is_worth_it = sender->since_key_frame.bytes > 2 * sender->encode_mtu;
    return !has_interval && !sender->since_key_frame.has_fec && is_worth_it ? 1 : 0;
}

void vid_stream_encoder_send_fec_packets(pjmedia_vid_stream* stream, uint32_t rtp_ts)
{
    video_sender* sender = stream->sender;
    while (pjmedia_rtp_fec_sender_has_fec(sender->fec)) {
        const uint8_t* data = nullptr;
        size_t size = 0;
        const pj_status_t status = pjmedia_rtp_fec_sender_get_fec_packet(sender->fec, &data, &size);
        // An unusable packet throws away the FEC sender's state, because the loop would otherwise
        // depend on a sender that just failed.
        if (status != PJ_SUCCESS || size == 0 || size > VIDEO_MAX_PACKET) {
            PJ_LOG(1, SENDER,
                   "pjmedia_rtp_fec_sender_get_fec_packet() status %d, size %zu, pjmedia_rtp_fec_sender_reset", status,
                   size);
            pjmedia_rtp_fec_sender_reset(sender->fec);
            return;
        }
        // Overwrites the media payload in the shared buffer. That is why send_packet calls protect
        // last, when the packet has been cached, sent and added to the error correction.
        std::memcpy(sender->buffer + HEADER_ROOM, data, size);
        uint8_t* packet = nullptr;
        {
            // Held for the header only. The lock is free again before the packet goes to the
            // transport.
            const pj_mutex_guard lock(sender->packet_mutex);
            packet = build_header(stream, &sender->rtp.fec, -1, true, rtp_ts, size, false);
        }
        if (!packet)
            return;
        const size_t whole = static_cast<size_t>(sender->buffer + HEADER_ROOM + size - packet);
        if (send(stream, packet, whole, 0, stream->info.pt.fec) != PJ_SUCCESS)
            continue;
        sender->since_key_frame.has_fec = true;
        sender->stat.fec_packets++;
        sender->stat.fec_bytes += static_cast<uint32_t>(size);
    }
}

// Adds one media packet to the error correction and sends whatever parity that yields. It copies
// the orders under the lock and works without it.
void protect(pjmedia_vid_stream* stream, const uint8_t* packet, size_t size, const coded_picture& picture)
{
    video_sender* sender = stream->sender;
    bool protects_key_frames = false;
    {
        const pj_mutex_guard lock(sender->packet_mutex);
        if (!sender->fec || !sender->orders.fec_is_on)
            return;
        protects_key_frames = sender->orders.protects_key_frames;
    }
    // packets has already been raised, so 1 means the first packet of the key frame. The reset
    // keeps parity from mixing it with packets of earlier pictures.
    if (protects_key_frames && picture.is_key() && picture.packets == 1)
        pjmedia_rtp_fec_sender_reset(sender->fec);
    // Extra parity is asked for only with the last packet, when the picture's packet count is
    // final.
    const size_t wanted = protects_key_frames && !picture.has_more
                              ? std::min<size_t>(get_fec_packet_count(stream, picture), picture.packets)
                              : 0;
    pjmedia_rtp_fec_sender_add_media_packet(sender->fec, packet, size, wanted, !picture.has_more);
    vid_stream_encoder_send_fec_packets(stream, picture.rtp_ts);
}

// ---- one picture ----

pj_status_t send_packet(pjmedia_vid_stream* stream, coded_picture* picture)
{
    video_sender* sender = stream->sender;
    const pjmedia_frame& payload = picture->payload;
    // Must come before the header, which has to say whether sound follows.
    const size_t sound = append_sound(stream, sender->buffer + HEADER_ROOM + payload.size, payload.size);
    uint8_t* packet = nullptr;
    {
        const pj_mutex_guard lock(sender->packet_mutex);
        set_extensions(stream, *picture);
        packet = build_header(stream, &sender->rtp.media, sender->pt, !picture->has_more, picture->rtp_ts, payload.size,
                              sound > 0);
        // Read under the same lock that covered the encoding, so no other packet can have moved
        // the number on.
        picture->last_seq = static_cast<uint16_t>(sender->rtp.media.out_extended_seq);
    }
    if (!packet)
        return PJ_EBUG;
    const size_t size = static_cast<size_t>(sender->buffer + HEADER_ROOM + payload.size - packet);
    // The count before the increment is 0 just for the first packet, whose number then stands for
    // the whole picture.
    if (picture->packets++ == 0)
        picture->first_seq = picture->last_seq;
    picture->bytes += static_cast<uint32_t>(payload.size);
    sender->since_key_frame.bytes += static_cast<uint32_t>(payload.size);
    keep_for_resending(sender, packet, size, *picture);

    const uint8_t pt = pjmedia_rtp_payload_type(reinterpret_cast<const pjmedia_rtp_header*>(packet));
    // The sound goes out with this transmission alone; the cache and the error correction are
    // given size without it. A failed send leaves the packet uncounted but doesn't end the
    // picture.
    if (send(stream, packet, size + sound, payload.bit_info, pt) == PJ_SUCCESS)
        count_sent(stream, picture->rtp_ts, picture->last_seq, payload.size);
    if (stream->info.tuning.strm_param.enable_verbose_pkt_logs)
        PJ_LOG(4, SENDER,
               "vid tx rtp packet, ssrc 0x%08X, seq: %u, size: %zu, piggyback audio len: %zu, pt: %u marker "
               "bit: %d",
               stream->info.tx_ssrc.media, picture->last_seq, size, sound, pt, !picture->has_more);
    protect(stream, packet, size, *picture);
    return PJ_SUCCESS;
}

/// Spreads the packets of a picture, with the encoder's lock given up.
void wait_for_next_packet(pjmedia_vid_stream* stream, const coded_picture& picture)
{
    constexpr uint64_t LONGEST_MS = 10;
    const uint32_t bitrate = stream->info.codec_param.enc_fmt.vid.avg_bps;
    if (!stream->info.tuning.paces_packets || bitrate == 0)
        return;
    const pj_timestamp now = pj_now();
    // The time the bytes so far should take at the target rate: 5000 bytes at 1000000 bits per
    // second are 5000 * 8000 / 1000000 = 40 ms.
    const uint64_t due_ms = uint64_t{picture.bytes} * 8000 / bitrate;
    const uint64_t passed_ms = pj_elapsed_msec64(&picture.start, &now);
    if (due_ms <= passed_ms)
        return;
    // The caller must hold this lock, and holds it again on return. What it guards may have
    // changed during the sleep.
    pj_mutex_unlock(stream->sender->mutex);
    // One wait lasts 10 ms at most. What is still missing isn't lost, since the next call reckons
    // from the picture's start again.
    pj_thread_sleep(static_cast<uint32_t>(std::min(due_ms - passed_ms, LONGEST_MS)));
    pj_mutex_lock(stream->sender->mutex);
}

/// The first picture after the encoder had begun anew.
void note_recovery(video_sender* sender, const pj_timestamp& now)
{
    // Both marks are cleared as they are read, so only the first key frame after a restart or a
    // codec switch is timed.
    if (std::exchange(sender->restarts.awaits_key_frame, false))
        running_stat_add(&sender->stat.restarts.key_frame_ms,
                         static_cast<int32_t>(pj_elapsed_msec(&sender->restarts.last, &now)));
    if (const pj_timestamp switched = std::exchange(sender->restarts.codec_switched_at, {}); switched.u64)
        sender->stat.codec_switch_ms += pj_elapsed_msec(&switched, &now);
}

void note_key_frame(pjmedia_vid_stream* stream, const coded_picture& picture)
{
    video_sender* sender = stream->sender;
    video_key_frames& key_frames = sender->key_frames;
    // Saved before sent is overwritten, for the log's interval. It is 0 for the first key frame,
    // which is then logged with 0 ms.
    const pj_timestamp last = {.u64 = key_frames.sent};
    const pj_timestamp now = pj_now();
    key_frames.sent = now.u64;
    key_frames.first_seq = picture.first_seq;
    key_frames.packets = picture.packets;
    note_recovery(sender, now);
    PJ_LOG(4, SENDER, "%uth Key frame generated at stream id %d after %u ms, %u packets, first seq %d, size %u",
           sender->stat.key_frames.count, stream->info.stream_id, last.u64 ? pj_elapsed_msec(&last, &now) : 0,
           picture.packets, picture.first_seq, picture.bytes);
    vid_stream_log_stream_event_now(stream, VIDEO_TS_KEY_FRAME_SENT);
}

void note_quality(video_sender* sender, const pjmedia_frame& coded, const pjmedia_frame& source)
{
    // NaN stands for a picture that wasn't measured. Adding it would spoil the statistics, as
    // would its cast to an integer.
    if (std::isnan(coded.enc_psnr))
        return;
    running_stat_add(&sender->stat.psnr, static_cast<int32_t>(coded.enc_psnr));
    if (std::isnan(source.enc_psnr))
        return;
    running_stat_add(&sender->stat.scaling_psnr, static_cast<int32_t>(source.enc_psnr));
    // Decibels can't be added, so both become relative errors, are summed and turned back: 40 and
    // 40 give 0.0001 + 0.0001, about 36.99, stored as 36.
    const double both = -10 * std::log10(std::pow(10, -coded.enc_psnr / 10) + std::pow(10, -source.enc_psnr / 10));
    running_stat_add(&sender->stat.combined_psnr, static_cast<int32_t>(both));
}

/// None when there are too many sizes already.
pjmedia_vid_enc_time* find_encode_time(pjmedia_vid_enc_stat* stat, const pjmedia_format& format)
{
    // Finds the entry with the same codec, implementation and size, or adds one. A new entry takes
    // over the weight of the overall filter, so both smooth alike.
    for (pjmedia_vid_enc_time& each : std::span(stat->times).first(stat->time_count)) {
        if (each.fmt_id == format.id && each.impl == format.vid.codec_impl && each.width == format.vid.width &&
            each.height == format.vid.height)
            return &each;
    }
    if (stat->time_count == PJMEDIA_VID_MAX_ENC_TIMES)
        return nullptr;
    pjmedia_vid_enc_time& added = stat->times[stat->time_count++];
    added = {.fmt_id = format.id,
             .impl = format.vid.codec_impl,
             .width = format.vid.width,
             .height = format.vid.height,
             .msec = {.weight = stat->encode_ms.weight}};
    return &added;
}

void note_encode_time(pjmedia_vid_stream* stream, float msec)
{
    pjmedia_vid_enc_stat& stat = stream->sender->stat;
    rtcp_ema_filter_update(&stat.encode_ms, msec);
    // With the table full, the size gets no average of its own, but the overall one above still
    // counts it.
    if (pjmedia_vid_enc_time* time = find_encode_time(&stat, stream->info.codec_param.enc_fmt))
        rtcp_ema_filter_update(&time->msec, msec);
}

// encoder_input_content is set from the order's shows_screen in change_encode_format_internal.
bool shows_screen(const pjmedia_vid_stream* stream)
{
    return stream->info.codec_param.encoder_input_content == 1;
}

// Books a picture after its last payload, or after sending broke off, with the packets that were
// built until then. The statistics rely on the sender's mutex; only the figures need state_mutex
// as well.
void note_picture(pjmedia_vid_stream* stream, const coded_picture& picture, double scaling_psnr)
{
    video_sender* sender = stream->sender;
    pjmedia_vid_enc_stat& stat = sender->stat;
    // A key frame is counted as a key frame even if is_ltrp is set, so each picture falls into one
    // kind.
    const bool is_ltrp = !picture.is_key() && picture.payload.is_ltrp;
    pjmedia_vid_picture_count& kind = picture.is_key() ? stat.key_frames
                                      : is_ltrp        ? stat.ltrp_frames
                                                       : stat.delta_frames;
    kind.count++;
    kind.bytes += picture.bytes;
    running_stat_add(&kind.packets, static_cast<int32_t>(picture.packets));
    running_stat_add(&kind.size, static_cast<int32_t>(picture.bytes));
    if (sender->references.uses_all_ltrp)
        running_stat_add(&stat.all_ltrp_size, static_cast<int32_t>(picture.bytes));
    if (shows_screen(stream)) {
        stat.screen.sent++;
        stat.screen.key_frames += picture.is_key();
    }
    stat.ltrp_fallbacks += picture.payload.ltrp_fallback;
    stat.packets += picture.packets;
    stat.bytes += picture.bytes;
    stat.sent.count++;
    vid_stat_update_frame_rate(&stat.sent);
    // The counterpart of leak in is_dropped: sent bytes fill the dropper, and each new input
    // picture drains it.
    if (stream->info.codec_param.enc_fmt.vid.enable_frame_dropper)
        sender->dropper.fill(picture.bytes, picture.is_key());
    if (picture.is_key())
        note_key_frame(stream, picture);
    if (is_ltrp) {
        sender->key_frames.ltrp_seq = picture.first_seq;
        sender->key_frames.ltrp_packets = picture.packets;
        vid_stream_log_stream_event_now(stream, VIDEO_TS_LTRP_SENT);
    }
    const pj_mutex_guard lock(sender->state_mutex);
    running_stat_add(&sender->figures.packets_per_frame, static_cast<int32_t>(picture.packets));
    sender->figures.sent_rate = stat.sent.rate;
    sender->figures.encoder.add(stream->info.codec_param, stream->info.tuning.strm_param,
                                {.msec = stat.encode_ms,
                                 .bytes = picture.bytes,
                                 .key_packets = picture.is_key() ? picture.packets : 0,
                                 .input_fps = stat.input.rate,
                                 .encoding_psnr = picture.payload.enc_psnr,
                                 .scaling_psnr = scaling_psnr});
}

/// Returns false when no more payloads come.
bool take_encoder_status(pjmedia_vid_stream* stream, pj_status_t status)
{
    video_sender* sender = stream->sender;
    switch (status) {
        case PJ_SUCCESS:
            // A coded picture allows the next fatal error to be told again.
            sender->has_told_fatal_error = false;
            return true;
        // The encoder may choose to give nothing for a picture, so this isn't counted as an error.
        case PJMEDIA_CODEC_ENOOUTPUT:
            sender->stat.without_output++;
            return false;
        case PJMEDIA_CODEC_EENCFATAL:
            sender->stat.fatal_errors++;
            PJ_LOG(1, SENDER, "encoder fatal error count %u", sender->stat.fatal_errors);
            block_format(stream, stream->info.codec_param.enc_fmt.id);
            return false;
        default:
            PJ_LOG(3, SENDER, "Codec encode_begin() error %d", status);
            sender->stat.errors++;
            return false;
    }
}

vpx_encode_opt choose_options(pjmedia_vid_stream* stream, pjmedia_frame* picture)
{
    video_sender* sender = stream->sender;
    const int32_t hash_interval = stream->info.tuning.strm_param.video_frame_crc_sample_interval;
    vpx_encode_opt options;
    // Reads and clears in one atomic step, so a request that arrives during the encoding is kept
    // for the next picture.
    options.force_key_frame = sender->key_frames.is_wanted.exchange(false);
    options.psnr = !std::isnan(picture->enc_psnr);
    // Picks one picture in hash_interval: with 30, those coded when the sent count is 0, 30, 60.
    // The check for above 0 comes first and prevents a division by zero.
    options.frame_hash = hash_interval > 0 && sender->stat.sent.count % static_cast<uint32_t>(hash_interval) == 0;
    {
        const pj_mutex_guard lock(sender->packet_mutex);
        // The number the picture's first packet is going to get, cut to 16 bits: after 65535 comes
        // 0.
        options.ltr_id = static_cast<uint16_t>(sender->rtp.media.out_extended_seq + 1);
    }
    if (video_uses_ltr(stream))
        video_choose_references(stream, picture, &options);
    return options;
}

// source is a copy, so what video_choose_references changes in it doesn't reach the caller's
// frame.
void encode_and_send(pjmedia_vid_stream* stream, pjmedia_frame source)
{
    video_sender* sender = stream->sender;
    const pjmedia_vid_codec_op& codec = *stream->codec->op;
    const vpx_encode_opt options = choose_options(stream, &source);
    if (stream->info.codec_param.encoder_param.enable_roi_encoding && codec.set_roi && source.roi.segment_id)
        codec.set_roi(stream->codec, &stream->info.codec_param, &source.roi, 1);

    coded_picture picture;
    picture.start = pj_now();
    // The codec writes right behind the header room, so the payload needs no copying before it is
    // sent.
    picture.payload.buf = sender->buffer + HEADER_ROOM;
    picture.payload.capacity = VIDEO_MAX_PACKET;
    pj_status_t status =
        codec.encode_begin(stream->codec, &options, &source, VIDEO_MAX_PACKET, &picture.payload, &picture.has_more);
    if (!take_encoder_status(stream, status))
        return;
    const pj_timestamp now = pj_now();
    note_encode_time(stream, static_cast<float>(pj_elapsed_msec_double(&picture.start, &now)));
    // Restarted so that the time spent on encoding isn't taken for sending time by the pacing.
    picture.start = now;
    picture.rtp_ts = rtp_time_of(stream, picture.payload.timestamp);
    if (picture.is_key()) {
        // Cleared before the key frame's own packets are sent, so that their bytes and parity
        // count toward the new stretch.
        sender->since_key_frame = {};
    }
    // Ends after the last payload, when no header could be built, or when the stream is being
    // destroyed. The picture is booked below in each case.
    while (send_packet(stream, &picture) == PJ_SUCCESS && picture.has_more && !stream->destroying) {
        wait_for_next_packet(stream, picture);
        status = codec.encode_more(stream->codec, VIDEO_MAX_PACKET, &picture.payload, &picture.has_more);
        if (status != PJ_SUCCESS) {
            PJ_LOG(3, SENDER, "Codec encode_more() error %d", status);
            break;
        }
    }
    // Counts pictures for which such a reference was wanted but not used by the encoder.
    sender->stat.ltrp_failures += source.is_ltrp && !picture.payload.is_ltrp;
    note_quality(sender, picture.payload, source);
    note_picture(stream, picture, source.enc_psnr);
}

// ---- the port ----

void count_input(pjmedia_vid_stream* stream)
{
    // Comes before the decision to drop, so the input rate also covers pictures that are never
    // coded. is_dropped drains the dropper by that rate.
    video_sender* sender = stream->sender;
    sender->stat.input.count++;
    sender->stat.screen.input += shows_screen(stream);
    vid_stat_update_frame_rate(&sender->stat.input);
    const pj_mutex_guard lock(sender->state_mutex);
    sender->figures.input.add_picture();
}

bool is_dropped(pjmedia_vid_stream* stream)
{
    video_sender* sender = stream->sender;
    if (!stream->info.codec_param.enc_fmt.vid.enable_frame_dropper)
        return false;
    // The dropper is drained first, so the decision rests on what is left after the time of one
    // input picture.
    sender->dropper.leak(sender->stat.input.rate);
    if (!sender->dropper.drop_frame())
        return false;
    sender->stat.dropped++;
    PJ_LOG(4, SENDER, "put_frame: encoder frame dropper dropped frame, #%u", sender->stat.dropped);
    return true;
}

bool has_session(pjmedia_vid_stream* stream)
{
    video_sender* sender = stream->sender;
    const bool is_missing = video_peer_count(stream) == 0;
    // The new state is stored each time, but logged only when it turns to missing. Once a peer is
    // there, a later loss is logged again.
    if (!std::exchange(sender->has_told_missing_session, is_missing) && is_missing)
        PJ_LOG(3, SENDER, "put_frame: no RTCP session associated with this stream");
    return !is_missing;
}

/// What is left to tell the camera's port once the lock is free.
struct camera_news {
    bool has_format = false;
    bool drops_next = false;
    pjmedia_format format;
};

// Handles one picture under the sender's lock and fills news for the caller. PJ_SUCCESS doesn't
// mean the picture was sent: it may be empty, dropped, of the wrong size or held back by a block.
pj_status_t put_frame(pjmedia_vid_stream* stream, const pjmedia_frame& frame, camera_news* news)
{
    video_sender* sender = stream->sender;
    const pj_mutex_guard lock(sender->mutex);
    if (stream->destroying)
        return PJ_EIGNORED;
    if (!has_session(stream))
        return PJ_EINVALIDOP;
    // An empty frame keeps the reports going without being coded, and the check for resuming isn't
    // even asked then.
    if (frame.size == 0 || vid_stream_check_auto_resume(stream)) {
        video_keep_reporting(stream);
        return PJ_SUCCESS;
    }
    // rtp_time_of measures from this point in time, so no timestamp could be made without it.
    if (stream->info.call_ref.u64 == 0) {
        PJ_LOG(1, SENDER, "CRITICAL ERROR : %s stream_id %d info.rtp_reference_ts = 0", stream->name,
               stream->info.stream_id);
        return PJ_EBUG;
    }
    sender->reporting.last_frame = pj_now();
    const video_orders orders = take_orders(stream);
    count_input(stream);
    // A copy, because video_use_format overwrites the port's format. The reference now, below,
    // shows the result of that.
    const pjmedia_format old = sender->port.info.fmt;
    if (!use_wanted_format(stream, orders))
        return PJ_SUCCESS;
    const pjmedia_format& now = sender->port.info.fmt;
    const bool has_new_size = now.vid.width != old.vid.width || now.vid.height != old.vid.height;
    news->has_format = has_new_size || now.vid.fps.num != old.vid.fps.num || now.vid.fps.den != old.vid.fps.den ||
                       now.vid.avg_bps != old.vid.avg_bps;
    news->format = now;
    // Asked even if the size has changed, so that the dropper is drained for every picture that
    // gets this far.
    const bool drops = is_dropped(stream);
    news->drops_next = drops && stream->info.codec_param.encoder_param.enable_passthrough_frame_dropper;
    // This picture still has the old size.
    if (!has_new_size && !drops && !is_blocked(stream))
        encode_and_send(stream, frame);
    video_keep_reporting(stream);
    video_send_bwe_feedback(stream, false);
    return PJ_SUCCESS;
}

}  // namespace

void video_use_format(video_sender* sender, const pjmedia_vid_codec_param& param)
{
    // The port takes size and rates from the coded format but the id of the raw one, since the
    // camera delivers raw pictures.
    sender->port.info.fmt = param.enc_fmt;
    sender->port.info.fmt.id = param.raw_fmt_id;
    sender->pt = video_pt_of_format(param.enc_fmt.id);
    sender->codecs.use(param.enc_fmt.id);
    // A dropper that is switched off forgets its level, so it won't start from an old one when
    // switched on again.
    if (!param.enc_fmt.vid.enable_frame_dropper)
        sender->dropper.reset();
    sender->dropper.set_rates(param.enc_fmt.vid.avg_bps, sender->stat.input.rate);
}

// Serves both directions: a stream without a sender reports a decoding error. Only the first error
// is told until the channel's flag is cleared.
void vid_stream_post_fatal_error(pjmedia_vid_stream* stream)
{
    if (std::exchange(stream->channel()->has_told_fatal_error, true))
        return;
    PJ_LOG(1, SENDER, "%s",
           stream->sender ? "PJMEDIA_EVENT_VIDEO_ENCODE_FATAL_ERROR" : "PJMEDIA_EVENT_VIDEO_DECODE_FATAL_ERROR");
    video_stream_publish(
        stream, stream->sender ? PJMEDIA_EVENT_VIDEO_ENCODE_FATAL_ERROR : PJMEDIA_EVENT_VIDEO_DECODE_FATAL_ERROR);
}

// put_frame only notes what the camera's port must hear, and the events are published here, after
// the sender's lock is free. A listener may therefore call back into the stream without meeting
// that lock.
pj_status_t vid_stream_encoder_put_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(port->owner);
    camera_news news;
    const pj_status_t status = put_frame(stream, *frame, &news);
    pjmedia_event event;
    if (news.has_format) {
        pjmedia_event_init_with_name(&event, PJMEDIA_EVENT_ENC_FMT_CHANGED, stream->info.peer_name, nullptr, port);
        pjmedia_event_set_data<PJMEDIA_EVENT_ENC_FMT_CHANGED>(&event, {PJMEDIA_DIR_ENCODING, news.format});
        pjmedia_event_publish(nullptr, port, &event, 0);
    }
    if (news.drops_next) {
        pjmedia_event_init_with_name(&event, PJMEDIA_EVENT_DROP_FRAME, stream->info.peer_name, nullptr, port);
        pjmedia_event_publish(nullptr, port, &event, 0);
    }
    return status;
}

// Notes an outgoing packet for transport feedback and brings its header extensions up to date in
// place. It takes packet_mutex, which send_packet and the parity loop have given up before they
// call the transport.
void video_stream_on_tx(void* user_data, uint8_t* packet, size_t size, uint8_t payload_type)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(user_data);
    if (size < PJMEDIA_RTP_HEADER_SIZE)
        return;
    const bool is_fec = payload_type == stream->info.pt.fec;
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    pjmedia_rtp_session& rtp = is_fec ? stream->sender->rtp.fec : stream->sender->rtp.media;
    const bool is_numbered = rtp.remap.enabled && stream->info.tuning.enable_transport_seq_num_ext;
    // Parity packets are left out of the record when packets are numbered; media packets are
    // recorded either way.
    if (tfb_send_buffer* sent = stream->tfb_sent; sent && !(is_numbered && is_fec)) {
        const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(packet);
        const pj_timestamp now = pj_now();
        uint16_t number = 0;
        // Without numbering the packet is still recorded, but a null pointer is passed and no
        // number is asked for.
        const pj_status_t status =
            tfb_send_buffer_add(sent, pjmedia_rtp_ssrc(header), pjmedia_rtp_seq(header), static_cast<uint32_t>(size),
                                now, is_numbered ? &number : nullptr);
        if (is_numbered && status == PJ_SUCCESS && rtp.kinds.transport_seq_num)
            transport_seq_num_extender_set(rtp.kinds.transport_seq_num, number);
    }
    // Has to be last, since it writes the extension values, and with them the number just set,
    // into the packet.
    pjmedia_rtp_update_header_ext(&rtp, packet, size);
}
