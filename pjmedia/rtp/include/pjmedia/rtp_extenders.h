#pragma once

/// The kinds of header extensions that streams send.
///
/// An extender is made in its stream's pool, attached to the stream's RTP session and given its values before each
/// packet. Making one fails with PJ_ENOMEM only. Calls that get no extender, or one of another kind, change nothing.

#include <pjmedia/rtp_ext.h>

/// Switches an extender of one of the kinds that are sent only while they are enabled.
void rtp_extender_set_enabled(pjmedia_rtp_extender* ext, bool enabled);
bool rtp_extender_get_enabled(const pjmedia_rtp_extender* ext);

// ---- facts about the packet ----

/// How loud the packet is. Off at first.
pj_status_t audio_level_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
/// `level`: 0 (loudest) to 127 (silence).
void audio_level_extender_set_level(pjmedia_rtp_extender* ext, bool has_voice, uint8_t level);

pj_status_t media_frame_info_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
/// Flags of the frame. With 0x80, which doesn't travel, a packet goes without them when no other flag is set.
void media_frame_info_extender_set(pjmedia_rtp_extender* ext, uint8_t flags);

/// Tells where the audio packet begins that travels behind the payload. On at first.
pj_status_t audio_piggyback_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
void audio_piggyback_extender_set_enable(pjmedia_rtp_extender* ext, bool enable);

/// Checksum of a decoded frame. Off at first.
pj_status_t crc_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
void crc_extender_set_crc(pjmedia_rtp_extender* ext, uint16_t crc);

/// The bandwidths that the sender begins with.
pj_status_t initial_bandwidth_extender_create(pj_pool_t* pool, uint32_t uplink_bps, uint32_t downlink_bps, bool enabled,
                                              pjmedia_rtp_extender** out);

/// Marks packets that measure the bandwidth. Off at first.
pj_status_t probing_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
void probing_extender_set_cluster(pjmedia_rtp_extender* ext, uint8_t cluster_id, uint8_t index);

/// How long after its timestamp a packet is sent. Both bases name the same moment.
pj_status_t short_offset_extender_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t rtp_ts_base,
                                         const pj_timestamp* ts_base, bool precise, bool write_at_build,
                                         pjmedia_rtp_extender** out);

pj_status_t transport_seq_num_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
void transport_seq_num_extender_set(pjmedia_rtp_extender* ext, uint16_t seq);

// ---- feedback and control ----

/// The handshake that ramps the bitrate up.
pj_status_t fast_ramp_extender_create(pj_pool_t* pool, bool write_at_build, pjmedia_rtp_extender** out);
/// `with_rate`: what fast_ramp_extender_set_rate() told goes along.
void fast_ramp_extender_set_mode(pjmedia_rtp_extender* ext, bool enabled, bool with_rate);
void fast_ramp_extender_set_state(pjmedia_rtp_extender* ext, uint8_t a, uint8_t b);
/// The packet carries this side's clock, or else the time since the reference plus the offset. No reference keeps the
/// old one.
void fast_ramp_extender_set_timing(pjmedia_rtp_extender* ext, bool own_clock, uint32_t offset_ms,
                                   const pj_timestamp* reference);
/// `rate`: units of 1,024 bits per second.
void fast_ramp_extender_set_rate(pjmedia_rtp_extender* ext, uint8_t stop, uint16_t rate);

constexpr uint32_t RTP_EXT_NO_BITRATE = 0xFFFFFFFF;

/// The receiver's bandwidth estimate. Off at first.
pj_status_t fast_remb_extender_create(pj_pool_t* pool, uint32_t send_interval_ms, bool is_video,
                                      pjmedia_rtp_extender** out);
void fast_remb_extender_set_enable(pjmedia_rtp_extender* ext, bool enable);
/// With `force` it doesn't wait for the interval.
pj_status_t fast_remb_extender_set_bitrate(pjmedia_rtp_extender* ext, uint32_t bitrate, bool force);

/// A short receiver report. Off at first. What the setters tell is sent once.
pj_status_t fast_rr_extender_create(pj_pool_t* pool, uint32_t send_interval_ms, uint32_t forced_min_interval_ms,
                                    pjmedia_rtp_extender** out);
void fast_rr_extender_set_enable(pjmedia_rtp_extender* ext, bool enable);
pj_status_t fast_rr_extender_set_send_interval(pjmedia_rtp_extender* ext, uint32_t interval_ms);

/// The last sender report that came: its middle 32 bits of NTP time (0: none) and when it came.
struct rtp_last_sr {
    uint32_t lsr = 0;
    pj_timestamp arrival;
};
/// With `force` these three wait only for the shorter interval.
pj_status_t fast_rr_extender_set_lsr(pjmedia_rtp_extender* ext, const rtp_last_sr& last_sr, bool force);
/// `loss`: of 256.
pj_status_t fast_rr_extender_set_lsr_loss(pjmedia_rtp_extender* ext, const rtp_last_sr& last_sr, uint8_t loss,
                                          uint32_t total_lost, bool force);
/// `bitrate` may be RTP_EXT_NO_BITRATE.
pj_status_t fast_rr_extender_set_report(pjmedia_rtp_extender* ext, const rtp_last_sr& last_sr, uint8_t loss,
                                        uint32_t total_lost, uint32_t bitrate, bool force);

/// Long-term references of video frames.
pj_status_t ltr_index_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out);
/// Whether the index of the frame is sent, and which.
void ltr_index_extender_set_enable(pjmedia_rtp_extender* ext, bool enable);
void ltr_index_extender_set_field_a(pjmedia_rtp_extender* ext, uint8_t value);
/// Whether the reference that the frame was made from is sent, and which.
void ltr_index_extender_set_flags(pjmedia_rtp_extender* ext, bool enable);
void ltr_index_extender_set_field_b(pjmedia_rtp_extender* ext, uint8_t value);
/// Only the extended form carries acknowledgements. The kind is sent while either switch is on.
void ltr_index_extender_set_frame(pjmedia_rtp_extender* ext, bool extended, bool switch1, bool switch2);
/// An LTR id with the sequence number of its packet, one pair for each direction. The outgoing pair is sent with every
/// packet until it is cleared; the other is only kept here.
void ltr_index_extender_set(pjmedia_rtp_extender* ext, uint8_t ltr_id, uint16_t rtp_seq, bool outgoing);
void ltr_index_extender_clear(pjmedia_rtp_extender* ext, bool outgoing);
/// False, and zeros, when there is none.
bool ltr_index_extender_get(pjmedia_rtp_extender* ext, uint8_t* ltr_id, uint16_t* rtp_seq, bool outgoing);

struct rtp_stream_subscription {
    uint32_t ssrc[4] = {};
    uint8_t count = 0;
    bool subscribe = false;
};
/// Tells a peer which of its streams are wanted. Each update is sent with every packet for `hold_ms`.
pj_status_t stream_subscription_extender_create(pj_pool_t* pool, uint32_t hold_ms, pjmedia_rtp_extender** out);
pj_status_t stream_subscription_extender_update(pjmedia_rtp_extender* ext, const rtp_stream_subscription& request);

/// How the peer's packets arrive. First sent after one interval.
pj_status_t loss_info_extender_create(pj_pool_t* pool, uint32_t send_interval_ms, pjmedia_rtp_extender** out);
/// `loss_fraction`: of 256. `longest_loss_run`: packets.
void loss_info_extender_set(pjmedia_rtp_extender* ext, uint8_t loss_fraction, uint8_t longest_loss_run);
