/// The H.264 decoder plug-in: a video codec over the library's decoder.

#include <pjmedia/vid_codecs.h>

#include <algorithm>
#include <cstring>
#include <span>

#include <libyuv/planar_functions.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/errors.h>

#include "h26x/h264_headers.h"
#include "h26x/nal.h"
#include "h26x/openh264_decoder.h"
#include "h26x/packetizer.h"
#include "video_plugin.h"

namespace {

// Turns the packets of one H.264 picture into an I420 picture by way of the OpenH264 library.
// `decode` takes the lock, and `decode_under_lock` runs the steps: join the packets in `coded`,
// insist on a key picture at first, check and cut the stream, let the library decode, and copy the
// result into a ring of buffers. A picture may come out later than it went in, so it goes in with
// a number, by which its label is found again. `ko_openh264_decoder_init` registers the factory,
// whose codecs reach this code through `CODEC_OP` and `LIFE`.
constexpr char SENDER[] = "ko_openh264dec.c";
constexpr size_t MAX_PICTURE_SIZE = 1'843'200;  ///< I420, 1280 x 960
constexpr uint32_t MIN_SIDE = 16;
constexpr uint32_t MAX_SIDE = 20'000;
constexpr size_t PICTURES = 4;  ///< so many decoded pictures stay valid
constexpr size_t LTR_IDS = 16;
/// So many coded pictures the library may hold back before it gives the first one.
constexpr size_t LABELS = 32;

/// What the packets told about a picture.
struct picture_label {
    uint32_t number = 0;
    // A copy of the fields only: `buf` still points to the caller's memory, so it must not be
    // followed after the call.
    pjmedia_frame first_packet;
    uint32_t bit_info = 0;
    bool has_gap = false;  ///< a packet was lost or broken
};

/// By which the encoder knows a long-term reference.
struct ltr_id {
    // Needed because 0 is a valid RTP sequence number and so a valid id.
    bool is_set = false;
    uint16_t id = 0;
};

struct openh264_dec_stat {
    uint32_t received = 0;
    uint32_t decoded = 0;
};

struct openh264_dec_data : video_plugin_data {
    ISVCDecoder* decoder = nullptr;  ///< none before the first key picture
    pjmedia_h26x_packetizer* unpacketizer = nullptr;
    // Set again when `check_stream` refuses a picture. While it is set, other than key pictures
    // are turned away before the library sees them.
    bool needs_key_picture = true;

    uint8_t* coded = nullptr;  ///< the picture that is put together, OPENH264_MAX_CODED_SIZE bytes
    size_t coded_size = 0;
    uint32_t coded_count = 0;
    picture_label labels[LABELS];  ///< of the last coded pictures, by their number

    uint8_t* pictures[PICTURES] = {};  ///< MAX_PICTURE_SIZE bytes each, filled in turn
    size_t next_picture = 0;
    ltr_id ltr_ids[LTR_IDS];  ///< by index

    openh264_dec_stat stat;  ///< since the last reset; under `control_lock`
};

openh264_dec_data& state_of(pjmedia_vid_codec* codec)
{
    return *static_cast<openh264_dec_data*>(codec->codec_data);
}

// ---- opening and closing ----

pj_status_t allocate_buffers(openh264_dec_data& state)
{
    // Not emptied: memory that no picture needs is then never touched.
    const auto allocate = [&](size_t size) { return static_cast<uint8_t*>(pj_pool_alloc(state.buffer_pool, size)); };
    // Four pictures of 1,843,200 bytes make 7,372,800 bytes, taken once at opening, so that
    // copying a picture needs no new memory.
    std::ranges::generate(state.pictures, [&] { return allocate(MAX_PICTURE_SIZE); });
    state.coded = allocate(OPENH264_MAX_CODED_SIZE);
    if (state.coded && std::ranges::find(state.pictures, nullptr) == std::end(state.pictures))
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "failed to allocate ko_openh264dec decoder buffer");
    return PJ_ENOMEM;
}

pj_status_t create_unpacketizer(openh264_dec_data& state)
{
    pjmedia_h26x_packetizer_cfg cfg;
    pj_status_t status = pjmedia_h26x_packetizer_cfg_init(&cfg, &state.param);
    if (!status)
        status = pjmedia_h26x_packetizer_create(state.buffer_pool, &cfg, &state.unpacketizer);
    if (status)
        PJ_LOG(1, SENDER, "packetizer create failed");
    return status;
}

