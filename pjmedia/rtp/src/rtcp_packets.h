#pragma once

/// What the files of RTCP share: how packets begin, a reader for each kind, and the clock.

#include <span>

#include <pj/big_endian.h>
#include <pj/time.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_kinds.h>

// ---- kinds ----

/// What tells a packet's kind. Feedback has a format, and that of the application four letters.
struct rtcp_kind {
    uint8_t type = 0;
    uint8_t format = 0;
    char letters[5] = {};

    bool operator==(const rtcp_kind&) const = default;
};
#define RTCP_KIND(name, type, format, letters, flag, reader) constexpr rtcp_kind RTCP_##name = {type, format, letters};
#include "rtcp_kinds.def"
#undef RTCP_KIND

// ---- writing ----

/// How every writer begins: clears `length` bytes of the caller's buffer and sets `size`, its room, to them.
/// PJ_ETOOSMALL, logged with the name of the packet, when they don't fit, and PJ_EINVAL for a missing argument; nothing
/// is written then.
pj_status_t rtcp_begin_packet(const pjmedia_rtcp_session* session, uint8_t* buffer, size_t* size, size_t length,
                              const char* name);
/// The first 8 bytes. `count` is that of the report blocks or a feedback format, 4 bits; `length` a multiple of 4.
void pjmedia_rtcp_build_common_header(const pjmedia_rtcp_sender* sender, const rtcp_kind& kind, uint8_t count,
                                      size_t length, uint8_t* packet);
/// The first 12 bytes of feedback about the session's peer.
void pjmedia_rtcp_build_fb_header(const pjmedia_rtcp_session* session, const rtcp_kind& kind, size_t length,
                                  uint8_t* packet);

// ---- reading ----

/// What the stream told of the compound: see pjmedia_rtcp_parse_compound().
struct rtcp_reading {
    bool ignore_peer_estimate = false;
    bool is_video = false;
    uint32_t features = 0;
};

/// The walk through a compound gives each reader one whole packet: at least 8 bytes, 12 of feedback, and 16 of that of
/// the application. Of feedback it has checked the SSRCs; the application's is about no stream. Readers leave what they
/// find in the session, and log what is wrong.
using rtcp_reader = void(pjmedia_rtcp_session* session, std::span<uint8_t> packet, const rtcp_reading& reading);
#define RTCP_KIND(name, type, format, letters, flag, reader) rtcp_reader reader;
#include "rtcp_kinds.def"
#undef RTCP_KIND

void rtcp_log_fb_pkt(const pjmedia_rtcp_session* session, std::span<const uint8_t> packet, const char* text);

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
