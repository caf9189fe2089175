/// What the rate control wants to know of the encoder.

#include "video/encoder_meter.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include <ko/params/vid_rc.h>
#include <ko/params/vid_stream.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/rc_encoder_classes.h>

namespace {

// Turns each coded picture into running figures in one report, which report() lends out. add() is
// the way in: it compares the codec's settings with those of the picture before, lets begin()
// throw away half-gathered sums when they differ, and then passes the picture to the four note
// functions. These read the settings that add() stored, so that comparison has to come first.
// Latency and overshoot are gathered over several pictures before they make one sample; presets
// and PSNR take a sample from a single picture.
constexpr char const* SENDER = "vid_stream.c";

/// Another number of samples begins the average anew.
void add_sample(ema_filter* average, int32_t sample_size, float sample)
{
    const float weight = 2 / (static_cast<float>(sample_size) + 1);
    if (average->weight != weight)
        *average = {.weight = weight};
    rtcp_ema_filter_update(average, sample);
}

// Encoders without such a setting get 0, so that their pictures all share one effort.
int32_t effort_of(const pjmedia_vid_codec_param& codec)
{
    const uint32_t fmt_id = codec.enc_fmt.id;
    if (fmt_id == PJMEDIA_FORMAT_VP8 || fmt_id == PJMEDIA_FORMAT_VP9)
        return codec.encoder_param.vpx_cpu;
    return rc_encoder_kind_of(fmt_id, codec.enc_fmt.vid.codec_impl) == RC_ENCODER_H264_SW2
               ? codec.encoder_param.openh264.complexity
               : 0;
}

}  // namespace

void encoder_meter::add(const pjmedia_vid_codec_param& codec, const ko_vid_stream_params& params,
                        const metered_picture& picture)
{
    const pjmedia_video_format_detail& video = codec.enc_fmt.vid;
    // The longer side counts: 1280x720 and 720x1280 are both 1280 wide, and turning the picture
    // doesn't begin new settings.
    const uint32_t width = std::max(video.width, video.height);  // as the rate control counts it
    if (const settings now{codec.enc_fmt.id, video.codec_impl, width, effort_of(codec)}; now != now_)
        begin(now);
    // The bytes add up over the whole stream, while the two figures below hold the latest value
    // only. begin() touches none of the three.
    report_.bytes += picture.bytes;
    report_.capture_fps = picture.input_fps;
    report_.encode_ms = picture.msec.value;
    // The mean covers all key frames so far, whatever their settings. Both counters are integers,
    // so the fraction is lost: 10 and then 13 packets give 23 / 2 = 11. Counting the frame first
    // keeps the divisor above 0.
    if (picture.key_packets) {
        key_packets_ += picture.key_packets;
        report_.packets_per_key_frame = key_packets_ / ++key_frames_;
    }
    note_preset(codec, params.enc_latency_ema_alpha, picture);
    note_latency(codec, params, picture.msec.last);
    note_overshoot(codec, params, picture.bytes);
    note_psnr(params.comb_psnr_ema_sample_size, picture);
}

// Drops what was gathered for the old settings, so that no sample mixes two of them. The finished
// latency and overshoot averages stay, as they lie in cells of their own by class, and the presets
// are told apart by their settings.
void encoder_meter::begin(const settings& now)
{
    since_ = pj_now();
    // PSNR has only one average for everything, so it can't outlive a change of width or format.
    // Another effort or implementation leaves it running.
    if (now.width != now_.width || now.fmt_id != now_.fmt_id)
        report_.scaling_psnr = report_.encoding_psnr = report_.combined_psnr = {};
    now_ = now;
    msec_ = 0;
    timed_ = weighed_ = 0;
    allowed_bits_ = given_bits_ = 0;
}

