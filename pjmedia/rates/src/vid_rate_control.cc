/// The rate control of one own video stream, step by step.

#include <pjmedia/vid_rate_control.h>

#include <algorithm>
#include <cmath>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/participant_bwe.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/vid_stream.h>

#include "vrc_step.h"

namespace {

// Finds the bitrate of one video stream from the estimate, the limits and the voice's reserve, and
// hands it on with the encoder settings. ko_vid_rate_control_update does a whole step on a
// vrc_step that lives only for the call; what must last is kept in ko_vid_rate_control. Limits
// come from the config that the previous step or vrc_copy_config left, since the rules replace it
// only later in the step. rc_init_video_encoder_settings uses the same parts before there is a
// stream to tell. The remaining functions set up the record or give access to its values.
constexpr char const* SENDER = VRC_SENDER;

/// The lower of two limits; 0 is none.
template <class T>
T lower_limit(T a, T b)
{
    // If either is 0, the larger one is the only real limit: 500 and 0 give 500, 500 and 300 give
    // 300, and two zeros stay 0.
    return a > 0 && b > 0 ? std::min(a, b) : std::max(a, b);
}

bool was_lately(const pj_timestamp& last, const pj_timestamp& now, uint32_t msec)
{
    // A stamp of 0 means it never happened. With an msec of 0 nothing is recent, which switches
    // the waiting off for callers.
    return last.u64 && pj_elapsed_msec(&last, &now) < msec;
}

void log_value(const ko_vid_rate_control& control, vrc_ts_event event, int32_t value)
{
    // The event is the index into both SERIES and ts_registers. Its enumerators, this list and the
    // one in ko_vid_rate_control_set_ts_logger must keep the same order, or values land in the
    // wrong series.
    static constexpr ko_ts_event SERIES[] = {KO_TS_VIDEO_ENCODE_KBPS, KO_TS_VIDEO_FEC_RATIO, KO_TS_AUDIO_RESERVED_KBPS,
                                             KO_TS_PEER_REMOTE_BWE, KO_TS_VRC_VIDEO_TARGET_KBPS};
    if (!control.ts_logger)
        return;
    const pj_timestamp now = pj_now();
    ko_ts_logger_log_event(control.ts_logger, SERIES[event], control.ts_registers[event], now, value, true);
}

// ---- limits ----

/// Of users who want to save data.
int32_t vrc_get_low_data_bitrate(const vrc_step& step)
{
    const bool saves_data = step.params->rc.low_data_usage && step.state->network_medium != kNetworkMediumWifi;
    // On Wi-Fi, or without the wish to save, the result is 0, which lower_limit takes as no limit.
    return saves_data ? step.params->vid_rc.low_data_usage_bitrate : 0;
}

/// The camera's own rate, and a little above.
uint32_t fps_limit(const vrc_step& step)
{
    const uint32_t margin = step.params->enc_fps_over_capture_fps_threshold;
    const float fps = step.report->encoder.capture_fps;
    // With a margin of 2, a camera at 14.3 fps gives 15 + 2 = 17. Rounding up keeps the limit from
    // falling below the real rate. Without a margin or a known rate there is no limit. The report
    // must be there.
    return margin > 0 && fps > 0 ? margin + static_cast<uint32_t>(std::ceil(fps)) : 0;
}

/// What the voice really sends, with its headers; 0: not known.
int32_t measure_voice(const vrc_step& step, const pj_timestamp& now)
{
    vrc_audio_reserve& audio = step.rate_control->audio;
    // Between measurements, and without an audio stream, the last value is returned again.
    if (step.audio_stream &&
        !was_lately(audio.measured_at, now, step.rate_control->config.min_time_ms_bw_audio_br_calls)) {
        audio.measured = pjmedia_stream_get_min_send_bitrate(step.audio_stream);
        audio.measured_at = now;
    }
    return static_cast<int32_t>(audio.measured);
}

int32_t vrc_get_audio_reserve(const vrc_step& step)
{
    constexpr int32_t LEAST = 5000;
    const ko_vid_rc_params& config = step.rate_control->config;
    vrc_audio_reserve& audio = step.rate_control->audio;
    const pj_timestamp now = pj_now();
    // Until the time is up the former reserve holds, even if the config or the voice has changed
    // since.
    if (was_lately(audio.computed_at, now, config.min_time_ms_bw_ares_upd))
        return audio.reserve;

    int32_t reserve = config.audio_reserve_bps;
    if (config.use_audio_module_br_est) {
        if (const int32_t measured = measure_voice(step, now); measured > 0)
            reserve = measured;
        const int32_t unit = config.real_audio_bps_quant;
        // The reserve is rounded to the nearest whole unit but kept at 5000 or more. With a unit
        // of 2000, 17300 becomes 18000, while 3000 becomes 4000 and is then raised to 5000.
        if (unit > 0)
            reserve = std::max(LEAST, static_cast<int32_t>(std::lround(static_cast<double>(reserve) / unit)) * unit);
    } else if (!step.params->enforce_audio_reserve_bitrate) {
        // A voice that isn't told to keep within its reserve takes more, and a queue would grow.
        reserve = std::max(reserve, measure_voice(step, now));
    }
    // Added after the rounding, so the final reserve need not be a multiple of the unit.
    if (step.audio_stream && pjmedia_stream_has_reserve_bitrate(step.audio_stream))
        reserve += config.aqs_adjustment_bps;
    audio.computed_at = now;
    audio.reserve = reserve;
    return reserve;
}

// ---- the target ----

int32_t target_of_group(const vrc_step& step, int32_t limit)
{
    const auto allocation = static_cast<int32_t>(step.report->sfu.allocation);
    // An allocation of 0 counts as none, and the limit alone decides. The minimum has the last
    // word, even over a lower limit.
    return std::max(step.rate_control->config.min_target_bitrate, lower_limit(allocation, limit));
}

int32_t target_of_two(vrc_step* step, int32_t limit, vrc_step_result* result)
{
    const ko_vid_rc_params& config = step->rate_control->config;
    const pjmedia_flow_control& peer = step->report->peer_flow_control;
    // The peer's limits on width and frame rate are only noted in the step; the encoder settings
    // apply them later. The one on bitrate takes effect here.
    limit = lower_limit(limit, static_cast<int32_t>(peer.bitrate));
    step->max_width = peer.max_width;
    step->max_fps = lower_limit<uint32_t>(step->max_fps, peer.frame_rate);

    auto target = static_cast<int32_t>(sender_bwe_get_target_bitrate(step->estimator));
    const int32_t reserve = step->audio_reserve = vrc_get_audio_reserve(*step);
    // Otherwise result->audio_reserve isn't written and keeps what the caller put there.
    if (step->params->enforce_audio_reserve_bitrate && !config.use_audio_module_br_est)
        result->audio_reserve = reserve;
    // The estimate covers voice and video. One that doesn't exceed the reserve is left whole,
    // since subtracting would leave nothing or less than nothing.
    if (target > reserve)
        target -= reserve;
    if (limit > 0)
        target = std::min(target, limit);
    // The estimator is bounded by what is really used, voice included. An estimate of 300000 with
    // a reserve of 30000 leaves 270000; a limit of 200000 cuts that, and the estimator gets 230000
    // as its upper bound.
    sender_bwe_clamp_bitrate(step->estimator, static_cast<uint32_t>(config.min_target_bitrate),
                             static_cast<uint32_t>(target + reserve));
    return std::max(config.min_target_bitrate, target);
}

/// What an encoder is told is a round number.
int32_t rounded(int32_t target)
{
    constexpr int32_t FINE = 5000, COARSE = 10'000, FIRST_COARSE = 40'000;
    // Rounds down, so that the encoder never gets more than was found: 38700 becomes 35000, and
    // 47000 becomes 40000.
    return target - target % (target < FIRST_COARSE ? FINE : COARSE);
}

// ---- what the encoder gives ----

void note_deviation(ko_vid_rate_control* control, uint32_t fmt_id, int32_t deviation, uint32_t elapsed_ms)
{
    static constexpr int64_t PERCENT[] = {10, 20, 40};
    const int32_t codec = vid_codec_fourcc_to_index(fmt_id);
    if (codec < 0 || deviation == 0)
        return;
    vrc_stats& stats = control->stats;
    stats.is_used[codec] = true;
    auto& row = deviation > 0 ? stats.above_target_ms[codec] : stats.below_target_ms[codec];
    // The steps overlap. With a target of 500000 and an output of 620000 the deviation is 24
    // percent, so the time is added for both 10 and 20 percent, but not for 40.
    for (size_t i = 0; i < std::size(PERCENT); i++) {
        // In 32 bits the product would overflow from a deviation of about 21 Mbps.
        if (std::abs(int64_t{deviation}) * 100 >= control->output.target * PERCENT[i])
            row[i] += elapsed_ms;
    }
}

void vrc_update_encoder_output_stats(const vrc_step& step)
{
    constexpr uint32_t MIN_MS = 1000;
    vrc_output& output = step.rate_control->output;
    const uint32_t msec = step.report->encoder.msec, bytes = step.report->encoder.bytes;
    // This wraps if the time went backwards, but then is_first holds and the value isn't used.
    const uint32_t elapsed_ms = msec - output.msec;
    // A new stream counts from 0.
    const bool is_first = !output.has_sample || bytes < output.bytes || msec < output.msec;
    // The old sample stays in place, so short steps add up: with one every 300 ms, the fourth has
    // 1200 ms to measure.
    if (!is_first && elapsed_ms < MIN_MS)
        return;
    if (!is_first) {
        // Bytes times 8 bits times 1000 ms: 125000 bytes in 2000 ms are 500000 bits a second. The
        // product needs 64 bits from about 537000 bytes on.
        output.bitrate = static_cast<int32_t>(uint64_t{bytes - output.bytes} * 8000 / elapsed_ms);
        const int32_t deviation = output.bitrate - output.target;
        PJ_LOG(4, SENDER, "rc_%d, cur enc output bitrate %d, prev_vid_encoder_target_bitrate %d, d_bitrate %d",
               step.rate_control->stream_id, output.bitrate, output.target, deviation);
        // The codec and target must still be those that produced these bytes, which is why the
        // update calls this before it changes either.
        note_deviation(step.rate_control, step.format.id, deviation, elapsed_ms);
    }
    // A first sample only sets the starting point; the bitrate is left alone.
    output.has_sample = true;
    output.msec = msec;
    output.bytes = bytes;
}

void note_time_to_reach(ko_vid_rate_control* control, int32_t target)
{
    // Each is one below a round rate, so that reaching 250000 exactly counts.
    static constexpr int32_t RATES[] = {249'999, 499'999, 749'999, 999'999, 1'499'999, 1'999'999};
    ko_stopwatch_start(&control->started);
    for (size_t i = 0; i < std::size(RATES); i++) {
        // A 0 marks a rate not reached yet, so only the first time is kept. If a first target of
        // 600000 comes after 4200 ms, the first two entries both become 4200.
        if (control->stats.reached_ms[i] == 0 && target > RATES[i])
            control->stats.reached_ms[i] = static_cast<int32_t>(ko_stopwatch_elapsed_ms(control->started));
    }
}

// The arrows in the text lead from the format that the stream had when the step began to the one
// it has now been given. So this must run after last_target and the new format are set.
void log_status(const vrc_step& step, const pjmedia_format& before, int32_t encoder_target)
{
    constexpr uint32_t INTERVAL_MS = 1000, NO_CPU_FLAGS = 0;  // nobody tells them
    ko_vid_rate_control& control = *step.rate_control;
    // The stopwatch belongs to the stream, so each stream may write one line a second.
    if (ko_stopwatch_is_running(control.status_logged) && ko_stopwatch_elapsed_ms(control.status_logged) < INTERVAL_MS)
        return;
    control.status_logged = {};
    ko_stopwatch_start(&control.status_logged);
    const rc_rtcp_report& report = *step.report;
    const rc_encoder_report& encoder = report.encoder;
    const pjmedia_video_format_detail &old = before.vid, &now = step.format.vid;
    const uint32_t estimate = sender_bwe_get_sender_bitrate(step.estimator);
    const auto percent = [](float share) { return static_cast<int32_t>(share * 100); };
    PJ_LOG(
        3, SENDER,
        "Video encode: rc_%d tgt br: %dk, enc codec: %s -> %s, enc br: %uk -> %dk, enc res %ux%u -> %ux%u, enc fps "
        "%d -> %d, net: %s, v rx br: %uk, v tx br: %uk, a rx br: %uk, a tx br: %uk, key_fr_interv %d -> %d, FEC "
        "rate: %3f, snd bwe: %uk (pre-adj: %uk), rcv bwe: %uk, key fr pkts: %u, avg fr pkts: %u, rcv_est_hit_snd: "
        "%d, plr: recent %d%%/ema %d%%/slide %d%%, fr_dropper: %d -> %d, peer flow ctrl: (br: %ubps, max_w: %d, "
        "fps: %d), br range: (%dk - %dk), low_br: %s, max_fps %d, in fps %2.1f, enc latency ema: %dms, cpu_flags: "
        "0x%X, psnr ctrl: %s (scal:%.2f, enc:%.2f, comb:%.2f), enc codec_impl: %u -> %u,audio_reserve(bps): %d",
        control.stream_id, control.last_target / 1000, pjmedia_fourcc_text(before.id).text,
        pjmedia_fourcc_text(step.format.id).text, old.avg_bps / 1000, encoder_target / 1000, old.width, old.height,
        now.width, now.height, old.fps.den ? old.fps.num / old.fps.den : 0, now.fps.den ? now.fps.num / now.fps.den : 0,
        network_medium_name(step.state->network_medium), report.local_video_rx_rate / 1000, report.video_tx_rate / 1000,
        report.local_audio_rx_rate / 1000, report.audio_tx_rate / 1000, old.key_frame_interval, now.key_frame_interval,
        static_cast<double>(control.fec.ratio), estimate / 1000, step.estimate_before / 1000,
        report.remote_estimate / 1000, encoder.packets_per_key_frame, report.packets_per_frame,
        sender_bwe_get_inflection_reached(step.estimator), percent(report.loss), percent(report.loss_average),
        percent(sender_bwe_get_loss_ratio(step.estimator)), old.enable_frame_dropper, now.enable_frame_dropper,
        report.peer_flow_control.bitrate, report.peer_flow_control.max_width, report.peer_flow_control.frame_rate,
        control.config.min_target_bitrate / 1000, control.config.max_target_bitrate / 1000,
        vrc_get_low_data_bitrate(step) ? "ON" : "OFF", control.config.max_fps, static_cast<double>(encoder.capture_fps),
        static_cast<int32_t>(encoder.encode_ms), NO_CPU_FLAGS, control.psnr_decides ? "ON" : "OFF",
        static_cast<double>(encoder.scaling_psnr.value), static_cast<double>(encoder.encoding_psnr.value),
        static_cast<double>(encoder.combined_psnr.value), old.codec_impl, now.codec_impl, step.audio_reserve);
}

vrc_step begin_step(ko_vid_rate_control* control, ko_system_context* context, const rc_call_state& state)
{
    vrc_step step;
    step.rate_control = control;
    // The step only points to the parameters and the caller's state, so both must outlive it.
    // Stream, report and target are for the caller to fill in.
    step.params = &ko_system_context_get_voip_params(context)->media;
    step.estimator = ko_system_context_get_call_media(context)->sender_bwe[control->stream_id];
    step.state = &state;
    return step;
}

void give_to_encoder(vrc_step* step, int32_t target, ko_system_context* context)
{
    const ko_vid_rate_control& control = *step->rate_control;
    const float factor = control.config.br_adj_factor;
    // step->target has already lost the share for error correction, while target is the whole. If
    // 600000 became 480000 that way, a factor of 0.9 gives 432000, and the encoder is told 430000.
    const int32_t encoder_target = rounded(static_cast<int32_t>(static_cast<float>(step->target) * factor));
    step->format.vid.avg_bps = static_cast<uint32_t>(encoder_target);
    step->format.vid.max_bps = step->format.vid.avg_bps;
    // The shaper gets the whole target, because the packets for error correction pass through it
    // too.
    if (ko_traffic_shaper* shaper = ko_system_context_get_call_media(context)->traffic_shaper)
        ko_traffic_shaper_set_video_bitrate(shaper, target);
    pjmedia_vid_stream_set_enc_format(step->stream, step->format, step->encoder_param, target,
                                      step->state->shares_document);

    log_value(control, VRC_TS_ENCODER_TARGET, encoder_target / 1000);
    log_value(control, VRC_TS_AUDIO_RESERVE, step->audio_reserve / 1000);
    log_value(control, VRC_TS_REMOTE_ESTIMATE, static_cast<int32_t>(step->report->remote_estimate / 1000));
    log_value(control, VRC_TS_TARGET, target / 1000);
}

// ---- error correction ----

/// What the losses ask for.
float wanted_fec_ratio(const vrc_step& step)
{
    const ko_vid_rc_params& config = step.rate_control->config;
    if (config.max_fec_ratio <= 0)
        return 0;
    float ratio = config.min_fec_ratio;
    // The smoothed loss times the factor is capped by max_fec_ratio, but min_fec_ratio holds in
    // any case. Without a report the minimum alone counts.
    if (step.report)
        ratio = std::max(ratio, std::min(config.max_fec_ratio, step.report->loss_average * config.fec_to_packet_loss));
    const float unit = config.fec_quant_step;
    // Cuts down to a whole number of units, so small moves of the loss change nothing: a ratio of
    // 0.2 with a unit of 0.125 gives 0.125.
    return unit > 0 ? std::trunc(ratio / unit) * unit : ratio;
}

/// The ratio doesn't change all the time. True when it did now.
bool settle_fec_ratio(vrc_fec* fec, const ko_vid_rc_params& config, float wanted)
{
    const pj_timestamp now = pj_now();
    // The first ratio is always accepted and reported as a change, even if it is 0, because the
    // stream hasn't heard of any yet. Later ones must differ and wait out fec_hyst_time_ms,
    // upwards as well as downwards.
    if (fec->changed_at.u64 && (wanted == fec->ratio || was_lately(fec->changed_at, now, config.fec_hyst_time_ms)))
        return false;
    fec->ratio = wanted;
    fec->changed_at = now;
    return true;
}

}  // namespace

