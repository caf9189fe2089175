/// The library's H.264 encoder: making it, changing it while it runs, and encoding a picture.

#include "h26x/openh264_encoder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

#include "h26x/openh264_options.h"

namespace {

// Runs one library encoder per codec: opens it from a set of settings, changes it between
// pictures, and turns a raw picture into coded bytes with the fields that describe it. A change is
// either passed to the running encoder or answered with a new one, and `settings` remembers what
// was last accepted so that the next request can be compared with it. Around each picture the
// long-term references are steered before encoding and noted afterwards. The caller holds `lock`;
// `control_lock` is taken inside it, briefly, for the statistics.
constexpr char SENDER[] = "ko_openh264.c";
constexpr uint32_t DEFAULT_LTR_MARKING_PERIOD = 30;  ///< pictures; what the library makes of 0
constexpr unsigned NO_INTRA_PERIOD = 0x40000000;     ///< key pictures come only when they are asked for

// Writes over the library's defaults, so `param` must have been filled by GetDefaultParams before.
// Fields not named here keep their default.
void fill_param(const openh264_enc_data& state, const openh264_settings& settings, SEncParamExt* param)
{
    const auto& more = state.param.encoder_param.openh264;
    param->iUsageType = settings.usage_type == 1 ? SCREEN_CONTENT_REAL_TIME : CAMERA_VIDEO_REAL_TIME;
    param->iPicWidth = static_cast<int>(settings.width);
    param->iPicHeight = static_cast<int>(settings.height);
    param->iTargetBitrate = static_cast<int>(settings.bitrate);
    param->iRCMode = RC_BITRATE_MODE;
    param->fMaxFrameRate = static_cast<float>(settings.fps);
    param->iTemporalLayerNum = more.num_temporal_layers;
    // There is a single spatial layer, so it repeats the size, frame rate and bitrate of the whole
    // stream.
    param->iSpatialLayerNum = 1;
    SSpatialLayerConfig& layer = param->sSpatialLayers[0];
    layer.iVideoWidth = param->iPicWidth;
    layer.iVideoHeight = param->iPicHeight;
    layer.fFrameRate = param->fMaxFrameRate;
    layer.iSpatialBitrate = param->iTargetBitrate;
    layer.uiProfileIdc = PRO_MAIN;
    param->iComplexityMode = static_cast<ECOMPLEXITY_MODE>(settings.complexity);
    param->uiIntraPeriod = NO_INTRA_PERIOD;
    param->iPaddingFlag = 0;
    param->iEntropyCodingModeFlag = 1;  // CABAC
    // The encoder isn't to drop pictures to hold the bitrate, though `ko_openh264_encoder_encode`
    // still copes with a skipped one.
    param->bEnableFrameSkip = false;
    param->iMinQp = settings.min_qp;
    param->iMaxQp = settings.max_qp;
    param->bEnableLongTermReference = settings.has_ltr;
    param->iLTRRefNum = settings.num_ltr_frames;
    param->iLtrMarkPeriod = settings.ltr_marking_period;
    param->iMultipleThreadIdc = 1;
    param->bEnableDenoise = false;
    param->bEnableAdaptiveQuant = false;
    param->bEnableBackgroundDetection = more.enable_bgd_detection;
    param->bEnableSceneChangeDetect = more.enable_scene_change_detection;
    // Comes last, so an option in the text wins over the values set above.
    if (more.openh264_param_configs)
        openh264_apply_options(more.openh264_param_configs, param);
    else
        PJ_LOG(4, SENDER, "ko_openh264_encoder_open openh264 param_configs empty");
}

/// A new encoder in the place of the old one. Its first picture is a key picture.
pj_status_t reset(openh264_enc_data& state, const pjmedia_vid_codec_param& param, openh264_settings settings)
{
    // A copy, because a successful open overwrites `state.settings` and the log line below still
    // needs the former values.
    const openh264_settings old = state.settings;
    // Closing also forgets the references and the quality meter's decoder, which both belong to
    // the old encoder's stream.
    ko_openh264_encoder_close(state);
    // Starts the timing of the second key picture afresh, as at the beginning of a stream.
    if (param.encoder_param.second_kf_after_reset) {
        state.first_picture = {};
        state.has_second_key_picture = false;
    }
    {
        pj_mutex_guard guard(state.control_lock);
        ++state.stat.reset_count;
    }
    // The wanted rate arrives unrounded from `openh264_settings_of`. The rounded one is what the
    // encoder gets and what `settings` remembers.
    settings.fps = video_plugin_fps(openh264_usual_fps(param));
    // After a failure there is no encoder, and the next `ko_openh264_encoder_modify` comes back
    // here because of that.
    if (const pj_status_t status = ko_openh264_encoder_open(state, settings)) {
        PJ_LOG(1, SENDER, "ko_openh264_encoder_modify failed, ko_openh264_encoder_open");
        return status;
    }
    PJ_LOG(4, SENDER,
           "ko_openh264_encoder_modify: reset openh264 with bitrate(kbps) %u->%u, fps %d->%d, resolution %ux%u->%ux%u, "
           "complexity %d->%d, usage_type %d->%d, qp %d-%d->%d-%d, ltr %d-%u->%d-%u",
           old.bitrate / 1000, settings.bitrate / 1000, old.fps, settings.fps, old.width, old.height, settings.width,
           settings.height, old.complexity, settings.complexity, old.usage_type, settings.usage_type, old.min_qp,
           old.max_qp, settings.min_qp, settings.max_qp, old.num_ltr_frames, old.ltr_marking_period,
           settings.num_ltr_frames, settings.ltr_marking_period);
    return PJ_SUCCESS;
}

/// Changes the encoder between two pictures. What it took before a failure is kept.
pj_status_t reconfigure(openh264_enc_data& state, const pjmedia_vid_codec_param& param, openh264_settings wanted)
{
    // `now` refers to the stored settings and follows each accepted step, while `old` stays as it
    // was for the comparisons and the log.
    openh264_settings& now = state.settings;
    const openh264_settings old = now;
    SBitrateInfo bitrate = {SPATIAL_LAYER_ALL, static_cast<int>(wanted.bitrate)};
    if (const int error = state.encoder->SetOption(ENCODER_OPTION_BITRATE, &bitrate)) {
        PJ_LOG(1, SENDER, "ko_openh264_encoder_modify error %d: ENCODER_OPTION_BITRATE %u -> %u", error, old.bitrate,
               wanted.bitrate);
        return PJ_ENOTREADY;
    }
    // Stored at once: should a later step fail, the next request is compared with what the encoder
    // really runs with.
    now.bitrate = wanted.bitrate;

    wanted.fps = video_plugin_fps(openh264_usual_fps(param));
    float fps = static_cast<float>(wanted.fps);
    if (const int error = state.encoder->SetOption(ENCODER_OPTION_FRAME_RATE, &fps)) {
        PJ_LOG(1, SENDER, "ko_openh264_encoder_modify error %d: ENCODER_OPTION_FRAME_RATE %d -> %d", error, old.fps,
               wanted.fps);
        return PJ_ENOTREADY;
    }
    now.fps = wanted.fps;

    SLTRConfig ltr = {wanted.has_ltr, wanted.num_ltr_frames};
    // Bitrate and frame rate are sent every time, the two reference settings only when they
    // differ. Without a difference, the conditional below yields 0 and counts as success.
    const bool ltr_changes = old.has_ltr != wanted.has_ltr || old.num_ltr_frames != wanted.num_ltr_frames;
    if (const int error = ltr_changes ? state.encoder->SetOption(ENCODER_OPTION_LTR, &ltr) : 0) {
        PJ_LOG(1, SENDER, "ko_openh264_encoder_modify error %d: ENCODER_OPTION_LTR (%d -> %d, %d -> %d)", error,
               old.has_ltr, wanted.has_ltr, old.num_ltr_frames, wanted.num_ltr_frames);
        return PJ_ENOTREADY;
    }
    now.has_ltr = wanted.has_ltr;
    now.num_ltr_frames = wanted.num_ltr_frames;

    unsigned period = wanted.ltr_marking_period;
    const bool period_changes = old.ltr_marking_period != period;
    if (const int error = period_changes ? state.encoder->SetOption(ENCODER_LTR_MARKING_PERIOD, &period) : 0) {
        PJ_LOG(1, SENDER, "ko_openh264_encoder_modify error %d: ENCODER_LTR_MARKING_PERIOD %u -> %u", error,
               old.ltr_marking_period, period);
        return PJ_ENOTREADY;
    }
    // Only the marking period is still open here. Size, QP range, complexity and usage type are
    // equal already, since a difference in them leads to `reset`.
    now = wanted;
    PJ_LOG(4, SENDER,
           "ko_openh264_encoder_modify: reconfig openh264 with bitrate(kbps) %u->%u, fps %d->%2.0f, ltr (%d->%d, "
           "%d->%d, %u->%u)",
           old.bitrate / 1000, now.bitrate / 1000, old.fps, static_cast<double>(fps), old.has_ltr, now.has_ltr,
           old.num_ltr_frames, now.num_ltr_frames, old.ltr_marking_period, now.ltr_marking_period);
    return PJ_SUCCESS;
}

// Describes the caller's buffer without copying it, so the buffer has to stay valid until
// EncodeFrame returns.
SSourcePicture source_picture(const openh264_enc_data& state, const pjmedia_frame& picture)
{
    const pjmedia_video_apply_fmt_param& layout = state.layout;
    pj_timestamp frequency;
    pj_get_timestamp_freq(&frequency);
    SSourcePicture source = {};
    source.iColorFormat = videoFormatI420;
    source.iPicWidth = static_cast<int>(layout.width);
    source.iPicHeight = static_cast<int>(layout.height);
    // Turns clock ticks into milliseconds. At 1,000,000,000 ticks a second there are 1,000,000 to
    // a millisecond, so 5,000,000 ticks become 5. The clock must have at least 1000 ticks a
    // second.
    source.uiTimeStamp = static_cast<long long>(picture.timestamp.u64 / (frequency.u64 / 1000));
    uint8_t* plane = static_cast<uint8_t*>(picture.buf);
    // The planes Y, U and V lie one behind the other. For 640x360 without padding they take
    // 230,400, 57,600 and 57,600 bytes, so V starts at 288,000.
    for (int i = 0; i < 3; ++i) {
        source.iStride[i] = static_cast<int>(layout.strides[i]);
        source.pData[i] = plane;
        plane += layout.plane_bytes[i];
    }
    return source;
}

/// What the encoder is told about references before a picture. True when only a key picture helps.
bool steer_references(openh264_enc_data& state, const vpx_encode_opt& options, const pjmedia_frame& picture)
{
    openh264_references& references = state.references;
    const openh264_ltr_name named = {picture.ltrp_ref_index, picture.ltrp_ref_id};
    // The wish is only noted here; the last line of the function passes it to the encoder, after
    // any acknowledgement.
    if (picture.is_ltrp)
        references.want_recovery(named);
    // An id of 0 means that the caller named no reference, and the newest one is acknowledged
    // instead.
    if (options.ack_ltr) {
        references.acknowledge(state.encoder, named.id != 0 ? named : references.newest());
    } else if (!state.param.common_param.enable_ltr_ack && !picture.is_ltrp &&
               state.pictures_since_mark > state.settings.ltr_marking_period) {
        // Nobody else does it, and without it the library takes no further references.
        references.acknowledge(state.encoder, references.newest());
        // Begins a new wait. With a period of 30, the encoder is told by itself once 31 pictures
        // have come out since the last mark or acknowledgement.
        state.pictures_since_mark = 0;
    }
    // Any result but PJ_SUCCESS makes the caller force a key picture, as the receiver can't be
    // helped by a reference then.
    return !options.force_key_frame && references.ask_for_recovery(state.encoder) != PJ_SUCCESS;
}

/// The reference fields that every payload of the picture carries.
void fill_reference_fields(openh264_enc_data& state, const h264_slice& slice, const vpx_encode_opt& options,
                           pjmedia_frame* frame)
{
    openh264_references& references = state.references;
    // The picture has to be noted first, because the questions below are about it.
    references.note_picture(slice, options.ltr_id);
    if (references.has_marked()) {
        // Undoes the count that `keep_picture` has just raised, so the marked picture itself isn't
        // counted.
        state.pictures_since_mark = 0;
        frame->ltr_info_valid = true;
        frame->ltr_index = references.newest().index;
        frame->ltr_rtp_id = references.newest().id;
    }
    if (references.has_recovered()) {
        frame->is_ltrp = true;
        frame->ltrp_ref_index = static_cast<uint8_t>(slice.ltr_used_index);
    }
    frame->ltrp_fallback = references.has_fallen_back();
}

void count_picture(openh264_enc_data& state, const h264_slice& slice)
{
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    constexpr int MAX_QP = 51, MIN_QP = 12;
    constexpr uint32_t REFERENCE_A = 1'231'879, REFERENCE_B = 10'666;
    // Worked out before the lock is taken, to hold `control_lock` only for the additions.
    const float score =
        vid_encode_quality_score(slice.qp, MAX_QP, MIN_QP, REFERENCE_A, REFERENCE_B, format.height, format.width, 0);

    pj_mutex_guard guard(state.control_lock);
    openh264_enc_stat& stat = state.stat;
    (slice.is_intra ? stat.key_qp : stat.p_qp).add(slice.qp);
    // Pictures of a shared screen are counted twice, in the general mean and in their own.
    if (state.param.encoder_input_content == 1)
        (slice.is_intra ? stat.screen_key_qp : stat.screen_p_qp).add(slice.qp);
    stat.quality_score.add(score);
}

/// Brightness only; not a number unless the parameters and the options want it.
double measure_quality(openh264_enc_data& state, const vpx_encode_opt& options, std::span<uint8_t> picture, bool is_idr,
                       const SSourcePicture& source)
{
    // Without an interval the decoder is given up. When measuring is wanted again, values return
    // only from the next IDR picture on.
    if (state.param.encoder_param.comb_psnr_sample_interval <= 0) {
        state.quality_meter.close();
        return std::numeric_limits<double>::quiet_NaN();
    }
    const double psnr = state.quality_meter.measure(picture, is_idr, source);  // it needs those between the samples too
    return options.psnr ? psnr : std::numeric_limits<double>::quiet_NaN();
}

/// Puts a picture that came out of the library where its payloads are taken from.
pj_status_t keep_picture(openh264_enc_data& state, const vpx_encode_opt& options, const SSourcePicture& source,
                         const pjmedia_frame& input, const SFrameBSInfo& info)
{
    // The units of all layers follow each other.
    const std::span<uint8_t> picture(info.sLayerInfo[0].pBsBuf, static_cast<size_t>(info.iFrameSizeInBytes));
    const bool is_idr = info.eFrameType == videoFrameTypeIDR;
    if (info.iLayerNum > 1)
        PJ_LOG(4, SENDER, "OpenH264 EncodeFrame returns more than 1 layer (%d layers),eFrameType = %d", info.iLayerNum,
               info.eFrameType);

    pjmedia_frame& frame = state.coded.frame;
    // Emptied first, so that reference fields of the previous picture don't cling to this one;
    // they are set only when they apply.
    frame = {};
    frame.type = PJMEDIA_FRAME_VIDEO;
    frame.format_id = PJMEDIA_FORMAT_H264;
    frame.timestamp = input.timestamp;
    frame.bit_info = input.bit_info | (is_idr ? PJMEDIA_VIDEO_FRAME_KEY : 0u) |
                     uint32_t{info.sLayerInfo[0].uiTemporalId} << PJMEDIA_VIDEO_FRAME_LAYER_SHIFT;
    // Raised before the slice is read, since a picture that marks a reference sets the count back
    // to 0.
    ++state.pictures_since_mark;
    h264_slice slice;
    if (state.reader.read(picture, &slice)) {
        count_picture(state, slice);
        if (state.param.common_param.enable_oh264_ltr)
            fill_reference_fields(state, slice, options, &frame);
    } else {
        // What the encoder did with its references is unknown when the slice can't be read, so
        // nothing is assumed about them any more.
        state.references = {};
    }

    // Checked only after the references were noted, because the encoder has moved on even if this
    // picture isn't handed out. Exactly 460,800 bytes still fit.
    if (picture.size() > OPENH264_MAX_CODED_SIZE) {
        PJ_LOG(3, SENDER, "encoder_output frame size %d exceeds the buf size %zu", info.iFrameSizeInBytes,
               OPENH264_MAX_CODED_SIZE);
        return PJ_ENOMEM;
    }
    // Copied before quality is measured: the meter may rename the profile in the library's buffer,
    // and the payloads have to keep the original one.
    std::ranges::copy(picture, state.coded.data);
    state.coded.size = picture.size();
    frame.enc_psnr = measure_quality(state, options, picture, is_idr, source);  // may change the library's copy
    return PJ_SUCCESS;
}

}  // namespace

