#pragma once

/// What a row of a call's statistics tells about the server of a group call.

struct ko_system_context;
struct media_report;

/// The ways between the server and this client, and how the bandwidth was shared out. No columns without a server.
void fill_sfu_columns(const media_report& report);
/// A new segment of statistics begins: the media of the call, with a server or not, count anew. Under the stream mutex.
void begin_media_segment(ko_system_context* context);
