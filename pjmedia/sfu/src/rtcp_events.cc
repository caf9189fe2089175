/// RTCP of a call: what the peers' reports lead to, and how often own ones go out.

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_rates.h>
#include <pjmedia/media_texts.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_feedback_util.h>
#include <pjmedia/vid_stream.h>

#include "bitrate_controller.h"
#include "server_bandwidth.h"

namespace {

constexpr char SENDER[] = "ko_call_media";
// Marks packets of the server itself, which belong to no peer and need no stream index.
constexpr uint32_t SERVER_SSRC = 1;

/// At most once in 5 seconds.
bool is_log_due(pj_timestamp* last)
{
    constexpr uint32_t INTERVAL_MS = 4999;
    const pj_timestamp now = pj_now();
    // A time of 0 means that nothing was logged yet, so the first call passes. A refused call
    // leaves the time alone, and frequent calls cannot put the next log off.
    if (last->u64 && pj_elapsed_msec(last, &now) <= INTERVAL_MS)
        return false;
    *last = now;
    return true;
}

// ---- rates ----

/// Reports that came twice, or late, drive nothing.
bool video_report_is_new(ko_group_call* group)
{
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        const pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream;
        // The first connected peer with a picture in slot 0 answers for the whole group; the
        // others are not asked.
        if (peer.is_connected && !peer.is_self && stream)
            return pjmedia_vid_stream_rr_drives_rate_control(stream);
    }
    // With no such stream there is nothing to compare with, and the report counts as new.
    return true;
}

void take_reports(ko_system_context* context, uint32_t ssrc, int32_t stream_id, bool is_video)
{
    ko_rtcp_state& state = media_of(context).rtcp;
    if (is_video) {
        // Logged before the check for news, so that repeated reports show up in the log as well.
        if (is_log_due(&state.video_logged))
            print_all_video_stats(context);
        if (video_report_is_new(ko_system_context_get_group_call(context)))
            update_video_rate(context, stream_id, UPDATE_BITRATE_FROM_RTCP_RR);
        return;
    }
    if (is_log_due(&state.audio_logged))
        print_all_audio_stats(context);
    // The last argument is false for a report that came in; update_rates passes true and no ssrc
    // for its regular run.
    process_audio_rtcp_rr(context, ssrc, false);
}

