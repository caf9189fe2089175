/// Devices, as script sees them. There is no device manager yet: lists are empty, and no choice succeeds.

#include <pj/status.h>

#include "api_task.h"
#include "from_js.h"
#include "trace.h"

namespace {

bool check_argument_count(const js_call_info& info, int count)
{
    if (info.Length() != count)
        pj_invalid_arg();  // counts the failed check
    return info.Length() == count;
}

/// Nothing reports changes, so nothing keeps the callback.
void check_registration(const js_call_info& info)
{
    if (info.Length() != 1)
        trace_output() << "Invalid number of args = " << info.Length() << std::endl;
}

}  // namespace

void js_api::get_av_devices(const js_call_info& info)
{
    const function_trace_scope trace("binding_get_devices_list_callback");
    run_api_task(info, NO_TASK_CALLBACK, [has_callback = info.Length() > 0] {
        trace_output() << " device_manager_handle is NULL\n"
                       << (has_callback ? "Warning: No Devices stored in result_\n"
                                        : " binding_worker_get_devices: HandleOkCallback, callback is NULL\n")
                       << std::flush;
        return 0;
    });
}

void js_api::select_device(const js_call_info&)
{
    const function_trace_scope trace("binding_select_device_callback");
}

void js_api::select_audio(const js_call_info& info)
{
    const function_trace_scope trace("binding_select_audio_callback");
    if (!check_argument_count(info, 3))
        return;
    convert_to_std_string(info[0]);
    convert_to_std_string(info[1]);
    run_api_task(info, 2, [] { return 0; });
}

void js_api::select_camera(const js_call_info& info)
{
    const function_trace_scope trace("binding_select_camera_callback");
    if (!check_argument_count(info, 2))
        return;
    convert_to_std_string(info[0]);
    run_api_task(info, 1, [] { return 0; });
}

void js_api::register_av_device_changed_callback(const js_call_info& info)
{
    const function_trace_scope trace("binding_start_device_watching");
    check_registration(info);
}

void js_api::register_av_device_status_changed_callback(const js_call_info& info)
{
    const function_trace_scope trace("binding_start_device_status_watching");
    check_registration(info);
}

void js_api::start_screen_sharing(const js_call_info& info)
{
    const function_trace_scope trace("binding_start_screen_sharing");
    check_argument_count(info, 4);
}

void js_api::stop_screen_sharing(const js_call_info& info)
{
    const function_trace_scope trace("binding_stop_screen_sharing");
    check_argument_count(info, 1);
}

void js_api::get_screen_sharing_sources(const js_call_info& info)
{
    const function_trace_scope trace("binding_get_screen_sharing_list");
    check_argument_count(info, 1);
}
