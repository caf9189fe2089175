/// The bitrate controller of a group call: this client's own way of sharing the bandwidth out.

#include "bitrate_controller.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <ko/stopwatch.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/audio_rate_control.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/ts_logger.h>

#include <pj/bounded_text.h>
#include "downlink_settings.h"
#include "video_allocation.h"

namespace {

// Works out what this client sends in a group call and at which rates. A round gathers the call's
// state into an `sfu_step`, measures the links of all participants, reserves room for the voices
// and updates the own voice. While the camera is on, it goes on to allocate the pictures, fit the
// result to the former one, apply the rates and publish them. The controller carries state from
// round to round: the video rates of the last allocation feed the next reservation, and its time
// stamps turn rounds into durations for the statistics.
constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";

}  // namespace

// ---- making ----

pj_status_t ko_trov_sfu_bitrate_controller_create(pj_pool_t* pool, ko_trov_sfu_bitrate_controller** out)
{
    if (!out)
        return pj_invalid_arg();
    auto* controller = pj_pool_new<ko_trov_sfu_bitrate_controller>(pool);
    auto* downlink = pj_pool_new<sfu_downlink_settings>(pool);
    // Both objects belong to the pool, so nothing is released when one of them is missing. `out`
    // is written only after both exist.
    if (!controller || !downlink) {
        PJ_LOG(1, SENDER, "%s Memory allocation failed status:%d", __func__, PJ_ENOMEM);
        return PJ_ENOMEM;
    }
    controller->downlink = downlink;
    pj_get_timestamp(&controller->created);
    *out = controller;
    PJ_LOG(3, SENDER, "%s: Created trov sfu bitrate controller.", __func__);
    return PJ_SUCCESS;
}

void ko_trov_sfu_bitrate_controller_update_params(ko_trov_sfu_bitrate_controller* controller,
                                                  const ko_media_params& params, uint32_t init_bitrate)
{
    const auto& control = params.sfu.mcs_params;
    sfu_downlink_settings& downlink = *controller->downlink;
    // The limits go onto this copy, not into the call's parameters. The copy overwrites the whole
    // struct, so it has to come before the limits and the first bitrate.
    downlink.params = params.vid_rc;
    set_downlink_limits(control, true, &downlink.params);
    downlink.params.init_bitrate =
        static_cast<int32_t>(init_bitrate ? init_bitrate : control.downlink_init_target_bitrate);
    // What the rules remember was gathered under the former parameters and must not count for the
    // new ones.
    std::ranges::fill(downlink.rules, dyn_rule_memory{});
}

void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller* controller)
{
    // After this no server result and no fallback counts as having happened, and `created` is the
    // moment of the takeover, no longer that of the making.
    controller->last_server_result = controller->last_fallback = {};
    controller->created = pj_now();
}

// ---- the time-series log ----

void ko_trov_sfu_bitrate_controller_set_ts_logger(ko_trov_sfu_bitrate_controller* controller, ko_ts_logger* logger)
{
    controller->ts_logger = logger;
    // Each stream gets an event of its own. The ids are kept because the deregistering needs them
    // to flush the same events.
    for (int32_t stream = 0; stream < KO_VIDEO_STREAMS; stream++)
        ko_ts_logger_register_event(logger, KO_TS_SFU_VIDEO_TARGET_KBPS, stream, &controller->ts_register_ids[stream]);
    PJ_LOG(4, SENDER, "TS logger injected into bitrate controller");
}

void ko_trov_sfu_bitrate_controller_deregister_ts_logger_events(ko_trov_sfu_bitrate_controller* controller)
{
    for (int32_t& id : controller->ts_register_ids) {
        // An id of -1 means that nothing is registered. The exchange puts it back to -1, so a
        // second call flushes nothing. The logger may be forgotten only after the loop, which
        // still uses it.
        if (id != -1)
            ko_ts_logger_flush_event(controller->ts_logger, KO_TS_SFU_VIDEO_TARGET_KBPS, std::exchange(id, -1));
    }
    controller->ts_logger = nullptr;
}