/// Feedback about each packet takes a twentieth of what may be sent.
void update_transport_feedback_interval(call_media_state* media)
{
    const uint32_t target = media->tfb_received ? sender_bwe_get_target_bitrate(media->sender_bwe[0]) : 0;
    // Without a target the interval stays as it was; this also keeps the division below from
    // meeting 0.
    if (target == 0)
        return;
    struct {
        double bits;  ///< of feedback, times 1,000
        uint32_t least_ms;
        uint32_t most_ms;
    } const bounds =
        media->pt_remap.enabled ? decltype(bounds){776'000, 50, 250} : decltype(bounds){1'304'000, 100, 1000};
    // The factor of 1,000 in the bits makes the result milliseconds, and 0.5 rounds it to the
    // nearest one. At a target of 100,000 bit/s, 5,000 are for feedback: 776,000 / 5,000 gives 155
    // ms, 1,304,000 / 5,000 gives 261 ms. At 1,000,000 bit/s the results, 16 and 26 ms, are raised
    // to the lower bounds of 50 and 100.
    const double interval_ms = bounds.bits / (0.05 * target) + 0.5;
    media->tfb_min_interval_ms = static_cast<uint32_t>(
        std::clamp(interval_ms, static_cast<double>(bounds.least_ms), static_cast<double>(bounds.most_ms)));
}

/// The server of a group call shares out its bandwidth: an allocation, or an estimate for all streams together.
void take_server_allocation(ko_system_context* context, bool is_estimate, uint32_t ssrc)
{
    const ko_sfu_params& params = params_of(context).sfu;
    const char* const name = is_estimate ? "remb" : "sbwa";
    const char* const message = is_estimate ? "remb msg" : "simulcast msg";
    if (!is_estimate && params.brc_params.use_bwa_info_log)
        PJ_LOG(3, SENDER, "process_rtcp_sbwa enter");
    // An allocation under a peer's ssrc gets this far too and is turned away here.
    if (!params.enable_hbh_srtp || ssrc != SERVER_SSRC || !params.brc_params.use_server_bwa) {
        PJ_LOG(3, SENDER, "Ignoring %s message from ER, enable_hbh_srtp,%d, use_server_bwa,%d, ssrc,0x%x",
               is_estimate ? "REMB" : "SBWA", params.enable_hbh_srtp, params.brc_params.use_server_bwa, ssrc);
        return;
    }
    const uint32_t connected = group_call_connected_count(ko_system_context_get_group_call(context));
    const bool is_active = call_info_of(context).is_active;
    // With fewer than three connected there is no group to share among, and the message is dropped
    // although it came from the server.
    if (!is_active || connected < 3) {
        PJ_LOG(1, SENDER,
               "process_rtcp_%s: failed to process %s from server bwa because call is inactive or because call is not "
               "a group call. Is call state active: %d, Num connected participants: %d",
               name, message, is_active, connected);
        return;
    }
    // PJ_SUCCESS is 0, so the branch is entered for errors only. The error ends here, as a log
    // line.
    if (const pj_status_t status =
            is_estimate ? ko_trov_sfu_process_server_remb(context) : ko_trov_sfu_process_server_sbwa(context))
        PJ_LOG(1, SENDER, "process_rtcp_%s: failed to process %s from server bwa, error %d", name, message, status);
}

}  // namespace

// One packet can carry several kinds of RTCP, so the checks below are mostly independent of each
// other. The flags say what it contained, and the ssrc decides whether a peer or the server is
// speaking.
void process_rtcp_event(ko_system_context* context, uint32_t flags, uint32_t ssrc, bool is_video)
{
    constexpr uint32_t REPORTS = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_RR;
    constexpr uint32_t ESTIMATES = PJMEDIA_RTCP_REMB | PJMEDIA_RTCP_REMB_PROBE;
    const int32_t stream_id = get_peer_stream_index_by_ssrc(context, ssrc, is_video);
    // A peer's packet without a stream index in range is dropped whole, sound included. The
    // server's packets go on whatever their index is.
    if (ssrc != SERVER_SSRC && (stream_id < 0 || stream_id >= KO_VIDEO_STREAMS))
        return;

    // Decides which of two sources drives the rates, so that they do not both pull at them: when
    // set, reports are only logged and transport feedback updates the video rate; when not, the
    // reports are used and the feedback does not.
    const bool by_feedback = params_of(context).run_rate_control_with_transport_feedback;
    if ((flags & REPORTS) && by_feedback)
        PJ_LOG(3, SENDER, "process_rtcp_event: rate control will be driven by tp fb msgs.");
    else if (flags & REPORTS)
        take_reports(context, ssrc, stream_id, is_video);
    // An estimate from a peer is about that peer's stream, one from the server about all of them.
    // A server packet with both an estimate and an allocation is treated as an estimate.
    if ((flags & ESTIMATES) && ssrc != SERVER_SSRC)
        process_rtcp_remb(context, ssrc, is_video);
    else if (flags & (ESTIMATES | PJMEDIA_RTCP_SERVER_ALLOCATION))
        take_server_allocation(context, flags & ESTIMATES, ssrc);
    // Only the server may pause streams; the same flag under a peer's ssrc has no effect.
    if ((flags & PJMEDIA_RTCP_STREAM_PAUSE) && ssrc == SERVER_SSRC)
        process_rtcp_stream_pause(context);
    if ((flags & PJMEDIA_RTCP_TRANSPORT_FEEDBACK) && by_feedback) {
        PJ_LOG(3, SENDER, "process_rtcp_event: drive rate control with tp fb msgs.");
        update_video_rate(context, stream_id, UPDATE_BITRATE_FROM_TRANSPORT_FEEDBACK);
    }
    // Comes last, so that the interval follows the target as the steps above leave it.
    if (flags & (REPORTS | ESTIMATES | PJMEDIA_RTCP_TRANSPORT_FEEDBACK))
        update_transport_feedback_interval(ko_system_context_get_call_media(context));
}

