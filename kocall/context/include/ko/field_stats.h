#pragma once

/// Statistics of a call, column by column, as they are reported to the service.
///
/// Each report starts with a new record: its `num_connected_participants` first (it decides whether columns are
/// logged), then the other values of the header, then the columns. A record is a plain value that belongs to whoever
/// fills it. It is large (some 16 KB).

#include <array>
#include <limits>

#include <ko/ids.h>

// ---- columns ----

enum field_stat_type : uint8_t {
    kFsTypeFlag = 1,
    kFsTypeEnum = 2,
    kFsTypeCount = 3,
    kFsTypeDurationMs = 4,
    kFsTypeBytes = 5,
    kFsTypeReal = 6,
    kFsTypeText = 7,
};

/// How the value of one more interval goes into what was gathered before.
enum field_stat_merge_kind : uint8_t {
    kFsMergeNone = 0,  ///< not at all
    kFsMergeLast = 1,
    kFsMergeFirst = 2,
    kFsMergeSum = 3,
    kFsMergeMin = 4,
    kFsMergeMax = 5,
    kFsMergeTimeAverage = 6,          ///< each counts as long as the call time that it covers
    kFsMergeCounterDelta = 7,         ///< a counter of the whole call: what it grew by is added
    kFsMergeRunningAverageDelta = 8,  ///< an average over the whole call: that of the interval is taken out of it
    kFsMergeWeightedAverage = 9,      ///< each counts as much as the weight that was added with it
};

/// How the value of an interval follows from the values of the whole call at its ends.
enum field_stat_segment_kind : uint8_t {
    kFsSegmentNone = 0,  ///< it has none
    kFsSegmentCurrent = 1,
    kFsSegmentDifference = 2,
    kFsSegmentIntervalAverage = 3,  ///< out of two averages over the whole call
};

/// Columns with numbers. Those of the report on a joinable call begin with "joinable_".
enum class fs_column : uint16_t {
#define KO_FIELD_STAT(id, name, ...) name,
#define KO_FIELD_STAT_TEXT(...)
#include <ko/field_stats.def>
#undef KO_FIELD_STAT
#define KO_FIELD_STAT(id, name, ...) joinable_##name,
#include <ko/joinable_field_stats.def>
#undef KO_FIELD_STAT
#undef KO_FIELD_STAT_TEXT
    count
};

/// Columns with texts.
enum class fs_text : uint8_t {
#define KO_FIELD_STAT(...)
#define KO_FIELD_STAT_TEXT(id, name, ...) name,
#include <ko/field_stats.def>
#undef KO_FIELD_STAT_TEXT
#define KO_FIELD_STAT_TEXT(id, name, ...) joinable_##name,
#include <ko/joinable_field_stats.def>
#undef KO_FIELD_STAT
#undef KO_FIELD_STAT_TEXT
    count
};

constexpr size_t FIELD_STAT_COUNT = static_cast<size_t>(fs_column::count);
constexpr size_t FIELD_STAT_TEXT_COUNT = static_cast<size_t>(fs_text::count);

struct field_stat_desc {
    int32_t column_id = 0;
    const char* name = "";
    field_stat_type type = kFsTypeText;
    field_stat_merge_kind merge_kind = kFsMergeNone;
    field_stat_segment_kind segment_kind = kFsSegmentNone;
    bool always_sent = false;  ///< also when the service asked for other columns
};

extern const std::array<field_stat_desc, FIELD_STAT_COUNT> FIELD_STATS;
extern const std::array<field_stat_desc, FIELD_STAT_TEXT_COUNT> FIELD_STAT_TEXTS;

// ---- records ----

/// A value that is not set. Compare with std::isnan().
constexpr double FIELD_STAT_UNSET = std::numeric_limits<double>::quiet_NaN();

/// Whose statistics they are.
struct field_stats_owner {
    char call_random_id[64] = {};
    char ts_log_participant_id[64] = {};  ///< names the participant in the call's time-series log
    char peer_id[KO_JID_TEXT_SIZE] = {};
    char test_bucket[KO_TEST_BUCKET_SIZE] = {};
};

struct field_stats_text_value {
    bool is_set = false;
    char text[128] = {};
};

/// One row: what is known of a participant, or of a call between two. It covers the whole call, an interval of it, or
/// several intervals merged.
struct field_stats_record {
    field_stats_record() { values.fill(FIELD_STAT_UNSET); }

    double value(fs_column column) const { return values[static_cast<size_t>(column)]; }

    field_stats_owner owner;
    double call_side = FIELD_STAT_UNSET;  ///< 1 caller, 2 callee
    double call_result = FIELD_STAT_UNSET;
    double call_term_reason = FIELD_STAT_UNSET;
    double call_t = FIELD_STAT_UNSET;  ///< ms of the call that the record covers
    double num_connected_participants = FIELD_STAT_UNSET;

    std::array<double, FIELD_STAT_COUNT> values;                      ///< by fs_column
    std::array<double, FIELD_STAT_COUNT> weights = {};                ///< likewise, of weighted averages only
    std::array<field_stats_text_value, FIELD_STAT_TEXT_COUNT> texts;  ///< by fs_text
};

/// Sets a column. The weight says how much the value counts in a weighted average: mostly the number of samples.
void fs_add_field_stat(field_stats_record& record, fs_column column, double value, double weight = 1.0);
/// Sets a text column to a copy of the text.
void fs_add_string_field_stat(field_stats_record& record, fs_text column, const char* text);
/// Sets a value of the header, and logs it when it is named.
void fs_set_field_stat_value(double& slot, double value, const char* name = nullptr);

/// The number that stands for a video codec: 8 for "VP8", 9 for "VP9", a hash of any other name.
int32_t field_stats_codec_id(const char* name);
