/// How sound becomes packets: frames are coded into the sender's cache, where they wait until enough are together.

#include <algorithm>
#include <cstring>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/codec.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/transport_feedback_util.h>

#include "audio_level_history.h"
#include "audio_stream.h"

namespace {

// Turns each frame of sound into RTP. put_frame_imp codes it straight into a slot of the sender's
// cache, judges whether silence needs sending, and lets stream_cache_flush join waiting frames
// into packets. For each packet the order is fixed: set extensions, ask the header's size, write
// the payload behind that gap, perhaps put earlier frames in front of it, write the header, send,
// count. All this happens under the cache's lock; the RTCP mutex is taken briefly for a peer's
// session. The functions for joining, extensions, headers and counting also serve the packets that
// travel with video.
constexpr char const* SENDER = AUDIO_STREAM_SENDER;
// encode() reports success with 1, so its result must not be compared with PJ_SUCCESS.
constexpr int32_t ENCODED = 1;
constexpr size_t LONGEST_SILENCE = 1;  ///< bytes of a frame that isn't sent
constexpr uint8_t SILENT_LEVEL = 127;

// Only a snapshot: the mutex is free again when this returns, so code that later uses a session
// tests the count once more.
bool has_peers(const pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    return stream->peer_count > 0;
}

// ---- what changes while the stream runs ----

void stream_update_zero_rate_tx(pjmedia_stream* stream)
{
    audio_sender* sender = stream->sender;
    // One request leads to one attempt. Afterwards the state is Added or Waiting, and frames pass
    // by here until something asks again.
    if (sender->zero_rate != kZeroRateStateShouldAdd)
        return;
    bool is_done = use_zero_rate(&sender->rtp.media, "rtp", stream->pool);
    // `&=` evaluates its right side even after a failure, so each session gets its try.
    if (sender->fec)
        is_done &= use_zero_rate(&sender->rtp.fec, "fec_rtp", stream->pool);
    if (stream->info.tuning.nack.oob_nack & 1)
        is_done &= use_zero_rate(&sender->rtp.nack, "oob_nack_rtp", stream->pool);
    sender->zero_rate = is_done ? kZeroRateStateAdded : kZeroRateStateWaiting;
}

// ---- coding ----

/// Codes a frame into the entry. No sound, or a muted microphone, is silence.
pj_status_t stream_encode_frame(pjmedia_stream* stream, const pjmedia_frame& sound, stream_cache_entry* entry,
                                pjmedia_frame* output)
{
    const size_t size = stream->samples_per_frame * sizeof(int16_t);
    // Silence is coded too instead of being skipped, so the encoder sees an unbroken run of frames
    // and can itself decide on silent ones.
    const bool is_silence = stream->sender->is_muted || !sound.buf || sound.type == PJMEDIA_FRAME_NONE;
    // Only real sound must have the exact size of a frame. With silence, the size of the given
    // frame doesn't matter, as its buffer isn't read.
    if (!is_silence && sound.size != size)
        return pj_invalid_arg();
    pjmedia_frame input;
    input.type = PJMEDIA_FRAME_AUDIO;
    // The cast is there because a frame's buffer isn't const; the encoder only reads its input.
    // `silence` has to hold a whole frame of samples.
    input.buf = is_silence ? const_cast<int16_t*>(stream->sender->silence) : sound.buf;
    input.size = input.capacity = size;
    // The encoder writes directly into the cache's slot, so no copy is needed later.
    output->buf = entry->buf;
    output->capacity = entry->capacity;
    if (stream->codec->op->encode(stream->codec, &input, std::min<size_t>(entry->capacity, AUDIO_MAX_PACKET), output) !=
        ENCODED) {
        PJ_PERROR(3, SENDER, PJ_EUNKNOWN, "Codec encode() error");
        return PJ_EUNKNOWN;
    }
    stream->sender->counters.inband_fec_frames += output->inband_fec;
    stream->sender->counters.voice_frames += output->has_voice;
    return PJ_SUCCESS;
}

void note_speaker(pjmedia_stream* stream, const pjmedia_frame& coded)
{
    audio_sender* sender = stream->sender;
    if (!sender->speaker)
        return;
    // These values stand for a muted microphone. They are also added to the history, so the level
    // sent in packet headers falls silent with it.
    int32_t status = SPEAKER_MUTED;
    uint8_t level = SILENT_LEVEL;
    if (!sender->is_muted) {
        // This is the first frame after muting, so the detector forgets what it heard before.
        if (stream->speaker_status == SPEAKER_MUTED)
            speaker_detector_reset(sender->speaker);
        speaker_detector_update(sender->speaker, coded.has_voice, &coded.audio_level);
        status = speaker_detector_get_state(sender->speaker);
        level = speaker_detector_get_level(sender->speaker);
    }
    stream->audio_level = level;
    if (sender->levels)
        ko_audio_level_history_add(sender->levels, status == SPEAKER_TALKING, level);
    // The exchange yields the former state, so the event is published on changes only.
    if (stream->speaker_status.exchange(status) != status)
        audio_stream_publish<PJMEDIA_EVENT_SPEAKING_STATE_CHANGED>(stream, status);
}

bool is_encoder_silent(pjmedia_stream* stream)
{
    // Starts as "not silent", so a query that fails without setting it lets the frame count as
    // sound.
    int32_t is_silent = 0;
    const pj_status_t status = stream->codec->op->ctl(stream->codec, &is_silent);
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "put_frame_imp: Error in get_dtx_state, dtx_status= %d", status);
    return is_silent != 0;
}

