/// The registry of video devices.

#include <pjmedia/videodev.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <string_view>

#include <pj/log.h>
#include <pj/status.h>

#include "device_list.h"

namespace {

constexpr char SENDER[] = "videodev";
constexpr size_t DUMP_SIZE = 160;

/// Numbers in the driver.
struct default_devices {
    int32_t capture = -1;
    int32_t render = -1;

    bool add(const pjmedia_vid_dev_info& info, int32_t index)
    {
        if (render < 0 && info.dir & PJMEDIA_DIR_RENDER)
            render = index;
        if (capture < 0 && info.dir & PJMEDIA_DIR_CAPTURE)
            capture = index;
        return capture >= 0 && render >= 0;
    }
};

using video_device_list = device_list<pjmedia_vid_dev_factory, pjmedia_vid_dev_info, default_devices,
                                      PJMEDIA_VID_DEV_MAX_DRIVERS, PJMEDIA_VID_DEV_MAX_DEVS>;
using found_device = video_device_list::found_device;

/// Lives as long as the process.
struct {
    int32_t init_count = 0;
    pj_pool_factory* pool_factory = nullptr;
    pjmedia_vid_dev_factory_create_func built_in_drivers[PJMEDIA_VID_DEV_MAX_DRIVERS] =
        {};  ///< as far as there are any
    video_device_list devices{SENDER};
} registry;

bool has_required_operations(const pjmedia_vid_dev_factory* factory)
{
    const pjmedia_vid_dev_factory_op* op = factory ? factory->op : nullptr;
    return op && op->init && op->destroy && op->get_dev_count && op->get_dev_info && op->default_param &&
           op->create_stream;
}

/// Those from that id on.
void log_devices(int32_t first_id)
{
    if (pj_log_get_level() < 4)
        return;
    const auto info = std::make_unique<pjmedia_vid_dev_info>();
    found_device found;
    for (int32_t id = first_id; registry.devices.find(id, &found); id++) {
        *info = {};
        found.factory->op->get_dev_info(found.factory, found.index, info.get());
        PJ_LOG(4, SENDER, "init_driver drv_idx: %d, drv_name: %s; dev name: %s, local_idx %d, global index: %d",
               found.factory->driver_index, info->driver, info->name, found.index, id);
    }
}

pj_status_t add_driver(pjmedia_vid_dev_factory* factory)
{
    const auto first_id = static_cast<int32_t>(registry.devices.device_count());
    const pj_status_t status = registry.devices.add(factory);
    log_devices(first_id);
    return status;
}

pj_status_t find_default_device(int32_t id, found_device* out)
{
    for (const auto& driver : registry.devices.drivers()) {
        if (id == PJMEDIA_VID_METAL_RENDER_DEV && !std::string_view(driver.name).starts_with("metal"))
            continue;
        const int32_t index = id == PJMEDIA_VID_DEFAULT_CAPTURE_DEV ? driver.defaults.capture : driver.defaults.render;
        if (index >= 0) {
            *out = {driver.factory, index, static_cast<int32_t>(driver.start_index) + index};
            return PJ_SUCCESS;
        }
    }
    return PJMEDIA_EVID_NODEFDEV;
}

pj_status_t find_device(int32_t id, found_device* out)
{
    if (id < 0 && id >= PJMEDIA_VID_METAL_RENDER_DEV)
        return find_default_device(id, out);
    return registry.devices.find(id, out) ? PJ_SUCCESS : pj_invalid_arg(PJMEDIA_EVID_INVDEV);
}

/// Drivers name devices by their own numbers.
void make_ids_global(int32_t driver_index, pjmedia_vid_dev_param* param)
{
    if (param->dir & PJMEDIA_DIR_CAPTURE)
        pjmedia_vid_dev_make_global_index(driver_index, &param->cap_id);
    if (param->dir & PJMEDIA_DIR_RENDER)
        pjmedia_vid_dev_make_global_index(driver_index, &param->rend_id);
}

/// The device that a question is about, when there is room for the answer.
pj_status_t find_asked_device(int32_t id, const void* out, found_device* found)
{
    if (!out)
        return pj_invalid_arg();
    return registry.pool_factory ? find_device(id, found) : pj_invalid_arg(PJMEDIA_EVID_INIT);
}

}  // namespace

// ---- drivers and devices ----

void pjmedia_vid_dev_set_built_in_drivers(std::span<const pjmedia_vid_dev_factory_create_func> drivers)
{
    std::ranges::copy(drivers.first(std::min(drivers.size(), PJMEDIA_VID_DEV_MAX_DRIVERS)), registry.built_in_drivers);
}