// Picks out of the parameters what decides between keeping, changing and replacing the encoder.
// The frame rate isn't rounded to a multiple of 5 yet. A marking period of 0 becomes 30 here, so
// changing from 0 to 30 counts as no change.
openh264_settings openh264_settings_of(const pjmedia_vid_codec_param& param)
{
    const pjmedia_video_format_detail& format = param.enc_fmt.vid;
    const auto& settings = param.encoder_param.openh264;
    return {
        .width = format.width,
        .height = format.height,
        .bitrate = format.avg_bps,
        .fps = video_plugin_fps(format.fps),
        .complexity = settings.complexity,
        .usage_type = param.usage_type,
        .min_qp = settings.min_qp,
        .max_qp = settings.max_qp,
        .has_ltr = param.common_param.enable_oh264_ltr,
        .num_ltr_frames = settings.num_ltr_frames,
        .ltr_marking_period = settings.ltr_marking_period_in_frames == 0 ? DEFAULT_LTR_MARKING_PERIOD
                                                                         : settings.ltr_marking_period_in_frames,
    };
}

// Rounds the numerator to the nearest multiple of 5, up or down, but never below 5: 28 gives 30,
// 12 gives 10 and 2 gives 5. For a shared screen, or when other rates are allowed, it is only
// raised to at least 1.
pjmedia_fraction openh264_usual_fps(const pjmedia_vid_codec_param& param)
{
    pjmedia_fraction fps = param.enc_fmt.vid.fps;
    if (param.usage_type == 1 || param.encoder_param.openh264.enable_non_5multiple_fps)
        fps.num = std::max(fps.num, 1);
    else
        fps.num = std::max(static_cast<int32_t>(std::lround(fps.num / 5.0)) * 5, 5);
    return fps;
}

