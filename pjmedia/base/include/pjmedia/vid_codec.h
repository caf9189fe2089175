#pragma once

/// Video codecs: the manager where streams find them, their records, and what a codec implements.

#include <string_view>

#include <ko/params/vid_codec.h>
#include <ko/params/vid_decoder.h>
#include <ko/params/vid_encoder.h>
#include <pjmedia/codec.h>
#include <pjmedia/vid_codec_ids.h>
#include <pjmedia/vid_codec_stat.h>

/// The codec that switches between the real ones while a stream runs. Only pjmedia_vid_codec_mgr_alloc_codec() knows
/// it.
constexpr uint32_t PJMEDIA_FORMAT_HYBRID = pjmedia_fourcc("HYBR");

/// RTP payload types of the video codecs.
enum pjmedia_vid_payload_type : uint32_t {
    PJMEDIA_PT_H264 = 97,
    PJMEDIA_PT_H265 = 101,
    PJMEDIA_PT_VP8 = 102,
    PJMEDIA_PT_VP9 = 104,
};

/// One codec in one direction.
struct pjmedia_vid_codec_info {
    uint32_t fmt_id = 0;  ///< pjmedia_format_id, or PJMEDIA_FORMAT_HYBRID
    uint32_t pt = 0;      ///< pjmedia_vid_payload_type
    pj_str_t encoding_name;
    pj_str_t encoding_desc;  ///< names the implementation
    uint32_t clock_rate = 90000;
    pjmedia_dir dir = PJMEDIA_DIR_NONE;  ///< one of the two
    uint32_t packing = 1;
    uint32_t codec_bits = 0;  ///< one bit of vid_codec_impl; the priority comes from it
};

constexpr size_t PJMEDIA_VID_CODEC_ID_SIZE = 32;
/// "H264/97". None, and an empty buffer, when it doesn't fit.
const char* pjmedia_vid_codec_info_to_id(const pjmedia_vid_codec_info* info, char* buffer, size_t size);

// ---- settings ----

/// What goes from one record to another when an encoder is changed.
struct pjmedia_vid_codec_enc_param {
    uint32_t packing = 1;
    ko_vid_codec_params common_param;
    pjmedia_format enc_fmt;  ///< of the coded pictures; `vid.codec_impl` is the implementation asked for, 0 any
    pjmedia_codec_fmtp enc_fmtp;
    uint32_t enc_mtu = 1380;  ///< bytes of the largest payload
    uint32_t raw_fmt_id = PJMEDIA_FORMAT_I420;
    ko_vid_encoder_params encoder_param;
    int32_t encoder_input_content = 0;  ///< 1 while a screen is shared, 0 camera
    int32_t usage_type = 0;             ///< what the H.264 encoder is set up for, in the same values
};

struct pjmedia_vid_codec_dec_param {
    pjmedia_format dec_fmt;  ///< of the decoded pictures; the decoder keeps its size up to date
    pjmedia_codec_fmtp dec_fmtp;
    uint32_t codec_fmt_id = 0;  ///< the codec's own format
    ko_vid_decoder_params decoder_param;

    // Set by the stream.

    uint32_t cpu_count = 0;  ///< processors of this computer
    int32_t pt_remap_mode = 0;
    bool disable_fmt_change_event = false;  ///< the stream follows the size of the pictures by itself
};

/// Settings of one codec instance. They start from the defaults of their members, not from zeros.
struct pjmedia_vid_codec_param : pjmedia_vid_codec_enc_param, pjmedia_vid_codec_dec_param {
    pjmedia_dir dir = PJMEDIA_DIR_NONE;
    int32_t stream_id = 0;  ///< the video stream's, 0 or 1
};

/// Copies the record into the pool, with its texts. None when the pool is exhausted.
pjmedia_vid_codec_param* pjmedia_vid_codec_param_clone(pj_pool_t* pool, const pjmedia_vid_codec_param* param);
void pjmedia_vid_codec_param_clone_into(pj_pool_t* pool, pjmedia_vid_codec_param* dst,
                                        const pjmedia_vid_codec_param* src);
/// Copies the encoder's part. The direction and the decoder's part stay.
void pjmedia_vid_codec_param_copy(pjmedia_vid_codec_param* dst, const pjmedia_vid_codec_param* src);
/// Copies what the call's parameters say, but whether references are kept (`enable_ltr_pool`,
/// `use_default_frame_context_for_ltrp`): that holds from open to close. Formats stay.
void pjmedia_vid_codec_param_copy_settings(pjmedia_vid_codec_param* dst, const pjmedia_vid_codec_param* src);

// ---- what a codec implements ----