// ---- statistics ----

void ko_trov_sfu_bitrate_controller_get_stats(const ko_trov_sfu_bitrate_controller* controller,
                                              ko_bitrate_controller_stats* out)
{
    *out = controller->stats;
}

void ko_trov_sfu_bitrate_controller_reset(ko_trov_sfu_bitrate_controller* controller)
{
    // Only the counters start again. The time stamps and `had_two_streams` stay, so a period with
    // two streams that began before the reset is not counted as a new one after it.
    controller->stats = {};
}

// ---- what all steps need ----

std::optional<sfu_step> begin_sfu_step(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media || !media->transport || !media->sfu_controller)
        return std::nullopt;
    ko_trov_mcs* session = ko_transport_get_trov_mcs(media->transport);
    if (!session)
        return std::nullopt;
    // The step owns nothing: it refers to the state of the call, so it must not be kept beyond the
    // hold of the stream mutex under which it was made.
    return sfu_step{
        .context = context,
        .media = *media,
        .params = params_of(context),
        .sfu = sfu_params_of(context),
        .controller = *media->sfu_controller,
        .session = session,
        .group = ko_system_context_get_group_call(context),
    };
}

namespace {

/// Milliseconds since the last time; 0 at first.
uint32_t take_interval(pj_timestamp* last)
{
    // Reading also restarts the stamp, so each measured duration needs a stamp of its own: a
    // second reader of the same one would get almost 0.
    const uint32_t elapsed_ms = ko_stopwatch_is_running(*last) ? ko_stopwatch_elapsed_ms(*last) : 0;
    pj_get_timestamp(last);
    return elapsed_ms;
}

void note_spread_of_downlinks(std::span<const sfu_participant> peers, ko_bitrate_controller_stats* stats)
{
    running_stat downlinks;
    for (const sfu_participant& peer : peers)
        running_stat_add(&downlinks, static_cast<int32_t>(peer.downlink_kbps));
    // This is the standard deviation over the peers: an accumulator of 2,000,000 for 2 peers gives
    // the root of 1,000,000, so 1000 kbps. There must be at least one peer, because the count is
    // the divisor.
    running_stat_add(&stats->peer_downlink_deviation_kbps,
                     static_cast<int32_t>(std::sqrt(downlinks.variance_accumulator / downlinks.count)));
}

/// Would it help when the server corrected errors?
void note_spread_of_losses(const sfu_participant& self, std::span<const sfu_participant> peers,
                           const ko_media_params::server_fec_params& params, uint32_t elapsed_ms,
                           ko_bitrate_controller_stats* stats)
{
    // Loss is a fraction, so 0.05 is compared as 5 percent. A lossy link counts as bad only if it
    // also has more than a certain bandwidth.
    const auto is_bad = [&params](float loss, uint32_t kbps) {
        return loss * 100 > params.high_plr_thresh && kbps > params.high_bw_thresh;
    };
    // This is not the opposite of `is_bad`: little loss or little bandwidth is enough, and a link
    // between the two sets of thresholds is neither good nor bad.
    const auto is_good = [&params](float loss, uint32_t kbps) {
        return loss * 100 < params.low_plr_thresh || kbps < params.low_bw_thresh;
    };
    const auto percent = [peers](auto test) {
        const auto count = std::ranges::count_if(
            peers, [test](const sfu_participant& peer) { return test(peer.downlink_loss, peer.downlink_kbps); });
        // The division rounds down, so 2 of 3 peers are 66 percent. It needs at least one peer.
        return static_cast<size_t>(count) * 100 / peers.size();
    };
    const size_t bad = percent(is_bad);
    const size_t good = percent(is_good);
    // This is the whole time looked at; each of the durations below is a part of it. The first
    // check adds 0 to all of them.
    stats->loss_checked_ms += elapsed_ms;
    if (bad >= params.high_plr_pct_thresh && good >= params.low_plr_pct_thresh)
        stats->mixed_downlinks_ms += elapsed_ms;
    if (is_good(self.uplink_loss, self.uplink_kbps) && bad >= params.majority_thresh)
        stats->only_downlinks_bad_ms += elapsed_ms;
    if (is_bad(self.uplink_loss, self.uplink_kbps) && good >= params.majority_thresh)
        stats->only_uplink_bad_ms += elapsed_ms;
}

}  // namespace

