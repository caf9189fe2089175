#pragma once

/// The transports that the streams of a call share, from the network up: the network transport, the SRTP transport, the
/// traffic shaper and the splitter. Under the stream mutex.

#include <pj/types.h>

struct ko_system_context;

/// The network transport begins to work. Nothing happens when it does already.
pj_status_t start_call_transport(ko_system_context* context);
/// Builds what the streams attach to: traffic shaper, SRTP transport and splitter. All of it is there afterwards, or
/// nothing.
pj_status_t prepare_call_transport(ko_system_context* context);

// These give up the API and the stream mutex meanwhile: the call may end.

/// Stops the network transport, and forgets sockets, relays and paths. Streams stay attached.
void reset_call_transport(ko_system_context* context);
/// Everything above the network transport goes; that one can start again. Streams are gone before.
pj_status_t stop_transport_media(ko_system_context* context);
/// What that left goes too, with the feedback about packets and the key of the relay: the call is over.
void destroy_call_transports(ko_system_context* context);
