/// Width of the pictures, and effort for them, by what the encoder reports about itself.

#include <algorithm>
#include <span>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/rc_encoder_classes.h>

#include "vrc_step.h"

namespace {

constexpr char const* SENDER = VRC_SENDER;

/// One unit wider or narrower, where there is one.
uint32_t vid_width_step(const vrc_step& step, uint32_t width, int32_t units)
{
    const auto base = static_cast<int32_t>(vrc_width_base(step));
    return static_cast<uint32_t>(std::clamp(static_cast<int32_t>(width) + units * base, 2 * base, 4 * base));
}

/// The widest pictures up to `limit` before those that are too much for the encoder.
template <class PREDICATE>
uint32_t widest_before(const vrc_step& step, uint32_t limit, PREDICATE is_too_much)
{
    uint32_t width = 2 * vrc_width_base(step);
    if (width >= limit)
        return limit;
    for (uint32_t chosen = width;;) {
        if (is_too_much(width))
            return chosen;
        chosen = width;
        width = std::min(limit, vid_width_step(step, width, 1));
        if (width == chosen)
            return chosen;
    }
}

/// How much work the encoder is told to spend, in its own measure.
int16_t effort_of(const vrc_encoder_settings& settings)
{
    return vid_codec_get_param_for_bit(settings.config, vid_codec_fourcc_to_bit(settings.fmt_id), settings.impl);
}

void set_effort(int32_t effort, vrc_encoder_settings* settings)
{
    vid_codec_set_param_for_bit(settings->config, vid_codec_fourcc_to_bit(settings->fmt_id), settings->impl,
                                static_cast<int16_t>(effort));
}

// ---- by classes of times ----

void vid_enc_width_adjust(const vrc_step& step, vrc_encoder_settings* settings)
{
    static constexpr int32_t VP8_EFFORTS[] = {-10, -8, -6, -4}, H264_EFFORTS[] = {0, 1, 2, 3};
    const rc_encoder_kind kind = rc_encoder_kind_of(settings->fmt_id, settings->impl);
    const bool is_vp8 = kind == RC_ENCODER_VP8;
    if (!step.report || (!is_vp8 && kind != RC_ENCODER_H264_SW2))
        return;
    const auto& times = step.report->encoder.latency_ms[kind][rc_latency_bitrate_class(step.target)];
    const auto longest_ms = static_cast<float>(settings->config.strm_param.enc_thread_max_latency);
    float last_ms = 0;
    const auto is_slow = [&](uint32_t width, int32_t effort) {
        const ema_filter& time = times[rc_width_class(width)][rc_effort_class(kind, effort)];
        last_ms = time.value;
        return rtcp_ema_filter_is_valid(time) && time.value > longest_ms;
    };
    const int32_t least = is_vp8 ? -12 : 0;
    const uint32_t width = widest_before(step, settings->width, [&](uint32_t each) { return is_slow(each, least); });
    int32_t effort = least;
    for (const int32_t more : is_vp8 ? VP8_EFFORTS : H264_EFFORTS) {
        if (is_slow(width, more))
            break;
        effort = more;
    }
    const int32_t configured = effort_of(*settings);
    if (width == settings->width && effort == configured)
        return;
    PJ_LOG(4, SENDER,
           "video width adjusted from %u to %u, cpu adjusted from %d to %d, target bitrate: %d, enc thread latency: "
           "%.2f",
           settings->width, width, configured, effort, step.target, static_cast<double>(last_ms));
    settings->width = width;
    set_effort(effort, settings);
}

// ---- by the settings that were in use before ----

class preset_table {
public:
    preset_table(const vrc_step& step, const vrc_encoder_settings& settings)
        : entries_(
              std::span(step.report->encoder.presets)
                  .first(std::min<size_t>(step.report->encoder.preset_count, std::size(step.report->encoder.presets)))),
          config_(settings.config),
          codec_(vid_codec_fourcc_to_bit(settings.fmt_id)),
          impl_(static_cast<int32_t>(settings.impl))
    {
    }

