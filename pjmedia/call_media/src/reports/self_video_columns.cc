/// Columns about the own pictures: the camera, the encoder of either stream, what rate controls told it, and what went
/// out.

#include <algorithm>
#include <cmath>
#include <utility>

#include <ko/stopwatch.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/probing_controller.h>
#include <pjmedia/quality_manager.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/vid_codec.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

#include "reports/columns.h"
#include "reports/video_figures.h"

using enum fs_column;

namespace {

// Turns the state of the own camera, encoders and rate control into columns. For each of the two
// streams read_video() gathers an own_video, and fill_stream() writes the figures both have
// through a table of columns; what exists for the main stream alone is added by the collectors
// that get_self_field_stats() calls. Counts are reported with little condition, while rates need
// at least a second of activity and means need a sample. The sources that are cleared on reading,
// such as rate control, traffic shaper and uplink pauses, are read completely before they begin
// anew, so their collectors should run once for a row.
constexpr char SENDER[] = "ko_video_field_stats";
/// Shorter intervals tell nothing about rates.
constexpr uint32_t SHORTEST_MS = 1000;

/// All that is known of one of the own two streams.
struct own_video {
    // Set by read_video() before anything that can fail, so it can be used even if that returns an
    // error.
    const participant_vid_stream_slot* slot = nullptr;
    uint32_t active_ms = 0;  ///< of the call, with the streams before
    // Kept apart from the status of read_video(): without RTCP figures fill_sent() and
    // fill_feedback() do nothing, but the encoder's columns are still filled.
    bool has_rtcp = false;
    pjmedia_rtcp_stat rtcp;
    pjmedia_vid_stream_stat stat;
    pjmedia_vid_codec_param param;
    // Filled only if the slot has a capture_port.
    pjmedia_vid_port_stat camera;

