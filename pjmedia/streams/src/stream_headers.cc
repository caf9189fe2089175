/// The header extensions that packets of sound and of pictures have in common.

#include "stream_headers.h"

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp.h>
#include <pjmedia/rtp_extenders.h>

// Sets up and ends optional packet headers for RTP sessions. A setting of 1 starts with the
// headers added, 0 waits, and any other value disables them.
zero_rate_state first_zero_rate_state(int32_t setting)
{
    return setting == 1 ? kZeroRateStateAdded : setting == 0 ? kZeroRateStateWaiting : kZeroRateStateDisabled;
}

bool use_zero_rate(pjmedia_rtp_session* session, const char* name, pj_pool_t* pool)
{
    // A failure is only logged and returned as false.
    const pj_status_t status = pjmedia_rtp_session_use_zero_rate(session, pool);
    if (status != PJ_SUCCESS)
        PJ_LOG(2, "stream_headers", "stream_update_zero_rate failed to update zero rate for %s with status %d", name,
               status);
    return status == PJ_SUCCESS;
}

void end_initial_bandwidth(const pj_timestamp& start, std::initializer_list<const pjmedia_rtp_session*> sessions,
                           bool* is_over)
{
    constexpr uint32_t TOLD_FOR_MS = 3000;
    // The flag makes the switching off happen once, however often this is called. At exactly 3000
    // ms the header still goes out.
    if (*is_over || pj_msec_since(start) <= TOLD_FOR_MS)
        return;
    *is_over = true;
    for (const pjmedia_rtp_session* session : sessions)
        rtp_extender_set_enabled(session->kinds.initial_bandwidth, false);
}
