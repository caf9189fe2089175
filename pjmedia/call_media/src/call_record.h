#pragma once

/// What a video call between two leaves in the histories, and what it learns from those that came before. Under the
/// stream mutex.

#include <pjmedia/call_history.h>

struct ko_system_context;

/// By the streams as they are now: comes before the end of the call takes them apart. PJ_ENOTFOUND when the address of
/// a side is not known, or when a stream is missing.
pj_status_t make_call_transport_record(ko_system_context* context, ko_detailed_transport_record* out);

// What the last call between the same addresses reached goes to the estimator of the own video. PJ_ENOTFOUND when there
// was none, or when an address is not known.

pj_status_t learn_bitrate(ko_system_context* context);
pj_status_t learn_min_rtt(ko_system_context* context);
/// For who looks at a history that others wrote.
void log_last_bitrates(ko_system_context* context);
