#pragma once

/// How loud a frame is.

struct pjmedia_frame;

/// Level of a frame of 16-bit samples in -dBov: 0 is the loudest, 127 silence or no samples.
int pjmedia_frame_audio_level(const pjmedia_frame* frame);