// Expects that no encoder is held, since the pointer is overwritten. On failure `encoder` is null
// and `settings` keeps its former values.
pj_status_t ko_openh264_encoder_open(openh264_enc_data& state, const openh264_settings& settings)
{
    if (WelsCreateSVCEncoder(&state.encoder) != 0 || !state.encoder) {
        PJ_LOG(1, SENDER, "OpenH264 Encoder: WelsCreateSVCEncoder failed");
        state.encoder = nullptr;
        return PJMEDIA_CODEC_EENCCREATE;
    }
    int quiet = WELS_LOG_QUIET;  // it writes to standard error
    // Set before the initialization, so that its messages are silenced as well.
    state.encoder->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
    SEncParamExt param;
    state.encoder->GetDefaultParams(&param);
    fill_param(state, settings, &param);
    int format = videoFormatI420;
    const char* failed = nullptr;
    if (state.encoder->InitializeExt(&param) != cmResultSuccess)
        failed = "InitializeExt";
    else if (state.encoder->SetOption(ENCODER_OPTION_DATAFORMAT, &format) != cmResultSuccess)
        failed = "SetOption";
    if (failed) {
        PJ_LOG(1, SENDER, "OpenH264 Encoder: %s failed", failed);
        // Destroys the half-made encoder and empties the pointer, which marks it as absent for
        // later calls.
        ko_openh264_encoder_close(state);
        return PJMEDIA_CODEC_EENCCREATE;
    }
    state.settings = settings;
    return PJ_SUCCESS;
}

