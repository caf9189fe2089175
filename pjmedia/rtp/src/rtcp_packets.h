#pragma once

/// What the files of RTCP share: how packets begin, a reader for each kind, and the clock.

#include <span>

#include <pj/big_endian.h>
#include <pj/time.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_kinds.h>

constexpr uint32_t rtcp_fourcc(const char (&code)[5])
{
    uint32_t value = 0;
    for (size_t i = 0; i < 4; i++)
        value = value << 8 | static_cast<uint8_t>(code[i]);
    return value;
}

// ---- writing ----

/// How every writer begins: clears `length` bytes of the caller's buffer and sets `size`, its room, to them.
/// PJ_ETOOSMALL, logged with the name of the packet, when they don't fit, and PJ_EINVAL for a missing argument; nothing
/// is written then.
pj_status_t rtcp_begin_packet(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, size_t length,
                              const char* name);
/// The first 8 bytes. `count` is that of the report blocks or a feedback format, 4 bits; `length` a multiple of 4.
void pjmedia_rtcp_build_common_header(const pjmedia_rtcp_sender* sender, uint8_t type, uint8_t count, size_t length,
                                      uint8_t* packet);
/// The first 12 bytes of feedback about the session's peer.
void pjmedia_rtcp_build_fb_header(const pjmedia_rtcp_session* session, uint8_t type, uint8_t fmt, size_t length,
                                  uint8_t* packet);

// ---- reading ----
//
// The walk through a compound gives each reader one whole packet: at least 8 bytes, and 12 of feedback, whose SSRCs it
// has checked. Readers leave what they find in the session and log what is wrong; their status only tells the walk
// whether to count the packet.

void parse_rtcp_report(pjmedia_rtcp_session* session, std::span<uint8_t> packet, bool ignore_peer_estimate,
                       bool is_video, uint32_t features);
void parse_rtcp_sdes(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
void parse_rtcp_bye(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);

/// Both fill `last_nack_received` and its number, PJMEDIA_RTCP_NO_SEQ in the first case.
void parse_rtcp_nack(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
void parse_rtcp_nack_with_seq(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
/// Sets the number only: the walk counts the packet.
void parse_rtcp_pli_with_seq(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
pj_status_t parse_rtcp_fir(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
pj_status_t parse_rtcp_rpsi(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
pj_status_t parse_rtcp_stream_pause(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
pj_status_t parse_rtcp_cc(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
pj_status_t parse_rtcp_tf(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);

/// Feedback of the application; its media SSRC is not checked.
void parse_rtcp_afb(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
/// These two come without any check of SSRCs.
void parse_rtcp_remb(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);
void parse_rtcp_remb_probe(pjmedia_rtcp_session* session, std::span<const uint8_t> packet);

// ---- statistics ----

inline void rtcp_add_sample(pjmedia_interval_stat* stat, int32_t sample)
{
    running_stat_add(&stat->total, sample);
    running_stat_add(&stat->interval, sample);
}
inline void rtcp_count_received(pjmedia_rtcp_count* count)
{
    count->received++;
    count->last_received = pj_now();
}
inline void rtcp_count_sent(pjmedia_rtcp_count* count)
{
    count->sent++;
    count->last_sent = pj_now();
}
/// Of 256. Not 256 itself when everything was lost: that would look like nothing in the 8 bits that travel.
uint8_t rtcp_fraction_lost(uint32_t expected, uint32_t received);
/// The time, in microseconds, that so many lost packets would have filled; `packet_length` in RTP units.
int32_t rtcp_loss_period(const pjmedia_rtcp_session* session, uint32_t packets, uint32_t packet_length);
/// Packets that won't come any more.
uint32_t rtcp_count_lost(const pjmedia_rtcp_session& session);
/// Those that may still come.
uint32_t rtcp_count_missing(const pjmedia_loss_ring& ring);
/// Brings the count of lost packets up to date.
void rtcp_update_lost(pjmedia_rtcp_session* session);

// ---- clock and round-trip times ----

/// The middle of an NTP time: 1/65536 s.
constexpr uint32_t rtcp_ntp_middle32(uint64_t ntp)
{
    return static_cast<uint32_t>(ntp >> 16);
}
/// From units of which there are `rate` in a second to microseconds; whole milliseconds when it is long. Bounded, and 0
/// without a rate.
int32_t rtcp_units_to_usec(uint64_t units, uint32_t rate);
/// From 1/65536 s.
inline int32_t rtcp_q16_to_usec(uint32_t time)
{
    return rtcp_units_to_usec(time, 65536);
}
/// Ticks of the high-resolution counter in another unit, of which there are `rate` in a second.
int64_t rtcp_ticks_to_units(int64_t ticks, double rate);
/// A packet's arrival if that is known and less than a second ago, or else now.
pj_timestamp rtcp_get_now_ref(pj_timestamp arrival);

/// Adds a round-trip time to the statistics of report blocks. `lsr` and `dlsr` are not 0.
void rtcp_add_report_rtt(pjmedia_rtcp_session* session, uint32_t lsr, uint32_t dlsr);
/// Takes the times that came with transport-wide feedback, in 1/65536 s: the peer's clock, the own clock as the last
/// feedback told it, and how long the peer had that feedback. Stamps the arrival.
void rtcp_take_feedback_times(pjmedia_rtcp_session* session, uint32_t peer_time, uint32_t echo, uint32_t delay);
