/*
 * Part of ko_sfu_params; filling raises a nonzero `rtt_min_ema_alpha` to at least 0.01.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_media_control_params {
#include <ko/params/media_control.def>
};
