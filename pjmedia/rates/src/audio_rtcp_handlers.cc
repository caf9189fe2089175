/// What the peers tell with RTCP, on its way to the rate control of the own voice.

#include <algorithm>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rate_control_state.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/stream.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

#include "audio_control_state.h"

namespace {

// Turns the RTCP news of the peers into a bitrate for the own voice. Receiver reports enter
// through process_audio_rtcp_rr, bandwidth estimates through process_rtcp_remb. Both map the SSRC
// to a stream index, let combine_rtcp_rc_stats fold the peers' numbers into one pessimistic set,
// may swap the peers' estimate for that of a sender_bwe, and set the target in a local copy of the
// codec parameters that is handed over at the end. Estimators, shaper and vqm are shared through
// the call_media_state of the context. process_rtcp_stream_pause stands apart: it passes the
// relay's list of paused streams on to the peers' audio streams.
constexpr char SENDER[] = "ko_rate_control";

// ---- peers ----

bool is_running_peer(const ko_participant_snapshot& participant)
{
    return participant.is_connected && !participant.is_self;
}

// The index goes straight into vid_stream_slot and sender_bwe, so both RTCP handlers check it
// first. The -1 that get_peer_stream_index_by_ssrc gives for an unknown SSRC fails here.
bool is_valid_stream(int32_t stream_id)
{
    return stream_id >= 0 && stream_id < KO_VIDEO_STREAMS;
}

/// The peer's pictures tell more about the network than its sound.
bool rc_use_peer_video_stats(ko_system_context* context, const ko_participant_snapshot& peer, int32_t stream_id)
{
    if (!ko_system_context_is_video_call(context) || participant_snapshot_video_paused_or_stopped(peer))
        return false;
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    if (!self)
        return false;
    // Indexes without a check of its own: stream_id must have passed is_valid_stream in the
    // caller.
    const participant_vid_stream_slot& slot = self->vid_stream_slot[stream_id];
    if (!slot.rate_control)
        return false;
    constexpr int32_t WITH_TIMES = 3, WITHOUT_TIMES = 4;  // reports in packet headers that tell a bitrate
    const int32_t kind = params_of(context).bwe.fast_rr_params.payload_type;
    // Two ways lead to yes: fast REMB is on in the own rate control, or an own video stream
    // exists, fast receiver reports are on and their payload type is one of the two above. The
    // null check of rate_control has to come before, as both ways read from it.
    return vrc_is_fast_remb_enabled(slot.rate_control) ||
           (slot.vid_stream && vrc_get_config(slot.rate_control).enable_fast_rr &&
            (kind == WITH_TIMES || kind == WITHOUT_TIMES));
}

/// Media control knows the ways through a group's server, too.
pj_status_t get_audio_stat(ko_system_context* context, const pjmedia_stream* stream, pjmedia_rtcp_stat* out)
{
    // A peer without an audio stream is an ordinary case. The error leaves out unwritten, and
    // combine_rtcp_rc_stats then skips that peer.
    if (!stream)
        return PJ_ENOTFOUND;
    return params_of(context).media_control_stat.enable_migrated_unified_api
               ? ko_media_control_get_combined_aud_stat(stream, out)
               : pjmedia_stream_get_rtcp_stat(stream, out);
}

/// Pictures that have just begun have none yet. That doesn't mean that nothing gets through.
void take_video_estimate(ko_system_context* context, const ko_participant_snapshot& peer, uint32_t* estimate)
{
    // Reads slot 0 of the peer whatever stream index is being combined; that index picks the own
    // slot, not the peer's.
    const pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream;
    pjmedia_rtcp_stat stat;
    const bool is_unified = params_of(context).media_control_stat.enable_migrated_unified_api;
    const pj_status_t status = !stream      ? PJ_ENOTFOUND
                               : is_unified ? ko_media_control_get_combined_vid_stat(stream, &stat)
                                            : pjmedia_vid_stream_get_rtcp_stat(stream, &stat);
    // stat is filled on success alone, so it must not be read otherwise. The pictures' estimate
    // replaces that of the sound even if it is higher: 40000 from sound and 300000 from pictures
    // give 300000, while 0 from pictures keeps 40000.
    if (status == PJ_SUCCESS)
        *estimate = stat.peer.rx_estimate ? stat.peer.rx_estimate : *estimate;
    else
        PJ_LOG(3, SENDER, "combine_rtcp_rc_stats: can not obtain vid stream stats for '%s'", peer.log_text);
}

// ---- all of them together ----

void take_lowest(uint32_t value, uint32_t* lowest)
{
    // Zero means "nothing told" on both sides and never wins. The values 0, 64000, 48000, 0 in
    // turn leave 48000; if all are zero, the result stays zero.
    if (value && (*lowest == 0 || value < *lowest))
        *lowest = value;
}

// Keeps the times of the slowest peer, field by field, so the result can mix several peers. Even
// min takes the greatest value: minima of 20 and 70 give 70. Fields outside the list, such as
// count, stay as the first peer gave them, and a later peer without measurements changes nothing.
void take_times(const running_stat& rtt, bool is_first, running_stat* out)
{
    if (is_first) {
        *out = rtt;
    } else if (rtt.count) {
        for (int32_t running_stat::*const field :
             {&running_stat::max, &running_stat::last, &running_stat::min, &running_stat::mean})
            out->*field = std::max(out->*field, rtt.*field);
    }
}

// Brings both losses to a scale from 0 to 1, though from different units: the average comes in
// 256ths (64 gives 0.25), the current loss in whole percent (25 gives 0.25). The current one was
// already rounded down, so 2/256 arrives as 0.
rc_peer_rr_summary summarise(const pjmedia_rtcp_stat& stat, uint32_t loss_percent)
{
    return {.valid = true,
            .loss_average = static_cast<float>(stat.tx.fraction_lost_average) / 256,
            .loss = static_cast<float>(loss_percent) / 100,
            .rtt = stat.rtt.normalised.total,
            .rtt_average = stat.rtt.average,
            .last_rtcp_time = stat.rtcp.reports.last_received,
            .rr_seq = stat.tx.ext_highest_seq,
            .received_bytes = stat.peer.rx_bytes,
            .rx_rate = static_cast<int32_t>(stat.peer.rx_bitrate)};
}

// The uplink audio switch is needed in any case, and with it either vqm for this call or the
// standalone video pause.
bool wants_summaries(ko_system_context* context)
{
    const ko_media_params& params = params_of(context);
    const ko_call_info_view call = call_info_of(context);
    return params.enable_ul_audio_lqm && (call.enable_vqm || params.enable_ul_vid_pause_standalone);
}

}  // namespace

