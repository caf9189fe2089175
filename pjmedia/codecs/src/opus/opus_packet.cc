/// Opus packets, read without decoding them.

#include "opus_packet.h"

#include <algorithm>
#include <numeric>

#include <opus/opus.h>

#include <pj/status.h>

namespace {

constexpr uint8_t CELT_ONLY_BIT = 0x80;

/// How many frames of 20 ms the speech part of a frame consists of, each with marks of its own; 0 when there is none.
int speech_frames(uint8_t toc)
{
    constexpr int32_t RATE = 8000;
    if (toc & CELT_ONLY_BIT)
        return 0;
    switch (opus_packet_get_samples_per_frame(&toc, RATE) * 1000 / RATE) {
        case 10:
        case 20:
            return 1;
        case 40:
            return 2;
        case 60:
            return 3;
        default:
            return 0;
    }
}

/// The `count` bits of a byte that follow the first `skipped` ones.
bool any_bit(uint8_t byte, int skipped, int count)
{
    return static_cast<uint8_t>(byte << skipped) >> (8 - count) != 0;
}

}  // namespace

opus_packet_frames opus_packet_read(opus_packet_bytes packet)
{
    opus_packet_frames frames;
    if (packet.empty())
        return frames;
    const int count = opus_packet_parse(packet.data(), static_cast<opus_int32>(packet.size()), nullptr, frames.data,
                                        frames.sizes, nullptr);
    frames.count = std::max(count, 0);
    return frames;
}

pj_status_t opus_packet_has_voice(opus_packet_bytes packet, bool* out)
{
    *out = false;
    if (packet.empty())
        return PJ_SUCCESS;
    const int marks = speech_frames(packet[0]);
    const opus_packet_frames frames = opus_packet_read(packet);
    if (marks == 0 || frames.count == 0)
        return PJ_EINVAL;

    // Each channel has a mark for each speech frame, and then one for error correction.
    const bool is_stereo = opus_packet_get_nb_channels(packet.data()) == 2;
    for (int i = 0; i < frames.count && !*out; i++) {
        if (frames.sizes[i] == 0)
            continue;
        const uint8_t header = frames.data[i][0];
        *out = any_bit(header, 0, marks) || (is_stereo && any_bit(header, marks + 1, marks));
    }
    return PJ_SUCCESS;
}

bool opus_packet_has_fec(opus_packet_bytes packet)
{
    const int marks = packet.empty() ? 0 : speech_frames(packet[0]);
    if (marks == 0)
        return false;
    const opus_packet_frames frames = opus_packet_read(packet);
    if (frames.count == 0 || frames.sizes[0] == 0)
        return false;
    const uint8_t header = frames.data[0][0];
    const int channels = opus_packet_get_nb_channels(packet.data());
    return any_bit(header, marks, 1) || (channels == 2 && any_bit(header, 2 * marks + 1, 1));
}

int opus_packet_bandwidth(opus_packet_bytes packet)
{
    const int bandwidth = packet.empty() ? OPUS_BANDWIDTH_NARROWBAND : ::opus_packet_get_bandwidth(packet.data());
    return std::clamp(bandwidth - OPUS_BANDWIDTH_NARROWBAND, 0, OPUS_BANDWIDTHS - 1);
}

const char* opus_bandwidth_name(int index)
{
    constexpr const char* NAMES[OPUS_BANDWIDTHS] = {"NB", "MB", "WB", "SWB", "FB"};
    return index >= 0 && index < OPUS_BANDWIDTHS ? NAMES[index] : "UNKNOWN";
}

size_t opus_packet_size(std::span<const int16_t> frame_sizes)
{
    constexpr int16_t ONE_BYTE_LENGTHS = 252;
    size_t size = std::accumulate(frame_sizes.begin(), frame_sizes.end(), size_t{1});  // the first byte tells the kind
    if (frame_sizes.size() > 2)
        size++;  // the number of frames
    if (std::ranges::adjacent_find(frame_sizes, std::ranges::not_equal_to()) != frame_sizes.end()) {
        for (const int16_t length : frame_sizes.first(frame_sizes.size() - 1))
            size += length < ONE_BYTE_LENGTHS ? 1 : 2;
    }
    return size;
}