void vrc_update_fec_ratio(vrc_step* step)
{
    ko_vid_rate_control& control = *step->rate_control;
    const bool has_changed = settle_fec_ratio(&control.fec, control.config, wanted_fec_ratio(*step));
    const float ratio = control.fec.ratio;
    // A ratio outside this range switches error correction off, and the target stays whole.
    const bool is_on = ratio > 0 && ratio <= 1;
    if (step->stream && has_changed && is_on)
        pjmedia_vid_stream_set_fec_ratio(step->stream, ratio, control.config.enable_fec_for_key_frames,
                                         control.config.fec_mode);
    if (step->stream)
        pjmedia_vid_stream_enable_fec(step->stream, is_on);
    if (has_changed)
        log_value(control, VRC_TS_FEC_RATIO, is_on ? static_cast<int32_t>(ratio * 100) : 0);
    // Makes room for the extra packets in each step, not only when the ratio changes, since the
    // target starts afresh each time. At a ratio of 0.25, 600000 becomes 480000 and leaves 120000,
    // a quarter of that, for the correction. The key frame cap must have been applied before.
    if (is_on)
        step->target = static_cast<int32_t>(static_cast<float>(step->target) / (1 + ratio));
}

int32_t ko_vid_rate_control_update(ko_vid_rate_control* rate_control, pjmedia_vid_stream* stream,
                                   pjmedia_stream* audio_stream, ko_system_context* context,
                                   const rc_rtcp_report* report, const rc_call_state& state, vrc_step_result* result)
{
    if (!rate_control || !result) {
        pj_invalid_arg();
        return -1;
    }
    // Nothing in the record has been touched yet, so a refused step leaves no trace. The caller
    // must tell -1 from a bitrate.
    if (!state.is_video_call || !report || pjmedia_vid_stream_get_dir(stream) != PJMEDIA_DIR_ENCODING)
        return -1;
    vrc_step step = begin_step(rate_control, context, state);
    step.stream = stream;
    step.audio_stream = audio_stream;
    step.report = report;
    pjmedia_vid_codec_param codec;
    // Each step starts from the format that the stream holds, not from a copy in the record.
    pjmedia_vid_stream_get_wanted_codec_param(stream, &codec);
    step.format = codec.enc_fmt;
    step.encoder_param = codec.encoder_param;
    // Read before target_of_two clamps the estimator; it serves the log only.
    step.estimate_before = sender_bwe_get_sender_bitrate(step.estimator);

    const int32_t low_data_bitrate = vrc_get_low_data_bitrate(step);
    const int32_t limit = lower_limit(rate_control->config.max_target_bitrate, low_data_bitrate);
    // This must precede target_of_two, which lowers it further to the peer's own limit.
    step.max_fps = fps_limit(step);
    const int32_t target = step.is_group_mode() ? target_of_group(step, limit) : target_of_two(&step, limit, result);

    // Compares the encoder's output with output.target of the previous step, so it must run before
    // that is overwritten below.
    vrc_update_encoder_output_stats(step);
    // From here on the two part: step.target shrinks through the key frame cap and error
    // correction, while target stays the whole rate that is returned.
    step.target = target;
    vrc_update_encoder_settings(&step);
    note_time_to_reach(rate_control, target);
    vrc_update_fec_ratio(&step);
    const bool saves_battery = step.signals.low_battery || step.signals.battery_drop;
    // While the battery is to be spared, the peer's rate is limited to max_target_bitrate, taken
    // from the config that the rules have just produced. Otherwise the low data rate counts, with
    // 0 for none.
    result->peer_bitrate = saves_battery ? rate_control->config.max_target_bitrate : low_data_bitrate;
    rate_control->output.target = step.target;
    rate_control->last_target = target;
    give_to_encoder(&step, target, context);
    log_status(step, codec.enc_fmt, static_cast<int32_t>(step.format.vid.avg_bps));
    return target;
}

