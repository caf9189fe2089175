/// Pictures of one format in another.

#include <pjmedia/converter.h>

#include <algorithm>

#include <sys/mman.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pjmedia/errors.h>

#include "testing/process_pool.h"
#include "testing/simulated_devices/test_picture.h"
#include "testing/test_pool.h"

namespace {

// These tests turn generated pictures from one format and size into another and judge the result
// by a few colours or by its darkest byte. The tests that convert go mostly through
// Converter::convert, which creates a converter, places both pictures directly before untouchable
// pages, converts once and copies the result out. SetUp must have created the format and converter
// managers first, because the helpers look them up by passing a null manager. Factory order is
// tested with a separate manager and fake factories, and the range reduction works on a bare frame
// without the fixture.
struct picture_size {
    uint32_t width;
    uint32_t height;
};

// The fixed 30/1 frame rate plays no part in the expectations here; only the id and the size vary
// between cases.
pjmedia_format video_format(uint32_t id, picture_size size)
{
    pjmedia_format format;
    pjmedia_format_init_video(&format, id, size.width, size.height, 30, 1);
    return format;
}

/// Memory that ends where the next page can't be touched: the sanitizers don't see into libraries.
struct guarded_buffer {
    // The size is rounded up to whole pages and one more page is added as the guard. With pages of
    // 4096 bytes, 3072 wanted bytes give usable = 4096, mapped = 8192 and data = start + 1024, so
    // data + size is exactly where the guard begins. A size of 0 leaves nothing but the guard
    // page.
    explicit guarded_buffer(size_t wanted) : size(wanted)
    {
        const auto page = static_cast<size_t>(getpagesize());
        const size_t usable = (size + page - 1) / page * page;
        mapped = usable + page;
        start =
            static_cast<uint8_t*>(mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        // From here on, a read or write of even one byte past data + size stops the process, also
        // when it happens in library code built without a sanitizer.
        mprotect(start + usable, page, PROT_NONE);
        // The block is pushed against the guard, not against the start of the mapping. Its address
        // therefore follows from the size and need not be aligned.
        data = start + usable - size;
    }
    ~guarded_buffer() { munmap(start, mapped); }
    // A copy would unmap the same pages a second time in its destructor.
    guarded_buffer(const guarded_buffer&) = delete;
    guarded_buffer& operator=(const guarded_buffer&) = delete;

    size_t size;
    // Length of the whole mapping with the guard page; munmap needs this and start, not size and
    // data.
    size_t mapped;
    uint8_t* start;
    uint8_t* data;
};

class Converter : public testing::Test {
protected:
    // Runs before each test of the fixture. The managers take their memory from process_pool()
    // because pool_ is a member and goes away with the fixture object, while later lookups with a
    // null manager still have to find them. If an assertion fails here, GoogleTest skips the test
    // body.
    void SetUp() override
    {
        pjmedia_video_format_mgr* formats = nullptr;
        ASSERT_EQ(pjmedia_video_format_mgr_create(process_pool(), 64, 0, &formats), PJ_SUCCESS);
        ASSERT_EQ(pjmedia_converter_mgr_create(process_pool(), nullptr), PJ_SUCCESS);
    }

