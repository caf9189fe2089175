/// The video jitter buffer.

#include "video/vid_jbuf.h"

#include <vector>

#include <gtest/gtest.h>

#include <pj/time.h>

/// Slots are written as: m missing, o received long ago, n received now.
TEST(VidJbuf, ListsTheNumbersThatAreMissing)
{
    constexpr uint32_t MIN_AGE_MS = 60'000;
    struct {
        const char* what;
        // A gap is judged by the packet right behind it. In omnomom, 0 is left out because 1 has
        // just come, 3 counts because 4 is old, and 5 counts with nothing behind it.
        std::string_view slots;
        uint16_t start;
        uint32_t min_age_ms;
        size_t count;
        std::vector<uint16_t> seqs;  ///< as many as there is room for
    } const cases[] = {
        {"may only be late", "ommn", 0, MIN_AGE_MS, 0, {}},
        {"followed by an old packet", "ommo", 0, MIN_AGE_MS, 2, {0, 1}},
        {"no matter how young", "ommn", 0, 0, 2, {0, 1}},
        {"at the end", "omnomom", 0, MIN_AGE_MS, 2, {3, 5}},
        {"a late gap leaves those before it", "omomn", 0, MIN_AGE_MS, 1, {0}},
        {"more than there is room for", "ommmm", 0, MIN_AGE_MS, 4, {0, 1, 2}},
        {"from the middle", "omom", 2, MIN_AGE_MS, 1, {2}},
        {"behind the end", "omom", 4, MIN_AGE_MS, 0, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        constexpr uint32_t CAPACITY = 8;
        vid_jbuf_slot_type types[CAPACITY] = {};
        pj_timestamp arrivals[CAPACITY];
        pjmedia_vid_jbuf jbuf;
        jbuf.types = types;
        jbuf.arrivals = arrivals;
        jbuf.capacity = CAPACITY;
        jbuf.head = 6;
        // Ring and sequence numbers both wrap within a case: slots lie at 6, 7, 0, 1 and carry
        // 65535, 0, 1, 2.
        jbuf.head_seq = 65535;
        for (const char slot : c.slots) {
            const uint32_t index = (jbuf.head + jbuf.size++) % CAPACITY;
            types[index] = slot == 'm' ? VID_JBUF_MISSING : VID_JBUF_NORMAL;
            arrivals[index] = pj_now();
            // Twice the minimum age leaves a minute to spare, so the time the test itself takes
            // can't change the result.
            if (slot == 'o')
                pj_timestamp_sub_msec(&arrivals[index], 2 * MIN_AGE_MS);
        }
        std::vector<uint16_t> seqs(3);
        EXPECT_EQ(vid_jbuf_get_missing_seqs(&jbuf, seqs.data(), seqs.size(), c.start, c.min_age_ms), c.count);
        // The call returns how many are missing, but writes only as many as fit: for ommmm it
        // returns 4 and fills in 0, 1 and 2.
        seqs.resize(std::min(c.count, seqs.size()));
        EXPECT_EQ(seqs, c.seqs);
    }
}
