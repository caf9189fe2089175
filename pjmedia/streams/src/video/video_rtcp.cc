/// RTCP of video streams: what is told to the peers.

#include <algorithm>
#include <cstring>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/transport_feedback_util.h>

#include "rtcp_datagrams.h"
#include "stream_rtcp.h"
#include "video/video_stream.h"

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;
constexpr uint32_t REPORT = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_RR;

// Only the first `peer_count` entries are valid; what lies behind them may be left over from a
// removed peer. Hold the sessions' lock while using the view, because a removal shifts the
// entries.
std::span<video_rtcp_peer> peers_of(pjmedia_vid_stream* stream)
{
    return std::span(stream->peers).first(stream->peer_count);
}

// A numbered packet carries a sequence number, and a copy of it is kept so that
// `video_retransmit_rtcp` can send it again. Without a `retxr` nothing is numbered.
bool is_numbered(const pjmedia_vid_stream* stream, uint32_t feature)
{
    return stream->retxr && (stream->retxr->config.enabled_bitmask & feature);
}

// ---- what the peers may send ----

/// The estimate of what comes from a peer, when there is one.
bool find_estimate(const pjmedia_vid_stream* stream, const video_rtcp_peer& peer, uint32_t* bitrate)
{
    // A stream that receives uses its own estimator. One that only sends uses the estimator that
    // was noted for this peer when its session was associated.
    return read_estimate(stream->receiver ? stream->info.receive_bwe : peer.receive_bwe,
                         stream->info.tuning.rx_throttled_kbps, bitrate);
}

/// Takes over the estimates. True when one fell.
bool take_estimates(pjmedia_vid_stream* stream, bool* has_estimate)
{
    bool has_fallen = false;
    for (const video_rtcp_peer& peer : peers_of(stream)) {
        // The estimator is run before it is read, so that the value below takes in what has
        // arrived by now.
        bwe_process(peer.receive_bwe);
        uint32_t estimate = 0;
        if (!find_estimate(stream, peer, &estimate))
            continue;
        // The comparison must come before the new value is stored. Going from 800000 to 600000
        // counts as a fall once; the next round compares 600000 with itself and doesn't. A peer
        // without an estimate was skipped above and keeps its old value.
        has_fallen |= estimate < peer.session->local_estimate;
        peer.session->local_estimate = estimate;
        *has_estimate = true;
    }
    return has_fallen;
}

// ---- parts of a compound; with the sessions' lock held ----

/// A report too soon after the last is left out.
bool is_report_due(pjmedia_vid_stream* stream, const video_rtcp_request& request)
{
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    const pj_timestamp now = pj_now();
    // Alone means that nothing but the report, the SDES and the pause notice is asked for. A
    // report together with a PLI is not alone, so with `no_sr_rr_piggyback` it is left out unless
    // forced. In SFU calls even `force` brings no report.
    const bool is_alone = !(request.flags & ~(REPORT | PJMEDIA_RTCP_SDES | PJMEDIA_RTCP_VIDEO_PAUSE));
    if (stream->info.is_sfu || (params.no_sr_rr_piggyback && !request.force && !is_alone))
        return false;
    // The longer of the two intervals applies to both kinds: with 500 and 1000, a report after 700
    // ms is left out.
    if (!request.force &&
        pj_elapsed_msec(&stream->last_report, &now) < std::max(params.min_interval_rr, params.min_interval_sr)) {
        PJ_LOG(4, SENDER, "RTCP RR suppressed");
        return false;
    }
    // A yes also starts the next interval, so ask once per request and only when the report is
    // then added.
    stream->last_report = now;
    return true;
}

