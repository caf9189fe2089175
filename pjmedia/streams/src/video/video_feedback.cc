/// What the peers ask of the own stream: lost packets, and pictures to go on from.

#include <algorithm>
#include <cstring>
#include <utility>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/vid_codec.h>

#include "seq_num_diff.h"
#include "video/video_stream.h"

namespace {

// Answers what the peers ask of the video being sent, and passes on what the own decoder learnt
// about references. Events enter through pjmedia_vid_stream_handle_event, which hands them to one
// function per kind. Lost packets are sent again where that still helps; otherwise the codec is
// asked for a picture from a reference the peer holds, or for a key frame. Requests for key frames
// meet in pjmedia_vid_stream_send_keyframe, where throttling is applied. Header extensions and the
// numbers of resent packets are changed under the sender's packet mutex.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

// ---- key frames and references ----

pj_status_t pjmedia_vid_stream_request_ltr(pjmedia_vid_stream* stream, const video_ltr& reference)
{
    const auto request = stream->codec->op->request_ltrp;
    // The operation is optional. PJ_ENOTSUP counts as a failure like any other, on which the loss
    // paths turn to a key frame.
    return request ? request(stream->codec, stream->info.dir, reference.index, reference.rtp_id) : PJ_ENOTSUP;
}

pj_status_t answer_key_frame_request(pjmedia_vid_stream* stream, const pjmedia_event_keyframe& request)
{
    vid_stream_log_stream_event_now(stream, VIDEO_TS_KEY_FRAME_REQUESTED);
    // A throttle_type of 0 skips this test. A request that passes may still be held back by the
    // general throttle in pjmedia_vid_stream_send_keyframe.
    if (request.throttle_type && should_throttle_key_frame(stream, static_cast<video_throttle>(request.throttle_type)))
        return PJ_EIGNORED;
    return pjmedia_vid_stream_send_keyframe(stream, static_cast<pjmedia_vid_key_frame_reason>(request.reason));
}

/// A picture that needs none of the lost packets.
void replace_lost_packets(pjmedia_vid_stream* stream, const video_ltr& reference)
{
    // A plain NACK comes with an empty reference and so goes straight to the key frame.
    if (!reference.is_set || pjmedia_vid_stream_request_ltr(stream, reference) != PJ_SUCCESS)
        pjmedia_vid_stream_send_keyframe(stream, PJMEDIA_VID_KEY_FRAME_LOSS);
    stream->sender->answers.nack_fallbacks++;
    stream->sender->answers.not_resent++;
}

// ---- lost packets ----

/// Whoever has a later picture to go on from needs no older packets.
bool is_obsolete(const pjmedia_vid_stream* stream, uint16_t seq)
{
    const video_key_frames& key_frames = stream->sender->key_frames;
    // Guards the encoder settings read below, so a caller should not already hold this mutex.
    const std::lock_guard settings(video_rtcp_mutex());
    const int32_t ltrp_seq = key_frames.ltrp_seq;
    // The first packet of the key frame itself is still resent: with first_seq 500, a request for
    // 480 is refused and one for 500 is not.
    const bool is_before_key = key_frames.sent && seq_num_diff(key_frames.first_seq, seq) < 0;
    // A negative ltrp_seq means there is no such picture to compare with.
    const bool is_before_ltrp = ltrp_seq >= 0 && stream->info.codec_param.encoder_param.skip_nack_if_ltrp_sent &&
                                seq_num_diff(static_cast<uint32_t>(ltrp_seq), seq) < 0;
    if (is_before_key || is_before_ltrp)
        PJ_LOG(4, SENDER, "RTCP NACK Request received, do not resend seq %d because last_keyframe_seq is %d", seq,
               key_frames.first_seq.load());
    return is_before_key || is_before_ltrp;
}

void process_vid_nacks(pjmedia_vid_stream* stream, std::span<const uint16_t> seqs, int32_t min_interval_ms,
                       const video_ltr& reference)
{
    video_answers& answers = stream->sender->answers;
    // Counts requests, not packets; resent and not_resent below go by packet.
    answers.nacks++;
    for (const uint16_t seq : seqs) {
        if (is_obsolete(stream, seq))
            continue;
        size_t size = 0;
        const pj_status_t status = pjmedia_transport_call(
            stream->transport, &pjmedia_transport_op::resend_rtp, kMediaTypeVideo, seq,
            static_cast<uint32_t>(std::max(min_interval_ms, 0)), &size, stream->info.tx_ssrc.media);
        // Success means the packet went out again. PJ_EIGNORED is no loss: the packet is just not
        // sent this time, and the loop goes on.
        if (status == PJ_SUCCESS) {
            answers.resent++;
            vid_stream_log_stream_event_now(stream, VIDEO_TS_RESENT);
        } else if (status == PJ_EIGNORED) {
            answers.not_resent++;
        } else {
            PJ_LOG(4, SENDER, "process_vid_nacks: seq %u is not in cache", seq);
            replace_lost_packets(stream, reference);
            // The replacement picture needs none of the remaining packets, so they are not even
            // tried.
            return;
        }
    }
}

/// Sends a kept packet in the session for such packets, with its own number behind it.
void resend_apart(pjmedia_vid_stream* stream, stream_cache_entry* entry)
{
    constexpr size_t TRAILER = 2;
    constexpr uint8_t MOST_TIMES = 3;  // the first sending included
    video_sender* sender = stream->sender;
    if (entry->sent > MOST_TIMES)
        return;
    entry->sent++;
    // The two bytes of the trailer are counted in. The sum is made in size_t so that a narrow
    // length can't wrap.
    if (size_t{entry->length} + TRAILER > entry->capacity) {
        PJ_LOG(3, SENDER, "No space left to put sequence %u at the end of OOB NACK packet", entry->seq);
        return;
    }
    uint8_t packet[VIDEO_MAX_PACKET + 8];
    // Works on a copy, because the kept packet must stay as it was for another request.
    std::memcpy(packet, entry->buf, entry->length);
    // The header gets a new number below, so the receiver can learn the old one only from here. A
    // packet of 1000 bytes has it in bytes 1000 and 1001 and goes out with 1002.
    write_be16(packet + entry->length, static_cast<uint16_t>(entry->seq));
    auto* header = reinterpret_cast<pjmedia_rtp_header*>(packet);
    {
        // Numbers of this session are drawn under the packet mutex, which is released before
        // sending. The caller already holds the cache lock, so the order is cache first, then
        // packets.
        const pj_mutex_guard lock(sender->packet_mutex);
        pjmedia_rtp_session& rtp = sender->rtp.nack;
        // The counter is wider than the header field, which takes the low 16 bits: 65540 is sent
        // as 4.
        write_be16(header->seq, static_cast<uint16_t>(++rtp.out_extended_seq));
        std::memcpy(header->ssrc, rtp.next.header.ssrc, sizeof header->ssrc);
    }
    // The payload type is still that of the kept packet, and the token is looked up by it.
    const uint8_t pt = pjmedia_rtp_payload_type(header);
    const pj_status_t status =
        pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtp2, packet, entry->length + TRAILER,
                               uint32_t{PJMEDIA_SEND_NO_CACHE}, video_find_token(*sender, pt));
    if (status == PJ_SUCCESS)
        sender->answers.resent++;
    else
        PJ_LOG(3, SENDER, "OOB NACK packet send failed for sequence %u, status is %d", entry->seq, status);
}

