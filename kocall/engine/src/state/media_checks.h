#pragma once

/// Whether the media of the call can be changed now. Under the stream mutex.

#include <ko/call_ctx.h>

/// KO_ECALL_NOT_ACTIVE and others when media can't be changed now.
pj_status_t check_call_for_media_op(const ko_call_ctx* ctx);
/// `target` is whom the change is for, and may be none.
pj_status_t check_audio_video_switch(const ko_call_ctx* ctx, const ko_call_participant* target, bool one_to_one_only);
/// The same for an operation that is to be named in the log when it is not possible.
pj_status_t check_audio_video_switch_and_log(const ko_call_ctx* ctx, const ko_call_participant* target,
                                             bool one_to_one_only, const char* operation);
