/// Texts that are taken apart.

#include <pjlib-util/scanner.h>

#include <string>

#include <gtest/gtest.h>
#include <pj/exception.h>
#include <pj/status.h>

namespace {

// Takes texts apart with the scanner and checks the tokens, the position, the line and the errors.
// Each helper object owns a copy of its text next to the scanner that points into it, and its
// error handler throws, so a syntax error shows up as an exception. The character sets are tested
// on their own, up to the limit of one buffer.
struct scanned {
    std::string text;
    pj_scanner scanner;

    scanned(const char* characters, uint32_t flags) : text(characters)
    {
        pj_scan_init(&scanner, text.data(), text.size(), flags, [](pj_scanner*) { pj_throw_exception(1); });
    }
};

}  // namespace

TEST(Scanner, Has32SetsInABuffer)
{
    pj_cis_buf_t buf;
    pj_cis_buf_init(&buf);
    pj_cis_t sets[32], one_more;
    for (pj_cis_t& set : sets)
        EXPECT_EQ(pj_cis_init(&buf, &set), PJ_SUCCESS);
    EXPECT_EQ(pj_cis_init(&buf, &one_more), PJ_ETOOMANY);

    // The byte 0xff checks that characters above 127 find their mask. The neighbouring set shares
    // the masks but not the bit, so it must not match.
    pj_cis_add_str(&sets[31], "a\xff");
    EXPECT_TRUE(pj_cis_match(&sets[31], '\xff'));
    EXPECT_FALSE(pj_cis_match(&sets[30], 'a'));
}

TEST(Scanner, SkipsTheWhiteSpaceThatWasAskedFor)
{
    const struct {
        uint32_t flags;
        const char* text;
        const char* rest;  ///< behind the first character
        int32_t line;
    } cases[] = {
        {0, "a b", " b", 1},
        {PJ_SCAN_AUTOSKIP_WS, "a \t\n b", "\n b", 1},
        {PJ_SCAN_AUTOSKIP_WS_HEADER, "a \r\n b", "b", 2},
        {PJ_SCAN_AUTOSKIP_WS_HEADER, "a \r\nb", "\r\nb", 1},
        {PJ_SCAN_AUTOSKIP_NEWLINE, "a \r\n\n\r b", "b", 4},
    };
    for (const auto& each : cases) {
        scanned s(each.text, each.flags);
        EXPECT_EQ(pj_scan_get_char(&s.scanner), 'a');
        // The scanner stops inside a std::string, whose terminator ends this comparison.
        EXPECT_STREQ(s.scanner.curptr, each.rest);
        EXPECT_EQ(s.scanner.line, each.line);
    }
}

TEST(Scanner, SplitsATextIntoTokens)
{
    pj_cis_buf_t buf;
    pj_cis_buf_init(&buf);
    pj_cis_t digits;
    pj_cis_init(&buf, &digits);
    pj_cis_add_str(&digits, "0123456789");

    scanned s(" 42 name: rest", PJ_SCAN_AUTOSKIP_WS);
    const pj_exception_frame frame;
    pj_str_t token;
    pj_scan_get(&s.scanner, &digits, &token);
    EXPECT_EQ(pj_str_view(token), "42");
    // The failed call leaves the position at "name", where the next one goes on.
    EXPECT_THROW(pj_scan_get(&s.scanner, &digits, &token), pj_exception);
    pj_scan_get_until_ch(&s.scanner, ':', &token);
    EXPECT_EQ(pj_str_view(token), "name");
    // Passes the colon, which the token left unread, and the blank behind it.
    pj_scan_advance_n(&s.scanner, 1, true);
    EXPECT_EQ(pj_scan_strcmp(&s.scanner, "re", 2), 0);
    // Asks for 13 characters where four are left.
    EXPECT_THROW(pj_scan_strcmp(&s.scanner, "rest and more", 13), pj_exception);
    // No colon follows any more, so the token is all the rest and the scanner is at its end.
    pj_scan_get_until_ch(&s.scanner, ':', &token);
    EXPECT_EQ(pj_str_view(token), "rest");
    EXPECT_THROW(pj_scan_get_until_ch(&s.scanner, ':', &token), pj_exception);
    EXPECT_THROW(pj_scan_get_char(&s.scanner), pj_exception);
}

TEST(Scanner, EndsAQuoteAtTheFirstQuoteThatIsNotEscaped)
{
    // The broken cases are no opening quote, a line break inside, an escaped closing quote and no
    // text at all.
    const struct {
        const char* text;
        const char* token;  ///< none for a syntax error
    } cases[] = {
        {R"("a\"b" c)", R"("a\"b")"}, {R"("a\\" b")", R"("a\\")"}, {"<a'b> c", "<a'b>"}, {"a", nullptr},
        {"\"a\nb\"", nullptr},        {R"("a\")", nullptr},        {"", nullptr},
    };
    for (const auto& each : cases) {
        scanned s(each.text, PJ_SCAN_AUTOSKIP_WS);
        pj_str_t token;
        try {
            const pj_exception_frame frame;
            pj_scan_get_quotes(&s.scanner, "\"<", "\">", 2, &token);
            // If a bad text gets this far without an exception, no token equals this message and
            // the test fails.
            EXPECT_EQ(pj_str_view(token), each.token ? each.token : "a syntax error");
        } catch (const pj_exception&) {
            EXPECT_EQ(each.token, nullptr);
        }
    }
}
