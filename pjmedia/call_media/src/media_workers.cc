/// When the workers of the media endpoint work, and when they rest.

#include <pjmedia/media_workers.h>

#include <optional>

#include <ko/system_context.h>
#include <pjmedia/endpoint.h>

// Keeps the media endpoint's worker threads paused while a media_workers_pause object lives, and
// can also stop them or make them poll less often. The pause takes effect only if the call's
// options ask for it and an endpoint exists; otherwise the destructor has nothing to resume. The
// stream mutex, and unless keeps_api_mutex is set the engine's mutexes too, are given up while the
// threads are being paused, so state read under them earlier may have changed afterwards.
media_workers_pause::media_workers_pause(ko_system_context* context, bool keeps_api_mutex)
{
    const ko_call_info_view call = call_info_of(context);
    if (call.option_bits & KO_APP_PAUSE_MEDIA_WORKERS)
        endpoint_ = ko_global_media_context_get_endpt();
    if (!endpoint_)
        return;
    const ko_stream_mutex_release stream_released;
    std::optional<ko_engine_mutexes_release> api_released;
    if (!keeps_api_mutex)
        api_released.emplace();
    pjmedia_endpt_pause_threads(endpoint_);
}

media_workers_pause::~media_workers_pause()
{
    if (endpoint_)
        pjmedia_endpt_resume_threads(endpoint_);
}

void stop_media_workers()
{
    pjmedia_endpt_stop_threads(ko_global_media_context_get_endpt());
}

void slow_media_workers()
{
    // With this timeout a worker without traffic wakes about twice a second.
    constexpr uint32_t IDLE_POLL_TIMEOUT_MS = 500;
    if (pjmedia_endpt* endpoint = ko_global_media_context_get_endpt())
        pjmedia_endpt_set_poll_timeout(endpoint, IDLE_POLL_TIMEOUT_MS);
}
