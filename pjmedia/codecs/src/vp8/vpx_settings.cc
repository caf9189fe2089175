/// What the VP8 library's encoder is told.

#include "vp8/vpx_settings.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <pj/log.h>
#include <vpx/vp8cx.h>

#include "video_plugin.h"
#include "vp8/ko_vpx.h"

namespace {

constexpr char SENDER[] = "vpx.c";
// The library's quantizers run from 0 to this. A delta can go as far in either direction.
constexpr int MAX_QUANTIZER = 63;
constexpr int MAX_THREADS = 64;
/// Each layer needs more than the one below. And for 0 the library gives its last picture again and again.
constexpr unsigned MIN_KBPS = 6;
constexpr uint32_t BLOCK = 16;  ///< pixels on a side of what can be treated apart
constexpr int SEGMENTS = 4;     ///< the first one is the background

// All its spans are empty, so look at layer_count before taking an entry from them.
constexpr vpx_layer_pattern ONE_LAYER = {"", 1, {}, {}, {}};

constexpr uint8_t LAYERS_01[] = {0, 1};
constexpr uint8_t LAYERS_011[] = {0, 1, 1};
constexpr uint8_t LAYERS_0212[] = {0, 2, 1, 2};
constexpr uint8_t LAYERS_03231323[] = {0, 3, 2, 3, 1, 3, 2, 3};

// A row of flags may take longer to repeat than its row of layers, but its length is a multiple of
// it: FLAGS_3 has 8 entries for the 2 of LAYERS_01, and FLAGS_5 has 16 for the 8 of
// LAYERS_03231323.
constexpr uint32_t FLAGS_1[] = {0xC00000, 0xD40000};
constexpr uint32_t FLAGS_2[] = {0xC00000, 0xD40000, 0xD40000};
constexpr uint32_t FLAGS_3[] = {0x820000, 0x860000, 0xC20000, 0x840000, 0xC20000, 0x840000, 0xC20000, 0xD40000};
constexpr uint32_t FLAGS_4[] = {0x820000, 0xD60000, 0x860000, 0xD40000, 0xC20000, 0xD40000, 0x840000, 0xD40000};
constexpr uint32_t FLAGS_5[] = {0xE20000, 0xD40000, 0x660000, 0xD40000, 0xA60000, 0xD40000, 0x440000, 0xD40000,
                                0xE20000, 0xD40000, 0x440000, 0xD40000, 0xA40000, 0xD40000, 0x440000, 0xD40000};

// The shares add up from the bottom, so the last one is 100. In PERCENTS_5 the layers by
// themselves get 40, 20, 15 and 25 percent.
constexpr uint8_t PERCENTS_1[] = {60, 100};
constexpr uint8_t PERCENTS_2[] = {50, 100};
constexpr uint8_t PERCENTS_4[] = {45, 65, 100};
constexpr uint8_t PERCENTS_5[] = {40, 60, 75, 100};

// The place decides the mode: mode 1 is the first entry. A new pattern belongs at the end, or the
// modes after it change their meaning.
constexpr vpx_layer_pattern PATTERNS[] = {
    {"set_temporal_layer_pattern [0, 1]", 2, LAYERS_01, FLAGS_1, PERCENTS_1},
    {"set_temporal_layer_pattern [0, 1, 1]", 2, LAYERS_011, FLAGS_2, PERCENTS_2},
    {"set_temporal_layer_pattern [0, 1] x 4", 2, LAYERS_01, FLAGS_3, PERCENTS_1},
    {"set_temporal_layer_pattern [0, 2, 1, 2] x 2", 3, LAYERS_0212, FLAGS_4, PERCENTS_4},
    {"set_temporal_layer_pattern [0, 3, 2, 3, 1, 3, 2, 3] x 2", 4, LAYERS_03231323, FLAGS_5, PERCENTS_5},
};

// Without a multiplier the count starts from 1. With one, adding 0.5 before the cast rounds to the
// nearest number: 3 processors times 0.5 give 1.5, and so 2 threads.
uint32_t thread_count(const pjmedia_vid_codec_param& param)
{
    const auto& settings = param.encoder_param;
    int count = 1;
    if (settings.vpx_enc_thread_multiplier > 0)
        count = static_cast<int>(static_cast<float>(param.cpu_count) * settings.vpx_enc_thread_multiplier + 0.5f);
    // The limits count only when both are set. Should the lower one be above the upper one, the
    // lower one wins; std::clamp would be undefined there.
    if (settings.vpx_enc_min_threads > 0 && settings.vpx_enc_max_threads > 0)
        count = std::max(settings.vpx_enc_min_threads, std::min(count, settings.vpx_enc_max_threads));
    return static_cast<uint32_t>(std::clamp(count, 1, MAX_THREADS));
}

// The total bit rate must be in the configuration already, since the layers get their parts of it.
// With one layer the library's defaults for layers stay as they are.
void fill_layers(const vpx_layer_pattern& pattern, vpx_codec_enc_cfg_t* config)
{
    config->ts_number_layers = pattern.layer_count;
    if (pattern.layer_count == 1)
        return;
    config->ts_periodicity = static_cast<unsigned>(pattern.layers.size());
    std::ranges::copy(pattern.layers, config->ts_layer_id);
    for (uint32_t layer = 0; layer < pattern.layer_count; ++layer) {
        // Multiplying first keeps small rates from becoming 0. Of 500 kbit/s, 45, 65 and 100
        // percent make 225, 325 and 500.
        config->ts_target_bitrate[layer] = config->rc_target_bitrate * pattern.percents[layer] / 100;
        // One of so many pictures is in this layer or below.
        const auto count = std::ranges::count_if(pattern.layers, [&](uint8_t id) { return id <= layer; });
        // For the layers 0, 2, 1, 2 the counts are 1, 2 and 4, so the decimators are 4, 2 and 1.
        // Each pattern has a picture in layer 0, which keeps the count above 0.
        config->ts_rate_decimator[layer] = config->ts_periodicity / static_cast<unsigned>(count);
    }
}

// NaN stands for a value that wasn't set. It has to go first, because casting it to an integer is
// undefined. Other values lose their fraction towards 0: -7.9 becomes -7.
int delta_of(float value)
{
    return std::isnan(value) ? 0 : static_cast<int>(std::clamp<float>(value, -MAX_QUANTIZER, MAX_QUANTIZER));
}

/// Marks the blocks that the region touches.
void mark(const vpx_roi_region& region, const pjmedia_video_format_detail& format, uint32_t columns,
          std::vector<uint8_t>* map)
{
    const auto width = static_cast<int32_t>(format.width), height = static_cast<int32_t>(format.height);
    // The right and bottom edges belong to the region, so they must lie inside the picture, and a
    // region needs at least 2 pixels each way. Segment 0 is refused because it is the background.
    // After a refusal every block stays in segment 0.
    const bool is_valid = region.segment_id >= 1 && region.segment_id < SEGMENTS && region.left >= 0 &&
                          region.left < region.right && region.right < width && region.top >= 0 &&
                          region.top < region.bottom && region.bottom < height;
    if (!is_valid) {
        PJ_LOG(1, SENDER, "Incorrect ROI area set");
        return;
    }
    // Dividing both edges takes in blocks that are only partly covered: from pixel 20 to pixel 40
    // these are columns 1 and 2.
    for (uint32_t row = region.top / BLOCK; row <= region.bottom / BLOCK; ++row)
        for (uint32_t column = region.left / BLOCK; column <= region.right / BLOCK; ++column)
            (*map)[row * columns + column] = region.segment_id;
}

}  // namespace

