/// What each timer of a call does when it is due, and the thread that waits for them.

#include "state/call_timers.h"

#include <utility>

#include <ko/call_events.h>
#include <ko/thread.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/thread.h>
#include <pj/time.h>

#include "signaling/message_makers.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/group_housekeeping.h"
#include "state/message_buffer.h"
#include "state/participant_keys.h"
#include "state/timer_entries.h"

namespace {

// Runs the timers of a call on one worker thread. init_call_timers gives the entries their
// callbacks and starts the thread, which sleeps on a semaphore until the heap's next entry is due
// and then polls the heap. The poll calls on_timer, which takes the engine mutexes, checks that
// the call still goes on, does that timer's work and schedules a repeating one again. Work may
// send events that end the call, so the code looks at the call anew after such a step.
// destroy_call_timer_worker stops the thread first and cancels the entries last.
constexpr char SENDER[] = "ko_call";
constexpr uint32_t PERIOD_MS = 1000;
// Caps the wait so that the product in milliseconds fits 32 bits: 3600 s give 3,600,000 ms.
constexpr int32_t LONGEST_WAIT_SEC = 3600;

// ---- the work of each timer, under the API and the stream mutex ----

uint32_t speaker_status_interval_ms(const ko_call_ctx* ctx)
{
    // A setting below 1 falls back to 1000 ms. Passing 0 on would make period_of say that the
    // timer runs once, and the speaker status would stop after its first tick.
    const int32_t interval = ctx->app_settings.speaker_status_interval_ms;
    return interval < 1 ? PERIOD_MS : static_cast<uint32_t>(interval);
}

/// An answered call whose media don't come through, or whose other side is gone: that is told as in an active call.
void check_answered_call(ko_call_ctx* ctx)
{
    constexpr uint32_t LONGEST_CONNECTING_MS = 30'000;
    // Each side counts from its own end of the accept: the caller from receiving it, the other
    // side from sending it. With a tick each second, 29,999 ms are still fine and the first tick
    // at 30,000 ms or later sends the event.
    const pj_timestamp& answered = ctx->is_caller ? ctx->times.accept_received : ctx->times.accept_sent;
    if ((ctx->state != kCallStateAcceptSent && ctx->state != kCallStateAcceptReceived) ||
        !ko_stopwatch_is_running(answered))
        return;
    const pj_timestamp now = pj_now();
    if (pj_elapsed_msec(&answered, &now) >= LONGEST_CONNECTING_MS)
        ko_call_send_event<KO_EVENT_RX_TIMEOUT>(ctx);
}

// The state is read after the checks, not before, because check_answered_call may send an event
// and the call may have changed by then.
void on_periodic(ko_call_ctx* ctx)
{
    check_answered_call(ctx);
    call_check_unanswered_offers_if_group(ctx);
    call_check_for_unanswered_mute_requests(ctx);
    call_expire_second_mute_deadline(ctx);
    if (ctx->state == kCallStateCallActive)
        ko_call_engine().take_early_video_request(ctx);
}

// Takes the participants in list order, not by loudness, so when more speak than the event can
// hold, the later ones are left out. The event goes out on each tick while someone speaks, even if
// nothing changed, since the levels are part of it.
void on_speaker_status(ko_call_ctx* ctx)
{
    ko_speaker_status_event speakers;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        const int32_t level = participant_get_audio_level(participant, ctx->app_settings.speaker_level_threshold);
        if (level == 0 || speakers.count == KO_MAX_SHOWN_PARTICIPANTS)
            continue;
        // The user must be stored before the level, because the next line moves the count on.
        speakers.speakers[speakers.count] = participant->user_jid;
        speakers.levels[speakers.count++] = level;
    }
    // The exchange below stands left of the ||, so the flag is stored on each tick. Speaking, then
    // silent: the old true sends one last event with count 0. Silent twice: nothing is sent.
    const bool has_speakers = speakers.count > 0;
    // The last one fell silent: that is told too.
    if (std::exchange(ctx->group_call->has_speakers, has_speakers) || has_speakers)
        ko_call_send_event<KO_EVENT_SPEAKER_STATUS_CHANGED>(ctx, &speakers);
}

// Runs once for each time it is scheduled, as period_of gives 0 for it. A delay of 0 counts as
// switched off, like the flag itself.
void on_group_call_buffer(ko_call_ctx* ctx)
{
    const ko_app_settings& settings = ctx->app_settings;
    if (!settings.enable_group_call_buffer || settings.group_call_buffer_process_delay == 0)
        return;
    if (settings.is_group_call_buffer_handled_by_app)
        ko_call_send_event<KO_EVENT_HANDLE_GROUP_CALL_BUFFER>(ctx);
    else
        group_message_buffer_on_timer(ko_call_engine().message_buffer, ctx, ko_call_engine().message_handler);
}

