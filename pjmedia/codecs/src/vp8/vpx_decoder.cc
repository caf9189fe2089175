/// The VP8 decoder: a video codec over the library's decoder.

#include <algorithm>
#include <atomic>
#include <span>

#include <libyuv/convert.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/errors.h>
#include <pjmedia/event.h>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

#include "vp8/ko_vpx.h"
#include "vp8/vp8_frame.h"
#include "vp8/vp8_payload.h"
#include "vp8/vpx_codec.h"

namespace {

// Turns the packets of one VP8 picture into an I420 picture and keeps the state that is needed to
// go on after losses. decode() joins the packets, reads the frame header, and then either decodes
// directly or first puts a stored reference back into the library; the result is checked against
// the sender's hash, copied out and perhaps stored as a new reference. needs_key_frame links one
// call to the next: failures set it, a decoded picture clears it, and ordinary delta pictures are
// refused while it is set. Decoding, holding references and changing settings share the codec's
// lock, while statistics use control_lock.
constexpr char SENDER[] = "vpx.c";
constexpr int MAX_SIDE = 1280;  ///< pixels
constexpr long REAL_TIME = 1;
constexpr uint32_t MAX_LTR_WIDTH = 640;  ///< pixels

// The fields about the library's state are a shadow copy, worked out from the headers of decoded
// pictures. Whatever feeds data to the library must keep them in step, or restore_reference()
// would build its reset frame for the wrong size or filter deltas.
struct vpx_dec_data : vpx_codec_data {
    vpx_dec_data() : vpx_codec_data(PJMEDIA_DIR_DECODING) {}

    vpx_codec_ctx_t decoder = {};
    // While it is set, only a key frame or a picture predicted from a stored reference gets to the
    // library.
    bool needs_key_frame = true;

    // What the library has: it tells none of it.

    uint32_t width = 0;  ///< pixels of its pictures; 0 while it has none
    uint32_t height = 0;
    // Those of the last picture that was decoded. They change from picture to picture, so they are
    // replaced only after a success.
    vp8_filter_deltas deltas = {};
    bool has_changed_probabilities = false;  ///< or may have, since the last key frame

    vpx_buffer coded;  ///< the picture that is put together
    size_t coded_size = 0;
    vpx_buffer pictures[2];  ///< filled in turn: the last one is still shown while the next one is decoded
    size_t next_picture = 0;
    ko_ltr_frame_pool* references = nullptr;  ///< none unless the parameters want them

