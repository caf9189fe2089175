/// The parts of video streams that can be tried alone.

#include <cstring>
#include <numeric>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pjmedia/rtcp_stat.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "video/frame_dropper.h"
#include "video/rtcp_pkt_retxr.h"
#include "video/rx_packet_cache.h"
#include "video/vid_jbuf.h"

// Each of the 300 turns is one picture time at 30 per second: leak, decide, then fill in what was
// kept. At twice the target about half can stay, 150 of 300, and at ten times about 30; the bounds
// leave room on both sides.
TEST(FrameDropper, KeepsToItsTarget)
{
    struct {
        uint32_t target;
        uint32_t coded;             ///< bits per second, if every picture is coded
        int most_kept, least_kept;  ///< of 300 pictures in ten seconds
    } const cases[] = {{300'000, 290'000, 300, 300}, {300'000, 600'000, 200, 120}, {100'000, 1'000'000, 60, 15}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.coded);
        vid_frame_dropper dropper;
        dropper.set_rates(c.target, 30);
        int kept = 0;
        for (int i = 0; i < 300; i++) {
            dropper.leak(30);
            // A dropped picture costs no bits, so it skips fill(); filling it in would report a
            // load that never went out.
            if (dropper.drop_frame())
                continue;
            kept++;
            const bool is_key = i == 0;
            // At 290,000 bits per second a picture has 1,208 bytes, just under the 1,250 that the
            // target allows, but the first has 6,041. That one burst must not cost a picture, as
            // the first case expects all 300.
            dropper.fill((is_key ? 5 : 1) * c.coded / 8 / 30, is_key);
        }
        EXPECT_LE(kept, c.most_kept);
        EXPECT_GE(kept, c.least_kept);
    }
}

TEST(RxPacketCache, GivesTheNewestPacketsInTheirOrder)
{
    test_pool pool;
    ko_rx_packet_cache* cache = nullptr;
    ASSERT_EQ(ko_rx_packet_cache_create(pool, "test", 4, &cache), PJ_SUCCESS);
    // Five packets meet room for four. Counted across the wrap at 65535 the oldest is 65533, so
    // that one is missing below and 0 follows 65535.
    for (const uint16_t seq : {65533, 65535, 65534, 1, 0}) {
        const uint8_t data[] = {static_cast<uint8_t>(seq)};
        EXPECT_EQ(ko_rx_packet_cache_add(cache, {.seq = seq, .size = 1}, data), PJ_SUCCESS);
    }
    // Has to be refused before the data is read, as it is null; the four packets must still come
    // out afterwards.
    EXPECT_EQ(ko_rx_packet_cache_add(cache, {.size = 1481}, nullptr), PJ_EINVAL);
    std::vector<int> seqs;
    while (const rx_cached_packet* packet = ko_rx_packet_cache_pop(cache)) {
        EXPECT_EQ(packet->buf[0], static_cast<uint8_t>(packet->seq));
        seqs.push_back(packet->seq);
    }
    EXPECT_EQ(seqs, (std::vector{65534, 65535, 0, 1}));
}

TEST(RtcpPktRetxr, AsksAgainWhileALossLasts)
{
    test_pool pool;
    ko_rtcp_pkt_retxr* retxr = nullptr;
    ASSERT_EQ(
        ko_rtcp_pkt_retxr_create(pool, {.enabled_bitmask = 0x112, .num_retx = 2, .retx_time_ms = 100}, 32, &retxr),
        PJ_SUCCESS);
    const uint8_t pli[] = {1, 2, 3};
    const auto send = [&] {
        const uint32_t seq = ko_rtcp_pkt_retxr_next_seq(retxr, RETXR_PLI);
        ko_rtcp_pkt_retxr_keep(retxr, RETXR_PLI, pli);
        return seq;
    };
    const auto sent_again = [&] {
        let_time_pass(std::chrono::milliseconds(101));
        return ko_rtcp_pkt_retxr_retransmit_feedback(retxr).size();
    };
    EXPECT_EQ(send(), 1U);
    EXPECT_TRUE(ko_rtcp_pkt_retxr_retransmit_feedback(retxr).empty());  // too soon
    EXPECT_EQ(sent_again(), 3U);
    EXPECT_EQ(sent_again(), 3U);
    // num_retx is 2, so after two repeats of the 3 bytes a third wait brings nothing.
    EXPECT_EQ(sent_again(), 0U);
    EXPECT_EQ(send(), 2U);
    ko_rtcp_pkt_retxr_stop_feedback(retxr);
    EXPECT_EQ(sent_again(), 0U);
    // The next number would be PJMEDIA_RTCP_NO_SEQ, which is no number at all, so counting has to
    // skip it and go on at 0.
    retxr->slots[RETXR_PLI].tx_seq = PJMEDIA_RTCP_NO_SEQ - 1;
    EXPECT_EQ(send(), 0U);
}

TEST(RtcpPktRetxr, KnowsWhatCameBefore)
{
    test_pool pool;
    struct {
        std::vector<uint32_t> seqs;
        std::string duplicates;  ///< one letter for each: d, or - for one that counts
    } const cases[] = {
        {{1, 1, 2, 1, 3}, "-d-d-"},
        {{5000, 5001, 5000}, "--d"},  // this side was made anew
        {{PJMEDIA_RTCP_NO_SEQ - 2, 3, 3}, "--d"},
        {{PJMEDIA_RTCP_NO_SEQ, PJMEDIA_RTCP_NO_SEQ, 7}, "---"},
    };
    for (const auto& c : cases) {
        ko_rtcp_pkt_retxr* retxr = nullptr;
        // A new object for each row, as numbers remembered from one would spoil the next. In the
        // first row the last 1 is a duplicate though 2 came between; in the third, 3 is newer than
        // a number just below the wrap.
        ASSERT_EQ(ko_rtcp_pkt_retxr_create(pool, {}, 32, &retxr), PJ_SUCCESS);
        std::string found;
        for (const uint32_t seq : c.seqs)
            found += ko_rtcp_pkt_retxr_is_dup(retxr, RETXR_NACK, seq) ? 'd' : '-';
        EXPECT_EQ(found, c.duplicates);
    }
}

/// Packets are put in the order of their numbers here.
TEST(VidJbuf, KeepsPacketsInTheSlotsOfTheirNumbers)
{
    struct {
        const char* what;
        std::vector<int> seqs;
        std::vector<int> left;  ///< from the head on; -1: missing
        // A packet older than the head, as 299 after 300, is refused without being counted here.
        uint32_t discarded;
    } const cases[] = {
        {"in disorder, across the end of the numbers", {65534, 1, 65535}, {65534, 65535, -1, 1}, 0},
        {"twice", {7, 8, 7}, {7, 8}, 1},
        {"too late", {300, 299}, {300}, 0},
        {"too many: the oldest leave", {10, 11, 18, 19}, {-1, -1, -1, -1, -1, -1, 18, 19}, 2},
        {"far ahead: the peer began anew", {10, 11, 4000, 4001}, {4000, 4001}, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        test_pool pool;
        pjmedia_vid_jbuf* jbuf = nullptr;
        ASSERT_EQ(pjmedia_vid_jbuf_create(pool, "test", 8, &jbuf), PJ_SUCCESS);
        for (const int seq : c.seqs) {
            pjmedia_frame packet;
            packet.buf = const_cast<int*>(&seq);
            packet.size = sizeof seq;
            packet.rtp_seq = static_cast<uint16_t>(seq);
            pjmedia_vid_jbuf_put(jbuf, packet);
        }
        std::vector<int> left;
        // With 8 places, 18 pushes out 10 and 19 pushes out 11. The head is then 12, which gives
        // six missing slots before 18 and two discards.
        for (uint32_t i = 0; i < jbuf->size; i++) {
            int content = -1;
            if (const pjmedia_frame* packet = jbuf->peek(i))
                std::memcpy(&content, packet->buf, sizeof content);
            left.push_back(content);
        }
        EXPECT_EQ(left, c.left);
        EXPECT_EQ(jbuf->discarded, c.discarded);
    }
}