// Only a group call whose caller still waits for a first answer is told. This sends the event and
// doesn't change the state itself.
void on_caller_lonely(ko_call_ctx* ctx)
{
    if (!ctx->group.is_lonely_state_enabled || !call_is_group(ctx) ||
        (ctx->state != kCallStateCalling && ctx->state != kCallStatePreacceptReceived))
        return;
    PJ_LOG(3, SENDER, "caller_lonely_state_timer_callback lonely state timeout, ends call");
    // 0 says that no waiting time is left, the same value that on_connected_lonely sends at its
    // last mark.
    const int32_t remaining_ms = 0;
    ko_call_send_event<KO_EVENT_LONELY_STATE_TIMEOUT>(ctx, &remaining_ms);
}

// Without a group on the server nothing is sent, and period_of then gives 0, so the heartbeat also
// stops repeating until it is scheduled anew.
void on_heartbeat(ko_call_ctx* ctx)
{
    if (ctx->group.is_created_on_server)
        make_and_send_heartbeat(ctx);
    else
        PJ_LOG(4, SENDER, "heartbeat_callback exit, no active group call");
}

void on_lobby(ko_call_ctx* ctx)
{
    // A link call counts as in the lobby only while its query is sent or acknowledged; in other
    // link states the timeout is ignored.
    const bool is_waiting_for_link = ctx->state == kCallStateLink && (ctx->link.state == kCallLinkStateQuerySent ||
                                                                      ctx->link.state == kCallLinkStateQueryAcked);
    if (ctx->state != kCallStateRejoining && ctx->state != kCallStatePreCalling && !is_waiting_for_link) {
        PJ_LOG(4, SENDER, "lobby_timer_callback exit, not in lobby, call_state: %s", call_state_name(ctx->state));
        return;
    }
    {
        // The reason is stored before the event, so that whoever handles it can already read it.
        // The inner scope frees the call-info mutex before the event goes out.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.lobby_exit = kLobbyExitTimeout;
    }
    ko_call_send_event<KO_EVENT_LOBBY_TIMEOUT>(ctx);
}

/// Calls that others can still come to wait for them, and the user is told how long.
void on_connected_lonely(ko_call_ctx* ctx)
{
    if (ctx->state != kCallStateConnectedLonely ||
        (ctx->link.token[0] == '\0' && ctx->identities.scheduled_call_id[0] == '\0'))
        return;
    // The intervals are marks counted from one start, not gaps. With marks of 10,000, 30,000 and
    // 60,000 ms, the first run tells 50,000 ms remaining and waits 20,000 more, the second tells
    // 30,000 and waits 30,000, and the third tells 0 and stops.
    const auto& intervals = ctx->voip_params->connected_lonely_state_timer_intervals_ms;
    size_t& index = ctx->timers.lonely_interval_index;
    const auto remaining_ms = static_cast<int32_t>(intervals[std::size(intervals) - 1] - intervals[index]);
    // Must be made before the event, whose handler may end the call; afterwards it tells whether
    // the call in ctx is still the same one.
    const ko_call_watch call(ctx);
    ko_call_send_event<KO_EVENT_LONELY_STATE_TIMEOUT>(ctx, &remaining_ms);
    // The test of the index keeps the step below from reading past the last mark.
    if (remaining_ms == 0 || call.is_over() || index + 1 == std::size(intervals))
        return;

    index++;
    // The marks must not descend, as this difference is unsigned and would wrap round to a very
    // long delay.
    const uint32_t delay = intervals[index] - intervals[index - 1];
    PJ_LOG(4, SENDER, "connected_lonely_state_timer_callback: next interval is %u ms, rescheduling timer in %u ms",
           intervals[index], delay);
    // The gap differs from step to step, so the timer schedules itself here. period_of gives 0 for
    // it, and on_timer leaves the entry alone afterwards.
    const pj_status_t status = reschedule_call_timer_entry(ctx, &ctx->timers.connected_lonely, delay);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER,
               "connected_lonely_state_timer_callback: cannot reschedule connected_lonely_state_timer_entry: %d",
               status);
}

void on_srtp_delay(ko_call_ctx* ctx)
{
    if (ctx->group.is_created_on_server)
        call_apply_delayed_self_srtp_tx_update(ctx);
}