    bool is_slow(const rc_encoder_preset* entry) const
    {
        if (!entry || entry->is_set_by_hand)
            return entry && entry->is_slow;
        return entry->frames >= static_cast<uint32_t>(config_.enc_p_adj_min_frames_for_valid_stats) &&
               entry->latency_ms > static_cast<float>(config_.enc_p_adj_max_enc_latency);
    }

    /// Of those that the test takes, the one with the least effort, and of several the widest.
    template <class PREDICATE>
    const rc_encoder_preset* find(PREDICATE test) const
    {
        const rc_encoder_preset* found = nullptr;
        for (const rc_encoder_preset& each : entries_) {
            if (each.codec == codec_ && each.impl == impl_ && test(each) &&
                (!found || std::pair(each.cpu, -each.width) < std::pair(found->cpu, -found->width)))
                found = &each;
        }
        return found;
    }
    const rc_encoder_preset* find(uint32_t width, int32_t effort) const
    {
        return find([=](const rc_encoder_preset& each) {
            return each.width == static_cast<int32_t>(width) && each.cpu == effort;
        });
    }

private:
    std::span<const rc_encoder_preset> entries_;
    const ko_vid_rc_params& config_;
    uint32_t codec_;
    int32_t impl_;
};

/// The next lower effort; the same when there is none.
int32_t lower_effort(const vrc_encoder_settings& settings, int32_t effort)
{
    const ko_vid_rc_params& config = settings.config;
    if (settings.fmt_id == PJMEDIA_FORMAT_VP8 || settings.fmt_id == PJMEDIA_FORMAT_VP9) {
        const auto least = static_cast<int32_t>(config.enc_p_adj_min_vpx_cpu);
        return effort > least ? std::max(least, effort + std::min(static_cast<int32_t>(config.enc_p_adj_cpu_step), 0))
                              : effort;
    }
    if (rc_encoder_kind_of(settings.fmt_id, settings.impl) != RC_ENCODER_H264_SW2)
        return effort;
    const int32_t least = config.enc_p_adj_min_complexity;
    return effort > least ? std::max(least, effort + std::min(config.enc_p_adj_complexity_step, 0)) : effort;
}

/// The same for the width.
uint32_t lower_width(const vrc_step& step, const vrc_encoder_settings& settings, uint32_t width)
{
    const uint32_t base = vrc_width_base(step);
    const int32_t least = settings.config.enc_p_adj_min_multiples_of_width_base;
    return least >= 1 && static_cast<uint32_t>(least) < width / base ? (width / base - 1) * base : width;
}

struct preset_choice {
    uint32_t width = 0;
    int32_t effort = 0;
    bool operator==(const preset_choice&) const = default;
};

/// What would be slow, or isn't known while something narrower is slow, becomes one step easier.
preset_choice ease_once(const vrc_step& step, const vrc_encoder_settings& settings, const preset_table& table,
                        preset_choice now)
{
    const auto is_no_harder = [&now](const rc_encoder_preset& each) { return each.cpu <= now.effort; };
    const rc_encoder_preset* entry = table.find([&](const rc_encoder_preset& each) {
        return is_no_harder(each) && each.width == static_cast<int32_t>(now.width);
    });
    if (!entry || table.is_slow(entry)) {
        const rc_encoder_preset* narrower = table.find([&](const rc_encoder_preset& each) {
            return is_no_harder(each) && each.width < static_cast<int32_t>(now.width);
        });
        if (narrower && (entry || table.is_slow(narrower)))
            entry = narrower;
    }
    if (!entry)
        return now;                                           // it hasn't been tried yet
    now = {static_cast<uint32_t>(entry->width), entry->cpu};  // the table remembers how far it went
    if (!table.is_slow(entry))
        return now;
    if (const int32_t effort = lower_effort(settings, now.effort); effort != now.effort)
        return {now.width, effort};
    for (uint32_t width = now.width;;) {
        const uint32_t next = lower_width(step, settings, width);
        if (next == width || !table.is_slow(table.find(next, now.effort)))
            return {next, now.effort};
        width = next;
    }
}

/// As long as what is chosen is known to be slow, it becomes easier.
preset_choice ease(const vrc_step& step, const vrc_encoder_settings& settings, const preset_table& table,
                   preset_choice now)
{
    for (;;) {
        if (!table.find(now.width, now.effort)) {
            const rc_encoder_preset* slow = table.find([&](const rc_encoder_preset& each) {
                return each.width <= static_cast<int32_t>(now.width) && table.is_slow(&each);
            });
            if (slow)
                now.effort = std::min<int32_t>(now.effort, slow->cpu);
        }
        if (!table.is_slow(table.find(now.width, now.effort)))
            return now;
        preset_choice next{now.width, lower_effort(settings, now.effort)};
        if (next == now)
            next.width = lower_width(step, settings, now.width);
        if (next == now)
            return now;
        now = next;
    }
}

void vid_enc_param_adjust_for_codec(const vrc_step& step, vrc_encoder_settings* settings)
{
    const ko_vid_rc_params& config = settings->config;
    if (config.enc_p_adj_min_frames_for_valid_stats <= 0) {
        pj_invalid_arg();
        return;
    }
    if (!step.report ||
        (config.enc_p_adj_max_enc_latency < 1 && config.encoder_param.update_fps_enc_preset_interval < 1))
        return;
    const preset_table table(step, *settings);
    const preset_choice before{settings->width, effort_of(*settings)};
    const preset_choice chosen = config.enable_preset_algo_fix ? ease_once(step, *settings, table, before)
                                                               : ease(step, *settings, table, before);
    if (chosen == before)
        return;
    settings->width = chosen.width;
    set_effort(chosen.effort, settings);
    PJ_LOG(4, SENDER, "Video enc param adjusted for codec %u, CPU: %d, width: %u",
           vid_codec_fourcc_to_bit(settings->fmt_id), chosen.effort, chosen.width);
}

}  // namespace

