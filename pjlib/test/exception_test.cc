/// Ways out of nested readers.

#include <pj/exception.h>

#include <cstdio>

#include <gtest/gtest.h>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/thread.h>

namespace {

// Throws numbered exceptions through nested frames, without a frame, and allocates their ids until
// none is left. A frame object has to live in the try block whose handler is to catch.
TEST(Exception, ReachesTheInnermostFrame)
{
    int inner = 0, outer = 0;
    try {
        const pj_exception_frame frame;
        try {
            const pj_exception_frame inner_frame;
            pj_throw_exception(11);
        } catch (const pj_exception& exception) {
            inner = exception.id;
        }
        pj_throw_exception(12);
    } catch (const pj_exception& exception) {
        outer = exception.id;
    }
    EXPECT_EQ(inner, 11);
    EXPECT_EQ(outer, 12);
}

TEST(ExceptionDeathTest, WithoutAFrameEndsTheProcess)
{
    const auto throw_alone = [] {
        // EXPECT_DEATH matches only what the dying process writes to stderr, so the log is sent
        // there.
        pj_log_set_log_func([](int, const char* text, int) { std::fputs(text, stderr); });
        pj_throw_exception(11);
    };
    EXPECT_DEATH(throw_alone(), "!!!FATAL: unhandled exception .*!");
}

TEST(Exception, IdsAreFifteen)
{
    ASSERT_EQ(pj_init(), PJ_SUCCESS);
    EXPECT_STREQ(pj_exception_id_name(1), "PJLIB/No memory");
    EXPECT_STREQ(pj_exception_id_name(0), "<Invalid ID>");
    EXPECT_STREQ(pj_exception_id_name(16), "<Invalid ID>");
    EXPECT_STREQ(pj_exception_id_name(15), "exception 15");
    int id = 0;
    // Ids are not given back, so the lookup of the unnamed 15 must come before this loop. The
    // refused call leaves id at the last one given, 15.
    while (pj_exception_id_alloc("reader", &id) == PJ_SUCCESS)
        EXPECT_STREQ(pj_exception_id_name(id), "reader");
    EXPECT_EQ(id, 15);
    EXPECT_EQ(pj_exception_id_alloc("reader", &id), PJ_ETOOMANY);
}

}  // namespace
