#pragma once

/// What a video call between two leaves in the histories, for those that come later.

#include <pjmedia/call_history.h>

struct ko_system_context;

/// By the streams as they are now: comes before the end of the call takes them apart. PJ_ENOTFOUND when the address of
/// a side is not known, or when a stream is missing. Under the stream mutex.
pj_status_t make_call_transport_record(ko_system_context* context, ko_detailed_transport_record* out);
