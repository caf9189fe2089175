/// Group calls whose server shares the bandwidth out: takes its results, and does it itself when the server is silent.

#include <algorithm>

#include <ko/params/sfu.h>
#include <ko/stopwatch.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>

#include "bitrate_controller.h"

namespace {

constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";

/// Nothing is to be shared out while the own camera is off.
bool is_idle(const sfu_step& step)
{
    // If the parameter is off, a step is never idle, even without a picture to send.
    return step.allocation().server_params.check_self_video && !sends_pictures(step);
}

/// What the voice leaves, in kbit/s.
uint32_t find_uplink_for_video(const sfu_bandwidths& bandwidths)
{
    const sfu_participant* self = bandwidths.participants.find(bandwidths.participants.self_pid);
    if (!self) {
        PJ_LOG(1, SENDER, "Uplink bandwidth set to 0. None of the participants matched the self PID.");
        return 0;
    }
    // Taking off no more than there is keeps the unsigned result from wrapping: 500 less 40 for
    // audio leaves 460, but 30 less 40 leaves 0.
    return self->uplink_kbps - std::min(self->uplink_kbps, bandwidths.audio.self_uplink_kbps);
}

uint32_t find_lowest_downlink_for_video(const sfu_bandwidths& bandwidths)
{
    // Stays the result if there is nobody but this client; apply_local_remb asks only when there
    // are at least two participants.
    uint32_t lowest = INT32_MAX;
    for (size_t i = 0; i < bandwidths.participants.count; i++) {
        // The audio list runs parallel to the participants: the same index has to mean the same
        // participant in both.
        const sfu_participant& peer = bandwidths.participants.list[i];
        if (peer.pid != bandwidths.participants.self_pid)
            lowest = std::min(lowest, peer.downlink_kbps - bandwidths.audio.list[i].downlink_kbps);
    }
    return lowest;
}

// ---- results of two streams ----

/// Not worth it there: everybody gets the first stream.
void merge_streams(ko_bwa_result* result)
{
    ko_bwa_stream& second = result->streams[1];
    if (!second.enabled)
        return;
    // The first stream takes over the subscribers but keeps its own rate.
    for (const uint16_t pid : second.get_subscribers())
        add_subscriber(&result->streams[0], pid);
    // Cleared last, since the loop above still reads its subscribers.
    second = {};
}

/// The server counted fewer participants than there are now.
void scale_for_newcomers(const sfu_step& step, ko_bwa_result* result)
{
    const uint32_t connected = group_call_connected_count(step.group);
    // A count of 1 would scale everything to 0, and a count that is not too low needs no
    // correction. Past this point connected is at least 3, so the divisor below is not 0.
    if (result->participant_count <= 1 || result->participant_count >= connected)
        return;
    step.controller.stats.adjusted_for_participants++;
    // This client is not a receiver of its own stream, hence the 1 taken off both. If the server
    // counted 3 and 5 are connected, the scale is 2 / 4 and a stream of 1,000 kbit/s gets 500.
    const float scale = static_cast<float>(result->participant_count - 1) / static_cast<float>(connected - 1);
    for (ko_bwa_stream& stream : result->get_streams()) {
        if (stream.enabled)
            stream.kbps = static_cast<uint32_t>(static_cast<float>(stream.kbps) * scale);
    }
}

void count_used_uplink(const ko_bwa_result& result, const sfu_bandwidths& bandwidths,
                       ko_bitrate_controller_stats* stats)
{
    const sfu_participant* self = bandwidths.participants.find(bandwidths.participants.self_pid);
    // Without a known uplink there is no percentage, and nothing to divide by.
    if (!self || self->uplink_kbps == 0)
        return;
    uint32_t total = 0;
    for (const ko_bwa_stream& stream : result.get_streams())
        total += stream.kbps;
    // 900 of 1,200 kbit/s is recorded as 75. The product is made in 64 bits, so that it cannot
    // overflow.
    running_stat_add(&stats->used_uplink_percent, static_cast<int32_t>(uint64_t{total} * 100 / self->uplink_kbps));
}

// Both the server's result and the one worked out here pass through this. The result is changed in
// place, step by step, then goes to the encoders and is published last.
pj_status_t apply_simulcast(const sfu_step& step, const sfu_bandwidths& bandwidths, ko_bwa_result* result)
{
    if (is_idle(step))
        return PJ_SUCCESS;
    const auto& params = step.allocation().server_params;
    // Merging comes first, so that scaling and capping already work on the streams that will be
    // sent.
    if (params.disable_simulcast_on_cellular &&
        ko_system_context_get_network_medium(step.context) == kNetworkMediumCellular)
        merge_streams(result);
    if (params.adjust_br_on_num_participant_diff)
        scale_for_newcomers(step, result);
    // Capped after the scaling, so that a result which already shrank enough is not counted as
    // capped.
    if (ko_trov_sfu_cap_allocation_by_uplink(find_uplink_for_video(bandwidths), result))
        step.controller.stats.capped_by_uplink++;
    count_used_uplink(*result, bandwidths, &step.controller.stats);
    ko_trov_sfu_post_process_allocation(step.allocation().video_bwa_params, step.media.last_bwa_result, result);
    // A result that could not be applied is not published.
    if (const pj_status_t status = apply_rates(step, bandwidths, *result)) {
        PJ_LOG(1, SENDER, "%s : Failed to update the video encoding bitrate status = %d", __func__, status);
        return status;
    }
    return ko_trov_sfu_publish_bwa_result(step, result, false);
}

// ---- one estimate for all ----

pj_status_t apply_estimate(const sfu_step& step, const sfu_bandwidths& bandwidths, uint32_t bitrate)
{
    PJ_LOG(3, SENDER, "Processing REMB value: %u", bitrate);
    if (is_idle(step))
        return PJ_SUCCESS;
    // The uplink is in kbit/s and the estimate in bit/s. With 1,200 kbit/s left for video, an
    // estimate of 2,000,000 becomes 1,200,000.
    if (const uint32_t uplink = find_uplink_for_video(bandwidths) * 1000; uplink < bitrate) {
        step.controller.stats.capped_by_uplink++;
        PJ_LOG(3, SENDER, "REMB value limited by available uplink bandwidth: %u", uplink);
        bitrate = uplink;
    }
    ko_bwa_result result;
    ko_trov_sfu_populate_allocation_from_remb(bitrate, step.group, &result);
    // A failure here is only logged. The callers see PJ_SUCCESS, and the server's message still
    // counts as received.
    if (const pj_status_t status = apply_rates(step, bandwidths, result))
        PJ_LOG(1, SENDER, "%s : Failed to update the video encoding bitrate status = %d", __func__, status);
    return PJ_SUCCESS;
}

// ---- in place of the server ----

pj_status_t do_local_vid_allocation(const sfu_step& step, const sfu_bandwidths& bandwidths)
{
    constexpr int32_t fixed = 0;
    // Only this one way of reserving for audio is supported here; with another, no pictures are
    // allocated.
    if (step.allocation().audio_reserve_scheme != fixed)
        return PJ_EINVAL;
    uint32_t flags = 0;
    ko_bwa_result result;
    if (const pj_status_t status = allocate_pictures(step, bandwidths, &flags, &result))
        return status;
    // Takes the same path as a result of the server, with its merging, scaling and capping.
    return apply_simulcast(step, bandwidths, &result);
}

pj_status_t apply_local_remb(const sfu_step& step, const sfu_bandwidths& bandwidths)
{
    uint32_t kbps = 0;
    if (const size_t count = bandwidths.participants.count; count > 1)
        kbps = std::min(find_uplink_for_video(bandwidths),
                        find_lowest_downlink_for_video(bandwidths) / static_cast<uint32_t>(count - 1));
    else
        PJ_LOG(1, SENDER, "Only one participant in call. Locally computed REMB value set to 0.");
    PJ_LOG(3, SENDER, "Locally computed REMB value: %u", kbps * 1000);
    // Also applied when it is 0 because nobody else is in the call.
    return apply_estimate(step, bandwidths, kbps * 1000);
}

/// The server, or this client in its place, has just done it.
bool is_fallback_due(const sfu_step& step)
{
    // The later of the two counts, so that after a run of its own the client waits for the same
    // time as after a result from the server.
    const pj_timestamp& last = std::max(step.controller.last_server_result, step.controller.last_fallback,
                                        [](const pj_timestamp& a, const pj_timestamp& b) { return a.u64 < b.u64; });
    // If neither has happened yet, the fallback is due at once.
    return !ko_stopwatch_is_running(last) ||
           ko_stopwatch_elapsed_ms(last) > step.allocation().server_params.msec_to_wait_before_client_bwa_fallback;
}

void count_fallback(ko_trov_sfu_bitrate_controller* controller)
{
    ko_bitrate_controller_stats& stats = controller->stats;
    const pj_timestamp& server = controller->last_server_result;
    stats.fallback_runs++;
    // A new episode starts when the server has spoken since the last run. Server, run, run,
    // server, run makes three runs but two episodes.
    if (!ko_stopwatch_is_running(controller->last_fallback) || controller->last_fallback.u64 < server.u64)
        stats.fallback_episodes++;
    // If the server has never answered, its silence is counted from the creation of the
    // controller.
    const uint32_t silence_ms = ko_stopwatch_elapsed_ms(ko_stopwatch_is_running(server) ? server : controller->created);
    stats.longest_server_silence_ms = std::max(stats.longest_server_silence_ms, silence_ms);
    // Has to stay behind the comparison above, which needs the time of the previous run.
    controller->last_fallback = pj_now();
}

}  // namespace