pj_status_t pjmedia_vid_dev_subsys_init(pj_pool_factory* factory)
{
    if (registry.init_count++ > 0)
        return PJ_SUCCESS;

    PJ_LOG(4, SENDER, "pjmedia_vid_dev_subsys_init Enter");
    pj_register_strerror(PJMEDIA_VIDEODEV_ERRNO_START, PJ_ERRNO_SPACE_SIZE, pjmedia_videodev_strerror);
    registry.pool_factory = factory;

    pj_status_t status = PJ_SUCCESS;
    for (size_t i = 0; i < PJMEDIA_VID_DEV_MAX_DRIVERS && registry.built_in_drivers[i]; i++) {
        pjmedia_vid_dev_factory* driver = registry.built_in_drivers[i](factory);
        status = has_required_operations(driver) ? add_driver(driver) : pj_invalid_arg(PJ_EUNKNOWN);
        if (status)
            PJ_LOG(1, SENDER, "init_driver() index %zu failed %d", i, status);
    }
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_subsys_init init_count %d, driver_count %d, dev_cnt %d", registry.init_count,
           static_cast<int>(registry.devices.drivers().size()), registry.devices.device_count());
    return registry.devices.device_count() > 0 ? PJ_SUCCESS : status;
}

pj_status_t pjmedia_vid_register_factory(pjmedia_vid_dev_factory* factory)
{
    PJ_LOG(4, SENDER, "pjmedia_vid_register_factory");
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EVID_INIT);
    if (!has_required_operations(factory))
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    return add_driver(factory);
}

uint32_t pjmedia_vid_dev_count()
{
    const uint32_t count = registry.devices.device_count();
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_count = %d", count);
    return count;
}

pj_status_t pjmedia_vid_dev_get_info(int32_t id, pjmedia_vid_dev_info* out)
{
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_get_info id = %d", id);
    found_device found;
    if (const pj_status_t status = find_asked_device(id, out, &found))
        return status;
    const pj_status_t status = found.factory->op->get_dev_info(found.factory, found.index, out);
    out->id = found.id;
    return status;
}

pj_status_t pjmedia_vid_factory_get_dev_info(pjmedia_vid_dev_factory* factory, uint32_t index,
                                             pjmedia_vid_dev_info* out)
{
    if (!factory || !factory->op || !factory->op->get_dev_info)
        return pj_invalid_arg(PJ_EBUG);
    return factory->op->get_dev_info(factory, index, out);
}

pj_status_t pjmedia_vid_dev_default_param(pj_pool_t* pool, int32_t id, pjmedia_vid_dev_param* out)
{
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_default_param dev_index = %d", id);
    found_device found;
    if (const pj_status_t status = find_asked_device(id, out, &found))
        return status;
    if (const pj_status_t status = found.factory->op->default_param(pool, found.factory, found.index, out))
        return status;
    make_ids_global(found.factory->driver_index, out);

    char dump[DUMP_SIZE];
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_default_param %s", pjmedia_format_dump(&out->fmt, dump, sizeof dump));
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_dev_lookup(int32_t id, pjmedia_vid_dev_factory** factory, int32_t* index)
{
    if (!factory || !index)
        return pj_invalid_arg();
    found_device found;
    if (const pj_status_t status = find_device(id, &found))
        return status;
    *factory = found.factory;
    *index = found.index;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_dev_make_global_index(int32_t driver_index, int32_t* id)
{
    return registry.devices.make_global(driver_index, id);
}

const char* pjmedia_vid_dev_cap_name(pjmedia_vid_dev_cap cap, const char** description)
{
    const char* ignored = nullptr;
    const char*& text = description ? *description : ignored;
    switch (cap) {
#define PJMEDIA_VID_CAP(bit, constant, name, description_text) \
    case constant:                                             \
        text = description_text;                               \
        return name;
#include <pjmedia/videodev_caps.def>
#undef PJMEDIA_VID_CAP
    }
    return text = "??";
}

bool pjmedia_vid_dev_need_refresh()
{
    return registry.devices.need_refresh(__func__);
}

pj_status_t pjmedia_vid_dev_refresh()
{
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_refresh");
    registry.devices.refresh();
    log_devices(0);
    return PJ_SUCCESS;
}

// ---- streams ----

pj_status_t pjmedia_vid_dev_stream_create(pjmedia_vid_dev_param* param, const pjmedia_vid_dev_cb* callbacks,
                                          void* user_data, pjmedia_vid_dev_stream** out)
{
    if (!param || !out || param->dir < PJMEDIA_DIR_CAPTURE || param->dir > PJMEDIA_DIR_BOTH)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EVID_INIT);

    const bool captures = param->dir & PJMEDIA_DIR_CAPTURE;
    const bool renders = param->dir & PJMEDIA_DIR_RENDER;
    char dump[DUMP_SIZE];
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_create capture = %d, render = %d, %s", captures, renders,
           pjmedia_format_dump(&param->fmt, dump, sizeof dump));

    found_device camera, renderer;
    if (captures) {
        if (const pj_status_t status = find_device(std::max(param->cap_id, PJMEDIA_VID_DEFAULT_CAPTURE_DEV), &camera))
            return status;
    }
    if (renders) {
        const int32_t id = param->rend_id < 0 ? PJMEDIA_VID_DEFAULT_RENDER_DEV : param->rend_id;
        if (const pj_status_t status = find_device(id, &renderer))
            return status;
    }
    if (captures && renders && camera.factory != renderer.factory)
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    pjmedia_vid_dev_factory* factory = renders ? renderer.factory : camera.factory;

    pjmedia_vid_dev_param local = *param;
    if (captures)
        local.cap_id = camera.index;
    if (renders)
        local.rend_id = renderer.index;
    if (const pj_status_t status = factory->op->create_stream(factory, &local, callbacks, user_data, out)) {
        PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_create create_stream failed, status %d", status);
        return status;
    }
    (*out)->driver_index = factory->driver_index;
    *param = local;
    make_ids_global(factory->driver_index, param);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_dev_stream_get_param(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_param* out)
{
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EVID_INIT);
    if (!out)
        return pj_invalid_arg();
    const pj_status_t status = call_driver(stream, &pjmedia_vid_dev_stream_op::get_param, out);
    if (status == PJ_SUCCESS)
        make_ids_global(stream->driver_index, out);
    return status;
}

