#pragma once

/// NAL units, the pieces that an H.264 or H.265 picture consists of. A coded picture is a row of them:
///
///     | 0 or nothing | 00 00 01 | header, 1 or 2 bytes | data, in which 00 00 00 to 00 00 02 never occur | ...

#include <cstdint>

#include <pjmedia/format.h>

/// What the two codecs differ in where pictures are cut into packets. Sizes are in bytes.
struct h26x_nal_rules {
    uint8_t first_single;  ///< types of units that may have a packet for themselves
    uint8_t last_single;
    uint8_t delimiter;  ///< stands between pictures
    uint8_t aggregate;  ///< several units in one packet
    uint8_t fragment;   ///< a part of a unit
    uint64_t key;       ///< a bit for each type that shows a picture without reference to another
    uint64_t key_part;  ///< the same and the parameter sets, which go before them

    uint8_t header_size;
    uint8_t fragment_header_size;   ///< both headers of a fragment
    uint8_t aggregate_header_size;  ///< with the length of the first unit

    bool is_h265() const { return header_size == 2; }
    uint8_t type(uint8_t first_byte) const { return is_h265() ? first_byte >> 1 & 0x3F : first_byte & 0x1F; }
    uint8_t fragment_type(uint8_t last_header_byte) const { return last_header_byte & (is_h265() ? 0x3F : 0x1F); }
    /// How much other pictures need the unit, 0 to 3. H.265 has no such field.
    uint8_t importance(uint8_t first_byte) const { return is_h265() ? 0 : first_byte >> 5 & 3; }
    bool is_single(uint8_t type) const { return first_single <= type && type <= last_single; }
    bool is_key(uint8_t type) const { return key >> type & 1; }
    bool is_key_part(uint8_t type) const { return key_part >> type & 1; }
};

enum h264_nal_type : uint8_t {
    H264_NAL_SLICE = 1,
    H264_NAL_IDR = 5,
    H264_NAL_SEI = 6,
    H264_NAL_SPS = 7,
    H264_NAL_PPS = 8,
    H264_NAL_DELIMITER = 9,
    H264_NAL_FILLER = 12,
};

constexpr h26x_nal_rules H264_NAL_RULES = {
    .first_single = 1,
    .last_single = 23,
    .delimiter = H264_NAL_DELIMITER,
    .aggregate = 24,
    .fragment = 28,
    .key = 1 << H264_NAL_IDR,
    .key_part = 1 << H264_NAL_IDR | 1 << H264_NAL_SPS | 1 << H264_NAL_PPS,
    .header_size = 1,
    .fragment_header_size = 2,
    .aggregate_header_size = 3,
};
constexpr h26x_nal_rules H265_NAL_RULES = {
    .first_single = 1,
    .last_single = 47,
    .delimiter = 35,
    .aggregate = 48,
    .fragment = 49,
    .key = 3ull << 19,
    .key_part = 3ull << 19 | 7ull << 32,
    .header_size = 2,
    .fragment_header_size = 3,
    .aggregate_header_size = 4,
};

/// In an aggregate, the length in front of each unit has so many bytes.
constexpr size_t H26X_UNIT_LENGTH_SIZE = 2;

/// Bits of a fragment's last header byte. The others hold the type of the unit.
enum h26x_fragment_bits : uint8_t { H26X_FRAGMENT_FIRST = 0x80, H26X_FRAGMENT_LAST = 0x40 };

inline const h26x_nal_rules& h26x_nal_rules_of(uint32_t format_id)
{
    return format_id == PJMEDIA_FORMAT_H265 ? H265_NAL_RULES : H264_NAL_RULES;
}

/// Writes the header of a unit and goes behind it.
void pjmedia_h26x_write_nal_header(const h26x_nal_rules& rules, uint8_t type, uint8_t importance, uint8_t** cursor);

/// Where in a picture the next start code begins, the zero that may stand before it included; `end` when there is none.
size_t h26x_find_start_code(const uint8_t* picture, size_t from, size_t end);
/// Bytes of the start code at this place, 0 when there is none.
size_t h26x_start_code_size(const uint8_t* picture, size_t at, size_t end);
