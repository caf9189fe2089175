#pragma once

/// The network transport of the call, as signaling uses it.

#include <ko/call_ctx.h>
#include <pjmedia/transport_p2p.h>

// Under the stream mutex.

/// Makes the transport. What the call knows already is handed over by the operations below.
pj_status_t create_p2p_transport(ko_call_ctx* ctx);
/// Hands relays, the devices of the peers, and keys to the transport.
pj_status_t update_transport_relay_info(ko_call_ctx* ctx);
/// Hands over the parameters in use.
void apply_transport_options(ko_call_ctx* ctx);
/// PJ_ENOTFOUND when the host has no interface of the other family.
pj_status_t switch_call_ip_version(ko_call_ctx* ctx, bool restart);
pj_status_t set_peer_relay_latencies(ko_call_ctx* ctx, const char* sender_jid_text, const relay_latency_report& report);
pj_status_t set_remote_candidates(ko_call_ctx* ctx, const signaling_candidate_list& candidates);
/// The kind of network that a peer told to be on.
void take_peer_network_medium(ko_call_ctx* ctx, const char* jid_text, ko_network_medium medium);
/// The keys of both sides for direct packets. Nothing happens in group calls.
pj_status_t set_transport_p2p_keys(ko_call_ctx* ctx);

// ---- what the transport calls, on threads of its own and without a mutex; `ctx` is the call context ----

int transport_p2p_cb(transport_p2p_event event, const void* data, void* ctx);
/// The bandwidth that the call can start with, in bits per second.
void ko_init_bwe_cb(pj_initial_bwe* bwe, int32_t bitrate, void* ctx);
void ko_one_side_init_bwe_cb2(ko_one_side_bwe* bwe, int32_t bitrate, void* ctx);
