#pragma once

/// Receive-side estimators of bandwidth: what does the path from the peer give, as the arrival of its packets tells?
///
/// Streams attach to an estimator and feed it. It also runs on the sender's side, on what transport-wide feedback tells
/// of the packets that were sent. An estimator locks itself; any thread may use it. Where there is none, nothing
/// happens and the answer is 0 or none.
///
/// Rates are in bits per second.

#include <span>

#include <pj/types.h>
#include <pjmedia/utils/optional_call.h>

struct pjmedia_rtp_ext_info;
struct pjmedia_rtp_header;
struct sender_bwe;
struct tfb_send_buffer;

/// What an estimator learns of each packet: one that was received, or one that the other side told to have received.
struct rbwe_packet_info {
    uint32_t ssrc = 0;
    uint16_t seq = 0;
    uint32_t size = 0;            ///< bytes that count
    int64_t send_time_ms = 0;     ///< on the sender's clock
    int64_t arrival_time_ms = 0;  ///< on the receiver's clock; below 1: now
};

/// Tells of a received packet, with `clock_rate` the one of its timestamps.
void pjmedia_rtp_fill_rx_pkt_info(const pjmedia_rtp_header* header, const pjmedia_rtp_ext_info* ext_info,
                                  uint32_t clock_rate, uint32_t size, int64_t arrival_us, rbwe_packet_info* out);

/// The answer of some estimators that have no estimate yet; others answer 0.
constexpr uint32_t RBWE_NO_ESTIMATE = 0xFFFFFFFF;

struct rbwe_op;
struct rbwe_stream_op;

/// The start of every estimator's record.
struct rbwe {
    const rbwe_op* op = nullptr;
};

/// The start of the record of every stream that feeds an estimator. It lives in the estimator's pool, also when it was
/// detached.
struct rbwe_stream {
    const rbwe_stream_op* op = nullptr;
    rbwe* owner = nullptr;
    bool is_audio = false;
};

/// The functions below tell what each does.
struct rbwe_op {
    void (*destroy)(rbwe* bwe) = nullptr;
    rbwe_stream* (*attach_stream)(rbwe* bwe, uint32_t clock_rate, bool is_audio) = nullptr;
    void (*update_rtt)(rbwe* bwe, uint32_t rtt_ms) = nullptr;
    void (*process)(rbwe* bwe) = nullptr;
    uint32_t (*get_estimate)(rbwe* bwe) = nullptr;
    uint32_t (*get_last_estimate)(rbwe* bwe) = nullptr;
    void (*reset)(rbwe* bwe) = nullptr;
    void (*transport_changed)(rbwe* bwe) = nullptr;
    void (*on_rx_rtp_marker)(rbwe* bwe) = nullptr;
};

struct rbwe_stream_op {
    void (*detach)(rbwe_stream* stream) = nullptr;
    void (*set_stream_offset)(rbwe_stream* stream, uint32_t ntp_time, uint32_t rtp_timestamp) = nullptr;
    void (*incoming_packets)(rbwe_stream* stream, std::span<const rbwe_packet_info> packets) = nullptr;
    pj_status_t (*configure_bitrates)(rbwe_stream* stream, uint32_t min, uint32_t max) = nullptr;
    void (*set_bitrate)(rbwe_stream* stream, uint32_t bitrate) = nullptr;
};

// ---- the estimator ----

/// Its records stay in their pool.
inline void bwe_destroy(rbwe* bwe)
{
    pj_tell(bwe, &rbwe_op::destroy);
}
/// `clock_rate`, in Hz, is that of the stream's RTP timestamps. None when the estimator doesn't go by such streams.
inline rbwe_stream* bwe_attach_stream(rbwe* bwe, uint32_t clock_rate, bool is_audio)
{
    return pj_ask(bwe, &rbwe_op::attach_stream, nullptr, clock_rate, is_audio);
}
/// 0 ms are ignored.
inline void bwe_update_rtt(rbwe* bwe, uint32_t rtt_ms)
{
    pj_tell(bwe, &rbwe_op::update_rtt, rtt_ms);
}
/// Brings the estimate up to date, between packets.
inline void bwe_process(rbwe* bwe)
{
    pj_tell(bwe, &rbwe_op::process);
}
/// 0 or RBWE_NO_ESTIMATE while there is none.
inline uint32_t bwe_get_estimate(rbwe* bwe)
{
    return pj_ask(bwe, &rbwe_op::get_estimate, 0);
}
/// The floor: what the attached streams need together.
inline uint32_t bwe_get_last_estimate(rbwe* bwe)
{
    return pj_ask(bwe, &rbwe_op::get_last_estimate, 0);
}
/// The peer's clock, or its estimate of this side, starts anew.
inline void bwe_reset(rbwe* bwe)
{
    pj_tell(bwe, &rbwe_op::reset);
}
/// Packets take another path from now on.
inline void bwe_transport_changed(rbwe* bwe)
{
    pj_tell(bwe, &rbwe_op::transport_changed);
}
/// An audio packet with the marker bit came: the peer speaks after a pause.
inline void bwe_on_rx_rtp_marker(rbwe* bwe)
{
    pj_tell(bwe, &rbwe_op::on_rx_rtp_marker);
}

// ---- its streams ----

inline void bwe_detach_stream(rbwe_stream* stream)
{
    pj_tell(stream, &rbwe_stream_op::detach);
}
/// From a sender report: its NTP time, the middle 32 bits, and the RTP timestamp of the same moment.
inline void bwe_set_stream_offset(rbwe_stream* stream, uint32_t ntp_time, uint32_t rtp_timestamp)
{
    pj_tell(stream, &rbwe_stream_op::set_stream_offset, ntp_time, rtp_timestamp);
}
inline void bwe_stream_incoming_packet(rbwe_stream* stream, const rbwe_packet_info* packet)
{
    pj_tell(stream, &rbwe_stream_op::incoming_packets, {packet, 1});
}
/// -1 when that can't be.
pj_status_t bwe_stream_configure_bitrates(rbwe_stream* stream, uint32_t min, uint32_t max);
/// The estimate is at least this from now on, until packets tell otherwise.
inline void bwe_stream_set_bitrate(rbwe_stream* stream, uint32_t bitrate)
{
    pj_tell(stream, &rbwe_stream_op::set_bitrate, bitrate);
}

// ---- on the sender's side ----

/// Feeds the estimator with those packets from index `first` to `last` that feedback told of, and tells its estimate to
/// the sender's. The caller holds the buffer's mutex. All but the buffer may be none.
void bwe_process_feedback_ring(const tfb_send_buffer* buffer, uint32_t first, uint32_t last, rbwe* bwe,
                               rbwe_stream* stream, sender_bwe* sender);
