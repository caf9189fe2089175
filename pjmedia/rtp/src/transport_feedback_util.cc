/// Keeps what transport-wide feedback is made from, on both sides.

#include <pjmedia/transport_feedback_util.h>

#include <algorithm>
#include <bitset>
#include <cstdlib>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include "transport_feedback.h"

namespace {

// Serves both ends of the feedback. The receiver of packets marks arrivals with
// tfb_append_feedback, and tfb_build_rtcp or tfb_build_rtcp_body turns them into bodies, works out
// the loss ratio and forgets them. The sender notes what it sends with tfb_send_buffer_add, reads
// the bodies with tfb_parse_rtcp or tfb_parse_chunk, and has tfb_get_feedbacks look up the packets
// and fill in their arrival times; tfb_set_base_seq then drops those at the front. The two ends
// have a state and a mutex each, and meet only in the format of the bytes.
constexpr char SENDER[] = "transport_feedback_util.cc";

/// Packets from the oldest to the newest of one stream.
constexpr uint16_t MAX_SPAN = 339;
/// A power of two: so the place of a sequence number stays the same when the numbers wrap.
constexpr size_t SLOTS = 512;

/// The parts of the list begin with their type and length, 16 bits each.
constexpr size_t PART_HEADER_SIZE = 4;
enum part_type : uint16_t { PART_FEEDBACK = 0, PART_TIMES = 1 };
constexpr size_t TIMES_SIZE = 12;

// About 16.8 seconds. Parsed receive times are cut to this range, and complete_time finds the lost
// upper part again. It is a power of two so that a mask can do the cutting, for negative times
// too.
constexpr int64_t TIME_WRAP_US = 1 << 24;

// A ring addressed by sequence number modulo SLOTS. As MAX_SPAN is smaller than SLOTS, two packets
// of the current range cannot share a slot. An arrival time counts only where its bit in
// `received` is set, and the first and last number only while has_packets is true.
struct received_stream {
    uint32_t ssrc = 0;  ///< 0: free
    bool has_packets = false;
    uint16_t first_seq = 0;
    uint16_t last_seq = 0;
    bool has_reported = false;
    uint16_t last_reported_seq = 0;
    std::bitset<SLOTS> received;
    int64_t arrival_us[SLOTS] = {};
};

bool is_older(uint16_t seq, uint16_t than)
{
    // The signed difference survives the wrap: 65535 against 2 gives -3, so 65535 is the older
    // one.
    return static_cast<int16_t>(seq - than) < 0;
}

static_assert(PJMEDIA_RTCP_MAX_FEEDBACK == TFB_MAX_STREAMS * MAX_SPAN);

/// Reads one feedback body. `left` bounds what all bodies of a packet may tell of: nobody sent more.
pj_status_t parse_body(std::span<const uint8_t> data, std::span<pjmedia_feedback_packet> packets, uint32_t* count,
                       size_t* left)
{
    transport_feedback feedback;
    if (!feedback.parse(data.data(), data.size(), *left)) {
        PJ_LOG(1, SENDER, "Failed to parse a feedback chunk.");
        return PJ_EINVAL;
    }
    *left -= feedback.statuses().size();
    int64_t time_us = feedback.base_time_us();
    auto delta = feedback.deltas().begin();
    uint16_t seq = feedback.base_seq();
    for (const transport_feedback::status status : feedback.statuses()) {
        if (status != transport_feedback::NOT_RECEIVED) {
            // The packets stored so far stay valid and counted; the status differs from that of a
            // damaged body, so that tfb_parse_rtcp can go on.
            if (*count == packets.size()) {
                PJ_LOG(3, SENDER, "Can not fit all feedbacks in output array.");
                return PJ_ETOOSMALL;
            }
            // Needs no check for the end, because parse() reads exactly one delta for each status
            // other than NOT_RECEIVED.
            time_us += *delta++ * transport_feedback::TICK_US;
            packets[(*count)++] = {feedback.media_ssrc, seq, time_us & (TIME_WRAP_US - 1)};
        }
        seq++;
    }
    return PJ_SUCCESS;
}

}  // namespace

struct tfb_receive_state {
    pj_mutex_t* mutex = nullptr;
    received_stream streams[TFB_MAX_STREAMS];
};

