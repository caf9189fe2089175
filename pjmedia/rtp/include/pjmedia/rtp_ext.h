#pragma once

/// Header extensions: small facts that travel in the header of an RTP packet.
///
/// A stream attaches an extender to its session for each kind that it sends (see rtp_extenders.h). What a received
/// packet carried ends in one pjmedia_rtp_ext_info.

#include <pj/types.h>
#include <pjmedia/utils/byte_cursor.h>

struct pjmedia_rtp_header;
struct pjmedia_rtp_extender;

/// The ids of the kinds inside a packet; bit `id - 1` stands for the kind in masks. Kinds that share an id are never
/// sent together.
enum pjmedia_rtp_ext_id : uint8_t {
    PJMEDIA_RTP_EXT_AUDIO_LEVEL = 1,
    PJMEDIA_RTP_EXT_TIME_OFFSET = 2,  ///< only read
    PJMEDIA_RTP_EXT_FRAME_INFO = 3,
    PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH = 5,
    PJMEDIA_RTP_EXT_SHORT_OFFSET = 6,
    PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK = 7,
    PJMEDIA_RTP_EXT_LTR_INDEX = 8,
    PJMEDIA_RTP_EXT_PROBING = 9,
    PJMEDIA_RTP_EXT_FAST_RAMP = 9,
    PJMEDIA_RTP_EXT_CRC = 10,
    PJMEDIA_RTP_EXT_LOSS_INFO = 11,
    PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM = 13,
    PJMEDIA_RTP_EXT_FAST_REMB = 13,
    PJMEDIA_RTP_EXT_FAST_RR = 13,
    PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION = 14,
    PJMEDIA_RTP_EXT_CONTAINER = 15,  ///< holds several others
};

/// A signature stands at the start of the extension and names what follows: the only kind, or a container. It travels
/// low byte first, so that two letters stand in reading order.
constexpr uint16_t pjmedia_rtp_ext_signature(char first, char second)
{
    return static_cast<uint16_t>(first | second << 8);
}

// The signatures of containers. All three have the one-byte headers of RFC 8285.

constexpr uint16_t PJMEDIA_RTP_SIG_RFC8285 = 0xDEBE;  ///< travels as BE DE
constexpr uint16_t PJMEDIA_RTP_SIG_SWAPPED = 0xBEDE;
/// Tells that the sender speaks the system's own extensions.
constexpr uint16_t PJMEDIA_RTP_SIG_ZERO_RATE = pjmedia_rtp_ext_signature('k', 'o');

// ---- sending ----

/// What one kind does. One constant table per kind.
struct pjmedia_rtp_ext_op {
    uint16_t signature = 0;
    uint8_t id = 0;  ///< pjmedia_rtp_ext_id

    /// Decides, once a packet, whether the kind goes into it: success and the bytes of data, or a status.
    pj_status_t (*get_len)(pjmedia_rtp_extender* ext, size_t* length) = nullptr;

    /// Writes the data, zeros so far, while the header is built. May be absent.
    pj_status_t (*build)(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data, size_t length,
                         size_t payload_length) = nullptr;

    /// Writes the data once more into the finished packet, right before it is sent. May be absent.
    pj_status_t (*update)(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data,
                          size_t length) = nullptr;
};

/// The start of every extender. It lives in its stream's pool and is used under its stream's lock.
struct pjmedia_rtp_extender {
    const pjmedia_rtp_ext_op* op = nullptr;
    bool enabled = false;      ///< for the kinds that are switched
    uint32_t interval_ms = 0;  ///< for those that are sent now and then, or for a while; may change
};

constexpr size_t PJMEDIA_RTP_MAX_EXT_DATA = 32;
constexpr size_t RTP_EXT_MULTI_MAX_ELEMENTS = 14;

/// Makes an extender that holds others. `transport_seq_num_id` is the id under which the peer knows kind 13.
pj_status_t rtp_ext_multi_create(pj_pool_t* pool, uint16_t signature, uint8_t transport_seq_num_id,
                                 pjmedia_rtp_extender** out);
bool rtp_ext_is_multi(const pjmedia_rtp_extender* ext);
/// PJ_ETOOMANY when it is full.
pj_status_t rtp_ext_multi_add(pjmedia_rtp_extender* multi, pjmedia_rtp_extender* element);
pj_status_t rtp_ext_multi_change_sig(pjmedia_rtp_extender* multi, uint16_t signature);
/// Whether a container with the signature PJMEDIA_RTP_SIG_ZERO_RATE is sent while it holds no elements. It is at first.
pj_status_t multi_ext_zero_rate_set_send_empty(pjmedia_rtp_extender* multi, bool send_empty);

// ---- receiving ----

