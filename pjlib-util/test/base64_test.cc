/// Base64.

#include <pjlib-util/base64.h>

#include <string>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjlib-util/errors.h>

// Checks the Base64 decoder against known pairs and a buffer that is too small, and the utility
// library's error texts at full and cut length. The decoding cases cover padding, white space
// between characters and a single character left over, whose six bits make no byte.
TEST(Base64, Decodes)
{
    const struct {
        std::string input;
        std::string output;
    } cases[] = {
        {"", ""},
        {"====", ""},
        {"Zg==", "f"},
        {"Zm8=", "fo"},
        {"Zm9v", "foo"},
        {"Zm9vYmFy", "foobar"},
        {"Zm9v\r\n Ym\tFy", "foobar"},
        {"+/+/", "\xfb\xff\xbf"},
        {"Zm9vY", "foo"},
    };
    for (const auto& each : cases) {
        // A copy, because the string type takes a pointer to writable characters.
        std::string input = each.input;
        const pj_str_t text = {input.data(), static_cast<int64_t>(input.size())};
        uint8_t output[16];
        size_t length = sizeof output;
        EXPECT_EQ(pj_base64_decode(&text, output, &length), PJ_SUCCESS);
        EXPECT_EQ(std::string(output, output + length), each.output);
    }
}

TEST(Base64, RefusesTooLittleRoom)
{
    // Four characters decode to the three bytes "abc", one more than there is room for.
    char input[] = "YWJj";
    const pj_str_t text = {input, 4};
    uint8_t output[2];
    size_t length = sizeof output;
    EXPECT_EQ(pj_base64_decode(&text, output, &length), PJ_ETOOSMALL);
}

TEST(UtilityErrors, HaveTexts)
{
    ASSERT_EQ(pjlib_util_init(), PJ_SUCCESS);
    char buffer[80];
    EXPECT_EQ(pj_str_view(pj_strerror(320030, buffer, sizeof buffer)), "Invalid JSON document (PJLIB_UTIL_EINJSON)");
    EXPECT_EQ(pj_str_view(pj_strerror(320031, buffer, sizeof buffer)), "Unknown pjlib-util error 320031");
    // Eight bytes leave room for seven characters and the terminator, so the text is cut after its
    // first word.
    EXPECT_EQ(pj_str_view(pj_strerror(320030, buffer, 8)), "Invalid");
    EXPECT_EQ(pj_str_view(pj_strerror(320031, buffer, 8)), "Unknown");
}
