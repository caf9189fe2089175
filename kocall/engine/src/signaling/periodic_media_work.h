#pragma once

/// What the running media of a call need again and again. The network transport's thread calls it, with the API and the
/// stream mutex.

#include <ko/call_ctx.h>

/// Once a second. The application may end the call meanwhile.
pj_status_t do_periodic_media_work(ko_call_ctx* ctx);
/// The batch of latencies, when it is due. `force`: in any case.
void send_batched_relay_latencies(ko_call_ctx* ctx, bool force);
