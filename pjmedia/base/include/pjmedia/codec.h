#pragma once

/// Audio codecs: the manager where streams find them, and what a codec implements.

#include <pj/list.h>
#include <pj/sync.h>
#include <pjmedia/format.h>
#include <pjmedia/frame.h>

struct pjmedia_codec_info {
    pjmedia_format_type type = PJMEDIA_TYPE_AUDIO;
    uint32_t pt = 0;  ///< RTP payload type
    pj_str_t encoding_name;
    uint32_t clock_rate = 0;  ///< Hz
    uint32_t channel_cnt = 0;
    uint32_t library = 1;  ///< 1 the built-in library, 2 an external one
};

constexpr size_t PJMEDIA_CODEC_ID_SIZE = 32;
/// "opus/16000/1". None, and an empty buffer, when it doesn't fit.
const char* pjmedia_codec_info_to_id(const pjmedia_codec_info* info, char* buffer, size_t size);

struct pjmedia_codec_fmtp {
    uint8_t cnt = 0;
    struct {
        pj_str_t name;
        pj_str_t val;
    } param[16];
};

/// Settings of one codec instance.
struct pjmedia_codec_param {
    struct {
        uint32_t clock_rate = 0;
        uint32_t channel_cnt = 0;
        uint32_t avg_bps = 0;  ///< to aim at
        uint32_t min_bps = 0;
        uint32_t max_bps = 0;
        uint8_t max_frames_per_packet = 1;
        uint16_t frm_ptime = 0;  ///< ms
        uint8_t pt = 0;
    } info;
    struct {
        uint8_t frm_per_pkt = 0;  ///< 0 counts as 1
        uint8_t plc = 0;          ///< concealment of lost packets, 0 to 3
        bool enc_fec = false;     ///< in-band error correction
        bool dec_fec = false;
        bool dtx = false;  ///< silence isn't sent
        uint8_t vad_threshold = 0;
        uint16_t non_speech_bitrate = 0;
        pjmedia_codec_fmtp enc_fmtp;
        pjmedia_codec_fmtp dec_fmtp;
    } setting;
    int32_t max_cpu_pct = 0;
    int32_t application = 0;  ///< 0 voice, 1 general audio, 2 restricted low delay
    int32_t fec_loss_threshold = 0;
    int32_t max_bandwidth = 0;  ///< index
};

/// What a codec did since its statistics were last reset. The codec fills the halves that are asked for. The stream
/// adds how many frames it puts into a packet, and the figures of its own error correction (`fec_ext_`).
struct pjmedia_codec_stat {
    struct {
        bool is_valid = false;
        uint32_t avg_encode_time = 0;     ///< ms of work for a second of sound
        uint32_t avg_target_bitrate = 0;  ///< bits per second, weighted by time
        uint32_t cur_bitrate = 0;
        int32_t complexity = 0;
        uint32_t library = 0;  ///< as in pjmedia_codec_info
        uint32_t clock_rate = 0;
        uint32_t fec_packets = 0;       ///< that carry in-band error correction
        uint32_t voice_frames = 0;      ///< frames with a voice in them
        uint32_t non_voice_frames = 0;  ///< the others, those of silence that aren't sent too
        uint32_t swb_duration_ms = 0;   ///< sound of more than 8 kHz bandwidth
        uint32_t frames_per_packet = 0;
        uint32_t fec_ext_frames = 0;  ///< frames sent a second time for error correction
        uint32_t fec_ext_bytes = 0;
    } enc;
    struct {
        uint32_t avg_decode_time = 0;  ///< ms of work for a second of sound
        uint32_t plc_frames = 0;       ///< concealed
        uint32_t fec_frames = 0;       ///< decoded from in-band error correction
        uint32_t fec_packets = 0;      ///< that carried it
        uint32_t frames_per_packet = 0;
        uint32_t fec_ext_frames = 0;
        uint32_t fec_ext_bytes = 0;
    } dec;
};

struct pjmedia_codec;
struct pjmedia_codec_factory;

// ---- what a codec implements; all of it ----

struct pjmedia_codec_op {
    pj_status_t (*init)(pjmedia_codec* codec, pj_pool_t* pool) = nullptr;
    pj_status_t (*open)(pjmedia_codec* codec, const pjmedia_codec_param* param) = nullptr;
    pj_status_t (*close)(pjmedia_codec* codec) = nullptr;
    pj_status_t (*modify)(pjmedia_codec* codec, const pjmedia_codec_param* param) = nullptr;
    /// Splits a payload into frames of one length. `frame_ms` is that of the frames before it, and stays so where the
    /// payload allows it. `frame_cnt` is the room in `frames` before, and how many there are after.
    pj_status_t (*parse)(pjmedia_codec* codec, void* packet, size_t size, const pj_timestamp* timestamp,
                         uint32_t* frame_ms, uint32_t* frame_cnt, pjmedia_frame* frames) = nullptr;
    /// 1 when it made a frame, also when that is silence that isn't sent. Anything else, 0 too, is a failure.
    pj_status_t (*encode)(pjmedia_codec* codec, const pjmedia_frame* input, size_t capacity,
                          pjmedia_frame* output) = nullptr;
    /// A frame of any length that `capacity` has room for. Out of error correction comes exactly that much.
    pj_status_t (*decode)(pjmedia_codec* codec, const pjmedia_frame* input, size_t capacity,
                          pjmedia_frame* output) = nullptr;
    /// Conceals one lost frame, as long as `capacity`.
    pj_status_t (*recover)(pjmedia_codec* codec, size_t capacity, pjmedia_frame* output) = nullptr;
    /// `directions` is a pjmedia_dir.
    pj_status_t (*get_stats)(pjmedia_codec* codec, uint32_t directions, pjmedia_codec_stat* out) = nullptr;
    pj_status_t (*reset_stats)(pjmedia_codec* codec) = nullptr;
    pj_status_t (*ctl)(pjmedia_codec* codec, int32_t* value) = nullptr;
    pj_status_t (*has_voice)(pjmedia_codec* codec, const pjmedia_frame* frame, bool* out) = nullptr;
    pj_status_t (*has_fec)(pjmedia_codec* codec, const pjmedia_frame* frame, bool* out) = nullptr;

