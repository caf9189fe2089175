/// H.264 pictures from peers.

#include <cstdlib>

#include <pj/log.h>

#include "pjmedia/codecs/test/video_codec.h"

namespace {

std::vector<coded_picture> encode_film()
{
    constexpr int WIDTH = 160, HEIGHT = 96;
    video_encoder encoder(PJMEDIA_FORMAT_H264);
    encoder.param.enc_fmt.vid.width = WIDTH;
    encoder.param.enc_fmt.vid.height = HEIGHT;
    encoder.open();
    std::vector<coded_picture> film;
    for (int number = 0; number < 6; ++number)
        film.push_back(encoder.encode(moving_picture(WIDTH, HEIGHT, number), {.force_key_frame = number == 3}));
    return film;
}

}  // namespace

/// The input bends a real film: for each change which packet, which of its bytes, and the new value. No picture may
/// take long.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func(nullptr);
    static const std::vector<coded_picture> film = encode_film();
    std::vector<coded_picture> bent = film;
    for (; size >= 4; data += 4, size -= 4) {
        coded_picture& picture = bent[data[0] % bent.size()];
        std::vector<uint8_t>& payload = picture[data[0] / bent.size() % picture.size()].payload;
        payload[(data[1] << 8 | data[2]) % payload.size()] = data[3];
    }

    // One decoder for all, since opening it takes longer than the film. An intact key picture must always put it right.
    static video_decoder decoder(PJMEDIA_FORMAT_H264);
    static const pj_status_t opened = decoder.open();
    decoder.take(film[0]);
    if (opened || decoder.status)
        std::abort();
    for (const coded_picture& picture : bent) {
        pj_timestamp start, end;
        pj_get_timestamp(&start);
        decoder.take(picture);
        pj_get_timestamp(&end);
        if (pj_elapsed_msec(&start, &end) > 500)
            std::abort();
    }
    return 0;
}
