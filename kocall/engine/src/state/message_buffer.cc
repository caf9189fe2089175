/// Holds messages back that came early, and drops those that came late.

#include "state/message_buffer.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <string_view>
#include <unordered_map>

#include <ko/engine.h>
#include <ko/stopwatch.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjlib-util/wipe.h>

#include "records/message_records.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/pending_call.h"
#include "state/timer_entries.h"

namespace {

constexpr char SENDER[] = "ko_call";

constexpr uint32_t MESSAGE_LIFETIME_MS = 600'000;
/// Far more than the calls of an ordinary user have waiting. Each may take some 200 KB.
constexpr size_t MOST_MESSAGES = 100;

// ---- calls that were heard of ----

constexpr int32_t NO_TRANSACTION = -1;

struct call_entry {
    char call_id[KO_CALL_ID_SIZE] = {};  ///< empty: free
    int32_t transaction_id = NO_TRANSACTION;
};

/// The last 30 calls, with the newest group information of each.
class call_table {
public:
    call_entry* find(const char* call_id)
    {
        auto* found = std::ranges::find(calls_, std::string_view(call_id), &call_entry::call_id);
        return *call_id && found != std::end(calls_) ? found : nullptr;
    }
    /// `current`, the id of the call that there is, never makes room for another one.
    void record(const char* call_id, int32_t transaction_id, const char* current = "")
    {
        if (call_entry* known = find(call_id)) {
            known->transaction_id = std::max(known->transaction_id, transaction_id);
            return;
        }
        if (find(current) == &calls_[next_])
            next_ = (next_ + 1) % std::size(calls_);
        pj_strncpy_status(calls_[next_].call_id, KO_CALL_ID_SIZE, call_id);
        calls_[next_].transaction_id = transaction_id;
        next_ = (next_ + 1) % std::size(calls_);
    }
    void forget(const char* call_id)
    {
        if (call_entry* known = find(call_id))
            *known = {};
    }

private:
    call_entry calls_[30];
    size_t next_ = 0;
};

// ---- messages that are held back ----

/// A copy with a pool of its own, which goes when the message does. It may hold keys.
class held_message {
public:
    held_message(pj_pool_factory* factory, const call_message_header* message, size_t length)
        : pool_(pj_pool_create(factory, "message_buffer", length + 1000, 1000)), length_(length)
    {
        if (pool_)
            message_ = call_info_clone(pool_, message, length);
        since_ = pj_now();
    }
    held_message(held_message&& other) noexcept
        : pool_(std::exchange(other.pool_, nullptr)),
          message_(std::exchange(other.message_, nullptr)),
          length_(other.length_),
          since_(other.since_)
    {
    }
    held_message& operator=(held_message&& other) noexcept
    {
        std::swap(pool_, other.pool_);
        std::swap(message_, other.message_);
        std::swap(length_, other.length_);
        std::swap(since_, other.since_);
        return *this;
    }
    ~held_message()
    {
        if (message_)
            pj_wipe(message_, length_);
        pj_pool_safe_release(&pool_);
    }

    const call_message_header* get() const { return message_; }
    size_t length() const { return length_; }
    bool is_expired() const { return ko_stopwatch_elapsed_ms(since_) > MESSAGE_LIFETIME_MS; }

private:
    pj_pool_t* pool_ = nullptr;
    call_message_header* message_ = nullptr;  ///< none when memory was short
    size_t length_ = 0;
    ko_stopwatch since_;
};
using message_list = std::deque<held_message>;

// ---- what the messages say ----

/// Of the group information that a message belongs to.
int32_t transaction_id_of(const call_message_header* message)
{
    if (message->type == kCallMessageTerminate)
        return static_cast<const terminate_message*>(message)->transaction_id;
    const call_group_info* group = message_group_info(message);
    return group && group->participant_count > 0 ? group->transaction_id : NO_TRANSACTION;
}

const group_update_message* as_group_update(const held_message& held)
{
    return held.get()->type == kCallMessageGroupUpdate ? static_cast<const group_update_message*>(held.get()) : nullptr;
}

int32_t group_transaction_id(const group_update_message& update)
{
    return update.group_info.transaction_id;
}
int32_t relay_transaction_id(const group_update_message& update)
{
    return update.relay_info.transaction_id;
}

/// The update whose number is the highest; none when all are below 0.
const held_message* find_latest(const message_list& messages, int32_t (*number)(const group_update_message&))
{
    const held_message* latest = nullptr;
    int32_t highest = NO_TRANSACTION;
    for (const held_message& held : messages) {
        const group_update_message* update = as_group_update(held);
        if (update && number(*update) > highest) {
            highest = number(*update);
            latest = &held;
        }
    }
    return latest;
}

/// For the message kinds that begin a call, or tell that it has begun.
bool begins_call(const call_message_header* message)
{
    return message->type == kCallMessageOffer || message->type == kCallMessageOfferAck ||
           message->type == kCallMessageLinkJoinAck;
}

bool is_joinable_terminate(const call_message_header* message)
{
    return static_cast<const terminate_message*>(message)->is_joinable;
}

uint32_t delay_from_code(int32_t code)
{
    return code >= 1 && code <= 7 ? static_cast<uint32_t>(code) * 100 : 500;
}

}  // namespace

