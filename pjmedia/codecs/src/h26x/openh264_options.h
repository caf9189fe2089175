#pragma once

#include <wels/codec_api.h>

/// Puts the settings of a text such as "-numtl 2 -dprofile 0 66" over the encoder's. What it doesn't know it skips.
void openh264_apply_options(const char* text, SEncParamExt* param);
