/// The registry of audio devices.

#include <pjmedia/audiodev.h>

#include <algorithm>

#include <pj/status.h>

#include "device_list.h"
#include "status_text.h"

namespace {

constexpr char SENDER[] = "audiodev";
constexpr int32_t NONE = PJMEDIA_AUD_INVALID_DEV;

/// Numbers in the driver.
struct default_devices {
    int32_t capture = NONE;
    int32_t playback = NONE;
    int32_t duplex = NONE;

    bool add(const pjmedia_aud_dev_info& info, int32_t index)
    {
        if (info.output_count > 0 && playback == NONE)
            playback = index;
        if (info.input_count > 0 && capture == NONE)
            capture = index;
        if (info.output_count > 0 && info.input_count > 0)
            duplex = index;
        // A device for both directions is, or comes after, the first one for each.
        return duplex != NONE;
    }

    int32_t get(int32_t special_id) const
    {
        switch (special_id) {
            case PJMEDIA_AUD_DEFAULT_CAPTURE_DEV:
                return capture;
            case PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV:
                return playback;
            default:
                return duplex;
        }
    }
};

using audio_device_list = device_list<pjmedia_aud_dev_factory, pjmedia_aud_dev_info, default_devices,
                                      PJMEDIA_AUD_DEV_MAX_DRIVERS, PJMEDIA_AUD_DEV_MAX_DEVS>;
using found_device = audio_device_list::found_device;

/// Lives as long as the process.
struct {
    uint32_t init_count = 0;
    pj_pool_factory* pool_factory = nullptr;  ///< none: not initialised
    pjmedia_aud_dev_factory_create_func built_in_driver = nullptr;
    audio_device_list devices{SENDER};
} registry;

pj_status_t add_driver(pjmedia_aud_dev_factory_create_func create)
{
    pjmedia_aud_dev_factory* factory = create(registry.pool_factory);
    return factory ? registry.devices.add(factory) : PJ_EUNKNOWN;
}

pj_status_t find_device(int32_t id, found_device* out)
{
    if (id >= 0)
        return registry.devices.find(id, out) ? PJ_SUCCESS : PJMEDIA_EAUD_INVDEV;
    if (id == PJMEDIA_AUD_INVALID_DEV)
        return PJMEDIA_EAUD_INVDEV;
    for (const auto& driver : registry.devices.drivers()) {
        const int32_t index = driver.defaults.get(id);
        if (index != NONE) {
            *out = {driver.factory, index, static_cast<int32_t>(driver.start_index) + index};
            return PJ_SUCCESS;
        }
    }
    return PJMEDIA_EAUD_NODEFDEV;
}

void make_ids_global(int32_t driver_index, pjmedia_aud_param* param)
{
    registry.devices.make_global(driver_index, &param->rec_id);
    registry.devices.make_global(driver_index, &param->play_id);
}

/// The device that a question is about, when there is room for the answer.
pj_status_t find_asked_device(int32_t id, const void* out, found_device* found)
{
    if (!out || id == PJMEDIA_AUD_INVALID_DEV)
        return pj_invalid_arg();
    return registry.pool_factory ? find_device(id, found) : pj_invalid_arg(PJMEDIA_EAUD_INIT);
}

}  // namespace

// ---- drivers and devices ----

void pjmedia_aud_set_built_in_driver(pjmedia_aud_dev_factory_create_func create)
{
    registry.built_in_driver = create;
}

pj_status_t pjmedia_aud_subsys_init(pj_pool_factory* factory)
{
    if (registry.init_count++ > 0)
        return PJ_SUCCESS;

    pj_register_strerror(PJMEDIA_AUDIODEV_ERRNO_START, PJ_ERRNO_SPACE_SIZE, pjmedia_audiodev_strerror);
    registry.pool_factory = factory;

    const pj_status_t status = registry.built_in_driver ? add_driver(registry.built_in_driver) : PJ_SUCCESS;
    return registry.devices.device_count() > 0 ? PJ_SUCCESS : status;
}

pj_status_t pjmedia_aud_subsys_shutdown()
{
    if (registry.init_count == 0 || --registry.init_count > 0)
        return PJ_SUCCESS;

    registry.devices.destroy_all();
    registry.pool_factory = nullptr;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_aud_register_factory(pjmedia_aud_dev_factory_create_func create)
{
    if (!create)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EAUD_INIT);
    return registry.devices.drivers().size() < PJMEDIA_AUD_DEV_MAX_DRIVERS ? add_driver(create) : PJ_ETOOMANY;
}

