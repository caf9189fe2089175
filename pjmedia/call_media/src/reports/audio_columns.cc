/// Columns about sound: the peer's jitter buffer and losses, the own voice, the sound device.

#include <algorithm>
#include <iterator>

#include <ko/participant_list.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/codec.h>
#include <pjmedia/conference.h>
#include <pjmedia/jbuf_terms.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>

#include "reports/columns.h"

using enum fs_column;

namespace {

// Turns the audio state of a call into report columns, some for the row of a peer and some for the
// own row. The peer's row draws on the jitter buffer, receive counters and decoder of the peer's
// stream. The own row draws on the send counters and encoder of the own stream, and on the device,
// bridge and sound port that the call shares. A source that is absent or can't be read leaves its
// columns out instead of reporting zeros. Functions that read the sound port hold the conference
// lock until they return.
constexpr char SENDER[] = "ko_audio_field_stats";

// ---- what the peer's stream lost ----

struct gap_columns {
    // Index into the stream's array of gaps; the columns below receive the totals found there.
    audio_frame_loss_category category;
    fs_column total, ms_1x, ms_2x, ms_4x, ms_8x;
};
// Categories whose five durations all have a column. AUDIO_GAP_ALL and AUDIO_GAP_VOICE_TO_VOICE
// are absent because fill_gaps writes them by hand, to columns of another shape. A new category
// needs just a row here.
constexpr gap_columns GAP_COLUMNS[] = {
    {AUDIO_GAP_NACK_SUCCESS, afl_nack_success_total, afl_nack_success_1x, afl_nack_success_2x, afl_nack_success_4x,
     afl_nack_success_8x},
    {AUDIO_GAP_NACK_FAILURE, afl_nack_failure_total, afl_nack_failure_1x, afl_nack_failure_2x, afl_nack_failure_4x,
     afl_nack_failure_8x},
    {AUDIO_GAP_DISORDER_SUCCESS, afl_dis_prefetch_success_total, afl_dis_prefetch_success_1x,
     afl_dis_prefetch_success_2x, afl_dis_prefetch_success_4x, afl_dis_prefetch_success_8x},
    {AUDIO_GAP_DISORDER_FAILURE, afl_dis_prefetch_failure_total, afl_dis_prefetch_failure_1x,
     afl_dis_prefetch_failure_2x, afl_dis_prefetch_failure_4x, afl_dis_prefetch_failure_8x},
    {AUDIO_GAP_PURE_LOSS, afl_pure_loss_total, afl_pure_loss_1x, afl_pure_loss_2x, afl_pure_loss_4x, afl_pure_loss_8x},
    {AUDIO_GAP_OTHER, afl_other_total, afl_other_1x, afl_other_2x, afl_other_4x, afl_other_8x},
};

// The array reference fixes the length at AUDIO_GAP_CATEGORIES, so the categories can serve as
// indices without a check at run time.
void fill_gaps(const media_report& report, const pjmedia_audio_gaps (&gaps)[AUDIO_GAP_CATEGORIES])
{
    const pjmedia_audio_gaps& all = gaps[AUDIO_GAP_ALL];
    report.add(audio_loss_period_count, all.count);
    report.add(total_audio_frame_loss_ms, all.total_ms);
    report.add(audio_frame_loss_1x_ms, all.ms_1x);
    report.add(audio_frame_loss_2x_ms, all.ms_2x);
    report.add(audio_frame_loss_4x_ms, all.ms_4x);
    report.add(audio_frame_loss_8x_ms, all.ms_8x);
    report.add(call_end_frame_loss_ms, all.last_ms);
    // The columns above are reported for every stream that gets here; those below only where the
    // parameters ask for detail.
    if (!report.params().get_detailed_afl_stats)
        return;

    // Voice to voice gaps have columns for the count, the total, 2x and 8x only, which is why they
    // don't fit the table.
    const pjmedia_audio_gaps& voice = gaps[AUDIO_GAP_VOICE_TO_VOICE];
    report.add(v2v_audio_loss_period_count, voice.count);
    report.add(v2v_total_audio_frame_loss_ms, voice.total_ms);
    report.add(v2v_audio_frame_loss_2x_ms, voice.ms_2x);
    report.add(v2v_audio_frame_loss_8x_ms, voice.ms_8x);
    for (const gap_columns& columns : GAP_COLUMNS) {
        const pjmedia_audio_gaps& each = gaps[columns.category];
        report.add(columns.total, each.total_ms);
        report.add(columns.ms_1x, each.ms_1x);
        report.add(columns.ms_2x, each.ms_2x);
        report.add(columns.ms_4x, each.ms_4x);
        report.add(columns.ms_8x, each.ms_8x);
    }
}

void fill_rx_counters(const media_report& report, const pjmedia_stream_rx_counters& rx)
{
    report.add(dtx_rx_duration_t, rx.dtx.duration_ms);
    report.add(dtx_rx_count, rx.dtx.periods);
    report.add(dtx_rx_total_count, rx.dtx.full_periods);
    report.add(dtx_rx_byte_frame_count, rx.dtx.byte_frames);
    report.add(dtx_rx_total_frame_count, rx.dtx.frames);
    report.add(audio_nack_req_pkts_sent, rx.nacks_sent);
    report.add(audio_nack_rtp_retransmit_req_count, rx.retransmits_requested);
    report.add(audio_nack_rtp_retransmit_recvd_count, rx.retransmits_received);
    report.add(audio_nack_rtp_retransmit_discard_count, rx.retransmits_discarded);
    fill_gaps(report, rx.gaps);
    report.add(audio_rtx_pkt_processed, rx.late_packets);
    report.add(audio_rtx_pkt_discarded, rx.late_discarded);
    report.add(audio_inband_fec_decoded, rx.inband_fec_frames);
    report.add(audio_ulp_fec_recovered, rx.ulp_fec_packets);
    // Frames per packet, times a thousand to keep the fraction: 250 frames in 100 packets give
    // 2500. Without packets there is no average, and the test also prevents a division by zero.
    // The floating factor comes first, so that the division isn't done in integers.
    if (rx.packets != 0)
        report.add(audio_rx_avg_fpp, 1000.0 * rx.frames / rx.packets);
    report.add(audio_num_piggyback_rx_pkt, rx.piggybacked_packets);
}

// Kept apart from fill_rx_counters because the caller adds these columns only for streams with
// capping enabled. Both work on the same copy of the counters, so their values belong to one
// moment.
void fill_capping(const media_report& report, const pjmedia_stream_rx_counters& rx)
{
    report.add(stream_paused_time_ms, rx.paused_ms);
    report.add(stream_dropped_pkts, rx.pause_skipped_seqs);
    report.add(stream_transitions_to_paused, rx.pauses);
    report.add(paused_rtcp_count, rx.pause_notifications);
    report.add(audio_pkts_not_trigger_out_of_paused, rx.packets_in_pause);
}

// ---- the own voice ----

void fill_tx_counters(const media_report& report, const pjmedia_stream_tx_counters& tx)
{
    report.add(dtx_tx_duration_t, tx.dtx.duration_ms);
    report.add(dtx_tx_count, tx.dtx.periods);
    report.add(dtx_tx_byte_frame_count, tx.dtx.byte_frames);
    report.add(dtx_tx_total_frame_count, tx.dtx.frames);
    report.add(audio_nack_rtp_retransmit_sent_count, tx.retransmits_sent);
    report.add(audio_nack_rtp_retransmit_fail_count, tx.retransmits_failed);
    report.add(audio_nack_req_pkts_processed, tx.nacks_received);
    report.add(audio_rtx_pkt_sent, tx.rtx_sent);
    report.add(audio_inband_fec_encoded, tx.inband_fec_frames);
    report.add(audio_tx_ulp_fec_pkts, tx.ulp_fec_packets);
    report.add(audio_num_piggyback_tx_pkt, tx.piggybacked_packets);
    report.add(audio_codec_encoded_throttled_voice_frames, tx.voice_frames);

    // The order must follow the buckets of tx.bitrates.ms, as the loop pairs them by index: a
    // duration at index 1 goes to audio_target_6_10_ms.
    constexpr fs_column BITRATE_COLUMNS[] = {audio_target_0_6_ms,   audio_target_6_10_ms,  audio_target_10_15_ms,
                                             audio_target_15_20_ms, audio_target_20_30_ms, audio_target_30_plus_ms};
    // Stops the build when a bucket is added without a column, which would otherwise be dropped
    // silently. The array's type is used instead of the array, since tx is a reference and its
    // value isn't known at compile time.
    static_assert(std::size(BITRATE_COLUMNS) == std::size(decltype(tx.bitrates.ms){}));
    for (size_t i = 0; i < std::size(BITRATE_COLUMNS); i++)
        report.add(BITRATE_COLUMNS[i], tx.bitrates.ms[i]);
    report.add(audio_target_bitrate_drops, tx.bitrates.drops);
}

/// Each peer's stream tells its peer how good it sounds.
uint32_t count_quality_messages(const media_report& report)
{
    // The count sits on the receiving side of each peer's stream, so the own total is a sum over
    // peers: streams with 3 and 4 messages give 7. The own stream and participants without a
    // stream add nothing.
    uint32_t count = 0;
    for (const ko_participant_snapshot& each : ko_participants_of(ko_system_context_get_group_call(report.context)))
        if (const pjmedia_stream* stream = each.media->audio_stream; stream && !each.is_self)
            count += pjmedia_stream_get_counters(stream).rx.aqs_sent;
    return count;
}

void fill_encoder(const media_report& report, pjmedia_stream* stream)
{
    pjmedia_codec_stat codec;
    // The order matters: codec isn't initialised here, so is_valid may be read only after the call
    // succeeded. A result that isn't valid leaves out all encoder columns.
    if (pjmedia_stream_get_codec_stat(stream, PJMEDIA_DIR_ENCODING, &codec) != PJ_SUCCESS || !codec.enc.is_valid)
        return;
    report.add(avg_encode_t, codec.enc.avg_encode_time);
    report.add(avg_target_bitrate, codec.enc.avg_target_bitrate);
    report.add(encoder_comp_stepdowns, codec.enc.complexity);
    report.add(opus_version, codec.enc.library);
    report.add(audio_codec_encoded_fec_frames, codec.enc.fec_packets);
    report.add(audio_codec_encoded_voice_frames, codec.enc.voice_frames);
    report.add(audio_codec_encoded_non_voice_frames, codec.enc.non_voice_frames);
    report.add(audio_swb_duration_ms, codec.enc.swb_duration_ms);
}

// ---- the device, by the samples that it took and gave ----

uint32_t samples_per_frame(const media_report& report)
{
    // The device's frame size wins if it is set, else the bridge's is used: 0 and 320 give 320.
    // The result is zero when neither is set, so callers must test it before dividing.
    const ko_sound_rates& rates = report.media().sound_rates;
    return rates.device_samples_per_frame ? rates.device_samples_per_frame : rates.conf_samples_per_frame;
}

// Needs a frame_size other than zero, which fill_device_rates makes sure of.
void fill_silence(const media_report& report, uint32_t frame_size)
{
    const ko_audio_callback_counters& counters = report.media().callback_counters;
    // Integer division leaves out a frame that is not yet full: 48100 samples at 480 a frame are
    // 100 frames. Fewer samples than one frame give zero, and the test below then avoids dividing
    // by it.
    const uint32_t frames = counters.rec_sample_count / frame_size;
    if (frames == 0 || !report.params().media.silence_detection.enable_silence_detection)
        return;
    // The counters are loaded explicitly because a variadic log call needs plain numbers.
    PJ_LOG(3, SENDER,
           "voip-call/ko_call_get_field_stats silence detection. recorded = %d. record total frames = %d, silence "
           "frames = %d, max energy frames = %d",
           counters.rec_sample_count.load(), frames, counters.silent_rec_frames.load(),
           counters.loud_rec_frames.load());
    // Percentages of the whole recording: 25 silent frames out of 100 give 25.
    report.add(call_record_silence_ratio, 100.0 * counters.silent_rec_frames / frames);
    report.add(call_record_max_energy_ratio, 100.0 * counters.loud_rec_frames / frames);
}

/// Of the last seconds.
void fill_recent_frame_rates(const media_report& report, uint32_t frame_size)
{
    // The samples form a ring, in which sample_count keeps growing and its remainder by SIZE is
    // the slot to be written next.
    const ko_sound_health& audio = report.media().sound_health;
    constexpr uint32_t SIZE = std::size(decltype(audio.samples){});
    // Until the ring has gone round, the slot read as the oldest may not hold a sample, so nothing
    // is reported for short calls.
    if (audio.sample_count <= SIZE)
        return;
    // The slot to be overwritten next holds the oldest sample, the one before it the newest. With
    // a SIZE of 4 and a count of 6, these are slots 2 and 1.
    const ko_audio_health_sample& oldest = audio.samples[audio.sample_count % SIZE];
    const ko_audio_health_sample& newest = audio.samples[(audio.sample_count - 1) % SIZE];
    const uint32_t msec = pj_elapsed_msec(&oldest.time, &newest.time);
    // Two samples within the same millisecond give no rate, and would divide by zero below.
    if (msec == 0)
        return;
    // Turns a difference in samples into frames per second: 32000 samples at 320 a frame within
    // 2000 ms are 50 frames per second. One factor serves both directions, as they share the frame
    // size.
    const double frames_ps = 1000.0 / frame_size / msec;
    report.add(call_recent_record_frames_ps, (newest.rec_sample_count - oldest.rec_sample_count) * frames_ps);
    report.add(call_recent_playback_frames_ps, (newest.play_sample_count - oldest.play_sample_count) * frames_ps);
}

// The steps run from the least demanding to the most: restarts need active audio, silence needs a
// frame size, and the rates need both.
void fill_device_rates(const media_report& report)
{
    if (report.audio_active_ms != 0) {
        report.add(call_audio_restart_count, report.media().sound_health.restarts);
        report.add(call_audio_restart_reason, report.media().sound_health.restart_reasons);
        // Comes from the participant and not from the sound health, but is likewise reported only
        // if audio was active at some time.
        report.add(call_ended_interrupted, report.self.is_interrupted);
    }
    const uint32_t frame_size = samples_per_frame(report);
    if (frame_size == 0)
        return;
    // Called before the test of the active time because its ratios compare frames with frames and
    // need no duration.
    fill_silence(report, frame_size);
    if (report.audio_active_ms == 0)
        return;
    const ko_audio_callback_counters& counters = report.media().callback_counters;
    // Averages over the whole active time of the audio, whereas fill_recent_frame_rates uses the
    // same formula on the span of its ring.
    const double frames_ps = 1000.0 / frame_size / report.audio_active_ms;
    report.add(call_record_frames_ps, counters.rec_sample_count * frames_ps);
    report.add(call_playback_frames_ps, counters.play_sample_count * frames_ps);
    fill_recent_frame_rates(report, frame_size);
}

void fill_bridge(const media_report& report)
{
    pjmedia_conf* const bridge = report.media().conf_bridge;
    if (!bridge)
        return;
    uint32_t underflows, overflows;
    // With encode offload the bridge isn't asked, and fill_callbacks fills
    // audio_put_frame_overflow_ps from the sound port instead. The two conditions must stay
    // opposites, so that the column has one source.
    if (!report.params().media.audio_encode_offload &&
        pjmedia_conf_get_delay_buf_stats(bridge, &underflows, &overflows) == PJ_SUCCESS) {
        report.add(audio_get_frame_underflow_ps, underflows);
        report.add(audio_put_frame_overflow_ps, overflows);
    }
    int32_t percent;
    // A share outside 0 to 100 is no percentage, so the column is left out rather than clamped.
    if (pjmedia_conf_get_avg_mixed_pct(bridge, &percent) == PJ_SUCCESS && percent >= 0 && percent <= 100)
        report.add(aud_stream_mix_pct, percent);
}

// ---- the sound port ----

void fill_echo(const media_report& report, const pjmedia_snd_port_stat& port)
{
    // Drops a value outside its range instead of clamping it, so an odd reading can't pass for a
    // real one. Both limits are included: a likelihood of 0 or 100 is reported, -1 is not.
    const auto add_within = [&report](fs_column column, int32_t value, int32_t lowest, int32_t highest) {
        if (value >= lowest && value <= highest)
            report.add(column, value);
    };
    add_within(call_echo_likelihood, port.echo.likelihood, 0, 100);
    add_within(call_echo_likelihood_before_ec, port.echo.likelihood_before, 0, 100);
    add_within(call_echo_energy, port.echo.energy, 0, 100);
    // The range starts at 1, so zero time spent on cancelling leaves the column out, unlike the
    // three values above.
    add_within(echo_cancellation_ms_per_sec, port.echo.cancel_ms_per_sec, 1, 1000);
    report.add(echo_cancelled_frame_count, port.echo_frames);
    report.add(echo_estimated_frame_count, port.echo_frames_checked);
    report.add(echo_speaker_mode_frame_count, port.echo_frames_speaker_mode);
    report.add(echo_max_converge_frame_count, port.longest_echo_run);
    report.add(echo_cancellation_num_loops, port.echo_runs);
    // The index picks the threshold: 0 is for 40, 1 for 50 and 2 for 60.
    report.add(echo_prob_gte_40_frm_cnt, port.echo.probability_counts[0]);
    report.add(echo_prob_gte_50_frm_cnt, port.echo.probability_counts[1]);
    report.add(echo_prob_gte_60_frm_cnt, port.echo.probability_counts[2]);
}

void fill_callbacks(const media_report& report, const pjmedia_snd_port_stat& port)
{
    // A callback is late only beyond this limit: 5000 ms of quiet still pass, 5001 ms count as
    // stopped.
    constexpr uint32_t LONGEST_GAP_MS = 5000;
    report.add(avg_play_cb_t, port.play_avg_elapsed_ms);
    report.add(avg_play_cb_intv_t, port.play_avg_interval_ms);
    report.add(audio_play_cb_latency_gte_max_cnt, static_cast<double>(port.play_long_calls));
    report.add(audio_play_cb_interval_gt_default_cnt, static_cast<double>(port.play_long_intervals));
    report.add(avg_record_cb_t, port.rec_avg_elapsed_ms);
    report.add(avg_record_cb_intv_t, port.rec_avg_interval_ms);
    report.add(avg_clock_cb_t, port.clock_avg_elapsed_ms);
    // An interruption counts as stopped for both callbacks, whatever their times. Otherwise the
    // last call must lie before the report's own time: one that ran after that time was taken
    // would give a negative span, which wraps to a huge unsigned number and looks like a long
    // stop.
    const auto has_stopped = [&report](const pj_timestamp& last) {
        return report.self.is_interrupted ||
               (last.u64 < report.now.u64 && pj_elapsed_msec(&last, &report.now) > LONGEST_GAP_MS);
    };
    report.add(call_playback_callback_stopped, has_stopped(port.last_play_callback));
    report.add(call_record_callback_stopped, has_stopped(port.last_rec_callback));
    // The columns below belong to encode offload; without it the overflows come from fill_bridge.
    if (!report.params().media.audio_encode_offload)
        return;
    // Overflows per second of the active call: 30 within 60000 ms give 0.5. An inactive call has
    // no duration to divide by.
    if (report.active_ms != 0)
        report.add(audio_put_frame_overflow_ps, 1000.0 * port.buffer_overflows / report.active_ms);
    report.add(record_circular_buffer_frame_count, port.clock_avg_buffered_frames);
}

void fill_loudness(const media_report& report, const pjmedia_snd_port_stat& port)
{
    // Mean and extremes mean nothing before the first value, so each side is reported only once it
    // has one. Microphone and speaker are tested apart, as either can run without the other.
    if (const running_stat& mic = port.rec_recent_power; mic.count > 0) {
        report.add(mic_avg_power, mic.mean);
        report.add(mic_max_power, mic.max);
    }
    if (const running_stat& speaker = port.play_recent_power; speaker.count > 0) {
        report.add(speaker_avg_power, speaker.mean);
        report.add(speaker_max_power, speaker.max);
        report.add(speaker_min_power, speaker.min);
    }
}

}  // namespace