void resend_oob_nack_packets(pjmedia_vid_stream* stream, std::span<const uint16_t> seqs)
{
    video_sender* sender = stream->sender;
    sender->answers.nacks++;
    stream_cache_entry* entries[PJMEDIA_MAX_NACKED_PACKETS];
    size_t count = 0;
    {
        // The entries point into the cache, so the lock is held until the last of them has been
        // sent.
        const ko_stream_cache_guard lock(sender->cache);
        ko_stream_cache_get_nacked(sender->cache, sender->key_frames.first_seq, seqs, entries, &count);
        for (stream_cache_entry* entry : std::span(entries).first(count))
            resend_apart(stream, entry);
    }
    // A key frame is sent only if nothing was found and at least one packet is still needed. One
    // hit among five is enough to prevent it. For an empty list all_of is true, so nothing
    // happens.
    if (count == 0 && !std::ranges::all_of(seqs, [&](uint16_t seq) { return is_obsolete(stream, seq); }))
        pjmedia_vid_stream_send_keyframe(stream, PJMEDIA_VID_KEY_FRAME_LOSS);
}

void answer_nack(pjmedia_vid_stream* stream, const pjmedia_event_nack& nack)
{
    vid_stream_log_stream_event_now(stream, VIDEO_TS_NACK_RECEIVED);
    // The count comes from the peer's message and is cut to the size of the arrays that are read
    // and filled here.
    const auto seqs = std::span(nack.seq).first(std::min<size_t>(nack.count, PJMEDIA_MAX_NACKED_PACKETS));
    if (stream->sender->cache)
        resend_oob_nack_packets(stream, seqs);
    else
        process_vid_nacks(stream, seqs, nack.min_interval_ms, {});
}