pj_status_t measure_bandwidths(const sfu_step& step, sfu_bandwidths* out)
{
    if (const pj_status_t status = ko_trov_sfu_build_participant_info(step.context, &out->participants))
        return status;
    // The voices are reserved with the videos of the last allocation, since those of this round
    // are not known yet. The participants have to be filled in before.
    ko_trov_sfu_reserve_audio_bandwidth(out->participants, step.allocation(), step.controller.videos, &out->audio);

    const std::span all = out->participants.get();
    // The first entry is this client and the rest are its peers. Without a peer the shares and the
    // deviation below would divide by zero, while the reservation above is already complete.
    if (all.size() < 2)
        return PJ_SUCCESS;
    ko_trov_sfu_bitrate_controller& controller = step.controller;
    note_spread_of_downlinks(all.subspan(1), &controller.stats);
    note_spread_of_losses(all[0], all.subspan(1), step.params.server_fec_plr_thresh,
                          take_interval(&controller.last_loss_check), &controller.stats);
    return PJ_SUCCESS;
}

void log_participants(const sfu_step& step, const sfu_participants& participants, bool force)
{
    // The first call logs in any case, as no stamp is running yet. A forced one restarts the
    // waiting time too.
    if (!force && ko_stopwatch_is_running(step.controller.last_log) &&
        ko_stopwatch_elapsed_ms(step.controller.last_log) < step.allocation().verbose_logging_freq_msec)
        return;
    step.controller.last_log = pj_now();
    constexpr size_t IN_A_LINE = 8;
    // The list is split so that each piece fits into the bounded text: 20 participants give three
    // lines, with 8, 8 and 4 of them.
    for (size_t first = 0; first < participants.count; first += IN_A_LINE) {
        bounded_text<2048> text;
        text.add("num_participants:%zu ", participants.count);
        for (size_t i = first; i < std::min(first + IN_A_LINE, participants.count); i++) {
            const sfu_participant& participant = participants.list[i];
            text.add(
                "participant { dir:%s pid:%d ul_bw:%u dl_bw:%u speaking_enabled:%d speaking_status:%d "
                "audio_bitrate:%u video_bitrate:%u } ",
                i == 0 ? "sending" : "receiving", participant.pid, participant.uplink_kbps, participant.downlink_kbps,
                participant.has_speaker_detection, !participant.is_speaking, participant.audio_bitrate,
                participant.video_bitrate);
        }
        PJ_LOG(3, SENDER, "BWA rc_data {%s}", text.get());
    }
}

// ---- sharing out ----

bool sends_pictures(const sfu_step& step)
{
    const ko_participant_snapshot self = group_call_snapshot_self(step.group);
    return self.valid && ko_system_context_is_video_call(step.context) &&
           participant_snapshot_get_video_state(self) == kVideoStateEnabled;
}