    /// Converts one picture, in buffers that may not be left by a byte.
    pj_status_t convert(const pjmedia_conversion_param& param, const std::vector<uint8_t>& src,
                        std::vector<uint8_t>* dst)
    {
        pjmedia_converter* converter = nullptr;
        // A refused pair of formats ends here, before any buffer exists, and dst keeps what it
        // held.
        if (const pj_status_t status = pjmedia_converter_create(nullptr, pool_, &param, &converter))
            return status;
        // Sized by what the caller passed, not by what the format needs, so a picture that is one
        // byte short also ends at the guard.
        const guarded_buffer src_buffer(src.size());
        // The target gets precisely the bytes its format takes, which makes a converter that
        // writes padding or an extra row crash.
        const guarded_buffer dst_buffer(static_cast<size_t>(pjmedia_format_get_video_frame_size(&param.dst)));
        std::ranges::copy(src, src_buffer.data);
        pjmedia_frame from, to;
        from.buf = src_buffer.data;
        from.size = src.size();
        to.buf = dst_buffer.data;
        to.capacity = dst_buffer.size;
        const pj_status_t status = pjmedia_converter_convert(converter, &from, &to);
        // Copies as much as the converter reported, so a failed conversion that reports 0 leaves
        // dst empty.
        dst->assign(dst_buffer.data, dst_buffer.data + to.size);
        // Part of the contract for every caller: success fills the whole target frame, and failure
        // must set the size to 0.
        EXPECT_EQ(to.size, status ? 0 : dst_buffer.size);
        pjmedia_converter_destroy(converter);
        return status;
    }

