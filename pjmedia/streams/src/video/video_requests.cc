/// What a stream asks of its peer when pictures are lost.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/vid_codec.h>

#include "video/video_formats.h"
#include "video/video_stream.h"

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;
// Both bits are asked for together. The builder in video_rtcp.cc tests for either one and adds at
// most one report.
constexpr uint32_t REPORT = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_RR;

/// Milliseconds between two key frames that were asked for.
uint32_t usual_throttle_ms(const pjmedia_vid_stream* stream)
{
    constexpr uint32_t H26X_MS = 1000, VPX_MS = 400;
    // Without a sender the receiver is read, so the stream must have one of the two. `dec_fmt_id`
    // is atomic, which lets this run without the receiver's mutex.
    const uint32_t pt = stream->sender ? stream->sender->pt.load() : video_pt_of_format(stream->receiver->dec_fmt_id);
    return pt == PJMEDIA_PT_H264 || pt == PJMEDIA_PT_H265 ? H26X_MS : VPX_MS;
}

// The first rule that applies wins: the fixed second for several peers, then the configured or
// usual time, then a time scaled from the round trip.
uint32_t get_key_frame_throttle_threshold(const pjmedia_vid_stream* stream)
{
    constexpr uint32_t GROUP_MS = 1000, LEAST_MS = 100;
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    const uint32_t fixed = params.pli_throttle_time_ms;
    if (stream->peer_count > 1 && !params.gcall_use_pli_timer)
        return GROUP_MS;
    if (!params.rtt_based_pli_timer)
        return fixed ? fixed : usual_throttle_ms(stream);
    // The round trip is divided by 1000 to get milliseconds. With a multiplier of 1.5, a
    // `last_rtt` of 80000 gives 80 ms and a threshold of 120 ms; with a multiplier of 1 the 80 ms
    // are raised to 100.
    const uint32_t rtt_ms = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt / 1000;
    const uint32_t by_rtt =
        std::max(LEAST_MS, static_cast<uint32_t>(static_cast<float>(rtt_ms) * params.pli_rtt_multiplier));
    // Here the configured time is only an upper limit, and it counts only above 100 ms. If the
    // round trip gives 450, a setting of 300 yields 300, while a setting of 50 is ignored and 450
    // stays.
    return fixed > LEAST_MS && fixed < by_rtt ? fixed : by_rtt;
}

// A moment and how long after it the next request has to wait. A `reference` of 0 means that it
// has not happened yet, so nothing has to wait.
struct throttle {
    pj_timestamp reference;
    uint32_t msec = 0;
};

// The two kinds for sent requests need only the session, so a stream that just receives can use
// them. The other kinds read the sender's key frame times and must not be asked for without a
// sender.
throttle find_throttle(const pjmedia_vid_stream* stream, const pjmedia_rtcp_session& session, video_throttle type)
{
    constexpr uint32_t FIR_SENT_MS = 400;  // it may be lost, and nothing is seen until one arrives
    const video_sender* sender = stream->sender;
    const uint32_t threshold = get_key_frame_throttle_threshold(stream);
    const uint32_t for_response = stream->info.tuning.strm_param.pli_resp_throttle_time_ms;
    switch (type) {
        case VIDEO_THROTTLE_FIR_SENT:
            return {session.stat.rtcp.fir.last_sent, FIR_SENT_MS};
        case VIDEO_THROTTLE_FIR_RECEIVED:
            return {{.u64 = sender->key_frames.fir_answered}, usual_throttle_ms(stream)};
        case VIDEO_THROTTLE_PLI_SENT:
            return {session.stat.rtcp.pli.last_sent, threshold};
        case VIDEO_THROTTLE_PLI_RECEIVED:
            return {{.u64 = sender->key_frames.sent}, for_response ? for_response : threshold};
        default:
            return {{.u64 = sender->key_frames.requested}, threshold};
    }
}

// Called after a message went out, once the sending code has released the RTCP lock; the session
// may be gone by then. A picture request also moves the PLI time, so that PLI and RPSI share one
// throttle and don't follow each other too closely.
void count(pjmedia_vid_stream* stream, pjmedia_rtcp_count pjmedia_rtcp_packet_stat::*kind, bool is_picture_request)
{
    const std::lock_guard lock(video_rtcp_mutex());
    pjmedia_rtcp_session* session = video_session_of(stream);
    if (!session)
        return;
    pjmedia_rtcp_count& counted = session->stat.rtcp.*kind;
    counted.sent++;
    counted.last_sent = pj_now();
    if (is_picture_request)
        session->stat.rtcp.pli.last_sent = counted.last_sent;
}

}  // namespace