// May be called without an encoder. `settings` isn't touched.
void ko_openh264_encoder_close(openh264_enc_data& state)
{
    if (!state.encoder)
        return;
    state.encoder->Uninitialize();
    WelsDestroySVCEncoder(state.encoder);
    state.encoder = nullptr;
    state.references = {};
    state.quality_meter.close();
}

pj_status_t ko_openh264_encoder_modify(openh264_enc_data& state, const pjmedia_vid_codec_param& param)
{
    constexpr int FPS_JUMP = 4;
    const openh264_settings wanted = openh264_settings_of(param);
    const openh264_settings& now = state.settings;
    // These can't be changed here in a running encoder. A missing encoder leads to a new one as
    // well, even if the settings are the same.
    if (!state.encoder || wanted.width != now.width || wanted.height != now.height || wanted.min_qp != now.min_qp ||
        wanted.max_qp != now.max_qp || wanted.complexity != now.complexity || wanted.usage_type != now.usage_type)
        return reset(state, param, wanted);

    // A small change of rate alone isn't worth a call. With 30 running, 26 is ignored and 25 goes
    // through. A wanted rate of 0 is no jump. Once something else differs, the rate is updated
    // too, however small its change.
    const bool fps_jumps = wanted.fps != 0 && std::abs(wanted.fps - now.fps) > FPS_JUMP;
    if (wanted.bitrate == now.bitrate && !fps_jumps && wanted.has_ltr == now.has_ltr &&
        wanted.num_ltr_frames == now.num_ltr_frames && wanted.ltr_marking_period == now.ltr_marking_period)
        return PJ_EIGNORED;
    return reconfigure(state, param, wanted);
}