/// The table takes no more settings when it is full.
void encoder_meter::note_preset(const pjmedia_vid_codec_param& codec, float weight, const metered_picture& picture)
{
    const uint32_t bit = vid_codec_fourcc_to_bit(now_.fmt_id);
    const auto impl = static_cast<int32_t>(now_.impl);
    // One past the last preset in use. When the search finds nothing, it returns this same place,
    // and there the new preset is written.
    rc_encoder_preset* const end = report_.presets + report_.preset_count;
    rc_encoder_preset* const found = std::find_if(report_.presets, end, [&](const rc_encoder_preset& each) {
        return each.codec == bit && each.impl == impl && each.width == static_cast<int32_t>(now_.width) &&
               each.cpu == now_.effort;
    });
    if (found == end) {
        // Has to come before the write below, which would otherwise land behind the array. Presets
        // that are already in the table are still updated when it is full.
        if (report_.preset_count == std::size(report_.presets))
            return;
        report_.preset_count++;
        *found = {.codec = bit,
                  .impl = impl,
                  .width = static_cast<int16_t>(now_.width),
                  .cpu = static_cast<int16_t>(now_.effort)};
    }
    rc_encoder_preset& preset = *found;
    // A preset keeps only the value and the count, so a filter is put together around them for one
    // update and then taken apart again. Another weight therefore doesn't begin this average anew,
    // unlike in add_sample().
    ema_filter latency{.value = preset.latency_ms, .weight = weight, .count = preset.frames};
    rtcp_ema_filter_update(&latency, picture.msec.last);
    preset.latency_ms = latency.value;
    preset.frames = latency.count;

    const ko_vid_encoder_params& encoder = codec.encoder_param;
    const pjmedia_fraction& fps = codec.enc_fmt.vid.fps;
    // An interval of 0 or less turns the judgement off. Otherwise it waits until the settings have
    // lasted that long, and from then on each picture decides again.
    if (encoder.update_fps_enc_preset_interval <= 0 || fps.den <= 0 ||
        pj_msec_since(since_) < static_cast<uint32_t>(encoder.update_fps_enc_preset_interval))
        return;
    preset.is_set_by_hand = true;
    // The share of the configured rate, multiplied out so that nothing is divided. With 30/1 fps
    // and a threshold of 80, the right side is 2400, so an input below 24 fps counts as slow.
    preset.is_slow = picture.input_fps * 100 * static_cast<float>(fps.den) <
                     static_cast<float>(encoder.threshold_fps_pct_for_preset_change) * static_cast<float>(fps.num);
}

void encoder_meter::note_latency(const pjmedia_vid_codec_param& codec, const ko_vid_stream_params& params, float msec)
{
    const rc_encoder_kind kind = rc_encoder_kind_of(now_.fmt_id, now_.impl);
    const int32_t effort = rc_effort_class(kind, now_.effort);
    // A negative effort has no cell in the table, so it must not get as far as the index below.
    if (params.enc_thread_latency_sample_interval <= 0 || params.enc_thread_latency_ema_sample_size <= 0 || effort < 0)
        return;
    msec_ += msec;
    if (++timed_ < params.enc_thread_latency_sample_interval)
        return;
    // The bitrate isn't among the settings that begin a new batch. The class comes from the rate
    // at the last picture of the batch and holds for the whole of it.
    const size_t bitrate = rc_latency_bitrate_class(static_cast<int32_t>(codec.enc_fmt.vid.avg_bps));
    const size_t width = rc_width_class(now_.width);
    ema_filter& average = report_.latency_ms[kind][bitrate][width][effort];
    // Divides by the pictures that were really timed: if the interval was shortened meanwhile,
    // there may be more of them than it asks for.
    const float mean = msec_ / static_cast<float>(timed_);
    add_sample(&average, params.enc_thread_latency_ema_sample_size, mean);
    PJ_LOG(4, SENDER, "exp mov avg enc thread latency: %.2f@(%zu, %zu, %d), mean: %.2f(cnt:%u)",
           static_cast<double>(average.value), width, bitrate, effort, static_cast<double>(mean), average.count);
    msec_ = 0;
    timed_ = 0;
}

