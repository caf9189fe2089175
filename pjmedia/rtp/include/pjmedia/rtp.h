#pragma once

/// RTP sessions: the header of the next packet to send, and the order of received ones.
///
/// A session belongs to one direction of one stream and is used under its stream's lock.

#include <pj/big_endian.h>
#include <pjmedia/peer_terms.h>
#include <pjmedia/rtp_ext.h>
#include <pjmedia/utils/byte_cursor.h>

/// The fixed part of a packet's header as it travels: network order, at any address.
struct pjmedia_rtp_header {
    uint8_t first;  ///< version, padding, extension, number of contributing sources
    uint8_t marker_and_type;
    uint8_t seq[2];
    uint8_t timestamp[4];
    uint8_t ssrc[4];
};
constexpr size_t PJMEDIA_RTP_HEADER_SIZE = 12;
static_assert(sizeof(pjmedia_rtp_header) == PJMEDIA_RTP_HEADER_SIZE);

constexpr uint8_t PJMEDIA_RTP_PADDING_BIT = 0x20;
constexpr uint8_t PJMEDIA_RTP_EXTENSION_BIT = 0x10;
constexpr uint8_t PJMEDIA_RTP_MARKER_BIT = 0x80;

inline uint8_t pjmedia_rtp_payload_type(const pjmedia_rtp_header* header)
{
    return header->marker_and_type & 0x7F;
}
inline bool pjmedia_rtp_marker(const pjmedia_rtp_header* header)
{
    return header->marker_and_type & PJMEDIA_RTP_MARKER_BIT;
}
inline uint16_t pjmedia_rtp_seq(const pjmedia_rtp_header* header)
{
    return read_be16(header->seq);
}
inline uint32_t pjmedia_rtp_timestamp(const pjmedia_rtp_header* header)
{
    return read_be32(header->timestamp);
}
inline uint32_t pjmedia_rtp_ssrc(const pjmedia_rtp_header* header)
{
    return read_be32(header->ssrc);
}

/// Milliseconds by which a packet lags the local clock. `rtp_delta` is the distance of its timestamp from the one that
/// belongs to `reference`. Not precise: whole milliseconds are compared.
int16_t rtp_ts_delta_ms(const pj_timestamp* reference, uint32_t rtp_delta, uint32_t clock_rate, bool precise);

// ---- the order of received packets ----

/// All zero before the first packet.
struct pjmedia_rtp_seq_session {
    uint32_t max_seq = 0;           ///< highest sequence number seen, 16 bits
    uint32_t max_timestamp = 0;     ///< of the packet that brought it
    uint32_t cycles = 0;            ///< wraps of the sequence number, times 65536
    uint32_t base_seq = 0;          ///< first number of the current run
    uint32_t bad_seq = 0;           ///< the number that would confirm a restart; 65537: none
    uint32_t probation_length = 0;  ///< packets in order before a new source counts; 0: at once
    uint32_t probation = 0;         ///< of them still missing
};

enum pjmedia_rtp_seq_flags : uint16_t {
    PJMEDIA_RTP_SEQ_BAD = 0x01,  ///< the packet does not count
    PJMEDIA_RTP_SEQ_BAD_PT = 0x02,
    PJMEDIA_RTP_SEQ_NEW_SSRC = 0x04,
    PJMEDIA_RTP_SEQ_DUPLICATE = 0x08,
    PJMEDIA_RTP_SEQ_OUT_OF_ORDER = 0x10,  ///< or late
    PJMEDIA_RTP_SEQ_PROBATION = 0x20,
    PJMEDIA_RTP_SEQ_RESTARTED = 0x40,
};

struct rtp_seq_status {
    uint16_t flags = 0;  ///< pjmedia_rtp_seq_flags
    uint16_t diff = 0;   ///< steps that the highest number took
};

void rtp_seq_session_init(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp);
/// Begins with the packet that is checked next.
void rtp_seq_session_start(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp);
/// `status` may be none.
void rtp_seq_session_update(pjmedia_rtp_seq_session* seq, uint16_t seq_no, uint32_t timestamp, rtp_seq_status* status);
/// Takes the packet with that number for a restart of its sender.
void rtp_seq_session_expect_jump(pjmedia_rtp_seq_session* seq, uint16_t seq_no);
/// Goes on with another number; the count of expected packets stays.
void rtp_seq_session_resync(pjmedia_rtp_seq_session* seq, uint16_t seq_no);

// ---- sessions ----

/// Header of the next packet, as it travels.
struct pjmedia_rtp_header_template {
    pjmedia_rtp_header header;
    uint8_t ext_signature[2];  ///< low byte first, so that two letters stand in reading order
    uint8_t ext_words[2];      ///< words of 32 bits in `ext_data`
    uint8_t ext_data[PJMEDIA_RTP_MAX_EXT_DATA];
};
static_assert(sizeof(pjmedia_rtp_header_template) == PJMEDIA_RTP_HEADER_SIZE + 4 + PJMEDIA_RTP_MAX_EXT_DATA);

