/// RTCP of audio streams: what is told to the peers, and what comes from them.

#include <algorithm>
#include <utility>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/transport_feedback_util.h>

#include "audio_stream.h"
#include "rtcp_datagrams.h"
#include "stream_rtcp.h"

namespace {

// Builds the RTCP that a stream owes its peers and acts on what they send. To send, a caller names
// the parts by flags; audio_stream_send_rtcp builds them under the RTCP mutex and sends them after
// letting it go, and send() takes it again for its counts. What arrives is parsed into the first
// peer's session, and then estimators are told and events published. Bandwidth estimates leave
// either as REMB or in a header extension of media packets, as stream_update_bwe_feedback decides.
// Where both locks are held, the receiver's mutex is taken before the RTCP mutex.
constexpr char const* SENDER = AUDIO_STREAM_SENDER;
// build() treats the two flags alike: either one asks for a report.
constexpr uint32_t REPORT = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_RR;

/// The estimate of what comes from a peer, when there is one.
bool find_estimate(const pjmedia_stream* stream, const audio_rtcp_peer& peer, uint32_t* bitrate)
{
    // A stream with a receiver has one estimator for everything it hears. Without a receiver, each
    // peer brings its own.
    return read_estimate(stream->receiver ? stream->info.receive_bwe : peer.receive_bwe,
                         stream->info.tuning.rx_throttled_kbps, bitrate);
}

// Only refreshes the numbers that a report is about to carry. Unlike take_estimates, it neither
// runs the estimators nor notes whether a value fell.
void refresh_estimates(pjmedia_stream* stream) PJ_UNDER(audio_rtcp_mutex())
{
    for (audio_rtcp_peer& peer : std::span(stream->peers).first(stream->peer_count))
        find_estimate(stream, peer, &peer.session->local_estimate);
}

void add_report(std::span<pjmedia_rtcp_session* const> sessions, rtcp_datagrams* out)
{
    out->add("report", [&](uint8_t* buffer, size_t* size) {
        const void* packet = nullptr;
        size_t length = 0;
        pj_status_t status = PJ_SUCCESS;
        // Several sessions share one report, for which the builder gets the sessions alone. A
        // single session gets its estimate and receive rate passed along. The list must not be
        // empty, as the first entry is read without a test.
        if (sessions.size() > 1) {
            status = pjmedia_rtcp_build_rtcp_report_multi(sessions.data(), sessions.size(), &packet, &length);
        } else {
            const pjmedia_rtcp_report_values values = {.estimate = sessions[0]->local_estimate,
                                                       .rx_bitrate = pjmedia_rtcp_get_rx_bitrate(sessions[0])};
            status = pjmedia_rtcp_build_rtcp_report(sessions[0], &values, &packet, &length);
        }
        // The builder yields a pointer to a packet of its own, so the bytes are copied into the
        // datagram's buffer.
        return status == PJ_SUCCESS ? copy_report(packet, length, buffer, size) : status;
    });
}

void add_remb(std::span<pjmedia_rtcp_session* const> sessions, rtcp_datagrams* out)
{
    out->add("REMB", [&](uint8_t* buffer, size_t* size) {
        return sessions.size() > 1
                   ? pjmedia_rtcp_build_rtcp_fb_remb(sessions.data(), sessions.size(), buffer, size)
                   : pjmedia_rtcp_build_rtcp_remb(sessions[0], buffer, size, sessions[0]->local_estimate);
    });
}

/// The video's own estimate. Its owner may be waiting for this thread: then it goes out another time.
void add_video_stat(pjmedia_rtcp_session* session, rtcp_datagrams* out)
{
    if (!ko_system_context_try_lock_stream_mutex())
        return;
    pjmedia_rtcp_peer_feedback feedback;
    feedback.sender_bwe.is_set = ko_system_context_get_video_encoder_value(&feedback.sender_bwe.value) == PJ_SUCCESS;
    // The value has been copied out, so the other side's mutex is free again before any packet is
    // built.
    ko_system_context_unlock_stream_mutex();
    if (feedback.sender_bwe.is_set)
        out->add("PRST_AFB", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_afb_prst(session, buffer, size, &feedback);
        });
}