uint32_t pjmedia_aud_dev_count()
{
    return registry.devices.device_count();
}

pj_status_t pjmedia_aud_dev_get_info(int32_t id, pjmedia_aud_dev_info* out)
{
    found_device found;
    if (const pj_status_t status = find_asked_device(id, out, &found))
        return status;
    return found.factory->op->get_dev_info(found.factory, static_cast<uint32_t>(found.index), out);
}

pj_status_t pjmedia_aud_dev_default_param(int32_t id, pjmedia_aud_param* out)
{
    found_device found;
    if (const pj_status_t status = find_asked_device(id, out, &found))
        return status;
    if (const pj_status_t status =
            found.factory->op->default_param(found.factory, static_cast<uint32_t>(found.index), out))
        return status;
    make_ids_global(found.factory->driver_index, out);
    return PJ_SUCCESS;
}

bool pjmedia_aud_dev_need_refresh()
{
    return registry.devices.need_refresh(__func__);
}

pj_status_t pjmedia_aud_dev_refresh()
{
    registry.devices.refresh();
    return PJ_SUCCESS;
}

// ---- streams ----

pj_status_t pjmedia_aud_stream_create(const pjmedia_aud_param* param, pjmedia_aud_rec_cb rec_cb,
                                      pjmedia_aud_play_cb play_cb, void* user_data, pjmedia_aud_stream** out)
{
    if (!param || !out || param->dir == PJMEDIA_DIR_NONE)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EAUD_INIT);
    if (param->dir < PJMEDIA_DIR_CAPTURE || param->dir > PJMEDIA_DIR_BOTH)
        return pj_invalid_arg();

    pjmedia_aud_param local = *param;
    found_device microphone, speaker;
    if (param->dir & PJMEDIA_DIR_CAPTURE) {
        const int32_t id = std::max(param->rec_id, PJMEDIA_AUD_DEFAULT_CAPTURE_DEV);
        if (const pj_status_t status = find_device(id, &microphone))
            return status;
        local.rec_id = microphone.index;
    }
    if (param->dir & PJMEDIA_DIR_RENDER) {
        const int32_t id = param->play_id < 0 ? PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV : param->play_id;
        if (const pj_status_t status = find_device(id, &speaker))
            return status;
        local.play_id = speaker.index;
    }
    if (param->dir == PJMEDIA_DIR_BOTH && microphone.factory != speaker.factory)
        return PJMEDIA_EAUD_INVDEV;

    pjmedia_aud_dev_factory* factory = microphone.factory ? microphone.factory : speaker.factory;
    if (const pj_status_t status = factory->op->create_stream(factory, &local, rec_cb, play_cb, user_data, out))
        return status;
    (*out)->driver_index = factory->driver_index;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_aud_stream_get_param(pjmedia_aud_stream* stream, pjmedia_aud_param* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EAUD_INIT);
    const pj_status_t status = call_driver(stream, &pjmedia_aud_stream_op::get_param, out);
    if (status == PJ_SUCCESS)
        make_ids_global(stream->driver_index, out);
    return status;
}

pj_status_t pjmedia_aud_stream_get_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, void* value)
{
    return call_driver(stream, &pjmedia_aud_stream_op::get_cap, cap, value);
}

pj_status_t pjmedia_aud_stream_set_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, const void* value)
{
    return call_driver(stream, &pjmedia_aud_stream_op::set_cap, cap, value);
}

pj_status_t pjmedia_aud_stream_start(pjmedia_aud_stream* stream)
{
    return call_driver(stream, &pjmedia_aud_stream_op::start);
}

pj_status_t pjmedia_aud_stream_stop(pjmedia_aud_stream* stream)
{
    return call_driver(stream, &pjmedia_aud_stream_op::stop);
}

pj_status_t pjmedia_aud_stream_restart(pjmedia_aud_stream* stream, pjmedia_dir dir)
{
    return call_driver(stream, &pjmedia_aud_stream_op::restart, dir);
}

pj_status_t pjmedia_aud_stream_destroy(pjmedia_aud_stream* stream)
{
    return call_driver(stream, &pjmedia_aud_stream_op::destroy);
}

// ---- texts ----

pj_str_t pjmedia_audiodev_strerror(pj_status_t status, char* buffer, size_t size)
{
    static constexpr status_text TEXTS[] = {
#define PJMEDIA_STATUS(code, name, text) {code, text},
#include <pjmedia/audiodev_status_codes.def>
#undef PJMEDIA_STATUS
    };
    return write_status_text(TEXTS, "pjmedia-audiodev", status, buffer, size);
}
