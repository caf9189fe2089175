/// What stands in front of the coded data of each VP8 packet.

#include "vp8/vp8_payload.h"

#include <pj/status.h>
#include <pjmedia/utils/byte_cursor.h>

namespace {

// Bits of the first byte.
constexpr uint8_t HAS_MORE = 0x80;
constexpr uint8_t NOT_KEY = 0x20;
constexpr uint8_t START = 0x10;
// The number of the partition; the beginning of a frame has START together with 0 here.
constexpr uint8_t PARTITION = 0x0F;
// Bits of the second: what follows.
constexpr uint8_t HAS_PICTURE_ID = 0x80;
constexpr uint8_t HAS_TL0PICIDX = 0x40;
constexpr uint8_t HAS_LAYER = 0x20;
constexpr uint8_t HAS_KEY_INDEX = 0x10;

constexpr uint8_t LONG_PICTURE_ID = 0x80;
constexpr uint8_t LAYER_SYNC = 0x20;
constexpr int LAYER_SHIFT = 6;

/// Keeps the first failure; from then on it reads zeros.
struct descriptor_reader {
    byte_cursor cursor;
    pj_status_t status = PJ_SUCCESS;

    uint8_t next()
    {
        uint8_t byte = 0;
        // After a failure the cursor isn't asked again, so callers can read on and look at
        // `status` once at the end.
        if (status == PJ_SUCCESS)
            status = byte_cursor_read(&cursor, &byte, 1);
        return byte;
    }
};

void read_extension(descriptor_reader& reader, pjmedia_vid_codec_frame_info* out)
{
    const uint8_t what = reader.next();
    if (what & HAS_PICTURE_ID) {
        const uint8_t id = reader.next();
        out->picture_id = id & ~LONG_PICTURE_ID;
        // The long form has 15 bits, the high ones first: 0x81 0x23 gives 1 << 8 | 0x23 = 291.
        if (id & LONG_PICTURE_ID)
            out->picture_id = static_cast<uint16_t>(out->picture_id << 8 | reader.next());
    }
    if (what & HAS_TL0PICIDX) {
        out->flags |= PJMEDIA_VPX_FRAME_HAS_TL0PICIDX;
        out->tl0picidx = reader.next();
    }
    // Layer and key index share one byte, which is there when either is announced. It must be read
    // even for the key index alone, which isn't kept, or the payload's offset would be one short.
    if (!(what & (HAS_LAYER | HAS_KEY_INDEX)))
        return;
    const uint8_t layer = reader.next();
    if (what & HAS_LAYER) {
        out->flags |= PJMEDIA_VPX_FRAME_HAS_LAYER;
        out->temporal_layer = layer >> LAYER_SHIFT;
    }
    if (layer & LAYER_SYNC)
        out->flags |= PJMEDIA_VPX_FRAME_LAYER_SYNC;
}

}  // namespace

void vp8_write_descriptor(const vp8_descriptor& descriptor, uint8_t* out)
{
    // `out` needs the room that vp8_descriptor_size gives. The partition's number is left at 0.
    out[0] = static_cast<uint8_t>((descriptor.has_layers ? HAS_MORE : 0) |
                                  (descriptor.is_marked_not_key ? NOT_KEY : 0) | (descriptor.is_start ? START : 0));
    if (!descriptor.has_layers)
        return;
    out[1] = HAS_PICTURE_ID | HAS_TL0PICIDX | HAS_LAYER;
    // The short form only, so that the size stays at five bytes: id 130 goes out as 2.
    out[2] = descriptor.picture_id & ~LONG_PICTURE_ID;
    out[3] = descriptor.tl0picidx;
    // The layer has the two top bits: layer 2 with sync gives 0x80 | 0x20 = 0xA0.
    out[4] = static_cast<uint8_t>(descriptor.layer << LAYER_SHIFT | (descriptor.is_layer_sync ? LAYER_SYNC : 0));
}

pj_status_t vp8_read_descriptor(std::span<const uint8_t> payload, bool reads_frame, pjmedia_vid_codec_frame_info* out)
{
    *out = {};
    descriptor_reader reader;
    byte_cursor_init(&reader.cursor, const_cast<uint8_t*>(payload.data()), payload.size());
    const uint8_t first = reader.next();
    if (first & START)
        out->flags |= PJMEDIA_VPX_FRAME_PARTITION_START;
    if (first & HAS_MORE)
        read_extension(reader, out);
    // Taken before the look into the coded data below, whose first byte belongs to the payload.
    out->payload_offset = static_cast<int32_t>(reader.cursor.position);
    if (reader.status)
        return reader.status;

    // The lowest bit of a frame's first byte is 0 for a key frame. Only the packet that begins the
    // first partition has that byte; the others leave `key` as it was reset. A missing byte reads
    // as 0 as well, so `status` must be checked, or an empty payload would pass for a key frame.
    if (!reads_frame)
        out->key = !(first & NOT_KEY);
    else if ((first & START) && !(first & PARTITION))
        out->key = !(reader.next() & 1) && !reader.status;
    return reader.status;
}