/// What silence means for the frame. Returns false when it isn't sent at all.
bool judge_silence(pjmedia_stream* stream, stream_cache_packet* packet)
{
    constexpr uint32_t SILENCE_PACKET_MS = 420;  // so long the encoder is content with one
    audio_sender* sender = stream->sender;
    pjmedia_dtx_stat& dtx = sender->counters.dtx;
    // A frame this short is the encoder's sign for silence. The first one after sound is sent and
    // marked, so the peer learns of the pause; those after it are dropped.
    if (packet->length <= LONGEST_SILENCE) {
        if (!sender->sends_sound)
            return false;
        sender->sends_sound = false;
        dtx.periods += !sender->encoder_was_silent;
        packet->is_dtx = true;
        return true;
    }
    // While sound flows, longer frames pass without asking the encoder.
    if (sender->sends_sound)
        return true;

    // A longer frame during a pause is either the encoder's refresh of the silence or new sound.
    // Take sound, two short frames, a refresh, sound: the first short one goes out, the second
    // doesn't, the refresh goes out marked as silence, and the last frame gets after_dtx and turns
    // sends_sound back on. after_dtx needs such a refresh: sound right after short frames alone
    // doesn't get it.
    const bool was_silent = std::exchange(sender->encoder_was_silent, is_encoder_silent(stream));
    packet->is_dtx = sender->encoder_was_silent;
    packet->after_dtx = was_silent && !packet->is_dtx;
    sender->sends_sound = !packet->is_dtx;
    if (packet->is_dtx) {
        dtx.full_periods += !was_silent;
        dtx.duration_ms += SILENCE_PACKET_MS;
    }
    return true;
}

void keep_for_error_correction(audio_sender* sender, const stream_cache_entry& entry)
{
    if (!sender->fec_cache || entry.length <= LONGEST_SILENCE)
        return;
    const ko_stream_cache_guard lock(sender->fec_cache);
    // The bytes must be in the current slot before the put, which hands the slot over together
    // with its data. The slot has to be as large as the entry. Silence isn't worth repeating and
    // is left out above.
    const stream_cache_entry* copy = ko_stream_cache_get_current(sender->fec_cache);
    std::memcpy(copy->buf, entry.buf, entry.length);
    ko_stream_cache_put(sender->fec_cache, entry);
}

// ---- packets ----

/// A silence has one byte, which nobody reads.
void make_silence_packet(uint32_t bit_info, audio_packet* out)
{
    out->payload[0] = 0;
    out->size = 1;
    out->frames = 1;
    out->bit_info = bit_info;
}