    test_pool pool_;
};

// Packed RGB, packed and planar 4:2:2, and 4:2:0 with separate or interleaved chroma. The big test
// pairs each of the ten with each, so an addition here also needs support in make_test_picture and
// test_picture_colour.
constexpr uint32_t FORMATS[] = {
    PJMEDIA_FORMAT_RGB24, PJMEDIA_FORMAT_RGBA, PJMEDIA_FORMAT_BGRA, PJMEDIA_FORMAT_YUY2, PJMEDIA_FORMAT_UYVY,
    PJMEDIA_FORMAT_I422,  PJMEDIA_FORMAT_I420, PJMEDIA_FORMAT_YV12, PJMEDIA_FORMAT_NV12, PJMEDIA_FORMAT_NV21,
};

bool is_one_of(uint32_t id, std::initializer_list<uint32_t> ids)
{
    return std::ranges::find(ids, id) != ids.end();
}

// The three 4:2:2 formats share one chroma sample between two neighbouring pixels of a row, so an
// odd width such as 47 is expected to be refused for them. The 4:2:0 formats are expected to work
// at 47x33, and the height is not looked at.
bool can_have(uint32_t id, picture_size size)
{
    return size.width % 2 == 0 || !is_one_of(id, {PJMEDIA_FORMAT_YUY2, PJMEDIA_FORMAT_UYVY, PJMEDIA_FORMAT_I422});
}

void expect_same_colours(uint32_t src_id, picture_size src_size, const std::vector<uint8_t>& src, uint32_t dst_id,
                         picture_size dst_size, const std::vector<uint8_t>& dst)
{
    // Largest difference per channel, out of 255, that rounding, chroma subsampling and scaling
    // may cause.
    constexpr int TOLERANCE = 8;
    // Compares four points, at one and three quarters of the width and height. They are relative,
    // so pictures of different sizes can be compared: x = 3 is column 48 of 64 and column 22 of
    // 30, as the division rounds down.
    for (const uint32_t x : {1, 3}) {
        for (const uint32_t y : {1, 3}) {
            const test_colour before = test_picture_colour(src_id, src_size.width, src_size.height, src,
                                                           src_size.width * x / 4, src_size.height * y / 4);
            const test_colour after = test_picture_colour(dst_id, dst_size.width, dst_size.height, dst,
                                                          dst_size.width * x / 4, dst_size.height * y / 4);
            EXPECT_NEAR(before.red, after.red, TOLERANCE) << x << " " << y;
            EXPECT_NEAR(before.green, after.green, TOLERANCE) << x << " " << y;
            EXPECT_NEAR(before.blue, after.blue, TOLERANCE) << x << " " << y;
        }
    }
}

TEST_F(Converter, KeepsTheColoursBetweenAllFormats)
{
    // Pairs of source and target size: unchanged, reduced by uneven factors, made much smaller,
    // odd and unchanged, odd and enlarged.
    constexpr picture_size SIZES[][2] = {
        {{64, 48}, {64, 48}}, {{64, 48}, {30, 22}}, {{64, 48}, {16, 8}}, {{47, 33}, {47, 33}}, {{47, 33}, {95, 61}}};
    for (const auto& [src_size, dst_size] : SIZES) {
        for (const uint32_t src_id : FORMATS) {
            const std::vector<uint8_t> src = make_test_picture(src_id, src_size.width, src_size.height, 9);
            for (const uint32_t dst_id : FORMATS) {
                SCOPED_TRACE(testing::Message() << pjmedia_fourcc_text(src_id).text << " " << src_size.width << " to "
                                                << pjmedia_fourcc_text(dst_id).text << " " << dst_size.width);
                // Comparing the widths is enough only because SIZES has no pair with equal widths
                // and different heights. Such a pair would need the heights compared here too.
                const bool is_same = src_id == dst_id && src_size.width == dst_size.width;
                // A conversion that would change neither format nor size is refused like an
                // impossible one. For 64x48 to 64x48 that leaves 90 of 100 pairs; for 47x33 to
                // 47x33, the seven formats that allow odd widths leave 49 - 7 = 42.
                const bool expected = can_have(src_id, src_size) && can_have(dst_id, dst_size) && !is_same;
                std::vector<uint8_t> dst;
                const pjmedia_conversion_param param = {video_format(src_id, src_size), video_format(dst_id, dst_size),
                                                        false, 3};
                ASSERT_EQ(convert(param, src, &dst), expected ? PJ_SUCCESS : PJ_ENOTSUP);
                if (expected)
                    expect_same_colours(src_id, src_size, src, dst_id, dst_size, dst);
            }
        }
    }
}

TEST_F(Converter, KeepsTheColoursAtHalfTheSizeWithAnyFilter)
{
    // Exactly half in both directions with the format kept, tried with the filter values 0 to 3,
    // whereas the test above uses only 3.
    constexpr picture_size SIZE = {64, 48}, HALF = {32, 24};
    for (const uint32_t id : {PJMEDIA_FORMAT_I420, PJMEDIA_FORMAT_NV12, PJMEDIA_FORMAT_NV21}) {
        const std::vector<uint8_t> src = make_test_picture(id, SIZE.width, SIZE.height, 9);
        for (const int32_t filter : {0, 1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << pjmedia_fourcc_text(id).text << " filter " << filter);
            std::vector<uint8_t> dst;
            ASSERT_EQ(convert({video_format(id, SIZE), video_format(id, HALF), false, filter}, src, &dst), PJ_SUCCESS);
            expect_same_colours(id, SIZE, src, id, HALF, dst);
        }
    }
}

/// A picture that is 200 in all of its bytes, but 40 outside the part that remains after cropping.
std::vector<uint8_t> framed_picture(uint32_t id, picture_size size, uint32_t left, uint32_t top)
{
    // The first apply_fmt call runs without a buffer and only tells how many bytes the picture
    // takes. The second one, with the buffer set, makes the plane pointers point into the vector,
    // which must not be resized after that.
    pjmedia_video_apply_fmt_param layout = {.width = size.width, .height = size.height};
    const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, id);
    info->apply_fmt(info, &layout);
    std::vector<uint8_t> picture(layout.frame_bytes, 40);
    layout.buffer = picture.data();
    info->apply_fmt(info, &layout);
    for (int plane = 0; plane < info->plane_cnt; plane++) {
        const size_t stride = layout.strides[plane], rows = layout.plane_bytes[plane] / stride;
        // The border is scaled to each plane. For 1280x720 and left = 160, a BGRA row of 5120
        // bytes skips 640, a YV12 luma row skips 160 and its chroma rows of 640 bytes skip 80. The
        // same amount is left out at the opposite edge.
        const size_t skip_bytes = stride * left / size.width, skip_rows = rows * top / size.height;
        for (size_t row = skip_rows; row < rows - skip_rows; row++)
            std::fill_n(layout.planes[plane] + row * stride + skip_bytes, stride - 2 * skip_bytes, uint8_t{200});
    }
    return picture;
}

TEST_F(Converter, CropsAroundTheMiddleBeforeItScales)
{
    for (const uint32_t id : {PJMEDIA_FORMAT_BGRA, PJMEDIA_FORMAT_YV12, PJMEDIA_FORMAT_NV12}) {
        SCOPED_TRACE(pjmedia_fourcc_text(id).text);
        // 640x480 is 4:3, so of 1280x720 only the middle 960x720 remains, and 160 columns go on
        // either side. The high picture is the same case turned: 720x960 remains and 160 rows go
        // above and below. These are the borders passed to framed_picture.
        pjmedia_conversion_param wide = {video_format(id, {1280, 720}), video_format(id, {640, 480}), true, 3};
        pjmedia_conversion_param high = {video_format(id, {720, 1280}), video_format(id, {480, 640}), true, 3};
        std::vector<uint8_t> dst;
        ASSERT_EQ(convert(wide, framed_picture(id, {1280, 720}, 160, 0), &dst), PJ_SUCCESS);
        // The smallest byte shows whether any border got in: mixing in one sixteenth of it already
        // gives 200 - 160 / 16 = 190.
        EXPECT_GE(*std::ranges::min_element(dst), 190);
        ASSERT_EQ(convert(high, framed_picture(id, {720, 1280}, 0, 160), &dst), PJ_SUCCESS);
        EXPECT_GE(*std::ranges::min_element(dst), 190);
        // Without cropping the whole width is scaled, so the first byte must come from the dark
        // border. This also proves that the border would have been noticed above.
        wide.crop = false;
        ASSERT_EQ(convert(wide, framed_picture(id, {1280, 720}, 160, 0), &dst), PJ_SUCCESS);
        EXPECT_LE(dst.front(), 50);
    }
}

TEST_F(Converter, TouchesNothingWhenABufferIsTooShort)
{
    const pjmedia_conversion_param param = {video_format(PJMEDIA_FORMAT_NV12, {64, 48}),
                                            video_format(PJMEDIA_FORMAT_BGRA, {32, 24})};
    std::vector<uint8_t> src = make_test_picture(PJMEDIA_FORMAT_NV12, 64, 48), unused;
    // NV12 at 64x48 takes 64 * 48 * 3 / 2 = 4608 bytes, and 4607 are left.
    src.pop_back();
    EXPECT_EQ(convert(param, src, &unused), PJMEDIA_EBADFMT);

    // The helper always gives the target its full size, so a target that is too short has to be
    // set up by hand.
    pjmedia_converter* converter = nullptr;
    ASSERT_EQ(pjmedia_converter_create(nullptr, pool_, &param, &converter), PJ_SUCCESS);
    // Restores the full length so that only the target is wrong now; the value of the byte doesn't
    // matter.
    src.push_back(0);
    // BGRA at 32x24 takes 3072 bytes, and one is missing.
    std::vector<uint8_t> dst(32 * 24 * 4 - 1);
    pjmedia_frame from, to;
    from.buf = src.data();
    from.size = src.size();
    to.buf = dst.data();
    to.capacity = dst.size();
    EXPECT_EQ(pjmedia_converter_convert(converter, &from, &to), PJ_ETOOSMALL);

    // A compressed source is refused when the converter is created, so the picture handed over
    // here is never read.
    const pjmedia_conversion_param from_coded = {video_format(PJMEDIA_FORMAT_MJPEG, {64, 48}), param.dst};
    EXPECT_EQ(convert(from_coded, src, &unused), PJ_ENOTSUP);
}

/// Its converter leads nowhere.
struct test_factory : pjmedia_converter_factory {
    explicit test_factory(int32_t its_priority)
    {
        // Static because op keeps pointing at the table after the constructor has returned.
        static constexpr pjmedia_converter_factory_op OPERATIONS = {
            [](pjmedia_converter_factory* self, pj_pool_t*, const pjmedia_conversion_param*, pjmedia_converter** out) {
                *out = &static_cast<test_factory*>(self)->converter;
                return pj_status_t{PJ_SUCCESS};
            },
            nullptr};
        op = &OPERATIONS;
        priority = its_priority;
    }
    // Only its address matters, as the mark by which a test recognises the factory. It is part of
    // the factory and has no operations set, so it must be neither used for a conversion nor
    // destroyed as a converter.
    pjmedia_converter converter;
};

TEST_F(Converter, ComesFromTheFirstFactoryThatHasOne)
{
    const pjmedia_conversion_param known = {video_format(PJMEDIA_FORMAT_NV12, {64, 48}),
                                            video_format(PJMEDIA_FORMAT_I420, {64, 48})};
    const pjmedia_conversion_param unknown = {video_format(PJMEDIA_FORMAT_GBRP, {64, 48}), known.dst};
    pjmedia_converter_mgr* mgr = nullptr;
    // A manager of its own, passed explicitly, takes the factories that live on this test's stack.
    ASSERT_EQ(pjmedia_converter_mgr_create(pool_, &mgr), PJ_SUCCESS);
    // Uses EXPECT_EQ since the ASSERT macros can't be used in a function that returns a value.
    const auto create = [&](const pjmedia_conversion_param& param) {
        pjmedia_converter* converter = nullptr;
        EXPECT_EQ(pjmedia_converter_create(mgr, pool_, &param, &converter), PJ_SUCCESS);
        return converter;
    };
    // A lower number is asked earlier: 15000 comes after the factory that is already there, 1
    // before it.
    test_factory last(15000), first(1);
    EXPECT_EQ(pjmedia_converter_mgr_register_factory(mgr, &last), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_converter_mgr_register_factory(mgr, &last), PJ_EEXISTS);
    // NV12 to I420 is served by a built-in factory before the last one is asked, while GBRP
    // reaches the last one because nobody before it takes it.
    EXPECT_NE(create(known), &last.converter);
    EXPECT_EQ(create(unknown), &last.converter);
    EXPECT_EQ(pjmedia_converter_mgr_register_factory(mgr, &first), PJ_SUCCESS);
    EXPECT_EQ(create(known), &first.converter);
}

TEST(ReduceColorRange, PullsColoursTowardsGrey)
{
    // A chroma byte moves towards the neutral 128 by num/den of its distance: 8/16 gives 40 + 88 /
    // 2 = 84, 1/4 gives 40 + 22 = 62 and 2/2 gives 128. Zero, negative and larger than whole
    // ratios change nothing, and neither does 3/12, though it equals 1/4.
    constexpr struct {
        pjmedia_fraction ratio;
        uint8_t after;  ///< of a byte that was 40
    } CASES[] = {{{0, 0}, 40}, {{8, 16}, 84}, {{1, 4}, 62}, {{2, 2}, 128}, {{3, 12}, 40}, {{-1, 2}, 40}, {{5, 4}, 40}};
    for (const auto& each : CASES) {
        // I420 at 8x4: bytes 0 to 31 are luma and 32 to 47 chroma, so 31 and 32 lie on either side
        // of the border.
        std::vector<uint8_t> picture(8 * 4 * 3 / 2, 40);
        pjmedia_frame frame;
        frame.buf = picture.data();
        frame.size = picture.size();
        reduce_color_range(&frame, 8, 4, each.ratio);
        EXPECT_EQ(picture[31], 40);
        EXPECT_EQ(picture[32], each.after) << each.ratio.num << "/" << each.ratio.den;
        EXPECT_EQ(picture.back(), each.after);
        // With 47 bytes announced for a picture of 48, nothing may be touched. The ratio 1/1 would
        // otherwise turn the chroma into 128.
        frame.size--;
        reduce_color_range(&frame, 8, 4, {1, 1});
        EXPECT_EQ(picture[32], each.after);
    }
}

}  // namespace