// Without an SFU there is one stream index, 0, and the SSRC isn't looked at. With one, the running
// peer that sends with this SSRC decides; video matches on either of its two video SSRCs. Gives -1
// if nobody matches, so callers must test the result before indexing.
int32_t get_peer_stream_index_by_ssrc(ko_system_context* context, uint32_t ssrc, bool is_video)
{
    if (!ko_system_context_get_call_media(context)->sfu_mode)
        return 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        const ko_device_ssrcs& own = *peer.ssrcs;
        const bool is_sender =
            is_video ? own.video[0].media == ssrc || own.video[1].media == ssrc : own.audio.media == ssrc;
        if (is_running_peer(peer) && is_sender)
            return peer.media->rx_stream_index;
    }
    return -1;
}

// Resets out, folds in each running peer on this stream and returns how many counted. With 0 the
// callers stop, since out then holds nothing but zeros. stream_id must be valid, as it indexes the
// own video slots.
uint32_t combine_rtcp_rc_stats(ko_system_context* context, int32_t stream_id, bool from_remb, bool is_periodic,
                               rc_combined_stats* out)
{
    *out = {};
    const call_media_state& media = *ko_system_context_get_call_media(context);
    // Losses told by the peers replace those of the report in periodic runs alone; a REMB run
    // keeps to the report.
    const bool uses_told_losses = is_periodic && !from_remb && get_effective_rc_params(context).consume_rtp_ext_plr;
    const bool has_summaries = wants_summaries(context);
    rc_peer_rr_summary summaries[RC_MAX_PEERS];
    uint32_t count = 0;

    ko_group_call* group = ko_system_context_get_group_call(context);
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        // The limit keeps summaries within its array. Peers beyond RC_MAX_PEERS are left out of
        // the combined numbers too, not just of the summaries.
        if (!is_running_peer(peer) || count == RC_MAX_PEERS)
            continue;
        // Behind an SFU the peers are spread over stream indexes, and just those on the asked one
        // count. Without an SFU every running peer does.
        if (media.sfu_mode && peer.media->rx_stream_index != stream_id) {
            PJ_LOG(4, SENDER, "combine_rtcp_rc_stats skip participant %s", peer.log_text);
            continue;
        }
        pjmedia_rtcp_stat stat;
        if (get_audio_stat(context, peer.media->audio_stream, &stat) != PJ_SUCCESS) {
            PJ_LOG(3, SENDER, "combine_rtcp_rc_stats: can not obtain stream stats for '%s'", peer.log_text);
            continue;
        }

        const pjmedia_told_losses& told = stat.tx.told_losses;
        const uint32_t loss = (uses_told_losses ? told.fraction_lost : stat.tx.fraction_lost) * 100 / 256;
        // With the former value as lower bound, clamp keeps the highest loss so far, capped at
        // 100. Losses of 26, 64 and 13 in 256ths are 10, 25 and 5 percent, and 25 remains. The
        // lower bound can't pass the upper one, because out starts at zero and never gets above
        // 100.
        out->loss_percent = std::clamp(loss, out->loss_percent, 100U);
        out->local_loss_percent = std::clamp(stat.rx.fraction_lost * 100 / 256, out->local_loss_percent, 100U);
        if (uses_told_losses) {
            // Bursts aren't combined: the last peer counted overwrites the earlier ones, as with
            // stat_start below.
            out->burst_samples = static_cast<uint8_t>(told.count);
            out->burst_total = told.sum;
        }
        uint32_t estimate = stat.peer.rx_estimate;
        if (media.follows_peer_video || rc_use_peer_video_stats(context, peer, stream_id))
            take_video_estimate(context, peer, &estimate);
        take_lowest(estimate, &out->remote_estimate);
        take_lowest(stat.peer.flow_control.bitrate, &out->flow_control_bitrate);
        // count is still the number of peers before this one, so 0 marks the first that got
        // through all checks. Raising it earlier would compare that peer with the zeros in out
        // instead of copying it.
        take_times(stat.rtt.normalised.total, count == 0, &out->rtt);
        // Without a positive last round trip the peer keeps the time it had.
        if (stat.rtt.normalised.total.last > 0)
            peer.media->rtt_usec = stat.rtt.normalised.total.last;
        out->stat_start = stat.start;
        summaries[count++] = summarise(stat, loss);
    }

    // Runs with an empty span as well when no peer counted.
    if (has_summaries)
        vqm_update_audio_lqm(media.vqm, stream_id, std::span(summaries).first(count));
    const participant_media* self = group_call_self_media(group);
    if (self && self->vid_stream_slot[stream_id].rate_control)
        vrc_detect_audio_issue(self->vid_stream_slot[stream_id].rate_control, out->loss_percent);
    return count;
}