    /// Pictures that were sent since the last report.
    uint32_t sent() const
    {
        // The three kinds are counted apart, so a picture is in one of them only: 3 key, 280 delta
        // and 17 ltrp frames make 300.
        return stat.enc.key_frames.count + stat.enc.delta_frames.count + stat.enc.ltrp_frames.count;
    }
    bool uses(uint32_t format_id) const
    {
        // Also true for a codec that was left during the interval: after a switch from VP8 to H264
        // both are in use, the one by the time it ran and the other by the present format. Looking
        // at the format alone would lose the figures from before the switch.
        return param.enc_fmt.id == format_id || stat.enc.codec_ms[vid_codec_fourcc_to_index(format_id)] != 0;
    }
};

// Reads as much as it can and goes on after a failure, as get_self_field_stats() uses the camera
// and the slot regardless. The result tells only whether stat is usable; has_rtcp tells it for
// rtcp. The slot must have a stream, which the callers check.
pj_status_t read_video(const media_report& report, int32_t stream_id, own_video* out)
{
    out->slot = &report.self.media->vid_stream_slot[stream_id];
    pjmedia_vid_stream* const stream = out->slot->vid_stream;
    if (out->slot->capture_port)
        pjmedia_vid_port_get_stat(out->slot->capture_port, &out->camera);
    pjmedia_vid_stream_get_codec_param(stream, &out->param);
    out->active_ms = pjmedia_vid_stream_get_total_active_time(stream);
    const pj_status_t status = pjmedia_vid_stream_get_stream_stat(stream, &out->stat);
    out->has_rtcp = pjmedia_vid_stream_get_rtcp_stat(stream, &out->rtcp) == PJ_SUCCESS;
    if (status == PJ_SUCCESS)
        PJ_LOG(3, SENDER,
               "get_self_field_stats: video-call call_t %f, enc_active_time %d, enc_active_time_for_segment %d, name "
               "%s(0x%X) stream_id %d",
               report.row->call_t, out->active_ms, out->stat.enc.active_ms, video_codec_name(out->param.enc_fmt.id),
               video_codec_id(out->param.enc_fmt.id), stream_id);
    return status;
}

void add_mean(const media_report& report, fs_column column, const running_stat& stat)
{
    // Without a sample the mean has no meaning, and the column stays unset. The number of samples
    // goes along with it.
    if (stat.count > 0)
        report.add(column, stat.float_mean, stat.count);
}

void add_time(const media_report& report, fs_column column, const ko_stopwatch& running, double before)
{
    // The finished periods are added to the one still running: 5000 ms before and 1200 on the
    // running watch give 6200. A stopped watch adds nothing, as its time is expected in before.
    report.add(column, before + (ko_stopwatch_is_running(running) ? ko_stopwatch_elapsed_ms(running) : 0));
}

// ---- the columns that both streams have ----

/// The same figure of the main stream, and of the one with better pictures.
struct stream_columns {
    // A member added here needs a column in MAIN and in HIGH_QUALITY. One that is left out there
    // still compiles, but is initialised to the enumeration's value zero, so its figure would land
    // in an unrelated column.
    fs_column total_bytes, packets, error_pct, bitrate, max_bitrate, fps;
    fs_column output_frames, error_frames, keyframes, drop_frames, discard_frames, latency;
    fs_column pli, resent, nacks, resend_failures, resend_key_frames;
    fs_column target_fps, avg_target, max_target, min_target;
};
// Designated initialisers have to keep the order in which the members are declared.
constexpr stream_columns MAIN = {
    .total_bytes = video_tx_total_bytes,
    .packets = video_tx_packets,
    .error_pct = video_tx_pkt_error_pct,
    .bitrate = video_tx_bitrate,
    .max_bitrate = video_max_tx_bitrate,
    .fps = video_enc_avg_fps,
    .output_frames = video_enc_output_frames,
    .error_frames = video_enc_error_frames,
    .keyframes = video_enc_keyframes,
    .drop_frames = video_enc_drop_frames,
    .discard_frames = video_enc_discard_frame,
    .latency = video_enc_latency,
    .pli = video_tx_rtcp_pli,
    .resent = video_tx_resend_packets,
    .nacks = video_rtcp_nack_processed,
    .resend_failures = video_tx_resend_failures,
    .resend_key_frames = video_tx_resend_cause_kf,
    .target_fps = video_enc_avg_target_fps,
    .avg_target = video_avg_target_bitrate,
    .max_target = video_max_target_bitrate,
    .min_target = video_min_target_bitrate,
};
// Differs from MAIN in the columns only, so both streams are calculated in the same way in
// fill_stream().
constexpr stream_columns HIGH_QUALITY = {
    .total_bytes = video_tx_total_bytes_hq,
    .packets = video_tx_packets_hq,
    .error_pct = video_tx_pkt_error_pct_hq,
    .bitrate = video_tx_bitrate_hq,
    .max_bitrate = video_max_tx_bitrate_hq,
    .fps = video_enc_avg_fps_hq,
    .output_frames = video_enc_output_frames_hq,
    .error_frames = video_enc_error_frames_hq,
    .keyframes = video_enc_keyframes_hq,
    .drop_frames = video_enc_drop_frames_hq,
    .discard_frames = video_enc_discard_frame_hq,
    .latency = video_enc_latency_hq,
    .pli = video_tx_rtcp_pli_hq,
    .resent = video_tx_resend_packets_hq,
    .nacks = video_rtcp_nack_processed_hq,
    .resend_failures = video_tx_resend_failures_hq,
    .resend_key_frames = video_tx_resend_cause_kf_hq,
    .target_fps = video_enc_avg_target_fps_hq,
    .avg_target = video_avg_target_bitrate_hq,
    .max_target = video_max_target_bitrate_hq,
    .min_target = video_min_target_bitrate_hq,
};

void fill_sent(const media_report& report, const own_video& video, const stream_columns& columns)
{
    if (!video.has_rtcp)
        return;
    const pjmedia_rtcp_sent& sent = video.rtcp.sent;
    const pjmedia_rtcp_traffic& interval = video.rtcp.interval;
    report.add(columns.total_bytes, static_cast<double>(sent.octets));
    report.add(columns.packets, sent.packets);
    // The share of attempts that failed, so the whole is packets sent plus failures: 5 failures
    // beside 95 sent packets give 5 percent. The double{1} makes the sum one of doubles, which
    // can't wrap around.
    report.add_percent(columns.error_pct, interval.send_errors,
                       double{1} * interval.packets_sent + interval.send_errors);
    report.add(columns.pli, video.rtcp.rtcp.pli.received);
    // Judged by the active time of the call, while the average rate in fill_stream() goes by that
    // of the interval. A short segment at the end of a long call therefore has a peak but no
    // average.
    if (video.active_ms >= SHORTEST_MS)
        report.add(columns.max_bitrate, sent.peak_rate);
}

void fill_stream(const media_report& report, const own_video& video, const stream_columns& columns)
{
    const pjmedia_vid_enc_stat& stat = video.stat.enc;
    fill_sent(report, video, columns);
    // Here the time is that of the interval, the same over which bytes and pictures were counted.
    // In 10'000 ms, 1'250'000 bytes give 1'000'000 bits per second, and 300 pictures give 30 per
    // second.
    if (stat.active_ms >= SHORTEST_MS) {
        report.add(columns.bitrate, bitrate(stat.bytes, stat.active_ms));
        report.add(columns.fps, 1000.0 * video.sent() / stat.active_ms);
    }
    // If the encoder was given no picture, the counts stay unset, so that zeros here mean pictures
    // went in and none had that outcome.
    if (stat.input.count != 0) {
        report.add(columns.output_frames, video.sent());
        report.add(columns.error_frames, stat.errors);
        report.add(columns.keyframes, stat.key_frames.count);
        report.add(columns.drop_frames, stat.dropped);
        report.add(columns.discard_frames, stat.without_output);
    }
    // What was sent again is reported without condition, as requests can come for packets from
    // before the interval.
    report.add(columns.resent, stat.resent);
    report.add(columns.nacks, stat.nacks);
    report.add(columns.resend_failures, stat.not_resent);
    report.add(columns.resend_key_frames, stat.nack_fallbacks);
    if (const pjmedia_vid_codec_stat& codec = video.stat.codec.enc; codec.frame_count != 0)
        report.add(columns.latency, codec.codec_time_ms / codec.frame_count, codec.frame_count);
    // The sums are weighted by time, so a target counts for as long as it was in force: 500'000
    // for 2000 ms and 1'000'000 for 6000 ms give 7'000'000'000 / 8000 = 875'000, where a plain
    // mean would give 750'000. With no time recorded, the extremes have no meaning either.
    if (const pjmedia_vid_target_stat& target = stat.target; target.msec != 0) {
        const auto msec = static_cast<double>(target.msec);
        report.add(columns.target_fps, static_cast<double>(target.fps_msec) / msec);
        report.add(columns.avg_target, static_cast<double>(target.bitrate_msec) / msec);
        report.add(columns.max_target, target.max_bitrate);
        report.add(columns.min_target, target.min_bitrate);
    }
}

// ---- the main stream ----

void fill_feedback(const media_report& report, const own_video& video)
{
    if (!video.has_rtcp)
        return;
    const ko_vid_rc_params& params = report.params().media.vid_rc;
    const pjmedia_rtcp_packet_stat& rtcp = video.rtcp.rtcp;
    report.add(rtcp_remb_in_video_cnt, rtcp.remb.received);
    // In these columns tx goes with the stream and not with the packet: they count what was
    // received about the own video.
    if (params.common_param.enable_ltr_pool || params.common_param.enable_oh264_ltr)
        report.add(video_tx_rtcp_rpsi, rtcp.rpsi.received);
    if (params.strm_param.npsi_enabled)
        report.add(video_tx_rtcp_npsi, rtcp.npsi.received);
    // Feedback flows whether or not the encoder is active, so its rate is taken over the time
    // since the interval began. An interval of 0 ms leaves both columns unset.
    if (const uint32_t msec = pj_elapsed_msec(&video.rtcp.interval_start, &report.now); msec != 0) {
        report.add(tx_tp_fb_bitrate, bitrate(video.rtcp.interval.feedback_bytes_sent, msec));
        report.add(rx_tp_fb_bitrate, bitrate(video.rtcp.interval.feedback_bytes_received, msec));
    }
}

void fill_capture(const media_report& report, const own_video& video)
{
    const pjmedia_vid_port_stat& camera = video.camera;
    // The size is what the call's state holds as the capture format, not something the camera's
    // statistics tell, so it is there even without a port.
    const pjmedia_format& format = report.media().capture_format;
    report.add(video_capture_width, format.vid.width);
    report.add(video_capture_height, format.vid.height);
    // From microseconds in total to milliseconds per picture: 60'000 usec for 40 pictures give
    // 1.5.
    if (camera.converted != 0)
        report.add(video_capture_converter_ts, camera.conversion_usec / (1000.0 * camera.converted));
    // The time is that of the call, so a new short segment does not suppress these two.
    if (video.active_ms < SHORTEST_MS)
        return;
    report.add(video_capture_avg_fps, camera.device_fps);
    report.add(video_capture_frame_overwrite_count, camera.overwritten);
}

/// Not every codec tells its quantisers.
void fill_quality(const media_report& report, const own_video& video)
{
    const pjmedia_vid_codec_stat& codec = video.stat.codec.enc;
    const pjmedia_vid_enc_stat& stat = video.stat.enc;
    // A mean of zero for key frames stands for a codec that doesn't tell; the mean for the other
    // frames is then left out as well.
    if (codec.mean_key_qp != 0) {
        report.add(video_enc_avg_qp_key_frame_openh264, codec.mean_key_qp);
        report.add(video_enc_avg_qp_p_frame_prev_ref_openh264, codec.mean_p_qp);
    }
    if (codec.mean_screen_key_qp > 0) {
        report.add(video_avg_enc_kf_qp_ss, codec.mean_screen_key_qp, stat.screen.key_frames);
        // Key frames are part of sent, so the number of predicted frames is the difference: 120
        // sent with 2 key frames leave 118 behind this mean.
        report.add(video_avg_enc_p_frame_qp_ss, codec.mean_screen_p_qp, stat.screen.sent - stat.screen.key_frames);
    }
    if (stat.screen.input != 0) {
        report.add(video_enc_input_frames_ss, stat.screen.input);
        report.add(video_enc_output_frame_ss, stat.screen.sent);
        report.add(video_enc_keyframes_ss, stat.screen.key_frames);
    }
    if (report.params().media.vid_rc.h264_vqs)
        report.add_unless_zero(video_quality_score, codec.mean_quality_score);
    add_mean(report, video_avg_comb_psnr, stat.combined_psnr);
    add_mean(report, video_avg_scaling_psnr, stat.scaling_psnr);
    add_mean(report, video_avg_encoding_psnr, stat.psnr);
}

void fill_presets(const media_report& report, const pjmedia_vid_target_stat& target)
{
    if (!report.params().enable_encode_preset_latency_report)
        return;
    // Position i stands for the speed -4 - 2 * i, so index 3 is -10. The columns have to stay in
    // this order. Speeds that were never used are left out, not reported as zero.
    const auto& speeds = target.vp8_speed_msec;
    report.add_unless_zero(video_enc_time_spent_in_negative_4_vp8_ms, speeds[0]);
    report.add_unless_zero(video_enc_time_spent_in_negative_6_vp8_ms, speeds[1]);
    report.add_unless_zero(video_enc_time_spent_in_negative_8_vp8_ms, speeds[2]);
    report.add_unless_zero(video_enc_time_spent_in_negative_10_vp8_ms, speeds[3]);
    report.add_unless_zero(video_enc_time_spent_in_negative_12_vp8_ms, speeds[4]);
    // Ordered from low to ultrahigh complexity.
    const auto& complexities = target.h264_complexity_msec;
    report.add_unless_zero(video_enc_ms_in_openh264_low_comp, complexities[0]);
    report.add_unless_zero(video_enc_ms_in_openh264_medium_comp, complexities[1]);
    report.add_unless_zero(video_enc_ms_in_openh264_high_comp, complexities[2]);
    report.add_unless_zero(video_enc_ms_in_openh264_ultrahigh_comp, complexities[3]);
}

/// The encoder, and how often it had to change.
void fill_encoder(const media_report& report, const own_video& video)
{
    const pjmedia_vid_enc_stat& stat = video.stat.enc;
    const pjmedia_vid_resolution_stat& sizes = video.stat.resolution;
    report.add(video_enc_name, video_codec_id(video.param.enc_fmt.id));
    report.add(video_width, video.param.enc_fmt.vid.width);
    report.add(video_height, video.param.enc_fmt.vid.height);
    report.add(video_codec_sub_type, video.param.enc_fmt.vid.codec_impl);
    report.add(num_res_switch, sizes.changes);
    report.add(time_enc_160w, sizes.msec[0]);
    // Jumps from index 0 to 2, as the size at index 1 has no column. Its time is missing here, so
    // the five columns needn't add up to the active time.
    report.add(time_enc_320w, sizes.msec[2]);
    report.add(time_enc_480w, sizes.msec[3]);
    report.add(time_enc_640w, sizes.msec[4]);
    report.add(time_enc_1280w, sizes.msec[5]);
    report.add_unless_zero(video_update_encoder_failure_count, stat.format_failures);
    report.add(video_enc_fatal_error_num, stat.fatal_errors);
    report.add(video_enc_restart, video.stat.codec.enc.reset_count);
    // Restarts and format changes are reported only if pictures went in, as with the picture
    // counts in fill_stream().
    if (stat.input.count != 0) {
        report.add(video_enc_input_frames, stat.input.count);
        report.add(video_enc_modify_num, stat.format_changes);
        report.add(video_enc_restart_res_change, stat.restarts.for_size);
        report.add(video_enc_restart_preset_change, stat.restarts.for_speed);
        add_mean(report, avg_enc_restart_interval_t, stat.restarts.interval_ms);
        add_mean(report, avg_enc_restart_and_kf_gen_t, stat.restarts.key_frame_ms);
        fill_presets(report, stat.target);
    }
    report.add(video_tx_num_codec_switch, stat.codec_switches);
    report.add(video_enc_kf_err_codec_switch_t, stat.codec_switch_ms);
    // The time with each codec during the interval; one that wasn't used leaves its column unset.
    report.add_unless_zero(video_h264_time, stat.codec_ms[vid_codec_fourcc_to_index(PJMEDIA_FORMAT_H264)]);
    report.add_unless_zero(video_h265_time, stat.codec_ms[vid_codec_fourcc_to_index(PJMEDIA_FORMAT_H265)]);
    report.add(video_tx_fec_frames, stat.fec_packets);
    // The same shortest interval as for the main bitrate, so that the two can be compared whenever
    // both are there.
    if (stat.active_ms >= SHORTEST_MS)
        report.add(video_tx_fec_bitrate, bitrate(stat.fec_bytes, stat.active_ms));
}

// ---- pictures by what they are predicted from; the names of the columns tell of one codec only ----

void add_mean_size(const media_report& report, fs_column column, const running_stat& sizes)
{
    // Unlike add_mean() this takes the other mean of the statistic, and passes no number of
    // samples.
    if (sizes.count > 0)
        report.add(column, sizes.mean);
}

void fill_references(const media_report& report, const own_video& video)
{
    const auto& params = report.params().media.vid_rc.common_param;
    // Each codec needs its own parameter as well as some use in this interval, so enabling the one
    // doesn't bring in columns for a call that ran on the other.
    const bool has_vp8 = params.enable_ltr_pool && video.uses(PJMEDIA_FORMAT_VP8);
    const bool has_h264 = params.enable_oh264_ltr && video.uses(PJMEDIA_FORMAT_H264);
    if (!params.send_ltrp_fs || (!has_vp8 && !has_h264))
        return;
    const pjmedia_vid_enc_stat& stat = video.stat.enc;
    report.add(video_enc_p_frame_prev_ref_vp8, stat.delta_frames.count);
    add_mean_size(report, video_enc_avg_size_p_frame_prev_ref_vp8, stat.delta_frames.size);
    // deviation() gets only statistics that have a sample.
    if (stat.delta_frames.size.count > 0)
        report.add(video_enc_deviation_p_frame_prev_ref_vp8, deviation(stat.delta_frames.size));
    add_mean_size(report, video_enc_avg_size_key_frame_vp8, stat.key_frames.size);
    report.add(video_enc_ltrp_frames_vp8, stat.ltrp_frames.count);
    add_mean_size(report, video_enc_avg_size_ltrp_frame_vp8, stat.ltrp_frames.size);
    report.add(video_enc_ltrp_frame_gen_failed_vp8, stat.ltrp_failures);
    report.add(video_enc_ltrp_to_kf_fallback_vp8, stat.ltrp_fallbacks);
    // The columns up to here are filled for either codec; a call that used only H264 ends here.
    if (!has_vp8)
        return;
    report.add(video_enc_keyframes_vp8, stat.key_frames.count);
    if (!params.enable_all_ltrp)
        return;
    add_mean_size(report, video_enc_avg_size_all_ltrp_frame_vp8, stat.all_ltrp_size);
    if (stat.all_ltrp_size.count > 0)
        report.add(video_enc_deviation_all_ltrp_frame_vp8, deviation(stat.all_ltrp_size));
    report.add(video_enc_all_ltrp_time_in_msec, stat.all_ltrp_ms);
}

// ---- the rate control ----

void fill_misses(const media_report& report, const vrc_stats& stats)
{
    // Rows are codecs and positions are thresholds: index 0 is 10 percent off the target, 1 is 20
    // and 2 is 40. The second index of the time arrays in vrc_stats has the same order.
    constexpr struct {
        uint32_t format_id;
        fs_column above[3];
        fs_column below[3];
    } CODECS[] = {
        {PJMEDIA_FORMAT_H264,
         {video_enc_time_overshoot_10_perc_h264, video_enc_time_overshoot_20_perc_h264,
          video_enc_time_overshoot_40_perc_h264},
         {video_enc_time_undershoot_10_perc_h264, video_enc_time_undershoot_20_perc_h264,
          video_enc_time_undershoot_40_perc_h264}},
        {PJMEDIA_FORMAT_H265,
         {video_enc_time_overshoot_10_perc_h265, video_enc_time_overshoot_20_perc_h265,
          video_enc_time_overshoot_40_perc_h265},
         {video_enc_time_undershoot_10_perc_h265, video_enc_time_undershoot_20_perc_h265,
          video_enc_time_undershoot_40_perc_h265}},
        {PJMEDIA_FORMAT_VP8,
         {video_enc_time_overshoot_10_perc_vp8, video_enc_time_overshoot_20_perc_vp8,
          video_enc_time_overshoot_40_perc_vp8},
         {video_enc_time_undershoot_10_perc_vp8, video_enc_time_undershoot_20_perc_vp8,
          video_enc_time_undershoot_40_perc_vp8}},
    };
    for (const auto& codec : CODECS) {
        const int32_t index = vid_codec_fourcc_to_index(codec.format_id);
        // The codec's use is part of the loop's condition, so one that never ran fills nothing
        // instead of six zeros.
        for (size_t i = 0; stats.is_used[index] && i < std::size(codec.above); i++) {
            report.add(codec.above[i], stats.above_target_ms[index][i]);
            report.add(codec.below[i], stats.below_target_ms[index][i]);
        }
    }
}

void fill_video_rc_field_stats(const media_report& report, ko_vid_rate_control* rate_control)
{
    // The order must match stats.reached_ms, which is read with the same index.
    constexpr fs_column REACHED[] = {video_target_bitrate_reaches_250kbps_t,  video_target_bitrate_reaches_500kbps_t,
                                     video_target_bitrate_reaches_750kbps_t,  video_target_bitrate_reaches_1000kbps_t,
                                     video_target_bitrate_reaches_1500kbps_t, video_target_bitrate_reaches_2000kbps_t};
    // Stands before the check of rate_control, because the estimator's columns don't depend on it.
    fill_video_sender_bwe_field_stats(report, report.media().sender_bwe[0]);
    if (!rate_control)
        return;
    const vrc_stats stats = vrc_get_stats(rate_control);
    fill_misses(report, stats);
    // A rate that was never reached leaves its column unset; a zero would read as reached at once.
    for (size_t i = 0; i < std::size(REACHED); i++)
        if (stats.reached_ms[i] > 0)
            report.add(REACHED[i], stats.reached_ms[i]);
    // Works on the rate control itself, while stats is a copy taken before. Resetting any earlier
    // than that copy would lose the interval.
    vrc_reset_stats(rate_control);
    if (ko_pkt_loss_recovery_helper* const helper = vrc_get_loss_recovery_helper(rate_control)) {
        // Reading and resetting use the same report.now, so the next interval begins exactly where
        // this one ends. With two readings of the clock the time between them would be in neither.
        fill_loss_recovery_field_stats(report, plrh_get_stats(helper, report.now), true);
        plrh_reset_stats(helper, report.now);
    }
}

// ---- the engine's own errors ----

void fill_errors(const media_report& report)
{
    uint32_t counts[PJ_COUNTER_COUNT];
    // The parameter is tested first, so that counters are not taken when nobody is to report them.
    if (!report.params().enable_voip_err_detector || pj_error_counter_take(counts) != PJ_SUCCESS)
        return;
    report.add(num_l1_errors, counts[PJ_COUNTER_ERROR_LINES]);
    // Two counters go into one column, added as doubles so that they can't wrap around: 2
    // assertions and 3 in media control give 5.
    report.add(num_asserts, double{1} * counts[PJ_COUNTER_ASSERTIONS] + counts[PJ_COUNTER_MEDIA_CONTROL]);
}

}  // namespace