/// The extenders of a session by kind, for those who set their values. None when the stream doesn't send the kind.
struct pjmedia_rtp_extenders {
    pjmedia_rtp_extender* audio_level = nullptr;
    pjmedia_rtp_extender* fast_ramp = nullptr;  ///< or the one for probing
    pjmedia_rtp_extender* frame_info = nullptr;
    pjmedia_rtp_extender* initial_bandwidth = nullptr;
    pjmedia_rtp_extender* transport_seq_num = nullptr;
    pjmedia_rtp_extender* audio_piggyback = nullptr;
    pjmedia_rtp_extender* fast_remb = nullptr;
    pjmedia_rtp_extender* fast_rr = nullptr;
    pjmedia_rtp_extender* stream_subscription = nullptr;
    pjmedia_rtp_extender* loss_info = nullptr;
};

struct pjmedia_rtp_session {
    pjmedia_rtp_header_template next = {};
    pjmedia_rtp_extender* extender = nullptr;  ///< the only one, or the container that holds them all
    pjmedia_rtp_extenders kinds;
    /// Bit `id - 1` for each kind: those that are sent, or those in the last extension that was received, where either
    /// offset counts as PJMEDIA_RTP_EXT_TIME_OFFSET.
    uint32_t ext_flags = 0;
    pjmedia_rtp_seq_session seq;  ///< received packets
    uint16_t default_pt = 0;
    uint32_t out_extended_seq = 0;  ///< of the last packet sent
    uint32_t peer_ssrc = 0;         ///< learned from the first packet
    uint32_t received = 0;          ///< packets
    pjmedia_rtp_remap remap;
    bool is_set_up = false;
};

/// An SSRC of 0 or 0xFFFFFFFF is replaced by a random one. No remap means the system's own numbers.
pj_status_t pjmedia_rtp_session_setup(pjmedia_rtp_session* session, uint8_t default_pt, uint32_t ssrc,
                                      uint16_t first_seq, const pjmedia_rtp_remap* remap);

// ---- sending: header size, header, the copy into the packet, update, send ----

/// Bytes of the next packet's header. Decides which extensions go into it.
size_t pjmedia_rtp_get_header_size(pjmedia_rtp_session* session);
/// The result points into the session and is valid until the next call. `pt` -1 is the default payload type. Without a
/// payload only the timestamp moves on.
pj_status_t pjmedia_rtp_encode_rtp(pjmedia_rtp_session* session, int pt, bool marker, size_t payload_length,
                                   uint32_t ts_length, const void** header, size_t* header_length);
/// Lets the extenders write what is known only now. `packet` is whole.
pj_status_t pjmedia_rtp_update_header_ext(pjmedia_rtp_session* session, uint8_t* packet, size_t length);
void pjmedia_rtp_session_add_ts(pjmedia_rtp_session* session, uint32_t ts_length);
uint8_t pjmedia_rtp_map_pt(const pjmedia_rtp_session* session, uint8_t pt);

/// From the second one on they travel in a container, which is made when it is needed.
pj_status_t pjmedia_rtp_session_add_extender(pjmedia_rtp_session* session, pjmedia_rtp_extender* extender,
                                             pj_pool_t* pool);
/// Puts the extenders into a container with that signature, also when there are none yet.
pj_status_t pjmedia_rtp_session_set_multi_ext_sig(pjmedia_rtp_session* session, pj_pool_t* pool, uint16_t signature);
/// For remapped sessions only.
pj_status_t pjmedia_rtp_session_use_rfc_bede(pjmedia_rtp_session* session, pj_pool_t* pool);
/// For the others: tells the peer that this client speaks the system's own extensions.
pj_status_t pjmedia_rtp_session_use_zero_rate(pjmedia_rtp_session* session, pj_pool_t* pool);

// ---- receiving ----

/// The parts of a received packet. They point into it.
struct pjmedia_rtp_packet {
    const pjmedia_rtp_header* header = nullptr;
    byte_cursor payload;
    byte_cursor piggyback;  ///< an audio packet that travelled behind the payload; mostly empty
};

/// Splits a packet. Malformed extensions are logged and padding that cannot be is left in place.
pj_status_t pjmedia_rtp_decode_rtp(pjmedia_rtp_session* session, uint8_t* packet, size_t length,
                                   pjmedia_rtp_ext_info* ext_info, pjmedia_rtp_packet* out);
/// The same from a cursor, but either fails the packet.
pj_status_t pjmedia_rtp_decode_rtp_cursor(pjmedia_rtp_session* session, byte_cursor* cursor,
                                          pjmedia_rtp_ext_info* ext_info, pjmedia_rtp_packet* out);
/// Counts a decoded packet and tells its place in the order.
void pjmedia_rtp_session_update2(pjmedia_rtp_session* session, const pjmedia_rtp_header* header, rtp_seq_status* status,
                                 bool check_pt);