// There must be at least one session. The values come from the first one; with several peers the
// builder gets the sessions themselves instead.
void add_report(pjmedia_vid_stream* stream, std::span<pjmedia_rtcp_session* const> sessions, rtcp_datagrams* out)
{
    pjmedia_rtcp_session* first = sessions[0];
    const pjmedia_rtcp_report_values values = {.estimate = first->local_estimate,
                                               .vsce_bitmap = first->stat.rx.receiver_state,
                                               .rx_bitrate = pjmedia_rtcp_get_rx_bitrate(first)};
    // The function handed to `add` refers to locals here, so it has to run before `add` returns.
    // The same holds for the other parts below.
    out->add("report", [&](uint8_t* buffer, size_t* size) {
        const void* packet = nullptr;
        size_t length = 0;
        pj_status_t status = PJ_SUCCESS;
        const bool is_for_several = video_has_several_peers(stream);
        // The form for several peers has no place for a number, so such reports are not kept for
        // sending again either.
        const bool has_seq = !is_for_several && is_numbered(stream, PJMEDIA_RTCP_RR_HAS_SEQ);
        if (is_for_several)
            status = pjmedia_rtcp_build_rtcp_report_multi(sessions.data(), sessions.size(), &packet, &length);
        else if (has_seq)
            status = pjmedia_rtcp_build_rtcp_report_with_seq(
                first, &values, ko_rtcp_pkt_retxr_next_seq(stream->retxr, RETXR_REPORT), &packet, &length);
        else
            status = pjmedia_rtcp_build_rtcp_report(first, &values, &packet, &length);
        if (status != PJ_SUCCESS)
            return status;
        if (has_seq)
            ko_rtcp_pkt_retxr_keep(stream->retxr, RETXR_REPORT, {static_cast<const uint8_t*>(packet), length});
        // The report builders hand out a pointer to the packet instead of filling the buffer, so
        // it is copied over.
        return copy_report(packet, length, buffer, size);
    });
    // Bits per second become kilobits in steps of ten, rounded down: 1234567 / 10000 is 123,
    // logged as 1230.
    constexpr uint32_t LOGGED_STEP = 10000;
    if (stream->sender)
        vid_stream_log_ts_value(stream, VIDEO_TS_RX_KBPS, static_cast<int32_t>(values.rx_bitrate / LOGGED_STEP * 10));
}

void add_pli(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, rtcp_datagrams* out)
{
    out->add("PLI", [&](uint8_t* buffer, size_t* size) {
        if (!is_numbered(stream, PJMEDIA_RTCP_PLI_HAS_SEQ))
            return pjmedia_rtcp_build_rtcp_pli(session, buffer, size);
        const uint32_t seq = ko_rtcp_pkt_retxr_next_seq(stream->retxr, RETXR_PLI);
        const pj_status_t status = pjmedia_rtcp_build_rtcp_pli_with_seq(session, seq, buffer, size);
        // Only a packet that was built is kept; otherwise the unfinished contents of the buffer
        // could go out as a repetition.
        if (status == PJ_SUCCESS)
            ko_rtcp_pkt_retxr_keep(stream->retxr, RETXR_PLI, {buffer, *size});
        return status;
    });
}

void add_nacks(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, std::span<const uint16_t> missing,
               rtcp_datagrams* out)
{
    out->add("NACK", [&](uint8_t* buffer, size_t* size) {
        const bool has_seq = is_numbered(stream, PJMEDIA_RTCP_NACK_HAS_SEQ);
        const uint32_t seq = has_seq ? ko_rtcp_pkt_retxr_next_seq(stream->retxr, RETXR_NACK) : 0;
        const pj_status_t status = has_seq ? pjmedia_rtcp_build_rtcp_nack_with_seq(session, seq, buffer, size, missing)
                                           : pjmedia_rtcp_build_rtcp_nack(session, buffer, size, missing);
        if (status != PJ_SUCCESS)
            return status;
        // The header is prepared before the copy is kept, so that a repeated NACK goes out with
        // the same header as the first.
        if (stream->info.hbh_nack)
            hbh_srtp_prepare_rtcp_header(buffer, *size);
        if (has_seq)
            ko_rtcp_pkt_retxr_keep(stream->retxr, RETXR_NACK, {buffer, *size});
        return PJ_SUCCESS;
    });
}