bool should_throttle_key_frame(pjmedia_vid_stream* stream, video_throttle type)
{
    const std::lock_guard lock(video_rtcp_mutex());
    const pjmedia_rtcp_session* session = video_session_of(stream);
    if (!session) {
        PJ_LOG(3, SENDER, "should_throttle_key_frame: no RTCP session associated with this stream");
        // Without a session nothing could be sent, so callers are told to hold back.
        return true;
    }
    const throttle found = find_throttle(stream, *session, type);
    // With a threshold of 400, a request sent 150 ms ago still blocks the next one, and one sent
    // 400 ms ago no longer does.
    return found.reference.u64 && pj_msec_since(found.reference) < found.msec;
}

bool send_rtcp_pli(pjmedia_vid_stream* stream, bool force)
{
    // `force` skips only the throttle; without a peer nothing is sent in either case.
    if (video_peer_count(stream) == 0 || (!force && should_throttle_key_frame(stream, VIDEO_THROTTLE_PLI_SENT)))
        return false;
    const uint32_t flags = PJMEDIA_RTCP_PLI | (stream->info.is_sfu ? 0 : REPORT);
    if (const pj_status_t status = vid_stream_send_rtcp(stream, {.flags = flags})) {
        PJ_PERROR(3, SENDER, status, "Error sending RTCP");
        return false;
    }
    PJ_LOG(3, SENDER, "sending RTCP PLI");
    // Counting starts the throttle, so it comes after the send succeeded. After a failure the next
    // call may try again at once.
    count(stream, &pjmedia_rtcp_packet_stat::pli, true);
    vid_stream_log_stream_event_now(stream, VIDEO_TS_PLI_SENT);
    return true;
}

bool send_rtcp_fir(pjmedia_vid_stream* stream)
{
    if (video_peer_count(stream) == 0 || should_throttle_key_frame(stream, VIDEO_THROTTLE_FIR_SENT))
        return false;
    {
        // The number has to rise before the message is built from the session. The block ends
        // before sending because `vid_stream_send_rtcp` takes the same lock.
        const std::lock_guard lock(video_rtcp_mutex());
        if (pjmedia_rtcp_session* session = video_session_of(stream))
            session->stat.rtcp.fir_seq++;
    }
    if (const pj_status_t status = vid_stream_send_rtcp(stream, {.flags = REPORT | PJMEDIA_RTCP_FIR})) {
        PJ_PERROR(3, SENDER, status, "Error sending RTCP");
        return false;
    }
    PJ_LOG(4, SENDER, "sending RTCP FIR");
    // A FIR runs on its own clock and leaves the PLI time alone, so it doesn't delay a PLI.
    count(stream, &pjmedia_rtcp_packet_stat::fir, false);
    vid_stream_log_stream_event_now(stream, VIDEO_TS_PLI_SENT);
    return true;
}

pj_status_t send_rtcp_rpsi(pjmedia_vid_stream* stream, const video_ltr& reference)
{
    if (video_peer_count(stream) == 0)
        return PJ_EINVALIDOP;
    if (should_throttle_key_frame(stream, VIDEO_THROTTLE_PLI_SENT))
        return PJ_EBUSY;
    // The codec gets a pointer to the id, so it works on a copy and the caller's reference stays
    // as it was. The message names what the codec left there; a picture it can't hold is not asked
    // for, since the peer would build on something that is missing here.
    video_ltr held = reference;
    const auto hold = stream->codec->op->hold_ltr_frame;
    if (!hold || hold(stream->codec, held.index, &held.rtp_id) != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "send_rtcp_rpsi: Trying to send RPSI but LTR with index %u/RTP seq ID %u not in pool",
               reference.index, reference.rtp_id);
        return PJ_ENOTFOUND;
    }
    if (const pj_status_t status =
            vid_stream_send_rtcp(stream, {.flags = REPORT | PJMEDIA_RTCP_RPSI, .reference = held}))
        return status;
    PJ_LOG(3, SENDER, "sending RTCP RPSI for index %u/LTR RTP Seq ID(isValid: 1) %u", held.index, held.rtp_id);
    count(stream, &pjmedia_rtcp_packet_stat::rpsi, true);
    // From now on a picture is awaited. The field belongs to the receiver's mutex, which is not
    // taken here, so the caller must hold it.
    stream->receiver->references.requested_at = pj_now();
    vid_stream_log_stream_event_now(stream, VIDEO_TS_RPSI_SENT);
    return PJ_SUCCESS;
}

