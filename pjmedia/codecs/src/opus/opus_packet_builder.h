#pragma once

/// Makes one Opus packet out of several, or several out of one.

#include "opus_packet.h"

struct OpusRepacketizer;

/// Lives in its codec's pool. One thread at a time.
class opus_packet_builder {
public:
    /// False when memory is short.
    bool create(pj_pool_t* pool);
    bool is_created() const { return library_ != nullptr; }

    void clear();
    int frame_count() const { return frame_count_; }
    /// The packet must stay until the next clear(). With a limit, a packet that makes the whole larger is left out:
    /// PJ_ETOOBIG.
    pj_status_t add(opus_packet_bytes packet, size_t size_limit);
    /// Of the packet that would hold these frames.
    size_t size(int first, int count) const;
    /// Writes them into one packet. `written` is its size.
    pj_status_t write(int first, int count, std::span<uint8_t> out, size_t* written) const;

private:
    /// Of the library: it can't take anything out again.
    void rebuild();

    OpusRepacketizer* library_ = nullptr;
    opus_packet_bytes packets_[OPUS_MOST_FRAMES];
    int packet_count_ = 0;
    int16_t frame_sizes_[OPUS_MOST_FRAMES] = {};
    int frame_count_ = 0;
};

/// PJ_SUCCESS for a result above 0.
pj_status_t opus_status_from_library(int result);