void rc_init_video_encoder_settings(ko_system_context* context, int32_t stream_id, uint32_t bitrate,
                                    pjmedia_vid_codec_param* param)
{
    participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    // The stream_id must be that of an existing slot, as it is used as an index right away.
    ko_vid_rate_control* control = self ? self->vid_stream_slot[stream_id].rate_control : nullptr;
    rc_call_state state;
    if (!control || rc_state_update_from_rr(context, &state) != PJ_SUCCESS) {
        pj_invalid_arg();
        return;
    }
    // What the former encoder left must not affect the new one: a running wait would hold back its
    // first size, and own_fps is to come from param again.
    control->format_changed = {};
    control->psnr_decides = false;
    control->has_told_stream = false;
    control->own_fps = {};
    vrc_step step = begin_step(control, context, state);
    step.audio_stream = self->audio_stream;
    step.format = param->enc_fmt;
    step.encoder_param = param->encoder_param;
    // There is no report and no stream here, so the rules see no loss and no round trip time, and
    // only the minimum of error correction applies.
    step.target = static_cast<int32_t>(bitrate);
    vrc_update_encoder_settings(&step);
    vrc_update_fec_ratio(&step);
    // The call above noted the ratio as settled, though no stream got it. Without clearing, the
    // first real step could see no change and never pass the ratio on.
    control->fec = {};  // the stream is still to be told
    param->enc_fmt = step.format;
    param->enc_fmt.vid.avg_bps = static_cast<uint32_t>(step.target);
    param->enc_fmt.vid.max_bps = param->enc_fmt.vid.avg_bps;
    param->encoder_param = step.encoder_param;
}