pj_status_t tfb_create(pj_pool_t* pool, tfb_receive_state** receive_state, tfb_send_buffer** send_buffer)
{
    if (!pool)
        return pj_invalid_arg();

    pj_status_t status = PJ_SUCCESS;
    if (receive_state) {
        *receive_state = pj_pool_new<tfb_receive_state>(pool);
        status = *receive_state ? pj_mutex_create_recursive(pool, "tfbs-mutex", &(*receive_state)->mutex) : PJ_ENOMEM;
    }
    // After a failure above the pointer still has to be set to null, since tfb_destroy looks at it
    // to undo the rest.
    if (send_buffer) {
        *send_buffer = status == PJ_SUCCESS ? pj_pool_new<tfb_send_buffer>(pool) : nullptr;
        if (status == PJ_SUCCESS)
            status = *send_buffer ? pj_mutex_create_recursive(pool, "tfsb-mutex", &(*send_buffer)->mutex) : PJ_ENOMEM;
    }
    if (status != PJ_SUCCESS) {
        tfb_destroy(receive_state, send_buffer);
        return status;
    }
    if (send_buffer)
        pj_get_timestamp(&(*send_buffer)->time_base);
    return PJ_SUCCESS;
}

// Copes with objects that are missing or half made, and sets the pointers to null, so a second
// call does nothing. Only the mutexes are destroyed: the memory belongs to the pool.
void tfb_destroy(tfb_receive_state** receive_state, tfb_send_buffer** send_buffer)
{
    const auto destroy = [](auto** object) {
        if (object && *object && (*object)->mutex)
            pj_mutex_destroy((*object)->mutex);
        if (object)
            *object = nullptr;
    };
    destroy(receive_state);
    destroy(send_buffer);
}

void tfb_reset_all(tfb_receive_state* receive_state, tfb_send_buffer* send_buffer)
{
    if (receive_state) {
        pj_mutex_guard guard(receive_state->mutex);
        for (received_stream& stream : receive_state->streams)
            stream = {};
    }
    if (send_buffer) {
        pj_mutex_guard guard(send_buffer->mutex);
        // The index may keep its old links: with the count at 0 the packets behind them are too
        // old for find_packet, and as the numbering goes on, they stay so.
        send_buffer->count = 0;
    }
}

// ---- the receiver of packets ----

pj_status_t tfb_append_feedback(tfb_receive_state* state, uint32_t ssrc, uint16_t seq, int64_t arrival_us)
{
    if (!state)
        return pj_invalid_arg();

    pj_mutex_guard guard(state->mutex);
    const auto find = [&](uint32_t key) {
        return std::find_if(std::begin(state->streams), std::end(state->streams),
                            [&](const received_stream& s) { return s.ssrc == key; });
    };
    // A known stream comes first, then a free place. Streams keep their place until tfb_reset_all,
    // even after their packets were reported, so a new one fails when all places are taken.
    received_stream* stream = find(ssrc);
    if (stream == std::end(state->streams))
        stream = find(0);
    if (stream == std::end(state->streams))
        return PJ_EINVAL;
    stream->ssrc = ssrc;

    const uint16_t first = !stream->has_packets || is_older(seq, stream->first_seq) ? seq : stream->first_seq;
    const uint16_t last = !stream->has_packets || is_older(stream->last_seq, seq) ? seq : stream->last_seq;
    // With 100 as the first number, 438 still fits and 439 does not. The packet is then dropped
    // and the range stays as it was, yet the caller gets success.
    if (static_cast<uint16_t>(last - first) >= MAX_SPAN) {
        PJ_LOG(2, SENDER, "Could not find space to append a new transport feedback. seq %d, buf seq %d to %d", seq,
               stream->first_seq, stream->last_seq);
        return PJ_SUCCESS;
    }
    stream->has_packets = true;
    stream->first_seq = first;
    stream->last_seq = last;
    // A duplicate lands in the same slot: it counts once, with its latest arrival time.
    stream->received.set(seq % SLOTS);
    stream->arrival_us[seq % SLOTS] = arrival_us;
    return PJ_SUCCESS;
}

namespace {

struct loss_count {
    uint32_t expected = 0;
    uint32_t lost = 0;

