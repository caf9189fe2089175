#pragma once

/// Keeps the workers of the media endpoint out of their callbacks for a scope, if the application wants that.
///
/// The engine's mutexes are given up until the workers rest: one that waits for them would never do so. The call is
/// still there afterwards, but others may have changed it, and may be about to end it.

#include <ko/system_context.h>
#include <pjmedia/endpoint.h>

#include "state/engine_state.h"

class media_workers_pause {
public:
    explicit media_workers_pause(const ko_call_ctx* ctx)
        : endpoint_(ctx->app_settings.option_bits & KO_APP_PAUSE_MEDIA_WORKERS ? ko_global_media_context_get_endpt()
                                                                               : nullptr)
    {
        if (!endpoint_)
            return;
        const ko_stream_mutex_release stream_released;
        const ko_engine_mutexes_release api_released;
        pjmedia_endpt_pause_threads(endpoint_);
    }
    ~media_workers_pause()
    {
        if (endpoint_)
            pjmedia_endpt_resume_threads(endpoint_);
    }
    media_workers_pause(const media_workers_pause&) = delete;
    media_workers_pause& operator=(const media_workers_pause&) = delete;

private:
    pjmedia_endpt* endpoint_;
};
