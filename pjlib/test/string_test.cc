/// Texts in bounded buffers.

#include <pj/string.h>

#include <string>

#include <gmock/gmock.h>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

namespace {

// Checks comparisons, number conversions, bounded copies, pool copies and wide texts, mostly
// through tables of inputs and expected results. str() wraps a C string for the calls that take a
// pj_str_t, and a null pointer then compares like an empty text. sign() brings comparison results
// to one form. The test of bounded copies also swaps the process-wide log writer, and has to put
// it back at its end.
pj_str_t str(const char* text)
{
    pj_str_t result;
    pj_cstr(&result, text);
    return result;
}

// Reduces a comparison result to -1, 0 or 1, since its size carries no meaning: 7 becomes 1 and -3
// becomes -1.
int sign(int value)
{
    return (value > 0) - (value < 0);
}

TEST(String, Comparisons)
{
    const struct {
        const char* a;
        const char* b;
        int exact, any_case, first_two_any_case;
    } cases[] = {
        {"", "", 0, 0, 0},      {"", "a", -1, -1, -1},    {"a", nullptr, 1, 1, 1}, {"abc", "abd", -1, -1, 0},
        {"abc", "ab", 1, 1, 0}, {"ABC", "abc", -1, 0, 0}, {"aB", "Abc", 1, -1, 0}, {"\xC3", "a", 1, 1, 1},
    };
    // For "aB" and "Abc" the exact order is 1, as 'a' is 97 and 'A' is 65. Without case the
    // shorter text comes first, and the first two characters are equal. The byte 0xC3 must count
    // as 195, above 'a', and not as a negative char.
    for (const auto& [a, b, exact, any_case, first_two] : cases) {
        SCOPED_TRACE(std::string(a) + " and " + (b ? b : "none"));
        const pj_str_t sa = str(a);
        const pj_str_t sb = str(b);
        EXPECT_EQ(sign(pj_strcmp(&sa, &sb)), exact);
        EXPECT_EQ(sign(pj_strcmp2(&sa, b)), exact);
        EXPECT_EQ(sign(pj_stricmp(&sa, &sb)), any_case);
        EXPECT_EQ(sign(pj_strnicmp(&sa, &sb, 2)), first_two);
        EXPECT_EQ(sign(pj_strnicmp2(&sa, b, 2)), first_two);
        // This comparison tells equal from different but gives no order, so its sign is not
        // checked.
        EXPECT_EQ(pj_strcmp_constant_time(&sa, &sb) == 0, exact == 0);
    }
    const pj_str_t abc = str("abc");
    const pj_str_t abd = str("abd");
    // The result collects the differing bits: 0x63 ^ 0x64 is 7.
    EXPECT_EQ(pj_strcmp_constant_time(&abc, &abd), 'c' ^ 'd');
}

TEST(String, ReadsWholeNumbers)
{
    const struct {
        const char* text;
        uint32_t base, value;
        const char* rest;
    } cases[] = {
        {"1A", 16, 26, ""}, {"1A", 10, 1, "A"}, {"fFg", 16, 255, "g"},        {"1012", 2, 5, "2"},
        {"", 10, 0, ""},    {"x", 10, 0, "x"},  {"12", 12, UINT32_MAX, "12"}, {"4294967297", 10, 1, ""},
    };
    // Reading stops at the first character that is no digit of the base, and rest starts there:
    // "1012" in base 2 gives 101, which is 5, and leaves "2". Base 12 is refused with UINT32_MAX
    // and the text untouched. 4294967297 is 2^32 + 1 and wraps to 1.
    for (const auto& [text, base, value, rest_text] : cases) {
        SCOPED_TRACE(text);
        const pj_str_t number = str(text);
        pj_str_t rest;
        EXPECT_EQ(pj_strtoul2(&number, &rest, base), value);
        EXPECT_EQ(pj_str_view(rest), rest_text);
    }
    // The magnitude of INT32_MIN is one more than INT32_MAX, so it does not fit a signed 32-bit
    // number before the sign is applied.
    for (const auto& [text, value] : {std::pair{"-12x", -12}, {"+7", 7}, {"-2147483648", INT32_MIN}, {"", 0}}) {
        const pj_str_t number = str(text);
        EXPECT_EQ(pj_strtol(&number), value) << text;
    }
}

TEST(String, ReadsFractions)
{
    // A second point or a letter ends the number. 0.9999999999 has more fraction digits than a
    // 32-bit integer can hold, and 3000000000.5 has a whole part above INT32_MAX.
    const std::pair<const char*, float> cases[] = {
        {"", 0},         {"1.25", 1.25f}, {"-0.5", -0.5f},           {".5", 0.5f},
        {"7", 7},        {"0.7", 0.7f},   {"0.9999999999", 1.0f},    {"3000000000.5", 3000000000.5f},
        {"1.5.9", 1.5f}, {"12x", 12},     {"0.00000000001", 1e-11f},
    };
    for (const auto& [text, value] : cases) {
        const pj_str_t number = str(text);
        EXPECT_FLOAT_EQ(pj_strtof(&number), value) << text;
    }
}

TEST(String, WritesNumbers)
{
    char buffer[16];
    EXPECT_EQ(pj_utoa(4294967295u, buffer), 10);
    EXPECT_STREQ(buffer, "4294967295");
    EXPECT_EQ(pj_utoa_pad(7, buffer, 3, '0'), 3);
    EXPECT_STREQ(buffer, "007");
    // The width is a minimum, so a longer number is written whole.
    EXPECT_EQ(pj_utoa_pad(1234, buffer, 3, '0'), 4);
    EXPECT_STREQ(buffer, "1234");
}

TEST(String, BoundedCopiesCutAndSaySo)
{
    // It is static so that the log function below can reach it without a capture, as a lambda with
    // captures does not convert to a plain function pointer.
    static std::string logged;
    const pj_log_func writer = pj_log_get_log_func();
    const uint32_t decor = pj_log_get_decor();
    // Without decoration the logged line is the bare message, which the patterns below must match
    // from start to end.
    pj_log_set_decor(0);
    pj_log_set_log_func([](int, const char* text, int) { logged = text; });

    char dst[8];
    EXPECT_EQ(pj_strncpy_status(dst, 8, "1234567"), PJ_SUCCESS);
    EXPECT_EQ(logged, "");
    // Eight characters and the zero need 9 bytes, so the last character is dropped and the text
    // still ends in a zero.
    EXPECT_EQ(pj_strncpy_status(dst, 8, "12345678"), PJ_ETOOSMALL);
    EXPECT_STREQ(dst, "1234567");
    EXPECT_THAT(logged, testing::MatchesRegex("pj_strncpy_status error 70019, at string_test.cc:[0-9]+"));
    EXPECT_EQ(pj_strncpy_status(dst, 0, "1"), PJ_EINVAL);

    // The smallest of the three sizes wins: 4 of the 6 bytes asked for are copied. No zero is
    // added, so the old "567" stays behind them.
    EXPECT_EQ(pj_memcpy_dst_sized(dst, 4, "abcdefghij", 10, 6), PJ_ETOOSMALL);
    EXPECT_STREQ(dst, "abcd567");
    // Here the source is the limit, with 2 bytes where 3 are asked for.
    EXPECT_EQ(pj_memcpy_dst_sized(dst, 8, "xy", 2, 3), PJ_ETOOSMALL);
    EXPECT_STREQ(dst, "xycd567");
    EXPECT_EQ(pj_memcpy_dst_sized(dst, 8, "xy", 2, 0), PJ_EINVAL);
    EXPECT_EQ(pj_memmove_dst_sized(dst, 8, "xy", 0), PJ_SUCCESS);
    // The areas overlap. Four bytes, "xycd", move up by one place and overwrite "ycd5", which
    // leaves "xxycd67".
    EXPECT_EQ(pj_memmove_dst_sized(dst + 1, 4, dst, 6), PJ_ETOOSMALL);
    EXPECT_STREQ(dst, "xxycd67");

    // The result is the full length of 5, although 3 characters and the zero were written.
    EXPECT_EQ(pj_ansi_snprintf(dst, 4, "%d", 12345), 5);
    EXPECT_STREQ(dst, "123");
    EXPECT_THAT(logged, testing::MatchesRegex("pj_ansi_snprintf truncated.  buffer 4 too small for 5 bytes at "
                                              "string_test.cc:[0-9]+"));

    const pj_str_t text = str("1234");
    EXPECT_EQ(pj_copy_pj_str_to_cstr(dst, 5, &text), PJ_SUCCESS);
    EXPECT_STREQ(dst, "1234");
    // This copy does not cut: a text that fails to fit leaves an empty one.
    EXPECT_EQ(pj_copy_pj_str_to_cstr(dst, 4, &text), PJ_EINVAL);
    EXPECT_STREQ(dst, "");

    pj_str_t cut{dst, 0};
    pj_strncpy_with_null(&cut, &text, 3);
    EXPECT_STREQ(dst, "12");
    EXPECT_EQ(cut.slen, 2);

    // Later tests in the process share these settings.
    pj_log_set_log_func(writer);
    pj_log_set_decor(decor);
}

TEST(String, PoolCopies)
{
    alignas(8) char buffer[1024];
    pj_pool_t* pool = pj_pool_create_on_buf("strings", buffer, sizeof(buffer));
    ASSERT_TRUE(pool);

    const pj_str_t text = str("text");
    pj_str_t copy;
    pj_strdup(pool, &copy, &text);
    EXPECT_EQ(pj_str_view(copy), "text");
    EXPECT_NE(copy.ptr, text.ptr);
    pj_strdup2_with_null(pool, &copy, nullptr);
    EXPECT_STREQ(copy.ptr, "");
    EXPECT_STREQ(pj_str_util_path_join(pool, "/var/log", "call.txt"), "/var/log/call.txt");
    EXPECT_EQ(pj_str_util_path_join(pool, std::string(261, 'd').c_str(), "f"), nullptr);

    // The text alone is as long as the pool's whole buffer, so the allocation fails, and the copy
    // must end up null with length 0.
    const std::string too_much(sizeof(buffer), 'x');
    pj_strdup2(pool, &copy, too_much.c_str());
    EXPECT_EQ(copy.ptr, nullptr);
    EXPECT_EQ(copy.slen, 0);
    pj_pool_destroy_on_buf(pool);
}

TEST(String, WideTexts)
{
    const std::pair<std::string, std::wstring> cases[] = {
        {"a\u00e9\u20ac\U0001F600", L"a\u00e9\u20ac\U0001F600"},
        {"\xC0\xAF", L"\uFFFD\uFFFD"},                      // a slash in disguise
        {"\xED\xA0\x80", L"\uFFFD\uFFFD\uFFFD"},            // half a pair
        {"\xF8\x90\x80\x80", L"\uFFFD\uFFFD\uFFFD\uFFFD"},  // no such lead byte
        {"\xE2\x82", L"\uFFFD\uFFFD"},                      // cut short
    };
    // Each byte that belongs to no valid character gives one U+FFFD, so the cut "\xE2\x82" gives
    // two. A wchar_t has 32 bits on this platform, so U+1F600 takes one place.
    for (const auto& [narrow, wide] : cases) {
        wchar_t result[16];
        EXPECT_EQ(pj_ansi_to_unicode(narrow.data(), static_cast<int64_t>(narrow.size()), result, 16), result);
        EXPECT_EQ(result, wide);
    }

    char narrow[16];
    EXPECT_STREQ(pj_unicode_to_ansi(L"a\u00e9\u20ac\U0001F600", 4, narrow, 16), "a\u00e9\u20ac\U0001F600");
    // The first two characters take 1 + 2 bytes. The third needs 3 more, and with the closing zero
    // that makes 7, one too many for 6.
    EXPECT_STREQ(pj_unicode_to_ansi(L"a\u00e9\u20ac", 3, narrow, 6), "a\u00e9") << "half a character was written";
    EXPECT_EQ(pj_unicode_to_ansi(nullptr, 1, narrow, 16), nullptr);
}

TEST(String, RandomStringsAreHexadecimal)
{
    // The eleventh character must stay '#', which shows that exactly 10 are written and no zero
    // follows.
    std::string text(11, '#');
    pj_create_random_string(text.data(), 10);
    EXPECT_THAT(text, testing::MatchesRegex("[0-9a-f]+#"));
}

}  // namespace
