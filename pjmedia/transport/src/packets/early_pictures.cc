/// Pictures that wait for the streams.

#include "early_pictures.h"

#include <cstring>
#include <new>
#include <utility>

#include <ko/os.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "receiving.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";
constexpr size_t LONGEST = 256 * 1024;  // 1.5 s of a good picture

struct alignas(8) early_picture {
    size_t size;
    std::optional<uint32_t> rollover_counter;
};

/// Streams and SRTP count on packets that begin at a multiple of 4.
constexpr size_t room_for(size_t packet_size)
{
    // Rounding up to 8 keeps the next header aligned as well: a packet of 1201 bytes takes 1208
    // behind its header.
    return sizeof(early_picture) + (packet_size + 7) / 8 * 8;
}

}  // namespace

pj_status_t ko_early_pictures_create(transport_p2p* transport)
{
    auto* early = pj_pool_new<ko_early_pictures>(transport->pool);
    if (!early)
        return PJ_ENOMEM;
    early->packets = static_cast<uint8_t*>(pj_pool_alloc(transport->pool, LONGEST));
    transport->delivery.early_pictures = early;
    return early->packets ? PJ_SUCCESS : PJ_ENOMEM;
}

void ko_early_pictures_restart(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    ko_early_pictures& early = *transport->delivery.early_pictures;
    // From here on a worker may be reading the packets without the mutex, so neither the state nor
    // the size may be set back.
    if (early.are_streams_ready)
        return;
    early.state = ko_early_pictures::NONE;
    early.size = 0;
}

bool keep_early_picture(transport_p2p* transport, const uint8_t* packet, size_t size,
                        std::optional<uint32_t> rollover_counter)
{
    ko_early_pictures& early = *transport->delivery.early_pictures;
    const uint32_t wait_ms = early.wait_ms;
    // Spares the lock once the streams are there or when waiting is off. The state is checked
    // again under the mutex, because another worker may have ended the wait meanwhile.
    if (early.are_streams_ready || wait_ms == 0)
        return false;
    const pj_mutex_guard lock(transport->stats_mutex);
    if (early.are_streams_ready || early.state == ko_early_pictures::OVER)
        return false;
    if (early.state == ko_early_pictures::NONE) {
        early.state = ko_early_pictures::WAITING;
        early.first.mark();
    }
    // The time runs from the first picture kept, not from the latest. When time or room runs out,
    // all that was kept is dropped, and the caller hands this packet over directly.
    if (!early.first.is_within_ms(wait_ms) || early.size + room_for(size) > LONGEST) {
        PJ_LOG(3, SENDER, "media pipeline setup timeout");
        ko_os_set_first_error(KO_FIRST_ERROR_MEDIA_PIPELINE);
        early.state = ko_early_pictures::OVER;
        early.size = 0;
        return false;
    }
    new (early.packets + early.size) early_picture{size, rollover_counter};
    std::memcpy(early.packets + early.size + sizeof(early_picture), packet, size);
    early.size += room_for(size);
    return true;
}

void hand_over_early_pictures(transport_p2p* transport)
{
    size_t size = 0;
    ko_early_pictures& early = *transport->delivery.early_pictures;
    if (early.state != ko_early_pictures::WAITING)
        return;
    {
        const pj_mutex_guard lock(transport->stats_mutex);
        // Only one worker can turn WAITING into OVER, so the pictures are handed over once. OVER
        // also keeps keep_early_picture from writing to the buffer, which allows the loop below to
        // read it without the mutex, as the callbacks require.
        if (early.state != ko_early_pictures::WAITING || !early.are_streams_ready)
            return;
        early.state = ko_early_pictures::OVER;
        size = std::exchange(early.size, 0);
    }
    for (uint8_t* next = early.packets; next < early.packets + size;) {
        const early_picture picture = *std::launder(reinterpret_cast<early_picture*>(next));
        hand_over_media(transport, next + sizeof picture, picture.size, picture.rollover_counter);
        // Must advance by the same room_for as keep_early_picture did, or the next header would be
        // read from the wrong place.
        next += room_for(picture.size);
    }
}
