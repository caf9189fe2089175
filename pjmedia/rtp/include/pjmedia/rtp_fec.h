#pragma once

/// Forward error correction: parity packets, from which a receiver rebuilds media packets that were lost.
///
/// The sending stream shows each media packet to its FEC sender. When enough frames are together, parity packets wait
/// there; each travels as the payload of an RTP packet of the stream's FEC session. The receiving stream shows the
/// packets of both sessions to its FEC receiver, which hands over what it rebuilds.
///
/// Senders and receivers end with the pool they are made in. They have no lock: their stream's guards them. Packets may
/// have 1,500 bytes, longer ones get PJ_ETOOBIG.

#include <pjmedia/rtp.h>

/// A parity packet is so much longer than the payloads that it protects, at most. Encoders leave room for it.
constexpr size_t PJMEDIA_RTP_FEC_MAX_HEADER = 18;

/// Both generations read each other's packets. They differ in when they send parity, and in what it protects.
enum pjmedia_rtp_fec_type : int32_t {
    PJMEDIA_RTP_FEC_FIRST_GENERATION = 0,  ///< and every other value
    PJMEDIA_RTP_FEC_SECOND_GENERATION = 1,
};

enum pjmedia_rtp_fec_mode : int32_t {
    PJMEDIA_RTP_FEC_OFF = 0,
    PJMEDIA_RTP_FEC_RANDOM = 1,  ///< against losses here and there
    PJMEDIA_RTP_FEC_BURSTY = 2,  ///< against losses in a row; and every other value
};

struct pjmedia_rtp_fec_setting {
    float fec_ratio = 0;           ///< parity packets for each media packet, 0 to 1
    uint8_t block_max_frames = 0;  ///< parity comes after so many frames at the latest
    uint8_t min_fec_packets = 0;   ///< first generation: earlier only when it is so many packets
    pjmedia_rtp_fec_type fec_type = PJMEDIA_RTP_FEC_FIRST_GENERATION;
    pjmedia_rtp_fec_mode fec_mode = PJMEDIA_RTP_FEC_OFF;
    // Receivers of the second generation take only parity for that media. With equal numbers, it must bear them too.
    uint32_t fec_ssrc = 0;
    uint32_t media_ssrc = 0;
};

// ---- sender ----

struct pjmedia_rtp_fec_sender;

/// There is no sender, and that is a success, when the mode is off.
pj_status_t pjmedia_rtp_fec_sender_create(pj_pool_t* pool, const pjmedia_rtp_fec_setting& setting,
                                          pjmedia_rtp_fec_sender** out);
/// Forgets the packets. What was set stays.
void pjmedia_rtp_fec_sender_reset(pjmedia_rtp_fec_sender* sender);
/// In force from the next packet, in the first generation from the next block of frames. The generation stays, and with
/// the mode off everything does.
void pjmedia_rtp_fec_sender_set_protection(pjmedia_rtp_fec_sender* sender, const pjmedia_rtp_fec_setting& setting);

/// Takes a whole RTP packet. A marker ends a frame, and so does `ends_frame`. A frame that ends with a number of
/// `fec_packets` gets them at once; only the first generation heeds it.
pj_status_t pjmedia_rtp_fec_sender_add_media_packet(pjmedia_rtp_fec_sender* sender, const void* packet, size_t size,
                                                    size_t fec_packets, bool ends_frame);
bool pjmedia_rtp_fec_sender_has_fec(const pjmedia_rtp_fec_sender* sender);
/// The oldest parity packet that waits. Its bytes stay valid until the next media packet is added. PJ_ENOTFOUND, and a
/// size of 0, when there is none.
pj_status_t pjmedia_rtp_fec_sender_get_fec_packet(pjmedia_rtp_fec_sender* sender, const uint8_t** data, size_t* size);

// ---- receiver ----

struct pjmedia_rtp_fec_receiver;

/// Gets a rebuilt RTP packet, which it may change. While it fails, the packet is offered again with the next one that
/// comes in. It must not call the receiver.
using pjmedia_rtp_fec_recovered_cb = pj_status_t (*)(void* user_data, uint8_t* packet, size_t size);

pj_status_t pjmedia_rtp_fec_receiver_create(pj_pool_t* pool, const pjmedia_rtp_fec_setting& setting,
                                            pjmedia_rtp_fec_recovered_cb callback, void* user_data,
                                            pjmedia_rtp_fec_receiver** out);
/// Forgets the packets.
void pjmedia_rtp_fec_receiver_reset(pjmedia_rtp_fec_receiver* receiver);
/// Second generation: goes over to other SSRCs and forgets the packets.
pj_status_t pjmedia_rtp_fec_receiver_reconfigure(pjmedia_rtp_fec_receiver* receiver,
                                                 const pjmedia_rtp_fec_setting& setting);

/// A whole RTP packet.
pj_status_t pjmedia_rtp_fec_receiver_add_media_packet(pjmedia_rtp_fec_receiver* receiver, const void* packet,
                                                      size_t size);
/// A decoded packet of the FEC session.
pj_status_t pjmedia_rtp_fec_receiver_add_fec_packet(pjmedia_rtp_fec_receiver* receiver,
                                                    const pjmedia_rtp_packet& packet);
