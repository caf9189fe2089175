#pragma once

/// A peer talks on the phone, or in another call: it is not heard here, and gets no video.

#include <ko/call_ctx.h>

/// `interruption_type` 1 begins a new segment of statistics. Under the API and the stream mutex.
pj_status_t set_peer_interrupted(ko_call_ctx* ctx, const ko_jid* user, bool interrupted, int32_t interruption_type);
