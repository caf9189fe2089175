#pragma once

/// Transport-wide feedback: the receiver of packets notes when each one came and tells the sender, who keeps a list of
/// what it sent and so learns how each packet travelled.
///
/// Packets are known by their stream's SSRC and a number: the transport-wide one when they carry it, else the RTP
/// sequence number. Each operation takes the lock it needs, unless it says otherwise.

#include <span>

#include <pj/sync.h>
#include <pjmedia/rtcp_stat.h>

constexpr size_t TFB_MAX_STREAMS = 4;
constexpr size_t TFB_MAX_SENT_PACKETS = 3400;
constexpr int64_t TFB_MAX_SENT_AGE_MS = 9999;
constexpr size_t TFB_INDEX_SIZE = 4096;  ///< a power of two

/// Packets that came, until the next feedback tells of them.
struct tfb_receive_state;

struct tfb_sent_packet {
    uint32_t ssrc = 0;
    uint16_t seq = 0;
    uint32_t size = 0;
    int64_t send_time_ms = 0;     ///< since the buffer was made
    int64_t arrival_time_ms = 0;  ///< on the peer's clock; 0: not known
    uint32_t number = 0;          ///< of all packets that were sent
    uint16_t older = 0;           ///< 1 + the slot of the one before it that stands in the same place of the index
};

/// Packets that were sent, oldest first; a ring.
struct tfb_send_buffer {
    pj_mutex_t* mutex = nullptr;  ///< guards everything here
    pj_timestamp time_base;
    tfb_sent_packet packets[TFB_MAX_SENT_PACKETS];
    uint32_t first = 0;
    uint32_t count = 0;
    uint16_t next_seq = 0;  ///< transport-wide
    uint32_t next_number = 0;
    uint16_t index[TFB_INDEX_SIZE] = {};  ///< by stream and sequence number: 1 + the slot of the newest such packet

    // The last packet that feedback told of. It completes the 24 bits of the next arrival.

    int64_t last_send_time_ms = 0;
    int64_t last_arrival_us = 0;  ///< 0: there was none
};

/// The clocks of both sides, in 1/65536 s, for measuring the round trip.
struct tfb_times {
    uint32_t own_time = 0;
    uint32_t echo = 0;   ///< the other side's time as its last feedback told it
    uint32_t delay = 0;  ///< since that feedback came
};

/// Either output may be left out. Both live in the pool until tfb_destroy().
pj_status_t tfb_create(pj_pool_t* pool, tfb_receive_state** receive_state, tfb_send_buffer** send_buffer);
/// Sets both pointers to none.
void tfb_destroy(tfb_receive_state** receive_state, tfb_send_buffer** send_buffer);
/// Forgets all packets and streams. Either may be none.
void tfb_reset_all(tfb_receive_state* receive_state, tfb_send_buffer* send_buffer);

// ---- the receiver of packets ----

/// PJ_EINVAL when there are packets of TFB_MAX_STREAMS other streams.
pj_status_t tfb_append_feedback(tfb_receive_state* state, uint32_t ssrc, uint16_t seq, int64_t arrival_us);
/// Writes what RTCP carries: a list with one part for each stream, and the times. Forgets the packets. PJ_EIGNORED when
/// there is nothing to tell. With an empty `out` the packets only count for the share of them that was lost.
pj_status_t tfb_build_rtcp(tfb_receive_state* state, const tfb_times& times, std::span<uint8_t> out, size_t* length,
                           float* loss_ratio);
/// The same for peers that speak the published format: one feedback body, about the first stream.
pj_status_t tfb_build_rtcp_body(tfb_receive_state* state, std::span<uint8_t> out, size_t* length, float* loss_ratio);

// ---- the sender of packets ----

/// PJ_ETOOSMALL when the buffer is full. When `transport_seq` is asked for, the packet is known by that number and not
/// by `seq`.
pj_status_t tfb_send_buffer_add(tfb_send_buffer* buffer, uint32_t ssrc, uint16_t seq, uint32_t size, pj_timestamp now,
                                uint16_t* transport_seq);

/// Reads what tfb_build_rtcp() wrote; times that are missing stay as they are. `count` is the number of packets that
/// `packets` received. PJ_ETOOSMALL when there were more, and PJ_EINVAL when the data is damaged.
pj_status_t tfb_parse_rtcp(std::span<const uint8_t> data, std::span<pjmedia_feedback_packet> packets, uint32_t* count,
                           tfb_times* times);
/// Reads one feedback body and adds to the `count` packets that are there.
pj_status_t tfb_parse_chunk(std::span<const uint8_t> data, std::span<pjmedia_feedback_packet> packets, uint32_t* count);

// The caller also keeps the mutex between these two, while it looks at the packets in between.

/// Enters the arrival times. `first` and `last` become the indexes in the ring between which all those packets lie.
/// PJ_EIGNORED when none of them is in the buffer.
pj_status_t tfb_get_feedbacks(tfb_send_buffer* buffer, std::span<const pjmedia_feedback_packet> packets,
                              uint32_t* first, uint32_t* last) PJ_UNDER(buffer->mutex);
/// Drops the packets up to and including that index.
pj_status_t tfb_set_base_seq(tfb_send_buffer* buffer, uint32_t last) PJ_UNDER(buffer->mutex);
