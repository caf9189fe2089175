/// The H.264 encoder plug-in: a video codec over the library's encoder.

#include <pjmedia/vid_codecs.h>

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/errors.h>
#include <pjmedia/videodev.h>

#include "h26x/openh264_encoder.h"

namespace {

// Puts the OpenH264 library behind the operations in CODEC_OP and offers them through one static
// factory. encode_begin adds the controller's key frame requests to the caller's options, encodes
// a raw picture into state.coded and hands out the first payload; encode_more hands out the rest
// from the same buffer. state.lock is held for the whole encoding, so requests and reports take
// only state.control_lock and use the controller, the counters and copied settings. Where the two
// locks nest, state.lock comes first, and taking them the other way round could deadlock. Nothing
// is encoded before begin has run.
constexpr char SENDER[] = "ko_openh264.c";

// The codec has to be one from alloc_codec, which ties an openh264_enc_data to this table of
// operations.
openh264_enc_data& state_of(pjmedia_vid_codec* codec)
{
    return *static_cast<openh264_enc_data*>(codec->codec_data);
}

// ---- opening and closing ----

pj_status_t apply_picture_size(openh264_enc_data& state)
{
    return video_plugin_layout(state.param.enc_fmt.vid.width, state.param.enc_fmt.vid.height, &state.layout);
}

/// Copies the settings that are read without waiting for a picture.
void copy_control_settings(openh264_enc_data& state)
{
    // request_ltrp and get_enc_param_stat read these copies under control_lock. Reading
    // state.param there would race with modify_encoder, which changes it under state.lock. Whoever
    // changes one of these settings in state.param has to call this again.
    pj_mutex_guard guard(state.control_lock);
    state.has_ltr = state.param.common_param.enable_oh264_ltr;
    state.logs_ltrp = state.param.common_param.enable_ltrp_logs;
    state.key_frame_interval = state.param.enc_fmt.vid.key_frame_interval;
}

pj_status_t register_at_controller(openh264_enc_data& state)
{
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    // A stream has one place for each format and implementation, so this fails while another codec
    // still holds it.
    if (const pj_status_t status =
            video_plugin_join_controller(state, PJMEDIA_FORMAT_H264, VID_CODEC_IMPL_SW2, video_plugin_fps(format.fps),
                                         format.key_frame_interval, &state.controller)) {
        PJ_LOG(1, SENDER, "encode_session_controller create failed");
        return status;
    }
    // This one also knows an interval in pictures, below 0.
    pjmedia_vid_encode_session_controller_update_key_frame_interval(state.controller, format.key_frame_interval);
    pj_mutex_guard guard(state.control_lock);
    // Both sets of counters start again with each opening. Later reset_stat clears only stat, so
    // total_stat keeps counting from here.
    state.stat = state.total_stat = {};
    return PJ_SUCCESS;
}

pj_status_t create_packetizer(openh264_enc_data& state)
{
    pjmedia_h26x_packetizer_cfg cfg;
    pj_status_t status = pjmedia_h26x_packetizer_cfg_init(&cfg, &state.param);
    if (!status)
        status = pjmedia_h26x_packetizer_create(state.buffer_pool, &cfg, &state.packetizer);
    if (status)
        PJ_LOG(1, SENDER, "packetizer create failed");
    return status;
}

// The order matters: the picture layout, the encoder settings and the packetizer are all derived
// from state.param, so that is filled first. Each step returns its own error, and nothing is
// undone here.
pj_status_t begin(openh264_enc_data& state, pjmedia_vid_codec_param* param)
{
    if (const pj_status_t status = video_plugin_keep_param(state, "h264 encoder buffer", *param))
        return status;
    if (param->enc_fmt.id != PJMEDIA_FORMAT_H264) {
        PJ_LOG(1, SENDER, "h264 encoder open unsupported format id: %X", param->enc_fmt.id);
        return PJ_EINVAL;
    }
    // The input is taken as I420 whatever the caller wrote, and the settings for the library are
    // made after that.
    state.param.raw_fmt_id = PJMEDIA_FORMAT_I420;
    if (const pj_status_t status = apply_picture_size(state))
        return status;
    if (const pj_status_t status = ko_openh264_encoder_open(state, openh264_settings_of(state.param))) {
        PJ_LOG(1, SENDER, "failed to open openh264 encoder");
        return status;
    }
    state.coded.data = static_cast<uint8_t*>(pj_pool_alloc(state.buffer_pool, OPENH264_MAX_CODED_SIZE));
    if (!state.coded.data)
        return PJ_ENOMEM;
    // Replaced before register_at_controller, which passes the rate in state.param on to the
    // controller.
    state.param.enc_fmt.vid.fps = openh264_usual_fps(state.param);
    state.pictures_since_mark = 0;
    state.first_picture = {};
    state.has_second_key_picture = false;
    // Done before there is a controller, so a request that finds one also finds the settings of
    // this opening and not those of the last.
    copy_control_settings(state);
    if (const pj_status_t status = register_at_controller(state))
        return status;
    return create_packetizer(state);
}

void end(openh264_enc_data& state)
{
    ko_openh264_encoder_close(state);
    video_plugin_leave_controller(state, &state.controller);
    // Buffer and packetizer were made in buffer_pool, whose memory goes back as a whole, so only
    // the pointers are dropped. This also clears the size, and with it any payloads that were
    // still waiting.
    state.coded = {};
    state.packetizer = nullptr;
}

// Hands begin and end to the shared open and close operations, along with the lines for opening
// twice and closing twice.
constexpr video_plugin_life<openh264_enc_data> LIFE = {
    .dir = PJMEDIA_DIR_ENCODING,
    .open = begin,
    .close = end,
    .sender = SENDER,
    .is_open_line = "h264 encoder is already opened",
    .is_closed_line = "h264 encoder is already closed",
    .closed_line = nullptr,
};

// ---- changes while it runs ----

/// Whether something is different that the library's encoder has to be told.
bool changes_encoder(const pjmedia_vid_codec_param& now, const pjmedia_vid_codec_param& wanted)
{
    const pjmedia_video_format_detail &a = now.enc_fmt.vid, &b = wanted.enc_fmt.vid;
    // The rate is compared by its parts, so 30/1 and 60/2 count as different. Packet size, key
    // frame interval and LTR aren't here, as modify_encoder applies them without the library.
    return a.avg_bps != b.avg_bps || a.fps.num != b.fps.num || a.fps.den != b.fps.den || a.width != b.width ||
           a.height != b.height || now.usage_type != wanted.usage_type ||
           now.encoder_param.openh264.complexity != wanted.encoder_param.openh264.complexity;
}

// Works in two stages. Packet size, key frame interval and the LTR switch take effect at once and
// stay even if the second stage fails; the rest goes through the library's encoder and is kept
// only when that accepts it.
pj_status_t modify_encoder(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
{
    if (!codec || !param || param->dir != PJMEDIA_DIR_ENCODING)
        return pj_invalid_arg();
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    if (!state.is_open) {
        PJ_LOG(1, SENDER, "h264 encoder is not opened yet to be modified");
        return PJ_EBUG;
    }
    pjmedia_vid_codec_param wanted = *param;
    // The caller describes the content in encoder_input_content, while changes_encoder compares
    // usage_type. Without this copy a change of content would go unnoticed.
    wanted.usage_type = wanted.encoder_input_content;

    if (wanted.enc_mtu != state.param.enc_mtu)
        pjmedia_h26x_packetizer_set_mtu(state.packetizer, wanted.enc_mtu);
    state.param.enc_mtu = wanted.enc_mtu;
    int16_t& interval = wanted.enc_fmt.vid.key_frame_interval;
    if (interval == 0)  // a new format has none, and every picture would be a key picture
        interval = state.param.enc_fmt.vid.key_frame_interval;
    if (interval != state.param.enc_fmt.vid.key_frame_interval)
        pjmedia_vid_encode_session_controller_update_key_frame_interval(state.controller, interval);
    state.param.enc_fmt.vid.key_frame_interval = interval;
    state.param.common_param.enable_oh264_ltr = wanted.common_param.enable_oh264_ltr;
    copy_control_settings(state);
    // Spares the library a call when nothing it knows of is different. Without an encoder the
    // short cut isn't taken, so ko_openh264_encoder_modify runs even for equal parameters.
    if (state.encoder && !changes_encoder(state.param, wanted)) {
        video_plugin_take_param(&state.param, wanted);
        return PJ_SUCCESS;
    }

    const pj_status_t status = ko_openh264_encoder_modify(state, wanted);
    if (status == PJ_EIGNORED)
        PJ_LOG(4, SENDER, "Nothing changed in actual h264 encoder params");
    else if (status)
        PJ_LOG(1, SENDER, "Failed to modify h264 encoder parameters");
    // PJ_EIGNORED goes back to the caller too, only with a quieter log line. The old parameters
    // stay in state.param, so the next call compares with them again.
    if (status)
        return status;
    video_plugin_take_param(&state.param, wanted);
    pjmedia_vid_encode_session_controller_update_fps(state.controller, video_plugin_fps(wanted.enc_fmt.vid.fps));
    // Has to follow video_plugin_take_param, because the layout is computed from state.param. With
    // the old layout, encode_begin would turn away every picture of the new size.
    return apply_picture_size(state);
}

// ---- encoding ----

/// The parameters can ask for one more key picture some time after the first.
bool is_second_key_picture(openh264_enc_data& state, const pj_timestamp& now)
{
    // With an interval of 3000, the first picture starts the clock and the first one at least 3000
    // ms later gives true, once for each opening. An interval below 1 turns this off.
    const int32_t interval = state.param.encoder_param.second_kf_interval_ms;
    if (interval < 1 || state.has_second_key_picture)
        return false;
    // A timestamp of 0 stands for a clock that hasn't started.
    if (state.first_picture.u64 == 0)
        state.first_picture = now;
    state.has_second_key_picture = pj_elapsed_msec(&state.first_picture, &now) >= static_cast<uint32_t>(interval);
    return state.has_second_key_picture;
}

/// Copies the next payload into the caller's frame, with what is known about its picture.
pj_status_t hand_out_payload(openh264_enc_data& state, size_t capacity, pjmedia_frame* out, bool* has_more)
{
    // coded.position is how far the packetizer has come, and coded.size above 0 means that
    // payloads are waiting. If the position of a 3000 byte picture moves to 1200, 2400 and 3000,
    // the first two calls report more and the third sets the size to 0.
    openh264_coded_picture& coded = state.coded;
    uint8_t* payload = nullptr;
    size_t size = 0;
    pj_status_t status =
        pjmedia_h26x_packetize(state.packetizer, coded.data, coded.size, &coded.position, &payload, &size);
    if (status) {
        // Both the capacity that was passed and the one in the frame have to be large enough, as
        // the copy below takes the whole payload.
        PJ_LOG(1, SENDER, "encode_more: pjmedia_h26x_packetize error: %d", status);
    } else if (size > std::min(capacity, out->capacity)) {
        PJ_LOG(4, SENDER, "encode_more: Codec frame is too short, payload_len %zu, frame_size %u", size,
               static_cast<unsigned>(capacity));
        status = PJMEDIA_CODEC_EFRMTOOSHORT;
    }
    if (status || coded.position == coded.size)
        coded.size = 0;  // without one payload the others are of no use
    *has_more = coded.size > 0;
    if (status)
        return status;

    // The frame in coded is used again for each payload: only buffer and size change, so its other
    // fields are the same for the whole picture.
    pjmedia_frame& picture = coded.frame;
    picture.buf = payload;
    picture.size = size;
    pjmedia_frame_buf_copy(out, &picture);
    video_plugin_copy_picture_fields(out, picture);
    return PJ_SUCCESS;
}

pj_status_t encode_begin(pjmedia_vid_codec* codec, const vpx_encode_opt* options, const pjmedia_frame* picture,
                         size_t capacity, pjmedia_frame* out, bool* has_more)
{
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *has_more = false;
    if (!state.is_open)
        return PJ_EBUG;
    // An empty picture isn't an error. It returns before the buffer is reset, so payloads of the
    // last picture can still be fetched.
    if (picture->size == 0)
        return PJMEDIA_CODEC_ENOOUTPUT;
    state.coded.size = state.coded.position = 0;  // the caller may have given up the last picture
    if (!state.encoder)
        return PJMEDIA_CODEC_EENCCREATE;
    const pjmedia_video_apply_fmt_param& layout = state.layout;
    // The size has to match exactly, since the planes are found by the offsets of the layout. A
    // picture of 640x360 without padding has 640 * 360 * 3 / 2 = 345600 bytes.
    if (picture->size != layout.frame_bytes) {
        PJ_LOG(1, SENDER,
               "h264 encoder: unexpected frame size: %d, expected %d, dropping (expecting %dx%d with planes %d: bytes: "
               "[%d, %d, %d] strides: [%d %d %d])",
               static_cast<int>(picture->size), static_cast<int>(layout.frame_bytes), layout.width, layout.height, 3,
               static_cast<int>(layout.plane_bytes[0]), static_cast<int>(layout.plane_bytes[1]),
               static_cast<int>(layout.plane_bytes[2]), layout.strides[0], layout.strides[1], layout.strides[2]);
        // get_stat reads this counter under control_lock alone, so holding state.lock isn't enough
        // here.
        pj_mutex_guard control(state.control_lock);
        ++state.stat.unexpected_size_count;
        return PJMEDIA_CODEC_EFAILED;
    }

    vpx_encode_opt wanted = options ? *options : vpx_encode_opt{};
    bool wants_golden = false;
    // A need that an LTRP could also meet counts as well, so here it leads to a key picture.
    const bool is_requested =
        pjmedia_vid_encode_session_controller_need_key_frame(state.controller, &wants_golden) != 0;
    // Called for every picture and not inside the condition below, where a forced key picture
    // would skip it. The first picture is often such a one, and the clock would then start too
    // late.
    const bool is_second = is_second_key_picture(state, picture->timestamp);
    wanted.force_key_frame = wanted.force_key_frame || is_requested || is_second;
    if (const pj_status_t status = ko_openh264_encoder_encode(state, wanted, *picture)) {
        PJ_LOG(1, SENDER, "encode_begin: failed to encode");
        return status;
    }
    // The encoder may succeed without giving a picture. Returning before frame_encoded leaves the
    // request with the controller, so the next picture is asked to be a key picture again.
    if (state.coded.size == 0)
        return PJMEDIA_CODEC_ENOOUTPUT;
    pjmedia_vid_encode_session_controller_frame_encoded(state.controller);
    return hand_out_payload(state, capacity, out, has_more);
}

// Valid only after a call that set has_more. Otherwise nothing is waiting and the answer is
// PJ_EBUG, also after a payload failed, since hand_out_payload then drops the rest.
pj_status_t encode_more(pjmedia_vid_codec* codec, size_t capacity, pjmedia_frame* out, bool* has_more)
{
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *has_more = false;
    if (!state.is_open)
        return PJ_EBUG;
    if (state.coded.size == 0) {
        PJ_LOG(1, SENDER, "encode_more: rd_idx %d, enc_buf_offset %d >= buf_len %d", 0,
               static_cast<int>(state.coded.position), 0);
        return PJ_EBUG;
    }
    return hand_out_payload(state, capacity, out, has_more);
}

// ---- requests and reports, which don't wait for a picture ----

pj_status_t request_key_frame(pjmedia_vid_codec* codec, int32_t reason)
{
    // The request is only noted at the controller; the next encode_begin finds it through
    // need_key_frame. Without a controller there is nowhere to keep it, so the caller gets an
    // error.
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.control_lock);
    if (!state.controller)
        return PJ_EBUG;
    return pjmedia_vid_encode_session_controller_set_key_frame_request(state.controller, reason);
}

pj_status_t request_ltrp(pjmedia_vid_codec* codec, pjmedia_dir dir, uint8_t ltr_index, uint16_t ltr_id)
{
    openh264_enc_data& state = state_of(codec);
    if (dir != PJMEDIA_DIR_ENCODING)
        return PJ_EBUG;
    pj_mutex_guard guard(state.control_lock);
    if (!state.controller)
        return PJ_EBUG;
    // With LTR switched off the request is refused at once, so the caller can ask for a key frame
    // instead.
    if (!state.has_ltr)
        return PJMEDIA_EVID_INVCAP;
    return pjmedia_vid_encode_session_controller_set_ltrp_request(state.controller, ltr_index, ltr_id, state.logs_ltrp);
}

/// Takes what the peer asked for from the controller.
void take_ltrp_request(pjmedia_vid_codec* codec, bool* is_pending, uint8_t* ltr_index, uint16_t* ltr_id,
                       bool* is_usable)
{
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *is_pending = *is_usable = false;
    if (!state.is_open)
        return;
    // The request is gone from the controller after this, usable or not. The index is brought into
    // range before the lookup, and a pair that the references don't have leaves is_pending true
    // and is_usable false. As the mark goes along with it, a caller that wants the mark has to
    // take that first.
    pjmedia_vid_encode_session_controller_take_ltrp_request(state.controller, is_pending, ltr_index, ltr_id);
    *ltr_index %= openh264_references::COUNT;
    *is_usable = *is_pending && state.references.has({*ltr_index, *ltr_id});
}

void take_ltrp_mark(pjmedia_vid_codec* codec, bool* is_pending, uint8_t* ltr_index, uint16_t* ltr_id)
{
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    *is_pending = false;
    if (!state.is_open)
        return;
    // Unlike a request, a mark whose picture isn't among the references is reported as not pending
    // at all.
    pjmedia_vid_encode_session_controller_take_ltrp_mark(state.controller, is_pending, ltr_index, ltr_id);
    *ltr_index %= openh264_references::COUNT;
    *is_pending = *is_pending && state.references.has({*ltr_index, *ltr_id});
}

pj_status_t get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out)
{
    openh264_enc_data& state = state_of(codec);
    if (dir != PJMEDIA_DIR_ENCODING)
        return PJ_EBUG;
    pj_mutex_guard guard(state.control_lock);
    const openh264_enc_stat& stat = state.stat;
    // Only the encoding half of the caller's structure is written. There is no check for an open
    // encoder, so the figures can still be read after closing, until the next opening clears them.
    pjmedia_vid_codec_stat& report = out->enc;
    report = {};
    std::strcpy(report.impl_name, "OpenH264");
    report.reset_count = stat.reset_count;
    // The only failures counted here are pictures of the wrong size; errors of the library show up
    // in the return value of encode_begin.
    report.failure_count = stat.unexpected_size_count;
    report.frame_count = stat.picture_count;
    report.codec_time_ms = stat.encode_ms;
    report.mean_key_qp = stat.key_qp.value();
    report.mean_p_qp = stat.p_qp.value();
    report.mean_screen_key_qp = stat.screen_key_qp.value();
    report.mean_screen_p_qp = stat.screen_p_qp.value();
    report.mean_quality_score = stat.quality_score.value();
    return PJ_SUCCESS;
}