/// 0: the timer runs once.
uint32_t period_of(const ko_call_ctx* ctx, ko_call_timer_id id)
{
    switch (id) {
        case kCallTimerPeriodic:
            return PERIOD_MS;
        case kCallTimerSpeakerStatus:
            return speaker_status_interval_ms(ctx);
        case kCallTimerHeartbeat:
            // Asked after the work is done, so a group that came or went during the heartbeat
            // already counts. An interval of 30 s gives 30,000 ms.
            return ctx->group.is_created_on_server
                       ? static_cast<uint32_t>(ctx->app_settings.heartbeat_interval_sec) * 1000
                       : 0;
        default:
            return 0;
    }
}

// ---- the callback of all timers ----

const char* callback_name(ko_call_timer_id id)
{
    switch (id) {
        case kCallTimerPeriodic:
            return "periodic_call_timer_callback";
        case kCallTimerSpeakerStatus:
            return "update_speaker_status_callback";
        case kCallTimerGroupCallBuffer:
            return "group_call_timer_callback";
        case kCallTimerCallerLonely:
            return "caller_lonely_state_timer_callback";
        case kCallTimerHeartbeat:
            return "heartbeat_callback";
        case kCallTimerLobby:
            return "lobby_timer_callback";
        case kCallTimerConnectedLonely:
            return "connected_lonely_state_timer_callback";
        case kCallTimerSrtpDelay:
            return "update_srtp_delay_timer_callback";
    }
    return "";
}

/// Looks at the entry only once it has the mutexes: the thread of a call that ended itself may find a timer of the next
/// one.
template <ko_call_timer_id id, void (*work)(ko_call_ctx*)>
void on_timer(pj_timer_heap_t*, pj_timer_entry* entry)
{
    ko_call_ctx* ctx = ko_call_engine().ctx;
    const ko_engine_mutexes_guard lock;
    if (pj_timer_entry_running(entry))
        return;  // scheduled anew while this thread waited for the mutexes
    // False also for a call whose end has begun. Only the periodic timer survives this branch, and
    // only while the call has a worker to poll it; other timers are dropped.
    if (!is_call_ongoing(ctx)) {
        PJ_LOG(4, SENDER, "%s exit, call is not active", callback_name(id));
        // A set-up may take longer than the period.
        if (id == kCallTimerPeriodic && !ctx->is_ending && ctx->timers.worker)
            schedule_call_timer_entry(ctx, entry, PERIOD_MS);
        return;
    }

    // The two frequent timers would flood the log.
    constexpr bool IS_LOGGED = id != kCallTimerPeriodic && id != kCallTimerSpeakerStatus;
    if (IS_LOGGED)
        PJ_LOG(4, SENDER, "%s enter", callback_name(id));
    // Serves as the mark of this call. The record is freed only after this thread has left its
    // callback, so a worker of a later call can't have the same address in the comparison below.
    const ko_call_timer_worker* worker = ctx->timers.worker;
    work(ctx);
    if (IS_LOGGED)
        PJ_LOG(4, SENDER, "%s end", callback_name(id));
    // The work may have ended the call, and another one may have begun.
    if (ctx->timers.worker != worker || !is_call_ongoing(ctx))
        return;
    // A period of 0 ends here and leaves the entry as the work left it.
    if (const uint32_t period = period_of(ctx, id))
        schedule_call_timer_entry(ctx, entry, period);
}

void cancel_all_timers(ko_call_timers& timers)
{
    for (pj_timer_entry* entry :
         {&timers.periodic, &timers.speaker_status, &timers.group_call_buffer, &timers.caller_lonely, &timers.heartbeat,
          &timers.lobby, &timers.connected_lonely, &timers.srtp_delay})
        pj_timer_heap_cancel(ko_call_engine().call_timer_heap, entry);
}

template <ko_call_timer_id id, void (*work)(ko_call_ctx*)>
void init_timer(pj_timer_entry* entry)
{
    // No user data is needed: the template makes a separate callback for each timer, with its id
    // and work built in.
    pj_timer_entry_init(entry, id, nullptr, on_timer<id, work>);
}

// The application's settings must be in the context before this runs, as they decide here which
// optional timers get a callback.
void init_timers(ko_call_ctx* ctx)
{
    ko_call_timers& timers = ctx->timers;
    init_timer<kCallTimerPeriodic, on_periodic>(&timers.periodic);
    init_timer<kCallTimerSpeakerStatus, on_speaker_status>(&timers.speaker_status);
    init_timer<kCallTimerCallerLonely, on_caller_lonely>(&timers.caller_lonely);
    init_timer<kCallTimerConnectedLonely, on_connected_lonely>(&timers.connected_lonely);
    init_timer<kCallTimerSrtpDelay, on_srtp_delay>(&timers.srtp_delay);
    // Those without a callback can't be scheduled.
    if (ctx->app_settings.enable_group_call_buffer)
        init_timer<kCallTimerGroupCallBuffer, on_group_call_buffer>(&timers.group_call_buffer);
    // Because the interval is above 0 here, the heartbeat's period can't come out as 0 while the
    // group exists on the server.
    if (ctx->app_settings.heartbeat_interval_sec > 0)
        init_timer<kCallTimerHeartbeat, on_heartbeat>(&timers.heartbeat);
    if (ctx->app_settings.lobby_timeout_min > 0)
        init_timer<kCallTimerLobby, on_lobby>(&timers.lobby);
}