// ---- the rates of all own streams ----

namespace {

// Gives 0 for a slot that isn't sending, so callers can add the result to a sum without asking.
// The pointers are tested before the stream is asked whether it runs.
uint32_t get_video_target(ko_system_context* context, const participant_vid_stream_slot& slot)
{
    const bool is_sending = ko_system_context_is_video_call(context) && slot.vid_stream && slot.rate_control &&
                            pjmedia_vid_stream_is_running(slot.vid_stream);
    return is_sending ? vrc_get_last_target(slot.rate_control) : 0;
}

/// A voice without pictures has an estimator of its own, if it is switched on. Else the peers' estimate counts.
uint32_t ask_audio_estimator(ko_system_context* context, bool is_periodic, uint32_t peer_estimate)
{
    sender_bwe* estimator = ko_system_context_get_call_media(context)->sender_bwe[KO_SENDER_BWE_AUDIO];
    rc_rtcp_report report;
    const ko_participant_snapshot peer = group_call_snapshot_peer(ko_system_context_get_group_call(context));
    if (rc_get_audio_rc_data(context, peer, &report) != PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "Failed to get audio update_rc_data");
        return peer_estimate;
    }
    // The estimator is fed even while enable_audio_sender_bwe is off; the switch decides just
    // whether its target is used. So the message below can show a successful status.
    const pj_status_t status = sender_bwe_update(
        estimator, &report, is_periodic ? UPDATE_BITRATE_FROM_PERIODIC_EVENT : UPDATE_BITRATE_FROM_RTCP_RR);
    if (status == PJ_SUCCESS && params_of(context).bwe.enable_audio_sender_bwe)
        return sender_bwe_get_target_bitrate(estimator);
    PJ_LOG(4, SENDER, "Skipping audio sender target bitrate, update_sender_side_bwe status %d", status);
    return peer_estimate;
}

}  // namespace

