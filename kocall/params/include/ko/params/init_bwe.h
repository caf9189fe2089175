/*
 * Takes all fields from its table; ko_media_params embeds it as `init_bwe`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_init_bwe_params {
#include <ko/params/init_bwe.def>
};