void add_nacks(const pjmedia_stream* stream, pjmedia_rtcp_session* session, const audio_nack_list& nacks,
               rtcp_datagrams* out)
{
    out->add("NACK", [&](uint8_t* buffer, size_t* size) {
        const pj_status_t status =
            pjmedia_rtcp_build_rtcp_nack(session, buffer, size, std::span(nacks.seq).first(nacks.count));
        // The hop-by-hop header can only be prepared on a finished packet, as it needs the size
        // that the builder stored.
        return status == PJ_SUCCESS && stream->info.hbh_nack ? hbh_srtp_prepare_rtcp_header(buffer, *size) : status;
    });
}

void build(pjmedia_stream* stream, const audio_rtcp_request& request, rtcp_datagrams* out) PJ_UNDER(audio_rtcp_mutex())
{
    // The builders handed to out->add() refer to locals such as this array, so add() has to run
    // them before it returns. The caller has checked that there is a peer, because most parts are
    // built from the first session.
    pjmedia_rtcp_session* sessions[AUDIO_MAX_RTCP_SESSIONS];
    for (size_t i = 0; i < stream->peer_count; i++)
        sessions[i] = stream->peers[i].session;
    const std::span<pjmedia_rtcp_session* const> all(sessions, stream->peer_count);
    const uint32_t flags = request.flags;

    // REMB on its own skips the refresh: stream_update_bwe_feedback, which asks for it, has just
    // taken the estimates over. A report, or REMB together with other parts, still needs fresh
    // numbers.
    if ((flags & (REPORT | PJMEDIA_RTCP_REMB)) && flags != PJMEDIA_RTCP_REMB &&
        !stream->info.tuning.run_bwe_on_sender_side)
        refresh_estimates(stream);
    if ((flags & REPORT) && !stream->info.is_sfu)
        add_report(all, out);
    if (flags & PJMEDIA_RTCP_SDES)
        out->add("SDES", [&](uint8_t* buffer, size_t* size) {
            pjmedia_rtcp_sdes description;
            description.cname = pj_str_of(stream->cname);
            return pjmedia_rtcp_build_rtcp_sdes(sessions[0], buffer, size, &description);
        });
    if (flags & PJMEDIA_RTCP_REMB)
        add_remb(all, out);
    if (flags & PJMEDIA_RTCP_PEER_FEEDBACK)
        add_video_stat(sessions[0], out);
    if (flags & PJMEDIA_RTCP_PEER_QUALITY)
        out->add("AQS_AFB", [&](uint8_t* buffer, size_t* size) {
            pjmedia_rtcp_peer_feedback feedback;
            feedback.aqs = {.is_set = true, .value = request.aqs};
            return pjmedia_rtcp_build_rtcp_afb_prst(sessions[0], buffer, size, &feedback);
        });
    // The flag alone isn't enough: without a list nothing is added. Transport feedback below
    // likewise needs its receive state.
    if ((flags & PJMEDIA_RTCP_NACK) && request.nacks)
        add_nacks(stream, sessions[0], *request.nacks, out);
    if (tfb_receive_state* tfb = stream->tfb_received; tfb && (flags & PJMEDIA_RTCP_TRANSPORT_FEEDBACK))
        out->add("TF", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_tf(sessions[0], buffer, size, tfb);
        });
    if (flags & PJMEDIA_RTCP_BYE)
        out->add("BYE", [&](uint8_t* buffer, size_t* size) {
            // Without a reason the builder gets a null pointer, not an empty text.
            const pj_str_t reason = pj_str_of(request.bye_reason ? request.bye_reason : "");
            return pjmedia_rtcp_build_rtcp_bye(sessions[0], buffer, size, request.bye_reason ? &reason : nullptr);
        });
}

