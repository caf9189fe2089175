#pragma once

/// What a row of a call's statistics tells about the media of this side, whether they go to the peer or through a
/// server.

#include <pj/types.h>

struct ko_system_context;
struct media_report;

/// Also for a call that never had media. While it is connected, the ways between the server and this client belong to
/// it.
void fill_own_setup_columns(const media_report& report);
/// While the call is connected. An error, and no columns, when nothing is known of the own voice.
pj_status_t fill_own_media_columns(const media_report& report);
/// A new segment of statistics begins: the media of the call, with a server or not, count anew. Under the stream mutex.
void begin_media_segment(ko_system_context* context);
