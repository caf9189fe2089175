/// The last step of media in: to who takes them.

#include "delivery.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <ko/system_context.h>
#include <pj/big_endian.h>
#include <pj/log.h>
#include <pjmedia/rtcp_kinds.h>
#include <pjmedia/rtp.h>

#include "../transport_worker.h"
#include "early_pictures.h"
#include "sending.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

/// The first report about the streams comes before the streams are there. It tells them how long packets take.
void keep_early_report(transport_p2p* transport, const uint8_t* packet, size_t size)
{
    constexpr uint8_t sender_report = 200;
    constexpr uint8_t receiver_report = 201;
    if (packet[1] != sender_report && packet[1] != receiver_report)
        return;
    const pj_mutex_guard lock(transport->stats_mutex);
    if (!transport->delivery.keeps_early_report || size > sizeof transport->delivery.early_report)
        return;
    // A further report overwrites the one before, so what transport_attach replays is the last one
    // that fitted.
    std::memcpy(transport->delivery.early_report, packet, size);
    transport->delivery.early_report_size = size;
}

void hand_over_rtp(const pjmedia_transport_user& user, uint8_t* packet, size_t size,
                   std::optional<uint32_t> rollover_counter)
{
    if (size < PJMEDIA_RTP_HEADER_SIZE)
        PJ_LOG(3, SENDER, "handle_incoming_traffic skip unknown packet of length %zu", size);
    else if (!user.rtp_cb)
        PJ_LOG(3, SENDER, "handle_incoming_traffic skip pt %d because stream_rtp_cb is not set up", packet[1] & 0x7F);
    else {
        const uint32_t ssrc = read_be32(&packet[8]);
        // The counter goes first, so that the user knows it for this SSRC before the packet
        // arrives that it belongs to.
        if (rollover_counter && user.rollover_cb)
            user.rollover_cb(user.user_data, ssrc, *rollover_counter);
        user.rtp_cb(user.user_data, packet, size, packet[1] & 0x7F, ssrc);
    }
}

void hand_over_rtcp(transport_p2p* transport, const pjmedia_transport_user& user, uint8_t* packet, size_t size,
                    bool is_video)
{
    // The length field counts 32-bit words less one: 6 stands for 28 bytes, so a packet of 28
    // passes and one of 27 is skipped. For a compound packet this covers its first part only.
    if ((read_be16(&packet[2]) + 1u) * 4 > size) {
        PJ_LOG(2, SENDER, "RTCP payload length overflow %zu, skip", size);
        return;
    }
    if (!user.rtcp_cb)
        return keep_early_report(transport, packet, size);
    const uint32_t ssrc = read_be32(&packet[4]);
    // The flags are read after the callback, and only from as many bytes as it reports readable.
    // When it returns 0, no event is posted.
    const size_t readable = user.rtcp_cb(user.user_data, packet, size, is_video, ssrc);
    ko_rtcp_received event = {0, ssrc};
    if (readable == 0 || pjmedia_get_rtcp_flags(packet, readable, &event.flags, -1) != PJ_SUCCESS)
        return;  // anybody may have sent it
    if (is_video)
        ko_transport_post_event<kVideoRtcpReceived>(transport, event);
    else
        ko_transport_post_event<kAudioRtcpReceived>(transport, event);
}

/// Detaching waits until nobody is in here any more.
class running_delivery {
public:
    explicit running_delivery(transport_p2p* transport) : transport_(transport)
    {
        // Copying the user and raising the count under one lock is what transport_detach relies
        // on. A delivery either is counted before the user is cleared, and is waited for, or it
        // finds a user without callbacks. The callbacks themselves run on the copy, with the mutex
        // released.
        const pj_mutex_guard lock(transport->stats_mutex);
        user = transport->delivery.user;
        transport->delivery.running++;
    }
    ~running_delivery()
    {
        transport_->delivery.running--;
        // Wakes transport_detach, which sleeps on this counter.
        transport_->delivery.running.notify_all();
    }
    running_delivery(const running_delivery&) = delete;
    running_delivery& operator=(const running_delivery&) = delete;

    pjmedia_transport_user user;

private:
    transport_p2p* transport_;
};

}  // namespace

// A further attach replaces the user, while the count grows, so each attach needs its own detach
// before the user is cleared.
void transport_attach(transport_p2p* transport, const pjmedia_transport_user& user, uint32_t peer_ssrc)
{
    media_delivery& delivery = transport->delivery;
    uint8_t report[sizeof delivery.early_report];
    size_t report_size = 0;
    {
        const pj_mutex_guard lock(transport->stats_mutex);
        delivery.attach_count++;
        delivery.user = user;
        if (delivery.keeps_early_report && user.rtcp_cb) {
            // Setting the size to 0 makes sure that a report is replayed once only. It is copied
            // to the stack because the callback has to run after the mutex is released, when
            // another report could overwrite the buffer.
            report_size = std::exchange(delivery.early_report_size, 0);
            std::copy_n(delivery.early_report, report_size, report);
        }
    }
    if (report_size > 0) {
        PJ_LOG(3, SENDER, "Replaying saved RTCP pkt");
        user.rtcp_cb(user.user_data, report, report_size, false, peer_ssrc);
    }
}

void transport_detach(transport_p2p* transport)
{
    media_delivery& delivery = transport->delivery;
    {
        const pj_mutex_guard lock(transport->stats_mutex);
        // Only the last detach goes on. After two attaches the first detach lowers the count to 1
        // and returns at once, without waiting for callbacks; a detach too many leaves the count
        // at 0.
        if (delivery.attach_count == 0 || --delivery.attach_count > 0)
            return;
        delivery.user = {};
    }
    const ko_stream_mutex_release released;  // callbacks may want it
    // The wait ends when the count differs from the value read, not when it is 0, hence the loop:
    // from 2 to 1 it waits again. A callback of the user must not make the last detach itself,
    // since its own delivery is counted and the wait would not end.
    for (int32_t running; (running = delivery.running) > 0;)
        delivery.running.wait(running);
}

pjmedia_transport_user transport_get_user(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    return transport->delivery.user;
}

void transport_keep_early_report(transport_p2p* transport, bool on)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    transport->delivery.keeps_early_report = on;
}

void hand_over_media(transport_p2p* transport, uint8_t* packet, size_t size, std::optional<uint32_t> rollover_counter)
{
    // Has to live until the callbacks have returned, since its destructor tells transport_detach
    // that this thread is out.
    const running_delivery delivery(transport);
    if (ko_transport_is_rtcp(packet, size))
        hand_over_rtcp(transport, delivery.user, packet, size, ko_transport_is_video_packet(transport, packet, size));
    else
        hand_over_rtp(delivery.user, packet, size, rollover_counter);
}

void handle_incoming_traffic(transport_p2p* transport, uint8_t* packet, size_t size,
                             std::optional<uint32_t> rollover_counter)
{
    if (ko_transport_is_video_packet(transport, packet, size) &&
        keep_early_picture(transport, packet, size, rollover_counter))
        return;
    // Comes before the current packet, so that pictures that waited reach the stream ahead of a
    // newer one. Any packet that isn't kept triggers this, sound and RTCP included.
    hand_over_early_pictures(transport);
    hand_over_media(transport, packet, size, rollover_counter);
}