/// How the peer's pictures look here. The call's owner may be waiting for this thread: then it goes out another time.
void add_freeze_state(const pjmedia_vid_stream* stream, pjmedia_rtcp_session* session, rtcp_datagrams* out)
{
    const auto& settings = stream->info.tuning.strm_param.freeze_msg_settings;
    if (settings.min_msg_interval_ms == 0 || !ko_system_context_try_lock_stream_mutex())
        return;
    const ko_video_quality_query query = {.window_ms = settings.avg_num_freezes_interval_ms,
                                          .min_gap_ms = settings.time_since_last_freeze_threshold_ms,
                                          .max_freezes_per_sec = settings.num_freezes_per_sec_threshold};
    pjmedia_rtcp_peer_feedback feedback;
    const pj_status_t status = ko_system_context_video_quality_query(&feedback.freeze_state.value, &query);
    // The answer is already copied into `feedback`, so the shared lock is released before the
    // packet is built.
    ko_system_context_unlock_stream_mutex();
    // A value of 0 means there is nothing to tell, and the part is left out.
    feedback.freeze_state.is_set = status == PJ_SUCCESS && feedback.freeze_state.value != 0;
    if (feedback.freeze_state.is_set)
        out->add("PRST_AFB for freeze state", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_afb_prst(session, buffer, size, &feedback);
        });
}

/// The own short form doesn't name whom it is for.
void add_remb(const pjmedia_vid_stream* stream, std::span<pjmedia_rtcp_session* const> sessions, rtcp_datagrams* out)
{
    // Both forms tell the estimate stored in the sessions, which `build` has refreshed before it
    // gets here.
    out->add("REMB", [&](uint8_t* buffer, size_t* size) {
        return video_has_several_peers(stream) || sessions[0]->standard_mode
                   ? pjmedia_rtcp_build_rtcp_fb_remb(sessions.data(), sessions.size(), buffer, size)
                   : pjmedia_rtcp_build_rtcp_remb(sessions[0], buffer, size, sessions[0]->local_estimate);
    });
}

// Puts the parts together in a fixed order, with the report first, as RTCP compounds expect. The
// caller holds the sessions' lock and has checked that there is a peer, since the first session is
// used without a test. Report and REMB can cover several peers; the other parts are built from the
// first session only.
void build(pjmedia_vid_stream* stream, const video_rtcp_request& request, rtcp_datagrams* out)
{
    pjmedia_rtcp_session* sessions[VIDEO_MAX_RTCP_SESSIONS];
    for (size_t i = 0; i < stream->peer_count; i++)
        sessions[i] = stream->peers[i].session;
    const std::span<pjmedia_rtcp_session* const> all(sessions, stream->peer_count);
    pjmedia_rtcp_session* first = sessions[0];
    const uint32_t flags = request.flags;

    // Report and REMB both carry the estimate, so it is read anew just before. When the sending
    // side does the estimating, the stored value is left alone.
    if ((flags & (REPORT | PJMEDIA_RTCP_REMB)) && !stream->info.tuning.run_bwe_on_sender_side) {
        for (const video_rtcp_peer& peer : peers_of(stream))
            find_estimate(stream, peer, &peer.session->local_estimate);
    }
    // The flag is tested first because `is_report_due` starts a new interval when it says yes.
    if ((flags & REPORT) && is_report_due(stream, request))
        add_report(stream, all, out);
    if (flags & PJMEDIA_RTCP_SDES)
        out->add("SDES", [&](uint8_t* buffer, size_t* size) {
            pjmedia_rtcp_sdes description;
            description.cname = pj_str_of(stream->cname);
            return pjmedia_rtcp_build_rtcp_sdes(first, buffer, size, &description);
        });
    if (flags & PJMEDIA_RTCP_BYE)
        out->add("BYE", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_bye(first, buffer, size, nullptr);
        });
    if (flags & PJMEDIA_RTCP_PLI)
        add_pli(stream, first, out);
    if (flags & PJMEDIA_RTCP_RPSI)
        out->add("RPSI", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_rpsi(first, buffer, size, stream->info.pt.media, request.reference.index,
                                                &request.reference.rtp_id);
        });
    if (flags & PJMEDIA_RTCP_FIR)
        out->add("FIR",
                 [&](uint8_t* buffer, size_t* size) { return pjmedia_rtcp_build_rtcp_fir(first, buffer, size); });
    // The flag without any numbers adds nothing.
    if ((flags & PJMEDIA_RTCP_NACK) && !request.nacks.empty())
        add_nacks(stream, first, request.nacks, out);
    if (flags & PJMEDIA_RTCP_REMB)
        add_remb(stream, all, out);
    if (flags & PJMEDIA_RTCP_CC)
        out->add("CC", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_cc(first, buffer, size, request.cc_seq, 0,
                                              pjmedia_rtcp_get_rx_bitrate(first));
        });
    if (tfb_receive_state* tfb = stream->tfb_received; tfb && (flags & PJMEDIA_RTCP_TRANSPORT_FEEDBACK))
        out->add("TF",
                 [&](uint8_t* buffer, size_t* size) { return pjmedia_rtcp_build_rtcp_tf(first, buffer, size, tfb); });
    // Its contents are not in the request: `send_rtcp_npsi` stored them in the session beforehand.
    if (flags & PJMEDIA_RTCP_NPSI)
        out->add("NPSI",
                 [&](uint8_t* buffer, size_t* size) { return pjmedia_rtcp_build_rtcp_npsi(first, buffer, size); });
    if (flags & PJMEDIA_RTCP_VIDEO_PAUSE)
        out->add("VP_AFB", [&](uint8_t* buffer, size_t* size) {
            return pjmedia_rtcp_build_rtcp_afb_vp(first, buffer, size, request.video_pause_count);
        });
    if (flags & PJMEDIA_RTCP_PEER_FEEDBACK)
        add_freeze_state(stream, first, out);
}