/// Earlier frames once more, right in front of the payload:
///
///      0 1 2 3 4 5 6 7 0 1 2 3 4 5 6 7
///     +-+-+-+-+-+-+-+-+-+-+-+-+-+-+-+-+
///     |  L, upper 8   |0 0|1 0 0 1| L |   L + 1 bytes follow: an Opus packet with the earlier frames
///     +-+-+-+-+-+-+-+-+-+-+-+-+-+-+-+-+
constexpr size_t FEC_EXT_HEADER = 2;
// In bits 00100100: the fixed part of the second byte in the drawing, with the two lowest bits
// left free for L.
constexpr uint8_t FEC_EXT_MARK = 0x24;

pj_status_t stream_append_opus_fec(pjmedia_stream* stream, uint32_t first_frame, size_t wanted, size_t room,
                                   audio_packet* packet)
{
    audio_sender* sender = stream->sender;
    // Needs room for the two bytes and at least one more. Each failure up to the memmove leaves
    // the packet as it was, so the caller can still send it without the addition.
    if (packet->size + FEC_EXT_HEADER >= room)
        return PJ_ETOOSMALL;
    const ko_stream_cache_guard lock(sender->fec_cache);
    stream_cache_entry* entries[AUDIO_MAX_FRAMES];
    size_t count = 0;
    // The search starts at the frame before the packet's first one: for a packet that begins with
    // frame 100 it starts at 99.
    if (const pj_status_t status = ko_stream_cache_acquire_opus_fec_pkts(
            sender->fec_cache, first_frame - 1, std::span(entries).first(std::min(wanted, AUDIO_MAX_FRAMES)), &count))
        return status;

    // fec_packet is only borrowed as a workspace. Its content is copied into the packet before the
    // function returns, so parity may use the buffer again after sending.
    audio_packet earlier = {.payload = sender->fec_packet};
    // L has ten bits and stands for L + 1 bytes, so AUDIO_MAX_FEC_EXT must not exceed 1024.
    const size_t fec_room = std::min(room - packet->size - FEC_EXT_HEADER, AUDIO_MAX_FEC_EXT);
    if (const pj_status_t status = stream_cache_repack(stream, std::span(entries).first(count), fec_room,
                                                       PJMEDIA_AUDIO_FRAME_FEC_COPY, &earlier))
        return status;
    if (earlier.frames != count || earlier.size == 0)
        return PJ_ETOOSMALL;  // all of them or none

    // The payload moves back within its own buffer. The ranges can overlap, which memcpy would not
    // allow, and the move must come before the front is overwritten.
    std::memmove(packet->payload + FEC_EXT_HEADER + earlier.size, packet->payload, packet->size);
    // With 50 bytes of earlier frames L is 49: the first byte becomes 12, the second 0x25. A
    // payload of 80 bytes grows to 132.
    const size_t length = earlier.size - 1;
    packet->payload[0] = static_cast<uint8_t>(length >> 2);
    packet->payload[1] = static_cast<uint8_t>(FEC_EXT_MARK | (length & 3));
    std::memcpy(packet->payload + FEC_EXT_HEADER, earlier.payload, earlier.size);
    packet->size += FEC_EXT_HEADER + earlier.size;
    // This bit makes stream_build_rtp_packet choose the payload type for such packets, and
    // stream_transmit_packet the matching token.
    packet->bit_info |= PJMEDIA_AUDIO_FRAME_FEC_COPY;
    sender->counters.fec_ext_frames += static_cast<uint32_t>(count);
    sender->counters.fec_ext_bytes += static_cast<uint32_t>(FEC_EXT_HEADER + earlier.size);
    return PJ_SUCCESS;
}

/// How many earlier frames go with each packet; 0: none.
size_t earlier_frames(const pjmedia_stream* stream)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    if (tuning.fec.fec_mode != PJMEDIA_STREAM_FEC_SEND || !stream->sender->fec_cache)
        return 0;
    const size_t by_frames = tuning.fec.fec_frames;
    const size_t by_packets = size_t{tuning.fec.fec_pkts} * stream->sender->frames_per_packet;
    // With both limits set the smaller one holds; with one of them 0, the other. At two frames per
    // packet, 3 frames and 1 packet give 2; 0 frames and 1 packet give 2 as well.
    return by_frames && by_packets ? std::min(by_frames, by_packets) : std::max(by_frames, by_packets);
}