pj_status_t begin(openh264_dec_data& state, pjmedia_vid_codec_param* param)
{
    // Comes first because `create_unpacketizer` reads the kept parameters from `state.param`.
    if (const pj_status_t status = video_plugin_keep_param(state, "ko_openh264dec_buffer", *param))
        return status;
    if (param->codec_fmt_id != PJMEDIA_FORMAT_H264) {
        PJ_LOG(1, SENDER, "ko_openh264dec_open unsupported format id: %X", param->codec_fmt_id);
        return PJ_EINVAL;
    }
    // A reopened codec must not lean on references of the stream before, so it waits for a key
    // picture and forgets the long-term ids.
    state.needs_key_picture = true;
    std::ranges::fill(state.ltr_ids, ltr_id{});
    {
        pj_mutex_guard guard(state.control_lock);
        state.stat = {};
    }
    if (const pj_status_t status = allocate_buffers(state))
        return status;
    return create_unpacketizer(state);
}

void end(openh264_dec_data& state)
{
    openh264_decoder_destroy(&state.decoder);
    // Only forgotten here, since it was created in `buffer_pool`.
    state.unpacketizer = nullptr;
}

constexpr video_plugin_life<openh264_dec_data> LIFE = {
    .dir = PJMEDIA_DIR_DECODING,
    .open = begin,
    .close = end,
    .sender = SENDER,
    .is_open_line = "ko_openh264dec_open codec already opened",
    .is_closed_line = "ko_openh264dec_close already closed",
    .closed_line = "OpenH264Dec closed successfully",
};

// ---- decoding ----

/// Puts the picture's packets together. Those that are broken are left out.
pj_status_t join_packets(openh264_dec_data& state, std::span<const pjmedia_frame> packets, picture_label* label)
{
    // Starts over for each picture, so whatever an earlier call left in the buffer is dropped.
    state.coded_size = 0;
    for (const pjmedia_frame& packet : packets) {
        // Tested before anything is written. One packet too many gives up the whole picture, not
        // just that packet.
        if (state.coded_size + packet.size > OPENH264_MAX_CODED_SIZE) {
            PJ_LOG(1, SENDER, "Decoding buffer overflow [1]");
            return PJMEDIA_CODEC_EFRMTOOSHORT;
        }
        // An empty packet counts as lost. It still goes to the unpacketizer, as a null payload,
        // and sets `has_gap` below even if no error comes back.
        const auto* const payload = packet.size > 0 ? static_cast<const uint8_t*>(packet.buf) : nullptr;
        bool is_key = false;
        if (const pj_status_t status = pjmedia_h26x_unpacketize(state.unpacketizer, payload, packet.size, state.coded,
                                                                OPENH264_MAX_CODED_SIZE, &state.coded_size, &is_key)) {
            PJ_LOG(4, SENDER, "Unpacketize error: %d", status);
            label->has_gap = true;
        }
        label->has_gap = label->has_gap || !payload;
        // The flags of all packets are gathered, and the key flag is added when the unpacketizer
        // finds a key picture in the payload.
        label->bit_info |= packet.bit_info | (is_key ? PJMEDIA_VIDEO_FRAME_KEY : 0u);
    }
    return PJ_SUCCESS;
}

/// What the sender has to do about it.
pj_status_t status_of_lost_picture(const picture_label& label)
{
    return label.first_packet.is_ltrp ? PJMEDIA_CODEC_EFAILEDLTRP : PJMEDIA_CODEC_EKEYFRAMENEEDED;
}

size_t picture_bytes(uint32_t width, uint32_t height)
{
    // The colour planes have half the width and height, rounded up: 17 x 17 takes 289 + 2 * 9 * 9
    // = 451 bytes. The sides are widened first, so that the products are not formed in `uint32_t`.
    return size_t{width} * height + 2 * size_t{(width + 1) / 2} * ((height + 1) / 2);
}

