#pragma once

/// The user takes a call that came in.

#include <ko/call_ctx.h>

/// With the camera as `video_state` says, if it is a video call. PJ_SUCCESS also when that was done before. Takes the
/// API mutex, then the stream mutex.
pj_status_t accept_call(ko_call_ctx* ctx, ko_video_state video_state);
