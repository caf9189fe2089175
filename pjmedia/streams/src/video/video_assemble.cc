/// Which packets make the next picture, and what to do when some are missing: wait, ask for them, or go on with a later
/// picture that needs none of them.

#include <algorithm>
#include <cmath>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>

#include "packet_reordering.h"
#include "video/video_stream.h"

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;

/// The packets of one frame. Missing ones in front of it may have been its own, or those of a frame before it.
struct packet_group {
    uint32_t lost_before = 0;
    uint32_t count = 0;        ///< from its first to its last one, with those that are missing in between
    uint32_t missing = 0;      ///< also of those behind it
    bool is_complete = false;  ///< its end has come
    bool is_key = false;
    const pjmedia_frame* first = nullptr;  ///< that is there
};

packet_group find_group(const pjmedia_vid_jbuf* jbuf, uint32_t start)
{
    packet_group group;
    for (uint32_t i = start; i < jbuf->size; i++) {
        const pjmedia_frame* packet = jbuf->peek(i);
        if (!packet) {
            (group.first ? group.missing : group.lost_before)++;
            continue;
        }
        if (group.first && packet->timestamp.u64 != group.first->timestamp.u64) {
            group.is_complete = true;
            return group;
        }
        if (!group.first)
            group.first = packet;
        group.count = i - start - group.lost_before + 1;
        group.is_key |= (packet->bit_info & PJMEDIA_VIDEO_FRAME_KEY) != 0;
        if (packet->bit_info & PJMEDIA_VIDEO_FRAME_LAST_PACKET) {
            group.is_complete = true;
            return group;
        }
    }
    return group;
}

/// Whether nothing of the frame can be missing in front of its first packet that is there.
bool has_beginning(const packet_group& group)
{
    const int32_t flags = group.first->codec_info.flags;
    if (group.first->format_id == PJMEDIA_FORMAT_VP8 || group.first->format_id == PJMEDIA_FORMAT_VP9)
        return flags & PJMEDIA_VPX_FRAME_PARTITION_START;
    if (group.is_key)
        return flags & PJMEDIA_H26X_FRAME_AGGREGATE;  // without its parameter sets, no picture follows it
    return !(flags & PJMEDIA_H26X_FRAME_FRAGMENT) || flags & PJMEDIA_H26X_FRAME_FIRST_FRAGMENT;
}

bool is_whole(const packet_group& group)
{
    return group.is_complete && group.missing == 0 && (group.lost_before == 0 || has_beginning(group));
}

/// Calls `is_wanted` for each frame from the head on, with its first packet's place. Returns that of the first one that
/// it wants, or -1.
template <class IsWanted>
int32_t find_frame(const pjmedia_vid_jbuf* jbuf, IsWanted is_wanted)
{
    uint32_t start = 0;
    while (start < jbuf->size) {
        const packet_group group = find_group(jbuf, start);
        start += group.lost_before;
        if (group.first && is_wanted(group, start))
            return static_cast<int32_t>(start);
        start += group.count;
    }
    return -1;
}

/// VP8 has pictures on which others don't depend. The next one of the others can be decoded all the same.
int32_t get_next_vp8_decodable_frame_offset(const video_receiver* receiver) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint16_t FARTHEST = 256;
    const vp8_base_layer base = receiver->base_layer;
    if (base.picture < 0)
        return -1;
    const pjmedia_vid_jbuf* jbuf = receiver->jbuf;
    return find_frame(jbuf, [&](const packet_group& group, uint32_t start) {
        if (!is_whole(group) || group.first->format_id != PJMEDIA_FORMAT_VP8)
            return false;
        const pjmedia_vid_codec_frame_info& info = group.first->codec_info;
        const auto first_seq = static_cast<uint16_t>(jbuf->head_seq + start);
        return (info.flags & PJMEDIA_VPX_FRAME_PARTITION_START) && (info.flags & PJMEDIA_VPX_FRAME_HAS_TL0PICIDX) &&
               info.temporal_layer == 0 && info.tl0picidx == static_cast<uint8_t>(base.picture + 1) &&
               static_cast<uint16_t>(first_seq - base.first_seq) < FARTHEST;
    });
}

/// A picture from a long-term reference, which the decoder has.
int32_t find_ltrp_frame(const pjmedia_vid_stream* stream) PJ_UNDER(video_receiver_mutex)
{
    if (!video_uses_ltr(stream) || !stream->receiver->references.last.is_set)
        return -1;
    return find_frame(stream->receiver->jbuf,
                      [](const packet_group& group, uint32_t) { return is_whole(group) && group.first->is_ltrp; });
}

