#pragma once

/// What Opus packets tell without being decoded. Packets come from outside: any bytes may be given.

#include <span>

#include <pj/types.h>

using opus_packet_bytes = std::span<const uint8_t>;

/// The most frames that one packet can hold.
constexpr int OPUS_MOST_FRAMES = 48;

/// The frames of a packet. A count of 0: it can't be read.
struct opus_packet_frames {
    int count = 0;
    int16_t sizes[OPUS_MOST_FRAMES] = {};
    const uint8_t* data[OPUS_MOST_FRAMES] = {};
};
opus_packet_frames opus_packet_read(opus_packet_bytes packet);

/// Somebody speaks in it. PJ_EINVAL when the packet doesn't tell: music has no such mark.
pj_status_t opus_packet_has_voice(opus_packet_bytes packet, bool* out);
/// It also carries the sound of the frame before, more coarsely.
bool opus_packet_has_fec(opus_packet_bytes packet);

/// Index of the sound's bandwidth: 0 narrow, 1 medium, 2 wide, 3 super wide, 4 full.
int opus_packet_bandwidth(opus_packet_bytes packet);
constexpr int OPUS_BANDWIDTHS = 5;
const char* opus_bandwidth_name(int index);

/// Of a packet with frames of these sizes.
size_t opus_packet_size(std::span<const int16_t> frame_sizes);