    float ratio() const { return expected ? static_cast<float>(lost) / static_cast<float>(expected) : 0; }
};

/// Counts each packet once: a late one may belong to a range that was reported before.
void count_losses(const received_stream& stream, loss_count* losses)
{
    // If 50 was reported and the range is now 48 to 55, counting starts at 51 and expects five
    // packets. If all of them are late, the loop does not run.
    uint16_t seq = stream.first_seq;
    if (stream.has_reported && !is_older(stream.last_reported_seq, seq))
        seq = static_cast<uint16_t>(stream.last_reported_seq + 1);
    for (; !is_older(stream.last_seq, seq); seq++) {
        losses->expected++;
        losses->lost += !stream.received[seq % SLOTS];
    }
}

/// Returns the length, 0 when there is no room.
size_t write_feedback(const received_stream& stream, std::span<uint8_t> out)
{
    transport_feedback feedback;
    feedback.sender_ssrc = 1;
    feedback.media_ssrc = stream.ssrc;
    feedback.set_base(stream.first_seq, stream.arrival_us[stream.first_seq % SLOTS]);
    for (uint16_t seq = stream.first_seq; !is_older(stream.last_seq, seq); seq++) {
        // Missing packets are just skipped: add_received_packet fills the gap when the next
        // received one comes.
        if (stream.received[seq % SLOTS])
            feedback.add_received_packet(seq, stream.arrival_us[seq % SLOTS]);
    }
    const size_t length = feedback.build(out.data(), out.size());
    if (length == 0)
        PJ_LOG(2, SENDER, "Does not have enough space to build a transport feedback chunk.");
    return length;
}

// Keeps the last number for count_losses. The arrival times can stay, as they mean nothing without
// their bits.
void forget_packets(received_stream* stream)
{
    stream->has_reported = true;
    stream->last_reported_seq = stream->last_seq;
    stream->has_packets = false;
    stream->received.reset();
}

std::span<uint8_t> behind(std::span<uint8_t> out, size_t offset)
{
    // An offset past the end gives an empty span, on which build() returns 0 for lack of room.
    return out.subspan(std::min(offset, out.size()));
}

void write_part_header(uint8_t* out, part_type type, size_t length)
{
    write_be16(out, type);
    write_be16(out + 2, static_cast<uint16_t>(length));
}

}  // namespace

pj_status_t tfb_build_rtcp(tfb_receive_state* state, const tfb_times& times, std::span<uint8_t> out, size_t* length,
                           float* loss_ratio)
{
    if (!state || !length || !loss_ratio)
        return pj_invalid_arg();

    pj_mutex_guard guard(state->mutex);
    loss_count losses;
    size_t position = 0;
    for (received_stream& stream : state->streams) {
        if (!stream.has_packets)
            continue;
        count_losses(stream, &losses);
        // The body is written first, behind the place of its header; if it does not fit, the
        // position stays and the next stream may try. An empty `out` asks for the loss ratio
        // alone, and the packets are forgotten all the same.
        const size_t body = out.empty() ? 0 : write_feedback(stream, behind(out, position + PART_HEADER_SIZE));
        if (body > 0) {
            write_part_header(&out[position], PART_FEEDBACK, body);
            position += PART_HEADER_SIZE + body;
        }
        forget_packets(&stream);
    }
    *loss_ratio = losses.ratio();

    // The times go only with at least one feedback, and only if header and times fit together.
    // Their order is the one in which tfb_parse_rtcp reads them.
    if (position > 0 && out.size() - position >= PART_HEADER_SIZE + TIMES_SIZE) {
        write_part_header(&out[position], PART_TIMES, TIMES_SIZE);
        position += PART_HEADER_SIZE;
        for (const uint32_t time : {times.own_time, times.echo, times.delay}) {
            write_be32(&out[position], time);
            position += 4;
        }
    }
    *length = position;
    return out.empty() || position > 0 ? PJ_SUCCESS : PJ_EIGNORED;
}

// For a single stream, the first that got a place, and without part headers: the counterpart of
// tfb_parse_chunk.
pj_status_t tfb_build_rtcp_body(tfb_receive_state* state, std::span<uint8_t> out, size_t* length, float* loss_ratio)
{
    if (!state || !length || !loss_ratio)
        return pj_invalid_arg();

    pj_mutex_guard guard(state->mutex);
    received_stream* stream = &state->streams[0];
    loss_count losses;
    *length = 0;
    if (stream->has_packets) {
        count_losses(*stream, &losses);
        *length = write_feedback(*stream, out);
        forget_packets(stream);
    }
    *loss_ratio = losses.ratio();
    return *length > 0 ? PJ_SUCCESS : PJ_EIGNORED;
}

