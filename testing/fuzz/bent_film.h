#pragma once

/// Broken video streams, for the fuzz targets of the decoders.

#include <cstdlib>

#include <pj/log.h>

#include "pjmedia/codecs/bench/turns.h"
#include "pjmedia/codecs/test/video_codec.h"

inline std::vector<coded_picture> encode_film(uint32_t format_id)
{
    constexpr int WIDTH = 160, HEIGHT = 96;
    video_encoder encoder(format_id);
    encoder.param.enc_fmt.vid.width = WIDTH;
    encoder.param.enc_fmt.vid.height = HEIGHT;
    encoder.param.common_param.enable_ltr_pool = true;
    encoder.open();
    std::vector<coded_picture> film;
    for (int number = 0; number < 6; ++number)
        film.push_back(encoder.encode(moving_picture(WIDTH, HEIGHT, number),
                                      {.force_key_frame = number == 3, .save_ltr = number == 1}));
    return film;
}

/// The input bends a real film: for each change which packet, which of its bytes, and the new value. One packet in two
/// pretends to come from a long-term reference. No picture may take long.
inline void decode_bent_film(uint32_t format_id, const uint8_t* data, size_t size)
{
    pj_log_set_log_func(nullptr);
    static const std::vector<coded_picture> film = encode_film(format_id);
    std::vector<coded_picture> bent = film;
    for (; size >= 4; data += 4, size -= 4) {
        coded_picture& picture = bent[data[0] % bent.size()];
        video_packet& packet = picture[data[0] / bent.size() % picture.size()];
        packet.payload[(data[1] << 8 | data[2]) % packet.payload.size()] = data[3];
        packet.frame.is_ltrp = data[0] & 0x80;
        packet.frame.ltrp_ref_index = film[1][0].frame.ltr_index;
    }

    // One decoder for all, since opening it takes longer than the film. An intact key picture must always put it right.
    static video_decoder decoder(format_id);
    decoder.param.common_param.enable_ltr_pool = true;
    static const pj_status_t opened = decoder.open();
    const auto take = [&](coded_picture picture) {
        const double start = thread_microseconds();
        decoder.read(format_id, picture);
        decoder.take(picture);
        if (thread_microseconds() - start > 500'000)
            std::abort();
    };
    take(film[0]);
    if (opened || decoder.status)
        std::abort();
    for (const coded_picture& picture : bent)
        take(picture);
}
