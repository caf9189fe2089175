/*
 * Takes all fields from its table; ko_bwe_params embeds it as `sender_bwe_params`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_sender_bwe_params {
#include <ko/params/sender_bwe.def>
};
