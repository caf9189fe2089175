#pragma once

/// The media endpoint: the workers that poll all sockets of a call.

#include <pj/types.h>

struct pjmedia_endpt;

/// The process has one; none before the engine has started.
pjmedia_endpt* ko_global_media_context_get_endpt();

/// Makes the events that are still missing, one for each worker. Whoever destroys a stream or transport waits for them.
void pjmedia_endpt_create_exit_events(pjmedia_endpt* endpoint);
void pjmedia_endpt_set_poll_timeout(pjmedia_endpt* endpoint, uint32_t msec);
