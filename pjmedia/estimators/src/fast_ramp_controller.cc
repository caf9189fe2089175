/// Raises the bitrate quickly at the beginning of a call.

#include <pjmedia/fast_ramp.h>

#include <pj/status.h>
#include <pj/sync.h>

pj_status_t fast_ramp_controller_update_params(ko_fast_ramp_controller* controller, const ko_fast_ramp_params* params)
{
    if (!controller || !params)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    controller->params = *params;
    controller->ramp_up_mode = params->fr_sbwe_mode_after_stop;
    return PJ_SUCCESS;
}

pj_status_t fast_ramp_controller_set_ssrc(ko_fast_ramp_controller* controller, uint32_t ssrc)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    controller->tracked_ssrc = ssrc;
    controller->has_tracked_ssrc = true;
    return PJ_SUCCESS;
}