// ---- the record ----

pj_status_t ko_vid_rate_control_create(pj_pool_t* pool, int32_t stream_id, ko_vid_rate_control** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    auto* control = pj_pool_new<ko_vid_rate_control>(pool);
    if (!control)
        return PJ_ENOMEM;
    control->stream_id = stream_id;
    // A status other than success is handed on, and *out is written only when the record is
    // complete.
    if (const pj_status_t status = ko_pkt_loss_recovery_helper_create(pool, &control->losses))
        return status;
    *out = control;
    return PJ_SUCCESS;
}

void vrc_copy_config(ko_vid_rate_control* rate_control, const ko_vid_rc_params& config)
{
    if (!rate_control) {
        pj_invalid_arg();
        return;
    }
    rate_control->config = config;
    // The next step compares its outcome with the config stored here, so it could miss what this
    // copy changed. Clearing the flag makes it pass on all stream settings.
    rate_control->has_told_stream = false;
}

void vrc_apply_params(ko_vid_rate_control* rate_control, const ko_media_params& params)
{
    if (!rate_control) {
        pj_invalid_arg();
        return;
    }
    // The rules begin anew, without memory of what they decided under the old parameters. The
    // config itself is left to vrc_copy_config.
    std::ranges::fill(rate_control->rule_states, vid_rc_dyn_rule_state());
    plrh_set_config(rate_control->losses, params.vid_rc.plrh_config);
    vrc_audio_issues& issues = rate_control->audio_issues;
    issues = {.config = params.vid_rc.aud_issue_det_config, .last = {}, .loss = {}};
    // The usual weight for an average over N values: a size of 9 gives 2 / 10 = 0.2, and a size of
    // 1 follows the latest value alone. A size of 0 would give 2, which is refused, and the weight
    // keeps its default.
    const float weight = 2 / (static_cast<float>(issues.config.plr_ema_size) + 1);
    if (weight > 0 && weight <= 1)
        issues.loss.weight = weight;
    else
        pj_invalid_arg();
}

