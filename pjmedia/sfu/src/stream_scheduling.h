#pragma once

/// Gives each peer of a group call one of the own two video streams, as the allocation of the bandwidth tells.

#include "bwa_result.h"

struct pjmedia_event;

/// Applies a result at once. Under the stream mutex.
pj_status_t ko_media_schedule_sfu_simulcast(ko_system_context* context, const ko_bwa_result& result);
/// The same on the thread of media events; the user data is the call context.
pj_status_t bandwidth_allocated_cb(const pjmedia_event* event, void* call_ctx);