/// The packet from some time ago goes out a second time.
void send_earlier_packet(pjmedia_stream* stream, uint16_t seq)
{
    audio_sender* sender = stream->sender;
    const uint32_t packet_ms = sender->frames_per_packet * stream->frame_ms;
    // Less than one packet's length would point at the packet just sent, so nothing is repeated.
    if (sender->rtx_interval_ms < packet_ms)
        return;
    size_t size = 0;
    // With 60 ms packets and an interval of 120 ms this is two packets back. The cast keeps the
    // number right across the wrap: two before 1 is 65535.
    const pj_status_t status = pjmedia_transport_call(
        stream->transport, &pjmedia_transport_op::resend_rtp, kMediaTypeAudio,
        static_cast<uint16_t>(seq - sender->rtx_interval_ms / packet_ms), 0U, &size, stream->info.tx_ssrc.media);
    // Only counted: the packet that was just sent is not affected by this.
    if (status != PJ_SUCCESS) {
        sender->counters.rtx_failed++;
        return;
    }
    sender->counters.rtx_sent++;
    sender->counters.rtp_bytes += static_cast<uint32_t>(size) + AUDIO_BELOW_RTP;
}

pj_status_t stream_transmit_packet(pjmedia_stream* stream, const audio_packet& packet, size_t header_size)
{
    audio_sender* sender = stream->sender;
    // The payload already lies in sender->packet behind the gap of header_size bytes; this fills
    // the gap.
    if (const pj_status_t status = stream_build_rtp_packet(stream, packet, sender->packet, header_size))
        return status;
    const bool has_earlier = packet.bit_info & (PJMEDIA_AUDIO_FRAME_JOINED | PJMEDIA_AUDIO_FRAME_FEC_COPY);
    const int token = (has_earlier ? sender->attached.fec_ext : sender->attached.media).token;
    const size_t size = header_size + packet.size;
    // Read after the header was encoded, so it is taken once this packet has its number.
    const auto seq = static_cast<uint16_t>(sender->rtp.media.out_extended_seq);
    if (const pj_status_t status =
            pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtp, sender->packet, size, token)) {
        const std::lock_guard lock(audio_rtcp_mutex());
        if (stream->peer_count > 0)
            pjmedia_rtcp_inc_sender_count(stream->peers[0].session);
        return status;
    }
    sender->counters.dtx.byte_frames += packet.size == 1;
    sender->counters.dtx.frames += packet.is_dtx;
    // Reached only when the transport took the packet. Parity and RTCP therefore cover sent
    // packets alone.
    send_earlier_packet(stream, seq);
    audio_stream_on_sent(stream, sender->packet, size, header_size, packet.frames);
    return PJ_SUCCESS;
}

