#pragma once

/// One piece of sound or picture on its way between ports, devices, converters and codecs.

#include <limits>
#include <source_location>

#include <pj/types.h>

enum pjmedia_frame_type : int32_t {
    PJMEDIA_FRAME_NONE = 0,
    PJMEDIA_FRAME_AUDIO = 1,
    PJMEDIA_FRAME_EXTENDED = 2,  ///< encoded like an audio frame
    PJMEDIA_FRAME_VIDEO = 3,
};

/// pjmedia_frame::bit_info of pictures and of coded video.
enum pjmedia_video_frame_bits : uint32_t {
    PJMEDIA_VIDEO_FRAME_ROTATION = 0x0003,  ///< quarter turns, when the next bit is set
    PJMEDIA_VIDEO_FRAME_ROTATION_VALID = 0x0004,
    PJMEDIA_VIDEO_FRAME_KEY = 0x0008,          ///< key frame
    PJMEDIA_VIDEO_FRAME_LAYER = 0x00F0,        ///< temporal layer of an encoder's output
    PJMEDIA_VIDEO_FRAME_LAST_PACKET = 0x1000,  ///< last packet of a received frame
    PJMEDIA_VIDEO_FRAME_DROPPABLE = 0x4000,    ///< updates no reference picture
};
constexpr int PJMEDIA_VIDEO_FRAME_LAYER_SHIFT = 4;
/// The upper half is a number that a decoder gives its pictures in their order.
constexpr int PJMEDIA_VIDEO_FRAME_COUNT_SHIFT = 16;

/// pjmedia_frame::bit_info of coded audio. A value below PJMEDIA_AUDIO_FRAME_REGULAR marks a frame that is not regular.
enum pjmedia_audio_frame_bits : uint32_t {
    PJMEDIA_AUDIO_FRAME_JOINED = 0x1,    ///< a second payload follows the frame's own
    PJMEDIA_AUDIO_FRAME_FEC_COPY = 0x2,  ///< came as, or was rebuilt from, in-band error correction
    PJMEDIA_AUDIO_FRAME_REGULAR = 0x4,
};

/// Bits of pjmedia_vid_codec_frame_info::flags for VP8 and VP9.
enum pjmedia_vpx_frame_flags : int32_t {
    PJMEDIA_VPX_FRAME_PARTITION_START = 0x1,
    PJMEDIA_VPX_FRAME_HAS_LAYER = 0x2,
    PJMEDIA_VPX_FRAME_LAYER_SYNC = 0x4,
    PJMEDIA_VPX_FRAME_HAS_TL0PICIDX = 0x8,
};

/// The same for H.264 and H.265: what the payload consists of. A whole unit of a key frame has none.
enum pjmedia_h26x_frame_flags : int32_t {
    PJMEDIA_H26X_FRAME_AGGREGATE = 0x1,  ///< several units
    PJMEDIA_H26X_FRAME_FRAGMENT = 0x2,   ///< a part of a unit
    PJMEDIA_H26X_FRAME_FIRST_FRAGMENT = 0x4,
    PJMEDIA_H26X_FRAME_LAST_FRAGMENT = 0x8,
    PJMEDIA_H26X_FRAME_OTHER = 0x10,  ///< any other unit
};

/// What a codec reads from one received payload without decoding it.
struct pjmedia_vid_codec_frame_info {
    int32_t key = 0;             ///< 1 when the payload starts or completes a key frame
    int32_t flags = 0;           ///< meaning depends on the codec
    uint8_t temporal_layer = 0;  ///< this and the next two: VP8 only, 0 when absent
    uint8_t tl0picidx = 0;       ///< running number of layer 0's pictures
    uint16_t picture_id = 0;
    int32_t payload_offset = 0;  ///< bytes of the codec's own header in front of the coded data
};

/// A part of a picture that the encoder treats with more care.
struct vpx_roi_region {
    uint8_t segment_id = 0;  ///< 1 to 3; 0: no region
    int32_t left = 0;        ///< pixels; all four lie inside
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;
};

