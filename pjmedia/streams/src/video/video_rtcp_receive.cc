/// RTCP of video streams: what comes from a peer. Whatever is for the own stream is told as an event.

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/sender_bwe.h>

#include "stream_rtcp.h"
#include "video/video_stream.h"

namespace {

// Takes each RTCP packet that a peer sends for a video stream, lets the parser store it in the
// session, and hands what was found to the rest of the program. Control enters at
// vid_stream_on_rx_rtcp, which holds the receiver's lock and the RTCP lock while it parses once
// and then runs the take functions. The parser leaves flags and values in the session, and helpers
// clear flags such as pli or npsi as they read them, so that one request isn't answered twice.
// Events are published with both locks held, but the reply to a congestion control request waits
// until they are free.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

// True only if the filter exists and the feature's bit is on. Otherwise the request counts as new
// without the filter being asked.
bool is_duplicate(pjmedia_vid_stream* stream, retxr_kind kind, uint32_t feature, uint32_t seq)
{
    return stream->retxr && (stream->retxr->config.enabled_bitmask & feature) &&
           ko_rtcp_pkt_retxr_is_dup(stream->retxr, kind, seq);
}

void take_report(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint8_t REPORT_ONLY = 1;
    constexpr uint32_t RTT_STEP_US = 25000;
    if (!std::exchange(session->feedback.report, false))
        return;
    // The loss is a fraction of 256, so 64 is logged as 64 * 100 / 256 = 25 percent.
    vid_stream_log_ts_value(stream, VIDEO_TS_PEER_PLR,
                            static_cast<int32_t>(session->stat.tx.fraction_lost * 100 / 256));
    const auto rtt = static_cast<uint32_t>(std::max(session->stat.rtt.normalised.total.last, 0));
    // Rounds down to steps of 25: 130000 / 25000 = 5, logged as 125. A negative round trip has
    // become 0 above, before the cast to unsigned could make it huge.
    vid_stream_log_ts_value(stream, VIDEO_TS_PEER_RTT, static_cast<int32_t>(rtt / RTT_STEP_US * 25));
    // The exchange runs only when early_rtt_computation is on. It lets one reply through, then
    // none until told.report is cleared.
    if (!stream->info.tuning.early_rtt_computation || std::exchange(stream->receiver->told.report, true))
        return;
    PJ_LOG(4, SENDER, "Sending RTCP in response to first incoming RTCP SR/RR");
    video_stream_publish<PJMEDIA_EVENT_SEND_RTCP>(stream, REPORT_ONLY);
}

void take_picture_requests(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session)
{
    pjmedia_rtcp_feedback& feedback = session->feedback;
    // The flag is cleared even if the request turns out to be a duplicate, so a dropped one can't
    // come back with the next packet.
    if (std::exchange(feedback.pli, false)) {
        if (is_duplicate(stream, RETXR_PLI, PJMEDIA_RTCP_PLI_HAS_SEQ, feedback.pli_seq))
            PJ_LOG(3, SENDER, "Dropping PLI because seq %u is a dupe", feedback.pli_seq);
        else
            video_stream_publish<PJMEDIA_EVENT_KEYFRAME_REQUESTED>(
                stream, {.reason = PJMEDIA_VID_KEY_FRAME_LOSS, .throttle_type = VIDEO_THROTTLE_PLI_RECEIVED});
    }
    if (std::exchange(feedback.rpsi, false))
        video_stream_publish<PJMEDIA_EVENT_LTR_REQUESTED>(
            stream, {.ltr_index = feedback.rpsi_ltr_index, .ltr_rtp_id = feedback.rpsi_rtp_seq});
    if (std::exchange(feedback.fir, false))
        video_stream_publish<PJMEDIA_EVENT_KEYFRAME_REQUESTED>(
            stream, {.reason = PJMEDIA_VID_KEY_FRAME_FIR, .throttle_type = VIDEO_THROTTLE_FIR_RECEIVED});
}

uint32_t last_rtt_us(const pjmedia_vid_stream* stream)
{
    return pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt;
}

void take_npsi(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session)
{
    if (!std::exchange(session->feedback.npsi, false))
        return;
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    const pjmedia_rtcp_npsi& npsi = session->stat.rtcp.last_npsi_received;
    session->stat.rtcp.npsi_without_nack += npsi.nacks.count == 0;
    const pjmedia_peer_times times = pjmedia_vid_stream_get_peer_times(stream, 0);
    const uint32_t rtt = params.npsi_use_ema_rtt ? times.average_rtt : times.last_rtt;
    // rtt / 1000 is a whole-number division made before the multiplier: 45900 with a multiplier of
    // 1.5 gives 45 * 1.5, cut to 67. The count is capped here, and copy_n below uses the capped
    // one.
    pjmedia_event_npsi event = {
        .count = static_cast<uint16_t>(std::min<uint32_t>(npsi.nacks.count, PJMEDIA_MAX_NACKED_PACKETS)),
        .ltr_index = npsi.ltr_index,
        .ltr_rtp_id = npsi.ltr_rtp_seq,
        .npsi_id = npsi.seq,
        .timer_ms = static_cast<int32_t>(static_cast<float>(rtt / 1000) * params.npsi_rtt_mult_sender)};
    std::copy_n(npsi.nacks.seq, event.count, event.seq);
    video_stream_publish<PJMEDIA_EVENT_NPSI_RECEIVED>(stream, event);
}

void take_nacks(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session)
{
    constexpr uint32_t RTT_US_PER_MS = 768;  // three quarters of a round trip
    pjmedia_rtcp_packet_stat& stat = session->stat.rtcp;
    // Taking the count and leaving 0 marks the list as handled. The numbers in seq stay and are
    // copied below.
    const uint32_t count = std::exchange(stat.last_nack_received.count, 0);
    if (count == 0)
        return;
    if (is_duplicate(stream, RETXR_NACK, PJMEDIA_RTCP_NACK_HAS_SEQ, stat.last_nack_received_seq)) {
        PJ_LOG(3, SENDER, "Dropping NACK with seq_num %u as duplicate", stat.last_nack_received_seq);
        return;
    }
    stat.nack.received++;
    stat.nack.last_received = pj_now();
    // The clamp keeps the interval between 1 and 65535: a last round trip of 0 gives 1, and 100000
    // gives 100000 / 768 = 130.
    const uint32_t window = std::clamp<uint32_t>(last_rtt_us(stream) / RTT_US_PER_MS, 1, UINT16_MAX);
    pjmedia_event_nack nack = {.count = static_cast<uint16_t>(std::min<uint32_t>(count, PJMEDIA_MAX_NACKED_PACKETS)),
                               .min_interval_ms = static_cast<int32_t>(window),
                               .media_ssrc = session->sender->ssrc};
    std::copy_n(stat.last_nack_received.seq, nack.count, nack.seq);
    video_stream_publish<PJMEDIA_EVENT_NACK_RECEIVED>(stream, nack);
}

void take_peer_state(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session) PJ_UNDER(video_receiver_mutex)
{
    if (std::exchange(session->feedback.video_pause, false)) {
        uint32_t& count = stream->receiver->stat.peer_vid_pause_count;
        // Keeps the highest count seen, so a late packet with a smaller one can't lower it.
        count = std::max<uint32_t>(count, session->feedback.video_pause_state);
        PJ_LOG(3, SENDER, "Received VP AFB from peer with num vid pause %u", session->feedback.video_pause_state);
        video_stream_publish<PJMEDIA_EVENT_PEER_VIDEO_PAUSED>(stream, 1);
    }
    if (!session->feedback.peer_freeze_state.is_set)
        return;
    const int32_t state = pjmedia_rtcp_get_peer_freeze_state(session);
    if (state <= 0 || stream->info.tuning.strm_param.freeze_msg_settings.min_msg_interval_ms == 0)
        return;
    PJ_LOG(4, SENDER, "Freeze_state %d", state);
    if (stream->info.tuning.enable_process_afb_async)
        video_stream_publish<PJMEDIA_EVENT_AFB_RECEIVED>(stream, {.kind = 1, .value = state});
    else
        sender_bwe_on_freeze_msg(stream->info.video_bwe, true);
}

/// The peer tells how much it receives, and may want to know the same.
void take_congestion_control(pjmedia_rtcp_session* session, bool* is_asked, uint16_t* seq)
{
    // Leaves is_asked and seq alone when the packet had no such feedback, so the caller must set
    // them first.
    pjmedia_rtcp_feedback& feedback = session->feedback;
    if (!std::exchange(feedback.cc, false))
        return;
    *is_asked = feedback.cc_flags & PJMEDIA_RTCP_CC_REQUEST;
    *seq = feedback.cc_seq;
    session->stat.peer.rx_bitrate = feedback.cc_peer_rx_bitrate;
    rtcp_ema_filter_update(&session->stat.peer.rx_bitrate_filter, static_cast<float>(feedback.cc_peer_rx_bitrate));
}

}  // namespace