// The result refers to a constant of this file, so it may be kept for as long as the program runs.
const vpx_layer_pattern& vpx_layer_pattern_of(int mode)
{
    const bool is_known = mode >= 1 && mode <= static_cast<int>(std::size(PATTERNS));
    return is_known ? PATTERNS[mode - 1] : ONE_LAYER;
}

// The pattern must have flags, so this isn't for the one with a single layer: the position is
// taken modulo their number.
bool vpx_is_layer_sync(const vpx_layer_pattern& pattern, uint32_t position)
{
    // The length of the flags counts here, not that of the layers. In mode 3 position 9 falls on
    // entry 1, which is 0x860000, so the picture is a sync point; position 3 has the same layer
    // but isn't one.
    switch (pattern.flags[position % pattern.flags.size()]) {
        case 0x660000:
        case 0x860000:
        case 0xA60000:
        case 0xC60000:
            return true;
        case 0xD40000:
            // This value is in every table of flags, so the number of layers has to decide.
            return pattern.layer_count == 4;
        default:
            return false;
    }
}

uint32_t vpx_fps(const pjmedia_vid_codec_param& param)
{
    return static_cast<uint32_t>(std::max(video_plugin_fps(param.enc_fmt.vid.fps), 1));
}

// The order matters: the bit rate must be final before fill_layers() divides it, and the lower
// quantizer before the upper one is compared with it. Settings out of range leave the library's
// default in place.
void vpx_fill_config(const pjmedia_vid_codec_param& param, vpx_codec_enc_cfg_t* config)
{
    constexpr unsigned KEY_FRAME_SECONDS = 60;
    const pjmedia_video_format_detail& format = param.enc_fmt.vid;
    const auto& settings = param.encoder_param;
    config->g_w = format.width;
    config->g_h = format.height;
    config->g_timebase = {1, 90'000};
    config->g_pass = VPX_RC_ONE_PASS;
    config->g_threads = thread_count(param);
    config->g_lag_in_frames = 0;  // with more, pictures come out late, and their size can't change
    config->kf_mode = VPX_KF_AUTO;
    // The distance is counted in pictures: at 15 per second it is 900.
    config->kf_max_dist = KEY_FRAME_SECONDS * vpx_fps(param);

    config->rc_end_usage = format.rc_mode == 2 ? VPX_VBR : VPX_CBR;
    // The library counts in kilobits. The multiplier comes before the lower bound, so that a small
    // product is lifted too: 8 kbit/s times 0.5 would be 4 and becomes 6.
    config->rc_target_bitrate = format.avg_bps / 1000;
    if (settings.vpx_bitrate_multiplier > 0)
        config->rc_target_bitrate =
            static_cast<unsigned>(static_cast<float>(config->rc_target_bitrate) * settings.vpx_bitrate_multiplier);
    // With 6 kbit/s the four layers of mode 5 get 2, 3, 4 and 6. With 5 they would get 2, 3, 3 and
    // 5, and the third would have no more than the second.
    config->rc_target_bitrate = std::max(config->rc_target_bitrate, MIN_KBPS);
    config->rc_dropframe_thresh = static_cast<unsigned>(settings.vpx_drop_frame_threshold);
    // The library doesn't tell when it makes its pictures smaller, and references must have their size.
    config->rc_resize_allowed = settings.vpx_rc_resize_allowed != 0 && !param.common_param.enable_ltr_pool;
    config->rc_resize_up_thresh = static_cast<unsigned>(settings.vpx_rc_resize_up_thresh);
    config->rc_resize_down_thresh = static_cast<unsigned>(settings.vpx_rc_resize_down_thresh);
    config->rc_undershoot_pct = static_cast<unsigned>(settings.vpx_rc_undershoot_pct);
    config->rc_overshoot_pct = static_cast<unsigned>(settings.vpx_rc_overshoot_pct);
    config->rc_buf_sz = static_cast<unsigned>(settings.vpx_rc_buf_sz);
    config->rc_buf_initial_sz = static_cast<unsigned>(settings.vpx_rc_buf_initial_sz);
    config->rc_buf_optimal_sz = static_cast<unsigned>(settings.vpx_rc_buf_optimal_sz);

    // The lower quantizer pushes the upper one along, so the range can't be turned around. If the
    // upper one was 56, a lower one of 60 makes both 60, and a vpx_max_qp of 50 is then passed
    // over.
    if (settings.vpx_min_qp >= 0 && settings.vpx_min_qp <= MAX_QUANTIZER) {
        config->rc_min_quantizer = static_cast<unsigned>(settings.vpx_min_qp);
        config->rc_max_quantizer = std::max(config->rc_max_quantizer, config->rc_min_quantizer);
    }
    const int min_quantizer = static_cast<int>(config->rc_min_quantizer);
    if (settings.vpx_max_qp >= 1 && settings.vpx_max_qp <= MAX_QUANTIZER && settings.vpx_max_qp > min_quantizer)
        config->rc_max_quantizer = static_cast<unsigned>(settings.vpx_max_qp);

    const vpx_layer_pattern& pattern = vpx_layer_pattern_of(settings.vpx_temporal_mode);
    fill_layers(pattern, config);
    config->g_error_resilient = static_cast<unsigned>(settings.vpx_error_resilient);
    // Whoever leaves out upper layers lacks whole pictures, so a layered stream is never left
    // without resilience. A mode that the settings chose themselves is kept.
    if (pattern.layer_count > 1 && config->g_error_resilient == 0)
        config->g_error_resilient = VPX_ERROR_RESILIENT_DEFAULT;
}

// NaN means not set, whereas 0 is a value: a single delta of 0 among three NaNs is enough for
// true.
bool vpx_has_roi_quality(const pjmedia_vid_codec_param& param)
{
    const auto& settings = param.encoder_param;
    const float deltas[] = {settings.vpx_roi_delta_qp, settings.vpx_bg_delta_qp, settings.vpx_roi_delta_lf,
                            settings.vpx_bg_delta_lf};
    return settings.enable_roi_encoding && !std::ranges::all_of(deltas, [](float delta) { return std::isnan(delta); });
}

vpx_codec_err_t vpx_apply_quality_map(vpx_codec_ctx_t* encoder, const pjmedia_vid_codec_param& param,
                                      const vpx_roi_region* region, int offset)
{
    const auto& settings = param.encoder_param;
    const pjmedia_video_format_detail& format = param.enc_fmt.vid;
    vpx_roi_map_t map = {};
    map.enabled = 1;
    // The map has one byte for each block, row by row. mark() must get the same number of columns,
    // or its rows would shift.
    map.rows = ko_vpx_stored_side(format.height) / BLOCK;
    map.cols = ko_vpx_stored_side(format.width) / BLOCK;
    std::vector<uint8_t> blocks(size_t{map.rows} * map.cols, 0);
    // The map only points to the blocks, so they have to live until the control call is done.
    map.roi_map = blocks.data();
    if (region)
        mark(*region, format, map.cols, &blocks);

    // When nothing differs, the library does without a map.
    const bool is_needed = region || offset != 0;
    for (int segment = 0; is_needed && segment < SEGMENTS; ++segment) {
        const bool is_background = segment == 0;
        if (region) {
            // Segments 1 to 3 all get the region's deltas, so which of them a region names makes
            // no difference to its quality. Without a region the deltas from the settings aren't
            // used at all.
            map.delta_q[segment] = delta_of(is_background ? settings.vpx_bg_delta_qp : settings.vpx_roi_delta_qp);
            map.delta_lf[segment] = delta_of(is_background ? settings.vpx_bg_delta_lf : settings.vpx_roi_delta_lf);
        }
        // The offset comes on top of the deltas and is bounded again. With -8 for the region, 4
        // for the background and an offset of 3, the region gets -5 and the rest 7. The loop
        // filter's deltas don't take part in it.
        map.delta_q[segment] = std::clamp(map.delta_q[segment] + offset, -MAX_QUANTIZER, MAX_QUANTIZER);
        map.static_threshold[segment] = static_cast<unsigned>(settings.vpx_static_threshold);
    }
    return vpx_codec_control(encoder, VP8E_SET_ROI_MAP, &map);
}
