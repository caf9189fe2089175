/// Answers the engine on its own threads, and passes on what it tells.

#include "engine_callbacks.h"

#include <algorithm>
#include <memory>

#include <pj/status.h>
#include <pj/string.h>

#include "api_task.h"
#include "binding_state.h"
#include "device_manager.h"
#include "shared_buffers.h"
#include "to_js.h"
#include "trace.h"

namespace {

// Carries what the engine reports over to script, and answers its questions about settings,
// sampling rates and features. Events and stanzas travel in two steps: the engine's callback puts
// a copy or an owned pool into a channel of the binding state and returns, and a flush function on
// the JavaScript thread later hands the queued items to script's handler. The event callback also
// does work that doesn't wait for script, such as preparing video windows and releasing the device
// stats. The init string is read under settings_mutex.
constexpr int32_t SAMPLING_RATE = 16000;

/// The user's part of the own device's identifier.
std::string self_user()
{
    kovoip_binding_state& state = binding_state();
    const std::lock_guard lock(state.settings_mutex);
    // Everything before the first dot: "555.0:2" gives "555". Without a dot, find() returns npos
    // and the whole text is the user. The result is a copy, so it can be used after the lock is
    // gone.
    return state.init_string.substr(0, state.init_string.find('.'));
}

/// Pictures need a window as soon as the engine could have some.
void prepare_windows(ko_call_event_id event, const void* data)
{
    switch (event) {
        case KO_EVENT_CALL_OFFER_SENT:
        case KO_EVENT_CALL_OFFER_RECEIVED:
        case KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL:
            setup_video_preview_render_window();
            break;
        case KO_EVENT_SELF_VIDEO_STATE_CHANGED:
        case KO_EVENT_PEER_VIDEO_STATE_CHANGED:
            // Both events are read through the type of the peer's event, so their payloads have to
            // stay of one type.
            if (*ko_call_event_data<KO_EVENT_PEER_VIDEO_STATE_CHANGED>(data) == kVideoStateUpgradeRequest)
                setup_video_preview_render_window();
            break;
        case KO_EVENT_VIDEO_PORT_CREATED:
            if (const auto* participant = ko_call_event_data<KO_EVENT_VIDEO_PORT_CREATED>(data)) {
                const std::string user(pj_str_view(participant->user));
                // The port of the own user gets no render window.
                if (user != self_user())
                    setup_video_render_window(participant, user);
            }
            break;
        default:
            break;
    }
}

void deliver_event(queued_call_event event, const ko_call_info* info)
{
    trace_output() << "=================================== CALL EVENT =================================\n"
                   << std::flush;
    // One scope for each event, so the handles of a long queue don't pile up until the flush ends.
    const Nan::HandleScope scope;
    v8::Local<v8::Value> arguments[] = {
        Nan::New(static_cast<int32_t>(event.id)),
        event_payload_to_js(event.payload),
        info ? call_info_to_js(*info) : v8::Local<v8::Value>(Nan::Null()),
    };
    binding_state().events.call(std::size(arguments), arguments);
}

void deliver_stanza(queued_stanza stanza)
{
    trace_output() << "=================================== XMPP SIGNAL =================================\n"
                   << "call_id: " + stanza.call_id + "\n"
                   << "target_jid: " + std::string(ko_jid_get_redacted(stanza.target)) + "\n"
                   << std::flush;
    const Nan::HandleScope scope;
    v8::Local<v8::Value> arguments[] = {
        string_to_js(stanza.call_id),
        string_to_js(pj_str_view(stanza.target->raw_text)),
        convert_tojs(stanza.stanza),
    };
    // Has to come after the conversions above, which still read the stanza, and comes before the
    // call so that the pool isn't held while script runs.
    stanza.pool.reset();
    binding_state().signaling.call(std::size(arguments), arguments);
}

}  // namespace

// ---- events ----

int ko_callevent_cb(ko_call_event_id event, void*, const void* data)
{
    const function_trace_scope trace("ko_callevent_cb");
    kovoip_binding_state& state = binding_state();
    // The payload is copied because script sees it only later, when the engine's data may be gone.
    // Without a callback the copy is spared, but the steps below still run.
    if (state.events.has_callback())
        state.events.post({event, copy_event_payload(event, data)});
    prepare_windows(event, data);
    if (event == KO_EVENT_CALL_IS_ENDING)
        on_call_ending();
    // The event is compared first, as the data has this type for this event only.
    if (event == KO_EVENT_CALL_STATE_CHANGED &&
        ko_call_event_data<KO_EVENT_CALL_STATE_CHANGED>(data)->call_state == kCallStateNone)
        release_device_stats();
    return 0;
}

void flush_call_event(uv_async_t*)
{
    const function_trace_scope trace("flush_call_event");
    js_channel<queued_call_event>& events = binding_state().events;
    // Counted before the call info is fetched. An event that arrives after the count could be
    // newer than that info, so it is not part of this round.
    const size_t count = events.size();
    // libuv may merge or repeat wake-ups, so the queue can already be empty here.
    if (count == 0)
        return;

    // One for all, and not older than any of them.
    const auto info = std::make_unique<ko_call_info>();
    // If this fails the events still go out, with null in place of the info.
    const bool has_info = ko_call_get_call_info_at_once(info.get()) == PJ_SUCCESS;
    events.deliver(count,
                   [&](queued_call_event event) { deliver_event(std::move(event), has_info ? info.get() : nullptr); });
}

// ---- stanzas ----

int ko_send_signaling_xmpp_cb(pj_pool_t* pool, const char* call_id, const ko_jid* target, ko_xmpp_element* stanza,
                              void*)
{
    const function_trace_scope trace("ko_send_signaling_xmpp_cb");
    if (!pool)
        return PJ_EINVAL;  // nothing here outlives this call
    // From here the pool has an owner on every path: it travels with the queued stanza, or goes
    // when this function returns.
    auto owned_pool = std::make_unique<stanza_pool>(pool, stanza);
    // A null target is not queued, because deliver_stanza() reads through it without asking.
    if (!target || !binding_state().signaling.post({call_id, target, stanza, std::move(owned_pool)}))
        return PJ_EINVAL;
    return PJ_SUCCESS;
}

void flush_signaling_event_xmpp(uv_async_t*)
{
    const function_trace_scope trace("flush_signaling_event_xmpp");
    js_channel<queued_stanza>& signaling = binding_state().signaling;
    signaling.deliver(signaling.size(), deliver_stanza);
}

// ---- answers ----

pj_status_t get_app_settings(ko_app_settings* settings, const char*, void*)
{
    const function_trace_scope trace("get_app_settings");
    kovoip_binding_state& state = binding_state();
    *settings = {};
    settings->audio_video_switch = state.audio_video_switch;
    settings->enable_callee_message_buffer = true;
    settings->enable_caller_message_buffer = true;

    const std::lock_guard lock(state.settings_mutex);
    if (state.init_string.empty())
        return PJ_EINVAL;
    // copy() writes no terminator. The record was cleared above and the last byte is left out, so
    // the text ends in a zero even when it is cut.
    state.init_string.copy(settings->self_device_raw_jid, sizeof settings->self_device_raw_jid - 1);
    return PJ_SUCCESS;
}

int report_sampling_rates(int32_t* rates, int32_t* count, int32_t)
{
    // One rate is offered, whatever rate was configured.
    rates[0] = SAMPLING_RATE;
    *count = 1;
    return PJ_SUCCESS;
}

void report_platform_features(ko_platform_features* features)
{
    *features = {.h264 = true, .vpx = true};
}
