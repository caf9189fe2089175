/// Tears a call down, step by step.

#include "signaling/call_end.h"

#include <new>
#include <utility>

#include <ko/call_api.h>
#include <ko/call_events.h>
#include <ko/field_stats_manager.h>
#include <ko/voip_params.h>
#include <pj/heap.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/thread.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/history_hints.h>
#include <pjmedia/media_pipeline.h>
#include <pjmedia/media_workers.h>
#include <pjmedia/sound_device.h>
#include <pjmedia/ts_logger.h>

#include "reports/call_reports.h"
#include "signaling/reject_maker.h"
#include "state/call_log.h"
#include "state/call_state.h"
#include "state/call_terms.h"
#include "state/call_timers.h"
#include "state/call_times.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/message_buffer.h"
#include "state/own_side.h"
#include "state/participant_life.h"
#include "state/pending_call.h"

namespace {

constexpr char SENDER[] = "ko_call_signaling";
constexpr uint32_t LONGEST_LOG_WAIT_MS = 1000;

/// From here on nobody else uses the call: whoever takes a mutex sees that it ends. False when it ends already, or when
/// there is none.
bool begin_end(ko_call_ctx* ctx)
{
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    if (ctx->is_ending || !ctx->pool)
        return false;
    ctx->is_ending = true;
    return true;
}

/// Some threads gave the mutexes up in the middle of their work, which goes on with this call.
void wait_for_interrupted_threads()
{
    while (ko_call_engine().interrupted_threads > 0) {
        const ko_engine_mutexes_release released;
        pj_thread_sleep(1);
    }
}

/// Neither the workers nor a thread that waits for its media may hold the end up.
void release_media_threads(ko_call_ctx* ctx)
{
    if (ctx->app_settings.option_bits & KO_APP_READY_AT_END)
        release_early_pictures(&ctx->context);
    if (!ctx->voip_params->enable_stop_endpt_polling_for_graceful_exit)
        return;
    const ko_engine_mutexes_release released;
    stop_media_workers();
    PJ_LOG(4, SENDER, "endpoint polling thread stopped");
}

// ---- what stays of the call ----

void keep_media_history(ko_call_ctx* ctx)
{
    const ended_call call = {
        .participants = describe_participants(ctx),
        .began_with_video = ctx->video.was_enabled_at_start,
        .has_switched = ctx->video.upgrades_done > 0 || ctx->video.downgrades_done > 0,
        .duration_ms = get_call_duration_ms(ctx),
    };
    save_call_history(&ctx->context, call);
    message_buffer_record_terminate(ko_call_engine().message_buffer, call_is_group(ctx), ctx->identities.call_id);

    if (is_call_connected_state(ctx->state))
        PJ_LOG(3, SENDER, "Call duration: %.3f secs", get_call_duration_ms(ctx) / 1000.0);
}

void fill_call_log(ko_call_ctx* ctx, ko_call_log_info* log)
{
    const call_network_view network = get_call_network(ctx->media);
    log->tx_bytes = network.sent_bytes;
    log->rx_bytes = network.received_bytes;
    log->group_call_log_count = call_get_group_call_logs(ctx, log->group_call_logs, KO_MAX_GROUP_CALL_LOGS);
    log->initial_group_transaction_id = ctx->group_call ? ctx->group_call->offer_transaction_id : -1;

    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    log->caller_status = ctx->is_caller ? 0 : 1;
    log->video_enabled = call_has_video(ctx);
    if (is_call_connected_state(ctx->state))
        log->call_duration = get_call_duration_ms(ctx);
    log->result = call_log_result_from_call_result(ctx->outcome.result);
    if (const ko_jid* peer = ctx->identities.initial_peer_user)
        pj_strncpy_status(log->initial_peer_raw_jid, sizeof log->initial_peer_raw_jid, peer->raw_text.ptr);
    PJ_LOG(4, SENDER,
           "fill_call_log_event_for_ending_call call side %s, kom result type: %s, call log result type: %s, "
           "group_call_log_count: %d ",
           call_side_name(ctx), call_result_name(ctx->outcome.result), call_log_result_name(log->result),
           log->group_call_log_count);
}

/// At every end, whether somebody is told or not: the log listens to media events, and lies in the call's pool.
void finish_time_series(ko_call_ctx* ctx, ko_call_ending_event* event)
{
    ko_ts_logger* const logger = ctx->media.ts_logger;
    if (!logger)
        return;
    // Its files are written by the thread of media events, whose other work wants the engine's mutexes.
    const ko_engine_mutexes_release released;
    ko_ts_logger_finish(logger, LONGEST_LOG_WAIT_MS, event->ts_log_directory, sizeof event->ts_log_directory);
}

void tell_that_call_is_ending(ko_call_ctx* ctx, ko_call_ending_event* event)
{
    fill_call_log(ctx, &event->log);
    ko_call_send_event<KO_EVENT_CALL_IS_ENDING>(ctx, event);
}

void end_call_joinable_stats_and_pip(ko_call_ctx* ctx)
{
    if (!ctx->is_caller && call_is_group(ctx) && !is_call_connected_state(ctx->state))
        prepare_ko_joinable_call_fieldstats(ctx, kJoinableReportEnd);

    // The application goes on showing a call that was only looked at.
    const bool is_query = ctx->state == kCallStateLink &&
                          (ctx->link.state == kCallLinkStateQuerySent || ctx->link.state == kCallLinkStateQueryAcked);
    const offer_message* offer = ctx->signaling.received_offer;
    if ((is_query || ctx->state == kCallStateRejoining) && !(offer && offer->group_info.link_token[0]))
        return;
    set_pip_mode(ctx, false);
}

void log_end(const ko_call_ctx* ctx)
{
    const std::string_view peer = ko_jid_get_redacted(ctx->identities.initial_peer_user);
    PJ_LOG(3, SENDER,
           "Call end, duration: %u, video call: %d, call side: %s, call_id: %s, peer_jid: %.*s, test bucket: %s, "
           "call result: %d, call setup error type: %d",
           get_call_duration_ms(ctx), ctx->video.is_enabled, call_side_name(ctx), ctx->identities.call_id,
           static_cast<int>(peer.size()), peer.data(), ctx->test_bucket, ctx->outcome.result, ctx->outcome.setup_error);
}

// ---- taking it apart ----

void say_goodbye(ko_call_ctx* ctx)
{
    if (ctx->outcome.ended_by_me != 0)
        send_rtcp_byes(&ctx->context,
                       ctx->outcome.result == kCallResultSetupError || ctx->outcome.setup_error != KO_SETUP_ERROR_NONE);
}

/// Their records stay readable: the last change of state tells about them.
void destroy_participants(ko_call_ctx* ctx)
{
    for (ko_call_participant* participant : ko_participants(ctx->group_call))
        ko_call_group_destroy_participant(ctx, participant, true);
}

/// The last step, in one go under the mutexes: afterwards a new call may begin.
void renew_context(ko_call_ctx* ctx)
{
    field_stats_manager_destroy(&ctx->field_stats);
    if (offer_message* offer = ctx->signaling.received_offer)
        pj_wipe(offer, sizeof *offer);

    PJ_LOG(4, SENDER, "Releasing memory pool");
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    pj_pool_t* pool = ctx->pool;
    pj_wipe(&ctx->key, sizeof ctx->key);
    pj_wipe(&ctx->relays, sizeof ctx->relays);
    renew_call_ctx(ctx);
    pj_pool_release(pool);
}

}  // namespace