/// The library takes a stream at its word, which can cost seconds and hundreds of megabytes. So it gets one picture at
/// a time, of a size that we can show, and nothing of what calls don't use.
pj_status_t check_stream(openh264_dec_data& state)
{
    uint8_t* const data = state.coded;
    const size_t end = state.coded_size;
    bool has_picture = false;
    for (size_t at = 0, next; at < end; at = next) {
        // The size is 0 if the buffer does not begin with a start code; the first unit then begins
        // at `at` itself. Either way `next` lies behind `at`, so the loop ends.
        const size_t unit = at + h26x_start_code_size(data, at, end);
        next = h26x_find_start_code(data, unit, end);
        // Too short for a header and the byte behind it, which is read below.
        if (next - unit < 2)
            continue;
        const uint8_t type = H264_NAL_RULES.type(data[unit]);
        // Only the buffer changes. `type` keeps its old value, so the unit neither begins a
        // picture nor counts as a slice. A header of 0x74, type 20, becomes 0x0C.
        if (type > H264_NAL_FILLER)
            data[unit] = H264_NAL_FILLER;  // extensions; after one the library may give no picture ever again

        h264_sps sps;
        uint32_t id = 0;
        if (type == H264_NAL_SPS && !h264_read_sps({data + unit, next - unit}, &id, &sps))
            return PJMEDIA_CODEC_EKEYFRAMENEEDED;
        // 1280 x 960 just fits, while 1920 x 1080 would need 3,110,400 bytes and is refused.
        if (type == H264_NAL_SPS && picture_bytes(sps.width, sps.height) > MAX_PICTURE_SIZE) {
            PJ_LOG(3, SENDER, "decoder_output frame size %zu exceeds the buf size %zu",
                   picture_bytes(sps.width, sps.height), MAX_PICTURE_SIZE);
            return PJ_ENOTSUP;
        }

        // A picture begins with its parameter sets, or with a slice whose first bit says that it holds the first block.
        const bool is_slice = type == H264_NAL_SLICE || type == H264_NAL_IDR;
        // A slice begins with the number of its first block, in a code that writes 0 as the single
        // bit 1. So 0x80 or more in this byte begins a picture, and less continues one.
        const bool begins_picture = is_slice ? data[unit + 1] >> 7 : H264_NAL_SEI <= type && type <= H264_NAL_DELIMITER;
        // Parameter sets before the first slice do not cut, as `has_picture` is still false. With
        // SPS, PPS, IDR slice, SPS, IDR slice, the cut falls at the start code of the second SPS,
        // and the rest is dropped.
        if (has_picture && begins_picture) {
            state.coded_size = at;
            break;
        }
        has_picture = has_picture || is_slice;
    }
    return PJ_SUCCESS;
}

/// Copies the library's picture, row by row, into the next buffer.
void copy_picture(openh264_dec_data& state, uint8_t* const planes[3], const SSysMEMBuffer& layout, pjmedia_frame* out)
{
    const auto width = static_cast<uint32_t>(layout.iWidth), height = static_cast<uint32_t>(layout.iHeight);
    // The fourth picture after this one overwrites the same buffer, so the caller must be done
    // with it by then.
    uint8_t* const picture = state.pictures[state.next_picture];
    state.next_picture = (state.next_picture + 1) % PICTURES;
    uint8_t* to = picture;
    for (int plane = 0; plane < 3; ++plane) {
        const uint32_t row_bytes = plane == 0 ? width : (width + 1) / 2;
        const uint32_t rows = plane == 0 ? height : (height + 1) / 2;
        // Both colour planes share the second stride.
        const int stride = layout.iStride[plane == 0 ? 0 : 1];
        // The library's rows may be padded up to the stride. The copy has no padding, so its
        // planes lie directly behind one another: 640 x 480 gives 307,200 + 76,800 + 76,800 =
        // 460,800 bytes.
        libyuv::CopyPlane(planes[plane], stride, to, static_cast<int>(row_bytes), static_cast<int>(row_bytes),
                          static_cast<int>(rows));
        to += size_t{row_bytes} * rows;
    }
    *out = {};
    out->type = PJMEDIA_FRAME_VIDEO;
    out->format_id = PJMEDIA_FORMAT_I420;
    out->buf = picture;
    out->size = to - picture;
    out->capacity = MAX_PICTURE_SIZE;
    out->width = static_cast<uint16_t>(width);
    out->height = static_cast<uint16_t>(height);
}

