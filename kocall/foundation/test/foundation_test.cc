/// Small helpers: numbers in texts, identifiers, status texts.

#include <gtest/gtest.h>

#include <limits>
#include <string>

#include <ko/buffer.h>
#include <ko/errors.h>
#include <ko/ids.h>
#include <ko/parse.h>
#include <ko/service.h>
#include <ko/stopwatch.h>
#include <pj/status.h>
#include <pj/time.h>

TEST(FoundationErrors, HaveTexts)
{
    ASSERT_EQ(foundation_register_strerror(), PJ_SUCCESS);
    char buffer[80];
    EXPECT_EQ(pj_str_view(pj_strerror(KO_ETOOMANYTHREADS, buffer, sizeof buffer)), "ERROR: Too many threads");
    EXPECT_EQ(pj_str_view(pj_strerror(619999, buffer, sizeof buffer)), "ERROR: Undefined error");
    EXPECT_EQ(pj_str_view(foundation_strerror(KO_EUNDEFINED, buffer, 5)), "ERROR");
}

TEST(Parse, ReadsIntegers)
{
    struct {
        const char* text;
        bool is_number;
        int32_t value;
    } const cases[] = {
        {"", false, 0},
        {"apples", false, 0},
        {"7 apples", true, 7},
        {" -12", true, -12},
        {"+3", true, 3},
        {"0x1F", true, 31},
        {"010", true, 8},
        {"101b", true, 5},
        {"-11B", true, -3},
        {"b", true, 0},
        {"1021b", false, 0},
        {"0x1B", false, 0},
        {"5000000000", true, 705032704},  // cut to 32 bits
        {"99999999999999999999", true, -1},
    };
    for (const auto& c : cases) {
        int32_t value = 0;
        EXPECT_EQ(ko_parse_int32(&value, c.text), c.is_number) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }
    uint8_t narrow = 0;
    EXPECT_TRUE(ko_parse_uint8(&narrow, "300"));
    EXPECT_EQ(narrow, 44);
    uint64_t wide = 0;
    EXPECT_TRUE(ko_parse_uint64(&wide, std::string(64, '1') + "b"));
    EXPECT_EQ(wide, std::numeric_limits<uint64_t>::max());
}

TEST(Parse, ReadsFloats)
{
    float value = 0;
    EXPECT_TRUE(ko_parse_float(&value, " -1.5e2 ms"));
    EXPECT_EQ(value, -150);
    EXPECT_FALSE(ko_parse_float(&value, "ms"));
    EXPECT_FALSE(ko_parse_float(&value, ""));
    EXPECT_EQ(value, -150);
}

TEST(JidShortForLog, ShowsTheEndOfAUser)
{
    const std::string domain = "@" + std::string(KO_SERVICE_USER_DOMAIN);
    const std::pair<std::string, std::string> cases[] = {
        {"123456789" + domain, "6789" + domain},       {"123456789.0:12" + domain, "6789.0:12" + domain},
        {"123456789:12" + domain, "6789:12" + domain}, {"1234" + domain, "1234" + domain},
        {"123456789:12@lid", "6789:12@lid"},           {"123456789", "123456789"},
    };
    for (const auto& [jid, shown] : cases)
        EXPECT_EQ(ko_jid_short_for_log(jid.c_str()), shown);
}

TEST(Id, IsUnsetWhenAllBytesAre)
{
    uint8_t id[12] = {};
    EXPECT_FALSE(ko_id_is_unset(id, sizeof id));
    ko_id_set_unset(id, sizeof id);
    EXPECT_TRUE(ko_id_is_unset(id, sizeof id));
    id[11] = 0xFE;
    EXPECT_FALSE(ko_id_is_unset(id, sizeof id));
}

TEST(Stopwatch, AddsItsTimeOnce)
{
    ko_stopwatch watch;
    ASSERT_EQ(ko_stopwatch_start(&watch), PJ_SUCCESS);
    pj_timestamp_sub_msec(&watch, 5000);
    ko_stopwatch_start(&watch);  // runs already
    int32_t total = 100;
    ko_stopwatch_stop_add(&watch, &total);
    EXPECT_GE(total, 5100);
    const int32_t stopped_at = total;
    EXPECT_EQ(ko_stopwatch_stop_add(&watch, &total), PJ_SUCCESS);
    EXPECT_EQ(total, stopped_at);
}

TEST(Buffer, GivesOnlyWhatLiesInside)
{
    const uint8_t bytes[60] = {1, 2, 3};
    const ko_buffer view{bytes, sizeof bytes};
    EXPECT_TRUE(ko_buffer_equal(ko_buffer_slice(view, 1, 59), {bytes + 1, 59}));
    EXPECT_TRUE(ko_buffer_equal(ko_buffer_slice(view, 60, 0), {}));
    const std::pair<uint64_t, uint64_t> outside[] = {{0, 61}, {61, 0}, {1, std::numeric_limits<uint64_t>::max()}};
    for (const auto& [offset, length] : outside)
        EXPECT_EQ(ko_buffer_slice(view, offset, length).data, nullptr) << offset << " " << length;
}
