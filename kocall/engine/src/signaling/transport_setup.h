#pragma once

/// The network of the call, as signaling uses it.

#include <ko/call_ctx.h>
#include <pjmedia/transport_events.h>

// Under the stream mutex.

/// Makes the transport. What the call knows already is handed over by the operations below.
pj_status_t create_p2p_transport(ko_call_ctx* ctx);
/// Hands relays, the devices of the peers, and keys to the transport.
pj_status_t update_transport_relay_info(ko_call_ctx* ctx);
/// Hands over the parameters in use. True when packets take another address family than before.
bool apply_transport_options(ko_call_ctx* ctx);
/// PJ_ENOTFOUND when the host has no interface of the other family.
pj_status_t switch_call_ip_version(ko_call_ctx* ctx, bool restart);
pj_status_t set_peer_relay_latencies(ko_call_ctx* ctx, const char* sender_jid_text, const relay_latency_report& report);
pj_status_t set_remote_candidates(ko_call_ctx* ctx, const signaling_candidate_list& candidates);
/// The keys of both sides for direct packets. Nothing happens in group calls.
pj_status_t set_transport_p2p_keys(ko_call_ctx* ctx);

/// The transport calls it on a thread of its own and without a mutex; `ctx` is the call context.
/// False when the event has to wait.
bool transport_p2p_cb(transport_p2p_event event, const void* data, void* ctx);
