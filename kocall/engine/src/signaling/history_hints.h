#pragma once

/// What earlier calls tell about the bandwidth of this one. Under the stream mutex.

#include <ko/call_ctx.h>

pj_status_t maybe_process_history_based_bwe(ko_call_ctx* ctx);
pj_status_t maybe_process_history_based_min_rtt(ko_call_ctx* ctx);
/// Opens the stores that the parameters ask for.
void init_voip_history(ko_call_ctx* ctx);
/// A call with media is over.
void save_call_history(ko_call_ctx* ctx);
