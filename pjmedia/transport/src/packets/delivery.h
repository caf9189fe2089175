#pragma once

/// Who takes the media that come, and what waits for him.

#include <atomic>
#include <optional>

#include <pjmedia/transport.h>

struct ko_early_pictures;
struct transport_p2p;

/// Under `stats_mutex`, but for what is atomic. Only delivery.cc uses it, but for the last line: see early_pictures.h.
struct media_delivery {
    pjmedia_transport_user user;
    uint32_t attach_count = 0;
    std::atomic<int32_t> running{0};  ///< calls of the user

    bool keeps_early_report = false;
    uint8_t early_report[2000] = {};  ///< the first RTCP packet, while nobody is there to take it
    size_t early_report_size = 0;

    ko_early_pictures* early_pictures = nullptr;
};

/// See pjmedia_transport_op. None of the transport's mutexes is held.
void transport_attach(transport_p2p* transport, const pjmedia_transport_user& user, uint32_t peer_ssrc);
void transport_detach(transport_p2p* transport);
/// Whether the first report waits for who attaches.
void transport_keep_early_report(transport_p2p* transport, bool on);
/// A copy; without callbacks while nobody has attached.
pjmedia_transport_user transport_get_user(transport_p2p* transport);

/// Hands media to who has attached. None of the transport's mutexes is held. The relay may have told how often the
/// packets of the stream were numbered anew. Pictures wait until there are streams.
void handle_incoming_traffic(transport_p2p* transport, uint8_t* packet, size_t size,
                             std::optional<uint32_t> rollover_counter);
/// The same, without a wait.
void hand_over_media(transport_p2p* transport, uint8_t* packet, size_t size, std::optional<uint32_t> rollover_counter);
