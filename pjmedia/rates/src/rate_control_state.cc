/// Gathers what the rate controls decide by.

#include <pjmedia/rate_control_state.h>

#include <algorithm>
#include <optional>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/bwe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/codec.h>
#include <pjmedia/participant_bwe.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

namespace {

// Turns the statistics of streams, estimators and the call into plain reports for the rate
// controls. For video, begin_report fills what is common to all peers, rc_fill_rtcp_report adds
// what one peer told, and process_video_rtcp_rr merges the peers so that the worst link counts.
// rc_collect_stream_stats does the same for a single peer and can use transport feedback,
// rc_get_audio_rc_data serves audio, and rc_state_update_from_rr describes the situation of the
// call. The functions work on copies of the stream statistics, but fill_peer also stores the round
// trip time in the peer's media.
constexpr char SENDER[] = "ko_rate_control_state_updater";
// RTCP gives the fraction lost in 256ths: a value of 64 becomes 0.25.
constexpr float OF_256 = 1.0F / 256;

// Works on a copy, so the stream's own statistic keeps its file and start time. The reports get
// the numbers alone and hold no pointer to a file that belongs to the stream.
running_stat without_file(running_stat stat)
{
    stat.sample_file = nullptr;
    stat.start_time = {};
    return stat;
}

// Takes the meter as mutable, which is why the fill functions take the RTCP statistics by
// non-const reference.
uint32_t rate_now(sliding_window_meter& meter)
{
    return sliding_window_meter_get_rate(&meter, nullptr);
}

// ---- the own stream ----

/// What the encoder of one of the own streams did.
struct own_stream_stats {
    pjmedia_vid_rc_stat control;
    rc_encoder_report encoder;
};

// Needs an existing stream in the slot, which the callers check first. On failure the output may
// be half filled and isn't to be used.
pj_status_t read_own_stream(const ko_participant_snapshot& self, int32_t stream_id, own_stream_stats* out)
{
    pjmedia_vid_stream* stream = self.media->vid_stream_slot[stream_id].vid_stream;
    if (const pj_status_t status = pjmedia_vid_stream_get_rc_stat(stream, &out->control)) {
        PJ_LOG(4, SENDER, "process_video_rtcp_rr: failed to get self stream stats for '%s'", self.log_text);
        return status;
    }
    if (const pj_status_t status = pjmedia_vid_stream_get_encoder_report(stream, &out->encoder)) {
        PJ_LOG(4, SENDER, "process_video_rtcp_rr: failed to get self stream codec rc stats for '%s'", self.log_text);
        return status;
    }
    return PJ_SUCCESS;
}

/// The own streams send the same pictures: a pause counts when both pause.
void merge_self_vid_rc_stats(const participant_media& self, int32_t stream_id, pjmedia_vid_rc_stat* stat)
{
    // Gives the other one of exactly two streams: 1 for 0 and 0 for 1. With more streams this
    // index would no longer do.
    pjmedia_vid_stream* other = self.vid_stream_slot[1 - stream_id].vid_stream;
    pjmedia_vid_rc_stat other_stat;
    // A missing or unreadable second stream isn't an error; the statistics of the first one then
    // stand alone.
    if (other && pjmedia_vid_stream_get_rc_stat(other, &other_stat) == PJ_SUCCESS)
        pjmedia_vid_rc_stat_merge(other_stat, stat);
}

void fill_own_stream(const own_stream_stats& own, rc_rtcp_report* out)
{
    out->is_paused = own.control.is_paused;
    out->pause_type = own.control.pause_types;
    // A negative mean is raised to 0 first, as the cast would make a huge number of it.
    out->packets_per_frame = static_cast<uint32_t>(std::max(own.control.packets_per_frame.mean, 0));
    out->encoder = own.encoder;
}

// ---- what a peer told ----

void fill_from_receiver_reports(pjmedia_rtcp_stat& video, rc_rtcp_report* out)
{
    out->rr_seq = video.tx.ext_highest_seq;
    // Packets the peer can have seen since the first one sent. With the first number 1000 and the
    // highest 1500 it is 500. A highest number at or below the first gives 0, where the unsigned
    // subtraction would wrap round.
    out->peer_packets = out->rr_seq > video.sent.first_seq ? out->rr_seq - video.sent.first_seq : 0;
    out->loss = static_cast<float>(video.tx.fraction_lost) * OF_256;
    out->loss_average = static_cast<float>(video.tx.fraction_lost_average) * OF_256;
    out->local_loss = static_cast<float>(video.rx.fraction_lost) * OF_256;
    out->local_loss_average = static_cast<float>(video.rx.fraction_lost_average) * OF_256;
    // The cast relies on receiver_state having the same numbering as rc_loss_spread.
    out->loss_spread = static_cast<rc_loss_spread>(video.tx.receiver_state);
    out->rtt = without_file(video.rtt.normalised.total);
    out->rtt_average = video.rtt.average;
    out->min_rtt_average = video.rtt.min_average;
    out->stat_start = video.start;
    out->last_rtcp_time = video.rtcp.reports.last_received;
    out->local_video_rx_rate = rate_now(video.rx.meter);
    out->video_tx_rate = rate_now(video.sent.meter);
}

// Sets the same link values as the receiver reports would, but the loss comes as a ratio already
// and needs no scaling. The loss spread and the two video rates that only
// fill_from_receiver_reports sets keep what the report had before.
void fill_from_transport_feedback(const pjmedia_vid_feedback_stat& feedback, rc_rtcp_report* out)
{
    out->rr_seq = feedback.sent.last_acked_seq;
    out->peer_packets = feedback.sent.acked;
    out->loss = feedback.sent.loss_ratio;
    out->loss_average = feedback.sent.loss_ratio_average;
    out->local_loss = feedback.local_loss;
    out->local_loss_average = feedback.local_loss_average;
    out->rtt = without_file(feedback.sent.rtt);
    out->rtt_average = feedback.sent.rtt_average;
    out->min_rtt_average = feedback.sent.rtt_min_average;
    out->stat_start = feedback.start;
    out->last_rtcp_time = feedback.last_arrival;
}

// Used only where a single peer's audio is at hand. In merged video reports these fields stay at
// their defaults.
void fill_audio(pjmedia_rtcp_stat& audio, rc_rtcp_report* out)
{
    out->peer_audio_rx_rate = audio.peer.rx_bitrate;
    out->local_audio_rx_rate = rate_now(audio.rx.meter);
    out->audio_tx_rate = rate_now(audio.sent.meter);
    out->peer_audio_quality = audio.tx.peer_aqs;
    out->audio_rtt = without_file(audio.rtt.normalised.total);
    out->audio_jitter = without_file(audio.tx.jitter.total);
}

/// The first one that is wanted; -1: none.
int32_t rc_first_wanted_vid_slot(const participant_media* media)
{
    // The test for media inside the loop condition makes a null pointer end in -1 as well.
    for (int32_t id = 0; media && id < KO_VIDEO_STREAMS; id++) {
        const participant_vid_stream_slot& slot = media->vid_stream_slot[id];
        if (slot.vid_stream && slot.is_wanted)
            return id;
    }
    return -1;
}

void fill_peer(const ko_participant_snapshot& peer, rc_rtcp_report* out)
{
    out->is_peer_paused = participant_snapshot_video_paused_or_stopped(peer);
    // Without a wanted slot the pause type keeps its default, although is_peer_paused can still be
    // true.
    if (const int32_t wanted = rc_first_wanted_vid_slot(peer.media); wanted >= 0)
        out->peer_pause_type = pjmedia_vid_stream_get_pause_type(peer.media->vid_stream_slot[wanted].vid_stream);
    // Needs the round trip time to be filled in already. It is stored in the peer's media, beyond
    // the report; a zero is skipped so that it doesn't wipe out an earlier measurement.
    if (out->rtt.last > 0)
        peer.media->rtt_usec = out->rtt.last;
    out->peer_platform = peer.platform;
}

/// Where the report comes from: feedback about all streams together when there is some, else the video's own reports.
struct report_sources {
    // The references are to locals of the caller, so an object of this type is good for one call
    // and mustn't be kept.
    const ko_participant_snapshot& peer;
    pjmedia_rtcp_stat& video;
    pjmedia_rtcp_stat* audio = nullptr;  ///< may be none
    const pjmedia_vid_feedback_stat* feedback = nullptr;
    const own_stream_stats& own;
};

// Adds one peer to a report that begin_report has prepared, and doesn't reset it. The link values
// come from one source, feedback or receiver reports, and never from a mix of both.
void rc_fill_rtcp_report(const report_sources& from, rc_rtcp_report* out, rc_peer_rr_summary* summary)
{
    if (from.feedback)
        fill_from_transport_feedback(*from.feedback, out);
    else
        fill_from_receiver_reports(from.video, out);
    if (from.audio)
        fill_audio(*from.audio, out);

    // These come from the video statistics in either case, as the feedback branch doesn't set
    // them.
    out->peer_video_rx_rate = from.video.peer.rx_bitrate;
    out->peer_video_rx_time = from.video.peer.rx_bitrate_nonzero_time;
    out->last_media_time = from.video.rx.last_packet;
    out->peer_flow_control = from.video.peer.flow_control;
    out->video_jitter = without_file(from.video.tx.jitter.total);
    fill_own_stream(from.own, out);
    // Has to follow the filling of the link values, because it reads the round trip time from the
    // report.
    fill_peer(from.peer, out);
    // Copied from the finished report, so the link check judges by the same loss and round trip
    // time as the rate control.
    if (summary) {
        *summary = {.valid = true,
                    .loss_average = out->loss_average,
                    .loss = out->loss,
                    .rtt = out->rtt,
                    .rtt_average = out->rtt_average,
                    .last_rtcp_time = out->last_rtcp_time,
                    .rr_seq = out->rr_seq,
                    .received_bytes = from.video.peer.rx_bytes,
                    .rx_rate = static_cast<int32_t>(out->peer_video_rx_rate)};
    }
}

// ---- what this side knows ----

/// The floor of the peers' receive-side estimators; 0: there is none, or one of them knows nothing yet.
uint32_t rc_get_min_peer_rbwe_estimate(ko_group_call* group)
{
    // Optional, so that an estimate of 0 isn't taken for "none so far". Estimates of 300000, 0 and
    // 500000 give 0, and the last one doesn't replace it.
    std::optional<uint32_t> least;
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        // Peers without an estimator are passed over; they don't pull the result down to 0.
        if (peer.is_self || !peer.is_connected || !peer.media->receive_bwe)
            continue;
        const uint32_t estimate = bwe_get_last_estimate(peer.media->receive_bwe);
        least = std::min(least.value_or(estimate), estimate);
    }
    return least.value_or(0);
}

