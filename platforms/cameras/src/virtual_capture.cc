/// The media framework's camera: whichever one is selected.

#include "virtual_capture.h"

#include <algorithm>

#include <ko/thread.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

#include "media_format.h"
#include "offered_capabilities.h"

namespace {

constexpr char SENDER[] = "virtual_capture_dev";
constexpr uint32_t CLOCK_RATE = 90'000;
constexpr int32_t BACK_PANEL = 2;

virtual_capture_factory* self(pjmedia_vid_dev_factory* factory)
{
    return static_cast<virtual_capture_factory*>(factory);
}

/// Asks the camera what it offers. Without an id there is no camera yet.
void list_capabilities(virtual_capture_factory* factory, device_manager_base* manager, const std::string& camera_id)
{
    std::vector<video_capability> capabilities;
    bool is_back = false;
    if (!camera_id.empty()) {
        capabilities = get_video_capabilities(camera_id);
        is_back = manager && manager->get_device_info(camera_id, DEVICE_VIDEO_CAPTURE).panel == BACK_PANEL;
    }

    const std::lock_guard lock(factory->info_mutex);
    factory->capabilities = choose_offered_capabilities(std::move(capabilities));
    factory->is_front_facing = !is_back;
    const video_capability& best = factory->capabilities.front();
    PJ_LOG(3, SENDER, " [Camera video capability] Best format available %s capability WIDTH: %d HEIGHT: %d FPS: %d",
           video_type_name(best.format), best.width, best.height, best.fps);
}

/// The device manager's callback.
int32_t select_camera(virtual_capture_factory* factory, device_manager_base* manager, const std::string& camera_id)
{
    if (ko_thread_register_if_needed() != PJ_SUCCESS)
        return PJ_EINVAL;
    PJ_LOG(3, SENDER, "Begin selecting camera %s", camera_id.c_str());
    list_capabilities(factory, manager, camera_id);
    video_capability best;
    {
        const std::lock_guard lock(factory->info_mutex);
        best = factory->capabilities.front();
    }

    pj_status_t status = PJ_SUCCESS;
    const std::lock_guard lock(factory->stream_mutex);
    for (virtual_capture_stream* stream : factory->streams) {
        if (const int32_t issue = stream->select_camera(camera_id, best)) {
            PJ_LOG(3, SENDER, "Failed to select camera %s. Error: %d", camera_id.c_str(), issue);
            status = PJ_EINVAL;
        }
    }
    return status;
}

/// The application may create the device manager after this driver.
std::shared_ptr<device_manager_base> find_manager(virtual_capture_factory* factory)
{
    {
        const std::lock_guard lock(factory->info_mutex);
        if (factory->manager)
            return factory->manager;
    }
    const std::shared_ptr<device_manager_base> manager = get_platform_device_manager();
    if (!manager)
        return nullptr;
    {
        const std::lock_guard lock(factory->info_mutex);
        factory->manager = manager;
    }
    manager->set_video_device_callback(
        [factory, raw = manager.get()](const std::string& id) { return select_camera(factory, raw, id); });
    list_capabilities(factory, manager.get(), manager->get_device_for_call(DEVICE_VIDEO_CAPTURE));
    return manager;
}

pj_status_t refresh(pjmedia_vid_dev_factory* factory)
{
    const std::shared_ptr<device_manager_base> manager = find_manager(self(factory));
    list_capabilities(self(factory), manager.get(),
                      manager ? manager->get_device_for_call(DEVICE_VIDEO_CAPTURE) : std::string());
    return PJ_SUCCESS;
}

pj_status_t destroy(pjmedia_vid_dev_factory* factory) PJ_UNCHECKED
{
    if (self(factory)->manager)
        self(factory)->manager->clear_video_device_callback();
    delete self(factory);
    PJ_LOG(3, SENDER, "Virtual video capture factory destroyed");
    return PJ_SUCCESS;
}

pj_status_t get_dev_info(pjmedia_vid_dev_factory* factory, uint32_t index, pjmedia_vid_dev_info* out)
{
    if (index > 0)
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    find_manager(self(factory));
    *out = {};
    pj_strncpy_status(out->name, sizeof out->name, "generic camera");
    pj_strncpy_status(out->driver, sizeof out->driver, "virtual");
    out->dir = PJMEDIA_DIR_CAPTURE;
    out->caps = PJMEDIA_VID_DEV_CAP_FORMAT | PJMEDIA_VID_DEV_CAP_WINDOW;

    const std::lock_guard lock(self(factory)->info_mutex);
    out->is_front_facing = self(factory)->is_front_facing;
    for (const video_capability& capability : self(factory)->capabilities) {
        if (out->fmt_cnt < PJMEDIA_VID_DEV_MAX_FORMATS)
            out->fmt[out->fmt_cnt++] = to_media_format(capability);
    }
    return PJ_SUCCESS;
}

pj_status_t default_param(pj_pool_t*, pjmedia_vid_dev_factory* factory, uint32_t index, pjmedia_vid_dev_param* out)
{
    if (index > 0)
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    find_manager(self(factory));
    *out = {};
    out->dir = PJMEDIA_DIR_CAPTURE;
    out->rend_id = PJMEDIA_VID_INVALID_DEV;
    out->clock_rate = CLOCK_RATE;
    out->flags = PJMEDIA_VID_DEV_CAP_FORMAT;
    out->orientation = 1;
    const std::lock_guard lock(self(factory)->info_mutex);
    out->fmt = to_media_format(self(factory)->capabilities.front());
    return PJ_SUCCESS;
}

pj_status_t create_stream(pjmedia_vid_dev_factory* factory, pjmedia_vid_dev_param* param, const pjmedia_vid_dev_cb*,
                          void*, pjmedia_vid_dev_stream** out)
{
    if (!param || !out || param->dir != PJMEDIA_DIR_CAPTURE || param->fmt.type != PJMEDIA_TYPE_VIDEO)
        return pj_invalid_arg();
    if (pjmedia_format_get_video_frame_size(&param->fmt) <= 0)
        return PJMEDIA_EVID_BADFORMAT;

    const std::shared_ptr<device_manager_base> manager = find_manager(self(factory));
    const std::string camera_id = manager ? manager->get_device_for_call(DEVICE_VIDEO_CAPTURE) : std::string();
    auto stream = std::make_unique<virtual_capture_stream>(self(factory), *param);
    {
        // A camera that is selected meanwhile waits for the new stream.
        const std::lock_guard lock(self(factory)->stream_mutex);
        if (const int32_t issue = stream->init_driver(manager)) {
            PJ_LOG(3, SENDER, "Failed to initialize video capture driver with camera id: %s, error: %d",
                   camera_id.c_str(), issue);
            return PJ_EINVAL;
        }
        self(factory)->streams.push_back(stream.get());
    }
    PJ_LOG(3, SENDER, "Successfully initialize video capture driver with camera id: %s", camera_id.c_str());
    param->fmt = stream->format();
    *out = stream.release();
    return PJ_SUCCESS;
}

constexpr pjmedia_vid_dev_factory_op FACTORY = {.init = refresh,
                                                .destroy = destroy,
                                                .get_dev_count = [](pjmedia_vid_dev_factory*) { return 1U; },
                                                .get_dev_info = get_dev_info,
                                                .default_param = default_param,
                                                .create_stream = create_stream,
                                                .refresh = refresh};

}  // namespace

pjmedia_vid_dev_factory* virtual_capture_factory_create(pj_pool_factory*)
{
    auto* factory = new virtual_capture_factory;
    factory->op = &FACTORY;
    return factory;
}