pj_status_t ensure_video_sender_bwe(ko_system_context* context, int32_t stream_id)
{
    if (!context)
        return pj_invalid_arg();
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    // The range is checked before the slot is read. An estimator is made only for a stream that
    // exists.
    if (!self || stream_id < 0 || stream_id >= KO_VIDEO_STREAMS || !self->vid_stream_slot[stream_id].vid_stream)
        return PJ_EBUG;
    const call_media_state* media = ko_system_context_get_call_media(context);
    // An estimator that is already there is kept with all it has learned, so repeated calls do no
    // harm.
    return media->sender_bwe[stream_id] ? PJ_SUCCESS : create_video_sender_bwe(context, stream_id);
}

pj_status_t ko_vid_rate_control_set_ts_logger(ko_vid_rate_control* rate_control, ko_ts_logger* logger,
                                              int32_t stream_id)
{
    static constexpr ko_ts_event SERIES[] = {KO_TS_VIDEO_ENCODE_KBPS, KO_TS_VIDEO_FEC_RATIO, KO_TS_AUDIO_RESERVED_KBPS,
                                             KO_TS_PEER_REMOTE_BWE, KO_TS_VRC_VIDEO_TARGET_KBPS};
    if (!rate_control || !logger)
        return pj_invalid_arg();
    // Giving the same logger again must not register its series a second time.
    if (rate_control->ts_logger == logger)
        return PJ_SUCCESS;
    rate_control->ts_logger = logger;
    // Fills ts_registers in the order in which log_value reads it. The logger is only pointed to
    // and must outlive its use here.
    for (size_t i = 0; i < std::size(SERIES); i++)
        ko_ts_logger_register_event(logger, SERIES[i], stream_id, &rate_control->ts_registers[i]);
    PJ_LOG(4, SENDER, "TS logger injected into vid_rate_control for stream %d", stream_id);
    return PJ_SUCCESS;
}