bool is_one_to_one(const ko_call_info_view& call)
{
    // Only a call that was created as a group on the server and has had more than two connected
    // fails this. A group with a max_connected of 2 still counts as one to one.
    return !(call.is_group_call_created_on_server && call.max_connected > 2);
}

/// What is the same for every peer.
rc_rtcp_report begin_report(ko_system_context* context, const participant_media& self, int32_t stream_id)
{
    // What is read here is the same for all peers, so process_video_rtcp_rr calls this once and
    // copies the result for each of them.
    const call_media_state& media = media_of(context);
    const ko_call_info_view call = call_info_of(context);
    sender_bwe* estimator = media.sender_bwe[stream_id];
    const ko_vid_rate_control* rate_control = self.vid_stream_slot[stream_id].rate_control;

    rc_rtcp_report report;
    report.segment_start = call.active_since;
    report.is_one_to_one = is_one_to_one(call);
    report.min_remote_estimate = rc_get_min_peer_rbwe_estimate(ko_system_context_get_group_call(context));
    report.remote_estimate = sender_bwe_get_remote_bitrate(estimator);
    // The initial rate is given only as long as the sender's estimator has no rate of its own;
    // afterwards it stays at its default.
    if (sender_bwe_get_sender_bitrate(estimator) == 0)
        report.initial_bitrate = ko_get_fast_ramp_initial_bitrate(context, stream_id);
    // A slot may be without rate control, and its ceiling is then 0.
    report.ceiling = rate_control ? vrc_get_ceiling(rate_control) : 0;
    report.audio_target = aud_rc_get_last_target(media);
    return report;
}

