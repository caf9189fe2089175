#pragma once

/// How loud a frame is.

#include <cstdint>
#include <span>

struct pjmedia_frame;

/// Level of a frame of 16-bit samples in -dBov: 0 is the loudest, 127 silence or no samples.
int pjmedia_frame_audio_level(const pjmedia_frame* frame);
/// Mean of the samples' absolute values; 0 without samples.
uint32_t pjmedia_average_amplitude(std::span<const int16_t> samples);
