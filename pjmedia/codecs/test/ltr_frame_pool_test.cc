/// Reference pictures that are kept.

#include "ltr_frame_pool.h"

#include <vector>

#include <pj/status.h>
#include <pj/time.h>
#include <testing/test_pool.h>

#include <gmock/gmock.h>

#include "fixed_block_pool.h"

namespace {

TEST(FixedBlockPool, HandsOutEveryBlockAndTakesItBack)
{
    // Sizes are rounded up to a multiple of four: 5 becomes 8 and 10 becomes 12. Blocks lie next
    // to each other, so the distance between two shows the real size.
    for (const auto& [asked, size] : {std::pair(5U, 8U), {8U, 8U}, {10U, 12U}}) {
        const test_pool pool;
        fixed_block_pool* blocks = nullptr;
        ASSERT_EQ(fixed_block_pool_create(pool, 3, asked, &blocks), PJ_SUCCESS);

        void* out[3];
        for (void*& block : out)
            ASSERT_EQ(fixed_block_pool_alloc(blocks, &block), PJ_SUCCESS);
        EXPECT_EQ(static_cast<char*>(out[1]) - static_cast<char*>(out[0]), size);
        void* more = nullptr;
        EXPECT_EQ(fixed_block_pool_alloc(blocks, &more), PJ_ENOMEM);

        // A pointer into the middle of a block is refused, and so is one from outside the pool.
        // Neither may change the list of free blocks: afterwards the one block given back is the
        // one handed out.
        EXPECT_EQ(fixed_block_pool_free(blocks, static_cast<char*>(out[1]) + 4), PJ_EINVAL);
        EXPECT_EQ(fixed_block_pool_free(blocks, &more), PJ_EINVAL);
        EXPECT_EQ(fixed_block_pool_free(blocks, out[1]), PJ_SUCCESS);
        EXPECT_EQ(fixed_block_pool_alloc(blocks, &more), PJ_SUCCESS);
        EXPECT_EQ(more, out[1]);
    }
}

TEST(FixedBlockPool, NoticesAFreeBlockThatWasWrittenTo)
{
    const test_pool pool;
    fixed_block_pool* blocks = nullptr;
    ASSERT_EQ(fixed_block_pool_create(pool, 2, 16, &blocks), PJ_SUCCESS);
    void* block = nullptr;
    ASSERT_EQ(fixed_block_pool_alloc(blocks, &block), PJ_SUCCESS);
    ASSERT_EQ(fixed_block_pool_free(blocks, block), PJ_SUCCESS);
    *static_cast<uint64_t*>(block) = 0x1234;
    // The pool checks the content of a free block before it hands it out. The second block was not
    // touched, but the pool reports the damage instead of switching to it.
    EXPECT_EQ(fixed_block_pool_alloc(blocks, &block), PJ_EBUG);
}

class LtrFramePool : public testing::Test {
protected:
    void create(uint32_t ring_size, uint32_t hold_size)
    {
        ASSERT_EQ(ko_ltr_frame_pool_create(pool, ring_size, hold_size, false, &frames), PJ_SUCCESS);
    }
    /// Its id and width tell which picture it is.
    void save(uint32_t index, uint16_t seq)
    {
        ltr_frame* slot = nullptr;
        ASSERT_EQ(ko_ltr_frame_pool_get_slot(frames, index, &slot), PJ_SUCCESS);
        slot->rtp_seq = seq;
        slot->width = seq + 1U;
        // The last byte of the buffer is marked as well. find() compares it with the id, which
        // shows that a picture's data and its description stay together, also in a held one.
        slot->frame_buf[KO_LTR_FRAME_BUFFER_SIZE - 1] = static_cast<uint8_t>(seq);
    }
    /// The id of the picture, -1 when there is none.
    int find(uint32_t index)
    {
        ltr_frame* slot = nullptr;
        if (ko_ltr_frame_pool_find(frames, index, &slot) != PJ_SUCCESS)
            return -1;
        EXPECT_EQ(slot->frame_buf[KO_LTR_FRAME_BUFFER_SIZE - 1], static_cast<uint8_t>(slot->rtp_seq));
        return slot->rtp_seq;
    }
    // An age of 0 means no limit. Width and id are written by the call, so tests read them
    // afterwards.
    pj_status_t hold(uint32_t index, uint32_t max_age_ms = 0)
    {
        return ko_ltr_frame_pool_hold(frames, index, max_age_ms, &width, &id);
    }

