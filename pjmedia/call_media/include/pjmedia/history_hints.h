#pragma once

/// What earlier calls tell about the bandwidth of this one, and what it leaves for later ones. Under the stream mutex.

#include <pjmedia/call_history.h>

struct ko_system_context;

// What earlier calls tell goes to the estimator of the own video. PJ_EIGNORED when the parameters don't ask for it,
// PJ_ENOTFOUND when there was no such call.

pj_status_t maybe_process_history_based_bwe(ko_system_context* context);
pj_status_t maybe_process_history_based_min_rtt(ko_system_context* context);
/// Opens the stores that the parameters ask for, where the application names a directory.
void init_voip_history(ko_system_context* context, const ko_call_participants_record& participants);

struct ended_call {
    ko_call_participants_record participants;
    bool began_with_video = false;
    bool has_switched = false;  ///< between sound and video
    uint32_t duration_ms = 0;
};
/// The call is over, but its media are still there. Gives the engine's mutexes up meanwhile.
void save_call_history(ko_system_context* context, const ended_call& ended);
