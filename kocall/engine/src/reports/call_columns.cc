/// Columns about the call itself: how it was set up, by which settings, who was in it, and what the engine did for its
/// media.

#include <algorithm>

#include <ko/call_message.h>
#include <ko/os.h>
#include <ko/voip_params.h>
#include <pj/pool.h>
#include <pj/time.h>
#include <pjmedia/participant_media.h>

#include "reports/call_report.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

using enum fs_column;

namespace {

void add_elapsed(const call_report& report, fs_column column, const pj_timestamp& start, const pj_timestamp& end)
{
    if (start.u64 != 0 && end.u64 != 0)
        report.add(column, end.u64 > start.u64 ? pj_elapsed_msec(&start, &end) : 0);
}

// ---- how the call came about ----

void fill_failure(const call_report& report)
{
    const ko_call_outcome& outcome = report.outcome;
    if (outcome.result == kCallResultSetupError || outcome.result == kCallResultPeerSetupError)
        report.add(call_setup_error_type, outcome.setup_error);
    if (outcome.result == kCallResultServerNack)
        report.add(call_server_nack_error_code, outcome.offer_nack_code);
}

void fill_offer(const call_report& report)
{
    const offer_message* offer = report.ctx->signaling.received_offer;
    if (report.ctx->is_caller || !offer)
        return;
    report.add(caller_in_contact, offer->extra.caller_not_in_contacts == 0);
    report.add(call_wakeup_source, offer->extra.call_wakeup_source);
    report.add(call_offer_elapsed_t, static_cast<double>(offer->elapsed_msec));
}

void fill_devices(const call_report& report)
{
    constexpr const char* CLASSES[] = {"NotDefined", "Low", "ModLow", "Mid", "ModHigh", "High"};
    const ko_call_ctx& ctx = *report.ctx;
    if (ctx.state != kCallStateCallActive)
        return;
    report.add(fs_text::call_peer_app_version, ctx.peer.app_version);
    const int32_t device = ctx.identities.device_class;
    if (device > 0 && device < static_cast<int32_t>(std::size(CLASSES)))
        report.add(fs_text::device_class, CLASSES[device]);
}

void fill_signaling(const call_report& report)
{
    const ko_call_signaling& signaling = report.ctx->signaling;
    report.add(call_messages_buffered_count, signaling.replayed_messages);
    report.add(num_out_of_order_critical_group_update, signaling.late_critical_updates);
    report.add(num_critical_group_update_dropped, signaling.dropped_critical_updates);
    report.add(call_offer_fanout_count, signaling.offer_copies);
}

void fill_times(const call_report& report)
{
    const ko_call_times& times = report.times;
    report.add_unless_zero(call_start_func_t, times.start_ms);
    report.add_unless_zero(call_accept_func_t, times.accept_ms);
    report.add_unless_zero(media_stream_setup_t, times.stream_start_ms);
    add_elapsed(report, call_ringing_t, times.call_start, times.first_connect.u64 ? times.first_connect : report.now);
    add_elapsed(report, call_relay_create_t, times.call_start, times.relay_connected);
    if (report.ctx->is_caller)
        add_elapsed(report, call_offer_receipt_delay, times.call_start, times.offer_receipt);
    else
        add_elapsed(report, call_offer_receipt_delay, times.accept_requested, times.accept_receipt);
}

void fill_resources(const call_report& report)
{
    size_t memory = 0;
    pj_pool_factory* const factory = ko_call_engine().pool_factory;
    factory->get_used_capacity(factory, &memory);
    report.add(pool_mem_usage, static_cast<double>(memory));
    report.add_unless_zero(call_test_event, ko_os_take_first_error());
}

// ---- settings ----

void fill_voice_processing(const call_report& report)
{
    enum { OFF = 1, SOFTWARE = 2, BUILT_IN = 3 };
    constexpr int32_t MODES[] = {OFF, SOFTWARE, BUILT_IN, OFF, OFF};  // by the parameter; the last two wait for echo
    const ko_media_params& params = report.ctx->voip_params->media;
    const ko_aec_params& aec = params.aec;
    if (aec.enable >= 0 && aec.enable < static_cast<int32_t>(std::size(MODES)))
        report.add(call_aec_mode, MODES[aec.enable]);
    if (aec.enable == 1) {
        report.add(call_aec_offset, aec.offset);
        report.add(call_aec_tail_length, aec.tail_length);
        if (aec.ec_type == 0) {
            report.add(call_sw_aec_type, 1);
        } else if (aec.ec_type == 5 || aec.ec_type == 8) {
            report.add(call_sw_aec_type, 4);
            report.add(call_sw_aec_mode, aec.aecm_echo_speaker_mode);
        }
    }
    const auto add_mode = [&report](fs_column column, int32_t enable) {
        if (enable >= 0 && enable <= 2)
            report.add(column, enable + 1);
    };
    add_mode(call_agc_mode, params.agc.enable);
    add_mode(call_ns_mode, params.ns.enable);
}

// ---- who was called ----

void fill_group(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    const ko_group_call& group = *ctx.group_call;
    report.add_unless_zero(group_call_caller_participant_count_at_call_start, group.count_at_start);
    if (group.invitee_count > 0)
        report.add(group_call_invite_count_since_call_start, group.invitee_count);
    if (group.refused_invitee_count > 0)
        report.add(group_call_nack_count_since_call_start, group.refused_invitee_count);
    if (!report.is_last)
        return;
    if (ctx.group.is_group_call)
        report.add(group_call_rering_count_since_call_start, group.reinvitation_count);
    if (group.refused_reinvitation_count > 0)
        report.add(group_call_rering_nack_count_since_call_start, group.refused_reinvitation_count);
    if (!ctx.signaling.is_accept_sent)
        return;

    if (!ctx.signaling.is_critical_group_update_received)
        report.add(group_accept_no_critical_group_update, 1);
    else
        add_elapsed(report, group_accept_to_critical_group_update_ms, report.times.accept_requested,
                    report.times.critical_group_update);
    const auto connected = static_cast<int32_t>(call_count_connected_participants(&ctx));
    if (group.connected_limit == 0 || connected >= group.connected_limit)
        report.add(is_call_full, group.connected_limit != 0);
    report.add(num_connected_peers, call_count_connected_peers(&ctx));
    report.add(num_outgoing_ringing_peers, call_count_ringing_peers(&ctx));
    report.add(num_invited_participants, group.participant_count);
}

void fill_removals(const call_report& report)
{
    const ko_call_group_state& group = report.ctx->group;
    if (!report.is_last || !report.ctx->link.token[0])
        return;
    report.add_unless_zero(remove_peer_success_count, group.removed_users);
    report.add_unless_zero(remove_peer_nack_count, group.refused_removals);
}

// ---- how it went ----

void fill_pending_calls(const call_report& report)
{
    const ko_call_pending_counts& pending = report.ctx->pending;
    report.add(call_pending_calls_count, pending.calls);
    report.add(call_pending_calls_terminated_count, pending.terminated);
    report.add(call_pending_calls_rejected_count, pending.rejected);
    report.add(call_pending_calls_accepted_count, pending.accepted);
}

void fill_connection(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    const bool is_accepted = ctx.signaling.is_accept_sent;
    fs_set_field_stat_value(report.row->call_term_reason, report.outcome.end_reason, "call_term_reason");
    if (!report.is_connected) {
        if (is_accepted)
            add_elapsed(report, accepted_but_not_connected_time_spent_ms, report.times.accept_requested, report.now);
        return;
    }
    fill_pending_calls(report);
    uint32_t setup_ms;
    if (ko_call_get_setup_duration_ms(&setup_ms) == PJ_SUCCESS)
        report.add(call_setup_t, setup_ms);
    if (!ctx.is_caller && !ctx.group.joined_alone && (!ctx.group.is_group_call || report.is_last))
        add_elapsed(report, callee_accept_to_connected_t, report.times.accept_requested, report.times.first_connect);
    fs_set_field_stat_value(report.row->call_t, report.active_ms, "call_t");
}

}  // namespace

