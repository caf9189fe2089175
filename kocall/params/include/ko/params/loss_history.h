/*
 * Takes all fields from its table; ko_vid_rc_params embeds it as `plrh_config`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_plrh_config {
#include <ko/params/loss_history.def>
};
