#pragma once

/// How datagrams come in.

#include <pj/ioqueue.h>

#include "../transport_p2p_state.h"

/// Callbacks of all the transport's sockets.
void ko_transport_on_data(ko_transport_active_sock* sock, uint8_t* data, size_t size, const pj_sockaddr& source);
/// A slot of the transport is free again.
void on_tx_data(ko_transport_active_sock* sock, pj_ioqueue_op_key_t* op_key, int64_t sent);

/// Milliseconds since the call began, as media-control messages tell them.
uint16_t transport_trov_time(const transport_p2p* transport);