/// For one picture to be encoded.
struct vpx_encode_opt {
    bool force_key_frame = false;
    bool use_ltr = false;         ///< set by the encoder: predict from the reference that the picture names
    bool refresh_golden = false;  ///< set by the encoder
    bool psnr = false;            ///< measure the quality
    bool frame_hash = false;      ///< give a checksum of the picture that the decoder will see
    bool save_ltr = false;        ///< keep the picture as a long-term reference
    uint16_t ltr_id = 0;          ///< under this id: the sequence number of the picture's first packet
    bool ack_ltr = false;         ///< the peer has the reference that the picture names
};

struct pjmedia_vid_codec;
struct pjmedia_vid_codec_factory;

/// Any operation may be missing: then it is not supported (PJ_ENOTSUP), can_use_ltr and is_switchable are false, and
/// those without a result are left out. A codec works in one direction and refuses the other with PJ_EBUG.
struct pjmedia_vid_codec_op {
    pj_status_t (*init)(pjmedia_vid_codec* codec, pj_pool_t* pool) = nullptr;
    /// May write the settings that it arrived at back into `param`.
    pj_status_t (*open)(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param) = nullptr;
    pj_status_t (*close)(pjmedia_vid_codec* codec) = nullptr;
    /// Another size, rate or set of features for an encoder; as open.
    pj_status_t (*modify)(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param) = nullptr;
    pj_status_t (*get_param)(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out) = nullptr;

    /// Encodes one picture and hands out its first payload. `out` brings `buf` and is never emptied. Every payload
    /// carries what is known about its picture. `options` may be none.
    pj_status_t (*encode_begin)(pjmedia_vid_codec* codec, const vpx_encode_opt* options, const pjmedia_frame* picture,
                                size_t capacity, pjmedia_frame* out, bool* has_more) = nullptr;
    /// The next payload of the same picture.
    pj_status_t (*encode_more)(pjmedia_vid_codec* codec, size_t capacity, pjmedia_frame* out, bool* has_more) = nullptr;
    /// All packets of one picture, in order. The picture lies in a buffer of the codec's, and outlives the next call.
    pj_status_t (*decode)(pjmedia_vid_codec* codec, size_t count, const pjmedia_frame* packets, size_t capacity,
                          pjmedia_frame* out) = nullptr;
    pj_status_t (*recover)(pjmedia_vid_codec* codec, size_t capacity, pjmedia_frame* out) = nullptr;

    pj_status_t (*get_stat)(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out) = nullptr;
    /// The same for one format; `impl` is a bit of vid_codec_impl, or 0.
    pj_status_t (*get_stat_for_format)(pjmedia_vid_codec* codec, pjmedia_dir dir, uint32_t fmt_id, uint32_t impl,
                                       pjmedia_vid_codec_stats* out) = nullptr;
    pj_status_t (*snapshot_stat)(pjmedia_vid_codec* codec, pjmedia_dir dir, uint32_t fmt_id,
                                 pjmedia_vid_codec_stats* out) = nullptr;
    pj_status_t (*get_enc_param_stat)(pjmedia_vid_codec* codec, pjmedia_dir dir,
                                      pjmedia_vid_codec_enc_param_stat* out) = nullptr;

    /// `reason` 1: a picture was lost, so that one predicted from a long-term reference does as well; else 0.
    pj_status_t (*request_key_frame)(pjmedia_vid_codec* codec, int32_t reason) = nullptr;
    /// Reads one received payload without decoding it.
    pj_status_t (*get_frame_info)(pjmedia_vid_codec* codec, uint32_t pt, const void* payload, size_t size,
                                  pjmedia_vid_codec_frame_info* out) = nullptr;

    // Long-term references: `ltr_index` and `ltr_id` name one, as in pjmedia_frame.

    /// A peer asks for a picture that is predicted from this reference. PJMEDIA_EVID_INVCAP when there are none.
    pj_status_t (*request_ltrp)(pjmedia_vid_codec* codec, pjmedia_dir dir, uint8_t ltr_index,
                                uint16_t ltr_id) = nullptr;
    /// At most one region.
    pj_status_t (*set_roi)(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param,
                           const vpx_roi_region* regions, uint32_t count) = nullptr;
    /// Keeps the reference although newer ones come. PJ_ENOTSUP or PJ_EGONE when there are none.
    pj_status_t (*hold_ltr_frame)(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t* ltr_id) = nullptr;
    /// Takes the request that a peer left; `usable` tells whether the encoder still has the reference.
    void (*take_ltrp_request)(pjmedia_vid_codec* codec, bool* pending, uint8_t* ltr_index, uint16_t* ltr_id,
                              bool* usable) = nullptr;
    /// Whether the next picture can be predicted from it.
    bool (*can_use_ltr)(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t ltr_id) = nullptr;