/// Sends one packet with the first of the entries. `used` is how many are dealt with.
pj_status_t send_packet(pjmedia_stream* stream, std::span<stream_cache_entry* const> entries, size_t* used)
{
    audio_sender* sender = stream->sender;
    // Has to come before the header's size is asked, since extensions that are switched on or off
    // here change it.
    audio_stream_set_extensions(stream, *entries[0]);
    const size_t header_size = pjmedia_rtp_get_header_size(&sender->rtp.media);
    if (header_size >= sender->encode_mtu)
        return PJ_ETOOSMALL;  // a small MTU, and many header extensions
    const size_t room = std::min<size_t>(sender->encode_mtu, AUDIO_MAX_PACKET) - header_size;
    // A setting of 0 still lets one frame through.
    const size_t most = std::max<size_t>(stream->info.param.info.max_frames_per_packet, 1);
    audio_packet packet = {.payload = sender->packet + header_size};
    pj_status_t status = stream_cache_repack(stream, entries.first(std::min(most, entries.size())), room,
                                             PJMEDIA_AUDIO_FRAME_REGULAR, &packet);
    // Only PJ_EIGNORED gives up a frame: `used` becomes 1 and the caller goes on behind it. After
    // other errors it is 0, and the frames stay unsent for a later try.
    if (status != PJ_SUCCESS) {
        *used = status == PJ_EIGNORED;
        if (status != PJ_EIGNORED)
            PJ_LOG(3, SENDER, "stream_cache_flush_imp: error repacking with status %d", status);
        return status;
    }
    // Earlier frames are an extra. If they can't be added, the packet goes out without them, and
    // finding none isn't even logged.
    if (const size_t wanted = earlier_frames(stream)) {
        status = stream_append_opus_fec(stream, entries[0]->seq, wanted, room, &packet);
        if (status != PJ_SUCCESS && status != PJ_ENOTFOUND)
            PJ_LOG(4, SENDER, "stream_cache_flush_imp: error adding fec with status %d", status);
    }
    status = stream_transmit_packet(stream, packet, header_size);
    if (status != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "stream_cache_flush_imp: error transmitting packet with status %d", status);
        return status;
    }
    *used = packet.frames;
    return PJ_SUCCESS;
}

/// Sound that couldn't be sent in time would only delay what follows. For pictures it may have waited `piggyback_ms`.
std::span<stream_cache_entry*> drop_stale(std::span<stream_cache_entry*> entries, uint32_t piggyback_ms)
{
    constexpr uint32_t LONGEST_WAIT_MS = 200;
    // Entries come oldest first, so the loop can stop at the first that is fresh enough. With a
    // piggyback time of 100 ms, a frame older than 300 ms is given up. It is marked as sent
    // although it wasn't, so that the cache doesn't offer it again.
    while (!entries.empty() && pj_msec_since(entries[0]->time) > piggyback_ms + LONGEST_WAIT_MS) {
        ko_stream_cache_mark_sent(entries[0], 1);
        entries = entries.subspan(1);
    }
    return entries;
}

pj_status_t stream_cache_flush(pjmedia_stream* stream, bool force)
{
    audio_sender* sender = stream->sender;
    audio_beside_video& piggyback = sender->piggyback;
    // While video runs, frames are left for it to collect, up to the timeout. A forced flush
    // doesn't wait.
    const bool waits_for_video = piggyback.is_possible && piggyback.is_on && !force;
    stream_cache_entry* found[AUDIO_MAX_FRAMES];
    size_t count = 0;
    ko_stream_cache_get_unsent(sender->cache, waits_for_video ? piggyback.timeout_ms : 0, found, &count);
    std::span<stream_cache_entry*> entries = drop_stale(std::span(found).first(count), piggyback.timeout_ms);
    // Unforced, a packet goes out only when enough frames wait: with three per packet, two stay in
    // the cache. Forced, the rest goes out even if it is short.
    while (!entries.empty() && (force || entries.size() >= sender->frames_per_packet)) {
        size_t used = 0;
        const pj_status_t status = send_packet(stream, entries, &used);
        // A frame that was ignored has `used` at 1 and is marked below like a sent one. Requiring
        // at least one used frame keeps the loop moving.
        if (status != PJ_SUCCESS && (status != PJ_EIGNORED || used == 0))
            return status;  // the transport takes none now
        for (stream_cache_entry* entry : entries.first(used))
            ko_stream_cache_mark_sent(entry, 1);
        entries = entries.subspan(used);
    }
    return PJ_SUCCESS;
}

/// Whether RTCP tells the peers what they may send. Packet headers may do it instead, but not for several peers.
bool sends_remb(const pjmedia_stream* stream)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    // This test comes first, so with several peers and fast REMB even disable_rtcp_remb doesn't
    // stop RTCP from telling them.
    if (tuning.enable_fast_remb && stream->peer_count > 1)
        return true;
    // Otherwise RTCP is used unless it is disabled, or unless headers do the work, which takes the
    // setting, an extender, and video that has no REMB.
    return !tuning.disable_rtcp_remb &&
           (!tuning.enable_fast_remb || tuning.video_has_remb || !stream->sender->rtp.media.kinds.fast_remb);
}

