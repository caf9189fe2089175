/// Rows of statistics about intervals of a call, and the choice of those that are reported.

#include "reports/field_stats_merge.h"

#include <cmath>
#include <memory>
#include <string>

#include <gtest/gtest.h>

#include <ko/engine.h>
#include <ko/field_stats_manager.h>
#include <ko/params/fs.h>

#include "reports/row_sampling.h"

namespace {

// Stands for a column without a value. It is a NaN, so it has to be tested with std::isnan() and
// not with ==.
constexpr double NONE = FIELD_STAT_UNSET;

void expect_value(const field_stats_record& record, fs_column column, double expected)
{
    const char* name = FIELD_STATS[static_cast<size_t>(column)].name;
    // A NaN is not near anything, itself included, so EXPECT_NEAR would fail even where both are
    // unset.
    if (std::isnan(expected))
        EXPECT_TRUE(std::isnan(record.value(column))) << name << " is " << record.value(column);
    else
        EXPECT_NEAR(record.value(column), expected, 0.01) << name;
}

const field_stats_text_value& text_of(const field_stats_record& record, fs_text column)
{
    return record.texts[static_cast<size_t>(column)];
}

}  // namespace

TEST(FieldStats, MergesAnInterval)
{
    // 60 s were gathered. The call has run for 90 s, of which the interval took the last 40.
    const struct {
        fs_column column;
        // The average is (100 * 60 + 50 * 40) / 100 = 80. The counter adds its growth, 7 + (25 -
        // 10) = 22; where it fell from 10 to 8 it was reset, and all of the 8 is added. The
        // running average covers the whole call, so the interval's part is (50 * 90 - 40 * 50) /
        // 40 = 62.5, and merging gives (100 * 60 + 62.5 * 40) / 100 = 85. Without a previous value
        // it counts for its full 90 s: (100 * 60 + 50 * 90) / 150 = 70.
        double accumulated, current, previous, expected;
    } cases[] = {
        {fs_column::log_sample_ratio, 1, 2, NONE, 1},  // isn't merged
        {fs_column::switch_to_sfu, 1, 2, 5, 2},        // the last
        {fs_column::switch_to_sfu, 1, NONE, 5, 1},
        {fs_column::call_initial_rtt, 1, 2, 5, 1},  // the first
        {fs_column::call_initial_rtt, NONE, 2, 5, 2},
        {fs_column::jb_gets, 3, 4, 5, 7},  // the sum
        {fs_column::jb_gets, NONE, 4, 5, 4},
        {fs_column::call_min_rtt, 3, 4, 5, 3},
        {fs_column::call_min_rtt, NONE, 4, 5, 4},
        {fs_column::call_max_rtt, 3, 4, 5, 4},
        {fs_column::call_avg_rtt, 100, 50, NONE, 80},  // the average over 60 s and 40 s
        {fs_column::call_avg_rtt, NONE, 50, NONE, 50},
        {fs_column::tx_total_bytes, 7, 25, 10, 22},  // a counter
        {fs_column::tx_total_bytes, NONE, 25, 10, 15},
        {fs_column::tx_total_bytes, 7, 25, NONE, 25},
        {fs_column::tx_total_bytes, 7, 8, 10, 15},       // that began anew
        {fs_column::tx_total_bitrate, 100, 50, 40, 85},  // a running average: 62.5 in the interval
        {fs_column::tx_total_bitrate, NONE, 50, 40, 62.5},
        {fs_column::tx_total_bitrate, 100, 50, NONE, 70},  // 60 s and 90 s
        {fs_column::tx_total_bitrate, 100, NONE, 40, 100},
    };
    for (const auto& c : cases) {
        // New records for each case, so that no column of an earlier one takes part.
        field_stats_record accumulated, current, previous;
        accumulated.call_t = 60'000;
        current.call_t = 90'000;
        previous.call_t = 50'000;
        fs_add_field_stat(accumulated, c.column, c.accumulated);
        fs_add_field_stat(current, c.column, c.current);
        fs_add_field_stat(previous, c.column, c.previous);

        // The first record is both input and result, so it has to be checked after the call and
        // can't be used for a second case.
        field_stats_merge_segment(accumulated, current, previous);
        expect_value(accumulated, c.column, c.expected);
        // In ms: 60,000 gathered and 90,000 - 50,000 of the interval. The time is added up even
        // where the column has no value.
        EXPECT_EQ(accumulated.call_t, 100'000);
    }
}

/// Their counters go on from one interval to the next.
TEST(FieldStats, StreamsThatLiveOnAreCountedOnce)
{
    // For streams that live on, the current 14 includes the 10 counted before, so only 4 are added
    // and the sum is 14. New streams began at zero, and the sum is 10 + 14 = 24.
    for (const bool has_same_streams : {false, true}) {
        field_stats_record accumulated, current, previous;
        for (const fs_column column : {fs_column::video_retx_rtcp_nack, fs_column::jb_gets}) {
            fs_add_field_stat(accumulated, column, 10);
            fs_add_field_stat(previous, column, 10);
            fs_add_field_stat(current, column, 14);
        }
        field_stats_merge_segment(accumulated, current, previous, has_same_streams);
        expect_value(accumulated, fs_column::video_retx_rtcp_nack, has_same_streams ? 14 : 24);
        expect_value(accumulated, fs_column::jb_gets, 24);  // begins anew with each report
    }
}

TEST(FieldStats, MergesByWeightAndWithoutTimes)
{
    field_stats_record accumulated, current, previous;
    // The last argument is the weight: (10 * 2 + 20 * 3) / 5 = 16, and the merged value then
    // weighs 5.
    fs_add_field_stat(accumulated, fs_column::av_avg_delta, 10, 2);
    fs_add_field_stat(current, fs_column::av_avg_delta, 20, 3);
    // Neither record tells how long it covers: what is there stays.
    fs_add_field_stat(accumulated, fs_column::call_avg_rtt, 100);
    fs_add_field_stat(current, fs_column::call_avg_rtt, 50);

    field_stats_merge_segment(accumulated, current, previous);
    expect_value(accumulated, fs_column::av_avg_delta, 16);
    expect_value(accumulated, fs_column::call_avg_rtt, 100);

    // Replaces the 20 and its weight in the current record. The next merge gives (16 * 5 + 0 * 5)
    // / 10 = 8, which holds only if the first one kept the sum of the weights.
    fs_add_field_stat(current, fs_column::av_avg_delta, 0, 5);
    field_stats_merge_segment(accumulated, current, previous);
    expect_value(accumulated, fs_column::av_avg_delta, 8);
}

TEST(FieldStats, MergedTextsAndHeaderAreTheNewestOnes)
{
    field_stats_record accumulated, current, previous;
    fs_add_string_field_stat(accumulated, fs_text::call_self_ip_str, "192.0.2.1");
    fs_add_string_field_stat(accumulated, fs_text::call_peer_ip_str, "192.0.2.2");
    // Only the own address is newer. The peer's is missing in the current record, and a missing
    // text must not erase the one that was gathered.
    fs_add_string_field_stat(current, fs_text::call_self_ip_str, "192.0.2.3");
    accumulated.call_result = 1;
    accumulated.call_term_reason = 4;
    current.call_result = 10;

    field_stats_merge_segment(accumulated, current, previous);
    EXPECT_STREQ(text_of(accumulated, fs_text::call_self_ip_str).text, "192.0.2.3");
    EXPECT_STREQ(text_of(accumulated, fs_text::call_peer_ip_str).text, "192.0.2.2");
    EXPECT_FALSE(text_of(accumulated, fs_text::device_class).is_set);
    EXPECT_EQ(accumulated.call_result, 10);
    // The current record sets no reason, so the earlier one remains, although the result beside it
    // was replaced.
    EXPECT_EQ(accumulated.call_term_reason, 4);
}

TEST(FieldStats, MakesARecordOfTheIntervalAlone)
{
    const struct {
        fs_column column;
        double current, previous;
        // Without a start there is no earlier report, and the interval is the whole call so far.
        // Equal start and end make an interval of no length, for which an average can't be
        // computed and stays unset.
        double end, start;  // s
        // The bytes are 25 - 10 = 15, or the full 8 when the counter fell below the previous 10.
        // The bitrate is (50 * 90 - 40 * 50) / 40 = 62.5.
        double expected;
    } cases[] = {
        {fs_column::log_sample_ratio, 2, 1, 90, 50, NONE},  // has none
        {fs_column::switch_to_sfu, 2, 1, 90, 50, 2},        // the current value
        {fs_column::tx_total_bytes, 25, 10, 90, 50, 15},    // the difference
        {fs_column::tx_total_bytes, 25, NONE, 90, NONE, 25},   {fs_column::tx_total_bytes, 8, 10, 90, 50, 8},
        {fs_column::tx_total_bitrate, 50, 40, 90, 50, 62.5},  // the interval's average
        {fs_column::tx_total_bitrate, 50, NONE, 90, NONE, 50}, {fs_column::tx_total_bitrate, 50, 40, 90, 90, NONE},
    };
    for (const auto& c : cases) {
        field_stats_record segment, current, previous;
        // The target is reused from one interval to the next, so what it held must be gone, as the
        // check for NONE below shows.
        fs_add_field_stat(segment, fs_column::jb_gets, 5);  // left from the last interval
        fs_add_field_stat(current, fs_column::group_call_segment_idx, 1);
        fs_add_field_stat(current, c.column, c.current);
        fs_add_field_stat(previous, c.column, c.previous);
        current.call_t = c.end * 1000;
        previous.call_t = c.start * 1000;

        field_stats_make_segment(segment, current, previous);
        expect_value(segment, c.column, c.expected);
        expect_value(segment, fs_column::jb_gets, NONE);
        // From 50 s to 90 s this is 40,000 ms; without a start it is the full 90,000.
        EXPECT_EQ(segment.call_t, (c.end - (std::isnan(c.start) ? 0 : c.start)) * 1000);
    }
}

TEST(FieldStatsManager, SamplesRows)
{
    const struct {
        int32_t rate;
        // Rates of 0 and 1 keep every row, and a negative one keeps none. For 2, 10 and 100 the
        // count is one more than 100 divided by the rate.
        int kept;  // of 100
    } cases[] = {{0, 100}, {1, 100}, {2, 51}, {10, 11}, {100, 2}, {1000, 1}, {-1000, 0}};
    for (const auto& c : cases) {
        int kept = 0;
        // A fixed run of successive numbers takes the place of random ones, so the counts are
        // exact and can be compared with EXPECT_EQ.
        for (uint32_t random = 0x7FFFFF00; random < 0x7FFFFF00 + 100; random++)
            kept += row_is_in_sample(c.rate, random);
        EXPECT_EQ(kept, c.kept) << c.rate;
    }
}

TEST(FieldStatsManager, DecidesWhatIsReportedOfLargeCalls)
{
    // A row passes unchanged, is reduced to the columns that the configuration lists, or isn't
    // reported at all.
    enum outcome { WHOLE, CHOSEN_COLUMNS, DROPPED };
    const struct {
        const char* what;
        field_stats_data_type data_type;
        int row_type, call_result;
        double connected;
        // A call is large from this number of connected participants on: 9 of 9 is, 8 of 9 isn't,
        // and 0 switches the rule off. Rows of type 2 follow the first rate and those of type 3
        // the second, where -1 drops the row.
        int32_t min_connected, self_rate, peer_rate;
        // A space after a comma and a comma at the end are accepted. An empty list, an empty piece
        // in the middle or a piece that is no number makes the whole list void, and all columns
        // are reported.
        const char* columns;
        outcome expected;
        // The rate that is noted in the row. It stays unset where the rule didn't apply, and also
        // where the rate is 0.
        double ratio;
    } cases[] = {
        {"small call", kFieldStatsCall, 3, 1, 8, 9, -1, -1, "901", WHOLE, NONE},
        {"switched off", kFieldStatsCall, 3, 1, 12, 0, -1, -1, "901", WHOLE, NONE},
        {"joinable call", kFieldStatsJoinableCall, 3, 1, 12, 9, -1, -1, "901", WHOLE, NONE},
        {"failed call", kFieldStatsCall, 2, 4, 12, 9, -1, -1, "901", WHOLE, NONE},
        {"failed call, peer", kFieldStatsCall, 3, 4, 12, 9, 1, -1, "901", DROPPED, NONE},
        {"size not known", kFieldStatsCall, 3, 1, NONE, 9, 1, -1, "901", DROPPED, NONE},
        {"self", kFieldStatsCall, 2, 1, 12, 9, 1, -1, "900, 901", CHOSEN_COLUMNS, 1},
        {"not sampled", kFieldStatsCall, 2, 1, 9, 9, 0, -1, "901,", CHOSEN_COLUMNS, NONE},
        {"all columns", kFieldStatsCall, 3, 1, 12, 9, -1, 1, "", WHOLE, 1},
        {"empty piece", kFieldStatsCall, 3, 1, 12, 9, -1, 1, "901,,900", WHOLE, 1},
        {"no number", kFieldStatsCall, 3, 1, 12, 9, -1, 1, "901,x", WHOLE, 1},
    };
    // Static because the callback is a plain function pointer, so its lambda can't capture
    // anything.
    static std::unique_ptr<field_stats_record> sent;
    ko_call_register_event_callback(
        [](ko_call_event_id event, void*, const void* data) {
            EXPECT_EQ(event, KO_EVENT_FIELD_STATS_READY);
            // Copies the record, so the checks below don't depend on how long the one in the event
            // lives.
            sent = std::make_unique<field_stats_record>(*ko_call_event_data<KO_EVENT_FIELD_STATS_READY>(data)->record);
            return 0;
        },
        nullptr);

    field_stats_manager* manager = nullptr;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ko_field_stats_params config;
        config.min_connected_participants = c.min_connected;
        config.self_row_sampling_rate = c.self_rate;
        config.peer_row_sampling_rate = c.peer_rate;
        // copy() writes no terminator, so the text relies on the zeros that the configuration
        // begins with. The size less one leaves the last of them in place.
        std::string(c.columns).copy(config.allowed_column_ids_csv, sizeof(config.allowed_column_ids_csv) - 1);
        ASSERT_EQ(field_stats_manager_create(config, &manager), PJ_SUCCESS);

        field_stats_record record;
        record.call_result = c.call_result;
        fs_add_field_stat(record, fs_column::field_stats_row_type, c.row_type);
        // NONE here is a call whose size isn't known. It is treated like a large one, so its row
        // is dropped at a rate of -1.
        fs_add_field_stat(record, fs_column::num_connected_participants, c.connected);
        fs_add_field_stat(record, fs_column::video_init_rx_bitrate_2s, 5);  // 901
        // No list names 902, so this column tells a whole row from a reduced one.
        fs_add_field_stat(record, fs_column::video_init_rx_bitrate_4s, 6);  // 902
        fs_add_string_field_stat(record, fs_text::call_self_ip_str, "192.0.2.1");
        fs_add_string_field_stat(record, fs_text::call_peer_ip_str, "192.0.2.2");

        // Forgets the row of the last case, which would otherwise look like a result when this one
        // is dropped.
        sent.reset();
        const bool is_sent = field_stats_manager_send_row(manager, nullptr, {c.data_type, false, &record});
        EXPECT_EQ(is_sent, c.expected != DROPPED);
        // The event is raised before the function returns, and its result has to agree with it.
        // The assertion also keeps the checks below from reading through a null pointer.
        ASSERT_EQ(sent != nullptr, is_sent);
        if (!is_sent)
            continue;
        expect_value(*sent, fs_column::log_sample_ratio, c.ratio);
        // Kept in a reduced row although no list names it, as are the ratio and the own address;
        // the peer's address goes.
        expect_value(*sent, fs_column::field_stats_row_type, c.row_type);
        expect_value(*sent, fs_column::video_init_rx_bitrate_2s, 5);
        expect_value(*sent, fs_column::video_init_rx_bitrate_4s, c.expected == WHOLE ? 6 : NONE);
        EXPECT_TRUE(text_of(*sent, fs_text::call_self_ip_str).is_set);
        EXPECT_EQ(text_of(*sent, fs_text::call_peer_ip_str).is_set, c.expected == WHOLE);
    }
    field_stats_manager_destroy(&manager);
    EXPECT_EQ(manager, nullptr);
    // The callback expects nothing but statistics, so it must not stay for events that later tests
    // raise.
    ko_call_register_event_callback(nullptr, nullptr);
}
