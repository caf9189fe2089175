/// The VP8 encoder: a video codec over the library's encoder.

#include "vp8/vpx_encoder.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/errors.h>
#include <pjmedia/videodev.h>
#include <vpx/vp8cx.h>

namespace {

// Encodes raw pictures to VP8 and cuts each result into payloads for the caller. Opening checks
// the settings and prepares buffers, references and the session controller; the library's encoder
// itself is created with the first picture. encode_begin() codes a picture into state.coded and
// hands out its first payload, and encode_more() gives the others as long as has_more is true.
// Changes are tried on a copy of the parameters, which replaces state.param only when the library
// accepts them. The codec's lock covers all of this, while key frame requests and statistics use
// control_lock.
constexpr char SENDER[] = "vpx.c";
constexpr uint32_t MIN_MTU = 100;
constexpr uint32_t MAX_MTU = 1380;
constexpr uint32_t MAX_SIDE = 1280;      ///< pixels
// Given to the session controller on opening; a later change can bring another value in the
// format.
constexpr float KEY_FRAME_INTERVAL = 4;  ///< s

vpx_enc_data& state_of(pjmedia_vid_codec* codec)
{
    return *static_cast<vpx_enc_data*>(codec->codec_data);
}

// ---- telling the library ----

void reduce_noise(vpx_enc_data& state, int sensitivity)
{
    vpx_log_control(state, "VP8E_SET_NOISE_SENSITIVITY",
                    vpx_codec_control(&state.encoder, VP8E_SET_NOISE_SENSITIVITY, static_cast<unsigned>(sensitivity)));
}

// Brings the library in line with state.param. It runs after the encoder is created, after an
// accepted change, and after a refused one to put the old settings back, so it must not depend on
// what was set before. A control that fails doesn't stop the others.
void apply_controls(vpx_enc_data& state)
{
    const auto& settings = state.param.encoder_param;
    vpx_codec_ctx_t* const encoder = &state.encoder;
    // The library takes speeds from -16 to 16 for VP8 and refuses others, so larger values are cut
    // to the limit.
    vpx_log_control(state, "VP8E_SET_CPUUSED",
                    vpx_codec_control(encoder, VP8E_SET_CPUUSED, std::clamp(settings.vpx_cpu, -16, 16)));
    vpx_log_control(
        state, "VP8E_SET_STATIC_THRESHOLD",
        vpx_codec_control(encoder, VP8E_SET_STATIC_THRESHOLD, static_cast<unsigned>(settings.vpx_static_threshold)));
    vpx_log_control(state, "VP8E_SET_MAX_INTRA_BITRATE_PCT",
                    vpx_codec_control(encoder, VP8E_SET_MAX_INTRA_BITRATE_PCT,
                                      static_cast<unsigned>(settings.vpx_max_intra_bitrate_pct)));
    // A level above 4 is ignored and the one in use stays.
    if (settings.vpx_noise_sensitivity <= 4)
        state.noise_sensitivity = settings.vpx_noise_sensitivity;
    reduce_noise(state, state.noise_sensitivity);
    // Stays set until the codec is closed, even if the level goes back to 0, because
    // modify_library_encoder() must know whether noise was ever reduced.
    state.has_noise_memory |= state.noise_sensitivity > 0;
    vpx_log_control(state, "VP8E_SET_TUNING",
                    vpx_codec_control(encoder, VP8E_SET_TUNING, static_cast<int>(settings.vpx_tuning_type)));
    vpx_choose_quality_map(state, 0);
}

void use_pattern(vpx_enc_data& state)
{
    const vpx_layer_pattern& pattern = vpx_layer_pattern_of(state.param.encoder_param.vpx_temporal_mode);
    // Compares addresses, so the log gets a line only when the pattern really changes and has more
    // than one layer. The address is kept, so patterns must outlive the codec's use of them.
    if (state.pattern != &pattern && pattern.layer_count > 1)
        PJ_LOG(4, SENDER, "%s", pattern.log_name);
    state.pattern = &pattern;
}

// ---- opening and closing ----

/// Refuses at once what the library would refuse with the first picture.
pj_status_t check_settings(const pjmedia_vid_codec_param& param)
{
    // Runs a trial: the wanted settings are given to a throwaway encoder of 16 x 16 pixels, which
    // needs little time and memory. The state isn't touched.
    constexpr unsigned SMALL = 16;
    vpx_codec_enc_cfg_t config;
    vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
    vpx_fill_config(param, &config);
    // Must be worked out before the sides are replaced by the small ones. The trial can't find a
    // size that is too large, so this comparison has to.
    const bool has_room = config.g_w <= MAX_SIDE && config.g_h <= MAX_SIDE;
    config.g_w = config.g_h = SMALL;
    vpx_codec_ctx_t trial = {};
    if (has_room && !vpx_codec_enc_init(&trial, vpx_codec_vp8_cx(), &config, 0)) {
        vpx_codec_destroy(&trial);
        return PJ_SUCCESS;
    }
    PJ_LOG(1, SENDER, "The library refuses these settings for %ux%u", param.enc_fmt.vid.width,
           param.enc_fmt.vid.height);
    return PJMEDIA_CODEC_EFAILED;
}

/// For the first picture. That takes 20 ms and 40 MB, which most of it gives back at once: those who open codecs hold
/// the engine's mutexes, and the camera may stay off.
pj_status_t open_library_encoder(vpx_enc_data& state)
{
    // A non-null iface is the mark of an existing encoder throughout this code. Every place that
    // destroys the context clears it too, which keeps the mark true.
    if (state.encoder.iface)
        return PJ_SUCCESS;
    // The library's defaults come first, so that fields which vpx_fill_config() leaves alone have
    // proper values.
    vpx_codec_enc_cfg_t config;
    vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
    vpx_fill_config(state.param, &config);
    const auto& settings = state.param.encoder_param;
    PJ_LOG(4, SENDER,
           "ko_vpx_encoder_open %s rc_mode %d, vpx_bitrate_multiplier %f, vpx_drop_frame_threshold %d, "
           "vpx_error_resilient %d, vpx_min_qp %d, vpx_max_qp %d, vpx_ltr_pool_ring_size %d, "
           "LTR_POOL_DEFAULT_MAX_FRAME_WIDTH %d",
           "VP8", config.rc_end_usage, static_cast<double>(settings.vpx_bitrate_multiplier),
           static_cast<int>(config.rc_dropframe_thresh), static_cast<int>(config.g_error_resilient),
           static_cast<int>(config.rc_min_quantizer), static_cast<int>(config.rc_max_quantizer),
           settings.ltr_pool_ring_buf_max_frames, 640);

    // The library never lets pictures grow beyond their first size.
    vpx_codec_enc_cfg_t first = config;
    // So the encoder starts with 1280 x 1280 and is set to the real size right after. One opened
    // for 640 x 360 can then be raised to 1280 x 720 without being made anew.
    first.g_w = first.g_h = MAX_SIDE;
    vpx_codec_err_t error = vpx_codec_enc_init(&state.encoder, vpx_codec_vp8_cx(), &first, 0);
    if (!error)
        error = vpx_codec_enc_config_set(&state.encoder, &config);
    if (error) {
        // The message is read before the context is destroyed, as it is gone afterwards. The
        // cleared context lets the next picture try again.
        PJ_LOG(1, SENDER, "ko_vpx_encoder_open failed: %s", vpx_codec_error(&state.encoder));
        vpx_codec_destroy(&state.encoder);
        state.encoder = {};
        return PJMEDIA_CODEC_EFAILED;
    }
    apply_controls(state);
    // Doesn't depend on the settings, so it is set once here and not in apply_controls().
    vpx_log_control(state, "VP8E_SET_TOKEN_PARTITIONS",
                    vpx_codec_control(&state.encoder, VP8E_SET_TOKEN_PARTITIONS, VP8_ONE_TOKENPARTITION));
    return PJ_SUCCESS;
}

pj_status_t create_references(vpx_enc_data& state)
{
    auto& common = state.param.common_param;
    const int ring_size = state.param.encoder_param.ltr_pool_ring_buf_max_frames;
    // A pool without places is turned off rather than failing the opening. begin() passes the
    // changed flag back, so the caller learns that there are no references.
    if (common.enable_ltr_pool && ring_size < 1) {
        PJ_LOG(2, SENDER, "ltr pool is enabled, but ltr pool ring buf capacity is 0");
        common.enable_ltr_pool = false;
    }
    if (!common.enable_ltr_pool)
        return PJ_SUCCESS;
    state.spare.frame_buf = static_cast<uint8_t*>(pj_pool_alloc(state.buffer_pool, KO_LTR_FRAME_BUFFER_SIZE));
    if (!state.spare.frame_buf)
        return PJ_ENOMEM;
    // The cast is sound because a ring size below 1 has turned the pool off above. One picture can
    // be held if enable_all_ltrp is set, otherwise none.
    return ko_ltr_frame_pool_create(state.buffer_pool, static_cast<uint32_t>(ring_size), common.enable_all_ltrp ? 1 : 0,
                                    common.enable_ltrp_logs, &state.references);
}

// Each step works on state.param, the codec's own copy. The caller's `param` gets the adjusted
// values only at the end, so a failed opening leaves it unchanged.
pj_status_t begin(vpx_enc_data& state, pjmedia_vid_codec_param* param)
{
    if (const pj_status_t status = video_plugin_keep_param(state, "vpx_frame_buffer", *param))
        return status;
    if (param->enc_fmt.id != PJMEDIA_FORMAT_VP8 && param->enc_fmt.id != PJMEDIA_FORMAT_VP9) {
        PJ_LOG(1, SENDER, "ko_vpx_encoder_open unsupported format id: %X", param->enc_fmt.id);
        return PJ_EINVAL;
    }
    if (param->enc_fmt.id != PJMEDIA_FORMAT_VP8) {
        PJ_LOG(1, SENDER, "The library has no VP9");
        return PJMEDIA_CODEC_EFAILED;
    }
    // An MTU of 1500 becomes 1380, and one of 50 becomes 100.
    state.param.enc_mtu = std::clamp(state.param.enc_mtu, MIN_MTU, MAX_MTU);
    state.param.raw_fmt_id = PJMEDIA_FORMAT_I420;
    state.param.codec_fmt_id = param->enc_fmt.id;
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    if (const pj_status_t status = video_plugin_layout(format.width, format.height, &state.layout))
        return status;
    // The real encoder is created much later, so this is the last chance to report bad settings to
    // whoever opens the codec.
    if (const pj_status_t status = check_settings(state.param))
        return status;
    if (const pj_status_t status = create_references(state))
        return status;
    // A first guess that a coded picture needs at most a quarter of the raw one: 640 x 360 in I420
    // has 345,600 bytes, if rows aren't padded, which gives 86,400.
    if (const pj_status_t status =
            vpx_buffer_reserve(state.buffer_pool, &state.coded.buffer, state.layout.frame_bytes / 4))
        return status;
    use_pattern(state);
    state.time = 0;
    vpx_clear_stats(state);
    PJ_LOG(4, SENDER, "ko_vpx_encoder_open %s success, size %dx%d, cpu speed: %d", "VP8", format.width, format.height,
           state.param.encoder_param.vpx_cpu);
    // The last step that can fail, so a failure in an earlier one has no controller to leave.
    if (const pj_status_t status =
            video_plugin_join_controller(state, state.param.enc_fmt.id, VID_CODEC_IMPL_SW, vpx_fps(state.param),
                                         KEY_FRAME_INTERVAL, &state.controller))
        return status;
    param->enc_mtu = state.param.enc_mtu;
    param->raw_fmt_id = state.param.raw_fmt_id;
    param->codec_fmt_id = state.param.codec_fmt_id;
    param->common_param.enable_ltr_pool = state.param.common_param.enable_ltr_pool;
    return PJ_SUCCESS;
}

void end(vpx_enc_data& state)
{
    // Without a picture there was no encoder; the library then just returns an error for the empty
    // context.
    vpx_codec_destroy(&state.encoder);
    state.encoder = {};
    video_plugin_leave_controller(state, &state.controller);
    // Drops payloads that weren't fetched, along with the buffer. Its memory belongs to
    // buffer_pool.
    state.coded = {};
    state.references = nullptr;
    // They describe the encoder that was just destroyed; the next one starts with neither.
    state.has_quality_map = state.has_noise_memory = false;
    state.noise_sensitivity = 0;
}

constexpr video_plugin_life<vpx_enc_data> LIFE = {
    .dir = PJMEDIA_DIR_ENCODING,
    .open = begin,
    .close = end,
    .sender = SENDER,
    .is_open_line = "ko_vpx_encoder_open codec already opened",
    .is_closed_line = "ko_vpx_codec_close VP8 codec already closed",
    .closed_line = "ko_vpx_codec_close VP8 success",
};

// ---- changes while it runs ----

pj_status_t modify_library_encoder(vpx_enc_data& state, const pjmedia_vid_codec_param& wanted)
{
    // Before the first picture there is nothing to change. A trial is enough, since
    // open_library_encoder() will read the new parameters from state.param.
    if (!state.encoder.iface)
        return check_settings(wanted);
    vpx_codec_enc_cfg_t config;
    vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
    vpx_fill_config(wanted, &config);
    // While it reduces no noise, the library leaves the memory for that at the old size, and later writes beyond it.
    if (state.has_noise_memory)
        reduce_noise(state, 1);
    // Pictures that the library made smaller don't grow by themselves once it may not change them any more.
    if (state.param.encoder_param.vpx_rc_resize_allowed && !wanted.encoder_param.vpx_rc_resize_allowed) {
        vpx_scaling_mode_t whole = {VP8E_NORMAL, VP8E_NORMAL};
        vpx_log_control(state, "VP8E_SET_SCALEMODE", vpx_codec_control(&state.encoder, VP8E_SET_SCALEMODE, &whole));
    }
    if (!vpx_codec_enc_config_set(&state.encoder, &config))
        return PJ_SUCCESS;
    // Logged before apply_controls(), whose calls may replace the message. state.param still has
    // the old settings, so apply_controls() also undoes the noise level that was raised above.
    PJ_LOG(1, SENDER, "ko_vpx_codec_modify error: %s", vpx_codec_error(&state.encoder));
    apply_controls(state);
    return PJMEDIA_CODEC_EFAILED;
}

pj_status_t modify_under_lock(vpx_enc_data& state, const pjmedia_vid_codec_param& param)
{
    // Everything is worked out on this copy. Until the library has agreed, a return leaves the
    // parameters, the layout and the pattern as they were.
    pjmedia_vid_codec_param wanted = state.param;
    video_plugin_take_param(&wanted, param);
    // The codec can't change its format while it is open, nor can it gain or lose its pool, so
    // both are taken from what exists rather than from the request.
    wanted.enc_fmt.id = state.param.enc_fmt.id;
    wanted.enc_mtu = std::clamp(wanted.enc_mtu, MIN_MTU, MAX_MTU);
    wanted.common_param.enable_ltr_pool = state.references != nullptr;
    const pjmedia_video_format_detail& format = wanted.enc_fmt.vid;
    pjmedia_video_apply_fmt_param layout;
    if (const pj_status_t status = video_plugin_layout(format.width, format.height, &layout))
        return status;
    if (const pj_status_t status = modify_library_encoder(state, wanted))
        return status;
    if (state.last_width != 0 && (state.last_width != format.width || state.last_height != format.height))
        PJ_LOG(3, SENDER, "ko_vpx_codec_modify %s: res changed, w %d -> %d, h %d -> %d", "VP8", state.last_width,
               format.width, state.last_height, format.height);
    // Has to come before use_pattern() and apply_controls(), which read state.param and would
    // otherwise apply the old settings.
    state.param = wanted;
    state.layout = layout;
    use_pattern(state);
    if (state.encoder.iface)
        apply_controls(state);
    // The controller keeps its own frame rate, which would go on at the old one without this call.
    pjmedia_vid_encode_session_controller_update_fps(state.controller, vpx_fps(wanted));
    if (format.key_frame_interval != 0)  // a new format has none, and every picture would be a key frame
        pjmedia_vid_encode_session_controller_update_key_frame_interval(state.controller, format.key_frame_interval);
    return PJ_SUCCESS;
}

pj_status_t modify_encoder(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
{
    if (!codec || !param || param->dir != PJMEDIA_DIR_ENCODING)
        return pj_invalid_arg();
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    // is_open is read under the lock, so the codec can't be closed between the test and the
    // change.
    return state.is_open ? modify_under_lock(state, *param) : PJ_EUNKNOWN;
}

pj_status_t set_roi(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param, const vpx_roi_region* regions,
                    uint32_t count)
{
    // At most one region is supported. A count of 0 removes the present one.
    if (count > 1 || (count == 1 && !regions))
        return pj_invalid_arg();
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    // Stored whether or not `param` enables regions, so the region is there already if an error is
    // returned below.
    state.has_region = count == 1;
    state.region = state.has_region ? regions[0] : vpx_roi_region{};
    if (!param->encoder_param.enable_roi_encoding)
        return PJ_EBUG;
    // Without an encoder there is nothing to tell yet; apply_controls() chooses the map when it is
    // created.
    if (state.encoder.iface)
        vpx_choose_quality_map(state, 0);
    return PJ_SUCCESS;
}

void log_stat(vpx_enc_data& state)
{
    vpx_stat stat;
    const uint32_t elapsed = vpx_take_logged_stat(state, &stat);
    if (elapsed == 0)
        return;
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    // The last value is the duration of one picture on the 90 kHz RTP clock: at 15/1 pictures per
    // second 90,000 * 1 / 15 = 6000. Parts of the fraction below 1 count as 1, which avoids a
    // division by zero.
    PJ_LOG(4, SENDER,
           "Video encode %s stats (%dms) FPS: %d(target %d), frame count %d, dropped count: %d, error count: %d, "
           "bitrate: %.2fkbps(target %dkb), avg. encode time: %dms, frame rtp duration: %llu",
           "VP8", elapsed, stat.frame_count * 1000 / elapsed, vpx_fps(state.param), stat.frame_count, stat.drop_count,
           stat.error_count, static_cast<double>(stat.byte_count) * 8 / elapsed, format.avg_bps / 1000,
           stat.frame_count > 0 ? static_cast<int>(stat.codec_ms / stat.frame_count) : 0,
           90'000ull * static_cast<uint64_t>(std::max(format.fps.den, 1)) /
               static_cast<uint64_t>(std::max(format.fps.num, 1)));
}

/// Copies the next payload into the caller's frame, with what is known about its picture.
pj_status_t hand_out_payload(vpx_enc_data& state, size_t capacity, pjmedia_frame* out, bool* has_more)
{
    // Works on what is left of state.coded: position is where the next payload starts, and a size
    // of 0 means that nothing waits. With a room of 1000 bytes and, say, 4 for the descriptor, a
    // picture of 2500 bytes leaves as 996, 996 and 508.
    vpx_coded_picture& coded = state.coded;
    const size_t header_size = vp8_descriptor_size(coded.descriptor.has_layers);
    const size_t room = std::min({coded.packet_size, capacity, out->capacity});
    // There must be room for at least one coded byte after the descriptor, or the position would
    // never move on.
    if (room <= header_size) {
        coded.size = 0;  // without one payload the others are of no use
        return PJMEDIA_CODEC_EFRMTOOSHORT;
    }
    // Only the payload at position 0 begins the picture; a receiver uses this mark to find the
    // start.
    coded.descriptor.is_start = coded.position == 0;
    vp8_write_descriptor(coded.descriptor, static_cast<uint8_t*>(out->buf));
    coded.frame.buf = coded.buffer.data + coded.position;
    coded.frame.size = std::min(coded.size - coded.position, room - header_size);
    // The coded data goes behind the descriptor, which was written to the front of the same buffer
    // just before. The size is then set to the sum of both.
    pjmedia_frame_buf_copy_with_offset(out, &coded.frame, header_size);
    out->size = coded.frame.size + header_size;
    video_plugin_copy_picture_fields(out, coded.frame);
    coded.position += coded.frame.size;
    *has_more = coded.position < coded.size;
    // Position stays where it is; the size alone tells encode_more() that the picture is finished.
    if (!*has_more)
        coded.size = 0;
    return PJ_SUCCESS;
}

pj_status_t encode_begin(pjmedia_vid_codec* codec, const vpx_encode_opt* options, const pjmedia_frame* picture,
                         size_t capacity, pjmedia_frame* out, bool* has_more)
{
    if (!picture)
        return pj_invalid_arg();
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *has_more = false;
    if (!state.is_open)
        return PJ_EUNKNOWN;
    // Answered before the library is opened, so empty pictures while the camera is off cost
    // nothing.
    if (picture->size == 0)
        return PJMEDIA_CODEC_ENOOUTPUT;
    // Done before the clock starts, so the one-time work of opening doesn't distort the coding
    // times.
    if (const pj_status_t status = open_library_encoder(state))
        return status;
    const pj_timestamp start = pj_now();
    if (const pj_status_t status = vpx_encode(state, options ? *options : vpx_encode_opt{}, *picture))
        return status;
    const pj_timestamp end = pj_now();
    // Counted once for each picture, with its whole coded size, no matter how many payloads it is
    // cut into or whether the first can be handed out.
    vpx_count(state,
              {.frame_count = 1, .byte_count = state.coded.size, .codec_ms = pj_elapsed_msec_double(&start, &end)});
    log_stat(state);
    return hand_out_payload(state, capacity, out, has_more);
}

pj_status_t encode_more(pjmedia_vid_codec* codec, size_t capacity, pjmedia_frame* out, bool* has_more)
{
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *has_more = false;
    if (!state.is_open)
        return PJ_EUNKNOWN;
    // Size 0 covers a picture that was fetched completely, one that was given up, and a codec that
    // hasn't coded anything yet.
    return state.coded.size > 0 ? hand_out_payload(state, capacity, out, has_more) : PJMEDIA_CODEC_ENOOUTPUT;
}

// ---- requests ----

/// Doesn't wait for a picture.
pj_status_t request_key_frame(pjmedia_vid_codec* codec, int32_t reason)
{
    vpx_enc_data& state = state_of(codec);
    // Takes control_lock instead of the lock that is held while a picture is coded. Without a
    // controller the request is dropped and still reported as a success.
    pj_mutex_guard guard(state.control_lock);
    return state.controller ? pjmedia_vid_encode_session_controller_set_key_frame_request(state.controller, reason)
                            : PJ_SUCCESS;
}

pj_status_t request_ltrp(pjmedia_vid_codec* codec, pjmedia_dir dir, uint8_t ltr_index, uint16_t ltr_id)
{
    if (dir != PJMEDIA_DIR_ENCODING)
        return PJ_EBUG;
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    // Without a pool no picture could serve as the reference. Whether this one is still there
    // isn't checked here; take_ltrp_request() and can_use_ltr() tell that.
    if (!state.references)
        return PJMEDIA_EVID_INVCAP;
    return pjmedia_vid_encode_session_controller_set_ltrp_request(state.controller, ltr_index, ltr_id,
                                                                  state.param.common_param.enable_ltrp_logs);
}

pj_status_t hold_ltr_frame(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t* ltr_id)
{
    if (!ltr_id)
        return pj_invalid_arg();
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    uint32_t width = 0;
    // The width isn't compared with anything, unlike in the decoder, and no limit on the age is
    // taken from the settings.
    return state.references ? ko_ltr_frame_pool_hold(state.references, ltr_index, 0, &width, ltr_id) : PJ_EIGNORED;
}

void take_ltrp_request(pjmedia_vid_codec* codec, bool* is_pending, uint8_t* ltr_index, uint16_t* ltr_id,
                       bool* is_usable)
{
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *is_pending = *is_usable = false;
    if (!state.is_open)
        return;
    // Taking the request removes it from the controller, so the caller has to act on it. is_usable
    // tells separately whether the reference can be found, and is looked up only if there was a
    // request at all.
    pjmedia_vid_encode_session_controller_take_ltrp_request(state.controller, is_pending, ltr_index, ltr_id);
    const ltr_frame* unused = nullptr;
    *is_usable = *is_pending && vpx_find_reference(state, *ltr_index, *ltr_id, &unused) == PJ_SUCCESS;
}

// Only asks: no request is taken, and the picture that is found isn't used.
bool can_use_ltr(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t ltr_id)
{
    vpx_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    const ltr_frame* unused = nullptr;
    const pj_status_t status = vpx_find_reference(state, ltr_index, ltr_id, &unused);
    if (status)
        PJ_LOG(3, SENDER, "LTRP with LTR (%u/%u) pool_status %d not possible", ltr_index, ltr_id, status);
    return status == PJ_SUCCESS;
}

// copy_settings goes straight to the common function, as nothing here is derived from the settings
// the way the decoder's reads_frame_for_key is.
constexpr pjmedia_vid_codec_op CODEC_OP = {
    .init = video_plugin_init,
    .open = video_plugin_open<LIFE>,
    .close = video_plugin_close<LIFE>,
    .modify = modify_encoder,
    .get_param = video_plugin_get_param,
    .encode_begin = encode_begin,
    .encode_more = encode_more,
    .get_stat = vpx_get_stat,
    .get_stat_for_format = vpx_get_stat_for_format,
    .get_enc_param_stat = vpx_get_enc_param_stat,
    .request_key_frame = request_key_frame,
    .request_ltrp = request_ltrp,
    .set_roi = set_roi,
    .hold_ltr_frame = hold_ltr_frame,
    .take_ltrp_request = take_ltrp_request,
    .can_use_ltr = can_use_ltr,
    .copy_settings = video_plugin_copy_settings,
    .reset_stat = vpx_reset_stat,
};

}  // namespace

pj_status_t vpx_alloc_encoder(pjmedia_vid_codec_factory* factory, const char* pool_name, pjmedia_vid_codec** out)
{
    const video_plugin_names names = {pool_name, "vpx-encode-lock", "vpx-encode-control-lock"};
    return video_plugin_alloc<vpx_enc_data>(factory, names, &CODEC_OP, out);
}
