#pragma once

/// The statistics that the application gets when a call, or a segment of it, is over.

#include <ko/call_ctx.h>

enum ko_report_reason : int32_t {
    kReportCallEnd = 0,
    kReportBecomesGroupCall = 1,
    kReportSegmentChange = 2,
};

/// Of a call that others can join.
enum ko_joinable_report_reason : int32_t {
    kJoinableReportEntered = 0,
    kJoinableReportEnd = 1,
};

// All run under the API and the stream mutex. The application may end the call when it gets a row: ask a ko_call_watch.

/// Sends the rows of the segment that is over. Unless the call is too, its media begin to count anew.
pj_status_t prepare_ko_call_fieldstats(ko_call_ctx* ctx, ko_report_reason reason);
void prepare_ko_joinable_call_fieldstats(ko_call_ctx* ctx, ko_joinable_report_reason reason);
/// Keeps what the audio or the video of a call between two did, before its streams go.
pj_status_t ko_call_save_field_stats_for_1_to_1_call(ko_call_ctx* ctx, ko_call_participant* peer, bool video);
