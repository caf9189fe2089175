/// Opus frames that move between packets.

#include "opus_packet_builder.h"

#include <algorithm>

#include <opus/opus.h>

#include <pj/pool.h>
#include <pj/status.h>

// Gathers the frames of several Opus packets in libopus's repacketizer and writes any run of them
// as a new packet. Next to the library's state it keeps the frame sizes, from which `size` works
// out a length without writing, and the packets, from which `rebuild` can restore the state.
// `create` has to succeed before anything else, and `clear` starts a new collection. Packet bytes
// are referred to, not copied, so they must stay unchanged until the last `write` or `rebuild`
// that needs them.
pj_status_t opus_status_from_library(int result)
{
    switch (result) {
        case OPUS_INVALID_PACKET:
            return PJ_EINVALIDOP;
        case OPUS_BUFFER_TOO_SMALL:
            return PJ_ETOOBIG;
        case OPUS_BAD_ARG:
            return PJ_EINVAL;
        default:
            // A positive result is a length or a count; 0 counts as a failure here.
            return result > 0 ? PJ_SUCCESS : PJ_EUNKNOWN;
    }
}

bool opus_packet_builder::create(pj_pool_t* pool)
{
    library_ = static_cast<OpusRepacketizer*>(pj_pool_calloc(pool, 1, opus_repacketizer_get_size()));
    if (library_)
        clear();
    return library_ != nullptr;
}

void opus_packet_builder::clear()
{
    opus_repacketizer_init(library_);
    packet_count_ = frame_count_ = 0;
}

pj_status_t opus_packet_builder::add(opus_packet_bytes packet, size_t size_limit)
{
    const opus_packet_frames frames = opus_packet_read(packet);
    const int result = opus_repacketizer_cat(library_, packet.data(), static_cast<opus_int32>(packet.size()));
    // A packet that the library refuses leaves the counts and the earlier packets as they were.
    if (result != OPUS_OK)
        return opus_status_from_library(result);
    std::copy_n(frames.sizes, frames.count, frame_sizes_ + frame_count_);
    frame_count_ += frames.count;
    packets_[packet_count_++] = packet;
    if (size_limit == 0 || size(0, frame_count_) <= size_limit)
        return PJ_SUCCESS;

    // The library can't drop a single packet, so the counts go back first and `rebuild` then
    // replays the packets that remain.
    packet_count_--;
    frame_count_ -= frames.count;
    rebuild();
    return PJ_ETOOBIG;
}

void opus_packet_builder::rebuild()
{
    opus_repacketizer_init(library_);
    for (const opus_packet_bytes packet : std::span(packets_).first(static_cast<size_t>(packet_count_)))
        opus_repacketizer_cat(library_, packet.data(), static_cast<opus_int32>(packet.size()));
}

size_t opus_packet_builder::size(int first, int count) const
{
    return opus_packet_size(std::span(frame_sizes_).subspan(static_cast<size_t>(first), static_cast<size_t>(count)));
}

pj_status_t opus_packet_builder::write(int first, int count, std::span<uint8_t> out, size_t* written) const
{
    // The library takes the end of the range as exclusive: `first` 2 and `count` 3 write frames 2,
    // 3 and 4.
    const int result =
        opus_repacketizer_out_range(library_, first, first + count, out.data(), static_cast<opus_int32>(out.size()));
    *written = static_cast<size_t>(std::max(result, 0));
    return opus_status_from_library(result);
}