// ---- the sender of packets ----

namespace {

size_t index_of(uint32_t ssrc, uint16_t seq)
{
    // Different packets may get the same entry, so an entry is the head of a chain that goes on
    // through `older`.
    return (ssrc * 2654435761u >> 16 ^ seq) % TFB_INDEX_SIZE;
}

/// How many packets ago it was sent, from 1 on; 0 when it is not in the buffer.
uint32_t find_packet(const tfb_send_buffer& buffer, uint32_t ssrc, uint16_t seq)
{
    uint32_t last_age = 0;
    // Links are slots plus one, so 0 ends the chain. It runs from new to old: with next_number at
    // 500, packet 497 has age 3, and the ages behind it must be larger. An age that does not grow
    // belongs to a slot used again, and stopping there also prevents endless loops.
    for (uint16_t link = buffer.index[index_of(ssrc, seq)]; link != 0;) {
        const tfb_sent_packet& packet = buffer.packets[link - 1];
        const uint32_t age = buffer.next_number - packet.number;
        // What is too old has left the buffer, and its slot may hold a newer packet by now.
        if (age > buffer.count || age <= last_age)
            return 0;
        if (packet.seq == seq && packet.ssrc == ssrc)
            return age;
        last_age = age;
        link = packet.older;
    }
    return 0;
}

/// Of the times that end with these 24 bits, the one nearest to `expected_us`.
int64_t complete_time(int64_t time_us, int64_t expected_us)
{
    // Adds the nearest number of whole wraps: time 100 with 16,777,300 expected is 16,777,200
    // short, which rounds to one wrap and gives 16,777,316.
    const int64_t distance = expected_us - time_us;
    return time_us + (distance + (distance < 0 ? -TIME_WRAP_US : TIME_WRAP_US) / 2) / TIME_WRAP_US * TIME_WRAP_US;
}

/// Packets take about as long as the last one did, however long the feedback was silent.
int64_t arrival_of(tfb_send_buffer* buffer, const tfb_sent_packet& packet, int64_t time_us)
{
    // The first time gets one wrap more: earlier ones may follow, and no arrival is 0 or less.
    const int64_t expected_us =
        buffer->last_arrival_us == 0
            ? TIME_WRAP_US + time_us
            : buffer->last_arrival_us + (packet.send_time_ms - buffer->last_send_time_ms) * 1000;
    // If the last packet arrived at 20,000,000 us and this one was sent 40 ms after it, 20,040,000
    // is expected. Both fields must change together, as the next estimate measures from this pair.
    buffer->last_arrival_us = complete_time(time_us, expected_us);
    buffer->last_send_time_ms = packet.send_time_ms;
    return buffer->last_arrival_us;
}

}  // namespace

pj_status_t tfb_send_buffer_add(tfb_send_buffer* buffer, uint32_t ssrc, uint16_t seq, uint32_t size, pj_timestamp now,
                                uint16_t* transport_seq)
{
    if (!buffer)
        return pj_invalid_arg();

    pj_mutex_guard guard(buffer->mutex);
    const auto now_ms = static_cast<int64_t>(pj_elapsed_msec64(&buffer->time_base, &now));
    // The ring is in the order of sending, so the search can end at the first packet that is young
    // enough.
    while (buffer->count > 0 && now_ms - buffer->packets[buffer->first].send_time_ms > TFB_MAX_SENT_AGE_MS) {
        buffer->first = (buffer->first + 1) % TFB_MAX_SENT_PACKETS;
        buffer->count--;
    }
    if (buffer->count == TFB_MAX_SENT_PACKETS)
        return PJ_ETOOSMALL;

    // A caller that passes transport_seq gets the buffer's own running number, and the packet is
    // stored and looked up under that instead of the given one. A full buffer returns before this
    // and uses up no number.
    if (transport_seq)
        *transport_seq = seq = buffer->next_seq;
    buffer->next_seq++;
    const uint32_t slot = (buffer->first + buffer->count) % TFB_MAX_SENT_PACKETS;
    uint16_t& newest = buffer->index[index_of(ssrc, seq)];
    // The former head of the chain must be saved as `older` before the entry is overwritten below.
    // The arrival time begins at 0, which no real arrival can be.
    buffer->packets[slot] = {ssrc, seq, size, now_ms, 0, buffer->next_number++, newest};
    newest = static_cast<uint16_t>(slot + 1);
    buffer->count++;
    return PJ_SUCCESS;
}

