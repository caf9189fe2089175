#pragma once

#include <ko/params/fields.h>
#include <ko/params/media_control.h>

struct ko_sfu_params {
    // No key sets these two.
    bool enable_trov_roc_attr = false;           ///< media-control messages carry the rollover counter
    bool skip_trov_piggyback_mtu_check = false;  ///< they go with media packets of any size
    ko_media_control_params mcs_params;
#include <ko/params/sfu.def>
};