// ---- sound in trouble ----

void vrc_detect_audio_issue(ko_vid_rate_control* rate_control, uint32_t loss_percent)
{
    if (!rate_control) {
        pj_invalid_arg();
        return;
    }
    vrc_audio_issues& issues = rate_control->audio_issues;
    // Only the lowest bit of the mask matters here; without it the average isn't fed either.
    if (!(issues.config.enabled_mask & 1))
        return;
    // Feeding comes first, since the average needs values before it becomes valid. Loss and
    // threshold are both in percent.
    rtcp_ema_filter_update(&issues.loss, static_cast<float>(loss_percent));
    if (!rtcp_ema_filter_is_valid(issues.loss) || issues.loss.value < static_cast<float>(issues.config.plr_threshold))
        return;
    // Renewed with each bad value, so the hold time runs from the last one, not the first.
    issues.last = pj_now();
    PJ_LOG(4, SENDER, "Aud issue, PLR %u, %.2f(ema))", loss_percent, static_cast<double>(issues.loss.value));
}

bool vrc_has_audio_issue(const ko_vid_rate_control* rate_control)
{
    const vrc_audio_issues& issues = rate_control->audio_issues;
    // With a hold_timer_ms of 10000 the trouble lasts until ten seconds after the last bad value.
    // If there was none, the stamp is 0 and the answer is false.
    return was_lately(issues.last, pj_now(), issues.config.hold_timer_ms);
}