void process_audio_rtcp_rr(ko_system_context* context, uint32_t ssrc, bool is_periodic)
{
    if (shares_bandwidth(params_of(context)))
        return;
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    if (!self || !self->audio_stream) {
        PJ_LOG(3, SENDER, "process_audio_rtcp_rr: no local participant");
        return;
    }
    const int32_t stream_id = get_peer_stream_index_by_ssrc(context, ssrc, false);
    if (!is_valid_stream(stream_id)) {
        PJ_LOG(1, SENDER, "Invalid stream id %d", stream_id);
        return;
    }
    rc_combined_stats stats;
    if (combine_rtcp_rc_stats(context, stream_id, false, is_periodic, &stats) == 0) {
        PJ_LOG(3, SENDER, "process_audio_rtcp_rr: no stream stats available");
        return;
    }

    const participant_vid_stream_slot& slot = self->vid_stream_slot[stream_id];
    const call_media_state& media = *ko_system_context_get_call_media(context);
    // A copy: nothing reaches the stream until aud_bitrate_allocate gets it at the end.
    pjmedia_codec_param codec = *pjmedia_stream_get_codec_param(self->audio_stream);
    // A negative time becomes 0 before the cast, which would otherwise turn it into a huge
    // unsigned number. 85000 is passed as 85.
    aud_rc_smooth_loss(context, stats, stats.loss_percent, static_cast<uint32_t>(std::max(stats.rtt.last, 0)) / 1000);
    aud_rc_update(context, aud_rc_get_last_target(media) + get_video_target(context, slot), stats);

    uint32_t estimate = stats.remote_estimate;
    // An estimate of zero isn't told to the video's estimator, as it means that no peer gave one.
    // Without video the voice's estimator is asked, if there is one; else the peers' estimate goes
    // on unchanged.
    if (slot.vid_stream && estimate)
        sender_bwe_set_remote_bitrate(media.sender_bwe[stream_id], estimate);
    else if (!slot.vid_stream && media.sender_bwe[KO_SENDER_BWE_AUDIO])
        estimate = ask_audio_estimator(context, is_periodic, estimate);
    target_bitrate_for_aud_stream(context, estimate, stats.flow_control_bitrate, stats.rtt, &codec);
    if (const pj_status_t status = aud_bitrate_allocate(context, stats, &codec))
        PJ_PERROR(3, SENDER, status, "Own voice keeps its bitrate");
}

namespace {

/// The estimator that the news is for takes it. Gives what the voice may go by.
uint32_t tell_estimators(ko_system_context* context, bool has_video, int32_t stream_id, uint32_t bitrate)
{
    const call_media_state& media = *ko_system_context_get_call_media(context);
    if (has_video) {
        sender_bwe_set_remote_bitrate(media.sender_bwe[stream_id], bitrate);
        return bitrate;
    }
    sender_bwe* estimator = media.sender_bwe[KO_SENDER_BWE_AUDIO];
    // The estimator hears the news whether or not its target may be used. If it refuses, or the
    // switch is off, the voice goes by the peers' bitrate.
    const bool has_taken = sender_bwe_set_remote_bitrate(estimator, bitrate) == PJ_SUCCESS;
    return has_taken && params_of(context).bwe.enable_audio_sender_bwe ? sender_bwe_get_target_bitrate(estimator)
                                                                       : bitrate;
}

// One of two paths takes the step, never both: the video state manager if vqm is on for the call,
// else the participant's own processing.
void run_video_step(ko_system_context* context, int32_t stream_id)
{
    const ko_call_info_view call = call_info_of(context);
    if (call.enable_vqm)
        ko_vid_state_manager_process_rtcp_remb_for_video(ko_system_context_get_call_media(context)->vqm, context,
                                                         stream_id);
    else
        process_rtcp_remb_for_participant(context, stream_id);
}

}  // namespace