pj_status_t reset_stat(pjmedia_vid_codec* codec)
{
    openh264_enc_data& state = state_of(codec);
    pj_mutex_guard guard(state.control_lock);
    state.stat = {};
    return PJ_SUCCESS;
}

pj_status_t get_enc_param_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_enc_param_stat* out)
{
    openh264_enc_data& state = state_of(codec);
    if (dir != PJMEDIA_DIR_ENCODING)
        return PJ_EBUG;
    pj_mutex_guard guard(state.control_lock);
    *out = {};
    // Taken from total_stat, so the mean covers the time since opening and reset_stat doesn't
    // disturb it.
    const openh264_enc_stat& stat = state.total_stat;
    // Avoids dividing by zero: before the first picture the mean stays 0. The fraction is dropped,
    // so 1000 ms over 300 pictures give 3.
    if (stat.picture_count > 0)
        out->mean_codec_time_ms = static_cast<uint32_t>(stat.encode_ms / stat.picture_count);
    out->key_frame_interval = state.key_frame_interval;
    return PJ_SUCCESS;
}

/// The library treats all parts of a picture alike, so a region has no effect.
pj_status_t set_roi(pjmedia_vid_codec*, const pjmedia_vid_codec_param*, const vpx_roi_region*, uint32_t count)
{
    // One region or none is accepted and ignored; more are an error.
    return count > 1 ? PJ_EINVAL : PJ_SUCCESS;
}