// ---- own reports ----

namespace {

/// Of the peers' packets, in percent, since it was asked last.
uint32_t take_recent_loss(ko_rtcp_state* state, const pjmedia_rtcp_rx_stat& received)
{
    // The differences are signed, because the count of lost packets can go down when late ones
    // arrive; a negative difference then gives 0 percent.
    const auto lost = static_cast<int32_t>(received.lost - state->lost);
    const auto came = static_cast<int32_t>(received.packets - state->received);
    // The next call measures from here. A second user of the same state would cut the period short
    // for both.
    state->received = received.packets;
    state->lost = received.lost;
    const int64_t all = int64_t{lost} + came;
    // 5 lost and 45 received give 500 / 50 = 10 percent. The 64 bits keep the multiplication by
    // 100 from overflowing, and the check of the sum keeps a 0 out of the division.
    return lost > 0 && all > 0 ? static_cast<uint32_t>(int64_t{lost} * 100 / all) : 0;
}

bool peer_is_silent(ko_system_context* context)
{
    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_media_params& params = params_of(context);
    // Only for two parties without the SFU: there, one peer's silence is the silence of the whole
    // call.
    if (!group_call_is_two_party(group) || params.sfu.enable_trov_sfu || !params.dtx_disable_aggressive_report)
        return false;
    const ko_participant_snapshot peer = group_call_snapshot_peer(group);
    // Silence is read from the jitter buffer of the peer's audio stream; a peer who is gone or has
    // no such stream does not count as silent.
    return peer.valid && peer.media->audio_stream && pjmedia_stream_is_jbuf_in_dtx(peer.media->audio_stream);
}

/// Reports about sound become rarer while all is well.
void configure_outgoing_rtcp(ko_system_context* context)
{
    constexpr uint32_t BEGINNING_MS = 10'000, POOR_LOSS_PERCENT = 10;
    constexpr int32_t POOR_RTT_USEC = 1'000'000;
    pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context);
    if (!stream) {
        PJ_LOG(4, SENDER, "configure_outgoing_rtcp: no tx stream");
        return;
    }
    pjmedia_rtcp_stat stat;
    const bool is_unified = params_of(context).media_control_stat.enable_migrated_unified_api;
    if ((is_unified ? ko_media_control_get_combined_aud_stat(stream, &stat)
                    : pjmedia_stream_get_rtcp_stat(stream, &stat)) != PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "configure_outgoing_rtcp: can not obtain stream stats");
        return;
    }
    // Not reached when the statistics fail, so the packets of that second are counted in the next
    // period.
    const uint32_t loss = take_recent_loss(&media_of(context).rtcp, stat.rx);
    const ko_stopwatch active_since = call_info_of(context).active_since;
    // A call that is not active has no running stopwatch and stays with frequent reports, as does
    // one in its first ten seconds.
    const bool has_begun =
        ko_stopwatch_is_running(active_since) && ko_stopwatch_elapsed_ms(active_since) > BEGINNING_MS;
    // All three have to hold: 10 percent loss or a round trip of one second is already too much.
    // The interval is then drawn from 4500 to 5499, otherwise from 950 to 1049. A silent peer gets
    // the long one even if the call is not well.
    const bool is_well = has_begun && loss < POOR_LOSS_PERCENT && stat.rtt.normalised.total.last < POOR_RTT_USEC;
    // Not all clients of a call report at the same time.
    pjmedia_stream_set_rtcp_interval(
        stream, is_well || peer_is_silent(context) ? 4500 + pj_rand() % 1000 : 950 + pj_rand() % 100);
}

