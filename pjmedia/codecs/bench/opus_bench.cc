/// What the plug-in costs beside the bare library.

#include <cstdlib>

#include <opus/opus.h>

#include <pj/log.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/endpoint.h>
#include <testing/speech.h>
#include <testing/test_pool.h>

#include "pjmedia/codecs/bench/turns.h"
#include "testing/bench/bench.h"

namespace {

// Compares the Opus plug-in, driven through the codec manager, with direct calls of libopus on the
// same speech. First both encode, then both decode what the plug-in left in packets. A frame is
// 320 samples, 20 ms, and for_turn bundles 25 of them into one turn, so that the reported figures
// stand for 500 ms of sound.
constexpr int RATE = 16000, FRAME = RATE / 50, ROUNDS = 5;
/// They take turns after so many: a frame is so quick that whoever comes second finds the way paved.
constexpr int TURN = 25;
using packet = std::vector<uint8_t>;

template <class Work>
auto for_turn(const Work& work)
{
    // Turn 2 covers frames 50 to 74. The result holds work by reference, so work must outlive it;
    // the ones passed below are named lambdas that live until the benchmark ends.
    return [&work](int turn) {
        for (int i = turn * TURN; i < (turn + 1) * TURN; i++)
            work(i);
    };
}

/// With the settings that the plug-in has for the default parameters.
OpusEncoder* open_library_encoder()
{
    int error = 0;
    OpusEncoder* encoder = opus_encoder_create(RATE, 1, OPUS_APPLICATION_VOIP, &error);
    opus_encoder_ctl(encoder, OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
    opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(1));
    opus_encoder_ctl(encoder, OPUS_SET_COMPLEXITY(1));
    opus_encoder_ctl(encoder, OPUS_SET_BITRATE(25000));
    opus_encoder_ctl(encoder, OPUS_SET_MAX_BANDWIDTH(OPUS_BANDWIDTH_WIDEBAND));
    return encoder;
}

}  // namespace

BENCH(opus)
{
    pj_log_set_level(1);
    const std::vector<int16_t> speech = spoken_words(RATE);
    // Whole frames only. The later frames / TURN drops an incomplete turn as well: 1030 frames
    // make 41 turns, and the last 5 are neither encoded nor decoded.
    const int frames = static_cast<int>(speech.size() / FRAME);
    test_pool pool;
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);
    pjmedia_codec_opus_init(endpoint);
    pjmedia_codec_mgr* manager = pjmedia_endpt_get_codec_mgr(endpoint);
    const pjmedia_codec_info info = {.encoding_name = pj_str_of("opus"), .clock_rate = RATE, .channel_cnt = 1};
    pjmedia_codec_param param;
    pjmedia_codec_mgr_get_default_param(manager, &info, &param);
    param.max_bandwidth = 2;

    pjmedia_codec* codec = nullptr;
    OpusEncoder* encoder = nullptr;
    OpusDecoder* decoder = nullptr;
    // Leaves the pointers as they are, so begin has to set all three anew right after it.
    const auto close = [&] {
        if (codec)
            pjmedia_codec_mgr_dealloc_codec(manager, codec);
        opus_encoder_destroy(encoder);
        opus_decoder_destroy(decoder);
    };
    // One codec object encodes and decodes, so both passes can start with this; it runs outside
    // the measured time.
    const auto begin = [&] {
        int error = 0;
        close();
        if (pjmedia_codec_mgr_alloc_codec(manager, &info, &codec) || codec->op->open(codec, &param))
            std::abort();
        encoder = open_library_encoder();
        decoder = opus_decoder_create(RATE, 1, &error);
    };

    std::vector<packet> packets(static_cast<size_t>(frames), packet(1470));
    packet bytes(1470);
    std::vector<int16_t> heard(FRAME);
    const auto sound_of = [&](int i) { return const_cast<int16_t*>(&speech[static_cast<size_t>(i) * FRAME]); };
    const auto encode = [&](int i) {
        packet& coded = packets[static_cast<size_t>(i)];
        // The round before shrank the packet to its coded size. Growing it back to its capacity
        // gives the encoder the full room again without new memory.
        coded.resize(coded.capacity());
        pjmedia_frame input, output;
        input.buf = sound_of(i);
        input.size = FRAME * 2;
        output.buf = coded.data();
        codec->op->encode(codec, &input, coded.size(), &output);
        coded.resize(output.size);
    };
    // Overwrites the same buffer with each frame; the decoders get the plug-in's packets instead.
    const auto encode_barely = [&](int i) {
        bench_keep(opus_encode(encoder, sound_of(i), FRAME, bytes.data(), static_cast<int>(bytes.size())));
    };
    const auto decode = [&](int i) {
        packet& coded = packets[static_cast<size_t>(i)];
        pjmedia_frame input, output;
        input.buf = coded.data();
        input.size = coded.size();
        output.buf = heard.data();
        codec->op->decode(codec, &input, FRAME * 2, &output);
    };
    const auto decode_barely = [&](int i) {
        const packet& coded = packets[static_cast<size_t>(i)];
        // The last 0 decodes the packet's own frame, not the redundant data for the one before.
        bench_keep(opus_decode(decoder, coded.data(), static_cast<int>(coded.size()), heard.data(), FRAME, 0));
    };
    const auto [our_encoding, their_encoding] =
        bench_turns(ROUNDS, frames / TURN, begin, for_turn(encode), for_turn(encode_barely));
    const auto [our_decoding, their_decoding] =
        bench_turns(ROUNDS, frames / TURN, begin, for_turn(decode), for_turn(decode_barely));
    // Has to precede the end of the endpoint, whose manager takes the codec back.
    close();
    pjmedia_endpt_destroy(endpoint);
    bench_report("opus: half a second of sound encoded", our_encoding, bench_at_most, their_encoding * 1.05, "us");
    bench_report("opus: half a second of sound decoded", our_decoding, bench_at_most, their_decoding * 1.05, "us");
}