// Returns a copy, so process_npsi works with one consistent set of settings without holding the
// mutex.
ko_vid_stream_params read_params(const pjmedia_vid_stream* stream)
{
    const std::lock_guard settings(video_rtcp_mutex());
    return stream->info.tuning.strm_param;
}

/// Missing packets together with the reference that the peer holds.
void process_npsi(pjmedia_vid_stream* stream, const pjmedia_event_npsi& npsi)
{
    video_sender* sender = stream->sender;
    const ko_vid_stream_params params = read_params(stream);
    const pj_timestamp now = pj_now();
    // Reckons with the wrap of the 8-bit id. After 250, an id of 3 gives 8 and is in order; the
    // same id again gives 255 and is not.
    const bool is_in_order = static_cast<uint8_t>(npsi.npsi_id - sender->peer.last_npsi_id - 1) < 128;
    if (params.npsi_old_timer_ms > 0) {
        // An old or repeated id is dropped only while the last accepted one is recent. After that
        // it is taken, so a peer that starts its count anew is not shut out.
        if (!is_in_order && pj_elapsed_msec(&sender->peer.last_npsi, &now) < params.npsi_old_timer_ms)
            return;
        sender->peer.last_npsi = now;
    }
    sender->peer.last_npsi_id = npsi.npsi_id;
    const pjmedia_vid_codec_op& codec = *stream->codec->op;
    // Set only if the peer named a reference and the codec confirms that it can still use it.
    const video_ltr reference = {.is_set = npsi.ltr_index != VIDEO_NO_LTR && codec.can_use_ltr &&
                                           codec.can_use_ltr(stream->codec, npsi.ltr_index, npsi.ltr_rtp_id),
                                 .index = npsi.ltr_index,
                                 .rtp_id = npsi.ltr_rtp_id};
    const uint32_t ltrp_packets = sender->key_frames.ltrp_packets;
    // The number of packets a new picture would cost: that of the last reference picture if one
    // can be used and its size is known, else that of the last key frame.
    const uint32_t instead = reference.is_set && ltrp_packets ? ltrp_packets : sender->key_frames.packets.load();
    // With 40 packets and 50 percent the limit is 20: 19 lost packets are resent, 20 are replaced
    // by a picture. A negative percentage becomes 0, which rules out resending, instead of a huge
    // unsigned number.
    const bool is_cheaper =
        npsi.count > 0 && npsi.count < instead * static_cast<uint32_t>(std::max(params.pli_key_frame_pct, 0)) / 100;
    if (params.enable_npsi_logs)
        PJ_LOG(4, SENDER, "Received NPSI with ID: %u, NACK size %u, LTR_Index %u, LTRP possible %d, Should NACK %d",
               npsi.npsi_id, npsi.count, npsi.ltr_index, reference.is_set, is_cheaper);
    // The interval is raised to at least 1 ms. The reference goes along in case a packet turns out
    // to be gone from the cache.
    if (is_cheaper)
        process_vid_nacks(stream, std::span(npsi.seq).first(std::min<size_t>(npsi.count, PJMEDIA_MAX_NACKED_PACKETS)),
                          std::max(npsi.timer_ms, 1), reference);
    else if (!reference.is_set || pjmedia_vid_stream_request_ltr(stream, reference) != PJ_SUCCESS)
        pjmedia_vid_stream_send_keyframe(stream, PJMEDIA_VID_KEY_FRAME_LOSS);
}