int32_t find_decodable(const pjmedia_vid_stream* stream) PJ_UNDER(video_receiver_mutex)
{
    int32_t offset = video_find_key_frame(stream->receiver->jbuf);
    if (offset < 0)
        offset = find_ltrp_frame(stream);
    if (offset < 0)
        offset = get_next_vp8_decodable_frame_offset(stream->receiver);
    return offset;
}

void skip(video_receiver* receiver, uint32_t count) PJ_UNDER(video_receiver_mutex)
{
    pjmedia_vid_jbuf* jbuf = receiver->jbuf;
    uint32_t missing = 0;
    const pjmedia_frame* last = nullptr;
    for (uint32_t i = 0; i < count; i++) {
        const pjmedia_frame* packet = jbuf->peek(i);
        missing += packet == nullptr;
        if (packet && (!last || packet->timestamp.u64 != last->timestamp.u64))
            receiver->rate.add_picture(static_cast<uint32_t>(packet->timestamp.u64));
        last = packet ? packet : last;
    }
    pjmedia_vid_jbuf_remove(jbuf, count, true);
    jbuf->lost += missing;
    receiver->stat.lost_packets += missing;
    receiver->stat.skipped_packets += count;
    receiver->last_seq = static_cast<uint16_t>(jbuf->head_seq - 1);
    PJ_LOG(4, SENDER, "decode_frame: skip %u packets to the next decodable frame seq %d, including %u missing packets",
           count, jbuf->head_seq, missing);
}

/// From the frame to the last packet, in milliseconds.
uint32_t coverage(const pjmedia_vid_jbuf* jbuf, const packet_group& group)
{
    const pjmedia_frame* last = jbuf->peek(jbuf->size - 1);
    if (!last || !group.first)
        return 0;
    const auto distance = static_cast<int32_t>(static_cast<uint32_t>(last->timestamp.u64 - group.first->timestamp.u64));
    return distance > 0 ? static_cast<uint32_t>(distance) / VIDEO_CLOCK_KHZ : 0;
}

// ---- asking the peer ----

/// What a key frame costs, in packets. One that is coming in tells it better than the last one.
uint32_t key_frame_cost(const pjmedia_vid_stream* stream, const packet_group& group) PJ_UNDER(video_receiver_mutex)
{
    const uint32_t last = stream->receiver->references.key_frame_packets;
    if (!group.is_key || !video_uses_ltr(stream) || !stream->receiver->references.last.is_set)
        return last;
    const float weight = stream->info.codec_param.decoder_param.ltrp_nack_pkt_cnt_wt;
    return weight > 0 ? static_cast<uint32_t>(
                            std::ceil(std::lerp(static_cast<float>(last), static_cast<float>(group.count), weight)))
                      : last;
}

/// So many packets are asked for again; a picture costs less than more of them.
uint32_t most_nacks(const pjmedia_vid_stream* stream, const packet_group& group) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint32_t USUAL = 5, LEAST_RTT_MS = 100;
    const video_receiver* receiver = stream->receiver;
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    if (receiver->shows_screen)
        return static_cast<uint32_t>(std::max(params.nack_pli_threshold_for_ss, 0));
    const uint32_t rtt_ms = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt / 1000;
    const uint32_t estimate = bwe_get_estimate(stream->info.receive_bwe);
    if (rtt_ms > 0 && std::cmp_less(rtt_ms, params.nack_rtt_interactive_threshold) && estimate &&
        estimate != RBWE_NO_ESTIMATE)
        return static_cast<uint32_t>(std::ceil(static_cast<double>(estimate) * std::max(rtt_ms, LEAST_RTT_MS) / 1000 /
                                               (8.0 * (stream->info.mtu ? stream->info.mtu : VID_JBUF_PACKET_SIZE))));
    const uint32_t cost = key_frame_cost(stream, group);
    // Not even a key frame of one packet costs less than a packet.
    return cost ? std::max(cost * static_cast<uint32_t>(std::max(params.pli_key_frame_pct, 0)) / 100, 1U) : USUAL;
}

/// How long packets came in without a picture that could be decoded.
uint32_t undecoded_ms(const pjmedia_vid_stream* stream)
{
    const std::lock_guard lock(video_rtcp_mutex());
    const pjmedia_rtcp_session* session = video_session_of(stream);
    const pj_timestamp& last = stream->receiver->decoding.last_picture;
    return session && last.u64 && session->stat.rx.last_packet.u64 > last.u64
               ? pj_elapsed_msec(&last, &session->stat.rx.last_packet)
               : 0;
}

