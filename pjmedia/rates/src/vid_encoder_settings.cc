/// From a target bitrate to the settings of the video encoder.

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <utility>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_stream.h>

#include "vrc_step.h"

namespace {

// Turns the target bitrate of a step into codec, picture size, frame rate and key frame interval,
// and writes them into the step's format. vrc_update_encoder_settings is the way in: it lays the
// picture on its longer side, fills gaps, has vrc_compute_encoder_settings draw up a proposal, and
// has update_vid_rate_control_params take it over or hold it back. On the way the outcome of the
// rules replaces rate_control->config, so whatever reads that config later in the step sees the
// new values. The target must be set beforehand and may come out lower.
constexpr char const* SENDER = VRC_SENDER;

// A negative value becomes 0; a plain cast would make a huge limit of it.
uint32_t to_size(int32_t value)
{
    return static_cast<uint32_t>(std::max(value, 0));
}

// ---- what the rules ask for ----

int32_t loss_for_rules(const vrc_step& step)
{
    constexpr int32_t SMOOTHED = 1, OF_ESTIMATOR = 2;
    if (!step.report)
        return 0;
    const int32_t mode = step.params->vid_rc.pkt_loss_mode;
    // The estimator's loss counts only in a call of two. In a group this mode falls through to the
    // unsmoothed loss of the report.
    if (mode == OF_ESTIMATOR && !step.is_group_mode())
        return static_cast<int32_t>(std::lround(sender_bwe_get_loss_ratio(step.estimator) * 100));
    // Shares become whole percents, cut off here but rounded above: 0.057 gives 5 from the report
    // and 6 from the estimator.
    return static_cast<int32_t>((mode == SMOOTHED ? step.report->loss_average : step.report->loss) * 100);
}

bool is_known_to_all(const vrc_step& step, uint32_t codec)
{
    return step.state->codec_mask & codec;
}

/// The codec that the parameters ask for, or what stands in for one that is switched off. Whoever lacked it would see
/// nothing.
void choose_codec(const vrc_step& step, vrc_encoder_settings* settings)
{
    const ko_vid_rc_params& config = settings->config;
    uint32_t codec = config.codec_type;
    if (codec == KO_VIDEO_CODEC_H265 && !config.encoder_param.enable_h265_enc) {
        PJ_LOG(2, SENDER, "H265 enc is not enabled. Fall back from H265 to H264 in vid_rc_dyn rule");
        codec = KO_VIDEO_CODEC_H264;
    } else if (codec == KO_VIDEO_CODEC_VP9 && !config.common_param.enable_vp9) {
        PJ_LOG(2, SENDER, "VP9 is not enabled. Fall back from VP9 to VP8 in vid_rc_dyn rule");
        codec = KO_VIDEO_CODEC_VP8;
    }
    const uint32_t fmt_id = vid_codec_bit_to_fourcc(codec);
    // Leaving here keeps both the codec and the codec_impl that the encoder has now.
    if (!fmt_id || !is_known_to_all(step, codec))
        return;
    const bool has_fallen_back = codec != config.codec_type, is_other = fmt_id != step.format.id;
    if (is_other) {
        PJ_LOG(4, SENDER, "applying vid_rc rule, switch codec sub type: %u (in use: %u)", codec,
               vid_codec_fourcc_to_bit(step.format.id));
        settings->fmt_id = fmt_id;
    }
    if (!has_fallen_back && config.codec_impl && config.codec_impl != settings->impl) {
        PJ_LOG(4, SENDER, "applying vid_rc rule, switch codec_impl: %u (in use: %u) for codec_type: %u",
               config.codec_impl, settings->impl, codec);
        settings->impl = config.codec_impl;
    } else if (has_fallen_back && is_other) {
        PJ_LOG(4, SENDER, "reset codec_impl to Default for fallback codec_type: %u", codec);
        settings->impl = 0;
    }
}

/// The widest that the parameters allow, in the camera's own steps.
uint32_t widest(const vrc_step& step, int32_t max_width)
{
    const uint32_t width = to_size(max_width), base = vrc_width_base(step);
    // A width that is n times its own base becomes n times the base of this step. Other widths are
    // taken as they are.
    return width % rc_width_base(width) == 0 ? width / rc_width_base(width) * base : width;
}

// Below 1000, max_fps is a frame rate. From 1000 on it is the bits for each picture: with 20000, a
// target of 100000 gives 5 fps, 400000 gives 20 and is cut to 15, and 10000 gives 0 and is raised
// to 1.
int32_t fps_for(int32_t max_fps, int32_t target)
{
    constexpr int32_t FIRST_BITS = 1000, FASTEST = 15;
    return max_fps < FIRST_BITS ? max_fps : std::clamp(target / max_fps, 1, FASTEST);  // else bits for each picture
}

void vid_rc_dyn_codec_fallback(vrc_step* step, vrc_encoder_settings* settings)
{
    ko_vid_rate_control& control = *step->rate_control;
    const uint32_t rtt_ms = step->report ? static_cast<uint32_t>(std::max(step->report->rtt.last, 0)) / 1000 : 0;
    // The rules start from the plain parameters in each step, so a change made by a rule that no
    // longer applies doesn't linger.
    settings->config = step->params->vid_rc;
    step->signals = evaluate_vid_rc_dyn_rules(*step, step->target, rtt_ms, loss_for_rules(*step), &settings->config);
    // The exchange stores the new config for the rest of the step and yields the old value, so a
    // change is noticed in the one step where it happens.
    const uint32_t throttled_kbps = std::exchange(control.config, settings->config).rx_throttled_kbps;
    if (step->stream && throttled_kbps != control.config.rx_throttled_kbps)
        pjmedia_vid_stream_set_codec_sub_type(step->stream, control.config.rx_throttled_kbps);
    choose_codec(*step, settings);
    settings->width = widest(*step, settings->config.max_encode_width);
    settings->fps = {fps_for(settings->config.max_fps, step->target), 1};
}

// ---- height ----

struct picture_size {
    uint32_t width = 0;
    uint32_t height = 0;