// Must be called without the sessions' lock, which it takes itself after the transport call. It
// counts datagrams, not requests, and the session may have been removed in the meantime.
pj_status_t send(pjmedia_vid_stream* stream, std::span<const uint8_t> datagram)
{
    const pj_status_t status = pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtcp,
                                                      static_cast<const void*>(datagram.data()), datagram.size());
    if (status != PJ_SUCCESS)
        return status;
    const std::lock_guard lock(video_rtcp_mutex());
    if (pjmedia_rtcp_session* session = video_session_of(stream))
        session->stat.rtcp.sent++;
    return PJ_SUCCESS;
}

/// More comes than the peer was told: that may have got lost in the queue that he fills.
bool exceeds_estimate(const pjmedia_rtcp_session& session)
{
    constexpr uint64_t MOST_PERCENT = 120;  // a little more than that comes whenever the estimate falls
    // The 64-bit constant keeps the product from overflowing: an estimate of 50000000 times 120 no
    // longer fits in 32 bits. An estimate of 500000 is exceeded above 600000, not at it.
    return pjmedia_rtcp_get_rx_bitrate(&session) > session.local_estimate * MOST_PERCENT / 100;
}

/// What falls is told at once and until the peer follows, what rises once a second.
bool is_remb_due(const video_sender* sender, bool has_fallen, bool is_exceeded)
{
    constexpr uint32_t INTERVAL_MS = 999, URGENT_INTERVAL_MS = 199;
    // The limits are one less than the round number because the comparison is strict: 1000 ms
    // after the last REMB the next one is due, or 200 ms when too much comes in.
    return has_fallen || pj_msec_since(sender->reporting.last_remb) > (is_exceeded ? URGENT_INTERVAL_MS : INTERVAL_MS);
}

