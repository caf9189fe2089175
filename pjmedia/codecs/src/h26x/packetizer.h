#pragma once

/// Cuts coded H.264 and H.265 pictures into RTP payloads (RFC 6184 and RFC 7798), and puts them together again.
///
/// A payload holds one NAL unit, several, or a part of one:
///
///     single     | unit |
///     aggregate  | header, type 24 or 48 | length, 2 bytes | unit | length | unit | ...
///     fragment   | header, type 28 or 49 | 0x80 first, 0x40 last, type of the unit | part of the unit, without header
///     |

#include <cstdint>

#include <pjmedia/vid_codec.h>

enum h26x_packetization_mode : uint32_t {
    H26X_SINGLE_UNITS = 0,     ///< a unit that is larger than a packet can't be sent
    H26X_NON_INTERLEAVED = 1,  ///< all three kinds of payloads
};

struct pjmedia_h26x_packetizer_cfg {
    uint32_t fmt_id = PJMEDIA_FORMAT_H264;        ///< of the pictures that are cut
    uint32_t codec_fmt_id = PJMEDIA_FORMAT_H264;  ///< of the payloads that are put together
    uint32_t mtu = 1380;                          ///< largest payload, in bytes
    uint32_t mode = H26X_NON_INTERLEAVED;
    uint32_t min_packets = 0;     ///< above 1: a unit larger than `single_max` becomes at least so many fragments
    uint32_t single_max = 0;      ///< bytes
    bool even_split = false;      ///< the fragments of a unit get the same size
    bool generic_sizing = false;  ///< which is reckoned with the codec's own headers, not with those of H.264
    bool log = false;
    bool start_code_4 = false;  ///< units are put together behind start codes of 4 bytes, not 3
    bool aggregate = false;     ///< parameter sets and the key picture behind them are cut as one unit when they are
                                ///< too large for one packet
};

struct pjmedia_h26x_packetizer {
    pjmedia_h26x_packetizer_cfg cfg;

    // Cutting: the unit that is under way.
    size_t frag_size = 0;  ///< bytes of its fragments, but for the last
    size_t unit_end = 0;   ///< in the picture; 0 when no unit is under way
    uint8_t unit_type = 0;
    uint8_t unit_importance = 0;

    // Putting together.
    size_t last_complete_end = 0;  ///< behind the last whole unit in the output
    bool unsynced = false;         ///< packets are missing since the last good one
};

pj_status_t pjmedia_h26x_packetizer_cfg_init(pjmedia_h26x_packetizer_cfg* cfg, const pjmedia_vid_codec_param* param);
/// No configuration: the default one.
pj_status_t pjmedia_h26x_packetizer_create(pj_pool_t* pool, const pjmedia_h26x_packetizer_cfg* cfg,
                                           pjmedia_h26x_packetizer** out);
void pjmedia_h26x_packetizer_set_mtu(pjmedia_h26x_packetizer* packetizer, uint32_t mtu);

/// Gives the next payload of a picture. `position` begins at 0 and reaches `size` with the last one.
///
/// The payload lies in the picture, whose bytes before `position` are overwritten. It is valid until the next call.
pj_status_t pjmedia_h26x_packetize(pjmedia_h26x_packetizer* packetizer, uint8_t* picture, size_t size, size_t* position,
                                   uint8_t** payload, size_t* payload_size);

/// What one payload of RTP payload type `pt` tells about its picture. For both H.264 plug-ins.
pj_status_t pjmedia_vid_codec_get_frame_info(pjmedia_vid_codec* codec, uint32_t pt, const void* payload, size_t size,
                                             pjmedia_vid_codec_frame_info* out);

/// Appends a payload to the picture in `output`, and tells whether it belongs to a key picture. No payload: it was
/// lost. What remains of a unit that lacks a part is left out, with PJ_EIGNORED for each payload.
pj_status_t pjmedia_h26x_unpacketize(pjmedia_h26x_packetizer* packetizer, const uint8_t* payload, size_t payload_size,
                                     uint8_t* output, size_t output_size, size_t* position, bool* is_key);
