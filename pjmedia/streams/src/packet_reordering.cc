/// How late packets come that others have overtaken.

#include "packet_reordering.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp.h>

namespace {

// Estimates how long to wait for packets that others have overtaken. Each accepted packet yields a
// delay, 0 when it came in order, which goes into a fading histogram; the target is the first bin
// edge at which enough packets have come. A 64-bit window over the newest sequence numbers filters
// repeats. Creation fixes the threshold, puts update window, histogram and target together, and
// the getter reads the last target.
constexpr uint32_t TRACKED_PACKETS = 64;
constexpr uint32_t LONGEST_MEMORY = 31788;
constexpr uint32_t ALL = 1U << 30;

using delay_ms = std::optional<uint32_t>;

delay_ms delay_of_late_packet(packet_reorder_buffer* buffer, uint16_t seq, const rtp_seq_status& status)
{
    // The 16-bit cast carries the distance over the wrap: newest 3 and seq 65534 give 5.
    const uint16_t distance = static_cast<uint16_t>(buffer->newest_seq - seq);
    if (distance < TRACKED_PACKETS) {
        const uint64_t bit = uint64_t{1} << distance;
        if (buffer->arrived & bit) {
            PJ_LOG(4, buffer->name, "Out-of-order dup seq=%u", seq);
            return {};
        }
        buffer->arrived |= bit;
    } else {
        PJ_LOG(4, buffer->name, "Out-of-order %u exceeds reordering buffer size (seq=%u, flag=%x, head=%u)", distance,
               seq, status.flags, buffer->newest_seq);
    }
    // The delay counts from the arrival of the newest packet. One too old for the window still
    // gets a delay, but cannot be checked for repeats.
    return pj_msec_since(buffer->newest_time);
}

void begin_anew(packet_reorder_buffer* buffer, uint16_t seq, const rtp_seq_status& status)
{
    buffer->newest_seq = seq;
    // All bits set means that nothing before the new start counts as missing, so a straggler from
    // there is taken for a repeat and teaches nothing.
    buffer->arrived = UINT64_MAX;
    buffer->newest_time = pj_now();
    // A jump of 64 or more only moves the window; what was learnt stays, even if the session
    // restarted.
    if (status.diff >= TRACKED_PACKETS) {
        PJ_LOG(4, buffer->name, "Jump exceeds reordering buffer size (seq=%u, flag=%x, diff=%u)", seq, status.flags,
               status.diff);
        return;
    }
    std::ranges::fill(buffer->bins, 0);
    buffer->memory = 0;
    buffer->target_delay_ms = packet_reorder_buffer::BIN_MS;
    if (status.flags & PJMEDIA_RTP_SEQ_RESTARTED)
        PJ_LOG(4, buffer->name, "Reset packet reordering target delay %ums (seq=%u, flag=%x, diff=%u)",
               buffer->target_delay_ms, seq, status.flags, status.diff);
}

delay_ms delay_of_packet(packet_reorder_buffer* buffer, uint16_t seq, const rtp_seq_status& status)
{
    if (status.flags & (PJMEDIA_RTP_SEQ_BAD | PJMEDIA_RTP_SEQ_DUPLICATE))
        return {};
    if (status.flags & PJMEDIA_RTP_SEQ_OUT_OF_ORDER)
        return delay_of_late_packet(buffer, seq, status);
    if ((status.flags & (PJMEDIA_RTP_SEQ_PROBATION | PJMEDIA_RTP_SEQ_RESTARTED)) || status.diff >= TRACKED_PACKETS) {
        begin_anew(buffer, seq, status);
        return {};
    }

    buffer->newest_time = pj_now();
    const uint16_t steps = static_cast<uint16_t>(seq - buffer->newest_seq);
    if (steps == 0)
        return {};
    // Skipped numbers become zero bits: from 10 to 13, bits 1 and 2 are clear for 12 and 11.
    // Shifting a 64-bit value by 64 or more is undefined, hence the check.
    buffer->arrived = steps < TRACKED_PACKETS ? buffer->arrived << steps | 1 : 1;
    buffer->newest_seq = seq;
    return 0;
}

void learn(packet_reorder_buffer* buffer, uint32_t delay)
{
    constexpr uint32_t FACTOR = 1U << 15;
    // Old shares fade by the memory and the new packet gets the rest, so the sum stays near 2^30.
    // With memory 0 the first packet gets all of it.
    for (uint32_t& bin : buffer->bins)
        bin = static_cast<uint32_t>(uint64_t{bin} * buffer->memory / FACTOR);
    // Rounds up, so that a bin's edge covers its delays: 0 ms goes to bin 0, 1 to 10 ms to bin 1,
    // 25 ms to bin 3, and more than 80 ms to bin 9.
    const uint32_t index = (delay + packet_reorder_buffer::BIN_MS - 1) / packet_reorder_buffer::BIN_MS;
    buffer->bins[std::min(index, packet_reorder_buffer::BINS - 1)] += (FACTOR - buffer->memory) * FACTOR;
    // Memory grows from 0 to 7947 after one packet and settles at 31785, where a quarter of the
    // remaining 3 rounds to 0. Early packets thus weigh more.
    buffer->memory += (LONGEST_MEMORY - buffer->memory) / 4;

    // Rounding leaves the shares a little above or below the whole.
    int64_t error = -int64_t{ALL};
    for (const uint32_t bin : buffer->bins)
        error += bin;
    for (uint32_t& bin : buffer->bins) {
        // No bin changes by more than a sixteenth, and empty bins stay empty.
        const int64_t most = bin / 16;
        const int64_t correction = std::clamp(error, -most, most);
        bin = static_cast<uint32_t>(bin - correction);
        error -= correction;
    }
}

uint32_t find_target_delay(const packet_reorder_buffer& buffer)
{
    const auto threshold = static_cast<uint32_t>(std::abs(buffer.threshold));
    uint32_t index = 0;
    uint64_t sum = buffer.bins[0];
    // With shares of 90, 8 and 2 percent, a threshold of 95 gives 10 ms and one of 99 gives 20 ms.
    // The last bin ends the search at 90 ms.
    while (sum < threshold && index + 1 < packet_reorder_buffer::BINS)
        sum += buffer.bins[++index];
    return index * packet_reorder_buffer::BIN_MS;
}

}  // namespace

