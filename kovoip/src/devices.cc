/// Devices, as script sees them.

#include <iterator>

#include <pj/status.h>

#include "api_task.h"
#include "device_manager.h"
#include "from_js.h"
#include "to_js.h"
#include "trace.h"

namespace {

// Lists the audio and video devices for script and carries out its choice of microphone, speaker
// or camera. Each request is split in two: the arguments become plain C++ values while the call is
// running, and a task then works with those values and no JavaScript ones. The task fetches the
// device manager itself when it runs, so it has to cope with there being none: the list is then
// empty, and a choice is reported as 0. An id is checked against the manager before it is set.
bool check_argument_count(const js_call_info& info, int count)
{
    if (info.Length() != count)
        pj_invalid_arg();  // counts the failed check
    return info.Length() == count;
}

/// Microphones, then speakers, then cameras.
std::vector<device_info> list_devices()
{
    const std::shared_ptr<device_manager_base> manager = device_manager_handle();
    if (!manager) {
        trace_output() << " device_manager_handle is NULL" << std::endl;
        return {};
    }
    std::vector<device_info> devices;
    for (const device_type type : {DEVICE_AUDIO_CAPTURE, DEVICE_AUDIO_PLAYBACK, DEVICE_VIDEO_CAPTURE})
        std::ranges::move(manager->enumerate_devices(type), std::back_inserter(devices));
    trace_output() << " Found " << devices.size() << " devices" << std::endl;
    return devices;
}

/// A text that names no device would leave the call without one, and nobody would be told.
bool is_there(device_manager_base& manager, device_type type, const std::string& id)
{
    // The record found must carry the very id that was asked for, so a look-up that answers with
    // some other record counts as not found. The empty id is refused first, as it would match a
    // record whose id is empty.
    return !id.empty() && manager.get_device_info(id, type).id == id;
}

/// Whether that microphone or speaker can be chosen. Where there is none, applications have none to name, and still
/// choose the other one: `id` becomes what was chosen last.
bool find_sound_device(device_manager_base& manager, device_type type, std::string& id)
{
    // With no microphone at all, "" takes the way below and the speaker can still be set. With one
    // microphone present, "" goes to is_there() and is refused.
    if (!id.empty() || !manager.enumerate_devices(type).empty())
        return is_there(manager, type, id);
    id = manager.get_current_device_id(type);
    return true;
}

v8::Local<v8::Value> device_to_js(const device_info& device)
{
    return object_to_js({{"name", device.name},
                         {"uid", device.id},
                         {"connected", Nan::New(device.connected)},
                         {"deviceType", device.type},
                         {"isDefault", device.is_default},
                         {"isSelected", device.is_selected}});
}

/// Chooses devices, and tells the callback whether that worked.
void run_selection(const js_call_info& info, int callback_index, std::function<int32_t(device_manager_base&)> select)
{
    run_api_task(info, callback_index, [select = std::move(select)] {
        const std::shared_ptr<device_manager_base> manager = device_manager_handle();
        // Script gets 1 for success. A missing manager and every status other than 0, such as
        // PJ_ENOTFOUND, become 0.
        return manager && select(*manager) == 0 ? 1 : 0;
    });
}

}  // namespace

void js_api::get_av_devices(const js_call_info& info)
{
    const function_trace_scope trace("binding_get_devices_list_callback");
    // The task keeps only this flag, because the call's arguments are gone once the function
    // returns.
    run_api_query(info, 0, [has_callback = info.Length() > 0]() -> task_result {
        std::vector<device_info> devices = list_devices();
        if (!has_callback)
            trace_output() << " binding_worker_get_devices: HandleOkCallback, callback is NULL" << std::endl;
        else if (devices.empty())
            trace_output() << "Warning: No Devices stored in result_" << std::endl;
        if (devices.empty())
            return {};
        // The closure has to own the list: the span refers to its elements, and the task's own
        // variable no longer exists when the conversion runs.
        return [devices = std::move(devices)] { return list_to_js(std::span(devices), device_to_js); };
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
        return refuse_api_task(info, "selectAudio", 0);
    // The lambda is mutable because find_sound_device() may write the id chosen last into the
    // captured texts.
    run_selection(info, 2,
                  [microphone = convert_to_std_string(info[0]),
                   speaker = convert_to_std_string(info[1])](device_manager_base& manager) mutable {
                      // Both ids are checked before either is set, so one unknown id leaves both
                      // choices as they were.
                      const bool are_there = find_sound_device(manager, DEVICE_AUDIO_CAPTURE, microphone) &&
                                             find_sound_device(manager, DEVICE_AUDIO_PLAYBACK, speaker);
                      return are_there ? manager.set_selected_audio_devices(microphone, speaker) : PJ_ENOTFOUND;
                  });
}

void js_api::select_camera(const js_call_info& info)
{
    const function_trace_scope trace("binding_select_camera_callback");
    if (!check_argument_count(info, 2))
        return refuse_api_task(info, "selectCamera", 0);
    run_selection(info, 1, [camera = convert_to_std_string(info[0])](device_manager_base& manager) {
        // Unlike the sound devices, an empty camera id is refused even where there is no camera.
        return is_there(manager, DEVICE_VIDEO_CAPTURE, camera) ? manager.set_selected_video_device(camera)
                                                               : PJ_ENOTFOUND;
    });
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
