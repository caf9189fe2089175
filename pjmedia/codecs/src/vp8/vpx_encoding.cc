/// Encodes pictures with the library's VP8 encoder.

#include "vp8/vpx_encoder.h"

#include <algorithm>

#include <libyuv/compare.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <vpx/vp8cx.h>

#include "vp8/ko_vpx.h"
#include "vp8/vp8_frame.h"

namespace {

constexpr char SENDER[] = "vpx.c";
// Indexes run from 0 to 127: after 127, (127 + 1) & 0x7F gives 0 and the oldest slots are used
// again.
constexpr uint8_t LTR_INDEX_MASK = 0x7F;

}  // namespace

// The text comes from the encoder's context, so this has to follow the failed call before another
// one replaces it.
void vpx_log_control(vpx_enc_data& state, const char* name, vpx_codec_err_t error)
{
    if (error)
        PJ_LOG(1, SENDER, "vpx_codec_control `%s` failed : %s", name, vpx_codec_error(&state.encoder));
}

void vpx_choose_quality_map(vpx_enc_data& state, int offset)
{
    // A region counts only while the parameters call for it; otherwise it is passed on as null, as
    // if none had been set.
    const vpx_roi_region* const region = state.has_region && vpx_has_roi_quality(state.param) ? &state.region : nullptr;
    // With nothing wanted and no map in place there is nothing to do. When a map is in place the
    // call below still runs with null and 0, which replaces the one from before.
    if (!region && offset == 0 && !state.has_quality_map)
        return;
    vpx_log_control(state, "VP8E_SET_ROI_MAP", vpx_apply_quality_map(&state.encoder, state.param, region, offset));
    state.has_quality_map = region || offset != 0;
}

pj_status_t vpx_find_reference(vpx_enc_data& state, uint8_t ltr_index, uint16_t ltr_id, const ltr_frame** out)
{
    // Without a pool each request for a reference ends here, and vpx_encode makes a key frame
    // instead.
    if (!state.references)
        return PJ_ENOTFOUND;
    ltr_frame* found = nullptr;
    if (const pj_status_t status = ko_ltr_frame_pool_find(state.references, ltr_index, &found))
        return status;
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    // The size is compared before the id, so a slot that fails on both counts gives PJ_ENOTSUP.
    // vpx_encode tells the two apart: this one also sets `pause_all_ltrp`.
    if (!ko_vpx_has_size(*found, format.width, format.height)) {
        PJ_LOG(4, SENDER, "ENC_LTR_SIZE_MISMATCH: LTR size %uw x %uh vs. Current %uw x %uh. LTR_index: %u",
               found->width, found->height, format.width, format.height, ltr_index);
        return PJ_ENOTSUP;
    }
    *out = found;
    // `*out` is set even with PJ_ETIMEDOUT, so the caller must go by the status. If slot 5 was
    // filled for id 1000 and, 128 saves later, for id 2000, a request for 5 with 1000 ends as
    // PJ_ETIMEDOUT.
    return found->rtp_seq == ltr_id ? PJ_SUCCESS : PJ_ETIMEDOUT;  // the index has come round
}