pj_status_t pjmedia_vid_dev_stream_get_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                                           pjmedia_vid_dev_cap_value* value)
{
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_get_cap, cap = %s", pjmedia_vid_dev_cap_name(cap, nullptr));
    return call_driver(stream, &pjmedia_vid_dev_stream_op::get_cap, cap, value);
}

pj_status_t pjmedia_vid_dev_stream_set_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                                           const pjmedia_vid_dev_cap_value* value)
{
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_set_cap, cap = %s", pjmedia_vid_dev_cap_name(cap, nullptr));
    if (!stream)
        return pj_invalid_arg(PJ_EBUG);
    if (!value)
        return pj_invalid_arg();
    if (cap != PJMEDIA_VID_DEV_CAP_SWITCH)
        return call_driver(stream, &pjmedia_vid_dev_stream_op::set_cap, cap, value);

    if (value->kind != PJMEDIA_CAP_VALUE_UINT)
        return pj_invalid_arg();
    found_device found;
    if (const pj_status_t status = find_device(static_cast<int32_t>(value->value.as_uint), &found))
        return status;
    if (found.factory->driver_index != stream->driver_index)
        return pj_invalid_arg(PJMEDIA_EVID_INVDEV);
    pjmedia_vid_dev_cap_value local;
    pjmedia_vid_dev_cap_value_set_uint(&local, static_cast<uint32_t>(found.index));
    return call_driver(stream, &pjmedia_vid_dev_stream_op::set_cap, cap, &local);
}

pj_status_t pjmedia_vid_dev_stream_start(pjmedia_vid_dev_stream* stream)
{
    if (!stream)
        return pj_invalid_arg(PJ_EBUG);
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_start, drv_idx = %d", stream->driver_index);
    if (stream->is_running)
        return PJ_SUCCESS;
    const pj_status_t status = call_driver(stream, &pjmedia_vid_dev_stream_op::start);
    if (status == PJ_SUCCESS)
        stream->is_running = true;
    return status;
}

pj_status_t pjmedia_vid_dev_stream_stop(pjmedia_vid_dev_stream* stream)
{
    if (!stream)
        return pj_invalid_arg(PJ_EBUG);
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_stop, drv_idx = %d", stream->driver_index);
    stream->is_running = false;
    return call_driver(stream, &pjmedia_vid_dev_stream_op::stop);
}

pj_status_t pjmedia_vid_dev_stream_destroy(pjmedia_vid_dev_stream* stream)
{
    if (!stream)
        return pj_invalid_arg(PJ_EBUG);
    PJ_LOG(4, SENDER, "pjmedia_vid_dev_stream_destroy, drv_idx = %d", stream->driver_index);
    stream->is_running = false;
    return call_driver(stream, &pjmedia_vid_dev_stream_op::destroy);
}

bool pjmedia_vid_dev_stream_is_running(const pjmedia_vid_dev_stream* stream)
{
    return stream && stream->is_running;
}

pj_status_t pjmedia_vid_dev_stream_get_frame(pjmedia_vid_dev_stream* stream, pjmedia_frame* frame)
{
    return call_driver(stream, &pjmedia_vid_dev_stream_op::get_frame, frame);
}

pj_status_t pjmedia_vid_dev_stream_put_frame(pjmedia_vid_dev_stream* stream, const pjmedia_frame* frame)
{
    return call_driver(stream, &pjmedia_vid_dev_stream_op::put_frame, frame);
}

pj_status_t pjmedia_vid_dev_stream_pause(pjmedia_vid_dev_stream* stream, bool on)
{
    if (stream && stream->op && !stream->op->pause)
        return PJ_SUCCESS;
    return call_driver(stream, &pjmedia_vid_dev_stream_op::pause, on);
}