// Returns whether the uplink was the limit, and changes the rates only then. The rates have to be
// in kbit/s, as the uplink is.
bool ko_trov_sfu_cap_allocation_by_uplink(uint32_t uplink_kbps, ko_bwa_result* result)
{
    auto& [first, second] = result->streams;
    const uint32_t total = first.kbps + (result->stream_count == 2 ? second.kbps : 0);
    // A total that just equals the uplink goes on and counts as capped, though its rates come out
    // unchanged.
    if (uplink_kbps > total)
        return false;
    if (result->stream_count < 2) {
        first.kbps = uplink_kbps;
        return true;
    }
    const uint32_t least = std::min(first.kbps, second.kbps);
    // The smaller stream keeps its rate while it takes less than half, and the larger one gets the
    // rest: 300 and 1,500 under an uplink of 1,000 become 300 and 700. Under 500 they become 250
    // each.
    if (2 * least < uplink_kbps)
        (first.kbps >= second.kbps ? first : second).kbps = uplink_kbps - least;
    else
        first.kbps = second.kbps = uplink_kbps / 2;
    return true;
}

pj_status_t ko_trov_sfu_check_server_bwa_fallback(ko_system_context* context)
{
    const std::optional step = begin_sfu_step(context);
    if (!step)
        return PJ_EBUG;
    if (is_idle(*step) || !is_fallback_due(*step))
        return PJ_SUCCESS;
    // Noted before anything can fail, so that a failed run is not repeated before the wait is
    // over.
    count_fallback(&step->controller);
    PJ_LOG(3, SENDER, "Client BWA is running when server BWA is enabled");
    sfu_bandwidths bandwidths;
    if (const pj_status_t status = measure_bandwidths(*step, &bandwidths))
        return status;
    return step->sfu.enable_trov_sfu_simulcast ? do_local_vid_allocation(*step, bandwidths)
                                               : apply_local_remb(*step, bandwidths);
}

