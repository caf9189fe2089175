#pragma once

/// Makes datagrams look like noise to the networks between. This protects nothing: whoever knows the two parameters
/// reads all.
///
/// Both sides follow the sequence x, x * p1 + p2, and so on, in 32 bits. A scrambled datagram begins with 4 to 7
/// numbers of it, by which it is known and read; the payload behind them is XORed with those that follow.

#include <pj/types.h>

struct ko_scrambler_params;

constexpr size_t KO_XOR_CIPHER_MAX_HEADER = 28;

/// Where a sender begins in the sequence: at a random number. PJ_EINVAL without a host that has those.
pj_status_t ko_xor_cipher_init_state(uint32_t* state);
/// Of a datagram that begins with `x`.
size_t ko_xor_cipher_header_length(const ko_scrambler_params& params, uint32_t x);

/// Scrambles the payload that stands at the start of the buffer, and moves the sender on in the sequence. Returns the
/// new length, or 0 when that is more than `capacity`: then nothing has changed. Senders that share a state take turns.
size_t ko_xor_cipher_encrypt(uint32_t* state, uint8_t* buffer, size_t capacity, size_t payload_length,
                             const ko_scrambler_params& params);
/// Reads the payload in place and returns the length of what stands before it, or 0 when this is not scrambled. Of a
/// stream only `payload_length` bytes are read; 0 means all.
size_t ko_xor_cipher_decrypt(uint8_t* buffer, size_t length, size_t payload_length, const ko_scrambler_params& params);

/// For what the transport receives: goes to the payload of a scrambled datagram, and leaves others as they are.
void ko_transport_xor_decrypt_rx(const ko_scrambler_params& params, uint8_t** data, size_t* size);