// ---- several peers ----

void take_smaller_limit(uint32_t limit, uint32_t* least)
{
    // Zero means no limit and so must not win as the smallest. The limits 0, 500, 0 and 300 in
    // turn leave 0, 500, 500 and 300.
    if (limit && (*least == 0 || limit < *least))
        *least = limit;
}
void take_smaller_limit(uint16_t limit, uint16_t* least)
{
    // The same rule for the 16-bit fields: the pointer fixes the width, so each width needs its
    // own overload.
    if (limit && (*least == 0 || limit < *least))
        *least = limit;
}

void take_larger_times(const running_stat& rtt, running_stat* greatest)
{
    // Nothing measured so far: the peer's statistic is taken whole, with its count. A peer with no
    // samples changes nothing in either case.
    if (greatest->count == 0) {
        *greatest = rtt;
    } else if (rtt.count) {
        // Each field is raised on its own, min included. Last 80 and mean 100 merged with last 120
        // and mean 90 give 120 and 100, so the result can mix two peers. The count stays that of
        // the first.
        for (int32_t running_stat::*const field :
             {&running_stat::max, &running_stat::min, &running_stat::last, &running_stat::mean})
            greatest->*field = std::max(greatest->*field, rtt.*field);
    }
}

/// The own stream is to suit all peers: the worst link counts.
void merge_report(const rc_rtcp_report& peer, rc_rtcp_report* out)
{
    // Platforms that differ give 0, and later peers can't bring a platform back, as theirs then
    // differs from 0. Fields not named in this function keep the value of the first peer.
    if (out->peer_platform != peer.peer_platform)
        out->peer_platform = 0;
    // Pointers to members let one loop treat all fields of a type alike; a new field whose largest
    // value counts is just added to the list.
    for (uint32_t rc_rtcp_report::*const field : {&rc_rtcp_report::rr_seq, &rc_rtcp_report::peer_packets,
                                                  &rc_rtcp_report::rtt_average, &rc_rtcp_report::min_rtt_average})
        out->*field = std::max(out->*field, peer.*field);
    // Each loss is the highest among the peers, so the average and the present value can come from
    // different ones.
    for (float rc_rtcp_report::*const field : {&rc_rtcp_report::loss, &rc_rtcp_report::loss_average,
                                               &rc_rtcp_report::local_loss, &rc_rtcp_report::local_loss_average})
        out->*field = std::max(out->*field, peer.*field);
    take_larger_times(peer.rtt, &out->rtt);

    // The slowest receiver sets the pace: rates of 800000 and 300000 give 300000.
    out->peer_video_rx_rate = std::min(out->peer_video_rx_rate, peer.peer_video_rx_rate);
    out->peer_video_rx_time.u64 = std::max(out->peer_video_rx_time.u64, peer.peer_video_rx_time.u64);
    if (peer.last_rtcp_time.u64)
        out->last_rtcp_time.u64 = std::min(out->last_rtcp_time.u64, peer.last_rtcp_time.u64);
    out->last_media_time.u64 = std::max(out->last_media_time.u64, peer.last_media_time.u64);
    // For a width or a rate that a peer limits, the strictest wish holds for all, since they get
    // the same stream.
    take_smaller_limit(peer.peer_flow_control.bitrate, &out->peer_flow_control.bitrate);
    take_smaller_limit(peer.peer_flow_control.max_width, &out->peer_flow_control.max_width);
    take_smaller_limit(peer.peer_flow_control.frame_rate, &out->peer_flow_control.frame_rate);

    // One peer that still watches is enough to make this false, so a single pause doesn't stop the
    // stream for the others.
    out->is_peer_paused &= peer.is_peer_paused;
    // Reads the flag merged just before. While all are paused the types of the peers are joined as
    // bits; as soon as one isn't, the type is 0.
    out->peer_pause_type = out->is_peer_paused ? out->peer_pause_type | peer.peer_pause_type : 0;
}

