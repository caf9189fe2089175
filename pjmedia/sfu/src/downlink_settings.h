#pragma once

/// What the estimator of the way from the group's server to this client goes by.

#include <ko/params/dyn_rules.h>
#include <ko/params/vid_rc.h>
#include <pjmedia/dyn_rules.h>

struct sfu_downlink_settings {
    ko_vid_rc_params params;  ///< after their rules; the estimator reads them here
    dyn_rule_memory rules[KO_MAX_VID_RC_DYN_RULES];
};
