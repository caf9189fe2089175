#pragma once

/// Who is to get the streams of this client: relays are told so with each allocate request.

#include <pj/types.h>

constexpr size_t KO_MAX_SUBSCRIBED_STREAMS = 3;
constexpr size_t KO_MAX_STREAM_SSRCS = 3;
constexpr size_t KO_MAX_STREAM_PIDS = 32;

/// One of the client's own streams with the participants that get it.
struct ko_stream_subscription {
    uint32_t ssrcs[KO_MAX_STREAM_SSRCS] = {};  ///< media, error correction, retransmissions
    uint8_t ssrc_count = 0;
    uint16_t pids[KO_MAX_STREAM_PIDS] = {};
    uint8_t pid_count = 0;
};

/// Without streams: everybody gets everything.
struct ko_stream_subscription_request {
    ko_stream_subscription streams[KO_MAX_SUBSCRIBED_STREAMS];
    uint8_t stream_count = 0;
};