pj_status_t put_frame_imp(pjmedia_stream* stream, const pjmedia_frame& frame)
{
    audio_sender* sender = stream->sender;
    if (!has_peers(stream)) {
        PJ_LOG(3, SENDER, "put_frame: no RTCP session associated with this stream");
        return PJ_EINVALIDOP;
    }
    // A paused stream drops the frame and reports success. RTP time stands still meanwhile, as it
    // only moves further below.
    if (sender->is_paused) {
        PJ_LOG(4, SENDER, "put_frame: stream is paused");
        return PJ_SUCCESS;
    }
    const ko_stream_cache_guard lock(sender->cache);
    end_initial_bandwidth(sender->start, {&sender->rtp.media, &sender->rtp.fec, &sender->rtp.nack},
                          &sender->initial_bandwidth_is_over);
    stream_update_zero_rate_tx(stream);

    stream_cache_entry* entry = ko_stream_cache_get_current(sender->cache);
    pjmedia_frame coded;
    // A frame that can't be coded leaves before RTP time moves.
    if (const pj_status_t status = stream_encode_frame(stream, frame, entry, &coded))
        return status;
    note_speaker(stream, coded);

    // Time moves with every coded frame, also with silence that isn't sent. The peer thus sees a
    // pause as a jump in time without a gap in the sequence numbers.
    pjmedia_rtp_session_add_ts(&sender->rtp.media, stream->rtp_per_frame());
    if (stream->info.tuning.max_audio_ts_jitter_ms > 0)
        update_rtp_session_ts(stream, frame.timestamp, false);
    const uint32_t rtp_ts = pjmedia_rtp_timestamp(&sender->rtp.media.next.header);
    stream_rtcp_periodic(stream, rtp_ts);

    // `seq` numbers frames, not packets. stream_cache_repack multiplies it back into RTP time:
    // with 960 units per frame, 96960 becomes 101 and then 96960 again.
    stream_cache_packet packet = {.length = static_cast<uint16_t>(coded.size),
                                  .seq = rtp_ts / stream->rtp_per_frame(),
                                  .is_valid = true,
                                  .bit_info = coded.bit_info,
                                  .has_voice = coded.has_voice};
    packet.time = pj_now();
    if (judge_silence(stream, &packet)) {
        // The put has to come before the copy for error correction, which reads the entry's
        // length; until then the slot has only the coded bytes. A frame that judge_silence rejects
        // goes into neither cache.
        ko_stream_cache_put(sender->cache, packet);
        keep_for_error_correction(sender, *entry);
    }
    // Silence forces the flush, because sound that still waits would otherwise lie there until
    // frames come again after the pause.
    const pj_status_t status = stream_cache_flush(stream, packet.is_dtx || packet.length <= LONGEST_SILENCE);
    if (status == PJ_SUCCESS && sends_remb(stream))
        stream_update_bwe_feedback(stream, true);
    return status;
}

}  // namespace

pj_status_t audio_stream_put_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    auto* stream = static_cast<pjmedia_stream*>(port->owner);
    // Marked before the flag is tested, so that a teardown in between can't miss this call.
    const audio_busy_mark busy(stream->put_frame_finished_event);
    if (stream->destroying) {
        PJ_LOG(4, SENDER, "put_frame failed, stream is destroying");
        return PJ_EIGNORED;
    }
    return put_frame_imp(stream, *frame);
}