/// The producer starts from an empty record (`frame = {}`) and fills what it knows. The buffer belongs to whoever hands
/// the frame over, and is valid only during that call unless its text says otherwise.
struct pjmedia_frame {
    pjmedia_frame_type type = PJMEDIA_FRAME_NONE;
    uint32_t format_id = 0;  ///< pjmedia_format_id of the payload; 0 for audio
    void* buf = nullptr;
    size_t size = 0;              ///< bytes of payload
    size_t capacity = 0;          ///< bytes of the buffer; copies never write beyond it
    pj_timestamp timestamp = {};  ///< media clock units; in a device's pictures the counter's time of capture
    uint32_t bit_info = 0;        ///< pjmedia_video_frame_bits or pjmedia_audio_frame_bits

    // ---- received packets, audio and video ----

    uint16_t rtp_seq = 0;  ///< sequence number of the packet

    // ---- audio ----

    uint8_t audio_level = 0;  ///< 0 (loudest) to 127 (silence)
    bool has_voice = false;
    bool inband_fec = false;          ///< encoder: the packet carries it; decoder: decode that part
    bool late = false;                ///< the packet did not advance the sequence, or the frame was rebuilt
    bool fec_fill = false;            ///< made by the jitter buffer from its successor's error correction
    bool dtx_marked = false;          ///< sent during silence
    bool after_dtx = false;           ///< first frame of the first packet after silence
    uint32_t frame_seq = 0;           ///< number of the frame in its stream
    pj_timestamp nack_deadline = {};  ///< playout may wait until then for this frame to be sent again; 0: it does not

    // ---- pictures ----

    uint16_t width = 0;  ///< pixels; 0 when unknown
    uint16_t height = 0;
    /// Quality of the picture in decibels. Not a number when it was not measured.
    double enc_psnr = std::numeric_limits<double>::quiet_NaN();
    /// Y, U and V, when a device delivers planes instead of one buffer (`buf` is none then).
    uint8_t* planes[3] = {};
    int32_t plane_strides[3] = {};
    int32_t chroma_pixel_stride = 0;  ///< bytes between neighbouring samples of the U and V planes
    /// The renderer shows the picture but counts no new one. Carried through conversion.
    bool not_new_picture = false;
    vpx_roi_region roi = {};

    // ---- coded video: long-term references (LTR) and frames predicted from one (LTRP) ----

    pjmedia_vid_codec_frame_info codec_info = {};  ///< received packets
    uint16_t frame_hash = 0;                       ///< checksum of the reconstructed picture
    bool frame_hash_valid = false;
    bool ltr_info_valid = false;  ///< this frame is to be kept as reference `ltr_index`
    uint8_t ltr_index = 0;
    uint16_t ltr_rtp_id = 0;  ///< sequence number by which both sides know that reference
    bool is_ltrp = false;     ///< predicted, or to be predicted, from reference `ltrp_ref_index`
    uint8_t ltrp_ref_index = 0;
    uint16_t ltrp_ref_id = 0;
    bool ltrp_fallback = false;   ///< encoder: a key frame came instead of the LTRP frame that was asked for
    bool pause_all_ltrp = false;  ///< encoder: the reference has another size than the picture
    bool ltr_missing = false;     ///< decoder: the reference is not there
    bool has_ext_value8 = false;  ///< the packet told the index of a reference that its sender has
    uint8_t ext_value8 = 0;
    bool has_ext_value16 = false;  ///< and that reference's `ltr_rtp_id`
    uint16_t ext_value16 = 0;
    bool switch_stale_output = false;  ///< encoder: output of the codec before a switch was dropped
    bool switch_no_output = false;     ///< encoder: a codec switch has not produced a picture yet
};

/// Copies type, format, timestamp, bits and as much payload as the destination holds. The other fields stay. A
/// destination without capacity gets nothing; the log then tells the caller's place.
void pjmedia_frame_buf_copy(pjmedia_frame* dst, const pjmedia_frame* src,
                            std::source_location caller = std::source_location::current());
/// The same, with the payload `offset` bytes into the destination's buffer. The size counts the payload alone.
void pjmedia_frame_buf_copy_with_offset(pjmedia_frame* dst, const pjmedia_frame* src, size_t offset,
                                        std::source_location caller = std::source_location::current());
