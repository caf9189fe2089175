/// Descriptions of the record's fields.

#include <ko/voip_param_registry.h>

#include <algorithm>
#include <cstddef>
#include <string_view>

#include <gtest/gtest.h>

#include <ko/voip_params.h>

namespace {

// Spot-checks the descriptor tables that other code uses to find fields in the record: a row by
// its place, and one by its name through this helper, which gives null when no row has it.
const voip_param_descriptor* find(std::span<const voip_param_descriptor> table, std::string_view name)
{
    const auto field = std::ranges::find(table, name, [](const auto& row) { return std::string_view(row.name); });
    return field == table.end() ? nullptr : &*field;
}

TEST(VoipParamRegistry, DescribesFields)
{
    const voip_param_registry& registry = *get_voip_param_registry();

    EXPECT_STREQ(registry.rc[3].name, "frames_per_packet");
    EXPECT_STREQ(registry.rc[3].key, "fpp");
    EXPECT_TRUE(registry.rc[3].dynamic);

    const voip_param_descriptor* columns = find(registry.main, "allowed_column_ids_csv");
    ASSERT_TRUE(columns);
    EXPECT_STREQ(columns->section, "fs");
    EXPECT_EQ(columns->kind, voip_param_kind::TEXT512);
    EXPECT_EQ(columns->size, 512);
    // Offsets in the main table count from the start of the record, not of `fs_config`.
    EXPECT_EQ(columns->offset, offsetof(ko_voip_params, fs_config.allowed_column_ids_csv));
}

}  // namespace