pj_status_t ko_trov_sfu_process_server_sbwa(ko_system_context* context)
{
    const std::optional step = begin_sfu_step(context);
    if (!step)
        return PJ_EBUG;
    bool is_new = false;
    ko_bwa_result result;
    ko_trov_sfu_read_server_bwa(hbh_srtp_relay_session(step->media.hbh_relay), step->sfu.enable_trov_sfu_simulcast,
                                &is_new, &result);
    // A result seen before is not applied again, but still shows that the server is alive and puts
    // the fallback off.
    if (is_new) {
        if (const pj_status_t status = ko_trov_sfu_validate_bwa_result(result, step->group)) {
            // Returns without noting the time of a result, so a server that sends only invalid
            // ones does not hold the fallback back.
            step->controller.stats.invalid_results++;
            PJ_LOG(1, SENDER, "Failed to validate bitrate allocation, status,%d", status);
            return status;
        }
        sfu_bandwidths bandwidths;
        if (const pj_status_t status = measure_bandwidths(*step, &bandwidths))
            return status;
        if (const pj_status_t status = apply_simulcast(*step, bandwidths, &result))
            return status;
    }
    // Restarts the wait of is_fallback_due; any failure above leaves the old time standing.
    step->controller.last_server_result = pj_now();
    return PJ_SUCCESS;
}

pj_status_t ko_trov_sfu_process_server_remb(ko_system_context* context)
{
    const std::optional step = begin_sfu_step(context);
    if (!step)
        return PJ_EBUG;
    uint32_t bitrate = 0;
    // If no estimate can be read, the rates and the time of the last result stay as they are.
    if (const pj_status_t status = hbh_srtp_get_remb(hbh_srtp_relay_session(step->media.hbh_relay), &bitrate))
        return status;
    PJ_LOG(3, SENDER, "REMB value received from server: %u bps", bitrate);
    sfu_bandwidths bandwidths;
    if (const pj_status_t status = measure_bandwidths(*step, &bandwidths))
        return status;
    if (const pj_status_t status = apply_estimate(*step, bandwidths, bitrate))
        return status;
    step->controller.last_server_result = pj_now();
    return PJ_SUCCESS;
}
