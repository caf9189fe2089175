/// Columns about a peer's pictures: what came, what was decoded of it, and how it was shown.

#include <algorithm>
#include <iterator>

#include <ko/names.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>

#include "reports/columns.h"
#include "reports/video_figures.h"

using enum fs_column;

namespace {

// Turns the state of one peer's video stream and renderer into columns. get_peer_field_stats()
// first takes the loss figures and the jitter buffer's state, then gathers the rest in a
// peer_video, from which the other collectors read without asking the stream for its statistics
// again. Two measures of time run side by side: the active time of the whole call, and that of the
// present segment, by which rates are divided. Where a divisor or a sample count would be zero the
// column is mostly left unset, so that "nothing measured" differs from a measured zero. The loss
// recovery columns are shared with the own video's rate control.
constexpr char SENDER[] = "ko_video_field_stats";

/// All that a peer's row is made from.
struct peer_video {
    pjmedia_vid_stream* stream = nullptr;
    uint32_t codec_fmt_id = 0;  ///< 0: nothing was decoded yet
    uint32_t active_ms = 0;     ///< of the call, with the streams before
    pjmedia_vid_stream_stat stat;
    pjmedia_rtcp_stat rtcp;
    // Filled only if the peer has a render_port.
    pjmedia_vid_port_stat port;
};

// ---- the network ----

void fill_simulcast_dec_field_stats(const media_report& report, const pjmedia_vid_switch_stat& switches)
{
    if (!report.params().media.sfu.enable_trov_sfu_simulcast || !report.call.is_group_call)
        return;
    report.add(sfu_simulcast_dec_sess_flip_count, switches.count);
    report.add(sfu_simulcast_dec_sess_flip_error_count, switches.errors);
    // The two counts above are reported even when zero, but the averages below need at least one
    // switch to divide by.
    if (switches.count == 0)
        return;
    // A double, so that the averages keep their fraction: 3 stale packets over 2 switches give
    // 1.5.
    const double count = switches.count;
    report.add(sfu_simulcast_dec_avg_num_skipped_cached_pkt, switches.stale_packets / count);
    report.add(sfu_simulcast_dec_avg_num_replayed_cached_pkt, switches.replayed_packets / count);
    report.add(sfu_simulcast_dec_avg_kf_recv_time_since_flip, switches.wait_ms.mean);
    // A wait for a key frame that is still going on is added to those that were cut short: 2 of
    // them and one under way make 3.
    report.add(sfu_simulcast_dec_num_no_kf, switches.while_waiting + switches.is_waiting);
}

void fill_initial_rates(const media_report& report, const pjmedia_vid_dec_stat& stat)
{
    // The order must match stat.initial_bytes, as the same index is used for both.
    constexpr struct {
        fs_column column;
        uint32_t msec;
    } WINDOWS[] = {{video_init_rx_bitrate_2s, 2000},
                   {video_init_rx_bitrate_4s, 4000},
                   {video_init_rx_bitrate_8s, 8000},
                   {video_init_rx_bitrate_16s, 16'000}};
    // A timestamp of zero means that no packet has come yet, so there is no start to measure the
    // windows from.
    if (!report.params().media.vid_rc.collect_init_window_stats || stat.first_packet_at.u64 == 0)
        return;
    const uint32_t elapsed = pj_elapsed_msec(&stat.first_packet_at, &report.now);
    // A window that is not over yet is divided by the time that has really passed. After 3000 ms
    // the 2 s window is still divided by 2000, but those of 4, 8 and 16 s by 3000: 450'000 bytes
    // in the 4 s window give 450'000 * 8000 / 3000 = 1'200'000 bits per second. The check of
    // elapsed keeps out a division by zero.
    for (size_t i = 0; i < std::size(WINDOWS); i++)
        if (stat.initial_bytes[i] != 0 && elapsed != 0)
            report.add(WINDOWS[i].column, bitrate(stat.initial_bytes[i], std::min(elapsed, WINDOWS[i].msec)));
}

void fill_vid_jb_field_stats(const media_report& report, pjmedia_vid_stream* stream)
{
    pjmedia_vid_jbuf_state state;
    // Without a state the six columns stay unset, rather than telling of a buffer that lost
    // nothing.
    if (pjmedia_vid_stream_get_jbuf_state(stream, &state) != PJ_SUCCESS)
        return;
    report.add(vid_jb_lost, state.lost);
    report.add(vid_jb_discards, state.discarded);
    report.add(vid_jb_empties, state.empty);
    report.add(vid_jb_gets, state.gets);
    report.add(vid_jb_puts, state.puts);
    report.add(vid_jb_resets, state.resets);
}

void fill_traffic(const media_report& report, const peer_video& video)
{
    const ko_vid_rc_params& params = report.params().media.vid_rc;
    const pjmedia_rtcp_stat& rtcp = video.rtcp;
    report.add(video_tx_rtcp_nack, rtcp.rtcp.nack.sent);
    report.add(video_rx_total_bytes, static_cast<double>(rtcp.rx.payload_bytes));
    report.add(video_rx_packets, rtcp.rx.packets);
    report.add(video_rx_rtcp_pli, rtcp.rtcp.pli.received);
    report.add(video_rx_rtcp_fir, rtcp.rtcp.fir.received);
    report.add(video_rx_rtcp_nack, rtcp.rtcp.nack.received);
    // These four exist only if the stream has something that repeats requests; has_retxr tells
    // whether the figures in retxr mean anything.
    if (const pjmedia_vid_dec_stat& stat = video.stat.dec; stat.has_retxr) {
        report.add(video_retx_rtcp_pli, stat.retxr.pli_sent_again);
        report.add(video_rx_rtcp_pli_dropped, stat.retxr.pli_duplicates);
        report.add(video_retx_rtcp_nack, stat.retxr.nack_sent_again);
        report.add(video_rx_rtcp_nack_dropped, stat.retxr.nack_duplicates);
    }
    // Either of the two parameters is enough, as each brings in reference pictures that a peer can
    // acknowledge.
    if (params.common_param.enable_ltr_pool || params.common_param.enable_oh264_ltr)
        report.add(video_rx_rtcp_rpsi, rtcp.rtcp.rpsi.received);
    if (params.strm_param.npsi_enabled) {
        report.add(video_rx_rtcp_npsi, rtcp.rtcp.npsi.received);
        report.add(video_npsi_no_nack, rtcp.rtcp.npsi_without_nack);
    }
    // Both shares are made from the figures of the interval, while the counts above come from
    // outside it.
    fill_losses(report, rtcp.interval, {.received = video_rx_pkt_loss_pct, .sent = video_tx_pkt_loss_pct});
}

// ---- the renderer ----

void fill_freezes(const media_report& report, const pjmedia_vid_port_stat& port)
{
    const ko_media_params& params = report.params().media;
    report.add(video_render_init_freeze_t, port.early_freeze_3s);
    // The four entries are the freeze times at rising thresholds, in the order 1x, 2x, 4x, 8x. The
    // entries of ltr_freeze_ms below have the same order.
    report.add(video_render_freeze_t, port.freeze_ms[0]);
    report.add(video_render_freeze_2x_t, port.freeze_ms[1]);
    report.add(video_render_freeze_4x_t, port.freeze_ms[2]);
    report.add(video_render_freeze_8x_t, port.freeze_ms[3]);
    report.add(video_render_sum_time_since_last_freeze, port.freeze_gap_sum);
    report.add(video_render_num_freezes, port.freezes);
    report.add(video_render_num_since_last_freeze_5s, port.freeze_gaps[0]);
    // Index 2 follows index 0 on purpose: the entry between them has no column.
    report.add(video_render_num_since_last_freeze_30s, port.freeze_gaps[2]);
    if (params.vid_rc.collect_init_window_stats) {
        report.add(video_render_init_freeze_2s_t, port.early_freeze[0]);
        report.add(video_render_init_freeze_4s_t, port.early_freeze[1]);
        report.add(video_render_init_freeze_8s_t, port.early_freeze[2]);
        report.add(video_render_init_freeze_16s_t, port.early_freeze[3]);
    }
    if (params.sfu.enable_trov_sfu_simulcast) {
        report.add(simulcast_replay_video_render_freeze_t, port.ltr_freeze_ms[0]);
        report.add(simulcast_replay_video_render_freeze_2x_t, port.ltr_freeze_ms[1]);
        report.add(simulcast_replay_video_render_freeze_4x_t, port.ltr_freeze_ms[2]);
        report.add(simulcast_replay_video_render_freeze_8x_t, port.ltr_freeze_ms[3]);
    }
    // Only a peer whose video is enabled at this moment can end the call with a frozen picture. In
    // other states the column stays unset instead of saying no.
    if (participant_snapshot_get_video_state(report.peer) != kVideoStateEnabled)
        return;
    PJ_LOG(4, SENDER, "get_peer_field_stats: video %s frozen when call was terminated",
           port.is_frozen ? "was" : "was not");
    report.add(call_ended_during_vid_freeze, port.is_frozen);
}

void fill_rendering(const media_report& report, const peer_video& video)
{
    const pjmedia_vid_port_stat& port = video.port;
    // The sum is in microseconds and the column in milliseconds per picture: 90'000 usec for 30
    // pictures give 90'000 / (1000.0 * 30) = 3. Without a converted picture there is nothing to
    // divide by.
    if (port.converted != 0)
        report.add(video_render_converter_ts, port.conversion_usec / (1000.0 * port.converted));
    report.add(video_render_pause_t, port.paused_ms);
    if (port.av_offset.count > 0) {
        report.add(av_avg_delta, port.av_offset.mean, port.av_offset.count);
        report.add(av_max_delta, port.av_offset.max);
    }
    // This is the active time of the call, not of the segment. A stream that was never active
    // still reports its conversion, pause and offset above, but no freezes or skipped frames.
    if (video.active_ms == 0)
        return;
    fill_freezes(report, port);
    // Multiplying by double{1} makes the addition one of doubles, so that two large counts can't
    // wrap around. 3 early and 4 late skips give 7.
    report.add(video_num_av_sync_discard_frames, double{1} * port.early_skips + port.late_skips);
    report.add(video_ahead_num_av_sync_discard_frames, port.early_skips);
    report.add(video_behind_num_av_sync_discard_frames, port.late_skips);
    report.add_unless_zero(num_render_skip_green_frame, port.green_skips);
    if (report.params().media.enable_rx_subscription)
        report.add(rx_sub_video_wait_dur, port.resume_latency.sum);
    report.add(video_max_rx_bitrate, video.rtcp.rx.peak_rate);
}

// ---- the decoder ----

/// Since the last report.
void fill_rates(const media_report& report, const peer_video& video)
{
    // The active time used here is that of the segment, as the bytes and pictures are counted over
    // the same span; video.active_ms would make the rates too low after the first segment. In
    // 10'000 ms, 250'000 bytes give 200'000 bits per second, and 300 decoded pictures give 30 per
    // second.
    const pjmedia_vid_dec_stat& stat = video.stat.dec;
    if (stat.active_ms == 0)
        return;
    report.add(video_rx_bitrate, bitrate(video.rtcp.interval.payload_bytes, stat.active_ms));
    report.add(video_rx_fec_bitrate, bitrate(stat.fec_bytes, stat.active_ms));
    report.add(video_dec_avg_fps, 1000.0 * stat.decoded.count / stat.active_ms);
    report.add(video_render_avg_fps, 1000.0 * video.port.rendered / stat.active_ms);
}

void fill_pictures(const media_report& report, const pjmedia_vid_dec_stat& stat)
{
    // The input is the sum of the three kinds of frames: 2 key, 290 delta and 8 ltrp frames make
    // 300. If it is zero, none of the columns below is filled, not even those for errors.
    const uint32_t input = stat.key_frames.count + stat.delta_frames.count + stat.ltrp_frames.count;
    if (input == 0)
        return;
    report.add(video_dec_skip_packets, stat.skipped_packets);
    report.add(video_dec_lost_packets, stat.lost_packets);
    report.add(video_dec_input_frames, input);
    report.add(video_dec_output_frames, stat.decoded.count);
    report.add(video_dec_keyframes, stat.key_frames.count);
    report.add(video_dec_error_frames, stat.errors);
    report.add(video_dec_error_frames_ignore_consecutive, stat.error_runs);
    report.add(video_dec_crc_mismatch_frames, stat.hash_mismatches);
    report.add(video_dec_fatal_error_num, stat.fatal_errors);
    // codec_errors has an entry per codec, found through the index of its format and not through
    // the format's own value.
    report.add(video_dec_error_frames_h264, stat.codec_errors[vid_codec_fourcc_to_index(PJMEDIA_FORMAT_H264)]);
    report.add(video_dec_error_frames_vp8, stat.codec_errors[vid_codec_fourcc_to_index(PJMEDIA_FORMAT_VP8)]);
    report.add(video_dec_error_frames_codec_switch, stat.codec_switch_errors);
    report.add(video_rx_num_codec_switch, stat.codec_switches);
    // The peer's own pauses are only logged. The column below takes render_pause_count, a
    // different figure.
    if (report.params().media.num_vp_afb_after_pause > 0)
        PJ_LOG(3, SENDER, "peer %s paused video %d times", report.peer.log_text, stat.peer_vid_pause_count);
    report.add(video_peer_triggered_pause_count, stat.render_pause_count);
}

void fill_references(const media_report& report, const pjmedia_vid_dec_stat& stat)
{
    const auto& params = report.params().media.vid_rc.common_param;
    // Needs send_ltrp_fs together with at least one of the two codecs' parameters; otherwise the
    // columns stay unset, as zeros would look like lost reference frames.
    if (!params.send_ltrp_fs || (!params.enable_ltr_pool && !params.enable_oh264_ltr))
        return;
    report.add(video_dec_ltrp_frames_vp8, stat.ltrp_frames.count);
    report.add(video_dec_error_ltrp_frames_vp8, stat.ltrp_errors);
    // The number of key frames that came first depends on a measured delay too, so both wait for
    // the first sample.
    if (stat.ltrp_delay_ms.count > 0) {
        report.add(video_rx_kf_before_ltrp_after_rpsi, stat.key_frames_before_ltrp);
        report.add(video_ave_delay_ltrp, stat.ltrp_delay_ms.mean);
    }
}

void fill_decoder(const media_report& report, const peer_video& video)
{
    const pjmedia_vid_dec_stat& stat = video.stat.dec;
    const pjmedia_vid_codec_stat& codec = video.stat.codec.dec;
    // While the format is 0 the name stays unset, but the counters below are still reported.
    if (video.codec_fmt_id != 0)
        report.add(video_dec_name, video_codec_id(video.codec_fmt_id));
    report.add(video_dec_restart, codec.reset_count);
    // The number of frames goes along with the mean, and must be nonzero for the division.
    if (codec.frame_count != 0)
        report.add(video_dec_latency, codec.codec_time_ms / codec.frame_count, codec.frame_count);
    report.add(video_nack_rtp_retransmit_recvd_count, stat.answers);
    report.add(video_nack_rtp_retransmit_req_count, stat.packets_asked_for);
    report.add(video_rx_fec_frames, stat.fec_packets);
    report.add(video_fec_recovered, stat.recovered);
    fill_rates(report, video);
    fill_pictures(report, stat);
    fill_references(report, stat);

    pjmedia_vid_codec_param param;
    // The picture's size comes from the codec's present parameters, so it is the last known one
    // and not an average over the segment.
    pjmedia_vid_stream_get_codec_param(video.stream, &param);
    report.add(peer_video_width, param.dec_fmt.vid.width);
    report.add(peer_video_height, param.dec_fmt.vid.height);
}

/// How long it took until something was seen.
void fill_start(const media_report& report, const pjmedia_vid_dec_stat& stat)
{
    const pj_timestamp& decoded = stat.decode_started_at;
    const auto add_since = [&](fs_column column, const pj_timestamp& start) {
        // A start is used only if it is known and not later than the first decoding. If nothing
        // was decoded yet, decoded is 0, which no known start can be at or below, so the second
        // condition covers that case as well. It also keeps a negative span from turning into a
        // huge unsigned one.
        if (start.u64 != 0 && start.u64 <= decoded.u64)
            report.add(column, pj_elapsed_msec(&start, &decoded));
    };
    // The callee's wait begins when it asks to accept the call. The caller has two starts, the
    // offer it sent and the first video packet: with the offer at 1000 ms, the packet at 3000 and
    // decoding at 3400, its columns get 2400 and 400.
    if (!report.call.is_caller)
        return add_since(callee_accept_to_decode_t, report.accept_requested);
    add_since(caller_offer_to_decode_t, report.offer_sent);
    add_since(caller_vid_rtp_to_decode_t, stat.first_packet_at);
}

bool read_video(pjmedia_vid_stream* stream, peer_video* out)
{
    out->stream = stream;
    out->codec_fmt_id = pjmedia_vid_stream_get_codec_pt(stream);
    out->active_ms = pjmedia_vid_stream_get_total_active_time(stream);
    // The RTCP figures are read only if the stream's own were. The caller must not use either when
    // the result is false.
    return pjmedia_vid_stream_get_stream_stat(stream, &out->stat) == PJ_SUCCESS &&
           pjmedia_vid_stream_get_rtcp_stat(stream, &out->rtcp) == PJ_SUCCESS;
}

}  // namespace

// Both directions share the two percentages; then the encoder's part returns early, and the rest
// is for received streams only. The caller takes or resets the figures, as nothing is cleared
// here.
void fill_loss_recovery_field_stats(const media_report& report, const plrh_stats& stats, bool is_encoding)
{
    // On the receiving side the figures mean something only while tracking is on. The sending side
    // is not held to that.
    if (!is_encoding && !stats.is_tracking)
        return;
    report.add_percent(vid_correct_retx_detect_pcnt, stats.well_timed_packets, stats.known_packets);
    report.add_percent(vid_wrong_retx_detect_pcnt, stats.missed_resent, stats.known_resent);
    if (is_encoding) {
        report.add(num_vid_rc_dyn_cond_true, stats.rc_dyn_count);
        report.add(time_vid_rc_dyn_cond_true, stats.rc_dyn_ms);
        // The mean time between spells of the condition: n spells have n - 1 gaps. With 4 spells
        // and 900 ms outside them it is 900 / 3 = 300. One spell or none has no gap, and gives 0.
        report.add(ave_time_bw_vid_rc_dyn_cond_true,
                   stats.rc_dyn_count > 1 ? 1.0 * stats.no_rc_dyn_ms / (stats.rc_dyn_count - 1) : 0);
        return;
    }
    report.add(vid_num_retx_dropped, stats.wasted);
    report.add(vid_num_rx_retx, stats.resent);
    if (!stats.is_classifying)
        return;
    // The mean length of a stay in one class, as total time by number of entries: 1200 ms in 4
    // entries give 300. A class that was never entered leaves its column unset.
    const auto add_mean_length = [&](fs_column column, plrh_loss_class loss) {
        if (stats.class_entries[loss] != 0)
            report.add(column, 1.0 * stats.class_ms[loss] / stats.class_entries[loss]);
    };
    report.add(vid_bursty_pkt_loss_time, stats.class_ms[PLRH_LOSS_BURSTY]);
    report.add(vid_random_pkt_loss_time, stats.class_ms[PLRH_LOSS_RANDOM]);
    // The first index is the class that was left, the second the one that was entered.
    report.add(vid_num_rand_to_bursty, stats.class_changes[PLRH_LOSS_RANDOM][PLRH_LOSS_BURSTY]);
    add_mean_length(vid_avg_bursty_pkt_loss_length, PLRH_LOSS_BURSTY);
    add_mean_length(vid_avg_random_pkt_loss_length, PLRH_LOSS_RANDOM);
}

bool get_peer_field_stats(const media_report& report, pjmedia_vid_stream* stream)
{
    // Filled before the checks, so that an audio call tells the peer's video state too.
    report.add(video_peer_state, participant_snapshot_get_video_state(report.peer));
    // True because no pictures were expected, so that their absence doesn't count as a failure.
    if (!report.is_video_call || !stream)
        return true;
    plrh_stats losses;
    // Taken apart from read_video(), so a failure of one does not keep back the columns of the
    // other.
    if (pjmedia_vid_stream_take_loss_stats(stream, &losses) == PJ_SUCCESS)
        fill_loss_recovery_field_stats(report, losses, false);
    fill_vid_jb_field_stats(report, stream);

    peer_video video;
    if (read_video(stream, &video)) {
        // A peer can have a stream without a renderer, for which there is nothing to ask.
        if (pjmedia_vid_port* const port = report.peer.media->render_port)
            pjmedia_vid_port_get_stat(port, &video.port);
        PJ_LOG(3, SENDER, "get_peer_field_stats: dec_active_time %d, dec_active_time_for_segment %d, name %s(0x%X)",
               video.active_ms, video.stat.dec.active_ms, video_codec_name(video.codec_fmt_id),
               video_codec_id(video.codec_fmt_id));
        fill_simulcast_dec_field_stats(report, video.stat.dec.switches);
        fill_initial_rates(report, video.stat.dec);
        fill_traffic(report, video);
        fill_rendering(report, video);
        fill_decoder(report, video);
        fill_start(report, video.stat.dec);
    }
    pjmedia_vid_stream_info info;
    pjmedia_vid_stream_copy_info(stream, &info);
    // Comes from the stream's description and not from its statistics, so it is filled even if
    // these couldn't be read.
    report.add(video_nack_hbh_enabled, info.hbh_nack);
    return video.rtcp.rx.packets != 0;
}