/// The stream in which a peer's reports about one of the own streams arrive; none when it doesn't get that one.
pjmedia_vid_stream* find_reporting_stream(const ko_participant_snapshot& peer, bool sfu_mode, int32_t stream_id)
{
    const participant_vid_stream_slot(&slots)[KO_VIDEO_STREAMS] = peer.media->vid_stream_slot;
    // Without an SFU each peer's first slot carries its reports, whichever own stream is asked
    // for. It may be empty, and the caller then skips the peer.
    if (!sfu_mode)
        return slots[0].vid_stream;
    // The peer receives the other one of the own streams, so its reports say nothing about this
    // one.
    if (peer.media->rx_stream_index != stream_id)
        return nullptr;
    // The second slot is taken only when it runs and the first doesn't. If both run or neither
    // does, the first is used. The result serves as the index, false for 0 and true for 1.
    const bool is_second =
        pjmedia_vid_stream_is_running(slots[1].vid_stream) && !pjmedia_vid_stream_is_running(slots[0].vid_stream);
    return slots[is_second].vid_stream;
}

}  // namespace

// ---- reports ----

pj_status_t process_video_rtcp_rr(ko_system_context* context, int32_t stream_id, rc_rtcp_report* out,
                                  std::span<rc_peer_rr_summary> summaries)
{
    // The summaries are optional, but a span that is given must have room for RC_MAX_PEERS
    // entries, so that no peer is silently left out for want of space.
    if (!context || !out || stream_id < 0 || stream_id >= KO_VIDEO_STREAMS ||
        (!summaries.empty() && summaries.size() < RC_MAX_PEERS))
        return pj_invalid_arg();
    *out = {};
    // Cleared before any further return, so that entries no peer fills stay invalid and nothing of
    // an earlier call shines through.
    std::ranges::fill(summaries, rc_peer_rr_summary{});

    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_participant_snapshot self = group_call_snapshot_self(group);
    // Without own video there is nothing to control. PJ_EIGNORED sets this apart from a real
    // failure, and the quality manager doesn't log it.
    if (!self.valid || !self.media->vid_stream_slot[stream_id].vid_stream)
        return PJ_EIGNORED;
    own_stream_stats own;
    if (const pj_status_t status = read_own_stream(self, stream_id, &own))
        return status;
    // Done once before the loop, since the own statistics go into the report of each peer.
    if (params_of(context).vid_rc.merge_self_vid_stream_rc_stat)
        merge_self_vid_rc_stats(*self.media, stream_id, &own.control);

    const bool sfu_mode = media_of(context).sfu_mode;
    const rc_rtcp_report common = begin_report(context, *self.media, stream_id);
    size_t count = 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        const bool is_peer = peer.is_connected && !peer.is_self;
        const pjmedia_vid_stream* stream = is_peer ? find_reporting_stream(peer, sfu_mode, stream_id) : nullptr;
        if (!stream)
            continue;  // who has no video holds nobody up
        pjmedia_rtcp_stat video;
        // One unreadable peer fails the whole report, as a merge without it could hide the worst
        // link. The output may by then hold the peers before it, so it is of use only after
        // success.
        if (const pj_status_t status = pjmedia_vid_stream_get_rtcp_stat(stream, &video)) {
            PJ_LOG(4, SENDER, "process_video_rtcp_rr: failed to get video RTCP stats for '%s'", peer.log_text);
            return status;
        }
        rc_rtcp_report report = common;
        // The summaries are filled without gaps, in the order of the peers that report: if the
        // second of three has no video, entries 0 and 1 belong to the first and the third.
        rc_fill_rtcp_report({.peer = peer, .video = video, .own = own}, &report,
                            count < summaries.size() ? &summaries[count] : nullptr);
        // The first peer is taken as it is. Merging it into the empty report would spoil the
        // minimums, as a rate of 0 would always be the smallest.
        if (count++ == 0)
            *out = report;
        else
            merge_report(report, out);
    }
    // Nobody receives this stream or reports on it.
    if (count == 0)
        return PJ_EIGNORED;
    // Counts all who are connected, also those skipped above for want of video.
    out->connected_count = static_cast<uint16_t>(group_call_connected_count(group));
    return PJ_SUCCESS;
}

