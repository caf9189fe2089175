#pragma once

/// How datagrams come in.

#include <optional>

#include <pj/ioqueue.h>

#include "../transport_p2p_state.h"

/// Callbacks of all the transport's sockets.
void ko_transport_on_data(ko_transport_active_sock* sock, uint8_t* data, size_t size, const pj_sockaddr& source);
/// A slot of the transport is free again.
void on_tx_data(ko_transport_active_sock* sock, pj_ioqueue_op_key_t* op_key, int64_t sent);

/// Hands media to who has attached. None of the transport's mutexes is held. The relay may have told how often the
/// packets of the stream were numbered anew. Pictures wait until there are streams.
void handle_incoming_traffic(transport_p2p* transport, uint8_t* packet, size_t size,
                             std::optional<uint32_t> rollover_counter);
/// The same, without a wait.
void hand_over_media(transport_p2p* transport, uint8_t* packet, size_t size, std::optional<uint32_t> rollover_counter);

/// Milliseconds since the call began, as media-control messages tell them.
uint16_t transport_trov_time(const transport_p2p* transport);