// `check_stream` judged the size that the stream announces; this judges what came out.
// `copy_picture` relies on it, because it has no bound of its own.
pj_status_t check_picture(const SSysMEMBuffer& layout)
{
    const auto width = static_cast<uint32_t>(layout.iWidth), height = static_cast<uint32_t>(layout.iHeight);
    if (layout.iFormat != videoFormatI420) {
        PJ_LOG(4, SENDER, "avc_format decode unsupported color format %d", layout.iFormat);
        return PJMEDIA_CODEC_EUNSUP;
    }
    if (width < MIN_SIDE || height < MIN_SIDE) {
        PJ_LOG(3, SENDER, "Height %d or Width %d less than min allowed", layout.iHeight, layout.iWidth);
        return PJMEDIA_CODEC_EUNSUP;
    }
    return picture_bytes(width, height) > MAX_PICTURE_SIZE ? PJ_ENOTSUP : PJ_SUCCESS;
}

/// Decodes what lies in the buffer. The label is that of the picture that comes out, which may be an earlier one.
pj_status_t decode_coded(openh264_dec_data& state, const picture_label& coded, pjmedia_frame* out,
                         const picture_label** label)
{
    if (const pj_status_t status = check_stream(state)) {
        state.needs_key_picture = true;  // without that picture the next ones mean nothing
        return status;
    }
    openh264_announce_order({state.coded, state.coded_size});
    uint8_t* planes[3] = {};
    SBufferInfo info = {};
    // The library gives this number back with the picture as its time stamp, which is how a
    // delayed picture finds its label.
    info.uiInBsTimeStamp = coded.number;
    const DECODING_STATE result =
        state.decoder->DecodeFrameNoDelay(state.coded, static_cast<int>(state.coded_size), planes, &info);
    // 1 means that a picture is ready. Without one, complete packets and an error-free or pending
    // result only mean no output yet; a gap or another result makes it a lost picture.
    if (info.iBufferStatus != 1) {
        // Parameter sets alone are no error to the library, but the picture behind them may be lost.
        if (!coded.has_gap && (result == dsErrorFree || result == dsFramePending))
            return PJMEDIA_CODEC_ENOOUTPUT;
        PJ_LOG(4, SENDER, "openh264dec failed with error %d and no picture", result);
        return status_of_lost_picture(coded);
    }
    // An error that comes with a picture belongs to a broken one before it.
    if (!planes[0]) {
        PJ_LOG(4, SENDER, "openh264dec failed with error %d or null frame pointer", result);
        return PJMEDIA_CODEC_EFAILED;
    }
    const SSysMEMBuffer& layout = info.UsrData.sSystemBuffer;
    if (const pj_status_t status = check_picture(layout))
        return status;
    // Slots are reused after 32 pictures, so the number must match: picture 40 lies in slot 8
    // until picture 72 takes it. If the label is gone, that of the current picture serves instead.
    const picture_label& named = state.labels[info.uiOutYuvTimeStamp % LABELS];
    *label = named.number == info.uiOutYuvTimeStamp ? &named : &coded;
    copy_picture(state, planes, layout, out);
    return PJ_SUCCESS;
}

/// Tells the stream when pictures have another size than before.
void note_size(pjmedia_vid_codec* codec, openh264_dec_data& state, const pjmedia_frame& picture)
{
    pjmedia_video_format_detail& format = state.param.dec_fmt.vid;
    // Compared with the size kept last, so a change is published once and not for each picture
    // after it.
    if (format.width == picture.width && format.height == picture.height)
        return;
    PJ_LOG(3, SENDER, "codec_decode: video size changed from %ux%u to %ux%u", format.width, format.height,
           picture.width, picture.height);
    format.width = picture.width;
    format.height = picture.height;
    video_plugin_publish_format(codec, state.param, &picture.timestamp);
}

/// Copies what the packets told about the picture, and remembers which long-term reference it is.
void apply_label(openh264_dec_data& state, const picture_label& label, pjmedia_frame* out)
{
    const pjmedia_frame& packet = label.first_packet;
    out->timestamp = packet.timestamp;
    out->bit_info = label.bit_info | label.number << PJMEDIA_VIDEO_FRAME_COUNT_SHIFT;
    out->is_ltrp = packet.is_ltrp;
    out->has_ext_value8 = packet.has_ext_value8;
    out->ext_value8 = packet.ext_value8;
    out->has_ext_value16 = packet.has_ext_value16;
    out->ext_value16 = packet.ext_value16;
    // A key picture ends the use of earlier references, so the old ids go first and its own is
    // stored afterwards.
    if (label.bit_info & PJMEDIA_VIDEO_FRAME_KEY)
        std::ranges::fill(state.ltr_ids, ltr_id{});
    out->ltr_info_valid = packet.ltr_info_valid;
    if (!packet.ltr_info_valid)
        return;
    out->ltr_index = packet.ltr_index;
    // The sequence number of the picture's first packet serves as the id. An index of 16 or more
    // is still passed on in `out` but not remembered, so `hold_ltr_frame` refuses it.
    out->ltr_rtp_id = packet.rtp_seq;
    if (packet.ltr_index < LTR_IDS)
        state.ltr_ids[packet.ltr_index] = {true, packet.rtp_seq};
}