namespace {

// ---- long-term references ----

/// Keeps the picture that was just encoded.
bool save_reference(vpx_enc_data& state, uint16_t ltr_id)
{
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    if (!state.references || !ko_vpx_is_storable(format.width, format.height))
        return false;
    const uint8_t ltr_index = (state.ltr_index + 1) & LTR_INDEX_MASK;
    ltr_frame* slot = nullptr;
    // The copy is tried only once there is a slot. On failure `ltr_index` stays where it was, so
    // the next save tries the same index again.
    if (ko_ltr_frame_pool_get_slot(state.references, ltr_index, &slot) ||
        ko_vpx_copy_last(&state.encoder, format.width, format.height, slot))
        return false;
    slot->rtp_seq = ltr_id;
    state.ltr_index = ltr_index;
    return true;
}

/// Puts the reference where the library looks for the last picture.
void begin_ltrp(vpx_enc_data& state, const ltr_frame& reference)
{
    const pjmedia_video_format_detail& format = state.param.enc_fmt.vid;
    // The library's own last picture must be put aside before the next line overwrites it;
    // end_ltrp needs it if no picture comes out.
    ko_vpx_copy_last(&state.encoder, format.width, format.height, &state.spare);
    ko_vpx_set_last(&state.encoder, reference);
    // Also with an offset of 0: whoever lost pictures may have lost the map as well.
    vpx_choose_quality_map(state, state.param.encoder_param.ltrp_qp_offset);
}

void end_ltrp(vpx_enc_data& state, bool came_out)
{
    if (!came_out)  // the receivers' last picture is still the one from before
        ko_vpx_set_last(&state.encoder, state.spare);
    // Takes the offset of begin_ltrp back, so that the next picture has the map of the region
    // alone, or none.
    vpx_choose_quality_map(state, 0);
}

// ---- encoding ----

/// What the picture refers to and updates.
vpx_enc_frame_flags_t choose_flags(vpx_enc_data& state, const vpx_encode_opt& options)
{
    // Prediction from golden and altref is forbidden and both are refreshed. As the last picture
    // is updated by default, all three then hold this picture, and later ones can't reach back
    // past it.
    constexpr vpx_enc_frame_flags_t FROM_LAST_TO_ALL =
        VP8_EFLAG_NO_REF_GF | VP8_EFLAG_NO_REF_ARF | VP8_EFLAG_FORCE_GF | VP8_EFLAG_FORCE_ARF;
    // A decoder that goes back to a reference must know the probabilities without what it lost.
    vpx_enc_frame_flags_t flags = state.references ? VP8_EFLAG_NO_UPD_ENTROPY : 0;
    const bool refreshes_all = options.force_key_frame || options.use_ltr || options.refresh_golden;
    // A key frame comes first: it refers to nothing and renews every reference by itself, so it
    // needs no further flags.
    if (options.force_key_frame)
        flags |= VPX_EFLAG_FORCE_KF;
    else if (refreshes_all)
        flags |= FROM_LAST_TO_ALL;
    if (refreshes_all)
        state.pattern_position = 0;  // who gets only the lowest layer needs such a picture too

    vp8_descriptor& descriptor = state.coded.descriptor;
    const vpx_layer_pattern& pattern = *state.pattern;
    // With a single layer the function ends below, and the flags of the pattern are not used
    // either.
    descriptor.has_layers = pattern.layer_count > 1;
    if (!descriptor.has_layers)
        return flags;
    // Layers and flags are each taken modulo their own length, so the two lists may differ. With 4
    // layers and 8 flags, position 5 takes layer 1 and flags 5.
    descriptor.layer = pattern.layers[state.pattern_position % pattern.layers.size()];
    // The library applies the layer to the next picture it encodes, so this has to come before
    // vpx_codec_encode.
    vpx_log_control(state, "VP8E_SET_TEMPORAL_LAYER_ID",
                    vpx_codec_control(&state.encoder, VP8E_SET_TEMPORAL_LAYER_ID, static_cast<int>(descriptor.layer)));
    // A picture that refreshes everything goes without the flags of the pattern, which may
    // restrict the references it is meant to renew.
    return refreshes_all ? flags : flags | pattern.flags[state.pattern_position % pattern.flags.size()];
}

// Nothing is copied: the image points into `picture.buf`, which must stay in place until the
// encoding and the measuring are done.
vpx_image_t image_of(const vpx_enc_data& state, const pjmedia_frame& picture)
{
    const pjmedia_video_apply_fmt_param& layout = state.layout;
    vpx_image_t image;
    auto* plane = static_cast<uint8_t*>(picture.buf);
    vpx_img_wrap(&image, VPX_IMG_FMT_I420, layout.width, layout.height, 1, plane);
    // The wrapping assumes its own strides, so those of the layout replace them. The planes follow
    // one another: at 640 x 480 without padding they begin at 0, 307200 and 384000.
    for (int i = 0; i < 3; ++i) {
        image.planes[i] = plane;
        image.stride[i] = static_cast<int>(layout.strides[i]);
        plane += layout.plane_bytes[i];
    }
    return image;
}

/// Copies the coded picture; there is none when the library left it out.
pj_status_t take_coded(vpx_enc_data& state)
{
    vpx_coded_picture& coded = state.coded;
    vpx_codec_iter_t iterator = nullptr;
    while (const vpx_codec_cx_pkt_t* const packet = vpx_codec_get_cx_data(&state.encoder, &iterator)) {
        if (packet->kind != VPX_CODEC_CX_FRAME_PKT)
            continue;
        const size_t size = packet->data.frame.sz;
        // On failure `coded.size` stays 0, so the picture counts as not come out, and vpx_encode
        // asks for a key frame next.
        if (const pj_status_t status = vpx_buffer_reserve(state.buffer_pool, &coded.buffer, size)) {
            PJ_LOG(1, SENDER, "vpx_codec required enc output buffer size exceeds cap: packet dropped");
            return status;
        }
        // The packet belongs to the library and may be overwritten by its next picture, while the
        // payloads are handed out later.
        std::copy_n(static_cast<const uint8_t*>(packet->data.frame.buf), size, coded.buffer.data);
        coded.size = size;
        if (packet->data.frame.flags & VPX_FRAME_IS_KEY)
            coded.frame.bit_info |= PJMEDIA_VIDEO_FRAME_KEY;
        if (packet->data.frame.flags & VPX_FRAME_IS_DROPPABLE)
            coded.frame.bit_info |= PJMEDIA_VIDEO_FRAME_DROPPABLE;
    }
    // Success with a size of 0 means that there was no frame packet; vpx_encode turns that into
    // PJMEDIA_CODEC_ENOOUTPUT.
    return PJ_SUCCESS;
}

/// What the parameters call for in quality and checksum, from the picture that decoders will see.
void measure(vpx_enc_data& state, const vpx_encode_opt& options, const vpx_image_t& source)
{
    const vpx_image_t* const shown =
        options.psnr || options.frame_hash ? vpx_codec_get_preview_frame(&state.encoder) : nullptr;
    if (!shown)
        return;
    pjmedia_frame& frame = state.coded.frame;
    // Without equal sizes there is no PSNR, but the checksum is still taken, as it needs the shown
    // picture alone.
    const bool has_size = shown->d_w == source.d_w && shown->d_h == source.d_h;  // the library may have made it smaller
    if (options.psnr && has_size)
        frame.enc_psnr = libyuv::CalcFramePsnr(shown->planes[0], shown->stride[0], source.planes[0], source.stride[0],
                                               static_cast<int>(source.d_w), static_cast<int>(source.d_h));
    // The library spares itself the last step for a picture that nothing refers to; decoders don't.
    frame.frame_hash_valid = options.frame_hash && !(frame.bit_info & PJMEDIA_VIDEO_FRAME_DROPPABLE);
    if (frame.frame_hash_valid)
        frame.frame_hash = ko_vpx_frame_hash(*shown);
}

/// Afterwards the picture is in `coded`. Nothing is there when the encoder left it out.
pj_status_t encode_picture(vpx_enc_data& state, const vpx_encode_opt& options, const pjmedia_frame& picture,
                           const ltr_frame* reference)
{
    const pjmedia_fraction& fps = state.param.enc_fmt.vid.fps;
    // In ticks of 90 kHz: 30/1 gives 3000, and 30000/1001 gives 90000 * 1001 / 30000 = 3003. A
    // rate of 0 is taken as 1, which avoids a division by zero, and 64 bits keep the product from
    // overflowing with a large `den`.
    const auto duration = static_cast<unsigned long>(90'000 * int64_t{std::max(fps.den, 1)} / std::max(fps.num, 1));
    const vpx_enc_frame_flags_t flags = choose_flags(state, options);
    const vpx_image_t image = image_of(state, picture);
    if (reference)
        begin_ltrp(state, *reference);
    const vpx_codec_err_t error =
        vpx_codec_encode(&state.encoder, &image, state.time, duration, flags, VPX_DL_REALTIME);
    // Time moves on after a failure too, because the library expects each picture to be later than
    // the one before.
    state.time += static_cast<int64_t>(duration);
    const pj_status_t status = error ? PJMEDIA_CODEC_EFAILED : take_coded(state);
    if (error)
        PJ_LOG(1, SENDER, "ko_vpx_codec_encode_begin failed : %s %s", vpx_codec_error(&state.encoder),
               vpx_codec_error_detail(&state.encoder));
    // This has to follow take_coded, which sets the size, and the log above, since calls on the
    // same encoder may replace its error text.
    if (reference)
        end_ltrp(state, state.coded.size > 0);
    if (status == PJ_SUCCESS && state.coded.size > 0)
        measure(state, options, image);
    return status;
}

/// Goes on in the pattern of layers.
void advance_layers(vpx_enc_data& state, bool is_key)
{
    vp8_descriptor& descriptor = state.coded.descriptor;
    if (descriptor.has_layers) {
        // The library may make a key frame unasked. The layer that choose_flags took from the
        // pattern is then corrected to the lowest.
        if (is_key)
            descriptor.layer = 0;
        // Counts pictures of the lowest layer; those above repeat the number, by which a receiver
        // can tell which one they build on.
        if (descriptor.layer == 0)
            ++descriptor.tl0picidx;
        descriptor.is_layer_sync =
            is_key || state.is_after_key_frame || vpx_is_layer_sync(*state.pattern, state.pattern_position);
        state.coded.frame.bit_info |= (descriptor.layer & 3u) << PJMEDIA_VIDEO_FRAME_LAYER_SHIFT;
    }
    state.is_after_key_frame = is_key;
    // A key frame takes the place of position 0 wherever it came. An unasked one at position 6 is
    // followed by 1, not 7. Pictures left out don't get here, so the next one tries the same
    // position.
    state.pattern_position = is_key ? 1 : state.pattern_position + 1;
}

/// Bytes of the payloads, with the descriptor. All but the last are of this size.
size_t choose_packet_size(const pjmedia_vid_codec_param& param, size_t size, bool has_layers)
{
    const auto& settings = param.encoder_param;
    // `enc_mtu` must be larger than the descriptor: `room` is unsigned and is a divisor below.
    const size_t descriptor = vp8_descriptor_size(has_layers), room = param.enc_mtu - descriptor;
    const bool has_least_count = settings.min_packets_per_frame >= 2;
    if (!settings.equalize_packet_sizes && (!has_least_count || size <= settings.min_fragmentation_size))
        return param.enc_mtu;
    // Rounded up. With a room of 1196 and a descriptor of 4, 3000 bytes need 3 payloads, each of
    // 1000 + 4 instead of two full ones and a short one. A least count of 4 makes it 750 + 4.
    size_t count = (size + room - 1) / room;
    if (has_least_count)
        count = std::max<size_t>(count, settings.min_packets_per_frame);
    // Rounding up keeps the payloads within `count`, and since `count` is at least what `room`
    // calls for, the result doesn't exceed `enc_mtu`. The size must not be 0, which vpx_encode has
    // ruled out.
    return (size + count - 1) / count + descriptor;
}

void log_picture(vpx_enc_data& state, bool is_key)
{
    const vpx_coded_picture& coded = state.coded;
    // Key frames are logged in any case, other pictures only when the parameters ask for it.
    if (!is_key && !state.param.encoder_param.enable_vid_frame_logging)
        return;
    vp8_frame_header header;
    vp8_filter_deltas unused = {};
    vp8_read_frame_header({coded.buffer.data, coded.size}, &unused, &header);
    PJ_LOG(4, SENDER, "VPx frame length %d (golden %d, key %d), w %d", static_cast<int>(coded.size),
           header.refreshes_golden, is_key, state.param.enc_fmt.vid.width);
}

/// What the payloads need to know about the picture that came out.
void prepare_payloads(vpx_enc_data& state, const vpx_encode_opt& options, const pjmedia_frame& picture)
{
    vpx_coded_picture& coded = state.coded;
    pjmedia_frame& frame = coded.frame;
    // Goes by the flags of the result and not by `options`, since the library can decide on a key
    // frame itself.
    const bool is_key = frame.bit_info & PJMEDIA_VIDEO_FRAME_KEY;
    // A save that fails doesn't fail the picture; the payloads just don't announce a reference. It
    // has to happen before the next picture replaces the library's last one.
    frame.ltr_info_valid = options.save_ltr && save_reference(state, options.ltr_id);
    if (frame.ltr_info_valid) {
        frame.ltr_index = state.ltr_index;
        frame.ltr_rtp_id = options.ltr_id;
    }
    frame.is_ltrp = options.use_ltr && !is_key;  // after a change of size it is a key frame all the same
    frame.ltrp_ref_index = frame.is_ltrp ? picture.ltrp_ref_index : 0;
    // Tells that a reference was asked for but the picture doesn't use it, because it wasn't
    // usable or because a key frame came out.
    frame.ltrp_fallback = picture.is_ltrp && !frame.is_ltrp;

    advance_layers(state, is_key);
    // Counted only for pictures that came out, so one that was left out makes no gap for
    // receivers.
    ++coded.descriptor.picture_id;
    coded.descriptor.is_marked_not_key = !is_key && !state.param.pt_remap_mode;
    coded.packet_size = choose_packet_size(state.param, coded.size, coded.descriptor.has_layers);
    state.last_width = state.param.enc_fmt.vid.width;
    state.last_height = state.param.enc_fmt.vid.height;
    log_picture(state, is_key);
}

}  // namespace

// `options` is a copy that is adjusted on the way. The library's encoder must be open and
// `pattern` set, as choose_flags reads it unconditionally.
pj_status_t vpx_encode(vpx_enc_data& state, vpx_encode_opt options, const pjmedia_frame& picture)
{
    vpx_coded_picture& coded = state.coded;
    coded.size = coded.position = 0;  // the caller may have given up the last picture
    coded.frame = {};
    coded.frame.type = PJMEDIA_FRAME_VIDEO;
    coded.frame.format_id = state.param.enc_fmt.id;
    coded.frame.timestamp = picture.timestamp;
    coded.frame.bit_info = picture.bit_info;
    // The library isn't called here, so its references and the time stay as they were, and no key
    // frame is requested.
    if (picture.size != state.layout.frame_bytes) {
        PJ_LOG(2, SENDER, "VPX encode: unexpected frame size: %d, expected %d, dropping",
               static_cast<int>(picture.size), static_cast<int>(state.layout.frame_bytes));
        vpx_count(state, {.drop_count = 1, .error_count = 1});
        return PJMEDIA_CODEC_EFAILED;
    }

    const vid_key_frame_need need =
        pjmedia_vid_encode_session_controller_need_key_frame(state.controller, &options.refresh_golden);
    const ltr_frame* reference = nullptr;
    // Only VID_KEY_FRAME_NEEDED rules out a reference. With a weaker need a picture predicted from
    // a good reference will do, whereas the other branch makes a key frame for any need.
    if (picture.is_ltrp && need != VID_KEY_FRAME_NEEDED && !options.force_key_frame) {
        const pj_status_t status = vpx_find_reference(state, picture.ltrp_ref_index, picture.ltrp_ref_id, &reference);
        options.use_ltr = status == PJ_SUCCESS;
        options.force_key_frame = !options.use_ltr;
        // Only a wrong size pauses them all; a reference that is absent or replaced costs just
        // this key frame.
        coded.frame.pause_all_ltrp = status == PJ_ENOTSUP;
        if (status) {
            // vpx_find_reference may have set it although the id didn't match, and encode_picture
            // would then put it in the library's place for the last picture.
            reference = nullptr;
            PJ_LOG(3, SENDER, "Forcing KF since we could not restore LTR with index %u/LTR RTP ID %u due to err %d",
                   picture.ltrp_ref_index, picture.ltrp_ref_id, status);
        }
        if (coded.frame.pause_all_ltrp)
            PJ_LOG(3, SENDER, "Pausing ALL-LTRP due to err %d", status);
    } else {
        // Overrides the caller, so that `use_ltr` is set only together with a reference.
        options.use_ltr = false;
        options.force_key_frame = options.force_key_frame || need != VID_KEY_FRAME_NOT_NEEDED;
    }

    const pj_status_t status = encode_picture(state, options, picture, reference);
    if (reference && state.param.common_param.enable_ltrp_logs)
        PJ_LOG(3, SENDER, "Generating LTRP with LTR index %u/LTR RTP ID %u. Gen status %d", picture.ltrp_ref_index,
               picture.ltrp_ref_id, status);
    if (status) {
        // Nobody knows what the library's next picture would refer to.
        pjmedia_vid_encode_session_controller_set_key_frame_request(state.controller, 0);
        vpx_count(state, {.error_count = 1});
        return status;
    }
    // Not an error: the receivers' last picture is still the library's, so the next one needs no
    // key frame.
    if (coded.size == 0) {
        vpx_count(state, {.drop_count = 1});
        return PJMEDIA_CODEC_ENOOUTPUT;
    }
    pjmedia_vid_encode_session_controller_frame_encoded(state.controller);
    prepare_payloads(state, options, picture);
    return PJ_SUCCESS;
}
