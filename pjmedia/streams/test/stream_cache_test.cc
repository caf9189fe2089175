/// The packets that a stream has built.

#include "stream_cache.h"

#include <gmock/gmock.h>

#include <pj/status.h>
#include <pj/time.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

using testing::ElementsAre;

namespace {

// Fills a ring of eight packets and checks the three ways of finding some again: by the numbers
// that a peer misses, by not having been sent, and by fitting into one Opus packet. A packet is
// written into the current entry, and putting or committing it makes the next entry current. Each
// search writes into the same three places, so its result holds until the next search, and running
// out of places can be tested with few packets.
class StreamCache : public testing::Test {
protected:
    StreamCache() { EXPECT_EQ(ko_stream_cache_create(pool_, 8, 1470, &cache), PJ_SUCCESS); }
    ~StreamCache() { ko_stream_cache_destroy(cache); }

    /// A packet of sound that waits.
    void add(uint32_t seq, uint8_t kind = 0, uint8_t sent = 0)
    {
        // The data must be in the entry before put, which completes it and moves on.
        stream_cache_entry* entry = ko_stream_cache_get_current(cache);
        entry->buf[0] = kind;
        stream_cache_packet packet = {.length = 20, .seq = seq, .sent = sent, .is_valid = true};
        packet.time = pj_now();
        ko_stream_cache_put(cache, packet);
    }

    std::vector<uint32_t> nacked(uint16_t last_key_frame, std::vector<uint16_t> wanted, pj_status_t expected)
    {
        // The count is read even when the search reports an error, because what was found until
        // then is still handed out.
        EXPECT_EQ(ko_stream_cache_get_nacked(cache, last_key_frame, wanted, found, &count), expected);
        return numbers();
    }
    std::vector<uint32_t> unsent(uint32_t min_age_ms, pj_status_t expected = PJ_SUCCESS)
    {
        EXPECT_EQ(ko_stream_cache_get_unsent(cache, min_age_ms, found, &count), expected);
        return numbers();
    }
    std::vector<uint32_t> joinable(uint32_t seq, pj_status_t expected = PJ_SUCCESS)
    {
        EXPECT_EQ(ko_stream_cache_acquire_opus_fec_pkts(cache, seq, found, &count), expected);
        return numbers();
    }
    std::vector<uint32_t> numbers() const
    {
        std::vector<uint32_t> all;
        for (size_t i = 0; i < count; i++)
            all.push_back(found[i]->seq);
        return all;
    }

    ko_stream_cache* cache = nullptr;
    stream_cache_entry* found[3] = {};
    size_t count = 0;

private:
    test_pool pool_;
};

}  // namespace

TEST_F(StreamCache, FindsSentPicturesByTheirNumber)
{
    const stream_cache_entry* first = ko_stream_cache_get_current(cache);
    // The size asked for, 1470, is rounded up.
    EXPECT_EQ(first->capacity, 1472);
    for (int i = 0; i < 9; i++) {
        // The numbers wrap: 65530 to 65535, then 0, 1 and 2.
        const uint16_t seq = static_cast<uint16_t>(65530 + i);
        EXPECT_EQ(ko_stream_cache_commit_sent(cache, 1000, seq, 0)->capacity, 1472);
    }
    // The ninth packet took the place of the first, 65530. The key frame began with 65533.
    EXPECT_THAT(nacked(65533, {65533, 2, 65535}, PJ_SUCCESS), ElementsAre(65533, 2, 65535)) << "in any order";
    // 65530 was overwritten. 65532 is still there, but it is older than the key frame, so it isn't
    // given out. 1 comes after the wrap and counts as newer than 65533.
    EXPECT_THAT(nacked(65533, {65530, 65532, 1}, PJ_ENOTFOUND), ElementsAre(1));
    EXPECT_THAT(nacked(65533, {65533, 65534, 65535, 0}, PJ_ETOOMANY), ElementsAre(65533, 65534, 65535));
}

TEST_F(StreamCache, TellsWhichSoundWaits)
{
    EXPECT_THAT(unsent(0), ElementsAre());
    add(1, 0, 1);
    add(2);
    add(3);
    let_time_pass(std::chrono::milliseconds(100));
    add(4);
    EXPECT_THAT(unsent(0), ElementsAre(2, 3, 4));
    // 2 and 3 have waited for 100 ms, 4 has only just come.
    EXPECT_THAT(unsent(80), ElementsAre(2, 3));
    add(5);
    EXPECT_THAT(unsent(0, PJ_ETOOMANY), ElementsAre(2, 3, 4)) << "the oldest first";
    // All three places are filled by the search before, which is what makes this loop valid.
    for (stream_cache_entry* entry : found)
        ko_stream_cache_mark_sent(entry, 1);
    EXPECT_THAT(unsent(0), ElementsAre(5));
}

TEST_F(StreamCache, FindsOpusPacketsThatCanBeJoined)
{
    // The first byte of an Opus packet describes the coding of its frames. Frames in one packet
    // share that byte, so the two kinds can't be joined.
    constexpr uint8_t WIDE = 0x48, NARROW = 0x08;
    add(7, WIDE);
    add(8, NARROW);
    add(9, WIDE);
    add(10, WIDE);
    add(12, WIDE);
    add(13, WIDE);
    add(14, WIDE);
    add(15, WIDE);
    // The search goes back from the wanted number and stops at the first gap, here 11. All eight
    // packets still fit into the ring, so none is absent because it was overwritten.
    EXPECT_THAT(joinable(14), ElementsAre(12, 13, 14));
    EXPECT_THAT(joinable(15), ElementsAre(13, 14, 15)) << "no more than there is room for";
    EXPECT_THAT(joinable(10), ElementsAre(9, 10)) << "8 is of another kind";
    EXPECT_THAT(joinable(11, PJ_ENOTFOUND), ElementsAre());
    EXPECT_THAT(joinable(16, PJ_ENOTFOUND), ElementsAre());
}