void fill_media_self_field_stats(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    fill_failure(report);
    fill_offer(report);
    fill_devices(report);
    fill_signaling(report);
    fill_times(report);
    fill_resources(report);
    fill_voice_processing(report);
    const bool has_video =
        ctx.video.is_enabled && (ctx.state != kCallStateCallActive || call_get_self_video_stream(&ctx));
    report.add(video_enabled, has_video);
    report.add(video_enabled_at_call_start, ctx.video.was_enabled_at_start);
    if (ctx.is_from_pending && (!ctx.group.is_group_call || report.is_last))
        report.add(is_pending_call, 1);
    fill_group(report);
    fill_connection(report);
    fill_removals(report);
}

void fill_media_peer_field_stats(const call_report& report)
{
    const ko_call_participant& peer = *report.peer.participant;
    report.add(fs_text::call_peer_platform, platform_name(peer.device.platform));
    report.add(rx_sub_on_screen_dur, peer.subscription.duration.sum);
    if (report.ctx->voip_params->media.enable_rx_subscription)
        report.add(rx_sub_switch_cnt, peer.subscription.toggles);
}

void fill_network_field_stats(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    if (!ctx.media.transport)
        return;
    report.add(call_def_network, report.network.medium);
    report.add(call_transition_count, report.network.changes);
    report.add(call_reconnecting_state_count, ctx.rx.stops);
}

void fill_sound_field_stats(const call_report& report)
{
    const ko_call_ctx& ctx = *report.ctx;
    if (report.self.media->audio_stream && ctx.app_settings.low_data_usage) {
        constexpr int32_t DEFAULT_BITRATE = 16'000;
        const int32_t bitrate = ctx.voip_params->media.rc.low_data_usage_bitrate;
        report.add(low_data_usage_bitrate, bitrate < 1 ? DEFAULT_BITRATE : bitrate);
    }
}

void fill_video_switch_field_stats(const call_report& report)
{
    const ko_call_video_state& video = report.ctx->video;
    report.add_unless_zero(video_upgrade_count, video.upgrades_done);
    report.add_unless_zero(video_downgrade_count, video.downgrades_done);
    report.add_unless_zero(video_upgrade_request_count, video.upgrades_requested);
    report.add_unless_zero(video_upgrade_cancel_count, video.cancels.by_user);
    report.add_unless_zero(video_upgrade_cancel_by_timeout_count, video.cancels.by_timeout);
    report.add_unless_zero(video_upgrade_reject_count, video.rejects.by_user);
    report.add_unless_zero(video_upgrade_reject_by_timeout_count, video.rejects.by_timeout);
}
