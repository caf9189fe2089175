/*
 * Takes all fields from its table; ko_voip_params holds it directly, outside `media`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_history_based_bwe_params {
#include <ko/params/history_based_bwe.def>
};
