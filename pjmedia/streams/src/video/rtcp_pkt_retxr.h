#pragma once

/// The RTCP packet retransmitter: numbers what a stream asks of its peer, and asks again while the loss lasts. On the
/// other side it knows requests that come twice by their numbers.
///
/// The lock of the RTCP sessions guards it.

#include <span>

#include <ko/params/vid_stream.h>
#include <pjmedia/vid_stream_stat.h>

using ko_rtcp_pkt_retxr_config = ko_vid_stream_params::rtcp_retransmission_params;

enum retxr_kind : uint8_t { RETXR_PLI = 0, RETXR_NACK = 1, RETXR_REPORT = 2 };
constexpr size_t RETXR_KINDS = 3;

struct retxr_slot {
    uint32_t tx_seq = 0;
    uint32_t rx_seq = 0;  ///< the last one that counted
    uint8_t* buf = nullptr;
    size_t length = 0;  ///< 0: nothing was sent yet
    int32_t left = 0;   ///< times that the packet may go out again
    pj_timestamp sent_at;
    uint32_t sent_again = 0;
    uint32_t duplicates = 0;
};

struct ko_rtcp_pkt_retxr {
    ko_rtcp_pkt_retxr_config config;
    size_t buf_size = 0;
    retxr_slot slots[RETXR_KINDS];
};

pj_status_t ko_rtcp_pkt_retxr_create(pj_pool_t* pool, const ko_rtcp_pkt_retxr_config& config, size_t buf_size,
                                     ko_rtcp_pkt_retxr** out);
void ko_rtcp_pkt_retxr_update_config(ko_rtcp_pkt_retxr* retxr, const ko_rtcp_pkt_retxr_config& config);

/// The number for the next packet of its kind.
uint32_t ko_rtcp_pkt_retxr_next_seq(ko_rtcp_pkt_retxr* retxr, retxr_kind kind);
/// That packet was built. One that is longer than the buffers doesn't go out again.
void ko_rtcp_pkt_retxr_keep(ko_rtcp_pkt_retxr* retxr, retxr_kind kind, std::span<const uint8_t> packet);

/// The packet that is to go out again now; empty when there is none. Feedback: a request for a picture, or else one for
/// packets.
std::span<const uint8_t> ko_rtcp_pkt_retxr_retransmit_feedback(ko_rtcp_pkt_retxr* retxr);
std::span<const uint8_t> ko_rtcp_pkt_retxr_retransmit_report(ko_rtcp_pkt_retxr* retxr);
/// Nothing is missing any more.
void ko_rtcp_pkt_retxr_stop_feedback(ko_rtcp_pkt_retxr* retxr);

/// Whether a packet with that number came before, or a later one.
bool ko_rtcp_pkt_retxr_is_dup(ko_rtcp_pkt_retxr* retxr, retxr_kind kind, uint32_t seq);
void ko_rtcp_pkt_retxr_get_stat(const ko_rtcp_pkt_retxr* retxr, ko_rtcp_pkt_retxr_stat* out);