/// Puts a short receiver report into the next header.
void send_fast_rr(pjmedia_rtp_extender* extender, int32_t parts, const pjmedia_rtcp_session& session)
{
    // The values of the `payload_type` setting, which selects the fields that go into the header.
    // Any other value leaves the extension untouched.
    enum { LSR = 1, LSR_AND_LOSS = 2, ALL = 3, BITRATE_AND_LOSS = 4, LOSS = 5 };
    const rtp_last_sr none;
    const rtp_last_sr last_sr = {.lsr = session.last_sr.lsr, .arrival = session.last_sr.arrival};
    // The fraction lost is an 8-bit field in RTCP reports, so the cast loses nothing.
    const auto loss = static_cast<uint8_t>(session.stat.rx.interval_b.fraction_lost);
    const uint32_t total_lost = session.stat.rx.interval_b.lost;
    switch (parts) {
        case LSR:
            fast_rr_extender_set_lsr(extender, last_sr, false);
            return;
        case LSR_AND_LOSS:
            fast_rr_extender_set_lsr_loss(extender, last_sr, loss, total_lost, false);
            return;
        case ALL:
            fast_rr_extender_set_report(extender, last_sr, loss, total_lost, session.local_estimate, false);
            return;
        case BITRATE_AND_LOSS:
            fast_rr_extender_set_report(extender, none, 0, 0, session.local_estimate, false);
            return;
        case LOSS:
            fast_rr_extender_set_lsr_loss(extender, none, loss, total_lost, false);
            return;
        default:
            return;
    }
}

}  // namespace

// ---- sending ----

pj_status_t vid_stream_send_rtcp(pjmedia_vid_stream* stream, const video_rtcp_request& request)
{
    rtcp_datagrams datagrams(SENDER);
    {
        // Building needs the sessions to stay put, sending does not. The lock ends with this block
        // because `send` takes it again for its counter, and so that others needn't wait for the
        // transport.
        const std::lock_guard lock(video_rtcp_mutex());
        if (stream->peer_count == 0) {
            PJ_LOG(3, SENDER, "send_rtcp: no RTCP session associated with this stream");
            return PJ_EINVALIDOP;
        }
        build(stream, request, &datagrams);
    }
    return datagrams.send_all(PJ_EUNKNOWN, [&](std::span<const uint8_t> datagram) { return send(stream, datagram); });
}

void video_retransmit_rtcp(pjmedia_vid_stream* stream, bool is_report)
{
    // The kept packet belongs to `retxr` and may be replaced once the lock is released, so it is
    // copied out first and sent afterwards.
    uint8_t copy[MAX_RTCP_DATAGRAM];
    size_t size = 0;
    {
        const std::lock_guard lock(video_rtcp_mutex());
        if (!stream->retxr)
            return;
        const std::span<const uint8_t> packet = is_report ? ko_rtcp_pkt_retxr_retransmit_report(stream->retxr)
                                                          : ko_rtcp_pkt_retxr_retransmit_feedback(stream->retxr);
        std::ranges::copy(packet, copy);
        size = packet.size();
    }
    // An empty packet means that there is nothing to repeat now.
    if (size > 0 && send(stream, {copy, size}) != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "Failed to retransmit RTCP pkt");
}

void video_keep_reporting(pjmedia_vid_stream* stream)
{
    constexpr uint32_t USUAL_INTERVAL_MS = 1000;
    constexpr uint32_t AFTER_RESUME_MS = 1000;
    video_sender* sender = stream->sender;
    video_reporting& reporting = sender->reporting;
    if (stream->info.is_sfu)
        return;
    const pj_timestamp now = pj_now();
    const uint32_t least = stream->info.tuning.strm_param.min_interval_rr;
    // Between two reports, each call offers the last one for repetition instead. An unset interval
    // counts as 1000 ms.
    if (pj_elapsed_msec(&reporting.last_report, &now) < (least ? least : USUAL_INTERVAL_MS)) {
        video_retransmit_rtcp(stream, true);
    } else {
        reporting.last_report = now;
        // The time was already checked against the sender's own clock. `force` keeps
        // `is_report_due` from dropping the report because of another one that went out along with
        // a request.
        video_rtcp_request request = {.flags = REPORT | PJMEDIA_RTCP_SDES, .force = true};
        // A pause is told in several reports in a row, as one may get lost. With 3 left, the next
        // three reports carry it, whether or not sending them succeeds.
        if (reporting.pause_reports_left > 0) {
            reporting.pause_reports_left--;
            request.flags |= PJMEDIA_RTCP_VIDEO_PAUSE;
            request.video_pause_count = static_cast<uint16_t>(reporting.vid_pauses);
        }
        const pj_status_t status = vid_stream_send_rtcp(stream, request);
        // `PJ_EUNKNOWN` is passed over silently; other failures are logged.
        if (status != PJ_SUCCESS && status != PJ_EUNKNOWN)
            PJ_PERROR(3, SENDER, status, "Error sending RTCP");
    }
    const uint32_t feedback_ms = stream->info.tuning.strm_param.freeze_msg_settings.min_msg_interval_ms;
    // A 0 means that the peer never resumed. In the first second after a resume no feedback is
    // sent, as the pause itself could look like a freeze.
    const pj_timestamp resumed = {.u64 = sender->peer.resumed_at};
    if (feedback_ms == 0 || pj_elapsed_msec(&reporting.last_peer_feedback, &now) < feedback_ms ||
        sender->peer.is_paused || (resumed.u64 && pj_elapsed_msec(&resumed, &now) < AFTER_RESUME_MS))
        return;
    // The interval starts even if `add_freeze_state` then finds the lock taken or has nothing to
    // tell; the next try waits for a full interval.
    reporting.last_peer_feedback = now;
    vid_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_PEER_FEEDBACK});
}

