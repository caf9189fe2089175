#pragma once

/// The library's H.264 decoder, as the decoder plug-in and the encoder's measuring of quality need it.

#include <span>

#include <pj/types.h>
#include <wels/codec_api.h>

/// Bytes of a coded picture, on both sides.
constexpr size_t OPENH264_MAX_CODED_SIZE = 460'800;

/// PJ_ENOMEM when the library gives none, PJMEDIA_CODEC_EDECCREATE when it can't be set up.
pj_status_t openh264_decoder_create(ISVCDecoder** out);
/// Empties the pointer. Nothing when it is empty already.
void openh264_decoder_destroy(ISVCDecoder** decoder);

/// Lets pictures come out at once. The library holds each back until the next one, in case they are to be shown in
/// another order, unless their parameter set names the Baseline profile. Main profile is told by the same set, so it is
/// renamed; those of calls never change their order. Higher profiles stay late.
void openh264_announce_order(std::span<uint8_t> picture);

/// Measures how well an encoder's pictures came out, by decoding them.
class openh264_quality_meter {
public:
    /// Follows the encoder from its next IDR picture on. Needs every picture. The brightness is compared, in decibels;
    /// not a number when that can't be done. The coded picture may be changed.
    double measure(std::span<uint8_t> picture, bool is_idr, const SSourcePicture& source);
    void close() { openh264_decoder_destroy(&decoder_); }

private:
    ISVCDecoder* decoder_ = nullptr;
};