/// The library's decoder takes some megabytes. Many streams begin with H.264 and get only VP8: they never need it.
pj_status_t make_library_decoder(openh264_dec_data& state)
{
    if (state.decoder)
        return PJ_SUCCESS;
    if (openh264_decoder_create(&state.decoder) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "failed to open ko_openh264dec decoder");
        openh264_decoder_destroy(&state.decoder);
        return PJMEDIA_CODEC_EDECCREATE;
    }
    PJ_LOG(4, SENDER, "OpenH264 decoder open successfully");
    return PJ_SUCCESS;
}

pj_status_t decode_under_lock(pjmedia_vid_codec* codec, std::span<const pjmedia_frame> packets, pjmedia_frame* out)
{
    openh264_dec_data& state = state_of(codec);
    // The count goes up first, so numbers begin at 1, and picture 33 takes the slot of picture 1.
    // This happens before any step can fail, so broken pictures use up a number too.
    picture_label& label = state.labels[++state.coded_count % LABELS];
    label = {.number = state.coded_count, .first_packet = packets[0]};
    if (const pj_status_t status = join_packets(state, packets, &label))
        return status;
    if (state.coded_size == 0)
        return status_of_lost_picture(label);  // every packet was broken
    if (state.needs_key_picture && !(label.bit_info & PJMEDIA_VIDEO_FRAME_KEY)) {
        PJ_LOG(4, SENDER, "Key frame required, but non-key frame received");
        return PJMEDIA_CODEC_EKEYFRAMENEEDED;
    }
    if (const pj_status_t status = make_library_decoder(state))
        return status;
    // Cleared before decoding, because `decode_coded` may set it again and that must last.
    state.needs_key_picture = false;
    const picture_label* shown = nullptr;
    if (const pj_status_t status = decode_coded(state, label, out, &shown))
        return status;
    note_size(codec, state, *out);
    apply_label(state, *shown, out);
    return PJ_SUCCESS;
}

pj_status_t decode(pjmedia_vid_codec* codec, size_t count, const pjmedia_frame* packets, size_t, pjmedia_frame* out)
{
    openh264_dec_data& state = state_of(codec);
    // Held through the whole decode; `hold_ltr_frame` takes the same lock and so waits for it.
    pj_mutex_guard guard(state.lock);
    if (!state.is_open)
        return PJ_EUNKNOWN;
    // Without packets `out` stays untouched and nothing is counted.
    if (count == 0)
        return PJ_SUCCESS;
    const pj_status_t status = decode_under_lock(codec, {packets, count}, out);
    if (status && status != PJMEDIA_CODEC_ENOOUTPUT)
        PJ_LOG(1, SENDER, "codec_decode: failed, status=%d", status);

    // Taken while `lock` is held; code that needs both must keep this order, or two threads may
    // block each other. `get_stat` and `reset_stat` take only this one, so they don't wait for a
    // decode.
    pj_mutex_guard stat_guard(state.control_lock);
    ++state.stat.received;
    state.stat.decoded += status == PJ_SUCCESS;
    return status;
}

// ---- reports ----

pj_status_t hold_ltr_frame(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t* ltr_id)
{
    openh264_dec_data& state = state_of(codec);
    pj_mutex_guard guard(state.lock);
    // Until a picture with this index has come, or after a key picture has cleared the table,
    // there is nothing to hold, and `ltr_id` stays unwritten.
    if (ltr_index >= LTR_IDS || !state.ltr_ids[ltr_index].is_set)
        return PJ_ENOTSUP;
    *ltr_id = state.ltr_ids[ltr_index].id;
    return PJ_SUCCESS;
}

