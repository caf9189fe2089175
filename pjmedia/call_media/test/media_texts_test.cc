/*
 * Checks how a bitrate and the last characters of a JID's user part are written into small buffers
 * of the caller.
 */
#include <pjmedia/media_texts.h>

#include <gtest/gtest.h>

TEST(BitrateText, HasThousandsAndMillions)
{
    const struct {
        int32_t value;
        const char* text;
    } cases[] = {{999, "999"}, {1005, "1.005K"}, {2500000, "2.500000M"}};
    char buffer[16];
    for (const auto& [value, text] : cases)
        EXPECT_STREQ(format_bitrate_text(buffer, sizeof buffer, value), text);
}

TEST(JidTail, IsTheEndOfTheUser)
{
    // Room for four characters and the terminator; a shorter user gives a shorter text.
    char tail[5];
    jid_user_tail4("1234567@server", tail);
    EXPECT_STREQ(tail, "4567");
    jid_user_tail4("12@server", tail);
    EXPECT_STREQ(tail, "12");
    jid_user_tail4("@server", tail);
    EXPECT_STREQ(tail, "");
}