void process_rtcp_remb(ko_system_context* context, uint32_t peer_ssrc, bool is_video)
{
    if (shares_bandwidth(params_of(context)))
        return;
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    if (!self || !self->audio_stream) {
        PJ_LOG(3, SENDER,
               self ? "process_rtcp_remb: no audio stream" : "process_rtcp_remb: no local participant media");
        return;
    }
    const int32_t stream_id = get_peer_stream_index_by_ssrc(context, peer_ssrc, is_video);
    rc_combined_stats stats;
    // Must come before the slot lookup below, where -1 would reach in front of the array.
    if (!is_valid_stream(stream_id))
        return;
    if (combine_rtcp_rc_stats(context, stream_id, true, false, &stats) == 0) {
        PJ_LOG(3, SENDER, "process_rtcp_remb: no stream stats available");
        return;
    }

    const bool has_video = self->vid_stream_slot[stream_id].vid_stream;
    pjmedia_codec_param codec = *pjmedia_stream_get_codec_param(self->audio_stream);
    const uint32_t estimate = tell_estimators(context, has_video, stream_id, stats.remote_estimate);
    target_bitrate_for_aud_stream(context, estimate, stats.flow_control_bitrate, stats.rtt, &codec);
    const call_media_state& media = *ko_system_context_get_call_media(context);
    // Has to follow the target above, which gets the codec copy to work on; the shaper is given
    // the average bitrate from that copy.
    if (media.traffic_shaper)
        ko_traffic_shaper_set_audio_bitrate(media.traffic_shaper, static_cast<int32_t>(codec.info.avg_bps));
    if (has_video)
        run_video_step(context, stream_id);

    // Summed after the video step, so that a target set there is counted. Unlike the receiver
    // report path, which adds the video of one slot, this takes all own slots.
    uint32_t total = aud_rc_get_last_target(media);
    for (const participant_vid_stream_slot& slot : self->vid_stream_slot)
        total += get_video_target(context, slot);
    aud_rc_update(context, total, stats);
    update_fpp(context, estimate, &codec);
    opus_bitrate_fec_correct(context, &codec);
    aud_rc_apply_bandwidth(get_effective_rc_params(context), &codec);
    constexpr uint8_t WITHOUT_LOSSES = 2;  // those that the encoder prepares for stay as the last report had them
    // Entries past the second are dropped from the count, 4 becoming 2, while 1 stays 1. It comes
    // after the steps that may write to codec, so entries they append are cut too; one that must
    // reach the encoder from here has to be among the first two.
    codec.setting.enc_fmtp.cnt = std::min(codec.setting.enc_fmtp.cnt, WITHOUT_LOSSES);
    if (const pj_status_t status = pjmedia_stream_modify_codec(self->audio_stream, codec))
        PJ_PERROR(3, SENDER, status, "Own voice keeps its bitrate");
}

// ---- sound that the relay holds back ----

void process_rtcp_stream_pause(ko_system_context* context)
{
    const ko_media_params& params = params_of(context);
    const hbh_srtp_relay_state& relay = ko_system_context_get_call_media(context)->hbh_relay;
    // Both switches are needed; with either one off the message is logged and dropped before the
    // relay session is asked.
    if (!params.sfu.enable_hbh_srtp || !params.enable_audio_capping_on_duvezar) {
        PJ_LOG(1, SENDER, "process_rtcp_stream_pause: triggered with unexpected settings");
        return;
    }
    pjmedia_stream_pause_list held_back;
    if (hbh_srtp_get_stream_pause_stats(hbh_srtp_relay_session(relay), &held_back) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "process_rtcp_stream_pause: failed to process stream pause msg from server audio capping");
        return;
    }
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (!is_running_peer(peer))
            continue;
        if (!peer.media->audio_stream) {
            PJ_LOG(1, SENDER, "process_rtcp_stream_pause: audio stream of a peer participant (pid=%d) is NULL.",
                   peer.pid);
            continue;
        }
        // Matches by the peer's audio SSRC and hands over the value told for it. Streams that the
        // list doesn't name keep their state, and entries without a running peer have no effect.
        for (const pjmedia_paused_stream& each : std::span(held_back.entries).first(held_back.count)) {
            if (each.ssrc == peer.ssrcs->audio.media)
                pjmedia_stream_capping_pause(peer.media->audio_stream, each.value);
        }
    }
}