// Compares the bits that a batch of VP8 pictures took with what the bitrate allowed for them, and
// keeps the excess as a share.
void encoder_meter::note_overshoot(const pjmedia_vid_codec_param& codec, const ko_vid_stream_params& params,
                                   uint32_t bytes)
{
    constexpr float HARDLY_ANY = 0.01f;
    const pjmedia_video_format_detail& video = codec.enc_fmt.vid;
    // The frame rate's numerator is a divisor below, and a bitrate of 0 would leave no allowed
    // bits to divide by.
    if (now_.fmt_id != PJMEDIA_FORMAT_VP8 || params.overshoot_rate_sample_interval <= 0 ||
        params.overshoot_rate_ema_sample_size <= 0 || video.fps.num <= 0 || video.avg_bps == 0)
        return;
    // One picture's part of the rate: 600000 bit/s at 30/1 fps allow 20000 bits. It is added per
    // picture, so a rate that changes within the batch is weighed rightly.
    allowed_bits_ += static_cast<double>(video.avg_bps) * video.fps.den / video.fps.num;
    given_bits_ += static_cast<double>(bytes) * 8;
    if (++weighed_ < params.overshoot_rate_sample_interval)
        return;
    // 660000 bits where 600000 were allowed give 0.1. A batch that stays below its allowance gives
    // 0, so it can't make up for an excess beyond pulling the average down.
    const auto share = static_cast<float>(std::max(0.0, given_bits_ / allowed_bits_ - 1));
    const size_t bitrate = rc_overshoot_bitrate_class(static_cast<int32_t>(video.avg_bps));
    const size_t width = rc_width_class(now_.width);
    auto& averages = report_.overshoot;
    ema_filter& average = averages[bitrate][width];
    add_sample(&average, params.overshoot_rate_ema_sample_size, share);
    PJ_LOG(4, SENDER, "exp mov avg overshoot rate: %.2f%%@(%zu, %zu), mean: %.2f(cnt:%u)",
           static_cast<double>(average.value) * 100, width, bitrate, static_cast<double>(share), average.count);
    allowed_bits_ = given_bits_ = 0;
    weighed_ = 0;

    // Goes on only when the average is valid, this batch had no excess at all and the average is
    // below one percent.
    if (!rtcp_ema_filter_is_valid(average) || share > 0 || average.value >= HARDLY_ANY)
        return;
    // What fits so well lets wider pictures try again, and makes the same width likelier with less.
    for (size_t i = 0; i < std::size(averages); i++) {
        // With bitrate class 2 and width class 1, rows 2 and up lose their averages from column 2
        // on, while rows 0 and 1 have column 1 halved. The cell that was just measured stays as it
        // is.
        for (size_t wider = width + 1; i >= bitrate && wider < std::size(averages[i]); wider++)
            averages[i][wider] = {};
        if (i < bitrate)
            averages[i][width].value /= 2;
    }
}

void encoder_meter::note_psnr(int32_t sample_size, const metered_picture& picture)
{
    // A picture that lacks either value is left out of all three averages, so that they cover the
    // same pictures.
    if (sample_size <= 0 || std::isnan(picture.encoding_psnr) || std::isnan(picture.scaling_psnr))
        return;
    // Decibels can't be added, so both go back to noise relative to the signal, are summed and
    // become decibels again. 40 and 40 give about 37: the result lies below the worse of the two.
    const double both =
        -10 * std::log10(std::pow(10, -picture.encoding_psnr / 10) + std::pow(10, -picture.scaling_psnr / 10));
    add_sample(&report_.encoding_psnr, sample_size, static_cast<float>(picture.encoding_psnr));
    add_sample(&report_.scaling_psnr, sample_size, static_cast<float>(picture.scaling_psnr));
    add_sample(&report_.combined_psnr, sample_size, static_cast<float>(both));
}