void audio_stream_on_tx(void* user_data, uint8_t* packet, size_t size, uint8_t payload_type)
{
    auto* stream = static_cast<pjmedia_stream*>(user_data);
    audio_sender* sender = stream->sender;
    const ko_stream_cache_guard lock(sender->cache);
    // Parity and media have sessions with extensions of their own; the payload type tells whose
    // header this is.
    const bool is_fec = payload_type == sender->attached.fec.pt;
    pjmedia_rtp_update_header_ext(is_fec ? &sender->rtp.fec : &sender->rtp.media, packet, size);
    tfb_send_buffer* sent = stream->tfb_sent;
    // The size is tested before the header is read, as a shorter packet has no complete one.
    // Without a send buffer, or with remapping enabled, the packet isn't recorded for transport
    // feedback.
    if (!sent || sender->rtp.media.remap.enabled || size < PJMEDIA_RTP_HEADER_SIZE)
        return;
    const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(packet);
    tfb_send_buffer_add(sent, pjmedia_rtp_ssrc(header), pjmedia_rtp_seq(header), static_cast<uint32_t>(size), pj_now(),
                        nullptr);
}

// Joins as many leading entries as fit and belong together into out->payload, which the caller
// provides. `entries` must not be empty. out->frames tells how many were taken, and callers mark
// exactly those.
pj_status_t stream_cache_repack(pjmedia_stream* stream, std::span<stream_cache_entry* const> entries, size_t room,
                                uint32_t bit_info, audio_packet* out)
{
    constexpr int32_t JOINER = 1;
    const pjmedia_codec_op& op = *stream->codec->op;
    op.repack_init(stream->codec, JOINER);
    out->frames = 0;
    out->after_dtx = entries[0]->after_dtx;
    pj_status_t status = PJ_SUCCESS;
    for (const stream_cache_entry* entry : entries) {
        // Frames in one packet must follow each other without a gap: of 10, 11 and 13 only the
        // first two are taken. The entry at frames - 1 is the one taken last.
        if (out->frames > 0 && entry->seq != entries[out->frames - 1]->seq + 1)
            break;
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_AUDIO;
        frame.buf = entry->buf;
        frame.size = entry->length;
        frame.capacity = entry->capacity;
        frame.bit_info = entry->bit_info;
        // A frame of another kind, and one that doesn't fit any more, begins the next packet.
        status = op.repack_add(stream->codec, JOINER, &frame, room);
        if (status != PJ_SUCCESS)
            break;
        out->frames++;
    }
    // If at least one frame was taken, the reason for stopping is no error. With none, only an
    // ignored frame marked as silence is rescued, as a packet of one byte; an ignored frame of
    // sound goes back to the caller as PJ_EIGNORED.
    if (out->frames == 0) {
        if (status != PJ_EIGNORED || !entries[0]->is_dtx)
            return status;
        make_silence_packet(bit_info, out);
    } else {
        // Goes in as the room and comes back as the length of the joined payload.
        size_t size = room;
        pjmedia_frame output;
        output.buf = out->payload;
        output.capacity = room;
        if (const pj_status_t written = op.repack_out(stream->codec, JOINER, bit_info, &size, &output))
            return written;
        out->size = size;
        out->bit_info = bit_info;
    }
    // The packet takes its time from the last frame in it: frames 100 to 102 at 960 units give
    // 97920. after_dtx, in contrast, comes from the first frame.
    const stream_cache_entry& last = *entries[out->frames - 1];
    out->rtp_ts = last.seq * stream->rtp_per_frame();
    out->is_dtx = last.is_dtx;
    return PJ_SUCCESS;
}

