/// Reads and writes the bodies of transport-wide feedback.

#include "transport_feedback.h"

#include <algorithm>

#include <pj/big_endian.h>
#include <pj/log.h>

namespace {

// Packs which packets arrived, and when, into the compact body of a feedback packet, and unpacks
// it again. For sending, set_base comes first, add_received_packet then collects packets in rising
// order, and build turns them into chunks and bytes. For receiving, parse fills the same two
// vectors from the bytes. They hold one status for each number of the range but one delta for each
// received packet, so a reader has to walk them at different speeds.
constexpr char SENDER[] = "transport_feedback.cc";

// Two SSRCs of 4 bytes, base number and packet count of 2 each, 3 bytes of base time and 1 of
// feedback number.
constexpr size_t HEADER_SIZE = 16;
constexpr size_t CHUNK_SIZE = 2;
constexpr size_t MAX_STATUSES = 0xFFFF;
constexpr int MAX_SMALL_DELTA = 0xFF;

// A chunk tells of several packets: of a run of equal statuses, or of one or two bits for each packet.
constexpr uint16_t VECTOR_BIT = 0x8000;
// Two bits mark a vector and leave 14, enough for 14 statuses of one bit or 7 of two. A run has
// the top bit clear, then two bits of status and 13 of length, hence at most 8191.
constexpr uint16_t TWO_BIT_VECTOR_BITS = 0xC000;
constexpr int RUN_STATUS_SHIFT = 13;
constexpr uint16_t MAX_RUN = 0x1FFF;
constexpr size_t ONE_BIT_CAPACITY = 14;
constexpr size_t TWO_BIT_CAPACITY = 7;

using status = transport_feedback::status;

status status_from_bits(uint32_t bits)
{
    // Two bits can also say 3, which is no status. It reads as not received, so no delta is
    // expected for it.
    return bits <= transport_feedback::LARGE_DELTA ? static_cast<status>(bits) : transport_feedback::NOT_RECEIVED;
}

/// The next chunk for the statuses from `first` on, and how many of them it covers.
uint16_t encode_chunk(const std::vector<status>& statuses, size_t first, size_t* covered)
{
    const auto begin = statuses.begin() + static_cast<ptrdiff_t>(first);
    const size_t left = statuses.size() - first;
    const auto run_end = std::find_if(begin, statuses.end(), [&](status s) { return s != *begin; });
    const size_t run = static_cast<size_t>(run_end - begin);

    // A run chunk wins when it covers more than a vector could: 8 large deltas exceed the 7 of a
    // two-bit vector. It also wins at equal length if other statuses follow, as with 14 missing
    // packets out of 17. A run of 20 small deltas becomes 0x2014.
    const size_t capacity = *begin == transport_feedback::LARGE_DELTA ? TWO_BIT_CAPACITY : ONE_BIT_CAPACITY;
    if (run > capacity || (run == capacity && run < left)) {
        *covered = std::min<size_t>(run, MAX_RUN);
        return static_cast<uint16_t>(*begin << RUN_STATUS_SHIFT | *covered);
    }

    const auto window_end = begin + static_cast<ptrdiff_t>(std::min(left, ONE_BIT_CAPACITY));
    // One bit cannot express a large delta, so one among the next 14 statuses forces two bits,
    // even if it lies behind the 7 that are then covered.
    const bool two_bits = std::find(begin, window_end, transport_feedback::LARGE_DELTA) != window_end;
    const size_t room = two_bits ? TWO_BIT_CAPACITY : ONE_BIT_CAPACITY;
    const size_t width = two_bits ? 2 : 1;
    *covered = std::min(left, room);
    uint32_t chunk = two_bits ? TWO_BIT_VECTOR_BITS : VECTOR_BIT;
    // The first status takes the highest free bits: small, missing, small gives 0xA800 with one
    // bit each.
    for (size_t i = 0; i < *covered; i++)
        chunk |= uint32_t{begin[static_cast<ptrdiff_t>(i)]} << (width * (room - 1 - i));
    return static_cast<uint16_t>(chunk);
}

/// Appends what a chunk tells, at most `left` statuses. False when a run is longer.
bool decode_chunk(uint16_t chunk, size_t left, std::vector<status>* statuses)
{
    if (!(chunk & VECTOR_BIT)) {
        const size_t run = chunk & MAX_RUN;
        if (run > left) {
            PJ_LOG(1, SENDER, "Header/body mismatch. RLE block of size %zu but only %zu left to read.", run, left);
            return false;
        }
        statuses->insert(statuses->end(), run, status_from_bits(chunk >> RUN_STATUS_SHIFT));
        return true;
    }
    const bool two_bits = (chunk & TWO_BIT_VECTOR_BITS) == TWO_BIT_VECTOR_BITS;
    const size_t room = two_bits ? TWO_BIT_CAPACITY : ONE_BIT_CAPACITY;
    const size_t width = two_bits ? 2 : 1;
    for (size_t i = 0; i < std::min(left, room); i++)
        statuses->push_back(status_from_bits(chunk >> (width * (room - 1 - i)) & (two_bits ? 3 : 1)));
    return true;
}

bool overflow()
{
    PJ_LOG(1, SENDER, "Buffer overflow while parsing packet.");
    return false;
}

/// How far `seq` is ahead of `last`. Half the circle counts as ahead for the larger number.
int32_t seq_distance(uint16_t last, uint16_t seq)
{
    // The cast takes care of the wrap: from 65535 to 2 is 3 ahead, from 10 to 8 is 65534 and so
    // comes out as -2.
    const auto distance = static_cast<uint16_t>(seq - last);
    const bool ahead = distance < 0x8000 || (distance == 0x8000 && seq > last);
    return ahead ? distance : distance - 0x10000;
}

}  // namespace

