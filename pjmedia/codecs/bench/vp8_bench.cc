/// What coding a picture as VP8 costs, beside the bare library.

#include <cstdlib>
#include <vector>

#include <pj/log.h>
#include <vpx/vp8cx.h>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>
#include <vpx/vpx_encoder.h>

#include "pjmedia/codecs/bench/turns.h"
#include "pjmedia/codecs/test/video_codec.h"
#include "testing/bench/bench.h"

namespace {

// Times VP8 coding of 90 moving pictures by the plug-in and by bare libvpx, in alternating turns.
// Encoding comes first, since both decoders work on what the plug-in encoded: the plug-in gets the
// packets, libvpx the streams that vp8_stream joins from them. Pictures 0 and 60 are forced to be
// key frames on both sides, so that both have the same kind of work.
constexpr int WIDTH = 640, HEIGHT = 360, PICTURES = 90, ROUNDS = 12;

/// With the settings that the codec has for the default parameters.
void open_library_encoder(vpx_codec_ctx_t* encoder)
{
    vpx_codec_enc_cfg_t config;
    vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
    config.g_w = WIDTH;
    config.g_h = HEIGHT;
    // Times count in pictures, of which each lasts 1/15 s.
    config.g_timebase = {1, 15};
    // bench_turns sees the CPU time of the calling thread alone; work in further threads would go
    // uncounted.
    config.g_threads = 1;
    // No look-ahead, so each call codes the picture it gets rather than holding it back.
    config.g_lag_in_frames = 0;
    // More pictures than a round has, so this distance brings no key frame of its own.
    config.kf_max_dist = 900;
    config.rc_end_usage = VPX_CBR;
    config.rc_target_bitrate = 256;
    config.rc_undershoot_pct = 100;
    config.rc_overshoot_pct = 15;
    config.rc_buf_sz = 1000;
    config.rc_buf_initial_sz = 500;
    config.rc_buf_optimal_sz = 600;
    config.rc_min_quantizer = 2;
    config.rc_max_quantizer = 56;
    if (vpx_codec_enc_init(encoder, vpx_codec_vp8_cx(), &config, 0) || vpx_codec_control(encoder, VP8E_SET_CPUUSED, -6))
        std::abort();
}

std::vector<uint8_t> vp8_stream(const coded_picture& coded)
{
    std::vector<uint8_t> stream;
    // Leaves out the first byte of each payload, which the bare decoder must not get: payloads of
    // 1000 and 500 bytes give 1498. An empty payload isn't allowed here.
    for (const video_packet& packet : coded)
        stream.insert(stream.end(), packet.payload.begin() + 1, packet.payload.end());
    return stream;
}

}  // namespace

/// Beside the bare library at the same settings. Long-term references and PSNR are off.
BENCH(vp8_codec)
{
    pj_log_set_level(1);
    std::vector<i420_picture> film;
    for (int number = 0; number < PICTURES; ++number)
        film.push_back(moving_picture(WIDTH, HEIGHT, number));

    video_encoder encoder(PJMEDIA_FORMAT_VP8);
    encoder.param.enc_fmt.vid.width = WIDTH;
    encoder.param.enc_fmt.vid.height = HEIGHT;
    vpx_codec_ctx_t library_encoder = {};
    std::vector<coded_picture> coded(PICTURES);
    const auto encode_bare = [&](int number, int64_t time) {
        vpx_image_t image;
        // Wraps the picture's own memory without a copy; alignment 1 means rows without padding.
        vpx_img_wrap(&image, VPX_IMG_FMT_I420, WIDTH, HEIGHT, 1, film[number].data());
        vpx_codec_encode(&library_encoder, &image, time, 1, number % 60 == 0 ? VPX_EFLAG_FORCE_KF : 0, VPX_DL_REALTIME);
    };
    const auto [our_encoding, their_encoding] = bench_turns(
        ROUNDS, PICTURES,
        [&] {
            encoder->close(*encoder);
            encoder.open();
            encoder.encode(film[0]);  // takes memory, which isn't to be compared
            // In the first round the context is still zeroed, and this only returns an error.
            vpx_codec_destroy(&library_encoder);
            open_library_encoder(&library_encoder);
            // The counterpart of the plug-in's extra picture above. It takes time 0, so the turns
            // pass number + 1: libvpx wants times that rise from picture to picture.
            encode_bare(0, 0);
        },
        [&](int number) { coded[number] = encoder.encode(film[number], {.force_key_frame = number % 60 == 0}); },
        [&](int number) { encode_bare(number, number + 1); });
    vpx_codec_destroy(&library_encoder);
    bench_report("VP8: encode 640 x 360", our_encoding, bench_at_most, 1.05 * their_encoding, "us");

    video_decoder decoder(PJMEDIA_FORMAT_VP8);
    std::vector<std::vector<uint8_t>> streams;
    for (coded_picture& each : coded) {
        streams.push_back(vp8_stream(each));
        decoder.read(PJMEDIA_FORMAT_VP8, each);
    }
    vpx_codec_ctx_t library_decoder = {};
    const auto [our_decoding, their_decoding] = bench_turns(
        ROUNDS, PICTURES,
        [&] {
            decoder->close(*decoder);
            decoder.open();
            vpx_codec_destroy(&library_decoder);
            // Width and height 0: the decoder learns them from the stream.
            const vpx_codec_dec_cfg_t config = {.threads = 1, .w = 0, .h = 0};
            vpx_codec_dec_init(&library_decoder, vpx_codec_vp8_dx(), &config, 0);
        },
        [&](int number) { decoder.take(coded[number]); },
        [&](int number) {
            vpx_codec_decode(&library_decoder, streams[number].data(), static_cast<unsigned>(streams[number].size()),
                             nullptr, VPX_DL_REALTIME);
            // Has to start at null. One fetch is enough, as each stream holds one picture.
            vpx_codec_iter_t iterator = nullptr;
            vpx_codec_get_frame(&library_decoder, &iterator);
        });
    vpx_codec_destroy(&library_decoder);
    bench_report("VP8: decode 640 x 360", our_decoding, bench_at_most, 1.05 * their_decoding, "us");
}