// ---- transport-wide feedback ----

/// Nothing is sent: the peers' packets are only counted.
pj_status_t count_losses(tfb_receive_state* received, pjmedia_stream* audio, pjmedia_vid_stream* video)
{
    size_t length = 0;
    float loss_ratio = 0;
    // Called with empty buffers, just for the loss ratio that it works out on the way; the length
    // is not used.
    if (const pj_status_t status = tfb_build_rtcp(received, {}, {}, &length, &loss_ratio))
        return status;
    // Both streams get the same ratio, because the feedback is about the transport and not about
    // one of them.
    if (audio)
        pjmedia_stream_set_rtcp_tfb_stat(audio, loss_ratio);
    if (video)
        pjmedia_vid_stream_set_rtcp_tfb_stat(video, loss_ratio);
    return PJ_SUCCESS;
}

pj_status_t send_or_count_feedback(ko_system_context* context)
{
    pjmedia_stream* audio = ko_system_context_get_self_audio_stream(context);
    pjmedia_vid_stream* video =
        ko_system_context_is_video_call(context) ? ko_system_context_get_self_video_stream(context) : nullptr;
    // tfb_received is not null here, since is_feedback_due has checked it before.
    if (params_of(context).use_transport_feedback_for_stats_only)
        return count_losses(media_of(context).tfb_received, audio, video);
    // One message is enough for the whole transport, so audio carries it only when there is no own
    // video stream.
    if (video)
        return pjmedia_vid_stream_send_rtcp_tf(video);
    // Having no stream is no failure: the caller logs nothing for this status.
    return audio ? pjmedia_stream_send_rtcp_tf(audio) : PJ_EIGNORED;
}

bool is_feedback_due(const call_media_state& media, const ko_voip_params& params)
{
    if (!params.media.enable_transport_feedback || !media.tfb_received)
        return false;
    // The first feedback goes out without waiting.
    if (!ko_stopwatch_is_running(media.tfb_last_sent))
        return true;
    const uint32_t elapsed_ms = ko_stopwatch_elapsed_ms(media.tfb_last_sent);
    // Both limits have to be passed, so the longer one rules: with 100 and 155 ms the next
    // feedback is due after 156 ms.
    return elapsed_ms > params.send_transport_feedback_interval_ms && elapsed_ms > media.tfb_min_interval_ms;
}

}  // namespace

void send_transport_feedback(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!is_feedback_due(*media, *ko_system_context_get_voip_params(context)))
        return;
    const pj_status_t status = send_or_count_feedback(context);
    if (status != PJ_SUCCESS && status != PJ_EIGNORED)
        PJ_LOG(2, SENDER, "Failed to send an rtcp TF message.");
    // Noted after a failure too, so that the next attempt waits for the interval instead of
    // following at once.
    media->tfb_last_sent = pj_now();
}

// ---- once a second ----

pj_status_t update_rates(ko_system_context* context)
{
    configure_outgoing_rtcp(context);
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    // Without own media the loop does not run, while the steps after it still do.
    for (int32_t id = 0; self && id < KO_VIDEO_STREAMS; id++) {
        if (pjmedia_vid_stream* stream = self->vid_stream_slot[id].vid_stream) {
            update_video_rate(context, id, UPDATE_BITRATE_FROM_PERIODIC_EVENT);
            pjmedia_vid_stream_on_second(stream);
        }
    }
    // No packet is behind this run, hence the ssrc of 0.
    if (ko_system_context_get_voip_params(context)->enable_periodical_aud_rr_processing)
        process_audio_rtcp_rr(context, 0, true);
    // Only this result reaches the caller. A call without a server session yields PJ_SUCCESS.
    return share_sfu_bandwidth(context);
}
