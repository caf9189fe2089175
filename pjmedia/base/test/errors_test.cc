/// Status texts of media.

#include <pjmedia/errors.h>

#include <gtest/gtest.h>

// Goes through a table of status codes and buffer sizes and compares the text for each, covering
// known codes, unknown ones and texts cut short.
TEST(MediaErrors, HaveTextsThatFitTheBuffer)
{
    struct {
        pj_status_t status;
        // Includes the terminating zero: 10 leaves nine characters, "Unsupport".
        size_t size;
        const char* text;
    } const CASES[] = {
        {PJMEDIA_CODEC_EUNSUP, 80, "Unsupported media codec (PJMEDIA_CODEC_EUNSUP)"},
        {PJMEDIA_CODEC_EUNSUP, 10, "Unsupport"},
        {PJMEDIA_CODEC_ENOOUTPUT, 80, "Unknown pjmedia error 220089"},
        {PJMEDIA_CODEC_ENOOUTPUT, 10, "Unknown p"},
        {PJMEDIA_SRTP_ERRNO_START + 7, 80, "authentication failure"},
        {PJMEDIA_SRTP_ERRNO_START + 31, 80, "Unknown libsrtp error 31"},
        {PJMEDIA_SRTP_ERRNO_START + 199, 80, "Unknown pjmedia error 259998"},
    };
    for (const auto& c : CASES) {
        char buffer[80];
        const pj_str_t text = pjmedia_strerror(c.status, buffer, c.size);
        EXPECT_STREQ(text.ptr, c.text);
        // The length has to agree with the terminated text, also after a cut.
        EXPECT_EQ(pj_str_view(text), c.text);
    }
}
