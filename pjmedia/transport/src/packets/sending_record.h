#pragma once

/// What senders need, so that they wait for none of the mutexes behind which the transport changes. Whoever changes the
/// way of the packets calls transport_update_route().

#include <atomic>

#include <ko/params/scrambler.h>
#include <pjmedia/transport_p2p.h>

#include "../bounded_list.h"
#include "../moment.h"
#include "../relays/relay_records.h"

struct ko_packet_cache;
struct ko_send_slots;

constexpr size_t KO_HBH_KEY_SIZE = 32;
constexpr size_t KO_SEND_SLOTS = 8;

/// Where packets go now. Replaced as a whole.
struct transport_route {
    bool is_started = false;
    bool is_relay_active = false;
    int32_t protocol = kTransportProtocolUDP;
    int32_t relay = -1;         ///< index of the elected relay
    pj_sockaddr relay_address;  ///< without a family: none is elected
    int32_t pair = -1;          ///< selected direct path; -1: packets go through the relay
    pj_sockaddr peer_address;   ///< of that pair
    uint32_t mtu = 0;
    uint8_t hbh_key[KO_HBH_KEY_SIZE] = {};  ///< signs what goes to the relay
    uint32_t hbh_key_length = 0;
    uint32_t hbh_tag_length = 0;  ///< 0: packets bear no tag
    ko_transport_call_state call;
};

/// A copy of what senders need of the options.
struct transport_send_options {
    ko_scrambler_params scrambler;
    uint32_t scrambler_value = 0;  ///< where its sequence stands
    bool fails_without_relay = false;
    bool checks_rtcp_length = false;
    bool is_half_duplex = false;
    bool has_trov = false;  ///< packets travel behind media-control messages
    bool reserves_trov = false;
    bool reports_on_audio = false;
    int32_t trov_seq_scheme = 0;
    uint32_t report_interval_ms = 0;
    uint32_t fast_report_interval_ms = 0;
    bool sends_rollover_counter = false;
    bool tracks_bitrate = false;
    uint32_t bitrate_log_interval_ms = 0;
    uint64_t cellular_limit_bytes = 0;  ///< over a cellular network that is not the device's first; 0: none
};

struct transport_sending {
    // ---- under `send_mutex` ----

    transport_route route;
    transport_send_options options;
    bounded_list<uint32_t, KO_MAX_TRANSPORT_PEERS * 2> video_ssrcs;  ///< of the peers
    ko_send_slots* slots = nullptr;                                  ///< KO_SEND_SLOTS of them
    size_t last_slot = 0;
    uint32_t scrambled_count = 0;

    // ---- under no lock, but for the address ----

    std::atomic<uint16_t> trov_seq{0};          ///< of the last packet behind a media-control message
    std::atomic<uint32_t> rollover_counter{0};  ///< of the last picture's packet that was sent
    moment rollover_changed;
    moment last_log;
    pj_sockaddr last_destination;  ///< under `stats_mutex`

    // ---- what is sent again ----

    ko_packet_cache* cache = nullptr;                 ///< has a lock of its own
    std::atomic<ko_traffic_shaper*> shaper{nullptr};  ///< the call's, or none: it counts there too
};