pj_status_t rc_collect_stream_stats(ko_system_context* context, const ko_participant_snapshot& peer,
                                    rc_rtcp_report* out, rc_peer_rr_summary* summary)
{
    if (!context || !out)
        return pj_invalid_arg();
    *out = {};
    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_participant_snapshot self = group_call_snapshot_self(group);
    // Once the arguments are there, what is missing gives PJ_EINVAL here, not PJ_EIGNORED as in
    // process_video_rtcp_rr.
    if (!peer.valid || !self.valid)
        return PJ_EINVAL;
    const pjmedia_vid_stream* stream = peer.media->vid_stream_slot[0].vid_stream;
    // Audio and video must both be there, and the own first stream too, as the report joins all
    // three.
    if (!peer.media->audio_stream || !stream || !self.media->vid_stream_slot[0].vid_stream)
        return PJ_EINVAL;

    pjmedia_rtcp_stat audio, video;
    own_stream_stats own;
    if (pjmedia_stream_get_rtcp_stat(peer.media->audio_stream, &audio) != PJ_SUCCESS ||
        pjmedia_vid_stream_get_rtcp_stat(stream, &video) != PJ_SUCCESS || read_own_stream(self, 0, &own) != PJ_SUCCESS)
        return PJ_EINVAL;
    const ko_media_params& params = params_of(context);
    // Feedback covers the streams of a connection together, so it is used with exactly one peer
    // and only if configured.
    const bool by_feedback = group_call_is_two_party(group) && params.run_rate_control_with_transport_feedback;
    pjmedia_vid_feedback_stat feedback;
    // Read only when wanted. Otherwise the variable stays unfilled, and the null pointer passed
    // below keeps it from being used.
    if (by_feedback && pjmedia_vid_stream_get_feedback_stat(stream, &feedback) != PJ_SUCCESS)
        return PJ_EINVAL;

    *out = begin_report(context, *self.media, 0);
    // Reached only after all reads have succeeded, so a failure leaves the output empty and not
    // half filled.
    rc_fill_rtcp_report(
        {.peer = peer, .video = video, .audio = &audio, .feedback = by_feedback ? &feedback : nullptr, .own = own}, out,
        summary);
    out->connected_count = static_cast<uint16_t>(group_call_connected_count(group));
    return PJ_SUCCESS;
}