// Stands in for the camera's thread when no frames come, so that reports and estimates keep going
// out. It never waits for the sender's mutex; a second that is skipped is made up for by the
// thread that holds it.
void pjmedia_vid_stream_on_second(pjmedia_vid_stream* stream)
{
    constexpr uint32_t WITHOUT_FRAMES_MS = 1000;
    video_sender* sender = stream ? stream->sender : nullptr;
    // While the camera's thread is inside, it reports by itself.
    if (!sender || pj_mutex_trylock(sender->mutex) != PJ_SUCCESS)
        return;
    if (pj_msec_since(sender->reporting.last_frame) >= WITHOUT_FRAMES_MS && video_peer_count(stream) > 0) {
        video_keep_reporting(stream);
        video_send_bwe_feedback(stream, false);
    }
    // The mutex was taken by hand, so no path between there and here may return.
    pj_mutex_unlock(sender->mutex);
}

// Refreshes the estimates, puts them into the header extensions and, unless `in_headers` is set,
// also sends a REMB when one is due. The decisions are made under the lock and kept in the three
// flags, since sending must happen after it is released.
void video_send_bwe_feedback(pjmedia_vid_stream* stream, bool in_headers)
{
    video_sender* sender = stream->sender;
    const pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    bool has_fallen = false, is_exceeded = false, sends_remb = false;
    {
        const std::lock_guard lock(video_rtcp_mutex());
        bool has_estimate = false;
        if (tuning.run_bwe_on_sender_side || stream->info.is_sfu || stream->peer_count == 0)
            return;
        has_fallen = take_estimates(stream, &has_estimate);
        if (!has_estimate)
            return;
        // The packet mutex is taken inside the sessions' lock. Code that needs both must keep this
        // order, or two threads can block each other.
        const pj_mutex_guard headers(sender->packet_mutex);
        const pjmedia_rtp_extenders& kinds = sender->rtp.media.kinds;
        // The headers describe the first peer only; its entry exists because an empty list
        // returned above.
        const pjmedia_rtcp_session& session = *stream->peers[0].session;
        is_exceeded = exceeds_estimate(session);
        sends_remb = video_sends_remb(stream);
        if (kinds.fast_remb && tuning.enable_fast_remb)
            fast_remb_extender_set_bitrate(kinds.fast_remb, session.local_estimate, has_fallen);
        if (kinds.fast_rr && tuning.enable_fast_rr)
            send_fast_rr(kinds.fast_rr, tuning.fast_rr_params.payload_type, session);
        video_update_fast_extensions(stream);
    }
    if (in_headers || !sends_remb || !is_remb_due(sender, has_fallen, is_exceeded))
        return;
    // The time moves only after a success, so a REMB that failed is tried again at the next call.
    if (vid_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_REMB}) == PJ_SUCCESS)
        sender->reporting.last_remb = pj_now();
}