// ---- what the peers may send ----

/// Takes over the estimates. True when one fell.
bool take_estimates(pjmedia_stream* stream, bool* has_estimate) PJ_UNDER(audio_rtcp_mutex())
{
    // One falling estimate is enough, even when those of other peers rise. `has_estimate` is only
    // ever set here, so the caller has to clear it first.
    bool has_fallen = false;
    for (audio_rtcp_peer& peer : std::span(stream->peers).first(stream->peer_count)) {
        bwe_process(peer.receive_bwe);
        uint32_t estimate = 0;
        // A peer without a new estimate keeps the one he had.
        if (!find_estimate(stream, peer, &estimate))
            continue;
        // The comparison has to come before the old value is overwritten: from 50000 to 40000 is a
        // fall, and the next call with 40000 isn't one any more.
        has_fallen |= estimate < peer.session->local_estimate;
        peer.session->local_estimate = estimate;
        *has_estimate = true;
    }
    return has_fallen;
}

/// What falls is told at once, what rises once a second, and not right after a report that told it too.
bool is_remb_due(pjmedia_stream* stream, bool has_fallen, bool has_estimate) PJ_UNDER(audio_rtcp_mutex())
{
    // Elapsed times are compared in whole milliseconds, so 999 and 499 make REMB due from 1000 ms
    // after the last one and from 500 ms after the last report.
    constexpr uint32_t INTERVAL_MS = 999, SINCE_REPORT_MS = 499;
    audio_reporting& reporting = stream->sender->reporting;
    const pj_timestamp now = pj_now();
    if (has_fallen)
        return true;
    if (pj_elapsed_msec(&reporting.last_remb, &now) <= INTERVAL_MS || !has_estimate)
        return false;
    const pj_timestamp& last_report = stream->peers[0].session->stat.rtcp.reports.last_sent;
    if (pj_elapsed_msec(&last_report, &now) > SINCE_REPORT_MS)
        return true;
    // The report counts as a REMB, so the second starts at it. If it went out 300 ms ago, a rise
    // is told at the earliest 700 ms from now.
    reporting.last_remb = last_report;
    return false;
}

// ---- from the peers ----

void ask_to_answer_report(pjmedia_stream* stream, pjmedia_rtcp_session* session) PJ_UNDER(audio_receiver_mutex)
{
    constexpr uint8_t REPORT_ONLY = 1;
    // The order of the tests matters. The session's flag is cleared in any case, so a report is
    // considered once. told.report is set last, so the stream's single answer isn't used up while
    // there was no report or the setting is off.
    if (!std::exchange(session->feedback.report, false) || !stream->info.tuning.early_rtt_computation ||
        std::exchange(stream->receiver->told.report, true))
        return;
    PJ_LOG(4, SENDER, "Sending RTCP in response to first incoming RTCP SR/RR");
    audio_stream_publish<PJMEDIA_EVENT_SEND_RTCP>(stream, REPORT_ONLY);
}

void pass_nacks_on(pjmedia_stream* stream, pjmedia_rtcp_session* session)
{
    pjmedia_rtcp_nack_list& list = session->stat.rtcp.last_nack_received;
    if (list.count == 0 || !stream->info.tuning.nack.is_on)
        return;
    pjmedia_event_nack nack = {.count = static_cast<uint16_t>(list.count), .media_ssrc = session->sender->ssrc};
    std::copy_n(list.seq, list.count, nack.seq);
    // The list is emptied once the event has its copy. Otherwise the next RTCP packet without a
    // NACK would publish the same list again.
    list.count = 0;
    session->stat.rtcp.nack.received++;
    audio_stream_publish<PJMEDIA_EVENT_NACK_RECEIVED>(stream, nack);
}

