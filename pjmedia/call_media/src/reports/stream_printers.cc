/// Writes into the log what each stream of a call sent, received and lost.

#include <pjmedia/media_texts.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

#include <ko/ids.h>
#include <ko/participant_list.h>
#include <ko/stopwatch.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/codec.h>
#include <pjmedia/jbuf_terms.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/utils/transport_type.h>
#include <pjmedia/vid_stream.h>

namespace {

// Sender tag shared by the log lines in this file, so the records of one call can be filtered
// together.
constexpr char SENDER[] = "ko_call_media";

using text = char[96];

// Share of count in the sum of received and lost, in percent. With count 20, received 980 and lost
// 20 the result is 2.0. When both parts are zero nothing has been counted yet, and 0 is returned
// in place of a division by zero.
float percent(uint32_t count, uint32_t received, uint32_t lost)
{
    const uint32_t all = received + lost;
    return all == 0 ? 0 : 100.0f * static_cast<float>(count) / static_cast<float>(all);
}

/// Of a share of 256.
float percent_of_byte(uint32_t share)
{
    // A share of 64 gives 25.0, and 255 gives about 99.6, so a value that fits in one byte stays
    // just below 100.
    return 100.0f * static_cast<float>(share) / 256;
}

/// Shortest, average, longest and last time, and how far they spread; in ms.
const char* print_times(const running_stat& stat, text& out)
{
    // The accumulator holds the sum of squared differences, so dividing by the count gives the
    // variance and its root the deviation. Without the test, an empty statistic would divide by
    // zero and print nan.
    const double deviation = stat.count > 0 ? std::sqrt(stat.variance_accumulator / stat.count) : 0;
    // Stored values are a thousand times finer than the printed ones: 20500 shows as 20.500. The
    // order must stay min, mean, max, last, deviation, since the records print a heading above it
    // that names the columns in that order.
    snprintf(out, sizeof out, "%7.3f %7.3f %7.3f %7.3f %7.3f", stat.min / 1000.0, stat.mean / 1000.0, stat.max / 1000.0,
             stat.last / 1000.0, deviation / 1000);
    return out;
}

// Tells how long ago a time was, as in "01h:02m:03.004s ago" for 3,723,004 ms. For a time that was
// never set it returns a literal and leaves out untouched, so a caller must use the returned
// pointer or compare it with out, as fill_way does.
const char* print_age(const pj_time_val& time, text& out)
{
    if (time.sec == 0 && time.msec == 0)
        return "never";
    pj_time_val now;
    pj_gettimeofday(&now);
    // The wall clock can be set back between the two readings; the lower bound of 0 turns a
    // negative age into zero. The 64-bit type keeps long ages from overflowing in milliseconds.
    const int64_t msec = std::max<int64_t>((now.sec - time.sec) * 1000 + now.msec - time.msec, 0);
    // Hours are not reduced further, so an age of two days shows as 48h. Minutes, seconds and
    // milliseconds each keep only the remainder below the next larger unit.
    snprintf(out, sizeof out, "%02dh:%02dm:%02d.%03ds ago", static_cast<int>(msec / 3'600'000),
             static_cast<int>(msec / 60'000 % 60), static_cast<int>(msec / 1000 % 60), static_cast<int>(msec % 1000));
    return out;
}

/// One direction of a stream, as all four records show it.
struct way {
    text age;
    char bytes[16];
    float kbps;
    char address[46] = "none";
    const char* kind;
    text loss_period;
    text jitter;
};

// Gathers the values that are alike for sound and pictures, so the four record printers differ
// only in counters and wording. The flag is_sending selects the sent or received side of the
// statistics, while is_video is only passed on to the address lookup.
void fill_way(const pjmedia_rtcp_stat& stat, bool is_sending, bool is_video, way* out)
{
    const auto get_address =
        is_sending ? ko_system_context_get_self_public_addr_str : ko_system_context_get_peer_public_addr_str;
    int32_t type = 0;
    // On failure the text is set again, because the call was given the buffer and may have written
    // to it.
    if (get_address(out->address, sizeof out->address, is_video, &type) != PJ_SUCCESS)
        strcpy(out->address, "none");
    out->kind = transport_type_short_name(type);

    // News about what was sent comes from the other side's RTCP reports, so the time of the last
    // one received counts there. For the receiving direction it is the time of the last report
    // sent.
    const pj_time_val& last = is_sending ? stat.rtcp.last_report_received_time : stat.rtcp.last_report_sent_time;
    // This compares pointers, not text. When print_age has already written into out->age there is
    // nothing to copy, and strcpy onto itself would be undefined; only the literal "never" needs
    // copying.
    if (const char* age = print_age(last, out->age); age != out->age)
        strcpy(out->age, age);
    const uint64_t bytes = is_sending ? stat.sent.octets : stat.rx.bytes;
    // The formatter takes a signed 32-bit number, so larger totals are capped and show as
    // 2147.483647M. The bit rate below uses the uncapped count and stays right beyond that point.
    format_bitrate_text(out->bytes, sizeof out->bytes, static_cast<int32_t>(std::min<uint64_t>(bytes, INT32_MAX)));
    const uint32_t msec = ko_stopwatch_elapsed_ms(stat.start);
    // Bits per millisecond equal kilobits per second: 1,000,000 bytes in 80,000 ms give 100 kbps.
    // This is the average since stat.start, not the current rate. A stream started within the same
    // millisecond gets 0.
    out->kbps = msec == 0 ? 0 : 8.0f * static_cast<float>(bytes) / static_cast<float>(msec);
    print_times((is_sending ? stat.tx.loss_period : stat.rx.loss_period).total, out->loss_period);
    print_times((is_sending ? stat.tx.jitter : stat.rx.jitter).total, out->jitter);
}

// Logs the round-trip times on a line of their own. The receiving printers call it, sound with
// level 3 and pictures with level 4, so the video line needs a more verbose log. As in
// print_times, stored values are divided by 1000 and the deviation is 0 while nothing has been
// measured.
void print_round_trips(int level, const char* what, const running_stat& rtt)
{
    const double deviation = rtt.count > 0 ? std::sqrt(rtt.variance_accumulator / rtt.count) : 0;
    pj_log_with_level(SENDER, level, " %sRTT delay(ms)     : min:%7.3f mean:%7.3f max:%7.3f last:%7.3f stddev:%7.3f",
                      what, rtt.min / 1000.0, rtt.mean / 1000.0, rtt.max / 1000.0, rtt.last / 1000.0, deviation / 1000);
}

// ---- sound ----

void print_audio_rx(const char* name, pjmedia_stream* stream, const pjmedia_rtcp_stat& stat)
{
    way in;
    fill_way(stat, false, false, &in);
    const pjmedia_rtcp_rx_stat& rx = stat.rx;
    // These counters come from the stream itself, not from the RTCP statistics, and serve only for
    // the frames per packet below. That figure is a whole-number average: 250 frames in 100
    // packets print as 2.
    const pjmedia_stream_rx_counters counters = pjmedia_stream_get_counters(stream).rx;
    // Lost, duplicate and reordered packets are all measured against the same sum, received plus
    // lost. With 980 received and 20 lost, 10 duplicates are 1.0%.
    PJ_LOG(3, SENDER,
           " %s: RX stat last update: %s\n"
           "    RX total %d packets, %sB received, bitrate: %.1fkbps, bwe: %dkbps, fpp: %d, src: %s (%s)\n"
           "    RX pkt loss=%d (%3.1f%%), dup=%d (%3.1f%%), reorder=%d (%3.1f%%)\n"
           "          (msec)    min     avg     max     last    dev\n"
           "    RX loss period: %s\n"
           "    RX jitter     : %s",
           name, in.age, rx.packets, in.bytes, in.kbps, pjmedia_stream_get_bwe_estimate(stream) / 1000,
           counters.packets == 0 ? 0 : counters.frames / counters.packets, in.address, in.kind, rx.lost,
           percent(rx.lost, rx.packets, rx.lost), rx.duplicates, percent(rx.duplicates, rx.packets, rx.lost),
           rx.reordered, percent(rx.reordered, rx.packets, rx.lost), in.loss_period, in.jitter);
    print_round_trips(3, "", stat.rtt.normalised.total);
}

void print_audio_tx(const char* name, pjmedia_stream* stream, const pjmedia_rtcp_stat& stat)
{
    way out;
    fill_way(stat, true, false, &out);
    const pjmedia_rtcp_tx_stat& tx = stat.tx;
    const uint32_t sent = stat.sent.packets;
    // The bandwidth estimate is the one held for the peer's receiving side, not a local one.
    // Duplicates and reordering are printed as fixed zeros, which keeps the line in the shape of
    // the receiving record but measures nothing.
    PJ_LOG(3, SENDER,
           " %s: TX stat last update: %s\n"
           "    TX total %d packets, %sB sent, bitrate: %.1fkbps, bwe: %dkbps, dtx: %d, fpp: %d, dst: %s (%s)\n"
           "    TX pkt loss=%d (%3.1f%%, ema%3.1f%%), error=%d (%3.1f%%), dup=%d (%3.1f%%), reorder=%d (%3.1f%%)\n"
           "          (msec)    min     avg     max     last    dev\n"
           "    TX loss period: %s\n"
           "    TX jitter     : %s",
           name, out.age, sent, out.bytes, out.kbps, stat.peer.rx_estimate / 1000,
           pjmedia_stream_get_counters(stream).tx.dtx.frames, pjmedia_stream_get_frames_per_packet(stream), out.address,
           out.kind, tx.lost, percent(tx.lost, sent, tx.lost), percent_of_byte(tx.fraction_lost_average),
           stat.sent.errors, percent(stat.sent.errors, sent, tx.lost), 0, 0.0, 0, 0.0, out.loss_period, out.jitter);
}

// Logs duration, codec and one direction of a participant's audio stream. A null stream ends the
// call with a single level 4 line, so callers may pass participants without sound.
void print_streams_stat(ko_system_context* context, pjmedia_stream* stream, const char* name)
{
    if (!stream) {
        PJ_LOG(4, SENDER, "print_streams_stat: call context or stream is NULL, return");
        return;
    }
    pjmedia_rtcp_stat stat;
    const bool is_unified = params_of(context).media_control_stat.enable_migrated_unified_api;
    // Both sources fill the same structure, so everything after this line works alike whichever
    // one the parameter selects.
    const auto get_stat = is_unified ? ko_media_control_get_combined_aud_stat : pjmedia_stream_get_rtcp_stat;
    const pjmedia_codec_param* codec = pjmedia_stream_get_codec_param(stream);
    // stat is uninitialised until get_stat succeeds, so nothing may read it before this test.
    if (get_stat(stream, &stat) != PJ_SUCCESS || !codec) {
        PJ_LOG(4, SENDER, "print_streams_stat: can not obtain stream stats");
        return;
    }
    const uint32_t msec = ko_stopwatch_elapsed_ms(stat.start);
    const char* const short_name = ko_jid_short_for_log(name);
    PJ_LOG(3, SENDER, "Stream %s statistics:", short_name);
    // 3,723,004 ms print as 01:02:03.004. The span runs from the same start that fill_way uses for
    // the bit rate.
    PJ_LOG(3, SENDER, " Duration: %02d:%02d:%02d.%03d", msec / 3'600'000, msec / 60'000 % 60, msec / 1000 % 60,
           msec % 1000);
    PJ_LOG(3, SENDER, " Info: audio %dHz, %dms/frame, %dbps", codec->info.clock_rate, codec->info.frm_ptime,
           codec->info.avg_bps);
    // The direction follows from identity: the call's own audio stream is the one that sends, and
    // any other is treated as received.
    if (stream == ko_system_context_get_self_audio_stream(context))
        print_audio_tx(short_name, stream, stat);
    else
        print_audio_rx(short_name, stream, stat);
}

// ---- pictures ----

void print_video_rx(const char* name, const pjmedia_rtcp_stat& stat, const pjmedia_vid_dec_stat& dec)
{
    way in;
    fill_way(stat, false, true, &in);
    const pjmedia_rtcp_rx_stat& rx = stat.rx;
    PJ_LOG(3, SENDER, "Decoding Video stream %s statistics:", name);
    // Three loss figures stand side by side: the share over the whole stream from the packet
    // counts, then the last and the averaged fraction, both converted from parts of 256. A last
    // fraction of 64 reads 25.0% even when the total loss is small.
    PJ_LOG(3, SENDER,
           " Video RX stat last update: %s\n"
           "    Video RX total %d packets, %sB received, bitrate: %.1fkbps, src: %s (%s), keyframes: %d (last size: %d "
           "pkts)\n"
           "    Video RX pkt loss=%d (%3.1f%%, last %3.1f%%, ema %3.1f%%), dup=%d (%3.1f%%), reorder=%d (%3.1f%%)\n"
           "    Video       (msec)    min     avg     max     last    dev\n"
           "    Video RX loss period: %s\n"
           "    Video RX jitter     : %s",
           in.age, rx.packets, in.bytes, in.kbps, in.address, in.kind, dec.key_frames.count,
           dec.key_frames.packets.last, rx.lost, percent(rx.lost, rx.packets, rx.lost),
           percent_of_byte(rx.fraction_lost), percent_of_byte(rx.fraction_lost_average), rx.duplicates,
           percent(rx.duplicates, rx.packets, rx.lost), rx.reordered, percent(rx.reordered, rx.packets, rx.lost),
           in.loss_period, in.jitter);
    print_round_trips(4, "Video ", stat.rtt.normalised.total);
}

void print_video_tx(const char* name, const pjmedia_rtcp_stat& stat, const pjmedia_vid_enc_stat& enc)
{
    way out;
    fill_way(stat, true, true, &out);
    const pjmedia_rtcp_tx_stat& tx = stat.tx;
    const uint32_t sent = stat.sent.packets;
    PJ_LOG(4, SENDER, "Encoding Video stream %s statistics:", name);
    PJ_LOG(3, SENDER,
           " Video TX stat last update: %s\n"
           "    Video TX total %d packets, %sB sent, bitrate: %.1fkbps, bwe: %dkbps, dst: %s (%s), keyframes: %d (last "
           "size: %d pkts)\n"
           "    Video TX pkt loss=%d (%3.1f%%, last %3.1f%%, ema %3.1f%%), error=%d (%3.1f%%), dup=%d (%3.1f%%), "
           "reorder=%d (%3.1f%%)\n"
           "    Video       (msec)    min     avg     max     last    dev\n"
           "    Video TX loss period: %s\n"
           "    Video TX jitter     : %s",
           out.age, sent, out.bytes, out.kbps, stat.peer.rx_estimate / 1000, out.address, out.kind,
           enc.key_frames.count, enc.key_frames.packets.last, tx.lost, percent(tx.lost, sent, tx.lost),
           percent_of_byte(tx.fraction_lost), percent_of_byte(tx.fraction_lost_average), stat.sent.errors,
           percent(stat.sent.errors, sent, tx.lost), 0, 0.0, 0, 0.0, out.loss_period, out.jitter);
}

// The video counterpart of print_streams_stat. It needs two sets of figures, RTCP and codec, and
// logs nothing when either cannot be read.
void print_one_vid_stream_stat(ko_system_context* context, pjmedia_vid_stream* stream, const char* name)
{
    if (!stream) {
        PJ_LOG(4, SENDER, "print_one_vid_stream_stat: call context or stream is NULL, return");
        return;
    }
    pjmedia_rtcp_stat rtcp;
    pjmedia_vid_stream_stat stat;
    const bool is_unified = params_of(context).media_control_stat.enable_migrated_unified_api;
    const auto get_stat = is_unified ? ko_media_control_get_combined_vid_stat : pjmedia_vid_stream_get_rtcp_stat;
    if (get_stat(stream, &rtcp) != PJ_SUCCESS || pjmedia_vid_stream_get_stream_stat(stream, &stat) != PJ_SUCCESS)
        return;
    // The stream itself tells its direction here, and only the matching half of stat is passed on.
    // Any direction other than encoding is printed as received.
    if (pjmedia_vid_stream_get_dir(stream) == PJMEDIA_DIR_ENCODING)
        print_video_tx(ko_jid_short_for_log(name), rtcp, stat.enc);
    else
        print_video_rx(ko_jid_short_for_log(name), rtcp, stat.dec);
}

// ---- the jitter buffer ----

void print_jb_state(const char* name, const pjmedia_jbuf_state& state)
{
    const auto& put = state.from_put_hist;
    const auto& disorder = state.from_disorder_hist;
    // Arguments are matched to the format by position alone, so a new field must go into the same
    // place in both lists. Labels and members differ in places: min_size prints min_delay, cast to
    // fit %u, and the sixth burst figure, eff, is state.burst. The prefetch triple is minimum,
    // current, maximum.
    PJ_LOG(3, SENDER,
           "%s JB state: lost: %d, discard: %d, empty: %d, shrink_discard: %d, eff size: %d, target_size: %d, "
           "min_size: %u, delay: (min/avg/max/last/dev)=%d/%d/%d/%d/%d ms, burst: "
           "(min/avg/max/last/dev/eff)=%d/%d/%d/%d/%d/%d frames, prefetch: %d/%d/%d, gets: %d, puts: %d, "
           "jb_target_size: (min/avg/max)=%d/%d/%d, jb_disorder_target_size: (min/avg/max/last)=%d/%d/%d/%d, "
           "jb_get_from_put_hist: %d, jb_delay_from_put_hist: (avg/max)=%d/%d, jb_target_size_from_put_hist: "
           "(avg/max)=%d/%d, jb_put_hist_target_size: (avg/max)=%d/%d, jb_get_from_disorder_hist: %d, "
           "jb_delay_from_disorder_hist: (avg/max)=%d/%d, jb_target_size_from_disorder_hist: (avg/max)=%d/%d, "
           "jb_target_size_added_from_disorder_hist: (avg/max)=%d/%d.",
           name, state.lost, state.discard, state.empty, state.shrink_discard, state.size, state.target,
           static_cast<uint32_t>(state.min_delay), state.delay.min, state.delay.mean, state.delay.max, state.delay.last,
           state.delay.dev, state.burst_level.min, state.burst_level.mean, state.burst_level.max,
           state.burst_level.last, state.burst_level.dev, state.burst, state.min_prefetch, state.prefetch,
           state.max_prefetch, state.gets, state.puts, state.estimated_target.min, state.estimated_target.mean,
           state.estimated_target.max, state.disorder_target.min, state.disorder_target.mean, state.disorder_target.max,
           state.disorder_target.last, put.gets, put.avg_delay, put.max_delay, put.avg_target, put.max_target,
           state.avg_put_hist_target, state.max_put_hist_target, disorder.gets, disorder.avg_delay, disorder.max_delay,
           disorder.avg_target, disorder.max_target, state.avg_disorder_added, state.max_disorder_added);
}

void print_stream_jb_state(pjmedia_stream* stream, const char* participant)
{
    pjmedia_jbuf_state state;
    // Any status other than zero is an error, and state must then not be read.
    if (const pj_status_t status = pjmedia_stream_get_jbuf_state(stream, &state)) {
        PJ_LOG(1, SENDER, "Error getting jb state: %d", status);
        return;
    }
    char name[90];
    // A long participant text is cut so that the name, prefix included, stays within 89
    // characters.
    snprintf(name, sizeof name, "Audio-%s", participant);
    print_jb_state(name, state);
}

// The filter is lazy: is_connected is tested while the caller iterates, and each call builds a new
// view. As the return type is deduced, this definition must stand before its users.
auto connected_of(ko_system_context* context)
{
    return ko_participants_of(ko_system_context_get_group_call(context)) |
           std::views::filter(&ko_participant_snapshot::is_connected);
}

}  // namespace

// Shortens a number with decimal units and without rounding: 999 stays "999", 12345 becomes
// "12.345K" and 1234567 becomes "1.234567M". The fraction is padded with zeros, otherwise 1005
// would read 1.5K instead of 1.005K. Negative numbers are printed unshortened. The result is the
// caller's buffer, so the call can be used directly as an argument.
char* format_bitrate_text(char* buffer, size_t size, int32_t bitrate)
{
    if (bitrate > 999999)
        pj_ansi_snprintf(buffer, size, "%d.%06dM", bitrate / 1000000, bitrate % 1000000);
    else if (bitrate > 999)
        pj_ansi_snprintf(buffer, size, "%d.%03dK", bitrate / 1000, bitrate % 1000);
    else
        pj_ansi_snprintf(buffer, size, "%d", bitrate);
    return buffer;
}

// Logs the stream records of all connected participants first and their jitter buffers in a second
// pass, so each kind stays together in the log. Both passes rely on media being set for a
// connected participant.
void print_all_audio_stats(ko_system_context* context)
{
    for (const ko_participant_snapshot& participant : connected_of(context))
        print_streams_stat(context, participant.media->audio_stream, participant.log_text);
    // The own stream is skipped because it is the sending one, while a jitter buffer serves
    // received sound. Null must be tested here, since print_stream_jb_state passes the stream on
    // unchecked.
    for (const ko_participant_snapshot& participant : connected_of(context))
        if (!participant.is_self && participant.media->audio_stream)
            print_stream_jb_state(participant.media->audio_stream, participant.log_text);
}

// Logs one record per connected participant, taken from the first video slot only; streams in
// other slots do not appear. A null stream is handled by the callee and costs one level 4 line.
void print_all_video_stats(ko_system_context* context)
{
    for (const ko_participant_snapshot& participant : connected_of(context))
        print_one_vid_stream_stat(context, participant.media->vid_stream_slot[0].vid_stream, participant.log_text);
}
