/// RTCP as streams of sound and of pictures have it in common.

#include "stream_rtcp.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <utility>

#include <pj/log.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/transport_feedback_util.h>

void make_cname(char (&cname)[20])
{
    constexpr std::string_view SHAPE = "*****@ko******.org";
    constexpr char CHARACTERS[] = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::ranges::transform(
        SHAPE, cname, [&](char each) { return each == '*' ? CHARACTERS[pj_rand() % (sizeof CHARACTERS - 1)] : each; });
}

void tell_receive_estimator(const stream_estimators& estimators, pjmedia_rtcp_session* session,
                            const pjmedia_peer_times& times, const char* log_name)
{
    if (times.last_rtt > 0 && times.last_rtt == times.max_rtt)
        bwe_update_rtt(estimators.receive, times.last_rtt / 1000);
    if (std::exchange(session->feedback.remb_reset, false)) {
        PJ_LOG(4, log_name, "Peer requesting to reset BWE timestamp");
        bwe_reset(estimators.receive);
    }
    if (std::exchange(session->feedback.sr, false))
        bwe_set_stream_offset(estimators.receive_stream, session->lsr, session->last_sr_rtp_ts);
}

uint32_t take_transport_feedback(tfb_send_buffer* sent, pjmedia_rtcp_session* session,
                                 const stream_estimators& estimators, bool estimates_here)
{
    const uint32_t count = std::exchange(session->feedback_packet_count, 0);
    if (!sent || count == 0)
        return 0;
    const pj_mutex_guard lock(sent->mutex);
    uint32_t first = 0, last = 0;
    if (tfb_get_feedbacks(sent, std::span(session->feedback_packets).first(count), &first, &last) != PJ_SUCCESS)
        return 0;
    pjmedia_rtcp_stats_from_tf(sent, first, last, &session->feedback_stat);
    if (estimates_here)
        bwe_process_feedback_ring(sent, first, last, estimators.receive, estimators.receive_stream, estimators.send);
    tfb_set_base_seq(sent, last);
    return count;
}
