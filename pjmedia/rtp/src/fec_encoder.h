#pragma once

/// Makes parity packets over a block of media packets.

#include "fec_packet.h"

namespace fec {

/// Which packets of a block a parity packet protects.
enum class mask_pattern {
    random,       ///< against losses here and there
    bursty,       ///< against losses in a row
    interleaved,  ///< each packet once, in turns
};

/// Takes no memory while it works.
class encoder {
public:
    /// Adds a whole RTP packet of at most MAX_PACKET_SIZE to the block. False when that is full.
    bool add(const void* packet, size_t size);
    size_t block_size() const { return media_count_; }

    /// Makes so many parity packets over the block, or one for each of its packets when those are fewer. Packets too
    /// long for it stay unprotected. False when the sequence numbers don't rise, or span more than MAX_PACKETS.
    bool protect(mask_pattern pattern, size_t parity_packets);

    bool has_parity() const { return parity_taken_ < parity_count_; }
    /// The oldest parity packet that waits; there must be one. It stays as it is until more are made.
    const packet_data& take_parity() { return parity_[parity_taken_++]; }

    /// Begins a new block.
    void clear() { media_count_ = parity_count_ = parity_taken_ = 0; }

private:
    packet_data media_[MAX_PACKETS];
    size_t media_count_ = 0;
    packet_data parity_[MAX_PACKETS];
    size_t parity_count_ = 0;
    size_t parity_taken_ = 0;
};

}  // namespace fec