// Needs an open encoder; after a failed reset `ko_openh264_encoder_modify` has to succeed first.
pj_status_t ko_openh264_encoder_encode(openh264_enc_data& state, const vpx_encode_opt& options,
                                       const pjmedia_frame& picture)
{
    const bool has_ltr = state.param.common_param.enable_oh264_ltr;
    // A forced key picture refers to nothing earlier, so the references aren't steered for it.
    if (options.force_key_frame || (has_ltr && steer_references(state, options, picture)))
        state.encoder->ForceIntraFrame(true, -1);

    const SSourcePicture source = source_picture(state, picture);
    SFrameBSInfo info = {};
    // Only the library's own work is timed, without the copying and measuring that follow.
    const pj_timestamp start = pj_now();
    const int result = state.encoder->EncodeFrame(&source, &info);
    const pj_timestamp end = pj_now();
    if (result != cmResultSuccess) {
        PJ_LOG(1, SENDER, "ko_openh264_encoder_encode error");
        return PJMEDIA_CODEC_EENCFATAL;
    }
    {
        pj_mutex_guard guard(state.control_lock);
        // A skipped picture adds its time but not to the number of pictures. One that failed has
        // returned above and adds neither.
        for (openh264_enc_stat* stat : {&state.stat, &state.total_stat}) {
            stat->encode_ms += pj_elapsed_msec_double(&start, &end);
            stat->picture_count += info.iFrameSizeInBytes > 0;
        }
    }
    // Leaving a picture out is no error. `coded` isn't written on this path.
    if (info.eFrameType == videoFrameTypeSkip || info.iFrameSizeInBytes <= 0) {
        PJ_LOG(4, SENDER, "OpenH264 encoder skip frame");
        return PJ_SUCCESS;
    }
    return keep_picture(state, options, source, picture, info);
}
