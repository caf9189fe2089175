/// Chooses the rows and columns of statistics that are reported.

#include <ko/field_stats_manager.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include <ko/call_events.h>
#include <ko/field_stats.h>
#include <ko/params/fs.h>
#include <pj/log.h>
#include <pj/random.h>
#include <pj/status.h>

#include "row_sampling.h"

// Decides for each row whether it reaches the application whole, reaches it with fewer columns, or
// is dropped. Rows go out whole without a manager, with a minimum of 0 participants, or when they
// are exempt. The others pass a random sampling first and then, in a copy, lose the columns that
// were not asked for. The manager is set up once by the create function and only read while rows
// are sent.
struct field_stats_manager {
    ko_field_stats_params config;
    std::set<int32_t> allowed_ids;  ///< of the columns that the service asked for; none: all of them
};

namespace {

constexpr char SENDER[] = "field_stats_manager";

/// Values of the column field_stats_row_type.
constexpr int32_t GROUP_SELF_ROW = 2;
constexpr int32_t GROUP_PEER_ROW = 3;

/// Ids between commas. With one that is no number all columns are sent: too many are better than too few.
std::set<int32_t> parse_allowed_column_ids(std::string_view list)
{
    std::set<int32_t> ids;
    while (!list.empty()) {
        // A missing comma gives the largest size value, which is cut to the end of the list. For
        // "12,7" the first round reads 12 and removes three characters, and the second reads 7 and
        // empties the list.
        const size_t comma = std::min(list.find(','), list.size());
        const auto id = static_cast<int32_t>(std::strtol(std::string(list.substr(0, comma)).c_str(), nullptr, 10));
        // strtol gives 0 for text without a leading number, so an empty item, as in "12,,7", also
        // discards the whole list. A comma at the very end does not, because the loop stops there.
        if (id == 0)
            return {};
        ids.insert(id);
        list.remove_prefix(std::min(comma + 1, list.size()));
    }
    return ids;
}

/// Small calls are reported in full, and so is this side's part in a group call that failed.
bool is_exempt(const field_stats_manager& manager, const field_stats_record& record)
{
    const bool is_self_row = record.value(fs_column::field_stats_row_type) == GROUP_SELF_ROW;
    if (is_self_row && record.call_result != double{kCallResultConnected})
        return true;
    // With a minimum of 4, a row with 3 participants is exempt and one with 4 is sampled.
    return manager.config.min_connected_participants > record.value(fs_column::num_connected_participants);
}

void keep_allowed_columns(const field_stats_manager& manager, field_stats_record& record)
{
    int total = 0;
    int kept = 0;
    const auto keeps = [&](const field_stat_desc& column) {
        const bool is_allowed = column.always_sent || manager.allowed_ids.contains(column.column_id);
        total++;
        kept += is_allowed;
        return is_allowed;
    };
    // A column without a value is skipped before keeps runs, so the two counts in the log cover
    // only columns that were set.
    for (size_t i = 0; i < FIELD_STAT_COUNT; i++)
        if (!std::isnan(record.values[i]) && !keeps(FIELD_STATS[i]))
            record.values[i] = FIELD_STAT_UNSET;
    for (size_t i = 0; i < FIELD_STAT_TEXT_COUNT; i++)
        if (record.texts[i].is_set && !keeps(FIELD_STAT_TEXTS[i]))
            record.texts[i].is_set = false;
    PJ_LOG(4, SENDER, "Copied %d of %d stats column.", kept, total);
}

}  // namespace

pj_status_t field_stats_manager_create(const ko_field_stats_params& config, field_stats_manager** slot)
{
    if (!slot)
        return pj_invalid_arg(PJ_EINVALIDOP);

    // The old manager in the slot is deleted first, so the slot must hold null or a valid manager
    // when this is called.
    field_stats_manager_destroy(slot);
    PJ_LOG(3, SENDER,
           "Creating field_stats_manager with config: participants %d, self_sampling: %d, peer_sampling: %d, "
           "ids_to_sample: %s",
           config.min_connected_participants, config.self_row_sampling_rate, config.peer_row_sampling_rate,
           config.allowed_column_ids_csv);
    *slot = new field_stats_manager{config, parse_allowed_column_ids(config.allowed_column_ids_csv)};
    return PJ_SUCCESS;
}

void field_stats_manager_destroy(field_stats_manager** slot)
{
    if (!slot || !*slot)
        return;
    PJ_LOG(3, SENDER, "Destroying field_stats_manager");
    delete *slot;
    *slot = nullptr;
}

bool field_stats_manager_send_row(const field_stats_manager* manager, ko_call_ctx* call_ctx,
                                  const field_stats_report& report)
{
    // These rows skip both the sampling and the column filter, and get no sample ratio.
    if (!manager || report.data_type != kFieldStatsCall || manager->config.min_connected_participants == 0 ||
        is_exempt(*manager, *report.record)) {
        ko_call_send_event<KO_EVENT_FIELD_STATS_READY>(call_ctx, &report);
        return true;
    }

    // Any row that is not of a peer uses the rate of this side, including the rows of calls
    // between two.
    const bool is_peer_row = report.record->value(fs_column::field_stats_row_type) == GROUP_PEER_ROW;
    const int32_t rate = is_peer_row ? manager->config.peer_row_sampling_rate : manager->config.self_row_sampling_rate;
    if (!row_is_in_sample(rate, pj_rand()))
        return false;

    // The filter works on a copy because the caller may keep its record: the merged rows of a call
    // between two are still held after they are sent.
    const auto record = std::make_unique<field_stats_record>(*report.record);
    if (!manager->allowed_ids.empty())
        keep_allowed_columns(*manager, *record);
    // Added after the filter, which could otherwise remove it if its id is not in the list.
    if (rate != 0)
        fs_add_field_stat(*record, fs_column::log_sample_ratio, rate);

    field_stats_report sampled = report;
    // The copy is freed when this function returns, so the pointer in the event is good only until
    // then.
    sampled.record = record.get();
    ko_call_send_event<KO_EVENT_FIELD_STATS_READY>(call_ctx, &sampled);
    return true;
}