// ---- headers ----

void acknowledge_reference(pjmedia_vid_stream* stream, const pjmedia_event_ltr& ltr, bool is_outgoing)
{
    // The extender is shared with the sending of packets, so index and id must change together
    // under this mutex.
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    ltr_index_extender_set(stream->sender->ltr_ext, ltr.ltr_index, ltr.ltr_rtp_id, is_outgoing);
}

void tell_subscription(pjmedia_vid_stream* stream, const pjmedia_event_subscription& wanted)
{
    // At most 4 streams are announced, however many are wanted.
    rtp_stream_subscription subscription = {.count = std::min<uint8_t>(wanted.count, 4),
                                            .subscribe = wanted.subscribed != 0};
    // Copies the whole array whatever the count, so the target must be at least as long as the
    // source.
    std::ranges::copy(wanted.ssrc, subscription.ssrc);
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    // Null if the mask did not ask for this extension or it could not be created.
    pjmedia_rtp_extender* extender = stream->sender->rtp.media.kinds.stream_subscription;
    if (!extender || stream_subscription_extender_update(extender, subscription) != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Cannot update stream subscription RTP extender on video encoding channel");
}

void tell_initial_bandwidth(video_sender* sender)
{
    const pj_mutex_guard lock(sender->packet_mutex);
    for (const pjmedia_rtp_session* rtp : {&sender->rtp.media, &sender->rtp.fec, &sender->rtp.nack})
        rtp_extender_set_enabled(rtp->kinds.initial_bandwidth, true);
}

pj_status_t send_report(pjmedia_vid_stream* stream, uint8_t type)
{
    constexpr uint8_t REPORT_ONLY = 1, FIRST_REPORT = 5;
    // Other report types are turned away before anything is sent.
    if (type != REPORT_ONLY && type != FIRST_REPORT)
        return PJ_ENOTFOUND;
    const uint32_t details = type == FIRST_REPORT ? uint32_t{PJMEDIA_RTCP_SDES} : 0;
    const pj_status_t status =
        vid_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_RR | details, .force = true});
    if (status != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "Error sending RTCP type=%u, error=%d", type, status);
    // A failed send is only logged: the caller learns whether the type was known, not whether the
    // report went out.
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t pjmedia_vid_stream_send_keyframe(pjmedia_vid_stream* stream, pjmedia_vid_key_frame_reason reason)
{
    if (!stream)
        return pj_invalid_arg();
    video_sender* sender = stream->sender;
    if (!sender || !stream->is_running())
        return PJ_EINVALIDOP;
    // These two reasons pass the throttle. A loss does not, so many NACKs in a row can't cause a
    // key frame each.
    const bool is_forced = reason == PJMEDIA_VID_KEY_FRAME_FIR || reason == PJMEDIA_VID_KEY_FRAME_SCHEDULING;
    if (!is_forced && should_throttle_key_frame(stream, VIDEO_THROTTLE_REQUEST)) {
        PJ_LOG(4, SENDER, "New key frame request throttled");
        return PJ_EBUSY;
    }
    PJ_LOG(4, SENDER, "pjmedia_vid_stream_send_keyframe, reason %d", reason);
    // Noted only once the throttle has let the request through.
    sender->key_frames.requested = pj_now().u64;
    if (reason == PJMEDIA_VID_KEY_FRAME_FIR)
        sender->key_frames.fir_answered = pj_now().u64;
    sender->answers.key_frame_requests++;
    // The codec has a lock of its own for this: a picture may be at work.
    const auto request = stream->codec->op->request_key_frame;
    // If the codec has no such operation or refuses, the wish is kept in is_wanted. The caller
    // gets PJ_SUCCESS either way.
    if (!request || request(stream->codec, reason == PJMEDIA_VID_KEY_FRAME_LOSS) != PJ_SUCCESS)
        sender->key_frames.is_wanted = true;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_handle_event(pjmedia_vid_stream* stream, const pjmedia_event* event)
{
    if (!stream || !event || !stream->sender)
        return pj_invalid_arg();
    video_sender* sender = stream->sender;
    switch (event->type) {
        case PJMEDIA_EVENT_TRANSPORT_FEEDBACK:
            return PJ_SUCCESS;  // the estimates are taken with each report
        case PJMEDIA_EVENT_PEER_VIDEO_PAUSED:
            sender->peer.is_paused = pjmedia_event_get_data<PJMEDIA_EVENT_PEER_VIDEO_PAUSED>(event) != 0;
            // The time is taken only when the peer is not paused, so it stays unchanged during a
            // pause.
            if (!sender->peer.is_paused)
                sender->peer.resumed_at = pj_now().u64;
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_SEND_RTCP:
            return send_report(stream, pjmedia_event_get_data<PJMEDIA_EVENT_SEND_RTCP>(event));
        case PJMEDIA_EVENT_KO_SIG_EXT_UPDATED: {
            // Has to be a variable, since compare_exchange_strong writes the state it found into
            // it. Only a waiting state moves on to kZeroRateStateShouldAdd; any other is left as
            // it is.
            zero_rate_state waiting = kZeroRateStateWaiting;
            if (pjmedia_event_get_data<PJMEDIA_EVENT_KO_SIG_EXT_UPDATED>(event))
                sender->zero_rate.compare_exchange_strong(waiting, kZeroRateStateShouldAdd);
            return PJ_SUCCESS;
        }
        case PJMEDIA_EVENT_KEYFRAME_REQUESTED:
            return answer_key_frame_request(stream, pjmedia_event_get_data<PJMEDIA_EVENT_KEYFRAME_REQUESTED>(event));
        case PJMEDIA_EVENT_LTR_RECEIVED:
            // The reference that the own decoder kept goes out as true, the one that the peer
            // confirmed as false.
            acknowledge_reference(stream, pjmedia_event_get_data<PJMEDIA_EVENT_LTR_RECEIVED>(event), true);
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_LTR_ACK:
            acknowledge_reference(stream, pjmedia_event_get_data<PJMEDIA_EVENT_LTR_ACK>(event), false);
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_NACK_RECEIVED:
            answer_nack(stream, pjmedia_event_get_data<PJMEDIA_EVENT_NACK_RECEIVED>(event));
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_LTR_REQUESTED: {
            vid_stream_log_stream_event_now(stream, VIDEO_TS_LTR_REQUESTED);
            const auto ltr = pjmedia_event_get_data<PJMEDIA_EVENT_LTR_REQUESTED>(event);
            // The codec's answer goes back to the caller as it is; unlike the loss paths, this one
            // does not fall back to a key frame.
            return pjmedia_vid_stream_request_ltr(stream, {true, ltr.ltr_index, ltr.ltr_rtp_id});
        }
        case PJMEDIA_EVENT_NPSI_RECEIVED:
            process_npsi(stream, pjmedia_event_get_data<PJMEDIA_EVENT_NPSI_RECEIVED>(event));
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_SEND_STREAM_SUBSCRIPTION:
            tell_subscription(stream, pjmedia_event_get_data<PJMEDIA_EVENT_SEND_STREAM_SUBSCRIPTION>(event));
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_SEND_FAST_RR:
            video_send_bwe_feedback(stream, true);
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH:
            tell_initial_bandwidth(sender);
            return PJ_SUCCESS;
        default:
            PJ_LOG(3, SENDER, "pjmedia_vid_stream_handle_event: unrecognized event %08X", event->type);
            return PJ_EUNKNOWN;
    }
}