/// The peer would not be asked for a picture now, and one from a reference has as many packets as are missing.
bool may_wait_for_reference(pjmedia_vid_stream* stream, size_t missing) PJ_UNDER(video_receiver_mutex)
{
    const video_held_references& references = stream->receiver->references;
    return video_uses_ltr(stream) && references.last.is_set && references.ltrp_packets >= missing &&
           should_throttle_key_frame(stream, VIDEO_THROTTLE_PLI_SENT);
}

bool should_send_pli(pjmedia_vid_stream* stream, const packet_group& group, size_t missing)
    PJ_UNDER(video_receiver_mutex)
{
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    if (missing == 0)
        return false;
    if (!params.nack_enabled)
        return true;
    if (params.pli_freeze_timeout > 0 && std::cmp_greater(undecoded_ms(stream), params.pli_freeze_timeout))
        return true;
    if (may_wait_for_reference(stream, missing))
        return false;
    return std::min<size_t>(most_nacks(stream, group), PJMEDIA_RTCP_MAX_NACKS) < missing;
}

/// A picture that needs nothing of what is lost: a key frame, or one from a reference that is here.
bool ask_for_picture(pjmedia_vid_stream* stream) PJ_UNDER(video_receiver_mutex)
{
    const video_held_references& references = stream->receiver->references;
    const auto& common = stream->info.codec_param.common_param;
    if (references.peer_uses_all_ltrp)
        return common.allow_pli_under_all_ltrp && send_rtcp_pli(stream, false);
    if (!video_uses_ltr(stream) || !references.last.is_set)
        return send_rtcp_pli(stream, false);
    const pj_status_t status = send_rtcp_rpsi(stream, references.last);
    return status == PJ_ENOTFOUND ? send_rtcp_fir(stream) : status == PJ_SUCCESS;
}

/// The answer to the last request may still be on its way.
bool may_still_come(const pjmedia_vid_stream* stream, std::span<const uint16_t> missing) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint32_t LEAST_MS = 100, FEW = 2;
    const video_last_nack& nack = stream->receiver->nack;
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    if (nack.sent.u64 == 0 || missing.back() != nack.last_seq)
        return false;
    if (params.nack_rtt_interactive_threshold < 1)
        return true;
    const int32_t modifier = missing.size() < FEW ? params.nack_rtt_modifier_high : params.nack_rtt_modifier_low;
    const uint32_t rtt_us = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt;
    const uint32_t wait_ms = std::max(LEAST_MS, rtt_us / static_cast<uint32_t>(std::max(modifier, 1)));
    return pj_msec_since(nack.sent) < wait_ms;
}

void ask_for_packets(pjmedia_vid_stream* stream, std::span<const uint16_t> missing) PJ_UNDER(video_receiver_mutex)
{
    video_last_nack& nack = stream->receiver->nack;
    if (may_still_come(stream, missing)) {
        video_retransmit_rtcp(stream, false);
        return;
    }
    nack.last_seq = missing.back();
    nack.sent = pj_now();
    video_send_nack(stream, missing);
}

/// A picture that was asked for should be here by now.
bool is_picture_overdue(const pjmedia_vid_stream* stream)
{
    constexpr uint32_t LEAST_MS = 100;
    const uint32_t rtt_ms = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt / 1000;
    const std::lock_guard lock(video_rtcp_mutex());
    const pjmedia_rtcp_session* session = video_session_of(stream);
    return session && pj_msec_since(session->stat.rtcp.pli.last_sent) > LEAST_MS + rtt_ms;
}

/// Both sides hold back pictures that are asked for soon after the last one. A request may also get lost, or a part of
/// the answer. Until the next one packets help, as far as the peer still has them, where the service allows it.
void ask_for_packets_meanwhile(pjmedia_vid_stream* stream, std::span<const uint16_t> missing)
    PJ_UNDER(video_receiver_mutex)
{
    const auto& params = stream->info.codec_param.decoder_param;
    if (params.nack_if_pli_throttled && missing.size() <= params.max_nacks_throttled &&
        stream->info.tuning.strm_param.nack_enabled && is_picture_overdue(stream))
        ask_for_packets(stream, missing);
}

/// The place where the newest key frame begins of which something is there; 0 also when there is none.
uint16_t find_newest_key_frame(const pjmedia_vid_jbuf* jbuf)
{
    uint32_t found = 0;
    for (uint32_t start = 0; start < jbuf->size;) {
        const packet_group group = find_group(jbuf, start);
        if (group.is_key)
            found = start;
        start += group.lost_before + group.count;
    }
    return static_cast<uint16_t>(found);
}

