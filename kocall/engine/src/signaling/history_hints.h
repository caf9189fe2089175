#pragma once

/// What earlier calls tell about the bandwidth of this one. Under the stream mutex.

#include <ko/call_ctx.h>

// What earlier calls tell goes to the estimator of the own video. PJ_EIGNORED when the parameters don't ask for it,
// PJ_ENOTFOUND when there was no such call.

pj_status_t maybe_process_history_based_bwe(ko_call_ctx* ctx);
pj_status_t maybe_process_history_based_min_rtt(ko_call_ctx* ctx);
/// Opens the stores that the parameters ask for.
void init_voip_history(ko_call_ctx* ctx);
/// The call is over, but its media are still there. Gives the engine's mutexes up meanwhile.
void save_call_history(ko_call_ctx* ctx);