pj_status_t get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out)
{
    openh264_dec_data& state = state_of(codec);
    if (dir != PJMEDIA_DIR_DECODING)
        return PJ_EBUG;
    pj_mutex_guard guard(state.control_lock);
    out->dec = {};
    std::strcpy(out->dec.impl_name, "OpenH264 Decoder");
    out->dec.frame_count = state.stat.decoded;
    // All that gave no picture, including calls that ended with no output yet.
    out->dec.failure_count = state.stat.received - state.stat.decoded;
    return PJ_SUCCESS;
}

pj_status_t reset_stat(pjmedia_vid_codec* codec)
{
    openh264_dec_data& state = state_of(codec);
    pj_mutex_guard guard(state.control_lock);
    state.stat = {};
    return PJ_SUCCESS;
}

pj_status_t get_enc_param_stat(pjmedia_vid_codec*, pjmedia_dir dir, pjmedia_vid_codec_enc_param_stat* out)
{
    // A decoder has no encoder parameters to tell, so the right direction gets an answer of zeros.
    if (dir != PJMEDIA_DIR_DECODING)
        return PJ_EBUG;
    *out = {};
    return PJ_SUCCESS;
}

constexpr pjmedia_vid_codec_op CODEC_OP = {
    .init = video_plugin_init,
    .open = video_plugin_open<LIFE>,
    .close = video_plugin_close<LIFE>,
    .get_param = video_plugin_get_param,
    .decode = decode,
    .get_stat = get_stat,
    .get_enc_param_stat = get_enc_param_stat,
    .get_frame_info = pjmedia_vid_codec_get_frame_info,
    .hold_ltr_frame = hold_ltr_frame,
    .copy_settings = video_plugin_copy_settings,
    .reset_stat = reset_stat,
};

// ---- the factory ----

pj_status_t default_attr(pjmedia_vid_codec_factory*, const pjmedia_vid_codec_info* info, pjmedia_vid_codec_param* out)
{
    if (!info || info->dir != PJMEDIA_DIR_DECODING || !out)
        return pj_invalid_arg();
    *out = {};
    out->dir = PJMEDIA_DIR_DECODING;
    out->enc_fmt.id = out->codec_fmt_id = PJMEDIA_FORMAT_H264;
    // Only a starting point, 720 x 480 at 15 pictures a second. `note_size` corrects the codec's
    // own copy once a picture differs.
    pjmedia_format_init_video(&out->dec_fmt, PJMEDIA_FORMAT_I420, 720, 480, 15, 1);
    return PJ_SUCCESS;
}

pj_status_t alloc_codec(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info, pjmedia_vid_codec** out)
{
    if (!info || info->dir != PJMEDIA_DIR_DECODING || !out)
        return pj_invalid_arg();
    const video_plugin_names names = {"ko_openh264dec", "ko_openh264dec-decode-lock", "ko_openh264dec-control-lock"};
    // The state's type and `CODEC_OP` belong together, as the functions in that table cast
    // `codec_data` to `openh264_dec_data`.
    return video_plugin_alloc<openh264_dec_data>(factory, names, &CODEC_OP, out);
}

constexpr pjmedia_vid_codec_factory_op FACTORY_OP = {
    .test_alloc = video_plugin_test_alloc,
    .default_attr = default_attr,
    .enum_info = video_plugin_enum_info,
    .alloc_codec = alloc_codec,
    .dealloc_codec = video_plugin_dealloc,
};

}  // namespace

pj_status_t ko_openh264_decoder_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory)
{
    static const pjmedia_vid_codec_info info = {
        .fmt_id = PJMEDIA_FORMAT_H264,
        .pt = PJMEDIA_PT_H264,
        .encoding_name = pj_str_of("H264"),
        .encoding_desc = pj_str_of("OpenH264 Decoder"),
        .dir = PJMEDIA_DIR_DECODING,
        .codec_bits = VID_CODEC_IMPL_SW,
    };
    // Static, because the factory must outlive this call once it is registered, and `info` with
    // it. A second call hands over the same object.
    static video_plugin_factory factory(&FACTORY_OP, {&info, 1});
    const pj_status_t status = video_plugin_register(&factory, mgr, pool_factory);
    if (status == PJ_SUCCESS)
        PJ_LOG(4, SENDER, "H.264 SW decoder initialized");
    return status;
}
