/*
 * RTCP settings; filling raises a nonzero `rtt_min_ema_alpha` to at least 0.01.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_rtcp_params {
#include <ko/params/rtcp.def>
};