void audio_stream_set_extensions(pjmedia_stream* stream, const stream_cache_entry& first)
{
    constexpr uint8_t SKIP_WHEN_EMPTY = 0x80;
    audio_sender* sender = stream->sender;
    const pjmedia_rtp_extenders& kinds = sender->rtp.media.kinds;
    if (stream->info.fast_ramp && kinds.fast_ramp)
        fast_ramp_controller_build_ext(stream->info.fast_ramp, kinds.fast_ramp);
    // The value is 0x81 for silence and 0x80 for sound.
    if (kinds.frame_info)
        media_frame_info_extender_set(kinds.frame_info, static_cast<uint8_t>(first.is_dtx | SKIP_WHEN_EMPTY));
    // With false this only updates the extension and sends no REMB of its own.
    if (kinds.fast_remb && stream->info.tuning.enable_fast_remb)
        stream_update_bwe_feedback(stream, false);
    if (kinds.audio_level) {
        bool is_speaking = false;
        uint8_t level = 0;
        const bool is_known = stream->info.tuning.voice.send_audio_level && sender->levels && sender->speaker &&
                              ko_audio_level_history_get(sender->levels, &is_speaking, &level) == PJ_SUCCESS;
        // Without a known level the extension is switched off, which also shortens the header.
        // That is one reason to run this before the size is asked.
        rtp_extender_set_enabled(kinds.audio_level, is_known);
        if (is_known)
            audio_level_extender_set_level(kinds.audio_level, is_speaking, level);
    }
    if (kinds.loss_info && stream->info.tuning.enable_loss_info_ext) {
        const std::lock_guard lock(audio_rtcp_mutex());
        // The losses told are those of the first peer. Without one, the extension keeps what it
        // had.
        if (stream->peer_count > 0) {
            const pjmedia_rtcp_interval& losses = stream->peers[0].session->stat.rx.interval_a;
            loss_info_extender_set(kinds.loss_info, losses.fraction_lost, losses.longest_loss_run);
        }
    }
}

pj_status_t stream_build_rtp_packet(pjmedia_stream* stream, const audio_packet& packet, uint8_t* buffer,
                                    size_t header_size)
{
    pjmedia_rtp_session& rtp = stream->sender->rtp.media;
    // Filled in only now, after the size was asked, so it must not change the length that
    // audio_stream_set_extensions settled.
    if (stream->info.fast_ramp && rtp.kinds.fast_ramp)
        fast_ramp_controller_fill_ext(stream->info.fast_ramp, rtp.kinds.fast_ramp);
    const bool has_earlier = packet.bit_info & (PJMEDIA_AUDIO_FRAME_JOINED | PJMEDIA_AUDIO_FRAME_FEC_COPY);
    const void* header = nullptr;
    size_t length = 0;
    // The marker is set on the first packet after a pause. Packets with earlier frames get a
    // payload type of their own, and -1 leaves the session's.
    if (const pj_status_t status = pjmedia_rtp_encode_rtp(&rtp, has_earlier ? AUDIO_PT_WITH_FEC_EXT : -1,
                                                          packet.after_dtx, packet.size, 0, &header, &length))
        return status;
    // The payload already starts at header_size. A header of another length would leave a hole in
    // front of it or run into it.
    if (length != header_size)
        return PJ_EBUG;  // the extensions could not be written
    std::memcpy(buffer, header, length);
    // The session's clock stands at the newest frame, while this packet may hold older ones that
    // waited, so their own time replaces it.
    write_be32(reinterpret_cast<pjmedia_rtp_header*>(buffer)->timestamp, packet.rtp_ts);
    return PJ_SUCCESS;
}

// Shared by packets that the transport took and those handed to video, so both kinds count alike.
void audio_stream_on_sent(pjmedia_stream* stream, const uint8_t* packet, size_t size, size_t header_size, size_t frames)
{
    stream->sender->counters.rtp_bytes += static_cast<uint32_t>(size) + AUDIO_BELOW_RTP;
    // Parity may be sent right here, so this comes before the RTCP mutex is taken.
    stream_fec_add_packet(stream, packet, size);
    const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(packet);
    const pj_timestamp now = pj_now();
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0)
        return;
    pjmedia_rtcp_session* session = stream->peers[0].session;
    pjmedia_rtcp_sent& sent = session->sender->sent;
    // Must come before pjmedia_rtcp_update_tx_rtp, which counts the packet; after that the first
    // one couldn't be recognised.
    if (sent.packets == 0)
        sent.first_seq = pjmedia_rtp_seq(header);
    sent.last_seq = pjmedia_rtp_seq(header);
    // Counts sound in RTP units: three frames of 960 add 2880.
    sent.sound += static_cast<uint32_t>(frames) * stream->rtp_per_frame();
    // RTCP counts payload only, so the header is taken off, unlike in rtp_bytes above.
    pjmedia_rtcp_update_tx_rtp(session, &now, pjmedia_rtp_timestamp(header), static_cast<uint32_t>(size - header_size));
}