pj_status_t rc_get_audio_rc_data(ko_system_context* context, const ko_participant_snapshot& peer, rc_rtcp_report* out)
{
    if (!context || !out)
        return pj_invalid_arg();
    *out = {};
    // Set before the checks, so the report is marked as audio even when nothing else can be filled
    // in.
    out->kind = RC_REPORT_AUDIO;
    const pjmedia_stream* own = ko_system_context_get_self_audio_stream(context);
    const pjmedia_stream* stream = peer.valid ? peer.media->audio_stream : nullptr;
    pjmedia_rtcp_stat audio;
    // The own stream is needed for its codec parameters, the peer's for the statistics. An invalid
    // peer counts as one without a stream, so its media isn't touched.
    if (!own || !stream || pjmedia_stream_get_rtcp_stat(stream, &audio) != PJ_SUCCESS) {
        PJ_LOG(2, SENDER,
               "Failed to get update audio rc data, self audio stream null %d,peer audio stream null %d, "
               "peer participant null %d",
               !own, !stream, !peer.valid);
        return PJ_EIGNORED;
    }

    const ko_call_info_view call = call_info_of(context);
    out->rr_seq = audio.tx.ext_highest_seq;
    out->loss = static_cast<float>(audio.tx.fraction_lost) * OF_256;
    out->loss_average = static_cast<float>(audio.tx.fraction_lost_average) * OF_256;
    out->rtt = without_file(audio.rtt.normalised.total);
    out->peer_audio_rx_rate = audio.peer.rx_bitrate;
    out->last_rtcp_time = audio.rtcp.reports.last_received;
    out->segment_start = call.active_since;
    out->audio_tx_rate = rate_now(audio.sent.meter);
    // The estimate comes from this audio stream's own estimator, not from the smallest over all
    // peers as for video. Without one the field stays 0 and the report still succeeds.
    if (rbwe* estimator = pjmedia_stream_get_bwe(stream))
        out->min_remote_estimate = bwe_get_last_estimate(estimator);
    else
        PJ_LOG(2, SENDER, "No bwe in audio stream");
    out->initial_bitrate =
        aud_rc_get_init_bitrate(get_effective_rc_params(context), *pjmedia_stream_get_codec_param(own));
    return PJ_SUCCESS;
}

// ---- the call's situation ----