pj_status_t send_rtcp_npsi(pjmedia_vid_stream* stream, const video_ltr& reference, std::span<const uint16_t> missing)
{
    constexpr uint32_t UNKNOWN_RTT_MS = 10000;
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    const pjmedia_peer_times times = pjmedia_vid_stream_get_peer_times(stream, 0);
    const uint32_t rtt_ms = (params.npsi_use_ema_rtt ? times.average_rtt : times.last_rtt) / 1000;
    video_ltr held = reference;
    const auto hold = stream->codec->op->hold_ltr_frame;
    // Unlike an RPSI, this message also goes out when no reference can be held; it then carries
    // `VIDEO_NO_LTR` and an id of 0.
    held.is_set = held.is_set && hold && hold(stream->codec, held.index, &held.rtp_id) == PJ_SUCCESS;
    {
        const std::lock_guard lock(video_rtcp_mutex());
        pjmedia_rtcp_session* session = video_session_of(stream);
        if (!session)
            return PJ_EINVALIDOP;
        pjmedia_rtcp_packet_stat& stat = session->stat.rtcp;
        pjmedia_rtcp_npsi& npsi = stat.last_npsi_sent;
        // The same first missing packet means that the same loss is being told again, which has
        // its own upper limit for the interval.
        const bool is_same = npsi.nacks.count > 0 && !missing.empty() && npsi.nacks.seq[0] == missing[0];
        const uint32_t most = is_same ? params.max_npsi_timer_ms : params.max_npsi_timer_ms_newpkt;
        // An unknown round trip counts as 10 s, so that normally the upper limit decides. With a
        // multiplier of 1.5, a limit of 200 and a least time of 50, a round trip of 60 ms gives 90
        // ms, and an unknown one gives 200. The least time is applied last and wins over both.
        const auto by_rtt =
            static_cast<uint32_t>(static_cast<float>(rtt_ms ? rtt_ms : UNKNOWN_RTT_MS) * params.npsi_rtt_mult);
        const pj_timestamp now = pj_now();
        if (stat.npsi.last_sent.u64 &&
            pj_elapsed_msec(&stat.npsi.last_sent, &now) < std::max(std::min(most, by_rtt), params.min_npsi_timer_ms))
            return PJ_EBUSY;
        // The builder gets only the session, so the contents must be stored there before sending.
        // Time and counter are set under the same lock, which means that a failed send also uses
        // up the interval.
        stat.npsi.last_sent = now;
        stat.npsi.sent++;
        npsi.seq++;
        npsi.ltr_index = held.is_set ? held.index : VIDEO_NO_LTR;
        npsi.ltr_rtp_seq = held.is_set ? held.rtp_id : 0;
        // Numbers beyond `PJMEDIA_RTCP_MAX_NACKS` are dropped from the end.
        npsi.nacks.count = static_cast<uint32_t>(std::min<size_t>(missing.size(), PJMEDIA_RTCP_MAX_NACKS));
        std::copy_n(missing.begin(), npsi.nacks.count, npsi.nacks.seq);
    }
    if (const pj_status_t status =
            vid_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_NPSI | (params.compound_npsi ? REPORT : 0)})) {
        PJ_LOG(2, SENDER, "Error sending RTCP NPSI");
        return status;
    }
    return PJ_SUCCESS;
}

// `missing` must hold at least one number, since its ends are read below, and must fit into the
// session's list. The receiver's counters and loss helper are used, so the caller holds the
// receiver's mutex.
void video_send_nack(pjmedia_vid_stream* stream, std::span<const uint16_t> missing)
{
    video_receiver* receiver = stream->receiver;
    const pjmedia_vid_stream_info& info = stream->info;
    const uint32_t estimate = info.receive_bwe ? bwe_get_estimate(info.receive_bwe) : 0;
    // Losses mostly come with a new one, and without an own camera nothing else goes out for up to a second.
    bool tells_estimate = estimate != 0 && estimate != RBWE_NO_ESTIMATE && !info.is_sfu && !info.hbh_nack &&
                          !info.tuning.run_bwe_on_sender_side;
    if (stream->info.tuning.fast_rr_params.send_fast_rr_on_nack)
        video_stream_publish(stream, PJMEDIA_EVENT_SEND_FAST_RR);
    {
        const std::lock_guard lock(video_rtcp_mutex());
        pjmedia_rtcp_session* session = video_session_of(stream);
        if (!session)
            return;
        pjmedia_rtcp_nack_list& list = session->stat.rtcp.last_nack_sent;
        list.count = static_cast<uint32_t>(missing.size());
        std::ranges::copy(missing, list.seq);
        tells_estimate = tells_estimate && video_sends_remb(stream);
    }
    video_rtcp_request request = {.flags = PJMEDIA_RTCP_NACK, .nacks = missing};
    if (tells_estimate)
        request.flags |= PJMEDIA_RTCP_REMB;
    if (vid_stream_send_rtcp(stream, request) != PJ_SUCCESS)
        return;
    // The PLI time stays as it is: asking for packets must not delay asking for a picture.
    count(stream, &pjmedia_rtcp_packet_stat::nack, false);
    receiver->stat.nacks_sent++;
    // Messages and packets are counted apart: one NACK for three packets adds 1 above and 3 here.
    receiver->stat.packets_asked_for += static_cast<uint32_t>(missing.size());
    // Only the two ends are handed over, so the list has to run in sequence order.
    plrh_add_nacks(receiver->losses, missing.front(), missing.back(), pj_now());
    vid_stream_log_stream_event_now(stream, VIDEO_TS_NACK_SENT);
    PJ_LOG(4, SENDER, "decode_frame: request to send RTCP NACK, %zu video packet are missing in jb", missing.size());
}
