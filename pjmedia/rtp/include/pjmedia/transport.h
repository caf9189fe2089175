#pragma once

/// Media transports: how streams send packets and get those of their peers.
///
/// A call has a chain of them: the network transport, the SRTP transport over it, and the splitter that all streams
/// share. A stream knows only this table.

#include <type_traits>

#include <ko/media_terms.h>
#include <pj/sockaddr.h>
#include <pj/status.h>

struct pjmedia_transport;
struct ko_packet_cache;
struct sender_bwe;

/// `type` of a transport. The SRTP transport has that of the transport below it.
enum pjmedia_transport_type : int32_t {
    PJMEDIA_TRANSPORT_SPLITTER = 4,
    PJMEDIA_TRANSPORT_P2P = 5,  ///< the network transport
};

/// Flags of a packet that is sent. Other bits pass through. The key frame and the droppable one are the bits of
/// pjmedia_frame::bit_info.
enum pjmedia_send_flags : uint32_t {
    PJMEDIA_SEND_KEY_FRAME = 0x0008,   ///< video: the traffic shaper makes room for it
    PJMEDIA_SEND_CACHE_ONLY = 0x2000,  ///< kept, and not sent now
    PJMEDIA_SEND_DROPPABLE = 0x4000,   ///< video: may be left out under pressure, and is never sent again
    PJMEDIA_SEND_NO_CACHE = 0x8000,    ///< it will not be asked for again
};

/// Who takes the packets that a transport receives. The callbacks run on a worker of the media endpoint, may be none,
/// and may send. A packet begins at a multiple of 4 bytes and may be changed in place; `ssrc` is its sender's.
struct pjmedia_transport_user {
    void* user_data = nullptr;
    void (*rtp_cb)(void* user_data, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc) = nullptr;
    /// Returns the size of the packet without its protection, 0 for one that was refused.
    size_t (*rtcp_cb)(void* user_data, uint8_t* packet, size_t size, bool is_video, uint32_t ssrc) = nullptr;
    /// Comes before an RTP packet of which the relay tells how often its stream was numbered anew. For the SRTP
    /// transport.
    void (*rollover_cb)(void* user_data, uint32_t ssrc, uint32_t rollover_counter) = nullptr;
    /// How often the packets of an own stream were numbered anew. False when it has no such stream.
    bool (*get_rollover_cb)(void* user_data, uint32_t ssrc, uint32_t* rollover_counter) = nullptr;
    /// Completes each packet that goes out through the splitter: its header extensions tell when it left. Runs on the
    /// thread that sends.
    void (*tx_cb)(void* user_data, uint8_t* packet, size_t size, uint8_t payload_type) = nullptr;
};

/// Packets are whole and in network order; below the SRTP transport they are protected. An empty slot is an operation
/// that the transport does not have: its caller returns PJ_EINVALIDOP.
struct pjmedia_transport_op {
    /// `token` names the attachment when it is given; the user's record is copied.
    pj_status_t (*attach)(pjmedia_transport* transport, const pjmedia_transport_user* user, uint8_t payload_type,
                          uint32_t peer_ssrc, int* token) = nullptr;
    /// No callback of that user runs any more when it returns; they may need the stream mutex, which is given up while
    /// it waits for them. Not to be called from one.
    void (*detach)(pjmedia_transport* transport, void* user_data, uint8_t payload_type, int token) = nullptr;

    /// The caller keeps the packet; see tx_cb for what may change in it.
    pj_status_t (*send_rtp)(pjmedia_transport* transport, uint8_t* packet, size_t size, int token) = nullptr;
    pj_status_t (*send_rtp2)(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags,
                             int token) = nullptr;
    pj_status_t (*send_rtp3)(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int token,
                             uint8_t payload_type) = nullptr;
    pj_status_t (*send_rtcp)(pjmedia_transport* transport, const void* packet, size_t size) = nullptr;
    /// The address may be none.
    pj_status_t (*send_rtcp2)(pjmedia_transport* transport, const pj_sockaddr* address, const void* packet,
                              size_t size) = nullptr;

    pj_status_t (*media_start)(pjmedia_transport* transport) = nullptr;
    pj_status_t (*media_stop)(pjmedia_transport* transport) = nullptr;
    pj_status_t (*destroy)(pjmedia_transport* transport) = nullptr;

    /// The estimator of what may be sent. It lives until another one, or none, is set.
    void (*set_bwe)(pjmedia_transport* transport, sender_bwe* bwe) = nullptr;

    /// Sends a kept packet once more. PJ_EIGNORED when that happened less than `min_interval_ms` ago.
    pj_status_t (*resend_rtp)(pjmedia_transport* transport, ko_media_type kind, uint16_t seq, uint32_t min_interval_ms,
                              size_t* sent_size, uint32_t ssrc) = nullptr;
    pj_status_t (*get_pkt_cache)(pjmedia_transport* transport, ko_packet_cache** cache) = nullptr;
    /// Keeps an audio packet without sending it.
    pj_status_t (*save_pkt_tx_cache)(pjmedia_transport* transport, const void* packet, size_t size) = nullptr;
};

/// The start of every transport's record.
struct pjmedia_transport {
    char name[32] = {};
    pjmedia_transport_type type = PJMEDIA_TRANSPORT_P2P;
    const pjmedia_transport_op* op = nullptr;
    void* user_data = nullptr;  ///< the maker's; the network transport has the call's system context here
};

/// Calls an operation that the transport may lack: pjmedia_transport_call(transport,
/// &pjmedia_transport_op::media_stop).
template <class... Args>
pj_status_t pjmedia_transport_call(pjmedia_transport* transport,
                                   pj_status_t (*pjmedia_transport_op::*operation)(pjmedia_transport*, Args...),
                                   std::type_identity_t<Args>... args)
{
    const auto call = transport->op->*operation;
    return call ? call(transport, args...) : PJ_EINVALIDOP;
}
