/*
 * Takes all fields from its table; ko_media_params embeds it as `transport_splitter`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_transport_splitter_params {
#include <ko/params/transport_splitter.def>
};
