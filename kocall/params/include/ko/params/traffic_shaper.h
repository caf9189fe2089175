/*
 * Takes all fields from its table; ko_media_params embeds it as `traffic_shaper`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_traffic_shaper_params {
#include <ko/params/traffic_shaper.def>
};
