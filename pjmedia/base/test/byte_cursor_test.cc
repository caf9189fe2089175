/// Bounded reads and writes.

#include <cstring>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjmedia/utils/byte_cursor.h>

TEST(ByteCursor, NeverLeavesItsBuffer)
{
    char buffer[] = "abcdefgh";
    char out[8] = {};
    byte_cursor cursor, sub;
    byte_cursor_init(&cursor, buffer, 8);

    ASSERT_EQ(byte_cursor_read(&cursor, out, 2), PJ_SUCCESS);
    EXPECT_STREQ(out, "ab");
    ASSERT_EQ(byte_cursor_split(&cursor, &sub, 3), PJ_SUCCESS);
    EXPECT_EQ(byte_cursor_ptr(&cursor), static_cast<void*>(buffer + 5));

    // The part ends before the whole does.
    EXPECT_EQ(byte_cursor_read(&sub, out, 4), PJ_ETOOSMALL);
    EXPECT_EQ(byte_cursor_skip(&sub, 4), PJ_ETOOSMALL);
    ASSERT_EQ(byte_cursor_write(&sub, "CDE", 3), PJ_SUCCESS);
    EXPECT_EQ(byte_cursor_write(&sub, "F", 1), PJ_EEOF);
    EXPECT_EQ(byte_cursor_read(&sub, out, 0), PJ_EINVAL);
    EXPECT_STREQ(buffer, "abCDEfgh");

    EXPECT_EQ(byte_cursor_trim_end(&cursor, 4), PJ_ETOOSMALL);
    EXPECT_EQ(byte_cursor_split(&cursor, &sub, 4), PJ_ETOOSMALL);
    ASSERT_EQ(byte_cursor_trim_end(&cursor, 2), PJ_SUCCESS);
    EXPECT_EQ(byte_cursor_remaining(&cursor), 1u);
    EXPECT_EQ(byte_cursor_seek(&cursor, 7), PJ_ETOOSMALL);
    ASSERT_EQ(byte_cursor_seek(&cursor, 6), PJ_SUCCESS);
    EXPECT_EQ(byte_cursor_remaining(&cursor), 0u);
}
