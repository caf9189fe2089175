#pragma once

/// Starting the network path of a call anew, or over another network of the device. Under the API mutex.

#include <ko/call_ctx.h>

/// The network changed: relays and peers are looked for again. Nothing happens before the call knows its relays.
pj_status_t ko_call_restart_network(ko_call_ctx* ctx);
/// The same over the network that the last test chose. Both give up the API and the stream mutex meanwhile: the call
/// may end, which is KO_ECALL_NOT_ACTIVE.
pj_status_t restart_network_internal(ko_call_ctx* ctx);
/// The transport asks, again and again, whether the device has a better network. `is_forced`: what earlier tests said
/// doesn't count.
void maybe_switch_to_alternative_network(ko_call_ctx* ctx, bool is_forced);
