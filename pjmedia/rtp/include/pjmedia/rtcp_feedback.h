#pragma once

/// Writers of RTCP feedback: one packet each, which the stream appends to a compound.
///
/// All write into a buffer of the caller's: `size` is its room, then the packet's length. PJ_ETOOSMALL when the packet
/// does not fit; nothing is written then.

#include <span>

#include <pjmedia/rtcp.h>

struct tfb_receive_state;

// ---- about the transport ----

/// Missing packets: sequence numbers in their order, as many as 127 groups of up to 17 neighbours hold.
pj_status_t pjmedia_rtcp_build_rtcp_nack(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         std::span<const uint16_t> missing);
/// The same with a number for the packet itself.
pj_status_t pjmedia_rtcp_build_rtcp_nack_with_seq(pjmedia_rtcp_session* session, uint32_t seq, uint8_t* buffer,
                                                  size_t* size, std::span<const uint16_t> missing);

enum pjmedia_rtcp_cc_flags : uint16_t { PJMEDIA_RTCP_CC_REQUEST = 0x1, PJMEDIA_RTCP_CC_GOP_INTEGRITY = 0x4 };

/// `rx_bitrate` is what this side receives from the peer.
pj_status_t pjmedia_rtcp_build_rtcp_cc(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, uint16_t seq,
                                       uint16_t flags, uint32_t rx_bitrate);
/// Tells when the packets came that are noted in `received`, and forgets them. PJ_EIGNORED when there are none.
pj_status_t pjmedia_rtcp_build_rtcp_tf(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                       tfb_receive_state* received);

/// Makes a finished packet one for the relay, which knows the published formats only.
pj_status_t hbh_srtp_prepare_rtcp_header(uint8_t* packet, size_t length);

// ---- about pictures ----

/// A picture is lost.
pj_status_t pjmedia_rtcp_build_rtcp_pli(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size);
pj_status_t pjmedia_rtcp_build_rtcp_pli_with_seq(pjmedia_rtcp_session* session, uint32_t seq, uint8_t* buffer,
                                                 size_t* size);
/// Asks for a key frame, with the session's `fir_seq`.
pj_status_t pjmedia_rtcp_build_rtcp_fir(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size);
/// Asks for a picture that refers to a long-term reference. `rtp_seq` is that of the reference; may be none.
pj_status_t pjmedia_rtcp_build_rtcp_rpsi(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         uint8_t payload_type, uint8_t ltr_index, const uint16_t* rtp_seq);

// ---- of the application ----

/// Tells the peers what they may send: the `local_estimate` of each session that has received packets. The buffer needs
/// PJMEDIA_RTCP_REMB_SIZE for every session that is given; the first PJMEDIA_RTCP_MAX_REPORT_BLOCKS count.
constexpr size_t PJMEDIA_RTCP_REMB_SIZE = 24;
pj_status_t pjmedia_rtcp_build_rtcp_fb_remb(pjmedia_rtcp_session* const* sessions, size_t count, uint8_t* buffer,
                                            size_t* size);
/// From the session's `last_npsi_sent`.
pj_status_t pjmedia_rtcp_build_rtcp_npsi(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size);

/// What this side tells about its media; values that are not set are left out.
struct pjmedia_rtcp_peer_feedback {
    pjmedia_told_value sender_bwe;
    pjmedia_told_value freeze_state;
    pjmedia_told_value aqs;  ///< quality score of the audio
};
pj_status_t pjmedia_rtcp_build_rtcp_afb_prst(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                             const pjmedia_rtcp_peer_feedback* feedback);
/// Whether this side's video is paused.
pj_status_t pjmedia_rtcp_build_rtcp_afb_vp(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                           uint16_t state);

// The short forms, about one session. Bits per second.

pj_status_t pjmedia_rtcp_build_rtcp_remb(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                         uint32_t bitrate);
/// Asks the peer to estimate afresh.
pj_status_t pjmedia_rtcp_build_rtcp_remb_rst(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size);
/// `bitrate` is what a probe found.
pj_status_t pjmedia_rtcp_build_rtcp_remb_probe(pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size,
                                               uint32_t bitrate);