// ---- the row of a peer ----

void fill_audio_jb_field_stats(const media_report& report)
{
    pjmedia_jbuf_state jb;
    // The state is filled by the call, so a failure has to end the function before any field is
    // read; the row then has no jitter buffer columns at all.
    if (pjmedia_stream_get_jbuf_state(report.peer.media->audio_stream, &jb) != PJ_SUCCESS)
        return;
    report.add(jb_lost, jb.lost);
    report.add(jb_avg_delay, jb.delay.mean);
    report.add(jb_min_delay, jb.delay.min);
    report.add(jb_max_delay, jb.delay.max);
    report.add(jb_last_delay, jb.delay.last);
    report.add(jb_discards, jb.discard);
    report.add(jb_empties, jb.empty);
    report.add(jb_non_speech_discards, jb.shrink_discard);
    report.add(jb_gets, jb.gets);
    report.add(jb_puts, jb.puts);
    report.add(jb_avg_delay_uniform, jb.delay_uniform.mean);
    report.add(jb_avg_target_size, jb.estimated_target.mean);
    report.add(jb_avg_disorder_target_size, jb.disorder_target.mean);
    report.add(jb_max_disorder_target_size, jb.disorder_target.max);
    report.add(jb_total_empty_periods, jb.total_empty_periods);
    report.add(jb_empty_periods_1x, jb.empty_periods_1x);
    report.add(jb_empty_periods_2x, jb.empty_periods_2x);
    report.add(jb_empty_periods_4x, jb.empty_periods_4x);
    report.add(jb_empty_periods_8x, jb.empty_periods_8x);
    report.add(jb_voice_frames, jb.voice);
    report.add(audio_jb_resets, jb.resets_full);
    report.add(audio_jb_resets_partial, jb.resets_partial);

    // The same five figures follow for two ways of finding the target size, first from the put
    // histogram, then from the disorder distances. Keep the groups parallel, since swapping a
    // source between them would still compile.
    report.add(jb_get_from_put_hist, jb.from_put_hist.gets);
    report.add(jb_avg_delay_from_put_hist, jb.from_put_hist.avg_delay);
    report.add(jb_avg_target_size_from_put_hist, jb.from_put_hist.avg_target);
    report.add(jb_max_delay_from_put_hist, jb.from_put_hist.max_delay);
    report.add(jb_max_target_size_from_put_hist, jb.from_put_hist.max_target);
    report.add(jb_get_from_disorder_distance_hist, jb.from_disorder_hist.gets);
    report.add(jb_avg_delay_from_disorder_distance_hist, jb.from_disorder_hist.avg_delay);
    report.add(jb_avg_target_size_from_disorder_distance_hist, jb.from_disorder_hist.avg_target);
    report.add(jb_max_delay_from_disorder_distance_hist, jb.from_disorder_hist.max_delay);
    report.add(jb_max_target_size_from_disorder_distance_hist, jb.from_disorder_hist.max_target);
    report.add(jb_avg_target_size_added_from_disorder_distance_hist, jb.avg_disorder_added);
    report.add(jb_max_target_size_added_from_disorder_distance_hist, jb.max_disorder_added);
    report.add(jb_avg_put_hist_target_size, jb.avg_put_hist_target);
    report.add(jb_max_put_hist_target_size, jb.max_put_hist_target);
}