pj_status_t send(pjmedia_stream* stream, std::span<const uint8_t> datagram)
{
    const pj_status_t status = pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtcp,
                                                      static_cast<const void*>(datagram.data()), datagram.size());
    if (status != PJ_SUCCESS)
        return status;
    // Bytes and packets count only after the transport took the datagram. The mutex was free since
    // the datagram was built, so the number of peers is tested again.
    const std::lock_guard lock(audio_rtcp_mutex());
    stream->rtcp_bytes += static_cast<uint32_t>(datagram.size()) + AUDIO_BELOW_RTP;
    if (stream->peer_count > 0)
        stream->peers[0].session->stat.rtcp.sent++;
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t audio_stream_send_rtcp(pjmedia_stream* stream, const audio_rtcp_request& request)
{
    rtcp_datagrams datagrams(SENDER);
    {
        // This block ends before anything is sent, so the transport is not called with the mutex
        // held by this function.
        const std::lock_guard lock(audio_rtcp_mutex());
        if (stream->peer_count == 0) {
            PJ_LOG(3, SENDER, "send_rtcp: no RTCP session associated with this stream");
            return PJ_EINVALIDOP;
        }
        build(stream, request, &datagrams);
    }
    return datagrams.send_all(PJ_EIGNORED, [&](std::span<const uint8_t> datagram) { return send(stream, datagram); });
}

void stream_send_nack(pjmedia_stream* stream, const audio_nack_list& list)
{
    if (list.count == 0)
        return;
    {
        // A list of four packets adds 1 to nacks_sent and 4 to retransmits_requested. Both locks
        // are released before the NACK is sent, so the counts tell what was asked for, not what
        // the transport took.
        const pj_mutex_guard lock(stream->receiver->mutex());
        stream->receiver->counters.nacks_sent++;
        stream->receiver->counters.retransmits_requested += static_cast<uint32_t>(list.count);
        const std::lock_guard sessions(audio_rtcp_mutex());
        if (stream->peer_count == 0)
            return;
        pjmedia_rtcp_packet_stat& stat = stream->peers[0].session->stat.rtcp;
        stat.nack.sent++;
        std::copy_n(list.seq, list.count, stat.last_nack_sent.seq);
        stat.last_nack_sent.count = static_cast<uint32_t>(list.count);
    }
    audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_NACK, .nacks = &list});
}

void stream_rtcp_periodic(pjmedia_stream* stream, uint32_t rtp_ts)
{
    audio_reporting& reporting = stream->sender->reporting;
    if (stream->info.is_sfu)
        return;
    // Runs with each frame that is put, and keeps two clocks: the video's estimate follows wall
    // time, the reports follow RTP time.
    const pj_timestamp now = pj_now();
    const int32_t stat_interval = stream->info.tuning.afb_interval;
    // Zero stands for "not begun": the first call starts the interval instead of sending at once.
    if (stat_interval > 0 && reporting.last_video_stat.u64 == 0)
        reporting.last_video_stat = now;
    // The interval is signed, so the comparison is one that doesn't convert a sign away.
    if (stat_interval > 0 && std::cmp_greater_equal(pj_elapsed_msec(&reporting.last_video_stat, &now), stat_interval)) {
        reporting.last_video_stat = now;
        audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_PEER_FEEDBACK});
    }

    if (!std::exchange(reporting.has_begun, true))
        reporting.last_ts = rtp_ts;
    // Unsigned subtraction stays right when RTP time wraps: from 0xFFFFFF00 to 0x00000100 gives
    // 512.
    if (rtp_ts - reporting.last_ts < reporting.interval)
        return;
    // Set before sending, so a report that fails is not tried again with the next frame but after
    // a whole interval.
    reporting.last_ts = rtp_ts;
    if (const pj_status_t status = audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_SDES}))
        PJ_PERROR(3, SENDER, status, "Error sending periodic RTCP");
}