/// pjmedia_rtp_ext_info::flags: which kinds a packet carried.
enum pjmedia_rtp_ext_flags : uint32_t {
    PJMEDIA_RTP_HAS_AUDIO_LEVEL = 0x0001,
    PJMEDIA_RTP_HAS_SIGNATURE = 0x0002,  ///< the container was the system's own
    PJMEDIA_RTP_HAS_OFFSET = 0x0004,
    PJMEDIA_RTP_HAS_FRAME_INFO = 0x0008,
    PJMEDIA_RTP_HAS_AUDIO_PIGGYBACK = 0x0010,
    PJMEDIA_RTP_HAS_PROBING = 0x0020,  ///< or a fast ramp
    PJMEDIA_RTP_HAS_CRC = 0x0040,
    PJMEDIA_RTP_HAS_LTR_INDEX = 0x0080,
    PJMEDIA_RTP_HAS_LTR_SECOND = 0x0100,
    PJMEDIA_RTP_HAS_INITIAL_BANDWIDTH = 0x0400,
    PJMEDIA_RTP_HAS_FEEDBACK = 0x0800,  ///< transport sequence number, fast REMB or fast receiver report
    PJMEDIA_RTP_HAS_SUBSCRIPTION = 0x1000,
    PJMEDIA_RTP_HAS_LOSS_INFO = 0x2000,
};

/// What the header of one received packet said. The stream sets the `accept_` switches and starts from an otherwise
/// empty record for every packet.
struct pjmedia_rtp_ext_info {
    // Which kinds are read.

    bool accept_ltr = false;
    bool ltr_extended_form = false;
    bool accept_transport_seq_num = false;
    bool accept_fast_remb = false;
    bool accept_fast_rr = false;
    bool accept_fast_ramp = false;  ///< in place of probing

    size_t consumed = 0;  ///< bytes of the extension with its header
    uint32_t flags = 0;   ///< pjmedia_rtp_ext_flags

    bool has_voice = false;
    uint8_t audio_level = 0;        ///< 0 (loudest) to 127 (silence)
    int32_t short_offset = 0;       ///< ms between the packet's timestamp and its sending
    uint32_t time_offset = 0;       ///< the same in RTP units
    uint8_t frame_info = 0;         ///< flags of the frame
    uint16_t piggyback_offset = 0;  ///< where an audio packet begins in the payload of a video packet
    uint8_t probe_cluster = 0;
    uint8_t probe_index = 0;
    uint16_t crc = 0;

    uint16_t ramp_state_a = 0;
    uint16_t ramp_state_b = 0;
    uint32_t ramp_time_ms = 0;
    bool ramp_has_clock = false;  ///< the time is the sender's clock
    uint16_t ramp_stop = 0;
    uint16_t ramp_rate = 0;  ///< units of 1,024 bits per second

    uint8_t ltr_index = 0;
    uint8_t ltr_second = 0;
    bool has_ltr_id = false;
    uint8_t ltr_id = 0;
    bool has_ltr_rtp_seq = false;
    uint16_t ltr_rtp_seq = 0;

    uint8_t initial_uplink = 0;    ///< units of 8,000 bits per second
    uint8_t initial_downlink = 0;  ///< the same

    uint16_t transport_seq_num = 0;
    uint32_t fast_remb = 0;  ///< bits per second

    uint8_t fast_rr_parts = 0;  ///< 1 bit rate, 2 losses, 4 times
    uint32_t fast_rr_bitrate = 0;
    uint8_t fast_rr_loss = 0;  ///< of 256
    uint32_t fast_rr_total_lost = 0;
    uint32_t fast_rr_lsr = 0;
    uint32_t fast_rr_dlsr = 0;

    uint8_t subscription_count = 0;
    bool subscribed = false;
    uint16_t subscription_version = 0;
    uint32_t subscription_ssrc[4] = {};

    uint8_t loss_fraction = 0;     ///< of 256
    uint8_t longest_loss_run = 0;  ///< packets
};

/// What the header said about the frame; 0 when it said nothing. Without `keep`, 0x04 is added to what it said.
uint8_t rtp_ext_info_get_frame_flags(const pjmedia_rtp_ext_info* info, bool keep);

// PJ_EINVAL when the packet didn't carry the value.

pj_status_t rtp_ext_info_get_crc(const pjmedia_rtp_ext_info* info, uint16_t* crc);
pj_status_t rtp_ext_info_get_ltr_byte(const pjmedia_rtp_ext_info* info, uint8_t* index);
pj_status_t rtp_ext_info_get_ltr_aux(const pjmedia_rtp_ext_info* info, uint8_t* second);

/// Reads the extension at the cursor and goes behind it. PJ_ETOOSMALL when the packet ends before it does, PJ_EINVAL
/// when what is in it is malformed. Unknown kinds are passed over.
pj_status_t pjmedia_rtp_ext_read_header(byte_cursor* cursor, pjmedia_rtp_ext_info* info);

// The kinds that are unknown until a call uses them. All streams of the process know them from then on. PJ_ETOOMANY
// when no room is left.

pj_status_t rtp_ext_register_fast_ramp();
pj_status_t rtp_ext_register_probing();
pj_status_t rtp_ext_register_transport_seq_num();
pj_status_t rtp_ext_register_fast_remb();
pj_status_t rtp_ext_register_fast_rr();
