#pragma once

/// Header extensions: small facts that travel in the header of an RTP packet.
///
/// A stream attaches an extender to its session for each kind that it sends. What a received packet carried ends in one
/// pjmedia_rtp_ext_info.

#include <pj/types.h>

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

/// What one kind does. One constant table per kind.
struct pjmedia_rtp_ext_op {
    void (*get_sig)(const pjmedia_rtp_extender* ext, uint16_t* signature, uint8_t* id) = nullptr;

    /// Decides, once a packet, whether the kind goes into it: success and the bytes of data, or a status and 0.
    pj_status_t (*get_len)(pjmedia_rtp_extender* ext, size_t* length) = nullptr;

    /// Writes the data while the header is built. May be absent.
    pj_status_t (*build_header_ext)(pjmedia_rtp_extender* ext, pjmedia_rtp_header* header, uint8_t* data, size_t length,
                                    size_t payload_length) = nullptr;

    /// Writes the data once more into the finished packet, right before it is sent. May be absent.
    pj_status_t (*update_header_ext)(pjmedia_rtp_extender* ext, uint8_t* packet, uint8_t* data, size_t length,
                                     size_t packet_length) = nullptr;
};

/// The start of every extender. It lives in its stream's pool and is used under its stream's lock.
struct pjmedia_rtp_extender {
    const pjmedia_rtp_ext_op* op = nullptr;
};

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