// ---- values ----

const ko_vid_rc_params& vrc_get_config(const ko_vid_rate_control* rate_control)
{
    return rate_control->config;
}

uint32_t vrc_get_last_target(const ko_vid_rate_control* rate_control)
{
    // The whole target of the last step, before the key frame cap and error correction. Without a
    // record it is 0.
    return rate_control ? static_cast<uint32_t>(rate_control->last_target) : 0;
}

uint32_t vrc_get_ceiling(const ko_vid_rate_control*)
{
    return 0;
}

bool vrc_is_fast_remb_enabled(const ko_vid_rate_control* rate_control)
{
    return rate_control && rate_control->config.enable_fast_remb;
}

uint32_t vrc_get_encoder_output_bitrate(const ko_vid_rate_control* rate_control)
{
    // This is the rate measured over the last interval of a second or more, not a momentary one.
    return rate_control ? static_cast<uint32_t>(rate_control->output.bitrate) : 0;
}

ko_pkt_loss_recovery_helper* vrc_get_loss_recovery_helper(ko_vid_rate_control* rate_control)
{
    return rate_control ? rate_control->losses : nullptr;
}

void vrc_feed_rtt(ko_vid_rate_control* rate_control, uint32_t rtt_ms)
{
    if (rate_control)
        plrh_process_rtt(rate_control->losses, rtt_ms);
}

void vrc_set_vqm_low_quality(ko_vid_rate_control* rate_control, bool is_low)
{
    if (rate_control)
        rate_control->vqm_wants_low_quality = is_low;
}

void vrc_set_value(ko_vid_rate_control* rate_control, bool is_low)
{
    // Kept apart from vqm_wants_low_quality, so that neither source can cancel the other's wish.
    if (rate_control)
        rate_control->group_wants_low_quality = is_low;
}

vrc_stats vrc_get_stats(const ko_vid_rate_control* rate_control)
{
    // A copy, so what the caller holds doesn't change with later steps or a reset. The record must
    // exist.
    return rate_control->stats;
}

void vrc_reset_stats(ko_vid_rate_control* rate_control)
{
    vrc_stats& stats = rate_control->stats;
    // Only these two tables are emptied; is_used and reached_ms keep their values. Each table is
    // filled as one flat run, its length being its whole size divided by that of one entry.
    for (auto* table : {&stats.above_target_ms, &stats.below_target_ms})
        std::fill_n(&(*table)[0][0], sizeof *table / sizeof(*table)[0][0], 0U);
}