struct ko_message_buffer {
    pj_pool_factory* factory = nullptr;

    // As the application chose last.

    bool has_settings = false;
    bool for_callee = false;
    bool for_caller = false;
    bool for_groups = false;
    uint32_t group_delay_ms = 0;
    uint32_t group_threshold = 0;  ///< participants

    call_table ended;       ///< here, or as the service says
    call_table called_off;  ///< before anything else was heard of them; anybody can make up such a call
    call_table known;       ///< their offer, or an acknowledgement, has come
    call_table settled;     ///< the user knows how they went
    call_table left;        ///< groups that this user left or refused, with the invitation that he had then
    message_list waiting;

    // Messages of a large group call are gathered for a while.

    message_list group;
    ko_stopwatch group_window;  ///< running since the last flush; it is over after `group_delay_ms`
};

namespace {

void load_settings(ko_message_buffer* buffer, const char* call_id)
{
    if (!buffer->has_settings)
        PJ_LOG(3, SENDER, "Application settings not loaded");
    buffer->has_settings = true;
    const ko_call_callbacks& callbacks = ko_call_engine().callbacks;
    if (!callbacks.app_settings) {
        buffer->for_callee = false;
        return;
    }
    ko_app_settings settings;
    if (callbacks.app_settings(&settings, call_id, callbacks.app_settings_user_data) != PJ_SUCCESS)
        return;
    buffer->for_callee = settings.enable_callee_message_buffer;
    buffer->for_caller = settings.enable_caller_message_buffer;
    buffer->for_groups = settings.enable_group_call_buffer;
    buffer->group_delay_ms = delay_from_code(settings.group_call_buffer_process_delay);
    const int32_t threshold = settings.group_call_buffer_participants_threshold;
    buffer->group_threshold = threshold > 0 ? static_cast<uint32_t>(threshold) : 9;
    PJ_LOG(3, SENDER,
           "Application settings loaded enable_callee_message_buffer is %d, enable_caller_message_buffer is %d, "
           "enable_group_call_buffer is %d, group_call_buffer_process_delay is %u, "
           "group_call_buffer_participants_threshold %u",
           buffer->for_callee, buffer->for_caller, buffer->for_groups, buffer->group_delay_ms, buffer->group_threshold);
}

/// Anybody can send messages of calls that he makes up, or whose id he knows: whoever has sent the most makes room. Of
/// the present call few know the id, so its messages stay the longest, however many senders there are.
void make_room(message_list* list, std::string_view present_call)
{
    std::unordered_map<std::string_view, uint32_t> counts;
    const auto count_of = [&](const held_message& held) -> uint32_t& { return counts[held.get()->target_jid_text]; };
    for (const held_message& held : *list)
        count_of(held)++;
    list->erase(std::ranges::max_element(*list, {}, [&](const held_message& held) {
        return std::pair(held.get()->call_id != present_call, count_of(held));
    }));
}

void hold(ko_message_buffer* buffer, const ko_call_ctx* ctx, message_list* list, const call_message_header* message,
          size_t length)
{
    std::erase_if(*list, [](const held_message& held) { return held.is_expired(); });
    if (list->size() == MOST_MESSAGES)
        make_room(list, ctx->identities.call_id);
    held_message held(buffer->factory, message, length);
    if (held.get())
        list->push_back(std::move(held));
}

// ---- group calls ----

/// 0 when the window is over, or was never opened.
uint32_t group_window_left_ms(const ko_message_buffer* buffer)
{
    if (!ko_stopwatch_is_running(buffer->group_window))
        return 0;
    const uint32_t elapsed = ko_stopwatch_elapsed_ms(buffer->group_window);
    return elapsed < buffer->group_delay_ms ? buffer->group_delay_ms - elapsed : 0;
}

bool open_group_window(ko_message_buffer* buffer, ko_call_ctx* ctx)
{
    if (schedule_group_call_timer(ctx, buffer->group_delay_ms) != PJ_SUCCESS)
        return false;
    buffer->group_window = pj_now();
    return true;
}

/// True when the message waits for the end of the window.
bool hold_for_group(ko_message_buffer* buffer, ko_call_ctx* ctx, const call_message_header* message, size_t length)
{
    const bool is_gathering = group_window_left_ms(buffer) > 0 || !buffer->group.empty();
    if (is_gathering && buffer->group.size() < MOST_MESSAGES) {
        PJ_LOG(3, SENDER, "group_message_buffer: buffering message, type=%s", call_message_type_name(message->type));
        hold(buffer, ctx, &buffer->group, message, length);
        return true;
    }
    if (!ko_stopwatch_is_running(buffer->group_window) && message->type == kCallMessageGroupUpdate &&
        call_count_connected_participants(ctx) >= buffer->group_threshold && open_group_window(buffer, ctx))
        PJ_LOG(3, SENDER, "group_message_buffer: scheduling new buffer flush");
    return false;
}

bool gathers_group_messages(const ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_message_header* message)
{
    return buffer->for_groups && is_call_ongoing(ctx) && call_is_group(ctx) &&
           (ctx->state == kCallStateCalling || is_call_connected_state(ctx->state)) &&
           std::string_view(message->call_id) == ctx->identities.call_id;
}

// ---- early and late messages ----

void record_terminate(call_table* ended, const call_message_header* terminate)
{
    if (!is_call_id_text(terminate->target_jid_text)) {
        PJ_LOG(3, SENDER, "Recording 1-1 terminate");
        ended->record(terminate->call_id, NO_TRANSACTION);
    } else if (!is_joinable_terminate(terminate)) {
        const int32_t transaction_id = transaction_id_of(terminate);
        PJ_LOG(3, SENDER, "Recording non-joinable group terminate transaction-id: %d", transaction_id);
        ended->record(terminate->call_id, transaction_id);
    } else {
        PJ_LOG(3, SENDER, "Ignoring joinable terminate for group calls %s", terminate->call_id);
    }
}

/// It has overtaken the offer that it takes back.
void keep_early_terminate(ko_message_buffer* buffer, call_table* ended, const call_message_header* message)
{
    record_terminate(ended, message);
    if (is_answered_elsewhere(*static_cast<const terminate_message*>(message)))
        message_buffer_settle_call(buffer, message->call_id);
}

/// A message of a call that has ended. Only a newer invitation brings it back, also to a call of two that has become a
/// group since.
message_buffer_verdict judge_after_end(ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_entry& end,
                                       const call_message_header* message)
{
    const bool is_offer = message->type == kCallMessageOffer;
    if (!is_offer && message->type != kCallMessageLinkJoinAck) {
        PJ_LOG(3, SENDER, "Ignoring message: %s because call has been terminated",
               call_message_type_name(message->type));
        if (message->type == kCallMessageTerminate)  // the user may have been called into the group once more
            keep_early_terminate(buffer, buffer->ended.find(message->call_id) ? &buffer->ended : &buffer->called_off,
                                 message);
        return kMessageDropped;
    }
    const call_entry* const known = buffer->known.find(message->call_id);
    const int32_t last = std::max(end.transaction_id, known ? known->transaction_id : NO_TRANSACTION);
    const int32_t transaction_id = transaction_id_of(message);
    if (transaction_id <= last) {
        PJ_LOG(3, SENDER, "Ignoring expired %s because call has been terminated", is_offer ? "offer" : "link_join ack");
        return is_offer ? kMessageExpiredOffer : kMessageDropped;
    }
    buffer->known.record(message->call_id, transaction_id, ctx->identities.call_id);
    buffer->ended.forget(message->call_id);
    buffer->called_off.forget(message->call_id);
    return kMessageProcess;
}

/// Only a newer invitation calls the user into the group once more.
void leave_group(ko_message_buffer* buffer, const char* call_id)
{
    if (const call_entry* call = buffer->known.find(call_id))
        buffer->left.record(call_id, call->transaction_id);
}

/// The offer of a group that this user has left comes again.
bool is_old_invitation(ko_message_buffer* buffer, const call_message_header* message)
{
    if (message->type != kCallMessageOffer || !buffer->for_callee)
        return false;
    const call_entry* group = buffer->left.find(message->call_id);
    return group && transaction_id_of(message) <= group->transaction_id;
}

/// The call begins with this message. False when messages of its side aren't held back.
bool record_begin(ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_message_header* message)
{
    const bool is_recorded = message->type == kCallMessageOfferAck ? buffer->for_caller : buffer->for_callee;
    if (!begins_call(message) || !is_recorded)
        return false;
    const int32_t transaction_id = transaction_id_of(message);
    const char* name = message->type == kCallMessageOffer      ? "call offer"
                       : message->type == kCallMessageOfferAck ? "call offer ack"
                                                               : "link_join ack";
    PJ_LOG(3, SENDER, "Recording %s received transaction_id: %d", name, transaction_id);
    buffer->known.record(message->call_id, transaction_id, ctx->identities.call_id);
    return true;
}

bool may_wait(const ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_message_header* message)
{
    if (!ctx->is_caller)
        return buffer->for_callee;
    return buffer->for_caller && (buffer->for_callee || std::string_view(message->call_id) == ctx->identities.call_id);
}

/// The callee answers before the service has acknowledged the call, or while it has yet to say whether somebody else
/// whom this side has called makes it a group: it depends on that what the answer means.
bool is_early_answer(const ko_call_ctx* ctx, const call_message_header* message)
{
    const bool is_answer = message->type == kCallMessagePreaccept || message->type == kCallMessageAccept ||
                           message->type == kCallMessageReject;
    return is_answer && ctx->is_caller && !ctx->signaling.is_callee_device_determined &&
           !ctx->group.is_created_on_server && (ctx->group.is_group_call || !ctx->audio.is_set_up);
}

/// A message whose call has begun.
message_buffer_verdict judge_of_known_call(ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_entry& call,
                                           const call_message_header* message, size_t length)
{
    const int32_t transaction_id = transaction_id_of(message);
    if (message->type == kCallMessageTerminate) {
        if (transaction_id != NO_TRANSACTION && transaction_id < call.transaction_id) {
            PJ_LOG(3, SENDER, "Ignoring out-of-order terminate for group call transaction_id: %d", transaction_id);
            return kMessageConsumed;
        }
        if (is_call_id_text(message->target_jid_text) && !is_joinable_terminate(message)) {
            PJ_LOG(3, SENDER, "Processing group call ended terminate transaction_id: %d", transaction_id);
            buffer->known.forget(message->call_id);
            record_terminate(&buffer->ended, message);
        }
        return kMessageProcess;
    }
    const bool is_joining = ctx->state == kCallStateLink && ctx->link.state == kCallLinkStateJoinSent;
    if (is_joining && message->type == kCallMessageGroupUpdate &&
        std::string_view(message_group_info(message)->link_token) == ctx->link.token) {
        PJ_LOG(3, SENDER, "Buffering group_update during link joining");
        hold(buffer, ctx, &buffer->waiting, message, length);
        return kMessageConsumed;
    }
    if (is_early_answer(ctx, message)) {
        PJ_LOG(3, SENDER, "Buffering %s until an invitation is acknowledged", call_message_type_name(message->type));
        hold(buffer, ctx, &buffer->waiting, message, length);
        return kMessageConsumed;
    }
    return kMessageProcess;
}

/// Nothing is known of the call yet: its offer is still on the way, or the acknowledgement of the own one.
void keep_early_message(ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_message_header* message,
                        size_t length)
{
    const bool is_of_own_call = std::string_view(message->call_id) == ctx->identities.call_id;
    if (message->type == kCallMessageTerminate && !is_of_own_call) {
        keep_early_terminate(buffer, &buffer->called_off, message);
        return;
    }
    hold(buffer, ctx, &buffer->waiting, message, length);
    PJ_LOG(3, SENDER, "buffering message %s for call-id: %s, size of cache: %zu", call_message_type_name(message->type),
           message->call_id, buffer->waiting.size());
}

/// The service tells the members of a group about a call in which this side has no part.
bool is_for_call_log(const ko_call_ctx* ctx, const call_message_header* message)
{
    switch (message->type) {
        case kCallMessageTerminate:
        case kCallMessageGroupUpdate:
        case kCallMessageLobbyAck:
        case kCallMessageHeartbeatAck:
            break;
        default:
            return false;
    }
    const bool is_of_current_call =
        ctx->state != kCallStateNone && std::string_view(message->call_id) == ctx->identities.call_id;
    return is_call_id_text(message->target_jid_text) && !is_of_current_call &&
           (ctx->state == kCallStateNone || !pending_call_matches(message->call_id));
}

}  // namespace