void get_self_field_stats(const media_report& report)
{
    if (!report.is_video_call || !report.self.media->vid_stream_slot[0].vid_stream)
        return;
    own_video video;
    // A failure keeps back only what is made from the stream's statistics. The camera, the rate
    // control and the delays below are reported all the same.
    if (read_video(report, 0, &video) == PJ_SUCCESS) {
        fill_errors(report);
        fill_stream(report, video, MAIN);
        fill_feedback(report, video);
        fill_quality(report, video);
        fill_encoder(report, video);
        fill_references(report, video);
    }
    fill_capture(report, video);
    fill_video_rc_field_stats(report, video.slot->rate_control);
    const pj_timestamp& start = report.call.last_active_start;
    const pj_timestamp& rendered = report.media().first_render_time;  // since then
    // Both times must be known. A first picture that was rendered before the call became active
    // counts as no delay; subtracting the unsigned times would otherwise give a huge one.
    if (start.u64 != 0 && rendered.u64 != 0)
        report.add(video_render_delay_t, rendered.u64 > start.u64 ? pj_elapsed_msec(&start, &rendered) : 0);
    report.add(video_decode_paused_count, report.media().video_decode_paused_count);
}

void fill_hq_stream_field_stats(const media_report& report)
{
    own_video video;
    // The order matters: read_video() passes the stream on without a check, so it may only be
    // reached once the slot is known to have one. On a failure the columns of this stream stay
    // unset.
    if (report.is_video_call && report.self.media->vid_stream_slot[1].vid_stream &&
        read_video(report, 1, &video) == PJ_SUCCESS)
        fill_stream(report, video, HIGH_QUALITY);
}

