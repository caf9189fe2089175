#pragma once

/// What stands in front of the coded data of each VP8 packet.
///
///     0                   1                   2                   3                   4
///     0 1 2 3 4 5 6 7 8 9 0 1 2 3 4 5 6 7 8 9 0 1 2 3 4 5 6 7 8 9 0 1 2 3 4 5 6 7 8 9
///    +-+-+-+-+-------+-+-+-+-+-------+-+-------------+---------------+---+-+---------+
///    |X| |N|S| part. |I|L|T|K|       |M| picture id  |   TL0PICIDX   |lay|Y|   key   |
///    +-+-+-+-+-------+-+-+-+-+-------+-+-------------+---------------+---+-+---------+
///
/// X says that more than the first byte is there, and the next four bits which of the rest. With M the picture id goes
/// on in another byte. N: on every packet but those of key frames; S: where a partition begins.

#include <cstdint>
#include <span>

#include <pjmedia/frame.h>

struct vp8_descriptor {
    bool is_start = false;
    bool is_marked_not_key = false;
    bool has_layers = false;
    uint8_t picture_id = 0;  ///< this and what follows: only with layers
    uint8_t tl0picidx = 0;
    uint8_t layer = 0;
    bool is_layer_sync = false;
};

constexpr size_t vp8_descriptor_size(bool has_layers)
{
    return has_layers ? 5 : 1;
}
void vp8_write_descriptor(const vp8_descriptor& descriptor, uint8_t* out);

/// With `reads_frame` it is the coded data that tell a key frame, as others than our own peers don't use N for it.
/// PJ_EEOF when the payload ends too soon; `out` then holds what was read.
pj_status_t vp8_read_descriptor(std::span<const uint8_t> payload, bool reads_frame, pjmedia_vid_codec_frame_info* out);
