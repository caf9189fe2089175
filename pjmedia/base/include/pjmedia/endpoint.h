#pragma once

/// The media endpoint: the workers that poll all sockets of a call, and the registry of audio codecs.

#include <pj/types.h>

struct pj_ioqueue_t;
struct pjmedia_codec_mgr;
struct pjmedia_endpt;

constexpr uint32_t PJMEDIA_ENDPT_MAX_WORKERS = 16;

/// No queue: the endpoint makes one. The workers run at once.
pj_status_t pjmedia_endpt_create(pj_pool_factory* factory, pj_ioqueue_t* ioqueue, uint32_t worker_count,
                                 pjmedia_endpt** out);
/// Nobody uses it any more. The one of a running engine lives as long as the process.
pj_status_t pjmedia_endpt_destroy(pjmedia_endpt* endpoint);
/// The process has one, in ko_global_media_context; none before the engine has started.
pjmedia_endpt* ko_global_media_context_get_endpt();

/// From the endpoint's factory: for what lives on its own, such as a transport. None when memory is short.
pj_pool_t* pjmedia_endpt_create_pool(pjmedia_endpt* endpoint, const char* name, size_t initial_size,
                                     size_t increment_size);
pj_ioqueue_t* pjmedia_endpt_get_ioqueue(pjmedia_endpt* endpoint);
pjmedia_codec_mgr* pjmedia_endpt_get_codec_mgr(pjmedia_endpt* endpoint);
/// Runs when the endpoint is destroyed, in the order of registration. PJ_EINVALIDOP while the workers are stopped.
pj_status_t pjmedia_endpt_atexit(pjmedia_endpt* endpoint, void (*callback)());

// ---- workers ----
//
// Who waits for them here holds no mutex that a socket callback may want.

/// How long a worker sleeps when no socket has anything, from its next poll on.
void pjmedia_endpt_set_poll_timeout(pjmedia_endpt* endpoint, uint32_t msec);
/// Waits until each worker has left the socket callback that it may be in: then what the callbacks used may go. The
/// calling thread may be a worker and doesn't wait for itself. PJ_ETIMEDOUT when one takes longer than `msec`.
pj_status_t pjmedia_endpt_wait_graceful_exit(pjmedia_endpt* endpoint, uint32_t msec);

/// Releases a pool that socket callbacks used, as soon as each worker has left the callback that it may be in. The
/// sockets are closed by then. From anywhere: this waits for nobody.
void pjmedia_endpt_release_pool(pjmedia_endpt* endpoint, pj_pool_t* pool);

/// Starts those that don't run. Workers may not.
pj_status_t pjmedia_endpt_start_threads(pjmedia_endpt* endpoint);
/// Waits until all have ended, and takes back every pause. Nothing happens on a worker.
void pjmedia_endpt_stop_threads(pjmedia_endpt* endpoint);
/// Waits until none is inside a callback, and holds them there. Nested. Of several workers, one at a time may do this.
void pjmedia_endpt_pause_threads(pjmedia_endpt* endpoint);
/// Takes back one pause, and waits for nobody.
void pjmedia_endpt_resume_threads(pjmedia_endpt* endpoint);