// Opening and closing reach begin and end through LIFE. The entries that start with video_plugin_
// know nothing of H.264 by themselves and rely on the state that alloc_codec made.
constexpr pjmedia_vid_codec_op CODEC_OP = {
    .init = video_plugin_init,
    .open = video_plugin_open<LIFE>,
    .close = video_plugin_close<LIFE>,
    .modify = modify_encoder,
    .get_param = video_plugin_get_param,
    .encode_begin = encode_begin,
    .encode_more = encode_more,
    .get_stat = get_stat,
    .get_enc_param_stat = get_enc_param_stat,
    .request_key_frame = request_key_frame,
    .get_frame_info = pjmedia_vid_codec_get_frame_info,
    .request_ltrp = request_ltrp,
    .set_roi = set_roi,
    .take_ltrp_request = take_ltrp_request,
    .reset_stat = reset_stat,
    .take_ltrp_mark = take_ltrp_mark,
};

// ---- the factory ----

pj_status_t default_attr(pjmedia_vid_codec_factory*, const pjmedia_vid_codec_info* info, pjmedia_vid_codec_param* out)
{
    constexpr uint32_t BITRATE = 256'000;
    constexpr int16_t KEY_FRAME_INTERVAL = 4;  // seconds
    if (!info || info->dir != PJMEDIA_DIR_ENCODING || !out)
        return pj_invalid_arg();
    *out = {};
    out->dir = PJMEDIA_DIR_ENCODING;
    // Fills the format with 640x360 at 15/1 pictures a second. The interval and the bit rates
    // aren't among its arguments, so they are set afterwards.
    pjmedia_format_init_video(&out->enc_fmt, PJMEDIA_FORMAT_H264, 640, 360, 15, 1);
    out->enc_fmt.vid.key_frame_interval = KEY_FRAME_INTERVAL;
    out->enc_fmt.vid.avg_bps = out->enc_fmt.vid.max_bps = BITRATE;
    return PJ_SUCCESS;
}