namespace {

bool is_landscape(const ko_participant_snapshot& participant)
{
    // Whatever isn't one of the two portrait positions counts as landscape, including an
    // orientation that isn't known. Portrait and upside down therefore don't differ for the
    // mismatch below.
    return participant.orientation != kDeviceOrientationPortrait &&
           participant.orientation != kDeviceOrientationPortraitUpsideDown;
}

void fill_screens(ko_system_context* context, const ko_call_info_view& call, const ko_device_state& device,
                  rc_call_state* out)
{
    ko_group_call* group = ko_system_context_get_group_call(context);
    // With two parties the peer's own screen counts. In a larger call there is no single peer to
    // ask, so the size kept in the device state is used, unless the aspect ratio fix is on.
    if (group_call_is_two_party(group)) {
        const ko_participant_snapshot self = group_call_snapshot_self(group);
        const ko_participant_snapshot peer = group_call_snapshot_peer(group);
        // The screen size stays at its default when either side is unknown.
        if (!peer.valid || !self.valid)
            return;
        out->peer_screen_width = peer.screen_width;
        out->peer_screen_height = peer.screen_height;
        // A mismatch is noted only if the call follows the peer's orientation. One side upright
        // and the other lying gives true, both lying gives false.
        out->is_orientation_mismatch = call.follow_peer_orientation && is_landscape(self) != is_landscape(peer);
    } else if (out->connected_count > 2 && !params_of(context).enable_group_call_aspect_ratio_fix) {
        out->peer_screen_width = device.peer_screen_width;
        out->peer_screen_height = device.peer_screen_height;
    }
}

}  // namespace

pj_status_t rc_state_update_from_rr(ko_system_context* context, rc_call_state* out)
{
    if (!context || !out)
        return pj_invalid_arg();
    *out = {};
    ko_call_info_view call;
    // On failure the caller gets the status and an output that is already reset.
    if (const pj_status_t status = ko_system_context_get_call_info(context, &call))
        return status;
    const call_media_state& media = media_of(context);
    ko_group_call* group = ko_system_context_get_group_call(context);

    out->battery_drop_per_min = media.device.battery_drop_per_min;
    out->battery_level = media.device.battery_level;
    out->is_charging = media.device.is_charging;
    out->is_group_created_on_server = call.is_group_call_created_on_server;
    out->last_key_update = call.last_key_update;
    out->capture_format = media.capture_format;
    out->network_medium = ko_system_context_get_network_medium(context);
    // Before there is a transport the peer's network counts as none.
    out->peer_network_medium =
        media.transport ? ko_transport_get_peer_network_medium(media.transport, nullptr) : kNetworkMediumNone;
    out->codec_mask = media.codec_mask;
    // Each flag takes one bit of the mask, so both can be true at once.
    out->has_vp8 = media.codec_mask & KO_VIDEO_CODEC_VP8;
    out->has_h264 = media.codec_mask & KO_VIDEO_CODEC_H264;
    out->preview_width = media.preview_width;
    out->preview_height = media.preview_height;
    out->connected_count = group_call_connected_count(group);
    // Asks for the present number of connected: a group that has shrunk from 3 to 2 is no longer
    // counted here, while is_one_to_one goes by max_connected.
    out->is_group_of_more_than_two = call.is_group_call && out->connected_count > 2;
    out->is_one_to_one = is_one_to_one(call);
    out->peer_platform = call.peer_platform;
    out->is_video_call = ko_system_context_is_video_call(context);
    out->device_class = call.device_class;
    out->peer_device_class = call.peer_device_class;
    out->is_in_pip = call.is_in_pip;
    out->pip_since = call.pip_since;
    // Must come after connected_count is set, because fill_screens reads it from the output.
    fill_screens(context, call, media.device, out);

    // Without own media the two flags stay false. They look at the first stream only.
    if (const participant_media* self = group_call_self_media(group)) {
        const participant_vid_stream_slot& slot = self->vid_stream_slot[0];
        out->has_active_ltr = slot.vid_stream && pjmedia_vid_stream_is_ltr_active(slot.vid_stream);
        out->shares_document = slot.is_screen_content;
    }
    // One connected peer that shares its screen is enough; the own participant is left out, since
    // this is about what comes in.
    for (const ko_participant_snapshot& peer : ko_participants_of(group))
        out->receives_screen |= peer.is_connected && !peer.is_self && peer.is_sharing_screen;
    return PJ_SUCCESS;
}
