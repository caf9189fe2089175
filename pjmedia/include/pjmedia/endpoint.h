#pragma once

/// The media endpoint: the workers that poll all sockets of a call.

#include <pj/types.h>

struct pj_ioqueue_t;
struct pjmedia_endpt;

/// No queue: the endpoint makes one. `worker_count` is at most 16.
pj_status_t pjmedia_endpt_create(pj_pool_factory* factory, pj_ioqueue_t* ioqueue, uint32_t worker_count,
                                 pjmedia_endpt** out);
/// The process has one, in ko_global_media_context; none before the engine has started.
pjmedia_endpt* ko_global_media_context_get_endpt();

/// Makes the events that are still missing, one for each worker. Whoever destroys a stream or transport waits for them.
void pjmedia_endpt_create_exit_events(pjmedia_endpt* endpoint);
void pjmedia_endpt_set_poll_timeout(pjmedia_endpt* endpoint, uint32_t msec);

/// From the endpoint's factory: for what lives on its own, such as a transport. None when memory is short.
pj_pool_t* pjmedia_endpt_create_pool(pjmedia_endpt* endpoint, const char* name, size_t initial_size,
                                     size_t increment_size);
/// Waits until each worker has left the socket callback that it may be in. PJ_ETIMEDOUT when one takes longer than
/// `msec`. Not to be called from a worker.
pj_status_t pjmedia_endpt_wait_graceful_exit(pjmedia_endpt* endpoint, uint32_t msec);
/// Runs at the end of the endpoint.
pj_status_t pjmedia_endpt_atexit(pjmedia_endpt* endpoint, void (*callback)());

// ---- workers ----

/// Starts those that don't run.
pj_status_t pjmedia_endpt_start_threads(pjmedia_endpt* endpoint);
/// Waits until all have ended. Not to be called from a worker, nor with a mutex that a socket callback may want; so too
/// the next one.
void pjmedia_endpt_stop_threads(pjmedia_endpt* endpoint);
/// Waits until none is inside a callback, and holds them there. Nested.
void pjmedia_endpt_pause_threads(pjmedia_endpt* endpoint);
void pjmedia_endpt_resume_threads(pjmedia_endpt* endpoint);
