#pragma once

/// The record of the SRTP transport, and what its parts have for each other.
///
/// transport_srtp.cc is its life, srtp_keys.cc the keys and rollover counters, srtp_send.cc and srtp_receive.cc the way
/// of the packets, srtp_statistics.cc what it tells of them.

#include <atomic>

#include <ko/params/transport_srtp.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/transport_srtp.h>

#include "srtp/srtp_context.h"

constexpr size_t SRTP_MAX_CONTEXTS = 65;
constexpr int SRTP_EVENT_COUNT = 3;  ///< transport_srtp_event

/// Where a packet that goes out is protected, so that the sender keeps its own as it was.
struct protect_buffer {
    std::atomic<bool> is_taken{false};  ///< becomes true under the transport's lock
    size_t size = 0;
    alignas(8) uint8_t data[PJMEDIA_SRTP_MAX_PACKET + SRTP_LIB_TRAILER] = {};
};

struct transport_srtp : pjmedia_transport {
    pj_pool_t* pool = nullptr;
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_transport* member = nullptr;
    bool close_member = false;
    ko_transport_srtp_params params;

    std::atomic<int32_t> callbacks_running{0};
    protect_buffer buffers[4];

    pj_mutex_t* lock = nullptr;  ///< Not held while the member sends or the user gets a packet.
    bool is_started PJ_GUARDED_BY(lock) = false;
    srtp_context contexts[SRTP_MAX_CONTEXTS] PJ_GUARDED_BY(lock);
    srtp_context old_contexts[SRTP_MAX_CONTEXTS] PJ_GUARDED_BY(lock);  ///< incoming only
    srtp_context* outgoing PJ_GUARDED_BY(lock) = nullptr;  ///< one of `contexts`: for everything but RTCP to the relay
    pj_timestamp rekey_time PJ_GUARDED_BY(lock);

    pjmedia_transport_user user PJ_GUARDED_BY(lock);  ///< the first that attached
    int32_t attach_count PJ_GUARDED_BY(lock) = 0;

    transport_srtp_stats stats PJ_GUARDED_BY(lock) = {.start = pj_now()};
    srtcp_counters hbh_counters PJ_GUARDED_BY(lock);
    uint32_t srtcp_rejected PJ_GUARDED_BY(lock) = 0;  ///< of the peers
    uint32_t unknown_ssrcs PJ_GUARDED_BY(lock) = 0;
    pj_timestamp last_detached_log PJ_GUARDED_BY(lock);

    ko_ts_logger* ts_logger PJ_GUARDED_BY(lock) = nullptr;
    int32_t ts_registers[SRTP_EVENT_COUNT] PJ_GUARDED_BY(lock) = {-1, -1, -1};
};

inline transport_srtp* srtp_of(pjmedia_transport* transport)
{
    return static_cast<transport_srtp*>(transport);
}

// ---- keys ----

pj_status_t srtp_create_context(transport_srtp* srtp, const srtp_crypto& crypto) PJ_UNDER(srtp->lock);
/// Forgets all keys.
void srtp_stop(transport_srtp* srtp) PJ_UNDER(srtp->lock);

// ---- the operations that send ----

pj_status_t transport_srtp_send_rtp(pjmedia_transport* transport, uint8_t* packet, size_t size, int token);
pj_status_t transport_send_rtp2(pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags, int token);
pj_status_t transport_srtp_send_rtcp(pjmedia_transport* transport, const void* packet, size_t size);
pj_status_t transport_send_rtcp2(pjmedia_transport* transport, const pj_sockaddr* address, const void* packet,
                                 size_t size);
pj_status_t transport_srtp_save_pkt_tx_cache(pjmedia_transport* transport, const void* packet, size_t size);

// ---- what the member calls for each packet ----

void srtp_rtp_cb(void* user_data, uint8_t* data, size_t size, uint8_t payload_type, uint32_t ssrc);
void srtp_rollover_cb(void* user_data, uint32_t ssrc, uint32_t rollover_counter);
bool srtp_get_rollover_cb(void* user_data, uint32_t ssrc, uint32_t* rollover_counter);
size_t srtp_rtcp_cb(void* user_data, uint8_t* data, size_t size, bool is_video, uint32_t ssrc);

/// The kind of an RTCP packet from or to the relay, which sends and gets one kind in each.
uint32_t srtp_hbh_packet_kind(const void* packet, size_t size);