// ---- life ----

pj_status_t message_buffer_create(pj_pool_factory* factory, ko_message_buffer** out)
{
    if (!factory || !out)
        return pj_invalid_arg();
    *out = new ko_message_buffer;
    (*out)->factory = factory;
    return PJ_SUCCESS;
}

void message_buffer_destroy(ko_message_buffer* buffer)
{
    PJ_LOG(3, SENDER, "MessageBuffer clean up");
    delete buffer;
}

void group_message_buffer_create(ko_message_buffer* buffer)
{
    buffer->group.clear();
    buffer->group_window = {};
}

bool message_buffer_is_enabled(const ko_message_buffer* buffer)
{
    return buffer->for_callee;
}

// ---- messages ----

message_buffer_verdict message_buffer_preprocess_message(ko_message_buffer* buffer, ko_call_ctx* ctx,
                                                         const call_message_header* message, size_t length)
{
    if (!buffer->has_settings || begins_call(message))
        load_settings(buffer, message->call_id);

    if (message->type != kCallMessageTerminate && gathers_group_messages(buffer, ctx, message))
        return hold_for_group(buffer, ctx, message, length) ? kMessageConsumed : kMessageProcess;

    const call_entry* end = buffer->ended.find(message->call_id);
    if (!end)
        end = buffer->called_off.find(message->call_id);
    if (end && buffer->for_callee)
        return judge_after_end(buffer, ctx, *end, message);
    if (is_old_invitation(buffer, message)) {
        PJ_LOG(3, SENDER, "Ignoring an offer of a group call that was left");
        return kMessageDropped;
    }
    if (record_begin(buffer, ctx, message))
        return kMessageProcess;

    message_buffer_verdict verdict = kMessageProcess;
    if (message->type != kCallMessageLobbyAck && may_wait(buffer, ctx, message)) {
        if (const call_entry* call = buffer->known.find(message->call_id)) {
            verdict = judge_of_known_call(buffer, ctx, *call, message, length);
            if (verdict == kMessageConsumed)
                return verdict;
        } else if (!pending_call_matches(message->call_id)) {
            keep_early_message(buffer, ctx, message, length);
            verdict = kMessageConsumed;
        }
    }
    if (is_for_call_log(ctx, message)) {
        PJ_LOG(3, SENDER, "updating call log from %s message", call_message_type_name(message->type));
        return kMessageForCallLog;
    }
    return verdict;
}