// The caller passes in the RTCP statistics, while everything else is read from the peer's stream
// here. A peer without a stream gets none of these columns, not even those that audio could
// supply.
void fill_audio_rx_field_stats(const media_report& report, const pjmedia_rtcp_stat& audio)
{
    pjmedia_stream* const stream = report.peer.media->audio_stream;
    if (!stream)
        return;
    pjmedia_stream_info info;
    pjmedia_stream_copy_info(stream, &info);
    // Copied once, so that the loss and capping columns further down describe the same moment.
    const pjmedia_stream_counters counters = pjmedia_stream_get_counters(stream);
    report.add(audio_nack_hbh_enabled, info.hbh_nack);
    fill_rx_counters(report, counters.rx);
    // Requests that came from the peer are taken from RTCP and for the current interval; those
    // sent to it are in the stream's counters.
    report.add(audio_nack_req_pkts_recvd, audio.interval.nacks_received);

    pjmedia_codec_stat codec;
    // A decoder that can't be read costs only its own four columns, and the capping below is still
    // reported.
    if (pjmedia_stream_get_codec_stat(stream, PJMEDIA_DIR_DECODING, &codec) == PJ_SUCCESS) {
        report.add(avg_decode_t, codec.dec.avg_decode_time);
        report.add(audio_codec_received_fec_frames, codec.dec.fec_packets);
        report.add(audio_codec_decoded_plc_frames, codec.dec.plc_frames);
        report.add(audio_codec_decoded_fec_frames, codec.dec.fec_frames);
    }
    // The switch is read from the stream's own tuning, not from the parameters of the report, so
    // it can differ between peers.
    if (info.tuning.capping.enable_audio_capping_on_duvezar)
        fill_capping(report, counters.rx);
}