namespace {

/// The call can have two streams of each sender now; `flags` gets what this client has against it.
bool is_simulcast_allowed(const sfu_step& step, uint32_t* flags)
{
    constexpr float LOW_BATTERY = 15;
    const auto& params = step.allocation().video_bwa_params;
    const auto connected = static_cast<int32_t>(group_call_connected_count(step.group));
    // The age of the group and its size rule out a second stream without setting a flag: the flags
    // are for reasons that lie with this client.
    if (ko_stopwatch_elapsed_ms(step.controller.last_group_update) < params.simulcast_delay_since_group_update_msec ||
        connected < params.min_participants_for_simulcast || connected > params.max_participants_for_simulcast)
        return false;

    const ko_device_state& device = step.media.device;
    // The limit is included: 15 percent without a charger sets the flag, 16 does not. A level of 0
    // is not taken as low.
    if (!device.is_charging && device.battery_level > 0 && device.battery_level <= LOW_BATTERY)
        *flags |= SFU_NO_SIMULCAST_ON_BATTERY;
    if (!params.enable_simulcast_for_cellular &&
        ko_system_context_get_network_medium(step.context) == kNetworkMediumCellular)
        *flags |= SFU_NO_SIMULCAST_ON_CELLULAR;
    if (params.disable_sending_simulcast)
        *flags |= SFU_SIMULCAST_SWITCHED_OFF;
    // The reasons are collected without an early return, so one round can count several. The
    // caller has to pass `flags` as 0, because any bit that is already set forbids the second
    // stream.
    return *flags == 0;
}

void count_flags(uint32_t flags, ko_trov_sfu_bitrate_controller* controller)
{
    // The bottleneck and battery counters grow in each round that has their flag, but
    // `two_streams_count` grows only when a period begins. Two streams in two rounds, then a round
    // with only another flag, then two streams again make 2. A round without flags does not end a
    // period.
    ko_bitrate_controller_stats& stats = controller->stats;
    stats.battery_count += (flags & SFU_NO_SIMULCAST_ON_BATTERY) != 0;
    stats.uplink_bottleneck_count += (flags & SFU_UPLINK_TOO_LOW) != 0;
    stats.downlink_bottleneck_count += (flags & SFU_DOWNLINK_TOO_LOW) != 0;
    // One time with two streams counts once.
    if (flags & SFU_TWO_STREAMS)
        stats.two_streams_count += !std::exchange(controller->had_two_streams, true);
    else if (flags != 0)
        controller->had_two_streams = false;
}

/// `elapsed_ms`: since the last one.
void count_allocation(const sfu_allocation& allocation, const ko_bwa_result* former, uint32_t elapsed_ms,
                      ko_bitrate_controller_stats* stats)
{
    // The time that has passed is credited to the former result, because that one was in force
    // meanwhile. In the first round there is none, and only the percentages are added.
    if (former && find_lq_stream(*former) >= 0)
        stats->lq_scheduled_ms += elapsed_ms;
    // A high-quality stream is found only when two streams are in use; a single one counts as
    // low-quality above.
    if (former && find_hq_stream(*former) >= 0)
        stats->hq_scheduled_ms += elapsed_ms;
    running_stat_add(&stats->used_uplink_percent, static_cast<int32_t>(allocation.used_uplink_percent));
    running_stat_add(&stats->used_downlink_percent, static_cast<int32_t>(allocation.used_downlink_percent));
    // Each stream that is switched on or off counts: going from one stream to two adds 1.
    for (size_t i = 0; former && i < BWA_MAX_STREAMS; i++)
        stats->stream_count_changes += former->streams[i].enabled != allocation.result.streams[i].enabled;
}

/// For how long each participant's links have been too weak for pictures.
void note_weak_links(const sfu_step& step, const sfu_participants& participants, const sfu_allocation& allocation)
{
    // The total grows here when a link is found strong again, not during the weak time, so a spell
    // that still lasts is not in it yet.
    const auto note = [](bool is_weak, participant_weak_link* link) {
        if (is_weak)
            ko_stopwatch_start(&link->since);
        else if (ko_stopwatch_is_running(link->since))
            ko_stopwatch_stop_add(&link->since, &link->total_ms);
    };
    for (size_t i = 0; i < participants.count; i++) {
        const ko_participant_snapshot participant = group_call_snapshot_by_pid(step.group, participants.list[i].pid);
        if (!participant.valid)
            continue;
        // Bit `i` belongs to place `i` of the list, not to the pid: a value of 5 means the
        // participants at places 0 and 2. So this must be the same list that the allocation was
        // made from.
        note(allocation.low_uplinks >> i & 1, &participant.media->weak_uplink);
        note(allocation.low_downlinks >> i & 1, &participant.media->weak_downlink);
    }
}

}  // namespace

