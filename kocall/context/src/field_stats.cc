/// Rows of statistics: their columns, and how values get there.

#include <ko/field_stats.h>

#include <pj/hash.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

namespace {

// Defines the two column tables and the functions that write values into a record. Each table
// expands the same lists in the same order as its enum, so a column's enum value is its index in
// the table and in the record. The setters store first and then log, at a level that depends on
// the size of the call.
constexpr char SENDER[] = "fs_utils";
constexpr bool ALWAYS = true;
constexpr bool CHOSEN = false;

/// Large calls have too many rows to log every column.
bool logs_columns(const field_stats_record& record, int* level)
{
    *level = record.num_connected_participants <= 3 ? 3 : 4;
    // An unset count is NaN, which fails both comparisons: level 4 is stored, but nothing is
    // logged.
    return record.num_connected_participants < 9 && pj_log_get_level() >= *level;
}

}  // namespace

#define KO_FIELD_STAT_TEXT(...)
#define KO_FIELD_STAT(id, name, type, merge, segment, sent) \
    {id, #name, kFsType##type, kFsMerge##merge, kFsSegment##segment, sent},
const std::array<field_stat_desc, FIELD_STAT_COUNT> FIELD_STATS = {{
#include <ko/field_stats.def>
#undef KO_FIELD_STAT
#define KO_FIELD_STAT(id, name, type) {id, #name, kFsType##type, kFsMergeNone, kFsSegmentNone, ALWAYS},
#include <ko/joinable_field_stats.def>
}};
#undef KO_FIELD_STAT
#undef KO_FIELD_STAT_TEXT

#define KO_FIELD_STAT(...)
#define KO_FIELD_STAT_TEXT(id, name, ...) {id, #name, kFsTypeText, kFsMergeNone, kFsSegmentNone, __VA_ARGS__},
const std::array<field_stat_desc, FIELD_STAT_TEXT_COUNT> FIELD_STAT_TEXTS = {{
#include <ko/field_stats.def>
#include <ko/joinable_field_stats.def>
}};
#undef KO_FIELD_STAT
#undef KO_FIELD_STAT_TEXT

void fs_add_field_stat(field_stats_record& record, fs_column column, double value, double weight)
{
    const auto index = static_cast<size_t>(column);
    const field_stat_desc& desc = FIELD_STATS[index];
    record.values[index] = value;
    // Elsewhere the weight is dropped and the slot keeps its 0.
    if (desc.merge_kind == kFsMergeWeightedAverage)
        record.weights[index] = weight;

    // Reals get two decimals, so 12.5 prints as 12.50; other types are rounded to whole numbers.
    if (int level; logs_columns(record, &level))
        pj_log_with_level(SENDER, level, "fs %-36s : %.*f", desc.name, desc.type == kFsTypeReal ? 2 : 0, value);
}

void fs_add_string_field_stat(field_stats_record& record, fs_text column, const char* text)
{
    // A null text leaves the column as it was; an empty one counts as set.
    if (!text) {
        pj_invalid_arg();
        return;
    }
    const auto index = static_cast<size_t>(column);
    field_stats_text_value& value = record.texts[index];
    value.is_set = true;
    pj_strncpy_status(value.text, sizeof(value.text), text);

    if (int level; logs_columns(record, &level))
        pj_log_with_level(SENDER, level, "fs %-36s : '%s'", FIELD_STAT_TEXTS[index].name, value.text);
}

void fs_set_field_stat_value(double& slot, double value, const char* name)
{
    slot = value;
    if (name)
        PJ_LOG(3, SENDER, "fs %-36s : %.0f", name, value);
}

int32_t field_stats_codec_id(const char* name)
{
    const std::string_view codec = name ? name : "";
    if (codec == "VP8")
        return 8;
    if (codec == "VP9")
        return 9;
    // A null name hashes like an empty one. Hashes above the int32_t range come out negative.
    return static_cast<int32_t>(pj_hash_calc(0, codec.data(), static_cast<uint32_t>(codec.size())));
}