pj_status_t alloc_codec(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info, pjmedia_vid_codec** out)
{
    // Only the direction is checked: this plug-in has no decoder to give.
    if (!info || info->dir != PJMEDIA_DIR_ENCODING || !out)
        return pj_invalid_arg();
    const video_plugin_names names = {"OpenH264", "h264 encoder lock", "h264 encoder control lock"};
    return video_plugin_alloc<openh264_enc_data>(factory, names, &CODEC_OP, out);
}

constexpr pjmedia_vid_codec_factory_op FACTORY_OP = {
    .test_alloc = video_plugin_test_alloc,
    .default_attr = default_attr,
    .enum_info = video_plugin_enum_info,
    .alloc_codec = alloc_codec,
    .dealloc_codec = video_plugin_dealloc,
};

}  // namespace

pj_status_t ko_openh264_encoder_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory)
{
    // Both objects are static because the factory points to info and has to outlive this call. A
    // second call registers the same factory again instead of making another.
    static const pjmedia_vid_codec_info info = {
        .fmt_id = PJMEDIA_FORMAT_H264,
        .pt = PJMEDIA_PT_H264,
        .encoding_name = pj_str_of("H264"),
        .encoding_desc = pj_str_of("OpenH264"),
        .dir = PJMEDIA_DIR_ENCODING,
        .codec_bits = VID_CODEC_IMPL_SW2,
    };
    static video_plugin_factory factory(&FACTORY_OP, {&info, 1});
    const pj_status_t status = video_plugin_register(&factory, mgr, pool_factory);
    if (status == PJ_SUCCESS)
        PJ_LOG(4, SENDER, "%s encoder initialized", "OpenH264");
    return status;
}