    test_pool pool;
    ko_ltr_frame_pool* frames = nullptr;
    uint32_t width = 0;
    uint16_t id = 0;
};

TEST_F(LtrFramePool, KeepsTheNewestPictureOfEachPlaceAndWhatIsHeld)
{
    // A picture's place in the ring is its index modulo 3, so 4 replaces 1 and 5 replaces 2.
    // Picture 2 is still found because it was held before that.
    create(3, 2);
    save(1, 101);
    save(2, 102);
    ASSERT_EQ(hold(2), PJ_SUCCESS);
    EXPECT_EQ(id, 102);
    EXPECT_EQ(width, 103U);
    save(4, 104);  // in the places of 1 and 2
    save(5, 105);
    EXPECT_EQ(find(1), -1);
    EXPECT_EQ(find(2), 102);
    EXPECT_EQ(find(4), 104);
    EXPECT_EQ(find(5), 105);

    // Cleared, so that 102 must come from the second call.
    id = 0;
    EXPECT_EQ(hold(2), PJ_SUCCESS) << "held already";
    EXPECT_EQ(id, 102);
    EXPECT_EQ(hold(1), PJ_ENOTFOUND);
}

TEST_F(LtrFramePool, HoldsTheNewerOfTwoPicturesWithOneIndex)
{
    create(2, 2);
    save(1, 101);
    ASSERT_EQ(hold(1), PJ_SUCCESS);
    // The held 101 is still there under the same index. Holding again must replace it, and find()
    // must not return the old one.
    save(1, 201);
    ASSERT_EQ(hold(1), PJ_SUCCESS);
    EXPECT_EQ(id, 201);
    EXPECT_EQ(find(1), 201);
}

TEST_F(LtrFramePool, NeverRunsOutOfRoom)
{
    create(2, 3);
    for (uint16_t i = 0; i < 50; i++) {
        save(i % 7, i);
        ASSERT_EQ(hold(i % 7), PJ_SUCCESS);
        ASSERT_EQ(id, i);
    }
    // Three are held: 47, 48 and 49. The ring has 49 in place 0 and 47 in place 1, so 46 is in
    // neither.
    EXPECT_EQ(find(49 % 7), 49);
    EXPECT_EQ(find(47 % 7), 47);
    EXPECT_EQ(find(46 % 7), -1) << "the oldest gave way";
}

TEST_F(LtrFramePool, RefusesPicturesThatAreTooOld)
{
    create(2, 1);
    save(1, 101);
    ltr_frame* slot = nullptr;
    ASSERT_EQ(ko_ltr_frame_pool_find(frames, 1, &slot), PJ_SUCCESS);
    pj_timestamp frequency;
    pj_get_timestamp_freq(&frequency);
    // Makes the picture 0.6 seconds old without waiting: too old for 500 ms, young enough for
    // 5000. The age counts from when the slot was filled, so holding the picture doesn't make it
    // younger.
    slot->filled_at.u64 -= frequency.u64 * 6 / 10;

    EXPECT_EQ(hold(1, 500), PJ_ETIMEDOUT);
    EXPECT_EQ(hold(1, 5000), PJ_SUCCESS);
    EXPECT_EQ(hold(1, 500), PJ_ETIMEDOUT) << "once held too";
    EXPECT_EQ(hold(1), PJ_SUCCESS);
}

TEST_F(LtrFramePool, HoldsNothingWithoutAList)
{
    create(1, 0);
    save(9, 109);
    // With room for no held picture this is an invalid call, not a missing picture: index 9 is in
    // the ring and is still found.
    EXPECT_EQ(hold(9), PJ_EINVAL);
    EXPECT_EQ(find(9), 109);
}

}  // namespace
