/// Opus packets as they come in: taken apart, looked at and decoded.

#include <cstdint>
#include <iterator>
#include <vector>

#include <pj/log.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/endpoint.h>

#include "testing/test_pool.h"

// Opus packets are parsed into frames and each frame is decoded, all by one codec that is opened
// at the first input, for 16 kHz and one channel. The pool is static because the codec stays in
// use after this function returns. The order counts: the manager can hand out an Opus codec only
// once Opus is registered with the endpoint.
static pjmedia_codec* open_codec()
{
    pj_log_set_log_func(nullptr);
    static test_pool pool;
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);
    pjmedia_codec_opus_init(endpoint);
    pjmedia_codec_mgr* manager = pjmedia_endpt_get_codec_mgr(endpoint);
    const pjmedia_codec_info info = {.encoding_name = pj_str_of("opus"), .clock_rate = 16000, .channel_cnt = 1};
    pjmedia_codec_param param;
    pjmedia_codec* codec = nullptr;
    pjmedia_codec_mgr_get_default_param(manager, &info, &param);
    pjmedia_codec_mgr_alloc_codec(manager, &info, &codec);
    codec->op->open(codec, &param);
    return codec;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // What the decoder remembers goes from one input to the next.
    static pjmedia_codec* const codec = open_codec();
    std::vector<uint8_t> packet(data, data + size);
    pjmedia_frame frames[48];
    // Goes in as the room in `frames` and bounds the loop below.
    uint32_t count = std::size(frames);
    const pj_timestamp time = {1};
    uint32_t frame_ms = 20;
    codec->op->parse(codec, packet.data(), packet.size(), &time, &frame_ms, &count, frames);
    for (uint32_t i = 0; i < count; i++) {
        // At 16 kHz 960 samples last 60 ms; `sizeof sound` tells the decoder 1920 bytes.
        int16_t sound[960];
        pjmedia_frame output;
        output.buf = sound;
        frames[i].inband_fec = size % 2;
        codec->op->decode(codec, &frames[i], sizeof sound, &output);
    }
    return 0;
}