void vid_enc_adjust_effort(const vrc_step& step, vrc_encoder_settings* settings)
{
    if (settings->config.strm_param.enc_thread_max_latency > 0)
        vid_enc_width_adjust(step, settings);
    else
        vid_enc_param_adjust_for_codec(step, settings);
}

void vid_enc_psnr_resolution_control(const vrc_step& step, vrc_encoder_settings* settings)
{
    bool& decides = step.rate_control->psnr_decides;
    if (!step.report || settings->fmt_id != PJMEDIA_FORMAT_VP8 || settings->config.enable_psnr_resolution_ctrl <= 0) {
        decides = false;
        return;
    }
    const ema_filter &scaling = step.report->encoder.scaling_psnr, &encoding = step.report->encoder.encoding_psnr;
    const uint32_t now = step.format.vid.width;
    if (!rtcp_ema_filter_is_valid(scaling) || !rtcp_ema_filter_is_valid(encoding)) {
        if (decides)
            settings->width = now;
        return;
    }
    decides = true;
    settings->width = now;
    if (scaling.value < encoding.value)
        settings->width = vid_width_step(step, now, 1);
    else if (scaling.value > encoding.value && encoding.value < settings->config.enc_psnr_downgrade_threshold)
        settings->width = vid_width_step(step, now, -1);
}

void vid_enc_width_for_overshoot(const vrc_step& step, vrc_encoder_settings* settings)
{
    const int32_t threshold = settings->config.strm_param.overshoot_rate_downgrade_threshold_pct;
    if (!step.report || settings->fmt_id != PJMEDIA_FORMAT_VP8 || threshold <= 0)
        return;
    const auto& shares = step.report->encoder.overshoot[rc_overshoot_bitrate_class(step.target)];
    settings->width = widest_before(step, settings->width, [&](uint32_t width) {
        const ema_filter& share = shares[rc_width_class(width)];
        return rtcp_ema_filter_is_valid(share) && share.value * 100 > static_cast<float>(threshold);
    });
}