// ---- the own row ----

void fill_call_sampling_rate_field_stats(const media_report& report)
{
    const ko_sound_rates& rates = report.media().sound_rates;
    // The frame size serves as the sign that the bridge's rates are set; the clock rate itself
    // isn't tested.
    if (rates.conf_samples_per_frame != 0)
        report.add(call_sampling_rate, rates.conf_clock_rate);
}

// The own stream is the condition for the whole group: without it the device and bridge columns
// are left out too, although their values don't come from the stream.
void fill_audio_tx_field_stats(const media_report& report)
{
    pjmedia_stream* const stream = report.self.media->audio_stream;
    if (!stream)
        return;
    fill_tx_counters(report, pjmedia_stream_get_counters(stream).tx);
    // Gathered from the peers' streams, since the messages are counted there and not in the own
    // stream's counters.
    report.add(total_aqs_msg_sent, count_quality_messages(report));
    fill_encoder(report, stream);
    fill_device_rates(report);
    fill_bridge(report);
}

void fill_audio_echo_field_stats(const media_report& report)
{
    // Taken before snd_port is read and held to the end, so the pointer can't be fetched outside
    // the lock and used within it.
    const ko_conf_mutex_guard lock;
    pjmedia_snd_port_stat port;
    pjmedia_snd_port* const sound = report.media().snd_port;
    if (!sound || pjmedia_snd_port_get_stat(sound, &port) != PJ_SUCCESS)
        return;
    fill_echo(report, port);
    // Comes from the call, yet is reported only when the sound port could be read.
    report.add(call_audio_output_route, report.call.audio_route);
    fill_callbacks(report, port);
    fill_loudness(report, port);
    report.add(ko_short_freeze_count, port.short_freezes);
    report.add(ko_reconnect_freeze_count, port.reconnect_freezes);
    report.add(ko_long_freeze_count, port.long_freezes);
}

void fill_audio_device_field_stats(const media_report& report)
{
    const ko_conf_mutex_guard lock;
    pjmedia_snd_port* const sound = report.media().snd_port;
    // Starts as zeros, and is filled by position only if the port exists and has a sound stream.
    // The tests run in that order because the second already needs the port.
    double device[PJMEDIA_SND_PORT_DEVICE_STATS] = {};
    if (!sound || !pjmedia_snd_port_get_snd_stream(sound) ||
        pjmedia_snd_port_get_device_stats(sound, device) != PJ_SUCCESS)
        return;
    // The indices follow the layout of pjmedia_snd_port_get_device_stats. Positions 4 and 5 have
    // no column here, so the jump from 3 to 6 is not a slip in the numbering.
    report.add(audio_device_issues, device[0]);
    report.add(audio_device_last_issue, device[1]);
    report.add(audio_device_switch_count, device[2]);
    report.add(audio_device_switch_duration, device[3]);
    report.add(mic_stop_duration, device[6]);
    report.add(speaker_start_duration, device[7]);
    report.add(speaker_stop_duration, device[8]);
}
