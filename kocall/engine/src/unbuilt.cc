// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <ko/call_api.h>
#include <pj/status.h>

#include "reports/call_report.h"
#include "state/call_media.h"
#include "state/rtcp_events.h"

// clang-format off

// Media of the call
void apply_flow_control_to_video_streams(ko_call_ctx*) {}

// RTCP
void process_rtcp_event(ko_call_ctx*, uint32_t, uint32_t, bool) {}
void configure_outgoing_rtcp(ko_call_ctx*) {}
void update_video_rate(ko_call_ctx*, int32_t, sender_bwe_update_source) {}