void end_call_no_msg(ko_call_ctx* ctx, ko_end_action action)
{
    ko_system_context_stream_mutex_is_held();
    if (!begin_end(ctx))
        return;
    PJ_LOG(4, SENDER, "end_call_no_msg start");
    wait_for_interrupted_threads();
    {
        release_media_threads(ctx);
        const media_workers_pause pause(&ctx->context);

        keep_media_history(ctx);
        if (action != kEndForOtherCall) {
            prepare_ko_call_fieldstats(ctx, kReportCallEnd);
            end_call_joinable_stats_and_pip(ctx);
        }
        ko_call_ending_event event;
        finish_time_series(ctx, &event);
        if (action == kEndCall && ctx->state != kCallStateNone)
            tell_that_call_is_ending(ctx, &event);
        log_end(ctx);

        close_sound(&ctx->context);
        say_goodbye(ctx);
        destroy_participants(ctx);
        end_call_transports(&ctx->context);
    }
    destroy_call_timer_worker(ctx);

    // Nothing gives the mutexes up from here on: who is told that the call is over can begin the next one.
    change_call_link_state_and_notify(ctx, kCallLinkStateNone);
    if (action != kEndForOtherCall)
        change_call_state(ctx, kCallStateNone);
    renew_context(ctx);
    slow_media_workers();
    if (action != kEndForOtherCall)
        pj_heap_trim();  // each thread of the call had a part of the heap for itself
    PJ_LOG(4, SENDER, "end_call_no_msg end");
}

pj_status_t end_current_call(ko_call_ctx* ctx)
{
    if (!ctx)
        return pj_invalid_arg();
    if (ctx->is_ending)
        return PJ_SUCCESS;
    if (ctx->media.ts_logger)
        end_ts_log(&ctx->context);
    const bool is_before_calling = ctx->state == kCallStateLink || ctx->state == kCallStatePreCalling;
    end_call_no_msg(ctx, is_before_calling ? kEndBeforeCalling : kEndCall);
    // This call is over, whatever becomes of the one that waited.
    maybe_process_pending_call_messages(ctx);
    return PJ_SUCCESS;
}

void reject_and_end_current_call(ko_call_ctx* ctx, const char* reason)
{
    make_and_send_reject_msg(ctx, reason, reject_target_of_current_call(ctx));
    end_current_call(ctx);
}