    // One packet out of several frames; `which` of the codec's two builders.

    pj_status_t (*repack_init)(pjmedia_codec* codec, int32_t which) = nullptr;
    pj_status_t (*repack_add)(pjmedia_codec* codec, int32_t which, const pjmedia_frame* frame,
                              size_t size_limit) = nullptr;
    pj_status_t (*repack_out)(pjmedia_codec* codec, int32_t which, uint32_t bit_info, size_t* size,
                              pjmedia_frame* output) = nullptr;
    pj_status_t (*repack_out_range)(pjmedia_codec* codec, int32_t which, uint32_t bit_info, int32_t first, int32_t last,
                                    size_t* size, pjmedia_frame* output) = nullptr;
    /// As many frames from `first` on as fit; `last` is set.
    pj_status_t (*repack_out_fit)(pjmedia_codec* codec, int32_t which, uint32_t bit_info, int32_t first, int32_t* last,
                                  size_t* size, pjmedia_frame* output) = nullptr;
};

/// Made, and taken back, by its factory.
struct pjmedia_codec : pj_list {
    void* codec_data = nullptr;
    pjmedia_codec_factory* factory = nullptr;
    const pjmedia_codec_op* op = nullptr;
};

/// The first four run under the manager's lock and must not call it.
struct pjmedia_codec_factory_op {
    /// PJMEDIA_CODEC_EUNSUP when it can't make such a codec.
    pj_status_t (*test_alloc)(pjmedia_codec_factory* factory, const pjmedia_codec_info* info) = nullptr;
    pj_status_t (*default_attr)(pjmedia_codec_factory* factory, const pjmedia_codec_info* info,
                                pjmedia_codec_param* out) = nullptr;
    /// `count` is the room in `infos` before, and how many there are after.
    pj_status_t (*enum_info)(pjmedia_codec_factory* factory, uint32_t* count, pjmedia_codec_info* infos) = nullptr;
    pj_status_t (*alloc_codec)(pjmedia_codec_factory* factory, const pjmedia_codec_info* info,
                               pjmedia_codec** out) = nullptr;
    pj_status_t (*dealloc_codec)(pjmedia_codec_factory* factory, pjmedia_codec* codec) = nullptr;
    /// Unregisters the factory and frees what it holds.
    pj_status_t (*destroy)(pjmedia_codec_factory* factory) = nullptr;
};

struct pjmedia_codec_factory : pj_list {
    void* factory_data = nullptr;
    const pjmedia_codec_factory_op* op = nullptr;
};

// ---- the manager; any thread ----

constexpr size_t PJMEDIA_CODEC_MGR_MAX_CODECS = 32;

/// 255 is given once: the next that gets it moves the earlier one to 254. 128 is normal, 0 disabled.
using pjmedia_codec_priority = uint8_t;

struct pjmedia_codec_desc {
    pjmedia_codec_info info;
    char id[PJMEDIA_CODEC_ID_SIZE] = {};
    pjmedia_codec_priority prio = 128;
    pjmedia_codec_factory* factory = nullptr;
};

struct pjmedia_codec_mgr {
    pj_pool_t* pool = nullptr;
    pj_mutex_t* mutex = nullptr;
    pj_list factory_list PJ_GUARDED_BY(mutex);
    uint32_t codec_cnt PJ_GUARDED_BY(mutex) = 0;
    pjmedia_codec_desc codec_desc[PJMEDIA_CODEC_MGR_MAX_CODECS] PJ_GUARDED_BY(mutex);  ///< highest priority first
};

pj_status_t pjmedia_codec_mgr_init(pjmedia_codec_mgr* mgr, pj_pool_factory* factory);
/// Destroys the factories too.
pj_status_t pjmedia_codec_mgr_destroy(pjmedia_codec_mgr* mgr);
pj_status_t pjmedia_codec_mgr_register_factory(pjmedia_codec_mgr* mgr, pjmedia_codec_factory* factory);
pj_status_t pjmedia_codec_mgr_unregister_factory(pjmedia_codec_mgr* mgr, pjmedia_codec_factory* factory);
/// Of all codecs whose id begins so, in any case. PJ_ENOTFOUND when there is none.
pj_status_t pjmedia_codec_mgr_set_codec_priority(pjmedia_codec_mgr* mgr, const pj_str_t* id_prefix,
                                                 pjmedia_codec_priority prio);
pj_status_t pjmedia_codec_mgr_get_default_param(pjmedia_codec_mgr* mgr, const pjmedia_codec_info* info,
                                                pjmedia_codec_param* out);
pj_status_t pjmedia_codec_mgr_alloc_codec(pjmedia_codec_mgr* mgr, const pjmedia_codec_info* info, pjmedia_codec** out);
pj_status_t pjmedia_codec_mgr_dealloc_codec(pjmedia_codec_mgr* mgr, pjmedia_codec* codec);