    // Written under the lock by copy_settings() and read without it, hence atomic.
    std::atomic<bool> reads_frame_for_key = false;  ///< for get_frame_info(), which takes no lock
};

vpx_dec_data& state_of(pjmedia_vid_codec* codec)
{
    return *static_cast<vpx_dec_data*>(codec->codec_data);
}

// ---- opening and closing ----

void use_settings(vpx_dec_data& state)
{
    state.reads_frame_for_key = state.param.decoder_param.vpx_rfc_keyframe != 0 || state.param.pt_remap_mode != 0;
}

pj_status_t open_library_decoder(vpx_dec_data& state)
{
    const auto& settings = state.param.decoder_param;
    // The library has no VP9.
    const vpx_codec_iface_t* const library =
        state.param.codec_fmt_id == PJMEDIA_FORMAT_VP8 ? vpx_codec_vp8_dx() : nullptr;
    // Width and height are 0 because the size isn't known yet; the first key frame brings it.
    const vpx_codec_dec_cfg_t config = {.threads = 1, .w = 0, .h = 0};
    // For VP9 `library` is null, which vpx_codec_dec_init() refuses. That is where opening a VP9
    // decoder ends.
    if (vpx_codec_dec_init(&state.decoder, library, &config,
                           settings.enable_vpx_postproc ? VPX_CODEC_USE_POSTPROC : 0)) {
        PJ_LOG(1, SENDER, "vpx_codec_open failed: %s", vpx_codec_error(&state.decoder));
        return PJ_ENOMEM;
    }
    vp8_postproc_cfg_t postprocessing = {settings.vpx_pp_flags, settings.vpx_pp_deblocking_level, 0};
    // A failure here is only logged: pictures can still be decoded, though without the wanted
    // postprocessing settings.
    if (settings.enable_vpx_postproc && vpx_codec_control(&state.decoder, VP8_SET_POSTPROC, &postprocessing))
        PJ_LOG(1, SENDER, "vpx_codec_control `%s` failed : %s", "VP8_SET_POSTPROC", vpx_codec_error(&state.decoder));
    return PJ_SUCCESS;
}

// Keeps the parameters first, as the steps after it read state.param and take memory from
// buffer_pool. VP9 passes the format check and fails at the library.
pj_status_t begin(vpx_dec_data& state, pjmedia_vid_codec_param* param)
{
    constexpr uint32_t RING_SIZE = 1, HOLD_SIZE = 6;
    if (const pj_status_t status = video_plugin_keep_param(state, "vpx_frame_buffer", *param))
        return status;
    if (param->codec_fmt_id != PJMEDIA_FORMAT_VP8 && param->codec_fmt_id != PJMEDIA_FORMAT_VP9) {
        PJ_LOG(1, SENDER, "ko_vpx_encoder_open unsupported format id: %X", param->codec_fmt_id);
        return PJ_EINVAL;
    }
    if (const pj_status_t status = open_library_decoder(state))
        return status;
    const auto& common = state.param.common_param;
    if (common.enable_ltr_pool)
        if (const pj_status_t status = ko_ltr_frame_pool_create(state.buffer_pool, RING_SIZE, HOLD_SIZE,
                                                                common.enable_ltrp_logs, &state.references))
            return status;
    use_settings(state);
    vpx_clear_stats(state);
    return PJ_SUCCESS;
}

void end(vpx_dec_data& state)
{
    // The context is cleared after it is destroyed, so that no later call finds the old pointers
    // in it.
    vpx_codec_destroy(&state.decoder);
    state.decoder = {};
    // Only the pointers are dropped. The blocks came from buffer_pool and aren't freed one by one;
    // the reference pool below was made from it as well.
    state.coded = state.pictures[0] = state.pictures[1] = {};
    state.references = nullptr;
    state.width = state.height = 0;
    // A decoder that is opened again has no earlier picture, so it must wait for a key frame like
    // a new one.
    state.needs_key_frame = true;
}

constexpr video_plugin_life<vpx_dec_data> LIFE = {
    .dir = PJMEDIA_DIR_DECODING,
    .open = begin,
    .close = end,
    .sender = SENDER,
    .is_open_line = "ko_vpx_encoder_open codec already opened",
    .is_closed_line = "ko_vpx_codec_close VP8 codec already closed",
    .closed_line = "ko_vpx_codec_close VP8 success",
};

pj_status_t copy_settings(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param)
{
    vpx_dec_data& state = state_of(codec);
    // Waits until a picture that is being decoded is done, since decoding reads the same settings.
    pj_mutex_guard guard(state.lock);
    const pj_status_t status = video_plugin_copy_settings(codec, param);
    use_settings(state);
    return status;
}

// ---- decoding ----

/// Puts the coded data of the picture's packets together.
pj_status_t join_packets(vpx_dec_data& state, std::span<const pjmedia_frame> packets)
{
    const auto data_of = [](const pjmedia_frame& packet) {
        // The offset skips the payload header in front of the coded data. A negative offset counts
        // as 0, and a packet whose offset reaches its size adds nothing: 1000 bytes with offset 10
        // give 990, with offset 1000 none.
        const size_t offset = static_cast<size_t>(std::max(packet.codec_info.payload_offset, 0));
        const auto* const payload = static_cast<const uint8_t*>(packet.buf);
        return offset < packet.size ? std::span(payload + offset, packet.size - offset) : std::span<const uint8_t>();
    };
    // The sizes are added up before anything is copied, because vpx_buffer_reserve() may switch to
    // a new block without taking the content along.
    size_t size = 0;
    for (const pjmedia_frame& packet : packets)
        size += data_of(packet).size();
    if (const pj_status_t status = vpx_buffer_reserve(state.buffer_pool, &state.coded, size)) {
        PJ_LOG(3, SENDER, "ko_vpx_codec_decode: required dec input buffer exceeds cap: potential pkg drop");
        return status;
    }
    // Packets are joined in the order in which they were passed; nothing here sorts them or looks
    // for gaps.
    uint8_t* end = state.coded.data;
    for (const pjmedia_frame& packet : packets)
        end = std::ranges::copy(data_of(packet), end).out;
    state.coded_size = size;
    return PJ_SUCCESS;
}

vpx_codec_err_t decode_data(vpx_dec_data& state, std::span<const uint8_t> data)
{
    return vpx_codec_decode(&state.decoder, data.data(), static_cast<unsigned>(data.size()), nullptr, REAL_TIME);
}

/// The picture that the library shows now, or none.
const vpx_image_t* take_picture(vpx_dec_data& state)
{
    // A null iterator starts from the first picture that the last decode call made available.
    vpx_codec_iter_t iterator = nullptr;
    return vpx_codec_get_frame(&state.decoder, &iterator);
}

/// Makes the library predict the next picture from the reference.
pj_status_t restore_reference(vpx_dec_data& state, uint8_t ltr_index, const vp8_frame_header& header)
{
    // Finds the stored picture, brings the library's probabilities back to their defaults if they
    // may have moved, and puts the picture in the place of the last one. Nothing is decoded for
    // display here; decode_from_reference() goes on with the real data. An unknown index is passed
    // on as the pool's error, so that the caller can tell a missing reference from other failures.
    ltr_frame* reference = nullptr;
    if (const pj_status_t status = ko_ltr_frame_pool_find(state.references, ltr_index, &reference))
        return status;
    // The library's pictures all have the size of its last key frame, so a reference of another
    // size can't take their place. This also stops here after a failed key frame, when width and
    // height are 0, before a reset frame could be built from them.
    if (!ko_vpx_has_size(*reference, state.width, state.height)) {
        PJ_LOG(2, SENDER, "DEC_LTR_FAIL: LTR %uw x %uh vs. Current %uw x %uh. LTR_index: %u", reference->width,
               reference->height, state.width, state.height, ltr_index);
        return PJ_ENOTSUP;
    }
    // VP8 carries changed probabilities over to later pictures. If none changed since the last key
    // frame, they still are the defaults and the reset frame can be spared. Otherwise a picture
    // that relies on the earlier segment map is refused, since the reset, being a key frame, would
    // lose that map.
    if (state.has_changed_probabilities) {
        // The sender begins from the first probabilities, which only a key frame brings back.
        if (header.needs_earlier_segments)
            return PJ_ENOTSUP;
        // The reset frame is built with the current size and filter deltas, so that only the
        // probabilities differ afterwards.
        if (decode_data(state, vp8_make_reset_frame(state.width, state.height, state.deltas)))
            return PJMEDIA_CODEC_EFAILED;
        // Fetched and dropped, so that show_picture() can't hand out the reset frame as a real
        // picture.
        take_picture(state);
        state.has_changed_probabilities = false;
    }
    // Must come after the reset, because a key frame replaces the library's reference pictures and
    // would overwrite this one.
    return ko_vpx_set_last(&state.decoder, *reference) ? PJMEDIA_CODEC_EFAILED : PJ_SUCCESS;
}

// Asked for key frames only, as others carry no size. The lower limit is 2 because copy_picture()
// rounds sides down to even, and 1 would become 0. The upper limit looks at the even size too:
// 1281 counts as 1280 and passes, 1282 doesn't.
bool is_right_size(const vp8_frame_header& header)
{
    if (header.width < 2 || header.height < 2) {
        PJ_LOG(2, SENDER, "invalid resolution");
        return false;
    }
    if ((header.width & ~1) > MAX_SIDE || (header.height & ~1) > MAX_SIDE) {
        PJ_LOG(2, SENDER, "Decoded video size too big, max resolution is %d x %d", MAX_SIDE, MAX_SIDE);
        return false;
    }
    return true;
}

/// Decodes what lies in the buffer. Afterwards the library has a picture, which isn't always shown.
pj_status_t decode_coded(vpx_dec_data& state, const vp8_frame_header& header, const vp8_filter_deltas& deltas)
{
    if (const vpx_codec_err_t error = decode_data(state, {state.coded.data, state.coded_size})) {
        // The error texts are read at once, as they belong to the last call on this context.
        const char* const detail = vpx_codec_error_detail(&state.decoder);
        PJ_LOG(1, SENDER, "vpx_decode_one_frame failed : %s (%s)", vpx_codec_error(&state.decoder),
               detail ? detail : "");
        state.needs_key_frame = true;
        // The library may have stopped halfway through the picture, after it had read new
        // probabilities. Assuming a change costs a reset frame at worst; assuming none could
        // decode later pictures with the wrong ones.
        state.has_changed_probabilities = true;
        // A failed key frame may or may not have changed the library's size, so it counts as
        // unknown until another one succeeds.
        if (header.is_key)
            state.width = state.height = 0;
        // Damaged data makes the caller ask for a key frame, and decode() counts it as a drop.
        // Other failures become PJMEDIA_ERROR and count as errors.
        const bool is_broken = error == VPX_CODEC_UNSUP_BITSTREAM || error == VPX_CODEC_CORRUPT_FRAME;
        return is_broken ? PJMEDIA_CODEC_EKEYFRAMENEEDED : PJMEDIA_ERROR;
    }
    state.needs_key_frame = false;
    state.deltas = deltas;
    // The order matters: a key frame first clears the flag, as it starts from the default
    // probabilities, and then the line after this block sets it again if the same frame changes
    // them.
    if (header.is_key) {
        state.width = header.width;
        state.height = header.height;
        state.has_changed_probabilities = false;
    }
    state.has_changed_probabilities = state.has_changed_probabilities || header.changes_probabilities;
    return PJ_SUCCESS;
}

/// Copies the library's picture, whose sides become even.
pj_status_t copy_picture(pjmedia_vid_codec* codec, const vpx_image_t& image, pjmedia_frame* out)
{
    vpx_dec_data& state = state_of(codec);
    // Uses the display size, not the possibly larger size of the library's planes: 641 x 361 is
    // handed out as 640 x 360.
    const uint32_t width = image.d_w & ~1u, height = image.d_h & ~1u;
    pjmedia_video_apply_fmt_param layout;
    if (const pj_status_t status = video_plugin_layout(width, height, &layout))
        return status;
    // The caller gets a pointer into this buffer, not a copy of its own. It holds until the
    // picture after the next one is copied. The index moves on only once there is room, so a
    // failure doesn't use up a turn.
    vpx_buffer& picture = state.pictures[state.next_picture];
    if (const pj_status_t status = vpx_buffer_reserve(state.buffer_pool, &picture, layout.frame_bytes))
        return status;
    state.next_picture = 1 - state.next_picture;

    // The three planes lie one behind the other in a single block; their offsets come from the
    // layout, which may have other strides than the library's image.
    uint8_t* const y = picture.data;
    uint8_t* const u = y + layout.plane_bytes[0];
    uint8_t* const v = u + layout.plane_bytes[1];
    const auto stride = [&](int plane) { return static_cast<int>(layout.strides[plane]); };
    libyuv::I420Copy(image.planes[0], image.stride[0], image.planes[1], image.stride[1], image.planes[2],
                     image.stride[2], y, stride(0), u, stride(1), v, stride(2), static_cast<int>(width),
                     static_cast<int>(height));
    out->type = PJMEDIA_FRAME_VIDEO;
    out->buf = y;
    out->size = layout.frame_bytes;
    // The capacity can be larger than the size, as the buffer keeps the room of earlier, larger
    // pictures.
    out->capacity = picture.capacity;
    out->width = static_cast<uint16_t>(width);
    out->height = static_cast<uint16_t>(height);

    pjmedia_video_format_detail& format = state.param.dec_fmt.vid;
    // The size last announced is kept in the parameters, so the event goes out only when a picture
    // differs from it.
    if (format.width == width && format.height == height)
        return PJ_SUCCESS;
    PJ_LOG(
        4, SENDER,
        "Decoded video format changed: %d x %d -> %d x %d. Raw vpx output: resolution %d x %d, display resolution %d "
        "x %d, strides: [Y: %d, U: %d, V: %d]",
        format.width, format.height, width, height, image.w, image.h, image.d_w, image.d_h, image.stride[0],
        image.stride[1], image.stride[2]);
    // Stored before publishing, because the event is made from state.param.
    format.width = width;
    format.height = height;
    video_plugin_publish_format(codec, state.param, &out->timestamp);
    return PJ_SUCCESS;
}

/// The stream wants to know when nothing is left of what was before.
void publish_refresh(pjmedia_vid_codec* codec, const pj_timestamp& timestamp)
{
    // The library reports one bit for each of its references: 1 for the last, 2 for the golden and
    // 4 for the altref picture. Together they give 7, so a picture that refreshed only last and
    // golden, 3, publishes nothing.
    constexpr int ALL = 7;
    int refreshed = 0;
    if (vpx_codec_control(&state_of(codec).decoder, VP8D_GET_LAST_REF_UPDATES, &refreshed) || refreshed != ALL)
        return;
    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_REFERENCES_REFRESHED, &timestamp, codec);
    pjmedia_event_publish(nullptr, codec, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

/// Keeps the picture that was just decoded, for the pictures that the sender will predict from it.
bool save_reference(vpx_dec_data& state, const pjmedia_frame& packet)
{
    // The result goes to the caller as ltr_info_valid, so it may be true only when the picture
    // really is in the pool. Every way out before the end therefore returns false.
    if (!state.references || state.width > MAX_LTR_WIDTH || !ko_vpx_is_storable(state.width, state.height))
        return false;
    // Such a sender goes back to the probabilities of that time.
    if (!state.param.common_param.use_default_frame_context_for_ltrp && state.has_changed_probabilities)
        return false;
    ltr_frame* slot = nullptr;
    pj_status_t status = ko_ltr_frame_pool_get_slot(state.references, packet.ltr_index, &slot);
    // Copies from the library's own reference, not from the picture handed out, whose sides were
    // made even and which postprocessing may have altered.
    if (!status && ko_vpx_copy_last(&state.decoder, state.width, state.height, slot))
        status = PJMEDIA_CODEC_EFAILED;
    if (status) {
        PJ_LOG(2, SENDER, "Decoder could not save LTR due to error %d", status);
        return false;
    }
    slot->rtp_seq = packet.rtp_seq;
    return true;
}

/// Hands out the picture that the library has now.
pj_status_t show_picture(pjmedia_vid_codec* codec, const pjmedia_frame& packet, pjmedia_frame* out)
{
    vpx_dec_data& state = state_of(codec);
    const vpx_image_t* const image = take_picture(state);
    // A picture may be decoded without being meant for display. That is a success, and `out` stays
    // without a buffer.
    if (!image)
        return PJ_SUCCESS;
    // Postprocessing makes another picture of it than the sender knows.
    const bool has_hash = packet.frame_hash_valid && !state.param.decoder_param.enable_vpx_postproc;
    // Checked before the picture is copied or stored, so one that differs from the sender's
    // neither reaches the caller nor becomes a reference for later ones.
    if (has_hash && ko_vpx_frame_hash(*image) != packet.frame_hash) {
        PJ_LOG(1, SENDER, "vpx_decode_one_frame failed : crc mismatch");
        return PJMEDIA_CODEC_EHASHMISMATCH;
    }
    if (const pj_status_t status = copy_picture(codec, *image, out))
        return status;
    publish_refresh(codec, out->timestamp);
    out->ltr_info_valid = packet.ltr_info_valid && save_reference(state, packet);
    return PJ_SUCCESS;
}

// A stored reference can get the stream going again without a key frame: this path is taken even
// while needs_key_frame is set, and decode_coded() clears the flag on success.
pj_status_t decode_from_reference(vpx_dec_data& state, const pjmedia_frame& packet, const vp8_frame_header& header,
                                  const vp8_filter_deltas& deltas, pjmedia_frame* out)
{
    pj_status_t status = restore_reference(state, packet.ltrp_ref_index, header);
    // Tells the caller that the pool had no such reference, as opposed to one that was found but
    // couldn't be used.
    out->ltr_missing = status == PJ_ENOTFOUND;
    // Remembered now, because a failing decode_coded() sets the flag and would hide whether the
    // stream was still running before this picture.
    const bool is_first = state.needs_key_frame;
    if (!status)
        status = decode_coded(state, header, deltas);
    if (!status) {
        if (state.param.common_param.enable_ltrp_logs)
            PJ_LOG(3, SENDER, "decoded LTRP with LTRP ref index %u successfully", packet.ltrp_ref_index);
        return PJ_SUCCESS;
    }
    state.needs_key_frame = true;  // what follows is predicted from this picture
    // A stream that was waiting for a key frame anyway reports just that, which counts as a drop.
    // One that was running gets its own error, which counts as an error.
    if (is_first) {
        PJ_LOG(4, SENDER, "Ignoring LTRP with ref index %u since we need key frame", packet.ltrp_ref_index);
        return PJMEDIA_CODEC_EKEYFRAMENEEDED;
    }
    PJ_LOG(3, SENDER, "Decode LTRP frame with LTRP ref index %u from LTR pool failed with error %d",
           packet.ltrp_ref_index, status);
    return PJMEDIA_CODEC_EFAILEDLTRP;
}

// Reads the header before the library sees any data, so pictures that can't be decoded now are
// turned away without disturbing its state.
pj_status_t decode_picture(pjmedia_vid_codec* codec, const pjmedia_frame& packet, pjmedia_frame* out)
{
    vpx_dec_data& state = state_of(codec);
    vp8_frame_header header;
    // The reader changes this copy. The stored deltas are replaced only when the library has
    // decoded the picture as well.
    vp8_filter_deltas deltas = state.deltas;
    if (!vp8_read_frame_header({state.coded.data, state.coded_size}, &deltas, &header)) {
        state.needs_key_frame = true;
        return PJMEDIA_CODEC_EKEYFRAMENEEDED;
    }
    if (header.is_key)
        out->bit_info |= PJMEDIA_VIDEO_FRAME_KEY;
    // Before the library makes room for it.
    if (header.is_key && !is_right_size(header)) {
        state.needs_key_frame = true;
        return PJ_ENOTSUP;
    }
    // Key frames need no reference, even when they are marked as predicted from one, and take the
    // ordinary path. So do marked pictures when there is no pool; these are then treated like any
    // delta picture.
    if (packet.is_ltrp && !header.is_key && state.references) {
        if (const pj_status_t status = decode_from_reference(state, packet, header, deltas, out))
            return status;
    } else if (state.needs_key_frame && !header.is_key) {
        return PJMEDIA_CODEC_EKEYFRAMENEEDED;
    } else if (const pj_status_t status = decode_coded(state, header, deltas)) {
        return status;
    }
    return show_picture(codec, packet, out);
}

/// What the packets tell about the picture.
void fill_picture_fields(std::span<const pjmedia_frame> packets, pjmedia_frame* out)
{
    // Needs at least one packet; decode() has dealt with an empty list before.
    const pjmedia_frame& first = packets[0];
    *out = {};
    out->format_id = PJMEDIA_FORMAT_I420;
    out->timestamp = first.timestamp;
    // Flags may be set on just one of the packets, so they are combined. The other fields are
    // taken from the first packet.
    for (const pjmedia_frame& packet : packets)
        out->bit_info |= packet.bit_info;
    out->frame_hash_valid = first.frame_hash_valid;
    out->frame_hash = first.frame_hash;
    out->ltr_index = first.ltr_index;
    out->ltr_rtp_id = first.rtp_seq;
    out->is_ltrp = first.is_ltrp;
    out->has_ext_value8 = first.has_ext_value8;
    out->ext_value8 = first.ext_value8;
    out->has_ext_value16 = first.has_ext_value16;
    out->ext_value16 = first.ext_value16;
}

void log_stat(vpx_dec_data& state)
{
    vpx_stat stat;
    // A result of 0 means that the interval isn't over, so the divisions below have a divisor. 75
    // pictures in 5000 ms give 75 * 1000 / 5000 = 15 per second; 312,500 bytes give 312,500 * 8 /
    // 5000 = 500 kbps, as bits per millisecond are kilobits per second.
    if (const uint32_t elapsed = vpx_take_logged_stat(state, &stat))
        PJ_LOG(4, SENDER,
               "Video decode %s stats (%dms) FPS: %d, frame count %d, error count: %d, bitrate: %.2fkbps, avg. decode "
               "time: %ums",
               "VP8", elapsed, stat.frame_count * 1000 / elapsed, stat.frame_count, stat.error_count,
               static_cast<double>(stat.byte_count) * 8 / elapsed,
               stat.frame_count > 0 ? static_cast<uint32_t>(stat.codec_ms / stat.frame_count) : 0);
}

pj_status_t flush(vpx_dec_data& state)
{
    // No data with size 0 is the library's signal to flush. What comes out is fetched and dropped,
    // and `out` isn't written.
    if (vpx_codec_decode(&state.decoder, nullptr, 0, nullptr, REAL_TIME))
        return PJMEDIA_ERROR;
    take_picture(state);
    return PJ_SUCCESS;
}

pj_status_t decode(pjmedia_vid_codec* codec, size_t count, const pjmedia_frame* packets, size_t, pjmedia_frame* out)
{
    if (!out || (count > 0 && !packets))
        return pj_invalid_arg();
    vpx_dec_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    if (!state.is_open)
        return PJ_EUNKNOWN;
    if (count == 0)
        return flush(state);

    // The measured time covers joining, decoding, hashing and copying, not the wait for the lock.
    const pj_timestamp start = pj_now();
    // Comes first, so that `out` describes the picture even when decoding fails, and holds no
    // buffer left over from an earlier call.
    fill_picture_fields({packets, count}, out);
    pj_status_t status = join_packets(state, {packets, count});
    // Packets without coded data are no error: the call succeeds without a buffer, and neither the
    // statistics nor needs_key_frame change.
    if (status == PJ_SUCCESS && state.coded_size == 0) {
        PJ_LOG(1, SENDER, "input_frame_len == 0");
        return PJ_SUCCESS;
    }
    if (status == PJ_SUCCESS)
        status = decode_picture(codec, packets[0], out);
    if (status) {
        // A picture refused for want of a key frame counts as dropped; any other failure counts as
        // an error. One picture adds to just one of the two.
        const bool is_dropped = status == PJMEDIA_CODEC_EKEYFRAMENEEDED;
        vpx_count(state, {.drop_count = is_dropped, .error_count = !is_dropped});
        return status;
    }
    const pj_timestamp end = pj_now();
    vpx_count(state,
              {.frame_count = 1, .byte_count = state.coded_size, .codec_ms = pj_elapsed_msec_double(&start, &end)});
    log_stat(state);
    return PJ_SUCCESS;
}

// ---- requests ----

pj_status_t get_frame_info(pjmedia_vid_codec* codec, uint32_t pt, const void* payload, size_t size,
                           pjmedia_vid_codec_frame_info* out)
{
    // Reads only the passed payload and the atomic flag, so it can run while another thread
    // decodes.
    if (!codec || !out || !payload || (pt != PJMEDIA_PT_VP8 && pt != PJMEDIA_PT_VP9))
        return pj_invalid_arg();
    return vp8_read_descriptor({static_cast<const uint8_t*>(payload), size}, state_of(codec).reads_frame_for_key, out);
}

pj_status_t hold_ltr_frame(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t* ltr_id)
{
    constexpr uint32_t MAX_EXCESS = 16;  // pixels
    if (!ltr_id)
        return pj_invalid_arg();
    vpx_dec_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    if (!state.references)
        return PJ_EIGNORED;
    uint32_t width = 0;
    // The picture is held before its width is known, so it stays held even if the answer below is
    // PJ_ETOOSMALL, and ltr_id is filled in as well.
    if (const pj_status_t status = ko_ltr_frame_pool_hold(
            state.references, ltr_index, state.param.decoder_param.max_ltr_validity_ms, &width, ltr_id))
        return status;
    // Compares the stored width with that of the current pictures: at 640, widths from 640 to 656
    // are accepted, while 320 or 672 are not.
    return width >= state.width && width <= state.width + MAX_EXCESS ? PJ_SUCCESS : PJ_ETOOSMALL;
}

// Names only what a decoder can do; the operations for encoding are left unset.
constexpr pjmedia_vid_codec_op CODEC_OP = {
    .init = video_plugin_init,
    .open = video_plugin_open<LIFE>,
    .close = video_plugin_close<LIFE>,
    .get_param = video_plugin_get_param,
    .decode = decode,
    .get_stat = vpx_get_stat,
    .get_stat_for_format = vpx_get_stat_for_format,
    .get_enc_param_stat = vpx_get_enc_param_stat,
    .get_frame_info = get_frame_info,
    .hold_ltr_frame = hold_ltr_frame,
    .copy_settings = copy_settings,
    .reset_stat = vpx_reset_stat,
};

}  // namespace

pj_status_t vpx_alloc_decoder(pjmedia_vid_codec_factory* factory, const char* pool_name, pjmedia_vid_codec** out)
{
    // The second name is for the lock held during decoding, the third for the one around the
    // statistics.
    const video_plugin_names names = {pool_name, "vpx-decode-lock", "vpx-decode-control-lock"};
    return video_plugin_alloc<vpx_dec_data>(factory, names, &CODEC_OP, out);
}