// ---- sessions ----

pj_status_t pjmedia_vid_stream_associate_rtcp_session(pjmedia_vid_stream* stream, pjmedia_rtcp_session* session,
                                                      pjmedia_vid_stream* peer)
{
    if (!stream || !session)
        return pj_invalid_arg();
    const std::lock_guard lock(video_rtcp_mutex());
    // A stream that only receives has one peer; one that sends may serve several at once.
    const size_t most = stream->sender ? VIDEO_MAX_RTCP_SESSIONS : 1;
    if (stream->peer_count >= most) {
        PJ_LOG(3, SENDER, "%s stream cannot be associated with more RTCP sessions.",
               stream->sender ? "Encoding" : "Decoding");
        return PJ_ETOOMANY;
    }
    // Feedback is read from the first moment on, also when no picture has come.
    if (session->peer_ssrc == 0)
        session->peer_ssrc = stream->info.rx_ssrc.media;
    // Only the pointer is stored, so the session must live until it is dissociated. Without a
    // `peer` there is no estimator to note, and a stream that only sends then has none for this
    // session.
    stream->peers[stream->peer_count++] = {.session = session, .receive_bwe = peer ? peer->info.receive_bwe : nullptr};
    if (stream->sender)
        video_create_rtp_extenders(stream);
    else
        pjmedia_rtcp_forget_sent_packets(session);
    PJ_LOG(4, SENDER, "Video stream %s dir = %d associated with RTCP session at index %zu", stream->name,
           stream->info.dir, stream->peer_count - 1);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_dissociate_rtcp_session(pjmedia_vid_stream* stream, const char* peer_name)
{
    if (!stream || !peer_name)
        return pj_invalid_arg();
    // The camera's or the renderer's thread may be using the session.
    const pj_mutex_guard channel(stream->mutex());
    // The index stays valid until the removal below: another removal waits for the channel's
    // mutex, and associating only appends.
    const int32_t index = pjmedia_vid_stream_find_rtcp_session(stream, peer_name);
    if (index < 0)
        return PJ_EIGNORED;
    // The BYE has to go out while the session is still in the list, and before the sessions' lock
    // is taken, because sending takes it. It is sent only for the last peer outside group calls;
    // `force` keeps the report from being left out as too early.
    if (stream->sender && !stream->info.is_group_call && video_peer_count(stream) == 1)
        vid_stream_send_rtcp(stream, {.flags = REPORT | PJMEDIA_RTCP_SDES | PJMEDIA_RTCP_BYE, .force = true});
    const std::lock_guard lock(video_rtcp_mutex());
    // The gap is closed and the order kept: removing index 1 from A, B, C leaves A, C. When index
    // 0 goes, the next peer becomes the first, which the messages for a single peer then use.
    std::copy(stream->peers + index + 1, stream->peers + stream->peer_count, stream->peers + index);
    stream->peer_count--;
    PJ_LOG(4, SENDER, "Video stream %s dissociate with RTCP session successfully, current associated session count %zu",
           stream->name, stream->peer_count);
    return PJ_SUCCESS;
}

// ---- what others want ----

pj_status_t pjmedia_vid_stream_send_rtcp_tf(pjmedia_vid_stream* stream)
{
    if (video_peer_count(stream) > 0)
        return vid_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_TRANSPORT_FEEDBACK});
    // With nobody to tell, the collected state is cleared instead of growing stale, and that
    // counts as success.
    tfb_reset_all(stream->tfb_received, stream->tfb_sent);
    return PJ_SUCCESS;
}

// False only for a single peer with numbered reports whose last one was a repetition. Such a copy
// brings no new measurement, and acting on it would count the same loss twice. With several peers
// or none the answer is true.
bool pjmedia_vid_stream_rr_drives_rate_control(const pjmedia_vid_stream* stream)
{
    const std::lock_guard lock(video_rtcp_mutex());
    return stream->peer_count != 1 || !is_numbered(stream, PJMEDIA_RTCP_RR_HAS_SEQ) ||
           !stream->peers[0].session->last_rr_was_duplicate;
}
