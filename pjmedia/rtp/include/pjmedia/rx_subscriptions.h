#pragma once

/// How a client tells a relay whose video it wants.

#include <span>

#include <pj/types.h>

constexpr size_t PJMEDIA_MAX_RX_SUBSCRIPTIONS = 16;
constexpr size_t PJMEDIA_RX_SUBSCRIPTIONS_MAX_SIZE = 128;

/// Writes the protocol-buffer message and returns its size; 0 for no pids, too many, or too little room.
size_t pjmedia_rx_subscriptions_pack(std::span<const uint16_t> pids, std::span<uint8_t> out);
