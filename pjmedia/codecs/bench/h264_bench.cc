/// What coding a picture costs, beside the bare library.

#include <cstdlib>
#include <vector>

#include <pj/log.h>
#include <wels/codec_api.h>

#include "pjmedia/codecs/bench/turns.h"
#include "pjmedia/codecs/src/h26x/openh264_decoder.h"
#include "pjmedia/codecs/test/h264_stream.h"
#include "testing/bench/bench.h"

namespace {

// Codes the same 90 moving pictures with the plug-in and with the bare OpenH264 library, which
// bench_turns lets take turns picture by picture. The packets that the plug-in made while encoding
// then feed both decoders, so encoding has to come first. Both passes report microseconds per
// picture, with a limit of 1.05 times the library's figure: 1000 us there allow 1050 here.
constexpr int WIDTH = 640, HEIGHT = 360, PICTURES = 90, ROUNDS = 12;

/// The bare library, with the settings that the plug-in has for the default parameters.
ISVCEncoder* open_library_encoder()
{
    ISVCEncoder* encoder = nullptr;
    WelsCreateSVCEncoder(&encoder);
    int quiet = WELS_LOG_QUIET;
    encoder->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
    SEncParamExt param;
    encoder->GetDefaultParams(&param);
    param.iPicWidth = param.sSpatialLayers[0].iVideoWidth = WIDTH;
    param.iPicHeight = param.sSpatialLayers[0].iVideoHeight = HEIGHT;
    param.iTargetBitrate = param.sSpatialLayers[0].iSpatialBitrate = 256'000;
    param.fMaxFrameRate = param.sSpatialLayers[0].fFrameRate = 15;
    param.sSpatialLayers[0].uiProfileIdc = PRO_MAIN;
    param.iRCMode = RC_BITRATE_MODE;
    param.iComplexityMode = HIGH_COMPLEXITY;
    param.iEntropyCodingModeFlag = 1;
    param.iMinQp = 12;
    param.iMaxQp = 51;
    // Far longer than the 90 pictures, so that no periodic key frame falls into a round.
    param.uiIntraPeriod = 0x40000000;
    // One thread, because bench_turns counts the CPU time of the calling thread alone and would
    // miss work done in others.
    param.iMultipleThreadIdc = 1;
    param.bEnableFrameSkip = param.bEnableBackgroundDetection = param.bEnableSceneChangeDetect = false;
    param.bEnableAdaptiveQuant = param.bEnableDenoise = false;
    if (encoder->InitializeExt(&param) != cmResultSuccess)
        std::abort();
    return encoder;
}

void close(ISVCEncoder* encoder)
{
    // The first round closes before anything was opened, so null has to pass.
    if (!encoder)
        return;
    encoder->Uninitialize();
    WelsDestroySVCEncoder(encoder);
}

void encode(ISVCEncoder* encoder, const i420_picture& picture, int number)
{
    SSourcePicture source = {};
    source.iColorFormat = videoFormatI420;
    source.iPicWidth = source.iStride[0] = WIDTH;
    source.iPicHeight = HEIGHT;
    source.iStride[1] = source.iStride[2] = WIDTH / 2;
    // Milliseconds, rounded down: picture 1 gets 66, picture 15 gets 1000.
    source.uiTimeStamp = number * 1000 / 15;
    source.pData[0] = const_cast<uint8_t*>(picture.data());
    // The planes lie one after the other without gaps: U starts at byte 230,400 and V 57,600
    // further on, at 288,000.
    source.pData[1] = source.pData[0] + WIDTH * HEIGHT;
    source.pData[2] = source.pData[1] + WIDTH * HEIGHT / 4;
    SFrameBSInfo info = {};
    encoder->EncodeFrame(&source, &info);
}

}  // namespace

/// Beside the bare library at the same settings. Long-term references and PSNR are off.
BENCH(h264_codec)
{
    pj_log_set_level(1);
    std::vector<i420_picture> film;
    for (int number = 0; number < PICTURES; ++number)
        film.push_back(moving_picture(WIDTH, HEIGHT, number));

    video_encoder encoder(PJMEDIA_FORMAT_H264);
    ISVCEncoder* library_encoder = nullptr;
    // Sized up front, since pictures are stored by their number; each round overwrites the one
    // before.
    std::vector<coded_picture> coded(PICTURES);
    const auto [our_encoding, their_encoding] = bench_turns(
        ROUNDS, PICTURES,
        [&] {
            // Both sides start anew in each round, so that picture 0 meets a fresh encoder every
            // time. bench_turns doesn't time this.
            encoder->close(*encoder);
            encoder.open();
            close(library_encoder);
            library_encoder = open_library_encoder();
        },
        [&](int number) { coded[number] = encoder.encode(film[number]); },
        [&](int number) { encode(library_encoder, film[number], number); });
    close(library_encoder);
    bench_report("H.264: encode 640 x 360", our_encoding, bench_at_most, 1.05 * their_encoding, "us");

    std::vector<std::vector<uint8_t>> streams;
    // Joined before the turns, so that this work counts for neither side.
    for (const coded_picture& each : coded) {
        streams.push_back(h264_stream(each));
        openh264_announce_order(streams.back());
    }
    video_decoder decoder(PJMEDIA_FORMAT_H264);
    ISVCDecoder* library_decoder = nullptr;
    const auto [our_decoding, their_decoding] = bench_turns(
        ROUNDS, PICTURES,
        [&] {
            decoder->close(*decoder);
            decoder.open();
            openh264_decoder_destroy(&library_decoder);
            openh264_decoder_create(&library_decoder);
        },
        [&](int number) { decoder.take(coded[number]); },
        [&](int number) {
            // The library points these at its own picture memory; nothing is copied out.
            uint8_t* planes[3] = {};
            SBufferInfo info = {};
            library_decoder->DecodeFrameNoDelay(streams[number].data(), static_cast<int>(streams[number].size()),
                                                planes, &info);
        });
    openh264_decoder_destroy(&library_decoder);
    bench_report("H.264: decode 640 x 360", our_decoding, bench_at_most, 1.05 * their_decoding, "us");
}