pj_status_t allocate_pictures(const sfu_step& step, const sfu_bandwidths& bandwidths, uint32_t* flags,
                              ko_bwa_result* result)
{
    const ko_bwa_result* former = step.media.last_bwa_result;
    sfu_allocation allocation;
    const pj_status_t status = ko_allocate_vid_encode_bitrate(
        {
            .participants = bandwidths.participants,
            .audio = bandwidths.audio,
            .params = step.allocation(),
            .min_stream_reserve = step.controller.downlink->params.bwa_min_vid_stream_reserve_bps,
            .is_simulcast_allowed = step.controller.is_simulcast_allowed,
            .previous = former,
        },
        &allocation);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "%s: SFU Bitrate allocation failed with error %d", __func__, status);
        return status;
    }
    // These are kept for the next round's reservation of the voices. After a failure the older
    // ones stay. The new flags are added to those the caller has collected already.
    step.controller.videos = allocation.videos;
    count_allocation(allocation, former, take_interval(&step.controller.last_allocation), &step.controller.stats);
    note_weak_links(step, bandwidths.participants, allocation);
    *flags |= allocation.flags;
    *result = allocation.result;
    return PJ_SUCCESS;
}

pj_status_t ko_trov_sfu_compute_bwa(ko_system_context* context, bool direct)
{
    const std::optional step = begin_sfu_step(context);
    if (!step)
        return PJ_EBUG;
    if (group_call_connected_count(step->group) < 2)
        return PJ_ENOTFOUND;
    sfu_bandwidths bandwidths;
    if (const pj_status_t status = measure_bandwidths(*step, &bandwidths))
        return status;
    const bool has_pictures = sends_pictures(*step);
    // The reserve is in bits per second and has 5000 on top: 40 kbps for the own voice become
    // 45,000. It is set before the voice is updated below.
    if (has_pictures && step->allocation().update_audio_encoder_with_bitrate_reserve)
        aud_rc_set_video_reserve(step->media, static_cast<int32_t>(bandwidths.audio.self_uplink_kbps * 1000 + 5000));
    if (const pj_status_t status = update_voice(*step, bandwidths.participants))
        return status;
    // With the camera off the round ends here as a success: the voice has been adapted, and the
    // last result for the pictures is left alone.
    if (!has_pictures)
        return PJ_SUCCESS;

    log_participants(*step, bandwidths.participants, false);
    uint32_t flags = 0;
    // `allocate_pictures` reads this from the controller, so it has to be decided first.
    step->controller.is_simulcast_allowed = is_simulcast_allowed(*step, &flags);
    ko_bwa_result result;
    if (const pj_status_t status = allocate_pictures(*step, bandwidths, &flags, &result))
        return status;
    // By now both the check for a second stream and the allocation have added their flags, so each
    // round is counted once and completely.
    count_flags(flags, &step->controller);
    // The fitting comes before the applying and the publishing, so that the streams are coded with
    // the same rates that the peers are given.
    ko_trov_sfu_post_process_allocation(step->allocation().video_bwa_params, step->media.last_bwa_result, &result);
    // A failure is only logged: the result is published all the same, and the caller gets the
    // status of the publishing.
    if (const pj_status_t status = apply_rates(*step, bandwidths, result))
        PJ_LOG(1, SENDER, "%s : Failed to update the video encoding bitrate status = %d", __func__, status);
    return ko_trov_sfu_publish_bwa_result(*step, &result, direct);
}
