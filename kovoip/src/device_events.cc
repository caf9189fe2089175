/// Changes and problems of devices, on their way to script.

#include "device_events.h"

#include <iterator>
#include <memory>
#include <utility>

#include <ko/call_info.h>
#include <ko/device_issues.h>
#include <pj/status.h>

#include "binding_state.h"
#include "device_manager.h"
#include "js_api.h"
#include "to_js.h"
#include "trace.h"

namespace {

// Takes two streams of reports from the devices' threads to script's callbacks. Changes are queued
// in order, and their channel also keeps the set of devices that are there, from which tell_anew
// rebuilds the queue. Of problems only the newest per device type is held, and it is dropped if
// its device is not selected on delivery. The on_ functions post; the flush_ functions pass what
// waits to deliver_change or deliver_status.
constexpr const char* TYPE_TEXTS[] = {"audio capture", "audio playback", "video capture"};
// Indexed by the enumerators' values without a range check, like the tables beside it, so order
// and length must follow the enums.
constexpr const char* KIND_TEXTS[] = {"device added", "device removed", "device updated"};
constexpr const char* CONTEXT_TEXTS[] = {"Setting up Device", "Device is streaming data.", "Mid-device-selection",
                                         "Device is stopping"};

void register_callback(const js_call_info& info, js_callback_channel& channel)
{
    // With any other number of arguments the callback set before stays, and script gets no
    // exception; only the trace has a line.
    if (info.Length() == 1)
        channel.set_callback(info[0]);
    else
        trace_output() << "Invalid number of args = " << info.Length() << std::endl;
}

void deliver_change(const device_change_event& event)
{
    trace_output() << "=================================== DEVICE EVENT =================================\n"
                   << " DEVICE TYPE: " << TYPE_TEXTS[event.type] << "\n"
                   << " DEVICE_EVENT_TYPE: " << KIND_TEXTS[event.kind] << "\n"
                   << " DEVICE ID: " << one_line(event.id) << std::endl;
    const Nan::HandleScope scope;
    v8::Local<v8::Value> arguments[] = {value_to_js(event.type), value_to_js(event.kind), value_to_js(event.id)};
    binding_state().device_changes.call(std::size(arguments), arguments);
}

bool is_selected(const device_status_event& event)
{
    // Tested before the comparison, where an empty id would match if the current id were empty
    // too.
    if (event.id.empty()) {
        trace_output() << "EMPTY DEVICE REPORTED. SKIPPING" << std::endl;
        return false;
    }
    // The handle is used without a null test: create_device_manager stores the manager before it
    // sets the callback that reports problems. As selection is judged only now, a problem of a
    // device that was switched away from meanwhile is dropped.
    if (device_manager_handle()->get_current_device_id(event.type) != event.id) {
        trace_output() << "DEVICE NOT SELECTED. SKIPPING" << std::endl;
        return false;
    }
    return true;
}

void deliver_status(const device_status_event& event)
{
    trace_output() << "=================================== DEVICE STATUS EVENT =================================\n"
                   << " DEVICE TYPE: " << TYPE_TEXTS[event.type] << "\n"
                   << " DEVICE_STATUS_CODE: " << device_status_text(event.status) << "\n"
                   << " CONTEXT: " << CONTEXT_TEXTS[event.context] << "\n"
                   << " DEVICE ID: " << one_line(event.id) << std::endl;
    if (!is_selected(event))
        return;
    const Nan::HandleScope scope;
    v8::Local<v8::Value> arguments[] = {value_to_js(event.type), value_to_js(event.status), value_to_js(event.id),
                                        value_to_js(event.context)};
    binding_state().device_statuses.call(std::size(arguments), arguments);
}

}  // namespace

// ---- script's registrations ----

void js_api::register_av_device_changed_callback(const js_call_info& info)
{
    const function_trace_scope trace("binding_start_device_watching");
    register_callback(info, binding_state().device_changes);
}

void js_api::register_av_device_status_changed_callback(const js_call_info& info)
{
    const function_trace_scope trace("binding_start_device_status_watching");
    register_callback(info, binding_state().device_statuses);
}

// ---- changes ----

void device_change_channel::post(const device_change_event& event)
{
    // Held over both steps, so that the set and the queue see the changes of several threads in
    // one order.
    const std::lock_guard lock(order_mutex_);
    if (event.kind == DEVICE_ADDED)
        there_.emplace(event.type, event.id);
    if (event.kind == DEVICE_REMOVED)
        there_.erase({event.type, event.id});
    js_channel::post(device_change_event(event));
}

void device_change_channel::tell_anew()
{
    const std::lock_guard lock(order_mutex_);
    std::deque<device_change_event> events;
    for (const auto& [type, id] : there_)
        events.push_back({type, DEVICE_ADDED, id});
    // Still locked, or a change posted after the set was read could be replaced unheard. With B
    // and C in the set and the removal of A waiting, script hears just that B and C were added.
    restart(std::move(events));
}

void on_device_changed(device_type type, device_event_kind kind, const std::string& id)
{
    binding_state().device_changes.post({type, kind, id});
}

void flush_device_event(uv_async_t*)
{
    js_channel<device_change_event>& changes = binding_state().device_changes;
    changes.deliver(changes.size(), deliver_change);
}

// ---- problems ----

void device_status_channel::post(const device_status_event& event)
{
    const std::lock_guard lock(mutex_);
    newest_[event.type] = event;
    has_records_ = true;
    wake_up();
}

std::vector<device_status_event> device_status_channel::take_all()
{
    const std::lock_guard lock(mutex_);
    has_records_ = false;
    std::vector<device_status_event> events;
    // The map is emptied under the lock, but the events are returned as copies, so script's
    // callbacks run without it and post is not held up.
    for (const auto& [type, event] : std::exchange(newest_, {}))
        events.push_back(event);
    return events;
}

void on_device_status(device_type type, const std::string& id, int32_t status, int32_t context)
{
    binding_state().device_statuses.post({type, id, status, context});
}

void flush_device_status_event(uv_async_t*)
{
    const auto info = std::make_unique<ko_call_info>();
    // A failed query counts as no active call. Returning before take_all leaves the problems held
    // for a later flush, unless newer ones replace them.
    if (ko_call_get_call_info_at_once(info.get()) != PJ_SUCCESS || info->call_state != kCallStateCallActive) {
        trace_output() << "Skipping DEVICE STATUS EVENTS because call is not active" << std::endl;
        return;
    }
    for (const device_status_event& event : binding_state().device_statuses.take_all())
        deliver_status(event);
}
