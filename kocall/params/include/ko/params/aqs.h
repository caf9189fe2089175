/*
 * Takes all fields from its table; media code finds them in `aqs_config`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_aqs_params {
#include <ko/params/aqs.def>
};