void fill_video_state_field_stats(const media_report& report)
{
    const call_media_state& media = report.media();
    // The stopwatch holds the present period of video, and the second figure the ones before it.
    // The pause of the camera below is put together in the same way.
    add_time(report, video_active_time, media.video_start_time, media.video_active_time);
    report.add(video_self_state, participant_snapshot_get_video_state(report.self));
    report.add_unless_zero(camera_off_count, media.self_camera_off_count);
    add_time(report, camera_pause_t, media.capture_paused, media.capture_paused_ms);
}

void fill_camera_field_stats(const media_report& report)
{
    /// In the order of pjmedia_vid_port_get_device_stats(); those without a column are left out.
    constexpr std::pair<size_t, fs_column> COLUMNS[] = {
        {0, camera_formats},
        {1, camera_issues},
        {2, camera_last_issue},
        {4, camera_start_duration},
        {5, camera_start_failure_duration},
        {6, camera_stop_duration},
        {7, camera_stop_failure_count},
        {8, camera_switch_duration},
        {10, camera_switch_count},
    };
    const auto& slots = report.self.media->vid_stream_slot;
    // The second slot's camera is preferred if it has one, otherwise the first slot's is asked.
    // Only one of them is reported.
    pjmedia_vid_port* const port = slots[1].capture_port ? slots[1].capture_port : slots[0].capture_port;
    if (!report.is_video_call || !port)
        return;
    double values[12];
    // Filled beforehand, so that an entry the port doesn't write is recognised below and left out,
    // instead of an undefined value getting into the row.
    std::ranges::fill(values, FIELD_STAT_UNSET);
    pjmedia_vid_port_get_device_stats(port, &values);
    // Of the 12 entries, 3, 9 and 11 have no column, which is why the index is stored with each
    // column and not counted.
    for (const auto& [index, column] : COLUMNS)
        if (!std::isnan(values[index]))
            report.add(column, values[index]);
}

