#pragma once

/// The workers of the media endpoint, and a scope that keeps them out of their callbacks, if the application wants
/// that.
///
/// The engine's mutexes are given up until the workers rest: one that waits for them would never do so. The call is
/// still there afterwards, but others may have changed it, and may be about to end it. Streams that come and go keep
/// the API mutex: no other operation of the application gets between them.

struct ko_system_context;
struct pjmedia_endpt;

constexpr bool KEEPS_API_MUTEX = true;

class media_workers_pause {
public:
    explicit media_workers_pause(ko_system_context* context, bool keeps_api_mutex = false);
    ~media_workers_pause();
    media_workers_pause(const media_workers_pause&) = delete;
    media_workers_pause& operator=(const media_workers_pause&) = delete;

private:
    pjmedia_endpt* endpoint_ = nullptr;
};

/// Waits until they have ended, and wants the engine's mutexes free for that. The next call starts them again.
void stop_media_workers();
/// Until the next call they look for work rarely.
void slow_media_workers();
