/// Media ports and their buffers.

#include <pjmedia/port.h>

#include <numeric>
#include <vector>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjmedia/circ_buf.h>

#include "testing/test_pool.h"

// Checks media ports without callbacks, the figures derived for a port's format, copies between
// frames, and a circular buffer of samples. The parts are independent, and each test builds what
// it needs. What they share is the concern for limits: missing operations, products beyond 32
// bits, buffers smaller than their input and storage that wraps.
TEST(Port, RefusesWhatItsOwnerLeftOut)
{
    pjmedia_port port;
    pjmedia_frame frame = {.type = PJMEDIA_FRAME_AUDIO};
    EXPECT_EQ(pjmedia_port_put_frame(&port, &frame), PJ_EINVALIDOP);
    // A refused put leaves the caller's frame alone, whereas a refused get marks it as empty, so
    // that old content isn't taken for new.
    EXPECT_EQ(frame.type, PJMEDIA_FRAME_AUDIO);
    EXPECT_EQ(pjmedia_port_get_frame(&port, &frame), PJ_EINVALIDOP);
    EXPECT_EQ(frame.type, PJMEDIA_FRAME_NONE);
    EXPECT_EQ(pjmedia_port_lock(&port), PJ_EINVALIDOP);
    // Unlike the others, destroying needs no callback to succeed.
    EXPECT_EQ(pjmedia_port_destroy(&port), PJ_SUCCESS);
}

TEST(Port, TellsTheLengthOfLongFramesToo)
{
    const pj_str_t name = pj_str_of("port");
    pjmedia_port_info info;
    // Microseconds times samples pass 32 bits here.
    ASSERT_EQ(pjmedia_port_info_init(&info, &name, PJMEDIA_SIG_CONF_PORT, 48'000, 2, 16, 11'520), PJ_SUCCESS);
    // 11'520 samples over two channels are 5'760 each, and 5'760 / 48'000 s is 120 ms. The bit
    // rate below is 48'000 x 2 x 16.
    EXPECT_EQ(info.fmt.aud.frame_time_usec, 120'000u);
    EXPECT_EQ(info.fmt.aud.avg_bps, 1'536'000u);
    // A clock rate of 0 is refused, as no frame time can be derived from it.
    EXPECT_EQ(pjmedia_port_info_init(&info, &name, PJMEDIA_SIG_CONF_PORT, 0, 2, 16, 960), PJ_EINVAL);
}

TEST(Frame, ACopyStaysInsideItsBuffer)
{
    char payload[] = "abcdef";
    const pjmedia_frame src = {.type = PJMEDIA_FRAME_VIDEO, .buf = payload, .size = 6, .timestamp = {7}, .bit_info = 8};

    char buffer[] = "........";
    // The capacity limits the copy, not the old size: five of the six bytes fit.
    pjmedia_frame dst = {.buf = buffer, .size = 3, .capacity = 5};
    pjmedia_frame_buf_copy(&dst, &src);
    EXPECT_STREQ(buffer, "abcde...");
    EXPECT_EQ(dst.size, 5u);
    EXPECT_EQ(dst.timestamp.u64, 7u);

    pjmedia_frame_buf_copy_with_offset(&dst, &src, 3);
    EXPECT_STREQ(buffer, "abcab...");
    // Five bytes of capacity less the offset of 3 leave two, and the size counts just those.
    EXPECT_EQ(dst.size, 2u);
    pjmedia_frame_buf_copy_with_offset(&dst, &src, 9);
    // An offset beyond the capacity leaves no room; the difference must not wrap into a huge size.
    EXPECT_EQ(dst.size, 0u);

    // Without a capacity nothing is copied, and the frame ends up with no type despite its video
    // source.
    dst = {.buf = buffer};
    pjmedia_frame_buf_copy(&dst, &src);
    EXPECT_STREQ(buffer, "abcab...");
    EXPECT_EQ(dst.type, PJMEDIA_FRAME_NONE);

    // Within one buffer the payload makes room for something in front of it.
    const pjmedia_frame own = {.buf = buffer, .size = 5};
    dst.capacity = 8;
    // Source and target overlap. Copying byte by byte from the front would read what it had just
    // written and give "abababa.".
    pjmedia_frame_buf_copy_with_offset(&dst, &own, 2);
    EXPECT_STREQ(buffer, "ababcab.");
}

TEST(CircBuf, KeepsSamplesInOrderAcrossItsEnd)
{
    test_pool pool;
    pjmedia_circ_buf* buf = nullptr;
    // Seven places hold the sample left over and five new ones, with a single one free.
    ASSERT_EQ(pjmedia_circ_buf_create(pool, 7, &buf), PJ_SUCCESS);
    std::vector<int16_t> held = {-1};  // one stays from round to round, so that the others move through the storage
    ASSERT_EQ(pjmedia_circ_buf_write(buf, held.data(), 1), PJ_SUCCESS);

    for (int16_t round = 0; round < 20; round++) {
        SCOPED_TRACE(round);
        std::vector<int16_t> samples(5);
        std::iota(samples.begin(), samples.end(), 5 * round);
        ASSERT_EQ(pjmedia_circ_buf_write(buf, samples.data(), 5), PJ_SUCCESS);
        // 6 + 2 is more than 7. The write is refused as a whole, as the comparison with `held`
        // shows.
        EXPECT_EQ(pjmedia_circ_buf_write(buf, samples.data(), 2), PJ_ETOOBIG);
        held.insert(held.end(), samples.begin(), samples.end());

        if (round % 5 == 4) {
            // Packing moves the samples to the start of the storage without changing their order.
            EXPECT_EQ(pjmedia_circ_buf_pack_buffer(buf), PJ_SUCCESS);
            EXPECT_EQ(buf->start, buf->buf);
        }
        pjmedia_circ_buf_region first, second;
        pjmedia_circ_buf_get_read_regions(buf, &first, &second);
        // The oldest samples are in the first region; the second has what continues at the start
        // of the storage, if they wrap.
        std::vector<int16_t> regions(first.samples, first.samples + first.count);
        regions.insert(regions.end(), second.samples, second.samples + second.count);
        EXPECT_EQ(regions, held);

        // Skipping 2 and taking 5 needs seven samples, but six are held.
        EXPECT_EQ(pjmedia_circ_buf_copy(buf, 2, samples.data(), 5), PJ_ETOOBIG);
        EXPECT_EQ(pjmedia_circ_buf_adv_read_ptr(buf, 1), PJ_SUCCESS);
        samples.resize(4);
        ASSERT_EQ(pjmedia_circ_buf_read(buf, samples.data(), 4), PJ_SUCCESS);
        EXPECT_EQ(samples, std::vector(held.begin() + 1, held.begin() + 5));
        // One skipped and four read: the start moves on by five of seven places each round, so it
        // wraps at changing points.
        held.erase(held.begin(), held.begin() + 5);
    }
    // Skipping more than the one sample left empties the buffer and is no error.
    EXPECT_EQ(pjmedia_circ_buf_adv_read_ptr(buf, 9), PJ_SUCCESS);
    EXPECT_EQ(buf->len, 0u);
}