// Returns size on every path, so the caller can't tell an ignored packet from a handled one.
size_t vid_stream_on_rx_rtcp(void* user_data, uint8_t* packet, size_t size, bool, uint32_t)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(user_data);
    if (stream->destroying) {
        PJ_LOG(3, SENDER, "on_rx_rtcp: ignored packet, video stream is destroying");
        return size;
    }
    bool is_asked = false;
    uint16_t seq = 0;
    {
        // The receiver's lock comes before the RTCP lock. Code that needs both must keep this
        // order or risk a deadlock.
        const pj_mutex_guard receiver(stream->receiver->mutex());
        const std::lock_guard lock(video_rtcp_mutex());
        pjmedia_rtcp_session* session = video_session_of(stream);
        if (!session)
            return size;
        pjmedia_rtcp_set_last_rtp_time(session, pj_gettimeofday_usec());
        // Must come before the take functions, which work on what the parser left in the session.
        pjmedia_rtcp_parse_compound(session, packet, size, stream->info.tuning.run_bwe_on_sender_side, true,
                                    stream->info.tuning.strm_param.rtcp_pkt_retxr_config.enabled_bitmask);
        take_report(stream, session);
        take_picture_requests(stream, session);
        take_peer_state(stream, session);
        take_npsi(stream, session);
        const stream_estimators estimators = {.receive = stream->info.receive_bwe,
                                              .receive_stream = stream->receiver->bwe_stream,
                                              .send = stream->info.video_bwe};
        if (take_transport_feedback(stream->tfb_sent, session, estimators, stream->info.tuning.run_bwe_on_sender_side))
            video_stream_publish(stream, PJMEDIA_EVENT_TRANSPORT_FEEDBACK);
        tell_receive_estimator(estimators, session, pjmedia_vid_stream_get_peer_times(stream, 0), SENDER);
        take_nacks(stream, session);
        take_congestion_control(session, &is_asked, &seq);
    }
    // Only the flag and the number are carried out of the locked block, because the answer is sent
    // with both locks free.
    if (is_asked)
        vid_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_CC, .cc_seq = seq});
    return size;
}
