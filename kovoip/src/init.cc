/// The start and the end, and the callbacks that script registers.

#include <ko/call_api.h>
#include <pj/log.h>

#include "api_task.h"
#include "binding_state.h"
#include "device_manager.h"
#include "engine_callbacks.h"
#include "from_js.h"
#include "platform_crypto.h"
#include "trace.h"

namespace {

// Starts the binding, ends it, and connects script's callbacks. init opens the channels to script,
// registers the native callbacks and then passes voip_init on as a task; creating the device
// manager follows as a second task. Each register function stores script's callback in a channel
// and then registers the native function that goes with it. A channel may be opened before or
// after it gets its callback, as both steps wake it up when records wait.
constexpr int32_t LOG_LEVEL = 3;

void open_channels()
{
    kovoip_binding_state& state = binding_state();
    uv_loop_t* loop = Nan::GetCurrentEventLoop();
    state.events.open(loop, flush_call_event);
    state.signaling.open(loop, flush_signaling_event_xmpp);
    state.log.open(loop, flush_log_lines);
    // open returns false for a channel that is open already, so a repeated init leaves the handles
    // alone and doesn't call tell_anew again.
    if (state.device_changes.open(loop, flush_device_event))
        state.device_changes.tell_anew();
    state.device_statuses.open(loop, flush_device_status_event);
}

void keep_own_device(v8::Local<v8::Value> value)
{
    // Any other value, a missing argument included, leaves the earlier string in place.
    if (!value->IsString())
        return;
    // The conversion runs before the lock is taken, so the mutex is held just for the move. The
    // key derivation takes the same mutex on whatever thread the engine calls it.
    std::string text = convert_to_std_string(value);
    const std::lock_guard lock(binding_state().settings_mutex);
    binding_state().init_string = std::move(text);
}

void init_base(const js_call_info& info)
{
    const function_trace_scope trace("init_base");
    accept_api_tasks();
    open_channels();
    // This comes before the crypto callbacks are registered: they use the string whenever the
    // engine names no device.
    keep_own_device(info[0]);
    ko_call_register_app_settings_callback(get_app_settings, nullptr);
    ko_call_register_crypto_callbacks(&CRYPTO_CALLBACKS);
    trace_output() << "Voip init in MD mode" << std::endl;
    binding_state().md_mode = true;
    // IsTrue accepts only the boolean itself: 1, "true" or a missing argument all give false.
    binding_state().audio_video_switch = info[2]->IsTrue();

    ko_call_register_sampling_rates_callback(report_sampling_rates);
    ko_call_register_feature_query_callback(report_platform_features);
    register_device_drivers();
    // Adds one bit to the present decoration, so the other parts of a line's prefix stay as they
    // were.
    pj_log_set_decor(pj_log_get_decor() | PJ_DECOR_LEVEL_NUMBER);
    pj_log_set_level(LOG_LEVEL);
    run_api_task(info, NO_TASK_CALLBACK, voip_init);  // when it fails, the operations do so too
}

}  // namespace

void js_api::init(const js_call_info& info)
{
    const function_trace_scope trace("binding_init");
    init_base(info);
    // On a repeated init, init_base has already run in full by now. Once there is a device
    // manager, only the two options below are ignored.
    if (has_device_manager()) {
        trace_output() << "[BINDING] Device Manager has already been allocated!" << std::endl;
        return;
    }
    const device_manager_options options{.stateful_enumeration = info[3]->IsTrue(),
                                         .use_virtual_video_driver = info[4]->IsTrue()};
    trace_output() << "[BINDING] stateful_enumeration flag set to -> " << options.stateful_enumeration << std::endl;
    run_api_task(info, NO_TASK_CALLBACK, [options] {
        create_device_manager(options);
        return 0;
    });
}

void js_api::update_audio_video_switch(const js_call_info& info)
{
    binding_state().audio_video_switch = info[0]->IsTrue();
}

void js_api::refresh(const js_call_info& info)
{
    const function_trace_scope trace("refresh");
    run_api_task(info, NO_TASK_CALLBACK, ko_call_aud_dev_refresh);
}

void js_api::cleanup(const js_call_info&)
{
    const function_trace_scope trace("cleanup");
    cleanup_context();
}

void js_api::register_event_callback(const js_call_info& info)
{
    const function_trace_scope trace("register_event_callback");
    // The order matters: a channel refuses records until it has a callback, so an event raised
    // between the two calls would be lost if they were swapped.
    binding_state().events.set_callback(info[0]);
    ko_call_register_event_callback(ko_callevent_cb, nullptr);
}

void js_api::register_signaling_xmpp_callback(const js_call_info& info)
{
    const function_trace_scope trace("register_signaling_xmpp_callback");
    binding_state().signaling.set_callback(info[0]);
    ko_call_register_signaling_callback(ko_send_signaling_xmpp_cb, true, nullptr);
}

void js_api::register_logging_callback(const js_call_info& info)
{
    const function_trace_scope trace("register_logging_callback");
    binding_state().log.set_callback(info[0]);
    pj_log_set_log_func(binding_log_writer);
}
