/// Columns of statistics.

#include <ko/field_stats.h>

#include <set>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include <pj/log.h>

namespace {

// Checks that column ids are unique, which columns are logged for which size of call, and how
// codec names become numbers. The log lines are kept outside the test because the log function is
// a lambda without captures.
std::vector<std::string> log_lines;

}  // namespace

TEST(FieldStats, EveryIdIsUsedOnce)
{
    std::set<int32_t> call_ids = {
#define KO_FIELD_STAT(id, ...)      id,
#define KO_FIELD_STAT_TEXT(id, ...) id,
#include <ko/field_stats.def>
    };
    std::set<int32_t> joinable_ids = {
#include <ko/joinable_field_stats.def>
    };
#undef KO_FIELD_STAT
#undef KO_FIELD_STAT_TEXT
    // A set drops repeated ids, so one duplicate makes the sum too small. The lists are checked
    // apart: an id may occur in both.
    EXPECT_EQ(call_ids.size() + joinable_ids.size(), FIELD_STAT_COUNT + FIELD_STAT_TEXT_COUNT);
}

TEST(FieldStats, ColumnsAreLoggedInSmallCalls)
{
    const int32_t level_before = pj_log_get_level();
    const pj_log_func func_before = pj_log_get_log_func();
    pj_log_set_log_func([](int level, const char* text, int) { log_lines.push_back(std::to_string(level) + text); });
    pj_log_set_level(4);
    // Unset and 9 participants log nothing; 3 logs at level 3 and 8 at level 4. Two columns each
    // give the four lines expected below.
    for (const double participants : {FIELD_STAT_UNSET, 3.0, 8.0, 9.0}) {
        field_stats_record record;
        record.num_connected_participants = participants;
        fs_add_field_stat(record, fs_column::jb_avg_delay, 12.5);
        fs_add_string_field_stat(record, fs_text::device_class, "Mid");
        EXPECT_EQ(record.value(fs_column::jb_avg_delay), 12.5);
    }
    pj_log_set_log_func(func_before);
    pj_log_set_level(level_before);

    using testing::AllOf, testing::HasSubstr, testing::StartsWith;
    const std::string real = "fs jb_avg_delay                         : 12.50";
    const std::string text = "fs device_class                         : 'Mid'";
    EXPECT_THAT(log_lines,
                testing::ElementsAre(AllOf(StartsWith("3"), HasSubstr(real)), AllOf(StartsWith("3"), HasSubstr(text)),
                                     AllOf(StartsWith("4"), HasSubstr(real)), AllOf(StartsWith("4"), HasSubstr(text))));
}

TEST(FieldStats, CodecsHaveNumbers)
{
    EXPECT_EQ(field_stats_codec_id("VP8"), 8);
    EXPECT_EQ(field_stats_codec_id("VP9"), 9);
    // From 0, each step multiplies by 33 and adds the character: 72, 2426, 80112, 2643748.
    EXPECT_EQ(field_stats_codec_id("H264"), 2643748);
}
