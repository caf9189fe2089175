/// Joins the devices of this platform to the media framework and to script.

#include "device_manager.h"

#include <mutex>
#include <string>

#include <ko/audio_chain.h>
#include <ko/camera_chain.h>
#include <ko/camera_list.h>
#include <ko/video_devices.h>
#include <ko/virtual_audio_dev.h>

#include "device_events.h"
#include "platform_devices.h"
#include "trace.h"

namespace {

// Builds the process's device manager and the audio and camera chains around it, and hands them to
// the media framework. create_device_manager works in a set order: make, store, install, then
// start the reports. Other code gets at the objects through get_handles, which copies the shared
// pointers under the mutex, so they can be used after it is released. The pointers are empty until
// the manager is created, so the stats handles can be null.
struct device_handles {
    std::shared_ptr<device_manager_base> manager;
    std::shared_ptr<audio_chain> audio;
    std::shared_ptr<camera_chain> camera;  ///< none unless the host application drives the camera
};

/// Never destroyed: threads of devices run until the process is gone.
struct kept_handles {
    std::mutex mutex;  ///< guards the next one
    device_handles handles;
};

kept_handles& kept()
{
    // Only a reference is static, so nothing is destroyed at exit; the first caller makes the
    // object, and C++ lets just one thread do so.
    static kept_handles& the_handles = *new kept_handles;
    return the_handles;
}

device_handles get_handles()
{
    const std::lock_guard lock(kept().mutex);
    return kept().handles;
}

void install_audio(const device_handles& devices)
{
    set_platform_capture_driver_factory([audio = devices.audio] { return audio->capture_driver(); });
    set_platform_playback_driver_factory([audio = devices.audio] { return audio->playback_driver(); });
    devices.manager->set_audio_device_callback(
        [audio = devices.audio](const std::string& capture_id, const std::string& render_id) {
            return audio->select_devices(capture_id, render_id);
        });
}

void install_camera(const device_handles& devices)
{
    // The index asked for is ignored: each request goes to the same camera chain.
    set_virtual_video_driver_factory([camera = devices.camera](int32_t) { return camera->driver(); });
    devices.manager->set_video_device_callback(
        [camera = devices.camera](const std::string& id) { return camera->select_device(id); });
}

}  // namespace

void register_device_drivers()
{
    constexpr pjmedia_vid_dev_factory_create_func VIDEO_DRIVERS[] = {canvas_factory_create,
                                                                     virtual_capture_factory_create};
    pjmedia_aud_set_built_in_driver(virtual_audio_factory_create);
    pjmedia_vid_dev_set_built_in_drivers(VIDEO_DRIVERS);
}

bool has_device_manager()
{
    return device_manager_handle() != nullptr;
}

std::shared_ptr<device_manager_base> device_manager_handle()
{
    return get_handles().manager;
}

void create_device_manager(const device_manager_options& options)
{
    // A later call changes nothing, even with other options.
    if (has_device_manager())
        return;

    const std::shared_ptr<sound_system> sound = create_platform_sound();
    const std::shared_ptr<camera_system> cameras = create_platform_cameras();
    set_camera_system(cameras);
    device_handles devices;
    devices.manager = device_manager_create(sound->devices(), camera_list_create(cameras));
    devices.audio = std::make_shared<audio_chain>(sound, devices.manager);
    if (options.use_virtual_video_driver)
        devices.camera = std::make_shared<camera_chain>(devices.manager);
    {
        // Stored before anything is installed, as callbacks look the manager up through
        // device_manager_handle. The lock covers only this step because the mutex is not
        // recursive: a callback on this thread that came to get_handles would otherwise hang.
        const std::lock_guard lock(kept().mutex);
        kept().handles = devices;
    }

    install_audio(devices);
    if (options.use_virtual_video_driver) {
        trace_output() << " Not reporting device-manager to voip stack. Rely on virtual driver factory" << std::endl;
        install_camera(devices);
    } else {
        trace_output() << " device manager creation success" << std::endl;
        // Passes the function itself, so the manager is looked up when the stack asks for one.
        set_platform_device_manager_factory(device_manager_handle);
    }
    // Set before the watching starts, so that a problem met from then on has a receiver.
    devices.manager->set_device_status_callback(on_device_status);
    trace_output() << " started Device status watching" << std::endl;
    devices.manager->start_watching(on_device_changed);
    trace_output() << " started Device Watching" << std::endl;
}

std::shared_ptr<mic_speaker_stats> audio_stats_handle()
{
    const std::shared_ptr<audio_chain> audio = get_handles().audio;
    return audio ? audio->stats() : nullptr;
}

std::shared_ptr<camera_stats> camera_stats_handle()
{
    const std::shared_ptr<camera_chain> camera = get_handles().camera;
    return camera ? camera->stats() : nullptr;
}

void release_device_stats()
{
    // Works on a copy, so release_stats runs with the mutex free.
    const device_handles devices = get_handles();
    if (devices.audio)
        devices.audio->release_stats();
    if (devices.camera)
        devices.camera->release_stats();
}
