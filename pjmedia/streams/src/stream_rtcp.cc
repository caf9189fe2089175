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
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/transport_feedback_util.h>

// Gives streams their RTCP name and moves what the peer reports into statistics and bandwidth
// estimators. Round-trip times and losses come from the session's own reports unless a group
// call's server knows better. Flags and packet counts left in the session are taken and cleared,
// so each is acted on once.
void make_cname(char (&cname)[20])
{
    constexpr std::string_view SHAPE = "*****@ko******.org";
    // The subtraction leaves out the terminating zero, so 36 characters can be drawn.
    constexpr char CHARACTERS[] = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::ranges::transform(
        SHAPE, cname, [&](char each) { return each == '*' ? CHARACTERS[pj_rand() % (sizeof CHARACTERS - 1)] : each; });
}

pj_status_t copy_report(const void* packet, size_t length, uint8_t* buffer, size_t* size)
{
    if (length > *size)
        return PJ_ETOOSMALL;
    std::copy_n(static_cast<const uint8_t*>(packet), length, buffer);
    *size = length;
    return PJ_SUCCESS;
}

pjmedia_peer_times get_peer_times(const pjmedia_rtcp_session& session, ko_trov_mcs* server)
{
    // Negative times become 0 before the cast, which would turn them into huge ones.
    const auto usec = [](int32_t value) { return static_cast<uint32_t>(std::max(value, 0)); };
    const pjmedia_rtcp_stat& stat = session.stat;
    const running_stat& rtt = stat.rtt.normalised.total;
    const uint32_t jitter = usec(stat.rx.jitter.total.last);
    trov_e2e_stat way;
    // If the server does not know the peer, the session's own times serve. Jitter comes from the
    // session in both cases.
    if (server && ko_trov_sfu_get_e2e_stat(server, session.peer_ssrc, &way))
        return {usec(way.rtt.last), way.rtt_average, usec(way.rtt.max), jitter};
    return {usec(rtt.last), stat.rtt.average, usec(rtt.max), jitter};
}

void use_media_control_stats(ko_trov_mcs* server, uint32_t ssrc, bool approximates_loss, pjmedia_rtcp_stat* stat)
{
    trov_e2e_stat way;
    if (!server || !ko_trov_sfu_get_e2e_stat(server, ssrc, &way))
        return;
    // RTCP counts loss in 256ths in one byte: 0.5 becomes 128, and a full loss is held at 255.
    const auto to_fraction = [](float loss) { return static_cast<uint32_t>(std::min(loss * 256, 255.0f)); };
    stat->rtt.normalised.total = stat->rtt.raw.total = way.rtt;
    stat->rtt.average = way.rtt_average;
    stat->rtt.min_average = way.min_rtt_average;
    stat->tx.fraction_lost = to_fraction(way.tx_loss);
    stat->tx.fraction_lost_average = to_fraction(way.tx_loss_average);
    stat->rx.fraction_lost = to_fraction(way.rx_loss);
    const float peer_loss = approximates_loss ? way.peer_rx_loss_average : 0;
    // Two losses in a row overlap, so the product is taken off: 0.1 and 0.2 make 0.28, which
    // becomes 71. Without approximation the second is 0 and the first stands alone.
    stat->rx.fraction_lost_average = to_fraction(way.rx_loss_average + peer_loss - way.rx_loss_average * peer_loss);
}

bool read_estimate(rbwe* estimator, uint32_t most_kbps, uint32_t* bitrate)
{
    const uint32_t estimate = estimator ? bwe_get_estimate(estimator) : 0;
    // The output is left as it was when there is no estimate. Below, the limit is multiplied in 64
    // bits, since 5000000 kbit/s would overflow 32.
    if (estimate == 0 || estimate == RBWE_NO_ESTIMATE)
        return false;
    *bitrate = most_kbps ? static_cast<uint32_t>(std::min<uint64_t>(estimate, uint64_t{most_kbps} * 1000)) : estimate;
    return true;
}

void tell_receive_estimator(const stream_estimators& estimators, pjmedia_rtcp_session* session,
                            const pjmedia_peer_times& times, const char* log_name)
{
    // Passes on only a round trip that equals the highest so far, turned from microseconds into
    // milliseconds.
    if (times.last_rtt > 0 && times.last_rtt == times.max_rtt)
        bwe_update_rtt(estimators.receive, times.last_rtt / 1000);
    if (std::exchange(session->feedback.remb_reset, false)) {
        PJ_LOG(4, log_name, "Peer requesting to reset BWE timestamp");
        bwe_reset(estimators.receive);
    }
    if (std::exchange(session->feedback.sr, false))
        bwe_set_stream_offset(estimators.receive_stream, session->last_sr.lsr, session->last_sr.rtp_ts);
}

uint32_t take_transport_feedback(tfb_send_buffer* sent, pjmedia_rtcp_session* session,
                                 const stream_estimators& estimators, bool estimates_here)
{
    // The count is cleared even when there is no send buffer, so old feedback is not taken up
    // later.
    const uint32_t count = std::exchange(session->transport_feedback.packet_count, 0);
    if (!sent || count == 0)
        return 0;
    // Held to the end, so that the range found stays the same while it is read and until the base
    // moves.
    const pj_mutex_guard lock(sent->mutex);
    uint32_t first = 0, last = 0;
    if (tfb_get_feedbacks(sent, std::span(session->transport_feedback.packets).first(count), &first, &last) !=
        PJ_SUCCESS)
        return 0;
    pjmedia_rtcp_stats_from_tf(sent, first, last, &session->transport_feedback.stat);
    if (estimates_here)
        bwe_process_feedback_ring(sent, first, last, estimators.receive, estimators.receive_stream, estimators.send);
    // The base moves last, after statistics and estimators have read the range. When the lookup
    // fails, it stays.
    tfb_set_base_seq(sent, last);
    return count;
}