// ---- the thread ----

void release_worker(ko_call_timer_worker* worker)
{
    // The pool goes last, since the worker record itself and its semaphore were made in it.
    ko_sem_destroy(worker->wake);
    pj_thread_destroy(worker->thread);
    pj_pool_release(worker->pool);
}

int32_t run_worker(void* argument)
{
    auto* worker = static_cast<ko_call_timer_worker*>(argument);
    PJ_LOG(4, SENDER, "call_timer_worker_thread enter");
    uint32_t wait_ms = PERIOD_MS;
    while (true) {
        // A post of the semaphore ends the wait early; otherwise stopping could take as long as
        // the longest wait.
        ko_sem_timed_wait(worker->wake, wait_ms);
        if (worker->is_stopped)
            break;
        pj_time_val next;
        pj_timer_heap_poll(ko_call_engine().call_timer_heap, &next);
        // A callback run by the poll may have ended the call on this very thread. Without this
        // second look the thread would go back to sleep with nobody left to wake it.
        if (worker->is_stopped)
            break;
        // A next entry due in 1 s and 250 ms gives 1250. Anything from an hour on, as PJLIB
        // reports for an empty heap, becomes one hour.
        wait_ms = next.sec < LONGEST_WAIT_SEC ? static_cast<uint32_t>(next.sec * 1000 + next.msec)
                                              : static_cast<uint32_t>(LONGEST_WAIT_SEC) * 1000;
    }
    PJ_LOG(4, SENDER, "call_timer_worker_thread exit");
    // Set only when this thread itself ended the call. Otherwise the thread that joins this one
    // frees the record.
    if (worker->releases_itself)
        release_worker(worker);
    return 0;
}

pj_status_t start_worker(ko_call_ctx* ctx)
{
    pj_pool_t* pool = pj_pool_create(ko_call_engine().pool_factory, "call_timer_worker", 1000, 1000);
    if (!pool)
        return PJ_ENOMEM;
    auto* worker = pj_pool_new<ko_call_timer_worker>(pool);
    // Starts at 0, so the first wait really waits, and holds 1 at most, so several posts before
    // the thread wakes count as one.
    pj_status_t status = worker ? ko_sem_create(pool, 0, 1, &worker->wake) : PJ_ENOMEM;
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_sem_create error %d", status);
        pj_pool_release(pool);
        return status;
    }
    worker->pool = pool;
    status = pj_thread_create(pool, "call_timer_worker_thread", run_worker, worker, 0, 0, &worker->thread);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "start_call_timer_worker_thread pj_thread_create error: %d", status);
        ko_sem_destroy(worker->wake);
        pj_pool_release(pool);
        return status;
    }
    // Stored only once the thread runs. On each failure above, what was made is freed and the
    // context isn't touched.
    ctx->timers.worker = worker;
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t init_call_timers(ko_call_ctx* ctx)
{
    init_timers(ctx);
    return start_worker(ctx);
}

void destroy_call_timer_worker(ko_call_ctx* ctx)
{
    // The null is in place before the thread is stopped: on_timer sees by it that its call is
    // gone, and a second call of this method finds no worker and only cancels.
    if (ko_call_timer_worker* worker = std::exchange(ctx->timers.worker, nullptr)) {
        // A thread can't join itself. When a callback ends the call, the flags make run_worker
        // leave after the poll and free the record.
        if (worker->thread == pj_thread_this()) {
            worker->releases_itself = true;
            worker->is_stopped = true;
        } else {
            worker->is_stopped = true;
            ko_sem_post(worker->wake);
            {
                // Joining with the mutexes held would never return if on_timer is waiting for
                // them. The scope ends before the release, so the caller has its mutexes back at
                // the same depth.
                const ko_engine_mutexes_release released;
                pj_thread_join(worker->thread);
            }
            release_worker(worker);
        }
    }
    // Comes after the join, so that entries which a last callback scheduled are caught as well.
    cancel_all_timers(ctx->timers);
}