void fill_probe_field_stats(const media_report& report)
{
    const ko_probing_controller* const probing = report.media().probing;
    // Without a finished probe both columns stay unset, so that a success count of zero means that
    // probes ran and failed.
    if (!probing || probing->finished_count == 0)
        return;
    report.add(tx_probe_count_total, probing->finished_count);
    report.add(tx_probe_count_success, probing->succeeded_count);
}

void fill_traffic_shaper_field_stats(const media_report& report)
{
    ko_traffic_shaper_stats stats;
    // Reading also clears the shaper's figures, so they must all be used from this copy. The
    // shaper must not be null, which fill_self_media_columns() checks.
    if (ko_traffic_shaper_get_and_reset_stats(report.media().traffic_shaper, &stats) != PJ_SUCCESS)
        return;
    PJ_LOG(3, SENDER,
           "Traffic shaper stats: packets(all, audio, video):  %d, %d, %d, accumulated delay(all, audio, video): %d, "
           "%d, %d",
           stats.packets_all, stats.packets_audio, stats.packets_video, stats.delay_ms_all, stats.delay_ms_audio,
           stats.delay_ms_video);
    report.add(traffic_shaper_overflow_count, stats.overflow_count);
    report.add(traffic_shaper_queue_empty_count, stats.queue_empty_count);
    report.add(traffic_shaper_max_delay_violations, stats.max_delay_violations);
    report.add(traffic_shaper_min_delay_violations, stats.min_delay_violations);
    report.add(traffic_shaper_queued_packet_count, stats.packets_all);
    // Total delay by number of packets, with 1.0 to keep the fraction: 630 ms for 40 packets give
    // 15.75. The number of packets goes along with the mean.
    if (stats.packets_all != 0)
        report.add(traffic_shaper_avg_queue_ms, 1.0 * stats.delay_ms_all / stats.packets_all, stats.packets_all);
}