void transport_feedback::set_base(uint16_t seq, int64_t time_us)
{
    base_seq_ = seq;
    base_time_ = time_us / BASE_TIME_UNIT_US;
    // Starts from the cut time, so the first delta carries the rest: 1,000,000 us is cut to
    // 960,000, and a packet at that time gets 160 ticks.
    last_time_us_ = base_time_us();
}

bool transport_feedback::add_received_packet(uint16_t seq, int64_t arrival_us)
{
    // Still without statuses, this is the number before the base, so the base itself is 1 ahead.
    // With base 100 and 103 as the first packet, the distance is 4 and three missing ones are
    // filled in.
    const auto last_seq = static_cast<uint16_t>(base_seq_ + statuses_.size() - 1);
    const int32_t distance = seq_distance(last_seq, seq);
    if (distance <= 0)
        return false;

    const int64_t delta_us = arrival_us - last_time_us_;
    // Rounds to the nearest tick on both sides of zero: 380 us becomes 2 ticks and -380 us becomes
    // -2.
    const int64_t ticks = (delta_us + (delta_us < 0 ? -TICK_US : TICK_US) / 2) / TICK_US;
    if (ticks != static_cast<int16_t>(ticks)) {
        PJ_LOG(1, SENDER, "Delta value too large ( >= 2^16 ticks )");
        return false;
    }
    if (statuses_.size() + static_cast<size_t>(distance) > MAX_STATUSES) {
        PJ_LOG(1, SENDER, "Packet status count too large ( >= 2^16 )");
        return false;
    }

    statuses_.insert(statuses_.end(), static_cast<size_t>(distance - 1), NOT_RECEIVED);
    statuses_.push_back(ticks >= 0 && ticks <= MAX_SMALL_DELTA ? SMALL_DELTA : LARGE_DELTA);
    deltas_.push_back(static_cast<int16_t>(ticks));
    // Moves on by the rounded ticks, not to the arrival itself, so that rounding errors do not add
    // up over the packets.
    last_time_us_ += ticks * TICK_US;
    return true;
}

size_t transport_feedback::build(uint8_t* buffer, size_t capacity) const
{
    if (statuses_.empty())
        return 0;

    std::vector<uint16_t> chunks;
    for (size_t first = 0, covered = 0; first < statuses_.size(); first += covered)
        chunks.push_back(encode_chunk(statuses_, first, &covered));
    const auto large = static_cast<size_t>(std::count(statuses_.begin(), statuses_.end(), LARGE_DELTA));
    // A received packet has one byte of delta, a large one a second. Three small and one large in
    // a single chunk make 16 + 2 + 4 + 1 = 23, padded to 24.
    const size_t length = HEADER_SIZE + CHUNK_SIZE * chunks.size() + deltas_.size() + large;
    const size_t padded_length = (length + 3) / 4 * 4;
    if (padded_length > capacity)
        return 0;

    write_be32(buffer, sender_ssrc);
    write_be32(buffer + 4, media_ssrc);
    write_be16(buffer + 8, base_seq_);
    write_be16(buffer + 10, static_cast<uint16_t>(statuses_.size()));
    write_be24(buffer + 12, static_cast<uint32_t>(base_time_));
    buffer[15] = feedback_seq;
    uint8_t* out = buffer + HEADER_SIZE;
    for (const uint16_t chunk : chunks) {
        write_be16(out, chunk);
        out += CHUNK_SIZE;
    }
    for (const int16_t delta : deltas_) {
        if (delta < 0 || delta > MAX_SMALL_DELTA)
            *out++ = static_cast<uint8_t>(delta >> 8);
        *out++ = static_cast<uint8_t>(delta);
    }
    std::fill(out, buffer + padded_length, uint8_t{0});
    return padded_length;
}

bool transport_feedback::parse(const uint8_t* data, size_t length, size_t most)
{
    if (length < HEADER_SIZE + CHUNK_SIZE) {
        PJ_LOG(1, SENDER, "Buffer too small (%zu bytes) to fit a FeedbackPacket. Minimum size = %zu", length,
               HEADER_SIZE + CHUNK_SIZE);
        return false;
    }
    sender_ssrc = read_be32(data);
    media_ssrc = read_be32(data + 4);
    base_seq_ = read_be16(data + 8);
    const size_t count = read_be16(data + 10);
    base_time_ = static_cast<int32_t>(read_be24(data + 12) << 8) >> 8;  // carries the sign on
    feedback_seq = data[15];
    if (count == 0) {
        PJ_LOG(1, SENDER, "Empty feedback messages not allowed.");
        return false;
    }
    if (count > most) {
        PJ_LOG(1, SENDER, "Feedback about %zu packets, of which at most %zu can have been sent.", count, most);
        return false;
    }

    size_t position = HEADER_SIZE;
    // The position never passes the length, as it moves only after a check, so the subtraction
    // cannot wrap. A run of length 0 adds nothing but still uses up two bytes, which ends the
    // loop.
    for (; statuses_.size() < count; position += CHUNK_SIZE) {
        if (length - position < CHUNK_SIZE)
            return overflow();
        if (!decode_chunk(read_be16(data + position), count - statuses_.size(), &statuses_))
            return false;
    }
    for (const status s : statuses_) {
        if (s == NOT_RECEIVED)
            continue;
        const size_t size = s == SMALL_DELTA ? 1 : 2;
        if (length - position < size)
            return overflow();
        deltas_.push_back(s == SMALL_DELTA ? data[position] : static_cast<int16_t>(read_be16(data + position)));
        position += size;
    }
    return true;
}