/// The numbers of the packets that are worth asking for: the peer sends none again that is older than a key frame.
size_t list_missing(const pjmedia_vid_stream* stream, std::span<uint16_t> out) PJ_UNDER(video_receiver_mutex)
{
    const video_receiver* receiver = stream->receiver;
    const uint32_t min_age_ms =
        stream->info.tuning.vid_pkt_reorder_pct != 0 ? packet_reorder_buffer_get_target_delay(receiver->reordering) : 0;
    const pjmedia_vid_jbuf* jbuf = receiver->jbuf;
    const auto list_from = [&](uint16_t start) {
        return vid_jbuf_get_missing_seqs(jbuf, out.data(), out.size(), start, min_age_ms);
    };
    const size_t count = list_from(0);
    const uint16_t start = count > 0 ? find_newest_key_frame(jbuf) : uint16_t{0};
    return start > 0 ? list_from(start) : count;
}

void decode_frame_send_feedback(pjmedia_vid_stream* stream, const packet_group& group, bool is_discontinuous)
    PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    const pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    uint16_t seqs[PJMEDIA_RTCP_MAX_NACKS];
    const size_t count = list_missing(stream, seqs);
    const auto missing = std::span(seqs).first(std::min(count, std::size(seqs)));
    if (missing.empty() && !is_discontinuous) {
        const std::lock_guard lock(video_rtcp_mutex());
        if (stream->retxr)
            ko_rtcp_pkt_retxr_stop_feedback(stream->retxr);
        return;
    }
    // That wish doesn't name whom it is for, and in a group all would fulfil it.
    if (!missing.empty() && tuning.strm_param.npsi_enabled && video_uses_ltr(stream) && !stream->info.is_group_call) {
        send_rtcp_npsi(stream, receiver->references.last, missing);
        return;
    }
    if (tuning.strm_param.pli_enabled && (should_send_pli(stream, group, count) || is_discontinuous)) {
        if (ask_for_picture(stream)) {
            PJ_LOG(4, SENDER,
                   "decode_frame: request to send RTCP PLI, %zu video packet are missing in jb, first seq in "
                   "jb %d, last_processed_seq %d",
                   count, receiver->jbuf->head_seq, receiver->last_seq);
        } else if (!missing.empty()) {
            video_retransmit_rtcp(stream, false);
            ask_for_packets_meanwhile(stream, missing);
        }
        return;
    }
    if (tuning.strm_param.nack_enabled && !missing.empty())
        ask_for_packets(stream, missing);
}

void detect_all_ltrp(pjmedia_vid_stream* stream, const packet_group& group) PJ_UNDER(video_receiver_mutex)
{
    const bool uses = stream->info.codec_param.common_param.enable_all_ltrp && group.first && group.first->is_ltrp;
    if (!group.first || std::exchange(stream->receiver->references.peer_uses_all_ltrp, uses) == uses)
        return;
    PJ_LOG(3, SENDER, "Detected peer %s using all-ltrp", uses ? "started" : "stopped");
}

}  // namespace

int32_t video_find_key_frame(const pjmedia_vid_jbuf* jbuf)
{
    return find_frame(jbuf, [](const packet_group& group, uint32_t) { return is_whole(group) && group.is_key; });
}

uint32_t video_count_whole_frames(const pjmedia_vid_jbuf* jbuf)
{
    uint32_t count = 0;
    find_frame(jbuf, [&](const packet_group& group, uint32_t) {
        const bool is_next = is_whole(group) && group.lost_before == 0;
        count += is_next;
        return !is_next;
    });
    return count;
}

uint32_t video_find_picture(pjmedia_vid_stream* stream)
{
    constexpr uint32_t MOST_COVERAGE_MS = 999;
    video_receiver* receiver = stream->receiver;
    pjmedia_vid_jbuf* jbuf = receiver->jbuf;
    while (jbuf->size > 0) {
        const packet_group group = find_group(jbuf, 0);
        detect_all_ltrp(stream, group);
        if (receiver->layers.waits_for_key_frame && group.first && !group.is_key) {
            PJ_LOG(4, SENDER, "Skip frames until we detect a KF. Discard frame/packets %u", group.count);
            skip(receiver, group.lost_before + group.count);
            send_rtcp_pli(stream, false);
            continue;
        }
        const bool is_discontinuous =
            !group.is_key && receiver->has_decoded && jbuf->head_seq != static_cast<uint16_t>(receiver->last_seq + 1);
        const bool has_losses = group.lost_before + group.missing > 0;
        if (has_losses || is_discontinuous || coverage(jbuf, group) > MOST_COVERAGE_MS) {
            const int32_t offset = find_decodable(stream);
            if (offset > 0) {
                skip(receiver, static_cast<uint32_t>(offset));
                continue;
            }
        }
        decode_frame_send_feedback(stream, group, is_discontinuous);
        return group.is_complete && !has_losses && !is_discontinuous ? group.count : 0;
    }
    return 0;
}
