/// Packets that the transport keeps to send them again.

#include "shaping/packet_cache.h"

#include <gtest/gtest.h>
#include <pj/big_endian.h>

#include "testing/test_pool.h"

namespace {

struct kept_packets {
    explicit kept_packets(uint32_t capacity)
    {
        ko_transport_params params;
        params.tx_cache_size_pkts = capacity;
        ko_packet_cache_create(pool, &cache);
        ko_packet_cache_configure(cache, params);
    }
    ~kept_packets() { ko_packet_cache_destroy(cache); }

    void store(uint16_t seq, ko_media_type kind = kMediaTypeVideo, size_t size = 100, uint32_t ssrc = 1)
    {
        std::vector<uint8_t> packet(size);
        write_be16(&packet[2], seq);
        write_be32(&packet[8], ssrc);
        ko_packet_cache_store(cache, packet.data(), size, kind, false);
    }
    bool has(uint16_t seq, ko_media_type kind = kMediaTypeVideo, uint32_t ssrc = 1)
    {
        const pj_mutex_guard lock(cache->lock);
        return ko_packet_cache_lookup(cache, kind, seq, ssrc, &oldest);
    }

    test_pool pool;
    ko_packet_cache* cache = nullptr;
    uint16_t oldest = 0;
};

}  // namespace

TEST(PacketCache, KeepsTheLastOnes)
{
    kept_packets packets(4);
    EXPECT_FALSE(packets.has(1));
    EXPECT_EQ(packets.oldest, 65535);
    for (uint16_t seq = 1; seq <= 6; ++seq)
        packets.store(seq);
    EXPECT_FALSE(packets.has(2));
    EXPECT_EQ(packets.oldest, 3);
    EXPECT_TRUE(packets.has(3));
    EXPECT_TRUE(packets.has(6));
    EXPECT_FALSE(packets.has(6, kMediaTypeAudio));

    packets.store(7, kMediaTypeVideo, KO_CACHED_PACKET_SIZE);
    packets.store(8, kMediaTypeVideo, KO_CACHED_PACKET_SIZE + 1);
    EXPECT_TRUE(packets.has(7));
    EXPECT_FALSE(packets.has(8));
}