void fill_auto_pause_field_stats(const media_report& report)
{
    if (!report.media().vqm)
        return;
    // Taken as a copy that the columns below share, so they describe the same moment.
    const vqm_uplink_stats stats = vqm_take_uplink_stats(report.media().vqm);
    // If the pausing was never considered, the columns stay unset, which differs from zero pauses.
    if (!stats.is_checked)
        return;
    report.add(num_vid_ul_auto_pause, stats.pauses);
    report.add(num_vid_ul_auto_pause_fail, stats.failed_pauses);
    report.add(num_vid_ul_auto_pause_reject_high_sending_rate, stats.refused_for_high_rate);
    report.add(num_vid_ul_auto_pause_reject_too_early, stats.refused_as_too_early);
    report.add(num_vid_ul_auto_pause_user_action, stats.ended_by_user);
    report.add(num_vid_ul_auto_resume, stats.resumes);
    report.add(num_vid_ul_auto_resume_fail, stats.failed_resumes);
    report.add(vid_ul_auto_paused_at_call_end, stats.is_paused);
    // The length of the present pause exists only while one is going on; otherwise the flag above
    // says no and this column stays unset.
    if (stats.is_paused)
        report.add(vid_ul_time_since_auto_pause_at_call_end, stats.present_pause_ms);
    report.add(total_time_vid_ul_auto_pause, stats.paused_ms);
    // The share of poor audio readings, taken apart for the time while video ran and while it was
    // paused: 3 poor of 12 before and 1 of 20 after give 25 and 5 percent.
    report.add_percent(pcnt_poor_aud_lqm_before_pause, stats.while_running.poor, stats.while_running.count);
    report.add_percent(pcnt_poor_aud_lqm_after_pause, stats.while_paused.poor, stats.while_paused.count);
}
