#pragma once

/// Bandwidth estimates before media flow: what the rest of the transport calls. None of these is called with a lock,
/// unless told otherwise.

#include "../transport_p2p_state.h"

// ---- with the peer's help ----

/// Each time the worker wakes up; shortens its next sleep. Calls the call engine back with what was found.
void pj_initial_bwe_check_delayed_probing(pj_initial_bwe* bwe, transport_p2p* transport, uint32_t* wait_ms);
bool pj_initial_bwe_is_probe_packet(const uint8_t* packet, size_t size);
/// Under `rx_mutex`.
pj_status_t pj_initial_bwe_handle_probe(pj_initial_bwe* bwe, transport_p2p* transport, int32_t relay,
                                        const uint8_t* packet, size_t size);
/// An allocate answer, which may be one to its own binds. Under `rx_mutex`.
pj_status_t pj_initial_bwe_on_rott_response(pj_initial_bwe* bwe, transport_p2p* transport, int32_t relay,
                                            int64_t relay_time_ms, const ko_transaction_id& tid);
/// Other relays came: it forgets which ones it used.
void pj_initial_bwe_forget_relays(pj_initial_bwe* bwe);

// ---- with the relay alone ----

/// A group is about to be called: binds tell the relay that it will only be probed.
bool ko_one_side_bwe_allows_probing(ko_one_side_bwe* bwe);
/// A relay has answered for the first time: probing begins, if this call has it. The worker does that, without a lock.
void ko_one_side_bwe_on_first_allocate(ko_one_side_bwe* bwe, transport_p2p* transport);
/// PJ_EIGNORED for answers that are not meant for it. Under `rx_mutex`.
pj_status_t ko_one_side_bwe_handle_ul_ping_resp_s(ko_one_side_bwe* bwe, transport_p2p* transport, int32_t relay,
                                                  const uint8_t* packet, size_t size);
pj_status_t ko_one_side_bwe_handle_dl_ping_resp_s(ko_one_side_bwe* bwe, transport_p2p* transport, int32_t relay,
                                                  const uint8_t* packet, size_t size, bool integrity_stripped);
void ko_one_side_bwe_forget_relays(ko_one_side_bwe* bwe);

/// The peer's media came: there is nothing to probe any more. On the worker.
void transport_stop_probing(transport_p2p* transport);
