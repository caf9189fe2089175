#pragma once

/// Watching over packets and the sound device, and starting the network path anew.

#include <ko/call_ctx.h>

/// Under the API mutex.
pj_status_t ko_call_restart_network(ko_call_ctx* ctx);
/// The same without its tests. `release_stream_mutex`: the caller holds the stream mutex, which has to be free
/// meanwhile.
pj_status_t restart_network_internal(ko_call_ctx* ctx, bool release_stream_mutex);
/// The transport asks for the device's other network.
void maybe_switch_to_alternative_network(ko_call_ctx* ctx, int32_t reason);
/// Once a second: the state of the streams, silent peers, the sound device. Under the API mutex.
pj_status_t get_and_check_stream_stats(ko_call_ctx* ctx);
