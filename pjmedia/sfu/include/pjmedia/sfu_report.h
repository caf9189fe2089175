#pragma once

/// What a row of a call's statistics tells about the server of a group call. No columns without it.

struct ko_system_context;
struct media_report;

/// The ways between the server and this client.
void fill_sfu_link_columns(const media_report& report);
/// How the bandwidth was shared out, and what the estimators of both ways did.
void fill_sfu_bandwidth_columns(const media_report& report);
/// A new segment of statistics begins. Under the stream mutex.
void begin_sfu_segment(ko_system_context* context);