void stream_update_bwe_feedback(pjmedia_stream* stream, bool send_now)
{
    audio_sender* sender = stream->sender;
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    // Has two callers with two ways out. put_frame_imp passes true and may send a REMB;
    // audio_stream_set_extensions passes false and only has the header extension filled, with no
    // limit on how often.
    if (tuning.run_bwe_on_sender_side || stream->info.is_sfu)
        return;
    bool has_fallen = false;
    uint32_t estimate = 0;
    {
        const std::lock_guard lock(audio_rtcp_mutex());
        if (stream->peer_count == 0)
            return;
        bool has_estimate = false;
        has_fallen = take_estimates(stream, &has_estimate);
        // The header extension has room for one value here, that of the first peer.
        estimate = stream->peers[0].session->local_estimate;
        if (!has_estimate || (send_now && !is_remb_due(stream, has_fallen, has_estimate)))
            return;
    }
    if (send_now) {
        // A REMB that fails leaves the time of the last one as it was, so it doesn't put off the
        // next one.
        if (audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_REMB}) == PJ_SUCCESS)
            sender->reporting.last_remb = pj_now();
        return;
    }
    pjmedia_rtp_extender* extender = sender->rtp.media.kinds.fast_remb;
    if (!extender || !tuning.enable_fast_remb)
        return;
    fast_remb_extender_set_bitrate(extender, estimate, has_fallen);
    // With the extension already enabled, an update is needed only when there are several peers;
    // with it disabled, only when an estimate fell.
    if (rtp_extender_get_enabled(extender) ? stream->peer_count > 1 : has_fallen)
        audio_stream_update_fast_remb(stream);
}

ko_trov_mcs* audio_stats_server(const pjmedia_stream* stream)
{
    // Only streams to an SFU have a server to ask; for the others callers get null.
    return stream->info.is_sfu ? stream->media_control.load() : nullptr;
}

pjmedia_peer_times audio_stream_peer_times(const pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    // Times come from the first peer's session. Without a peer the result is an empty value, not
    // an error.
    return stream->peer_count == 0 ? pjmedia_peer_times{}
                                   : get_peer_times(*stream->peers[0].session, audio_stats_server(stream));
}

size_t audio_stream_on_rx_rtcp(void* user_data, uint8_t* packet, size_t size, bool, uint32_t)
{
    auto* stream = static_cast<pjmedia_stream*>(user_data);
    // Both locks are held to the end, because the answer to a first report changes the receiver's
    // state while the session is read. The stream must have a receiver. Every path reports the
    // whole packet as consumed.
    const pj_mutex_guard receiver(stream->receiver->mutex());
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0)
        return size;
    pjmedia_rtcp_session* session = stream->peers[0].session;
    pjmedia_rtcp_set_last_rtp_time(session, pj_gettimeofday_usec());
    // Parsing fills the session's feedback fields and lists, and the steps below take them from
    // there, so it has to come first.
    pjmedia_rtcp_parse_compound(session, packet, size, stream->info.tuning.run_bwe_on_sender_side, false, 0);
    ask_to_answer_report(stream, session);
    const stream_estimators estimators = {.receive = stream->info.receive_bwe,
                                          .receive_stream = stream->receiver->bwe_stream};
    tell_receive_estimator(estimators, session, audio_stream_peer_times(stream), SENDER);
    if (session->feedback.peer_sender_bwe.is_set) {
        // Only a positive rate is worth an event.
        const int32_t bitrate = pjmedia_rtcp_get_peer_sender_bwe(session);
        if (bitrate > 0)
            audio_stream_publish<PJMEDIA_EVENT_AFB_RECEIVED>(stream, {.kind = 0, .value = bitrate});
    }
    if (take_transport_feedback(stream->tfb_sent, session, estimators, stream->info.tuning.run_bwe_on_sender_side))
        audio_stream_publish(stream, PJMEDIA_EVENT_TRANSPORT_FEEDBACK);
    pass_nacks_on(stream, session);
    return size;
}