    /// Makes the codec for these settings current, when it is switchable.
    pj_status_t (*switch_param)(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_param* param) = nullptr;
    /// Closes what is switchable.
    pj_status_t (*deactivate)(pjmedia_vid_codec* codec) = nullptr;
    bool (*is_switchable)(pjmedia_vid_codec* codec) = nullptr;
    /// As pjmedia_vid_codec_param_copy_settings().
    pj_status_t (*copy_settings)(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param) = nullptr;
    pj_status_t (*reset_stat)(pjmedia_vid_codec* codec) = nullptr;
    /// Takes the notice that a peer has this reference.
    void (*take_ltrp_mark)(pjmedia_vid_codec* codec, bool* pending, uint8_t* ltr_index, uint16_t* ltr_id) = nullptr;
};

/// Made, and taken back, by its factory. Events are published with the codec as source.
struct pjmedia_vid_codec : pj_list {
    void* codec_data = nullptr;
    pjmedia_vid_codec_factory* factory = nullptr;
    const pjmedia_vid_codec_op* op = nullptr;
};

/// PJ_ENOTSUP when the codec has no statistics.
pj_status_t pjmedia_vid_codec_get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out);

/// All but the last run under the manager's lock and must not call it.
struct pjmedia_vid_codec_factory_op {
    /// PJMEDIA_CODEC_EUNSUP when it can't make such a codec.
    pj_status_t (*test_alloc)(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info) = nullptr;
    pj_status_t (*default_attr)(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info,
                                pjmedia_vid_codec_param* out) = nullptr;
    /// `count` is the room in `infos` before, and how many there are after.
    pj_status_t (*enum_info)(pjmedia_vid_codec_factory* factory, uint32_t* count,
                             pjmedia_vid_codec_info* infos) = nullptr;
    pj_status_t (*alloc_codec)(pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info,
                               pjmedia_vid_codec** out) = nullptr;
    /// Closes the codec first when it is open.
    pj_status_t (*dealloc_codec)(pjmedia_vid_codec_factory* factory, pjmedia_vid_codec* codec) = nullptr;
};

/// Lives as long as the process.
struct pjmedia_vid_codec_factory : pj_list {
    void* factory_data = nullptr;
    const pjmedia_vid_codec_factory_op* op = nullptr;
};

// ---- the manager; any thread ----
//
// No manager means the one of the process, and PJ_EINVAL when there is none yet.

constexpr size_t PJMEDIA_VID_CODEC_MGR_MAX_CODECS = 32;

struct pjmedia_vid_codec_mgr;

/// The first one serves the process, so its pool lives as long. `out` may be none.
pj_status_t pjmedia_vid_codec_mgr_create(pj_pool_t* pool, pjmedia_vid_codec_mgr** out);
pjmedia_vid_codec_mgr* pjmedia_vid_codec_mgr_instance();

pj_status_t pjmedia_vid_codec_mgr_register_factory(pjmedia_vid_codec_mgr* mgr, pjmedia_vid_codec_factory* factory);

/// Finds the best codec for a payload type or a format. `codec_bits` names an implementation, 0 any; when it isn't
/// there, another serves. Of several decoders the one wins whose description begins with `preferred`, in any case.
/// PJMEDIA_CODEC_EUNSUP when there is none.
pj_status_t pjmedia_vid_codec_mgr_get_codec_info_by_pt(pjmedia_vid_codec_mgr* mgr, uint32_t pt, pjmedia_dir dir,
                                                       uint32_t codec_bits, std::string_view preferred,
                                                       pjmedia_vid_codec_info* out);
pj_status_t pjmedia_vid_codec_mgr_get_codec_info2(pjmedia_vid_codec_mgr* mgr, uint32_t fmt_id, pjmedia_dir dir,
                                                  uint32_t codec_bits, std::string_view preferred,
                                                  pjmedia_vid_codec_info* out);
/// The implementations that there are of a format: bits of vid_codec_impl.
pj_status_t pjmedia_vid_codec_mgr_get_codec_mask2(pjmedia_vid_codec_mgr* mgr, uint32_t fmt_id, pjmedia_dir dir,
                                                  uint32_t* mask);

pj_status_t pjmedia_vid_codec_mgr_get_default_param(pjmedia_vid_codec_mgr* mgr, const pjmedia_vid_codec_info* info,
                                                    pjmedia_vid_codec_param* out);
pj_status_t pjmedia_vid_codec_mgr_alloc_codec(pjmedia_vid_codec_mgr* mgr, const pjmedia_vid_codec_info* info,
                                              pjmedia_vid_codec** out);
pj_status_t pjmedia_vid_codec_mgr_dealloc_codec(pjmedia_vid_codec_mgr* mgr, pjmedia_vid_codec* codec);
