/// Packets that the transport keeps to send them again.

#include "shaping/packet_cache.h"

#include <memory>
#include <vector>

#include <gtest/gtest.h>
#include <ko/params/tp.h>
#include <pj/big_endian.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

// Stores small packets in a cache and asks which of them are still there, then has a transport
// send them again. The first test looks at the cache alone, through store() and has(). The second
// hangs the cache into a transport whose send operation merely counts, so the answers of
// transport_resend_rtp() can be followed one by one.
struct kept_packets {
    explicit kept_packets(uint32_t capacity)
    {
        ko_transport_params params;
        params.tx_cache_size_pkts = capacity;
        params.max_rtp_video_packet_resends = 2;
        ko_packet_cache_create(pool, &cache);
        ko_packet_cache_configure(cache, params);
    }
    ~kept_packets() { ko_packet_cache_destroy(cache); }

    void store(uint16_t seq, ko_media_type kind = kMediaTypeVideo, size_t size = 100, bool never_resend = false)
    {
        std::vector<uint8_t> packet(size);
        // A packet needs just the two RTP fields it is looked up by: its number at byte 2 and its
        // SSRC at byte 8, the same 1 that has() asks for.
        write_be16(&packet[2], seq);
        write_be32(&packet[8], 1);
        ko_packet_cache_store(cache, packet.data(), size, kind, never_resend);
    }
    bool has(uint16_t seq, ko_media_type kind = kMediaTypeVideo)
    {
        const pj_mutex_guard lock(cache->lock);
        return ko_packet_cache_lookup(cache, kind, seq, 1, &oldest);
    }

    test_pool pool;
    ko_packet_cache* cache = nullptr;
    // Filled by the last lookup, also when that found nothing.
    uint16_t oldest = 0;
};

}  // namespace

TEST(PacketCache, KeepsTheLastOnes)
{
    kept_packets packets(4);
    EXPECT_FALSE(packets.has(1));
    EXPECT_EQ(packets.oldest, 65535);
    packets.store(6, kMediaTypeAudio);
    // Six pictures in four places: 1 and 2 give way, and 3 is the oldest.
    for (uint16_t seq = 1; seq <= 6; ++seq)
        packets.store(seq);
    EXPECT_FALSE(packets.has(2));
    EXPECT_EQ(packets.oldest, 3);
    EXPECT_TRUE(packets.has(3));
    EXPECT_TRUE(packets.has(6));
    EXPECT_FALSE(packets.has(5, kMediaTypeAudio));
    EXPECT_TRUE(packets.has(6, kMediaTypeAudio)) << "pictures take no place of the voice";

    // The largest size that is kept; one byte more and the packet is left out.
    packets.store(7, kMediaTypeVideo, KO_CACHED_PACKET_SIZE);
    packets.store(8, kMediaTypeVideo, KO_CACHED_PACKET_SIZE + 1);
    EXPECT_TRUE(packets.has(7));
    EXPECT_FALSE(packets.has(8));
}

TEST(PacketCache, SendsAgainNotTooOftenAndNotTooSoon)
{
    static size_t sent;
    sent = 0;
    static constexpr pjmedia_transport_op OPERATIONS = {
        .send_rtp2 = [](pjmedia_transport*, uint8_t* packet, size_t size, uint32_t flags, int) {
            EXPECT_EQ(read_be16(&packet[2]), 7);
            EXPECT_EQ(size, 100u);
            // A packet sent again must not enter the cache as a new one.
            EXPECT_TRUE(flags & PJMEDIA_SEND_NO_CACHE);
            ++sent;
            return PJ_SUCCESS;
        }};
    kept_packets packets(4);
    // Not made by its own create function, so the test sets by hand what sending again needs:
    // operations, cache, route and mutex.
    const auto transport = std::make_unique<transport_p2p>();
    transport->op = &OPERATIONS;
    transport->sending.cache = packets.cache;
    pj_mutex_create_simple(packets.pool, "send", &transport->send_mutex);
    size_t sent_size = 0;
    const auto resend = [&](uint16_t seq) {
        return transport_resend_rtp(transport.get(), kMediaTypeVideo, seq, 1000, &sent_size, 1);
    };
    packets.store(7);
    packets.store(8, kMediaTypeVideo, 100, true);

    EXPECT_EQ(resend(7), PJ_EBUG) << "there is no way to anybody";
    transport->sending.route.pair = 0;
    transport->sending.route.peer_address.family = PJ_AF_INET;
    EXPECT_EQ(resend(7), PJ_SUCCESS);
    // 100 bytes, 20 for IPv4 and 8 for UDP.
    EXPECT_EQ(sent_size, 128U) << "with the headers of IP and UDP";
    EXPECT_EQ(resend(7), PJ_EIGNORED);
    let_time_pass(std::chrono::milliseconds(1001));
    EXPECT_EQ(resend(7), PJ_SUCCESS);
    let_time_pass(std::chrono::milliseconds(1001));
    // The wait is long enough again, but two repeats are the limit set in kept_packets.
    EXPECT_EQ(resend(7), PJ_ETOOMANY);
    // This one is in the cache, but was stored as not to be sent again; the next was never stored.
    EXPECT_EQ(resend(8), PJ_EIGNORED);
    EXPECT_EQ(resend(9), PJ_ENOTFOUND);
    EXPECT_EQ(sent, 2u);
    pj_mutex_destroy(transport->send_mutex);
}