void message_buffer_keep(ko_message_buffer* buffer, const ko_call_ctx* ctx, const call_message_header* message,
                         size_t length)
{
    PJ_LOG(3, SENDER, "Buffering %s until the next group update", call_message_type_name(message->type));
    hold(buffer, ctx, &buffer->waiting, message, length);
}

void message_buffer_flush_before_terminate(ko_message_buffer* buffer, ko_call_ctx* ctx,
                                           const terminate_message& message, ko_group_update_taker take)
{
    if (!gathers_group_messages(buffer, ctx, &message))
        return;
    PJ_LOG(3, SENDER, "group_message_buffer: received terminate, flushing buffer");
    const message_list messages = std::exchange(buffer->group, {});
    if (const held_message* latest = find_latest(messages, group_transaction_id)) {
        PJ_LOG(3, SENDER, "group_message_buffer: processing last group info before terminate");
        take(ctx, *as_group_update(*latest));
    } else {
        PJ_LOG(4, SENDER, "group_message_buffer: nothing to process before terminate");
    }
}

void message_buffer_process_buffered_messages(ko_message_buffer* buffer, ko_call_ctx* ctx, const char* call_id,
                                              ko_message_handler handler)
{
    PJ_LOG(3, SENDER, "begin cache with size %zu", buffer->waiting.size());
    // Taken out first: a handler may end the call, or let others come in.
    message_list messages;
    for (held_message& held : buffer->waiting)
        if (std::string_view(held.get()->call_id) == call_id)
            messages.push_back(std::move(held));
    std::erase_if(buffer->waiting, [](const held_message& held) { return !held.get(); });

    ctx->signaling.replayed_messages += static_cast<int32_t>(messages.size());
    for (const held_message& held : messages) {
        PJ_LOG(3, SENDER, "processing message: %s", call_message_type_name(held.get()->type));
        handler(ctx, held.get(), held.length());
    }
    PJ_LOG(3, SENDER, "message_buffer_process_buffered_messages end cache with size %zu", buffer->waiting.size());
}