    bool is_known() const { return width && height; }
    picture_size wide() const { return {std::max(width, height), std::min(width, height)}; }
    uint32_t height_for(uint32_t other_width) const
    {
        // The product is taken in 64 bits, as two 32-bit sides could overflow. The own width must
        // not be 0, so callers check is_known() first. For 640x480, another width of 320 gives
        // 240.
        return static_cast<uint32_t>(uint64_t{other_width} * height / width);
    }
};

picture_size size_of(const pjmedia_format& format)
{
    return {format.vid.width, format.vid.height};
}

void limit_width(uint32_t limit, vrc_encoder_settings* settings)
{
    // A limit of 0 means that none is known, and must not shrink the width to nothing.
    if (limit)
        settings->width = std::min(settings->width, limit);
}

void fit_height(picture_size aspect, vrc_encoder_settings* settings)
{
    // Without a shape the height stays as vrc_compute_encoder_settings took it from the present
    // format.
    if (!aspect.is_known())
        return;
    settings->height = aspect.height_for(settings->width);
    const uint32_t max_height = to_size(settings->config.max_encode_height);
    if (max_height == 0 || settings->height <= max_height)
        return;
    PJ_LOG(1, SENDER,
           "calculated encode height %u is larger than expected max_encode_height, the aspect ratio is %u x %u",
           settings->height, aspect.width, aspect.height);
    settings->height = max_height;
    // With its sides swapped, the same formula yields a width for a height. At 720x1280 and a
    // width of 720 the height would be 1280; with a max_height of 640 it becomes 640, and the
    // width 640 * 720 / 1280 = 360.
    settings->width = picture_size{aspect.height, aspect.width}.height_for(max_height);
}

void align(const ko_media_params& params, vrc_encoder_settings* settings)
{
    // Any other base, 0 included, means no alignment, which also keeps the remainders below from
    // dividing by 0. Rounding goes down so that the limits still hold: with 16, 427x240 becomes
    // 416x240.
    const uint32_t base = params.enc_res_align_base;
    if (base != 4 && base != 8 && base != 16 && base != 32)
        return;
    settings->width -= settings->width % base;
    settings->height -= settings->height % base;
}

/// The side by side of what the other side shows: the own preview, the peer's screen, or how the devices are held.
picture_size find_aspect(const vrc_step& step, vrc_encoder_settings* settings)
{
    const rc_call_state& call = *step.state;
    picture_size aspect;
    if (step.params->enable_self_preview_size_for_ratio && !call.is_group_of_more_than_two)
        aspect = picture_size{call.preview_width, call.preview_height}.wide();
    const picture_size screen = picture_size{call.peer_screen_width, call.peer_screen_height}.wide();
    if (step.params->enable_adj_enc_res_by_peer && screen.is_known()) {
        // Besides finding the shape this narrows the encoder's width, so the caller must work out
        // the height afterwards.
        limit_width(screen.width, settings);
        // The preview's shape is stretched to the width of the peer's screen and cut at its
        // height. A 640x480 preview on an 800x360 screen would be 800x600 and gives 800x360.
        aspect = aspect.is_known()
                     ? picture_size{screen.width, std::min(aspect.height_for(screen.width), screen.height)}
                     : screen;
    }
    // This comes last and overrides both shapes above, but the width limit from the peer's screen
    // stays.
    if (!call.is_group_of_more_than_two && call.is_orientation_mismatch)
        aspect = {3, 2};
    return aspect;
}

void vid_enc_height_from_aspect(const vrc_step& step, vrc_encoder_settings* settings)
{
    const uint32_t base = vrc_width_base(step);
    // The peer's limit is rounded down to a whole number of bases; with a base of 80, 350 would
    // become 320. A limit below one base, 0 included, is ignored, as it would round to 0.
    if (step.max_width >= base)
        limit_width(step.max_width / base * base, settings);
    const picture_size camera = size_of(step.state->capture_format).wide();
    limit_width(camera.width, settings);
    const picture_size aspect = find_aspect(step, settings);
    if (aspect.is_known())
        settings->height = aspect.height_for(settings->width);
    else  // what the encoder began with may have another shape, and would squeeze people
        fit_height(camera.is_known() ? camera : size_of(step.format), settings);
}

void vid_enc_height_for_screen_share(const vrc_step& step, vrc_encoder_settings* settings)
{
    // A screen must stay readable: only the peer's own limit counts.
    limit_width(step.max_width, settings);
    const picture_size screen = size_of(step.state->capture_format);
    limit_width(screen.width, settings);
    fit_height(screen.is_known() ? screen : size_of(step.format), settings);
}

void limit_fps(const vrc_step& step, vrc_encoder_settings* settings)
{
    // The rules gave no rate, so the one that fill_defaults kept from the first format counts.
    if (settings->fps.num <= 0)
        settings->fps = step.rate_control->own_fps;
    // Multiplying instead of dividing keeps fractions exact: 30000/1001 isn't above a limit of 30,
    // since 30 * 1001 is more than 30000, and stays as it is.
    if (step.max_fps && int64_t{step.max_fps} * settings->fps.den < settings->fps.num)
        settings->fps = {static_cast<int32_t>(step.max_fps), 1};
}

void vrc_compute_encoder_settings(vrc_step* step, vrc_encoder_settings* settings)
{
    const pjmedia_video_format_detail& now = step->format.vid;
    // The present values go in first, because choose_codec writes only what it switches.
    settings->fmt_id = step->format.id;
    settings->impl = now.codec_impl;
    settings->height = now.height;
    // This must come first: it fills settings->config and the width, on which the later steps
    // build. The height is found only once the width is settled, and alignment follows so that it
    // works on the final size.
    vid_rc_dyn_codec_fallback(step, settings);
    vid_enc_psnr_resolution_control(*step, settings);
    vid_enc_adjust_effort(*step, settings);
    vid_enc_width_for_overshoot(*step, settings);
    if (step->state->shares_document)
        vid_enc_height_for_screen_share(*step, settings);
    else
        vid_enc_height_from_aspect(*step, settings);
    align(*step->params, settings);
    limit_fps(*step, settings);
}

// ---- taking them over ----

/// Between key frames on demand only, more than this spoils the picture.
void vrc_apply_key_frame_mode_cap(vrc_step* step, int32_t key_frame_interval)
{
    // A positive interval means regular key frames, and no cap. A limit of 0 or less is none.
    const int32_t limit = step->rate_control->config.max_key_frame_mode_bitrate;
    if (key_frame_interval > 0 || limit <= 0 || limit >= step->target)
        return;
    step->target = limit;
    if (!step->is_group_mode())
        sender_bwe_clamp_bitrate(step->estimator, 0, static_cast<uint32_t>(limit + step->audio_reserve));
}

/// At most once a second in the process.
bool may_log_hold_back()
{
    constexpr uint32_t INTERVAL_MS = 1000;
    static std::atomic<uint64_t> last{0};
    const pj_timestamp now = pj_now();
    const pj_timestamp before = {.u64 = last};
    if (before.u64 && pj_elapsed_msec(&before, &now) < INTERVAL_MS)
        return false;
    last = now.u64;
    return true;
}

/// Pictures that just changed don't grow again, nor get another codec, for a while.
bool is_held_back(const vrc_step& step, const vrc_encoder_settings& settings)
{
    ko_vid_rate_control& control = *step.rate_control;
    const pjmedia_video_format_detail& now = step.format.vid;
    const bool is_group = step.state->is_group_of_more_than_two;
    // The exchange stands before the early return, so that the kind of group is remembered even in
    // steps that change nothing.
    const bool had_other_group = std::exchange(control.was_group, is_group) != is_group;
    if (settings.width == now.width && settings.fmt_id == step.format.id && settings.impl == now.codec_impl)
        return false;
    // A stopwatch that never ran counts as endless waiting, so the first change after a start goes
    // through.
    const uint32_t elapsed_ms =
        ko_stopwatch_is_running(control.format_changed) ? ko_stopwatch_elapsed_ms(control.format_changed) : UINT32_MAX;
    // Narrower pictures pass at once, wider ones wait. With a wait of 5000 ms and 2000 ms gone,
    // going from 640 to 480 is allowed, while 640 to 960, or another codec at 640, is held back.
    // Each change let through starts the wait anew.
    if (had_other_group || step.state->shares_document || settings.width < now.width ||
        elapsed_ms >= to_size(control.config.encode_fmt_wait_ms)) {
        control.format_changed = {};
        ko_stopwatch_start(&control.format_changed);
        return false;
    }
    if (may_log_hold_back())
        PJ_LOG(4, SENDER,
               "update_vid_rate_control_params do not modify video encode params, width: new %u, old %u; fmt_id: new "
               "%u, old %u. elapsed_since_last_fmt_change %u, codec_impl: new %u, old %u",
               settings.width, now.width, settings.fmt_id, step.format.id, elapsed_ms, settings.impl, now.codec_impl);
    return true;
}

int16_t key_frame_interval(const vrc_step& step, const vrc_encoder_settings& settings)
{
    constexpr int16_t AFTER_NEW_KEYS = -6;
    const int32_t wanted = settings.config.key_frame_interval;
    int16_t interval = step.format.vid.key_frame_interval;
    // -1 leaves the interval of the format, and so does a value that doesn't fit into 16 bits.
    if (wanted != -1 && wanted == static_cast<int16_t>(wanted))
        interval = static_cast<int16_t>(wanted);

    const int32_t after_new_keys_ms = settings.config.high_kfi_duration_after_rekey;
    const pj_timestamp& last_keys = step.state->last_key_update;
    if (interval > 0 && after_new_keys_ms > 0 && step.state->is_group_created_on_server && last_keys.u64 &&
        pj_msec_since(last_keys) < to_size(after_new_keys_ms))
        interval = AFTER_NEW_KEYS;
    // H264 gets no negative interval. Shortly after new keys an interval of 60 thus becomes -6 for
    // other codecs but 0 for H264; either way vrc_apply_key_frame_mode_cap then applies its limit.
    return interval < 0 && settings.fmt_id == PJMEDIA_FORMAT_H264 ? int16_t{0} : interval;
}

pjmedia_fraction monochrome(int8_t sixteenths)
{
    if (sixteenths <= 0)
        return {};
    pjmedia_fraction ratio{sixteenths, 16};
    // As the denominator is a power of two, halving is enough to reduce the fraction: 12/16
    // becomes 6/8, then 3/4.
    while (ratio.num % 2 == 0 && ratio.den > 1) {
        ratio.num /= 2;
        ratio.den /= 2;
    }
    PJ_LOG(4, SENDER, "Setting monochrome ratio to %d/%d", ratio.num, ratio.den);
    return ratio;
}

void tell_stream(const vrc_step& step, bool has_other_settings)
{
    const ko_vid_rc_params& config = step.rate_control->config;
    if (step.stream && has_other_settings) {
        pjmedia_vid_stream_set_dyn_params(step.stream, config.strm_param);
        pjmedia_vid_stream_set_fast_remb_enabled(step.stream, config.enable_fast_remb);
        pjmedia_vid_stream_set_fast_rr_params(step.stream, config.enable_fast_rr, config.fast_rr_send_interval_ms,
                                              config.fast_rr_handling_policy);
    }
    // The ramp controller is updated in each step, whether or not the settings differ, and also
    // while there is no stream.
    if (ko_fast_ramp_controller* ramp = sender_bwe_get_fast_ramp_controller(step.estimator)) {
        if (step.audio_stream)
            pjmedia_stream_set_fast_ramp_enabled(step.audio_stream, config.strm_param.fr.enable_fr_basic);
        fast_ramp_controller_update_params(ramp, &config.strm_param.fr);
    }
}

void update_vid_rate_control_params(vrc_step* step, const vrc_encoder_settings& settings)
{
    constexpr int32_t RC_MODES = 2;
    const ko_vid_rc_params& config = step->rate_control->config;
    pjmedia_video_format_detail& video = step->format.vid;
    // With this signal the rate and interval take effect even if the new size or codec is held
    // back below.
    if (step->signals.codec_scheme) {
        video.fps = settings.fps;
        video.key_frame_interval = static_cast<int16_t>(config.key_frame_interval);
    }
    video.profile = step->params->vid_driver.profile;
    video.level = step->params->vid_driver.level;
    if (is_held_back(*step, settings)) {
        // The old format goes on, but the target is new in this step and still needs its cap.
        vrc_apply_key_frame_mode_cap(step, video.key_frame_interval);
        return;
    }
    step->encoder_param = settings.config.encoder_param;
    step->format.id = settings.fmt_id;
    video.codec_impl = settings.impl;
    // With either side 0 the old size stays, so the encoder never gets half a size.
    if (settings.width && settings.height) {
        video.width = settings.width;
        video.height = settings.height;
    }
    // The interval must be settled before the cap, which depends on it.
    video.key_frame_interval = key_frame_interval(*step, settings);
    vrc_apply_key_frame_mode_cap(step, video.key_frame_interval);
    video.fps = settings.fps;
    video.rc_mode = config.codec_rc_mode >= 1 && config.codec_rc_mode <= RC_MODES ? config.codec_rc_mode : 0;
    video.monochrome = monochrome(config.monochrome_ratio);
    video.enable_frame_dropper = config.enable_frame_dropper;
}

bool has_other_stream_settings(const ko_vid_rc_params& before, const ko_vid_rc_params& now)
{
    // The bytes are compared, so a new field in strm_param is covered without a change here.
    // Fields outside it must be added by hand, or the stream won't hear of them.
    return std::memcmp(&before.strm_param, &now.strm_param, sizeof now.strm_param) != 0 ||
           before.enable_fast_remb != now.enable_fast_remb || before.enable_fast_rr != now.enable_fast_rr ||
           before.fast_rr_send_interval_ms != now.fast_rr_send_interval_ms ||
           before.fast_rr_handling_policy != now.fast_rr_handling_policy;
}

void fill_defaults(vrc_step* step)
{
    pjmedia_video_format_detail& video = step->format.vid;
    // Somebody may have come who lacks the present codec.
    if (!is_known_to_all(*step, vid_codec_fourcc_to_bit(step->format.id)) &&
        (step->state->has_h264 || step->state->has_vp8)) {
        // H264 is preferred if everybody has it. The codec_impl was chosen for the old codec and
        // goes back to 0.
        step->format.id = step->state->has_h264 ? PJMEDIA_FORMAT_H264 : PJMEDIA_FORMAT_VP8;
        video.codec_impl = 0;
    }
    if (!video.width || !video.height) {
        video.width = 320;
        video.height = 240;
    }
    // Set once and then kept, so that a rate lowered by limit_fps in one step doesn't become the
    // norm for the next. rc_init_video_encoder_settings clears it.
    if (step->rate_control->own_fps.num <= 0)
        step->rate_control->own_fps = video.fps;
}

/// Here the width is that of the longer side. The encoder gets pictures that stand as the camera does.
void turn(pjmedia_video_format_detail* video, bool stands)
{
    // Swaps only if needed: 640x360 becomes 360x640 when it stands, and a second call changes
    // nothing.
    if (stands ? video->width > video->height : video->height > video->width)
        std::swap(video->width, video->height);
}

}  // namespace

void vrc_update_encoder_settings(vrc_step* step)
{
    ko_vid_rate_control& control = *step->rate_control;
    const bool sees_camera = !step->state->shares_document;
    // The stream's format may be upright. Widths could not be compared with the proposed ones
    // unless it is laid down first.
    if (sees_camera)
        turn(&step->format.vid, false);
    fill_defaults(step);
    // A copy, because the computation below overwrites control.config.
    const ko_vid_rc_params before = control.config;
    vrc_encoder_settings settings;
    vrc_compute_encoder_settings(step, &settings);
    update_vid_rate_control_params(step, settings);
    const picture_size camera = size_of(step->state->capture_format);
    if (sees_camera && camera.height > camera.width)
        turn(&step->format.vid, true);
    // Without a stream the exchange isn't reached, so the first step that has one still passes on
    // everything.
    const bool is_told = step->stream && std::exchange(control.has_told_stream, true);
    tell_stream(*step, !is_told || has_other_stream_settings(before, control.config));
    plrh_set_rc_dyn(control.losses, control.config.report_vid_rc_dyn_fs, pj_now());
}
