/// Columns about earlier calls: what their history told, and what this one leaves there.

#include <pj/log.h>
#include <pjmedia/call_history.h>

#include "reports/call_report.h"

namespace {

// Writes what the call history gave and kept into the log and into the columns of the call's
// report row. fill_voip_history_field_stats takes one snapshot of the statistics and hands it to
// log_history before it adds the columns, so both tell the same numbers. Whether a record could be
// saved, whether the address was missing and the redial status come from the call's own context
// instead.
void log_history(const ko_call_ctx& ctx, const ko_voip_history_stats& stats)
{
    // The arguments have to follow the order of the names in the format. The two constants 1 stand
    // for "loaded" and "initialized": the caller gets here only when the call has a history.
    PJ_LOG(4, "ko_bwe_field_stats",
           "ko_voip_history stats: ko_voip_history_is_call_record_loaded %d "
           "ko_voip_history_num_of_call_record_loaded %u ko_voip_history_is_call_transport_record_saved %d "
           "ko_voip_history_is_call_participant_record_saved %d "
           "ko_voip_history_get_video_tx_bitrate_by_self_ip_str_success %d "
           "ko_voip_history_get_video_tx_bitrate_by_self_ip_str_result (uploaded when value is non-zero) %u "
           "ko_voip_history_get_video_tx_bitrate_by_self_and_peer_ip_str_success %d "
           "ko_voip_history_get_video_tx_bitrate_by_self_and_peer_ip_str_result (uploaded when value is non-zero) %u "
           "ko_voip_history_is_initialized %d "
           "ko_voip_history_num_of_call_transport_record_found_by_matching_self_ip_str %u "
           "ko_voip_history_num_of_call_transport_record_found_by_matching_self_and_peer_ip_str %u "
           "ko_voip_history_save_call_transport_record_condition_check_status %d "
           "ko_voip_history_ip_address_not_available %d ko_voip_history_num_of_call_participant_record_found %d "
           "ko_voip_history_redial_status %d ",
           1, stats.loaded_count, stats.is_transport_record_saved, stats.is_participants_record_saved,
           stats.has_asked_by_self_ip, stats.bitrate_by_self_ip, stats.has_asked_by_both_ips, stats.bitrate_by_both_ips,
           1, stats.found_by_self_ip_count, stats.found_by_both_ips_count, ctx.media.histories.check,
           ctx.media.histories.lacks_address, stats.participant_count, ctx.media.histories.redial_status);
}

}  // namespace

void fill_voip_history_field_stats(const call_report& report)
{
    using enum fs_column;
    const ko_call_ctx& ctx = *report.ctx;
    // The numbers are final at the end of the call, so earlier reports leave these columns out, as
    // does a call without a history.
    if (!ctx.media.histories.calls || !ctx.is_ending)
        return;
    const ko_voip_history_stats stats = ko_voip_history_get_stats(ctx.media.histories.calls);
    log_history(ctx, stats);
    report.add(ko_voip_history_is_initialized, 1);
    report.add(ko_voip_history_is_call_record_loaded, 1);
    report.add(ko_voip_history_num_of_call_record_loaded, stats.loaded_count);
    // This column takes the flag of the transport record, which the log line names so; the
    // participants' record has a column of its own below.
    report.add(ko_voip_history_is_call_record_saved, stats.is_transport_record_saved);
    report.add(ko_voip_history_save_call_record_condition_check_status, ctx.media.histories.check);
    report.add(ko_voip_history_ip_address_not_available, ctx.media.histories.lacks_address);
    report.add(ko_voip_history_is_call_participant_record_saved, stats.is_participants_record_saved);
    report.add(ko_voip_history_num_of_call_participant_record_found, stats.participant_count);
    report.add(ko_voip_history_call_redial_status, ctx.media.histories.redial_status);

    report.add(ko_voip_history_get_video_tx_bitrate_by_self_ip_str_success, stats.has_asked_by_self_ip);
    // A bitrate of zero adds no value here. The column before it still tells whether the history
    // was asked, so an asked history without a result can be told from one that wasn't asked. The
    // same goes for the pair with both addresses.
    report.add_unless_zero(ko_voip_history_get_video_tx_bitrate_by_self_ip_str_result, stats.bitrate_by_self_ip);
    report.add(ko_voip_history_num_of_call_record_found_by_matching_self_ip_str, stats.found_by_self_ip_count);
    report.add(ko_voip_history_get_video_tx_bitrate_by_self_and_peer_ip_str_success, stats.has_asked_by_both_ips);
    report.add_unless_zero(ko_voip_history_get_video_tx_bitrate_by_self_and_peer_ip_str_result,
                           stats.bitrate_by_both_ips);
    report.add(ko_voip_history_num_of_call_record_found_by_matching_self_and_peer_ip_str,
               stats.found_by_both_ips_count);
}