void message_buffer_record_terminate(ko_message_buffer* buffer, bool is_group, const char* call_id)
{
    if (is_group) {
        leave_group(buffer, call_id);
    } else {
        PJ_LOG(3, SENDER, "Recording terminate for 1-1 call");
        buffer->ended.record(call_id, NO_TRANSACTION);
        message_buffer_settle_call(buffer, call_id);
    }
    std::erase_if(buffer->waiting, [&](const held_message& held) {
        return held.is_expired() || std::string_view(held.get()->call_id) == call_id;
    });
    PJ_LOG(3, SENDER, "Size of cache is %zu", buffer->waiting.size());
    group_message_buffer_create(buffer);
}

void message_buffer_refuse_call(ko_message_buffer* buffer, bool is_group, const char* call_id)
{
    if (is_group)
        leave_group(buffer, call_id);
    else
        buffer->ended.record(call_id, NO_TRANSACTION);
}

bool message_buffer_settle_call(ko_message_buffer* buffer, const char* call_id)
{
    if (buffer->settled.find(call_id))
        return false;
    buffer->settled.record(call_id, NO_TRANSACTION);
    return true;
}

void group_message_buffer_on_timer(ko_message_buffer* buffer, ko_call_ctx* ctx, ko_message_handler handler)
{
    // The timer was set a moment before the window was opened.
    if (const uint32_t left_ms = group_window_left_ms(buffer)) {
        PJ_LOG(3, SENDER, "group_message_buffer: timer did not expire yet, schedule next one");
        schedule_group_call_timer(ctx, left_ms);
        return;
    }
    if (buffer->group.empty()) {
        PJ_LOG(3, SENDER, "group_message_buffer: reset scheduled_flush_time, no further timer scheduled");
        buffer->group_window = {};
        return;
    }

    PJ_LOG(3, SENDER, "group_message_buffer: size of group call buffer is %zu", buffer->group.size());
    const ko_call_watch call(ctx);
    const message_list messages = std::exchange(buffer->group, {});
    const held_message* latest = find_latest(messages, group_transaction_id);
    const held_message* critical = find_latest(messages, relay_transaction_id);
    if (critical && critical != latest) {
        PJ_LOG(3, SENDER, "group_message_buffer: processing last critical group info");
        handler(ctx, critical->get(), critical->length());
    }
    if (latest) {
        PJ_LOG(3, SENDER, "group_message_buffer: processing last group info");
        handler(ctx, latest->get(), latest->length());
    }
    for (const held_message& held : messages) {
        if (as_group_update(held))
            continue;
        PJ_LOG(3, SENDER, "group_message_buffer: processing message: %s", call_message_type_name(held.get()->type));
        handler(ctx, held.get(), held.length());
    }
    if (!call.is_over() && open_group_window(buffer, ctx))
        PJ_LOG(3, SENDER, "group_message_buffer: schedule next timer after processing buffer");
}
