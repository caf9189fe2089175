#pragma once

/// H.264 pictures as the bare library takes them.

#include "pjmedia/codecs/src/h26x/packetizer.h"
#include "pjmedia/codecs/test/video_codec.h"
#include "testing/test_pool.h"

/// The packets of a picture as one stream of units.
inline std::vector<uint8_t> h264_stream(const coded_picture& coded)
{
    test_pool pool;
    pjmedia_h26x_packetizer* unpacketizer = nullptr;
    pjmedia_h26x_packetizer_create(pool, nullptr, &unpacketizer);
    std::vector<uint8_t> stream(500'000);
    size_t size = 0;
    bool is_key = false;
    for (const video_packet& each : coded)
        pjmedia_h26x_unpacketize(unpacketizer, each.payload.data(), each.payload.size(), stream.data(), stream.size(),
                                 &size, &is_key);
    stream.resize(size);
    return stream;
}