pj_status_t tfb_parse_rtcp(std::span<const uint8_t> data, std::span<pjmedia_feedback_packet> packets, uint32_t* count,
                           tfb_times* times)
{
    if (!count || !times)
        return pj_invalid_arg();

    *count = 0;
    size_t left = TFB_MAX_SENT_PACKETS;
    pj_status_t status = PJ_SUCCESS;
    while (data.size() >= PART_HEADER_SIZE) {
        const uint16_t type = read_be16(&data[0]);
        const size_t length = read_be16(&data[2]);
        data = data.subspan(PART_HEADER_SIZE);
        if (length > data.size())
            return PJ_EINVAL;

        if (type == PART_FEEDBACK) {
            // All bodies draw on the same `left`, so many small ones cannot tell of more packets
            // than one large one could.
            const pj_status_t chunk_status = parse_body(data.first(length), packets, count, &left);
            if (chunk_status == PJ_EINVAL)
                return chunk_status;
            // Too many packets: the times behind them are still wanted.
            if (chunk_status != PJ_SUCCESS)
                status = chunk_status;
        } else if (type == PART_TIMES) {
            size_t position = 0;
            for (uint32_t* time : {&times->own_time, &times->echo, &times->delay}) {
                // A short part fills the times that fit and leaves the others as the caller had
                // them.
                if (length - position < 4)
                    break;
                *time = read_be32(&data[position]);
                position += 4;
            }
        }
        // Goes on by the announced length, whatever was read of it, which also skips parts of
        // unknown type.
        data = data.subspan(length);
    }
    return status;
}

pj_status_t tfb_parse_chunk(std::span<const uint8_t> data, std::span<pjmedia_feedback_packet> packets, uint32_t* count)
{
    size_t left = TFB_MAX_SENT_PACKETS;
    // Packets are stored behind the *count that are there already, so the caller must set it
    // first; tfb_parse_rtcp does that itself.
    return parse_body(data, packets, count, &left);
}

pj_status_t tfb_get_feedbacks(tfb_send_buffer* buffer, std::span<const pjmedia_feedback_packet> packets,
                              uint32_t* first, uint32_t* last)
{
    if (!buffer || !first || !last)
        return pj_invalid_arg();

    // Offsets count from the oldest packet, which has 0, while the newest has count - 1. They are
    // compared instead of slots because the ring may wrap in between. The start value is no valid
    // offset and so tells that nothing was found.
    uint32_t lowest = buffer->count;
    uint32_t highest = 0;
    for (const pjmedia_feedback_packet& packet : packets) {
        const uint32_t age = find_packet(*buffer, packet.ssrc, packet.seq);
        if (age == 0)
            continue;
        const uint32_t offset = buffer->count - age;
        tfb_sent_packet* sent = &buffer->packets[(buffer->first + offset) % TFB_MAX_SENT_PACKETS];
        sent->arrival_time_ms = (arrival_of(buffer, *sent, packet.receive_time_us) + 500) / 1000;
        lowest = std::min(lowest, offset);
        highest = std::max(highest, offset);
    }
    if (lowest == buffer->count)
        return PJ_EIGNORED;
    *first = (buffer->first + lowest) % TFB_MAX_SENT_PACKETS;
    *last = (buffer->first + highest) % TFB_MAX_SENT_PACKETS;
    return PJ_SUCCESS;
}

pj_status_t tfb_set_base_seq(tfb_send_buffer* buffer, uint32_t last)
{
    if (!buffer || last >= TFB_MAX_SENT_PACKETS)
        return pj_invalid_arg();

    // Counts the packets from the oldest up to `last`, over the end of the ring if need be: from
    // the second last slot to slot 1 these are 4. The added size keeps the unsigned difference
    // from going below zero.
    const uint32_t dropped = (last + TFB_MAX_SENT_PACKETS - buffer->first) % TFB_MAX_SENT_PACKETS + 1;
    // Such a slot holds no packet of the buffer, which then stays as it was. An empty buffer
    // always ends here, since at least one would be dropped.
    if (dropped > buffer->count)
        return pj_invalid_arg();
    buffer->first = (last + 1) % TFB_MAX_SENT_PACKETS;
    buffer->count -= dropped;
    return PJ_SUCCESS;
}
