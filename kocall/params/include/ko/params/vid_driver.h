/*
 * Takes all fields from its table; ko_media_params embeds it as `vid_driver`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_vid_driver_params {
#include <ko/params/vid_driver.def>
};
