#pragma once

/// What the transport has sent and received, for the statistics. Bytes of datagrams count with their IP and UDP
/// headers.

#include <atomic>
#include <cstdint>

/// What a sent datagram was.
enum transport_traffic_kind : uint8_t {
    kTrafficAudio,
    kTrafficAudioFec,
    kTrafficAudioRtcp,
    kTrafficVideo,
    kTrafficVideoFec,
    kTrafficVideoRtcp,
    kTrafficOtherMedia,
    kTrafficBind,
    kTrafficPing,
    kTrafficProbe,
    kTrafficP2PCheck,
    kTrafficResend,
    kTrafficKinds,
};

struct transport_traffic_count {
    std::atomic<uint64_t> bytes{0};
    std::atomic<uint32_t> packets{0};
};

struct transport_traffic {
    std::atomic<uint64_t> tx_bytes{0};
    std::atomic<uint64_t> rx_bytes{0};
    transport_traffic_count tx[kTrafficKinds];

    // RTP packets by their way.

    std::atomic<uint32_t> tx_p2p_packets{0};
    std::atomic<uint32_t> tx_relay_packets{0};
    std::atomic<uint32_t> rx_p2p_packets{0};
    std::atomic<uint32_t> rx_relay_packets{0};

    std::atomic<uint64_t> rx_from_current_relay{0};
    std::atomic<uint64_t> rx_from_other_relay{0};
    std::atomic<uint64_t> rx_without_relay{0};
    std::atomic<uint64_t> rx_unknown_source{0};
    std::atomic<uint32_t> source_changes{0};

    std::atomic<uint64_t> tx_trov_overhead{0};  ///< bytes of media-control messages around packets
    std::atomic<uint64_t> rx_trov_overhead{0};
    std::atomic<uint32_t> tag_failures{0};  ///< of what came
    std::atomic<uint32_t> tx_tag_failures{0};
    std::atomic<uint32_t> stale_hbh_packets{0};  ///< RTCP from a relay that is no longer in use
    std::atomic<uint64_t> rx_bind_bytes{0};
    std::atomic<uint32_t> no_free_slot{0};  ///< sends that found every slot busy

    std::atomic<uint32_t> tcp_sockets{0};    ///< that were opened
    std::atomic<uint32_t> socket_errors{0};  ///< a bit for each ko_transport_protocol whose socket could not be opened
};