pj_status_t packet_reorder_buffer_create(pj_pool_t* pool, const char* name, float percentage,
                                         packet_reorder_buffer** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    *out = pj_pool_new<packet_reorder_buffer>(pool);
    if (!*out)
        return PJ_ENOMEM;
    (*out)->name = name;
    (*out)->threshold = static_cast<int32_t>(double{std::clamp(percentage, -100.0F, 100.0F)} / 100 * ALL);
    return PJ_SUCCESS;
}

pj_status_t packet_reorder_buffer_put(packet_reorder_buffer* buffer, uint16_t seq, const rtp_seq_status& status,
                                      bool is_recovered)
{
    if (!buffer)
        return PJ_EIGNORED;
    if (buffer->threshold == 0)
        return PJ_ENOTSUP;
    // Leaves before the window is touched, so such a packet does not count as arrived either.
    if (buffer->threshold < 0 && is_recovered)
        return PJ_EIGNORED;
    const delay_ms delay = delay_of_packet(buffer, seq, status);
    if (!delay)
        return PJ_EIGNORED;

    learn(buffer, *delay);
    const uint32_t target = find_target_delay(*buffer);
    if (target != buffer->target_delay_ms)
        PJ_LOG(4, buffer->name, "New packet reordering target delay %ums", target);
    buffer->target_delay_ms = target;
    return PJ_SUCCESS;
}

uint32_t packet_reorder_buffer_get_target_delay(const packet_reorder_buffer* buffer)
{
    return buffer ? buffer->target_delay_ms : packet_reorder_buffer::BIN_MS;
}
