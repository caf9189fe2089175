#pragma once

/// The fast ramp: at the start of a call between two, both sides raise their bit rates in steps that the other
/// confirms. A call has one controller for it.

#include <ko/voip_params.h>

using ko_fast_ramp_params = ko_vid_rc_params::stream_params::fast_ramp_params;

struct ko_fast_ramp_controller {
    pj_mutex_t* mutex = nullptr;  ///< "fast_ramp"; guards the rest
    ko_fast_ramp_params params;
    /// How the estimator ramps up: 0 normally, 1 additively near the ceiling. The controller switches between them.
    int32_t ramp_up_mode = 0;
    uint32_t tracked_ssrc = 0;
    bool has_tracked_ssrc = false;  ///< until then no received packet counts for the losses
};

/// New parameters. The ramp-up mode becomes theirs, whatever it was switched to.
pj_status_t fast_ramp_controller_update_params(ko_fast_ramp_controller* controller, const ko_fast_ramp_params* params);
/// The stream whose packets the controller follows.
pj_status_t fast_ramp_controller_set_ssrc(ko_fast_ramp_controller* controller, uint32_t ssrc);
